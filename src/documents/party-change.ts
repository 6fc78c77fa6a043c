import { slot } from '../kernel/slot.ts';
import { DOC, type EditedDocument } from '../kernel/state.ts';
import { L, ltr } from '../kernel/texts.ts';
import { toast } from '../shell/messages.ts';
import { redrawLines } from './lines/lines.ts';
import { refill } from './lines/refill.ts';

/** What follows when the editor of a document gets another customer or supplier. */

/** Gives the numbers of linked documents that belong to another party, and takes these links back. */
export const PARTY_LINKS = slot<[doc: EditedDocument], string>();

/** Makes a contact the party of the edited document: prices follow it, and links to documents of the former one are dropped. */
export function changeParty(ct: string): void {
  const doc = DOC;
  if (!doc || doc.ct === ct) return;
  refill(() => {
    doc.ct = ct;
  });
  const dropped = PARTY_LINKS(doc);
  redrawLines();
  if (!dropped.length) return;
  const numbers = dropped.map(ltr).join(L('، ', ', '));
  toast(
    L(`أزيل الارتباط بالمستند ${numbers}: يخص طرفاً آخر`, `The link to ${numbers} was removed: it belongs to another party`),
    true,
  );
}
