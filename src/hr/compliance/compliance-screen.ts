/*
 * Builds the compliance screen: three key figures above a row of tabs. Each drawing takes the date
 * once and derives the active employees, their findings, the obligations and the Saudi share from
 * it, then hands the same results to tiles and tabs so that they cannot disagree. The chosen tab
 * is kept in UI.tab under gv; the tiles and the tab bar both switch by that key. install()
 * registers the view together with the handlers of the deadline and insurance tabs.
 */
import { type Html, html, type Piece } from '../../kernel/html.ts';
import { UI } from '../../kernel/state.ts';
import { L, ltr } from '../../kernel/texts.ts';
import { CC } from '../../ledger/countries.ts';
import { todayISO } from '../../ledger/dates.ts';
import type { Employee } from '../../ledger/records.ts';
import { pill } from '../../shell/cells.ts';
import { pmPct } from '../../shell/module-kit.ts';
import { VIEWS } from '../../shell/registries.ts';
import { tabs } from '../../shell/tables/filters.ts';
import { activeEmps } from '../module-kit.ts';
import { deadlinesTab, install as installDeadlines } from './compliance-deadlines.ts';
import {
  blocking,
  type CheckedEmployee,
  dataTab,
  type Saudization,
  saudization,
  saudizationTab,
} from './compliance-employees.ts';
import { install as installInsurance, insuranceTab, insurer } from './compliance-insurance.ts';
import { GV, gvIssues } from './government-checks.ts';
import { type ComplianceObligation, GS, gvObligations } from './obligations.ts';

/** The compliance centre: government deadlines, employee data, Saudization and social insurance. */

/** A key figure that opens a tab. */
const tile = (name: string, figure: Piece, more: Piece, tab = ''): Html => html`
  <div class="kpi"${tab && html` data-a="tab" data-k="gv" data-v="${tab}" role="button" tabindex="0"`}>
    ${name}
    <b>${figure}</b>
    ${more}
  </div>
`;

/**
 * The days left are negative once a date has passed, so overdue items are part of the 30-day
 * figure. Open items with -5, 10 and 45 days left show 2 due, 1 of them overdue.
 */
function deadlinesTile(obligations: readonly ComplianceObligation[]): Html {
  const open = obligations.filter(({ done, left }) => !done && left <= 30);
  const overdue = open.filter(({ left }) => left < 0).length;
  return tile(
    L('مستحق خلال 30 يوماً', 'Due in 30 days'),
    open.length,
    overdue ? pill('overdue', `${L('متأخر', 'Overdue')} ${overdue}`) : L('لا شيء متأخر', 'Nothing overdue'),
    'cal',
  );
}

const of = (part: number, whole: number): Html => html`${part} <small>/ ${whole}</small>`;

function dataTile(checked: readonly CheckedEmployee[]): Html {
  // Employees with only warnings are not counted here, though the badge inside the data tab
  // includes them, so the two numbers may differ.
  const blocked = checked.filter(blocking).length;
  const fields = L('الهوية، الآيبان، الإقامة، العقد', 'ID, IBAN, residence, contract');
  return tile(
    L('موظفون ببيانات تمنع الرفع', 'Employees with blocking data'),
    of(blocked, checked.length),
    blocked ? pill('overdue', fields) : fields,
    'data',
  );
}

function nationalsTile(employees: readonly Employee[], { ratio }: Saudization): Html {
  // Outside Saudi Arabia the tile counts employees whose nationality is the company's country. It
  // passes no tab, which leaves it without a click action, because the Saudization tab does not
  // exist there.
  if (!GV.ksa()) {
    const nationals = employees.filter(({ nat }) => nat === CC()).length;
    return tile(L('الموظفون المواطنون', 'National employees'), of(nationals, employees.length), insurer());
  }
  const { target } = GS();
  const share = ltr(`${target}%`);
  // The empty target is ruled out first, which also narrows it to a number for the comparison. The
  // unrounded ratio is compared: 29.96 is displayed as 30.0% and still falls below a target of 30,
  // while exactly 30 reaches it.
  const state =
    target === ''
      ? L('حدد النسبة المطلوبة', 'Set your required ratio')
      : ratio >= target
        ? L(`أعلى من المستهدف ${share}`, `Above target ${share}`)
        : pill('overdue', L(`أقل من المستهدف ${share}`, `Below target ${share}`));
  return tile(L('السعودة التقديرية', 'Estimated Saudization'), pmPct(ratio / 100, 1), state, 'nit');
}

function complianceView(): Html {
  const today = todayISO();
  const employees = activeEmps(today);
  const checked = employees.map((person) => ({ person, issues: gvIssues(person, today) }));
  // The calendar looks 90 days ahead; the deadlines tile narrows the same list to 30.
  const obligations = gvObligations(today, 90);
  const force = saudization(employees);
  // Functions rather than finished HTML, so only the tab on show is rendered. The order of the
  // keys is the order of the tabs, and spreading false adds nothing, which removes nit outside
  // Saudi Arabia.
  const contents: Readonly<Record<string, () => Html>> = {
    cal: () => deadlinesTab(obligations),
    data: () => dataTab(checked),
    ...(GV.ksa() && { nit: () => saudizationTab(employees, force) }),
    gosi: insuranceTab,
  };
  // May name more tabs than there are: the tab bar goes through the keys of contents and looks its
  // captions up here.
  const names: Readonly<Record<string, string>> = {
    cal: L('المواعيد', 'Deadlines'),
    data: L('فحص بيانات الموظفين', 'Employee data check'),
    nit: L('السعودة (نطاقات)', 'Saudization (Nitaqat)'),
    gosi: L('مطابقة ', 'Reconcile ') + insurer(),
  };
  // Another company may not have the tab that was shown last.
  if (!contents[UI.tab['gv'] ?? '']) delete UI.tab['gv'];
  return html`
    <div class="kpis">
      ${deadlinesTile(obligations)}
      ${dataTile(checked)}
      ${nationalsTile(employees, force)}
    </div>
    ${tabs(
      'gv',
      Object.keys(contents).map((key) => [key, names[key] ?? '']),
      'cal',
    )}
    ${contents[UI.tab['gv'] ?? 'cal']?.()}
  `;
}

/**
 * The screen draws the tabs of the other two modules, so their handlers are installed along with
 * it; without them the tabs would appear but their controls would do nothing.
 */
export function install(): void {
  VIEWS.add({ comply: complianceView });
  installDeadlines();
  installInsurance();
}
