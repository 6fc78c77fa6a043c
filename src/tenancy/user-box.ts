/*
 * Shows the signed-in person at the foot of the navigation and lets them change their password or
 * sign out. install puts the box in its place and registers the actions that its buttons and the
 * dialog name. A password change goes through the accounts of the edition first; only after that
 * does the subscriber's record of the user change, and only if the session belongs to one of the
 * subscriber's own users. A new recovery code is shown last.
 */
import { keep } from '../kernel/atomic.ts';
import { type Html, html } from '../kernel/html.ts';
import { operation } from '../kernel/operation.ts';
import { slot } from '../kernel/slot.ts';
import { CURU, OWNER, STAFF, SUPPORT } from '../kernel/state.ts';
import { L, nm } from '../kernel/texts.ts';
import { audit } from '../ledger/audit.ts';
import { closeButton, closeModal, openModal } from '../shell/dialog.ts';
import { fld, inp, raw } from '../shell/fields.ts';
import { attempt, finish } from '../shell/guard.ts';
import { ico, iconButton } from '../shell/icons.ts';
import { toast } from '../shell/messages.ts';
import { userFoot } from '../shell/navigation.ts';
import { isDark } from '../shell/preferences.ts';
import { ACT } from '../shell/registries.ts';
import { EDITION } from './edition.ts';
import { chosenPassword } from './password-fields.ts';
import { recoveryButton, showRecoveryCode } from './recovery.ts';
import { roleOf } from './rights.ts';

/** Buttons in front of those of the user box. */
export const FOOT_BUTTONS = slot<[], Html>();

/** The line below the user's name. */
export const footRole = operation('footRole', (): string => nm(roleOf()));

function userBox(): Html {
  // Trimmed so that the avatar doesn't start with a space. Spreading the name splits it by code
  // points, so a character made of two UTF-16 units isn't cut in half; an empty name shows a
  // question mark.
  const name = nm(CURU).trim();
  return html`
    <div class="me">
      <span class="av">${[...name][0] ?? '?'}</span>
      <div class="who">
        <b>${name}</b>
        <small>${footRole()}</small>
      </div>
      <div class="tools">
        ${FOOT_BUTTONS()}
        ${iconButton('mypw', ico('lock', 16), L('تغيير كلمة المرور', 'Change password'))}
        ${iconButton('theme', ico(isDark() ? 'sun' : 'moon', 16), L('تبديل المظهر', 'Toggle theme'))}
        ${iconButton('logout', ico('out', 16), L('تسجيل الخروج', 'Sign out'))}
      </div>
    </div>
  `;
}

/** The dialog to change one's password; `temporary` explains why it opened by itself. */
export function passwordDialog(temporary = false): void {
  // Enter in each of the three fields does the same as the Save button.
  const field = (id: string, caption: string, auto: string, classes = ''): Html =>
    fld(caption, inp(id, '', { type: 'password', ltr: true, auto, enter: 'mypwsave' }), classes);
  openModal({
    title: L('تغيير كلمة المرور', 'Change password'),
    body: html`
      ${
        temporary &&
        html`
          <div class="warn">
            ${L('أنت تستخدم كلمة مرور مؤقتة. اختر كلمة مرور جديدة خاصة بك.', 'You are using a temporary password. Choose your own new password.')}
          </div>
        `
      }
      <div class="fgrid">
        ${field('p_old', L('كلمة المرور الحالية', 'Current password'), 'current-password', 'full')}
        ${field('p_new', L('كلمة المرور الجديدة', 'New password'), 'new-password')}
        ${field('p_new2', L('التأكيد', 'Confirm'), 'new-password')}
      </div>
    `,
    foot: html`
      <button class="btn primary" data-a="mypwsave">${L('حفظ', 'Save')}</button>
      ${!SUPPORT && recoveryButton()}
      ${closeButton()}
    `,
  });
}

export function install(): void {
  // The earlier content of the foot is not called, so the box replaces it.
  userFoot.wrap('tenancy', () => userBox);
  ACT.add(null, {
    mypw: () => passwordDialog(),
    mypwsave: (button) =>
      attempt(button, async () => {
        // The old password is read at once; the new one is handed over as a function, so it is
        // read and checked when the edition asks for it.
        const { code, fields } = await EDITION.accounts.changePassword(raw('p_old'), () => chosenPassword('p_new', 'p_new2'));
        const done = L('تم تغيير كلمة المرور', 'Password changed');
        // Read only after the request, since the session's user may have changed while it ran.
        const user = CURU;
        // The operator's people have changed their own password: not an event of the subscriber.
        if (!user || SUPPORT) {
          // There is no record of the subscriber to change here, so finish is not used and the
          // dialog is closed by hand.
          closeModal();
          toast(done);
          showRecoveryCode(code, OWNER ?? STAFF ?? {});
          return;
        }
        finish(() => {
          // Clearing `mustChange` marks the password as the user's own, no longer a temporary one.
          Object.assign(keep(user), fields, { mustChange: false });
          audit('edit', 'password', user.username);
        }, done);
        // The code is shown after the record has been dealt with, and on top of a dialog that has
        // done its work.
        showRecoveryCode(code, user);
      }),
    logout: (button) => attempt(button, async () => EDITION.accounts.signOut()),
  });
}
