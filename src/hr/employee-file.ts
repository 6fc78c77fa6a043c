/*
 * Shows one employee in a dialog whose tabs are filled by other modules through `FILE_TABS` and
 * `FILE_BUTTONS`. `hrProfile` opens the dialog with the head and the chosen tab, and `showTab`
 * later redraws only the part inside `#empfile`. Both put the choice into `UI.tab` before drawing,
 * since the tab bar and the content read it from there. The click actions at the end lead into
 * these two.
 */
import { type Html, html } from '../kernel/html.ts';
import { morph } from '../kernel/morph.ts';
import { type Registry, registry } from '../kernel/registry.ts';
import { slot } from '../kernel/slot.ts';
import { S, UI } from '../kernel/state.ts';
import { L, nm } from '../kernel/texts.ts';
import { todayISO } from '../ledger/dates.ts';
import { employee as employeeOf } from '../ledger/lookups.ts';
import type { Employee } from '../ledger/records.ts';
import { kpis, M } from '../shell/cells.ts';
import { closeButton, openModal } from '../shell/dialog.ts';
import { ACT, idOf } from '../shell/registries.ts';
import { fitTables } from '../shell/tables/fitting.ts';
import { applyPerms } from '../tenancy/rights.ts';
import { activeOn, dept, mgrOf, served, wage } from './basics.rules.ts';
import { balance } from './leave/leave.rules.ts';
import { empNm, jobTitle, statusPill } from './module-kit.ts';

/** The file of an employee: one dialog with everything that is kept on a person, in tabs. */

/** All tabs in order. A tab is shown once a module has added its content to `FILE_TABS`. */
const TABS = [
  ['ov', 'الملف', 'Profile'],
  ['lv', 'الإجازات', 'Leaves'],
  ['att', 'الحضور', 'Attendance'],
  ['pay', 'قسائم الرواتب', 'Payslips'],
  ['ln', 'السلف والمؤثرات', 'Advances & items'],
  ['doc', 'المستندات', 'Documents'],
  ['ess', 'بوابة الموظف', 'Employee portal'],
] as const;

/**
 * Derived from `TABS`, so a new key is added there and nowhere else.
 */
export type FileTab = (typeof TABS)[number][0];

/** The content of the tabs, by their key: `FILE_TABS.add({ ln: advancesTab })`. */
export const FILE_TABS: Registry<[employee: Employee], Html> = registry('FILE_TABS');

/** Buttons that modules add to the footer. */
export const FILE_BUTTONS = slot<[employee: Employee], Html>();

/**
 * The avatar takes the first character by spreading the name, which keeps a character of two code
 * units whole; an empty name gives a question mark.
 */
function head(employee: Employee, today: string): Html {
  const manager = mgrOf(S, employee);
  // Either part may be empty, with no department or no manager. The filter drops such parts, so no
  // lone separator is left.
  const place = [nm(dept(S, employee.deptId)), manager && L('يتبع: ', 'Reports to: ') + empNm(manager)];
  return html`
    <div class="person">
      <span class="av">${[...nm(employee)][0] ?? '?'}</span>
      <div class="who">
        <b>${jobTitle(employee)}</b>
        <small>${place.filter(Boolean).join(' · ')}</small>
      </div>
      ${kpis([
        [L('الإجمالي', 'Gross'), M(wage(employee), 0)],
        [L('رصيد الإجازة', 'Leave balance'), M(balance(S, employee, today).available, 1)],
        [L('الخدمة', 'Service'), M(served(employee, today), 1)],
      ])}
    </div>
  `;
}

/**
 * The choice belongs to the screen and not to a person: whoever looks at the payslips of one
 * employee and opens another sees payslips again.
 */
const chosenTab = (): string => UI.tab['emp'] ?? 'ov';

/**
 * The buttons keep the order of `TABS`, whatever order the modules register in.
 */
const tabBar = ({ id }: Employee, chosen: string): Html => html`
  <div class="tabs" role="tablist">
    ${TABS.filter(([key]) => FILE_TABS.has(key)).map(
      ([key, ar, en]) => html`
        <button
          role="tab"
          data-a="hptab"
          data-id="${id}"
          data-k="${key}"
          aria-selected="${String(key === chosen)}"${key === chosen && html` class="on"`}
        >
          ${L(ar, en)}
        </button>
      `,
    )}
  </div>
`;

/**
 * A chosen tab without registered content leaves the space under the bar empty instead of failing.
 */
const tabsAndContent = (employee: Employee): Html => html`
  ${tabBar(employee, chosenTab())}
  ${FILE_TABS.get(chosenTab())?.(employee)}
`;

/** Draws a tab in the open file. */
export function showTab(id: string, tab: FileTab): void {
  // The dialog may be closed or the employee gone by now; then nothing is drawn and the choice
  // stays as it was.
  const [employee, place] = [employeeOf(id), document.getElementById('empfile')];
  if (!employee || !place) return;
  UI.tab['emp'] = tab;
  morph(place, tabsAndContent(employee), true);
  // The rights and the fitting of tables are applied after `morph`, as they have to reach the
  // elements that it has just put in.
  applyPerms(place);
  fitTables();
}

/** Opens the file of an employee, on the tab given or on the one shown last. */
export function hrProfile(id: string, tab?: FileTab): void {
  const employee = employeeOf(id);
  if (!employee) return;
  // Has to come before the body is built, which reads the choice. Without `tab` the last choice
  // stands.
  if (tab) UI.tab['emp'] = tab;
  const today = todayISO();
  openModal({
    title: html`
      ${nm(employee)} <span class="tag num">${employee.code}</span> ${statusPill(employee, activeOn(employee, today))}
    `,
    cls: 'wide',
    att: ['emp', id],
    body: html`
      ${head(employee, today)}
      <div id="empfile">${tabsAndContent(employee)}</div>
    `,
    foot: html`
      <button class="btn primary" data-a="medit" data-k="employee" data-id="${id}">${L('تعديل البيانات', 'Edit details')}</button>
      ${FILE_BUTTONS(employee)}
      ${closeButton(L('إغلاق', 'Close'))}
    `,
  });
}

export function install(): void {
  ACT.add('hr.view', {
    hprof: (row) => hrProfile(idOf(row)),
    hptab: (tab) => showTab(idOf(tab), tab.dataset['k'] as FileTab),
  });
}
