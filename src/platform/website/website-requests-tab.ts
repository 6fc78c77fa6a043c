/*
 * Draws the loaded website requests as a table and opens one of them in a dialog for follow-up.
 * Rows come from the shared list `leads`; until it is there, the tab shows the loading state. A
 * click on a row runs `leadview`, which looks the request up again by its id and hands it to
 * `openLead`. The dialog's button runs `leadsave` with the same lookup. `install` has to run
 * before these actions respond.
 */
import type { WebsiteRequest } from '../../cloud/contract.ts';
import { CLOUD } from '../../cloud/state.ts';
import { type Html, html, type Piece } from '../../kernel/html.ts';
import { L, ltr, nm } from '../../kernel/texts.ts';
import { fact, stamp } from '../../shell/cells.ts';
import { openModal } from '../../shell/dialog.ts';
import { ACT, idOf } from '../../shell/registries.ts';
import { tbl } from '../../shell/tables/tables.ts';
import { loading, refreshButton, reload, rowsOf } from '../loaded-lists.ts';
import {
  contactColumn,
  contactFacts,
  dateColumn,
  followUp,
  followUpButtons,
  saveFollowUp,
  stateColumn,
  under,
} from './request-parts.ts';
import { choiceOf, INTERESTS, LEAD_KINDS, LEAD_ST } from './request-states.rules.ts';

/** The console's tab of website requests: trials, demos and partners. */

/** What somebody asks for: a partner tells the number of clients, others what they are interested in. */
function subjectOf({ kind, clients, interest }: WebsiteRequest): Piece {
  // Without a number the empty value itself is returned, so the label never stands alone. With 40
  // clients the English text is "Clients 40".
  if (kind === 'partner') return clients && L('عدد العملاء ', 'Clients ') + clients;
  // A known key shows its name, so `hr` becomes "HR"; anything else is shown as it came. The test
  // for an own key keeps a word such as `constructor` from matching what objects inherit.
  return interest && (Object.hasOwn(INTERESTS, interest) ? nm(INTERESTS[interest]) : interest);
}

export function leadsTab(): Html {
  const leads = rowsOf('leads');
  // Only a list that is not there yet counts as loading. An empty array is truthy and goes on to
  // the table, which then shows its own text for no requests.
  if (!leads) return loading();
  return html`
    <section class="panel">
      <header class="ph">
        <h2>${L('طلبات الموقع: تجربة، عرض مباشر، شراكة', 'Website requests: trials, demos, partners')}</h2>
        <small>${L('تصلك أيضاً على البريد فور إرسالها', 'Each one is also emailed to you')}</small>
        <span class="sp"></span>
        ${refreshButton('leadsreload')}
      </header>
      ${tbl(
        [
          dateColumn(16),
          {
            h: L('الشركة', 'Company'),
            f: ({ company, size, city }) => html`
              <b>${company}</b>
              ${under([size && L('الموظفون ', 'Staff ') + ltr(size), city].filter(Boolean).join(' · '))}
            `,
          },
          {
            h: L('الاسم', 'Name'),
            f: ({ name, role }) => html`
              ${name}
              ${under(role)}
            `,
          },
          contactColumn(),
          {
            h: L('النوع', 'Type'),
            f: (lead) => html`
              <b>${nm(choiceOf(LEAD_KINDS, lead.kind, 'trial'))}</b>
              ${under(lead.slot && stamp(lead.slot))}
              ${under(subjectOf(lead))}
            `,
          },
          stateColumn(LEAD_ST),
        ],
        leads,
        {
          click: 'leadview',
          emptyT: L('لا توجد طلبات بعد', 'No requests yet'),
          empty: html`<p>${L('تظهر هنا الطلبات المرسلة من موقع الخدمة', 'Requests from the public website appear here')}</p>`,
        },
      )}
    </section>
  `;
}

/**
 * Reads the list at the moment of the call, so after a reload it finds the new row. The result is
 * undefined while nothing is loaded or when the id is no longer in the list.
 */
const lead = (id: string): WebsiteRequest | undefined => CLOUD.leads?.find((row) => row.id === id);

function openLead(request: WebsiteRequest | undefined): void {
  // The row may have gone from the list since the table was drawn; then no dialog opens.
  if (!request) return;
  openModal({
    cls: 'mid',
    // Partners need not name a company.
    title: request.company || request.name,
    body: html`
      <dl class="facts">
        ${fact(L('الاسم', 'Name'), request.name)}
        ${contactFacts(request)}
      </dl>
      ${request.message && html`<p class="said" dir="auto">${request.message}</p>`}
      ${followUp(LEAD_ST, L('ملاحظات المتابعة', 'Follow-up notes'), request)}
    `,
    foot: followUpButtons('leadsave', request.id),
  });
}

export function install(): void {
  // The action names must match those used above: `leadsreload` in the refresh button, `leadview`
  // in the table's click and `leadsave` in the dialog's foot.
  ACT.add(null, {
    leadsreload: reload('leads'),
    leadview: (row) => openLead(lead(idOf(row))),
    leadsave: saveFollowUp('PUT /api/owner/leads/:id', lead),
  });
}
