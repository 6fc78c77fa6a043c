/*
 * Checks the figures of the people tab against a small company. The set-up adds five employees who
 * differ in cost centre, project and dates. One test reads the tab as plain text for a chosen cost
 * centre, the other reads the raw number series behind the small curves.
 */
import { beforeEach, expect, test } from 'vitest';
import { html } from '../kernel/html.ts';
import { S, UI } from '../kernel/state.ts';
import type { Employee, PayrollRun } from '../ledger/records.ts';
import { openCompany } from '../ledger/testing/testing.ts';
import { dashboardCentres, dxCtx } from '../reports/dashboards/dashboard-context.ts';
import { plainText } from '../shell/tables/tables.ts';
import { peopleTab } from './people-tab.ts';

dashboardCentres.wrap('test', () => () => [{ id: 'north', ar: 'North' }]);

beforeEach(() => {
  openCompany((d) => {
    const person = (id: string, more: Partial<Employee>): Employee =>
      ({ id, code: id, ar: id, hire: '2025-07-15', basic: 1000, nat: 'IN', ...more }) as Employee;
    Object.assign(d.projects[0] ?? {}, { cc: 'north' });
    // The last two end and start on either side of 15 July 2026, so neither is active on that day,
    // yet both worked in July.
    d.employees.push(
      person('own', { cc: 'north', nat: 'SA' }),
      person('by project', { proj: 'P1' }),
      person('elsewhere', { proj: 'P1', cc: 'south' }),
      person('left yesterday', { end: '2026-07-14' }),
      person('from tomorrow', { hire: '2026-07-16' }),
    );
  });
});

const figures = (cc: string): string[] => {
  UI.dash = { per: 'ytd', from: '', to: '', anchor: '', cc };
  const { hero, cells } = peopleTab(dxCtx());
  return [hero, ...cells].map(({ k, v, chips = [] }) => plainText(html`${k} ${v} ${chips}`));
};

test('a cost centre has the employees of its own and of its projects', () => {
  expect(figures('')[0]).toMatch(/^Active employees 3 Saudisation \D*33%/);
  // The employee with a cost centre of their own, south, stays out although project P1 belongs to
  // north. That leaves two, one of them Saudi.
  expect(figures('north')[0]).toMatch(/^Active employees 2 Saudisation \D*50%/);
});

test('the course of the headcount counts whoever worked in the month, that of the cost only posted payroll', () => {
  const run = (period: string, status: string) => ({ id: period, period, status, lines: [{ gross: 900, gosiEr: 100 }] });
  S.payrolls.push(run('2026-05', 'posted') as PayrollRun, run('2026-06', 'draft') as PayrollRun);
  UI.dash = { per: 'ytd', from: '', to: '', anchor: '' };
  const { hero, cells } = peopleTab(dxCtx());
  // June has four because one starts on 16 July; July has all five.
  expect(hero.s?.slice(-2)).toEqual([4, 5]);
  // May gives 900 + 100 = 1000, and the June draft adds no point.
  expect(cells[0]?.s).toEqual([1000]);
});
