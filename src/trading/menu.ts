/*
 * Fills the registries of the shell with the icons, menu entries, routes, document links and
 * settings section of the trading screens. The rules modules are imported at once, some only for
 * their side effects, while the screens sit behind dynamic imports and load when first needed. So
 * install needs nothing from a screen module, and an import of one at the top would load it at
 * startup.
 */
import { SRC } from '../documents/entry-source.ts';
import { S } from '../kernel/state.ts';
import { refresh } from '../shell/frame.ts';
import { IC } from '../shell/icons.ts';
import { xNav } from '../shell/module-kit.ts';
import { actionsOnDemand, lateTab, onDemand } from '../shell/on-demand.ts';
import { addRoute } from '../shell/routes.ts';
import { addSection } from '../shell/settings/settings.ts';
import { ROUTE_PERM } from '../tenancy/rights.ts';
import './landed-costs/landed-costs.rules.ts';
import './pipeline/leads.rules.ts';
import './collecting/messages.rules.ts';
import { ORD, type OrderKind } from './orders/orders.rules.ts';
import './collecting/payment-links.rules.ts';
import './prices/price-lists.rules.ts';
import './reps/sales-reps.rules.ts';
import './till/till.rules.ts';

/** The menu entries of orders, sales representatives, the till, prices, opportunities and collections. */

const screens = (): Promise<typeof import('./screens.ts')> => import('./screens.ts');

export function install(): void {
  IC['quote'] = 'M13.5 3h-7A1.5 1.5 0 0 0 5 4.5v15A1.5 1.5 0 0 0 6.5 21h11a1.5 1.5 0 0 0 1.5-1.5v-11zM13.5 3v5.5H19';
  // Route, names and right come from ORD, so the menu can't drift from the rules of that kind of
  // order. The right is the view right of the kind's own module.
  const add = (group: string, after: string, kind: OrderKind, icon: string): void => {
    const { route, plural, module } = ORD[kind];
    xNav(group, after, [route, ...plural, icon], `${module}.view`);
  };
  add('sales', 'customers', 'qt', 'quote');
  add('sales', 'quotes', 'so', 'swap');
  add('purch', 'suppliers', 'po', 'cart');
  xNav('sales', '', ['reps', 'مناديب المبيعات', 'Sales reps', 'id'], 'sales.view');
  xNav('sales', '', ['targets', 'التارجت الشهري', 'Sales targets', 'trend'], 'sales.view');
  Object.assign(IC, {
    pos: 'M5 4h14a1.5 1.5 0 0 1 1.5 1.5V14a1.5 1.5 0 0 1-1.5 1.5H5A1.5 1.5 0 0 1 3.5 14V5.5A1.5 1.5 0 0 1 5 4zM12 15.5v5M7.5 20.5h9M7 8h6M7 11.5h3',
    minus: 'M5 12h14',
    erase: 'M9 5.5h10A1.5 1.5 0 0 1 20.5 7v10a1.5 1.5 0 0 1-1.5 1.5H9L3 12zM11.5 9.5l5 5M16.5 9.5l-5 5',
  });
  addRoute('sales', ['pos', 'نقاط البيع', 'Point of sale', 'pos'], '');
  // The till is for making sales, so its route is tied to the right to create them, while the
  // entries added with xNav name a view right.
  ROUTE_PERM['pos'] = 'sales.create';
  IC['tags'] =
    'M3 6v5a1.5 1.5 0 0 0 .4 1l6.7 6.7a1.5 1.5 0 0 0 2.1 0l4.9-4.9a1.5 1.5 0 0 0 0-2.1L10.5 5a1.5 1.5 0 0 0-1-.4H4.5A1.5 1.5 0 0 0 3 6zM7 8.6h.01M14 4.6l6.2 6.3a2.5 2.5 0 0 1 0 3.5l-4.7 4.8';
  xNav('sales', 'customers', ['pricelists', 'قوائم الأسعار', 'Price lists', 'tags'], 'sales.view');
  IC['funnel'] = 'M4 4.5h16a.7.7 0 0 1 .5 1.2L14 13v6.2a.7.7 0 0 1-1 .6l-2.6-1.3a.7.7 0 0 1-.4-.6V13L3.5 5.7A.7.7 0 0 1 4 4.5z';
  xNav('sales', 'customers', ['pipeline', 'فرص البيع', 'Sales pipeline', 'funnel'], 'sales.view');
  IC['ship'] =
    'M3 15.5h18l-2 4.4a1.5 1.5 0 0 1-1.4.9H6.4a1.5 1.5 0 0 1-1.4-.9zM5.5 15.5V10h13v5.5M12 10v5.5M9 10V6.5h6V10M12 6.5V3.5';
  xNav('inv', 'grn', ['landed', 'تكاليف الاستيراد', 'Landed costs', 'ship'], 'inv.view');
  // Allocations of import costs and price differences from bills are both stored in S.landed, and
  // their entries carry the record's id. One way to find and open them therefore serves both
  // sources below.
  const allocation = {
    open: ['ldview', 'فتح المستند', 'Open document'],
    // The search runs on each call, so it also finds records added after install.
    find: (id: string) => S.landed.find((record) => record.id === id),
  } as const;
  SRC['landed'] = { ar: 'تكاليف استيراد', en: 'Landed costs', ...allocation };
  SRC['price'] = { ar: 'فرق سعر', en: 'Price difference', ...allocation };
  xNav('sales', 'receipts', ['collect', 'التحصيل والتذكير', 'Collections', 'wa'], 'sales.view');
  // The till has an import of its own, so opening it doesn't request the module of the other
  // screens.
  onDemand(['pos'], () => import('./till/till-screen.ts'));
  // The order routes are read from ORD, so a kind added there gets its screen without a change
  // here.
  onDemand(
    [...Object.values(ORD).map(({ route }) => route), 'reps', 'targets', 'pricelists', 'pipeline', 'landed', 'collect'],
    screens,
  );
  actionsOnDemand(null, ['repcard', 'ldview'], screens);
  actionsOnDemand('sales.create', ['paylink', 'paycheck'], screens);
  const paymentSection = lateTab('payments', screens, (part) => part.paymentSection(), refresh);
  addSection({ key: 'pay', ar: 'الدفع والرسائل', en: 'Payments & messages', body: paymentSection });
}
