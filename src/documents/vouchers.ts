/*
 * Lists, shows, edits, copies and cancels receipts and payments. The editor starts from a seed,
 * taken from a button, a posted voucher or an approval request, and keeps its working copy in the
 * shared DOC. Typed values live partly in DOC and partly in the page fields, so the line table has
 * to be read back before lines are added, removed or saved. Saving gathers both into one voucher
 * input, which goes to the ledger directly for an edit and through the approval gate for a new
 * voucher. The editor has two modes: a party whose open documents are paid off, or a set of
 * account lines.
 */
import { type Html, html } from '../kernel/html.ts';
import { redraw } from '../kernel/morph.ts';
import { DOC, type EditedDocument, S, setDOC } from '../kernel/state.ts';
import { fail, L, nm } from '../kernel/texts.ts';
import { advanceOf, applyInOrder, type OpenDocument, openDocuments } from '../ledger/allocation.ts';
import { billBalance } from '../ledger/bills.ts';
import { todayISO } from '../ledger/dates.ts';
import { docTotals } from '../ledger/lines.ts';
import { acc, accLabel, bill, contact, entry, project, role, sale, voucher } from '../ledger/lookups.ts';
import { r2, sum } from '../ledger/money.ts';
import type { Bill, Sale, Voucher, VoucherLine } from '../ledger/records.ts';
import { saleBalance } from '../ledger/sales.ts';
import { cancelVoucher, editVoucher, linksOf, postVoucher, type VoucherInput, voucherEditBlock } from '../ledger/vouchers.ts';
import { cur, D, fact, M, pill, stamp } from '../shell/cells.ts';
import { lazySel } from '../shell/choices.ts';
import { ask, askPlace, closeModal, openModal } from '../shell/dialog.ts';
import { area, figure, fld, inp, put, v, vn } from '../shell/fields.ts';
import { finish } from '../shell/guard.ts';
import { ico } from '../shell/icons.ts';
import { toast } from '../shell/messages.ts';
import { OPT, recordSel } from '../shell/options.ts';
import { ACT, idOf, ON, VIEWS, type ViewResult } from '../shell/registries.ts';
import { match, searchBox, seg, tbl } from '../shell/tables.ts';
import { gate, request, ruleFor } from '../tenancy/approvals.ts';
import { RTYPES } from '../tenancy/requests.rules.ts';
import { can, curUser, moduleOfVoucher, ofVoucher } from '../tenancy/rights.ts';
import { focusLine, type GridLine, gridCell, jeLink } from './lines.ts';
import { EDITOR_FIELDS, finishEditor, VIEW_PANELS, viewFoot } from './places.ts';
import { newestFirst } from './sales.ts';

type Kind = Voucher['kind'];

/**
 * Merged into the shared GridLine, which other documents use too, so both fields are optional.
 */
declare module './lines.ts' {
  interface GridLine {
    /** The amount of a voucher line, as typed. */
    amt?: string;
    memo?: string;
  }
}

/**
 * Voucher fields merged into the shared edited document. They are optional because that type also
 * serves other editors and because a seed may bring just a few of them.
 */
declare module '../kernel/state.ts' {
  interface EditedDocument {
    /**
     * In 'party' mode the amount is typed and split over documents through alloc; in 'acc' mode it
     * is the sum of the lines.
     */
    mode?: 'party' | 'acc';
    /** The amount typed for a document, by its id. */
    alloc?: Record<string, string>;
    date?: string;
    method?: string;
    /**
     * Text as well as number, since an amount not yet entered is held as an empty string.
     */
    amount?: number | string;
    fee?: number;
    proj?: string;
    payee?: string;
    memo?: string;
    ref?: string;
    /**
     * Fills the account of the first line when the seed brings no lines. On saving it is taken
     * afresh from the first line that remains.
     */
    counterAcc?: string;
    /** The number of the voucher that is being copied. */
    copyOf?: string;
    /**
     * This and the next two come from the data attributes of the button that opened the editor.
     * They have no field of their own here, but survive a change of mode because switchMode copies
     * the whole document.
     */
    payroll?: string;
    gosiFor?: string;
    vatFor?: string;
  }
}

/**
 * Any kind other than 'rcpt' is treated as a payment.
 */
const isReceipt = (kind: string): boolean => kind === 'rcpt';
const nameOf = (kind: string): string => (isReceipt(kind) ? L('سند قبض', 'Receipt') : L('سند صرف', 'Payment'));

/** Who a voucher came from or went to. */
export const vPayee = (one: Pick<Voucher, 'ct' | 'payee' | 'counterAcc'>): string =>
  nm(contact(one.ct)) || one.payee || accLabel(one.counterAcc ?? '');
/**
 * True for a voucher on accounts with at least two lines. A single line is shown like a plain
 * voucher, without a line table.
 */
const vMulti = (one: Voucher): boolean => !one.ct && (one.lines?.length ?? 0) > 1;

/**
 * The key serves both the search box and the match, so the two lists keep separate searches. The
 * footer adds up the rows left by the search and counts posted ones alone: a posted 500 beside a
 * cancelled 300 lists both and totals 500.
 */
export function voucherList(kind: Kind): ViewResult {
  const key = isReceipt(kind) ? 'receipts' : 'payments';
  // Accounts and notes of the lines take part in the search, so a voucher with several lines is
  // found by any one of them and not just by its first account.
  const rows = newestFirst(S.vouchers.filter((one) => one.kind === kind)).filter((one) =>
    match(
      key,
      one.no,
      one.memo,
      one.payee,
      nm(contact(one.ct)),
      one.counterAcc && accLabel(one.counterAcc),
      ...(one.lines ?? []).map((line) => `${accLabel(line.acc)} ${line.memo ?? ''}`),
    ),
  );
  return {
    body: html`<div class="toolbar">${searchBox(key)}</div>${tbl(
      [
        {
          h: L('الرقم', 'Number'),
          f: (one) =>
            html`<span class="num code">${one.no}</span>${one.edited && html`<span class="s">${L('معدّل', 'Edited')}</span>`}`,
        },
        { h: L('التاريخ', 'Date'), f: (one) => D(one.date) },
        {
          h: isReceipt(kind) ? L('من', 'From') : L('إلى', 'To'),
          f: (one) =>
            html`${one.ct ? html`<b>${vPayee(one)}</b>` : vPayee(one)}${vMulti(one) && html`<span class="s">${one.lines?.length} ${L('بنود', 'lines')}</span>`}`,
        },
        { h: L('البيان', 'Memo'), f: (one) => one.memo && html`<bdi>${one.memo}</bdi>` },
        { h: L('عبر', 'Via'), f: (one) => nm(acc(one.method)) },
        { h: L('المبلغ', 'Amount'), n: true, f: (one) => M(one.amount) },
        { h: L('الحالة', 'Status'), f: (one) => pill(one.status) },
      ],
      rows,
      {
        click: 'vview',
        foot: ['', '', '', '', L('الإجمالي', 'Total'), M(sum(rows, (one) => (one.status === 'posted' ? one.amount : 0)))],
      },
    )}`,
    acts: html`<button class="btn primary" data-a="newvoucher" data-k="${kind}">${ico('plus', 16)}<span class="lbl">${isReceipt(kind) ? L('سند قبض', 'New receipt') : L('سند صرف', 'New payment')}</span></button>`,
  };
}

/** The documents that still wait for money, with their balances as they were before the voucher being edited. */
const vOpenDocs = (): OpenDocument[] => openDocuments(DOC?.ct ?? '', DOC?.kind as Kind, voucher(DOC?.editId));

/**
 * Applied parts come from DOC, but the amount is read from its field on the page. With 1,000 typed
 * and 600 and 250 applied, it shows 850 applied and 150 as an advance. While the dialog is still
 * being built that field is not there yet, which is why voucherEditor redraws the sum once it is
 * open.
 */
function allocSum(): Html {
  const applied = sum(Object.values(DOC?.alloc ?? {}), figure);
  return html`${L('الموزّع: ', 'Applied: ')}${M(applied)} · ${L('غير موزّع (دفعة مقدمة): ', 'Unapplied (advance): ')}${M(r2(vn('v_amt') - applied))}`;
}

/**
 * Draws nothing until a party is chosen, and a note instead of a table when that party has no open
 * documents. The inputs are filled from DOC.alloc, so typed parts survive a redraw. Each input
 * names its document after the colon in its event, and the valloc handler receives that id as its
 * argument.
 */
function allocHTML(): Html {
  if (!DOC?.ct) return html``;
  const open = vOpenDocs();
  if (!open.length)
    return html`<p class="note">${L('لا توجد فواتير مفتوحة لهذا الطرف. سيُسجل المبلغ كدفعة مقدمة على حسابه.', 'No open documents for this party. The amount will be recorded on account as an advance.')}</p>`;
  return html`<section class="panel"><header class="ph"><h2>${L('التوزيع على الفواتير المفتوحة', 'Apply to open documents')}</h2><span class="sp"></span><button class="btn sm" type="button" data-a="vauto">${L(
    'توزيع تلقائي (الأقدم أولاً)',
    'Auto-apply (oldest first)',
  )}</button></header>${tbl(
    [
      { h: L('المستند', 'Document'), f: ({ document: d }) => html`<span class="num code">${d.no}</span>` },
      { h: L('التاريخ', 'Date'), f: ({ document: d }) => D(d.date) },
      { h: L('الاستحقاق', 'Due'), f: ({ document: d }) => D(d.due) },
      { h: L('الإجمالي', 'Total'), n: true, f: ({ document: d }) => M(docTotals(d).total) },
      { h: L('الرصيد', 'Balance'), n: true, f: ({ balance }) => M(balance) },
      {
        h: L('المبلغ الموزّع', 'Apply'),
        n: true,
        f: ({ document: d }) => inp(`va_${d.id}`, DOC?.alloc?.[d.id], { type: 'number', on: `valloc:${d.id}` }),
      },
    ],
    open,
  )}<p class="hint stay" id="vsum">${allocSum()}</p></section>`;
}

const redrawAlloc = (): void => redraw('valloc', allocHTML(), true);
/**
 * Replaces the sum line by itself, so typing in an amount does not redraw the table that holds the
 * field.
 */
const redrawSum = (): void => redraw('vsum', allocSum());

/**
 * The typed columns start as text, because a line holds what stands in its inputs until it is
 * saved.
 */
const blank = (proj = ''): GridLine => ({ acc: '', amt: '', memo: '', proj });
/**
 * Adds what is in DOC and not what is on the page, so vlSync has to run first for a fresh total.
 */
const linesAmount = (): number => sum(DOC?.lines ?? [], (line) => figure(line.amt ?? ''));

/**
 * Row positions form the field ids, such as vl_0_acc and vl_0_amt, so a line has no identity
 * beyond its index. After a line is added or removed the table must be redrawn before vlSync runs
 * again. The remove button is left out when a single line remains.
 */
function vLinesHTML(): Html {
  const { kind, lines } = DOC as EditedDocument;
  return html`<section class="panel"><header class="ph"><h2>${isReceipt(kind) ? L('بنود القبض', 'Receipt lines') : L('بنود الصرف', 'Payment lines')}</h2><small>${L(
    'سند واحد بأكثر من حساب، كل بند بحسابه وبيانه ومشروعه',
    'One voucher across several accounts, each line with its own note and project',
  )}</small></header><div class="tw"><table class="t cards lines"><thead><tr><th class="k1">#</th><th style="inline-size:34%">${L('الحساب', 'Account')}</th><th>${L('البيان', 'Note')}</th><th style="inline-size:18%">${L(
    'المشروع',
    'Project',
  )}</th><th class="n" style="inline-size:16%">${L('المبلغ', 'Amount')}</th><th class="rm"></th></tr></thead><tbody>${lines.map(
    (line, i) =>
      html`<tr data-key="${i}"><td class="k1"><b>${L('بند', 'Line')} </b>${i + 1}</td>${gridCell(L('الحساب', 'Account'), i, () => lazySel({ id: `vl_${i}_acc` }, 'counterAccounts', line.acc, '—'))}${gridCell(
        L('البيان', 'Note'),
        i,
        () => inp(`vl_${i}_memo`, line.memo, { ph: L('بيان البند', 'Line note') }),
      )}${gridCell(L('المشروع', 'Project'), i, () => lazySel({ id: `vl_${i}_proj` }, 'projects', line.proj, '—'))}${gridCell(
        L('المبلغ', 'Amount'),
        i,
        () => inp(`vl_${i}_amt`, line.amt, { type: 'number', on: 'vlamt' }),
        true,
      )}<td class="rm">${
        lines.length > 1 &&
        html`<button class="btn ghost icon sm" type="button" data-a="vldel" data-i="${i}" aria-label="${L('حذف السطر', 'Remove line')}">${ico('x', 15)}</button>`
      }</td></tr>`,
  )}</tbody></table></div><div class="lfoot"><button class="btn sm" type="button" data-a="vladd">${ico('plus', 15)}${L('إضافة بند', 'Add line')}</button><dl class="ltot"><dt class="sum">${L(
    'إجمالي السند',
    'Voucher total',
  )}</dt><dd class="sum" id="vtot">${M(linesAmount())}</dd></dl></div></section>`;
}

/** Takes what stands in the line table into the edited document. */
function vlSync(): void {
  DOC?.lines.forEach((line, i) => {
    // The line table is on the page in account mode only. A line whose fields are not drawn keeps
    // its values instead of being overwritten from missing fields.
    if (document.getElementById(`vl_${i}_acc`))
      Object.assign(line, { acc: v(`vl_${i}_acc`), memo: v(`vl_${i}_memo`), proj: v(`vl_${i}_proj`), amt: v(`vl_${i}_amt`) });
  });
}

const redrawLines = (): void => redraw('vlines', vLinesHTML(), true);

/** Opens the editor of a receipt or payment from a seed. */
export function voucherEditor(seed: Partial<EditedDocument>): void {
  // The line used when the seed has none. An amount is put on it in account mode only: a seed with
  // an account and 1250 gives one line with '1250'. In party mode the amount belongs to the field
  // at the top, and the line stays empty.
  const first = {
    acc: seed.counterAcc ?? '',
    amt: seed.mode === 'acc' && seed.amount ? String(seed.amount) : '',
    memo: '',
    proj: seed.proj ?? '',
  };
  // The order of the spread matters: the seed overrides the defaults, even where one of its keys
  // is present but undefined. The lines come last, so an empty list in the seed still ends up as
  // one line and the table has a row to type in.
  const doc: EditedDocument = {
    kind: 'rcpt',
    date: todayISO(),
    mode: 'party',
    ct: '',
    method: role('bank'),
    amount: '',
    alloc: {},
    ...seed,
    lines: seed.lines?.length ? seed.lines : [first],
  };
  // Must come before the dialog is built, because the allocation and line tables read DOC and not
  // the local copy.
  setDOC(doc);
  const receipt = isReceipt(doc.kind);
  const party = doc.mode === 'party';
  // An edit takes precedence over a copy, and the number shown for a copy is that of its source,
  // since the new voucher has none yet.
  const title = doc.editId
    ? html`${L('تعديل السند', 'Edit voucher')} <span class="num">${voucher(doc.editId)?.no}</span>`
    : doc.copyOf
      ? html`${receipt ? L('سند قبض جديد', 'New receipt') : L('سند صرف جديد', 'New payment')} · ${L('نسخة من', 'copy of')} <span class="num">${doc.copyOf}</span>`
      : receipt
        ? L('سند قبض', 'Receipt voucher')
        : L('سند صرف', 'Payment voucher');
  const modes = [
    ['party', receipt ? L('من عميل', 'From a customer') : L('إلى مورد', 'To a supplier')],
    ['acc', receipt ? L('إيراد / حساب آخر', 'Other income / account') : L('مصروف / حساب آخر', 'Expense / other account')],
  ] as const;
  // The mode decides which fields exist at all. The customer or supplier, the amount and the
  // project belong to party mode, the payee to account mode, and the bank fee to payments. Code
  // that reads the fields later has to respect this, as edited and switchMode do.
  openModal({
    cls: party ? 'mid' : 'wide',
    att: ['voucher', doc.editId ?? null],
    title,
    body: html`${
      doc.editId &&
      html`<p class="note">${L(
        'سيُعكس قيد السند الحالي بتاريخه ويُرحّل القيد المعدّل بنفس رقم السند. يظهر التعديل في سجل التدقيق وفي سجل السند.',
        'The current entry is reversed on its own date and the corrected entry is posted under the same voucher number. The change is kept in the audit trail and on the voucher.',
      )}</p>`
    }${seg('vmode', modes, doc.mode ?? '')}<div class="fgrid">${
      party
        ? fld(
            receipt ? L('العميل', 'Customer') : L('المورد', 'Supplier'),
            recordSel('v_ct', receipt ? OPT.customers() : OPT.suppliers(), doc.ct, contact, {
              ph: '—',
              on: 'vct',
            }),
            'span2',
            true,
          )
        : fld(
            receipt ? L('استُلم من', 'Received from') : L('المستفيد', 'Payee'),
            inp('v_payee', doc.payee, { ph: L('اسم الشخص أو الجهة (اختياري)', 'Person or organisation (optional)') }),
            'span2',
          )
    }${fld(L('التاريخ', 'Date'), inp('v_date', doc.date, { type: 'date' }), '', true)}${fld(receipt ? L('إيداع في', 'Deposit to') : L('الدفع من', 'Pay from'), recordSel('v_method', OPT.cash(), doc.method, acc), '', true)}${
      party && fld(L('المبلغ', 'Amount'), inp('v_amt', doc.amount || '', { type: 'number', on: 'vamt' }), '', true)
    }${!receipt && fld(L('رسوم بنكية', 'Bank fee'), inp('v_fee', doc.fee || '', { type: 'number' }))}${party && fld(L('المشروع', 'Project'), recordSel('v_proj', OPT.projects(), doc.proj, project, { ph: '—' }))}${fld(
      L('رقم الشيك / المرجع', 'Cheque / reference'),
      inp('v_ref', doc.ref, { ltr: true }),
    )}${fld(L('البيان', 'Memo'), area('v_memo', doc.memo), 'full')}${EDITOR_FIELDS('voucher', doc)}</div>${party ? html`<div id="valloc">${allocHTML()}</div>` : html`<div id="vlines">${vLinesHTML()}</div>`}`,
    foot: html`<button class="btn primary" data-a="vsave">${doc.editId ? L('حفظ التعديل', 'Save changes') : L('ترحيل السند', 'Post voucher')}</button><button class="btn ghost" data-a="close">${L('إلغاء', 'Cancel')}</button>`,
  });
  // What is not applied follows from the amount as it stands in its field.
  redrawSum();
}

/** The voucher as it stands in the editor; refuses what the editor alone can see. */
function edited(): VoucherInput {
  const doc = DOC as EditedDocument;
  const kind = doc.kind as Kind;
  // The fee field is drawn for payments only, so a receipt gets a fixed zero instead of a read
  // from a field that is not there.
  const common = {
    kind,
    date: v('v_date'),
    method: v('v_method'),
    ref: v('v_ref'),
    memo: v('v_memo'),
    fee: isReceipt(kind) ? 0 : vn('v_fee'),
  };
  if (doc.mode === 'party') {
    // A call to fail does not return, so the code after it can count on a party being chosen.
    if (!v('v_ct')) fail('اختر الطرف', 'Choose the party');
    // Turns the typed map into a list: { s1: '600' } becomes one part with doc 's1' and amt 600.
    const alloc = Object.entries(doc.alloc ?? {}).map(([id, typed]) => ({ doc: id, amt: figure(typed) }));
    return { ...common, amount: vn('v_amt'), ct: v('v_ct'), proj: v('v_proj'), alloc };
  }
  // Account, note and project have no handler that stores them as they change, so without this
  // step their latest values would be missing from the voucher.
  vlSync();
  // Drops lines that have neither account nor amount, such as the untouched last row, even if a
  // note was typed. A line with just one of the two is kept, so a half-filled line does not vanish
  // unnoticed.
  const lines: VoucherLine[] = doc.lines
    .map((line) => ({ acc: line.acc ?? '', amt: figure(line.amt ?? ''), memo: line.memo ?? '', proj: line.proj ?? '' }))
    .filter((line) => line.acc || line.amt);
  const [first] = lines;
  if (!first) fail('أضف بنداً واحداً على الأقل', 'Add at least one line');
  // The voucher amount is derived, so lines of 300 and 200 post 500. The project goes on the
  // voucher itself when there is one line; with several, each line keeps its own and the voucher's
  // stays empty. Links such as the VAT settlement are added for a new voucher only.
  return {
    ...common,
    amount: sum(lines, (line) => line.amt),
    lines,
    counterAcc: first.acc,
    payee: v('v_payee'),
    proj: lines.length === 1 ? (first.proj ?? '') : '',
    ...(!doc.editId && linksOf(doc)),
  };
}

/** Whether the user may post the amount without asking: an edit never files a request. */
function vCanApprove(kind: Kind, amount: number): boolean {
  // The rule depends on kind and amount, so the same user may pass for a small sum and not for a
  // large one. No rule means no approval is needed, and an admin passes any rule. Without a
  // current user the role is an empty string.
  const rule = ruleFor(kind, amount);
  const own = curUser()?.role ?? '';
  return !rule || own === 'admin' || rule.roles.includes(own);
}

/**
 * Reading the fields happens inside the callback, so a refusal from edited is raised while
 * finishEditor is running the save, before anything reaches the ledger.
 */
function saveEdited(): void {
  const doc = DOC as EditedDocument;
  finishEditor(
    'voucher',
    () => {
      const input = edited();
      if (doc.editId) {
        // An edit bypasses the gate, so the approval rule is enforced here. It is tested against
        // the new amount: raising a voucher from 500 to 50,000 needs whoever may approve 50,000.
        if (!vCanApprove(input.kind, input.amount))
          fail(
            'هذا المبلغ يحتاج اعتماداً. لا يعدّل السند إلا من يملك صلاحية اعتماده',
            'This amount needs approval. Only someone who can approve it may edit the voucher',
          );
        return editVoucher(doc.editId, input);
      }
      // The request keeps the whole input and the name of the action that reopens it, so 'vagain'
      // must stay registered under that name.
      const link = { payload: input, editor: 'vagain' };
      // Posting is handed over as a callback, because the gate decides whether it may run now or
      // has to wait for approval.
      return gate(input.kind, input.amount, `${nameOf(input.kind)} · ${vPayee(input)}`, link, () => postVoucher(input));
    },
    doc.editId ? L('تم تعديل السند', 'Voucher updated') : L('تم ترحيل السند', 'Voucher posted'),
  );
}

/** The seed of the editor for a copy, or for the edit, of a posted voucher. */
function vSeed(one: Voucher, edit: boolean): Partial<EditedDocument> {
  // Three cases: stored lines are used as they are, a party voucher needs none, and an account
  // voucher without lines is turned into one line from its counter account and full amount. That
  // way the editor can show it in the line table.
  const lines = one.lines?.length
    ? one.lines
    : one.ct
      ? []
      : [{ acc: one.counterAcc ?? '', amt: one.amount, memo: '', proj: one.proj }];
  // Amounts become text, because the editor works on typed values. An edit keeps id, date,
  // reference and allocation. A copy leaves these out, so the defaults give it today's date and no
  // allocation, and the whole amount of a party voucher starts as unapplied.
  return {
    kind: one.kind,
    mode: one.ct ? 'party' : 'acc',
    ct: one.ct ?? '',
    method: one.method,
    amount: one.amount,
    memo: one.memo,
    proj: one.proj,
    payee: one.payee,
    fee: one.fee,
    counterAcc: one.counterAcc,
    lines: lines.map((line) => ({ acc: line.acc, amt: String(line.amt), memo: line.memo ?? '', proj: line.proj ?? '' })),
    ...(edit
      ? {
          editId: one.id,
          date: one.date,
          ref: one.ref,
          alloc: Object.fromEntries((one.alloc ?? []).map((part) => [part.doc, String(part.amt)])),
        }
      : { copyOf: one.no }),
  };
}

function voucherView(id: string): void {
  const one = voucher(id);
  // An id that finds no voucher opens nothing.
  if (!one) return;
  const posted = one.status === 'posted';
  const { module } = RTYPES[one.kind];
  const mayEdit = can(`${module}.edit`);
  // Asked only when an edit would otherwise be possible. A non-empty text takes the place of the
  // edit button and is shown with a lock as the reason.
  const block = posted && mayEdit ? voucherEditBlock(one) : '';
  const documents = one.alloc ?? [];
  const advance = advanceOf(one);
  // Copied before reversing, because reverse works in place and would turn round the history
  // stored on the voucher itself.
  const history = [...(one.history ?? [])].reverse();
  // An allocation holds just a document id, so the number is looked up among the sales first and
  // then among the bills. Editing needs a posted voucher, the right and no block; copying needs
  // the create right alone, so a cancelled voucher can be copied too.
  openModal({
    cls: vMulti(one) ? 'wide' : 'mid',
    att: ['voucher', one.id],
    title: html`${nameOf(one.kind)} <span class="num">${one.no}</span> ${pill(one.status)}${one.edited && html` <span class="tag">${L('معدّل', 'Edited')}</span>`}`,
    body: html`${VIEW_PANELS('voucher', one)}<dl class="facts">${fact(L('التاريخ', 'Date'), D(one.date))}${fact(isReceipt(one.kind) ? L('من', 'From') : L('إلى', 'To'), vPayee(one))}${fact(L('عبر', 'Via'), accLabel(one.method))}${fact(
      L('المبلغ', 'Amount'),
      html`${M(one.amount)} ${cur()}`,
    )}${advance > 0 && fact(L('غير موزّع (دفعة مقدمة)', 'Unapplied (advance)'), M(advance))}${!!one.fee && fact(L('رسوم بنكية', 'Bank fee'), M(one.fee))}${one.ref && fact(L('المرجع', 'Reference'), html`<span class="num">${one.ref}</span>`)}${
      !one.ct && !vMulti(one) && one.payee && fact(L('الحساب', 'Account'), accLabel(one.counterAcc ?? ''))
    }</dl>${one.memo && html`<p>${one.memo}</p>`}${
      vMulti(one) &&
      tbl(
        [
          { h: '#', f: (_line, i) => i + 1 },
          { h: L('الحساب', 'Account'), f: (line) => accLabel(line.acc) },
          { h: L('البيان', 'Note'), f: (line) => line.memo && html`<bdi>${line.memo}</bdi>` },
          { h: L('المشروع', 'Project'), f: (line) => project(line.proj)?.code },
          { h: L('المبلغ', 'Amount'), n: true, f: (line) => M(line.amt) },
        ],
        one.lines ?? [],
      )
    }${
      documents.length > 0 &&
      tbl(
        [
          {
            h: L('المستند', 'Document'),
            f: (part) => html`<span class="num code">${(sale(part.doc) ?? bill(part.doc))?.no}</span>`,
          },
          { h: L('المبلغ', 'Amount'), n: true, f: (part) => M(part.amt) },
        ],
        documents,
      )
    }${
      history.length > 0 &&
      html`<details><summary>${L('سجل التعديلات', 'Edit history')} (${history.length})</summary>${tbl(
        [
          {
            h: L('وقت التعديل', 'Edited at'),
            f: (row) => stamp(row.at),
          },
          { h: L('بواسطة', 'By'), f: (row) => row.by },
          { h: L('كان بتاريخ', 'Was dated'), f: (row) => D(row.date) },
          { h: L('كان بمبلغ', 'Was amount'), n: true, f: (row) => M(row.amount) },
          { h: L('القيد المعكوس', 'Reversed entry'), f: (row) => html`<span class="num">${entry(row.je)?.no}</span>` },
        ],
        history,
      )}</details>`
    }${block && html`<p class="hint row">${ico('lock', 14)} ${block}</p>`}${askPlace}`,
    foot: viewFoot(
      'voucher',
      one,
      html`${posted && mayEdit && !block && html`<button class="btn" data-a="vedit" data-id="${one.id}">${ico('edit', 16)}${L('تعديل', 'Edit')}</button>`}${
        can(`${module}.create`) &&
        html`<button class="btn" data-a="vdup" data-id="${one.id}" title="${L('سند جديد بنفس البيانات بتاريخ اليوم', 'A new voucher with the same details, dated today')}">${ico('copy', 16)}${L('نسخ', 'Duplicate')}</button>`
      }${posted && html`<button class="btn danger" data-a="vcancelask" data-id="${one.id}">${L('إلغاء السند', 'Cancel voucher')}</button>`}`,
      jeLink(one.je),
    ),
  });
}

/** The seed that a button carries in its data attributes. */
function seedOf({ dataset: data }: HTMLElement): Partial<EditedDocument> {
  const kind = data['k'] ?? 'rcpt';
  const seed: Partial<EditedDocument> = { kind, ct: data['ct'] ?? '' };
  const d = isReceipt(kind) ? sale(data['doc']) : bill(data['doc']);
  // The open balance is offered as the amount and applied in full to that document, so a balance
  // of 1,150 leaves nothing unapplied.
  if (d) {
    const balance = isReceipt(kind) ? saleBalance(d as Sale) : billBalance(d as Bill);
    Object.assign(seed, { amount: balance, alloc: { [d.id]: String(balance) }, proj: d.proj });
  }
  // An account on the button switches to account mode and replaces an amount set from a document
  // above. A missing or unreadable data-amt gives NaN, which falls back to an empty field. The VAT
  // payment button arrives this way, with the settlement id in data-vat.
  if (data['acc'])
    Object.assign(seed, {
      mode: 'acc',
      counterAcc: data['acc'],
      amount: Number(data['amt']) || '',
      memo: data['memo'] ?? '',
      payroll: data['pr'],
      gosiFor: data['gosi'],
      vatFor: data['vat'],
    });
  return seed;
}

function autoApply(): void {
  const doc = DOC as EditedDocument;
  const open = vOpenDocs();
  // An empty amount means paying everything: open balances of 300 and 500 put 800 in the field.
  // This has to happen before the split, which reads the amount from there. A total of zero leaves
  // the field empty.
  if (!vn('v_amt')) put('v_amt', sum(open, ({ balance }) => balance) || '');
  // Replaces the whole allocation, so parts typed earlier do not survive. Redrawing the table
  // afterwards also refreshes the sum inside it.
  doc.alloc = Object.fromEntries([...applyInOrder(open, vn('v_amt'))].map(([id, part]) => [id, String(part)]));
  redrawAlloc();
}

function switchMode(mode: 'party' | 'acc'): void {
  const doc = DOC as EditedDocument;
  // The lines must be read back before the dialog is rebuilt. They stay in DOC during party mode
  // and reappear when the user switches back.
  if (doc.mode === 'acc') vlSync();
  // If the field is on the page its value counts, even when it was emptied on purpose; otherwise
  // the earlier value is kept. A simple fallback on empty text would bring back what the user had
  // just cleared.
  const typed = (id: string, before: string | undefined): string => (document.getElementById(id) ? v(id) : (before ?? ''));
  // Opens the editor anew with the current values as its seed. Amount and fee fall back to the
  // stored value, since their fields may be absent in the mode being left. A new voucher loses its
  // allocation here, while an edited one keeps the parts it had.
  voucherEditor({
    ...doc,
    mode,
    date: v('v_date'),
    method: v('v_method'),
    amount: vn('v_amt') || doc.amount,
    fee: vn('v_fee') || doc.fee,
    proj: typed('v_proj', doc.proj),
    memo: v('v_memo'),
    ref: v('v_ref'),
    payee: typed('v_payee', doc.payee),
    ct: typed('v_ct', doc.ct),
    alloc: doc.editId ? doc.alloc : {},
  });
}

export function install(): void {
  VIEWS.add({ receipts: () => voucherList('rcpt'), payments: () => voucherList('pay') });
  ON.add({
    // Reacts to the finished choice only. The allocation is emptied because its ids belong to the
    // documents of the previous party.
    vct(field, _argument, kind) {
      if (!DOC || kind !== 'change') return;
      Object.assign(DOC, { ct: field.value, alloc: {} });
      redrawAlloc();
    },
    // Stores the text as typed, and the sum turns it into a number. The table is left alone, so
    // the field keeps its place.
    valloc(field, id) {
      if (DOC) DOC.alloc = { ...DOC.alloc, [id]: field.value };
      redrawSum();
    },
    vamt: redrawSum,
    // Reads the lines first, since the total is computed from DOC, and then replaces the total
    // alone.
    vlamt() {
      vlSync();
      redraw('vtot', M(linesAmount()));
    },
  });
  // The right is worked out at the click from the kind on the button, so one action serves
  // receipts and payments alike.
  ACT.add(({ dataset }) => `${moduleOfVoucher(dataset['k'])}.create`, {
    newvoucher: (element) => voucherEditor(seedOf(element)),
  });
  // No right is named for these, as they show a voucher or change the open editor; saving is
  // registered separately with its own right.
  ACT.add(null, {
    vmode: (element) => switchMode(element.dataset['v'] === 'acc' ? 'acc' : 'party'),
    // Reads the table before adding, or text not yet stored would be lost in the redraw. The new
    // line takes over the project of the line before it.
    vladd() {
      vlSync();
      const lines = DOC?.lines ?? [];
      lines.push(blank(lines.at(-1)?.proj));
      redrawLines();
      focusLine();
    },
    // The table is read before the removal, because later lines move up by one and their fields
    // still carry the old indexes. Removing the last remaining line leaves a blank one in its
    // place.
    vldel(element) {
      vlSync();
      const index = Number(element.dataset['i']);
      DOC?.lines.splice(index, 1);
      if (DOC && !DOC.lines.length) DOC.lines.push(blank());
      redrawLines();
      // Focus goes to the line that moved into the gap. After removing index 2 of three lines, two
      // remain, so it goes to index 1.
      focusLine(Math.min(index, (DOC?.lines.length ?? 1) - 1));
    },
    vauto: autoApply,
    vview: (element) => voucherView(idOf(element)),
    vagain(element) {
      // The payload is the input built by edited, which has no id. Seeding it as an edit therefore
      // keeps date, reference and allocation, while editId stays undefined and it opens as a new
      // voucher. The links are added again because vSeed does not carry them.
      const asked = request(idOf(element))?.payload as Voucher;
      voucherEditor({ ...vSeed(asked, true), ...linksOf(asked) });
    },
  });
  // Evaluated when the button is pressed, so the right follows the document being edited: edit for
  // an existing voucher, create for a new one or a copy.
  ACT.add(() => `${moduleOfVoucher(DOC?.kind)}.${DOC?.editId ? 'edit' : 'create'}`, {
    vsave: saveEdited,
  });
  ACT.add(ofVoucher('create'), {
    vdup(element) {
      const one = voucher(idOf(element));
      if (!one) return;
      closeModal();
      voucherEditor(vSeed(one, false));
    },
  });
  ACT.add(ofVoucher('edit'), {
    vedit(element) {
      const one = voucher(idOf(element));
      if (!one) return;
      // Asked again at the click, because the button may have been drawn before something happened
      // that blocks the edit.
      const block = voucherEditBlock(one);
      if (block) {
        toast(block, true);
        return;
      }
      closeModal();
      voucherEditor(vSeed(one, true));
    },
  });
  // Cancelling takes two steps under the same right: the first asks and passes the voucher id on,
  // and the second, named 'vcancel' in the question, does the work.
  ACT.add(ofVoucher('cancel'), {
    vcancelask: (element) =>
      ask(
        L(
          'سيُنشأ قيد عكسي بتاريخ اليوم وتعود الفواتير مفتوحة. متابعة؟',
          'A reversing entry dated today will be posted and the documents reopen. Continue?',
        ),
        'vcancel',
        idOf(element),
        L('نعم، ألغِ السند', 'Yes, cancel'),
      ),
    vcancel: (element) => finish(() => cancelVoucher(idOf(element)), L('تم إلغاء السند', 'Voucher cancelled')),
  });
}
