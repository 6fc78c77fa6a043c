import { S, setS } from '../kernel/state.ts';
import { balMap } from './balances.ts';
import { bigCompany } from './big-company.ts';
import { checkBooks } from './check-books.ts';
import { generalLedger } from './general-ledger.ts';
import { stockMap } from './stock.ts';

const RUNS = 15;

/** The middle of several runs, after one to warm up, in milliseconds. */
function median(run: () => unknown): number {
  run();
  const times = Array.from({ length: RUNS }, () => {
    const start = performance.now();
    run();
    return performance.now() - start;
  }).sort((a, b) => a - b);
  return Math.round((times[RUNS >> 1] ?? 0) * 10) / 10;
}

/** A bare loop over the same lines: what this machine needs to touch them once. */
function floor(): number {
  let total = 0;
  for (const entry of S.entries) for (const line of entry.lines) total += line.dr - line.cr;
  return total;
}

export default async function measure(): Promise<Record<string, number>> {
  // As it lies in memory once it has been loaded.
  setS(JSON.parse(JSON.stringify(bigCompany())));
  try {
    return {
      floor: median(floor),
      balMap: median(balMap),
      generalLedger: median(generalLedger),
      stockOnHand: median(stockMap),
      checkBooks: median(() => checkBooks(S)),
    };
  } finally {
    setS(null);
  }
}
