import { atomic, keep } from '../../kernel/atomic.ts';
import { nowISO } from '../../kernel/clock.ts';
import { uid } from '../../kernel/random.ts';
import { CURU, GATE, S } from '../../kernel/state.ts';
import { fail, L, ltr, nm, periodText } from '../../kernel/texts.ts';
import { audit } from '../../ledger/audit.ts';
import { contactBal } from '../../ledger/balances/balances.ts';
import { addDays, daysBetween, NO_END, todayISO } from '../../ledger/dates.ts';
import { issueSale, saveSale } from '../../ledger/documents/sales.ts';
import { postVoucher, type VoucherInput } from '../../ledger/documents/vouchers.ts';
import { sale } from '../../ledger/lookups.ts';
import { halfUnit, r2 } from '../../ledger/money.ts';
import { nextNo } from '../../ledger/numbers.ts';
import { docTotals } from '../../ledger/posting/lines.ts';
import { checkDate } from '../../ledger/posting/posting.ts';
import type { Sale } from '../../ledger/records.ts';
import { gate } from '../../tenancy/approvals/approvals.ts';
import { cDefAcc, cMem, cPlan, cRevAcc, cSub, cSubsOf, type Member, type Subscription, usedUpOn } from './club.ts';
import { cBaseEnd, cEnd, cFrozenDays, overlapping } from './club-periods.rules.ts';
import type { ClubPlan } from './club-plans.rules.ts';
import type { ClubSubscription } from './club-records.rules.ts';

/** Sells, freezes and cancels subscriptions. */

type Plan = Readonly<ClubPlan>;

export interface SubscriptionInput {
  plan: string;
  start: string;
  price: number;
  /** Discount percent. */
  disc: number;
  /** The cash or bank account that is paid into now; empty: nothing is paid yet. */
  method: string;
  /** What is paid now; missing: the whole total. */
  paid?: number | undefined;
  /** The subscription that this one renews. */
  renewOf?: string;
}

const nextTurn = (member: string): number => Math.max(0, ...cSubsOf(member).map(({ nth }) => nth)) + 1;

/** The day passes of one day are earned when they are invoiced. */
const isDeferred = ({ months, days }: Plan): boolean =>
  !!S.settings.club && S.settings.club.deferred !== false && !!cDefAcc() && (months > 0 || days > 1);

function newSubscription(member: Member, plan: Plan, { start, price, disc, renewOf = '' }: SubscriptionInput): ClubSubscription {
  return {
    id: `CS${uid()}`,
    no: nextNo('ms'),
    member: member.id,
    plan: plan.id,
    start,
    baseEnd: cBaseEnd(plan, start),
    price,
    disc,
    tax: plan.tax || 'S',
    status: 'active',
    freezes: [],
    def: isDeferred(plan),
    renewOf,
    sale: '',
    nth: nextTurn(member.id),
    at: nowISO(),
    by: CURU?.username ?? '',
  };
}

/** The Arabic names of the preset plans begin with the word for a membership already. */
const titleInArabic = ({ ar }: Plan): string => (ar.startsWith('اشتراك') ? ar : `اشتراك ${ar}`);

function draftInvoice(subscription: Subscription, member: Member, plan: Plan): Sale {
  const { no, start, baseEnd, price, disc, tax, def } = subscription;
  const today = todayISO();
  const period = periodText(start, baseEnd);
  return saveSale({
    kind: 'inv',
    ct: member.ct,
    date: today,
    due: today,
    ref: no,
    notes: `${L(titleInArabic(plan), `Membership ${nm(plan)}`)} · ${period}`,
    lines: [
      {
        desc: `${titleInArabic(plan)} (${ltr(start)} ← ${ltr(baseEnd)})`,
        descEn: `Membership ${plan.en || plan.ar} (${start} - ${baseEnd})`,
        qty: 1,
        price,
        disc,
        tax,
        acc: (def && cDefAcc()) || cRevAcc(),
      },
    ],
  });
}

/**
 * Posts what the member pays at once, or files it for approval. While the invoice itself waits for approval, the amount is
 * on the member's account.
 */
function receive({ id, ct, ref = '', lines }: Readonly<Sale>, { method, paid }: SubscriptionInput): void {
  const { total } = docTotals({ lines });
  const amount = Math.min(r2(paid ?? total), total);
  if (!method || !(amount > 0)) return;
  const isIssued = sale(id)?.status === 'issued';
  const receipt: VoucherInput = {
    kind: 'rcpt',
    ct,
    date: todayISO(),
    amount,
    method,
    memo: ref,
    alloc: isIssued ? [{ doc: id, amt: amount }] : [],
  };
  const { msg, button } = GATE;
  const result = gate('vouchers', receipt, `${L('اشتراك ', 'Membership ')}${ref}`, () => postVoucher(receipt));
  if (isIssued) return;
  const payment =
    'pendingRequest' in result
      ? L('والدفعة تنتظر الاعتماد أيضاً', 'The payment awaits approval, too')
      : L('وسُجّلت الدفعة في حساب العضو', "The payment is on the member's account");
  Object.assign(GATE, { msg: `${msg}${L('، ', '. ')}${payment}`, button });
}

/** Sells a subscription: its record, invoice and receipt, or nothing at all. */
export const sellSubscription = (memberId: string, input: SubscriptionInput): Subscription =>
  atomic(() => {
    const member = cMem(memberId) ?? fail('العضو غير موجود', 'Member not found');
    const plan = cPlan(input.plan);
    if (!plan?.active) fail('اختر الباقة', 'Choose the plan');
    const { start, price, disc, method, paid } = input;
    checkDate(start);
    if (!(price > 0)) fail('السعر يجب أن يكون أكبر من صفر', 'Price must be greater than zero');
    if (!(disc >= 0 && disc <= 100)) fail('الخصم بين 0 و100', 'Discount must be between 0 and 100');
    if (paid && !method)
      fail(
        'اختر الحساب الذي دُفع إليه المبلغ، أو احذف المبلغ',
        'Choose the account to which the amount was paid, or clear the amount',
      );
    const others = cSubsOf(memberId).filter((subscription) => (usedUpOn(subscription) ?? NO_END) > start);
    const other = overlapping(others, start, cBaseEnd(plan, start));
    if (other)
      fail(
        `تتداخل الفترة مع الاشتراك ${ltr(other.no)} (حتى ${ltr(cEnd(other))})`,
        `The period overlaps subscription ${other.no} (to ${cEnd(other)})`,
      );

    const subscription = newSubscription(member, plan, input);
    const invoice = draftInvoice(subscription, member, plan);
    subscription.sale = invoice.id;
    keep(S.clubSubs).push(subscription);
    audit('create', 'membership', `${subscription.no} ${member.code}`);
    const description = L('اشتراك ', 'Membership ') + nm(member);
    gate('sales', invoice, description, () => issueSale(invoice.id));
    receive(invoice, input);
    return subscription;
  });

/** Whether the account of a member covers an amount. */
export const hasOnAccount = (memberId: string, amount: number): boolean =>
  -contactBal(cMem(memberId)?.ct ?? '') > amount - halfUnit();

/** The first day to propose for a new subscription: the day after the one that it renews, unless that is over or used up. */
export function proposedStart(renewed: Subscription | undefined): string {
  const today = todayISO();
  return renewed && cEnd(renewed) >= today && !usedUpOn(renewed) ? addDays(cEnd(renewed), 1) : today;
}

const standing = (id: string): Subscription => {
  const subscription = cSub(id) ?? fail('الاشتراك غير موجود', 'Subscription not found');
  if (subscription.status === 'cancelled') fail('الاشتراك ملغى بالفعل', 'The subscription is already cancelled');
  return subscription;
};

/** The subscription that begins on the day after another one's end. */
const followerOf = (renewed: Subscription): Subscription | undefined =>
  cSubsOf(renewed.member).find(({ status, start }) => status !== 'cancelled' && start === addDays(cEnd(renewed), 1));

/**
 * The subscription that waits for the end of one whose visits are used up since yesterday or longer. There is none unless
 * it was sold on another device during the last visit, or in an earlier release.
 */
export const waitingRenewal = (current: Subscription): Subscription | undefined =>
  (usedUpOn(current) ?? NO_END) < todayISO() ? followerOf(current) : undefined;

/** Lets the subscription that follows a used-up one begin earlier, and those that follow it as well. */
export function advanceRenewal(renewed: Subscription, start: string): void {
  const renewal = followerOf(renewed);
  if (!renewal || renewal.start <= start) return;
  const days = daysBetween(renewal.start, start);
  advanceRenewal(renewal, addDays(cEnd(renewal), days + 1));
  Object.assign(keep(renewal), { start, baseEnd: addDays(renewal.baseEnd, days), renewOf: renewed.id });
}

/** Moves the member's later subscriptions as far as needed to begin after this one. */
function moveRenewals(subscription: Subscription): void {
  const { member, start } = subscription;
  let end = cEnd(subscription);
  const later = cSubsOf(member).filter((other) => other.status !== 'cancelled' && other.start > start);
  for (const renewal of later.reverse()) {
    const days = daysBetween(renewal.start, end) + 1;
    if (days <= 0) return;
    Object.assign(keep(renewal), { start: addDays(renewal.start, days), baseEnd: addDays(renewal.baseEnd, days) });
    end = cEnd(renewal);
  }
}

/** Freezes a subscription from a day on. Its end moves by as many days, and its renewal along with it. */
export function freezeSubscription(id: string, from: string, entered: number): void {
  const subscription = standing(id);
  checkDate(from);
  if (usedUpOn(subscription)) fail('استُنفدت زيارات الباقة', 'The plan visits are used up');
  const days = Math.round(entered);
  if (!(days > 0)) fail('عدد الأيام أكبر من صفر', 'Days must be greater than zero');
  const allowed = cPlan(subscription.plan)?.freeze ?? 0;
  if (cFrozenDays(subscription) + days > allowed)
    fail(`تجاوز أيام التجميد المسموحة في الباقة (${allowed})`, `Exceeds the plan freeze allowance (${allowed})`);
  if (from < subscription.start || from > cEnd(subscription))
    fail('بداية التجميد خارج فترة الاشتراك', 'The freeze starts outside the subscription');

  keep(subscription.freezes).push({ from, to: addDays(from, days - 1), days, by: CURU?.username ?? '' });
  keep(subscription).nth = nextTurn(subscription.member);
  moveRenewals(subscription);
  audit('edit', 'membership freeze', `${subscription.no} ${days}d`);
}

/** Cancels a subscription. Its invoice stays; a refund takes a credit note. */
export function cancelSubscription(id: string): void {
  const subscription = standing(id);

  Object.assign(keep(subscription), { status: 'cancelled', cancelled: todayISO() });
  audit('cancel', 'membership', subscription.no);
}
