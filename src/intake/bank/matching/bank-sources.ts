import { acc as accountOf, contact } from '../../../ledger/lookups.ts';
import type { BankSuggestion } from '../bank.rules.ts';
import { type Keyword, keywordIn, payerIn } from '../bank-keywords.ts';
import { numberOf } from '../bank-suggestion.ts';
import { isCardPayment } from '../card-sales.ts';
import type { AccountBalances } from './account-balances.ts';
import { fromNarrative, PURCHASES } from './bank-patterns.ts';
import { fromCashBox } from './cash-deposits.ts';
import { fromEmployee, isSalary, type Staff } from './employee-payments.ts';
import { UNSURE } from './entry-matches.ts';
import type { Compared, Waiting } from './entry-sums.ts';
import { isNamed, partiesIn, type ReadLine } from './line-names.ts';
import { fromAwaited } from './own-transfers.ts';
import { type Credits, fromCredit } from './refunds.ts';

/** Where the suggestion for a bank line may come from. */

/** What lines are compared with, and what was found for them so far. */
export interface Context extends Compared {
  keywords: Keyword[];
  /** Those of rules such as "POS is revenue", once the till enters card sales on an account of their own. */
  cardKeywords: Keyword[];
  /** The cash boxes of all shops. */
  boxes: readonly string[];
  /** What is on these, and on the accounts on which employees and authorities are owed. */
  balances: AccountBalances;
  staff: Staff;
  credits: Credits;
  /** What no line stands for after all were compared. */
  waiting?: Waiting;
}

type Source = (read: ReadLine, context: Context) => BankSuggestion | undefined;

/** What was found while all lines were compared with the books. */
const fromBooks: Source = ({ line }, { found }) => found.get(line.id);

/** A transfer between the company's own accounts that waits for approval. */
const fromRequest: Source = (read, { sideOf }) => {
  const awaited = fromAwaited(read.line);
  return awaited && !isNamed(read, sideOf(read.line.amt)) ? awaited : undefined;
};

function fromRule(read: ReadLine, context: Context, keywords = context.keywords): BankSuggestion | undefined {
  const { line, text } = read;
  const found = keywordIn(keywords, text, line.amt > 0 ? 'in' : 'out');
  if (!found) return undefined;
  const { id, kind, ct, acc, kw } = found.rule;
  // A keyword such as "local transfer" stands in the lines of other customers, too.
  const side = context.sideOf(line.amt);
  const namedIn = (some: string): string[] => (ct ? partiesIn(some, side).map((party) => party.id) : []);
  const named = ct && read.documents.length ? read.documents.map((document) => document.ct) : namedIn(text);
  const meant = [ct, ...namedIn(found.text)];
  // What such a rule says may not be for the person whom the text names, although no record has that name.
  const isForParty = (): boolean =>
    !!ct || (accountOf(acc)?.type === 'expense' && !PURCHASES.test(text) && fromNarrative(text, -line.amt)?.acc !== acc);
  const isForAll = !payerIn(found.text) && payerIn(text).includes(' ') && isForParty();
  const isForOther = named.length ? !named.some((party) => meant.includes(party)) : isForAll;
  const other = isForOther ? (fromNumber(read, context) ?? fromNameOrAmount(read, context)) : undefined;
  if (other?.prefer) return other;
  return {
    kind,
    ...(ct ? { ct } : { acc }),
    src: 'rule',
    rule: id,
    conf: isForOther ? UNSURE : 0.92,
    why: `قاعدة محفوظة: «${kw}»`,
    whyEn: `Saved rule: “${kw}”`,
  };
}

/** A document whose number is in the narrative; of several, the one that was entered first. */
const fromNumber: Source = ({ line, documents: [document] }, { sideOf }) => {
  if (!document) return undefined;
  return {
    kind: sideOf(line.amt).kind,
    ct: document.ct,
    src: 'match',
    conf: 0.93,
    prefer: document.id,
    why: `رقم الفاتورة في البيان: ${numberOf(document)}`,
    whyEn: `Invoice number in the narrative: ${numberOf(document)}`,
  };
};

/** Of several parties with names that begin alike, one is only a guess. */
const ALIKE = 0.6;

const fromNameOrAmount: Source = ({ line, text }, { sideOf, credits, staff }) => {
  const side = sideOf(line.amt);
  const { kind, byAmount } = side;
  const amount = Math.abs(line.amt);
  const sameAmount = (byAmount.get(amount) ?? []).filter(({ balance }) => balance === amount);
  const [first, ...alike] = isSalary(line, text, staff) ? [] : partiesIn(text, side);
  if (first) {
    const [own] = [first, ...alike].flatMap(({ id }) => sameAmount.find(({ document }) => document.ct === id) ?? []);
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
  // A refund names a customer, and is no payment to a supplier who is owed as much.
  if (!only || others.length || partiesIn(text, credits).length) return undefined;
  return {
    kind,
    ct: only.document.ct,
    src: 'match',
    conf: 0.72,
    prefer: only.document.id,
    why: `المبلغ يطابق رصيد الفاتورة ${numberOf(only.document)}`,
    whyEn: `The amount equals the balance of ${numberOf(only.document)}`,
  };
};

/** The first that has a suggestion for a line decides. */
export const SOURCES: readonly Source[] = [
  fromBooks,
  fromRequest,
  (read, context) => fromRule(read, context),
  fromNumber,
  fromNameOrAmount,
  // Not for a "DEPOSIT", which has the letters of "POS".
  (read, context) => (isCardPayment(read.line, read.text) ? fromRule(read, context, context.cardKeywords) : undefined),
  ({ line, text }, context) => fromCashBox(line, text, context),
  ({ line, text }, context) => fromEmployee(line, text, context),
  ({ line, text }, { credits }) => fromCredit(line, text, credits),
  ({ line, text }) => (line.amt > 0 ? undefined : fromNarrative(text, -line.amt)),
];
