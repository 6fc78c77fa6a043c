/*
 * Runs sales invoices and credit notes from the list through the editor to the issued document.
 * Both kinds share one record type, and the kind decides which fields, columns and buttons appear.
 * The editor works on a copy held in DOC: field handlers and the delivery loader change that copy,
 * and saving combines it with what the form holds. Saving makes a draft first, and issuing is a
 * separate step that may end in a request for approval. The view is opened after issuing and
 * offers payment or a credit note while money is owed.
 */
import { type Html, html } from '../kernel/html.ts';
import { operation } from '../kernel/operation.ts';
import { DOC, type EditedDocument, S, setDOC } from '../kernel/state.ts';
import { L, nm } from '../kernel/texts.ts';
import { itemAccs } from '../ledger/company.ts';
import { addDays, todayISO } from '../ledger/dates.ts';
import { dueFor } from '../ledger/due-date.ts';
import { docTotals } from '../ledger/lines.ts';
import { contact, item, project, sale, stockDoc } from '../ledger/lookups.ts';
import { sum } from '../ledger/money.ts';
import { CENT } from '../ledger/posting.ts';
import type { Sale, SaleLine, StockDoc } from '../ledger/records.ts';
import { deleteSale, issueSale, newCreditNoteFrom, saleBalance, saleState, saveSale } from '../ledger/sales.ts';
import { settled } from '../ledger/settled.ts';
import { D, docNo, M, pill } from '../shell/cells.ts';
import { CHOICES, lazySel } from '../shell/choices.ts';
import { ask, askPlace, openModal } from '../shell/dialog.ts';
import { area, fld, inp, type Option, put, sel, v } from '../shell/fields.ts';
import { refresh } from '../shell/frame.ts';
import { finish, guard } from '../shell/guard.ts';
import { ico } from '../shell/icons.ts';
import { merr } from '../shell/messages.ts';
import { codeAndName, OPT, recordSel } from '../shell/options.ts';
import { ACT, act, idOf, ON, VIEWS, type ViewResult } from '../shell/registries.ts';
import { fv, match, searchBox, segF, tbl } from '../shell/tables.ts';
import { gate, pendingBanner, withdrawBtn } from '../tenancy/approvals.ts';
import { bookedLines, enteredLines, enteredPrices } from './currencies.ts';
import { blankLine, jeLink, linesBox, redrawLines } from './lines.ts';
import { documentSheet, EDITOR_FIELDS, finishDraft, VIEW_PANELS, viewFoot } from './places.ts';

/**
 * Adds fields to the ledger's own record types by declaration merging, so they are typed wherever
 * a sale or contact is used. They exist for the compiler only and give no values at run time.
 */
declare module '../ledger/records.ts' {
  interface Sale {
    /** The customer's own reference or order number. */
    ref?: string;
    /** The sales representative. */
    rep?: string;
  }
  // The customer's usual representative, proposed when a document has none of its own.
  interface Contact {
    rep?: string;
  }
}

/**
 * The editor's copy has to carry these two because the form may have no field for them: a credit
 * note never shows a box for its invoice, and the representative's box can be absent.
 */
declare module '../kernel/state.ts' {
  interface EditedDocument {
    orig?: string;
    rep?: string;
  }
}

/**
 * Accepts undefined because a record given to the editor may not have a kind yet; it is then
 * treated as an invoice.
 */
const isNote = (kind: string | undefined): boolean => kind === 'cn';
const nameOf = (kind: string): string => (isNote(kind) ? L('إشعار دائن', 'Credit note') : L('فاتورة مبيعات', 'Sales invoice'));

/** Documents newest first; of one day the drafts, then the highest numbers. */
export const newestFirst = <T extends { date: string; no: string }>(list: readonly T[]): T[] => {
  // Gives descending order: the greater text comes first, and equal texts give 0, so that the next
  // comparison can decide.
  const order = (a: string, b: string): number => (a < b ? 1 : a > b ? -1 : 0);
  // A draft has no number and is compared as "ZZ", which puts it above numbers that sort before
  // that text. On one day, "", "INV-2" and "INV-1" come out in just this order. The list is copied
  // first, since sort() changes the array it works on.
  return [...list].sort((a, b) => order(a.date, b.date) || order(a.no || 'ZZ', b.no || 'ZZ'));
};

/** Whether a state passes the filter of a list; "open" takes everything that waits for money. */
export const inState = (state: string, wanted: string): boolean =>
  wanted === 'all' || state === wanted || (wanted === 'open' && ['partial', 'overdue'].includes(state));

function salesList(kind: 'inv' | 'cn'): ViewResult {
  // The key names both the search text and the state filter, so invoices and credit notes each
  // keep their own.
  const key = isNote(kind) ? 'credits' : 'sales';
  const wanted = fv(key, 'all');
  // Settled amounts and today's date are fetched once for the whole list and passed to every row,
  // which avoids going through the settlements again for each document.
  const [paid, today] = [settled(), todayISO()];
  const rows = newestFirst(S.sales.filter((one) => one.kind === kind))
    .filter((one) => match(key, one.no, nm(contact(one.ct)), one.date, nm(project(one.proj))))
    .map((one) => {
      // The total is worked out once per row and handed to both the state and the balance.
      // Elsewhere these functions are called without it.
      const total = docTotals(one);
      const [state, balance] = [saleState(one, today, paid, total.total), saleBalance(one, paid, total.total)];
      return { ...one, total, balance, state };
    })
    .filter((one) => inState(one.state, wanted));
  // Invoices have one column more than credit notes, the balance. The footer adds its cell under
  // the same condition; if only one of the two changed, totals would stand under the wrong
  // headings.
  const invoices = kind === 'inv';
  const body = html`<div class="toolbar">${searchBox(key, L('ابحث بالرقم أو العميل أو المشروع', 'Search number, customer or project'))}${segF(
    key,
    invoices
      ? [
          ['all', L('الكل', 'All')],
          ['draft', L('مسودات', 'Drafts')],
          ['open', L('غير مسددة', 'Unpaid')],
          ['overdue', L('متأخرة', 'Overdue')],
          ['paid', L('مسددة', 'Paid')],
        ]
      : [
          ['all', L('الكل', 'All')],
          ['draft', L('مسودات', 'Drafts')],
          ['issued', L('صادرة', 'Issued')],
        ],
    'all',
  )}</div>${tbl(
    [
      { h: L('الرقم', 'Number'), f: (d) => docNo(d.no) },
      { h: L('التاريخ', 'Date'), f: (d) => D(d.date) },
      {
        h: L('العميل', 'Customer'),
        f: (d) => html`${nm(contact(d.ct))}${d.proj && html`<span class="s">${nm(project(d.proj))}</span>`}`,
      },
      invoices
        ? { h: L('الاستحقاق', 'Due'), f: (d) => D(d.due) }
        : { h: L('عن الفاتورة', 'Against'), f: (d) => html`<span class="num">${sale(d.orig)?.no}</span>` },
      { h: L('الصافي', 'Net'), n: true, f: (d) => M(d.total.net) },
      { h: L('الضريبة', 'VAT'), n: true, f: (d) => M(d.total.vat) },
      { h: L('الإجمالي', 'Total'), n: true, f: (d) => html`<b>${M(d.total.total)}</b>` },
      ...(invoices
        ? [{ h: L('الرصيد', 'Balance'), n: true, f: (d: (typeof rows)[number]) => d.status === 'issued' && M(d.balance) }]
        : []),
      { h: L('الحالة', 'Status'), f: (d) => pill(d.state) },
    ],
    rows,
    {
      click: 'saleview',
      foot: [
        '',
        '',
        `${L('الإجمالي', 'Total')} (${rows.length})`,
        '',
        M(sum(rows, (d) => d.total.net)),
        M(sum(rows, (d) => d.total.vat)),
        M(sum(rows, (d) => d.total.total)),
        ...(invoices ? [M(sum(rows, (d) => d.balance))] : []),
      ],
      emptyT: L('لا توجد مستندات', 'No documents'),
      empty: !invoices && L('الإشعار الدائن يُنشأ من شاشة الفاتورة الصادرة', 'Credit notes are created from an issued invoice'),
    },
  )}`;
  // Credit notes get no "new" button, because they start from an invoice.
  return invoices
    ? {
        body,
        acts: html`<button class="btn primary" data-a="newsale">${ico('plus', 16)}<span class="lbl">${L('فاتورة جديدة', 'New invoice')}</span></button>`,
      }
    : { body };
}

/** The delivery notes that an invoice may still bill. */
const openDeliveries = (ct: string | undefined): Option[] =>
  S.stockDocs
    .filter((one) => one.kind === 'dn' && one.status === 'posted' && !one.invoiced && (!ct || one.ct === ct))
    .map((one) => [one.id, `${one.no} · ${one.date}`]);

/** A choice of documents to load lines from, with the button that loads them. There may be thousands. */
export const loadField = (
  caption: string,
  id: string,
  documents: readonly Option[],
  chosen: string | undefined,
  action: string,
): Html => {
  // Finds the text of a choice by its id, and gives undefined for a document that is no longer
  // offered.
  const label = (value: string): string | undefined => documents.find(([one]) => one === value)?.[1];
  // The choices are registered under the field's id, and the lazy select below names them by that
  // id. The list is copied on request, so its user can't change the array of the caller.
  CHOICES[id] = { all: () => [...documents], label };
  // The empty choice tells the user whether there is anything to load or whether the field may
  // simply be skipped.
  const none = documents.length ? L('— اختياري —', '— optional —') : L('لا يوجد', 'None');
  return fld(
    caption,
    html`<div class="join">${lazySel({ id }, id, chosen && label(chosen) ? chosen : '', none)}<button class="btn" type="button" data-a="${action}">${L('تحميل', 'Load')}</button></div>`,
    'span2',
  );
};

/** The representatives that a later module keeps, with the one that a document has; none before. */
const representatives = (held: string | undefined): Option[] => {
  // The list belongs to a module that may not be there, so the state is cast and a missing list
  // counts as empty. The editor then shows no field for it.
  const list = (S as unknown as { reps?: { id: string; code: string; ar: string; en: string; active?: boolean }[] }).reps ?? [];
  // Someone who is no longer active stays in the list only when this document has them; otherwise
  // opening an old draft would lose the name. A missing "active" counts as active.
  return list.filter((one) => one.active !== false || one.id === held).map((one) => [one.id, codeAndName(one)]);
};

/** Opens the editor on a copy of the record. */
export const saleEditor = operation('saleEditor', (record: Partial<Sale>): void => {
  // Lines and currency are taken out here because enteredLines supplies them in the form in which
  // they are typed. The remaining fields are cloned, so edits to them don't reach the stored
  // record before it is saved.
  const { lines: _lines, fc: _fc, ...fields } = record;
  const doc = { ...structuredClone(fields), kind: record.kind ?? 'inv', lk: 'sale', ...enteredLines(record) } as EditedDocument;
  // Without this, a new document would open with no line to type in.
  if (!doc.lines.length) doc.lines = [blankLine('sale')];
  // The copy has to be in place before the dialog is built, as linesBox is given no lines and the
  // field handlers look for DOC.
  setDOC(doc);
  const note = isNote(record.kind);
  // Only a missing value falls back to the customer's representative. An empty text means that the
  // document was saved with none, and it stays that way.
  const rep = record.rep ?? contact(record.ct)?.rep;
  const reps = representatives(rep);
  // For a credit note the customer is read-only, and the due date, representative and delivery
  // note are left out. Code that reads the form has to allow for these missing fields.
  openModal({
    cls: 'wide',
    att: ['sale', record.id ?? null],
    title: note
      ? html`${nameOf('cn')} · <span class="num">${sale(record.orig)?.no}</span>`
      : record.id
        ? L('تعديل فاتورة مبيعات', 'Edit sales invoice')
        : L('فاتورة مبيعات جديدة', 'New sales invoice'),
    body: html`<div class="fgrid">${fld(L('العميل', 'Customer'), recordSel('s_ct', OPT.customers(), record.ct, contact, { ph: '—', ro: note, on: 'salect' }), 'span2', true)}${fld(
      L('التاريخ', 'Date'),
      inp('s_date', record.date, { type: 'date', on: 'saledate' }),
      '',
      true,
    )}${!note && fld(L('تاريخ الاستحقاق', 'Due date'), inp('s_due', record.due, { type: 'date' }))}${fld(L('المشروع', 'Project'), recordSel('s_proj', OPT.projects(), record.proj, project, { ph: '—' }))}${
      !note && reps.length > 0 && fld(L('مندوب المبيعات', 'Sales rep'), sel('s_rep', reps, rep, { ph: '—' }))
    }${!note && loadField(L('من سند تسليم', 'From delivery note'), 's_dn', openDeliveries(record.ct), record.dn, 'loaddn')}${fld(
      L('مرجع العميل / أمر الشراء', 'Customer ref / PO'),
      inp('s_ref', record.ref, { ltr: true }),
    )}${EDITOR_FIELDS('sale', record)}</div>${linesBox()}${fld(L('ملاحظات تُطبع على المستند', 'Notes printed on the document'), area('s_notes', record.notes))}`,
    foot: html`<button class="btn primary" data-a="salesave" data-v="issue">${note ? L('حفظ وإصدار', 'Save & issue') : L('حفظ وإصدار الفاتورة', 'Save & issue')}</button><button class="btn" data-a="salesave">${L(
      'حفظ كمسودة',
      'Save as draft',
    )}</button><span class="hint">${L('بعد الإصدار لا يمكن التعديل، والتصحيح يكون بإشعار دائن', 'Issued documents cannot be edited; corrections use a credit note')}</span>`,
  });
});

/** Issues a draft, or files the request for it. */
const issue = (d: Sale): unknown =>
  gate(isNote(d.kind) ? 'cn' : 'sale', docTotals(d).total, `${nameOf(d.kind)} · ${nm(contact(d.ct))}`, { ref: d.id }, () =>
    issueSale(d.id),
  );

function saveEdited(andIssue: boolean): void {
  // The cast relies on the save button existing only inside the editor, where DOC has been set.
  const doc = DOC as EditedDocument;
  const kind = doc.kind as Sale['kind'];
  // Collected in a function so that finishDraft can run it under its guard. An error while the
  // form is read or the record is saved is then handled in the same way as a refusal.
  const write = (): Sale => {
    // The counterpart of enteredLines: it turns the edited lines back into those to be stored,
    // along with their currency details. The two results belong together and are saved together.
    const { lines, fc } = bookedLines('sale');
    // The id is passed only when there is one. After a first save finishDraft writes it into DOC,
    // so a second try updates the same draft instead of making another. The representative comes
    // from the form only if its field exists, and otherwise from DOC. The delivery note is taken
    // from DOC, so it is the one whose lines were loaded, not one merely selected.
    return saveSale({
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
      lines: lines as SaleLine[],
      fc,
      dn: doc.dn,
    });
  };
  const done = L('تم إصدار المستند وترحيل القيد', 'Document issued and posted');
  // With the extra step, the draft is saved and then issued. If issuing is refused, the result is
  // undefined although the draft has been kept, and the editor stays open on it.
  const saved = finishDraft('sale', write, andIssue ? [issue, done] : undefined);
  // A plain draft just closes the editor. The view opens only after the issue step has gone
  // through, and that includes a filed request.
  if (saved && andIssue) act('saleview', { id: saved.id });
}

/** The vouchers that settle a document, whatever became of them. */
export function allocations(docId: string, heading: string): Html | false {
  // One voucher may settle several documents, so a match on any part is enough. The amount column
  // then adds only the parts for this document: a voucher with 300 for it and 200 for another
  // shows 300.
  const rows = S.vouchers.filter((one) => one.alloc?.some((part) => part.doc === docId));
  // Without vouchers the result is false, not an empty panel, and saleView drops it.
  return (
    rows.length > 0 &&
    html`<section class="panel"><header class="ph"><h2>${heading}</h2></header>${tbl(
      [
        { h: L('السند', 'Voucher'), f: (one) => html`<span class="num code">${one.no}</span>` },
        { h: L('التاريخ', 'Date'), f: (one) => D(one.date) },
        { h: L('المبلغ', 'Amount'), n: true, f: (one) => M(sum(one.alloc ?? [], (part) => (part.doc === docId ? part.amt : 0))) },
        { h: L('الحالة', 'Status'), f: (one) => pill(one.status) },
      ],
      rows,
    )}</section>`
  );
}

function creditNotes(d: Sale): Html | false {
  // Notes are found by their link back to the invoice. Their state isn't checked, so drafts are
  // listed too.
  const notes = S.sales.filter((one) => one.orig === d.id);
  return (
    notes.length > 0 &&
    html`<section class="panel"><header class="ph"><h2>${L('الإشعارات الدائنة', 'Credit notes')}</h2></header>${tbl(
      [
        { h: L('الرقم', 'Number'), f: (one) => docNo(one.no) },
        { h: L('التاريخ', 'Date'), f: (one) => D(one.date) },
        { h: L('الإجمالي', 'Total'), n: true, f: (one) => M(docTotals(one).total) },
        { h: L('الحالة', 'Status'), f: (one) => pill(saleState(one)) },
      ],
      notes,
    )}</section>`
  );
}

function saleView(id: string): void {
  const d = sale(id);
  if (!d) return;
  const state = saleState(d);
  // Credit notes never count as owed here. For an invoice, a balance of a cent or less is taken as
  // settled, so both the payment button and the credit note button disappear.
  const owed = d.kind === 'inv' && saleBalance(d) > CENT;
  // Removes the blocks that have nothing to show, so that the column wrapper is left out when both
  // are empty.
  const side = [allocations(d.id, L('التحصيلات', 'Payments received')), creditNotes(d)].filter((block) => block !== false);
  openModal({
    cls: 'wide',
    att: ['sale', d.id],
    title: html`${nameOf(d.kind)} ${d.no && html`<span class="num">${d.no}</span>`} ${pill(state)}`,
    body: html`${VIEW_PANELS('sale', d)}${pendingBanner(d)}${documentSheet('sale', d.id)}${side.length > 0 && html`<div class="cols">${side}</div>`}${askPlace}`,
    foot: viewFoot(
      'sale',
      d,
      html`${withdrawBtn(d)}${
        state === 'draft' &&
        html`<button class="btn primary" data-a="saleissue" data-id="${d.id}">${L('إصدار', 'Issue')}</button><button class="btn" data-a="saleedit" data-id="${d.id}">${L('تعديل', 'Edit')}</button><button class="btn danger" data-a="saledelask" data-id="${d.id}">${L('حذف المسودة', 'Delete draft')}</button>`
      }${
        owed &&
        html`<button class="btn primary" data-a="newvoucher" data-k="rcpt" data-ct="${d.ct}" data-doc="${d.id}">${L('تسجيل تحصيل', 'Record payment')}</button><button class="btn" data-a="newcn" data-id="${d.id}">${L('إشعار دائن', 'Credit note')}</button>`
      }`,
      jeLink(d.je),
    ),
  });
}

/** The lines of a delivery note as an invoice bills them. */
export const linesOfDelivery = (note: StockDoc): SaleLine[] =>
  note.lines.map((line) => {
    // The item may no longer be found. The line is then still made, with a price of 0 and the tax
    // code "S", so the quantity isn't lost.
    const one = item(line.item);
    // The quantity comes from the note, but price, tax and revenue account come from the item as
    // it is now. Every line gets the project of the note as a whole.
    return {
      item: line.item,
      desc: nm(one),
      qty: line.qty,
      price: one?.price || 0,
      disc: 0,
      tax: one?.tax || 'S',
      acc: itemAccs(line.item).rev,
      proj: note.proj ?? '',
    };
  });

function loadDelivery(): void {
  // Reads the selection at the click. Nothing happens when no note is chosen or no editor is open.
  const note = stockDoc(v('s_dn'));
  if (!note || !DOC) return;
  // Loading replaces the lines in the editor and doesn't add to them, so pressing the button twice
  // can't double the quantities. The note's id is kept, which is how the saved invoice refers to
  // it.
  Object.assign(DOC, { dn: note.id, ct: note.ct, lines: enteredPrices(linesOfDelivery(note)) });
  // DOC and the form are separate, and saving reads the customer from the form, so the field has
  // to be set as well.
  put('s_ct', note.ct);
  // A note without a project leaves alone the one already chosen in the form.
  if (note.proj) put('s_proj', note.proj);
  // Comes last because it has to show the lines that were just put into DOC.
  redrawLines();
}

/**
 * Registers the two lists, the field handlers and the actions. Actions are grouped by right, and
 * both steps of deleting a draft stand under the same one, so the confirmed action is covered as
 * well as the question.
 */
export function install(): void {
  VIEWS.add({ sales: () => salesList('inv'), credits: () => salesList('cn') });
  ON.add({
    // Choosing a customer updates DOC and proposes values that follow from the choice. A customer
    // without a representative leaves the current one standing, but the due date is always set
    // again, even over one typed by hand.
    salect(field) {
      const party = contact(field.value);
      if (DOC) DOC.ct = field.value;
      if (party?.rep) put('s_rep', party.rep);
      put('s_due', dueFor(party, v('s_date')));
    },
    // Waits for the finished change, as a date still being typed would give due dates for
    // half-entered values. Without a customer, the due date stays as it is.
    saledate(field, _argument, kind) {
      if (kind === 'change' && v('s_ct')) put('s_due', dueFor(contact(v('s_ct')), field.value));
    },
  });
  ACT.add('sales.create', {
    // The button may carry a customer's id; without one, or with one that isn't found, the
    // customer starts empty. The due date then uses the general payment terms: with 30 days, an
    // invoice of 1 March is due on 31 March.
    newsale(element) {
      const party = contact(element.dataset['ct']);
      const date = todayISO();
      saleEditor({
        kind: 'inv',
        ct: party?.id ?? '',
        date,
        due: party ? dueFor(party, date) : addDays(date, S.settings.paymentTerms),
        proj: '',
        lines: [],
      });
    },
    loaddn: loadDelivery,
    // Both save buttons share this action. Only the one with the value "issue" goes on to issue
    // the document; the other leaves a draft.
    salesave: (element) => saveEdited(element.dataset['v'] === 'issue'),
    // Issues a saved draft from its view, without the editor. If the guard reports failure, the
    // view stays as it was; otherwise the list is redrawn and the view is opened again to show the
    // new state and buttons.
    saleissue(element) {
      const d = sale(idOf(element));
      if (!d || !guard(() => issue(d), L('تم الإصدار والترحيل', 'Issued and posted'))) return;
      refresh();
      saleView(d.id);
    },
    saleedit(element) {
      const d = sale(idOf(element));
      if (d) saleEditor(d);
    },
    // Preparing the note can fail before an editor exists, so the error is caught here and shown
    // as a message. Nothing is stored at this point by the editor itself; the note becomes a draft
    // when it is saved.
    newcn(element) {
      try {
        saleEditor(newCreditNoteFrom(idOf(element)));
      } catch (error) {
        merr(error);
      }
    },
  });
  ACT.add(null, {
    saleview: (element) => saleView(idOf(element)),
  });
  ACT.add('sales.cancel', {
    // The draft's id is handed on to the question, and its "yes" runs saledel with it.
    saledelask: (element) =>
      ask(
        L('حذف هذه المسودة نهائياً؟', 'Delete this draft permanently?'),
        'saledel',
        idOf(element),
        L('نعم، احذف', 'Yes, delete'),
      ),
    saledel: (element) => finish(() => deleteSale(idOf(element)), L('تم الحذف', 'Deleted')),
  });
}
