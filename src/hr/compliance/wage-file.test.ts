/*
 * Runs a payroll for three employees in a test company and compares the resulting sheet with
 * amounts worked out by hand.
 */
import { expect, test } from 'vitest';
import { preparePayroll } from '../../ledger/payroll/payroll.ts';
import { setDeduction } from '../../ledger/payroll/payroll-run.ts';
import { openCompany } from '../../ledger/testing/testing.ts';
import { wageFile } from './wage-file.ts';

// The three differ in one point each: an IBAN typed with spaces, a bank code without a known bank,
// and no identity number.
test('the wage file has a row for everybody, with the bank of the IBAN, and names who lacks data', () => {
  openCompany((d) => {
    const staff = { en: '', nat: 'IN', housing: 500, transport: 100, other: 50, active: true };
    d.employees.push(
      { ...staff, id: 'a', code: 'E-001', ar: 'سالم', basic: 1000, idNo: '2123456789', iban: 'SA03 8000 0000 6080 1016 7519' },
      { ...staff, id: 'b', code: 'E-002', ar: 'نورة', basic: 2000, idNo: '1123456789', iban: 'SA0340000000608010167519' },
      { ...staff, id: 'c', code: 'E-003', ar: 'ماريا', basic: 3000, iban: 'SA0310000000608010167519' },
    );
    d.hrSet = { mol: '7-123' };
  });
  const run = preparePayroll('2026-07');
  // The deduction needs the id of the prepared run, so it comes after it.
  setDeduction(run.id, 'a', 200);
  const { sheet, missing } = wageFile(run);
  expect(missing).toEqual(['ماريا']);
  expect(sheet.sub).toBe('Establishment no. 7-123   ·   Employees 3');
  // The first three columns are left out. Transport and other pay are joined, so the first net
  // amount is 1000 + 500 + 150 - 200 = 1450, and the last row holds the totals.
  expect(sheet.rows.map(({ cells }) => cells.slice(3))).toEqual([
    ['RJHI', 'SA0380000000608010167519', 1000, 500, 150, 200, 1450],
    ['', 'SA0340000000608010167519', 2000, 500, 150, 0, 2650],
    ['NCBK', 'SA0310000000608010167519', 3000, 500, 150, 0, 3650],
    ['', '', 6000, 1500, 450, 200, 7750],
  ]);
});
