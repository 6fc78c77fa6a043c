/*
 * Draws the editable budget table for the year and centre given by bgFy and bgCc, and keeps its
 * annual and monthly inputs in step. Stored figures are read only for drawing and for the Excel
 * sheet; after that the inputs themselves hold the working state, found again by ids made of
 * account code and month index. Typing a year spreads it over the months, typing a month adds the
 * year up again, and typedBudget collects the months for saving. An annual figure is thus derived
 * and is not handed on by itself. Filling from last year also writes only to the inputs.
 */
import { type Html, html } from '../../kernel/html.ts';
import { L, nm } from '../../kernel/texts.ts';
import { monLabel } from '../../ledger/dates.ts';
import { accLabel } from '../../ledger/lookups.ts';
import { r2, sum } from '../../ledger/money.ts';
import type { Account } from '../../ledger/records.ts';
import { exportExcel } from '../../output/workbooks/export-excel.ts';
import type { SheetSpec } from '../../output/workbooks/workbook.ts';
import { ownOrder } from '../../shell/cells.ts';
import { closeButton, closeModal, openModal } from '../../shell/dialog.ts';
import { figure, fld, inCell, inp, vn } from '../../shell/fields.ts';
import { ico } from '../../shell/icons.ts';
import { toast } from '../../shell/messages.ts';
import type { Field } from '../../shell/registries.ts';
import { bgCc, bgFy, centreName } from './budget-choice.ts';
import { bgAccs, bgMonths, bgOf, bgVal, lastYear, spreadYear } from './budgets.ts';

/** The grid in which a budget is set: a row for each account, with the year and its months. */

const monthsOf = (code: string): number[] => bgMonths(bgFy()).map((_, month) => bgVal(bgOf(bgFy(), bgCc()), code, month));

/** The field of an amount, for the year or a month. */
function cell({ code }: Account, month: string | undefined, amount: number): Html {
  // A missing month stands for the annual column.
  const heading = month ? monLabel(month) : L('السنة', 'Year');
  // The index counts from the start of the fiscal year, not from January: in a year that begins in
  // April 2026, 2026-12 is month 8. Stored amounts use the same index.
  const at = month && bgMonths(bgFy()).indexOf(month);
  // The part before the colon is the handler's name in ON, the rest its argument, as in
  // "bgcell:4101.8". monthTyped cuts that argument at its last dot to get the code back.
  const on = month ? `bgcell:${code}.${at}` : `bgann:${code}`;
  // A zero amount is drawn as an empty input, so that the placeholder 0 shows instead.
  const field = inCell(
    () => `${heading}${L('، ', ', ')}${accLabel(code)}`,
    () => inp(month ? `bg_${code}_${at}` : `bg_${code}`, amount || '', { type: 'number', ph: '0', on }),
  );
  return html`<td class="n" data-label="${heading}"><div class="cv">${field}</div></td>`;
}

/**
 * The annual figure is added up from the stored months, as a budget holds no annual amount of its
 * own.
 */
function accountRow(account: Account): Html {
  const amounts = monthsOf(account.code);
  return html`
    <tr data-key="${account.code}">
      <td class="k1">${ownOrder(accLabel(account.code))}</td>
      ${cell(account, undefined, sum(amounts))}
      ${bgMonths(bgFy()).map((month, i) => cell(account, month, amounts[i] ?? 0))}
    </tr>
  `;
}

/**
 * Without accounts the result is false, so the heading row goes too. The heading spans 14 columns:
 * account, year and twelve months.
 */
function group(name: string, accounts: readonly Account[]): Html | false {
  return (
    accounts.length > 0 &&
    html`
      <tr class="hdr">
        <td class="k1" colspan="14">${name}</td>
      </tr>
      ${accounts.map(accountRow)}
    `
  );
}

/**
 * Passing the stored budget to bgAccs keeps a row for a deactivated account that has figures in
 * it. typedBudget asks for the same accounts, so the rows drawn and the rows read must go on using
 * the same selection.
 */
function gridTable(): Html {
  const accounts = bgAccs(bgOf(bgFy(), bgCc()));
  return html`
    <div class="tw typed">
      <table class="t cards many">
        <thead>
          <tr>
            <th class="k1">${L('الحساب', 'Account')}</th>
            <th class="n">${L('السنة', 'Year')}</th>
            ${bgMonths(bgFy()).map((month) => html`<th class="n">${monLabel(month)}</th>`)}
          </tr>
        </thead>
        <tbody>
          ${group(
            L('الإيرادات', 'Revenue'),
            accounts.filter(({ type }) => type === 'revenue'),
          )}
          ${group(
            L('المصروفات', 'Expenses'),
            accounts.filter(({ type }) => type === 'expense'),
          )}
        </tbody>
      </table>
    </div>
  `;
}

const note = (): string =>
  L('الأرقام بدون ضريبة، كما تظهر في قائمة الدخل.', 'Amounts exclude VAT, as in the income statement.') +
  (bgCc() &&
    L(
      ' موازنة المركز مستقلة عن موازنة الشركة، ويُقارن بها ما رُحّل على المركز فقط.',
      ' A centre budget is separate from the company budget and is compared only with what was posted to the centre.',
    ));

/**
 * The Excel button appears only once a budget is stored for this year and centre, because the
 * sheet is made from stored figures.
 */
export function budgetGrid(): Html {
  const title = [L('موازنة السنة ', 'Budget for ') + bgFy().slice(0, 4), centreName()].filter(Boolean).join(' · ');
  return html`
    <section class="panel" data-form data-key="${bgFy()} ${bgCc()}">
      <header class="ph">
        <h2>${title}</h2>
        <small>
          ${L(
            'اكتب الإجمالي السنوي ليوزَّع على الأشهر بالتساوي، أو عدّل كل شهر',
            'Type an annual figure to spread it evenly, or edit each month',
          )}
        </small>
      </header>
      <div class="row">
        <button class="btn" data-a="bgfill">${L('من فعلي السنة السابقة', "From last year's actuals")}</button>
        ${bgOf(bgFy(), bgCc()) && html`<button class="btn" data-a="bgcsv">${ico('sheet', 16)}Excel</button>`}
      </div>
      ${gridTable()}
      <div class="row">
        <button class="btn primary" data-a="bgsave">${L('حفظ الموازنة', 'Save budget')}</button>
        <p class="hint">${note()}</p>
      </div>
    </section>
  `;
}

/* What stands in the grid */

const field = (code: string, month?: number): HTMLInputElement | null =>
  document.getElementById(month === undefined ? `bg_${code}` : `bg_${code}_${month}`) as HTMLInputElement | null;

/** Shows an amount, unless it is just being typed there. */
function show(target: HTMLInputElement | null, amount: number): void {
  // The focused input is left alone, since rewriting it would disturb what is being typed. Setting
  // a value from script raises no input event, so yearTyped and monthTyped don't set each other
  // off. A missing input is passed over.
  if (target && target !== document.activeElement) target.value = amount ? String(amount) : '';
}

/**
 * Each input is rounded to money precision here, so the year shown and the budget saved rest on
 * the same amounts.
 */
const typedMonths = (code: string): number[] => Array.from({ length: 12 }, (_, month) => r2(vn(`bg_${code}_${month}`)));

/**
 * Reads the months back from the inputs, so they must be up to date before this is called.
 */
const showYear = (code: string): void => show(field(code), sum(typedMonths(code)));

/** An amount for the year was typed: it is spread over the months. */
export function yearTyped({ value }: Field, code: string): void {
  // With 100 typed, the first eleven months show 8.33 and the last 8.37, which adds up to 100
  // again. Earlier monthly figures are overwritten.
  for (const [month, amount] of spreadYear(figure(value)).entries()) show(field(code, month), amount);
}

/** An amount for a month was typed: the year is its sum. */
export const monthTyped = (_field: Field, place: string): void => showYear(place.slice(0, place.lastIndexOf('.')));

/** The months as they stand in the grid, by account. */
export const typedBudget = (): Map<string, number[]> =>
  new Map(bgAccs(bgOf(bgFy(), bgCc())).map(({ code }) => [code, typedMonths(code)]));

/**
 * Only asks for the rate. Both the button and the Enter key lead to the action bgfillgo, which
 * runs fillGrid.
 */
export function askRate(): void {
  openModal({
    title: L('موازنة من فعلي السنة السابقة', "Budget from last year's actuals"),
    body: html`
      ${fld(L('نسبة النمو أو التخفيض %', 'Growth or cut %'), inp('bg_rate', 10, { type: 'number', enter: 'bgfillgo' }))}
      <p class="hint">
        ${L(
          'يأخذ فعلي كل حساب في كل شهر من السنة السابقة ويطبق عليه النسبة. تراجع الأرقام وتعدّلها قبل الحفظ.',
          "Takes each account's actual for each month of last year and applies the rate. Review and adjust before saving.",
        )}
      </p>
    `,
    foot: html`
      <button class="btn primary" data-a="bgfillgo">${L('تعبئة', 'Fill')}</button>
      ${closeButton()}
    `,
  });
}

/** Fills the grid from last year. Nothing is saved yet. */
export function fillGrid(): void {
  // The rate has to be read before the dialog closes, because its input belongs to the dialog.
  const rate = vn('bg_rate');
  closeModal();
  // lastYear covers the accounts in use, including those without postings, whose months become
  // empty. A deactivated account that is in the grid for its earlier budget isn't covered and
  // keeps its figures. At a rate of 10, an actual of 40 is filled in as 44.
  for (const [code, amounts] of lastYear(bgFy(), bgCc(), rate)) {
    for (const [month, amount] of amounts.entries()) show(field(code, month), amount);
    // Comes after the months of the account, as the year is summed from their inputs.
    showYear(code);
  }
  toast(L('تمت التعبئة. راجع الأرقام ثم احفظ', 'Filled. Review the figures, then save'));
}

/**
 * Built from the stored budget, so figures typed but not yet saved are not in the sheet. Accounts
 * without a line in that budget are left out.
 */
function budgetSheet(): SheetSpec {
  const year = bgFy().slice(0, 4);
  const planned = bgOf(bgFy(), bgCc());
  const money = (h: string) => ({ h, t: 'money' as const });
  // Empty parts drop out of the file name: "budget-2026" for the company, "budget-2026-CC1" for a
  // centre CC1.
  return {
    title: L('الموازنة التقديرية ', 'Budget ') + year,
    sub: centreName(),
    file: ['budget', year, bgCc()].filter(Boolean).join('-'),
    cols: [
      { h: L('الرمز', 'Code'), t: 'text' },
      { h: L('الحساب', 'Account'), t: 'text' },
      money(L('السنة', 'Year')),
      ...bgMonths(bgFy()).map((month) => money(monLabel(month))),
    ],
    rows: bgAccs(planned)
      .filter(({ code }) => planned?.lines[code])
      .map((account) => {
        const amounts = monthsOf(account.code);
        // The cells follow the order of cols: code, name, year, then the twelve months.
        return { cells: [account.code, nm(account), sum(amounts), ...amounts] };
      }),
  };
}

export const exportBudget = (): Promise<boolean> => exportExcel(budgetSheet);
