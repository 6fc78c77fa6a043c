import { S } from '../kernel/state.ts';
import type { LedgerFilter } from './balances.ts';
import { r2 } from './money.ts';
import type { JournalEntry, JournalLine } from './records.ts';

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
  const under = (code: string): AccountLedger | undefined => {
    const head = headOf(code);
    if (head === undefined) return undefined;
    let ledger = ledgers.get(head);
    if (!ledger) {
      ledger = { open: 0, rows: [], close: 0 };
      ledgers.set(head, ledger);
    }
    return ledger;
  };
  const within: JournalEntry[] = [];
  for (const entry of S.entries) {
    if (entry.status !== 'posted' || (to && entry.date > to)) continue;
    if (entry.date >= from) {
      if (entry.lines.some((line) => headOf(line.acc) !== undefined)) within.push(entry);
    } else
      for (const line of entry.lines) {
        const ledger = under(line.acc);
        if (ledger) ledger.open += line.dr - line.cr;
      }
  }
  for (const ledger of ledgers.values()) ledger.close = ledger.open = r2(ledger.open);
  within.sort((a, b) => (a.date === b.date ? (a.no < b.no ? -1 : 1) : a.date < b.date ? -1 : 1));
  for (const entry of within)
    for (const line of entry.lines) {
      const ledger = under(line.acc);
      if (!ledger) continue;
      ledger.close = r2(ledger.close + line.dr - line.cr);
      ledger.rows.push({ entry, line, balance: ledger.close });
    }
  return ledgers;
}
