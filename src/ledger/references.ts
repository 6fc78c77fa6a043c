/*
 * Answers whether a master record or an account is still in use, so that it isn't removed while
 * other records name it. One table of places, `NAMED`, feeds two paths. The sum and the book rule
 * work by keys of list and id, and compare the mentions of a record with its presence in the
 * master list when changes are judged. `isNamed` instead scans the lists of a company directly.
 * Account codes have a scan of their own in `accountUsed`.
 */
import { membersOf, S } from '../kernel/state.ts';
import { addBookRule } from './book-rules.ts';
import { type AnyRecord, addSum, joined, type ListName, parted } from './books.ts';
import { employee } from './lookups.ts';
import type { CompanyData } from './records.ts';

/** A field that holds the id of a master record: its list, and the way to it within a record, through lists as well. */
export type Place = readonly [list: ListName, path: string, counts?: (record: AnyRecord) => boolean];

/** Where the records of each master list are named. Later modules add their own places. */
export const NAMED: Readonly<Record<string, Place[]>> = {
  contacts: [
    ['sales', 'ct'],
    ['bills', 'ct'],
    ['vouchers', 'ct'],
    ['stockDocs', 'ct'],
    ['projects', 'ct'],
    ['assets', 'supplier'],
    ['entries', 'lines.ct'],
  ],
  items: [
    ['moves', 'item'],
    ['sales', 'lines.item'],
    ['bills', 'lines.item'],
    ['stockDocs', 'lines.item'],
  ],
  warehouses: [
    ['moves', 'wh'],
    ['stockDocs', 'wh'],
    ['stockDocs', 'wh2'],
  ],
  projects: [
    ['employees', 'proj'],
    ['sales', 'proj'],
    ['sales', 'lines.proj'],
    ['bills', 'proj'],
    ['bills', 'lines.proj'],
    ['vouchers', 'proj'],
    ['vouchers', 'lines.proj'],
    ['stockDocs', 'proj'],
    ['assets', 'proj'],
    ['entries', 'lines.proj'],
  ],
  employees: [
    ['payrolls', 'lines.emp'],
    ['assets', 'custodian'],
  ],
  assetCats: [
    ['assets', 'cat'],
    ['bills', 'lines.assetCat'],
  ],
  itemCats: [['items', 'cat']],
};

/**
 * An array uses up no step of the path: each element is tried with the same path, so `lines.item`
 * on a sale with two lines gives both items. A null or missing value halfway gives an empty list.
 * A missing last field gives `[undefined]`, which `namesIn` filters out.
 */
function valuesAt(value: unknown, path: readonly string[]): unknown[] {
  if (Array.isArray(value)) return value.flatMap((part) => valuesAt(part, path));
  const [name, ...rest] = path;
  if (name === undefined) return [value];
  return value && typeof value === 'object' ? valuesAt((value as AnyRecord)[name], rest) : [];
}

/** What a record names in such a place. */
export const namesIn = (record: AnyRecord | undefined, [, path, counts]: Place): unknown[] =>
  record && (counts?.(record) ?? true) ? valuesAt(record, path.split('.')).filter(Boolean) : [];

/** The master records that a record names, as keys of list and id. */
function* referencesOf(list: string, record: AnyRecord): Generator<string> {
  // Reads the table on each call, so places that modules add later count too. A project named in
  // the head of a sale and on two of its lines yields its key three times: mentions are counted,
  // not records.
  for (const [master, places] of Object.entries(NAMED))
    for (const place of places) if (place[0] === list) for (const id of namesIn(record, place)) yield joined(master, String(id));
}

// The rule below looks the sum up by the same joined key, so both must build it with `joined` in
// the same order.
addSum('references', function* (list, record) {
  for (const key of referencesOf(list, record)) yield [key, 1];
});

addBookRule('reference', {
  *touches(list, record) {
    // A master record touches its own key, so its deletion is checked. The documents touch the
    // keys that they name, so a new document is checked against a deletion by somebody else.
    if (list in NAMED) yield joined(list, String(record['id']));
    yield* referencesOf(list, record);
  },
  check(key, books) {
    const [master, id] = parted(key) as [ListName, string];
    const count = books.sum('references', key);
    // A missing record is a fault only while something names it. The count goes out as `by`, so
    // books that already have such a gap accept changes that add no further mention.
    if (!count || books.find(master, id)) return undefined;
    return {
      ar: 'حُذف سجل مستخدم في مستندات أخرى',
      en: 'A record that other documents use has been deleted',
      by: count,
    };
  },
});

/** Whether anything refers to a master record, drafts included: such a record is made inactive, not deleted. */
export const isNamed = (master: string, id: string, d: CompanyData = S): boolean =>
  !!NAMED[master]?.some((place) =>
    ((membersOf(d)[place[0]] ?? []) as AnyRecord[]).some((record) => namesIn(record, place).includes(id)),
  );

export const contactInUse = (id: string): boolean => isNamed('contacts', id);
export const itemInUse = (id: string): boolean => isNamed('items', id);
export const whInUse = (id: string): boolean => isNamed('warehouses', id);
export const projectInUse = (id: string): boolean => isNamed('projects', id);
export const catInUse = (id: string): boolean => isNamed('assetCats', id);

/**
 * An employee whom no payroll or asset names is still in use once one of the accounts in `accs`
 * is. An unknown id has no accounts to test.
 */
export const employeeInUse = (id: string): boolean =>
  isNamed('employees', id) || Object.values(employee(id)?.accs ?? {}).some(accountUsed);

/**
 * An item without a category counts under `GEN`. `isNamed` would miss it, as `namesIn` drops empty
 * values.
 */
export const itemCatInUse = (id: string): boolean => S.items.some((item) => (item.cat || 'GEN') === id);

/** Whether anything refers to the account, drafts included. */
export function accountUsed(code: string): boolean {
  // Without this, an empty code would match account fields that were left empty.
  if (!code) return false;
  return (
    S.entries.some((entry) => entry.lines.some((line) => line.acc === code)) ||
    S.sales.some((sale) => sale.lines.some((line) => line.acc === code)) ||
    S.bills.some((bill) => bill.lines.some((line) => line.acc === code)) ||
    S.vouchers.some((voucher) => voucher.method === code || voucher.counterAcc === code) ||
    S.assets.some((asset) => asset.assetAcc === code || asset.accAcc === code) ||
    S.assetCats.some((cat) => cat.assetAcc === code || cat.accAcc === code || cat.expAcc === code) ||
    S.items.some((item) => item.revAcc === code || item.expAcc === code) ||
    S.itemCats.some((cat) => cat.invAcc === code || cat.cogsAcc === code || cat.revAcc === code || cat.adjAcc === code)
  );
}
