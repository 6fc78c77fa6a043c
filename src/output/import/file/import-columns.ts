import type { CellContent } from '../../workbooks/file-sheet.ts';
import { TITLES } from './import-titles.ts';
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
  /** Holds names, codes and numbers that each stand there once, or one of a few states. */
  is?: 'name' | 'code' | 'state';
  /** Tells which texts can stand in it. It is called once for a table. */
  holds?(): (text: string) => boolean;
  /** Of several balances in a row, the latest one counts: not the opening one, and not the movement. */
  closing?: boolean;
  /** Holds what debits and credits hold, in one column. Only the later balances are read. */
  net?: boolean;
  /** The column that is read instead when a table lacks this one. Its names may begin with codes. */
  fallback?: string;
  /** Read when a file has it, but not part of the template. */
  extra?: boolean;
  /** Only read to understand the rows: neither shown nor imported. */
  aside?: boolean;
  /** The column of which it is a part. It may be missing, unless another column has all of that in some rows and nothing in most. */
  partOf?: string;
  /** The values offered in the template. */
  words?: readonly (readonly [ar: string, en: string])[];
  /** Titles that name this column in this kind of import only. */
  titles?: readonly string[];
  /** What is asked when several columns of a table could be this one. */
  question?: readonly [ar: string, en: string];
}

/** What a column holds, whatever its title says. */
export interface Content {
  at: number;
  kind: 'days' | 'figures' | 'texts';
  /** Whether it may hold names, codes, which may be figures, or states: a few texts that return. */
  is: 'name' | 'code' | 'state' | undefined;
  /** The cells of all rows. */
  cells: readonly CellContent[];
  /** The cells as they are written, without the empty ones. */
  texts: readonly string[];
  /** The figures of all rows, 0 for an empty cell; none in other columns. */
  figures: readonly number[];
}

/** What tells columns by how their figures belong together. */
export interface Relation {
  /** The columns, by key. Some may only be there to find the others: the net value of an asset tells its depreciation. */
  keys: readonly string[];
  /**
   * Whether the figures of a row, in the order of `keys`, fit together. An empty cell is 0. `before` has the figures of the row
   * above, for balances that run; where the latest row stands first, those of the row below. `undefined` for a row that would
   * fit in any case, such as one without a quantity.
   */
  fits(figures: readonly number[], before: readonly number[]): boolean | undefined;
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
  /**
   * Finds the columns of amounts, and tells which of them only the user can name. The user has `chosen` those with these keys, and said
   * which are `lacking`.
   */
  amounts?(table: {
    contents: readonly Content[];
    titles: readonly string[];
    map: ColumnMap;
    chosen: readonly string[];
    lacking: readonly string[];
  }): { map: ColumnMap; unclear: readonly string[] };
}

/** Column positions by key. */
export type ColumnMap = Readonly<Record<string, number>>;

/** The columns that are only read together. When a table has several such pairs, the user says which. */
export const SIDES: readonly string[] = ['debit', 'credit'];

/** A title without case, spelling variants, punctuation and articles. */
export const wordsOf = (text: unknown): string =>
  bNorm(text)
    .replace(/[_.:*#-]/g, ' ')
    .replace(/(^|[^\u0621-\u064A])ال(?!ي?ات(?![\u0621-\u064A]))(?=[\u0621-\u064A]{2})/g, '$1')
    .replace(/\s+/g, ' ')
    .trim();

export interface Title {
  /** As it stands in the file. */
  written: string;
  text: string;
  /** The whole, what stands between slashes and brackets, the halves of a title in two languages, and a title without its noun. */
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
  // With a further word, a title counts for less than "Useful life" beside it.
  [/\bdep\.? ?(?=%|rate\b)/i, 'yearly depreciation '],
];

/** Words that are written together or shortened: "InvoiceNumber", "VATNumber", "Doc date". */
const inFull = (title: string): string =>
  SHORTENED.reduce(
    (text, [short, full]) => text.replace(short, full),
    title.replace(/([a-z])(?=[A-Z])|([A-Z])(?=[A-Z][a-z]{2}|[DC]r\b)/g, '$1$2 '),
  );

export function titleOf(cell: CellContent, nouns: readonly string[] = []): Title {
  const whole = wordsOf(inFull(String(cell)).replaceAll('%', ' % ')).replace(/ ?\/ ?/g, '/');
  const [language, another] = (['ar', 'en'] as const).filter((name) => LANGUAGES[name].test(whole));
  const text = whole
    .replace(LANGUAGES.ar, '')
    .replace(LANGUAGES.en, '')
    .replace(/\(\s*\)/g, '')
    .trim();
  const parts = [
    text,
    ...text.replace(/([\u0621-\u064A]) (?=[a-z])|([a-z]) (?=[\u0621-\u064A])/g, '$1$2|').split(/[/|()]/),
    ...nouns.map((noun) => ` ${text} `.replace(` ${wordsOf(noun)} `, ' ')),
  ].map((part) => part.trim());
  return { written: String(cell), text, parts, language: another ? undefined : language };
}

/** Words that name the same column in any title. Most words don't: a postal code is no code, a unit cost no unit. */
const CLEAR = new Set(
  'مدين دائن مدينة دائنة debit credit dr cr phone mobile telephone الجوال الهاتف التليفون تلفون موبايل المحمول email iban الآيبان barcode الباركود التشغيلة الانتهاء expiry بالجنيه بالدرهم بالريال بالدينار egp aed sar kwd qar bhd omr jod'
    .split(' ')
    .map(wordsOf),
);

/** Whether a title contains a known one: a clear word, or several words. */
const isSimilar = ({ parts }: Title, known: string): boolean =>
  (known.includes(' ') || CLEAR.has(known)) && parts.some((part) => ` ${part} `.includes(` ${known} `));

/** How late the balance in a column is, by its title: closing, balance or the whole year, unnamed, opening, movement. */
const AGES: readonly (readonly [title: RegExp, age: number])[] = [
  [/تراكمي|حتي تاريخ|منذ|(?:من|خلال) (?:اول|بدايه) سنه|\bytd\b|to date|cumulative/, 3],
  [/سابق|افتتاح|اول|بدايه|previous|prior|\blast (?:year|month)|opening|begin|brought|\bb\/[df]\b/, 1],
  [/ختام|اخر|نهايه|نهائي|closing|ending|\bend\b|final|\bc\/[df]\b/, 4],
  [/شهر|\bmonth|\bmtd\b|\bptd\b/, 0],
  [/رصيد|ارصده|صافي|متبقي|balance|\bnet\b|\bdue\b|on hand|open amount|outstanding|remaining|\byear\b/, 3],
  [/حرك|خلال|مجموع|مجاميع|اجمالي|movement|transaction|activity|period|change|total/, 0],
];
const ageOf = (title: Title | undefined): number => (title ? (AGES.find(([pattern]) => pattern.test(title.text))?.[1] ?? 2) : -1);

const KNOWN = new WeakMap<Sought, ReadonlyMap<string, readonly string[]>>();

/** The titles that are known for a column, best first. */
function knownTitles(sought: Sought, key: string): readonly string[] {
  const { cols, nouns = [] } = sought;
  const known =
    KNOWN.get(sought) ??
    new Map(
      cols.map(({ key, ar, en, titles = [] }) => [
        key,
        [ar, en, ...(TITLES[key] ?? []), ...titles]
          .flatMap((title) => (title.includes('#') ? nouns.map((noun) => title.replace('#', noun)) : title))
          .map((title) => titleOf(title).text),
      ]),
    );
  KNOWN.set(sought, known);
  return known.get(key) ?? [];
}

/**
 * How well a title fits a column: how many words it shares with the titles known for it; -1 for one that says "balance", where the
 * column is for something else.
 */
export function likeness(title: string, key: string, sought: Sought): number {
  const { text } = titleOf(title);
  if (/رصيد|balance/.test(text) && !sought.cols.some((column) => column.key === key && column.closing)) return -1;
  return text.split(' ').filter((word) => knownTitles(sought, key).some((name) => name.split(' ').includes(word))).length;
}

/**
 * The columns that the titles of a row name, without those that are `used` already. Balances come first, the latest before others;
 * then names in the language that their column asks for, other columns, and names in English that don't say so.
 */
export function columnsIn(titles: readonly Title[], sought: Sought, used: readonly number[] = []): ColumnMap {
  const map: Record<string, number> = {};
  const { key: balance = '' } = sought.cols.find(({ net }) => net) ?? {};
  // A name may be there in both languages, or once without saying in which.
  const isInBoth = titles.some(({ language }) => language === 'ar');
  const ways = sought.cols.flatMap(({ key, closing }) =>
    knownTitles(sought, key).flatMap((name) =>
      titles.flatMap((title, at) => {
        const isExact = title.parts.includes(name);
        if (used.includes(at) || !(isExact || isSimilar(title, name))) return [];
        if (key === 'en' && title.language !== key && !isInBoth) return [];
        const byAge = 20 + 10 * ageOf(title) + (SIDES.includes(key) ? 5 : 0);
        const byLanguage = (title.language === key ? 10 : title.language ? -5 : 0) - (key === 'en' ? 20 : 0);
        return { key, at, rank: (closing ? byAge : byLanguage) + Number(isExact) };
      }),
    ),
  );
  for (const { key, at } of ways.sort((a, b) => b.rank - a.rank)) {
    const rivals = key === balance ? SIDES : SIDES.includes(key) ? [balance] : [];
    const isTaken = [key, ...rivals].some((other) => map[other] !== undefined) || Object.values(map).includes(at);
    if (!isTaken) map[key] = at;
  }
  return map;
}

/** The columns with balances that other titles name as well as the one that was taken. */
export function unclearColumns(titles: readonly Title[], map: ColumnMap, sought: Sought): ImportColumn[] {
  const others = columnsIn(titles, sought, Object.values(map));
  const ageIn = (columns: ColumnMap, key: string): number => ageOf(titles[columns[key] ?? -1]);
  return sought.cols.filter(
    ({ key, net }) => (net || SIDES.includes(key)) && ageIn(map, key) >= 0 && ageIn(map, key) === ageIn(others, key),
  );
}
