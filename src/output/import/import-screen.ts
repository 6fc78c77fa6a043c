/*
 * Shows a card for each kind of import that the user may run, turns a chosen file or an opening
 * draft into a pending import, and shows its checked rows in a dialog. `UI.imp` holds the import
 * on display; an answer replaces it with a changed copy, from which the whole preview is computed
 * again. Checking runs in slices, so other input can arrive in between, and a result is shown only
 * while the caller's `isWanted` still holds. The import button leads to `runImport`, where
 * `impRun` checks the rows once more before posting. `install` has to run first, as it registers
 * the handlers that the markup names.
 */
import { nowISO } from '../../kernel/clock.ts';
import { type Html, html, NONE, type Piece } from '../../kernel/html.ts';
import { redraw } from '../../kernel/morph.ts';
import { CO_ID, GATE, P, S, UI } from '../../kernel/state.ts';
import { counted, fail, isolated, L, nm } from '../../kernel/texts.ts';
import { entry, role } from '../../ledger/lookups.ts';
import type { JournalEntry } from '../../ledger/records.ts';
import { tax } from '../../ledger/taxes.ts';
import { kpis, Q, unitPrice } from '../../shell/cells.ts';
import { CHOICES, lazySel } from '../../shell/choices.ts';
import { closeButton, closeModal, openFromDialog, openModal } from '../../shell/dialog.ts';
import { deliverFile } from '../../shell/downloads/deliver.ts';
import { chk, fld, inp, type Option, sel, ticked, v } from '../../shell/fields.ts';
import { attempt, finish } from '../../shell/guard.ts';
import { ico } from '../../shell/icons.ts';
import { showWaiting, tell } from '../../shell/messages.ts';
import { ACT, type Field, ON, VIEWS, type ViewResult } from '../../shell/registries.ts';
import { changeInSlices, inSlices } from '../../shell/slices.ts';
import { fitTables } from '../../shell/tables/fitting.ts';
import { type TableColumn, tbl } from '../../shell/tables/tables.ts';
import { can } from '../../tenancy/rights.ts';
import { chooser } from '../attachments/attachment-panel.ts';
import { argb, BRAND_DEF } from '../branding.ts';
import { pfDate } from '../forms/form.ts';
import { columnName } from '../workbooks/file-sheet.ts';
import { bReadFile, TABLE_FILES } from '../workbooks/table-file.ts';
import { loadWorkbookLibrary, workbookFile } from '../workbooks/workbook.ts';
import { type ImportColumn, wordsOf } from './file/import-columns.ts';
import { askComma, askOrder } from './file/written-questions.ts';
import { type FileStyle, isClear } from './file/written-style.ts';
import type { DateOrder } from './file/written-values.rules.ts';
import {
  IMP,
  type ImportRowResult,
  impCheck,
  impRun,
  isValid,
  likelierKind,
  needsDay,
  pendingImport,
  styleOf,
  templateOf,
  typedImport,
  withColumn,
} from './import.ts';
import { ABSENT, absent, questionsAbout } from './import-questions.ts';
import { resultPanel } from './import-result.ts';
import { possibleCurrencies } from './kinds/import-invoices.ts';
import { type ImportedRow, type ImportTemplate, type PendingImport, warning } from './kinds/import-kind.ts';
import { INVOICED, OF_ROWS } from './kinds/order-questions.ts';
import { chosenStore, storeName } from './kinds/order-stores.ts';

/** The import screen. */

declare module '../../kernel/state.ts' {
  interface UiState {
    /** The uploaded file, and the id of the company for which it was uploaded. */
    imp?: PendingImport;
    /**
     * Compared with `CO_ID` in `upload`, so that the day and the answers given for one company's
     * file aren't carried over to a file of another company.
     */
    impOf?: string;
  }
}

/**
 * The kind travels in the markup: `kindOf` reads it back from `data-k`, and the part after
 * `impin:` reaches the `impin` handler as its argument.
 */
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
        .filter(([, { right }]) => can(right))
        .map(([kind, template]) => kindCard(kind, template))}
    </div>
  `,
});

/** Downloads the template of a kind: its columns and example rows. */
async function saveTemplate(kind: string): Promise<void> {
  const { en, cols: all, ex } = templateOf(kind);
  // Example values are matched to columns by position, so each row of `ex` has to follow the order
  // of the columns that aren't `extra`.
  const cols = all.filter((column) => !column.extra);
  const { writeWorkbook } = await loadWorkbookLibrary();
  const head = { font: { bold: true, colour: 'FFFFFFFF' }, fill: argb(BRAND_DEF.color) };
  // Text format keeps leading zeros of codes and phone numbers.
  const text = { format: '@' };
  // Examples of columns with fixed words are written in Arabic. The value is looked up by its
  // Arabic word and given in the language of the user; a value that isn't among the words stays as
  // it is.
  const inLanguage = (value: string, c: number): string =>
    L(...(cols[c]?.words?.find(([ar]) => ar === value) ?? ([value, value] as const)));
  // `widths`, `words` and the cells all run parallel to `cols`. A caption of 5 characters gets the
  // minimum width of 14, one of 12 characters gets 18.
  const file = writeWorkbook({
    creator: 'Tarqel · ترقل',
    company: nm(S.settings.company),
    created: nowISO(),
    sheets: [
      {
        name: en,
        rtl: P.lang !== 'en',
        rows: [
          { cells: cols.map((column) => [nm(column), head]) },
          ...ex.map((row) => ({ cells: row.map((value, c) => [inLanguage(value, c), text] as const) })),
        ],
        widths: cols.map((column) => Math.max(14, nm(column).length + 6)),
        blank: text,
        words: cols.map(({ words }) => words?.map((word) => L(...word))),
      },
    ],
  });
  await deliverFile(`Tarqel - ${en}.xlsx`, workbookFile(file));
}

/** The file that was chosen last. */
let chosenFile: File | undefined;

/** Reads a file and shows its rows, unless another file or screen was opened meanwhile. */
async function upload(kind: string, file: File): Promise<void> {
  const company = CO_ID;
  chosenFile = file;
  // Compares with the company and file noted before the first `await`. Choosing another file,
  // changing the company or leaving the screen each makes this upload unwanted.
  const isWanted = (): boolean => chosenFile === file && CO_ID === company && UI.route === 'import';
  // Files of one takeover are of the same day and written alike, and only some of them tell it.
  const earlier = UI.impOf === CO_ID ? UI.imp : undefined;
  // Takes the whole style of the earlier file, both what was found in it and what the user
  // answered, and hands it to the new file as `written`.
  const written = earlier && (await inSlices(styleOf(earlier)));
  // The earlier day is only a fallback: `pendingImport` prefers a day that it finds in the
  // headings of the new file. No sheet is given, so it picks the one that fits best.
  const read = pendingImport(kind, file.name, await bReadFile(file), undefined, earlier?.date);
  // Stops before `showPreview`, so an empty file leaves the import in `UI.imp` as it was.
  if (!read.rows.length) fail('الملف فارغ', 'The file is empty');
  const pending = { ...read, written, absent: earlier?.absent };
  await showPreview(pending, isWanted);
}

/** Shows what comes of a file, unless somebody has gone on to something else. `open` shows the dialog. */
async function showPreview(
  pending: PendingImport,
  isWanted: () => boolean,
  open = (show: () => void): void => show(),
): Promise<void> {
  const { k, name } = pending;
  const { body, foot } = await previewOf(pending, isWanted);
  if (!isWanted()) return;
  // Set only once the preview is ready and still wanted. A file that was given up during its check
  // never replaces the import on display.
  Object.assign(UI, { imp: pending, impOf: CO_ID });
  open(() =>
    openModal({
      cls: 'wide',
      title: html`${L('استيراد', 'Import')}: ${nm(templateOf(k))} · <bdi>${name}</bdi>`,
      body: html`<div class="dx" id="im_body">${body}</div>`,
      foot: html`<span class="dx" id="im_foot">${foot}</span><span class="sp"></span>${closeButton()}`,
    }),
  );
}

/** Reviews a draft with opening balances. Its dialog comes back when nothing is imported. */
export async function reviewDraft(draft: Readonly<JournalEntry>): Promise<void> {
  // The dialog from which the review was started. Once it is taken out of the page, `isConnected`
  // is false and the preview is dropped.
  const dialog = document.getElementById('ov');
  const goOn = (): void => {
    // `impRun` deletes a draft that it has imported, so when no entry has this id there is nothing
    // to go back to.
    if (!entry(draft.id)) closeModal();
  };
  await showPreview(
    typedImport(draft),
    () => !!dialog?.isConnected,
    (show) => openFromDialog(show, goOn),
  ).catch(tell);
}

/** A cell as it was read: the figure that will be stored, or that of a row with an error, and dates with their month in words. */
function cellOf({ key, n, day }: ImportColumn, { x, row }: ImportRowResult): Piece {
  if (n) {
    // The checked value comes first, as the check may have derived it. A row with an error has no
    // `x` and shows the amount in the file. With `??`, a checked value of 0 is kept.
    const value = (x as Record<string, unknown> | undefined)?.[key] ?? row.amount(key);
    return typeof value === 'number' && (n === 'quantity' ? Q : unitPrice)(value);
  }
  // A day that can't be read falls back to the text of the cell, so that the user sees what the
  // file says.
  const text = day && row.date(key) ? pfDate(row.date(key)) : row.text(key);
  // Numbers and codes are isolated as left-to-right.
  return /^\S*\d\S*$/.test(text) && !/[\u0600-\u06FF]/.test(text) ? html`<span class="num">${text}</span>` : text;
}

/**
 * The order of the tests matters: an open choice is told by its `skip` text too, so it has to be
 * caught before the plain skipped rows to stand out in bold. A warning stands beside the tick,
 * because such a row is still imported.
 */
function outcomeOf({ x, err }: ImportRowResult): Piece {
  if (err) return html`<span class="worse">${err}</span>`;
  if (x?.choice?.isOpen) return html`<b>${x.skip}</b>`;
  return x?.skip ?? html`<span class="good">✓</span>${x?.warn && html` ${x.warn}`}`;
}

/**
 * The row number in `imchoice:` becomes the key in `choices`. A proposal appears only as the
 * placeholder, so that it can be told from a value that was chosen; a fixed choice is plain text
 * without a field.
 */
function choiceOf({ i, x }: ImportRowResult): Piece {
  if (!x?.choice) return undefined;
  const { list, value, proposal, hint, isFixed } = x.choice;
  const labelOf = (choice: string): string | undefined => CHOICES[list]?.label(choice);
  if (isFixed) return labelOf(value);
  const placeholder = proposal ? L('مقترح: ', 'Proposed: ') + labelOf(proposal) : (hint ?? L('اختر', 'Choose'));
  return lazySel({ on: `imchoice:${i}` }, list, value, value ? undefined : placeholder);
}

/**
 * These three fields have no change handler. `runImport` reads them by their ids when the import
 * starts, so changing one doesn't check the rows again.
 */
const orderOptions = ({ acc, issue, single }: PendingImport): Html => html`
  <div class="fgrid">
    ${fld(L('حساب الإيراد', 'Revenue account'), lazySel({ id: 'im_acc' }, 'revenueAccounts', acc || role('sales_rev')))}
    ${chk('im_issue', issue, L('إصدار الفواتير مباشرة', 'Issue the invoices directly'))}
    ${chk('im_single', single, L('عميل واحد لكل الطلبات', 'One customer for all orders'))}
  </div>
  <p class="hint">
    ${L(
      `الإجمالي يُعتبر شاملاً ضريبة ${tax('S').rate}% ما لم يذكر الملف الضريبة. العميل يُعرّف برقم جواله.`,
      `Totals are taken as including ${tax('S').rate}% VAT, unless the file has the VAT. Customers are matched by mobile.`,
    )}
  </p>
`;

/**
 * `needsDay` stays true after a date was entered, which keeps the date field on display for
 * corrections, while this turns false and lets the import go on.
 */
const lacksDay = (pending: PendingImport): boolean => needsDay(pending) && !pending.date;

const askCurrency = (codes: readonly string[], chosen: string | undefined): Html =>
  fld(
    L(
      'بأي عملة مبالغ هذا الملف؟ إن اختلفت فأضف إليه عمود «العملة»',
      'Which currency are the amounts in? If they differ, add a column “Currency” to the file',
    ),
    sel(
      'im_cur',
      codes.map((code): Option => [code, code]),
      chosen,
      { ph: L('اختر', 'Choose'), on: 'imcur' },
    ),
    'full',
    true,
  );

/** What is asked, or can be changed, about the file as a whole. */
function optionsOf(pending: PendingImport, { unclear, decimalCommas, order }: FileStyle, currencies: readonly string[]): Html {
  const { k, sheets, sheet, map, date, gross } = pending;
  const { date: caption } = templateOf(k);
  // Empty sheets aren't offered, but each option keeps its position in `sheets`, which
  // `pendingImport` expects. With an empty first sheet and two filled ones, the values are 1 and
  // 2.
  const filled = sheets.flatMap(({ name, rows }, at): Option[] => (rows.length ? [[at, name]] : []));
  // A question that doesn't apply gives a falsy entry. These are filtered out, so that no empty
  // grid is drawn when nothing is asked.
  const fields = [
    filled.length > 1 && fld(L('ورقة العمل', 'Sheet'), sel('im_sheet', filled, sheet, { on: 'imsheet' })),
    caption &&
      needsDay(pending) &&
      fld(
        html`${nm(caption)}${date && html` <b>${pfDate(date)}</b>`}`,
        inp('im_date', date, { type: 'date', on: 'imdate' }),
        '',
        true,
      ),
    map['price'] !== undefined &&
      tax('S').rate > 0 &&
      chk('im_gross', gross, L('أسعار الملف شاملة الضريبة', 'The prices in the file include VAT'), { on: 'imgross' }),
    unclear.comma && askComma(unclear.comma, decimalCommas, 'imcomma'),
    unclear.day && askOrder(unclear.day, order, 'imorder'),
    currencies.length > 1 && askCurrency(currencies, pending.currency),
  ].filter(Boolean);
  return html`
    ${
      lacksDay(pending) &&
      warning(
        'لا يذكر الملف يوم هذه الأرصدة. أي يوم هو؟',
        'The file doesn’t say of which day these balances are. Which day is it?',
      )
    }
    ${fields.length > 0 && html`<div class="fgrid" id="im_options">${fields}</div>`}
    ${k === 'orders' && orderOptions(pending)}
  `;
}

/**
 * The result table, the column mapping and `leftOut` share this list, so they agree on which
 * columns the user gets to see.
 */
const shownColumns = (kind: string): readonly ImportColumn[] => templateOf(kind).cols.filter(({ aside }) => !aside);

/** The titles that no column of the import takes, by where their content can go. */
function leftOut({ k, titles, map, contents }: PendingImport): Html | false {
  // Columns of the import without a column in the file add `undefined`, which equals no position
  // and so does no harm.
  const taken = new Set(shownColumns(k).map(({ key }) => map[key]));
  const places = new Map<string, string[]>();
  for (const { at } of contents) {
    const title = titles[at];
    if (!title || taken.has(at)) continue;
    // The first pattern that matches decides. Without a match both texts are empty, so such titles
    // gather under one empty place and are listed without brackets.
    const [, ar = '', en = ''] = templateOf(k).elsewhere?.find(([pattern]) => pattern.test(wordsOf(title))) ?? [];
    places.set(L(ar, en), [...(places.get(L(ar, en)) ?? []), isolated(title)]);
  }
  const list = [...places].map(([place, names]) => names.join(L('، ', ', ')) + (place && ` (${place})`));
  return (
    list.length > 0 && html`<p class="hint">${L('أعمدة لا تُستورد هنا: ', 'Columns not imported here: ')}${list.join(' · ')}</p>`
  );
}

/** The columns of the file. Those that their title doesn't tell apart have their letter, and the first value without one. */
function fileColumns({ titles, rows, hdr }: PendingImport): Option[] {
  const below = rows.slice(hdr + 1);
  // Rows can be longer than the row of titles: with 3 titles and a row of 5 cells, 5 columns are
  // considered.
  const length = below.reduce((widest, row) => Math.max(widest, row.length), titles.length);
  return Array.from({ length }).flatMap((_, at): Option[] => {
    const title = titles[at];
    // A title that occurs once is enough by itself. Of a repeated title, the first and last
    // positions differ, and each gets its letter below.
    if (title && titles.indexOf(title) === titles.lastIndexOf(title)) return [[at, title]];
    const text = title || below.map((row) => String(row[at] ?? '').trim()).find(Boolean);
    // A column with neither a title nor a value is left out. Its position isn't reused, so the
    // options keep matching the positions in `map`.
    return text ? [[at, `${columnName(at)}: ${isolated(text)}`]] : [];
  });
}

/** Which column of the file is read for each column of the import: questions, and what can be corrected. */
function columnPanel(pending: PendingImport): Html {
  const { k, map, miss, unclear } = pending;
  const choices = fileColumns(pending);
  // Missing columns for which the file has several candidates are asked about first and alone.
  // With three missing and two of them unclear, only those two are open; the third is asked about
  // once they are settled.
  const several = miss.filter((column) => unclear.includes(column));
  const open = several.length ? several : miss;
  const names = open.map(nm).join(L('، ', ', '));
  // The wording comes from the first open column. The text below is for columns of balances, which
  // have no question of their own.
  const [ar, en] = open[0]?.question ?? [
    'اختر ما فيه أرصدة اليوم المطلوب، لا حركة الشهر.',
    'Choose those with the balances of the day, not the movement of a month.',
  ];
  const question = several.length
    ? warning(`في الملف أكثر من عمود يصلح لـ: ${names}. ${ar}`, `Several columns of the file could be: ${names}. ${en}`)
    : warning(
        `أعمدة ناقصة: ${names}. اختر ما تجده منها في الملف.`,
        `Missing columns: ${names}. Choose those that you find in the file.`,
      );
  const field = (column: ImportColumn): Html => {
    const isOpen = open.includes(column);
    // "Not in the file" can be answered only while the column is open and the template lists it in
    // `asked`. The `immap` handler turns that answer into an empty position, and `withColumn` then
    // notes the column as lacking.
    const canLack = isOpen && templateOf(k).asked?.flat().includes(column.key);
    const options = { ph: isOpen ? L('اختر', 'Choose') : '—', on: `immap:${column.key}`, plain: true };
    return fld(nm(column), sel(`im_col_${column.key}`, canLack ? [...choices, absent()] : choices, map[column.key], options));
  };
  // A column stands either among the questions or in the fold, never in both, so each `im_col_` id
  // occurs once.
  return html`
    ${open.length > 0 && html`${question}<div class="fgrid map">${open.map(field)}</div>`}
    <details class="fold" id="im_columns" data-keep="open">
      <summary>${L('ربط الأعمدة', 'Map the columns')}</summary>
      <div class="fgrid map">
        ${shownColumns(k).map((column) => !open.includes(column) && field(column))}
      </div>
    </details>
  `;
}

/** Errors first, then questions and warnings. */
const rankOf = ({ x, err }: ImportRowResult): number => (err ? 0 : x?.choice?.isOpen ? 1 : x?.warn && !x.skip ? 2 : 3);

/** The rows as they will be read, with the column of the file behind each column. */
function resultTable({ k, map, titles }: PendingImport, results: readonly ImportRowResult[]): Html {
  const { beside: besideOf, chosen } = templateOf(k);
  const beside = besideOf?.();
  const shown = shownColumns(k).filter(({ key }) => map[key] !== undefined);
  /** The choice stands beside the name of the record. */
  const named = shown.find(({ is }) => is === 'name') ?? shown[0];
  // The column for choices appears only when some row has one; otherwise it would be empty all the
  // way down.
  const hasChoices = results.some(({ x }) => x?.choice);
  const head = (column: ImportColumn): Html => {
    // A column without a position looks up -1 and gets no title. The title is added in brackets
    // only when its words differ from the name of the column.
    const title = titles[map[column.key] ?? -1] ?? '';
    return html`${nm(column)}${title && wordsOf(title) !== wordsOf(nm(column)) && html` <span class="s">(${title})</span>`}`;
  };
  // Sorts a copy, and the sort is stable, so rows of equal rank keep the order of the file. A
  // valid row 1, a row 2 with a warning and a row 3 with an error come out as 3, 2, 1.
  return tbl<ImportRowResult>(
    [
      { h: L('الصف', 'Row'), f: ({ i }) => html`<span class="num">${i}</span>` },
      { h: L('النتيجة', 'Result'), f: outcomeOf },
      ...shown.flatMap((column): TableColumn<ImportRowResult>[] => [
        { h: head(column), n: !!column.n, f: (result) => cellOf(column, result) },
        ...(chosen && hasChoices && column === named ? [{ h: L(...chosen), f: choiceOf }] : []),
        ...(column.key === beside?.key
          ? [{ h: nm(beside), n: true, f: ({ x }: ImportRowResult) => !!x && !x.skip && beside.f(x) }]
          : []),
      ]),
    ],
    [...results].sort((a, b) => rankOf(a) - rankOf(b)),
    { rowCls: ({ x, err }) => (err ? 'bad' : x?.skip ? 'sub' : '') },
  );
}

/** Of what nothing is imported before all is answered: a part of a trial balance doesn't balance. */
const WHOLE: Partial<Record<string, readonly [ar: string, en: string]>> = {
  ob: ['اختر لكل حساب أولاً', 'Choose for each account first'],
  orders: ['أجب عن الأسئلة أولاً', 'Answer the questions first'],
};

/**
 * Rows with an error have no `x` and drop out here.
 */
const rowsOf = (results: readonly ImportRowResult[]): ImportedRow[] => results.flatMap(({ x }) => x ?? []);

/** Checks the file and shows what comes of it. No row is read before it is clear how. `isWanted` says whether somebody still waits. */
async function previewOf(pending: PendingImport, isWanted: () => boolean): Promise<{ body: Html; foot: Html }> {
  const { k, miss } = pending;
  const { compared, totals } = templateOf(k);
  const style = await inSlices(styleOf(pending));
  // Stays empty while a column is missing or the style is unclear. The counts, the table and the
  // import button all depend on it, so only the questions remain until then.
  const results = !miss.length && isClear(style) ? await inSlices(impCheck(pending)) : [];
  const result = await resultPanel(pending, results, isWanted);
  const valid = results.filter(isValid);
  const wrong = results.filter(({ err }) => err).length;
  // Open rows are expected to have a `skip` as well, which keeps them out of `valid`. Of 10 rows
  // with 6 valid, 1 wrong and 2 open, 1 is left as skipped; an open row that counted as valid
  // would be subtracted twice.
  const open = results.filter(({ x }) => x?.choice?.isOpen).length;
  const likelier = likelierKind(pending);
  const currencies = possibleCurrencies(pending);
  // What still keeps the import button away, or a falsy value. Open choices block only the kinds
  // in `WHOLE`; for the others the valid rows can be imported while the open ones are left out.
  const first = lacksDay(pending)
    ? L('أدخل التاريخ أولاً', 'Enter the date first')
    : currencies.length > 1 && !pending.currency
      ? L('اختر العملة أولاً', 'Choose the currency first')
      : open > 0 && WHOLE[k] && L(...WHOLE[k]);
  return {
    body: html`
      ${
        likelier &&
        warning(
          `يبدو أن هذا الملف يخص «${likelier.ar}». تأكد قبل الاستيراد.`,
          `This file looks like “${likelier.en}”. Check before you import it here.`,
        )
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
      ${optionsOf(pending, style, currencies)}
      ${questionsAbout(pending, results)}
      ${result}
      ${results.length > 0 && compared?.(rowsOf(results), pending)}
      ${valid.length > 0 && totals?.(rowsOf(valid))}
      ${!pending.typed && columnPanel(pending)}
      ${!miss.length && leftOut(pending)}
      ${results.length > 0 && resultTable(pending, results)}
    `,
    foot: !valid.length
      ? NONE
      : first
        ? html`<span class="hint">${first}</span>`
        : html`<button class="btn primary" data-a="impgo">${L(`استيراد ${valid.length}`, `Import ${valid.length}`)}</button>`,
  };
}

/** Reads the file in another way and shows what comes of it. Nothing can be imported before that is seen. */
async function change(changes: Partial<PendingImport>): Promise<void> {
  if (!UI.imp) return;
  const pending = { ...UI.imp, ...changes };
  // Stored before the check starts, so that an answer given during the check builds on this one
  // and doesn't lose it.
  UI.imp = pending;
  redraw('im_foot', NONE);
  // Each change makes a new object, so comparing identity is enough to tell that a later answer
  // has taken over.
  const isWanted = (): boolean => UI.imp === pending;
  const { body, foot } = await previewOf(pending, isWanted);
  // Another choice was made meanwhile.
  if (!isWanted()) return;
  redraw('im_body', body);
  redraw('im_foot', foot);
  fitTables();
}

/** The handler of a field of the preview, by what its answer changes. */
const answer =
  (changes: (value: string, pending: PendingImport, argument: string) => Partial<PendingImport>) =>
  (field: Field, argument: string, event: string): void => {
    // Other events of the field are ignored. An answer that yields no changes still makes a new
    // copy and checks the rows again.
    if (event === 'change' && UI.imp) void change(changes(field.value, UI.imp, argument));
  };

async function runImport(button: HTMLElement): Promise<void> {
  const pending = UI.imp;
  if (!pending) return;
  // Written into the same object and not through `change`, since the preview needn't be computed
  // again; `impRun` hands `pending` on to the `post` of the kind.
  Object.assign(pending, { acc: v('im_acc'), issue: ticked('im_issue'), single: ticked('im_single') });
  await changeInSlices(
    button,
    () => impRun(pending),
    (importAll) =>
      finish(() => {
        // The rows have to be imported before `pending.result` is read, because `impRun` sets it
        // when entries wait for approval.
        const rows = counted(
          importAll(),
          ['استُورد صف واحد', 'استُورد صفان', 'استُوردت # صفوف', 'استُورد # صفاً'],
          ['Imported 1 row', 'Imported # rows'],
        );
        // Replaces the message of the approval gate.
        GATE.msg = rows + (pending.result ? ` · ${pending.result}` : '');
      }),
  );
}

export function install(): void {
  VIEWS.add({ import: importView });
  const kindOf = (button: HTMLElement): string => button.dataset['k'] ?? '';
  // The right is looked up for each button, since each kind of import has its own.
  ACT.add((button) => templateOf(kindOf(button)).right, {
    imptpl: (button) => attempt(button, () => saveTemplate(kindOf(button))),
  });
  // These buttons carry no kind, so the right is that of the import on display.
  ACT.add(() => UI.imp && templateOf(UI.imp.k).right, {
    impgo: (button) => attempt(button, () => runImport(button)),
    improposed: () => change({ confirmed: true }),
  });
  // Most handlers return no changes for an empty answer, so that clearing a field doesn't wipe
  // what was answered before. `imgross` ignores the value and flips the flag, and `imsystem` files
  // its answer under the row, or adds the account to `absent`.
  ON.add({
    impin(field, kind, event) {
      const file = event === 'change' && (field as HTMLInputElement).files?.[0];
      if (!file) return;
      const button = field.previousElementSibling;
      // `upload` is called as an argument here, so reading starts only if an element stands before
      // the input to show the waiting.
      if (button instanceof HTMLElement) showWaiting(button, upload(kind, file).catch(tell));
      // Allows choosing the same file again.
      field.value = '';
    },
    imsheet: answer((sheet, { k, name, sheets, date }) => pendingImport(k, name, sheets, Number(sheet), date)),
    imdate: answer((date) => ({ date })),
    imcur: answer((currency) => (currency ? { currency } : {})),
    imgross: answer((_, { gross }) => ({ gross: !gross })),
    imcomma: answer((sign, { written }) => (sign ? { written: { ...written, decimalCommas: sign === ',' } } : {})),
    imorder: answer((order, { written }) => (order ? { written: { ...written, order: order as DateOrder } } : {})),
    immap: answer((position, pending, key) => withColumn(pending, key, position === ABSENT ? '' : position)),
    imchoice: answer((value, { choices }, row) => ({ choices: { ...choices, [row]: value } })),
    imstatus: answer((value, { statuses }, status) => (value ? { statuses: { ...statuses, [status]: value === INVOICED } } : {})),
    imrows: answer((value) => (value ? { isOfRows: value === OF_ROWS } : {})),
    imstore: answer((choice) => (choice ? { store: chosenStore(choice) } : {})),
    imstorename: answer((name) => (storeName(name) ? { store: storeName(name) } : {})),
    imsystem: answer((row, { absent = [], choices }, account) =>
      row === ABSENT ? { absent: [...absent, account] } : { choices: { ...choices, [row]: account } },
    ),
  });
}
