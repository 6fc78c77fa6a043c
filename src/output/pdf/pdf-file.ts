import { zlibSync } from 'fflate';

/** Writes the objects of a PDF file. */

export interface PdfFile {
  /** A number for an object that is written later. */
  reserve(): number;
  /** Writes an object and returns its number. */
  add(content: string, id?: number): number;
  /** Writes a stream. Data without a filter of its own is compressed. */
  addStream(data: string | Uint8Array, entries?: string): number;
  end(root: number, info: number): Blob;
}

/** A string in UTF-16 with byte order mark, in hexadecimal. */
export const pdfText = (value: string): string => `<FEFF${utf16(value)}>`;

export const utf16 = (value: string): string =>
  [...Array(value.length).keys()].map((i) => value.charCodeAt(i).toString(16).padStart(4, '0')).join('');

/** A number as short as its precision allows. */
export const short = (value: number): string => String(Math.round(value * 100) / 100);

const encoder = new TextEncoder();

export function startPdf(): PdfFile {
  const parts: (string | Uint8Array<ArrayBuffer>)[] = [];
  const places: number[] = [0];
  let length = 0;
  const put = (...pieces: (string | Uint8Array<ArrayBuffer>)[]): void => {
    for (const piece of pieces) {
      parts.push(piece);
      length += piece.length; // strings are ASCII here
    }
  };
  const reserve = (): number => places.push(0) - 1;
  const object = (id: number, ...pieces: (string | Uint8Array<ArrayBuffer>)[]): number => {
    places[id] = length;
    put(`${id} 0 obj\n`, ...pieces, '\nendobj\n');
    return id;
  };
  put('%PDF-1.5\n');
  return {
    reserve,
    add: (content, id = reserve()) => object(id, content),
    addStream(data, entries = '') {
      const bytes = typeof data === 'string' ? encoder.encode(data) : data;
      const isPacked = entries.includes('/Filter');
      const stored = (isPacked ? bytes : zlibSync(bytes)) as Uint8Array<ArrayBuffer>;
      const head = `<<${entries}${isPacked ? '' : '/Filter/FlateDecode'}/Length ${stored.length}>>\nstream\n`;
      return object(reserve(), head, stored, '\nendstream');
    },
    end(root, info) {
      const table = length;
      const entries = places.slice(1).map((place) => `${String(place).padStart(10, '0')} 00000 n \n`);
      put(`xref\n0 ${places.length}\n0000000000 65535 f \n${entries.join('')}`);
      put(`trailer\n<</Size ${places.length}/Root ${root} 0 R/Info ${info} 0 R>>\nstartxref\n${table}\n%%EOF\n`);
      return new Blob(parts, { type: 'application/pdf' });
    },
  };
}
