import { strFromU8, unzipSync } from 'fflate';
import { fail } from '../../kernel/texts.ts';

/** Reads the cell values of xlsx workbooks. */

export type CellContent = string | number | boolean | Date;

const ENTITIES: Record<string, string> = { amp: '&', lt: '<', gt: '>', quot: '"', apos: "'" };

const plain = (xml: string): string =>
  xml
    .replace(/&(?:#x([\da-f]+)|#(\d+)|(\w+));/gi, (whole, hex?: string, decimal?: string, name = '') =>
      hex || decimal ? String.fromCodePoint(hex ? Number.parseInt(hex, 16) : Number(decimal)) : (ENTITIES[name] ?? whole),
    )
    .replace(/_x([\dA-F]{4})_/gi, (_, hex: string) => String.fromCharCode(Number.parseInt(hex, 16)));

/** The value of an attribute, regardless of its namespace prefix. */
function attribute(tag: string, name: string): string | undefined {
  for (const [, found, double, single = ''] of tag.matchAll(/([\w.-]+)\s*=\s*(?:"([^"]*)"|'([^']*)')/g))
    if (found === name) return plain(double ?? single);
  return undefined;
}

/** The elements with a name: their attributes and their content. */
const elements = (xml: string, name: string): (readonly [attributes: string, inner: string])[] =>
  Array.from(xml.matchAll(new RegExp(`<${name}(\\s[^>]*?)?(?:/>|>(.*?)</${name}>)`, 'gs')), ([, attributes = '', inner = '']) => [
    attributes,
    inner,
  ]);

/** The text of a cell with rich text, without phonetic hints. */
const richText = (xml: string): string =>
  elements(xml.replace(/<rPh.*?<\/rPh>/gs, ''), 't')
    .map(([, text]) => plain(text))
    .join('');

/** Whether a number format displays a date or time. */
const showsDate = (code: string): boolean => /[dmyhs]/i.test(code.replace(/"[^"]*"|\\.|_.|\*.|\[(?![hms]+\])[^\]]*\]/gi, ''));

const BUILT_IN_DATES: readonly (readonly [from: number, to: number])[] = [
  [14, 22],
  [27, 36],
  [45, 47],
  [50, 58],
];

/** For each cell style, whether its numbers are dates. */
function dateStyles(xml: string): boolean[] {
  const own = new Map(elements(xml, 'numFmt').map(([tag]) => [attribute(tag, 'numFmtId'), attribute(tag, 'formatCode') ?? '']));
  const looks = elements(xml, 'cellXfs')[0]?.[1] ?? '';
  return elements(looks, 'xf').map(([tag]) => {
    const id = attribute(tag, 'numFmtId');
    const code = own.get(id);
    return code === undefined ? BUILT_IN_DATES.some(([from, to]) => Number(id) >= from && Number(id) <= to) : showsDate(code);
  });
}

const columnOf = (letters: string): number => [...letters].reduce((at, letter) => at * 26 + letter.charCodeAt(0) - 64, 0) - 1;

interface Shared {
  texts: readonly string[];
  dates: readonly boolean[];
  /** The day number of 1 January 1970. */
  epoch: number;
}

function contentOf(tag: string, inner: string, { texts, dates, epoch }: Shared): CellContent {
  const type = attribute(tag, 't');
  if (type === 'inlineStr') return richText(inner);
  const stored = elements(inner, 'v')[0]?.[1];
  if (stored === undefined || type === 'e') return '';
  if (type === 's') return texts[Number(stored)] ?? '';
  if (type === 'str') return plain(stored);
  if (type === 'b') return stored === '1';
  if (type === 'd') return new Date(/[Z+]/.test(stored) ? stored : `${stored}Z`);
  const number = Number(stored);
  return dates[Number(attribute(tag, 's') ?? 0)] ? new Date(Math.round((number - epoch) * 864e5)) : number;
}

/** The non-empty rows, each up to its last non-empty cell. */
function rowsOf(xml: string, shared: Shared): CellContent[][] {
  const rows: CellContent[][] = [];
  for (const [, cells] of elements(xml, 'row')) {
    const row: CellContent[] = [];
    let at = -1;
    for (const [tag, inner] of elements(cells, 'c')) {
      const letters = /^[A-Z]+/.exec(attribute(tag, 'r') ?? '')?.[0];
      at = letters ? columnOf(letters) : at + 1;
      const content = contentOf(tag, inner, shared);
      if (content === '') continue;
      while (row.length < at) row.push('');
      row[at] = content;
    }
    if (row.length) rows.push(row);
  }
  return rows;
}

const unreadable = (): never =>
  fail(
    'تعذرت قراءة الملف. تأكد من أنه ملف Excel سليم وغير محمي بكلمة مرور',
    'Could not read the file. Check that it is an undamaged Excel file without a password',
  );

/** The parts of the file that contain or describe cells. */
function partsOf(file: Uint8Array): Record<string, Uint8Array> {
  try {
    return unzipSync(file, { filter: ({ name }) => /_rels|workbook|worksheets|styles|sharedStrings/i.test(name) });
  } catch {
    return unreadable();
  }
}

/** The rows of all sheets, in workbook order. */
export function readWorkbook(file: Uint8Array): CellContent[][][] {
  const parts = partsOf(file);
  // Some programs write a namespace prefix in every tag.
  const read = (name = ''): string => {
    const part = parts[name];
    return part ? strFromU8(part).replace(/<(\/?)\w+:/g, '<$1') : '';
  };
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
  const sheets = elements(text, 'sheet').map(([tag]) => near.find((relation) => relation.id === attribute(tag, 'id'))?.part);
  if (!sheets.length) unreadable();
  const kind = (name: string): string => read(near.find((relation) => relation.kind === name)?.part);
  const shared: Shared = {
    texts: elements(kind('sharedStrings'), 'si').map(([, inner]) => richText(inner)),
    dates: dateStyles(kind('styles')),
    epoch: /date1904\s*=\s*["'](?:1|true)/.test(text) ? 24_107 : 25_569,
  };
  return sheets.map((part) => rowsOf(read(part), shared));
}
