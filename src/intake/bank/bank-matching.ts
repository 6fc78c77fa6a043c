import { keep } from '../../kernel/atomic.ts';
import { S } from '../../kernel/state.ts';
import { applyInOrder, type OpenDocument } from '../../ledger/documents/allocation.ts';
import { isFx, worthOf } from '../../ledger/documents/exchange.ts';
import { groupedBy } from '../../ledger/groups.ts';
import { entry, openBooks } from '../../ledger/lookups.ts';
import { r2, sum } from '../../ledger/money.ts';
import type { Voucher } from '../../ledger/records.ts';
import { PS } from '../../trading/till/till-settings.ts';
import { amountKey, type BankLine, type BankSuggestion } from './bank.rules.ts';
import { type BankBookItem, bLinked, isVoid, itemsOn, leftOf } from './bank-book.ts';
import { type Keyword, keywordsOf } from './bank-keywords.ts';
import {
  type CardsOnTheWay,
  cardsOnTheWay,
  otherPayouts,
  paymentsFor,
  payoutsOf,
  singlePayments,
  takePayment,
} from './card-payments.ts';
import { CARD_ROLE } from './card-sales.rules.ts';
import { customerOf, isRefund, mayPaySale, namesCards } from './card-sales.ts';
import { balancesOf } from './matching/account-balances.ts';
import { highestTransferFee } from './matching/bank-fees.ts';
import { type Context, SOURCES } from './matching/bank-sources.ts';
import { cashBoxes, isCashDeposit } from './matching/cash-deposits.ts';
import { staffNames } from './matching/employee-payments.ts';
import {
  chequeOf,
  type EntryMatches,
  entriesIn,
  hasCheque,
  matchEntries,
  type Named,
  suggestionFor,
  UNSURE,
  withoutZeros,
} from './matching/entry-matches.ts';
import { findParts } from './matching/entry-parts.ts';
import { type Direction, FEW, findSums } from './matching/entry-sums.ts';
import {
  addTo,
  isNamed,
  namedIn,
  partiesIn,
  type ReadLine,
  readLine,
  type Side,
  sideFor,
  usedByOthers,
} from './matching/line-names.ts';
import { findPayouts, linksAccount } from './matching/link-payouts.ts';
import { findOtherPayers } from './matching/other-payers.ts';
import { findTaxes, TAX_ROLES } from './matching/owed-taxes.ts';
import { addCredit, openCredits } from './matching/refunds.ts';
import { findReturned } from './matching/returned-cheques.ts';
import { mayInclude, moneyInBooks, NEAR } from './matching/same-money.ts';
import { cardsPaidTogether } from './moved-cards.ts';

/**
 * Suggests how bank lines enter the books. The functions are generators that can be interrupted anywhere: thousands
 * of lines are compared with thousands of documents without holding up the page.
 */

/** The posted amounts of an account that wait for the bank. What was cancelled is not suggested. */
function* itemsToMatch(account: string): Generator<void, Map<number, BankBookItem[]>> {
  const taken = bLinked();
  const together = new Set(cardsPaidTogether(account));
  const items = new Map<number, BankBookItem[]>();
  for (const item of itemsOn(account)) {
    yield;
    const left = leftOf(account, item, taken);
    const isTogether = together.size > 0 && together.has(amountKey(account, item.entry.id, item.amt));
    if (left && !isTogether && !isVoid(account, item, taken)) addTo(items, left.amt, left);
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
  const boxes = cashBoxes();
  return {
    keywords: keywords.filter((keyword) => !isForCards(keyword)),
    cardKeywords: keywords.filter(isForCards),
    sideOf: (amount) => sides.get(amount > 0) as Side,
    books,
    boxes,
    balances: yield* balancesOf(
      [
        ...boxes,
        linksAccount(),
        ...['sal_pay', ...TAX_ROLES].map(openBooks.role),
        ...S.employees.flatMap(({ accs }) => Object.values(accs ?? {})),
      ],
      lines,
    ),
    staff: yield* staffNames(),
    credits: yield* openCredits(),
    found: new Map(),
    unsure: new Set(),
  };
}

const owes = (party: string, { byParty }: Side): boolean => !!byParty.get(party)?.some(({ balance }) => balance > 0);

/** Finds the entries that lines stand for. All lines of an amount are compared at once. */
function* findEntries(
  lines: readonly ReadLine[],
  { books, sideOf, boxes }: Pick<Context, 'books' | 'sideOf' | 'boxes'>,
  matches: EntryMatches,
): Generator<void, void> {
  const groups = new Map<readonly BankBookItem[], { line: Readonly<BankLine>; named: Named }[]>();
  const until = new Map<string, string>();
  for (const { acc, date } of [...S.bankLines, ...lines.map(({ line }) => line)])
    if (date > (until.get(acc) ?? '')) until.set(acc, date);
  const isFromBox = ({ entry, amt }: BankBookItem): boolean => amt > 0 && entry.lines.some(({ acc }) => boxes.includes(acc));
  for (const read of lines) {
    yield;
    const { line, text } = read;
    const items = books.get(line.acc)?.get(r2(line.amt));
    if (!items) continue;
    const side = sideOf(line.amt);
    const named = namedIn(read, side);
    // A transfer from a customer who still owes money doesn't come from a cash box.
    if ([...named.parties].some((party) => owes(party, side)) && !isCashDeposit(line.amt, text) && items.every(isFromBox))
      continue;
    addTo(groups, items, { line, named });
  }
  for (const [items, group] of groups) yield* matchEntries(group, items, until.get(group[0]?.line.acc ?? '') ?? '', matches);
}

/** Finds the lines for single card sales, and for those that customers got back. */
function* findCardSales(
  lines: readonly ReadLine[],
  { account, items }: CardsOnTheWay,
  { found, sideOf, boxes }: Context,
): Generator<void, void> {
  const sales = new Map<number, BankBookItem[]>();
  for (const item of items) if (!item.entry.reversedBy) addTo(sales, item.amt, item);
  const books = new Map(lines.map(({ line }) => [line.acc, sales]));
  const matches: EntryMatches = { found: new Map(), unsure: new Set() };
  yield* findEntries(lines, { books, sideOf, boxes }, matches);
  for (const [id, sale] of matches.found) found.set(id, { ...sale, kind: 'transfer', acc: account, conf: UNSURE });
}

/** Finds the lines that pay card sales of the till, unless they name a customer or an invoice. */
function* findCardPayments(lines: readonly ReadLine[], context: Context): Generator<void, void> {
  const { found, sideOf, books } = context;
  const cards = cardsOnTheWay(lines.map(({ line }) => line));
  if (!cards) return;
  const open = lines.filter(({ line }) => !found.has(line.id));
  yield* findCardSales(
    open.filter(({ line, text }) => isRefund(line, text)),
    cards,
    context,
  );
  const unnamed: Readonly<BankLine>[] = [];
  const byCustomer = new Map<string, Readonly<BankLine>[]>();
  for (const read of open) {
    yield;
    const { line } = read;
    if (line.amt <= 0) continue;
    const side = sideOf(line.amt);
    if (mayPaySale(line, read.text) && !isNamed(read, side)) unnamed.push(line);
    const [customer = '', ...others] = namedIn(read, side).parties;
    if (customer && !others.length && !owes(customer, side)) addTo(byCustomer, customer, line);
  }
  for (const [id, payment] of singlePayments(unnamed, cards)) found.set(id, payment);
  const together = unnamed.filter(({ id }) => !found.has(id));
  const taken = entriesIn(found);
  const left = {
    ...cards,
    left: r2(cards.left - sum(unnamed, ({ id, amt }) => (found.has(id) ? amt : 0))),
    items: cards.items.filter(({ entry }) => !taken.has(entry.id)),
  };
  for (const [customer, own] of byCustomer) {
    yield;
    const payouts = payoutsOf(customer, own, left);
    for (const [id, payout] of payouts) found.set(id, payout);
    if (payouts.length) left.items = left.items.filter((item) => customerOf(item) !== customer);
  }
  const payments = paymentsFor(left, together);
  for (const line of together) {
    yield;
    const waiting = (): BankBookItem[] => {
      const matched = entriesIn(found);
      return [...(books.get(line.acc)?.values() ?? [])].flat().filter(({ entry }) => !matched.has(entry.id));
    };
    const day = payments.days.get(line.id);
    const payment = day && takePayment(line, day, left, waiting);
    if (payment) found.set(line.id, payment);
  }
  const others = together.filter(({ id }) => !found.has(id));
  for (const [id, payout] of otherPayouts(others, payments, left)) found.set(id, payout);
  // The cashier may have taken a transfer for a card payment.
  yield* findCardSales(
    open.filter(({ line, text }) => !found.has(line.id) && mayPaySale(line, text)),
    left,
    context,
  );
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

/** Turns a suggestion that would enter money again into the entry that has it, or names the entries. */
function withoutRepeat(
  { line, text }: ReadLine,
  suggestion: BankSuggestion | undefined,
  { waiting, found, books }: Context,
): BankSuggestion | undefined {
  const { kind, ct = '', acc, prefer, conf = 0, why, whyEn } = suggestion ?? {};
  // An invoice of just this amount waits for it.
  if (!waiting || prefer || found.has(line.id)) return suggestion;
  const around = (direction: Direction) => waiting.around(line.acc, direction, ct, line.date, NEAR, NEAR);
  const groups = line.amt > 0 ? around(true) : [...around(false), ...around('cheques')];
  let count = 0;
  for (const { items } of groups) count += items.length;
  // Among many entries, only those of the same amount count.
  const same = count > FEW ? (books.get(line.acc)?.get(r2(line.amt)) ?? []) : [];
  const isLeft = (item: BankBookItem): boolean => groups.some(({ items }) => items.includes(item));
  const near = count > FEW ? same.filter(isLeft) : groups.flatMap(({ items }) => items);
  if (!near.length) return suggestion;
  const isFee = kind === 'bank_fee';
  const [entered] = moneyInBooks(
    line,
    isFee ? near.filter(({ entry }) => entry.lines.some((other) => other.acc === acc)) : near,
    mayInclude(acc),
    // What a party has paid or was paid may be entered without the bank's fee for the transfer.
    ct ? highestTransferFee : undefined,
  );
  if (!entered) return suggestion;
  const [first, ...others] = entered;
  const item = others.length ? undefined : near.find(({ entry, amt }) => entry.id === first?.je && amt === r2(line.amt));
  const cheque = item && chequeOf(item.entry);
  if (item && (!cheque || hasCheque(withoutZeros(text), cheque))) {
    waiting.use(line.acc, [item]);
    return suggestionFor(item, NEAR, false);
  }
  const numbers = [...new Set(entered.map(({ je }) => entry(je)?.no))].slice(0, 5);
  return (
    suggestion && {
      ...suggestion,
      conf: Math.min(UNSURE, conf),
      why: `${why} · قد يكون في الدفاتر من قبل: ${numbers.join('، ')}`,
      whyEn: `${whyEn} · may be in the books already: ${numbers.join(', ')}`,
    }
  );
}

const cancelledFor = groupedBy(({ status, bankLine }: Readonly<Voucher>) =>
  status === 'cancelled' && bankLine ? [bankLine] : [],
);

/** Whether a line was posted like this and the voucher was cancelled: it may have been wrong. */
const wasUndone = ({ id }: Readonly<BankLine>, { kind, ct = '', acc = '' }: BankSuggestion): boolean =>
  kind !== 'match' &&
  cancelledFor(S.vouchers, id).some((voucher) => (ct ? voucher.ct === ct : !voucher.ct && voucher.counterAcc === acc));

function bSuggest(read: ReadLine, context: Context): BankSuggestion | undefined {
  const { line, documents } = read;
  let suggestion: BankSuggestion | undefined;
  for (const source of SOURCES) {
    suggestion ??= source(read, context);
    // A rule that has entered the line on a wrong account would do so again.
    if (suggestion?.src === 'rule' && !suggestion.ct && wasUndone(line, suggestion)) suggestion = undefined;
  }
  suggestion = withoutRepeat(read, suggestion, context);
  if (!suggestion) return undefined;
  const side = context.sideOf(line.amt);
  const isMeant = ({ document }: OpenDocument): boolean => documents.includes(document);
  const own = side.byParty.get(suggestion.ct ?? '') ?? [];
  const open = [...own.filter(isMeant), ...own.filter((document) => !isMeant(document))];
  const settling = bWithDocs(suggestion, line, open);
  const isRepeated = !context.found.has(line.id) && wasUndone(line, settling);
  if (context.unsure.has(line.id) || isRepeated) settling.conf = Math.min(UNSURE, settling.conf ?? 0);
  addCredit(context.credits, line, settling);
  // The next lines find what this one leaves.
  for (const { doc, amt } of settling.alloc ?? []) {
    const paid = open.find(({ document }) => document.id === doc);
    if (paid) paid.balance = r2(paid.balance - amt);
  }
  return settling;
}

/** Whether matching may replace the suggestion of a line: not one that the user has chosen, unless its posting was cancelled. */
const isOurs = (line: Readonly<BankLine>): boolean =>
  line.status === 'open' && (line.sug?.src !== 'user' || wasUndone(line, line.sug));

/** The suggestions for lines by their ids, in the order given; null when nothing fits. Changes nothing. */
export function* suggestionsFor(lines: readonly Readonly<BankLine>[]): Generator<void, Map<string, BankSuggestion | null>> {
  const open = lines.filter(isOurs);
  const context = yield* contextFor(open);
  const read: ReadLine[] = [];
  for (const line of open) {
    yield;
    read.push(readLine(line, context.sideOf(line.amt)));
  }
  // What is found for a line leaves less for those after it, and for the next step.
  yield* findEntries(read, context, context);
  yield* findReturned(read, context);
  yield* findCardPayments(read, context);
  context.waiting = yield* findSums(read, context, NEAR);
  yield* findParts(read, context, context.waiting);
  const suggestions = new Map<string, BankSuggestion | null>();
  function* suggest(lines: readonly ReadLine[]): Generator<void, ReadLine[]> {
    for (const each of lines) {
      yield;
      suggestions.set(each.line.id, bSuggest(each, context) ?? null);
    }
    return lines.filter(({ line }) => !suggestions.get(line.id));
  }
  // A payment that names its document or has its amount gets it, also when an earlier one of the party could take it.
  // A refund may be of what came on the same statement.
  const rank = (read: ReadLine): number => {
    const { line, text, documents } = read;
    const side = context.sideOf(line.amt);
    if (documents.length) return 0;
    if (!isNamed(read, side) && partiesIn(text, context.credits).length) return 3;
    return side.byAmount.has(Math.abs(line.amt)) ? 1 : 2;
  };
  const ranks = new Map(read.map((each) => [each, rank(each)]));
  const rest = yield* suggest(read.sort((a, b) => (ranks.get(a) ?? 0) - (ranks.get(b) ?? 0)));
  // Of several documents with the amount of a line, only one may be left now.
  const unknown = yield* suggest(rest);
  yield* findPayouts(unknown, context);
  yield* findOtherPayers(unknown, context);
  yield* findTaxes(read, suggestions, context);
  yield* suggest(unknown.filter(({ line }) => context.found.has(line.id)));
  return suggestions;
}

/** Stores what was found. Without anything better, the suggestion of the AI stays. */
export function storeSuggestions(found: ReadonlyMap<string, BankSuggestion | null>): void {
  for (const line of S.bankLines) {
    const suggestion = found.get(line.id);
    if (suggestion !== undefined && isOurs(line) && (suggestion || line.sug?.src !== 'ai')) keep(line).sug = suggestion;
  }
}
