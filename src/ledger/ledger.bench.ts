import { median } from '../../tools/median.ts';
import { S } from '../kernel/state.ts';
import { balMap } from './balances.ts';
import { checkBooks } from './check-books.ts';
import { postEntry } from './posting.ts';
import { openCompany } from './testing.ts';

const ENTRIES = 20_000;

/** The ledger of a company with years of entries. */
export default async function ledger(): Promise<Record<string, number>> {
  openCompany();
  const post = () =>
    postEntry({
      date: `2026-0${1 + (S.entries.length % 9)}-15`,
      lines: [
        { acc: '5202', dr: 100 },
        { acc: '1101', cr: 100 },
      ],
    });
  while (S.entries.length < ENTRIES) post();
  return {
    'ledger: post an entry': await median(101, post),
    'ledger: all balances': await median(15, () => balMap()),
    'ledger: check the books': await median(15, () => checkBooks(S)),
  };
}
