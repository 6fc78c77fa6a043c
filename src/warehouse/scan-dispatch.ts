import { optional } from '../kernel/operation.ts';
import { tell } from '../shell/messages.ts';
import { closeAfterScan } from './camera-overlay.ts';

/** Hands every scanned code to the one place that should take it. */

/** Scanner, camera, or typed by hand. */
export type ScanSource = 'hid' | 'cam' | 'kbd';
export type ScanReceiver = (code: string, source: ScanSource) => unknown;

/** Whether the element with this id is there and not covered by a dialog. */
export type IsOpen = (id: string) => boolean;

/** Takes a code that no element waits for. The screens of the warehouse supply it. */
export const takeScan = optional<[code: string, isOpen: IsOpen, inDialog: boolean], Promise<unknown>>('takeScan');

/** Receivers by the id of their element, the newest last. */
export const SCAN_HOOKS = new Map<string, ScanReceiver>();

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
  return takeScan(code, isOpen, !!dialog)?.catch(tell);
}
