import { nowISO, nowMs } from '../kernel/clock.ts';
import { optional } from '../kernel/operation.ts';
import type { TenantRecord } from '../kernel/state.ts';
import { fail } from '../kernel/texts.ts';
import { render } from '../shell/frame.ts';
import { findAccounts, type PlatformAccount } from '../tenancy/accounts.ts';
import type { AccountRecord } from '../tenancy/records.ts';
import { enterTenant } from '../tenancy/sign-in.ts';
import { pAudit, savePlat, setOwnerSession } from '../tenancy/stores.ts';
import { passwordFits } from './credentials.ts';

/** What opens the employee portal and the accountants' desk; their modules supply it. */
const enterEss = optional<[tenant: TenantRecord, account: AccountRecord], void>('enterEss');
const enterStaff = optional<[account: AccountRecord], void>('enterStaff');

/** Failed attempts since the last success, and the time until which further ones are refused. */
const LOCK = { n: 0, until: 0 };

export function refuseWhileLocked(): void {
  if (nowMs() < LOCK.until) fail('محاولات كثيرة. حاول بعد دقيقة', 'Too many attempts. Try again in a minute');
}

export function countFailure(): void {
  if (++LOCK.n < 5) return;
  LOCK.n = 0;
  LOCK.until = nowMs() + 60_000;
}

export const forgetFailures = (): void => {
  LOCK.n = 0;
};

async function accountOf(login: string, password: string): Promise<PlatformAccount | undefined> {
  for (const account of findAccounts(login))
    if (account.u.active !== false && (await passwordFits(account.u, password))) return account;
  return undefined;
}

/** Opens the first screen of an account after a sign-in or a password reset. */
export function enterAccount(account: PlatformAccount): void {
  if (account.kind === 'user') enterTenant(account.t, account.u);
  else if (account.kind === 'emp') enterEss(account.t, account.u);
  else if (account.kind === 'staff') enterStaff(account.u);
  else {
    setOwnerSession(account.u);
    render();
  }
}

/** Signs in the first active account of this name whose password it is. */
export async function signIn(login: string, password: string): Promise<void> {
  refuseWhileLocked();
  const account = await accountOf(login, password);
  if (!account) {
    countFailure();
    fail('اسم المستخدم أو كلمة المرور غير صحيحة', 'Incorrect username or password');
  }
  forgetFailures();
  if (account.kind === 'owner') {
    account.u.lastLogin = nowISO();
    pAudit('login', 'owner');
    savePlat();
  }
  enterAccount(account);
}
