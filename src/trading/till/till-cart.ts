import { CO_ID, S } from '../../kernel/state.ts';
import { nm } from '../../kernel/texts.ts';
import { contact, sale } from '../../ledger/lookups.ts';
import { r4 } from '../../ledger/money.ts';
import { itemAccs } from '../../ledger/posting/item-accounts.ts';
import type { DocTotals, Item } from '../../ledger/records.ts';
import { figure } from '../../shell/fields.ts';
import { searchText } from '../../shell/search-text.ts';
import { plPrice } from '../prices/price-lists.ts';
import { type CartLine, cartTotals, type PayMode } from './till.rules.ts';
import type { TillSale } from './till.ts';
import { walkIn } from './till-settings.ts';

/** What the cashier has entered so far. It lives as long as the page and is never stored. */

interface PosState {
  /** The company whose items are in the cart. */
  co: string;
  cart: CartLine[];
  /** The item of the line that was changed last. */
  now: string;
  ct: string;
  pay: PayMode;
  /** The text of the cash field. */
  cash: string;
  disc: number;
  /** The item category that is shown; empty: all. */
  cat: string;
  /** The search text. */
  q: string;
  /** The invoice of the last sale. */
  last: string;
  /** What was entered for the last sale, and the invoice before it. */
  sold?: Pick<PosState, 'cart' | 'now' | 'ct' | 'pay' | 'cash' | 'disc' | 'last'> | undefined;
  /** On phones: the cart lies over the goods. */
  isCart: boolean;
  /** The keypad for touch is open. */
  isPad: boolean;
}

const blankState = (): PosState => ({
  co: CO_ID,
  cart: [],
  now: '',
  ct: '',
  pay: 'cash',
  cash: '',
  disc: 0,
  cat: '',
  q: '',
  last: '',
  isCart: false,
  isPad: false,
});

export const POS: PosState = blankState();

/** Empties the till when another company was opened, and lets go of a customer who is gone. */
export function tidyTill(): void {
  if (POS.co !== CO_ID) Object.assign(POS, blankState());
  if (!contact(POS.ct)) POS.ct = walkIn()?.id ?? '';
}

/** After a sale. How it was paid and the category stay. */
export function nextCustomer(last: string): void {
  const { cart, now, ct, pay, cash, disc, last: earlier } = POS;
  POS.sold = { cart, now, ct, pay, cash, disc, last: earlier };
  Object.assign(POS, { cart: [], now: '', ct: walkIn()?.id ?? '', cash: '', disc: 0, last, isCart: false, isPad: false });
}

/**
 * Brings back the cart of the last sale when the server has refused it, unless the next one has been begun. Tells
 * whether it was refused.
 */
export function takeBackSale(): boolean {
  const { sold, cart } = POS;
  if (!sold || POS.co !== CO_ID || sale(POS.last)) return false;
  Object.assign(POS, cart.length ? { last: sold.last } : sold, { sold: undefined });
  return true;
}

const posLine = (chosen: Readonly<Item>, qty: number): CartLine => ({
  item: chosen.id,
  desc: nm(chosen),
  qty,
  price: chosen.price || 0,
  disc: 0,
  tax: chosen.tax || 'S',
  acc: itemAccs(chosen.id).rev,
});

export function addToCart(chosen: Readonly<Item>, qty: number): void {
  const line = POS.cart.find((line) => line.item === chosen.id);
  if (line) line.qty = r4(line.qty + qty);
  else POS.cart.push(posLine(chosen, qty));
  POS.now = chosen.id;
}

/** Adds one unit. It may be a piece that is in the cart already without its number. */
export function addUnit(chosen: Readonly<Item>, sn: string): void {
  const { qty = 0, sns = [] } = POS.cart.find((line) => line.item === chosen.id) ?? {};
  const numbers = [...new Set([...sns, sn])];
  addToCart(chosen, Math.max(0, numbers.length - qty));
  const line = POS.cart.find((line) => line.item === chosen.id);
  if (line) line.sns = numbers;
}

/** Sets the numbers of the units of a line. The quantity follows. */
export function setSerials(index: number, sns: string[]): void {
  const line = POS.cart[index];
  if (line) Object.assign(line, { sns, qty: sns.length || line.qty });
}

/** Sets the quantity of a line; without one above zero the line goes. */
export function setQuantity(index: number, qty: number): void {
  const line = POS.cart[index];
  if (!line) return;
  POS.now = line.item;
  if (qty > 0) line.qty = r4(qty);
  else POS.cart.splice(index, 1);
}

/** The cart as its customer pays it: by the price list, if the customer has one. */
export const pricedCart = (): CartLine[] =>
  POS.cart.map((line) => ({ ...line, price: plPrice(POS.ct, line.item, line.qty) ?? line.price }));

export const posTotals = (): DocTotals => cartTotals(pricedCart(), POS.disc);

/** The number in the cash field; nothing when it is empty, NaN when it is no number. */
export const typedCash = (): number | undefined => (POS.cash.trim() ? figure(POS.cash) : undefined);

export const clampedPercent = (text: string): number => Math.min(100, Math.max(0, figure(text)));

export const tillSale = (): TillSale => ({ cart: pricedCart(), ct: POS.ct, pay: POS.pay, cash: typedCash(), disc: POS.disc });

export const isSold = ({ type, active, price }: Item): boolean => active !== false && (type === 'service' || (price ?? 0) > 0);

const MOST = 80;

/** The items that category and search leave. */
export function posItems(): Item[] {
  const wanted = searchText(POS.q);
  const fits = ({ code, ar, en, barcode }: Item): boolean =>
    [code, ar, en, barcode].some((text) => searchText(text).includes(wanted));
  return S.items
    .filter((item) => isSold(item) && (!POS.cat || (item.cat || 'GEN') === POS.cat) && (!wanted || fits(item)))
    .slice(0, MOST);
}

/** The categories that have something to sell. */
export const posCategories = () =>
  S.itemCats.filter((category) => S.items.some((item) => item.active !== false && (item.cat || 'GEN') === category.id));
