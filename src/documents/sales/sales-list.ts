/*
 * Builds the invoice list and the credit note list, each a toolbar over a table. Both start from
 * one row builder, which picks the sales of one kind, applies the search and the state filter kept
 * under the list's key, and adds totals, balance and state to each sale. The shared column, footer
 * and toolbar helpers then work from those finished rows, so the sums at the foot cover what the
 * filters leave and not the whole ledger.
 */
import { type Html, html } from '../../kernel/html.ts';
import { S } from '../../kernel/state.ts';
import { L, nm } from '../../kernel/texts.ts';
import { todayISO } from '../../ledger/dates.ts';
import { leftOfInvoices } from '../../ledger/documents/offsets.ts';
import { saleBalance, saleState } from '../../ledger/documents/sales.ts';
import { contact, project, sale } from '../../ledger/lookups.ts';
import { sum } from '../../ledger/money.ts';
import { docTotals } from '../../ledger/posting/lines.ts';
import type { DocTotals, Sale } from '../../ledger/records.ts';
import { D, docNo, M, pill } from '../../shell/cells.ts';
import type { ViewResult } from '../../shell/registries.ts';
import { fv, match, searchBox, segF } from '../../shell/tables/filters.ts';
import { addFirst, type TableColumn, tbl } from '../../shell/tables/tables.ts';
import { inState, newButton, newestFirst, owedCell, paymentFilters } from '../document-list.ts';

/** The lists of invoices and of credit notes. */

interface Row extends Sale {
  /**
   * Worked out once per row, so that the amount cells and the footer read the same figures.
   */
  total: DocTotals;
  balance: number;
  /** What the amount on account leaves of the balance. */
  owed: number;
  /**
   * What saleState gives for today; it drives both the state filter and the status pill.
   */
  state: string;
}

/**
 * The search runs on the plain sales, before totals and balances are worked out, so that cost
 * falls on the matches alone. The state filter has to come last, because the state exists only
 * once the row has been built.
 */
function rowsOf(kind: Sale['kind'], key: string): Row[] {
  const filter = fv(key, 'all');
  const today = todayISO();
  // Fetched once for the whole list and then looked up by sale id.
  const owedOn = leftOfInvoices();
  return newestFirst(S.sales.filter((sale) => sale.kind === kind))
    .filter((sale) => match(key, sale.no, sale.ref, nm(contact(sale.ct)), sale.date, nm(project(sale.proj))))
    .map((sale) => {
      const total = docTotals(sale);
      const balance = saleBalance(sale, total.total);
      // A sale that the map does not hold counts as owing nothing.
      const owed = owedOn.get(sale.id) ?? 0;
      // The spread makes a new object, so the derived fields are not written onto the sale held in
      // S.
      return { ...sale, total, balance, owed, state: saleState(sale, today, total.total, owed) };
    })
    .filter((row) => inState(row.state, filter));
}

const customerCell = (row: Row): Html => html`
  ${nm(contact(row.ct))}
  ${row.proj && html`<span class="s">${nm(project(row.proj))}</span>`}
`;

/**
 * Gives what customerCell stacks in one cell as two plain values, each under its own heading.
 */
const customerParts = (): TableColumn<Row>['parts'] => [
  { h: L('العميل', 'Customer'), value: ({ ct }) => nm(contact(ct)) },
  { h: L('المشروع', 'Project'), value: ({ proj }) => nm(project(proj)) },
];

const amountColumns = (): TableColumn<Row>[] => [
  { h: L('الصافي', 'Net'), n: true, minor: 1, f: (row) => M(row.total.net) },
  { h: L('الضريبة', 'VAT'), n: true, minor: 1, f: (row) => M(row.total.vat) },
  { h: L('الإجمالي', 'Total'), n: true, f: (row) => html`<b>${M(row.total.total)}</b>` },
];

/**
 * Seven cells, in step with number, date, customer, a fourth column, net, VAT and total. The
 * fourth column is the due date in one list and the credited invoice in the other, so one footer
 * serves both. A column added before the total needs a cell here; one after it is appended by the
 * caller.
 */
const footer = (rows: readonly Row[]): (Html | string)[] => [
  '',
  '',
  `${L('الإجمالي', 'Total')} (${rows.length})`,
  '',
  M(sum(rows, (row) => row.total.net)),
  M(sum(rows, (row) => row.total.vat)),
  M(sum(rows, (row) => row.total.total)),
];

const toolbar = (key: string, filters: [string, string][]): Html => html`
  <div class="toolbar">
    ${searchBox(key, L('ابحث بالرقم أو العميل أو المشروع', 'Search number, customer or project'))}
    ${segF(key, filters, 'all')}
  </div>
`;

export function invoiceList(): ViewResult {
  // The key must be the one given to the toolbar below, or the search box and the filter would not
  // act on these rows.
  const rows = rowsOf('inv', 'sales');
  const table = tbl(
    [
      {
        h: L('الرقم', 'Number'),
        f: (row) => docNo(row.no),
        parts: [{ h: L('رقم الفاتورة', 'Invoice no.'), value: ({ no }) => no }],
      },
      { h: L('التاريخ', 'Date'), f: (row) => D(row.date) },
      { h: L('العميل', 'Customer'), f: customerCell, parts: customerParts() },
      { h: L('الاستحقاق', 'Due'), minor: 2, f: (row) => D(row.due) },
      ...amountColumns(),
      {
        h: L('الرصيد', 'Balance'),
        n: true,
        // Invoices that are not issued show no balance, and `value` follows the same condition.
        f: (row) => row.status === 'issued' && owedCell(row),
        value: (row) => (row.status === 'issued' ? row.owed : ''),
      },
      { h: L('الحالة', 'Status'), f: (row) => pill(row.state) },
    ],
    rows,
    {
      click: 'saleview',
      foot: [...footer(rows), M(sum(rows, (row) => row.owed))],
      emptyT: L('لا توجد فواتير بعد', 'No invoices yet'),
      empty: addFirst('newsale', 'فاتورة', 'invoice'),
    },
  );
  return {
    body: html`${toolbar('sales', paymentFilters())}${table}`,
    acts: newButton('newsale', L('فاتورة جديدة', 'New invoice')),
  };
}

export function creditNoteList(): ViewResult {
  const rows = rowsOf('cn', 'credits');
  // The first of each pair is what rowsOf reads back through fv and tests against the row's state.
  const filters: [string, string][] = [
    ['all', L('الكل', 'All')],
    ['draft', L('مسودات', 'Drafts')],
    ['issued', L('صادرة', 'Issued')],
  ];
  const table = tbl(
    [
      { h: L('الرقم', 'Number'), f: (row) => docNo(row.no) },
      { h: L('التاريخ', 'Date'), f: (row) => D(row.date) },
      { h: L('العميل', 'Customer'), f: customerCell, parts: customerParts() },
      { h: L('عن الفاتورة', 'Against'), f: (row) => html`<span class="num">${sale(row.orig)?.no}</span>` },
      ...amountColumns(),
      { h: L('الحالة', 'Status'), f: (row) => pill(row.state) },
    ],
    rows,
    {
      click: 'saleview',
      foot: footer(rows),
      emptyT: L('لا توجد مستندات', 'No documents'),
      empty: L('الإشعار الدائن يُنشأ من شاشة الفاتورة الصادرة', 'Credit notes are created from an issued invoice'),
    },
  );
  // There are no `acts` here, since a credit note starts from an invoice and not from this list.
  return { body: html`${toolbar('credits', filters)}${table}` };
}
