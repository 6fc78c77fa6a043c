/*
 * Builds one large CompanyData by adding generated records to the demonstration company. Ids are
 * computed from running numbers and many dates are counted from today; records refer to each other
 * by those ids, so the number ranges of the helpers have to stay in step. The order matters too:
 * document numbers get their prefix before bank lines copy them, and items, projects and employees
 * are added before the steps that read them back or create their accounts.
 */
import { demoCompany } from '../src/assistant/demo-company/demo-company.rules.ts';
import type { AttendanceMonth, Leave } from '../src/hr/records.rules.ts';
import type { BankLine } from '../src/intake/bank/bank.rules.ts';
import { ensureAllEmpAccounts } from '../src/ledger/chart.ts';
import { addDays, addMonths, monthEnd, todayISO, ymOf } from '../src/ledger/dates.ts';
import type { CompanyData, Employee, Item, PayLine, Project } from '../src/ledger/records.ts';
import { bigCompany } from '../src/ledger/testing/big-company.ts';

/**
 * Counts from 1: numbered(3, make) calls make(1), make(2) and make(3).
 */
const numbered = <T>(n: number, make: (i: number) => T): T[] => Array.from({ length: n }, (_, i) => make(i + 1));

const MONTHS = 12;

/**
 * The books of a customer who uses everything, for measurements of screens: 100,000 entries, 20,000 items with prices,
 * 2,000 employees with a year's attendance and payrolls, 30,000 bank lines and 500 projects, added to the demonstration.
 */
export function busyCompany(): CompanyData {
  const d = demoCompany();
  const { contacts, projects, items, entries, sales, vouchers, stockDocs, moves } = bigCompany();
  const today = todayISO();
  Object.assign(d.settings, { addons: ['wms', 'club', 'contracts'], lockDate: '' });
  // Oldest first: 1 gives the month eleven months ago and 12 the current one.
  const months = numbered(MONTHS, (n) => ymOf(addMonths(today, n - MONTHS)));
  // The demonstration has documents with the same numbers.
  for (const document of [...entries, ...sales, ...vouchers, ...stockDocs]) document.no = `L${document.no}`;
  d.contacts.push(...contacts);
  d.sales.push(...sales);
  d.vouchers.push(...vouchers);
  d.stockDocs.push(...stockDocs);
  // Pushed one at a time, since spreading an array this long into push can exceed the limit on the
  // arguments of a call.
  for (const entry of entries) d.entries.push(entry);
  for (const move of moves) d.moves.push(move);

  d.items.push(...items, ...numbered(19_000, (n) => moreItems(n)));
  const opening = d.items.slice(-19_000).map(({ id }) => ({ item: id, qty: 5, cost: 10, value: 50 }));
  d.stockDocs.push({
    id: 'opening',
    no: 'ADJ-OPEN',
    kind: 'adj',
    status: 'posted',
    created: `${today}T09:00:00.000Z`,
    date: today,
    wh: 'WH-01',
    lines: opening,
    total: 0,
  });
  // Each line of the opening document gets a move of its own, so that document and stock agree: 5
  // pieces at 10 are 50.
  for (const { item, qty, value } of opening)
    d.moves.push({ id: `o${item}`, doc: 'opening', date: today, item, wh: 'WH-01', qty, value });
  d.priceLists.push({
    id: 'PLbig',
    code: 'PL-99',
    ar: 'أسعار الجملة',
    en: 'Wholesale',
    adj: 0,
    from: '2026-01-01',
    to: '',
    active: true,
    rows: d.items.map(({ id }) => ({ item: id, min: 1, price: 19 })),
  });

  d.projects.push(...projects, ...numbered(460, moreProjects));
  for (const project of d.projects.slice(-500)) {
    // The tasks follow one another: 1 runs from 130 to 110 days ago, and 10 ends in 70 days. The
    // first five are finished, so task 6, which ended ten days ago at 0, is overdue.
    project.tasks = numbered(10, (n) => ({
      id: `${project.id}-${n}`,
      name: `Task ${n}`,
      start: addDays(today, 20 * n - 150),
      end: addDays(today, 20 * n - 130),
      w: 10,
      prog: n < 6 ? 100 : 0,
    }));
  }

  const employees = numbered(2000, person);
  d.employees.push(...employees);
  ensureAllEmpAccounts(d);
  for (const period of months) {
    for (const { id } of employees) d.attendance.push(attendance(period, id));
    const before = period < ymOf(today);
    d.payrolls.push({
      id: `PR${period}`,
      no: before ? `LPR-${period}` : '',
      period,
      date: monthEnd(period),
      lines: employees.map(payLine),
      status: before ? 'posted' : 'draft',
    });
  }
  // Takes away the draft of the current month, which the loop added last. Eleven posted payrolls
  // remain of those added, while the attendance covers all twelve months.
  d.payrolls.pop();
  d.loans.push(
    ...employees.slice(0, 300).map(({ id }, n) => ({
      id: `LN${n}`,
      no: `LLN-${n}`,
      emp: id,
      amount: 3000,
      months: 12,
      start: months[0] ?? '',
      date: today,
      status: 'open' as const,
      disb: 'v1',
    })),
  );
  d.leaves.push(...employees.flatMap(({ id }, n) => [1, 2].map((nth) => leave(id, `${n}${nth}`, nth, today))));
  // Any 2,000 successive numbers cover each employee once, so nobody gets two lines for one day: 1
  // is big2 today and 2,001 is big2 yesterday, both on P2.
  d.timesheets.push(
    ...numbered(20_000, (n) => ({
      id: `T${n}`,
      emp: `big${1 + (n % 2000)}`,
      date: addDays(today, -Math.floor(n / 2000)),
      proj: `P${1 + (n % 500)}`,
      hrs: 8,
      st: 'ok' as const,
    })),
  );

  d.bankStmts.push(
    ...numbered(60, (n) => ({
      id: `BS${n}`,
      acc: '1102',
      name: `statement-${n}.csv`,
      at: `${today}T09:00:00.000Z`,
      by: 'admin',
      n: 500,
      from: addDays(today, -30 * (61 - n)),
      to: addDays(today, -30 * (60 - n)),
    })),
  );
  const paid = entries.filter(({ src }) => src?.t === 'voucher');
  for (let n = 1; n <= 30_000; n++) {
    const entry = n <= 5000 ? paid[n] : undefined;
    const line: BankLine = {
      id: `BL${n}`,
      st: `BS${1 + Math.floor((n - 1) / 500)}`,
      acc: '1102',
      status: entry ? 'done' : 'open',
      h: `big ${n}`,
      date: addDays(today, -Math.floor((30_000 - n) / 20)),
      desc: `TRANSFER FROM PARTY ${1 + (n % 500)}`,
      ref: `R${n}`,
      amt: n % 3 ? 100 + n / 100 : -100 - n / 100,
      bal: null,
      sug: { kind: 'expense', acc: '5209', conf: 0.95, src: 'rule', why: 'Saved rule' },
      ...(entry && { how: { t: 'match', je: entry.id, no: entry.no } }),
    };
    d.bankLines.push(line);
  }
  return d;
}

const moreItems = (n: number): Item => ({
  id: `N${n}`,
  code: `N${n}`,
  ar: `قطعة غيار ${n}`,
  en: `Spare part ${n}`,
  type: 'stock',
  cat: 'GEN',
  price: 20,
  cost: 10,
  reorder: n % 10 ? 0 : 8,
  active: true,
});

const moreProjects = (i: number): Project => {
  // Gives P41 to P500, the upper part of the range P1 to P500 that the timesheets refer to.
  const n = i + 40;
  return { id: `P${n}`, code: `P${n}`, ar: `مشروع ${n}`, en: `Project ${n}`, ct: `c${n}`, budget: 100_000, active: true };
};

/**
 * The first 20 report to E-001 and the others to one of those 20: 21 to big2, 40 to big1.
 */
const person = (n: number): Employee => ({
  id: `big${n}`,
  code: `E-${1000 + n}`,
  ar: `موظف ${n}`,
  en: `Employee ${n}`,
  nat: n % 3 ? 'SA' : 'EG',
  title: 'فني',
  titleEn: 'Technician',
  dept: 'admin',
  deptId: 'D-04',
  mgr: n > 20 ? `big${1 + (n % 20)}` : 'E-001',
  basic: 6000,
  housing: 1500,
  transport: 500,
  other: 0,
  hire: `20${10 + (n % 14)}-03-01`,
  gosi: true,
  active: true,
  idNo: String(1_100_000_000 + n),
  idExpiry: '2027-06-30',
});

/**
 * Has to match the pay set in person: 6000 + 1500 + 500 = 8000, less 731.25 = 7268.75.
 */
const payLine = ({ id }: Employee): PayLine => ({
  emp: id,
  basic: 6000,
  housing: 1500,
  transport: 500,
  other: 0,
  gross: 8000,
  gosiEe: 731.25,
  gosiEr: 881.25,
  ded: 0,
  itax: 0,
  net: 7268.75,
  dept: 'admin',
  proj: '',
  cc: '',
});

const attendance = (period: string, emp: string): AttendanceMonth => ({
  id: `${period}|${emp}`,
  period,
  emp,
  days: Object.fromEntries(numbered(22, (day) => [String(day).padStart(2, '0'), { in: '07:55', out: '17:05' }])),
});

/**
 * Both end days count: nth 1 runs from 150 to 144 days ago, which makes 7, and nth 2 from 50 to 44
 * days ago.
 */
const leave = (emp: string, no: string, nth: number, today: string): Leave => ({
  id: `LV${no}`,
  no: `LLV-${no}`,
  emp,
  type: 'annual',
  from: addDays(today, nth * 100 - 250),
  to: addDays(today, nth * 100 - 244),
  days: 7,
  paid: true,
  status: 'approved',
  nth,
});
