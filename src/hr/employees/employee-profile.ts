/*
 * Renders the tab that is registered as 'ov' in an employee's file. profileTab takes today's date
 * once and passes it to the panels that depend on it: length of service, the end-of-service award
 * and the days left on documents. The figures are worked out anew at each render from the employee
 * record, S.settlements and the rules functions, and nothing is written back.
 */
import { type Html, html, type Piece } from '../../kernel/html.ts';
import { S } from '../../kernel/state.ts';
import { L } from '../../kernel/texts.ts';
import { localTerms } from '../../ledger/countries.ts';
import { daysBetween, todayISO } from '../../ledger/dates.ts';
import { fmt } from '../../ledger/money.ts';
import type { Employee } from '../../ledger/records.ts';
import { D, fact, M } from '../../shell/cells.ts';
import { nationality } from '../../shell/master-data/nationalities.ts';
import { tbl } from '../../shell/tables/tables.ts';
import { served, wage } from '../basics.rules.ts';
import { FILE_TABS } from '../employee-file.ts';
import { eosb } from '../end-of-service/end-of-service.rules.ts';
import { documentName, expPill } from '../module-kit.ts';
import { expiries } from '../pay/pay.rules.ts';
import { accountsPanel } from './employee-accounts.ts';

/** The first tab of an employee's file. */

const figure = (text: string | undefined): Piece => (text ? html`<span class="num">${text}</span>` : '—');

/**
 * Absent text fields go through figure and come out as a dash, so an incomplete record still shows
 * all the rows.
 */
function facts(employee: Employee, today: string): Html {
  const { contractType, contractEnd, gosi } = employee;
  // Any value other than 'limited', a missing one included, reads as unlimited. The gosi row below
  // works alike: an explicit false alone means not registered.
  const contract =
    contractType === 'limited'
      ? html`${L('محدد المدة حتى', 'Fixed term to')} ${D(contractEnd)}`
      : L('غير محدد المدة', 'Unlimited');
  return html`
    <dl class="facts">
      ${fact(L('الهوية / الإقامة', localTerms('ID / Iqama')), figure(employee.idNo))}
      ${fact(L('الجنسية', 'Nationality'), nationality(employee.nat) || '—')}
      ${fact(L('الجوال', 'Mobile'), figure(employee.phone))}
      ${fact(L('البريد الإلكتروني', 'Email'), figure(employee.email))}
      ${fact(L('تاريخ المباشرة', 'Hire date'), D(employee.hire))}
      ${fact(L('الخدمة', 'Service'), html`${M(served(employee, today), 2)} ${L('سنة', 'yrs')}`)}
      ${fact(L('العقد', 'Contract'), contract)}
      ${fact(L('نهاية فترة التجربة', 'Probation ends'), D(employee.probationEnd))}
      ${fact(L('الآيبان', 'IBAN'), figure(employee.iban), 'span2')}
      ${fact(L('التأمينات', localTerms('GOSI')), gosi === false ? L('غير مسجل', 'Not registered') : L('مسجل', 'Registered'))}
    </dl>
  `;
}

/**
 * Components that are zero or absent get no row. The total comes from wage, not from adding up the
 * rows, so it agrees with the gross pay column of the employee list.
 */
function payPanel(employee: Employee): Html {
  const parts = [
    [L('الأساسي', 'Basic'), employee.basic],
    [L('السكن', 'Housing'), employee.housing],
    [L('النقل', 'Transport'), employee.transport],
    [L('أخرى', 'Other'), employee.other],
  ] as const;
  return html`
    <section class="panel">
      <header class="ph"><h2>${L('مكونات الراتب', 'Pay components')}</h2></header>
      <dl class="kv pays">
        ${parts.map(
          ([name, amount]) =>
            !!amount &&
            html`
              <div>
                <dt>${name}</dt>
                <dd>${M(amount)}</dd>
              </div>
            `,
        )}
        <div class="tot">
          <dt>${L('الإجمالي', 'Total')}</dt>
          <dd>${M(wage(employee))}</dd>
        </div>
      </dl>
    </section>
  `;
}

/** The award of the final settlement, else the one if the service ended today, or when it ended. */
function awardPanel(employee: Employee, today: string): Html {
  // ISO dates compare correctly as text. With today 2026-07-15, an end of 2026-06-30 gives
  // 2026-06-30, but an end of 2026-12-31 gives today, as that service is still running.
  const lastDay = employee.end && employee.end < today ? employee.end : today;
  // The link is the settlement's id in employee.settled. Once it is emptied, no settlement is
  // found and the award is calculated again.
  const settlement = S.settlements.find(({ id }) => id === employee.settled);
  // Both sources are brought to the same three names, and a settlement's eos becomes the amount.
  // Its stored figures are used as they are, so later changes of salary do not alter them. The
  // estimate assumes the reason 'end'; a resignation can earn less. Within this function, wage is
  // that number and hides the imported function.
  const { amount, wage, years } = settlement ? { ...settlement, amount: settlement.eos } : eosb(S, employee, lastDay, 'end');
  const title = settlement
    ? html`${L('مكافأة نهاية الخدمة، سُوّيت بالمخالصة', 'End of service, settled with')} <span class="num">${settlement.no}</span>`
    : L('مكافأة نهاية الخدمة حتى تاريخه', 'End of service accrued to date');
  return html`
    <section class="panel">
      <header class="ph"><h2>${title}</h2></header>
      <dl class="kv pays">
        <div class="net">
          <dt>
            <small>
              ${L('أساس الأجر', 'Wage basis')} <span class="num">${fmt(wage)}</span> · <span class="num">${fmt(years, 2)}</span> ${L('سنة', 'yrs')}
            </small>
          </dt>
          <dd>${M(amount)}</dd>
        </div>
      </dl>
    </section>
  `;
}

function expiryPanel(employee: Employee, today: string): Html | false {
  // Without documents the result is false instead of an empty table, so the panel disappears with
  // its heading.
  const documents = expiries(employee);
  return (
    documents.length > 0 &&
    html`
      <section class="panel">
        <header class="ph"><h2>${L('الصلاحيات وتواريخ الانتهاء', 'Validity & expiry dates')}</h2></header>
        ${tbl(
          [
            { h: L('المستند', 'Document'), f: ({ k }) => documentName(k) },
            { h: L('الرقم', 'Number'), f: ({ no }) => figure(no) },
            { h: L('الانتهاء', 'Expiry'), f: ({ exp }) => D(exp) },
            { h: L('الحالة', 'Status'), f: ({ exp }) => expPill(daysBetween(today, exp)) },
          ],
          documents,
        )}
      </section>
    `
  );
}

function profileTab(employee: Employee): Html {
  // Taken once, so that all panels count from the same day even if midnight passes during the
  // render.
  const today = todayISO();
  return html`
    ${facts(employee, today)}
    <div class="cols">
      ${payPanel(employee)}
      ${awardPanel(employee, today)}
    </div>
    ${accountsPanel(employee)}
    ${expiryPanel(employee, today)}
  `;
}

export function install(): void {
  FILE_TABS.add({ ov: profileTab });
}
