/*
 * Draws the tab with the employee's own record as a stack of cards for leave, job, salary,
 * documents and account. essMe passes one PortalView to a function per card, and these pick their
 * fields and return markup without changing any state. Most rows go through fact, which gives
 * nothing for an empty value, so missing data shortens a list instead of leaving a blank line. The
 * account buttons carry just an action name, so drawing them needs no handler here.
 */
import { pwaCanOffer } from '../../cloud/installable.ts';
import { type Html, html } from '../../kernel/html.ts';
import { dayNoun, L, nm } from '../../kernel/texts.ts';
import { localTerms } from '../../ledger/countries.ts';
import { D, M, pill } from '../../shell/cells.ts';
import { ico } from '../../shell/icons.ts';
import { nationality } from '../../shell/master-data/nationalities.ts';
import { isDark } from '../../shell/preferences.ts';
import { documentName, jobTitle } from '../module-kit.ts';
import { EXPIRES_SOON, essCard, fact, tabHead } from './portal-parts.ts';
import type { PortalView } from './portal-view.rules.ts';

/** What the company holds of the employee, and the employee's account. */

const figure = (name: string, days: number, decimals = 0): Html => html`
  <div>
    <span>${name}</span>
    <b>${M(days, decimals)}</b>
    <small>${dayNoun(days)}</small>
  </div>
`;

/**
 * The first figure is what is available less what is pending: 12.5 days with 3 pending gives 9.5.
 * The home tab shows the same difference, so a change to the sum belongs in both places.
 */
const leave = ({ balance, sickUsed }: PortalView): Html => html`
  <section class="four">
    ${figure(L('المتاح الآن', 'Available now'), balance.available - balance.pending, 2)}
    ${figure(L('الاستحقاق السنوي', 'Yearly entitlement'), balance.yearly)}
    ${figure(L('المأخوذ', 'Taken'), balance.taken, 1)}
    ${figure(L('أيام مرضية (12 شهراً)', 'Sick days (12 m)'), sickUsed)}
  </section>
`;

/**
 * Any contract type other than 'limited' reads as unlimited, and the end date is drawn for the
 * limited one alone.
 */
const job = ({ emp }: PortalView): Html => html`
  <dl class="kv">
    ${fact(L('الرقم الوظيفي', 'Employee no.'), html`<span class="num">${emp.code}</span>`)}
    ${fact(L('المسمى', 'Title'), jobTitle(emp))}
    ${fact(L('القسم', 'Department'), nm(emp.dept))}
    ${fact(L('المدير', 'Manager'), nm(emp.mgr))}
    ${fact(L('تاريخ التعيين', 'Hire date'), D(emp.hire))}
    ${fact(L('الخدمة', 'Service'), L(`${emp.service.toFixed(2)} سنة`, `${emp.service.toFixed(2)} years`))}
    ${fact(
      L('العقد', 'Contract'),
      emp.contractType === 'limited'
        ? html`${L('محدد المدة حتى', 'Fixed term to')} ${D(emp.contractEnd)}`
        : L('غير محدد المدة', 'Unlimited'),
    )}
  </dl>
`;

/**
 * The double negation turns an allowance of 0 into false, for which fact draws no row. Basic and
 * total skip that test.
 */
const salary = ({ emp }: PortalView): Html => html`
  <dl class="kv pays">
    ${fact(L('الأساسي', 'Basic'), M(emp.basic))}
    ${fact(L('السكن', 'Housing'), !!emp.housing && M(emp.housing))}
    ${fact(L('النقل', 'Transport'), !!emp.transport && M(emp.transport))}
    ${fact(L('أخرى', 'Other'), !!emp.other && M(emp.other))}
    ${fact(L('الإجمالي', 'Total'), M(emp.gross), 'tot')}
    ${fact(L('حساب الراتب', 'Salary account'), emp.iban && html`<span class="num">${emp.iban}</span>`)}
  </dl>
`;

/**
 * The negative case has to come first, because -5 is also below EXPIRES_SOON. From 0 to 60 days
 * the count is shown, and from 61 on the result is false, which leaves the date without a pill.
 */
const expiry = (left: number): Html | false => {
  if (left < 0) return pill('overdue', L('منتهي', 'Expired'));
  return left <= EXPIRES_SOON && pill('partial', L(`${left} ي`, `${left} d`));
};

const documents = ({ emp, expiries }: PortalView): Html => html`
  <dl class="kv">
    ${fact(L('الجنسية', 'Nationality'), nationality(emp.nat))}
    ${fact(L('رقم الهوية / الإقامة', localTerms('ID / Iqama no.')), emp.idNo && html`<span class="num">${emp.idNo}</span>`)}
    ${expiries.map(({ k, exp, left }) => fact(documentName(k), html`${L('حتى', 'until')} ${D(exp)} ${expiry(left)}`))}
  </dl>
`;

const accountButton = (action: string, icon: string, caption: string): Html =>
  html`<button data-a="${action}">${ico(icon, 20)}<span>${caption}</span></button>`;

/**
 * The theme icon stands for the look that the button leads to: a sun while the page is dark.
 */
const account = (): Html => html`
  <div class="ask">
    ${accountButton('esspw', 'lock', L('تغيير كلمة المرور', 'Change password'))}
    ${accountButton('theme', isDark() ? 'sun' : 'moon', L('المظهر', 'Theme'))}
    ${pwaCanOffer() && accountButton('pwainstall', 'dl', L('تثبيت التطبيق', 'Install app'))}
  </div>
`;

export const essMe = (view: PortalView): Html => html`
  <div class="view">
    ${tabHead(L('ملفي', 'My file'))}
    ${essCard(L('رصيد الإجازات', 'Leave balance'), leave(view))}
    ${essCard(L('الوظيفة', 'Job'), job(view))}
    ${essCard(L('الراتب', 'Salary'), salary(view))}
    ${essCard(L('الهوية والوثائق', 'ID & documents'), documents(view))}
    ${essCard(L('الحساب والأمان', 'Account & security'), account())}
  </div>
`;
