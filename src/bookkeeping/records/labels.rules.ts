import type { Named } from '../../kernel/texts.ts';
import type { BkDoc } from './records.rules.ts';

/** The names of what the client and the accountant exchange. */

const named = (ar: string, en: string): Required<Named> => ({ ar, en });

/** The kinds of documents that a client sends. */
export const DOCK: Readonly<Record<string, Required<Named>>> = {
  sale: named('فواتير مبيعات', 'Sales invoices'),
  purchase: named('فواتير مشتريات', 'Purchase invoices'),
  expense: named('مصروفات وإيصالات', 'Expenses & receipts'),
  bank: named('كشف حساب بنكي', 'Bank statement'),
  payroll: named('رواتب وموظفين', 'Payroll & staff'),
  contract: named('عقود واتفاقيات', 'Contracts'),
  other: named('أخرى', 'Other'),
};

/** The statuses of a document, with the badge that shows them. */
export const DOCST: Readonly<Record<BkDoc['status'], Required<Named> & { badge: string }>> = {
  new: { ar: 'جديد', en: 'New', badge: 'open' },
  work: { ar: 'قيد المعالجة', en: 'In progress', badge: 'draft' },
  query: { ar: 'استفسار من المحاسب', en: 'Question from accountant', badge: 'overdue' },
  done: { ar: 'تمت المعالجة', en: 'Processed', badge: 'paid' },
  rejected: { ar: 'مرفوض', en: 'Rejected', badge: 'void' },
};

/** The reports that a monthly report can include, by their key in the catalogue of reports. */
export const BK_REPS: Readonly<Record<string, Required<Named>>> = {
  is: named('قائمة الدخل', 'Income statement'),
  bs: named('المركز المالي', 'Balance sheet'),
  cf: named('التدفقات النقدية', 'Cash flow'),
  tb: named('ميزان المراجعة', 'Trial balance'),
  aging: named('أعمار الذمم', 'Aging'),
  ratios: named('النسب المالية', 'Ratios'),
};
