import { spawn } from 'node:child_process';
import { rmSync } from 'node:fs';
import { gzipSync } from 'node:zlib';
import { type Browser, type BrowserContext, chromium, type Page } from '@playwright/test';
import { TENANT } from '../server/testing/seed.ts';
import { chromium as program } from '../tools/chromium.mjs';
import { medianOf } from '../tools/median.ts';
import { busyCompany } from './busy-company.ts';

const PORT = 20000 + (process.pid % 20000);

/** Runs a command that serves the demo while `use` runs. */
export async function serving<T>(command: string, port: number, use: (url: string) => Promise<T>): Promise<T> {
  const url = `http://localhost:${port}`;
  const env = { ...process.env, PORT: String(port), HOST: 'localhost' };
  const server = spawn(process.execPath, ['tools/run.mjs', command], { env, stdio: 'ignore' });
  try {
    while (!(await fetch(`${url}/api/setup/status`).catch(() => undefined))?.ok)
      await new Promise((done) => setTimeout(done, 200));
    return await use(url);
  } finally {
    server.kill();
    rmSync(`node_modules/.dev-data-${port}`, { recursive: true, force: true });
  }
}

/** A browser in which a user is signed in. */
export async function signedIn(browser: Browser, url: string, login = 'admin'): Promise<BrowserContext> {
  const context = await browser.newContext({ baseURL: url, extraHTTPHeaders: { 'X-Tarqel': '1' } });
  await context.request.post('/api/auth/login', { data: { login, password: 'tarqel2026' } });
  return context;
}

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

/** Runs an operation in the page, which is over when its changes have been uploaded. */
export const UPLOADED = `
  import { succeeded } from '/src/shell/guard.ts';
  const uploaded = (run) => new Promise((done, fail) => {
    const indicator = document.getElementById('sync');
    new MutationObserver((_, observer) => {
      if (indicator.matches('.saving')) return;
      observer.disconnect();
      if (indicator.matches('.ok')) done();
      else fail(new Error(indicator.textContent));
    }).observe(indicator, { attributes: true, childList: true, subtree: true });
    if (!succeeded(run)) fail(new Error('The operation was refused'));
  });`;

/** Issues one more invoice. */
const ISSUE = `
  import { todayISO } from '/src/ledger/dates.ts';
  import { issueSale, saveSale } from '/src/ledger/documents/sales.ts';
  ${UPLOADED}
  const lines = [{ desc: 'x', qty: 1, price: 100, tax: 'S', acc: '4101' }];
  window.issue = () => uploaded(() => issueSale(saveSale({ kind: 'inv', ct: 'c1', date: todayISO(), lines }).id));`;

/** CPU time of the page's main thread in milliseconds; independent of the machine's load. */
export async function worked(page: Page): Promise<() => Promise<number>> {
  const session = await page.context().newCDPSession(page);
  await session.send('Performance.enable', { timeDomain: 'threadTicks' });
  return async () => {
    const { metrics } = await session.send('Performance.getMetrics');
    return 1000 * (metrics.find((one) => one.name === 'TaskDuration')?.value ?? 0);
  };
}

/** CPU time for issuing, saving and uploading one more invoice in the books of a busy company, without drawing it. */
async function saveBlocked(browser: Browser, url: string): Promise<Record<string, number>> {
  const context = await signedIn(browser, url);
  const data = gzipSync(JSON.stringify({ data: busyCompany(), version: 0, tenant: TENANT }));
  const headers = { 'Content-Type': 'application/json', 'Content-Encoding': 'gzip' };
  const answer = await context.request.put('/api/companies/Clarge1', { data, headers, timeout: 120_000 });
  if (!answer.ok()) throw new Error(await answer.text());
  const page = await context.newPage();
  const session = JSON.stringify({ k: 'user', t: TENANT, u: '', c: 'Clarge1' });
  await page.addInitScript((pointer) => sessionStorage.setItem('tarqel.session2', pointer), session);
  await page.goto('/#setup');
  await page.locator('#view').waitFor();
  await page.addScriptTag({ type: 'module', content: ISSUE });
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
export default async function measure(): Promise<Record<string, number>> {
  const browser = await chromium.launch({ executablePath: program() });
  try {
    return {
      ...(await serving('demo', PORT, (url) => firstLoad(browser, url))),
      ...(await serving('dev', PORT + 1, (url) => saveBlocked(browser, url))),
    };
  } finally {
    await browser.close();
  }
}
