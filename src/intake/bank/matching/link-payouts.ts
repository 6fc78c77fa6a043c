import { S } from '../../../kernel/state.ts';
import { listed } from '../../../kernel/texts.ts';
import { addDays } from '../../../ledger/dates.ts';
import { openBooks, sale } from '../../../ledger/lookups.ts';
import { halfUnit, r2, sum } from '../../../ledger/money.ts';
import type { Voucher } from '../../../ledger/records.ts';
import type { BankLine } from '../bank.rules.ts';
import { inDateOrder } from '../bank-book.ts';
import { MOST_KEPT, mayPaySale } from '../card-sales.ts';
import { receiptsOn } from '../moved-cards.ts';
import { type AccountBalances, leftFor, takeFrom } from './account-balances.ts';
import type { Context } from './bank-sources.ts';
import { UNSURE } from './entry-matches.ts';
import { isNamed, type ReadLine } from './line-names.ts';
import '../../../trading/collecting/payment-links.rules.ts';

/** Finds what the payment gateway pays out for invoices that customers have paid by link: some receipts in a row, less its fee. */

/** The gateway may pay out monthly. */
const LONGEST = 45;
const MOST_LISTED = 5;

type Receipt = Readonly<Voucher>;

/** The account on which payments by link are entered. */
export const linksAccount = (): string | undefined => S.settings.pay?.acc || openBooks.role('pay_clear');

/**
 * The receipts in a row that come to a payout and the fees that the gateway has told. Where it has told none, the first ones that come
 * to it and a usual fee.
 */
function paidWith(amount: number, waiting: readonly Receipt[]): readonly Receipt[] {
  let usual: readonly Receipt[] = [];
  for (const from of waiting.keys()) {
    let [total, fees] = [0, 0];
    for (const [at, { amount: paid, payFor }] of waiting.slice(from).entries()) {
      total = r2(total + paid);
      fees = r2(fees + (sale(payFor)?.pay?.fee ?? 0));
      const kept = r2(total - amount);
      const receipts = (): readonly Receipt[] => waiting.slice(from, from + at + 1);
      if (Math.abs(kept - fees) < halfUnit()) return receipts();
      if (kept > total * MOST_KEPT) break;
      if (!from && kept >= 0) usual = receipts();
    }
  }
  return usual;
}

/** Of receipts in the order of their dates, the last ones that come to what their account holds for a line. */
function heldOf(receipts: readonly Receipt[], account: string, line: Readonly<BankLine>, balances: AccountBalances): Receipt[] {
  let left = leftFor(line, balances, account);
  const isHeld = ({ amount }: Receipt): boolean => {
    left = r2(left - amount);
    return left > -halfUnit();
  };
  return receipts.toReversed().filter(isHeld).reverse();
}

export function* findPayouts(lines: readonly ReadLine[], { found, books, balances, sideOf }: Context): Generator<void, void> {
  const isPosted = ({ status }: Receipt): boolean => status === 'posted';
  const entered = linksAccount() ?? '';
  // Some enter them on the bank account itself.
  const account = books.has(entered) || S.bankStmts.some(({ acc }) => acc === entered) ? '' : entered;
  const apart = receiptsOn(account).filter(isPosted).sort(inDateOrder);
  const others = S.vouchers
    .filter((receipt) => receipt.payFor && isPosted(receipt) && receipt.method !== account)
    .sort(inDateOrder);
  if (!apart.length && !others.length) return;

  const used = new Set([...found.values()].flatMap(({ je, parts = [] }) => [je, ...parts.map((part) => part.je)]));
  for (const read of lines) {
    yield;
    const { line, text } = read;
    if (found.has(line.id) || !mayPaySale(line, text) || isNamed(read, sideOf(line.amt))) continue;
    const isRecent = ({ date }: Receipt): boolean => date <= line.date && date >= addDays(line.date, -LONGEST);
    const isOpen = ({ method, je, amount }: Receipt): boolean =>
      method === line.acc &&
      !used.has(je) &&
      !!books
        .get(method)
        ?.get(amount)
        ?.some(({ entry, of }) => entry.id === je && !of);
    const atBank = paidWith(line.amt, others.filter(isRecent).filter(isOpen));
    const receipts = atBank.length ? atBank : paidWith(line.amt, heldOf(apart.filter(isRecent), account, line, balances));
    if (!receipts.length) continue;
    const total = sum(receipts, ({ amount }) => amount);
    const parts = atBank.map(({ je, amount }) => ({ je, amt: amount }));
    for (const { je } of parts) used.add(je);
    if (!parts.length) takeFrom(balances, account, { ...line, amt: total });
    const numbers = listed(receipts.slice(0, MOST_LISTED).map(({ no }) => no)) + (receipts.length > MOST_LISTED ? ' …' : '');
    found.set(line.id, {
      ...(parts.length
        ? { kind: 'match', je: parts[0]?.je ?? '', parts }
        : { kind: 'transfer', acc: account, fee: r2(total - line.amt) }),
      src: 'pattern',
      conf: UNSURE,
      why: `تسوية ما دفعه العملاء بروابط الدفع: ${numbers}`,
      whyEn: `Pays out what customers have paid by link: ${numbers}`,
    });
  }
}
