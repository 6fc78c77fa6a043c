import { S } from '../kernel/state.ts';
import { employee } from './lookups.ts';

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

/** Whether anything refers to a master record, drafts included: such a record is made inactive, not deleted. */
export const contactInUse = (id: string): boolean =>
  [S.sales, S.bills, S.vouchers, S.stockDocs].some((list) => list.some((one) => one.ct === id)) ||
  S.projects.some((one) => one.ct === id) ||
  S.entries.some((one) => one.lines.some((line) => line.ct === id));

export const itemInUse = (id: string): boolean =>
  S.moves.some((one) => one.item === id) ||
  [...S.sales, ...S.stockDocs].some((one) => one.lines.some((line) => line.item === id));

export const whInUse = (id: string): boolean =>
  S.moves.some((one) => one.wh === id) || S.stockDocs.some((one) => one.wh === id || one.wh2 === id);

export const projectInUse = (id: string): boolean =>
  S.employees.some((one) => one.proj === id) ||
  [S.sales, S.bills].some((list) => list.some((one) => one.proj === id || one.lines.some((line) => line.proj === id))) ||
  S.entries.some((one) => one.lines.some((line) => line.proj === id));

export const employeeInUse = (id: string): boolean =>
  S.payrolls.some((one) => one.lines.some((line) => line.emp === id)) ||
  Object.values(employee(id)?.accs ?? {}).some(accountUsed);

export const catInUse = (id: string): boolean => S.assets.some((one) => one.cat === id);

export const itemCatInUse = (id: string): boolean => S.items.some((one) => (one.cat || 'GEN') === id);
