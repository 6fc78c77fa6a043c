import { S } from '../../kernel/state.ts';
import { entry } from '../../ledger/lookups.ts';
import { sum } from '../../ledger/money.ts';
import { docTotals } from '../../ledger/posting/lines.ts';
import type { Voucher } from '../../ledger/records.ts';
import { isTillSale } from './till.rules.ts';
import { posAccs } from './till-settings.ts';

/** What the till has sold on a day, and the money that must be there. */

export interface DayReport {
  /** The day. */
  d0: string;
  /** All cashiers. */
  all: boolean;
  /** Number of invoices. */
  n: number;
  net: number;
  vat: number;
  cash: number;
  card: number;
  /** The credit notes of that day for its sales. */
  ret: number;
}

/** Whether a receipt's money was there at the end of its day: a receipt that is cancelled on a later day still counts. */
function isHeld({ status, date, je }: Readonly<Voucher>): boolean {
  const reversal = entry(entry(je)?.reversedBy);
  return status === 'posted' || (!!reversal && reversal.date > date);
}

/** The sales of one cashier on a day; those of all cashiers without a username. */
export function dayReport(day: string, cashier?: string): DayReport {
  const sales = S.sales.filter(
    (sale) => isTillSale(sale) && sale.date === day && (cashier === undefined || sale.posPay?.by === cashier),
  );
  const ids = new Set(sales.map(({ id }) => id));
  const notes = S.sales.filter(
    ({ kind, status, date, orig }) => kind === 'cn' && status === 'issued' && date === day && ids.has(orig ?? ''),
  );
  const totals = sales.map(docTotals);
  const receipts = S.vouchers.filter((voucher) => voucher.kind === 'rcpt' && voucher.date === day && isHeld(voucher));
  // After a partial return, the office receives the rest again without the till.
  const isCash = ({ pos, method }: Voucher): boolean => (pos ? pos === 'cash' : method === posAccs().cash);
  const received = (inCash: boolean): number =>
    sum(
      receipts.filter((voucher) => isCash(voucher) === inCash).flatMap(({ alloc = [] }) => alloc),
      ({ doc, amt }) => (ids.has(doc) ? amt : 0),
    );
  return {
    d0: day,
    all: cashier === undefined,
    n: sales.length,
    net: sum(totals, ({ net }) => net),
    vat: sum(totals, ({ vat }) => vat),
    cash: received(true),
    card: received(false),
    ret: sum(notes, (note) => docTotals(note).total),
  };
}
