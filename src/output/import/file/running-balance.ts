import { hasDecimalCommas, writtenAmount } from '../../../kernel/written-amounts.ts';
import type { CellContent } from '../../workbooks/file-sheet.ts';

/** The side of a balance may be its sign, stand beside it, or be left out. */
const isSame = (one: number, other: number): boolean => Math.abs(Math.abs(one) - Math.abs(other)) < 0.0005;

/** A ledger shows its kind within so many rows. */
const SAMPLE = 500;

/**
 * Whether a column has the running balance of a ledger: each is the one before with the amount of its row, or its debit and
 * credit. It begins anew with each customer or account, or with what was brought forward. The latest row may stand first.
 */
export function isRunning(
  rows: readonly (readonly CellContent[])[],
  balanceAt: number,
  amountsAt: readonly (number | undefined)[],
): boolean {
  const columns = [balanceAt, ...amountsAt];
  const decimalCommas = hasDecimalCommas(rows.slice(0, SAMPLE).flatMap((row) => columns.map((at = -1) => row[at])));
  return [rows, rows.toReversed()].some((ledger) => {
    let [before, isFound] = [0, false];
    const fits = ledger.every((row, i) => {
      if (i > SAMPLE && !isFound) return false;
      const [balance, amount, debit, credit] = columns.map((at = -1) => writtenAmount(row[at], decimalCommas));
      if (typeof balance !== 'number') return true;
      const added = amount ?? (debit ?? 0) - (credit ?? 0);
      // A total repeats the last balance. That of a supplier may grow with credits.
      const ways = [before + added, added || balance, before, ...(typeof amount === 'number' ? [] : [before - added])];
      const now = ways.find((way) => isSame(way, balance));
      isFound ||= !!added && !isSame(balance, added);
      before = now ?? before;
      return now !== undefined;
    });
    return fits && isFound;
  });
}
