import { S } from '../../kernel/state.ts';
import { fail, ltr } from '../../kernel/texts.ts';
import { monthsBetween } from '../../ledger/dates.ts';
import { entry } from '../../ledger/lookups.ts';
import { postDraft } from '../../ledger/posting/posting.ts';
import type { JournalEntry } from '../../ledger/records.ts';
import { ALLOCATED_ALREADY } from './cost-centres.rules.ts';

/** Allocations of costs are prepared as drafts. Of several for the same costs, one can be posted. */

const posted = (): Readonly<JournalEntry>[] => S.entries.filter(({ status, allocates }) => status === 'posted' && allocates);

/** The costs of a centre by month, as the keys in `JournalEntry.allocates` begin. */
const costsOf = (centre: string, from: string, to: string): string[] =>
  monthsBetween(from, to).map((month) => `${centre} ${month} `);

export function allocationKeys(centre: string, from: string, to: string): string[] {
  const earlier = posted().flatMap(({ allocates = [] }) => allocates);
  return costsOf(centre, from, to).map((costs) => costs + earlier.filter((key) => key.startsWith(costs)).length);
}

/** Refuses a part of a period that was allocated as a whole: that entry is dated after the part, whose costs still look open. */
export function checkPeriod(centre: string, from: string, to: string): void {
  const costs = costsOf(centre, from, to);
  const isAllocated = (key: string): boolean => costs.some((month) => key.startsWith(month));
  const later = posted().find(({ date, reversedBy, allocates }) => date > to && !reversedBy && allocates?.some(isAllocated));
  if (later)
    fail(
      `وُزّعت تكاليف هذه الفترة ضمن فترة تنتهي في ${ltr(later.date)}. اختر فترة تشملها`,
      `The costs of this period were allocated with those up to ${later.date}. Choose a period that includes that day`,
    );
}

export function install(): void {
  postDraft.wrap('cost allocation', (earlier) => (id) => {
    const known = new Set(posted().flatMap(({ allocates = [] }) => allocates));
    if (entry(id)?.allocates?.some((key) => known.has(key))) fail(...ALLOCATED_ALREADY);
    return earlier(id);
  });
}
