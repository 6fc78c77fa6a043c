import { keep } from '../kernel/atomic.ts';
import { nowISO } from '../kernel/clock.ts';
import { CURU, S } from '../kernel/state.ts';
import { addSum } from './books.ts';
import type { AuditRecord } from './records.ts';

/** The most records that the trail keeps. */
export const AUDIT_LONGEST = 3000;

export const TRAIL_TOTAL = 'audit records';
addSum(TRAIL_TOTAL, { audit: ({ user }) => [[user, 1]] });

/** How many records each user has in a trail. */
export function countedByUser(trail: readonly AuditRecord[], counts = new Map<string, number>()): Map<string, number> {
  for (const { user } of trail) counts.set(user, (counts.get(user) ?? 0) + 1);
  return counts;
}

/**
 * How many of their oldest records users lose when the trail is too long: always whoever has most. So nobody can push out
 * what others have done. The order in which records come in makes no difference, so page and server keep the same ones.
 */
export function surplusOf(counts: ReadonlyMap<string, number>): Map<string, number> {
  const left = new Map(counts);
  const surplus = new Map<string, number>();
  let length = [...left.values()].reduce((total, count) => total + count, 0);
  for (; length > AUDIT_LONGEST; length--) {
    let most = '';
    for (const [user, count] of left) {
      const other = left.get(most) ?? 0;
      if (count > other || (count === other && user > most)) most = user;
    }
    left.set(most, (left.get(most) ?? 0) - 1);
    surplus.set(most, (surplus.get(most) ?? 0) + 1);
  }
  return surplus;
}

/** A trail without the oldest records of those users. */
export function withoutSurplus<R extends { user: string }>(trail: readonly R[], surplus: ReadonlyMap<string, number>): R[] {
  const left = new Map(surplus);
  return trail.filter(({ user }) => {
    const count = left.get(user) ?? 0;
    if (count) left.set(user, count - 1);
    return !count;
  });
}

/** A trail of no more than its longest length. */
export const shortened = (trail: readonly AuditRecord[]): readonly AuditRecord[] =>
  trail.length > AUDIT_LONGEST ? withoutSurplus(trail, surplusOf(countedByUser(trail))) : trail;

/** What the audit trail records, with the names that users read. */
export const AUD = {
  post: ['ترحيل', 'Posted'],
  create: ['إنشاء', 'Created'],
  edit: ['تعديل', 'Edited'],
  delete: ['حذف', 'Deleted'],
  issue: ['إصدار', 'Issued'],
  approve: ['اعتماد', 'Approved'],
  reverse: ['عكس', 'Reversed'],
  cancel: ['إلغاء', 'Cancelled'],
  void: ['إلغاء', 'Cancelled'],
  lock: ['إقفال', 'Locked'],
  unlock: ['فتح', 'Unlocked'],
  deactivate: ['إيقاف', 'Deactivated'],
  activate: ['تفعيل', 'Activated'],
  dispose: ['استبعاد', 'Disposed'],
  restore: ['استعادة', 'Restored'],
  submit: ['طلب اعتماد', 'Submitted'],
  reject: ['رفض', 'Rejected'],
  withdraw: ['سحب طلب', 'Withdrawn'],
  reopen: ['إعادة فتح', 'Reopened'],
  login: ['دخول', 'Signed in'],
  logout: ['خروج', 'Signed out'],
  support: ['دخول الدعم الفني', 'Support signed in'],
  reset: ['إعادة تعيين', 'Reset'],
  import: ['استيراد', 'Imported'],
  attach: ['إرفاق', 'Attached'],
  'delete attachment': ['حذف مرفق', 'Attachment deleted'],
  ai: ['القارئ الذكي', 'Smart reader'],
  convert: ['تحويل', 'Converted'],
  pay: ['صرف', 'Paid'],
  offset: ['خصم من الحساب', 'Set against'],
  recalc: ['إعادة احتساب', 'Recalculated'],
  fill: ['تعبئة', 'Filled in'],
  holiday: ['عطلة', 'Holiday'],
  // The states of quotations and orders.
  draft: ['إعادة إلى مسودة', 'Back to draft'],
  sent: ['إرسال', 'Sent'],
  accepted: ['قبول', 'Accepted'],
  rejected: ['رفض', 'Rejected'],
  ordered: ['تحويل لأمر بيع', 'Ordered'],
  received: ['استلام', 'Received'],
  invoiced: ['فوترة', 'Invoiced'],
  billed: ['فوترة', 'Billed'],
  closed: ['إغلاق', 'Closed'],
  cancelled: ['إلغاء', 'Cancelled'],
} as const satisfies Record<string, readonly [ar: string, en: string]>;

export type AuditAction = keyof typeof AUD;

/** Adds a record to the audit trail, which drops another one when it is full. */
export function audit(act: AuditAction, what: string, ref = ''): void {
  const trail = keep(S.audit);
  trail.push({ at: nowISO(), user: CURU?.username ?? 'system', act, what, ref });
  if (trail.length > AUDIT_LONGEST) trail.splice(0, trail.length, ...shortened(trail));
}
