import { S } from '../../kernel/state.ts';
import { reversedOn } from '../../ledger/balances/past-balances.ts';
import { r2, sum } from '../../ledger/money.ts';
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
  /** Received on that day, less what was given back: a cancelled receipt is taken off on the day of its cancellation. */
  cash: number;
  card: number;
  /** The credit notes of that day, also for sales of earlier days. */
  ret: number;
}

/** The sales of one cashier on a day; those of all cashiers without a username. Money and returns also belong to earlier sales. */
export function dayReport(day: string, cashier?: string): DayReport {
  const all = S.sales.filter((sale) => isTillSale(sale) && (cashier === undefined || sale.posPay?.by === cashier));
  const ids = new Set(all.map(({ id }) => id));
  const sales = all.filter(({ date }) => date === day);
  const notes = S.sales.filter(
    ({ kind, status, date, orig }) => kind === 'cn' && status === 'issued' && date === day && ids.has(orig ?? ''),
  );
  const totals = sales.map(docTotals);
  const paid = (receipts: readonly Voucher[]): number =>
    sum(
      receipts.flatMap(({ alloc = [] }) => alloc),
      ({ doc, amt }) => (ids.has(doc) ? amt : 0),
    );
  const receipts = S.vouchers.filter(({ kind }) => kind === 'rcpt');
  const received = receipts.filter(({ date }) => date === day);
  const returned = receipts.filter(({ je }) => reversedOn(je) === day);
  // After a partial return, the office receives the rest again without the till.
  const isCash = ({ pos, method }: Voucher): boolean => (pos ? pos === 'cash' : method === posAccs().cash);
  const cash = r2(paid(received.filter(isCash)) - paid(returned.filter(isCash)));
  return {
    d0: day,
    all: cashier === undefined,
    n: sales.length,
    net: sum(totals, ({ net }) => net),
    vat: sum(totals, ({ vat }) => vat),
    cash,
    card: r2(paid(received) - paid(returned) - cash),
    ret: sum(notes, (note) => docTotals(note).total),
  };
}
