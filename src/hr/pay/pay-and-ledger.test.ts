/*
 * Runs 100 random pay operations for each of six seeds on a company with three employees, and
 * compares pay with the ledger after each one. Both install calls come first, so that the
 * operations run with the wrappers that link pay to vouchers.
 */
import { expect, test } from 'vitest';
import { atomic } from '../../kernel/atomic.ts';
import { setClock } from '../../kernel/clock.ts';
import { seeded } from '../../kernel/random.ts';
import { S } from '../../kernel/state.ts';
import { TErr } from '../../kernel/texts.ts';
import type { Employee } from '../../ledger/records.ts';
import { checkBooks } from '../../ledger/rules/check-books.ts';
import { openCompany } from '../../ledger/testing/testing.ts';
import { anyPay, payDifferences } from '../testing/random-pay.ts';
import { install as installAdvances } from './advances.ts';
import { install as installPayroll } from './payroll-link.ts';

/** Pay, advances and end of service are posted, cancelled and back-dated at random: the accounts always say the same. */

installPayroll();
installAdvances();

test.each([1, 2, 3, 4, 5, 6])('salaries, advances and the provision tie to the ledger (%i)', (seed) => {
  setClock(() => Date.parse('2026-12-20T12:00:00Z'));
  openCompany((d) => {
    for (const n of [1, 2, 3])
      d.employees.push({
        id: `e${n}`,
        code: `E-${n}`,
        ar: `م${n}`,
        en: `N${n}`,
        nat: n > 1 ? 'SA' : 'IN',
        active: true,
        basic: 3000 * n,
        housing: 500,
        hire: `202${n}-03-15`,
      } as Employee);
  });
  const random = seeded(seed);
  for (let step = 0; step < 100; step++) {
    try {
      atomic(anyPay(random));
    } catch (error) {
      // A TErr means that the program refused the step, which is expected with random input. Any
      // other error fails the test.
      if (!(error instanceof TErr)) throw error;
    }
    // Also checked after a refused step, so a change left half done would show here.
    expect(payDifferences()).toEqual([]);
  }
  expect(checkBooks(S)).toEqual([]);
});
