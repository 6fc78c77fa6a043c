import { S } from '../../kernel/state.ts';
import { L } from '../../kernel/texts.ts';
import { joined } from '../../ledger/books.ts';
import { addDays } from '../../ledger/dates.ts';
import { postVoucher, type VoucherInput } from '../../ledger/documents/vouchers.ts';
import { openBooks } from '../../ledger/lookups.ts';
import { halfUnit, r2, sum } from '../../ledger/money.ts';
import type { Voucher } from '../../ledger/records.ts';
import { gate } from '../../tenancy/approvals/approvals.ts';
import { can } from '../../tenancy/rights.ts';
import type { BankLine } from './bank.rules.ts';
import { CARD_ROLE } from './card-sales.rules.ts';
import { areWhole, type Paid, paidDays } from './card-sales.ts';

/**
 * What the bank has kept of payments on these dates. Where other money was among them, such as an invoice that was paid by card, it is
 * assumed to be the usual share.
 */
function keptOn(dates: ReadonlySet<string>, paid: readonly Paid[]): number {
  const whole = paid.filter(({ isWhole }) => isWhole);
  const inFull = whole.filter(({ kept }) => kept < halfUnit());
  // Such banks charge their commission apart.
  if (inFull.length > whole.length / 2) return 0;
  const share = areWhole(paid) ? sum(whole, ({ kept }) => kept) / sum(whole, ({ amount }) => amount) : 0;
  return sum(paid, ({ date, amount, kept, isWhole }) => (dates.has(date) ? (isWhole ? kept : r2(amount * share)) : 0));
}

/** Enters what the bank has kept of the card payments of a statement, when the first of them is posted. */
export function enterCardFee({ st, acc, sug }: Readonly<BankLine>): void {
  const [account, counterAcc] = [openBooks.role(CARD_ROLE), openBooks.role('bank_chg')];
  if (!account || !counterAcc || sug?.acc !== account || sug.je || !can('purch.create')) return;
  const cardFee = sug.ct ? joined(st, sug.ct) : st;
  const isFee = (voucher: unknown): boolean => (voucher as Partial<Voucher> | null)?.cardFee === cardFee;
  if (S.vouchers.some(isFee) || S.requests.some(({ status, payload }) => status === 'pending' && isFee(payload))) return;

  const payments = S.bankLines.filter(
    (line) =>
      line.acc === acc && line.status !== 'ignored' && line.sug?.acc === account && line.sug.ct === sug.ct && !line.sug.je,
  );
  const dates = payments.flatMap((line) => (line.st === st ? [line.date] : [])).sort();
  const since = addDays(dates[0] ?? '', -31);
  const kept = keptOn(new Set(dates), paidDays(payments.filter(({ date }) => date >= since)));
  if (kept < halfUnit()) return;
  const fee: VoucherInput = {
    kind: 'pay',
    date: dates.at(-1) ?? '',
    method: account,
    amount: kept,
    counterAcc,
    memo: L('عمولة البنك على مبيعات البطاقات', "The bank's commission on card sales"),
    cardFee,
  };
  gate('vouchers', fee, fee.memo ?? '', () => postVoucher(fee));
}
