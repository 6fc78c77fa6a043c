/*
 * Tests how `xAcc` finds the account of a role or opens one, with the code that it chooses in each
 * case.
 */
import { expect, test } from 'vitest';
import { S } from '../kernel/state.ts';
import { acc } from './lookups.ts';
import { xAcc } from './role-account.ts';
import { openCompany } from './testing/testing.ts';

const wip = (parent = '11') => xAcc('wip', parent, 'asset', 'إنتاج تحت التشغيل', 'Work in progress');

// Making the account inactive must not open a second one for the role.
test('an account of a role is opened once, at the first free code below its parent', () => {
  openCompany();
  const code = wip();
  expect([code, acc(code)?.parent, wip()]).toEqual(['1109', '11', '1109']);
  Object.assign(acc(code) ?? {}, { active: false });
  expect(wip()).toBe('1109');
});

// Account 11 gets the role but is a header, so 7701 is opened. Codes 8801 to 8899 are then filled,
// which leaves only the suffixed ones.
test('a header with the role does not serve; an unknown parent still gives the code; a full range goes on', () => {
  openCompany((d) => Object.assign(d.accounts.find((account) => account.code === '11') ?? {}, { role: 'wip' }));
  expect([wip('77'), acc('7701')?.parent]).toEqual(['7701', '']);
  const [model] = S.accounts;
  for (let n = 1; n <= 99; n++) S.accounts.push({ ...model, code: `88${String(n).padStart(2, '0')}`, role: null } as never);
  expect([xAcc('a', '88', 'asset', '', ''), xAcc('b', '88', 'asset', '', '')]).toEqual(['8899-1', '8899-2']);
});
