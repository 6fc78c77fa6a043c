/*
 * Computes suggestions in slices and stores them in one guarded step.
 */
import { CO_ID } from '../../kernel/state.ts';
import { refresh } from '../../shell/frame.ts';
import { guard } from '../../shell/guard.ts';
import { inSlices } from '../../shell/slices.ts';
import type { BankLine } from './bank.rules.ts';
import { storeSuggestions, suggestionsFor } from './bank-matching.ts';

/** Looks for new suggestions for open lines and stores them. */
export async function bRunSuggest(lines: readonly Readonly<BankLine>[], done?: string): Promise<void> {
  const company = CO_ID;
  const found = await inSlices(suggestionsFor(lines));
  // The user may have switched company while the slices ran; the result belongs to the lines of
  // the one before.
  if (CO_ID !== company) return;
  guard(() => storeSuggestions(found), done);
  refresh();
}
