/*
 * Lists the attachments that the user may see, with search, a filter by kind and key figures, and
 * marks the rows of other tables with the number of their files. The register is built anew from
 * S.attachments on each call and keeps no state of its own; what was typed or chosen is read back
 * under the filter key att. Its buttons carry just the id of a file: the viewer's actions show and
 * download it, while attgo opens the record that it belongs to.
 */
import { type Html, html } from '../../kernel/html.ts';
import { S } from '../../kernel/state.ts';
import { documentsText, L, nm } from '../../kernel/texts.ts';
import { sum } from '../../ledger/money.ts';
import { kpis, stamp } from '../../shell/cells.ts';
import { ico, iconButton } from '../../shell/icons.ts';
import { ACT, act, idOf, VIEWS, type ViewResult } from '../../shell/registries.ts';
import { addRoute } from '../../shell/routes.ts';
import { fv, match, searchBox, segF } from '../../shell/tables/filters.ts';
import { ROW_MARKS, tbl } from '../../shell/tables/tables.ts';
import { can, ROUTE_PERM } from '../../tenancy/rights.ts';
import { hasServer } from '../../tenancy/server-calls.ts';
import { attById, attThumbnail } from './attachment-panel.ts';
import { ATT_KIND, attCount, attDocMeta, attSize, attType, classLabel } from './attachments.ts';

/** The register of all attachments, and the attachment counts in document lists. */

/** The kind of record that a row opens, by the row's click action. Modules add their own. */
const ATT_CLICK: Record<string, string> = {
  saleview: 'sale',
  vview: 'voucher',
  billview: 'bill',
  sdview: 'stock',
  assetview: 'asset',
  prview: 'payroll',
  jeview: 'je',
  hprof: 'emp',
};

/** Number of posted vouchers and manual entries without attachments. */
function unsupported(): number {
  // The kind is part of the key because ids are compared across two collections: a file on voucher
  // 7 gives "voucher 7", which doesn't cover a manual entry with the id 7. Building the set once
  // also avoids searching all attachments for each voucher and entry.
  const supported = new Set(S.attachments.map((file) => `${file.k} ${file.ref}`));
  return (
    S.vouchers.filter((voucher) => voucher.status === 'posted' && !supported.has(`voucher ${voucher.id}`)).length +
    S.entries.filter((entry) => entry.status === 'posted' && entry.src?.t === 'manual' && !supported.has(`je ${entry.id}`)).length
  );
}

const hint = (): string =>
  hasServer()
    ? L(
        'المرفقات محفوظة على الخادم، منفصلة عن بيانات الشركة. تُضغط الصور الكبيرة تلقائياً. النسخة الاحتياطية للشركة تحفظ سجل المرفقات دون الملفات نفسها.',
        'Attachments are kept on the server, apart from the company data. Large photos are compressed automatically. A backup of the company keeps the list of attachments, not the files.',
      )
    : L(
        'يحفظ هذا المتصفح المرفقات على هذا الجهاز في مساحة كبيرة منفصلة عن بيانات الشركة. تُضغط الصور الكبيرة تلقائياً. النسخة الاحتياطية للشركة تحفظ سجل المرفقات دون الملفات نفسها. على خادم سحابي تُحفظ الملفات في التخزين السحابي.',
        'This browser keeps attachments on this device, in a large space apart from the company data. Large photos are compressed automatically. A backup of the company keeps the list of attachments, not the files. On a cloud server, the files go to cloud storage.',
      );

function register(): ViewResult {
  // Rights are applied here, before anything is counted or listed, so the filter buttons and file
  // figures reveal nothing about hidden files. A file whose record isn't found has no "to" and is
  // left out; a module of null needs no right, and any other needs its view right.
  const visible = S.attachments
    .map((file) => ({ file, id: file.id, ...attDocMeta(file) }))
    .filter(({ to }) => to && (to.module === null || can(`${to.module}.view`)));
  // The fallback has to be the same "all" that the segment filter below offers as its first choice
  // and default, since the row filter compares with that word.
  const wanted = fv('att', 'all');
  // Keeps the order of ATT_KIND and offers just the kinds that have a visible file, so no choice
  // leads to an empty table by itself.
  const kinds = Object.keys(ATT_KIND).filter((kind) => visible.some(({ file }) => file.k === kind));
  // The search covers the file name, the document number and both forms of the uploader. Sorting
  // puts the newest first by comparing the times as text, which relies on their being written from
  // year down to second. The filter has already made a new array, so visible keeps its order.
  const rows = visible
    .filter(({ file, to }) => (wanted === 'all' || file.k === wanted) && match('att', file.name, to?.no, file.byName, file.by))
    .sort((a, b) => (a.file.at < b.file.at ? 1 : -1));
  const classes = visible.map(({ file }) => attType(file));
  // Counts records, not files: three files with the refs A, A and B give 2.
  const documents = new Set(visible.map(({ file }) => file.ref)).size;
  const figure = (name: string, value: string | number, note: string) =>
    [name, html`<span class="num">${value}</span>`, html`<small>${note}</small>`] as const;
  // The id goes into data-id, where the action handlers read it through idOf. The caller passes it
  // as plain text, and the html template places it in the attribute.
  const button = (action: string, id: string, icon: string, caption: string): Html =>
    iconButton(action, ico(icon, 16), caption, html` data-id="${id}"`);
  // The file figures come from visible rather than rows, so searching or choosing a kind changes
  // the table and leaves them as they are. The last figure counts vouchers and entries instead of
  // files.
  return {
    body: html`
      ${kpis([
        figure(L('عدد المرفقات', 'Attachments'), visible.length, L('على ', 'On ') + documentsText(documents, true)),
        figure(
          L('المساحة المستخدمة', 'Storage used'),
          attSize(sum(visible, ({ file }) => file.size)),
          L('بعد ضغط الصور تلقائياً', 'After automatic photo compression'),
        ),
        figure(
          L('صور', 'Images'),
          classes.filter((of) => of === 'img').length,
          `PDF ${classes.filter((of) => of === 'pdf').length}`,
        ),
        figure(
          L('سندات وقيود بدون مرفقات', 'Posted vouchers & entries without attachments'),
          unsupported(),
          L('سندات قبض وصرف وقيود يدوية', 'Receipts, payments and manual journals'),
        ),
      ])}
      <div class="toolbar">
        ${searchBox('att', L('ابحث باسم الملف أو رقم المستند', 'Search file name or document number'))}
        ${segF('att', [['all', L('الكل', 'All')], ...kinds.map((kind) => [kind, nm(ATT_KIND[kind])] as const)], 'all')}
      </div>
      ${tbl(
        [
          {
            h: L('الملف', 'File'),
            value: ({ file }) => file.name,
            f: ({ file }) => html`
              <div class="file">
                ${attThumbnail(file)}
                <span>
                  <bdi>${file.name}</bdi>
                  <span class="s">${classLabel(attType(file))} · <span class="num">${attSize(file.size)}</span></span>
                </span>
              </div>
            `,
          },
          {
            h: L('المستند', 'Document'),
            f: ({ id, label, kind }) =>
              kind?.open ? html`<button class="link" data-a="attgo" data-id="${id}">${label}</button>` : label,
          },
          { h: L('رفعه', 'Uploaded by'), f: ({ file }) => file.byName || file.by },
          { h: L('التاريخ', 'Date'), f: ({ file }) => stamp(file.at) },
          {
            h: '',
            n: true,
            f: ({ id }) =>
              html`${button('attopen', id, 'eye', L('عرض', 'View'))}${button('attdl', id, 'dl', L('تنزيل', 'Download'))}`,
          },
        ],
        rows,
        {
          rowCls: () => 'ctl',
          emptyT: L('لا توجد مرفقات بعد', 'No attachments yet'),
          empty: L(
            'افتح أي فاتورة أو سند أو قيد واستخدم "إرفاق ملفات" في أسفله',
            'Open any invoice, voucher or entry and use "Attach files" at the bottom',
          ),
        },
      )}
      <p class="hint">${hint()}</p>
    `,
  };
}

export function install(): void {
  addRoute('sys', ['attachments', 'سجل المرفقات', 'Attachments', 'clip'], 'users');
  // The route itself names no right here; register decides file by file, from the module of the
  // record.
  ROUTE_PERM['attachments'] = null;
  VIEWS.add({ attachments: register });
  ACT.add(null, {
    attgo(element) {
      const file = attById(idOf(element));
      // The empty object lets the destructuring succeed when the file has been deleted since the
      // table was drawn. The click then does nothing, as it does for a file without a record or a
      // kind that has no open action.
      const { kind, to } = file ? attDocMeta(file) : {};
      if (file?.ref && to && kind?.open) act(kind.open, { id: file.ref });
    },
  });
  ROW_MARKS.add('attachments', (action, row) => {
    // The own-property test matters because action is an arbitrary string: a plain lookup of
    // "constructor" would find the inherited function and take it for a kind.
    const kind = Object.hasOwn(ATT_CLICK, action) ? ATT_CLICK[action] : undefined;
    // With no attachments at all, counting is skipped for every row. A count of 0 yields undefined
    // below, so rows without files get no mark.
    const count = kind && S.attachments.length ? attCount(kind, (row as { id?: string }).id) : 0;
    return count ? html`<span class="att-n" title="${L('مرفقات', 'Attachments')}">${ico('clip', 13)}${count}</span>` : undefined;
  });
}
