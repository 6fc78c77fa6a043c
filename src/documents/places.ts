import { type Html, html, NONE, type Piece } from '../kernel/html.ts';
import { optional } from '../kernel/operation.ts';
import { slot } from '../kernel/slot.ts';
import { DOC } from '../kernel/state.ts';
import { L } from '../kernel/texts.ts';
import type { Approvable, Bill, FixedAsset, JournalEntry, PayrollRun, Sale, StockDoc, Voucher } from '../ledger/records.ts';
import type { Right } from '../ledger/rights.ts';
import { pill } from '../shell/cells.ts';
import { closeButton, closeModal } from '../shell/dialog.ts';
import { refresh } from '../shell/frame.ts';
import { guard } from '../shell/guard.ts';
import { type ActionRight, idOf } from '../shell/registries.ts';
import { canApprove, type Filed, request } from '../tenancy/approvals/approvals.ts';

/** What modules add to the dialogs of documents. */

/** The kinds of documents, named like their printed forms. Modules add theirs by declaration merging. */
export interface DocumentKinds {
  sale: Sale;
  bill: Bill;
  voucher: Voucher;
  stock: StockDoc;
  je: JournalEntry;
  payroll: PayrollRun;
  asset: FixedAsset;
}
type Kind = keyof DocumentKinds;
type Viewed = { [K in Kind]: [kind: K, record: Readonly<DocumentKinds[K]>] }[Kind];

/** Blocks on top of a document's view. */
export const VIEW_PANELS = slot<Viewed, Html>();

/** Buttons at the start of the footer of a document's view. */
export const VIEW_BUTTONS = slot<Viewed, Html>();

/** Buttons after a document's own, before the one that cancels it and "Print". */
export const VIEW_MORE = slot<Viewed, Html>();

/** Fields at the end of the first form grid of a document's editor. The record is what the editor holds. */
export const EDITOR_FIELDS = slot<[kind: Kind, record: unknown], Html>();

/** The number of what an invoice draft bills, such as a service contract. The customer of such a draft can't be changed. */
export const BILLED = slot<[draft: Partial<Sale>], string>();

/**
 * Called with every record that an editor has saved: files, orders and counts link to it. A document
 * without a draft that needs an approval is saved as its `request`.
 */
export const WRITTEN = slot<[kind: string, id: string], void>();

/** Saves from an editor; then the dialog closes and the screen is drawn again. */
export function finishEditor(kind: string, write: () => { id: string } | Filed, done: string): void {
  const written = guard(write, done);
  if (!written) return;
  if ('pendingRequest' in written) WRITTEN('request', written.pendingRequest.id);
  else WRITTEN(kind, written.id);
  closeModal();
  refresh();
}

/**
 * The same for a document that is saved as a draft first. When the step that follows is refused, the draft
 * is kept and the editor stays open on it, so that the next try saves the same draft.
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

/** The right to open a document: that of its list. Whoever has to decide on its approval may open it too. */
export const toOpen =
  (right: Right, find: (id: string) => Approvable | undefined): ActionRight =>
  (element) => {
    const asked = request(find(idOf(element))?.pending);
    return asked && canApprove(asked) ? undefined : right;
  };

/** The document as it is printed, drawn in its view. */
export const documentSheet = optional<[kind: string, id: string], Html>('documentSheet');

/** The buttons "Print" and "PDF" of a document. */
export const printBtns = optional<[kind: string, id: string], Html>('printBtns');

/** The title of a document's view. A draft has no number yet. */
export const viewTitle = (name: string, no: string, state: string): Html =>
  html`${name} ${no && html`<span class="num">${no}</span>`} ${pill(state)}`;

/**
 * The footer of a document's view: what modules put first, the document's own buttons, those of modules,
 * the one that cancels it, printing, the journal entry, "Close".
 */
export function viewFoot<K extends Kind>(
  kind: K,
  record: Readonly<DocumentKinds[K]>,
  own: Piece,
  entryButton: Piece,
  cancel: Piece = '',
): Html {
  const viewed = [kind, record] as unknown as Viewed;
  return html`
    ${VIEW_BUTTONS(...viewed)}
    ${own}
    ${VIEW_MORE(...viewed)}
    ${cancel}
    ${printBtns(kind, record.id) ?? NONE}
    ${entryButton}
    <span class="sp"></span>
    ${closeButton(L('إغلاق', 'Close'))}
  `;
}
