import { type Html, html } from '../kernel/html.ts';
import { fail, L } from '../kernel/texts.ts';
import { fld, inp, raw } from '../shell/fields.ts';
import { pwRule } from './passwords.rules.ts';

/** Two fields for a new password. */
export const newPasswordFields = (): Html => {
  const secret = { type: 'password', ltr: true, auto: 'new-password' };
  return html`
    ${fld(L('كلمة المرور الجديدة', 'New password'), inp('f_pw', '', secret))}
    ${fld(L('تأكيد كلمة المرور', 'Confirm password'), inp('f_pw2', '', secret))}
  `;
};

/** Reads the two fields; refuses a weak password and a typing error. */
export function chosenPassword(id: string, again: string): string {
  const password = raw(id);
  pwRule(password);
  if (raw(again) !== password) fail('كلمتا المرور غير متطابقتين', 'Passwords do not match');
  return password;
}
