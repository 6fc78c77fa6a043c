import type { SessionKind } from '../src/cloud/contract.ts';
import { uid } from '../src/kernel/chance.ts';
import { nowISO, nowMs } from '../src/kernel/clock.ts';
import type { PlatformOwner, User } from '../src/kernel/state.ts';
import { bareCode, emailForm, newRecoveryCode, pwRule, usernameForm } from '../src/tenancy/passwords.rules.ts';
import type { Database } from './database.ts';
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

export const accountById = (db: Database, id: string): Account | undefined =>
  db.get<Account>`SELECT * FROM account WHERE id = ${id}`;

/** The active account that somebody has a token of. */
export function holder(db: Database, purpose: Purpose, token: string): Account | undefined {
  const id = holderOf(db, purpose, token);
  const account = id ? accountById(db, id) : undefined;
  return account?.active ? account : undefined;
}

/** The active accounts with this username or e-mail address, in the order in which sign-in tries them. */
export function accountsNamed(db: Database, login: string): Account[] {
  const name = login.trim().toLowerCase();
  if (!name) return [];
  return db.all<Account>`
    SELECT * FROM account WHERE (username = ${name} OR email = ${name}) AND active = 1
    ORDER BY instr('owner user emp staff', kind), rowid`;
}

export const emailTaken = (): Refusal =>
  new Refusal(422, 'البريد الإلكتروني مرتبط بمستخدم آخر', 'This email is linked to another user');

/** Refuses what is no e-mail address or belongs to another account of the platform. */
export function emailRule(db: Database, email: string, ownId = ''): void {
  emailForm(email);
  if (db.get`SELECT 1 FROM account WHERE email = ${email} AND id <> ${ownId}`) throw emailTaken();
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
async function makeRecovery(cost: number): Promise<{ code: string; recovery: string }> {
  const code = newRecoveryCode();
  return { code, recovery: await hashSecret(bareCode(code), cost) };
}

async function makePassword(password: string, cost: number): Promise<string> {
  pwRule(password);
  return hashSecret(password, cost);
}

interface PasswordChange {
  /** What must hold when the password is stored, hashing having taken its time. */
  unless?: () => void;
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
  const hash = await makePassword(password, cost);
  db.atomic(() => {
    more.unless?.();
    db.run`UPDATE account SET password = ${hash}, must_change = ${more.temporary ? 1 : 0} WHERE id = ${id}`;
    endTokens(db, id, more.stays);
  });
}

/** Gives the account a new recovery code, which ends the one before. */
export async function newRecovery(db: Database, id: string, cost: number): Promise<string> {
  const { code, recovery } = await makeRecovery(cost);
  db.run`UPDATE account SET recovery = ${recovery} WHERE id = ${id}`;
  return code;
}

/**
 * Prepares an account; the function it gives enters it, within the caller's transaction, and gives its
 * id. Hashing takes its time: whether the names are still free is asked when the account is entered.
 */
export async function prepareAccount(
  db: Database,
  one: NewAccount,
  cost: number,
): Promise<{ code: string; enter: () => string }> {
  const [username, email] = [one.username.trim().toLowerCase(), one.email.trim().toLowerCase()];
  usernameForm(username);
  emailForm(email);
  const password = await makePassword(one.password, cost);
  const { code, recovery } = await makeRecovery(cost);
  const enter = (): string => {
    if (db.get`SELECT 1 FROM account WHERE username = ${username}`)
      throw new Refusal(422, 'اسم المستخدم مستخدم من قبل على المنصة', 'This username is already taken on the platform');
    emailRule(db, email);
    const id = (one.kind === 'owner' ? 'O' : '') + uid();
    const profile = JSON.stringify({ ...one.profile, created: nowISO() });
    db.run`INSERT INTO account (id, kind, tenant, username, email, profile, password, recovery, must_change)
      VALUES (${id}, ${one.kind}, ${one.tenant ?? null}, ${username}, ${email}, ${profile}, ${password}, ${recovery}, ${one.mustChange ? 1 : 0})`;
    return id;
  };
  return { code, enter };
}

/** Whether the code is the one that the account's app shows now. It counts once. */
export function useCode(db: Database, one: Account, key: string | null, code: string): boolean {
  const step = key ? stepOf(key, code.trim(), nowMs(), one.two_step_used) : 0;
  return step > 0 && db.run`UPDATE account SET two_step_used = ${step} WHERE id = ${one.id} AND two_step_used < ${step}` > 0;
}
