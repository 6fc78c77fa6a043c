import { afterBilling, conTotal, nextBilling, type ServiceContract } from '../../industries/contracts/contracts.rules.ts';
import { S } from '../../kernel/state.ts';
import { type BalanceMap, signed } from '../../ledger/balances/balances.ts';
import { entriesOn } from '../../ledger/balances/journal.ts';
import { owedBills, owedInvoices } from '../../ledger/balances/party-accounts.ts';
import { addDays, addMonths, isDay, monthEnd, ymAdd } from '../../ledger/dates.ts';
import { cashAccounts, contact, entry, openBooks } from '../../ledger/lookups.ts';
import { r2, sum } from '../../ledger/money.ts';
import { payrollTotals } from '../../ledger/payroll/payroll.ts';
import { payrollsOwed } from '../../ledger/payroll/payroll-run.ts';
import { vatIn } from '../../ledger/vat/vat.ts';
import { vatOwed, vatPeriodOn, vatReturnDue } from '../../ledger/vat/vat-periods.ts';
import type { CashForecastItem } from './cash-forecast.rules.ts';

/** What the books say will come in and go out, source by source. */

/** An amount on the date on which it is expected; negative when it goes out. */
export interface CashFlow {
  source: string;
  date: string;
  amount: number;
}

/** The weeks of a forecast. */
export interface Horizon {
  today: string;
  /** The Monday of the first week, and the last day of the last one. */
  from: string;
  to: string;
}

/** Days from a document to its payment, for documents without a due date. */
const termsOf = (party: string): number => contact(party)?.terms || 30;

const dueOf = ({ due, date, ct }: { due?: string; date: string; ct: string }): string => due || addDays(date, termsOf(ct));

/** Open invoices on their due dates. Of those overdue, the expected part comes in over the two weeks after this one. */
export function* collections({ today, from }: Horizon, expected: number): Generator<CashFlow> {
  const late = [addDays(from, 7), addDays(from, 14)] as const;
  for (const [invoice, balance] of owedInvoices()) {
    const date = dueOf(invoice);
    if (date >= today) {
      yield { source: 'ar', date, amount: balance };
      continue;
    }
    const amount = r2((balance * expected) / 100);
    const half = r2(amount / 2);
    yield { source: 'od', date: late[0], amount: half };
    yield { source: 'od', date: late[1], amount: r2(amount - half) };
  }
}

/** The most invoices of one contract. */
const BILLINGS = 6;

/** What service contracts will bill, collected after the client's terms. */
export function* contracts({ to }: Horizon): Generator<CashFlow> {
  for (const contract of S.contracts) {
    if (contract.status !== 'active') continue;
    let at: ServiceContract = contract;
    for (let count = 0; count < BILLINGS; count++) {
      const billing = nextBilling(at);
      if (!billing || billing.date > to) break;
      yield { source: 'con', date: addDays(billing.date, termsOf(contract.ct)), amount: conTotal(contract) };
      at = { ...at, ...afterBilling(at, billing) };
    }
  }
}

/** Open bills on their due dates; those overdue are paid this week. */
export function* payments({ today, from }: Horizon): Generator<CashFlow> {
  for (const [bill, balance] of owedBills()) {
    const date = dueOf(bill);
    yield { source: 'ap', date: date < today ? from : date, amount: -balance };
  }
}

/**
 * What is still to be paid of posted payrolls, and the latest one repeated for four months. Salaries are paid at the end of
 * the month, social insurance on the 15th of the following one.
 */
export function* salaries(): Generator<CashFlow> {
  const posted = S.payrolls.filter(({ status }) => status === 'posted').sort((a, b) => (a.period > b.period ? -1 : 1));
  const owed = payrollsOwed();
  for (const { id, period } of posted) {
    const { salaries = 0, insurance = 0 } = owed.get(id) ?? {};
    yield { source: 'pay', date: monthEnd(period), amount: -salaries };
    yield { source: 'gosi', date: addDays(monthEnd(period), 15), amount: -insurance };
  }
  const [latest] = posted;
  if (!latest) return;
  const { net, gosiEe, gosiEr } = payrollTotals(latest);
  for (let months = 1; months <= 4; months++) {
    const period = ymAdd(latest.period, months);
    yield { source: 'pay', date: monthEnd(period), amount: -net };
    yield { source: 'gosi', date: `${ymAdd(period, 1)}-15`, amount: -r2(gosiEe + gosiEr) };
  }
}

/** The VAT owed so far: that of earlier periods is paid when the last of them is due, the rest with the present one. */
export function* vat({ today }: Horizon, balances: BalanceMap): Generator<CashFlow> {
  const { from, to } = vatPeriodOn(today);
  const payable = openBooks.role('vat_pay') ?? '';
  const total = signed(payable, balances.get(payable)) + vatIn(balances).net;
  const earlier = Math.max(0, sum([...vatOwed(from).values()]));
  const present = r2(total - earlier);
  if (earlier) yield { source: 'vat', date: vatReturnDue(addDays(from, -1)), amount: -earlier };
  if (present > 0) yield { source: 'vat', date: vatReturnDue(to), amount: -present };
}

/** What is entered with a later date, such as cheques that were written ahead. Those that were cancelled before it move no cash. */
export function* enteredAhead({ today }: Horizon): Generator<CashFlow> {
  const accounts = cashAccounts().map(({ code }) => code);
  for (const { date, lines, reversedBy, reversalOf } of entriesOn(accounts))
    if (date > today && !reversedBy && !((entry(reversalOf)?.date ?? '') > today))
      yield { source: 'ahead', date, amount: sum(lines, ({ acc, dr, cr }) => (accounts.includes(acc) ? dr - cr : 0)) };
}

/** The date of an item. One that repeats comes again until the forecast ends, from today on. */
function* datesOf({ date, rep }: CashForecastItem, { today, to }: Horizon): Generator<string> {
  const first = date || today;
  if (!isDay(first) || (rep !== 'w' && rep !== 'm')) return yield first;
  const nth = (count: number): string => (rep === 'w' ? addDays(first, 7 * count) : addMonths(first, count));
  for (let count = 0; nth(count) <= to; count++) if (nth(count) >= today) yield nth(count);
}

/** The items that users have entered. */
export function* manualItems(horizon: Horizon): Generator<CashFlow> {
  for (const item of S.cfItems)
    for (const date of datesOf(item, horizon))
      if (!item.end || date <= item.end) yield { source: `man:${item.id}`, date, amount: item.amt };
}
