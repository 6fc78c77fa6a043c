/*
 * Draws the service desk, the console tab from which the operator and the accountants reach their
 * clients' books, and the dialog of a single client. No list of clients is kept: it is derived at
 * each use from the platform store, with the figures in `BKD` joined to the companies by id.
 * Drawing the desk starts the load of those figures, and the end of the load draws the desk again,
 * so the whole page must cope with missing sums. A click on a row opens the dialog, where the
 * operator can also assign an accountant.
 */
import { keep } from '../../kernel/atomic.ts';
import { type Html, html, type Piece } from '../../kernel/html.ts';
import { OWNER, PLAT, STAFF, type TenantRecord } from '../../kernel/state.ts';
import { fail, L, nm } from '../../kernel/texts.ts';
import { monLabel } from '../../ledger/dates.ts';
import { D, fact, figs, pill } from '../../shell/cells.ts';
import { closeButton, openModal } from '../../shell/dialog.ts';
import { fld, sel, v } from '../../shell/fields.ts';
import { finish } from '../../shell/guard.ts';
import { ico } from '../../shell/icons.ts';
import { errorBox } from '../../shell/messages.ts';
import { ACT, idOf } from '../../shell/registries.ts';
import { fv, match, searchBox, segF } from '../../shell/tables/filters.ts';
import { tbl } from '../../shell/tables/tables.ts';
import { PTAB_X } from '../../tenancy/console.ts';
import { pAudit, tenantRec } from '../../tenancy/stores.ts';
import { isServedBy } from '../clients.rules.ts';
import { svcOf } from '../packages.rules.ts';
import { bkPlanOf, bkSvcName } from '../packages.ts';
import { bkBar, bkDays, bkFilName } from '../service/client.ts';
import { bkTeamPanel } from './accountants-screen.ts';
import { bkAgg, bkNextOf, type DeskClient, deskTotals, overdueIn, waitingIn } from './desk.rules.ts';
import { BKD, bkDeskLoad } from './desk-figures.ts';
import { packagesPanel } from './package-editor.ts';
import { bkPeople, personWith } from './people.ts';

/** The service desk: all clients at a glance, and the way into their books. */

/** The clients of the service; for an accountant only the own ones. */
const bkClients = (): DeskClient[] =>
  (PLAT?.tenants ?? []).flatMap((tenant) => {
    // An internal tenant yields `false` here and drops out like one without a package. For an
    // accountant the tenant must also be served by that person. `flatMap` removes the empty arrays
    // and takes the single object as it is. A company that is not in `BKD.sums` stays in the list
    // with an undefined `sum`, so it still counts as a company.
    const plan = !tenant.internal && bkPlanOf(tenant);
    if (!plan || (STAFF && !isServedBy(tenant, STAFF.id))) return [];
    return { tenant, plan, companies: tenant.companies.map((company) => ({ company, sum: BKD.sums[company.id] })) };
  });

/**
 * The dash means that there is nothing to show, the dots that a figure has not been loaded. Cells
 * built on `bkAgg` can't tell the two apart, because a missing sum counts as 0 there: they show
 * the dash during the first load too.
 */
const nothing = html`<span class="muted">—</span>`;
const loading = html`<span class="muted">…</span>`;
const num = (value: Piece): Html => html`<span class="num">${value}</span>`;

/**
 * Gets all clients of the desk, before search and filter, so the figures don't change while
 * somebody narrows the table. The close is counted by company, not by client: two clients with
 * four companies, one of them closed, give "1 / 4". Companies not loaded yet are in the 4 but
 * can't be in the 1.
 */
const totals = (clients: readonly DeskClient[]): Html => {
  const { companies, docsNew, unread, overdue, dueSoon, closed } = deskTotals(clients);
  return figs([
    ...(STAFF
      ? [[L('عملائي', 'My clients'), num(clients.length), html`${L('شركات', 'Companies')} ${num(companies)}`] as const]
      : []),
    [L('مستندات جديدة', 'New documents'), num(docsNew), html`${L('رسائل غير مقروءة', 'Unread messages')} ${num(unread)}`],
    [
      L('إقرارات متأخرة', 'Overdue filings'),
      overdue ? html`<span class="num worse">${overdue}</span>` : num(0),
      html`${L('مستحقة خلال 14 يوماً', 'Due within 14 days')} ${num(dueSoon)}`,
    ],
    [
      L('إقفال الشهر السابق', 'Last month close'),
      html`${num(closed)} <small>/ ${num(companies)}</small>`,
      L('شركات أُقفلت', 'companies closed'),
    ],
  ]);
};

/**
 * Documents and messages together decide whether the cell is filled. With 0 new documents and 2
 * unread messages it shows a bold 0 and the tag with 2; only when both are 0 does the dash appear.
 */
const newItems = (client: DeskClient): Html => {
  const unread = bkAgg(client, (sum) => sum.msgsForStaff);
  if (!waitingIn(client)) return nothing;
  return html`
    <span class="row fresh-n">
      <b>${num(bkAgg(client, (sum) => sum.docsNew))}</b>
      ${unread > 0 && html`<span class="tag gold">${ico('chat', 13)} ${num(unread)}</span>`}
    </span>
  `;
};

/**
 * Speaks for the first company of the client only, while the neighbouring columns add up all of
 * them. The closes of the other companies are in the client's dialog.
 */
function monthClose({ companies: [first] }: DeskClient): Html {
  if (!first?.sum) return loading;
  const { closeDone, closeTotal, closeYm, sent } = first.sum;
  return html`
    ${bkBar(closeDone, closeTotal)}
    <span class="s">${monLabel(closeYm, true)}${!sent && ` · ${L('بانتظار المستندات', 'waiting for documents')}`}</span>
  `;
}

/**
 * The count of late filings and the next filing are independent, so the cell can show either or
 * both. The next one is the earliest among the client's companies, as `bkNextOf` picks it.
 */
function deadline(client: DeskClient): Html {
  const [late, next] = [overdueIn(client), bkNextOf(client)];
  if (!late && !next) return nothing;
  return html`
    ${late > 0 && html`${pill('overdue', html`${L('متأخر', 'Overdue')} ${late}`)} `}
    ${next && html`${bkFilName(next)}<span class="s">${D(next.due)} · ${bkDays(next.days)}</span>`}
  `;
}

/** Whether the chosen filter shows the client. */
function passes(client: DeskClient): boolean {
  // "docs" also matches clients that have only unread messages, as `waitingIn` adds both. Clients
  // without loaded figures count as 0 and stay hidden under "docs" and "late" until the load ends.
  // "mine" is offered to the operator only and compares with the operator's own id, since
  // operators can serve clients too. Any other value lets every client through.
  const filter = fv('bkdesk', 'all');
  if (filter === 'docs') return waitingIn(client) > 0;
  if (filter === 'late') return overdueIn(client) > 0;
  return filter !== 'mine' || client.tenant.bkAcct === OWNER?.id;
}

/**
 * Each row is a copy of the client with the tenant's id added as `id`, the value by which
 * `clientCard` finds the client again after a click.
 */
function clientTable(clients: readonly DeskClient[]): Html {
  // Filter and search must both agree. The search looks at the code, both names and the
  // accountant's name.
  const shown = clients.filter(
    (client) =>
      passes(client) && match('bkdesk', client.tenant.code, client.tenant.ar, client.tenant.en, client.tenant.bkAcctName),
  );
  return tbl(
    [
      {
        h: L('العميل', 'Client'),
        f: ({ tenant, plan }) => html`
          <b>${nm(tenant)}</b>
          <span class="s">${num(tenant.code)} · ${nm(plan)}</span>
        `,
      },
      ...(STAFF
        ? []
        : [
            {
              h: L('المحاسب', 'Accountant'),
              // Shows the name stored with the tenant at the time of assignment, not a fresh
              // lookup among the people. An empty name means that nobody is assigned.
              f: ({ tenant }: DeskClient) => tenant.bkAcctName || pill('overdue', L('غير معيّن', 'Unassigned')),
            },
          ]),
      { h: L('جديد', 'New'), f: newItems },
      {
        h: L('استفسارات مفتوحة', 'Open questions'),
        f: (client) => {
          const questions = bkAgg(client, (sum) => sum.docsQuery);
          return questions ? html`<b>${num(questions)}</b>` : nothing;
        },
      },
      { h: L('إقفال الشهر', 'Month close'), f: monthClose },
      { h: L('الموعد القادم', 'Next deadline'), f: deadline },
    ],
    shown.map((client) => ({ ...client, id: client.tenant.id })),
    {
      click: 'bkclient',
      cls: 'cards desk-t',
      emptyT: STAFF
        ? L('لم يُعيَّن لك عملاء بعد', 'No clients assigned to you yet')
        : L('لا يوجد عملاء لخدمة الدفاتر بعد', 'No bookkeeping clients yet'),
      ...(!STAFF && {
        empty: L(
          'فعّل باقة إمساك الدفاتر لأي مشترك من نموذج الاشتراك، وعيّن له محاسباً.',
          'Switch on a bookkeeping plan for any subscriber in the subscription form and assign an accountant.',
        ),
      }),
    },
  );
}

/** The desk of the operator and of the accountants. */
export function deskBody(): Html {
  // Not awaited: the page is drawn at once with the figures at hand. This can't run in circles,
  // although the load draws the desk again, because a load that is running or ended less than 20
  // seconds ago makes the call return immediately. A failed load sets that time as well.
  void bkDeskLoad();
  // Derived once, so that the totals, the table and the loading hint below agree with each other.
  const clients = bkClients();
  const placeholder = STAFF
    ? L('ابحث باسم العميل', 'Search client')
    : L('ابحث باسم العميل أو المحاسب', 'Search client or accountant');
  // Without clients the toolbar is left out, and the loading hint too, since `isComplete` is true
  // for an empty list. The panels for the team and the packages are the operator's alone.
  return html`
    ${totals(clients)}
    ${
      clients.length > 0 &&
      html`
        <div class="toolbar">
          ${searchBox('bkdesk', placeholder)}
          ${segF(
            'bkdesk',
            [
              ['all', L('الكل', 'All')],
              ['docs', L('بها جديد', 'Has new items')],
              ['late', L('متأخرة', 'Overdue')],
              ...(STAFF ? [] : [['mine', L('عملائي', 'Mine')] as const]),
            ],
            'all',
          )}
        </div>
      `
    }
    ${clientTable(clients)}
    ${
      !deskTotals(clients).isComplete &&
      html`<p class="hint" role="status">${L('جارٍ تحميل أرقام العملاء…', 'Loading client figures…')}</p>`
    }
    ${!STAFF && html`${bkTeamPanel()}${packagesPanel()}`}
  `;
}

/**
 * The dialog's main button passes an empty company id and so names only the client; the buttons in
 * the rows name one company.
 */
const openButton = (tenantId: string, companyId: string, caption: string, classes: string): Html =>
  html`<button class="btn ${classes}" data-a="bkopen" data-t="${tenantId}" data-c="${companyId}">${caption}</button>`;

/**
 * The field name `bk_acct` ties this form to `assign`, which reads the choice from the page.
 */
const assignment = ({ id, bkAcct }: Readonly<TenantRecord>): Html => html`
  <div class="fgrid">
    ${fld(
      L('المحاسب المسؤول', 'Assigned accountant'),
      sel(
        'bk_acct',
        bkPeople().map((person) => [person.id, person.name]),
        bkAcct,
        { ph: L('بدون تعيين', 'Unassigned') },
      ),
    )}
    <div class="fld end">
      <button class="btn" data-a="bkassign" data-id="${id}">${L('حفظ التعيين', 'Save assignment')}</button>
    </div>
  </div>
`;

/**
 * The client is looked up again among those the user may see, so an id outside that list opens
 * nothing.
 */
function clientCard(id: string): void {
  const client = bkClients().find(({ tenant }) => tenant.id === id);
  if (!client) return;
  const { tenant, plan, companies } = client;
  const { name, email, phone } = tenant.contact;
  // Empty entries are dropped before joining, so a contact with only an email gets no stray
  // separator, and one with neither gets no second line.
  const reached = [phone, email].filter(Boolean).map(num);
  // Here each company has its own row, and a loaded 0 is shown as 0 while a missing sum shows the
  // dots. The overdue column is the exception: its dash covers both cases.
  openModal({
    cls: 'wide',
    title: html`${nm(tenant)} · ${nm(plan)}`,
    body: html`
      ${errorBox}
      <dl class="facts">
        ${fact(L('رقم الاشتراك', 'Subscription'), num(tenant.code))}
        ${fact(
          L('المسؤول لدى العميل', 'Client contact'),
          html`${name || '—'}${reached.length > 0 && html`<br><small>${html.join(reached, ' · ')}</small>`}`,
        )}
        ${fact(L('بداية الخدمة', 'Service start'), tenant.bkSince ? D(tenant.bkSince) : '—')}
      </dl>
      <div class="chips">
        ${svcOf(plan).map((key) => html`<span class="tag">${ico('check', 13)} ${bkSvcName(key)}</span>`)}
      </div>
      ${!STAFF && assignment(tenant)}
      ${tbl(
        [
          { h: L('الشركة', 'Company'), f: ({ company }) => html`<b>${nm(company)}</b>` },
          { h: L('جديد', 'New'), n: true, f: ({ sum }) => (sum ? num(sum.docsNew) : loading) },
          { h: L('رسائل', 'Messages'), n: true, f: ({ sum }) => (sum ? num(sum.msgsForStaff) : loading) },
          { h: L('الإقفال', 'Close'), f: ({ sum }) => (sum ? bkBar(sum.closeDone, sum.closeTotal) : loading) },
          {
            h: L('متأخر', 'Overdue'),
            f: ({ sum }) =>
              sum?.overdue.length
                ? sum.overdue.map((filing) => html`<span class="tag">${bkFilName(filing)} ${D(filing.due)}</span> `)
                : nothing,
          },
          { h: '', cls: 'go', f: ({ company }) => openButton(id, company.id, L('فتح الدفاتر', 'Open books'), 'sm') },
        ],
        companies,
      )}
    `,
    foot: html`
      ${openButton(id, '', L('فتح دفاتر العميل', 'Open client books'), 'primary')}
      <span class="sp"></span>
      ${closeButton(L('إغلاق', 'Close'))}
    `,
  });
}

function assign(id: string): void {
  // `fail` throws, so nothing has been changed when the subscriber has disappeared since the
  // dialog was opened.
  const tenant = tenantRec(id) ?? fail('لم يعد هذا المشترك موجوداً', 'This subscriber no longer exists');
  const person = personWith(v('bk_acct'));
  // The empty choice finds no person and clears both fields. Id and name must change together: the
  // "mine" filter compares the id, while the table and the search use the name.
  Object.assign(keep(tenant), { bkAcct: person?.id ?? '', bkAcctName: person?.name ?? '' });
  pAudit('assign accountant', `${tenant.code} → ${person?.name ?? '-'}`);
}

/**
 * Counts waiting items, not clients: one client with 3 documents and 1 message and another with 2
 * documents give "(6)". With 0, as before the first load, the brackets are left out.
 */
const waitingLabel = (): string => {
  const waiting = bkClients().reduce((sum, client) => sum + waitingIn(client), 0);
  return L('خدمة الدفاتر', 'Bookkeeping') + (waiting ? ` (${waiting})` : '');
};

export function install(): void {
  // The id must stay equal to the one that `isDeskShown` compares with `UI.pt`, or the operator's
  // desk would not be drawn again after a load. The label is passed as a function so that its
  // count can follow the figures.
  PTAB_X.push({ id: 'bkdesk', at: 2, show: () => true, label: waitingLabel, body: deskBody });
  ACT.add(null, {
    bkclient: (row) => clientCard(idOf(row)),
    bkassign: (button) => finish(() => assign(idOf(button)), L('تم تعيين المحاسب', 'Accountant assigned')),
  });
}
