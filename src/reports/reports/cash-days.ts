import { S } from '../../kernel/state.ts';
import { role } from '../../ledger/lookups.ts';
import { r2 } from '../../ledger/money.ts';
import type { JournalLine } from '../../ledger/records.ts';
import type { Period } from '../periods.ts';
import { capitalParts } from './capital-payments.ts';

/** Cash flow by activity; money in is positive. */
export interface CashMoves {
  op: number;
  inv: number;
  fin: number;
  /** Total debits and credits of the cash and bank accounts. */
  receipts: number;
  payments: number;
}

const nothing = (): CashMoves => ({ op: 0, inv: 0, fin: 0, receipts: 0, payments: 0 });

/**
 * The lines of an entry without a depreciation charge and its accumulated depreciation. Leases post these in one entry
 * with the payment, and no money moves for them.
 */
export function withoutDepreciation(lines: readonly JournalLine[]): readonly JournalLine[] {
  const accumulated = lines.find(({ acc }) => acc.startsWith('129'));
  const charge = accumulated && lines.find(({ dr, cr }) => dr === accumulated.cr && cr === accumulated.dr);
  return charge ? lines.filter((line) => line !== accumulated && line !== charge) : lines;
}

/**
 * Cash flow of each day, classified by the account on the other side of the entry. Used by ratios and charts; the
 * cash flow statement classifies in more detail.
 */
export function cashDays(from = '', to = '~'): ReadonlyMap<string, CashMoves> {
  const accounts = new Map(S.accounts.map((account) => [account.code, account]));
  const capital = capitalParts();
  const payables = capital.size ? role('ap') : '';
  /** Ids of entries that buy or sell assets, including their reversals. */
  const assets = new Set<string>();
  const days = new Map<string, CashMoves>();
  for (const { id, date, status, src, reversalOf, lines } of S.entries) {
    const ofAsset = src?.t === 'disposal' || src?.t === 'asset' || (!!reversalOf && assets.has(reversalOf));
    if (ofAsset) assets.add(id);
    if (status !== 'posted' || date < from || date > to || !lines.some((line) => accounts.get(line.acc)?.cash)) continue;
    const day = days.get(date) ?? nothing();
    days.set(date, day);
    const part = capital.get(id) ?? 0;
    for (const { acc, dr, cr } of withoutDepreciation(lines)) {
      const account = accounts.get(acc);
      if (account?.cash) {
        day.receipts += dr;
        day.payments += cr;
      } else if (ofAsset || acc.startsWith('12')) day.inv += cr - dr;
      else if (account?.type === 'equity' || acc.startsWith('22')) day.fin += cr - dr;
      else {
        const bought = acc === payables ? part : 0;
        day.op += cr - dr + bought;
        day.inv -= bought;
      }
    }
  }
  return days;
}

/** Cash flow of a period. */
export function cashWithin(days: ReadonlyMap<string, CashMoves>, { from, to }: Period): CashMoves {
  const total = nothing();
  const names = Object.keys(total) as (keyof CashMoves)[];
  for (const [date, day] of days) if (date >= from && date <= to) for (const name of names) total[name] += day[name];
  for (const name of names) total[name] = r2(total[name]);
  return total;
}
