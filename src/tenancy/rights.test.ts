/*
 * Checks which right a click needs and what each role may do, with the real modules and screens
 * installed in the local edition. Each test starts from a fresh company with the default roles and
 * one receipt, `in`. `permForAction` tells the right that an element asks for, while `can` and the
 * route functions answer for the user that `as` signs in.
 */
import { beforeAll, beforeEach, expect, test, vi } from 'vitest';
import { S, setCURU, setDOC, type User } from '../kernel/state.ts';
import { openCompany } from '../ledger/testing/testing.ts';
import { LOCAL } from '../local/edition.ts';
import { loadAllScreens } from '../shell/on-demand.ts';
import { setEdition } from './edition.ts';
import { can, canRoute, firstRoute, permForAction } from './rights.ts';
import { defaultRoles } from './roles.rules.ts';

/**
 * Only the role matters to the rights, so the other fields stay empty. A role that does not exist
 * is allowed, and gives no rights.
 */
const as = (role: string): void => setCURU({ id: 'u', username: 'u', ar: '', en: '', email: '', role } as User);

beforeAll(async () => {
  // Some modules listen to the page from the start.
  vi.stubGlobal('document', new EventTarget());
  vi.stubGlobal('window', new EventTarget());
  // Imported only now, because a static import would run the modules before the stubs above are in
  // place.
  const { installAll } = await import('../app/modules.ts');
  setEdition(LOCAL);
  installAll(LOCAL);
  await loadAllScreens();
});

// Tests change roles, sales and requests, so the company is opened anew for each.
beforeEach(() => {
  openCompany((d) => {
    d.roles = defaultRoles();
    d.vouchers = [{ id: 'in', kind: 'rcpt' }] as typeof d.vouchers;
  });
});

// Odd input has its own rows. The kind `constructor` must not be found on the prototype of `MK`
// and falls back to `gl`; the voucher `gone` has no kind and so counts as a payment, giving
// `purch.cancel`.
test.each([
  ['salesave', {}, 'sales.create'],
  ['mnew', { k: 'supplier' }, 'purch.create'],
  ['mdel', { k: 'constructor' }, 'gl.cancel'],
  ['newvoucher', { k: 'rcpt' }, 'sales.create'],
  ['newvoucher', { k: 'pay' }, 'purch.create'],
  ['vedit', { id: 'in' }, 'sales.edit'],
  ['vdup', { id: 'in' }, 'sales.create'],
  ['vcancel', { id: 'gone' }, 'purch.cancel'],
  ['vview', { id: 'in' }, 'sales.view'],
  ['billview', {}, 'purch.view'],
  ['faconv', {}, 'gl.create'],
  ['faconvgo', {}, 'gl.create'],
  ['go', { r: 'reports' }, 'reports.view'],
  ['aprok', {}, undefined],
  ['constructor', {}, undefined],
])('a click on %s %o needs %s', (action, dataset, right) => {
  expect(permForAction(action, { dataset } as unknown as HTMLElement)).toBe(right);
});

test('a document can be opened by those who may view its list, and by the approver of its request', () => {
  S.sales = [{ id: 's1', pending: 'r1' }] as typeof S.sales;
  S.requests = [{ id: 'r1', type: 'sale', status: 'pending', by: 'somebody', roles: ['store'] }] as typeof S.requests;
  // The sale points to request `r1` through `pending`, and `r1` names `store` as the approving
  // role; `hr` neither approves it nor may view sales.
  const needed = () => permForAction('saleview', { dataset: { id: 's1' } } as unknown as HTMLElement);
  as('hr');
  expect(needed()).toBe('sales.view');
  as('store');
  expect(needed()).toBeUndefined();
});

test('saving a voucher needs the right to edit once it is posted; what cannot be told needs none', () => {
  // The element has no `dataset`, so `newvoucher` cannot read its kind and throws, which
  // `permForAction` turns into undefined. `vsave` still gets an answer, since it goes by the open
  // document.
  const needed = (action: string) => permForAction(action, {} as HTMLElement);
  setDOC({ kind: 'rcpt', lines: [] });
  expect(needed('vsave')).toBe('sales.create');
  setDOC({ kind: 'pay', editId: 'v1', lines: [] });
  expect(needed('vsave')).toBe('purch.edit');
  expect(needed('newvoucher')).toBeUndefined();
});

test('an administrator may do everything, somebody without a role nothing but read the approvals', () => {
  // The first default role is the administrator. With its list emptied, only the comparison of the
  // role's id with `admin` can still grant a right.
  Object.assign(S.roles[0] as object, { perms: [] });
  as('admin');
  expect([can('sales.post'), firstRoute()]).toEqual([true, 'dash']);
  // @ts-expect-error The compiler refuses a right that does not exist: an administrator would never notice it.
  expect(can('assets.edit')).toBe(true);
  as('gone');
  expect([can('dash.view'), canRoute('users'), canRoute('approvals'), firstRoute()]).toEqual([false, false, true, 'approvals']);
  setCURU(null);
  expect(can('dash.view')).toBe(false);
});
