/*
 * Hooks the help dialog, the reasons behind figures and the pre-close review into the shell's
 * shared registries. Nothing takes effect until install runs. The route and both actions go
 * through the same screens function, whose dynamic import keeps that module out of the initial
 * load.
 */
import { type Html, html } from '../../kernel/html.ts';
import { UI } from '../../kernel/state.ts';
import { L } from '../../kernel/texts.ts';
import { IC, ico } from '../../shell/icons.ts';
import { xNav } from '../../shell/module-kit.ts';
import { later, onDemand } from '../../shell/on-demand.ts';
import { ACT, BAR_BUTTONS } from '../../shell/registries.ts';
import { HELP_ROUTES } from './help-routes.rules.ts';

/** What leads to the help of a screen, to the reasons behind a figure, and to the review before closing. */

const CIRCLE = 'M12 3a9 9 0 1 1 0 18 9 9 0 0 1 0-18z';
/**
 * Begins with its own absolute move, so appending it to the circle still gives one valid path.
 */
const QUESTION_MARK = 'M9.3 9.6a2.7 2.7 0 1 1 4.3 2.2c-1 .8-1.6 1.2-1.6 2.3M12 17v.1';

const helpButton = (): Html => html`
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
  const screens = () => import('../screens.ts');
  const known: readonly string[] = HELP_ROUTES;
  IC['help'] = CIRCLE + QUESTION_MARK;
  // The route is read whenever the callback runs; one outside the list yields undefined instead of
  // a button.
  BAR_BUTTONS.add('help', () => (known.includes(UI.route) ? helpButton() : undefined));
  xNav('gl', 'bankrec', ['closecheck', 'مراجعة قبل الإقفال', 'Pre-close review', 'check'], 'gl.view');
  onDemand(['closecheck'], screens);
  ACT.add(null, {
    helpopen: later(screens, ({ openHelp }) => openHelp()),
    dxwhy: later(screens, ({ explain }, button: HTMLElement) => explain(button)),
  });
}
