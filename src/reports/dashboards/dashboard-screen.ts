import { type Html, html } from '../../kernel/html.ts';
import { UI } from '../../kernel/state.ts';
import { errMsg, L, TErr } from '../../kernel/texts.ts';
import { go, refresh } from '../../shell/frame.ts';
import { ico } from '../../shell/icons.ts';
import { ACT, ON, VIEWS, type ViewResult } from '../../shell/registries.ts';
import { showAll, showChosen } from '../../shell/tables/filters.ts';
import { drawSound } from '../../tenancy/damaged.ts';
import { canRoute } from '../../tenancy/rights.ts';
import { openReport, type ReportOptions } from '../catalogue.ts';
import type { PeriodKey } from '../periods.ts';
import { type DashContext, dxCtx } from './dashboard-context.ts';
import { addTab, type DashboardTab, type DashTabResult, DX, loadTab, openTabs } from './dashboard-tabs.ts';
import { overview } from './overview.ts';
import { dxStage } from './stage.ts';

/** The dashboards: one screen with a tab for each part of the business. */

const buttons = (): Html => html`
  <button class="btn" data-a="go" data-r="reports">
    ${ico('chart', 16)}
    <span class="lbl">${L('التقارير', 'Reports')}</span>
  </button>
  ${
    canRoute('sales') &&
    html`
      <button class="btn primary" data-a="newsale">
        ${ico('plus', 16)}
        <span class="lbl">${L('فاتورة مبيعات', 'New invoice')}</span>
      </button>
    `
  }
`;

const failed = ({ ar, en }: DashboardTab, error: unknown): DashTabResult => ({
  hero: { k: L(ar, en), v: '—' },
  cells: [],
  body: html`
    <section class="panel">
      <div class="empty">
        <b>${L('تعذر تحميل هذه اللوحة', 'This dashboard could not be loaded')}</b>
        ${error instanceof TErr && errMsg(error)}
      </div>
    </section>
  `,
});

/** Draws a tab, without the records on which it fails. When the fault lies elsewhere, the other tabs stay in reach. */
function resultOf(tab: DashboardTab, context: DashContext): DashTabResult {
  try {
    return drawSound(() => (DX[tab.id] as (typeof DX)[string])(context));
  } catch (error) {
    console.error(error);
    return (tab.id === 'ov' && classic(context)) || failed(tab, error);
  }
}

/** The classic dashboard stands in for the overview. Its code is loaded when that first fails. */
function classic(context: DashContext): DashTabResult | undefined {
  try {
    if (!DX['classic']) loadTab('classic').then(refresh, console.error);
    return DX['classic']?.(context);
  } catch (error) {
    console.error(error);
    return undefined;
  }
}

function dashboard(): ViewResult {
  const tabs = openTabs();
  const tab = (tabs.find(({ id }) => id === UI.dash.tab && DX[id]) ?? tabs[0]) as DashboardTab;
  const context = dxCtx();
  const { hero, cells, body } = resultOf(tab, context);
  return { acts: buttons(), body: html`${dxStage(context, tab.id, tabs, hero, cells)}${body}` };
}

/** The tab that was pressed last: an earlier one may arrive after it. */
let pressed = '';

async function openTab(id: string): Promise<void> {
  pressed = id;
  await loadTab(id);
  if (pressed !== id) return;
  UI.dash.tab = id;
  refresh();
  showChosen();
}

function optionsIn(text = ''): ReportOptions {
  try {
    return JSON.parse(text) ?? {};
  } catch {
    return {};
  }
}

function openList(route: string, filter: string): void {
  const [key = '', value = ''] = filter.split('|');
  if (key) UI.f[key] = value;
  go(route);
}

export function install(): void {
  DX['ov'] = overview;
  addTab('classic', () => import('./classic-dashboard.ts'));
  addTab('sales', () => import('./sales-tab.ts'));
  addTab('purch', () => import('./purchases-tab.ts'));
  addTab('inv', () => import('./stock-tab.ts'));
  VIEWS.add({ dash: dashboard });
  ACT.add(null, {
    dper(element) {
      UI.dash.per = element.dataset['v'] as PeriodKey;
      refresh();
    },
    dxtab: ({ dataset }) => openTab(dataset['v'] ?? ''),
    dxeby({ dataset }) {
      UI.dash.eby = dataset['v'] ?? '';
      refresh();
    },
    dxgo: ({ dataset }) => openList(dataset['r'] ?? '', dataset['f'] ?? ''),
    dashrep({ dataset }) {
      if (canRoute('reports')) openReport(dataset['rep'] ?? '', optionsIn(dataset['o']));
    },
    alertgo({ dataset }) {
      const { r: route = '', f: filter = '', rep } = dataset;
      // An earlier search or filter could hide what the alert is about.
      showAll(`${route} sd_${route}`);
      if (rep) openReport(rep);
      else openList(route, filter);
    },
  });
  ON.add({
    dcust({ value }, key) {
      // The custom end date becomes the anchor, so that other periods chosen later end on it too.
      UI.dash = { ...UI.dash, ...(key === 'from' ? { from: value } : { to: value, anchor: value }) };
      refresh();
    },
    dxcc({ value }) {
      if (value === (UI.dash.cc ?? '')) return;
      UI.dash.cc = value;
      if (value && UI.dash.eby === 'cc') UI.dash.eby = 'acc';
      refresh();
    },
  });
}
