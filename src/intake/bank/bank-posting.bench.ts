/*
 * Times the posting of 200 bank lines within one atomic step. The books of a large company are
 * first bent so that one customer owes its invoices, then made the current state, from which the
 * owed invoices are read. Each becomes an open line with a finished suggestion, so matching is not
 * part of the measured time.
 */
import { median } from '../../../tools/median.ts';
import { atomic } from '../../kernel/atomic.ts';
import { S, setCURU, setS, type User } from '../../kernel/state.ts';
import { owedInvoices } from '../../ledger/balances/party-accounts.ts';
import { bigCompany } from '../../ledger/testing/big-company.ts';
import { defaultRoles } from '../../tenancy/roles.rules.ts';
import type { BankLine } from './bank.rules.ts';
import { bPost } from './bank-posting.ts';

const LINES = 200;

/** Approving the bank lines of a customer who has bought all that a large company sells. */
export default async function approveLines(): Promise<Record<string, number>> {
  const books = bigCompany();
  for (const { lines } of books.entries) for (const line of lines) if (line.acc === '1103') line.ct = 'c1';
  for (const document of [...books.sales, ...books.vouchers]) document.ct = 'c1';
  Object.assign(books, { roles: defaultRoles(), approvalRules: [], requests: [] });
  setS(books);
  setCURU({ id: 'admin', username: 'admin', role: 'admin' } as User);
  // Enough for two runs of 200, as a posted line can't be posted again.
  const lines = owedInvoices()
    .slice(0, 2 * LINES)
    .map(([{ id, date }, amt]): BankLine => {
      // Line and allocation carry the same amount, so nothing is left on account.
      const sug = { kind: 'customer_receipt', ct: 'c1', alloc: [{ doc: id, amt }], conf: 0.93, src: 'match' };
      return { id: `l${id}`, st: '', acc: '1102', status: 'open', h: id, date, desc: '', ref: '', amt, sug };
    });
  S.bankLines.push(...lines);
  let next = 0;
  const approve = (): void =>
    atomic(() => {
      for (const line of lines.slice(next, next + LINES)) bPost(line);
      next += LINES;
    });
  return { approveLines: await median(1, approve) };
}
