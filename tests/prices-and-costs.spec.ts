/*
 * Follows prices and costs from one document to the next: from price lists and orders into
 * invoices, and from receipts, bills and freight into the value of the stock. The tests share the
 * contacts and the item PIPE that change adds, except the one with the long price list, which
 * brings its own items. Where earlier documents are needed, setS makes the data current and the
 * ledger functions post into it while the books are prepared; the other steps go through the
 * forms. Stock values are read from the row of PIPE, and such a figure depends on every movement
 * before it.
 */
import { expect, type Locator, test } from '@playwright/test';
import { setS } from '../src/kernel/state.ts';
import { addDays, todayISO } from '../src/ledger/dates.ts';
import { approveBill, saveBill } from '../src/ledger/documents/bills.ts';
import type { CompanyData } from '../src/ledger/records.ts';
import { postStockDoc } from '../src/ledger/stock/stock.ts';
import { saveOrder } from '../src/trading/orders/orders.ts';
import { openBooks } from './books.ts';
import { button, scan } from './steps.ts';

/**
 * Adds a customer, a supplier and a stock item to the books. The amounts expected below build on
 * them: PIPE has a price of 10 of its own, and its tax S comes to 15 percent.
 */
const change = ({ contacts, items }: CompanyData): void => {
  contacts.push(
    { id: 'cust', kind: 'customer', code: 'C-001', ar: 'برج الخليج', en: 'Gulf Tower', terms: 30 },
    { id: 'sup', kind: 'supplier', code: 'S-001', ar: 'مصنع الأنابيب', en: 'Pipe Works' },
  );
  items.push({ id: 'PIPE', code: 'PIPE', ar: 'أنبوب', en: 'Pipe', type: 'stock', active: true, price: 10, tax: 'S' });
};

/** The list of items is filled when it gets the focus. */
async function chooseItem(list: Locator): Promise<void> {
  await list.focus();
  await list.selectOption('PIPE');
}

test('an invoice takes its prices from the list of the customer', async ({ page }) => {
  await openBooks(page, 'pricelists', { change });
  await button(page, 'Price list').click();
  await page.getByLabel('Name', { exact: false }).first().fill('جملة');
  await chooseItem(page.getByLabel('Item', { exact: true }));
  await page.getByLabel('Price', { exact: true }).fill('9');
  // A second row for the same item makes a price step: 9 for small quantities and 8 from 100
  // pieces on. From here on last() points at the new row.
  await button(page, 'Item price').click();
  await chooseItem(page.getByLabel('Item', { exact: true }).last());
  await page.getByLabel('From qty').last().fill('100');
  await page.getByLabel('Price', { exact: true }).last().fill('8');
  // Ties the list to this customer. If the link were lost, the invoice would show 10, the price of
  // the item itself, instead of 9.
  await page.getByLabel('Gulf Tower').check();
  await button(page, 'Save').click();
  await expect(page.getByRole('row', { name: /PL-001/ })).toContainText('Live');

  await page.goto('/local.html#sales');
  await button(page, 'New invoice').click();
  await page.getByRole('dialog').getByLabel('Customer').first().selectOption('cust');
  await chooseItem(page.getByLabel('Item, line 1'));
  await expect(page.getByLabel('Price, line 1')).toHaveValue('9');
  await page.getByLabel('Qty, line 1').fill('100');
  // Leaving the field ends the entry of the quantity. With 100 pieces the step is reached, and the
  // price has to go from 9 to 8 without being typed.
  await page.getByLabel('Qty, line 1').blur();
  await expect(page.getByText("Price from the customer's price list")).toBeVisible();
  await expect(page.getByLabel('Price, line 1')).toHaveValue('8');
  // 100 × 8 is 800, and 15 percent tax adds 120.
  await expect(page.locator('#ltot')).toContainText('920.00');
});

test('one price in a long list is found and changed, and all others stay as they are', async ({ page }) => {
  // The dialog shows 100 lines at first, so with 150 rows N140 lies outside them. A save that
  // collected just the visible lines would lose the others.
  const rows = Array.from({ length: 150 }, (_, n) => ({ item: `N${n}`, min: 1, price: 5 }));
  const list = { id: 'PL', code: 'PL-001', ar: 'جملة', en: 'Wholesale', adj: 0, from: '', to: '', active: true, rows };
  await openBooks(page, 'pricelists', {
    change(d) {
      d.items = rows.map(({ item: id }, n) => ({ id, code: id, ar: `قطعة ${n}`, en: `Part ${n}`, type: 'stock', active: true }));
      d.priceLists = [list];
    },
  });
  // Reads the rows that were written to the storage of the browser, not those on the screen. The
  // callers poll it, because the click on Save may return before the data is written.
  const saved = () => page.evaluate(() => JSON.parse(localStorage.getItem('tarqel.company.C1') ?? '').priceLists[0].rows);
  const prices = page.getByLabel('Price', { exact: true });
  const open = () => page.getByRole('row', { name: /PL-001/ }).click();

  await open();
  await expect(prices).toHaveCount(100);
  await page.getByRole('searchbox', { name: 'Search lines…' }).fill('part 140');
  await expect(prices).toHaveCount(1);
  await prices.fill('7');
  await button(page, 'Save').click();
  // Compares the complete list in its order: the typed 7 must arrive as a number in N140, and the
  // other 149 rows must be unchanged although the search had hidden them.
  await expect.poll(saved).toEqual(rows.map((row) => (row.item === 'N140' ? { ...row, price: 7 } : row)));

  await open();
  await button(page, /Show more/).click();
  await expect(prices).toHaveCount(150);
  await page.getByRole('button', { name: 'Remove line' }).first().click();
  await button(page, 'Save').click();
  await expect.poll(async () => (await saved()).length).toBe(149);
});

test('freight is added to the cost of received goods, and taken back', async ({ page }) => {
  await openBooks(page, 'grn', { change });
  await button(page, 'Goods receipt').click();
  await page.getByLabel('Supplier').selectOption('sup');
  await chooseItem(page.getByLabel('Item, line 1'));
  await page.getByLabel('Qty, line 1').fill('100');
  await page.getByLabel('Unit cost, line 1').fill('6');
  await page.locator('[data-a=sdsave]').click();
  await page.keyboard.press('Escape');

  await page.goto('/local.html#landed');
  await button(page, 'Allocate landed costs').click();
  await page.getByLabel(/GRN-00001/).check();
  await page.getByLabel('Amount').fill('150');
  // The receipt is worth 100 × 6 = 600. With 150 of freight that makes 750, or 7.50 for each
  // piece.
  await expect(page.locator('#ldpv')).toContainText('7.50');
  await button(page, 'Allocate and post').click();
  await page.getByRole('row', { name: /LC-00001/ }).click();
  await button(page, 'Cancel').click();
  await button(page, 'Yes, cancel it').click();
  await expect(page.getByRole('row', { name: /LC-00001/ })).toContainText('Cancelled');
  await page.goto('/local.html#stock');
  // Cancelling takes the 150 out again, so the stock is back at 100 × 6.
  await expect(page.getByRole('row', { name: /PIPE/ })).toContainText('600.00');
});

test('goods whose price was not known cost what their bill charges, and older receipts are found for freight', async ({
  page,
}) => {
  await openBooks(page, 'grn', {
    change(d) {
      change(d);
      // postStockDoc isn't given the data, so this has to come first for the receipts to land in
      // these books.
      setS(d);
      const line = { item: 'PIPE', qty: 1, cost: 6 };
      // Fifty receipts of one piece at 6 are worth 300 and take the numbers up to GRN-00050, so
      // the one entered by hand becomes GRN-00051. They are also enough that an old one has to be
      // searched for when freight is allocated.
      for (let n = 0; n < 50; n++) postStockDoc({ kind: 'grn', date: '2026-01-05', wh: 'WH-01', ct: 'sup', lines: [line] });
    },
  });
  await button(page, 'Goods receipt').click();
  await page.getByLabel('Supplier').selectOption('sup');
  await chooseItem(page.getByLabel('Item, line 1'));
  await expect(page.getByLabel('Unit cost, line 1')).toHaveValue('6');
  await page.getByLabel('Qty, line 1').fill('100');
  // The form has proposed 6, the cost of the earlier receipts. A zero in its place isn't refused
  // but has to be confirmed.
  await page.getByLabel('Unit cost, line 1').fill('0');
  await button(page, 'Post').click();
  await expect(page.getByText('No cost is entered for Pipe. Post anyway?')).toBeVisible();
  await button(page, 'Yes, post it').click();
  // Leaves the page on the stock view, so the steps after a call have to open their own view
  // first.
  const expectValue = async (value: string): Promise<void> => {
    await page.goto('/local.html#stock');
    await expect(page.getByRole('row', { name: /PIPE/ })).toContainText(value);
  };
  // The hundred pieces without a cost add nothing yet: 50 × 6 = 300.
  await expectValue(' 300.00');

  await page.goto('/local.html#grn');
  await page.getByRole('row', { name: /GRN-00051/ }).click();
  await page.locator('[data-a=grnbill]').click();
  await page.getByLabel('Price, line 1').fill('7');
  await button(page, 'Save & approve').click();
  // The bill gives the received goods their cost afterwards: 100 × 7 = 700 on top of the 300.
  await expectValue('1,000.00');

  await page.goto('/local.html#landed');
  await button(page, 'Allocate landed costs').click();
  await page.getByLabel(/GRN-00051/).check();
  // GRN-00051 is ticked before the search changes the list, and its tick has to last: the
  // allocation must name both receipts.
  await page.getByLabel('Find a goods receipt').fill('grn-00002');
  await page.getByLabel(/GRN-00002/).check();
  await page.getByLabel('Amount').fill('101');
  await button(page, 'Allocate and post').click();
  await expect(page.getByRole('row', { name: /LC-00002/ })).toContainText('GRN-00051, GRN-00002');
});

test('goods that were billed first come in from the bill, and those that were invoiced first leave from the invoice', async ({
  page,
}) => {
  await openBooks(page, 'bills', {
    change(d) {
      change(d);
      setS(d);
      d.settings.allowAdminSelf = true;
      d.projects.push({ id: 'P1', code: 'P1', ar: 'البرج', en: 'Tower', ct: 'cust', active: true });
      // The line has no item, just a description and the inventory account 1108. The quantity of
      // 10 proposed for the receipt comes from here.
      const lines = [{ desc: 'Pipe', qty: 10, price: 6, tax: 'S', acc: '1108' }];
      approveBill(saveBill({ ct: 'sup', date: '2026-01-05', lines }).id);
    },
  });
  await page.getByRole('row', { name: /BIL-00001/ }).click();
  await button(page, 'Receive goods').click();
  await expect(page.getByLabel('Qty, line 1')).toHaveValue('10');
  await button(page, 'Post').click();

  await page.goto('/local.html#sales');
  await button(page, 'New invoice').click();
  await page.getByRole('dialog').getByLabel('Customer').first().selectOption('cust');
  await page.getByRole('dialog').getByLabel('Project').first().selectOption('P1');
  await chooseItem(page.getByLabel('Item, line 1'));
  await page.getByLabel('Qty, line 1').fill('4');
  await button(page, 'Save & issue').click();
  // Nothing has been delivered at this point, so the invoice has a sale of 4 pieces without their
  // cost.
  await expect(page.getByRole('dialog')).toContainText('their cost is not in the profit: Pipe × 4');
  await button(page, 'Deliver goods').click();
  await button(page, 'Post').click();

  await page.goto('/local.html#dn');
  // The delivery was made from the invoice, so it must count as invoiced at once and not wait for
  // a second invoice.
  await expect(page.getByRole('row', { name: /DN-00001/ })).toContainText('Invoiced');
  await page.goto('/local.html#stock');
  // Ten pieces came in at 6 and four went out, which leaves 6 × 6 = 36.
  await expect(page.getByRole('row', { name: /PIPE/ })).toContainText('36.00');

  // One of them comes back with a credit note.
  await page.goto('/local.html#sales');
  await page.getByRole('row', { name: /INV-00001/ }).click();
  await button(page, 'Credit note').click();
  await page.getByLabel('Qty, line 1').fill('1');
  await button(page, 'Save & issue').click();
  // The credit note has to be approved before it appears among the credits with its number. The
  // return of the goods later needs an approval of its own.
  await button(page, 'Review and approve').first().click();
  await button(page, 'Approve & post').click();
  await page.goto('/local.html#credits');
  await page.getByRole('row', { name: /CN-00001/ }).click();
  await button(page, 'The goods came back').click();
  // The project was chosen in the invoice and has to reach the return by way of the credit note.
  await expect(page.getByRole('dialog').getByLabel('Project').first()).toHaveValue('P1');
  await button(page, 'Post').click();
  // Until the return is approved, nobody asks for it again.
  await page.getByRole('row', { name: /CN-00001/ }).click();
  await expect(page.getByRole('dialog')).toContainText('awaits approval');
  await expect(button(page, 'The goods came back')).toHaveCount(0);
  await button(page, 'APR-00002').click();
  await button(page, 'Approve & post').click();
  await page.goto('/local.html#stock');
  // The returned piece comes in at its cost of 6, not at its selling price: 36 + 6 = 42.
  await expect(page.getByRole('row', { name: /PIPE/ })).toContainText('42.00');
  await page.goto('/local.html#credits');
  await page.getByRole('row', { name: /CN-00001/ }).click();
  // Waits for the dialog to show the credit note. Without this the next expectation would also
  // pass on a page where nothing has opened yet, since it asks for no button.
  await expect(page.getByRole('dialog')).toContainText('CN-00001');
  await expect(button(page, 'The goods came back')).toHaveCount(0);
});

test('an invoice for a part of an order names the rest', async ({ page }) => {
  await openBooks(page, 'sorders', {
    change(d) {
      change(d);
      setS(d);
      const lines = [{ item: 'PIPE', desc: 'Pipe', qty: 100, price: 12, disc: 0, tax: 'S' }];
      saveOrder({ kind: 'so', ct: 'cust', date: '2026-01-05', valid: '', proj: '', ref: '', notes: '', lines });
    },
  });
  await page.getByRole('row', { name: /SO-00001/ }).click();
  await button(page, 'Create invoice').click();
  await page.getByLabel('Qty, line 1').fill('60');
  await button(page, 'Save & issue').click();
  // Of the 100 pieces ordered 60 are invoiced, so the message has to name 40.
  await expect(page.getByText("Document issued and posted. SO-00001: 40 of Pipe aren't on this invoice")).toBeVisible();
});

test('goods that had moved before their invoice or bill are linked to it, and move only once', async ({ page }) => {
  await openBooks(page, 'sorders', {
    change(d) {
      change(d);
      setS(d);
      d.settings.allowAdminSelf = true;
      const date = addDays(todayISO(), -5);
      const move = (kind: 'grn' | 'dn', ct: string, qty: number) =>
        postStockDoc({ kind, date, wh: 'WH-01', ct, lines: [{ item: 'PIPE', qty, cost: 6 }] });
      // The receipts come first, so that there is stock to deliver. The quantities fit the
      // documents below: 7 and 3 make up the 10 of the order, 5 is the quantity of the second
      // invoice, and 60 and 40 are worth the 600 of the bill.
      for (const qty of [60, 40]) move('grn', 'sup', qty);
      for (const qty of [7, 3, 5]) move('dn', 'cust', qty);
      const line = { item: 'PIPE', desc: 'Pipe', qty: 10, price: 12, disc: 5, tax: 'S' };
      // The charge copies the discount and the tax of the goods line, but has no item and so
      // nothing to deliver.
      const delivery = { ...line, item: '', desc: 'Delivery', qty: 1, price: 50 };
      saveOrder({ kind: 'so', ct: 'cust', date, valid: '', proj: '', ref: '', notes: '', lines: [line, delivery] });
    },
  });
  // Finds a document by its number, because the test doesn't know the option values, and loads it
  // into the open form. The list gets the focus before its options are read.
  const load = async (caption: string, id: string, no: string): Promise<void> => {
    await page.getByLabel(caption).focus();
    const value = await page.locator(`${id} option`, { hasText: `${no} ·` }).getAttribute('value');
    await page.getByLabel(caption).selectOption(value);
    await button(page, 'Load').click();
  };
  await page.getByRole('row', { name: /SO-00001/ }).click();
  await button(page, 'Create invoice').click();
  // The discount of the order and its delivery charge stay.
  await load('From delivery note', '#s_dn', 'DN-00001');
  // The first note brings 7 pieces: 7 × 12 less 5 percent is 79.80, and the charge of 50 less 5
  // percent is 47.50. Together that is 127.30, and with 15 percent tax 146.40.
  await expect(page.locator('#ltot')).toContainText('146.40');
  await load('From delivery note', '#s_dn', 'DN-00002');
  await button(page, 'Save & issue').click();
  await expect(page.getByRole('dialog')).toContainText('INV-00001');
  // Both notes together cover the ten pieces, so no delivery may be offered any more. The pattern
  // leaves out the first letter to match it large or small.
  await expect(button(page, /eliver goods/)).toHaveCount(0);
  await page.keyboard.press('Escape');

  await page.goto('/local.html#sales');
  await button(page, 'New invoice').click();
  await page.getByRole('dialog').getByLabel('Customer').first().selectOption('cust');
  await chooseItem(page.getByLabel('Item, line 1'));
  await page.getByLabel('Qty, line 1').fill('5');
  await button(page, 'Save & issue').click();
  // No note was loaded this time. The page itself has to find the open one with the same 5 pieces
  // and ask whether it belongs to the invoice.
  await button(page, /^Yes, with DN-00003/).click();
  await expect(button(page, /eliver goods/)).toHaveCount(0);

  await page.goto('/local.html#bills');
  await button(page, 'New bill').click();
  await page.getByRole('dialog').getByLabel('Supplier').first().selectOption('sup');
  await page.getByLabel('Description, line 1').fill('Goods');
  await page.getByRole('button', { name: 'Account, line 1' }).click();
  await page.keyboard.type('Inventory');
  await page.getByRole('option', { name: /1108/ }).click();
  await page.getByLabel('Price, line 1').fill('600');
  await button(page, 'Save & approve').click();
  await expect(page.getByText(/Goods of this supplier are in stock without a bill: .*GRN-00001.*GRN-00002/)).toBeVisible();
  // The loaded goods take the place of the typed ones.
  for (const no of ['GRN-00001', 'GRN-00002']) await load('From goods receipt', '#b_grn', no);
  // Saving and opening the draft again shows that the links to the receipts are stored with it.
  await button(page, 'Save as draft').click();
  await page.getByRole('row', { name: /Pipe Works/ }).click();
  await button(page, 'Edit').click();
  await expect(page.getByLabel('From goods receipt')).toContainText('GRN-00001, GRN-00002');
  // The same receipt doesn't come twice.
  await load('From goods receipt', '#b_grn', 'GRN-00002');
  // 100 × 6 and 15 percent tax make 690. Had the 40 pieces been added twice, it would be 966.
  await expect(page.locator('#ltot')).toContainText('690.00');
  await button(page, 'Save & approve').click();
  await page.goto('/local.html#grn');
  await expect(page.getByRole('row', { name: /GRN-0000[12].*Billed/ })).toHaveCount(2);
  await page.goto('/local.html#stock');
  // 100 pieces came in and 7 + 3 + 5 went out, so 85 × 6 = 510 remain. Another figure would mean
  // that an invoice or the bill had moved goods again.
  await expect(page.getByRole('row', { name: /PIPE/ })).toContainText('510.00');
});

test('what is found in new books was there before, and what is missing is a cost', async ({ page }) => {
  await openBooks(page, 'adjust', { change });
  await button(page, 'Stock adjustment').click();
  const offset = page.locator('#s_acc');
  await expect(offset).toHaveValue('5106');
  // The offset account follows the sign of the quantity: a surplus goes to 3102, a shortage to
  // 5106.
  for (const [qty, account] of [
    ['5', '3102'],
    ['-5', '5106'],
  ] as const) {
    await page.getByLabel('Qty, line 1').fill(qty);
    await page.getByLabel('Qty, line 1').blur();
    await expect(offset).toHaveValue(account);
  }
  // The field still holds 5106 from the shortage, so the 3102 expected next has to come from the
  // scan.
  await scan(page, 'PIPE');
  await expect(offset).toHaveValue('3102');
});
