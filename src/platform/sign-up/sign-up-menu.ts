/*
 * Offers self sign-up from the sign-in card while CLOUD.signUp is set. A link in the card and a
 * "signup" parameter in the page's address both end in openForm, which imports the form's module
 * and then renders it. Errors on either way go to tell.
 */
import { CLOUD } from '../../cloud/state.ts';
import { type Html, html } from '../../kernel/html.ts';
import { L } from '../../kernel/texts.ts';
import { renderLogin } from '../../shell/frame.ts';
import { tell } from '../../shell/messages.ts';
import { later } from '../../shell/on-demand.ts';
import { ACT } from '../../shell/registries.ts';
import { LOGIN_BLOCKS } from '../../tenancy/sign-in.ts';

/** The way from the sign-in card to the form with which a company signs itself up. */

const openForm = later(
  () => import('./sign-up-form.ts'),
  ({ renderSignup }) => renderSignup(),
);

const trialBlock = (): Html => html`
  <div class="fresh trial">
    ${L('شركتك لسه مش على ترقل؟', 'Your company is not on Tarqel yet?')}
    <button class="link" data-a="signup">${L('ابدأ تجربتك المجانية', 'Start your free trial')}</button>
  </div>
`;

export function install(): void {
  LOGIN_BLOCKS.add('sign-up', () => (CLOUD.signUp ? trialBlock() : undefined));
  renderLogin.wrap('sign-up', (earlier) => () => {
    earlier();
    if (!CLOUD.signUp || !new URLSearchParams(location.search).has('signup')) return;
    // Takes the query out of the address before the form opens, so that drawing the sign-in card
    // again or reloading the page doesn't open the form a second time.
    history.replaceState(null, '', location.pathname);
    openForm().catch(tell);
  });
  ACT.add(null, { signup: () => openForm().catch(tell) });
}
