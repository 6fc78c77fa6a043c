/*
 * Adds a help button to the top bar on screens that have help; the panel behind it is imported
 * only on demand, through the action that the button names.
 */
import { html } from '../kernel/html.ts';
import { UI } from '../kernel/state.ts';
import { L } from '../kernel/texts.ts';
import { IC, ico } from '../shell/icons.ts';
import { actionsOnDemand } from '../shell/on-demand.ts';
import { BAR_BUTTONS } from '../shell/registries.ts';
import { HELP_ROUTES } from './help-routes.rules.ts';

/** The button in the top bar that opens the help of the screen. */

const QUESTION_MARK = 'M9.3 9.6a2.7 2.7 0 1 1 4.3 2.2c-1 .8-1.6 1.2-1.6 2.3M12 17v.1';

const helpButton = () => html`
  <button
    class="btn ghost icon help"
    data-a="helpopen"
    title="${L('مساعدة', 'Help')}"
    aria-label="${L('مساعدة هذه الشاشة', 'Help for this screen')}"
  >
    ${ico('help', 18)}
  </button>
`;

export function install(): void {
  IC['help'] = `M12 3a9 9 0 1 1 0 18 9 9 0 0 1 0-18z${QUESTION_MARK}`;
  const known: readonly string[] = HELP_ROUTES;
  // The route is checked inside the callback, not once at installation, so the answer follows the
  // screen that is open at the time.
  BAR_BUTTONS.add('help', () => (known.includes(UI.route) ? helpButton() : undefined));
  actionsOnDemand(null, ['helpopen'], () => import('./help-panel.ts'));
}
