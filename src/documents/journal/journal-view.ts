/*
 * Shows one journal entry in a dialog, with its facts, lines and the buttons its state allows.
 * entryView looks the entry up and derives its state once; title and buttons follow from that. The
 * buttons carry only an action name and the id, and the handlers registered in journal-screen.ts
 * do the work. Whether the closing note and its button appear is decided in closing-mark.ts.
 */
import { type Html, html } from '../../kernel/html.ts';
import { L } from '../../kernel/texts.ts';
import { entry } from '../../ledger/lookups.ts';
import { isManual } from '../../ledger/posting/collections.ts';
import type { JournalEntry } from '../../ledger/records.ts';
import { entryLines } from '../../shell/accounts/entry-lines.ts';
import { D, fact, ownOrder } from '../../shell/cells.ts';
import { askPlace, openModal } from '../../shell/dialog.ts';
import { ico } from '../../shell/icons.ts';
import { pendingBanner, withdrawBtn } from '../../tenancy/approvals/approvals.ts';
import { openSource, sourceName } from '../entry-source.ts';
import { VIEW_PANELS, viewFoot, viewTitle } from '../places.ts';
import { closingButton, closingNote } from './closing-mark.ts';
import { entryState } from './journal-list.ts';

/** The view of a journal entry. */

const entryNo = (id: string): Html => html`<span class="num">${entry(id)?.no}</span>`;

/**
 * The link appears only if openSource finds something to open; otherwise the name of the source
 * stands alone.
 */
function sourceFact(document: Readonly<JournalEntry>): Html {
  const source = openSource(document);
  return html`
    ${sourceName(document)} ${
      source && html`<button class="link" data-a="${source.action}" data-id="${source.id}">${source.caption}</button>`
    }
  `;
}

/**
 * reversedBy and reversalOf hold ids of entries, so entryNo looks up the number that readers know.
 * Each of the two facts is left out when its field is empty.
 */
const facts = (document: Readonly<JournalEntry>): Html => html`
  <dl class="facts">
    ${fact(L('التاريخ', 'Date'), D(document.date))}
    ${fact(L('المرجع', 'Reference'), html`<span class="num">${document.ref || '—'}</span>`)}
    ${fact(L('المصدر', 'Source'), sourceFact(document))}
    ${document.reversedBy && fact(L('عُكس بالقيد', 'Reversed by'), entryNo(document.reversedBy))}
    ${document.reversalOf && fact(L('عكس للقيد', 'Reverses'), entryNo(document.reversalOf))}
  </dl>
`;

const draftButtons = (id: string): Html => html`
  <button class="btn primary" data-a="jepost" data-id="${id}">${L('ترحيل', 'Post')}</button>
  <button class="btn" data-a="jeedit" data-id="${id}">${L('تعديل', 'Edit')}</button>
  <button class="btn danger" data-a="jedel" data-id="${id}">${L('حذف', 'Delete')}</button>
`;

/**
 * This posts nothing yet: jerevask first asks for the date, and the button in that question posts
 * the reversal.
 */
const reverseButton = (id: string): Html => html`
  <button class="btn" data-a="jerevask" data-id="${id}">${ico('undo', 16)}${L('عكس القيد', 'Reverse entry')}</button>
`;

const postedHint = (): Html => html`
  <span class="hint">
    ${L(
      'القيود المرحّلة لا تُعدّل ولا تُحذف، وتُصحّح بقيد عكسي.',
      'Posted entries are never edited or deleted; they are corrected by reversal.',
    )}
  </span>
`;

/**
 * Does nothing for an id without an entry, such as that of a draft deleted in the meantime.
 */
export function entryView(id: string): void {
  const document = entry(id);
  if (!document) return;
  const state = entryState(document);
  // The state 'posted' already excludes drafts and entries that have been reversed. A reversal
  // can't itself be reversed from here, nor can an entry that isManual rejects.
  const reversible = state === 'posted' && isManual(document) && !document.reversalOf;
  // A draft awaiting approval has the state 'pending', not 'draft', so it gets no buttons to post,
  // edit or delete.
  const buttons = html`
    ${withdrawBtn(document)}
    ${state === 'draft' && draftButtons(id)}
    ${reversible && reverseButton(id)}
    ${closingButton(document)}
  `;
  // The hint about corrections tests the status instead of the state, so reversed entries show it
  // as well, while pending ones don't.
  openModal({
    cls: 'wide',
    att: ['je', id],
    title: viewTitle(L('قيد يومية', 'Journal entry'), document.no, state),
    body: html`
      ${VIEW_PANELS('je', document)}
      ${pendingBanner(document)}
      ${facts(document)}
      <p>${ownOrder(document.memo)}</p>
      ${closingNote(document)}
      ${entryLines(document.lines)}
      ${askPlace}
    `,
    foot: viewFoot('je', document, buttons, document.status !== 'draft' && postedHint()),
  });
}
