/*
 * Builds the books of a sports club by acting out its business in dated steps instead of writing
 * finished records. demoClub prepares an empty company, collects pairs of a date and a callback
 * from running, memberSteps and payroll, and gives them to runDated inside inBooks, where S holds
 * this company. The callbacks look up members and sales in S when they run, so they rely on what
 * earlier dates have entered. The VAT payment, the freeze and the visits follow because they need
 * the finished history. Modulo arithmetic takes the place of chance, so names, plans and joining
 * days follow from a member's index.
 */
import { type DatedStep, day, inBooks, onDay, runDated } from '../src/assistant/demo-company/demo-books.rules.ts';
import { translate } from '../src/assistant/demo-company/demo-company.rules.ts';
import {
  approved,
  BANK,
  CASH,
  enter,
  issued,
  monthAr,
  monthEn,
  pay,
  payBill,
  receive,
  single,
} from '../src/assistant/demo-company/demo-documents.rules.ts';
import { papersOf } from '../src/assistant/demo-company/demo-master.rules.ts';
import { indPrep } from '../src/industries/activities.rules.ts';
import { cMemState, cPlan } from '../src/industries/club/club.ts';
import { saveMember } from '../src/industries/club/club-members.ts';
import { recogniseRevenue } from '../src/industries/club/club-recognition.ts';
import { freezeSubscription, sellSubscription } from '../src/industries/club/club-subscriptions.ts';
import { checkIn } from '../src/industries/club/club-visits.ts';
import { S } from '../src/kernel/state.ts';
import { L } from '../src/kernel/texts.ts';
import { runDepreciation } from '../src/ledger/assets/depreciation.ts';
import { bal } from '../src/ledger/balances/balances.ts';
import { emptyCompany } from '../src/ledger/company.ts';
import { addDays, monthEnd, monthsBetween, quarterOf, todayISO, ymAdd, ymOf } from '../src/ledger/dates.ts';
import { saleBalance } from '../src/ledger/documents/sales.ts';
import { role } from '../src/ledger/lookups.ts';
import type { CompanyData, Contact, Employee } from '../src/ledger/records.ts';
import { settleVat } from '../src/ledger/vat/vat.ts';
import { party } from './parties.ts';
import { payroll } from './payroll.ts';

/** A fitness club, from the beginning of the last whole quarter until yesterday. */

type Names = readonly (readonly [ar: string, en: string])[];

const MEN: Names = [
  ['عبدالله', 'Abdullah'],
  ['ناصر', 'Nasser'],
  ['ماجد', 'Majed'],
  ['أنس', 'Anas'],
  ['زياد', 'Ziyad'],
  ['هشام', 'Hisham'],
];
const WOMEN: Names = [
  ['نورة', 'Noura'],
  ['لمى', 'Lama'],
  ['شهد', 'Shahad'],
  ['أريج', 'Areej'],
  ['سمر', 'Samar'],
  ['دانة', 'Dana'],
];
const FAMILIES: Names = [
  ['الجهني', 'Aljuhani'],
  ['السالم', 'Alsalem'],
  ['البلوي', 'Albalawi'],
  ['المالكي', 'Almalki'],
  ['الفهيد', 'Alfuhaid'],
  ['باعشن', 'Baeshen'],
  ['الراجح', 'Alrajeh'],
];

/**
 * Six rounds through the seven entries of PLANS: 18 members start on P1M, 12 on P3M and 6 each on
 * P6M and P12M.
 */
const MEMBERS = 42;
/** The plans in the order in which members choose them. */
const PLANS = ['P1M', 'P3M', 'P12M', 'P1M', 'P6M', 'P3M', 'P1M'];

/**
 * Wraps round at the end, so index 8 in a list of 6 gives entry 2. The list must not be empty: the
 * index would be NaN and the result undefined in spite of the type.
 */
const at = <T>(list: readonly T[], index: number): T => list[index % list.length] as T;

/** A client that pays every month for its employees' memberships, the landlord and the equipment dealer. */
const parties = (): Contact[] => [
  party('C-001', 'شركة مدارات الصحافة للإعلام', 'Madarat Alsahafa Media', '310688420900003'),
  party('S-001', 'شركة رواسي المدينة العقارية', 'Rawasi Almadina Properties', '310612457800003', { terms: 10 }),
  party('S-002', 'مؤسسة عزم الحديد للأجهزة الرياضية', 'Azm Alhadeed Fitness Equipment', '310699134200003'),
];

/**
 * Later spreads win, so a value in more replaces a default from above. The 00 in the id is fixed,
 * which suits numbers from 1 to 9.
 */
const trainer = (number: number, ar: string, en: string, nat: string, more: Partial<Employee>): Employee => ({
  id: `E-00${number}`,
  code: `E-00${number}`,
  ar,
  en,
  nat,
  title: 'مدرب لياقة',
  titleEn: 'Fitness trainer',
  dept: 'admin',
  basic: 4000,
  housing: 1000,
  transport: 400,
  other: 0,
  hire: '2025-02-01',
  gosi: true,
  active: true,
  ...papersOf(nat, 30 + number),
  ...(nat !== 'SA' && { idExpiry: addDays(todayISO(), 260), passportNo: 'N1847203', passportExpiry: addDays(todayISO(), 900) }),
  ...more,
});

const staff = (): Employee[] => [
  trainer(1, 'غادة الوابل', 'Ghada Alwabel', 'SA', {
    title: 'مديرة النادي',
    titleEn: 'Club manager',
    basic: 6500,
    housing: 1625,
  }),
  trainer(2, 'مروان الزعبي', 'Marwan Alzoubi', 'JO', {}),
];

/** Registers a member, who buys a plan and renews it once in a while. */
function memberSteps(index: number, first: string, today: string): DatedStep[] {
  const isWoman = index % 2 === 0;
  const [ar, en] = at(isWoman ? WOMEN : MEN, index >> 1);
  // First names repeat after 12 members, and the family name has then moved on by 4 places, so no
  // two of the 42 share a full name. Noura is member 0, 12, 24 and 36, with families 0, 4, 1 and
  // 5.
  const [familyAr, familyEn] = at(FAMILIES, index * 3 + (index >> 2));
  const phone = `05000${40_110 + index * 37}`;
  const code = `M-${String(index + 1).padStart(5, '0')}`;
  const plan = at(PLANS, index);
  const method = index % 3 ? BANK : CASH;
  // Finds the member by code when the step runs, as there is no id before saveMember. The start is
  // read at that moment too. A plan that cPlan doesn't find costs 0, and members 0, 9, 18, 27 and
  // 36 get the discount.
  const buy = (): void => {
    const member = S.clubMembers.find((registered) => registered.code === code);
    if (member)
      sellSubscription(member.id, { plan, start: todayISO(), price: cPlan(plan)?.price ?? 0, disc: index % 9 ? 0 : 10, method });
  };
  const steps: DatedStep[] = [];
  // Puts the members on days 3 to 77 after first. As 17 and 75 share no factor, no two of the 42
  // join on the same day. Index 5 gives 85 % 75 = 10 and joins 13 days after first.
  const joined = addDays(first, 3 + ((index * 17) % 75));
  if (joined >= today) return steps;
  steps.push([
    joined,
    () => {
      // The record must exist before buy(), which does nothing for an unknown code. The month in
      // birth runs from 1 to 9, so the fixed 0 makes it two digits.
      saveMember({
        code,
        ar: `${ar} ${familyAr}`,
        en: `${en} ${familyEn}`,
        phone,
        gender: isWoman ? 'f' : 'm',
        birth: `${1982 + ((index * 5) % 22)}-0${1 + (index % 9)}-14`,
        idNo: '',
        email: '',
        notes: '',
      });
      buy();
    },
  ]);
  // Every fifth member doesn't come back.
  const days = { P1M: 31, P3M: 93 }[plan];
  // P6M and P12M have no entry in the table and are bought once. Index 3 has P1M and joins 54 days
  // after first, so it renews after 85, 116 and 147 days, as long as the date is before today.
  if (days && index % 5) for (let date = addDays(joined, days); date < today; date = addDays(date, days)) steps.push([date, buy]);
  return steps;
}

function running(ym: string): DatedStep[] {
  const [ar, en] = [monthAr(ym), monthEn(ym)];
  const end = monthEnd(ym);
  return [
    day(`${ym}-01`, () => {
      const line = single(`إيجار مقر النادي عن ${ar}`, `Rent of the club for ${en}`, 6500, role('rent'));
      payBill(`${ym}-01`, approved('S-001', `${ym}-01`, `RM-${ym}`, [line]), L(`سداد إيجار ${ar}`, `Rent for ${en} paid`));
    }),
    day(`${ym}-14`, () => pay(`${ym}-14`, role('utilities'), 1450, L(`كهرباء ومياه ${ar}`, `Electricity and water, ${en}`))),
    day(end, () => {
      // The spread stands first so that item and qty win over what single returns. October has 52
      // + 10 * 2 = 72 sessions.
      const sessions = {
        ...single('جلسات تدريب شخصي', 'Personal training sessions', 150, role('pt_rev')),
        item: 'PT-SES',
        qty: 52 + Number(ym.slice(5)) * 2,
      };
      // Read when the step runs, because the members are registered by other steps. At least one
      // must exist by then, and member 0 joins 3 days after first.
      const client = at(S.clubMembers, Number(ym.slice(5))).ct;
      receive(end, issued(client, end, [sessions]));
    }),
    day(end, () => {
      const staff = single(`اشتراكات الموظفين عن ${ar}`, `Staff memberships for ${en}`, 220, role('club_rev'));
      issued('C-001', end, [{ ...staff, qty: 45 }]);
    }),
    day(`${ym}-20`, () => {
      // Finds nothing in the first month, as C-001 gets its first invoice at the month's end.
      // Later the 20th settles the invoice of the month before.
      const unpaid = S.sales.find((sale) => sale.ct === 'C-001' && saleBalance(sale) > 0);
      if (unpaid) receive(`${ym}-20`, unpaid);
    }),
    ...payroll(ym),
    day(end, () => recogniseRevenue(ym)),
    day(end, () => runDepreciation(ym)),
  ];
}

/** Visits of the last two weeks, at the times when people train; fewer come at the weekend. */
function visits(today: string): void {
  for (let ago = 13; ago >= 0; ago--) {
    const date = addDays(today, -ago);
    const isWeekend = [5, 6].includes(new Date(date).getUTCDay());
    for (const [index, { id }] of S.clubMembers.entries()) {
      // A fixed pattern from 0 to 9: below 5 the member comes on a working day, below 2 on a
      // Friday or Saturday. Member 3 two days ago has (93 + 34 + 6) % 10 = 3, which is enough for
      // a working day, at 17:31.
      const share = (index * 31 + ago * 17 + index * ago) % 10;
      if (share >= (isWeekend ? 2 : 5)) continue;
      const time = `${String(6 + ((index * 3 + ago) % 14)).padStart(2, '0')}:${10 + ((index * 7) % 49)}`;
      // The state is asked inside onDay, so it belongs to the day of the visit.
      onDay(date, time, () => cMemState(id) === 'active' && checkIn(id));
    }
  }
}

export function demoClub(): CompanyData {
  const company = indPrep(emptyCompany(), 'club');
  const today = todayISO();
  // In May 2026 the quarter begins with 2026-04, so start is 2026-01 and quarterEnd 2026-03-31.
  const quarter = quarterOf(ymOf(today));
  const start = ymAdd(quarter, -3);
  const first = `${start}-01`;
  Object.assign(company, {
    demo: true,
    contacts: parties(),
    employees: staff(),
  });
  Object.assign(company.settings.company, {
    ar: 'نادي سواعد الواحة الرياضي',
    en: 'Sawaed Alwaha Fitness Club',
    vat: '310745219600003',
    cr: '1010583921',
    city: L('الرياض', 'Riyadh'),
    address: 'شارع المرجان، حي الصحافة',
    addressEn: 'Almarjan Street, Alsahafa',
    phone: '0112000000',
    email: 'info@sawaed.example',
  });
  company.settings.comp = { done: { [`zakat-${Number(today.slice(0, 4)) - 1}`]: today } };
  inBooks(company, () => {
    // Steps of these months can still lie ahead: on 5 May the social insurance for April is dated
    // 12 May, and the filter on date < today drops it.
    const closed = monthsBetween(start, ymAdd(ymOf(today), -1));
    const quarterEnd = monthEnd(ymAdd(quarter, -1));
    runDated([
      day(first, () => {
        enter({
          date: first,
          memo: L('إيداع رأس المال', 'Capital paid in'),
          lines: [
            { acc: BANK, dr: 240_000 },
            { acc: CASH, dr: 10_000 },
            { acc: role('capital'), cr: 250_000 },
          ],
        });
        const machines = single('أجهزة تمارين القوة والجري', 'Strength machines and treadmills', 98_000, '', {
          asset: true,
          assetCat: 'EQP',
          life: 60,
        });
        payBill(first, approved('S-002', first, 'AZ-2041', [machines]), L('سداد أجهزة النادي', 'Fitness equipment paid'));
      }),
      ...closed.flatMap(running).filter(([date]) => date < today),
      ...Array.from({ length: MEMBERS }, (_, index) => memberSteps(index, first, today)).flat(),
      day(quarterEnd, () => settleVat(first, quarterEnd)),
    ]);
    // Read after the steps, when settleVat has dealt with the quarter. A zero or negative balance
    // leads to no payment.
    const owed = bal(role('vat_pay'));
    if (owed > 0) pay(today, role('vat_pay'), owed, L('سداد ضريبة القيمة المضافة', 'VAT paid'), { vatFor: S.vatReturns[0]?.id });
    const frozen = S.clubSubs.find(({ plan, status }) => plan === 'P12M' && status === 'active');
    if (frozen) freezeSubscription(frozen.id, addDays(today, -2), 14);
    visits(today);
  });
  translate(company);
  return company;
}
