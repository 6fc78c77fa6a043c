import { setP, setPLAT, setS } from '../../kernel/state.ts';
import { emptyCompany } from '../../ledger/company.ts';
import '../../ledger/rules/rules.ts';
import { advance } from '../../shell/slices.ts';
import { bigPlatform } from './big-platform.ts';
import { postPending } from './postings.ts';
import { billedInvoices, bMonths, platMetrics, topSubscribers } from './revenue-figures.ts';

const SLICE_MS = 100;

/** The figures of the revenue tab: the fastest of some runs. */
function revenueTab(): number {
  const times = Array.from({ length: 7 }, () => {
    const start = performance.now();
    const billed = billedInvoices();
    platMetrics(billed);
    bMonths(billed);
    topSubscribers(billed);
    return performance.now() - start;
  });
  return Math.round(Math.min(...times));
}

/**
 * With 24,000 subscription invoices and their receipts: the operator's revenue tab, posting them in new books, and how long
 * a part of that holds the page.
 */
export default function measure(): Record<string, number> {
  setP({ lang: 'en', theme: 'auto', view: 'auto' });
  setPLAT(bigPlatform());
  const revenue = revenueTab();
  setS(emptyCompany());
  const parts: number[] = [];
  const work = postPending();
  let step: ReturnType<typeof work.next>;
  do {
    const start = performance.now();
    step = advance(work, SLICE_MS);
    parts.push(performance.now() - start);
  } while (!step.done);
  const { n, errs } = step.value;
  if (errs.length || n < 48_000) throw new Error(`Not everything was posted: ${errs[0]}`);
  const ownBooks = Math.round(parts.reduce((sum, part) => sum + part));
  return { revenueTab: revenue, ownBooks, ownBooksHold: Math.round(Math.max(...parts)) };
}
