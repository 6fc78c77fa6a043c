/*
 * Hooks the club into the shell: icons, an entry source, a navigation group under sales and a view
 * for each screen, then the installers of its parts. Nothing here asks whether the add-on is on;
 * the canRoute wrapper in add-on-settings.ts does, by route name.
 */
import { SRC } from '../documents/entry-source.ts';
import { IC } from '../shell/icons.ts';
import { xGroup } from '../shell/module-kit.ts';
import { type NavItem, VIEWS } from '../shell/registries.ts';
import { clubDesk, install as desk } from './club-desk.ts';
import { install as memberForm } from './club-member-form.ts';
import { memberList } from './club-member-list.ts';
import { install as memberView } from './club-member-view.ts';
import { clubOverview } from './club-overview.ts';
import { planList, install as plans } from './club-plan-list.ts';
import { install as sale } from './club-sale.ts';
import { subscriptionList, install as subscriptions } from './club-subscription-list.ts';
import { install as subscriptionInvoices } from './club-subscriptions.ts';
import './club.css';

/** The club: members with their subscriptions, the front desk and the revenue of prepaid memberships. */

const SCREENS: readonly NavItem[] = [
  ['clubdash', 'لوحة النادي', 'Club overview', 'dash'],
  ['clubdesk', 'الاستقبال وتسجيل الدخول', 'Front desk & check-in', 'door'],
  ['members', 'الأعضاء', 'Members', 'users'],
  ['clubsubs', 'الاشتراكات', 'Subscriptions', 'id'],
  ['clubplans', 'باقات العضوية', 'Membership plans', 'tag'],
];

export function install(): void {
  // The group uses dumbbell, and both the front desk entry and deskButton use door. The other icon
  // names in SCREENS are not added here, so IC must have them already.
  Object.assign(IC, {
    dumbbell: 'M3 10v4M6.5 7v10M17.5 7v10M21 10v4M6.5 12h11',
    door: 'M6 20.5V5a1.5 1.5 0 0 1 1.5-1.5h9A1.5 1.5 0 0 1 18 5v15.5M3.5 20.5h17M14.5 12h.01',
  });
  SRC['club'] = { ar: 'اشتراكات', en: 'Memberships' };
  xGroup('sales', { g: ['النادي والعضويات', 'Club & members'], k: 'club', ic: 'dumbbell' }, SCREENS, 'sales.view');
  // The keys must equal the first column of SCREENS, since that route name links a menu entry to
  // its view.
  VIEWS.add({
    clubdash: clubOverview,
    clubdesk: clubDesk,
    members: memberList,
    clubsubs: subscriptionList,
    clubplans: planList,
  });
  for (const part of [desk, memberForm, memberView, sale, subscriptions, subscriptionInvoices, plans]) part();
}
