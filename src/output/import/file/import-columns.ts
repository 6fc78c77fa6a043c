import type { CellContent } from '../../workbooks/file-sheet.ts';
import { figuresIn, type Relation, relatedColumns, SAMPLE } from './column-relations.ts';
import { TITLES } from './import-titles.ts';
import { isRunning } from './running-balance.ts';
import { bNorm } from './written-values.rules.ts';

/** Finds the columns of a table by the titles that people and other programs give them. */

export interface ImportColumn {
  key: string;
  ar: string;
  en: string;
  required?: boolean;
  /** Not required, but a row that has only a name is a heading when the table has this column. */
  usual?: boolean;
  /** Holds figures. */
  n?: 'amount' | 'quantity';
  /** Holds days: any, or none after the day of the import. */
  day?: 'any' | 'past';
  /** Of several balances in a row, the latest one counts: not the opening one, and not the movement. */
  closing?: boolean;
  /** Holds in one column what these hold. Only the later balances are read. */
  insteadOf?: readonly string[];
  /** The column without which it can't be read: credits beside debits. When a file has several such pairs, the user says which. */
  pair?: string;
  /** The column that is read instead when a table lacks this one. Its names may begin with codes. */
  fallback?: string;
  /** Read when a file has it, but not part of the template. */
  extra?: boolean;
  /** Only read to understand the rows: neither shown nor imported. */
  aside?: boolean;
  /** The values offered in the template. */
  words?: readonly (readonly [ar: string, en: string])[];
  /** Titles that name this column in this kind of import only. */
  titles?: readonly string[];
}

/** What a table is read for: a kind of import, or bank statements. */
export interface Sought {
  cols: readonly ImportColumn[];
  /** What the records are called, in titles and in the names of sheets. */
  nouns?: readonly string[];
  /** Keys of which one column is needed. */
  oneOf?: readonly string[];
  /** Keys of which the user is asked for one column, when a table has none of them but figures in a column that nobody reads. */
  asked?: readonly (readonly string[])[];
  /** Where the columns go that this import doesn't read, by their title. */
  elsewhere?: readonly (readonly [title: RegExp, ar: string, en: string])[];
  /** What tells columns whose titles are unknown. */
  relations?: readonly Relation[];
}

/** Column positions by key. */
export type ColumnMap = Readonly<Record<string, number>>;

export interface TableHead {
  /** The position of the row with the titles; -1 when there is none. */
  hdr: number;
  map: ColumnMap;
  /** The titles as written, by position. */
  titles: readonly string[];
  /** The positions of the columns that hold figures. */
  figures: readonly number[];
  /** The keys of which the user has said that the table has no column. */
  lacking: readonly string[];
  /** The missing columns that the import needs, and those for which the user is asked. */
  miss: readonly ImportColumn[];
  /** Those that several columns of the table could be. */
  unclear: readonly ImportColumn[];
  /** Whether it lists all movements, with a running balance. */
  isLedger: boolean;
}

/** A title without case, spelling variants, punctuation and articles. */
export const wordsOf = (text: unknown): string =>
  bNorm(text)
    .replace(/[_.:*#-]/g, ' ')
    .replace(/(^|[^\u0621-\u064A])ال(?=[\u0621-\u064A]{2})/g, '$1')
    .replace(/\s+/g, ' ')
    .trim();

interface Title {
  text: string;
  /** What stands between slashes and brackets, the halves of a title in two languages, and a title without its group. */
  parts: readonly string[];
  /** The language of a name: "Name (Arabic)". */
  language: 'ar' | 'en' | undefined;
}

const LANGUAGES = { ar: /\b(ar|arabic)\b|ب?(ال)?عربيه?(?= |$|\))/, en: /\b(en|english)\b|ب?(ال)?ان[جكق]ليزيه?(?= |$|\))/ };

const SHORTENED: readonly (readonly [RegExp, string])[] = [
  [/\bdoc\b/i, 'document'],
  [/\binv\b/i, 'invoice'],
  [/(^|\s|ال)كلفة/, '$1تكلفة'],
  [/\ba\/c\b|\bacct\b/i, 'account'],
  [/\bacc(?:um\w*)?\.? ?dep\w*/i, 'accumulated depreciation'],
  [/\bdep(?:n|r|rn)\b/i, 'depreciation'],
];

/** Words that are written together or shortened: "InvoiceNumber", "VATNumber", "Doc date". */
const inFull = (title: string): string =>
  SHORTENED.reduce(
    (text, [short, full]) => text.replace(short, full),
    title.replace(/([a-z])(?=[A-Z])|([A-Z])(?=[A-Z][a-z]{2})/g, '$1$2 '),
  );

function titleOf(cell: CellContent, withoutGroup = ''): Title {
  const whole = wordsOf(inFull(String(cell))).replace(/ ?\/ ?/g, '/');
  const named = (['ar', 'en'] as const).filter((language) => LANGUAGES[language].test(whole));
  const text = named
    .reduce((left, language) => left.replace(LANGUAGES[language], ''), whole)
    .replace(/\(\s*\)/g, '')
    .replace(/\s+/g, ' ')
    .trim();
  const parts = text
    .replace(/([\u0621-\u064A]) (?=[a-z])|([a-z]) (?=[\u0621-\u064A])/g, '$1$2|')
    .split(/[/|()]/)
    .map((part) => part.trim())
    .concat(withoutGroup && titleOf(withoutGroup).text);
  return { text, parts, language: named.length === 1 ? named[0] : undefined };
}

/** Words that name the same column in any title. Most words don't: a postal code is no code, a unit cost no unit. */
const CLEAR = new Set(
  'مدين دائن مدينة دائنة debit credit dr cr phone mobile telephone الجوال الهاتف التليفون تلفون موبايل المحمول email iban الآيبان barcode الباركود warehouse المستودع التشغيلة الانتهاء expiry بالجنيه بالدرهم بالريال بالدينار egp aed sar kwd qar bhd omr jod'
    .split(' ')
    .map(wordsOf),
);

/** "Year to date" is no date. */
const isDate = (text: string): boolean => /date|تاريخ/.test(text.replace(/to date|تاريخه/, ''));

/** How a title may name a column, best first. A similar title must contain a known one: a clear word, or several words. */
const MATCHES: readonly ((title: Title, known: string) => boolean)[] = [
  ({ text }, known) => text === known,
  ({ parts }, known) => parts.includes(known),
  ({ text }, known) =>
    (known.includes(' ') || CLEAR.has(known)) &&
    text.length < 60 &&
    isDate(text) === isDate(known) &&
    ` ${text} `.includes(` ${known} `),
];

/** How late the balance in a column is, by its title: closing, balance or the whole year, unnamed, opening, movement. */
const AGES: readonly (readonly [title: RegExp, age: number])[] = [
  [/سابق|previous|prior|\blast (?:year|month)/, 1],
  [/ختام|اخر|نهايه|نهائي|closing|ending|\bend\b|final/, 4],
  [/تراكمي|حتي تاريخ|منذ|(?:من|خلال) (?:اول|بدايه) سنه|\bytd\b|to date|cumulative|\byear\b/, 3],
  [/شهر|\bmonth|\bmtd\b|\bptd\b/, 0],
  [/افتتاح|اول|بدايه|opening|begin|brought/, 1],
  [/رصيد|ارصده|صافي|متبقي|balance|\bnet\b|\bdue\b|on hand|open amount|outstanding|remaining/, 3],
  [/حرك|خلال|مجموع|مجاميع|اجمالي|movement|transaction|activity|period|change|total/, 0],
];
const ageOf = ({ text }: Title): number => AGES.find(([title]) => title.test(text))?.[1] ?? 2;

type KnownTitles = ReadonlyMap<string, readonly string[]>;

const knownTitles = ({ cols, nouns = [] }: Sought): KnownTitles =>
  new Map(
    cols.map(({ key, ar, en, titles = [] }) => [
      key,
      [ar, en, ...(TITLES[key] ?? []), ...titles]
        .flatMap((title) => (title.includes('#') ? nouns.map((noun) => title.replace('#', noun)) : title))
        .map((title) => titleOf(title).text),
    ]),
  );

/** The columns that the titles of a row name. */
function columnsIn(titles: readonly Title[], cols: readonly ImportColumn[], known: KnownTitles): ColumnMap {
  const map: Record<string, number> = {};
  /** Takes the first free title that names the column in this way, by the order of the known titles. */
  const find = (key: string, matches: (title: Title, known: string) => boolean): void => {
    if (map[key] !== undefined) return;
    const taken = new Set(Object.values(map));
    for (const name of known.get(key) ?? []) {
      const at = titles.findIndex((title, i) => title.text && !taken.has(i) && matches(title, name));
      if (at < 0) continue;
      map[key] = at;
      return;
    }
  };

  for (const { key } of cols.filter((column) => column.closing))
    for (const age of [4, 3, 2, 1, 0])
      for (const matches of MATCHES) find(key, (title, name) => ageOf(title) === age && matches(title, name));
  for (const { key, insteadOf = [] } of cols) {
    const age = (column: string): number => (map[column] === undefined ? -1 : ageOf(titles[map[column]] as Title));
    const other = Math.max(...insteadOf.map(age));
    // Beside opening balances, columns without a closer name are the movement: the file has no closing balances.
    const isMovement = other === 2 && titles.some((title) => ageOf(title) === 1);
    if (insteadOf.length) for (const dropped of age(key) > other || isMovement ? insteadOf : [key]) delete map[dropped];
  }
  // A name may be there in both languages, or once without saying in which.
  for (const key of ['ar', 'en'])
    for (const matches of MATCHES) find(key, (title, name) => title.language === key && matches(title, name));
  for (const matches of MATCHES)
    for (const { key } of cols.filter((column) => !column.closing))
      if (key !== 'en' || titles[map['ar'] ?? -1]?.language === 'ar') find(key, matches);
  if (map['en'] !== undefined && map['ar'] === undefined) {
    map['ar'] = map['en'];
    delete map['en'];
  }
  for (const { key, fallback = '' } of cols) {
    if (map[key] !== undefined || map[fallback] === undefined) continue;
    map[key] = map[fallback];
    delete map[fallback];
  }
  return map;
}

/** The columns with balances that other titles name as well as the one that was taken. */
function unclearColumns(
  titles: readonly Title[],
  map: ColumnMap,
  cols: readonly ImportColumn[],
  known: KnownTitles,
): ImportColumn[] {
  const used = new Set(Object.values(map));
  return cols.filter(({ key, pair, insteadOf }) => {
    const taken = titles[map[key] ?? -1];
    const names = known.get(key) ?? [];
    const isNamed = (title: Title): boolean => MATCHES.some((matches) => names.some((name) => matches(title, name)));
    return (
      !!(pair ?? insteadOf) &&
      !!taken &&
      titles.some((title, at) => !used.has(at) && ageOf(title) === ageOf(taken) && isNamed(title))
    );
  });
}

/** How many rows may lie above the titles of a table. */
const HEAD_ROWS = 40;

const isText = (cell: CellContent): boolean => typeof cell === 'string' && !/^[\d\s.,()-]*$/.test(cell);

/**
 * The titles in a row. Those below a row of groups take the name of their group: "Closing balance" over "Debit" and
 * "Credit". A group stands above its first title, and a title that needs no group in the upper row alone.
 */
function titlesAt(
  rows: readonly (readonly CellContent[])[],
  at: number,
): { titles: string[]; named: Title[]; isGrouped: boolean } {
  const own = (rows[at] ?? []).map((cell) => String(cell).trim());
  const above = (rows[at - 1] ?? []).map((cell) => String(cell).trim());
  const filled = own.filter(Boolean);
  const isGrouped =
    above.filter(Boolean).length > 1 &&
    [...above, ...own].every((cell) => !cell || isText(cell)) &&
    own.every((cell, i) => !cell || !above[i] || (!above[i + 1] && !!own[i + 1])) &&
    (new Set(filled).size < filled.length || above.some((cell, i) => cell && !own[i]));
  if (!isGrouped) return { titles: own, named: own.map((title) => titleOf(title)), isGrouped };
  let group = '';
  const titles = Array.from({ length: Math.max(own.length, above.length) }, (_, i) => {
    group = above[i] || (own[i] ? group : '');
    return [group, own[i]].filter(Boolean).join(' ');
  });
  return { titles, named: titles.map((title, i) => titleOf(title, own[i])), isGrouped };
}

/** The columns that a table lacks, if the import needs them or a column with unknown figures may be one of them. */
export function missing(
  { map, titles, figures, lacking }: Pick<TableHead, 'map' | 'titles' | 'figures' | 'lacking'>,
  { cols, oneOf = [], asked = [], elsewhere = [] }: Sought,
): ImportColumn[] {
  const isThere = (key = ''): boolean => map[key] !== undefined;
  const read = new Set(Object.values(map));
  const isUnknown = (at: number): boolean => !read.has(at) && !elsewhere.some(([title]) => title.test(wordsOf(titles[at])));
  const open = figures.some(isUnknown) ? asked.filter((keys) => !keys.some((key) => isThere(key) || lacking.includes(key))) : [];
  return cols.filter(
    ({ key, required, pair, aside }) =>
      !isThere(key) &&
      (!!required ||
        (!aside && isThere(pair)) ||
        (oneOf[0] === key && !oneOf.some(isThere)) ||
        open.some(([first]) => first === key)),
  );
}

/** The names of records in a column without a title: the only one of texts, when no other column holds names. */
function untitledNames(
  rows: readonly (readonly CellContent[])[],
  { hdr, map, titles }: Pick<TableHead, 'hdr' | 'map' | 'titles'>,
  { cols }: Sought,
): ColumnMap {
  const key = ['ar', 'party'].find((name) => cols.some((column) => column.key === name));
  if (!key || map[key] !== undefined) return map;
  const below = rows.slice(hdr + 1, hdr + 1 + SAMPLE).filter((row) => row.filter((cell) => cell !== '').length > 1);
  const isOfTexts = (at = -1): boolean => 2 * below.filter((row) => isText(row[at] ?? '')).length > below.length;
  if (isOfTexts(map['code'])) return map;
  const width = Math.max(0, ...below.map((row) => row.length));
  const [untitled, another] = Array.from({ length: width }, (_, at) => at).filter((at) => !titles[at] && isOfTexts(at));
  return untitled === undefined || another !== undefined ? map : { ...map, [key]: untitled };
}

/**
 * The columns of a ledger, when the balance runs that would be read: the amounts beside it are read instead, and the balance
 * only where it was brought forward, beside no debit or credit.
 */
function ledgerColumns(
  rows: readonly (readonly CellContent[])[],
  titles: readonly Title[],
  map: ColumnMap,
  { cols, known }: { cols: readonly ImportColumn[]; known: KnownTitles },
): ColumnMap | undefined {
  const { key = '' } = cols.find((column) => column.insteadOf && map[column.key] !== undefined) ?? {};
  const at = map[key];
  if (at === undefined) return undefined;
  const others = columnsIn(titles.with(at, titleOf('')), cols, known);
  const isLedger = isRunning(rows, at, [others[key], others['debit'], others['credit']]);
  return isLedger ? { [key]: at, ...others } : undefined;
}

/** How many words a title shares with those that are known for a column. */
const sharedWords = ({ text }: Title, names: readonly string[] = []): number =>
  text.split(' ').filter((word) => names.some((name) => name.split(' ').includes(word))).length;

/** The columns of a table with those that its relations tell, below its titles. */
export function withRelated(
  rows: readonly (readonly CellContent[])[],
  { hdr, titles, map, lacking }: Pick<TableHead, 'hdr' | 'titles' | 'map' | 'lacking'>,
  sought: Sought,
): ColumnMap {
  const known = knownTitles(sought);
  const relations = (sought.relations ?? []).filter(({ keys }) => !keys.some((key) => lacking.includes(key)));
  const likeness = (key: string, at: number): number => sharedWords(titleOf(titles[at] ?? ''), known.get(key));
  return relatedColumns(rows.slice(hdr + 1), relations, map, likeness).map;
}

/** The first row that can only hold titles, in a table whose titles are all unknown. */
const likelyTitles = (rows: readonly (readonly CellContent[])[]): number =>
  rows.slice(0, HEAD_ROWS).findIndex((row) => {
    const filled = row.filter((cell) => cell !== '');
    return filled.length > 1 && filled.every(isText);
  });

/** Finds the titles of a table among its first rows: the row that names most columns. */
export function impMap(rows: readonly (readonly CellContent[])[], sought: Sought): TableHead {
  const known = knownTitles(sought);
  let best: Pick<TableHead, 'hdr' | 'map' | 'titles'> & { named: Title[] } = { hdr: -1, map: {}, titles: [], named: [] };
  rows.slice(0, HEAD_ROWS).forEach((_, hdr) => {
    const { titles, named, isGrouped } = titlesAt(rows, hdr);
    const map = columnsIn(named, sought.cols, known);
    const more = Object.keys(map).length - Object.keys(best.map).length;
    // Titles in two rows end with the second one, even when the first names all columns.
    if (more > 0 || (more === 0 && isGrouped && best.hdr === hdr - 1)) best = { hdr, map, titles, named };
  });
  if (best.hdr < 0) {
    const hdr = likelyTitles(rows);
    best = { ...best, hdr, titles: hdr < 0 ? [] : titlesAt(rows, hdr).titles };
  }
  const { named, ...head } = { ...best, lacking: [] };
  const below = rows.slice(head.hdr + 1);
  const ledger = ledgerColumns(below, named, head.map, { cols: sought.cols, known });
  head.map = ledger ?? withRelated(rows, head, sought);
  const unclear = unclearColumns(named, head.map, sought.cols, known);
  const clear = Object.entries(head.map).filter(([key]) => !unclear.some((column) => column.key === key));
  const map = untitledNames(rows, { ...head, map: Object.fromEntries(clear) }, sought);
  const found = { ...head, map, figures: [...figuresIn(below).keys()] };
  return { ...found, unclear, miss: missing(found, sought), isLedger: !!ledger };
}
