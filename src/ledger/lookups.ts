import { listOf, S } from '../kernel/state.ts';
import { fail, nm } from '../kernel/texts.ts';
import { type AnyRecord, type Books, joined, type ListName, NOTHING, type RecordOf, readerOf, SUMS } from './books.ts';
import { TYPES } from './chart.ts';
import { groupedBy } from './groups.ts';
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
 * Finds records by a key that never changes. Remembers their positions for each list, as posting thousands of documents
 * takes many lookups. Only records that were added are read again, and those behind a deleted one.
 */
function finder<K extends string>(key: K): <T extends Record<K, string>>(list: readonly T[], value: Id) => T | undefined {
  const indexes = new WeakMap<readonly object[], { positions: Map<string, number>; keys: string[] }>();
  return (list, value) => {
    if (!value) return undefined;
    const { positions, keys } = indexes.get(list) ?? { positions: new Map<string, number>(), keys: [] };
    indexes.set(list, { positions, keys });
    while (keys.length && keys.at(-1) !== (list[keys.length - 1]?.[key] ?? '')) {
      const gone = keys.pop() as string;
      if (positions.get(gone) === keys.length) positions.delete(gone);
    }
    while (keys.length < list.length) {
      const own = list[keys.length]?.[key] ?? '';
      if (!positions.has(own)) positions.set(own, keys.length);
      keys.push(own);
    }
    const position = positions.get(value);
    const record = position === undefined ? undefined : list[position];
    if (record?.[key] === value) return record;
    if (record) indexes.delete(list);
    return list.find((other) => other[key] === value);
  };
}

export const byId = finder('id');
const byCode = finder('code');

/** Records of the open company by id. */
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

const withRole = groupedBy((account: Readonly<Account>) => (account.role ? [account.role] : []));

/** The accounts that carry a system role. */
export const accountsFor = (role: string): readonly Readonly<Account>[] => withRole(S.accounts, role);

type Grouped = ReturnType<typeof groupedBy<AnyRecord>>;

/** For each sum and list, the records by the keys that they count towards. */
const counted = new Map<string, Grouped>();

function countedIn(name: string, list: string, read: (record: AnyRecord) => Iterable<readonly [string, number]>): Grouped {
  const place = joined(name, list);
  const found = counted.get(place) ?? groupedBy((record: AnyRecord) => [...read(record)].map(([key]) => key));
  counted.set(place, found);
  return found;
}

/** A sum of the open books, from the records that count towards the key. */
function openSum(name: string, key: string): number {
  let total = 0;
  for (const [list, records] of Object.entries(S)) {
    const read = Array.isArray(records) && readerOf(SUMS.get(name) ?? {}, list);
    if (!read) continue;
    for (const record of countedIn(name, list, read)(records, key))
      for (const [own, amount] of read(record)) if (own === key) total += amount;
  }
  return Math.abs(total) < NOTHING ? 0 : total;
}

/** `Books` of the open company. Always up to date. */
export const openBooks: Books = {
  get settings() {
    return S.settings;
  },
  find: <L extends ListName>(list: L, key: string) =>
    (list === 'accounts' ? acc(key) : byId(listOf<AnyRecord & { id: string }>(S, list), key)) as
      | Readonly<RecordOf<L>>
      | undefined,
  role: (name) => accountsFor(name)[0]?.code,
  sum: openSum,
};

/** The code of the account that carries a system role. Posting rules find their accounts by role, never by code. */
export const role = (name: string, books: Books = openBooks): string =>
  books.role(name) ?? fail(`حساب النظام غير موجود: ${name}`, `Missing system account: ${name}`);

export const nbOf = (code: string): 'dr' | 'cr' => {
  const found = acc(code);
  return found ? TYPES[found.type].nb : 'dr';
};

const withParent = groupedBy(({ parent }: Readonly<Account>) => [parent ?? '']);

/** The accounts directly below one; for an empty code those on top. */
export const children = (code: string): readonly Readonly<Account>[] => withParent(S.accounts, code);

/** Whether a record is `first` or one of its ancestors. Also ends if the stored records form a loop. */
export function isAbove(id: string, first: string | undefined, parentOf: (id: string) => string | undefined): boolean {
  const visited = new Set<string>();
  for (let at = first; at && !visited.has(at); at = parentOf(at)) {
    if (at === id) return true;
    visited.add(at);
  }
  return false;
}

/** The codes of every account below, a child before its own descendants. */
export function descendants(code: string): string[] {
  const below = new Map<string | null, string[]>();
  for (const account of S.accounts) {
    const siblings = below.get(account.parent);
    if (siblings) siblings.push(account.code);
    else below.set(account.parent, [account.code]);
  }
  // A set goes on to what is added meanwhile, and ends if the stored accounts form a loop.
  const found = new Set([code]);
  for (const at of found) for (const child of below.get(at) ?? []) found.add(child);
  return [...found].slice(1);
}

export const accLabel = (code: string): string => {
  const found = acc(code);
  return found ? `${code} · ${nm(found)}` : code;
};

/** The cash and bank accounts that receipts and payments may use. */
export const cashAccounts = (): Account[] => S.accounts.filter((account) => account.cash && account.postable && account.active);

/** Sorts records by their codes. */
export const inCodeOrder = (a: { code: string }, b: { code: string }): number => (a.code < b.code ? -1 : 1);

export const postableAccounts = (filter: (account: Account) => boolean = () => true): Account[] =>
  S.accounts.filter((account) => account.postable && account.active && filter(account)).sort(inCodeOrder);
