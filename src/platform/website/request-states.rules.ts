/*
 * Each table pairs a stored key with its Arabic and English texts, and the state tables add a pill
 * style. The key types come from the tables themselves, so a new state is declared just by adding
 * its entry. Screens turn a key back into texts with `choiceOf`, which tests for an own key and
 * otherwise takes the entry of a fallback key.
 */
import type { Named } from '../../kernel/texts.ts';

/** How far the operator has come with what people send from the website, and the choices of its forms. */

/** Texts and the style of the pill. */
export interface RequestState extends Choice {
  pill: string;
}

/**
 * Whatever `Named` leaves optional is mandatory here, so an entry that lacks one of its texts does
 * not compile.
 */
type Choice = Required<Named>;

export const LEAD_ST = {
  new: { ar: 'جديد', en: 'New', pill: 'open' },
  contacted: { ar: 'تم التواصل', en: 'Contacted', pill: 'partial' },
  demo: { ar: 'عرض تجريبي', en: 'Demo booked', pill: 'approved' },
  won: { ar: 'مشترك', en: 'Won', pill: 'paid' },
  lost: { ar: 'غير مهتم', en: 'Lost', pill: 'void' },
  trial: { ar: 'تجربة ذاتية', en: 'Self-serve trial', pill: 'approved' },
} satisfies Record<string, RequestState>;
/**
 * `satisfies` checks the entries without widening the table, so this is a union of its keys; an
 * annotation as a Record would make it plain `string`.
 */
export type LeadState = keyof typeof LEAD_ST;

export const JOB_ST = {
  new: { ar: 'جديد', en: 'New', pill: 'open' },
  review: { ar: 'قيد المراجعة', en: 'In review', pill: 'partial' },
  interview: { ar: 'مقابلة', en: 'Interview', pill: 'approved' },
  hired: { ar: 'تم التعيين', en: 'Hired', pill: 'paid' },
  rejected: { ar: 'غير مناسب', en: 'Not a fit', pill: 'void' },
} satisfies Record<string, RequestState>;
export type JobState = keyof typeof JOB_ST;

export const JOB_AR = {
  acc: { ar: 'المحاسبة وإمساك الدفاتر', en: 'Accounting & bookkeeping' },
  sales: { ar: 'المبيعات', en: 'Sales' },
  support: { ar: 'الدعم والتدريب', en: 'Support & training' },
  dev: { ar: 'تطوير البرمجيات', en: 'Software' },
  other: { ar: 'أخرى', en: 'Other' },
} satisfies Record<string, Choice>;

export const INTERESTS: Readonly<Record<string, Choice>> = {
  acc: { ar: 'المحاسبة', en: 'Accounting' },
  hr: { ar: 'الموارد البشرية', en: 'HR' },
  both: { ar: 'المحاسبة والموارد البشرية', en: 'Accounting & HR' },
  bk: { ar: 'خدمة إمساك الدفاتر', en: 'Bookkeeping service' },
  migrate: { ar: 'نقل البيانات', en: 'Data migration' },
};

/**
 * `leadsTab` falls back to `trial`. `choiceOf` takes that key as a plain string, so renaming the
 * entry here still compiles.
 */
export const LEAD_KINDS = {
  trial: { ar: 'تجربة', en: 'Trial' },
  demo: { ar: 'عرض مباشر', en: 'Live demo' },
  partner: { ar: 'طلب شراكة', en: 'Partner' },
} satisfies Record<string, Choice>;

/** The entry of a list of choices; for an unknown key, that of another one. */
export const choiceOf = <T>(choices: Readonly<Record<string, T>>, key: string | undefined, otherwise: string): T =>
  (key !== undefined && Object.hasOwn(choices, key) ? choices[key] : choices[otherwise]) as T;
