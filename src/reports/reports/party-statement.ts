/*
 * Shows the statement of account of one customer or supplier and registers it as the report
 * 'stmt'. The 'parties' choices feed the picker in the date bar, and the picked id comes back in
 * options.ct. The movements from statementRows go to the table on screen as well as to the CSV, so
 * both show the same amounts.
 */
import { S } from '../../kernel/state.ts';
import { L, nm } from '../../kernel/texts.ts';
import { contact } from '../../ledger/lookups.ts';
import { sum } from '../../ledger/money.ts';
import type { Contact } from '../../ledger/records.ts';
import { M } from '../../shell/cells.ts';
import { CHOICES, lazySel } from '../../shell/choices.ts';
import { fld } from '../../shell/fields.ts';
import { firstRecord } from '../../shell/master-data/master.ts';
import { statementRows, statementTable } from '../../shell/master-data/statement.ts';
import { codeAndName } from '../../shell/options.ts';
import { emptyList } from '../../shell/tables/tables.ts';
import { type DatedOptions, dateBar, periodText, REP, type ReportResult, reportData } from '../catalogue.ts';

const label = (party: Contact): string =>
  `${party.kind === 'customer' ? L('عميل', 'Cust') : L('مورد', 'Supp')} · ${codeAndName(party)}`;
CHOICES['parties'] = {
  all: () => S.contacts.map((party) => [party.id, label(party)]),
  count: () => S.contacts.length,
  label: (id) => {
    const party = contact(id);
    return party && label(party);
  },
};

const NAME = ['كشف حساب', 'Statement of account'] as const;

function partyReport(options: DatedOptions): ReportResult {
  // When the id finds no contact, the first one in S.contacts is taken, so the empty message below
  // appears only for a company without contacts.
  const party = contact(options.ct) ?? S.contacts[0];
  if (!party) return { body: emptyList(L('لا يوجد عملاء أو موردون', 'No parties yet'), firstRecord('customer')) };
  const { from, to } = options;
  const { open, rows, close } = statementRows(party.id, from, to);
  // The opening balance is a row for the screen with zero debit and credit. The footer totals and
  // the CSV use `rows`, which doesn't contain it.
  const first = { date: from, ref: '', memo: L('رصيد أول المدة', 'Opening balance'), dr: 0, cr: 0, balance: open };
  return {
    title: `${L(...NAME)} · ${nm(party)}`,
    printed: NAME,
    period: periodText(options),
    bar: dateBar(options, false, fld(L('الطرف', 'Party'), lazySel({ id: 'r_ct', on: 'rpar:ct' }, 'parties', party.id))),
    body: statementTable(
      [first, ...rows],
      ['', '', L('الرصيد الختامي', 'Closing balance'), M(sum(rows, (row) => row.dr)), M(sum(rows, (row) => row.cr)), M(close)],
    ),
    csv: reportData(`statement-${party.code}.csv`, rows, {
      date: (row) => row.date,
      ref: (row) => row.ref,
      memo: (row) => row.memo,
      debit: (row) => row.dr,
      credit: (row) => row.cr,
      balance: (row) => row.balance,
    }),
  };
}

export function install(): void {
  REP['stmt'] = partyReport;
}
