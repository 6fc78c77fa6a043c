import { addSum, type Books } from '../../ledger/books.ts';
import { role } from '../../ledger/lookups.ts';
import { halfUnit, r2, SAME_QTY, sum, sumQty } from '../../ledger/money.ts';
import { COLLECTIONS, EXEMPT } from '../../ledger/posting/collections.ts';
import type { DocumentEntry } from '../../ledger/posting/entry-lines.ts';
import { side } from '../../ledger/posting/entry-lines.ts';
import { itemAccs } from '../../ledger/posting/item-accounts.ts';
import type { LineInput, StockDoc, Tracking } from '../../ledger/records.ts';
import { addBookRule } from '../../ledger/rules/book-rules.ts';
import { offer } from '../../ledger/rules/offers.ts';
import { NAMED } from '../../ledger/rules/references.ts';

/** A material of a bill of materials. */
export interface BillOfMaterialsLine {
  item: string;
  /** For one batch. */
  qty: number;
}

/** What goes into one batch of a finished product. */
export interface BillOfMaterials {
  id: string;
  code: string;
  /** The finished product. */
  item: string;
  /** The quantity that one batch gives. */
  out: number;
  labour: number;
  ovh: number;
  lines: BillOfMaterialsLine[];
  active: boolean;
}

/** The lot or the serial numbers of the product or a material, as they were entered. */
export interface TrackedGoods extends Tracking {
  item: string;
}

export interface ProductionOrder {
  id: string;
  /** Empty until the order is produced. */
  no: string;
  bom: string;
  qty: number;
  wh: string;
  date: string;
  status: 'draft' | 'posted' | 'cancelled';
  tracked?: TrackedGoods[];
  /** The product that was made. The bill of materials may be changed later. */
  item?: string;
  /** The value of the materials issued. */
  mat?: number;
  /** Labour and overhead. */
  conv?: number;
  /** The overhead within `conv`. */
  ovh?: number;
  total?: number;
  /** The stock documents that issue the materials and receive the product. */
  iss?: string;
  rcv?: string;
  /** The entries of labour and overhead, and of the rounding difference. */
  cj?: string;
  rj?: string;
}

declare module '../../kernel/state.ts' {
  interface CompanyData {
    boms: BillOfMaterials[];
    prodOrders: ProductionOrder[];
  }
}

/** Charges labour and overhead to work in progress. */
export function conversionLines({ conv = 0, ovh = 0 }: Readonly<ProductionOrder>, books: Books): LineInput[] {
  const labour = r2(conv - ovh);
  return [
    { acc: role('wip', books), dr: conv },
    ...(labour ? [{ acc: role('mfg_lab', books), cr: labour }] : []),
    ...(ovh ? [{ acc: role('mfg_ovh', books), cr: ovh }] : []),
  ];
}

/** What the receipt of the product, valued at a rounded unit cost, leaves in work in progress. */
export const roundingOf = ({ total = 0, rcv = '' }: Readonly<ProductionOrder>, books: Books): number =>
  r2(total - (books.find('stockDocs', rcv)?.lines[0]?.value ?? 0));

/** Moves that difference to the product's inventory account. */
export function roundingLines(order: Readonly<ProductionOrder>, books: Books): LineInput[] {
  const difference = roundingOf(order, books);
  const amount = Math.abs(difference);
  return [
    { acc: itemAccs(order.item, books).inv, ...side(amount, difference > 0) },
    { acc: role('wip', books), ...side(amount, difference < 0) },
  ];
}

function orderEntries(order: Readonly<ProductionOrder>, books: Books): DocumentEntry[] {
  const { cj, rj, date } = order;
  return [
    ...(cj ? [{ je: cj, date, lines: conversionLines(order, books) }] : []),
    ...(rj ? [{ je: rj, date, lines: roundingLines(order, books) }] : []),
  ];
}

/** Why a stock document of an order isn't cancelled by itself: its costs would stay in work in progress. */
export const cancelOrder = (no: string): readonly [ar: string, en: string] => [
  `المستند جزء من أمر الإنتاج ${no}. ألغِ أمر الإنتاج`,
  `The document belongs to production order ${no}. Cancel the production order instead`,
];

COLLECTIONS.push(
  { name: 'boms', key: 'id', numbered: 'code', counters: [], modules: ['inv'] },
  {
    name: 'prodOrders',
    key: 'id',
    numbered: 'no',
    counters: ['mo'],
    modules: ['inv'],
    gate: 'inv',
    postersCancel: true,
    lasting: {},
    posts: ['mfg'],
    entries: ['cj', 'rj'],
    entryLines: orderEntries,
    derived: ({ mat = 0, conv = 0 }: ProductionOrder) => ({ total: r2(mat + conv) }),
    inventory: ({ item }: ProductionOrder, books) => [itemAccs(item, books).inv],
  },
);
NAMED.items.push(['boms', 'item'], ['boms', 'lines.item'], ['prodOrders', 'item']);
NAMED.warehouses.push(['prodOrders', 'wh']);
offer({ in: ['prodOrders', 'bom'], of: 'boms', needed: true });

// The rule for stock adjustments doesn't cover what a production order issues and receives.
EXEMPT.push((list, record, books) => {
  const { id, mfg = '', adjAcc, lines } = record as unknown as StockDoc;
  const order = list === 'stockDocs' && mfg ? books.find('prodOrders', mfg) : undefined;
  if (!order || adjAcc !== books.role('wip')) return false;
  return order.iss === id ? lines.every(({ qty }) => qty < 0) : order.rcv === id;
});

addSum('production', { stockDocs: ({ mfg, status }) => (mfg && status === 'posted' ? [[mfg, 1]] : []) });

/** Whether an order receives its product, and at what it cost, up to the rounding of the unit cost. */
function isReceived({ item, qty, total = 0, rcv = '' }: Readonly<ProductionOrder>, books: Books): boolean {
  const { lines = [] } = books.find('stockDocs', rcv) ?? {};
  const isWhole = Math.abs(sumQty(lines) - qty) <= SAME_QTY && lines.every((line) => !item || line.item === item);
  return isWhole && Math.abs(total - sum(lines, ({ value }) => value)) <= qty * 0.00005 + 2 * halfUnit();
}

/** A produced order has the two stock documents that it names, and no others, and the cost of its materials. A cancelled one has none. */
addBookRule('production', {
  whilePosted: true,
  touches: {
    prodOrders: ({ id }) => [id],
    stockDocs: ({ mfg }) => (mfg ? [mfg] : []),
  },
  check(id, books) {
    const order = books.find('prodOrders', id);
    const named = order?.status === 'posted' ? [order.iss, order.rcv] : [];
    const standing = named.filter((documentId) => {
      const document = books.find('stockDocs', documentId ?? '');
      return document?.status === 'posted' && document.mfg === id;
    }).length;
    const surplus = books.sum('production', id) - standing;
    const no = order?.no ?? '';
    if (surplus > 0)
      return {
        ar: `أمر الإنتاج ${no} منفّذ من قبل أو ملغى`,
        en: `Production order ${no} was already produced or cancelled`,
        by: surplus,
      };
    if (standing < named.length) {
      const [ar, en] = cancelOrder(no);
      return { ar, en, by: named.length - standing };
    }
    if (order && named.length && !(isReceived(order, books) && !order.conv === !order.cj))
      return {
        ar: `أمر الإنتاج ${no} لا يستلم المنتج بتكلفته`,
        en: `Production order ${no} does not receive its product at what it cost`,
      };
    const issue = books.find('stockDocs', order?.iss ?? '');
    const by = named.length && Math.abs(sum([...(issue?.lines ?? []), { value: -(order?.mat ?? 0) }], ({ value }) => value));
    if (by <= halfUnit()) return undefined;
    return {
      ar: `تغيّرت تكلفة خامات أمر الإنتاج ${no} في الوقت نفسه. نفّذ الأمر من جديد`,
      en: `The materials of production order ${no} have changed their cost at the same moment. Produce the order again`,
      by,
    };
  },
});
