/*
 * Checks that master records count as in use through references nested in the lines of other
 * records, not just through fields at their top level. Each test opens a company, saves records
 * through the ledger's own functions and then asks the lookups, which read the shared state `S`.
 */
import { expect, test } from 'vitest';
import { S } from '../../kernel/state.ts';
import { saveSale } from '../documents/sales.ts';
import { preparePayroll } from '../payroll/payroll.ts';
import { saveJournalDraft } from '../posting/posting.ts';
import { openCompany } from '../testing/testing.ts';
import { contactInUse, itemCatInUse, projectInUse } from './references.ts';

test('a record that only the line of a draft names is in use', () => {
  openCompany();
  const used = () => [contactInUse('sup'), projectInUse('P1'), itemCatInUse('GEN')];
  expect(used()).toEqual([false, false, true]);
  // An item without a category counts under `GEN`, so only an empty item list frees that category.
  S.items.length = 0;
  saveJournalDraft({ date: '2026-07-01', lines: [{ acc: '2101', dr: 1, cr: 0, proj: '', cc: '', ct: 'sup', note: '' }] });
  saveSale({ ct: 'cust', date: '2026-07-01', lines: [{ desc: 'x', qty: 1, price: 1, tax: 'S', acc: '4101', proj: 'P1' }] });
  expect(used()).toEqual([true, true, false]);
});

test('a project stays while a prepared payroll charges it, though its employee has left it', () => {
  openCompany((d) =>
    d.employees.push({ id: 'e1', code: 'E-1', ar: 'سالم', en: 'Salem', basic: 100, dept: 'project', proj: 'P1' }),
  );
  preparePayroll('2026-07');
  // With the employee's own reference cleared, `payrolls` at `lines.proj` is what still holds
  // `P1`.
  Object.assign(S.employees[0] ?? {}, { proj: '' });
  expect(projectInUse('P1')).toBe(true);
});
