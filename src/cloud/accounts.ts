/*
 * Puts the server behind the operations on accounts. On installation, signing in, creating owners
 * and users, replacing passwords and several buttons are wrapped under 'cloud'. These versions ask
 * the server first and then bring the page's own records, the audit and the dialogs into line. As
 * records can change during a call, they are often looked up again after it.
 */
import { CURU, OWNER, S, SUPPORT, TEN, type TenantStore, type User } from '../kernel/state.ts';
import { L } from '../kernel/texts.ts';
import { audit } from '../ledger/audit.ts';
import { closeModal } from '../shell/dialog.ts';
import { raw, v } from '../shell/fields.ts';
import { renderLogin } from '../shell/frame.ts';
import { attempt, finish, saved } from '../shell/guard.ts';
import { toast } from '../shell/messages.ts';
import { ACT, idOf } from '../shell/registries.ts';
import { chosenPassword } from '../tenancy/credentials.ts';
import { emailForm } from '../tenancy/passwords.rules.ts';
import { showRecoveryCode } from '../tenancy/recovery.ts';
import { createOwner, signIn } from '../tenancy/sign-in.ts';
import { stored, TKEY } from '../tenancy/storage.ts';
import { createUser, replacePassword } from '../tenancy/users.ts';
import { call } from './connection.ts';
import { prepLogin } from './hydration.ts';
import { flushNow } from './queue.ts';
import { refusals } from './refusals.ts';
import { begin, signInAtServer } from './session.ts';
import { CLOUD, unsaved } from './state.ts';
import { takeStore } from './stores.ts';

/** Accounts whose passwords and recovery codes the server keeps: the page sees a new code once and no hash ever. */

/** Enters a new user at the server. The record is left to the caller to add, as without a server. */
async function enterUser(fields: Parameters<typeof createUser>[0], password: string): Promise<{ user: User; code: string }> {
  // Waiting changes go first, so that the store in the reply is based on them.
  await flushNow();
  const { id } = TEN as TenantStore;
  const reply = await call('POST /api/users', { ...fields, password, tenant: id });
  // Something may have been edited while the call was running. The server's store would overwrite
  // it, so it is taken only when nothing of this company is unsaved.
  if (!unsaved(TKEY(id))) takeStore(id, reply.store, reply.storeVersion);
  const users = TEN?.users ?? [];
  // The store just taken may already hold the new user. As the caller adds the record, it is
  // removed here, or the user would be listed twice.
  const there = users.findIndex((one) => one.id === reply.user.id);
  if (there >= 0) users.splice(there, 1);
  return reply;
}

/** Notes that the user has a recovery code, and shows it, once. */
function showNewCode(user: User, code: string, ...entry: [act: string, what: string]): void {
  // Merely a mark that a code exists; the value is not a hash.
  user.recHash = '1';
  audit(...entry, user.username);
  saved();
  showRecoveryCode(code, user);
}

const changePassword = (button: HTMLElement): Promise<void> =>
  attempt(button, async () => {
    await call('POST /api/auth/password', { current: raw('p_old'), next: chosenPassword('p_new', 'p_new2') });
    const done = L('تم تغيير كلمة المرور', 'Password changed');
    const user = CURU;
    // Without a signed-in company user there is no record to update or audit, so the dialog is
    // closed here directly.
    if (!user) {
      closeModal();
      toast(done);
      return;
    }
    finish(() => {
      user.mustChange = false;
      audit('edit', 'password', user.username);
    }, done);
  });

const secureAccount = (button: HTMLElement): Promise<void> =>
  attempt(button, async () => {
    const email = v('sc_email').toLowerCase();
    // The address is checked before the call, since the server answers with a new recovery code.
    emailForm(email);
    const { code } = await call('POST /api/auth/security', { email });
    if (CURU) showNewCode(Object.assign(CURU, { email }), code, 'edit', 'security');
  });

const replaceCode = (button: HTMLElement): Promise<void> =>
  attempt(button, async () => {
    // An owner outside support mode gets the code without the record and audit entry that
    // showNewCode() writes for a user.
    if (OWNER && !SUPPORT) {
      showRecoveryCode((await call('POST /api/auth/recovery-code', {})).code, OWNER);
      return;
    }
    // A function, because it is needed twice: the record found before the call may have been
    // replaced by the time the reply comes. A button whose id matches no user means the signed-in
    // one.
    const find = (): User | null => S.users.find((one) => one.id === idOf(button)) ?? CURU;
    const id = find()?.id;
    // In support mode the request goes through the route for another user, even if the ids are
    // equal.
    const own = id === CLOUD.me?.id && !SUPPORT;
    const { code } = await call(own ? 'POST /api/auth/recovery-code' : 'POST /api/users/:id/recovery-code', {}, id);
    const user = find();
    if (user) showNewCode(user, code, 'reset', 'recovery code');
  });

export function install(): void {
  signIn.wrap('cloud', () => signInAtServer);
  createOwner.wrap('cloud', () => async (owner) => {
    const { boot, recoveryCode } = await call('POST /api/setup/owner', owner);
    // Whoever closes the dialog with the code can sign in.
    await prepLogin();
    renderLogin();
    showRecoveryCode(recoveryCode, boot.me, () => void begin(boot));
  });
  createUser.wrap('cloud', () => enterUser);
  replacePassword.wrap('cloud', () => async (user, password) => {
    await call('POST /api/users/:id/password', { password }, user.id);
    // A password set by someone else must be changed by its user; one's own need not be.
    return { mustChange: user.id !== CLOUD.me?.id };
  });
  stored.wrap('cloud', () => async () => {
    // An empty queue alone does not prove success, because refused changes are no longer waiting
    // either. The count before and after tells the two apart.
    const before = refusals;
    await flushNow();
    return !unsaved() && refusals === before;
  });
  ACT.wrap('mypwsave', 'cloud', () => changePassword);
  ACT.wrap('scsave', 'cloud', () => secureAccount);
  ACT.wrap('usernewrec', 'cloud', () => replaceCode);
}
