import { type Html, html } from '../../kernel/html.ts';
import { operation } from '../../kernel/operation.ts';
import { DOC, type EditedDocument, S, setDOC } from '../../kernel/state.ts';
import { L, nm } from '../../kernel/texts.ts';
import { todayISO } from '../../ledger/dates.ts';
import { bill, contact, project, role, sale, stockDoc } from '../../ledger/lookups.ts';
import { r4 } from '../../ledger/money.ts';
import { lineCalc } from '../../ledger/posting/lines.ts';
import { openDate } from '../../ledger/posting/posting.ts';
import type { Bill, Sale, StockDoc, StockDocLine, StockKind } from '../../ledger/records.ts';
import {
  billedItem,
  goodsLines,
  goodsOf,
  undelivered,
  undeliveredInvoices,
  unreceived,
} from '../../ledger/stock/awaited-goods.ts';
import { RETURNED_WITH, returnable } from '../../ledger/stock/returned-goods.ts';
import { countedAgainst, itemQty, postStockDoc, type StockInput, stockMap, withCost } from '../../ledger/stock/stock.ts';
import { askPlace, asksFirst, closeButton, openModal } from '../../shell/dialog.ts';
import { fld, follow, inp, type Option, put, sel, v } from '../../shell/fields.ts';
import { OPT, recordSel } from '../../shell/options.ts';
import { gate } from '../../tenancy/approvals/approvals.ts';
import { withDateQuestion } from '../date-question.ts';
import { partyChoice } from '../first-party.ts';
import { numberOf } from '../lines/line-columns.ts';
import { blankLine } from '../lines/line-kinds.ts';
import { cleanLines, linesBox, redrawLines } from '../lines/lines.ts';
import { checkLoadPressed, dropLoaded, loadField, redrawSource } from '../lines/load-lines.ts';
import { changeParty } from '../party-change.ts';
import { EDITOR_FIELDS, finishEditor } from '../places.ts';
import { partyName, stockName, withParty } from './stock-names.ts';
import { stockQuestion } from './stock-questions.ts';

/** The editor of stock documents. They have no draft: what is saved is posted. */

const issueCost = (): string =>
  S.settings.costing === 'fifo' ? L('بتكلفة الوارد أولاً', 'first-in, first-out cost') : L('بمتوسط التكلفة', 'average cost');

const HINTS: Record<StockKind, () => string> = {
  grn: () =>
    L(
      'السند يُدخل البضاعة المخزون. إذا سُجلت فاتورتها من قبل فاخترها في «من فاتورة مورد»، وإلا فأنشئ الفاتورة لاحقاً من هذا السند.',
      'The receipt brings the goods into stock. If their bill is already entered, choose it under "From bill"; otherwise create the bill from this receipt later.',
    ),
  dn: () =>
    L(
      `يُخرج المخزون ${issueCost()} ويُحمّل تكلفة البضاعة المباعة. إذا صدرت الفاتورة من قبل فاخترها في «من فاتورة مبيعات»، وإلا فأصدرها لاحقاً من هذا السند.`,
      `Issues stock at ${issueCost()} and posts cost of goods sold. If the invoice is already issued, choose it under "From invoice"; otherwise create it from this delivery later.`,
    ),
  trn: () =>
    L(
      'التحويل بين المستودعات لا يُنشئ قيداً محاسبياً ويحافظ على التكلفة.',
      'Transfers between warehouses keep cost and create no journal entry.',
    ),
  adj: () =>
    L(
      `أدخل الكمية بالموجب للزيادة وبالسالب للعجز. الزيادة تُقيّم بالتكلفة المدخلة والعجز ${issueCost()}.`,
      `Enter positive quantities for surplus and negative for shortage. Surplus uses the cost you enter; shortage uses ${issueCost()}.`,
    ),
};

const returnHint = ({ lines = [] }: StockSeed): string =>
  lines.every(({ dn }) => dn)
    ? L(
        'ترجع البضاعة إلى المخزون بالتكلفة التي خرجت بها مع ما وُزّع عليها بعد ذلك من تكاليف الاستيراد، وتنقص بها تكلفة البضاعة المباعة.',
        'The goods come back into stock at the cost at which they left, with import costs allocated since, out of the cost of goods sold.',
      )
    : L(
        'بضاعة ليست في فاتورة الإشعار، أو بيعت قبل بدء دفاترك هنا، ترجع إلى المخزون بتكلفتها الحالية، وتنقص بها تكلفة البضاعة المباعة.',
        "Goods that aren't on the credited invoice, or were sold before your books here began, come back into stock at their present cost, out of the cost of goods sold.",
      );

/** What an order, a count or a refused request fills in when it opens the editor. */
export type StockSeed = Partial<
  Pick<EditedDocument, 'ct' | 'wh' | 'lines' | 'memo' | 'date' | 'proj' | 'again' | 'invoiced' | 'billed' | 'creditNote'> &
    Pick<StockDoc, 'wh2' | 'adjAcc'>
>;

const named = (document: Readonly<Sale | Bill>): Option => [document.id, `${document.no} · ${document.date}`];

/** The invoices whose goods haven't left yet, for a delivery; the bills whose goods haven't come in, for a receipt. */
const OWNERS = {
  dn: {
    link: 'invoiced',
    id: 's_invoiced',
    documents: ({ ct }: EditedDocument): Option[] =>
      undeliveredInvoices()
        .filter((invoice) => !ct || invoice.ct === ct)
        .map(named),
  },
  grn: {
    link: 'billed',
    id: 's_billed',
    documents: ({ ct }: EditedDocument): Option[] =>
      S.bills.filter((bill) => (!ct || bill.ct === ct) && unreceived(bill) > 0).map(named),
  },
} as const;

const ownerField = (kind: 'dn' | 'grn'): Html =>
  loadField(kind === 'dn' ? L('من فاتورة مبيعات', 'From invoice') : L('من فاتورة مورد', 'From bill'), OWNERS[kind]);

/** The day of a document, as long as its period is open: the cost of goods belongs to the month of their sale. */
const dayOf = (date: string): string => (openDate(date) === date ? date : todayISO());

/** The goods of an invoice that are still to be delivered, on its day unless they came in later. */
export function deliveryOf(invoice: Readonly<Sale>): StockSeed {
  const goods = undelivered(invoice);
  const stock = stockMap(invoice.date);
  const wasThere = goods.every(({ item, qty }) => (stock.get(item)?.qty ?? 0) >= qty);
  return {
    ct: invoice.ct,
    proj: invoice.proj,
    date: wasThere ? dayOf(invoice.date) : todayISO(),
    invoiced: invoice.id,
    lines: goods.map((line) => ({ ...blankLine('dn'), ...line })),
  };
}

/**
 * The goods of a credit note that come back into the warehouse that delivered them, out of the cost of its project. Of a part of
 * the units somebody has to say which ones.
 */
export const returnOf = (note: Readonly<Sale>): StockSeed => {
  const lines = returnable(note);
  const delivery = stockDoc(lines.find(({ dn }) => dn)?.dn);
  const left = lines.map(({ dn }) => stockDoc(dn)?.date ?? '');
  return {
    date: dayOf([note.date, ...left].sort().at(-1) ?? note.date),
    ...(delivery && { wh: delivery.wh, proj: delivery.proj }),
    creditNote: note.id,
    memo: L(...RETURNED_WITH) + note.no,
    lines: lines
      .map((line) => withCost(line, note.id))
      .map(({ item, qty, cost, dn, lot, exp, sns }) => ({
        ...blankLine('adj'),
        item,
        qty,
        cost,
        dn,
        ...(lot && { lot, exp }),
        ...(sns?.length === qty && { sns: [...sns] }),
      })),
  };
};

/**
 * The goods of a bill that are still to come in, at their net cost. Received items that it doesn't name belong to its line without an item,
 * or to the one with their cost if there are several. They count by value: the bill may have cartons or tons, and the receipt pieces.
 */
export function receiptOfBill(bill: Readonly<Bill>): StockSeed {
  const goods = goodsLines(bill).map((line) => {
    const cost = r4(lineCalc(line).net / line.qty);
    return { item: billedItem(line), qty: line.qty, cost };
  });
  const named = goods.flatMap(({ item }) => item || []);
  const isClear = goods.length - named.length === 1;
  const keyOf = ({ item, cost }: StockDocLine): string => (named.includes(item) ? item : isClear ? '' : String(cost));
  const unitOf = ({ item, cost = 0 }: StockDocLine): number => (named.includes(item) ? 1 : cost);
  const received = new Map<string, number>();
  const add = (key: string, amount: number): unknown => received.set(key, (received.get(key) ?? 0) + amount);
  for (const line of goodsOf(bill.id).flatMap(({ lines }) => lines)) add(keyOf(line), line.qty * unitOf(line));
  const lines = goods.map((line) => {
    const [key, unit] = [keyOf(line), unitOf(line)];
    const here = Math.min(line.qty, unit && (received.get(key) ?? 0) / unit);
    add(key, -here * unit);
    const left = r4(line.qty - here);
    // One unit may be a sum for everything.
    const qty = !line.item && line.qty === 1 ? Math.ceil(left) : left;
    return { ...blankLine('grn'), item: line.item, qty, cost: r4((line.cost * left) / qty) };
  });
  return { ct: bill.ct, billed: bill.id, lines: lines.filter(({ qty }) => qty > 0) };
}

/** Takes over the lines of the chosen invoice or bill. */
export function loadGoods(): void {
  const doc = DOC as EditedDocument;
  const id = v(OWNERS[doc.kind as 'dn' | 'grn'].id);
  const [invoice, billed] = [sale(id), bill(id)];
  const seed = invoice ? deliveryOf(invoice) : billed && receiptOfBill(billed);
  if (!seed) return;
  const { ct = '', proj, date, ...goods } = seed;
  Object.assign(doc, goods);
  put('s_ct', ct);
  if (date && v('s_date') === todayISO()) put('s_date', date);
  if (proj) put('s_proj', proj);
  chooseParty(ct);
  redrawLines();
}

export function chooseParty(ct: string): void {
  const { kind } = DOC as EditedDocument;
  changeParty(ct);
  if (kind === 'dn' || kind === 'grn') redrawSource(OWNERS[kind]);
}

/** The link to an invoice or a bill of another party is dropped. */
export const dropOwner = (doc: EditedDocument): string | undefined => dropLoaded(doc, 'invoiced') ?? dropLoaded(doc, 'billed');

function partyField(kind: StockKind, seed: StockSeed): Html {
  const choice = (parties: Option[]) => sel('s_ct', parties, seed.ct, { ph: '—', on: 'sdct' });
  const party = partyChoice(kind === 'grn' ? 'supplier' : 'customer', choice);
  return fld(partyName(kind), party, 'span2', true);
}

function warehouseFields({ kind, wh, wh2 }: EditedDocument): Html {
  const warehouses = OPT.whs();
  const source = sel('s_wh', warehouses, wh, { on: 'sdwh' });
  if (kind !== 'trn') return fld(L('المستودع', 'Warehouse'), source, '', true);
  return html`
    ${fld(L('من مستودع', 'From warehouse'), source, '', true)}
    ${fld(L('إلى مستودع', 'To warehouse'), sel('s_wh2', warehouses, wh2, { on: 'sdwh2', ph: '—' }), '', true)}
  `;
}

/** Goods that are found may have been there when the books began. What is missing is a cost. */
const usualOffset = ({ lines }: EditedDocument): string =>
  (lines.some(({ qty }) => numberOf(qty) > 0) && countedAgainst()) || role('inv_adj');

function offsetField(doc: EditedDocument, chosen: string | undefined): Html {
  const accounts = OPT.accs((account) => ['expense', 'equity', 'revenue'].includes(account.type));
  const field = sel('s_acc', accounts, chosen ?? usualOffset(doc), { follows: !chosen });
  return fld(L('الحساب المقابل', 'Offset account'), field);
}

/** The proposed offset account of an adjustment follows its quantities. */
export function followQuantities(): void {
  if (DOC?.kind === 'adj') follow('s_acc', usualOffset(DOC));
}

/** Opens the editor of a new document. */
export const stockEditor = operation('stockEditor', (kind: StockKind, seed: StockSeed = {}): void => {
  const warehouses = OPT.whs().map(([id]) => String(id));
  const hasGoods = (wh: string): boolean => !!seed.lines?.every((line) => itemQty(line.item ?? '', wh) >= Number(line.qty ?? 0));
  const likely = (kind === 'dn' && warehouses.find(hasGoods)) || warehouses[0] || '';
  const wh = warehouses.find((id) => id === seed.wh) ?? likely;
  const wh2 = kind === 'trn' && warehouses.find((id) => id !== wh);
  const lines = seed.lines?.length ? seed.lines : [blankLine(kind)];
  const doc: EditedDocument = { kind, lk: kind, date: todayISO(), ...(wh2 && { wh2 }), ...seed, wh, lines };
  setDOC(doc);
  openModal({
    cls: 'wide',
    att: seed.again ? ['request', seed.again] : ['stock', null],
    title: stockName(kind),
    body: html`
      <div class="fgrid">
        ${withParty(kind) && partyField(kind, seed)}
        ${fld(L('التاريخ', 'Date'), inp('s_date', doc.date, { type: 'date' }), '', true)}
        ${warehouseFields(doc)}
        ${(kind === 'dn' || kind === 'adj') && fld(L('المشروع', 'Project'), recordSel('s_proj', OPT.projects(), seed.proj, project, { ph: '—' }))}
        ${kind === 'adj' && !seed.creditNote && offsetField(doc, seed.adjAcc)}
        ${fld(L('البيان', 'Memo'), inp('s_memo', seed.memo), 'span2')}
        ${(kind === 'dn' || kind === 'grn') && ownerField(kind)}
        ${EDITOR_FIELDS('stock', doc)}
      </div>
      ${linesBox()}
      <p class="hint">${seed.creditNote ? returnHint(seed) : HINTS[kind]()}</p>
      ${askPlace}
    `,
    foot: html`
      <button class="btn primary" data-a="sdsave">${L('ترحيل', 'Post')}</button>
      ${closeButton()}
    `,
  });
});

const editedLines = (kind: StockKind): StockDocLine[] =>
  cleanLines(kind).map(({ item, qty, cost, ...tracking }) => ({
    ...structuredClone(tracking),
    item: item ?? '',
    qty: Number(qty) || 0,
    cost: Number(cost) || 0,
  }));

/** The document that the editor describes. Each kind has fields of its own. */
function editedDocument(): StockInput {
  const { invoiced, billed, creditNote, ...doc } = DOC as EditedDocument;
  const kind = doc.kind as StockKind;
  const given = (field: string, id: string): Record<string, string> => (document.getElementById(id) ? { [field]: v(id) } : {});
  return {
    kind,
    date: v('s_date'),
    wh: v('s_wh'),
    memo: v('s_memo'),
    ...given('ct', 's_ct'),
    ...given('wh2', 's_wh2'),
    ...given('proj', 's_proj'),
    ...given('adjAcc', 's_acc'),
    ...(invoiced && { invoiced }),
    ...(billed && { billed }),
    ...(creditNote && { creditNote }),
    lines: editedLines(kind),
  };
}

/** Posts the document, or asks about its goods, their costs and its date first. */
export function saveEdited(button: HTMLElement): void {
  const input = editedDocument();
  const question = withDateQuestion(v('s_date'), stockQuestion(input));
  if (asksFirst(button, question, L('نعم، رحّله', 'Yes, post it'))) return;
  const save = () => {
    checkLoadPressed();
    const input = editedDocument();
    const party = nm(contact(input.ct));
    const description = stockName(input.kind) + (party ? ` · ${party}` : '');
    return gate('stockDocs', input, description, () => postStockDoc(input), 'sdagain');
  };
  finishEditor('stock', save, L('تم الترحيل', 'Posted'));
}
