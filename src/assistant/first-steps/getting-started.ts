import { type Html, html } from '../../kernel/html.ts';
import { CURU, UI } from '../../kernel/state.ts';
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

/** Whether the dashboard is shown and nothing lies over it: the greeting must not cover a screen on which somebody works. */
const isFree = (): boolean => !!CURU && !!chat() && UI.route === 'dash' && !document.querySelector('.ov');

function greet(): void {
  if (!isWaiting() || !isFree()) return;
  try {
    sessionStorage.removeItem(FLAG);
  } catch {}
  if (chat()?.answers())
    void later(
      () => import('./getting-started-card.ts'),
      ({ greeting }) => isFree() && chat()?.greet(greeting()),
    )();
}

/** Greets as soon as it doesn't disturb, also after a reload. */
function greetWhenReady(): void {
  const timer = setInterval(() => {
    greet();
    if (!isWaiting()) clearInterval(timer);
  }, 700);
}

export function install(): void {
  VIEWS.wrap('dash', 'first steps', (earlier) => () => {
    const view = earlier();
    if (!('body' in view) || !obShow()) return view;
    if (!drawCard) void loadCard();
    return { ...view, body: html`${drawCard?.()}${view.body}` };
  });
  obGreetNow.wrap('first steps', () => greet);
  if (typeof sessionStorage !== 'undefined') greetWhenReady();
}
