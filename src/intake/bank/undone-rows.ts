import { writtenAmount } from '../../kernel/written-amounts.ts';
import { wordsOf } from '../../output/import/file/import-columns.ts';
import type { StatementLineDraft } from './bank.rules.ts';
import { agreementOf } from './running-balance.ts';
import type { Rows, StatementColumnMap } from './statement-columns.ts';

/** Finds the rows of a statement that changed nothing, by their status. */

type Row = Rows[number];

const PENDING =
  /^(?:pending|processing|in pro(?:cess|gress)|on hold|معلقه?|(?:قيد|تحت|جاري?) (?:تنفيذ|معالجه|انتظار|مراجعه)|(?:في |ب)انتظار)(?!\p{L})/u;
const FAILED = /^(?:failed|unsuccessful|declined|rejected|cancell?ed|فاشله?|فشلت?|غير ناجحه?|مرفوضه?|ملغ(?:ي|اه|يه))(?!\p{L})/u;
const RETURNED = /return|revers|refund|cancel|ارجاع|اعاده|مرتجع|استرجاع|استرداد|مسترد|عكس|الغاء/;

/** Whether a line takes back an earlier one. */
function isReturn(line: StatementLineDraft, { amt, date, desc }: StatementLineDraft): boolean {
  if (line.amt !== -amt || line.date < date) return false;
  const [text, earlier] = [line.desc, desc].map(wordsOf) as [string, string];
  return text.includes(earlier) || earlier.includes(text) || RETURNED.test(text);
}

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
  const failed: Line[] = [];
  let last: Line | undefined;
  for (const line of sorted) {
    const row = rowsOf.get(line) as Row;
    const hasBalance = typeof line.bal === 'number';
    const isHeld = last && hasBalance ? agreementOf([last, line]) !== 0 : undefined;
    if (isHeld) undone.delete(row);
    if (isHeld !== false && isCalled(row, FAILED)) failed.push(line);
    if (hasBalance && !undone.has(row)) last = line;
  }
  for (const line of sorted) {
    const returned = failed.findLast((earlier) => isReturn(line, earlier));
    if (!returned || isCalled(rowsOf.get(line) as Row, FAILED)) continue;
    undone.delete(rowsOf.get(returned) as Row);
    failed.splice(failed.indexOf(returned), 1);
  }
  return undone;
}
