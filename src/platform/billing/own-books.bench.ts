import { setP, setPLAT, setS } from '../../kernel/state.ts';
import { emptyCompany } from '../../ledger/company.ts';
import '../../ledger/rules/rules.ts';
import { bigPlatform } from './big-platform.ts';
import { NOTHING, type Posted, postPending } from './postings.ts';

const AT_ONCE = 500;

/** Posting 24,000 subscription invoices with their receipts in new books, and how long a part of it holds the page. */
export default function measure(): Record<string, number> {
  setP({ lang: 'en', theme: 'auto', view: 'auto' });
  setPLAT(bigPlatform());
  setS(emptyCompany());
  const parts: number[] = [];
  let posted: Posted = NOTHING;
  do {
    const start = performance.now();
    posted = postPending(posted, AT_ONCE);
    parts.push(performance.now() - start);
  } while (posted.more);
  if (posted.errs.length || posted.n < 48_000) throw new Error(`Not everything was posted: ${posted.errs[0]}`);
  return { ownBooks: Math.round(parts.reduce((sum, part) => sum + part)), ownBooksHold: Math.round(Math.max(...parts)) };
}
