import { S } from '../kernel/state.ts';
import { employee } from './lookups.ts';
import type { CompanyData } from './records.ts';

/** Whether anything refers to the account, drafts included. */
export function accountUsed(code: string): boolean {
  if (!code) return false;
  return (
    S.entries.some((one) => one.lines.some((line) => line.acc === code)) ||
    S.sales.some((one) => one.lines.some((line) => line.acc === code)) ||
    S.bills.some((one) => one.lines.some((line) => line.acc === code)) ||
    S.vouchers.some((one) => one.method === code || one.counterAcc === code) ||
    S.assetCats.some((one) => one.assetAcc === code || one.accAcc === code || one.expAcc === code) ||
    S.items.some((one) => one.revAcc === code || one.expAcc === code) ||
    S.itemCats.some((one) => one.invAcc === code || one.cogsAcc === code || one.revAcc === code || one.adjAcc === code)
  );
}

/** A place where master records are named: the list, and the field of its records or of their lines. */
type Place = readonly [list: keyof CompanyData, field: string, lines?: 'lines'];

/** Where the records of each master list are named. */
export const NAMED: Readonly<Record<string, readonly Place[]>> = {
  contacts: [
    ['sales', 'ct'],
    ['bills', 'ct'],
    ['vouchers', 'ct'],
    ['stockDocs', 'ct'],
    ['projects', 'ct'],
    ['entries', 'ct', 'lines'],
  ],
  items: [
    ['moves', 'item'],
    ['sales', 'item', 'lines'],
    ['stockDocs', 'item', 'lines'],
  ],
  warehouses: [
    ['moves', 'wh'],
    ['stockDocs', 'wh'],
    ['stockDocs', 'wh2'],
  ],
  projects: [
    ['employees', 'proj'],
    ['sales', 'proj'],
    ['sales', 'proj', 'lines'],
    ['bills', 'proj'],
    ['bills', 'proj', 'lines'],
    ['entries', 'proj', 'lines'],
  ],
  employees: [['payrolls', 'emp', 'lines']],
  assetCats: [['assets', 'cat']],
};

type Rec = Readonly<Record<string, unknown>>;

/** What a record names in such a place. */
export const namesIn = (one: Rec | undefined, [, field, lines]: Place): unknown[] =>
  lines ? ((one?.[lines] ?? []) as Rec[]).map((line) => line[field]) : [one?.[field]];

/** Whether anything refers to a master record, drafts included: such a record is made inactive, not deleted. */
export const isNamed = (master: string, id: string, d: CompanyData = S): boolean =>
  !!NAMED[master]?.some((place) => (d[place[0]] as unknown as Rec[]).some((one) => namesIn(one, place).includes(id)));

export const contactInUse = (id: string): boolean => isNamed('contacts', id);
export const itemInUse = (id: string): boolean => isNamed('items', id);
export const whInUse = (id: string): boolean => isNamed('warehouses', id);
export const projectInUse = (id: string): boolean => isNamed('projects', id);
export const catInUse = (id: string): boolean => isNamed('assetCats', id);

export const employeeInUse = (id: string): boolean =>
  isNamed('employees', id) || Object.values(employee(id)?.accs ?? {}).some(accountUsed);

export const itemCatInUse = (id: string): boolean => S.items.some((one) => (one.cat || 'GEN') === id);
