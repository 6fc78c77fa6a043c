import { keep } from '../kernel/atomic.ts';
import { S } from '../kernel/state.ts';
import { fail, ltr } from '../kernel/texts.ts';
import { audit } from '../ledger/audit.ts';
import { MARKS, type Mark, markRef } from '../ledger/posting/entry-marks.ts';
import type { JournalEntry } from '../ledger/records.ts';
import { can } from '../tenancy/rights.ts';

/** Stores what a posted entry is for. No amount changes, but the reports of its period do. */
export function markEntry(marked: Readonly<JournalEntry>, mark: Mark, answer: JournalEntry[Mark]): void {
  const lock = S.settings.lockDate;
  if (marked.date <= (lock || '') && !can('setup.manage'))
    fail(
      `الفترة مقفلة حتى ${ltr(lock)}. يغيّر ذلك من يملك فتح الفترات`,
      `The period is locked through ${lock}. Only those who may unlock it can change this`,
    );

  // Cached balances are read again only when the list has changed.
  keep(S.entries);
  Object.assign(keep(marked), { [mark]: answer });
  audit('edit', MARKS[mark], markRef(marked, answer));
}
