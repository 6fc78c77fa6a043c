/*
 * Turns card receipts that were booked as revenue twice into one finding for the month being
 * closed, with their total and advice; without such receipts there is no finding.
 */
import { revenueTwice, revenueTwiceAdvice } from '../../intake/bank/card-account.ts';
import { L } from '../../kernel/texts.ts';
import { cashAccounts } from '../../ledger/lookups.ts';
import { fmt, sum } from '../../ledger/money.ts';
import { cur } from '../../shell/cells.ts';
import type { CloseFinding } from './close-finding.ts';

/** What the bank has paid for card sales of the till, entered as revenue a second time. */
export function cardRevenue({ isInMonth }: { isInMonth: (receipt: { date: string }) => boolean }): CloseFinding[] {
  // revenueTwice looks at one account at a time, so the receipts of all cash accounts are pooled
  // before the month is applied.
  const receipts = cashAccounts()
    .flatMap(({ code }) => revenueTwice(code))
    .filter(isInMonth);
  if (!receipts.length) return [];
  const total = fmt(sum(receipts, ({ amount }) => amount));
  return [
    {
      id: 'card-revenue',
      sev: 'bad',
      t: `${L('مبيعات بطاقات محسوبة مرتين: ', 'Card sales counted twice: ')}${total} ${cur()}`,
      d: revenueTwiceAdvice(receipts),
      go: 'bankrec',
    },
  ];
}
