import { newButton } from '../../documents/document-list.ts';
import { type Html, html } from '../../kernel/html.ts';
import { S } from '../../kernel/state.ts';
import { L } from '../../kernel/texts.ts';
import { D, docNo, pill, Q } from '../../shell/cells.ts';
import type { ViewResult } from '../../shell/registries.ts';
import { fv, match, searchBox, segF } from '../../shell/tables/filters.ts';
import { tbl } from '../../shell/tables/tables.ts';
import { clientName, zoneCell } from './storage-cells.ts';
import type { StorageDoc } from './storage-records.rules.ts';
import { docSums } from './storage-view.ts';

/** The lists of receipts and of dispatches. */

/** The latest date first, and of one day the highest number; unlike in `newestFirst`, drafts come last. */
export const latestFirst = (documents: readonly StorageDoc[]): StorageDoc[] =>
  documents.toSorted((a, b) => b.date.localeCompare(a.date) || b.no.localeCompare(a.no));

const numberCell = (document: StorageDoc): Html => html`
  ${docNo(document.no)}
  <span class="s">${document.kind === 'in' ? L('استلام', 'Receipt') : L('صرف', 'Dispatch')}</span>
`;

export const wDocTable = (documents: readonly StorageDoc[], emptyT = L('لا توجد حركات بعد', 'No movements yet')): Html =>
  tbl(
    [
      { h: L('الرقم', 'No.'), f: numberCell },
      { h: L('التاريخ', 'Date'), f: ({ date }) => D(date) },
      { h: L('العميل', 'Client'), f: ({ ct }) => html`<b>${clientName(ct)}</b>` },
      { h: L('المنطقة', 'Zone'), minor: 1, f: ({ zone }) => zoneCell(zone) },
      { h: L('الكمية', 'Qty'), n: true, f: (document) => Q(docSums(document).qty) },
      { h: L('المنصات', 'Pallets'), n: true, f: (document) => Q(docSums(document).pallets) },
      { h: L('الحالة', 'Status'), f: ({ status }) => pill(status) },
    ],
    documents,
    { click: 'wmsview', emptyT },
  );

export function wDocList(kind: StorageDoc['kind']): ViewResult {
  const key = `w${kind}`;
  const status = fv(key, 'all');
  const documents = latestFirst(
    S.wmsDocs.filter(
      (document) =>
        document.kind === kind &&
        ['all', document.status].includes(status) &&
        match(key, document.no, clientName(document.ct), document.ref, document.plate),
    ),
  );
  const filters = [
    ['all', L('الكل', 'All')],
    ['draft', L('مسودات', 'Drafts')],
    ['posted', L('مرحّلة', 'Posted')],
    ['cancelled', L('ملغاة', 'Cancelled')],
  ] as const;
  const placeholder = L('ابحث بالرقم أو العميل أو مرجع العميل', 'Search number, client or client reference');
  const empty = kind === 'in' ? L('لا توجد أذونات استلام', 'No receipts') : L('لا توجد أذونات صرف', 'No dispatches');
  return {
    body: html`
      <div class="toolbar">${searchBox(key, placeholder)}${segF(key, filters, 'all')}</div>
      ${wDocTable(documents, empty)}
    `,
    acts: newButton('wmsnew', kind === 'in' ? L('إذن استلام', 'New receipt') : L('إذن صرف', 'New dispatch'), kind),
  };
}
