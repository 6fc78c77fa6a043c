/*
 * Times the aging calculation on a large test company.
 */
import { median } from '../../../tools/median.ts';
import { setS } from '../../kernel/state.ts';
import { bigCompany } from '../../ledger/testing/big-company.ts';
import { aging } from '../periods.ts';

/** Receivables aging over 10,000 invoices. */
export default async function ageing(): Promise<Record<string, number>> {
  // Stays outside the timed function, so building the company is not measured.
  setS(bigCompany());
  return { ageing: await median(15, () => aging('ar', '2026-06-30')) };
}
