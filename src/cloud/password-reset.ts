/*
 * Replaces the screen for a forgotten password with a card that offers two ways: asking for a
 * mailed link, or setting a new password at once with a recovery code. One submit handler serves
 * both and tells them apart by the fields on the page. A mailed link brings its token in the hash
 * of the address, which opens a second form for the new password. Both ways of setting a password
 * lead back to the sign-in card with the name filled in.
 */
import { type Html, html, NONE } from '../kernel/html.ts';
import { morph } from '../kernel/morph.ts';
import { CURU, OWNER } from '../kernel/state.ts';
import { fail, L } from '../kernel/texts.ts';
import { fld, inp, put, v } from '../shell/fields.ts';
import { renderLogin } from '../shell/frame.ts';
import { attempt } from '../shell/guard.ts';
import { toast } from '../shell/messages.ts';
import { ACT } from '../shell/registries.ts';
import { chosenPassword } from '../tenancy/credentials.ts';
import { renderForgot } from '../tenancy/password-reset.ts';
import { showRecoveryCode } from '../tenancy/recovery.ts';
import { api } from '../tenancy/server-calls.ts';
import { drawCard } from '../tenancy/sign-in.ts';
import type { Reply } from './contract.ts';
import { RESET } from './reset-links.rules.ts';
import { leave, signOut } from './session.ts';

/** A forgotten password: by a link that is mailed, or with the recovery code. */

const secret = { type: 'password', ltr: true, auto: 'new-password' };
/**
 * The recovery form and the form behind a link both use these two ids, and both submit handlers
 * read them through `chosenPassword`.
 */
const newPassword = (): Html =>
  html`${fld(L('كلمة المرور الجديدة', 'New password'), inp('f_pw', '', secret))}${fld(L('تأكيد كلمة المرور', 'Confirm password'), inp('f_pw2', '', secret))}`;

const errorBox = html`<div class="err" role="alert" hidden></div>`;

/** The sign-in card with the name filled in, after a new password. */
function signInAs(username: string, message: string): void {
  // The card has to be drawn first: the name and the focus go to fields that it contains.
  renderLogin();
  put('u_user', username);
  document.getElementById('u_pw')?.focus();
  toast(message);
}

/**
 * Call it after the card is drawn, since the form must already be in the document. Without
 * `preventDefault` the browser would submit the form itself and load a page.
 */
function onSubmit(id: string, run: () => Promise<unknown>): void {
  const form = document.getElementById(id) as HTMLFormElement;
  form.querySelector('input')?.focus();
  form.onsubmit = (event) => {
    event.preventDefault();
    attempt(form, run);
  };
}

type Way = 'link' | 'code';

/** What the form holds besides the login. */
function fieldsFor(way: Way): Html {
  // Inside a form, a button without `type="button"` would submit it, so choosing a way would
  // already send the request.
  const choice = (one: Way, caption: string): Html =>
    html`<button type="button" data-a="f_way" data-v="${one}"${one === way && html` class="on" aria-pressed="true"`}>${caption}</button>`;
  return html`<div class="seg" role="group">${choice('link', L('أرسل لي رابطاً', 'Email me a link'))}${choice('code', L('لدي رمز استرداد', 'I have a recovery code'))}</div>${
    way === 'code' &&
    html`${fld(L('رمز الاسترداد', 'Recovery code'), inp('f_code', '', { ltr: true, ph: 'XXXX-XXXX-XXXX' }))}${newPassword()}`
  }<button class="btn primary">${way === 'code' ? L('تعيين كلمة المرور', 'Set new password') : L('إرسال الرابط', 'Send link')}</button>`;
}

/**
 * Only the content of `f_more` changes. The login field is outside it, so a name that was typed
 * stays when the way is switched.
 */
const chooseWay = (way: Way): void => morph(document.getElementById('f_more') as HTMLElement, fieldsFor(way));

async function recover(): Promise<void> {
  const login = v('f_id');
  if (!login) fail('أدخل البريد أو اسم المستخدم', 'Enter your email or username');
  // The code field is there only in the `code` way, so without it a link is requested. The reply
  // isn't used, and the note is worded to fit whether or not the account exists. The card may be
  // gone when the request ends, hence the check for the note.
  if (!document.getElementById('f_code')) {
    await api('POST', '/api/auth/forgot', { login });
    const note = document.getElementById('f_note');
    if (note) note.hidden = false;
    return;
  }
  const password = chosenPassword('f_pw', 'f_pw2');
  // The login may be an email address, so the username for the sign-in card comes from the reply.
  const { code, username } = (await api('POST', '/api/auth/recover', {
    login,
    code: v('f_code'),
    password,
  })) as Reply<'POST /api/auth/recover'>;
  showRecoveryCode(code, { username }, () =>
    signInAs(username, L('تم تعيين كلمة المرور الجديدة. سجّل الدخول', 'New password set. Please sign in')),
  );
}

function drawForgot(): void {
  drawCard(
    48,
    NONE,
    html`<h1>${L('استعادة كلمة المرور', 'Reset your password')}</h1><p class="hint">${L('برابط على البريد أو برمز الاسترداد', 'By email link or with your recovery code')}</p>${errorBox}<div class="note" id="f_note" role="status" hidden>${L(
      'إذا كان الحساب موجوداً ومرتبطاً ببريد، سيصلك رابط تعيين كلمة المرور خلال دقائق. الرابط صالح 30 دقيقة.',
      'If the account exists and has an email, a reset link will arrive in a few minutes. It is valid for 30 minutes.',
    )}</div>
      <form id="fform">${fld(L('البريد الإلكتروني أو اسم المستخدم', 'Email or username'), inp('f_id', '', { ltr: true, auto: 'username' }))}<div id="f_more">${fieldsFor('link')}</div></form>
      <button class="link" id="f_back" data-a="f_back">${L('→', '←')} ${L('العودة لتسجيل الدخول', 'Back to sign in')}</button>`,
  );
  onSubmit('fform', recover);
}

/** The form behind a mailed link. */
export function renderReset(token: string): void {
  drawCard(
    48,
    NONE,
    html`<h1>${L('تعيين كلمة مرور جديدة', 'Set a new password')}</h1>${errorBox}<form id="rform">${newPassword()}<button class="btn primary">${L('حفظ كلمة المرور', 'Save password')}</button></form>`,
  );
  onSubmit('rform', async () => {
    const password = chosenPassword('f_pw', 'f_pw2');
    const { username } = (await api('POST', '/api/auth/reset', { token, password })) as Reply<'POST /api/auth/reset'>;
    // Reached only after the password was accepted, so a failed request leaves the token in the
    // address. Afterwards query and hash are gone, and a reload doesn't open this form again.
    // `replaceState` fires no `hashchange`.
    history.replaceState(null, '', location.pathname);
    signInAs(username, L('تم تعيين كلمة المرور. سجّل الدخول', 'Password set. Please sign in'));
  });
}

/** The token of a reset link, when the page was opened with one. */
export const resetToken = (): string => (location.hash.startsWith(RESET) ? location.hash.slice(RESET.length) : '');

/** A reset link that is opened while the page is: whoever is signed in is signed out first. */
export function watchResetLinks(): void {
  addEventListener('hashchange', () => {
    // Read at once, not in the timeout, so the token is kept even if the address changes in
    // between. Other hashes give an empty text and are ignored.
    const token = resetToken();
    if (!token) return;
    // After the frame has followed the address.
    setTimeout(async () => {
      if (CURU || OWNER) await signOut(() => renderReset(token));
      else {
        await leave();
        renderReset(token);
      }
    });
  });
}

export function install(): void {
  // The earlier function is not called: `drawForgot` takes its place entirely.
  renderForgot.wrap('cloud', () => drawForgot);
  // The cast holds because `choice` writes only the two values of `Way` into `data-v`.
  ACT.add({ f_way: (button) => chooseWay(button.dataset['v'] as Way) });
}
