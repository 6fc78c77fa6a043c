import { operation } from '../kernel/operation.ts';
import { CURU, S, STAFF, type User } from '../kernel/state.ts';
import { L } from '../kernel/texts.ts';
import { voucher } from '../ledger/lookups.ts';
import type { DocumentModule, Right } from '../ledger/rights.ts';
import { ACT_PERM, type ActionRight } from '../shell/registries.ts';
import { ROUTES } from '../shell/routes.ts';
import { type Role, roleCan } from './roles.rules.ts';

/** The rights of the signed-in user. The server checks them again. */

/** The right to open a route; routes without an entry are open to everybody. */
export const ROUTE_PERM: Record<string, Right | null> = { approvals: null };

/** The module whose rights protect a kind of master record; `gl` for kinds without an entry. */
export const MK: Record<string, DocumentModule> = {
  customer: 'sales',
  supplier: 'purch',
  item: 'inv',
  warehouse: 'inv',
  itemcat: 'inv',
  employee: 'hr',
  project: 'gl',
  assetcat: 'assets',
};

function enter(right: Right, names: string): void {
  for (const name of names.split(' ')) ROUTE_PERM[name] = right;
}

enter('dash.view', 'dash');
enter('sales.view', 'customers sales credits receipts');
enter('purch.view', 'suppliers bills payments');
enter('inv.view', 'items stock grn dn transfers adjust warehouses item-cats');
enter('assets.view', 'assets depreciation asset-cats');
enter('hr.view', 'employees payroll');
enter('gl.view', 'accounts journal projects vat');
enter('reports.view', 'reports');
enter('setup.view', 'setup');
enter('users.manage', 'users companies');
enter('audit.view', 'audit');

/** The right for an action on the kind of master record in `data-k`. */
export const ofMaster =
  (action: 'view' | 'create' | 'cancel'): ActionRight =>
  ({ dataset: { k = '' } }) =>
    `${(Object.hasOwn(MK, k) && MK[k]) || 'gl'}.${action}`;

const viewOrCreate =
  (module: DocumentModule): ActionRight =>
  ({ dataset }) =>
    `${module}.${dataset['id'] ? 'view' : 'create'}`;

/** The rights for actions that open the record in `data-id`, or begin a new one when there is none. */
export const ofRecord = {
  sales: viewOrCreate('sales'),
  inv: viewOrCreate('inv'),
  hr: viewOrCreate('hr'),
  gl: viewOrCreate('gl'),
};

/** The module whose rights protect receipts or payments. */
export const moduleOfVoucher = (kind: string | undefined): 'sales' | 'purch' => (kind === 'rcpt' ? 'sales' : 'purch');

/** The right for an action on the voucher in `data-id`. */
export const ofVoucher =
  (action: 'view' | 'create' | 'edit' | 'cancel'): ActionRight =>
  ({ dataset }) =>
    `${moduleOfVoucher(voucher(dataset['id'])?.kind)}.${action}`;

export const roleOf = (user: User | null = CURU): Role | undefined => S?.roles?.find((role) => role.id === user?.role);

/** Accountants work as administrators, but the client manages its own users. */
export const can = (right: Right): boolean => !!CURU && roleCan(roleOf(), right) && !(STAFF && right === 'users.manage');

/** Whether the user has a right to change anything. The server takes no records from others. */
export const mayChange = (): boolean => {
  const role = roleOf();
  return role?.id === 'admin' || !!role?.perms.some((right) => !right.endsWith('.view'));
};

export const canRoute = operation('canRoute', (route: string): boolean => {
  const right = Object.hasOwn(ROUTE_PERM, route) ? ROUTE_PERM[route] : null;
  return !right || can(right);
});

/** The route that opens when the requested one isn't allowed. */
export const firstRoute = (): string => [...ROUTES.keys()].find((route) => canRoute(route)) ?? 'approvals';

/** The right that a click on this element needs, if any. */
export function permForAction(action: string, element: HTMLElement): Right | undefined {
  const entry = Object.hasOwn(ACT_PERM, action) ? ACT_PERM[action] : undefined;
  if (typeof entry !== 'function') return entry ?? undefined;
  try {
    return entry(element);
  } catch {
    return undefined;
  }
}

/** Why the user may not do something, with the administrators who can give the right. */
export function withoutRight(
  ar = 'لا تملك صلاحية لهذا الإجراء',
  en = 'You do not have permission for this action',
): [ar: string, en: string] {
  const admins = (S?.users ?? []).filter((user) => user.role === 'admin' && user.active !== false).slice(0, 2);
  const names = (pick: (user: User) => string | undefined): string => admins.map(pick).filter(Boolean).join(' / ');
  const [namesAr, namesEn] = [names((user) => user.ar || user.en), names((user) => user.en || user.ar)];
  return [
    `${ar}. اطلبها من مدير النظام${namesAr && `: ${namesAr}`}`,
    `${en}. Ask your administrator${namesEn && `: ${namesEn}`}`,
  ];
}

export const NO_RIGHT = (): string => L(...withoutRight());

/** Greys out the buttons of actions that the user may not run. The tooltip says why, and so does a press. */
export function applyPerms(root: Element | null): void {
  if (!CURU || !root) return;
  for (const button of root.querySelectorAll<HTMLButtonElement>('button[data-a]')) {
    const right = permForAction(button.dataset['a'] as string, button);
    if (!right || can(right)) continue;
    button.ariaDisabled = 'true';
    button.title = NO_RIGHT();
  }
}
