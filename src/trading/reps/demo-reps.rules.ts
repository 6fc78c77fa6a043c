/*
 * Gives a company three sales representatives, shares its customers among them and sets a target
 * for each month of 2026. It changes the passed data directly, and leaves it alone when it already
 * has representatives.
 */
import type { CompanyData } from '../../kernel/state.ts';
import { ymAdd } from '../../ledger/dates.ts';
import type { SalesRep } from './sales-reps.rules.ts';
import './sales-reps.rules.ts';

/** Sales representatives of the demo company, with their customers and targets. */

const REPS = [
  ['سلطان الدوسري', 'Sultan Aldosari', '0500000001', 'الرياض - القطاع الحكومي', 'Riyadh - government', 1.5, 120000],
  ['أمل الزهراني', 'Amal Alzahrani', '0500000002', 'المنطقة الشرقية', 'Eastern Province', 1.5, 90000],
  ['ياسر الغامدي', 'Yasser Alghamdi', '0500000003', 'جدة والغربية', 'Jeddah and the west', 1, 70000],
] as const;

const MONTHS = Array.from({ length: 12 }, (_, month) => ymAdd('2026-01', month));

/**
 * The ids R1 to R3 come from the position in the table, and the customers and targets refer to
 * them by the same count.
 */
export function addDemoReps(d: CompanyData, isEnglish = false): void {
  if (d.reps.length) return;
  d.reps = REPS.map(([ar, en, phone, region, regionEn, comm], index): SalesRep => {
    const n = index + 1;
    return {
      id: `R${n}`,
      code: `R-00${n}`,
      ar,
      en,
      phone,
      email: '',
      region: isEnglish ? regionEn : region,
      emp: '',
      comm,
      active: true,
    };
  });
  const customers = d.contacts.filter(({ kind }) => kind === 'customer');
  // The remainder deals the customers out in turn: the first gets R1, the third R3 and the fourth
  // R1 again.
  for (const [index, customer] of customers.entries()) customer.rep = `R${(index % REPS.length) + 1}`;
  d.repTargets = Object.fromEntries(
    REPS.map(([, , , , , , target], index) => [`R${index + 1}`, Object.fromEntries(MONTHS.map((month) => [month, target]))]),
  );
}
