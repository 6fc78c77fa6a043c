import { S } from '../../../kernel/state.ts';
import { listed } from '../../../kernel/texts.ts';
import { joined } from '../../../ledger/books.ts';
import { addDays } from '../../../ledger/dates.ts';
import { openBooks, sale } from '../../../ledger/lookups.ts';
import { halfUnit, r2, sum } from '../../../ledger/money.ts';
import type { Voucher } from '../../../ledger/records.ts';
import type { BankLine, BankSuggestion } from '../bank.rules.ts';
import { inDateOrder } from '../bank-book.ts';
import { MOST_KEPT, mayPaySale, senderOf } from '../card-sales.ts';
import { receiptsOn } from '../moved-cards.ts';
import { type AccountBalances, leftFor } from './account-balances.ts';
import type { Context } from './bank-sources.ts';
import { entriesIn, UNSURE } from './entry-matches.ts';
import { FEW } from './entry-sums.ts';
import { addTo, type ReadLine } from './line-names.ts';
import '../../../trading/collecting/payment-links.rules.ts';

/** Finds what the payment gateway pays out for invoices that customers have paid by link: some receipts in a row, less its fee. */

/** How many days payments by link may take to reach the bank: some gateways pay out monthly. */
export const DAYS_TO_PAYOUT = 45;
const MOST_LISTED = 5;

type Receipt = Readonly<Voucher>;

/** The account on which payments by link are entered. */
export const linksAccount = (): string | undefined => S.settings.pay?.acc || openBooks.role('pay_clear');

const feeOf = ({ payFor }: Receipt): number => sale(payFor)?.pay?.fee ?? 0;

/** The receipts from one on that come to a payout and what `mayKeep` accepts as its fee. */
function paidOut(
  amount: number,
  waiting: readonly Receipt[],
  from: number,
  mayKeep: (kept: number, total: number, fees: number) => boolean,
): readonly Receipt[] {
  let [total, fees] = [0, 0];
  for (let at = from; at < waiting.length; at++) {
    const receipt = waiting[at] as Receipt;
    total = r2(total + receipt.amount);
    fees = r2(fees + feeOf(receipt));
    const kept = r2(total - amount);
    if (kept >= 0 && mayKeep(kept, total, fees)) return waiting.slice(from, at + 1);
    if (kept > total * MOST_KEPT + fees) break;
  }
  return [];
}

/** The receipts in a row that come to a payout and the fees that the gateway has reported. */
function lessFees(amount: number, waiting: readonly Receipt[]): readonly Receipt[] {
  for (let from = 0; from < Math.min(waiting.length, FEW); from++) {
    const receipts = paidOut(amount, waiting, from, (kept, _, fees) => Math.abs(kept - fees) < halfUnit());
    if (receipts.length) return receipts;
  }
  return [];
}

/** The first receipts that come to a payout and a usual fee, where the gateway has reported none. */
const lessUsualFee = (amount: number, waiting: readonly Receipt[]): readonly Receipt[] =>
  paidOut(amount, waiting, 0, (kept, total, fees) => !fees && kept <= total * MOST_KEPT);

/** Of receipts in the order of their dates, the last ones that come to what their account holds for a line. */
function heldOf(receipts: readonly Receipt[], account: string, line: Readonly<BankLine>, balances: AccountBalances): Receipt[] {
  let left = leftFor(line, balances, account);
  const isHeld = ({ amount }: Receipt): boolean => {
    left = r2(left - amount);
    return left > -halfUnit();
  };
  return receipts.toReversed().filter(isHeld).reverse();
}

function payoutOf({ acc, amt }: Readonly<BankLine>, receipts: readonly Receipt[]): BankSuggestion {
  const [{ je = '', method = '' } = {}] = receipts;
  const numbers = listed(receipts.slice(0, MOST_LISTED).map(({ no }) => no)) + (receipts.length > MOST_LISTED ? ' …' : '');
  return {
    ...(method === acc
      ? { kind: 'match', je, parts: receipts.map((receipt) => ({ je: receipt.je, amt: receipt.amount })) }
      : { kind: 'transfer', acc: method, fee: r2(sum(receipts, ({ amount }) => amount) - amt) }),
    src: 'pattern',
    conf: UNSURE,
    why: `تسوية ما دفعه العملاء بروابط الدفع: ${numbers}`,
    whyEn: `Pays out what customers have paid by link: ${numbers}`,
  };
}

export function* findPayouts(lines: readonly ReadLine[], { found, books, balances }: Context): Generator<void, void> {
  const entered = linksAccount() ?? '';
  // Some enter them on the bank account itself.
  const account = books.has(entered) || S.bankStmts.some(({ acc }) => acc === entered) ? '' : entered;
  const apart = receiptsOn(account)
    .filter(({ status }) => status === 'posted')
    .sort(inDateOrder);
  const isOpen = ({ method, je, amount }: Receipt): boolean =>
    !!books
      .get(method)
      ?.get(amount)
      ?.some(({ entry }) => entry.id === je);
  const atBanks = S.vouchers.filter((receipt) => receipt.payFor && isOpen(receipt)).sort(inDateOrder);
  if (!apart.length && !atBanks.length) return;

  const used = new Set(entriesIn(found));
  const byDay = new Map<string, readonly Receipt[][]>();
  const waitingFor = (line: Readonly<BankLine>): readonly Receipt[][] => {
    const since = addDays(line.date, -DAYS_TO_PAYOUT);
    const isRecent = ({ date }: Receipt): boolean => date <= line.date && date >= since;
    const atBank = atBanks.filter((receipt) => receipt.method === line.acc && isRecent(receipt));
    return [atBank, heldOf(apart.filter(isRecent), account, line, balances)].map((some) =>
      some.filter(({ je }) => !used.has(je)),
    );
  };
  const find = (line: Readonly<BankLine>, paidWith: typeof lessFees): readonly Receipt[] => {
    const day = joined(line.acc, line.date);
    const waiting = byDay.get(day) ?? waitingFor(line);
    byDay.set(day, waiting);
    const receipts = waiting.map((some) => paidWith(line.amt, some)).find(({ length }) => length) ?? [];
    for (const { je } of receipts) used.add(je);
    if (receipts.length) byDay.clear();
    return receipts;
  };

  const others = new Map<string, Readonly<BankLine>[]>();
  for (const { line, text } of lines) {
    yield;
    if (found.has(line.id) || !mayPaySale(line, text)) continue;
    const receipts = find(line, lessFees);
    if (receipts.length) found.set(line.id, payoutOf(line, receipts));
    else addTo(others, senderOf(line), line);
  }
  // One payment may come to the first receipts by chance, so all payments with its text have to.
  for (const own of others.values()) {
    yield;
    const payouts = new Map<string, BankSuggestion>();
    const taken: Receipt[] = [];
    for (const line of own) {
      const receipts = find(line, lessUsualFee);
      if (!receipts.length) break;
      taken.push(...receipts);
      payouts.set(line.id, payoutOf(line, receipts));
    }
    if (payouts.size === own.length) for (const [id, payout] of payouts) found.set(id, payout);
    else for (const { je } of taken) used.delete(je);
    byDay.clear();
  }
}
