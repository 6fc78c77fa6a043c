import type {} from '../../src/cloud/contract.ts';
import type { TenantRecord } from '../../src/kernel/state.ts';
import { newSeller } from '../../src/platform/billing/billing.rules.ts';
import type { Endpoint, Server } from '../endpoint.ts';
import { notYours } from '../refusals.ts';
import { mayIn, platformRow, tenantRow } from '../stores.ts';

/** Subscribers see their own subscription invoices. */
export function install(endpoint: Endpoint, { db }: Server): void {
  endpoint('GET /api/billing/mine', { for: ['user'], right: null }, async ({ account }) => {
    const { tenant } = account;
    if (!tenant || !(await mayIn(db, account, tenant, 'setup.manage'))) throw notYours();
    const { ar, code } = JSON.parse((await tenantRow(db, tenant)).record) as TenantRecord;
    const { invoices = [], payments = [], seller = newSeller() } = (await platformRow(db)).data.billing ?? {};
    // Don't show subscribers the user names of operators.
    const own = <T extends { tid: string; by: string }>(records: readonly T[]): T[] =>
      records.filter(({ tid }) => tid === tenant).map((record) => ({ ...record, by: '' }));
    return {
      invoices: own(invoices).filter(({ status }) => status !== 'void'),
      payments: own(payments),
      seller,
      buyer: { ar, code },
    };
  });
}
