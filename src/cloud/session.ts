import { html } from '../kernel/html.ts';
import { setHtml } from '../kernel/morph.ts';
import { CURU, OWNER } from '../kernel/state.ts';
import { errMsg, fail, L } from '../kernel/texts.ts';
import { audit } from '../ledger/audit.ts';
import { mark } from '../shell/cells.ts';
import { closeModal, closeNotice } from '../shell/dialog.ts';
import { fld, inp, raw, v } from '../shell/fields.ts';
import { render } from '../shell/frame.ts';
import { attempt } from '../shell/guard.ts';
import { toast } from '../shell/messages.ts';
import { ACT } from '../shell/registries.ts';
import { closeBooks, save, setSession, writePointer } from '../tenancy/stores.ts';
import { mfaPrompt } from '../tenancy/two-step.ts';
import { call } from './connection.ts';
import type { BootstrapReply, Reply } from './contract.ts';
import { afterBoot, hydrate, prepLogin } from './hydration.ts';
import { announce } from './notices.ts';
import { flushNow, schedFlush, sessionLost } from './queue.ts';
import { CLOUD, clearCloud, SESSION_LOST, setSessionLost, unsaved } from './state.ts';

/** A session with the server: from the password to the sign-out, and what happens when it ends by itself. */

/** Whether the server has not heard of a sign-out: the next start begins with it. */
function unheard(now?: boolean): boolean {
  const key = 'tarqel.signedout';
  try {
    if (now) localStorage.setItem(key, '1');
    if (now === false) localStorage.removeItem(key);
    return !!localStorage.getItem(key);
  } catch {
    return false;
  }
}

/** While the page has nothing else to show. */
export const drawLoading = (): void =>
  setHtml(
    document.getElementById('root') as HTMLElement,
    html`<main class="login"><section class="lcard"><div class="empty">${mark(56)}${L('جارٍ التحميل…', 'Loading…')}</div></section></main>`,
  );

/** Proves to the server who is there. Nothing when the second step is given up. */
async function enter(login: string, password: string): Promise<BootstrapReply | undefined> {
  const reply = await call('POST /api/auth/login', { login, password });
  if ('boot' in reply) return reply.boot;
  return ((await mfaPrompt(reply.ticket)) as Reply<'POST /api/auth/mfa'> | undefined)?.boot;
}

/** Opens what the server sends to somebody who has just signed in. */
export function begin(boot: BootstrapReply): Promise<void> {
  writePointer(null);
  unheard(false);
  hydrate(boot);
  return afterBoot(true);
}

export async function signInAtServer(login: string, password: string): Promise<void> {
  const boot = await enter(login, password);
  if (boot) await begin(boot);
}

async function endServerSession(): Promise<void> {
  unheard(true);
  try {
    await call('POST /api/auth/logout', {});
    unheard(false);
  } catch {}
}

/** Ends a session whose sign-out the server has not heard of. */
export async function finishSignOut(): Promise<void> {
  if (unheard()) await endServerSession();
}

/** Takes back the question for the password of a lost session. */
function closeQuestion(): void {
  if (document.getElementById('sl_pw')) closeNotice();
}

/** Forgets the session with everything it held. */
export async function leave(): Promise<void> {
  closeQuestion();
  setSession(null);
  closeBooks();
  closeModal();
  clearCloud();
  drawLoading();
  await prepLogin();
}

/** What follows a sign-out that waits for the user's word. */
let leaving: (() => void) | undefined;

/** Uploads what there is and signs out; `then` draws what comes after. When something cannot go up, the user decides. */
export async function signOut(then: () => void): Promise<void> {
  await flushNow();
  const go = async (): Promise<void> => {
    if (CURU && !SESSION_LOST) {
      audit('logout', 'session', CURU.username);
      save();
      await flushNow();
    }
    // The session that the server has now, if any, is that of another tab.
    if (!SESSION_LOST) await endServerSession();
    await leave();
    then();
  };
  if (!unsaved()) return go();
  leaving = go;
  announce({
    title: L('تغييرات لم تُحفظ بعد', 'Changes not saved yet'),
    body: html`<p>${L(
      'لم تصل آخر تغييراتك إلى الخادم. إذا خرجت الآن فستفقدها.',
      'Your last changes have not reached the server. If you sign out now, they are lost.',
    )}</p>`,
    foot: html`<button class="btn primary" data-a="close">${L('البقاء', 'Stay')}</button><span class="sp"></span><button class="btn danger" data-a="leavego">${L('الخروج دون حفظ', 'Sign out without saving')}</button>`,
  });
}

function askAgain(): void {
  if (SESSION_LOST && document.getElementById('notice')) return;
  setSessionLost(true);
  const username = (CURU ?? OWNER ?? CLOUD.me)?.username;
  announce({
    title: L('انتهت الجلسة', 'Session ended'),
    body: html`<p class="hint">${L(
      'انتهت جلستك. أدخل كلمة المرور للمتابعة، ولن تفقد ما لم يُحفظ بعد.',
      'Your session ended. Enter your password to continue; unsaved work is kept.',
    )}</p><div class="fgrid">${fld(L('اسم المستخدم', 'Username'), inp('sl_user', username, { ltr: true, auto: 'username', enter: 'slgo' }))}${fld(L('كلمة المرور', 'Password'), inp('sl_pw', '', { type: 'password', ltr: true, auto: 'current-password', enter: 'slgo' }))}</div>`,
    foot: html`<button class="btn primary" data-a="slgo">${L('متابعة', 'Continue')}</button><span class="sp"></span><button class="btn ghost" data-a="slout">${L('تسجيل الخروج', 'Sign out')}</button>`,
  });
  document.getElementById('sl_pw')?.focus();
}

/** Goes on with the lost session: the page keeps all it has, so nobody else may. */
async function resume(): Promise<void> {
  const boot = await enter(v('sl_user'), raw('sl_pw'));
  if (boot && boot.me.id !== CLOUD.me?.id) {
    await endServerSession();
    fail('سجّل الدخول بالحساب نفسه للمتابعة، أو سجّل الخروج', 'Sign in with the same account to continue, or sign out');
  }
  if (!boot) return;
  unheard(false);
  setSessionLost(false);
  closeQuestion();
  toast(L('تم تسجيل الدخول، جارٍ الحفظ', 'Signed in, saving now'));
  schedFlush(0);
}

/** The user's own sign-out. */
export async function logout(): Promise<void> {
  // Changes that wait for the password of a lost session are not thrown away on the side.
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
          // The second step took the place of the question.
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
      leaving?.();
    },
  });
}
