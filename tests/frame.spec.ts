/*
 * Exercises the frame around the screens in a real browser: redraws, keyboard and focus, dialogs,
 * routes, the menu, long lists and the layout on a phone. Each test opens prepared books on a
 * route and then acts as a user would, through roles, labels and keys. Many checks concern what
 * must not happen, such as a lost caret, a skipped warning or a late shift of the page. These
 * first wait for a visible sign that the screen is ready, or look again after a pause, because a
 * check for absence also passes on a page that isn't drawn yet.
 */
import { expect, test } from '@playwright/test';
import { demoCompany } from '../src/assistant/demo-company/demo-company.rules.ts';
import { openBooks } from './books.ts';
import { takeOver, typeText } from './steps.ts';

test('text being typed and its caret survive a redraw', async ({ page }) => {
  await openBooks(page, 'accounts');
  await page.getByLabel('Search code or name').click();
  await typeText(page, '11');
  // The caret now stands between the two digits. If the redraw keeps it there, typing 20 turns 11
  // into 1201; a caret moved to the end would give 1120.
  await page.keyboard.press('ArrowLeft');
  // A change of the window's width redraws the page.
  await page.setViewportSize({ width: 700, height: 900 });
  // Shows that the narrow layout has been applied, so the typing below happens after the redraw
  // and not before it.
  await expect(page.locator('body')).toHaveClass(/\bm\b/);
  await typeText(page, '20');
  await expect(page.getByLabel('Search code or name')).toHaveValue('1201');
  await expect(page.locator('tbody tr')).toHaveCount(1);
});

test('a list and its dialog work by keyboard, and the focus returns to the row', async ({ page }) => {
  await openBooks(page, 'accounts');
  // A locator searches anew at each use, so it also finds the row if saving has drawn the list
  // again.
  const row = page.locator('tr[data-id="1105"]');
  await page.locator('tr[data-id="1104"]').focus();
  await page.keyboard.press('ArrowDown');
  await page.keyboard.press('Enter');
  await expect(page.getByRole('dialog')).toBeVisible();
  await expect(page.locator('.pick')).toBeFocused();
  await page.getByLabel('Name (English)').fill('Paid in advance');
  // Enter in a field doesn't confirm the dialog.
  await page.keyboard.press('Enter');
  await expect(page.getByRole('dialog')).toBeVisible();
  // The dialog is confirmed by Enter together with Control, even while the focus is in a field.
  await page.keyboard.press('Control+Enter');
  await expect(page.getByRole('status')).toHaveText('Account saved');
  await expect(row).toBeFocused();
  await expect(row).toContainText('Paid in advance');
});

test('typing replaces the number in a field focused by mouse, touch or keyboard', async ({ page }) => {
  await openBooks(page, 'journal');
  await page.getByRole('button', { name: 'New journal' }).click();
  const debit = page.getByLabel('Debit, line 1');
  await debit.fill('12');
  // Moves the focus away, so that the click below is one that focuses the field. Only such a click
  // makes typing replace the old 12.
  await page.getByLabel('Debit, line 2').focus();
  await debit.click();
  await typeText(page, '500');
  await expect(debit).toHaveValue('500');
  // A second click places the caret.
  await debit.click();
  await page.keyboard.press('End');
  await page.keyboard.type('0');
  await expect(debit).toHaveValue('5000');
});

test('a list emptied by search and filters offers to show all records', async ({ page }) => {
  await openBooks(page, 'accounts', { lang: 'ar' });
  const rows = page.locator('tbody tr');
  // Counting doesn't wait, so the list must already be drawn when openBooks returns. The number is
  // compared again after the reset.
  const all = await rows.count();
  // The search folds Arabic letters.
  await page.getByLabel('ابحث برقم أو اسم الحساب').fill('مصروفات مدفوعه مقدما');
  await expect(rows).toHaveCount(1);
  // Search and filter apply together. The account found is a prepaid expense, so the filter for
  // revenue leaves nothing, and one button has to clear both.
  await page.getByRole('button', { name: 'إيرادات' }).click();
  await expect(rows).toHaveCount(0);
  await page.getByRole('button', { name: 'مسح البحث والتصفية' }).click();
  await expect(rows).toHaveCount(all);
});

test('the number of results is announced to screen readers without moving the layout', async ({ page }) => {
  await openBooks(page, 'accounts');
  await page.getByLabel('Search code or name').fill('1201');
  await expect(page.getByRole('status')).toHaveText('Results: 1');
  // The page must be exactly as high as the window, so the announced text may not add any height.
  expect(await page.evaluate(() => document.documentElement.scrollHeight - window.innerHeight)).toBe(0);
});

test('screen readers get the page title and a label for every field', async ({ page }) => {
  await openBooks(page, 'accounts');
  await page.getByRole('link', { name: 'Journal entries' }).press('Enter');
  await expect(page.getByRole('heading', { level: 1, name: 'Journal entries' })).toBeFocused();

  // Returns the ids of fields with neither a label nor an aria-label, so that a failure names
  // them. It reads the page once without waiting, hence the checks for visibility before its use.
  const nameless = () =>
    page
      .locator('#root, .dlg')
      .locator(':is(input, select, textarea):not([hidden])')
      .evaluateAll((fields) =>
        (fields as HTMLInputElement[]).filter((one) => !one.labels?.length && !one.ariaLabel).map((one) => one.id),
      );
  await page.getByRole('button', { name: 'New journal' }).click();
  await expect(page.getByLabel('Debit, line 2')).toBeVisible();
  expect(await nameless()).toEqual([]);
  await page.keyboard.press('Escape');
  await page.evaluate(() => Object.assign(location, { hash: '#setup' }));
  const sections = page.locator('.setnav button');
  // Listing the sections doesn't wait either, and an empty list would make the loop pass without
  // checking anything.
  await expect(sections.first()).toBeVisible();
  for (const section of await sections.all()) {
    await section.click();
    expect(await nameless()).toEqual([]);
  }
});

test('no control lies inside another, and a low window scrolls the menu to the current screen', async ({ page }) => {
  await page.setViewportSize({ width: 1024, height: 560 });
  await openBooks(page, 'dash', {
    // The demo data replaces the contents of the books, but the existing users and roles are put
    // back, since the user who is signed in depends on them. The new object is complete before it
    // is assigned, so d.users still means the old list.
    change: (d) => Object.assign(d, { ...demoCompany(), users: d.users, roles: d.roles }),
  });
  const controls = ':is(a, button, [role="button"], [role="tab"])';
  for (const [route, name] of [
    ['dash', 'Dashboard'],
    ['aidocs', 'Smart document reader'],
    ['pipeline', 'Sales pipeline'],
    ['closecheck', 'Pre-close review'],
    ['hrset', 'HR settings'],
  ] as const) {
    await page.evaluate((hash) => Object.assign(location, { hash }), route);
    await expect(page.getByRole('heading', { level: 1, name })).toBeVisible();
    await expect(page.locator('.nav .on')).toBeInViewport({ ratio: 0.9 });
    // Nested controls are counted only after loading has ended, as a screen without its content
    // would have none.
    await expect(page.getByText('Loading…')).toHaveCount(0);
    await expect(page.locator(`${controls} :is(${controls}, input, select)`)).toHaveCount(0);
  }
});

test('holding Enter on a row opens its dialog without pressing a button in it', async ({ page }) => {
  await openBooks(page, 'journal', {
    change: (d) => Object.assign(d, { ...demoCompany(), users: d.users, roles: d.roles }),
  });
  // The first key press opens the dialog and the repeats arrive while it is open. They must not
  // reach a button there.
  await page.locator('tbody tr[data-a="jeview"]').last().focus();
  // Repeated `down` calls without `up` send key repeats.
  for (let i = 0; i < 8; i++) {
    await page.keyboard.down('Enter');
    await page.waitForTimeout(30);
  }
  await page.keyboard.up('Enter');
  // Questions such as the one asked by "Reverse entry" appear in this element, so it stays empty
  // if no repeat pressed a button.
  await expect(page.locator('#ask')).toBeEmpty();
  // A dialog without fields opens for reading.
  await expect(page.locator('#mb')).toBeFocused();
});

test("a change that the device couldn't store is reported as an error", async ({ page }) => {
  await openBooks(page, 'setup');
  // Storage fails only from here on, after the books have been opened. Replacing the method on the
  // prototype affects local and session storage alike.
  await page.evaluate(() => {
    Storage.prototype.setItem = () => {
      throw new Error('full');
    };
  });
  await page.getByRole('button', { name: 'Save' }).click();
  await expect(page.getByRole('alert')).toContainText('Could not save on this device');
});

test('an unknown route opens the dashboard, a forbidden one the first permitted screen', async ({ page }) => {
  // Every plain object inherits a property with this name, so a bare lookup of the route in a
  // table of screens would find something although no such screen exists. The store role may not
  // see the dashboard either and lands on its first permitted screen.
  await openBooks(page, 'constructor', { role: 'store' });
  await expect(page.getByRole('heading', { level: 1 })).toHaveText('Approvals');
  await takeOver(page, 'admin', 'constructor');
  await expect(page.getByRole('heading', { level: 1 })).toHaveText('Dashboard');
});

test('a list of a thousand rows is drawn in steps while scrolling', async ({ page }) => {
  test.slow();
  await openBooks(page, 'accounts', {
    change: (d) => {
      for (let i = 1000; i < 2000; i++)
        d.contacts.push({ id: `c${i}`, kind: 'customer', code: `C-${i}`, ar: '', en: `Customer ${i}` });
    },
  });
  const rows = page.locator('tbody tr');
  // Only the first 50 rows are drawn at the start, although the list has more than a thousand.
  await expect(rows).toHaveCount(50);
  const last = page.locator('tr[data-id="5211"]');
  // Scrolling to the last row drawn so far makes the list draw further ones, so this repeats until
  // the final account is in sight. The short timeout keeps a failed look from delaying the next
  // scroll.
  await expect(async () => {
    await rows.last().scrollIntoViewIfNeeded();
    await expect(last).toBeInViewport({ timeout: 100 });
  }).toPass({ intervals: [20] });
  expect(await rows.count()).toBeGreaterThan(1000);
});

test('the question of a dialog is in sight, however long the table above it', async ({ page }) => {
  await openBooks(page, 'journal', {
    change: ({ entries }) => {
      const more = { proj: '', cc: '', ct: '', note: '' };
      // Debit and credit of 1 alternate, so the 400 lines add up to 200 on each side and the entry
      // balances.
      const lines = Array.from({ length: 400 }, (_, i) => ({ acc: '1101', dr: i % 2, cr: (i + 1) % 2, ...more }));
      entries.push({ id: 'j1', no: 'JV-00001', date: '2026-01-05', memo: '', ref: '', status: 'posted', lines, at: '' });
    },
  });
  await page.getByText('JV-00001').click();
  await page.getByRole('button', { name: 'Reverse entry' }).click();
  const question = page.locator('#ask button').first();
  await expect(question).toBeInViewport();
  await page.waitForTimeout(300);
  // Looks again after a pause and practically without retrying, so a question that comes into view
  // and then moves away is noticed.
  await expect(question).toBeInViewport({ timeout: 1 });
});

test('the collapsed menu shows its groups by name in a narrow window, and the current one when it is expanded', async ({
  page,
}) => {
  await openBooks(page, 'accounts');
  const collapse = page.getByRole('button', { name: 'Collapse menu' });
  // Collapsing is done in the wide window and must not hide the names of the groups once the
  // window is narrow.
  await collapse.click();
  await page.setViewportSize({ width: 900, height: 900 });
  await page.getByRole('button', { name: 'Menu', exact: true }).click();
  await page.getByRole('button', { name: 'Sales', exact: true }).click();
  await page.getByRole('link', { name: 'Customer receipts' }).click();
  await page.setViewportSize({ width: 1280, height: 900 });
  // Beside the collapsed menu, a group is open while the pointer is over it, until a link or its icon is clicked.
  const inventory = page.locator('.nav').getByRole('button', { name: 'Inventory', exact: true });
  const warehouses = page.getByRole('link', { name: 'Warehouses' });
  // The pointer rests on the icon during these clicks. The first leaves the group open, the second
  // closes it although the pointer is still there, and the third opens it again so that the link
  // can be used.
  await inventory.click();
  await expect(warehouses).toBeVisible();
  await inventory.click();
  await expect(warehouses).toBeHidden();
  await inventory.click();
  await warehouses.click();
  await expect(warehouses).toBeHidden();
  // The button toggles, so this expands the menu again. The group of the current screen must then
  // be open without a click.
  await collapse.click();
  await expect(warehouses).toHaveAttribute('aria-current', 'page');
  await expect(warehouses).toBeVisible();
});

test('switching the language changes direction and all texts', async ({ page }) => {
  await openBooks(page, 'setup', { lang: 'ar' });
  await expect(page.locator('html')).toHaveAttribute('dir', 'rtl');
  await page.getByRole('button', { name: 'EN' }).click();
  await expect(page.locator('html')).toHaveAttribute('dir', 'ltr');
  await expect(page.getByRole('heading', { level: 2 })).toHaveText('Company');
  // The range covers the Arabic block of Unicode. The text is read once, after the English heading
  // has shown that the page was redrawn.
  expect(await page.locator('.nav').innerText()).not.toMatch(/[\u0600-\u06FF]/);
});

test('closing an editor with unsaved lines asks first', async ({ page }) => {
  await openBooks(page, 'accounts');
  await page.getByRole('link', { name: 'Journal entries' }).click();
  const dialog = page.getByRole('dialog');
  const newEntry = page.getByRole('button', { name: 'New journal' });
  await newEntry.click();
  await page.getByRole('button', { name: 'Post' }).click();
  await expect(dialog.getByLabel('Description *')).toBeFocused();
  // Nothing has been entered yet, as a refused posting doesn't count as input, so the editor
  // closes without a warning.
  await page.keyboard.press('Escape');
  await expect(dialog).toHaveCount(0);

  await newEntry.click();
  await page.getByRole('button', { name: 'Add line' }).press('Enter');
  // The focus moves to the account of the new line.
  await typeText(page, '5202');
  await page.keyboard.press('Enter');
  // Ids count from 0 and labels from 1: the editor starts with two lines, and the added third one
  // has the index 2.
  await expect(page.locator('#l_2_acc')).toHaveValue('5202');
  await page.keyboard.press('Escape');
  await expect(page.getByRole('alert')).toHaveText('What you entered is not saved. Close again to leave without saving');
  // A click outside the dialog is the second attempt to close it. After the warning it discards
  // the input.
  await page.mouse.click(5, 5);
  await expect(dialog).toHaveCount(0);

  await newEntry.click();
  await page.getByLabel('Line memo, line 1').fill('Rent');
  await page.locator('#l_0_dr').fill('5');
  await dialog.getByRole('button', { name: 'Close' }).click();
  await expect(page.locator('#l_0_dr')).toHaveValue('5');
  // A change after the warning makes it void, so the next attempt must warn again instead of
  // closing.
  await page.locator('#l_0_dr').fill('6');
  // The first Back only warns and the second closes the dialog. Neither may leave the screen, so
  // that the third one leads to the accounts opened before.
  await page.goBack();
  await expect(page.locator('#l_0_dr')).toHaveValue('6');
  await page.goBack();
  await expect(dialog).toHaveCount(0);
  await expect(page.getByRole('heading', { level: 1 })).toHaveText('Journal entries');
  await page.goBack();
  await expect(page.getByRole('heading', { level: 1 })).toHaveText('Chart of accounts');
});

test.describe('on a small phone', () => {
  test.use({ viewport: { width: 360, height: 640 }, hasTouch: true, isMobile: true });

  test('what stands below a long list is reached without drawing all of its rows', async ({ page }) => {
    await openBooks(page, 'stock', {
      change: ({ items, moves }) => {
        for (let i = 0; i < 2000; i++) {
          // Each item gets one movement into the same warehouse, so that all 2000 have stock to
          // list.
          items.push({ id: `i${i}`, code: `I-${i}`, ar: '', en: `Item ${i}`, type: 'stock', price: 1 });
          moves.push({ id: `m${i}`, doc: '', date: '2026-01-01', item: `i${i}`, wh: 'WH-01', qty: 1, value: 1 });
        }
      },
    });
    const rows = page.locator('#view tr[data-id]');
    const more = page.getByRole('button', { name: 'Show more' });
    const below = page.getByRole('heading', { name: 'Inventory reconciliation' });
    await below.scrollIntoViewIfNeeded();
    // 50 rows are drawn at first, which leaves 2000 - 50 = 1950. A click adds 100 more, so 1850
    // remain and 150 are drawn.
    await expect(more).toHaveText('Show more (1950)');
    await expect(below).toBeInViewport();
    await more.click();
    await expect(more).toHaveText('Show more (1850)');
    await below.scrollIntoViewIfNeeded();
    // Gives the list time to grow by itself. Here it must not, or the heading below would be
    // pushed out of sight again and again.
    await page.waitForTimeout(300);
    await expect(below).toBeInViewport();
    await expect(rows).toHaveCount(150);
  });

  test("every screen fits a phone, and opening a dialog doesn't open the keyboard", async ({ page }) => {
    // It opens all screens.
    test.slow();
    await openBooks(page, 'customers', {
      lang: 'ar',
      change: (d) => Object.assign(d, { ...demoCompany(), users: d.users, roles: d.roles }),
    });
    const routes = await page.locator('.nav a').evaluateAll((links) => links.map((link) => link.getAttribute('href')));
    // Guards the loop below, which would pass without checking anything if the menu had no links.
    expect(routes.length).toBeGreaterThan(25);
    const wide: string[] = [];
    for (const route of routes) {
      await page.evaluate((hash) => Object.assign(location, { hash }), route);
      await expect(page.locator(`.nav a[href="${route}"]`)).toHaveClass('on');
      // Still being loaded, or replaced by an error.
      await expect(page.locator('#view > :is(.empty.late, .err)')).toHaveCount(0);
      // Screens that are too wide are collected rather than failed at once, so that one run names
      // all of them.
      if (await page.locator('#main').evaluate((main) => main.scrollWidth > main.clientWidth)) wide.push(String(route));
    }
    expect(wide).toEqual([]);

    await page.evaluate(() => Object.assign(location, { hash: '#customers' }));
    await page.getByRole('button', { name: 'عميل جديد' }).tap();
    // The focus is on the dialog itself and not on a field, since focusing a field would bring up
    // the keyboard of a phone.
    await expect(page.getByRole('dialog')).toBeFocused();
    await page.keyboard.press('Shift+Tab');
    await expect(page.getByRole('dialog').getByRole('button', { name: 'إلغاء' })).toBeFocused();

    // The focused field stays visible above the keyboard, and Back doesn't discard the input.
    const postalCode = page.getByLabel('الرمز البريدي');
    await page.getByLabel('الاسم بالعربية').fill('مستشفى الواحة');
    await postalCode.fill('12345');
    // The lower window imitates the space left above an open keyboard.
    await page.setViewportSize({ width: 360, height: 340 });
    await expect(postalCode).toBeInViewport({ ratio: 0.9 });
    await page.goBack();
    await expect(page.getByRole('alert')).toContainText('لم يُحفظ ما أدخلته');
    await expect(postalCode).toHaveValue('12345');

    // A double tap on Close doesn't follow a link beneath the button.
    await page.setViewportSize({ width: 360, height: 640 });
    // Back has already given the warning and nothing was changed since, so the first click closes
    // the dialog. The second one lands on whatever lies beneath, and the heading shows that the
    // screen stayed the same.
    await page.getByRole('dialog').getByRole('button', { name: 'إلغاء' }).dblclick();
    await expect(page.getByRole('dialog')).toHaveCount(0);
    await expect(page.getByRole('heading', { level: 1 })).toHaveText('العملاء');

    // The menu is closed after signing out and in again.
    await page.getByRole('button', { name: 'القائمة', exact: true }).tap();
    await page.getByRole('button', { name: 'تسجيل الخروج' }).tap();
    await expect(page.locator('#lform')).toBeVisible();
    // Signing out happens with the menu open. The login form is awaited first, so the class is
    // checked after the change of screens.
    await expect(page.locator('body')).not.toHaveClass(/navopen/);
  });
});
