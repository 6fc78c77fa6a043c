import type { SessionKind } from '../src/cloud/contract.ts';
import { nowISO, nowMs } from '../src/kernel/clock.ts';
import { uid } from '../src/kernel/random.ts';
import type { PlatformOwner, User } from '../src/kernel/state.ts';
import { bareCode, emailForm, newRecoveryCode, pwRule, usernameForm } from '../src/tenancy/passwords.rules.ts';
import type { Database, Queries } from './database.ts';
import { hashSecret } from './passwords.ts';
import { Refusal } from './refusals.ts';
import { endTokens, holderOf, type Purpose } from './tokens.ts';
import { stepOf } from './two-step.ts';

/** Everybody who can sign in. */
export interface Account {
  id: string;
  kind: SessionKind;
  /** The subscriber; none for the operator's own people. */
  tenant: string | null;
  username: string;
  email: string;
  active: 0 | 1;
  /** JSON text of what the pages may know besides. */
  profile: string;
  password: string;
  recovery: string | null;
  must_change: 0 | 1;
  last_login: string | null;
  /** The key of two-step verification, once it is on. */
  two_step: string | null;
  /** A key that has been shown and not yet confirmed with a code. */
  two_step_new: string | null;
  /** The last code that was used, so that none counts twice. */
  two_step_used: number;
}

/** The account as pages see it: no hash of anything. */
export const seenAccount = (one: Account): User & PlatformOwner => ({
  id: one.id,
  username: one.username,
  ...JSON.parse(one.profile),
  email: one.email,
  active: one.active === 1,
  ...(one.recovery && { recHash: '1' }),
  ...(one.must_change && { mustChange: true }),
  ...(one.last_login && { lastLogin: one.last_login }),
});

export const accountById = (db: Queries, id: string): Promise<Account | undefined> =>
  db.get<Account>`SELECT * FROM account WHERE id = ${id}`;

/** The active account that somebody has a token of. */
export async function holder(db: Queries, purpose: Purpose, token: string): Promise<Account | undefined> {
  const id = await holderOf(db, purpose, token);
  const account = id ? await accountById(db, id) : undefined;
  return account?.active ? account : undefined;
}

/** The active accounts with this username or e-mail address, in the order in which sign-in tries them. */
export async function accountsNamed(db: Queries, login: string): Promise<Account[]> {
  const name = login.trim().toLowerCase();
  if (!name) return [];
  return await db.all<Account>`
    SELECT * FROM account WHERE (username = ${name} OR email = ${name}) AND active = 1
    ORDER BY CASE kind WHEN 'owner' THEN 1 WHEN 'user' THEN 2 WHEN 'emp' THEN 3 ELSE 4 END, place, id`;
}

export const emailTaken = (): Refusal =>
  new Refusal(422, 'البريد الإلكتروني مرتبط بمستخدم آخر', 'This email is linked to another user');

/** Refuses what is no e-mail address or belongs to another account of the platform. */
export async function emailRule(tx: Queries, email: string, ownId = ''): Promise<void> {
  emailForm(email);
  await tx.lock('', 'platform');
  if (await tx.get`SELECT 1 FROM account WHERE email = ${email} AND id <> ${ownId}`) throw emailTaken();
}

export interface NewAccount {
  kind: SessionKind;
  tenant?: string;
  username: string;
  email: string;
  password: string;
  profile: object;
  mustChange?: boolean;
}

/** Makes a recovery code: the code itself, to be shown once, and what is kept of it. */
async function makeRecovery(cost: number, lane?: string): Promise<{ code: string; recovery: string }> {
  const code = newRecoveryCode();
  return { code, recovery: await hashSecret(bareCode(code), cost, lane) };
}

async function makePassword(password: string, cost: number, lane?: string): Promise<string> {
  pwRule(password);
  return hashSecret(password, cost, lane);
}

interface PasswordChange {
  /** What must hold when the password is stored, hashing having taken its time. */
  unless?: (tx: Queries) => Promise<void>;
  /** The session that stays; all others end. */
  stays?: string;
  /** Somebody else chose it: its holder must choose another. */
  temporary?: boolean;
}

export async function setPassword(
  db: Database,
  id: string,
  password: string,
  cost: number,
  more: PasswordChange = {},
): Promise<void> {
  const hash = await makePassword(password, cost, id);
  await db.atomic(async (tx) => {
    await more.unless?.(tx);
    await tx.run`UPDATE account SET password = ${hash}, must_change = ${more.temporary ? 1 : 0} WHERE id = ${id}`;
    await endTokens(tx, id, more.stays);
  });
}

/** Gives the account a new recovery code, which ends the one before. */
export async function newRecovery(db: Queries, id: string, cost: number): Promise<string> {
  const { code, recovery } = await makeRecovery(cost, id);
  await db.run`UPDATE account SET recovery = ${recovery} WHERE id = ${id}`;
  return code;
}

/**
 * Prepares an account; the function it gives enters it in the caller's transaction and gives its id.
 * Hashing takes its time: whether the names are still free is asked when the account is entered.
 */
export async function prepareAccount(
  one: NewAccount,
  cost: number,
): Promise<{ code: string; enter: (tx: Queries) => Promise<string> }> {
  const [username, email] = [one.username.trim().toLowerCase(), one.email.trim().toLowerCase()];
  usernameForm(username);
  emailForm(email);
  const password = await makePassword(one.password, cost, one.tenant);
  const { code, recovery } = await makeRecovery(cost, one.tenant);
  const enter = async (tx: Queries): Promise<string> => {
    await tx.lock('', 'platform');
    if (await tx.get`SELECT 1 FROM account WHERE username = ${username}`)
      throw new Refusal(422, 'اسم المستخدم مستخدم من قبل على المنصة', 'This username is already taken on the platform');
    await emailRule(tx, email);
    const tenant = one.tenant ?? '';
    const id = (one.kind === 'owner' ? 'O' : '') + uid();
    const profile = JSON.stringify({ ...one.profile, created: nowISO() });
    await tx.run`INSERT INTO account (id, kind, tenant, username, email, profile, password, recovery, must_change, place)
      VALUES (${id}, ${one.kind}, ${one.tenant ?? null}, ${username}, ${email}, ${profile}, ${password}, ${recovery}, ${one.mustChange ? 1 : 0},
        (SELECT coalesce(max(place), 0) + 1 FROM account WHERE tenant = ${tenant} OR (tenant IS NULL AND ${tenant} = '')))`;
    return id;
  };
  return { code, enter };
}

/** Whether the code is the one that the account's app shows now. It counts once. */
export async function useCode(db: Queries, one: Account, key: string | null, code: string): Promise<boolean> {
  const step = key ? stepOf(key, code.trim(), nowMs(), one.two_step_used) : 0;
  if (!step) return false;
  return (await db.run`UPDATE account SET two_step_used = ${step} WHERE id = ${one.id} AND two_step_used < ${step}`) > 0;
}
