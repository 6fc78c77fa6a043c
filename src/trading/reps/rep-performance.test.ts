/*
 * Checks how sales, receipts, credit notes and targets add up for each representative, and what
 * the report, its charts and the dashboard alert make of them. Each test that needs documents
 * issues them through the ledger's own functions, in a company where R1 looks after the customer
 * 'cust' and 'walk' has nobody. Most results are then read through performanceIn for July 2026,
 * with expected amounts that follow from 15 % VAT and the 1.5 % commission of R1.
 */
import { beforeEach, describe, expect, test } from 'vitest';
import { keep } from '../../kernel/atomic.ts';
import { S, UI } from '../../kernel/state.ts';
import { issueSale, saveSale } from '../../ledger/documents/sales.ts';
import { cancelVoucher, postVoucher } from '../../ledger/documents/vouchers.ts';
import type { Sale, Voucher } from '../../ledger/records.ts';
import { openCompany, refusal, refusedAfter } from '../../ledger/testing/testing.ts';
import { REP } from '../../reports/catalogue.ts';
import { REPCH } from '../../reports/report-charts.ts';
import { addDemoReps } from './demo-reps.rules.ts';
import { type Basis, performanceIn } from './rep-performance.ts';
import { behindTarget, install } from './rep-report.ts';
import type { SalesRep } from './sales-reps.rules.ts';
import { repInUse } from './sales-reps.ts';
import { copyTargets, monthsOfYear, repTarget, setTarget, spreadTarget, targetFor } from './sales-targets.ts';

// Registers the report and its charts once for the file; the test of the deactivated
// representative finds them under 'reps'.
install();

const person = (id: string, comm = 0): SalesRep => ({
  id,
  code: id,
  ar: id,
  en: `Rep ${id}`,
  comm,
  active: true,
  phone: '',
  email: '',
  region: '',
  emp: '',
});

beforeEach(() => {
  openCompany((d) => {
    d.reps = [person('R1', 1.5), person('R2')];
    d.contacts.push({ id: 'walk', kind: 'customer', code: 'C-002', ar: 'عابر', en: 'Walk-in' });
    for (const customer of d.contacts) if (customer.id === 'cust') customer.rep = 'R1';
  });
  // Opening the report stores its basis in UI.repOpt. Emptying it brings each test back to the
  // sales basis.
  UI.repOpt = {};
});

/** An issued invoice or credit note; 15 % VAT comes on top. */
const issue = (net: number, fields: Partial<Sale> = {}): Sale => {
  const line = { desc: 'Goods', qty: 1, price: net, disc: 0, tax: 'S', acc: '4101' };
  // Saving makes a draft and issuing makes it count, since the measurement skips sales that are
  // not issued.
  const draft = saveSale({ kind: 'inv', ct: 'cust', date: '2026-07-10', lines: [line], ...fields } as Parameters<
    typeof saveSale
  >[0]);
  return issueSale(draft.id);
};

/**
 * The whole amount is allocated to the one invoice. Collections are measured from such
 * allocations, so a receipt without any would add nothing.
 */
const receive = (invoice: Sale, amt: number, date: string): Voucher =>
  postVoucher({ kind: 'rcpt', date, ct: invoice.ct, method: '1102', amount: amt, alloc: [{ doc: invoice.id, amt }] });

const july = (id: string, basis: Basis = 'sales') => performanceIn('2026-07-01', '2026-07-31', basis)(id);

describe('achievement', () => {
  test('a sale counts for its own representative, else for the customer’s; a credit note as its invoice', () => {
    issue(500);
    const invoice = issue(1000, { rep: 'R2' });
    issue(300, { kind: 'cn', orig: invoice.id });
    issue(70, { ct: 'walk' });
    // R2 gets 1000 less the credit note of 300, although that note names no representative itself.
    // The sale to 'walk' falls under the empty id.
    expect(['R1', 'R2', ''].map((id) => july(id).sales)).toEqual([500, 700, 70]);
    // The credit note does not count as an invoice, and 700 with VAT leaves 805 owed.
    expect(july('R2')).toMatchObject({ n: 1, cust: 1, ar: 805 });
    // A balance of earlier software, and what is waived of it.
    const balance = { desc: 'Balance', qty: 1, price: 900, disc: 0, tax: 'O', acc: '3102' };
    const opening = issue(0, { opening: true, lines: [balance] });
    issue(0, { kind: 'cn', orig: opening.id, lines: [{ ...balance, price: 100 }] });
    // The opening balance raises what is owed but not sales: 575 for the sale, plus 900, less 100
    // waived, is 1375. Commission stays at 1.5 % of 500.
    expect(july('R1')).toMatchObject({ sales: 500, comm: 7.5, n: 1, ar: 1375 });
    // Goods that come back are a return, whenever they were sold.
    const returned = { ...balance, price: 50, acc: '4101' };
    // Of this credit note just the line on the sales account 4101 lowers sales, from 500 to 450.
    issue(0, { kind: 'cn', orig: opening.id, lines: [{ ...balance, price: 100 }, returned] });
    expect(july('R1').sales).toBe(450);
    expect([repInUse('R1'), repInUse('R2'), repInUse('R3')]).toEqual([true, true, false]);
  });

  test('on collections the days of the receipt and its cancellation decide, without VAT', () => {
    setTarget('R1', '2026-07', 400);
    // The invoice of June comes to 1150 with VAT. Half of it is received in July, which is 500
    // without VAT.
    const receipt = receive(issue(1000, { date: '2026-06-20' }), 575, '2026-07-05');
    expect(july('R1')).toMatchObject({ sales: 0, ach: 0, pct: 0, rem: 400, ar: 575, comm: 0 });
    // 500 against a target of 400 is 1.25, with 100 above it and 7.5 commission.
    expect(july('R1', 'coll')).toMatchObject({ coll: 500, collGross: 575, ach: 500, pct: 1.25, rem: 0, over: 100, comm: 7.5 });
    expect(performanceIn('2026-06-01', '2026-06-30', 'coll')('R1').ach).toBe(0);
    // The cancellation leaves July as it was and takes the 500 off August.
    cancelVoucher(receipt.id, '2026-08-03');
    expect([july('R1', 'coll').ach, performanceIn('2026-08-01', '2026-08-31', 'coll')('R1').ach]).toEqual([500, -500]);
  });
});

describe('targets', () => {
  test('months in part count by their days', () => {
    for (const ym of monthsOfYear('2026')) setTarget('R1', ym, 31000);
    const periods = [
      ['2026-07-01', '2026-07-10'],
      ['2026-04-16', '2026-05-15'],
      ['2026-02-01', '2026-03-31'],
    ] as const;
    // Ten of 31 days in July give 10000. Half of April is 15500 and 15 of 31 days in May are
    // 15000, together 30500.
    expect(periods.map(([from, to]) => targetFor('R1', from, to))).toEqual([10000, 30500, 62000]);
  });

  test('an annual amount is spread to the cent', () => {
    spreadTarget('R1', '2026', 100000);
    // Eleven months at 8333.33 make 91666.63, so December takes the remaining 8333.37.
    expect([repTarget('R1', '2026-01'), repTarget('R1', '2026-12'), targetFor('R1', '2026-01-01', '2026-12-31')]).toEqual([
      8333.33, 8333.37, 100000,
    ]);
    expect(refusal(() => spreadTarget('R1', '2026', 0))).toBe('Enter the annual amount');
  });

  test('a copy of last year keeps the months that had no target', () => {
    setTarget('R1', '2025-01', 10);
    setTarget('R2', '2025-03', 30);
    setTarget('R1', '2026-01', 5);
    setTarget('R1', '2026-02', 7);
    // Two months are copied. January 2026 is overwritten with 10, while February keeps its 7
    // because February 2025 had no target.
    expect([copyTargets('2026'), S.repTargets?.['R1'], S.repTargets?.['R2']]).toEqual([
      2,
      { '2025-01': 10, '2026-01': 10, '2026-02': 7 },
      { '2025-03': 30, '2026-03': 30 },
    ]);
    // A target of 0 removes the month instead of storing a zero.
    setTarget('R1', '2026-02', 0);
    expect(S.repTargets?.['R1']).not.toHaveProperty('2026-02');
  });
});

test('a deactivated representative is in the report and its charts while there are sales or receipts', () => {
  const invoice = issue(1000, { rep: 'R2' });
  receive(invoice, 1150, '2026-08-05');
  keep(S.reps[1] as SalesRep).active = false;
  const named = (from: string, to: string) =>
    [REP['reps']?.({ from, to }).body, REPCH['reps']?.({ from, to })].map((part) => String(part).includes('Rep R2'));
  // R2 appears in July through the sale, in August through the receipt alone, and no longer in
  // September.
  expect([named('2026-07-01', '2026-07-31'), named('2026-08-01', '2026-08-31'), named('2026-09-01', '2026-09-30')]).toEqual([
    [true, true],
    [true, true],
    [false, false],
  ]);
});

test('the alert names who is behind the pace of the month, from the tenth on', () => {
  for (const id of ['R1', 'R2']) setTarget(id, '2026-06', 1000);
  issue(390, { date: '2026-06-02' });
  issue(400, { date: '2026-06-02', rep: 'R2' });
  expect(behindTarget('2026-06-09')).toBeUndefined();
  // On day 15 of 30 the expected pace is 0.5 × 0.8 = 0.4. R1 at 0.39 is behind, and R2 at exactly
  // 0.4 is not.
  expect(behindTarget('2026-06-15')).toMatchObject({ t: "1 sales rep behind this month's target", d: 'Rep R1 39%' });
});

test('two people: a representative is not deleted while somebody else sells for them', () => {
  const broken = refusedAfter(
    () => issue(100, { rep: 'R2' }),
    () => {
      S.reps.splice(1, 1);
    },
  );
  expect(broken).toEqual(['reference']);
});

test('the demo company gets its representatives once', () => {
  const d = openCompany();
  addDemoReps(d);
  addDemoReps(d);
  expect(d.reps.map(({ code }) => code)).toEqual(['R-001', 'R-002', 'R-003']);
  // Twelve months at 90000 make 1080000; the second call has changed nothing.
  expect([d.contacts[0]?.rep, targetFor('R2', '2026-01-01', '2026-12-31')]).toEqual(['R1', 1080000]);
});
