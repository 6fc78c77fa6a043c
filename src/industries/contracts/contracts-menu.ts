import { BILLED } from '../../documents/places.ts';
import { S } from '../../kernel/state.ts';
import { todayISO } from '../../ledger/dates.ts';
import { IC } from '../../shell/icons.ts';
import { xNav } from '../../shell/module-kit.ts';
import { onDemand } from '../../shell/on-demand.ts';
import { NAV_COUNTS } from '../../shell/registries.ts';
import * as IND from '../ind.rules.ts';
import { isDue } from './contracts.rules.ts';

/** The menu entry of service contracts, with the number of those that are due. */

function due(): number {
  const today = todayISO();
  return S.contracts.filter((contract) => isDue(contract, today)).length;
}

export function install(): void {
  IC['repeat'] = 'M17 2.5 20.5 6 17 9.5M3.5 11.5V9a3 3 0 0 1 3-3h14M7 21.5 3.5 18 7 14.5M20.5 12.5V15a3 3 0 0 1-3 3h-14';
  xNav('sales', 'sales', ['contracts', 'العقود والفوترة الدورية', 'Contracts & recurring billing', 'repeat'], 'sales.view');
  NAV_COUNTS.add('contracts', () => (IND.has(S, 'contracts') ? { contracts: due() } : undefined));
  BILLED.add('contracts', ({ contract: id }) => S.contracts.find((contract) => contract.id === id)?.no);
  onDemand(['contracts'], () => import('./contracts-screen.ts'));
}
