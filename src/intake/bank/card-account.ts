import { CARDS } from '../../industries/catalogue.rules.ts';
import { keep } from '../../kernel/atomic.ts';
import { readOnce } from '../../kernel/read-once.ts';
import { S } from '../../kernel/state.ts';
import { fail, L, ltr } from '../../kernel/texts.ts';
import { audit } from '../../ledger/audit.ts';
import { addDays } from '../../ledger/dates.ts';
import { acc, openBooks } from '../../ledger/lookups.ts';
import { r2 } from '../../ledger/money.ts';
import { openDate, postEntry } from '../../ledger/posting/posting.ts';
import type { Voucher } from '../../ledger/records.ts';
import { can, withoutRight } from '../../tenancy/rights.ts';
import { addClearingAccount } from '../../trading/collecting/payment-links.ts';
import { PS, savePosSettings } from '../../trading/till/till-settings.ts';
import { amountKey, type BankLine } from './bank.rules.ts';
import { bLinked, inDateOrder } from './bank-book.ts';
import { CARD_ROLE, moveMark } from './card-sales.rules.ts';
import { isCardPayment, paidDays } from './card-sales.ts';
import { cardReceipts } from './moved-cards.ts';

/** The account of the card payments on their way, for companies whose till has entered card sales on the bank account. */

const isOpen = ({ status }: Readonly<BankLine>): boolean => status === 'open';

/** The payments of the bank on an account. Lines that name a customer aren't among them. */
const paymentsOn = (account: string): Readonly<BankLine>[] =>
  S.bankLines.filter((line) => line.acc === account && !line.sug?.ct && isCardPayment(line)).sort(inDateOrder);

/**
 * The card sales on a bank account that the bank has not paid yet, as far as the books know: from those of the first open payment
 * on, as earlier payments may have been entered as revenue. Without an open one, those after the last payment.
 */
function unpaidSales(account: string): Readonly<Voucher>[] {
  const payments = paymentsOn(account);
  const next = payments.find(isOpen);
  const paid = paidDays(payments).find(({ date }) => date === (next ?? payments.at(-1))?.date);
  if (!paid) return [];
  const from = next ? paid.from : addDays(paid.to, 1);
  const linked = bLinked();
  return cardReceipts(account).filter(({ date, je, amount }) => date >= from && !linked.has(amountKey(account, je, amount)));
}

/** Whether open lines of a bank account pay card sales that the till has entered there already. */
export const hasCardsTwice = readOnce(
  (account = '') =>
    cardReceipts(account).length > 0 &&
    // A day with one sale needs nothing else.
    paymentsOn(account).some((line) => isOpen(line) && line.sug?.kind !== 'match') &&
    unpaidSales(account).length > 0,
);

function cardAccount(): string {
  const [code, , name] = CARDS;
  const known = openBooks.role(CARD_ROLE);
  if (known) return known;
  const ofShops = acc(code);
  if (ofShops?.ar !== name || !ofShops.postable || ofShops.active === false) return addClearingAccount(CARD_ROLE);
  Object.assign(keep(ofShops), { cash: true, role: CARD_ROLE });
  audit('edit', 'account', code);
  return code;
}

/** Lets the till enter card sales on an account of their own, and moves those there that the bank has not paid. */
export function separateCards(from: string): void {
  if (!can('gl.post')) fail(...withoutRight());
  const days = new Map<string, number>();
  for (const { date, amount } of unpaidSales(from)) days.set(date, r2((days.get(date) ?? 0) + amount));

  // Whatever was chosen before, these payments are no revenue.
  for (const line of paymentsOn(from)) if (isOpen(line) && line.sug?.kind === 'revenue') keep(line).sug = null;
  const account = cardAccount();
  if (PS().card !== account) savePosSettings({ ...PS(), card: account });
  for (const [day, amount] of days) {
    const earlier = S.entries.filter(({ once }) => once?.startsWith(`cards ${day} `));
    const moved = postEntry({
      date: openDate(day),
      memo: L(`مبيعات البطاقات ليوم ${ltr(day)} في الطريق إلى البنك`, `Card sales of ${day} on their way to the bank`),
      ref: `CARDS-${day}`,
      lines: [
        { acc: account, dr: amount },
        { acc: from, cr: amount },
      ],
    });
    keep(moved).once = moveMark({ day, account: from }, earlier.length);
  }
}
