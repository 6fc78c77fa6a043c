import { COLLECTIONS } from './collections.ts';
import { CENT } from './posting.ts';
import type { CompanyData, JournalEntry, StockDoc, StockMove } from './records.ts';

/** Something unsound in a document. Code and reference tell it from every other, so that two lists can be compared. */
export interface Fault {
  code: 'balance' | 'date' | 'account' | 'reversal' | 'entry' | 'key' | 'number' | 'stock';
  /** The collection and the record, and what in it is meant. */
  ref: string;
  ar: string;
  en: string;
}

/** The faults that one list has and an earlier one had not. */
export function newFaults(before: readonly Fault[], after: readonly Fault[]): Fault[] {
  const known = new Set(before.map((one) => `${one.code} ${one.ref}`));
  return after.filter((one) => !known.has(`${one.code} ${one.ref}`));
}

type Report = (code: Fault['code'], ref: string, ar: string, en: string) => void;

/** What is unsound in a company's books. It reads the document alone and each of its records once. */
export function checkBooks(d: CompanyData): Fault[] {
  const faults: Fault[] = [];
  const report: Report = (code, ref, ar, en) => faults.push({ code, ref, ar, en });
  checkKeys(d, report);
  const entries = new Map(d.entries.map((one) => [one.id, one]));
  checkEntries(d, entries, report);
  checkDocuments(d, entries, report);
  checkStock(d, report);
  return faults;
}

/** Each record has a key and, within its kind, a number of its own. */
function checkKeys(d: CompanyData, report: Report): void {
  const lists = d as unknown as Record<string, Record<string, string>[] | undefined>;
  for (const { name, key, numbered } of COLLECTIONS) {
    const list = lists[name] ?? [];
    for (const id of repeated(list.map((one) => one[key] ?? '')))
      report('key', `${name} ${id}`, `سجل مكرر: ${id}`, `Duplicate record: ${id}`);
    if (!numbered) continue;
    const given = list.filter((one) => one[numbered]);
    if (!repeated(given.map((one) => one[numbered] ?? '')).length) continue;
    // Kinds count for themselves and may share a prefix.
    for (const no of repeated(given.map((one) => `${one['kind'] ?? ''} ${one[numbered]}`)))
      report('number', `${name} ${no}`, `رقم مكرر: ${no}`, `Duplicate number: ${no}`);
  }
}

/** The texts that occur more than once. */
function repeated(texts: readonly string[]): string[] {
  // Numbers mostly rise, and what rises does not repeat.
  if (texts.every((text, i) => i === 0 || (texts[i - 1] ?? '') < text)) return [];
  if (new Set(texts).size === texts.length) return [];
  const seen = new Set<string>();
  return texts.filter((text) => seen.size === seen.add(text).size);
}

const DATE = /^\d{4}-\d{2}-\d{2}$/;

/** Posted entries balance, are dated, stand on posting accounts, and know their reversal as it knows them. */
function checkEntries(d: CompanyData, entries: ReadonlyMap<string, JournalEntry>, report: Report): void {
  const postable = new Map(d.accounts.map((one) => [one.code, one.postable]));
  for (const { id, no, date, status, lines, reversedBy, reversalOf } of d.entries) {
    if (status !== 'posted') continue;
    let dr = 0;
    let cr = 0;
    for (const line of lines) {
      dr += line.dr;
      cr += line.cr;
      if (postable.get(line.acc)) continue;
      report(
        'account',
        `entries ${id} ${line.acc}`,
        `القيد ${no} على حساب غير صالح: ${line.acc}`,
        `Entry ${no} is on an unusable account: ${line.acc}`,
      );
    }
    // An amount that is text would pass a plain comparison.
    if (!(Number.isFinite(dr) && Number.isFinite(cr) && Math.abs(dr - cr) <= CENT + 1e-6))
      report('balance', `entries ${id}`, `القيد ${no} غير متوازن`, `Entry ${no} is not balanced`);
    if (!DATE.test(date)) report('date', `entries ${id}`, `تاريخ القيد ${no} غير صالح`, `Entry ${no} has no valid date`);
    if ((reversedBy && entries.get(reversedBy)?.reversalOf !== id) || (reversalOf && entries.get(reversalOf)?.reversedBy !== id))
      report('reversal', `entries ${id}`, `القيد ${no} وقيده العكسي غير مترابطين`, `Entry ${no} and its reversal are not linked`);
  }
}

/** What has been issued has its entry. */
function checkDocuments(d: CompanyData, entries: ReadonlyMap<string, JournalEntry>, report: Report): void {
  const check = (
    name: string,
    one: { id: string; no?: string; code?: string },
    je: string | undefined,
    issued: boolean,
  ): void => {
    if ((!je && !issued) || (je && entries.get(je)?.status === 'posted')) return;
    const no = one.no || one.code || one.id;
    report('entry', `${name} ${one.id}`, `المستند ${no} بلا قيد`, `Document ${no} has no entry`);
  };
  for (const one of d.sales) check('sales', one, one.je, one.status === 'issued');
  for (const one of d.bills) check('bills', one, one.je, one.status !== 'draft');
  for (const one of d.vouchers) check('vouchers', one, one.je, true);
  for (const one of d.payrolls) check('payrolls', one, one.je, one.status !== 'draft');
  for (const one of d.vatReturns) check('vatReturns', one, one.je, true);
  for (const one of d.depRuns) check('depRuns', one, one.je, one.total > 0);
  for (const one of d.assets) check('assets', one, one.je, false);
  for (const one of d.assets) check('assets', one, one.dispJe, one.status === 'disposed');
  // Transfers and adjustments that cancel out post nothing.
  for (const one of d.stockDocs) check('stockDocs', one, one.je, false);
}

/** What a document should have moved: the lines as posted, or mirrored by its cancellation. */
function sameMoves(d: StockDoc, moves: readonly StockMove[], sign: 1 | -1): boolean {
  const net = new Map<string, { qty: number; value: number }>();
  const add = (item: string, wh: string | undefined, qty: number, value: number): void => {
    const key = wh === d.wh ? item : `${item} ${wh}`;
    const held = net.get(key);
    if (held) {
      held.qty += qty;
      held.value += value;
    } else net.set(key, { qty, value });
  };
  for (const move of moves) add(move.item, move.wh, move.qty, move.value);
  for (const { item, qty, value = 0 } of d.lines) {
    const into = d.kind === 'grn' || (d.kind === 'adj' && qty > 0) ? -sign : sign;
    add(item, d.wh, into * Math.abs(qty), into * value);
    if (d.kind === 'trn') add(item, d.wh2, -sign * qty, -sign * value);
  }
  for (const { qty, value } of net.values()) if (!(Math.abs(qty) < 0.0001 && Math.abs(value) < CENT)) return false;
  return true;
}

/** Stock documents and the ledger of moves say the same. Moves of other documents, such as landed costs, are theirs. */
function checkStock(d: CompanyData, report: Report): void {
  const moves = new Map<string, StockMove[]>();
  for (const { id, status } of d.stockDocs) {
    moves.set(id, []);
    if (status === 'cancelled') moves.set(`${id}:x`, []);
  }
  for (const move of d.moves) {
    // The mirror of a document that still stands counts with the document, which then has one move too many.
    const own = moves.get(move.doc) ?? (move.doc.endsWith(':x') ? moves.get(move.doc.slice(0, -2)) : undefined);
    own?.push(move);
  }
  for (const one of d.stockDocs) {
    if (
      sameMoves(one, moves.get(one.id) ?? [], 1) &&
      (one.status !== 'cancelled' || sameMoves(one, moves.get(`${one.id}:x`) ?? [], -1))
    )
      continue;
    report(
      'stock',
      `stockDocs ${one.id}`,
      `حركات المخزون لا تطابق المستند ${one.no}`,
      `Stock moves do not match document ${one.no}`,
    );
  }
}
