/*
 * Puts together the budget screen: choices of year and cost centre, and two tabs that show either
 * the comparison or the grid. The choices are kept in UI.f and the tab in UI.tab, and the view is
 * drawn anew from them. install connects the view, its fields and its buttons with the functions
 * of the grid and the comparison.
 */
import { type Html, html } from '../../kernel/html.ts';
import { UI } from '../../kernel/state.ts';
import { L, nm } from '../../kernel/texts.ts';
import { fyStartFor, todayISO } from '../../ledger/dates.ts';
import { fld, type Option, sel } from '../../shell/fields.ts';
import { refresh } from '../../shell/frame.ts';
import { finish } from '../../shell/guard.ts';
import { ACT, ON, VIEWS, type ViewResult } from '../../shell/registries.ts';
import { tabs } from '../../shell/tables/filters.ts';
import { choose } from '../../shell/unsaved.ts';
import { activeCentres } from '../cost-centres/cost-centres.ts';
import { bgCc, bgFy, yearLabel, yearsOn } from './budget-choice.ts';
import { budgetComparison, exportComparison } from './budget-comparison.ts';
import { askRate, budgetGrid, exportBudget, fillGrid, monthTyped, typedBudget, yearTyped } from './budget-grid.ts';
import { bgOf, saveBudget } from './budgets.ts';

/** Budgets of a fiscal year, for the company and its cost centres: set in a grid, then compared with what was posted. */

function choices(): Html {
  // The three years offered lie around today's fiscal year, not around the chosen one, so the list
  // doesn't shift with the choice.
  const present = fyStartFor(todayISO());
  const years = [-1, 0, 1].map((n): Option => [yearsOn(present, n), yearLabel(yearsOn(present, n))]);
  const centres = activeCentres().map((centre): Option => [centre.id, nm(centre)]);
  const whole = L('الشركة كلها', 'Whole company');
  return html`
    <div class="toolbar">
      ${fld(L('السنة المالية', 'Fiscal year'), sel('bgfy', years, bgFy(), { on: 'bgfy' }))}
      ${centres.length > 0 && fld(L('مركز التكلفة', 'Cost centre'), sel('bgcc', centres, bgCc(), { on: 'bgcc', ph: whole }))}
    </div>
  `;
}

function budgetView(): ViewResult {
  // Until a tab is set, a stored budget opens the comparison and a missing one opens the grid.
  const preset = bgOf(bgFy(), bgCc()) ? 'cmp' : 'edit';
  const options = [
    ['cmp', L('الفعلي مقابل الموازنة', 'Actual vs budget')],
    ['edit', L('إعداد الموازنة', 'Set the budget')],
  ] as const;
  return {
    body: html`
      ${choices()}
      ${tabs('bgt', options, preset)}
      ${(UI.tab['bgt'] ?? preset) === 'edit' ? budgetGrid() : budgetComparison()}
    `,
  };
}

function show(key: 'bgfy' | 'bgcc' | 'bgto', value: string): void {
  UI.f[key] = value;
  // The value of bgto was picked under the previous year, so it goes with it. A change of centre
  // keeps it.
  if (key === 'bgfy') delete UI.f['bgto'];
  if (key === 'bgcc') UI.tab['bgt'] = 'cmp';
  refresh();
}

/**
 * saveBudget refuses a grid without figures by throwing, so the tab then stays on the grid with
 * what was typed.
 */
function saveTyped(): void {
  saveBudget(bgFy(), bgCc(), typedBudget());
  UI.tab['bgt'] = 'cmp';
}

export function install(): void {
  VIEWS.add({ budget: budgetView });
  ON.add({
    // Year and centre pass through choose with their present value, because the grid is drawn from
    // stored figures and switching would cost the typed ones. bgto changes no grid and goes
    // straight to show.
    bgfy: (field) => choose(field, bgFy(), (year) => show('bgfy', year)),
    bgcc: (field) => choose(field, bgCc(), (centre) => show('bgcc', centre)),
    bgto: (field) => show('bgto', field.value),
    bgann: yearTyped,
    bgcell: monthTyped,
  });
  ACT.add('gl.create', {
    bgsave: () => finish(saveTyped, L('تم حفظ الموازنة', 'Budget saved')),
    bgfill: askRate,
    bgfillgo: fillGrid,
  });
  // The two exports change no data and are registered with null in place of a right.
  ACT.add(null, { bgcsv: exportBudget, bgcmpcsv: exportComparison });
}
