import { same } from '../../cloud/merging/hash.rules.ts';
import type { Lost } from '../../cloud/merging/replica.rules.ts';
import { redoLost } from '../../cloud/sync/lost-work.ts';
import { atomic, keep } from '../../kernel/atomic.ts';
import { S } from '../../kernel/state.ts';
import { sum } from '../../ledger/money.ts';
import type { StockDoc } from '../../ledger/records.ts';
import { expectedLines } from '../../ledger/stock/stock.ts';
import { saved } from '../../shell/guard.ts';
import type { ProductionOrder } from './production.rules.ts';
import { pord, produce } from './production.ts';

/** Produces an order again when its materials have changed their cost at the same moment: the product costs something else, too. */
export function produceAgain({ changeset: { records } }: Lost): ProductionOrder | undefined {
  const change = records.find(({ list }) => list === 'prodOrders');
  const made = change?.after as ProductionOrder | undefined;
  const issue = records.find(({ after }) => after?.['id'] === made?.iss)?.after as StockDoc | undefined;
  if (!made || !issue || !same(pord(made.id), change?.before)) return undefined;
  if (sum(expectedLines(issue), ({ value }) => value) === made.mat) return undefined;

  return atomic(() => {
    const { id, bom, qty, wh, date } = made;
    if (!pord(id)) keep(S.prodOrders).push({ id, no: '', bom, qty, wh, date, status: 'draft' });
    return produce(id, { bom, qty, wh, date });
  });
}

export function install(): void {
  redoLost.wrap('production', (earlier) => (lost) => {
    if (!produceAgain(lost)) return earlier(lost);
    saved();
    return undefined;
  });
}
