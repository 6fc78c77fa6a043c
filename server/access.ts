import { isClient, isServedBy } from '../src/bookkeeping/clients.rules.ts';
import type { TenantRecord, User } from '../src/kernel/state.ts';
import type { Right } from '../src/ledger/rights.ts';
import type { ApprovalRule, Role } from '../src/tenancy/roles.rules.ts';
import type { Queries } from './database/database.ts';
import { notYours } from './refusals.ts';
import { mayDo, type Writer } from './rules/rights.ts';
import type { Account } from './sign-in/accounts.ts';
import { inTenants, type TenantRow, tenantRow } from './stores.ts';

/** Which companies an account may open, and what it may do there. */

interface CompanyRow {
  id: string;
  tenant: string;
  version: number;
}

/** Whether an account works for the subscriber. Accountants only work for the clients that are assigned to them. */
const worksFor = ({ id, kind, tenant }: Account, row: TenantRow): boolean =>
  kind === 'staff' ? isServedBy(JSON.parse(row.record), id) : kind === 'owner' || tenant === row.id;

/**
 * The role and rules that apply to an account in a subscriber's companies. The operator's people work there as
 * administrators.
 */
function writerFor(account: Account, row: TenantRow): Writer {
  if (!worksFor(account, row)) throw notYours();
  const { id, username, kind } = account;
  const { ar, en, role } = JSON.parse(account.profile) as User;
  const record: TenantRecord = JSON.parse(row.record);
  const person = { id, username, ar, en, ...(isClient(record) && { client: true as const }) };
  const rules: ApprovalRule[] = JSON.parse(row.rules);
  if (kind === 'owner' || kind === 'staff') {
    const operator = kind === 'owner' && { operator: true as const, ...(record.internal && { ownBooks: true as const }) };
    return { ...person, role: { id: 'admin', perms: [] }, rules, support: true, ...operator };
  }
  const roles: Role[] = JSON.parse(row.roles);
  return {
    ...person,
    role: roles.find(({ id }) => id === role),
    rules,
    fixedAddons: !record.allowModules,
  };
}

export const writerIn = async (db: Queries, account: Account, tenant: string): Promise<Writer> =>
  writerFor(account, await tenantRow(db, tenant));

export const mayIn = async (db: Queries, account: Account, tenant: string, right: Right): Promise<boolean> =>
  mayDo(await writerIn(db, account, tenant), right);

/** The only companies that an account may open without the right to manage users; none for all of them. */
const limitsOf = ({ profile }: Account): readonly string[] => (JSON.parse(profile) as { companies?: string[] }).companies ?? [];

/** Whether these limits leave a company of the subscriber open to an account. */
export const isOpenTo = (account: Account, writer: Writer, company: string): boolean => {
  const limits = limitsOf(account);
  return !limits.length || limits.includes(company) || mayDo(writer, 'users.manage');
};

/** The companies of subscribers that an account may open. */
export async function companiesFor(db: Queries, account: Account, tenants: readonly { id: string }[]): Promise<CompanyRow[]> {
  const rows = await inTenants<CompanyRow>(
    tenants,
    (id) => db.all`SELECT id, tenant, version FROM company WHERE tenant = ${id} ORDER BY place, id`,
    () => db.all`SELECT id, tenant, version FROM company ORDER BY place, id`,
  );
  const all = tenants.flatMap(({ id }) => rows.get(id) ?? []);
  // Only users of a subscriber are limited.
  if (!limitsOf(account).length || !account.tenant) return all;
  const writer = await writerIn(db, account, account.tenant);
  return all.filter(({ id }) => isOpenTo(account, writer, id));
}

/** A company with what an account may do there. */
interface OpenCompany {
  id: string;
  tenant: string;
  writer: Writer;
}

/** The company with this id, if there is one. Refuses a company that the account may not open. */
export async function findCompany(db: Queries, account: Account, id: string): Promise<OpenCompany | undefined> {
  const row = await db.get<TenantRow>`
    SELECT tenant.* FROM company JOIN tenant ON tenant.id = company.tenant WHERE company.id = ${id}`;
  if (!row) return undefined;
  const writer = writerFor(account, row);
  if (!isOpenTo(account, writer, id)) throw notYours();
  return { id, tenant: row.id, writer };
}

/** The company, if the account may open it. */
export async function companyFor(db: Queries, account: Account, id: string): Promise<OpenCompany> {
  const company = await findCompany(db, account, id);
  if (!company) throw notYours();
  return company;
}
