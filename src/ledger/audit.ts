import { keep } from '../kernel/atomic.ts';
import { nowISO } from '../kernel/clock.ts';
import { CURU, S } from '../kernel/state.ts';

/** The most records that the trail keeps. */
export const AUDIT_LONGEST = 3000;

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

/** Adds a record to the audit trail and drops the oldest ones above the limit. */
export function audit(act: AuditAction, what: string, ref = ''): void {
  const trail = keep(S.audit);
  trail.push({ at: nowISO(), user: CURU?.username ?? 'system', act, what, ref });
  if (trail.length > AUDIT_LONGEST) trail.splice(0, trail.length - AUDIT_LONGEST);
}
