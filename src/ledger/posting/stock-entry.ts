import { fail } from '../../kernel/texts.ts';
import type { Books } from '../books.ts';
import { role } from '../lookups.ts';
import { r2 } from '../money.ts';
import type { LineInput, StockDoc, StockDocLine, StockMove } from '../records.ts';
import { gather } from './entry-lines.ts';
import { type ItemAccounts, itemAccs } from './item-accounts.ts';

/** Whether a line adds stock at a given cost. */
export const comesIn = ({ kind }: Pick<StockDoc, 'kind'>, { qty }: Pick<StockDocLine, 'qty'>): boolean =>
  kind === 'grn' || (kind === 'adj' && qty > 0);

/** A stock move that a record implies. */
export type ImpliedMove = Pick<StockMove, 'item' | 'wh' | 'qty' | 'value'>;

/** The stock moves of a line. A transfer takes the goods out of one warehouse, then brings them into the other. */
export function lineMoves(d: Pick<StockDoc, 'kind' | 'wh' | 'wh2'>, { item, ...line }: StockDocLine): ImpliedMove[] {
  const sign = comesIn(d, line) ? 1 : -1;
  const [qty, value] = [sign * Math.abs(line.qty), sign * (line.value ?? 0)];
  const move = { item, wh: d.wh, qty, value };
  return d.kind === 'trn' ? [move, { item, wh: d.wh2 ?? '', qty: -qty, value: -value }] : [move];
}

/** A line's share in the total of its document. Negative for shortages. */
export const countedValue = (line: StockDocLine): number => (line.qty > 0 ? 1 : -1) * (line.value ?? 0);

/**
 * The offset account of an adjustment. Returned goods reduce the cost of sales of their category. Refuses cash accounts: an
 * adjustment moves no money.
 */
function offsetOf({ adjAcc, creditNote }: StockDoc, accounts: ItemAccounts, books: Books): string {
  if (!adjAcc) return creditNote ? accounts.cogs : accounts.adj;
  if (books.find('accounts', adjAcc)?.cash)
    fail('الحساب المقابل لتسوية المخزون لا يكون صندوقاً أو بنكاً', 'A stock adjustment cannot post to a cash or bank account');
  return adjAcc;
}

/**
 * Where received goods come from: the account on which they wait for their bill, or on which an earlier bill has put them.
 * A bill can have goods on several inventory accounts.
 */
function sourceOf({ adjAcc, ct, billed }: StockDoc, inventory: string, books: Books): Pick<LineInput, 'acc' | 'ct'> {
  if (!adjAcc) return { acc: role('grni', books), ct };
  const isBilledOn = (account: string): boolean =>
    !!books.find('bills', billed ?? '')?.lines.some((line) => line.acc === account && !line.asset);
  if (!isBilledOn(adjAcc))
    fail('بضاعة السند ليست على هذا الحساب في فاتورة المورد', 'The bill has not put the received goods on this account');
  return { acc: isBilledOn(inventory) ? inventory : adjAcc };
}

/** The amounts that a line posts, based on its stored value. Credits are negative debits. */
function amountsOf(d: StockDoc, line: StockDocLine, books: Books): LineInput[] {
  const { value = 0 } = line;
  const accounts = itemAccs(line.item, books);
  if (comesIn(d, line)) {
    const offset = d.kind === 'grn' ? sourceOf(d, accounts.inv, books) : { acc: offsetOf(d, accounts, books), proj: d.proj };
    return [
      { acc: accounts.inv, dr: value },
      { ...offset, dr: -value },
    ];
  }
  const charged = d.kind === 'dn' ? accounts.cogs : offsetOf(d, accounts, books);
  return [
    { acc: charged, proj: d.proj, dr: value },
    { acc: accounts.inv, dr: -value },
  ];
}

/** One line for all that post to the same accounts: those come from the category. Stock counts have thousands of lines. */
function byCategory(d: Readonly<StockDoc>, books: Books): StockDocLine[] {
  const sums = new Map<string, StockDocLine & { value: number }>();
  for (const line of d.lines) {
    const { value = 0 } = line;
    const key = `${comesIn(d, line)}|${books.find('items', line.item)?.cat}`;
    const known = sums.get(key);
    if (known) known.value = r2(known.value + value);
    else sums.set(key, { ...line, value });
  }
  return [...sums.values()];
}

/** The entry lines of a stock document. Empty for transfers, and for adjustments whose lines cancel out. */
export function stockLines(d: Readonly<StockDoc>, books: Books): LineInput[] {
  if (d.kind === 'trn') return [];
  const amounts = gather(byCategory(d, books).flatMap((line) => amountsOf(d, line, books)));
  const lines = amounts
    .filter((line) => line.dr)
    .map((line) => ((line.dr ?? 0) > 0 ? line : { ...line, dr: 0, cr: -(line.dr ?? 0) }));
  return lines.length >= 2 ? lines : [];
}
