import { daysBetween } from '../../../ledger/dates.ts';
import { bill, entry as entryWith, sale, voucher } from '../../../ledger/lookups.ts';
import type { JournalEntry, Voucher } from '../../../ledger/records.ts';
import { bNorm } from '../../../output/import/file/written-values.rules.ts';
import type { BankLine, BankSuggestion } from '../bank.rules.ts';
import type { BankBookItem } from '../bank-book.ts';
import { CHEQUE } from './bank-patterns.ts';
import { isWholeNumber } from './phrases.ts';

/**
 * Finds the lines whose payment somebody has entered already. Several payments may have the same amount: what the text of a
 * line names decides before the dates do, over all lines.
 */

/** What the text of a line names: its parties, and the open documents of which it has the number. */
export interface Named {
  text: string;
  parties: ReadonlySet<string>;
  documents: ReadonlySet<string>;
  /** Whether a document of one of these parties, or of anybody when the text names none, waits for just this amount. */
  isAwaited: boolean;
}

/** How many days the bank may book a payment before or after its entry. */
export const DAYS_TO_BOOK = 5;
/** People take cheques to the bank when they pass by. */
const CHEQUE_DAYS = 30;
/** The confidence of suggestions that aren't approved together with others. */
export const UNSURE = 0.75;

/**
 * Why a line matches an entry: its text has a number of the payment, names the party or the return, or names nobody else. Last, it names another
 * document of the party: whoever has entered the payment may have settled the oldest one instead.
 */
const REASONS = ['number', 'party', 'amount', 'other document'] as const;
type Reason = (typeof REASONS)[number];

const isIn = (text: string, number: string): boolean => {
  for (let at = text.indexOf(number); at >= 0; at = text.indexOf(number, at + 1))
    if (isWholeNumber(text, at, at + number.length)) return true;
  return false;
};

/** Banks write the number of a cheque with or without the zeros before it. */
export const withoutZeros = (text: string): string => text.replace(/(^|\D)0+(?=\d)/g, '$1');

/** The voucher of an entry, or the one that it cancels. */
function voucherOf({ src, reversalOf }: Readonly<JournalEntry>): Readonly<Voucher> | undefined {
  const source = reversalOf ? entryWith(reversalOf)?.src : src;
  return source?.t === 'voucher' ? voucher(source.id) : undefined;
}

/** The number of the cheque that an entry stands for, if it may be one. Those of a new account are short, with zeros before them. */
export function chequeOf(entry: Readonly<JournalEntry>): string {
  const ref = voucherOf(entry)?.ref ?? '';
  const number = withoutZeros(ref);
  return ref.length > 3 && /^\d{3,}$/.test(number) ? number : '';
}

/** Whether a text has the number of a cheque. */
export const hasCheque = (text: string, cheque: string): boolean => !!cheque && isIn(text, cheque);

/** Whether the bank may show an entry so many days before or after it, with this text. */
export const isInTime = (days: number, text: string, cheque: string): boolean =>
  days <= DAYS_TO_BOOK || (days <= CHEQUE_DAYS && hasCheque(text, cheque));

/** The number after the word for a cheque. */
export const chequeIn = (text: string): string | undefined => text.match(`(?:${CHEQUE})\\D*(\\d+)`)?.[1];

/** Whether a text has the number of another cheque, which is as long. */
export const namesOtherCheque = (text: string, cheque: string): boolean =>
  chequeIn(text)?.length === cheque.length && !hasCheque(text, cheque);

/** What banks write for money that goes back, in the letters of `bNorm`, also as a part of a word: "CHQRTN". */
const RETURN = new RegExp(`${CHEQUE}|return|rt[nd]|unpaid|bounce|dishono|revers|refund|مرتجع|مرتد|راجع|ارجاع|اعاده|استرداد`);

/** A VAT return gives nothing back. */
export const withoutTaxReturn = (text: string): string => text.replace(/(?:vat|tax) return/g, '');

export const namesReturn = (text: string): boolean => RETURN.test(withoutTaxReturn(text));

interface Entered {
  item: BankBookItem;
  /** What tells the payment from others: the number of its cheque, and those of the documents that it has settled. */
  numbers: readonly string[];
  cheque: string;
  parties: readonly string[];
  documents: readonly string[];
  /** What it was posted against. Payments for the same are as good as each other. */
  against: string;
  /** Whether it gives back money that came in, as for a returned cheque. Other money out may have the same amount. */
  isReturn: boolean;
}

function enteredAs(item: BankBookItem): Entered {
  const { entry } = item;
  const paid = voucherOf(entry);
  const documents = (paid?.alloc ?? []).map(({ doc }) => doc);
  const numbers = documents.flatMap((id) => [sale(id)?.no, bill(id)?.no, bill(id)?.supRef]);
  return {
    item,
    numbers: [paid?.ref, entry.ref, entry.no, ...numbers]
      .map((number) => withoutZeros(bNorm(number)))
      .filter((number) => number.length >= 3 && /\d/.test(number)),
    cheque: chequeOf(entry),
    parties: [...new Set(entry.lines.flatMap(({ ct }) => ct || []))],
    documents,
    against: entry.lines.map(({ acc, ct }) => `${acc} ${ct}`).join(),
    isReturn: !!entry.reversalOf && item.amt < 0,
  };
}

/** Why a line may be the payment of an entry; undefined when its text names somebody or something else. */
function reasonFor({ text, parties, documents }: Named, entered: Entered): Reason | undefined {
  if (entered.numbers.some((number) => isIn(text, number))) return 'number';
  const isNamed = entered.parties.some((party) => parties.has(party));
  // What is on account may be meant for an open document.
  if (entered.documents.length && documents.size) return isNamed ? 'other document' : undefined;
  if (!parties.size || !entered.parties.length) return entered.isReturn && namesReturn(text) ? 'party' : 'amount';
  return isNamed ? 'party' : undefined;
}

export const suggestionFor = ({ entry, amt, of }: BankBookItem, days: number, isSure: boolean): BankSuggestion => ({
  kind: 'match',
  je: entry.id,
  ...(of && { parts: [{ je: entry.id, amt, of }] }),
  src: 'book',
  conf: isSure ? (days ? 0.9 : 0.97) : UNSURE,
  why: `قيد موجود بنفس المبلغ: ${entry.no} · ${entry.date}`,
  whyEn: `Existing entry for the same amount: ${entry.no} · ${entry.date}`,
});

export interface EntryMatches {
  found: Map<string, BankSuggestion>;
  /** Lines that may have been the payment of an entry that another line got: nobody should enter them unseen. */
  unsure: Set<string>;
}

/** The entries that were found for lines. */
export const entriesIn = (found: EntryMatches['found']): ReadonlySet<string | undefined> =>
  new Set([...found.values()].flatMap(({ je, parts = [] }) => [je, ...parts.map((part) => part.je)]));

/** Matches lines with entries of the same amount on the same account. The bank has shown its lines until a day. */
export function* matchEntries(
  lines: readonly { line: Readonly<BankLine>; named: Named }[],
  items: readonly BankBookItem[],
  until: string,
  { found, unsure }: EntryMatches,
): Generator<void, void> {
  let left = items.map(enteredAs);
  const daysTo = ({ date }: Readonly<BankLine>, { item }: Entered): number => Math.abs(daysBetween(item.entry.date, date));
  for (const reason of REASONS)
    for (const { line, named } of lines) {
      yield;
      const fits = (candidate: (typeof lines)[number], entered: Entered): boolean =>
        !found.has(candidate.line.id) &&
        isInTime(daysTo(candidate.line, entered), candidate.named.text, entered.cheque) &&
        reasonFor(candidate.named, entered) === reason;
      const entries = left.filter((entered) => fits({ line, named }, entered));
      const [nearest] = entries.toSorted((a, b) => daysTo(line, a) - daysTo(line, b));
      if (!nearest) continue;

      const rivals = lines.filter((candidate) => fits(candidate, nearest));
      // As many payments of one kind as there are lines: it doesn't matter which is which.
      const isClear =
        reason !== 'other document' &&
        !named.isAwaited &&
        // The own line of a later entry may be still to come.
        !(reason === 'amount' && nearest.item.entry.date > until) &&
        !(nearest.isReturn && reason === 'amount') &&
        (named.parties.size > 0 || !namesOtherCheque(named.text, nearest.cheque)) &&
        rivals.length === entries.length &&
        entries.every(({ against }) => against === nearest.against);
      const isSure = reason === 'number' || isClear;
      if (!isSure) for (const rival of rivals) unsure.add(rival.line.id);
      found.set(line.id, suggestionFor(nearest.item, daysTo(line, nearest), isSure));
      left = left.filter((entered) => entered !== nearest);
    }
  // Somebody else may have paid for the party of an entry that no line has matched.
  for (const { line } of lines)
    if (!found.has(line.id) && left.some((entered) => daysTo(line, entered) <= DAYS_TO_BOOK)) unsure.add(line.id);
}
