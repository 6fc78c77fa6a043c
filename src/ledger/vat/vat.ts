import { atomic, keep } from '../../kernel/atomic.ts';
import { operation } from '../../kernel/operation.ts';
import { uid } from '../../kernel/random.ts';
import { S } from '../../kernel/state.ts';
import { fail, L, periodText } from '../../kernel/texts.ts';
import { audit } from '../audit.ts';
import { type BalanceMap, balMap, eachLine, signed } from '../balances/balances.ts';
import { countedOn } from '../balances/period-count.ts';
import { acc, entry, openBooks, role } from '../lookups.ts';
import { r2, sum } from '../money.ts';
import { nextNo } from '../numbers.ts';
import { isResult } from '../posting/closings.ts';
import { lineCalc } from '../posting/lines.ts';
import { openingTest } from '../posting/opening-documents.ts';
import { oppositeEntries } from '../posting/opposite-entries.ts';
import { postEntry } from '../posting/posting.ts';
import { settlementLines } from '../posting/vat-entry.ts';
import type { JournalEntry, JournalLine, VatSettlement } from '../records.ts';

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

/** The entry itself, or the one that it undoes. */
const undone = (posted: Readonly<JournalEntry>): Readonly<JournalEntry> => entry(posted.reversalOf) ?? posted;

/** Whether an entry is of an invoice or a bill: the return counts the document. */
const isOfDocument = (posted: Readonly<JournalEntry>): boolean => ['sale', 'bill'].includes(undone(posted).src?.t ?? '');

/**
 * Whether lines only clear the tax accounts. Some do this by hand: from both accounts at the end of a period, or from one when
 * they pay. Charges and rounding in it are less than the tax, while goods and services cost more than theirs.
 */
function clearsVat(lines: readonly JournalLine[]): boolean {
  const [output, input, payable] = [role('vat_out'), role('vat_in'), role('vat_pay')];
  const taxes = lines.filter(({ acc }) => acc === output || acc === input);
  const others = lines.filter((line) => !taxes.includes(line));
  const isBoth = new Set(taxes.map(({ acc }) => acc)).size === 2;
  // Also the other way round, when a balance is negative.
  if (isBoth && others.length && others.every(({ acc }) => acc === payable)) return true;
  if (taxes.some(({ acc, dr, cr }) => (acc === output ? cr : dr) > 0)) return false;
  const amount = ({ dr, cr }: JournalLine): number => dr + cr;
  const hasOutput = taxes.some(({ acc }) => acc === output);
  const results = others.filter((line) => {
    const account = acc(line.acc);
    return !!account && isResult(account);
  });
  const tax = sum(taxes, amount);
  // Costs beside output tax are fines, which may be higher than it, unless it is their own tax. Government fees have none.
  const costs = results.filter((line) => hasOutput && line.dr > 0 && acc(line.acc)?.type === 'expense');
  const taxable = sum(costs, (line) => acc(line.acc)?.role !== 'fees' && line.dr);
  const isTaxed = S.settings.taxes.some(({ rate }) => r2((taxable * rate) / 100) === tax);
  if (sum(results, (line) => (isTaxed || !costs.includes(line)) && amount(line)) >= tax) return false;
  /** Money, or a partner who pays the tax. */
  const isPayer = (line: JournalLine): boolean => {
    const { cash, role, type } = acc(line.acc) ?? {};
    return !!cash || (hasOutput && line.cr > 0 && (!role || type === 'equity'));
  };
  return isBoth || others.every((line) => line.acc === payable || results.includes(line) || isPayer(line));
}

/** Whether an entry takes a settlement back, as its reversal or by hand. */
const takesBack = ({ reversalOf, lines, at }: Readonly<JournalEntry>): boolean =>
  !!reversalOf || oppositeEntries(lines).some((other) => other.at <= at && clearsVat(other.lines));

/** Whether an entry settles VAT or takes a settlement back, also by hand. */
export function settlesVat(posted: Readonly<JournalEntry>): boolean {
  const { src, lines } = undone(posted);
  return src?.t === 'vat' || (!isOfDocument(posted) && (clearsVat(lines) || (!posted.reversalOf && takesBack(posted))));
}

/** What an entry took from the tax accounts to settle them: output less input tax. */
interface Settled {
  date: string;
  net: number;
  /** Whether the tax authority refunds it. */
  isRefund: boolean;
}

/** All settlements, also those by hand and those that were taken back. */
export function vatSettled(): Settled[] {
  const taxAccounts = [role('vat_out'), role('vat_in')];
  return S.entries.flatMap((posted) => {
    const taxes = posted.lines.filter(({ acc }) => taxAccounts.includes(acc));
    if (posted.status !== 'posted' || !taxes.length || !settlesVat(posted)) return [];
    const net = sum(taxes, ({ dr, cr }) => dr - cr);
    return { date: posted.date, net, isRefund: net < 0 !== takesBack(posted) };
  });
}

/** The first and the last day. */
export interface VatPeriod {
  from: string;
  to: string;
}

/** Finds the period that holds a day. Remembers it, as thousands of documents share the same days. */
function finder(periods: readonly VatPeriod[]): (date: string) => number {
  const found = new Map<string, number>();
  return (date) => {
    const at = found.get(date) ?? periods.findIndex(({ from, to }) => date >= from && date <= to);
    found.set(date, at);
    return at;
  };
}

/** What entries on the tax accounts add to the returns, other than those of invoices and bills. */
function addPostings(returns: readonly VatReturnBoxes[], periodOf: (date: string) => number): void {
  const [output, input] = [role('vat_out'), role('vat_in')];
  eachLine(({ acc, dr, cr }, posted) => {
    if ((acc !== output && acc !== input) || isOfDocument(posted) || settlesVat(posted)) return;
    const other = returns[periodOf(posted.date)]?.other;
    if (!other) return;
    if (acc === output) other.out = r2(other.out + cr - dr);
    else other.inn = r2(other.inn + dr - cr);
  });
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
  const periodOf = finder(periods);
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
  for (const bill of S.bills) {
    // Opening bills were declared in the previous system.
    if (bill.opening) continue;
    // Input tax of a cancelled bill is returned in the period of its reversal.
    for (const { date, count } of countedOn(bill)) {
      const boxes = returns[periodOf(date)];
      if (!boxes) continue;
      for (const line of bill.lines) {
        const { net, vat, rcv } = lineCalc(line);
        add(boxes[PURCHASES.get(line.tax) ?? 'pexempt'], count, net, line.tax === 'RC' ? rcv : vat);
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

/** Settles the VAT up to the end of a period: moves the balances of the tax accounts to VAT payable. */
export const settleVat = operation(
  'settleVat',
  (from: string, to: string, date: string = to): VatSettlement =>
    atomic(() => {
      const posted = S.vatReturns.filter((settlement) => settlement.status === 'posted');
      if (posted.some((settlement) => settlement.to >= from && settlement.from <= to))
        fail('توجد تسوية لفترة متداخلة', 'A settlement already exists for an overlapping period');
      // A later settlement includes these balances.
      if (posted.some((settlement) => settlement.to > to)) fail('توجد تسوية لفترة لاحقة', 'A later period is already settled');
      const settled = vatIn(balMap({ to }));
      if (!settled.out && !settled.inn) fail('لا توجد أرصدة ضريبة للتسوية', 'No VAT balances to settle');
      const no = nextNo('vat');
      const last = posted.reduce<VatSettlement | undefined>(
        (latest, settlement) => (latest && latest.to > settlement.to ? latest : settlement),
        undefined,
      );
      const settlement: VatSettlement = {
        id: uid(),
        no,
        from,
        to,
        date,
        ...settled,
        filed: vatReturn(from, to).net,
        je: '',
        status: 'posted',
        ...(last && { after: last.id }),
      };
      settlement.je = postEntry({
        date,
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
