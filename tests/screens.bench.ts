import type { Page } from '@playwright/test';
import { openBooks } from './books.ts';
import { inBrowser, run, worked } from './measuring.ts';

interface Browsing {
  page: Page;
  /** The processor's time that the page has used, in milliseconds. */
  time: () => Promise<number>;
}

/**
 * Opens the books of a busy customer, which are too large for the browser's storage, with the code of all screens.
 * `longestTask` runs a step and gives its longest task. The step is over when the page has drawn twice without another
 * long task and no button is busy.
 */
const BUSY = `
  const { busyCompany } = await import('/tests/busy-company.ts');
  const { EDITION } = await import('/src/tenancy/edition.ts');
  const { loadAllScreens } = await import('/src/shell/on-demand.ts');
  const { ROUTES } = await import('/src/shell/routes.ts');
  const { attach } = await import('/src/tenancy/stores.ts');
  EDITION.storage.set = () => {};
  await loadAllScreens();
  attach(busyCompany());
  let tasks = [];
  const note = (entries) => tasks.push(...entries.map(({ duration }) => duration));
  const observer = new PerformanceObserver((list) => note(list.getEntries()));
  observer.observe({ type: 'longtask' });
  const drawn = () => new Promise((done) => requestAnimationFrame(() => setTimeout(done)));
  window.longestTask = async (step) => {
    observer.takeRecords();
    tasks = [];
    step();
    for (let quiet = 0, known = 0; quiet < 2; known = tasks.length) {
      await drawn();
      note(observer.takeRecords());
      quiet = tasks.length > known || document.querySelector('[aria-busy]') ? 0 : quiet + 1;
    }
    return Math.max(0, ...tasks);
  };
  return [...ROUTES.keys()];`;

/** A stock count in which 19,000 items are missing. Its adjustment waits for approval. */
const COUNT = `
  const { atomic } = await import('/src/kernel/atomic.ts');
  const { S } = await import('/src/kernel/state.ts');
  const { addScan, createCount, finishCount, postCount } = await import('/src/warehouse/counts/counts.ts');
  // Otherwise nobody here could approve it.
  S.settings.allowAdminSelf = true;
  atomic(() => {
    const { id } = createCount({ wh: 'WH-01', cat: '', note: '', blind: false, byBin: false });
    addScan(id, { item: 'N1', qty: 1 });
    finishCount(id);
    postCount(id);
  });`;

/** A file with 20,000 new items and their opening stock. */
const itemsFile = (): { name: string; mimeType: string; buffer: Buffer } => {
  const rows = Array.from({ length: 20_000 }, (_, n) => `X${n},Part ${n},5,11.5`);
  const heading = `Stock at ${new Date().toISOString().slice(0, 10)}`;
  return {
    name: 'items.csv',
    mimeType: 'text/csv',
    buffer: Buffer.from([heading, 'code,name,quantity,cost', ...rows].join('\n')),
  };
};

/**
 * The longest task of a step in milliseconds; 0 when all are shorter than 50. Of a task that had to wait for other
 * programs, only the processor's time for the step counts.
 */
async function longestTask({ page, time }: Browsing, step: string): Promise<number> {
  const before = await time();
  const longest = await page.evaluate<number>(`longestTask(() => { ${step} })`);
  return Math.round(Math.min(longest, (await time()) - before));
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

/**
 * The fastest of three runs, as other work on the machine only adds time. One that isn't slower than `slowest`, the
 * slowest step so far, is enough.
 */
async function fastest(browsing: Browsing, step: string, back: string, slowest = 0): Promise<number> {
  let time = Number.POSITIVE_INFINITY;
  for (let run = 0; run < 3 && time > slowest; run++) {
    time = Math.min(time, await longestTask(browsing, step));
    await longestTask(browsing, back);
  }
  return time;
}

/** How long the page doesn't answer in the books of a busy customer: the slowest screen, and steps with thousands of records. */
export default (): Promise<Record<string, number>> =>
  inBrowser(async (browser, baseURL) => {
    const page = await browser.newPage({ baseURL });
    await openBooks(page, 'setup');
    const routes = await run<string[]>(page, BUSY);
    const browsing = { page, time: await worked(page) };
    let slowestScreen = 0;
    for (const route of routes)
      slowestScreen = Math.max(slowestScreen, await fastest(browsing, goTo(route), goTo('setup'), slowestScreen));
    let slowestStep = 0;
    for (const [route, step, back] of STEPS) {
      await longestTask(browsing, goTo(route));
      slowestStep = Math.max(slowestStep, await fastest(browsing, step, back, slowestStep));
    }
    await longestTask(browsing, goTo('pricelists'));
    const priceList = await fastest(browsing, click('tr[data-id=PLbig]'), close);
    await longestTask(browsing, goTo('payroll'));
    const preparePayroll = await longestTask(browsing, click('[data-a=prnew]'));
    await longestTask(browsing, `${close}; ${goTo('bankrec')}`);
    const approveBankLines = await longestTask(browsing, click('[data-a=bkpostready]'));
    await run(page, COUNT);
    await longestTask(browsing, goTo('approvals'));
    const approveCount = await fastest(browsing, click('[data-a=aprview]'), close);
    await longestTask(browsing, goTo('import'));
    await page.setInputFiles('[data-on="impin:items"]', itemsFile());
    await page.locator('[data-a=impgo]').waitFor();
    const importItems = await longestTask(browsing, click('[data-a=impgo]'));
    return { slowestScreen, slowestStep, priceList, preparePayroll, approveBankLines, approveCount, importItems };
  });
