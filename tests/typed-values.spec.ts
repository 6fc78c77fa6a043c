/*
 * Checks in the browser which values move along with other fields, which stay because somebody
 * typed them, and what becomes of input that is unfinished or can't be taken. The data comes from
 * goods and, on top of it, parties, which also posts documents through the ledger's own functions.
 * The tests then go from field to field as a person does, because entering and leaving a field is
 * part of what is tested. Results are read from the page and, through stored, from what the page
 * has saved.
 */
import { expect, type Page, test } from '@playwright/test';
import { applyAddon } from '../src/industries/ind.rules.ts';
import { setS } from '../src/kernel/state.ts';
import { approveBill, saveBill } from '../src/ledger/documents/bills.ts';
import type { CompanyData } from '../src/ledger/records.ts';
import { postStockDoc } from '../src/ledger/stock/stock.ts';
import { openBooks } from './books.ts';
import { button, scan, typeText } from './steps.ts';

/** Values that follow from other fields do so until somebody types others. Keys and scans take what is being typed. */

function goods(d: CompanyData): void {
  // Without "as const", type would widen to string and no longer fit the item's type.
  const stock = { type: 'stock', cat: 'GEN', active: true, cost: 10, price: 50 } as const;
  d.items.push(
    { id: 'CUP', code: 'CUP-8', ar: 'أكواب', en: 'Cups', barcode: '2000000000015', ...stock },
    { id: 'LID', code: 'LID-8', ar: 'أغطية', en: 'Lids', barcode: '2000000000022', ...stock },
  );
  // 100 pieces worth 1000 give a cost of 10 each, the same as the cost on the item.
  for (const item of ['CUP', 'LID'])
    d.moves.push({ id: item, doc: 'open', date: '2026-01-01', item, wh: 'WH-01', qty: 100, value: 1000 });
}

/** The open company as it is stored. */
const stored = (page: Page): Promise<CompanyData> =>
  page.evaluate(() => JSON.parse(localStorage.getItem('tarqel.company.C1') ?? ''));

test('at the till, F9 and the next scan take the quantity that is being typed', async ({ page }) => {
  await openBooks(page, 'pos', { change: goods });
  // An exception inside the page doesn't fail a test by itself. They are collected from before the
  // first key and compared with an empty list at the end.
  const errors: Error[] = [];
  page.on('pageerror', (error) => errors.push(error));
  await scan(page, '2000000000015');
  await page.locator('#posqty_CUP').focus();
  await typeText(page, '5');
  // The focus is still in the quantity of the cups. The scan must add the lids and leave 5 in that
  // field, not 5 followed by the code.
  await scan(page, '2000000000022');
  await expect(page.locator('#posqty_CUP')).toHaveValue('5');
  await page.locator('#poscash').focus();
  await typeText(page, '1000');
  await page.locator('#posqty_LID').focus();
  await typeText(page, '3');
  // F9 is pressed while the 3 is still being typed, so the sale has to take it without the field
  // being left.
  await page.keyboard.press('F9');
  // 8 × 50 and 15 % VAT.
  await expect(page.getByRole('dialog')).toContainText('540.00');
  // Read after the dialog has appeared, when the sale is known to be made.
  const { sales } = await stored(page);
  expect(sales[0]?.lines.map(({ item, qty }) => [item, qty])).toEqual([
    ['CUP', 5],
    ['LID', 3],
  ]);
  expect(errors).toEqual([]);
});

test('in a stock count that asks for quantities, the next scan records the one that was typed', async ({ page }) => {
  await openBooks(page, 'counts', { change: goods });
  await button(page, 'New count').click();
  await button(page, 'Start counting').click();
  await page.getByLabel('Ask for quantity').check();
  const pending = page.getByRole('region', { name: 'Record the quantity' });
  // Here the item's code is scanned, not its barcode. It ends in a digit like the quantity typed
  // next, so the page has to tell the two apart by the speed of the keys.
  await scan(page, 'CUP-8');
  await typeText(page, '8');
  // This scan does two things: it records 8 for the cups and makes the lids the pending item.
  await scan(page, 'LID-8');
  await expect(pending).toContainText('Lids');
  // Without a quantity, the next code has to wait.
  await scan(page, 'CUP-8');
  await expect(page.getByRole('alert').filter({ hasText: 'Enter the quantity: Lids' })).toBeVisible();
  await expect(pending).toContainText('Lids');
  await typeText(page, '9');
  // The button takes the typed 9 as a scan would; nothing else confirms it.
  await button(page, 'Finish & review').click();
  await expect(button(page, 'Post adjustment')).toBeVisible();
  const { countScans } = await stored(page);
  // Two records and not three: the scan that had to wait has left nothing behind.
  expect(countScans.map(({ item, qty }) => [item, qty])).toEqual([
    ['CUP', 8],
    ['LID', 9],
  ]);
});

/** Two customers and suppliers each. The first customer has a price list, a sales representative and payment terms. */
function parties(d: CompanyData): void {
  goods(d);
  const row = { item: 'CUP', min: 1, price: 40 };
  d.priceLists = [{ id: 'pl', code: 'PL-1', ar: 'خاصة', en: 'Special', adj: 0, from: '', to: '', active: true, rows: [row] }];
  // Just some of a representative's fields are given, hence the cast.
  d.reps = [{ id: 'rep', code: 'R-1', ar: 'سارة', en: 'Sara', active: true }] as typeof d.reps;
  d.contacts.push(
    { id: 'c1', kind: 'customer', code: 'C-001', ar: 'الواحة', en: 'Oasis', terms: 10, pl: 'pl', rep: 'rep' },
    { id: 'c2', kind: 'customer', code: 'C-002', ar: 'المنارة', en: 'Lighthouse', terms: 20 },
    { id: 's1', kind: 'supplier', code: 'S-001', ar: 'مورد أول', en: 'First supplier' },
    { id: 's2', kind: 'supplier', code: 'S-002', ar: 'مورد ثانٍ', en: 'Second supplier' },
  );
  // postStockDoc isn't handed the company, so d has to be made the current state first. By then
  // the goods and contacts that the documents refer to are in it.
  setS(d);
  const stock = { date: '2026-05-10', wh: 'WH-01', lines: [{ item: 'CUP', qty: 5, cost: 10 }] };
  // Each document gets a copy of its own, so that the two don't share one array of lines. They
  // become GRN-00001 and DN-00001, which later tests look up.
  postStockDoc({ ...structuredClone(stock), kind: 'grn', ct: 's1' });
  postStockDoc({ ...structuredClone(stock), kind: 'dn', ct: 'c1' });
}

/**
 * Focuses the list before choosing, as selectOption alone isn't the same as somebody going to the
 * field. The field that had the focus is thereby left, which ends the typing there.
 */
async function choose(page: Page, label: string, value: string): Promise<void> {
  await page.getByLabel(label).focus();
  await page.getByLabel(label).selectOption(value);
}

test('another customer brings its own prices, terms and representative, unless they were typed', async ({ page }) => {
  await openBooks(page, 'sales', { change: parties });
  await button(page, 'New invoice').click();
  await page.getByLabel('Date *').fill('2026-06-01');
  // From here on the price list gives 40 instead of 50, and 10 days of terms make 2026-06-01 due
  // on 2026-06-11.
  await choose(page, 'Customer *', 'c1');
  await choose(page, 'Item, line 1', 'CUP');
  await button(page, 'Add line').click();
  await choose(page, 'Item, line 2', 'CUP');
  await page.getByLabel('Price, line 2').focus();
  // As on the paper, which happens to be the present price.
  await typeText(page, '40');
  await expect(page.getByLabel('Price, line 1')).toHaveValue('40');
  await expect(page.getByLabel('Due date')).toHaveValue('2026-06-11');
  await choose(page, 'Customer *', 'c2');
  await expect(page.getByLabel('Price, line 1')).toHaveValue('50');
  await expect(page.getByLabel('Price, line 2')).toHaveValue('40');
  await expect(page.getByLabel('Sales rep')).toHaveValue('');
  await expect(page.getByLabel('Due date')).toHaveValue('2026-06-21');

  // Now the due date is typed as well. Neither the customer nor the new invoice date may move it;
  // 10 days from 2026-06-05 would be 2026-06-15.
  await page.getByLabel('Due date').fill('2026-07-31');
  await choose(page, 'Customer *', 'c1');
  await page.getByLabel('Date *').fill('2026-06-05');
  await button(page, 'Save as draft').click();
  const [draft] = (await stored(page)).sales;
  expect(draft).toMatchObject({ ct: 'c1', due: '2026-07-31', rep: 'rep', lines: [{ price: 40 }, { price: 40 }] });
});

test('two figures in one field stay there until one is typed', async ({ page }) => {
  await openBooks(page, 'sales', { change: parties });
  await button(page, 'New invoice').click();
  await choose(page, 'Customer *', 'c1');
  await choose(page, 'Item, line 1', 'CUP');
  const price = page.getByLabel('Price, line 1');
  await price.focus();
  await typeText(page, '4500+4500');
  // Leaving the price must neither add the two figures up nor cut the text down to one of them.
  await page.getByLabel('Qty, line 1').focus();
  await typeText(page, '2');
  await button(page, 'Save & issue').click();
  await expect(page.getByRole('alert').filter({ hasText: 'Enter one figure' })).toBeVisible();
  await expect(price).toHaveValue('4500+4500');
  // The refusal comes before anything is stored, so there isn't even a draft.
  expect((await stored(page)).sales).toEqual([]);
  await price.focus();
  // Typing into the field replaces the whole former text; otherwise the two figures would still be
  // in it.
  await typeText(page, '9000');
  await button(page, 'Save & issue').click();
  await expect(page.getByRole('dialog')).toContainText('INV-00001');
});

test('documents of the former customer or supplier are given up with a notice', async ({ page }) => {
  await openBooks(page, 'sales', { change: parties });
  await button(page, 'New invoice').click();
  await page.locator('#s_dn').focus();
  // Index 1 is the second option; the first is "None", which is all that remains further down.
  await page.locator('#s_dn').selectOption({ index: 1 });
  await button(page, 'Load').click();
  await expect(page.getByLabel('Customer *')).toHaveValue('c1');
  // The delivery note was made out to c1, so it can't stay on an invoice to c2. The page drops it
  // and says so by its number.
  await choose(page, 'Customer *', 'c2');
  await expect(page.getByRole('alert').filter({ hasText: 'DN-00001' })).toContainText('belongs to another party');
  await page.locator('#s_dn').focus();
  // c2 has no delivery note of its own, so the one of c1 must be gone from the choices too.
  await expect(page.locator('#s_dn option')).toHaveText(['None']);
  await button(page, 'Save & issue').click();
  await expect(page.getByRole('dialog')).toContainText('INV-00001');

  await page.goto('/local.html#bills');
  await button(page, 'New bill').click();
  await page.locator('#b_grn').focus();
  await page.locator('#b_grn').selectOption({ index: 1 });
  await button(page, 'Load').click();
  // The same on the buying side: the receipt of goods came from s1.
  await choose(page, 'Supplier *', 's2');
  await expect(page.getByRole('alert').filter({ hasText: 'GRN-00001' })).toBeVisible();
  await button(page, 'Save & approve').click();
  // Without the receipt behind it, the line needs an account, and none was chosen. The bill is
  // therefore refused.
  await expect(page.getByText('Choose a valid account on line 1')).toBeVisible();
  const { sales, stockDocs } = await stored(page);
  // The invoice was issued without the note, and neither of the two stock documents counts as
  // invoiced or billed, so both can still be used for the right party.
  expect([sales[0]?.dn, stockDocs.map(({ invoiced, billed }) => [invoiced, billed])]).toEqual([
    undefined,
    [
      [undefined, undefined],
      [undefined, undefined],
    ],
  ]);
});

test('a customer found by typing counts when the typing ends, not with every key', async ({ page }) => {
  await openBooks(page, 'sales', { change: parties });
  await button(page, 'New invoice').click();
  await choose(page, 'Customer *', 'c2');
  await page.getByLabel('Customer *').focus();
  // On the way, "C-00" chooses the first customer.
  await typeText(page, 'C-00');
  await expect(page.getByLabel('Customer *')).toHaveValue('c1');
  // The list already shows c1, but its representative must not have come yet, as the typing goes
  // on.
  await expect(page.getByLabel('Sales rep')).toHaveValue('');
  await typeText(page, '1');
  // Tab leaves the list and so ends the typing; now the customer counts.
  await page.keyboard.press('Tab');
  await expect(page.getByLabel('Sales rep')).toHaveValue('rep');

  // A wrong item is corrected after the rest of the line was typed.
  await page.getByLabel('Price, line 1').fill('95.5');
  // Goes through the wrong item to the right one. Both would bring a price of 50, but the typed
  // 95.5 has to outlast them.
  for (const code of ['LID', 'CUP']) {
    await page.getByLabel('Item, line 1').focus();
    await typeText(page, code);
    await page.keyboard.press('Tab');
    await expect(page.getByLabel('Description, line 1')).toBeFocused();
  }
  // Saves and issues from the keyboard, with the focus still in the description.
  await page.keyboard.press('Control+Enter');
  await expect(page.getByRole('dialog')).toContainText('INV-00001');
  const [sale] = (await stored(page)).sales;
  // The description was not typed, so it has followed the item to "Cups", while the price has
  // stayed.
  expect(sale).toMatchObject({ ct: 'c1', lines: [{ item: 'CUP', desc: 'Cups', price: 95.5 }] });
});

test('the category of an asset on a bill gives account and life, until a life is typed', async ({ page }) => {
  await openBooks(page, 'bills');
  await button(page, 'New bill').click();
  await page.locator('#l_0_asset').check();
  const life = page.locator('#l_0_life');
  const category = page.locator('#l_0_assetCat');
  for (const [chosen, months] of [
    ['FUR', '84'],
    ['VEH', '48'],
  ] as const) {
    await category.focus();
    await category.selectOption(chosen);
    await expect(life).toHaveValue(months);
    // Going into the field without typing doesn't make its value a typed one: the second round
    // still turns 84 into 48.
    await life.focus();
  }
  await life.fill('30');
  await category.focus();
  // This category gave 84 before. Since 30 was typed, it no longer does.
  await category.selectOption('FUR');
  await expect(life).toHaveValue('30');
  await page.locator('#l_0_asset').uncheck();
  // The account had come with the category, so it goes when the line is no longer an asset.
  await expect(page.locator('#l_0_acc')).toHaveValue('');
});

test('the cost of received goods follows the currency of their bill until a price is typed', async ({ page }) => {
  await openBooks(page, 'grn', {
    change(d) {
      parties(d);
      // At a rate of 4, the cost of 10 from the receipt becomes 2.5 dollars.
      d.settings.fx = { list: [{ code: 'USD', ar: 'دولار', en: 'US dollar', rate: 4, on: true }], at: '' };
    },
  });
  await page.getByRole('row', { name: 'GRN-00001' }).click();
  await button(page, 'Create supplier bill').click();
  await page.getByLabel('Currency').selectOption('USD');
  await expect(page.getByLabel('Price, line 1')).toHaveValue('2.5');
  // The price follows the rate as well: 10 / 5 = 2.
  await page.getByLabel('Rate (SAR per unit)').fill('5');
  await expect(page.getByLabel('Price, line 1')).toHaveValue('2');
  await page.getByLabel('Price, line 1').fill('3');
  // Going back to 4 would give 2.5 again, but the typed 3 stays.
  await page.getByLabel('Rate (SAR per unit)').fill('4');
  await expect(page.getByLabel('Price, line 1')).toHaveValue('3');
});

test('a payment is applied as far as its amount goes; what was cleared stays empty', async ({ page }) => {
  await openBooks(page, 'bills', {
    change(d) {
      parties(d);
      const lines = [{ desc: 'x', qty: 1, price: 1000, tax: 'Z', acc: '5210' }];
      // saveBill returns the bill whose id approveBill needs. The two approved bills of 1000 are
      // BIL-00001 of May and BIL-00002 of June, so the first is the older one.
      for (const date of ['2026-05-10', '2026-06-10']) approveBill(saveBill({ ct: 's1', date, lines }).id);
    },
  });
  // Finds the field for the part of the payment that goes to one bill, by the bill's number in the
  // row.
  const part = (no: string) => page.getByRole('row', { name: no }).getByRole('textbox');
  await page.getByRole('row', { name: 'BIL-00002' }).click();
  await button(page, 'Pay').click();
  await page.getByLabel('Amount').fill('600');
  await expect(part('BIL-00002')).toHaveValue('600');
  await page.getByLabel('Bank fee').fill('15');
  // Switches to the other kind of payment and back, clearing the fee in between. The 15 typed
  // earlier must not return, while the 600 on the bill must still be there.
  await button(page, 'Expense / other account').click();
  await page.getByLabel('Bank fee').fill('');
  await button(page, 'To a supplier').click();
  await expect(page.getByLabel('Bank fee')).toHaveValue('');
  await expect(part('BIL-00002')).toHaveValue('600');
  // Two cells of a spreadsheet.
  await page.context().grantPermissions(['clipboard-read', 'clipboard-write']);
  await page.evaluate(() => navigator.clipboard.writeText('250\t300'));
  // The tab between 250 and 300 makes it two figures. The paste is refused with a notice and the
  // amount stays 600, as the stored voucher shows.
  await page.getByLabel('Amount').press('Control+v');
  await expect(page.getByRole('alert').filter({ hasText: 'more than one figure' })).toBeVisible();
  await button(page, 'Post voucher').click();

  const [voucher] = (await stored(page)).vouchers;
  expect(voucher).toMatchObject({ amount: 600, fee: 0, alloc: [{ amt: 600 }] });
  await page.goto('/local.html#payments');
  await button(page, 'New payment').click();
  await choose(page, 'Supplier *', 's1');
  // 1000 is open on the first bill and 400 on the second, after the 600 just paid; together 1400.
  await button(page, 'Auto-apply (oldest first)').click();
  await expect(page.getByLabel('Amount')).toHaveValue('1400');
  // The oldest bill is served first: 1000 goes to BIL-00001 and the remaining 100 to BIL-00002.
  await page.getByLabel('Amount').fill('1100');
  await expect(part('BIL-00002')).toHaveValue('100');
  await part('BIL-00002').fill('50');
  // By the same rule BIL-00002 would now get 200, but its part was typed and stays 50.
  await page.getByLabel('Amount').fill('1200');
  await expect(part('BIL-00002')).toHaveValue('50');
});

test('the end of a term follows its start until it is typed', async ({ page }) => {
  await openBooks(page, 'contracts', { change: (d) => applyAddon(d, 'contracts') });
  // The names in the tuple say what each string is for. A contract ends a year after its start,
  // less a day; a leave and a holiday end on the day they begin.
  const cases: [route: string, open: string, start: string, end: string, follows: string][] = [
    ['contracts', 'connew', '#cn_start', '#cn_end', '2027-06-30'],
    ['leaves', 'hlvnew', '#l_from', '#l_to', '2026-07-01'],
    ['attendance', 'hholiday', '#ho_from', '#ho_to', '2026-07-01'],
  ];
  for (const [route, open, start, end, follows] of cases) {
    await page.goto(`/local.html#${route}`);
    await page.locator(`[data-a="${open}"]`).first().click();
    await page.locator(start).fill('2026-07-01');
    await expect(page.locator(end)).toHaveValue(follows);
    await page.locator(end).fill('2027-12-31');
    // Moving the start again shows that the typed end no longer follows.
    await page.locator(start).fill('2026-08-01');
    await expect(page.locator(end)).toHaveValue('2027-12-31');
    // The form has to be gone before the next route is opened.
    await page.keyboard.press('Escape');
    await page.keyboard.press('Escape');
  }
  // The operator's console has the term of a subscriber.
  await page.evaluate(() => sessionStorage.setItem('tarqel.session2', JSON.stringify({ k: 'owner', id: 'O1' })));
  // The session in the store has been changed behind the page's back; the reload makes the page
  // start with it.
  await page.reload();
  await button(page, 'Subscribers').click();
  await button(page, 'New subscriber').click();
  await page.getByLabel('Start date').fill('2026-07-01');
  // The suggested term covers 31 days, with the first and the last one counted.
  await expect(page.getByLabel('End date')).toHaveValue('2026-07-31');
});

test('a year of the Hijri calendar is refused at its field, and the input stays', async ({ page }) => {
  await openBooks(page, 'employees');
  await button(page, 'New employee').first().click();
  await page.getByLabel('Name (Arabic)').fill('سالم');
  await page.getByLabel('Basic salary').fill('9000');
  // This is a well-formed date, so the field itself accepts it. The year tells that it was meant
  // for the other calendar, and the refusal comes on saving.
  await page.getByLabel('Hire date').fill('1447-01-01');
  await button(page, 'Save').click();
  await expect(page.getByRole('alert')).toContainText('Enter a Gregorian date');
  await expect(page.getByLabel('Hire date')).toBeFocused();
  await expect(page.getByLabel('Name (Arabic)')).toHaveValue('سالم');
});

test('a date that no document takes is named in its field, also when customer or account are missing', async ({ page }) => {
  await openBooks(page, 'sales', { change: parties });
  const date = page.getByLabel('Date *');
  // Nothing but the date is filled in on either form. The message still has to be about the date,
  // and the focus has to go there, not to the missing customer or account.
  for (const [route, open, save] of [
    ['sales', 'New invoice', 'Save & issue'],
    ['receipts', 'New receipt', 'Post voucher'],
  ] as const) {
    await page.goto(`/local.html#${route}`);
    await button(page, open).click();
    await date.fill('1447-01-01');
    await button(page, save).click();
    await expect(page.getByRole('alert')).toContainText('Enter a Gregorian date');
    await expect(date).toBeFocused();
    await page.keyboard.press('Escape');
    await page.keyboard.press('Escape');
  }
});

test("a date that has probably got the new year by mistake is asked about once, with the button's other question", async ({
  page,
}) => {
  // Set before the books are opened, so that the page finds itself in early January, when the
  // wrong year is easily typed.
  await page.clock.setFixedTime('2027-01-05T12:00:00');
  await openBooks(page, 'bills', {
    change(d) {
      parties(d);
      setS(d);
      const lines = [{ desc: 'Power', qty: 1, price: 100, tax: 'S', acc: '5203' }];
      // Both bills have the same supplier and the same supplier's number, which is what raises the
      // question about another bill.
      for (const date of ['2026-11-28', '2026-12-28']) saveBill({ ct: 's1', date, supRef: 'A-1', lines });
    },
  });
  const states = async () => (await stored(page)).bills.map(({ date, status }) => [date, status]);
  // Opens the draft of that day, gives it a date at the end of 2027 and tries to approve it. One
  // notice must hold both questions: the one about the year and the one about the repeated number.
  const edit = async (day: string): Promise<void> => {
    await page.getByRole('row', { name: day }).click();
    await button(page, 'Edit').click();
    await page.getByLabel('Date *').fill('2027-12-28');
    await button(page, 'Save & approve').click();
    await expect(page.getByText("Is 2027-12-28 right? Last year's would be 2026-12-28.")).toContainText('Is this another bill?');
  };
  await edit('2026-12-28');
  // A single yes answers both, and the bill keeps the unusual date.
  await button(page, 'Yes, approve it').click();
  // Reading the store doesn't wait as locators do, so the check is repeated until the approval is
  // saved.
  await expect.poll(states).toContainEqual(['2027-12-28', 'approved']);
  await page.keyboard.press('Escape');

  await edit('2026-11-28');
  // With another number and last year's date, both reasons to ask are gone, and the bill is
  // approved at once.
  await page.getByLabel('Supplier invoice no.').fill('A-2');
  await page.getByLabel('Date *').fill('2026-12-28');
  await button(page, 'Save & approve').click();
  await expect.poll(states).toContainEqual(['2026-12-28', 'approved']);
});

test('a field names the values that it takes', async ({ page }) => {
  // Terms of 99,999 days are above the 36,600 that the form accepts today; the last part of the
  // test needs that.
  const old = { id: 'old', kind: 'customer', code: 'C-OLD', ar: 'قديم', en: 'Old', country: 'AE', terms: 99_999 } as const;
  await openBooks(page, 'pricelists', { change: ({ contacts }) => contacts.push(old) });
  await button(page, 'Price list').click();
  await page.getByLabel('Name *').fill('خاصة');
  await page.getByLabel('Until').fill('9999-12-31');
  // The same far date is accepted as an end but not as a beginning: "Until" keeps it, and the
  // stored list still has it.
  await page.getByLabel('Valid from').fill('9999-12-31');
  await button(page, 'Save').click();
  await expect(page.getByRole('alert')).toContainText('Enter a Gregorian date');
  await expect(page.getByLabel('Valid from')).toBeFocused();
  await page.getByLabel('Valid from').fill('2026-01-01');
  await page.getByLabel('Price', { exact: true }).fill('-45');
  await button(page, 'Save').click();
  await expect(page.getByRole('alert')).toContainText("This figure can't be negative");
  // A line that lacks its item isn't left out in silence; one in which nothing was typed is.
  await page.getByLabel('Price', { exact: true }).fill('45');
  await button(page, 'Save').click();
  await expect(page.getByRole('alert')).toHaveText('Line 1 lacks: Item');
  // Emptying the price leaves a line in which nothing is typed, so it is dropped without a message
  // and the list can be saved.
  await page.getByLabel('Price', { exact: true }).fill('');
  await button(page, 'Save').click();
  await expect(page.getByRole('dialog')).toHaveCount(0);
  expect((await stored(page)).priceLists).toMatchObject([{ from: '2026-01-01', to: '9999-12-31' }]);

  await page.goto('/local.html#pipeline');
  await button(page, 'Opportunity').click();
  await page.getByLabel('Company').fill('الواحة');
  await page.getByLabel('Win probability').fill('150');
  await button(page, 'Save').click();
  // 150 is refused at its own field, which gets the focus; with 50 the form closes.
  await expect(page.getByRole('alert')).toContainText('A percentage is between 0 and 100');
  await expect(page.getByLabel('Win probability')).toBeFocused();
  await page.getByLabel('Win probability').fill('50');
  await button(page, 'Save').click();
  await expect(page.getByRole('dialog')).toHaveCount(0);

  await page.goto('/local.html#customers');
  await button(page, 'New customer').click();
  // A date typed as one number, far above the limit for days.
  await page.getByLabel('Payment terms').fill('20261226');
  await button(page, 'Save').click();
  await expect(page.getByRole('alert')).toContainText('The number of days is between 0 and 36,600');
  await page.keyboard.press('Escape');
  await page.keyboard.press('Escape');

  // What earlier releases took doesn't stand in the way of other changes.
  await page.getByRole('row', { name: 'C-OLD' }).click();
  await button(page, 'Edit details').click();
  // Just the phone is changed. The old terms are out of range but untouched, so they must not stop
  // the saving.
  await page.getByLabel('Phone').fill('0501234567');
  await button(page, 'Save').click();
  await expect(page.getByRole('dialog')).toHaveCount(0);
});
