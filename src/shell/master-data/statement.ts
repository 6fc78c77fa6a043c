import { type Html, html, type Piece } from '../../kernel/html.ts';
import { L } from '../../kernel/texts.ts';
import { eachLine } from '../../ledger/balances/balances.ts';
import { contact, role } from '../../ledger/lookups.ts';
import { r2, sum } from '../../ledger/money.ts';
import type { JournalEntry, JournalLine } from '../../ledger/records.ts';
import { D, M } from '../cells.ts';
import { tbl } from '../tables/tables.ts';

/** The running statement of a customer or supplier. */

export interface StatementRow {
  date: string;
  ref: string;
  memo: string;
  dr: number;
  cr: number;
  /** What the line adds to the balance. */
  amount: number;
  /** The balance after the line. */
  balance: number;
}

export interface Statement {
  open: number;
  rows: StatementRow[];
  close: number;
}

/** The statement of a party: what a customer owes us, or what we owe a supplier. Both dates are inclusive. */
export function statementRows(id: string, from?: string, to?: string): Statement {
  const accounts = [role('ar'), role('ap')];
  const side = contact(id)?.kind === 'supplier' ? -1 : 1;
  const lines: [JournalEntry, JournalLine][] = [];
  eachLine((line, entry) => accounts.includes(line.acc) && lines.push([entry, line]), { ct: id, to });
  const order = ({ date, no }: JournalEntry): string => `${date} ${no}`;
  lines.sort(([a], [b]) => (order(a) < order(b) ? -1 : order(a) > order(b) ? 1 : 0));
  const before = lines.filter(([entry]) => from && entry.date < from);
  const open = sum(before, ([, line]) => side * (line.dr - line.cr));
  let balance = open;
  const rows = lines.slice(before.length).map(([entry, { dr, cr }]) => {
    const amount = r2(side * (dr - cr));
    balance = r2(balance + amount);
    return { date: entry.date, ref: entry.ref || entry.no, memo: entry.memo, dr, cr, amount, balance };
  });
  return { open, rows, close: balance };
}

/** The table of a statement; its first row is the opening balance. */
export const statementTable = (rows: readonly Omit<StatementRow, 'amount'>[], foot?: readonly Piece[]): Html =>
  tbl(
    [
      { h: L('التاريخ', 'Date'), f: (row) => D(row.date) },
      { h: L('المرجع', 'Ref'), f: (row) => row.ref && html`<span class="num code">${row.ref}</span>` },
      { h: L('البيان', 'Description'), f: (row) => row.memo },
      { h: L('مدين', 'Debit'), n: true, f: (row) => !!row.dr && M(row.dr) },
      { h: L('دائن', 'Credit'), n: true, f: (row) => !!row.cr && M(row.cr) },
      { h: L('الرصيد', 'Balance'), n: true, f: (row) => html`<b>${M(row.balance)}</b>` },
    ],
    rows,
    foot && { foot },
  );
