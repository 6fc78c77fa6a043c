import type { SessionKind } from '../../src/cloud/contract.ts';
import { nowISO, nowMs } from '../../src/kernel/clock.ts';
import { uid } from '../../src/kernel/random.ts';
import type { PlatformOwner, User } from '../../src/kernel/state.ts';
import { bareCode, emailForm, newRecoveryCode, pwRule, usernameForm } from '../../src/tenancy/passwords.rules.ts';
import type { Database, Queries } from '../database/database.ts';
import { Refusal } from '../refusals.ts';
import { hashSecret } from './passwords.ts';
import { endTokens, extendSession, hashOf, type Purpose } from './tokens.ts';
import { stepOf } from './two-step.ts';

/** An account with which somebody can sign in. */
export interface Account {
  id: string;
  kind: SessionKind;
  /** The subscriber; null for the operator's own people. */
  tenant: string | null;
  username: string;
  email: string;
  active: 0 | 1;
  /** JSON text of the other fields that pages see. */
  profile: string;
  password: string;
  recovery: string | null;
  must_change: 0 | 1;
  last_login: string | null;
  /** The key of two-step verification, once it is on. */
  two_step: string | null;
  /** A key that has been shown but not yet confirmed with a code. */
  two_step_new: string | null;
  /** The time step of the last used code, so that no code can be used twice. */
  two_step_used: number;
  /** Whether the subscriber demands two-step verification, if that was read together with the account. */
  demanded?: 0 | 1 | null;
}

/** The account for the page, without hashes and keys. */
export const seenAccount = <A extends { id: string } = User & PlatformOwner>(account: Account): A => ({
  id: account.id,
  username: account.username,
  ...JSON.parse(account.profile),
  email: account.email,
  active: account.active === 1,
  ...(account.recovery && { recHash: '1' }),
  ...(account.must_change && { mustChange: true }),
  ...(account.last_login && { lastLogin: account.last_login }),
});

export const accountById = (db: Queries, id: string): Promise<Account | undefined> =>
  db.get<Account>`SELECT * FROM account WHERE id = ${id}`;

/** The active account that a token belongs to. */
export async function holder(db: Queries, purpose: Purpose, token: string): Promise<Account | undefined> {
  const account = await db.get<Account & { until: number }>`
    SELECT account.*, token.until, tenant.two_step AS demanded
    FROM token JOIN account ON account.id = token.account LEFT JOIN tenant ON tenant.id = account.tenant
    WHERE token.hash = ${hashOf(token)} AND token.purpose = ${purpose} AND token.until > ${nowMs()} AND account.active = 1`;
  if (account && purpose === 'session') await extendSession(db, token, account.until);
  return account;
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

/** Refuses text that isn't an e-mail address, and the address of another account. */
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

/** Makes a recovery code: the code itself, which is shown once, and the hash to store. */
async function makeRecovery(cost: number, lane?: string): Promise<{ code: string; recovery: string }> {
  const code = newRecoveryCode();
  return { code, recovery: await hashSecret(bareCode(code), cost, lane) };
}

async function makePassword(password: string, cost: number, lane?: string): Promise<string> {
  pwRule(password);
  return hashSecret(password, cost, lane);
}

interface PasswordChange {
  /** Runs in the transaction that stores the password, to refuse it if something has changed during the hashing. */
  check?: (tx: Queries) => Promise<void>;
  /** The token of the session to keep; all others end. */
  stays?: string;
  /** The user must change the password at the next sign-in, as somebody else has chosen it. */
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
    await more.check?.(tx);
    await tx.run`UPDATE account SET password = ${hash}, must_change = ${more.temporary ? 1 : 0} WHERE id = ${id}`;
    await endTokens(tx, id, more.stays);
  });
}

/** Replaces the recovery code of an account. */
export async function newRecovery(db: Queries, id: string, cost: number): Promise<string> {
  const { code, recovery } = await makeRecovery(cost, id);
  await db.run`UPDATE account SET recovery = ${recovery} WHERE id = ${id}`;
  return code;
}

/** Switches off two-step verification, for users who have lost their authenticator app. */
export async function resetTwoStep(db: Queries, id: string): Promise<void> {
  await db.run`UPDATE account SET two_step = NULL, two_step_new = NULL WHERE id = ${id}`;
}

/**
 * Hashes the secrets of a new account. `enter` then adds the account in the caller's transaction and returns its id. It
 * refuses a user name or e-mail address that is taken.
 */
export async function prepareAccount(
  account: NewAccount,
  cost: number,
): Promise<{ code: string; enter: (tx: Queries) => Promise<string> }> {
  const [username, email] = [account.username.trim().toLowerCase(), account.email.trim().toLowerCase()];
  usernameForm(username);
  // Employees don't need an e-mail address.
  if (email || account.kind !== 'emp') emailForm(email);
  const password = await makePassword(account.password, cost, account.tenant);
  // No recovery code for employees: they get a new password from human resources or by e-mail.
  const { code, recovery } = account.kind === 'emp' ? { code: '', recovery: null } : await makeRecovery(cost, account.tenant);
  const enter = async (tx: Queries): Promise<string> => {
    await tx.lock('', 'platform');
    if (await tx.get`SELECT 1 FROM account WHERE username = ${username}`)
      throw new Refusal(422, 'اسم المستخدم مستخدم من قبل على المنصة', 'This username is already taken on the platform');
    if (email) await emailRule(tx, email);
    const tenant = account.tenant ?? '';
    const id = (account.kind === 'owner' ? 'O' : '') + uid();
    const profile = JSON.stringify({ ...account.profile, created: nowISO() });
    await tx.run`INSERT INTO account (id, kind, tenant, username, email, profile, password, recovery, must_change, place)
      VALUES (${id}, ${account.kind}, ${account.tenant ?? null}, ${username}, ${email}, ${profile}, ${password}, ${recovery}, ${account.mustChange ? 1 : 0},
        (SELECT coalesce(max(place), 0) + 1 FROM account WHERE tenant = ${tenant} OR (tenant IS NULL AND ${tenant} = '')))`;
    return id;
  };
  return { code, enter };
}

/** Checks a code of the account's authenticator app. Each code is valid only once. */
export async function useCode(db: Queries, account: Account, key: string | null, code: string): Promise<boolean> {
  const step = key ? stepOf(key, code.trim(), nowMs(), account.two_step_used) : 0;
  if (!step) return false;
  return (await db.run`UPDATE account SET two_step_used = ${step} WHERE id = ${account.id} AND two_step_used < ${step}`) > 0;
}
