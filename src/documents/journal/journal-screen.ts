/*
 * Connects the buttons and fields of journal entries with the code that edits, posts, marks and
 * reverses them. Handlers find the entry by the id on the clicked button and look it up again, so
 * they act on its present state. Reversing takes two steps: jerevask shows a date and a warning,
 * then jerev reads that date and posts. The handlers for line cells and removed lines are extended
 * here, so that the year-end question follows the lines.
 */
import { html } from '../../kernel/html.ts';
import { L, ltr } from '../../kernel/texts.ts';
import { entry } from '../../ledger/lookups.ts';
import { sourceOf } from '../../ledger/posting/collections.ts';
import { cancelDate, deleteDraft, normLines, openDate, reverseEntry } from '../../ledger/posting/posting.ts';
import type { JournalEntry } from '../../ledger/records.ts';
import { askWith } from '../../shell/dialog.ts';
import { fld, inp, v } from '../../shell/fields.ts';
import { finish, succeeded } from '../../shell/guard.ts';
import { ACT, idOf, ON, VIEWS } from '../../shell/registries.ts';
import { againHint } from '../cancel-date.ts';
import { SRC } from '../entry-source.ts';
import { toOpen } from '../places.ts';
import { answerOf, askClosedYear, markClosing } from './closing-mark.ts';
import {
  asksAboutEntry,
  enterOpening,
  enterTransfer,
  jeEditor,
  postEntryDraft,
  redrawClosing,
  saveEdited,
} from './journal-editor.ts';
import { journalList } from './journal-list.ts';
import { entryView } from './journal-view.ts';

/** What can be done with journal entries. */

function askReversalDate(reversed: Readonly<JournalEntry>): void {
  // The balance sheet at the end of the year would go on showing a closing that is reversed later.
  const date = cancelDate(reversed, reversed.closes ? reversed.date : undefined);
  // The date openDate gives for the entry's own date. If it lies before the proposed one, the hint
  // below mentions it; ISO dates compare correctly as text.
  const first = openDate(reversed.date);
  const schedule = reversed.src && sourceOf(reversed.src)?.schedules;
  // The warning of the schedule's own source comes first, and the general one stands in only when
  // that gives null or undefined. An entry without a schedule doesn't get the general text.
  const warning =
    SRC[schedule ?? '']?.reversal?.(reversed) ??
    (schedule &&
      L(
        'يبقى القيد مرحّلاً في جدوله فلا يُرحّل من جديد. بعد العكس سجّل المبلغ الصحيح بقيد يومية.',
        "Its schedule goes on counting this entry as posted and won't post it again. After the reversal, enter the correct amounts as a journal entry.",
      ));
  askWith(html`
    ${!!warning && html`<p class="warn">${warning}</p>`}
    ${fld(L('تاريخ القيد العكسي', 'Reversal date'), inp('j_rev', date, { type: 'date' }))}
    ${first < date && html`<span>${againHint(first)}</span>`}
    <button class="btn primary" data-a="jerev" data-id="${reversed.id}">${L('ترحيل العكس', 'Post reversal')}</button>
  `);
}

export function install(): void {
  VIEWS.add({ journal: journalList });
  ACT.add(toOpen('gl.view', entry), {
    jeview: (element) => entryView(idOf(element)),
  });
  // jenew calls the editor without arguments, because a handler is passed the clicked element and
  // jeEditor would take that for a draft to copy.
  ACT.add('gl.create', {
    jenew: () => jeEditor(),
    jeopening: enterOpening,
    jetransfer: enterTransfer,
    jesave: saveEdited,
    // Opening balances only go on to their review, so their lines are checked first and no message
    // says they were posted. For other drafts, a question from asksAboutEntry ends this click
    // without posting.
    jepost(element) {
      const draft = entry(idOf(element));
      if (draft?.opening) succeeded(() => normLines(draft.lines)) && postEntryDraft(draft);
      else if (draft && !asksAboutEntry(draft, element)) finish(() => postEntryDraft(draft), L('تم الترحيل', 'Posted'));
    },
    // The status is tested again, so a button left over from before posting can't open a posted
    // entry for editing.
    jeedit(element) {
      const draft = entry(idOf(element));
      if (draft?.status === 'draft') jeEditor(draft);
    },
  });
  ACT.add('gl.post', {
    jeclosesask(element) {
      const closing = entry(idOf(element));
      if (closing) askClosedYear(closing);
    },
    // The button's value 'none' becomes false, which is an answer; the end of a year stays as it
    // is, and an empty value means no answer.
    jecloses: (element) => finish(() => markClosing(idOf(element), answerOf(element.dataset['v'])), L('تم الحفظ', 'Saved')),
  });
  ON.add({ jedate: (_field, _argument, kind) => kind === 'change' && redrawClosing() });
  // The earlier handler has to run first: it writes the cell into the edited document, from which
  // redrawClosing reads the lines.
  ON.wrap('ln', 'year-end closing', (earlier) => (field, argument, kind) => {
    earlier(field, argument, kind);
    if (kind === 'change') redrawClosing();
  });
  // Removing a line can change the question too. Adding one can't, since cleanLines drops a blank
  // journal row.
  ACT.wrap('lrm', 'year-end closing', (earlier) => (button, event) => {
    earlier(button, event);
    redrawClosing();
  });
  ACT.add('gl.cancel', {
    jedel: (element) => finish(() => deleteDraft(idOf(element)), L('تم الحذف', 'Deleted')),
    jerevask(element) {
      const reversed = entry(idOf(element));
      if (reversed) askReversalDate(reversed);
    },
    // An empty date skips openDate and reaches reverseEntry as undefined. The message is worded
    // beforehand from openDate, while reverseEntry gets the date as chosen, so both have to move a
    // date in a locked period alike.
    jerev(element) {
      const chosen = v('j_rev');
      const date = chosen && openDate(chosen);
      const done =
        date === chosen
          ? L('تم عكس القيد', 'Entry reversed')
          : L(
              `تم عكس القيد بتاريخ ${ltr(date)}، لأن الفترة قبله مقفلة`,
              `Entry reversed on ${date}, as the period before it is locked`,
            );
      finish(() => reverseEntry(idOf(element), chosen || undefined), done);
    },
  });
}
