import { roundTo, unitDecimals } from '../../ledger/money.ts';
import { COLLECTIONS } from '../../ledger/posting/collections.ts';
import type { Item } from '../../ledger/records.ts';

/** Price lists: the selling prices of a group of customers. */

export interface PriceListRow {
  item: string;
  /** The quantity from which the price applies. */
  min: number;
  /** Before VAT. */
  price: number;
}

export interface PriceList {
  id: string;
  code: string;
  ar: string;
  en: string;
  /** Percentage added to the own price of items that no row prices; negative for a discount. */
  adj: number;
  /** First and last day; empty: no limit. */
  from: string;
  to: string;
  active: boolean;
  rows: PriceListRow[];
}

declare module '../../kernel/state.ts' {
  interface CompanyData {
    priceLists: PriceList[];
  }
}

declare module '../../ledger/records.ts' {
  interface Contact {
    /** The customer's price list. */
    pl?: string;
  }
}

COLLECTIONS.push({ name: 'priceLists', key: 'id', modules: ['sales'] });

export const isLive = ({ active, from, to }: Readonly<PriceList>, date: string): boolean =>
  active && (!from || date >= from) && (!to || date <= to);

/** The price of an item by the list: the highest quantity break that is reached, else the adjusted own price. */
export function listPrice(list: Readonly<PriceList>, item: Pick<Item, 'id' | 'price'>, qty: number): number | undefined {
  const rows = list.rows.filter((row) => row.item === item.id);
  // Half a kilo is charged at the price that applies from one, unless the list has breaks below one.
  const least = rows.some(({ min }) => min < 1) ? 0 : 1;
  const reached = rows.filter((row) => (row.min || 0) <= Math.max(qty || 1, least));
  if (reached.length) return reached.reduce((best, row) => (row.min > best.min ? row : best)).price;
  // An item that is sold for a fraction of a cent would become free.
  const own = item.price || 0;
  return list.adj ? roundTo(own * (1 + list.adj / 100), 10 ** unitDecimals([own])) : undefined;
}
