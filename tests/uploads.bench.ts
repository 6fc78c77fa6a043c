import type { Page } from '@playwright/test';
import { inBrowser, openBusyCompany, run, signedIn, UPLOADED } from './measuring.ts';

const SUPPLIERS = 70_000;

/** Adds suppliers as an import does. Together they are larger than any single upload of an accountant may be. */
const IMPORT_SUPPLIERS = `
  const { keep } = await import('/src/kernel/atomic.ts');
  const { S } = await import('/src/kernel/state.ts');
  ${UPLOADED}
  const supplier = (n) => ({ id: 'sup' + n, kind: 'supplier', code: 'S-' + n, ar: 'مورد ' + n, en: 'Supplier ' + n, terms: 30, active: true });
  window.importRecords = () => uploaded(() => {
    const contacts = keep(S.contacts);
    for (let n = 0; n < ${SUPPLIERS}; n++) contacts.push(supplier(n));
  });`;

const INVOICES = 40_000;

/** Imports the orders of an online store: an invoice and its entry for each. */
const IMPORT_INVOICES = `
  const { completed } = await import('/src/kernel/steps.ts');
  const { impRun, pendingImport } = await import('/src/output/import/import.ts');
  ${UPLOADED}
  const orders = Array.from({ length: ${INVOICES} }, (_, n) => ['X' + n, '2026-06-30', '', '', '115']);
  const file = [{ name: '', rows: [['order', 'date', 'customer', 'phone', 'total'], ...orders] }];
  window.importRecords = () => uploaded(() => completed(impRun(pendingImport('orders', '', file))));`;

/** How long imported records take to reach the server, in milliseconds. Those that it refuses are taken back. */
async function importing(page: Page, work: string, list: string, count: number): Promise<number> {
  const countNow = (): Promise<number> => run(page, `return (await import('/src/kernel/state.ts')).S.${list}.length;`);
  const before = await countNow();
  await run(page, work);
  const start = performance.now();
  await page.evaluate('importRecords()');
  const time = performance.now() - start;
  const arrived = (await countNow()) - before;
  if (arrived !== count) throw new Error(`${arrived} records of ${list} have arrived in place of ${count}`);
  return Math.round(time);
}

/** Imports of an accountant, and of a customer whose books are large already. */
export default (): Promise<Record<string, number>> =>
  inBrowser(async (browser, url) => {
    const page = await (await signedIn(browser, url, 'accountant')).newPage();
    await page.goto('/#dash');
    await page.locator('.sync.ok').waitFor();
    const import70000 = await importing(page, IMPORT_SUPPLIERS, 'contacts', SUPPLIERS);
    await page.close();
    const busy = await openBusyCompany(browser, url);
    const uploadInvoices = await importing(busy, IMPORT_INVOICES, 'sales', INVOICES);
    return { import70000, uploadInvoices };
  });
