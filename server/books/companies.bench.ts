/*
 * Measures the median time of an upload that adds one invoice to a large company. It fills an app
 * in a temporary folder, stores the company once, and then sends invoices one after another from
 * the same page, so the books grow a little with each run.
 */
import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import type { User } from '../../src/kernel/state.ts';
import { usualCompany } from '../../src/ledger/testing/big-company.ts';
import { medianOf } from '../../tools/median.ts';
import { createApp } from '../app.ts';
import { invoiceUpload } from '../testing/invoices.ts';
import { Page } from '../testing/page.ts';
import { fill, TENANT, visitor } from '../testing/seed.ts';

/**
 * An odd number, so that one of the measured times is the middle one.
 */
const RUNS = 21;

/** How long the server takes to store one more invoice of a company with 10,000 journal entries. */
export default async function measure(): Promise<Record<string, number>> {
  const data = mkdtempSync(join(tmpdir(), 'tarqel-'));
  const app = await createApp({ data, hashCost: 2, twoStepOptional: true });
  try {
    await fill(app);
    const admin = visitor(app);
    await admin.signIn({ username: 'admin', password: 'tarqel2026' });
    const sent = { data: usualCompany(), version: 0, tenant: TENANT };
    await admin.call('PUT /api/companies/:id', sent, 'Clarge1');
    const page = await new Page(admin, { id: 'admin', username: 'admin' } as User, 'Clarge1').load();
    const times: number[] = [];
    for (let run = 0; run < RUNS; run++) {
      // Built before the clock starts, so that the page's own work isn't counted.
      const upload = { version: page.version, ...invoiceUpload(page) };
      const start = performance.now();
      const answer = await admin.ask('PUT', '/api/companies/Clarge1', upload);
      times.push(performance.now() - start);
      const { version, data: differing, error } = await answer.json();
      if (error || differing) throw new Error(`The invoice was not stored as it was sent: ${error?.en}`);
      // The next upload has to name the version that this one created, or it would count as based
      // on older books.
      page.version = version;
    }
    return { serverStore: medianOf(times) };
  } finally {
    // The app works in this folder, so it is closed before the folder is deleted, also after a
    // failed run.
    await app.close();
    rmSync(data, { recursive: true });
  }
}
