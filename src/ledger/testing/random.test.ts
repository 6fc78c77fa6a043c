/*
 * Runs a long chain of random operations on one company for each seed and checks the whole books
 * after every step, whether the operation went through or was refused. Steps build on each other,
 * and operations and checking dates draw from one source, so a failure comes back with its seed.
 */
import { expect, test } from 'vitest';
import { seeded } from '../../kernel/random.ts';
import { readingOnce } from '../../kernel/read-once.ts';
import { S } from '../../kernel/state.ts';
import { TErr } from '../../kernel/texts.ts';
import { balMap, contactBals } from '../balances/balances.ts';
import { draftEntries, firstDate } from '../balances/journal.ts';
import { projectMap } from '../balances/projects.ts';
import { booksOf } from '../books.ts';
import { addDays } from '../dates.ts';
import { originOf } from '../posting/document-entries.ts';
import { checkBooks } from '../rules/check-books.ts';
import { stockMap } from '../stock/stock.ts';
import { anything, openBusyCompany } from './random-operations.ts';
import { reconcile } from './reconcile.ts';

const STEPS = 400;

const figures = () => [
  balMap(),
  balMap({ from: '2026-02-10', to: '2026-04-20' }),
  projectMap(),
  contactBals(),
  firstDate(),
  draftEntries(),
];

test.each([
  [1, 'SAR', 'avg'],
  [2, 'SAR', 'fifo'],
  [3, 'OMR', 'fifo'],
] as const)('whatever happens, the books stay sound and refusals leave no trace (seed %d, %s, %s)', (seed, currency, costing) => {
  const random = seeded(seed);
  openBusyCompany((d) => {
    Object.assign(d.settings, { currency, costing });
  });
  let done = 0;
  for (let step = 1; step <= STEPS; step++) {
    const run = anything(random);
    // Operations change S in place, so the state is kept as text. It shows whether a refusal left
    // a trace and later serves as the books before the step.
    const before = JSON.stringify(S);
    const known = new Set(S.entries.map((entry) => entry.id));
    try {
      run();
      done++;
    } catch (error) {
      // Only a TErr counts as a refusal; other errors end the test.
      if (!(error instanceof TErr)) throw error;
      if (JSON.stringify(S) !== before) throw new Error(`step ${step}: refused with a trace: ${error.en}\n${run}`);
    }
    // A drawing reads only what was posted since the last one.
    expect(readingOnce(figures)).toEqual(figures());
    const faults = checkBooks(S);
    const posted = S.entries.filter((entry) => entry.status === 'posted' && !known.has(entry.id));
    const state = {
      faults,
      // What the operations post is what the documents say.
      unknown: posted.filter((entry) => originOf(entry, booksOf(JSON.parse(before)), booksOf(S)) === 'unknown'),
      // Accounts agree with documents, on any day.
      differences: reconcile(addDays('2025-12-31', Math.floor(random() * 230))),
      baseless: [...stockMap().values()]
        .flatMap((stock) => [stock, ...stock.at.values()])
        .filter(({ qty, value }) => value < 0 || (value && !qty)),
    };
    // The step and the operation stand on both sides so that a failure prints them.
    expect({ step, run: String(run), ...state }).toEqual({
      step,
      run: String(run),
      faults: [],
      unknown: [],
      differences: {},
      baseless: [],
    });
  }
  // At least 134 of the 400 steps must succeed, or the checks would prove little.
  expect(done).toBeGreaterThan(STEPS / 3);
});
