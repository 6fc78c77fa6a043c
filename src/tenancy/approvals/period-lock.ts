import { keep } from '../../kernel/atomic.ts';
import { S } from '../../kernel/state.ts';
import { fail, ltr, type Named } from '../../kernel/texts.ts';
import { audit } from '../../ledger/audit.ts';
import { localTime } from '../../ledger/dates.ts';
import type { ApprovalType } from '../roles.rules.ts';
import { type ApprovalRequest, hasDrafts, RTYPES } from './requests.rules.ts';

/** Locking the books through a day. */

/** The receipts, payments and stock documents up to a date that await approval: they have no drafts. */
export const requestsThrough = (date: string): ApprovalRequest[] =>
  S.requests.filter(({ type, status, payload, at }) => {
    if (status !== 'pending' || hasDrafts(type)) return false;
    // Without a payload, it pays an employee and the user may not see more of it.
    const day = (payload as { date?: string } | null)?.date ?? localTime(at).slice(0, 10);
    return day <= date;
  });

/** What a lock through this date would leave behind, by kind and number. Drafts without a number are named by their date. */
export function unpostedThrough(date: string): Required<Named>[] {
  const isDue = (document: { status: string; date: string }): boolean => document.status === 'draft' && document.date <= date;
  const named = (type: ApprovalType, no: string, day = ''): Required<Named> => ({
    ar: `${RTYPES[type].ar} ${no ? ltr(no) : `بتاريخ ${ltr(day)}`}`,
    en: `${RTYPES[type].en} ${no || `of ${day}`}`,
  });
  return [
    ...S.entries.filter(isDue).map((draft) => named('jv', draft.no, draft.date)),
    ...S.sales.filter(isDue).map((draft) => named(draft.kind === 'cn' ? 'cn' : 'sale', draft.no, draft.date)),
    ...S.bills.filter(isDue).map((draft) => named('bill', draft.no, draft.date)),
    ...S.payrolls.filter(isDue).map((draft) => named('payroll', draft.no, draft.date)),
    ...requestsThrough(date).map(({ type, no }) => named(type, no)),
  ];
}

/** How many documents a refusal names. */
const NAMED = 5;

export function lockThrough(date: string): void {
  const unposted = unpostedThrough(date);
  const named = unposted.slice(0, NAMED);
  const more = unposted.length - named.length;
  if (named.length)
    fail(
      `لم يُرحّل بعد وتاريخه داخل الفترة: ${named.map(({ ar }) => ar).join('، ')}${more ? ` و${more} غيرها` : ''}. رحّله أو احذفه أولاً، أو بُتّ في طلب اعتماده`,
      `Not posted yet and dated inside the period: ${named.map(({ en }) => en).join(', ')}${more ? ` and ${more} more` : ''}. Post or delete it first, or decide its request`,
    );
  keep(S.settings).lockDate = date;
  audit('lock', 'period', date);
}

export function unlockPeriods(): void {
  keep(S.settings).lockDate = '';
  audit('unlock', 'period');
}
