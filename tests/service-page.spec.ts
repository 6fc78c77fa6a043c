/*
 * Walks through a client's side of the bookkeeping service in one long session. The seeded books
 * hold a document that the accountant has queried and the message about it, and the navigation
 * badge counts both until they are dealt with. After that a new document is sent and withdrawn,
 * and a new company is started to see that the conversation outlives the old books.
 */
import { expect, test } from '@playwright/test';
import { defaultPlans } from '../src/bookkeeping/packages.rules.ts';
import { openBooks } from './books.ts';

test('a client of the bookkeeping service sends documents, answers a question and keeps the thread', async ({ page }) => {
  const at = '2026-06-01T08:00:00.000Z';
  await openBooks(page, 'bk', {
    tenant: { bkPlan: 'bk-s' },
    platform: { plans: defaultPlans() },
    change(d) {
      const sent = { at, by: 'admin', byName: 'Layan', kind: 'bank', ym: '2026-05', side: 'c' as const };
      // With this status the document waits for the client, which accounts for one of the two in
      // the badge; the accountant's message is the other.
      const question = { staffNote: 'Page 3 is missing', status: 'query' as const };
      d.bkDocs = [{ ...sent, ...question, id: 'BD1', note: 'May' }];
      d.bkMsgs = [{ id: 'BM1', at, by: 'noura', byName: 'Noura', side: 's', text: 'Page 3 is missing', doc: 'BD1' }];
    },
  });
  const badge = page.locator('#nav [data-r="bk"] .ct');
  const tab = (name: string) => page.getByRole('tab', { name }).click();
  await expect(badge).toHaveText('2');

  await tab('Messages');
  // Opening the tab reads the message, which leaves the unanswered document: 2 - 1 = 1.
  await expect(badge).toHaveText('1');
  await page.getByRole('button', { name: 'Document', exact: true }).click();
  await page.getByLabel('Description').fill('May, with page 3');
  // One reply does two things: it adds a message to the thread and updates the queried document,
  // so the badge disappears.
  await page.getByRole('button', { name: 'Send reply to accountant' }).click();
  await expect(page.getByRole('log')).toContainText('Replied and updated the document: May, with page 3');
  await expect(badge).toHaveCount(0);

  await page.getByRole('button', { name: 'Send documents' }).click();
  // Sent without a file first, which must be refused with the form left open for the attachment
  // below.
  await page.getByRole('button', { name: 'Send', exact: true }).last().click();
  await expect(page.getByRole('alert')).toContainText('Attach at least one file');
  await page
    .locator('[data-attin]')
    .first()
    .setInputFiles({ name: 'bill.txt', mimeType: 'text/plain', buffer: Buffer.from('1') });
  await expect(page.locator('#attp')).toContainText('bill.txt');
  await page.getByRole('button', { name: 'Send', exact: true }).last().click();
  const sent = page.getByRole('row', { name: 'Purchase invoices' });
  await expect(sent).toContainText('New');
  // Opening the sent row shows whether the file was stored with the document.
  await sent.click();
  await expect(page.locator('#attp')).toContainText('bill.txt');
  await page.getByRole('button', { name: 'Withdraw' }).click();
  await page.getByRole('button', { name: 'Confirm' }).click();
  await expect(sent).toHaveCount(0);

  await page.goto('/local.html#setup');
  await page.getByRole('button', { name: 'Data & backup' }).click();
  await page.getByRole('button', { name: 'Start new company' }).click();
  await page.getByRole('button', { name: 'Yes, continue' }).click();
  await page.locator('#nav [data-r="bk"]').click();
  await tab('Messages');
  // The message came with the old company's data and is still expected after the new one has
  // replaced it.
  await expect(page.getByRole('log')).toContainText('Page 3 is missing');
});
