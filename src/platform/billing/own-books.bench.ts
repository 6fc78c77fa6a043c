import { setP, setPLAT, setS } from '../../kernel/state.ts';
import { emptyCompany } from '../../ledger/company.ts';
import '../../ledger/rules/rules.ts';
import { bigPlatform } from './big-platform.ts';
import { NOTHING, type Posted, postPending } from './postings.ts';
import { billedInvoices, bMonths, platMetrics, topSubscribers } from './revenue-figures.ts';

const AT_ONCE = 250;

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
  let posted: Posted = NOTHING;
  do {
    const start = performance.now();
    posted = postPending(posted, AT_ONCE);
    parts.push(performance.now() - start);
  } while (posted.more);
  if (posted.errs.length || posted.n < 48_000) throw new Error(`Not everything was posted: ${posted.errs[0]}`);
  const ownBooks = Math.round(parts.reduce((sum, part) => sum + part));
  return { revenueTab: revenue, ownBooks, ownBooksHold: Math.round(Math.max(...parts)) };
}
