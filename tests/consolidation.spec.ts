/*
 * Checks two calculations that end in a figure on the screen: a group of two companies with
 * different currencies, and a bill with tax withheld from its supplier. For the group, the same
 * trade is recorded once in each company's books, so that the two sides cancel out when the
 * closing rate is entered. The subsidiary's books go straight into the browser's storage, while
 * the parent's are the ones that are opened. The second test shares nothing with the first but the
 * helpers.
 */
import { expect, type Page, test } from '@playwright/test';
import { setS } from '../src/kernel/state.ts';
import { emptyCompany } from '../src/ledger/company.ts';
import { approveBill, saveBill } from '../src/ledger/documents/bills.ts';
import { issueSale, saveSale } from '../src/ledger/documents/sales.ts';
import type { CompanyData } from '../src/ledger/records.ts';
import { openBooks } from './books.ts';
import { button, typeText } from './steps.ts';

/** Withholding tax and the consolidation of a group. */

const PARENT = { ar: 'رواق الخليج', en: 'Riwaq Gulf' };
const SUBSIDIARY = { ar: 'رواق للصيانة', en: 'Riwaq Maintenance' };
const year = new Date().getFullYear();
const date = `${year}-01-01`;
const line = { desc: 'x', qty: 10, price: 100, tax: 'Z' };

/** The parent sells to its subsidiary, which keeps its books in dollars. */
function parentBooks(d: CompanyData): void {
  // `saveSale` and `issueSale` take no books as an argument; they work on those set here, so this
  // has to come first.
  setS(d);
  d.contacts.push({ id: 'c1', kind: 'customer', code: 'C-001', ...SUBSIDIARY });
  // 10 × 375 = 3,750 here equals the subsidiary's bill of 10 × 100 = 1,000 dollars at 3.75.
  // Another price would leave a difference between the two sides.
  issueSale(saveSale({ ct: 'c1', date, lines: [{ ...line, price: 375, acc: '4101' }] }).id);
}

async function addSubsidiary(page: Page): Promise<void> {
  const d = emptyCompany();
  d.settings.currency = 'USD';
  Object.assign(d.settings.company, SUBSIDIARY);
  d.contacts.push({ id: 's1', kind: 'supplier', code: 'S-001', ...PARENT });
  setS(d);
  approveBill(saveBill({ ct: 's1', date, lines: [{ ...line, acc: '5202' }] }).id);
  // An init script runs before the page's own scripts at each navigation, so it must be registered
  // before `openBooks` loads the page. The books are turned into text here, before `parentBooks`
  // sets others.
  await page.addInitScript((text) => localStorage.setItem('tarqel.company.C2', text), JSON.stringify(d));
}

test('a group is consolidated: rates are entered, trade within the group disappears', async ({ page }) => {
  await addSubsidiary(page);
  const companies = [
    { id: 'C1', ...PARENT, created: '' },
    { id: 'C2', ...SUBSIDIARY, created: '' },
  ];
  await openBooks(page, 'consol', { change: parentBooks, tenant: { companies } });
  const row = (text: string) => page.getByRole('row', { name: text });
  await expect(page.getByText('There is no exchange rate')).toContainText('Riwaq Maintenance');

  // The figures follow every key, and the date stays as it is typed.
  await page.getByLabel('From').focus();
  // The digits go in as month, day and year. A redraw that replaced the field halfway would lose
  // some of them.
  await typeText(page, `0101${year - 1}`);
  await expect(page.getByLabel('From')).toHaveValue(`${year - 1}-01-01`);

  await button(page, 'Companies & eliminations').click();
  // Balances within the group can't be compared before that.
  await expect(page.locator('#view .err')).toHaveCount(0);
  const eliminated = page.locator('section', { hasText: 'Automatic eliminations' }).getByRole('row');
  await expect(eliminated).toHaveCount(2);
  await page.getByLabel('Closing rate').fill('3.75');
  await page.keyboard.press('Tab');
  // 1,000 dollars payable × 3.75 = 3,750.00, which proves that the rate reached the eliminations
  // without saving anything.
  await expect(eliminated.last()).toHaveText(/Riwaq Maintenance.*Accounts payable.*\(3,750.00\)/);
  await page.getByLabel('Ownership').fill('80');
  await page.keyboard.press('Tab');

  // A debit without an account is refused and the dialog stays open. Escape drops the line, so it
  // can't change the statements below.
  await button(page, 'Line').click();
  await page.getByLabel('Debit').fill('5');
  await button(page, 'Save').click();
  await expect(page.getByRole('dialog')).toContainText('Choose an account and enter a debit or a credit');
  await page.keyboard.press('Escape');

  await button(page, 'Consolidated statements').click();
  // The subsidiary's loss of 3,750.00 belongs to others for a fifth.
  await expect(row('Non-controlling interests').first()).toContainText('(750.00)');
});

test('a bill takes the withholding category of its supplier, and the payment is less', async ({ page }) => {
  const supplier = { kind: 'supplier', terms: 30 } as const;
  await openBooks(page, 'bills', {
    change: (d) =>
      d.contacts.push(
        { id: 's1', code: 'S-001', ar: 'استشارات دلتا', en: 'Delta Consulting', whtCat: 'tech', ...supplier },
        { id: 's2', code: 'S-002', ar: 'قرطاسية', en: 'Stationery', ...supplier },
      ),
  });
  await button(page, 'New bill').click();
  const rate = page.getByLabel('Withholding rate %');
  await page.locator('#b_ct').selectOption('s1');
  await expect(rate).toHaveValue('5');
  await page.locator('#b_ct').selectOption('s2');
  // The second supplier has no category, so the 5 of the first must not linger. Going back to the
  // first one brings it in again.
  await expect(rate).toHaveValue('');
  await page.locator('#b_ct').selectOption('s1');
  await page.locator('#l_0_desc').fill('Advice');
  await page.keyboard.press('Tab');
  await typeText(page, '5202');
  await page.keyboard.press('Enter');
  await page.locator('#l_0_price').fill('1000');
  await button(page, 'Save & approve').click();
  // 1,000 + 15% VAT = 1,150, less 5% of the 1,000 before VAT = 50, leaves 1,100 to pay.
  await expect(page.getByRole('row', { name: 'Delta Consulting' })).toContainText('1,100.00');
});
