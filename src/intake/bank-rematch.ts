/*
 * Works out suggestions for an account's bank lines in slices, then stores them together.
 */
import { CO_ID } from '../kernel/state.ts';
import { refresh } from '../shell/frame.ts';
import { guard } from '../shell/guard.ts';
import { inSlices } from '../shell/slices.ts';
import { storeSuggestions, suggestionsFor } from './bank-matching.ts';
import { linesOf } from './bank-posting.ts';

/** Looks for new suggestions for the open lines of an account. */
export async function rematch(account: string, done?: string): Promise<void> {
  const company = CO_ID;
  const found = await inSlices(suggestionsFor(linesOf(account)));
  // Another company may have been opened during the wait, and these suggestions belong to the one
  // before.
  if (CO_ID !== company) return;
  guard(() => storeSuggestions(found), done);
  refresh();
}
