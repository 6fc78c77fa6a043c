import { S } from '../../../kernel/state.ts';
import { contactBals } from '../../../ledger/balances/balances.ts';
import { creditNotesOf } from '../../../ledger/balances/credited.ts';
import { vouchersFor } from '../../../ledger/documents/settled.ts';
import { acc as accountOf, entry } from '../../../ledger/lookups.ts';
import { r2, sum } from '../../../ledger/money.ts';
import { docTotals } from '../../../ledger/posting/lines.ts';
import { openDate } from '../../../ledger/posting/posting.ts';
import type { Contact, Voucher } from '../../../ledger/records.ts';
import { amountKey, type BankLine, type BankSuggestion } from '../bank.rules.ts';
import { bLinked, leftOf } from '../bank-book.ts';
import { REFUNDS } from '../card-sales.ts';
import { fromNarrative, PURCHASES } from './bank-patterns.ts';
import { cashBoxes } from './cash-deposits.ts';
import { UNSURE } from './entry-matches.ts';
import { partOf } from './entry-sums.ts';
import { type Names, namesOf, partiesIn } from './line-names.ts';

/** Money that goes back to a customer, or comes back from a supplier: no cost, and no revenue. */

export interface Credits extends Names<Contact> {
  /** What customers have paid above their invoices, and suppliers got above their bills; less than zero when it is owed. */
  left: Map<string, number>;
}

export function* openCredits(): Generator<void, Credits> {
  const left = new Map([...contactBals()].map(([id, balance]) => [id, -balance]));
  return { ...(yield* namesOf(S.contacts)), left };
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

const hasCredited = ({ alloc = [] }: Readonly<Voucher>): boolean => alloc.some(({ doc }) => creditNotesOf(doc).length > 0);

/**
 * A refund that the books have already: to credit a paid invoice, its receipt was cancelled, and what remains paid was received again.
 * Unless these entries come to the amount of the line, the user has to choose.
 */
function fromCancelled({ acc, amt }: Readonly<BankLine>, customer: string): BankSuggestion | undefined {
  const taken = bLinked();
  // The amounts of these receipts that no bank line has yet. That of a cancelled one went back.
  const waiting = S.vouchers.flatMap(({ ct, no, je, method, amount, date, alloc = [] }) => {
    if (ct !== customer || !alloc.some(({ doc }) => vouchersFor(S.vouchers, doc).some(hasCredited))) return [];
    const back = entry(entry(je)?.reversedBy);
    // Its bank line is still to be posted: that of a wrong receipt is open again, and another bank's statement may come later.
    const isOpen = method === acc ? back && back.date <= openDate(date) : !taken.has(amountKey(method, je, amount));
    const moved = back ?? entry(je);
    if (!moved || (isOpen && !cashBoxes().includes(method))) return [];
    const left = leftOf(method, { entry: moved, amt: back ? -amount : amount }, taken);
    return left ? [{ no, method, part: partOf(left) }] : [];
  });
  const parts = waiting.flatMap(({ method, part }) => (method === acc ? part : []));
  const isExact = sum(parts, (part) => part.amt) === amt;
  const cancelled = waiting.find(({ method, part }) =>
    isExact ? method === acc && part.amt < 0 : part.amt <= amt && (method === acc || mayGetBack(customer, -amt, '')),
  );
  if (!cancelled) return undefined;
  const { no, method, part } = cancelled;
  const { ar, en } = method === acc ? { ar: 'قيد موجود', en: 'Existing entry' } : (accountOf(method) ?? {});
  return {
    ...(method === acc ? { kind: 'match' } : { kind: 'transfer', acc: method }),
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
  const [party, ...others] = named.filter((party) => isOwed(party) || mayGetBack(party.id, amount, text));
  const customer = party ?? named[0];
  const mayBeIn = customer && amt < 0 && !isOwed(customer) && fromNarrative(text, amount)?.kind !== 'bank_fee';
  const entered = mayBeIn && fromCancelled(line, customer.id);
  if (entered) return entered;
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
