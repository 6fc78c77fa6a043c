import { keep } from '../../kernel/atomic.ts';
import { type Html, html } from '../../kernel/html.ts';
import { S } from '../../kernel/state.ts';
import { fail, L, ltr } from '../../kernel/texts.ts';
import { audit } from '../../ledger/audit.ts';
import { closableYears, yearClosedBy } from '../../ledger/balances/open-results.ts';
import { isDay } from '../../ledger/dates.ts';
import { entry, openBooks } from '../../ledger/lookups.ts';
import { CLOSING_MARK, canClose, closesText } from '../../ledger/posting/closings.ts';
import { isManual } from '../../ledger/posting/collections.ts';
import { checkClosing } from '../../ledger/posting/posting.ts';
import type { JournalEntry, JournalLine } from '../../ledger/records.ts';
import { D } from '../../shell/cells.ts';
import { askWith } from '../../shell/dialog.ts';
import { chk, ticked } from '../../shell/fields.ts';
import { can } from '../../tenancy/rights.ts';

/** The mark of entries that close a year, in the editor and on posted entries. */

const FIELD = 'j_closes';

type Edited = { date: string; lines: JournalLine[]; closes?: string | undefined };

const mayClose = ({ date, lines }: Edited): boolean => isDay(date) && canClose(lines, openBooks);

/** The tick in the editor. It is set for a new entry that empties the results accounts. */
export function closingField(edited: Edited): Html | false {
  if (!mayClose(edited)) return false;
  const { day, empties } = yearClosedBy(edited);
  return chk(FIELD, edited.closes === undefined ? empties : !!edited.closes, closesText(day));
}

/** The year that the edited entry closes, as the tick says. */
export const closedYear = (edited: Edited): string => (mayClose(edited) && ticked(FIELD) ? yearClosedBy(edited).day : '');

/** What the mark of an entry says, for those who read or approve it. */
export function closingNote({ closes, reversalOf }: Pick<JournalEntry, 'closes' | 'reversalOf'>): Html | false {
  const reopened = entry(reversalOf)?.closes;
  if (reopened)
    return html`<p class="note">${L(`يعيد فتح السنة المنتهية في ${ltr(reopened)}`, `Reopens the year ending ${reopened}`)}</p>`;
  return !!closes && html`<p class="note">${closesText(closes)}</p>`;
}

/** The button that sets or removes the mark of a posted entry. */
export function closingButton(posted: Readonly<JournalEntry>): Html | false {
  const { id, status, closes, reversalOf, lines } = posted;
  if (status !== 'posted' || reversalOf || !isManual(posted) || !canClose(lines, openBooks)) return false;
  return closes
    ? html`<button class="btn" data-a="jecloses" data-id="${id}">${L('لا يُقفل سنة', 'Closes no year')}</button>`
    : html`<button class="btn" data-a="jeclosesask" data-id="${id}">${L('يُقفل سنة', 'Closes a year')}</button>`;
}

export const askClosedYear = ({ id, date }: Readonly<JournalEntry>): void =>
  askWith(html`
    <span>${L('أي سنة يُقفل هذا القيد؟', 'Which year does this entry close?')}</span>
    ${closableYears(date).map(
      (day) => html`
        <button class="btn sm" data-a="jecloses" data-id="${id}" data-v="${day}">${L('المنتهية في', 'Ending')} ${D(day)}</button>
      `,
    )}
  `);

/** Says which year a posted entry closes; without a day none. No amount changes, but the reports of its period do. */
export function markClosing(id: string, day: string): void {
  const marked = entry(id);
  if (marked?.status !== 'posted' || marked.reversalOf || !isManual(marked)) fail('القيد غير موجود', 'Entry not found');
  if (day) checkClosing(marked.lines);
  const lock = S.settings.lockDate;
  if (marked.date <= (lock || '') && !can('setup.manage'))
    fail(
      `الفترة مقفلة حتى ${ltr(lock)}. يغيّر ذلك من يملك فتح الفترات`,
      `The period is locked through ${lock}. Only those who may unlock it can change this`,
    );

  // Cached balances are read again only when the list has changed.
  keep(S.entries);
  keep(marked).closes = day;
  audit('edit', CLOSING_MARK, `${marked.no} ${day || '—'}`);
}
