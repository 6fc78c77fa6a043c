/** Writes PDF files whose pages are images. */

/** A4 in points. */
export const PAGE = { width: 595.28, height: 841.89 } as const;

export interface PdfPage {
  jpeg: Uint8Array<ArrayBuffer>;
  /** Size in pixels. The image fills the width of the page, from the top. */
  width: number;
  height: number;
}

const DIGIT = 0.556; // width of a digit in Helvetica, in em

/** A string in UTF-16 with byte order mark, in hexadecimal. */
const text = (value: string): string =>
  `<FEFF${[...Array(value.length).keys()].map((i) => value.charCodeAt(i).toString(16).padStart(4, '0')).join('')}>`;

/** The page number, centred in the footer. */
function pageNumber(number: number): string {
  const size = 9;
  const x = (PAGE.width - String(number).length * DIGIT * size) / 2;
  return `\nBT /F1 ${size} Tf 0.47 g ${x.toFixed(2)} 9 Td (${number}) Tj ET`;
}

/** With `numbered`, all pages but the first carry their number. */
export function writePDF(pages: readonly PdfPage[], title: string, numbered = false): Blob {
  const parts: (string | Uint8Array<ArrayBuffer>)[] = [];
  const places: number[] = [];
  let length = 0;
  const put = (...pieces: (string | Uint8Array<ArrayBuffer>)[]): void => {
    for (const piece of pieces) {
      parts.push(piece);
      length += piece.length; // strings are ASCII here
    }
  };
  const object = (id: number, ...pieces: (string | Uint8Array<ArrayBuffer>)[]): void => {
    places[id] = length;
    put(`${id} 0 obj\n`, ...pieces, '\nendobj\n');
  };
  const stream = (head: string, data: string | Uint8Array<ArrayBuffer>): (string | Uint8Array<ArrayBuffer>)[] => [
    `<<${head}/Length ${data.length}>>\nstream\n`,
    data,
    '\nendstream',
  ];

  put('%PDF-1.4\n');
  object(1, '<</Type/Catalog/Pages 2 0 R>>');
  // Each page uses three objects, after the four shared ones.
  const first = (i: number): number => 5 + 3 * i;
  object(2, `<</Type/Pages/Count ${pages.length}/Kids[${pages.map((_, i) => `${first(i)} 0 R`).join(' ')}]>>`);
  object(3, `<</Title${text(title)}/Creator${text('Tarqel')}>>`);
  object(4, '<</Type/Font/Subtype/Type1/BaseFont/Helvetica>>');
  pages.forEach(({ jpeg, width, height }, i) => {
    const id = first(i);
    const high = (height / width) * PAGE.width;
    const resources = `<</Font<</F1 4 0 R>>/XObject<</I ${id + 2} 0 R>>>>`;
    const box = `[0 0 ${PAGE.width} ${PAGE.height}]`;
    object(id, `<</Type/Page/Parent 2 0 R/MediaBox${box}/Contents ${id + 1} 0 R/Resources${resources}>>`);
    const drawing = `q ${PAGE.width} 0 0 ${high.toFixed(3)} 0 ${(PAGE.height - high).toFixed(3)} cm /I Do Q`;
    object(id + 1, ...stream('', drawing + (numbered && i ? pageNumber(i + 1) : '')));
    object(
      id + 2,
      ...stream(
        `/Type/XObject/Subtype/Image/Width ${width}/Height ${height}/ColorSpace/DeviceRGB/BitsPerComponent 8/Filter/DCTDecode`,
        jpeg,
      ),
    );
  });
  const table = length;
  const entries = places.slice(1).map((place) => `${String(place).padStart(10, '0')} 00000 n \n`);
  put(`xref\n0 ${places.length}\n0000000000 65535 f \n${entries.join('')}`);
  put(`trailer\n<</Size ${places.length}/Root 1 0 R/Info 3 0 R>>\nstartxref\n${table}\n%%EOF\n`);
  return new Blob(parts, { type: 'application/pdf' });
}
