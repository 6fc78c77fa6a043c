/*
 * Shows a dialog for choosing label size, content and copies, with a live preview, and starts the
 * printing. labelsDialog puts the rows into the module variable LBLQ, which the preview, the copy
 * fields and print then share, so one dialog is served at a time. Changes of size and switches
 * redraw the preview from the fields, while a change of copies is first written into its row. The
 * printing code is imported when the button is pressed.
 */
import { type Html, html } from '../../kernel/html.ts';
import { redraw } from '../../kernel/morph.ts';
import { S } from '../../kernel/state.ts';
import { fail, L, ltr } from '../../kernel/texts.ts';
import { closeButton, openModal } from '../../shell/dialog.ts';
import { chk, fld, inp, type Option, sel, ticked, v, vn } from '../../shell/fields.ts';
import { ico } from '../../shell/icons.ts';
import { tell } from '../../shell/messages.ts';
import { ACT, ON } from '../../shell/registries.ts';
import { tbl } from '../../shell/tables/tables.ts';
import { eachLabel, labelCount, perSheet, sheetHTML } from './label-sheets.ts';
import { type LabelContent, type LabelRow, LBL, labelContent, labelSize, lblOne, sizeKey } from './labels.ts';
import './labels.css';

/** The dialog in which labels are printed. */

export interface LabelOptions {
  /** The label size chosen at first. */
  tpl?: string;
  title?: string;
  /** Without the switches for price and company name. */
  noPrice?: boolean;
}

/** What the open dialog prints. */
let LBLQ: { rows: LabelRow[]; options: LabelOptions } = { rows: [], options: {} };

/**
 * Reading and writing use the same key; under another one, sizes remembered so far would no longer
 * be found.
 */
const STORED = 'tarqel.lbltpl';

function lastSize(): string {
  try {
    return localStorage.getItem(STORED) ?? '';
  } catch {
    // Storage can be blocked by the browser. The empty result lets labelsDialog fall through to
    // the size from the settings.
    return '';
  }
}

function rememberSize(tpl: string): void {
  try {
    localStorage.setItem(STORED, tpl);
  } catch {
    // The next dialog starts with the default size.
  }
}

/** What the switches say, for this print only. */
const chosenContent = (): LabelContent =>
  document.getElementById('lb_price') ? { price: ticked('lb_price'), company: ticked('lb_company') } : labelContent();

/** The first label as it is printed, and the first sheet. */
function lblPrev(tpl: string, content = labelContent()): Html {
  const { rows } = LBLQ;
  const [first] = rows;
  if (!first) return html``;
  const size = labelSize(tpl);
  // A sheet that is partly filled still counts: 30 labels at 24 a sheet make 2 sheets. With no
  // copies the count is 0 and the sheet preview is left out, while the single label stays.
  const sheets = Math.ceil(labelCount(rows) / perSheet(size));
  // Wide labels shrink and small ones grow by at most a fifth: a width of 100 gives 0.86, a width
  // of 50 would give 1.72 and is held at 1.2.
  const zoom = Math.min(1.2, 86 / size.w);
  return html`
    <figure>
      <div class="one" style="zoom:${zoom}">${lblOne(first, tpl, '', content)}</div>
      <figcaption>${L('معاينة', 'Preview')} · ${ltr(`${size.w}×${size.h}`)} ${L('مم', 'mm')}</figcaption>
    </figure>
    ${
      size.sheet &&
      sheets > 0 &&
      html`
        <figure>
          <div aria-hidden="true">
            ${sheetHTML(
              size,
              [...eachLabel(rows, perSheet(size))].map((row) => lblOne(row, tpl, '', content)),
            )}
          </div>
          <figcaption>${L(`الورقة 1 من ${sheets}`, `Sheet 1 of ${sheets}`)}</figcaption>
        </figure>
      `
    }
  `;
}

const printCaption = (): Html => html`
  ${ico('print', 17)}${L('طباعة', 'Print')} <span class="num">(${labelCount(LBLQ.rows)})</span>
`;

/** Draws what follows from size, switches and copies. */
function showChoice(): void {
  redraw('lb_prev', lblPrev(v('lb_tpl'), chosenContent()));
  redraw('lb_go', printCaption());
}

const rowsTable = (rows: readonly LabelRow[]): Html =>
  tbl(
    [
      {
        h: L('الملصق', 'Label'),
        f: (row) => html`<b>${row.title}</b>${row.sub && html`<span class="s"><bdi>${row.sub}</bdi></span>`}`,
      },
      { h: L('الكود', 'Code'), f: (row) => html`<span class="num">${row.human ?? row.code}</span>` },
      {
        h: L('عدد النسخ', 'Copies'),
        n: true,
        // The position is both part of the field id and the argument of lbn, which uses it as an
        // index into LBLQ.rows. The table must therefore show those rows in the same order.
        f: (row, at) => inp(`lb_n${at}`, row.n, { type: 'number', min: 0, on: `lbn:${at}` }),
      },
    ],
    rows,
  );

/** Opens the dialog that prints labels. */
export function labelsDialog(rows: readonly LabelRow[], options: LabelOptions = {}): void {
  // The rows are copied because lbn writes the copies into them, and the caller's rows should not
  // change. A count of 0 is kept; just a missing one becomes 1.
  LBLQ = { rows: rows.map((row) => ({ ...row, n: row.n ?? 1 })), options };
  // The size asked for by the caller wins, then the last one printed, then the one from the
  // settings. Empty strings are passed over as well.
  const tpl = sizeKey(options.tpl || lastSize() || S.settings.bc?.tpl);
  const { price, company } = labelContent();
  // The first preview uses labelContent(), the values the switches start with, because the
  // switches are not in the document until the dialog is open.
  openModal({
    title: options.title ?? L('طباعة ملصقات', 'Print labels'),
    cls: 'wide',
    body: html`
      <div class="labels">
        <section class="what">
          <div class="row">
            ${fld(L('مقاس الملصق', 'Label size'), sel('lb_tpl', sizes(), tpl, { on: 'lbtpl' }))}
            ${
              !options.noPrice &&
              html`
                ${chk('lb_price', price, L('إظهار السعر', 'Show price'), { on: 'lbtpl' })}
                ${chk('lb_company', company, L('اسم الشركة', 'Company name'), { on: 'lbtpl' })}
              `
            }
          </div>
          ${rowsTable(LBLQ.rows)}
          <p class="hint">
            ${L(
              'اضبط الطابعة على المقاس نفسه وبدون هوامش وبمقياس 100%. القارئ يقرأ Code 128 و EAN-13 و QR.',
              'Set the printer to the same size, no margins and 100% scale. Scanners read Code 128, EAN-13 and QR.',
            )}
          </p>
        </section>
        <section class="proof" id="lb_prev">${lblPrev(tpl)}</section>
      </div>
    `,
    foot: html`
      <button class="btn primary" data-a="lbgo" id="lb_go">${printCaption()}</button>
      ${closeButton(L('إغلاق', 'Close'))}
    `,
  });
}

/** The label sizes as options. */
export const sizes = (): Option[] => Object.entries(LBL).map(([key, { ar, en }]) => [key, L(ar, en)]);

async function print(): Promise<void> {
  // Size, rows and switches are read before the first await, while the fields of the dialog are
  // there to be read.
  const tpl = v('lb_tpl');
  rememberSize(tpl);
  const { rows } = LBLQ;
  const content = chosenContent();
  try {
    // The cause of a failed import goes to the console. fail then throws a readable message, which
    // the outer catch shows.
    const { labelsPrint } = await import('./label-print.ts').catch((error) => {
      console.error(error);
      return fail('تعذرت الطباعة', 'Printing failed');
    });
    await labelsPrint(rows, tpl, content);
  } catch (error) {
    // Refusals by labelsPrint end up here too, such as a print without copies.
    tell(error);
  }
}

export function install(): void {
  // The screens that open the dialog decide who may print.
  ACT.add(null, { lbgo: print });
  ON.add({
    // Other kinds of events on these fields are ignored, so the preview is drawn once the choice
    // is made.
    lbtpl: (_field, _argument, kind) => kind === 'change' && showChoice(),
    lbn(field, at) {
      const row = LBLQ.rows[Number(at)];
      // Copies become whole numbers from 0 up: 2.6 turns into 3 and -4 into 0.
      if (row) row.n = Math.max(0, Math.round(vn(field.id)));
      // This redraws the preview and the button but not the table, so the field being typed in is
      // left alone.
      showChoice();
    },
  });
}
