/*
 * Shows the entries of one account over a period with a running balance, as a table and as CSV. A
 * header account appears as a single ledger, because the accounts below it are all mapped to its
 * code before `generalLedger` gathers the rows. Balances arrive positive for debits and are turned
 * to the normal side of the account only when displayed.
 */
import { html, type Piece } from '../../kernel/html.ts';
import { S } from '../../kernel/state.ts';
import { L, nm } from '../../kernel/texts.ts';
import { generalLedger, type LedgerRow } from '../../ledger/balances/general-ledger.ts';
import { acc, accLabel, contact, descendants, inCodeOrder, nbOf, role } from '../../ledger/lookups.ts';
import { r2, sum } from '../../ledger/money.ts';
import type { Account } from '../../ledger/records.ts';
import { D, M } from '../../shell/cells.ts';
import { CHOICES, lazySel } from '../../shell/choices.ts';
import { fld, type Option } from '../../shell/fields.ts';
import { tbl } from '../../shell/tables/tables.ts';
import { type DatedOptions, dateBar, periodText, REP, type ReportResult, reportData } from '../catalogue.ts';

/** All accounts of the chart; a header account shows the movements of all accounts below it. */
const asChoice = (account: Account): Option => [account.code, accLabel(account.code) + (account.postable ? '' : ' ▸')];
// Set when the module is loaded, not by `install`. `ledgerReport` refers to it by this name in its
// account field.
CHOICES['ledgerAccounts'] = {
  // Sorts a copy, since `sort` works in place and would reorder the chart itself. The chart is
  // read at each call, so new accounts appear.
  all: () => [...S.accounts].sort(inCodeOrder).map(asChoice),
  label: accLabel,
  accounts: () => true,
};

/** A row of the table; the opening balance has no entry. */
type Row = Partial<LedgerRow> & { id: string; date: string; balance: number };

const description = ({ entry, line }: Row): Piece =>
  entry
    ? html`
      <bdi>${entry.memo}</bdi>
      ${line?.ct && html`<span class="s">${nm(contact(line.ct))}</span>`}
    `
    : L('الرصيد الافتتاحي', 'Opening balance');

function ledgerReport(options: DatedOptions): ReportResult {
  // Without a chosen account the report opens with the bank account.
  const code = options.acc || role('bank');
  // Compared with `false` so that a code not found in the chart is treated as an ordinary account.
  // A set holds each account once.
  const accounts = new Set(acc(code)?.postable === false ? descendants(code) : [code]);
  // Returning the chosen code for each wanted account merges their rows into one ledger; undefined
  // is returned for the others.
  const ledgers = generalLedger(options, (account) => (accounts.has(account) ? code : undefined));
  // An account without a ledger still gets a table, with zero balances.
  const ledger = ledgers.get(code) ?? { open: 0, rows: [], close: 0 };
  /** Balances are positive on the normal side of the account. */
  const side = nbOf(code) === 'dr' ? 1 : -1;
  // A balance of -10 on an account with a credit normal side is shown as 10; a negative figure
  // thus means the balance is on the unusual side.
  const shown = (balance: number): number => r2(side * balance);
  // The opening row has neither entry nor line, which is how the columns know to leave number,
  // debit and credit blank.
  const rows: Row[] = [
    { id: '', date: options.from, balance: ledger.open },
    ...ledger.rows.map(({ entry, line, balance }) => ({ id: entry.id, date: entry.date, balance, entry, line })),
  ];
  return {
    title: html`${L('دفتر الأستاذ العام', 'General ledger')} · <span class="num">${code}</span> · ${nm(acc(code))}`,
    period: periodText(options),
    bar: dateBar(options, false, fld(L('الحساب', 'Account'), lazySel({ id: 'r_acc', on: 'rpar:acc' }, 'ledgerAccounts', code))),
    body: tbl(
      [
        { h: L('التاريخ', 'Date'), f: (row) => D(row.date) },
        { h: L('القيد', 'Entry'), f: (row) => row.entry && html`<span class="num code">${row.entry.no}</span>` },
        {
          h: L('البيان', 'Description'),
          f: description,
        },
        { h: L('مدين', 'Debit'), n: true, f: ({ line }) => !!line?.dr && M(line.dr) },
        { h: L('دائن', 'Credit'), n: true, f: ({ line }) => !!line?.cr && M(line.cr) },
        { h: L('الرصيد', 'Balance'), n: true, f: (row) => html`<b>${M(shown(row.balance))}</b>` },
      ],
      rows,
      {
        click: 'jeview',
        foot: [
          '',
          '',
          L('الإجمالي', 'Total'),
          M(sum(ledger.rows, ({ line }) => line.dr)),
          M(sum(ledger.rows, ({ line }) => line.cr)),
          M(shown(ledger.close)),
        ],
      },
    ),
    csv: reportData(`ledger-${code}.csv`, ledger.rows, {
      // Only the movements are exported, without the opening row. Debits and credits are raw
      // numbers, while the balance has the sign shown in the table.
      date: ({ entry }) => entry.date,
      entry: ({ entry }) => entry.no,
      memo: ({ entry }) => entry.memo,
      debit: ({ line }) => line.dr,
      credit: ({ line }) => line.cr,
      balance: ({ balance }) => shown(balance),
    }),
  };
}

export function install(): void {
  REP['gl'] = ledgerReport;
}
