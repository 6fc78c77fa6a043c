import { atomic, keep } from '../../kernel/atomic.ts';
import { operation } from '../../kernel/operation.ts';
import { uid } from '../../kernel/random.ts';
import { S } from '../../kernel/state.ts';
import { fail, L, periodText } from '../../kernel/texts.ts';
import { audit } from '../audit.ts';
import { balMap, eachLine, signed } from '../balances/balances.ts';
import { periodCount } from '../balances/period-count.ts';
import { openBooks, role } from '../lookups.ts';
import { r2, sum } from '../money.ts';
import { nextNo } from '../numbers.ts';
import { lineCalc } from '../posting/lines.ts';
import { isOpening } from '../posting/opening-documents.ts';
import { postEntry } from '../posting/posting.ts';
import { settlementLines } from '../posting/vat-entry.ts';
import type { JournalEntry, VatSettlement } from '../records.ts';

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

/**
 * Whether the return ignores the entry: those of invoices and bills are counted by their documents, and settlements
 * only clear the accounts.
 */
const isCounted = (entry: JournalEntry): boolean => ['sale', 'bill', 'vat'].includes(entry.src?.t ?? '');

/** A posting to the tax accounts that doesn't come from an invoice or a bill. */
export interface VatPosting {
  date: string;
  out: number;
  inn: number;
}

/** Reads the whole journal. For many returns, call it once and pass the result. */
export function vatPostings(): VatPosting[] {
  const mirrors = new Set<string>();
  for (const entry of S.entries) if (entry.reversedBy && isCounted(entry)) mirrors.add(entry.reversedBy);
  const other: VatPosting[] = [];
  const [output, input] = [role('vat_out'), role('vat_in')];
  eachLine(({ acc, dr, cr }, entry) => {
    if ((acc !== output && acc !== input) || isCounted(entry) || mirrors.has(entry.id)) return;
    other.push({ date: entry.date, out: acc === output ? cr - dr : 0, inn: acc === output ? 0 : dr - cr });
  });
  return other;
}

/** The VAT return of a period. */
export function vatReturn(from: string, to: string, postings: readonly VatPosting[] = vatPostings()): VatReturnBoxes {
  const empty = (): Taxed => ({ net: 0, vat: 0 });
  const boxes = {
    std: empty(),
    zero: empty(),
    exempt: empty(),
    oos: empty(),
    pstd: empty(),
    imp: empty(),
    rc: empty(),
    pzero: empty(),
    pexempt: empty(),
  };
  const within = ({ date }: { date: string }): boolean => date >= from && date <= to;
  const add = (box: Taxed, sign: number, net: number, vat: number): void => {
    box.net = r2(box.net + sign * net);
    box.vat = r2(box.vat + sign * vat);
  };
  for (const d of S.sales) {
    if (d.status !== 'issued' || !within(d)) continue;
    for (const line of d.lines) {
      const { net, vat } = lineCalc(line);
      if (isOpening(d) && !vat) continue;
      add(boxes[SALES.get(line.tax) ?? 'oos'], d.kind === 'cn' ? -1 : 1, net, vat);
    }
  }
  for (const d of S.bills) {
    // Opening bills were declared in the previous system. Input tax of a cancelled bill is returned in the period of its reversal.
    const count = d.opening ? 0 : periodCount(d, { from, to });
    for (const line of count ? d.lines : []) {
      const { net, vat, rcv } = lineCalc(line);
      add(boxes[PURCHASES.get(line.tax) ?? 'pexempt'], count, net, line.tax === 'RC' ? rcv : vat);
    }
  }
  const others = postings.filter(within);
  const other = { out: sum(others, ({ out }) => out), inn: sum(others, ({ inn }) => inn) };
  const outTotal = r2(boxes.std.vat + boxes.rc.vat + other.out);
  const inTotal = r2(boxes.pstd.vat + boxes.imp.vat + boxes.rc.vat + other.inn);
  return { ...boxes, other, outTotal, inTotal, net: r2(outTotal - inTotal) };
}

/** The amounts that a settlement at the end of a day clears: the whole balances, including those of earlier periods. */
export function vatBalances(to: string): Pick<VatSettlement, 'out' | 'inn' | 'net'> {
  const balances = balMap({ to });
  const balance = (name: string): number => signed(role(name), balances.get(role(name)));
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
      const settled = vatBalances(to);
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
