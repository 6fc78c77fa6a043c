import { operation } from '../kernel/operation.ts';
import { CURU, DOC, S, type User } from '../kernel/state.ts';
import { L } from '../kernel/texts.ts';
import { voucher } from '../ledger/lookups.ts';
import { ROUTES } from '../shell/routes.ts';
import { type Role, roleCan } from './roles.rules.ts';

/** What the signed-in user may open and do. The page shows it; the server tests it again. */

/** The right that a route needs; null or no entry: open to everybody. */
export const ROUTE_PERM: Record<string, string | null> = { approvals: null };

/** The module whose rights guard a kind of master record; a kind without entry belongs to the ledger. */
export const MK: Record<string, string> = {
  customer: 'sales',
  supplier: 'purch',
  item: 'inv',
  warehouse: 'inv',
  itemcat: 'inv',
  employee: 'hr',
  project: 'gl',
  assetcat: 'assets',
};

/** How to find the right that an action needs from the element that was clicked. */
type RightOf = (element: HTMLElement) => string | undefined;

/** The right that an action needs. */
export const ACT_PERM: Record<string, string | RightOf> = {};

function enter<R>(table: Record<string, R>, right: R, names: string): void {
  for (const name of names.split(' ')) table[name] = right;
}

enter(ROUTE_PERM, 'dash.view', 'dash');
enter(ROUTE_PERM, 'sales.view', 'customers sales credits receipts');
enter(ROUTE_PERM, 'purch.view', 'suppliers bills payments');
enter(ROUTE_PERM, 'inv.view', 'items stock grn dn transfers adjust warehouses item-cats');
enter(ROUTE_PERM, 'assets.view', 'assets depreciation asset-cats');
enter(ROUTE_PERM, 'hr.view', 'employees payroll');
enter(ROUTE_PERM, 'gl.view', 'accounts journal projects vat');
enter(ROUTE_PERM, 'reports.view', 'reports');
enter(ROUTE_PERM, 'setup.view', 'setup');
enter(ROUTE_PERM, 'users.manage', 'users companies');
enter(ROUTE_PERM, 'audit.view', 'audit');

enter(ACT_PERM, 'sales.create', 'newsale salesave saleedit saleissue newcn loaddn dninv');
enter(ACT_PERM, 'sales.cancel', 'saledelask saledel');
enter(ACT_PERM, 'purch.create', 'newbill billsave billedit billapprove loadgrn grnbill');
enter(ACT_PERM, 'purch.cancel', 'billdel billvoidask billvoid');
enter(ACT_PERM, 'inv.create', 'newsd sdsave');
enter(ACT_PERM, 'inv.cancel', 'sdcancelask sdcancel');
enter(ACT_PERM, 'assets.create', 'assetnew assetsave assetedit');
enter(ACT_PERM, 'assets.post', 'dispform dispose deprun');
enter(ACT_PERM, 'assets.cancel', 'depcancel assetdelask assetdel');
enter(ACT_PERM, 'hr.create', 'prnew prpost');
enter(ACT_PERM, 'hr.cancel', 'prdel prcancelask prcancel');
enter(ACT_PERM, 'gl.create', 'jenew jesave jeedit jepost accnew accchild accsave faconv faconvgo');
enter(ACT_PERM, 'gl.post', 'vatsettle');
enter(ACT_PERM, 'gl.cancel', 'jedel jerevask jerev accdelask accdel');
enter(ACT_PERM, 'reports.view', 'openrep empgl');
enter(
  ACT_PERM,
  'setup.manage',
  'setcompany setfiscal setlock setunlock settaxes setuae setksa setcountry setcountrygo setgosi setnums backup restore dorestore askreset doreset',
);
enter(ACT_PERM, 'users.manage', 'usernew usersave roleedit rolenew rolesave roledel rulesave');

const ofMaster =
  (action: string): RightOf =>
  ({ dataset: { k = '' } }) =>
    `${Object.hasOwn(MK, k) ? MK[k] : 'gl'}.${action}`;
enter(ACT_PERM, ofMaster('create'), 'mnew msave');
enter(ACT_PERM, ofMaster('cancel'), 'mdel mdelask');

const moduleOf = (voucherKind: string | undefined): string => (voucherKind === 'rcpt' ? 'sales' : 'purch');
const ofVoucher =
  (action: string): RightOf =>
  ({ dataset }) =>
    `${moduleOf(voucher(dataset['id'])?.kind)}.${action}`;
enter(ACT_PERM, ofVoucher('edit'), 'vedit');
enter(ACT_PERM, ofVoucher('create'), 'vdup');
enter(ACT_PERM, ofVoucher('cancel'), 'vcancel vcancelask');
ACT_PERM['newvoucher'] = ({ dataset }) => `${moduleOf(dataset['k'])}.create`;
ACT_PERM['vsave'] = () => `${moduleOf(DOC?.kind)}.${DOC?.editId ? 'edit' : 'create'}`;

ACT_PERM['go'] = ({ dataset }) => ROUTE_PERM[dataset['r'] ?? ''] ?? undefined;

export const curUser = (): User | null => CURU;

export const roleOf = (user: User | null = CURU): Role | undefined => S?.roles?.find((role) => role.id === user?.role);

export const can = (right: string): boolean => !!CURU && roleCan(roleOf(), right);

export const canRoute = operation('canRoute', (route: string): boolean => {
  const right = Object.hasOwn(ROUTE_PERM, route) ? ROUTE_PERM[route] : null;
  return !right || can(right);
});

/** The route to show when the wanted one is not allowed. */
export const firstRoute = (): string => [...ROUTES.keys()].find((route) => canRoute(route)) ?? 'approvals';

/** The right that a click on the element needs; nothing when it needs none, or when it cannot be told. */
export function permForAction(action: string, element: HTMLElement): string | undefined {
  const entry = Object.hasOwn(ACT_PERM, action) ? ACT_PERM[action] : undefined;
  if (typeof entry !== 'function') return entry;
  try {
    return entry(element);
  } catch {
    return undefined;
  }
}

export const NO_RIGHT = (): string => L('لا تملك صلاحية لهذا الإجراء', 'You do not have permission for this action');

/** Disables the buttons that the signed-in user may not use, with the reason as their tooltip. */
export function applyPerms(root: Element | null): void {
  if (!CURU || !root) return;
  for (const button of root.querySelectorAll<HTMLButtonElement>('button[data-a]')) {
    const right = permForAction(button.dataset['a'] as string, button);
    if (!right || can(right)) continue;
    button.disabled = true;
    button.title = NO_RIGHT();
  }
}
