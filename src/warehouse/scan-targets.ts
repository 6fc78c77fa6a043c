import { lineKind } from '../documents/line-kinds.ts';
import { DOC } from '../kernel/state.ts';
import { L } from '../kernel/texts.ts';
import { scanLookup } from './lookup-card.ts';
import { wScan } from './pallet-scanning.ts';
import type { IsOpen } from './scan-dispatch.ts';
import { scanErr } from './scan-feedback.ts';
import { scanToLines } from './scan-lines.ts';

/** Takes a code that no element waits for: into the lines of the edited document, or to show what it is. */
export function takeCode(code: string, isOpen: IsOpen, inDialog: boolean): boolean {
  if (DOC?.lk && isOpen('lines') && lineKind(DOC.lk).columns(DOC).includes('item')) return scanToLines(code);
  const taken = wScan(code);
  if (taken !== undefined) return taken;
  if (inDialog) return scanErr(code, L('أغلق النافذة الحالية أولاً ثم امسح', 'Close the current dialog first, then scan'));
  return scanLookup(code);
}
