/*
 * Adds service contracts to the menu and connects them to sales, while the screens themselves load
 * only on demand. The menu count is worked out from the contracts each time it is asked for.
 * Deleting a sale is wrapped so that the contract period it billed becomes open again.
 */
import { BILLED } from '../../documents/places.ts';
import { keep } from '../../kernel/atomic.ts';
import { S } from '../../kernel/state.ts';
import { todayISO } from '../../ledger/dates.ts';
import { deleteSale } from '../../ledger/documents/sales.ts';
import { sale } from '../../ledger/lookups.ts';
import type { Sale } from '../../ledger/records.ts';
import { IC } from '../../shell/icons.ts';
import { xNav } from '../../shell/module-kit.ts';
import { onDemand } from '../../shell/on-demand.ts';
import { NAV_COUNTS } from '../../shell/registries.ts';
import { has } from '../add-ons.rules.ts';
import { isDue, reopened } from './contracts.rules.ts';

/** The menu entry of service contracts, with the number of those that are due. */

function due(): number {
  const today = todayISO();
  return S.contracts.filter((contract) => isDue(contract, today)).length;
}

/** Bills a period again after its draft invoice was deleted. */
function reopenPeriod({ contract: id, period }: Partial<Sale>): void {
  // This only resets fields of the contract and makes no invoice. A sale without a contract or
  // period leaves everything as it is.
  const contract = S.contracts.find((contract) => contract.id === id);
  if (!contract || !period) return;
  // Collects the periods that the remaining sales of this contract still cover. The last of them
  // in sort order goes to reopened, or an empty string when none is left.
  const billed = S.sales.flatMap((sale) => (sale.contract === id && sale.period ? [sale.period] : []));
  Object.assign(keep(contract), reopened(contract, period, billed.sort().at(-1) ?? ''));
}

export function install(): void {
  IC['repeat'] = 'M17 2.5 20.5 6 17 9.5M3.5 11.5V9a3 3 0 0 1 3-3h14M7 21.5 3.5 18 7 14.5M20.5 12.5V15a3 3 0 0 1-3 3h-14';
  xNav('sales', 'sales', ['contracts', 'العقود والفوترة الدورية', 'Contracts & recurring billing', 'repeat'], 'sales.view');
  NAV_COUNTS.add('contracts', () => (has(S, 'contracts') ? { contracts: due() } : undefined));
  BILLED.add('contracts', ({ contract: id }) => S.contracts.find((contract) => contract.id === id)?.no);
  // The sale is copied before the earlier deletion runs, because afterwards it can no longer be
  // looked up. Reopening comes last, so the deleted sale is not among the billed periods, and it
  // does not happen when the deletion throws.
  deleteSale.wrap('contracts', (earlier) => (id) => {
    const draft = { ...sale(id) };
    earlier(id);
    reopenPeriod(draft);
  });
  onDemand(['contracts'], () => import('./contracts-screen.ts'));
}
