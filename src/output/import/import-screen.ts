import { nowISO } from '../../kernel/clock.ts';
import { type Html, html, NONE, type Piece } from '../../kernel/html.ts';
import { redraw } from '../../kernel/morph.ts';
import { CO_ID, GATE, P, S, UI } from '../../kernel/state.ts';
import { counted, isolated, L, nm } from '../../kernel/texts.ts';
import { kpis, M, Q, unitPrice } from '../../shell/cells.ts';
import { CHOICES, lazySel } from '../../shell/choices.ts';
import { openModal } from '../../shell/dialog.ts';
import { deliverFile } from '../../shell/downloads/deliver.ts';
import { chk, fld, inp, type Option, sel, ticked, v } from '../../shell/fields.ts';
import { attempt, finish } from '../../shell/guard.ts';
import { ico } from '../../shell/icons.ts';
import { showWaiting, tell, toast } from '../../shell/messages.ts';
import { OPT } from '../../shell/options.ts';
import { ACT, ON, VIEWS, type ViewResult } from '../../shell/registries.ts';
import { changeInSlices, inSlices } from '../../shell/slices.ts';
import { fitTables } from '../../shell/tables/fitting.ts';
import { type TableColumn, tbl } from '../../shell/tables/tables.ts';
import { chooser } from '../attachments/attachment-panel.ts';
import { argb, BRAND_DEF } from '../branding.ts';
import { pfDate } from '../forms/form.ts';
import { bReadFile, TABLE_FILES } from '../workbooks/table-file.ts';
import { loadWorkbookLibrary, workbookFile } from '../workbooks/workbook.ts';
import { type ImportColumn, wordsOf } from './file/import-columns.ts';
import type { FileRow } from './file/import-rows.ts';
import type { Unclear, WrittenStyle } from './file/written-style.ts';
import type { DateOrder } from './file/written-values.rules.ts';
import {
  IMP,
  type ImportRowResult,
  impAllowed,
  impCheck,
  impRun,
  isValid,
  likelierKind,
  needsDay,
  pendingImport,
  styleOf,
  templateOf,
  withColumn,
} from './import.ts';
import { ABSENT, isUnclear, questionsAbout, questionsAboutFile } from './import-questions.ts';
import { resultPanel } from './import-result.ts';
import type { ImportedRow, ImportTemplate, PendingImport } from './kinds/import-kind.ts';
import { storeRate } from './kinds/order-amounts.ts';
import { INVOICED } from './kinds/order-questions.ts';

/** The import screen. */

declare module '../../kernel/state.ts' {
  interface UiState {
    /** The uploaded file, and the id of the company for which it was uploaded. */
    imp?: PendingImport;
    impOf?: string;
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
        html`<input type="file" accept="${TABLE_FILES}" data-on="impin:${kind}" hidden>`,
      )}
      ${kind === 'ob' && html`<button class="btn sm" data-a="jeopening">${ico('edit', 15)}${L('إدخال يدوي', 'Enter by hand')}</button>`}
    </div>
  </div>
`;

const importView = (): ViewResult => ({
  body: html`
    <p class="hint">
      ${L(
        'ارفع ملف برنامجك السابق كما هو (Excel أو ods أو CSV)، أو حمّل النموذج واملأه. تُعرض كل الصفوف للمراجعة قبل الاستيراد ولا يُستورد الصف المكرر مرتين. الترتيب المقترح: الدليل ← العملاء والموردون ← الأصناف ← الفواتير المفتوحة ← الأصول الثابتة ← الأرصدة الافتتاحية. ملف ميزان المراجعة يصلح للدليل وللأرصدة معاً.',
        'Upload the file of your previous software as it is (Excel, ods or CSV), or download the template and fill it in. Every row is shown for review before importing and nothing is imported twice. Suggested order: chart → customers & suppliers → items → open invoices → fixed assets → opening balances. The file of the trial balance serves for both the chart and the balances.',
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
    const { en, cols: all, ex } = templateOf(kind);
    const cols = all.filter((column) => !column.extra);
    const wordsAt = (c: number): readonly (readonly [ar: string, en: string])[] => cols[c]?.words ?? [];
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
            { cells: cols.map((column) => [nm(column), head]) },
            ...ex.map((row) => ({
              cells: row.map((value, c) => [L(value, wordsAt(c).find(([ar]) => ar === value)?.[1] ?? value), text] as const),
            })),
          ],
          widths: cols.map((column) => Math.max(14, nm(column).length + 6)),
          blank: text,
          words: cols.map(({ words }) => words?.map((word) => L(...word))),
        },
      ],
    });
    await deliverFile(`Tarqel - ${en}.xlsx`, workbookFile(file));
  } catch (error) {
    tell(error);
  }
}

/** The file that was chosen last. */
let chosenFile: File | undefined;

/** Reads a file and shows its rows, unless another file or screen was opened meanwhile. */
async function upload(kind: string, file: File): Promise<void> {
  const company = CO_ID;
  chosenFile = file;
  const isWanted = (): boolean => chosenFile === file && CO_ID === company && UI.route === 'import';
  try {
    // Files of one takeover are of the same day and written alike, and only some of them tell it.
    const earlier = UI.impOf === CO_ID ? UI.imp : undefined;
    const { unclear: _, ...written } = earlier ? await inSlices(styleOf(earlier)) : { unclear: {} };
    const read = pendingImport(kind, file.name, await bReadFile(file), undefined, earlier?.date || undefined);
    const pending = { ...read, written, absent: earlier?.absent ?? [] };
    if (!pending.rows.length) {
      toast(L('الملف فارغ', 'The file is empty'), true);
      return;
    }
    const preview = await checked(pending, isWanted);
    if (isWanted()) openPreview(pending, preview);
  } catch (error) {
    tell(error);
  }
}

/** The text of a cell; numbers and codes are isolated as left-to-right. */
const cellOf = (text: string): Piece =>
  /^\S*\d\S*$/.test(text) && !/[\u0600-\u06FF]/.test(text) ? html`<span class="num">${text}</span>` : text;

/** A date as it was read, with its month in words. */
const dayOf = (row: FileRow, key: string): string => (row.date(key) ? pfDate(row.date(key)) : row.text(key));

/** What stands in a choice without a value. A list that always has one needs no such entry. */
function placeholderOf({ list, value, proposal, hint, isOpen }: NonNullable<ImportedRow['choice']>): string | undefined {
  if (value && !isOpen) return undefined;
  return proposal ? L('مقترح: ', 'Proposed: ') + (CHOICES[list]?.label(proposal) ?? '') : (hint ?? L('اختر', 'Choose'));
}

function outcome({ x, err }: ImportRowResult): Piece {
  if (err) return html`<span class="worse">${err}</span>`;
  if (x?.choice?.isOpen) return html`<b>${x.skip}</b>`;
  return (
    x?.skip ??
    html`
      <span class="good">✓</span>
      ${x?.warn && html` ${x.warn}`}
    `
  );
}

function choiceOf({ i, x }: ImportRowResult): Piece {
  if (!x?.choice) return undefined;
  const { list, value, isFixed } = x.choice;
  return isFixed ? CHOICES[list]?.label(value) : lazySel({ on: `imchoice:${i}` }, list, value, placeholderOf(x.choice));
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
      `الإجمالي يُعتبر شاملاً ضريبة ${storeRate()}% ما لم يذكر الملف الضريبة. العميل يُعرّف برقم جواله.`,
      `Totals are taken as including ${storeRate()}% VAT, unless the file has the VAT. Customers are matched by mobile.`,
    )}
  </p>
`;

const lacksDay = (pending: PendingImport): boolean => needsDay(pending) && !pending.date;

/** The options of the import. */
function optionsOf(pending: PendingImport): Html {
  const { k, sheets, sheet, map, date, gross } = pending;
  const { date: caption, store, beside } = templateOf(k);
  const filled = sheets.flatMap(({ name, rows }, at): Option[] => (rows.length ? [[at, name]] : []));
  const fields = [
    filled.length > 1 && fld(L('ورقة العمل', 'Sheet'), sel('im_sheet', filled, sheet, { on: 'imsheet' })),
    caption &&
      needsDay(pending) &&
      fld(
        html`${L(...caption)}${date && html` <b>${pfDate(date)}</b>`}`,
        inp('im_date', date, { type: 'date', on: 'imdate' }),
        '',
        true,
      ),
    map['price'] !== undefined &&
      beside?.() &&
      chk('im_gross', gross, L('أسعار الملف شاملة الضريبة', 'The prices in the file include VAT'), { on: 'imgross' }),
  ].filter(Boolean);
  return html`
    ${
      lacksDay(pending) &&
      html`
        <p class="warn" role="alert">
          ${L('لا يذكر الملف يوم هذه الأرصدة. أي يوم هو؟', 'The file doesn’t say of which day these balances are. Which day is it?')}
        </p>
      `
    }
    ${fields.length > 0 && html`<div class="fgrid" id="im_options">${fields}</div>`}
    ${store && orderOptions(pending)}
  `;
}

const shownColumns = (kind: string): readonly ImportColumn[] => templateOf(kind).cols.filter(({ aside }) => !aside);

/** The titles that no column of the import takes, by where their content can go. */
function leftOut({ k, titles, map, rows, hdr }: PendingImport): Html | false {
  const taken = new Set(shownColumns(k).map(({ key }) => map[key]));
  const places = new Map<string, string[]>();
  titles.forEach((title, at) => {
    if (!title || taken.has(at) || !rows.slice(hdr + 1).some((row) => (row[at] ?? '') !== '')) return;
    const [, ar = '', en = ''] = templateOf(k).elsewhere?.find(([pattern]) => pattern.test(wordsOf(title))) ?? [];
    places.set(L(ar, en), [...(places.get(L(ar, en)) ?? []), isolated(title)]);
  });
  const list = [...places].map(([place, names]) => names.join(L('، ', ', ')) + (place && ` (${place})`));
  return (
    list.length > 0 && html`<p class="hint">${L('أعمدة لا تُستورد هنا: ', 'Columns not imported here: ')}${list.join(' · ')}</p>`
  );
}

/** The columns of the file. Those that their title doesn't tell apart have their letter, and the first value without one. */
function fileColumns({ titles, rows, hdr }: PendingImport): Option[] {
  const below = rows.slice(hdr + 1);
  const width = below.reduce((widest, { length }) => Math.max(widest, length), titles.length);
  return Array.from({ length: width }, (_, at) => at).flatMap((at): Option[] => {
    const title = titles[at];
    if (title && titles.indexOf(title) === titles.lastIndexOf(title)) return [[at, title]];
    const text = title || below.map((row) => String(row[at] ?? '').trim()).find(Boolean);
    const letter = (at >= 26 ? String.fromCharCode(64 + Math.floor(at / 26)) : '') + String.fromCharCode(65 + (at % 26));
    return text ? [[at, `${letter}: ${isolated(text)}`]] : [];
  });
}

/** Which column of the file is read for each column of the import: questions, and what can be corrected. */
function columnPanel(pending: PendingImport): Html {
  const { k, map, miss, unclear } = pending;
  const choices = fileColumns(pending);
  const canLack = (templateOf(k).asked ?? []).flat();
  const field = (column: ImportColumn, ph: string, more: readonly Option[] = []): Html => {
    const { key } = column;
    return fld(nm(column), sel(`im_col_${key}`, [...choices, ...more], map[key], { ph, on: `immap:${key}`, plain: true }));
  };
  const several = miss.filter((column) => unclear.includes(column));
  const open = several.length ? several : miss;
  const names = open.map(nm).join(L('، ', ', '));
  return html`
    ${
      open.length > 0 &&
      html`
        <p class="warn" role="alert">
          ${
            several.length
              ? L(
                  `في الملف أكثر من عمود يصلح لـ: ${names}. اختر ما فيه أرصدة اليوم المطلوب، لا حركة الشهر.`,
                  `Several columns of the file could be: ${names}. Choose those with the balances of the day, not the movement of a month.`,
                )
              : L(
                  `أعمدة ناقصة: ${names}. اختر ما تجده منها في الملف.`,
                  `Missing columns: ${names}. Choose those that you find in the file.`,
                )
          }
        </p>
        <div class="fgrid map">
          ${open.map((column) =>
            field(
              column,
              L('اختر', 'Choose'),
              canLack.includes(column.key) ? [[ABSENT, L('ليس في الملف', 'Not in the file')]] : [],
            ),
          )}
        </div>
      `
    }
    <details class="fold" id="im_columns" data-keep="open">
      <summary>${L('ربط الأعمدة', 'Map the columns')}</summary>
      <div class="fgrid map">
        ${shownColumns(k).map((column) => !open.includes(column) && field(column, '—'))}
      </div>
    </details>
  `;
}

const RANKS = [
  ({ err }: ImportRowResult) => !!err,
  ({ x }: ImportRowResult) => !!x?.choice?.isOpen,
  ({ x }: ImportRowResult) => !!x?.warn && !x.skip,
];

/** Errors first, then questions and warnings. */
const rankOf = (result: ImportRowResult): number => (RANKS.findIndex((test) => test(result)) + 4) % 4;

/** The rows as they will be read, with the column of the file behind each column. */
function resultTable({ k, map, titles }: PendingImport, results: readonly ImportRowResult[]): Html {
  const { beside: besideOf, chosen } = templateOf(k);
  const beside = besideOf?.();
  const head = (column: ImportColumn): Html => {
    const title = titles[map[column.key] ?? -1] ?? '';
    return html`${nm(column)}${title && wordsOf(title) !== wordsOf(nm(column)) && html` <span class="s">(${title})</span>`}`;
  };
  /** The figure that will be stored, or the one of a row that has an error. */
  const figure = ({ key, n }: ImportColumn, { x, row }: ImportRowResult): Piece => {
    const value = (x as Record<string, unknown> | undefined)?.[key] ?? row.amount(key);
    return typeof value === 'number' && (n === 'quantity' ? Q : unitPrice)(value);
  };
  /** The choice stands beside the name of the record. */
  const named = map['ar'] === undefined ? 'code' : 'ar';
  const columns = shownColumns(k).flatMap((column): TableColumn<ImportRowResult>[] => {
    if (map[column.key] === undefined) return [];
    const shown: TableColumn<ImportRowResult> = column.n
      ? { h: head(column), n: true, f: (result) => figure(column, result) }
      : { h: head(column), f: ({ row }) => cellOf(column.day ? dayOf(row, column.key) : row.text(column.key)) };
    const choice = { h: chosen && L(...chosen), f: choiceOf };
    if (column.key === named && chosen && results.some(({ x }) => x?.choice)) return [shown, choice];
    if (column.key !== beside?.key) return [shown];
    return [
      shown,
      { h: nm(beside), n: true, f: ({ x }) => !!x && !x.skip && (beside.n === 'quantity' ? Q : M)(beside.value(x)) },
    ];
  });
  return tbl<ImportRowResult>(
    [
      { h: L('الصف', 'Row'), f: ({ i }) => html`<span class="num">${i}</span>` },
      { h: L('النتيجة', 'Result'), f: outcome },
      ...columns,
    ],
    [...results].sort((a, b) => rankOf(a) - rankOf(b)),
    { rowCls: ({ x, err }) => (err ? 'bad' : x?.skip ? 'sub' : '') },
  );
}

interface Preview {
  body: Html;
  foot: Html;
}

/**
 * The rows of a file with what the books will say, and what is unclear about it as a whole. Without an answer to that, no row
 * is read.
 */
interface Checked {
  unclear: Unclear;
  results: readonly ImportRowResult[];
  result: Html | false;
}

/** Checks a file. `isWanted` says whether somebody still waits for it. */
async function checked(pending: PendingImport, isWanted = () => true): Promise<Checked> {
  const { unclear } = await inSlices(styleOf(pending));
  const isOpen = pending.miss.length > 0 || isUnclear(pending, unclear);
  const results = isOpen ? [] : await inSlices(impCheck(pending));
  return { unclear, results, result: await resultPanel(pending, results, isWanted) };
}

function previewOf(pending: PendingImport, { unclear, results, result }: Checked): Preview {
  const valid = results.filter(isValid);
  const wrong = results.filter((result) => result.err).length;
  const open = results.filter(({ x }) => x?.choice?.isOpen).length;
  const likelier = likelierKind(pending);
  return {
    body: html`
      ${
        likelier &&
        html`
          <p class="warn">
            ${L(`يبدو أن هذا الملف يخص «${likelier.ar}». تأكد قبل الاستيراد.`, `This file looks like “${likelier.en}”. Check before you import it here.`)}
          </p>
        `
      }
      ${
        results.length > 0 &&
        kpis([
          [L('صالحة', 'Valid'), Q(valid.length)],
          [L('موجودة / متجاوزة', 'Existing / skipped'), Q(results.length - valid.length - wrong - open)],
          ...(open ? [[L('بانتظار اختيارك', 'Waiting for your choice'), Q(open)] as const] : []),
          [L('بها أخطاء', 'With errors'), wrong ? html`<span class="worse">${Q(wrong)}</span>` : Q(0)],
        ])
      }
      ${optionsOf(pending)}
      ${questionsAboutFile(pending, unclear)}
      ${questionsAbout(pending, results)}
      ${result}
      ${
        results.length > 0 &&
        templateOf(pending.k).compared?.(
          results.flatMap(({ x, err }) => (x && !err ? x : [])),
          pending,
        )
      }
      ${valid.length > 0 && templateOf(pending.k).totals?.(valid.flatMap(({ x }) => x ?? []))}
      ${columnPanel(pending)}
      ${!pending.miss.length && leftOut(pending)}
      ${results.length > 0 && resultTable(pending, results)}
    `,
    foot: !valid.length
      ? NONE
      : lacksDay(pending)
        ? html`<span class="hint">${L('أدخل التاريخ أولاً', 'Enter the date first')}</span>`
        : open && templateOf(pending.k).store
          ? html`<span class="hint">${L('اختر لكل حالة أولاً', 'Choose for each status first')}</span>`
          : // A part of a trial balance doesn't balance.
            open && pending.k === 'ob'
            ? html`<span class="hint">${L('اختر لكل حساب أولاً', 'Choose for each account first')}</span>`
            : html`<button class="btn primary" data-a="impgo">${L(`استيراد ${valid.length}`, `Import ${valid.length}`)}</button>`,
  };
}

/** Shows the result for each row before importing. */
function openPreview(pending: PendingImport, read: Checked): void {
  Object.assign(UI, { imp: pending, impOf: CO_ID });
  const { body, foot } = previewOf(pending, read);
  openModal({
    cls: 'wide',
    title: html`${L('استيراد', 'Import')}: ${nm(templateOf(pending.k))} · <bdi>${pending.name}</bdi>`,
    body: html`<div class="dx" id="im_body">${body}</div>`,
    foot: html`
      <span class="dx" id="im_foot">${foot}</span>
      <span class="sp"></span>
      <button class="btn ghost" data-a="close">${L('إلغاء', 'Cancel')}</button>
    `,
  });
}

/** Reads the file in another way and shows what comes of it. Nothing can be imported before that is seen. */
async function change(pending: PendingImport): Promise<void> {
  UI.imp = pending;
  redraw('im_foot', NONE);
  const isWanted = (): boolean => UI.imp === pending;
  const read = await checked(pending, isWanted);
  // Another choice was made meanwhile.
  if (!isWanted()) return;
  const { body, foot } = previewOf(pending, read);
  redraw('im_body', body);
  redraw('im_foot', foot);
  fitTables();
}

const rewrite = (written: WrittenStyle): unknown => UI.imp && change({ ...UI.imp, written: { ...UI.imp.written, ...written } });

async function runImport(button: HTMLElement): Promise<void> {
  const pending = UI.imp;
  if (!pending) return;
  if (templateOf(pending.k).store)
    Object.assign(pending, { acc: v('im_acc'), issue: ticked('im_issue'), single: ticked('im_single') });
  await changeInSlices(
    button,
    () => impRun(pending),
    (change) => finish(() => tellImported(change(), pending), L('تم الاستيراد', 'Imported')),
  );
}

/** Replaces the message of the approval gate. */
function tellImported(count: number, { result }: PendingImport): void {
  const entry = result ? ` · ${result}` : '';
  GATE.msg =
    counted(count, ['استُورد صف واحد', 'استُورد صفان', 'استُوردت # صفوف', 'استُورد # صفاً'], ['Imported 1 row', 'Imported # rows']) +
    entry;
}

export function install(): void {
  VIEWS.add({ import: importView });
  const kindOf = (button: HTMLElement): string => button.dataset['k'] ?? '';
  ACT.add((button) => templateOf(kindOf(button)).right, { imptpl: (button) => saveTemplate(kindOf(button)) });
  ACT.add(() => UI.imp && templateOf(UI.imp.k).right, {
    impgo: (button) => attempt(button, () => runImport(button)),
    improposed: () => UI.imp && change({ ...UI.imp, confirmed: true }),
  });
  ON.add({
    impin(field, kind, event) {
      const file = event === 'change' && (field as HTMLInputElement).files?.[0];
      if (!file) return;
      const button = field.previousElementSibling;
      if (button instanceof HTMLElement) showWaiting(button, upload(kind, file));
      // Allows choosing the same file again.
      field.value = '';
    },
    imdate(field, _argument, event) {
      if (event === 'change' && UI.imp) void change({ ...UI.imp, date: field.value });
    },
    imcomma(field, _argument, event) {
      if (event === 'change' && field.value) rewrite({ decimalCommas: field.value === ',' });
    },
    imorder(field, _argument, event) {
      if (event === 'change' && field.value) rewrite({ order: field.value as DateOrder });
    },
    imsheet(field, _argument, event) {
      if (event !== 'change' || !UI.imp) return;
      const { k, name, sheets, date, written } = UI.imp;
      void change({ ...pendingImport(k, name, sheets, Number(field.value), date || undefined), written });
    },
    immap(field, key, event) {
      if (event === 'change' && UI.imp) void change(withColumn(UI.imp, key, field.value === ABSENT ? '' : field.value));
    },
    imchoice(field, row, event) {
      if (event !== 'change' || !UI.imp) return;
      void change({ ...UI.imp, choices: { ...UI.imp.choices, [row]: field.value } });
    },
    imstatus(field, status, event) {
      if (event !== 'change' || !UI.imp || !field.value) return;
      void change({ ...UI.imp, statuses: { ...UI.imp.statuses, [status]: field.value === INVOICED } });
    },
    imsystem(field, account, event) {
      if (event !== 'change' || !UI.imp) return;
      const { absent, choices } = UI.imp;
      void change(
        field.value === ABSENT
          ? { ...UI.imp, absent: [...absent, account] }
          : { ...UI.imp, choices: { ...choices, [field.value]: account } },
      );
    },
    imgross(field, _argument, event) {
      if (event === 'change' && UI.imp) void change({ ...UI.imp, gross: (field as HTMLInputElement).checked });
    },
  });
}
