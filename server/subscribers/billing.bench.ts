/*
 * Measures a server with a large number of subscribers and invoices in a temporary directory. It
 * fills the database, signs in an operator and a subscriber's administrator, uploads the invoices
 * once, and then times three kinds of requests one after the other. The uploads form a chain, as
 * each must name the version that the one before it produced.
 */
import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { bigPlatform } from '../../src/platform/billing/big-platform.ts';
import type { PlatformBilling } from '../../src/platform/billing/billing.rules.ts';
import { median } from '../../tools/median.ts';
import { createApp } from '../app.ts';
import { openDatabase } from '../database/open-database.ts';
import { fill, visitor } from '../testing/seed.ts';

const PASSWORD = 'tarqel2026';

/** The longest time during some work in which nobody else is served: the shortest of five runs, as other programs add to it. */
async function heldBy(work: () => Promise<unknown>): Promise<number> {
  const holds: number[] = [];
  for (let run = 0; run < 5; run++) {
    let isDone = false;
    let longest = 0;
    // Set in `finally`, so that the loop below also ends when the work fails.
    const worked = work().finally(() => {
      isDone = true;
    });
    // Each round waits for one turn of the event loop, and a long turn means that other requests
    // had to wait. Turns that end after 3, 40 and 42 ms took 3, 37 and 2 ms, so `longest` becomes
    // 37.
    for (let last = performance.now(); !isDone; last = performance.now()) {
      await new Promise((resolve) => setImmediate(resolve));
      longest = Math.max(longest, performance.now() - last);
    }
    await worked;
    holds.push(longest);
  }
  return Math.round(Math.min(...holds));
}

/**
 * How long the server works for a page load of a subscriber, and for one more invoice, when 2,000 subscribers have 24,000,
 * and how long the operator's page load keeps others waiting.
 */
export default async function measure(): Promise<Record<string, number>> {
  const data = mkdtempSync(join(tmpdir(), 'tarqel-'));
  const { tenants, billing } = bigPlatform();
  const app = await createApp({ data, hashCost: 2, twoStepOptional: true });
  try {
    await fill(app);
    const db = await openDatabase(data);
    // One transaction writes the subscribers straight into the table, which spares a request for
    // each of them.
    await db.atomic(async (tx) => {
      for (const { id, companies: _companies, ...record } of tenants)
        await tx.run`INSERT INTO tenant (id, record, roles, rules) VALUES (${id}, ${JSON.stringify(record)}, '[]', '[]')`;
    });
    await db.close();
    const operator = visitor(app);
    await operator.signIn({ username: 'operator', password: PASSWORD });
    const admin = visitor(app);
    await admin.signIn({ username: 'admin', password: PASSWORD });
    const { data: store, version } = await operator.call('GET /api/platform');
    // The lists of subscribers and audit records are sent empty, so that the uploads carry little
    // besides the billing data.
    const upload = { ...store, tenants: [], audit: [] };
    await operator.call('PUT /api/platform', { data: { ...upload, billing }, version });

    const consoleHold = await heldBy(async () => {
      // The body is read to its end, so that a run lasts until the whole compressed answer has
      // arrived.
      const answer = await operator.ask('GET', '/api/bootstrap', undefined, { 'Accept-Encoding': 'br' });
      await answer.arrayBuffer();
    });
    const pageLoad = await median(21, () => admin.call('GET /api/bootstrap'));
    let latest = version + 1;
    const subscriberInvoice = await median(21, async () => {
      const { invoices, ...rest } = billing as PlatformBilling;
      // Only a copy of the first invoice is sent, with an id made from the version: at version 7
      // it is `new7`.
      const added = { ...rest, payments: [], invoices: [{ ...invoices[0], id: `new${latest}` }] } as PlatformBilling;
      const sent = { data: { ...upload, billing: added }, version: latest, partial: true };
      latest = (await operator.call('PUT /api/platform', sent)).version;
    });
    return { pageLoad, subscriberInvoice, consoleHold };
  } finally {
    // The app is closed before its directory is removed, also when a measurement has failed.
    await app.close();
    rmSync(data, { recursive: true });
  }
}
