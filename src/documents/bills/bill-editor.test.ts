/*
 * Checks how supplier bills are matched with goods receipts: whether a bill covers its whole
 * receipt, which waiting receipts a typed bill may belong to, and which lines remain when a
 * receipt is loaded into typed ones. Each row of the three tables opens a company, posts its
 * receipts through the ledger and then calls one function of the editor. Posting comes first
 * because the functions look the receipts up in the company's records, and its order decides the
 * GRN numbers that the tables expect.
 */
import { expect, test, vi } from 'vitest';
import { DOC, setDOC } from '../../kernel/state.ts';
import { role, stockDoc } from '../../ledger/lookups.ts';
import type { BillLine, StockDoc } from '../../ledger/records.ts';
import { postStockDoc } from '../../ledger/stock/stock.ts';
import { linesIn, openCompany, TODAY } from '../../ledger/testing/testing.ts';
import { linesOfReceipt, partQuestion, receivedQuestion, takeReceipt } from './bill-editor.ts';

// The receipt holds 100 pieces worth 1,000, and 80 pieces or a value of 800 pass as the whole. The
// cartons make 9 × 25.6 + 10 × 2.56 = 256 dollars, or 960 at 3.75, and 75 pipes with 10 bolts make
// 85 pieces. The freight of 900 is on another account and must not count, or half of the goods
// would reach 1,400 and raise no question.
test.each<[what: string, asks: boolean, charged: (lines: [BillLine, BillLine]) => BillLine[], rate?: number]>([
  ['all goods', false, (lines) => lines],
  ['all goods at half the price', false, (lines) => lines.map((line) => ({ ...line, price: line.price / 2 }))],
  ['all goods in one sum', false, ([pipes]) => [{ ...pipes, qty: 1, price: 1000 }]],
  [
    'cartons in dollars',
    false,
    ([pipes, bolts]) => [
      { ...pipes, qty: 9, price: 25.6 },
      { ...bolts, price: 2.56 },
    ],
    3.75,
  ],
  ['all but broken and free pieces', false, ([pipes, bolts]) => [{ ...pipes, qty: 75 }, bolts]],
  // That is refused with a reason of its own.
  ['goods on another account', false, ([pipes]) => [{ ...pipes, acc: role('inventory') }]],
  ['half of the goods', true, ([pipes]) => [{ ...pipes, qty: 50 }]],
  [
    'half of the goods and their freight',
    true,
    ([pipes]) => [
      { ...pipes, qty: 50 },
      { ...pipes, acc: '5203', price: 900 },
    ],
  ],
])('a bill that was loaded from a receipt, for %s', (_, asks, charged, rate) => {
  openCompany();
  const lines = [
    { item: 'PIPE', qty: 90, cost: 10 },
    { item: 'BOLT', qty: 10, cost: 10 },
  ];
  const { id } = postStockDoc({ kind: 'grn', date: TODAY, wh: 'WH-01', ct: 'sup', lines });
  const receipt = stockDoc(id);
  const loaded = receipt ? linesOfReceipt(receipt) : [];
  // Goods are counted by this account. With another one, the rows that expect no question would
  // pass for the wrong reason.
  expect(loaded.map(({ acc }) => acc)).toEqual([role('grni'), role('grni')]);
  const question = partQuestion({ grn: id, lines: charged(loaded as [BillLine, BillLine]) }, rate) ?? '';
  // This fixes the wording where a question is due; the next line also catches a question with
  // other words where none is due.
  expect(question.startsWith('This bill charges 50 of the 100 pieces received with GRN-00001.')).toBe(asks);
  expect(!!question).toBe(asks);
});

test.each<[what: string, named: string | undefined, lines: Partial<BillLine>[], rate?: number]>([
  ['all goods', 'GRN-00001', [{ desc: 'Pipe', qty: 90, price: 10 }]],
  ['boxes', 'GRN-00001', [{ desc: 'Pipe', qty: 3, price: 330 }]],
  ['one sum with delivery', 'GRN-00001', [{ desc: 'Goods', qty: 1, price: 950 }]],
  ['one sum in dollars', 'GRN-00001', [{ desc: 'Goods', qty: 1, price: 240 }], 3.75],
  ['two deliveries in one sum', 'GRN-00001, GRN-00002', [{ desc: 'Goods', qty: 1, price: 1300 }]],
  ['goods whose cost the storekeeper did not know', 'GRN-00003', [{ desc: 'Bolt', qty: 5, price: 10 }]],
  ['goods that are still to come', undefined, [{ desc: 'Bolt', qty: 90, price: 10 }]],
  ['much more', undefined, [{ desc: 'Goods', qty: 1, price: 9000 }]],
  ['another delivery of the same item', undefined, [{ desc: 'Pipe', qty: 500, price: 10 }]],
  ['services', undefined, [{ desc: 'Pipe', qty: 90, price: 10, acc: '5203' }]],
  ['goods that were billed before they came', undefined, [{ desc: 'Pipe', qty: 90, price: 10, acc: '2107' }]],
])('a typed bill for %s names the receipts that may have brought them: %s', (_, named, typed, rate) => {
  openCompany((d) => d.contacts.push({ id: 'other', kind: 'supplier', code: 'S-002', ar: 'آخر', en: 'Other' }));
  const receive = (ct: string, item: string, qty: number, cost: number, date = TODAY) =>
    postStockDoc({ kind: 'grn', date, wh: 'WH-01', ct, lines: [{ item, qty, cost }] });
  receive('sup', 'PIPE', 90, 10);
  // With the 900 before it this makes 1,200, which is within a quarter of the 1,300 charged in one
  // sum. The 900 alone is 400 off, and 325 is the limit.
  receive('sup', 'PIPE', 30, 10);
  // Without a cost, pieces are compared instead of values, so this fits the bill for 5 bolts.
  receive('sup', 'BOLT', 5, 0);
  // It fits the bill for 90 bolts in item, quantity and price; the supplier alone rules it out.
  receive('other', 'BOLT', 90, 10);
  // It came after the day of the bill.
  receive('sup', 'PIPE', 60, 10, '2026-07-16');
  // Paid in cash long ago.
  receive('sup', 'BOLT', 90, 10, '2026-01-10');
  // The defaults come first, so a row can set its own account, as those for services and for goods
  // billed early do.
  const lines = typed.map((line) => ({ acc: '1108', tax: 'S', ...line })) as BillLine[];
  const question = receivedQuestion({ ct: 'sup', date: TODAY, lines }, rate);
  // Without a question the whole chain gives undefined, which is what the table holds for those
  // rows.
  expect(question?.match(/GRN-\d+/g)?.join(', ')).toBe(named);
});

/**
 * Worth 900 and 100. A sum of 1,100 spreads over them as 990 and 110, which is 11 for a pipe and
 * 110 for the bolt.
 */
const BOTH = 'PIPE 90 × 10, BOLT 1 × 100';
/**
 * The bolts have no value to take a share by, so their price can come just from a typed line for 5
 * pieces.
 */
const UNKNOWN = 'PIPE 90 × 10, BOLT 5 × 0';

test.each<[what: string, received: string, typed: string, charged: string, first?: Partial<BillLine>, waiting?: string]>([
  ['another price, without VAT', 'PIPE 90 × 10', 'Pipe 90 × 11', '90 × 11 Z', { tax: 'Z' }],
  ['beside freight, without an account', 'PIPE 90 × 10', 'Pipe 90 × 11, Freight 1 × 50', '90 × 11 S, 1 × 50 S', { acc: '' }],
  ['with as many free ones', 'PIPE 90 × 0, PIPE 90 × 10', 'Tubes 90 × 11', '90 × 0 S, 90 × 11 S'],
  ['under other names', 'PIPE 90 × 10, BOLT 90 × 50', 'Screws 90 × 51, Tubes 90 × 11', '90 × 11 S, 90 × 51 S'],
  ['in cartons', 'PIPE 90 × 10', 'Pipe 9 × 110', '90 × 11 S'],
  ['in cartons, beside others', BOTH, 'Pipe 9 × 110, Bolt 1 × 105', '1 × 105 S, 90 × 11 S'],
  ['in two lines', 'PIPE 90 × 10', 'Pipe 45 × 10, Pipe 45 × 12', '90 × 11 S'],
  ['in one sum', BOTH, 'Goods 1 × 1100', '90 × 11 S, 1 × 110 S'],
  ['in one sum under the name of one', BOTH, 'Bolt 1 × 1100', '90 × 11 S, 1 × 110 S'],
  ['in one sum, beside a free one', 'PIPE 90 × 10, BOLT 1 × 0', 'Goods 1 × 990', '90 × 11 S, 1 × 0 S'],
  ['in one sum, beside another receipt', BOTH, 'Goods 1 × 1100', '90 × 11 S, 1 × 110 S', {}, 'PIPE 90 × 10'],
  ['in one sum that may be for another receipt, too', BOTH, 'Goods 1 × 1100', '90 × 10 S, 1 × 100 S', {}, 'PIPE 12 × 10'],
  ['before all have come', 'PIPE 90 × 10', 'Pipe 100 × 10', '90 × 10 S', { item: 'PIPE', acc: '2107' }],
  ['no cost known, by quantity', UNKNOWN, 'Screws 5 × 2', '90 × 10 S, 5 × 2 S'],
  ['no cost known, by name', UNKNOWN, 'Tubes 5 × 7, Bolt 5 × 2', '90 × 10 S, 5 × 2 S'],
  ['no cost known, and two like it', UNKNOWN, 'Tubes 5 × 7, Screws 5 × 2', '90 × 10 S, 5 × 0 S'],
  ['no cost known, boxes', UNKNOWN, 'Bolt 1 × 10', '90 × 10 S, 5 × 0 S'],
  ['no cost known of a single item, boxes', 'BOLT 24 × 0', 'Bolt 2 × 240', '24 × 20 S'],
])('received goods cost what a typed bill charges: %s', (_, received, typed, charged, first, waiting) => {
  // takeReceipt also writes to form fields; a document that finds none lets it run without a page.
  vi.stubGlobal('document', { getElementById: () => null });
  openCompany();
  const receive = (goods: string): Readonly<StockDoc> => {
    const lines = linesIn(goods).map(({ desc, qty, price }) => ({ item: desc, qty, cost: price }));
    return postStockDoc({ kind: 'grn', date: TODAY, wh: 'WH-01', ct: 'sup', lines });
  };
  const receipt = receive(received);
  // A second receipt decides whether the bill is for the first alone. The typed 1,100 exceeds its
  // 1,000 by 100: less than half of a waiting 900, so the sum is spread, but more than half of a
  // waiting 120, so the costs stay.
  if (waiting) receive(waiting);
  // Just the line at index 0 takes the values of first, which override the defaults before it.
  const lines = linesIn(typed).map((line, at) => ({ ...line, tax: 'S', acc: '1108', ...(!at && first) }));
  setDOC({ kind: 'bill', lk: 'bill', ct: 'sup', lines });
  takeReceipt(receipt);
  // The order counts, too: lines matched with a typed one come before those that share the rest,
  // as in "1 × 105 S, 90 × 11 S".
  expect(DOC?.lines.map(({ qty, price, tax }) => `${qty} × ${price} ${tax}`).join(', ')).toBe(charged);
});
