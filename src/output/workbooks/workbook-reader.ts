import { strFromU8, unzipSync } from 'fflate';
import { fail } from '../../kernel/texts.ts';
import type { CellContent, FileSheet } from './file-sheet.ts';
import { openDocumentSheets } from './open-document.ts';
import { attribute, elements, LAST_COLUMN, LAST_ROW, numberIn, plain } from './workbook-xml.ts';

/** Reads the cell values of workbooks: xlsx, xlsm and ods. */

/** Texts of xlsx files escape some characters once more. */
const decoded = (xml: string): string =>
  plain(xml).replace(/_x([\dA-F]{4})_/gi, (_, hex: string) => String.fromCharCode(Number.parseInt(hex, 16)));

/** The text of a cell with rich text, without phonetic hints. */
const richText = (xml: string): string =>
  elements(xml.replace(/<rPh.*?<\/rPh>/gs, ''), 't')
    .map(([, text]) => decoded(text))
    .join('');

/** Whether a number format displays a date or time. */
const showsDate = (code: string): boolean => /[dmyhs]/i.test(code.replace(/"[^"]*"|\\.|_.|\*.|\[(?![hms]+\])[^\]]*\]/gi, ''));

const BUILT_IN_DATES: readonly (readonly [from: number, to: number])[] = [
  [14, 22],
  [27, 36],
  [45, 47],
  [50, 58],
];

interface NumberFormat {
  /** Numbers are dates. */
  date: boolean;
  /** Numbers are codes with leading zeros, of this length. */
  length: number;
  /** The sign or text beside the number, such as that of a currency. */
  sign: string;
}

/** What a format shows beside a number: "$" in `"$"#,##0.00` and `[$$-409]#,##0.00`, "USD" in `#,##0.00 "USD"`. */
function signIn(code: string): string {
  const [, locale, text, sign] = /\[\$([^\]-]+)|"\s*(\p{L}[^"]*)"|(?:^|[^[])(\p{Sc})/u.exec(code) ?? [];
  return (locale ?? text ?? sign ?? '').trim();
}

/** The number format of each cell style. */
function numberFormats(xml: string): NumberFormat[] {
  const own = new Map(elements(xml, 'numFmt').map(([tag]) => [attribute(tag, 'numFmtId'), attribute(tag, 'formatCode') ?? '']));
  const looks = elements(xml, 'cellXfs')[0]?.[1] ?? '';
  return elements(looks, 'xf').map(([tag]) => {
    const id = attribute(tag, 'numFmtId');
    const code = own.get(id);
    return {
      date: code === undefined ? BUILT_IN_DATES.some(([from, to]) => Number(id) >= from && Number(id) <= to) : showsDate(code),
      length: /^0{2,}$/.exec(code ?? '')?.[0].length ?? 0,
      sign: signIn(code ?? ''),
    };
  });
}

const columnOf = (letters: string): number => [...letters].reduce((at, letter) => at * 26 + letter.charCodeAt(0) - 64, 0) - 1;

interface Shared {
  texts: readonly string[];
  formats: readonly NumberFormat[];
  /** The day number of 1 January 1970. */
  epoch: number;
}

function contentOf(tag: string, inner: string, { texts, formats, epoch }: Shared): CellContent {
  const type = attribute(tag, 't');
  if (type === 'inlineStr') return richText(inner);
  const stored = elements(inner, 'v')[0]?.[1];
  // The result is empty, not 0, when a formula has never been calculated.
  if (!stored || type === 'e') return '';
  if (type === 's') return texts[Number(stored)] ?? '';
  if (type === 'str') return decoded(stored);
  if (type === 'b') return stored === '1';
  if (type === 'd') return new Date(/[Z+]/.test(stored) ? stored : `${stored}Z`);
  const number = Number(stored);
  const format = formats[Number(attribute(tag, 's') ?? 0)];
  if (format?.date) return new Date(Math.round((number - epoch) * 864e5));
  // Sums such as 0.1 + 0.2 are noisy behind the fifteenth digit, which no spreadsheet shows.
  return format?.length ? stored.padStart(format.length, '0') : Number(number.toPrecision(15));
}

/** All rows, each up to its last non-empty cell. */
function* rowsOf(xml: string, shared: Shared): Generator<void, Omit<FileSheet, 'name'>> {
  const rows: CellContent[][] = [];
  const signs: string[][] = [];
  let number = 0;
  for (const [place, cells] of elements(xml, 'row')) {
    yield;
    number = numberIn(place, 'r', LAST_ROW) || number + 1;
    const row: CellContent[] = [];
    const shown: string[] = [];
    let at = -1;
    for (const [tag, inner] of elements(cells, 'c')) {
      const letters = /^[A-Z]+/.exec(attribute(tag, 'r') ?? '')?.[0];
      at = letters ? Math.min(columnOf(letters), LAST_COLUMN) : at + 1;
      const content = contentOf(tag, inner, shared);
      if (content === '') continue;
      while (row.length < at) row.push('');
      row[at] = content;
      const sign = typeof content === 'number' && shared.formats[Number(attribute(tag, 's') ?? 0)]?.sign;
      if (sign) shown[at] = sign;
    }
    if (shown.length) signs[number - 1] = shown;
    if (!row.length) continue;
    while (rows.length < number - 1) rows.push([]);
    rows.push(row);
  }
  return { rows, ...(signs.length > 0 && { signs }) };
}

const unreadable = (): never =>
  fail(
    'تعذرت قراءة الملف. تأكد من أنه ملف Excel سليم وغير محمي بكلمة مرور',
    'Could not read the file. Check that it is an undamaged Excel file without a password',
  );

/** The parts of the file that contain or describe cells. */
function partsOf(file: Uint8Array): Record<string, Uint8Array> {
  try {
    return unzipSync(file, { filter: ({ name }) => /_rels|workbook|worksheets|styles|sharedStrings|^content\.xml$/i.test(name) });
  } catch {
    return unreadable();
  }
}

/**
 * The sheets of a workbook in their order, without hidden ones. None when it is a file of another kind. Reading can be
 * interrupted after each row.
 */
export function* readWorkbook(file: Uint8Array): Generator<void, FileSheet[]> {
  const parts = partsOf(file);
  yield;
  // Some programs write a namespace prefix in every tag.
  const read = (name = ''): string => {
    const part = parts[name];
    return part ? strFromU8(part).replace(/<(\/?)\w+:/g, '<$1') : '';
  };
  const content = read('content.xml');
  if (content.includes('<spreadsheet')) return yield* openDocumentSheets(content);
  /** The parts that a part refers to, by relationship. */
  const relations = (name: string): { id?: string; kind?: string; part: string }[] => {
    const folder = name.slice(0, name.lastIndexOf('/') + 1);
    return elements(read(`${folder}_rels/${name.slice(folder.length)}.rels`), 'Relationship').map(([tag]) => {
      const target = attribute(tag, 'Target') ?? '';
      return {
        id: attribute(tag, 'Id'),
        kind: attribute(tag, 'Type')?.split('/').at(-1),
        part: target.startsWith('/') ? target.slice(1) : folder + target,
      };
    });
  };
  const book = relations('').find((relation) => relation.kind === 'officeDocument')?.part ?? '';
  const near = relations(book);
  const text = read(book);
  const sheets = elements(text, 'sheet').filter(([tag]) => !/hidden/i.test(attribute(tag, 'state') ?? ''));
  const kind = (name: string): string => read(near.find((relation) => relation.kind === name)?.part);
  const texts: string[] = [];
  for (const [, inner] of elements(kind('sharedStrings'), 'si')) {
    yield;
    texts.push(richText(inner));
  }
  const shared: Shared = {
    texts,
    formats: numberFormats(kind('styles')),
    epoch: /date1904\s*=\s*["'](?:1|true)/.test(text) ? 24_107 : 25_569,
  };
  const found: FileSheet[] = [];
  for (const [tag] of sheets) {
    const part = near.find((relation) => relation.id === attribute(tag, 'id'))?.part;
    found.push({ name: attribute(tag, 'name') ?? '', ...(yield* rowsOf(read(part), shared)) });
  }
  return found;
}
