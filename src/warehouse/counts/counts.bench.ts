/*
 * Measures how long the screen of a large count takes to build. It fills the shared state with an
 * invented company, checks once that the view shows the expected lines, and then times countView,
 * which returns markup without a page to put it on.
 */
import { median } from '../../../tools/median.ts';
import { S, setS, UI } from '../../kernel/state.ts';
import { emptyCompany } from '../../ledger/company.ts';
import type { Item, StockMove } from '../../ledger/records.ts';
import type { CountScan, StockCount } from './counts.rules.ts';
import { countView } from './counts-screen.ts';

const LINES = 5000;
const MOVES = 50_000;

/** Draws a count in review with 5,000 lines, half of them with differences, over 50,000 stock moves. */
export default async function counts(): Promise<Record<string, number>> {
  setS(emptyCompany());
  const itemOf = (n: number): string => `ITM-${n % LINES}`;
  S.items = Array.from({ length: LINES }, (_, n): Item => {
    const code = itemOf(n);
    return { id: code, code, ar: code, en: code, type: 'stock', ...(n % 3 === 0 && { track: 'lot' }) };
  });
  // Item numbers wrap round after 5,000, so each item gets ten moves of 1 and a book quantity of
  // 10.
  S.moves = Array.from({ length: MOVES }, (_, n): StockMove => {
    const place = { bin: `A-${n % 50}`, ...((n % LINES) % 3 === 0 && { lot: 'L1', exp: '2027-01-31' }) };
    return { id: `m${n}`, doc: 'd', date: '2026-01-01', item: itemOf(n), wh: 'WH-01', qty: 1, value: 2, ...place };
  });
  const people = { at: '2026-01-02T08:00:00Z', by: 'u', byName: 'u' };
  S.countScans = Array.from({ length: LINES }, (_, n): CountScan => {
    const lot = (n % LINES) % 3 === 0 ? 'L1' : '';
    // Even lines count 10 and match the books; odd ones count 9 and are one short.
    return { id: `s${n}`, cnt: 'c', item: itemOf(n), qty: 10 - (n % 2), lot, exp: '', ...people };
  });
  const count = { id: 'c', no: 'SC-00001', date: '2026-01-02', wh: 'WH-01', cat: '', note: '', blind: true, byBin: false };
  S.counts = [{ ...count, status: 'review', ...people } satisfies StockCount];
  UI.cnt = 'c';
  // Guards the measurement: all 5,000 items must appear as counted.
  if (!countView().body.text.includes(`>${LINES}/${LINES}<`)) throw new Error('the count has other lines');
  return { countSheet: await median(21, () => countView()) };
}
