import type { Changeset } from '../../src/cloud/merging/changesets.rules.ts';
import { fail } from '../../src/kernel/texts.ts';
import { type Books, type Change, keyIn, withChanges, withSettings } from '../../src/ledger/books.ts';
import { r2, r4, sum } from '../../src/ledger/money.ts';
import { REVERSAL } from '../../src/ledger/posting/reversal.ts';
import { countedValue, stockLines } from '../../src/ledger/posting/stock-entry.ts';
import type { JournalEntry, JournalLine, LineInput, StockDoc, StockMove } from '../../src/ledger/records.ts';
import type { OnHand } from '../../src/ledger/stock/fifo.ts';
import { issueValue } from '../../src/ledger/stock/issue-value.ts';

/**
 * Works out again what issues cost. A page values them by the stock that it knows, and others may have received or issued
 * the same items meanwhile.
 */

interface ItemStock extends OnHand {
  /** The moves of the upload so far. */
  added: readonly StockMove[];
}

/** The stock while the moves of an upload are added to it. */
class Stock {
  readonly #books: Books;
  readonly #moves: () => readonly StockMove[];
  readonly #items: Map<string, ItemStock>;

  constructor(books: Books, moves: () => readonly StockMove[], items = new Map<string, ItemStock>()) {
    this.#books = books;
    this.#moves = moves;
    this.#items = items;
  }

  copy(): Stock {
    return new Stock(this.#books, this.#moves, new Map(this.#items));
  }

  #of(item: string): ItemStock {
    const stored = (sum: string): number => this.#books.sum(sum, item);
    return this.#items.get(item) ?? { qty: r4(stored('quantity')), value: r2(stored('value')), added: [] };
  }

  add(move: StockMove): void {
    const { qty, value, added } = this.#of(move.item);
    this.#items.set(move.item, { qty: r4(qty + move.qty), value: r2(value + move.value), added: [...added, move] });
  }

  /** What the units of a move cost when they are issued now. */
  costOf({ item, qty }: StockMove): number {
    const stock = this.#of(item);
    const moves = () => [...this.#moves().filter((move) => move.item === item), ...stock.added];
    return issueValue(this.#books.find('items', item), stock, Math.abs(qty), moves);
  }
}

/** Adds the moves of a document to the stock, its issues at what they cost now. */
function issue({ kind }: StockDoc, moves: readonly StockMove[], stock: Stock): StockMove[] {
  let cost = 0;
  return moves.map((move) => {
    if (move.qty < 0) cost = stock.costOf(move);
    // A transfer brings the goods in at the value at which it has just taken them out.
    const value = move.qty < 0 ? -cost : kind === 'trn' ? cost : move.value;
    const valued = value === move.value ? move : { ...move, value };
    stock.add(valued);
    return valued;
  });
}

/** The document with the values of its moves. Of the two moves for each line of a transfer, the first takes the goods out. */
function withValues(document: StockDoc, moves: readonly StockMove[]): StockDoc {
  const values = moves.filter(({ qty }) => document.kind !== 'trn' || qty < 0).map(({ value }) => Math.abs(value));
  const lines = document.lines.map((line, n) =>
    values[n] === line.value ? line : { ...line, value: values[n] ?? 0, cost: r4((values[n] ?? 0) / Math.abs(line.qty)) },
  );
  return { ...document, lines, total: sum(lines, countedValue) };
}

const journalLine = ({ acc, dr = 0, cr = 0, proj = '', ct = '' }: LineInput): JournalLine => {
  return { acc, dr, cr, proj, cc: '', ct, note: '' };
};

/** A document with its moves and the lines of its entry. */
interface Valued {
  document: StockDoc;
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

/** The changes of an upload, with issues at what they cost after everything that is stored. `stored` gives all earlier moves. */
export const recost = (changes: Changeset, books: Books, stored: () => readonly StockMove[]): Changeset =>
  withSettings(books.settings, () => {
    const added = <T>(list: string): T[] =>
      changes.records.flatMap((change) => (change.list === list && !change.before ? [change.after as T] : []));
    const documents = new Map(added<StockDoc>('stockDocs').map((document) => [document.id, document]));
    if (!documents.size) return changes;

    const groups = new Map<string, StockMove[]>();
    for (const move of added<StockMove>('moves')) {
      const group = groups.get(move.doc) ?? [];
      groups.set(move.doc, group);
      group.push(move);
    }
    const later = withChanges(books, changes.records as Change[]);
    const reversals = new Map(added<JournalEntry>('entries').map(({ id, reversalOf = '' }) => [reversalOf, id]));
    const revised = new Map<string, object>();
    const stock = new Stock(books, stored);
    for (const [id, moves] of groups) {
      const document = documents.get(id);
      const isIssue = document && moves.some(({ qty }) => qty < 0);
      const now = isIssue ? valuedNow(document, moves, stock.copy(), later) : undefined;
      for (const move of now?.moves ?? moves.map((move) => (revised.get(move.id) as StockMove | undefined) ?? move))
        stock.add(move);
      if (!now) continue;
      for (const record of [now.document, ...now.moves]) revised.set(record.id, record);
      if (document?.je) revised.set(document.je, { lines: now.lines });
      // A document that is cancelled already takes the same values back.
      for (const [n, move] of (groups.get(id + REVERSAL) ?? []).entries())
        revised.set(move.id, { ...move, value: -(now.moves[n]?.value ?? 0) });
      const reversal = document?.je && reversals.get(document.je);
      if (reversal) revised.set(reversal, { lines: now.lines.map((line) => ({ ...line, dr: line.cr, cr: line.dr })) });
    }
    if (!revised.size) return changes;

    const records = changes.records.map((change) => {
      const record = change.after && !change.before && revised.get(keyIn(change.list, change.after));
      return record ? { ...change, after: { ...change.after, ...record } } : change;
    });
    return { ...changes, records };
  });
