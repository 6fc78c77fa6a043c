/*
 * Implements the account operations of the edition that runs in the browser: signing out, creating
 * owners and users, and changing passwords or recovery codes. Changes to the signed-in account
 * first pass checkPassword, then return fresh credential fields for the caller to store. Only
 * createOwner stores its new record itself.
 */
import { nowISO } from '../kernel/clock.ts';
import { uid } from '../kernel/random.ts';
import { CURU, OWNER, PLAT, type PlatformOwner, type PlatformStore, UI, type User } from '../kernel/state.ts';
import { fail, TErr } from '../kernel/texts.ts';
import { audit } from '../ledger/audit.ts';
import { closeModal } from '../shell/dialog.ts';
import { render } from '../shell/frame.ts';
import { saved } from '../shell/guard.ts';
import { emailRule } from '../tenancy/accounts.ts';
import type { Edition } from '../tenancy/edition.ts';
import { showRecoveryCode } from '../tenancy/recovery.ts';
import { closeBooks, pAudit, save, savePlat, setSession } from '../tenancy/stores.ts';
import { newPassword, newRecovery, passwordFits } from './credentials.ts';
import { renderForgot } from './password-reset.ts';
import { enterAccount, signIn } from './sign-in.ts';

/**
 * Checks against the company user if one is signed in, otherwise the platform owner. An empty
 * password carries the code no_password, so callers can tell it from a wrong one.
 */
async function checkPassword(password: string): Promise<void> {
  if (!password)
    throw Object.assign(new TErr('أدخل كلمة المرور الحالية', 'Enter your current password'), { data: { code: 'no_password' } });
  if (!(await passwordFits((CURU ?? OWNER) as User | PlatformOwner, password)))
    fail('كلمة المرور الحالية غير صحيحة', 'Current password is incorrect');
}

/** Accounts whose passwords and recovery codes this browser keeps. */
export const accounts: Edition['accounts'] = {
  signIn,

  // The log entry is written and saved first, while CURU still tells whose log it belongs to and
  // the books are open.
  signOut() {
    if (CURU) {
      audit('logout', 'session', CURU.username);
      save();
    } else {
      pAudit('logout', 'owner');
      savePlat();
    }
    setSession(null);
    closeBooks();
    closeModal();
    UI.fresh = true;
    render();
  },

  async createOwner({ name, username, email, password }) {
    const { code, fields } = await newRecovery();
    const owner: PlatformOwner = {
      id: `O${uid()}`,
      username,
      ar: name,
      en: name,
      email,
      created: nowISO(),
      ...(await newPassword(password)),
      ...fields,
    };
    // Both hashes are awaited before this push, so a failure there leaves the list of owners
    // unchanged.
    (PLAT as PlatformStore).owners.push(owner);
    pAudit('create', `platform owner ${username}`);
    saved();
    showRecoveryCode(code, owner, () => enterAccount({ kind: 'owner', u: owner }));
  },

  async createUser(fields, password) {
    const recovery = await newRecovery();
    const user: User = { id: uid(), ...fields, created: nowISO(), ...(await newPassword(password)), ...recovery.fields };
    return { user, code: recovery.code };
  },

  resetPassword: (_user, password) => newPassword(password),

  async changePassword(current, choose) {
    await checkPassword(current);
    // choose() runs only after the current password has been accepted, so a complaint about that
    // one comes first. The recovery code is renewed along with the password.
    const changed = await newPassword(choose());
    const { code, fields } = await newRecovery();
    return { code, fields: { ...changed, ...fields } };
  },

  async newRecoveryCode(password) {
    await checkPassword(password);
    return newRecovery();
  },

  async secure(email, password) {
    // Passing the user's own id lets an unchanged address through.
    emailRule(email, CURU?.id);
    await checkPassword(password);
    return newRecovery();
  },

  renderForgot,
};
