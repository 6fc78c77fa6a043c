import type { Named } from '../kernel/texts.ts';
import { allPerms, isRight, type Right } from '../ledger/rights.ts';

/** The built-in roles and the approval rules, shared by page and server. */

export interface Role extends Named {
  id: string;
  perms: Right[];
  /** Cannot be deleted. */
  system?: boolean;
}

const views = (...without: Right[]): Right[] => allPerms().filter((right) => right.endsWith('.view') && !without.includes(right));

export const defaultRoles = (): Role[] => [
  { id: 'admin', ar: 'مدير النظام', en: 'System administrator', perms: allPerms(), system: true },
  {
    id: 'cfo',
    ar: 'المدير المالي',
    en: 'Finance manager',
    perms: allPerms().filter((right) => right !== 'users.manage'),
    system: true,
  },
  {
    id: 'accountant',
    ar: 'محاسب',
    en: 'Accountant',
    perms: [
      ...views('audit.view'),
      ...(['sales', 'purch', 'inv', 'assets', 'hr', 'gl'] as const).map((mod): Right => `${mod}.create`),
      'sales.post',
      'purch.post',
      'inv.post',
    ],
  },
  { id: 'sales', ar: 'موظف مبيعات', en: 'Sales officer', perms: ['dash.view', 'sales.view', 'sales.create', 'inv.view'] },
  {
    id: 'store',
    ar: 'أمين مستودع',
    en: 'Storekeeper',
    perms: ['inv.view', 'inv.create', 'inv.post', 'purch.view', 'sales.view'],
  },
  {
    id: 'hr',
    ar: 'مسؤول الموارد البشرية',
    en: 'HR officer',
    perms: ['dash.view', 'hr.view', 'hr.create', 'hr.post', 'hr.cancel'],
  },
  { id: 'auditor', ar: 'مراجع / مدقق', en: 'Auditor (read only)', perms: views() },
];

/** Adds the right to view each module of which another right is given. */
export const withViews = (rights: readonly Right[]): Right[] => [
  ...new Set([...rights, ...rights.map((right) => `${right.split('.')[0]}.view`).filter(isRight)]),
];

/** Whether a role has a right. Administrators have every right. */
export const roleCan = (role: Role | undefined, right: Right): boolean =>
  !!role && (role.id === 'admin' || role.perms.includes(right));

export type ApprovalType = 'sale' | 'cn' | 'rcpt' | 'bill' | 'pay' | 'grn' | 'dn' | 'trn' | 'adj' | 'jv' | 'payroll';

/** The amount from which a document type needs an approval, and who may approve. */
export interface ApprovalRule {
  type: ApprovalType;
  enabled: boolean;
  min: number;
  /** Ids of the roles that may approve. */
  roles: string[];
}

export const defaultRules = (): ApprovalRule[] =>
  (
    [
      ['sale', true, 100000],
      ['cn', true, 0],
      ['rcpt', false, 0],
      ['bill', true, 50000],
      ['pay', true, 10000],
      ['grn', false, 0],
      ['dn', false, 0],
      ['trn', false, 0],
      ['adj', true, 0],
      ['jv', true, 0],
      ['payroll', true, 0],
    ] as const
  ).map(([type, enabled, min]) => ({ type, enabled, min, roles: ['cfo', 'admin'] }));

/** Rules for books in which nothing waits for approval. */
export const rulesOff = (): ApprovalRule[] => defaultRules().map((rule) => ({ ...rule, enabled: false }));

/** The user name of the administrator of the operator's own books. No other account can take it. */
export const BOOKS_ADMIN = '@books';
