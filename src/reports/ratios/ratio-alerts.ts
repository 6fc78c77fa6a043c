/*
 * Turns the ratios of a period into a ranked list of alerts and draws it as a panel. Each ratio is
 * graded against its thresholds: one that misses them gives a critical or warning alert, and a
 * healthy one is compared with the prior period and reported only if it got clearly worse. A net
 * loss and negative equity are added as alerts of their own. The panel counts the alerts by
 * severity, and treats books without figures as a separate case, because an empty list alone would
 * look like good news.
 */
import { type Html, html } from '../../kernel/html.ts';
import { L, ltr, nm } from '../../kernel/texts.ts';
import { pill } from '../../shell/cells.ts';
import { ico } from '../../shell/icons.ts';
import type { FinSnapshot } from '../snapshot.ts';
import { gradeOf, RATIO_DEFS, type RatioDef, ratioPlain, type Thresholds, thText } from './ratios.ts';

/** Alerts for ratios that miss their target or got worse, each with advice. */

/** Critical, warning, or deteriorating but still healthy. */
export type Severity = 'bad' | 'warn' | 'info';

/**
 * Arabic first, then English, the order in which `L` takes its arguments; `alertItem` spreads the
 * pair straight into it.
 */
type Advice = readonly [ar: string, en: string];

/**
 * An alert carries either `th`, when a target was missed, or `p` and `trend`, when a healthy ratio
 * declined. The alerts for a loss and for negative equity have none of these.
 */
export interface RatioAlert {
  s: Severity;
  id: string;
  /**
   * Only names and unit are certain, because some alerts describe an amount and not a defined
   * ratio.
   */
  r: Pick<RatioDef, 'ar' | 'en' | 'unit'> & Partial<RatioDef>;
  v: number;
  /** The target that was missed. */
  th?: Thresholds;
  /** The value of the prior period, and the relative change. */
  p?: number;
  /**
   * A signed fraction: -0.3 is a fall of 30%. For a ratio that should be low, the bad direction is
   * positive.
   */
  trend?: number;
  msg: Advice;
}

/** Advice by ratio id. The first sentence names the problem, the rest says what to do. */
const ALR: Readonly<Record<string, Advice>> = {
  cur: [
    'الأصول المتداولة قد لا تكفي لسداد الالتزامات قصيرة الأجل. راجع خطة التحصيل وأجّل المدفوعات غير الضرورية.',
    'Current assets may not cover short-term obligations. Review collections and defer non-essential payments.',
  ],
  quick: [
    'السيولة تعتمد على بيع المخزون. سرّع التحصيل وراجع حجم الشراء.',
    'Liquidity depends on selling stock. Speed up collections and review how much you buy.',
  ],
  cash: [
    'النقد المتاح يغطي جزءاً صغيراً من الالتزامات القريبة. جهّز خطة نقدية للأسابيع القادمة.',
    'Cash covers only a small part of what is due soon. Prepare a cash plan for the coming weeks.',
  ],
  ocfr: [
    'النقد الناتج من النشاط لا يغطي الالتزامات قصيرة الأجل. راجع توقيت التحصيل والمشتريات.',
    'Operating cash does not cover short-term obligations. Review the timing of collections and purchases.',
  ],
  wc: [
    'رأس المال العامل سالب: الالتزامات المتداولة أكبر من الأصول المتداولة.',
    'Working capital is negative: current liabilities exceed current assets.',
  ],
  gm: [
    'هامش مجمل الربح منخفض. راجع الأسعار وتكلفة الشراء والخصومات.',
    'Gross margin is low. Review prices, purchase costs and discounts.',
  ],
  om: [
    'الربح التشغيلي ضعيف مقارنة بالإيرادات. راجع التسعير والمصروفات العمومية.',
    'Operating profit is low relative to revenue. Review pricing and G&A expenses.',
  ],
  ebm: [
    'الربح قبل الإهلاك أقل من المستهدف. راجع التسعير والمصروفات الثابتة.',
    'Profit before depreciation is below target. Review pricing and fixed expenses.',
  ],
  nm: [
    'صافي الربح قليل مقارنة بالإيرادات. راجع أكبر بنود التكاليف.',
    'Net profit is low relative to revenue. Review the largest costs.',
  ],
  roa: [
    'الأصول تحقق ربحاً قليلاً. راجع الأصول غير المستغلة والمخزون الراكد.',
    'The assets earn little. Review idle assets and slow stock.',
  ],
  roe: [
    'العائد على أموال الشركاء دون المستهدف. راجع الربحية وحجم رأس المال.',
    'The return on the owners’ money is below target. Review profitability and capital.',
  ],
  roce: [
    'رأس المال المستخدم يحقق ربحاً تشغيلياً قليلاً. راجع الاستثمارات ضعيفة العائد.',
    'Capital employed earns little operating profit. Review investments that return little.',
  ],
  at: [
    'الإيرادات قليلة مقارنة بحجم الأصول. راجع الطاقة غير المستغلة.',
    'Revenue is low for the assets in use. Review unused capacity.',
  ],
  fat: [
    'الأصول الثابتة تولّد إيرادات قليلة. راجع استغلال المعدات قبل شراء غيرها.',
    'Fixed assets bring in little revenue. Review how equipment is used before buying more.',
  ],
  art: ['الذمم المدينة تدور ببطء. تابع الفواتير المتأخرة.', 'Receivables turn slowly. Chase overdue invoices.'],
  dso: [
    'متوسط فترة التحصيل طويل. راجع شروط الائتمان وتابع الفواتير المتأخرة.',
    'Days sales outstanding is long. Tighten credit terms and chase overdue invoices.',
  ],
  dio: [
    'المخزون يبقى طويلاً قبل بيعه. راجع الأصناف بطيئة الحركة.',
    'Stock stays long before it is sold. Review slow-moving items.',
  ],
  ccc: [
    'النقد يبقى طويلاً في المخزون والذمم. راجع التحصيل وشروط الموردين.',
    'Cash stays tied up in stock and receivables. Review collections and supplier terms.',
  ],
  dr: ['نسبة المديونية مرتفعة وتزيد المخاطر المالية.', 'The debt ratio is high, increasing financial risk.'],
  de: [
    'الالتزامات كبيرة مقارنة بأموال الشركاء. راجع جدول السداد قبل أي تمويل جديد.',
    'Liabilities are large against the owners’ money. Review repayments before borrowing more.',
  ],
  er: [
    'أموال الشركاء تموّل جزءاً صغيراً من الأصول. راجع توزيع الأرباح ورأس المال.',
    'The owners finance a small part of the assets. Review distributions and capital.',
  ],
  em: [
    'الشركة تعتمد على أموال الغير بدرجة كبيرة. راجع هيكل التمويل.',
    'The company relies heavily on its creditors. Review how it is financed.',
  ],
  ltc: [
    'الديون طويلة الأجل مرتفعة مقارنة برأس المال. راجع أقساط السنوات القادمة.',
    'Long-term debt is high against capital. Review the instalments of the coming years.',
  ],
  pay: [
    'تكلفة الرواتب مرتفعة مقارنة بالإيرادات. راجع الإنتاجية وتوزيع الفرق على المشاريع.',
    'Payroll is high relative to revenue. Review productivity and staffing per project.',
  ],
  dcr: [
    'التكاليف المباشرة تأخذ معظم الإيراد. راجع أسعار الموردين وتسعير المشاريع.',
    'Direct costs take most of the revenue. Review supplier prices and how projects are priced.',
  ],
  gar: [
    'المصروفات العمومية مرتفعة مقارنة بالإيرادات. راجع البنود الأكبر.',
    'G&A expenses are high relative to revenue. Review the largest items.',
  ],
};

/** A healthy ratio is reported as deteriorating when it got worse by more than this share. */
const WORSE = 0.2;

/** The advice without its first sentence, which only applies to a ratio that misses its target. */
const review = (advice: string): string => advice.split('. ').slice(1).join('. ');

/**
 * Stands in for a ratio definition where the alert is about a sum of money, giving `alertItem` the
 * name and unit it needs.
 */
const amount = (ar: string, en: string): RatioAlert['r'] => ({ ar, en, unit: 'sar' });

/**
 * Gives at most one alert per ratio. Missing the target takes precedence, so a weak ratio that
 * also declined is reported once, without its trend.
 */
function alertOf(r: RatioDef, current: FinSnapshot, prior: FinSnapshot | undefined): RatioAlert | undefined {
  const { id, th, low, unit } = r;
  const v = r.value(current);
  const grade = gradeOf(v, th, low);
  const advice = ALR[id];
  // A ratio stays silent when it has no value, no thresholds, no grade or no entry in the advice
  // table. A new ratio therefore needs advice under its id before it can raise an alert.
  if (v === undefined || !th || !grade || !advice) return undefined;
  if (grade !== 'healthy') return { s: grade === 'weak' ? 'bad' : 'warn', id, r, v, th, msg: advice };
  const p = prior && r.value(prior);
  // A prior value at or near zero would make the relative change meaningless or infinite. Written
  // as a negated comparison, the test also stops NaN.
  if (p === undefined || !(Math.abs(p) > 1e-9)) return undefined;
  // Dividing by the absolute value keeps the sign meaningful for negative ratios. From -0.10 to
  // -0.15 gives -0.5, a decline; dividing by -0.10 itself would give +0.5 and look like an
  // improvement.
  const trend = (v - p) / Math.abs(p);
  // For ratios that should be low a rise is bad, for the others a fall. A margin going from 0.50
  // to 0.35 has a trend of -0.3 and is reported, and so is a low-is-better 30 days that becomes
  // 39. A change of exactly the limit is not.
  if (low ? !(trend > WORSE) : !(trend < -WORSE)) return undefined;
  const [percent, earlier] = [ltr(`${Math.round(Math.abs(trend) * 100)}%`), ratioPlain(p, unit)];
  // Replaces the first sentence of the advice, which would claim a missed target, with the size of
  // the decline. Advice of a single sentence, as for `wc` and `dr`, leaves nothing after the
  // bracket, and `trim` removes the space that remains.
  const msg: Advice = [
    `تراجع بنسبة ${percent} عن الفترة السابقة (${earlier}). ${review(advice[0])}`.trim(),
    `Worsened ${percent} vs prior period (${earlier}). ${review(advice[1])}`.trim(),
  ];
  return { s: 'info', id, r, v, p, trend, msg };
}

/**
 * Sort order of the severities, lowest first.
 */
const RANK: Record<Severity, number> = { bad: 0, warn: 1, info: 2 };

/** Whether the company has anything on its books at the end of the period. */
const hasFigures = ({ c, rev, exp }: FinSnapshot): boolean => !!(c.ta || c.tl || rev || exp);

/** The alerts of a period, most severe first. With a prior period they include deteriorating ratios. */
export function ratioAlerts(current: FinSnapshot, prior?: FinSnapshot, hasPrior = false): RatioAlert[] {
  // Without figures there is nothing to judge, so not even the checks for loss and equity run.
  if (!hasFigures(current)) return [];
  // The prior snapshot is withheld when nothing was posted earlier, which rules out deterioration
  // alerts. Those for missed targets do not depend on it.
  const alerts = RATIO_DEFS.flatMap(({ ratios }) =>
    ratios.flatMap((r) => alertOf(r, current, hasPrior ? prior : undefined) ?? []),
  );
  // A result of exactly zero is not a loss. The alert goes to the front so that it precedes the
  // ratios of equal severity.
  if (current.net < 0)
    alerts.unshift({
      s: 'bad',
      id: 'loss',
      r: amount('خسارة صافية للفترة', 'Net loss for the period'),
      v: current.net,
      msg: [
        'الشركة تحقق خسارة في الفترة المختارة. راجع قائمة الدخل لتحديد البنود المسببة.',
        'The company is loss-making in this period. Review the income statement for the drivers.',
      ],
    });
  // Added after the loss and also at the front, so negative equity comes first when both apply.
  if (current.c.eq < 0)
    alerts.unshift({
      s: 'bad',
      id: 'negeq',
      r: amount('حقوق ملكية سالبة', 'Negative equity'),
      v: current.c.eq,
      msg: [
        'الالتزامات تتجاوز الأصول. وضع يتطلب معالجة عاجلة وقد يستلزم زيادة رأس المال.',
        'Liabilities exceed assets. This needs urgent action and may require a capital injection.',
      ],
    });
  // The sort is stable: within a severity the alerts keep the order built above, with the two
  // special ones first and then the ratios in the order of their definitions.
  return alerts.sort((a, b) => RANK[a.s] - RANK[b.s]);
}

/** CSS class by severity. */
export const SEVERITY: Readonly<Record<Severity, string>> = { bad: 'bad', warn: 'warnc', info: 'info' };
const ICONS: Record<Severity, string> = { bad: 'alert', warn: 'clock', info: 'trend' };

/**
 * The order of the counters in the panel's header, with the badge style that each one passes to
 * `pill`.
 */
const COUNTS: readonly (readonly [severity: Severity, badge: string, ar: string, en: string])[] = [
  ['bad', 'overdue', 'حرجة', 'Critical'],
  ['warn', 'partial', 'تحذير', 'Warning'],
  ['info', 'open', 'تراجع', 'Deteriorating'],
];

function alertItem({ s, r, v, msg }: RatioAlert): Html {
  // Read from the ratio and not from the alert's `th`, so a deteriorating ratio can show its
  // target too, although its alert does not carry one.
  const target = thText(r);
  return html`
    <li class="${SEVERITY[s]}">
      ${ico(ICONS[s], 17)}
      <b>${nm(r)} · ${ratioPlain(v, r.unit)}${target && html` <span class="muted">(${target})</span>`}</b>
      <small>${L(...msg)}</small>
    </li>
  `;
}

const noAlerts = (): Html => html`
  <p class="note">
    <b>✓ ${L('لا توجد إنذارات', 'No alerts')}</b> ${L('كل النسب ضمن الحدود المستهدفة', 'All ratios are within their targets')}
  </p>
`;

/** The panel above the ratios report. */
export function alertsPanel(current: FinSnapshot, prior: FinSnapshot, hasPrior: boolean): Html {
  // `ratioAlerts` returns an empty list both for empty books and for healthy ratios. Checking here
  // first keeps empty books from getting the message that there are no alerts.
  if (!hasFigures(current))
    return html`
      <p class="hint">
        ${L(
          'لا توجد قيود حتى نهاية هذه الفترة. تُحسب النسب والإنذارات من أول قيد.',
          'Nothing is posted up to the end of this period. Ratios and alerts begin with the first entry.',
        )}
      </p>
    `;
  const alerts = ratioAlerts(current, prior, hasPrior);
  // Each severity gets a counter even when its count is zero, so the header always has the same
  // pills.
  const counts = COUNTS.map(([severity, badge, ar, en]) =>
    pill(badge, `${L(ar, en)} ${alerts.filter(({ s }) => s === severity).length}`),
  );
  return html`
    <section class="ralerts">
      <header class="ph">
        <h2>${L('إنذارات النسب المالية', 'Financial ratio alerts')}</h2>
        <small>${html.join(counts, ' ')}</small>
      </header>
      ${alerts.length ? html`<ul class="alerts">${alerts.map(alertItem)}</ul>` : noAlerts()}
    </section>
  `;
}
