/*
 * Runs small files of orders through the import and checks the outcome of their rows and the sales
 * that end up in `S`. A text first becomes a pending import whose columns have been found already;
 * from there a test either reads the outcomes, which leaves the books as they are, or runs the
 * import and reads the invoices. Several tests import twice, because invoices, customers and
 * remembered answers of the first run decide what the second one says. The company is opened anew
 * for each test, so numbers such as INV-00001 can be written out.
 */
import { beforeEach, expect, test } from 'vitest';
import { S } from '../../../kernel/state.ts';
import { completed } from '../../../kernel/steps.ts';
import { inCurrency } from '../../../ledger/documents/exchange.ts';
import { issueSale, newCreditNoteFrom, saveSale } from '../../../ledger/documents/sales.ts';
import { docTotals } from '../../../ledger/posting/lines.ts';
import { checkBooks } from '../../../ledger/rules/check-books.ts';
import { as, newUser, openCompany } from '../../../ledger/testing/testing.ts';
import { defaultRoles } from '../../../tenancy/roles.rules.ts';
import { bCSV } from '../../workbooks/table-file.ts';
import { impCheck, impRun, isValid, pendingImport, templateOf, withColumn } from '../import.ts';
import type { PendingImport } from './import-kind.ts';
import { invoiceOf } from './order-numbers.rules.ts';

// Answers are remembered in the settings, so a company that outlived its test would keep the next
// one from being asked.
beforeEach(() => {
  openCompany((d) => {
    d.roles = defaultRoles();
    d.approvalRules = [];
    d.requests = [];
    d.users = [newUser('admin')];
  });
  // The company and its user have to exist before a test can act as that user.
  as('admin');
});

/**
 * The columns are found from the text first and `choices` are laid over the result, so they stand
 * for what the user answers after the upload. They don't make the columns be searched again.
 */
const file = (text: string, choices: Partial<PendingImport> = {}): PendingImport => ({
  ...pendingImport('orders', '', [{ name: '', rows: bCSV(text) }]),
  ...choices,
});

/**
 * Gives one text per row: the error if there is one, else the reason for skipping, else an empty
 * text for a row that will be imported. "open" would show a row that is neither skipped nor valid.
 * Nothing is written to the books.
 */
const outcomes = (pending: PendingImport): string[] =>
  completed(impCheck(pending)).map((result) => result.err || result.x?.skip || (isValid(result) ? '' : 'open'));

/** The order, its total and VAT, and the tax code of each line. */
const invoices = (): string[] =>
  S.sales.map((sale) => {
    // A sale in another currency keeps the lines in that currency under `fc`, and its totals are
    // taken from those. A sale in the own currency has no `fc` and falls back on its own lines.
    const { total, vat } = inCurrency(sale.fc?.cur, () =>
      docTotals({ lines: (sale.fc?.lines as typeof sale.lines) ?? sale.lines }),
    );
    // Only undefined parts are dropped, so a VAT of 0 stays in the text. An order in the own
    // currency reads "1 115 15 S", one in dinars "1 KWD 115 0 Z", and "S+Z" means two lines with
    // different tax codes.
    return [sale.ref, sale.fc?.cur, total, vat, sale.lines.map((line) => line.tax).join('+')]
      .filter((part) => part !== undefined)
      .join(' ');
  });

// "Paid at" is empty for the second order, so taking it for the date would make that order fail.
// The column "Name" has to be found as the order number by its cells, #1 and #2, although its
// title suits a customer.
test('an order that is paid on delivery has the day on which it was made', () => {
  const orders = file('Name,Paid at,Total,Created at\n#1,2026-06-01,115,2026-06-01\n#2,,230,2026-06-02');
  expect(outcomes(orders)).toEqual(['', '']);
});

// A refund with a receipt of its own can't be set off against a sale in the same file. Its total
// of -115 is turned round for the message, 115.00, and the row is skipped while both sales go
// through.
test('receipts of a till: sales, and a refund with a number of its own', () => {
  const receipts = file(
    'Date,Receipt number,Receipt type,Net sales,Taxes,Total collected,Payment type\n2026-06-01,1,Sale,100,15,115,Cash\n2026-06-01,2,Sale,200,30,230,Mada\n2026-06-02,3,Refund,-100,-15,-115,Cash',
  );
  // The empty `miss` says that no column had to be asked for.
  expect([receipts.miss, outcomes(receipts)]).toEqual([[], ['', '', 'Refund of 115.00: issue a credit note']]);
});

const PRODUCTS = 'Order,Date,Product,Total\n';

test.each([
  [
    'totals that no net price reaches',
    'Order,Date,Total\n1,2026-06-01,1000\n2,2026-06-01,10.16\n3,2026-06-01,115',
    ['1 1000 130.43 S', '2 10.16 1.33 S', '3 115 15 S'],
  ],
  [
    'the totals of products, some of them equal',
    `${PRODUCTS}1,2026-06-01,Shirt,100\n1,2026-06-01,Bag,15\n2,2026-06-01,Shirt,57.5\n2,2026-06-01,Shirt,57.5`,
    ['1 115 15 S', '2 115 15 S'],
  ],
  [
    'the total of the order beside each product, or the first',
    'Order,Date,Product,Order total\n1,2026-06-01,Shirt,115\n1,2026-06-01,Bag,115\n2,2026-06-01,Shirt,230\n2,,Bag,\n,,Cap,',
    ['1 115 15 S', '2 230 30 S'],
  ],
  [
    'the total of the order beside prices that differ, also where one order was edited since',
    'Order,Date,Price,Total\n1,2026-06-01,100,115\n1,2026-06-01,15,115\n2,2026-06-01,200,230\n2,2026-06-01,30,230\n3,2026-06-01,50,57.5\n3,2026-06-01,7.5,80.5',
    ['1 115 15 S', '2 230 30 S', '3 57.5 7.5 S'],
  ],
  [
    'the amounts of rows that are mostly equal, as for an adult and two children',
    'Order,Date,Qty,Price,Total\n1,2026-06-01,1,115,115\n1,2026-06-01,2,57.5,115\n2,2026-06-01,2,115,230\n2,2026-06-01,4,57.5,230\n3,2026-06-01,1,115,115\n3,2026-06-01,1,57.5,57.5',
    ['1 230 30 S', '2 460 60 S', '3 172.5 22.5 S'],
  ],
  [
    'the articles that weren’t cancelled or returned, but refunds with a minus',
    'Order,Date,Product,Total,Status\n1,2026-06-01,Shirt,230,Cancelled\n1,2026-06-01,Bag,115,Delivered\n2,2026-06-01,Bag,115,Delivered\n2,2026-06-01,Cap,57.5,Returned\n3,2026-06-01,Shirt,230,Delivered\n3,2026-06-01,Shirt,-115,Returned\n4,2026-06-01,Cap,57.5,Returned\n4,2026-06-01,Cap,57.5,Delivered',
    ['1 115 15 S', '2 115 15 S', '3 115 15 S', '4 57.5 7.5 S'],
  ],
  [
    'what was paid after a payment had failed, but nothing that was refunded since',
    'Order,Date,Total,Status\n1,2026-06-01,115,Failed\n1,2026-06-01,115,Paid\n2,2026-06-01,230,Refunded\n2,2026-06-01,230,Paid',
    ['1 115 15 S'],
  ],
  [
    'the total of a booking beside the rate of its rooms',
    'Booking No,Date,Nights,Rate,Total\n1,2026-06-01,2,115,230\n2,2026-06-01,1,115,115\n3,2026-06-01,3,230,690',
    ['1 230 30 S', '2 115 15 S', '3 690 90 S'],
  ],
  [
    'the orders above the sums that a spreadsheet has added',
    'Order,Date,VAT,Total\n1,2026-06-01,15,115\n2,2026-06-01,30,230\n,,45,345',
    ['1 115 15 S', '2 230 30 S'],
  ],
  [
    'the orders above sums in which their totals count once',
    'Order,Date,Product,Order total\n1,2026-06-01,Shirt,115\n1,2026-06-01,Bag,115\n2,2026-06-01,Shirt,230\n,,,345',
    ['1 115 15 S', '2 230 30 S'],
  ],
  [
    'all products, also the last one that only has a number',
    'Order,Date,Item no.,Total\n1,2026-06-01,17,100\n2,2026-06-01,12,50\n,,17,65',
    ['1 100 13.04 S', '2 115 15 S'],
  ],
  [
    'the VAT of each order',
    'Order,Date,Total,VAT\n1,2026-06-01,115,15\n2,2026-06-01,115,0\n3,2026-06-01,165,15\n4,2026-06-01,115,\n5,2026-06-01,115,-1',
    ['1 115 15 S', '2 115 0 Z', '3 165 15 S+Z', '4 115 15 S', '5 115 0 Z'],
  ],
  ['totals before VAT', 'Order,Date,Total excl. VAT,VAT\n1,2026-06-01,100,15\n2,2026-06-01,50,0', ['1 115 15 S', '2 50 0 Z']],
  ['totals before VAT that are just called totals', 'Order,Date,Total,VAT\n1,2026-06-01,100,15', ['1 115 15 S']],
  [
    'their totals, not the VAT of fees,',
    'Order,Date,Total,Payment charge,Its tax\n1,2026-06-01,115,2,0.3\n2,2026-06-01,230,4,0.6',
    ['1 115 15 S', '2 230 30 S'],
  ],
  [
    'their totals beside parts whose VAT fits as well',
    'Order,Date,Subtotal,Shipping,VAT,Total\n1,2026-06-01,100,20,15,135\n2,2026-06-01,200,20,30,250',
    ['1 135 15 S+Z', '2 250 30 S+Z'],
  ],
  [
    'totals that stand before the products',
    'رقم الطلب,التاريخ,إجمالي الطلب,المجموع الفرعي,الشحن,الضريبة\n1,2026-06-01,135,100,20,15\n2,2026-06-01,250,200,20,30',
    ['1 135 15 S+Z', '2 250 30 S+Z'],
  ],
  [
    'the grand total behind the total, also where delivery has no VAT',
    'Order,Date,Total,VAT,Shipping,Grand total\n1,2026-06-01,100,15,20,135\n2,2026-06-01,200,30,0,230',
    ['1 135 15 S+Z', '2 230 30 S'],
  ],
  [
    'the amount due behind the total',
    'رقم الطلب,التاريخ,الإجمالي,الخصم,الضريبة,المبلغ المستحق\n1,2026-06-01,200,20,27,207\n2,2026-06-01,100,0,15,115',
    ['1 207 27 S', '2 115 15 S'],
  ],
  [
    'the total in front of the prices and of delivery without VAT',
    'Order,Date,Total,Price,Delivery,VAT\n1,2026-06-01,135,100,20,15\n2,2026-06-01,250,200,20,30',
    ['1 135 15 S+Z', '2 250 30 S+Z'],
  ],
  [
    'the net amount with VAT, behind large discounts',
    'رقم الطلب,التاريخ,الإجمالي,الخصم,الضريبة,الصافي\n1,2026-06-01,200,100,15,115\n2,2026-06-01,100,20,12,92',
    ['1 115 15 S', '2 92 12 S'],
  ],
  [
    'the amount in front of the prices and of large discounts',
    'Order,Date,Amount,Total,Discount,VAT\n1,2026-06-01,115,200,100,15\n2,2026-06-01,92,100,20,12',
    ['1 115 15 S', '2 92 12 S'],
  ],
  [
    'the total behind what large discounts have left of the prices',
    'Order,Date,Price,Discount,Net sales,Delivery,VAT,Total\n1,2026-06-01,200,100,100,20,15,135\n2,2026-06-01,100,20,80,20,12,112',
    ['1 135 15 S+Z', '2 112 12 S+Z'],
  ],
  [
    'the total with delivery behind the one without',
    'Order,Date,Total,Delivery fee,VAT,Total with delivery\n1,2026-06-01,100,20,18,138\n2,2026-06-01,200,20,33,253',
    ['1 138 18 S', '2 253 33 S'],
  ],
  [
    'what was paid, not the totals of products behind it',
    'Order,Date,Amount paid,VAT,Product,Qty,Total\n1,2026-06-01,368,48,Cup,1,100\n1,2026-06-01,368,48,Pot,1,200\n2,2026-06-01,253,33,Cup,2,200',
    ['1 368 48 S', '2 253 33 S'],
  ],
  [
    'the total of all items behind that of a product',
    'Order,Date,Product,Qty,Total,VAT,Items total\n1,2026-06-01,Cup,1,100,18,138\n2,2026-06-01,Cup,1,100,30,230\n2,2026-06-01,Pot,2,100,30,230',
    ['1 138 18 S', '2 230 30 S'],
  ],
  [
    'totals after a discount that left the VAT as it was',
    'Order,Date,Subtotal,VAT,Coupon,Total\n1,2026-06-01,100,15,0,115\n2,2026-06-01,200,30,23,207\n3,2026-06-01,300,45,0,345',
    ['1 115 15 S', '2 207 27 S', '3 345 45 S'],
  ],
  [
    'their totals, not the commission of an app and its VAT',
    'رقم الطلب,التاريخ,الإجمالي,العمولة,رسوم الدفع,الضريبة,الصافي\n1,2026-06-01,115,20,2,3.3,89.7\n2,2026-06-01,230,40,4,6.6,179.4',
    ['1 115 15 S', '2 230 30 S'],
  ],
  [
    'the sale of an app that doesn’t call it a total',
    'Order,Date,Order value,Commission,VAT,Payout\n1,2026-06-01,115,20,3,92\n2,2026-06-01,230,40,6,184',
    ['1 115 15 S', '2 230 30 S'],
  ],
  [
    'the total before tips and earlier balances',
    'Order,Date,Total,Tip,Old balance,Grand total\n1,2026-06-01,115,5,0,120\n2,2026-06-01,230,0,50,280',
    ['1 115 15 S', '2 230 30 S'],
  ],
  [
    'the sales of a till with their VAT, not with tips',
    'Order,Date,Gross sales,Discounts,Net sales,Taxes,Tips,Total collected\n1,2026-06-01,100,0,100,15,5,120\n2,2026-06-01,220,20,200,30,0,230',
    ['1 115 15 S', '2 230 30 S'],
  ],
  [
    'the rent with its VAT, not with a deposit',
    'Order,Date,Rent,VAT,Deposit,Total\n1,2026-06-01,100,15,500,615\n2,2026-06-01,200,30,500,730',
    ['1 115 15 S', '2 230 30 S'],
  ],
  [
    'the total without a deposit, as its VAT tells',
    'Order,Date,Rental,VAT,Total,Deposit,Grand total\n1,2026-06-01,100,15,115,500,615\n2,2026-06-01,200,30,230,500,730',
    ['1 115 15 S', '2 230 30 S'],
  ],
  [
    'what is left after a discount, also where VAT was taken before it',
    'رقم الطلب,التاريخ,الإجمالي,الضريبة,الخصم,بعد الخصم\n1,2026-06-01,115,15,0,115\n2,2026-06-01,230,30,23,207',
    ['1 115 15 S', '2 207 27 S'],
  ],
  [
    'the total beside the rate of VAT',
    'Order,Date,Total,Tax rate\n1,2026-06-01,230,15\n2,2026-06-01,345,15',
    ['1 230 30 S', '2 345 45 S'],
  ],
  [
    'the total beside the numbers of taxpayers',
    'Order,Date,Customer VAT no.,Total\n1,2026-06-01,300123456700003,115\n2,2026-06-01,300765432100003,230',
    ['1 115 15 S', '2 230 30 S'],
  ],
  [
    'the total above a row of totals, beside what customers owed or had paid too much',
    'Order,Date,Total,Previous balance,Total due\n1,2026-06-01,115,0,115\n2,2026-06-01,230,-20,210\n3,2026-06-01,115,50,165\nTotal,,460,,',
    ['1 115 15 S', '2 230 30 S', '3 115 15 S'],
  ],
  [
    'the total beside what is paid on delivery',
    'Order,Date,Total,COD amount\n1,2026-06-01,115,0\n2,2026-06-01,230,230',
    ['1 115 15 S', '2 230 30 S'],
  ],
  ['net amounts that nothing else explains', 'Order,Date,Net amount\n1,2026-06-01,100', ['1 115 15 S']],
  [
    'the net amount of a clinic whose patients pay no VAT',
    'رقم الطلب,التاريخ,القيمة,الخصم,الضريبة,الصافي\n1,2026-06-01,100,10,0,90\n2,2026-06-01,200,0,0,200',
    ['1 90 0 Z', '2 200 0 Z'],
  ],
  [
    'the VAT of all services of a clinic, though most patients pay none,',
    'Order,Date,Service,Price,VAT,Total\n1,2026-06-01,Visit,250,37.5,287.5\n1,2026-06-01,Laser,420,63,483\n2,2026-06-01,Visit,250,0,250\n2,2026-06-01,X-ray,90,0,90\n3,2026-06-01,Visit,250,0,250\n3,2026-06-01,Laser,420,0,420',
    ['1 770.5 100.5 S', '2 340 0 Z', '3 670 0 Z'],
  ],
  [
    'the fee of a course with its VAT',
    'Order,Date,Fee,VAT,Total\n1,2026-06-01,1000,150,1150\n2,2026-06-01,2000,0,2000\n3,2026-06-01,3000,450,3450',
    ['1 1150 150 S', '2 2000 0 Z', '3 3450 450 S'],
  ],
  [
    'refunds',
    'Order,Date,Total,VAT,Refund\n1,2026-06-01,230,30,115\n2,2026-06-01,230,0,30\n3,2026-06-01,230,30,230',
    ['1 115 15 S', '2 200 0 Z'],
  ],
  [
    'other currencies',
    'Order,Date,Total,VAT,Currency,Exchange rate\n1,2026-06-01,115,0,KWD,12.2\n2,2026-06-01,115,15,ريال,\n3,2026-06-01,115 د.ك,0,,12.2\n4,2026-06-01,115 ر.س,15,,',
    ['1 KWD 115 0 Z', '2 115 15 S', '3 KWD 115 0 Z', '4 115 15 S'],
  ],
])('invoices take %s from a file of orders', (_, text, expected) => {
  completed(impRun(file(text)));
  // Orders that must not become invoices are simply absent from the expected list, such as the one
  // of 230 that was refunded in full. The comparison also fixes the order of the sales, which is
  // that of the file.
  expect(invoices()).toEqual(expected);
  // The right totals on the documents don't prove that the postings behind them fit, so the books
  // are checked as a whole after every case.
  expect(checkBooks(S)).toEqual([]);
});

// Here the totals come from `sale.lines`, which hold the booked amounts, while `invoices` reads
// the lines in the foreign currency. 115 at a rate of 12.2 is 1403.
test('an amount in another currency is worth more in the books', () => {
  completed(impRun(file('Order,Date,Total,VAT,Currency,Exchange rate\n1,2026-06-01,115,0,KWD,12.2')));
  expect(S.sales.map((sale) => docTotals(sale).total)).toEqual([1403]);
});

// The first two orders have the same phone in two spellings and so share the customer, who keeps
// the name of the first. Reem has a name but no phone, the fourth order has neither, and the last
// has only a phone, which then becomes part of the customer's name.
test('customers are told by phone, and orders without phone and name share one', () => {
  const rows = ['Sara,0550003401', 'Sara A.,+966 55 000 3401', 'Reem,', ',', ',0550003402'];
  // The order numbers start at `from`, so the second run brings new orders of the same people and
  // isn't taken for a repetition of the first.
  const customers = (from: number): string[] => {
    const text = rows.map((row, at) => `${from + at},2026-06-01,${row},5`).join('\n');
    completed(impRun(file(`Order,Date,Customer,Phone,Total\n${text}`)));
    // The last sales are those of this run, in the order of its rows.
    return S.sales.slice(-rows.length).map((sale) => S.contacts.find(({ id }) => id === sale.ct)?.ar ?? '');
  };
  const expected = ['Sara', 'Sara', 'Reem', 'Online store customers', 'Store customer 0550003402'];
  expect([customers(1), customers(11)]).toEqual([expected, expected]);
  // The first run creates four customers. The second finds three of them again but creates another
  // Reem, because a name without a phone isn't enough to recognise somebody: 4 + 1 = 5.
  expect(new Set(S.sales.map(({ ct }) => ct)).size).toBe(5);
});

// Once digits are lost, different orders can look the same. The first two rows share such a number
// and both must be refused, instead of the second passing for a further row of the first. The
// third row has a shortened phone, and the fourth a VAT of 50 where 15% of the total is just 15.
test('numbers that a spreadsheet has shortened, and VAT that can’t be right, are refused', () => {
  const text =
    'Order,Date,Phone,Total,VAT\n2.02612E+11,2026-06-01,,5,\n2.02612E+11,2026-06-01,,5,\n1,2026-06-01,9.6655E+11,5,\n2,2026-06-01,,100,50';
  // Compares only what stands before the first colon of a message.
  expect(outcomes(file(text)).map((outcome) => outcome.split(':')[0])).toEqual([
    ...Array(3).fill('The spreadsheet has shortened this number'),
    'VAT of 50.00 is more than 15% of the total 100.00',
  ]);
});

// Positions count from 0. In the first file 10/31 can only have the month first, which makes
// "Made" in column 2 the earlier day. "Levy" says nothing as a title, but 15 and 30 are the VAT
// within 115 and 230, even though the further rows of both orders are empty.
test.each([
  [
    'the earlier day, with the month first',
    'Order,Sent,Made,Total\n1,11/1/2026,10/31/2026,5\n2,10/3/2026,10/2/2026,5',
    { date: 2 },
  ],
  [
    'VAT in the first row of each order',
    'Order,Date,Product,Total,Levy\n1,2026-06-01,Shirt,115,15\n1,,Bag,,\n2,2026-06-01,Shirt,230,30\n2,,Bag,,\n2,,Cap,,',
    { total: 3, tax: 4 },
  ],
  ['a currency that its cells tell', 'Order,Date,Total,Order currency\n1,2026-06-01,5,KWD', { cur: 3 }],
  ['the phone of a buyer', 'Order,Date,Buyer phone,Total\n1,2026-06-01,0550003401,5', { phone: 2 }],
])('a file of orders is read with %s', (_, text, columns) => {
  // Other columns may have been found as well; only the named ones are compared.
  expect(file(text).map).toMatchObject(columns);
});

// In these files the figures leave more than one reading. With a total of 115 and 130 with
// delivery, nothing explains the other 15. In "Total,Deposit,Amount" 50 and 65 add up to 115, so
// the deposit may be a part of the sale or not. The import has to ask rather than choose.
test.each([
  ['a total with more than the file tells', 'Total,VAT,Total with delivery', '115,15,130', '230,30,240', 'total', 4],
  ['a discount that the app may pay itself', 'Order value,Discount,Paid,Commission', '115,0,115,20', '230,23,207,40', 'total', 2],
  ['a deposit that may be a part of the total', 'Total,Deposit,Amount', '115,50,65', '230,0,230', 'total', 2],
  ['a rent that has its deposit in the total', 'Rent,Deposit,Total', '1000,500,1500', '1000,600,1600', 'total', 2],
  ['a total that has what was owed before', 'Fee,Previous balance,Total', '100,0,100', '200,50,250', 'total', 2],
  ['VAT that is that of fees', 'Total,Service fee,VAT', '115,10,1.5', '230,20,3', 'tax', 4],
  ['VAT of what a bank keeps', 'Total,MSF,VAT,Credit', '115,10,1.5,103.5', '230,20,3,207', 'tax', 4],
])('what isn’t certain is asked: %s', (_, titles, first, second, key, at) => {
  // Order and date come first, so the columns of a case start at position 2.
  const orders = file(`Order,Date,${titles}\n1,2026-06-01,${first}\n2,2026-06-01,${second}`);
  // A column counts as asked for when it is both unclear and missing; exactly one may be.
  expect(orders.unclear.filter((column) => orders.miss.includes(column)).map((column) => column.key)).toEqual([key]);
  // The answer arrives as text, as from a form, and has to be stored as a number. After it nothing
  // else may be missing.
  const answered = withColumn(orders, key, String(at));
  expect([answered.map[key], answered.miss]).toEqual([at, []]);
});

// Two rows of 150 for order 1 may be two tickets, 300 together, or the total of 150 written twice.
// Order 2 has a single row, so the question doesn't arise.
test('only the user knows whether equal amounts in the rows of an order add up, and is asked once', () => {
  // Order `from + 1` gets two equal rows and `from + 2` gets one, below the heading that `reduce`
  // starts with.
  const tickets = (from: number): string =>
    [1, 1, 2].map((n) => `${from + n},2026-06-01,150`).reduce((text, row) => `${text}\n${row}`, 'Order,Date,Ticket price');
  const pending = withColumn(file(tickets(0)), 'total', '2');
  // The question stands at the first row of the order; the second is skipped as a further row
  // whatever the answer.
  expect(outcomes(pending)).toEqual(['What did it cost?', 'Another row of the same order', '']);
  // The answer is given with this run alone. The next file has other order numbers and no answer,
  // so it can only add up to 300 if the first run has stored it.
  completed(impRun({ ...pending, isOfRows: true }));
  completed(impRun(withColumn(file(tickets(10)), 'total', '2')));
  expect(invoices()).toEqual(['1 300 39.13 S', '2 150 19.57 S', '11 300 39.13 S', '12 150 19.57 S']);
});

// `isOfRows` is false, so the 345 beside both articles counts once. Their VAT still has to be
// added, 15 + 30 = 45, which is just what 345 includes.
test('the VAT of articles adds up also beside the total of the order', () => {
  const pending = file('Order,Date,Product,VAT,Total\n1,2026-06-01,Cup,15,345\n1,2026-06-01,Pot,30,345');
  completed(impRun({ ...pending, isOfRows: false }));
  expect(invoices()).toEqual(['1 345 45 S']);
});

// `at` is the expected position of the order number. Where a second column might hold it, as
// "Order Ref" does, neither is taken and the position is undefined; "Order No" is plain enough to
// win over the invoice number.
test.each([
  ['Invoice No,Date,Total', 0],
  ['رقم الفاتورة,التاريخ,الإجمالي', 0],
  ['Invoice No,Order Ref,Date,Total', undefined],
  ['Invoice No,Platform Invoice No,Date,Total', undefined],
  ['Invoice No,Booking Code,Date,Total', undefined],
  ['Invoice No,Order No,Date,Total', 1],
])('the numbers of invoices are those of the orders unless others may be: %s', (titles, at) => {
  // Titles with three columns have no fourth one, and then the cell at position 1 is left out.
  // Otherwise the dates would slip below the wrong title.
  const row = (n: number): string => [n, `W-${n}`, '2026-06-01', 115].filter((_, i) => titles.split(',')[3] || i !== 1).join(',');
  expect(file([titles, row(1), row(2)].join('\n')).map['order']).toBe(at);
});

// The VAT of 3 is 15% of the fees of 20, and 115 - 20 - 3 leaves the payout of 92. As the figures
// explain each other, the VAT column is left unread and no question remains.
test('nobody is asked about the VAT of fees that an app has kept before it paid out the rest', () => {
  const { map, miss } = file('Order,Date,Total,Total fees,VAT,Payout\n1,2026-06-01,115,20,3,92\n2,2026-06-01,230,40,6,184');
  expect([map['total'], map['tax'], miss]).toEqual([2, undefined, []]);
});

// "At the gate" and "Gone" aren't known as statuses, and they repeat as statuses do. Under "Status
// name" this leads to the question for both kinds of status, while "Carrier name" is a title that
// is left unread whatever its cells hold.
test('a column of unknown statuses is asked for, whatever its title', () => {
  const rows = ['At the gate', 'Gone', 'At the gate', 'Gone'].map((status, at) => `${at},2026-06-01,5,${status}`).join('\n');
  const asked = (title: string): string[] => file(`Order,Date,Total,${title}\n${rows}`).miss.map(({ key }) => key);
  expect([asked('Status name'), asked('Carrier name')]).toEqual([['status', 'payment'], []]);
});

const STATUSES = 'Order,Date,Total,Order status,Payment status,Cancelled at\n';

// Orders 2, 3 and 4 show that one bad sign is enough: unpaid, refunded or a day of cancellation
// outweighs a good order status. The last three can't be decided, such as an order that was
// delivered but not paid.
test('the statuses of an order decide together, and what isn’t known is asked once', () => {
  const text = `${STATUSES}1,2026-06-01,5,New,Paid,\n2,2026-06-01,5,New,Unpaid,\n3,2026-06-01,5,Delivered,Refunded,\n4,2026-06-01,5,Delivered,Paid,2026-06-02\n5,2026-06-01,5,At the gate,Paid,\n6,2026-06-01,5,Delivered,Unpaid,\n7,2026-06-01,5,Not completed,,`;
  const asked = 'Does it become an invoice?';
  const pending = file(text);
  expect(outcomes(pending)).toEqual([
    '',
    'Order status: New · Unpaid',
    'Order status: Delivered · Refunded',
    'Order status: Delivered · Paid · Cancelled at',
    ...Array(3).fill(asked),
  ]);
  // The keys are the statuses of an order joined in the same way as in the messages. Order 7 gets
  // no answer on purpose.
  completed(impRun({ ...pending, statuses: { 'At the gate · Paid': true, 'Delivered · Unpaid': false } }));
  // The file comes again without answers. Order 5 has become an invoice and order 6 is skipped by
  // the remembered "no", so just order 7 is asked about once more.
  expect(outcomes(file(text))).toEqual([
    'Already imported',
    ...['Order status: New · Unpaid', 'Order status: Delivered · Refunded', 'Order status: Delivered · Paid · Cancelled at'],
    'Already imported',
    'Order status: Delivered · Unpaid',
    asked,
  ]);
});

// The title "Foo" tells nothing, so the figures beside the totals have to. In the first case one
// order has 230 of 230 in the column, which may be a full refund. The second has only parts of the
// totals, and the third has the full total in four of five rows, as payments would.
test.each([
  ['what was refunded', '0,57.5,230,0,0', ['refund']],
  ['discounts', '0,57.5,0,10,0', []],
  ['what was paid', '115,115,230,115,0', []],
])('a column that may hold refunds is asked about: %s', (_, figures, missing) => {
  const totals = [115, 115, 230, 115, 345];
  const rows = figures.split(',').map((figure, at) => `${at + 1},2026-06-01,${totals[at]},${figure},Delivered`);
  expect(file(['Order,Date,Total,Foo,Status', ...rows].join('\n')).miss.map(({ key }) => key)).toEqual(missing);
});

// Going back on an order doesn't undo its invoice, so the import has to name it. The first order
// was cancelled and needs 1,000.00 credited, the second had 115 of its 230 refunded and needs
// 115.00.
test('invoices whose orders were cancelled or refunded since are named until they are credited', () => {
  const orders = (first: string, second: string): PendingImport =>
    file(`Order,Date,Total,Refund,Status\n1,2026-06-01,1000,${first}\n2,2026-06-01,230,${second}`);
  completed(impRun(orders('0,Delivered', '0,Delivered')));
  const next = orders('0,Cancelled', '115,Delivered');
  const named = (): string => {
    // Rows with an error have no `x` and are left out. Tags and white space become blanks, so that
    // the pattern below only depends on the text.
    const rows = completed(impCheck(next)).flatMap(({ x }) => x ?? []);
    return String(templateOf('orders').compared?.(rows, next)).replace(/<[^>]*>|\s+/g, ' ');
  };
  expect(outcomes(next)).toEqual(['Imported as INV-00001: credit it', 'Imported as INV-00002: credit it']);
  expect(named()).toMatch(/INV-00001 .* 1,000\.00 .* INV-00002 .* 115\.00/);
  // Goes through a copy, since the credit notes are themselves added to `S.sales` inside the loop.
  // The first note keeps the price and credits the whole invoice; the second gets a price of 100,
  // which is 115 with VAT.
  for (const [n, { id }] of [...S.sales].entries()) {
    const note = newCreditNoteFrom(id);
    issueSale(saveSale({ ...note, lines: note.lines.map((line) => ({ ...line, price: n ? 100 : line.price })) }).id);
  }
  expect(outcomes(next)).toEqual(['Already imported', 'Already imported']);
  expect(named()).not.toContain('INV-');
});

const ORDERS = 'Order,Date,Phone,Total\n';

// Order 1001 of the second file differs from the known one in day, phone and total, so it must
// come from elsewhere. The number 1003 is new and raises no question by itself.
test('orders of another store with the same numbers are asked about once', () => {
  const first = `${ORDERS}1001,2026-06-01,0550003401,115\n1002,2026-06-02,0550003402,230`;
  const second = `${ORDERS}1001,2026-06-03,0550003403,57.5\n1003,2026-06-04,0550003404,46`;
  completed(impRun(file(first)));
  expect(outcomes(file(second))).toEqual(['Which store?', '']);
  completed(impRun(file(second, { store: 'Noon' })));
  // The first store has no name in its keys. The named one does, which lets 1001 stand in the
  // books twice.
  expect(S.sales.map(({ ext }) => ext)).toEqual(['store:1001', 'store:1002', 'store@Noon:1001', 'store@Noon:1003']);

  // The next files of both, each with its last orders again.
  const next = (last: string, more: string): string[] => outcomes(file(`${ORDERS}${last}\n${more}`));
  // The repeated 1003 gives away the named store, so 1002 is new there although the first store
  // has that number. The next line works the other way round with the 1002 of the first store.
  expect(next('1003,2026-06-04,0550003404,46', '1002,2026-06-05,0550003405,92')).toEqual(['Already imported', '']);
  expect(next('1002,2026-06-02,0550003402,230', '1004,2026-06-05,0550003406,92')).toEqual(['Already imported', '']);
  // Day and phone still fit while the total went from 230 to 345, so it is the same order and not
  // one of another store.
  expect(next('1002,2026-06-02,0550003402,345', '1004,2026-06-05,0550003406,92')).toEqual([
    'Imported as INV-00002: its total has gone up',
    '',
  ]);
  // Nothing but the number 1003 fits here, so the store is unknown again.
  expect(next('1003,2026-06-05,0550003406,92', '1005,2026-06-05,0550003406,92')).toEqual(['Which store?', '']);
});

// Sales from the API have keys without the prefix of a store, and may have letters before the
// number. 100 with VAT is the 115 of the file, and order 1002 is recognised although its day
// differs by one.
test('orders from the API and from files know each other', () => {
  S.contacts.push({ id: 'web', kind: 'customer', code: 'WEB', ar: 'Web', en: 'Web' });
  const lines = [{ desc: 'Shirt', qty: 1, price: 100, tax: 'S', acc: '' }];
  for (const ext of ['ORDER-1001', '1002']) saveSale({ ct: 'web', date: '2026-06-02', ext, ref: ext, lines });
  const text = `${ORDERS}1001,2026-06-02,0550003401,115\n1002,2026-06-01,0550003401,115\n2001,2026-06-01,0550003401,115`;
  expect(outcomes(file(text))).toEqual(['Already imported', 'Already imported', '']);
  completed(impRun(file(text)));
  // Looks up the order as the API would send it after the file was imported. The first is found by
  // its total two days later, the second by its phone despite another total.
  const known = (ext: string, date: string, total: number, phone = '') => invoiceOf({ ext, date, total, phone })?.ext;
  expect([known('ORDER-2001', '2026-06-03', 115), known('2001', '2026-06-01', 92, '0550003401')]).toEqual(
    Array(2).fill('store:2001'),
  );
  // Without a phone, neither the right day with another total nor the right total four days later
  // is enough.
  expect([known('2001', '2026-06-01', 92), known('2001', '2026-06-05', 115)]).toEqual([undefined, undefined]);
});

// The first order rises by 57.5 and the second falls by as much. A price of 50 is 57.5 with VAT,
// so one more invoice brings the first to 172.5 and a credit note brings the second down to 57.5.
test('an order that costs more or less since its import is named until its invoices fit', () => {
  completed(impRun(file(`${ORDERS}1,2026-06-01,,115\n2,2026-06-01,,115`)));
  const next = file(`${ORDERS}1,2026-06-01,,172.5\n2,2026-06-01,,57.5`);
  expect(outcomes(next)).toEqual(['Imported as INV-00001: its total has gone up', 'Imported as INV-00002: credit it']);
  const { ct = '', lines = [] } = S.sales[0] ?? {};
  const half = lines.map((line) => ({ ...line, price: 50 }));
  issueSale(saveSale({ ct, date: '2026-06-02', ref: '1', lines: half }).id);
  issueSale(saveSale({ ...newCreditNoteFrom(S.sales[1]?.id ?? ''), lines: half }).id);
  expect(outcomes(next)).toEqual(['Already imported', 'Already imported']);
});

// The lock includes its last day, so the order of that very day is refused and the one of the next
// day passes. The error belongs to its row alone, and the run still imports one order.
test('a late order in a locked month doesn’t stop the others', () => {
  S.settings.lockDate = '2026-05-31';
  const pending = file(`${ORDERS}1,2026-05-31,,115\n2,2026-06-01,,115`);
  expect(outcomes(pending)).toEqual([expect.stringContaining('locked through 2026-05-31'), '']);
  expect(completed(impRun(pending))).toBe(1);
});

// The rows are given directly because a CSV text can't hold a date cell. The text with day 25
// shows that the file puts the day first, so the cell that says 6 May was meant as 5 June.
test('days that a spreadsheet has turned round', () => {
  const rows = [
    ['Order', 'Date', 'Total'],
    [1, new Date('2026-05-06'), 115],
    [2, '25/06/2026', 115],
  ];
  completed(impRun(pendingImport('orders', '', [{ name: '', rows }])));
  expect(S.sales.map(({ date }) => date)).toEqual(['2026-06-05', '2026-06-25']);
});
