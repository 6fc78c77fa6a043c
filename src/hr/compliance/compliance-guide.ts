/*
 * Chooses the paragraph of usual government deadlines that suits the country of the open company,
 * in the current language. The texts are plain wording kept in a table by country code, and
 * nothing calculates from them: changing a date here moves no due date in the calendar, and a
 * changed rule has to be entered here separately. A country without an entry gets the Saudi text.
 */
import { L } from '../../kernel/texts.ts';
import { CC } from '../../ledger/countries.ts';
import { own } from '../tables.rules.ts';

/** The usual government deadlines of each country, as a guide beside the calendar. */

type Text = readonly [ar: string, en: string];

/**
 * Shared by the countries below that have no VAT, so an edit shows in each of them.
 */
const NO_VAT: Text = [
  'لا توجد ضريبة قيمة مضافة حالياً. اشتراكات التأمينات للمواطنين شهرية، وتظهر هنا أي التزامات تضيفها.',
  'There is no VAT at present. Social insurance for nationals is monthly, and any obligations you add appear here.',
];

/**
 * Kept outside the table because it is also the fallback for country codes the table lacks.
 */
const SAUDI: Text = [
  'مواعيد استرشادية: ضريبة القيمة المضافة في نهاية الشهر التالي للفترة، والتأمينات الاجتماعية حتى منتصف الشهر التالي، والزكاة خلال 120 يوماً من نهاية السنة المالية. تُعلَّم الإقرارات والمدفوعات تلقائياً عند تسجيلها هنا.',
  'Guide dates: VAT by the end of the month after the period, GOSI by mid next month, and Zakat within 120 days of year end. Returns and payments are ticked automatically once recorded here.',
];

/**
 * Each pair must hold Arabic first and English second, since it is spread into L in that order;
 * swapped texts would still compile, both being strings.
 */
const GUIDES: Readonly<Record<string, Text>> = {
  OM: [
    'مواعيد استرشادية: ضريبة القيمة المضافة ربع سنوية خلال 30 يوماً من نهاية الربع (30 أبريل، 30 يوليو، 30 أكتوبر، 30 يناير)، واشتراكات صندوق الحماية الاجتماعية خلال أول 15 يوماً من الشهر التالي، وإقرار ضريبة الدخل خلال 4 أشهر من نهاية السنة. تبدأ الفوترة الإلكترونية «فوترة» لكبار المكلفين في أبريل 2027 ولبقية المسجلين في أكتوبر 2027.',
    'Guide dates: VAT quarterly within 30 days of the end of the quarter (30 Apr, 30 Jul, 30 Oct, 30 Jan), Social Protection Fund contributions within the first 15 days of the next month, and the income tax return within 4 months of year end. Fawtara e-invoicing starts for large taxpayers in April 2027 and for all other registrants in October 2027.',
  ],
  EG: [
    'مواعيد استرشادية: ضريبة القيمة المضافة شهرياً حتى نهاية الشهر التالي، والتأمينات الاجتماعية وضريبة كسب العمل شهرياً، وضريبة الدخل خلال 4 أشهر من نهاية السنة. الفاتورة والإيصال الإلكترونيان لدى مصلحة الضرائب إلزاميان ويحتاجان إلى ربط مستقل.',
    'Guide dates: VAT monthly by the end of the following month, social insurance and payroll tax monthly, and income tax within 4 months of year end. ETA e-invoices and e-receipts are mandatory and need a separate integration.',
  ],
  JO: [
    'مواعيد استرشادية: إقرار ضريبة المبيعات كل شهرين حتى نهاية الشهر التالي للفترة، والضمان الاجتماعي وضريبة الرواتب شهرياً، وضريبة الدخل خلال 4 أشهر من نهاية السنة.',
    'Guide dates: sales tax return every two months by the end of the month after the period, social security and payroll tax monthly, and income tax within 4 months of year end.',
  ],
  BH: [
    'مواعيد استرشادية: ضريبة القيمة المضافة حتى نهاية الشهر التالي للفترة، والتأمين الاجتماعي شهرياً.',
    'Guide dates: VAT by the end of the month after the period, and social insurance monthly.',
  ],
  QA: NO_VAT,
  KW: NO_VAT,
  AE: [
    'مواعيد استرشادية: ضريبة القيمة المضافة خلال 28 يوماً من نهاية الفترة، وإقرار ضريبة الشركات خلال 9 أشهر من نهاية السنة.',
    'Guide dates: VAT within 28 days of the period end, and the corporate tax return within 9 months of year end.',
  ],
};

/**
 * The country is read on each call, so the hint follows a change of company. Adding a country
 * takes only an entry in the table; until then ?? leads to the Saudi text.
 */
export const gvGuideHint = (): string => L(...(own(GUIDES, CC()) ?? SAUDI));
