/*
 * Builds the financial ratios report and adds it, with a panel of alerts, to the report catalogue.
 * The options go to snapshots, which yields the figures of the chosen period and of the one
 * before; the tiles, the table and the alerts all read that same pair. The ratios themselves come
 * from RATIO_DEFS, and their formatting and grading from the helpers beside it, so a ratio added
 * there appears in the table without a change here. Nothing is registered until install runs.
 */
import { type Html, html, type Piece } from '../../kernel/html.ts';
import { S } from '../../kernel/state.ts';
import { daysText, L, nm } from '../../kernel/texts.ts';
import { kpis, M } from '../../shell/cells.ts';
import { tbl } from '../../shell/tables/tables.ts';
import { type DatedOptions, dateBar, periodText, REP, REPORT_TOP, type ReportResult } from '../catalogue.ts';
import { priorPeriod } from '../periods.ts';
import { type FinSnapshot, finSnaps } from '../snapshot.ts';
import { alertsPanel } from './ratio-alerts.ts';
import { RATIO_DEFS, type RatioDef, type RatioGroup, type RatioUnit, ratioFmt, ratioGrade } from './ratios.ts';

interface Snapshots {
  current: FinSnapshot;
  prior: FinSnapshot;
  /** Whether anything was posted before the period. */
  hasPrior: boolean;
}

/**
 * Keyed by the identity of the options object: an equal but separate object is computed afresh. An
 * object kept and reused after a posting would still return the old figures.
 */
const cache = new WeakMap<DatedOptions, Snapshots>();

/** The current and the prior period. Cached per draw, because the table and the alerts both need them. */
function snapshots(options: DatedOptions): Snapshots {
  const cached = cache.get(options);
  if (cached) return cached;
  const { from, to } = options;
  // The results are taken by position, so the current period must stay first in the list.
  const [current, prior] = finSnaps([{ from, to }, priorPeriod({ from, to })]);
  // Looks at all earlier entries, not just those within the prior period. Drafts don't count. The
  // dates are compared as text, which works because year, month and day stand in that order.
  const hasPrior = S.entries.some((entry) => entry.status !== 'draft' && entry.date < from);
  const result = { current, prior, hasPrior };
  cache.set(options, result);
  return result;
}

/**
 * Indexed by id over all groups, so ids must be unique: a later duplicate would replace the
 * earlier ratio.
 */
const RATIOS = new Map(RATIO_DEFS.flatMap(({ ratios }) => ratios.map((ratio) => [ratio.id, ratio])));
/**
 * The tiles appear in this order. An id that isn't in RATIOS gives an empty list, which flatMap
 * drops, so renaming a ratio removes its tile without an error.
 */
const TILES = ['cur', 'quick', 'nm', 'roe', 'dr', 'ccc', 'gm', 'dso'].flatMap((id) => RATIOS.get(id) ?? []);

/** The size of a change, without its sign. */
function moved(by: number, unit: RatioUnit): Html {
  if (unit === 'sar') return M(by, 0);
  const size = Math.abs(by);
  if (unit === 'x') return html`<span class="num">${size.toFixed(2)}x</span>`;
  // Percentages are held as fractions: a fall from 1.0 to 0.6 is a size of 0.4 and reads 40.0
  // points, not percent.
  return unit === '%'
    ? html`<span class="num">${(size * 100).toFixed(1)}</span> ${L('نقطة', 'pts')}`
    : html`${daysText(Math.round(size))}`;
}

function change(value: number | undefined, before: number | undefined, unit: RatioUnit): Html {
  // A missing value becomes NaN, which makes the difference NaN too, so one check covers a gap on
  // either side.
  const by = (value ?? Number.NaN) - (before ?? Number.NaN);
  if (!Number.isFinite(by)) return html`<span class="muted">—</span>`;
  // Two equal ratios can differ by a rounding error of floating-point division; this tolerance
  // keeps an arrow from appearing for it.
  if (Math.abs(by) < 1e-9) return html`<span class="muted">=</span>`;
  return html`<span class="${by > 0 ? 'good' : 'worse'}">${by > 0 ? '▲' : '▼'} ${moved(by, unit)}</span>`;
}

const isGroup = (row: RatioDef | RatioGroup): row is RatioGroup => 'ratios' in row;

function ratioTable({ current, prior, hasPrior }: Snapshots): Html {
  // Wraps a cell function so that group rows stay blank in the figure columns.
  const ratio =
    (cell: (r: RatioDef) => Piece) =>
    (row: RatioDef | RatioGroup): Piece =>
      isGroup(row) ? undefined : cell(row);
  const name = (row: RatioDef | RatioGroup): Piece =>
    isGroup(row)
      ? nm(row)
      : html`
        <b>${nm(row)}</b>
        <span class="s">${L(row.howAr, row.howEn)}</span>
      `;
  // Groups and their ratios form one flat list of rows, each group directly before its own ratios.
  // Without a prior period its column is left out, but the change column stays, with empty cells.
  return tbl<RatioDef | RatioGroup>(
    [
      { h: L('النسبة', 'Ratio'), f: name },
      { h: L('الفترة الحالية', 'Current period'), n: true, f: ratio((r) => ratioFmt(r.value(current), r.unit)) },
      ...(hasPrior
        ? [{ h: L('الفترة السابقة', 'Prior period'), n: true, f: ratio((r) => ratioFmt(r.value(prior), r.unit)) }]
        : []),
      { h: L('التغير', 'Change'), n: true, f: ratio((r) => hasPrior && change(r.value(current), r.value(prior), r.unit)) },
      { h: L('التقييم', 'Assessment'), f: ratio((r) => ratioGrade(r.value(current), r.th, r.low)) },
    ],
    RATIO_DEFS.flatMap((group) => [group, ...group.ratios]),
    {
      rowCls: (row) => (isGroup(row) ? 'hdr cat' : ''),
      // Must equal the number of columns above: five with the prior period, four without.
      span: (row) => (isGroup(row) ? (hasPrior ? 5 : 4) : 1),
    },
  );
}

function ratioReport(options: DatedOptions): ReportResult {
  const periods = snapshots(options);
  const { current, prior, hasPrior } = periods;
  const { days } = current;
  const amounts: [string, number][] = [
    [L('إجمالي الإيرادات', 'Total revenue'), current.rev],
    [L('مجمل الربح', 'Gross profit'), current.gross],
    [L('الربح التشغيلي', 'Operating profit'), current.opProfit],
    ['EBITDA', current.ebitda],
    [L('صافي الربح', 'Net profit'), current.net],
    [L('التدفق النقدي التشغيلي', 'Operating cash flow'), current.ocf],
    [L('إجمالي الأصول', 'Total assets'), current.c.ta],
    [L('حقوق الملكية', 'Equity'), current.c.eq],
  ];
  const compared = html` · ${L('مقارنة بالفترة السابقة', 'vs prior period')} ${periodText(prior)}`;
  return {
    title: L('النسب المالية', 'Financial ratios'),
    period: html`${periodText(current)}${hasPrior && compared}`,
    bar: dateBar(options),
    figures: kpis(TILES.map((r) => [nm(r), ratioFmt(r.value(current), r.unit), ratioGrade(r.value(current), r.th, r.low)])),
    body: html`
      ${ratioTable(periods)}
      ${kpis(amounts.map(([name, amount]) => [name, M(amount, 0)]))}
      <p class="hint">
        ${L(
          `نسب الدخل (العوائد ومعدلات الدوران) محوّلة إلى سنة كاملة بضربها في 365 ÷ ${days} يوماً. المتوسطات = (رصيد أول الفترة + رصيد آخرها) ÷ 2، وفي أول فترة للشركة يُستخدم رصيد آخر الفترة. الذمم المدينة تشمل الضريبة، لذلك تُقارن بالمبيعات شاملة الضريبة. الربح التشغيلي كما في قائمة الربح أو الخسارة. التقييمات إرشادية وتختلف حسب النشاط.`,
          `Income-based ratios (returns and turnover) are annualised by 365 ÷ ${days} days. Averages = (opening + closing) ÷ 2; in the company's first period the closing balance is used. Receivables include VAT, so they are compared with sales including VAT. Operating profit is that of the statement of profit or loss. Assessments are indicative and vary by industry.`,
        )}
      </p>
    `,
    csv: { name: 'ratios', head: [], rows: [] },
  };
}

export function install(): void {
  REP['ratios'] = ratioReport;
  REPORT_TOP.add('ratios', (id, options) => {
    // The function receives the id of the report, so it answers for this one only.
    if (id !== 'ratios') return undefined;
    // With the same options object as the report, this reads the cached pair instead of going
    // through the ledger again.
    const { current, prior, hasPrior } = snapshots(options);
    return alertsPanel(current, prior, hasPrior);
  });
}
