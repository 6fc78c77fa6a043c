import { type Html, html, NONE } from '../kernel/html.ts';
import { morph } from '../kernel/morph.ts';
import { operation } from '../kernel/operation.ts';
import { fail, L } from '../kernel/texts.ts';
import { fld, inp, raw, v } from '../shell/fields.ts';
import { renderLogin } from '../shell/frame.ts';
import { saved } from '../shell/guard.ts';
import { toast } from '../shell/messages.ts';
import { ACT } from '../shell/registries.ts';
import { findAccounts, type PlatformAccount, persistAccount } from './accounts.ts';
import { chosenPassword, codeFits, newPassword, setRecovery } from './credentials.ts';
import { showRecoveryCode } from './recovery.ts';
import { cardError, countFailure, drawCard, enterAccount, forgetFailures, refuseWhileLocked, startForm } from './sign-in.ts';
import { pAudit } from './stores.ts';

async function find(): Promise<PlatformAccount> {
  refuseWhileLocked();
  const found = findAccounts(v('f_id')).filter(({ u }) => u.active !== false);
  const [account] = found;
  if (found.length > 1)
    fail(
      'هذا البريد مرتبط بأكثر من حساب (مالك المنصة وحساب شركة). اكتب اسم المستخدم بدلاً منه',
      'This email is linked to more than one account (platform owner and a company account). Enter the username instead',
    );
  if (!account) fail('لا يوجد حساب نشط بهذا البريد أو اسم المستخدم', 'No active account matches that email or username');
  if (!account.u.recHash)
    fail(
      'ليس لهذا الحساب رمز استرداد. اطلب من مدير النظام تعيين كلمة مرور جديدة لك',
      'This account has no recovery code. Ask your administrator to set a new password',
    );
  return account;
}

async function reset(account: PlatformAccount): Promise<void> {
  refuseWhileLocked();
  const { u } = account;
  if (!(await codeFits(u, raw('f_code')))) {
    countFailure();
    fail('رمز الاسترداد غير صحيح', 'Recovery code is incorrect');
  }
  Object.assign(u, await newPassword(chosenPassword('f_pw', 'f_pw2')));
  forgetFailures();
  const code = await setRecovery(u);
  persistAccount(account);
  pAudit('reset', `password ${u.username}`);
  saved();
  showRecoveryCode(code, u, () => {
    enterAccount(account);
    toast(L('تم تعيين كلمة المرور الجديدة', 'New password set'));
  });
}

/** A new password, typed twice. */
export const newPasswordFields = (): Html => {
  const secret = { type: 'password', ltr: true, auto: 'new-password' };
  return html`${fld(L('كلمة المرور الجديدة', 'New password'), inp('f_pw', '', secret))}${fld(L('تأكيد كلمة المرور', 'Confirm password'), inp('f_pw2', '', secret))}`;
};

export const sendButton = (label: string): Html => html`<button class="btn primary" id="f_btn">${label}</button>`;

/** What proves with a recovery code whose the account is, and the new password. */
export const recoveryFields = (): Html =>
  html`${fld(L('رمز الاسترداد', 'Recovery code'), inp('f_code', '', { ltr: true, ph: 'XXXX-XXXX-XXXX' }))}${newPasswordFields()}${sendButton(L('تعيين كلمة المرور', 'Set new password'))}`;

/** Replaces what the form holds besides the login. */
export const showFields = (fields: Html): void => morph(document.getElementById('f_more') as HTMLElement, fields);

export const backButton = (): Html =>
  html`<button class="link" id="f_back" data-a="f_back">${L('→', '←')} ${L('العودة لتسجيل الدخول', 'Back to sign in')}</button>`;

/** The card for a forgotten password: what it says above its form, what the form holds besides the login, what it does. */
export function drawForgot(above: Html, fields: Html, run: () => Promise<unknown>, below: Html = NONE): void {
  drawCard(
    48,
    NONE,
    html`<h1>${L('استعادة كلمة المرور', 'Reset your password')}</h1>${above}${cardError}
      <form id="fform">${fld(L('البريد الإلكتروني أو اسم المستخدم', 'Email or username'), inp('f_id', '', { ltr: true, auto: 'username' }))}<div id="f_more">${fields}</div></form>
      ${backButton()}${below}`,
  );
  startForm('fform', run);
}

/** Asks first whose password it is, then for the recovery code and a new one. */
export const renderForgot = operation('renderForgot', (): void => {
  let account: PlatformAccount | undefined;
  drawForgot(
    html`<p class="hint">${L('بالبريد الإلكتروني ورمز الاسترداد', 'With your email and recovery code')}</p>`,
    sendButton(L('متابعة', 'Continue')),
    async () => {
      if (account) {
        await reset(account);
        return;
      }
      account = await find();
      (document.getElementById('f_id') as HTMLInputElement).readOnly = true;
      showFields(recoveryFields());
      document.getElementById('f_code')?.focus();
    },
    html`<p class="hint">${L(
      'هذه النسخة التجريبية تعمل داخل المتصفح بدون خادم بريد، لذلك تتم الاستعادة برمز الاسترداد. في الإصدار السحابي يصلك رمز التحقق على بريدك.',
      'This preview runs in the browser without a mail server, so recovery uses your recovery code. In the cloud release a code is emailed to you.',
    )}</p>`,
  );
});

export function install(): void {
  ACT.add(null, { forgot: () => renderForgot(), f_back: () => renderLogin() });
}
