import type { CellContent } from '../../workbooks/file-sheet.ts';
import type { SoughtContent } from './column-contents.ts';
import type { Relation } from './column-relations.ts';
import { TITLES } from './import-titles.ts';
import { bNorm } from './written-values.rules.ts';

/** Finds the columns of a table by the titles that people and other programs give them. */

export interface ImportColumn extends SoughtContent {
  ar: string;
  en: string;
  required?: boolean;
  /** Not required, but a row that has only a name is a heading when the table has this column. */
  usual?: boolean;
  /** Holds figures. */
  n?: 'amount' | 'quantity';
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
  /** The column of which it is a part. It may be missing, unless another column has all of that in some rows and nothing in most. */
  partOf?: string;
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
  /** What stands between slashes and brackets, the halves of a title in two languages, and a title without its noun. */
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
    title.replace(/([a-z])(?=[A-Z])|([A-Z])(?=[A-Z][a-z]{2}|[DC]r\b)/g, '$1$2 '),
  );

export function titleOf(cell: CellContent, nouns: readonly string[] = []): Title {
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
    .concat(nouns.map((noun) => ` ${text} `.replace(` ${wordsOf(noun)} `, ' ').trim()));
  return { written: String(cell), text, parts, language: named.length === 1 ? named[0] : undefined };
}

/** Words that name the same column in any title. Most words don't: a postal code is no code, a unit cost no unit. */
const CLEAR = new Set(
  'مدين دائن مدينة دائنة debit credit dr cr phone mobile telephone الجوال الهاتف التليفون تلفون موبايل المحمول email iban الآيبان barcode الباركود warehouse المستودع التشغيلة الانتهاء expiry بالجنيه بالدرهم بالريال بالدينار egp aed sar kwd qar bhd omr jod'
    .split(' ')
    .map(wordsOf),
);

/** How a title may name a column, best first. A similar title must contain a known one: a clear word, or several words. */
const MATCHES: readonly ((title: Title, known: string) => boolean)[] = [
  ({ text }, known) => text === known,
  ({ parts }, known) => parts.includes(known),
  ({ text, parts }, known) =>
    (known.includes(' ') || CLEAR.has(known)) && text.length < 60 && parts.some((part) => ` ${part} `.includes(` ${known} `)),
];

/** How late the balance in a column is, by its title: closing, balance or the whole year, unnamed, opening, movement. */
const AGES: readonly (readonly [title: RegExp, age: number])[] = [
  [/سابق|previous|prior|\blast (?:year|month)/, 1],
  [/ختام|اخر|نهايه|نهائي|closing|ending|\bend\b|final|\bc\/[df]\b/, 4],
  [/تراكمي|حتي تاريخ|منذ|(?:من|خلال) (?:اول|بدايه) سنه|\bytd\b|to date|cumulative|\byear\b/, 3],
  [/شهر|\bmonth|\bmtd\b|\bptd\b/, 0],
  [/افتتاح|اول|بدايه|opening|begin|brought|\bb\/[df]\b/, 1],
  [/رصيد|ارصده|صافي|متبقي|balance|\bnet\b|\bdue\b|on hand|open amount|outstanding|remaining/, 3],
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

/** How many words a title shares with those that are known for a column. */
export const sharedWords = (title: string, key: string, sought: Sought): number =>
  titleOf(title)
    .text.split(' ')
    .filter((word) => knownTitles(sought, key).some((name) => name.split(' ').includes(word))).length;

/** The columns that the titles of a row name, without those that are `used` already. */
export function columnsIn(titles: readonly Title[], sought: Sought, used: readonly number[] = []): ColumnMap {
  const { cols } = sought;
  const map: Record<string, number> = {};
  const { key: balance, insteadOf = [] } = cols.find((column) => column.insteadOf) ?? {};
  const ways = cols.flatMap(({ key, closing }) =>
    knownTitles(sought, key).flatMap((name) =>
      titles.flatMap((title, at) => {
        const way = MATCHES.findIndex((matches) => matches(title, name));
        if (way < 0 || !title.text || used.includes(at)) return [];
        const first = closing ? 20 + 10 * ageOf(title) + (insteadOf.includes(key) ? 5 : 0) : title.language === key ? 10 : 0;
        return { key, at, rank: first - way };
      }),
    ),
  );
  for (const { key, at } of ways.sort((a, b) => b.rank - a.rank)) {
    const rivals = key === balance ? insteadOf : insteadOf.includes(key) ? [balance ?? ''] : [];
    if ([key, ...rivals].some((other) => map[other] !== undefined) || Object.values(map).includes(at)) continue;
    // A name may be there in both languages, or once without saying in which.
    if (key === 'en' && titles[at]?.language !== 'en' && titles[map['ar'] ?? -1]?.language !== 'ar') continue;
    map[key] = at;
  }
  if (map['en'] !== undefined && map['ar'] === undefined) {
    map['ar'] = map['en'];
    delete map['en'];
  }
  return map;
}

/** The columns with balances that other titles name as well as the one that was taken. */
export function unclearColumns(titles: readonly Title[], map: ColumnMap, sought: Sought): ImportColumn[] {
  const others = columnsIn(titles, sought, Object.values(map));
  const ageIn = (columns: ColumnMap, key: string): number => ageOf(titles[columns[key] ?? -1]);
  return sought.cols.filter(
    ({ key, pair, insteadOf }) => (pair ?? insteadOf) && ageIn(map, key) >= 0 && ageIn(map, key) === ageIn(others, key),
  );
}
