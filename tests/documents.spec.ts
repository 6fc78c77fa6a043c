/*
 * Drives the screens for invoices, receipts, journals, payroll, bills, VAT, depreciation and
 * currencies, and compares what they show with amounts worked out by hand. A test usually prepares
 * its books through the ledger's own functions before the page opens, then uses the controls, and
 * reads the stored books where the screen alone would not prove the result. The ledger functions
 * work on the books given to `setS`, so a `change` that posts documents calls it first. Tests of
 * rights switch roles in the middle and go on with the same stored books.
 */
import { expect, type Locator, type Page, test } from '@playwright/test';
import { setS } from '../src/kernel/state.ts';
import { addAsset } from '../src/ledger/assets/assets.ts';
import { runDepreciation } from '../src/ledger/assets/depreciation.ts';
import { ensureAllEmpAccounts } from '../src/ledger/chart.ts';
import { approveBill, saveBill } from '../src/ledger/documents/bills.ts';
import { issueSale, saveSale } from '../src/ledger/documents/sales.ts';
import { postVoucher } from '../src/ledger/documents/vouchers.ts';
import { preparePayroll } from '../src/ledger/payroll/payroll.ts';
import { postEntry, saveJournalDraft } from '../src/ledger/posting/posting.ts';
import type { CompanyData } from '../src/ledger/records.ts';
import { postStockDoc } from '../src/ledger/stock/stock.ts';
import { settleVat } from '../src/ledger/vat/vat.ts';
import { openBooks } from './books.ts';
import { button, takeOver, typeText } from './steps.ts';

/** The document screens as accountants use them. */

function books(d: CompanyData): void {
  // Adds records without posting anything, so it doesn't need `setS`. A caller that posts
  // documents has to call that itself.
  d.contacts.push(
    { id: 'c1', kind: 'customer', code: 'C-001', ar: 'فندق الكورنيش', en: 'Corniche Hotel', terms: 30 },
    { id: 'c2', kind: 'customer', code: 'C-002', ar: 'مدارس آفاق', en: 'Afaq Schools', terms: 15 },
  );
  const oven = { id: 'i1', code: 'ITM-001', ar: 'فرن', en: 'Oven', price: 1250, tax: 'S', cat: 'GEN' };
  d.items.push({ ...oven, type: 'service' });
}

/** Moves to a control with the Tab key. */
async function tabTo(page: Page, control: Locator): Promise<void> {
  // The limit ends the search when focus goes round without meeting the control. Tab is pressed
  // before the first check, so the focus always moves at least once.
  for (let step = 0; step < 60; step++) {
    await page.keyboard.press('Tab');
    if (await control.evaluate((element) => element === document.activeElement)) return;
  }
  throw new Error(`Tab does not reach ${control}`);
}

test('an invoice is entered and issued by keyboard alone, with totals updated on every key', async ({ page }) => {
  await openBooks(page, 'sales', { lang: 'ar', change: books });
  const total = page.locator('#ltot .sum').last();
  const type = (text: string) => typeText(page, text);
  await tabTo(page, button(page, 'فاتورة جديدة'));
  await page.keyboard.press('Enter');
  await expect(page.locator('#s_ct')).toBeFocused();
  // Lists find an option by any part of its label.
  await type('002');
  // "002" is in the middle of the code C-002, so a search by the start of the label would not find
  // it.
  await expect(page.locator('#s_ct')).toHaveValue('c2');
  await tabTo(page, page.locator('#l_0_item'));
  await type('ITM');
  await expect(page.locator('#l_0_desc')).toHaveValue('فرن');
  // The item brings its price with it: 1,250 + 15% = 1,437.50.
  await expect(total).toHaveText('1,437.50');
  await tabTo(page, page.locator('#l_0_qty'));
  // The typed 1 has to replace the 1 in the field. If it were added to it, the quantity would be
  // 11. With the 2 it becomes 12 × 1,437.50 = 17,250.00.
  await type('1');
  await expect(total).toHaveText('1,437.50');
  await type('2');
  await expect(total).toHaveText('17,250.00');
  await page.keyboard.press('Enter');

  await expect(page.locator('#l_1_item')).toBeFocused();
  await page.keyboard.press('Tab');
  await type('تركيب');
  await tabTo(page, page.locator('#l_1_price'));
  // Arabic digits count as digits: 5 adds 5.75 with VAT and 50 adds 57.50. `Object.entries` keeps
  // this order because these keys aren't array indices to JavaScript; with the keys "5" and "0",
  // the zero would come first.
  for (const [key, sum] of Object.entries({ '٥': '17,255.75', '٠': '17,307.50' })) {
    await type(key);
    await expect(total).toHaveText(sum);
  }
  // The second line was typed freely and has no item to take an account from, so the account is
  // picked by hand.
  await tabTo(page, page.locator('tr:nth-child(2) .pick'));
  await type('4104');
  await page.keyboard.press('Enter');
  await tabTo(page, button(page, 'حفظ وإصدار الفاتورة'));
  await page.keyboard.press('Enter');
  await expect(page.getByRole('dialog')).toContainText('INV-00001');
  await expect(page.getByRole('dialog')).toContainText('17,307.50');
});

test("a double click issues an invoice once and doesn't press a button of the next dialog", async ({ page }) => {
  await openBooks(page, 'sales', { lang: 'ar', change: books });
  await button(page, 'فاتورة جديدة').click();
  await page.locator('#s_ct').selectOption('c1');
  await page.locator('#l_0_item').focus();
  await page.locator('#l_0_item').selectOption('i1');
  const issue = button(page, 'حفظ وإصدار الفاتورة');
  // The issued invoice offers a receipt.
  const { x, y, width, height } = (await issue.boundingBox()) as { x: number; y: number; width: number; height: number };
  // Both clicks land on the same spot, 20 pixels from the right edge, where the second could meet
  // a button of the dialog that has just opened. The receipt button must still be waiting to be
  // pressed afterwards.
  await page.mouse.dblclick(x + width - 20, y + height / 2);
  await expect(button(page, 'تسجيل تحصيل')).toBeVisible();
  await expect(page.getByRole('dialog')).toContainText('INV-00001');
});

test('the first customer is added from the invoice editor, which keeps its fields', async ({ page }) => {
  await openBooks(page, 'sales');
  await button(page, 'Add the first invoice').click();
  await page.locator('#l_0_desc').fill('Installation');
  await page.locator('#s_ref').fill('PO-7');
  // The customer form is left once by Cancel and once by Save, as the invoice fields must survive
  // both ways back.
  await button(page, 'Add the first customer').click();
  await button(page, 'Cancel').click();
  await expect(page.locator('#s_ref')).toHaveValue('PO-7');
  await button(page, 'Add the first customer').click();
  const fields = {
    ar: 'فندق',
    naBuilding: '1234',
    naStreet: 'x',
    naDistrict: 'x',
    city: 'x',
    naPostal: '12345',
    naAdditional: '1234',
  };
  for (const [name, value] of Object.entries(fields)) await page.locator(`#f_${name}`).fill(value);
  await page.locator('#f_vat').fill('300000000000003');
  await button(page, 'Save').click();
  await expect(page.locator('#s_ct')).toContainText('C-001');
  // The text of a list includes the options that aren't chosen, so it takes the value to prove
  // that the new customer has been selected.
  await expect(page.locator('#s_ct')).not.toHaveValue('');
  await expect(page.locator('#l_0_desc')).toHaveValue('Installation');
  await expect(page.locator('#s_ref')).toHaveValue('PO-7');
});

/** A draft with the lines of a delivery note. */
function deliveryDraft(d: CompanyData): void {
  books(d);
  d.contacts.push({ id: 's1', kind: 'supplier', code: 'S-001', ar: 'مورد', en: 'Supplier' });
  d.items.push({ id: 'i2', code: 'ITM-002', ar: 'أنبوب', en: 'Pipe', type: 'stock', cat: 'GEN' });
  setS(d);
  const stock = { date: '2026-05-10', wh: d.warehouses[0]?.id ?? '', lines: [{ item: 'i2', qty: 1, cost: 5 }] };
  // The goods are received first, so that there is a pipe in stock to deliver.
  postStockDoc({ ...stock, kind: 'grn', ct: 's1' });
  // The copy gives the delivery note line objects of its own, so the two documents can't share a
  // change to a line.
  const { id: dn } = postStockDoc({ ...structuredClone(stock), kind: 'dn', ct: 'c1' });
  const line = { desc: 'أنبوب', descEn: 'Pipe', qty: 1, price: 9, disc: 0, tax: 'S', acc: '4104' };
  saveSale({ ct: 'c1', date: '2026-05-10', dn, lines: [line] });
}

test('an edited draft shows the new description in English too and gives up its delivery note', async ({ page }) => {
  await openBooks(page, 'sales', { change: deliveryDraft });
  await page.getByRole('row', { name: 'Corniche Hotel' }).click();
  await expect(page.getByRole('dialog')).toContainText('Pipe');
  await button(page, 'Edit').click();
  // The draft has a separate English description, "Pipe". Unless the edit replaces it as well, the
  // English view would go on showing the old text.
  await page.locator('#l_0_desc').fill('Pump');
  await expect(page.locator('#s_dn')).toContainText('DN-00001');
  await page.locator('#s_dn').focus();
  await page.locator('#s_dn').selectOption('');
  await button(page, 'Save & issue').click();
  await expect(page.getByRole('dialog')).toContainText('INV-00001');
  await expect(page.getByRole('dialog')).toContainText('Pump');
  // Neither the receipt nor the delivery note is marked as invoiced, so the note given up here is
  // still free for another invoice.
  expect((await stored(page)).stockDocs.map(({ invoiced }) => invoiced)).toEqual([undefined, undefined]);
});

test('a small screen shows the total, balance and status of every invoice', async ({ page }) => {
  await page.setViewportSize({ width: 1024, height: 700 });
  await openBooks(page, 'sales', {
    change(d) {
      books(d);
      setS(d);
      // A large amount makes the columns as wide as they are likely to get: 1,234,567 + 15% =
      // 1,419,752.05.
      const lines = [{ desc: 'x', qty: 1, price: 1234567, disc: 0, tax: 'S', acc: '4104' }];
      issueSale(saveSale({ ct: 'c1', date: '2026-05-10', due: '2026-06-10', lines }).id);
    },
  });
  for (const name of ['Total', 'Balance', 'Status'])
    await expect(page.getByRole('columnheader', { name })).toBeInViewport({ ratio: 1 });
  // The VAT column gives way on the narrow screen, which leaves room for the three above, and
  // returns on the wide one.
  await expect(page.getByRole('columnheader', { name: 'VAT' })).toBeHidden();
  await page.setViewportSize({ width: 1500, height: 700 });
  await expect(page.getByRole('columnheader', { name: 'VAT' })).toBeVisible();
});

/** Picks the account of the only line that has none yet. */
async function pickAccount(page: Page, code: string): Promise<void> {
  await page.locator('#lines .pick').last().focus();
  await typeText(page, code);
  await page.keyboard.press('Enter');
}

/** The company's stored books. */
const stored = (page: Page): Promise<CompanyData> =>
  page.evaluate(() => JSON.parse(localStorage.getItem('tarqel.company.C1') ?? '{}'));

test('adding the 100th line costs no more than the third, and typing redraws no lines', async ({ page }) => {
  await openBooks(page, 'sales', { change: books });
  await button(page, 'New invoice').click();
  /** Counts the elements added to and removed from the grid while `run` runs. */
  const drawn = (run: string) =>
    page.evaluate(async (code) => {
      let count = 0;
      const watch = new MutationObserver((changes) => {
        for (const { addedNodes, removedNodes } of changes)
          for (const node of [...addedNodes, ...removedNodes])
            if (node instanceof Element) count += 1 + node.querySelectorAll('*').length;
      });
      // Watches elements that come and go at any depth, but not attributes or values, so filling
      // in a field isn't counted as drawing.
      watch.observe(document.getElementById('lines') as Element, { childList: true, subtree: true });
      new Function(code)();
      // The observer is called in a microtask. Without this wait, `disconnect` would throw away
      // the waiting changes and the count would be 0.
      await Promise.resolve();
      watch.disconnect();
      return count;
    }, run);
  const add = "document.querySelector('[data-a=ladd]').click()";
  await page.evaluate(add);
  const early = await drawn(add);
  await page.evaluate(`for (let line = 4; line < 100; line++) ${add}`);
  // Equal counts would also come from an observer that sees nothing, hence the check that the
  // first is above zero.
  expect([early > 0, await drawn(add)]).toEqual([true, early]);
  await expect(page.locator('#l_99_item')).toBeFocused();
  const typing =
    "const cell = document.getElementById('l_99_price'); cell.value = '7'; cell.dispatchEvent(new Event('input', { bubbles: true }))";
  expect(await drawn(typing)).toBe(0);
  // 7 + 15% = 8.05 shows that the typed price was taken in, although no element was redrawn.
  await expect(page.locator('#ltot .sum').last()).toHaveText('8.05');
});

/**
 * Rates are in the company's currency for one unit of the other. The dinar is there for its three
 * decimals, the dollar for its two.
 */
const dollars = (d: CompanyData): void => {
  books(d);
  const list = [
    { code: 'USD', ar: 'دولار', en: 'US dollar', rate: 3.75, on: true },
    { code: 'KWD', ar: 'دينار', en: 'Kuwaiti dinar', rate: 12.2, on: true },
  ];
  d.settings.fx = { list, at: '' };
};

test('a refused invoice in dollars keeps its prices, and its receipt settles it to the cent', async ({ page }) => {
  await openBooks(page, 'sales', { change: dollars });
  await button(page, 'New invoice').click();
  await page.locator('#s_ct').selectOption('c1');
  // Line totals have the decimals of the currency, also while a price is typed.
  await page.locator('#l_0_price').fill('10');
  await page.locator('#s_cur').selectOption('KWD');
  // The typed 10 stays 10 in the new currency and isn't converted: 10 + 15% = 11.500, with the
  // three decimals of the dinar.
  await expect(page.locator('#l_0_tot')).toHaveText('11.500');
  await page.locator('#l_0_price').fill('20');
  await expect(page.locator('#l_0_tot')).toHaveText('23.000');
  await page.locator('#s_cur').selectOption('USD');
  // A new line: the price that was typed would stay.
  await button(page, 'Remove line').click();
  await page.locator('#l_0_item').focus();
  await page.locator('#l_0_item').selectOption('i1');
  // A price that comes from the item is converted, unlike a typed one: 1,250 ÷ 3.75 = 333.3333,
  // kept to four decimals.
  await expect(page.locator('#l_0_price')).toHaveValue('333.3333');
  await page.locator('#l_0_desc').fill('Installation');
  await page.locator('#l_0_price').fill('0');
  await pickAccount(page, '4104');
  const refusal = page.getByRole('alert');
  const issue = () => button(page, 'Save & issue').click();
  await page.locator('#s_rate').fill('');
  await issue();
  await expect(refusal).toHaveText('Enter the exchange rate');
  // A refused issue must not leave a draft behind, or each further attempt would add another.
  expect((await stored(page)).sales).toHaveLength(0);
  await page.locator('#s_rate').fill('3.75');
  await issue();
  await expect(refusal).toHaveText('Document total must be greater than zero');
  await page.locator('#l_0_price').fill('19.9867');
  await button(page, 'Save as draft').click();

  await page.getByRole('row', { name: 'Corniche Hotel' }).click();
  await button(page, 'Edit').click();
  await expect(page.locator('#l_0_price')).toHaveValue('19.9867');
  await expect(page.locator('#s_rate')).toHaveValue('3.75');
  await issue();
  const [sale, ...others] = (await stored(page)).sales;
  // The line keeps the price in both currencies: 19.9867 × 3.75 = 74.950125, unrounded. The empty
  // rest shows that the refusals, the saved draft and the issue made a single sale.
  expect([sale?.lines[0]?.price, sale?.fc?.lines[0], others]).toMatchObject([74.950125, { price: 19.9867 }, []]);

  await button(page, 'Collect in USD').click();
  // The line is rounded before VAT: 19.99 + 3.00 = 22.99. VAT on the unrounded 19.9867 would give
  // 22.98, a cent less than the invoice.
  await expect(page.locator('#fs_amt')).toHaveValue('22.99');
  await page.locator('#fs_rate').fill('3.8');
  await button(page, 'Post').click();
  await expect(page.getByRole('row', { name: 'INV-00001' })).toContainText('Paid');
  // An exchange gain doesn't become an advance.
  await page.goto('/local.html#receipts');
  await page.getByRole('row', { name: 'RV-00001' }).click();
  // 22.99 × 3.8 = 87.362, so 87.36 came in. That is more than the invoice was worth at 3.75, and
  // the surplus is the gain.
  await expect(page.getByRole('dialog')).toContainText('87.36');
  await expect(page.getByRole('dialog')).not.toContainText('advance');
});

test('what a receipt for dollars is short of stays open, unless the accountant takes it for an exchange difference', async ({
  page,
}) => {
  const change = (d: CompanyData): void => {
    dollars(d);
    setS(d);
    const line = { desc: 'x', qty: 1, price: 3750, disc: 0, tax: 'Z', acc: '4104' };
    // The same line in both currencies: 1,000 dollars × 3.75 = 3,750. The two prices have to agree
    // with the rate.
    const fc = { cur: 'USD', rate: 3.75, lines: [{ ...line, price: 1000 }] };
    issueSale(saveSale({ ct: 'c1', date: '2026-06-10', lines: [line], fc }).id);
  };
  await openBooks(page, 'sales', { change });
  await page.getByRole('row', { name: 'INV-00001' }).click();
  await button(page, 'Record payment').click();
  await page.getByLabel('Amount').fill('3720');
  const becomes = page.locator('#vsum');
  await expect(becomes).toContainText('Applied: 3,720.00 · Unapplied (advance): 0.00 · Left open: 30.00');
  // The 30 that is missing from 3,750 is left open until this button turns it into a loss, which
  // settles the invoice in full.
  await button(page, 'Treat as exchange difference').press('Enter');
  await expect(becomes).toHaveText('Applied: 3,750.00 · Unapplied (advance): 0.00 · Exchange loss: 30.00');
  await page.getByLabel('Amount').fill('3900');
  // Typing another amount withdraws the earlier choice: the 150 above the invoice is an advance
  // again until the button is pressed once more.
  await expect(becomes).toContainText('Applied: 3,750.00 · Unapplied (advance): 150.00');
  await button(page, 'Treat as exchange difference').press('Enter');
  await expect(becomes).toHaveText('Applied: 3,750.00 · Unapplied (advance): 0.00 · Exchange gain: 150.00');
  await button(page, 'Post voucher').click();
  await expect(page.getByRole('row', { name: 'INV-00001' })).toContainText('Paid');
});

/** Two issued invoices of one customer, the older one paid with half of a receipt. */
function receipts(d: CompanyData): void {
  books(d);
  setS(d);
  const lines = [{ desc: 'x', qty: 1, price: 100, disc: 0, tax: 'Z', acc: '4104' }];
  // The older invoice comes first, as `map` keeps the order of the dates. It is the one that gets
  // 50 of the receipt below; the other 50 stays unapplied.
  const [older] = ['2026-05-10', '2026-06-10'].map((date) => issueSale(saveSale({ ct: 'c1', date, lines }).id));
  postVoucher({
    kind: 'rcpt',
    date: '2026-06-15',
    method: '1102',
    amount: 100,
    ct: 'c1',
    alloc: [{ doc: older?.id ?? '', amt: 50 }],
  });
}

test('a posted receipt is edited in place; a refused edit changes nothing', async ({ page }) => {
  await openBooks(page, 'receipts', { change: receipts });
  await page.getByRole('row', { name: 'RV-00001' }).click();
  await button(page, 'Edit').click();
  const apply = (no: string) => page.getByRole('row', { name: no }).getByRole('textbox');
  // The balances are those before this receipt.
  await expect(page.getByRole('row', { name: 'INV-00001' })).toContainText('100.00100.00');
  await expect(apply('INV-00001')).toHaveValue('50');
  await page.getByLabel('Amount').fill('120');
  await apply('INV-00001').fill('100');
  await apply('INV-00002').fill('30');
  // 100 + 30 is 10 more than the 120 received, which makes the edit one that has to be refused.
  await expect(page.locator('#vsum')).toHaveText('Applied: 130.00 · Unapplied (advance): (10.00)');
  // The whole of the books is compared, so an edit that reversed the old entry before it was
  // refused would be noticed.
  const before = await stored(page);
  await button(page, 'Save changes').click();
  await expect(page.getByRole('alert')).toBeVisible();
  expect(await stored(page)).toEqual(before);
  await apply('INV-00002').fill('20');
  await button(page, 'Save changes').click();

  await page.getByRole('row', { name: 'RV-00001' }).click();
  await expect(page.getByRole('dialog')).toContainText('Edited');
  await page.getByText('Edit history (1)').click();
  // The cells follow one another without a space in this text: the date, the former amount and the
  // number of the entry that reversed it.
  await expect(page.locator('details')).toContainText('2026-06-15100.00JV-00003');
  const { entries, seq, vouchers } = await stored(page);
  // The edit doesn't rewrite the first entry. It is reversed by an entry with the sides exchanged,
  // then 120 is posted under the receipt's own number.
  expect(entries.slice(-3).map((one) => [one.ref, one.lines[0]?.dr, one.lines[0]?.cr])).toEqual([
    ['RV-00001', 100, 0],
    ['JV-00003', 0, 100],
    ['RV-00001', 120, 0],
  ]);
  // The number series hasn't moved on and there is still one voucher, so the edit didn't create a
  // second receipt.
  expect([seq['rv'], vouchers.length]).toEqual([1, 1]);
  await page.goto('/local.html#sales');
  await expect(page.getByRole('row', { name: 'INV-00001' })).toContainText('Paid');
  await expect(page.getByRole('row', { name: 'INV-00002' })).toContainText('80.00');

  // An amount typed for a customer is kept when the receipt turns out to be other income.
  await page.goto('/local.html#receipts');
  await button(page, 'New receipt').click();
  await page.getByLabel('Amount').fill('75');
  await button(page, 'Other income / account').click();
  await expect(page.locator('#vtot')).toHaveText('75.00');
  // The amount is carried in the other direction as well: 80 typed in the account line must come
  // back as the customer's amount.
  await page.locator('#vl_0_amt').fill('80');
  await button(page, 'From a customer').click();
  await expect(page.getByLabel('Amount')).toHaveValue('80');
});

test('a refused credit note leaves no draft', async ({ page }) => {
  await openBooks(page, 'sales', { change: receipts });
  await page.getByRole('row', { name: 'INV-00002' }).click();
  await button(page, 'Credit note').click();
  await page.locator('#l_0_price').fill('200');
  await button(page, 'Save & issue').click();
  await expect(page.getByRole('alert')).toContainText('Credit note exceeds the invoice balance (100.00)');
  // The two issued invoices are still the only sales. The third appears below, when a credit note
  // of 40 fits within the balance of 100.
  expect((await stored(page)).sales).toHaveLength(2);
  await page.locator('#l_0_price').fill('40');
  await button(page, 'Save & issue').click();
  await expect(page.getByRole('dialog')).toContainText('Awaiting approval');
  expect((await stored(page)).sales).toHaveLength(3);
});

test('a payment in advance pays its part of an invoice; only the rest is asked for and recorded', async ({ page }) => {
  await openBooks(page, 'sales', {
    change(d) {
      books(d);
      setS(d);
      postVoucher({ kind: 'rcpt', date: '2026-05-10', method: '1102', ct: 'c1', amount: 2000 });
      const lines = [{ desc: 'Oven', qty: 1, price: 2100, tax: 'Z', acc: '4101' }];
      issueSale(saveSale({ ct: 'c1', date: '2026-06-01', due: '2026-06-10', lines }).id);
      // Locks the month of the advance after it has been posted. The advance must still be usable
      // for the June invoice.
      d.settings.lockDate = '2026-05-31';
    },
  });
  const row = page.locator('#view tr', { hasText: 'INV-00001' });
  const dialog = page.getByRole('dialog');
  // 2,100 − 2,000 on account = 100 to ask for. The amount and the note beside it run together in
  // the row's text.
  await expect(row).toContainText('100.00after 2,000.00 on account');
  await row.click();
  await button(page, 'Record payment').click();
  await expect(page.locator('#v_amt')).toHaveValue('100');
  await page.getByLabel('First use what is on the customer').uncheck();
  // Without the advance the full 2,100 is due. Ticking the box again before posting makes the
  // voucher record the 100 that is really paid.
  await expect(page.locator('#v_amt')).toHaveValue('2100');
  await page.getByLabel('First use what is on the customer').check();
  await button(page, 'Post voucher').click();
  await expect(row).toContainText('Paid');

  await row.click();
  // Taking back frees the 2,000 but leaves the 100 that was collected. Set against the invoice
  // again, the advance settles it, so there is nothing left to record.
  await button(page, 'Take back').click();
  await expect(dialog).toContainText("On the customer's account: 2,000.00 (RV-00001)");
  await button(page, 'Set it against this document').click();
  await expect(button(page, 'Take back')).toBeVisible();
  await expect(button(page, 'Record payment')).toHaveCount(0);
});

test('an advance in euros pays an invoice at the rate of its own day; only the rest is collected', async ({ page }) => {
  await openBooks(page, 'sales', {
    change(d) {
      books(d);
      const past = [{ date: '2026-05-10', rate: 4.05 }];
      d.settings.fx = { at: '2026-06-10', list: [{ code: 'EUR', ar: 'يورو', en: 'Euro', rate: 4.15, on: true, past }] };
      setS(d);
      const line = { desc: 'x', qty: 1, price: 41_500, disc: 0, tax: 'Z', acc: '4104' };
      const fc = { cur: 'EUR', rate: 4.15, lines: [{ ...line, price: 10_000 }] };
      // At 4.05, the rate of its day, 40,500 is worth 10,000 euros and 12,150 is worth 3,000. The
      // first pays its invoice in full and the second leaves 7,000. At 4.15 neither would come to
      // a round amount.
      for (const [ct, amount] of [['c1', 40_500] as const, ['c2', 12_150] as const]) {
        postVoucher({ kind: 'rcpt', date: '2026-05-10', method: '1102', ct, amount });
        issueSale(saveSale({ ct, date: '2026-06-10', lines: [line], fc }).id);
      }
    },
  });
  const dialog = page.getByRole('dialog');
  await page.getByRole('row', { name: 'INV-00001' }).click();
  await button(page, 'Set it against this document').click();
  // The invoice stands at 10,000 × 4.15 = 41,500 and the advance at 40,500. The euros agree, so
  // the 1,000 between them is a loss and not a balance.
  await expect(dialog).toContainText('Exchange loss 1,000.00');
  await expect(dialog).not.toContainText('Outstanding');
  await button(page, 'Take back').click();
  await expect(dialog).toContainText('Outstanding10,000.00 EUR');
  await page.keyboard.press('Escape');

  await page.getByRole('row', { name: 'INV-00002' }).click();
  await button(page, 'Collect in EUR').click();
  await expect(page.locator('#fs_amt')).toHaveValue('7000');

  // Rates that are saved unchanged are still known for the earlier day.
  await page.goto('/local.html#setup');
  await button(page, 'Currencies').click();
  await button(page, 'Save').click();
  // Saving moves the current rate to the past ones under the day it was set, next to the rate
  // already there. The check is repeated because the click doesn't wait for the books to be
  // stored.
  await expect
    .poll(async () => (await stored(page)).settings.fx?.list[0]?.past?.map(({ date }) => date))
    .toEqual(['2026-05-10', '2026-06-10']);
});

test("a journal draft keeps fields that the editor doesn't show, and approval posts it", async ({ page }) => {
  const line = { dr: 0, cr: 0, proj: '', ct: '', note: '' };
  await openBooks(page, 'journal', {
    role: 'accountant',
    change(d) {
      setS(d);
      // The draft has one line, so it can't be posted before the editor adds the other side. CC1
      // is the field to watch, as the editor has to carry it along unseen.
      saveJournalDraft({ date: '2026-06-30', memo: 'Rent', lines: [{ ...line, acc: '5202', dr: 500, cc: 'CC1' }] });
    },
  });
  await page.getByRole('row', { name: 'Rent' }).click();
  await button(page, 'Edit').click();
  await button(page, 'Add line').click();
  await pickAccount(page, '1102');
  await page.locator('#l_1_dr').fill('7');
  await page.locator('#l_1_cr').fill('499');
  // A line has one side: entering the credit empties the debit of 7 that was typed before it.
  await expect(page.locator('#l_1_dr')).toHaveValue('');
  await button(page, 'Post').click();
  // 500 against 499 is refused. With 500 on both sides the same button sends the entry for
  // approval.
  await expect(page.getByRole('alert')).toContainText('Entry is not balanced');
  await page.locator('#l_1_cr').fill('500');
  await expect(page.locator('#ltot')).toContainText('Balanced');
  await button(page, 'Post').click();
  await expect(page.getByRole('status')).toHaveText('Sent for approval as APR-00001');
  await expect(page.getByRole('row', { name: 'Rent' })).toContainText('Awaiting approval');

  await takeOver(page, 'cfo', 'approvals');
  await page.getByRole('row', { name: 'APR-00001' }).click();
  await button(page, 'Approve & post').click();
  await expect(page.getByRole('status')).toHaveText('Approved and posted');
  const { entries } = await stored(page);
  // An array here must match in length too, so there is exactly one entry, and its first line
  // still has the cost centre.
  expect(entries).toMatchObject([
    {
      no: 'JV-00001',
      status: 'posted',
      lines: [
        { cc: 'CC1', dr: 500 },
        { acc: '1102', cr: 500 },
      ],
    },
  ]);
});

test('an advance is deducted from a salary draft with the right to do so, and net pay is updated on every key', async ({
  page,
}) => {
  await openBooks(page, 'payroll', {
    role: 'hr',
    change(d) {
      d.employees.push({ id: 'e1', code: 'E-001', ar: 'سالم', en: 'Salem', nat: 'IN', basic: 6000, active: true });
      setS(d);
      // Creates the employee's accounts. It must run before the entry below, which would otherwise
      // find no advance account and post to an empty one.
      ensureAllEmpAccounts(d);
      postEntry({
        date: '2026-05-31',
        lines: [
          { acc: d.employees[0]?.accs?.adv ?? '', dr: 250 },
          { acc: '1102', cr: 250 },
        ],
      });
      preparePayroll('2026-06');
      // Sets the mark of a waiting approval by hand, so that July can be opened as a locked
      // document without going through a request.
      preparePayroll('2026-07').pending = 'r1';
    },
  });
  const field = page.locator('#prd_e1');
  const open = () => page.getByRole('row', { name: 'Jun 2026' }).click();
  let run: string | undefined;
  /** Clicks or changes a control that was injected into the page. */
  const use = (tag: string, data: Record<string, string>) =>
    page.evaluate(
      ([name, names]) => {
        // One control serves for both uses: the bubbling `input` event reaches a handler for
        // fields higher up in the page, and the click reaches one for buttons.
        const own = Object.assign(document.createElement(name), { value: '999' });
        Object.assign(own.dataset, names);
        document.body.append(own);
        own.dispatchEvent(new Event('input', { bubbles: true }));
        own.click();
      },
      [tag, data] as const,
    );
  // Checks the right to change a deduction in two ways: the field isn't offered, and an event from
  // an injected one leaves the stored 250 as it is. Hiding the field alone would fail the second.
  // It needs `run`, which is filled in further down, before the first call.
  const isUnchanged = async () => {
    await expect(page.getByRole('dialog')).toContainText('250.00');
    await expect(field).toHaveCount(0);
    // An injected field doesn't help either.
    await use('input', { on: `prded:${run}.e1` });
    expect((await stored(page)).payrolls[0]?.lines[0]?.ded).toBe(250);
  };
  await open();
  await field.focus();
  // Each key is worked out at once: 6,000 − 2, then − 25, then − 250, the whole of the advance.
  for (const [key, net] of [
    ['2', '5,998.00'],
    ['5', '5,975.00'],
    ['0', '5,750.00'],
  ] as const) {
    await page.keyboard.type(key);
    await expect(page.locator('#prn_e1')).toHaveText(net);
    await expect(page.locator('#prtot')).toHaveText(net);
  }
  run = (await stored(page)).payrolls[0]?.id;
  // A document awaiting approval can't be changed.
  await page.keyboard.press('Escape');
  await page.getByRole('row', { name: 'Jul 2026' }).click();
  await expect(page.getByRole('dialog')).toContainText('6,000.00');
  await expect(field).toHaveCount(0);
  await takeOver(page, 'auditor', 'payroll');
  await open();
  await isUnchanged();

  // The hr role may change a draft, so after the approval it is the posted state, and not the
  // role, that must keep the deduction as it is.
  await takeOver(page, 'hr', 'payroll');
  await open();
  await button(page, 'Approve & post').click();
  await isUnchanged();

  // Others don't see salaries.
  await takeOver(page, 'sales', 'sales');
  // The button carries the id of a real payroll, so a dialog that stays away is due to the missing
  // right and not to an unknown document.
  await use('button', { a: 'prview', id: `${run}` });
  await expect(page.getByRole('dialog')).toHaveCount(0);
});

test('a bill for goods that had come in is cancelled on its own date, and its return deducts no tax', async ({ page }) => {
  await openBooks(page, 'bills', {
    change(d) {
      books(d);
      d.contacts.push({ id: 's1', kind: 'supplier', code: 'S-001', ar: 'مورد', en: 'Ovens Ltd' });
      d.items.push({ id: 'i2', code: 'ITM-002', ar: 'صينية', en: 'Tray', type: 'stock', cat: 'GEN' });
      setS(d);
      const [date, wh] = ['2026-02-01', 'WH-01'];
      postStockDoc({ kind: 'grn', date, wh, ct: 's1', lines: [{ item: 'i2', qty: 10, cost: 20 }] });
      // The bill is for the goods already received, 10 × 20 = 200, and adds 15% VAT of 30, which
      // the cancellation has to take out again.
      approveBill(saveBill({ ct: 's1', date, lines: [{ desc: 'Trays', qty: 10, price: 20, tax: 'S', acc: '1108' }] }).id);
    },
  });
  await page.getByRole('row', { name: 'BIL-00001' }).click();
  await expect(page.getByRole('dialog')).toContainText('received without a bill: \u2066GRN-00001');
  await button(page, 'Cancel bill').click();
  // Reports would count it until then.
  await page.getByLabel('Reversal date').fill('2099-01-01');
  await button(page, 'Yes').click();
  await expect(page.getByRole('alert')).toContainText('Choose a date between 2026-02-01 and');
  // The bill's own date is the earliest one accepted. It puts the bill and its reversal in the
  // same quarter, where the VAT of 30 comes to 0.00 below.
  await page.getByLabel('Reversal date').fill('2026-02-01');
  await button(page, 'Yes').click();
  await expect(page.getByRole('status')).toHaveText('Bill cancelled');
  await page.goto('/local.html#vat');
  await expect(page.getByRole('row', { name: 'Jan – Mar 2026' }).getByRole('cell').nth(2)).toHaveText('0.00');
});

test("a quarter whose balances a later settlement has cleared can't be settled", async ({ page }) => {
  await openBooks(page, 'vat', {
    change(d) {
      books(d);
      setS(d);
      const lines = [{ desc: 'x', qty: 1, price: 100, disc: 0, tax: 'S', acc: '4104' }];
      issueSale(saveSale({ ct: 'c1', date: '2025-02-01', lines }).id);
      // Settles the second quarter while the VAT of February is still open, and clears that too.
      // The sale of August comes after the settlement and stays open.
      settleVat('2025-04-01', '2025-06-30');
      issueSale(saveSale({ ct: 'c1', date: '2025-08-01', lines }).id);
    },
  });
  await expect(page.getByRole('row', { name: '2025-01-01' })).toContainText('Settled with VAT-00001');
  const settle = button(page, 'Post settlement');
  // The third quarter shows that the button is normally offered, so its absence for the first one
  // means something.
  for (const [quarter, count] of [
    ['2025-07-01', 1],
    ['2025-01-01', 0],
  ] as const) {
    await page.getByRole('row', { name: quarter }).click();
    await expect(page.getByRole('dialog')).toContainText(quarter);
    await expect(settle).toHaveCount(count);
    await page.keyboard.press('Escape');
  }
});

test('a month without depreciation can be run when an asset starts later', async ({ page }) => {
  await openBooks(page, 'depreciation', {
    change(d) {
      setS(d);
      // With a life of 1, the first crane is used up by the January run. The second, bought on 20
      // February, is due in March, so February has nothing to depreciate but still has to be run
      // to get there.
      const used = { ar: 'رافعة', en: 'Crane', cat: 'EQP', cost: 100, life: 1, funding: 'none' } as const;
      addAsset({ ...used, date: '2025-01-05' });
      runDepreciation('2025-01');
      addAsset({ ...used, date: '2025-02-20' });
    },
  });
  await button(page, 'Post depreciation for Feb 2025').click();
  await button(page, 'Post depreciation for Mar 2025').click();
  // All assets are fully depreciated: there is no month left to run.
  await expect(button(page, 'Post depreciation for Apr 2025')).toBeDisabled();
});

test('outside Saudi Arabia exchange rates start empty; a date counts only when fully typed', async ({ page }) => {
  const dollar = { code: 'USD', ar: 'دولار أمريكي', en: 'US dollar', rate: 3.6, on: true };
  const fx = { at: '2026-05-01', list: [dollar] };
  await openBooks(page, 'setup', { change: (d) => Object.assign(d.settings, { currency: 'AED', fx }) });
  await button(page, 'Currencies').click();
  const rate = page.locator('#fx_rate_EUR');
  // The euro isn't in the company's list, and a rate in riyals would be wrong for dirhams, so the
  // field stays empty until someone fills it in.
  await expect(rate).toHaveValue('');
  await page.getByRole('checkbox', { name: 'EUR' }).check();
  await button(page, 'Save').click();
  // A currency that is switched on needs a rate; the refusal names the one that is missing.
  await expect(page.getByRole('alert')).toHaveText('Enter the rate of EUR');
  await rate.fill('4.1');
  await page.locator('#fx_rate_USD').fill('3.6725');
  await button(page, 'Save').click();
  // Payments of earlier days are converted at the rates of their time.
  const past = [{ date: '2026-05-01', rate: 3.6 }];
  // The former 3.6 is kept under the day it was set, 2026-05-01, when 3.6725 takes its place.
  expect((await stored(page)).settings.fx?.list[0]).toEqual({ ...dollar, rate: 3.6725, past });
  await button(page, 'Month-end revaluation').click();
  const date = page.getByLabel('As of');
  await date.focus();
  // While the year is typed, the browser already reports dates in years such as 0002 and 0020.
  // Acting on those could disturb the field before 2025 is complete.
  await typeText(page, '09302025');
  await expect(date).toHaveValue('2025-09-30');
  // September 2025 lies before the oldest known rate, so the oldest, 3.6, is offered instead of
  // the current 3.6725.
  await expect(page.getByLabel('USD · closing rate')).toHaveValue('3.6');
});
