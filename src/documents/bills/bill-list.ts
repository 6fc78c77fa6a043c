/*
 * Builds the screen that lists supplier bills, with a search box, a state filter and a footer of
 * sums. A stored bill first has to pass the text search, then gains its totals, open amount and
 * displayed state, and only then meets the state filter, so the filter works on the same state
 * that the status column shows. The displayed state is worked out by an exported function, which
 * the bill view calls too, with its own figure for what is owed.
 */
import { type Html, html } from '../../kernel/html.ts';
import { S } from '../../kernel/state.ts';
import { L, nm } from '../../kernel/texts.ts';
import { billBalance, billState } from '../../ledger/documents/bills.ts';
import { leftOfBills } from '../../ledger/documents/offsets.ts';
import { contact } from '../../ledger/lookups.ts';
import { halfUnit, sum } from '../../ledger/money.ts';
import { docTotals } from '../../ledger/posting/lines.ts';
import type { Bill, DocTotals } from '../../ledger/records.ts';
import { D, docNo, M, pill } from '../../shell/cells.ts';
import type { ViewResult } from '../../shell/registries.ts';
import { fv, match, searchBox, segF } from '../../shell/tables/filters.ts';
import { addFirst, tbl } from '../../shell/tables/tables.ts';
import { inState, newButton, newestFirst, owedCell, paymentFilters } from '../document-list.ts';

/** The list of supplier bills. */

/** The state as it is shown: a bill that only tax has been withheld from is open, as nobody has paid anything yet. */
export function shownState(bill: Readonly<Bill>, owed = billBalance(bill)): string {
  const state = billState(bill, undefined, owed);
  // With a total of 115 and 5 withheld, 110 is left to pay. While 110 is still owed, a partial
  // bill is shown as open; after a payment of 50 the 60 left is below the limit and it stays
  // partial. Taking off halfUnit() keeps a rounding difference between the two figures from
  // changing the answer.
  const unpaid = docTotals(bill).total - (bill.wht ?? 0) - halfUnit();
  return state === 'partial' && owed >= unpaid ? 'open' : state;
}

interface Row extends Bill {
  total: DocTotals;
  balance: number;
  /** What the amount on account leaves of the balance. */
  owed: number;
  state: string;
}

function billRows(): Row[] {
  const filter = fv('bills', 'all');
  // Read once for the whole list and looked up by id below; a bill without an entry counts as
  // owing 0.
  const owedOn = leftOfBills();
  return newestFirst(S.bills)
    .filter((bill) => match('bills', bill.no, bill.supRef, nm(contact(bill.ct))))
    .map((bill) => {
      const owed = owedOn.get(bill.id) ?? 0;
      // The computed fields follow the spread, so they win over stored ones of the same name. The
      // state is judged by `owed`, while `balance` keeps the figure before money on account.
      return { ...bill, state: shownState(bill, owed), total: docTotals(bill), balance: billBalance(bill), owed };
    })
    .filter((row) => inState(row.state, filter));
}

const supplierCell = (row: Row): Html => html`
  ${nm(contact(row.ct))}
  ${row.supRef && html`<span class="s"><span class="num">${row.supRef}</span></span>`}
`;

export function billList(): ViewResult {
  const rows = billRows();
  // Void bills that pass the filter stay in the table and in the row count, but their net, VAT and
  // total are kept out of the footer. Drafts do count there.
  const counted = rows.filter((row) => row.status !== 'void');
  const table = tbl(
    [
      { h: L('الرقم', 'Number'), f: (row) => docNo(row.no) },
      { h: L('التاريخ', 'Date'), f: (row) => D(row.date) },
      {
        h: L('المورد', 'Supplier'),
        f: supplierCell,
        parts: [
          { h: L('المورد', 'Supplier'), value: ({ ct }) => nm(contact(ct)) },
          { h: L('رقم فاتورة المورد', 'Supplier invoice no.'), value: ({ supRef }) => supRef ?? '' },
        ],
      },
      { h: L('الاستحقاق', 'Due'), minor: 2, f: (row) => D(row.due) },
      { h: L('الصافي', 'Net'), n: true, minor: 1, f: (row) => M(row.total.net) },
      { h: L('الضريبة', 'VAT'), n: true, minor: 1, f: (row) => M(row.total.vat) },
      { h: L('الإجمالي', 'Total'), n: true, f: (row) => html`<b>${M(row.total.total)}</b>` },
      {
        h: L('الرصيد', 'Balance'),
        n: true,
        f: (row) => row.status === 'approved' && owedCell(row),
        // Carries the plain amount behind the drawn cell. Its condition has to match the one in
        // `f`, or a bill would have a value where no balance is shown.
        value: (row) => (row.status === 'approved' ? row.owed : ''),
      },
      { h: L('الحالة', 'Status'), f: (row) => pill(row.state) },
    ],
    rows,
    {
      click: 'billview',
      foot: [
        '',
        '',
        `${L('الإجمالي', 'Total')} (${rows.length})`,
        '',
        M(sum(counted, (row) => row.total.net)),
        M(sum(counted, (row) => row.total.vat)),
        M(sum(counted, (row) => row.total.total)),
        M(sum(rows, (row) => row.owed)),
      ],
      emptyT: L('لا توجد فواتير بعد', 'No bills yet'),
      empty: addFirst('newbill', 'فاتورة', 'bill'),
    },
  );
  return {
    body: html`
      <div class="toolbar">
        ${searchBox('bills', L('ابحث بالرقم أو المورد أو رقم فاتورته', 'Search number, supplier or their ref'))}
        ${segF('bills', paymentFilters(), 'all')}
      </div>
      ${table}
    `,
    acts: newButton('newbill', L('فاتورة جديدة', 'New bill')),
  };
}
