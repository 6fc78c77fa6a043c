/*
 * Shows revenue, costs and budgets by cost centre for a chosen period, opens a dialog on one
 * centre's movements, and offers another that prepares the allocation of shared costs. The list
 * takes its figures from `ccActuals` and rolls them up the tree, while the centre dialog goes
 * through the ledger lines itself. The list and both dialogs start from the period chosen under
 * `cc`. The allocation dialog keeps no state of its own: its fields are read back by their ids
 * when the draft is requested.
 */
import { type Html, html, type Piece } from '../../kernel/html.ts';
import { L, nm } from '../../kernel/texts.ts';
import { eachLine, lineCC } from '../../ledger/balances/balances.ts';
import { ccActuals, NO_CENTRE } from '../../ledger/balances/centre-actuals.ts';
import { monLabel, monthsBetween, ymOf } from '../../ledger/dates.ts';
import { acc, accLabel } from '../../ledger/lookups.ts';
import { fmt, r2, sum } from '../../ledger/money.ts';
import { periodFields } from '../../reports/catalogue.ts';
import { chosenPeriod, type Period } from '../../reports/periods.ts';
import { kpis, M, pill } from '../../shell/cells.ts';
import { barChart, chCard, donut, lg } from '../../shell/charts.ts';
import { askPlace, closeButton, openModal } from '../../shell/dialog.ts';
import { chk, fld, inCell, inp, type Option, sel, ticked, v, vn } from '../../shell/fields.ts';
import { finish } from '../../shell/guard.ts';
import { firstRecord, newButton } from '../../shell/master-data/master.ts';
import { pmbar, pmPct } from '../../shell/module-kit.ts';
import { codeAndName } from '../../shell/options.ts';
import { ACT, idOf, VIEWS, type ViewResult } from '../../shell/registries.ts';
import { tbl } from '../../shell/tables/tables.ts';
import { barButton } from '../bar-button.ts';
import { type Allocation, type AllocationBasis, allocateCosts } from './cost-allocation.ts';
import { CCK, centreOptions } from './cost-centre-editor.ts';
import { activeCentres, type CentreRow, ccList, ccRoll, ccTree, centresWithin, costCentre } from './cost-centres.ts';

/** Revenue and costs of a period by cost centre, and the allocation of shared costs. */

interface Row extends CentreRow {
  id: string;
  rev: number;
  cost: number;
  net: number;
  /**
   * A yearly figure whatever the length of the period, so it is compared with `pace` and not with
   * `cost`.
   */
  bud: number;
  /** What the costs come to in a year at the same pace. */
  pace: number;
}

/**
 * Shows zero as a dash, so that only real amounts stand out in the column.
 */
const orDash = (value: number, decimals?: number): Piece => (value ? M(value, decimals) : '—');

/**
 * The check against false matters: a centre whose `active` was never set counts as active and gets
 * no mark.
 */
const nameCell = ({ centre, depth }: Row): Html => html`
  ${depth > 0 && html`<span class="muted">└ </span>`}<span class="num code">${centre.code}</span> <b>${nm(centre)}</b>
  ${centre.active === false && html` ${pill('cancelled')}`}
`;

/**
 * Compares the yearly pace with the yearly budget: a pace of 150,000 against a budget of 120,000
 * shows 125% and is marked as worse. Exactly 100% is not yet over.
 */
function paceCell({ pace, bud }: Row): Html {
  // Without a budget there is nothing to divide by, so the pace is shown alone and muted.
  if (!bud) return html`<span class="muted">${M(pace, 0)}</span>`;
  const isOver = pace > bud;
  return html`
    ${pmbar(pace / bud, undefined, isOver)}
    <span class="s${isOver && ' worse'}">${M(pace, 0)} · <span class="num">${fmt((pace / bud) * 100, 0)}%</span></span>
  `;
}

/**
 * The last row holds what no centre received and is not a total of the rows above. Adding those up
 * would count costs twice, since a parent's figures already include its children.
 */
const centreTable = (rows: readonly Row[], unassigned: { rev: number; cost: number }): Html => html`
  <section class="panel">
    <header class="ph">
      <h2>${L('ربحية وتكاليف المراكز', 'Centre profit and costs')}</h2>
      <small>${L('الأرقام تشمل الفروع التابعة', 'Figures include child centres')}</small>
    </header>
    ${tbl(
      [
        { h: L('مركز التكلفة', 'Cost centre'), f: nameCell, value: ({ centre }) => codeAndName(centre) },
        { h: L('النوع', 'Type'), minor: 1, f: ({ centre }) => L(...(CCK[centre.kind] ?? ['', ''])) },
        { h: L('الإيرادات', 'Revenue'), n: true, f: ({ rev }) => orDash(rev) },
        { h: L('التكاليف', 'Costs'), n: true, f: ({ cost }) => M(cost) },
        { h: L('الصافي', 'Net'), n: true, f: ({ rev, net }) => (rev ? M(net) : '—') },
        { h: L('الموازنة السنوية', 'Annual budget'), n: true, minor: 2, f: ({ bud }) => orDash(bud, 0) },
        { h: L('المعدل السنوي المتوقع', 'Annualised run-rate'), n: true, f: paceCell, value: ({ pace }) => pace },
      ],
      rows,
      {
        click: 'ccview',
        indent: ({ depth }) => depth,
        ...(rows.length > 0 && {
          foot: [L('غير موزع على مركز', 'Not assigned to a centre'), '', orDash(unassigned.rev), M(unassigned.cost), '', '', ''],
        }),
        emptyT: L('لا توجد مراكز تكلفة', 'No cost centres yet'),
        empty: html`
          <p>
            ${L(
              'أنشئ مراكز مثل الإدارة العامة، والمبيعات، والفروع، ثم اختر المركز في سطور الفواتير والقيود، أو اربط المشروع والموظف بمركزه فتُحمَّل تكاليفهما عليه تلقائياً.',
              'Create centres such as head office, sales or branches, then pick a centre on invoice and journal lines, or link a project or employee to its centre so their costs follow automatically.',
            )}
          </p>
          ${firstRecord('cc')}
        `,
      },
    )}
  </section>
`;

function charts(rows: readonly Row[], unassigned: number): Html {
  // The top-level centres already contain everything below them, so charting deeper rows as well
  // would count the same amounts again.
  const top = rows.filter(({ depth }) => depth === 0);
  const [revenue, costs] = [L('الإيرادات', 'Revenue'), L('التكاليف', 'Costs')];
  const slices = top.map(({ centre, cost }) => ({ k: nm(centre), v: cost }));
  // A slice cannot stand for a negative or zero amount, so the unassigned part appears only when
  // it is positive.
  const rest = unassigned > 0 ? [{ k: L('غير موزع', 'Unassigned'), v: unassigned, c: 'var(--faint)' }] : [];
  return html`
    <div class="charts">
      ${chCard(L('التكاليف حسب المركز', 'Costs by centre'), '', donut([...slices, ...rest]))}
      ${chCard(
        L('الإيرادات والتكاليف للمراكز الرئيسية', 'Revenue and costs, top-level centres'),
        [lg(revenue, 'var(--rev)'), lg(costs, 'var(--exp)')],
        barChart(
          top.map(({ centre }) => centre.code),
          [
            { name: revenue, color: 'var(--rev)', data: top.map(({ rev }) => rev) },
            { name: costs, color: 'var(--exp)', data: top.map(({ cost }) => cost) },
          ],
        ),
      )}
    </div>
  `;
}

/**
 * Rolled-up figures fill the table and the charts, whereas the totals at the top come from the
 * figures before the roll-up. Mixing the two would count child centres more than once.
 */
function costCentresView(): ViewResult {
  const period = chosenPeriod('cc');
  const actuals = ccActuals(period);
  const totalsOf = ccRoll(actuals);
  // At least one month, so that the pace below never divides by zero when the period yields no
  // months.
  const months = Math.max(1, monthsBetween(period.from, period.to).length);
  const rows = ccTree().map(({ centre, depth }): Row => {
    const { rev, cost, bud } = totalsOf(centre.id);
    // Costs of 30,000 over three months give 10,000 a month and a pace of 120,000 a year.
    const pace = r2((cost / months) * 12);
    // The net is rounded from the exact difference, so it can differ by a cent from the two
    // rounded figures beside it.
    return { id: centre.id, centre, depth, rev: r2(rev), cost: r2(cost), net: r2(rev - cost), bud, pace };
  });
  // There is no entry under this key when every line found a centre, hence the zeros.
  const unassigned = actuals.get(NO_CENTRE) ?? { rev: 0, cost: 0 };
  // Includes the unassigned entry, so the sums cover all revenue and costs of the period. With
  // costs of 200,000, of which 50,000 are unassigned, the share assigned to centres is 75%;
  // without any costs it is shown as 0%.
  const all = [...actuals.values()];
  const [revenue, costs] = [sum(all, ({ rev }) => rev), sum(all, ({ cost }) => cost)];
  return {
    acts: html`
      ${rows.length > 0 && barButton('ccalloc', 'swap', L('توزيع التكاليف المشتركة', 'Allocate shared costs'))}
      ${newButton('cc', L('مركز تكلفة', 'Cost centre'))}
    `,
    body: html`
      <div class="toolbar">${periodFields(period, 'cc', 'hday:cc')}</div>
      ${kpis([
        [L('مراكز التكلفة', 'Cost centres'), html`<span class="num">${activeCentres().length}</span>`],
        [
          L('التكاليف الموزعة على المراكز', 'Costs assigned to centres'),
          pmPct(costs ? 1 - unassigned.cost / costs : 0),
          html`${L('غير موزع ', 'Unassigned ')}${M(unassigned.cost, 0)}`,
        ],
        [L('إجمالي التكاليف', 'Total costs'), M(costs, 0)],
        [L('إجمالي الإيرادات', 'Total revenue'), M(revenue, 0)],
      ])}
      ${centreTable(rows, unassigned)}
      ${rows.length > 0 && charts(rows, unassigned.cost)}
    `,
  };
}

/* One centre */

/** What was posted to a centre and those below it, by account and by month. */
function movementsOf(id: string, period: Period): { accounts: { code: string; amount: number }[]; months: Map<string, number> } {
  // The centre of a line is the one that `lineCC` works out, whereas an allocation goes by the
  // line's own `cc`. The expenses listed here can therefore differ from those that can be
  // allocated.
  const [within, centreOf] = [centresWithin(id), lineCC()];
  const [accounts, months] = [new Map<string, number>(), new Map<string, number>()];
  eachLine((line, entry) => {
    const type = acc(line.acc)?.type;
    if ((type !== 'revenue' && type !== 'expense') || !within.has(centreOf(line))) return;
    // Revenue grows by credits and expenses by debits, so both come out positive in the normal
    // case, and a reversal or refund lowers its account.
    const amount = type === 'revenue' ? line.cr - line.dr : line.dr - line.cr;
    accounts.set(line.acc, (accounts.get(line.acc) ?? 0) + amount);
    // Only expenses are kept by month, because the chart in the dialog shows costs alone.
    if (type === 'expense') months.set(ymOf(entry.date), (months.get(ymOf(entry.date)) ?? 0) + amount);
  }, period);
  // Turns the type into 0 for revenue and 1 for expenses, so the sort puts revenue accounts first
  // and, within each type, the largest amount on top.
  const isExpense = (code: string): number => Number(acc(code)?.type === 'expense');
  const rows = [...accounts].map(([code, amount]) => ({ code, amount: r2(amount) }));
  // The months are returned unrounded; the chart rounds each one when it is drawn.
  return { accounts: rows.sort((a, b) => isExpense(a.code) - isExpense(b.code) || b.amount - a.amount), months };
}

/**
 * Does nothing for an id without a centre. The figures include the centres below this one, as in
 * the list from which it is opened.
 */
function centreDialog(id: string): void {
  const centre = costCentre(id);
  if (!centre) return;
  const period = chosenPeriod('cc');
  const { accounts, months } = movementsOf(id, period);
  // The chart is limited to the last twelve months, while the table of accounts covers the whole
  // period. For eighteen months, the first six appear only in the table.
  const shown = monthsBetween(period.from, period.to).slice(-12);
  const costs = L('التكاليف', 'Costs');
  openModal({
    title: codeAndName(centre),
    cls: 'mid',
    body: html`
      ${chCard(
        L('التكاليف الشهرية', 'Monthly costs'),
        '',
        barChart(
          shown.map((month) => monLabel(month)),
          [{ name: costs, color: 'var(--exp)', data: shown.map((month) => r2(months.get(month) ?? 0)) }],
        ),
      )}
      ${tbl(
        [
          { h: L('الحساب', 'Account'), f: ({ code }) => accLabel(code) },
          {
            h: L('النوع', 'Type'),
            f: ({ code }) => (acc(code)?.type === 'revenue' ? L('الإيرادات', 'Revenue') : L('المصروفات', 'Expenses')),
          },
          { h: L('المبلغ', 'Amount'), n: true, f: ({ amount }) => M(amount) },
        ],
        accounts,
        { emptyT: L('لا توجد حركة في الفترة', 'No activity in the period') },
      )}
    `,
    foot: html`
      <button class="btn" data-a="medit" data-k="cc" data-id="${id}">${L('تعديل', 'Edit')}</button>
      ${closeButton(L('إغلاق', 'Close'))}
    `,
  });
}

/* The allocation */

const receivers = () => activeCentres().filter(({ kind }) => kind !== 'service');

/**
 * The ids given to the fields here, including the centre's id in `cca_on_` and `cca_pc_`, are the
 * ones `typedAllocation` reads, so both have to change together. The values in `bases` must
 * likewise stay those of `AllocationBasis`, since the chosen one is cast to that type unchecked.
 */
function allocationDialog(): void {
  const bases: readonly Option[] = [
    ['manual', L('نسب يدوية', 'Manual percentages')],
    ['rev', L('حسب الإيرادات', 'By revenue')],
    ['cost', L('حسب التكاليف المباشرة', 'By direct costs')],
    ['emp', L('حسب عدد الموظفين', 'By headcount')],
    ['eq', L('بالتساوي', 'Equally')],
  ];
  const { from, to } = chosenPeriod('cc');
  // Suggests the first shared-services centre in the list; if there is none, the field starts
  // empty and `allocateCosts` refuses until one is chosen.
  const source = ccList().find(({ kind }) => kind === 'service')?.id;
  // A centre with others below it starts unticked, so by default the costs go to the lowest level.
  // It can still be ticked by hand.
  const isParent = (id: string): boolean => ccList().some(({ parent }) => parent === id);
  const share = L('النسبة %', 'Share %');
  openModal({
    title: L('توزيع التكاليف المشتركة', 'Allocate shared costs'),
    cls: 'mid',
    body: html`
      <p class="hint">
        ${L(
          'ينقل مصروفات مركز خدمات مشتركة (مثل الإدارة العامة) إلى المراكز المستفيدة بنسب، في مسودة قيد تراجعها قبل الترحيل. الحسابات تبقى كما هي؛ يتغير المركز فقط.',
          'Moves the expenses of a shared-services centre (such as head office) to the centres that use it, by percentage, as a draft entry you review before posting. Accounts stay the same; only the centre changes.',
        )}
      </p>
      <div class="fgrid">
        ${fld(L('المركز المصدر', 'Source centre'), sel('cca_src', centreOptions(), source, { ph: '—' }), '', true)}
        ${fld(L('من', 'From'), inp('cca_from', from, { type: 'date' }))}
        ${fld(L('إلى', 'To'), inp('cca_to', to, { type: 'date' }))}
        ${fld(L('أساس التوزيع', 'Allocation basis'), sel('cca_basis', bases, 'manual'))}
      </div>
      ${tbl(
        [
          {
            h: L('المركز المستفيد', 'Receiving centre'),
            f: (centre) => chk(`cca_on_${centre.id}`, !isParent(centre.id), codeAndName(centre)),
          },
          {
            h: share,
            n: true,
            f: ({ id }) =>
              inCell(
                () => share,
                () => inp(`cca_pc_${id}`, '', { type: 'number', max: 100 }),
              ),
          },
        ],
        receivers(),
      )}
      ${askPlace}
    `,
    foot: html`
      <button class="btn primary" data-a="ccallocgo">${L('إعداد مسودة القيد', 'Prepare draft entry')}</button>
      ${closeButton()}
    `,
  });
}

/**
 * Reads the open dialog, so it works only while its fields are on the page. The list of receivers
 * is built again in the same way as for the table, and centres that are not ticked drop out. The
 * percentages are passed on for any basis, but only the manual one uses them.
 */
const typedAllocation = (): Allocation => ({
  source: v('cca_src'),
  from: v('cca_from'),
  to: v('cca_to'),
  basis: v('cca_basis') as AllocationBasis,
  receivers: receivers()
    .filter(({ id }) => ticked(`cca_on_${id}`))
    .map(({ id }) => ({ id, share: vn(`cca_pc_${id}`) })),
});

export function install(): void {
  VIEWS.add({ costcentres: costCentresView });
  // The name matches the `click` of the centre table, whose rows carry the centre's id for this
  // purpose.
  ACT.add(null, { ccview: (row) => centreDialog(idOf(row)) });
  // Opening the allocation dialog and preparing the draft sit under the same key, so the two are
  // available together.
  ACT.add('gl.create', {
    ccalloc: allocationDialog,
    // The fields are read inside the callback, so a refusal by `allocateCosts` arises within
    // `finish`, and the message about the created draft belongs to the successful case.
    ccallocgo: () =>
      finish(
        () => allocateCosts(typedAllocation()),
        L('أُنشئت مسودة قيد التوزيع في القيود اليومية', 'Allocation draft created in Journal entries'),
      ),
  });
}
