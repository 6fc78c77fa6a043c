import { acc } from '../../../ledger/lookups.ts';
import { r2 } from '../../../ledger/money.ts';
import type { AccountType } from '../../../ledger/records.ts';
import type { ImportColumn } from '../file/import-columns.ts';
import type { FileRow } from '../file/import-rows.ts';
import { codeAndName } from '../file/written-values.rules.ts';
import { typesNamed } from './account-words.ts';

/** What the rows of a chart or trial balance say: code, name, type and balance of each. */

export const typeIn = (row: FileRow): AccountType | undefined => typesNamed(row.text('type'))[0];

export const TYPE_COLUMN: ImportColumn = {
  ...{ key: 'type', ar: 'النوع', en: 'Type', titles: ['التصنيف', 'category', 'المجموعة', 'group'] },
  holds: () => (text) => typesNamed(text).length > 0,
};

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

/** What the side of an amount is called, beside it or in a column of its own. */
const SIDES: readonly (readonly [sign: 1 | -1, name: RegExp])[] = [
  [-1, /^c$|(?:^|\P{L})cr(?:edit)?\b|دائن/iu],
  [1, /^d$|(?:^|\P{L})(?:dr|debit)\b|مدين/iu],
];
const isSide = (text: string): boolean => text.length < 8 && SIDES.some(([, name]) => name.test(text));

/** The columns that hold closing balances. The side of each may have a column of its own, which names both. */
export const BALANCE_COLUMNS: readonly ImportColumn[] = [
  { key: 'side', ar: 'مدين أو دائن', en: 'Debit or credit', closing: true, extra: true, holds: () => isSide },
  { key: 'debit', ar: 'مدين', en: 'Debit', n: 'amount', closing: true },
  { key: 'credit', ar: 'دائن', en: 'Credit', n: 'amount', closing: true },
  { key: 'balance', ar: 'الرصيد', en: 'Balance', n: 'amount', closing: true, net: true, extra: true },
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
