/*
 * Finds salaries and social insurance that were paid out of an account for amounts owed, although
 * no cost was ever booked against it. Such an account ends up overdrawn at the end of the month,
 * and the overdrawn amount becomes the finding. The posted vouchers that touched the account are
 * then named, with advice to move them to the matching cost account.
 */
import { S } from '../../kernel/state.ts';
import { L, ltr } from '../../kernel/texts.ts';
import { balMap, signed } from '../../ledger/balances/balances.ts';
import { accLabel, openBooks } from '../../ledger/lookups.ts';
import { fmt, halfUnit } from '../../ledger/money.ts';
import { counterLinesOf } from '../../ledger/posting/dues.ts';
import { cur } from '../../shell/cells.ts';
import type { CloseFinding } from './close-finding.ts';

/**
 * Each row holds the role of the owed account, the role of the cost account that should replace
 * it, and the title in both languages.
 */
const PAID = [
  ['sal_pay', 'pay_admin', 'رواتب دُفعت ولم تدخل في التكاليف: ', 'Salaries paid but not counted as a cost: '],
  ['gosi_pay', 'gosi_exp', 'تأمينات اجتماعية دُفعت ولم تدخل في التكاليف: ', 'Social insurance paid but not counted as a cost: '],
] as const;

/** What was paid as owed although nobody has booked it: without employees here, payroll is done elsewhere. */
export function paidWithoutCost({ end }: { end: string }): CloseFinding[] {
  if (S.employees.length) return [];
  const balances = balMap({ to: end });
  return PAID.flatMap(([owed, cost, ar, en]): CloseFinding[] => {
    const account = openBooks.role(owed) ?? '';
    // A balance of -5000 gives 5000 paid without a cost. Whatever was booked as owed lowers this,
    // so it may be less than the payments together.
    const paid = -signed(account, balances.get(account));
    const payments = S.vouchers.filter(
      (voucher) =>
        voucher.status === 'posted' && voucher.date <= end && counterLinesOf(voucher).some(({ acc }) => acc === account),
    );
    // A rounding remainder is no finding, nor is a balance that no voucher has caused, as the
    // advice is about payments.
    if (paid <= halfUnit() || !payments.length) return [];
    // At most the last five are named, while the title gives the whole amount.
    const numbers = payments.slice(-5).map(({ no }) => ltr(no));
    const [from, to] = [accLabel(account), accLabel(openBooks.role(cost) ?? '')];
    // Those that were posted from a bank statement can't be edited.
    const isFromBank = payments.some(({ bankLine }) => bankLine);
    return [
      {
        id: `paid-${owed}`,
        sev: 'bad',
        t: `${L(ar, en)}${fmt(paid)} ${cur()}`,
        d: isFromBank
          ? L(
              `ألغِ سندات الصرف ${numbers.join('، ')}، ثم رحّل حركاتها من جديد في شاشة البنك على الحساب ${to} بدل ${from}`,
              `Cancel the payments ${numbers.join(', ')}, then post their lines again on the bank page, to ${to} in place of ${from}`,
            )
          : L(
              `افتح سندات الصرف وعدّل حسابها من ${from} إلى ${to}: ${numbers.join('، ')}`,
              `Open the payments and change their account from ${from} to ${to}: ${numbers.join(', ')}`,
            ),
        go: 'payments',
      },
    ];
  });
}
