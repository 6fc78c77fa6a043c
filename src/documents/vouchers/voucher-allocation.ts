import { type Html, html } from '../../kernel/html.ts';
import { redraw } from '../../kernel/morph.ts';
import { DOC, type EditedDocument } from '../../kernel/state.ts';
import { L } from '../../kernel/texts.ts';
import { applyInOrder, type OpenDocument, openDocuments, wholeBalances } from '../../ledger/documents/allocation.ts';
import { creditsOf, spread } from '../../ledger/documents/offsets.ts';
import { differenceOf } from '../../ledger/documents/vouchers.ts';
import { voucher } from '../../ledger/lookups.ts';
import { r2, sum } from '../../ledger/money.ts';
import { docTotals } from '../../ledger/posting/lines.ts';
import type { Voucher, VoucherAlloc } from '../../ledger/records.ts';
import { D, M } from '../../shell/cells.ts';
import { chk, figure, follow, inp, propose, v, vn } from '../../shell/fields.ts';
import type { Field } from '../../shell/registries.ts';
import { tbl } from '../../shell/tables/tables.ts';
import { appliedText } from './applied-amount.ts';

/** The part of the voucher editor that applies the amount to open documents. */

declare module '../../kernel/state.ts' {
  interface EditedDocument {
    /** The amount applied to a document, as typed, by its id. */
    alloc?: Record<string, string>;
    /** The documents that share the amount, oldest first, until somebody types other parts. */
    shared?: readonly string[] | undefined;
    /** Whether the user takes what the amount and its parts differ by for an exchange difference. */
    inFull?: boolean;
    /** The amount on account of the party, whether it is used first, and the document to which it is limited. */
    credit?: number;
    usesCredit?: boolean;
    creditFor?: string | undefined;
  }
}

/** The parts of the amount for documents, as typed. */
export const allocOf = (doc: EditedDocument | null): VoucherAlloc[] =>
  Object.entries(doc?.alloc ?? {}).map(([id, typed]) => ({ doc: id, amt: figure(typed) }));

/** What is on account of a party and can pay its documents. */
export const creditOn = (ct: string): number => sum(creditsOf(ct), ({ amount }) => amount);

/** The open documents, with their balances as they were before the voucher being edited. */
const allOpen = (): OpenDocument[] => openDocuments(DOC?.ct ?? '', DOC?.kind as Voucher['kind'], voucher(DOC?.editId));

/** What the amount on account pays, if it is used. */
export function creditParts(open = allOpen()): VoucherAlloc[] {
  if (!DOC?.usesCredit) return [];
  const { ct = '', creditFor } = DOC;
  return spread(creditsOf(ct), creditFor ? open.filter(({ document }) => document.id === creditFor) : open);
}

/** The open documents with the balances that the amount on account leaves for the voucher. */
function vOpenDocs(): OpenDocument[] {
  const open = allOpen();
  const paid = new Map(creditParts(open).map(({ doc, amt }) => [doc, amt]));
  return open.map(({ document, balance }) => ({ document, balance: r2(balance - (paid.get(document.id) ?? 0)) }));
}

/** The date of the voucher as typed; while the editor opens, the one it will show. */
const dateNow = (): string => (document.getElementById('v_date') ? v('v_date') : (DOC?.date ?? ''));

/** The parts of an amount for these documents, oldest first. */
const partsOf = (amount: number, documents: readonly string[]): Record<string, string> =>
  Object.fromEntries(
    [
      ...applyInOrder(
        vOpenDocs().filter(({ document }) => documents.includes(document.id)),
        amount,
        dateNow(),
      ),
    ].map(([id, part]) => [id, String(part)]),
  );

/** The documents of a voucher that is opened, if nobody has chosen other parts of its amount for them. */
export function sharedBy({ alloc = {}, amount }: EditedDocument): string[] | undefined {
  const documents = Object.keys(alloc);
  const parts = partsOf(Number(amount), documents);
  return documents.every((id) => figure(parts[id] ?? '') === figure(alloc[id] ?? '')) ? documents : undefined;
}

/** The exchange difference of the voucher as typed. */
export function differenceNow(amount: number, alloc: readonly VoucherAlloc[]): number {
  if (DOC?.inFull) return r2(sum(alloc, ({ amt }) => amt) - amount);
  return differenceOf({ id: DOC?.editId, ct: DOC?.ct, date: dateNow(), amount, alloc });
}

function allocSum(): Html {
  const amount = vn('v_amt');
  const alloc = allocOf(DOC);
  if (!amount && creditParts().length)
    return html`${L('يُسدَّد من الحساب وحده، دون سند.', 'Paid from the account alone, without a voucher.')}`;
  return appliedText({ kind: DOC?.kind, amount, alloc, difference: differenceNow(amount, alloc) }, vOpenDocs(), 'vfull');
}

const applyField = ({ document: { id } }: OpenDocument): Html =>
  inp(`va_${id}`, DOC?.alloc?.[id], { type: 'number', min: 0, on: `valloc:${id}` });

/** The number of a document, and the one that the supplier gave it. */
const documentCell = ({ document }: OpenDocument): Html => html`
  <span class="num code">${document.no}</span>
  ${'supRef' in document && document.supRef && html`<span class="s"><span class="num">${document.supRef}</span></span>`}
`;

/** What is left of a document, and what the amount on account pays of it. */
function balanceCell({ document: { id }, balance }: OpenDocument, paid: readonly VoucherAlloc[]): Html {
  const part = paid.find(({ doc }) => doc === id);
  return html`${M(balance)}${part && html`<span class="s">${L('من الحساب', 'From account')} ${M(part.amt)}</span>`}`;
}

const allocTable = (open: readonly OpenDocument[], paid: readonly VoucherAlloc[]): Html =>
  tbl(
    [
      { h: L('المستند', 'Document'), f: documentCell },
      { h: L('التاريخ', 'Date'), f: ({ document }) => D(document.date) },
      { h: L('الاستحقاق', 'Due'), f: ({ document }) => D(document.due) },
      { h: L('الإجمالي', 'Total'), n: true, f: ({ document }) => M(docTotals(document).total) },
      { h: L('الرصيد', 'Balance'), n: true, f: (each) => balanceCell(each, paid) },
      { h: L('المبلغ الموزّع', 'Apply'), n: true, f: applyField },
    ],
    open,
  );

/** Offers to pay documents with what is on account. */
function creditChoice({ credit = 0, usesCredit = false, kind }: EditedDocument): Html | false {
  if (!(credit > 0)) return false;
  const caption =
    kind === 'rcpt'
      ? L('استخدم أولاً ما للعميل على الحساب: ', "First use what is on the customer's account: ")
      : L('استخدم أولاً ما لنا عند المورد: ', 'First use what is on account with the supplier: ');
  return html`<div class="note">${chk('v_credit', usesCredit, html`<span>${caption}${M(credit)}</span>`, { on: 'vcredit' })}</div>`;
}

export function allocHTML(): Html {
  if (!DOC?.ct) return html``;
  const open = vOpenDocs();
  if (!open.length) {
    const advance = L(
      'لا توجد فواتير مفتوحة لهذا الطرف. سيُسجل المبلغ كدفعة مقدمة على حسابه.',
      'No open documents for this party. The amount will be recorded on account as an advance.',
    );
    return html`<p class="note">${advance}</p>`;
  }
  return html`
    <section class="panel">
      <header class="ph">
        <h2>${L('التوزيع على الفواتير المفتوحة', 'Apply to open documents')}</h2>
        <span class="sp"></span>
        <button class="btn sm" type="button" data-a="vauto">
          ${L('توزيع تلقائي (الأقدم أولاً)', 'Auto-apply (oldest first)')}
        </button>
      </header>
      ${creditChoice(DOC)}
      ${allocTable(open, creditParts())}
      <p class="hint stay" id="vsum">${allocSum()}</p>
    </section>
  `;
}

const redrawAlloc = (): void => redraw('valloc', allocHTML(), true);
const redrawAllocSum = (): void => redraw('vsum', allocSum());

/** Applies the amount to documents, oldest first. Their parts follow the amount until other ones are typed. */
function share(documents: readonly string[]): void {
  Object.assign(DOC as EditedDocument, { shared: documents, alloc: partsOf(vn('v_amt'), documents) });
  redrawAlloc();
}

export function amountTyped(): void {
  if (DOC) DOC.inFull = false;
  if (DOC?.shared?.length) share(DOC.shared);
  else redrawAllocSum();
}

export function partTyped({ value }: Field, id: string): void {
  if (DOC) Object.assign(DOC, { alloc: { ...DOC.alloc, [id]: value }, shared: undefined, inFull: false });
  redrawAllocSum();
}

/** Settles the chosen documents in full. What the amount is more or less than they are is an exchange difference. */
export function settleInFull(): void {
  const whole = wholeBalances(vn('v_amt'), allocOf(DOC), vOpenDocs());
  if (!DOC || !whole) return;
  const alloc = Object.fromEntries(whole.map(({ doc, amt }) => [doc, String(amt)]));
  Object.assign(DOC, { alloc, inFull: true });
  redrawAlloc();
  document.getElementById(`va_${whole[0]?.doc}`)?.focus();
}

/** Another party has other documents. The amount and the project of the one that was to be paid go, too. */
export function partyChosen({ value }: Field, _argument: string, kind: 'input' | 'change'): void {
  if (!DOC || kind !== 'change' || DOC.ct === value) return;
  Object.assign(DOC, { ct: value, credit: creditOn(value), usesCredit: false, creditFor: undefined });
  for (const id of ['v_amt', 'v_proj']) follow(id);
  share([]);
}

/** Uses the amount on account, or leaves it there. The voucher pays the rest. */
export function creditChosen({ checked }: HTMLInputElement): void {
  if (!DOC) return;
  DOC.usesCredit = checked;
  const { shared = [] } = DOC;
  const documents = shared.length || !DOC.creditFor ? shared : [DOC.creditFor];
  const rest = vOpenDocs().filter(({ document }) => documents.includes(document.id));
  if (documents.length) follow('v_amt', sum(rest, ({ balance }) => balance) || '');
  share(documents);
}

/** Applies the amount to the oldest documents first; without an amount, all of them are paid, at first with what is on account. */
export function autoApply(): void {
  if (!vn('v_amt') && DOC?.credit) Object.assign(DOC, { usesCredit: true, creditFor: undefined });
  const open = vOpenDocs();
  if (!vn('v_amt')) propose('v_amt', sum(open, ({ balance }) => balance) || '');
  share(open.map(({ document }) => document.id));
}
