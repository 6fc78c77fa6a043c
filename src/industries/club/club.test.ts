import { beforeEach, describe, expect, test } from 'vitest';
import { setClock } from '../../kernel/clock.ts';
import { GATE, S, setCURU, type User } from '../../kernel/state.ts';
import { ltr } from '../../kernel/texts.ts';
import { bal, contactBal } from '../../ledger/balances/balances.ts';
import { booksOf } from '../../ledger/books.ts';
import { monthEnd, ymAdd } from '../../ledger/dates.ts';
import { leftOf } from '../../ledger/documents/offsets.ts';
import { deleteSale, issueSale, newCreditNoteFrom, saveSale } from '../../ledger/documents/sales.ts';
import { paymentsOf } from '../../ledger/documents/settled.ts';
import { cancelVoucher, postVoucher } from '../../ledger/documents/vouchers.ts';
import { contact, sale, voucher } from '../../ledger/lookups.ts';
import type { Sale } from '../../ledger/records.ts';
import { judge } from '../../ledger/rules/book-rules.ts';
import { checkBooks } from '../../ledger/rules/check-books.ts';
import { ledgerOf, openCompany, refusal, refusedAfter } from '../../ledger/testing/testing.ts';
import { approveRequest, rejectRequest } from '../../tenancy/approvals/approvals.ts';
import { defaultRoles } from '../../tenancy/roles.rules.ts';
import { applyAddon } from '../activities.rules.ts';
import { cCurrent, cDefAcc, cMemState, cRevAcc, cState, cSub, cSubsOf, type Subscription } from './club.ts';
import { install } from './club-invoices.ts';
import { type EnteredMember, nextMemberNo, saveMember } from './club-members.ts';
import { cBaseEnd, cEnd } from './club-periods.rules.ts';
import { savePlan } from './club-plans.ts';
import { cRecPreview, monthLeftOut, recogniseRevenue } from './club-recognition.ts';
import type { ClubRecognition } from './club-records.rules.ts';
import {
  cancelSubscription,
  freezeSubscription,
  hasOnAccount,
  proposedStart,
  type SubscriptionInput,
  sellSubscription,
} from './club-subscriptions.ts';
import { checkIn, VISITS_LONGEST } from './club-visits.ts';

install();

const at = (time: string): void => setClock(() => Date.parse(time));
const onDay = (date: string): void => at(`${date}T12:00:00`);

/** Three plans of 10.00 a day, and a day pass. */
const PLANS = [
  ['1M', 1, 0, 300, 10],
  ['3M', 3, 0, 920, 10],
  ['12M', 12, 0, 3650, 30],
  ['DAY', 0, 1, 50, 0],
] as const;

beforeEach(() => {
  const admin = { id: 'U1', username: 'admin', role: 'admin' } as User;
  const cfo = { id: 'U2', username: 'cfo', role: 'cfo' } as User;
  openCompany((d) => {
    Object.assign(d, { users: [admin, cfo], roles: defaultRoles(), approvalRules: [], requests: [] });
    d.clubPlans = PLANS.map(([code, months, days, price, freeze]) => ({
      id: code,
      code,
      ar: `باقة ${code}`,
      en: `Plan ${code}`,
      months,
      days,
      price,
      freeze,
      tax: 'S',
      visits: 0,
      active: true,
    }));
    applyAddon(d, 'club');
  });
  setCURU(admin);
  onDay('2025-06-01');
});

let mobiles = 0;
const entered = (fields: Partial<EnteredMember> = {}): EnteredMember => ({
  code: nextMemberNo(),
  ar: 'نورة',
  en: 'Noura',
  phone: `05${String(++mobiles).padStart(8, '0')}`,
  gender: 'f',
  birth: '',
  idNo: '',
  email: '',
  notes: '',
  ...fields,
});
const register = (): string => saveMember(entered()).id;

const terms = (plan: string, input: Partial<SubscriptionInput> = {}): SubscriptionInput => ({
  plan,
  start: '2025-06-01',
  price: S.clubPlans.find(({ id }) => id === plan)?.price ?? 0,
  disc: 0,
  method: '1101',
  ...input,
});
const sell = (plan: string, input: Partial<SubscriptionInput> = {}, member = register()): Subscription =>
  sellSubscription(member, terms(plan, input));

const deferred = (to?: string): number => bal(cDefAcc() ?? '', { to });

/** Credits an amount before VAT. */
function credit({ sale: id }: Subscription, amount: number): void {
  const note = newCreditNoteFrom(id);
  const lines = note.lines.map((line) => ({ ...line, price: amount, disc: 0 }));
  issueSale(saveSale({ ...note, lines }).id);
}

/** Recognises every month up to the last one, each at the beginning of the next, and tells what was deferred at its end. */
function monthByMonth(from: string, to: string, events: Record<string, () => void> = {}): [string, number, number][] {
  const months: [string, number, number][] = [];
  for (let ym = from; ym <= to; ym = ymAdd(ym, 1)) {
    events[ym]?.();
    onDay(`${ymAdd(ym, 1)}-05`);
    months.push([ym, recogniseRevenue(ym).amount, deferred(monthEnd(ym))]);
  }
  return months;
}

describe('a gym of fifty members', () => {
  /**
   * On 1 June 2025: 30 × one month at 300 (30 days), one more with 10 % off (270), 10 × three months at 920 (92 days to
   * 31 August), 6 × a year at 3,650 (365 days), 2 day passes at 50. On 10 July one month at 300 from 21 June on.
   *
   * - A: of three months, frozen for 8 days from 10 July: 100 days at 9.20 to 8 September.
   * - B: of three months, cancelled on 20 July after 50 days and not refunded: 420 stay deferred to 31 August.
   * - C: of a year, cancelled on 15 August after 76 days: 2,890 are refunded.
   *
   * | month | sold | refunded | 1 month | 3 months | A | B | C | 5 × a year | recognised | deferred |
   * | --- | --- | --- | --- | --- | --- | --- | --- | --- | --- | --- |
   * | June | 40,370 | | 9,270 | 8 × 300 | 300.00 | 300 | 300 | 1,500 | 14,070.00 | 26,300.00 |
   * | July | 300 | | 300 | 8 × 310 | 561.20 − 300 | 200 | 310 | 1,550 | 5,101.20 | 21,498.80 |
   * | August | | 2,890 | | 8 × 310 | 846.40 − 561.20 | | 150 | 1,550 | 4,465.20 | 14,143.60 |
   * | September | | | | | 73.60 | 420 | | 1,500 | 1,993.60 | 12,150.00 |
   * | October to May | | | | | | | | 50 a day | 12,150.00 | 0.00 |
   */
  const MONTHS = [
    ['2025-06', 14070, 26300],
    ['2025-07', 5101.2, 21498.8],
    ['2025-08', 4465.2, 14143.6],
    ['2025-09', 1993.6, 12150],
    ['2025-10', 1550, 10600],
    ['2025-11', 1500, 9100],
    ['2025-12', 1550, 7550],
    ['2026-01', 1550, 6000],
    ['2026-02', 1400, 4600],
    ['2026-03', 1550, 3050],
    ['2026-04', 1500, 1550],
    ['2026-05', 1550, 0],
  ];

  test('deferred revenue month by month', () => {
    const sold = (count: number, plan: string, disc = 0) => Array.from({ length: count }, () => sell(plan, { disc }));
    sold(30, '1M');
    sold(1, '1M', 10);
    const [a, b] = sold(10, '3M') as [Subscription, Subscription];
    const [c] = sold(6, '12M') as [Subscription];
    sold(2, 'DAY');

    const months = monthByMonth('2025-06', '2026-05', {
      '2025-07'() {
        onDay('2025-07-10');
        sell('1M', { start: '2025-06-21' });
        freezeSubscription(a.id, '2025-07-10', 8);
        onDay('2025-07-20');
        cancelSubscription(b.id);
      },
      '2025-08'() {
        onDay('2025-08-15');
        cancelSubscription(c.id);
        // 2,890 and VAT go back to the member: 4,197.50 are reversed, 874.00 received again.
        expect(refusal(() => credit(c, 2890))).toBe(
          'The invoice has no remaining balance. To refund what is paid, first cancel receipt RV-00042',
        );
        const [paid] = paymentsOf(c.sale ?? '');
        const cash = bal('1101');
        cancelVoucher(paid?.id ?? '');
        credit(c, 2890);
        const { ct = '', method = '' } = paid ?? {};
        postVoucher({ kind: 'rcpt', ct, method, date: '2025-08-15', amount: 874, alloc: [{ doc: c.sale, amt: 874 }] });
        expect([bal('1101') - cash, bal('1101', { to: '2025-08-14' })]).toEqual([-3323.5, cash]);
      },
    });

    expect(months).toEqual(MONTHS);
    expect(S.clubMembers).toHaveLength(50);
    // All that was sold, less what was refunded: 40,370 + 100 + 300 − 2,890.
    expect([bal(cRevAcc()), S.clubMembers.filter(({ ct }) => contactBal(ct) !== 0)]).toEqual([37880, []]);
    expect(refusal(() => recogniseRevenue('2026-05'))).toBe('Nothing to recognise for this month');
    expect(checkBooks(S)).toEqual([]);
  });
});

describe('recognised revenue', () => {
  /** 300.00 from 1 to 30 June, on account. */
  const june = (): Subscription => sell('1M', { method: '' });
  const recognise = (day: string, ym = day.slice(0, 7)): number => {
    onDay(day);
    return recogniseRevenue(ym).amount;
  };

  test('is posted through today, and taken back after a freeze', () => {
    const { id } = june();
    expect(recognise('2025-06-10')).toBe(100);
    freezeSubscription(id, '2025-06-10', 10);
    expect(recognise('2025-06-10')).toBe(-25);
    expect(ledgerOf(S.clubRecs[1]?.je)).toEqual([
      'Dr Membership revenue 25.00',
      'Cr Prepaid memberships (deferred revenue) 25.00',
    ]);
    expect([recognise('2025-08-01', '2025-07'), deferred()]).toEqual([225, 0]);
  });

  test('of a month that a run has covered stays as it is: later changes go into the next run', () => {
    sell('3M');
    expect([recognise('2025-07-30'), cRecPreview('2025-06')]).toEqual([600, []]);
    onDay('2025-07-31');
    // It began before, and is over by now.
    sell('1M', { start: '2025-06-21' });
    expect([cRecPreview('2025-06'), recognise('2025-08-05', '2025-07')]).toEqual([[], 310]);
    onDay('2025-08-06');
    sell('1M', { start: '2025-07-02' });
    expect([cRecPreview('2025-07'), recognise('2025-09-01', '2025-08'), deferred()]).toEqual([[], 610, 0]);
    // Pages of an earlier release still offer such a run.
    const after = { ...(S.clubRecs[2] as ClubRecognition), id: 'earlier', nth: 4, date: '2025-07-31' };
    expect(judge(booksOf(S), [{ list: 'clubRecs', after }]).map(({ rule }) => rule)).toContain('recognition order');
  });

  test.each<[string, run: string, lockDate: string, leftOut: string | undefined]>([
    ['no run', '', '', '2025-07'],
    ['an earlier run', '2025-06-30', '', '2025-07'],
    ['a run in mid-month', '2025-07-15', '', '2025-07'],
    ['a run on the 28th', '2025-07-28', '', undefined],
    ['no run, and is locked', '', '2025-07-31', undefined],
  ])('is asked for when the month before has %s', (_, run, lockDate, leftOut) => {
    sell('3M');
    if (run) recognise(run);
    S.settings.lockDate = lockDate;
    onDay('2025-08-31');
    expect([monthLeftOut('2025-08'), monthLeftOut('2025-06')]).toEqual([leftOut, undefined]);
  });

  test.each<[string, refunds: [date: string, net: number][], earned: number[]]>([
    ['not refunded', [], [150, 150, 300]],
    ['refunded for the days left', [['2025-06-15', 150]], [150, 150, 150]],
    ['refunded in part', [['2025-06-20', 100]], [150, 150, 200]],
    ['refunded in full', [['2025-06-20', 300]], [150, 0, 0]],
    ['refunded after the end', [['2025-07-20', 150]], [150, 150, 150]],
  ])('after a cancellation on 15 June: %s', (_, refunds, earned) => {
    const { id, sale: invoice } = june();
    onDay('2025-06-15');
    cancelSubscription(id);
    const through = ['2025-06-15', '2025-06-30', '2025-07-31'].map((day) => {
      for (const [date, net] of refunds)
        if (date <= day && !S.sales.some(({ orig, date: on }) => orig === invoice && on === date)) {
          onDay(date);
          credit({ sale: invoice } as Subscription, net);
        }
      onDay(day);
      if (cRecPreview(day.slice(0, 7)).length) recogniseRevenue(day.slice(0, 7));
      return bal(cRevAcc());
    });
    expect([through, deferred()]).toEqual([earned, 0]);
  });

  test('is not recognised before the date of the invoice', () => {
    onDay('2025-07-10');
    sell('1M', { start: '2025-06-21' });
    expect(cRecPreview('2025-06')).toEqual([]);
    expect([recognise('2025-07-10'), deferred('2025-06-30')]).toEqual([200, 0]);
  });

  test('begins when the invoice is issued', () => {
    S.approvalRules = [{ type: 'sale', enabled: true, min: 0, roles: ['cfo'] }];
    const { id, sale: invoice } = sell('1M');
    expect([cMemState(S.clubMembers[0]?.id ?? ''), sale(invoice)?.status]).toEqual(['active', 'draft']);
    onDay('2025-06-10');
    expect(cRecPreview('2025-06')).toEqual([]);
    setCURU(S.users[1] ?? null);
    approveRequest(S.requests[0]?.id ?? '');
    expect(cRecPreview('2025-06')).toEqual([{ sub: id, amt: 100 }]);
  });

  test('goes to revenue at once where the company does not defer it', () => {
    S.settings.club = { deferred: false };
    const { sale: invoice } = june();
    expect(ledgerOf(sale(invoice)?.je)).toEqual([
      expect.stringMatching(/^Dr Accounts receivable 345.00/),
      'Cr Membership revenue 300.00',
      'Cr VAT output 45.00',
    ]);
  });

  test('is not posted into a locked period', () => {
    june();
    onDay('2025-07-05');
    S.settings.lockDate = '2025-06-30';
    expect(refusal(() => recogniseRevenue('2025-06'))).toContain('The period is locked through 2025-06-30');
    expect(recognise('2025-07-05')).toBe(300);
  });
});

describe('subscriptions', () => {
  test.each([
    ['2025-01-31', 1, 0, '2025-02-27'],
    ['2025-01-28', 1, 0, '2025-02-27'],
    ['2025-01-01', 1, 0, '2025-01-31'],
    ['2024-02-29', 12, 0, '2025-02-27'],
    ['2025-03-01', 0, 1, '2025-03-01'],
    ['2025-03-01', 0, 7, '2025-03-07'],
    ['2025-03-01', 1, 7, '2025-03-31'],
  ])('from %s, %i months or %i days, last to %s', (start, months, days, end) => {
    expect(cBaseEnd({ months, days }, start)).toBe(end);
  });

  test('are invoiced to the member and paid at once, in part or later', () => {
    const pay = (input: Partial<SubscriptionInput>) => {
      const { member } = sell('1M', input);
      return contactBal(S.clubMembers.find(({ id }) => id === member)?.ct ?? '');
    };
    expect([pay({}), pay({ paid: 100 }), pay({ paid: 999 }), pay({ paid: 0 }), pay({ method: '' })]).toEqual([
      0, 245, 0, 345, 345,
    ]);
    const [subscription] = S.clubSubs;
    expect(subscription).toMatchObject({ no: 'MS-00001', baseEnd: '2025-06-30', def: true, by: 'admin' });
    expect(sale(subscription?.sale)).toMatchObject({
      no: 'INV-00001',
      date: '2025-06-01',
      due: '2025-06-01',
      ref: 'MS-00001',
      notes: 'Membership Plan 1M · 2025-06-01 → 2025-06-30',
      lines: [{ descEn: 'Membership Plan 1M (2025-06-01 - 2025-06-30)', acc: cDefAcc() }],
    });
    expect(voucher(S.vouchers[0]?.id)).toMatchObject({ memo: 'MS-00001', amount: 345 });
  });

  test('are paid already by who has their price on account', () => {
    const member = register();
    const { ct } = S.clubMembers.find(({ id }) => id === member) as { ct: string };
    postVoucher({ kind: 'rcpt', ct, date: '2025-06-01', amount: 345, method: '1102' });
    expect([345, 345.01].map((price) => hasOnAccount(member, price))).toEqual([true, false]);
  });

  test.each([
    ['on the account', ['sale'], "Sent for approval as APR-00001. The payment is on the member's account"],
    ['waiting', ['sale', 'rcpt'], 'Sent for approval as APR-00001. The payment awaits approval, too'],
  ] as const)('whose invoice goes to approval keep what was paid: %s', (_, types, message) => {
    S.approvalRules = types.map((type) => ({ type, enabled: true, min: 0, roles: ['cfo'] }));
    const { sale: invoice, member } = sell('1M', { paid: 200 });
    expect(GATE.msg).toBe(message);
    setCURU(S.users[1] ?? null);
    // The payment may be decided first.
    for (const { id } of S.requests.toReversed()) approveRequest(id);
    const { ct } = S.clubMembers.find(({ id }) => id === member) as { ct: string };
    expect([contactBal(ct), leftOf(sale(invoice) as Sale), bal('1101')]).toEqual([145, 145, 200]);
    expect(checkBooks(S)).toEqual([]);
  });

  test.each<[string, Partial<SubscriptionInput>, reason: string]>([
    ['without a plan', { plan: '' }, 'Choose the plan'],
    ['without a date', { start: '' }, 'Invalid date'],
    ['in a locked period', { start: '2025-04-30' }, 'The period is locked through 2025-04-30. Cannot post on 2025-04-30'],
    ['without a price', { price: 0 }, 'Price must be greater than zero'],
    ['with a wrong discount', { disc: 101 }, 'Discount must be between 0 and 100'],
    ['for nothing', { disc: 100 }, 'Document total must be greater than zero'],
    ['paid into no cash account', { method: '4101' }, 'Choose a cash or bank account'],
    [
      'with an amount paid into no account',
      { method: '', paid: 100 },
      'Choose the account to which the amount was paid, or clear the amount',
    ],
    ['that overlap', { start: '2025-07-10' }, 'The period overlaps subscription MS-00001 (to 2025-07-10)'],
  ])('are refused without a trace: %s', (_, input, reason) => {
    S.settings.lockDate = '2025-04-30';
    const { id, member } = sell('1M');
    freezeSubscription(id, '2025-06-05', 10);
    expect(refusal(() => sellSubscription(member, terms('1M', { start: '2025-08-01', ...input })))).toBe(reason);
  });

  test.each([
    ['اشتراك شهر', 'اشتراك شهر'],
    ['باقة شهر', 'اشتراك باقة شهر'],
  ])('are named on the invoice: %s', (ar, title) => {
    Object.assign(S.clubPlans[0] as object, { ar });
    expect(sale(sell('1M').sale)?.lines[0]?.desc).toBe(`${title} (${ltr('2025-06-01')} ← ${ltr('2025-06-30')})`);
  });

  test('are renewed from the day after their end', () => {
    const first = sell('1M');
    const { member } = first;
    onDay('2025-06-25');
    const start = proposedStart(cCurrent(member));
    const second = sell('1M', { start, renewOf: first.id }, member);
    expect([start, cSubsOf(member).map(({ id }) => id), cCurrent(member)?.id]).toEqual([
      '2025-07-01',
      [second.id, first.id],
      first.id,
    ]);
    onDay('2025-09-01');
    expect([proposedStart(cCurrent(member)), cMemState(member)]).toEqual(['2025-09-01', 'expired']);
  });

  test('are frozen as far as the plan allows', () => {
    const { id } = sell('1M');
    const freeze = (from: string, days: number) => refusal(() => freezeSubscription(id, from, days));
    expect([freeze('2025-06-10', 0.4), freeze('2025-06-10', 11), freeze('2025-07-01', 1), freeze('2025-05-31', 1)]).toEqual([
      'Days must be greater than zero',
      'Exceeds the plan freeze allowance (10)',
      'The freeze starts outside the subscription',
      'The freeze starts outside the subscription',
    ]);
    freezeSubscription(id, '2025-06-10', 7);
    const subscription = cSub(id) as Subscription;
    const states = ['2025-05-31', '2025-06-09', '2025-06-10', '2025-06-16', '2025-06-17', '2025-07-07', '2025-07-08'];
    expect(states.map((day) => cState(subscription, day))).toEqual([
      ...['upcoming', 'active', 'frozen', 'frozen', 'active', 'active', 'expired'],
    ]);
    expect([cEnd(subscription), freeze('2025-06-20', 4)]).toEqual(['2025-07-07', 'Exceeds the plan freeze allowance (10)']);
  });

  test('move their renewals when they are frozen', () => {
    const { id, member } = sell('1M');
    for (const start of ['2025-07-01', '2025-08-05', '2025-10-01']) sell('1M', { start }, member);
    const cancelled = sell('1M', { start: '2025-12-01' }, member);
    cancelSubscription(cancelled.id);
    freezeSubscription(id, '2025-06-10', 7);
    // Four days were free between the second and the third, and enough before the last.
    expect(cSubsOf(member).map((subscription) => [subscription.start, cEnd(subscription)])).toEqual([
      ['2025-12-01', '2025-12-31'],
      ['2025-10-01', '2025-10-31'],
      ['2025-08-08', '2025-09-07'],
      ['2025-07-08', '2025-08-07'],
      ['2025-06-01', '2025-07-07'],
    ]);
  });

  test('keep the draft of their invoice until they are cancelled', () => {
    S.approvalRules = [{ type: 'sale', enabled: true, min: 0, roles: ['cfo'] }];
    const { id, sale: invoice } = sell('1M');
    setCURU(S.users[1] ?? null);
    rejectRequest(S.requests[0]?.id ?? '', 'No');
    expect(refusal(() => deleteSale(invoice))).toBe(
      'This is the invoice of membership MS-00001: issue it, or cancel the membership before deleting it',
    );
    cancelSubscription(id);
    deleteSale(invoice);
    expect(S.sales).toEqual([]);
  });

  test('are cancelled once, and then block nothing', () => {
    const { id, member } = sell('1M');
    cancelSubscription(id);
    expect([cMemState(member), cSub(id)?.cancelled]).toEqual(['none', '2025-06-01']);
    const reason = 'The subscription is already cancelled';
    expect([refusal(() => cancelSubscription(id)), refusal(() => freezeSubscription(id, '2025-06-05', 1))]).toEqual([
      reason,
      reason,
    ]);
    sell('1M', {}, member);
    expect(cMemState(member)).toBe('active');
  });
});

describe('members and plans', () => {
  test('a member is a customer as well', () => {
    const { id, ct } = saveMember(entered({ phone: '+966 50-123 4567' }));
    expect(contact(ct)).toMatchObject({
      code: 'C-002',
      ar: 'نورة',
      phone: '+966501234567',
      terms: 0,
      member: true,
      memberId: id,
    });
    saveMember(entered({ code: 'M-00001', en: 'Nora', phone: '0500000000' }), id);
    expect([contact(ct)?.en, contact(ct)?.code, S.contacts.length, S.clubMembers.length]).toEqual(['Nora', 'C-002', 3, 1]);
  });

  test.each<[Partial<EnteredMember>, reason: string]>([
    [{ ar: '' }, 'Member name is required'],
    [{ phone: '050123' }, 'Enter a valid mobile number'],
    [{ code: '' }, 'Member number is required'],
    [{ code: 'M-00001' }, 'Member number already used'],
    [{ phone: '05 0000-0000' }, 'This mobile belongs to another member'],
  ])('a member is refused: %o', (fields, reason) => {
    saveMember(entered({ phone: '0500000000' }));
    expect(refusal(() => saveMember(entered(fields)))).toBe(reason);
  });

  test.each([
    [{ code: '' }, 'Code and name are required'],
    [{ months: 0, days: 0.4 }, 'Set the plan duration in months or days'],
    [{ price: 0 }, 'Price must be greater than zero'],
    [{ code: '3M' }, 'Code already used'],
  ])('a plan is refused: %o', (fields, reason) => {
    const [plan] = S.clubPlans;
    expect(refusal(() => savePlan({ ...(plan as typeof plan & object), ...fields }, '1M'))).toBe(reason);
  });
});

describe('the front desk', () => {
  const refusedAt = (time: string, member: string): string => {
    at(time);
    return refusal(() => checkIn(member));
  };

  test('lets members in while their subscription is active and has visits left', () => {
    const [plan] = S.clubPlans;
    if (plan) plan.visits = 2;
    const { id, member } = sell('1M', { start: '2025-06-02' });
    const inactive = 'This member has no active subscription';
    expect(refusedAt('2025-06-01T08:00:00', member)).toBe(inactive);
    at('2025-06-02T08:00:00');
    checkIn(member);
    expect(refusedAt('2025-06-02T08:09:00', member)).toBe('This member checked in a few minutes ago');
    at('2025-06-02T08:10:00');
    checkIn(member);
    expect(refusedAt('2025-06-03T08:00:00', member)).toBe('The plan visits are used up');
    expect(refusal(() => freezeSubscription(id, '2025-06-03', 1))).toBe('The plan visits are used up');
  });

  describe('a pack of visits that is used up', () => {
    const periods = (member: string) => cSubsOf(member).map((subscription) => [subscription.start, cEnd(subscription)]);
    const renew = (member: string) => sell('3M', { start: proposedStart(cCurrent(member)) }, member);
    const visit = (day: string, member: string) => {
      onDay(day);
      checkIn(member);
    };

    beforeEach(() => {
      Object.assign(S.clubPlans[1] as object, { visits: 2 });
    });

    test('lets the next one begin today', () => {
      const { member } = sell('3M');
      visit('2025-06-02', member);
      visit('2025-06-10', member);
      renew(member);
      at('2025-06-10T18:00:00');
      checkIn(member);
      expect(periods(member)).toEqual([
        ['2025-06-10', '2025-09-09'],
        ['2025-06-01', '2025-08-31'],
      ]);
      // Both are recognised once: 920 over 92 days.
      expect([monthByMonth('2025-06', '2025-09').map(([, amount]) => amount), deferred()]).toEqual([[510, 620, 620, 90], 0]);
    });

    // They were sold for 91 days, and keep them.
    test('lets those that were bought before the last visit begin on the day after it', () => {
      const { member } = sell('3M');
      renew(member);
      sell('3M', { start: '2025-12-01' }, member);
      visit('2025-06-02', member);
      visit('2025-06-10', member);
      expect(periods(member)).toEqual([
        ['2025-09-10', '2025-12-08'],
        ['2025-06-11', '2025-09-09'],
        ['2025-06-01', '2025-08-31'],
      ]);
      visit('2025-06-11', member);
      expect(S.clubVisits.at(-1)?.sub).toBe(S.clubSubs[1]?.id);
    });

    test('does not hold up one that an earlier release has put behind it', () => {
      const { member } = sell('3M');
      renew(member);
      Object.assign(S.clubPlans[1] as object, { visits: 9 });
      visit('2025-06-02', member);
      visit('2025-06-10', member);
      Object.assign(S.clubPlans[1] as object, { visits: 2 });
      visit('2025-06-20', member);
      expect(periods(member)[0]).toEqual(['2025-06-20', '2025-09-18']);
    });
  });

  test('keeps the latest visits', () => {
    S.clubVisits = Array.from({ length: VISITS_LONGEST }, (_, n) => ({ id: `V${n}`, member: '', sub: '', at: '', by: '' }));
    checkIn(sell('1M').member);
    expect([S.clubVisits.length, S.clubVisits[0]?.id]).toEqual([VISITS_LONGEST, 'V1']);
  });
});

describe('two people at the same time', () => {
  const twice = (run: () => unknown) => refusedAfter(run, run);

  test('recognise the same month, or two months', () => {
    sell('3M');
    onDay('2025-08-05');
    expect(twice(() => recogniseRevenue('2025-07'))).toEqual(['recognition']);
    expect(
      refusedAfter(
        () => recogniseRevenue('2025-06'),
        () => recogniseRevenue('2025-07'),
      ),
    ).toEqual(['recognition']);
  });

  test('register members with the same number, or the same person', () => {
    const [first, second] = [entered(), entered()].map((member) => () => saveMember({ ...member, code: 'M-00001' }));
    // The server gives the second member the next number.
    expect(refusedAfter(first as () => void, second as () => void)).toEqual(['number']);
    expect(twice(first as () => void)).toEqual(['member mobile', 'number']);
  });

  test('sell one member a subscription', () => {
    const member = register();
    expect(
      refusedAfter(
        () => sell('1M', {}, member),
        () => sell('3M', { start: '2025-06-02' }, member),
      ),
    ).toEqual(['membership']);
  });

  test('freeze a subscription and renew it', () => {
    const { id, member } = sell('1M');
    expect(
      refusedAfter(
        () => freezeSubscription(id, '2025-06-10', 7),
        () => sell('1M', { start: '2025-07-01' }, member),
      ),
    ).toEqual(['membership']);
  });
});
