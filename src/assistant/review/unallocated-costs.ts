/*
 * Reports, as one finding of the month's review, the import costs still waiting on the account
 * with the role landed_clr. Without that account the sum is zero and no finding comes.
 */
import { L } from '../../kernel/texts.ts';
import { balMap } from '../../ledger/balances/balances.ts';
import { accLabel, openBooks } from '../../ledger/lookups.ts';
import { fmt, halfUnit, r2 } from '../../ledger/money.ts';
import { cur } from '../../shell/cells.ts';
import type { CloseFinding } from './close-finding.ts';

/** Freight and customs until the end of a month that nobody has allocated to the goods since. */
export function unallocatedCosts({ end }: { end: string }): CloseFinding[] {
  const account = openBooks.role('landed_clr') ?? '';
  const { dr = 0 } = balMap({ to: end }).get(account) ?? {};
  // Debits stop at the end of the month, but credits count whatever their date, so a later
  // allocation still settles them. With 1,000 debited by 31 January and 400 credited in February,
  // January's review shows 600.
  const { cr = 0 } = balMap().get(account) ?? {};
  const waiting = r2(dr - cr);
  if (waiting <= halfUnit()) return [];
  const label = accLabel(account);
  return [
    {
      id: 'landed',
      sev: 'warn',
      t: `${L('تكاليف استيراد لم تُوزَّع على البضاعة: ', 'Import costs not allocated to the goods: ')}${fmt(waiting)} ${cur()}`,
      d: L(
        `هي على حساب ${label}، خارج المخزون وتكلفة المبيعات. بعد وصول البضاعة وزّع هذه التكاليف على سندات استلامها`,
        `They wait on ${label}, in neither the stock nor the cost of sales. When the goods have arrived, allocate these costs to their receipts`,
      ),
      go: 'landed',
    },
  ];
}
