import { type Html, html, type Piece } from '../../kernel/html.ts';
import { L, nm } from '../../kernel/texts.ts';
import { dateRange, pill } from '../../shell/cells.ts';
import { ico } from '../../shell/icons.ts';
import { cMem, cPlan, type Member, type MemberState, type Subscription } from './club.ts';
import { cEnd } from './club-periods.rules.ts';

/** Cells and buttons that several screens of the club share. */

/** The states of members and subscriptions: badge, Arabic and English name. */
const CST: Record<MemberState, readonly [badge: string, ar: string, en: string]> = {
  active: ['paid', 'ساري', 'Active'],
  upcoming: ['open', 'يبدأ لاحقاً', 'Upcoming'],
  frozen: ['partial', 'مجمّد', 'Frozen'],
  expired: ['overdue', 'منتهي', 'Expired'],
  cancelled: ['void', 'ملغى', 'Cancelled'],
  none: ['draft', 'بدون اشتراك', 'No plan'],
};

const stateName = (state: MemberState): string => L(CST[state][1], CST[state][2]);

export const cPill = (state: MemberState): Html => pill(CST[state][0], stateName(state));

/** The options of a filter by state, with all at one end. */
export const stateFilter = (...states: MemberState[]): (readonly [string, string])[] =>
  states.map((state) => [state, stateName(state)]);

export const planName = (subscription: Subscription | undefined): string => nm(cPlan(subscription?.plan)) || '—';

export const memberName = (id: string): string => nm(cMem(id)) || '—';

/** Name and mobile number. */
export const memberCell = (member: Member | undefined): Html => html`
  <b>${nm(member)}</b>
  <span class="s num">${member?.phone}</span>
`;

export const period = (subscription: Subscription): Html => dateRange(subscription.start, cEnd(subscription));

/** Opens the dialog for a new subscription, or for one that renews another. */
export const sellButton = (member: string, renewed: Subscription | undefined, caption: Piece, classes = ''): Html => html`
  <button class="btn${classes}" data-a="csubnew" data-id="${member}" data-k="${renewed?.id}">${caption}</button>
`;

export const renewCaption = (): string => L('تجديد', 'Renew');

export const checkInButton = (member: string): Html => html`
  <button class="btn primary" data-a="ccheck" data-id="${member}">${L('تسجيل دخول', 'Check in')}</button>
`;

export const deskButton = (): Html => html`
  <button class="btn" data-a="go" data-r="clubdesk">
    ${ico('door', 16)}
    <span class="lbl">${L('الاستقبال', 'Front desk')}</span>
  </button>
`;
