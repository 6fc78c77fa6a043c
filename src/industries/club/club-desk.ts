/*
 * Searches the members for the text typed at the front desk and shows up to eight of them, each
 * with a check-in button or a button that sells or renews. The search text lives in UI.q under
 * 'cdesk': results() reads it at each draw, and admit() deletes it after a check-in so that the
 * desk starts empty again. Below the search stand today's visits, which don't depend on the
 * search. Pressing check-in runs admit() through the action registered in install().
 */
import { newButton } from '../../documents/document-list.ts';
import { type Html, html } from '../../kernel/html.ts';
import { UI } from '../../kernel/state.ts';
import { L, nm } from '../../kernel/texts.ts';
import { localTime, todayISO } from '../../ledger/dates.ts';
import { openBooks } from '../../ledger/lookups.ts';
import { D, Q } from '../../shell/cells.ts';
import { put } from '../../shell/fields.ts';
import { finish } from '../../shell/guard.ts';
import { ACT, idOf, type ViewResult } from '../../shell/registries.ts';
import { searchText } from '../../shell/search-text.ts';
import { searchBox } from '../../shell/tables/filters.ts';
import { emptyList, tbl } from '../../shell/tables/tables.ts';
import { cCurrent, cMem, cMemState, cSub, type Member, registeredMembers } from './club.ts';
import { checkInButton, cPill, memberName, planName, renewCaption, sellButton } from './club-cells.ts';
import { visitsLeft } from './club-collections.rules.ts';
import { cEnd } from './club-periods.rules.ts';
import { waitingRenewal } from './club-subscriptions.ts';
import { checkIn, visitsSince } from './club-visits.ts';

/** The front desk: find a member, let them in or renew their subscription. */

/** The first members whose number, names, mobile or ID number contain the search text. */
const found = (wanted: string): Member[] =>
  registeredMembers()
    .filter(({ code, ar, en, phone, idNo }) => [code, ar, en, phone, idNo].some((text) => searchText(text).includes(wanted)))
    .slice(0, 8);

/**
 * Both the highlighted row and the choice of button hang on isAdmitted, so a member who can't
 * enter is offered a subscription instead. The button says renew when there is a current
 * subscription and subscribe when there is none.
 */
function arrival(member: Member): Html {
  const current = cCurrent(member.id);
  const state = cMemState(member.id);
  const left = visitsLeft(current, openBooks);
  // A plan without a visit limit gives undefined, which counts as 1 and so lets the member in.
  // With a limit of 12 and 12 visits used, left is 0, and the member gets in only when a renewal
  // is waiting.
  const isAdmitted = state === 'active' && ((left ?? 1) > 0 || (!!current && !!waitingRenewal(current)));
  // Tests for undefined and not for a falsy value, because 0 visits left must be shown.
  const visits = left !== undefined && html` · ${L('زيارات متبقية ', 'visits left ')}${Q(left)}`;
  return html`
    <li${isAdmitted && html` class="admit"`}>
      <span class="av">${[...nm(member)][0] ?? '?'}</span>
      <div class="who">
        <b>${nm(member)}</b>
        <small><span class="num">${member.code}</span> · <span class="num">${member.phone}</span></small>
        <small>
          ${
            current
              ? html`${planName(current)} · ${L('ينتهي ', 'ends ')}${D(cEnd(current))}${visits}`
              : L('لا يوجد اشتراك', 'No subscription')
          }
        </small>
      </div>
      ${cPill(state)}
      ${
        isAdmitted
          ? checkInButton(member.id)
          : sellButton(member.id, current, current ? renewCaption() : L('اشتراك', 'Subscribe'))
      }
      <button class="btn" data-a="cmemview" data-id="${member.id}">${L('الملف', 'File')}</button>
    </li>
  `;
}

function results(): Html {
  const wanted = searchText(UI.q['cdesk']?.trim());
  // A blank search has to stop here: includes('') is true for any text, so found() would list the
  // first eight members.
  if (!wanted)
    return html`
      <p class="hint">
        ${L('ابحث عن العضو لتسجيل دخوله أو تجديد اشتراكه', 'Search for the member to check them in or renew')}
      </p>
    `;
  const members = found(wanted);
  if (members.length) return html`<ul class="arrivals">${members.map(arrival)}</ul>`;
  return emptyList(
    L('لا يوجد عضو بهذا الاسم أو الرقم', 'No member matches'),
    html`<button class="btn" data-a="cmemnew">${L('تسجيل عضو جديد', 'Register a new member')}</button>`,
  );
}

export function clubDesk(): ViewResult {
  // The heading counts all visits of today, while the table is cut to 30 rows.
  const visits = visitsSince(todayISO());
  return {
    body: html`
      <div class="find">
        ${searchBox('cdesk', L('اسم العضو أو رقم الجوال أو رقم العضوية', 'Member name, mobile or member number'))}
      </div>
      ${results()}
      <section class="panel">
        <header class="ph">
          <h2>${L('دخول اليوم', "Today's check-ins")} (<span class="num">${visits.length}</span>)</h2>
        </header>
        ${tbl(
          [
            { h: L('الوقت', 'Time'), f: ({ at }) => D(localTime(at).slice(11, 16)) },
            { h: L('العضو', 'Member'), f: ({ member }) => html`<b>${memberName(member)}</b>` },
            { h: L('الباقة', 'Plan'), f: ({ sub }) => planName(cSub(sub)) },
          ],
          visits.reverse().slice(0, 30),
          { emptyT: L('لا دخول اليوم بعد', 'No check-ins yet today') },
        )}
      </section>
    `,
    acts: newButton('cmemnew', L('عضو جديد', 'New member')),
  };
}

/** Checks a member in and makes the desk ready for the next one. */
function admit(member: string): void {
  const isIn = finish(
    () => {
      // Comes first so that a refused check-in throws before the search is cleared, and the clerk
      // still has the member on screen.
      checkIn(member);
      delete UI.q['cdesk'];
      put('q_cdesk');
    },
    L('تم تسجيل دخول ', 'Checked in ') + nm(cMem(member)),
  );
  // The field is looked up when the timer fires and not before, so that the focus goes to the
  // field that is on the page by then.
  if (isIn) setTimeout(() => document.getElementById('q_cdesk')?.focus(), 30);
}

export function install(): void {
  ACT.add('sales.create', { ccheck: (button) => admit(idOf(button)) });
}
