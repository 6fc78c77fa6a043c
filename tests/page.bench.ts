import type { Browser } from '@playwright/test';
import { medianOf } from '../tools/median.ts';
import { inBrowser, openBusyCompany, run, serving, signedIn, UPLOADED, worked } from './measuring.ts';

/** Records when the first frame with the application's screen was painted. */
function noteFirstScreen(): void {
  new MutationObserver((_, observer) => {
    if (!document.getElementById('view')) return;
    observer.disconnect();
    requestAnimationFrame(() => setTimeout(() => performance.mark('first screen')));
  }).observe(document, { childList: true, subtree: true });
}

/** Time to the first screen with an empty cache, and the bytes loaded for it. */
async function firstLoad(browser: Browser, url: string): Promise<Record<string, number>> {
  const session = await (await signedIn(browser, url)).storageState();
  const times: number[] = [];
  let bytes = 0;
  for (let run = 0; run < 7; run++) {
    const context = await browser.newContext({ storageState: session, baseURL: url });
    const page = await context.newPage();
    await page.addInitScript(noteFirstScreen);
    await page.goto('/');
    await page.waitForFunction(() => performance.getEntriesByName('first screen').length);
    const [time, size] = await page.evaluate(() => {
      const files = performance.getEntriesByType('resource') as PerformanceResourceTiming[];
      const code = files.filter((one) => /\.(js|css)$/.test(one.name));
      return [
        performance.getEntriesByName('first screen')[0]?.startTime ?? 0,
        code.reduce((sum, one) => sum + one.encodedBodySize, 0),
      ];
    });
    times.push(time);
    bytes = size;
    await context.close();
  }
  return { firstScreen: medianOf(times), firstLoadKb: Math.round(bytes / 1000) };
}

/** Issues one more invoice. */
const ISSUE = `
  const { todayISO } = await import('/src/ledger/dates.ts');
  const { issueSale, saveSale } = await import('/src/ledger/documents/sales.ts');
  ${UPLOADED}
  const lines = [{ desc: 'x', qty: 1, price: 100, tax: 'S', acc: '4101' }];
  window.issue = () => uploaded(() => issueSale(saveSale({ kind: 'inv', ct: 'c1', date: todayISO(), lines }).id));`;

/** CPU time for issuing, saving and uploading one more invoice in the books of a busy company, without drawing it. */
async function saveBlocked(browser: Browser, url: string): Promise<Record<string, number>> {
  const page = await openBusyCompany(browser, url);
  await run(page, ISSUE);
  const time = await worked(page);
  const times: number[] = [];
  for (let run = 0; run < 12; run++) {
    const start = await time();
    await page.evaluate('issue()');
    times.push((await time()) - start);
  }
  return { saveBlocked: medianOf(times) };
}

/** Loading and working times of the page. */
export default (): Promise<Record<string, number>> =>
  inBrowser(async (browser, url) => ({
    ...(await firstLoad(browser, await serving('demo'))),
    ...(await saveBlocked(browser, url)),
  }));
