import { atomic, keep } from '../../kernel/atomic.ts';
import { nowISO } from '../../kernel/clock.ts';
import { uid } from '../../kernel/random.ts';
import { CURU, S } from '../../kernel/state.ts';
import { fail, nm } from '../../kernel/texts.ts';
import { audit } from '../../ledger/audit.ts';
import { todayISO } from '../../ledger/dates.ts';
import { contact, item } from '../../ledger/lookups.ts';
import { nextNo } from '../../ledger/numbers.ts';
import type { Bill, Sale } from '../../ledger/records.ts';
import {
  canBecome,
  canMoveTo,
  type Follower,
  isEditable,
  isTakenBack,
  ORD,
  type Order,
  type OrderKind,
  type OrderStatus,
} from './orders.rules.ts';

/** Saving quotations and orders, their status, and the links to what is made from them. */

type Stored = Readonly<Order>;

export const OS = (): Order[] => S.orders;
export const order = (id: string | undefined): Stored | undefined => S.orders.find((order) => order.id === id);

export const storedOrder = (id: string | undefined): Stored => order(id) ?? fail('المستند غير موجود', 'Not found');

export type OrderInput = Pick<Order, 'kind' | 'ct' | 'date' | 'valid' | 'proj' | 'ref' | 'notes' | 'lines'> &
  Partial<Pick<Order, 'id' | 'wh' | 'from'>>;

/** The lines that hold something, with the names of their items where they have no description. */
function checkedLines(given: Order['lines']): Order['lines'] {
  const lines = given.filter((line) => line.desc || line.item || line.price);
  if (!lines.length) fail('أضف سطراً واحداً على الأقل', 'Add at least one line');
  for (const { qty, price, disc } of lines) {
    if (!(qty > 0)) fail('الكمية يجب أن تكون أكبر من صفر', 'Quantity must be above zero');
    if (price < 0) fail('السعر لا يكون سالباً', 'Price cannot be negative');
    if (disc < 0 || disc > 100) fail('نسبة الخصم بين 0 و100', 'Discount must be between 0 and 100');
  }
  return lines.map((line) => ({ ...line, desc: line.desc || nm(item(line.item)) }));
}

function ensurePrefix(kind: OrderKind): void {
  const { prefixes } = S.settings;
  if (!prefixes[kind]) keep(prefixes)[kind] = ORD[kind].prefix;
}

/** Creates an order, or updates the one with the given id. */
export function saveOrder({ id, ...fields }: OrderInput): Order {
  const info = Object.hasOwn(ORD, fields.kind) ? ORD[fields.kind] : fail('نوع غير معروف', 'Unknown type');
  if (contact(fields.ct)?.kind !== info.party)
    info.party === 'customer' ? fail('اختر العميل', 'Choose a customer') : fail('اختر المورد', 'Choose a supplier');
  if (!fields.date) fail('حدد التاريخ', 'Pick the date');
  if (fields.valid && fields.valid < fields.date)
    fail('تاريخ الصلاحية قبل تاريخ المستند', 'The valid-until date is before the document date');
  const lines = checkedLines(fields.lines);

  if (id) {
    const edited = storedOrder(id);
    if (!isEditable(edited))
      fail('لا يمكن تعديل مستند بعد قبوله أو تحويله', 'A document cannot be edited after it is accepted or converted');
    audit('edit', info.en, edited.no);
    const saved = Object.assign(keep(edited), fields, { lines });
    const quotation = order(saved.from);
    if (quotation && quotation.ct !== saved.ct) {
      delete saved.from;
      reopen(quotation, 'so');
    }
    return saved;
  }
  ensurePrefix(fields.kind);
  const created: Order = {
    ...fields,
    lines,
    id: uid(),
    no: nextNo(fields.kind),
    status: 'draft',
    at: nowISO(),
    by: CURU?.username ?? '',
  };
  keep(S.orders).push(created);
  audit('create', info.en, created.no);
  return created;
}

/** Stores a status, with further fields that go along with it. */
export function setOrderStatus(id: string, status: OrderStatus, fields: Partial<Order> = {}): void {
  const changed = storedOrder(id);
  Object.assign(keep(changed), fields, { status });
  audit(status, ORD[changed.kind].en, changed.no);
}

/** A status that the user sets by hand. */
export function moveOrder(id: string, status: OrderStatus): void {
  const moved = storedOrder(id);
  if (!canMoveTo(moved, status)) {
    if (status === 'cancelled') fail('لا يمكن إلغاء مستند بعد تحويله', 'A converted document cannot be cancelled');
    fail('تغيّرت حالة المستند. افتحه من جديد', 'The status of the document has changed. Open it again');
  }

  setOrderStatus(id, status);
}

/** The fields of an order that name what was made from it, and its status then. */
const LINKS = {
  sale: { field: 'inv', status: 'invoiced' },
  stock: { field: 'grn', status: 'received' },
  bill: { field: 'bill', status: 'billed' },
} as const satisfies Partial<Record<Follower, { field: keyof Order; status: OrderStatus }>>;

export type Document = keyof typeof LINKS;

const documentsOf = (follower: Follower): readonly Readonly<{ id: string; status: string; ct?: string; order?: string }>[] =>
  follower === 'stock' ? S.stockDocs : follower === 'bill' ? S.bills : S.sales;

/** Refuses to make something from an order twice. The document that is already linked may be saved again. */
export function checkFollower(source: Stored, follower: Follower, documentId?: string): void {
  if (follower !== 'order' && documentId && source[LINKS[follower].field] === documentId) return;
  const isMade =
    S.orders.some(({ from }) => from === source.id) ||
    documentsOf(follower).some((document) => document.order === source.id && !isTakenBack(document));
  if (isMade || !canBecome(source, follower))
    fail(`حُوّل المستند ${source.no} من قبل أو أُغلق`, `${source.no} has already been converted or closed`);
}

/** Turns a quotation into a sales order. */
export function orderQuotation(id: string): Order {
  const quotation = storedOrder(id);
  checkFollower(quotation, 'order');

  return atomic(() => {
    const { ct, proj, ref, notes, lines } = quotation;
    const sales = saveOrder({
      kind: 'so',
      ct,
      date: todayISO(),
      valid: '',
      proj,
      ref,
      notes,
      lines: structuredClone(lines),
      from: id,
    });
    setOrderStatus(id, 'ordered', { so: sales.id });
    return sales;
  });
}

/** Links an order to the invoice, receipt or bill that an editor has saved for it, once. One of another party stays by itself. */
export function linkOrder(id: string, follower: Document, documentId: string): void {
  const source = order(id);
  const made = documentsOf(follower).find((document) => document.id === documentId);
  const { field, status } = LINKS[follower];
  if (!source || !made || source[field] || source.ct !== made.ct) return;

  keep(made).order = id;
  Object.assign(keep(source), { [field]: documentId, status });
  const quotation = follower === 'sale' && order(source.from);
  if (quotation) keep(quotation).inv = documentId;
}

/** Takes back the link to what was made from an order, which can then be converted again. */
function reopen(source: Stored, field: 'so' | 'inv' | 'grn' | 'bill'): void {
  const { kind } = source;
  const reopened = keep(source);
  delete reopened[field];
  reopened.status = kind === 'qt' ? 'accepted' : kind === 'so' ? 'draft' : reopened.grn ? 'received' : 'sent';
  audit('reopen', ORD[kind].en, source.no);
}

/** Opens the order again whose invoice, goods receipt or bill is deleted, cancelled or goes to another party. */
export function reopenOrder(id: string | undefined, follower: Document, documentId: string): void {
  const source = order(id);
  const { field } = LINKS[follower];
  if (source?.[field] !== documentId) return;
  reopen(source, field);
  const quotation = order(source.from);
  if (quotation) delete keep(quotation).inv;
}

/** Takes back the link between an order and a draft that has got another customer or supplier. */
export function unlinkOrder(draft: Readonly<Sale | Bill>, follower: 'sale' | 'bill'): void {
  const source = order(draft.order);
  if (!source || source.ct === draft.ct) return;
  delete keep(draft).order;
  reopenOrder(source.id, follower, draft.id);
}
