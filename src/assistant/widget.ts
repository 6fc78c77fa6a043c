import { ESS } from '../hr/portal/portal-session.ts';
import { CO_ID, CURU, OWNER, STAFF, TREC, UI } from '../kernel/state.ts';
import { refresh, render, renderLogin } from '../shell/frame.ts';
import type { PageNames } from '../widget/page.ts';
import { obShow } from './first-steps/first-steps.ts';

/** Loads the assistant's widget once the page stands, and tells it who is signed in. */

/** Milliseconds after the first drawing. */
const LOAD_AFTER = 1000;

const page = globalThis as PageNames;

const tellWho = (): void =>
  page.TQ_CHAT?.belongTo([TREC?.id, (CURU ?? OWNER ?? STAFF ?? ESS.view?.emp)?.id].filter(Boolean).join(' '), CO_ID);

async function load(): Promise<void> {
  const { SUPPORT_TOOLS } = await import('./support/support-tools.ts');
  page.TQ_SUPPORT = SUPPORT_TOOLS;
  await import('../widget/zerik.ts');
  tellWho();
  // The first steps offer the assistant's help.
  if (obShow()) refresh();
}

export function install(): void {
  // Its presence tells the widget that it runs in the application.
  page.UI = UI;
  let isWanted = true;
  const withAssistant = (draw: () => void) => (): void => {
    draw();
    tellWho();
    if (isWanted) setTimeout(() => load().catch((error) => console.error(error)), LOAD_AFTER);
    isWanted = false;
  };
  render.wrap('assistant', withAssistant);
  // The page may begin with the sign-in screen.
  renderLogin.wrap('assistant', withAssistant);
}
