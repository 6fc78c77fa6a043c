import { S } from '../kernel/state.ts';
import { docTotals } from './lines.ts';

/** What posted vouchers and issued credit notes have taken off each document, by its id. */
export interface Settled {
  paid: ReadonlyMap<string, number>;
  credited: ReadonlyMap<string, number>;
}

/** One pass over vouchers and credit notes. Lists make it once a drawing and hand it on. */
export function settled(): Settled {
  const paid = new Map<string, number>();
  const credited = new Map<string, number>();
  for (const one of S.vouchers) {
    if (one.status === 'posted') for (const part of one.alloc ?? []) paid.set(part.doc, (paid.get(part.doc) ?? 0) + part.amt);
  }
  for (const one of S.sales) {
    if (one.kind === 'cn' && one.status === 'issued' && one.orig)
      credited.set(one.orig, (credited.get(one.orig) ?? 0) + docTotals(one).total);
  }
  return { paid, credited };
}
