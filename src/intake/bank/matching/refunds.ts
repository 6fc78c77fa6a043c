import { S } from '../../../kernel/state.ts';
import { contactBals } from '../../../ledger/balances/balances.ts';
import { creditNotesOf } from '../../../ledger/balances/credited.ts';
import { acc as accountOf, entry } from '../../../ledger/lookups.ts';
import { r2, sum } from '../../../ledger/money.ts';
import { docTotals } from '../../../ledger/posting/lines.ts';
import { openDate } from '../../../ledger/posting/posting.ts';
import type { Contact } from '../../../ledger/records.ts';
import { amountKey, type BankLine, type BankSuggestion } from '../bank.rules.ts';
import { bLinked } from '../bank-book.ts';
import { REFUNDS } from '../card-sales.ts';
import { fromNarrative, PURCHASES } from './bank-patterns.ts';
import { UNSURE } from './entry-matches.ts';
import { type Names, namesOf, partiesIn } from './line-names.ts';

/** Money that goes back to a customer, or comes back from a supplier: no cost, and no revenue. */

export interface Credits extends Names<Contact> {
  /** What customers have paid above their invoices, and suppliers got above their bills; less than zero when it is owed. */
  left: Map<string, number>;
  /** What lines take of the amounts in the books, from `bLinked`. */
  taken: ReadonlyMap<string, number>;
}

export function* openCredits(): Generator<void, Credits> {
  const left = new Map([...contactBals()].map(([id, balance]) => [id, -balance]));
  return { ...(yield* namesOf(S.contacts)), left, taken: bLinked() };
}

/** A receipt or a payment that is proposed adds to the credit of its party. */
export function addCredit({ left }: Credits, { amt }: Readonly<BankLine>, { kind = '', ct = '' }: BankSuggestion): void {
  if (['customer_receipt', 'supplier_payment'].includes(kind)) left.set(ct, r2((left.get(ct) ?? 0) + Math.abs(amt)));
}

/**
 * Whether a customer has a credit note of an amount, or a supplier gives back a whole bill, or a part of one if the text says so: a
 * delivery service also pays out sales.
 */
function mayGetBack(id: string, amount: number, text: string): boolean {
  const isBack = (total: number): boolean => total === amount || (total > amount && REFUNDS.test(text));
  return (
    S.sales.some(
      (sale) => sale.ct === id && sale.kind === 'cn' && sale.status === 'issued' && docTotals(sale).total === amount,
    ) || S.bills.some((bill) => bill.ct === id && bill.status === 'approved' && isBack(docTotals(bill).total))
  );
}

/** What no line stands for of the receipts for a customer's credited invoices. A cancelled one has given its money back. */
const creditedReceipts = (customer: string, taken: Credits['taken']) =>
  S.vouchers.flatMap(({ ct, no, je, method, amount, date, alloc = [] }) => {
    if (ct !== customer || !alloc.some(({ doc }) => creditNotesOf(doc).length)) return [];
    const back = entry(entry(je)?.reversedBy);
    // One that was cancelled on its own day was wrong: its line is open again.
    if (back && back.date <= openDate(date) && !taken.has(amountKey(method, je, amount))) return [];
    const part = back ? { je: back.id, amt: -amount } : { je, amt: amount };
    return taken.has(amountKey(method, part.je, part.amt)) ? [] : [{ no, method, part }];
  });

/**
 * A refund that the books have already: to credit a paid invoice, its receipt was cancelled, and what remains paid was received again.
 * Unless these entries come to the amount of the line, the user has to choose.
 */
function fromCancelled({ acc, amt }: Readonly<BankLine>, customer: string, { taken }: Credits, isCredited: boolean) {
  const waiting = creditedReceipts(customer, taken);
  const parts = waiting.flatMap(({ method, part }) => (method === acc ? part : []));
  const isExact = sum(parts, (part) => part.amt) === amt;
  const cancelled = waiting.find(({ method, part }) =>
    isExact ? method === acc && part.amt < 0 : part.amt <= amt && (method === acc || isCredited),
  );
  if (!cancelled) return undefined;
  const { no, method, part } = cancelled;
  const isHere = method === acc;
  const { ar, en } = isHere ? { ar: 'قيد موجود', en: 'Existing entry' } : (accountOf(method) ?? {});
  return {
    ...(isHere
      ? { kind: 'match', ct: customer, parts: [{ je: part.je, amt, of: part.amt }] }
      : { kind: 'transfer', acc: method }),
    ...(isExact && { je: part.je, parts }),
    src: 'match',
    conf: UNSURE,
    why: `أُلغي ${no}. إذا كان هذا مبلغه فاختر «${ar || en}»`,
    whyEn: `${no} was cancelled. If this is its money, choose “${en || ar}”`,
  };
}

export function fromCredit(line: Readonly<BankLine>, text: string, credits: Credits): BankSuggestion | undefined {
  const { amt } = line;
  // What is bought at a customer's shop is no refund to that customer.
  if (amt < 0 && PURCHASES.test(text)) return undefined;
  const amount = Math.abs(amt);
  const isOwed = ({ id }: Readonly<Contact>): boolean => (credits.left.get(id) ?? 0) >= amount;
  const named = partiesIn(text, credits).filter(({ kind }) => kind === (amt < 0 ? 'customer' : 'supplier'));
  const [first] = named;
  const mayBeIn = first && amt < 0 && !isOwed(first) && fromNarrative(text, amount)?.kind !== 'bank_fee';
  const entered = mayBeIn && fromCancelled(line, first.id, credits, mayGetBack(first.id, amount, text));
  if (entered) return entered;
  const [party, ...others] = named.filter((party) => isOwed(party) || mayGetBack(party.id, amount, text));
  if (!party || others.length) return undefined;
  credits.left.set(party.id, r2((credits.left.get(party.id) ?? 0) - amount));
  return {
    kind: 'refund',
    ct: party.id,
    src: 'match',
    conf: UNSURE,
    why: `رد مبلغ: ${amt < 0 ? 'العميل' : 'المورد'} ${party.ar || party.en} في البيان`,
    whyEn: `A refund: the narrative names the ${party.kind} ${party.en || party.ar}`,
  };
}
