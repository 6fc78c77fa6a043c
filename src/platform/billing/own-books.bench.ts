import { type PlatformStore, setP, setPLAT, setS, type TenantRecord } from '../../kernel/state.ts';
import { emptyCompany } from '../../ledger/company.ts';
import { addDays, addMonths, todayISO } from '../../ledger/dates.ts';
import { bTotals, newSeller, type SubscriptionInvoice, type SubscriptionPayment } from './billing.rules.ts';
import { NOTHING, type Posted, postPending } from './postings.ts';

const SUBSCRIBERS = 2000;
const MONTHS = 12;
const AT_ONCE = 500;

/** Two thousand subscribers, each with a paid invoice a month for a year. */
function platform(): PlatformStore {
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
      const id = `${tid}-${month}`;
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
  const billing = { seller: newSeller(), vat: 15, dueDays: 7, invoices, payments, seq: { inv: 0, rv: 0 }, recog: {} };
  return { v: 1, owners: [], tenants, audit: [], seq: {}, created: '', migrated: true, billing };
}

/** Posting 24,000 subscription invoices with their receipts in new books, and how long a part of it holds the page. */
export default function measure(): Record<string, number> {
  setP({ lang: 'en', theme: 'auto', view: 'auto' });
  setPLAT(platform());
  setS(emptyCompany());
  const parts: number[] = [];
  let posted: Posted = NOTHING;
  do {
    const start = performance.now();
    posted = postPending(posted, AT_ONCE);
    parts.push(performance.now() - start);
  } while (posted.more);
  if (posted.errs.length || posted.n < 2 * SUBSCRIBERS * MONTHS) throw new Error(`Not everything was posted: ${posted.errs[0]}`);
  return { ownBooks: Math.round(parts.reduce((sum, part) => sum + part)), ownBooksHold: Math.round(Math.max(...parts)) };
}
