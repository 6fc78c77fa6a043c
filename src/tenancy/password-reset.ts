import { type Html, html, NONE } from '../kernel/html.ts';
import { morph } from '../kernel/morph.ts';
import { L } from '../kernel/texts.ts';
import { fld, inp, v } from '../shell/fields.ts';
import { renderLogin } from '../shell/frame.ts';
import { ACT } from '../shell/registries.ts';
import { EDITION } from './edition.ts';
import { newPasswordFields } from './password-fields.ts';
import { cardError, drawCard, startForm } from './sign-in.ts';

export const sendButton = (label: string): Html => html`<button class="btn primary" id="f_btn">${label}</button>`;

/** The fields to reset a password with a recovery code. */
export const recoveryFields = (): Html => html`
  ${fld(L('رمز الاسترداد', 'Recovery code'), inp('f_code', '', { ltr: true, ph: 'XXXX-XXXX-XXXX' }))}
  ${newPasswordFields()}
  ${sendButton(L('تعيين كلمة المرور', 'Set new password'))}
`;

/** Replaces the fields below the login name. */
export const showFields = (fields: Html): void => morph(document.getElementById('f_more') as HTMLElement, fields);

export const backButton = (): Html =>
  html`<button class="link" id="f_back" data-a="f_back">${L('→', '←')} ${L('العودة لتسجيل الدخول', 'Back to sign in')}</button>`;

/** The card for a forgotten password: text above the form, fields below the login name, and what submitting does. */
export function drawForgot(above: Html, fields: Html, run: () => Promise<unknown>, below: Html = NONE): void {
  drawCard(
    48,
    NONE,
    html`
      <h1>${L('استعادة كلمة المرور', 'Reset your password')}</h1>
      ${above}
      ${cardError}
      <form id="fform">
        ${fld(L('البريد الإلكتروني أو اسم المستخدم', 'Email or username'), inp('f_id', v('u_user'), { ltr: true, auto: 'username' }))}
        <div id="f_more">${fields}</div>
      </form>
      ${backButton()}
      ${below}
    `,
  );
  startForm('fform', run);
}

export function install(): void {
  ACT.add(null, { forgot: () => EDITION.accounts.renderForgot(), f_back: () => renderLogin() });
}
