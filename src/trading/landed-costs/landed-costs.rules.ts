import { addSum, type Books, joined, type Sums } from '../../ledger/books.ts';
import { r2, SAME_QTY, sum, sumQty } from '../../ledger/money.ts';
import { COLLECTIONS } from '../../ledger/posting/collections.ts';
import { gather, side } from '../../ledger/posting/entry-lines.ts';
import { itemAccs } from '../../ledger/posting/item-accounts.ts';
import { lineCalc } from '../../ledger/posting/lines.ts';
import { documentOf } from '../../ledger/posting/reversal.ts';
import type { Account, Bill, BillLine, LineInput, StockDocLine } from '../../ledger/records.ts';
import { addBookRule } from '../../ledger/rules/book-rules.ts';
import { isLineAccount } from '../../ledger/rules/offers.ts';
import { ACCOUNTS_IN, NAMED } from '../../ledger/rules/references.ts';
import { addUnique } from '../../ledger/rules/unique-keys.ts';
import type { Units } from '../../ledger/stock/units.ts';
import { NOT_NEGATIVE } from '../../ledger/values.ts';
import { GOODS_COSTS } from '../../tenancy/approvals/needed-approval.rules.ts';

/**
 * Landed costs: freight, customs duty and other costs of imported goods, spread over goods receipts. What a bill charges for goods
 * beyond the cost of their receipt is allocated in the same way. It is negative when the bill is lower.
 */

export type CostBasis = 'value' | 'qty' | 'eq';

export interface ImportCost {
  d: string;
  /** The account that is credited: usually the one on which the supplier's bill was booked. */
  acc: string;
  amt: number;
}

export interface LandedLine {
  item: string;
  wh: string;
  /** The costs of this receipt line: `stock` and `sold` together. */
  share: number;
  /** The part for goods on hand, added to their value. */
  stock: number;
  /** The part for goods that have left the warehouse, charged to cost of sales. */
  sold: number;
}

export interface LandedCost {
  id: string;
  no: string;
  date: string;
  /** The goods receipts. */
  grns: string[];
  /** How many allocations each receipt had before, so that two people can't allocate the same costs at the same time. */
  nth: number[];
  basis: CostBasis;
  costs: ImportCost[];
  total: number;
  lines: LandedLine[];
  /** The bill that has charged another price for the goods of its receipt. */
  bill?: string;
  je: string;
  status: 'posted' | 'cancelled';
}

declare module '../../kernel/state.ts' {
  interface CompanyData {
    landed: LandedCost[];
  }
}

/**
 * Whether costs can wait on the account: money and the balances of customers, suppliers and employees have documents of
 * their own.
 */
export const holdsCosts = (account: Readonly<Account>): boolean =>
  ['asset', 'liability'].includes(account.type) && isLineAccount(account) && !account.emp;

export const NO_COST_ACCOUNT = [
  'التكاليف تُخصم من حساب أصول أو خصوم، وليس من صندوق أو بنك أو من رصيد عميل أو مورد أو موظف',
  'Costs are taken from an asset or liability account, not from a cash or bank account or the balance of a customer, supplier or employee',
] as const;

/**
 * Divides the share of each receipt line by how much of the receipt is still in stock, wherever it is. No item loses more value than
 * it has.
 */
export function divide(
  lines: readonly Readonly<{ item: string; receipt: string; share: number }>[],
  stockOf: (item: string) => { units: Units; value: number },
): Pick<LandedLine, 'stock' | 'sold'>[] {
  const stocks = new Map<string, { units: Units; value: number }>();
  return lines.map(({ item, receipt, share }) => {
    const present = stocks.get(item) ?? stockOf(item);
    stocks.set(item, present);
    const stock = r2(Math.max(share * present.units.shareLeft(receipt), -present.value));
    present.value += stock;
    return { stock, sold: r2(share - stock) };
  });
}

/** Moves the costs from the accounts on which they wait to the inventory and to the cost of sales. */
export function landedLines({ lines, costs }: Pick<LandedCost, 'lines' | 'costs'>, books: Books): LineInput[] {
  const charged = lines.flatMap(({ item, stock, sold }) => {
    const accounts = itemAccs(item, books);
    return [
      { acc: accounts.inv, amount: stock },
      { acc: accounts.cogs, amount: sold },
    ];
  });
  const amounts = [...charged, ...costs.map(({ acc, amt }) => ({ acc, amount: -amt }))];
  return gather(
    amounts.filter(({ amount }) => amount).map(({ acc, amount }) => ({ acc, ...side(Math.abs(amount), amount > 0) })),
  );
}

addSum('billed differences', {
  landed: ({ bill, status, grns, lines }) =>
    bill && status === 'posted' ? lines.map(({ item, share }) => [joined(grns[0] ?? '', item), share]) : [],
});

/** The lines of a bill for received goods. Those of earlier releases name no items, but stand in the order of the receipt. */
function goodsOn({ lines }: Readonly<Bill>, received: readonly StockDocLine[], books: Books): readonly Readonly<BillLine>[] {
  const goods = lines.filter(({ asset, acc }) => !asset && acc === books.role('grni'));
  if (goods.length !== received.length || goods.some(({ item }) => item)) return goods;
  return goods.map((line, at) => ({ ...line, item: received[at]?.item ?? '' }));
}

/**
 * What a bill charges for its received goods, and what they had cost, by item. Other quantities than received are no other price: the
 * difference then waits on the account. So it does for items that the bill doesn't name. `before` is the books without the bill.
 */
function pricedGoods(bill: Readonly<Bill>, books: Books, before: Sums = books): Map<string, { charged: number; cost: number }> {
  // Lines can be loaded from several receipts.
  const ids = new Set(bill.grn ? [bill.grn] : bill.lines.flatMap(({ from }) => from ?? []));
  const receipts = [...ids].flatMap((id) => books.find('stockDocs', id) ?? []);
  const lines = receipts.flatMap((receipt) => receipt.lines);
  const goods = goodsOn(bill, lines, books);
  const priced = new Map<string, { charged: number; cost: number }>();
  for (const item of new Set(lines.map((line) => line.item))) {
    const received = lines.filter((line) => line.item === item);
    const billed = goods.filter((line) => line.item === item);
    if (Math.abs(sumQty(billed) - sumQty(received)) > SAME_QTY) continue;
    const earlier = sum(receipts, ({ id }) => before.sum('billed differences', joined(id, item)));
    priced.set(item, {
      charged: sum(billed, (line) => lineCalc(line).net),
      cost: r2(sum(received, ({ value }) => value) + earlier),
    });
  }
  return priced;
}
GOODS_COSTS.push((bill, books, before) => sum([...pricedGoods(bill, books, before).values()], ({ cost }) => cost));

/** By how much a bill charges more than its received goods have cost, by item. */
export const billedDifferences = (bill: Readonly<Bill>, books: Books): Map<string, number> =>
  new Map([...pricedGoods(bill, books)].map(([item, { charged, cost }]) => [item, r2(charged - cost)]));

COLLECTIONS.push({
  name: 'landed',
  key: 'id',
  numbered: 'no',
  counters: ['lc'],
  modules: ['inv'],
  gate: 'inv',
  postersCancel: true,
  lasting: {},
  posts: ['landed', 'price'],
  entryLines: (record: LandedCost, books) => [{ je: record.je, date: record.date, lines: landedLines(record, books) }],
  moves: ({ lines }: LandedCost) => lines.map(({ item, wh, stock }) => ({ item, wh, qty: 0, value: stock })),
  derived: ({ costs }: LandedCost) => ({ total: sum(costs, ({ amt }) => amt) }),
  inventory: ({ lines }: LandedCost, books) => lines.map(({ item }) => itemAccs(item, books).inv),
  mustPost: () => true,
});
NAMED.items.push(['landed', 'lines.item']);
NAMED.warehouses.push(['landed', 'lines.wh']);
ACCOUNTS_IN.push(['landed', 'costs.acc']);

addUnique(
  'landed costs of a receipt',
  // A bill is approved once, whoever allocates freight to its goods meanwhile.
  { landed: ({ grns, nth, bill }) => (bill ? [] : grns.map((receipt, index) => joined(receipt, String(nth[index])))) },
  () => ({
    ar: 'وُزّعت تكاليف على سند الاستلام نفسه من جهاز آخر في الوقت نفسه',
    en: 'Costs were allocated to the same goods receipt on another device at the same time',
  }),
);

addBookRule('landed cost account', {
  whilePosted: true,
  // Accounts may change later, and older allocations took costs from those of employees.
  changesOnly: true,
  touches: { landed: ({ id }) => [id] },
  check(id, books) {
    const { status, costs = [] } = books.find('landed', id) ?? {};
    const isWrong = ({ acc }: ImportCost): boolean => {
      const account = books.find('accounts', acc);
      return !!account && !holdsCosts(account);
    };
    const [ar, en] = NO_COST_ACCOUNT;
    return status === 'posted' && costs.some(isWrong) ? { ar, en } : undefined;
  },
});

addBookRule('billed difference', {
  // Who may cancel a bill can't always cancel this with it.
  changesOnly: true,
  touches: { landed: ({ id }) => [id] },
  check(id, books) {
    const record = books.find('landed', id);
    if (record?.status !== 'posted') return undefined;
    const { no, grns, costs, lines } = record;
    if (!record.bill) {
      const isSound = [...costs.map(({ amt }) => amt), ...lines.map(({ share }) => share)].every(NOT_NEGATIVE.fits);
      return isSound ? undefined : { ar: NOT_NEGATIVE.ar, en: NOT_NEGATIVE.en };
    }
    const [bill, receipt] = [books.find('bills', record.bill), books.find('stockDocs', grns[0] ?? '')];
    const isOfBill = bill?.status === 'approved' && bill.grn === receipt?.id && grns.length === 1;
    const isFromWaiting = costs.every(({ acc }) => acc === books.role('grni'));
    const left = isOfBill && receipt ? billedDifferences(bill, books) : new Map<string, number>();
    if (isFromWaiting && lines.every(({ item, share }) => !(left.get(item) ?? share))) return undefined;
    return {
      ar: `فرق السعر ${no} لا يطابق فاتورة المورد وسند استلامها`,
      en: `The price difference ${no} does not match the bill and its goods receipt`,
    };
  },
});

/** The added value belongs to the units of these goods receipts. */
addBookRule('landed receipt', {
  touches: { moves: ({ id, receipt }) => (receipt ? [id] : []) },
  check(id, books) {
    const { doc = '', receipt = '' } = books.find('moves', id) ?? {};
    const record = books.find('landed', documentOf(doc));
    if (!receipt || record?.grns.includes(receipt)) return undefined;
    return {
      ar: `حركة المخزون ليست على سند استلام من توزيع التكاليف ${record?.no ?? ''}`,
      en: `The stock move is for no goods receipt of landed costs ${record?.no ?? ''}`,
    };
  },
});
