/*
 * Fits two shared end-of-service labels to the country of the open company. The wrapper around
 * `render` does this first and calls the earlier render afterwards, so whatever that draws already
 * reads the right wording.
 */
import { CC } from '../ledger/countries.ts';
import { render } from '../shell/frame.ts';
import { EOS_R, type Label } from './tables.rules.ts';

/** The wording of end-of-service reasons follows the country of the open company. */

const NO_AWARD: Readonly<Record<string, Label>> = {
  OM: { ar: 'فصل وفق المادة 40 (بدون مكافأة)', en: 'Dismissal under Art. 40 (no gratuity)' },
  AE: { ar: 'فصل وفق المادة 44 (بدون مكافأة)', en: 'Dismissal under Art. 44 (no gratuity)' },
};
const NO_AWARD_BY_DEFAULT: Label = { ar: 'فصل بموجب المادة 80 (بدون مكافأة)', en: 'Dismissal under Art. 80 (no award)' };

const FULL_AWARD: Readonly<Record<string, Label>> = {
  SA: { ar: 'استقالة بمكافأة كاملة (المادة 87)', en: 'Resignation with full award (Art. 87)' },
  // Here a plain resignation has less than the full award.
  KW: { ar: 'استقالة بمكافأة كاملة', en: 'Resignation with full award' },
};
const RESIGNATION: Label = { ar: 'استقالة', en: 'Resignation' };

function ctySync(): void {
  const country = CC();
  // Both label objects are changed in place, so every holder of them sees the new text. The
  // fallbacks also undo the wording that another country left there.
  Object.assign(EOS_R['art80'] as Label, NO_AWARD[country] ?? NO_AWARD_BY_DEFAULT);
  Object.assign(EOS_R['resign_full'] as Label, FULL_AWARD[country] ?? RESIGNATION);
}

export function install(): void {
  render.wrap('country labels', (earlier) => () => {
    ctySync();
    earlier();
  });
}
