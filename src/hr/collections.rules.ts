/*
 * Adds the HR lists to COLLECTIONS, so that the ledger's shared code can treat them by their
 * settings. Each entry names the key of its records and the modules they belong to, and where
 * needed the numbering, the approval gate and what must last. Runs and settlements also derive
 * their journal lines and totals from the record itself.
 */
import type { Books } from '../ledger/books.ts';
import { halfUnit, r2, sum } from '../ledger/money.ts';
import { COLLECTIONS } from '../ledger/posting/collections.ts';
import { hasAmounts, provisionLines, settlementLines } from './end-of-service/end-of-service-entry.rules.ts';
import type { EosRun, FinalSettlement, HrRequest, Loan, PayItem } from './records.rules.ts';

/** The lists of human resources in the company document. */

const modules = ['hr'] as const;
COLLECTIONS.push(
  { name: 'departments', key: 'id', modules },
  { name: 'leaves', key: 'id', numbered: 'no', counters: ['lv'], modules, lasting: { additions: ['cancelledBy'] } },
  { name: 'attendance', key: 'id', modules },
  { name: 'shifts', key: 'id', modules },
  { name: 'workSites', key: 'id', modules },
  {
    name: 'payItems',
    key: 'id',
    modules,
    lasting: { isPosted: (item: PayItem, books) => books.sum('pay items paid', item.id) > 0 },
  },
  {
    name: 'loans',
    key: 'id',
    numbered: 'no',
    counters: ['ln'],
    modules,
    // Whoever approves the payment marks the advance as paid out.
    follows: (before: Loan | undefined, after: Loan | undefined, _: Books, books: Books) =>
      !!before && !!after && !before.disb && books.find('vouchers', after.disb ?? '')?.loan === after.id,
    lasting: { changes: ['disb', 'disbDate'] },
  },
  {
    name: 'hrReqs',
    key: 'id',
    numbered: 'no',
    counters: ['hrq'],
    // Whoever prints an approved letter completes its request.
    modules: (_, { type, status }) => (type === 'letter' && status === 'approved' ? ['hr', 'hr.view'] : ['hr']),
    gate: 'hr',
    // A cancelled request is not through, yet isPosted below counts it as final, because no
    // decision can follow.
    isThrough: ({ status }: HrRequest) => !['mgr', 'hr', 'cancelled'].includes(status),
    // A decision is final. A letter that was approved is printed later.
    lasting: {
      isPosted: ({ type, status }: HrRequest) => !['mgr', 'hr'].includes(status) && !(type === 'letter' && status === 'approved'),
    },
  },
  {
    name: 'eosRuns',
    key: 'id',
    numbered: 'no',
    counters: ['eos'],
    modules,
    gate: 'hr',
    lasting: {},
    posts: ['eos'],
    // Without a journal entry id the run has no lines to compare, so the list is empty.
    entryLines: (run: EosRun, books) => (run.je ? [{ je: run.je, date: run.date, lines: provisionLines(run, books) }] : []),
    // The amount is the movement since the previous run: lines of 300 and 200 with a target of 500
    // and 450 before give 50. It is taken from the run's own target, not from the fresh sum.
    derived: ({ lines, target, prev }: EosRun) => ({ target: sum(lines, ({ amt }) => amt), amount: r2(target - prev) }),
    // A provision can also fall, hence the absolute value. A movement of half a unit or less needs
    // no entry.
    mustPost: ({ amount }: EosRun) => Math.abs(amount) > halfUnit(),
  },
  {
    name: 'settlements',
    key: 'id',
    numbered: 'no',
    counters: ['fs'],
    modules,
    gate: 'hr',
    lasting: {},
    posts: ['settlement'],
    entryLines: (settlement: FinalSettlement, books) =>
      settlement.je ? [{ je: settlement.je, date: settlement.date, lines: settlementLines(settlement, books) }] : [],
    derived: ({ loans }: FinalSettlement) => ({ loanAmt: sum(loans, ({ amt }) => amt) }),
    // A draft may stay without an entry, and so may a settlement that has no amounts.
    mustPost: (settlement: FinalSettlement) => settlement.status !== 'draft' && hasAmounts(settlement),
  },
);
