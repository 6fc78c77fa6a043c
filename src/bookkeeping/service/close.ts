import { keep } from '../../kernel/atomic.ts';
import { nowISO } from '../../kernel/clock.ts';
import { S } from '../../kernel/state.ts';
import { L } from '../../kernel/texts.ts';
import { audit } from '../../ledger/audit.ts';
import { monLabel, monthEnd } from '../../ledger/dates.ts';
import { lockThrough } from '../../tenancy/approvals/period-lock.ts';
import { closeView } from '../records/close.rules.ts';
import { type BkClose, closeId, closeOf } from '../records/records.rules.ts';
import { bkSvcs, signed } from './client.ts';
import { postMessage } from './messages.ts';

/** What client and accountant do in the monthly close. */

const WHAT = 'bookkeeping close';

/** The close record of a month, made when it is missing. */
function closeRecord(ym: string): BkClose {
  const known = closeOf(S, ym);
  if (known) return keep(known);
  const record: BkClose = { id: closeId(ym), ym };
  keep(S.bkClose).push(record);
  return record;
}

export function confirmSent(ym: string): void {
  closeRecord(ym).sent = signed();
  postMessage(L('أرسلنا كل مستندات شهر ', 'All documents are sent for ') + monLabel(ym, true));
  audit('edit', WHAT, `${ym} documents sent`);
}

/** Confirms a step, or takes its confirmation back. */
export function toggleStep(ym: string, step: string): void {
  const record = closeRecord(ym);
  const steps = { ...record.steps };
  const isConfirmed = !!steps[step];
  if (isConfirmed) delete steps[step];
  else steps[step] = signed();
  record.steps = steps;
  if (step === 'docs' && !isConfirmed) record.sent ??= steps[step];
  const { closed } = closeView(S, ym, bkSvcs());
  record.status = closed ? 'closed' : 'open';
  if (closed) {
    record.closedAt = nowISO();
    postMessage(L('اكتمل إقفال شهر ', 'The close is complete for ') + monLabel(ym, true));
  }
  audit('edit', WHAT, `${ym} ${step}`);
}

/** Locks the books to the end of the month. Gives that day; nothing when they are locked that far already. */
export function lockMonth(ym: string): string | undefined {
  const end = monthEnd(ym);
  if (S.settings.lockDate >= end) return undefined;
  lockThrough(end);
  return end;
}
