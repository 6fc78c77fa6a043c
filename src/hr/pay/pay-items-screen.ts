/*
 * Shows the pay items of a month and the list of advances as two tabs, and opens the dialogs that
 * add items, record advances and pay them out. Views build their HTML from S and the filters in
 * UI. Buttons name an action in data-a, and install maps those names to handlers, which read the
 * dialog fields and call the operations in pay-items.ts and advances.ts. The checks on what was
 * entered are mostly left to those operations. Paying out differs from the other actions, as it
 * passes through gate before anything is posted.
 */
import { newButton, newestFirst } from '../../documents/document-list.ts';
import { type Html, html } from '../../kernel/html.ts';
import { P, S, UI } from '../../kernel/state.ts';
import { fail, L, nm } from '../../kernel/texts.ts';
import { CC } from '../../ledger/countries.ts';
import { CENTURY, todayISO, ymAdd } from '../../ledger/dates.ts';
import { cashAccounts, employee } from '../../ledger/lookups.ts';
import { sum } from '../../ledger/money.ts';
import { cur, fact, M } from '../../shell/cells.ts';
import { closeButton, openModal } from '../../shell/dialog.ts';
import { fld, inp, sel, v, vn } from '../../shell/fields.ts';
import { finish } from '../../shell/guard.ts';
import { xFoot } from '../../shell/module-kit.ts';
import { choices, OPT } from '../../shell/options.ts';
import { ACT, idOf, VIEWS, type ViewResult } from '../../shell/registries.ts';
import { fv, match, searchBox, segF, tabs } from '../../shell/tables/filters.ts';
import { gate } from '../../tenancy/approvals/approvals.ts';
import { hrProfile } from '../employee-file.ts';
import { activeEmps, empNm, ymNow } from '../module-kit.ts';
import type { PayItem } from '../records.rules.ts';
import { advance, cancelLoan, newLoan, payOutLoan, payoutOf } from './advances.ts';
import { loansLeft } from './pay.rules.ts';
import { addPayItem, deletePayItem, PI_T } from './pay-items.ts';
import { isOpenLoan, lnTable, piTable } from './pay-tables.ts';

/** The screen of pay items and advances. */

const monthShown = (): string => UI.f['pim'] || ymNow();

const total = (caption: string, amount: number): Html => html`<span class="tag">${caption} ${M(amount)}</span>`;

function itemsTab(): ViewResult {
  const month = monthShown();
  // The month must match exactly, and the search box filters by employee name. Names are sorted by
  // the rules of the language in use.
  const items = S.payItems
    .filter((item) => item.period === month && match('pi', empNm(item.emp)))
    .sort((a, b) => empNm(a.emp).localeCompare(empNm(b.emp), P.lang));
  // Adds up the filtered items, so a search narrows the totals too. With earnings of 500 and 200
  // and a deduction of 100 on show, the two tags read 700 and 100.
  const amountOf = (kind: PayItem['kind']): number => sum(items, (item) => (item.kind === kind ? item.amount : 0));
  return {
    body: html`
      <div class="toolbar">
        ${fld(L('الشهر', 'Month'), inp('pi_shown', month, { type: 'month', on: 'hmon:pim' }))}
        ${searchBox('pi')}
        ${total(L('استحقاقات', 'Earnings'), amountOf('earn'))}
        ${total(L('استقطاعات', 'Deductions'), amountOf('ded'))}
      </div>
      ${piTable(items, true)}
      <p class="hint">
        ${L(
          'تدخل البنود تلقائياً في مسير الشهر نفسه. الغياب والتأخير والإضافي من كشف الحضور تُحتسب تلقائياً ولا تُسجل هنا.',
          "Items here flow automatically into the same month's payroll. Absence, lateness and overtime from the attendance sheet are calculated automatically and need no entry here.",
        )}
      </p>
    `,
    acts: newButton('hpinew', L('إضافة بند', 'Add item')),
  };
}

function advancesTab(): ViewResult {
  const chosen = fv('lnst', 'open');
  // Worked out once for all employees, then used both to filter the advances and to fill the
  // table.
  const left = loansLeft(S);
  // For "open" the right side is true and keeps open advances; for "closed" it is false and keeps
  // the rest. "all" skips the test.
  const loans = newestFirst(S.loans.filter((loan) => chosen === 'all' || isOpenLoan(loan, left) === (chosen === 'open')));
  return {
    body: html`
      <div class="toolbar">
        ${segF(
          'lnst',
          [
            ['open', L('مفتوحة', 'Open')],
            ['closed', L('مغلقة', 'Closed')],
            ['all', L('الكل', 'All')],
          ],
          'open',
        )}
      </div>
      ${lnTable(loans, true, left)}
      <p class="hint">
        ${L(
          'تُصرف السلفة من الصندوق أو البنك إلى حساب سلف الموظف، ثم يُخصم كل قسط تلقائياً في المسير الشهري حتى السداد.',
          'An advance is paid from cash or bank to the employee advance account, then each instalment is deducted automatically in monthly payroll until repaid.',
        )}
        ${
          CC() === 'SA' &&
          L(
            ' المادة 92: القسط الذي يتجاوز 10% من الأجر يحتاج موافقة العامل.',
            " Article 92: an instalment above 10% of the wage needs the worker's consent.",
          )
        }
      </p>
    `,
    acts: newButton('hlnnew', L('سلفة جديدة', 'New advance')),
  };
}

function payItemsView(): ViewResult {
  // Any tab value other than "loans" shows the items, so the screen also opens there before a tab
  // has been chosen.
  const { body, acts = html`` } = UI.tab['pi'] === 'loans' ? advancesTab() : itemsTab();
  const choice = tabs(
    'pi',
    [
      ['items', L('الاستحقاقات والاستقطاعات', 'Earnings & deductions')],
      ['loans', L('السلف بأقساط', 'Instalment advances')],
    ],
    'items',
  );
  return { body: html`${choice}${body}`, acts };
}

const employeeField = (id: string, chosen = ''): Html =>
  fld(L('الموظف', 'Employee'), sel(id, choices(activeEmps()), chosen, { ph: '—' }), 'span2', true);

/**
 * The month starts as the one on show in the list, so an item added from there lands in that month
 * unless the user changes it.
 */
function itemDialog(chosen?: string): void {
  const kinds = [
    ['earn', L('استحقاق (يضاف)', 'Earning (added)')],
    ['ded', L('استقطاع (يخصم)', 'Deduction (subtracted)')],
  ] as const;
  const types = Object.entries(PI_T).map(([key, label]) => [key, nm(label)] as const);
  openModal({
    title: L('بند راتب متغير', 'Variable pay item'),
    body: html`
      <div class="fgrid">
        ${employeeField('pi_emp', chosen)}
        ${fld(L('الشهر', 'Month'), inp('pi_period', monthShown(), { type: 'month' }), '', true)}
        ${fld(L('النوع', 'Kind'), sel('pi_kind', kinds), '', true)}
        ${fld(L('البند', 'Item'), sel('pi_type', types), '', true)}
        ${fld(L('المبلغ', 'Amount'), inp('pi_amount', '', { type: 'number' }), '', true)}
        ${fld(L('الوصف', 'Description'), inp('pi_note'), 'full')}
      </div>
    `,
    foot: xFoot('hpisave'),
  });
}

const saveItem = (): boolean =>
  finish(
    () => {
      // Read once, so the item and the list get the same month. UI.f is set after addPayItem
      // returns, so a refused item leaves the list on its month.
      const period = v('pi_period');
      addPayItem({
        emp: v('pi_emp'),
        period,
        kind: v('pi_kind') === 'ded' ? 'ded' : 'earn',
        type: v('pi_type'),
        amount: vn('pi_amount'),
        note: v('pi_note'),
      });
      // The list then shows the new item.
      UI.f['pim'] = period;
    },
    L('تمت الإضافة', 'Added'),
  );

/** In the employee file, the file stays open. */
function removeItem(button: HTMLElement): void {
  // The owner is looked up before the deletion, as the item can't be found afterwards. Outside a
  // dialog closest gives null, so no employee file is opened.
  const owner = button.closest('.dlg') && S.payItems.find((item) => item.id === idOf(button))?.emp;
  // The file is drawn again on its advances tab, and only when finish reports success.
  if (finish(() => deletePayItem(idOf(button))) && owner) hrProfile(owner, 'ln');
}

function loanDialog(chosen?: string): void {
  // Proposes the month after the current one for the first instalment: in 2026-03 the field starts
  // at 2026-04.
  const start = inp('ln_start', ymAdd(ymNow(), 1), { type: 'month' });
  openModal({
    title: L('سلفة بأقساط', 'Instalment advance'),
    body: html`
      <div class="fgrid">
        ${employeeField('ln_emp', chosen)}
        ${fld(L('المبلغ', 'Amount'), inp('ln_amount', '', { type: 'number' }), '', true)}
        ${fld(L('عدد الأقساط', 'Instalments'), inp('ln_months', 6, { type: 'number', max: CENTURY }), '', true)}
        ${fld(L('أول قسط في مسير', 'First instalment in payroll of'), start, '', true)}
        ${fld(L('ملاحظات', 'Notes'), inp('ln_note'), 'full')}
      </div>
    `,
    foot: xFoot('hlnsave'),
  });
}

const saveLoan = (): boolean =>
  finish(
    () => {
      // newLoan takes the employee record and not an id, so an empty or unknown choice has to be
      // refused here.
      const person = employee(v('ln_emp')) ?? fail('اختر الموظف', 'Choose the employee');
      // Instalments are rounded to a whole number before newLoan checks the range: 5.6 becomes 6,
      // while 0.4 becomes 0 and is refused.
      newLoan(person, vn('ln_amount'), Math.round(vn('ln_months')), v('ln_start'), v('ln_note'));
    },
    L('تم تسجيل السلفة. اصرفها من زر صرف', 'Advance recorded. Pay it out with the Pay out button'),
  );

/**
 * Opens the dialog without checking whether the advance can still be paid. That check comes in
 * payOut, when the user confirms.
 */
export function payoutDialog(id: string): void {
  const loan = advance(id);
  if (!loan) return;
  // The first bank account is proposed as the source. Without one, no account is passed as the
  // chosen option.
  const bank = cashAccounts().find((account) => account.role === 'bank');
  openModal({
    title: html`${L('صرف السلفة', 'Pay out advance')} <span class="num">${loan.no}</span>`,
    body: html`
      <dl class="facts">
        ${fact(L('الموظف', 'Employee'), empNm(loan.emp))}
        ${fact(L('المبلغ', 'Amount'), html`${M(loan.amount)} ${cur()}`)}
      </dl>
      <div class="fgrid">
        ${fld(L('الصرف من', 'Paid from'), sel('ln_method', OPT.cash(), bank?.code), '', true)}
        ${fld(L('التاريخ', 'Date'), inp('ln_date', todayISO(), { type: 'date' }), '', true)}
      </div>
      <p class="hint">
        ${L('القيد: من حساب سلف الموظف إلى الصندوق أو البنك.', 'Entry: Dr employee advance account, Cr cash or bank.')}
      </p>
    `,
    foot: html`
      <button class="btn primary" data-a="hlndisbgo" data-id="${id}">${L('صرف وترحيل', 'Pay & post')}</button>
      ${closeButton()}
    `,
  });
}

/**
 * payoutOf runs before gate, so an advance that is cancelled, paid or already waiting for approval
 * is refused at once. The payment carries the advance's id in loan, which is how payoutRequest
 * recognises a waiting request. payOutLoan builds the payment again when it runs, and so repeats
 * the checks.
 */
function payOut(id: string, method: string, date: string): void {
  const payment = payoutOf(id, method, date);
  gate('vouchers', payment, payment.memo ?? '', () => payOutLoan(id, method, date));
}

export function install(): void {
  VIEWS.add({ payitems: payItemsView });
  ACT.add('hr.create', {
    // The button in the employee file sets data-emp; where it is absent, the dialog opens with no
    // employee chosen.
    hpinew: ({ dataset }) => itemDialog(dataset['emp']),
    hpisave: saveItem,
    hlnnew: ({ dataset }) => loanDialog(dataset['emp']),
    hlnsave: saveLoan,
  });
  ACT.add('hr.cancel', {
    hpidel: removeItem,
    // cancelLoan refuses an advance that is paid out or has a payment waiting for approval.
    hlncancel: (button) => finish(() => cancelLoan(idOf(button))),
  });
  ACT.add('hr.post', {
    // Paying out takes two actions: this one opens the dialog, and hlndisbgo reads the account and
    // date from its fields when the user confirms.
    hlndisb: (button) => payoutDialog(idOf(button)),
    hlndisbgo: (button) => finish(() => payOut(idOf(button), v('ln_method'), v('ln_date')), L('تم صرف السلفة', 'Advance paid')),
  });
}
