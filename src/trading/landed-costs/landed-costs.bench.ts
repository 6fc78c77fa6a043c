import { median } from '../../../tools/median.ts';
import { S } from '../../kernel/state.ts';
import type { StockDoc, StockMove } from '../../ledger/records.ts';
import { expectedLines } from '../../ledger/stock/stock.ts';
import { differenceWithout } from '../../ledger/stock/units.ts';
import { openCompany } from '../../ledger/testing/testing.ts';
import { ldAlloc } from './landed-costs.ts';

const MOVES = 20_000;
const date = '2026-07-01';

/** One item of which goods come in and leave all the time. One in ten deliveries comes back, and each fifth receipt has import costs. */
function fill(): void {
  openCompany();
  const move = (n: number, doc: string, qty: number, value: number, more: Partial<StockMove> = {}): void => {
    S.moves.push({ id: `m${n}`, doc, date, item: 'PIPE', wh: 'WH-01', qty, value, ...more });
  };
  for (let n = 0; n < MOVES; n++) {
    const [step, of] = [n % 20, Math.floor(n / 20)];
    if (step < 5) {
      move(n, `g${n}`, 100, 1000);
      S.stockDocs.push({ id: `g${n}`, wh: 'WH-01', lines: [{ item: 'PIPE', qty: 100, value: 1000 }] } as unknown as StockDoc);
    } else if (step < 18) move(n, `d${n}`, -35, -350);
    else if (step === 18) move(n, `r${n}`, 35, 350, { dn: `d${of * 20 + 7}` });
    else move(n, `l${n}`, 0, 20, { receipt: `g${of * 20}`, sold: 30 });
  }
}

/** Allocates import costs to ten receipts, values a delivery and cancels a receipt of an item with many moves. */
export default async function landedCosts(): Promise<Record<string, number>> {
  fill();
  const receipts = S.stockDocs.slice(-10).map(({ id }) => id);
  const allocate = () => ldAlloc(receipts, [{ d: '', acc: '', amt: 500 }], 'value');
  const deliver = () => expectedLines({ kind: 'dn', date, wh: 'WH-01', lines: [{ item: 'PIPE', qty: 250 }] });
  const cancel = () => differenceWithout(S.moves, S.settings.costing, receipts[0] ?? '');
  const [allocateAtAverage, cancelAtAverage] = [await median(21, allocate), await median(21, cancel)];
  S.settings.costing = 'fifo';
  return {
    allocateAtAverage,
    cancelAtAverage,
    allocateFifo: await median(21, allocate),
    cancelFifo: await median(21, cancel),
    deliverFifo: await median(21, deliver),
  };
}
