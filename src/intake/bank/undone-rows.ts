import { writtenAmount } from '../../kernel/written-amounts.ts';
import { wordsOf } from '../../output/import/file/import-columns.ts';
import type { StatementLineDraft } from './bank.rules.ts';
import { agreementOf } from './running-balance.ts';
import type { Rows, StatementColumnMap } from './statement-columns.ts';

/** Finds the rows of a statement that changed nothing, by their status. */

type Row = Rows[number];

const PENDING = /^(?:pending|processing|in pro(?:cess|gress)|on hold|معلقه?|قيد|(?:في |ب)انتظار)(?!\p{L})/u;
const FAILED = /^(?:failed|unsuccessful|declined|rejected|cancell?ed|فاشله?|فشلت?|غير ناجحه?|مرفوضه?|ملغ(?:ي|اه|يه))(?!\p{L})/u;
const RETURNED = /return|revers|refund|cancel|ارجاع|اعاده|مرتجع|استرجاع|استرداد|مسترد|عكس|الغاء/;

/** Whether the narrative of a line says that it takes back another one. */
const isReturn = (text: string, other: string): boolean => text.includes(other) || other.includes(text) || RETURNED.test(text);

/**
 * The rows with an amount that are pending or failed. Some changed the account all the same: the balance holds them. Where it doesn't
 * tell, a failed transfer that another line takes back had been paid. `read` has the lines of the rows, and `sorted` the oldest first.
 */
export function undoneRows<Line extends StatementLineDraft>(
  rows: Rows,
  { status = -1, debit, credit, amount }: StatementColumnMap,
  read: ReadonlyMap<Row, Line>,
  sorted: readonly Line[],
): Set<Row> {
  const isCalled = (row: Row, words: RegExp): boolean => words.test(wordsOf(row[status]));
  const hasAmount = (row: Row): boolean => [debit, credit, amount].some((at = -1) => writtenAmount(row[at]));
  const undone = new Set(rows.filter((row) => (isCalled(row, PENDING) || isCalled(row, FAILED)) && hasAmount(row)));
  if (!undone.size) return undone;

  const rowsOf = new Map([...read].map(([row, line]) => [line, row]));
  const failed: { row: Row; amt: number; text: string }[] = [];
  let last: Line | undefined;
  for (const line of sorted) {
    const row = rowsOf.get(line) as Row;
    const hasBalance = typeof line.bal === 'number';
    const text = wordsOf(line.desc);
    const isHeld = last && hasBalance ? agreementOf([last, line]) !== 0 : undefined;
    if (isHeld) undone.delete(row);
    if (!isCalled(row, FAILED)) {
      const taken = failed.findLast((other) => other.amt === -line.amt && isReturn(text, other.text));
      if (taken) {
        undone.delete(taken.row);
        failed.splice(failed.indexOf(taken), 1);
      }
    } else if (isHeld !== false) failed.push({ row, amt: line.amt, text });
    if (hasBalance && !undone.has(row)) last = line;
  }
  return undone;
}
