import { completed } from '../../kernel/steps.ts';
import { L, ltr } from '../../kernel/texts.ts';
import { addDays } from '../../ledger/dates.ts';
import { acc, accLabel, openBooks } from '../../ledger/lookups.ts';
import { fmt } from '../../ledger/money.ts';
import type { BankLine } from './bank.rules.ts';
import { balancesOf, leftFor } from './matching/account-balances.ts';
import { inRiyals } from './matching/bank-patterns.ts';
import { EARLY } from './matching/employee-payments.ts';

/** Less than this, in riyals, is a difference from rounding. */
export const LEAST_OWED = 50;
/** By which share a payment of social insurance may differ from what payroll has worked out. */
const MOST_OFF = 0.1;

/** The warning for a line that would enter salaries or social insurance as a cost once more. */
export function owedPayWarning(line: Readonly<BankLine>, code: string): string | undefined {
  const { type, role = '' } = acc(code) ?? {};
  if (type !== 'expense' || line.amt > 0) return undefined;
  const isSalary = role === 'pay_admin' || role === 'pay_proj';
  const [salaries, insurance] = [isSalary && openBooks.role('sal_pay'), openBooks.role('gosi_pay')];
  const accounts = [salaries, insurance].flatMap((account) => account || []);
  const balances = completed(balancesOf(accounts, [line]));
  const due = { ...line, date: addDays(line.date, EARLY) };
  for (const account of accounts) {
    const owed = leftFor(due, balances, account);
    // Social insurance may be entered on any cost: there, only the amount tells.
    const isMeant = account === salaries || role === 'gosi_exp' || Math.abs(owed + line.amt) <= owed * MOST_OFF;
    if (isMeant && inRiyals(owed) >= LEAST_OWED)
      return L(
        `سجّل مسير الرواتب مبلغ ${ltr(fmt(owed))} وما زال مستحقاً على حساب ${accLabel(account)}. إذا كانت هذه الحركة تسدد شيئاً منه فاختر ذلك الحساب: على حساب مصروف يُحسب مرتين.`,
        `Payroll has entered ${fmt(owed)} that is still owed on ${accLabel(account)}. If this line pays some of it, choose that account: as a cost it would count twice.`,
      );
  }
  return undefined;
}
