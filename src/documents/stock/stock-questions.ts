import { S } from '../../kernel/state.ts';
import { L, listed, ltr, nm } from '../../kernel/texts.ts';
import { daysBetween } from '../../ledger/dates.ts';
import { item } from '../../ledger/lookups.ts';
import { fmt, fmtQ, sum, sumQty, unitDecimals } from '../../ledger/money.ts';
import { comesIn } from '../../ledger/posting/stock-entry.ts';
import type { StockDoc } from '../../ledger/records.ts';
import { usualCost } from '../../ledger/stock/last-cost.ts';
import type { StockInput } from '../../ledger/stock/stock.ts';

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

/** From how many times its usual cost on a unit may have the cost of a carton. */
const CARTON = 5;

/** What to ask about the costs of goods that come in: samples may be free, but somebody may have forgotten or mistaken a cost. */
export function costQuestion({ kind, creditNote, lines }: StockInput): string {
  if (creditNote) return '';
  const incoming = lines.filter((line) => line.item && comesIn({ kind }, line));
  const free = kind === 'grn' && incoming.find(({ cost }) => !cost);
  const high = incoming.find(({ item, cost = 0 }) => usualCost(item) && cost >= CARTON * usualCost(item));
  const [freeName, highName] = [free, high].map((line) => line && nm(item(line.item)));
  const costs = high ? [high.cost, usualCost(high.item)] : [];
  const [cost, usual] = costs.map((amount) => fmt(amount, unitDecimals(costs)));
  return [
    free && L(`${freeName} بلا تكلفة. هل تريد الترحيل؟`, `${freeName} has no cost. Post anyway?`),
    high &&
      L(
        `تكلفة الوحدة من ${highName} هنا ${cost}، وكانت حتى الآن ${usual}. هل هي تكلفة وحدة لا كرتون؟`,
        `A unit of ${highName} costs ${cost} here; until now it cost ${usual}. Is this the cost of a unit, not of a carton?`,
      ),
  ]
    .filter(Boolean)
    .join(' ');
}

const QUESTIONS = [foundQuestion, costQuestion];

/** All that is to ask about a stock document, in one text. */
export const stockQuestion = (input: StockInput): string =>
  QUESTIONS.map((question) => question(input))
    .filter(Boolean)
    .join(' ');
