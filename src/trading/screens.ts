/*
 * Gathers the installers of the trading screens and runs them in the order of the list. Each
 * module exports its installer under the same name, hence the renamed imports. Importing a screen
 * is not enough to install it: it must also stand in SCREENS.
 */
import { install as gatewayPanel } from './collecting/gateway-panel.ts';
import { install as messages } from './collecting/messages-screen.ts';
import { install as paymentLinkDialogs } from './collecting/payment-link-dialogs.ts';
import { install as landedCosts } from './landed-costs/landed-costs-screen.ts';
import { install as orderAgain } from './orders/order-again.ts';
import { install as orders } from './orders/orders-screen.ts';
import { install as pipeline } from './pipeline/pipeline-screen.ts';
import { install as priceLists } from './prices/price-lists-screen.ts';
import { install as salesReps } from './reps/sales-reps-screen.ts';
import { install as salesTargets } from './reps/sales-targets-screen.ts';

export { paymentSection } from './collecting/messages-screen.ts';

/** The screens of orders, sales representatives, prices, opportunities, landed costs and collections. */
const SCREENS: readonly (() => void)[] = [
  orders,
  orderAgain,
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
  // Nothing is caught here, so an installer that throws leaves those after it uninstalled.
  for (const add of SCREENS) add();
}
