import { S } from '../../kernel/state.ts';
import { L, listed, ltr, nm } from '../../kernel/texts.ts';
import { isBeforeBooks } from '../../ledger/balances/books-begin.ts';
import { addDays, daysBetween } from '../../ledger/dates.ts';
import { acc, accLabel, item, role, stockDoc } from '../../ledger/lookups.ts';
import { fmt, fmtQ, sum, sumQty, unitDecimals } from '../../ledger/money.ts';
import { isResult } from '../../ledger/posting/closings.ts';
import { comesIn } from '../../ledger/posting/stock-entry.ts';
import type { StockDoc, StockDocLine } from '../../ledger/records.ts';
import { usualCost } from '../../ledger/stock/last-cost.ts';
import { movesOf, type StockInput } from '../../ledger/stock/stock.ts';

/** What is asked before a stock document is posted. Each question is empty when there is nothing to ask. */

/** For how many days after a stock count somebody may still enter receipts of goods that it has found. */
const LATE = 7;

/** What to ask about goods that a count has found before their receipt was entered: it would bring them in again. */
export function foundQuestion({ kind, wh, date, lines }: StockInput): string {
  if (kind !== 'grn') return '';
  const pieces = (d: Pick<StockInput, 'lines'>, id: string): number => sumQty(d.lines.filter((line) => line.item === id));
  // A first count finds everything.
  const isRecent = (d: Readonly<StockDoc>): boolean =>
    !!d.countId && !d.adjAcc && d.status === 'posted' && d.wh === wh && daysBetween(d.date, date) <= LATE;
  const counts = S.stockDocs.filter((d) => isRecent(d) && lines.some(({ item }) => pieces(d, item)));
  const last = counts.at(-1);
  if (!last) return '';
  const since = S.stockDocs.filter((d) => d.kind === 'grn' && d.status === 'posted' && d.wh === wh && d.created > last.created);
  const found = [...new Set(lines.map(({ item }) => item))].flatMap((id) => {
    const more = sum(counts, (count) => pieces(count, id));
    const isLike = (d: Pick<StockInput, 'lines'>): boolean => more > 0 && more >= pieces(d, id) / 2 && more <= pieces(d, id) * 2;
    // The question was asked when the first such receipt was entered.
    if (!isLike({ lines }) || since.some(isLike)) return [];
    return [L(`${fmtQ(more)} من ${nm(item(id))}`, `${fmtQ(more)} of ${nm(item(id))}`)];
  });
  if (!found.length) return '';
  return L(
    `وجد الجرد بتاريخ ${ltr(last.date)} أكثر مما في الدفاتر: ${listed(found)}. إذا كانت الزيادة من هذه البضاعة فستُحسب مرتين: أخرجها بعد الترحيل بتسوية جرد. هل تريد الترحيل؟`,
    `The count of ${last.date} found more than the books had: ${listed(found)}. If that is from this receipt, it counts twice: take it out with a stock adjustment after posting. Post it?`,
  );
}

/** Whether an item has come into stock in these books. What a customer has brought back was there before. */
const cameIn = (id: string): boolean =>
  movesOf(id).some(({ doc, qty }) => {
    const { status, creditNote } = stockDoc(doc) ?? {};
    return qty > 0 && status === 'posted' && !creditNote;
  });

/** For how many days after the books began somebody may still find goods that were there before. */
const FIRST_DAYS = 60;

/**
 * What to ask about goods that come in for the first time, and not from a supplier: what was there before the books began is no
 * profit. Goods that are repacked come out of others.
 */
export function openingQuestion({ kind, date, lines, adjAcc, creditNote, countId }: StockInput): string {
  const offset = acc(adjAcc);
  const isRepacked = !countId && lines.some(({ qty }) => qty < 0);
  if (kind !== 'adj' || creditNote || isRepacked || (offset && !isResult(offset))) return '';
  const found = lines.filter((line) => line.qty > 0 && !cameIn(line.item));
  if (!found.length || !isBeforeBooks(addDays(date, -FIRST_DAYS))) return '';
  const names = [...new Set(found.map(({ item }) => item))].map((id) => {
    const qty = fmtQ(sumQty(found.filter((line) => line.item === id)));
    return L(`${qty} من ${nm(item(id))}`, `${qty} of ${nm(item(id))}`);
  });
  const account = accLabel(role('opening'));
  const [ar, en] = countId
    ? [
        `أدخلها أولاً بتسوية جرد حسابها المقابل ${account}`,
        `first enter it in a stock adjustment with the offset account ${account}`,
      ]
    : [`اختر له الحساب المقابل ${account}`, `choose the offset account ${account} for it`];
  return L(
    `لم تدخل المخزون من قبل: ${listed(names)}. ما كان لديك قبل بدء الدفاتر ليس ربحاً: ${ar}. هل تريد الترحيل؟`,
    `${listed(names)} never came into stock. What was there before the books began is no profit: ${en}. Post anyway?`,
  );
}

/** From how many times its usual cost on a unit may have the cost of a carton. */
const CARTON = 5;

/** Whether a unit may have the cost of a carton: a first one costs more than it sells for, as a carton may hold but two pieces. */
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

/** Whether all that has come in of an item was free, such as samples or goods on commission. */
const isAlwaysFree = (id: string): boolean => cameIn(id) && !movesOf(id).some(({ qty, value }) => qty >= 0 && value > 0);

/** The goods without a cost. Some pieces may be free beside others that are paid. */
function withoutCost(incoming: readonly StockDocLine[]): string[] {
  const paid = new Set(incoming.filter(({ cost }) => cost).map(({ item }) => item));
  const ids = new Set(incoming.map(({ item }) => item));
  return [...ids].filter((id) => !paid.has(id) && !isAlwaysFree(id));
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
  const free = withoutCost(incoming);
  const carton = incoming.find(isCarton);
  return [free.length && freeText(free, input), carton && cartonText(carton)].filter(Boolean).join(' ');
}

const QUESTIONS = [foundQuestion, openingQuestion, costQuestion];

/** All that is to ask about a stock document, in one text. */
export const stockQuestion = (input: StockInput): string =>
  QUESTIONS.map((question) => question(input))
    .filter(Boolean)
    .join(' ');
