import type {} from '../../src/cloud/contract.ts';
import type { TenantRecord } from '../../src/kernel/state.ts';
import {
  newSeller,
  type PlatformBilling,
  type SubscriptionInvoice,
  type SubscriptionPayment,
} from '../../src/platform/billing/billing.rules.ts';
import { mayIn } from '../access.ts';
import type { Endpoint, Server } from '../endpoint.ts';
import { notYours } from '../refusals.ts';
import { platformRow, tenantRow } from '../stores.ts';

/** Subscribers see their own subscription invoices. */
export function install(endpoint: Endpoint, { db }: Server): void {
  endpoint('GET /api/billing/mine', { for: ['user'], right: null }, async ({ account }) => {
    const { tenant } = account;
    if (!tenant || !(await mayIn(db, account, tenant, 'setup.manage'))) throw notYours();
    const { ar, code } = JSON.parse((await tenantRow(db, tenant)).record) as TenantRecord;
    const { seller = newSeller() } = (await platformRow(db)).data.billing ?? {};
    const rows = await db.all<{ kind: string; text: string }>`
      SELECT kind, text FROM billing WHERE tenant = ${tenant} ORDER BY place`;
    // Don't show subscribers the user names of operators.
    const own = <T extends SubscriptionInvoice | SubscriptionPayment>(list: keyof PlatformBilling): T[] =>
      rows.filter(({ kind }) => kind === list).map(({ text }) => ({ ...JSON.parse(text), by: '' }));
    return {
      invoices: own<SubscriptionInvoice>('invoices').filter(({ status }) => status !== 'void'),
      payments: own<SubscriptionPayment>('payments'),
      seller,
      buyer: { ar, code },
    };
  });
}
