import { expect, test } from 'vitest';
import { cclone } from '../../src/cloud/merging/hash.rules.ts';
import { seeded } from '../../src/kernel/random.ts';
import { S, type User } from '../../src/kernel/state.ts';
import { TErr } from '../../src/kernel/texts.ts';
import { allPerms } from '../../src/ledger/rights.ts';
import { anything, openBusyCompany } from '../../src/ledger/testing/random-operations.ts';
import { Page } from '../testing/page.ts';
import { TENANT } from '../testing/seed.ts';
import { demo } from '../testing/testing.ts';

const server = await demo();
await server.withoutApprovals();
test('what the page lets somebody do without rights in the ledger, the server takes', async () => {
  const admin = await server.as('admin');
  const { store } = await admin.call('GET /api/tenants/:id/store', undefined, TENANT);
  for (const role of store.roles)
    if (role.id === 'accountant') role.perms = allPerms().filter((right) => /^(sales|purch|inv|assets|hr)\./.test(right));
  await admin.call('PUT /api/tenants/:id/store', store, TENANT);
  const first = await new Page(admin, { id: 'admin', username: 'admin' } as User).load();
  openBusyCompany();
  expect(await first.send({ version: first.version, data: cclone(S) })).toEqual([200]);

  const page = await new Page(await server.as('accountant'), { id: 'x', username: 'accountant' } as User).load();
  const random = seeded(5);
  const others = /saveJournalDraft|postDraft|deleteDraft|reverseEntry|settleVat|faConvertCat|revalueBalances|settings/;
  let done = 0;
  for (let step = 0; step < 400; step++) {
    const before = cclone(page.books);
    const run = page.work(() => anything(random));
    if (others.test(String(run))) continue;
    try {
      page.work(run);
    } catch (error) {
      if (!(error instanceof TErr)) throw error;
      page.books = before;
      continue;
    }
    // Several steps may go up at once.
    if (random() < 0.6) expect([String(run), await page.send()]).toEqual([String(run), [200]]);
    done++;
  }
  expect(done).toBeGreaterThan(100);
});
