/*
 * Lets three pages do random operations on one company and exchange their changes with a demo
 * server, sometimes while more work goes on. The first page brings in the opened company, and the
 * others get it through the server. After the last exchanges, the first page's books must pass the
 * checks, and all pages must hold equally many entries.
 */
import { setImmediate } from 'node:timers/promises';
import { beforeAll, expect, test } from 'vitest';
import { installAllModules } from '../../src/app/testing/all-modules.ts';
import { anyWork, openWholeCompany } from '../../src/app/testing/random-work.ts';
import { payDifferences } from '../../src/hr/testing/random-pay.ts';
import { setClock } from '../../src/kernel/clock.ts';
import { seeded, setRandom } from '../../src/kernel/random.ts';
import { S, type User } from '../../src/kernel/state.ts';
import { TErr } from '../../src/kernel/texts.ts';
import { sum } from '../../src/ledger/money.ts';
import { checkBooks } from '../../src/ledger/rules/check-books.ts';
import { reconcile } from '../../src/ledger/testing/reconcile.ts';
import { newUser } from '../../src/ledger/testing/testing.ts';
import { claimTot } from '../../src/management/claims/claims.rules.ts';
import { defaultRoles } from '../../src/tenancy/roles.rules.ts';
import { SyncedPage } from '../testing/synced-page.ts';
import { demo } from '../testing/testing.ts';

/** Operations, and the seed of the run: `STEPS=700 SEED=7` for another one. */
const STEPS = Number(process.env['STEPS'] ?? 200);
const SEED = Number(process.env['SEED'] ?? 1);

const server = await demo();
await server.withoutApprovals();
beforeAll(installAllModules);

/** What a page has from the subscriber's own store. */
const shared = () => ({ users: [newUser('admin')], roles: defaultRoles(), approvalRules: [] });

/** What claims owe to an employee. */
const claimed = (employee: string): number =>
  sum(S.claims, (claim) => (claim.emp === employee && claim.status === 'ok' && claim.via === 'cur' ? claimTot(claim).total : 0));

// The time allowed grows with the run: 200 steps get 60,000 + 200 * 300 = 120,000 ms.
test('three people work in all subsystems at once, and accounts and records agree', {
  timeout: 60_000 + STEPS * 300,
}, async () => {
  // The loop below and the code under test draw from this one generator, so an extra draw anywhere
  // shifts all later choices for the same seed.
  const random = seeded(SEED);
  setRandom(random);
  const pages: SyncedPage[] = [];
  for (const role of ['admin', 'cfo', 'admin'])
    pages.push(await new SyncedPage(await server.as(role), newUser(role) as User).load());
  const [first] = pages as [SyncedPage];
  openWholeCompany();
  // The server wants the time of the audit trail to be plausible.
  setClock();
  const { users: _users, roles: _roles, approvalRules: _rules, ...company } = S;
  // The creation time that the page loaded is kept; the opened company has its own.
  first.work(() => Object.assign(first.books, company, { created: first.books.created }));
  for (const page of pages) await page.exchange();

  const work = (page: SyncedPage): void => {
    try {
      page.work(() => {
        Object.assign(S, shared());
        anyWork(random)();
      });
    } catch (error) {
      // A TErr ends just this operation, and the run goes on. Other errors fail the test.
      if (!(error instanceof TErr)) throw error;
    }
  };
  for (let step = 0; step < STEPS; step++) {
    const page = pages[Math.floor(random() * pages.length)] as SyncedPage;
    work(page);
    // About three in five steps end here, so changes pile up before an exchange.
    if (random() > 0.4) continue;
    const exchange = page.exchange();
    // The user doesn't wait for the server.
    for (let turns = Math.floor(random() * 20); turns > 0; turns--) await setImmediate();
    // The same page changes its books while its exchange may still be under way, after 0 to 19
    // turns.
    work(page);
    await exchange;
  }
  // In the first round, early pages can miss what later ones send; the second brings it to them.
  for (let round = 0; round < 2; round++) for (const page of pages) await page.exchange();

  expect(checkBooks(first.books)).toEqual([]);
  expect(first.work(() => [reconcile('2999-12-31'), payDifferences(claimed)])).toEqual([{}, []]);
  expect(pages.map(({ books }) => books.entries.length)).toEqual(pages.map(() => first.books.entries.length));
  // Refused operations are swallowed above, so a run that posted hardly anything would otherwise
  // pass. 200 steps need more than 40 entries.
  expect(first.books.entries.length).toBeGreaterThan(STEPS / 5);
});
