import { S } from '../../kernel/state.ts';
import { L } from '../../kernel/texts.ts';
import { postVoucher, type VoucherInput } from '../../ledger/documents/vouchers.ts';
import { openBooks } from '../../ledger/lookups.ts';
import { halfUnit, sum } from '../../ledger/money.ts';
import type { Voucher } from '../../ledger/records.ts';
import { gate } from '../../tenancy/approvals/approvals.ts';
import { can } from '../../tenancy/rights.ts';
import type { BankLine } from './bank.rules.ts';
import { CARD_ROLE } from './card-sales.rules.ts';
import { paidDays } from './card-sales.ts';

/** Enters what the bank has kept of the card payments of a statement, when the first of them is posted. */
export function enterCardFee({ st, sug }: Readonly<BankLine>): void {
  const [account, counterAcc] = [openBooks.role(CARD_ROLE), openBooks.role('bank_chg')];
  if (!account || !counterAcc || sug?.acc !== account || sug.je || !can('purch.create')) return;
  const isFee = (voucher: unknown): boolean => (voucher as Partial<Voucher> | null)?.cardFee === st;
  if (S.vouchers.some(isFee) || S.requests.some(({ status, payload }) => status === 'pending' && isFee(payload))) return;

  const payments = S.bankLines.filter((line) => line.st === st && line.sug?.acc === account && !line.sug.je);
  const paid = paidDays(payments.filter(({ status }) => status !== 'ignored')).filter(({ isWhole }) => isWhole);
  // Other banks charge their commission apart.
  if (!paid.length || paid.some(({ kept }) => kept < halfUnit())) return;
  const fee: VoucherInput = {
    kind: 'pay',
    date:
      paid
        .map(({ date }) => date)
        .sort()
        .at(-1) ?? '',
    method: account,
    amount: sum(paid, ({ kept }) => kept),
    counterAcc,
    memo: L('عمولة البنك على مبيعات البطاقات', "The bank's commission on card sales"),
    cardFee: st,
  };
  gate('vouchers', fee, fee.memo ?? '', () => postVoucher(fee));
}
