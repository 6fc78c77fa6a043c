/*
 * Measures two things on made-up store orders: finding the columns of a large file, and a full
 * import into the books of a large company. Both go through `pendingImport`, as an upload does,
 * and throw when the outcome is wrong, so that a broken import can't pass as a fast one.
 */
import { median } from '../../../tools/median.ts';
import { atomic } from '../../kernel/atomic.ts';
import { S, setCURU, setS, type User } from '../../kernel/state.ts';
import { completed } from '../../kernel/steps.ts';
import { bigCompany } from '../../ledger/testing/big-company.ts';
import { defaultRoles } from '../../tenancy/roles.rules.ts';
import { bCSV } from '../workbooks/table-file.ts';
import { impRun, pendingImport } from './import.ts';

/** Finds the columns of 20,000 store orders, and reads them. */
function readOrders(): void {
  const orders = Array.from({ length: 20_000 }, (_, i) => {
    const [price, delivery] = [100 + (i % 900), i % 3 ? 20 : 0];
    const vat = (price + delivery) * 0.15;
    // Order 1 has price 101, delivery 20, VAT 18.15 and total 139.15.
    return `${i},2026-06-30,Customer ${i % 500},${price},${delivery},${vat.toFixed(2)},${(price + delivery + vat).toFixed(2)}`;
  });
  const text = ['order,date,customer,subtotal,delivery,vat,total', ...orders].join('\n');
  const { rows } = pendingImport('orders', '', [{ name: '', rows: bCSV(text) }]);
  // `rows` still includes the titles, so a complete file has one row more than there are orders.
  if (rows.length < orders.length) throw new Error('not all orders were read');
}

/** Imports 5,000 store orders, each with a new customer, into the books of a large company. */
export default async function importing(): Promise<Record<string, number>> {
  setS(Object.assign(bigCompany(), { roles: defaultRoles(), approvalRules: [], requests: [] }));
  setCURU({ role: 'admin' } as User);
  // Each phone number is different, because customers are matched by mobile.
  const orders = Array.from({ length: 5000 }, (_, i) => `${i},2026-06-30,Customer ${i},05${10_000_000 + i},115`);
  const text = ['order,date,customer,phone,total', ...orders].join('\n');
  const run = (): void => {
    completed(impRun(pendingImport('orders', '', [{ name: '', rows: bCSV(text) }])));
    if (S.sales.at(-1)?.status !== 'issued') throw new Error('no invoices');
  };
  // Undo each run, so that all runs start from the same books.
  const takeBack = new Error('taken back');
  const once = (): void => {
    try {
      atomic(() => {
        run();
        throw takeBack;
      });
    } catch (error) {
      // Compared by identity, so real errors of a run still come through.
      if (error !== takeBack) throw error;
    }
  };
  return { import5000: await median(5, once), readOrders20000: await median(5, readOrders) };
}
