/*
 * Lists the members with their current plan, its end, their visits and their state, narrowed by a
 * state filter and a search that must both match. The rows come from membersToday(), which
 * supplies the state and current subscription, and the visit numbers are joined to them by member
 * id. A click on a row opens the member's file through the 'cmemview' action.
 */
import { newButton } from '../../documents/document-list.ts';
import { html } from '../../kernel/html.ts';
import { S } from '../../kernel/state.ts';
import { L } from '../../kernel/texts.ts';
import { D, Q } from '../../shell/cells.ts';
import type { ViewResult } from '../../shell/registries.ts';
import { fv, match, searchBox, segF } from '../../shell/tables/filters.ts';
import { tbl } from '../../shell/tables/tables.ts';
import { membersToday } from './club.ts';
import { cPill, memberCell, planName, stateFilter } from './club-cells.ts';
import { cEnd } from './club-periods.rules.ts';

/** The list of members. */

/** The number of visits in the log, by member. */
function visitCounts(): Map<string, number> {
  // One pass over the log serves all rows, instead of a search through the log for each member.
  // Members without visits get no entry, so the table falls back to 0.
  const counts = new Map<string, number>();
  // Visits are counted by member, across all their subscriptions, unlike visitsLeft(), which
  // counts those of one subscription.
  for (const { member } of S.clubVisits) counts.set(member, (counts.get(member) ?? 0) + 1);
  return counts;
}

export function memberList(): ViewResult {
  // The value 'all' matches any row, since it stands in the tested list beside the row's state;
  // 'frozen' matches only rows in that state.
  const chosen = fv('cmem', 'all');
  const visits = visitCounts();
  const members = membersToday().filter(
    ({ state, member: { code, ar, en, phone, idNo } }) =>
      ['all', state].includes(chosen) && match('cmem', code, ar, en, phone, idNo),
  );
  const filters = [['all', L('الكل', 'All')], ...stateFilter('active', 'frozen', 'expired', 'none')] as const;
  return {
    body: html`
      <div class="toolbar">
        ${searchBox('cmem', L('ابحث بالاسم أو الجوال أو رقم العضوية', 'Search name, mobile or member number'))}
        ${segF('cmem', filters, 'all')}
      </div>
      ${tbl(
        [
          { h: L('رقم العضوية', 'Member no.'), f: ({ member }) => html`<span class="num code">${member.code}</span>` },
          { h: L('الاسم', 'Name'), f: ({ member }) => memberCell(member) },
          { h: L('الباقة', 'Plan'), f: ({ current }) => planName(current) },
          { h: L('ينتهي', 'Ends'), f: ({ current }) => D(current && cEnd(current)) },
          { h: L('الزيارات', 'Visits'), n: true, f: ({ id }) => Q(visits.get(id) ?? 0) },
          { h: L('الحالة', 'Status'), f: ({ state }) => cPill(state) },
        ],
        members,
        {
          click: 'cmemview',
          emptyT: L('لا يوجد أعضاء بعد', 'No members yet'),
          empty: L('سجّل أول عضو من زر «عضو جديد»', 'Register the first one with the New member button'),
        },
      )}
    `,
    acts: newButton('cmemnew', L('عضو جديد', 'New member')),
  };
}
