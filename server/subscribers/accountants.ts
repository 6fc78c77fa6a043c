/*
 * Lets the operator add accounts of kind `staff`, give them a temporary password, reset their
 * two-step verification and switch them on or off. Every endpoint except the two-step reset also
 * calls `platformChanged` and answers with the platform as it stands after the change. Endpoints
 * that take an id pass it through `checkAccountant` before they change anything.
 */
import { z } from 'zod';
import type { PlatformAccountant } from '../../src/bookkeeping/clients.rules.ts';
import type { PlatformReply } from '../../src/cloud/contract.ts';
import type { Queries } from '../database/database.ts';
import { type Endpoint, type Head, type Server, sinceIn, text } from '../endpoint.ts';
import { notYours } from '../refusals.ts';
import {
  type Account,
  accountById,
  prepareAccount,
  resetTwoStep,
  seenAccount,
  setActive,
  setPassword,
} from '../sign-in/accounts.ts';
import { platformChanged, platformFor } from '../stores.ts';

/** Accounts of the operator's accountants. */

export function install(endpoint: Endpoint, { db, hashCost }: Server): void {
  const OPERATOR = ['owner'] as const;

  // An unknown id is refused in the same way as an account of another kind, such as a subscriber's
  // user.
  async function checkAccountant(tx: Queries, id: string): Promise<void> {
    if ((await accountById(tx, id))?.kind !== 'staff') throw notYours();
  }

  // Reads from `db` and not from a transaction, so call it only after the change has been
  // committed.
  async function platformNow({ account, c }: Head<Account>): Promise<PlatformReply> {
    const { data: plat, version: platVersion } = await platformFor(db, account, sinceIn(c));
    return { plat, platVersion };
  }

  const newAccountant = z.object({ name: text.trim().min(1), username: text, email: text, password: text });
  endpoint('POST /api/owner/staff', { for: OPERATOR, body: newAccountant }, async ({ body, ...head }) => {
    const name = body.name.trim();
    // The account is prepared before the transaction starts, which keeps the work that depends on
    // `hashCost` out of it.
    const { enter } = await prepareAccount(
      { ...body, kind: 'staff', profile: { ar: name, en: name }, mustChange: true },
      hashCost,
    );
    const id = await db.atomic(async (tx) => {
      const id = await enter(tx);
      await platformChanged(tx);
      return id;
    });
    const added = seenAccount<PlatformAccountant>((await accountById(db, id)) as Account);
    return { ...(await platformNow(head)), account: added };
  });

  const newPassword = z.object({ password: text });
  endpoint('POST /api/owner/staff/:id/password', { for: OPERATOR, body: newPassword }, async ({ body, ...head }) => {
    const { id } = head;
    // `setPassword` supplies `tx` and runs this check; for an id that is not an accountant's, the
    // request ends with a refusal.
    const check = async (tx: Queries): Promise<void> => {
      await checkAccountant(tx, id);
      await platformChanged(tx);
    };
    await setPassword(db, { id, kind: 'staff' }, body.password, hashCost, { temporary: true, check });
    return platformNow(head);
  });

  endpoint('POST /api/owner/staff/:id/mfa-reset', { for: OPERATOR }, async ({ id }) => {
    await checkAccountant(db, id);
    await resetTwoStep(db, id);
    return {};
  });

  const activity = z.object({ active: z.boolean() });
  endpoint('POST /api/owner/staff/:id/active', { for: OPERATOR, body: activity }, async ({ body, ...head }) => {
    const { id } = head;
    await db.atomic(async (tx) => {
      // The check comes first: if it throws, neither the new state nor the new platform version is
      // stored.
      await checkAccountant(tx, id);
      await setActive(tx, id, body.active);
      await platformChanged(tx);
    });
    return platformNow(head);
  });
}
