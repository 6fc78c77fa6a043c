import { r2, SAME_QTY } from '../money.ts';
import { documentOf, isReversal } from '../posting/reversal.ts';
import type { StockMove } from '../records.ts';

/** The quantity and value of an item in stock. */
export interface OnHand {
  qty: number;
  value: number;
}

/** The import costs that stock lacks after a cancellation, and those of each unit before and after it. */
export interface CostDifference {
  missing: number;
  before: number;
  after: number;
}

type Costing = 'avg' | 'fifo' | undefined;

const NOTHING = 1e-6;

/** What came in with one document. */
interface Receipt {
  qty: number;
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
  /** Of each unit, without import costs. Only first in, first out, takes it. */
  cost: number;
}

/** Units of a lot that have moved, and the import costs that their value included then. */
interface Part {
  lot: Lot;
  qty: number;
  known: number;
}

/** The units that a document has issued and that haven't come back. */
interface Issued {
  qty: number;
  value: number;
  parts: Part[];
}

/** Units that came back. `taken` and `value` are what `issued` had for them. */
interface Returned extends Issued {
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

/** The units of a receipt in a lot. */
const unitsOf = (receipt: Receipt, { from, qty }: Lot): number =>
  qty * (from.find((source) => source.receipt === receipt)?.share ?? 0);

/** The receipts of a lot when the units of one are gone. */
function without(receipt: Receipt, from: Lot['from']): Lot['from'] {
  const own = from.find((source) => source.receipt === receipt);
  if (!own) return from;
  return from.filter((source) => source !== own).map(({ receipt, share }) => ({ receipt, share: share / (1 - own.share) }));
}

/** The receipts of all these units together. */
function sourcesOf(parts: readonly Pick<Part, 'lot' | 'qty'>[]): Lot['from'] {
  const all = total(parts, (part) => part.qty);
  const shares = new Map<Receipt, number>();
  for (const { lot, qty } of parts.filter((part) => part.qty))
    for (const { receipt, share } of lot.from) shares.set(receipt, (shares.get(receipt) ?? 0) + (share * qty) / all);
  return [...shares].map(([receipt, share]) => ({ receipt, share }));
}

/** The import costs that were allocated to these units after they moved. */
const costsSince = (parts: readonly Part[]): number => total(parts, ({ lot, qty, known }) => qty * (costsOf(lot) - known));

/**
 * Follows the units of an item through its moves, in the order of recording. An issue takes the oldest units (first in, first
 * out) or the same share of all receipts (average cost), and what comes back is what had left.
 */
export class Units {
  readonly #isFifo: boolean;
  /**
   * The documents to tell apart: those that are cancelled, whose goods come back, or about which the caller asks. At average cost,
   * the units of all other receipts are taken together.
   */
  readonly #followed: Set<string>;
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

  constructor(moves: readonly StockMove[], costing: Costing, followed: readonly string[] = []) {
    this.#isFifo = costing === 'fifo';
    this.#followed = new Set(followed);
    for (const { doc, dn } of moves) {
      if (dn) this.#followed.add(dn);
      if (isReversal(doc)) this.#followed.add(documentOf(doc));
    }
    for (let n = 0; n < moves.length; n++) {
      const move = moves[n] as StockMove;
      const next = moves[n + 1];
      // A transfer brings in again what it has just taken out.
      if (move.qty && next?.doc === move.doc && next.qty === -move.qty && next.value === -move.value) n++;
      else this.#follow(move);
    }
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
    if (!this.#isFifo && !this.#followed.has(doc)) {
      this.#putBack(this.#others, there);
      return;
    }
    const receipt = this.#receipts.get(doc) ?? { qty: 0, costs: 0 };
    this.#receipts.set(doc, receipt);
    receipt.qty += qty;
    this.#add([{ receipt, share: 1 }], there, value / qty);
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
    const issued = this.#issued.get(doc) ?? { qty: 0, value: 0, parts: [] };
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
      if (isFollowed) parts.push({ lot, qty: taken, known: costsOf(lot) });
      lot.qty -= taken;
      open -= taken;
      if (lot.qty <= NOTHING) this.#first++;
    }
    return parts;
  }

  #takeShare(qty: number, isFollowed: boolean): Part[] {
    const share = this.#qty - qty > SAME_QTY ? qty / this.#qty : 1;
    const lots = isFollowed ? this.#counted() : [];
    const parts = lots.map((lot) => ({ lot, qty: lot.qty * share, known: costsOf(lot) }));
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
        : issued.parts.map(({ lot }, n) => this.#putBack(lot, taken[n] ?? 0));
    this.#qty += qty;
    issued.qty -= qty;
    issued.value -= due;
    for (const [n, part] of issued.parts.entries()) part.qty -= taken[n] ?? 0;
    if (!isFollowed) return;
    const earlier = this.#returned.get(doc) ?? [];
    this.#returned.set(doc, [...earlier, { qty, value: due, parts, issued, taken }]);
  }

  #addReturned({ parts }: Issued, qty: number, value: number): Part {
    const lot = this.#add(sourcesOf(parts), qty, value / qty);
    const known = costsOf(lot);
    lot.cost -= known;
    return { lot, qty, known };
  }

  #putBack(lot: Lot, qty: number): Part {
    if (!lot.qty && qty) this.#lots.push(lot);
    lot.qty += qty / this.#left;
    return { lot, qty, known: costsOf(lot) };
  }

  /** Undoes all moves of a document. */
  #cancel(doc: string): void {
    this.#counted();
    const issued = this.#issued.get(doc);
    if (issued) {
      for (const { lot, qty } of issued.parts) this.#putBack(lot, qty);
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
    const own = this.#lots.map((lot) => ({ lot, qty: unitsOf(receipt, lot) }));
    const others = this.#takeBack(own, receipt.qty);
    if (others.length) this.#replace(receipt, others);
    for (const lot of this.#lots) lot.from = without(receipt, lot.from);
  }

  /** Units of a cancelled receipt that had left before were others. */
  #replace(receipt: Receipt, others: readonly Part[]): void {
    const all = total(others, ({ qty }) => qty);
    const cost = total(others, ({ lot, qty }) => qty * lot.cost) / all;
    const other = { from: sourcesOf(others), nth: others[0]?.lot.nth ?? 0, qty: 0, cost };
    const replaced = (lot: Lot): Lot => {
      const share = lot.from.find((source) => source.receipt === receipt)?.share;
      if (!share) return lot;
      const rest = { lot: { ...lot, from: without(receipt, lot.from) }, qty: 1 - share };
      return { ...other, from: sourcesOf([{ lot: other, qty: share }, rest]) };
    };
    const lots = new Map<Lot, Lot>();
    for (const { parts } of this.#issued.values())
      for (const part of parts) {
        const lot = lots.get(part.lot) ?? replaced(part.lot);
        lots.set(part.lot, lot);
        part.lot = lot;
      }
  }

  /** Takes these units out, and others in place of those that aren't there any more. Returns the others. */
  #takeBack(parts: readonly Pick<Part, 'lot' | 'qty'>[], qty: number): Part[] {
    let open = qty;
    for (const { lot, qty } of parts) {
      const taken = Math.min(lot.qty, qty);
      lot.qty -= taken;
      open -= taken;
    }
    this.#qty -= qty - open;
    const others = open > NOTHING ? this.#take(open, true) : [];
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
    for (const lot of lots) lot.cost += receipt && own ? (value * unitsOf(receipt, lot)) / lot.qty / own : value / this.#qty;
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
      value += taken * (lot.cost + costsOf(lot));
      open -= taken;
    }
    return r2(open > NOTHING ? value + open * average() : value);
  }

  /**
   * At which cost each unit of a delivery comes back: what it cost then, with the import costs that were allocated since. It isn't
   * rounded, so that the last units take the rest. Undefined when not so many are away.
   */
  costOfReturn(delivery: string, qty: number): number | undefined {
    const issued = this.#issued.get(delivery);
    if (!issued || qty - issued.qty > SAME_QTY) return undefined;
    return (issued.value + costsSince(issued.parts)) / issued.qty;
  }

  /** The import costs of all that is in stock. */
  #importCosts(): number {
    return total(this.#counted(), (lot) => lot.qty * costsOf(lot));
  }

  /**
   * Cancels a document, whose moves of the item these are, and tells how import costs differ then. Its own values are reversed, but
   * costs may have been allocated since, or the goods may have moved.
   */
  differenceWithout(moves: readonly StockMove[]): CostDifference {
    const doc = moves[0]?.doc ?? '';
    const known = (parts: readonly Part[] = []): number => total(parts, (part) => part.qty * part.known);
    let reversed = known(this.#issued.get(doc)?.parts);
    for (const { parts } of this.#returned.get(doc) ?? []) reversed -= known(parts);
    const [before, qty] = [this.#importCosts(), this.#qty];
    this.#cancel(doc);
    for (const { receipt = '', value, sold } of moves) {
      if (sold === undefined) continue;
      this.#allocate(receipt, -value, -sold);
      reversed -= value;
    }
    const after = this.#importCosts();
    const ofEach = (costs: number, qty: number): number => (qty > SAME_QTY ? costs / qty : 0);
    return { missing: after - before - reversed, before: ofEach(before, qty), after: ofEach(after, this.#qty) };
  }
}

const allocatedIn = (moves: readonly StockMove[]): string[] => moves.flatMap(({ receipt }) => receipt ?? []);

/** See `costOfReturn` of `Units`. */
export function costOfReturn(moves: readonly StockMove[], costing: Costing, delivery: string, qty: number): number | undefined {
  const since = moves.slice(moves.findIndex(({ doc }) => doc === delivery));
  // After a cancellation, units may have others in their place, with the import costs of before.
  const counted = since.some(({ doc }) => isReversal(doc)) ? moves : since;
  return new Units(moves, costing, [delivery, ...allocatedIn(counted)]).costOfReturn(delivery, qty);
}

/** See `differenceWithout` of `Units`. */
export const differenceWithout = (moves: readonly StockMove[], costing: Costing, document: string): CostDifference =>
  new Units(moves, costing, [document, ...allocatedIn(moves)]).differenceWithout(moves.filter(({ doc }) => doc === document));
