/*
 * Drives the screens with key presses and typed values, then compares the company record in
 * localStorage with what was entered. Each test starts with openBooks, which gets demo to fill the
 * books. Two tables, PRESSES and FORMS, hold a screen, the steps to prepare it and a function that
 * reads the result out of the stored record; one test walks through each table. The cases of a
 * table share a page and its books, so what one case saves is there for the next, and each has to
 * leave its screen without an open dialog.
 */
import { expect, type Page, test } from '@playwright/test';
import { demoCompany } from '../src/assistant/demo-company/demo-company.rules.ts';
import { applyAddon } from '../src/industries/ind.rules.ts';
import type { CompanyData } from '../src/ledger/records.ts';
import { openBooks } from './books.ts';
import { button, pressNext, typeText } from './steps.ts';

/** What people type is what is stored: they work with Enter and Tab, and look at the paper, not at the screen. */

function demo(d: CompanyData): void {
  // The users and roles of the opened books are put back over those of the demo company, so the
  // user for whom the books were opened still exists in them.
  Object.assign(d, { ...demoCompany(), users: d.users, roles: d.roles });
  applyAddon(d, 'wms');
  // The item belongs to customer C-001, the same value that the wmsin case selects in #w_ct before
  // it picks an item.
  const sku = { id: 'k1', ct: 'C-001', code: 'K-1', ar: 'تمور', en: 'Dates', barcode: '', unit: 'box', perPallet: 40 };
  d.wmsSkus = [{ ...sku, temp: 'ambient', expiry: false, active: true }];
  const schedule = { pacc: '1105', eacc: '5202', amount: 12_000, start: '2026-11', months: 12, proj: '', created: '' };
  for (const no of ['PP-1', 'PP-2']) d.prepaids.push({ ...schedule, id: no, no, ar: no, done: {}, status: 'active' });
}

/**
 * Reads what has been saved, not what the screen shows, so a value that is drawn but not stored
 * fails the test. Each call parses a fresh copy; a record read earlier doesn't change with the
 * page.
 */
const stored = (page: Page): Promise<CompanyData> =>
  page.evaluate(() => JSON.parse(localStorage.getItem('tarqel.company.C1') ?? ''));

/**
 * Changes the hash and doesn't load the page again, so input that isn't saved is still in memory
 * and the program can ask about it. It doesn't wait for the new screen; the locators used
 * afterwards do.
 */
const open = (page: Page, route: string): Promise<void> =>
  page.evaluate((hash) => {
    location.hash = hash;
  }, route);

/** The records in that state. */
const having = (list: readonly { status?: string; st?: string }[], state: string): number =>
  list.filter(({ status, st }) => (status ?? st) === state).length;

/**
 * One case of the double press. The count has to rise by exactly one when the button works once,
 * whatever number the demo books start with, because the test compares the difference and not the
 * total.
 */
interface Press {
  screen: string;
  /** The caption of the button on which Enter is pressed twice. */
  caption: string | RegExp;
  /** What is entered before. */
  enter?: (page: Page) => Promise<unknown>;
  /** The button asks first: the second press is no answer. */
  asks?: true;
  /** How often the button has worked. */
  count: (d: CompanyData) => number;
}

/**
 * The order matters where cases share a screen: the depreciation run is posted before the case
 * that asks to cancel the last one. Deleting is counted with a negative length, so that it also
 * rises: 5 items give -5, 4 give -4, and the difference is 1.
 */
const PRESSES: Press[] = [
  { screen: 'bankrec', caption: 'Approve', count: (d) => having(d.bankLines, 'done') },
  { screen: 'depreciation', caption: /^Post depreciation/, count: (d) => having(d.depRuns, 'posted') },
  { screen: 'depreciation', caption: 'Cancel last run', asks: true, count: (d) => having(d.depRuns, 'cancelled') },
  { screen: 'leaves', caption: 'Cancel', count: (d) => having(d.leaves, 'cancelled') },
  { screen: 'payitems', caption: 'Delete item', count: (d) => -d.payItems.length },
  { screen: 'prepaid', caption: 'Void', asks: true, count: (d) => having(d.prepaids, 'void') },
  {
    screen: 'timesheets',
    caption: 'Approve week',
    enter: (page) => page.getByLabel(/^Mon/).first().fill('8'),
    count: (d) => having(d.timesheets, 'ok'),
  },
  {
    screen: 'wmsin',
    caption: 'Save draft',
    async enter(page) {
      await button(page, 'New receipt').click();
      await page.locator('#w_ct').selectOption('C-001');
      await page.locator('#w_0_item').selectOption({ index: 1 });
      await page.getByLabel('Qty, line 1').fill('40');
    },
    count: (d) => having(d.wmsDocs, 'draft'),
  },
  {
    screen: 'sales',
    caption: 'Save & issue',
    async enter(page) {
      await button(page, 'New invoice').click();
      await page.locator('#s_ct').selectOption('C-001');
      await page.getByLabel('Description, line 1').fill('Survey');
      await page.getByLabel('Price, line 1').fill('100');
    },
    count: (d) => d.sales.length,
  },
];

test('Enter pressed twice works once', async ({ page }) => {
  test.slow();
  await openBooks(page, 'dash', { change: demo });
  for (const { screen, caption, enter, asks, count } of PRESSES) {
    await test.step(`${screen}: ${caption}`, async () => {
      await open(page, screen);
      await enter?.(page);
      // A caption given as text has to match in full, so “Cancel” doesn't find “Cancel last run”.
      // For a regular expression, exact has no effect.
      const pressed = page.getByRole('button', { name: caption, exact: true }).first();
      await pressed.focus();
      // Counted after enter has run, so that anything the preparation itself stores isn't taken
      // for the work of the button.
      const before = count(await stored(page));
      const title = page.getByRole('dialog').getByRole('heading').first();
      await page.keyboard.press('Enter');
      await page.waitForTimeout(150);
      // Taken between the two presses: the heading of the question, or an empty list when no
      // dialog is open. allTextContents doesn't wait for an element, so the pause before it gives
      // the dialog time to appear.
      const shown = await title.allTextContents();
      await page.keyboard.press('Enter');
      await page.waitForTimeout(300);
      // A button that asks must have changed nothing, since neither press confirms. The others
      // must have worked once: 2 means the second press was taken as well, 0 that the first was
      // lost.
      expect(count(await stored(page)) - before).toBe(asks ? 0 : 1);
      // The second press may neither close the question nor open another dialog.
      expect(await title.allTextContents()).toEqual(shown);
      // Closes a question that is still open, which would otherwise lie over the screen of the
      // next case.
      await page.keyboard.press('Escape');
    });
  }
});

test('one Enter too many answers no question; Tab and Enter do', async ({ page }) => {
  await openBooks(page, 'dash', { change: demo });
  const cancelled = (d: CompanyData): number => having(d.vouchers, 'cancelled') + having(d.prepaids, 'void');
  const questions = [
    // The date of the cancellation has four places for the focus.
    { screen: 'payments', caption: 'Cancel voucher', row: true, tabs: 4 },
    { screen: 'prepaid', caption: 'Void', row: false, tabs: 1 },
  ];
  // The index doubles as the number of cancellations made so far: 0 before the voucher, 1 before
  // the prepaid. This holds as long as the demo books contain no cancelled voucher and no void
  // prepaid at the start.
  for (const [count, { screen, caption, row, tabs }] of questions.entries()) {
    await open(page, screen);
    if (row) await page.locator('#view tbody tr').first().press('Enter');
    await pressNext(button(page, caption).first());
    for (let presses = 0; presses < 2; presses++) {
      // Much longer than the pause in the test above, so the question has to withstand late
      // presses too, not just a quick double press.
      await page.waitForTimeout(600);
      await page.keyboard.press('Enter');
    }
    expect(cancelled(await stored(page))).toBe(count);
    if (row) {
      // Escape takes back the question, not the dialog.
      await page.keyboard.press('Escape');
      // With the focus back on the button, the keyboard user can go on from where the question was
      // opened, and the next step asks it again.
      await expect(button(page, caption)).toBeFocused();
      await pressNext(button(page, caption));
    }
    for (let presses = 0; presses < tabs; presses++) await page.keyboard.press('Tab');
    await page.keyboard.press('Enter');
    // Polled, because the key press returns before the cancellation has to be stored.
    await expect.poll(async () => cancelled(await stored(page))).toBe(count + 1);
  }
});

/**
 * One case of a form with unsaved input. The value is written just as String() prints the stored
 * number, because the two are compared as text: 2500.5 matches, 2500.50 would not.
 */
interface Form {
  screen: string;
  tab?: string;
  field: string | RegExp;
  value: string;
  /** Other work that is saved while the value is only typed. */
  meanwhile: (page: Page) => Promise<unknown>;
  save: string;
  read: (d: CompanyData) => unknown;
}

/** Quick create is on phones only. */
async function addItem(page: Page): Promise<void> {
  // The width of a phone brings up the button for quick create. The old size is set again at the
  // end, so the form is drawn for both widths while its value is still unsaved.
  await page.setViewportSize({ width: 390, height: 800 });
  await button(page, 'Create').click();
  await button(page, 'New item').click();
  await page.getByRole('dialog').getByLabel('Name (Arabic)').fill('صنف');
  await button(page, 'Save').click();
  await page.setViewportSize({ width: 1280, height: 720 });
}

const FORMS: Form[] = [
  {
    screen: 'hrset',
    field: 'Overtime factor',
    value: '1.75',
    async meanwhile(page) {
      await button(page, 'New shift').click();
      await page.getByLabel('Shift name').fill('ليلية');
      await button(page, 'Save').click();
    },
    save: 'Save settings',
    read: (d) => d.hrSet?.otRate,
  },
  {
    screen: 'wmsset',
    tab: 'Rates',
    field: 'Ambient / pallet / day',
    value: '7.25',
    async meanwhile(page) {
      await page.getByRole('row', { name: /Rawafid/ }).click();
      // Looked up inside the dialog, because the form behind it has a “Save” button too, and
      // pressing that one would store the value too early.
      await page.getByRole('dialog').getByRole('button', { name: 'Save' }).click();
    },
    save: 'Save',
    read: (d) => d.settings.wms?.rates.ambient,
  },
  {
    screen: 'comply',
    field: /^Required Saudization/,
    value: '33',
    meanwhile: (page) => button(page, 'Done').first().click(),
    save: 'Save',
    read: (d) => d.settings.comp?.target,
  },
  {
    screen: 'budget',
    tab: 'Set the budget',
    field: 'Jan, 5202 · Rent',
    value: '2500.5',
    meanwhile: addItem,
    save: 'Save budget',
    // Takes the first budget there is, then account 5202, whose first amount belongs to January.
    read: (d) => Object.values(d.budgets ?? {})[0]?.lines['5202']?.[0],
  },
];

test('what is typed into a form stays until it is saved or given up', async ({ page }) => {
  test.slow();
  await openBooks(page, 'dash', { change: demo });
  for (const { screen, tab, field: label, value, meanwhile, save, read } of FORMS) {
    await test.step(screen, async () => {
      await open(page, screen);
      if (tab) await page.getByRole('tab', { name: tab }).click();
      // Limited to #view, so that a field with the same label in a dialog isn't taken for the one
      // of the form.
      const field = page.locator('#view').getByLabel(label, { exact: true });
      await field.fill(value);
      await meanwhile(page);
      // Waits until the other work has closed its dialog; only then does the next check show that
      // the typed value outlived that saving.
      await expect(page.getByRole('dialog')).toHaveCount(0);
      await expect(field).toHaveValue(value);

      await open(page, 'journal');
      await expect(page.getByRole('dialog')).toContainText('Your input is not saved');
      await button(page, 'Keep editing').click();
      await expect(field).toHaveValue(value);
      await button(page, save).click();
      expect(String(read(await stored(page)))).toBe(value);
      // The same move that was stopped before now goes through, which shows that saving has ended
      // the unsaved state.
      await open(page, 'journal');
      await expect(page.getByRole('heading', { level: 1 })).toHaveText('Journal entries');
    });
  }
});

test('a typed value belongs to what its field stood for', async ({ page }) => {
  await openBooks(page, 'timesheets', { change: demo });
  await test.step('the rows of a timesheet stay in their order', async () => {
    const rows = page.locator('.typed tbody tr');
    const second = await rows.nth(1).getAttribute('data-key');
    await rows.nth(1).getByLabel(/^Mon/).focus();
    // Waiting for the total of the first value makes sure the rows were drawn again before Tab is
    // pressed. If they were then sorted by hours, or lost the focus, the 7.5 would end up with
    // another project.
    await typeText(page, '8');
    // The totals follow, and with them the rows.
    await expect(page.locator('.typed tfoot')).toContainText('8.0');
    await page.keyboard.press('Tab');
    await typeText(page, '7.5');
    await page.keyboard.press('Tab');
    await expect(page.locator('.typed tfoot')).toContainText('15.5');
    // Both new entries are at the end of the list and carry the key of the second row. The footer
    // adds them up: 8 + 7.5 = 15.5.
    expect((await stored(page)).timesheets.slice(-2).map(({ proj, hrs }) => [proj, hrs])).toEqual([
      [second, 8],
      [second, 7.5],
    ]);
  });

  await test.step('another discount method has fields of its own', async () => {
    await open(page, 'feasibility');
    await button(page, 'New study').click();
    await page.getByLabel('Discount rate %').fill('17');
    await page.getByLabel('Discount rate method').selectOption('wacc');
    // Choosing another method puts a different field on the screen. It has to show the study's own
    // cost of equity and not the 17 typed for the rate, which stays stored as the rate. Without a
    // study both values would be undefined, hence equal, and the check would fail.
    const { ke, rate } = (await stored(page)).feasibility.at(-1) ?? {};
    await expect(page.getByLabel('Cost of equity %')).toHaveValue(String(ke));
    expect([ke === rate, rate]).toEqual([false, 17]);
  });

  await test.step('the amount of a GOSI invoice stays with its month', async () => {
    await open(page, 'comply');
    await page.getByRole('tab', { name: 'Reconcile GOSI' }).click();
    const [amount, payroll] = [page.getByLabel('GOSI invoice amount for the month'), page.locator('#gv_run')];
    const month = await payroll.inputValue();
    await amount.fill('4321');
    // Changing the month with an unsaved amount asks first. “Keep editing” has to put the select
    // back to the old month; otherwise 4321 would stand beside a month it wasn't typed for.
    await payroll.selectOption({ index: 1 });
    await button(page, 'Keep editing').click();
    await expect(payroll).toHaveValue(month);
    await expect(amount).toHaveValue('4321');
    await payroll.selectOption({ index: 1 });
    await button(page, 'Continue without saving').click();
    await expect(payroll).not.toHaveValue(month);
    await expect(amount).toHaveValue('');
  });
});

test('a delivery note that was chosen for an invoice but not loaded is asked about', async ({ page }) => {
  await openBooks(page, 'sales', { change: demo });
  await button(page, 'New invoice').click();
  await page.getByLabel('Description, line 1').fill('Survey');
  await page.getByLabel('Price, line 1').fill('100');
  const note = page.locator('#s_dn');
  // Control+Enter goes to the element that has the focus, so the shortcut is pressed from the
  // select itself, with the choice made but the lines not loaded.
  await note.focus();
  await note.selectOption({ index: 1 });
  await page.keyboard.press('Control+Enter');
  await expect(page.getByRole('alert')).toHaveText(/^Press “Load” to take the lines of DN-\d+, or clear the choice$/);
});
