/*
 * Checks the generated demo company as a whole: its quarterly figures, its lock date, its
 * repeatability and the samples placed around today. Two companies are built once at load, an
 * ordinary open one and the demo one, and tests choose between them with setS. The ledger helpers
 * read whichever company S points to, so setS has to run before any figure is taken. The last test
 * builds its own companies under a set clock and language.
 */
import { expect, test, vi } from 'vitest';
import { setClock } from '../../kernel/clock.ts';
import { P, S, setP, setS } from '../../kernel/state.ts';
import { fail } from '../../kernel/texts.ts';
import { balMap, invGL, profitFor, signed } from '../../ledger/balances/balances.ts';
import { role } from '../../ledger/lookups.ts';
import { sum } from '../../ledger/money.ts';
import { checkBooks } from '../../ledger/rules/check-books.ts';
import { stockMap } from '../../ledger/stock/stock.ts';
import { openCompany, post, refusal } from '../../ledger/testing/testing.ts';
import { settleVat } from '../../ledger/vat/vat.ts';
import { demoCompany } from './demo-company.rules.ts';
import { demoYear } from './demo-year.rules.ts';

const open = openCompany();
const company = demoCompany();

test('the demo year has the expected figures at the end of each quarter', () => {
  setS(company);
  expect(checkBooks(S)).toEqual([]);
  expect(demoYear()).toHaveLength(126);
  // Reads the balances as they stand at the end of the quarter; profit alone is measured over the
  // span from its first to its last day.
  const quarter = (from: string, to: string) => {
    const map = balMap({ to });
    const of = (code: string | undefined): number => signed(code ?? '', map.get(code ?? ''));
    // The last quarter has no settled return, so vat stays undefined there. The carry-over shows
    // in the figures: 60840 - 81750 leaves -20910, and the second quarter then owes 95775 - 22035
    // - 20910 = 52830.
    const settlement = S.vatReturns.find((settled) => settled.to === to);
    const sides = S.accounts.filter((account) => account.postable).map((account) => map.get(account.code));
    expect(sum(sides, (side) => side?.dr)).toBe(sum(sides, (side) => side?.cr));
    // The stock valued item by item must agree with the inventory balance in the general ledger.
    expect(sum([...stockMap(to).values()], (stock) => stock.value)).toBe(invGL({ to }));
    const staff = Object.fromEntries(
      S.employees.map((employee) => [employee.code, [employee.accs?.adv, employee.accs?.cust].map(of)]),
    );
    return {
      bank: of(role('bank')),
      receivable: of(role('ar')),
      payable: of(role('ap')),
      stock: invGL({ to }),
      vat: settlement && [settlement.out, settlement.inn],
      vatOwed: of(role('vat_pay')),
      salaries: of(role('sal_pay')),
      advance: staff['E-003']?.[0],
      imprest: staff['E-001']?.[1],
      profit: profitFor({ from, to }).net,
    };
  };
  // Spread first in each expected quarter, so a quarter can replace a zero, as the last one does
  // with imprest 1800.
  const even = { salaries: 0, advance: 0, imprest: 0 };
  expect([
    quarter('2026-01-01', '2026-03-31'),
    quarter('2026-04-01', '2026-06-30'),
    quarter('2026-07-01', '2026-09-30'),
    quarter('2026-10-01', '2026-12-31'),
  ]).toEqual([
    // Input VAT exceeds output VAT in the first quarter, which reduces the next payment.
    {
      ...even,
      bank: 186067.49,
      receivable: 282440,
      payable: 0,
      stock: 147500,
      vat: [60840, 81750],
      vatOwed: -20910,
      profit: -34582.48,
    },
    {
      ...even,
      bank: 249174.96,
      receivable: 500250,
      payable: 76935,
      stock: 189860,
      vat: [95775, 22035],
      vatOwed: 52830,
      profit: 117077.88,
    },
    {
      ...even,
      bank: 386024.63,
      receivable: 596750,
      payable: 32200,
      stock: 154744.35,
      vat: [101814, 10950],
      vatOwed: 90864,
      profit: 144905.34,
    },
    {
      ...even,
      bank: 475239.37,
      receivable: 516250,
      payable: 34270,
      stock: 157744.35,
      vat: undefined,
      vatOwed: 0,
      profit: 65493.1,
      imprest: 1800,
    },
  ]);
});

test('the demo company is locked through September', () => {
  setS(company);
  // The lock includes its own last day: September 30 is refused, while a date in October goes
  // through.
  const charge = (date: string) => refusal(() => post(date, role('bank_chg'), role('bank'), 1));
  expect([charge('2026-09-30'), charge('2026-10-31')]).toEqual([
    'The period is locked through 2026-09-30. Cannot post on 2026-09-30',
    'not refused',
  ]);
});

test('building the demo company is repeatable and leaves the open company unchanged, even when it fails', () => {
  setS(open);
  const before = JSON.stringify(open);
  // Compares numbers, dates and amounts instead of whole companies, so generated ids cannot make
  // two equal builds differ.
  const figures = (d: typeof company) => [
    d.entries.map(({ no, date, lines }) => [no, date, lines.map((line) => [line.acc, line.dr, line.cr])]),
    d.seq,
    d.budgets,
  ];
  expect(figures(demoCompany())).toEqual(figures(demoCompany()));
  // Makes the VAT settlement fail partway through the build. It must be unwrapped again before
  // later tests build a company.
  const unwrap = settleVat.wrap('test', () => () => fail('مرفوض', 'Refused'));
  expect(refusal(demoCompany)).toBe('Refused');
  unwrap();
  expect(S).toBe(open);
  expect(JSON.stringify(S)).toBe(before);
});

test.each([
  ['2026-07-15', 'ar'],
  ['2027-03-02', 'en'],
] as const)('all samples find their place on %s in %s, and the books stay sound', (day, lang) => {
  // The spy is set before the build, so a sample that merely logs an error also fails the test.
  const failures = vi.spyOn(console, 'error');
  openCompany();
  setClock(() => Date.parse(`${day}T09:00:00Z`));
  setP({ ...P, lang });
  const books = demoCompany();
  expect(failures.mock.calls).toEqual([]);
  expect(checkBooks(books)).toEqual([]);
  const lists = [
    'orders',
    'leads',
    'leases',
    'prepaids',
    'bankLines',
    'leaves',
    'timesheets',
    'costCentres',
    'prodOrders',
    'settlements',
    'assetAudits',
    'bankRules',
  ] as const;
  // Comparing the names of the empty lists with [] makes a failure say which samples are missing.
  expect(lists.filter((list) => !books[list].length)).toEqual([]);
  expect(books.bills.flatMap(({ lines }) => lines).every(({ desc }) => /[\u0600-\u06ff]/.test(desc) === (lang === 'ar'))).toBe(
    true,
  );
});
