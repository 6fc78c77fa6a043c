/*
 * Exercises what happens when the till sells goods whose receipt isn't in the books yet, with real
 * postings in a company set up afresh for each test. The helpers sell, receive, credit and count
 * through the same functions as the program. A sale without stock stays waiting, and any later
 * document that brings the goods into the warehouse of the till may serve it. The table checks
 * quantity, value, cost of sales and what still waits after a sequence of steps. The two tests
 * after it follow serial numbers and deliveries that were lost to another one, and there each step
 * builds on the stock that the previous one left.
 */
import { beforeAll, beforeEach, expect, test } from 'vitest';
import type { Lost } from '../../cloud/merging/replica.rules.ts';
import { keep } from '../../kernel/atomic.ts';
import { setClock } from '../../kernel/clock.ts';
import { GATE, S } from '../../kernel/state.ts';
import { bal } from '../../ledger/balances/balances.ts';
import { issueSale, newCreditNoteFrom, saveSale } from '../../ledger/documents/sales.ts';
import { cancelVoucher } from '../../ledger/documents/vouchers.ts';
import { role } from '../../ledger/lookups.ts';
import type { Item, Sale, StockDoc, StockDocLine } from '../../ledger/records.ts';
import { checkBooks } from '../../ledger/rules/check-books.ts';
import { undelivered } from '../../ledger/stock/awaited-goods.ts';
import { returnable } from '../../ledger/stock/returned-goods.ts';
import { cancelStockDoc, itemQty, itemValue, postStockDoc, type StockInput } from '../../ledger/stock/stock.ts';
import { reconcile } from '../../ledger/testing/reconcile.ts';
import { as, newUser, openCompany, refusal } from '../../ledger/testing/testing.ts';
import { defaultRoles, defaultRules } from '../../tenancy/roles.rules.ts';
import { addScan, install as counts, createCount, finishCount, postCount } from '../../warehouse/counts/counts.ts';
import { serialsAt } from '../../warehouse/tracking/slots.ts';
import { install as tracking } from '../../warehouse/tracking/tracking.ts';
import { posSell } from './till.ts';
import { deliverAgain, install } from './waiting-sales.ts';

// The handlers go in once for all tests. Without the last of them, posting a receipt wouldn't
// serve the waiting sales, and cancelling one wouldn't take their deliveries back.
beforeAll(() => {
  tracking();
  counts();
  install();
});

/**
 * A date without its last digit: day 0 gives 2026-07-10 and day 5 gives 2026-07-15, so a day has
 * to be a single digit.
 */
const DAY = '2026-07-1';
/** The day in July on which the steps of a case happen, and how many have been taken: each takes a minute. */
let [day, steps] = [0, 0];
/**
 * Moves the clock and the default date of receipts, but not what has been entered before.
 */
const on = (next: number): void => {
  day = next;
};

// Selling without stock is switched on here, as most cases start with an empty warehouse. The
// approval rules are emptied so that no delivery is held back unless a case sets its own.
beforeEach(() => {
  openCompany((d) => {
    d.settings.pos = { neg: true };
    Object.assign(d.items[0] as Item, { cost: 4 });
    d.roles = defaultRoles();
    d.approvalRules = [];
    d.users = d.roles.map(({ id }) => newUser(id));
  });
  as('admin');
  [day, steps] = [0, 0];
  // Each reading of the clock gives a later minute. The order of sales, scans and receipts is
  // decided by comparing these times, so two equal ones would blur what came first.
  setClock(() => Date.parse(`${DAY}${day}T08:00:00Z`) + ++steps * 60_000);
});

const sell = (qty: number, item = 'PIPE'): Sale =>
  posSell({ cart: [{ item, desc: item, qty, price: 50, disc: 0, tax: 'S', acc: '' }], ct: '', pay: 'cash', disc: 0 });
/**
 * Fields in line are added to the only line, while the other extra fields replace those of the
 * document. A caller that gives lines therefore replaces the whole line, and its qty and cost no
 * longer matter.
 */
const receive = (qty: number, cost: number, more: Partial<StockInput> & { line?: Partial<StockDocLine> } = {}): StockDoc => {
  const { line, ...head } = more;
  return postStockDoc({
    kind: 'grn',
    date: DAY + day,
    wh: 'WH-01',
    ct: 'sup',
    lines: [{ item: 'PIPE', qty, cost, ...line }],
    ...head,
  });
};
/**
 * The posted vouchers allocated to the invoice are cancelled first, then the note is issued. The
 * quantity goes on every line of the note, so 1 on an invoice for a line of 3 credits one piece
 * and leaves two sold.
 */
function credit(invoice: Sale, qty: number): void {
  for (const { id, alloc = [], status } of S.vouchers) if (alloc[0]?.doc === invoice.id && status === 'posted') cancelVoucher(id);
  const note = newCreditNoteFrom(invoice.id);
  issueSale(saveSale({ ...note, lines: note.lines.map((line) => ({ ...line, qty })) }).id);
}
/**
 * What is passed as meanwhile happens after the scan but before the count is finished and posted.
 * A sale made then is newer than the count and still waits for its goods, while one made before
 * the scan counts as settled by it.
 */
const count = (found: number, meanwhile = (): unknown => undefined): void => {
  const { id } = createCount({ wh: 'WH-01', cat: '', note: '', blind: false, zero: true, byBin: false });
  addScan(id, { item: 'PIPE', qty: found });
  meanwhile();
  finishCount(id);
  postCount(id);
};

/** What is left of the pipes, what they are worth, what the sold ones cost, and how many sales still wait for. */
type Result = [qty: number, value: number, cost: number, waiting: number];

// Quantities and costs are chosen so that the price of each delivery shows. In the second case 2
// of 5 leave at once at 4, and the other 3 leave from the receipt at 5: the cost is 8 + 15 = 23,
// and 7 pieces worth 35 remain. In the third, 3 leave at 4 and 2 at 5, which makes 22.
test.each<[what: string, steps: () => unknown, result: Result]>([
  ['one sale', () => [sell(3), receive(10, 4)], [7, 28, 12, 0]],
  ['a sale of more than there was', () => [receive(2, 4), sell(5), receive(10, 5)], [7, 35, 23, 0]],
  ['a receipt in parts', () => [sell(5), receive(3, 4), receive(10, 5)], [8, 40, 22, 0]],
  ['several sales, of which the oldest come first', () => [sell(2), sell(3), sell(4), receive(6, 4)], [0, 0, 24, 3]],
  ['a receipt in another warehouse', () => [sell(3), receive(10, 4, { wh: 'WH-02' })], [10, 40, 0, 3]],
  [
    'a transfer from there',
    () => [
      sell(3),
      receive(10, 4, { wh: 'WH-02' }),
      postStockDoc({ kind: 'trn', date: DAY + day, wh: 'WH-02', wh2: 'WH-01', lines: [{ item: 'PIPE', qty: 5 }] }),
    ],
    [7, 28, 12, 0],
  ],
  ['a sale before a count', () => [sell(3), count(2), receive(10, 4)], [12, 48, 0, 3]],
  ['a sale before a count, during which the receipt is entered', () => [sell(3), count(7, () => receive(10, 4))], [7, 28, 12, 0]],
  ['a sale between the scan and its posting', () => [receive(1, 4), count(8, () => sell(3)), receive(10, 4)], [15, 60, 12, 0]],
  [
    'goods that came back between the scan and its posting, when one was missing',
    () => [
      receive(5, 4),
      count(4, () => {
        // Both pieces are delivered and credited after the scan, so they must not disturb the
        // count of 4 against 5 in the books.
        credit(sell(2), 2);
        // The credit note was saved last, so it stands at the end of the sales.
        const note = S.sales.at(-1) as Sale;
        // The return names its credit note, which keeps it from passing for an adjustment that
        // settles earlier sales. The 2 pieces bring the stock back to 5, and the count then takes
        // off the missing one.
        return receive(0, 0, { kind: 'adj', creditNote: note.id, lines: returnable(note) });
      }),
    ],
    [4, 16, 0, 0],
  ],
  ['a sale before an adjustment', () => [sell(3), receive(2, 4, { kind: 'adj' }), receive(10, 4)], [12, 48, 0, 3]],
  ['opening stock of an earlier day', () => [on(5), sell(3), receive(10, 4, { kind: 'adj', date: `${DAY}0` })], [7, 28, 12, 0]],
  [
    'deliveries that need an approval',
    () => {
      // Only deliveries need an approval here, from a value of 10. The one for 3 pieces is worth
      // 12 and is passed over, but the next sale is still served: its 2 pieces are worth 8.
      keep(S).approvalRules = defaultRules().map((rule) => ({ ...rule, enabled: rule.type === 'dn', min: 10 }));
      return [sell(3), sell(2), receive(10, 4)];
    },
    [8, 32, 8, 3],
  ],
  ['a sale that was credited', () => [credit(sell(3), 3), receive(10, 4)], [10, 40, 0, 0]],
  ['a sale of which one piece was credited', () => [credit(sell(3), 1), receive(10, 4)], [8, 32, 8, 0]],
  [
    'a till that no longer sells without stock',
    () => {
      // The setting matters when a sale is made, not when its goods arrive, so this one is still
      // delivered.
      sell(3);
      keep(S.settings).pos = {};
      receive(10, 4);
    },
    [7, 28, 12, 0],
  ],
  [
    'goods with lots',
    () => {
      // The 2 expired pieces are left out of what can be delivered, so the first receipt serves
      // nobody. After the second, 12 - 2 = 10 are available and the 3 sold ones leave, which
      // leaves 9.
      Object.assign(keep(S.items[0] as Item), { track: 'lot' });
      sell(3);
      receive(2, 4, { line: { lot: 'OLD', exp: '2020-01-01' } });
      receive(10, 4, { line: { lot: 'NEW', exp: '2099-01-01' } });
    },
    [9, 36, 12, 0],
  ],
  [
    'units with serial numbers, which somebody has to choose',
    () => {
      // Sold before the item had serial numbers, so the invoice names no unit and none is picked
      // for it.
      sell(1);
      Object.assign(keep(S.items[0] as Item), { track: 'serial' });
      receive(2, 4, { line: { sns: ['S1', 'S2'] } });
    },
    [2, 8, 0, 1],
  ],
  [
    'a receipt that is cancelled and entered again at another cost',
    () => [sell(3), sell(2), cancelStockDoc(receive(10, 48).id), receive(10, 4)],
    [5, 20, 20, 0],
  ],
  [
    'a receipt that can no longer be cancelled, as more was sold since',
    () => {
      // Cancelling first takes back the late delivery of 3, but the piece sold afterwards left
      // with the delivery of its own sale, which stays. Only 9 of 10 would be there, so it is
      // refused, and the take-back is undone with it: 6 remain.
      sell(3);
      const { id } = receive(10, 4);
      sell(1);
      expect(refusal(() => cancelStockDoc(id))).toMatch('already issued');
    },
    [6, 24, 16, 0],
  ],
])('%s', (_, run, [qty, value, cost, waiting]) => {
  // Each case ends with consistent books as well as the expected figures, so a delivery that moved
  // goods without their cost would show.
  run();
  const open = S.sales.flatMap(undelivered).reduce((sum, goods) => sum + goods.qty, 0);
  expect([itemQty('PIPE'), itemValue('PIPE'), bal(role('cogs')), open]).toEqual([qty, value, cost, waiting]);
  expect([checkBooks(S), reconcile('2999-12-31')]).toEqual([[], {}]);
});

test('units that were sold before their receipt leave with their serial numbers, and no other number sells so', () => {
  Object.assign(keep(S.items[0] as Item), { track: 'serial' });
  // One line for all given units, with as many pieces as serial numbers.
  const units = (...sns: string[]): Sale =>
    posSell({
      cart: [{ item: 'PIPE', desc: 'Pipe', qty: sns.length, price: 50, disc: 0, tax: 'S', acc: '', sns }],
      ct: '',
      pay: 'cash',
      disc: 0,
    });
  receive(1, 4, { line: { sns: ['S1'] } });
  // With others in stock, it is more likely mistyped.
  expect(refusal(() => units('S2'))).toBe('Serial S2 is not in Main warehouse');
  // A unit delivered with its sale is named on the delivery. Only a line that still waits keeps
  // its numbers on the invoice, where the later receipt finds them.
  expect(units('S1').lines[0]).not.toHaveProperty('sns');
  expect([units('S2'), units('S3')].map(({ lines }) => lines[0]?.sns)).toEqual([['S2'], ['S3']]);
  // S1 has been delivered and is in no warehouse, while S2 is on a sale that still waits. Either
  // is enough to refuse it.
  for (const sold of ['S1', 'S2']) expect(refusal(() => units(sold))).toContain(`Serial ${sold} is already sold`);
  const receipt = receive(3, 48, { line: { sns: ['S2', 'S3', 'S4'] } });
  expect(GATE.msg).toBe('Posted. Pieces delivered at once to earlier sales: 2');
  // Others in stock don't keep it from being cancelled and entered again.
  receive(2, 5, { line: { sns: ['S5', 'S6'] } });
  // For serial numbers the deliveries to take back are found by the units of the receipt, not by
  // the quantity in stock, so S5 and S6 make no difference. The second receipt costs 5 a piece: S1
  // at 4 with S2 and S3 at 5 gives 14.
  cancelStockDoc(receipt.id);
  receive(3, 5, { line: { sns: ['S2', 'S3', 'S4'] } });
  expect([serialsAt('PIPE').map(({ sn }) => sn), itemValue('PIPE'), bal(role('cogs'))]).toEqual([['S4', 'S5', 'S6'], 15, 14]);
  units('S4', 'S5', 'S6');
  // One that came back sells again, and one whose transfer isn't entered yet leaves with it.
  credit(units('S9'), 1);
  receive(1, 5, { wh: 'WH-02', line: { sns: ['S10'] } });
  // Neither unit is in the warehouse of the till, so the sale waits for both. The transfer then
  // serves it in part, with S10 alone.
  units('S9', 'S10');
  postStockDoc({ kind: 'trn', date: DAY + day, wh: 'WH-02', wh2: 'WH-01', lines: [{ item: 'PIPE', qty: 1, sns: ['S10'] }] });
  expect(itemQty('PIPE')).toBe(0);
  // One of two that comes back while the other still waits stays.
  const both = units('S11', 'S12');
  receive(1, 5, { line: { sns: ['S11'] } });
  // S11 has been delivered to this sale before, so its return must not send it out again. S12,
  // received afterwards, still leaves.
  credit(both, 1);
  const [back] = returnable(S.sales.at(-1) as Sale);
  receive(0, 0, { kind: 'adj', creditNote: S.sales.at(-1)?.id, lines: [{ ...back, sns: ['S11'] } as StockDocLine] });
  receive(1, 5, { line: { sns: ['S12'] } });
  expect(serialsAt('PIPE').map(({ sn }) => sn)).toEqual(['S11']);
  units('S11');
  // Nobody has said which of two came back.
  credit(units('S7', 'S8'), 1);
  // Both units fit the sale, but only one piece is still owed. Two candidates for one piece are
  // left for somebody to choose, so both stay in stock.
  receive(2, 5, { line: { sns: ['S7', 'S8'] } });
  expect(itemQty('PIPE')).toBe(2);
  expect([checkBooks(S), reconcile('2999-12-31')]).toEqual([[], {}]);
});

test('of two deliveries at once, the refused one leaves its goods to the next sale', () => {
  // As little of a lost change as deliverAgain reads: one stock document that is new, as it has no
  // state before.
  const lost = (after: StockDoc | undefined) => ({ changeset: { records: [{ list: 'stockDocs', after }] } }) as unknown as Lost;
  sell(3);
  sell(2);
  receive(10, 4);
  const [first, second] = S.stockDocs.slice(-2);
  cancelStockDoc(second?.id ?? '');
  // The sale of the cancelled delivery waits for the same 2 pieces again, so repeating it would
  // meet the same refusal. The sale of the first has its 3 already, so the goods go to the other
  // one and 7 becomes 5.
  expect([deliverAgain(lost(second)), itemQty('PIPE')]).toEqual([false, 7]);
  expect([deliverAgain(lost(first)), itemQty('PIPE')]).toEqual([true, 5]);
  // The delivery of a sale at another till is lost together with its invoice.
  sell(1);
  const sold = S.stockDocs.at(-1) as StockDoc;
  // The first is the delivery its sale was made with, and the second names an invoice that isn't
  // in the books. Neither is a late delivery to repeat.
  expect([sold, { ...sold, invoiced: 'lost' }].map((delivery) => deliverAgain(lost(delivery)))).toEqual([false, false]);
});
