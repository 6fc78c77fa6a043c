import { expect, test } from 'vitest';
import type { BankLine } from '../../src/intake/bank/bank.rules.ts';
import { addStatement, newLines } from '../../src/intake/bank/bank-import.ts';
import { S, setP, type User } from '../../src/kernel/state.ts';
import { issueSale, saveSale } from '../../src/ledger/documents/sales.ts';
import { postVoucher } from '../../src/ledger/documents/vouchers.ts';
import { acc, openBooks } from '../../src/ledger/lookups.ts';
import { normLines, postDraft, saveJournalDraft } from '../../src/ledger/posting/posting.ts';
import { voucherLines } from '../../src/ledger/posting/voucher-entry.ts';
import type { Account, ItemCategory, JournalLine, Voucher } from '../../src/ledger/records.ts';
import { postStockDoc } from '../../src/ledger/stock/stock.ts';
import { NO_COST_ACCOUNT } from '../../src/trading/landed-costs/landed-costs.rules.ts';
import { ldClr, postLandedCosts } from '../../src/trading/landed-costs/landed-costs.ts';
import { Page } from '../testing/page.ts';
import { demo } from '../testing/testing.ts';

/**
 * Uploads that no page of the application sends, made with plain requests and the sign-ins of the demonstration.
 * Each row names the role, what it uploads, and the refusal. The books stay as they are.
 */

setP({ lang: 'en', theme: 'auto', view: 'auto' });
const server = await demo();
const date = '2026-07-01';

type Role = 'admin' | 'cfo' | 'accountant' | 'sales' | 'store' | 'hr' | 'auditor';

async function open(role: Role): Promise<Page> {
  const somebody = await server.as(role);
  return new Page(somebody, (await somebody.call('GET /api/bootstrap')).me as User).load();
}

const invoice = (price: number) =>
  saveSale({ kind: 'inv', ct: 'cust', date, lines: [{ desc: 'x', qty: 1, price, tax: 'S', acc: '4101' }] });
const journal = (debit: string, credit: string, amount: number) =>
  saveJournalDraft({
    date,
    memo: 'x',
    lines: [
      { acc: debit, dr: amount, cr: 0 },
      { acc: credit, dr: 0, cr: amount },
    ] as JournalLine[],
  });

const receipt = (amount: number, more: Partial<Voucher> = {}) =>
  postVoucher({ kind: 'rcpt', date, method: '1102', ct: 'cust', amount, ...more });
/** Sells one pipe for 100 at the till. */
function sellAtTill(delivered = 1, paid = 100, more: Partial<Voucher> = {}): void {
  const dn = postStockDoc({ kind: 'dn', date, wh: 'WH-01', ct: 'cust', lines: [{ item: 'PIPE', qty: delivered }] }).id;
  const line = { item: 'PIPE', desc: 'x', qty: 1, price: 100, tax: 'Z', acc: '4101' };
  const posPay = { cash: 100, card: 0, recv: 100, change: 0, by: 'sales' };
  const { id } = issueSale(saveSale({ kind: 'inv', ct: 'cust', date, dn, pos: true, posPay, lines: [line] }).id);
  if (paid) receipt(paid, { pos: 'cash', alloc: [{ doc: id, amt: Math.min(paid, 100) }], ...more });
}
/** Adds a fee to a posted receipt, as no page does. */
function addFee(voucher: Voucher, fee: number): void {
  voucher.fee = fee;
  const entry = S.entries.find(({ id }) => id === voucher.je);
  if (entry) entry.lines = normLines(voucherLines(voucher, openBooks));
}
/** Allocates costs, then takes them from another account. */
function landFrom(account: string): void {
  const { costs, je } = postLandedCosts({
    date,
    grns: [S.stockDocs[0]?.id ?? ''],
    basis: 'value',
    costs: [{ d: 'x', acc: ldClr(), amt: 50 }],
  });
  for (const line of [...costs, ...(S.entries.find(({ id }) => id === je)?.lines ?? [])])
    if (line.acc === ldClr()) line.acc = account;
}
/** Writes goods off from a category whose inventory account is the bank. */
function takeGoodsFromBank(): void {
  Object.assign(S.itemCats[0] as ItemCategory, { invAcc: '1102' });
  postStockDoc({ kind: 'adj', date, wh: 'WH-01', lines: [{ item: 'PIPE', qty: -1 }] });
}

// A whole document is stored as it is: the company has traded before.
const books = await open('admin');
books.work(() => {
  S.contacts.push(
    { id: 'cust', kind: 'customer', code: 'C-1', ar: 'عميل', en: 'Customer' },
    { id: 'sup', kind: 'supplier', code: 'S-1', ar: 'مورد', en: 'Supplier' },
  );
  S.items.push({ id: 'PIPE', code: 'PIPE', ar: 'أنبوب', en: 'Pipe', type: 'stock' });
  postStockDoc({ kind: 'grn', date, wh: 'WH-01', ct: 'sup', lines: [{ item: 'PIPE', qty: 100, cost: 50 }] });
  issueSale(invoice(100).id);
  addStatement(newLines('1102', [{ date, desc: 'TRF FEE', ref: '', amt: -5.75 }]), { name: 'statement.csv' });
});
expect(await books.send({ version: books.version, data: books.books })).toEqual([200]);

const NO_RIGHT = 'You do not have permission for this action';
const INVALID = 'The data sent is not valid. Check it and try again';

// biome-ignore format: a table
test.each<[who: Role, what: string, work: () => unknown, refusal: string]>([
  ['sales', 'an invoice that waits for nobody', () => issueSale(invoice(100).id), NO_RIGHT],
  ['accountant', 'a journal entry', () => postDraft(journal('5202', '1102', 100).id), NO_RIGHT],
  ['hr', 'a payment to a supplier', () => postVoucher({ kind: 'pay', date, method: '1102', ct: 'sup', amount: 10 }), NO_RIGHT],
  ['sales', 'a receipt', () => receipt(10), NO_RIGHT],
  ['accountant', 'a receipt of 10 with a fee of 90,000', () => addFee(receipt(10), 90_000), 'The bank fee must be lower than the amount of the voucher'],
  ['sales', 'a sale at the till that nobody has paid', () => sellAtTill(1, 0), NO_RIGHT],
  ['sales', 'a sale at the till that is paid in part', () => sellAtTill(1, 40), NO_RIGHT],
  ['sales', 'a sale at the till with more money than it cost', () => sellAtTill(1, 900), NO_RIGHT],
  ['sales', 'a sale at the till with a bank fee', () => sellAtTill(1, 100, { fee: 99 }), NO_RIGHT],
  ['sales', 'a sale at the till with more goods than were sold', () => sellAtTill(50), NO_RIGHT],
  ['sales', 'a receipt at the till for an invoice of before', () => receipt(100, { pos: 'cash', alloc: [{ doc: S.sales[0]?.id ?? '', amt: 100 }] }), NO_RIGHT],
  ['sales', 'a delivery', () => postStockDoc({ kind: 'dn', date, wh: 'WH-01', ct: 'cust', lines: [{ item: 'PIPE', qty: 1 }] }), NO_RIGHT],
  ['store', 'landed costs that the bank pays', () => landFrom('1102'), NO_COST_ACCOUNT[1]],
  ['store', 'landed costs that a customer pays', () => landFrom('1103'), NO_COST_ACCOUNT[1]],
  ['store', 'goods that the bank pays', takeGoodsFromBank, 'Only receipts and payments move money'],
  ['sales', 'the bank statement without its lines', () => { S.bankLines = []; }, NO_RIGHT],
  ['sales', 'a bank line that is done', () => Object.assign(S.bankLines[0] as BankLine, { status: 'ignored' }), NO_RIGHT],
  ['sales', 'a cash account of its own', () => S.accounts.push({ ...(acc('1101') as Account), code: '1199', role: null }), NO_RIGHT],
  ['sales', 'the prices of storage', () => Object.assign(S.settings, { wms: { rates: { ambient: 0, chilled: 0, frozen: 0 }, handIn: 0, handOut: 0, min: 0 } }), NO_RIGHT],
  ['hr', 'a reminder to a customer', () => S.reminders.push({ id: 'x', ct: 'cust', kind: 'rem', at: '', by: 'hr', via: 'wa' }), NO_RIGHT],
  ['admin', 'a member with an invented name', () => Object.assign(S, { notes: 'x' }), INVALID],
])('%s uploads %s', async (who, _, work, refusal) => {
  const page = await open(who);
  const { base } = page;
  page.work(work);
  expect((await page.send())[1]).toContain(refusal);
  expect((await open('admin')).books).toEqual(base);
});

test('a sound sale at the till takes the right to create it, and no more', async () => {
  const page = await open('sales');
  page.work(() => sellAtTill());
  expect([await page.send(), page.refused]).toEqual([[200], []]);
});
