/*
 * Checks the billing arithmetic, the invoice and receipt operations, the proposed terms, the
 * printed invoice and the tax rules. The platform is opened again before each test, so numbers
 * start at TINV-00001 and a test sees just the documents it made itself. `issue` and `pay` create
 * those documents through the real operations, and the results are read back through `BIL` and the
 * functions that derive balances and states from it.
 */
import { beforeEach, describe, expect, test, vi } from 'vitest';
import { PLAT, type PlatformStore, type TenantRecord } from '../../kernel/state.ts';
import { defaultSettings } from '../../ledger/company.ts';
import { monthsBetween } from '../../ledger/dates.ts';
import { openPlatform, SUBSCRIBER } from '../testing.ts';
import { bEarned, bTotals, deferredOf, monthRevenue, monthsOf, newSeller, total } from './billing.rules.ts';
import {
  BIL,
  bBal,
  bState,
  type InvoiceOptions,
  issueSubInvoice,
  keepBIL,
  recordSubPayment,
  taxFields,
  taxRuleDefault,
  taxRules,
  tenantBal,
  toBill,
  voidSubInvoice,
  voidSubPayment,
} from './billing.ts';
import { nextTerm, termEnd } from './renewal.rules.ts';
import { billedInvoices, platMetrics } from './revenue-figures.ts';
import { subInvTLV, subscriptionSheet } from './subscription-sheet.ts';

/**
 * A function rather than a constant, because the platform is opened again before each test.
 */
const tenant = (): TenantRecord => PLAT?.tenants[0] as TenantRecord;
/**
 * The defaults give 12 months at 100, so 1200 before VAT and 1380 with 15 percent. The kind
 * `extra` may overlap other invoices, which lets a test issue several for the same year; tests on
 * terms pass `new` or `renew`.
 */
const issue = (options: Partial<InvoiceOptions> = {}) =>
  issueSubInvoice(tenant(), { from: '2026-01-01', to: '2026-12-31', price: 100, kind: 'extra', ...options });
const pay = (amount: number, inv?: string) => recordSubPayment(SUBSCRIBER, { amount, date: '2026-07-15', ...(inv && { inv }) });

beforeEach(() => openPlatform());

// The days, both ends included, are divided by 30.4 and rounded. A single day would give 0 and is
// raised to 1; 1 January to 17 March is 76 days, which is 2.5 and rounds up to 3.
test.each([
  ['2026-01-01', '2026-12-31', 12],
  ['2026-02-01', '2026-02-28', 1],
  ['2026-02-01', '2026-02-01', 1],
  ['2026-01-01', '2026-03-17', 3],
])('from %s to %s are %i months', (from, to, months) => {
  expect(monthsOf(from, to)).toBe(months);
});

test('totals are rounded like the lines of a sales invoice', () => {
  expect(bTotals({ qty: 12, price: 100, disc: 10, vatRate: 15 })).toEqual({
    gross: 1200,
    disc: 120,
    sub: 1080,
    vat: 162,
    total: 1242,
  });
  // 0.125 off 0.25 is 0.13; what is left of the rounded price is 0.12, not 0.13.
  expect(bTotals({ qty: 1, price: 0.25, disc: 50, vatRate: 0 })).toMatchObject({ disc: 0.13, sub: 0.12 });
});

test('revenue is earned by the day, and nothing of an invoice stays deferred', () => {
  const invoice = issue({ from: '2025-01-01', to: '2025-12-31', date: '2025-01-01', disc: 10 });
  // The invoice is worth 1080 over 365 days. January earns 1080 × 31 / 365 = 91.73. By 31 March 90
  // days have earned 266.30, which leaves 813.70 deferred.
  expect(bEarned(invoice, '2025-01-01', '2025-01-31')).toBe(91.73);
  expect(deferredOf(invoice, '2025-03-31')).toBe(813.7);
  expect(total(monthsBetween('2025-01', '2025-12'), (month) => monthRevenue(invoice, month))).toBe(1080);
  // Rounded up every month, 0.07 would be earned before the year is over.
  const small = issue({ from: '2025-01-01', to: '2025-12-31', date: '2025-01-01', qty: 1, price: 0.07 });
  // A month's share of about 0.006 rounds up to 0.01, so January to July use up the 0.07 and the
  // later months get 0 instead of a negative amount.
  const revenue = monthsBetween('2025-01', '2025-12').map((month) => monthRevenue(small, month));
  expect([total(revenue, (amount) => amount), Math.min(...revenue)]).toEqual([0.07, 0]);
});

describe('an invoice', () => {
  // 30 February is later than the start as text, so it takes the calendar check to refuse it. An
  // undefined price replaces the default of 100 and falls back to the subscriber's fee, which
  // gives no positive price here.
  test.each<[string, Partial<InvoiceOptions>]>([
    ['Invalid invoice period', { to: '2025-12-31' }],
    ['Invalid invoice period', { to: '2026-02-30' }],
    ['Price and term must be greater than zero', { price: 0 }],
    ['Price and term must be greater than zero', { price: undefined }],
    ['Discount must be between 0 and 100', { disc: 101 }],
    ['Discount must be between 0 and 100', { disc: -1 }],
  ])('is refused without taking a number: %s', (reason, options) => {
    expect(() => issue(options)).toThrow(reason);
    // The checks run before the number is taken, so a refusal leaves no gap in the sequence, no
    // record and no audit entry.
    expect([BIL().seq.inv, BIL().invoices, PLAT?.audit]).toEqual([0, [], []]);
  });

  test('covers a term of the subscription only once', () => {
    const { id } = issue({ kind: 'new' });
    // Starts on the last day of the first invoice. Both end days belong to a period, so one shared
    // day is enough for a refusal.
    const renew = () => issue({ kind: 'renew', from: '2026-12-31', to: '2027-12-30' });
    expect(renew).toThrow('Invoice TINV-00001 covers the subscription up to 2026-12-31');
    issue({ kind: 'renew', from: '2027-01-01', to: '2027-12-31' });
    issue({ kind: 'upgrade' });
    voidSubInvoice(id);
    // With the first invoice void, the same period is still refused, now because it runs into the
    // invoice for 2027. The year 2026 alone is free again, as the last call shows.
    expect(renew).toThrow('Invoice TINV-00002');
    issue({ kind: 'renew' });
  });

  test('takes the next number, and is overdue the day after its due date', () => {
    const invoice = issue({ date: '2026-07-01' });
    expect(invoice).toMatchObject({ no: 'TINV-00001', due: '2026-07-08', qty: 12, vatRate: 15, cur: 'SAR', status: 'issued' });
    // On the due date itself the invoice is still open, since the due date has to be earlier than
    // today.
    expect([bState(invoice, '2026-07-08'), bState(invoice, '2026-07-09')]).toEqual(['open', 'overdue']);
  });

  test('is void only while nothing is paid on it', () => {
    const invoice = issue();
    const receipt = pay(1380);
    expect(bState(invoice)).toBe('paid');
    expect(() => voidSubInvoice(invoice.id)).toThrow('The invoice has payments');
    voidSubPayment(receipt.id);
    expect(() => voidSubPayment(receipt.id)).toThrow('Invalid receipt');
    voidSubInvoice(invoice.id);
    // A void invoice owes nothing and a void receipt gives no credit, so the balance returns to 0.
    expect([bState(invoice), tenantBal(SUBSCRIBER)]).toEqual(['void', 0]);
  });
});

test('sales and receipts of the year end today', () => {
  // The first date lies before the year and the last one after today. Sales count before VAT, so
  // the two dates between give 2 × 1200 sold and 2 × 10 collected, while the totals over all time
  // take all four.
  for (const date of ['2025-12-31', '2026-01-01', '2026-07-15', '2026-07-16']) {
    issue({ date });
    recordSubPayment(SUBSCRIBER, { amount: 10, date });
  }
  expect(platMetrics(billedInvoices(), '2026-07-15')).toMatchObject({ soldYtd: 2400, soldAll: 4800, collYtd: 20, collAll: 40 });
});

test('a receipt pays the chosen invoice, then the oldest; the rest is credit', () => {
  const january = issue({ qty: 1, price: 500, vatRate: 0, date: '2026-01-10' });
  const february = issue({ qty: 1, price: 300, vatRate: 0, date: '2026-02-10' });
  // February is chosen and goes first although January is older. After 300 and 500, the remaining
  // 200 isn't allocated and shows as a negative balance.
  const { alloc } = pay(1000, february.id);
  expect(alloc).toEqual([
    { inv: february.id, amt: 300 },
    { inv: january.id, amt: 500 },
  ]);
  expect([bBal(january), tenantBal(SUBSCRIBER)]).toEqual([0, -200]);
  expect(() => pay(0)).toThrow('Amount must be greater than zero');
  expect(() => pay(300, february.id)).toThrow('Invoice TINV-00002 is already paid or void');
});

// A term ends the day before the matching day of a later month. February has no 31st, so the term
// from 31 January ends one day before the last of February.
test.each([
  ['2026-01-31', 1, '2026-02-27'],
  ['2026-01-01', 12, '2026-12-31'],
  ['2026-03-15', 3, '2026-06-14'],
])('a term that starts on %s for %i months ends on %s', (from, months, end) => {
  expect(termEnd(from, months)).toBe(end);
});

test('the next term follows the one that is billed, or starts today', () => {
  const next = () => nextTerm(BIL().invoices, '2026-07-15');
  expect(next()).toEqual({ kind: 'new', from: '2026-07-15', ends: undefined });
  issue({ kind: 'new', from: '2026-01-01', to: '2026-06-30' });
  // The billed term ended before today, so the next one starts today and leaves the gap unbilled.
  // Once a term runs past today, the next starts on the day after it.
  expect(next()).toEqual({ kind: 'renew', from: '2026-07-15', ends: '2026-06-30' });
  const { id } = issue({ kind: 'renew', from: '2026-07-01', to: '2026-07-31' });
  expect(next().from).toBe('2026-08-01');
  // Services that run longer don't bill the subscription.
  for (const kind of ['extra', 'upgrade']) issue({ kind, from: '2026-07-01', to: '2027-06-30' });
  expect(next()).toEqual({ kind: 'renew', from: '2026-08-01', ends: '2026-07-31' });
  voidSubInvoice(id);
  // Voiding the July term makes the one that ended on 30 June the latest again.
  expect(next().from).toBe('2026-07-15');
});

// The title depends on whether the seller has a VAT number, but the code doesn't follow from that
// alone: the export has the number and still gets none.
test.each([
  ['a Saudi seller without a VAT number', { country: 'SA' }, 15, 'INVOICE', false],
  ['a Saudi seller with one', { country: 'SA', vat: '300000000000003' }, 15, 'TAX INVOICE', true],
  ['an export from the Emirates', { country: 'AE', vat: '100000000000003' }, 0, 'TAX INVOICE', false],
])('the printed invoice of %s', (_, seller, vatRate, title, hasCode) => {
  vi.stubGlobal('location', { host: 'tarqel.example' });
  const invoice = issue({ vatRate, date: '2025-03-01' });
  const reply = {
    invoices: [invoice],
    payments: [],
    seller: { ...newSeller(), ...seller },
    buyer: { ar: 'رواق', code: 'SUB-0001' },
  };
  const { company } = defaultSettings();
  const sheet = subscriptionSheet(reply, invoice, { company, paid: 0, isPaid: false, qr: null });
  expect(String(sheet)).toContain(`>${title}<`);
  const code = subInvTLV(reply.seller, invoice);
  // The code is base64, so it is decoded before the search. It carries the invoice date with a
  // fixed time of noon UTC.
  expect([!!code, code ? atob(code).includes('2025-03-01T12:00:00Z') : false]).toEqual([hasCode, hasCode]);
});

test('the country of the seller decides on tax and currency', () => {
  // This is the seller object in the store, so the assignments below change what `taxRules` and
  // `toBill` read.
  const { seller } = keepBIL();
  const codes = () =>
    taxRules()
      .map(({ code }) => code)
      .join(' ');
  (PLAT as PlatformStore).cur = 'USD';
  // A Saudi seller bills in riyals, so a fee of 100 dollars becomes 375. After the move to the
  // Emirates the fee stays 100 in its own currency.
  expect([codes(), toBill(100)]).toEqual(['S', 375]);
  seller.country = 'AE';
  expect([codes(), toBill(100)]).toEqual(['NR RC X', 100]);
  Object.assign(seller, { vat: '100000000000003', ksaVat: '300000000000003' });
  expect(codes()).toBe('S RC KSA X');
  const proposed = (country?: string) => taxRuleDefault({ ...tenant(), ...(country && { country }) }).code;
  // The country code may be in lower case, and a subscriber without a country is treated as an
  // export.
  expect([proposed('ae'), proposed('SA'), proposed('OM'), proposed()]).toEqual(['S', 'RC', 'X', 'X']);
  const exported = issue(taxFields(taxRuleDefault(tenant())));
  expect([bTotals(exported).vat, exported.taxNote?.en]).toEqual([0, 'Export of services outside the UAE (zero-rated)']);
});
