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

/** The right that an action needs, or how to find it from the element that was clicked. */
export const ACT_PERM: Record<string, string | ((element: HTMLElement) => string | undefined)> = {};

const enter = (
  table: Record<string, string | null | ((element: HTMLElement) => string | undefined)>,
  right: string,
  names: string,
): void => {
  for (const name of names.split(' ')) table[name] = right;
};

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

export const curUser = (): User | null => CURU;

export const roleOf = (user: User | null = CURU): Role | undefined => S?.roles?.find((role) => role.id === user?.role);

export const can = (right: string): boolean => !!CURU && roleCan(roleOf(), right);

export const canRoute = operation('canRoute', (route: string): boolean => {
  const right = Object.hasOwn(ROUTE_PERM, route) ? ROUTE_PERM[route] : null;
  return !right || can(right);
});

/** The route to show when the wanted one is not allowed. */
export const firstRoute = (): string => [...ROUTES.keys()].find((route) => canRoute(route)) ?? 'approvals';

const kindOf = (element: HTMLElement): string => {
  const kind = element.dataset['k'] ?? '';
  return Object.hasOwn(MK, kind) ? (MK[kind] as string) : 'gl';
};

/** The right that a click on the element needs; nothing when it needs none. */
export function permForAction(action: string, element: HTMLElement): string | undefined {
  const entry = Object.hasOwn(ACT_PERM, action) ? ACT_PERM[action] : undefined;
  if (typeof entry === 'function') {
    try {
      return entry(element);
    } catch {
      return undefined;
    }
  }
  switch (action) {
    case 'go':
      return ROUTE_PERM[element.dataset['r'] ?? ''] ?? undefined;
    case 'mnew':
    case 'msave':
      return `${kindOf(element)}.create`;
    case 'mdel':
    case 'mdelask':
      return `${kindOf(element)}.cancel`;
    case 'newvoucher':
      return element.dataset['k'] === 'rcpt' ? 'sales.create' : 'purch.create';
    case 'vsave':
      return `${DOC?.kind === 'rcpt' ? 'sales' : 'purch'}.${DOC?.editId ? 'edit' : 'create'}`;
    case 'vedit':
    case 'vdup':
    case 'vcancel':
    case 'vcancelask': {
      const module = voucher(element.dataset['id'])?.kind === 'rcpt' ? 'sales' : 'purch';
      return `${module}.${action === 'vedit' ? 'edit' : action === 'vdup' ? 'create' : 'cancel'}`;
    }
    default:
      return entry;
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
