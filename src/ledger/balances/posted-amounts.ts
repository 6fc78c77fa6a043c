import { S } from '../../kernel/state.ts';
import { monthsBetween, ymOf } from '../dates.ts';
import { groupedBy } from '../groups.ts';
import { byId } from '../lookups.ts';
import { isManual } from '../posting/collections.ts';
import type { JournalEntry } from '../records.ts';

/**
 * The balance of an account at the end of any day, also in the middle of an operation that posts many entries. Totals are
 * kept by month, and only new entries are read.
 */

type Entries = readonly Readonly<JournalEntry>[];

const [ALL, DRAFTS, CLOSINGS] = ['all', 'drafts', 'closings'];

const grouped = groupedBy((entry: Readonly<JournalEntry>): string[] => {
  const { status, date, closes, reversalOf } = entry;
  if (status !== 'posted') return [DRAFTS];
  return closes || (reversalOf && isManual(byId(S.entries, reversalOf) ?? entry)) ? [CLOSINGS] : [ALL, ymOf(date)];
});

export const draftsNow = (): Entries => grouped(S.entries, DRAFTS);

/** The entries that may close a year or open it again, which may count for another day. */
export const closingsNow = (): Entries => grouped(S.entries, CLOSINGS);

export function amountOn(code: string, entries: Entries, counts: (entry: Readonly<JournalEntry>) => boolean): number {
  let amount = 0;
  for (const entry of entries) if (counts(entry)) for (const { acc, dr, cr } of entry.lines) if (acc === code) amount += cr - dr;
  return amount;
}

interface Totals {
  upTo: number;
  latest: Readonly<JournalEntry> | undefined;
  /** The first and the last date. */
  from: string;
  to: string;
  amounts: Map<string, number>;
}

const known = new WeakMap<Entries, Totals>();

function totalsOf(entries: Entries): Totals {
  const last = known.get(entries);
  // Entries of an operation that failed are gone.
  const isCurrent = last && entries[last.upTo - 1] === last.latest;
  const totals = isCurrent ? last : { upTo: 0, latest: undefined, from: '~', to: '', amounts: new Map<string, number>() };
  for (; totals.upTo < entries.length; totals.upTo++) {
    const entry = entries[totals.upTo] as Readonly<JournalEntry>;
    const { date, lines } = entry;
    if (date < totals.from) totals.from = date;
    if (date > totals.to) totals.to = date;
    for (const { acc, dr, cr } of lines) totals.amounts.set(acc, (totals.amounts.get(acc) ?? 0) + cr - dr);
    totals.latest = entry;
  }
  known.set(entries, totals);
  return totals;
}

/** Credits less debits on an account up to the end of a day, without drafts and `closingsNow`. */
export function postedUpTo(code: string, day: string): number {
  const { from } = totalsOf(grouped(S.entries, ALL));
  let amount = 0;
  for (const month of from <= day ? monthsBetween(from, day) : []) {
    const entries = grouped(S.entries, month);
    const { to, amounts } = totalsOf(entries);
    amount += to <= day ? (amounts.get(code) ?? 0) : amountOn(code, entries, ({ date }) => date <= day);
  }
  return amount;
}
