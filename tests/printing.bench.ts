/*
 * Fills the books with one issued invoice for each customer, opens the aging report and times its
 * way to a PDF file. OPEN runs inside the page and has to come before the click, because it also
 * starts the observer that collects the long tasks.
 */
import { openBooks } from './books.ts';
import { inBrowser, run } from './measuring.ts';

const CUSTOMERS = 8000;

/**
 * The list starts with 0, so that the maximum is a number even if no long task occurs.
 */
const OPEN = `
  const { openReport } = await import('/src/reports/catalogue.ts');
  openReport('aging');
  window.tasks = [0];
  new PerformanceObserver((list) => tasks.push(...list.getEntries().map(({ duration }) => duration))).observe({ type: 'longtask' });`;

/** Seconds until the receivables aging of 8,000 customers is a PDF, and the longest time that the page doesn't answer. */
export default (): Promise<Record<string, number>> =>
  inBrowser(async (browser, baseURL) => {
    const page = await browser.newPage({ baseURL });
    await openBooks(page, 'reports', {
      change(d) {
        for (let n = 1; n <= CUSTOMERS; n++) {
          const ct = `c${n}`;
          d.contacts.push({ id: ct, kind: 'customer', code: `C-${n}`, ar: `عميل ${n}`, en: `Customer ${n}`, active: true });
          const lines = [{ desc: 'x', qty: 1, price: n, tax: 'S', acc: '4101' }];
          const [date, created] = ['2026-01-10', '2026-01-10T09:00:00.000Z'];
          d.sales.push({ id: `s${n}`, no: `INV-${n}`, kind: 'inv', status: 'issued', created, ct, date, due: date, lines });
        }
      },
    });
    await run(page, OPEN);
    const button = page.locator('[data-a=pfpdf]');
    await button.waitFor();
    const start = performance.now();
    // Waiting begins before the click, so a quick download can't be missed.
    const file = page.waitForEvent('download', { timeout: 300_000 });
    await button.click();
    await file;
    // Rounds to tenths of a second: 12,345 ms become 12.3.
    const agingPdfSeconds = Math.round((performance.now() - start) / 100) / 10;
    return { agingPdfSeconds, agingPdfBlocked: await page.evaluate('Math.round(Math.max(...tasks))') };
  });
