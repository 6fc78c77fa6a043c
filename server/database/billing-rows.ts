import type { PlatformStore } from '../../src/kernel/state.ts';
import type { SubscriptionInvoice, SubscriptionPayment } from '../../src/platform/billing/billing.rules.ts';
import type { Statements } from './database.ts';

/**
 * The operator's invoices to subscribers and their receipts, a row for each. The rest of the billing is in the platform's
 * row, where pages and servers of an earlier release also put the records.
 */

type Billing = PlatformStore['billing'];

/** The lists of records in the billing, which are the kinds of rows. */
export const BILLED = ['invoices', 'payments'] as const;

const AT_ONCE = 1000;

/** Adds or replaces the records of a billing. Returns the rest. */
export async function putBilling(tx: Statements, billing: Billing, version: number): Promise<Billing> {
  if (!billing) return undefined;
  const { invoices: _invoices, payments: _payments, ...rest } = billing;
  const { last } = (await tx.get<{ last: number }>`SELECT coalesce(max(place), 0) AS last FROM billing`) ?? { last: 0 };
  const put = (kind: string, record: SubscriptionInvoice | SubscriptionPayment, place: number): Promise<number> => tx.run`
    INSERT INTO billing (kind, id, tenant, place, version, text)
    VALUES (${kind}, ${record.id}, ${record.tid}, ${place}, ${version}, ${JSON.stringify(record)})
    ON CONFLICT (kind, id) DO UPDATE SET tenant = excluded.tenant, version = excluded.version, text = excluded.text`;
  for (const kind of BILLED) {
    const records = billing[kind] ?? [];
    for (let from = 0; from < records.length; from += AT_ONCE)
      await Promise.all(records.slice(from, from + AT_ONCE).map((record, n) => put(kind, record, last + from + n + 1)));
  }
  return rest as Billing;
}
