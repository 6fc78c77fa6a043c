/*
 * Exercises the rules behind the compliance centre on a small company in memory: checks on
 * employee data, the calendar of obligations, the Saudi share, the insurance comparison and the
 * salary file. Before each test a Saudi company with one faultless employee is opened, and tests
 * that need another country or more staff open a company again, replacing it. Results are mostly
 * flattened into short strings, so one comparison covers content and order at once. The current
 * day is passed in as an argument wherever the function allows it.
 */
import { beforeEach, describe, expect, test } from 'vitest';
import { S } from '../../kernel/state.ts';
import { ctyApply } from '../../ledger/countries.ts';
import { postVoucher } from '../../ledger/documents/vouchers.ts';
import { role } from '../../ledger/lookups.ts';
import { postPayroll, preparePayroll } from '../../ledger/payroll/payroll.ts';
import type { Employee } from '../../ledger/records.ts';
import { openCompany, post, refusal } from '../../ledger/testing/testing.ts';
import { MASTER, saveMaster } from '../../shell/master-data/master.ts';
import { install as installChecks } from '../employees/employee-checks.ts';
import { saudization } from './compliance-employees.ts';
import { GV, gvIssues } from './government-checks.ts';
import { gvGosiRows, insuranceSheet, saveInvoiceAmount } from './insurance-check.ts';
import { addObligation, deleteObligation, GS, gvObligations, saveTarget, toggleDone } from './obligations.ts';
import { hiringNeed, raisesNeeded } from './saudization.rules.ts';
import { rejectedLines } from './wage-file-check.ts';

/**
 * Several expectations are counted from this day, such as the 90-day window that ends on
 * 2026-08-08; moving it means working those out again.
 */
const TODAY = '2026-05-10';
const IBAN = 'SA0380000000608010167519';

/**
 * Has no findings in a Saudi company on TODAY, so whatever a test reports stems from the fields it
 * changed. The wage of 6,000 + 1,500 = 7,500 returns in the insurance figures below.
 */
const sound: Employee = {
  id: 'e1',
  code: 'E-001',
  ar: 'سالم',
  en: 'Salem',
  hire: '2021-01-01',
  active: true,
  gosi: true,
  nat: 'SA',
  idNo: '1012345672',
  idExpiry: '2030-01-01',
  iban: IBAN,
  basic: 6000,
  housing: 1500,
};

/**
 * Each further argument is one employee, given as changes to the sound one; none means no
 * employees are added. The changes are spread last and may override even the generated id and
 * code. The company is dated early in 2025 because obligations from before its first day are left
 * out.
 */
const open = (country = 'SA', ...employees: Partial<Employee>[]): void => {
  openCompany((d) => {
    d.created = '2025-01-01T08:00:00Z';
    ctyApply(d, country);
    d.employees.push(...employees.map((changes, i) => ({ ...sound, id: `e${i + 1}`, code: `E-00${i + 1}`, ...changes })));
  });
};

beforeEach(() => open('SA', {}));

describe('employee data', () => {
  // The first and third numbers differ in the last digit alone, which singles out the check digit.
  // The second shows that spaces are ignored.
  test.each([
    ['1012345672', true],
    [' 10123 45672', true],
    ['1012345673', false],
    ['3012345672', false],
    ['101234567', false],
    ['10123456720', false],
    ['101234567A', false],
  ])('the identity number "%s" is valid: %s', (id, valid) => {
    expect(GV.idOk(id)).toBe(valid);
  });

  test('an IBAN needs the form of the country and its checksum', () => {
    // The same Emirati number is refused in a Saudi company and accepted after the switch to AE,
    // so the refusal is about the country and not the checksum.
    const emirati = 'AE070331234567890123456';
    expect(['sa03 8000 0000 6080 1016 7519', 'SA0380000000608010167518', emirati, ''].map(GV.ibanOk)).toEqual([
      true,
      false,
      false,
      false,
    ]);
    expect([GV.bank(IBAN)?.[0], GV.bank(IBAN.replace('SA', 'EG'))]).toEqual(['RJHI', undefined]);
    open('AE');
    expect([GV.ibanOk(emirati), GV.ibanOk(IBAN)]).toEqual([true, false]);
  });

  // Dates are tested on both sides of the limit: an ID or contract ending on TODAY passes, one
  // that ended the day before is bad. So is the wage: 2,500 + 1,500 = 4,000 brings no finding, 0 +
  // 3,999 brings the note on basic. The findings are compared in order.
  test.each<[country: string, changes: Partial<Employee>, findings: string[]]>([
    ['SA', {}, []],
    ['SA', { nat: '', idExpiry: '' }, ['bad nat', 'warn idExpiry']],
    ['SA', { idNo: '2123456787', iban: '' }, ['bad idNo', 'bad iban']],
    ['SA', { nat: 'IN' }, ['warn idNo']],
    ['SA', { hire: '1447-05-01' }, ['bad hire']],
    ['SA', { idExpiry: TODAY, contractType: 'limited', contractEnd: TODAY }, []],
    ['SA', { idExpiry: '2026-05-09', contractType: 'limited', contractEnd: '2026-05-09' }, ['bad idExpiry', 'bad contractEnd']],
    ['SA', { basic: 0, housing: 3999, gosi: false }, ['warn gosi', 'bad basic', 'info basic']],
    ['SA', { basic: 2500 }, []],
    ['AE', { idNo: '784-1990', idExpiry: '' }, ['bad iban', 'warn idExpiry']],
  ])('in %s, %o has the findings %o', (country, changes, findings) => {
    open(country);
    expect(gvIssues({ ...sound, ...changes }, TODAY).map(({ sev, k }) => `${sev} ${k}`)).toEqual(findings);
  });

  test('the employee form refuses wrong check digits', () => {
    // The form's checks are registered by this call, so it has to come before the first attempt to
    // save.
    installChecks();
    const save = (changes: object) =>
      saveMaster('employee', '', { code: 'E-9', ...MASTER.employee.defaults(), ar: 'هدى', basic: 5000, ...changes });
    expect(refusal(() => save({ idNo: '1012345673' }))).toContain('fails its check digit');
    expect(refusal(() => save({ iban: 'SA0380000000608010167518' }))).toContain('with a valid checksum');
    expect(refusal(() => save({ idNo: sound.idNo }))).toContain('Salem has the same ID');
    // An IBAN shared with Salem is accepted, unlike a shared ID, and turns up as a finding on
    // Salem instead. It is saved in capitals without spaces, which is what lets the two be
    // recognised as equal. The check uses 2030-01-01, the last day of his ID, so no expiry finding
    // joins it.
    expect(save({ idNo: '1045678909', iban: 'sa03 8000 0000 6080 1016 7519' })).toMatchObject({ iban: IBAN });
    expect(gvIssues(S.employees[0] as Employee, '2030-01-01').map(({ t }) => t)).toEqual(['هدى has the same IBAN']);
  });
});

describe('obligations', () => {
  // An obligation settled by the records reads "detected", one ticked by hand "done"; the first
  // wins if both hold.
  const listed = (kind: string, today = TODAY, horizon = 90): string[] =>
    gvObligations(today, horizon)
      .filter((obligation) => obligation.kind === kind)
      .map(({ id, due, done, auto }) => `${id} ${due}${auto ? ' detected' : done ? ' done' : ''}`);

  // The quarter to March falls due at the end of April in SA. In AE the limit is 28 days after the
  // month: 31 March + 28 days = 28 April.
  test.each([
    ['SA', 'q', ['vat-2026-03 2026-04-30', 'vat-2026-06 2026-07-31']],
    [
      'AE',
      'm',
      [
        'vat-2026-02 2026-03-28',
        'vat-2026-03 2026-04-28',
        'vat-2026-04 2026-05-28',
        'vat-2026-05 2026-06-28',
        'vat-2026-06 2026-07-28',
      ],
    ],
    ['KW', 'q', []],
  ] as const)('VAT returns in %s', (country, frequency, expected) => {
    open(country);
    S.settings.vatCycle = frequency;
    expect(listed('vat')).toEqual(expected);
    // A horizon of 14 days ends on 2026-05-24. The ids begin with the period, so comparing text
    // shows that nothing for May or later is listed. For KW the list is empty and every() holds
    // trivially.
    expect(listed('vat', TODAY, 14).every((line) => line < 'vat-2026-05')).toBe(true);
  });

  test('a settled quarter is done, and the annual return follows the fiscal year', () => {
    S.vatReturns.push({ status: 'posted', from: '2026-01-01', to: '2026-03-31' } as (typeof S.vatReturns)[0]);
    // Open obligations come before settled ones, which is why June precedes March despite its
    // later date.
    expect(listed('vat')).toEqual(['vat-2026-06 2026-07-31', 'vat-2026-03 2026-04-30 detected']);
    S.settings.fyStart = '04-01';
    // With a fiscal year starting on 1 April, the last one ended on 2026-03-31, and 120 days later
    // is 2026-07-29.
    expect(listed('zakat')).toEqual(['zakat-2026 2026-07-29']);
  });

  test('a new company is not late with returns from before its first day', () => {
    expect(listed('zakat')).toEqual(['zakat-2025 2026-04-30']);
    // Opening the company on TODAY drops the returns due on 30 April, before it existed, and
    // leaves the one due in July.
    S.created = `${TODAY}T08:00:00Z`;
    expect([...listed('vat'), ...listed('zakat')]).toEqual(['vat-2026-06 2026-07-31']);

    // As after restoring a backup of a company that posted its first entry in April.
    post('2026-04-02', '5202', '1102', 5).at = '2026-04-02T08:00:00Z';
    // The entry stamped 2 April moves the first day back. The March quarter returns although it
    // ended before that day, so what counts is the due date and not the end of the period.
    expect([...listed('vat'), ...listed('zakat')]).toEqual([
      'vat-2026-03 2026-04-30',
      'vat-2026-06 2026-07-31',
      'zakat-2025 2026-04-30',
    ]);

    S.vatReturns.push({ status: 'posted', from: '2026-01-01', to: '2026-03-31' } as (typeof S.vatReturns)[0]);
    expect(listed('vat')).toContain('vat-2026-03 2026-04-30 detected');
  });

  test('a posted payroll brings contributions and the salary file, until they are paid and exported', () => {
    const run = postPayroll(preparePayroll('2026-04').id);
    expect([...listed('gosi'), ...listed('wps')]).toEqual(['gosi-2026-04 2026-05-15', 'wps-2026-04 2026-05-10']);
    // The due date of the salary file depends on the day of asking: 30 April seen from 20 April,
    // but 10 May seen from 10 May.
    expect(listed('wps', '2026-04-20')).toEqual(['wps-2026-04 2026-04-30']);
    const amount = gvObligations(TODAY, 90).find(({ kind }) => kind === 'gosi')?.amt ?? 0;
    // Both shares together: 21.5% of the contributory wage of 7,500.
    expect(amount).toBe(1612.5);
    postVoucher({ kind: 'pay', date: '2026-05-10', method: '1102', amount, counterAcc: role('gosi_pay'), gosiFor: run.id });
    // The two are settled by different traces: the contributions by a payment voucher naming the
    // payroll, the salary file by the time of its export.
    run.wpsAt = '2026-05-01T08:00:00Z';
    expect([...listed('gosi'), ...listed('wps')]).toEqual([
      'gosi-2026-04 2026-05-15 detected',
      'wps-2026-04 2026-05-10 detected',
    ]);
    S.settings.company.country = 'EG';
    expect(listed('wps')).toEqual([]);
  });

  test('payroll tax is late until it is paid, whatever has been marked', () => {
    open('EG', {});
    postPayroll(preparePayroll('2026-04').id);
    // A function, so that each call recalculates the list after the tick and after the payment.
    const tax = () => gvObligations('2026-06-01', 90).find(({ id }) => id === 'itax-2026-04');
    const { id = '', amt = 0 } = tax() ?? {};
    toggleDone(id);
    // The tax was due on 2026-05-15, 17 days before the day asked. The tick by hand has no effect;
    // only the payment settles it.
    expect(tax()).toMatchObject({ done: false, left: -17 });
    postVoucher({ kind: 'pay', date: '2026-05-10', method: '1102', amount: amt, counterAcc: role('itax_pay') });
    expect(tax()).toMatchObject({ done: true, auto: true });
  });

  test("a company's own obligation comes again once it is done", () => {
    const input = { ar: ' رخصة ', en: '', due: '2026-01-31', repeat: 'm' } as const;
    expect(refusal(() => addObligation({ ...input, ar: ' ' }))).toBe('Enter a description');
    expect(refusal(() => addObligation({ ...input, due: '' }))).toBe('Pick the due date');
    addObligation(input);
    const { id = '' } = GS().custom[0] ?? {};
    const dues: string[] = [];
    for (let i = 0; i < 3; i++) {
      // The id contains the due date, so the next occurrence has to be looked up anew after each
      // tick.
      const next = gvObligations('2026-02-01', 90).find(({ cid }) => cid === id);
      dues.push(next?.due ?? '');
      toggleDone(next?.id ?? '');
    }
    // Each date is counted from the one before: 31 January shortens to 28 February, and March then
    // stays on the 28th.
    expect(dues).toEqual(['2026-01-31', '2026-02-28', '2026-03-28']);
    deleteObligation(id);
    expect(listed('custom')).toEqual([]);

    addObligation({ ...input, repeat: '' });
    const once = `c-${GS().custom[0]?.id}-2026-01-31`;
    toggleDone(once);
    // A single obligation that is done stays listed for 40 days after its date, 12 March being the
    // fortieth. Once the tick is removed it shows again, however old it is.
    expect([listed('custom', '2026-03-12'), listed('custom', '2026-03-13')]).toEqual([[`${once} 2026-01-31 done`], []]);
    toggleDone(once);
    expect(listed('custom', '2026-03-13')).toEqual([`${once} 2026-01-31`]);
  });

  test('the required ratio lies between 0 and 100', () => {
    for (const target of [100.5, -1, Number.NaN]) expect(refusal(() => saveTarget(target))).toBe('Ratio must be 0–100');
    saveTarget(100);
    expect(GS()).toMatchObject({ target: 100 });
  });
});

describe('Saudization', () => {
  // In the first row one hire gives 3/11 = 27.3% and two give 4/12 = 33.3%. In the second 7/25 is
  // exactly 28%, which counts as reached. A target of 100 is out of reach while others are
  // employed, and an empty company needs nobody.
  test.each([
    [10, 2, 30, 2],
    [25, 7, 28, 0],
    [10, 2, 100, undefined],
    [3, 3, 100, 0],
    [0, 0, 30, 0],
  ])('%i employees, %i of them Saudis, a target of %i%%: hire %s', (count, weighted, target, need) => {
    expect(hiringNeed({ count, weighted, halves: 0 }, target)).toBe(need);
  });

  test('a low wage counts as half', () => {
    // The wage is 1,500 + 1,500 = 3,000, under 4,000, so the only employee weighs 0.5 and the
    // ratio is 50. Raising that one wage makes it 100, past the target of 80.
    const force = saudization([{ ...sound, basic: 1500 }]);
    expect(force).toMatchObject({ ratio: 50, halves: 1, saudis: 1 });
    expect(raisesNeeded(force, 80)).toBe(1);
    expect(saudization([]).ratio).toBe(0);
  });
});

test('the insurance of a payroll is compared with the rates, and the invoice with the payroll', () => {
  open('SA', {}, { basic: 1000, housing: 200 }, { nat: 'IN' }, { basic: 60000 });
  const run = postPayroll(preparePayroll('2026-04').id);
  const [first] = run.lines;
  // Shifts the posted share by a few hundredths to show that a small deviation from the rate is
  // already flagged.
  if (first) first.gosiEe += 0.06;
  expect(gvGosiRows(run).map(({ base, capped, flag }) => [base, capped, flag])).toEqual([
    [7500, false, 'Employee share differs from the rate'],
    [1200, false, 'Contributory wage under 1,500'],
    [7500, false, ''],
    [45000, true, ''],
  ]);
  // The last row of the sheet is the total, and its fifth cell adds the contributory wages after
  // the cap: 7,500 + 1,200 + 7,500 + 45,000 = 61,200.
  expect(insuranceSheet(run).rows.at(-1)?.cells.slice(4, 5)).toEqual([61200]);

  for (const typed of ['-1', 'abc']) expect(refusal(() => saveInvoiceAmount(run.id, typed))).toBe('Enter a valid amount');
  saveInvoiceAmount(run.id, '1612.505');
  expect(run.gosiInv).toBe(1612.51);
  saveInvoiceAmount(run.id, '');
  // Clearing leaves null rather than 0, so the comparison counts the invoice as not yet entered.
  expect(run.gosiInv).toBeNull();
});

test('lines that the bank would reject are found before the salary file is exported', () => {
  // The first employee, e1, is sound and must not be reported; the others have a wrong IBAN
  // checksum, no ID number and a wrong check digit. Posting the payroll succeeds all the same, and
  // the lines are found afterwards.
  open('SA', {}, { iban: 'SA0380000000608010167518' }, { idNo: '' }, { idNo: '1012345673' });
  const run = postPayroll(preparePayroll('2026-04').id);
  expect(rejectedLines(run).map(({ id }) => id)).toEqual(['e2', 'e3', 'e4']);
});
