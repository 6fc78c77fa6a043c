/*
 * Offers printing and PDF for records whose kind has a form, and shows that form in the document
 * view. A button leads through `attempt` to `printForm` or `pdfForm`: these build the form, load
 * the layout code on demand, and hand the laid-out pages to the print dialog or to a PDF file.
 * Both report errors to the user instead of passing them on. Nothing of this appears until
 * `install` has run.
 */
import { documentSheet, printBtns } from '../../documents/places.ts';
import { type Html, html } from '../../kernel/html.ts';
import { fail, L } from '../../kernel/texts.ts';
import { deliverFile } from '../../shell/downloads/deliver.ts';
import { IN_FRAME } from '../../shell/downloads/host.ts';
import { attempt } from '../../shell/guard.ts';
import { ico } from '../../shell/icons.ts';
import { tell, toast } from '../../shell/messages.ts';
import { ACT, idOf } from '../../shell/registries.ts';
import { buildForm, FORMS, type PrintedForm } from '../forms/form.ts';
import { EARLY_PRINTS, numbersAreFinal } from './early-prints.ts';
import '../forms/forms.css';
import './document-sheet.css';
import './fonts/forms-arabic.css';

/** Prints forms and saves them as PDF. */

/** The code that lays out and prints pages, loaded on first use. */
export const loadPDF = (): Promise<typeof import('./sheets.ts')> =>
  import('./sheets.ts').catch((error) => {
    console.error(error);
    return fail(
      'تعذر تحميل مكتبة PDF. تحقق من الاتصال بالإنترنت',
      'Could not load the PDF library. Check your internet connection',
    );
  });

/**
 * The wait comes before `buildForm`, because the server may give the document another number
 * meanwhile and the form should show it. If the wait ends without the server having everything,
 * the form is built anyway and its name goes into `EARLY_PRINTS`.
 */
async function formOf(kind: string, id: string): Promise<PrintedForm> {
  const isFinal = await numbersAreFinal();
  const form = buildForm(kind, id) ?? fail('لا يوجد نموذج مطبوع لهذا المستند', 'This document has no printed form');
  if (!isFinal) EARLY_PRINTS.add(form.name);
  return form;
}

/** Prints the form of a record. */
export async function printForm(kind: string, id: string): Promise<void> {
  try {
    const { markup, name, complete } = await formOf(kind, id);
    const { withSheets, printSheets } = await loadPDF();
    // Caught here, so that only failed printing leads to the advice to use the PDF. Errors from
    // the layout go straight to the outer `catch` and keep their own message.
    const print = (sheets: HTMLElement[]): Promise<void> =>
      printSheets(sheets, name).catch((error) => {
        console.error(error);
        fail('تعذرت الطباعة. استخدم تنزيل PDF', 'Printing failed. Use PDF download');
      });
    await withSheets(markup, print, complete);
  } catch (error) {
    tell(error);
  }
}

/** Saves the form of a record as PDF. */
export async function pdfForm(kind: string, id: string): Promise<void> {
  toast(L('جارٍ تجهيز ملف PDF…', 'Preparing the PDF…'));
  try {
    const { markup, name, complete } = await formOf(kind, id);
    const { withSheets, pdfOf } = await loadPDF();
    await deliverFile(`Tarqel - ${name}.pdf`, await withSheets(markup, (sheets) => pdfOf(sheets, name), complete));
  } catch (error) {
    tell(error);
  }
}

/**
 * `data-k` and `data-id` carry the record to the handlers in `install`, which read them back from
 * the pressed button.
 */
const buttons = (kind: string, id: string): Html => {
  const button = (action: string, icon: string, caption: string): Html =>
    html`<button class="btn" data-a="${action}" data-k="${kind}" data-id="${id}">${ico(icon, 16)}<span class="lbl">${caption}</span></button>`;
  return html`${!IN_FRAME && button('pfprint', 'print', L('طباعة', 'Print'))}${button('pfpdf', 'dl', 'PDF')}`;
};

export function install(): void {
  printBtns.wrap('print', () => (kind, id) => (FORMS.has(kind) ? buttons(kind, id) : undefined));
  documentSheet.wrap('print', () => (kind, id) => {
    const form = buildForm(kind, id, true);
    return form && html`<div class="pf-view">${form.markup}</div>`;
  });
  const of = (button: HTMLElement): [string, string] => [button.dataset['k'] ?? '', idOf(button)];
  ACT.add(null, {
    pfprint: (button) => attempt(button, () => printForm(...of(button))),
    pfpdf: (button) => attempt(button, () => pdfForm(...of(button))),
  });
}
