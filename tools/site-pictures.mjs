// Takes the website's pictures of the application from the demo company. With BASE_URL it uses a demo that runs already.
import { mkdirSync, writeFileSync } from 'node:fs';
import { dirname } from 'node:path';
import { chromium } from '@playwright/test';
import { chromium as installedChromium } from './chromium.mjs';

const FOLDER = 'site/pictures';
const QUALITY = 0.8;
/** The last day of the demo company's books. */
const TODAY = '2026-10-31T09:00:00Z';

const DESKTOP = { width: 1280, height: 800 };
const PHONE = { width: 390, height: 780 };
const ARTICLE = { width: 1100, height: 700 };

const click = (...actions) => actions.map((action) => `[data-a="${action}"]`);

/** What is clicked on a screen before its picture is taken. */
const HOME = {
  dashboard: ['dash'],
  invoice: ['sales', ...click('saleview', 'saleedit')],
  profit: ['reports', '[data-a="openrep"][data-r="is"]', '#r_charts', '[data-k="cmp"]'],
};

const HELP = {
  'opening-balances': ['import'],
  'users-and-permissions': ['users', '[data-a="tab"] >> nth=1'],
  'sales-invoice': HOME.invoice,
  'customer-payment': ['sales', '[data-a="saleview"] >> nth=1', '[data-a="newvoucher"]'],
  'point-of-sale': ['pos', '[data-a="posadd"] >> nth=0', '[data-a="posadd"] >> nth=1'],
  payroll: ['payroll', ...click('prview')],
  'vat-return': ['vat', '[data-a="vatview"] >> nth=1'],
  'lock-a-month': ['closecheck'],
  'fixed-assets': ['assets'],
  budget: ['budget'],
  projects: ['projects', ...click('projcard')],
};

/** Makes a WebP file of a PNG file. */
async function asWebP(page, png) {
  const text = await page.evaluate(
    async ([source, quality]) => {
      const bitmap = await createImageBitmap(await (await fetch(source)).blob());
      const canvas = document.createElement('canvas');
      Object.assign(canvas, { width: bitmap.width, height: bitmap.height });
      canvas.getContext('2d', { alpha: false }).drawImage(bitmap, 0, 0);
      return canvas.toDataURL('image/webp', quality);
    },
    [`data:image/png;base64,${png.toString('base64')}`, QUALITY],
  );
  return Buffer.from(text.split(',')[1], 'base64');
}

process.env.PORT ??= '8091';
const baseURL = process.env.BASE_URL ?? `http://127.0.0.1:${process.env.PORT}`;
if (!process.env.BASE_URL) await import('./demo.mjs');

const isReady = async () => (await fetch(baseURL).catch(() => undefined))?.ok;
while (!(await isReady())) await new Promise((resolve) => setTimeout(resolve, 200));

const browser = await chromium.launch({ executablePath: installedChromium() });
const darkroom = await browser.newPage();

/** Signs in with this language and window, and takes the pictures. */
async function take(lang, viewport, pictures) {
  const context = await browser.newContext({
    baseURL,
    viewport,
    deviceScaleFactor: viewport === PHONE ? 2 : 1,
    reducedMotion: 'reduce',
    colorScheme: 'light',
  });
  const page = await context.newPage();
  await page.clock.setFixedTime(TODAY);
  await page.addInitScript((preferences) => localStorage.setItem('tarqel.v2.prefs', preferences), JSON.stringify({ lang }));
  const signedIn = await context.request.post('/api/auth/login', {
    headers: { 'X-Tarqel': '1' },
    data: { login: 'admin', password: 'tarqel2026' },
  });
  if (!signedIn.ok()) throw new Error(`Could not sign in: ${await signedIn.text()}`);
  for (const [file, [route, ...clicks]] of pictures) {
    await page.goto(`/#${route}`);
    await page.reload();
    await page.locator('#view').waitFor();
    for (const target of clicks) await page.locator(target).first().click();
    await page.waitForLoadState('networkidle');
    await page.evaluate(() => {
      document.activeElement?.blur();
      return document.fonts.ready;
    });
    const path = `${FOLDER}/${file}.webp`;
    mkdirSync(dirname(path), { recursive: true });
    const picture = await asWebP(darkroom, await page.screenshot());
    writeFileSync(path, picture);
    console.log(`${path}: ${Math.round(picture.length / 1000)} kB`);
  }
  await context.close();
}

for (const lang of ['ar', 'en']) {
  const named = (suffix) => Object.entries(HOME).map(([name, steps]) => [`home/${name}-${lang}${suffix}`, steps]);
  await take(lang, DESKTOP, named(''));
  await take(lang, PHONE, named('-phone'));
}
await take(
  'ar',
  ARTICLE,
  Object.entries(HELP).map(([name, steps]) => [`help/${name}`, steps]),
);
await browser.close();
process.exit(0);
