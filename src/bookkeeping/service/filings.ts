/*
 * Finds, saves and removes the records behind the filing calendar. The calendar itself is computed
 * by schedule; S.bkFilings holds just what the accountant has entered, linked by the id of the
 * period. Saving and removing both end with an audit entry, and a first submission also posts a
 * message to the thread.
 */
import { keep } from '../../kernel/atomic.ts';
import { S } from '../../kernel/state.ts';
import { fail, L } from '../../kernel/texts.ts';
import { audit } from '../../ledger/audit.ts';
import { type BkScheduledFiling, schedule } from '../records/filings.rules.ts';
import { type BkFiling, isDate } from '../records/records.rules.ts';
import { bkFilName, bkFilPer, bkSvcs, signed } from './client.ts';
import { postMessage } from './messages.ts';

/** Statutory filings as the accountant records them. */

/** A filing of the calendar by the id of its period. */
export const filingById = (id: string): BkScheduledFiling | undefined => schedule(S, bkSvcs()).find((filing) => filing.id === id);

export type FilingEntry = Pick<BkFiling, 'status' | 'date' | 'ref' | 'note'> & { amount: number };

export function recordFiling(filing: BkScheduledFiling, { status, date, ref, note, amount }: FilingEntry): void {
  // The date is required for submitted alone; a prepared filing may be saved without one. The
  // check comes before any change, so a refused entry leaves the records as they were.
  if (status === 'submitted' && !isDate(date)) fail('حدد تاريخ التقديم', 'Enter the filing date');

  const { id, kind, from, to, due, rec } = filing;
  // Must be worked out before the record is overwritten below. Going from prepared to submitted is
  // news, while correcting the amount of a submitted filing isn't and posts no second message.
  const isNews = status === 'submitted' && rec?.status !== 'submitted';
  // An amount of 0 is stored as null, meaning no amount. The signature is taken anew at each save,
  // so it names whoever saved last.
  const record: BkFiling = { id, kind, from, to, due, status, date, ref, amount: amount || null, note, ...signed() };
  if (rec) Object.assign(keep(rec), record);
  else keep(S.bkFilings).push(record);
  // An empty reference is filtered out, which avoids a dangling separator at the end of the
  // message.
  if (isNews)
    postMessage([`${L('تم تقديم ', 'Filed: ')}${bkFilName(filing)}`, bkFilPer(filing), ref].filter(Boolean).join(' · '));
  audit('edit', 'filing', `${id} ${status}`);
}

/** Removes the record of a filing. Its attachments stay with the period. */
export function removeFiling(id: string): void {
  const at = S.bkFilings.findIndex((filing) => filing.id === id);
  // Without this guard an unknown id would give splice the index -1 and remove the last record
  // instead.
  if (at < 0) return;
  keep(S.bkFilings).splice(at, 1);
  audit('delete', 'filing', id);
}
