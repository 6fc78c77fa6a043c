import { type Html, html, NONE } from '../../kernel/html.ts';
import { CURU, OWNER } from '../../kernel/state.ts';
import { fail, L } from '../../kernel/texts.ts';
import { put, v } from '../../shell/fields.ts';
import { renderLogin } from '../../shell/frame.ts';
import { toast } from '../../shell/messages.ts';
import { ACT } from '../../shell/registries.ts';
import { seg } from '../../shell/tables/filters.ts';
import { chosenPassword, newPasswordFields } from '../../tenancy/password-fields.ts';
import { backButton, drawForgot, recoveryFields, sendButton, showFields } from '../../tenancy/password-reset.ts';
import { showRecoveryCode } from '../../tenancy/recovery.ts';
import { cardError, drawCard, loginHTML, startForm } from '../../tenancy/sign-in.ts';
import { call } from '../connection.ts';
import type { Reply } from '../contract.ts';
import { RESET } from './reset-links.rules.ts';
import { leave, signOut } from './session.ts';

/** Replaces a forgotten password, by a mailed link or the recovery code. */

/** The reset that is described above the sign-in form, until somebody signs in. */
let lastReset: Reply<'POST /api/auth/reset'> | undefined;
export const forgetReset = (): void => {
  lastReset = undefined;
};

/** The new recovery code, and what has ended with the earlier password. */
function resetNote({ code, ended }: Reply<'POST /api/auth/reset'>): Html {
  const all = [
    L('الجلسات المفتوحة', 'open sessions'),
    code && L('رمز الاسترداد السابق', 'the earlier recovery code'),
    ended?.twoStep && L('التحقق بخطوتين', 'two-step verification'),
    !!ended?.keys && L('مفاتيح API وروابط الإشعارات', 'API keys and webhooks'),
  ].filter((entry) => !!entry);
  return html`
    <div class="note" role="status">
      <p>${L('انتهت صلاحية ', 'No longer valid: ')}${all.join(L(' و', ', '))}.</p>
      ${
        !!ended?.users &&
        html`<p>${L('راجع من يدخل إلى شركتك في شاشة المستخدمين.', 'Check under Users who else can sign in to your company.')}</p>`
      }
    </div>
    ${
      code &&
      html`
        <div class="cred">
          <div>${L('رمز الاسترداد الجديد، احفظه في مكان آمن:', 'Your new recovery code. Keep it somewhere safe:')}</div>
          <div><span class="num key" id="reccode">${code}</span></div>
        </div>
      `
    }
  `;
}

/** Draws the sign-in card with the username filled in, after the password was replaced. */
function signInAs(username: string, message: string): void {
  renderLogin();
  put('u_user', username);
  document.getElementById('u_pw')?.focus();
  toast(message);
}

type Way = 'link' | 'code';

/** The fields after the login. */
function fieldsFor(way: Way): Html {
  const ways = [
    ['link', L('أرسل لي رابطاً', 'Email me a link')],
    ['code', L('لدي رمز استرداد', 'I have a recovery code')],
  ] as const;
  return html`${seg('f_way', ways, way)}${way === 'code' ? recoveryFields() : sendButton(L('إرسال الرابط', 'Send link'))}`;
}

async function recover(): Promise<void> {
  const login = v('f_id');
  if (!login) fail('أدخل البريد أو اسم المستخدم', 'Enter your email or username');
  if (!document.getElementById('f_code')) {
    await call('POST /api/auth/forgot', { login });
    const note = document.getElementById('f_note');
    if (note) note.hidden = false;
    return;
  }
  const password = chosenPassword('f_pw', 'f_pw2');
  const { code, username } = await call('POST /api/auth/recover', { login, code: v('f_code'), password });
  showRecoveryCode(code, { username }, () =>
    signInAs(username, L('تم تعيين كلمة المرور الجديدة. سجّل الدخول', 'New password set. Please sign in')),
  );
}

/** The card for a forgotten password. */
export const renderForgot = (): void =>
  drawForgot(
    html`
      <p class="hint">${L('برابط على البريد أو برمز الاسترداد', 'By email link or with your recovery code')}</p>
      <div class="note" id="f_note" role="status" hidden>
        ${L(
          'إذا كان الحساب موجوداً ومرتبطاً ببريد، سيصلك رابط تعيين كلمة المرور خلال دقائق. الرابط صالح 30 دقيقة.',
          'If the account exists and has an email, a reset link will arrive in a few minutes. It is valid for 30 minutes.',
        )}
      </div>
    `,
    fieldsFor('link'),
    recover,
  );

/** Removes the token from the address after the link was used or has expired. */
const forgetLink = (): void => history.replaceState(null, '', location.pathname);

/** The form behind a mailed link. */
export function renderReset(token: string): void {
  drawCard(
    48,
    NONE,
    html`
      <h1>${L('تعيين كلمة مرور جديدة', 'Set a new password')}</h1>
      ${cardError}
      <form id="rform">
        ${newPasswordFields()}
        ${sendButton(L('حفظ كلمة المرور', 'Save password'))}
      </form>
      ${backButton()}
    `,
  );
  startForm('rform', async () => {
    const password = chosenPassword('f_pw', 'f_pw2');
    lastReset = await call('POST /api/auth/reset', { token, password });
    forgetLink();
    signInAs(lastReset.username, L('تم تعيين كلمة المرور. سجّل الدخول', 'Password set. Please sign in'));
  });
}

/** The token of a reset link, when the page was opened with one. */
export const resetToken = (): string => (location.hash.startsWith(RESET) ? location.hash.slice(RESET.length) : '');

/** Called once, when the page starts. When a reset link is opened in this tab, the current user is signed out first. */
export function watchResetLinks(): void {
  addEventListener('hashchange', () => {
    const token = resetToken();
    if (!token) return;
    // The frame handles the change of the address first.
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
  loginHTML.wrap('reset', (earlier) => () => html`${lastReset && resetNote(lastReset)}${earlier()}`);
  ACT.wrap('f_back', 'cloud', (earlier) => (button) => {
    if (resetToken()) forgetLink();
    return earlier(button);
  });
  ACT.add(null, { f_way: (button) => showFields(fieldsFor(button.dataset['v'] as Way)) });
}
