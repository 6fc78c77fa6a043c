/*
 * Runs supplier bills through their life against a fresh company: saved as drafts, approved, paid,
 * given a new due date, cancelled or refused. Results are read back from the ledger, the asset
 * register, goods receipts, stock and the VAT return, so a change in posting shows up here even
 * when the bill itself looks right. The helpers build on each other: lines go into a draft, and
 * approval gives the draft its number and journal entry. Expected figures rest on a standard tax
 * rate of 15 percent.
 */
import { beforeEach, describe, expect, test } from 'vitest';
import { keep } from '../../kernel/atomic.ts';
import { S } from '../../kernel/state.ts';
import { faConvertCat } from '../assets/asset-category.ts';
import { cancelLastDep, runDepreciation } from '../assets/depreciation.ts';
import { balMap, signed } from '../balances/balances.ts';
import { acc, assetCat, entry, stockDoc } from '../lookups.ts';
import { postEntry } from '../posting/posting.ts';
import type { Account, Bill, BillLine } from '../records.ts';
import { postStockDoc, stockMap } from '../stock/stock.ts';
import { ledgerOf, openCompany, refusal } from '../testing/testing.ts';
import { vatReturn } from '../vat/vat.ts';
import { approveBill, type BillInput, billBalance, billState, deleteBill, moveDue, saveBill, voidBill, whtAcc } from './bills.ts';
import { cancelVoucher, postVoucher } from './vouchers.ts';

beforeEach(() => {
  openCompany();
  // Bills with tax withheld need an account to credit. The wrapper answers with 2108 and gives it
  // the role, which is why the withheld amount appears under Accrued expenses below. Vitest runs a
  // function returned from beforeEach as cleanup after the test.
  return whtAcc.wrap('test', () => () => {
    keep(acc('2108') as Account).role = 'wht_pay';
    return '2108';
  });
});

const line = (price: number, more: Partial<BillLine> = {}): BillLine => ({
  desc: 'Rent',
  qty: 1,
  price,
  tax: 'S',
  acc: '5202',
  ...more,
});
const draft = (lines: BillLine[], more: Partial<BillInput> = {}): Bill =>
  saveBill({ ct: 'sup', date: '2026-07-01', lines, ...more });
const approved = (...args: Parameters<typeof draft>): Bill => approveBill(draft(...args).id);
/**
 * Takes the net of the whole line and divides it by the quantity, so a net of 100 for 3 units has
 * a price that doesn't end. The account is left empty because asset lines are posted to an account
 * that comes from their category or from the asset.
 */
const machines = (net: number, qty: number, more: Partial<BillLine> = {}): BillLine =>
  line(net / qty, { desc: 'Drill', qty, acc: '', asset: true, assetCat: 'EQP', ...more });
const pay = (bill: Bill, amt: number) =>
  postVoucher({ kind: 'pay', ct: 'sup', date: '2026-07-02', method: '1102', amount: amt, alloc: [{ doc: bill.id, amt }] });

// The first case nets 1,150: 600 and 400 merge into one line, as account and project are the same,
// and a project on a line goes before that of the bill. Tax is 172.50, so 1,322.50 is owed.
// Imported services book the tax on both sides and owe the supplier 1,000 without it. Withholding
// 5 percent of the net, 50 and not 57.50, leaves 1,150 - 50 = 1,100.
test.each<[string, BillLine[], Partial<BillInput>, string[]]>([
  [
    'standard rated, by account, project and cost centre',
    [line(600), line(400), line(100, { proj: 'P1' }), line(50, { cc: 'C1' })],
    { proj: 'P2' },
    [
      'Dr Rent 1,000.00 · P2',
      'Dr Rent 100.00 · P1',
      'Dr Rent 50.00 · P2 · C1',
      'Dr VAT input 172.50',
      'Cr Accounts payable 1,322.50 · sup · P2',
    ],
  ],
  [
    'imported services',
    [line(1000, { tax: 'RC' })],
    {},
    ['Dr Rent 1,000.00', 'Dr VAT input 150.00', 'Cr VAT output 150.00', 'Cr Accounts payable 1,000.00 · sup'],
  ],
  [
    'imported goods',
    [line(1000, { tax: 'IM' })],
    {},
    ['Dr Rent 1,000.00', 'Dr VAT input 150.00', 'Cr Accounts payable 1,150.00 · sup'],
  ],
  [
    'with tax withheld on the net',
    [line(1000)],
    { whtRate: 5 },
    ['Dr Rent 1,000.00', 'Dr VAT input 150.00', 'Cr Accrued expenses 50.00', 'Cr Accounts payable 1,100.00 · sup'],
  ],
])('a bill posts: %s', (_, lines, more, ledger) => {
  const bill = approved(lines, { supRef: 'X-9', ...more });
  expect(ledgerOf(bill.je)).toEqual(ledger);
  expect(entry(bill.je)).toMatchObject({
    memo: 'Supplier bill BIL-00001 (X-9) · Supplier',
    ref: 'BIL-00001',
    src: { t: 'bill', id: bill.id },
  });
});

test('what is owed on a bill, and how it shows', () => {
  const bill = approved([line(1000)], { whtRate: 5, due: '2026-07-15' });
  // Read again after every step, as the state depends on the balance, the due date and the day
  // asked about. The 50 withheld already makes the bill partial before a payment: 1,100 of 1,150
  // is owed. Moving the due date past 16 July ends the overdue state, and a balance of zero makes
  // it paid on both days.
  const shown = () => [billBalance(bill), billState(bill), billState(bill, '2026-07-16')];
  expect(shown()).toEqual([1100, 'partial', 'overdue']);
  pay(bill, 100);
  moveDue(bill.id, '2026-08-15');
  expect(shown()).toEqual([1000, 'partial', 'partial']);
  pay(bill, 1000);
  expect(shown()).toEqual([0, 'paid', 'paid']);
  expect(billState(approved([line(1)], { due: '2026-08-01' }))).toBe('open');
});

describe('asset lines', () => {
  test('register an asset a unit, each on an account of its own or all on that of their category', () => {
    // With perAsset off, three vehicles are still registered one by one, but their cost is posted
    // as a single line on the account of the category.
    Object.assign(assetCat('VEH') ?? {}, { perAsset: false });
    const bill = approved([machines(100, 3, { life: 12, proj: 'P1' }), machines(100, 3, { assetCat: 'VEH' })]);
    expect(ledgerOf(bill.je)).toEqual([
      'Dr Drill · FA-00001 33.33 · P1',
      'Dr Drill · FA-00002 33.33 · P1',
      'Dr Drill · FA-00003 33.34 · P1',
      'Dr Vehicles 100.00',
      'Dr VAT input 30.00',
      'Cr Accounts payable 230.00 · sup',
    ]);
    // The last unit takes the cent that rounding leaves: 33.33 + 33.33 + 33.34 = 100. Codes run on
    // from one line of the bill to the next. A life on the line goes before the one of the
    // category, which is 48 here.
    expect(S.assets.map((asset) => [asset.code, asset.cost, asset.life, asset.supplier, asset.src?.id === bill.id])).toEqual([
      ['FA-00001', 33.33, 12, 'sup', true],
      ['FA-00002', 33.33, 12, 'sup', true],
      ['FA-00003', 33.34, 12, 'sup', true],
      ['FA-00004', 33.33, 48, 'sup', true],
      ['FA-00005', 33.33, 48, 'sup', true],
      ['FA-00006', 33.34, 48, 'sup', true],
    ]);
  });

  // Assets are whole units, so a fraction can't be registered as such: 2.5 makes 3, and 0.4 makes
  // 1 rather than none. The net stays 100 in both cases.
  test.each([
    [2.5, 3],
    [0.4, 1],
  ])('a quantity of %d buys %d', (qty, count) => {
    approved([machines(100, qty)]);
    expect(S.assets).toHaveLength(count);
  });

  test('a bill is cancelled after its assets have moved to accounts of their own', () => {
    Object.assign(assetCat('EQP') ?? {}, { perAsset: false });
    const bill = approved([machines(100, 1)]);
    faConvertCat('EQP', '2026-07-02');
    voidBill(bill.id);
    // The bill was debited to the shared account, and the conversion then moved the cost to an
    // account of the asset. The cancellation has to credit the account that holds the cost now.
    // Mirroring the original entry would leave 100 on the new account and -100 on the old one.
    const moved = S.entries.at(-1)?.lines.find(({ acc }) => acc === S.assets[0]?.assetAcc);
    expect(moved).toEqual({ acc: S.assets[0]?.assetAcc, dr: 0, cr: 100, proj: '', cc: '', ct: '', note: '' });
  });

  test('a refused approval leaves neither assets nor their accounts nor a used number', () => {
    const bill = draft([machines(100, 2)]);
    const payable = acc('2101') ?? {};
    // An inactive payable account makes the posting fail at a point where assets and numbers may
    // already have been made. That the second try gets BIL-00001 and FA-00001 shows that the first
    // one used up neither.
    Object.assign(payable, { active: false });
    expect(refusal(() => approveBill(bill.id))).toBe('Account is inactive: 2101 · Accounts payable');
    Object.assign(payable, { active: true });
    expect([approveBill(bill.id).no, S.assets[0]?.code]).toEqual(['BIL-00001', 'FA-00001']);
  });
});

test('a cancelled bill is reversed, its assets leave the register and its receipt can be billed again', () => {
  const receipt = postStockDoc({
    kind: 'grn',
    date: '2026-07-01',
    wh: 'WH-01',
    ct: 'sup',
    lines: [{ item: 'PIPE', qty: 1, cost: 1 }],
  });
  // A draft may name a receipt of another party, or one that is already billed. Both are checked
  // at approval, so several drafts can wait for the same receipt and the first one approved takes
  // it.
  const theirs = draft([line(1)], { grn: receipt.id, ct: 'cust' });
  expect(refusal(() => approveBill(theirs.id))).toBe('GRN-00001 belongs to another party');
  const bill = approved([machines(100, 1)], { grn: receipt.id });
  const other = draft([line(1)], { grn: receipt.id });
  expect(refusal(() => approveBill(other.id))).toBe('Goods receipt GRN-00001 is already billed or cancelled');
  const payment = pay(bill, 10);
  // Payments and depreciation each block the cancellation, and have to be undone first: the
  // voucher is cancelled, then the last depreciation run.
  expect(refusal(() => voidBill(bill.id))).toBe('Cannot cancel a bill with payments. Cancel the payment voucher first');
  cancelVoucher(payment.id);
  runDepreciation('2026-07');
  expect(refusal(() => voidBill(bill.id))).toBe('Assets from this bill have depreciation or were disposed');
  cancelLastDep();
  // The bill is dated 1 July, inside the locked period. Its reversal therefore falls on 16 July,
  // the first day after the lock.
  S.settings.lockDate = '2026-07-15';
  voidBill(bill.id);
  const reversal = entry(entry(bill.je)?.reversedBy);
  expect([reversal?.date, reversal?.memo, S.assets.map(({ status }) => status), stockDoc(receipt.id)?.billed]).toEqual([
    '2026-07-16',
    'Cancel supplier bill BIL-00001',
    ['cancelled'],
    undefined,
  ]);
  expect([bill.no, billState(bill), billBalance(bill)]).toEqual(['BIL-00001', 'void', 0]);
  // The other draft is dated 1 July too, so the lock has to go before it can be approved. It gets
  // BIL-00002, as a cancelled bill keeps its number.
  S.settings.lockDate = '';
  expect(approveBill(other.id).no).toBe('BIL-00002');
});

test('refusals leave the books as they were', () => {
  const bill = approved([line(1)]);
  const free = draft([line(0)]);
  const unreceived = draft([line(1)], { grn: 'x' });
  const waiting = draft([line(1)]);
  waiting.pending = 'request';
  // The calls are wrapped in functions, so nothing runs until its refusal is caught. They share
  // the four bills above, which works because a refused call leaves their states as they are.
  const cases: [string, () => unknown][] = [
    ['Choose a supplier', () => draft([line(1)], { ct: 'x' })],
    ['Invalid date', () => draft([line(1)], { date: '' })],
    ['Choose an asset category', () => draft([machines(1, 1, { assetCat: 'x' })])],
    ['Choose a valid account on line 2', () => draft([machines(1, 1), line(1, { acc: '' })])],
    ['The lines of an invoice cannot post to a cash or bank account', () => draft([line(1, { acc: '1102' })])],
    [
      '2101 · Accounts payable is kept by customer or supplier: an invoice line cannot post to it',
      () => draft([line(1, { acc: '2101' })]),
    ],
    ['The document is awaiting approval. Withdraw the request first', () => draft([line(1)], { id: waiting.id })],
    ['An approved bill cannot be edited', () => draft([line(1)], { id: bill.id })],
    ['An approved bill cannot be edited', () => draft([line(1)], { id: 'x' })],
    ['Bill is not a draft', () => approveBill(bill.id)],
    ['Bill total must be greater than zero', () => approveBill(free.id)],
    ['Goods receipt x is already billed or cancelled', () => approveBill(unreceived.id)],
    ['The document is awaiting approval', () => deleteBill(waiting.id)],
    ['Only drafts can be deleted', () => deleteBill(bill.id)],
    ['Bill is not approved', () => voidBill(free.id)],
    ['Bill is not approved', () => moveDue(free.id, '2026-08-01')],
    ['Enter the due date', () => moveDue(bill.id, '')],
    ['Due date is before the invoice date', () => moveDue(bill.id, '2026-06-30')],
  ];
  expect(cases.map(([, run]) => refusal(run))).toEqual(cases.map(([text]) => text));
});

test('negative lines are refused with a way that leaves goods, tax and the account of the supplier right', () => {
  const goods = { item: 'PIPE', desc: 'Pipe', acc: '2107', qty: 100 };
  const receipt = { date: '2026-07-01', wh: 'WH-01', ct: 'sup', lines: [{ item: 'PIPE', qty: 100, cost: 10 }] };
  approved([line(10, goods)], { grn: postStockDoc({ kind: 'grn', ...receipt }).id });
  const reason = refusal(() => draft([line(10, { ...goods, qty: -20 })]));
  expect([reason, refusal(() => draft([line(-200)]))]).toEqual([reason, reason]);
  // The account codes are taken from the message itself and used in the steps below, so the test
  // follows the advice a user would read. Changing the accounts or their order in that text breaks
  // it.
  const named = [...reason.matchAll(/\d{4}/g)].map(([code]) => code);
  expect(named).toEqual(['5106', '2101', '1104']);

  const [offset = '', payable = '', vat = ''] = named;
  postStockDoc({ ...receipt, kind: 'adj', adjAcc: offset, lines: [{ item: 'PIPE', qty: -20 }] });
  postEntry({
    date: '2026-07-03',
    lines: [
      { acc: payable, ct: 'sup', dr: 230, cr: 0 },
      { acc: offset, dr: 0, cr: 200 },
      { acc: vat, dr: 0, cr: 30 },
    ],
  });
  const balances = balMap();
  // Returning 20 of 100 pipes at 10 takes 200 off the stock, leaving 800. The adjustment debits
  // the offset account with 200 and the entry credits it again, so it ends at 0. The supplier is
  // owed 1,150 - 230 = 920, and input tax falls from 150 to 120, which the VAT return must show as
  // well.
  expect(['1108', payable, offset, vat].map((code) => signed(code, balances.get(code)))).toEqual([800, 920, 0, 120]);
  expect([stockMap().get('PIPE')?.value, vatReturn('2026-07-01', '2026-07-31').inTotal]).toEqual([800, 120]);
});

test('a new tax rate leaves an approved bill alone', () => {
  const bill = approved([line(1000)], { fc: { cur: 'USD', rate: 3.75, lines: [{ tax: 'RC' }] } });
  const waiting = draft([line(1000)]);
  Object.assign(S.settings.taxes.find((tax) => tax.code === 'S') ?? {}, { rate: 5 });
  // Approval fixes the tax: the approved bill still owes 1,150, and its foreign line keeps its
  // rate of 15. The draft was saved before the change but approved after it, so it takes 5 percent
  // and owes 1,050.
  expect([billBalance(bill), bill.fc?.lines[0]?.rate, billBalance(approveBill(waiting.id))]).toEqual([1150, 15, 1050]);
});
