/*
 * Draws the page of one project: a heading, a row of tabs and the content of the chosen tab. The
 * metrics are computed once per drawing and handed to the heading and to the tab, so both show the
 * same figures. Which tab is open lives in the shared UI state under ptab, not in this code.
 * Without an open project the portfolio is drawn instead.
 */
import { type Html, html, type Piece } from '../../kernel/html.ts';
import { UI } from '../../kernel/state.ts';
import { L, nm } from '../../kernel/texts.ts';
import { contact, employee } from '../../ledger/lookups.ts';
import { dateRange, ownOrder } from '../../shell/cells.ts';
import { ico } from '../../shell/icons.ts';
import { ACT, idOf, VIEWS, type ViewResult } from '../../shell/registries.ts';
import { tabs } from '../../shell/tables/filters.ts';
import { costCentre } from '../cost-centres/cost-centres.ts';
import { type ProjectMetrics, pmMetrics } from './earned-value.ts';
import { budgetTab } from './project-budget.ts';
import { openProject, projectState, showProject } from './project-display.ts';
import { projectOverview } from './project-overview.ts';
import { portfolio } from './project-portfolio.ts';
import { billingTab } from './project-revenue.ts';
import { tasksTab } from './project-tasks.ts';
import { variationsTab } from './project-variations.ts';

/** The workspace of one project. */

const TABS: readonly (readonly [key: string, ar: string, en: string, draw: (m: ProjectMetrics) => Html])[] = [
  ['ov', 'نظرة عامة', 'Overview', projectOverview],
  ['budget', 'الميزانية والتكاليف', 'Budget & costs', budgetTab],
  ['tasks', 'المهام والجدول الزمني', 'Tasks & schedule', tasksTab],
  ['vo', 'أوامر التغيير', 'Variations', variationsTab],
  ['bill', 'الفوترة والإيراد', 'Billing & revenue', billingTab],
];

function head(m: ProjectMetrics): Html {
  const { p } = m;
  const manager = employee(p.mgr);
  const centre = costCentre(p.cc);
  // Manager and cost centre may be missing and are then dropped by the filter below. A project
  // without a named contact is shown as internal.
  const details: Piece[] = [
    html`<span class="num">${p.code}</span>`,
    nm(contact(p.ct)) || L('مشروع داخلي', 'Internal project'),
    manager && `${L('المدير: ', 'Manager: ')}${nm(manager)}`,
    centre && nm(centre),
    dateRange(p.start, p.end),
  ];
  // The dots are placed after the filter and only before the second and later details, so a
  // missing manager leaves no doubled or leading dot.
  return html`
    <header class="phead">
      <button class="btn ghost sm back" data-a="go" data-r="projects"><span aria-hidden="true">${L('→', '←')}</span> ${L('كل المشاريع', 'All projects')}</button>
      <h2>${nm(p)}</h2>
      ${projectState(m)}
      <p>${details.filter(Boolean).map((detail, i) => [i > 0 && ' · ', ownOrder(detail)])}</p>
    </header>
  `;
}

export function workspace(): ViewResult {
  const project = openProject();
  if (!project) {
    // The route is changed along with the content, so that the state agrees with the list that is
    // drawn.
    UI.route = 'projects';
    return portfolio();
  }
  const m = pmMetrics(project);
  // An unset or unknown key falls back to the first tab. The default given to the tab row below is
  // ov too, so the first entry of TABS must stay the overview, or the marked tab and the content
  // would differ.
  const [, , , draw] = TABS.find(([key]) => key === UI.tab['ptab']) ?? (TABS[0] as (typeof TABS)[number]);
  return {
    acts: html`
      <button class="btn" data-a="medit" data-k="project" data-id="${project.id}">
        ${ico('edit', 16)}
        <span class="lbl">${L('تعديل', 'Edit')}</span>
      </button>
    `,
    body: html`
      ${head(m)}
      ${tabs(
        'ptab',
        TABS.map(([key, ar, en]) => [key, L(ar, en)]),
        'ov',
      )}
      ${draw(m)}
    `,
  };
}

export function install(): void {
  VIEWS.add({ project: workspace });
  ACT.add('gl.view', {
    projcard(element) {
      // The tab state is shared by all projects. Without this reset, a project opened from a card
      // would show the tab last used in another one. It is set first, so that it already holds
      // when the project is shown.
      UI.tab['ptab'] = 'ov';
      showProject(idOf(element));
    },
  });
}
