import { isDrawing, readOnce } from '../../kernel/read-once.ts';
import { S } from '../../kernel/state.ts';
import { children, contact, isAbove, nbOf, role } from '../lookups.ts';
import { r2, sum } from '../money.ts';
import { closedYearOf } from '../posting/closings.ts';
import { invAccounts } from '../posting/item-accounts.ts';
import type { AccountType, JournalEntry, JournalLine } from '../records.ts';
import {
  type AddLines,
  add,
  type CountsClosing,
  entryTotals,
  type JournalPeriod,
  journalTotals,
  type Sides,
  type Totals,
} from './journal.ts';

/** Which posted lines a query reads. */
export interface LedgerFilter extends JournalPeriod {
  proj?: string | undefined;
  ct?: string | undefined;
  cc?: string | undefined;
  /**
   * Whether entries that close the results accounts count. By default they do for balances at a date. The results of a
   * period, a project or a cost centre stay what they were before the year was closed.
   */
  closing?: boolean | undefined;
}

const countsClosing = ({ from, proj, cc }: Omit<LedgerFilter, 'closing'>): boolean => !from && !proj && !cc;

/** The type of a list of results, with the same length as the input tuple. */
export type EachOf<List extends readonly unknown[], Result> = { -readonly [At in keyof List]: Result };

/** Debits and credits by account code, each with everything below the account. */
export type BalanceMap = Totals;

/** Returns a function that gives the cost centre of a line: its own, otherwise that of its project. */
export function lineCC(): (line: JournalLine) => string {
  const ofProject = new Map(S.projects.map((project) => [project.id, project.cc]));
  return (line) => line.cc || ofProject.get(line.proj) || '';
}

/** Calls `fn` for every posted line that passes the filter. */
export function eachLine(fn: (line: JournalLine, entry: JournalEntry) => void, o: LedgerFilter = {}): void {
  const { from, to, proj, ct, cc } = o;
  const centreOf = cc ? lineCC() : undefined;
  const { closing = countsClosing(o) } = o;
  for (const entry of S.entries) {
    if (entry.status !== 'posted' || (from && entry.date < from) || (to && entry.date > to)) continue;
    if (!closing && closedYearOf(entry)) continue;
    for (const line of entry.lines) {
      if ((proj && line.proj !== proj) || (ct && line.ct !== ct) || (centreOf && centreOf(line) !== cc)) continue;
      fn(line, entry);
    }
  }
}

/** The header of each account. Where stored accounts form a loop, one of them has none. */
const parentCodes = readOnce((): ReadonlyMap<string, string | null> => {
  const parents = new Map(S.accounts.map((account) => [account.code, account.parent]));
  for (const [code, parent] of parents)
    if (isAbove(code, parent ?? '', (above) => parents.get(above) ?? '')) parents.set(code, null);
  return parents;
});

/** Adds the totals of each account to the headers above it. */
export function rollUp(own: BalanceMap, parents = parentCodes()): BalanceMap {
  const map: BalanceMap = new Map();
  for (const [code, { dr, cr }] of own) {
    for (let at: string | null | undefined = parents.has(code) ? code : null; at; at = parents.get(at)) add(map, at, dr, cr);
  }
  for (const sides of map.values()) {
    sides.dr = r2(sides.dr);
    sides.cr = r2(sides.cr);
  }
  return map;
}

/** The balances of several periods, which may overlap, from one pass over the journal. With a cost centre, only its lines count. */
export function balMaps<const P extends readonly (JournalPeriod & { closing?: boolean | CountsClosing })[]>(
  periods: P,
  cc = '',
): EachOf<P, BalanceMap> {
  const ofCentre = (): AddLines => {
    const centreOf = lineCC();
    return (totals, lines) => {
      const own = lines.filter((line) => centreOf(line) === cc);
      for (const { acc, dr, cr } of own) add(totals, acc, dr, cr);
      return own.length > 0;
    };
  };
  const totalsIn = cc ? journalTotals(`accounts ${cc}`, ofCentre) : journalTotals();
  const parents = parentCodes();
  return periods.map(({ from, to, closing = countsClosing({ from, cc }) }) =>
    rollUp(totalsIn({ from, to }, closing), parents),
  ) as EachOf<P, BalanceMap>;
}

/** Balances by account, from one pass over the journal. Build it once per redraw and read it with `signed`. */
export function balMap(o: LedgerFilter = {}): BalanceMap {
  if (!o.proj && !o.ct) return balMaps([o], o.cc)[0];
  const own: BalanceMap = new Map();
  eachLine(({ acc, dr, cr }) => add(own, acc, dr, cr), o);
  return rollUp(own);
}

/** A pair of totals on the account's normal side. */
export const signed = (code: string, sides: Sides | undefined): number =>
  !sides ? 0 : r2(nbOf(code) === 'dr' ? sides.dr - sides.cr : sides.cr - sides.dr);

/** The balance of one account with everything below it. Walks the whole journal: never call it in a loop. */
export const bal = (code: string, o: LedgerFilter = {}): number => signed(code, balMap(o).get(code));

/** The balance of all accounts of a type. Pass a balance map if there is one, to avoid another pass over the journal. */
export function typeTotal(type: AccountType, o: LedgerFilter | BalanceMap = {}): number {
  const map = o instanceof Map ? o : balMap(o);
  return sum(children(''), (account) => account.type === type && signed(account.code, map.get(account.code)));
}

export function profitFor(o: LedgerFilter | BalanceMap = {}): { rev: number; exp: number; net: number } {
  const map = o instanceof Map ? o : balMap(o);
  const rev = typeTotal('revenue', map);
  const exp = typeTotal('expense', map);
  return { rev, exp, net: r2(rev - exp) };
}

/** Adds up the lines of customers and suppliers by party: those on receivables as debits, those on payables as credits. */
function partyLines(): AddLines {
  const [receivables, payables] = [role('ar'), role('ap')];
  return (totals, lines) => {
    let isOfParty = false;
    for (const line of lines) {
      // Most lines belong to no party.
      if (!line.ct) continue;
      const { ct, acc, dr, cr } = line;
      if (acc === receivables) add(totals, ct, dr - cr, 0);
      else if (acc === payables) add(totals, ct, 0, cr - dr);
      else continue;
      isOfParty = true;
    }
    return isOfParty;
  };
}

/** The balances of all parties by their id, on receivables as `dr` and on payables as `cr`, each on its normal side. */
export const partyTotals = (period: JournalPeriod = {}): Totals =>
  isDrawing ? journalTotals('contacts', partyLines)(period, true) : entryTotals(period, partyLines());

/**
 * The balances of customers and suppliers, by their id. Positive when the customer owes the company, or the company the
 * supplier. What a party has on the other account, by a manual entry, counts as well.
 */
export function contactBals(period: JournalPeriod = {}): Map<string, number> {
  const suppliers = new Set(S.contacts.filter((contact) => contact.kind === 'supplier').map((contact) => contact.id));
  return new Map([...partyTotals(period)].map(([ct, { dr, cr }]) => [ct, r2(suppliers.has(ct) ? cr - dr : dr - cr)]));
}

/** The balance of a customer or a supplier, see `contactBals`. */
export const contactBal = (ct: string, period: JournalPeriod = {}): number => (contact(ct) && contactBals(period).get(ct)) || 0;

/** The book value of stock. */
export function invGL(o: LedgerFilter = {}): number {
  const map = balMap(o);
  return r2(invAccounts().reduce((total, code) => total + signed(code, map.get(code)), 0));
}
