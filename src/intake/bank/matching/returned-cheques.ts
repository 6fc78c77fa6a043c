import { S } from '../../../kernel/state.ts';
import { creditNotesOf } from '../../../ledger/balances/credited.ts';
import { addDays, daysBetween } from '../../../ledger/dates.ts';
import { paymentsOf } from '../../../ledger/documents/settled.ts';
import { entry, voucher } from '../../../ledger/lookups.ts';
import { r2 } from '../../../ledger/money.ts';
import { openDate } from '../../../ledger/posting/posting.ts';
import type { JournalEntry, Voucher } from '../../../ledger/records.ts';
import { bNorm } from '../../../output/import/file/written-values.rules.ts';
import { amountKey, type BankLine } from '../bank.rules.ts';
import { bLinked } from '../bank-book.ts';
import { receiptsOn } from '../moved-cards.ts';
import { anyOf, CASH, CHEQUE, PURCHASE, REFUND } from './bank-patterns.ts';
import type { Context } from './bank-sources.ts';
import {
  chequeIn,
  chequeOf,
  hasCheque,
  isInTime,
  namesOtherCheque,
  namesReturn,
  suggestionFor,
  withoutTaxReturn,
  withoutZeros,
} from './entry-matches.ts';
import { addTo, isNamed, namedIn, partiesIn, type ReadLine } from './line-names.ts';

/**
 * A cheque that the bank has returned: its receipt is cancelled on the day of the return. The bank shows a deposit and its
 * return, and the books have an entry for each.
 */

/** The customer's receipt that a reversal gives back. One that was entered wrongly is cancelled on its own day. */
export function returnedBy({ date, reversalOf }: Readonly<JournalEntry>): Readonly<Voucher> | undefined {
  const paid = entry(reversalOf);
  const receipt = paid?.src?.t === 'voucher' ? voucher(paid.src.id) : undefined;
  return paid && receipt?.kind === 'rcpt' && receipt.ct && date > paid.date ? receipt : undefined;
}

/** Finds the lines of returned cheques whose deposit no line stands for yet. */
export function* findReturned(lines: readonly ReadLine[], { found, sideOf, books, credits }: Context): Generator<void, void> {
  const reversals = S.entries.filter(({ reversalOf }) => reversalOf);
  if (!reversals.length) return;
  const taken = bLinked();
  for (const back of reversals) {
    yield;
    const receipt = returnedBy(back);
    const paid = entry(back.reversalOf);
    if (!receipt || !paid) continue;
    const { method, ct = '' } = receipt;
    const { dr: amt = 0 } = paid.lines.find(({ acc }) => acc === method) ?? {};
    if (!amt || taken.has(amountKey(method, paid.id, amt))) continue;
    const cheque = chequeOf(paid);
    const lineOf = (day: string, amount: number): ReadLine | undefined =>
      lines.find(
        ({ line, text }) =>
          line.acc === method &&
          r2(line.amt) === amount &&
          (amount > 0 || namesReturn(text) || partiesIn(text, credits).some(({ id }) => id === ct)) &&
          !found.has(line.id) &&
          isInTime(Math.abs(daysBetween(day, line.date)), withoutZeros(text), cheque),
      );
    const returned = lineOf(back.date, -amt);
    const deposit = lineOf(paid.date, amt);
    // What was paid by card comes with other payments, less a fee.
    if (!deposit && returned && partiesIn(returned.text, credits).some(({ id }) => id === ct)) {
      found.set(returned.line.id, suggestionFor({ entry: back, amt: -amt }, 1, false));
      const items = books.get(method);
      if (items) addTo(items, amt, { entry: paid, amt });
    }
    const parties = deposit && namedIn(deposit, sideOf(amt)).parties;
    if (!deposit || (parties?.size && !parties.has(ct))) continue;

    const isToCome = (): boolean =>
      hasCheque(withoutZeros(deposit.text), cheque) &&
      [...S.bankLines, ...lines.map(({ line }) => line)].every(({ acc, date }) => acc !== method || date <= back.date);
    // A part of the invoice was credited and refunded, and the rest received again.
    const isCredited = (): boolean =>
      back.date > openDate(paid.date) &&
      [creditNotesOf, paymentsOf].every((recordsOf) => receipt.alloc?.some(({ doc }) => recordsOf(doc).length > 0));
    if (returned ? isNamed(returned, sideOf(-amt)) : !isToCome() && !isCredited()) continue;
    const isSure = [deposit, returned].every((read) => !read || !namesOtherCheque(withoutZeros(read.text), cheque));
    found.set(deposit.line.id, suggestionFor({ entry: paid, amt }, 1, isSure));
    if (returned) found.set(returned.line.id, suggestionFor({ entry: back, amt: -amt }, 1, isSure));
  }
}

/** What banks write for a cheque that they return, and for other money that goes back. */
const RETURNED = anyOf([
  ...['returned', 'rtn', 'rtd', 'unpaid', 'bounced', 'dishonoured', 'dishonored'],
  // "CHQ 4417 RETURN"
  `(?:${CHEQUE})(?: no| dep(?:osit)?)?[^a-z]*ret(?:urn)?`,
  `return (?:of )?(?:${CHEQUE})`,
  ...['مرتجع', 'مرتجعة', 'مرتد', 'مرتدة', 'راجع', 'راجعة', 'مسترجع', '(?:إرجاع|إعادة) (?:ال)?شيك(?:ات)?'],
]);
const NO_CHEQUE = anyOf([REFUND, PURCHASE, 'pos', 'card', 'بطاقة']);
/** What came in another way than by cheque. */
const NO_DEPOSIT = anyOf([CASH, 'transfer', 'trf', 'pos', 'حوالة', 'تحويل']);

/** From the day on which a customer gives a cheque to the day on which the bank returns it. */
const DAYS_TO_RETURN = 45;

/** The receipts that a returned cheque may be: the one with its number, or else all of its amount. */
export function returnedReceipts({ acc, amt, date, desc, ref }: Readonly<BankLine>): readonly Readonly<Voucher>[] {
  const text = withoutTaxReturn(withoutZeros(bNorm(`${desc} ${ref}`)));
  if (amt > 0 || !RETURNED.test(text) || NO_CHEQUE.test(text)) return [];
  const textOf = (receipt: Readonly<Voucher>): string => withoutZeros(bNorm(`${receipt.ref} ${receipt.memo}`));
  const receipts = receiptsOn(acc).filter(
    (receipt) =>
      receipt.status === 'posted' &&
      receipt.ct &&
      receipt.amount === -amt &&
      receipt.date <= date &&
      receipt.date >= addDays(date, -DAYS_TO_RETURN) &&
      !NO_DEPOSIT.test(textOf(receipt)),
  );
  const numbered = receipts.filter((receipt) => hasCheque(textOf(receipt), chequeIn(text) ?? ''));
  return numbered.length ? numbered : receipts;
}
