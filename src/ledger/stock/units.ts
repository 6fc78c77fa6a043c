import { r2, SAME_QTY } from '../money.ts';
import { documentOf, isReversal } from '../posting/reversal.ts';
import type { StockMove } from '../records.ts';

/** The quantity and value of an item in stock. */
export interface OnHand {
  qty: number;
  value: number;
}

/** The value that stock lacks after a cancellation, and the cost of each unit before and after it. */
export interface CostDifference {
  missing: number;
  before: number;
  after: number;
}

type Costing = 'avg' | 'fifo' | undefined;

const NOTHING = 1e-6;

/** What came in with one document. */
interface Receipt {
  /** How many lots had arrived before it. */
  nth: number;
  qty: number;
  /** Of each unit, without import costs. */
  cost: number;
  /** The import costs of each unit so far: the same for all units of a receipt, wherever they are. */
  costs: number;
}

/** Units that are equal: those of a receipt, or returned ones that may come from several. */
interface Lot {
  /** The receipts, and how much of the lot comes from each. */
  from: readonly { receipt: Receipt; share: number }[];
  /** The place in the order of arrival. */
  nth: number;
  qty: number;
  /** Of each unit, without import costs. */
  cost: number;
  /** Import costs of each unit that an earlier release has added to those in stock. They stay there when a receipt is cancelled. */
  added?: number;
}

/** Units of a lot that have moved. */
interface Part {
  lot: Lot;
  qty: number;
  /** Of each unit, without import costs. At average cost, that of the lot changes with the units that it gets later. */
  cost: number;
  /** What each unit cost when it moved, with its import costs. */
  known: number;
}

/** The units that a document has issued and that haven't come back. */
interface Issued {
  /** How many lots had arrived when it got its units. */
  nth: number;
  qty: number;
  value: number;
  parts: Part[];
}

/** Units that came back. `taken` and `value` are what `issued` had for them. */
interface Returned extends Omit<Issued, 'nth'> {
  issued: Issued;
  taken: number[];
}

const total = <T>(list: Iterable<T>, of: (element: T) => number): number => {
  let sum = 0;
  for (const element of list) sum += of(element);
  return sum;
};

/** The import costs of each unit of a lot. */
const costsOf = ({ from }: Lot): number => total(from, ({ receipt, share }) => share * receipt.costs);

const shareOf = (receipt: Receipt, { from }: Lot): number => from.find((source) => source.receipt === receipt)?.share ?? 0;

/** The units of a receipt in a lot. */
const unitsOf = (receipt: Receipt, lot: Lot): number => lot.qty * shareOf(receipt, lot);

/** Units of a lot at what they cost now. */
const partOf = (lot: Lot, qty: number): Part => ({ lot, qty, cost: lot.cost, known: lot.cost + costsOf(lot) });

/** Takes the units of a receipt out of a lot. */
function takeOut(receipt: Receipt, lot: Lot): void {
  const own = shareOf(receipt, lot);
  if (!own) return;
  const rest = 1 - own;
  lot.qty *= rest;
  lot.from = lot.from.flatMap((source) => (source.receipt === receipt ? [] : { ...source, share: source.share / rest }));
  if (rest > NOTHING) lot.cost = (lot.cost - own * receipt.cost) / rest;
}

/** An empty lot for units like all these together. */
function mixOf(parts: readonly Part[]): Lot {
  const all = total(parts, (part) => part.qty);
  const shares = new Map<Receipt, number>();
  for (const { lot, qty } of parts.filter((part) => part.qty))
    for (const { receipt, share } of lot.from) shares.set(receipt, (shares.get(receipt) ?? 0) + (share * qty) / all);
  const from = [...shares].map(([receipt, share]) => ({ receipt, share }));
  return { from, nth: 0, qty: 0, cost: total(parts, ({ qty, cost }) => qty * cost) / all };
}

/** A lot with other units in place of those of a receipt. */
function replace(receipt: Receipt, lot: Lot, others: readonly Part[]): Lot {
  const [share, rest] = [shareOf(receipt, lot), { ...lot }];
  takeOut(receipt, rest);
  return { ...mixOf([partOf(mixOf(others), share), partOf(rest, 1 - share)]), nth: others[0]?.lot.nth ?? 0 };
}

/** By how much the cost of these units has changed after they moved: import costs were allocated, or a receipt was cancelled. */
const costsSince = (parts: readonly Part[]): number =>
  total(parts, ({ lot, qty, cost, known }) => qty * (cost + costsOf(lot) - known));

/**
 * Follows the units of an item through its moves, in the order of recording. An issue takes the oldest units (first in, first
 * out) or the same share of all receipts (average cost), and what comes back is what had left.
 */
export class Units {
  readonly #isFifo: boolean;
  /** Whether units have their own cost, or only import costs. */
  readonly #hasOwnCosts: boolean;
  /**
   * The documents to tell apart: those that are cancelled, whose goods come back, or about which the caller asks. At average cost,
   * the units of all other receipts are taken together, with all their import costs from the beginning.
   */
  readonly #followed: Set<string>;
  /** By document: the quantity that it brings in, and the import costs that are allocated to it sooner or later. */
  readonly #totals = new Map<string, { qty: number; costs: number }>();
  readonly #receipts = new Map<string, Receipt>();
  readonly #issued = new Map<string, Issued>();
  readonly #returned = new Map<string, Returned[]>();
  #qty = 0;
  #arrived = 0;
  readonly #others: Lot = { from: [], nth: -1, qty: 0, cost: 0 };
  /** In the order of arrival. Those before `#first` are empty. */
  #lots: Lot[] = [];
  #first = 0;
  /** At average cost, an issue doesn't change each lot: their quantities are to be multiplied by this. */
  #left = 1;

  constructor(moves: readonly StockMove[], costing: Costing, followed: readonly string[] = [], hasOwnCosts = true) {
    this.#isFifo = costing === 'fifo';
    this.#hasOwnCosts = hasOwnCosts;
    this.#followed = new Set(followed);
    for (const { doc, dn, qty, value, receipt, sold } of moves) {
      if (dn) this.#followed.add(dn);
      if (isReversal(doc)) this.#followed.add(documentOf(doc));
      if (qty > 0) this.#totalOf(doc).qty += qty;
      else if (!qty && receipt && sold !== undefined) this.#totalOf(receipt).costs += value + sold;
    }
    for (let n = 0; n < moves.length; n++) {
      const move = moves[n] as StockMove;
      const next = moves[n + 1];
      // A transfer brings in again what it has just taken out.
      if (move.qty && next?.doc === move.doc && next.qty === -move.qty && next.value === -move.value) n++;
      else this.#follow(move);
    }
  }

  #totalOf(doc: string): { qty: number; costs: number } {
    const known = this.#totals.get(doc) ?? { qty: 0, costs: 0 };
    this.#totals.set(doc, known);
    return known;
  }

  #follow({ doc, qty, value, receipt, sold, dn = '' }: StockMove): void {
    const issued = this.#issued.get(dn);
    if (!qty) {
      if (receipt) this.#allocate(receipt, value, sold);
    } else if (isReversal(doc)) this.#cancel(documentOf(doc));
    else if (qty < 0) this.#issue(doc, -qty, -value);
    else if (issued && qty - issued.qty <= SAME_QTY) this.#bringBack(doc, qty, value, issued);
    else this.#receive(doc, qty, value);
  }

  #receive(doc: string, qty: number, value: number): void {
    this.#qty += qty;
    // Units that were issued before they came in are gone.
    const there = Math.max(0, Math.min(qty, this.#qty));
    const cost = this.#hasOwnCosts ? value / qty : 0;
    if (!this.#isFifo && !this.#followed.has(doc)) {
      const total = this.#totalOf(doc);
      this.#putBack(this.#others, there, cost + total.costs / total.qty);
      return;
    }
    const receipt = this.#receipts.get(doc) ?? { nth: this.#arrived, qty: 0, cost: 0, costs: 0 };
    this.#receipts.set(doc, receipt);
    receipt.qty += qty;
    receipt.cost += ((cost - receipt.cost) * qty) / receipt.qty;
    this.#add([{ receipt, share: 1 }], there, cost);
  }

  #add(from: Lot['from'], qty: number, cost: number): Lot {
    const lot = { from, nth: this.#arrived++, qty: qty / this.#left, cost };
    this.#lots.push(lot);
    return lot;
  }

  #issue(doc: string, qty: number, value: number): void {
    const isFollowed = this.#followed.has(doc);
    const parts = this.#take(qty, isFollowed);
    if (!isFollowed) return;
    const issued = this.#issued.get(doc) ?? { nth: this.#arrived, qty: 0, value: 0, parts: [] };
    issued.qty += qty;
    issued.value += value;
    issued.parts.push(...parts);
    this.#issued.set(doc, issued);
  }

  #take(qty: number, isFollowed: boolean): Part[] {
    const parts = this.#isFifo ? this.#takeOldest(qty, isFollowed) : this.#takeShare(qty, isFollowed);
    this.#qty -= qty;
    return parts;
  }

  #takeOldest(qty: number, isFollowed: boolean): Part[] {
    const parts: Part[] = [];
    let open = qty;
    while (open > NOTHING && this.#first < this.#lots.length) {
      const lot = this.#lots[this.#first] as Lot;
      const taken = Math.min(lot.qty, open);
      if (isFollowed) parts.push(partOf(lot, taken));
      lot.qty -= taken;
      open -= taken;
      if (lot.qty <= NOTHING) this.#first++;
    }
    return parts;
  }

  #takeShare(qty: number, isFollowed: boolean): Part[] {
    const share = this.#qty - qty > SAME_QTY ? qty / this.#qty : 1;
    const lots = isFollowed ? this.#counted() : [];
    const parts = lots.map((lot) => partOf(lot, lot.qty * share));
    this.#left *= 1 - share;
    if (this.#left < NOTHING) this.#counted();
    return parts;
  }

  /** The lots with their present quantities, without the empty ones. */
  #counted(): Lot[] {
    this.#lots = this.#lots.filter((lot) => {
      lot.qty *= this.#left;
      if (lot.qty <= NOTHING) lot.qty = 0;
      return lot.qty > 0;
    });
    this.#first = 0;
    this.#left = 1;
    return this.#lots;
  }

  /** At average cost, units come back to their receipts. First in, first out, they are the newest ones. */
  #bringBack(doc: string, qty: number, value: number, issued: Issued): void {
    const share = Math.min(1, qty / issued.qty);
    const taken = issued.parts.map((part) => part.qty * share);
    const due = value - share * costsSince(issued.parts);
    const isFollowed = this.#followed.has(doc);
    const parts =
      this.#isFifo || isFollowed
        ? [this.#addReturned(issued, qty, value)]
        : issued.parts.map(({ lot, cost }, n) => this.#putBack(lot, taken[n] ?? 0, cost));
    this.#qty += qty;
    issued.qty -= qty;
    issued.value -= due;
    for (const [n, part] of issued.parts.entries()) part.qty -= taken[n] ?? 0;
    if (!isFollowed) return;
    const earlier = this.#returned.get(doc) ?? [];
    this.#returned.set(doc, [...earlier, { qty, value: due, parts, issued, taken }]);
  }

  #addReturned({ parts }: Issued, qty: number, value: number): Part {
    const lot = this.#add(mixOf(parts).from, qty, 0);
    if (this.#hasOwnCosts) lot.cost = value / qty - costsOf(lot);
    return partOf(lot, qty);
  }

  /** Adds units to a lot, at their own cost. */
  #putBack(lot: Lot, qty: number, cost: number): Part {
    if (!lot.qty && qty) this.#lots.push(lot);
    lot.qty += qty / this.#left;
    if (qty) lot.cost += ((cost - lot.cost) * qty) / this.#left / lot.qty;
    return partOf(lot, qty);
  }

  /** Undoes all moves of a document. */
  #cancel(doc: string): void {
    this.#counted();
    const issued = this.#issued.get(doc);
    if (issued) {
      for (const { lot, qty, cost } of issued.parts) this.#putBack(lot, qty, cost);
      this.#lots.sort((one, other) => one.nth - other.nth);
      this.#qty += issued.qty;
      this.#issued.delete(doc);
    }
    for (const { issued, taken, qty, value, parts } of this.#returned.get(doc) ?? []) {
      issued.qty += qty;
      issued.value += value;
      for (const [n, part] of issued.parts.entries()) part.qty += taken[n] ?? 0;
      this.#takeBack(parts, qty);
    }
    this.#returned.delete(doc);
    const receipt = this.#receipts.get(doc);
    if (!receipt) return;
    this.#receipts.delete(doc);
    const gone = new Map<Part, Lot>();
    for (const issued of this.#issued.values()) {
      const parts = issued.nth > receipt.nth ? issued.parts.filter(({ lot }) => shareOf(receipt, lot)) : [];
      if (parts.length) issued.nth = this.#arrived;
      for (const part of parts) gone.set(part, { ...part.lot });
    }
    const own = total(this.#lots, (lot) => unitsOf(receipt, lot));
    for (const lot of this.#lots) takeOut(receipt, lot);
    this.#qty -= own;
    const others = this.#takeOthers(receipt.qty - own);
    if (!others.length) return;

    // Its units that had left before were others.
    const replaced = new Map<Lot, Lot>();
    for (const [part, before] of gone) {
      const lot = replaced.get(part.lot) ?? replace(receipt, before, others);
      replaced.set(part.lot, lot);
      Object.assign(part, { lot, cost: lot.cost });
    }
  }

  /** Takes these units out, and others in place of those that aren't there any more. */
  #takeBack(parts: readonly Pick<Part, 'lot' | 'qty'>[], qty: number): void {
    let open = qty;
    for (const { lot, qty } of parts) {
      const taken = Math.min(lot.qty, qty);
      lot.qty -= taken;
      open -= taken;
    }
    this.#qty -= qty - open;
    this.#takeOthers(open);
  }

  #takeOthers(qty: number): Part[] {
    const others = qty > NOTHING ? this.#take(qty, true) : [];
    this.#counted();
    return others;
  }

  #allocate(id: string, value: number, sold: number | undefined): void {
    const receipt = this.#receipts.get(id);
    // Earlier releases don't say what was sold.
    if (sold === undefined) this.#spread(value, receipt);
    else if (receipt) receipt.costs += (value + sold) / receipt.qty;
  }

  /** Adds value to the units of a receipt, or to all when none of it are there. */
  #spread(value: number, receipt?: Receipt): void {
    if (!this.#isFifo) return;
    const lots = this.#counted();
    const own = receipt ? total(lots, (lot) => unitsOf(receipt, lot)) : 0;
    for (const lot of lots) {
      const added = receipt && own ? (value * unitsOf(receipt, lot)) / lot.qty / own : value / this.#qty;
      lot.added = (lot.added ?? 0) + added;
    }
  }

  /** How much of a receipt is still in stock, from 0 to 1. */
  shareLeft(id: string): number {
    const receipt = this.#receipts.get(id);
    if (!receipt) return 0;
    return Math.min(1, total(this.#counted(), (lot) => unitsOf(receipt, lot)) / receipt.qty);
  }

  /** What the oldest units cost. Those beyond all receipts are valued at the average cost. */
  costOfOldest(qty: number, average: () => number): number {
    let [open, value] = [qty, 0];
    for (let n = this.#first; open > NOTHING && n < this.#lots.length; n++) {
      const lot = this.#lots[n] as Lot;
      const taken = Math.min(lot.qty, open);
      value += taken * (lot.cost + costsOf(lot) + (lot.added ?? 0));
      open -= taken;
    }
    return r2(open > NOTHING ? value + open * average() : value);
  }

  /**
   * At which cost each unit of a delivery comes back: what it cost then, with the import costs that were allocated since. It isn't
   * rounded, so that the last units take the rest. Goods that a bill charges at 0.00 never cost less than nothing. Undefined when not
   * so many are away.
   */
  costOfReturn(delivery: string, qty: number): number | undefined {
    const issued = this.#issued.get(delivery);
    if (!issued || qty - issued.qty > SAME_QTY) return undefined;
    return Math.max(0, (issued.value + costsSince(issued.parts)) / issued.qty);
  }

  /** What all units in stock cost. */
  #value(): number {
    return total(this.#counted(), (lot) => lot.qty * (lot.cost + costsOf(lot)));
  }

  /**
   * Cancels a document, whose moves of the item these are, and tells what stock lacks then. Its own values are reversed, but
   * costs may have been allocated since, or the goods may have moved.
   */
  differenceWithout(moves: readonly StockMove[]): CostDifference {
    const doc = moves[0]?.doc ?? '';
    const known = (parts: readonly Part[] = []): number => total(parts, (part) => part.qty * part.known);
    let reversed = known(this.#issued.get(doc)?.parts);
    for (const { parts } of this.#returned.get(doc) ?? []) reversed -= known(parts);
    const receipt = this.#receipts.get(doc);
    if (receipt) reversed -= receipt.qty * receipt.cost;
    const [before, qty] = [this.#value(), this.#qty];
    this.#cancel(doc);
    for (const { receipt = '', value, sold } of moves) {
      if (sold === undefined) continue;
      this.#allocate(receipt, -value, -sold);
      reversed -= value;
    }
    const after = this.#value();
    const ofEach = (costs: number, qty: number): number => (qty > SAME_QTY ? costs / qty : 0);
    return { missing: after - before - reversed, before: ofEach(before, qty), after: ofEach(after, this.#qty) };
  }
}

/** The receipts whose import costs were allocated since a document moved these goods. */
const allocatedSince = (moves: readonly StockMove[], document: string): string[] =>
  moves.slice(moves.findIndex(({ doc }) => doc === document)).flatMap(({ receipt }) => receipt ?? []);

/** See `costOfReturn` of `Units`. */
export const costOfReturn = (moves: readonly StockMove[], costing: Costing, delivery: string, qty: number): number | undefined =>
  new Units(moves, costing, [delivery, ...allocatedSince(moves, delivery)]).costOfReturn(delivery, qty);

/** See `differenceWithout` of `Units`. */
export function differenceWithout(
  moves: readonly StockMove[],
  costing: Costing,
  document: string,
  hasOwnCosts?: boolean,
): CostDifference {
  const own = moves.filter(({ doc }) => doc === document);
  const followed = allocatedSince(own.some(({ qty, dn }) => qty < 0 || dn) ? moves : own, document);
  return new Units(moves, costing, [document, ...followed], hasOwnCosts).differenceWithout(own);
}
