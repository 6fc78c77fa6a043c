import { atomic } from '../../kernel/atomic.ts';
import { UI } from '../../kernel/state.ts';
import { fail, L, nm } from '../../kernel/texts.ts';
import type { FixedAsset } from '../../ledger/records.ts';
import { put } from '../../shell/fields.ts';
import { refresh } from '../../shell/frame.ts';
import { saved } from '../../shell/guard.ts';
import { toast } from '../../shell/messages.ts';
import { mayChange, withoutRight } from '../../tenancy/rights.ts';
import { bcResolve } from '../codes/code-resolver.ts';
import { bcBeep, scanErr, scanOk, scanRefused } from '../scan/scan-feedback.ts';
import { aaOf, recordAsset } from './asset-audits.ts';

/** What a scanned code does in an asset audit. */

declare module '../../kernel/state.ts' {
  interface UiState {
    /** The audit on the screen. */
    aa?: string;
    /** The location in which assets are being scanned. */
    aaLoc?: string;
    /** The latest unknown codes. */
    aaBad?: string[];
  }
}

/** Unknown codes that are kept. */
const KEPT = 20;

function recorded(code: string, audit: string, asset: Readonly<FixedAsset>): boolean {
  const loc = UI.aaLoc ?? '';
  try {
    if (!mayChange()) fail(...withoutRight());
    atomic(() => recordAsset(audit, asset, loc));
  } catch (error) {
    return scanRefused(code, error);
  }
  if (!saved()) return false;
  refresh();
  if (!loc || loc === (asset.location || '')) return scanOk(nm(asset));
  bcBeep(false);
  bcBeep(true);
  toast(`${nm(asset)}${L(' · مسجل في: ', ' · registered at: ')}${asset.location || '—'}`, true);
  return true;
}

/** Handles a code on the screen of an audit and tells whether it was accepted. */
export function aaScan(code: string): boolean {
  const audit = aaOf(UI.aa);
  if (audit?.status !== 'open') return scanErr(code, L('الجلسة مغلقة', 'The audit is closed'));
  put('aaq');
  const result = bcResolve(code);
  if (result?.t === 'asset') return recorded(code, audit.id, result.asset);
  if (result?.t === 'loc') {
    UI.aaLoc = result.name;
    // A redraw leaves the focused field alone.
    put('aaloc', result.name);
  } else UI.aaBad = [...(UI.aaBad ?? []), code].slice(-KEPT);
  refresh();
  return result?.t === 'loc' ? scanOk(L('الموقع الحالي: ', 'Current location: ') + result.name) : scanErr(code);
}
