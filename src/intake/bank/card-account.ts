import { CARDS } from '../../industries/catalogue.rules.ts';
import { keep } from '../../kernel/atomic.ts';
import { readOnce } from '../../kernel/read-once.ts';
import { S } from '../../kernel/state.ts';
import { fail, L, listed, ltr } from '../../kernel/texts.ts';
import { audit } from '../../ledger/audit.ts';
import { joined, parted } from '../../ledger/books.ts';
import { addDays } from '../../ledger/dates.ts';
import { acc, openBooks, voucher } from '../../ledger/lookups.ts';
import { r2 } from '../../ledger/money.ts';
import { openDate, postEntry } from '../../ledger/posting/posting.ts';
import type { Voucher } from '../../ledger/records.ts';
import { bNorm } from '../../output/import/file/written-values.rules.ts';
import { can, withoutRight } from '../../tenancy/rights.ts';
import { addClearingAccount } from '../../trading/collecting/payment-links.ts';
import { PS, savePosSettings } from '../../trading/till/till-settings.ts';
import { amountKey, type BankLine } from './bank.rules.ts';
import { bLinked, inDateOrder } from './bank-book.ts';
import { payerIn } from './bank-keywords.ts';
import { CARD_ROLE, moveMark } from './card-sales.rules.ts';
import { areForSales, cardPayments, namesCards, type Paid, paidDays, salesByDay, withoutNumbers } from './card-sales.ts';
import { cardReceipts } from './moved-cards.ts';

/** The account of the card payments on their way, for companies whose till has entered card sales on the bank account. */

const isOpen = ({ status }: Readonly<BankLine>): boolean => status === 'open';

/** The payments of the bank on an account. Lines that name a customer aren't among them. */
const paymentsOn = readOnce((account = ''): readonly Readonly<BankLine>[] =>
  cardPayments(S.bankLines.filter((line) => line.acc === account && !line.sug?.ct)).sort(inDateOrder),
);

/** What the payments on an account are for, and whether that is known. */
const paidOn = readOnce((account = ''): { days: Paid[]; isKnown: boolean } => {
  const payments = paymentsOn(account);
  const sales = salesByDay(payments);
  const days = paidDays(payments, sales);
  return { days, isKnown: areForSales(days, sales) };
});

/**
 * The card sales that the bank has not paid yet to an account, as far as the books know: from those of the first open payment on,
 * as earlier payments may have been entered as revenue. Without an open one, those after the last payment.
 */
function unpaidSales(account: string): Readonly<Voucher>[] {
  const payments = paymentsOn(account);
  const next = payments.find(isOpen);
  const { days, isKnown } = paidOn(account);
  const paid = days.find(({ date }) => date === (next ?? payments.at(-1))?.date);
  if (!paid) return [];
  const from = next ? paid.from : addDays(paid.to, 1);
  const linked = bLinked();
  // The till may have entered them on the account of another bank.
  const isTheirs = isKnown || days.every(({ isWhole }) => isWhole);
  const sales = isTheirs ? cardReceipts() : cardReceipts(account);
  const cards = openBooks.role(CARD_ROLE);
  return sales.filter(
    ({ date, method, je, amount }) => date >= from && method !== cards && !linked.has(amountKey(method, je, amount)),
  );
}

/** Whether open lines of a bank account pay card sales that the till has entered on a bank account already. */
export const hasCardsTwice = readOnce((account = '') => {
  // A day with one sale needs nothing else.
  const isWaiting = (line: Readonly<BankLine>): boolean =>
    line.acc === account && line.amt > 0 && isOpen(line) && line.sug?.kind !== 'match';
  return (
    cardReceipts().length > 0 &&
    S.bankLines.some(isWaiting) &&
    paymentsOn(account).some(isWaiting) &&
    unpaidSales(account).length > 0
  );
});

/** The receipt with which a line was entered as revenue, unless its month is locked. */
function revenueOf({ date, how }: Readonly<BankLine>): Readonly<Voucher> | undefined {
  const receipt = how?.t === 'voucher' && date > (S.settings.lockDate || '') ? voucher(how.id) : undefined;
  return acc(receipt?.counterAcc)?.type === 'revenue' ? receipt : undefined;
}

/**
 * Whether a line pays card sales and its text names the payer. The texts of the banks themselves are the same for all shops, also for
 * those without a till, whose payments are revenue.
 */
function isForCards({ desc, sug, status }: Readonly<BankLine>): boolean {
  const cards = openBooks.role(CARD_ROLE);
  if (!cards || sug?.acc !== cards) return false;
  if (sug.fee !== undefined) return true;
  if (status !== 'done' || sug.je) return false;
  const text = bNorm(desc);
  return !namesCards(text) && !!payerIn(text);
}

/** The receipts that have entered payments for card sales as revenue, although the till had entered the sales. */
export const revenueTwice = readOnce((account = ''): Readonly<Voucher>[] => {
  const [sale] = cardReceipts();
  const entered = S.bankLines.filter((line) => line.acc === account && revenueOf(line));
  if (!sale || !entered.length) return [];
  const payments = new Set(paymentsOn(account));
  const { days, isKnown } = paidOn(account);
  // Much less than the sales of these days, such as a bonus on a card, is no payment for them.
  const known = new Set(days.flatMap(({ date, sold, kept }) => (sold > 0 && kept < sold / 2 ? [date] : [])));
  // Earlier payments of companies that pay for customers, and of another terminal, have the same text as those that were recognised.
  const others = new Set(S.bankLines.flatMap((line) => (isForCards(line) ? [withoutNumbers(bNorm(line.desc))] : [])));
  return entered.flatMap((line) => {
    const isOfBank = isKnown && payments.has(line) && known.has(line.date);
    const isTwice = isOfBank || (line.date > sale.date && others.has(withoutNumbers(bNorm(line.desc))));
    return (isTwice && revenueOf(line)) || [];
  });
});

export const revenueTwiceAdvice = (receipts: readonly Readonly<Voucher>[]): string => {
  const numbers = listed(receipts.map(({ no }) => ltr(no)));
  // Without the account, a button opens it and proposes the lines again.
  const next = openBooks.role(CARD_ROLE)
    ? L('إعادة المطابقة', 'Re-run matching')
    : L('فتح حساب مستقل لها', 'Open an account for them');
  return L(
    `سجّلت سندات القبض هذه إيراداً لمبيعات بطاقات سبق أن سجّلتها نقطة البيع: ${numbers}. ألغها، ثم اضغط «${next}» في شاشة البنك`,
    `These receipts entered card sales as revenue that the till had entered already: ${numbers}. Cancel them, then press “${next}” on the bank page`,
  );
};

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
export function separateCards(paid: string): void {
  if (!can('gl.post')) fail(...withoutRight());
  const days = new Map<string, number>();
  for (const { date, method, amount } of unpaidSales(paid)) {
    const key = joined(date, method);
    days.set(key, r2((days.get(key) ?? 0) + amount));
  }

  // Whatever was chosen before, these payments are no revenue.
  for (const line of paymentsOn(paid)) if (isOpen(line) && line.sug?.kind === 'revenue') keep(line).sug = null;
  const account = cardAccount();
  if (PS().card !== account) savePosSettings({ ...PS(), card: account });
  for (const [key, amount] of days) {
    const [day = '', from = ''] = parted(key);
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
