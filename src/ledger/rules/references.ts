import { listOf, S } from '../../kernel/state.ts';
import { type AnyRecord, addSum, joined, keyIn, type ListName, parted } from '../books.ts';
import { employee } from '../lookups.ts';
import type { CompanyData } from '../records.ts';
import { addBookRule } from './book-rules.ts';

/**
 * A field that holds ids of master records, as list and path: `['sales', 'lines.item']`. With `counts`, only some
 * records count.
 */
export type Place = readonly [list: ListName, path: string, counts?: (record: AnyRecord) => boolean];

/** Master data that other records refer to. */
type MasterList =
  | 'contacts'
  | 'items'
  | 'warehouses'
  | 'projects'
  | 'employees'
  | 'assetCats'
  | 'itemCats'
  | 'departments'
  | 'shifts'
  | 'workSites'
  | 'costCentres'
  | 'reps';

/** The fields that refer to each master list. Later modules add theirs. */
export const NAMED: Readonly<Record<MasterList, Place[]>> = {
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
    ['payrolls', 'lines.proj'],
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
  departments: [],
  shifts: [],
  workSites: [],
  costCentres: [],
  reps: [],
};

const NOUNS: Readonly<Record<string, readonly [ar: string, en: string]>> = {
  contacts: ['العميل أو المورد', 'customer or supplier'],
  items: ['الصنف', 'item'],
  warehouses: ['المستودع', 'warehouse'],
  projects: ['المشروع', 'project'],
  employees: ['الموظف', 'employee'],
  assetCats: ['تصنيف الأصول', 'asset category'],
  itemCats: ['تصنيف الأصناف', 'item category'],
  accounts: ['الحساب', 'account'],
  departments: ['القسم', 'department'],
  shifts: ['الوردية', 'shift'],
  workSites: ['موقع العمل', 'work site'],
  costCentres: ['مركز التكلفة', 'cost centre'],
  reps: ['مندوب المبيعات', 'sales representative'],
};

/** Calls `take` with every value at a path, including those in lists. */
function eachAt(value: unknown, path: readonly string[], at: number, take: (id: unknown) => void): void {
  if (!value) return;
  if (Array.isArray(value)) for (const part of value) eachAt(part, path, at, take);
  else if (at === path.length) take(value);
  else if (typeof value === 'object') eachAt((value as AnyRecord)[path[at] as string], path, at + 1, take);
}

/** All values of a record at a path such as `lines.item`, without empty ones. */
export function valuesAt(record: AnyRecord, path: string): unknown[] {
  const values: unknown[] = [];
  eachAt(record, path.split('.'), 0, (value) => values.push(value));
  return values;
}

/** The ids that a record holds in such a field. */
const namesIn = (record: AnyRecord, [, path, counts]: Place): unknown[] =>
  (counts?.(record) ?? true) ? valuesAt(record, path) : [];

/** Without entries: they have a rule of their own, and the accounts of drafts may not exist yet. */
const accountPlaces = (): Place[] => ACCOUNTS_IN.filter(([list]) => list !== 'entries');

/** A reader for the master records to which the records of a list refer, as joined keys of list and id. */
function referencesIn(list: string): ((record: AnyRecord) => string[]) | undefined {
  const places = Object.entries({ ...NAMED, accounts: accountPlaces() }).flatMap(([master, all]) =>
    all.filter(([name]) => name === list).map(([, path, counts]) => ({ master, path: path.split('.'), counts })),
  );
  if (!places.length) return undefined;
  return (record) => {
    const keys: string[] = [];
    for (const { master, path, counts } of places)
      if (counts?.(record) ?? true) eachAt(record, path, 0, (id) => keys.push(joined(master, String(id))));
    return keys;
  };
}

addSum('references', (list) => {
  const read = referencesIn(list);
  return read && ((record) => read(record).map((key) => [key, 1]));
});

addBookRule('reference', {
  touches(list) {
    const read = referencesIn(list);
    if (!(list in NAMED) && list !== 'accounts') return read;
    return (record) => [joined(list, keyIn(list, record)), ...(read?.(record) ?? [])];
  },
  check(key, books) {
    const [master, id] = parted(key) as [ListName, string];
    const count = books.sum('references', key);
    if (!count || books.find(master, id)) return undefined;
    const [ar, en] = NOUNS[master] ?? ['السجل', 'record'];
    return { ar: `حُذف ${ar} مع أنه مستخدم في سجلات أخرى`, en: `The ${en} was deleted, but other records use it`, by: count };
  },
});

const isIn = (places: readonly Place[], value: string, d: CompanyData): boolean =>
  places.some((place) => listOf<AnyRecord>(d, place[0]).some((record) => namesIn(record, place).includes(value)));

/** Whether any record, including drafts, refers to a master record. Such a record can't be deleted, only deactivated. */
export const isNamed = (master: MasterList, id: string, d: CompanyData = S): boolean => isIn(NAMED[master], id, d);

export const contactInUse = (id: string): boolean => isNamed('contacts', id);
export const itemInUse = (id: string): boolean => isNamed('items', id);
export const whInUse = (id: string): boolean => isNamed('warehouses', id);
export const projectInUse = (id: string): boolean => isNamed('projects', id);
export const catInUse = (id: string): boolean => isNamed('assetCats', id);

export const employeeInUse = (id: string): boolean =>
  isNamed('employees', id) || Object.values(employee(id)?.accs ?? {}).some(accountUsed);

export const itemCatInUse = (id: string): boolean => S.items.some((item) => (item.cat || 'GEN') === id);

/** The fields that hold codes of accounts. Later modules add theirs. */
export const ACCOUNTS_IN: Place[] = [
  ['entries', 'lines.acc'],
  ['sales', 'lines.acc'],
  ['bills', 'lines.acc'],
  ['vouchers', 'method'],
  ['vouchers', 'counterAcc'],
  ['vouchers', 'lines.acc'],
  ['stockDocs', 'adjAcc'],
  ['assets', 'assetAcc'],
  ['assets', 'accAcc'],
  ['assetCats', 'assetAcc'],
  ['assetCats', 'accAcc'],
  ['assetCats', 'expAcc'],
  ['items', 'revAcc'],
  ['items', 'expAcc'],
  ['itemCats', 'invAcc'],
  ['itemCats', 'cogsAcc'],
  ['itemCats', 'revAcc'],
  ['itemCats', 'adjAcc'],
];

/** Further fields with codes of accounts. They don't keep an account from being deleted, or a rule of their own does. */
export const ACCOUNTS_ALSO_IN: Place[] = [
  ['accounts', 'code'],
  ['accounts', 'parent'],
  ['employees', 'accs.cur'],
  ['employees', 'accs.adv'],
  ['employees', 'accs.cust'],
  ['assets', 'method'],
  ['assets', 'dispMethod'],
  ['conversions', 'assetAcc'],
  ['conversions', 'accAcc'],
  ['sales', 'fc.lines.acc'],
  ['bills', 'fc.lines.acc'],
  ['vouchers', 'history.method'],
  ['vouchers', 'history.counterAcc'],
];

/** Whether anything refers to the account, drafts included. */
export const accountUsed = (code: string): boolean => !!code && isIn(ACCOUNTS_IN, code, S);
