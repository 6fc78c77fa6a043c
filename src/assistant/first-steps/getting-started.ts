import { type Html, html } from '../../kernel/html.ts';
import { CURU } from '../../kernel/state.ts';
import { obGreetNow } from '../../platform/sign-up/new-company.ts';
import { refresh } from '../../shell/frame.ts';
import { later } from '../../shell/on-demand.ts';
import { VIEWS } from '../../shell/registries.ts';
import { chat } from '../chat.ts';
import { obShow } from './first-steps.ts';

/** The card with the first steps on top of the dashboard, until they are done or hidden, and the greeting of a new company. */

let drawCard: (() => Html) | undefined;

const loadCard = later(
  () => import('./getting-started-card.ts'),
  ({ card }) => {
    drawCard = card;
    refresh();
  },
);

const FLAG = 'tq.onboard';

/** The mark that a new company has not been greeted yet; a tab without storage has none. */
function isWaiting(): boolean {
  try {
    return !!sessionStorage.getItem(FLAG);
  } catch {
    return false;
  }
}

function greet(): void {
  try {
    sessionStorage.removeItem(FLAG);
  } catch {}
  if (chat()?.answers())
    void later(
      () => import('./getting-started-card.ts'),
      ({ greeting }) => chat()?.greet(greeting()),
    )();
}

/** Greets after a reload, too: as soon as somebody has signed in and nothing lies over the page. */
function greetWhenReady(): void {
  const timer = setInterval(() => {
    const isBusy = !CURU || !chat() || !!document.querySelector('.ov');
    if (isWaiting() && isBusy) return;
    clearInterval(timer);
    if (isWaiting()) setTimeout(greet, 600);
  }, 700);
}

export function install(): void {
  VIEWS.wrap('dash', 'first steps', (earlier) => () => {
    const view = earlier();
    if (!('body' in view) || !obShow()) return view;
    if (!drawCard) void loadCard();
    return { ...view, body: html`${drawCard?.()}${view.body}` };
  });
  // The greeting was asked for twice when the timer has come first; it is given once.
  obGreetNow.wrap('first steps', () => greet);
  if (typeof sessionStorage !== 'undefined') greetWhenReady();
}
