/*
 * Adds the club's group to the sales menu, with its icons and the name of its ledger entries. The
 * screens' code is loaded by a dynamic import, while the lists and rules of the club are imported
 * at once, so they apply even if no club screen is opened.
 */
import { SRC } from '../../documents/entry-source.ts';
import { IC } from '../../shell/icons.ts';
import { xGroup } from '../../shell/module-kit.ts';
import { onDemand } from '../../shell/on-demand.ts';
import type { NavItem } from '../../shell/registries.ts';
import './club-collections.rules.ts';

/** The menu of the club. */

const SCREENS: readonly NavItem[] = [
  ['clubdash', 'لوحة النادي', 'Club overview', 'dash'],
  ['clubdesk', 'الاستقبال وتسجيل الدخول', 'Front desk & check-in', 'door'],
  ['members', 'الأعضاء', 'Members', 'users'],
  ['clubsubs', 'الاشتراكات', 'Subscriptions', 'id'],
  ['clubplans', 'باقات العضوية', 'Membership plans', 'tag'],
];

export function install(): void {
  Object.assign(IC, {
    dumbbell: 'M3 10v4M6.5 7v10M17.5 7v10M21 10v4M6.5 12h11',
    door: 'M6 20.5V5a1.5 1.5 0 0 1 1.5-1.5h9A1.5 1.5 0 0 1 18 5v15.5M3.5 20.5h17M14.5 12h.01',
  });
  SRC['club'] = { ar: 'اشتراكات', en: 'Memberships' };
  xGroup('sales', { g: ['النادي والعضويات', 'Club & members'], k: 'club', ic: 'dumbbell' }, SCREENS, 'sales.view');
  // The routes are taken from SCREENS, so a new menu line is covered here as well.
  onDemand(
    SCREENS.map(([route]) => route),
    () => import('./club-screen.ts'),
  );
}
