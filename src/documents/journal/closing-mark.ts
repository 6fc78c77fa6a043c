import { type Html, html } from '../../kernel/html.ts';
import { fail, L, ltr } from '../../kernel/texts.ts';
import { closableYears, mayCloseYear } from '../../ledger/balances/open-results.ts';
import { entry, openBooks } from '../../ledger/lookups.ts';
import { canClose, cannotClose, closesText, hasClosingAccounts, isAnswered } from '../../ledger/posting/closings.ts';
import { isManual } from '../../ledger/posting/collections.ts';
import { checkClosing } from '../../ledger/posting/posting.ts';
import type { JournalEntry } from '../../ledger/records.ts';
import { askWith } from '../../shell/dialog.ts';
import { fld, type Option, sel, v } from '../../shell/fields.ts';
import { markEntry } from '../entry-mark.ts';

/** The question whether an entry closes a year, in the editor and on posted entries, and its answer. */

const FIELD = 'j_closes';

type Answered = Pick<JournalEntry, 'date' | 'lines' | 'closes'> & { id?: string | undefined };

const question = (): string => L('هل يُقفل هذا القيد سنة مالية؟', 'Does this entry close a year?');

/** The value of the answer "No" in the field and on buttons. */
const NO = 'none';

const answers = (date: string): Option[] => [
  ...closableYears(date).map((end): Option => [end, L(`نعم، السنة المنتهية في ${ltr(end)}`, `Yes, the year ending ${end}`)]),
  [NO, L('لا، يسجّل إيرادات أو مصروفات أو يصحّحها', 'No, it records or corrects revenue or costs')],
];

/** What an answer stands for; undefined without one. */
export const answerOf = (value: string | undefined): JournalEntry['closes'] => (value === NO ? false : value || undefined);

/** Whether an entry is asked. Recurring ones bring an answer, whatever their lines. */
const isAsked = (edited: Answered): boolean =>
  mayCloseYear(edited) || (!!edited.closes && hasClosingAccounts(edited.lines, openBooks));

/** The question in the editor. */
export function closingField(edited: Answered): Html | false {
  if (!isAsked(edited)) return false;
  const { date, lines, closes } = edited;
  return html`
    <div class="fgrid">
      ${fld(question(), sel(FIELD, answers(date), closes === false ? NO : closes, { ph: L('اختر', 'Choose') }), 'span2', true)}
    </div>
    <p class="hint">
      ${
        hasClosingAccounts(lines, openBooks)
          ? L(
              'اختر «نعم» أيضاً إذا كان واحداً من عدة قيود إقفال، أو يلغي قيد إقفال سابقاً.',
              'Also choose “Yes” for each of several closing entries, and for an entry that cancels one.',
            )
          : L(
              'إذا كان يُقفل سنة فسجّل الزكاة والضرائب والنقد والمخزون والعملاء والموردين في قيد مستقل، ولا تختر «لا»، وإلا ظهرت نتيجة السنة صفراً في قائمة الدخل.',
              'If it closes a year, post zakat, taxes, cash, stock, customers and suppliers in an entry of their own. Don’t choose “No” instead: the income statement of the year would show 0.',
            )
      }
    </p>
  `;
}

/** The answer in the editor. An entry that isn't asked has none. */
export const editedAnswer = (edited: Answered): JournalEntry['closes'] => (isAsked(edited) ? answerOf(v(FIELD)) : undefined);

/**
 * Refuses to post an entry that has to say whether it closes a year and doesn't, or whose accounts can't be those of a closing.
 * Whether it takes what is left is checked when it is posted, as the steps before it may still await their approval.
 */
export function checkAnswer(posted: Answered): void {
  if (posted.closes && !hasClosingAccounts(posted.lines, openBooks)) fail(...cannotClose(posted, openBooks));
  if (!isAnswered(posted.closes) && mayCloseYear(posted))
    fail(
      'هل يُقفل هذا القيد سنة مالية؟ أجب عن السؤال أسفل السطور قبل الترحيل',
      'Does this entry close a year? Answer below the lines in the editor before you post it',
    );
}

/** What the mark of an entry says, for those who read or approve it. */
export function closingNote({ closes, reversalOf }: Pick<JournalEntry, 'closes' | 'reversalOf'>): Html | false {
  const reopened = entry(reversalOf)?.closes;
  if (reopened)
    return html`<p class="note">${L(`يعيد فتح السنة المنتهية في ${ltr(reopened)}`, `Reopens the year ending ${reopened}`)}</p>`;
  return isAnswered(closes) && html`<p class="note">${closesText(closes)}</p>`;
}

/** The button that asks the question about a posted entry. */
export const closingButton = (posted: Readonly<JournalEntry>): Html | false =>
  posted.status === 'posted' &&
  !posted.reversalOf &&
  isManual(posted) &&
  (isAnswered(posted.closes) || canClose({ lines: posted.lines }, openBooks)) &&
  html`
    <button class="btn" data-a="jeclosesask" data-id="${posted.id}">
      ${posted.closes ? L('تغيير السنة التي يُقفلها', 'Change the year it closes') : L('تعيين كقيد إقفال سنة', 'Mark as year-end closing')}
    </button>
  `;

/** The answers for a posted entry. */
export const answerButtons = ({ id, date }: Readonly<JournalEntry>): Html => html`
  ${answers(date).map(
    ([value, text]) => html`<button class="btn sm" data-a="jecloses" data-id="${id}" data-v="${value}">${text}</button>`,
  )}
`;

export const askClosedYear = (posted: Readonly<JournalEntry>): void =>
  askWith(html`
    <span>${question()}</span>
    ${answerButtons(posted)}
  `);

/** Says which year a posted entry closes, if any. No amount changes, but the reports of its period do. */
export function markClosing(id: string, closes: JournalEntry['closes']): void {
  const marked = entry(id);
  if (marked?.status !== 'posted' || marked.reversalOf || !isManual(marked)) fail('القيد غير موجود', 'Entry not found');
  if (closes && !marked.closes) checkClosing({ lines: marked.lines });
  markEntry(marked, 'closes', closes);
}
