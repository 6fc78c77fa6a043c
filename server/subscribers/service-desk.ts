import { isClient } from '../../src/bookkeeping/clients.rules.ts';
import { svcOf } from '../../src/bookkeeping/packages.rules.ts';
import { type BkSummary, summary } from '../../src/bookkeeping/records/summary.rules.ts';
import type { Endpoint, Server } from '../endpoint.ts';
import { SERVICE_MEMBERS } from '../rules/service-guard.ts';
import { platformRow, recordsOf, tenantsFor } from '../stores.ts';
import { openedBooks } from './subscribers.ts';

/** The bookkeeping service's desk: the figures of all clients, and the books of one of them. */

/** What the figures depend on: the country in the settings decides when returns are due. */
const NEEDED = [...SERVICE_MEMBERS, 'settings', 'vatReturns'];

export function install(endpoint: Endpoint, server: Server): void {
  const { db, companies } = server;
  const SERVICE = ['owner', 'staff'] as const;

  endpoint('GET /api/bk/desk', { for: SERVICE, right: null }, async ({ account }) => {
    const tenants = await recordsOf(db, await tenantsFor(db, account));
    const { plans = [] } = (await platformRow(db)).data;
    const sums: Record<string, BkSummary> = {};
    for (const client of tenants.filter(isClient)) {
      const services = svcOf(plans.find(({ id }) => id === client.bkPlan));
      for (const { id } of client.companies) sums[id] = summary(await companies.members(id, NEEDED), services);
    }
    return { sums };
  });

  endpoint('GET /api/bk/tenants/:id/full', { for: SERVICE, right: null }, ({ account, id }) => openedBooks(server, account, id));
}
