import type { RecordChange } from '../../cloud/merging/changesets.rules.ts';
import { cjs, same } from '../../cloud/merging/hash.rules.ts';
import { largest } from '../../cloud/merging/merge.rules.ts';
import type { Lost } from '../../cloud/merging/replica.rules.ts';
import { repeatWith } from '../../cloud/sync/lost-work.ts';
import { atomic, keep, tryOut } from '../../kernel/atomic.ts';
import { listOf, S } from '../../kernel/state.ts';
import { type AnyRecord, keyIn } from '../../ledger/books.ts';
import { sale } from '../../ledger/lookups.ts';
import { r4 } from '../../ledger/money.ts';
import type { StockDoc, StockDocLine } from '../../ledger/records.ts';
import { postStockDoc } from '../../ledger/stock/stock.ts';

/**
 * When two people issue the last goods of a bin or a lot at the same moment, the second issue takes them from the next one,
 * unless somebody has chosen the bin or the lot.
 */

/** The lines as they were before bins and lots were picked for them. */
function unpicked(lines: readonly StockDocLine[]): StockDocLine[] {
  const open = new Map<string, StockDocLine>();
  return lines.flatMap((line) => {
    const { item, qty, bin2, picked } = line;
    if (!picked) return line;
    const key = cjs([item, bin2]);
    const first = open.get(key);
    if (first) {
      first.qty = r4(first.qty + qty);
      return [];
    }
    const again = { item, qty, ...(bin2 && { bin2 }) };
    open.set(key, again);
    return again;
  });
}

function postAgain({ invoiced, ...document }: StockDoc): StockDoc {
  const posted = postStockDoc({ ...document, ...(sale(invoiced) && { invoiced }), lines: unpicked(document.lines) });
  // The invoice of a sale at the till is stored after its delivery.
  if (invoiced) keep(posted).invoiced = invoiced;
  return posted;
}

const picksOf = ({ lines }: StockDoc): string => cjs(lines.map(({ item, qty, bin, lot }) => [item, qty, bin, lot]));

const presentOf = ({ list, before, after }: RecordChange): AnyRecord | undefined => {
  const key = keyIn(list, (after ?? before) as AnyRecord);
  return listOf<AnyRecord>(S, list).find((record) => keyIn(list, record) === key);
};

/** The customer without a name, which another till may have added as well. */
const isKnown = (change: RecordChange): boolean => change.list === 'contacts' && !change.before && !!presentOf(change);

function put({ list, before, after }: RecordChange): void {
  const records = keep(listOf<AnyRecord>(S, list));
  const at = before ? records.findIndex((record) => keyIn(list, record) === keyIn(list, before)) : records.length;
  records.splice(at, 1, ...(after ? [after] : []));
}

/**
 * Posts a lost stock document again, with other bins and lots. What was saved together with it stays as it was: the customer
 * has the invoice of a sale at the till.
 */
export function pickAgain({ changeset: { records, members, seq } }: Lost): StockDoc | undefined {
  const [lost, ...more] = records.flatMap(({ list, before, after }) =>
    list === 'stockDocs' && !before ? [after as unknown as StockDoc] : [],
  );
  const isPicked = lost?.status === 'posted' && !lost.mfg && !lost.countId && lost.lines.some(({ picked }) => picked);
  if (!isPicked || more.length || members.length) return undefined;
  const replaced = new Set([lost.id, lost.je]);
  const isReplaced = ({ after }: RecordChange): boolean =>
    [after?.['id'], after?.['doc']].some((id) => replaced.has(id as string));
  const others = records.filter((change) => !isReplaced(change) && !isKnown(change));
  // Somebody else may have changed the same records since.
  const isFree = others.every((change) => same(presentOf(change), change.before));
  if (!isFree || tryOut(() => postAgain(lost), picksOf) === picksOf(lost)) return undefined;

  return atomic(() => {
    Object.assign(keep(S.seq), largest(S.seq, seq));
    const posted = postAgain(lost);
    for (const { after, ...change } of others)
      put({ ...change, after: after && JSON.parse(cjs(after).replaceAll(lost.id, posted.id)) });
    return posted;
  });
}

export const install = (): void => repeatWith('picking', pickAgain);
