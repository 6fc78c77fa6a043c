/*
 * Lists, edits, shows and cancels the four kinds of stock document, and draws the stock-on-hand
 * view. The editor keeps its draft in the shared DOC, so it must have been opened before a
 * warehouse change or a save is handled. Saving combines the dialog's fields with the cleaned
 * lines into one input, which passes the gate on its way to the ledger. From a posted receipt or
 * delivery the user can go on to a bill or an invoice, which opens in its own editor with the
 * lines filled in.
 */
import { type Html, html } from '../kernel/html.ts';
import { operation } from '../kernel/operation.ts';
import { slot } from '../kernel/slot.ts';
import { DOC, type EditedDocument, S, setDOC } from '../kernel/state.ts';
import { L, nm } from '../kernel/texts.ts';
import { invGL } from '../ledger/balances.ts';
import { addDays, todayISO } from '../ledger/dates.ts';
import { dueFor } from '../ledger/due-date.ts';
import { bill, contact, item, itemCat, project, role, sale, stockDoc, wh } from '../ledger/lookups.ts';
import { fmtQ, r2, r4, sum } from '../ledger/money.ts';
import type { StockDoc, StockDocLine, StockKind } from '../ledger/records.ts';
import { averageOf, avgCost, cancelStockDoc, countedValue, postStockDoc, type StockInput, stockMap } from '../ledger/stock.ts';
import { D, fact, kpis, M, pill, Q } from '../shell/cells.ts';
import { ask, askPlace, openModal } from '../shell/dialog.ts';
import { fld, inp, sel, v } from '../shell/fields.ts';
import { finish } from '../shell/guard.ts';
import { ico } from '../shell/icons.ts';
import { OPT } from '../shell/options.ts';
import { ACT, idOf, ON, VIEWS, type ViewResult } from '../shell/registries.ts';
import { fv, match, searchBox, segF, tbl } from '../shell/tables.ts';
import { gate, request } from '../tenancy/approvals.ts';
import { RTYPES } from '../tenancy/requests.rules.ts';
import { billEditor, linesOfReceipt } from './bills.ts';
import { blankLine, cleanLines, type GridLine, jeLink, linesBox, redrawLines } from './lines.ts';
import { EDITOR_FIELDS, finishEditor, VIEW_PANELS, viewFoot } from './places.ts';
import { linesOfDelivery, newestFirst, saleEditor } from './sales.ts';

/** The kind of a stock document is also its numbering key, its approval type and its kind of lines. */
const nameOf = (kind: StockKind): string => nm(RTYPES[kind]);

/** What modules say of a line under its item: lot, bins, serial numbers. */
export const STOCK_LINE_NOTE = slot<[line: StockDocLine], Html>();

/**
 * Receipts and deliveries have a supplier or customer; transfers and adjustments do not. The party
 * column, the party field and the billing state all depend on this.
 */
const withParty = (kind: StockKind): boolean => kind === 'grn' || kind === 'dn';
const partyName = (kind: StockKind): string => (kind === 'grn' ? L('المورد', 'Supplier') : L('العميل', 'Customer'));

/** Whether a receipt has been billed, a delivery invoiced. */
function followUp(d: StockDoc): Html {
  // A document that is not posted, or that has no party to bill, shows its own status in place of
  // a billing state.
  if (d.status !== 'posted' || !withParty(d.kind)) return pill(d.status);
  if (d.kind === 'grn')
    return d.billed ? pill('paid', L('مفوتر', 'Billed')) : pill('partial', L('بانتظار الفاتورة', 'Awaiting bill'));
  return d.invoiced ? pill('paid', L('مفوتر', 'Invoiced')) : pill('partial', L('بانتظار الفاتورة', 'To invoice'));
}

function stockList(kind: StockKind): ViewResult {
  // Each kind has its own key, so a search in one list does not narrow another.
  const key = `sd_${kind}`;
  const rows = newestFirst(S.stockDocs.filter((one) => one.kind === kind)).filter((one) =>
    match(key, one.no, nm(contact(one.ct)), one.memo),
  );
  // An id that matches no warehouse gives an empty code, so the cell stays blank.
  const code = (id: string | undefined): string => wh(id)?.code ?? '';
  return {
    body: html`<div class="toolbar">${searchBox(key)}</div>${tbl(
      [
        { h: L('الرقم', 'Number'), f: (d) => html`<span class="num code">${d.no}</span>` },
        { h: L('التاريخ', 'Date'), f: (d) => D(d.date) },
        ...(withParty(kind) ? [{ h: partyName(kind), f: (d: StockDoc) => html`<b>${nm(contact(d.ct))}</b>` }] : []),
        kind === 'trn'
          ? {
              h: L('من ← إلى', 'From → To'),
              f: (d) => html`<span class="num">${code(d.wh)}</span> ${L('←', '→')} <span class="num">${code(d.wh2)}</span>`,
            }
          : { h: L('المستودع', 'Warehouse'), f: (d) => html`<span class="num">${code(d.wh)}</span>` },
        {
          h: L('الأصناف', 'Items'),
          f: (d) =>
            html.join(
              d.lines.map((line) => html`${nm(item(line.item))} × <span class="num">${fmtQ(line.qty)}</span>`),
              L('، ', ', '),
            ),
        },
        { h: L('القيمة', 'Value'), n: true, f: (d) => M(d.total) },
        {
          h: kind === 'grn' ? L('الفوترة', 'Billing') : kind === 'dn' ? L('الفوترة', 'Invoicing') : L('الحالة', 'Status'),
          f: followUp,
        },
      ],
      rows,
      { click: 'sdview' },
    )}`,
    acts: html`<button class="btn primary" data-a="newsd" data-k="${kind}">${ico('plus', 16)}<span class="lbl">${nameOf(kind)}</span></button>`,
  };
}

/**
 * The texts are functions so that L runs when the editor opens and not once when the module loads.
 * The Record type makes the compiler ask for a hint whenever a kind is added.
 */
const HINTS: Record<StockKind, () => string> = {
  grn: () =>
    L(
      'القيد: من المخزون إلى بضاعة مستلمة لم تُفوتر، ويُقفل عند تسجيل فاتورة المورد من هذا السند.',
      'Posts Dr Inventory / Cr Goods received not invoiced. It clears when the supplier bill is created from this receipt.',
    ),
  dn: () =>
    L(
      'يُخرج المخزون بمتوسط التكلفة ويُحمّل تكلفة البضاعة المباعة. أصدر الفاتورة لاحقاً من خيار "من سند تسليم"',
      'Issues stock at average cost and posts cost of goods sold. Invoice it later with "From delivery note"',
    ),
  trn: () =>
    L(
      'التحويل بين المستودعات لا يُنشئ قيداً محاسبياً ويحافظ على التكلفة.',
      'Transfers between warehouses keep cost and create no journal entry.',
    ),
  adj: () =>
    L(
      'أدخل الكمية بالموجب للزيادة وبالسالب للعجز. الزيادة تُقيّم بالتكلفة المدخلة والعجز بمتوسط التكلفة.',
      'Enter positive quantities for surplus and negative for shortage. Surplus uses the cost you enter; shortage uses average cost.',
    ),
};

/** What an order, a count or a refused request fills in when it opens the editor. */
export type StockSeed = Partial<
  Pick<EditedDocument, 'ct' | 'wh' | 'lines' | 'memo' | 'date' | 'proj'> & Pick<StockDoc, 'wh2' | 'adjAcc'>
>;

/** Opens the editor of a new document. */
export const stockEditor = operation('stockEditor', (kind: StockKind, seed: StockSeed = {}): void => {
  // Options come as pairs with the id first, which is what the two warehouse defaults below read.
  const stores = OPT.whs();
  const from = seed.wh ?? String(stores[0]?.[0] ?? '');
  // The order of the properties matters: the seed comes after the defaults so that it overrides
  // them, and `lines` comes last so that an absent or empty list still gives one blank line. DOC
  // has to be set before the dialog is built, because its body reads the date and the module
  // fields from it.
  setDOC({ kind, lk: kind, date: todayISO(), wh: from, ...seed, lines: seed.lines?.length ? seed.lines : [blankLine(kind)] });
  // Proposes the first warehouse other than the source as the target. With A and B and a source of
  // A that is B; with a single warehouse nothing is proposed.
  const to = seed.wh2 ?? stores.find(([id]) => id !== from)?.[0];
  openModal({
    cls: 'wide',
    att: ['stock', null],
    title: nameOf(kind),
    body: html`<div class="fgrid">${withParty(kind) && fld(partyName(kind), sel('s_ct', kind === 'grn' ? OPT.suppliers() : OPT.customers(), seed.ct, { ph: '—' }), 'span2', true)}${fld(
      L('التاريخ', 'Date'),
      inp('s_date', DOC?.date, { type: 'date' }),
      '',
      true,
    )}${fld(kind === 'trn' ? L('من مستودع', 'From warehouse') : L('المستودع', 'Warehouse'), sel('s_wh', stores, from, { on: 'sdwh' }), '', true)}${
      kind === 'trn' && fld(L('إلى مستودع', 'To warehouse'), sel('s_wh2', stores, to, { on: 'sdwh2', ph: '—' }), '', true)
    }${kind === 'dn' && fld(L('المشروع', 'Project'), sel('s_proj', OPT.projects(), seed.proj, { ph: '—' }))}${
      kind === 'adj' &&
      fld(
        L('الحساب المقابل', 'Offset account'),
        sel(
          's_acc',
          OPT.accs((one) => ['expense', 'equity', 'revenue'].includes(one.type)),
          seed.adjAcc ?? role('inv_adj'),
        ),
      )
    }${fld(L('البيان', 'Memo'), inp('s_memo', seed.memo), 'span2')}${EDITOR_FIELDS('stock', DOC)}</div>${linesBox()}<p class="hint">${HINTS[kind]()}</p>`,
    foot: html`<button class="btn primary" data-a="sdsave">${L('ترحيل', 'Post')}</button><button class="btn ghost" data-a="close">${L('إلغاء', 'Cancel')}</button>`,
  });
});

function saveEdited(): void {
  // Relies on stockEditor having set DOC; the kind read here decides how the lines are cleaned and
  // what is posted.
  const doc = DOC as EditedDocument;
  const kind = doc.kind as StockKind;
  finishEditor(
    'stock',
    () => {
      // The dialog draws some fields for certain kinds only. One that is not on the page is left
      // out of the input altogether, so a transfer, for instance, carries no `ct` at all.
      const given = (field: string, id: string): Record<string, string> =>
        document.getElementById(id) ? { [field]: v(id) } : {};
      // Quantity and cost become numbers, with 0 for what cannot be read as one. Whatever else a
      // line holds is copied deeply, so the input shares no objects with the grid.
      const lines = cleanLines(kind).map(({ item: id, qty, cost, ...tracking }) => ({
        ...structuredClone(tracking),
        item: id ?? '',
        qty: Number(qty) || 0,
        cost: Number(cost) || 0,
      }));
      const input = {
        kind,
        date: v('s_date'),
        wh: v('s_wh'),
        memo: v('s_memo'),
        ...given('ct', 's_ct'),
        ...given('wh2', 's_wh2'),
        ...given('proj', 's_proj'),
        ...given('adjAcc', 's_acc'),
        lines,
      };
      // The size of the document as the gate sees it. Quantities count without their sign, so that
      // a shortage does not offset a surplus: -5 with no cost entered and an average cost of 20
      // counts as 100. A cost of 0 falls back on the average.
      const amount = sum(lines, (line) => Math.abs(line.qty) * (line.cost || avgCost(line.item)));
      const party = nm(contact(v('s_ct')));
      // Carries the whole input along with the name of the action that can open it in the editor
      // again, `sdagain` below.
      const link = { payload: input, editor: 'sdagain' };
      return gate(kind, amount, nameOf(kind) + (party ? ` · ${party}` : ''), link, () => postStockDoc(input));
    },
    L('تم الترحيل', 'Posted'),
  );
}

function stockDocView(id: string): void {
  const d = stockDoc(id);
  if (!d) return;
  // The buttons for billing, invoicing and cancelling need a posted document. The first two also
  // disappear once `billed` or `invoiced` is set, so a document is not offered for billing a
  // second time.
  const posted = d.status === 'posted';
  openModal({
    cls: 'mid',
    att: ['stock', d.id],
    title: html`${nameOf(d.kind)} <span class="num">${d.no}</span> ${pill(d.status)}`,
    body: html`${VIEW_PANELS('stock', d)}<dl class="facts">${fact(L('التاريخ', 'Date'), D(d.date))}${fact(partyName(d.kind), nm(contact(d.ct)))}${fact(L('المستودع', 'Warehouse'), nm(wh(d.wh)))}${fact(
      L('إلى', 'To'),
      nm(wh(d.wh2)),
    )}${fact(L('المشروع', 'Project'), nm(project(d.proj)))}${fact(L('فاتورة المورد', 'Supplier bill'), bill(d.billed)?.no)}${fact(L('فاتورة المبيعات', 'Sales invoice'), sale(d.invoiced)?.no)}</dl>${
      d.memo && html`<p>${d.memo}</p>`
    }${tbl(
      [
        {
          h: L('الصنف', 'Item'),
          f: (line) => html`<span class="num">${item(line.item)?.code}</span> · ${nm(item(line.item))}${STOCK_LINE_NOTE(line)}`,
        },
        { h: L('الكمية', 'Qty'), n: true, f: (line) => Q(line.qty) },
        { h: L('تكلفة الوحدة', 'Unit cost'), n: true, f: (line) => M(line.cost) },
        { h: L('القيمة', 'Value'), n: true, f: (line) => M(countedValue(line)) },
      ],
      d.lines,
      { foot: [L('الإجمالي', 'Total'), '', '', M(d.total)] },
    )}${askPlace}`,
    foot: viewFoot(
      'stock',
      d,
      html`${posted && d.kind === 'grn' && !d.billed && html`<button class="btn primary" data-a="grnbill" data-id="${d.id}">${L('إنشاء فاتورة المورد', 'Create supplier bill')}</button>`}${
        posted &&
        d.kind === 'dn' &&
        !d.invoiced &&
        html`<button class="btn primary" data-a="dninv" data-id="${d.id}">${L('إصدار فاتورة', 'Create invoice')}</button>`
      }`,
      jeLink(d.je),
      posted &&
        html`<button class="btn danger" data-a="sdcancelask" data-id="${d.id}">${L('إلغاء المستند', 'Cancel document')}</button>`,
    ),
  });
}

function stockOnHand(): ViewResult {
  const chosen = fv('stock', 'all');
  // The filter holds either 'all' or a warehouse id. The stores picked here give both the quantity
  // columns and the totals of each row.
  const stores = S.warehouses.filter((one) => chosen === 'all' || one.id === chosen);
  // Built once per drawing; every quantity and value of an item below is read from it.
  const held = stockMap();
  // One shared object stands in for all missing figures, so it must not be changed.
  const none = { qty: 0, value: 0 };
  // Without a store this gives the item's overall figures, with one the figures there. An item or
  // store that the map does not hold gives zeros.
  const at = (itemId: string, store?: string): { qty: number; value: number } =>
    (store ? held.get(itemId)?.at.get(store) : held.get(itemId)) ?? none;
  // `qty` and `value` cover the chosen warehouses, while `all` keeps the item's overall figures
  // whatever the filter, for the average cost and the status.
  const rows = S.items
    .filter((one) => one.type === 'stock' && match('stock', one.code, one.ar, one.en))
    .map((one) => ({
      ...one,
      qty: r4(stores.reduce((total, store) => total + at(one.id, store.id).qty, 0)),
      value: sum(stores, (store) => at(one.id, store.id).value),
      all: at(one.id),
    }));
  // Judged on the overall quantity, even when one warehouse is chosen. With a reorder level of 10,
  // a quantity of 0 is bad, 10 is a warning and 11 is fine. An item without a reorder level gets
  // no warning.
  const level = (row: (typeof rows)[number]): string =>
    row.all.qty <= 0 ? 'bad' : row.reorder && row.all.qty <= row.reorder ? 'warn' : 'ok';
  const books = invGL();
  // Sums every item whatever the search and the warehouse filter say, because it is set against
  // the balance of the inventory account. The table's footer sums just the rows shown, so the two
  // can differ.
  const value = sum(S.items, (one) => at(one.id).value);
  // The movements panel takes the last eight entries of S.moves and shows the last one first. A
  // movement's document id may end in ':x', which is cut off so that the lookup finds the document
  // itself.
  return {
    body: html`<div class="toolbar">${searchBox('stock')}${segF(
      'stock',
      [['all', L('كل المستودعات', 'All warehouses')], ...S.warehouses.map((one) => [one.id, one.code] as const)],
      'all',
    )}</div>${tbl(
      [
        {
          h: L('الصنف', 'Item'),
          f: (one) =>
            html`<span class="num code">${one.code}</span> · ${nm(one)}<span class="s">${nm(itemCat(one.cat || 'GEN'))}</span>`,
        },
        ...stores.map((store) => ({ h: store.code, n: true, f: (one: (typeof rows)[number]) => Q(at(one.id, store.id).qty) })),
        { h: L('الإجمالي', 'Total qty'), n: true, f: (one) => html`<b>${Q(one.qty)}</b>` },
        { h: L('حد الطلب', 'Reorder'), n: true, f: (one) => Q(one.reorder ?? 0) },
        {
          h: L('متوسط التكلفة', 'Avg cost'),
          n: true,
          f: (one) => M(averageOf(one, one.all)),
        },
        { h: L('القيمة', 'Value'), n: true, f: (one) => M(one.value) },
        { h: L('الحالة', 'Status'), f: (one) => pill(level(one)) },
      ],
      rows,
      {
        click: 'itemcard',
        foot: [L('الإجمالي', 'Total'), ...stores.map(() => ''), '', '', '', M(sum(rows, (one) => one.value))],
      },
    )}<div class="cols"><section class="panel"><header class="ph"><h2>${L('مطابقة المخزون مع الأستاذ العام', 'Inventory reconciliation')}</h2></header>${kpis(
      [
        [L('قيمة السجل المخزني', 'Stock sub-ledger'), M(value)],
        [L('رصيد حساب المخزون', 'Inventory account'), M(books)],
        [L('الفرق', 'Difference'), M(r2(value - books))],
      ],
    )}</section><section class="panel"><header class="ph"><h2>${L('آخر الحركات', 'Latest movements')}</h2></header>${tbl(
      [
        { h: L('التاريخ', 'Date'), f: (move) => D(move.date) },
        { h: L('المستند', 'Doc'), f: (move) => html`<span class="num">${stockDoc(move.doc.replace(/:x$/, ''))?.no}</span>` },
        { h: L('الصنف', 'Item'), f: (move) => nm(item(move.item)) },
        {
          h: L('الكمية', 'Qty'),
          n: true,
          f: (move) => html`<span class="${move.qty < 0 ? 'worse' : 'good'}">${Q(move.qty)}</span>`,
        },
        { h: L('القيمة', 'Value'), n: true, f: (move) => M(move.value) },
      ],
      S.moves.slice(-8).reverse(),
    )}</section></div>`,
    acts: html`<button class="btn" data-a="newsd" data-k="grn">${ico('down', 16)}<span class="lbl">${L('استلام', 'Receive')}</span></button><button class="btn" data-a="newsd" data-k="dn">${ico('up', 16)}<span class="lbl">${L('تسليم', 'Deliver')}</span></button>`,
  };
}

export function install(): void {
  VIEWS.add({
    grn: () => stockList('grn'),
    dn: () => stockList('dn'),
    transfers: () => stockList('trn'),
    adjust: () => stockList('adj'),
    stock: stockOnHand,
  });
  ON.add({
    sdwh(field, _argument, kind) {
      // Other events of the field are ignored. The draft is updated before the lines are redrawn,
      // so that they are drawn with the new warehouse in place.
      if (!DOC || kind !== 'change') return;
      DOC.wh = field.value;
      redrawLines();
    },
  });
  ACT.add('inv.create', {
    // A button that names no kind opens a receipt.
    newsd: (element) => stockEditor((element.dataset['k'] ?? 'grn') as StockKind),
    sdsave: saveEdited,
  });
  ACT.add(null, {
    sdagain(element) {
      // The stored payload serves as the seed of a new document. Its lines are cloned because the
      // editor works on them, and the request must keep what was asked for.
      const asked = request(idOf(element))?.payload as StockInput;
      stockEditor(asked.kind, { ...asked, lines: structuredClone(asked.lines) as GridLine[] });
    },
    sdview: (element) => stockDocView(idOf(element)),
  });
  ACT.add('purch.create', {
    grnbill(element) {
      const receipt = stockDoc(idOf(element));
      if (!receipt) return;
      const date = todayISO();
      // Nothing is posted here: the bill editor opens with the receipt's lines, and `grn` ties the
      // bill to the receipt. The due date follows the supplier's terms; where none are set, 30
      // days are used, so 1 March gives 31 March.
      billEditor({
        ct: receipt.ct ?? '',
        date,
        due: addDays(date, contact(receipt.ct)?.terms || 30),
        grn: receipt.id,
        proj: '',
        lines: linesOfReceipt(receipt),
      });
    },
  });
  ACT.add('sales.create', {
    dninv(element) {
      const note = stockDoc(idOf(element));
      if (!note) return;
      const date = todayISO();
      // The invoice takes over the delivery's customer and project, and `dn` ties it to the note.
      // Saving is left to the sale editor.
      saleEditor({
        kind: 'inv',
        ct: note.ct ?? '',
        date,
        due: dueFor(contact(note.ct), date),
        proj: note.proj ?? '',
        dn: note.id,
        lines: linesOfDelivery(note),
      });
    },
  });
  ACT.add('inv.cancel', {
    // Changes nothing yet: the id goes along with the question, and `sdcancel` does the work once
    // the user confirms.
    sdcancelask: (element) =>
      ask(
        L('سيتم عكس الحركة المخزنية والقيد. متابعة؟', 'Stock movements and the entry will be reversed. Continue?'),
        'sdcancel',
        idOf(element),
        L('نعم', 'Yes'),
      ),
    sdcancel: (element) => finish(() => cancelStockDoc(idOf(element)), L('تم الإلغاء', 'Cancelled')),
  });
}
