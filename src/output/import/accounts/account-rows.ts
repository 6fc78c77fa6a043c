import { acc } from '../../../ledger/lookups.ts';
import { r2, sum } from '../../../ledger/money.ts';
import type { AccountType } from '../../../ledger/records.ts';
import type { ImportColumn } from '../file/import-columns.ts';
import type { FileRow } from '../file/import-rows.ts';
import { codeAndName } from '../file/written-values.rules.ts';
import { typesNamed } from './account-words.ts';

/** What the rows of a chart or trial balance say: code, name, type and balance of each, and which of them are headers. */

export const typeIn = (row: FileRow): AccountType | undefined => typesNamed(row.text('type'))[0];

/** Whether a text names a type of account, as one cell of a column that has it. */
export const isType = (text: string): boolean => typesNamed(text).length > 0;

/**
 * Code and name of a row. They often share a column: "1101 - Cash". Some programs have names only, which may hold figures:
 * "Input VAT 5%".
 */
export function written(row: FileRow): { code: string; name: string } {
  const [text, ar] = [row.code('code'), row.text('ar')];
  const { code, name } = codeAndName(text) ?? { code: text, name: '' };
  const isName = !/\d/.test(code) || (!ar && !name && /\p{L}.*\s|\s.*\p{L}/u.test(code));
  return isName && !acc(text) ? { code: '', name: ar || text } : { code, name: ar || name };
}

/** What only accounts call their codes and names. */
export const CODE_TITLES = ['gl code', 'ledger code'];
export const NAME_TITLES = ['ledger', 'ledger name', 'account title', 'البيان', '# description', 'description', 'الوصف'];
export const TYPE_TITLES = ['# group', 'main group', 'group', 'category', 'مجموعة #', 'المجموعة', 'التصنيف'];

/** What the side of an amount is called, beside it or in a column of its own. */
const SIDES: readonly (readonly [sign: 1 | -1, name: RegExp])[] = [
  [-1, /^c$|\bcr(?:edit)?\b|دائن/i],
  [1, /^d$|\bdr\b|\bdebit\b|مدين/i],
];
const isSide = (text: string): boolean => text.length < 8 && SIDES.some(([, name]) => name.test(text));

/** The columns that hold closing balances. The side of each may have a column of its own, which names both. */
export const BALANCE_COLUMNS: readonly ImportColumn[] = [
  { key: 'side', ar: 'مدين أو دائن', en: 'Debit or credit', closing: true, extra: true, holds: () => isSide },
  { key: 'debit', ar: 'مدين', en: 'Debit', n: 'amount', closing: true, pair: 'credit' },
  { key: 'credit', ar: 'دائن', en: 'Credit', n: 'amount', closing: true, pair: 'debit' },
  { key: 'balance', ar: 'الرصيد', en: 'Balance', n: 'amount', closing: true, insteadOf: ['debit', 'credit'], extra: true },
];

/** The balance of a row, credits as negative; nothing when the file doesn't name the side of its amounts. */
export function sidedBalance(row: FileRow, key: string): number | undefined {
  const [debit, credit] = [row.amount('debit') ?? 0, row.amount('credit') ?? 0];
  if (debit || credit) return r2(debit - credit);
  const texts = [row.text(key), row.text('side')];
  const [sign] = SIDES.find(([, name]) => texts.some((text) => name.test(text))) ?? [];
  return sign && sign * Math.abs(row.amount(key) ?? 0);
}

/** The balance of a row, credits as negative. */
export const balanceOf = (row: FileRow): number => sidedBalance(row, 'balance') ?? row.amount('balance') ?? 0;

/** What a padded code says: 11 for 110000, and 1-1 for 1-1000. */
const stemOf = (code: string): string => code.replace(/[-./0]+$/, '');

/** The nearest code above each code of the file: 11 above 1101, and 110000 above 110100 when the file pads its codes. */
export function codesAbove(codes: readonly string[]): Map<string, string> {
  const known = new Set(codes);
  const isPadded = new Set(codes.map(({ length }) => length)).size === 1;
  // Between 5090 and 5110, 5100 is the next account and no header.
  const steps = codes.map((code) => Number(code.replace(/\D/g, '')));
  const isNext = (at: number): boolean => 2 * (steps[at] ?? 0) === (steps[at - 1] ?? Number.NaN) + (steps[at + 1] ?? 0);
  const stems = new Map(codes.flatMap((code, at) => (isPadded && isNext(at) ? [] : [[isPadded ? stemOf(code) : code, code]])));
  const above = new Map<string, string>();
  for (const code of known) {
    const own = isPadded ? stemOf(code) : code;
    for (let length = own.length - 1; length > 0 && !above.has(code); length--) {
      const header = stems.get(own.slice(0, length));
      if (header) above.set(code, header);
    }
  }
  return above;
}

/**
 * The codes of headers. A header has no balance, or that of the accounts below it: in a plain list of accounts, 1000 may be
 * the petty cash and 1010 a bank. Such an account is taken out of what lies above others.
 */
export function headersIn(byCode: ReadonlyMap<string, FileRow>, above: Map<string, string>): Set<string> {
  const below = new Map<string, string[]>();
  for (const [code, header] of above) below.set(header, [...(below.get(header) ?? []), code]);
  const totals = new Map<string, number>();
  const headers = new Set(below.keys());
  function totalOf(code: string): number {
    const known = totals.get(code);
    if (known !== undefined) return known;
    const row = byCode.get(code);
    const own = row ? balanceOf(row) : 0;
    totals.set(code, own);
    const accounts = sum(below.get(code) ?? [], totalOf);
    const isHeader = headers.has(code) && (!own || r2(own) === r2(accounts));
    if (!isHeader) headers.delete(code);
    const total = isHeader ? accounts : r2(own + accounts);
    totals.set(code, total);
    return total;
  }
  for (const code of below.keys()) totalOf(code);
  for (const account of below.keys()) {
    if (headers.has(account)) continue;
    const header = above.get(account);
    for (const [code, nearest] of above)
      if (nearest === account) {
        if (header && header !== code) above.set(code, header);
        else above.delete(code);
      }
  }
  return headers;
}

/** Pairs of accounts are only tried in files of a few hundred rows: each pair takes as long as reading all groups. */
const MOST_PAIRED = 5000;

/**
 * The group of each row, for files whose groups stand above their accounts with the total of them. Debits and
 * credits tell whether the groups were found: without them, they are equal. When they are equal with them as well, either all
 * accounts are in a group or none.
 */
export function groupsIn(rows: readonly FileRow[]): ReadonlyMap<FileRow, FileRow> {
  const amounts = new Map(rows.map((row) => [row, Math.round(1000 * balanceOf(row))]));
  const amountOf = (row: FileRow | undefined): number => (row && amounts.get(row)) ?? 0;
  const isBalanced = !sum(rows, amountOf);
  // Two accounts may happen to have the same balance, like the capital of two partners. One above the other, they look like a
  // group with a single account: first all of them are taken for groups, then all but one or two, and at last none.
  const twins = rows.filter((row, at) => amountOf(row) && amountOf(row) === amountOf(rows[at + 1]));
  const few =
    twins.length * rows.length > MOST_PAIRED ? [] : twins.flatMap((one, at) => twins.slice(at).map((other) => [one, other]));
  for (const accounts of [[], ...few, twins].map((apart) => new Set(apart))) {
    const groups = new Map<FileRow, FileRow>();
    /** The accounts and groups after a row that are in no group yet, from the last one, and the total up to each. */
    const [single, totals]: [FileRow[], number[]] = [[], [0]];
    for (const row of rows.toReversed()) {
      const [amount, total = 0] = [amountOf(row), totals.at(-1)];
      // With the accounts at its end that cancel each other out: an asset and all of its depreciation.
      const beginning = amount ? totals.indexOf(total - amount) : -1;
      if (beginning >= 0 && beginning <= single.length - (accounts.has(row) ? 2 : 1)) {
        for (const other of single.splice(beginning)) groups.set(other, row);
        totals.length = beginning + 1;
      }
      single.push(row);
      totals.push((totals.at(-1) ?? 0) + amount);
    }
    const headers = new Set(groups.values());
    const isComplete = headers.size < groups.size && single.every((row) => !amountOf(row) || headers.has(row));
    if (!sum(single, amountOf) && (!isBalanced || isComplete)) return groups;
  }
  return new Map();
}
