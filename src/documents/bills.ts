/*
 * Lists supplier bills, edits them, shows a single one and starts its approval, payment or
 * cancelling. An open editor keeps its data in two places: the header fields live in the inputs
 * and are read with v on saving, while the lines, the id and the linked receipt live in the shared
 * DOC. So billEditor has to set DOC before the dialog is built, and saveEdited joins both halves
 * for saveBill. Approval is a separate step after saving and goes through the same approve
 * function as the button in the bill's view.
 */
import { html } from '../kernel/html.ts';
import { operation } from '../kernel/operation.ts';
import { DOC, type EditedDocument, S, setDOC } from '../kernel/state.ts';
import { L, nm } from '../kernel/texts.ts';
import { approveBill, billBalance, billState, deleteBill, saveBill, voidBill } from '../ledger/bills.ts';
import { addDays, todayISO } from '../ledger/dates.ts';
import { dueFor } from '../ledger/due-date.ts';
import { docTotals, lineCalc } from '../ledger/lines.ts';
import { accLabel, bill, contact, item, project, role, stockDoc } from '../ledger/lookups.ts';
import { fmt, sum } from '../ledger/money.ts';
import { CENT } from '../ledger/posting.ts';
import type { Bill, BillLine, StockDoc } from '../ledger/records.ts';
import { settled } from '../ledger/settled.ts';
import { D, docNo, fact, M, pill, Q } from '../shell/cells.ts';
import { ask, askPlace, openModal } from '../shell/dialog.ts';
import { fld, inp, type Option, put, v } from '../shell/fields.ts';
import { finish } from '../shell/guard.ts';
import { ico } from '../shell/icons.ts';
import { OPT, recordSel } from '../shell/options.ts';
import { ACT, idOf, ON, VIEWS, type ViewResult } from '../shell/registries.ts';
import { fv, match, searchBox, segF, tbl } from '../shell/tables.ts';
import { gate, pendingBanner, withdrawBtn } from '../tenancy/approvals.ts';
import { bookedLines, enteredLines, enteredPrices } from './currencies.ts';
import { blankLine, jeLink, linesBox, redrawLines } from './lines.ts';
import { EDITOR_FIELDS, finishDraft, VIEW_PANELS, viewFoot } from './places.ts';
import { allocations, inState, loadField, newestFirst } from './sales.ts';

/** A bill that only tax has been withheld from is open: nobody has paid anything yet. */
const shownState = (d: Bill, paid = settled()): string => {
  // Example: a bill of 1,150 with 50 withheld and a balance of 1,100 is "partial" to billState,
  // but 1,100 is not below 1,150 − 50 − CENT, so it shows as "open". After a payment of 300 the
  // balance of 800 is below that and "partial" stays. CENT absorbs rounding. A caller with many
  // bills should pass paid, since the default calls settled again each time.
  const state = billState(d, undefined, paid);
  return state === 'partial' && billBalance(d, paid) >= docTotals(d).total - (d.wht ?? 0) - CENT ? 'open' : state;
};

function billsList(): ViewResult {
  const wanted = fv('bills', 'all');
  // Shared by the state and the balance of each row; without it, shownState would call settled
  // once for each bill.
  const paid = settled();
  // The state filter has to come last, because it tests the state that map has just derived and
  // not the stored status. The spread makes a new object for each row, so the derived state, total
  // and balance don't end up in the stored bills. From here on, total is an object with net, vat
  // and total.
  const rows = newestFirst(S.bills)
    .filter((one) => match('bills', one.no, one.supRef, nm(contact(one.ct))))
    .map((one) => ({ ...one, state: shownState(one, paid), total: docTotals(one), balance: billBalance(one, paid) }))
    .filter((one) => inState(one.state, wanted));
  // A void bill that passes the filters keeps its row and counts in the bracketed number, but its
  // amounts stay out of the sums. Totals of 100 and 200 and a void 50 give "(3)" and 300.
  const counted = rows.filter((one) => one.status !== 'void');
  return {
    body: html`<div class="toolbar">${searchBox('bills', L('ابحث بالرقم أو المورد أو رقم فاتورته', 'Search number, supplier or their ref'))}${segF(
      'bills',
      [
        ['all', L('الكل', 'All')],
        ['draft', L('مسودات', 'Drafts')],
        ['open', L('غير مسددة', 'Unpaid')],
        ['overdue', L('متأخرة', 'Overdue')],
        ['paid', L('مسددة', 'Paid')],
      ],
      'all',
    )}</div>${tbl(
      [
        { h: L('الرقم', 'Number'), f: (d) => docNo(d.no) },
        { h: L('التاريخ', 'Date'), f: (d) => D(d.date) },
        {
          h: L('المورد', 'Supplier'),
          f: (d) => html`${nm(contact(d.ct))}${d.supRef && html`<span class="s"><span class="num">${d.supRef}</span></span>`}`,
        },
        { h: L('الاستحقاق', 'Due'), f: (d) => D(d.due) },
        { h: L('الصافي', 'Net'), n: true, f: (d) => M(d.total.net) },
        { h: L('الضريبة', 'VAT'), n: true, f: (d) => M(d.total.vat) },
        { h: L('الإجمالي', 'Total'), n: true, f: (d) => html`<b>${M(d.total.total)}</b>` },
        { h: L('الرصيد', 'Balance'), n: true, f: (d) => d.status === 'approved' && M(d.balance) },
        { h: L('الحالة', 'Status'), f: (d) => pill(d.state) },
      ],
      rows,
      {
        click: 'billview',
        foot: [
          '',
          '',
          `${L('الإجمالي', 'Total')} (${rows.length})`,
          '',
          M(sum(counted, (d) => d.total.net)),
          M(sum(counted, (d) => d.total.vat)),
          M(sum(counted, (d) => d.total.total)),
          M(sum(rows, (d) => d.balance)),
        ],
        emptyT: L('لا توجد مستندات', 'No documents'),
      },
    )}`,
    acts: html`<button class="btn primary" data-a="newbill">${ico('plus', 16)}<span class="lbl">${L('فاتورة جديدة', 'New bill')}</span></button>`,
  };
}

/** The goods receipts that a bill may still take over. */
const openReceipts = (d: Partial<Bill>): Option[] =>
  S.stockDocs
    .filter(
      (one) =>
        one.kind === 'grn' && one.status === 'posted' && (!one.billed || one.billed === d.id) && (!d.ct || one.ct === d.ct),
    )
    .map((one) => [one.id, `${one.no} · ${fmt(one.total)}`]);

/** The lines of a goods receipt as a bill clears them. */
export const linesOfReceipt = (receipt: StockDoc): BillLine[] =>
  receipt.lines.map((line) => ({
    desc: `${nm(item(line.item))} (${receipt.no})`,
    acc: role('grni'),
    qty: line.qty,
    price: line.cost ?? 0,
    tax: 'S',
    proj: '',
    asset: false,
  }));

/** Opens the editor on a copy of the record. */
export const billEditor = operation('billEditor', (record: Partial<Bill>): void => {
  // The stored lines and fc are left out of the clone because enteredLines supplies what the
  // editor works on in their place. On saving, bookedLines gives both back. The deep clone keeps
  // edits away from the stored bill until saveBill gets them.
  const { lines: _lines, fc: _fc, ...fields } = record;
  const doc = { ...structuredClone(fields), kind: 'bill', lk: 'bill', ...enteredLines(record) } as EditedDocument;
  // A new bill comes with an empty list and would otherwise open without a row to type in.
  if (!doc.lines.length) doc.lines = [blankLine('bill')];
  // linesBox takes no argument, so the lines must be in DOC before the body below is built.
  setDOC(doc);
  // A bill that hasn't been saved has no id, so att gets null for it. The two save buttons share
  // one action and differ just in data-v.
  openModal({
    cls: 'wide',
    att: ['bill', record.id ?? null],
    title: record.id ? L('تعديل فاتورة مورد', 'Edit supplier bill') : L('فاتورة مورد جديدة', 'New supplier bill'),
    body: html`<div class="fgrid">${fld(L('المورد', 'Supplier'), recordSel('b_ct', OPT.suppliers(), record.ct, contact, { ph: '—', on: 'billct' }), 'span2', true)}${fld(
      L('رقم فاتورة المورد', 'Supplier invoice no.'),
      inp('b_ref', record.supRef, { ltr: true }),
    )}${fld(L('التاريخ', 'Date'), inp('b_date', record.date, { type: 'date' }), '', true)}${fld(L('تاريخ الاستحقاق', 'Due date'), inp('b_due', record.due, { type: 'date' }))}${fld(
      L('المشروع', 'Project'),
      recordSel('b_proj', OPT.projects(), record.proj, project, { ph: '—' }),
    )}${loadField(L('من سند استلام', 'From goods receipt'), 'b_grn', openReceipts(record), record.grn, 'loadgrn')}${EDITOR_FIELDS('bill', record)}</div>${linesBox()}<p class="hint">${L(
      'لتسجيل أصل ثابت: فعّل خانة "أصل ثابت" واختر الفئة، وسيُنشأ الأصل في السجل تلقائياً عند الاعتماد.',
      'To capitalise an asset: tick "Fixed asset" and pick a category. The asset is added to the register when the bill is approved.',
    )}</p>`,
    foot: html`<button class="btn primary" data-a="billsave" data-v="approve">${L('حفظ واعتماد', 'Save & approve')}</button><button class="btn" data-a="billsave">${L('حفظ كمسودة', 'Save as draft')}</button><button class="btn ghost" data-a="close">${L(
      'إلغاء',
      'Cancel',
    )}</button>`,
  });
});

/** Approves a draft, or files the request for it. */
const approve = (d: Bill): unknown =>
  gate(
    'bill',
    docTotals(d).total,
    `${L('فاتورة مورد', 'Supplier bill')} · ${nm(contact(d.ct))}${d.supRef ? ` (${d.supRef})` : ''}`,
    { ref: d.id },
    () => approveBill(d.id),
  );

function saveEdited(andApprove: boolean): void {
  // DOC is a live binding that setDOC can replace, so the document being saved is held here for
  // the callback.
  const doc = DOC as EditedDocument;
  // The pair holds what to do with the saved bill and the message for it. Without it, the bill is
  // saved and stays a draft.
  finishDraft(
    'bill',
    () => {
      // Lines and fc belong together and must come from the same call: fc says in which currency
      // terms the lines were entered.
      const { lines, fc } = bookedLines('bill');
      // The id is spread in conditionally, so a new bill has no id key at all. The receipt comes
      // from DOC, where loadgrn puts it, and not from the field b_grn: a receipt that was chosen
      // but not loaded isn't linked to the bill.
      return saveBill({
        ...(doc.id && { id: doc.id }),
        ct: v('b_ct'),
        supRef: v('b_ref'),
        date: v('b_date'),
        due: v('b_due'),
        proj: v('b_proj'),
        grn: doc.grn,
        lines: lines as BillLine[],
        fc,
      });
    },
    andApprove ? [approve, L('تم اعتماد الفاتورة وترحيلها', 'Bill approved and posted')] : undefined,
  );
}

function billView(id: string): void {
  const d = bill(id);
  if (!d) return;
  const state = shownState(d);
  const total = docTotals(d);
  // Found through the link from the asset back to its bill, not through the ticked lines. Assets
  // may have no source, hence the "?.". The note compares the length with 0 so that the template
  // gets false and not the number 0.
  const assets = S.assets.filter((one) => one.src?.t === 'bill' && one.src.id === d.id).map((one) => one.code);
  // The buttons follow different tests. Approve, edit and delete need the derived state "draft",
  // and paying needs a balance above CENT, so a rounding remainder offers no payment. Cancelling
  // looks at the stored status instead, because an approved bill can show as open, partial or
  // paid.
  openModal({
    cls: 'wide',
    att: ['bill', d.id],
    title: html`${L('فاتورة مورد', 'Supplier bill')} ${d.no && html`<span class="num">${d.no}</span>`} ${pill(state)}`,
    body: html`${VIEW_PANELS('bill', d)}${pendingBanner(d)}<dl class="facts">${fact(L('المورد', 'Supplier'), nm(contact(d.ct)))}${fact(
      L('رقم فاتورة المورد', 'Supplier ref'),
      html`<span class="num">${d.supRef || '—'}</span>`,
    )}${fact(L('التاريخ', 'Date'), D(d.date))}${fact(L('الاستحقاق', 'Due'), D(d.due))}${d.grn && fact(L('سند الاستلام', 'Goods receipt'), html`<span class="num">${stockDoc(d.grn)?.no}</span>`)}${fact(
      L('المتبقي', 'Balance'),
      M(billBalance(d)),
    )}</dl>${tbl(
      [
        {
          h: L('الوصف', 'Description'),
          f: (line) =>
            html`${L(line.desc, line.descEn || line.desc)}${line.asset && html` <span class="tag">${L('أصل ثابت', 'Fixed asset')}</span>`}`,
        },
        { h: L('الحساب', 'Account'), f: (line) => accLabel(line.acc) },
        { h: L('الكمية', 'Qty'), n: true, f: (line) => Q(line.qty) },
        { h: L('السعر', 'Price'), n: true, f: (line) => M(line.price) },
        { h: L('الضريبة', 'VAT'), n: true, f: (line) => M(lineCalc(line).vat) },
        { h: L('الإجمالي', 'Total'), n: true, f: (line) => M(lineCalc(line).total) },
      ],
      d.lines,
      { foot: ['', '', '', '', M(total.vat), M(total.total)] },
    )}${
      assets.length > 0 &&
      html`<p class="note">${L('أصول ثابتة مسجلة من هذه الفاتورة: ', 'Fixed assets registered from this bill: ')}<span class="num">${assets.join(L('، ', ', '))}</span></p>`
    }${allocations(d.id, L('المدفوعات', 'Payments'))}${askPlace}`,
    foot: viewFoot(
      'bill',
      d,
      html`${withdrawBtn(d)}${
        state === 'draft' &&
        html`<button class="btn primary" data-a="billapprove" data-id="${d.id}">${L('اعتماد', 'Approve')}</button><button class="btn" data-a="billedit" data-id="${d.id}">${L('تعديل', 'Edit')}</button><button class="btn danger" data-a="billdel" data-id="${d.id}">${L('حذف المسودة', 'Delete draft')}</button>`
      }${
        billBalance(d) > CENT &&
        html`<button class="btn primary" data-a="newvoucher" data-k="pay" data-ct="${d.ct}" data-doc="${d.id}">${L('سداد', 'Pay')}</button>`
      }${d.status === 'approved' && html`<button class="btn danger" data-a="billvoidask" data-id="${d.id}">${L('إلغاء الفاتورة', 'Cancel bill')}</button>`}`,
      jeLink(d.je),
    ),
  });
}

/**
 * The markup above refers to these names in data-a, in on and in click, so renaming one means
 * changing both places.
 */
export function install(): void {
  VIEWS.add({ bills: billsList });
  ON.add({
    billct(field) {
      if (DOC) DOC.ct = field.value;
      // This replaces whatever stands in the due date, also one that was typed by hand.
      put('b_due', dueFor(contact(field.value), v('b_date')));
    },
  });
  ACT.add('purch.create', {
    newbill(element) {
      const party = contact(element.dataset['ct']);
      const date = todayISO();
      // With a supplier from the button, their terms set the due date. Without one it is 30 days
      // on: 2026-03-01 gives 2026-03-31.
      billEditor({ ct: party?.id ?? '', date, due: party ? dueFor(party, date) : addDays(date, 30), proj: '', lines: [] });
    },
    loadgrn() {
      const receipt = stockDoc(v('b_grn'));
      // Without a chosen receipt or an open editor, nothing is loaded.
      if (!receipt || !DOC) return;
      // The receipt's lines replace all lines of the bill, typed ones included, and its supplier
      // replaces the chosen one. enteredPrices brings the costs into the form that the editor's
      // lines have.
      Object.assign(DOC, { grn: receipt.id, ct: receipt.ct, lines: enteredPrices(linesOfReceipt(receipt)) });
      // Assigning to DOC doesn't change what is on the screen, so the supplier field and the lines
      // are each brought up to date.
      put('b_ct', receipt.ct);
      redrawLines();
    },
    // The draft button has no data-v, so the comparison is false and the bill is saved without
    // approval.
    billsave: (element) => saveEdited(element.dataset['v'] === 'approve'),
    billapprove(element) {
      const d = bill(idOf(element));
      if (d) finish(() => approve(d), L('تم الاعتماد والترحيل', 'Approved and posted'));
    },
    billedit(element) {
      const d = bill(idOf(element));
      if (d) billEditor(d);
    },
  });
  ACT.add(null, {
    billview: (element) => billView(idOf(element)),
  });
  ACT.add('purch.cancel', {
    billdel: (element) => finish(() => deleteBill(idOf(element)), L('تم الحذف', 'Deleted')),
    // Cancelling asks first and names 'billvoid' as the action to run on Yes. It keeps the bill
    // and reverses its entry, whereas billdel above is offered for drafts.
    billvoidask: (element) =>
      ask(
        L(
          'سيُرحّل قيد عكسي وتُلغى الأصول المسجلة منها. متابعة؟',
          'A reversing entry will be posted and linked assets removed. Continue?',
        ),
        'billvoid',
        idOf(element),
        L('نعم', 'Yes'),
      ),
    billvoid: (element) => finish(() => voidBill(idOf(element)), L('تم إلغاء الفاتورة', 'Bill cancelled')),
  });
}
