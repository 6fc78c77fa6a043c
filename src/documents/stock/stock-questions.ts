import { S } from '../../kernel/state.ts';
import { L, listed, ltr, nm } from '../../kernel/texts.ts';
import { isBeforeBooks } from '../../ledger/balances/books-begin.ts';
import { joined, parted } from '../../ledger/books.ts';
import { addDays, daysBetween, localTime, todayISO } from '../../ledger/dates.ts';
import { acc, accLabel, bill, item, role, sale, stockDoc, wh } from '../../ledger/lookups.ts';
import { fmt, fmtQ, r4, sumQty, unitDecimals } from '../../ledger/money.ts';
import { isResult } from '../../ledger/posting/closings.ts';
import { itemAccs } from '../../ledger/posting/item-accounts.ts';
import { openDate } from '../../ledger/posting/posting.ts';
import { comesIn, lineMoves } from '../../ledger/posting/stock-entry.ts';
import type { StockDoc, StockDocLine, StockKind } from '../../ledger/records.ts';
import { quantitiesOf } from '../../ledger/stock/awaited-goods.ts';
import { usualCost } from '../../ledger/stock/last-cost.ts';
import { findsMore, itemQty, movesOf, type StockInput } from '../../ledger/stock/stock.ts';

/** What is asked before a stock document is posted. Each question is empty when there is nothing to ask. */

/** Within how many days somebody else may enter the same receipt again. */
const AGAIN = 3;

const idsOf = (lines: readonly Readonly<StockDocLine>[]): string[] => [...new Set(lines.map(({ item }) => item))];

/** By how much a document changes the stock of an item in a warehouse. */
const change = (d: StockInput, warehouse: string, id: string): number =>
  sumQty(
    d.lines
      .filter(({ item }) => item === id)
      .flatMap((line) => lineMoves(d, line))
      .filter(({ wh }) => wh === warehouse),
  );

const quantityOf = (id: string, qty: number): string => L(`${fmtQ(qty)} من ${nm(item(id))}`, `${fmtQ(qty)} of ${nm(item(id))}`);

const receiptsFrom = (supplier: string | undefined): Readonly<StockDoc>[] =>
  S.stockDocs.filter(({ kind, status, ct }) => kind === 'grn' && status === 'posted' && ct === supplier);

/** Whether a supplier has brought an item several times a day, or one of these items again within a few days. */
function comesOften(receipts: readonly Readonly<StockDoc>[], ids: readonly string[]): boolean {
  const last = new Map<string, string>();
  for (const { date, lines } of receipts.toSorted((a, b) => (a.date < b.date ? -1 : 1)))
    for (const id of idsOf(lines)) {
      const before = last.get(id);
      if (before && daysBetween(before, date) <= (ids.includes(id) ? AGAIN : 0)) return true;
      last.set(id, date);
    }
  return false;
}

/** Whether a receipt has a lot of another one, or one of them has none. Other lots are other goods. */
function sharesLot(...receipts: [StockInput, StockInput]): boolean {
  const [lots = [], others = []] = receipts.map(({ lines }) => lines.flatMap(({ lot }) => lot?.trim().toLowerCase() || []));
  return !lots.length || !others.length || lots.some((lot) => others.includes(lot));
}

/** What to ask about a receipt that seems to be entered already: most of the same goods are still there. */
export function repeatedQuestion(input: StockInput): string {
  const { kind, date, wh, ct, billed, lines } = input;
  // Units with other serial numbers are other ones.
  if (kind !== 'grn' || billed || lines.some(({ sns }) => sns?.length)) return '';
  const ids = idsOf(lines);
  const receipts = receiptsFrom(ct).filter((receipt) => receipt.wh === wh);
  const same = receipts.findLast(
    (d) =>
      // One of the two may bear the day on which it was entered.
      [d.date, localTime(d.created).slice(0, 10)].some((day) => Math.abs(daysBetween(day, date)) <= AGAIN) &&
      d.lines.every(({ item }) => ids.includes(item)) &&
      sharesLot(d, input) &&
      ids.every((id) => change(d, wh, id) === change(input, wh, id) && itemQty(id, wh) >= change(d, wh, id) / 2),
  );
  if (!same || comesOften(receipts, ids)) return '';
  return L(
    `سبق أن دخلت البضاعة نفسها من هذا المورد بالسند ${ltr(same.no)} بتاريخ ${ltr(same.date)}. رحّل هذا السند فقط إذا وصلت مرة أخرى، أو إذا كنت ستلغي ${ltr(same.no)} بعده.`,
    `${same.no} of ${same.date} has brought in the same goods from this supplier. Post this receipt only if they came again, or if you then cancel ${same.no}.`,
  );
}

/** For how many days after a stock count documents from before it may still be entered. */
const LATE = 7;

type Documents = readonly Readonly<StockDoc>[];

/** The day by which the goods of a document may have moved: that of its bill or invoice, if it is earlier. */
function paperDay({ date, billed, invoiced }: StockInput): string {
  const paper = bill(billed) ?? sale(invoiced);
  return paper && paper.date < date ? paper.date : date;
}

/** The first count of an item, if a document is from before: all that had moved by then would come in or leave twice. */
function firstCount(input: StockInput, counts: Documents, id: string): Readonly<StockDoc> | undefined {
  const day = paperDay(input);
  // Some goods are first counted with a later count. It finds more than the books had until then.
  const isFirst = (count: Readonly<StockDoc>): boolean => {
    const moves = movesOf(id).filter(({ wh }) => wh === count.wh);
    const own = moves.findIndex(({ doc }) => doc === count.id);
    const inBooks = Math.max(sumQty(moves.slice(0, own)), 0);
    return change(count, count.wh, id) > inBooks * (count === counts[0] ? ERRORS : 1);
  };
  return day < todayISO() ? counts.find((count) => day <= count.date && isFirst(count)) : undefined;
}

/**
 * The last count that has found or missed goods of a document, and how many that other documents don't explain. A receipt from after
 * the count may only bear the day on which it was entered: then it is taken for the same goods when there are about as many.
 */
function laterCount(input: StockInput, counts: Documents, id: string): { count: Readonly<StockDoc>; qty: number } | undefined {
  const changes = (d: StockInput) => ({ qty: change(d, counts[0]?.wh ?? '', id) });
  const { qty } = changes(input);
  // What leaves after a count is another sale, even if its invoice is older.
  const dayOf = (d: StockInput): string => (d.kind === 'grn' ? paperDay(d) : d.date);
  const day = dayOf(input);
  const after = counts.filter(({ date }) => day < date);
  const recent = counts.filter(({ date, adjAcc }) => qty > 0 && !adjAcc && daysBetween(date, day) <= LATE);
  const near = after.length ? after : recent;
  const count = near.at(-1);
  if (!count) return undefined;

  const isBefore = day < count.date;
  // Documents from before the previous count explain that one.
  const previous = counts.findLast(({ date }) => date <= day)?.date ?? '';
  const isNear = (d: StockInput): boolean => !isBefore || (dayOf(d) >= previous && dayOf(d) < count.date);
  const since = S.stockDocs.filter((d) => d.kind !== 'adj' && d.status === 'posted' && d.created > count.created && isNear(d));
  const explained = since.map(changes).filter((other) => other.qty * qty > 0);
  const rest = r4(sumQty(near.map(changes)) - sumQty(explained));
  const part = qty / rest;
  return part >= (isBefore ? 0 : 1 / 2) && part <= 2 ? { count, qty: Math.min(Math.abs(qty), Math.abs(rest)) } : undefined;
}

/** What to ask about goods of a document that counts have found or missed in a warehouse before it was entered. */
function countedQuestion(input: StockInput, warehouse: string): string {
  const counts = S.stockDocs.filter((d) => d.countId && d.status === 'posted' && d.wh === warehouse);
  const found = new Map<string, string[]>();
  // Units with serial numbers can't come in or leave twice.
  for (const id of idsOf(input.lines.filter(({ qty, sns }) => qty && !sns?.length))) {
    const first = firstCount(input, counts, id);
    const others = counts.filter((count) => count !== first && change(count, warehouse, id));
    const { count, qty } = laterCount(input, others, id) ?? { count: first, qty: Math.abs(change(input, warehouse, id)) };
    if (!count) continue;
    const key = joined(count.date, accLabel(count.adjAcc ?? itemAccs(id).adj));
    found.set(key, [...(found.get(key) ?? []), quantityOf(id, qty)]);
  }
  const place = nm(wh(warehouse));
  const comes = input.kind === 'grn' || input.wh2 === warehouse;
  return [...found]
    .map(([key, goods]) => {
      const [date = '', account] = parted(key);
      const day = openDate(date);
      return comes
        ? L(
            `وجد الجرد بتاريخ ${ltr(date)} أكثر مما في الدفاتر. ما وصل قبله سيُحسب مرتين: أخرجه من ${place} بعد الترحيل، بحد أقصى ${listed(goods)}، بتسوية جرد بتاريخ ${ltr(day)} حسابها المقابل ${account}. هل تريد الترحيل؟`,
            `The count of ${date} found more than the books had. What had come by then counts twice: after posting, take it out of ${place}, up to ${listed(goods)}, with a stock adjustment dated ${day} against ${account}. Post it?`,
          )
        : L(
            `وجد الجرد بتاريخ ${ltr(date)} أقل حيث خرجت بضاعة. ما خرج قبله سيخرج مرتين: أعده إلى ${place} بعد الترحيل، بحد أقصى ${listed(goods)}، بتسوية جرد بتاريخ ${ltr(day)} حسابها المقابل ${account}. هل تريد الترحيل؟`,
            `The count of ${date} found less where goods had left. What had left by then leaves twice: after posting, bring it back to ${place}, up to ${listed(goods)}, with a stock adjustment dated ${day} against ${account}. Post it?`,
          );
    })
    .join(' ');
}

/** What to ask about goods that a count has found or missed before their document was entered: they would come in or leave again. */
export const foundQuestion = (input: StockInput): string =>
  [input.wh, input.wh2]
    .map((warehouse) => (warehouse && input.kind !== 'adj' ? countedQuestion(input, warehouse) : ''))
    .filter(Boolean)
    .join(' ');

/** How many units of an item have come into stock in these books. What a customer has brought back was there before. */
const broughtIn = (id: string, kinds: readonly StockKind[] = ['grn', 'adj']): number =>
  sumQty(
    movesOf(id).filter(({ doc, qty }) => {
      const { kind = 'trn', status, creditNote } = stockDoc(doc) ?? {};
      return qty > 0 && kinds.includes(kind) && status === 'posted' && !creditNote;
    }),
  );

/** For how many days after the books began somebody may still find goods that were there before. */
const FIRST_DAYS = 60;

/** Which part of what has come in may only be found because of errors in the papers. */
const ERRORS = 0.1;

/** Whether an adjustment by hand takes the goods out of others. */
const isRepacked = ({ countId, lines }: StockInput): boolean => !countId && lines.some(({ qty }) => qty < 0);

/** Whether a count is the first of its categories in a warehouse, and what was there when the books began isn't entered either. */
function isFirstCount({ countId, wh, lines }: StockInput): boolean {
  const account = role('opening');
  const categoryOf = (line: StockDocLine): string | undefined => item(line.item)?.cat;
  const categories = new Set(lines.map(categoryOf));
  const isEarlier = (d: Readonly<StockDoc>): boolean =>
    (!!d.countId || !!d.opening || d.adjAcc === account) && d.lines.some((line) => categories.has(categoryOf(line)));
  return !!countId && !S.stockDocs.some((d) => d.wh === wh && d.status === 'posted' && isEarlier(d));
}

/**
 * What to ask about goods that may have been there when the books began: those of which more are found than ever came in, and all
 * that a first count finds, apart from a few units.
 */
export function openingQuestion(input: StockInput): string {
  const { kind, date, lines, adjAcc, creditNote } = input;
  const offset = acc(adjAcc);
  if (kind !== 'adj' || creditNote || isRepacked(input) || (offset && !isResult(offset))) return '';
  if (!isBeforeBooks(addDays(date, -FIRST_DAYS))) return '';

  const isFirst = isFirstCount(input);
  const cameTo = (id: string): number => sumQty(movesOf(id).filter(({ wh, qty }) => wh === input.wh && qty > 0));
  // Units with serial numbers and lots have a line each, and what is only in another bin has two.
  const found = [...quantitiesOf(lines)].filter(([id, qty]) => qty > (isFirst ? ERRORS * cameTo(id) : broughtIn(id)));
  if (!found.length) return '';
  const names = listed(found.map(([id, qty]) => quantityOf(id, qty)));
  const account = accLabel(role('opening'));
  // A count that misses more than it finds offers no offset account.
  const [ar, en] = findsMore(lines)
    ? [`فاختر أولاً الحساب المقابل ${account}`, `first choose the offset account ${account}`]
    : [`فأدخلها أولاً بتسوية جرد حسابها المقابل ${account}`, `first enter them in a stock adjustment against ${account}`];
  return L(
    `لم تدخل المخزون من قبل وستُحسب ربحاً: ${names}. إذا كانت لديك قبل بدء الدفاتر ${ar}. هل تريد الترحيل؟`,
    `${names} never came into stock and will count as a gain. If you had them before the books began, ${en}. Post it?`,
  );
}

/** From how many times its usual cost on a unit may have the cost of a carton. */
const CARTON = 5;

/** Whether a unit may have the cost of a carton: many times the usual one or, at first, more than its price. Some hold two pieces. */
function isCarton({ item: id, cost = 0 }: StockDocLine): boolean {
  const usual = usualCost(id);
  const price = Number(item(id)?.price) || 0;
  return usual ? cost >= CARTON * usual : price > 0 && cost > price;
}

function cartonText({ item: id, cost }: StockDocLine): string {
  const usual = usualCost(id);
  const amounts = [cost, usual || item(id)?.price];
  const [here, other] = amounts.map((amount) => fmt(amount, unitDecimals(amounts)));
  const name = nm(item(id));
  return usual
    ? L(
        `تكلفة الوحدة من ${name} هنا ${here}، وكانت حتى الآن ${other}. هل هي تكلفة وحدة لا كرتون؟`,
        `A unit of ${name} costs ${here} here; until now it cost ${other}. Is this the cost of a unit, not of a carton?`,
      )
    : L(
        `تكلفة الوحدة من ${name} هنا ${here}، وسعر بيعها ${other}. هل هي تكلفة وحدة لا كرتون؟`,
        `A unit of ${name} costs ${here} here and sells for ${other}. Is this the cost of a unit, not of a carton?`,
      );
}

/**
 * The items of which an adjustment finds many times what was ever received: that may have been cartons. Goods that sell for more
 * than they have cost were received by the piece.
 */
function unpacked(input: StockInput): string[] {
  if (input.kind !== 'adj' || isRepacked(input)) return [];
  const found = [...quantitiesOf(input.lines)].filter(([id, qty]) => {
    const received = broughtIn(id, ['grn']);
    return received > 0 && qty >= CARTON * received && usualCost(id) > (Number(item(id)?.price) || 0);
  });
  return found.map(([id]) => id);
}

/**
 * What to do about units that have their cost in that of their cartons. Some of that cost may have left with the first units, or
 * would do so: first in, first out.
 */
function unpackedText(id: string, { countId }: StockInput): string {
  const received = broughtIn(id, ['grn']);
  const account = accLabel(itemAccs(id).adj);
  const [ar, en] =
    !countId && S.settings.costing !== 'fifo' && itemQty(id) >= received
      ? ['أدخل هنا 0 في تكلفة الوحدة', 'enter 0 as unit cost here']
      : [
          `أخرج أولاً كل ما في الدفاتر منها، ثم أدخل الموجود بتكلفة الوحدة الواحدة، بتسويتي جرد حسابهما المقابل ${account}`,
          `first take out all that the books have, then bring in what is there at the cost of one unit, in stock adjustments against ${account}`,
        ];
  return L(
    `لم تُدخل سندات الاستلام إلا ${quantityOf(id, received)}. إذا كانت كراتين فتكلفتها تشمل هذه الوحدات: ${ar}.`,
    `Goods receipts have only brought in ${quantityOf(id, received)}. If those were cartons, their cost includes these units: ${en}.`,
  );
}

/** Whether all that has come in of an item was free, such as samples or goods on commission. */
const isAlwaysFree = (id: string): boolean => broughtIn(id) > 0 && !movesOf(id).some(({ qty, value }) => qty >= 0 && value > 0);

/** Whether all receipts from a supplier had no cost: the goods are on commission, or their bills bring it. */
function isFreeSupplier({ kind, ct }: StockInput): boolean {
  const receipts = kind === 'grn' ? receiptsFrom(ct) : [];
  return receipts.length > 0 && receipts.every(({ total }) => !total);
}

/** The goods without a cost. Some pieces may be free beside others that are paid. */
function withoutCost(incoming: readonly StockDocLine[]): string[] {
  const paid = new Set(incoming.filter(({ cost }) => cost).map(({ item }) => item));
  return idsOf(incoming).filter((id) => !paid.has(id) && !isAlwaysFree(id));
}

function freeText(ids: readonly string[], { kind, countId }: StockInput): string {
  const names = listed(ids.map((id) => nm(item(id))));
  // The bill of a receipt can still bring the cost.
  if (kind === 'grn') return L(`بلا تكلفة: ${names}. هل تريد الترحيل؟`, `No cost is entered for ${names}. Post anyway?`);
  const [ar, en] = countId ? ['التكلفة المعيارية في بطاقة الصنف', 'standard cost in the item'] : ['التكلفة', 'cost'];
  return L(
    `بلا تكلفة: ${names}. قيمتها في المخزون ستكون صفراً، وبيعها كله ربحاً. أدخل ${ar} أولاً، إلا إذا كانت مجانية. هل تريد الترحيل؟`,
    `No cost is entered for ${names}: in stock it will be worth nothing, and its sale will be all profit. Enter the ${en} first, unless it was free. Post anyway?`,
  );
}

/** What to ask about the costs of goods that come in: somebody may have forgotten or mistaken one. */
export function costQuestion(input: StockInput): string {
  if (input.creditNote) return '';
  const incoming = input.lines.filter((line) => line.item && comesIn(input, line));
  const units = unpacked(input);
  const free = isFreeSupplier(input) ? [] : withoutCost(incoming).filter((id) => !units.includes(id) || !itemQty(id));
  const carton = incoming.find(isCarton);
  // Once the books have no more of the cartons, units come in at their own cost.
  const unit = incoming.find(
    ({ item, cost = 0 }) => units.includes(item) && cost > (itemQty(item) ? 0 : usualCost(item) / CARTON),
  );
  return [free.length && freeText(free, input), carton && cartonText(carton), unit && unpackedText(unit.item, input)]
    .filter(Boolean)
    .join(' ');
}

const QUESTIONS = [repeatedQuestion, foundQuestion, openingQuestion, costQuestion];

/** All that is to ask about a stock document, in one text. */
export const stockQuestion = (input: StockInput): string =>
  QUESTIONS.map((question) => question(input))
    .filter(Boolean)
    .join(' ');
