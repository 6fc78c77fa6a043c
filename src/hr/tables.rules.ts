/** The fixed tables of human resources: key, Arabic, English, and what a rule needs to know. */

export interface Label {
  ar: string;
  en: string;
}

export interface LeaveType extends Label {
  paid: 0 | 1;
  /** Draws on the annual balance. */
  bal?: 1;
  /** Paid by the sick-pay tiers. */
  sick?: 1;
  /** The most days that one leave may have. */
  max?: number;
  /** Once in the whole service. */
  once?: 1;
}

export const LT: Readonly<Record<string, LeaveType>> = {
  annual: { ar: 'إجازة سنوية', en: 'Annual leave', paid: 1, bal: 1 },
  sick: { ar: 'إجازة مرضية', en: 'Sick leave', paid: 1, sick: 1 },
  unpaid: { ar: 'إجازة بدون راتب', en: 'Unpaid leave', paid: 0 },
  maternity: { ar: 'إجازة وضع', en: 'Maternity leave', paid: 1, max: 84 },
  paternity: { ar: 'إجازة مولود', en: 'Paternity leave', paid: 1, max: 3 },
  marriage: { ar: 'إجازة زواج', en: 'Marriage leave', paid: 1, max: 5 },
  bereavement: { ar: 'إجازة وفاة', en: 'Bereavement leave', paid: 1, max: 5 },
  hajj: { ar: 'إجازة حج', en: 'Hajj leave', paid: 1, max: 15, once: 1 },
  exam: { ar: 'إجازة امتحان', en: 'Exam leave', paid: 1 },
  other: { ar: 'إجازة أخرى', en: 'Other leave', paid: 1 },
};

export const REQ: Readonly<Record<string, Label>> = {
  leave: { ar: 'طلب إجازة', en: 'Leave request' },
  advance: { ar: 'طلب سلفة', en: 'Advance request' },
  letter: { ar: 'طلب خطاب', en: 'Letter request' },
  other: { ar: 'طلب آخر', en: 'Other request' },
};

export const LETTER: Readonly<Record<string, Label>> = {
  salary: { ar: 'تعريف بالراتب', en: 'Salary certificate' },
  experience: { ar: 'شهادة خبرة', en: 'Experience certificate' },
  noc: { ar: 'خطاب عدم ممانعة', en: 'No-objection letter' },
  other: { ar: 'خطاب آخر', en: 'Other letter' },
};

export const RST: Readonly<Record<string, Label>> = {
  mgr: { ar: 'بانتظار المدير المباشر', en: 'Awaiting manager' },
  hr: { ar: 'بانتظار الموارد البشرية', en: 'Awaiting HR' },
  approved: { ar: 'معتمد', en: 'Approved' },
  rejected: { ar: 'مرفوض', en: 'Rejected' },
  cancelled: { ar: 'ملغى', en: 'Cancelled' },
  done: { ar: 'منفّذ', en: 'Completed' },
};

/** The reasons for which a service ends; the country changes some labels, never the keys. */
export const EOS_R: Readonly<Record<string, Label>> = {
  end: { ar: 'انتهاء العقد أو إنهاء من صاحب العمل', en: 'Contract end or termination by employer' },
  resign: { ar: 'استقالة', en: 'Resignation' },
  resign_full: { ar: 'استقالة بمكافأة كاملة (المادة 87)', en: 'Resignation with full award (Art. 87)' },
  art80: { ar: 'فصل بموجب المادة 80 (بدون مكافأة)', en: 'Dismissal under Art. 80 (no award)' },
};

export const DOCS: Readonly<Record<string, Label>> = {
  id: { ar: 'الهوية / الإقامة', en: 'National ID / Iqama' },
  passport: { ar: 'جواز السفر', en: 'Passport' },
  contract: { ar: 'عقد العمل', en: 'Employment contract' },
  probation: { ar: 'نهاية فترة التجربة', en: 'End of probation' },
  license: { ar: 'رخصة القيادة', en: 'Driving licence' },
  medical: { ar: 'التأمين الطبي', en: 'Medical insurance' },
  visa: { ar: 'تأشيرة خروج وعودة', en: 'Exit / re-entry visa' },
  cert: { ar: 'شهادة مهنية', en: 'Professional certificate' },
  other: { ar: 'مستند آخر', en: 'Other document' },
};

/** The entry of a table. The key may come from a request: inherited members, such as `constructor`, are not found. */
export const own = <T>(table: Readonly<Record<string, T>>, key: string | undefined): T | undefined =>
  key !== undefined && Object.hasOwn(table, key) ? table[key] : undefined;
