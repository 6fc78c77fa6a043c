import { S } from '../../kernel/state.ts';
import { r2 } from '../money.ts';
import type { JournalEntry, JournalLine } from '../records.ts';
import type { LedgerFilter } from './balances.ts';

/** One line of an account's ledger with the balance after it. */
export interface LedgerRow {
  entry: JournalEntry;
  line: JournalLine;
  balance: number;
}

/** The ledger of an account over a period. Balances are debits less credits. */
export interface AccountLedger {
  open: number;
  rows: LedgerRow[];
  close: number;
}

/**
 * The general ledger in one pass: lines in the order of date and entry number. `headOf` says under
 * which account a line is listed, so that a header shows the lines of all below it; `undefined` leaves it out.
 */
export function generalLedger(
  { from = '', to }: Pick<LedgerFilter, 'from' | 'to'> = {},
  headOf: (code: string) => string | undefined = (code) => code,
): Map<string, AccountLedger> {
  const ledgers = new Map<string, AccountLedger>();
  const entries = S.entries
    .filter((entry) => entry.status === 'posted' && !(to && entry.date > to))
    .sort((a, b) => (a.date === b.date ? (a.no < b.no ? -1 : 1) : a.date < b.date ? -1 : 1));
  for (const entry of entries)
    for (const line of entry.lines) {
      const head = headOf(line.acc);
      if (head === undefined) continue;
      let ledger = ledgers.get(head);
      if (!ledger) {
        ledger = { open: 0, rows: [], close: 0 };
        ledgers.set(head, ledger);
      }
      const balance = r2(ledger.close + line.dr - line.cr);
      ledger.close = balance;
      if (entry.date < from) ledger.open = balance;
      else ledger.rows.push({ entry, line, balance });
    }
  return ledgers;
}
