import { type Books, joined } from '../../ledger/books.ts';
import { r2, sum } from '../../ledger/money.ts';
import { COLLECTIONS } from '../../ledger/posting/collections.ts';
import { gather } from '../../ledger/posting/entry-lines.ts';
import { itemAccs } from '../../ledger/posting/item-accounts.ts';
import { documentOf } from '../../ledger/posting/reversal.ts';
import type { Account, LineInput } from '../../ledger/records.ts';
import { addBookRule } from '../../ledger/rules/book-rules.ts';
import { isLineAccount } from '../../ledger/rules/offers.ts';
import { ACCOUNTS_IN, NAMED } from '../../ledger/rules/references.ts';
import { addUnique } from '../../ledger/rules/unique-keys.ts';

/** Landed costs: freight, customs duty and other costs of imported goods, spread over goods receipts. */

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

/** Divides the costs of a receipt line by how much of the receipt is still in stock, wherever it is. */
export function divided(share: number, left: number): Pick<LandedLine, 'stock' | 'sold'> {
  const stock = r2(share * left);
  return { stock, sold: r2(share - stock) };
}

/** Moves the costs from the accounts on which they wait to the inventory and to the cost of sales. */
export function landedLines({ lines, costs }: Pick<LandedCost, 'lines' | 'costs'>, books: Books): LineInput[] {
  const charged = lines.flatMap(({ item, stock, sold }) => {
    const accounts = itemAccs(item, books);
    return [
      { acc: accounts.inv, dr: stock },
      { acc: accounts.cogs, dr: sold },
    ];
  });
  return gather([...charged.filter(({ dr }) => dr), ...costs.map(({ acc, amt }) => ({ acc, cr: amt }))]);
}

COLLECTIONS.push({
  name: 'landed',
  key: 'id',
  numbered: 'no',
  counters: ['lc'],
  modules: ['inv'],
  gate: 'inv',
  postersCancel: true,
  lasting: {},
  posts: ['landed'],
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
  { landed: ({ grns, nth }) => grns.map((receipt, index) => joined(receipt, String(nth[index]))) },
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
