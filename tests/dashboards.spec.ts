/*
 * Follows a figure on the dashboards from a chosen period to one branch, then to the report behind
 * it and back. Two sales in two branches are posted beforehand, with amounts that differ so that a
 * figure shows which of them it counts. The period and the branch are chosen once, and the later
 * steps rely on the screen keeping them across tabs and after going back.
 */
import { expect, test } from '@playwright/test';
import { setS } from '../src/kernel/state.ts';
import '../src/management/cost-centres/cost-centres.rules.ts';
import { postEntry } from '../src/ledger/posting/posting.ts';
import { openBooks } from './books.ts';
import { typeText } from './steps.ts';

test('an owner narrows the dashboards to a branch and opens the report behind a figure', async ({ page }) => {
  await openBooks(page, 'dash', {
    change: (d) => {
      setS(d);
      d.costCentres.push(
        { id: 'riyadh', code: 'CC-01', kind: 'branch', ar: 'فرع الرياض', en: 'Riyadh branch' },
        { id: 'jeddah', code: 'CC-02', kind: 'branch', ar: 'فرع جدة', en: 'Jeddah branch' },
      );
      // The cost centre is on the revenue line and not on the cash line. Cash therefore stays at
      // 700 + 400 = 1,100 when revenue is narrowed to the 700 of one branch.
      const sell = (date: string, amount: number, cc: string) =>
        postEntry({
          date,
          memo: 'Sales',
          lines: [
            { acc: '1101', dr: amount },
            { acc: '4101', cr: amount, cc },
          ],
        });
      sell('2025-02-10', 700, 'riyadh');
      sell('2025-03-10', 400, 'jeddah');
    },
  });
  const main = page.locator('#view');
  await page.getByRole('button', { name: 'Custom' }).click();
  // The screen is drawn again at every key; the field keeps what is typed.
  await page.getByLabel('From', { exact: true }).focus();
  await typeText(page, '01012025');
  await page.getByLabel('To', { exact: true }).focus();
  await typeText(page, '03312025');
  // Finds the tile by the button with its exact name inside it, since the amount is outside the
  // button's name.
  const figure = (name: string) => main.locator('.hero, .cell').filter({ has: page.getByRole('button', { name, exact: true }) });
  const revenue = figure('Revenue');
  await expect(revenue).toContainText('1,100');
  await page.getByLabel('Filter by cost centre or branch').selectOption('Riyadh branch');
  await expect(revenue).toContainText('700');
  await expect(figure('Cash & bank')).toContainText('1,100');

  await page.getByRole('tab', { name: 'Purchases' }).click();
  await expect(main).toContainText('Purchases and suppliers for the selected cost centre');
  await page.getByRole('tab', { name: 'Inventory' }).click();
  await expect(main).toContainText('Everything is above its reorder level');
  await expect(page.getByLabel('Filter by cost centre or branch')).toBeHidden();

  await page.getByRole('tab', { name: 'Overview' }).click();
  await page.getByRole('button', { name: 'Revenue', exact: true }).press('Enter');
  await expect(page.locator('.rep-head')).toContainText('2025-01-01 to 2025-03-31');
  // Going back must restore the branch too: without the filter the figure would be 1,100 again.
  await page.goBack();
  await expect(revenue).toContainText('700');
});
