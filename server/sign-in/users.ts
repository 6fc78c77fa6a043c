/*
 * Lets someone with the `users.manage` right create users of a subscriber, give them a new
 * password and reset their second step. The right is checked against the subscriber concerned: the
 * one named in the request for a new user, the user's own one otherwise. Creation writes the
 * account, the subscriber's version and the notes in one transaction, then returns the fresh store
 * with the new user.
 */
import { z } from 'zod';
import { mayIn } from '../access.ts';
import { transactionFor } from '../base/transactions.ts';
import { type Endpoint, type Server, SIGNED_IN, text } from '../endpoint.ts';
import { badRequest, notYours, Refusal } from '../refusals.ts';
import { platformChanged } from '../stores.ts';
import { storeFor, storeOf } from '../subscriber-store.ts';
import { type Account, accountById, prepareAccount, resetTwoStep, seenAccount, setPassword } from './accounts.ts';

/** Passwords and second steps of a subscriber's users. Their other fields are in the subscriber's store. */

export function install(endpoint: Endpoint, { db, companies, hashCost }: Server): void {
  /**
   * Another user, if the caller manages the users of that subscriber. Changes to one's own account take the password and
   * have their own endpoints.
   */
  async function managed(caller: Account, id: string): Promise<Account> {
    // An unknown id, an account of another kind and a missing right all get the same refusal, so
    // the caller can't find out which ids exist.
    const user = await accountById(db, id);
    if (user?.kind !== 'user' || !user.tenant || !(await mayIn(db, caller, user.tenant, 'users.manage'))) throw notYours();
    if (user.id === caller.id)
      throw new Refusal(422, 'لتغيير بيانات دخولك أدخل كلمة المرور', 'To change how you sign in, enter your password');
    return user;
  }

  const newUser = z.object({
    ar: text.trim().min(1),
    en: text,
    username: text,
    email: text,
    role: text,
    active: z.boolean(),
    companies: z.array(text).optional(),
    password: text,
    tenant: text,
  });
  endpoint('POST /api/users', { for: SIGNED_IN, right: null, body: newUser }, async ({ account, body }) => {
    const { ar, en, role, username, tenant } = body;
    if (!(await mayIn(db, account, tenant, 'users.manage'))) throw notYours();
    // The role comes from the request, so it must be one that the subscriber's store defines.
    if (!(await storeOf(db, tenant)).store.roles.some(({ id }) => id === role)) throw badRequest();
    // An empty English name falls back to the Arabic field: `ar` ` Sara ` with `en` empty gives
    // `Sara` for both.
    const profile = { ar: ar.trim(), en: (en || ar).trim(), role, companies: body.companies ?? [] };
    // Prepared ahead of the transaction, which then only has to call `enter`.
    const { enter } = await prepareAccount({ ...body, kind: 'user', tenant, profile, mustChange: true }, hashCost);
    const id = await transactionFor(db, tenant, async (tx) => {
      await tx.run`UPDATE tenant SET version = version + 1 WHERE id = ${tenant}`;
      const id = await enter(tx);
      await companies.noteInAll(tx, tenant, account.username, [
        { act: 'create', what: 'user', ref: username.trim().toLowerCase() },
      ]);
      // An inactive user is entered first and switched off in the same transaction, so others
      // never see the account active in between.
      if (body.active) await platformChanged(tx);
      else await tx.run`UPDATE account SET active = 0 WHERE id = ${id}`;
      return id;
    });
    await companies.writeNotes(tenant);
    // Read after the transaction, so that the store and its version include the new user.
    const { store, version } = await storeFor(db, account, tenant);
    return { user: seenAccount((await accountById(db, id)) as Account), store, storeVersion: version };
  });

  endpoint(
    'POST /api/users/:id/password',
    { for: SIGNED_IN, right: null, body: z.object({ password: text }) },
    async ({ account, body, id }) => {
      // `managed` finishes before `setPassword` starts, so a refused caller changes nothing.
      await setPassword(db, await managed(account, id), body.password, hashCost, { temporary: true });
      return {};
    },
  );

  endpoint('POST /api/users/:id/mfa-reset', { for: SIGNED_IN, right: null }, async ({ account, id }) => {
    await resetTwoStep(db, (await managed(account, id)).id);
    return {};
  });
}
