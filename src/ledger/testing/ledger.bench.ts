import { median } from '../../../tools/median.ts';
import { S, setS } from '../../kernel/state.ts';
import { balMap } from '../balances/balances.ts';
import { generalLedger } from '../balances/general-ledger.ts';
import { mayCloseYear, unansweredClosings } from '../balances/open-results.ts';
import { postEntry } from '../posting/posting.ts';
import { checkBooks } from '../rules/check-books.ts';
import { stockMap } from '../stock/stock.ts';
import { bigCompany } from './big-company.ts';

/** A bare loop over the same lines, so that measures of different machines compare. */
function floor(): number {
  let total = 0;
  for (const entry of S.entries) for (const line of entry.lines) total += line.dr - line.cr;
  return total;
}

const rent = {
  date: '2026-12-15',
  lines: [
    { acc: '5202', dr: 100 },
    { acc: '1101', cr: 100 },
  ],
};

/** An entry that takes a part of the revenue and the costs to a partner, so that it is compared with all that was posted on them. */
const share = {
  date: '2026-12-31',
  lines: [
    { acc: '4101', dr: 300 },
    { acc: '5202', cr: 100 },
    { acc: '2108', cr: 200 },
  ],
};

/** The queries that everything on screen is made of, on the books of a large company. */
export default async function ledger(): Promise<Record<string, number>> {
  setS(bigCompany());
  return {
    floor: await median(15, floor),
    balMap: await median(15, () => balMap()),
    generalLedger: await median(15, () => generalLedger()),
    stockOnHand: await median(15, () => stockMap()),
    closingQuestion: await median(15, () => mayCloseYear(share)),
    closingsForReview: await median(1, () => unansweredClosings('2026-12-31')),
    checkBooks: await median(1, () => checkBooks(S)),
    postEntry: await median(101, () => postEntry(rent)),
  };
}
