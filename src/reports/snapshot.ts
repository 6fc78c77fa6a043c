import { readOnce } from '../kernel/read-once.ts';
import { S } from '../kernel/state.ts';
import { type Advances, advancesOn, withAdvances } from '../ledger/balances/advances.ts';
import { type BalanceMap, balMaps, type EachOf, profitFor, signed, typeTotal } from '../ledger/balances/balances.ts';
import { openingEntries } from '../ledger/balances/journal.ts';
import { AFTER_ALL, reversedOn } from '../ledger/balances/past-balances.ts';
import { periodCount } from '../ledger/balances/period-count.ts';
import { joined, parted } from '../ledger/books.ts';
import { addDays, daysBetween } from '../ledger/dates.ts';
import { r2, sum } from '../ledger/money.ts';
import { OPENING } from '../ledger/posting/imported-balances.ts';
import { invAccounts } from '../ledger/posting/item-accounts.ts';
import { docTotals } from '../ledger/posting/lines.ts';
import { withoutOpening } from '../ledger/posting/opening-documents.ts';
import type { Bill, Sale } from '../ledger/records.ts';
import { tax } from '../ledger/taxes.ts';
import { cashBal, type Period } from './periods.ts';
import { cashDays, cashWithin } from './reports/cash-days.ts';
import { depreciationIn, profitOf, sectionTotal } from './reports/profit.ts';

/** Balances at the end of a date. */
export interface DayFigures {
  /** Total assets, total liabilities, equity. */
  ta: number;
  tl: number;
  eq: number;
  /** Current assets; current and non-current liabilities. */
  ca: number;
  cl: number;
  ncl: number;
  cash: number;
  inv: number;
  /** What customers owe and suppliers are owed. Payments in advance don't lower it: they are on the other side. */
  ar: number;
  ap: number;
  /** Prepaid expenses, deposits and payments in advance to suppliers. */
  prep: number;
  /** Non-current assets after depreciation. */
  fa: number;
}

type Taxed = 'sales' | 'bills';

/** The factor from net to VAT-inclusive amounts: that of a period's documents, or the present rate when it has none. */
const factorOf = readOnce((key = ''): number => {
  const [list, from = '', to = ''] = parted(key);
  let [net, total] = [0, 0];
  const dated = S[list as Taxed].filter(({ date }: Sale | Bill) => date >= from && date <= to);
  for (const document of withoutOpening<Sale | Bill>(dated)) {
    // A later cancellation leaves the ratios of the period as they were.
    const isInForce = document.status === 'issued' || document.status === 'approved';
    if (!isInForce && periodCount(document, { from, to }) <= 0) continue;
    const totals = docTotals(document);
    net += totals.net;
    total += totals.total;
  }
  return net ? total / net : 1 + tax('S').rate / 100;
});

/** The figures of a period from which the ratios are computed. */
export interface FinSnapshot extends Period {
  days: number;
  /** Annualising factor. */
  ann: number;
  rev: number;
  exp: number;
  net: number;
  /** Revenue, cost of revenue, operating expenses, gross and operating profit: those of the profit or loss statement. */
  opRev: number;
  direct: number;
  ga: number;
  gross: number;
  opProfit: number;
  /** Depreciation and amortisation within operating profit. */
  dep: number;
  ebitda: number;
  payroll: number;
  cogs: number;
  /** Operating cash flow. */
  ocf: number;
  /** Closing and opening balances. */
  c: DayFigures;
  o: DayFigures;
  /** The average of closing and opening balance; in the company's first period the closing balance. */
  avg: (figure: keyof DayFigures) => number;
  /** The factor from net to VAT-inclusive amounts. */
  vatF: (list: Taxed) => number;
  /** Estimated purchases: expenses that suppliers bill, and the goods that were sold or are still in stock. */
  purch: number;
}

/** The balance of the account with a system role; 0 when there is none. */
export function rb(name: string, map: BalanceMap): number {
  const code = S.accounts.find((account) => account.role === name)?.code;
  return code ? signed(code, map.get(code)) : 0;
}

function dayFigures(map: BalanceMap, advances: Readonly<Advances>): DayFigures {
  const position = withAdvances(map, advances);
  const of = (code: string): number => signed(code, position.get(code));
  const [ta, tl] = [typeTotal('asset', position), typeTotal('liability', position)];
  return {
    ta,
    tl,
    eq: r2(ta - tl),
    ca: of('11'),
    cl: of('21'),
    ncl: of('22'),
    cash: cashBal(map),
    inv: sum(invAccounts(), of),
    ar: rb('ar', position),
    ap: rb('ap', position),
    prep: r2(of('1105') + of('1106') + advances.toSuppliers),
    fa: of('12'),
  };
}

/** The figures at the end of each of these days. The totals are those of the financial position. */
export function dayFiguresOn<const D extends readonly string[]>(dates: D): EachOf<D, DayFigures> {
  const advances = advancesOn(dates);
  return balMaps(dates.map((to) => ({ to }))).map((map, i) => dayFigures(map, advances(dates[i] ?? ''))) as EachOf<D, DayFigures>;
}

/** The day to which the balances of an earlier system were entered, as known at the end of a date. */
const openedOn = (to: string): string =>
  openingEntries().find(({ id, ref }) => ref === OPENING && (reversedOn(id) ?? AFTER_ALL) > to)?.date ?? '';

/** The snapshots of several periods, computed in one pass over the journal. */
export function finSnaps<const P extends readonly Period[]>(periods: P): EachOf<P, FinSnapshot> {
  const maps = balMaps(periods);
  const figures = dayFiguresOn(periods.flatMap(({ from, to }) => [to, addDays(from, -1)]));
  const dates = periods.flatMap(({ from, to }) => [from, to]).sort();
  const cash = cashDays({ from: dates[0], to: dates.at(-1) });
  return periods.map(({ from, to }, i): FinSnapshot => {
    const map = maps[i] as BalanceMap;
    const [c, o] = figures.slice(2 * i) as [DayFigures, DayFigures];
    const days = daysBetween(from, to) + 1;
    const { rev, exp, net } = profitFor(map);
    const profit = profitOf(map);
    const [direct, ga] = [-sectionTotal(profit, 'cost'), -sectionTotal(profit, 'expenses')];
    const dep = r2(depreciationIn(profit, 'cost') + depreciationIn(profit, 'expenses'));
    const cogs = rb('cogs', map);
    const payroll = sum(['pay_proj', 'pay_admin', 'gosi_exp'], (name) => rb(name, map));
    const opProfit = profit.operating.now;
    return {
      from,
      to,
      days,
      ann: 365 / days,
      rev,
      exp,
      net,
      opRev: sectionTotal(profit, 'revenue'),
      direct,
      ga,
      gross: profit.gross.now,
      opProfit,
      dep,
      ebitda: r2(opProfit + dep),
      payroll,
      cogs,
      ocf: cashWithin(cash, { from, to }).op,
      c,
      o,
      avg: (figure) => (Math.abs(o.ta) < 0.01 || openedOn(to) >= from ? c[figure] : (c[figure] + o[figure]) / 2),
      vatF: (list) => factorOf(joined(list, from, to)),
      purch: Math.max(0, r2(direct + ga - payroll - dep + c.inv - o.inv)),
    };
  }) as EachOf<P, FinSnapshot>;
}

const snapshotOf = readOnce((period = ''): FinSnapshot => {
  const [from = '', to = ''] = parted(period);
  return finSnaps([{ from, to }])[0];
});

export const finSnap = (from: string, to: string): FinSnapshot => snapshotOf(joined(from, to));
