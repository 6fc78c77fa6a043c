import { joined, parted } from '../../../ledger/books.ts';
import { daysBetween } from '../../../ledger/dates.ts';
import { acc as accountOf } from '../../../ledger/lookups.ts';
import { fmt, r2, sum } from '../../../ledger/money.ts';
import { SALARY_COSTS } from '../../../ledger/posting/payroll-entry.ts';
import type { Account, JournalEntry } from '../../../ledger/records.ts';
import type { BankLine, BankSuggestion } from '../bank.rules.ts';
import { type BankBookItem, inDateOrder } from '../bank-book.ts';
import { fromNarrative } from './bank-patterns.ts';
import type { Context } from './bank-sources.ts';
import { isCashDeposit } from './cash-deposits.ts';
import { chequeOf, DAYS_TO_BOOK, UNSURE } from './entry-matches.ts';
import type { Waiting } from './entry-sums.ts';
import { addTo, namedIn, partiesIn, type ReadLine } from './line-names.ts';
import { NEAR } from './same-money.ts';

/**
 * Finds payments that the bank shows one by one and the books have as one: salaries, cash that a machine has taken in parts, and
 * transfers above a limit.
 */

/** The most lines for one entry. */
const MOST_LINES = 100;

type Line = Readonly<BankLine>;

const isForStaff = ({ role, emp }: Partial<Account> = {}): boolean => !!emp || ['sal_pay', ...SALARY_COSTS].includes(role ?? '');

/** What lines are for: a party, cash, salaries, or any others of one day. */
type Kind = 'party' | 'cash' | 'salary' | 'other';

/** Tells for each kind of line whether it may be a part of an entry. The bank shows a cheque as one line. */
const wholes = (boxes: readonly string[]): Record<Kind, (entry: Readonly<JournalEntry>) => boolean> => ({
  party: (entry) => !chequeOf(entry),
  cash: ({ lines }) => lines.some(({ acc }) => boxes.includes(acc)),
  salary: ({ lines }) => lines.some(({ acc }) => isForStaff(accountOf(acc))),
  other: ({ lines }) => !lines.some(({ ct }) => ct),
});

function partOf({ amt }: Line, { entry, amt: left, of = left }: BankBookItem): BankSuggestion {
  const whole = fmt(Math.abs(of));
  return {
    kind: 'match',
    je: entry.id,
    parts: [{ je: entry.id, amt, of }],
    src: 'book',
    conf: UNSURE,
    why: `جزء من قيد موجود بمبلغ ${whole} · ${entry.date}`,
    whyEn: `A part of an existing entry of ${whole} · ${entry.date}`,
  };
}

/** The lines that may be parts of the same entries. */
function* groupsOf(lines: readonly ReadLine[], { found, sideOf, staff }: Context): Generator<void, Map<string, Line[]>> {
  const groups = new Map<string, Line[]>();
  for (const read of lines) {
    yield;
    const { line, text } = read;
    const isIn = line.amt > 0;
    const says = isIn ? undefined : fromNarrative(text, -line.amt)?.kind;
    if (found.has(line.id) || says === 'bank_fee') continue;
    const { parties, documents, isAwaited } = namedIn(read, sideOf(line.amt));
    const [party = '', ...others] = parties;
    const isCash = isCashDeposit(line.amt, text);
    // A document of just this amount may wait for a line that says where its money comes from.
    if (documents.size || others.length || (party || isCash ? isAwaited : isIn)) continue;
    const add = (kind: Kind, day = ''): void => addTo(groups, joined(kind, line.acc, String(isIn), party, day), line);
    if (party || isCash) add(party ? 'party' : 'cash');
    else add('other', line.date);
    if (!party && !isIn && (says === 'payroll' || partiesIn(text, staff).length)) add('salary');
  }
  return groups;
}

/** Finds entries for the lines of a group, which are in the order of their dates. */
function* matchParts(
  lines: readonly Line[],
  items: readonly BankBookItem[],
  days: number,
  salaries: ReadonlySet<number>,
): Generator<void, Map<Line, BankBookItem>> {
  const found = new Map<Line, BankBookItem>();
  const taken = new Set<BankBookItem>();
  const take = (item: BankBookItem, parts: readonly Line[]): void => {
    taken.add(item);
    for (const part of parts) found.set(part, item);
  };
  const isFor = (item: BankBookItem, line: Line): boolean =>
    !taken.has(item) && Math.abs(daysBetween(item.entry.date, line.date)) <= days;

  const byAmount = new Map<number, BankBookItem[]>();
  for (const item of items) addTo(byAmount, Math.abs(item.amt), item);
  const most = items.reduce((largest, { amt }) => Math.max(largest, Math.abs(amt)), 0);
  for (const [from, first] of lines.entries()) {
    yield;
    if (found.has(first)) continue;
    let total = Math.abs(first.amt);
    for (let end = from + 1; end < Math.min(lines.length, from + MOST_LINES) && total < most; end++) {
      const last = lines[end] as Line;
      total = r2(total + Math.abs(last.amt));
      const whole = byAmount.get(total)?.find((item) => isFor(item, first) && isFor(item, last));
      if (!whole) continue;
      take(whole, lines.slice(from, end + 1));
      break;
    }
  }
  // Employees may have got other payments between their salaries, and some salaries may be on the next statement.
  const amountOf = (parts: readonly Line[]): number => sum(parts, ({ amt }) => amt);
  const paid = lines.filter((line) => !found.has(line) && salaries.has(-line.amt));
  for (const item of paid.length ? items : []) {
    const near = paid.filter((line) => !found.has(line) && isFor(item, line));
    const parts = amountOf(near) === item.amt ? near : near.filter(({ date }) => date >= item.entry.date);
    if (parts.length && amountOf(parts) >= item.amt) take(item, parts);
  }
  return found;
}

export function* findParts(lines: readonly ReadLine[], context: Context, waiting: Waiting): Generator<void, void> {
  const { found, staff, boxes } = context;
  const mayBe = wholes(boxes);
  const salaries = new Set([...staff.pay.values()].flatMap((pay) => [...pay.values()]));
  for (const [key, group] of yield* groupsOf(lines, context)) {
    const [kind, account = '', isIn, party = ''] = parted(key) as [Kind, ...string[]];
    const days = kind === 'other' ? DAYS_TO_BOOK : NEAR;
    const open = group.filter(({ id }) => !found.has(id)).sort(inDateOrder);
    const [first, last] = [open[0], open.at(-1)];
    if (!first || !last) continue;
    const least = Math.min(...open.map(({ amt }) => Math.abs(amt)));
    const items = waiting
      .around(account, isIn === 'true', party, first.date, days, daysBetween(first.date, last.date) + days)
      .flatMap((day) => day.items.filter(({ entry, amt }) => Math.abs(amt) >= least && mayBe[kind](entry)));
    const parts = yield* matchParts(open, items, days, kind === 'salary' ? salaries : new Set());
    for (const [line, item] of parts) found.set(line.id, partOf(line, item));
    waiting.use(account, [...new Set(parts.values())]);
  }
}
