import { listOf, S } from '../kernel/state.ts';
import { fail, nm } from '../kernel/texts.ts';
import { type AnyRecord, type Books, booksOf, type ListName, type RecordOf } from './books.ts';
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

type Id = string | null | undefined;

/**
 * Finds records by a key that they keep. Their places are remembered, so that thousands of documents
 * can be posted at once. Lists grow at their end; when a record has left one, the places are noted anew.
 */
function finder<K extends string>(key: K): <T extends Record<K, string>>(list: readonly T[], wanted: Id) => T | undefined {
  const noted = new WeakMap<readonly object[], { places: Map<string, number>; upTo: number }>();
  return (list, wanted) => {
    if (!wanted) return undefined;
    const index = noted.get(list) ?? { places: new Map<string, number>(), upTo: 0 };
    noted.set(list, index);
    for (; index.upTo < list.length; index.upTo++) {
      const own = list[index.upTo]?.[key] ?? '';
      if (!index.places.has(own)) index.places.set(own, index.upTo);
    }
    const place = index.places.get(wanted);
    const held = place === undefined ? undefined : list[place];
    if (held?.[key] === wanted) return held;
    if (held || index.upTo > list.length) noted.delete(list);
    return list.find((one) => one[key] === wanted);
  };
}

const byId = finder('id');
const byCode = finder('code');

/** Records of the open company; each gives the first match, or nothing. */
export const contact = (id: Id): Readonly<Contact> | undefined => byId(S.contacts, id);
export const item = (id: Id): Readonly<Item> | undefined => byId(S.items, id);
export const wh = (id: Id): Readonly<Warehouse> | undefined => byId(S.warehouses, id);
export const project = (id: Id): Readonly<Project> | undefined => byId(S.projects, id);
export const employee = (id: Id): Readonly<Employee> | undefined => byId(S.employees, id);
export const assetCat = (id: Id): Readonly<AssetCategory> | undefined => byId(S.assetCats, id);
export const itemCat = (id: Id): Readonly<ItemCategory> | undefined => byId(S.itemCats, id);
export const entry = (id: Id): Readonly<JournalEntry> | undefined => byId(S.entries, id);
export const sale = (id: Id): Readonly<Sale> | undefined => byId(S.sales, id);
export const bill = (id: Id): Readonly<Bill> | undefined => byId(S.bills, id);
export const voucher = (id: Id): Readonly<Voucher> | undefined => byId(S.vouchers, id);
export const stockDoc = (id: Id): Readonly<StockDoc> | undefined => byId(S.stockDocs, id);
export const asset = (id: Id): Readonly<FixedAsset> | undefined => byId(S.assets, id);
export const payrollRun = (id: Id): Readonly<PayrollRun> | undefined => byId(S.payrolls, id);

export const acc = (code: Id): Readonly<Account> | undefined => byCode(S.accounts, code);

/** The open company as the rules read it, always as it is now. */
export const openBooks: Books = {
  get settings() {
    return S.settings;
  },
  find: <L extends ListName>(list: L, key: string) =>
    (list === 'accounts' ? acc(key) : byId(listOf<AnyRecord & { id: string }>(S, list), key)) as
      | Readonly<RecordOf<L>>
      | undefined,
  role: (name) => S.accounts.find((account) => account.role === name)?.code,
  sum: (name, key) => booksOf(S).sum(name, key),
};

/** The code of the account that carries a system role. Posting rules find their accounts by role, never by code. */
export const role = (name: string, books: Books = openBooks): string =>
  books.role(name) ?? fail(`حساب النظام غير موجود: ${name}`, `Missing system account: ${name}`);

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

/** Sorts records by their codes. */
export const inCodeOrder = (a: { code: string }, b: { code: string }): number => (a.code < b.code ? -1 : 1);

export const postableAccounts = (filter: (account: Account) => boolean = () => true): Account[] =>
  S.accounts.filter((one) => one.postable && one.active && filter(one)).sort(inCodeOrder);
