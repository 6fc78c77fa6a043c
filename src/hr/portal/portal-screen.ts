/*
 * Runs the portal as a page: it draws the header, the tab bar and the chosen tab into the root
 * element, and handles tab changes, Back and signing out. ESS holds the shared state, above all
 * the view and the current tab. install registers the actions of the tabs, and begin switches the
 * portal on and attaches the listeners to the page. From then on, handlers change ESS and call
 * render, while renderEss turns that state into markup.
 */
import { dialogOpen } from '../../cloud/notices.ts';
import { endServerSession } from '../../cloud/session/session.ts';
import { type Html, html, NONE } from '../../kernel/html.ts';
import { morph } from '../../kernel/morph.ts';
import { L, nm } from '../../kernel/texts.ts';
import { mark } from '../../shell/cells.ts';
import { closeLayer, isCovered, render } from '../../shell/frame.ts';
import { ico } from '../../shell/icons.ts';
import { langSwitch } from '../../shell/navigation.ts';
import { applyLangTheme, isMobile, LAST_M } from '../../shell/preferences.ts';
import { ACT } from '../../shell/registries.ts';
import { writePointer } from '../../tenancy/stores.ts';
import { essMe } from './portal-file.ts';
import { essHome, install as home } from './portal-home.ts';
import { install as password } from './portal-password.ts';
import { essPay, install as payslips } from './portal-pay.ts';
import { essReqs, install as requests } from './portal-requests.ts';
import { ESS, essLoad, type PortalTab } from './portal-session.ts';
import { essTeam, install as team } from './portal-team.ts';
import type { PortalView } from './portal-view.rules.ts';

/** The employee portal: a page of its own, which takes the place of the application when an employee signs in. */

interface Tab {
  icon: string;
  caption: () => string;
  /**
   * Gets the view as an argument and is called only when there is one.
   */
  draw: (view: PortalView) => Html;
}

/**
 * The order of the keys is the order in the tab bar, since essTabs filters them without sorting.
 */
const TABS: Readonly<Record<PortalTab, Tab>> = {
  home: { icon: 'dash', caption: () => L('الرئيسية', 'Home'), draw: essHome },
  reqs: { icon: 'inbox', caption: () => L('الطلبات', 'Requests'), draw: essReqs },
  pay: { icon: 'wallet', caption: () => L('الرواتب', 'Payslips'), draw: essPay },
  team: { icon: 'users', caption: () => L('فريقي', 'My team'), draw: essTeam },
  me: { icon: 'user', caption: () => L('ملفي', 'My file'), draw: essMe },
};

/** The tabs that an employee has: only managers have a team. */
const essTabs = ({ team, teamReqs }: PortalView): PortalTab[] =>
  (Object.keys(TABS) as PortalTab[]).filter((tab) => tab !== 'team' || team.length + teamReqs.length > 0);

/**
 * The portal's own name stands in when the company has none.
 */
const header = ({ company }: PortalView): Html => html`
  <header class="ehead">
    ${mark(36)}
    <p>
      <b>${nm(company) || L('ترقل', 'Tarqel')}</b>
      <small>${L('بوابة الموظف', 'Employee portal')}</small>
    </p>
    ${langSwitch()}
    <button
      class="btn ghost icon"
      data-a="esslogout"
      title="${L('تسجيل الخروج', 'Sign out')}"
      aria-label="${L('تسجيل الخروج', 'Sign out')}"
    >
      ${ico('out', 19)}
    </button>
  </header>
`;

function tabBar(view: PortalView): Html {
  // Counts the same requests as the alert on the home tab, those still waiting for the manager.
  const waiting = view.teamReqs.filter(({ status }) => status === 'mgr').length;
  return html`
    <nav class="tabbar" aria-label="${L('أقسام البوابة', 'Portal sections')}">
      ${essTabs(view).map((tab) => {
        const { icon, caption } = TABS[tab];
        return html`
          <button
            data-a="esstab"
            data-v="${tab}"
            data-key="${tab}"${tab === ESS.tab && html` class="on" aria-current="page"`}
          >
            ${ico(icon, 20)}
            <span>${caption()}</span>
            ${tab === 'team' && waiting > 0 && html`<b class="ct">${waiting}</b>`}
          </button>
        `;
      })}
    </nav>
  `;
}

export function renderEss(): void {
  applyLangTheme();
  const { view } = ESS;
  // A reload can take the team tab away, for example when the last team request is gone. The tab
  // is corrected before drawing, so that the bar and the content agree.
  if (view && !essTabs(view).includes(ESS.tab)) ESS.tab = 'home';
  morph(
    document.getElementById('root') as HTMLElement,
    view
      ? html`
          <div class="ess">
            ${header(view)}
            ${tabBar(view)}
            <main data-key="${ESS.tab}">${TABS[ESS.tab].draw(view)}</main>
          </div>
        `
      : NONE,
  );
}

/** Fetches changes of other users. Errors are ignored here: the next operation shows them. */
async function refreshShown(): Promise<void> {
  // The event fires when the page is hidden as well as when it is shown again, and only the latter
  // should fetch. An open dialog holds the refresh back too, so the view does not change beneath a
  // form in use.
  if (document.hidden || dialogOpen()) return;
  try {
    await essLoad();
    render();
  } catch {}
}

export function begin(): void {
  Object.assign(ESS, { on: true, tab: 'home' });
  writePointer({ k: 'emp' });
  render();
  document.addEventListener('visibilitychange', refreshShown);
  // The entry for Back is added on a click because browsers may skip history entries that a page
  // adds without any user action.
  document.addEventListener('click', holdBack);
  addEventListener('popstate', goBack);
  // A turned phone may be as wide as a desktop page.
  addEventListener('resize', () => isMobile() !== LAST_M && render());
}

function openTab(tab: string | undefined): void {
  // The cast checks nothing. A name that essTabs does not list is replaced by 'home' in renderEss.
  ESS.tab = tab as PortalTab;
  // The result of a clock-in belongs to the visit of the tab on which it was shown.
  ESS.punchMsg = undefined;
  render();
  scrollTo(0, 0);
}

/** The state of the history entry that keeps Back on the page. */
const HELD = 'held';

const holdBack = (): void => {
  // At most one entry is held on top: after the first click the state is already HELD, and further
  // clicks add nothing.
  if (history.state !== HELD) history.pushState(HELD, '');
};

/** On phones, Back closes the dialog, then returns to the first tab, and only then leaves the page. */
function goBack(): void {
  // Back has already used up the held entry when this runs. Take a dialog open over the payslips:
  // the first Back closes it and holds a new entry, the second goes to the home tab without
  // holding one, and the third leaves unless a click in between has added an entry again.
  if (!closeLayer()) {
    if (ESS.tab === 'home') {
      // The held entry lay on top of the page's own, so one more step back is needed to leave.
      history.back();
      return;
    }
    openTab('home');
  }
  // Holds another entry only while there is still something to close or a tab to return from.
  if (isCovered() || ESS.tab !== 'home') holdBack();
}

async function signOut(): Promise<void> {
  // Awaited first: if ending the session fails, the pointer and the page stay as they are.
  await endServerSession();
  writePointer(null);
  // Clears the held state and drops any query and fragment from the address, so the reload starts
  // from the plain path and with fresh memory.
  history.replaceState(null, '', location.pathname);
  location.reload();
}

export function install(): void {
  // The file tab is missing here because it has no actions of its own to register.
  for (const installTab of [home, requests, payslips, team, password]) installTab();
  ACT.add(null, { esstab: (button) => openTab(button.dataset['v']), esslogout: signOut });
}
