import { S } from '../kernel/state.ts';
import { fail, nm } from '../kernel/texts.ts';
import { TYPES } from './chart.ts';
import type {
  Account,
  AssetCategory,
  Bill,
  Contact,
  Employee,
  FixedAsset,
  Item,
  ItemCategory,
  JournalEntry,
  PayrollRun,
  Project,
  Sale,
  StockDoc,
  Voucher,
  Warehouse,
} from './records.ts';

/** Records of the open company by id; each gives the first match, or nothing. */
const byId = <T extends { id: string }>(list: readonly T[], id: string | null | undefined): T | undefined =>
  id ? list.find((one) => one.id === id) : undefined;

type Id = string | null | undefined;
export const contact = (id: Id): Contact | undefined => byId(S.contacts, id);
export const item = (id: Id): Item | undefined => byId(S.items, id);
export const wh = (id: Id): Warehouse | undefined => byId(S.warehouses, id);
export const project = (id: Id): Project | undefined => byId(S.projects, id);
export const employee = (id: Id): Employee | undefined => byId(S.employees, id);
export const assetCat = (id: Id): AssetCategory | undefined => byId(S.assetCats, id);
export const itemCat = (id: Id): ItemCategory | undefined => byId(S.itemCats, id);
export const entry = (id: Id): JournalEntry | undefined => byId(S.entries, id);
export const sale = (id: Id): Sale | undefined => byId(S.sales, id);
export const bill = (id: Id): Bill | undefined => byId(S.bills, id);
export const voucher = (id: Id): Voucher | undefined => byId(S.vouchers, id);
export const stockDoc = (id: Id): StockDoc | undefined => byId(S.stockDocs, id);
export const asset = (id: Id): FixedAsset | undefined => byId(S.assets, id);
export const payrollRun = (id: Id): PayrollRun | undefined => byId(S.payrolls, id);

export const acc = (code: Id): Account | undefined => (code ? S.accounts.find((one) => one.code === code) : undefined);

/** The code of the account that carries a system role. Posting rules find their accounts by role, never by code. */
export function role(name: string): string {
  const found = S.accounts.find((one) => one.role === name);
  return found ? found.code : fail(`حساب النظام غير موجود: ${name}`, `Missing system account: ${name}`);
}

export const nbOf = (code: string): 'dr' | 'cr' => {
  const found = acc(code);
  return found ? TYPES[found.type].nb : 'dr';
};

export const children = (code: string): Account[] => S.accounts.filter((one) => one.parent === code);

/** The codes of every account below, a child before its own descendants. */
export function descendants(code: string): string[] {
  const below = new Map<string | null, string[]>();
  for (const one of S.accounts) {
    const siblings = below.get(one.parent);
    if (siblings) siblings.push(one.code);
    else below.set(one.parent, [one.code]);
  }
  const walk = (at: string): string[] => (below.get(at) ?? []).flatMap((child) => [child, ...walk(child)]);
  return walk(code);
}

export const accLabel = (code: string): string => {
  const found = acc(code);
  return found ? `${code} · ${nm(found)}` : code;
};

/** The cash and bank accounts that receipts and payments may use. */
export const cashAccounts = (): Account[] => S.accounts.filter((one) => one.cash && one.postable && one.active);

export const postableAccounts = (filter: (account: Account) => boolean = () => true): Account[] =>
  S.accounts.filter((one) => one.postable && one.active && filter(one)).sort((a, b) => (a.code < b.code ? -1 : 1));
