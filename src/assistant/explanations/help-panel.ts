import { call } from '../../cloud/connection.ts';
import { type Html, html } from '../../kernel/html.ts';
import { redraw } from '../../kernel/morph.ts';
import { UI } from '../../kernel/state.ts';
import { L } from '../../kernel/texts.ts';
import { mailAddress } from '../../platform/website/contact-links.rules.ts';
import { openModal } from '../../shell/dialog.ts';
import { ico } from '../../shell/icons.ts';
import { hasServer } from '../../tenancy/server-calls.ts';
import { HELP, type HelpEntry } from './help.rules.ts';

/** The help dialog of a screen. */

const entries = new Map<string, HelpEntry>(Object.entries(HELP));

const mailHint = (mailbox: string): Html => html`
  ${L('تحتاج مساعدة أكثر؟ راسل فريق ترقل على ', 'Need more help? Email the Tarqel team at ')}
  <a class="link" href="${mailAddress(mailbox)}" dir="ltr">${mailbox}</a>
`;

/** Adds the address of the support team to the open dialog, if the operator has named one. */
async function showMailbox(): Promise<void> {
  const { support } = await call('GET /api/public/config');
  if (support) redraw('helpmail', mailHint(support));
}

function helpDialog({ title, summary, steps }: HelpEntry): void {
  openModal({
    title: html`${ico('help', 18)} ${L(...title)}`,
    cls: 'mid',
    body: html`
      <p class="muted">${L(...summary)}</p>
      <ol class="steps">${steps.map((step) => html`<li><span>${L(...step)}</span></li>`)}</ol>
      <p class="hint" id="helpmail"></p>
    `,
    foot: html`<button class="btn primary" data-a="close">${L('تم', 'Done')}</button>`,
  });
}

/** Opens the help of the current screen. */
export function openHelp(): void {
  const entry = entries.get(UI.route);
  if (!entry) return;
  helpDialog(entry);
  // The help is complete without the address.
  if (hasServer()) showMailbox().catch(() => undefined);
}
