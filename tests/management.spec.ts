/*
 * Exercises the management side of the books: expense claims, timesheets, budgets, project
 * revenue, cost allocation and feasibility studies. The fixtures build on each other: books adds
 * an employee and a project, and spend calls it before adding a contract value and a cost. Figures
 * are chosen so that the expected results can be worked out by hand from those amounts. Drafts
 * made on one screen are looked for in the journal or confirmed by a status message.
 */
import { expect, test } from '@playwright/test';
import { ensureEmpAccounts } from '../src/ledger/chart.ts';
import type { CompanyData, Employee } from '../src/ledger/records.ts';
import { openBooks } from './books.ts';
import { button, typeText } from './steps.ts';

/**
 * The project's English name holds quotes and angle brackets on purpose: the tests find it by that
 * exact text, so a screen that treated it as markup would fail them.
 */
function books(d: CompanyData): void {
  const person: Employee = { id: 'e1', code: 'E-001', ar: 'سالم', en: 'Salem' };
  d.employees.push(person);
  ensureEmpAccounts(d, person);
  d.projects.push({ id: 'P1', code: 'P-001', ar: 'برج', en: 'Tower "A" <north>', active: true });
}

/** The tower has a contract of 4,000 and has cost 900. */
function spend(d: CompanyData): void {
  books(d);
  // Relies on the tower being the first project. The empty object satisfies the type of an indexed
  // read; with no project the value would be lost without an error.
  Object.assign(d.projects[0] ?? {}, { value: 4000 });
  const line = { proj: '', cc: '', ct: '', note: '' };
  // The debit line alone names the project, so the 900 counts once as its cost.
  const lines = [
    { ...line, acc: '5102', dr: 900, cr: 0, proj: 'P1' },
    { ...line, acc: '1102', dr: 0, cr: 900 },
  ];
  d.entries.push({ id: 'j1', no: 'JV-00001', date: '2026-01-05', memo: '', ref: '', status: 'posted', lines, at: '' });
}

test('an expense claim is entered, approved and reimbursed once', async ({ page }) => {
  await openBooks(page, 'claims', { change: books });
  await button(page, 'Expense claim').click();
  const dialog = page.getByRole('dialog');
  await page.locator('#clm_emp').selectOption('e1');
  await button(page, 'Line').click();
  // Counting starts at zero, so this is the third row of the claim's table.
  const line = dialog.locator('#clmt tbody tr').nth(2);
  await line.getByRole('button', { name: /^Account/ }).click();
  await typeText(page, '5210');
  await page.keyboard.press('Enter');
  await line.getByLabel('Net amount').fill('1,200');
  await line.getByLabel('VAT').fill('180');
  await line.getByLabel('Project').focus();
  await line.getByLabel('Project').selectOption('P-001 · Tower "A" <north>');
  await button(page, 'Submit for approval').click();

  await page.getByRole('row', { name: 'EXP-00001' }).click();
  await button(page, 'Approve and post').click();
  await expect(page.getByRole('status')).toHaveText('Claim approved and posted');
  await button(page, 'Approved').click();
  // Run twice to prove that a claim is paid once. The claim comes to 1,200 plus 180 VAT, 1,380 in
  // all; the first voucher clears it, and the second is refused because 0.00 is still owed.
  const pay = async () => {
    await page.getByRole('row', { name: 'EXP-00001' }).click();
    await button(page, 'Pay the employee').click();
    await button(page, 'Post voucher').click();
  };
  await pay();
  await expect(page.getByRole('status')).toHaveText('Voucher posted');
  await expect(page.locator('.kpi', { hasText: 'Owed to staff' })).toContainText('0');
  await pay();
  await expect(dialog.getByRole('alert')).toHaveText('The amount is more than what is still owed (0.00)');
});

test('hours and budgets are typed into their tables', async ({ page }) => {
  await openBooks(page, 'timesheets', { change: books });
  const monday = page.getByLabel(/^Mon .*Tower/);
  await monday.fill('13');
  // The total is flagged at 13 hours in a day. It shows at least one decimal and keeps a second
  // when there is one, as 13.25 proves.
  await expect(page.locator('tfoot .worse')).toHaveText('13.0');
  await monday.fill('13.25');
  await expect(page.locator('tfoot .worse')).toHaveText('13.25');
  await button(page, 'Approve week').click();
  // Approving the week closes its fields to typing.
  await expect(monday).toHaveAttribute('readonly');

  await page.goto('/local.html#budget');
  const field = (heading: string) => page.getByLabel(`${heading}, 5202 · Rent`);
  await field('Year').focus();
  // Goes to whichever field has the focus, hence the focus call before it. The text is read as
  // 12,000 and spread evenly, so each month gets 1,000.
  await typeText(page, '12,000/-');
  await expect(field('Dec')).toHaveValue('1000');
  await field('Jan').focus();
  // The slash separates the decimals: 2,500/50 is 2,500.50. The year then follows its months:
  // 2,500.50 plus eleven times 1,000 is 13,500.50.
  await typeText(page, '2,500/50');
  await expect(field('Year')).toHaveValue('13500.5');
  await button(page, 'Save budget').click();
  await expect(page.getByRole('row', { name: '5202 · Rent' })).toContainText('13,500.50');
});

test('a new project opens; its budget, tasks and progress give its earned revenue, which becomes a draft entry', async ({
  page,
}) => {
  await openBooks(page, 'projects', { change: spend });
  await button(page, 'New project').click();
  await page.getByLabel('Project name (Arabic)').fill('جسر');
  await page.getByLabel('Contract value').fill('3,000');
  await button(page, 'Save').click();
  await expect(page).toHaveURL(/#project$/);
  await expect(page.getByRole('heading', { name: 'جسر' })).toBeVisible();

  await button(page, 'All projects').click();
  await page.getByRole('row', { name: /Tower "A" <north>/ }).click();
  await page.getByRole('tab', { name: 'Budget & costs' }).click();
  await button(page, 'Edit budget').click();
  const dialog = page.getByRole('dialog');
  await dialog.getByLabel(/^Amount/).fill('2,000');
  await expect(dialog.locator('#pmbl_total')).toHaveText('2,000.00');
  await button(page, 'Save').click();

  await page.getByRole('tab', { name: 'Tasks & schedule' }).click();
  await button(page, 'New task').click();
  await dialog.getByLabel('Task name').fill('Piles');
  await button(page, 'Save').click();
  const progress = page.getByLabel(/^Done %/);
  // Clicking into the progress field must not open the task's dialog, which the zero count below
  // confirms.
  await progress.click();
  await expect(dialog).toHaveCount(0);
  await progress.fill('50');
  await expect(page.locator('.bar-t i')).toHaveAttribute('style', /50/);

  await page.getByRole('tab', { name: 'Billing & revenue' }).click();
  // Half of the contract value of 4,000 is 2,000. The progress typed on the task decides this, not
  // the money spent: 900 of the 2,000 budget would be 45 percent and give 1,800.
  await expect(page.locator('.evm')).toContainText('Revenue earned2,000');
  await button(page, 'Prepare the adjusting entry').click();
  await expect(dialog).toContainText('earlier values are not kept');
  // Forcing skips Playwright's checks that the list is visible and ready. The chosen account has
  // to survive the date changes below, where it is checked again.
  await page.locator('#pmr_bal').selectOption('1106', { force: true });
  // Nothing was spent until then.
  await dialog.getByLabel('Entry date').fill('2026-01-04');
  await expect(dialog).toContainText('Adjustment0.00');
  await button(page, 'Create draft entry').click();
  // A zero adjustment is refused, so no empty entry is created. One day later the cost of 5
  // January is included and the full 2,000.00 is due.
  await expect(dialog.getByRole('alert')).toHaveText('There is no difference to adjust');
  await dialog.getByLabel('Entry date').fill('2026-01-05');
  await expect(dialog).toContainText('Adjustment2,000.00');
  await expect(page.locator('#pmr_bal')).toHaveValue('1106');
  await button(page, 'Create draft entry').click();
  await expect(page.getByRole('status')).toHaveText('Draft entry created in Journal entries');
  // With the draft made, the offer to prepare another is gone.
  await expect(button(page, 'Prepare the adjusting entry')).toHaveCount(0);
});

test('shared costs are allocated between cost centres, and a feasibility study becomes a project', async ({ page }) => {
  await openBooks(page, 'costcentres', {
    change(d) {
      spend(d);
      d.costCentres = [{ id: 'HQ', code: 'CC-001', ar: 'الإدارة', en: 'Head office', kind: 'service', active: true }];
      // Moves the 900 from the project to the head office, the service centre whose costs are to
      // be shared out. Both lines of the entry get the centre.
      for (const line of d.entries[0]?.lines ?? []) Object.assign(line, { proj: '', cc: 'HQ' });
    },
  });
  await button(page, 'Cost centre').click();
  const dialog = page.getByRole('dialog');
  await dialog.getByLabel('Name (Arabic)').fill('المبيعات');
  await button(page, 'Save').click();
  await button(page, 'Allocate shared costs').click();
  await dialog.getByLabel('From').fill('2026-01-01');
  // Equal shares need no further figures. Sales is the one other centre, so it receives the whole
  // 900.00 and the head office gives up the same amount.
  await dialog.getByLabel('Allocation basis').selectOption('eq', { force: true });
  await button(page, 'Prepare draft entry').click();
  await expect(page.getByRole('status')).toHaveText('Allocation draft created in Journal entries');
  await page.goto('/local.html#journal');
  const allocation = page.getByRole('row', { name: /Cost allocation · Head office/ });
  await expect(allocation).toContainText('900.00');
  await allocation.click();
  await expect(dialog.getByRole('row', { name: 'Head office' })).toContainText('900.00');
  await expect(dialog.getByRole('row', { name: 'المبيعات' })).toContainText('900.00');

  await page.goto('/local.html#feasibility');
  await button(page, 'Start from an example').click();
  await expect(page.getByRole('heading', { name: 'Projected cash flows' })).toBeVisible();
  await page.getByRole('tab', { name: 'Assumptions' }).click();
  const verdict = page.locator('#fskpis');
  await expect(verdict).toContainText('Viable');
  // Several fields begin with this label, so the first is taken. Changing this single price must
  // turn the verdict at once, without a save.
  await page
    .getByLabel(/^Unit price/)
    .first()
    .fill('65');
  await expect(verdict).toContainText('Not viable');
  await button(page, 'More').click();
  await button(page, 'Approve and create a project').click();
  // Approval opens the new project directly, and it carries the study's name.
  await expect(page).toHaveURL(/#project$/);
  await expect(page.getByRole('heading', { name: 'Water and soil testing laboratory' })).toBeVisible();
  await expect(page.locator('main')).toContainText('2,310,000');
});
