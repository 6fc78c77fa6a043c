/*
 * Lets staff with the hr.create right open portal accounts for employees, replace their passwords
 * and switch the accounts on or off. Each route first settles which company it concerns, then
 * writes the account, raising the tenant's version along with it, and at the end reads the
 * accounts again for its answer. That answer goes through storeFor, so callers get only the
 * accounts their own store would show them.
 */
import { z } from 'zod';
import * as HC from '../../src/hr/hc.rules.ts';
import type { PortalAccount } from '../../src/hr/portal/portal-calls.rules.ts';
import { transactionFor } from '../base/transactions.ts';
import type { Queries } from '../database/database.ts';
import { type Endpoint, NOT_STAFF, type Server, text } from '../endpoint.ts';
import { Refusal } from '../refusals.ts';
import { type Account, accountById, prepareAccount, seenAccount, setActive, setPassword } from '../sign-in/accounts.ts';
import { portalAccountsOf, storeFor } from '../subscriber-store.ts';
import type { EmployeeProfile } from './portal.ts';

/** The employees' accounts for the portal, managed by human resources. */

export function install(endpoint: Endpoint, { db, companies, hashCost }: Server): void {
  // The create route gets its company from the body. The other two get only an account id, so they
  // add companyOf to find the company.
  const MANAGERS = { for: NOT_STAFF, right: 'hr.create' } as const;
  /** The company of the employee to whom the account belongs. */
  async function companyOf(id: string): Promise<string | undefined> {
    // An unknown id or an account of another kind gives undefined. The test that uses a staff
    // account's id here expects 403.
    const account = await accountById(db, id);
    return account?.kind === 'emp' ? (JSON.parse(account.profile) as EmployeeProfile).cid : undefined;
  }

  /** Makes the other pages of the subscriber reload the accounts. */
  const accountsChanged = async (tx: Queries, tenant: string): Promise<void> => {
    await tx.run`UPDATE tenant SET version = version + 1 WHERE id = ${tenant}`;
  };

  /** The accounts that the caller may see. */
  const shownTo = async (account: Account, tenant: string): Promise<PortalAccount[]> =>
    (await storeFor(db, account, tenant)).store.ess ?? [];

  const newAccount = z.object({
    ...{ emp: text, company: text, username: text, email: text, password: text },
    ...{ name: text, nameEn: text },
  });
  endpoint('POST /api/ess/accounts', { ...MANAGERS, body: newAccount }, async ({ account, company: cid, tenant, body }) => {
    const { emp, name: ar, nameEn } = body;
    // The result isn't used: the call is there to refuse an unknown employee, such as e9 in the
    // tests, before an account is prepared.
    HC.portalEmployee(await companies.read(cid), emp);
    const profile = { ar, en: nameEn || ar, emp, cid };
    const { enter } = await prepareAccount({ ...body, kind: 'emp', tenant, profile, mustChange: true }, hashCost);
    const id = await transactionFor(db, tenant, async (tx) => {
      await accountsChanged(tx, tenant);
      // Compares employee and company, not usernames, so a second account under a new username is
      // refused too.
      if ((await portalAccountsOf(tx, tenant)).some((known) => known.emp === emp && known.cid === cid))
        throw new Refusal(422, 'لهذا الموظف حساب في البوابة بالفعل', 'This employee already has a portal account');
      return enter(tx);
    });
    return {
      ess: await shownTo(account, tenant),
      account: seenAccount<PortalAccount>((await accountById(db, id)) as Account),
    };
  });

  endpoint(
    'POST /api/ess/accounts/:id/password',
    { ...MANAGERS, company: companyOf, body: z.object({ password: text }) },
    async ({ account, tenant, body, id }) => {
      await setPassword(db, { id, kind: 'emp' }, body.password, hashCost, {
        temporary: true,
        // Hands on the tx of the password change, so that the version is raised with it.
        check: (tx) => accountsChanged(tx, tenant),
      });
      return { ess: await shownTo(account, tenant) };
    },
  );

  endpoint(
    'POST /api/ess/accounts/:id/active',
    { ...MANAGERS, company: companyOf, body: z.object({ active: z.boolean() }) },
    async ({ account, tenant, body, id }) => {
      await transactionFor(db, tenant, async (tx) => {
        await accountsChanged(tx, tenant);
        await setActive(tx, id, body.active);
      });
      return { ess: await shownTo(account, tenant) };
    },
  );
}
