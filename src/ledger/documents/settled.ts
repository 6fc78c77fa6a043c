import { S } from '../../kernel/state.ts';
import { docTotals } from '../posting/lines.ts';

/** Amounts paid and credited by document id. */
export interface Settled {
  paid: ReadonlyMap<string, number>;
  credited: ReadonlyMap<string, number>;
}

/** One pass over vouchers and credit notes. For many documents, compute it once and pass it on. */
export function settled(): Settled {
  const paid = new Map<string, number>();
  const credited = new Map<string, number>();
  for (const voucher of S.vouchers) {
    if (voucher.status === 'posted')
      for (const part of voucher.alloc ?? []) paid.set(part.doc, (paid.get(part.doc) ?? 0) + part.amt);
  }
  for (const sale of S.sales) {
    if (sale.kind === 'cn' && sale.status === 'issued' && sale.orig)
      credited.set(sale.orig, (credited.get(sale.orig) ?? 0) + docTotals(sale).total);
  }
  return { paid, credited };
}
