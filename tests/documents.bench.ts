/*
 * Measures how long the main thread is busy with common steps on the sales screens, and returns
 * the median time of each by name. The steps are strings of code that run inside the page, so that
 * the driver's own clicks and waits stay out of the measurement. They share one page and run in
 * order: each leaves the screen as the next one needs it.
 */
import type { Page } from '@playwright/test';
import { medianOf } from '../tools/median.ts';
import { openBooks } from './books.ts';
import { inBrowser, run, worked } from './measuring.ts';

/** Replaces the open books by those of a large company with 10,000 invoices. */
const LARGE = `
  const { bigCompany } = await import('/src/ledger/testing/big-company.ts');
  const { attach } = await import('/src/tenancy/stores.ts');
  attach(bigCompany());`;

/** Main-thread time of each step until it has been drawn. */
async function busy(page: Page, runs: number, step: (run: number) => string, back = ''): Promise<number> {
  const time = await worked(page);
  const times: number[] = [];
  for (let run = 0; run < runs; run++) {
    const start = await time();
    // The braces give each run its own scope for `const`. The timeout set in the animation frame
    // fires after that frame has been drawn.
    await page.evaluate(`new Promise((drawn) => { ${step(run)}; requestAnimationFrame(() => setTimeout(drawn)); })`);
    times.push((await time()) - start);
    // Going back comes after the time is taken, so it isn't counted.
    if (back) await page.evaluate(back);
  }
  return medianOf(times);
}

/** The sales screens of a large company, and a long invoice. */
export default (): Promise<Record<string, number>> =>
  inBrowser(async (browser, baseURL) => {
    const page = await browser.newPage({ baseURL });
    await openBooks(page, 'setup');
    await run(page, LARGE);
    const goes = (route: string) => `location.hash = '${route}'`;
    const salesList = await busy(page, 15, () => goes('sales'), goes('setup'));
    await page.evaluate(goes('sales'));
    const types = (text: string) =>
      `const box = document.getElementById('q_sales'); box.value = '${text}'; box.dispatchEvent(new Event('input', { bubbles: true }))`;
    // The text grows from "I" to "INV-0123" in eight runs, then starts again, so that each run
    // changes the search.
    const salesSearch = await busy(page, 15, (run) => types('INV-0123'.slice(0, 1 + (run % 8))));
    await page.evaluate(types(''));
    const invoiceOpen = await busy(
      page,
      15,
      (run) => `document.querySelectorAll('[data-a=saleview]')[${run}].click()`,
      "document.querySelector('#ov [data-a=close]').click()",
    );
    await page.locator('[data-a=newsale]').click();
    const adds = () => "document.querySelector('[data-a=ladd]').click()";
    const lineAdded = await busy(page, 15, adds);
    await page.evaluate(`while (!document.getElementById('l_90_item')) ${adds()}`);
    const hundredthLineAdded = await busy(page, 15, adds);
    return { salesList, salesSearch, invoiceOpen, lineAdded, hundredthLineAdded };
  });
