import type { RecordChange } from '../../cloud/merging/changesets.rules.ts';
import { largest } from '../../cloud/merging/merge.rules.ts';
import type { Lost } from '../../cloud/merging/replica.rules.ts';
import { redoLost } from '../../cloud/sync/lost-work.ts';
import { append, atomic, keep, tryOut } from '../../kernel/atomic.ts';
import { listOf, S } from '../../kernel/state.ts';
import { type AnyRecord, keyIn } from '../../ledger/books.ts';
import { sale as saleById } from '../../ledger/lookups.ts';
import { r4 } from '../../ledger/money.ts';
import type { Sale, StockDoc } from '../../ledger/records.ts';
import { postStockDoc } from '../../ledger/stock/stock.ts';
import { saved } from '../../shell/guard.ts';
import { isTillSale } from './till.rules.ts';

/** When two tills take the last goods of a bin or a lot at the same moment, the second sale takes them from the next one. */

/** Delivers the same goods from wherever they are now: at the till, nobody chooses a bin or a lot. */
function deliverAgain({ kind, date, wh, ct, memo, lines, invoiced }: StockDoc): StockDoc {
  const goods = new Map<string, number>();
  for (const { item, qty } of lines) goods.set(item, r4((goods.get(item) ?? 0) + qty));
  const posted = postStockDoc({ kind, date, wh, ct, memo, lines: [...goods].map(([item, qty]) => ({ item, qty })) });
  return Object.assign(keep(posted), { invoiced });
}

const placesIn = ({ lines }: StockDoc): string => JSON.stringify(lines.map(({ item, qty, bin, lot }) => [item, qty, bin, lot]));

const isStored = ({ list, after }: RecordChange): boolean =>
  listOf<AnyRecord>(S, list).some((record) => keyIn(list, record) === keyIn(list, after as AnyRecord));

/** Stores a lost sale again with another delivery. The invoice stays as the customer has it. */
export function sellAgain({ changeset: { records, seq } }: Lost): Sale | undefined {
  const recordOf = (id: string | undefined) => records.find(({ after }) => id && after?.['id'] === id)?.after;
  const sale = records.find(({ list }) => list === 'sales')?.after as Sale | undefined;
  const delivery = recordOf(sale?.dn) as StockDoc | undefined;
  if (!sale || !isTillSale(sale) || !delivery || saleById(sale.id)) return undefined;
  if (tryOut(() => deliverAgain(delivery), placesIn) === placesIn(delivery)) return undefined;

  return atomic(() => {
    const replaced = [delivery.id, delivery.je];
    const isReplaced = ({ after }: RecordChange): boolean =>
      [after?.['id'], after?.['doc']].some((id) => replaced.includes(id as string));
    for (const change of records)
      if (!isReplaced(change) && !isStored(change)) append(listOf(S, change.list), change.after as Record<string, unknown>);
    Object.assign(keep(S.seq), largest(S.seq, seq));
    return Object.assign(keep(saleById(sale.id) as Sale), { dn: deliverAgain(delivery).id });
  });
}

export function install(): void {
  redoLost.wrap('till', (earlier) => (lost) => {
    if (!sellAgain(lost)) return earlier(lost);
    saved();
    return undefined;
  });
}
