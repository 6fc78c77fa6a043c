import { TEN, type TenantStore, type User } from '../../kernel/state.ts';
import { renderLogin } from '../../shell/frame.ts';
import type { Edition, UserFields } from '../../tenancy/edition.ts';
import { showRecoveryCode } from '../../tenancy/recovery.ts';
import { TKEY } from '../../tenancy/storage.ts';
import { call } from '../connection.ts';
import { unsaved } from '../state.ts';
import { prepLogin } from '../sync/hydration.ts';
import { flushNow } from '../sync/queue.ts';
import { takeStore } from '../sync/stores.ts';
import { forgetReset, renderForgot } from './password-reset.ts';
import { begin, logout, signInAtServer } from './session.ts';

/** Accounts on the server. The page gets a new recovery code once, to show it, and never its hash. */

/** Marks accounts that have a recovery code, in place of its hash. */
const HAS_CODE = { recHash: '1' };

/** Creates a user on the server. The caller adds the record to the open list. */
async function createUser(fields: UserFields, password: string): Promise<{ user: User }> {
  await flushNow();
  const { id } = TEN as TenantStore;
  const reply = await call('POST /api/users', { ...fields, password, tenant: id });
  if (!unsaved(TKEY(id))) takeStore(id, reply.store, reply.storeVersion);
  const users = TEN?.users ?? [];
  const added = users.findIndex((user) => user.id === reply.user.id);
  if (added >= 0) users.splice(added, 1);
  return reply;
}

export const accounts: Edition['accounts'] = {
  async signIn(login, password) {
    await signInAtServer(login, password);
    forgetReset();
  },
  signOut: logout,

  async createOwner(owner) {
    const { boot, recoveryCode } = await call('POST /api/setup/owner', owner);
    // Draws the sign-in card behind the dialog with the code.
    await prepLogin();
    renderLogin();
    showRecoveryCode(recoveryCode, boot.me, () => void begin(boot));
  },

  createUser,

  async resetPassword(user, password) {
    await call('POST /api/users/:id/password', { password }, user.id);
    return { mustChange: true };
  },

  async changePassword(current, choose) {
    const { code = '' } = await call('POST /api/auth/password', { current, next: choose() });
    return { code, fields: HAS_CODE };
  },

  newRecoveryCode: async (password) => ({
    ...(await call('POST /api/auth/recovery-code', { password })),
    fields: HAS_CODE,
  }),

  secure: async (email, password, code) => ({
    ...(await call('POST /api/auth/security', { email, password, ...(code && { code }) })),
    fields: HAS_CODE,
  }),

  renderForgot,
};
