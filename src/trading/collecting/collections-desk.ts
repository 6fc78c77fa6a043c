/*
 * Turns customer accounts into a list of debtors and draws it as a desk with key figures, a search
 * box, a filter and a table. `debtors` has `askedOf` set each account against its documents, keeps
 * the customers who still owe, and puts the largest overdue amount first. `collectionsDesk` builds
 * that list once, then hands it whole to the figures and filtered to the table. The times of
 * reminders come from `S.reminders`, which is only read here.
 */
import { type Html, html } from '../../kernel/html.ts';
import { S } from '../../kernel/state.ts';
import { daysText, L, nm } from '../../kernel/texts.ts';
import { customerAccounts, dueOf } from '../../ledger/balances/party-accounts.ts';
import type { Open } from '../../ledger/balances/past-balances.ts';
import { addDays, daysBetween, todayISO, ymOf } from '../../ledger/dates.ts';
import { askedOf } from '../../ledger/documents/offsets.ts';
import { contact } from '../../ledger/lookups.ts';
import { halfUnit, sum } from '../../ledger/money.ts';
import type { Sale } from '../../ledger/records.ts';
import { afterAccount, cur, kpis, M, stamp } from '../../shell/cells.ts';
import { ico } from '../../shell/icons.ts';
import type { ViewResult } from '../../shell/registries.ts';
import { fv, match, searchBox, segF } from '../../shell/tables/filters.ts';
import { tbl } from '../../shell/tables/tables.ts';
import { checkButton } from './payment-link-buttons.ts';
import { hasGateway } from './payment-links.ts';

/** The collections desk: customers who owe money, those who are late first. */

interface Debtor {
  /** The customer's id. */
  id: string;
  /** What is left to pay of each invoice after the amount on account. */
  invoices: Open<Sale>[];
  /** This amount, as far as it lowers the invoices. */
  used: number;
  /**
   * The balance that `askedOf` gives for the account. It is not summed from `invoices`, which
   * leave out remainders of half a unit or less.
   */
  due: number;
  /**
   * What is left of the invoices whose due date has passed; 0 when there are none.
   */
  overdue: number;
  /** Days since the oldest overdue invoice was due. */
  oldest: number;
}

/**
 * Sorts by overdue amount, and by total due where those are equal: overdue 500 comes before
 * overdue 0 with 9000 due, and two customers with nothing overdue are ordered by what they owe. A
 * customer whose balance is half a unit or less is left out, even with open invoices.
 */
export function debtors(today = todayISO()): Debtor[] {
  return [...customerAccounts()]
    .map(([id, account]): Debtor => {
      // `documents` holds each document with its `balance` before the amount on account and `owed`
      // after it. Balances of 300 and 200 with 0 and 150 owed give a `used` of 350, and only the
      // second stays open.
      const { balance, documents } = askedOf(id, account);
      const open = documents.filter(({ owed }) => owed > halfUnit());
      // ISO dates compare correctly as text. An invoice due today is not late yet; tomorrow it is,
      // by one day.
      const late = open.filter(({ document }) => dueOf(document) < today);
      // The 0 in `oldest` covers a customer with no late invoice, since `Math.max` of nothing is
      // -Infinity.
      return {
        id,
        invoices: open.map(({ document, owed }) => [document, owed]),
        used: sum(documents, (each) => each.balance - each.owed),
        due: balance,
        overdue: sum(late, ({ owed }) => owed),
        oldest: Math.max(0, ...late.map(({ document }) => daysBetween(dueOf(document), today))),
      };
    })
    .filter(({ due }) => due > halfUnit())
    .sort((a, b) => b.overdue - a.overdue || b.due - a.due);
}

/** Whether the desk shows, and reminds of, amounts that are not overdue as well. */
export const showsAll = (): boolean => fv('colf', 'over') === 'all';

/**
 * Takes all debtors, so searching or switching the filter doesn't change the figures.
 */
function figures(all: readonly Debtor[], today: string): Html {
  const late = all.filter(({ overdue }) => overdue > 0);
  const longAgo = addDays(today, -90);
  // Counts single invoices, not customers. One due exactly 90 days ago is still left out; it
  // counts from day 91.
  const old = all.flatMap(({ invoices }) => invoices).filter(([invoice]) => dueOf(invoice) < longAgo);
  const sent = S.reminders.filter(({ at }) => at.startsWith(ymOf(today))).length;
  return kpis([
    [
      L('مستحقات متأخرة', 'Overdue receivables'),
      html`${M(
        sum(late, ({ overdue }) => overdue),
        0,
      )} ${cur()}`,
      html`${L('عملاء ', 'Customers ')}<span class="num">${late.length}</span>`,
    ],
    [
      L('إجمالي المستحقات', 'Total receivables'),
      html`${M(
        sum(all, ({ due }) => due),
        0,
      )} ${cur()}`,
    ],
    [
      L('أكثر من 90 يوماً', 'Over 90 days'),
      M(
        sum(old, ([, balance]) => balance),
        0,
      ),
    ],
    [L('تذكيرات هذا الشهر', 'Reminders this month'), html`<span class="num">${sent}</span>`],
  ]);
}

/** The time of the last message to each customer. */
function lastMessages(): Map<string, string> {
  const last = new Map<string, string>();
  // Keeps the latest time whatever the order of the reminders. The empty text sorts before any
  // time, so a customer's first reminder is taken.
  for (const { ct, at } of S.reminders) if (at > (last.get(ct) ?? '')) last.set(ct, at);
  return last;
}

const customerCell = ({ id }: Debtor): Html => html`
  <bdi>${nm(contact(id))}</bdi>
  <span class="s">
    ${contact(id)?.phone ? html`<span class="num">${contact(id)?.phone}</span>` : L('لا يوجد جوال', 'no mobile')}
  </span>
`;

const dueCell = ({ due, used }: Debtor): Html => html`
  ${M(due)}
  ${used > 0 && html`<span class="s">${afterAccount(used)}</span>`}
`;

/**
 * Gives false when nothing is overdue, so that the cell doesn't show a count of 0 days.
 */
const overdueCell = ({ overdue, oldest }: Debtor): Html | false =>
  overdue > 0 &&
  html`
    ${M(overdue)}
    <span class="s">${daysText(oldest)}</span>
  `;

function buttonsCell({ id }: Debtor): Html {
  const links = L('روابط دفع للفواتير المتأخرة', 'Payment links for overdue invoices');
  return html`
    <div class="row">
      <button class="btn sm" data-a="warem" data-id="${id}">${ico('wa', 15)}${L('تذكير', 'Remind')}</button>
      ${
        hasGateway() &&
        html`
          <button class="btn sm icon" data-a="paylinks" data-id="${id}" title="${links}" aria-label="${links}">${ico('link', 15)}</button>
        `
      }
    </div>
  `;
}

export function collectionsDesk(): ViewResult {
  const today = todayISO();
  // The same `today` goes to the list and to the figures, so both agree on what is late even if
  // midnight passes in between.
  const all = debtors(today);
  const last = lastMessages();
  // The chosen filter applies first, then the search by name or phone. A customer with nothing
  // overdue is therefore found only while all open amounts are shown.
  const shown = all
    .filter(({ overdue }) => showsAll() || overdue > 0)
    .filter(({ id }) => match('col', nm(contact(id)), contact(id)?.phone));
  return {
    ...(hasGateway() && { acts: checkButton() }),
    body: html`
      ${figures(all, today)}
      <div class="toolbar">
        ${searchBox('col', L('ابحث باسم العميل أو الجوال', 'Search customer or mobile'))}
        ${segF(
          'colf',
          [
            ['over', L('المتأخرون', 'Overdue')],
            ['all', L('كل المستحقات', 'All open')],
          ],
          'over',
        )}
      </div>
      ${tbl(
        [
          { h: L('العميل', 'Customer'), f: customerCell },
          {
            h: L('الفواتير', 'Invoices'),
            minor: 1,
            f: ({ invoices }) => html`<span class="num">${invoices.map(([{ no }]) => no).join(L('، ', ', '))}</span>`,
          },
          { h: L('المستحق', 'Due'), n: true, f: dueCell, value: ({ due }) => due },
          { h: L('المتأخر', 'Overdue'), n: true, f: overdueCell, value: ({ overdue }) => overdue },
          { h: L('آخر تذكير', 'Last reminder'), minor: 1, f: ({ id }) => stamp(last.get(id), 10) },
          { h: '', f: buttonsCell },
        ],
        shown,
        {
          emptyT: L('لا توجد مستحقات متأخرة', 'Nothing overdue'),
          empty: L('ممتاز، كل العملاء ملتزمون بالسداد.', 'Great: every customer is paying on time.'),
        },
      )}
    `,
  };
}
