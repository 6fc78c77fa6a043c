/*
 * Turns the invoices and payments of the platform into the sums that the revenue tab shows. The
 * void invoices are dropped and the amounts of the others worked out once; that list is then
 * handed to the functions that build the running totals, the twelve monthly rows and the ranking.
 * Payments are read afresh from BIL() and filtered there. Dates are ISO text, so comparing them as
 * text gives their order in time.
 */
import { PLAT } from '../../kernel/state.ts';
import { monthEnd, monthsFrom, todayISO, ymAdd, ymOf } from '../../ledger/dates.ts';
import {
  bEarned,
  bTotals,
  deferredOf,
  HALF_CENT,
  type InvoiceTotals,
  paidAmounts,
  type SubscriptionInvoice,
  total,
} from './billing.rules.ts';
import { BIL, bBal } from './billing.ts';

/** The figures of the revenue tab. */

/** An invoice that counts, with its amounts. All figures share them, as there may be tens of thousands of invoices. */
export interface BilledInvoice {
  invoice: SubscriptionInvoice;
  totals: InvoiceTotals;
  balance: number;
}

/**
 * A caller that also needs the paid amounts passes its own map, so they are added up once.
 * Returning an empty list from flatMap is what leaves a void invoice out.
 */
export const billedInvoices = (paid = paidAmounts(BIL().payments)): BilledInvoice[] =>
  BIL().invoices.flatMap((invoice) => {
    const totals = bTotals(invoice);
    return invoice.status === 'void' ? [] : { invoice, totals, balance: bBal(invoice, paid, totals) };
  });

export function platMetrics(billed: readonly BilledInvoice[], today = todayISO()) {
  const payments = BIL().payments.filter((payment) => !payment.void);
  // With today at 2025-03-10 the year runs from 2025-01-01 to 2025-03-10, both included; anything
  // dated later is left out.
  const newYear = `${today.slice(0, 4)}-01-01`;
  const thisYear = ({ date }: { date: string }): boolean => date >= newYear && date <= today;
  // Sales are counted before VAT, collections as the amounts received. An invoice due today is not
  // overdue yet, and a remainder up to HALF_CENT counts as settled.
  return {
    soldAll: total(billed, ({ totals }) => totals.sub),
    soldYtd: total(billed, ({ invoice, totals }) => (thisYear(invoice) ? totals.sub : 0)),
    vatAll: total(billed, ({ totals }) => totals.vat),
    collAll: total(payments, ({ amount }) => amount),
    collYtd: total(payments, (payment) => (thisYear(payment) ? payment.amount : 0)),
    ar: total(billed, ({ balance }) => balance),
    overdue: total(billed, ({ invoice, balance }) => (balance > HALF_CENT && invoice.due < today ? balance : 0)),
    earnedYtd: total(billed, ({ invoice, totals }) => bEarned(invoice, newYear, today, totals)),
    deferred: total(billed, ({ invoice, totals }) => deferredOf(invoice, today, totals)),
  };
}

/** The twelve months that end with today's, oldest first. */
export function bMonths(billed: readonly BilledInvoice[], today = todayISO()) {
  const payments = BIL().payments.filter((payment) => !payment.void);
  // Eleven months back plus the current one: in 2025-03 the rows run from 2024-04 to 2025-03.
  return monthsFrom(ymAdd(ymOf(today), -11), 12).map((month) => {
    const [first, last] = [`${month}-01`, monthEnd(month)];
    const inMonth = ({ date }: { date: string }): boolean => date >= first && date <= last;
    const issued = billed.filter(({ invoice }) => inMonth(invoice));
    const fresh = issued.filter(({ invoice }) => invoice.kind === 'new').length;
    // Of all others, nothing is earned in the month or deferred at its end.
    const running = billed.filter(({ invoice: { date, from, to } }) => to >= first && (date <= last || from <= last));
    // Each row covers the whole month, so the current month's deferred figure is taken at month
    // end and can differ from that of platMetrics, which stops at today.
    return {
      month,
      invoiced: total(issued, ({ totals }) => totals.sub),
      vat: total(issued, ({ totals }) => totals.vat),
      fresh,
      renewals: issued.length - fresh,
      collected: total(payments.filter(inMonth), ({ amount }) => amount),
      earned: total(running, ({ invoice, totals }) => bEarned(invoice, first, last, totals)),
      deferred: total(running, ({ invoice, totals }) => deferredOf(invoice, last, totals)),
    };
  });
}

export type MonthFigures = ReturnType<typeof bMonths>[number];

/** The subscribers with the most revenue, without the operator itself. */
export function topSubscribers(billed: readonly BilledInvoice[]) {
  const sold = new Map<string, number>();
  for (const { invoice, totals } of billed) sold.set(invoice.tid, (sold.get(invoice.tid) ?? 0) + totals.sub);
  // Without PLAT the list is empty. filter and map build new arrays, so the sort leaves
  // PLAT.tenants in its own order.
  return (PLAT?.tenants ?? [])
    .filter((tenant) => !tenant.internal && (sold.get(tenant.id) ?? 0) > 0)
    .map((tenant) => ({ tenant, sales: sold.get(tenant.id) ?? 0 }))
    .sort((a, b) => b.sales - a.sales)
    .slice(0, 6);
}
