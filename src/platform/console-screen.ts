/*
 * Draws the console in which the platform's operator sees subscribers, revenue, invoices, the log
 * and the settings. The renderer that install registers hands drawConsole a fresh tab list on each
 * drawing, put together by allTabs from OWN_TABS and the extra tabs in PTAB_X. Which tab is open
 * is kept in UI.pt: the ptab action writes it and then calls refresh. The billing screens come in
 * through dynamic imports, for the bodies of tabs as well as for two buttons. The log and the
 * owners are read from PLAT, which has to be set before those tabs are drawn.
 */
import { type Html, html } from '../kernel/html.ts';
import { OWNER, PLAT, type PlatformStore, UI } from '../kernel/state.ts';
import { L, nm } from '../kernel/texts.ts';
import { stamp } from '../shell/cells.ts';
import { refresh, renderPlatform } from '../shell/frame.ts';
import { ico } from '../shell/icons.ts';
import { actionsOnDemand, lateTab } from '../shell/on-demand.ts';
import { ACT } from '../shell/registries.ts';
import { match, searchBox } from '../shell/tables/filters.ts';
import { tbl } from '../shell/tables/tables.ts';
import {
  type ConsoleTab,
  drawConsole,
  OPERATOR_BUTTONS,
  OPERATOR_NOTICES,
  OPERATOR_SETTINGS,
  PTAB_X,
} from '../tenancy/console.ts';
import { EDITION } from '../tenancy/edition.ts';
import type { AccountRecord } from '../tenancy/records.ts';
import { hasServer } from '../tenancy/server-calls.ts';
import { tenantRec } from '../tenancy/stores.ts';
import type {} from './billing/billing.rules.ts';
import './billing/own-books.rules.ts';
import { subForm } from './subscriber-form.ts';
import { subscribers } from './subscribers.ts';

/** The operator's console: the subscribers and the tabs of modules. */

declare module '../kernel/state.ts' {
  interface UiState {
    /** The id of the current tab; empty for the first. */
    pt: string;
  }
}

/**
 * Limits the rows of the log tab only; older entries stay in PLAT.audit.
 */
const LOG_SHOWN = 300;

const figure = (caption: string, value: number): Html => html`
  <div class="kpi">
    ${caption}
    <b><span class="num">${value}</span></b>
  </div>
`;

/**
 * Shown in one place at a time: inside the empty table, or among the tab's actions once there is a
 * subscriber.
 */
const newButton = (): Html =>
  html`<button class="btn primary" data-a="ptnew">${ico('plus', 16)}${L('مشترك جديد', 'New subscriber')}</button>`;

/**
 * Has two different empty states. Without subscribers there is no search box and the table offers
 * the button for the first one; with subscribers but no match it only says so.
 */
function subscriberList(): Html {
  // Each row is a copy with the user count added, so the tenant records stay as they are and the
  // count serves both the total and the column.
  const all = subscribers().map((tenant) => ({ ...tenant, users: EDITION.subscribers.activeUsers(tenant) }));
  const users = all.reduce((sum, row) => sum + row.users, 0);
  // The search narrows only the table. With 12 subscribers and 3 matches, the figures above still
  // count all 12.
  const found = all.filter((row) => match('psub', row.code, row.ar, row.en, row.contact.email));
  return html`
    <div class="kpis">
      ${figure(L('المشتركون', 'Subscribers'), all.length)}
      ${figure(L('المستخدمون على المنصة', 'Users on platform'), users)}
    </div>
    ${
      all.length > 0 &&
      html`
        <div class="toolbar">
          ${searchBox('psub', L('ابحث بالاسم أو رقم الاشتراك أو البريد', 'Search name, subscription no. or email'))}
        </div>
      `
    }
    ${tbl(
      [
        {
          h: L('المشترك', 'Subscriber'),
          f: (row) => html`
            <b>${nm(row)}</b>
            <span class="s">
              <span class="num">${row.code}</span>
              ${row.contact.email && html` · <span class="num">${row.contact.email}</span>`}
            </span>
          `,
        },
        { h: L('المستخدمون', 'Users'), n: true, f: (row) => html`<span class="num">${row.users}</span>` },
        { h: L('الشركات', 'Companies'), n: true, f: (row) => html`<span class="num">${row.companies.length}</span>` },
      ],
      found,
      {
        click: 'ptview',
        ...(all.length
          ? { emptyT: L('لا يوجد مشترك مطابق', 'No matching subscriber') }
          : {
              emptyT: L('لا يوجد مشتركون بعد', 'No subscribers yet'),
              empty: html`
                <p>${L('أضف أول شركة مشتركة من زر "مشترك جديد"', 'Add the first subscribing company with "New subscriber"')}</p>
                ${newButton()}
              `,
            }),
      },
    )}
  `;
}

/**
 * Slicing makes a copy, so reversing it leaves the order of the stored log alone. Of 1,000
 * entries, the last 300 are taken and number 1,000 comes first.
 */
const log = (): Html =>
  tbl(
    [
      { h: L('الوقت', 'Time'), f: (record) => stamp(record.at) },
      { h: L('المستخدم', 'User'), f: (record) => record.user },
      { h: L('العملية', 'Action'), f: (record) => html`<span class="tag">${record.act}</span>` },
      { h: L('التفاصيل', 'Details'), f: (record) => record.what },
    ],
    (PLAT as PlatformStore).audit.slice(-LOG_SHOWN).reverse(),
  );

const settings = (): Html => html`
  <section class="panel">
    <header class="ph">
      <h2>${L('ملاك المنصة', 'Platform owners')}</h2>
      ${
        hasServer() &&
        html`
          <span class="sp"></span>
          <button class="btn sm" data-a="mypw">${L('تغيير كلمة المرور', 'Change password')}</button>
        `
      }
    </header>
    ${tbl(
      [
        { h: L('الاسم', 'Name'), f: (owner) => html`<b>${nm(owner)}</b>` },
        { h: L('اسم المستخدم', 'Username'), f: (owner) => html`<span class="num">${owner.username}</span>` },
        { h: L('البريد', 'Email'), f: (owner) => html`<span class="num">${owner.email}</span>` },
      ],
      (PLAT as PlatformStore).owners,
    )}
  </section>
  ${OPERATOR_SETTINGS()}
`;

/**
 * The module appears here only as a type, which loads nothing; the import runs when lateTab calls
 * it. Each tab passes a body that picks its own function from the loaded module.
 */
const billing = (tab: string, body: (screens: typeof import('./billing/billing-screen.ts')) => Html): (() => Html) =>
  lateTab(tab, () => import('./billing/billing-screen.ts'), body, refresh);

/**
 * The order here is the order of the tabs, and the positions in PTAB_X count from it. Labels are
 * functions so that the text is chosen at each drawing, not once at loading.
 */
const OWN_TABS: ConsoleTab[] = [
  {
    id: 'rev',
    label: () => L('الإيرادات', 'Revenue'),
    body: billing('rev', ({ platDash }) => platDash()),
    // The button needs a tenant record for the platform's own books; billing and books may both be
    // absent.
    acts: () =>
      !!tenantRec(PLAT?.billing?.books?.tid ?? '') &&
      html`<button class="btn" data-a="pbopen">${L('القوائم المالية للمنصة', 'Platform financial statements')}</button>`,
  },
  {
    id: 'subs',
    label: () => L('المشتركون', 'Subscribers'),
    body: subscriberList,
    // The empty list has its own button.
    acts: () => subscribers().length > 0 && newButton(),
  },
  { id: 'invs', label: () => L('الفواتير', 'Invoices'), body: billing('invs', ({ platInvoices }) => platInvoices()) },
  { id: 'pays', label: () => L('التحصيلات', 'Collections'), body: billing('pays', ({ platPayments }) => platPayments()) },
  {
    id: 'books',
    label: () => L('الفوترة والدفاتر', 'Billing setup'),
    body: billing('books', ({ platBooksPanel }) => platBooksPanel()),
  },
  { id: 'audit', label: () => L('السجل', 'Log'), body: log },
  { id: 'set', label: () => L('الإعدادات', 'Settings'), body: settings },
];

function allTabs(): ConsoleTab[] {
  // Works on a copy: splicing into OWN_TABS itself would add the extra tabs once more at each
  // drawing.
  const tabs = [...OWN_TABS];
  // The position applies to the list as it has grown so far. If two extra tabs both ask for 2, the
  // later one ends up in front of the earlier one.
  for (const tab of PTAB_X) if (tab.show()) tabs.splice(tab.at, 0, tab);
  return tabs;
}

export function install(): void {
  UI.pt = '';
  // The outer function ignores the earlier renderer, so this drawing replaces it instead of adding
  // to it.
  renderPlatform.wrap('platform', () => () => {
    drawConsole({
      title: L('لوحة إدارة المنصة', 'Platform console'),
      tabs: allTabs(),
      current: UI.pt,
      action: 'ptab',
      buttons: html`
        ${OPERATOR_BUTTONS()}
        <button class="btn sm" data-a="pmyco">${ico('book', 15)}${L('حسابات شركتي', 'My company books')}</button>
      `,
      notices: OPERATOR_NOTICES(),
      who: nm(OWNER as AccountRecord),
    });
  });
  ACT.add(null, {
    ptab(button) {
      // A button without a value leads back to the first tab.
      UI.pt = button.dataset['v'] ?? '';
      refresh();
    },
    // Called through an arrow function so that the clicked button doesn't reach subForm as an
    // argument.
    ptnew: () => subForm(),
  });
  // The first of these buttons is there whichever tab is open, so it can be pressed before a
  // billing tab has loaded the module.
  actionsOnDemand(null, ['pmyco', 'pbopen'], () => import('./billing/billing-screen.ts'));
}
