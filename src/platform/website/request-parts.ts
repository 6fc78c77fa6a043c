/*
 * Supplies the columns, facts and follow-up form shared by the lists of people who wrote through
 * the website. The lists pass in their own table of states, so nothing here depends on which kind
 * of request is shown. followUp draws the fields rq_status and rq_notes, followUpButtons a button
 * with the request's id, and saveFollowUp reads all three again; they have to be used in the same
 * dialog.
 */
import { call } from '../../cloud/connection.ts';
import { type Html, html, type Piece } from '../../kernel/html.ts';
import { L, nm } from '../../kernel/texts.ts';
import { chatAddress } from '../../output/phones.rules.ts';
import { fact, pill, stamp } from '../../shell/cells.ts';
import { closeButton, closeModal } from '../../shell/dialog.ts';
import { area, fld, raw, sel, v } from '../../shell/fields.ts';
import { refresh } from '../../shell/frame.ts';
import { attempt } from '../../shell/guard.ts';
import { errorBox, toast } from '../../shell/messages.ts';
import { idOf } from '../../shell/registries.ts';
import type { TableColumn } from '../../shell/tables/tables.ts';
import { mailAddress } from './contact-links.rules.ts';
import { choiceOf, type RequestState } from './request-states.rules.ts';

/** What the lists of website requests and job applications have in common. */

interface Request {
  id: string;
  created: string;
  email: string;
  phone: string;
  /**
   * Not shown by anything here; it reaches chatAddress along with the phone, since phoneLink
   * passes the whole request.
   */
  country?: string;
  status: string;
  notes: string;
}

/**
 * Gives false for an empty text, so that no empty second line is drawn in the cell.
 */
export const under = (text: Piece): Html | false => !!text && html`<span class="s">${text}</span>`;

const mailLink = (email: string): Html => html`<a class="num" href="${mailAddress(email)}">${email}</a>`;

const phoneLink = (request: Request): Html => html`
  <a class="num" dir="ltr" href="${chatAddress(request)}" target="_blank" rel="noopener noreferrer">${request.phone}</a>
`;

/**
 * A missing email or phone is passed on as the empty value itself, so no link without a target is
 * made.
 */
export const contactFacts = (request: Request): Piece => [
  fact(L('البريد', 'Email'), request.email && mailLink(request.email)),
  fact(L('الجوال', 'Mobile'), request.phone && phoneLink(request)),
];

export const dateColumn = (length: number): TableColumn<Request> => ({
  h: L('التاريخ', 'Date'),
  f: ({ created }) => stamp(created, length),
});

export const contactColumn = (): TableColumn<Request> => ({
  h: L('التواصل', 'Contact'),
  // The phone is plain text in the list; the link to a chat is only in the dialog's facts.
  f: ({ email, phone }) => html`
    ${mailLink(email)}
    ${under(phone && html`<span class="num" dir="ltr">${phone}</span>`)}
  `,
});

export const stateColumn = (states: Record<string, RequestState>): TableColumn<Request> => ({
  h: L('الحالة', 'Status'),
  f: ({ status }) => {
    // The status is plain text, so it may not be a key of the table; "new" is the choice named for
    // that case.
    const state = choiceOf(states, status, 'new');
    return pill(state.pill, nm(state));
  },
});

/** The fields with which the operator follows a request up. */
export const followUp = (states: Record<string, RequestState>, notes: string, request: Request): Html => html`
  <div class="fgrid">
    ${fld(
      L('الحالة', 'Status'),
      sel(
        'rq_status',
        Object.entries(states).map(([key, state]) => [key, nm(state)]),
        request.status,
      ),
    )}
  </div>
  ${fld(notes, area('rq_notes', request.notes))}
  ${errorBox}
`;

export const followUpButtons = (action: string, id: string): Html => html`
  <button class="btn primary" data-a="${action}" data-id="${id}">${L('حفظ', 'Save')}</button>
  ${closeButton(L('إغلاق', 'Close'))}
`;

/** Stores the state and the notes that the operator entered, and shows them in the list. */
export const saveFollowUp =
  (endpoint: 'PUT /api/owner/leads/:id' | 'PUT /api/owner/jobs/:id', find: (id: string) => Request | undefined) =>
  (button: HTMLElement): Promise<void> =>
    attempt(button, async () => {
      // Read before the request is sent, so that the list later gets exactly what the server got,
      // even if the fields change meanwhile.
      const changes = { status: v('rq_status'), notes: raw('rq_notes') };
      // The list and the dialog stay as they are until the server has accepted the change; a
      // refusal skips the lines below.
      await call(endpoint, changes, idOf(button));
      // Changes the loaded row in place, which saves fetching the list again. If the row is gone
      // by now, the changes land in a throwaway object and the rest runs as usual.
      Object.assign(find(idOf(button)) ?? {}, changes);
      closeModal();
      refresh();
      toast(L('تم الحفظ', 'Saved'));
    });
