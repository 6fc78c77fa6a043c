/*
 * Tests the staff side of the books as a user with the HR role. The first test follows a new
 * employee through a leave and its cancellation, which has to show in the employee's state. The
 * second starts from `withRamadan`, whose working hours, shifts and shift assignment each have a
 * history, and checks for all three that a change dated before later ones is saved only after a
 * question that names the dates it replaces.
 */
import { expect, test } from '@playwright/test';
import type { CompanyData } from '../src/ledger/records.ts';
import { openBooks } from './books.ts';
import { button } from './steps.ts';

test('HR hires somebody, records a leave and cancels it from the file', async ({ page }) => {
  await openBooks(page, 'employees', { role: 'hr' });
  await button(page, 'New employee').first().click();
  await page.getByLabel('Name (Arabic)').fill('هدى علي');
  await page.getByLabel('Name (English)').fill('Huda Ali');
  await page.getByLabel('Basic salary').fill('9000');
  await page.getByLabel('Hire date').fill('2020-01-01');
  await page.getByLabel('Opening balance (days)').fill('12');
  await button(page, 'Save').click();
  await page.getByRole('row', { name: 'Huda Ali' }).click();
  const file = page.getByRole('dialog', { name: 'Huda Ali' });
  await expect(file.locator('.facts')).toContainText('2020-01-01');

  await file.getByRole('button', { name: 'Record leave' }).click();
  const form = page.getByRole('dialog', { name: 'Record leave' });
  await expect(form.getByLabel('Employee')).toHaveText(/Huda Ali/);
  // The label is matched as part of a text and can fit several fields, hence `last()`. The date
  // lies before the start of the leave, so saving must be refused.
  await form.getByLabel('To', { exact: false }).last().fill('2020-01-01');
  await button(page, 'Save leave').click();
  await expect(form.getByRole('alert')).toHaveText('Enter a valid start and end date');
  await form.getByLabel('Leave type').selectOption('sick');
  // Read from the form instead of computed, so that the test agrees with the page's own idea of
  // the date. Using it for both ends makes a leave of one day, which is running now.
  const today = await form.getByLabel('From').inputValue();
  await form.getByLabel('To', { exact: false }).last().fill(today);
  await expect(form.getByRole('status')).toContainText('30 days full');
  await button(page, 'Save leave').click();
  await expect(page.getByRole('row', { name: 'Huda Ali' })).toContainText('On leave');

  await page.getByRole('row', { name: 'Huda Ali' }).click();
  await file.getByRole('tab', { name: 'Leaves' }).click();
  await file.getByRole('row', { name: 'LV-00001' }).getByRole('button', { name: 'Cancel' }).click();
  await expect(file.getByRole('row', { name: 'LV-00001' })).toContainText('Cancelled');
  // Cancelling the leave must also take back the state `On leave` seen above.
  await expect(file.locator('.pill').first()).toHaveText('Active');
});

/** Somebody with a shift, where hours, shift and its times have changed on the same two days. */
function withRamadan(d: CompanyData): void {
  // The normal times, which apply at first and again at the end; `ramadan` changes only start and
  // end.
  const before = { start: '08:00', end: '17:00', grace: 15, days: [0, 1, 2, 3, 4], active: true };
  const ramadan = { ...before, start: '10:00', end: '16:00' };
  // Builds a history in which `to` is the last day of each entry. The first applies until
  // 2026-02-17, the second from 2026-02-18 until 2026-03-19, and the record's current values from
  // 2026-03-20. These two starting days are the dates that the questions name.
  const changes = <T>(first: T, second: T) => [
    { ...first, to: '2026-02-17' },
    { ...second, to: '2026-03-19' },
  ];
  d.shifts = ['Morning', 'Night'].map((en) => ({ id: en, ar: en, en, ...before, formerHours: changes(before, ramadan) }));
  const person = { id: 'e1', code: 'E-001', ar: 'سالم', en: 'Salem', hire: '2026-01-01', basic: 7200, active: true };
  // The employee works in `Morning`, then in `Night` from 2026-02-18, and in `Morning` again from
  // 2026-03-20.
  d.employees.push({ ...person, shift: 'Morning', formerShifts: changes({ shift: 'Morning' }, { shift: 'Night' }) });
  const hours = { hours: 8, weekend: [5, 6], grace: 15 };
  const formerHours = changes({ ...hours, start: '08:00', end: '17:00' }, { ...hours, start: '10:00', end: '16:00' });
  d.hrSet = { start: '08:00', end: '17:00', formerHours };
}

test('before changed hours replace later ones, the page names these and asks', async ({ page }) => {
  await openBooks(page, 'hrset', { role: 'hr', change: withRamadan });
  const question = page.getByText('Replaces what applies from');
  const yes = button(page, 'Yes, save');
  const from = page.getByLabel('Changed hours apply from');

  await page.getByLabel('Shift start').fill('07:30');
  // Lies before both later changes, and 07:30 differs from the start in each of them, so the
  // question names both dates.
  await from.fill('2026-02-01');
  await button(page, 'Save settings').click();
  await expect(question).toHaveText('Replaces what applies from 2026-02-18, 2026-03-20. Save?');
  // The answer counts for what was asked.
  await from.fill('2026-03-01');
  await yes.click();
  // Moving the date to 2026-03-01 made the first question outdated. The press on `yes` therefore
  // saved nothing but asked again, now only about 2026-03-20, as 2026-02-18 lies before the new
  // date.
  await expect(question).toHaveText('Replaces what applies from 2026-03-20. Save?');
  await yes.click();
  await expect(page.getByRole('status')).toHaveText('HR settings saved');

  await page.getByRole('row', { name: 'Night' }).click();
  await page.getByRole('dialog', { name: 'Edit shift' }).getByLabel('Changed hours apply from').fill('2026-02-01');
  await button(page, 'Save').click();
  // Only one date is named this time: the form still holds 08:00 to 17:00, and the same times
  // apply from 2026-03-20 anyway.
  await expect(question).toHaveText('Replaces what applies from 2026-02-18. Save?');
  await yes.click();
  await expect(page.getByRole('status')).toHaveText('Shift saved');

  await page.goto('/local.html#employees');
  await page.getByRole('row', { name: 'Salem' }).click();
  await button(page, 'Edit details').click();
  await page.getByLabel('Changed shift applies from').fill('2026-02-01');
  await button(page, 'Save').click();
  // The same holds for the assignment: `Morning` replaces `Night` from 2026-02-18, while `Morning`
  // already applies from 2026-03-20.
  await expect(question).toHaveText('Replaces what applies from 2026-02-18. Save?');
  await yes.click();
  await expect(page.getByRole('status')).toHaveText('Saved');
});
