/*
 * Covers activity modules from three sides: a contract module switched on by hand, a company
 * created for an activity, and a club's front desk at work. Each test opens its own books; the
 * first two work through the setup and company screens, while the third has the club add-on
 * applied to the data beforehand. The club test is one long chain, in which the subscription's
 * invoice and receipt are what the later cancellation and credit note act on.
 */
import { expect, test } from '@playwright/test';
import { applyAddon } from '../src/industries/ind.rules.ts';
import { todayISO } from '../src/ledger/dates.ts';
import { openBooks } from './books.ts';
import { button } from './steps.ts';

test('contracts are switched on, and their invoices issued when they fall due', async ({ page }) => {
  await openBooks(page, 'setup', {
    tenant: { allowModules: true },
    change: ({ contacts }) => {
      contacts.push({ id: 'cust', kind: 'customer', code: 'C-001', ar: 'برج الخليج', en: 'Gulf Tower', terms: 30 });
    },
  });
  await button(page, 'Activity & modules').click();
  // Locators are looked up anew at each use, so this one still serves after the pages in between,
  // when the module is hidden again.
  const contracts = page.getByRole('row', { name: /Contracts & recurring billing/ });
  await contracts.getByRole('button', { name: 'Switch on' }).click();
  await expect(page.getByText('Switched on: Contracts & recurring billing')).toBeVisible();

  await page.goto('/local.html#contracts');
  await button(page, 'New contract').click();
  const dialog = page.getByRole('dialog');
  await dialog.getByLabel('Client').selectOption('cust');
  await dialog.getByLabel('Contract title').fill('HVAC maintenance');
  await page.getByLabel('Line, line 1').fill('Maintenance');
  await page.getByLabel('Price, line 1').fill('1000');
  await button(page, 'Save contract').click();
  await expect(dialog).toContainText('No invoices yet');

  // Nothing changes until the question is answered.
  await button(page, 'End contract').click();
  // The amount is the price of 1,000 with 15 percent added: 1,150.00. Ending a contract that has
  // something due first asks whether to give that amount up.
  await expect(dialog).toContainText(/Never bill .* \(1,150\.00\)\?/);
  await button(page, 'Issue what is due').click();
  await expect(page.getByText('Issued 1 invoice')).toBeVisible();
  await page.getByRole('row', { name: /HVAC maintenance/ }).click();
  await expect(dialog.getByRole('row', { name: /INV-00001/ })).toContainText('1,150.00');
  // With the due invoice issued, nothing is left to ask about, so the same button now ends the
  // contract and closes the dialog.
  await button(page, 'End contract').click();
  await expect(dialog).toBeHidden();

  await page.goto('/local.html#setup');
  await contracts.getByRole('button', { name: 'Hide' }).click();
  await page.goto('/local.html#contracts');
  // The address of a hidden module leads to the dashboard.
  await expect(page.getByRole('heading', { name: 'Dashboard' })).toBeVisible();
});

test('a new company is prepared for its activity', async ({ page }) => {
  await openBooks(page, 'companies', { tenant: { allowModules: true } });
  await button(page, 'New company').click();
  await page.getByLabel('Company name (Arabic)').fill('نادي الخليج');
  await page.getByLabel('Country').selectOption('OM');
  await page.getByLabel('Business activity').selectOption('club');
  await expect(page.getByText('Club & memberships')).toBeVisible();
  await button(page, 'Create company').click();
  // Opening the new company comes before the accounts page, which is to list the new company's
  // chart with its membership account.
  await page.getByRole('row', { name: /نادي الخليج/ }).click();
  await page.goto('/local.html#accounts');
  await expect(page.getByText('Membership revenue')).toBeVisible();
});

test('the front desk registers a member, sells a subscription and lets them in', async ({ page }) => {
  await openBooks(page, 'clubdesk', { change: (d) => applyAddon(d, 'club') });
  const dialog = page.getByRole('dialog');
  const search = page.getByPlaceholder('Member name, mobile or member number');
  await search.fill('0501234567');
  await button(page, 'Register a new member').click();
  await dialog.getByLabel('Name *', { exact: true }).fill('نورة');
  await dialog.getByLabel('Mobile').fill('050 123 4567');
  await button(page, 'Save & choose plan').click();
  await dialog.getByLabel('Plan').selectOption({ label: 'Three months · 800 SAR' });
  await dialog.getByLabel('Start date').fill('2026-01-01');
  // The end date is the last day included: three months from 1 January run to 31 March, not 1
  // April.
  await expect(dialog.getByLabel('Ends')).toHaveValue('2026-03-31');
  await dialog.getByLabel('Discount').fill('10');
  // The discount is a percentage taken before tax: 800 less 10 percent is 720, and 15 percent on
  // top makes 828.00.
  await expect(dialog).toContainText('828.00');
  // The fixed date served the end-date check. Starting today makes the subscription current for
  // the check-in below, whatever day the test runs.
  await dialog.getByLabel('Start date').fill(todayISO());
  await button(page, 'Issue subscription & invoice').click();
  await expect(dialog.getByRole('row', { name: /MS-00001/ })).toContainText('INV-00001');

  await dialog.getByRole('button', { name: 'Check in' }).click();
  await expect(page.getByRole('row', { name: /نورة/ })).toContainText('Three months');
  // After a check-in the search box is empty and focused, ready for the next member.
  await expect(search).toBeFocused();
  await expect(search).toHaveValue('');

  await page.goto('/local.html#clubsubs');
  // The first seven characters of the ISO date are the year and month, the form a month field
  // takes.
  await page.getByLabel('Through').fill(todayISO().slice(0, 7));
  await button(page, 'Post entry').click();
  await expect(page.getByText('To recognise: 0.00 from 0 subscriptions')).toBeVisible();
  await page.getByRole('row', { name: /MS-00001/ }).click();
  await button(page, 'Cancel subscription').click();
  await button(page, 'Confirm cancel').click();
  await expect(page.getByText(/cancel receipt RV-00001, then issue a credit note on the invoice/)).toBeVisible();

  // The refund: the invoice is credited once its receipt is cancelled.
  await expect(dialog).toContainText('To refund what is paid, first cancel receipt RV-00001');
  await dialog.getByRole('row', { name: /RV-00001/ }).click();
  await button(page, 'Cancel voucher').click();
  await button(page, 'Yes').click();
  await page.goto('/local.html#sales');
  await page.getByRole('row', { name: /INV-00001/ }).click();
  await button(page, 'Credit note').click();
  await button(page, 'Save & issue').click();
  // Issuing the credit note here ends in a request for approval.
  await expect(page.getByText('Sent for approval')).toBeVisible();
});
