import { html } from '../../kernel/html.ts';
import { setHtml } from '../../kernel/morph.ts';
import { CURU } from '../../kernel/state.ts';
import { errMsg, fail, L } from '../../kernel/texts.ts';
import { audit } from '../../ledger/audit.ts';
import { mark } from '../../shell/cells.ts';
import { closeModal, closeNotice } from '../../shell/dialog.ts';
import { fld, inp, raw, v } from '../../shell/fields.ts';
import { render } from '../../shell/frame.ts';
import { attempt } from '../../shell/guard.ts';
import { toast } from '../../shell/messages.ts';
import { ACT } from '../../shell/registries.ts';
import { closeBooks, save, setSession, writePointer } from '../../tenancy/stores.ts';
import { mfaPrompt } from '../../tenancy/two-step.ts';
import { call } from '../connection.ts';
import type { BootstrapReply, Reply } from '../contract.ts';
import { announce } from '../notices.ts';
import { CLOUD, clearCloud, hasUnsent, SESSION_LOST, setSessionLost, unsaved } from '../state.ts';
import { afterBoot, hydrate, prepLogin } from '../sync/hydration.ts';
import { flushNow, schedFlush, sessionLost } from '../sync/queue.ts';
import { isSignOutPending, rememberSignOut } from './pending-sign-out.ts';
import { rememberPassword, showGate } from './sign-in-gate.ts';

/** Signing in and out, and continuing after the server has ended the session. */

export const drawLoading = (): void =>
  setHtml(
    document.getElementById('root') as HTMLElement,
    html`
      <main class="login">
        <section class="lcard">
          <div class="empty">${mark(56)}${L('جارٍ التحميل…', 'Loading…')}</div>
        </section>
      </main>
    `,
  );

/** Signs in at the server. Returns undefined when the user cancels the second step. */
async function authenticate(login: string, password: string): Promise<BootstrapReply | undefined> {
  const reply = await call('POST /api/auth/login', { login, password });
  const boot = 'boot' in reply ? reply.boot : ((await mfaPrompt(reply.ticket)) as Reply<'POST /api/auth/mfa'> | undefined)?.boot;
  if (boot?.gate === 'password') rememberPassword(password);
  return boot;
}

/** Opens the first screen after a sign-in. */
export function begin(boot: BootstrapReply): Promise<void> {
  writePointer(null);
  rememberSignOut(false);
  hydrate(boot);
  return afterBoot(true);
}

export async function signInAtServer(login: string, password: string): Promise<void> {
  const boot = await authenticate(login, password);
  if (boot) await begin(boot);
}

/** Ends the session on the server. If it can't be reached, the page tries again at its next start. */
export async function endServerSession(): Promise<void> {
  rememberSignOut(true);
  try {
    await call('POST /api/auth/logout', {});
    rememberSignOut(false);
  } catch {}
}

/** Ends the server's session when an earlier sign-out didn't reach it. */
export async function finishSignOut(): Promise<void> {
  if (isSignOutPending()) await endServerSession();
}

/** Closes the dialog that asks for the password of a lost session. */
function closeQuestion(): void {
  if (document.getElementById('sl_pw')) closeNotice();
}

/** Clears the session and all its data. */
export async function leave(): Promise<void> {
  closeQuestion();
  setSession(null);
  closeBooks();
  closeModal();
  clearCloud();
  drawLoading();
  await prepLogin();
}

/** Continues a sign-out that waits for the user's decision about unsaved changes. */
let continueSignOut: (() => void) | undefined;

/** Uploads all changes and signs out; `then` draws the next screen. When something can't be uploaded, the user decides. */
export async function signOut(then: () => void): Promise<void> {
  await flushNow();
  const go = async (): Promise<void> => {
    if (CURU && !SESSION_LOST) {
      audit('logout', 'session', CURU.username);
      save();
      await flushNow();
    }
    // After a lost session, the cookie may belong to a new session of another tab: don't end that one.
    if (!SESSION_LOST) await endServerSession();
    await leave();
    then();
  };
  if (!hasUnsent()) return go();
  continueSignOut = go;
  announce({
    title: L('تغييرات لم تُحفظ بعد', 'Changes not saved yet'),
    body: html`
      <p>
        ${L(
          'لم تصل آخر تغييراتك إلى الخادم. إذا خرجت الآن فستفقدها.',
          'Your last changes have not reached the server. If you sign out now, they are lost.',
        )}
      </p>
    `,
    foot: html`
      <button class="btn primary" data-a="close">${L('البقاء', 'Stay')}</button>
      <span class="sp"></span>
      <button class="btn danger" data-a="leavego">${L('الخروج دون حفظ', 'Sign out without saving')}</button>
    `,
  });
}

/** Asks for the password of the account whose session has ended. In support mode, that is the operator's account. */
function askAgain(): void {
  if (SESSION_LOST && document.getElementById('notice')) return;
  setSessionLost(true);
  const username = inp('sl_user', CLOUD.me?.username, { ltr: true, auto: 'username', enter: 'slgo' });
  const password = inp('sl_pw', '', { type: 'password', ltr: true, auto: 'current-password', enter: 'slgo' });
  announce({
    title: L('انتهت الجلسة', 'Session ended'),
    body: html`
      <p class="hint">
        ${L(
          'انتهت جلستك. أدخل كلمة المرور للمتابعة، ولن تفقد ما لم يُحفظ بعد.',
          'Your session ended. Enter your password to continue; unsaved work is kept.',
        )}
      </p>
      <div class="fgrid">
        ${fld(L('اسم المستخدم', 'Username'), username)}
        ${fld(L('كلمة المرور', 'Password'), password)}
      </div>
    `,
    foot: html`
      <button class="btn primary" data-a="slgo">${L('متابعة', 'Continue')}</button>
      <span class="sp"></span>
      <button class="btn ghost" data-a="slout">${L('تسجيل الخروج', 'Sign out')}</button>
    `,
  });
  document.getElementById('sl_pw')?.focus();
}

/** Signs in again after a lost session. Only possible with the same account, as the page still shows its data. */
async function resume(): Promise<void> {
  const boot = await authenticate(v('sl_user'), raw('sl_pw'));
  if (boot && boot.me.id !== CLOUD.me?.id) {
    await endServerSession();
    fail('سجّل الدخول بالحساب نفسه للمتابعة، أو سجّل الخروج', 'Sign in with the same account to continue, or sign out');
  }
  if (!boot) return;
  rememberSignOut(false);
  setSessionLost(false);
  closeQuestion();
  toast(L('تم تسجيل الدخول، جارٍ الحفظ', 'Signed in, saving now'));
  schedFlush(0);
  // An administrator has reset the password in the meantime.
  if (boot.gate) showGate(boot.gate, boot.kind);
}

/** The user's own sign-out. */
export async function logout(): Promise<void> {
  // The session is lost and there are unsaved changes: ask for the password instead of discarding them.
  if (SESSION_LOST && unsaved()) askAgain();
  else await signOut(render);
}

export function install(): void {
  sessionLost.wrap('cloud', () => (error) => {
    if (error.data.code !== 'inactive') {
      askAgain();
      return;
    }
    const lost = unsaved() ? L('. لم تُحفظ آخر تغييراتك', '. Your last changes were not saved') : '';
    void leave()
      .then(render)
      .then(() => toast(errMsg(error) + lost, true));
  });
  ACT.add(null, {
    slgo: (button) =>
      attempt(button, () =>
        resume().finally(() => {
          // Open the dialog again: that of the second step has replaced it.
          if (SESSION_LOST) askAgain();
        }),
      ),
    async slout() {
      const lost = unsaved();
      await leave();
      render();
      if (lost) toast(L('لم تُحفظ آخر تغييراتك', 'Your last changes were not saved'), true);
    },
    leavego() {
      closeNotice();
      continueSignOut?.();
    },
  });
}
