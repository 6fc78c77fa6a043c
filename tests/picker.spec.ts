/*
 * Drives a searchable picker by keyboard and mouse, first as the parent field of an account
 * dialog, then in an invoice with long lists. A test opens its books through openBooks, in two
 * cases after a change function has added contacts, items or projects to the data. The button of
 * the picker is a .pick element, while the open list is found as .ap from the page. In the invoice
 * the button stands right behind the select it serves, so #s_ct + .pick shows what #s_ct holds.
 * Focus and choice carry over from step to step, so the order of the steps matters.
 */
import { expect, test } from '@playwright/test';
import type { Contact, Project, StockDoc } from '../src/ledger/records.ts';
import { openBooks } from './books.ts';
import { typeText } from './steps.ts';

test('an account is found and picked by keyboard alone', async ({ page }) => {
  // The names and texts looked for below are Arabic because of this language; the other tests pass
  // none and look for English ones.
  await openBooks(page, 'accounts', { lang: 'ar' });
  await page.getByRole('button', { name: 'حساب جديد' }).click();
  const dialog = page.locator('#ov');
  const parent = dialog.locator('.pick');
  await expect(parent).toHaveText('— حساب جذري —');
  // The dialog has to focus the picker by itself, because the Enter that follows goes to whatever
  // has the focus.
  await expect(parent).toBeFocused();
  await page.keyboard.press('Enter');
  // The search folds Arabic letters and also matches the names of parent accounts.
  await typeText(page, 'غير المتداوله اهلاك');
  const accounts = page.locator('.ap').getByRole('option');
  // An array of one pattern demands that a single option is left. The typed words have ه for ة and
  // a bare ا for إ, and still lead to this account.
  await expect(accounts).toHaveText([/^129مجمع الإهلاك/]);
  await page.keyboard.press('Escape');
  await expect(accounts).toHaveCount(0);
  await expect(parent).toBeFocused();
  // A press outside closes the picker alone.
  await page.keyboard.press('Enter');
  // The dialog must survive this press near the corner of the window, or the focus call below
  // would find no picker.
  await page.mouse.click(5, 5);
  await expect(accounts).toHaveCount(0);
  await parent.focus();

  // A letter opens the picker too and begins the search.
  await page.keyboard.type('5');
  await page.keyboard.press('ArrowDown');
  await page.keyboard.press('Enter');
  await expect(parent).toHaveText('51 · التكاليف المباشرة');
  // The chosen parent also fills in other fields: a code that begins with its own 51, and the
  // type.
  await expect(dialog.locator('#a_code')).toHaveValue('5107');
  await expect(dialog.locator('#a_type')).toHaveValue('expense');

  // Tab leaves the picker as it would leave its button, and Escape then closes the dialog.
  await page.keyboard.press('Enter');
  await page.keyboard.press('Tab');
  await expect(dialog.locator('#a_code')).toBeFocused();
  await page.keyboard.press('Escape');
  await expect(dialog).toHaveCount(0);
});

test('one of thousands of items, or of a hundred customers, is found by a part of its name', async ({ page }) => {
  await openBooks(page, 'sales', {
    change(d) {
      // One customer alone has an Arabic name, so that the search for it further down can lead to
      // C-7 and nobody else.
      for (let n = 1; n <= 100; n++)
        d.contacts.push({
          id: `c${n}`,
          kind: 'customer',
          code: `C-${n}`,
          ar: n === 7 ? 'متجر' : '',
          en: `Shop ${n}`,
          active: true,
        } as Contact);
      // The price equals the number of the item, so the price field later proves which item was
      // taken.
      for (let n = 1; n <= 3000; n++)
        d.items.push({
          id: `i${n}`,
          code: `P-${n}`,
          ar: '',
          en: `Spare part ${n}`,
          type: 'service',
          cat: '',
          price: n,
          active: true,
        });
    },
  });
  await page.getByRole('button', { name: 'New invoice' }).click();
  const customer = page.locator('#s_ct + .pick');
  // Saving without a customer moves the focus to the picker, and the typing below relies on that.
  await page.getByRole('button', { name: 'Save & issue' }).click();
  await expect(customer).toBeFocused();
  await typeText(page, 'shop 42');
  await page.keyboard.press('Enter');
  await expect(customer).toHaveText('C-42 · Shop 42');
  await expect(page.locator('#s_ct')).toHaveAttribute('aria-invalid', 'false');
  // Tab takes the highlighted one as well, as in a plain list.
  await typeText(page, 'shop 57');
  await page.keyboard.press('Tab');
  await expect(customer).toHaveText('C-57 · Shop 57');
  await expect(page.locator('#s_date')).toBeFocused();
  // But not the one under the mouse, and a search that was deleted again leaves the customer.
  const customers = page.locator('.ap').getByRole('option');
  await customer.click();
  await customers.filter({ hasText: 'C-58 ' }).hover();
  await page.keyboard.press('Tab');
  await customer.click();
  // After the x is deleted the search is empty again, and Tab must then keep C-57 instead of
  // taking an entry of the full list.
  await typeText(page, 'x');
  await page.keyboard.press('Backspace');
  await page.keyboard.press('Tab');
  await expect(customer).toHaveText('C-57 · Shop 57');
  // Names are found in both languages.
  await customer.click();
  await typeText(page, 'متجر');
  // The blank after the 7 is part of the pattern and keeps C-70 from passing for C-7.
  await expect(customers).toHaveText([/C-7 /]);
  await page.keyboard.press('Escape');

  const item = page.locator('#lines .pick').first();
  await item.click();
  const items = page.locator('.ap').getByRole('option');
  await typeText(page, 'part 2000');
  await expect(items).toHaveText([/P-2000/]);
  await page.keyboard.press('Enter');
  await expect(item).toHaveText('P-2000 · Spare part 2000');
  await expect(page.locator('#l_0_price')).toHaveValue('2000');
  // The list opens at the chosen item and goes on in both directions.
  await item.click();
  await expect(items.filter({ hasText: 'P-2000 ' })).toBeInViewport();
  // Sixty presses lead from P-2000 to P-1940, one item each, and the list has to scroll along.
  for (let n = 0; n < 60; n++) await page.keyboard.press('ArrowUp');
  await expect(items.filter({ hasText: 'P-1940 ' })).toBeInViewport();
});

test('eight customers or projects are searched, and show what a loaded delivery has chosen', async ({ page }) => {
  await openBooks(page, 'sales', {
    change(d) {
      // Eight of each are enough to give both fields a picker, which the last two expectations
      // need.
      for (let n = 1; n <= 8; n++) {
        d.contacts.push({ id: `c${n}`, kind: 'customer', code: `C-${n}`, ar: '', en: `Shop ${n}`, active: true } as Contact);
        d.projects.push({ id: `p${n}`, code: `P-${n}`, ar: '', en: `Site ${n}`, active: true } as Project);
      }
      d.items.push({ id: 'i1', code: 'I-1', ar: '', en: 'Pipe', type: 'stock', cat: '', price: 5, active: true });
      const note = { id: 'd1', kind: 'dn', no: 'DN-00001', date: '2026-12-01', status: 'posted' };
      // The customer c5 and the project p3 must show up in the pickers although nobody has picked
      // them there.
      d.stockDocs.push({ ...note, ct: 'c5', proj: 'p3', lines: [{ item: 'i1', qty: 2 }] } as StockDoc);
    },
  });
  await page.getByRole('button', { name: 'New invoice' }).click();
  await page.locator('#s_dn').focus();
  await page.locator('#s_dn').selectOption('d1');
  await page.getByRole('button', { name: 'Load' }).click();
  await expect(page.locator('#s_ct + .pick')).toHaveText('C-5 · Shop 5');
  await expect(page.locator('#s_proj + .pick')).toHaveText('P-3 · Site 3');
});
