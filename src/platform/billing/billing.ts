/*
 * Issues and voids subscription invoices and receipts, and works out their tax treatment, currency
 * and balances. Reads go through `BIL`, which adds defaults to the stored billing, and changes go
 * through `keepBIL`. No invoice stores whether it is paid: that is derived from the allocations of
 * the receipts that aren't void, so voiding a receipt needs no write to its invoices. The
 * operations check their input first, then change the records and end with an audit entry, so a
 * refused call leaves the store as it was.
 */
import { isDate } from '../../hr/basics.rules.ts';
import { keep } from '../../kernel/atomic.ts';
import { nowISO } from '../../kernel/clock.ts';
import { uid } from '../../kernel/random.ts';
import { OWNER, PLAT, type PlatformStore, type TenantRecord } from '../../kernel/state.ts';
import { fail, L, ltr, periodText } from '../../kernel/texts.ts';
import { addDays, todayISO } from '../../ledger/dates.ts';
import { pAudit, tenantRec } from '../../tenancy/stores.ts';
import { subscriber } from '../subscribers.ts';
import {
  bTotals,
  cents,
  HALF_CENT,
  monthsOf,
  newSeller,
  type PlatformBilling,
  paidAmounts,
  type SubscriptionInvoice,
  type SubscriptionPayment,
  total,
} from './billing.rules.ts';
import { isTerm } from './renewal.rules.ts';

/** Bills the subscribers. The operations change the platform store; the caller has to save it. */

export const PAYM = {
  bank: { ar: 'تحويل بنكي', en: 'Bank transfer' },
  card: { ar: 'بطاقة / مدى', en: 'Card / mada' },
  cash: { ar: 'نقداً', en: 'Cash' },
  other: { ar: 'أخرى', en: 'Other' },
};

/**
 * The keys are the values of an invoice's `kind`. `isTerm` decides which of them bill a term of
 * the subscription; `checkTerm` lets the others overlap.
 */
export const BKIND = {
  new: { ar: 'اشتراك جديد', en: 'New subscription' },
  renew: { ar: 'تجديد', en: 'Renewal' },
  upgrade: { ar: 'ترقية', en: 'Upgrade' },
  extra: { ar: 'خدمات إضافية', en: 'Extra services' },
};

/** The billing part of the platform store, with defaults where an older store lacks something. For changes, see `keepBIL`. */
export function BIL(): Readonly<PlatformBilling> {
  // The seller is taken out separately because it needs two defaults: a whole new seller when none
  // is stored, and SA when a stored one has no country.
  const { seller = newSeller(), ...billing }: Partial<PlatformBilling> = PLAT?.billing ?? {};
  // Stored values come after the defaults and so win over them. The result is a new object, but
  // lists that exist are the stored ones, which is why an invoice found here can be handed to
  // `keep`. A list that the store lacks is a fresh empty array: adding to it would be lost, so
  // additions go through `keepBIL`.
  return {
    vat: 15,
    dueDays: 7,
    invoices: [],
    payments: [],
    seq: { inv: 0, rv: 0 },
    recog: {},
    ...billing,
    seller: { ...seller, country: seller.country || 'SA' },
  };
}

/** The billing to change it, as `keep` gives it. Stores the defaults that `BIL` adds. */
export function keepBIL(): PlatformBilling {
  // `BIL()` puts a new seller object in place at every call. Don't hold on to a seller from an
  // earlier call: after the next `keepBIL`, changes to it no longer reach the store.
  const platform = keep(PLAT as PlatformStore);
  platform.billing = Object.assign(keep<Partial<PlatformBilling>>(platform.billing ?? {}), BIL());
  return platform.billing;
}

/* Currencies */

/** Riyals to the dollar. */
const USD_FX = 3.75;

/** The currency of the subscribers' fees. */
const PLAT_CUR = (): string => PLAT?.cur || 'SAR';
/**
 * An amount that isn't a number counts as 0, which `issueSubInvoice` then refuses as a price.
 */
const toSAR = (amount: number): number => (PLAT_CUR() === 'USD' ? cents((Number(amount) || 0) * USD_FX) : Number(amount) || 0);
export const sellerAE = (): boolean => BIL().seller.country === 'AE';
/** The currency of new invoices. */
export const billCur = (): string => (sellerAE() ? PLAT_CUR() : 'SAR');
/**
 * A fee of 100 dollars is billed as 375 riyals by a Saudi seller and as 100 dollars by one in the
 * Emirates.
 */
export const toBill = (amount: number): number => (billCur() === 'SAR' ? toSAR(amount) : Number(amount) || 0);

/* Tax treatment */

/** A way in which an invoice can be taxed, with its legal note. */
export interface TaxRule {
  /**
   * Stored on the invoice as `taxCode`, and the key by which `taxRuleDefault` finds a rule.
   */
  code: string;
  /**
   * In percent.
   */
  rate: number;
  /** Its name in the viewer's language. */
  t: string;
  /**
   * The legal note in both languages. An empty `ar` means that there is none, and `taxFields` then
   * records null.
   */
  ar: string;
  en: string;
}

const NO_NOTE = { ar: '', en: '' };

/**
 * The order matters: the first rule has to be the one for customers in the seller's own country,
 * because `taxRuleDefault` takes it by position. A Saudi seller has that one rule with the rate
 * from the settings; a seller in the Emirates has fixed rates and ignores that setting.
 */
export function taxRules(): TaxRule[] {
  const { seller, vat } = BIL();
  if (!sellerAE()) return [{ code: 'S', rate: vat, t: `${L('ضريبة القيمة المضافة ', 'VAT ')}${vat}%`, ...NO_NOTE }];
  const rules: TaxRule[] = [
    seller.vat
      ? { code: 'S', rate: 5, t: L('عميل في الإمارات: ضريبة 5%', 'UAE customer: VAT 5%'), ...NO_NOTE }
      : {
          code: 'NR',
          rate: 0,
          t: L('عميل في الإمارات: البائع غير مسجل بعد', 'UAE customer: seller not registered yet'),
          ar: 'البائع غير مسجل في ضريبة القيمة المضافة في الإمارات بعد',
          en: 'The seller is not yet registered for UAE VAT',
        },
    {
      code: 'RC',
      rate: 0,
      t: L('عميل سعودي مسجل في الضريبة: احتساب عكسي', 'Saudi VAT-registered customer: reverse charge'),
      ar: 'خدمة مستوردة يحتسب العميل ضريبتها بالاحتساب العكسي',
      en: 'Imported service: VAT is self-assessed by the customer under the reverse charge',
    },
  ];
  // Offered only with a Saudi number, because the note quotes it. `taxRuleDefault` doesn't propose
  // this rule, even for a Saudi subscriber, so it has to be chosen.
  if (seller.ksaVat)
    rules.push({
      code: 'KSA',
      rate: 15,
      t: L('عميل سعودي غير مسجل: ضريبة سعودية 15%', 'Saudi customer not registered: Saudi VAT 15%'),
      ar: `ضريبة القيمة المضافة السعودية 15% محصّلة من مورد غير مقيم. الرقم الضريبي السعودي للبائع: ${seller.ksaVat}`,
      en: `Saudi VAT 15% collected by a non-resident supplier. Seller Saudi VAT no.: ${seller.ksaVat}`,
    });
  rules.push({
    code: 'X',
    rate: 0,
    t: L('عميل خارج الإمارات: تصدير خدمات 0%', 'Customer outside the UAE: export 0%'),
    ar: 'تصدير خدمات إلى خارج دولة الإمارات (نسبة صفر)',
    en: 'Export of services outside the UAE (zero-rated)',
  });
  return rules;
}

/** The treatment proposed for a subscriber. */
export function taxRuleDefault({ country = '' }: TenantRecord): TaxRule {
  const rules = taxRules();
  // For AE this takes whichever rule stands first, S or NR, depending on the seller's
  // registration. A missing or other country gives X.
  const code = { AE: rules[0]?.code, SA: 'RC' }[country.toUpperCase()] ?? 'X';
  // A Saudi seller has neither RC nor X in its list, so subscribers from every country fall back
  // to its single rule.
  return rules.find((rule) => rule.code === code) ?? (rules[0] as TaxRule);
}

/** A treatment as an invoice records it. */
export const taxFields = ({ rate, code, ar, en }: TaxRule): Pick<InvoiceOptions, 'vatRate' | 'taxCode' | 'taxNote'> => ({
  vatRate: rate,
  taxCode: code,
  taxNote: ar ? { ar, en } : null,
});

/* Balances */

const paidNow = (): Map<string, number> => paidAmounts(BIL().payments);

/** The amount received for an invoice. For many invoices, build the map once and pass it. */
export const bPaid = ({ id }: SubscriptionInvoice, paid = paidNow()): number => paid.get(id) ?? 0;

/**
 * Left out, `paid` is built from all receipts at each call, so loops should pass one map. The
 * total includes VAT, and a void invoice owes nothing whatever its total.
 */
export const bBal = (invoice: SubscriptionInvoice, paid?: Map<string, number>, totals = bTotals(invoice)): number =>
  invoice.status === 'void' ? 0 : cents(totals.total - bPaid(invoice, paid));

export type InvoiceState = 'paid' | 'partial' | 'open' | 'overdue' | 'void';

export function bState(invoice: SubscriptionInvoice, today = todayISO(), paid?: Map<string, number>): InvoiceState {
  const balance = bBal(invoice, paid);
  // Has to come before the test on the balance: a void invoice has a balance of 0 and would
  // otherwise read as paid.
  if (invoice.status === 'void') return 'void';
  if (balance <= HALF_CENT) return 'paid';
  // Comes before the partial state, so an invoice that is partly paid but past its due date is
  // overdue. ISO dates compare correctly as text.
  if (invoice.due < today) return 'overdue';
  return balance < bTotals(invoice).total - HALF_CENT ? 'partial' : 'open';
}

/** The balance of a subscriber; negative when it has credit. */
export function tenantBal(id: string): number {
  const { invoices, payments } = BIL();
  const paid = paidNow();
  // Unpaid invoices add to the balance, and the unallocated part of receipts reduces it. An
  // invoice of 1380 and a receipt of 1500 that allocates 1380 give 0 - 120 = -120.
  const owed = total(invoices, (invoice) => (invoice.tid === id ? bBal(invoice, paid) : 0));
  const credit = total(payments, (payment) =>
    payment.tid === id && !payment.void ? payment.amount - total(payment.alloc, ({ amt }) => amt) : 0,
  );
  return cents(owed - credit);
}

/* Operations */

const PREFIX = { inv: 'TINV-', rv: 'TRV-' };

/** Takes the next number. */
function bNo(kind: 'inv' | 'rv'): string {
  // The counter moves in the store at once and nothing here sets it back, so callers finish their
  // checks first. Invoices and receipts count separately, and numbers above 99999 simply get
  // longer.
  const seq = keep(keepBIL().seq);
  seq[kind]++;
  return PREFIX[kind] + String(seq[kind]).padStart(5, '0');
}

const operator = (): string => OWNER?.username ?? 'system';

/** Refuses to bill the subscription twice for the same days. */
function checkTerm(tid: string, { from, to, kind = 'renew' }: InvoiceOptions): void {
  // The options have no status yet, so the new invoice is tested as an issued one. The default
  // kind must stay the same as in `issueSubInvoice`, or a call without a kind would be checked as
  // something else than it is stored as.
  if (!isTerm({ kind, status: 'issued' })) return;
  // Two periods share a day when each starts no later than the other ends. An invoice to 31
  // December blocks one from 31 December, but not one from 1 January.
  const billed = BIL().invoices.find(
    (invoice) => invoice.tid === tid && isTerm(invoice) && invoice.from <= to && invoice.to >= from,
  );
  if (billed)
    fail(
      `الفاتورة ${billed.no} تغطي الاشتراك حتى ${ltr(billed.to)}. غيّر الفترة أو نوع الفاتورة`,
      `Invoice ${billed.no} covers the subscription up to ${billed.to}. Change the period or the invoice type`,
    );
}

/**
 * The caller must give the period and may override the rest. Identity, number, subscriber, status
 * and origin are set by `issueSubInvoice`.
 */
export type InvoiceOptions = Pick<SubscriptionInvoice, 'from' | 'to'> &
  Partial<Omit<SubscriptionInvoice, 'id' | 'no' | 'tid' | 'status' | 'created' | 'by'>>;

export function issueSubInvoice(tenant: TenantRecord, options: InvoiceOptions): SubscriptionInvoice {
  const { from, to, disc = 0 } = options;
  // The dates are checked before `checkTerm`, because that compares them as text and relies on
  // their format.
  if (!isDate(from) || !isDate(to) || to < from) fail('فترة الفاتورة غير صحيحة', 'Invalid invoice period');
  checkTerm(tenant.id, options);
  const qty = options.qty ?? monthsOf(from, to);
  const price = options.price ?? toBill(tenant.price ?? 0);
  // Written as a negated condition so that NaN is refused too; `qty <= 0` would let it pass.
  if (!(qty > 0 && price > 0)) fail('السعر والمدة يجب أن يكونا أكبر من صفر', 'Price and term must be greater than zero');
  if (!(disc >= 0 && disc <= 100)) fail('نسبة الخصم بين 0 و100', 'Discount must be between 0 and 100');
  const billing = BIL();
  // Uses `||` and not `??`, so an empty date field also means today.
  const date = options.date || todayISO();
  const due = options.due || addDays(date, billing.dueDays);
  if (!isDate(date) || !isDate(due)) fail('التاريخ غير صالح', 'Invalid date');

  // Rate, note, currency and price are copied into the invoice, so later changes to the settings
  // don't alter what was issued. Without tax options it gets the rate from the settings and the
  // code S; for another treatment the caller passes `taxFields`.
  const invoice: SubscriptionInvoice = {
    id: uid(),
    no: bNo('inv'),
    tid: tenant.id,
    date,
    due,
    from,
    to,
    kind: options.kind ?? 'renew',
    desc: options.desc || `${L('اشتراك ترقل', 'Tarqel subscription')} (${periodText(from, to)})`,
    qty,
    price,
    disc,
    vatRate: options.vatRate ?? billing.vat,
    taxCode: options.taxCode ?? 'S',
    taxNote: options.taxNote ?? null,
    cur: options.cur ?? billCur(),
    status: 'issued',
    created: nowISO(),
    by: operator(),
  };
  keep(keepBIL().invoices).push(invoice);
  pAudit('invoice', `${invoice.no} · ${tenant.code} · ${bTotals(invoice).total}`);
  return invoice;
}

/** The invoices that a receipt pays: first the chosen one, then the oldest. */
function allocations(tid: string, amount: number, chosen?: string): SubscriptionPayment['alloc'] {
  const paid = paidNow();
  // `filter` makes a new list, so sorting leaves the stored order alone. The first comparison
  // moves the chosen invoice to the front and is 0 for other pairs, which then go by date; on the
  // same date they keep their stored order.
  const open = BIL()
    .invoices.filter((invoice) => invoice.tid === tid && bBal(invoice, paid) > HALF_CENT)
    .sort((a, b) => Number(b.id === chosen) - Number(a.id === chosen) || a.date.localeCompare(b.date));
  const alloc: SubscriptionPayment['alloc'] = [];
  let left = amount;
  for (const invoice of open) {
    if (left <= HALF_CENT) break;
    // A receipt of 1000 against balances of 600 and 700 pays 600 and then 400. The map can stay as
    // it was built, because each invoice is visited once. Money left at the end isn't recorded;
    // `tenantBal` derives it as credit.
    const amt = Math.min(left, bBal(invoice, paid));
    alloc.push({ inv: invoice.id, amt });
    left = cents(left - amt);
  }
  return alloc;
}

export type PaymentOptions = Pick<SubscriptionPayment, 'amount' | 'date'> & {
  method?: string;
  ref?: string;
  /** The invoice to settle first. */
  inv?: string;
};

export function recordSubPayment(tid: string, { date, method, ref, inv, ...options }: PaymentOptions): SubscriptionPayment {
  // A subscriber that was deleted may still pay its invoices.
  const isBilled = BIL().invoices.some((invoice) => invoice.tid === tid);
  const code = isBilled ? (tenantRec(tid)?.code ?? tid) : subscriber(tid).code;
  // Rounded before the check, so 0.004 becomes 0 and is refused instead of making an empty
  // receipt.
  const amount = cents(Number(options.amount) || 0);
  if (!(amount > 0)) fail('المبلغ يجب أن يكون أكبر من صفر', 'Amount must be greater than zero');
  if (!isDate(date)) fail('التاريخ غير صالح', 'Invalid date');
  const invoice = BIL().invoices.find(({ id }) => id === inv);
  if (invoice && bBal(invoice) <= HALF_CENT)
    fail(`الفاتورة ${invoice.no} مسددة أو ملغاة`, `Invoice ${invoice.no} is already paid or void`);

  // The allocations are worked out before the receipt joins the list. Afterwards it would count
  // towards the invoices it is about to pay.
  const payment: SubscriptionPayment = {
    id: uid(),
    no: bNo('rv'),
    tid,
    date,
    amount,
    method: method || 'bank',
    ref: ref ?? '',
    alloc: allocations(tid, amount, inv),
    created: nowISO(),
    by: operator(),
  };
  keep(keepBIL().payments).push(payment);
  pAudit('payment', `${payment.no} · ${code} · ${amount}`);
  return payment;
}

export function voidSubInvoice(id: string): void {
  const invoice = BIL().invoices.find((invoice) => invoice.id === id);
  // Refuses an unknown id and an invoice that is already void in one test.
  if (invoice?.status !== 'issued') fail('الفاتورة غير صالحة', 'Invalid invoice');
  // A void invoice has no balance, while its allocations would still be taken off the receipt's
  // credit. Voiding it with payments on it would make that money vanish from the subscriber's
  // balance.
  if (bPaid(invoice) > HALF_CENT)
    fail('على الفاتورة تحصيلات. ألغِ السند أولاً', 'The invoice has payments. Void the receipt first');

  // The record stays in the list, so its number remains accounted for.
  Object.assign(keep(invoice), { status: 'void', voidAt: todayISO() });
  pAudit('void invoice', invoice.no);
}

/** Voids a receipt: the invoices that it paid are open again. */
export function voidSubPayment(id: string): void {
  const payment = BIL().payments.find((payment) => payment.id === id);
  if (!payment || payment.void) fail('السند غير صالح', 'Invalid receipt');

  // The allocations stay on the record. `paidAmounts` and `tenantBal` skip void receipts, so
  // neither the invoices nor the credit count them any longer.
  Object.assign(keep(payment), { void: true, voidAt: todayISO() });
  pAudit('void receipt', payment.no);
}
