import type { Named } from '../../kernel/texts.ts';
import { ANY_MODULE, COLLECTIONS, gateOf } from '../../ledger/posting/collections.ts';
import { BROUGHT } from '../../ledger/posting/imported-balances.ts';
import type { DocumentModule, ModuleOrRight } from '../../ledger/rights.ts';
import { ACCOUNTS_IN, NAMED, type Place } from '../../ledger/rules/references.ts';
import { addUnique } from '../../ledger/rules/unique-keys.ts';
import { type ApprovalRule, type ApprovalType, type Role, roleCan } from '../roles.rules.ts';
import type { GatedList } from './needed-approval.rules.ts';

/**
 * Approval requests. Each company has its own; they are never deleted. Of payments to an employee, most users get neither
 * amount nor description nor payload, see `isPrivate`.
 */
export interface ApprovalRequest {
  id: string;
  no: string;
  type: ApprovalType;
  amount: number;
  desc: string;
  /** The id of the draft to post, if there is one. */
  ref: string | null;
  /** The ids of further drafts of an import, which are decided together with the first. */
  along?: string[];
  /** The parties whose balances an import brings with its invoices or bills, each with its number among the imports. */
  brings?: string[];
  /** Otherwise the input of the posting. */
  payload: unknown;
  /** The action that opens the payload in its editor again after a rejection. */
  editor?: string;
  by: string;
  at: string;
  status: 'pending' | 'approved' | 'rejected' | 'withdrawn';
  /** Roles that may decide; null: everybody with the right to post. */
  roles: string[] | null;
  reason: 'rule' | 'perm';
  /** A payment to an employee's own account. */
  staff?: true;
  decidedBy?: string;
  decidedAt?: string;
  note?: string;
  result?: string;
  /** The names of the operator's people who have filed or decided it, by id: they are no users of the company. */
  people?: Record<string, Required<Named>>;
}

/** Whether the server keeps from this user whom the request would pay, how much and why. */
export const isPrivate = (request: ApprovalRequest): boolean => !('amount' in request);

declare module '../../kernel/state.ts' {
  interface CompanyData {
    requests: ApprovalRequest[];
  }
}

COLLECTIONS.push({ name: 'requests', key: 'id', numbered: 'no', counters: ['apr'], modules: ANY_MODULE });

/** The balances that an import has brought with a request, until somebody rejects it. */
export const broughtWith = ({ status, brings = [] }: Readonly<ApprovalRequest>): readonly string[] =>
  status === 'pending' || status === 'approved' ? brings : [];

addUnique('brought', { entries: ({ brings = [] }) => brings, requests: broughtWith }, () => BROUGHT);

/** A waiting request holds the receipt, payment or stock document that it will post. */
const inRequest = (path: string): Place => ['requests', `payload.${path}`, ({ status }) => status === 'pending'];
NAMED.contacts.push(inRequest('ct'));
NAMED.items.push(inRequest('lines.item'));
NAMED.warehouses.push(inRequest('wh'), inRequest('wh2'));
NAMED.projects.push(inRequest('proj'), inRequest('lines.proj'));
ACCOUNTS_IN.push(...['method', 'counterAcc', 'lines.acc', 'adjAcc'].map(inRequest));

interface RequestType extends Required<Named> {
  /** The module whose rights it takes. */
  module: DocumentModule;
  /** Where its records are. */
  list: GatedList;
}

/** The kinds of document that may need an approval. */
export const RTYPES: Record<ApprovalType, RequestType> = {
  sale: { ar: 'فاتورة مبيعات', en: 'Sales invoice', module: 'sales', list: 'sales' },
  cn: { ar: 'إشعار دائن', en: 'Credit note', module: 'sales', list: 'sales' },
  rcpt: { ar: 'سند قبض', en: 'Receipt voucher', module: 'sales', list: 'vouchers' },
  bill: { ar: 'فاتورة مورد', en: 'Supplier bill', module: 'purch', list: 'bills' },
  pay: { ar: 'سند صرف', en: 'Payment voucher', module: 'purch', list: 'vouchers' },
  grn: { ar: 'استلام بضاعة', en: 'Goods receipt', module: 'inv', list: 'stockDocs' },
  dn: { ar: 'تسليم بضاعة', en: 'Delivery note', module: 'inv', list: 'stockDocs' },
  trn: { ar: 'تحويل مخزني', en: 'Stock transfer', module: 'inv', list: 'stockDocs' },
  adj: { ar: 'تسوية جرد', en: 'Stock adjustment', module: 'inv', list: 'stockDocs' },
  jv: { ar: 'قيد يومية يدوي', en: 'Manual journal', module: 'gl', list: 'entries' },
  payroll: { ar: 'مسير رواتب', en: 'Payroll run', module: 'hr', list: 'payrolls' },
};

/** Vouchers and stock documents have no draft: a request holds what it will post. */
export const hasDrafts = (type: ApprovalType): boolean => !['vouchers', 'stockDocs'].includes(RTYPES[type].list);

/** The ids of the drafts that a request posts. */
export const draftIds = ({ ref, along = [] }: Pick<ApprovalRequest, 'ref' | 'along'>): string[] => (ref ? [ref, ...along] : []);

/** The names under which one of the operator's people works in a company. */
export function serviceNames({ username, ar = '', en = '' }: { username: string } & Named): Required<Named> {
  const name = ar || username;
  return { ar: `${name} · ترقل`, en: `${en || name} · Tarqel` };
}

/** Whether a rule names the role as an approver of documents of the module. */
export const approvesIn = (module: ModuleOrRight, role: Role | undefined, rules: readonly ApprovalRule[]): boolean =>
  rules.some((rule) => RTYPES[rule.type]?.module === module && rule.roles.includes(role?.id ?? ''));

/** Somebody who wants to decide a request. */
interface Decider {
  id: string;
  role: Role | undefined;
  /** The approval rules in force. */
  rules: readonly ApprovalRule[];
}

/**
 * Whether this user may decide the request. Own requests are excluded, except for administrators when the company allows it.
 * A role that the request names must still be able to post: by its own right, or because a rule names it. When the request
 * names none, but a rule covers its document by now, that rule says who decides.
 */
export function mayDecide(
  request: ApprovalRequest,
  { id, role, rules }: Decider,
  allowAdminSelf: boolean,
  rule: ApprovalRule | undefined,
): boolean {
  const { module } = RTYPES[request.type];
  const admin = role?.id === 'admin';
  if (request.by === id && !(admin && allowAdminSelf)) return false;
  const mayPost = roleCan(role, `${module}.post`);
  const roles = request.roles ?? rule?.roles;
  if (!roles || admin) return mayPost;
  return roles.includes(role?.id ?? '') && (mayPost || approvesIn(module, role, rules));
}

/** Whether this user may withdraw the request: its author, while still allowed to create the document, and administrators. */
export function mayWithdraw({ type, by, payload }: ApprovalRequest, { id, role }: Pick<Decider, 'id' | 'role'>): boolean {
  const { module, list } = RTYPES[type];
  return role?.id === 'admin' || (by === id && roleCan(role, `${gateOf(list, payload ?? {}) ?? module}.create`));
}
