import { median } from '../../../tools/median.ts';
import { S, setS } from '../../kernel/state.ts';
import { emptyCompany } from '../../ledger/company.ts';
import type { Item, StockMove } from '../../ledger/records.ts';
import { bcResolve } from './code-resolver.ts';

const ITEMS = 20_000;
const TRACKED = 50_000;

/** Looks up a code among 20,000 items with 50,000 lots and serial numbers. */
export default async function codes(): Promise<Record<string, number>> {
  setS(emptyCompany());
  S.items = Array.from({ length: ITEMS }, (_, n): Item => {
    const code = `ITM-${n}`;
    return { id: code, code, ar: code, en: code, type: 'stock', barcode: `20${n}`, packs: [{ code: `P${n}`, qty: 12 }] };
  });
  S.moves = Array.from({ length: TRACKED }, (_, n): StockMove => {
    const tracked = n % 2 ? { lot: `L${n}`, exp: '2027-01-31' } : { sns: [`SN${n}`] };
    const item = `ITM-${n % ITEMS}`;
    return { id: `m${n}`, doc: `d${n}`, date: '2026-01-01', item, wh: 'WH-01', qty: 1, value: 1, ...tracked };
  });
  // The last item by its code, which is found after all barcodes, and a code that nothing has.
  const last = `itm-${ITEMS - 1}`;
  if (!bcResolve(last)) throw new Error('the item was not found');
  const times = [await median(51, () => bcResolve(last)), await median(51, () => bcResolve('nothing'))];
  return { scanResolve: Math.max(...times) };
}
