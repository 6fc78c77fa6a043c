/*
 * Opens the public pages in a real browser and checks what visitors see: that no page of the
 * sitemap logs an error, which language is shown, and that the interactive parts answer. Language
 * and country depend on the address, on what the browser has stored and on its settings, so most
 * of the steps within a test build on the choices made before them. The tests themselves share
 * nothing but the small helper that stores a language before a page loads.
 */
import { type BrowserContext, expect, test } from '@playwright/test';

/** The public website, as visitors find it: without an account. */

const prefer = (context: BrowserContext, language: string): Promise<unknown> =>
  context.addInitScript(
    (language) => localStorage.getItem('tq.site.lang') ?? localStorage.setItem('tq.site.lang', language),
    language,
  );

test('every page opens without an error', async ({ context, request }) => {
  test.setTimeout(180_000);
  const map = await (await request.get('/sitemap.xml')).text();
  // Only the path is kept, so the pages are opened on the server under test, whatever host the
  // sitemap names.
  const addresses = [...map.matchAll(/<loc>(.*?)<\/loc>/g)].map(([, address = '']) => new URL(address).pathname);
  // Without this, a sitemap in which the pattern finds nothing would pass, as no page would be
  // opened.
  expect(addresses).toContain('/blog/adjusting-entries');
  const errors: string[] = [];
  const openAll = async (): Promise<void> => {
    const page = await context.newPage();
    page.on('console', (message) => message.type() === 'error' && errors.push(`${page.url()}: ${message.text()}`));
    page.on('pageerror', (error) => errors.push(`${page.url()}: ${error.message}`));
    // Three tabs take addresses from one list. Taking one needs no waiting, so no two tabs get the
    // same entry, and a tab that finds the list empty stops.
    for (let address = addresses.pop(); address; address = addresses.pop()) await page.goto(address);
    await page.close();
  };
  await Promise.all([openAll(), openAll(), openAll()]);
  expect(errors).toEqual([]);
});

test('visitors who chose English get English pages, and a notice where there are none', async ({ page, context }) => {
  // This runs before every page load but stores English only where no language is stored yet, so a
  // choice made later in the test is kept.
  await prefer(context, 'en');
  // English visitors are led to the English article, also with ?arabic in the address. Only ar=1
  // keeps them on the Arabic one, with its parameters unchanged.
  for (const [address, shown] of [
    ['/blog/adjusting-entries', '/en/blog/adjusting-entries'],
    ['/blog/adjusting-entries?arabic', '/en/blog/adjusting-entries'],
    ['/blog/adjusting-entries?x=1&ar=1', '/blog/adjusting-entries?x=1&ar=1'],
  ] as const) {
    await page.goto(address);
    await expect(page).toHaveURL(shown);
  }
  await page.goto('/help/');
  await expect(page.locator('body > :first-child')).toHaveText('This page is available in Arabic only. Back to the English site');

  await page.goto('/en/blog/adjusting-entries');
  await page.getByRole('link', { name: 'AR', exact: true }).click();
  await expect(page).toHaveURL('/blog/adjusting-entries');
  // English pages lead to the English half of pages in both languages, whatever was chosen before.
  await page.goto('/en/blog/adjusting-entries');
  await page.getByRole('link', { name: 'Terms of use' }).click();
  await expect(page).toHaveTitle('Terms of use · Tarqel');
  await page.goto('/en/');
  await expect(page).toHaveURL('/home');
  // The button names the language it switches to, so AR means that the page is in English now.
  await expect(page.locator('#lang')).toHaveText('AR');
  await expect(page).toHaveTitle('Tarqel | Cloud ERP for business management and financial analytics');
  await expect(page.locator('#nav')).toHaveAccessibleName('Sections');
  await page.locator('#lang').click();
  await expect(page.locator('html')).toHaveAttribute('dir', 'rtl');
  await expect(page.locator('#nav')).toHaveAccessibleName('الأقسام');

  // The click on the home page has chosen Arabic, so this page opens in Arabic without a
  // parameter.
  await page.goto('/terms');
  await expect(page).toHaveTitle('شروط الاستخدام · ترقل');
  await page.locator('#lang').click();
  await expect(page).toHaveTitle('Terms of use · Tarqel');
  // The inner text leaves out what is hidden, so a heading that holds both languages is compared
  // by the one shown.
  await expect(page.getByRole('heading', { level: 1 })).toHaveText('Terms of use', { useInnerText: true });
});

test('the home page shows the rules of the visitor’s country, and closes the month', async ({ browser }) => {
  // The first visit has no country in its address. The time zone of Dubai is what selects AE.
  const context = await browser.newContext({ timezoneId: 'Asia/Dubai' });
  const page = await context.newPage();
  await page.goto('/home');
  const chosen = page.getByRole('tablist', { name: 'الدولة' }).getByRole('tab', { selected: true });
  await expect(chosen).toHaveAttribute('data-c', 'AE');
  await page.goto('/home#c-eg');
  // Going to an address that differs only after the # doesn't load the page again, so the reload
  // makes it read the country at its start.
  await page.reload();
  await expect(chosen).toHaveAttribute('data-c', 'EG');
  // In Arabic the next tab is on the left; after the last comes the first.
  await chosen.press('ArrowLeft');
  await expect(chosen).toHaveAttribute('data-c', 'SA');
  await page.goto('/home#c-fr');
  await page.reload();
  // The time zone alone gave AE above; with c-fr in the address, SA is shown as chosen.
  await expect(chosen).toHaveAttribute('data-c', 'SA');
  // The sum is read once the ledger is marked as done, so the test doesn't compare a figure from
  // the middle of the closing.
  await expect(page.locator('#ledger')).toHaveClass(/done/);
  await expect(page.locator('#ledger .sum').first()).toHaveText('631,300.00');
  await context.close();
});

test('the glossary finds a term by its definition', async ({ page }) => {
  await page.goto('/en/glossary/');
  // The word isn't part of the term that is found, Landed cost, so the match comes from its
  // definition.
  await page.getByRole('searchbox').fill('Freight');
  await expect(page.locator('.gl dt:visible')).toHaveText(['Landed cost · تكلفة الاستيراد']);
  // Spaces alone count as no search, and the list is shown again.
  await page.getByRole('searchbox').fill('  ');
  await expect(page.locator('.gl dt').first()).toBeVisible();
});

test('figures show all steps to visitors who want less motion, one to the others', async ({ page }) => {
  await page.emulateMedia({ reducedMotion: 'reduce' });
  await page.goto('/features/accounting');
  await expect(page.locator('.kv .sheet:visible')).toHaveCount(4);
  await page.emulateMedia({ reducedMotion: 'no-preference' });
  // The page is loaded again so that it starts with the new setting.
  await page.reload();
  await page.getByRole('button', { name: 'يصل المبلغ' }).click();
  // A list with one pattern also demands that exactly one sheet is visible.
  await expect(page.locator('.kv .sheet:visible')).toHaveText([/سند قبض/]);
});

test('calculators answer every input and choice', async ({ page }) => {
  await page.goto('/eos-calculator');
  // Arabic digits for 300. With both ends counted, the dates below span 730 days, two years of
  // 365. Half a wage for each year makes 300, and a third of it for resigning makes 100.00.
  await page.locator('#wage').fill('٣٠٠');
  await page.locator('#from').fill('2023-01-01');
  await page.locator('#to').fill('2024-12-30');
  await page.locator('#why').selectOption('resign');
  await expect(page.locator('#amt')).toHaveText('100.00');
  await page.locator('#lang').click();
  await expect(page.locator('#nt')).toHaveText('Resignation gives 1/3 of the award (Art. 85).');
  await page.locator('#why').selectOption('resign_full');
  await page.getByRole('button', { name: 'Oman' }).click();
  // The reason chosen before isn't kept for Oman, and the choice goes back to end. The amount is
  // then a full wage for each of the two years, 2 × 300, with three decimals.
  await expect(page.locator('#why')).toHaveValue('end');
  await expect(page.locator('#amt')).toHaveText('600.000');

  await page.goto('/tools/gosi');
  await page.getByRole('button', { name: 'النظام الجديد' }).click();
  await page.locator('#mo').fill('2026-07');
  await expect(page.locator('#out')).toContainText('حصة الموظف (10.75%)');
  await page.getByRole('button', { name: 'غير سعودي' }).click();
  await expect(page.locator('#sysw')).toBeHidden();

  await page.goto('/tools/vat');
  await page.locator('#cty').selectOption({ label: 'نسبة أخرى' });
  await page.locator('#rate').fill('20');
  await page.getByRole('button', { name: 'المبلغ شامل الضريبة' }).click();
  await page.locator('#amt').fill('120');
  // The tax is taken out of the amount, not added to it: 120 × 20 / 120 = 20, where adding would
  // give 24.
  await expect(page.locator('#out .big')).toHaveText('20.00');

  await page.goto('/tools/break-even');
  await page.locator('#price').fill('1,150');
  await expect(page.getByRole('alert')).toContainText('سعر البيع يجب أن يكون أكبر');
  // Resetting replaces the refused price with the values the page began with, and the result is
  // back.
  await page.locator('[data-reset]').click();
  await expect(page.locator('#result .big')).toHaveText('120 وحدة');
});

test('visitors of an English page get the sign-up form and the agreements in English', async ({ page }) => {
  await page.goto('/en/security');
  await page.getByRole('link', { name: 'Create an account' }).first().click();
  await expect(page.getByLabel('Your name')).toBeVisible();
  expect(new URL(page.url()).search).toBe('');
  // The wait begins before the click, since the new window could otherwise open before anybody
  // listens for it.
  const agreement = page.waitForEvent('popup');
  await page.getByRole('link', { name: 'subscription agreement' }).click();
  await expect(await agreement).toHaveTitle('Subscription agreement · Tarqel');
});

test('without an AI model, the assistant passes questions to the team and promises nothing else', async ({ page }) => {
  // An empty configuration stands for a server without a model. It must be in place before the
  // page opens and asks for it.
  await page.route('/api/public/config', (route) => route.fulfill({ json: {} }));
  await page.goto('/en/');
  await page.getByRole('button', { name: 'Write to the Tarqel team' }).click();
  const panel = page.getByRole('dialog', { name: 'Zerik chat' });
  await expect(panel.getByLabel('Your question')).toBeVisible();
  // The panel has the form for the team, and no field for chatting with the assistant.
  await expect(panel.getByLabel('Your message')).toHaveCount(0);
  await expect(page.getByRole('button', { name: 'Ask Zerik' })).toBeHidden();
});
