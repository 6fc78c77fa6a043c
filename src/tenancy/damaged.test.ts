/*
 * Checks that records which break opening or drawing are found, passed over, kept for storage and
 * deleted on request. Each test starts with seven added employees, two of them with an unreadable
 * name, and two sales, one without lines.
 */
import { beforeEach, expect, test, vi } from 'vitest';
import { type CompanyData, S } from '../kernel/state.ts';
import { ensureAllEmpAccounts } from '../ledger/chart.ts';
import { openCompany } from '../ledger/testing/testing.ts';
import { damagedRecords, deleteDamaged, drawSound, openSound, withDamaged } from './damaged.ts';

// Noting damaged records logs the error that led to them.
vi.spyOn(console, 'error').mockImplementation(() => {});

/**
 * Turning an object whose toString is null into text raises a TypeError.
 */
const employee = (n: number) => ({ id: `e${n}`, code: `E-00${n}`, ar: [3, 6].includes(n) ? { toString: null } : 'x', en: 'x' });

beforeEach(() => {
  openCompany((d: CompanyData) => {
    for (let n = 1; n < 8; n++) d.employees.push(employee(n) as never);
    d.sales.push({ id: 's1', lines: [] } as never, { id: 's2' } as never);
  });
});

const found = () => damagedRecords().map(({ list, at }) => `${list} ${at}`);

test('books open without the records on which that fails, which stay stored until they are deleted', () => {
  const before = structuredClone(S.employees.map(({ id }) => id));
  openSound(() => ensureAllEmpAccounts(S));
  expect(found()).toEqual(['employees 2', 'employees 5']);
  expect(S.employees.map(({ id }) => id)).toEqual(['e1', 'e2', 'e4', 'e5', 'e7']);
  // Putting them back at 2 and then at 5 restores the old order.
  expect(withDamaged(S).employees.map(({ id }) => id)).toEqual(before);
  for (const damaged of damagedRecords()) deleteDamaged(damaged);
  expect(withDamaged(S).employees).toHaveLength(5);
});

test('a screen is drawn without the records on which that fails; the books keep them', () => {
  // The notes are module state and outlive a test; opening clears them.
  openSound(() => {});
  const draw = () => S.sales.map((sale) => `${sale.id}: ${sale.lines.length} lines`).join();
  // The second round leaves out the noted sale at once, so it isn't noted twice.
  for (let time = 0; time < 2; time++) expect(drawSound(draw)).toBe('s1: 0 lines');
  expect([found(), S.sales.length, withDamaged(S).sales.length]).toEqual([['sales 1'], 2, 2]);
  for (const damaged of damagedRecords()) deleteDamaged(damaged);
  expect(S.sales.map(({ id }) => id)).toEqual(['s1']);
});

test('what fails for another reason than a record is raised', () => {
  // This fails whichever records are left out, so none is blamed.
  const fault = (): never => {
    throw new TypeError('no record');
  };
  expect(() => drawSound(fault)).toThrow(TypeError);
});
