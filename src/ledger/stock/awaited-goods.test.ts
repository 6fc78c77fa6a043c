import { beforeEach, describe, expect, test } from 'vitest';
import { S } from '../../kernel/state.ts';
import { bal, invGL, typeTotal } from '../balances/balances.ts';
import { approveBill, saveBill, voidBill } from '../documents/bills.ts';
import { issueSale, newCreditNoteFrom, saveSale } from '../documents/sales.ts';
import { sale, stockDoc } from '../lookups.ts';
import { r2, sum } from '../money.ts';
import { checkBooks } from '../rules/check-books.ts';
import { reconcile } from '../testing/reconcile.ts';
import { openCompany, refusal, refusedAfter, TODAY } from '../testing/testing.ts';
import { assignGoods, inTransit, ownersOf, undelivered, unreceived } from './awaited-goods.ts';
import { cancelStockDoc, postStockDoc, type StockInput, stockMap, unbilledDocs } from './stock.ts';

beforeEach(() => {
  openCompany();
});

const date = '2026-07-01';
const buy = (acc: string): string =>
  approveBill(saveBill({ ct: 'sup', date, lines: [{ desc: 'Pipes', qty: 10, price: 30, tax: 'S', acc }] }).id).id;
const move = (kind: 'grn' | 'dn', qty: number, more: Partial<StockInput> = {}): string =>
  postStockDoc({
    kind,
    date,
    wh: 'WH-01',
    ct: kind === 'grn' ? 'sup' : 'cust',
    lines: [{ item: 'PIPE', qty, cost: 30 }],
    ...more,
  }).id;
const sell = (qty: number): string =>
  issueSale(saveSale({ ct: 'cust', date, lines: [{ item: 'PIPE', desc: 'Pipe', qty, price: 50, tax: 'S', acc: '' }] }).id).id;
const awaited = (invoice: string): number[] => undelivered(sale(invoice) as never).map(({ qty }) => qty);
const profit = (): number => r2(typeTotal('revenue') - typeTotal('expense'));

/** What the goods are worth, in stock and on the account. */
const worth = (): [stock: number, account: number] => [sum([...stockMap().values()], ({ value }) => value), invGL()];
const expectSound = (): void => expect([reconcile(TODAY), checkBooks(S)]).toEqual([{}, []]);

describe('goods that are billed before they come in', () => {
  test.each(['1108', '2107'])('on account %s belong to their bill once they are received', (account) => {
    const billed = buy(account);
    const first = move('grn', 4, { billed });
    expect(unreceived(S.bills[0] as never)).toBe(180);
    expect(worth()).toEqual([120, 120 + inTransit(TODAY)]);
    move('grn', 6, { billed });
    expect([worth(), bal('2107'), unbilledDocs('grn')]).toEqual([[300, 300], 0, []]);
    expectSound();
    expect(refusal(() => move('grn', 1, { billed }))).toBe(
      'The goods of bill BIL-00001 have already come in, or the bill is cancelled',
    );
    cancelStockDoc(first);
    expect(unreceived(S.bills[0] as never)).toBe(120);
  });

  test('a bill can be cancelled as long as the value of the stock does not rest on it', () => {
    const [onInventory, onReceipts] = [buy('1108'), buy('2107')];
    const receipt = move('grn', 10, { billed: onInventory });
    move('grn', 10, { billed: onReceipts });
    expect(refusal(() => voidBill(onInventory))).toBe(
      'The goods of this bill are in stock with receipt GRN-00001. Cancel the receipt first',
    );
    voidBill(onReceipts);
    cancelStockDoc(receipt);
    voidBill(onInventory);
    expect(unbilledDocs('grn')).toHaveLength(1);
    expect(worth()).toEqual([300, 300]);
    expectSound();
  });

  test('a receipt that was entered by itself can be assigned to the bill', () => {
    const [receipt, billed] = [move('grn', 10), buy('2107')];
    expect(ownersOf(stockDoc(receipt) as never).map(({ id }) => id)).toEqual([billed]);
    assignGoods(receipt, billed);
    expect([unbilledDocs('grn'), bal('2107')]).toEqual([[], 0]);
    expect(refusal(() => assignGoods(receipt, billed))).toBe('The document has changed. Open it again');
    expectSound();
  });
});

describe('goods that are invoiced before they leave', () => {
  beforeEach(() => {
    move('grn', 10);
  });

  test('cost reaches the profit with the delivery, which is never invoiced again', () => {
    const invoiced = sell(5);
    expect([awaited(invoiced), profit()]).toEqual([[5], 250]);
    const delivery = move('dn', 2, { invoiced });
    expect([awaited(invoiced), profit(), unbilledDocs('dn')]).toEqual([[3], 190, []]);
    expect(refusal(() => move('dn', 4, { invoiced }))).toBe('Invoice INV-00001 has 3 of Pipe left to deliver');
    move('dn', 3, { invoiced });
    expect([awaited(invoiced), profit(), worth()]).toEqual([[], 100, [150, 150]]);
    cancelStockDoc(delivery);
    expect(awaited(invoiced)).toEqual([2]);
    expectSound();
  });

  test('an earlier delivery can be assigned to the invoice; a full credit frees it', () => {
    const [tooMany, delivery, invoiced] = [move('dn', 6), move('dn', 3), sell(5)];
    expect([tooMany, delivery].map((id) => ownersOf(stockDoc(id) as never).length)).toEqual([0, 1]);
    assignGoods(delivery, invoiced);
    expect(awaited(invoiced)).toEqual([2]);
    issueSale(saveSale(newCreditNoteFrom(invoiced)).id);
    expect([awaited(invoiced), unbilledDocs('dn')]).toEqual([[], [tooMany, delivery].map(stockDoc)]);
    cancelStockDoc(delivery);
    expect(worth()).toEqual([120, 120]);
    expectSound();
  });

  test('two people cannot deliver the same invoice, nor receive the same bill', () => {
    const [invoiced, billed] = [sell(5), buy('1108')];
    const twice = (run: () => unknown): string[] => refusedAfter(run, run);
    expect(twice(() => move('dn', 5, { invoiced }))).toEqual(['delivered']);
    expect(twice(() => move('grn', 10, { billed }))).toEqual(['receipt of a bill']);
    expect(
      refusedAfter(
        () => voidBill(billed),
        () => move('grn', 10, { billed }),
      ),
    ).toEqual(['received on account']);
  });
});
