/*
 * Shows the cash forecast and lets users adjust it. forecastView has the forecast calculated once
 * and gives the same object to the key figures, the chart and the weekly table, so the three
 * agree. The dialogs only collect input: their save buttons trigger actions that read the fields
 * by id and pass the values on to be stored, so an id changed in a dialog must be changed where it
 * is read, too. The same forecast also feeds an alert and a panel on the overview.
 */
import './cash-forecast.css';
import { newButton } from '../../documents/document-list.ts';
import { type Html, html, type Piece } from '../../kernel/html.ts';
import { S } from '../../kernel/state.ts';
import { counted, L, ltr } from '../../kernel/texts.ts';
import { NO_END, todayISO } from '../../ledger/dates.ts';
import { fmt, r2 } from '../../ledger/money.ts';
import { addAlerts, type DashboardAlert } from '../../reports/dashboards/alerts.ts';
import { OVERVIEW_PANELS } from '../../reports/dashboards/overview.ts';
import { D, kpis, M } from '../../shell/cells.ts';
import { chCard, comboChart, lg } from '../../shell/charts.ts';
import { closeButton, openModal } from '../../shell/dialog.ts';
import { fld, inp, type Option, sel, v, vn } from '../../shell/fields.ts';
import { finish } from '../../shell/guard.ts';
import { IC, ico } from '../../shell/icons.ts';
import { xFoot, xNav } from '../../shell/module-kit.ts';
import { ACT, idOf, VIEWS, type ViewResult } from '../../shell/registries.ts';
import { type TableColumn, tbl } from '../../shell/tables/tables.ts';
import { canRoute, mayChange } from '../../tenancy/rights.ts';
import type { CashForecastItem } from './cash-forecast.rules.ts';
import {
  type CashForecast,
  type CashForecastWeek,
  cashForecast,
  cfItem,
  cfLab,
  cfSet,
  deleteItem,
  saveAssumptions,
  saveItem,
} from './cash-forecast.ts';
import { dxCashFc } from './cash-forecast-panel.ts';

/** The cash forecast: its figures, the weeks with their sources, and the items that users add. */

const toned = (figure: Piece, isGood: boolean): Html => html`<span class="${isGood ? 'good' : 'worse'}">${figure}</span>`;

/** The week with the lowest closing balance, the earliest of several. */
const lowest = (weeks: readonly CashForecastWeek[]): CashForecastWeek | undefined =>
  weeks.reduce<CashForecastWeek | undefined>((low, week) => (low && low.close <= week.close ? low : week), undefined);

/**
 * The final balance is coloured by comparison with today's, the lowest one by comparison with the
 * minimum. Going from 10,000 to 8,000 therefore shows as worse, with a change of −2,000, even if
 * the minimum is 5,000.
 */
function figures({ W, open, min, low }: CashForecast): Html {
  const end = W.at(-1)?.close ?? open;
  // Undefined when there are no weeks, which is why its uses below guard against that.
  const least = lowest(W);
  return kpis([
    [L('النقد اليوم', 'Cash today'), M(open, 0), L('الصندوق والبنوك', 'Cash and bank')],
    [L('بعد 13 أسبوعاً', 'In 13 weeks'), toned(M(end, 0), end >= open), html`${L('التغير ', 'Change ')}${M(r2(end - open), 0)}`],
    [
      L('أدنى رصيد متوقع', 'Lowest expected balance'),
      least && (least.close < min ? toned(M(least.close, 0), false) : M(least.close, 0)),
      html`${L('أسبوع ', 'Week of ')}${D(least?.from)}`,
    ],
    [L('أسابيع تحت الحد الأدنى', 'Weeks below the minimum'), low.length, html`${L('الحد الأدنى ', 'Minimum ')}${M(min, 0)}`],
  ]);
}

/** The Monday of a week as day and month. */
const dayMonth = ({ from }: CashForecastWeek): string => `${Number(from.slice(8))}/${Number(from.slice(5, 7))}`;

/**
 * The legend takes names and colours from the series themselves, so the two can't drift apart.
 * Payments are negated here as they are in the weekly table.
 */
function chart({ W }: CashForecast): Html {
  const series = [
    { name: L('المقبوضات', 'Receipts'), color: 'var(--pos)', data: W.map(({ tin }) => tin) },
    { name: L('المدفوعات', 'Payments'), color: 'var(--neg)', data: W.map(({ tout }) => -tout) },
  ];
  const balance = { name: L('الرصيد الختامي', 'Closing balance'), color: 'var(--c3)', data: W.map(({ close }) => close) };
  return chCard(
    L('المقبوضات والمدفوعات والرصيد', 'Receipts, payments and balance'),
    [...series.map(({ name, color }) => lg(name, color)), lg(balance.name, balance.color, true)],
    comboChart(W.map(dayMonth), series, balance, { w: 1100, h: 300 }),
    'span3',
  );
}

/**
 * A row doesn't hold figures but a function that gets its figure from a week. This way one row can
 * be filled in under every week's column. The class is more than a style: cell treats 'grand'
 * differently from the rest.
 */
interface ForecastRow {
  label: string;
  cls?: 'tot' | 'grand';
  amount: (week: CashForecastWeek) => number;
}

/** A row for every source, in the order in which they first occur. */
const sourceRows = (weeks: readonly CashForecastWeek[], side: 'in' | 'out'): ForecastRow[] =>
  [...new Set(weeks.flatMap((week) => Object.keys(week[side])))].map((source) => ({
    label: `${side === 'in' ? '+' : '−'} ${cfLab(source)}`,
    // Outflows turn negative here, so 300 going out is shown as −300. A source that occurs in one
    // week has a row across all of them, and counts as 0 where it is absent.
    amount: (week) => (side === 'in' ? 1 : -1) * (week[side][source] ?? 0),
  }));

/**
 * The rows follow the path of the money, and payments are negative, so a column reads downwards as
 * a sum: an opening balance of 1,000, receipts of 500 and payments of −300 lead to 1,200.
 */
function weekTable({ W, min }: CashForecast): Html {
  const rows: ForecastRow[] = [
    { label: L('الرصيد الافتتاحي', 'Opening balance'), amount: ({ open }) => open },
    ...sourceRows(W, 'in'),
    { label: L('إجمالي المقبوضات', 'Total receipts'), cls: 'tot', amount: ({ tin }) => tin },
    ...sourceRows(W, 'out'),
    { label: L('إجمالي المدفوعات', 'Total payments'), cls: 'tot', amount: ({ tout }) => -tout },
    { label: L('الرصيد الختامي', 'Closing balance'), cls: 'grand', amount: ({ close }) => close },
  ];
  // A closing balance is shown even when it is 0, since that is a real figure, and is marked when
  // it lies below the minimum. In the other rows a zero becomes a dash, which keeps the many empty
  // weeks of a source easy to skim.
  const cell = ({ cls, amount }: ForecastRow, week: CashForecastWeek): Piece => {
    const value = amount(week);
    if (cls === 'grand') return value < min ? html`<b class="low">${M(value, 0)}</b>` : html`<b>${M(value, 0)}</b>`;
    return value ? M(value, 0) : '—';
  };
  return tbl<ForecastRow>(
    [
      { h: L('الأسبوع الذي يبدأ', 'Week starting'), f: ({ label }) => label },
      ...W.map(
        (week): TableColumn<ForecastRow> => ({
          h: html`<span class="num">${dayMonth(week)}</span>`,
          n: true,
          // The cell shows a formatted text, while value hands the table the bare number behind
          // it. Both come from the row's amount, so they can't differ.
          f: (row) => cell(row, week),
          value: ({ amount }) => amount(week),
        }),
      ),
    ],
    rows,
    { grid: true, rowCls: ({ cls }) => cls ?? '' },
  );
}

/**
 * The keys are what an item stores in rep, and the forecast repeats an item only for 'w' and 'm'.
 * A new interval would need its own step there as well as a line here.
 */
const repeats = (): Option[] => [
  ['n', L('مرة واحدة', 'Once')],
  ['w', L('أسبوعياً', 'Weekly')],
  ['m', L('شهرياً', 'Monthly')],
];

/**
 * Lists all items as stored, including those that have ended and no longer add to the forecast. A
 * click runs the same action as the button for a new item, but with the id of the row.
 */
const itemTable = (): Html =>
  tbl(
    [
      { h: L('البيان', 'Description'), f: ({ desc }) => desc },
      { h: L('التاريخ', 'Date'), f: ({ date }) => D(date) },
      { h: L('التكرار', 'Repeats'), f: ({ rep }) => repeats().find(([key]) => key === rep)?.[1] },
      { h: L('المبلغ', 'Amount'), n: true, f: ({ amt }) => toned(M(amt), amt > 0) },
    ],
    S.cfItems,
    { click: 'cfitem', emptyT: L('لا توجد بنود يدوية', 'No manual items') },
  );

/**
 * The manual items are read from the state and not from the forecast, so they appear even if they
 * fall outside its weeks.
 */
function forecastView(): ViewResult {
  const forecast = cashForecast();
  return {
    acts: html`
      <button class="btn" data-a="cfset">${ico('sliders', 16)}<span class="lbl">${L('الافتراضات', 'Assumptions')}</span></button>
    `,
    body: html`
      ${figures(forecast)}
      <div class="charts">${chart(forecast)}</div>
      <section class="panel forecast pinned">
        <header class="ph">
          <h2>${L('التوقع أسبوعاً بأسبوع', 'Week-by-week forecast')}</h2>
          <small>
            ${L(
              'من الفواتير والمسيرات الفعلية في النظام، وبنودك اليدوية',
              'From the invoices and payroll in the system, plus your own items',
            )}
          </small>
        </header>
        ${weekTable(forecast)}
      </section>
      <section class="panel">
        <header class="ph">
          <h2>${L('بنود يدوية', 'Manual items')}</h2>
          <small>
            ${L(
              'أقساط قروض، زيادة رأس مال، إيجار سنوي، شراء أصل...',
              'Loan instalments, capital, annual rent, an asset purchase...',
            )}
          </small>
          <span class="end">${newButton('cfitem', L('بند', 'Item'))}</span>
        </header>
        ${itemTable()}
      </section>
    `,
  };
}

/**
 * The second field is a percentage of what is overdue. At 80, an overdue invoice of 1,000 counts
 * as 800, with 400 in each of the two weeks after the present one; the other 200 is left out of
 * the forecast.
 */
function assumptionsDialog(): void {
  const { min, odue } = cfSet();
  openModal({
    title: L('افتراضات توقع السيولة', 'Cash forecast assumptions'),
    body: html`
      <div class="fgrid">
        ${fld(L('الحد الأدنى للنقد', 'Minimum cash'), inp('cf_min', min, { type: 'number' }))}
        ${fld(
          L('نسبة التحصيل المتوقعة من الفواتير المتأخرة %', 'Expected collection of overdue invoices %'),
          inp('cf_od', odue, { type: 'number' }),
        )}
      </div>
      <p class="hint">
        ${L(
          'المتأخرات تُوزع على الأسبوعين القادمين بهذه النسبة. الرواتب تُقدّر من آخر مسير مرحّل، والتأمينات تُدفع منتصف الشهر التالي، والضريبة في آخر موعد لإقرارها.',
          'Overdue amounts are spread over the next two weeks at this rate. Payroll comes from the last posted run, insurance is paid mid next month, VAT when its return is due.',
        )}
      </p>
    `,
    foot: xFoot('cfsetsave'),
  });
}

/**
 * Serves new and existing items alike. Without a known item the date starts at today, the other
 * fields start without a value, and there is no delete button. The save button carries the id of
 * the known item, which is how the save action learns what to change.
 */
function itemDialog(known: Readonly<CashForecastItem> | undefined): void {
  openModal({
    title: L('بند توقع نقدي', 'Cash forecast item'),
    body: html`
      <div class="fgrid">
        ${fld(L('البيان', 'Description'), inp('ci_d', known?.desc), 'wide', true)}
        ${fld(L('التاريخ', 'Date'), inp('ci_t', known?.date ?? todayISO(), { type: 'date' }))}
        ${fld(L('التكرار', 'Repeats'), sel('ci_r', repeats(), known?.rep))}
        ${fld(
          L('المبلغ (موجب مقبوض، سالب مدفوع)', 'Amount (+ in, − out)'),
          inp('ci_a', known?.amt, { type: 'number' }),
          '',
          true,
        )}
        ${fld(L('ينتهي في (اختياري)', 'Ends (optional)'), inp('ci_e', known?.end, { type: 'date', max: NO_END }))}
      </div>
    `,
    foot: html`
      <button class="btn primary" data-a="cfitemsave" data-id="${known?.id}">${ico('check')}${L('حفظ', 'Save')}</button>
      ${known && html`<button class="btn danger" data-a="cfitemdel" data-id="${known.id}">${L('حذف', 'Delete')}</button>`}
      ${closeButton()}
    `,
  });
}

/**
 * Reads the fields of the open item dialog, so it works only while that is on screen. A repeat
 * other than weekly or monthly is taken as once. The sign of the amount is kept, as it alone tells
 * money in from money out.
 */
function typedItem(): Omit<CashForecastItem, 'id'> {
  const rep = v('ci_r');
  return {
    desc: v('ci_d'),
    date: v('ci_t'),
    rep: rep === 'w' || rep === 'm' ? rep : 'n',
    amt: r2(vn('ci_a')),
    end: v('ci_e'),
  };
}

/** Warns when cash is about to fall below the minimum. */
function lowCash(): DashboardAlert | undefined {
  // Stays silent for users who can't open the forecast, since the alert leads there, and when no
  // minimum above zero is set. Written as a negated test, it also stops at a minimum that isn't a
  // number. Both checks come before the forecast is calculated, which spares that work when no
  // alert could follow.
  if (!canRoute('cashforecast') || !(cfSet().min > 0)) return undefined;
  const { W, low } = cashForecast();
  const [first] = low;
  if (!first) return undefined;
  // Counts the present week as the first, so a low week at index 2 gives 3 weeks. The search is by
  // identity: the low weeks must be the same objects as those in W, as a copy would not be found.
  const weeks = W.indexOf(first) + 1;
  // The title counts to the first low week, but the detail gives the lowest balance of the whole
  // forecast, which may come later. With a minimum of 5,000 and closings of 6,000, 4,000 and
  // 1,000, it says 2 weeks and 1,000.
  return {
    s: 'bad',
    ic: 'wave',
    t: counted(
      weeks,
      [
        'النقد المتوقع ينزل تحت الحد الأدنى خلال أسبوع',
        'النقد المتوقع ينزل تحت الحد الأدنى خلال أسبوعين',
        'النقد المتوقع ينزل تحت الحد الأدنى خلال # أسابيع',
        'النقد المتوقع ينزل تحت الحد الأدنى خلال # أسبوعاً',
      ],
      ['Cash is forecast to fall below the minimum within 1 week', 'Cash is forecast to fall below the minimum within # weeks'],
    ),
    d: L('أدنى رصيد ', 'Lowest balance ') + ltr(fmt(lowest(W)?.close, 0)),
    go: 'cashforecast',
  };
}

export function install(): void {
  // The menu entry and the alert refer to this icon by name, so the key must stay the same in all
  // three places.
  IC['wave'] =
    'M2.5 9c2.4-3 4.7-3 7.1 0s4.8 3 7.2 0c1.5-1.9 3.1-2.6 4.7-2.1M2.5 16c2.4-3 4.7-3 7.1 0s4.8 3 7.2 0c1.5-1.9 3.1-2.6 4.7-2.1';
  xNav('an', 'reports', ['cashforecast', 'توقع السيولة', 'Cash forecast', 'wave'], 'reports.view');
  VIEWS.add({ cashforecast: forecastView });
  addAlerts('cash forecast', lowCash);
  OVERVIEW_PANELS.add('cash forecast', dxCashFc);
  // Opening the dialogs takes no more than the right to see reports; the right to change anything
  // is asked for on saving and deleting.
  ACT.add('reports.view', {
    cfset: assumptionsDialog,
    // The button for a new item has no item to name, so the look-up finds none and the dialog
    // opens as a new one.
    cfitem: (element) => itemDialog(cfItem(idOf(element))),
  });
  // Everybody with the right to see reports may change the forecast, except read-only users.
  ACT.add(() => (mayChange() ? 'reports.view' : 'gl.create'), {
    cfsetsave: () => finish(() => saveAssumptions(vn('cf_min'), vn('cf_od'))),
    // The fields are read when the callback runs, so the dialog has to be open until then.
    cfitemsave: (button) => finish(() => saveItem(typedItem(), idOf(button)), L('تم الحفظ', 'Saved')),
    cfitemdel: (button) => finish(() => deleteItem(idOf(button))),
  });
}
