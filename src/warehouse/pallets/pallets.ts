/*
 * Keeps the pallet records in step with storage documents. install wraps posting and cancelling,
 * so that a posted receipt appends pallets, a posted dispatch marks stored ones as out, and
 * cancelling reverses either. A pallet names its receipt in doc and the dispatch that took it in
 * out; these two ids are the only link used to find a document's pallets again.
 */
import { wSku } from '../../industries/storage/custody.ts';
import { cancelStorageDoc, wPost } from '../../industries/storage/storage-documents.ts';
import type { StorageDoc } from '../../industries/storage/storage-records.rules.ts';
import { append, atomic, keep } from '../../kernel/atomic.ts';
import { uid } from '../../kernel/random.ts';
import { S } from '../../kernel/state.ts';
import { isOnLine, type Pallet, palletQuantities } from '../pallets.rules.ts';

/** Receipts create pallets, dispatches take them, and cancelling a document undoes both. */

export const pallet = (id: string): Readonly<Pallet> | undefined => S.wmsPallets.find((record) => record.id === id);

/** The pallets that a receipt created or a dispatch took. */
export const palletsOf = (document: Readonly<StorageDoc>): Pallet[] =>
  S.wmsPallets.filter((record) => document.id === (document.kind === 'in' ? record.doc : record.out));

/** Pallets in store, the oldest first. */
export const storedPallets = (): Pallet[] =>
  S.wmsPallets.filter(({ status }) => status === 'in').sort((a, b) => a.inDate.localeCompare(b.inDate));

function createPallets({ id, no, ct, zone, date, lines }: Readonly<StorageDoc>): void {
  // Counts across all lines, not per line: lines of 2 and 1 pallets get 01, 02 and 03. Restarting
  // for each line would give two pallets the same number.
  let sequence = 0;
  for (const line of lines)
    for (const qty of palletQuantities(line, wSku(line.sku)?.perPallet))
      append(S.wmsPallets, {
        id: `PL${uid()}`,
        lpn: `${no}-${String(++sequence).padStart(2, '0')}`,
        doc: id,
        ct,
        sku: line.sku,
        lot: line.lot || '',
        exp: line.exp || '',
        zone,
        qty,
        status: 'in',
        inDate: date,
      });
}

/** Takes the scanned pallets of all lines, then the oldest ones for what is still missing. */
function takePallets(dispatch: Readonly<StorageDoc>): void {
  const { id, date, lines } = dispatch;
  // A set keeps its insertion order, so what is left stays sorted oldest first. All lines share
  // it, which prevents one pallet from being taken twice.
  const free = new Set(storedPallets());
  const take = (taken: readonly Pallet[]): number => {
    for (const record of taken) {
      free.delete(record);
      Object.assign(keep(record), { status: 'out', out: id, outDate: date });
    }
    return taken.length;
  };
  const fitting = (line: StorageDoc['lines'][number]): Pallet[] => [...free].filter((record) => isOnLine(record, dispatch, line));
  // Must finish for all lines before any line is filled up, or an earlier line could take a pallet
  // that was scanned for a later one.
  const scanned = lines.map((line) => take(fitting(line).filter(({ lpn }) => line.lpns?.includes(lpn))));
  lines.forEach((line, index) => {
    // With 1.5 pallets entered and one scanned, 2 - 1 = 1 more is taken. The lower bound of 0
    // matters when more were scanned than entered, as slice would count a negative end from the
    // back. If too few pallets fit, the line takes what there is.
    take(fitting(line).slice(0, Math.max(0, Math.ceil(line.pallets) - (scanned[index] ?? 0))));
  });
}

export const palAfterPost = (posted: Readonly<StorageDoc>): void =>
  posted.kind === 'in' ? createPallets(posted) : takePallets(posted);

/** Takes back what the posting of a cancelled document did, once. */
export function undoPallets(cancelled: Readonly<StorageDoc>): void {
  if (cancelled.palUndone) return;

  keep(cancelled as StorageDoc).palUndone = true;
  // Pallets of a cancelled receipt stay on record as void. Those of a dispatch return to store and
  // lose both dispatch fields, so palletsOf no longer finds them for it.
  for (const record of palletsOf(cancelled)) {
    if (cancelled.kind === 'in') keep(record).status = 'void';
    else if (record.status === 'out') {
      const returned = keep(record);
      returned.status = 'in';
      delete returned.out;
      delete returned.outDate;
    }
  }
}

export function install(): void {
  const followedBy =
    (follow: (document: Readonly<StorageDoc>) => void) =>
    <A>(earlier: (argument: A) => StorageDoc) =>
    (argument: A): StorageDoc =>
      atomic(() => {
        // The document operation comes first, as the follow-up needs its result; both run within
        // one atomic call.
        const document = earlier(argument);
        follow(document);
        return document;
      });
  wPost.wrap('pallets', followedBy(palAfterPost));
  cancelStorageDoc.wrap('pallets', followedBy(undoPallets));
}
