import { S } from '../../../kernel/state.ts';
import { r2, sum } from '../../../ledger/money.ts';
import type { BankLine } from '../bank.rules.ts';

/** What cash boxes hold, and what is owed on other accounts: lines can't take more. */

/** Debits less credits of each account by day, without what open lines take. */
export type AccountBalances = ReadonlyMap<string, Map<string, number>>;

/** Posts a line on its counter account. */
export function takeFrom(balances: AccountBalances, account: string, { date, amt }: Readonly<BankLine>): void {
  const days = balances.get(account);
  days?.set(date, (days.get(date) ?? 0) - amt);
}

/** `renewed` are the lines that get a new suggestion. */
export function* balancesOf(
  accounts: readonly (string | undefined)[],
  renewed: readonly Readonly<BankLine>[] = [],
): Generator<void, AccountBalances> {
  const balances = new Map(accounts.flatMap((account) => (account ? [[account, new Map<string, number>()] as const] : [])));
  for (const { status, date, lines } of S.entries) {
    yield;
    if (status !== 'posted') continue;
    for (const { acc, dr, cr } of lines) {
      const days = balances.get(acc);
      days?.set(date, (days.get(date) ?? 0) + (dr || 0) - (cr || 0));
    }
  }
  const isRenewed = new Set(renewed);
  for (const line of S.bankLines) {
    const isWaiting = line.status === 'open' || line.status === 'pending';
    if (isWaiting && !isRenewed.has(line)) takeFrom(balances, line.sug?.acc ?? '', line);
  }
  return balances;
}

/** What an account has for a line: the balance on the day of the line or now, whichever is smaller. */
export function leftFor({ amt, date }: Readonly<BankLine>, balances: AccountBalances, account = ''): number {
  const days = [...(balances.get(account) ?? [])];
  const then = days.filter(([day]) => day <= date);
  return r2(Math.min(...[days, then].map((some) => Math.sign(amt) * sum(some, ([, amount]) => amount))));
}
