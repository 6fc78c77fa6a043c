import { type Html, html } from '../kernel/html.ts';
import { morph } from '../kernel/morph.ts';
import { operation, optional } from '../kernel/operation.ts';
import { slot } from '../kernel/slot.ts';
import type { User } from '../kernel/state.ts';
import { errMsg, L } from '../kernel/texts.ts';
import { closeButton, closeNotice, openModal, openNotice } from '../shell/dialog.ts';
import { FORM_BUTTONS, fld, inp, raw, v } from '../shell/fields.ts';
import { attempt } from '../shell/guard.ts';
import { ico, iconButton } from '../shell/icons.ts';
import { toast } from '../shell/messages.ts';
import { prompt } from '../shell/prompt.ts';
import { ACT, idOf } from '../shell/registries.ts';
import { isOwnAccount, withPassword } from './own-password.ts';
import { emailForm } from './passwords.rules.ts';
import { api, CLOUD_ON } from './server-calls.ts';
import { FOOT_BUTTONS } from './user-box.ts';

/** The state of two-step verification as the server reports it. */
export interface MfaStatus {
  enabled: boolean;
}

/** The form that switches it off. */
export const mfaOffForm = operation(
  'mfaOffForm',
  (_status: MfaStatus): Html => html`
    <div class="fgrid">
      ${fld(L('كلمة المرور لإيقافه', 'Password to switch it off'), inp('mf_pw', '', { type: 'password', ltr: true, auto: 'current-password', enter: 'mfaoff' }))}
      <div class="row"><button class="btn danger" data-a="mfaoff">${L('إيقاف', 'Switch off')}</button></div>
    </div>
  `,
);

/** Additions of modules at the end of the panel. */
export const MFA_MORE = slot<[status: MfaStatus], Html>();

const panel = (status: MfaStatus): Html =>
  status.enabled
    ? html`
      <div class="note row">
        ${ico('shield')}
        ${L('التحقق بخطوتين مفعّل على حسابك.', 'Two-step verification is on for your account.')}
      </div>
      ${mfaOffForm(status)}
      ${MFA_MORE(status)}
    `
    : html`
      <p class="hint">
        ${L(
          'بعد التفعيل يُطلب رمز من تطبيق المصادقة (Google Authenticator أو Microsoft Authenticator) عند كل تسجيل دخول.',
          'Once on, a code from an authenticator app (Google or Microsoft Authenticator) is asked at every sign-in.',
        )}
      </p>
      <div class="row">
        <button class="btn primary" data-a="mfaset">${L('تفعيل التحقق بخطوتين', 'Switch on two-step verification')}</button>
      </div>
      ${MFA_MORE(status)}
    `;

const box = (): HTMLElement | null => document.getElementById('mfabox');

/** Loads the state and draws the panel, if it is on the page. */
export async function mfaPanel(): Promise<void> {
  if (!box()) return;
  let drawn: Html;
  try {
    drawn = panel((await api('GET', '/api/auth/mfa')) as MfaStatus);
  } catch (error) {
    drawn = html`<div class="err">${errMsg(error)}</div>`;
  }
  const place = box();
  if (place) morph(place, drawn, true);
}

/** The QR code of a text as a data address; undefined when none can be drawn. */
export const qrDataURL = optional<[text: string], Promise<string | null>>('qrDataURL');

/** A new key, and the address to which a code was sent that switching on takes as well. */
interface NewKey {
  uri: string;
  secret: string;
  mailed?: string;
}

const mailedPart = (mailed: string): Html => html`
  <b>${L('3. أدخل الرمز المرسل إلى', '3. Enter the code that was sent to')} <span class="num">${mailed}</span></b>
  ${codeField('mf_mailed', 'mfaon', L('الرمز المرسل بالبريد', 'Code from the mail'))}
  <button class="link" data-a="mfamail">${L('البريد غير صحيح؟ غيّره', 'Wrong address? Change it')}</button>
`;

/** The set-up: scan or type the key, then enter a first code. */
const setUp = (image: string | null | undefined, { secret, mailed }: NewKey): Html => html`
  <div class="mfa">
    ${!!image && html`<img alt="QR" width="220" height="220" src="${image}">`}
    <b>${L('1. امسح الرمز بتطبيق المصادقة', '1. Scan the code with your authenticator app')}</b>
    <p class="hint">${L('أو أدخل المفتاح يدوياً:', 'Or enter the key manually:')}</p>
    <code class="num">${secret.match(/.{1,4}/g)?.join(' ')}</code>
    <b>${L('2. أدخل الرمز المكون من 6 أرقام', '2. Enter the 6-digit code')}</b>
    ${codeField('mf_code', 'mfaon')}
    ${mailed && mailedPart(mailed)}
    <button class="btn primary" data-a="mfaon">${L('تفعيل', 'Switch on')}</button>
  </div>
`;

/** Makes a key and shows how to switch it on. The code for the user's address goes to `email` instead, if there is one. */
async function begin(email?: string): Promise<void> {
  const made = await withPassword(async (password) => api('POST', '/api/auth/mfa/setup', { password, ...(email && { email }) }));
  if (!made) return;
  const image = await qrDataURL((made as NewKey).uri);
  const place = box();
  if (place) morph(place, setUp(image, made as NewKey));
  document.getElementById('mf_code')?.focus();
}

const codeField = (id: string, action: string, label = L('الرمز', 'Code')): Html => html`
  <input
    class="in pin"
    id="${id}"
    inputmode="numeric"
    autocomplete="one-time-code"
    maxlength="6"
    dir="ltr"
    aria-label="${label}"
    data-enter="${action}"
  >
`;

/** Sends the code of a field. Selects it afterwards, so that another try replaces a wrong code. */
async function sendCode(button: HTMLElement, id: string, send: (code: string) => Promise<unknown>): Promise<void> {
  await attempt(button, () => send(v(id)));
  const field = document.getElementById(id) as HTMLInputElement | null;
  field?.focus();
  field?.select();
}

/** The sign-in that waits for its code. */
let waiting: { ticket: string; resolve(reply: unknown): void; reject(error: unknown): void } | undefined;

/**
 * Asks for the code of a sign-in, above any open dialog. Resolves with the server's reply, or undefined when the
 * dialog is closed.
 */
export function mfaPrompt(ticket: string): Promise<unknown> {
  openNotice({
    title: L('التحقق بخطوتين', 'Two-step verification'),
    body: html`
      <p class="hint">
        ${L('أدخل الرمز الظاهر في تطبيق المصادقة على جوالك.', 'Enter the code shown in your authenticator app.')}
      </p>
      ${codeField('mfl_code', 'mflgo')}
    `,
    foot: html`
      <button class="btn primary" data-a="mflgo">${L('تحقق', 'Verify')}</button>
      ${closeButton()}
    `,
  });
  return new Promise((resolve, reject) => {
    waiting = { ticket, resolve, reject };
  });
}

/** For the user box and the headers of all consoles. */
export const securityButton = (): Html => iconButton('mfaopen', ico('shield', 16), L('أمان الحساب', 'Account security'));

export function install(): void {
  FOOT_BUTTONS.add('two-step', () => (CLOUD_ON() ? securityButton() : undefined));
  FORM_BUTTONS.add('two-step', (form, user) =>
    form === 'user' && user && CLOUD_ON() && !isOwnAccount((user as User).id)
      ? html`
        <button
          class="btn"
          data-a="mfareset"
          data-id="${(user as User).id}"
          title="${L('إذا فقد المستخدم جواله', 'If the user lost their phone')}"
        >
          ${ico('shield', 16)}
          ${L('إعادة تعيين التحقق بخطوتين', 'Reset two-step verification')}
        </button>
      `
      : undefined,
  );
  closeNotice.wrap('two-step', (earlier) => () => {
    earlier();
    waiting?.resolve(undefined);
    waiting = undefined;
  });
  ACT.add(null, {
    mfaopen() {
      openModal({
        title: L('أمان الحساب', 'Account security'),
        cls: 'mid',
        body: html`<div id="mfabox"><span class="muted">…</span></div>`,
      });
      return mfaPanel();
    },
    mfaset: (button) => attempt(button, () => begin()),
    mfamail: (button) =>
      attempt(button, async () => {
        const email = await prompt(
          {
            title: L('بريد آخر', 'Another address'),
            body: fld(L('البريد الإلكتروني', 'Email'), inp('mf_email', '', { type: 'email', ltr: true, enter: 'promptgo' })),
          },
          L('متابعة', 'Continue'),
          async () => {
            emailForm(v('mf_email').toLowerCase());
            return v('mf_email');
          },
        );
        if (email) await begin(email);
      }),
    mfaon: (button) =>
      sendCode(button, 'mf_code', async (code) => {
        const mailed = document.getElementById('mf_mailed') && v('mf_mailed');
        await api('POST', '/api/auth/mfa/enable', { code, ...(mailed && { mailed }) });
        toast(L('فُعّل التحقق بخطوتين', 'Two-step verification is on'));
        await mfaPanel();
      }),
    mfaoff: (button) =>
      attempt(button, async () => {
        await api('POST', '/api/auth/mfa/disable', { password: raw('mf_pw') });
        toast(L('أُوقف التحقق بخطوتين', 'Two-step verification is off'));
        await mfaPanel();
      }),
    mflgo: (button) =>
      sendCode(button, 'mfl_code', async (code) => {
        const { ticket, resolve, reject } = waiting as NonNullable<typeof waiting>;
        try {
          resolve(await api('POST', '/api/auth/mfa', { ticket, code }));
        } catch (error) {
          // With status 401 the ticket has expired. Otherwise the code was wrong and another try is possible.
          if ((error as { status?: number }).status !== 401) throw error;
          reject(error);
        }
        closeNotice();
      }),
  });
  ACT.add('users.manage', {
    async mfareset(button) {
      try {
        await api('POST', `/api/users/${idOf(button)}/mfa-reset`, {});
        toast(L('أُلغي التحقق بخطوتين لهذا المستخدم، ويمكنه تفعيله من جديد', 'Two-step verification was reset for this user'));
      } catch (error) {
        toast(errMsg(error), true);
      }
    },
  });
}
