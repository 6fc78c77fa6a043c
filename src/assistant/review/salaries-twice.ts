import { fromNarrative, inRiyals } from '../../intake/bank/matching/bank-patterns.ts';
import { LEAST_OWED, salaryCosts, wagesPaid } from '../../intake/bank/matching/employee-payments.ts';
import { namesOf, partiesIn } from '../../intake/bank/matching/line-names.ts';
import { S } from '../../kernel/state.ts';
import { completed } from '../../kernel/steps.ts';
import { L, listed, ltr } from '../../kernel/texts.ts';
import { entriesOn } from '../../ledger/balances/journal.ts';
import { addDays, todayISO } from '../../ledger/dates.ts';
import { accLabel, openBooks } from '../../ledger/lookups.ts';
import { fmt, r2, sum } from '../../ledger/money.ts';
import { payable } from '../../ledger/posting/payroll-entry.ts';
import { openDate } from '../../ledger/posting/posting.ts';
import type { JournalEntry } from '../../ledger/records.ts';
import { bNorm } from '../../output/import/file/written-values.rules.ts';
import { cur } from '../../shell/cells.ts';
import type { CloseFinding } from './close-finding.ts';

/** Salaries that are a cost twice, by payroll and by their payment. What payroll has entered stays on salaries payable. */

/** How many days before the date of their payroll salaries may be paid, also in part as an advance. */
const DAYS_BEFORE = 31;
/** How many days before the end of a month its last bank line may be. */
const LAST_DAYS = 7;

type Entry = Readonly<JournalEntry>;

/** Debits less credits of an entry on some accounts. */
const amountOn = ({ lines }: Entry, accounts: readonly string[]): number =>
  r2(sum(lines, (line) => (accounts.includes(line.acc) ? line.dr - line.cr : 0)));

/** What an account has owed at the end of each day of a month. */
function owedThroughout(account: string, month: string, end: string): number {
  const first = `${month}-01`;
  const days = new Map([[first, 0]]);
  for (const entry of entriesOn([account])) {
    const day = entry.date < first ? first : entry.date;
    if (day <= end) days.set(day, (days.get(day) ?? 0) - amountOn(entry, [account]));
  }
  let balance = 0;
  return Math.min(
    ...[...days].sort().map(([, amount]) => {
      balance = r2(balance + amount);
      return balance;
    }),
  );
}

/** The payments of salaries on their cost accounts. Wages of others, such as day labourers, may be entered there, too. */
function paidAsCost(account: string, costs: readonly string[], end: string): { entry: Entry; amount: number }[] {
  const owed = entriesOn([account]).filter((entry) => amountOn(entry, [account]) < 0);
  const from = addDays(owed.map(({ date }) => date).sort()[0] ?? end, -DAYS_BEFORE);
  const salaries = new Set([
    ...owed.map((entry) => -amountOn(entry, [account])),
    ...S.payrolls.flatMap(({ lines }) => lines.map(payable)),
  ]);
  const staff = completed(namesOf(S.employees));
  const isSalary = (memo: string, amount: number): boolean =>
    salaries.has(amount) || partiesIn(memo, staff).length > 0 || fromNarrative(memo, amount)?.kind === 'payroll';
  return wagesPaid().flatMap((entry) => {
    const amount = amountOn(entry, costs);
    const isInTime = entry.date >= from && entry.date <= end;
    return isInTime && isSalary(bNorm(entry.memo), amount) ? [{ entry, amount }] : [];
  });
}

/** What was moved from the costs to salaries payable, as the finding advises, perhaps in the review of a later month. */
const corrected = (account: string, costs: readonly string[]): number =>
  -sum(
    entriesOn(costs).filter(
      (entry) => !entry.reversedBy && !entry.reversalOf && amountOn(entry, costs) < 0 && amountOn(entry, [account]) > 0,
    ),
    (entry) => amountOn(entry, costs),
  );

/** Whether the statements of all banks show the payments of a month, and none was entered on an account since. */
function isUnpaid(account: string, month: string, end: string): boolean {
  const isPaid = entriesOn([account]).some((entry) => entry.date >= `${month}-01` && amountOn(entry, [account]) > 0);
  const isOpen = S.bankLines.some(({ status, date }) => status === 'open' && date <= end);
  const banks = new Set(S.bankLines.map((line) => line.acc));
  const shown = new Set(S.bankLines.flatMap((line) => (line.date > addDays(end, -LAST_DAYS) ? line.acc : [])));
  return !isPaid && !isOpen && shown.size > 0 && shown.size === banks.size;
}

export function salariesTwice({ month, end }: { month: string; end: string }): CloseFinding[] {
  const account = openBooks.role('sal_pay') ?? '';
  const owed = todayISO() < end ? 0 : owedThroughout(account, month, end);
  if (inRiyals(owed) < LEAST_OWED) return [];
  const costs = salaryCosts();
  const payments = paidAsCost(account, costs, end);
  const moved = corrected(account, costs);
  const paid = r2(sum(payments, ({ amount }) => amount) - moved);
  const twice = isUnpaid(account, month, end) ? owed : Math.min(owed, paid);
  if (inRiyals(twice) < LEAST_OWED) return [];

  // The first ones were corrected, and the last ones may be for the payroll of this month.
  let total = 0;
  const meant = payments.filter(({ amount }) => {
    const before = total;
    total = r2(total + amount);
    return total > moved && before < moved + twice;
  });
  const entered = costs.flatMap((cost) => {
    const own = meant.filter(({ entry }) => entry.lines.some((line) => line.acc === cost && line.dr > 0));
    return own.length ? `${accLabel(cost)}: ${listed(own.map(({ entry }) => ltr(entry.ref || entry.no)))}` : [];
  });
  const where = entered.length ? ` (${entered.join(L('؛ ', '; '))})` : '';
  const [owing, day] = [accLabel(account), openDate(end)];
  return [
    {
      id: 'salaries',
      sev: 'warn',
      t: `${L('رواتب ظلت مستحقة طوال الشهر: ', 'Salaries that were owed all month: ')}${fmt(twice)} ${cur()}`,
      d: L(
        `إن كنت قد دفعتها حتى ${ltr(end)} فأدخل بما دفعته من هذا المبلغ قيد يومية بتاريخ ${ltr(day)}: ${owing} مدين، والحساب الذي سجلت عليه دفعها${where} دائن، أو الحساب الذي خرج منه المال إن لم تسجل الدفع. وإن لم تكن قد دفعتها حتى ذلك اليوم فلا يلزمك شيء`,
        `If you had paid them by ${end}, enter a journal entry dated ${day} for what you had paid of this amount: debit ${owing}, credit the account on which you entered their payment${where}, or the one that the money came from if you entered none. If you hadn't paid them by then, there is nothing to do`,
      ),
      go: 'journal',
    },
  ];
}
