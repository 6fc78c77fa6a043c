/*
 * Gives the demo company three sales representatives, shares its customers among them and sets
 * their monthly targets for 2026. install hooks this into buildDemo, and addDemoReps changes the
 * books that it returns in place.
 */
import type { CompanyData } from '../kernel/state.ts';
import { buildDemo } from '../shell/backup.ts';
import type { SalesRep } from './sales-reps.rules.ts';
import { monthsOfYear } from './sales-targets.ts';

/** Sales representatives of the demo company, with their customers and targets. */

const REPS = [
  ['سلطان الدوسري', 'Sultan Aldosari', '0500000001', 'الرياض - القطاع الحكومي', 1.5, 120000],
  ['أمل الزهراني', 'Amal Alzahrani', '0500000002', 'المنطقة الشرقية', 1.5, 90000],
  ['ياسر الغامدي', 'Yasser Alghamdi', '0500000003', 'جدة والغربية', 1, 70000],
] as const;

export function addDemoReps(d: CompanyData): void {
  // Books that have representatives already keep them, with their customers and targets.
  if (d.reps.length) return;
  d.reps = REPS.map(([ar, en, phone, region, comm], index): SalesRep => {
    const n = index + 1;
    return { id: `R${n}`, code: `R-00${n}`, ar, en, phone, email: '', region, emp: '', comm, active: true };
  });
  const customers = d.contacts.filter(({ kind }) => kind === 'customer');
  // Customers are dealt out in turn: the first four get R1, R2, R3 and R1 again. The ids have to
  // match those made above.
  for (const [index, customer] of customers.entries()) customer.rep = `R${(index % REPS.length) + 1}`;
  d.repTargets = Object.fromEntries(
    REPS.map(([, , , , , target], index) => [
      `R${index + 1}`,
      Object.fromEntries(monthsOfYear('2026').map((month) => [month, target])),
    ]),
  );
}

export function install(): void {
  buildDemo.wrap('reps', (earlier) => () => {
    const books = earlier();
    try {
      if (books) addDemoReps(books);
    } catch (error) {
      // The demo company is usable without them.
      console.error(error);
    }
    // Returned even after an error, with whatever was added before it.
    return books;
  });
}
