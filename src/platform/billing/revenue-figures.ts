import { PLAT } from '../../kernel/state.ts';
import { monthEnd, todayISO, ymAdd, ymOf } from '../../ledger/dates.ts';
import { bEarned, bTotals, paidAmounts, type SubscriptionInvoice, total } from './billing.rules.ts';
import { BIL, bBal, bDeferred, bState } from './billing.ts';

/** The figures of the revenue tab. */

const isIssued = ({ status }: SubscriptionInvoice): boolean => status !== 'void';
const beforeVat = (invoice: SubscriptionInvoice): number => bTotals(invoice).sub;

export function platMetrics(today = todayISO()) {
  const invoices = BIL().invoices.filter(isIssued);
  const payments = BIL().payments.filter((payment) => !payment.void);
  const paid = paidAmounts(payments);
  const newYear = `${today.slice(0, 4)}-01-01`;
  const thisYear = ({ date }: { date: string }): boolean => date >= newYear && date <= today;
  const balance = (invoice: SubscriptionInvoice): number => bBal(invoice, paid);
  return {
    soldAll: total(invoices, beforeVat),
    soldYtd: total(invoices.filter(thisYear), beforeVat),
    vatAll: total(invoices, (invoice) => bTotals(invoice).vat),
    collAll: total(payments, ({ amount }) => amount),
    collYtd: total(payments.filter(thisYear), ({ amount }) => amount),
    ar: total(invoices, balance),
    overdue: total(
      invoices.filter((invoice) => bState(invoice, today, paid) === 'overdue'),
      balance,
    ),
    earnedYtd: total(invoices, (invoice) => bEarned(invoice, newYear, today)),
    deferred: bDeferred(today),
  };
}

/** The twelve months that end with today's, oldest first. */
export function bMonths(today = todayISO()) {
  const invoices = BIL().invoices.filter(isIssued);
  const payments = BIL().payments.filter((payment) => !payment.void);
  return Array.from({ length: 12 }, (_, i) => {
    const month = ymAdd(ymOf(today), i - 11);
    const [first, last] = [`${month}-01`, monthEnd(month)];
    const issued = invoices.filter(({ date }) => ymOf(date) === month);
    const fresh = issued.filter(({ kind }) => kind === 'new').length;
    return {
      month,
      invoiced: total(issued, beforeVat),
      vat: total(issued, (invoice) => bTotals(invoice).vat),
      fresh,
      renewals: issued.length - fresh,
      collected: total(payments, ({ date, amount }) => (ymOf(date) === month ? amount : 0)),
      earned: total(invoices, (invoice) => bEarned(invoice, first, last)),
      deferred: bDeferred(last),
    };
  });
}

export type MonthFigures = ReturnType<typeof bMonths>[number];

/** The subscribers with the most revenue, without the operator itself. */
export function topSubscribers() {
  const sold = new Map<string, number>();
  for (const invoice of BIL().invoices)
    if (isIssued(invoice)) sold.set(invoice.tid, (sold.get(invoice.tid) ?? 0) + beforeVat(invoice));
  return (PLAT?.tenants ?? [])
    .filter((tenant) => !tenant.internal && (sold.get(tenant.id) ?? 0) > 0)
    .map((tenant) => ({ tenant, sales: sold.get(tenant.id) ?? 0 }))
    .sort((a, b) => b.sales - a.sales)
    .slice(0, 6);
}
