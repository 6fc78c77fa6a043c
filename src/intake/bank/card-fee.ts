import { S } from '../../kernel/state.ts';
import { L } from '../../kernel/texts.ts';
import { addDays } from '../../ledger/dates.ts';
import { postVoucher, type VoucherInput } from '../../ledger/documents/vouchers.ts';
import { openBooks } from '../../ledger/lookups.ts';
import { halfUnit, r2, sum } from '../../ledger/money.ts';
import type { Voucher } from '../../ledger/records.ts';
import { gate } from '../../tenancy/approvals/approvals.ts';
import { can } from '../../tenancy/rights.ts';
import type { BankLine } from './bank.rules.ts';
import { CARD_ROLE } from './card-sales.rules.ts';
import { areWhole, type Paid, paidDays, REMEMBERED } from './card-sales.ts';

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

/** What the bank has kept of the card payments of a statement, and the date of the last one. */
function keptOf({ st, acc }: Readonly<BankLine>, account: string): Pick<VoucherInput, 'date' | 'amount'> {
  const isPayment = ({ acc: own, status, sug }: Readonly<BankLine>): boolean =>
    own === acc && status !== 'ignored' && sug?.acc === account && !sug.je && sug.fee === undefined;
  const payments = S.bankLines.filter(isPayment);
  const dates = payments.flatMap((line) => (line.st === st ? [line.date] : [])).sort();
  const since = addDays(dates[0] ?? '', -REMEMBERED);
  const paid = paidDays(payments.filter(({ date }) => date >= since));
  return { date: dates.at(-1) ?? '', amount: keptOn(new Set(dates), paid) };
}

/**
 * Enters what was kept of card payments: by the bank for all payments of a statement, when the first of them is posted, by others for
 * each payment.
 */
export function enterCardFee(line: Readonly<BankLine>): void {
  const { id, st, date, sug } = line;
  const account = sug?.fee === undefined ? openBooks.role(CARD_ROLE) : sug.acc;
  const counterAcc = openBooks.role('bank_chg');
  if (!account || !counterAcc || sug?.acc !== account || sug.je || !can('purch.create')) return;
  const cardFee = sug.fee === undefined ? st : id;
  const isFee = (voucher: unknown): boolean => (voucher as Partial<Voucher> | null)?.cardFee === cardFee;
  if (S.vouchers.some(isFee) || S.requests.some(({ status, payload }) => status === 'pending' && isFee(payload))) return;

  const kept = sug.fee === undefined ? keptOf(line, account) : { date, amount: sug.fee };
  if (kept.amount < halfUnit()) return;
  const fee: VoucherInput = {
    kind: 'pay',
    ...kept,
    method: account,
    counterAcc,
    memo: L('العمولة المخصومة من مدفوعات البطاقات', 'The commission taken off card payments'),
    cardFee,
  };
  gate('vouchers', fee, fee.memo ?? '', () => postVoucher(fee));
}
