import { writtenAmount } from '../../kernel/written-amounts.ts';
import { isDay } from '../../output/import/file/column-contents.ts';
import { wordsOf } from '../../output/import/file/import-columns.ts';
import type { CellContent } from '../../output/workbooks/file-sheet.ts';
import { agreementOf } from './running-balance.ts';
import type { StatementLineDraft } from './statement.rules.ts';
import type { Rows, StatementColumnMap } from './statement-columns.ts';

/** Finds the rows of a statement that changed nothing, by their status. */

type Row = Rows[number];

const PENDING =
  /^(?:pending|processing|in pro(?:cess|gress)|on hold|معلقه?|(?:قيد|تحت|جاري?) (?:تنفيذ|معالجه|انتظار|مراجعه)|(?:في |ب)انتظار)(?!\p{L})/u;
const FAILED =
  /^(?:failed|unsuccessful|declined|denied|rejected|cancell?ed|void(?:ed)?|فاشله?|فشلت?|غير ناجحه?|مرفوضه?|ملغ(?:ي|اه|يه))(?!\p{L})/u;
const RETURNED = /return|revers|refund|cancel|ارجاع|اعاده|مرتجع|استرجاع|استرداد|مسترد|عكس|الغاء/;

export const isPending = (status: CellContent | undefined): boolean => PENDING.test(wordsOf(status));
const isFailed = (status: CellContent | undefined): boolean => FAILED.test(wordsOf(status));

/** Whether a line takes back an earlier one. */
function isReturn(line: StatementLineDraft, { amt, date, desc }: StatementLineDraft): boolean {
  if (line.amt !== -amt || line.date < date) return false;
  const [text, earlier] = [line.desc, desc].map(wordsOf) as [string, string];
  return text.includes(earlier) || earlier.includes(text) || RETURNED.test(text);
}

/**
 * The rows with an amount that are pending or failed, and sales that a payment service has yet to pay. Some changed the account all the
 * same: the balance holds them. Where it doesn't tell, a failed transfer that another line takes back had been paid. `lines` are those of
 * the rows, oldest first.
 */
export function undoneRows<Line extends StatementLineDraft & { row: Row }>(
  rows: Rows,
  { date = -1, status = -1, debit, credit, amount, gross = -1 }: StatementColumnMap,
  lines: readonly Line[],
): Set<Row> {
  const hasAmount = (row: Row): boolean => [debit, credit, amount].some((at = -1) => writtenAmount(row[at]));
  // A payment service has yet to pay sales without an amount after fees.
  const isUndone = (row: Row): boolean =>
    hasAmount(row) ? isPending(row[status]) || isFailed(row[status]) : !!writtenAmount(row[gross]) && isDay(row[date] ?? '');
  const undone = new Set(rows.filter(isUndone));
  if (!undone.size) return undone;

  const { size } = undone;
  const failed: Line[] = [];
  let last: Line | undefined;
  for (const line of lines) {
    const { row } = line;
    const hasBalance = typeof line.bal === 'number';
    const isHeld = last && hasBalance ? agreementOf([last, line]) !== 0 : undefined;
    if (isHeld) undone.delete(row);
    if (isHeld !== false && isFailed(row[status])) failed.push(line);
    if (hasBalance && (!last || !undone.has(row))) last = line;
  }
  // No balance stands before the first one. It holds this line if it is pending and the balance holds others.
  const first = lines.find(({ bal }) => typeof bal === 'number');
  if (first && isPending(first.row[status]) && undone.size < size) undone.delete(first.row);
  for (const line of lines) {
    const returned = failed.findLast((earlier) => isReturn(line, earlier));
    if (!returned || isFailed(line.row[status])) continue;
    undone.delete(returned.row);
    failed.splice(failed.indexOf(returned), 1);
  }
  return undone;
}
