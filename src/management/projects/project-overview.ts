/*
 * Draws the overview tab from one ProjectMetrics object that the caller has already worked out.
 * The panels for the figures, the earned value and the contract format its values and do little
 * arithmetic of their own; the cost chart, the curve and the schedule go back to the project in
 * `m.p` for their details. Nothing is stored or changed here, so the tab is as current as the
 * metrics passed in.
 */
import { type Html, html, type Piece } from '../../kernel/html.ts';
import { L, nm } from '../../kernel/texts.ts';
import { todayISO } from '../../ledger/dates.ts';
import { sum } from '../../ledger/money.ts';
import { figs, M } from '../../shell/cells.ts';
import { chCard, donut, lg } from '../../shell/charts.ts';
import { pmPct } from '../../shell/module-kit.ts';
import { type ProjectMetrics, pmVO } from './earned-value.ts';
import { gantt } from './gantt.ts';
import { pmCostBy } from './project-costs.ts';
import { explained, pmIdx, progressText } from './project-display.ts';
import { pmCurve } from './s-curve.ts';

/** The first tab of a project: its figures, earned value, and the charts. */

/** An amount without decimals; a dash when it has no value or, for `orDash`, none was entered. */
const whole = (value: number | undefined): Piece => (value === undefined ? '—' : M(value, 0));
/**
 * Zero becomes a dash here, whereas `whole` shows a zero as an amount and keeps the dash for
 * undefined. Use this one where 0 means that nobody has filled in the field.
 */
const orDash = (value: number): Piece => (value ? M(value, 0) : '—');

/**
 * Names the origin of the progress figure. Whatever is neither `tasks` nor `manual` falls through
 * to the estimate from cost, so a new source needs its own case here.
 */
function sourceText({ physSrc }: ProjectMetrics): string {
  if (physSrc === 'tasks') return L('من أوزان المهام', 'From task weights');
  return physSrc === 'manual' ? L('إدخال يدوي', 'Entered manually') : L('مقدّرة من التكلفة', 'Estimated from cost');
}

/**
 * Each entry is a label, a value and a note. Notes that depend on a condition become false when it
 * fails, as with the variations when none are approved. The margin tests CV because a project
 * without a contract value has nothing to compare its cost with.
 */
function figures(m: ProjectMetrics): Html {
  const approved = pmVO(m.p);
  return figs([
    [
      L('قيمة العقد', 'Contract value'),
      orDash(m.CV),
      approved.length > 0 &&
        html`${L('منها أوامر تغيير ', 'incl. variations ')}${M(
          sum(approved, ({ amt }) => amt),
          0,
        )}`,
    ],
    [L('ميزانية التكلفة', 'Cost budget'), orDash(m.BAC), 'BAC'],
    [
      L('التكلفة حتى اليوم', 'Cost to date'),
      M(m.AC, 0),
      m.used !== undefined && html`${pmPct(m.used)} ${L('من الميزانية', 'of budget')}`,
    ],
    [
      L('التكلفة المتوقعة عند الإنجاز', 'Estimate at completion'),
      M(m.EAC, 0),
      html`${L('المتبقي ', 'To complete ')}${M(m.ETC, 0)}`,
    ],
    [L('الهامش المتوقع', 'Forecast margin'), m.CV ? M(m.fMargin, 0) : '—', m.CV !== 0 && pmPct(m.fmPct, 1)],
    [L('الإنجاز / المخطط', 'Progress / plan'), progressText(m), sourceText(m)],
  ]);
}

/**
 * The formulas in the notes are plain text and are not evaluated: the values come ready from the
 * metrics. If the calculation of EAC, ETC or VAC changes, its text here has to change with it.
 */
function earnedValue(m: ProjectMetrics): Html {
  const cell = (code: string, label: string, value: Piece, note: Piece): readonly [Piece, Piece, Piece] => [
    html`<b>${code}</b> · ${label}`,
    value,
    note,
  ];
  const formula = (text: string): Html => html`<span class="num">${text}</span>`;
  return html`
    <section class="panel">
      <header class="ph">
        <h2>${L('إدارة القيمة المكتسبة', 'Earned value')}</h2>
        <small>${L('حتى ', 'As of ')}<span class="num">${todayISO()}</span></small>
      </header>
      ${explained([
        cell('PV', L('القيمة المخططة', 'Planned value'), whole(m.PV), L('ما كان يجب إنجازه حتى اليوم', 'Work scheduled to date')),
        cell(
          'EV',
          L('القيمة المكتسبة', 'Earned value'),
          whole(m.EV),
          L('قيمة ما أُنجز فعلاً بالميزانية', 'Budgeted value of work done'),
        ),
        cell('AC', L('التكلفة الفعلية', 'Actual cost'), whole(m.AC), L('من القيود المرحّلة على المشروع', 'Posted to the project')),
        cell(
          'CPI',
          L('مؤشر أداء التكلفة', 'Cost performance'),
          pmIdx(m.CPI),
          L('أقل من 1 = تكلفة أعلى من المخطط', 'Below 1 = over cost'),
        ),
        cell(
          'SPI',
          L('مؤشر أداء الجدول', 'Schedule performance'),
          pmIdx(m.SPI),
          L('أقل من 1 = متأخر عن الجدول', 'Below 1 = behind schedule'),
        ),
        cell('EAC', L('التقدير عند الإنجاز', 'Estimate at completion'), whole(m.EAC), formula('BAC ÷ CPI')),
        cell('ETC', L('المتبقي للإنجاز', 'Estimate to complete'), whole(m.ETC), formula('EAC − AC')),
        cell('VAC', L('الانحراف عند الإنجاز', 'Variance at completion'), whole(m.VAC), formula('BAC − EAC')),
      ])}
    </section>
  `;
}

/**
 * The card shows the difference without its sign, so this label carries it: 500 reads as earned
 * but not billed, -500 as billed in advance. Zero takes the first label.
 */
const adj0 = ({ adj }: ProjectMetrics): string =>
  adj >= 0 ? L('إيراد مستحق غير مفوتر', 'Earned, not billed') : L('مفوتر مقدماً', 'Billed in advance');

/** What was collected, what the customer owes, and what is left to bill. */
function contractCard(m: ProjectMetrics): Html {
  const title = L('العقد: المحصّل والمستحق والمتبقي', 'Contract: collected, due and left to bill');
  if (!m.CV)
    return chCard(
      title,
      '',
      html`<p class="hint">${L('حدد قيمة العقد لمتابعة الفوترة', 'Set the contract value to track billing')}</p>`,
    );
  // `gross` and `coll` include VAT and `net` does not, so they can't be subtracted from each other
  // directly.
  const { net, gross, coll, ret } = m.bill;
  // Brings the receipts down to an amount without VAT by the share of the gross that was paid.
  // With net 1,000, gross 1,150 and 575 received, that is 575 / 1,150 × 1,000 = 500. The `|| 1`
  // avoids dividing by zero when nothing was billed.
  const collected = (coll / (gross || 1)) * net;
  // With that example and a contract of 2,000, the parts are 500 collected, 500 unpaid and 1,000
  // not billed. Billing beyond the contract value would make the last part negative, so it stops
  // at 0.
  const parts = [
    [L('محصّل', 'Collected'), collected, 'var(--pos)'],
    [L('مفوتر غير محصّل', 'Billed, unpaid'), net - collected, 'var(--c4)'],
    [L('لم يُفوتر', 'Not billed'), Math.max(0, m.CV - net), 'var(--faint)'],
  ] as const;
  // The bar skips parts that are not above zero, since they have no width to draw, while the list
  // below it names all three. The rounded amounts serve as flex weights, so the widths follow the
  // proportions without any percentages.
  return chCard(
    title,
    '',
    html`
      <div class="ages part">
        <div class="age" role="img" aria-label="${L('قيمة العقد', 'Contract value')}">
          ${parts.map(
            ([name, value, colour]) => value > 0 && html`<i style="--k:${colour};flex:${Math.round(value)}" title="${name}"></i>`,
          )}
        </div>
        <dl>
          ${parts.map(
            ([name, value, colour]) => html`
              <div>
                <dt>${lg(name, colour)}</dt>
                <dd>${M(value, 0)}</dd>
              </div>
            `,
          )}
        </dl>
      </div>
      <dl class="recon">
        <div>
          <dt>${L('المحتجزات', 'Retention')}</dt>
          <dd>${M(ret, 0)}</dd>
        </div>
        <div>
          <dt>${adj0(m)}</dt>
          <dd>${M(Math.abs(m.adj), 0)}</dd>
        </div>
      </dl>
    `,
  );
}

/**
 * The donut takes the first seven rows and relies on pmCostBy returning the largest cost first.
 * Accounts beyond the seventh are not drawn.
 */
export const projectOverview = (m: ProjectMetrics): Html => html`
  ${figures(m)}
  ${earnedValue(m)}
  ${pmCurve(m.p, m)}
  <div class="cols">
    ${chCard(
      L('توزيع التكلفة حسب الحساب', 'Cost by account'),
      '',
      donut(
        pmCostBy(m.p)
          .slice(0, 7)
          .map(({ a, act }) => ({ k: nm(a), v: act })),
        L('التكلفة', 'Cost'),
      ),
    )}
    ${contractCard(m)}
  </div>
  ${chCard(L('الجدول الزمني', 'Schedule'), '', gantt(m.p, true))}
`;
