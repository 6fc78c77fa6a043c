import { install as gatewayPanel } from './gateway-panel.ts';
import { install as landedCosts } from './landed-cost-screen.ts';
import { install as messages } from './messages-screens.ts';
import { install as orders } from './order-screens.ts';
import { install as paymentLinkDialogs } from './payment-link-dialogs.ts';
import { install as pipeline } from './pipeline.ts';
import { install as priceLists } from './price-list-screen.ts';
import { install as salesReps } from './sales-reps-screen.ts';
import { install as salesTargets } from './targets-grid.ts';

export { paymentSection } from './messages-screens.ts';

/** The screens of orders, sales representatives, prices, opportunities, landed costs and collections. */
const SCREENS: readonly (() => void)[] = [
  orders,
  salesReps,
  salesTargets,
  priceLists,
  pipeline,
  landedCosts,
  paymentLinkDialogs,
  gatewayPanel,
  messages,
];

export function install(): void {
  for (const add of SCREENS) add();
}
