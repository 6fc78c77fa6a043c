/*
 * Posts a dispatch again after its change was lost because another dispatch took the same pallets.
 * `install` wraps `redoLost`: `dispatchIn` decides whether the lost change is of this kind,
 * `dispatchAgain` posts it anew, and `tellPallets` names the pallets it has now. Any other lost
 * change goes on to the earlier handler.
 */
import { same } from '../../cloud/merging/hash.rules.ts';
import type { Lost } from '../../cloud/merging/replica.rules.ts';
import { announce } from '../../cloud/notices.ts';
import { redoLost } from '../../cloud/sync/lost-work.ts';
import { wDoc } from '../../industries/storage/custody.ts';
import { wPost } from '../../industries/storage/storage-documents.ts';
import type { StorageDoc } from '../../industries/storage/storage-records.rules.ts';
import { atomic, keep } from '../../kernel/atomic.ts';
import { html } from '../../kernel/html.ts';
import { S } from '../../kernel/state.ts';
import { fail, L } from '../../kernel/texts.ts';
import { saved } from '../../shell/guard.ts';
import { palletsOf } from './pallets.ts';

/** When two people dispatch the same pallets at the same moment, the second dispatch takes the next ones. */

/** The dispatch that a lost change has posted, if nothing but its pallets was in the way. */
function dispatchIn({ changeset: { records, members }, reason }: Lost): StorageDoc | undefined {
  // Pallet records are set aside, as they are what the two dispatches compete for. Exactly one
  // record may remain, the document itself; a second one, a member change or a stated reason means
  // that more was in the way.
  const [posting, ...others] = records.filter(({ list }) => list !== 'wmsPallets');
  if (reason || members.length || others.length || posting?.list !== 'wmsDocs') return undefined;
  const dispatch = posting.after as unknown as StorageDoc | undefined;
  // The change must be the step to posted. A document that was already posted before it doesn't
  // qualify, while a newly made one does.
  const isPosting = dispatch?.kind === 'out' && dispatch.status === 'posted' && posting.before?.['status'] !== 'posted';
  // The stored document must still be as it was before the lost change, or posting again would
  // overwrite what someone else has done to it since.
  return isPosting && same(wDoc(dispatch.id), posting.before) ? dispatch : undefined;
}

/** Posts a lost dispatch again. Pallets that were scanned can't be replaced: they stand at the door. */
export function dispatchAgain(lost: Lost): StorageDoc | undefined {
  const dispatch = dispatchIn(lost);
  if (!dispatch) return undefined;
  const scanned = dispatch.lines.flatMap(({ lpns = [] }) => lpns);
  // Only pallets named by a scan are checked here. Lines without `lpns` add nothing to the list,
  // so their pallets are free to change.
  const gone = S.wmsPallets.find(({ lpn, status }) => status !== 'in' && scanned.includes(lpn));
  if (gone)
    fail(
      `خرجت المنصة ${gone.lpn} بإذن صرف آخر في الوقت نفسه`,
      `Pallet ${gone.lpn} has left with another dispatch at the same moment`,
    );

  // Putting the draft in place and posting it belong together: a dispatch that went back to draft
  // without being posted would be left half done.
  return atomic(() => {
    const draft: StorageDoc = { ...dispatch, no: '', status: 'draft' };
    const at = S.wmsDocs.findIndex(({ id }) => id === draft.id);
    // Replaces the document where it stands or appends it. Among 5 documents, one found at 2 is
    // exchanged there; one not found goes in at 5, where there is nothing to remove.
    keep(S.wmsDocs).splice(at < 0 ? S.wmsDocs.length : at, 1, draft);
    return wPost(draft);
  });
}

/**
 * To be called after posting, since it lists the pallets that the dispatch holds by then.
 */
function tellPallets(dispatch: Readonly<StorageDoc>): void {
  const pallets = palletsOf(dispatch).map(({ lpn }) => html`<li><span class="num">${lpn}</span></li>`);
  announce({
    title: html`${L('منصات أخرى لإذن الصرف ', 'Other pallets for dispatch ')}<span class="num">${dispatch.no}</span>`,
    body: html`
      <p>
        ${L(
          'صُرفت المنصات نفسها من جهاز آخر في الوقت نفسه. يأخذ هذا الإذن الآن:',
          'The same pallets were dispatched on another device at the same moment. This dispatch now takes:',
        )}
      </p>
      <ul>${pallets}</ul>
    `,
    foot: html`<button class="btn primary" data-a="close">${L('حسناً', 'OK')}</button>`,
  });
}

export function install(): void {
  redoLost.wrap('pallets', (earlier) => (lost) => {
    const dispatch = dispatchAgain(lost);
    if (!dispatch) return earlier(lost);
    // The message waits until `saved` confirms, so nobody is told of pallets that weren't kept.
    // Undefined is returned either way, because the lost change has been dealt with here.
    if (saved()) tellPallets(dispatch);
    return undefined;
  });
}
