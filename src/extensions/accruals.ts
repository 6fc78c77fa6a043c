/*
 * Lets a manual journal entry be marked as an accrual and posts its reversal along with it. The
 * ledger itself stays unchanged: a checkbox and a note are added to the editor and the view, and
 * the functions that save and post drafts are wrapped. Saving puts the mark on the draft, and
 * posting later reads it from there, so the two steps share nothing but the entry.
 */
import { EDITOR_FIELDS, VIEW_PANELS } from '../documents/places.ts';
import { atomic, keep } from '../kernel/atomic.ts';
import { type Html, html } from '../kernel/html.ts';
import { L } from '../kernel/texts.ts';
import { ymAdd, ymOf } from '../ledger/dates.ts';
import { postDraft, reverseEntry, saveJournalDraft } from '../ledger/posting/posting.ts';
import type { JournalEntry } from '../ledger/records.ts';
import { D } from '../shell/cells.ts';
import { chk, ticked } from '../shell/fields.ts';

/** Accruals: manual entries that are reversed on the first day of the next month. */

declare module '../ledger/records.ts' {
  interface JournalEntry {
    /** The entry is an accrual: posting it posts its reversal, too. */
    autoRev?: boolean;
  }
}

/**
 * The checkbox is drawn under this id and looked up by it on saving, so both must use the
 * constant.
 */
const FIELD = 'j_autorev';

const accrualField = (entry: JournalEntry | undefined): Html => html`
  <div class="full">
    ${chk(
      FIELD,
      !!entry?.autoRev,
      L('قيد استحقاق: يُعكس تلقائياً في أول يوم من الشهر التالي', 'Accrual: reverse automatically on the first day of next month'),
    )}
  </div>
`;

const reversalNote = (date: string): Html => html`
  <p class="note">${L('قيد استحقاق: يُعكس تلقائياً بتاريخ', 'Accrual: reversed automatically on')} ${D(nextMonth1(date))}</p>
`;

/**
 * The day within the month plays no part: entries of 1 and of 31 January are both reversed on 1
 * February.
 */
const nextMonth1 = (date: string): string => `${ymAdd(ymOf(date), 1)}-01`;

export function install(): void {
  EDITOR_FIELDS.add('accruals', (kind, entry) => (kind === 'je' ? accrualField(entry as JournalEntry | undefined) : undefined));
  // Only a draft gets the note, as it announces something still to come.
  VIEW_PANELS.add('accruals', (kind, record) =>
    kind === 'je' && record.status === 'draft' && record.autoRev ? reversalNote(record.date) : undefined,
  );
  // Drafts that are saved without the editor keep their mark.
  saveJournalDraft.wrap('accruals', (earlier) => (input) => {
    // The wrapped function goes first, because the mark is set on the draft that it returns.
    const draft = earlier(input);
    // A missing mark counts as unticked, so an ordinary entry isn't touched. The draft is passed
    // to keep only when the checkbox and the mark really differ.
    if (document.getElementById(FIELD) && ticked(FIELD) !== !!draft.autoRev) keep(draft).autoRev = ticked(FIELD);
    return draft;
  });
  // The entry and its reversal are posted as one step: if the reversal fails, the accrual must not
  // stay posted without it.
  postDraft.wrap(
    'accruals',
    (earlier) => (id) =>
      atomic(() => {
        const posted = earlier(id);
        // An entry that already has a reversal doesn't get a second one.
        if (posted.autoRev && !posted.reversedBy)
          reverseEntry(
            id,
            nextMonth1(posted.date),
            L('عكس تلقائي لقيد الاستحقاق ', 'Automatic reversal of accrual ') + posted.no,
          );
        return posted;
      }),
  );
}
