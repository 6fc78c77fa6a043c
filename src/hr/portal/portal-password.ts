/*
 * Lets the employee change the portal password in a dialog. One action opens the form, the other
 * saves it, and Enter in a field is given the same action name as the button. savePassword reads
 * the fields while the dialog is still open and closes it only on a truthy result, so otherwise
 * the input stays for another try.
 */
import { call } from '../../cloud/connection.ts';
import { type Html, html } from '../../kernel/html.ts';
import { L } from '../../kernel/texts.ts';
import { closeModal, openModal } from '../../shell/dialog.ts';
import { fld, inp, raw } from '../../shell/fields.ts';
import { ACT } from '../../shell/registries.ts';
import { chosenPassword } from '../../tenancy/password-fields.ts';
import { alone, essRun } from './portal-session.ts';

/** The password of a portal account. */

const field = (id: string, caption: string, auto: string): Html =>
  fld(caption, inp(id, '', { type: 'password', ltr: true, auto, enter: 'esspwsave' }), 'full', true);

function openForm(): void {
  openModal({
    title: L('تغيير كلمة المرور', 'Change password'),
    body: html`
      <div class="fgrid">
        ${field('ep_old', L('كلمة المرور الحالية', 'Current password'), 'current-password')}
        ${field('ep_new', L('كلمة المرور الجديدة', 'New password'), 'new-password')}
        ${field('ep_new2', L('تأكيد كلمة المرور', 'Confirm password'), 'new-password')}
      </div>
      <p class="hint">${L('8 أحرف على الأقل وتحتوي على حروف وأرقام', 'At least 8 characters with letters and digits')}</p>
    `,
    foot: html`<button class="btn primary wide" data-a="esspwsave">${L('حفظ', 'Save')}</button>`,
  });
}

async function savePassword(): Promise<void> {
  const saved = await essRun(
    () =>
      alone(async () => {
        // The arguments are worked out before the call, so if chosenPassword throws over the two
        // new entries, no request goes out.
        await call('POST /api/auth/password', { current: raw('ep_old'), next: chosenPassword('ep_new', 'ep_new2') });
        // The reply itself is not used; true is what tells the check below that the change went
        // through.
        return true;
      }),
    L('تم تغيير كلمة المرور', 'Password changed'),
  );
  if (saved) closeModal();
}

export function install(): void {
  ACT.add(null, { esspw: openForm, esspwsave: savePassword });
}
