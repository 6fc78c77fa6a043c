import { lineKind } from '../../documents/lines/line-kinds.ts';
import { optional } from '../../kernel/operation.ts';
import { DOC } from '../../kernel/state.ts';
import { L } from '../../kernel/texts.ts';
import { closeAfterScan } from './camera-overlay.ts';
import { scanErr } from './scan-feedback.ts';
import { scanToLines } from './scan-lines.ts';

/** Hands every scanned code to the one place that should take it. */

/** Scanner, camera, or typed by hand. */
export type ScanSource = 'hid' | 'cam' | 'kbd';
export type ScanReceiver = (code: string, source: ScanSource) => unknown;

/** Takes a code into the open editor of contract warehousing; undefined when it isn't open. */
export const scanToStorage = optional<[code: string], boolean | undefined>('scanToStorage');

/** Shows what a code is. */
export const showScan = optional<[code: string], Promise<boolean>>('showScan');

/** Receivers by the id of their element, the newest last. */
const SCAN_HOOKS = new Map<string, ScanReceiver>();

/**
 * Lets an element of the page receive scans while it is there; within a dialog, while the dialog is open. A screen
 * calls this each time it is drawn, which makes its receiver the newest.
 */
export function scanHook(id: string, receiver: ScanReceiver): void {
  SCAN_HOOKS.delete(id);
  SCAN_HOOKS.set(id, receiver);
}

/** Takes one code and returns what its receiver returns. */
export function scanHandle(scanned: string, source: ScanSource): unknown {
  const code = scanned.trim();
  if (!code) return undefined;
  closeAfterScan();
  const dialog = document.getElementById('notice') ?? document.getElementById('ov');
  const isOpen = (id: string): boolean => {
    const element = document.getElementById(id);
    return !!element && (!dialog || dialog.contains(element));
  };
  const receiver = [...SCAN_HOOKS].findLast(([id]) => isOpen(id))?.[1];
  if (receiver) return receiver(code, source);
  if (DOC?.lk && isOpen('lines') && lineKind(DOC.lk).columns(DOC).includes('item')) return scanToLines(code);
  const taken = scanToStorage(code);
  if (taken !== undefined) return taken;
  if (dialog) return scanErr(code, L('أغلق النافذة الحالية أولاً ثم امسح', 'Close the current dialog first, then scan'));
  return showScan(code);
}
