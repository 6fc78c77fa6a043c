/*
 * Checks how money is sorted into operating, investing and financing lines, on a company opened
 * anew before each test. Each case of the table posts through the ledger's own functions, then
 * compares the non-zero lines of `cashFlow` with expected strings, and their totals by section
 * with `cashWithin`. Two further tests cover the printed report with its reconciliation and the
 * cash that opening balances bring in.
 */
import { beforeEach, expect, test } from 'vitest';
import { S } from '../../kernel/state.ts';
import { addAsset, deleteAsset } from '../../ledger/assets/assets.ts';
import { runDepreciation } from '../../ledger/assets/depreciation.ts';
import { disposeAsset } from '../../ledger/assets/disposal.ts';
import { approveBill, saveBill } from '../../ledger/documents/bills.ts';
import { setAgainst } from '../../ledger/documents/offsets.ts';
import { cancelVoucher, editVoucher, postVoucher, type VoucherInput } from '../../ledger/documents/vouchers.ts';
import { sum } from '../../ledger/money.ts';
import { OPENING } from '../../ledger/posting/imported-balances.ts';
import { postEntry, reverseEntry } from '../../ledger/posting/posting.ts';
import type { AccountType, JournalEntry } from '../../ledger/records.ts';
import { openCompany, post } from '../../ledger/testing/testing.ts';
import { shown } from '../testing.ts';
import { cashDays, cashWithin } from './cash-days.ts';
import { cashFlow, install } from './cash-flow.ts';

// Registers the report under 'cf', the key by which the reconciliation test asks `shown` for it.
install();
beforeEach(() => {
  openCompany();
});

const DATE = '2026-07-01';

/** Posts cash received against the account; paid when negative. */
const cash = (acc: string, amount: number, date = DATE): unknown => post(date, '1102', acc, amount);

/**
 * Adds an account straight to the chart, under 42 for revenue and under 52 for any other type. Its
 * English name is the label that the expected lines show.
 */
const open = (code: string, type: AccountType, en: string): unknown =>
  S.accounts.push({
    code,
    parent: type === 'revenue' ? '42' : '52',
    type,
    ar: en,
    en,
    postable: true,
    active: true,
    role: null,
  });

/** Posts one entry: debits are positive, credits negative. */
const entry = (...lines: [acc: string, amount: number][]): JournalEntry =>
  postEntry({ date: DATE, lines: lines.map(([acc, amount]) => ({ acc, dr: Math.max(amount, 0), cr: Math.max(-amount, 0) })) });

/** A bill of 1,150.00, half of it for a machine, and a payment for part of it. */
function payForMachine(amt: number) {
  // Each line costs 500 before tax and 575 with it, so any payment for the bill splits evenly: 460
  // gives 230 for the machine and 230 for the repair.
  const line = { qty: 1, price: 500, tax: 'S' };
  const bill = approveBill(
    saveBill({
      ct: 'sup',
      date: DATE,
      lines: [
        { ...line, desc: 'Drill', acc: '', asset: true, assetCat: 'EQP' },
        { ...line, desc: 'Repair', acc: '5210' },
      ],
    }).id,
  );
  // Returned along with the voucher, so that a case can post or edit the same payment with another
  // amount.
  const payment: VoucherInput = {
    kind: 'pay',
    ct: 'sup',
    date: DATE,
    method: '1102',
    amount: amt,
    alloc: [{ doc: bill.id, amt }],
  };
  return { payment, voucher: postVoucher(payment) };
}

/**
 * With 'opening' no cash leaves for the purchase, so a later sale stands alone in the statement.
 * With 'cash' the cost of 4,800 and the VAT of 720 are two separate lines.
 */
const van = (funding: 'cash' | 'opening') =>
  addAsset({
    ar: '',
    en: 'Van',
    cat: 'VEH',
    date: '2026-06-01',
    cost: 4800,
    life: 48,
    funding,
    method: '1102',
    withVat: true,
  });

test.each<[string, () => unknown, string[]]>([
  [
    'a payment for a machine and a repair is parted',
    () => payForMachine(460),
    ['op Accounts payable -230', 'inv Purchase of fixed assets -230'],
  ],
  [
    'so is one in advance',
    () => {
      // The small payment is allocated at once and supplies the id of the bill. With the 459.98
      // below it makes 460, so the expected lines equal those of the case before.
      const { payment } = payForMachine(0.02);
      const doc = payment.alloc?.[0]?.doc ?? '';
      postVoucher({ ...payment, amount: 459.98, alloc: [] });
      // The second payment was posted without an allocation; this call is what sets it against the
      // bill.
      setAgainst('sup', [{ doc, amt: 459.98 }]);
    },
    ['op Accounts payable -230', 'inv Purchase of fixed assets -230'],
  ],
  ['cancelled, it is nothing', () => cancelVoucher(payForMachine(460).voucher.id), []],
  [
    'corrected, the correction counts',
    () => {
      const { payment, voucher } = payForMachine(460);
      // Pays the whole bill of 1,150, hence 575 for each half. Nothing of the first 460 may remain
      // in the lines.
      editVoucher(voucher.id, { ...payment, amount: 1150, alloc: payment.alloc?.map((part) => ({ ...part, amt: 1150 })) });
    },
    ['op Accounts payable -575', 'inv Purchase of fixed assets -575'],
  ],
  [
    'an asset that is sold brings its proceeds, whatever the gain',
    () => {
      // The opening-funded van keeps the purchase out of the flow, so only the sale is left: 1,000
      // plus 150 VAT received.
      const { id } = van('opening');
      runDepreciation('2026-06');
      disposeAsset(id, { date: DATE, proceeds: 1000, method: '1101', withVat: true });
    },
    ['inv Proceeds from asset disposals 1150'],
  ],
  ['an asset bought for cash', () => van('cash'), ['inv Van · FA-00001 -4800', 'inv VAT input -720']],
  ['an asset bought for cash and taken back is nothing', () => deleteAsset(van('cash').id), []],
  [
    'depreciation in the entry of a payment moves no money',
    () => entry(['5202', 400], ['5205', 300], ['1291', -100], ['1292', -200], ['1102', -400]),
    ['op Rent -400'],
  ],
  [
    'a leased asset with direct costs: only these are paid',
    () => entry(['1201', 11_868.8], ['2201', -11_628.8], ['1102', -240]),
    ['inv Equipment -240'],
  ],
  [
    'an instalment with interest and depreciation',
    () => entry(['5205', 989.07], ['1291', -989.07], ['5207', 56.6], ['2201', -56.6], ['2201', 1000], ['1102', -1000]),
    ['op Bank charges -56.6', 'fin End-of-service provision -943.4'],
  ],
  [
    'a loan of which a part goes straight to the seller of a car',
    () => entry(['1102', 50], ['1202', 100], ['2201', -150]),
    ['fin End-of-service provision 50'],
  ],
  [
    'money in and money out in one entry',
    () => entry(['1102', 150], ['1202', 100], ['2201', -150], ['1102', -100]),
    ['inv Vehicles -100', 'fin End-of-service provision 150'],
  ],
  [
    'interest, dividends and zakat',
    () => {
      // Both accounts must be in the chart before the postings below use them.
      open('5213', 'expense', 'Loan interest');
      open('4106', 'revenue', 'Dividend');
      // Posted in the order interest, dividend, zakat but expected as zakat, dividend, interest,
      // because `cashFlow` groups its lines by section.
      cash('5213', -50);
      cash('4106', 70);
      cash('5206', -30);
    },
    ['op Zakat -30', 'inv Dividend 70', 'fin Loan interest -50'],
  ],
  [
    'capital and a bank transfer',
    () => {
      cash('3101', 1000);
      // Both sides are cash accounts here, so the transfer must not add a line.
      cash('1101', -400);
    },
    ['fin Share capital 1000'],
  ],
])('%s', (_, happens, lines) => {
  happens();
  const year = { from: '2026-01-01', to: '2026-12-31' };
  // Movements that cancel out stay in the result of `cashFlow` with a zero amount; dropping them
  // lets a cancelled payment compare with an empty list.
  const flow = cashFlow(year).lines.filter((line) => line.amount);
  expect(flow.map(({ section, label, amount }) => `${section} ${label} ${amount}`)).toEqual(lines);
  // The ratios and charts show the same.
  const totals = (['op', 'inv', 'fin'] as const).map((key) => sum(flow, ({ section, amount }) => section === key && amount));
  // Calculated after the postings of the case, over the same year as the statement.
  const { op, inv, fin } = cashWithin(cashDays(), year);
  expect([op, inv, fin]).toEqual(totals);
});

test('the statement reconciles opening to closing cash', () => {
  // Dated the day before the period starts, so it belongs to the opening cash and not to the
  // financing lines.
  cash('3101', 1000, '2026-06-30');
  cash('4101', 500);
  cash('5202', -800);
  cash('2201', 250);
  // Rent comes before revenue although it was posted later: lines are printed by size, whatever
  // their sign. 500 - 800 + 250 gives the change of -50, which takes 1,000 to 950.
  expect(shown('cf', { from: DATE, to: '2026-07-31' })).toEqual([
    'Cash from operating activities',
    'Rent | (800.00)',
    'Consulting revenue | 500.00',
    'Net Cash from operating activities | (300.00)',
    'Cash from investing activities',
    'Net Cash from investing activities | 0.00',
    'Cash from financing activities',
    'End-of-service provision | 250.00',
    'Net Cash from financing activities | 250.00',
    'Net change in cash | (50.00)',
    'Cash at beginning | 1,000.00',
    'Cash at end | 950.00',
    '✓ Reconciles to cash and bank balances',
  ]);
});

test('cash that opening balances have brought was there at the beginning, until they are reversed', () => {
  const year = { from: '2026-01-01', to: '2026-12-31' };
  // Contains a cost and a revenue account on purpose: with 500 of cash in the entry, neither may
  // turn into an operating line.
  const trial = entry(['1102', 500], ['5202', 60], ['4101', -90], ['3101', -470]);
  // The marks are set on the posted entry itself, before any figure is calculated.
  Object.assign(trial, { opening: true, ref: OPENING });
  // This entry gets no such marks, yet its 30 counts as brought too: 500 + 30 gives the opening
  // 530.
  entry(['1101', 30], ['1103', 300], ['2201', -200], ['3102', -130]);
  cash('4101', 70, '2026-08-01');
  expect(cashFlow(year)).toMatchObject({ opening: 530, closing: 600, lines: [{ section: 'op', amount: 70 }] });
  expect(cashWithin(cashDays(), year)).toMatchObject({ fin: 0, receipts: 70 });
  // A year later the same cash is part of the ordinary balance before the period, so it must not
  // be added a second time.
  expect(cashFlow({ from: '2027-01-01', to: '2027-12-31' })).toMatchObject({ opening: 600, closing: 600, lines: [] });
  // The reversal falls in the same year and takes the 500 out of the opening cash instead of
  // showing it as money paid: 30 + 70 gives 100.
  reverseEntry(trial.id, DATE, '');
  expect(cashFlow(year)).toMatchObject({ opening: 30, closing: 100 });
});
