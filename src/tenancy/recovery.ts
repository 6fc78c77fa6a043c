/*
 * Shows recovery codes and sign-in details in dialogs and lets signed-in people get a code of
 * their own. A click on one of the buttons drawn here runs the action of the same name that
 * `install` registers. The two actions that make a code ask for the password first, pass it to the
 * edition's accounts, store the returned fields in the account and then show the code. The code
 * itself goes only to the dialog, while the account receives `fields`.
 */
import { keep } from '../kernel/atomic.ts';
import { type Html, html } from '../kernel/html.ts';
import { CURU, OWNER, S, STAFF } from '../kernel/state.ts';
import { L, nm } from '../kernel/texts.ts';
import { type AuditAction, audit } from '../ledger/audit.ts';
import { closeButton, closeModal, openModal } from '../shell/dialog.ts';
import { copyText } from '../shell/downloads/deliver.ts';
import { fld, inp, v } from '../shell/fields.ts';
import { attempt, saved } from '../shell/guard.ts';
import { ico } from '../shell/icons.ts';
import { ACT } from '../shell/registries.ts';
import { EDITION } from './edition.ts';
import { withPassword } from './own-password.ts';
import { emailForm } from './passwords.rules.ts';
import type { AccountRecord } from './records.ts';
import { hasServer } from './server-calls.ts';

/**
 * What `recdone` runs for the code on display. It is kept here because the button in the dialog
 * carries only the name of its action.
 */
let confirmed: (() => void) | undefined;

/** Shows a new recovery code, once. `then` runs when the user has confirmed that it is saved. */
export function showRecoveryCode(code: string, account: Partial<AccountRecord>, then?: () => void): void {
  openModal({
    title: L('رمز استرداد الحساب', 'Account recovery code'),
    cls: 'mid',
    once: true,
    body: html`
      <p class="hint">
        ${L(
          'احفظ هذا الرمز في مكان آمن (اطبعه أو صوّره أو احفظه في مدير كلمات المرور). ستحتاجه مع بريدك الإلكتروني لاستعادة كلمة المرور إذا نسيتها. لن يظهر مرة أخرى.',
          'Keep this code somewhere safe (print it, photograph it or store it in a password manager). You need it with your email to reset a forgotten password. It will not be shown again.',
        )}
      </p>
      <div class="cred">
        <div>
          <b>${nm(account)}</b>
          <span class="num">${account.email || account.username}</span>
        </div>
        <div><span class="num key" id="reccode">${code}</span></div>
      </div>
    `,
    foot: html`
      <button class="btn primary" data-a="copyrec">${ico('copy', 16)}${L('نسخ الرمز', 'Copy code')}</button>
      <span class="sp"></span>
      <button class="btn" data-a="recdone">${L('حفظته، متابعة', 'I saved it, continue')}</button>
    `,
  });
  // Assigned even when `then` is missing, so that the callback of an earlier code cannot run after
  // this one is confirmed.
  confirmed = then;
}

/** Shows the sign-in details of a new account, once, so that they can be passed on to its user. */
export function showSignInDetails(o: {
  title: string;
  hint: string;
  username: string;
  password: string;
  code?: string | undefined;
}): void {
  // Each row holds exactly a caption and a value, on which `copycred` relies when it turns the
  // rows into text.
  const row = (label: string, value: string, classes?: string): Html => html`
    <div>
      <dt>${label}</dt>
      <dd${classes && html` class="${classes}"`}><span class="num">${value}</span></dd>
    </div>
  `;
  openModal({
    title: o.title,
    once: true,
    body: html`
      <p class="hint">${o.hint}</p>
      <dl class="cred" id="credbox">
        ${
          hasServer()
            ? row(L('رابط الدخول', 'Sign-in link'), location.origin)
            : row(L('رابط الدخول', 'Sign-in'), L('نفس رابط النظام', 'Same system link'))
        }
        ${row(L('اسم المستخدم', 'Username'), o.username)}
        ${row(L('كلمة المرور المؤقتة', 'Temporary password'), o.password)}
        ${o.code && row(L('رمز الاسترداد', 'Recovery code'), o.code, 'key')}
      </dl>
    `,
    foot: html`
      <button class="btn primary" data-a="copycred">${ico('copy', 16)}${L('نسخ البيانات', 'Copy details')}</button>
      ${closeButton(L('تم', 'Done'))}
    `,
  });
}

/** Makes a new recovery code for the signed-in user. Nobody gets that of another one: it would open the account for ever. */
export const recoveryButton = (): Html =>
  html`<button class="btn" data-a="usernewrec">${L('رمز استرداد جديد', 'New recovery code')}</button>`;

/** Asks for an e-mail address and creates a recovery code when the user has none. */
export function securityCheck(): void {
  // Both parts must be there to skip the question: an account with an address but no `recHash` is
  // still asked, and finds its address filled in. Owners and staff have no `CURU` and are never
  // asked here.
  if (!CURU || (CURU.email && CURU.recHash)) return;
  openModal({
    title: L('أكمل بيانات أمان حسابك', 'Complete your account security'),
    cls: 'mid',
    body: html`
      <p class="hint">
        ${L(
          'اربط حسابك ببريدك الإلكتروني ليُستخدم في استعادة كلمة المرور، وسيُنشأ لك رمز استرداد.',
          'Link your account to your email for password recovery. A recovery code will be created for you.',
        )}
      </p>
      ${fld(L('البريد الإلكتروني', 'Email'), inp('sc_email', CURU.email, { type: 'email', ltr: true, auto: 'email', enter: 'scsave' }), '', true)}
    `,
    foot: html`
      <button class="btn primary" data-a="scsave">${L('حفظ وإنشاء رمز الاسترداد', 'Save and create recovery code')}</button>
      ${closeButton(L('لاحقاً', 'Later'))}
    `,
  });
}

/** Stores the new recovery code of an account and shows it, once. */
function showNewCode(account: AccountRecord, code: string, fields: object, act: AuditAction, what: string): void {
  // The fields are stored and `saved` is called before the dialog opens, so the code on display
  // belongs to an account that already has its new fields. The audit entry is left out for owners
  // and staff, who work without `CURU`.
  Object.assign(keep(account), fields);
  if (CURU) audit(act, what, account.username);
  saved();
  showRecoveryCode(code, account);
}

export function install(): void {
  ACT.add(null, {
    copyrec: () => copyText(document.getElementById('reccode') as HTMLElement),
    copycred() {
      const box = document.getElementById('credbox') as HTMLElement;
      // Joins the caption and value of each row, so the username `sara` becomes the line
      // "Username: sara". The captions are copied in the language on display.
      const lines = [...box.children].map((row) => Array.from(row.children, (cell) => cell.textContent).join(': '));
      return copyText(box, lines.join('\n'));
    },
    recdone: (button) =>
      attempt(button, async () => {
        // Closed first, because the callback may open a dialog of its own, which would otherwise
        // be closed again at once.
        closeModal();
        confirmed?.();
      }),
    scsave: (button) =>
      attempt(button, async () => {
        // Small letters are made before the check and the call, so the same spelling is checked,
        // sent and stored.
        const email = v('sc_email').toLowerCase();
        emailForm(email);
        // The callback gets a second value besides the password, which `secure` needs too. Without
        // a result, nothing is stored or shown.
        const secured = await withPassword((password, code) => EDITION.accounts.secure(email, password, code));
        // `email` stands after the spread fields, so the address that was checked wins over one
        // that `fields` might hold. `CURU` is looked at again because the session may have ended
        // during the wait.
        if (CURU && secured) showNewCode(CURU, secured.code, { ...secured.fields, email }, 'edit', 'security');
      }),
    usernewrec: (button) =>
      attempt(button, async () => {
        // Only the password is passed on, no account: the code is always for the person who is
        // signed in.
        const renewed = await withPassword((password) => EDITION.accounts.newRecoveryCode(password));
        // The list of users may have been replaced while the request was running.
        const account = CURU ? S.users.find(({ id }) => id === CURU?.id) : (OWNER ?? STAFF);
        // When the user is no longer in the list, no account is found, and the code is neither
        // stored nor shown.
        if (account && renewed) showNewCode(account, renewed.code, renewed.fields, 'reset', 'recovery code');
      }),
  });
}
