/*
 * Times posting, balances and the check of the books on one large company, and returns each median
 * under its label.
 */
import { median } from '../../tools/median.ts';
import { S, setS } from '../kernel/state.ts';
import { balMap } from './balances.ts';
import { bigCompany } from './big-company.ts';
import { checkBooks } from './check-books.ts';
import { postEntry } from './posting.ts';

const rent = {
  date: '2026-12-15',
  memo: 'Rent',
  lines: [
    { acc: '5202', dr: 100 },
    { acc: '1101', cr: 100 },
  ],
};

/** The ledger of a large company. */
export default async function ledger(): Promise<Record<string, number>> {
  // Set once for all three: what the posting leaves in the books is there when the later two run.
  setS(bigCompany());
  return {
    'ledger: post an entry': await median(101, () => postEntry(rent)),
    'ledger: all balances': await median(15, () => balMap()),
    'ledger: check the books': await median(7, () => checkBooks(S)),
  };
}
