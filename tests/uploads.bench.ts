import { COMPANY } from '../server/testing/seed.ts';
import { inBrowser, run, signedIn, UPLOADED } from './measuring.ts';

const SUPPLIERS = 70_000;

/** Adds suppliers as an import does. Together they are larger than any single upload of an accountant may be. */
const IMPORT = `
  const { keep } = await import('/src/kernel/atomic.ts');
  const { S } = await import('/src/kernel/state.ts');
  ${UPLOADED}
  const supplier = (n) => ({ id: 'sup' + n, kind: 'supplier', code: 'S-' + n, ar: 'مورد ' + n, en: 'Supplier ' + n, terms: 30, active: true });
  window.importSuppliers = () => uploaded(() => {
    const contacts = keep(S.contacts);
    for (let n = 0; n < ${SUPPLIERS}; n++) contacts.push(supplier(n));
  });`;

/** How long 70,000 records that an accountant has imported at once take to reach the server. */
export default (): Promise<Record<string, number>> =>
  inBrowser(async (browser, url) => {
    const context = await signedIn(browser, url, 'accountant');
    const page = await context.newPage();
    await page.goto('/#dash');
    await page.locator('.sync.ok').waitFor();
    await run(page, IMPORT);
    const start = performance.now();
    await page.evaluate('importSuppliers()');
    const import70000 = performance.now() - start;
    const { data } = await (await context.request.get(`/api/companies/${COMPANY}`)).json();
    if (data.contacts.length < SUPPLIERS) throw new Error(`Only ${data.contacts.length} suppliers have arrived`);
    return { import70000: Math.round(import70000) };
  });
