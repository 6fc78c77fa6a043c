/*
 * Sells or renews a subscription through a dialog. sellDialog fills the form with proposals; a
 * change of plan or start updates the price and the end, and each change that matters ends in
 * drawTotal, which reads the fields again. Saving collects the fields for sellSubscription and
 * then opens the member's file. No state is kept outside the dialog: the member's id travels in
 * the change handlers' keys and on the save button, which also carries the renewed subscription.
 */
import { totalRow } from '../../documents/lines/line-kinds.ts';
import { html } from '../../kernel/html.ts';
import { setHtml } from '../../kernel/morph.ts';
import { S } from '../../kernel/state.ts';
import { L, nm } from '../../kernel/texts.ts';
import { fmt } from '../../ledger/money.ts';
import { lineCalc } from '../../ledger/posting/lines.ts';
import { cur, M } from '../../shell/cells.ts';
import { closeButton, openModal } from '../../shell/dialog.ts';
import { fld, follow, inp, put, sel, v, vn } from '../../shell/fields.ts';
import { finish } from '../../shell/guard.ts';
import { toast } from '../../shell/messages.ts';
import { OPT } from '../../shell/options.ts';
import { ACT, type Field, idOf, ON } from '../../shell/registries.ts';
import { cMem, cPlan, cSub } from './club.ts';
import { memberFile } from './club-member-view.ts';
import { cBaseEnd } from './club-periods.rules.ts';
import { hasOnAccount, proposedStart, type SubscriptionInput, sellSubscription } from './club-subscriptions.ts';

/** The dialog that sells a subscription. */

const enteredPlan = (): ReturnType<typeof cPlan> => cPlan(v('cs_plan'));

/** Draws the total, and proposes no payment when the member has paid already, such as by bank transfer. */
function drawTotal(memberId: string): void {
  // The dialog has no field for the tax, so it comes from the chosen plan, while the price and
  // discount come from the fields and may differ from the plan's. An empty tax code also falls
  // back, which ?? would not do.
  const tax = enteredPlan()?.tax || 'S';
  const { net, vat, total } = lineCalc({ qty: 1, price: vn('cs_price'), disc: vn('cs_disc'), tax });
  const summary = html`
    ${totalRow(L('الصافي', 'Net'), M(net))}
    ${totalRow(L('ضريبة القيمة المضافة', 'VAT'), M(vat))}
    ${totalRow(L('الإجمالي', 'Total'), M(total), true)}
  `;
  const place = document.getElementById('cs_sum');
  if (place) setHtml(place, summary);
  // The empty value is the option to pay later, on account. Decided again at each drawing, because
  // a new price or discount changes the net amount that is compared with what the member has on
  // account.
  follow('cs_method', hasOnAccount(memberId, net) ? '' : OPT.cash()[0]?.[0]);
}

/** Follows a change of plan or start: the plan brings its price, and both give the end. */
function planOrStartChosen(field: Field, memberId: string): void {
  const plan = enteredPlan();
  // Only a change of plan brings a price; a new start date must not replace one that was agreed
  // for this sale.
  if (plan && field.id === 'cs_plan') follow('cs_price', plan.price);
  const start = v('cs_start');
  // For example, one month from 2025-03-10 ends on 2025-04-09. The field is read-only and only
  // informs: the end isn't part of what is handed to sellSubscription.
  if (plan && start) put('cs_end', cBaseEnd(plan, start));
  drawTotal(memberId);
}

/** Opens the dialog for a member; with the subscription that is renewed, if any. */
export function sellDialog(memberId: string, renewedId = ''): void {
  // Plans that are no longer offered can't be sold, not even as a renewal: the dialog then
  // proposes the first plan on offer instead of the old one.
  const plans = S.clubPlans.filter(({ active }) => active);
  const [first] = plans;
  if (!first) {
    toast(L('أضف باقة عضوية أولاً', 'Add a membership plan first'), true);
    return;
  }
  const renewed = cSub(renewedId);
  const plan = plans.find(({ id }) => id === renewed?.plan) ?? first;
  const start = proposedStart(renewed);
  // The part before the colon names the handler in ON, and the part after it reaches the handler
  // as its second argument.
  const on = `cstot:${memberId}`;
  const options = plans.map((each) => [each.id, `${nm(each)} · ${fmt(each.price, 0)} ${cur()}`] as const);
  openModal({
    cls: 'mid',
    title: (renewed ? L('تجديد اشتراك · ', 'Renew · ') : L('اشتراك جديد · ', 'New subscription · ')) + nm(cMem(memberId)),
    body: html`
      <div class="fgrid">
        ${fld(L('الباقة', 'Plan'), sel('cs_plan', options, plan.id, { on: `csplan:${memberId}` }), 'span2', true)}
        ${fld(L('تاريخ البداية', 'Start date'), inp('cs_start', start, { type: 'date', on: `csplan:${memberId}` }), '', true)}
        ${fld(L('ينتهي', 'Ends'), inp('cs_end', cBaseEnd(plan, start), { type: 'date', ro: true }))}
        ${fld(L('السعر قبل الضريبة', 'Price excl. VAT'), inp('cs_price', plan.price, { type: 'number', on, follows: true }))}
        ${fld(L('خصم %', 'Discount %'), inp('cs_disc', 0, { type: 'number', on }))}
        ${fld(
          L('الدفع الآن', 'Pay now'),
          sel('cs_method', [...OPT.cash(), ['', L('لاحقاً (آجل)', 'Later (on account)')]], '', { follows: true }),
        )}
        ${fld(L('المبلغ المدفوع', 'Amount paid'), inp('cs_paid', '', { type: 'number', ph: L('الإجمالي', 'Full total') }))}
      </div>
      <div class="lfoot"><dl class="ltot" id="cs_sum"></dl></div>
    `,
    foot: html`
      <button class="btn primary" data-a="csubsave" data-id="${memberId}" data-k="${renewedId}">
        ${L('إصدار الاشتراك والفاتورة', 'Issue subscription & invoice')}
      </button>
      ${closeButton()}
    `,
  });
  // Has to follow openModal, because it reads the dialog's fields and fills its empty summary.
  drawTotal(memberId);
}

/**
 * An empty amount paid becomes undefined, which the field's placeholder presents as the full
 * total. A typed 0 stays 0, since the text "0" isn't empty.
 */
const entered = (renewOf: string): SubscriptionInput => ({
  plan: v('cs_plan'),
  start: v('cs_start'),
  price: vn('cs_price'),
  disc: vn('cs_disc'),
  method: v('cs_method'),
  paid: v('cs_paid') ? vn('cs_paid') : undefined,
  renewOf,
});

function sell(button: HTMLElement): void {
  const member = idOf(button);
  const input = entered(button.dataset['k'] ?? '');
  // The member's file opens only when finish reports success.
  if (finish(() => sellSubscription(member, input), L('صدر الاشتراك', 'Subscription issued'))) memberFile(member);
}

export function install(): void {
  ACT.add('sales.create', {
    csubnew: (button) => sellDialog(idOf(button), button.dataset['k']),
    csubsave: sell,
  });
  // Both handlers need the member to see what is on account. A changed price or discount only
  // redraws the total; a changed plan or start goes through planOrStartChosen first.
  ON.add({ csplan: planOrStartChosen, cstot: (_, memberId) => drawTotal(memberId) });
}
