/*
 * Lists the membership plans in a table and edits one in a dialog. A click on a row and the button
 * for a new plan open the same form, filled from the stored plan or from defaults. Between opening
 * and saving, the entered values live only in the form's fields, which are read back by their ids.
 * What was entered then goes to savePlan with the id from the save button, and savePlan does the
 * checking.
 */
import { newButton } from '../../documents/document-list.ts';
import { html } from '../../kernel/html.ts';
import { S } from '../../kernel/state.ts';
import { daysText, L, monthsText, nm } from '../../kernel/texts.ts';
import { CENTURY, CENTURY_DAYS } from '../../ledger/dates.ts';
import { M, pill, Q } from '../../shell/cells.ts';
import { openModal } from '../../shell/dialog.ts';
import { chk, fld, inp, sel, ticked, v, vn } from '../../shell/fields.ts';
import { finish } from '../../shell/guard.ts';
import { xFoot } from '../../shell/module-kit.ts';
import { OPT } from '../../shell/options.ts';
import { ACT, idOf, type ViewResult } from '../../shell/registries.ts';
import { tbl } from '../../shell/tables/tables.ts';
import { cPlan, cState } from './club.ts';
import type { ClubPlan } from './club-plans.rules.ts';
import { savePlan } from './club-plans.ts';

/** The list of membership plans, and their form. */

const duration = ({ months, days }: ClubPlan): string => (months > 0 ? monthsText(months) : daysText(days || 1));

/** The number of subscriptions that are active today, by plan. */
function activeNow(): Map<string, number> {
  // Keyed by plan id. A plan without active subscriptions gets no entry, so readers must take a
  // missing one as 0. Other states, such as frozen or upcoming, add nothing.
  const counts = new Map<string, number>();
  for (const subscription of S.clubSubs)
    if (cState(subscription) === 'active') counts.set(subscription.plan, (counts.get(subscription.plan) ?? 0) + 1);
  return counts;
}

/**
 * Plans that are no longer offered stay in the table, marked by their status, so that they can
 * still be opened and offered again.
 */
export function planList(): ViewResult {
  // Counted once for the whole table; counting in the cell would go through all subscriptions
  // again for each row.
  const subscribers = activeNow();
  return {
    body: tbl(
      [
        { h: L('الرمز', 'Code'), f: ({ code }) => html`<span class="num code">${code}</span>` },
        { h: L('الباقة', 'Plan'), f: (plan) => html`<b>${nm(plan)}</b>` },
        { h: L('المدة', 'Duration'), f: duration },
        { h: L('السعر', 'Price'), n: true, f: ({ price }) => M(price) },
        { h: L('أيام التجميد', 'Freeze days'), n: true, f: ({ freeze }) => Q(freeze) },
        { h: L('حد الزيارات', 'Visit limit'), n: true, f: ({ visits }) => (visits ? Q(visits) : L('مفتوح', 'Unlimited')) },
        { h: L('المشتركون الآن', 'Active now'), n: true, f: ({ id }) => Q(subscribers.get(id) ?? 0) },
        { h: L('الحالة', 'Status'), f: ({ active }) => pill(active ? 'active' : 'inactive') },
      ],
      S.clubPlans,
      { click: 'cplanedit', emptyT: L('لا توجد باقات', 'No plans') },
    ),
    acts: newButton('cplannew', L('باقة جديدة', 'New plan')),
  };
}

/**
 * Starting values of the form, not a plan that could be saved as it is: savePlan refuses the empty
 * code, the empty name and the price of 0.
 */
const NEW_PLAN: Omit<ClubPlan, 'id'> = {
  code: '',
  ar: '',
  en: '',
  months: 1,
  days: 0,
  price: 0,
  tax: 'S',
  freeze: 0,
  visits: 0,
  active: true,
};

/**
 * With no id, or one that cPlan doesn't find, the form shows the defaults under the title for a
 * new plan. The id goes into the footer for the save button.
 */
function cPlanForm(id = ''): void {
  const stored = cPlan(id);
  const plan = stored ?? NEW_PLAN;
  const figure = { type: 'number' } as const;
  const days = { ...figure, max: CENTURY_DAYS };
  openModal({
    cls: 'mid',
    title: stored ? L('تعديل باقة', 'Edit plan') : L('باقة عضوية جديدة', 'New membership plan'),
    body: html`
      <div class="fgrid">
        ${fld(L('الرمز', 'Code'), inp('cp_code', plan.code, { ltr: true }), '', true)}
        ${fld(L('اسم الباقة', 'Plan name'), inp('cp_ar', plan.ar), '', true)}
        ${fld(L('الاسم بالإنجليزية', 'Name (English)'), inp('cp_en', plan.en, { ltr: true }))}
        ${fld(L('المدة بالأشهر', 'Duration in months'), inp('cp_months', plan.months, { type: 'number', max: CENTURY }))}
        ${fld(L('أو بالأيام', 'Or in days'), inp('cp_days', plan.days, days))}
        ${fld(L('السعر قبل الضريبة', 'Price excl. VAT'), inp('cp_price', plan.price, figure), '', true)}
        ${fld(L('الضريبة', 'Tax'), sel('cp_tax', OPT.taxes(), plan.tax))}
        ${fld(L('أيام التجميد المسموحة', 'Freeze days allowed'), inp('cp_freeze', plan.freeze, days))}
        ${fld(L('حد الزيارات (0 = مفتوح)', 'Visit limit (0 = unlimited)'), inp('cp_visits', plan.visits, figure))}
        ${chk('cp_active', plan.active, L('متاحة للبيع', 'Available'))}
      </div>
    `,
    foot: xFoot('cplansave', id),
  });
}

/**
 * The ids must match those in cPlanForm. Months and days may both be filled in, but months win:
 * with 1 and 10 the plan lasts one month, because cBaseEnd looks at the days only when months is
 * 0.
 */
const enteredPlan = (): Omit<ClubPlan, 'id'> => ({
  code: v('cp_code'),
  ar: v('cp_ar'),
  en: v('cp_en'),
  months: vn('cp_months'),
  days: vn('cp_days'),
  price: vn('cp_price'),
  tax: v('cp_tax'),
  freeze: vn('cp_freeze'),
  visits: vn('cp_visits'),
  active: ticked('cp_active'),
});

/**
 * The id that cPlanForm gave to the footer comes back through idOf, and savePlan uses it to tell a
 * change from an addition. The fields are read inside the callback, when finish runs it.
 */
export function install(): void {
  ACT.add('sales.create', {
    cplannew: () => cPlanForm(),
    cplansave: (button) => finish(() => savePlan(enteredPlan(), idOf(button)), L('تم الحفظ', 'Saved')),
  });
  ACT.add('sales.view', { cplanedit: (row) => cPlanForm(idOf(row)) });
}
