/*
 * Fills in the two public forms of the website, the demo booking and the job application, first
 * with something missing or wrong and then correctly. Each attempt is judged by the message in the
 * form. The pause of likePeople has to come before a form is sent to the server, or it would count
 * as sent by a program.
 */
import { expect, type Page, test } from '@playwright/test';

/** The server takes forms that are sent within a second for the work of a program. */
const likePeople = (page: Page): Promise<void> => page.waitForTimeout(1100);

test('visitors book a demo and apply for a job', async ({ page }) => {
  await page.goto('/en/demo');
  const book = page.getByRole('button', { name: 'Book the demo' });
  await book.click();
  await expect(page.locator('main').getByRole('status')).toHaveText('Pick a day and time first');

  await page.locator('#days button').nth(3).click();
  const hour = page.locator('#times button:enabled').last();
  // Remembered before booking, so that the same time can be found again, now disabled, both at
  // once and after a reload.
  const slot = await hour.getAttribute('value');
  await hour.click();
  await likePeople(page);
  await book.click();
  await expect(page.locator('main').getByRole('status')).toHaveText('Enter your name');
  await page.getByLabel('Name').fill('Salma');
  await page.getByLabel('Company').fill('Naseem');
  await page.getByLabel('Email').fill('salma@naseem.example');
  await page.getByLabel('Mobile').fill('+966 50 123-4567');
  await book.click();
  await expect(page.locator('main').getByRole('status')).toContainText('Booked.');
  await expect(page.locator(`#times [value="${slot}"]`)).toBeDisabled();
  await expect(page.getByLabel('Name')).toHaveValue('');
  await page.reload();
  await page.locator('#days button').nth(3).click();
  await expect(page.locator(`#times [value="${slot}"]`)).toBeDisabled();

  await page.goto('/home');
  const form = page.locator('#job');
  await form.getByLabel('المجال').selectOption('dev');
  await page.locator('#lang').click();
  // Switching the language translates the labels but must keep what was already chosen.
  await expect(form.getByLabel('Area')).toHaveValue('dev');
  await form.getByLabel('Name').fill('<b>Omar</b>');
  await form.getByLabel('Email').fill('omar@example.com');
  await form.getByLabel('Mobile').fill('050 123-4567');
  const send = form.getByRole('button', { name: 'Send application' });
  const cv = { mimeType: 'application/pdf', buffer: Buffer.from('%PDF-1.4') };
  // The ending of the name decides, not the MIME type, which says PDF both times: cv.pdf.zip is
  // refused, while CV.PDF passes in capitals.
  await form.locator('#cv').setInputFiles({ name: 'cv.pdf.zip', ...cv });
  await send.click();
  await expect(form.getByRole('alert')).toHaveText('Attach a PDF or Word file');
  await form.locator('#cv').setInputFiles({ name: 'CV.PDF', ...cv });
  await likePeople(page);
  await send.click();
  // The tags come back as plain characters, so the name is shown as text and not as markup.
  await expect(form.getByRole('status')).toContainText('Thank you, <b>Omar</b>.');
  await expect(form.getByRole('status')).toBeInViewport();
});
