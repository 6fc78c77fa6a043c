import type { Changeset } from '../../src/cloud/merging/changesets.rules.ts';
import { same } from '../../src/cloud/merging/hash.rules.ts';
import { fail } from '../../src/kernel/texts.ts';
import { type Books, type Change, keyIn, withChanges, withSettings } from '../../src/ledger/books.ts';
import { r2, r4, sum } from '../../src/ledger/money.ts';
import { documentOf, isReversal, REVERSAL } from '../../src/ledger/posting/reversal.ts';
import { countedValue, stockLines } from '../../src/ledger/posting/stock-entry.ts';
import type { JournalEntry, JournalLine, LineInput, StockDoc, StockMove } from '../../src/ledger/records.ts';
import { issueValue, presentCost } from '../../src/ledger/stock/issue-value.ts';
import { costOfReturn, type OnHand, Units } from '../../src/ledger/stock/units.ts';
import { divide, type LandedCost, landedLines } from '../../src/trading/landed-costs/landed-costs.rules.ts';
import { badRequest } from '../refusals.ts';

/**
 * Works out again what issues and returns cost, and how much of import costs belongs to goods that are sold. A page values them
 * by the stock that it knows, and others may have moved the same items meanwhile.
 */

interface ItemStock extends OnHand {
  /** The moves of the upload so far. */
  added: readonly StockMove[];
}

/** The stock while the moves of an upload are added to it. */
class Stock {
  readonly #books: Books;
  /** The stored moves of an item. */
  readonly #stored: (item: string) => readonly StockMove[];
  readonly #items: Map<string, ItemStock>;

  constructor(books: Books, stored: (item: string) => readonly StockMove[], items = new Map<string, ItemStock>()) {
    this.#books = books;
    this.#stored = stored;
    this.#items = items;
  }

  copy(): Stock {
    return new Stock(this.#books, this.#stored, new Map(this.#items));
  }

  #of(item: string): ItemStock {
    const stored = (sum: string): number => this.#books.sum(sum, item);
    return this.#items.get(item) ?? { qty: r4(stored('quantity')), value: r2(stored('value')), added: [] };
  }

  add(move: StockMove): void {
    const { qty, value, added } = this.#of(move.item);
    this.#items.set(move.item, { qty: r4(qty + move.qty), value: r2(value + move.value), added: [...added, move] });
  }

  #movesOf(item: string): StockMove[] {
    return [...this.#stored(item), ...this.#of(item).added];
  }

  /** The units that came in with these receipts, and what the item is worth. */
  unitsOf(item: string, receipts: readonly string[]): { units: Units; value: number } {
    return { units: new Units(this.#movesOf(item), this.#books.settings.costing, receipts), value: this.#of(item).value };
  }

  /** What the units of a move cost when they are issued now. */
  costOf({ item, qty }: StockMove): number {
    return issueValue(this.#books.find('items', item), this.#of(item), Math.abs(qty), () => this.#movesOf(item));
  }

  /**
   * The move with the value that it has now. Returned goods come from the delivery `dn`, or come in at the present cost if they
   * had not left with the invoice of their credit note.
   */
  valued(move: StockMove, isReturn: boolean, dn: string | undefined): StockMove {
    if (move.qty < 0) return { ...move, value: -this.costOf(move) };
    if (isReturn && !dn) {
      const { item } = move;
      const cost = presentCost(this.#books.find('items', item), this.#of(item), () => this.#movesOf(item));
      return { ...move, value: r2(cost * move.qty) };
    }
    const cost = dn ? costOfReturn(this.#movesOf(move.item), this.#books.settings.costing, dn, move.qty) : undefined;
    return cost === undefined ? move : { ...move, value: r2(cost * move.qty), dn };
  }
}

/** Adds the moves of a document to the stock, its issues and returns at what they cost now. */
function issue({ kind, creditNote, lines }: StockDoc, moves: readonly StockMove[], stock: Stock): StockMove[] {
  let cost = 0;
  return moves.map((move, n) => {
    // A transfer brings the goods in at the value at which it has just taken them out.
    const isIncoming = kind === 'trn' && move.qty > 0;
    const now = isIncoming
      ? { ...move, value: cost }
      : stock.valued(move, !!creditNote, kind === 'adj' ? lines[n]?.dn : undefined);
    cost = -now.value;
    const valued = now.value === move.value && now.dn === move.dn ? move : now;
    stock.add(valued);
    return valued;
  });
}

/** The document with the values of its moves. Of the two moves for each line of a transfer, the first takes the goods out. */
function withValues(document: StockDoc, moves: readonly StockMove[]): StockDoc {
  const values = moves.filter(({ qty }) => document.kind !== 'trn' || qty < 0).map(({ value }) => Math.abs(value));
  const lines = document.lines.map((line, n) => {
    const value = values[n] ?? 0;
    const cost = value / Math.abs(line.qty);
    return value === line.value ? line : { ...line, value, cost: line.dn ? cost : r4(cost) };
  });
  return { ...document, lines, total: sum(lines, countedValue) };
}

const journalLine = ({ acc, dr = 0, cr = 0, proj = '', ct = '' }: LineInput): JournalLine => {
  return { acc, dr, cr, proj, cc: '', ct, note: '' };
};

/** A document with its moves and the lines of its entry. */
interface Valued {
  document: StockDoc | LandedCost;
  moves: readonly StockMove[];
  lines: readonly JournalLine[];
}

/** What a document posts when its issues have the cost of now. Undefined when that changes nothing. */
function valuedNow(document: StockDoc, moves: readonly StockMove[], stock: Stock, books: Books): Valued | undefined {
  const issued = issue(document, moves, stock);
  if (issued.every((move, n) => move === moves[n])) return undefined;
  const valued = withValues(document, issued);
  const lines = stockLines(valued, books).map(journalLine);
  // Goods that cost nothing have no entry. The server adds none for those that cost something meanwhile.
  if (lines.length && !document.je)
    fail(
      `تغيّرت تكلفة بضاعة السند ${document.no} في الوقت نفسه. أعد العملية`,
      `The goods of ${document.no} have changed their cost at the same moment. Do it again`,
    );
  return lines.length || !document.je ? { document: valued, moves: issued, lines } : undefined;
}

/** An allocation of import costs, divided between the goods that are in stock now and those that are sold. */
function allocatedNow(record: LandedCost, moves: readonly StockMove[], stock: Stock, books: Books): Valued | undefined {
  const received = record.grns.flatMap((receipt) =>
    (books.find('stockDocs', receipt)?.lines ?? []).map(({ item }) => ({ item, receipt })),
  );
  if (received.length !== record.lines.length || received.some(({ item }, n) => item !== record.lines[n]?.item))
    throw badRequest();
  const parts = divide(
    record.lines.map(({ share }, n) => ({ ...(received[n] as (typeof received)[number]), share })),
    (item) => stock.unitsOf(item, record.grns),
  );
  const lines = record.lines.map((line, n) => ({ ...line, ...parts[n] }));

  // Pages of the former release have no moves for goods that are sold.
  const isFormer = moves.every(({ sold }) => sold === undefined);
  const places = [...lines.keys()].filter((n) => (isFormer ? record.lines[n]?.stock : lines[n]?.share));
  if (lines.some(({ stock }, n) => stock && !places.includes(n)))
    fail(
      'تحرّكت البضاعة نفسها من جهاز آخر في الوقت نفسه. وزّع التكاليف من جديد',
      'The same goods were moved on another device at the same moment. Allocate the costs again',
    );
  if (moves.length !== places.length) throw badRequest();
  const allocated = moves.map((move, n) => {
    const [line, receipt] = [lines[places[n] ?? -1], received[places[n] ?? -1]?.receipt];
    return line ? { ...move, receipt, value: line.stock, sold: line.sold } : move;
  });
  if (same(allocated, moves) && same(lines, record.lines)) return undefined;
  const document = { ...record, lines };
  return { document, moves: allocated, lines: landedLines(document, books).map(journalLine) };
}

/** The moves that cancel a document, at its own values. Those of import costs also take back what was charged for sold goods. */
function reversed(moves: readonly StockMove[], originals: readonly StockMove[]): StockMove[] {
  if (moves.length !== originals.length) throw badRequest();
  return moves.map((move, n) => {
    const { value, receipt, sold } = originals[n] as StockMove;
    const costs = { ...(receipt && { receipt }), ...(sold !== undefined && { sold: r2(-sold) }) };
    return { ...move, value: r2(-value), ...costs };
  });
}

/** The moves of an upload by document. The named documents are there without moves, too. */
function movesByDocument(moves: readonly StockMove[], named: readonly string[]): Map<string, StockMove[]> {
  const groups = new Map<string, StockMove[]>();
  for (const move of moves) {
    const group = groups.get(move.doc) ?? [];
    groups.set(move.doc, group);
    group.push(move);
  }
  for (const id of named) if (!groups.has(id)) groups.set(id, []);
  return groups;
}

/** The allocations of import costs that an upload cancels. */
const cancelledIn = ({ records }: Changeset): string[] =>
  records
    .filter(({ list, before, after }) => list === 'landed' && before?.['status'] !== after?.['status'])
    .flatMap(({ after }) => (after?.['status'] === 'cancelled' ? [String(after['id'])] : []));

/** The changes of an upload, with issues at what they cost after everything that is stored. `stored` gives all earlier moves. */
export const recost = (changes: Changeset, books: Books, stored: () => readonly StockMove[]): Changeset =>
  withSettings(books.settings, () => {
    const added = <T>(list: string): T[] =>
      changes.records.flatMap((change) => (change.list === list && !change.before ? [change.after as T] : []));
    const documents = new Map(added<StockDoc>('stockDocs').map((document) => [document.id, document]));
    const allocations = new Map(added<LandedCost>('landed').map((record) => [record.id, record]));
    const [addedMoves, cancelled] = [added<StockMove>('moves'), cancelledIn(changes)];
    if (!documents.size && !allocations.size && !cancelled.length && !addedMoves.some(({ receipt }) => receipt)) return changes;

    const groups = movesByDocument(addedMoves, [...allocations.keys(), ...cancelled.map((id) => id + REVERSAL)]);
    const later = withChanges(books, changes.records as Change[]);
    const reversals = new Map(added<JournalEntry>('entries').map(({ id, reversalOf = '' }) => [reversalOf, id]));
    const revised = new Map<string, object>();
    const movesOf = new Map<string, readonly StockMove[]>();
    const stock = new Stock(books, (item) => {
      const moves = movesOf.get(item) ?? stored().filter((move) => move.item === item);
      movesOf.set(item, moves);
      return moves;
    });
    /** The moves of the upload with their values of now, by document. */
    const posted = new Map<string, readonly StockMove[]>();
    /** What a cancellation takes back. Only for import costs, the server reads the moves of documents that are stored. */
    const originalsOf = (id: string): readonly StockMove[] | undefined =>
      posted.get(id) ?? (cancelled.includes(id) ? stored().filter(({ doc }) => doc === id) : undefined);
    for (const [id, moves] of groups) {
      const [document, allocation] = [documents.get(id), allocations.get(id)];
      const originals = isReversal(id) ? originalsOf(documentOf(id)) : undefined;
      if (!allocation && !originals && moves.some(({ receipt }) => receipt)) throw badRequest();
      const isValued = document && (document.creditNote || moves.some(({ qty }) => qty < 0));
      const now = isValued
        ? valuedNow(document, moves, stock.copy(), later)
        : allocation && allocatedNow(allocation, moves, stock, later);
      const final = now?.moves ?? (originals ? reversed(moves, originals) : moves);
      posted.set(id, final);
      for (const [n, move] of final.entries()) {
        stock.add(move);
        if (!same(move, moves[n])) revised.set(move.id, move);
      }
      if (!now) continue;
      revised.set(now.document.id, now.document);
      const je = (document ?? allocation)?.je;
      if (je) revised.set(je, { lines: now.lines });
      const reversal = je && reversals.get(je);
      if (reversal) revised.set(reversal, { lines: now.lines.map((line) => ({ ...line, dr: line.cr, cr: line.dr })) });
    }
    if (!revised.size) return changes;

    const records = changes.records.map((change) => {
      const record = change.after && !change.before && revised.get(keyIn(change.list, change.after));
      return record ? { ...change, after: { ...change.after, ...record } } : change;
    });
    return { ...changes, records };
  });
