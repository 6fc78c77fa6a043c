/*
 * Shows a project's cost by account against its budget, and edits that budget in a dialog. The
 * dialog's rows live in the page, not in a variable: the running total and the save both read them
 * back through the table id "pmblt". Typing an amount or removing a row refreshes the total, and
 * saving hands the rows with an account to saveProjectBudget.
 */
import { type Html, html, type Piece } from '../../kernel/html.ts';
import { morph } from '../../kernel/morph.ts';
import { L, nm } from '../../kernel/texts.ts';
import { r2, sum } from '../../ledger/money.ts';
import { M } from '../../shell/cells.ts';
import { lazySel } from '../../shell/choices.ts';
import { openModal } from '../../shell/dialog.ts';
import { figure, inp } from '../../shell/fields.ts';
import { finish } from '../../shell/guard.ts';
import { filledRows, pmbar, pmPct, type RowField, readRows, rowTable, xFoot } from '../../shell/module-kit.ts';
import { ACT, ON } from '../../shell/registries.ts';
import { tbl } from '../../shell/tables/tables.ts';
import { type ProjectMetrics, pmBudgetLines } from './earned-value.ts';
import { type ProjectCostRow, pmCostBy } from './project-costs.ts';
import { openId, openProject } from './project-display.ts';
import type { ProjectBudgetLine } from './projects.rules.ts';
import { saveProjectBudget } from './projects.ts';

/** The cost budget of a project by account, beside what was spent. */

export function budgetTab(m: ProjectMetrics): Html {
  const rows = pmCostBy(m.p, true);
  const [budget, actual] = [sum(rows, ({ bud }) => bud), sum(rows, ({ act }) => act)];
  // A line without a budget gets no bar, since there is nothing to divide by. The last argument of
  // pmbar tells it that spending has passed the budget.
  const used = ({ act, bud }: ProjectCostRow): Piece =>
    bud !== 0 && html`<div class="bk">${pmbar(act / bud, m.phys, act > bud)}${pmPct(act / bud)}</div>`;
  // Applies the progress of the whole project to each account: 300 spent at a progress of 0.4
  // forecasts 750, marked as worse if the budget is 700. Missing or zero progress gives a dash
  // rather than a division by zero. An unbudgeted account gets its forecast without a mark.
  const forecast = ({ act, bud }: ProjectCostRow): Piece => {
    if (!m.phys) return '—';
    const value = act / m.phys;
    return bud && value > bud ? html`<span class="worse">${M(value, 0)}</span>` : M(value, 0);
  };
  return html`
    <section class="panel">
      <header class="ph">
        <h2>${L('الميزانية مقابل الفعلي حسب الحساب', 'Budget vs actual by account')}</h2>
        <small>${L('المتوقع لكل بند = الفعلي ÷ نسبة الإنجاز', 'Forecast per line = actual ÷ progress')}</small>
        <button class="link" data-a="pmbl">${L('تعديل الميزانية', 'Edit budget')}</button>
      </header>
      ${tbl(
        [
          {
            h: L('الحساب', 'Account'),
            f: ({ a }) => html`<span class="num code">${a.code}</span> ${nm(a)}`,
            value: ({ a }) => `${a.code} ${nm(a)}`,
          },
          { h: L('الميزانية', 'Budget'), n: true, f: ({ bud }) => (bud ? M(bud) : '—') },
          { h: L('الفعلي', 'Actual'), n: true, f: ({ act }) => M(act) },
          { h: L('المتبقي', 'Remaining'), n: true, f: ({ bud, act }) => (bud ? M(r2(bud - act)) : '—') },
          { h: L('المستهلك', 'Used'), f: used },
          { h: L('المتوقع عند الإنجاز', 'Forecast'), n: true, f: forecast },
        ],
        rows,
        {
          foot: [L('الإجمالي', 'Total'), M(budget), M(actual), M(r2(budget - actual)), '', ''],
          emptyT: L('لا توجد ميزانية أو تكاليف بعد', 'No budget or costs yet'),
        },
      )}
      ${
        m.BAC !== 0 &&
        !pmBudgetLines(m.p).length &&
        html`
          <p class="hint">
            ${L(
              'الميزانية الحالية رقم إجمالي واحد. وزّعها على الحسابات لترى أين يتجاوز الصرف.',
              'The budget is a single total. Split it by account to see where spending runs over.',
            )}
          </p>
        `
      }
    </section>
  `;
}

/**
 * A function rather than a constant, so the labels are looked up when the dialog opens and not
 * when the module loads.
 */
const FIELDS = (): RowField<ProjectBudgetLine>[] => [
  { key: 'acc', h: L('الحساب', 'Account'), control: ({ acc }) => lazySel({}, 'expenseAccounts', acc, '—') },
  {
    key: 'amt',
    h: L('المبلغ', 'Amount'),
    n: true,
    w: '30%',
    control: ({ amt }) => inp('', amt ?? '', { type: 'number', on: 'pmbsum' }),
  },
];

/**
 * Inputs deliver what was typed, so figure turns the amount into a number. Without an argument all
 * rows of the open table are read, as the running total needs; saving passes a filtered list
 * instead.
 */
const typedLines = (rows = readRows<ProjectBudgetLine>('pmblt')): ProjectBudgetLine[] =>
  rows.map(({ acc, amt }) => ({ acc, amt: figure(amt) }));

const total = (lines: readonly Partial<ProjectBudgetLine>[]): Html => M(sum(lines, ({ amt }) => amt));

function showTotal(): void {
  const place = document.getElementById('pmbl_total');
  // The place is missing while the dialog is closed, which also happens when a row is removed from
  // some other table.
  if (place) morph(place, total(typedLines()));
}

function budgetEditor(): void {
  const project = openProject();
  if (!project) return;
  const lines = pmBudgetLines(project);
  // Suggests up to six accounts that already carry costs, with the amounts left empty for the
  // user.
  const spent = pmCostBy(project)
    .slice(0, 6)
    .map(({ id }) => ({ acc: id }));
  // The first list with content wins: the saved lines, else the suggested accounts, else one blank
  // row to type in. The last list is never empty, so the fallback after find only satisfies the
  // type.
  const rows: Partial<ProjectBudgetLine>[] = [lines, spent, [{}]].find((list) => list.length) ?? [];
  openModal({
    title: L('ميزانية تكلفة المشروع', 'Project cost budget'),
    cls: 'mid',
    body: html`
      ${rowTable('pmblt', FIELDS(), rows, {}, L('سطر', 'Line'))}
      <dl class="recon">
        <div class="end">
          <dt>${L('الإجمالي', 'Total')}</dt>
          <dd id="pmbl_total">${total(rows)}</dd>
        </div>
      </dl>
      <p class="hint">
        ${L('أوامر التغيير المعتمدة تُضاف لاحقاً بأثرها على التكلفة.', 'Approved variations add their cost impact on top.')}
      </p>
    `,
    foot: xFoot('pmblsave'),
  });
}

export function install(): void {
  ON.add({ pmbsum: showTotal });
  // Removal of rows is shared by other tables, so the existing action is extended, not replaced.
  // It must run first: a total taken before it would still include the removed row.
  ACT.wrap('rowrm', 'project budget', (earlier) => (button) => {
    earlier(button);
    showTotal();
  });
  ACT.add('gl.create', {
    pmbl: budgetEditor,
    // The project id is read when the user saves, not when the dialog opens. Rows without an
    // account are left out before the amounts are converted.
    pmblsave: () =>
      finish(
        () => saveProjectBudget(openId(), typedLines(filledRows<ProjectBudgetLine>('pmblt', ['acc']))),
        L('تم حفظ الميزانية', 'Budget saved'),
      ),
  });
}
