/*
 * Checks how a month's pay is calculated and how a payroll run moves from draft to posted,
 * cancelled or deleted. The first half sets a country and calls the calculations for one sample
 * employee. The second half adds staff, prepares a run and reads the journal entry or the refusal
 * it leads to. Settings and records live in the shared state `S`, so a company is opened before
 * each test.
 */
import { beforeEach, describe, expect, onTestFinished, test } from 'vitest';
import { S } from '../../kernel/state.ts';
import { ensureEmpAccounts } from '../chart.ts';
import { CC, CTY, ctyP } from '../countries.ts';
import type { Employee, GosiSettings } from '../records.ts';
import { ledgerOf, openCompany, post, refusal } from '../testing/testing.ts';
import { PTAX, payTax } from './income-tax.ts';
import {
  allocLoans,
  calcPayLine,
  cancelPayroll,
  deletePayroll,
  empActiveIn,
  loansDue,
  payAdj,
  postPayroll,
  preparePayroll,
} from './payroll.ts';

beforeEach(() => {
  openCompany();
});

/**
 * Gross pay is 900, but basic and housing, the usual base of insurance, come to 800. Most expected
 * amounts below build on these two.
 */
const person = (more: Partial<Employee> = {}): Employee => ({
  id: 'e1',
  code: 'E-001',
  ar: 'سالم',
  en: 'Salem',
  nat: 'SA',
  basic: 600,
  housing: 200,
  transport: 100,
  ...more,
});
/**
 * Insurance is calculated from the settings and not from the country's profile, so the profile's
 * rates are copied there. `gosi` comes last, so that a case can override them.
 */
const settle = (country: string, gosi: Partial<GosiSettings> = {}): void => {
  const { cur, ss } = ctyP(country);
  S.settings.company.country = country;
  S.settings.currency = cur;
  Object.assign(
    S.settings.gosi,
    { saudiEe: ss.ee, saudiEr: ss.er, otherEr: ss.other, otherEe: ss.otherEe, cap: ss.cap, min: ss.min, base: ss.base },
    gosi,
  );
};

describe('social insurance', () => {
  // On a wage of 800, 78 and 94 are 9.75% and 11.75%, and the new scheme adds one point to each.
  // Above the cap, the same rates apply to 45,000. A wage of zero isn't raised to the least wage.
  // Oman's savings are 9% of the basic 600, even for the uninsured. In Bahrain the employer's
  // share grows by 4.2% of 800 = 33.60 below three years of service, and by 8.4% = 67.20 from then
  // on.
  test.each<[string, string, Partial<Employee>, Partial<GosiSettings>, string, [ee: number, er: number]]>([
    ['a national', 'SA', {}, {}, '2026-08', [78, 94]],
    ['a national of the new scheme', 'SA', { gosiNew: true }, {}, '2026-08', [86, 102]],
    ['the new scheme before its first step', 'SA', { gosiNew: true }, {}, '2025-06', [78, 94]],
    ['anyone else', 'SA', { nat: 'IN', gosiNew: true }, {}, '2026-08', [0, 16]],
    ['above the cap', 'SA', { basic: 60000 }, {}, '2026-08', [4387.5, 5287.5]],
    ['not insured', 'SA', { gosi: false }, {}, '2026-08', [0, 0]],
    ['below the least wage', 'EG', { nat: 'EG' }, {}, '2026-08', [297, 506.25]],
    ['no pay at all', 'EG', { nat: 'EG', basic: 0, housing: 0, transport: 0 }, {}, '2026-08', [0, 0]],
    ['savings in Oman, insured or not', 'OM', { nat: 'IN', gosi: false }, { saving: { on: true } }, '2026-08', [0, 54]],
    ['savings in Oman before they start', 'OM', { nat: 'IN' }, { saving: { on: true, from: '2026-09-15' } }, '2026-08', [0, 0]],
    [
      'Bahrain, two years of service',
      'BH',
      { nat: 'IN', hire: '2024-08-31', transport: 0 },
      { bhEos: true },
      '2026-08',
      [8, 57.6],
    ],
    [
      'Bahrain, four years of service',
      'BH',
      { nat: 'IN', hire: '2022-08-31', transport: 0 },
      { bhEos: true },
      '2026-08',
      [8, 91.2],
    ],
  ])('%s', (_, country, more, gosi, ym, shares) => {
    settle(country, gosi);
    const line = calcPayLine(person(more), undefined, ym);
    expect([line.gosiEe, line.gosiEr]).toEqual(shares);
    // No income tax comes in between, even in Egypt: (900 - 297) * 12 = 7,236 a year is below the
    // tax-free 20,000.
    expect(line.net).toBe(line.gross - line.gosiEe);
  });
});

test('income tax on annual and monthly pay', () => {
  // These amounts lie at the edges of the bands. 620,000 leaves 600,000 taxable, which still has
  // all bands; a hundredth more drops the zero band, so the first 55,000 are taxed at 10% and the
  // tax jumps by 4,000.
  const annual = [53_400, 106_800, 620_000, 620_000.01, 1_220_000, 1_300_000].map((pay) => PTAX.EG(pay, person()));
  expect(annual.map((amount) => Math.round(amount * 1e4) / 1e4)).toEqual([0, 7_110, 124_750, 128_750.0025, 290_000, 322_000]);
  // 291,000 is taxable: 70,250 by the bands, and 1% of the 91,000 above 200,000.
  expect(PTAX.JO(300_000, person())).toBe(71_160);
  expect(payTax(person(), 10_000, 0)).toBe(0);
  settle('EG');
  expect([payTax(person(), 10_000, 1_100), payTax(person({ itaxOff: true }), 10_000, 1_100), payTax(person(), 0, 50)]).toEqual([
    592.5, 0, 0,
  ]);
  settle('JO');
  // (1,500 - 112.5) * 12 - 9,000 = 7,650 is taxed with 515 a year, or 42.917 a month in a currency
  // with three decimals. Dependants raise the tax-free part to 18,000, more than the year's wage.
  expect([payTax(person(), 1_500, 112.5), payTax(person({ dependants: true }), 1_500, 112.5)]).toEqual([42.917, 0]);
});

test('countries without a profile are answered by Saudi Arabia', () => {
  // Plain objects inherit a property called `constructor`, so a lookup that reached the prototype
  // would find something that isn't a profile.
  expect([ctyP('constructor'), ctyP('FR'), ctyP()]).toEqual([CTY['SA'], CTY['SA'], CTY['SA']]);
  S.settings.company.country = '';
  expect([CC(), ctyP('KW').cur]).toEqual(['SA', 'KWD']);
});

// Both ends count: someone hired on the last day or leaving on the first day of the month is still
// paid in it.
test('who is employed in a month', () => {
  const active = (more: Partial<Employee>) => empActiveIn(person(more), '2026-02');
  expect(
    [{}, { hire: '2026-02-28' }, { hire: '2026-03-01' }, { end: '2026-01-31' }, { end: '2026-02-01' }, { active: false }].map(
      active,
    ),
  ).toEqual([true, true, false, false, true, false]);
});

describe('a payroll run', () => {
  const staff = () => {
    S.employees.push(
      person(),
      person({ id: 'e2', code: 'E-002', nat: 'IN', dept: 'project', proj: 'P1', cc: 'CC1', basic: 1000 }),
      person({ id: 'e3', code: 'E-003', end: '2026-05-31' }),
    );
    // Only Salem gets an advance account of his own. Deductions of the second employee go to the
    // shared account 1107, and the third left before June.
    ensureEmpAccounts(S, S.employees[0] as Employee);
  };
  const withDeductions = () => {
    for (const account of [S.employees[0]?.accs?.adv ?? '', '1107']) post('2026-06-01', account, '1102', 100);
    const run = preparePayroll('2026-06');
    // The net pay has to fall along with the deduction, since these lines are written directly and
    // nothing recalculates them.
    for (const line of run.lines) Object.assign(line, { ded: 100, net: line.net - 100 });
    return run;
  };

  // Salaries payable are 900 + 1,300 - 78 - 200 = 1,922. The insurance payable of 196 is the
  // employer's 94 + 24 and the employee's 78.
  test('charges pay by project and sets up what is owed', () => {
    staff();
    const run = postPayroll(withDeductions().id);
    expect([run.no, run.date, ...ledgerOf(run.je)]).toEqual([
      'PR-00001',
      '2026-06-30',
      'Dr Administrative salaries 900.00',
      'Dr Project staff salaries 1,300.00 · P1 · CC1',
      'Dr GOSI - employer share 118.00',
      'Cr Salaries payable 1,922.00',
      'Cr GOSI payable 196.00',
      'Cr Advance - Salem 100.00',
      'Cr Employee advances 100.00',
    ]);
  });

  test('deducts no more than the advance accounts hold', () => {
    staff();
    const run = withDeductions();
    // The draft was made while the account held 100. Posting compares with the balance of that
    // moment, and a missing 0.01 is more than the tolerance of half a unit.
    post('2026-06-20', '1102', '1107', 0.01);
    expect(refusal(() => postPayroll(run.id))).toMatch('more than the advance account holds (99.99)');
  });

  test('is prepared once a month until it is cancelled', () => {
    expect(refusal(() => preparePayroll('2026-06'))).toBe('No active employees in this month');
    staff();
    const run = withDeductions();
    // Deleting looks at `pending` before the status, cancelling only at the status, hence the
    // different refusals.
    run.pending = 'request';
    expect([
      refusal(() => preparePayroll('2026-06')),
      refusal(() => deletePayroll(run.id)),
      refusal(() => cancelPayroll(run.id)),
    ]).toEqual(['A payroll already exists for this month', 'Payroll is awaiting approval', 'Payroll is not posted']);
    postPayroll(run.id);
    // Cleared so that `deletePayroll` gets as far as its check of the status.
    run.pending = undefined;
    expect([refusal(() => postPayroll(run.id)), refusal(() => deletePayroll(run.id))]).toEqual([
      'Payroll is not a draft',
      'Only drafts can be deleted',
    ]);
    // A cancelled run stays in the list but frees its month, so a new draft can be made and
    // deleted again.
    cancelPayroll(run.id);
    deletePayroll(preparePayroll('2026-06').id);
    expect(S.payrolls).toEqual([run]);
  });

  test('a refused run takes no number and leaves its lines alone', () => {
    staff();
    const run = preparePayroll('2026-06');
    onTestFinished(allocLoans.wrap('test', () => () => [{ id: 'loan', amt: 1 }]));
    // A negative share passes the checks before posting and is refused only by the journal entry,
    // after loans were allocated and a number was drawn inside `atomic`.
    for (const line of run.lines) line.gosiEr = -900;
    expect(refusal(() => postPayroll(run.id))).toBe('Negative amounts are not allowed in a journal line');
    for (const line of run.lines) line.itax = 5;
    expect(refusal(() => postPayroll(run.id))).toBe('Missing system account: itax_pay');
  });

  test('takes the month and the advances from whoever knows them', () => {
    // Overtime of 50 and deductions of 30 + 20 cancel out, so gross pay stays at 900 and only the
    // instalments change the net.
    const month = { ot: 50, add: 0, proDed: 0, absDed: 30, lateDed: 0, lvDed: 0, pen: 20 };
    onTestFinished(payAdj.wrap('test', () => () => month));
    onTestFinished(
      loansDue.wrap('test', () => () => [
        { id: 'a', amt: 40 },
        { id: 'b', amt: 10 },
      ]),
    );
    // Instalments of 40 + 10 are taken only for `null` together with a month. An omitted deduction
    // means none, and a given amount is used as it is, without loans on the line.
    const paid = (ded?: number | null, ym?: string) => {
      const { gross, gosiEe, ded: withheld, net, loans } = calcPayLine(person(), ded, ym);
      return [gross, gosiEe, withheld, net, loans?.length];
    };
    // Insurance stays on the wage of the contract.
    expect([paid(null, '2026-06'), paid(undefined, '2026-06'), paid(25, '2026-06'), paid(null)]).toEqual([
      [900, 78, 50, 772, 2],
      [900, 78, 0, 822, undefined],
      [900, 78, 25, 797, undefined],
      [900, 78, 0, 822, undefined],
    ]);
    expect(calcPayLine(person(), null, '2026-06')).toMatchObject({ ot: 50, absDed: 30, pen: 20 });
  });
});
