import { type Html, html, type Piece } from '../kernel/html.ts';
import { morph } from '../kernel/morph.ts';
import { slot } from '../kernel/slot.ts';
import { type TenantRecord, UI } from '../kernel/state.ts';
import { errMsg, L } from '../kernel/texts.ts';
import { mark } from '../shell/cells.ts';
import { IC, ico } from '../shell/icons.ts';
import { langSwitch } from '../shell/navigation.ts';
import { fitTables } from '../shell/tables/fitting.ts';
import { hasServer } from './server-calls.ts';
import { securityButton } from './two-step.ts';

/** The page of people without a company: the operator and the accountants. */

export interface ConsoleTab {
  id: string;
  label: () => string;
  body: () => Html;
  /** The main button, beside the title. */
  acts?: () => Piece;
}

/** Tabs that modules add to the operator's console. `at` is the position among the tabs before it. */
export const PTAB_X: (ConsoleTab & { at: number; show: () => boolean })[] = [];

/** The icons of the tabs. */
const PTAB_IC: Record<string, string> = {
  rev: 'chart',
  subs: 'users',
  bkdesk: 'book',
  zerik: 'chat',
  leads: 'inbox',
  jobs: 'brief',
  invs: 'doc',
  pays: 'coins',
  books: 'receipt',
  audit: 'clock',
  set: 'gear',
  visits: 'eye',
  errors: 'alert',
  clients: 'users',
  queue: 'inbox',
  staff: 'group',
  msgs: 'chat',
};

/** Buttons in the header of the operator's console. */
export const OPERATOR_BUTTONS = slot<[], Html>();
/** What it says above every tab. */
export const OPERATOR_NOTICES = slot<[], Html>();
/** Panels on its settings tab. */
export const OPERATOR_SETTINGS = slot<[], Html>();
/** Blocks on a subscriber's card. */
export const SUBSCRIBER_BLOCKS = slot<[tenant: TenantRecord], Html>();

const tabIcon = (id: string): Html | false => {
  const icon = Object.hasOwn(PTAB_IC, id) && PTAB_IC[id];
  return !!icon && Object.hasOwn(IC, icon) && ico(icon, 15);
};

/** An error in one tab must not block the others. */
function bodyOf(tab: ConsoleTab): Html {
  try {
    return tab.body();
  } catch (error) {
    console.error(error);
    return html`<div class="err">${errMsg(error)}</div>`;
  }
}

interface ConsoleOptions {
  title: string;
  tabs: readonly ConsoleTab[];
  /** The id of the current tab; an unknown one opens the first. */
  current: string;
  /** The action of the tabs. */
  action: string;
  buttons?: Piece;
  /** What stands above the tab. */
  notices?: Piece;
  /** The name of the signed-in person. */
  who: string;
}

export function drawConsole({ title, tabs, current, action, buttons, notices, who }: ConsoleOptions): void {
  const tab = tabs.find((tab) => tab.id === current) ?? (tabs[0] as ConsoleTab);
  const root = document.getElementById('root') as HTMLElement;
  const moved = !root.querySelector(`.ptop + [data-key="${tab.id}"]`);
  document.body.classList.remove('rail');
  morph(
    root,
    html`
      <header class="ptop" data-theme="dark">
        <div class="brand">
          ${mark(40)}
          <div class="words">
            <b>${L('ترقل', 'Tarqel')}</b>
            <small>${title}</small>
          </div>
        </div>
        <nav class="tabs">
          ${tabs.map(
            (item) => html`
              <button
                data-a="${action}"
                data-v="${item.id}"
                data-key="${item.id}"${item === tab && html` class="on" aria-current="page"`}
              >
                ${tabIcon(item.id)}
                ${item.label()}
              </button>
            `,
          )}
        </nav>
        ${buttons}
        ${langSwitch()}
        <span>${who}</span>
        ${hasServer() && securityButton()}
        <button class="btn sm ghost" data-a="logout">${L('خروج', 'Sign out')}</button>
      </header>
      <main class="view enter" data-key="${tab.id}">
        <div class="toolbar">
          <h1>${tab.label()}</h1>
          <span class="sp"></span>
          ${tab.acts?.()}
        </div>
        ${notices}
        ${bodyOf(tab)}
      </main>
    `,
    UI.fresh,
  );
  UI.fresh = false;
  fitTables();
  if (moved) root.querySelector('.tabs .on')?.scrollIntoView({ block: 'nearest', inline: 'nearest' });
}
