/*
 * Builds the list page for one kind of stock document, with a search box, a table and a button for
 * a new document. The kind decides the columns: a party appears just for receipts and deliveries,
 * and a transfer shows both of its warehouses. The last column shows how far billing or invoicing
 * has come where the kind has a party, and the plain status otherwise.
 */
import { type Html, html } from '../../kernel/html.ts';
import { S } from '../../kernel/state.ts';
import { L, nm } from '../../kernel/texts.ts';
import { contact, wh } from '../../ledger/lookups.ts';
import type { StockDoc, StockKind } from '../../ledger/records.ts';
import { isUninvoiced, partialInvoices } from '../../ledger/stock/returned-goods.ts';
import { D, goodsText, M, pill } from '../../shell/cells.ts';
import type { ViewResult } from '../../shell/registries.ts';
import { match, searchBox } from '../../shell/tables/filters.ts';
import { addFirst, type TableColumn, tbl } from '../../shell/tables/tables.ts';
import { RTYPES } from '../../tenancy/approvals/requests.rules.ts';
import { newButton, newestFirst } from '../document-list.ts';
import { partyName, stockName, withParty } from './stock-names.ts';

/** The lists of goods receipts, delivery notes, transfers and adjustments. */

/** Whether a receipt has been billed, a delivery invoiced. */
function followUp(document: StockDoc): Html {
  const { kind, status, billed, invoiced } = document;
  // Transfers and adjustments are never billed, and a document that isn't posted has nothing to
  // follow up, so both show their bare status.
  if (status !== 'posted' || !withParty(kind)) return pill(status);
  if (kind === 'grn')
    return billed ? pill('paid', L('مفوتر', 'Billed')) : pill('partial', L('بانتظار الفاتورة', 'Awaiting bill'));
  // The order of the checks matters: a direct link to an invoice settles the case before the goods
  // are looked at.
  if (invoiced) return pill('paid', L('مفوتر', 'Invoiced'));
  if (isUninvoiced(document)) return pill('partial', L('بانتظار الفاتورة', 'To invoice'));
  // What gets here has no invoice of its own, yet nothing left to invoice. Either partial invoices
  // cover it, or without any of them its goods count as returned.
  return pill('paid', partialInvoices(document.id).length ? L('مفوتر', 'Invoiced') : L('رجعت بضاعته', 'Returned'));
}

/**
 * Has to agree with the cases of followUp: kinds without a party show a status there, so their
 * heading says so.
 */
const followUpHeading = (kind: StockKind): string => {
  if (kind === 'grn') return L('الفوترة', 'Billing');
  return kind === 'dn' ? L('الفوترة', 'Invoicing') : L('الحالة', 'Status');
};

const warehouseCode = (id: string | undefined): Html => html`<span class="num">${wh(id)?.code}</span>`;

const warehouseColumn = (kind: StockKind): TableColumn<StockDoc> =>
  kind === 'trn'
    ? {
        h: L('من ← إلى', 'From → To'),
        // The arrow turns with the reading direction, so that it points from the source to the
        // destination in Arabic too.
        f: (document) => html`${warehouseCode(document.wh)} ${L('←', '→')} ${warehouseCode(document.wh2)}`,
      }
    : { h: L('المستودع', 'Warehouse'), minor: 1, f: (document) => warehouseCode(document.wh) };

const partyColumn = (kind: StockKind): TableColumn<StockDoc> => ({
  h: partyName(kind),
  f: (document) => html`<b>${nm(contact(document.ct))}</b>`,
});

export function stockList(kind: StockKind): ViewResult {
  // The search box and the filter must share this key, and having one per kind keeps a search in
  // one list from narrowing another.
  const key = `sd_${kind}`;
  // The search looks at the number, the party's name and the memo. Filtering after the sort leaves
  // the newest first.
  const documents = newestFirst(S.stockDocs.filter((document) => document.kind === kind)).filter((document) =>
    match(key, document.no, nm(contact(document.ct)), document.memo),
  );
  const table = tbl(
    [
      { h: L('الرقم', 'Number'), f: (document) => html`<span class="num code">${document.no}</span>` },
      { h: L('التاريخ', 'Date'), f: (document) => D(document.date) },
      ...(withParty(kind) ? [partyColumn(kind)] : []),
      warehouseColumn(kind),
      { h: L('الأصناف', 'Items'), minor: 2, f: (document) => goodsText(document.lines) },
      { h: L('القيمة', 'Value'), n: true, f: (document) => M(document.total) },
      { h: followUpHeading(kind), f: followUp },
    ],
    documents,
    {
      click: 'sdview',
      emptyT: L('لا توجد مستندات بعد', 'No documents yet'),
      empty: addFirst('newsd', RTYPES[kind].ar, RTYPES[kind].en.toLowerCase(), kind),
    },
  );
  return {
    body: html`<div class="toolbar">${searchBox(key)}</div>${table}`,
    acts: newButton('newsd', stockName(kind), kind),
  };
}
