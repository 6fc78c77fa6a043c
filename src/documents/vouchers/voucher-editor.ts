/*
 * Turns a seed into the edited document DOC, shows it in a dialog and, on saving, reads the dialog
 * back into a voucher to post or correct. Seeds come from a button's data attributes or a posted
 * voucher, and voucherEditor fills in what they leave out. While the dialog is open its fields
 * hold the newest text, so saving and switching mode both collect them first. A party voucher has
 * one amount that is applied to open documents; a voucher on accounts adds up its lines. DOC must
 * be set before the dialog body is built, because both panels read it.
 */
import { type Html, html } from '../../kernel/html.ts';
import { DOC, type EditedDocument, S, setDOC } from '../../kernel/state.ts';
import { fail, L, nm } from '../../kernel/texts.ts';
import { creditNotesOf } from '../../ledger/balances/credited.ts';
import { todayISO } from '../../ledger/dates.ts';
import { creditsOf, spread } from '../../ledger/documents/offsets.ts';
import { vouchersFor } from '../../ledger/documents/settled.ts';
import { balanceOf, postVoucher, type VoucherInput } from '../../ledger/documents/vouchers.ts';
import { acc, bill, contact, employee, project, role, sale, voucher } from '../../ledger/lookups.ts';
import { r2, sum } from '../../ledger/money.ts';
import { linksOf } from '../../ledger/posting/dues.ts';
import type { Voucher, VoucherLine } from '../../ledger/records.ts';
import { askPlace, asksFirst, closeButton, openModal } from '../../shell/dialog.ts';
import { area, figure, fld, inp, type Option, v, vn } from '../../shell/fields.ts';
import { OPT, recordSel } from '../../shell/options.ts';
import { seg } from '../../shell/tables/filters.ts';
import { correctVoucher, gate } from '../../tenancy/approvals/approvals.ts';
import { withDateQuestion } from '../date-question.ts';
import { partyChoice } from '../first-party.ts';
import { useCredits } from '../on-account.ts';
import { EDITOR_FIELDS, finishEditor } from '../places.ts';
import { allocHTML, allocOf, amountTyped, creditOn, creditParts, differenceNow, sharedBy } from './voucher-allocation.ts';
import { linesAmount, vLinesHTML, vlSync } from './voucher-lines.ts';
import { isReceipt, voucherName, vPayee } from './voucher-names.ts';

/** The editor of receipts and payments: from or to a party, or on accounts. */

declare module '../../kernel/state.ts' {
  interface EditedDocument {
    mode?: 'party' | 'acc';
    date?: string;
    method?: string;
    /**
     * A number when it comes from a seed, and an empty string instead of 0 so that the field
     * starts blank.
     */
    amount?: number | string;
    fee?: number;
    proj?: string;
    payee?: string;
    memo?: string;
    ref?: string;
    /**
     * Gives the first line its account when a seed has no lines. On saving it is taken again from
     * the first line that is kept.
     */
    counterAcc?: string;
    /** The number of the voucher that is being copied. */
    copyOf?: string;
    /**
     * This and the next three fields are not shown as inputs here. They travel with the document
     * from the seed, through a switch of mode, to linksOf when a new voucher is saved.
     */
    payroll?: string;
    gosiFor?: string;
    vatFor?: string;
    spentBy?: string;
  }
}

/**
 * The edit is tested before the copy, and a plain new voucher is what remains. An edit looks its
 * number up by id, while copyOf already holds the number itself.
 */
function editorTitle(doc: EditedDocument): Html | string {
  const receipt = isReceipt(doc.kind);
  if (doc.editId) return html`${L('تعديل السند', 'Edit voucher')} <span class="num">${voucher(doc.editId)?.no}</span>`;
  if (!doc.copyOf) return receipt ? L('سند قبض', 'Receipt voucher') : L('سند صرف', 'Payment voucher');
  const name = receipt ? L('سند قبض جديد', 'New receipt') : L('سند صرف جديد', 'New payment');
  return html`${name} · ${L('نسخة من', 'copy of')} <span class="num">${doc.copyOf}</span>`;
}

function modeSwitch(doc: EditedDocument): Html {
  const receipt = isReceipt(doc.kind);
  const party = receipt ? L('من عميل', 'From a customer') : L('إلى مورد', 'To a supplier');
  const account = receipt ? L('إيراد / حساب آخر', 'Other income / account') : L('مصروف / حساب آخر', 'Expense / other account');
  const modes = [
    ['party', party],
    ['acc', account],
  ] as const;
  return seg('vmode', modes, doc.mode ?? '');
}

/** The field for who pays or is paid: somebody the company knows, or any name. */
function payeeField(doc: EditedDocument): Html {
  // Only one of v_ct and v_payee is on the page, depending on the mode. This is why typedDocument
  // needs a fallback for the other one.
  const receipt = isReceipt(doc.kind);
  if (doc.mode === 'party') {
    const choice = (parties: Option[]) => recordSel('v_ct', parties, doc.ct, contact, { ph: '—', on: 'vct' });
    const party = partyChoice(receipt ? 'customer' : 'supplier', choice);
    return fld(receipt ? L('العميل', 'Customer') : L('المورد', 'Supplier'), party, 'span2', true);
  }
  const placeholder = L('اسم الشخص أو الجهة (اختياري)', 'Person or organisation (optional)');
  const name = inp('v_payee', doc.payee, { ph: placeholder });
  return fld(receipt ? L('استُلم من', 'Received from') : L('المستفيد', 'Payee'), name, 'span2');
}

function editorFields(doc: EditedDocument): Html {
  const receipt = isReceipt(doc.kind);
  const party = doc.mode === 'party';
  const method = recordSel('v_method', OPT.cash(), doc.method, acc);
  // When the editor was opened for certain invoices or bills, they give the amount and the project.
  const follows = !doc.editId && (!!doc.shared?.length || !!doc.creditFor);
  const amount = inp('v_amt', doc.amount || '', { type: 'number', on: 'vamt', follows });
  const projects = recordSel('v_proj', OPT.projects(), doc.proj, project, { ph: '—', follows });
  // The amount and the project are fields of the voucher only for a party; on accounts each line
  // has its own. The bank fee is offered for payments alone, and editedVoucher accordingly sets it
  // to 0 for receipts.
  return html`
    <div class="fgrid">
      ${payeeField(doc)}
      ${fld(L('التاريخ', 'Date'), inp('v_date', doc.date, { type: 'date', on: 'vdate' }), '', true)}
      ${fld(receipt ? L('إيداع في', 'Deposit to') : L('الدفع من', 'Pay from'), method, '', true)}
      ${party && fld(L('المبلغ', 'Amount'), amount, '', true)}
      ${!receipt && fld(L('رسوم بنكية', 'Bank fee'), inp('v_fee', doc.fee || '', { type: 'number' }))}
      ${party && fld(L('المشروع', 'Project'), projects)}
      ${fld(L('رقم الشيك / المرجع', 'Cheque / reference'), inp('v_ref', doc.ref, { ltr: true }))}
      ${fld(L('البيان', 'Memo'), area('v_memo', doc.memo), 'full')}
      ${EDITOR_FIELDS('voucher', doc)}
    </div>
  `;
}

const editNote = (): Html => html`
  <p class="note">
    ${L(
      'سيُعكس قيد السند الحالي بتاريخه ويُرحّل القيد المعدّل بنفس رقم السند. يظهر التعديل في سجل التدقيق وفي سجل السند.',
      'The current entry is reversed on its own date and the corrected entry is posted under the same voucher number. The change is kept in the audit trail and on the voucher.',
    )}
  </p>
`;

/** The edited document that a seed gives, with one line at least. */
function documentOf(seed: Partial<EditedDocument>): EditedDocument {
  // The seed's amount goes into the line only on accounts: an amount of 250 becomes the text '250'
  // there. For a party it belongs to the amount field, and the line stays without one.
  const firstLine = {
    acc: seed.counterAcc ?? '',
    amt: seed.mode === 'acc' && seed.amount ? String(seed.amount) : '',
    memo: '',
    proj: seed.proj ?? '',
  };
  // The seed is spread over the defaults, so a key that is present replaces its default even when
  // its value is undefined. Seeds therefore leave a key out to get the default. The lines come
  // last so that an empty list in the seed cannot replace the first line.
  return {
    kind: 'rcpt',
    date: todayISO(),
    mode: 'party',
    ct: '',
    method: role('bank'),
    amount: '',
    alloc: {},
    ...seed,
    lines: seed.lines?.length ? seed.lines : [firstLine],
  };
}

/** Opens the editor of a receipt or payment from a seed. */
export function voucherEditor(seed: Partial<EditedDocument>): void {
  const doc = documentOf(seed);
  // Has to come before sharedBy and the panels below, which read DOC and not an argument.
  setDOC(doc);
  // A credit that the seed already has, from paymentSeed or from the dialog before a switch of
  // mode, is kept. An edit gets none here, so creditChoice offers nothing when it opens.
  if (doc.ct && !doc.editId) doc.credit ??= creditOn(doc.ct);
  // With no parts at all this gives an empty list, not undefined: a later change of the amount
  // then applies nothing by itself. Parts that differ from the automatic ones give undefined, so
  // that they stay as they were typed.
  doc.shared ??= sharedBy(doc);
  const party = doc.mode === 'party';
  openModal({
    cls: party ? 'mid' : 'wide',
    att: doc.again ? ['request', doc.again] : ['voucher', doc.editId ?? null],
    title: editorTitle(doc),
    body: html`
      ${doc.editId && editNote()}
      ${modeSwitch(doc)}
      ${editorFields(doc)}
      ${party ? html`<div id="valloc">${allocHTML()}</div>` : html`<div id="vlines">${vLinesHTML()}</div>`}
      ${askPlace}
    `,
    foot: html`
      <button class="btn primary" data-a="vsave">
        ${doc.editId ? L('حفظ التعديل', 'Save changes') : L('ترحيل السند', 'Post voucher')}
      </button>
      ${closeButton()}
    `,
  });
  // The parts of the amount depend on its field, which is on the page only now.
  if (party) amountTyped();
}

/** The document with everything typed so far, to open the editor again. */
function typedDocument(): EditedDocument {
  const doc = DOC as EditedDocument;
  // Must precede linesAmount, which adds up the lines in DOC and not the fields on the page.
  if (doc.mode === 'acc') vlSync();
  const amount = doc.mode === 'acc' ? linesAmount() : vn('v_amt');
  // Fields that the current mode does not show keep their earlier value. A payee typed on accounts
  // is thus still there after a switch to a party and back.
  const typed = (id: string, before: string | undefined): string => (document.getElementById(id) ? v(id) : (before ?? ''));
  return {
    ...doc,
    date: v('v_date'),
    method: v('v_method'),
    amount: amount || '',
    fee: vn('v_fee'),
    proj: typed('v_proj', doc.proj),
    memo: v('v_memo'),
    ref: v('v_ref'),
    payee: typed('v_payee', doc.payee),
    ct: typed('v_ct', doc.ct),
  };
}

/** Switches between a party and accounts; what has been typed stays. */
export function switchMode(mode: 'party' | 'acc'): void {
  const doc = typedDocument();
  const [first, ...others] = doc.lines;
  // A single line has the amount that was typed for the party.
  const lines = mode === 'acc' && first && !others.length ? [{ ...first, amt: String(doc.amount) }] : doc.lines;
  // The whole editor is built again from the copy, so its title, size and panel fit the new mode.
  // With lines of 300 and 200, a switch to a party shows 500 as the amount, and both lines are
  // kept for the way back.
  voucherEditor({ ...doc, mode, lines });
}

/** The voucher that the editor describes. */
function editedVoucher(): VoucherInput {
  const doc = DOC as EditedDocument;
  const kind = doc.kind as Voucher['kind'];
  const common = {
    kind,
    date: v('v_date'),
    method: v('v_method'),
    ref: v('v_ref'),
    memo: v('v_memo'),
    fee: isReceipt(kind) ? 0 : vn('v_fee'),
  };
  // fail does not return, so without a party no voucher is built. The exchange difference is
  // worked out from the very amount and parts that go into the voucher, so that the three agree.
  if (doc.mode === 'party') {
    if (!v('v_ct')) fail('اختر الطرف', 'Choose the party');
    const input = { ...common, amount: vn('v_amt'), ct: v('v_ct'), proj: v('v_proj'), alloc: allocOf(doc) };
    return { ...input, fxAdj: differenceNow(input.amount, input.alloc) };
  }
  // Brings the last typed text into DOC, from which both the lines and their total are taken
  // below.
  vlSync();
  // A line with neither account nor amount is dropped. One with an amount but no account is kept,
  // with an empty account. As dropped lines have no amount, linesAmount still equals the sum of
  // the lines that are kept.
  const lines = doc.lines
    .map(
      (line): VoucherLine => ({
        acc: line.acc ?? '',
        amt: figure(line.amt ?? ''),
        memo: line.memo ?? '',
        proj: line.proj ?? '',
      }),
    )
    .filter((line) => line.acc || line.amt);
  const [first] = lines;
  if (!first) fail('أضف بنداً واحداً على الأقل', 'Add at least one line');
  // The voucher has a project of its own only when there is a single line; with more, each line
  // keeps its own and this one is empty. The links from the seed are added only to a new voucher.
  return {
    ...common,
    amount: linesAmount(),
    lines,
    counterAcc: first.acc,
    payee: v('v_payee'),
    proj: lines.length === 1 ? (first.proj ?? '') : '',
    ...(!doc.editId && linksOf(doc)),
  };
}

export function saveEdited(button: HTMLElement): void {
  const { editId, kind = '', mode } = DOC as EditedDocument;
  // What the account pays is fixed here, before any question is asked, and save uses this same
  // list.
  const credited = mode === 'party' ? creditParts() : [];
  const [first] = credited;
  // The account covers everything that is to be paid, so no voucher is posted. The result is the
  // id of the first document that is paid, which is why finishEditor is told of a sale or a bill.
  if (first && !vn('v_amt')) {
    const pay = () => {
      useCredits(v('v_ct'), credited);
      return { id: first.doc };
    };
    finishEditor(isReceipt(kind) ? 'sale' : 'bill', pay, L('خُصم المبلغ من الحساب', 'Paid from the account'));
    return;
  }

  const date = v('v_date');
  // An edit that keeps the date of its posted voucher is not asked about it again.
  const isTyped = date !== voucher(editId ?? '')?.date;
  if (isTyped && asksFirst(button, withDateQuestion(date), L('نعم، رحّله', 'Yes, post it'))) return;
  const save = () => {
    // Reading the fields comes first: if a check in editedVoucher fails, nothing has been taken
    // from the account or posted yet.
    const input = editedVoucher();
    const description = `${voucherName(input.kind)} · ${vPayee(input)}`;
    if (editId) return correctVoucher(editId, input, `${L('تعديل ', 'Edit of ')}${description}`);
    if (first) useCredits(v('v_ct'), credited);
    return gate('vouchers', input, description, () => postVoucher(input), 'vagain');
  };
  finishEditor('voucher', save, editId ? L('تم تعديل السند', 'Voucher updated') : L('تم ترحيل السند', 'Voucher posted'));
}

/** The seed of the editor for a copy, or for the edit, of a posted voucher. */
export function vSeed(source: Readonly<Voucher>, edit: boolean): Partial<EditedDocument> {
  const single = { acc: source.counterAcc ?? '', amt: source.amount, memo: '', proj: source.proj };
  // A voucher without lines of its own becomes one line on its counter account. For a party the
  // list is empty, and documentOf adds the blank line.
  const lines = source.lines?.length ? source.lines : source.ct ? [] : [single];
  const applied = (source.alloc ?? []).map((part) => [part.doc, String(part.amt)]);
  // A copy has no date, reference or parts, so it gets today's date and is applied to nothing.
  // Only an edit has the id that makes saving a correction.
  return {
    kind: source.kind,
    mode: source.ct ? 'party' : 'acc',
    ct: source.ct ?? '',
    method: source.method,
    amount: source.amount,
    memo: source.memo,
    proj: source.proj,
    payee: source.payee,
    fee: source.fee,
    counterAcc: source.counterAcc,
    lines: lines.map((line) => ({ acc: line.acc, amt: String(line.amt), memo: line.memo ?? '', proj: line.proj ?? '' })),
    ...(edit
      ? { editId: source.id, date: source.date, ref: source.ref, alloc: Object.fromEntries(applied) }
      : // A payroll or a VAT settlement is paid; an employee can be owed money again.
        { copyOf: source.no, spentBy: source.spentBy }),
  };
}

/** What is left of an invoice or a bill after the amount on account, applied to it. */
function paymentSeed(receipt: boolean, id: string | undefined): Partial<EditedDocument> {
  const document = receipt ? sale(id) : bill(id);
  if (!document) return {};
  const balance = balanceOf(document);
  const credit = creditOn(document.ct);
  const paid = spread(creditsOf(document.ct), [{ document, balance }]);
  // If the account pays 300 of a balance of 1000, 700 is left for the voucher. If it pays all of
  // it, 0 is left.
  const left = r2(balance - sum(paid, ({ amt }) => amt));
  // The rest of a credited invoice is on the account of its cancelled receipt.
  const cancelled =
    creditNotesOf(document.id).length > 0 &&
    vouchersFor(S.vouchers, document.id).findLast(({ status }) => status === 'cancelled');
  // With nothing left there are no parts, and creditFor alone remembers the document; creditChosen
  // goes back to it when the account is not to be used after all. The method is present only with
  // a cancelled voucher, so that the default bank account stands otherwise.
  return {
    ...(cancelled && { method: cancelled.method }),
    amount: left,
    alloc: left ? { [document.id]: String(left) } : {},
    proj: document.proj,
    credit,
    usesCredit: credit > 0,
    creditFor: document.id,
  };
}

/** The seed that a button carries in its data attributes. */
export function seedOf({ dataset: data }: HTMLElement): Partial<EditedDocument> {
  const kind = data['k'] ?? 'rcpt';
  const seed = { kind, ct: data['ct'] ?? '', ...paymentSeed(isReceipt(kind), data['doc']) };
  // Without an account the mode is left out, and documentOf makes it a party.
  if (!data['acc']) return seed;
  // The account, the amount and the memo of the button replace what paymentSeed gave. There are no
  // lines here: documentOf makes the first one from the account and the amount. A missing or zero
  // amount becomes an empty string.
  return {
    ...seed,
    mode: 'acc',
    counterAcc: data['acc'],
    amount: Number(data['amt']) || '',
    memo: data['memo'] ?? '',
    payroll: data['pr'],
    gosiFor: data['gosi'],
    vatFor: data['vat'],
    spentBy: data['emp'],
    payee: nm(employee(data['emp'])),
  };
}
