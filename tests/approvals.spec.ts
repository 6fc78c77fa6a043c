/*
 * Drives the approval of documents through the browser, from sending a request to the number that
 * the posted document gets. Each test opens prepared books with openBooks and then plays several
 * people in one page: takeOver switches the user and the screen, so the steps build on each other
 * and can't be reordered. Requests are told apart by their APR numbers, which count up as
 * documents are sent. A rejected document gets a new request when it is sent again.
 */
import { expect, test } from '@playwright/test';
import { setS } from '../src/kernel/state.ts';
import { saveSale } from '../src/ledger/documents/sales.ts';
import type { CompanyData } from '../src/ledger/records.ts';
import { openBooks } from './books.ts';
import { button, takeOver, typeText } from './steps.ts';

/** One customer and the draft of an invoice. */
function invoice(d: CompanyData): void {
  d.contacts.push({ id: 'c1', kind: 'customer', code: 'C-001', ar: 'مدارس آفاق', en: 'Afaq Schools' });
  // saveSale is given no books, so the state has to point at d first. The customer is added
  // before, because the sale refers to c1.
  setS(d);
  saveSale({ ct: 'c1', date: '2026-05-10', lines: [{ desc: 'تركيب', qty: 1, price: 900, disc: 0, tax: 'S', acc: '4101' }] });
}

test('an invoice by a user without the right to post is rejected, sent again and approved', async ({ page }) => {
  await openBooks(page, 'sales', { lang: 'ar', role: 'sales', change: invoice });
  const status = page.getByRole('status');
  // A name matches as a part of the row's text, so a customer or a request number is enough to
  // find its row.
  const row = (name: string) => page.getByRole('row', { name });
  // Starts from the list with no dialog open, since its first step is a click on the row. The
  // number has to match in full, so a request that is sent twice or counted wrongly shows up here.
  const send = async (no: string) => {
    await row('مدارس آفاق').click();
    await button(page, 'إصدار').click();
    await expect(status).toHaveText(`أُرسل للاعتماد برقم ${no}`);
  };
  await send('APR-00001');
  await expect(page.getByRole('dialog')).toContainText('بانتظار الاعتماد · APR-00001');

  await takeOver(page, 'accountant', 'approvals');
  await row('APR-00001').press('Enter');
  await button(page, 'رفض').click();
  // Rejecting without a note is refused, and the request stays open for the second attempt below.
  await expect(page.getByRole('alert')).toHaveText('اكتب سبب الرفض');
  await page.getByLabel('ملاحظة').fill('السعر قديم');
  await button(page, 'رفض').click();
  await expect(page.locator('#view')).toContainText('لا توجد طلبات بانتظار اعتمادك');

  await takeOver(page, 'sales', 'sales');
  await row('مدارس آفاق').click();
  await expect(page.getByRole('dialog')).toContainText('رُفض الاعتماد: السعر قديم');
  // The dialog has to go before send can click the row again.
  await page.keyboard.press('Escape');
  await send('APR-00002');

  await takeOver(page, 'accountant', 'approvals');
  await row('APR-00002').press('Enter');
  // The approver can look at the document from the request, which also names who sent it. The
  // decision itself is made in the request, so that is opened once more.
  await button(page, 'فتح المستند').click();
  await expect(page.getByRole('dialog')).toContainText('مقدم من موظف مبيعات');
  await page.keyboard.press('Escape');
  await row('APR-00002').press('Enter');
  await button(page, 'اعتماد وترحيل').click();
  await expect(status).toHaveText('تم الاعتماد والترحيل');
  await page.getByRole('tab', { name: 'كل الطلبات' }).click();
  await expect(row('APR-00002')).toContainText('معتمد');
  await page.goto('/local.html#sales');
  // Two requests were needed, yet the invoice has the first number: the rejected one has used up
  // none.
  await expect(row('مدارس آفاق')).toContainText('INV-00001');
});

test('a rejected payment is corrected and sent again with its fields filled in', async ({ page }) => {
  await openBooks(page, 'payments', { role: 'accountant' });
  await button(page, 'New payment').click();
  await button(page, 'Expense / other account').click();
  await page.locator('#v_payee').fill('Landlord');
  await page.locator('#vlines .pick').first().click();
  // "Current assets" and "Partners current account" hold these letters too.
  await typeText(page, 'rent');
  await page.keyboard.press('Enter');
  // The comparison minds capitals, so "Current assets" would not pass for "Rent".
  await expect(page.locator('#vlines .pick').first()).toContainText('Rent');
  // The amounts lie on both sides of the limit: 20,000 becomes a request, while the corrected
  // 9,000 appears among the payments without anybody else deciding.
  await page.locator('#vl_0_amt').fill('20,000');
  await button(page, 'Post voucher').click();

  await takeOver(page, 'cfo', 'approvals');
  await page.getByRole('row', { name: 'APR-00001' }).click();
  await page.getByLabel('Note').fill('Half of it');
  await button(page, 'Reject').click();

  await takeOver(page, 'accountant', 'approvals');
  await page.getByRole('tab', { name: 'My requests' }).click();
  await page.getByRole('row', { name: 'APR-00001' }).click();
  await button(page, 'Correct & send again').click();
  await expect(page.locator('#v_payee')).toHaveValue('Landlord');
  await page.locator('#vl_0_amt').fill('9,000');
  await button(page, 'Post voucher').click();
  await page.goto('/local.html#payments');
  // The payee stays the same through all corrections, so this locator finds the payment again
  // whatever its amount is. It is looked up anew at each use and outlives the changes of user.
  const row = page.getByRole('row', { name: 'Landlord' });
  await expect(row).toContainText('9,000.00');

  // What a correction raises above the limit is approved like a new payment, also when its author approves payments.
  const decide = async (no: string, decision: string) => {
    // The cfo is the author of these corrections, so another user decides. Afterwards the cfo
    // returns to where the test goes on: to the requests after a rejection, to the payments after
    // an approval.
    await takeOver(page, 'admin', 'approvals');
    await page.getByRole('row', { name: no }).click();
    await page.getByLabel('Note').fill('Once more');
    await button(page, decision).click();
    await takeOver(page, 'cfo', decision === 'Reject' ? 'approvals' : 'payments');
  };
  const saveAs = async (amount: string, no: string) => {
    await page.locator('#vl_0_amt').fill(amount);
    await button(page, 'Save changes').click();
    await expect(page.getByRole('status')).toContainText(`Sent for approval as ${no}`);
  };
  await takeOver(page, 'cfo', 'payments');
  await row.click();
  await button(page, 'Edit').click();
  await saveAs('50,000', 'APR-00002');
  // While the correction to 50,000 waits, the payment keeps its old amount.
  await expect(row).toContainText('9,000.00');
  await decide('APR-00002', 'Reject');
  await page.getByRole('tab', { name: 'My requests' }).click();
  await page.getByRole('row', { name: 'APR-00002' }).click();
  await button(page, 'Correct & send again').click();
  // Sending a rejected correction again still ends in "Save changes", not in a new voucher: it
  // remains a correction of the same payment.
  await saveAs('40,000', 'APR-00003');
  await decide('APR-00003', 'Approve & post');
  await expect(row).toContainText('40,000.00');
});

test('the only user of a company approves an own request', async ({ page }) => {
  const alone = (d: CompanyData) => {
    invoice(d);
    // With one user left there is nobody else to ask, which is what makes the application offer
    // own approvals.
    d.users = d.users.filter(({ id }) => id === 'admin');
    // The draft balances at 500 and has no number yet; it gets JV-00001 on posting. The cast turns
    // off the type check for this shortened entry.
    d.entries.push({
      id: 'j1',
      no: '',
      date: '2026-05-10',
      memo: 'Rent',
      ref: '',
      status: 'draft',
      lines: [
        { acc: '5203', dr: 500, cr: 0 },
        { acc: '1101', dr: 0, cr: 500 },
      ],
    } as never);
  };
  await openBooks(page, 'journal', { change: alone });
  await page.getByRole('row', { name: 'Rent' }).click();
  await button(page, 'Post').click();
  const status = page.getByRole('status');
  await expect(status).toContainText('Sent for approval as APR-00001. Nobody else can approve it');
  // The offer is a button within the message itself. Once it is accepted, the same user can
  // decide.
  await status.getByRole('button', { name: 'Let administrators approve their own requests' }).click();
  await button(page, 'Approve & post').click();
  await expect(status).toHaveText('Approved and posted');
  await expect(page.getByRole('row', { name: 'Rent' })).toContainText('JV-00001');
});
