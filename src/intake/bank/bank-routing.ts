import { S } from '../../kernel/state.ts';
import { fail } from '../../kernel/texts.ts';
import { joined, parted } from '../../ledger/books.ts';
import { ctyP } from '../../ledger/countries.ts';
import { daysBetween } from '../../ledger/dates.ts';
import { type OpenDocument, openDocuments } from '../../ledger/documents/allocation.ts';
import { realisedOn } from '../../ledger/documents/exchange.ts';
import { acc as account } from '../../ledger/lookups.ts';
import { halfUnit, r2, smallestUnit, sum } from '../../ledger/money.ts';
import type { VoucherAlloc } from '../../ledger/records.ts';
import { bNorm } from '../../output/import/file/written-values.rules.ts';
import type { BankLine, BankPart, BankSuggestion } from './bank.rules.ts';
import { type BankBookItem, bLinked, bookOn, inDateOrder, isVoid, leftOf } from './bank-book.ts';
import { highestCardFee, highestTransferFee, noFee } from './matching/bank-fees.ts';
import { fromNarrative } from './matching/bank-patterns.ts';
import { boxesFor } from './matching/cash-deposits.ts';
import { partOf } from './matching/entry-sums.ts';
import { mayInclude, moneyInBooks, NEAR } from './matching/same-money.ts';

/** The routing that a user chooses for a bank line. */

export interface BankRouteDraft {
  /** The line. */
  id: string;
  /** `refund` only where one is suggested: its party is on the other side. */
  mode: 'party' | 'acc' | 'match' | 'refund';
  ct: string;
  acc: string;
  /** The chosen entries, by `choiceKey`. */
  je: string;
  /** What is applied to each document, by its id. */
  alloc: Record<string, number>;
  inFull: boolean;
}

/** The draft that the dialog begins with: what is suggested so far. */
export function draftOf({ id, sug }: Readonly<BankLine>): BankRouteDraft {
  const { kind, ct = '', acc = '', je = '', parts, alloc = [], inFull = false } = sug ?? {};
  return {
    id,
    mode: kind === 'match' || kind === 'refund' ? kind : ct && kind !== 'transfer' ? 'party' : 'acc',
    ct: kind === 'refund' ? '' : ct,
    acc,
    je: parts ? choiceKey(parts) : je,
    alloc: Object.fromEntries(alloc.map(({ doc, amt }) => [doc, amt])),
    inFull,
  };
}

/** The documents of a party that the line could settle, oldest first. */
export const documentsFor = ({ amt }: Readonly<BankLine>, party: string): OpenDocument[] =>
  party ? openDocuments(party, amt > 0 ? 'rcpt' : 'pay') : [];

export interface Candidate extends BankBookItem {
  isCancelled: boolean;
}

/** Entries of the same amount that no line of the account stands for, cancelled ones last. */
export function candidatesFor({ acc, amt }: Readonly<BankLine>): Candidate[] {
  const taken = bLinked();
  return bookOn(acc)
    .flatMap((item) => leftOf(acc, item, taken) ?? [])
    .filter((item) => item.amt === r2(amt))
    .map((item) => ({ ...item, isCancelled: isVoid(acc, item, taken) }))
    .sort((a, b) => Number(a.isCancelled) - Number(b.isCancelled))
    .slice(0, 10);
}

/** The entries of a choice as one value. */
export const choiceKey = (parts: readonly BankPart[]): string => joined(...parts.map(({ je }) => je));

/**
 * What no line stands for on the account, some days before or after a line and in its direction, by date. What is suggested for
 * another line as a whole is left out, unless it has the amount of this one.
 */
export function entriesNear(line: Readonly<BankLine>, days: number): BankBookItem[] {
  const { acc, amt, date } = line;
  const taken = bLinked();
  const others = S.bankLines.filter((other) => other !== line && other.acc === acc && other.status === 'open');
  const suggested = new Set(others.flatMap(({ sug }) => (sug?.parts ? [] : (sug?.je ?? []))));
  return bookOn(acc)
    .filter((item) => Math.abs(daysBetween(item.entry.date, date)) <= days && !isVoid(acc, item, taken))
    .flatMap((item) => leftOf(acc, item, taken) ?? [])
    .filter((item) => item.amt * amt > 0 && (item.amt === r2(amt) || !suggested.has(item.entry.id)))
    .sort((a, b) => inDateOrder(a.entry, b.entry));
}

/** Whether an amount is what a total has without its VAT, or that VAT. */
function isVatApart(amount: number, total: number): boolean {
  const rate = ctyP().vat / 100;
  return [1, rate].some((part) => Math.abs((total * part) / (1 + rate) - amount) < smallestUnit());
}

/**
 * What the line could take of existing entries: one of its amount, some in a row that come to it, a payment without the bank's fee,
 * or a part of a larger one. What is suggested is among them.
 */
export function entryChoices(line: Readonly<BankLine>): (readonly BankPart[])[] {
  const { amt, sug } = line;
  const text = bNorm(line.desc);
  const isFee = fromNarrative(text, -amt)?.kind === 'bank_fee';
  const boxes = boxesFor(amt, text);
  // A fee belongs to no other payment, but the bank may show it apart from its VAT.
  const mayBePart = ({ amt: paid }: BankBookItem): boolean => !isFee || isVatApart(-amt, -paid);
  const mayShare = amt < 0 ? mayBePart : mayInclude(sug?.acc, ...boxes);
  // Nobody keeps a part of cash: it may be without notes that the machine has given back.
  const highestKept = boxes.length ? noFee : highestCardFee;
  const ofAmount = candidatesFor(line).map((item) => [partOf(item)]);
  const near = moneyInBooks(line, entriesNear(line, NEAR), mayShare, amt > 0 ? highestKept : highestTransferFee);
  // A fee that was entered with its VAT comes before the cancelled voucher that had entered it once more.
  const choices = [sug?.parts ?? [], ...(isFee ? [...near, ...ofAmount] : [...ofAmount, ...near])];
  // Of an entry with several salaries, the one of this amount comes before a part of a higher one.
  const byEntries = new Map<string, readonly BankPart[]>();
  for (const parts of choices) if (parts.length && !byEntries.has(choiceKey(parts))) byEntries.set(choiceKey(parts), parts);
  return [...byEntries.values()];
}

/** The parts of the line for documents. */
export const partsOf = ({ alloc }: BankRouteDraft): VoucherAlloc[] =>
  Object.entries(alloc)
    .map(([doc, part]) => ({ doc, amt: r2(part) }))
    .filter((part) => part.amt > 0);

/** The exchange difference that a line posts with these parts. */
export const differenceOn = ({ amt, date }: Readonly<BankLine>, parts: readonly VoucherAlloc[], inFull = false): number =>
  inFull ? r2(sum(parts, (part) => part.amt) - Math.abs(amt)) : realisedOn(Math.abs(amt), parts, date);

/** The suggestion that the draft stands for. */
export function routingOf(line: Readonly<BankLine>, draft: BankRouteDraft): BankSuggestion {
  const { amt, sug } = line;
  const { mode, ct, acc, je, inFull } = draft;
  const received = amt > 0;
  const chosen: BankSuggestion = {
    src: 'user',
    conf: 1,
    ...(sug?.src === 'user' && sug.why && { why: sug.why, whyEn: sug.whyEn ?? '' }),
  };
  if (mode === 'refund') return { ...chosen, kind: 'refund', ct: sug?.ct ?? '' };
  if (mode === 'match') {
    const [first] = parted(je);
    const parts = entryChoices(line).find((some) => choiceKey(some) === je);
    return { ...chosen, kind: 'match', je: first || fail('اختر القيد', 'Choose the entry'), ...(parts && { parts: [...parts] }) };
  }
  if (mode === 'acc') {
    if (!acc) fail('اختر الحساب', 'Choose the account');
    // A payment for card sales may be for a single one or include invoices, and its payer may have kept a commission.
    const { ct: payer, je: single, parts, fee } = sug?.kind === 'transfer' && sug.acc === acc ? sug : {};
    return {
      ...chosen,
      kind: account(acc)?.cash ? 'transfer' : received ? 'revenue' : 'expense',
      acc,
      ...(payer && { ct: payer }),
      ...(single && { je: single }),
      ...(parts && { parts }),
      ...(fee !== undefined && { fee }),
    };
  }
  if (!ct) fail('اختر الطرف', 'Choose the party');
  const parts = partsOf(draft);
  if (sum(parts, (part) => part.amt) > Math.abs(amt) + differenceOn(line, parts, inFull) + halfUnit())
    fail('التوزيع أكبر من مبلغ الحركة', 'The allocation exceeds the line amount');
  return { ...chosen, kind: received ? 'customer_receipt' : 'supplier_payment', ct, alloc: parts, ...(inFull && { inFull }) };
}
