// Takes the website's pictures of the application from the demo company, then records its videos. A word after the
// command takes only the pictures with it in their name. With BASE_URL it uses a demo that runs already.
import { mkdirSync, writeFileSync } from 'node:fs';
import { dirname } from 'node:path';
import { setTimeout as pause } from 'node:timers/promises';
import { chromium } from '@playwright/test';
import { chromium as installedChromium } from './chromium.mjs';

const FOLDER = 'site/pictures';
const QUALITY = 0.8;
/** The last day of the demo company's books. */
const TODAY = '2026-10-31T09:00:00Z';

const DESKTOP = { width: 1280, height: 800 };
const PHONE = { width: 390, height: 780 };
const ARTICLE = { width: 1100, height: 700 };

/** What is clicked on a screen before its picture is taken. */
const HOME = {
  dashboard: ['dash'],
  invoice: ['sales', '[data-a="saleview"]', '[data-a="saleedit"]'],
  profit: ['reports', '[data-a="openrep"][data-r="is"]', '#r_charts'],
};

/**
 * Each key becomes a file name under help, and each value is a route followed by its clicks. In
 * the selectors nth counts from zero, so nth=1 is the second match.
 */
const HELP = {
  'opening-balances': ['import'],
  'users-and-permissions': ['users', '#view [data-a="tab"] >> nth=1'],
  'sales-invoice': HOME.invoice,
  'customer-payment': ['sales', '[data-a="saleview"] >> nth=1', '[data-a="newvoucher"][data-doc]'],
  'point-of-sale': ['pos', '[data-a="posadd"] >> nth=0', '[data-a="posadd"] >> nth=1'],
  payroll: ['payroll', '[data-a="prview"]'],
  'vat-return': ['vat', '[data-a="vatview"] >> nth=1'],
  'lock-a-month': ['closecheck'],
  'fixed-assets': ['assets'],
  budget: ['budget'],
  projects: ['projects', '[data-a="projcard"]'],
};

/** The scenes of the video: what is said, and what is clicked. */
const TOUR = [
  ['dash', { ar: 'الربح والنقدية والذمم، من قيودك المرحّلة', en: 'Profit, cash and receivables, from your posted entries' }],
  [
    'dash',
    { ar: 'لماذا تغيّر الربح؟ الإجابة بضغطة', en: 'Why did the profit change? One click tells' },
    '[data-a="dper"][data-v="mtd"]',
    '[data-a="dxwhy"]',
  ],
  ['sales', { ar: 'فواتير المبيعات، وما تأخر منها', en: 'Sales invoices, and which of them are overdue' }],
  [
    'sales',
    { ar: 'فاتورة ضريبية برقمها ورمز QR', en: 'A tax invoice with its number and QR code' },
    '[data-a="saleview"] >> nth=1',
  ],
  ['payroll', { ar: 'مسير الشهر لكل الموظفين', en: 'The month’s payroll for all employees' }, '[data-a="prview"]'],
  [
    'vat',
    { ar: 'إقرار الضريبة محسوب من فواتيرك', en: 'The VAT return, worked out from your invoices' },
    '[data-a="vatview"] >> nth=1',
  ],
  [
    'reports',
    { ar: 'قائمة الربح أو الخسارة بعرض IFRS 18', en: 'Profit or loss as IFRS 18 presents it' },
    '[data-a="openrep"][data-r="is"]',
  ],
];

/** The controls of the player cover the lowest part of the video. */
const CAPTION = `position: fixed; inset-block-end: 110px; inset-inline: 0; margin-inline: auto; width: fit-content;
  padding: 12px 24px; border-radius: 10px; background: #101f3c; color: #fff; font: 600 22px 'IBM Plex Sans Arabic', sans-serif`;

// Set before the demo is imported, so that code running in this same process sees the port that
// baseURL is made from. A static import would run too early for that.
process.env.PORT ??= '8091';
const baseURL = process.env.BASE_URL ?? `http://127.0.0.1:${process.env.PORT}`;
if (!process.env.BASE_URL) await import('./demo.mjs');
// A refused connection becomes undefined and counts as not ready, like a reply with an error
// status. The next try follows after 200 ms.
while (!(await fetch(baseURL).catch(() => undefined))?.ok) await pause(200);

const browser = await chromium.launch({ executablePath: installedChromium() });

/** A window of somebody who is signed in to the demo company. */
async function open(lang, viewport, deviceScaleFactor = 1) {
  const context = await browser.newContext({ baseURL, viewport, deviceScaleFactor, colorScheme: 'light' });
  const page = await context.newPage();
  // Fixes only what the page reads as the current time; its timers keep running, so waits and
  // delays in the application still end.
  await page.clock.setFixedTime(TODAY);
  // An init script runs before the page's own scripts on every load, so the language is already
  // stored when the application first starts, and again after a reload.
  await page.addInitScript((preferences) => localStorage.setItem('tarqel.v2.prefs', preferences), JSON.stringify({ lang }));
  // Requests of the context share its cookies with its pages. Signing in here therefore signs in
  // the page, which has not been opened at any address yet.
  const reply = await context.request.post('/api/auth/login', {
    headers: { 'X-Tarqel': '1' },
    data: { login: 'admin', password: 'tarqel2026' },
  });
  if (!reply.ok()) throw new Error(`Could not sign in: ${await reply.text()}`);
  return page;
}

/**
 * A blank page that serves only as an image encoder. It is kept for all pictures and lies outside
 * the contexts that are opened and closed for them.
 */
const darkroom = await browser.newPage();

/** Makes a WebP file of a PNG file. */
async function asWebP(png) {
  // Only serialisable values travel to the page and back, so the PNG goes in as a data URL and the
  // WebP comes out as one. The part after its comma holds the bytes in base64.
  const text = await darkroom.evaluate(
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

/**
 * Takes a group of pictures in one signed-in window, one after another. Each entry is a name, then
 * a list whose first item is the route and whose others are clicked in order. Without a scale,
 * open falls back to 1.
 */
async function take(pictures, lang, viewport, scale) {
  // With the word phone, home/profit-ar-phone stays and home/profit-ar drops out. If nothing is
  // left, no window is opened.
  const wanted = pictures.filter(([name]) => name.includes(process.argv[3] ?? ''));
  if (!wanted.length) return;
  const page = await open(lang, viewport, scale);
  for (const [name, [route, ...clicks]] of wanted) {
    await page.goto(`/#${route}`);
    // Going to an address that differs only in its hash keeps the document loaded. The reload
    // gives each picture a fresh start, without dialogs or choices left over from the one before.
    await page.reload();
    await page.locator(`#view`).waitFor();
    // A click waits until its target is there and can be clicked, so a later target may well
    // appear only through an earlier click.
    for (const target of clicks) await page.locator(target).first().click();
    await page.waitForLoadState('networkidle');
    // Takes the focus from the last clicked element, so that no focus ring or text cursor gets
    // into the picture.
    await page.evaluate(() => document.activeElement?.blur());
    const path = `${FOLDER}/${name}.webp`;
    // The name holds a folder of its own, as in home/invoice-en, so the folder is made from the
    // whole path.
    mkdirSync(dirname(path), { recursive: true });
    const picture = await asWebP(await page.screenshot({ animations: 'disabled' }));
    writeFileSync(path, picture);
    console.log(`${path}: ${Math.round(picture.length / 1000)} kB`);
  }
  await page.context().close();
}

/**
 * Records the tour in one language as a single video. The application is loaded and quiet before
 * recording starts, so the loading isn't seen.
 */
async function record(lang) {
  const path = `${FOLDER}/home/tour-${lang}.webm`;
  const page = await open(lang, DESKTOP);
  await page.goto('/#dash');
  await page.locator('#view').waitFor();
  await page.waitForLoadState('networkidle');
  await page.screencast.start({ path, size: DESKTOP });
  await page.screencast.showActions({ style: { title: 'display: none' } });
  const direction = lang === 'ar' ? 'rtl' : 'ltr';
  for (const [route, text, ...targets] of TOUR) {
    // Changing the hash inside the page moves to the next screen without loading the document
    // again, which would show in the video.
    await page.evaluate((to) => {
      if (location.hash !== `#${to}`) location.hash = to;
    }, route);
    const caption = await page.screencast.showOverlay(`<div dir="${direction}" style="${CAPTION}">${text[lang]}</div>`);
    for (const target of targets) {
      // Leaves time to read the caption before something moves. A scene with two clicks lasts at
      // least 1.5 + 1.5 + 3.5 = 6.5 seconds.
      await pause(1500);
      await page.locator(target).first().click();
    }
    await pause(3500);
    await page.keyboard.press('Escape');
    await caption.dispose();
  }
  await page.screencast.stop();
  await page.context().close();
}

/**
 * Turns a table into the pairs that take expects: the key dashboard with the folder home and the
 * end -ar becomes home/dashboard-ar, with its steps unchanged.
 */
const named = (folder, pictures, end = '') => Object.entries(pictures).map(([name, steps]) => [`${folder}/${name}${end}`, steps]);

for (const lang of ['ar', 'en']) {
  await take(named('home', HOME, `-${lang}`), lang, DESKTOP);
  // At scale 2 the layout stays 390 by 780, while the picture has 780 by 1560 pixels.
  await take(named('home', HOME, `-${lang}-phone`), lang, PHONE, 2);
}
await take(named('help', HELP), 'ar', ARTICLE);
// The word chooses videos as it does pictures: tour records both and takes no pictures, tour-en
// records one.
for (const lang of ['ar', 'en']) if (`home/tour-${lang}`.includes(process.argv[3] ?? '')) await record(lang);
await browser.close();
// Ends the process even if the demo imported above still keeps something running in it.
process.exit(0);
