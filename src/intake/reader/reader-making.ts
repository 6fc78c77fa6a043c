/*
 * Turns the proposal read from a document into a draft sale or bill, and ties the two together
 * through the document's `out`. `saveMade` comes first: it checks the proposal, finds or adds the
 * party, saves the record and writes its id to `out`. `finishMade` then finds that record through
 * `madeFrom`, issues or approves it if asked, and marks the document done. Until then `saveMade`
 * may run again, and `earlierDraft` makes it reuse the record instead of leaving a second one.
 */
import { hashOf } from '../../cloud/merging/hash.rules.ts';
import { approveDraft } from '../../documents/bills/bill-editor.ts';
import { issueDraft } from '../../documents/sales/sale-editor.ts';
import { keep } from '../../kernel/atomic.ts';
import { nowISO } from '../../kernel/clock.ts';
import { S } from '../../kernel/state.ts';
import { fail, L } from '../../kernel/texts.ts';
import { audit } from '../../ledger/audit.ts';
import { vatCheck, vatNumber } from '../../ledger/countries.ts';
import { addDays } from '../../ledger/dates.ts';
import { deleteBill, saveBill } from '../../ledger/documents/bills.ts';
import { bookedPrice, fxRate } from '../../ledger/documents/exchange.ts';
import { deleteSale, saveSale } from '../../ledger/documents/sales.ts';
import { assetCat, bill, contact, openBooks, role, sale } from '../../ledger/lookups.ts';
import { nextCode } from '../../ledger/numbers.ts';
import type { Bill, BillLine, Contact, Sale, SaleLine } from '../../ledger/records.ts';
import { cur } from '../../shell/cells.ts';
import { can, withoutRight } from '../../tenancy/rights.ts';
import { type AiDocument, type AiDraft, type AiDraftLine, recordedAlready } from './reader.rules.ts';
import { recordedBill } from './reader-checks.ts';
import { currencyOf, noRate } from './reader-currency.ts';

/** Makes bills and invoices from documents that were read. */

export const aiDoc = (id: string | undefined): Readonly<AiDocument> | undefined => openBooks.find('aiDocs', id ?? '');

/** The bill or invoice that was made from a document. */
export const madeFrom = ({ out }: Readonly<AiDocument>): Readonly<Bill | Sale> | undefined =>
  out?.t === 'sale' ? sale(out.id) : bill(out?.id);

/**
 * Days. A new supplier gets these terms, and a bill falls back on them when its contact has none.
 */
const SUPPLIER_TERMS = 30;

const kindOf = ({ dir }: AiDraft): Contact['kind'] => (dir === 'sale' ? 'customer' : 'supplier');

/** The id of a new party, from its VAT number, else its name: two people who read documents of one supplier add it once. */
const newPartyId = (draft: AiDraft): string =>
  `AI${hashOf([kindOf(draft), vatNumber(draft.pvat) || draft.pname.trim().toLowerCase()]).replace(':', '-')}`;

/**
 * The name and VAT number are checked before anything is pushed. Codes count within one kind, so
 * customers (C-) and suppliers (S-) have separate sequences.
 */
function addParty(draft: AiDraft): string {
  const kind = kindOf(draft);
  const name = draft.pname.trim();
  if (!name) fail(`أدخل اسم ${kind === 'customer' ? 'العميل' : 'المورد'}`, `Enter the ${kind} name`);
  vatCheck(draft.pvat);
  const party: Contact = {
    id: newPartyId(draft),
    kind,
    code: nextCode(
      S.contacts.filter((known) => known.kind === kind),
      kind === 'customer' ? 'C-' : 'S-',
    ),
    ar: name,
    en: '',
    vat: vatNumber(draft.pvat),
    terms: kind === 'customer' ? S.settings.paymentTerms : SUPPLIER_TERMS,
    active: true,
    aiNew: true,
  };
  // Records are read as `Readonly`; `keep` gives the form that may be changed.
  keep(S.contacts).push(party);
  audit('create', `${kind} (from AI document)`, party.code);
  return party.id;
}

/**
 * Fills the gaps of a line: a blank description with quantity 0 and price 50 becomes '—', 1 and
 * 50, taxed 'S'. The key `withVat` is left out altogether unless it is set.
 */
function lineFields({ desc, qty, price, tax, withVat }: AiDraftLine) {
  const fields = { desc: desc.trim() || '—', qty: qty || 1, price: price || 0, disc: 0, tax: tax || 'S', proj: '' };
  return { ...fields, ...(withVat && { withVat }) };
}

const saleLine = (line: AiDraftLine): SaleLine => ({ ...lineFields(line), acc: line.acc || role('service_rev') });

function billLine(line: AiDraftLine, { cat }: AiDraft): BillLine {
  const fields = { ...lineFields(line), acc: line.acc || role('misc_exp'), asset: line.asset };
  // The line's own category goes before the one of the whole draft. Without a match the line keeps
  // its `asset` mark but gets neither `assetCat` nor `life`.
  const category = line.asset ? assetCat(line.cat || cat) : undefined;
  return category ? { ...fields, assetCat: category.id, life: category.life } : fields;
}

/** The draft that an earlier try has left. One for the other direction is deleted. */
function earlierDraft(document: Readonly<AiDocument>, type: 'sale' | 'bill'): { id: string } | undefined {
  const made = madeFrom(document);
  if (!made || !document.out) return undefined;
  // Only a plain draft may be replaced. A record that has moved on, or has a request pending,
  // stops the save.
  if (made.status !== 'draft' || made.pending)
    fail('أُنشئ مستند من هذا الملف من قبل', 'A document was already created from this file');
  if (document.out.t === type) return { id: made.id };
  // The direction was turned since the last try, so the old record goes before `out` is pointed at
  // a new one.
  (type === 'sale' ? deleteBill : deleteSale)(made.id);
  return undefined;
}

/** Saves a bill or an invoice as a draft. The document keeps the proposal that it was made of. */
export function saveMade(document: Readonly<AiDocument>, proposed: AiDraft): void {
  if (document.status === 'done') fail('أُنشئ مستند من هذا الملف من قبل', 'A document was already created from this file');
  const isSale = proposed.dir === 'sale';
  if (isSale && !can('sales.create'))
    fail(...withoutRight('لا تملك صلاحية إنشاء هذا المستند', 'You do not have permission to create this document'));
  // A line needs a description or a price to count. One with only a quantity of 3 is dropped, as
  // are the blank rows of the review.
  const lines = proposed.lines.filter(({ desc, price }) => desc.trim() || price);
  if (!lines.length) fail('أضف بنداً واحداً على الأقل', 'Add at least one line');
  const no = proposed.no.trim();
  // Somebody may have added the party since the proposal was made.
  const known = contact(proposed.ct) ?? contact(newPartyId(proposed));
  // Needs a number and a party already in the books: a supplier about to be added can't have an
  // earlier bill.
  if (!isSale && no && known && recordedBill(known.id, no, document)) fail(...recordedAlready(no));

  const currency = currencyOf(document, proposed);
  // A missing or zero rate ends the save here, before a party is added.
  const rate = fxRate(currency, proposed.date) || fail(...noRate(currency));

  // The draft now carries the party's id and is stored that way, so a later try finds the party
  // instead of adding it.
  const draft = { ...proposed, ct: known?.id ?? addParty(proposed) };
  const { ct, date, due } = draft;
  const common = { ...earlierDraft(document, isSale ? 'sale' : 'bill'), ct, date, aiDoc: document.id, proj: '' };
  // `lines` holds the prices converted at the rate. The lines as entered are kept beside them,
  // under `fc`, only when the currency differs from that of the books.
  const booked = <Line extends { price: number }>(entered: Line[]) => ({
    lines: entered.map((line) => ({ ...line, price: bookedPrice(line.price, rate) })),
    ...(currency !== cur() && { fc: { cur: currency, rate, lines: entered } }),
  });
  // Without a due date an invoice is due on its own date, while a bill adds the supplier's terms:
  // 1 March with 30 days gives 31 March. Terms of 0 are kept, since only missing ones fall back.
  const made = isSale
    ? saveSale({ ...common, kind: 'inv', ref: no, due: due || date, ...booked(lines.map(saleLine)) })
    : saveBill({
        ...common,
        supRef: no,
        due: due || addDays(date, contact(ct)?.terms ?? SUPPLIER_TERMS),
        ...booked(lines.map((line) => billLine(line, draft))),
      });
  // The number stays empty, and the status unchanged, until `finishMade` fills them in.
  Object.assign(keep(document), { dr: draft, out: { t: isSale ? 'sale' : 'bill', id: made.id, no: '' } });
}

/** Ends the work on a document. With `approve`, its bill is approved or its invoice issued, or the request for it filed. */
export function finishMade(document: Readonly<AiDocument>, approve: boolean): void {
  const { out } = document;
  const made = madeFrom(document);
  if (!out || !made) fail('المستند غير موجود', 'Document not found');
  // `kind` tells the two apart: `saveMade` sets it on sales and not on bills.
  if (approve) 'kind' in made ? issueDraft(made) : approveDraft(made);
  // The number is read only after the step above has run. Once the status is 'done', `saveMade`
  // refuses the document and a new reading no longer changes it.
  Object.assign(keep(document), { status: 'done', doneAt: nowISO(), out: { ...out, no: made.no } });
  audit('ai', `document → ${out.t}`, document.name);
}

/** What the user is told about it. */
export const madeText = ({ dir }: AiDraft): string =>
  dir === 'sale' ? L('أُنشئت فاتورة المبيعات', 'Sales invoice created') : L('أُنشئت فاتورة المورد', 'Supplier bill created');
