import { cjs, same } from '../../cloud/merging/hash.rules.ts';
import type { Lost } from '../../cloud/merging/replica.rules.ts';
import { repeatWith } from '../../cloud/sync/lost-work.ts';
import { atomic, keep, tryOut } from '../../kernel/atomic.ts';
import { S } from '../../kernel/state.ts';
import { stockDoc } from '../../ledger/lookups.ts';
import type { StockDoc } from '../../ledger/records.ts';
import type { ProductionOrder } from './production.rules.ts';
import { pord, produce } from './production.ts';

/**
 * Produces an order again when others have moved its materials at the same moment: they cost something else then, and so does
 * the product, or they lie in other bins.
 */

/** What the materials cost, and where they were taken from. */
const materialsOf = ({ mat }: ProductionOrder, { lines }: StockDoc): string =>
  cjs([mat, lines.map(({ item, qty, bin, lot }) => [item, qty, bin, lot])]);

export function produceAgain({ changeset: { records } }: Lost): ProductionOrder | undefined {
  const change = records.find(({ list }) => list === 'prodOrders');
  const lost = change?.after as ProductionOrder | undefined;
  const issue = records.find(({ after }) => after?.['id'] === lost?.iss)?.after as StockDoc | undefined;
  if (!lost || !issue || !same(pord(lost.id), change?.before)) return undefined;

  const run = (): ProductionOrder => {
    const { id, bom, qty, wh, date, tracked = [] } = lost;
    if (!pord(id)) keep(S.prodOrders).push({ id, no: '', bom, qty, wh, date, status: 'draft' });
    return produce(id, { bom, qty, wh, date, tracked });
  };
  const materials = tryOut(run, (made) => materialsOf(made, stockDoc(made.iss) as StockDoc));
  return materials === materialsOf(lost, issue) ? undefined : atomic(run);
}

export const install = (): void => repeatWith('production', produceAgain);
