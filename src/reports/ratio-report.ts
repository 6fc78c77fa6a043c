/*
 * Draws the financial ratios report: headline tiles, a table of ratios by group, and the main
 * totals behind them. Two snapshots of the books, for the chosen period and the one before, supply
 * every figure, and the ratio definitions turn them into values and grades. The snapshots are kept
 * per options object, so the report and the alerts above it can share them whichever is drawn
 * first. When nothing was posted before the period, the comparison is left out.
 */
import { type Html, html, type Piece } from '../kernel/html.ts';
import { S } from '../kernel/state.ts';
import { L, nm } from '../kernel/texts.ts';
import { kpis, M } from '../shell/cells.ts';
import { tbl } from '../shell/tables.ts';
import { type DatedOptions, dateBar, periodText, REP, REPORT_TOP, type ReportResult } from './catalogue.ts';
import { priorPeriod } from './periods.ts';
import { alertsPanel, ratioAlerts } from './ratio-alerts.ts';
import { RATIO_DEFS, type RatioDef, type RatioGroup, type RatioUnit, ratioFmt, ratioGrade } from './ratios.ts';
import { type FinSnapshot, finSnaps } from './snapshot.ts';

interface Snapshots {
  f: FinSnapshot;
  pf: FinSnapshot;
  /** Whether anything was posted before the period. */
  hasPrior: boolean;
}

/**
 * Keyed by the identity of the options object, not by its dates. Equal dates in another object are
 * computed again, and changing the dates of an object already used here would still return the old
 * snapshots. The weak keys let an entry go once its options are no longer referenced.
 */
const drawn = new WeakMap<DatedOptions, Snapshots>();

/** The period of the report and the one before. The alerts above it show the same drawing: the books are read once. */
function snapshots(options: DatedOptions): Snapshots {
  const known = drawn.get(options);
  if (known) return known;
  const { from, to } = options;
  const [f, pf] = finSnaps([{ from, to }, priorPeriod({ from, to })]);
  // Looks at all earlier dates, not just the prior period, so it can be true while that period
  // itself has no entries. Drafts do not count. ISO dates sort correctly as text, and an entry
  // dated on `from` belongs to the current period.
  const made = { f, pf, hasPrior: S.entries.some((one) => one.status !== 'draft' && one.date < from) };
  drawn.set(options, made);
  return made;
}

const RATIOS = new Map(RATIO_DEFS.flatMap(({ ratios }) => ratios.map((one) => [one.id, one])));
/**
 * Keeps the order given here. An id without a definition is skipped instead of leaving an empty
 * tile.
 */
const TILES = ['cur', 'quick', 'nm', 'roe', 'dr', 'ccc', 'gm', 'dso'].flatMap((id) => RATIOS.get(id) ?? []);

/** How far a value has moved, without its sign. */
function moved(by: number, unit: RatioUnit): Html {
  if (unit === 'sar') return M(by, 0);
  // Percentage ratios are held as fractions, and their change is given in points: from 0.120 to
  // 0.153 is 3.3 points, not a rise of 27.5%.
  const size = Math.abs(by);
  if (unit === 'x') return html`<span class="num">${size.toFixed(2)}x</span>`;
  return unit === '%'
    ? html`<span class="num">${(size * 100).toFixed(1)}</span> ${L('نقطة', 'pts')}`
    : html`<span class="num">${Math.round(size)}</span> ${L('يوم', 'd')}`;
}

/**
 * A missing value on either side becomes NaN, so one finite check covers both that and infinite
 * results, and prints a dash. Differences below 1e-9 are rounding noise and count as unchanged.
 */
function change(value: number | undefined, before: number | undefined, unit: RatioUnit): Html {
  const by = (value ?? Number.NaN) - (before ?? Number.NaN);
  if (!Number.isFinite(by)) return html`<span class="muted">—</span>`;
  if (Math.abs(by) < 1e-9) return html`<span class="muted">=</span>`;
  return html`<span class="${by > 0 ? 'good' : 'worse'}">${by > 0 ? '▲' : '▼'} ${moved(by, unit)}</span>`;
}

function ratioReport(options: DatedOptions): ReportResult {
  const { f, pf, hasPrior } = snapshots(options);
  // Wraps a cell so that it draws only for ratios. The table mixes group headings with ratios,
  // told apart by the `ratios` property, and a heading's single cell spans all columns: five with
  // a prior period, four without.
  const ratio =
    (cell: (r: RatioDef) => Piece) =>
    (row: RatioDef | RatioGroup): Piece =>
      'ratios' in row ? undefined : cell(row);
  const totals: [string, number][] = [
    [L('إجمالي الإيرادات', 'Total revenue'), f.rev],
    [L('مجمل الربح', 'Gross profit'), f.gross],
    [L('الربح التشغيلي', 'Operating profit'), f.opProfit],
    ['EBITDA', f.ebitda],
    [L('صافي الربح', 'Net profit'), f.net],
    [L('التدفق النقدي التشغيلي', 'Operating cash flow'), f.ocf],
    [L('إجمالي الأصول', 'Total assets'), f.c.ta],
    [L('حقوق الملكية', 'Equity'), f.c.eq],
  ];
  return {
    title: L('النسب المالية', 'Financial ratios'),
    period: html`${periodText(f)}${hasPrior && html` · ${L('مقارنة بالفترة السابقة', 'vs prior period')} ${periodText(pf)}`}`,
    bar: dateBar(options),
    figures: kpis(TILES.map((r) => [nm(r), ratioFmt(r.value(f), r.unit), ratioGrade(r.value(f), r.th, r.low)])),
    body: html`
      ${tbl<RatioDef | RatioGroup>(
        [
          {
            h: L('النسبة', 'Ratio'),
            f: (row) =>
              'ratios' in row
                ? nm(row)
                : html`
                  <b>${nm(row)}</b>
                  <span class="s">${L(row.howAr, row.howEn)}</span>
                `,
          },
          { h: L('الفترة الحالية', 'Current period'), n: true, f: ratio((r) => ratioFmt(r.value(f), r.unit)) },
          ...(hasPrior
            ? [{ h: L('الفترة السابقة', 'Prior period'), n: true, f: ratio((r) => ratioFmt(r.value(pf), r.unit)) }]
            : []),
          { h: L('التغير', 'Change'), n: true, f: ratio((r) => hasPrior && change(r.value(f), r.value(pf), r.unit)) },
          { h: L('التقييم', 'Assessment'), f: ratio((r) => ratioGrade(r.value(f), r.th, r.low)) },
        ],
        RATIO_DEFS.flatMap((group) => [group, ...group.ratios]),
        {
          rowCls: (row) => ('ratios' in row ? 'hdr cat' : ''),
          span: (row) => ('ratios' in row ? (hasPrior ? 5 : 4) : 1),
        },
      )}
      ${kpis(totals.map(([name, amount]) => [name, M(amount, 0)]))}
      <p class="hint">
        ${L(
          `نسب الدخل (العوائد ومعدلات الدوران) محوّلة إلى سنة كاملة بضربها في 365 ÷ ${f.days} يوماً. المتوسطات = (رصيد أول الفترة + رصيد آخرها) ÷ 2، وفي أول فترة للشركة يُستخدم رصيد آخر الفترة. الذمم المدينة تشمل الضريبة، لذلك تُقارن بالمبيعات شاملة الضريبة. الربح التشغيلي لا يشمل الزكاة والإيرادات الأخرى. التقييمات إرشادية وتختلف حسب النشاط.`,
          `Income-based ratios (returns and turnover) are annualised by 365 ÷ ${f.days} days. Averages = (opening + closing) ÷ 2; in the company's first period the closing balance is used. Receivables include VAT, so they are compared with sales including VAT. Operating profit excludes zakat and other income. Assessments are indicative and vary by industry.`,
        )}
      </p>
    `,
    csv: { name: 'ratios', head: [], rows: [] },
  };
}

export function install(): void {
  REP['ratios'] = ratioReport;
  REPORT_TOP.add('ratios', (id, options) => {
    // The callback receives the id of the report being drawn and adds nothing above other reports.
    if (id !== 'ratios') return undefined;
    // Goes through the same store as the report, so the books are not read again when both get the
    // same options object.
    const { f, pf, hasPrior } = snapshots(options);
    return alertsPanel(ratioAlerts(f, pf, hasPrior));
  });
}
