/*
 * Resets a forgotten password with a recovery code, in two steps on one card. The first submission
 * finds a single active account that has a recovery code; the second checks the code, replaces
 * password and code together, and saves. Wrong codes share their failure count and lock with
 * sign-in. The account opens only from the callback given to showRecoveryCode.
 */
import { html } from '../kernel/html.ts';
import { fail, L } from '../kernel/texts.ts';
import { raw, v } from '../shell/fields.ts';
import { saved } from '../shell/guard.ts';
import { toast } from '../shell/messages.ts';
import { findAccounts, type PlatformAccount, persistAccount } from '../tenancy/accounts.ts';
import { chosenPassword } from '../tenancy/password-fields.ts';
import { drawForgot, recoveryFields, sendButton, showFields } from '../tenancy/password-reset.ts';
import { showRecoveryCode } from '../tenancy/recovery.ts';
import { pAudit } from '../tenancy/stores.ts';
import { codeFits, newPassword, newRecovery } from './credentials.ts';
import { countFailure, enterAccount, forgetFailures, refuseWhileLocked } from './sign-in.ts';

function find(): PlatformAccount {
  refuseWhileLocked();
  // Inactive accounts drop out before the count below, so one that shares the address doesn't make
  // it ambiguous. A missing active flag counts as active.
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
  // Checked again here, since wrong codes entered after the account was found can start the lock.
  refuseWhileLocked();
  const { u } = account;
  if (!(await codeFits(u, raw('f_code')))) {
    countFailure();
    fail('رمز الاسترداد غير صحيح', 'Recovery code is incorrect');
  }
  const password = await newPassword(chosenPassword('f_pw', 'f_pw2'));
  forgetFailures();
  const { code, fields } = await newRecovery();
  // Everything awaited is done by now, so the account gets its new password and recovery code in
  // one step. The new recHash replaces the old one, which ends the code just used.
  Object.assign(u, password, fields);
  persistAccount(account);
  pAudit('reset', `password ${u.username}`);
  saved();
  showRecoveryCode(code, u, () => {
    enterAccount(account);
    toast(L('تم تعيين كلمة المرور الجديدة', 'New password set'));
  });
}

/** The card for a forgotten password asks for the account first, then for its recovery code and a new password. */
export function renderForgot(): void {
  // Remembers the step between submissions. It stays undefined when find() throws, so the next
  // submission searches again; when reset() throws it stays set, and the person can correct the
  // code or password.
  let account: PlatformAccount | undefined;
  drawForgot(
    html`<p class="hint">${L('بالبريد الإلكتروني ورمز الاسترداد', 'With your email and recovery code')}</p>`,
    sendButton(L('متابعة', 'Continue')),
    async () => {
      if (account) {
        await reset(account);
        return;
      }
      account = find();
      (document.getElementById('f_id') as HTMLInputElement).readOnly = true;
      showFields(recoveryFields());
      document.getElementById('f_code')?.focus();
    },
    html`
      <p class="hint">
        ${L(
          'هذه النسخة التجريبية تعمل داخل المتصفح بدون خادم بريد، لذلك تتم الاستعادة برمز الاسترداد. في الإصدار السحابي يصلك رمز التحقق على بريدك.',
          'This preview runs in the browser without a mail server, so recovery uses your recovery code. In the cloud release a code is emailed to you.',
        )}
      </p>
    `,
  );
}
