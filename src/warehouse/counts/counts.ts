import { append, atomic, keep } from '../../kernel/atomic.ts';
import { nowISO } from '../../kernel/clock.ts';
import { uid } from '../../kernel/random.ts';
import { CURU, S } from '../../kernel/state.ts';
import { fail, L, nm } from '../../kernel/texts.ts';
import { audit } from '../../ledger/audit.ts';
import { joined } from '../../ledger/books.ts';
import { todayISO } from '../../ledger/dates.ts';
import { wh } from '../../ledger/lookups.ts';
import { nextNo } from '../../ledger/numbers.ts';
import type { StockDocLine } from '../../ledger/records.ts';
import { countedAgainst, findsMore, postStockDoc, type StockInput } from '../../ledger/stock/stock.ts';
import { gate, rejectRequest, withdrawRequest } from '../../tenancy/approvals/approvals.ts';
import type { ApprovalRequest } from '../../tenancy/approvals/requests.rules.ts';
import { can } from '../../tenancy/rights.ts';
import { cntLines, cntRows, cntScans, isDifferent } from './count-rows.ts';
import { type CountScan, checkNotWaiting, type StockCount } from './counts.rules.ts';

/** The life of a stock count: open, in review, posted. */

export const cntOf = (id: string | undefined): Readonly<StockCount> | undefined => S.counts.find((count) => count.id === id);

const author = (): Pick<StockCount, 'by' | 'byName'> => ({ by: CURU?.username ?? '', byName: nm(CURU) });

const NOT_OPEN = ['الجلسة ليست مفتوحة للعد', 'The session is not open for counting'] as const;

/** The count, when it is in that state. */
export function countIn(
  status: StockCount['status'],
  id: string | undefined,
  [ar, en]: readonly [string, string] = NOT_OPEN,
): Readonly<StockCount> {
  const count = cntOf(id);
  return count?.status === status ? count : fail(ar, en);
}

export type NewCount = Pick<StockCount, 'wh' | 'cat' | 'note' | 'blind' | 'zero' | 'byBin'>;

export function createCount(fields: NewCount): StockCount {
  if (!wh(fields.wh)) fail('اختر المستودع', 'Choose the warehouse');
  if (S.counts.some((count) => count.wh === fields.wh && count.status === 'open'))
    fail('توجد جلسة جرد مفتوحة لهذا المستودع', 'A count is already open for this warehouse');

  const count: StockCount = {
    id: `SC${uid()}`,
    no: nextNo('sc'),
    date: todayISO(),
    ...fields,
    status: 'open',
    at: nowISO(),
    ...author(),
  };
  keep(S.counts).push(count);
  audit('create', 'stock count', count.no);
  return count;
}

export type NewScan = Pick<CountScan, 'item' | 'qty'> & Partial<CountScan>;

/** A count by bin needs the bin before the items in it. */
export function checkBin({ byBin }: Readonly<StockCount>, bin: string | undefined): void {
  if (byBin && !bin) fail('امسح ملصق الموقع أولاً', 'Scan the bin label first');
}

/** Records a scan in an open count. */
export function addScan(countId: string, scan: NewScan): void {
  const count = countIn('open', countId);
  checkBin(count, scan.bin);

  const { bin, ...fields } = scan;
  const record = { id: uid(), cnt: count.id, at: nowISO(), ...author(), lot: '', exp: '', ...fields };
  append(S.countScans, { ...record, ...(count.byBin && bin && { bin }) });
}

/** Removes one of the user's own scans while the count is open. */
export function undoScan(id: string): void {
  const at = S.countScans.findIndex((scan) => scan.id === id);
  const scan = S.countScans[at];
  if (scan && scan.by === CURU?.username && cntOf(scan.cnt)?.status === 'open') keep(S.countScans).splice(at, 1);
}

/** Counters of a blind count don't see what the books say as long as counting can go on, also after a review. */
export const hidesBook = ({ status, blind }: Readonly<StockCount>): boolean =>
  blind && status !== 'posted' && status !== 'cancelled' && !can('inv.post');

export const hasScans = (id: string): boolean => S.countScans.some(({ cnt }) => cnt === id);

export function finishCount(id: string): void {
  const count = countIn('open', id);
  if (!hasScans(id)) fail('لم يُمسح أي صنف بعد', 'Nothing has been scanned yet');

  Object.assign(keep(count), { status: 'review', closedAt: nowISO() });
  audit('edit', 'stock count closed', count.no);
}

const NOT_FINISHED = ['أنهِ العد أولاً', 'Finish counting first'] as const;

export function reopenCount(id: string): void {
  const count = countIn('review', id, NOT_FINISHED);
  keep(count).status = 'open';
  audit('edit', 'stock count reopened', count.no);
}

/** Cancels a count in review, or one in which nothing was scanned: that can't be finished. */
export function cancelCount(id: string): void {
  const count = countIn(hasScans(id) ? 'review' : 'open', id, NOT_FINISHED);
  keep(count).status = 'cancelled';
  audit('cancel', 'stock count', count.no);
}

/** The adjustment that posts the differences of a count. With an empty offset account, they are a gain or a loss. */
export const adjustmentOf = (
  count: Readonly<StockCount>,
  date: string,
  lines: StockDocLine[],
  offset = countedAgainst(),
): StockInput => ({
  kind: 'adj',
  date,
  wh: count.wh,
  memo: L('تسوية جرد ', 'Stock count adjustment ') + count.no,
  countId: count.id,
  adjAcc: (findsMore(lines) && offset) || undefined,
  lines,
});

/** A request for an adjustment, entered by hand, that brings in goods which this one brings in, too. */
export function waitingFor({ wh, lines }: StockInput): Readonly<ApprovalRequest> | undefined {
  const found = new Set(lines.filter(({ qty }) => qty > 0).map(({ item }) => item));
  return S.requests.find(({ type, status, payload }) => {
    const adjustment = payload as StockInput;
    const isWaiting = type === 'adj' && status === 'pending' && !adjustment.countId && adjustment.wh === wh;
    return isWaiting && adjustment.lines.some(({ item, qty }) => qty > 0 && found.has(item));
  });
}

/** Posts the differences as one adjustment, or sends it for approval. Those of the last day of a year belong to that year. */
export const postCount = (id: string, date = todayISO(), offset?: string): void =>
  atomic(() => {
    const count = keep(countIn('review', id, NOT_FINISHED));
    const rows = cntRows(count);
    const lines = cntLines(rows);
    count.scans = cntScans(count).length;
    count.differences = rows.filter(isDifferent);
    for (const { item } of count.differences) checkNotWaiting(joined(count.wh, item));
    if (!lines.length) {
      Object.assign(count, { status: 'posted', postedAt: nowISO() });
      audit('post', 'stock count (no differences)', count.no);
      return;
    }
    const input = adjustmentOf(count, date, lines, offset);
    const description = `${input.memo} · ${nm(wh(count.wh))}`;
    const result = gate('stockDocs', input, description, () => postStockDoc(input));
    if ('pendingRequest' in result) keep(count).status = 'pending';
  });

/** A count whose adjustment was rejected or withdrawn goes back to review. */
function cntUnpend({ status, payload }: ApprovalRequest): void {
  const count = cntOf((payload as Partial<StockInput> | null)?.countId);
  if (count?.status !== 'pending' || !['rejected', 'withdrawn'].includes(status)) return;
  const reviewed = keep(count);
  reviewed.status = 'review';
  delete reviewed.scans;
  delete reviewed.differences;
}

const thenUnpend =
  <A extends unknown[]>(earlier: (...args: A) => ApprovalRequest) =>
  (...args: A): ApprovalRequest =>
    atomic(() => {
      const request = earlier(...args);
      cntUnpend(request);
      return request;
    });

export function install(): void {
  // Also runs when an approved request is posted.
  postStockDoc.wrap(
    'counts',
    (earlier) => (input) =>
      atomic(() => {
        const count = cntOf(input.countId);
        if (count?.status === 'posted') fail('رُحّلت تسوية هذه الجلسة من قبل', 'This count has already been posted');
        const posted = earlier(input);
        if (count) Object.assign(keep(count), { status: 'posted', adj: posted.id, postedAt: nowISO() });
        return posted;
      }),
  );
  rejectRequest.wrap('counts', thenUnpend);
  withdrawRequest.wrap('counts', thenUnpend);
}
