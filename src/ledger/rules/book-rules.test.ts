/*
 * Tests the book rules with pairs of operations that clash when two people do them at once. Each
 * row of the table names the expected rules and has a function that prepares the books and returns
 * the two operations without running them. The helpers work on the shared state `S`, so a company
 * must be open before they are called. The last two tests skip the operations and hand changes to
 * `judge` themselves.
 */
import { expect, test } from 'vitest';
import { S } from '../../kernel/state.ts';
import { faConvertCat } from '../assets/asset-category.ts';
import { addAsset } from '../assets/assets.ts';
import { cancelLastDep, runDepreciation } from '../assets/depreciation.ts';
import { disposeAsset } from '../assets/disposal.ts';
import { booksOf, type Change } from '../books.ts';
import { approveBill, saveBill, voidBill } from '../documents/bills.ts';
import { issueSale, newCreditNoteFrom, saveSale } from '../documents/sales.ts';
import { cancelVoucher, postVoucher } from '../documents/vouchers.ts';
import { bill as billOf, sale } from '../lookups.ts';
import { cancelPayroll, postPayroll, preparePayroll } from '../payroll/payroll.ts';
import type { Due } from '../posting/dues.ts';
import { reverseEntry } from '../posting/posting.ts';
import type { Bill, Sale } from '../records.ts';
import { cancelStockDoc, postStockDoc } from '../stock/stock.ts';
import { openBusyCompany } from '../testing/random-operations.ts';
import { post, refusedAfter } from '../testing/testing.ts';
import { settleVat } from '../vat/vat.ts';
import { judge } from './book-rules.ts';

const date = '2026-03-10';

/**
 * A net price of 100 comes to 115 with VAT, which is the default amount of `settle`.
 */
const line = { desc: 'x', qty: 1, price: 100, tax: 'S' };
const invoice = (more = {}) => issueSale(saveSale({ ct: 'cust', date, lines: [{ ...line, acc: '4101' }], ...more }).id).id;
const bill = (more = {}) => approveBill(saveBill({ ct: 'sup', date, lines: [{ ...line, acc: '5202' }], ...more }).id).id;
/**
 * An id found among the sales gets a receipt from the customer; any other id is taken for a bill
 * and gets a payment to the supplier.
 */
const settle = (doc: string, amount = 115) =>
  postVoucher(
    S.sales.some((sale) => sale.id === doc)
      ? { kind: 'rcpt', ct: 'cust', date, method: '1101', amount, alloc: [{ doc, amt: amount }] }
      : { kind: 'pay', ct: 'sup', date, method: '1101', amount, alloc: [{ doc, amt: amount }] },
  );
const credit = (id: string) => issueSale(saveSale({ ...newCreditNoteFrom(id), date }).id);
const stock = (kind: 'grn' | 'dn' | 'adj', qty: number) =>
  postStockDoc({ kind, date, wh: 'WH-01', ct: kind === 'grn' ? 'sup' : 'cust', lines: [{ item: 'PIPE', qty, cost: 5 }] }).id;
const payroll = () => postPayroll(preparePayroll('2026-03').id).id;
/**
 * The name of the due is also the field of the voucher that links it to the payroll or the VAT
 * settlement.
 */
const pay = (due: Due, id: string, counterAcc: string, amount: number) =>
  postVoucher({ kind: 'pay', date, method: '1102', amount, counterAcc, [due]: id });
const asset = (cat = 'FUR') =>
  addAsset({ ar: '', en: 'Crane', cat, date: '2026-01-05', cost: 90, life: 3, funding: 'cash', method: '1101' }).id;

type Pair = readonly [first: () => unknown, second: () => unknown];
/**
 * Arguments bound with `bind` are evaluated once, during preparation. Both people thus work on the
 * same invoice or bill instead of creating one each.
 */
const twice = (run: () => unknown): Pair => [run, run];

const convert = () => faConvertCat('EQP', date);
const buyMachine = () => asset('EQP');

// The order of the expected rules matters, as the lists are compared with `toEqual`. Where a bill
// of 115 is paid with 77 twice, each payment fits alone, but together they make 154.
test.each<[string, string[], () => Pair]>([
  ['an invoice is paid twice', ['open'], () => twice(settle.bind(null, invoice()))],
  ['an invoice is credited twice', ['open'], () => twice(credit.bind(null, invoice()))],
  [
    'a bill is paid and cancelled',
    ['open'],
    () => {
      const id = bill();
      return [() => voidBill(id), () => settle(id)];
    },
  ],
  ['two thirds of a bill are paid twice', ['open'], () => twice(settle.bind(null, bill(), 77))],
  ['salaries are paid twice', ['due'], () => twice(pay.bind(null, 'payroll', payroll(), '2104', 5000))],
  ['social insurance is paid twice', ['due'], () => twice(pay.bind(null, 'gosiFor', payroll(), '2106', 2000))],
  [
    'a payroll is cancelled and paid',
    ['due'],
    () => {
      const id = payroll();
      // Even a payment of 1 must clash, since a cancelled payroll leaves nothing due.
      return [() => cancelPayroll(id), () => pay('payroll', id, '2104', 1)];
    },
  ],
  [
    'VAT is paid twice',
    ['due'],
    () => {
      // The invoice comes first, so that the quarter has VAT of 15 to settle and pay.
      invoice();
      return twice(pay.bind(null, 'vatFor', settleVat('2026-01-01', '2026-03-31').id, '2103', 15));
    },
  ],
  [
    'stock is delivered twice',
    ['on hand', 'stock value'],
    () => {
      stock('grn', 10);
      // Each delivery is covered by the 10 received, but the two together take 20.
      return twice(() => stock('dn', 10));
    },
  ],
  [
    'a receipt is cancelled and delivered',
    ['on hand', 'stock value'],
    () => {
      const id = stock('grn', 10);
      return [() => cancelStockDoc(id), () => stock('dn', 1)];
    },
  ],
  [
    'a delivery is invoiced twice',
    ['billing'],
    () => {
      // The goods must be in stock before the delivery note can take them out. Both invoices then
      // refer to that one note.
      stock('grn', 10);
      const dn = stock('dn', 10);
      return twice(() => invoice({ dn }));
    },
  ],
  [
    'a receipt is billed and cancelled',
    ['billing'],
    () => {
      const grn = stock('grn', 10);
      return [() => cancelStockDoc(grn), () => bill({ grn })];
    },
  ],
  [
    'an asset is disposed of and depreciated',
    ['asset'],
    () => {
      // The disposal fixes its gain from the depreciation posted up to then, so the February run
      // of the other person makes that gain wrong.
      const id = asset();
      runDepreciation('2026-01');
      return [() => disposeAsset(id, { date: '2026-02-05' }), () => runDepreciation('2026-02')];
    },
  ],
  [
    'an asset is bought on a bill that is cancelled, and depreciated',
    ['account', 'asset'],
    () => {
      // The line has an asset category in place of an account, so the bill itself brings the asset
      // into the register, and cancelling it takes the asset out again.
      const id = bill({ lines: [{ ...line, acc: '', asset: true, assetCat: 'FUR', life: 3 }] });
      return [() => voidBill(id), () => runDepreciation('2026-03')];
    },
  ],
  [
    'the last depreciation is cancelled and the next one run',
    ['gap'],
    () => {
      asset();
      // Two months are run so that cancelling the last one takes away February. A March run on top
      // would leave a hole after January.
      for (const month of ['2026-01', '2026-02']) runDepreciation(month);
      return [() => cancelLastDep(), () => runDepreciation('2026-03')];
    },
  ],
  [
    'depreciation is run twice',
    ['asset', 'period'],
    () => {
      asset();
      for (const month of ['2026-01', '2026-02']) runDepreciation(month);
      // The second run for March repeats the period and also depreciates beyond the cost, hence
      // two rules.
      return twice(() => runDepreciation('2026-03'));
    },
  ],
  ['a payroll is prepared twice', ['period'], () => twice(() => preparePayroll('2026-04'))],
  [
    'two periods of VAT are settled at once',
    ['period'],
    () => {
      invoice();
      // The quarters don't overlap. The fault is that the earlier one is settled after the later
      // one.
      return [() => settleVat('2026-04-01', '2026-06-30'), () => settleVat('2026-01-01', '2026-03-31')];
    },
  ],
  ['an entry is reversed twice', ['reversal'], () => twice(reverseEntry.bind(null, post(date, '5210', '1101', 10).id))],
  ['a voucher is cancelled by two people', ['reversal'], () => twice(cancelVoucher.bind(null, settle(invoice()).id, date))],
  [
    'a draft is issued by two people',
    ['source'],
    () => twice(issueSale.bind(null, saveSale({ ct: 'cust', date, lines: [{ ...line, acc: '4101' }] }).id)),
  ],
  ['a supplier is deleted and billed', ['offer', 'reference'], () => [() => S.contacts.splice(1, 1), () => bill()]],
  ['an asset is bought for a category that gets accounts by asset', ['asset accounts'], () => [convert, buyMachine]],
  ['a category gets accounts by asset while one is bought for it', ['asset accounts'], () => [buyMachine, convert]],
  [
    'an account is deleted and used',
    ['account'],
    () => [
      () =>
        S.accounts.splice(
          S.accounts.findIndex((account) => account.code === '5210'),
          1,
        ),
      () => post(date, '5210', '1101', 1),
    ],
  ],
])('of two people at once, the second is refused: %s', (_, rules, prepare) => {
  // The company must be opened before `prepare()` is called, as the preparation already posts
  // documents to it.
  openBusyCompany();
  expect(refusedAfter(...prepare())).toEqual(rules);
});

// The shares reach the limits exactly: 15 and 100 settle the invoice of 115, and deliveries of 4
// and 6 use up the 10 received.
test('work that goes together is accepted', () => {
  openBusyCompany();
  const [one, other] = [invoice(), invoice()];
  stock('grn', 10);
  expect(
    refusedAfter(
      () => [settle(one, 15), stock('dn', 4)],
      () => [settle(one, 100), settle(other), stock('dn', 6)],
    ),
  ).toEqual([]);
});

test('a fault that is in the books already blocks only what makes it worse', () => {
  openBusyCompany();
  const receipt = settle(invoice());
  const allocating = (amt: number) => ({ ...receipt, alloc: receipt.alloc?.map((part) => ({ ...part, amt })) });
  // Puts the fault into the books directly, past the checks of the operations: 200 allocated to an
  // invoice of 115. It relies on the new receipt being the first voucher in the list.
  S.vouchers[0] = allocating(200);
  const rulesFor = (after: typeof receipt) =>
    judge(booksOf(S), [{ list: 'vouchers', before: allocating(200), after }]).map((one) => one.rule);
  // An unchanged 200 and a smaller 150 pass, although both are over 115. With 201 the excess grows
  // from 85 to 86, so the change is refused.
  expect([200, 150, 201].map((amt) => rulesFor(allocating(amt)))).toEqual([[], [], ['open', 'allocation']]);
});

test('invoices, credit notes and bills are linked to documents of their own party only', () => {
  openBusyCompany();
  // The receipt has to come before the delivery, which draws on its stock.
  const [grn, dn, credited] = [stock('grn', 10), stock('dn', 1), credit(invoice())];
  const [delivered, received] = [sale(invoice({ dn })), billOf(bill({ grn }))];
  const linked: [list: string, record: Sale | Bill | undefined][] = [
    ['sales', delivered],
    ['sales', credited],
    ['bills', received],
  ];
  // Changes nothing but the party of a linked document. The call with its own party is the
  // control: it shows that the other party causes the refusal, not the link.
  const isRefused = (list: string, before: unknown, ct: string): boolean =>
    judge(booksOf(S), [{ list, before, after: { ...(before as Sale), ct } } as Change]).some(({ rule }) => rule === 'party');
  expect(linked.map(([list, record]) => [isRefused(list, record, 'other'), isRefused(list, record, record?.ct ?? '')])).toEqual(
    linked.map(() => [true, false]),
  );
});
