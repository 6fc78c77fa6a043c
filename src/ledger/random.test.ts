/*
 * Drives the shared state `S` through a seeded series of random operations and checks the books
 * after each one. An operation either completes or throws `TErr`, and in that case `S` must be
 * exactly as before. Either way the same checks follow, so damage shows at the step that caused
 * it.
 */
import { expect, test } from 'vitest';
import { seeded } from '../kernel/random.ts';
import { S } from '../kernel/state.ts';
import { TErr } from '../kernel/texts.ts';
import { balMap, contactBal, invGL } from './balances.ts';
import { billBalance } from './bills.ts';
import { booksOf } from './books.ts';
import { checkBooks } from './check-books.ts';
import { originOf } from './document-entries.ts';
import { sum } from './money.ts';
import { anything, openBusyCompany } from './random-operations.ts';
import { saleBalance } from './sales.ts';
import { stockMap } from './stock.ts';

const STEPS = 400;

/** What the books say of a party less what its documents say: open balances, and payments not set against any. */
function unexplained(ct: string, kind: 'rcpt' | 'pay'): number {
  // Nothing here filters by `ct`: the result can only be zero while all sales, or all bills,
  // belong to that one party.
  const open = kind === 'rcpt' ? sum(S.sales, (sale) => saleBalance(sale)) : sum(S.bills, (bill) => billBalance(bill));
  const paid = S.vouchers.filter((voucher) => voucher.ct === ct && voucher.status === 'posted');
  // A receipt of 100 with 60 allocated leaves 40 loose. Against an invoice of 100 that gives 0 -
  // 40 + 40 = 0.
  const loose = sum(paid, (one) => one.amount - sum(one.alloc ?? [], (part) => part.amt));
  return sum([contactBal(ct), -open, loose]);
}

test.each([
  [1, 'SAR'],
  [2, 'SAR'],
  [3, 'OMR'],
])('whatever happens, the books stay sound and refusals leave no trace (seed %d, %s)', (seed, currency) => {
  const random = seeded(seed);
  openBusyCompany((d) => {
    d.settings.currency = currency;
  });
  let done = 0;
  for (let step = 1; step <= STEPS; step++) {
    const run = anything(random);
    // Kept as text because `S` changes in place; it also rebuilds the earlier books for
    // `originOf`.
    const before = JSON.stringify(S);
    const known = new Set(S.entries.map((entry) => entry.id));
    try {
      run();
      done++;
    } catch (error) {
      if (!(error instanceof TErr)) throw error;
      if (JSON.stringify(S) !== before) throw new Error(`step ${step}: refused with a trace: ${error.en}\n${run}`);
    }
    const faults = checkBooks(S);
    const roots = [...balMap()].filter(([code]) => code.length === 1);
    const posted = S.entries.filter((entry) => entry.status === 'posted' && !known.has(entry.id));
    const state = {
      faults,
      // What the operations post is what the documents say.
      unknown: posted.filter((entry) => originOf(entry, booksOf(JSON.parse(before)), booksOf(S)) === 'unknown'),
      // Debits equal credits; stock and parties are worth what their accounts say.
      balance: sum(roots, ([, sides]) => sides.dr - sides.cr),
      stock: sum([...stockMap().values()], (one) => one.value) - invGL(),
      baseless: [...stockMap()].filter(([, { qty, value }]) => value < 0 || (value && !qty)),
      parties: [unexplained('cust', 'rcpt'), unexplained('sup', 'pay')],
    };
    // `step` and `run` stand on both sides so that a failure shows which operation led to it.
    expect({ step, run: String(run), ...state }).toEqual({
      step,
      run: String(run),
      faults: [],
      unknown: [],
      balance: 0,
      stock: 0,
      baseless: [],
      parties: [0, 0],
    });
  }
  // At least 134 of 400 steps must succeed, or mere refusals could pass the test.
  expect(done).toBeGreaterThan(STEPS / 3);
});
