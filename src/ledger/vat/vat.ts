import { atomic, keep } from '../../kernel/atomic.ts';
import { operation } from '../../kernel/operation.ts';
import { uid } from '../../kernel/random.ts';
import { readOnce } from '../../kernel/read-once.ts';
import { S } from '../../kernel/state.ts';
import { fail, L, periodText } from '../../kernel/texts.ts';
import { audit } from '../audit.ts';
import { type BalanceMap, balMap, signed } from '../balances/balances.ts';
import { countedOn } from '../balances/period-count.ts';
import { NO_END } from '../dates.ts';
import { openBooks } from '../lookups.ts';
import { r2 } from '../money.ts';
import { nextNo } from '../numbers.ts';
import { lineCalc } from '../posting/lines.ts';
import { openingTest } from '../posting/opening-documents.ts';
import { postEntry } from '../posting/posting.ts';
import { onTaxAccounts, settlementLines } from '../posting/vat-entry.ts';
import type { VatSettlement } from '../records.ts';
import { tax } from '../taxes.ts';
import { type VatEntry, vatEntries } from './vat-entries.ts';

interface Taxed {
  net: number;
  vat: number;
}

/** The figures of a return. */
export interface VatReturnBoxes {
  std: Taxed;
  zero: Taxed;
  exempt: Taxed;
  /** Out of scope, and every other code. */
  oos: Taxed;
  pstd: Taxed;
  /** Imports whose tax was paid at customs. */
  imp: Taxed;
  /** Imported services, assessed by the company itself. */
  rc: Taxed;
  pzero: Taxed;
  pexempt: Taxed;
  /** Amounts of other entries on the tax accounts. */
  other: { out: number; inn: number };
  outTotal: number;
  inTotal: number;
  net: number;
}

const SALES = new Map<string, 'std' | 'zero' | 'exempt'>(Object.entries({ S: 'std', Z: 'zero', E: 'exempt' }));
const PURCHASES = new Map<string, 'pstd' | 'imp' | 'rc' | 'pzero'>(
  Object.entries({ S: 'pstd', IM: 'imp', RC: 'rc', Z: 'pzero' }),
);

/** The first and the last day. */
export interface VatPeriod {
  from: string;
  to: string;
}

/** Finds the period that holds a day. Remembers it, as thousands of documents share the same days. */
export function periodFinder(periods: readonly VatPeriod[]): (date: string) => number {
  const found = new Map<string, number>();
  return (date) => {
    const at = found.get(date) ?? periods.findIndex(({ from, to }) => date >= from && date <= to);
    found.set(date, at);
    return at;
  };
}

/** What entries on the tax accounts add to the returns, other than those of invoices and bills. */
function addPostings(returns: readonly VatReturnBoxes[], periodOf: (date: string) => number): void {
  for (const { entry, purpose, out, inn } of vatEntries()) {
    const other = purpose !== 'sale' && purpose !== 'bill' && returns[periodOf(entry.date)]?.other;
    if (!other) continue;
    other.out = r2(other.out + out);
    other.inn = r2(other.inn + inn);
  }
}

const emptyReturn = (): VatReturnBoxes => {
  const empty = (): Taxed => ({ net: 0, vat: 0 });
  return {
    std: empty(),
    zero: empty(),
    exempt: empty(),
    oos: empty(),
    pstd: empty(),
    imp: empty(),
    rc: empty(),
    pzero: empty(),
    pexempt: empty(),
    other: { out: 0, inn: 0 },
    outTotal: 0,
    inTotal: 0,
    net: 0,
  };
};

/** The VAT returns of periods that don't overlap, from one pass over the books. */
export function vatReturns(periods: readonly VatPeriod[]): VatReturnBoxes[] {
  const returns = periods.map(emptyReturn);
  const periodOf = periodFinder(periods);
  const add = (box: Taxed, sign: number, net: number, vat: number): void => {
    box.net = r2(box.net + sign * net);
    box.vat = r2(box.vat + sign * vat);
  };
  for (const sale of S.sales) {
    const boxes = sale.status === 'issued' && returns[periodOf(sale.date)];
    if (!boxes) continue;
    const isOpening = openingTest(sale);
    for (const line of sale.lines) {
      const { net, vat } = lineCalc(line);
      if (isOpening(line) && !vat) continue;
      add(boxes[SALES.get(line.tax) ?? 'oos'], sale.kind === 'cn' ? -1 : 1, net, vat);
    }
  }
  const [inputTax, { rate }] = [openBooks.role('vat_in'), tax('S')];
  for (const bill of S.bills) {
    // Opening bills were declared in the previous system.
    if (bill.opening) continue;
    // Input tax of a cancelled bill is returned in the period of its reversal.
    for (const { date, count } of countedOn(bill)) {
      const boxes = returns[periodOf(date)];
      if (!boxes) continue;
      for (const line of bill.lines) {
        const { net, vat, rcv } = lineCalc(line);
        // A clearing agent charges the VAT that he has paid at customs.
        const isCustomsVat = line.acc === inputTax;
        if (isCustomsVat) add(boxes.imp, count, rate && (100 * net) / rate, net);
        add(boxes[PURCHASES.get(line.tax) ?? 'pexempt'], count, isCustomsVat ? 0 : net, line.tax === 'RC' ? rcv : vat);
      }
    }
  }
  addPostings(returns, periodOf);
  for (const boxes of returns) {
    const { std, rc, pstd, imp, other } = boxes;
    boxes.outTotal = r2(std.vat + rc.vat + other.out);
    boxes.inTotal = r2(pstd.vat + imp.vat + rc.vat + other.inn);
    boxes.net = r2(boxes.outTotal - boxes.inTotal);
  }
  return returns;
}

/** The VAT return of a period. */
export const vatReturn = (from: string, to: string): VatReturnBoxes => vatReturns([{ from, to }])[0] as VatReturnBoxes;

/** The settlements that nobody has taken back with an entry of his own. */
export const settlementsInForce = readOnce((): readonly VatSettlement[] => {
  const undone = new Set(vatEntries().flatMap(({ entry, isUndone }) => (isUndone ? entry.id : [])));
  return S.vatReturns.filter(({ status, je }) => status === 'posted' && !undone.has(je));
});

export type VatBalances = Pick<VatSettlement, 'out' | 'inn' | 'net'>;

/** What is on the tax accounts. */
export function vatIn(balances: BalanceMap): VatBalances {
  const balance = (name: string): number => {
    const account = openBooks.role(name) ?? '';
    return signed(account, balances.get(account));
  };
  const [out, inn] = [balance('vat_out'), balance('vat_in')];
  return { out, inn, net: r2(out - inn) };
}

/** What a settlement posts. */
interface ToSettle extends VatBalances {
  /** The last day of the period, or the later one on which its settlement was taken back. */
  date: string;
  moved: string[];
}

/**
 * What there is to settle up to the end of a period: the balances of the tax accounts, and those of a settlement that was taken
 * back after that day.
 */
export function vatToSettle(to: string): ToSettle {
  const settled = new Map(S.vatReturns.map((settlement) => [settlement.je, settlement.to]));
  const endOf = ({ undoes, entry }: VatEntry): string => (undoes ? endOf(undoes) : (settled.get(entry.id) ?? NO_END));
  const moves = vatEntries().filter((move) => move.entry.date > to && endOf(move) <= to);
  const total = vatIn(balMap({ to }));
  let date = to;
  for (const { entry } of moves) {
    const { out, inn } = onTaxAccounts(entry.lines, openBooks);
    total.out = r2(total.out + out);
    total.inn = r2(total.inn + inn);
    if (entry.date > date) date = entry.date;
  }
  return { ...total, net: r2(total.out - total.inn), date, moved: moves.map(({ entry }) => entry.id) };
}

/** Settles the VAT up to the end of a period: moves the balances of the tax accounts to VAT payable. */
export const settleVat = operation(
  'settleVat',
  (from: string, to: string): VatSettlement =>
    atomic(() => {
      const posted = settlementsInForce();
      if (posted.some((settlement) => settlement.to >= from && settlement.from <= to))
        fail('توجد تسوية لفترة متداخلة', 'A settlement already exists for an overlapping period');
      // A later settlement includes these balances.
      if (posted.some((settlement) => settlement.to > to)) fail('توجد تسوية لفترة لاحقة', 'A later period is already settled');
      const { moved, ...settled } = vatToSettle(to);
      if (!settled.out && !settled.inn) fail('لا توجد أرصدة ضريبة للتسوية', 'No VAT balances to settle');
      const no = nextNo('vat');
      // Also one that was taken back: each has one successor.
      const last = S.vatReturns.reduce<VatSettlement | undefined>(
        (latest, settlement) => (latest && latest.to > settlement.to ? latest : settlement),
        undefined,
      );
      const settlement: VatSettlement = {
        id: uid(),
        no,
        from,
        to,
        ...settled,
        filed: vatReturn(from, to).net,
        je: '',
        status: 'posted',
        ...(last && { after: last.id }),
        ...(moved.length && { moved }),
      };
      settlement.je = postEntry({
        date: settlement.date,
        memo: L('تسوية ضريبة القيمة المضافة ', 'VAT settlement ') + periodText(from, to),
        ref: no,
        src: { t: 'vat', id: settlement.id },
        lines: settlementLines(settlement, openBooks),
      }).id;
      keep(S.vatReturns).push(settlement);
      audit('post', 'vat settlement', no);
      return settlement;
    }),
);
