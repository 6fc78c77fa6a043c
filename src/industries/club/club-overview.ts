/*
 * Draws the club's overview: four figures, the subscriptions that end within a week, and a bar for
 * each of the last 14 days. clubOverview() reads the members once and passes the same rows on, so
 * the number of endings in the figures equals the rows of the table. Visits and sales are read
 * from their own lists. Stored times go through localTime() before they are assigned to a day or
 * month.
 */
import { newButton } from '../../documents/document-list.ts';
import { type Html, html } from '../../kernel/html.ts';
import { S } from '../../kernel/state.ts';
import { L } from '../../kernel/texts.ts';
import { bal } from '../../ledger/balances/balances.ts';
import { addDays, localTime, todayISO, ymOf } from '../../ledger/dates.ts';
import { D, kpis, M, Q } from '../../shell/cells.ts';
import type { ViewResult } from '../../shell/registries.ts';
import { tbl } from '../../shell/tables/tables.ts';
import { cDefAcc, type MemberToday, membersToday, type Subscription } from './club.ts';
import { deskButton, memberCell, planName, renewCaption, sellButton } from './club-cells.ts';
import { cEnd } from './club-periods.rules.ts';
import { visitsSince } from './club-visits.ts';

/** The first screen of the club: who is active, whose subscription ends, how many come. */

interface Ending extends MemberToday {
  /**
   * Makes the subscription certain, so that sorting and the table can read it without testing for
   * undefined again.
   */
  current: Subscription;
}

/** The active members whose subscriptions end within a week, the earliest first. */
function endingSoon(members: readonly MemberToday[]): Ending[] {
  // The last day is included: on the 10th, a subscription that ends on the 17th is still listed.
  // ISO dates sort as text, so plain comparison is enough here and in the sort.
  const last = addDays(todayISO(), 7);
  return members
    .filter((row): row is Ending => row.state === 'active' && !!row.current && cEnd(row.current) <= last)
    .sort((a, b) => (cEnd(a.current) < cEnd(b.current) ? -1 : 1));
}

function figures(members: readonly MemberToday[], ending: number): Html {
  const count = (state: MemberToday['state']): number => members.filter((row) => row.state === state).length;
  const today = todayISO();
  // Without such an account the deferred revenue is shown as 0.
  const account = cDefAcc();
  // Counts by the moment of sale and not by the start date, so a renewal sold now for next month
  // belongs to this month. Cancelled subscriptions don't count.
  const sold = S.clubSubs.filter(({ status, at }) => status !== 'cancelled' && ymOf(localTime(at)) === ymOf(today)).length;
  return kpis([
    [
      L('الأعضاء الساريون', 'Active members'),
      Q(count('active')),
      `${L('المسجلون ', 'Registered ')}${members.length} · ${L('مجمّد ', 'frozen ')}${count('frozen')}`,
    ],
    [
      L('تنتهي خلال 7 أيام', 'Ending within 7 days'),
      html`<span class="num${ending > 0 && ' worse'}">${ending}</span>`,
      `${L('منتهية لم تُجدد ', 'Expired, not renewed ')}${count('expired')}`,
    ],
    [
      L('زيارات اليوم', 'Visits today'),
      Q(visitsSince(today).length),
      html`<button class="link" data-a="go" data-r="clubdesk">${L('الاستقبال', 'Front desk')}</button>`,
    ],
    [
      L('اشتراكات هذا الشهر', 'Subscriptions this month'),
      Q(sold),
      html`<span>${L('إيراد مقدم لم يُثبت ', 'Deferred, not yet earned ')}${M(account ? bal(account) : 0, 0)}</span>`,
    ],
  ]);
}

const endingTable = (rows: readonly Ending[]): Html =>
  tbl(
    [
      { h: L('العضو', 'Member'), f: ({ member }) => memberCell(member) },
      { h: L('الباقة', 'Plan'), f: ({ current }) => planName(current) },
      { h: L('ينتهي', 'Ends'), f: ({ current }) => D(cEnd(current)) },
      { h: '', f: ({ id, current }) => sellButton(id, current, renewCaption(), ' sm') },
    ],
    rows,
    { emptyT: L('لا اشتراكات تنتهي هذا الأسبوع', 'Nothing ends this week') },
  );

/** The visits of the last 14 days, a bar for each. */
function visitBars(): Html {
  const today = todayISO();
  // Runs from the oldest to today: n = 0 gives 13 days ago and n = 13 gives today.
  const days = Array.from({ length: 14 }, (_, n) => addDays(today, n - 13));
  const counts = new Map(days.map((day) => [day, 0]));
  for (const { at } of visitsSince(days[0] as string)) {
    // The local day must be used, as a visit near midnight could otherwise fall under the
    // neighbouring bar.
    const day = localTime(at).slice(0, 10);
    counts.set(day, (counts.get(day) ?? 0) + 1);
  }
  // The 1 keeps the division below from being by zero when nobody came in the two weeks.
  const most = Math.max(1, ...counts.values());
  // Heights are percentages of the busiest day, and at least 3 so that an empty day still shows a
  // stub. With 40 as the most, 10 visits give 25, and 0 visits give 3.
  const height = (count: number): number => Math.max(3, Math.round((count / most) * 100));
  return html`
    <ol class="visits">
      ${days.map((day) => {
        const count = counts.get(day) ?? 0;
        return html`
          <li title="${day.slice(5)}: ${count}">
            <i style="block-size:${height(count)}%"></i>
            ${day.slice(8)}
          </li>
        `;
      })}
    </ol>
  `;
}

export function clubOverview(): ViewResult {
  const members = membersToday();
  const ending = endingSoon(members);
  return {
    body: html`
      ${figures(members, ending.length)}
      <div class="cols">
        <section class="panel">
          <header class="ph">
            <h2>${L('تنتهي قريباً', 'Ending soon')}</h2>
            <small>${L('جدّد قبل انتهاء الاشتراك', 'Renew before the subscription ends')}</small>
          </header>
          ${endingTable(ending)}
        </section>
        <section class="panel">
          <header class="ph"><h2>${L('الزيارات آخر 14 يوماً', 'Visits, last 14 days')}</h2></header>
          ${visitBars()}
        </section>
      </div>
    `,
    acts: html`${deskButton()}${newButton('cmemnew', L('عضو جديد', 'New member'))}`,
  };
}
