/*
 * Keeps users behind a cover while the server's bootstrap reply names a gate: a password to
 * replace or two-step verification to switch on. At a gated sign-in, hydrate stores only the
 * account and shows the gate. Finishing a step calls passGate, which asks for a new bootstrap
 * reply and either shows the next gate or opens the page. A call refused in a running session
 * takes the same path, but the page keeps its data. The module's variables carry what must outlast
 * a step: whether data is still to come, the password just typed and a recovery code.
 */
import { type Html, html, NONE } from '../../kernel/html.ts';
import { elementOf } from '../../kernel/morph.ts';
import { errMsg, L } from '../../kernel/texts.ts';
import { closeModal, openModal } from '../../shell/dialog.ts';
import { fld, inp, raw } from '../../shell/fields.ts';
import { renderLogin } from '../../shell/frame.ts';
import { ico } from '../../shell/icons.ts';
import { errorBox, tell, toast } from '../../shell/messages.ts';
import { ACT } from '../../shell/registries.ts';
import { chosenPassword, newPasswordFields } from '../../tenancy/password-fields.ts';
import { showRecoveryCode } from '../../tenancy/recovery.ts';
import { api } from '../../tenancy/server-calls.ts';
import { drawCard, startForm } from '../../tenancy/sign-in.ts';
import { MFA_MORE, type MfaStatus, mfaOffForm, mfaPanel } from '../../tenancy/two-step.ts';
import { CallError, call } from '../connection.ts';
import type { Gate, SessionKind, MfaStatus as StatusAtServer } from '../contract.ts';
import { CLOUD } from '../state.ts';
import { afterBoot, hydrate } from '../sync/hydration.ts';
import { flushNow, schedFlush } from '../sync/queue.ts';

/** What users have to do before they can work: replace a temporary password, or switch on two-step verification. */

declare module '../../tenancy/two-step.ts' {
  // Adds the server's fields as optional ones, so that required, why and policy can be read from
  // the panel's status.
  interface MfaStatus extends Partial<StatusAtServer> {}
}

/** The session has no data yet: the server sends it when nothing is left to do first. */
let isEmpty = false;

/** The temporary password with which the user has just signed in: the gate doesn't ask for it again. */
let temporary = '';
/**
 * Has to be called before the gate is shown, as replacePassword decides while drawing whether to
 * ask for the current password. It stays in memory until it has been changed or the login screen
 * is drawn.
 */
export const rememberPassword = (password: string): void => {
  temporary = password;
};

/** The user's first recovery code, until the page is open. */
let newCode: string | undefined;

/**
 * The element itself records that a gate is up, and its data-for attribute says which one.
 */
const gate = (): HTMLElement | null => document.getElementById('gate');

/**
 * When temporary is empty, as after a reload of the page, the form also asks for the current
 * password in f_old.
 */
const replacePassword = (): Html => html`
  <p class="hint">
    ${L(
      'أنت تستخدم كلمة مرور مؤقتة يعرفها من سلّمها لك.',
      'You are using a temporary password, which is also known to whoever gave it to you.',
    )}
  </p>
  <form class="fgrid" id="gateform">
    ${
      !temporary &&
      fld(
        L('كلمة المرور الحالية', 'Current password'),
        inp('f_old', '', { type: 'password', ltr: true, auto: 'current-password' }),
        'full',
      )
    }
    ${newPasswordFields()}
  </form>
`;

/**
 * The kind is passed in from the boot reply, as a gated start puts only the account into CLOUD.
 */
const switchOn = (kind: SessionKind): Html => html`
  <p class="hint">
    ${
      kind === 'owner' || kind === 'staff'
        ? L(
            'حسابات إدارة المنصة بتوصل لبيانات كل العملاء، فلازم يكون عليها التحقق بخطوتين. هتحتاج تطبيق Google Authenticator أو Microsoft Authenticator على موبايلك.',
            'Platform accounts reach every client’s data, so two-step verification is required. You need Google Authenticator or Microsoft Authenticator on your phone.',
          )
        : L(
            'مدير شركتك طلب إن كل المستخدمين يفعّلوا التحقق بخطوتين. هتحتاج تطبيق Google Authenticator أو Microsoft Authenticator على موبايلك.',
            'Your company admin requires two-step verification for every user. You need Google Authenticator or Microsoft Authenticator on your phone.',
          )
    }
  </p>
  <div id="mfabox"><span class="muted">…</span></div>
`;

/** Covers the page until that is done, or the user signs out. */
export function showGate(what: Gate, kind: SessionKind): void {
  // The same gate again changes nothing, so what the user has typed stays. A different one
  // replaces the gate that is up.
  if (gate()?.dataset['for'] === what) return;
  openGate();
  // The gate has the same panel as the dialog for the account's security.
  if (document.querySelector('#ov #mfabox')) closeModal();
  const isPassword = what === 'password';
  // The save button is outside the form, so its form attribute ties it to gateform.
  document.body.append(
    elementOf(html`
      <div class="ov" id="gate" data-for="${what}">
        <section class="dlg" role="dialog" aria-modal="true" aria-labelledby="gatet">
          <header class="mh">
            ${ico(isPassword ? 'lock' : 'shield', 22)}
            <h2 id="gatet">
              ${
                isPassword
                  ? L('اختر كلمة مرور خاصة بك لتكمل', 'Choose your own password to continue')
                  : L('فعّل التحقق بخطوتين عشان تكمل', 'Switch on two-step verification to continue')
              }
            </h2>
          </header>
          <div class="mb">
            ${errorBox}
            ${isPassword ? replacePassword() : switchOn(kind)}
          </div>
          <footer class="mf">
            ${isPassword && html`<button class="btn primary" form="gateform">${L('حفظ', 'Save')}</button>`}
            <span class="sp"></span>
            <button class="btn ghost" data-a="logout">${L('تسجيل الخروج', 'Sign out')}</button>
          </footer>
        </section>
      </div>
    `),
  );
  // The new gate isn't matched: it has the class ov, but not that id.
  for (const layer of covered()) layer.inert = true;
  // Both need the gate's elements, so they run after it has been added to the document.
  if (isPassword) startForm('gateform', savePassword);
  else void mfaPanel();
}

/** The page and a dialog that was open, which stays as it is. */
const covered = (): NodeListOf<HTMLElement> => document.querySelectorAll<HTMLElement>('#root, #ov');

/**
 * Looks up the layers anew, and does no harm when no gate is up.
 */
function openGate(): void {
  gate()?.remove();
  for (const layer of covered()) layer.inert = false;
}

async function savePassword(): Promise<void> {
  // Follows the same test as replacePassword: f_old is read only when temporary is empty, which is
  // when the form has that field.
  const sent = { current: temporary || raw('f_old'), next: chosenPassword('f_pw', 'f_pw2') };
  // The code is kept for passGate, as another gate may come before the page opens. The parentheses
  // are needed because a statement can't start with a destructuring brace.
  ({ code: newCode } = await call('POST /api/auth/password', sent));
  // Cleared only after success: if the call fails, the form has no field for the current password,
  // and the next attempt still needs this one.
  temporary = '';
  toast(L('تم تغيير كلمة المرور', 'Password changed'));
  await passGate();
}

/** Goes on to what else there is to do, or opens the page. */
async function passGate(): Promise<void> {
  // The server decides what comes next. If the step isn't really done, it names the same gate and
  // showGate leaves everything as it is.
  const boot = await call('GET /api/bootstrap');
  if (boot.gate) {
    showGate(boot.gate, boot.kind);
    return;
  }
  // Has to come before any dialog, as openModal ignores calls while the gate is up.
  openGate();
  // After a gated sign-in, the data arrives only with this reply. Otherwise the page already has
  // its data, and only waiting changes need to go up.
  if (isEmpty) {
    // Also sets isEmpty to false, as this reply has no gate. Without that, afterBoot would draw
    // the empty card again.
    hydrate(boot);
    await afterBoot(true);
  } else schedFlush(0);
  if (newCode) showRecoveryCode(newCode, boot.me);
  // Keeps a later gate from showing the same code again.
  newCode = undefined;
}

/** Shown in place of the form that switches it off. */
const requiredNote = ({ why }: MfaStatus): Html =>
  html`<p class="hint">${
    why === 'platform'
      ? L(
          'التحقق بخطوتين إلزامي على حسابات إدارة المنصة، ومينفعش يتوقف.',
          'Two-step verification is required for platform accounts and cannot be switched off.',
        )
      : L(
          'مدير شركتك جعل التحقق بخطوتين إلزامياً، ومينفعش يتوقف.',
          'Your company admin made two-step verification required, so it cannot be switched off.',
        )
  }</p>`;

const policyBox = (on: boolean): Html => html`
  <div class="sep">
    <label class="chk">
      <input type="checkbox" data-a="mfapol"${on && html` checked`}>
      ${L('إلزام كل مستخدمي الشركة بالتحقق بخطوتين', 'Require two-step verification for every user in the company')}
    </label>
    <p class="hint">
      ${L(
        'من لم يفعّله من المستخدمين يُطلب منه تفعيله عند الدخول، ولا يكمل بدونه. بوابة الموظفين غير مشمولة.',
        'Any user without it is asked to switch it on at sign-in and cannot continue without it. The employee portal is not included.',
      )}
    </p>
  </div>
`;

async function setPolicy(box: HTMLInputElement): Promise<void> {
  // The value of this click, kept for the request, the message and the rollback, whatever happens
  // to the box while they wait.
  const on = box.checked;
  try {
    // Upload changes first: from now on, the server refuses them until this user has switched on two-step verification, too.
    await flushNow();
    await call('POST /api/tenant/mfa-policy', { on });
    toast(
      on
        ? L('بقى التحقق بخطوتين إلزامي على كل مستخدمي الشركة', 'Two-step verification is now required for every user')
        : L('بقى التحقق بخطوتين اختياري', 'Two-step verification is now optional'),
    );
  } catch (error) {
    // Returns the box to the state before the click, whether the upload or the request threw.
    box.checked = !on;
    toast(errMsg(error), true);
  }
}

export function install(): void {
  mfaOffForm.wrap('cloud', (earlier) => (status) => (status.required ? requiredNote(status) : earlier(status)));
  // Left out while a gate is up, although the gate uses the same panel.
  MFA_MORE.add('cloud', ({ policy }) => (policy?.can && !gate() ? policyBox(policy.on) : undefined));
  ACT.add(null, { mfapol: (box) => setPolicy(box as HTMLInputElement) });
  ACT.wrap('mfaon', 'cloud', (earlier) => async (button) => {
    await earlier(button);
    // An error is shown to the user and the gate stays, so the button can be used again.
    if (gate()) await passGate().catch(tell);
  });
  api.wrap('gate', (earlier) => async (...call) => {
    try {
      return await earlier(...call);
    } catch (error) {
      // Runs beside the rethrown error. Several refusals may each get here before the gate is up;
      // showGate ignores the repeats. Once it is up, further refusals don't ask again.
      if (error instanceof CallError && error.gated && !gate()) passGate().catch(console.error);
      throw error;
    }
  });
  hydrate.wrap('gate', (earlier) => (boot) => {
    // Set for each reply, as afterBoot and passGate rely on it afterwards.
    isEmpty = !!boot.gate;
    if (!boot.gate) {
      earlier(boot);
      return;
    }
    // The dialog for a lost session takes the username from here, and resume compares the
    // account's id with it.
    CLOUD.me = boot.me;
    showGate(boot.gate, boot.kind);
  });
  // begin calls this right after hydrate, even when a gate is up. The first screen would have no
  // data then, so an empty card is drawn beneath the gate.
  afterBoot.wrap('gate', (earlier) => async (fresh) => {
    if (isEmpty) drawCard(56, NONE, NONE);
    else await earlier(fresh);
  });
  // Don't open dialogs behind the gate. Signing out removes it.
  openModal.wrap('gate', (earlier) => (o) => {
    if (!gate()) earlier(o);
  });
  renderLogin.wrap('gate', (earlier) => () => {
    // The next person to sign in must not have this password sent as theirs.
    temporary = '';
    openGate();
    earlier();
  });
}
