import { type CDPSession, chromium, type Page } from '@playwright/test';
import { chromium as program } from '../tools/chromium.mjs';
import { openBooks } from './books.ts';
import { serving } from './page.bench.ts';

interface Browsing {
  page: Page;
  session: CDPSession;
}

/** Opens the books of a busy customer, which are too large for the browser's storage, and notes long tasks. */
const BUSY = `
  import { busyCompany } from '/tests/busy-company.ts';
  import { EDITION } from '/src/tenancy/edition.ts';
  import { ROUTES } from '/src/shell/routes.ts';
  import { attach } from '/src/tenancy/stores.ts';
  EDITION.storage.set = () => {};
  attach(busyCompany());
  window.tasks = [];
  new PerformanceObserver((list) => tasks.push(...list.getEntries().map(({ duration }) => duration))).observe({ type: 'longtask' });
  document.body.dataset.routes = [...ROUTES.keys()].join(' ');`;

/** A stock count in which 19,000 items are missing. Its adjustment waits for approval. */
const COUNT = `
  import { atomic } from '/src/kernel/atomic.ts';
  import { S } from '/src/kernel/state.ts';
  import { addScan, createCount, finishCount, postCount } from '/src/warehouse/counts/counts.ts';
  // Otherwise nobody here could approve it.
  S.settings.allowAdminSelf = true;
  atomic(() => {
    const { id } = createCount({ wh: 'WH-01', cat: '', note: '', blind: false, byBin: false });
    addScan(id, { item: 'N1', qty: 1 });
    finishCount(id);
    postCount(id);
  });
  document.body.dataset.counted = '';`;

/** A file with 20,000 new items and their opening stock. */
const itemsFile = (): { name: string; mimeType: string; buffer: Buffer } => {
  const rows = Array.from({ length: 20_000 }, (_, n) => `X${n},Part ${n},5,11.5`);
  return { name: 'items.csv', mimeType: 'text/csv', buffer: Buffer.from(['code,name,quantity,cost', ...rows].join('\n')) };
};

/** The processor's time that the page has used, in milliseconds. */
async function timeUsed(session: CDPSession): Promise<number> {
  const { metrics } = await session.send('Performance.getMetrics');
  return 1000 * (metrics.find(({ name }) => name === 'TaskDuration')?.value ?? 0);
}

/**
 * The longest task of a step in milliseconds; 0 when all are shorter than 50. Of a task that had to wait for other
 * programs, only the processor's time for the step counts.
 */
async function longestTask({ page, session }: Browsing, step: string): Promise<number> {
  const before = await timeUsed(session);
  const longest: number = await page.evaluate(`new Promise((done) => {
    tasks.length = 0;
    ${step};
    const wait = (known) => setTimeout(() => (tasks.length > known || document.querySelector('[aria-busy]') ? wait(tasks.length) : done(Math.max(0, ...tasks))), 150);
    wait(0);
  })`);
  return Math.round(Math.min(longest, (await timeUsed(session)) - before));
}

const goTo = (route: string): string => `location.hash = '${route}'`;
const click = (selector: string): string => `document.querySelector('${selector}').click()`;

const type = (id: string, text: string): string =>
  `{ const field = document.getElementById('${id}'); field.value = '${text}'; field.dispatchEvent(new Event('input', { bubbles: true })); }`;
const close = click('#ov [data-a=close]');
const scrollToEnd = `document.getElementById('main').scrollTo(0, 1e9)`;

/** What people do on screens with thousands of records: the screen, the step, and the one that takes it back. */
const STEPS = [
  ['journal', type('q_journal', '12'), type('q_journal', '')],
  ['sales', type('q_sales', '12'), type('q_sales', '')],
  // A new invoice, with the list of items open.
  ['sales', `${click('[data-a=newsale]')}; ${click('#lines .pick')}`, close],
  ['bankrec', type('q_bkl', '12'), type('q_bkl', '')],
  ['bankrec', click('[data-a=tab][data-v=rec]'), click('[data-a=tab][data-v=open]')],
  ['items', type('q_items', 'part 1'), type('q_items', '')],
  ['items', scrollToEnd, ''],
  // Draws the rows again that scrolling has added.
  ['items', click('[data-k=items].on'), ''],
  ['stock', type('q_stock', 'part 1'), type('q_stock', '')],
  ['attendance', scrollToEnd, ''],
  ['timesheets', click('[data-a=tswk]'), ''],
  ['org', click('[data-a=mnew]'), close],
  ['boms', click('[data-a=bomedit]'), close],
  ['reps', click('tr[data-a=repcard]'), close],
  ['payroll', click('tr[data-a=prview]'), close],
] as const;

/** The fastest of three runs, as other work on the machine only adds time. */
async function fastest(browsing: Browsing, step: string, back: string): Promise<number> {
  const times: number[] = [];
  for (let run = 0; run < 3; run++) {
    times.push(await longestTask(browsing, step));
    await longestTask(browsing, back);
  }
  return Math.min(...times);
}

/** How long the page doesn't answer in the books of a busy customer: the slowest screen, and steps with thousands of records. */
export default async function measure(): Promise<Record<string, number>> {
  const browser = await chromium.launch({ executablePath: program() });
  try {
    return await serving('dev', 20000 + ((process.pid + 3) % 20000), async (baseURL) => {
      const page = await browser.newPage({ baseURL });
      await openBooks(page, 'setup');
      await page.locator('#view').waitFor({ timeout: 60_000 });
      await page.addScriptTag({ type: 'module', content: BUSY });
      await page.locator('[data-routes]').waitFor({ timeout: 60_000 });
      const session = await page.context().newCDPSession(page);
      await session.send('Performance.enable', { timeDomain: 'threadTicks' });
      const browsing = { page, session };
      const routes = ((await page.locator('body').getAttribute('data-routes')) ?? '').split(' ');
      let slowestScreen = 0;
      for (const route of routes) slowestScreen = Math.max(slowestScreen, await fastest(browsing, goTo(route), goTo('setup')));
      let slowestStep = 0;
      for (const [route, step, back] of STEPS) {
        await longestTask(browsing, goTo(route));
        slowestStep = Math.max(slowestStep, await fastest(browsing, step, back));
      }
      await longestTask(browsing, goTo('pricelists'));
      const priceList = await fastest(browsing, click('tr[data-id=PLbig]'), click('#ov [data-a=close]'));
      await longestTask(browsing, goTo('payroll'));
      const preparePayroll = await longestTask(browsing, click('[data-a=prnew]'));
      await longestTask(browsing, `${click('#ov [data-a=close]')}; ${goTo('bankrec')}`);
      const approveBankLines = await longestTask(browsing, click('[data-a=bkpostready]'));
      await page.addScriptTag({ type: 'module', content: COUNT });
      await page.locator('[data-counted]').waitFor();
      await longestTask(browsing, goTo('approvals'));
      const approveCount = await fastest(browsing, click('[data-a=aprview]'), close);
      await longestTask(browsing, goTo('import'));
      await page.setInputFiles('[data-on="impin:items"]', itemsFile());
      await page.locator('[data-a=impgo]').waitFor();
      const importItems = await longestTask(browsing, click('[data-a=impgo]'));
      return { slowestScreen, slowestStep, priceList, preparePayroll, approveBankLines, approveCount, importItems };
    });
  } finally {
    await browser.close();
  }
}
