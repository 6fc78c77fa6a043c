/*
 * Shows one member's file in a dialog and carries out freezing and cancelling from it.
 * memberFile() builds the dialog from the stored records each time, so a successful freeze shows
 * its result by opening the file again. Cancelling takes another way: it ends at the invoice, with
 * a message that says which step is left there, as the subscription and its invoice are separate
 * records. Buttons reach these functions through the actions in install(), and carry only an id.
 */
import { saleView } from '../../documents/sales/sale-view.ts';
import { type Html, html } from '../../kernel/html.ts';
import { S } from '../../kernel/state.ts';
import { daysText, L, ltr, nm } from '../../kernel/texts.ts';
import { contactBal } from '../../ledger/balances/balances.ts';
import { todayISO } from '../../ledger/dates.ts';
import { creditsOf } from '../../ledger/documents/offsets.ts';
import { saleBalance, saleState } from '../../ledger/documents/sales.ts';
import { paymentsOf } from '../../ledger/documents/settled.ts';
import { sale, voucher } from '../../ledger/lookups.ts';
import { halfUnit } from '../../ledger/money.ts';
import type { Sale } from '../../ledger/records.ts';
import { asTyped } from '../../output/forms/form-parts.ts';
import { D, fact, M, pill, stamp } from '../../shell/cells.ts';
import { closeButton, confirmed, openModal } from '../../shell/dialog.ts';
import { fld, inp, v, vn } from '../../shell/fields.ts';
import { finish } from '../../shell/guard.ts';
import { ACT, idOf } from '../../shell/registries.ts';
import { tbl } from '../../shell/tables/tables.ts';
import { cCurrent, cMem, cMemState, cPlan, cState, cSub, cSubsOf, type Member, type Subscription, usedUpOn } from './club.ts';
import { checkInButton, cPill, period, planName, renewCaption, sellButton } from './club-cells.ts';
import { cFrozenDays } from './club-periods.rules.ts';
import { cancelSubscription, freezeSubscription } from './club-subscriptions.ts';

/** The file of a member: subscriptions, visits and what can be done with the current subscription. */

function currentPlan(current: Subscription): Html {
  // Freezes lengthen the period, so the extension is mentioned only when there are frozen days.
  const frozen = cFrozenDays(current);
  return html`
    ${planName(current)}
    <br>
    <small>
      ${period(current)}
      ${frozen > 0 && html` · ${L('مُدد ', 'extended ')}${daysText(frozen, true)}${L(' بالتجميد', ' by freeze')}`}
    </small>
  `;
}

/**
 * The current subscription is looked up by the default argument; a member without one leaves the
 * plan fact without a value.
 */
const facts = (member: Member, current = cCurrent(member.id)): Html => html`
  <dl class="facts">
    ${fact(L('رقم العضوية', 'Member no.'), html`<span class="num">${member.code}</span>`)}
    ${fact(L('الجوال', 'Mobile'), html`<span class="num">${member.phone}</span>`)}
    ${fact(L('عضو منذ', 'Member since'), D(member.joined))}
    ${fact(L('الباقة الحالية', 'Current plan'), current && currentPlan(current))}
    ${fact(L('الرصيد المستحق', 'Balance due'), M(contactBal(member.ct)))}
  </dl>
`;

function invoiceLink({ sale: id }: Subscription): Html {
  const invoice = sale(id);
  // Not every subscription leads to an invoice, and such a row shows a blank cell instead of a
  // link.
  if (!invoice) return D('');
  // An invoice without a number yet shows its state as the text of the link, so that it can still
  // be opened.
  return html`<button class="link num" data-a="saleview" data-id="${id}">${invoice.no || pill(saleState(invoice))}</button>`;
}

const subscriptions = (member: Member): Html => html`
  <section class="panel">
    <header class="ph"><h2>${L('الاشتراكات', 'Subscriptions')}</h2></header>
    ${tbl(
      [
        { h: L('الرقم', 'No.'), f: ({ no }) => html`<span class="num code">${no}</span>` },
        { h: L('الباقة', 'Plan'), f: planName },
        { h: L('الفترة', 'Period'), f: period },
        { h: L('الفاتورة', 'Invoice'), f: invoiceLink },
        { h: L('الحالة', 'Status'), f: (subscription) => cPill(cState(subscription)) },
      ],
      cSubsOf(member.id),
      { emptyT: L('لا توجد اشتراكات', 'No subscriptions') },
    )}
  </section>
`;

function visits({ id }: Member): Html {
  // Takes the last eight records in the order of the log and shows them in reverse. filter() and
  // slice() make new arrays, so the reverse() below leaves S.clubVisits as it was.
  const latest = S.clubVisits.filter(({ member }) => member === id).slice(-8);
  return html`
    <section class="panel">
      <header class="ph"><h2>${L('آخر الزيارات', 'Latest visits')}</h2></header>
      ${
        latest.length
          ? html`<p class="toolbar">${latest.reverse().map(({ at }) => stamp(at))}</p>`
          : html`<p class="hint">${L('لا زيارات', 'No visits')}</p>`
      }
    </section>
  `;
}

function buttons(member: Member): Html {
  const current = cCurrent(member.id);
  const state = cMemState(member.id);
  const isActive = state === 'active';
  // Asks only whether the plan allows any freeze, not how many days are already used. Their total
  // is held to the plan's allowance by the 'membership terms' rule when the record changes.
  const mayFreeze = isActive && !!current && !usedUpOn(current) && (cPlan(current.plan)?.freeze ?? 0) > 0;
  // Check-in and freeze need an active member, but cancelling is hidden only for an expired one,
  // so a frozen subscription can be cancelled too. The sell button is there in each state, and
  // stands out as primary when the member isn't active.
  return html`
    ${isActive && checkInButton(member.id)}
    ${sellButton(member.id, current, current ? renewCaption() : L('اشتراك جديد', 'New subscription'), isActive ? '' : ' primary')}
    ${mayFreeze && html`<button class="btn" data-a="cfreeze" data-id="${current?.id}">${L('تجميد', 'Freeze')}</button>`}
    <button class="btn" data-a="cmemedit" data-id="${member.id}">${L('تعديل', 'Edit')}</button>
    <span class="sp"></span>
    ${
      current &&
      state !== 'expired' &&
      html`
        <button class="btn danger" data-a="csubcancel" data-id="${current.id}">
          ${L('إلغاء الاشتراك', 'Cancel subscription')}
        </button>
      `
    }
    ${closeButton(L('إغلاق', 'Close'))}
  `;
}

export function memberFile(id: string): void {
  const member = cMem(id);
  // Callers pass '' when a subscription isn't found, and then no dialog opens.
  if (!member) return;
  openModal({
    cls: 'wide',
    title: html`${nm(member)} ${cPill(cMemState(id))}`,
    body: html`
      ${facts(member)}
      ${member.notes && html`<div class="note">${asTyped(member.notes)}</div>`}
      ${subscriptions(member)}
      ${visits(member)}
    `,
    foot: buttons(member),
  });
}

function freezeDialog(id: string): void {
  const subscription = cSub(id);
  if (!subscription) return;
  const allowed = cPlan(subscription.plan)?.freeze ?? 0;
  // The form suggests the days that remain: with 14 allowed and 10 used it fills in 4. With all 14
  // used the difference is 0, and it fills in 1 as the smallest number of days.
  const used = cFrozenDays(subscription);
  openModal({
    title: html`${L('تجميد الاشتراك ', 'Freeze subscription ')}<span class="num">${subscription.no}</span>`,
    body: html`
      <p class="hint">
        ${L('الباقة تسمح بتجميد ', 'The plan allows a freeze of ')}${daysText(allowed, true)}${L('، المستخدم منها ', '; used: ')}${used}.
        <br>
        ${L('يُمدد تاريخ الانتهاء بعدد أيام التجميد.', 'The end date is extended by the frozen days.')}
      </p>
      <div class="fgrid">
        ${fld(L('من', 'From'), inp('cf_from', todayISO(), { type: 'date' }), '', true)}
        ${fld(L('عدد الأيام', 'Days'), inp('cf_days', Math.max(1, allowed - used), { type: 'number' }), '', true)}
      </div>
    `,
    foot: html`
      <button class="btn primary" data-a="cfreezego" data-id="${id}">${L('تجميد', 'Freeze')}</button>
      ${closeButton()}
    `,
  });
}

function freeze(id: string): void {
  // The file is opened again only after a freeze that succeeded. Its member is found through the
  // subscription, since the button carries only the subscription's id.
  if (finish(() => freezeSubscription(id, v('cf_from'), vn('cf_days')), L('تم التجميد', 'Frozen')))
    memberFile(cSub(id)?.member ?? '');
}

/** What remains to be done with the invoice of a cancelled subscription. */
function afterCancelling(invoice: Readonly<Sale> | undefined): string {
  // The cases go from no invoice, through one not yet issued, to an issued one, because each needs
  // a different next step from the clerk.
  if (!invoice) return L('أُلغي الاشتراك', 'Subscription cancelled');
  if (invoice.status !== 'issued') {
    // Money received before the invoice is issued isn't among its payments. It is looked for among
    // the customer's credits, where the voucher's memo equals the ref of this invoice.
    const onAccount = creditsOf(invoice.ct).filter(({ from }) => voucher(from)?.memo === invoice.ref);
    // Stays an empty string when no receipt matches, and then the sentence about a refund is left
    // out of the message below.
    const numbers = onAccount.map(({ no }) => no).join(L('، ', ', '));
    const toDelete = invoice.pending
      ? L(
          'أُلغي الاشتراك. فاتورته بانتظار الاعتماد: اسحب طلبها ثم احذف المسودة',
          'Subscription cancelled. Its invoice awaits approval: withdraw the request, then delete the draft',
        )
      : L(
          'أُلغي الاشتراك. فاتورته لم تصدر بعد: احذف مسودتها',
          'Subscription cancelled. Its invoice is not issued yet: delete the draft',
        );
    return (
      toDelete +
      (numbers && L(`، ولرد المبلغ للعضو ألغِ سند القبض ${ltr(numbers)}`, `. To refund the member, cancel receipt ${numbers}`))
    );
  }
  // From here on the invoice is issued, so it can't be deleted as a draft, and a refund goes
  // through a credit note.
  const receipts = paymentsOf(invoice.id).map(({ no }) => no);
  // An invoice without receipts, or with more than half a unit still open, can be credited at
  // once. A smaller remainder counts as paid, so that rounding doesn't choose the wrong advice.
  if (!receipts.length || saleBalance(invoice) > halfUnit())
    return L(
      'أُلغي الاشتراك. لرد مبلغ للعضو أصدر إشعاراً دائناً على فاتورته',
      'Subscription cancelled. To refund the member, issue a credit note on the invoice',
    );
  // A paid invoice can't be credited until its receipt is cancelled.
  return L(
    `أُلغي الاشتراك. لرد مبلغ للعضو ألغِ سند القبض ${ltr(receipts.join('، '))} ثم أصدر إشعاراً دائناً على فاتورته`,
    `Subscription cancelled. To refund the member, cancel receipt ${receipts.join(', ')}, then issue a credit note on the invoice`,
  );
}

/** Cancels a subscription and opens its invoice, on which a refund begins. */
function cancel(button: HTMLElement): void {
  // Nothing is changed until confirmed() accepts the press.
  if (!confirmed(button, L('تأكيد الإلغاء', 'Confirm cancel'))) return;
  const id = idOf(button);
  // Fetched before the cancellation, because both the message and the step after it need the
  // invoice.
  const invoice = sale(cSub(id)?.sale);
  // The message is an argument of finish(), so it is put together before cancelSubscription() runs
  // and describes the invoice as it stood then. The invoice opens only if the cancellation
  // succeeded and there is one.
  if (finish(() => cancelSubscription(id), afterCancelling(invoice)) && invoice) saleView(invoice.id);
}

export function install(): void {
  // Reading a file, freezing and cancelling are registered under separate names, 'sales.view',
  // 'sales.create' and 'sales.cancel'. A new action belongs under the one that fits its effect.
  ACT.add('sales.view', {
    cmemview: (row) => memberFile(idOf(row)),
    csubrow: (row) => memberFile(cSub(idOf(row))?.member ?? ''),
  });
  ACT.add('sales.create', {
    cfreeze: (button) => freezeDialog(idOf(button)),
    cfreezego: (button) => freeze(idOf(button)),
  });
  ACT.add('sales.cancel', { csubcancel: cancel });
}
