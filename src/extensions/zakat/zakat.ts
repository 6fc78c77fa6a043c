import { atomic, keep } from '../../kernel/atomic.ts';
import { uid } from '../../kernel/random.ts';
import { S } from '../../kernel/state.ts';
import { fail, L, ltr } from '../../kernel/texts.ts';
import { audit } from '../../ledger/audit.ts';
import { bal, balMaps, profitFor, signed } from '../../ledger/balances/balances.ts';
import { entriesOn } from '../../ledger/balances/journal.ts';
import { addDays, daysBetween, fyStartFor, todayISO } from '../../ledger/dates.ts';
import { acc, descendants, openBooks, role } from '../../ledger/lookups.ts';
import { halfUnit, r2, sum } from '../../ledger/money.ts';
import { postEntry } from '../../ledger/posting/posting.ts';
import type { JournalEntry } from '../../ledger/records.ts';
import { hasMoney } from '../../ledger/vat/vat-entries.ts';
import { type ZakatWorksheet, zakatItemKey } from './zakat.rules.ts';
import { zakatBase, zakatDue, zakatRate, zakatShare } from './zakat-base.rules.ts';

/** The zakat that a company owes for a fiscal year, estimated from its books by the equity method. */

export interface ZakatComputation {
  from: string;
  to: string;
  /** The day before the fiscal year. */
  prev: string;
  z: Readonly<ZakatWorksheet>;
  /** Equity without the result of the year. */
  eqOpen: number;
  /** Opening provisions without what was used of them. */
  prov: number;
  /** Non-current liabilities. */
  ncl: number;
  /** Net profit, the zakat expense within it, and the profit before that. */
  pf: number;
  zkExp: number;
  adj: number;
  /** Net fixed assets. */
  nfa: number;
  /** Manual additions and deductions. */
  mAdd: number;
  mDed: number;
  base: number;
  /** Whether the base was raised to the adjusted profit. */
  floor: boolean;
  days: number;
  /** Percent of the base, and the share of the owners who owe zakat. */
  rate: number;
  own: number;
  due: number;
  booked: number;
  /** What is still to be posted. */
  diff: number;
}

const EMPTY: Readonly<ZakatWorksheet> = { adds: [], deds: [], own: 100 };

/** The end of the last fiscal year that is over. */
export const lastYearEnd = (): string => addDays(fyStartFor(todayISO()), -1);

export function zakatCalc(to: string): ZakatComputation {
  const from = fyStartFor(to);
  const prev = addDays(from, -1);
  const z = S.zakat?.[to] ?? EMPTY;
  const [atEnd, before, year] = balMaps([{ to }, { to: prev }, { from, to }]);

  const provision = openBooks.role('eosb') ?? '';
  const expense = openBooks.role('zakat') ?? '';
  const longTerm = descendants('22').filter((code) => code !== provision && acc(code)?.postable);

  const prov = Math.max(0, r2(signed(provision, before.get(provision)) - (year.get(provision)?.dr ?? 0)));
  const ncl = sum(longTerm, (code) => signed(code, atEnd.get(code)));
  const pf = profitFor(year).net;
  const eqOpen = r2(signed('3', atEnd.get('3')) + profitFor(atEnd).net - pf);
  const zkExp = signed(expense, year.get(expense));
  const adj = r2(pf + zkExp);
  const nfa = signed('12', atEnd.get('12'));
  const mAdd = sum(z.adds, ({ amt }) => amt);
  const mDed = sum(z.deds, ({ amt }) => amt);

  // A loss lowers the base by itself, a profit raises it.
  const computed = r2(eqOpen + prov + ncl + adj + mAdd - nfa - mDed);
  const days = daysBetween(from, to) + 1;
  const rate = zakatRate(days);
  const own = zakatShare(z.own ?? 100);
  const floor = computed < adj;
  const base = zakatBase(computed, adj);
  const due = r2(zakatDue(base, rate, own));
  const amounts = { eqOpen, prov, ncl, pf, zkExp, adj, nfa, mAdd, mDed };
  return { from, to, prev, z, ...amounts, base, floor, days, rate, own, due, booked: zkExp, diff: r2(due - zkExp) };
}

/**
 * What was paid in a year on the account that charges zakat, and not moved since. It is usually that of the year before, and lowers
 * the entry of this one.
 */
export function paidAsCharge({ from, to }: Pick<ZakatComputation, 'from' | 'to'>): number {
  const expense = openBooks.role('zakat');
  const inYear = entriesOn([expense]).filter(({ date }) => date >= from && date <= to);
  const paid = inYear.map(({ lines }) =>
    sum(lines, ({ acc, dr, cr }) => (acc === expense ? (hasMoney(lines) ? dr : 0) - cr : 0)),
  );
  return Math.max(0, sum(paid));
}

/** The account for paid zakat of an earlier year: the liability, or retained earnings when that year was never charged with it. */
export const accountOfPaid = ({ to, booked }: ZakatComputation, paid: number): string =>
  role(bal(role('zakat_pay'), { to }) - (booked - paid) > halfUnit() ? 'zakat_pay' : 'retained');

/** Changes the worksheet of a fiscal year, which is created on first use. */
function change(to: string, values: Partial<ZakatWorksheet>): void {
  keep(S).zakat = { ...S.zakat, [to]: { ...EMPTY, ...S.zakat?.[to], ...values } };
}

export const setOwnership = (to: string, share: number): void => change(to, { own: zakatShare(share) });

export type ZakatList = 'adds' | 'deds';

export function addZakatItem(to: string, list: ZakatList, desc: string, amount: number): void {
  const amt = r2(amount);
  if (!desc) fail('اكتب البيان', 'Enter a description');
  if (!(amt > 0)) fail('أدخل مبلغاً موجباً', 'Enter a positive amount');

  change(to, { [list]: [...(S.zakat?.[to]?.[list] ?? []), { id: uid(), desc, amt }] });
  audit('edit', 'zakat', `${to} ${desc}`);
}

export function removeZakatItem(to: string, list: ZakatList, key: string): void {
  const items = S.zakat?.[to]?.[list] ?? [];
  const position = items.findIndex((item) => zakatItemKey(item) === key);
  if (position >= 0) change(to, { [list]: items.filter((_, index) => index !== position) });
}

/** Whether the difference is worth an entry. */
export const isToPost = ({ diff }: ZakatComputation): boolean => Math.abs(diff) >= halfUnit();

/** Posts what the zakat due differs from the zakat charged in the year. */
export function postZakat(to: string): JournalEntry {
  const computed = zakatCalc(to);
  if (!isToPost(computed)) fail('لا يوجد فرق للقيد', 'Nothing to post');
  const { diff, base, due, z } = computed;
  const [expense, payable] = [role('zakat'), role('zakat_pay')];

  const amount = Math.abs(diff);
  return atomic(() => {
    const posted = postEntry({
      date: to,
      memo: L(`الزكاة المستحقة للسنة المنتهية ${ltr(to)}`, `Zakat for the year ended ${to}`),
      ref: `ZAKAT-${to.slice(0, 4)}`,
      lines: [
        { acc: diff > 0 ? expense : payable, dr: amount },
        { acc: diff > 0 ? payable : expense, cr: amount },
      ],
    });
    keep(posted).once = `zakat ${to} ${z.je ?? ''}`;
    change(to, { je: posted.id, base, due });
    return posted;
  });
}
