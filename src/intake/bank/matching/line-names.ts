import { S } from '../../../kernel/state.ts';
import { owedBills, owedInvoices } from '../../../ledger/balances/party-accounts.ts';
import type { OpenDocument } from '../../../ledger/documents/allocation.ts';
import { r2 } from '../../../ledger/money.ts';
import type { Contact } from '../../../ledger/records.ts';
import { bNorm } from '../../../output/import/file/written-values.rules.ts';
import type { BankLine } from '../bank.rules.ts';
import { inDateOrder } from '../bank-book.ts';
import { type Named, withoutZeros } from './entry-matches.ts';
import { isWholeNumber, isWholeWord, Phrases } from './phrases.ts';

/** The parties and the open documents that the texts of bank lines name. */

/** The names of parties or employees in each language, with their telling words, and their positions by each of these words. */
export interface Names<P> {
  names: { party: Readonly<P>; whole: string; words: readonly string[] }[];
  byWord: Phrases<number>;
  /** The parties that were found in a text. */
  known: Map<string, Readonly<P>[]>;
}

/** Invoices and customers for money in, bills and suppliers for money out. */
export interface Side extends Names<Contact> {
  kind: 'customer_receipt' | 'supplier_payment';
  /** The documents that wait for money, in the order in which they were entered. Balances are without what lines use. */
  documents: OpenDocument[];
  byNumber: Phrases<number>;
  byAmount: Map<number, OpenDocument[]>;
  /** The documents of each party, oldest first. */
  byParty: Map<string, OpenDocument[]>;
}

export function addTo<K, V>(map: Map<K, V[]>, key: K, value: V): void {
  const values = map.get(key);
  if (values) values.push(value);
  else map.set(key, [value]);
}

/** Words that say nothing about a party. */
const EMPTY_NAMES = ['شركه', 'مؤسسه', 'company', 'trading', 'للتجاره', 'est', 'ltd'];

/** Legal forms, which banks leave out or write with other dots. */
const FORMS = ['co', 'est', 'ltd', 'llc', 'wll', 'spc', 'fze', 'fzco', 'fzllc', 'ذمم', 'شذمم', 'شمم'];
export const isForm = (word: string): boolean => FORMS.includes(word.replace(/[^\p{L}]/gu, ''));

function wordsOf(name: string): string[] {
  const words = bNorm(name)
    .split(' ')
    .filter((word) => word.length > 2 && !EMPTY_NAMES.includes(word));
  const telling = words.filter((word) => !isForm(word));
  // Alone, a word may stand for anybody.
  return telling.length > 1 ? telling : words;
}

/** What lines that are not posted yet apply to documents, except for lines that get a new suggestion. */
export function usedByOthers(lines: readonly Readonly<BankLine>[]): Map<string, number> {
  const renewed = new Set(lines.map(({ id }) => id));
  const used = new Map<string, number>();
  for (const { id, status, sug } of S.bankLines)
    if ((status === 'open' || status === 'pending') && !renewed.has(id))
      for (const { doc, amt } of sug?.alloc ?? []) used.set(doc, (used.get(doc) ?? 0) + amt);
  return used;
}

function* openDocuments(received: boolean, used: ReadonlyMap<string, number>): Generator<void, OpenDocument[]> {
  const open: OpenDocument[] = [];
  // People pay what they were asked for: what is left after the amount on their account.
  for (const [document, owed] of received ? owedInvoices() : owedBills()) {
    yield;
    open.push({ document, balance: r2(Math.max(0, owed - (used.get(document.id) ?? 0))) });
  }
  return open;
}

export function* namesOf<P extends { ar: string; en: string }>(parties: readonly Readonly<P>[]): Generator<void, Names<P>> {
  const found: Names<P> = { names: [], byWord: new Phrases(), known: new Map() };
  const add = (party: Readonly<P>, whole: string, words: readonly string[]): void => {
    for (const word of words) found.byWord.add(word, found.names.length);
    found.names.push({ party, whole, words });
  };
  for (const party of parties) {
    yield;
    for (const name of new Set([party.ar, party.en])) {
      const whole = bNorm(name);
      const words = wordsOf(name);
      add(party, whole, words);
      // Banks leave out dots: "Karim Est." is "KARIM EST" to them, but never "KARIM".
      const plain = bNorm(whole.replaceAll('.', '').replaceAll(',', ' '));
      if (words.some((word) => !plain.includes(word))) add(party, plain, [plain]);
    }
  }
  return found;
}

export function* sideFor(received: boolean, used: ReadonlyMap<string, number>): Generator<void, Side> {
  const documents = yield* openDocuments(received, used);
  const isOnSide = ({ kind, active }: Readonly<Contact>): boolean =>
    kind === (received ? 'customer' : 'supplier') && active !== false;
  const side: Side = {
    ...(yield* namesOf(S.contacts.filter(isOnSide))),
    kind: received ? 'customer_receipt' : 'supplier_payment',
    documents,
    byNumber: new Phrases(),
    byAmount: new Map(),
    byParty: new Map(),
  };
  for (const [at, open] of documents.entries()) {
    yield;
    const { document, balance } = open;
    side.byNumber.add(bNorm(document.no), at);
    const reference = 'supRef' in document ? bNorm(document.supRef) : '';
    if (reference.length >= 4) side.byNumber.add(reference, at);
    addTo(side.byAmount, balance, open);
  }
  yield;
  for (const open of documents.toSorted((a, b) => inDateOrder(a.document, b.document)))
    addTo(side.byParty, open.document.ct, open);
  return side;
}

/**
 * The parties whose name in one of the languages is in the narrative: all words of a short name, or three of a long one. A
 * single word has to stand alone. Several when their names begin alike and the bank has cut them off; where it hasn't, "Blue Palm
 * Catering" is not Blue Palm Trading, whose only telling words are the first two.
 */
export function partiesIn<P>(text: string, among: Names<P>): Readonly<P>[] {
  if (!among.names.length) return [];
  const known = among.known.get(text) ?? searchParties(text, among);
  among.known.set(text, known);
  return known;
}

function searchParties<P>(text: string, { names, byWord }: Names<P>): Readonly<P>[] {
  const hits = new Map<number, number>();
  for (const at of byWord.in(text)) hits.set(at, (hits.get(at) ?? 0) + 1);
  let alone: Set<number> | undefined;
  const isAlone = (at: number): boolean => {
    alone ??= new Set(byWord.in(text, isWholeWord));
    return alone.has(at);
  };
  let best = 0.67;
  let found: Names<P>['names'] = [];
  for (const [at, count] of [...hits].sort(([a], [b]) => a - b)) {
    const name = names[at] as Names<P>['names'][number];
    const { length } = name.words;
    const score = count / Math.min(3, length);
    if (score < best || (length === 1 && !isAlone(at))) continue;
    if (score > best) found = [];
    best = score;
    found.push(name);
  }
  const whole = found.filter(({ words }) => words.every((word) => text.includes(word)));
  const isBeginning = (name: (typeof found)[number]): boolean =>
    whole.some(
      ({ words, whole }) =>
        words.length > name.words.length && (whole.startsWith(name.whole) || name.words.every((word) => words.includes(word))),
    );
  // "Said Mohammed Stores" has the words of Mohammed Said Stores, too: whose name stands there as it is written comes first.
  const asWritten = ({ whole }: (typeof found)[number]): number => (text.includes(whole) ? whole.length : 0);
  const meant = found.filter((name) => !isBeginning(name)).sort((a, b) => asWritten(b) - asWritten(a));
  return [...new Set(meant.map(({ party }) => party))];
}

/** A line with its text, as it is searched, and the open documents of which it has the number. */
export interface ReadLine {
  line: Readonly<BankLine>;
  text: string;
  documents: readonly Readonly<OpenDocument['document']>[];
}

/** A word for a bill, then numbers: "INV 10433 and", «فاتوره رقم». */
const AFTER_BILL =
  /(?:^|[^\p{L}])(?:invs?|invoices?|bills?|ف|\p{L}*(?:فاتور|فواتير)\p{L}*(?: ضريبيه)?)(?:[^\p{L}]|no|nr|num|numbers?|and|رقم|ارقام|و)*$/u;

/** A number that a text may have by chance, such as that of a card or a terminal. The six digits of a month are one, too. */
const isCommon = (number: string): boolean =>
  !/\p{L}/u.test(number) && number.replace(/\D/g, '').length < (/\D/.test(number) ? 7 : 6);

const isClearNumber = (text: string, from: number, to: number): boolean =>
  isWholeNumber(text, from, to) && (!isCommon(text.slice(from, to)) || AFTER_BILL.test(text.slice(0, from)));

export function readLine(line: Readonly<BankLine>, side: Side): ReadLine {
  const text = bNorm(`${line.desc} ${line.ref}`);
  const found = side.byNumber.in(text, isWholeNumber);
  const clear = found.length ? side.byNumber.in(text, isClearNumber) : [];
  const parties = found.length > clear.length ? partiesIn(text, side).map(({ id }) => id) : [];
  const isMeant = (at: number): boolean => {
    const { document, balance } = side.documents[at] as OpenDocument;
    return clear.includes(at) || balance === Math.abs(line.amt) || parties.includes(document.ct);
  };
  const positions = found.filter(isMeant).sort((a, b) => a - b);
  return { line, text, documents: positions.flatMap((at) => side.documents[at]?.document ?? []) };
}

/** What the text of a line names, for comparing it with payments in the books. */
export function namedIn({ line, text, documents }: ReadLine, side: Side): Named {
  const parties = new Set(documents.length ? documents.map(({ ct }) => ct) : partiesIn(text, side).map(({ id }) => id));
  const awaited = (side.byAmount.get(Math.abs(line.amt)) ?? []).filter(
    ({ document }) => !parties.size || parties.has(document.ct),
  );
  return { text: withoutZeros(text), parties, documents: new Set(documents.map(({ id }) => id)), isAwaited: awaited.length > 0 };
}

/** Whether the text of a line names a party or a document. */
export const isNamed = ({ text, documents }: ReadLine, side: Side): boolean =>
  documents.length > 0 || partiesIn(text, side).length > 0;
