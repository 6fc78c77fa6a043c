/*
 * Holds users behind a cover until the server reports two-step verification as enabled. The cover
 * goes up when a session starts with mfaGate set, or when a server call is refused with the code
 * mfa_required. The panel's mfaon button then leads to passGate, which asks the server and reloads
 * the page; drawing the login screen also takes the cover down. Whether the element with the id
 * gate exists is the state that the wrapped functions share. Outside the gate, the code replaces
 * the switch-off form where two-step is required and offers the company-wide policy.
 */
import { type Html, html } from '../../kernel/html.ts';
import { elementOf } from '../../kernel/morph.ts';
import { errMsg, L } from '../../kernel/texts.ts';
import { closeModal, openModal } from '../../shell/dialog.ts';
import { renderLogin } from '../../shell/frame.ts';
import { ico } from '../../shell/icons.ts';
import { errorBox, toast } from '../../shell/messages.ts';
import { ACT } from '../../shell/registries.ts';
import { api } from '../../tenancy/server-calls.ts';
import { MFA_MORE, type MfaStatus, mfaOffForm, mfaPanel } from '../../tenancy/two-step.ts';
import { CallError, call } from '../connection.ts';
import type { MfaStatus as StatusAtServer } from '../contract.ts';
import { CLOUD } from '../state.ts';
import { hydrate } from '../sync/hydration.ts';
import { flushNow } from '../sync/queue.ts';

/** When two-step verification is required, users have to switch it on before they can work. */

declare module '../../tenancy/two-step.ts' {
  // Merges the server's fields into the panel's type. They are all optional, so code that reads
  // them has to cope with undefined.
  interface MfaStatus extends Partial<StatusAtServer> {}
}

const gate = (): HTMLElement | null => document.getElementById('gate');

/** Covers the page until two-step verification is on, or the user signs out. */
function mfaGate(): void {
  // Several calls can be refused at about the same time, and each schedules this function. The
  // first builds the cover and the others stop here.
  if (gate()) return;
  // Only #root becomes inert below, so a dialog outside it would stay usable.
  closeModal();
  const hint =
    CLOUD.kind === 'owner' || CLOUD.kind === 'staff'
      ? L(
          'حسابات إدارة المنصة بتوصل لبيانات كل العملاء، فلازم يكون عليها التحقق بخطوتين. هتحتاج تطبيق Google Authenticator أو Microsoft Authenticator على موبايلك.',
          'Platform accounts reach every client’s data, so two-step verification is required. You need Google Authenticator or Microsoft Authenticator on your phone.',
        )
      : L(
          'مدير شركتك طلب إن كل المستخدمين يفعّلوا التحقق بخطوتين. هتحتاج تطبيق Google Authenticator أو Microsoft Authenticator على موبايلك.',
          'Your company admin requires two-step verification for every user. You need Google Authenticator or Microsoft Authenticator on your phone.',
        );
  // The cover goes into the body, not into #root: inert applies to everything inside an element
  // and would disable the sign-out button too.
  document.body.append(
    elementOf(html`
      <div class="ov" id="gate">
        <section class="dlg" role="dialog" aria-modal="true" aria-labelledby="gatet">
          <header class="mh">
            ${ico('shield', 22)}
            <h2 id="gatet">${L('فعّل التحقق بخطوتين عشان تكمل', 'Switch on two-step verification to continue')}</h2>
          </header>
          <div class="mb">
            ${errorBox}
            <p class="hint">${hint}</p>
            <div id="mfabox"><span class="muted">…</span></div>
          </div>
          <footer class="mf">
            <span class="sp"></span>
            <button class="btn ghost" data-a="logout">${L('تسجيل الخروج', 'Sign out')}</button>
          </footer>
        </section>
      </div>
    `),
  );
  // The overlay alone would still let the keyboard reach the page below. openGate has to undo
  // this.
  (document.getElementById('root') as HTMLElement).inert = true;
  void mfaPanel();
}

/**
 * Also runs when there is no gate, as each drawing of the login screen calls it; both steps then
 * change nothing.
 */
function openGate(): void {
  gate()?.remove();
  (document.getElementById('root') as HTMLElement).inert = false;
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

/**
 * The browser has already flipped the box when this runs, so its state is what the user wants, not
 * what the server has.
 */
async function setPolicy(box: HTMLInputElement): Promise<void> {
  // Read before the first await, as the box can be clicked again meanwhile and the rollback needs
  // this click's value.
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
    // Example: ticking the box sets on to true; if the server refuses, the box goes back to false.
    // Setting it from code fires no change event, so this doesn't start another request.
    box.checked = !on;
    toast(errMsg(error), true);
  }
}

/** Reloads the page after two-step verification was switched on, as the server now sends the data. */
async function passGate(): Promise<void> {
  try {
    // The button's handler may end without having switched anything on, so the server's answer
    // decides.
    if (!(await call('GET /api/auth/mfa')).enabled) return;
  } catch {
    // When the check fails, the gate stays up.
    return;
  }
  toast(L('تمام، التحقق بخطوتين اتفعّل', 'Done, two-step verification is on'));
  await flushNow();
  // Leaves time to read the message. The gate stays up until the reload.
  setTimeout(() => location.reload(), 900);
}

export function install(): void {
  mfaOffForm.wrap('cloud', (earlier) => (status) => (status.required ? requiredNote(status) : earlier(status)));
  // Needs the server's permission in policy.can, and stays out of the gate, which shows the same
  // panel.
  MFA_MORE.add('cloud', ({ policy }) => (policy?.can && !gate() ? policyBox(policy.on) : undefined));
  ACT.add(null, { mfapol: (box) => setPolicy(box as HTMLInputElement) });
  // The earlier handler has to finish first, as passGate asks for the state that it brings about.
  // Without a gate, the button causes no reload.
  ACT.wrap('mfaon', 'cloud', (earlier) => async (button) => {
    await earlier(button);
    if (gate()) await passGate();
  });
  // Rethrows the error, so callers handle the refusal as usual; the timeout puts the gate after
  // the handlers that are already waiting for it.
  api.wrap('two-step gate', (earlier) => async (...call) => {
    try {
      return await earlier(...call);
    } catch (error) {
      if (error instanceof CallError && error.data.code === 'mfa_required') setTimeout(mfaGate);
      throw error;
    }
  });
  hydrate.wrap('two-step gate', (earlier) => (boot) => {
    earlier(boot);
    if (!boot.mfaGate) return;
    setTimeout(() => {
      // The only local change is the audit record of the sign-in, which the server would refuse now.
      clearTimeout(CLOUD.timer);
      // Stopping the timer isn't enough: the flush in passGate would still send these stores.
      CLOUD.dirty.clear();
      mfaGate();
    }, 300);
  });
  // Don't open dialogs behind the gate. Signing out removes it.
  openModal.wrap('two-step gate', (earlier) => (o) => {
    // The call is dropped, not kept for later.
    if (!gate()) earlier(o);
  });
  renderLogin.wrap('two-step gate', (earlier) => () => {
    // Comes first, as the login form could not be used in an inert #root.
    openGate();
    earlier();
  });
}
