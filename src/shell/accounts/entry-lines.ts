/*
 * Turns the lines of a journal entry into a table with a row of totals. Columns are put together
 * first, because one of them depends on the lines, and the row of totals is then fitted to their
 * number.
 */
import { type Html, html } from '../../kernel/html.ts';
import { L, nm } from '../../kernel/texts.ts';
import { acc, contact, openBooks, project } from '../../ledger/lookups.ts';
import { sum } from '../../ledger/money.ts';
import type { JournalLine } from '../../ledger/records.ts';
import { M } from '../cells.ts';
import { type TableColumn, tbl } from '../tables/tables.ts';
import { typeColor } from './account-categories.ts';

/** The lines of a journal entry as a table. */

const accountCell = (line: JournalLine): Html => html`
  <i class="dot" style="--k:${typeColor(acc(line.acc)?.type)}"></i>
  <span class="num">${line.acc}</span> · ${nm(acc(line.acc))}
  ${line.note && html`<span class="s">${line.note}</span>`}
`;

export function entryLines(lines: readonly JournalLine[]): Html {
  const centre: TableColumn<JournalLine> = {
    h: L('مركز التكلفة', 'Cost centre'),
    // Falls back to the stored key when no name is found, so the line still shows that it has a
    // cost centre.
    f: (line) => nm(openBooks.find('costCentres', line.cc)) || line.cc,
  };
  // The cost centre column appears only if at least one line has one. Debit and credit must stay
  // last, as the totals are placed by position. A side that is zero is left without an amount.
  const columns: TableColumn<JournalLine>[] = [
    { h: L('الحساب', 'Account'), f: accountCell },
    { h: L('الطرف', 'Party'), f: (line) => nm(contact(line.ct)) },
    { h: L('المشروع', 'Project'), f: (line) => project(line.proj)?.code },
    ...(lines.some((line) => line.cc) ? [centre] : []),
    { h: L('مدين', 'Debit'), n: true, f: (line) => !!line.dr && M(line.dr) },
    { h: L('دائن', 'Credit'), n: true, f: (line) => !!line.cr && M(line.cr) },
  ];
  const totals = [M(sum(lines, (line) => line.dr)), M(sum(lines, (line) => line.cr))];
  // The label and two totals fill three cells, and blanks fill the rest: five columns need two
  // blanks, six with the cost centre need three.
  return tbl(columns, lines, { foot: [L('الإجمالي', 'Total'), ...columns.slice(3).map(() => ''), ...totals] });
}
