/*
 * Counts stock by typing codes into the scan field as a scanner would, and follows the differences
 * until they are posted or questioned. The first test counts by bin and ends with a request for
 * approval. The second counts without bins and finds an item that has neither a receipt nor a
 * cost, so posting stops at questions that must survive a redraw. Both start from the same items,
 * to which the second adds its own.
 */
import { expect, type Page, test } from '@playwright/test';
import { setS } from '../src/kernel/state.ts';
import { addDays, todayISO } from '../src/ledger/dates.ts';
import type { CompanyData } from '../src/ledger/records.ts';
import { postStockDoc } from '../src/ledger/stock/stock.ts';
import { openBooks } from './books.ts';
import { button } from './steps.ts';

/** A stock count from the first scan to its adjustment. */

function books(d: CompanyData): void {
  // Both items cost 10 and have no stock yet, so whatever is counted is a difference. The soap is
  // tracked by lot, which is why its scan is followed by a lot and a quantity.
  const stock = { type: 'stock', cat: 'GEN', active: true, cost: 10 } as const;
  d.items.push(
    { id: 'cups', code: 'CUP-8', ar: 'أكواب', en: 'Cups', ...stock },
    { id: 'soap', code: 'SOAP', ar: 'صابون', en: 'Soap', track: 'lot', ...stock },
  );
  d.bins = [{ id: 'b', wh: 'WH-01', code: 'A-1', active: true }];
}

async function scan(page: Page, code: string): Promise<void> {
  await page.locator('#cntq').fill(code);
  await page.locator('#cntq').press('Enter');
}

test('people scan a bin and its items, then the differences go for approval', async ({ page }) => {
  await openBooks(page, 'counts', { change: books });
  await button(page, 'New count').click();
  await button(page, 'Start counting').click();
  await scan(page, 'CUP-8');
  // The refused scan adds no line: the list below holds two lines after the cups are scanned again
  // and the soap is entered.
  await expect(page.getByText('Scan the bin label first')).toBeVisible();
  await scan(page, 'WH-01/A-1');
  await scan(page, 'CUP-8');
  await scan(page, 'SOAP');
  await page.getByLabel('Lot').fill('L1');
  await page.getByLabel('Quantity', { exact: true }).fill('4');
  await page.keyboard.press('Enter');
  await expect(page.locator('.mine li')).toHaveCount(2);
  // Scanning the same item again adds a line of its own, so that one scan can be undone without
  // touching the other.
  await scan(page, 'CUP-8');
  await expect(page.locator('.mine li')).toHaveCount(3);
  await button(page, 'Undo').first().click();
  await expect(page.locator('.mine li')).toHaveCount(2);

  await button(page, 'Finish & review').click();
  // 1 cup and 4 soaps remain after the undo: 5 × 10 = 50.
  await expect(page.locator('.sum .net')).toHaveText('50.00 SAR');
  await button(page, 'Post adjustment').click();
  // Adjustments take an approval.
  await expect(page.locator('.cstate .pill')).toHaveText('Awaiting approval');
  await expect(button(page, 'Reopen')).toHaveCount(0);
});

test('a count asks about goods that never came into stock, and what they have cost', async ({ page }) => {
  await openBooks(page, 'counts', {
    change(d) {
      books(d);
      d.items.push({ id: 'lamp', code: 'LAMP', ar: 'مصباح', en: 'Lamp', type: 'stock', cat: 'GEN', active: true });
      setS(d);
      const line = { item: 'cups', qty: 2, cost: 10 };
      d.contacts.push({ id: 'sup', kind: 'supplier', code: 'S-001', ar: 'مورد', en: 'Supplier' });
      // 2 cups received and 1 taken off leave 1, which is what the scan below finds. The cups thus
      // make no difference and the questions concern the lamp alone. The dates are relative to
      // today, so they stay before the count.
      postStockDoc({ kind: 'grn', date: addDays(todayISO(), -30), wh: 'WH-01', ct: 'sup', lines: [line] });
      postStockDoc({ kind: 'adj', date: addDays(todayISO(), -20), wh: 'WH-01', lines: [{ item: 'cups', qty: -1 }] });
    },
  });
  await button(page, 'New count').click();
  await page.getByLabel('By bin').uncheck();
  await button(page, 'Start counting').click();
  await scan(page, 'LAMP');
  await scan(page, 'CUP-8');
  await button(page, 'Finish & review').click();
  await button(page, 'Post adjustment').click();
  await expect(page.locator('#cn_question')).toContainText('1 of Lamp never came into stock');
  // The screen is drawn again, as when others work.
  const redraw = () => page.getByLabel('Differences only').click();
  await redraw();
  await expect(page.locator('#cn_question')).toContainText('No cost is entered for Lamp');

  const offset = page.getByLabel('Offset account');
  await expect(offset).toHaveValue('');
  await offset.selectOption('3102 · Opening balance equity');
  await redraw();
  await expect(page.locator('#cn_question')).toBeEmpty();
  await button(page, 'Post adjustment').click();
  // The pattern is anchored at the start: with an offset account chosen, the question about goods
  // that never came in is gone and the one about the cost comes first.
  await expect(page.locator('#cn_question')).toHaveText(/^No cost is entered for Lamp/);
  await expect(offset).toHaveValue('3102');
});
