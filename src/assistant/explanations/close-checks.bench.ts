/*
 * Times closeFindings for June 2026 on the books from bigCompany, with their bills replaced by
 * 30,000 generated ones. The books have to be set as the state before the reading starts.
 */
import { setS } from '../../kernel/state.ts';
import type { Bill } from '../../ledger/records.ts';
import { bigCompany } from '../../ledger/testing/big-company.ts';
import { reading } from '../../reports/testing.ts';
import { closeFindings } from './close-checks.ts';

const BILLS = 30_000;

/** The review before closing, in the books of a large company that buys from four suppliers. */
export default async function closeReview(): Promise<Record<string, number>> {
  const books = bigCompany();
  const days = books.sales.map(({ date }) => date);
  // Three bills in a row share the date of one sale, so 30,000 bills need at least 10,000 sales.
  books.bills = Array.from({ length: BILLS }, (_, n): Bill => {
    const line = { desc: '', qty: 1, price: 100 + (n % 977), tax: 'S', acc: n % 2 ? '5202' : '5203' };
    const date = days[Math.floor(n / 3)] as string;
    return {
      id: `b${n}`,
      no: `BILL-${n}`,
      status: 'approved',
      created: '',
      ct: `c${501 + (n % 4)}`,
      date,
      supRef: `R${n}`,
      lines: [line],
    };
  });
  setS(books);
  return { closeReview: await reading(() => closeFindings('2026-06')) };
}
