import { S, UI } from '../../kernel/state.ts';
import { owedInvoices } from '../../ledger/balances/party-accounts.ts';
import { periodCount } from '../../ledger/balances/period-count.ts';
import { sale } from '../../ledger/lookups.ts';
import { r2 } from '../../ledger/money.ts';
import { docTotals } from '../../ledger/posting/lines.ts';
import { withoutOpening } from '../../ledger/posting/opening-documents.ts';
import type { Sale, VoucherAlloc } from '../../ledger/records.ts';
import { rep, saleRep } from './sales-reps.ts';
import { targetFor } from './sales-targets.ts';

/** What sales representatives have achieved, measured on net sales or on collections. */

export type Basis = 'sales' | 'coll';

/** The basis chosen in the performance report. */
export const chosenBasis = (): Basis => (UI.repOpt.basis === 'coll' ? 'coll' : 'sales');

/** The figures of a representative in a period. Those without VAT are compared with the target. */
export interface RepPerformance {
  /** Empty for sales without a representative. */
  id: string;
  target: number;
  /** Invoices less credit notes, before VAT. */
  sales: number;
  /** Receipts without and with VAT. One that is cancelled later lowers the month of its cancellation. */
  coll: number;
  collGross: number;
  /** The achievement on the chosen basis. */
  ach: number;
  /** The achievement as a fraction of the target. */
  pct: number | undefined;
  /** What is missing to the target, and what is above it. */
  rem: number;
  over: number;
  /** Invoices, and the customers on them. */
  n: number;
  cust: number;
  /** What is owed on the invoices up to the end of the period. */
  ar: number;
  comm: number;
}

interface Measured {
  sales: number;
  coll: number;
  collGross: number;
  n: number;
  customers: Set<string>;
}

const nothing = (): Measured => ({ sales: 0, coll: 0, collGross: 0, n: 0, customers: new Set() });

/** The sales and receipts of a period by representative, in one pass over the books. */
function measure(from: string, to: string): (id: string) => Measured {
  const found = new Map<string, Measured>();
  const of = (document: Readonly<Sale>): Measured => {
    const id = saleRep(document);
    const known = found.get(id) ?? nothing();
    found.set(id, known);
    return known;
  };
  for (const document of withoutOpening(S.sales)) {
    if (document.status !== 'issued' || document.date < from || document.date > to) continue;
    const measured = of(document);
    const { net } = docTotals(document);
    measured.sales += document.kind === 'cn' ? -net : net;
    if (document.kind === 'cn') continue;
    measured.n++;
    measured.customers.add(document.ct);
  }
  const collect = (count: number, { doc, amt }: VoucherAlloc): void => {
    const document = count && sale(doc);
    if (!document) return;
    const measured = of(document);
    const { net, total } = docTotals(document);
    measured.collGross += count * amt;
    if (total) measured.coll += (count * amt * net) / total;
  };
  for (const receipt of S.vouchers) {
    const count = receipt.kind === 'rcpt' ? periodCount(receipt, { from, to }) : 0;
    if (count) for (const part of receipt.alloc ?? []) collect(count, part);
  }
  // A payment in advance is collected for an invoice on the day on which it is set against it.
  const isWithin = (date = ''): boolean => date >= from && date <= to;
  for (const offset of S.offsets) collect(Number(isWithin(offset.date)) - Number(isWithin(offset.until)), offset);
  return (id) => found.get(id) ?? nothing();
}

/** What is owed on the invoices through a day, by representative. */
function owedAt(to: string): Map<string, number> {
  const owed = new Map<string, number>();
  for (const [invoice, balance] of owedInvoices())
    if (invoice.date <= to) owed.set(saleRep(invoice), (owed.get(saleRep(invoice)) ?? 0) + balance);
  return owed;
}

/** The performance of any representative in a period, both days included. */
export function performanceIn(from: string, to: string, basis = chosenBasis()): (id: string) => RepPerformance {
  const measured = measure(from, to);
  // Charts of many periods don't ask for it.
  let owed: Map<string, number> | undefined;
  return (id) => {
    const { n, customers, ...found } = measured(id);
    const amounts = { sales: r2(found.sales), coll: r2(found.coll), collGross: r2(found.collGross) };
    const target = id ? targetFor(id, from, to) : 0;
    const ach = amounts[basis];
    return {
      id,
      target,
      ...amounts,
      ach,
      pct: target ? ach / target : undefined,
      rem: Math.max(0, r2(target - ach)),
      over: Math.max(0, r2(ach - target)),
      n,
      cust: customers.size,
      get ar() {
        owed ??= owedAt(to);
        return r2(owed.get(id) ?? 0);
      },
      comm: r2((ach * (rep(id)?.comm || 0)) / 100),
    };
  };
}

export const repPerf = (id: string, from: string, to: string): RepPerformance => performanceIn(from, to)(id);
