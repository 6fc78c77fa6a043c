import { S } from '../../kernel/state.ts';
import { r2, sum } from '../../ledger/money.ts';
import { isDay } from '../../output/import/file/column-contents.ts';
import { titleOf, wordsOf } from '../../output/import/file/import-columns.ts';
import { currencyCalled, isCurrency } from '../../output/import/file/written-currencies.ts';
import { cur } from '../../shell/cells.ts';
import { firstBreak } from '../statements/running-balance.ts';
import type { StatementLineDraft } from '../statements/statement.rules.ts';
import { isBilled, type Rows, type StatementHead, textIn } from '../statements/statement-columns.ts';
import type { BankLine } from './bank.rules.ts';
import { linesOf } from './bank-posting.ts';

/** Finds out whether a statement is of another account than the one for which it is imported. */

/** What a file says of its account. */
export interface StatedAccount {
  /** The last four digits of its numbers. They also end its IBAN, and are shown where the rest is hidden. */
  ends: string[];
  /** Whether one label has several numbers. */
  isOfSeveral: boolean;
  /** The currencies of its amounts other than that of the books. */
  currencies: readonly string[];
}

const hasBalance = ({ bal }: StatementLineDraft): boolean => typeof bal === 'number';

const NUMBER = /\baccount$|\b(?:account|card) (?:no|number)\b|\biban\b|رقم (?:حساب|بطاقه)|ايبان/;
const CURRENCY = /\b(?:currency|ccy)\b|عمله/;
const FOREIGN = /original|foreign|اصل|اجنبي/;
const BILLING = /\bbill|فوتر/;

/** The title of a column with the account of each line. */
const OF_LINE = /^(?:account(?: (?:no|number|iban))?|iban|رقم (?:حساب|ايبان)|ايبان)$/;

const endOf = (number: string): string | undefined => /^[A-Z]{0,2}[\d*x][\dA-Z*x -]*(\d{4})$/i.exec(number)?.[1];

/**
 * How the numbers in a column with the account of each line end. Several numbers that share a running balance, or rarely return, are those
 * of customers and suppliers: each of six must return more often than each of two.
 */
function endsInLines(numbers: readonly string[], lines: readonly StatementLineDraft[]): Set<string> {
  const ends = new Set(numbers.map((number) => endOf(number) ?? ''));
  const isOfOthers =
    ends.size * (ends.size + 2) > numbers.length || (ends.size > 1 && lines.some(hasBalance) && !firstBreak(lines));
  return new Set(isOfOthers || ends.has('') ? [] : ends);
}

/** What a file says of its account, whose `lines` have been read from it. */
export function statedAccount(
  rows: Rows,
  { hdr, titles, map }: Pick<StatementHead, 'hdr' | 'titles' | 'map'>,
  lines: readonly StatementLineDraft[],
): StatedAccount {
  const numbers = new Map<string, Set<string>>();
  const accounts: string[] = [];
  const accountAt = titles.findIndex((title) => titleOf(title).parts.some((part) => OF_LINE.test(part)));
  const currencies = new Set<string>();
  const money = [map.debit, map.credit, map.amount, map.balance];
  // Beside amounts whose title has the currency of the books, or that of the account, another one is that of a transaction abroad.
  const isOwn = money.some((at = -1) => titles[at]?.includes(cur()) || isBilled(titleOf(titles[at] ?? '')));
  const isOfCurrencies = titles
    .map(wordsOf)
    .map((title) => CURRENCY.test(title) && !FOREIGN.test(title) && (!isOwn || BILLING.test(title)));
  for (const [i, row] of rows.entries()) {
    const isLine = i > hdr && isDay(row[map.date ?? -1] ?? '');
    if (isLine) accounts.push(textIn(row[accountAt]));
    for (const [at, cell] of row.entries()) {
      if (typeof cell !== 'string') continue;
      if (money.includes(at)) for (const [word] of cell.matchAll(/\p{L}[\p{L}.]*|\p{Sc}/gu)) currencies.add(word);
      if (isLine && isOfCurrencies[at]) currencies.add(textIn(cell));
      // Lines, also further rows of their texts, name the accounts of others.
      if (isLine || (i > hdr && [map.desc, map.more].includes(at)) || !/\p{L}/u.test(cell)) continue;
      const [label = '', inside] = cell.split(':');
      const value = textIn(inside || row.slice(at + 1).find((next) => textIn(next)));
      if (CURRENCY.test(wordsOf(label))) currencies.add(value);
      const end = NUMBER.test(wordsOf(label)) && endOf(value);
      if (end) numbers.set(wordsOf(label), (numbers.get(wordsOf(label)) ?? new Set()).add(end));
    }
  }
  numbers.set('', endsInLines(accounts, lines));
  const codes = [...currencies].filter(isCurrency).map((text) => currencyCalled(text) as string);
  return {
    ends: [...new Set([...numbers.values()].flatMap((ends) => [...ends]))],
    isOfSeveral: [...numbers.values()].some(({ size }) => size > 1),
    currencies: [...new Set(codes)].filter((code) => code !== cur()),
  };
}

/** The last numbers that a statement of the account has named, when this one has others. */
export function otherNumbers(account: string, { ends }: StatedAccount): readonly string[] | undefined {
  const earlier = S.bankStmts.findLast(({ acc, ends }) => acc === account && ends?.length)?.ends;
  return ends.length && !earlier?.some((end) => ends.includes(end)) ? earlier : undefined;
}

/**
 * The balance before the first line, and the last line that the account has, when none of its lines has left that balance: days are
 * missing between them, or the statement is of another account.
 */
export function balanceGap(
  account: string,
  drafts: readonly StatementLineDraft[],
): { opening: number; last: Readonly<BankLine> } | undefined {
  const first = drafts.findIndex(hasBalance);
  const date = drafts[0]?.date ?? '';
  const earlier = linesOf(account).filter((line) => hasBalance(line) && line.date <= date);
  const opening = r2((drafts[first]?.bal ?? 0) - sum(drafts.slice(0, first + 1), ({ amt }) => amt));
  const last = earlier.at(-1);
  // That of a card may have been read as positive.
  const isKnown = earlier.some(({ bal }) => Math.abs(bal ?? 0) === Math.abs(opening));
  return first < 0 || !last || isKnown ? undefined : { opening, last };
}

/**
 * The balances that an account may have had before a line: where it is there already, the one that it changed; otherwise those of the last
 * day with lines, and of the same day.
 */
export function balancesBefore(account: string, { date, amt, bal }: StatementLineDraft): number[] {
  const lines = linesOf(account).filter((line) => hasBalance(line) && line.date <= date);
  const same = lines.find((line) => line.date === date && line.bal === bal && Math.abs(line.amt) === Math.abs(amt));
  if (same) return [r2((same.bal ?? 0) - same.amt)];
  const last = lines.findLast((line) => line.date < date)?.date ?? date;
  return lines.flatMap((line) => (line.date >= last ? (line.bal ?? []) : []));
}
