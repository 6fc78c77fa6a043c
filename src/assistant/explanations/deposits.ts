import { S } from '../../kernel/state.ts';
import { contactBals } from '../../ledger/balances/balances.ts';
import { ctyP } from '../../ledger/countries.ts';
import { halfUnit, sum } from '../../ledger/money.ts';
import { docTotals } from '../../ledger/posting/lines.ts';
import { advanceOf } from '../../ledger/posting/on-account.ts';
import { tax } from '../../ledger/taxes.ts';

/**
 * What customers have paid before there was a tax invoice, in countries where its VAT is due then. Credit that comes from credit
 * notes is no deposit. Customers abroad, and those whose invoices have no VAT, owe none on deposits either.
 */
export function untaxedDeposits(end: string): number {
  if (!ctyP().vatDue || !(tax('S').rate > 0)) return 0;
  const balances = contactBals({ to: end });
  const home = S.settings.company.country;
  const deposits = new Map(
    S.contacts
      .filter(({ kind, id, country = home }) => kind === 'customer' && country === home && (balances.get(id) ?? 0) < -halfUnit())
      .map(({ id }) => [id, { credit: -(balances.get(id) ?? 0), received: 0, isInvoiced: false, isTaxed: false }]),
  );
  if (!deposits.size) return 0;
  for (const sale of S.sales) {
    const own = deposits.get(sale.ct);
    if (!own || sale.status !== 'issued' || sale.date > end) continue;
    own.isInvoiced = true;
    own.isTaxed ||= docTotals(sale).vat > 0;
    if (sale.kind === 'cn') own.credit -= docTotals(sale).total;
  }
  for (const voucher of S.vouchers) {
    const own = deposits.get(voucher.ct ?? '');
    if (own && voucher.status === 'posted' && voucher.date <= end) own.received += advanceOf(voucher);
  }
  return sum([...deposits.values()], ({ credit, received, isInvoiced, isTaxed }) =>
    isInvoiced && !isTaxed ? 0 : Math.max(0, Math.min(credit, received)),
  );
}
