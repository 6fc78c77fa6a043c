/*
 * Puts the club's screens into the shell: it registers the view of each screen and runs the
 * install functions of the parts that have actions of their own.
 */
import { VIEWS } from '../../shell/registries.ts';
import { clubDesk, install as desk } from './club-desk.ts';
import { install as memberForm } from './club-member-form.ts';
import { memberList } from './club-member-list.ts';
import { install as memberView } from './club-member-view.ts';
import { clubOverview } from './club-overview.ts';
import { planList, install as plans } from './club-plan-list.ts';
import { install as sale } from './club-sale.ts';
import { subscriptionList, install as subscriptions } from './club-subscription-list.ts';
import './club.css';

/** The club: members with their subscriptions, the front desk and the revenue of prepaid memberships. */

export function install(): void {
  VIEWS.add({
    clubdash: clubOverview,
    clubdesk: clubDesk,
    members: memberList,
    clubsubs: subscriptionList,
    clubplans: planList,
  });
  // A part's buttons and fields get their handlers only here, so a new part with an install
  // function must join this list.
  for (const part of [desk, memberForm, memberView, sale, subscriptions, plans]) part();
}
