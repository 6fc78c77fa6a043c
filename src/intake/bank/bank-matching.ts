import { keep } from '../../kernel/atomic.ts';
import { S } from '../../kernel/state.ts';
import { owedBills, owedInvoices } from '../../ledger/balances/party-accounts.ts';
import { applyInOrder, type OpenDocument } from '../../ledger/documents/allocation.ts';
import { isFx, worthOf } from '../../ledger/documents/exchange.ts';
import { contact, openBooks } from '../../ledger/lookups.ts';
import { r2 } from '../../ledger/money.ts';
import type { Contact } from '../../ledger/records.ts';
import { bNorm } from '../../output/import/file/written-values.rules.ts';
import { PS } from '../../trading/till/till-settings.ts';
import { amountKey, type BankLine, type BankSuggestion } from './bank.rules.ts';
import { type BankBookItem, bLinked, inDateOrder, itemsOn } from './bank-book.ts';
import { type Keyword, keywordsOf, ruleFor } from './bank-keywords.ts';
import { fromNarrative } from './bank-patterns.ts';
import { numberOf } from './bank-suggestion.ts';
import { CARD_ROLE } from './card-sales.rules.ts';
import { cardsOnTheWay, isCardPayment, mayPaySale, namesCards, takePayment } from './card-sales.ts';
import { type EntryMatches, matchEntries, type Named, UNSURE, withoutZeros } from './entry-matches.ts';
import { cardsPaidTogether } from './moved-cards.ts';
import { fromAwaited } from './own-transfers.ts';
import { isWholeNumber, isWholeWord, Phrases } from './phrases.ts';

/**
 * Suggests how bank lines enter the books. The functions are generators that can be interrupted anywhere: thousands
 * of lines are compared with thousands of documents without holding up the page.
 */

/** Invoices and customers for money in, bills and suppliers for money out. */
interface Side {
  kind: 'customer_receipt' | 'supplier_payment';
  /** The documents that wait for money, in the order in which they were entered. Balances are without what lines use. */
  documents: OpenDocument[];
  byNumber: Phrases<number>;
  byAmount: Map<number, OpenDocument[]>;
  /** The documents of each party, oldest first. */
  byParty: Map<string, OpenDocument[]>;
  /** The names of the parties in each language, with their number of words, and their positions by each of these words. */
  names: { party: Readonly<Contact>; words: number }[];
  byWord: Phrases<number>;
}

interface Context {
  keywords: Keyword[];
  /** Those of rules such as "POS is revenue", once the till enters card sales on an account of their own. */
  cardKeywords: Keyword[];
  sideOf: (amount: number) => Side;
  /** What the books hold on each account and no line stands for yet, by amount. */
  books: Map<string, Map<number, BankBookItem[]>>;
}

function addTo<K, V>(map: Map<K, V[]>, key: K, value: V): void {
  const values = map.get(key);
  if (values) values.push(value);
  else map.set(key, [value]);
}

/** Words that say nothing about a party. */
const EMPTY_NAMES = ['شركه', 'مؤسسه', 'company', 'trading', 'للتجاره', 'est', 'ltd'];

const wordsOf = (name: string): string[] =>
  bNorm(name)
    .split(' ')
    .filter((word) => word.length > 2 && !EMPTY_NAMES.includes(word));

/** What lines that are not posted yet apply to documents, except for lines that get a new suggestion. */
function usedByOthers(lines: readonly Readonly<BankLine>[]): Map<string, number> {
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

function* sideFor(received: boolean, used: ReadonlyMap<string, number>): Generator<void, Side> {
  const documents = yield* openDocuments(received, used);
  const side: Side = {
    kind: received ? 'customer_receipt' : 'supplier_payment',
    documents,
    byNumber: new Phrases(),
    byAmount: new Map(),
    byParty: new Map(),
    names: [],
    byWord: new Phrases(),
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
  for (const party of S.contacts) {
    yield;
    if (party.kind !== (received ? 'customer' : 'supplier') || party.active === false) continue;
    for (const name of new Set([party.ar, party.en])) {
      const words = wordsOf(name);
      for (const word of words) side.byWord.add(word, side.names.length);
      side.names.push({ party, words: words.length });
    }
  }
  return side;
}

/** The posted amounts of an account that wait for the bank. What was cancelled is not suggested. */
function* itemsToMatch(account: string): Generator<void, Map<number, BankBookItem[]>> {
  const linked = new Set([...bLinked(), ...cardsPaidTogether(account)]);
  const items = new Map<number, BankBookItem[]>();
  for (const item of itemsOn(account)) {
    yield;
    const { id, reversedBy, reversalOf } = item.entry;
    if (!linked.has(amountKey(account, id, item.amt)) && !reversedBy && !reversalOf) addTo(items, item.amt, item);
  }
  return items;
}

function* contextFor(lines: readonly Readonly<BankLine>[]): Generator<void, Context> {
  const sides = new Map<boolean, Side>();
  const books: Context['books'] = new Map();
  const used = usedByOthers(lines);
  for (const { acc, amt } of lines) {
    if (!sides.has(amt > 0)) sides.set(amt > 0, yield* sideFor(amt > 0, used));
    yield;
    if (!books.has(acc)) books.set(acc, yield* itemsToMatch(acc));
  }
  const isForCards = ({ rule, text }: Keyword): boolean =>
    rule.kind === 'revenue' && rule.dir === 'in' && namesCards(text) && PS().card === openBooks.role(CARD_ROLE);
  const keywords = keywordsOf(S.bankRules);
  return {
    keywords: keywords.filter((keyword) => !isForCards(keyword)),
    cardKeywords: keywords.filter(isForCards),
    sideOf: (amount) => sides.get(amount > 0) as Side,
    books,
  };
}

/** A line with its text, as it is searched, and the open documents of which it has the number. */
interface ReadLine {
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

function readLine(line: Readonly<BankLine>, side: Side): ReadLine {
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
function namedIn({ line, text, documents }: ReadLine, side: Side): Named {
  const parties = new Set(documents.length ? documents.map(({ ct }) => ct) : partiesIn(text, side).map(({ id }) => id));
  const awaited = (side.byAmount.get(Math.abs(line.amt)) ?? []).filter(
    ({ document }) => !parties.size || parties.has(document.ct),
  );
  return { text: withoutZeros(text), parties, documents: new Set(documents.map(({ id }) => id)), isAwaited: awaited.length > 0 };
}

/** The entries that lines stand for. All lines of an amount are compared at once. */
function* entriesFor(lines: readonly ReadLine[], { books, sideOf }: Context): Generator<void, EntryMatches> {
  const matches: EntryMatches = { found: new Map(), unsure: new Set() };
  const groups = new Map<readonly BankBookItem[], { line: Readonly<BankLine>; named: Named }[]>();
  for (const read of lines) {
    yield;
    const { line } = read;
    const items = books.get(line.acc)?.get(r2(line.amt));
    if (items) addTo(groups, items, { line, named: namedIn(read, sideOf(line.amt)) });
  }
  for (const [items, group] of groups) yield* matchEntries(group, items, matches);
  return matches;
}

/** Whether the text of a line names a party or a document. */
const isNamed = ({ text, documents }: ReadLine, side: Side): boolean => documents.length > 0 || partiesIn(text, side).length > 0;

/** Finds the lines that pay card sales of the till, unless they name a customer or an invoice. */
function* findCardPayments(lines: readonly ReadLine[], context: Context, { found }: EntryMatches): Generator<void, void> {
  const cards = cardsOnTheWay(lines.map(({ line }) => line));
  if (!cards) return;
  const others: ReadLine[] = [];
  for (const read of lines) {
    yield;
    const { line, text } = read;
    if (!mayPaySale(line, text) || found.has(line.id)) continue;
    const payment = isCardPayment(line, text) && !isNamed(read, context.sideOf(line.amt)) && takePayment(line, cards);
    if (payment) found.set(line.id, payment);
    else others.push(read);
  }
  // The cashier may have taken a transfer for a card payment.
  const books = new Map(others.map(({ line }) => [line.acc, cards.sales]));
  const sales = yield* entriesFor(others, { ...context, books });
  for (const [id, sale] of sales.found) found.set(id, { ...sale, kind: 'transfer', acc: cards.account, conf: UNSURE });
}

function fromRules(text: string, received: boolean, keywords: readonly Keyword[]): BankSuggestion | undefined {
  const rule = ruleFor(keywords, text, received ? 'in' : 'out');
  if (!rule) return undefined;
  const { id, kind, ct, acc, kw } = rule;
  return {
    kind,
    ...(ct ? { ct } : { acc }),
    src: 'rule',
    rule: id,
    conf: 0.92,
    why: `قاعدة محفوظة: «${kw}»`,
    whyEn: `Saved rule: “${kw}”`,
  };
}

/** A document whose number is in the narrative; of several, the one that was entered first. */
function fromNumber([document]: ReadLine['documents'], { kind }: Side): BankSuggestion | undefined {
  if (!document) return undefined;
  return {
    kind,
    ct: document.ct,
    src: 'match',
    conf: 0.93,
    prefer: document.id,
    why: `رقم الفاتورة في البيان: ${numberOf(document)}`,
    whyEn: `Invoice number in the narrative: ${numberOf(document)}`,
  };
}

/**
 * The parties whose name in one of the languages is in the narrative: all words of a short name, or three of a long one. A
 * single word has to stand alone. Several when their names begin alike and the bank has cut them off.
 */
function partiesIn(text: string, { names, byWord }: Side): Readonly<Contact>[] {
  const hits = new Map<number, number>();
  for (const at of byWord.in(text)) hits.set(at, (hits.get(at) ?? 0) + 1);
  const alone = new Set(byWord.in(text, isWholeWord));
  let best = 0.67;
  let found = new Set<Readonly<Contact>>();
  for (const [at, count] of [...hits].sort(([a], [b]) => a - b)) {
    const { party, words } = names[at] as Side['names'][number];
    const score = count / Math.min(3, words);
    if (score < best || (words === 1 && !alone.has(at))) continue;
    if (score > best) found = new Set();
    best = score;
    found.add(party);
  }
  return [...found];
}

/** Of several parties with names that begin alike, one is only a guess. */
const ALIKE = 0.6;

function fromNameOrAmount(text: string, amount: number, side: Side): BankSuggestion | undefined {
  const { kind, byAmount } = side;
  const sameAmount = (byAmount.get(amount) ?? []).filter(({ balance }) => balance === amount);
  const [first, ...alike] = partiesIn(text, side);
  if (first) {
    const own = sameAmount.find(({ document }) => [first, ...alike].some(({ id }) => document.ct === id));
    const party = contact(own?.document.ct) ?? first;
    return {
      kind,
      ct: party.id,
      src: 'match',
      conf: alike.length ? ALIKE : own ? 0.9 : UNSURE,
      ...(own && { prefer: own.document.id }),
      why: `اسم ${party.ar || party.en} في البيان${own ? ' ومبلغ فاتورة مطابق' : ''}`,
      whyEn: `Name of ${party.en || party.ar} in the narrative${own ? ' and a matching invoice amount' : ''}`,
    };
  }
  const [only, ...others] = sameAmount;
  if (!only || others.length) return undefined;
  return {
    kind,
    ct: only.document.ct,
    src: 'match',
    conf: 0.72,
    prefer: only.document.id,
    why: `المبلغ يطابق رصيد الفاتورة ${numberOf(only.document)}`,
    whyEn: `The amount equals the balance of ${numberOf(only.document)}`,
  };
}

/** What cards and banks add at most for changing money, beside the saved rate. */
const MARKUP = 0.03;

/** Applies the amount of a line to the open documents of its party: the preferred one first, then the oldest. */
export function bWithDocs(
  suggestion: BankSuggestion,
  { amt, date }: Readonly<BankLine>,
  open: readonly OpenDocument[],
): BankSuggestion {
  const { kind = '', ct, prefer } = suggestion;
  if (!ct || !['customer_receipt', 'supplier_payment'].includes(kind)) return suggestion;
  const isPreferred = ({ document }: OpenDocument): boolean => document.id === prefer;
  const ordered = [...open.filter(isPreferred), ...open.filter((document) => !isPreferred(document))];
  const money = Math.abs(amt);
  const alloc = [...applyInOrder(ordered, money, date)].map(([doc, amt]) => ({ doc, amt }));
  const [first, ...others] = alloc;
  const paid = others.length ? undefined : open.find(({ document }) => document.id === first?.doc);
  const worth = paid && isFx(paid.document) && first?.amt === paid.balance ? worthOf(paid.balance, paid.document, date) : 0;
  return { ...suggestion, alloc, ...(money > worth && money <= worth * (1 + MARKUP) && { inFull: true }) };
}

function bSuggest(read: ReadLine, context: Context, { found, unsure }: EntryMatches): BankSuggestion | undefined {
  const { line, text, documents } = read;
  const received = line.amt > 0;
  const amount = Math.abs(line.amt);
  const side = context.sideOf(line.amt);
  const awaited = fromAwaited(line);
  const suggestion =
    found.get(line.id) ??
    (awaited && !isNamed(read, side) ? awaited : undefined) ??
    fromRules(text, received, context.keywords) ??
    fromNumber(documents, side) ??
    fromNameOrAmount(text, amount, side) ??
    // Not for a "DEPOSIT", which has the letters of "POS".
    (isCardPayment(line, text) ? fromRules(text, received, context.cardKeywords) : undefined) ??
    (received ? undefined : fromNarrative(text, amount));
  if (!suggestion) return undefined;
  const isMeant = ({ document }: OpenDocument): boolean => documents.includes(document);
  const own = side.byParty.get(suggestion.ct ?? '') ?? [];
  const open = [...own.filter(isMeant), ...own.filter((document) => !isMeant(document))];
  const settling = bWithDocs(suggestion, line, open);
  if (unsure.has(line.id)) settling.conf = Math.min(UNSURE, settling.conf ?? 0);
  // The next lines find what this one leaves.
  for (const { doc, amt } of settling.alloc ?? []) {
    const paid = open.find(({ document }) => document.id === doc);
    if (paid) paid.balance = r2(paid.balance - amt);
  }
  return settling;
}

/** Whether matching may replace the suggestion of a line: never one that the user has chosen. */
const isOurs = ({ status, sug }: Readonly<BankLine>): boolean => status === 'open' && sug?.src !== 'user';

/** The suggestions for lines by their ids, in the order given; null when nothing fits. Changes nothing. */
export function* suggestionsFor(lines: readonly Readonly<BankLine>[]): Generator<void, Map<string, BankSuggestion | null>> {
  const open = lines.filter(isOurs);
  const context = yield* contextFor(open);
  const read: ReadLine[] = [];
  for (const line of open) {
    yield;
    read.push(readLine(line, context.sideOf(line.amt)));
  }
  const entries = yield* entriesFor(read, context);
  yield* findCardPayments(read, context, entries);
  const suggestions = new Map<string, BankSuggestion | null>();
  // A payment that names its document gets it, also when an earlier one of the party could take it.
  for (const each of read.sort((a, b) => Number(!a.documents.length) - Number(!b.documents.length))) {
    yield;
    suggestions.set(each.line.id, bSuggest(each, context, entries) ?? null);
  }
  return suggestions;
}

/** Stores what was found. Without anything better, the suggestion of the AI stays. */
export function storeSuggestions(found: ReadonlyMap<string, BankSuggestion | null>): void {
  for (const line of S.bankLines) {
    const suggestion = found.get(line.id);
    if (suggestion !== undefined && isOurs(line) && (suggestion || line.sug?.src !== 'ai')) keep(line).sug = suggestion;
  }
}
