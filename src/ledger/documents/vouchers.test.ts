/*
 * Runs vouchers through the real posting, editing and cancelling functions and compares the
 * journal lines, document balances and refusal texts that result. The helpers issue an invoice or
 * approve a bill first, because a voucher can only be allocated to a document with an open
 * balance. The tests share the books in `S`: `beforeEach` opens a company before each test, and
 * the expected numbers such as PV-00001 count on that fresh start. Settings such as the lock date
 * are changed midway through a test, after the postings that they would otherwise affect.
 */
import { beforeEach, describe, expect, test } from 'vitest';
import { S } from '../../kernel/state.ts';
import { acc, entry } from '../lookups.ts';
import type { Bill, DocCurrency, Sale, Voucher } from '../records.ts';
import { ledgerOf, openCompany, refusal, TODAY } from '../testing/testing.ts';
import { approveBill, billBalance, saveBill } from './bills.ts';
import { issueSale, saleBalance, saleState, saveSale } from './sales.ts';
import { cancelVoucher, editVoucher, openDocsFor, postVoucher, type VoucherInput, voucherEditBlock } from './vouchers.ts';

beforeEach(() => {
  openCompany((d) => {
    // The expected ledger lines name this account by its `en` text, so renaming it breaks the rows
    // with an exchange difference.
    d.accounts.push({
      code: '5212',
      parent: '52',
      type: 'expense',
      ar: 'فروق العملة',
      en: 'Exchange differences',
      postable: true,
      active: true,
      role: 'fx',
    });
  });
});

/**
 * Saves and then issues, since the tests need an issued document. With one unit and tax `Z` the
 * balance starts at `price`, which the expected amounts below rely on.
 */
const invoice = (price: number, date = '2026-07-01', fc?: DocCurrency): Sale =>
  issueSale(saveSale({ ct: 'cust', date, fc, lines: [{ desc: 'x', qty: 1, price, tax: 'Z', acc: '4101' }] }).id);
const bill = (price: number, fc?: DocCurrency): Bill =>
  approveBill(saveBill({ ct: 'sup', date: '2026-07-01', fc, lines: [{ desc: 'x', qty: 1, price, tax: 'Z', acc: '5202' }] }).id);
const DOLLARS: DocCurrency = { cur: 'USD', rate: 3.75, lines: [] };
/**
 * The amount of 0 is refused unless a case replaces it or gives `lines` without a party; then the
 * amount is the sum of the lines.
 */
const voucher = (more: Partial<VoucherInput>): Voucher =>
  postVoucher({ kind: 'pay', date: '2026-07-02', method: '1102', amount: 0, ...more });
/**
 * `more` comes last, so a case can also replace the customer, the date or the cash account.
 */
const receipt = (amount: number, more: Partial<VoucherInput> = {}): Voucher =>
  voucher({ kind: 'rcpt', ct: 'cust', amount, ...more });

// Each row holds a title, the input and the journal lines in their order. The party is booked with
// the amount plus `fxAdj`: 370 + 5 and 380 - 5 both settle 375. The same sign means opposite
// things by kind: -5 is a gain on a receipt but a loss on a payment. In the last row 1.005 is
// rounded to 1.01 three times, giving 3.03; rounding only the total of 3.015 could not match the
// three lines.
test.each<[string, Partial<VoucherInput>, string[]]>([
  [
    'a receipt with a bank fee',
    { kind: 'rcpt', ct: 'cust', amount: 1000, fee: 25, proj: 'P1' },
    [
      'Dr Bank - current account 1,000.00',
      'Cr Accounts receivable 1,000.00 · cust · P1',
      'Dr Bank charges 25.00',
      'Cr Bank - current account 25.00',
    ],
  ],
  [
    'a payment with a bank fee',
    { ct: 'sup', amount: 1000, fee: 25 },
    [
      'Cr Bank - current account 1,000.00',
      'Dr Accounts payable 1,000.00 · sup',
      'Dr Bank charges 25.00',
      'Cr Bank - current account 25.00',
    ],
  ],
  [
    'a receipt that lost by the exchange rate',
    { kind: 'rcpt', ct: 'cust', amount: 370, fxAdj: 5 },
    ['Dr Bank - current account 370.00', 'Cr Accounts receivable 375.00 · cust', 'Dr Exchange differences 5.00'],
  ],
  [
    'a receipt that gained',
    { kind: 'rcpt', ct: 'cust', amount: 380, fxAdj: -5 },
    ['Dr Bank - current account 380.00', 'Cr Accounts receivable 375.00 · cust', 'Cr Exchange differences 5.00'],
  ],
  [
    'a payment that lost',
    { ct: 'sup', amount: 380, fxAdj: -5 },
    ['Cr Bank - current account 380.00', 'Dr Accounts payable 375.00 · sup', 'Dr Exchange differences 5.00'],
  ],
  [
    'a payment of one expense',
    { counterAcc: '5202', amount: 500, proj: 'P1' },
    ['Cr Bank - current account 500.00', 'Dr Rent 500.00 · P1'],
  ],
  [
    'a payment of several, each amount rounded',
    {
      lines: [
        { acc: '5202', amt: 1.005 },
        { acc: '5203', amt: 1.005 },
        { acc: '5203', amt: 1.005, proj: 'P1' },
      ],
    },
    ['Cr Bank - current account 3.03', 'Dr Rent 1.01', 'Dr Utilities & telecom 1.01', 'Dr Utilities & telecom 1.01 · P1'],
  ],
])('%s', (_, input, ledger) => {
  // Only documents in a foreign currency leave a difference.
  const settled = input.fxAdj && (input.kind === 'rcpt' ? invoice(375, '2026-07-01', DOLLARS) : bill(375, DOLLARS));
  // Without a difference `settled` is undefined and the spread adds no allocation. With one, 375
  // is exactly the amount plus `fxAdj`, the most that `checkAlloc` lets through.
  expect(ledgerOf(voucher({ ...input, ...(settled && { alloc: [{ doc: settled.id, amt: 375 }] }) }).je)).toEqual(ledger);
});

test('memos of several lines stand in the journal, that of a single one does not', () => {
  const rent = { acc: '5202', amt: 5, memo: 'm'.repeat(300) };
  const one = voucher({ lines: [rent], payee: 'Landlord' });
  const two = voucher({ lines: [rent, { acc: '5203', amt: 3 }] });
  // The first note belongs to the cash line. `counterLine` cuts the memo of 300 characters to 200.
  expect([one, two].map((each) => entry(each.je)?.lines.map((line) => line.note.length))).toEqual([
    [0, 0],
    [0, 200, 0],
  ]);
  // The amount of 5 comes from the line, as the input says 0, and `counterAcc` is taken from the
  // first line. The entry's memo names the payee, or without party, payee and memo the first
  // line's account.
  expect([one.amount, one.counterAcc, entry(one.je)?.memo, entry(two.je)?.memo]).toEqual([
    5,
    '5202',
    'Payment PV-00001 · Landlord',
    'Payment PV-00002 · 5202 · Rent',
  ]);
});

test('a receipt settles invoices, oldest first, until it is cancelled', () => {
  // The later invoice is created first, so the expected order can only come from sorting by date.
  const [late, early] = [invoice(400, '2026-07-02'), invoice(600)];
  const owed = bill(999.996);
  // Receipts look only among sales, so a supplier has nothing open for them.
  expect([openDocsFor('cust', 'rcpt'), openDocsFor('sup', 'pay'), openDocsFor('sup', 'rcpt')]).toEqual([
    [early, late],
    [owed],
    [],
  ]);
  // The part of 0 for the unknown document `x` is dropped before `checkAlloc`, which would refuse
  // it. The parts come to 900 of 1000; a voucher need not be allocated in full.
  const received = receipt(1000, {
    alloc: [
      { doc: early.id, amt: 600 },
      { doc: late.id, amt: 300 },
      { doc: 'x', amt: 0 },
    ],
  });
  voucher({ ct: 'sup', amount: 1000, alloc: [{ doc: owed.id, amt: 1000 }] });
  expect([saleBalance(early), saleBalance(late), billBalance(owed), openDocsFor('cust', 'rcpt')]).toEqual([0, 100, 0, [late]]);
  // Set only after the vouchers are posted, as their dates fall within the locked period.
  S.settings.lockDate = '2026-07-31';
  cancelVoucher(received.id);
  // The receipt's own date is locked, so the reversal falls on the first day after the lock.
  // `paymentsOf` counts posted vouchers only, so both invoices are open in full again.
  expect([entry(entry(received.je)?.reversedBy)?.date, saleBalance(early), saleBalance(late)]).toEqual(['2026-08-01', 600, 400]);
  expect(refusal(() => cancelVoucher(received.id))).toBe('Voucher is not posted');
});

test('in a currency of three decimals, an invoice is open until the last thousandth is paid', () => {
  // Must precede the invoice, or its price of 1.005 would be rounded to two decimals.
  S.settings.currency = 'KWD';
  const open = invoice(1.005);
  // Returns a function so that `refusal` can run it. The receipt of 2 exceeds every part, so only
  // the invoice's balance can be the limit.
  const pay = (amt: number) => () => receipt(2, { alloc: [{ doc: open.id, amt }] });
  expect(refusal(pay(1.006))).toBe('Allocation to INV-00001 exceeds its balance (1.005)');
  pay(1.001)();
  // 1.005 - 1.001 leaves 0.004, which is more than half of a thousandth and so still owed.
  // `openState` looks at the due date before it considers a partial payment, hence not `partial`.
  expect([saleBalance(open), saleState(open)]).toEqual([0.004, 'overdue']);
  pay(0.004)();
  expect(saleState(open)).toBe('paid');
});

test('refusals leave the books as they were', () => {
  const [open, owed] = [invoice(100), bill(100)];
  // The credit note of 10 lowers the invoice's balance from 100 to 90, the figure in the cases
  // below, and has no balance of its own left to allocate.
  const note = issueSale(
    saveSale({
      ct: 'cust',
      date: '2026-07-01',
      kind: 'cn',
      orig: open.id,
      lines: open.lines.map((line) => ({ ...line, price: 10 })),
    }).id,
  );
  // A foreign document is needed to get past the check on exchange differences. The limit is then
  // 50 + 5 = 55, which 55.01 exceeds.
  const abroad = invoice(100, '2026-07-01', DOLLARS);
  const part = (doc: string, amt: number) => ({ doc, amt });
  // The amounts fall from 1 to 0, so with two codes the second line is the one refused.
  const lines = (...codes: string[]) => codes.map((acc, i) => ({ acc, amt: 1 - i }));
  const cases: [string, () => unknown][] = [
    ['Invalid date', () => receipt(1, { date: '' })],
    ['Amount must be greater than zero', () => receipt(0.004)],
    ['A bank fee cannot be negative', () => voucher({ counterAcc: '5202', amount: 1, fee: -5 })],
    ['Choose a cash or bank account', () => receipt(1, { method: '5202' })],
    ['Party not found', () => receipt(1, { ct: 'x' })],
    ['A receipt must be from a customer', () => receipt(1, { ct: 'sup' })],
    ['A supplier payment must be to a supplier', () => voucher({ ct: 'cust', amount: 1 })],
    ['Choose the account on line 1', () => voucher({ amount: 1 })],
    [
      'Choose the account on line 2',
      () =>
        voucher({
          lines: [
            { acc: '5202', amt: 1 },
            { acc: '52', amt: 1 },
          ],
        }),
    ],
    [
      'Refunds to customers and from suppliers are journal entries: choose the party on the line of 1103 · Accounts receivable',
      () => voucher({ counterAcc: '1103', amount: 1 }),
    ],
    [
      '2101 · Accounts payable is kept by customer or supplier: choose the party',
      () => voucher({ counterAcc: '2101', amount: 1 }),
    ],
    ['Counter account cannot be the same cash account', () => voucher({ counterAcc: '1102', amount: 1 })],
    ['Line 2 amount must be greater than zero', () => voucher({ lines: lines('5202', '5203') })],
    ['An FX difference needs a party and the FX account', () => voucher({ counterAcc: '5202', amount: 1, fxAdj: 1 })],
    ['Allocated amounts exceed the voucher amount', () => receipt(50, { fxAdj: 5, alloc: [part(abroad.id, 55.01)] })],
    ['An exchange difference only comes from settling a document in a foreign currency', () => receipt(50, { fxAdj: 5 })],
    ['Document does not belong to this party', () => receipt(100, { alloc: [part(owed.id, 1)] })],
    ['Allocation to INV-00001 exceeds its balance (90.00)', () => receipt(100, { alloc: [part(open.id, 90.01)] })],
    // Together they pay more than is open.
    [
      'Allocation to INV-00001 exceeds its balance (90.00)',
      () => receipt(100, { alloc: [part(open.id, 50), part(open.id, 50)] }),
    ],
    ['Allocation to CN-00001 exceeds its balance (0.00)', () => receipt(100, { alloc: [part(note.id, 1)] })],
    // Only the posting itself asks for this: the number that was taken goes back.
    ['Account is inactive: 5203 · Utilities & telecom', () => voucher({ counterAcc: '5203', amount: 1 })],
  ];
  // The cases are functions that run only below, so all of them see the inactive account.
  // `counterLines` checks `postable` and not `active`, which is why the case with a zero second
  // line still fails on its amount.
  Object.assign(acc('5203') ?? {}, { active: false });
  expect(cases.map(([, run]) => refusal(run))).toEqual(cases.map(([text]) => text));
});

test('what is dated in the future is taken back on its own date', () => {
  const late = receipt(10, { date: '2026-12-01' });
  const early = receipt(10, { date: '2026-07-01' });
  for (const { id } of [late, early]) cancelVoucher(id);
  // A reversal is dated today unless the voucher's date is still to come; then it takes that date
  // and does not precede its entry.
  expect([late, early].map(({ je }) => entry(entry(je)?.reversedBy)?.date)).toEqual(['2026-12-01', TODAY]);
});

describe('editing a posted voucher', () => {
  test('reverses the old entry and posts the corrected one under the same number', () => {
    const [first, second] = [bill(500), bill(450)];
    // The fee and the memo are missing from the correction and must disappear. `vatFor` is not in
    // `REPLACED` and must stay.
    const paid = voucher({
      ct: 'sup',
      amount: 500,
      alloc: [{ doc: first.id, amt: 500 }],
      fee: 3,
      memo: 'old',
      vatFor: 'settlement',
    });
    // Taken out before the edit, which writes the corrected values onto the record.
    const { id, je, created } = paid;
    // The kind given here is ignored: `editVoucher` puts the posted kind last. As a receipt, this
    // would be refused for a supplier.
    const edited = editVoucher(id, {
      kind: 'rcpt',
      date: '2026-07-10',
      method: '1101',
      ct: 'sup',
      amount: 450,
      alloc: [{ doc: second.id, amt: 450 }],
    });
    expect([entry(entry(je)?.reversedBy)?.date, entry(entry(je)?.reversedBy)?.memo]).toEqual([
      '2026-07-02',
      'Edit of voucher PV-00001',
    ]);
    expect(ledgerOf(edited.je)).toEqual(['Cr Cash on hand 450.00', 'Dr Accounts payable 450.00 · sup']);
    expect(entry(edited.je)).toMatchObject({
      date: '2026-07-10',
      ref: 'PV-00001',
      memo: 'Payment PV-00001 · Supplier',
      src: { t: 'voucher', id },
    });
    // One record remains, because an edit replaces the voucher and appends none. The old values
    // survive only in `history`, where `je` still leads to the reversed entry.
    expect(S.vouchers).toEqual([
      {
        id,
        no: 'PV-00001',
        created,
        kind: 'pay',
        status: 'posted',
        date: '2026-07-10',
        method: '1101',
        ct: 'sup',
        amount: 450,
        alloc: [{ doc: second.id, amt: 450 }],
        vatFor: 'settlement',
        je: edited.je,
        edited: edited.edited,
        editedBy: '',
        history: [
          {
            at: edited.edited,
            by: '',
            date: '2026-07-02',
            amount: 500,
            ct: 'sup',
            counterAcc: '',
            method: '1102',
            memo: 'old',
            je,
          },
        ],
      },
    ]);
    expect([billBalance(first), billBalance(second)]).toEqual([500, 0]);
    // `postVoucher` returns before its own audit record when it replaces a voucher, so the edit is
    // logged once.
    expect(S.audit.filter((record) => record.what === 'payment').map((one) => `${one.act} ${one.ref}`)).toEqual([
      'post PV-00001',
      'edit PV-00001',
    ]);
    // The edit reused its number and took none from the sequence.
    expect(voucher({ counterAcc: '5202', amount: 1 }).no).toBe('PV-00002');
  });

  test('may allocate again what it had settled, and leaves no trace when refused', () => {
    const open = invoice(100);
    const received = receipt(100, { alloc: [{ doc: open.id, amt: 100 }] });
    // Lists that the subscriber's companies share: a copy in their place would part them.
    Object.assign(S, { users: [], roles: [], approvalRules: [] });
    // References, not copies: the checks below compare identity, to show that a refusal puts back
    // the same objects.
    const [books, parts] = [S, Object.values(S)];
    const change = (amt: number) => () => editVoucher(received.id, { ...received, amount: 200, alloc: [{ doc: open.id, amt }] });
    // While being edited the voucher has the status `editing`, which `paymentsOf` leaves out. The
    // invoice therefore shows 100.00 open, although this receipt had paid it.
    expect(refusal(change(101))).toBe('Allocation to INV-00001 exceeds its balance (100.00)');
    const kept = Object.values(S).every((part, i) => part === parts[i]);
    expect([S === books, kept, S.vouchers[0] === received, saleBalance(open)]).toEqual([true, true, true, 0]);
    // The edit runs first, as array elements are evaluated in order; the balance is then 100 - 90
    // = 10.
    expect([change(90)().amount, saleBalance(open)]).toEqual([200, 10]);
  });

  test('is not for every voucher', () => {
    const posted = receipt(1);
    // Each variant changes one field of an editable voucher, and the empty one stands for the
    // voucher itself. The date equal to the lock date shows that the lock includes its last day.
    const blocks = [
      {},
      { status: 'cancelled' },
      { date: '2026-06-30' },
      { bankLine: 'x' },
      { pos: 'cash' },
      { payFor: 'x' },
      { fc: {} },
    ];
    S.settings.lockDate = '2026-06-30';
    expect(blocks.map((more) => voucherEditBlock({ ...posted, ...more } as Voucher))).toEqual([
      '',
      'Only a posted voucher can be edited',
      'The voucher is in a locked period. Cancel it and enter it again',
      'The voucher is matched to a bank statement line. Cancel it and match the line again',
      'A point-of-sale voucher cannot be edited',
      'An online payment voucher cannot be edited',
      'A foreign-currency voucher: cancel it and create a new one',
    ]);
    // An unknown id gets the same text as a voucher that isn't posted. In the second case the
    // voucher itself may be edited, but its new date is locked.
    expect([
      refusal(() => editVoucher('x', posted)),
      refusal(() => editVoucher(posted.id, { ...posted, date: '2026-06-30' })),
    ]).toEqual(['Only a posted voucher can be edited', 'The period is locked through 2026-06-30. Cannot post on 2026-06-30']);
  });
});
