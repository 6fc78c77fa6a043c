import { monthEnd, monthsFrom } from '../../ledger/dates.ts';
import { r2, sum } from '../../ledger/money.ts';
import { COLLECTIONS, MANUAL } from '../../ledger/posting/collections.ts';
import type { LineInput } from '../../ledger/records.ts';
import { addBookRule } from '../../ledger/rules/book-rules.ts';
import { holdsGoods, offer } from '../../ledger/rules/offers.ts';
import { ACCOUNTS_IN, NAMED } from '../../ledger/rules/references.ts';
import { instalments } from '../instalments.ts';

/** Prepaid costs that are charged to an expense account month by month. */

/** The longest schedule in months. */
export const LONGEST_SCHEDULE = 120;

export interface PrepaidSchedule {
  id: string;
  no: string;
  /** The description, in the language in which it was typed. */
  ar: string;
  /** The asset account on which the cost was booked, and the expense account to which it is charged. */
  pacc: string;
  eacc: string;
  amount: number;
  /** The first month. */
  start: string;
  months: number;
  proj: string;
  /** The entries by their months. */
  done: Record<string, string>;
  /** `void`: no further instalments are posted. */
  status: 'active' | 'void';
  created: string;
}

type Schedule = Readonly<PrepaidSchedule>;

declare module '../../kernel/state.ts' {
  interface CompanyData {
    prepaids: PrepaidSchedule[];
  }
}

COLLECTIONS.push({
  name: 'prepaids',
  key: 'id',
  numbered: 'no',
  counters: [],
  modules: ['gl'],
  schedules: 'prepaid',
  progress: ['done'],
  entryLines: (schedule: Schedule) =>
    ppAmounts(schedule).map(({ ym, amount }) => ({
      je: schedule.done[ym],
      date: monthEnd(ym),
      lines: instalmentLines(schedule, amount),
    })),
  lasting: { changes: ['done'] },
});
NAMED.projects.push(['prepaids', 'proj']);
ACCOUNTS_IN.push(['prepaids', 'pacc'], ['prepaids', 'eacc']);
offer({ in: ['prepaids', 'pacc'], of: 'accounts', fits: holdsGoods });
offer({ in: ['prepaids', 'eacc'], of: 'accounts', fits: ({ type }) => type === 'expense' });
MANUAL.push('prepaid');

/** All instalments by month. */
function ppAmounts({ start, amount, months }: Schedule): { ym: string; amount: number }[] {
  const amounts = instalments(amount, months);
  return monthsFrom(start, months).map((ym, month) => ({ ym, amount: amounts[month] ?? 0 }));
}

/** Charges an instalment. */
export const instalmentLines = ({ eacc, pacc, proj }: Schedule, amount: number): LineInput[] => [
  { acc: eacc, dr: amount, proj },
  { acc: pacc, cr: amount },
];

/** Whether an account that is left with this amount had enough for an instalment. Rounding may leave it halalas short. */
export const isCovered = (left: number): boolean => left > -1;

/** Instalments charge what was booked on the prepaid account, and nothing else: the cost would count twice. */
addBookRule('prepaid balance', {
  changesOnly: true,
  touches: {
    entries: ({ src, reversalOf, lines }) =>
      src?.t === 'prepaid' && !reversalOf ? lines.flatMap(({ acc, cr }) => (cr ? [acc] : [])) : [],
  },
  check(account, books) {
    const by = r2(books.sum('credit balance', account));
    if (isCovered(-by)) return undefined;
    const { ar = '', en = ar } = books.find('accounts', account) ?? {};
    return {
      ar: `رصيد «${ar}» لا يكفي لأقساط جداوله`,
      en: `"${en || ar}" holds too little for the instalments of its schedules`,
      by,
    };
  },
});

/** The number of months posted, and their amount. */
export const ppPosted = ({ done }: Schedule): number => Object.keys(done).length;
export const ppDone = (schedule: Schedule): number =>
  r2(sum(ppAmounts(schedule), ({ ym, amount }) => (schedule.done[ym] ? amount : 0)));

/** What is still to be charged. */
export const ppLeft = (schedule: Schedule): number => (schedule.status === 'void' ? 0 : r2(schedule.amount - ppDone(schedule)));

export interface Instalment {
  schedule: Schedule;
  ym: string;
  amount: number;
}

/** The instalments up to a month that are not posted. */
export const ppDue = (schedules: readonly Schedule[], last: string): Instalment[] =>
  schedules
    .filter(({ status }) => status !== 'void')
    .flatMap((schedule) =>
      ppAmounts(schedule)
        .filter(({ ym }) => ym <= last && !schedule.done[ym])
        .map((instalment) => ({ schedule, ...instalment })),
    );
