/*
 * Runs a seeded series of random operations on a page and expects the server to accept each
 * upload. An admin first narrows the accountant role and uploads a whole company, then a second
 * page, with the accountant's session, works on from there. Operations change the page's books
 * locally, and uploads follow at random, so one may carry several operations. At the end the page
 * loads the books again and compares their number sequences.
 */
import { beforeAll, expect, test } from 'vitest';
import { installAllModules } from '../../src/app/testing/all-modules.ts';
import { anyWork, openWholeCompany } from '../../src/app/testing/random-work.ts';
import { cclone } from '../../src/cloud/merging/hash.rules.ts';
import { setClock } from '../../src/kernel/clock.ts';
import { seeded } from '../../src/kernel/random.ts';
import { type CompanyData, S, type User } from '../../src/kernel/state.ts';
import { TErr } from '../../src/kernel/texts.ts';
import { allPerms } from '../../src/ledger/rights.ts';
import { Page } from '../testing/page.ts';
import { TENANT } from '../testing/seed.ts';
import { demo } from '../testing/testing.ts';

/** Operations, and the seed of the run: `STEPS=2000 SEED=7` for another one. */
const STEPS = Number(process.env['STEPS'] ?? 400);
const SEED = Number(process.env['SEED'] ?? 5);

/** What takes rights in the ledger, or a payment link that the server has made. */
const LEFT_OUT =
  /moyasar|saveJournalDraft|postDraft|deleteDraft|reverseEntry|settleVat|faConvertCat|revalueBalances|settings|Lease|lsActivate|lsPostTo|Prepaid|saveRecurring|runDue|postZakat|recogniseRevenue|spreadPayroll|allocateCosts|closeYear|retained|approveConfident|opening: true/;

const server = await demo();
await server.withoutApprovals();

beforeAll(installAllModules);

test('what the page lets somebody do without rights in the ledger, the server takes', {
  timeout: 60_000 + STEPS * 300,
}, async () => {
  const admin = await server.as('admin');
  const { store } = await admin.call('GET /api/tenants/:id/store', undefined, TENANT);
  for (const role of store.roles)
    if (role.id === 'accountant') role.perms = allPerms().filter((right) => /^(sales|purch|inv|assets|hr)\./.test(right));
  await admin.call('PUT /api/tenants/:id/store', store, TENANT);
  const first = await new Page(admin, { id: 'admin', username: 'admin' } as User).load();
  openWholeCompany();
  // The server wants the time of the audit trail to be plausible.
  setClock();
  // These three stay out of the uploaded document, and the second page gets them back through
  // `shared`.
  const { users, roles, approvalRules, ...data } = cclone(S);
  expect(await first.send({ version: first.version, data: data as CompanyData })).toEqual([200]);

  // The page works with the role of an admin while its session is the accountant's, so the
  // narrowed rights count only on the server.
  const user = { id: 'admin', username: 'accountant', role: 'admin' } as User;
  const page = await new Page(await server.as('accountant'), user).load();
  page.shared = { users, roles, approvalRules };
  const random = seeded(SEED);
  let done = 0;
  for (let step = 0; step < STEPS; step++) {
    // An operation can throw after it has changed part of the books, so the copy is needed to undo
    // it.
    const before = cclone(page.books);
    const run = page.work(() => anyWork(random));
    // The pattern is matched against the source text of the function, including the names it
    // calls.
    if (LEFT_OUT.test(String(run))) continue;
    try {
      page.work(run);
    } catch (error) {
      if (!(error instanceof TErr)) throw error;
      page.books = before;
      continue;
    }
    // Several steps may go up at once.
    if (random() < 0.6) expect([String(run), await page.send(), page.refused]).toEqual([String(run), [200], []]);
    done++;
  }
  // Guards against a run that passes because nearly everything was skipped or refused: of 400
  // steps, more than 100 must succeed.
  expect(done).toBeGreaterThan(STEPS / 4);
  await page.send();
  // Read before `load`, which renews the page's books.
  const { seq } = page.books;
  expect((await page.load()).books.seq).toEqual(seq);
});
