import { nowISO } from '../../kernel/clock.ts';
import { type Html, html, type Piece } from '../../kernel/html.ts';
import { GATE, P, S, UI } from '../../kernel/state.ts';
import { L, nm } from '../../kernel/texts.ts';
import { todayISO } from '../../ledger/dates.ts';
import { kpis, Q } from '../../shell/cells.ts';
import { deliverFile } from '../../shell/deliver.ts';
import { openModal } from '../../shell/dialog.ts';
import { chk, fld, inp, sel, ticked, v } from '../../shell/fields.ts';
import { finish } from '../../shell/guard.ts';
import { ico } from '../../shell/icons.ts';
import { tell, toast } from '../../shell/messages.ts';
import { OPT } from '../../shell/options.ts';
import { ACT, ON, VIEWS, type ViewResult } from '../../shell/registries.ts';
import { addRoute } from '../../shell/routes.ts';
import { tbl } from '../../shell/tables.ts';
import { canRoute, ROUTE_PERM } from '../../tenancy/rights.ts';
import { chooser } from '../attachments/attachment-panel.ts';
import { argb, BRAND_DEF } from '../branding.ts';
import { bReadFile } from '../workbooks/table-file.ts';
import { loadWorkbookLibrary, workbookFile } from '../workbooks/workbook.ts';
import { IMP, type ImportRowResult, impAllowed, impCheck, impRun, isValid, type PendingImport, templateOf } from './import.ts';
import type { ImportTemplate } from './import-kind.ts';
import { storeRate } from './import-orders.ts';
import { FileRow, impMap } from './import-rows.ts';

/** The import screen. */

declare module '../../kernel/state.ts' {
  interface UiState {
    /** The uploaded file. */
    imp?: PendingImport;
  }
}

const kindCard = (kind: string, template: ImportTemplate): Html => html`
  <div class="tile">
    ${ico(template.ic, 18)}
    <b>${nm(template)}</b>
    <small>${L(...template.d)}</small>
    <div class="row">
      <button class="btn sm" data-a="imptpl" data-k="${kind}">${ico('dl', 15)}${L('النموذج', 'Template')}</button>
      ${chooser(
        html`${ico('upload', 15)}${L('رفع ملف', 'Upload')}`,
        html`<input type="file" accept=".xlsx,.csv,.txt" data-on="impin:${kind}" hidden>`,
      )}
    </div>
  </div>
`;

const importView = (): ViewResult => ({
  body: html`
    <p class="hint">
      ${L(
        'حمّل النموذج، املأه في Excel (أو استخدم ملفاً مصدّراً من برنامجك السابق بنفس عناوين الأعمدة)، ثم ارفعه. تُعرض كل الصفوف للمراجعة قبل الاستيراد ولا يُستورد الصف المكرر مرتين. الترتيب المقترح: الدليل ← العملاء والموردون ← الأصناف ← الفواتير المفتوحة ← الأرصدة الافتتاحية.',
        'Download the template, fill it in Excel (or use an export from your previous software with the same column titles), then upload it. Every row is shown for review before importing and nothing is imported twice. Suggested order: chart → customers & suppliers → items → open invoices → opening balances.',
      )}
    </p>
    <div class="tiles">
      ${Object.entries(IMP)
        .filter(([kind]) => impAllowed(kind))
        .map(([kind, template]) => kindCard(kind, template))}
    </div>
  `,
});

/** Downloads the template of a kind: its columns and example rows. */
async function saveTemplate(kind: string): Promise<void> {
  try {
    const { en, cols, ex } = templateOf(kind);
    const { writeWorkbook } = await loadWorkbookLibrary();
    const head = { font: { bold: true, colour: 'FFFFFFFF' }, fill: argb(BRAND_DEF.color) };
    // Text format keeps leading zeros of codes and phone numbers.
    const text = { format: '@' };
    const file = writeWorkbook({
      creator: 'Tarqel · ترقل',
      company: nm(S.settings.company),
      created: nowISO(),
      sheets: [
        {
          name: en.slice(0, 30),
          rtl: P.lang !== 'en',
          rows: [
            { cells: cols.map(({ ar }) => [ar, head]) },
            ...ex.map((row) => ({ cells: row.map((value) => [value, text] as const) })),
          ],
          widths: cols.map(({ ar }) => Math.max(14, ar.length + 6)),
          blank: text,
          words: cols.map((column) => column.words),
        },
      ],
    });
    await deliverFile(`Tarqel - ${en}.xlsx`, workbookFile(file));
  } catch (error) {
    tell(error);
  }
}

async function upload(kind: string, file: File): Promise<void> {
  try {
    const rows = await bReadFile(file);
    const { hdr, map, miss } = impMap(rows, templateOf(kind).cols);
    if (hdr < 0 || miss.length) {
      const list = miss.join(L('، ', ', '));
      toast(L(`أعمدة ناقصة: ${list}. استخدم النموذج`, `Missing columns: ${list}. Use the template`), true);
      return;
    }
    UI.imp = { k: kind, name: file.name, rows, hdr, map, date: todayISO(), acc: '', issue: true, single: false };
    impPreview(UI.imp);
  } catch (error) {
    tell(error);
  }
}

/** The text of a cell; numbers and codes are isolated as left-to-right. */
const cellOf = (text: string): Piece =>
  /\d/.test(text) && !/[\u0600-\u06FF]/.test(text) ? html`<span class="num">${text}</span>` : text;

function outcome({ x, err }: ImportRowResult): Piece {
  if (err) return html`<span class="worse">${err}</span>`;
  return (
    x?.skip ??
    html`
      <span class="good">✓</span>
      ${x?.warn && html` ${x.warn}`}
    `
  );
}

const orderOptions = ({ acc, issue, single }: PendingImport): Html => html`
  <div class="fgrid">
    ${fld(
      L('حساب الإيراد', 'Revenue account'),
      sel(
        'im_acc',
        OPT.accs((account) => account.type === 'revenue'),
        acc || S.accounts.find((account) => account.role === 'sales_rev')?.code,
      ),
    )}
    ${chk('im_issue', issue, L('إصدار الفواتير مباشرة', 'Issue the invoices directly'))}
    ${chk('im_single', single, L('عميل واحد لكل الطلبات', 'One customer for all orders'))}
  </div>
  <p class="hint">
    ${L(
      `الإجمالي يُعتبر شاملاً ضريبة ${storeRate()}%. الطلبات الملغاة أو المرتجعة تُتجاوز. العميل يُعرّف برقم جواله.`,
      `Totals are taken as including ${storeRate()}% VAT. Cancelled or returned orders are skipped. Customers are matched by mobile.`,
    )}
  </p>
`;

/** The options of the import. */
function optionsOf(pending: PendingImport): Piece {
  const { date: caption, store } = templateOf(pending.k);
  if (store) return orderOptions(pending);
  const date = inp('im_date', pending.date, { type: 'date', on: 'imdate' });
  return caption && html`<div class="fgrid">${fld(L(...caption), date, '', true)}</div>`;
}

/** The first 500 rows, with up to six columns of the file and the result of the check. */
function resultTable({ k, rows, map }: PendingImport, results: readonly ImportRowResult[]): Html {
  const columns = templateOf(k)
    .cols.filter(({ key }) => map[key] !== undefined)
    .slice(0, 6);
  const text = (key: string, { i }: ImportRowResult): string => new FileRow(rows[i - 1] ?? [], map).text(key);
  return tbl<ImportRowResult>(
    [
      { h: L('الصف', 'Row'), f: ({ i }) => html`<span class="num">${i}</span>` },
      ...columns.map(({ key, ar }) => ({ h: ar, f: (result: ImportRowResult) => cellOf(text(key, result)) })),
      { h: L('النتيجة', 'Result'), f: outcome },
    ],
    results.slice(0, 500),
    { rowCls: ({ x, err }) => (err ? 'bad' : x?.skip ? 'sub' : '') },
  );
}

/** Shows the result for each row before importing. */
function impPreview(pending: PendingImport): void {
  const template = templateOf(pending.k);
  const results = impCheck(pending);
  const valid = results.filter(isValid);
  const wrong = results.filter((result) => result.err).length;
  openModal({
    cls: 'wide',
    title: html`${L('استيراد', 'Import')}: ${nm(template)} · <bdi>${pending.name}</bdi>`,
    body: html`
      ${kpis([
        [L('صالحة', 'Valid'), Q(valid.length)],
        [L('موجودة / متجاوزة', 'Existing / skipped'), Q(results.length - valid.length - wrong)],
        [L('بها أخطاء', 'With errors'), wrong ? html`<span class="worse">${Q(wrong)}</span>` : Q(0)],
      ])}
      ${optionsOf(pending)}
      ${valid.length > 0 && template.totals?.(valid.flatMap(({ x }) => x ?? []))}
      ${resultTable(pending, results)}
    `,
    foot: html`
      ${
        valid.length > 0 &&
        html`<button class="btn primary" data-a="impgo">${L(`استيراد ${valid.length}`, `Import ${valid.length}`)}</button>`
      }
      <span class="sp"></span>
      <button class="btn ghost" data-a="close">${L('إلغاء', 'Cancel')}</button>
    `,
  });
}

function runImport(): void {
  const pending = UI.imp;
  if (!pending) return;
  if (templateOf(pending.k).store)
    Object.assign(pending, { acc: v('im_acc'), issue: ticked('im_issue'), single: ticked('im_single') });
  finish(
    () => {
      const count = impRun(pending);
      const entry = pending.result ? ` · ${pending.result}` : '';
      // Replaces the message of the approval gate.
      GATE.msg = L(`استُورد ${count} صف`, `Imported ${count} rows`) + entry;
    },
    L('تم الاستيراد', 'Imported'),
  );
}

export function install(): void {
  addRoute('sys', ['import', 'استيراد البيانات', 'Import data', 'import'], 'attachments');
  ROUTE_PERM['import'] = null;
  // Hides the screen from users who can't import anything.
  canRoute.wrap('import', (earlier) => (route) => earlier(route) && (route !== 'import' || Object.keys(IMP).some(impAllowed)));
  VIEWS.add({ import: importView });
  const kindOf = (button: HTMLElement): string => button.dataset['k'] ?? '';
  ACT.add((button) => templateOf(kindOf(button)).right, { imptpl: (button) => saveTemplate(kindOf(button)) });
  ACT.add(() => UI.imp && templateOf(UI.imp.k).right, { impgo: runImport });
  ON.add({
    impin(field, kind, event) {
      const file = event === 'change' && (field as HTMLInputElement).files?.[0];
      if (!file) return;
      void upload(kind, file);
      // Allows choosing the same file again.
      field.value = '';
    },
    imdate(field) {
      if (UI.imp) UI.imp.date = field.value;
    },
  });
}
