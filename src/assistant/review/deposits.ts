import { S } from '../../kernel/state.ts';
import { contactBals } from '../../ledger/balances/balances.ts';
import { ctyP } from '../../ledger/countries.ts';
import { groupedBy } from '../../ledger/groups.ts';
import { contact, openBooks } from '../../ledger/lookups.ts';
import { sum } from '../../ledger/money.ts';
import { isManual } from '../../ledger/posting/collections.ts';
import { docTotals } from '../../ledger/posting/lines.ts';
import { advanceOf, leftOnAccount } from '../../ledger/posting/on-account.ts';
import type { Contact, Sale, Voucher } from '../../ledger/records.ts';
import { tax } from '../../ledger/taxes.ts';
import { vatEntries } from '../../ledger/vat/vat-entries.ts';

type Sales = readonly Readonly<Sale>[];

const salesTo = groupedBy(({ ct }: Readonly<Sale>) => [ct]);
const vouchersOf = groupedBy(({ ct }: Readonly<Voucher>) => (ct ? [ct] : []));

const haveVat = (sales: Sales): boolean => sales.some((sale) => docTotals(sale).vat > 0);

/** Less is rounding. */
const LEAST = 0.5;

interface Deposit {
  customer: Readonly<Contact>;
  amount: number;
}

/**
 * What customers have paid before there was a tax invoice, in countries where its VAT is due then. Credit that comes from credit
 * notes is no deposit, and customers abroad, or whose invoices have no VAT, owe none on deposits.
 */
export function untaxedDeposits(end: string): Deposit[] {
  const { rate } = tax('S');
  if (!ctyP().vatDue || !(rate > 0)) return [];
  const home = S.settings.company.country;
  const issued = (sales: Sales): Sales => sales.filter(({ status, date }) => status === 'issued' && date <= end);
  const all = issued(S.sales);
  const isUsual = !all.length || haveVat(all);
  // The invoice may have followed since.
  const today = contactBals();
  const openings = S.entries.filter(({ opening }) => opening);
  const deposits = [...contactBals({ to: end })].flatMap(([id, balanceThen]) => {
    const balance = Math.max(balanceThen, today.get(id) ?? 0);
    const customer = contact(id);
    if (balance > -LEAST || customer?.kind !== 'customer' || (customer.country || home) !== home) return [];
    const sales = issued(salesTo(S.sales, id));
    const vouchers = vouchersOf(S.vouchers, id).filter(({ status, date }) => status === 'posted' && date <= end);
    const credited = sum(sales, (sale) => (sale.kind === 'cn' ? docTotals(sale).total : 0));
    // The earlier system has declared the VAT of its advances.
    const brought = sum(openings, (entry) => leftOnAccount(entry.id, id, openBooks));
    const amount = Math.min(-balance - credited - brought, sum(vouchers, advanceOf));
    // Customers who pay in round figures have small credits. These are no deposits.
    const isChange = vouchers.some((voucher) => voucher.amount > 100 * amount);
    return amount > LEAST && !isChange && (sales.length ? haveVat(sales) : isUsual) ? [{ customer, amount }] : [];
  });
  if (!deposits.length) return [];
  // Entries by hand may have declared the VAT of advances.
  const declared = sum(vatEntries(), ({ entry, purpose, out }) =>
    purpose === 'tax' && isManual(entry) && entry.date <= end ? out : 0,
  );
  return sum(deposits, ({ amount }) => amount) > (declared * (100 + rate)) / rate + LEAST ? deposits : [];
}
