import { type Html, html, NONE, type Piece } from '../kernel/html.ts';
import { optional } from '../kernel/operation.ts';
import { slot } from '../kernel/slot.ts';
import { DOC } from '../kernel/state.ts';
import { L } from '../kernel/texts.ts';
import { closeModal } from '../shell/dialog.ts';
import { refresh } from '../shell/frame.ts';
import { guard } from '../shell/guard.ts';
import type { Filed } from '../tenancy/approvals.ts';

/**
 * What modules add to the dialogs of documents. The kind is the one of the printed form: `sale`,
 * `bill`, `voucher`, `stock`, `je`, `payroll`, `asset`.
 */

/** Blocks on top of a document's view. */
export const VIEW_PANELS = slot<[kind: string, record: unknown], Html>();

/** Buttons at the start of the footer of a document's view. */
export const VIEW_BUTTONS = slot<[kind: string, record: unknown], Html>();

/** Buttons after a document's own, before the one that cancels it and "Print". */
export const VIEW_MORE = slot<[kind: string, record: unknown], Html>();

/** Fields at the end of the first form grid of a document's editor; of an asset's after its useful life. */
export const EDITOR_FIELDS = slot<[kind: string, record: unknown], Html>();

/**
 * Told of every record that an editor has written: files, orders and counts link to it. A document that
 * has no draft and needs an approval is written as its `request`.
 */
export const WRITTEN = slot<[kind: string, id: string], void>();

/** The common end of an editor: the record is handed on, the dialog closes, the screen is drawn again. */
export function finishEditor(kind: string, write: () => { id: string } | Filed, done: string): void {
  const written = guard(write, done);
  if (!written) return;
  if ('pendingRequest' in written) WRITTEN('request', written.pendingRequest.id);
  else WRITTEN(kind, written.id);
  closeModal();
  refresh();
}

/**
 * The same for a document that is a draft first. The draft stands by itself: when the step that was to
 * follow is refused, the editor stays open on it, and the next try goes on with it.
 */
export function finishDraft<T extends { id: string }>(
  kind: string,
  write: () => T,
  follow?: readonly [step: (draft: T) => unknown, done: string],
): T | undefined {
  const draft = guard(write, follow ? undefined : L('تم حفظ المسودة', 'Draft saved'));
  if (!draft) return undefined;
  if (DOC) DOC.id = draft.id;
  WRITTEN(kind, draft.id);
  const ended = !follow || !!guard(() => follow[0](draft), follow[1]);
  if (ended) closeModal();
  refresh();
  return ended ? draft : undefined;
}

/** The document as it is printed, drawn in its view. */
export const documentSheet = optional<[kind: string, id: string], Html>('documentSheet');

/** The buttons "Print" and "PDF" of a document. */
export const printBtns = optional<[kind: string, id: string], Html>('printBtns');

/** The footer of a document's view: what others put first, its own buttons, theirs, what cancels it, printing, the entry, "Close". */
export const viewFoot = (kind: string, record: { id: string }, own: Piece, entryButton: Piece, cancel: Piece = ''): Html =>
  html`${VIEW_BUTTONS(kind, record)}${own}${VIEW_MORE(kind, record)}${cancel}${printBtns(kind, record.id) ?? NONE}${entryButton}<span class="sp"></span><button class="btn ghost" data-a="close">${L('إغلاق', 'Close')}</button>`;
