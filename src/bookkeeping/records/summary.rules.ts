/*
 * Condenses a company's books into one set of figures: what waits for each side, how far the month
 * being closed is, and which filings are late or come next. It only reads, and derives the start,
 * the month and the schedule from the same `day`, so that the figures agree with each other.
 */
import { type CompanyData, listOf } from '../../kernel/state.ts';
import { ymAdd, ymOf } from '../../ledger/dates.ts';
import { closeView } from './close.rules.ts';
import { type BkScheduledFiling, schedule } from './filings.rules.ts';
import { type BkDoc, type BkMsg, sinceOf, today } from './records.rules.ts';
import { type BkWaiting, waiting } from './waiting.rules.ts';

/** The service's figures of a company. */

export interface BkSummary extends BkWaiting {
  /** Documents sent in the present month. */
  docsMonth: number;
  /** The month that is being closed. */
  closeYm: string;
  closeDone: number;
  closeTotal: number;
  closed: boolean;
  sent: boolean;
  overdue: Pick<BkScheduledFiling, 'id' | 'kind' | 'due' | 'label'>[];
  next: Pick<BkScheduledFiling, 'id' | 'kind' | 'due' | 'days' | 'label' | 'status'> | null;
  lastMsg: string;
  since: string;
}

export function summary(doc: Readonly<CompanyData> | null | undefined, services: readonly string[], day = today()): BkSummary {
  const books = doc ?? ({} as CompanyData);
  const since = sinceOf(books, day);
  const last = ymAdd(ymOf(day), -1);
  // The previous month is the one to close, but never one before the service began: on 2025-07-10
  // it is 2025-06, or 2025-07 if the service started on 2025-07-01.
  const closeYm = last < ymOf(since) ? ymOf(since) : last;
  const { done, total, closed, sent } = closeView(books, closeYm, services);
  const open = schedule(books, services, day).filter(({ status }) => status !== 'submitted');
  // `schedule` sorts by due date, so the first match is the nearest. A filing due on `day` itself
  // is next, not overdue.
  const next = open.find(({ due }) => due >= day);
  return {
    ...waiting(books),
    docsMonth: listOf<BkDoc>(books, 'bkDocs').filter(({ at }) => ymOf(at) === ymOf(day)).length,
    closeYm,
    closeDone: done,
    closeTotal: total,
    closed,
    sent: !!sent,
    overdue: open.filter(({ overdue }) => overdue).map(({ id, kind, due, label }) => ({ id, kind, due, label })),
    next: next ? { id: next.id, kind: next.kind, due: next.due, days: next.days, label: next.label, status: next.status } : null,
    lastMsg: listOf<BkMsg>(books, 'bkMsgs').at(-1)?.at ?? '',
    since,
  };
}
