/*
 * Fills a platform store in memory with generated tenants, invoices and payments, tied together by
 * ids made from the loop counters. A payment takes its amount from the same price as its invoice
 * and allocates all of it there. Dates count back from today, so the data shift with the day of
 * the run.
 */
import type { PlatformStore, TenantRecord } from '../../kernel/state.ts';
import { addDays, addMonths, todayISO } from '../../ledger/dates.ts';
import { bTotals, newSeller, type SubscriptionInvoice, type SubscriptionPayment } from './billing.rules.ts';

const SUBSCRIBERS = 2000;
const MONTHS = 12;

/** For measurements: 2,000 subscribers, each with a paid invoice a month for a year. */
export function bigPlatform(): PlatformStore {
  const tenants: TenantRecord[] = [];
  const invoices: SubscriptionInvoice[] = [];
  const payments: SubscriptionPayment[] = [];
  const by = { created: '', by: 'operator' };
  for (let n = 0; n < SUBSCRIBERS; n++) {
    const tid = `T${n}`;
    const contact = { name: '', email: '', phone: '' };
    tenants.push({
      id: tid,
      code: `SUB-${n}`,
      ar: `مشترك ${n}`,
      en: `Subscriber ${n}`,
      contact,
      companies: [],
      created: '',
      notes: '',
    });
    for (let month = 0; month < MONTHS; month++) {
      // Tenant 3 in month 0 gives `T3-0`, from which come invoice `TINV-T3-0` and receipt
      // `TRV-T3-0`.
      const id = `${tid}-${month}`;
      // Month 0 starts twelve months before today and month 11 one month before, so no term starts
      // in the future.
      const from = addMonths(todayISO(), month - MONTHS);
      const term = {
        date: from,
        due: addDays(from, 7),
        from,
        to: addDays(addMonths(from, 1), -1),
        kind: 'renew',
        desc: 'Subscription',
      };
      const price = { qty: 1, price: 349, disc: 0, vatRate: 15, taxCode: 'S', taxNote: null, cur: 'SAR' };
      invoices.push({ id, no: `TINV-${id}`, tid, ...term, ...price, status: 'issued', ...by });
      const amount = bTotals(price).total;
      const alloc = [{ inv: id, amt: amount }];
      payments.push({
        id: `p${id}`,
        no: `TRV-${id}`,
        tid,
        date: addDays(from, 3),
        amount,
        method: 'bank',
        ref: '',
        alloc,
        ...by,
      });
    }
  }
  // The counters stay at 0, because the numbers above come from the loop and not from `seq`.
  const billing = { seller: newSeller(), vat: 15, dueDays: 7, invoices, payments, seq: { inv: 0, rv: 0 }, recog: {} };
  return { v: 1, owners: [], tenants, audit: [], seq: {}, created: todayISO(), migrated: true, billing };
}
