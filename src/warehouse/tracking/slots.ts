import { S } from '../../kernel/state.ts';
import { joined } from '../../ledger/books.ts';
import { groupedBy } from '../../ledger/groups.ts';
import { r4, SAME_QTY } from '../../ledger/money.ts';
import { documentOf, isReversal } from '../../ledger/posting/reversal.ts';
import type { StockMove } from '../../ledger/records.ts';
import { movesOf } from '../../ledger/stock/stock.ts';
import type { Bin } from '../bins.rules.ts';
import '../bins.rules.ts';

/** Where stock lies: by bin, lot and serial number. Nothing of it is stored; all of it is summed from the stock moves. */

/** The quantity of one item in a warehouse, a bin and a lot. Stock without a bin or a lot has an empty one. */
export interface SlotBalance {
  wh: string;
  bin: string;
  lot: string;
  exp: string;
  qty: number;
}

type Slots = Map<string, SlotBalance>;

/** Moves without those of cancelled documents, which may have had a wrong expiry date. They don't change what is there. */
function standing(moves: readonly Readonly<StockMove>[]): readonly Readonly<StockMove>[] {
  const cancelled = new Set<string>();
  for (const { doc, exp } of moves) if (exp && isReversal(doc)) cancelled.add(doc).add(documentOf(doc));
  return cancelled.size ? moves.filter(({ doc }) => !cancelled.has(doc)) : moves;
}

/** Goods that come into an empty place bring their own expiry date. Others take that of the goods that are there. */
function addToSlot(slots: Slots, { wh, bin = '', lot = '', exp = '', qty }: Readonly<StockMove>): void {
  const key = joined(wh, bin, lot);
  let slot = slots.get(key);
  if (!slot) {
    slot = { wh, bin, lot, exp, qty: 0 };
    slots.set(key, slot);
  }
  if (!slot.exp || (qty > 0 && slot.qty <= SAME_QTY)) slot.exp = exp;
  slot.qty = r4(slot.qty + qty);
}

/** The balances of an item in one warehouse or in all. */
export function slotBal(itemId: string, whId?: string): SlotBalance[] {
  const slots: Slots = new Map();
  for (const move of standing(movesOf(itemId))) if (!whId || move.wh === whId) addToSlot(slots, move);
  return [...slots.values()];
}

/** The balances of all items in one warehouse or in all, in one pass over the moves. */
export function slotMap(whId?: string): Map<string, SlotBalance[]> {
  const items = new Map<string, Slots>();
  for (const move of standing(S.moves)) {
    if (whId && move.wh !== whId) continue;
    let slots = items.get(move.item);
    if (!slots) {
      slots = new Map();
      items.set(move.item, slots);
    }
    addToSlot(slots, move);
  }
  return new Map([...items].map(([id, slots]) => [id, [...slots.values()]]));
}

/** Where a unit with a serial number is. */
export interface SerialLocation {
  item: string;
  sn: string;
  wh: string;
  bin: string;
  lot: string;
  exp: string;
  /** Moves into the place less moves out of it. The unit is there while this is above 0. */
  n: number;
}

/** The places of units in stock, of one item or of any. `serialsOf` names those of a move that are wanted. */
function locate(
  itemId: string | undefined,
  serialsOf: (move: Readonly<StockMove>) => readonly string[] | undefined,
): SerialLocation[] {
  const places = new Map<string, SerialLocation>();
  for (const move of itemId ? movesOf(itemId) : S.moves) {
    for (const sn of serialsOf(move) ?? []) {
      const { item, wh, bin = '', lot = '', exp, qty } = move;
      const key = joined(item, sn, wh, bin, lot);
      const place = places.get(key) ?? { item, sn, wh, bin, lot, exp: '', n: 0 };
      places.set(key, place);
      if (exp) place.exp = exp;
      place.n += Math.sign(qty);
    }
  }
  return [...places.values()].filter(({ n }) => n > 0);
}

/** Finds a unit in stock by its serial number, of one item or of any. */
export const snWhere = (sn: string, itemId?: string): SerialLocation | undefined =>
  locate(itemId, ({ sns }) => (sns?.includes(sn) ? [sn] : undefined))[0];

/** The units in stock of an item, or of all items, in one warehouse or in all. */
export const serialsAt = (itemId?: string, whId?: string): SerialLocation[] =>
  locate(itemId, ({ wh, sns }) => (!whId || wh === whId ? sns : undefined));

/** The expiry date of a lot, as if all of it lay in one place. */
export function lotExp(itemId: string, lot: string): string {
  const slots: Slots = new Map();
  for (const move of standing(movesOf(itemId))) if (move.lot === lot) addToSlot(slots, { ...move, wh: '', bin: '' });
  return [...slots.values()][0]?.exp ?? '';
}

/** The bin into which an item came last in a warehouse. */
export const lastBin = (itemId: string, whId: string): string =>
  movesOf(itemId).findLast(({ wh, bin, qty }) => wh === whId && bin && qty > 0)?.bin ?? '';

const { compare } = new Intl.Collator('en', { numeric: true });
/** Orders codes as people count: A-2 before A-10. */
export const byCode = compare;

/** Orders texts by their characters, so that only equal ones count as equal. */
export const textOrder = (a: string, b: string): number => (a === b ? 0 : a < b ? -1 : 1);

const binsIn = groupedBy(({ wh, active }: Readonly<Bin>) => (active === false ? [] : [wh]));

/** The active bins of a warehouse. */
export const activeBins = (whId = ''): readonly Readonly<Bin>[] => binsIn(S.bins, whId);

/** The active bins of a warehouse, in order. */
export const binsOf = (whId?: string): Readonly<Bin>[] => activeBins(whId).toSorted((a, b) => byCode(a.code, b.code));

/** What lies in a bin of one item and lot. */
export interface BinContent {
  item: string;
  lot: string;
  exp: string;
  qty: number;
}

/** The contents of a warehouse by bin. */
export function binMap(whId: string): Map<string, BinContent[]> {
  const bins = new Map<string, BinContent[]>();
  for (const [item, slots] of slotMap(whId))
    for (const { bin, lot, exp, qty } of slots) {
      if (!bin || Math.abs(qty) <= SAME_QTY) continue;
      const contents = bins.get(bin) ?? [];
      bins.set(bin, contents);
      contents.push({ item, lot, exp, qty });
    }
  return bins;
}

type Place = Readonly<Pick<Bin, 'wh' | 'code'>>;

export const binContents = ({ wh, code }: Place): BinContent[] => binMap(wh).get(code) ?? [];

export const binQty = (bin: Place): number => r4(binContents(bin).reduce((total, { qty }) => total + qty, 0));

/** Whether any stock move ever named the bin. */
export const binUsed = ({ wh, code }: Place): boolean => S.moves.some((move) => move.wh === wh && move.bin === code);
