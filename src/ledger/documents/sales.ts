import { append, atomic, keep } from '../../kernel/atomic.ts';
import { nowISO } from '../../kernel/clock.ts';
import { operation } from '../../kernel/operation.ts';
import { uid, uuid } from '../../kernel/random.ts';
import { S } from '../../kernel/state.ts';
import { fail, L, ltr, nm } from '../../kernel/texts.ts';
import { audit } from '../audit.ts';
import { creditedFor, isCreditedInFull } from '../balances/credited.ts';
import { todayISO } from '../dates.ts';
import { groupedBy } from '../groups.ts';
import { contact, openBooks, role, sale, stockDoc } from '../lookups.ts';
import { fmt, halfUnit, r2 } from '../money.ts';
import { freeAfter, nextNo } from '../numbers.ts';
import { itemAccs } from '../posting/item-accounts.ts';
import { type CountedLine, checkLines, docTotals, withRates } from '../posting/lines.ts';
import { cancelDate, checkDate, postEntry } from '../posting/posting.ts';
import { saleLines } from '../posting/sale-entry.ts';
import { isOfOther } from '../posting/same-party.ts';
import type { Sale, SaleLine } from '../records.ts';
import { byDelivery, chargedStockDocs, goodsOf, linkLoaded } from '../stock/awaited-goods.ts';
import { tax } from '../taxes.ts';
import { linesLeft, toTheCent } from './credited-lines.ts';
import { offsetsOf, openState, paidFor, paymentsOf } from './settled.ts';

export type SaleInput = Partial<Omit<Sale, 'lines'>> & { ct: string; date: string; lines: SaleLine[] };

const noun = (kind: Sale['kind'] | undefined): string => (kind === 'cn' ? 'credit note' : 'invoice');

/** Creates a draft, or updates the one with the given id. */
export const saveSale = operation('saveSale', (input: SaleInput): Sale => {
  if (!contact(input.ct)) fail('اختر العميل', 'Choose a customer');
  checkDate(input.date);
  if (input.due && input.due < input.date) fail('تاريخ الاستحقاق قبل تاريخ الفاتورة', 'Due date is before the invoice date');
  let lines = input.lines.map((line) =>
    line.acc ? line : { ...line, acc: line.item ? itemAccs(line.item).rev : role('service_rev') },
  );
  checkLines(lines, true);
  lines.forEach((line, i) => {
    if (tax(line.tax).buy)
      fail(`رمز الضريبة في السطر ${i + 1} للمشتريات فقط`, `The tax code on line ${i + 1} is for purchases only`);
  });
  const credited = sale(input.orig);
  if (input.kind === 'cn' && !(credited?.kind === 'inv' && credited.status === 'issued'))
    fail('الفاتورة الأصلية غير صالحة', 'The original invoice is not valid');
  lines = input.kind === 'cn' ? creditLines(credited, lines) : byDelivery(lines);
  if (input.id) {
    const draft = sale(input.id);
    if (draft?.pending)
      fail('المستند بانتظار الاعتماد. اسحب الطلب أولاً', 'The document is awaiting approval. Withdraw the request first');
    if (draft?.status !== 'draft') fail('لا يمكن تعديل مستند صادر', 'An issued document cannot be edited');
    Object.assign(keep(draft), input, { lines });
    audit('edit', noun(draft.kind), draft.id);
    return draft;
  }
  const draft: Sale = { ...input, id: uid(), no: '', kind: input.kind ?? 'inv', status: 'draft', created: nowISO(), lines };
  append(S.sales, draft);
  audit('create', `${noun(draft.kind)} draft`, draft.id);
  return draft;
});

/** Issues a draft: gives it a number and posts its entry. After that, it can't be changed. */
export const issueSale = operation(
  'issueSale',
  (id: string): Sale =>
    atomic(() => {
      const draft = sale(id);
      if (draft?.status !== 'draft') fail('المستند ليس مسودة', 'Document is not a draft');
      checkDate(draft.date);
      checkLines(draft.lines, true);
      // Other notes may have been issued since it was saved.
      if (draft.kind === 'cn') keep(draft).lines = creditLines(sale(draft.orig), draft.lines);
      if (!(docTotals(draft).total > 0))
        fail('إجمالي المستند يجب أن يكون أكبر من صفر', 'Document total must be greater than zero');
      return draft.kind === 'cn' ? issueCreditNote(draft) : issueInvoice(draft);
    }),
);

function issueInvoice(draft: Readonly<Sale>): Sale {
  const deliveries = chargedStockDocs(draft);
  const invoice = postSale(draft, invoiceNo(draft), L('فاتورة مبيعات ', 'Sales invoice '));
  linkLoaded(invoice, deliveries);
  return invoice;
}

const numbered = groupedBy(({ no }: Readonly<Sale>) => [no]);

/** The next free number. An invoice of the previous software keeps its own, by which the customer knows it. */
function invoiceNo({ opening, ref }: Readonly<Sale>): string {
  const isFree = (no: string): boolean => !numbered(S.sales, no).some(({ kind }) => kind === 'inv');
  // An invoice may come in several parts.
  if (opening && ref) return isFree(ref) ? ref : `${ref}/${freeAfter(1, (part) => isFree(`${ref}/${part}`))}`;
  for (;;) {
    const no = nextNo(opening ? 'ob' : 'inv');
    if (isFree(no)) return no;
  }
}

/** Refuses a credit note that its invoice doesn't allow. */
function checkCredit(draft: Readonly<Sale>): void {
  const invoice = sale(draft.orig);
  if (isOfOther(draft.ct, invoice)) fail('الفاتورة الأصلية لعميل آخر', 'The original invoice belongs to another customer');
  if (invoice && draft.date < invoice.date)
    fail('تاريخ الإشعار قبل تاريخ الفاتورة', 'The credit note is dated before its invoice');
  const balance = invoice ? saleBalance(invoice) : 0;
  if (docTotals(draft).total > balance + halfUnit()) {
    const [ar, en] = receiptsToCancel(invoice);
    fail(
      `قيمة الإشعار تتجاوز الرصيد المتبقي للفاتورة (${fmt(balance)})${ar && `. ${ar}`}`,
      `Credit note exceeds the invoice balance (${fmt(balance)})${en && `. ${en}`}`,
    );
  }
}

function issueCreditNote(draft: Readonly<Sale>): Sale {
  checkCredit(draft);
  const invoice = sale(draft.orig);
  const creditNote = postSale(draft, nextNo('cn'), L('إشعار دائن ', 'Credit note '));
  if (invoice) freeDeliveries(invoice);
  return creditNote;
}

/** Posts the entry of a checked draft and marks it as issued. `title` begins the memo of the entry. */
function postSale(draft: Readonly<Sale>, no: string, title: string): Sale {
  const entry = postEntry({
    date: draft.date,
    memo: `${title}${no} · ${nm(contact(draft.ct))}`,
    ref: no,
    src: { t: 'sale', id: draft.id },
    lines: saleLines(draft, openBooks),
  });
  const issued = Object.assign(keep(draft), {
    no,
    status: 'issued',
    je: entry.id,
    issuedAt: nowISO(),
    ...(!draft.opening && taxIdentity(draft)),
    lines: withRates(draft.lines),
    ...(draft.fc && { fc: { ...draft.fc, lines: withRates(draft.fc.lines) } }),
  } satisfies Partial<Sale>);
  audit('issue', noun(draft.kind), no);
  return issued;
}

/** What the tax authority knows a document by. Invoices of the previous software were reported there. */
function taxIdentity({ uuid: own }: Readonly<Sale>): Pick<Sale, 'icv' | 'uuid'> {
  const icv = (S.seq['icv'] ?? 0) + 1;
  keep(S.seq)['icv'] = icv;
  return { icv, uuid: own || uuid() };
}

/** Allows the deliveries of an invoice to be invoiced again, or cancelled, after the invoice was credited in full. */
function freeDeliveries(invoice: Readonly<Sale>): void {
  if (!isCreditedInFull(invoice)) return;
  if (invoice.part) keep(invoice).part = false;
  for (const delivery of goodsOf(invoice.id)) {
    Object.assign(keep(delivery), { credited: invoice.id });
    delete keep(delivery).invoiced;
  }
  // Others may have charged parts of its delivery, whose rest was then given up.
  const shared = stockDoc(invoice.dn);
  if (shared && sale(shared.invoiced)?.part) delete keep(shared).invoiced;
}

export const deleteSale = operation('deleteSale', (id: string): void => {
  const draft = sale(id);
  if (draft?.pending) fail('المستند بانتظار الاعتماد', 'The document is awaiting approval');
  if (draft?.status !== 'draft')
    fail(
      'يمكن حذف المسودات فقط. المستندات الصادرة تُعالج بإشعار دائن',
      'Only drafts can be deleted. Issued documents are corrected with a credit note',
    );
  keep(S.sales).splice(S.sales.indexOf(draft), 1);
  audit('delete', 'sales draft', id);
});

/** The open balance of an issued invoice. Pass its total if it is known. */
export const saleBalance = (document: Sale, total?: number): number =>
  document.kind === 'inv' && document.status === 'issued'
    ? r2((total ?? docTotals(document).total) - paidFor(document.id) - creditedFor(document.id))
    : 0;

/** The state of an invoice or a credit note. `owed` is what the amount on account leaves of the balance. */
export function saleState(document: Sale, asOf: string = todayISO(), total = docTotals(document).total, owed?: number): string {
  if (document.status === 'draft') return document.pending ? 'pending' : 'draft';
  if (document.kind === 'cn') return 'issued';
  const balance = saleBalance(document, total);
  return openState(document, asOf, total, balance, owed);
}

/** What to take back before a paid invoice can be credited: amounts on account, then receipts. Empty when it has neither. */
export function receiptsToCancel(invoice: Readonly<Sale> | undefined): readonly [ar: string, en: string] {
  const numbers = paymentsOf(invoice?.id ?? '').map(({ no }) => no);
  if (offsetsOf(invoice?.id ?? '').length)
    return [
      'لرد المدفوع أعد أولاً ما خُصم من الحساب إلى حساب العميل',
      "To refund what is paid, first take back what was set against the invoice from the customer's account",
    ];
  if (!numbers.length) return ['', ''];
  return [
    `لرد المدفوع ألغِ أولاً سند القبض ${ltr(numbers.join('، '))}`,
    `To refund what is paid, first cancel receipt ${numbers.join(', ')}`,
  ];
}

/** The lines of a credit note with their amounts to the cent, after all earlier notes of the invoice. */
export const creditLines = <T extends CountedLine>(invoice: Readonly<Sale> | undefined, lines: readonly T[]): T[] =>
  invoice ? toTheCent(invoice, lines, saleBalance(invoice)) : [...lines];

/**
 * A new credit note with what is left of an invoice, for the editor. Nothing is stored. What was sold on an invoice of the previous
 * software isn't known here: its credit note has no lines yet.
 */
export function newCreditNoteFrom(id: string): SaleInput {
  const invoice = sale(id);
  if (invoice?.kind !== 'inv' || invoice.status !== 'issued') fail('اختر فاتورة صادرة', 'Choose an issued invoice');
  const balance = saleBalance(invoice);
  if (balance <= 0) {
    const [ar, en] = receiptsToCancel(invoice);
    fail(`لا يوجد رصيد متبقٍ على الفاتورة${ar && `. ${ar}`}`, `The invoice has no remaining balance${en && `. ${en}`}`);
  }
  return {
    kind: 'cn',
    orig: invoice.id,
    ct: invoice.ct,
    proj: invoice.proj ?? '',
    date: cancelDate(invoice, todayISO()),
    lines: invoice.opening ? [] : creditLines(invoice, linesLeft(invoice, balance)),
    notes: `${L('إشعار دائن على الفاتورة ', 'Credit note for invoice ')}${invoice.no}`,
  };
}
