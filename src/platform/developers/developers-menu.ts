import { type Html, html } from '../../kernel/html.ts';
import { UI } from '../../kernel/state.ts';
import { L } from '../../kernel/texts.ts';
import { refresh } from '../../shell/frame.ts';
import { tell } from '../../shell/messages.ts';
import { later } from '../../shell/on-demand.ts';
import { addSection } from '../../shell/settings/settings.ts';

/** The settings for other systems that work with the company's books. */

const KEY = 'api';

let section: (() => Html) | undefined;

const load = later(
  () => import('./developer-section.ts'),
  ({ developerSection }) => {
    section = developerSection;
    if (UI.route === 'setup' && UI.set === KEY) refresh();
  },
);

function body(): Html {
  if (section) return section();
  load().catch(tell);
  return html`<div class="empty late" role="status">${L('جارٍ التحميل…', 'Loading…')}</div>`;
}

export const install = (): void => addSection({ key: KEY, ar: 'الربط البرمجي (API)', en: 'Developers (API)', body }, 'invset');
