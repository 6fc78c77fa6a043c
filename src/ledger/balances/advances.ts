import { S } from '../../kernel/state.ts';
import type { Named } from '../../kernel/texts.ts';
import { addDays } from '../dates.ts';
import { acc, openBooks, role } from '../lookups.ts';
import { r2, sum } from '../money.ts';
import { creditedBy, isInForce, offsetsFrom, usedBy } from '../posting/on-account.ts';
import { type BalanceMap, partyTotals, rollUp } from './balances.ts';
import { add, openingEntries, type Totals } from './journal.ts';
import { onAccountOn } from './party-accounts.ts';
import { AFTER_ALL, reversedOn } from './past-balances.ts';

/**
 * Payments in advance, as a statement of financial position shows them. The ledger has them on the accounts of customers and
 * suppliers, where they lower what others owe or are owed. The statement doesn't set off one party against another: a credit
 * balance on receivables is a liability, a debit balance on payables an asset. Each of the two accounts is looked at by
 * itself, as manual entries can put a customer on payables or a supplier on receivables.
 *
 * What the same party has on account does lower its invoices, as in ageing and reminders: most of it is receipts that nobody
 * has matched yet, and they would inflate both sides. Credits of an earlier system stay where it had them until they are used:
 * deposits apart, even while the party has open invoices, and credit notes among the receivables or payables.
 */
export interface Advances {
  fromCustomers: number;
  toSuppliers: number;
}

interface AdvanceLine extends Named {
  key: keyof Advances;
  /** The role of the account that has them in the ledger, and of the one beside which the statement lists them. */
  within: 'ar' | 'ap';
  beside: 'ar' | 'ap';
}

export const ADVANCES: readonly AdvanceLine[] = [
  { key: 'fromCustomers', ar: 'دفعات مقدمة من العملاء', en: 'Advances from customers', within: 'ar', beside: 'ap' },
  { key: 'toSuppliers', ar: 'دفعات مقدمة للموردين', en: 'Payments in advance to suppliers', within: 'ap', beside: 'ar' },
];

/** What an earlier system kept apart, or else among the invoices, and is still there at the end of a day, by party. */
function depositsOn(date: string, balanceOf: (ct: string) => number, isApart: boolean): ReadonlyMap<string, number> {
  const left = new Map<string, number>();
  for (const entry of openingEntries()) {
    if (entry.deposit !== isApart || entry.date > date || (reversedOn(entry.id) ?? AFTER_ALL) <= date) continue;
    const ct = entry.lines.find((line) => line.ct)?.ct ?? '';
    const used = sum(offsetsFrom(S.offsets, entry.id), (offset) => isInForce(offset, date) && usedBy(offset));
    left.set(ct, r2((left.get(ct) ?? 0) + creditedBy(entry, ct, openBooks) - used));
  }
  // A deposit may have been paid back, too.
  for (const [ct, amount] of left) left.set(ct, Math.min(amount, onAccountOn(ct, date, balanceOf(ct))));
  return left;
}

/** The payments in advance at the end of each of these days, without those of some parties. */
export function advancesOn(
  dates: readonly string[],
  without: ReadonlySet<string> = new Set(),
): (date: string) => Readonly<Advances> {
  const suppliers = new Set(S.contacts.filter(({ kind }) => kind === 'supplier').map(({ id }) => id));
  const balances: Totals = new Map();
  /** That of a customer on receivables, of a supplier on payables: where the balances of an earlier system are, too. */
  const balanceOf = (ct: string): number => r2(balances.get(ct)?.[suppliers.has(ct) ? 'cr' : 'dr'] ?? 0);
  const found = new Map<string, Advances>();
  let from = '';
  for (const date of [...new Set(dates)].sort()) {
    for (const [ct, { dr, cr }] of partyTotals({ from, to: date })) add(balances, ct, dr, cr);
    const [apart, among] = [depositsOn(date, balanceOf, true), depositsOn(date, balanceOf, false)];
    const inAdvance = (ct: string, balance: number, isOwn: boolean): number =>
      isOwn ? Math.max(0, -balance - (among.get(ct) ?? 0), apart.get(ct) ?? 0) : Math.max(0, -balance);
    const advances = { fromCustomers: 0, toSuppliers: 0 };
    for (const [ct, { dr, cr }] of balances) {
      if (without.has(ct)) continue;
      advances.fromCustomers += inAdvance(ct, dr, !suppliers.has(ct));
      advances.toSuppliers += inAdvance(ct, cr, suppliers.has(ct));
    }
    found.set(date, { fromCustomers: r2(advances.fromCustomers), toSuppliers: r2(advances.toSuppliers) });
    from = addDays(date, 1);
  }
  return (date) => found.get(date) as Advances;
}

/**
 * Balances with payments in advance on their own side: receivables and payables are without them, and the headers above have
 * both.
 */
export function withAdvances(balances: BalanceMap, { fromCustomers, toSuppliers }: Readonly<Advances>): BalanceMap {
  if (!fromCustomers && !toSuppliers) return balances;
  const [receivables, payables] = [acc(role('ar')), acc(role('ap'))];
  const moved: BalanceMap = new Map();
  add(moved, receivables?.code ?? '', fromCustomers, 0);
  add(moved, receivables?.parent ?? '', toSuppliers, 0);
  add(moved, payables?.code ?? '', 0, toSuppliers);
  add(moved, payables?.parent ?? '', 0, fromCustomers);
  const shown: BalanceMap = new Map([...balances].map(([code, sides]) => [code, { ...sides }]));
  for (const [code, { dr, cr }] of rollUp(moved)) add(shown, code, dr, cr);
  return shown;
}
