import { rehearse } from '../../kernel/atomic.ts';
import { type Html, html } from '../../kernel/html.ts';
import { redraw } from '../../kernel/morph.ts';
import { operation } from '../../kernel/operation.ts';
import { DOC, type EditedDocument, listOf, S, setDOC } from '../../kernel/state.ts';
import { L, ltr, nm } from '../../kernel/texts.ts';
import { ctyP } from '../../ledger/countries.ts';
import { addDays, todayISO } from '../../ledger/dates.ts';
import { dueFor } from '../../ledger/documents/due-date.ts';
import { issueSale, saveSale } from '../../ledger/documents/sales.ts';
import { contact, item, project, sale, stockDoc } from '../../ledger/lookups.ts';
import type { DocCurrency, Item, Sale, SaleLine, StockDoc } from '../../ledger/records.ts';
import { uninvoicedLines } from '../../ledger/stock/returned-goods.ts';
import { unbilledDocs } from '../../ledger/stock/stock.ts';
import { tax } from '../../ledger/taxes.ts';
import { cur } from '../../shell/cells.ts';
import { askPlace, asksFirst, closeButton, openModal } from '../../shell/dialog.ts';
import { area, fld, follow, inp, type Option, opt, put, sel, v } from '../../shell/fields.ts';
import { choices, OPT, recordSel, withStored } from '../../shell/options.ts';
import { act, type Field } from '../../shell/registries.ts';
import { gate } from '../../tenancy/approvals/approvals.ts';
import { can } from '../../tenancy/rights.ts';
import { bookedLines, enteredLines } from '../currencies/currencies.ts';
import { withDateQuestion } from '../date-question.ts';
import { partyChoice } from '../first-party.ts';
import type { GridLine } from '../lines/line-columns.ts';
import { blankLine, lineKind } from '../lines/line-kinds.ts';
import { linesBox, redrawLines } from '../lines/lines.ts';
import { checkLoadPressed, dropLoaded, loadField, redrawSource, takeLines } from '../lines/load-lines.ts';
import { refill } from '../lines/refill.ts';
import { changeParty } from '../party-change.ts';
import { BILLED, EDITOR_FIELDS, finishDraft } from '../places.ts';

/** The editor of invoices and credit notes. */

declare module '../../ledger/records.ts' {
  interface Sale {
    /** The sales representative. */
    rep?: string;
  }
}

declare module '../../kernel/state.ts' {
  interface EditedDocument {
    orig?: string;
    rep?: string;
  }
}

const isNote = (kind: string | undefined): boolean => kind === 'cn';

export const saleName = (kind: string): string =>
  isNote(kind) ? L('إشعار دائن', 'Credit note') : L('فاتورة مبيعات', 'Sales invoice');

/** The delivery notes that the invoice may still bill. */
const DELIVERIES = {
  link: 'dn',
  id: 's_dn',
  documents: ({ ct }: EditedDocument): Option[] =>
    unbilledDocs('dn')
      .filter((note) => !ct || note.ct === ct)
      .map((note) => [note.id, `${note.no} · ${note.date}`]),
} as const;

/** The due date by the terms of the customer; until one is chosen, by those of the company. */
export function saleDue(customerId: string | undefined, date: string): string {
  const customer = contact(customerId);
  return customer ? dueFor(customer, date) : addDays(date || todayISO(), S.settings.paymentTerms);
}

interface Representative {
  id: string;
  code: string;
  ar: string;
  en: string;
  active?: boolean;
}

/** The active representatives, and the chosen one even if inactive. */
function representatives(chosen: string | undefined): readonly Option[] {
  const all = listOf<Representative>(S, 'reps');
  return withStored(
    choices(all),
    chosen,
    all.find(({ id }) => id === chosen),
  );
}

function invoiceFields(record: Partial<Sale>): Html {
  const own = contact(record.ct)?.rep ?? '';
  // An invoice without one counts to the customer's.
  const chosen = record.rep || own;
  const offered = representatives(chosen);
  const representative = sel('s_rep', offered, chosen, { ph: '—', follows: chosen === own });
  return html`
    ${offered.length > 0 && fld(L('مندوب المبيعات', 'Sales rep'), representative)}
    ${loadField(L('من سند تسليم', 'From delivery note'), DELIVERIES)}
  `;
}

/** What was sold on an invoice that was brought from another program isn't known here. */
const oldInvoiceNote = (): string =>
  L(
    'الفاتورة من برنامجك السابق: أدخل ما رجع أو خُصم منها بسعره وضريبته. أما رصيدها الخطأ فيُصحح باستيراد ملفه من جديد.',
    'The invoice is from your earlier program: enter what was returned or taken off, with its price and VAT. If its balance is wrong, import its file again instead.',
  );

/** The prices of a credit note are in the company's currency, also when its invoice was in another one. */
const ownCurrencyNote = ({ cur: foreign, rate }: DocCurrency): string =>
  L(
    `الأسعار بعملة ${ltr(cur())} لا ${ltr(foreign)}. في الفاتورة ${ltr(`1 ${foreign} = ${rate} ${cur()}`)}.`,
    `Prices are in ${cur()}, not in ${foreign}. On the invoice, 1 ${foreign} = ${rate} ${cur()}.`,
  );

/** Whether a new invoice will charge VAT without the company's VAT number. */
const lacksVatNumber = ({ id, kind }: Partial<Sale>): boolean =>
  !id && !isNote(kind) && !S.settings.company.vat && !!ctyP().vat && tax('S').rate > 0;

function vatNumberNote(): Html {
  const missing = L(
    'لم يُدخل الرقم الضريبي لشركتك بعد، فلن يظهر في الفاتورة.',
    "Your company's VAT number isn't entered yet, so the invoice won't have it.",
  );
  const advice = L(
    `شركتك غير مسجلة في الضريبة؟ اجعل النسبة الأساسية ${ltr('0%')} في الإعدادات، تحت «الضرائب».`,
    'Not registered for VAT? Set the standard rate to 0% in the settings, under “Taxes”.',
  );
  return html`<p class="note">${missing} ${can('setup.manage') && advice}</p>`;
}

function editorBody(record: Partial<Sale>): Html {
  const note = isNote(record.kind);
  const [billed] = BILLED(record);
  const choice = (customers: Option[]) =>
    recordSel('s_ct', customers, record.ct, contact, { ph: '—', ro: note || !!billed, on: 'salect' });
  const { date = '', due } = record;
  const projects = recordSel('s_proj', OPT.projects(), record.proj, project, {
    ph: '—',
    follows: (record.proj ?? '') === (stockDoc(record.dn)?.proj ?? ''),
  });
  return html`
    ${note && sale(record.orig)?.opening && html`<p class="note">${oldInvoiceNote()}</p>`}
    ${lacksVatNumber(record) && vatNumberNote()}
    ${billed && html`<p class="note">${L(`الفاتورة عن ${ltr(billed)}، فلا يتغير عميلها`, `The invoice is for ${billed}, so its customer stays`)}</p>`}
    <div class="fgrid">
      ${fld(L('العميل', 'Customer'), partyChoice('customer', choice), 'span2', true)}
      ${fld(L('التاريخ', 'Date'), inp('s_date', date, { type: 'date', on: 'saledate' }), '', true)}
      ${
        !note &&
        fld(L('تاريخ الاستحقاق', 'Due date'), inp('s_due', due, { type: 'date', follows: due === saleDue(record.ct, date) }))
      }
      ${fld(L('المشروع', 'Project'), projects)}
      ${!note && invoiceFields(record)}
      ${fld(L('مرجع العميل / أمر الشراء', 'Customer ref / PO'), inp('s_ref', record.ref, { ltr: true }))}
      ${EDITOR_FIELDS('sale', record)}
    </div>
    ${note && sale(record.orig)?.fc && html`<p class="note">${ownCurrencyNote(sale(record.orig)?.fc as DocCurrency)}</p>`}
    ${linesBox()}
    ${fld(L('ملاحظات تُطبع على المستند', 'Notes printed on the document'), area('s_notes', record.notes))}
    ${askPlace}
  `;
}

function editorTitle(record: Partial<Sale>): Html | string {
  if (isNote(record.kind)) return html`${saleName('cn')} · <span class="num">${sale(record.orig)?.no}</span>`;
  return record.id ? L('تعديل فاتورة مبيعات', 'Edit sales invoice') : L('فاتورة مبيعات جديدة', 'New sales invoice');
}

/** Opens the editor on a copy of the record. */
export const saleEditor = operation('saleEditor', (record: Partial<Sale>): void => {
  const { lines: _lines, fc: _fc, ...fields } = record;
  const doc = { ...structuredClone(fields), kind: record.kind ?? 'inv', lk: 'sale', ...enteredLines(record) } as EditedDocument;
  if (!doc.lines.length) doc.lines = [blankLine('sale')];
  setDOC(doc);
  const issue = isNote(record.kind) ? L('حفظ وإصدار', 'Save & issue') : L('حفظ وإصدار الفاتورة', 'Save & issue');
  const hint = L(
    'بعد الإصدار لا يمكن التعديل، والتصحيح يكون بإشعار دائن',
    'Issued documents cannot be edited; corrections use a credit note',
  );
  openModal({
    cls: 'wide',
    att: ['sale', record.id ?? null],
    title: editorTitle(record),
    body: editorBody(record),
    foot: html`
      <button class="btn primary" data-a="salesave" data-v="issue">${issue}</button>
      <button class="btn" data-a="salesave">${L('حفظ كمسودة', 'Save as draft')}</button>
      <span class="hint">${hint}</span>
      ${closeButton()}
    `,
  });
});

/** Prices, representative and due date follow the customer, and the project its delivery note. */
function chooseCustomer(ct: string): void {
  changeParty(ct);
  const own = contact(ct)?.rep;
  if (document.getElementById('s_rep')?.dataset['follows'] !== undefined) redraw('s_rep', opt(representatives(own), own, '—'));
  follow('s_rep', own);
  follow('s_due', saleDue(ct, v('s_date')));
  follow('s_proj', stockDoc(DOC?.dn)?.proj);
  redrawSource(DELIVERIES);
}

export const customerChosen = ({ value }: Field): void => chooseCustomer(value);

/** The due date and the prices of price lists follow the date. */
export function dateChanged({ value }: Field, _argument: string, kind: 'input' | 'change'): void {
  const doc = DOC;
  if (!doc || kind !== 'change') return;
  refill(() => {
    doc.date = value;
  });
  redrawLines();
  follow('s_due', saleDue(doc.ct, value));
}

/**
 * What is still to be invoiced of a delivery, as the edited invoice charges items that are typed. It has the goods of `_others`
 * already.
 */
export const linesOfDelivery = operation(
  'linesOfDelivery',
  (note: Readonly<StockDoc>, _others: readonly GridLine[]): GridLine[] =>
    uninvoicedLines(note).map(({ item: id, qty }) => {
      const line: GridLine = { ...blankLine('sale'), item: id, qty, proj: note.proj ?? '' };
      lineKind('sale').fill?.(line, item(id) as Item);
      return line;
    }),
);

/** Takes the lines of a delivery into the edited invoice. */
export function takeDelivery(note: Readonly<StockDoc>): void {
  put('s_ct', note.ct);
  // Prices are those of the customer.
  chooseCustomer(note.ct ?? '');
  takeLines('dn', note.id, (others) => linesOfDelivery(note, others));
  follow('s_proj', stockDoc(DOC?.dn)?.proj);
  redrawSource(DELIVERIES);
  redrawLines();
}

export function loadDelivery(): void {
  const note = stockDoc(v('s_dn'));
  if (note && DOC) takeDelivery(note);
}

/** Removes the link to another customer's delivery note. Returns the number of this note. */
export const dropDelivery = (doc: EditedDocument): string | undefined => dropLoaded(doc, 'dn');

/** Issues a draft, or files the request for it. */
export function issueDraft(draft: Readonly<Sale>): unknown {
  const description = `${saleName(draft.kind)} · ${nm(contact(draft.ct))}`;
  // Refuses what can't be issued before somebody is asked to approve it.
  rehearse(() => issueSale(draft.id));
  return gate('sales', draft, description, () => issueSale(draft.id));
}

/** The fields of the editor, without the lines. */
function editedFields() {
  const doc = DOC as EditedDocument;
  const kind = doc.kind as Sale['kind'];
  return {
    ...(doc.id && { id: doc.id }),
    kind,
    orig: doc.orig,
    ct: v('s_ct'),
    date: v('s_date'),
    due: isNote(kind) ? '' : v('s_due'),
    proj: v('s_proj'),
    rep: document.getElementById('s_rep') ? v('s_rep') : doc.rep,
    ref: v('s_ref'),
    notes: v('s_notes'),
    dn: doc.dn,
  };
}

function saveDraft(andIssue: boolean): Sale {
  checkLoadPressed();
  const { lines, fc } = bookedLines('sale');
  const draft = saveSale({ ...editedFields(), lines: lines as SaleLine[], fc });
  // A credit note that will be refused isn't saved: its draft would be in the way of locking the month.
  if (andIssue && isNote(draft.kind)) rehearse(() => issueSale(draft.id));
  return draft;
}

/** Asks before an invoice is issued that seems to have got the wrong year. */
export const asksAboutSale = ({ date }: Pick<Sale, 'date'>, button: HTMLElement): boolean =>
  asksFirst(button, withDateQuestion(date), L('نعم، أصدره', 'Yes, issue it'));

export function saveEdited(button: HTMLElement): void {
  const andIssue = button.dataset['v'] === 'issue';
  if (andIssue && asksAboutSale(editedFields(), button)) return;
  const done = L('تم إصدار المستند وترحيل القيد', 'Document issued and posted');
  const saved = finishDraft('sale', () => saveDraft(andIssue), andIssue ? [issueDraft, done] : undefined);
  if (saved && andIssue) act('saleview', { id: saved.id });
}
