import { type Html, html } from '../../kernel/html.ts';
import { operation } from '../../kernel/operation.ts';
import { DOC, type EditedDocument, S, setDOC } from '../../kernel/state.ts';
import { L, listed, ltr, nm } from '../../kernel/texts.ts';
import { addDays, todayISO } from '../../ledger/dates.ts';
import { approveBill, sameReference, saveBill } from '../../ledger/documents/bills.ts';
import { dueFor } from '../../ledger/documents/due-date.ts';
import { contact, item, project, role, stockDoc } from '../../ledger/lookups.ts';
import { fmt, fmtQ, r2, roundTo, sum, sumQty } from '../../ledger/money.ts';
import { invAccounts } from '../../ledger/posting/item-accounts.ts';
import { lineCalc } from '../../ledger/posting/lines.ts';
import { usualTax } from '../../ledger/posting/usual-tax.ts';
import type { Bill, BillLine, StockDoc } from '../../ledger/records.ts';
import { billedItem, goodsLines, hasAllPieces, unreceived } from '../../ledger/stock/awaited-goods.ts';
import { unbilledDocs } from '../../ledger/stock/stock.ts';
import { askPlace, asksFirst, closeButton, openModal } from '../../shell/dialog.ts';
import { fld, follow, inp, type Option, put, v } from '../../shell/fields.ts';
import { OPT, recordSel } from '../../shell/options.ts';
import { act, type Field } from '../../shell/registries.ts';
import { gate } from '../../tenancy/approvals/approvals.ts';
import { bookedLines, enteredLines, enteredPrices } from '../currencies/currencies.ts';
import { withDateQuestion } from '../date-question.ts';
import { partyChoice } from '../first-party.ts';
import { linesTotal } from '../lines/line-columns.ts';
import { blankLine } from '../lines/line-kinds.ts';
import { cleanLines, linesBox, redrawLines } from '../lines/lines.ts';
import { checkLoadPressed, dropLoaded, loadField, redrawSource, takeLines } from '../lines/load-lines.ts';
import { changeParty } from '../party-change.ts';
import { EDITOR_FIELDS, finishDraft } from '../places.ts';

/** The editor of supplier bills. */

/** The goods receipts that the bill may still take over. */
const RECEIPTS = {
  link: 'grn',
  id: 'b_grn',
  documents: ({ id, ct }: EditedDocument): Option[] =>
    S.stockDocs
      .filter((receipt) => receipt.kind === 'grn' && receipt.status === 'posted')
      .filter((receipt) => !receipt.billed || receipt.billed === id)
      .filter((receipt) => !ct || receipt.ct === ct)
      .map((receipt) => [receipt.id, `${receipt.no} · ${fmt(receipt.total)}`]),
} as const;

/** The due date by the terms of the supplier; until one is chosen, in 30 days. */
export function billDue(supplierId: string | undefined, date: string): string {
  const supplier = contact(supplierId);
  return supplier ? dueFor(supplier, date) : addDays(date || todayISO(), 30);
}

/** The lines of a goods receipt as a bill clears them. By their item, the bill's price is compared with what the receipt cost. */
export const linesOfReceipt = operation('linesOfReceipt', (receipt: Readonly<StockDoc>): BillLine[] =>
  receipt.lines.map((line) => ({
    desc: `${nm(item(line.item))} (${receipt.no})`,
    item: line.item,
    acc: role('grni'),
    qty: line.qty,
    price: line.cost ?? 0,
    tax: usualTax(line, receipt.ct),
    proj: '',
    asset: false,
  })),
);

function editorBody(record: Partial<Bill>): Html {
  const choice = (suppliers: Option[]) => recordSel('b_ct', suppliers, record.ct, contact, { ph: '—', on: 'billct' });
  const projects = recordSel('b_proj', OPT.projects(), record.proj, project, { ph: '—' });
  const { date = '', due } = record;
  const follows = due === billDue(record.ct, date);
  return html`
    <div class="fgrid">
      ${fld(L('المورد', 'Supplier'), partyChoice('supplier', choice), 'span2', true)}
      ${fld(L('رقم فاتورة المورد', 'Supplier invoice no.'), inp('b_ref', record.supRef, { ltr: true }))}
      ${fld(L('التاريخ', 'Date'), inp('b_date', date, { type: 'date', on: 'billdate' }), '', true)}
      ${fld(L('تاريخ الاستحقاق', 'Due date'), inp('b_due', due, { type: 'date', follows }))}
      ${fld(L('المشروع', 'Project'), projects)}
      ${loadField(L('من سند استلام', 'From goods receipt'), RECEIPTS)}
      ${EDITOR_FIELDS('bill', record)}
    </div>
    ${linesBox()}
    <p class="hint">
      ${L(
        'البضاعة تدخل المخزون بسند استلام وليس بالفاتورة. إذا وصلت فسجّل سند الاستلام أولاً ثم حمّله هنا في «من سند استلام». وإذا لم تصل فاختر حساب المخزون، ثم اضغط «استلام البضاعة» في الفاتورة عند وصولها.',
        'Goods come into stock with a goods receipt, not with the bill. If they are here, record the receipt first and load it under "From goods receipt". If not, choose the inventory account and press "Receive goods" on the bill when they arrive.',
      )}
    </p>
    <p class="hint">
      ${L(
        'لتسجيل أصل ثابت: فعّل خانة "أصل ثابت" واختر الفئة، وسيُنشأ الأصل في السجل تلقائياً عند الاعتماد.',
        'To capitalise an asset: tick "Fixed asset" and pick a category. The asset is added to the register when the bill is approved.',
      )}
    </p>
    ${askPlace}
  `;
}

/** Opens the editor on a copy of the record. */
export const billEditor = operation('billEditor', (record: Partial<Bill>): void => {
  const { lines: _lines, fc: _fc, ...fields } = record;
  const doc = { ...structuredClone(fields), kind: 'bill', lk: 'bill', ...enteredLines(record) } as EditedDocument;
  if (!doc.lines.length) doc.lines = [blankLine('bill', doc.ct)];
  setDOC(doc);
  openModal({
    cls: 'wide',
    att: ['bill', record.id ?? null],
    title: record.id ? L('تعديل فاتورة مورد', 'Edit supplier bill') : L('فاتورة مورد جديدة', 'New supplier bill'),
    body: editorBody(record),
    foot: html`
      <button class="btn primary" data-a="billsave" data-v="approve">${L('حفظ واعتماد', 'Save & approve')}</button>
      <button class="btn" data-a="billsave">${L('حفظ كمسودة', 'Save as draft')}</button>
      ${closeButton()}
    `,
  });
});

/** The due date follows the supplier and the date. */
const followTerms = (): void => follow('b_due', billDue(DOC?.ct, v('b_date')));

function chooseSupplier(ct: string): void {
  changeParty(ct);
  followTerms();
  redrawSource(RECEIPTS);
}

export const supplierChosen = ({ value }: Field): void => chooseSupplier(value);

export function dateChanged(_field: Field, _argument: string, kind: 'input' | 'change'): void {
  if (kind === 'change') followTerms();
}

const netOf = (lines: readonly BillLine[]): number => linesTotal(lines).net;

/** Spreads an amount over received goods, by their cost. */
function spreadOver(goods: readonly BillLine[], amount: number): BillLine[] {
  let [left, cost] = [amount, netOf(goods)];
  return goods.map((line) => {
    const own = netOf([line]);
    const share = own && r2((left * own) / cost);
    left -= share;
    cost -= own;
    return { ...line, price: roundTo(share / line.qty, 1e8) };
  });
}

/** The typed line for received goods. It has their quantity, and names their item or something unknown at about their price. */
function typedFor({ item, qty, price }: BillLine, typed: readonly BillLine[]): BillLine | undefined {
  const alike = typed.filter((line) => line.qty === qty);
  return alike.find((line) => {
    const named = billedItem(line);
    if (named) return named === item;
    // The storekeeper may not have known the cost.
    return price ? isAbout(price, line.price) : alike.length === 1;
  });
}

/**
 * Received goods at the prices of a typed bill. If it is for this receipt alone, its total stays: what other lines charge, such as those in
 * cartons or one sum, is spread over the other goods.
 */
function withTypedPrices(received: readonly BillLine[], typed: readonly BillLine[], isAlone: boolean): BillLine[] {
  const left = [...typed];
  // A single line of one unit may be a sum for several goods, also under the name of one.
  const isSum = typed.length === 1 && typed[0]?.qty === 1 && received.length > 1;
  const priced = received.map((line) => {
    const isFree = !line.price && received.some(({ item, price }) => price && item === line.item);
    const own = isSum || isFree ? undefined : typedFor(line, left);
    if (!own) return line;
    left.splice(left.indexOf(own), 1);
    return { ...own, item: line.item, acc: line.acc, tax: line.tax };
  });
  if (!isAlone) return priced;
  // If nobody knew the cost of a single item, it is all that the bill charges.
  if (!netOf(priced) && new Set(received.map(({ item }) => item)).size === 1)
    return spreadOver(
      received.map((line) => ({ ...line, price: 1 })),
      netOf(left),
    );
  const others = priced.filter((line) => received.includes(line));
  if (!netOf(others)) return [...priced, ...left.map((line) => ({ ...line, acc: role('grni') }))];
  if (!isAbout(netOf(others), netOf(left))) return priced;
  return [...priced.filter((line) => !others.includes(line)), ...spreadOver(others, netOf(left))];
}

/** Takes the lines of a goods receipt into the edited bill. */
export function takeReceipt(receipt: Readonly<StockDoc>): void {
  put('b_ct', receipt.ct);
  chooseSupplier(receipt.ct ?? '');
  const doc = DOC as EditedDocument;
  const lines = doc.lines as BillLine[];
  // Goods that are here may be typed without an account.
  for (const line of lines) if (!line.acc && receipt.lines.some(({ item }) => item === billedItem(line))) line.acc = role('grni');
  takeLines('grn', receipt.id, (others) => {
    // Lines that name an item, but no receipt, were made from an order.
    const isTyped = (line: BillLine): boolean => !!line.price && (!line.item || !!line.from) && !others.includes(line);
    const typed = goodsLines({ lines }).filter(isTyped);
    const loaded = enteredPrices(linesOfReceipt(receipt)) as BillLine[];
    // The receipt may bring charges from its purchase order.
    const received = loaded.filter(({ acc }) => acc === role('grni'));
    // Some suppliers charge no VAT.
    const [chosen] = typed.every((line) => line.tax !== usualTax(line, doc.ct)) ? typed : [];
    if (chosen) for (const line of received) line.tax = chosen.tax;
    // If the bill is for two receipts, its total is nearer to both than to this one alone.
    const more = (doc.fc?.rate ?? 1) * netOf(typed) - receipt.total;
    const isAlone = unbilledDocs('grn').every(
      ({ id, ct, total }) => id === receipt.id || ct !== receipt.ct || !total || more < total / 2,
    );
    return [...withTypedPrices(received, typed, isAlone), ...loaded.filter((line) => !received.includes(line))];
  });
  redrawSource(RECEIPTS);
  redrawLines();
}

export function loadReceipt(): void {
  const receipt = stockDoc(v('b_grn'));
  if (receipt && DOC) takeReceipt(receipt);
}

/** The bill of another supplier can't clear the received goods either: its lines need an account of their own. */
export function dropReceipt(doc: EditedDocument): string | undefined {
  const dropped = dropLoaded(doc, 'grn');
  if (dropped) for (const line of doc.lines) if (line.acc === role('grni')) line.acc = '';
  return dropped;
}

/** Approves a draft, or files the request for it. */
export function approveDraft(draft: Readonly<Bill>): unknown {
  const reference = draft.supRef ? ` (${draft.supRef})` : '';
  const description = `${L('فاتورة مورد', 'Supplier bill')} · ${nm(contact(draft.ct))}${reference}`;
  return gate('bills', draft, description, () => approveBill(draft.id));
}

/** The fields of the editor, without the lines. */
function editedFields() {
  const doc = DOC as EditedDocument;
  return {
    ...(doc.id && { id: doc.id }),
    ct: v('b_ct'),
    supRef: v('b_ref'),
    date: v('b_date'),
    due: v('b_due'),
    proj: v('b_proj'),
    grn: doc.grn,
  };
}

function saveDraft(): Bill {
  checkLoadPressed();
  const { lines, fc } = bookedLines('bill');
  return saveBill({ ...editedFields(), lines: lines as BillLine[], fc });
}

/** The question about a bill that seems to be entered already. */
function duplicateQuestion(bill: Pick<Bill, 'ct' | 'supRef'> & { id?: string }): string | undefined {
  const same = sameReference(bill);
  if (!same) return undefined;
  const name = same.no || L('مسودة', 'a draft');
  return L(
    `رقم فاتورة المورد هذا مسجل من قبل (${ltr(name)}، ${ltr(same.date)}). هل هذه فاتورة أخرى؟`,
    `This supplier invoice number is already entered (${name}, ${same.date}). Is this another bill?`,
  );
}

/** From this share of a receipt on, in pieces or value, a bill is for all its goods: some may be free or broken, and prices lower. */
const WHOLE = 0.8;

/** The question about a bill for a part of its receipt. A receipt takes one bill: with a second one, the rest would be received again. */
export function partQuestion({ grn, lines }: Pick<Bill, 'grn' | 'lines'>, rate = 1): string | undefined {
  const receipt = stockDoc(grn);
  if (!receipt) return undefined;
  const goods = goodsLines({ lines }, [role('grni')]);
  const [billed, received] = [sumQty(goods), sumQty(receipt.lines)];
  // One line may stand for all goods, and a carton for its pieces.
  const value = rate * sum(goods, (line) => lineCalc(line).net);
  if (!billed || billed >= WHOLE * received || (receipt.total && value >= WHOLE * receipt.total)) return undefined;
  const [part, all, no] = [fmtQ(billed), fmtQ(received), receipt.no];
  return L(
    `في الفاتورة ${part} من ${all} قطعة استُلمت بالسند ${ltr(no)}. إذا كان للباقي فاتورة أخرى فأدخل أولاً سند استلام لكل فاتورة ثم ألغِ ${ltr(no)}، وإلا دخل الباقي المخزون مرتين. هل هي الفاتورة الوحيدة؟`,
    `This bill charges ${part} of the ${all} pieces received with ${no}. If another bill follows for the rest, first enter a receipt for each bill and cancel ${no}, or the rest comes into stock twice. Is this the only bill?`,
  );
}

/** By which part a bill may differ from its receipt: prices change, and some receipts are entered with VAT. */
const DIFFERENT = 0.25;

/** For how many days a receipt may wait for its bill. Those of goods that were paid in cash never get one. */
const LATE = 90;

const isAbout = (received: number, billed: number): boolean => Math.abs(received - billed) <= DIFFERENT * billed;

/**
 * The receipts without a bill that may hold the goods of a typed one: by their items, or by their value if it names them otherwise. It
 * may count boxes.
 */
function receivedBefore(
  { ct, date }: Pick<Bill, 'ct' | 'date'>,
  goods: readonly BillLine[],
  value: number,
): Readonly<StockDoc>[] {
  // Storekeepers may not know the cost: then the pieces are compared.
  const isFor = (receipts: readonly Readonly<StockDoc>[]): boolean => {
    const received = sum(receipts, ({ total }) => total);
    const pieces = sumQty(receipts.flatMap(({ lines }) => lines));
    return received ? isAbout(received, value) : isAbout(pieces, sumQty(goods));
  };
  const since = addDays(date, -LATE);
  // Other goods without a cost are samples.
  const receipts = unbilledDocs('grn').filter(
    (receipt) => receipt.ct === ct && receipt.date >= since && (receipt.total > 0 || isFor([receipt])),
  );
  const items = goods.map(billedItem);
  const named = receipts.filter(({ lines }) => lines.some(({ item }) => items.includes(item)));
  if (!named.length && items.every(Boolean)) return [];
  const likely = named.length ? named : receipts;
  const alone = likely.filter((receipt) => isFor([receipt]));
  // The bill of a month is often typed when goods of the next one are here, too.
  return alone.length ? alone : ([likely.filter((receipt) => receipt.date <= date), likely].find(isFor) ?? []);
}

/** The question about a typed bill whose goods are in stock already: on an inventory account, they would count twice. */
export function receivedQuestion(bill: Pick<Bill, 'ct' | 'date' | 'grn' | 'lines'>, rate = 1): string | undefined {
  const { grn, lines } = bill;
  const goods = grn ? [] : goodsLines({ lines }, invAccounts()).filter(({ from }) => !from);
  const value = rate * sum(goods, (line) => lineCalc(line).net);
  const receipts = value > 0 ? receivedBefore(bill, goods, value) : [];
  if (!receipts.length) return undefined;
  const numbers = listed(receipts.map(({ no }) => ltr(no)));
  return L(
    `لهذا المورد بضاعة دخلت المخزون بلا فاتورة: ${numbers}. إذا كانت هذه فاتورتها فحمّل السند فيها من خانة «من سند استلام»، وإلا حُسبت البضاعة مرتين. هل هذه الفاتورة لبضاعة أخرى؟`,
    `Goods of this supplier are in stock without a bill: ${numbers}. If this is their bill, load the receipt into it under "From goods receipt", or the goods count twice. Is this bill for other goods?`,
  );
}

type AskedBill = Pick<Bill, 'ct' | 'supRef' | 'date' | 'grn' | 'lines'> & { id?: string };

/**
 * Asks before a bill is approved that seems to be entered already, to be for a part of its receipt or for goods that are in stock, or to
 * have got the wrong year.
 */
export function asksAboutBill(bill: AskedBill, button: HTMLElement, rate?: number): boolean {
  const question = [duplicateQuestion(bill), partQuestion(bill, rate), receivedQuestion(bill, rate)].filter(Boolean).join(' ');
  return asksFirst(button, withDateQuestion(bill.date, question), L('نعم، اعتمدها', 'Yes, approve it'));
}

export function saveEdited(button: HTMLElement): void {
  const andApprove = button.dataset['v'] === 'approve';
  const entered = { ...editedFields(), lines: cleanLines('bill') as BillLine[] };
  if (andApprove && asksAboutBill(entered, button, DOC?.fc?.rate)) return;
  const done = L('تم اعتماد الفاتورة وترحيلها', 'Bill approved and posted');
  const saved = finishDraft('bill', saveDraft, andApprove ? [approveDraft, done] : undefined);
  // The bill then offers to receive its goods.
  if (saved && unreceived(saved) && !hasAllPieces(saved)) act('billview', { id: saved.id });
}
