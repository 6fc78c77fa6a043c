/*
 * Follows two kinds of month-by-month posting: a lease from entry to its end, and a prepaid
 * expense next to an accrual that reverses itself. Both tests fix the clock at 15 June 2026, since
 * the months that are due depend on today's date. Each moves between the schedule's own screen and
 * the journal, where the resulting entries appear. The second also changes user, because the
 * accrual waits for approval.
 */
import { expect, test } from '@playwright/test';
import type { CompanyData } from '../src/ledger/records.ts';
import { openBooks } from './books.ts';
import { button, takeOver, typeText } from './steps.ts';

/**
 * Adds two balanced entries: a posted one of 1,200 and a draft of 900. The draft has no number
 * yet, and it is the one that the accrual part opens, edits and posts.
 */
function withDraft(d: CompanyData): void {
  const line = { proj: '', cc: '', ct: '', note: '' };
  const lines = [
    { ...line, acc: '5203', dr: 900, cr: 0 },
    { ...line, acc: '2108', dr: 0, cr: 900 },
  ];
  const src = { t: 'manual' };
  const paid = [
    { ...line, acc: '1105', dr: 1200, cr: 0 },
    { ...line, acc: '1102', dr: 0, cr: 1200 },
  ];
  d.entries.push({
    id: 'j0',
    no: 'JV-1',
    date: '2026-05-03',
    memo: 'Policy',
    ref: '',
    src,
    status: 'posted',
    lines: paid,
    at: '',
  });
  d.entries.push({ id: 'j1', no: '', date: '2026-06-14', memo: 'Electricity', ref: '', src, status: 'draft', lines, at: '' });
}

test('a lease is entered, activated and posted; the months are marked on its card', async ({ page }) => {
  await page.clock.setFixedTime('2026-06-15T12:00:00');
  await openBooks(page, 'leases');
  await button(page, 'New lease').click();
  await page.getByLabel('Description').fill('Head office');
  await page.getByLabel('Commencement date').fill('2026-03-01');
  await page.getByLabel('Payment amount').fill('10,000');
  await page.getByLabel('Payment account').selectOption({ index: 2 });
  await button(page, 'Save').click();

  await expect(page.getByRole('heading', { name: 'LS-001 · Head office' })).toBeVisible();
  await button(page, 'Activate and post the commencement entry').click();
  // The lease starts on 1 March and the clock stands in June, so March, April and May are the
  // finished months: three entries, and three cells marked as posted.
  await button(page, 'Post through May').click();
  await expect(page.getByRole('status')).toHaveText('Posted 3 entries');
  // An exact name keeps longer texts that contain the word out of the count.
  await expect(page.getByRole('cell', { name: 'Posted', exact: true })).toHaveCount(3);

  await page.goto('/local.html#journal');
  await page.getByRole('row', { name: 'Lease entry for May' }).click();
  await button(page, 'Open lease').click();
  await button(page, 'All leases').click();
  await expect(page.locator('.kpi', { hasText: 'Months not posted' })).toContainText('All posted');

  await page.goto('/local.html#journal');
  await page.getByRole('row', { name: 'Lease commencement' }).click();
  // The commencement entry carries the whole lease, so reversing it from the journal leads to a
  // notice and on to the lease, where ending it has to be confirmed.
  await button(page, 'Reverse entry').click();
  await expect(page.getByText('This ends the lease')).toBeVisible();
  await button(page, 'Open lease').click();
  await button(page, 'End lease').click();
  await expect(page.getByText('No more months will be posted for this lease')).toBeVisible();
  await button(page, 'Yes, end it').click();
  await expect(page.getByText('The lease is over')).toBeVisible();
});

test('a prepaid expense is charged month by month, and an accrual is reversed', async ({ page }) => {
  await page.clock.setFixedTime('2026-06-15T12:00:00');
  await openBooks(page, 'prepaid', {
    change(d) {
      withDraft(d);
      // Locks April, the schedule's first month, so that one instalment falls into a closed
      // period.
      d.settings.lockDate = '2026-04-30';
    },
  });
  await button(page, 'New schedule').click();
  await page.getByLabel('Description').fill('Insurance');
  await page.getByRole('button', { name: /^Expense account/ }).click();
  await typeText(page, '5210');
  // The account picker is a button, not a text field, so the code is typed on the keyboard and
  // Enter takes the match.
  await page.keyboard.press('Enter');
  await page.getByLabel('Amount').fill('1200');
  await page.getByLabel('First month').fill('2026-04');
  await button(page, 'Save').click();
  // 1,200 over twelve months is 100.00 a month. One month is locked, hence 100.00 in the warning;
  // the two instalments that can be posted make the schedule read 2/12.
  await expect(page.getByText('locked months')).toContainText('They come to 100.00. Move the lock date');
  await button(page, 'Post due instalments (2)').click();
  await expect(page.getByRole('status')).toContainText('Posted 2 instalments');
  const schedule = page.getByRole('row', { name: 'Insurance' });
  await expect(schedule).toContainText('2/12');
  await schedule.getByRole('button', { name: 'Stop' }).click();
  await schedule.getByRole('button', { name: 'Confirm' }).click();
  await expect(schedule).toContainText('Stopped');

  await page.goto('/local.html#journal');
  await page.getByRole('row', { name: 'Electricity' }).click();
  await button(page, 'Edit').click();
  await page.getByLabel('Accrual: reverse automatically').check();
  await button(page, 'Post').click();
  // Postings of accruals are reversed by whoever approves them.
  await takeOver(page, 'cfo', 'approvals');
  await page.getByRole('row', { name: 'APR-00001' }).click();
  // The draft is dated 14 June, and its reversal falls on the first day of the next month. That is
  // later than the fixed clock, yet the reversal is listed in the journal once the entry is
  // approved.
  await expect(page.getByRole('dialog')).toContainText('This entry is reversed on 2026-07-01');
  await button(page, 'Approve & post').click();
  await page.goto('/local.html#journal');
  const reversal = page.getByRole('row', { name: 'Automatic reversal of accrual JV-00003' });
  await expect(reversal).toContainText('2026-07-01');
});
