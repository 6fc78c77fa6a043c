import type { EndedAccess, SessionKind } from '../../src/cloud/contract.ts';
import { nowISO, nowMs } from '../../src/kernel/clock.ts';
import { uid } from '../../src/kernel/random.ts';
import type { PlatformOwner, User } from '../../src/kernel/state.ts';
import { ENDED } from '../../src/platform/developers/developers.rules.ts';
import { bareCode, emailForm, newRecoveryCode, pwRule, usernameForm } from '../../src/tenancy/passwords.rules.ts';
import type { Database, Queries } from '../database/database.ts';
import { noSession, Refusal, switchedOff } from '../refusals.ts';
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
  /** 1 while nothing has shown that the e-mail address belongs to the user. */
  unproved: 0 | 1;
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

/** The account as it is now. It may have changed while the body of its request arrived, or while large books were read. */
export async function accountNow(db: Queries, { id }: Account): Promise<Account> {
  const account = await accountById(db, id);
  if (!account?.active) throw switchedOff();
  return account;
}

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
  /** Somebody else has chosen the password. */
  mustChange?: boolean;
  /** The user has signed up, and nothing has shown yet that the e-mail address is theirs. */
  unproved?: boolean;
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

/** The start of the keys under which the unfinished sign-ins of an account are counted. */
export const signInsOf = (account: string): string => `sign-ins ${account}`;

/** Ends the API keys and webhooks that an account has made, and returns how many were in use. */
export async function endKeys(tx: Queries, account: string): Promise<number> {
  const keys = await tx.run`UPDATE api_key SET active = 0 WHERE account = ${account} AND active = 1`;
  const hooks = await tx.run`UPDATE webhook SET active = 0, last_status = ${ENDED} WHERE account = ${account} AND active = 1`;
  await tx.run`DELETE FROM webhook_event WHERE webhook IN (SELECT id FROM webhook WHERE account = ${account})`;
  return keys + hooks;
}

interface PasswordChange {
  /** Runs in the transaction that stores the password, to refuse it if something has changed during the hashing. */
  check?: (tx: Queries) => Promise<void>;
  /** The token of the session to keep; all others end. */
  stays?: string;
  /** The user must change the password at the next sign-in, as somebody else has chosen it. */
  temporary?: boolean;
  /** The user has opened a link in a mail to the account's address. */
  byMail?: boolean;
}

/**
 * Ends everything by which the account can be entered. Until a mail has reached the user, somebody else may have signed up
 * with the address: then the second step and the API keys end as well.
 */
async function endAccess(tx: Queries, id: string, { stays, byMail }: PasswordChange): Promise<EndedAccess | undefined> {
  await endTokens(tx, id, stays);
  await tx.run`DELETE FROM attempt WHERE id LIKE ${`${signInsOf(id)}%`}`;
  await tx.run`UPDATE account SET recovery = NULL WHERE id = ${id}`;
  const { tenant, two_step, unproved } = (await accountById(tx, id)) as Account;
  if (!byMail || !unproved) return undefined;

  await tx.run`UPDATE account SET unproved = 0, two_step = NULL, two_step_new = NULL WHERE id = ${id}`;
  const keys = await endKeys(tx, id);
  const others = await tx.all`SELECT 1 FROM account WHERE tenant = ${tenant} AND kind = 'user' AND active = 1 AND id <> ${id}`;
  return { twoStep: !!two_step, keys, users: others.length };
}

/**
 * Replaces a password and ends the access that others may have. Returns the user's new recovery code, if there is one: only
 * a user who has chosen the password gets it.
 */
export async function setPassword(
  db: Database,
  { id, kind }: Pick<Account, 'id' | 'kind'>,
  password: string,
  cost: number,
  more: PasswordChange = {},
): Promise<{ code?: string; ended?: EndedAccess }> {
  const hash = await makePassword(password, cost, id);
  const made = more.temporary || kind === 'emp' ? undefined : await makeRecovery(cost, id);
  const ended = await db.atomic(async (tx) => {
    await more.check?.(tx);
    await tx.run`UPDATE account SET password = ${hash}, must_change = ${more.temporary ? 1 : 0} WHERE id = ${id}`;
    const ended = await endAccess(tx, id, more);
    if (made) await tx.run`UPDATE account SET recovery = ${made.recovery} WHERE id = ${id}`;
    return ended;
  });
  return { ...(made && { code: made.code }), ...(ended && { ended }) };
}

/** Refuses a change if the password, with which it was confirmed, has been replaced in the meantime. */
export async function checkUnchanged(tx: Queries, { id, password }: Account): Promise<void> {
  if (!(await tx.get`SELECT 1 FROM account WHERE id = ${id} AND password = ${password}`)) throw noSession();
}

/** Replaces the recovery code of a user who has entered the password. */
export async function newRecovery(db: Database, account: Account, cost: number): Promise<string> {
  const { code, recovery } = await makeRecovery(cost, account.id);
  await db.atomic(async (tx) => {
    await checkUnchanged(tx, account);
    await tx.run`UPDATE account SET recovery = ${recovery} WHERE id = ${account.id}`;
  });
  return code;
}

/**
 * Changes an e-mail address, and returns whether it was another one. Links and codes that were mailed to the earlier one end.
 * When users enter an address themselves, only a code that was mailed there shows that it is theirs. A change by an
 * administrator shows nothing.
 */
export async function setEmail(tx: Queries, id: string, email: string, by: 'user' | 'proof' | 'administrator'): Promise<boolean> {
  const moved = await tx.run`UPDATE account SET email = ${email} WHERE id = ${id} AND email <> ${email}`;
  if (!moved) return false;
  const mailed = [['reset'], ['address']] satisfies [Purpose][];
  await tx.run`DELETE FROM token WHERE account = ${id} AND purpose IN (VALUES ${mailed})`;
  if (by !== 'administrator') await tx.run`UPDATE account SET unproved = ${by === 'proof' ? 0 : 1} WHERE id = ${id}`;
  return true;
}

/** Switches an account on or off. Sessions from before don't come back with it. */
export async function setActive(tx: Queries, id: string, active: boolean): Promise<void> {
  await tx.run`UPDATE account SET active = ${active ? 1 : 0} WHERE id = ${id}`;
  // When it is switched off, its sessions stay: with them, open pages learn why they are refused.
  if (active) await endTokens(tx, id);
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
  // Another person has chosen a temporary password. The code is created when the user replaces it.
  const { code, recovery } = account.mustChange ? { code: '', recovery: null } : await makeRecovery(cost, account.tenant);
  const enter = async (tx: Queries): Promise<string> => {
    await tx.lock('', 'platform');
    if (await tx.get`SELECT 1 FROM account WHERE username = ${username}`)
      throw new Refusal(422, 'اسم المستخدم مستخدم من قبل على المنصة', 'This username is already taken on the platform');
    if (email) await emailRule(tx, email);
    const tenant = account.tenant ?? '';
    const id = (account.kind === 'owner' ? 'O' : '') + uid();
    const profile = JSON.stringify({ ...account.profile, created: nowISO() });
    await tx.run`INSERT INTO account (id, kind, tenant, username, email, profile, password, recovery, must_change, unproved, place)
      VALUES (${id}, ${account.kind}, ${account.tenant ?? null}, ${username}, ${email}, ${profile}, ${password}, ${recovery},
        ${account.mustChange ? 1 : 0}, ${account.unproved ? 1 : 0},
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
