import { atomic, keep } from '../../kernel/atomic.ts';
import { uid } from '../../kernel/random.ts';
import { S } from '../../kernel/state.ts';
import { fail, L } from '../../kernel/texts.ts';
import { audit } from '../../ledger/audit.ts';
import { acc, openBooks, role, stockDoc } from '../../ledger/lookups.ts';
import { r2, r4, sum } from '../../ledger/money.ts';
import { nextNo } from '../../ledger/numbers.ts';
import { cancelDate, checkDate, postEntry, reverseEntry } from '../../ledger/posting/posting.ts';
import type { Bill, StockDoc } from '../../ledger/records.ts';
import { xAcc } from '../../ledger/role-account.ts';
import { addMove, itemValue, reverseMoves, unitsOf } from '../../ledger/stock/stock.ts';
import {
  billedDifferences,
  type CostBasis,
  divide,
  holdsCosts,
  type ImportCost,
  type LandedCost,
  landedLines,
  NO_COST_ACCOUNT,
} from './landed-costs.rules.ts';

/** Allocates the costs of imported goods to the goods receipts, and takes an allocation back. */

export const ldc = (id: string): Readonly<LandedCost> | undefined => S.landed.find((record) => record.id === id);

/** The account on which such costs wait for their allocation. Opens it when the chart lacks it. */
export const ldClr = (): string =>
  xAcc('landed_clr', '11', 'asset', 'تكاليف استيراد تحت التوزيع', 'Import costs to be allocated');

interface ReceivedLine {
  grn: Readonly<StockDoc>;
  item: string;
  wh: string;
  qty: number;
  value: number;
}

interface AllocatedLine extends ReceivedLine {
  share: number;
  stockPart: number;
  soldPart: number;
  /** The unit cost of the receipt with its share, for the preview. */
  newUnit: number;
}

export interface LandedAllocation {
  T: number;
  lines: AllocatedLine[];
}

const weightOf = ({ qty, value }: ReceivedLine, basis: CostBasis): number => (basis === 'qty' ? qty : basis === 'eq' ? 1 : value);

/** Spreads a total by weights. The last share takes what rounding leaves. */
function spread(total: number, weights: readonly number[]): number[] {
  const base = weights.reduce((all, weight) => all + weight, 0) || 1;
  let left = total;
  return weights.map((weight, index) => {
    const part = r2((total * weight) / base);
    // Many shares rounded up can reach the total before the last line.
    const share = index < weights.length - 1 && Math.abs(part) < Math.abs(left) ? part : left;
    left = r2(left - share);
    return share;
  });
}

const usableCosts = (entered: readonly ImportCost[]): ImportCost[] =>
  entered.map((cost) => ({ ...cost, amt: r2(cost.amt) })).filter(({ amt }) => amt > 0);

const receivedWith = (receipts: readonly Readonly<StockDoc>[]): ReceivedLine[] =>
  receipts.flatMap((grn) =>
    grn.lines.map(({ item, qty, cost = 0, value = r2(qty * cost) }) => ({ grn, item, wh: grn.wh, qty, value })),
  );

/** The part for goods that have left the warehouse is cost of sales. */
function allocated(received: readonly ReceivedLine[], shares: readonly number[]): AllocatedLine[] {
  const receipts = received.map(({ grn }) => grn.id);
  const parts = divide(
    received.map(({ item, grn }, n) => ({ item, receipt: grn.id, share: shares[n] ?? 0 })),
    (item) => ({ units: unitsOf(item, receipts), value: itemValue(item) }),
  );
  return received.map((line, n) => {
    const [share, { stock = 0, sold = 0 } = {}] = [shares[n] ?? 0, parts[n]];
    return { ...line, share, stockPart: stock, soldPart: sold, newUnit: line.qty ? r4((line.value + share) / line.qty) : 0 };
  });
}

/** The shares of the receipt lines in the costs. */
export function ldAlloc(grnIds: readonly string[], costs: readonly ImportCost[], basis: CostBasis): LandedAllocation {
  const T = sum(usableCosts(costs), ({ amt }) => amt);
  const received = receivedWith(grnIds.flatMap((id) => stockDoc(id) ?? []));
  const weights = received.map((line) => weightOf(line, basis));
  return { T, lines: allocated(received, spread(T, weights)) };
}

export interface LandedInput {
  date: string;
  grns: readonly string[];
  basis: CostBasis;
  costs: readonly ImportCost[];
}

/** How often costs were allocated to each receipt. */
export const allocationsOf = (receipts: readonly string[]): number[] =>
  receipts.map((receipt) => S.landed.filter(({ grns }) => grns.includes(receipt)).length);

export const isReceipt = ({ kind, status }: Readonly<StockDoc>): boolean => kind === 'grn' && status === 'posted';

/** Allocates the costs: adds their part to the value of the goods on hand and posts the entry. */
export function postLandedCosts({ date, grns: chosen, basis, costs: entered }: LandedInput): LandedCost {
  const grns = [...new Set(chosen)];
  const costs = usableCosts(entered);
  if (!grns.length) fail('اختر سند استلام واحداً على الأقل', 'Choose at least one goods receipt');
  if (!costs.length) fail('أدخل تكلفة واحدة على الأقل', 'Enter at least one cost');
  for (const receipt of grns.map(stockDoc))
    if (!receipt || !isReceipt(receipt)) fail('سند الاستلام غير مرحّل', 'The goods receipt is not posted');
  if (costs.map((cost) => acc(cost.acc)).some((account) => account && !holdsCosts(account))) fail(...NO_COST_ACCOUNT);
  checkDate(date);

  return atomic(() => store({ date, grns, basis, costs }, ldAlloc(grns, costs, basis).lines));
}

/** Stores an allocation with its moves and its entry. */
function store(
  given: Pick<LandedCost, 'date' | 'grns' | 'basis' | 'costs' | 'bill'>,
  lines: readonly AllocatedLine[],
): LandedCost {
  const { date, grns, costs } = given;
  const record: LandedCost = {
    ...given,
    id: uid(),
    no: nextNo('lc'),
    nth: allocationsOf(grns),
    total: sum(costs, ({ amt }) => amt),
    lines: lines.map(({ item, wh, share, stockPart, soldPart }) => ({ item, wh, share, stock: stockPart, sold: soldPart })),
    je: '',
    status: 'posted',
  };
  for (const { item, wh, share, stockPart, soldPart, grn } of lines)
    if (share) addMove(record.id, date, item, wh, 0, stockPart, { receipt: grn.id, sold: soldPart });
  const title = given.bill ? L('فرق سعر ', 'Price difference ') : L('توزيع تكاليف استيراد ', 'Landed cost allocation ');
  record.je = postEntry({
    date,
    memo: title + record.no,
    ref: record.no,
    src: { t: given.bill ? 'price' : 'landed', id: record.id },
    lines: landedLines(record, openBooks),
  }).id;
  keep(S.landed).push(record);
  audit('post', 'landed cost', record.no);
  return record;
}

/** Allocates what an approved bill charges for the goods of its receipt beyond what they have cost so far. */
export function allocateBilled(bill: Readonly<Bill>): void {
  const receipt = stockDoc(bill.grn);
  if (!receipt) return;
  const received = receivedWith([receipt]);
  const shares = received.map(() => 0);
  for (const [item, difference] of billedDifferences(bill, openBooks)) {
    const own = [...received.keys()].filter((n) => received[n]?.item === item);
    const parts = spread(
      difference,
      own.map((n) => received[n]?.qty ?? 0),
    );
    for (const [at, n] of own.entries()) shares[n] = parts[at] ?? 0;
  }
  if (!shares.some(Boolean)) return;

  store(
    {
      date: receipt.date > bill.date ? receipt.date : bill.date,
      grns: [receipt.id],
      basis: 'value',
      costs: [{ d: bill.no, acc: role('grni'), amt: sum(shares) }],
      bill: bill.id,
    },
    allocated(received, shares),
  );
}

/** Takes an allocation back: exactly the value that it has added leaves the stock again. */
export function cancelLandedCosts(id: string, date?: string): void {
  const record = ldc(id);
  if (record?.status !== 'posted') fail('التوزيع ملغى من قبل', 'This allocation has already been cancelled');

  atomic(() => {
    const on = cancelDate(record, date);
    reverseEntry(record.je, on, L('إلغاء توزيع تكاليف ', 'Cancel landed cost ') + record.no);
    keep(record).status = 'cancelled';
    audit('cancel', 'landed cost', record.no);
    reverseMoves(record, on);
  });
}
