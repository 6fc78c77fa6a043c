/*
 * Holds the ratios as data, each with its labels, formula, unit and limits, and the functions that
 * display and grade their values. A value function takes a snapshot of one period and returns a
 * plain number, or undefined when the ratio has no meaning. That result then goes to ratioFmt or
 * ratioPlain for display and to gradeOf for its grade, all of which accept undefined, so callers
 * need no check of their own. RV offers the same value functions by id, and the cash conversion
 * cycle uses it to build on other ratios.
 */
import { type Html, html } from '../../kernel/html.ts';
import { dayNoun, L, ltr } from '../../kernel/texts.ts';
import { fmt } from '../../ledger/money.ts';
import { M, pill } from '../../shell/cells.ts';
import type { FinSnapshot } from '../snapshot.ts';

/** The financial ratios: how each is computed, displayed and graded. */

/** Times, percentage, days, amount of money. */
export type RatioUnit = 'x' | '%' | 'd' | 'sar';

/** The limits of "healthy" and "watch"; anything worse is "weak". */
export type Thresholds = readonly [healthy: number, watch: number];

/**
 * Apart from its value function a ratio is plain data, so adding one to a group is enough for it
 * to be listed, formatted and graded.
 */
export interface RatioDef {
  id: string;
  ar: string;
  en: string;
  /** The formula in words. */
  howAr: string;
  howEn: string;
  /**
   * Sets the display and also the scale of the value and its limits: percentages are fractions, so
   * a limit of 0.3 is shown as 30.0%.
   */
  unit: RatioUnit;
  /** Undefined when it can't be computed. */
  value: (f: FinSnapshot) => number | undefined;
  /**
   * In the same scale as the value. Without limits, as for dpo and depr, the ratio is shown but
   * not graded.
   */
  th?: Thresholds;
  /** Lower is better. */
  low?: boolean;
}

export interface RatioGroup {
  id: string;
  ar: string;
  en: string;
  /**
   * The report tells groups from ratios by the presence of this key, so a RatioDef must not get
   * one of the same name.
   */
  ratios: readonly RatioDef[];
}

/**
 * A zero denominator gives undefined instead of Infinity or NaN. A negative one is divided as
 * usual, so use this where the sign still says something.
 */
const per = (part: number, whole: number): number | undefined => (whole === 0 ? undefined : part / whole);
/** Undefined for a zero or negative denominator: a share of negative equity or liabilities is meaningless. */
const perOwn = (part: number, whole: number): number | undefined => (whole > 0 ? part / whole : undefined);

/**
 * The order of groups and ratios here is their order in the report. Ids must be unique over all
 * groups, because lookups by id don't know the group.
 */
export const RATIO_DEFS: readonly RatioGroup[] = [
  {
    id: 'liq',
    ar: 'السيولة',
    en: 'Liquidity',
    ratios: [
      {
        id: 'cur',
        ar: 'نسبة التداول',
        en: 'Current ratio',
        howAr: 'الأصول المتداولة ÷ الالتزامات المتداولة',
        howEn: 'Current assets ÷ current liabilities',
        unit: 'x',
        // With current assets of 60 and current liabilities of 10 the ratio is 6. If the
        // liabilities are zero or negative, as after a VAT refund, there is no ratio.
        value: ({ c }) => perOwn(c.ca, c.cl),
        th: [1.5, 1],
      },
      {
        id: 'quick',
        ar: 'النسبة السريعة',
        en: 'Quick ratio',
        howAr: '(المتداولة − المخزون − المدفوع مقدماً) ÷ الالتزامات المتداولة',
        howEn: '(Current assets − inventory − prepaid) ÷ current liabilities',
        unit: 'x',
        // Inventory and prepayments are taken off because they can't readily be turned into cash
        // to pay debts.
        value: ({ c }) => perOwn(c.ca - c.inv - c.prep, c.cl),
        th: [1, 0.7],
      },
      {
        id: 'cash',
        ar: 'نسبة النقدية',
        en: 'Cash ratio',
        howAr: 'النقدية ÷ الالتزامات المتداولة',
        howEn: 'Cash ÷ current liabilities',
        unit: 'x',
        value: ({ c }) => perOwn(c.cash, c.cl),
        th: [0.5, 0.2],
      },
      {
        id: 'ocfr',
        ar: 'نسبة التدفق النقدي التشغيلي',
        en: 'Operating cash flow ratio',
        howAr: 'التدفق النقدي التشغيلي (سنوي) ÷ الالتزامات المتداولة',
        howEn: 'Operating cash flow (annualised) ÷ current liabilities',
        unit: 'x',
        // The cash flow covers the period only, while the liabilities are a balance, so the flow
        // is first scaled to a year. For 90 days the factor is 365 ÷ 90, about 4.06.
        value: ({ c, ocf, ann }) => perOwn(ocf * ann, c.cl),
        th: [1, 0.5],
      },
      {
        id: 'wc',
        ar: 'رأس المال العامل',
        en: 'Working capital',
        howAr: 'الأصول المتداولة − الالتزامات المتداولة',
        howEn: 'Current assets − current liabilities',
        unit: 'sar',
        // The only ratio here that is an amount. Without a division it has a value even when
        // liabilities are negative: 60 − (−5) = 65. Exactly zero lies below the first limit and is
        // graded "watch".
        value: ({ c }) => c.ca - c.cl,
        // Negative working capital is graded "watch", never "weak".
        th: [0.0001, -1e15],
      },
    ],
  },
  {
    id: 'prof',
    ar: 'الربحية',
    en: 'Profitability',
    ratios: [
      {
        id: 'gm',
        ar: 'هامش مجمل الربح',
        en: 'Gross margin',
        howAr: 'مجمل الربح ÷ إيرادات النشاط',
        howEn: 'Gross profit ÷ operating revenue',
        unit: '%',
        // The margins need no annualising, since profit and revenue cover the same days. This one
        // divides by operating revenue, whereas the net margin divides by total revenue.
        value: ({ gross, opRev }) => per(gross, opRev),
        th: [0.3, 0.15],
      },
      {
        id: 'om',
        ar: 'هامش الربح التشغيلي',
        en: 'Operating margin',
        howAr: 'الربح التشغيلي ÷ إيرادات النشاط',
        howEn: 'Operating profit ÷ operating revenue',
        unit: '%',
        value: ({ opProfit, opRev }) => per(opProfit, opRev),
        th: [0.15, 0.05],
      },
      {
        id: 'ebm',
        ar: 'هامش EBITDA',
        en: 'EBITDA margin',
        howAr: '(الربح التشغيلي + الإهلاك) ÷ إيرادات النشاط',
        howEn: '(Operating profit + depreciation) ÷ operating revenue',
        unit: '%',
        // Depreciation is already added back in the snapshot: an operating profit of 660 with 90
        // of depreciation arrives here as 750.
        value: ({ ebitda, opRev }) => per(ebitda, opRev),
        th: [0.2, 0.08],
      },
      {
        id: 'nm',
        ar: 'هامش صافي الربح',
        en: 'Net margin',
        howAr: 'صافي الربح ÷ إجمالي الإيرادات',
        howEn: 'Net profit ÷ total revenue',
        unit: '%',
        // Total revenue is the divisor because net profit includes other income as well. A loss
        // gives a negative margin, which is graded "weak".
        value: ({ net, rev }) => per(net, rev),
        th: [0.1, 0.03],
      },
      {
        id: 'roa',
        ar: 'العائد على الأصول',
        en: 'Return on assets',
        howAr: 'صافي الربح (سنوي) ÷ متوسط الأصول',
        howEn: 'Net profit (annualised) ÷ average assets',
        unit: '%',
        // Profit builds up over the period, so it is scaled to a year and set against the average
        // of opening and closing assets, not against one day's balance.
        value: ({ net, ann, avg }) => per(net * ann, avg('ta')),
        th: [0.08, 0.03],
      },
      {
        id: 'roe',
        ar: 'العائد على حقوق الملكية',
        en: 'Return on equity',
        howAr: 'صافي الربح (سنوي) ÷ متوسط حقوق الملكية',
        howEn: 'Net profit (annualised) ÷ average equity',
        unit: '%',
        // Needs positive equity: a loss of 10 on an average equity of −5 would otherwise come out
        // as a return of +200%.
        value: ({ net, ann, avg }) => perOwn(net * ann, avg('eq')),
        th: [0.15, 0.05],
      },
      {
        id: 'roce',
        ar: 'العائد على رأس المال المستخدم',
        en: 'Return on capital employed',
        howAr: 'الربح التشغيلي (سنوي) ÷ (الأصول − الالتزامات المتداولة)',
        howEn: 'Operating profit (annualised) ÷ (assets − current liabilities)',
        unit: '%',
        // Unlike the two returns above, this one divides by closing balances, not averages.
        value: ({ opProfit, ann, c }) => per(opProfit * ann, c.ta - c.cl),
        th: [0.15, 0.06],
      },
    ],
  },
  {
    id: 'act',
    ar: 'النشاط والكفاءة',
    en: 'Activity & efficiency',
    ratios: [
      {
        id: 'at',
        ar: 'معدل دوران الأصول',
        en: 'Asset turnover',
        howAr: 'الإيرادات (سنوي) ÷ متوسط الأصول',
        howEn: 'Revenue (annualised) ÷ average assets',
        unit: 'x',
        value: ({ rev, ann, avg }) => per(rev * ann, avg('ta')),
        th: [1, 0.5],
      },
      {
        id: 'fat',
        ar: 'دوران الأصول الثابتة',
        en: 'Fixed asset turnover',
        howAr: 'الإيرادات (سنوي) ÷ متوسط صافي الأصول الثابتة',
        howEn: 'Revenue (annualised) ÷ average net fixed assets',
        unit: 'x',
        // A company without fixed assets has an average of 0 and so gets no value rather than an
        // endless turnover.
        value: ({ rev, ann, avg }) => per(rev * ann, avg('fa')),
        th: [4, 2],
      },
      {
        id: 'art',
        ar: 'معدل دوران الذمم المدينة',
        en: 'Receivables turnover',
        howAr: 'المبيعات شاملة الضريبة (سنوي) ÷ متوسط الذمم المدينة',
        howEn: 'Sales incl. VAT (annualised) ÷ average receivables',
        unit: 'x',
        // Receivables include VAT but revenue doesn't, so revenue is raised by the VAT factor for
        // sales: 1,000 at 15% counts as 1,150. Without it the turnover would look too slow.
        value: ({ opRev, vatF, ann, avg }) => per(opRev * vatF('sales') * ann, avg('ar')),
        th: [6, 4],
      },
      {
        id: 'dso',
        ar: 'متوسط فترة التحصيل',
        en: 'Days sales outstanding',
        howAr: 'متوسط الذمم المدينة ÷ المبيعات شاملة الضريبة × أيام الفترة',
        howEn: 'Average receivables ÷ sales incl. VAT × days',
        unit: 'd',
        // Multiplies by the days of the period instead of annualising, since the sales below cover
        // the same days. Receivables of 1,150 on sales of 1,150 in January give 31 days: nothing
        // has been collected yet.
        value: ({ opRev, vatF, days, avg }) => per(avg('ar') * days, opRev * vatF('sales')),
        th: [60, 90],
        low: true,
      },
      {
        id: 'dpo',
        ar: 'متوسط فترة السداد للموردين',
        en: 'Days payables outstanding',
        howAr: 'متوسط الذمم الدائنة ÷ المشتريات شاملة الضريبة × أيام الفترة',
        howEn: 'Average payables ÷ purchases incl. VAT × days',
        unit: 'd',
        // The counterpart of DSO, with its own VAT factor, because purchases can carry a different
        // mix of rates from sales. With payables of 5 and purchases of 30 over 365 days it gives
        // about 61 days.
        value: ({ purch, vatF, days, avg }) => per(avg('ap') * days, purch * vatF('bills')),
      },
      {
        id: 'dio',
        ar: 'متوسط فترة بقاء المخزون',
        en: 'Days inventory outstanding',
        howAr: 'متوسط المخزون ÷ تكلفة البضاعة المباعة × أيام الفترة',
        howEn: 'Average inventory ÷ cost of goods sold × days',
        unit: 'd',
        // No VAT factor here, unlike the two ratios above. An inventory of 1 and a cost of 20 over
        // 365 days give about 18 days. Without cost of sales there is no value.
        value: ({ cogs, days, avg }) => per(avg('inv') * days, cogs),
        th: [90, 180],
        low: true,
      },
      {
        id: 'ccc',
        ar: 'دورة التحويل النقدي',
        en: 'Cash conversion cycle',
        howAr: 'فترة التحصيل + فترة المخزون − فترة السداد',
        howEn: 'DSO + DIO − DPO',
        unit: 'd',
        // RV is built from this very list and declared below it. That works because it is read
        // only when the function is called, after the module has loaded; calling it while the list
        // is being built would throw.
        value: (f) => {
          const collecting = RV['dso']?.(f);
          // Collection days are required, but the other two count as 0 when they have no value, so
          // a company that holds no goods still gets a cycle. Example: 9.1 + 18.3 − 60.8 = −33.5
          // days. A negative cycle means suppliers are paid after customers have paid.
          return collecting === undefined ? undefined : collecting + (RV['dio']?.(f) ?? 0) - (RV['dpo']?.(f) ?? 0);
        },
        th: [60, 120],
        low: true,
      },
    ],
  },
  {
    id: 'lev',
    ar: 'المديونية والملاءة',
    en: 'Leverage & solvency',
    ratios: [
      {
        id: 'dr',
        ar: 'نسبة المديونية',
        en: 'Debt ratio',
        howAr: 'إجمالي الالتزامات ÷ إجمالي الأصول',
        howEn: 'Total liabilities ÷ total assets',
        unit: '%',
        // Uses closing balances, like the other leverage ratios. Liabilities of 10 on assets of
        // 100 give 0.1, well under the upper limit of 0.5.
        value: ({ c }) => per(c.tl, c.ta),
        th: [0.5, 0.7],
        low: true,
      },
      {
        id: 'de',
        ar: 'الالتزامات إلى حقوق الملكية',
        en: 'Debt to equity',
        howAr: 'إجمالي الالتزامات ÷ حقوق الملكية',
        howEn: 'Total liabilities ÷ equity',
        unit: 'x',
        // Lower is better, so a negative result would pass the limit: liabilities of 10 on equity
        // of −5 give −2 and would be graded "healthy". Requiring positive equity prevents that.
        value: ({ c }) => perOwn(c.tl, c.eq),
        th: [1, 2],
        low: true,
      },
      {
        id: 'er',
        ar: 'نسبة الملكية',
        en: 'Equity ratio',
        howAr: 'حقوق الملكية ÷ إجمالي الأصول',
        howEn: 'Equity ÷ total assets',
        unit: '%',
        // Equity is the part here, not the denominator, so a negative amount is kept: −2 on assets
        // of 8 gives −25%, graded "weak".
        value: ({ c }) => per(c.eq, c.ta),
        th: [0.5, 0.3],
      },
      {
        id: 'em',
        ar: 'مضاعف حقوق الملكية',
        en: 'Equity multiplier',
        howAr: 'إجمالي الأصول ÷ حقوق الملكية',
        howEn: 'Total assets ÷ equity',
        unit: 'x',
        // Requires positive equity for the same reason as debt to equity: a negative multiplier
        // would seem to meet the upper limit.
        value: ({ c }) => perOwn(c.ta, c.eq),
        th: [2, 3],
        low: true,
      },
      {
        id: 'ltc',
        ar: 'الالتزامات طويلة الأجل إلى رأس المال',
        en: 'Long-term debt to capitalisation',
        howAr: 'الالتزامات غير المتداولة ÷ (غير المتداولة + حقوق الملكية)',
        howEn: 'Non-current liabilities ÷ (non-current liabilities + equity)',
        unit: '%',
        // Without non-current liabilities the result is 0, a real value that is graded "healthy",
        // as long as there is equity to divide by.
        value: ({ c }) => per(c.ncl, c.ncl + c.eq),
        th: [0.3, 0.5],
        low: true,
      },
    ],
  },
  {
    id: 'cost',
    ar: 'هيكل التكاليف',
    en: 'Cost structure',
    ratios: [
      {
        id: 'pay',
        ar: 'تكلفة الرواتب إلى الإيرادات',
        en: 'Payroll cost to revenue',
        howAr: 'الرواتب والتأمينات ÷ إجمالي الإيرادات',
        howEn: 'Salaries and social insurance ÷ total revenue',
        unit: '%',
        // Cost and revenue cover the same period, so nothing is annualised: 20 of 200 is 10%.
        value: ({ payroll, rev }) => per(payroll, rev),
        th: [0.45, 0.6],
        low: true,
      },
      {
        id: 'dcr',
        ar: 'التكاليف المباشرة إلى الإيرادات',
        en: 'Direct costs to revenue',
        howAr: 'التكاليف المباشرة ÷ إيرادات النشاط',
        howEn: 'Direct costs ÷ operating revenue',
        unit: '%',
        // Divides by operating revenue, as the gross margin does, so the two can be read together:
        // direct costs of 50 on 200 give 25%, next to a margin of 75%.
        value: ({ direct, opRev }) => per(direct, opRev),
        th: [0.7, 0.85],
        low: true,
      },
      {
        id: 'gar',
        ar: 'المصروفات العمومية إلى الإيرادات',
        en: 'G&A to revenue',
        howAr: 'المصروفات العمومية والإدارية ÷ إجمالي الإيرادات',
        howEn: 'General & administrative ÷ total revenue',
        unit: '%',
        value: ({ ga, rev }) => per(ga, rev),
        th: [0.2, 0.35],
        low: true,
      },
      {
        id: 'depr',
        ar: 'الإهلاك إلى الإيرادات',
        en: 'Depreciation to revenue',
        howAr: 'مصروف الإهلاك ÷ إجمالي الإيرادات',
        howEn: 'Depreciation ÷ total revenue',
        unit: '%',
        // Has no limits, so it is shown without a grade.
        value: ({ dep, rev }) => per(dep, rev),
      },
    ],
  },
];

/** The value functions by ratio id. */
export const RV: Readonly<Record<string, RatioDef['value']>> = Object.fromEntries(
  RATIO_DEFS.flatMap(({ ratios }) => ratios.map(({ id, value }) => [id, value])),
);

/**
 * Zero is a known value. NaN and infinities are treated like undefined, so they can't reach the
 * display or be graded "weak" by a failed comparison.
 */
const isKnown = (value: number | undefined): value is number => value !== undefined && Number.isFinite(value);

/** A value as figure and unit word. */
function parts(value: number, unit: RatioUnit): [figure: string, word: string] {
  // Takes the fraction to percent: 0.155 becomes 15.5%.
  if (unit === '%') return [`${(value * 100).toFixed(1)}%`, ''];
  if (unit === 'x') return [`${value.toFixed(2)}x`, ''];
  // The noun is chosen for the rounded number, the one the reader sees, so that both agree. Its
  // leading space belongs to the word, which lets callers join the two parts directly.
  return unit === 'd' ? [String(Math.round(value)), ` ${dayNoun(Math.round(value))}`] : [fmt(value, 0), ''];
}

/** A value in tables and tiles. */
export function ratioFmt(value: number | undefined, unit: RatioUnit): Html {
  if (!isKnown(value)) return html`<span class="muted">—</span>`;
  // Amounts go to M before parts is reached, so the money case in parts serves plain text only.
  if (unit === 'sar') return M(value, 0);
  const [figure, word] = parts(value, unit);
  return html`
    <span class="num">${figure}</span>
    ${word}
  `;
}

/** A value as plain text. */
export function ratioPlain(value: number | undefined, unit: RatioUnit): string {
  if (!isKnown(value)) return '—';
  const [figure, word] = parts(value, unit);
  // Only the figure is wrapped, so that its minus or percent sign stays in place within Arabic
  // text. The unit word follows the direction of the sentence: −25.4 days gives a wrapped -25 and
  // then the word.
  return ltr(figure) + word;
}

export type RatioGrade = 'healthy' | 'watch' | 'weak';

/** The grade of a value. A value equal to a limit gets the better grade. */
export function gradeOf(value: number | undefined, th: Thresholds | undefined, low = false): RatioGrade | undefined {
  // No value or no limits means no grade, which is different from "weak".
  if (!isKnown(value) || !th) return undefined;
  // Turns the comparison round for ratios where lower is better. Both forms include the limit
  // itself.
  const reaches = (threshold: number): boolean => (low ? value <= threshold : value >= threshold);
  // The stricter limit is tried first, so th must run from better to worse: downwards as in 1.5
  // and 1, or upwards as in 0.5 and 0.7 when low is set. A current ratio of 1.49 misses 1.5 but
  // reaches 1 and is "watch"; a debt ratio of 0.71 misses both and is "weak".
  return reaches(th[0]) ? 'healthy' : reaches(th[1]) ? 'watch' : 'weak';
}

/**
 * The first item of each entry is the badge name handed to pill; the other two are the label in
 * Arabic and English. The Record type makes a new grade without an entry here a type error.
 */
const GRADES: Record<RatioGrade, readonly [badge: string, ar: string, en: string]> = {
  healthy: ['paid', 'جيد', 'Healthy'],
  watch: ['partial', 'متابعة', 'Watch'],
  weak: ['overdue', 'ضعيف', 'Weak'],
};

/**
 * Returns undefined, not a dash, for an ungraded value: the value beside it already shows the dash
 * when it is missing.
 */
export function ratioGrade(value: number | undefined, th: Thresholds | undefined, low = false): Html | undefined {
  const grade = gradeOf(value, th, low);
  if (!grade) return undefined;
  const [badge, ar, en] = GRADES[grade];
  return pill(badge, L(ar, en));
}

/** The target of a ratio in words. */
export const thText = ({ th, low, unit }: Pick<RatioDef, 'th' | 'low' | 'unit'>): string =>
  th
    ? (low ? L('الحد الأقصى المستهدف ', 'Target max ') : L('الحد الأدنى المستهدف ', 'Target min ')) + ratioPlain(th[0], unit)
    : '';
