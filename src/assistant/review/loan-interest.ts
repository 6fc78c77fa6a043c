/*
 * Warns about loans whose equal instalments were booked wholly against the debt although their
 * amount points to interest. Entries up to the end date are gathered for each account that may be
 * a loan, then reduced to what each one moved on it. A finding needs a single deposit, repeated
 * equal repayments weeks apart, and an amount that neither divides the loan nor is round. One
 * interest cost anywhere in the posted entries withdraws all findings.
 */
import { S } from '../../kernel/state.ts';
import { L, ltr } from '../../kernel/texts.ts';
import { daysBetween } from '../../ledger/dates.ts';
import { acc, accLabel } from '../../ledger/lookups.ts';
import { curDP, fmt, r2, smallestUnit } from '../../ledger/money.ts';
import { openDate } from '../../ledger/posting/posting.ts';
import type { JournalEntry } from '../../ledger/records.ts';
import type { CloseFinding } from './close-finding.ts';

/** Names of financing costs, also of Islamic banks. */
const INTEREST = /interest|profit|murabaha|tawarruq|financ|فائد|فوائد|[أا]رباح|مرابح|تورق|تمويل/i;

/** How many days instalments are apart at least. */
const DAYS_BETWEEN = 20;

const isCost = (code: string): boolean => acc(code)?.type === 'expense';

/**
 * The word may stand in the memo or in either name of the cost account. No date is checked, so
 * interest entered after the end of the period counts too.
 */
const hasInterest = (): boolean =>
  S.entries.some(
    ({ status, memo, lines }) =>
      status === 'posted' &&
      lines.some((line) => isCost(line.acc) && INTEREST.test(`${memo} ${acc(line.acc)?.en} ${acc(line.acc)?.ar}`)),
  );

/** The entries up to a date on accounts that may be those of loans. */
function loanEntries(end: string): Map<string, Readonly<JournalEntry>[]> {
  const loans = new Map<string, Readonly<JournalEntry>[]>();
  for (const { code, type, postable, role, cash, emp } of S.accounts)
    if (type === 'liability' && postable && !role && !cash && !emp) loans.set(code, []);
  // Reversed entries and their reversals are both left out, or a cancelled instalment would count
  // as paid. The set adds an entry once even if several of its lines are on the same loan.
  for (const entry of S.entries)
    if (entry.status === 'posted' && entry.date <= end && !entry.reversedBy && !entry.reversalOf)
      for (const code of new Set(entry.lines.map((line) => line.acc))) loans.get(code)?.push(entry);
  return loans;
}

/**
 * Loans whose instalments were entered as repayment alone. Equal instalments that don't divide the loan contain interest; round ones
 * may end with a smaller one.
 */
export function loansWithoutInterest({ end }: { end: string }): CloseFinding[] {
  const findings = [...loanEntries(end)].flatMap(([code, entries]): CloseFinding[] => {
    // A cost in the same entry as the loan means that interest was already split off or added to
    // the debt.
    if (entries.some(({ lines }) => lines.some((line) => isCost(line.acc)))) return [];
    // Credits less debits on this account: money borrowed is positive, a repayment negative.
    const moved = entries.map((entry) => ({
      entry,
      amount: r2(entry.lines.reduce((total, { acc, dr, cr }) => total + (acc === code ? (cr || 0) - (dr || 0) : 0), 0)),
    }));
    const [loan, ...others] = moved.filter(({ amount }) => amount > 0);
    // The last repayment in the list sets the amount, turned positive. Repayments of other amounts
    // are not counted as instalments.
    const instalment = -(moved.findLast(({ amount }) => amount < 0)?.amount ?? 0);
    const paid = moved.filter(({ amount }) => amount === -instalment);
    // Deposits of two tenants may go back on one day.
    const isMonthly = paid.every(
      ({ entry }, at) => !at || Math.abs(daysBetween(paid[at - 1]?.entry.date ?? '', entry.date)) >= DAYS_BETWEEN,
    );
    // With a second deposit, the instalments can't be compared with one loan amount.
    if (!loan || others.length || paid.length < 2 || !isMonthly) return [];
    const times = Math.round(loan.amount / instalment);
    // Each instalment may be off by one smallest unit. With two decimals, 24 instalments may miss
    // by 0.24, so 24 times 1958.33 still divides 47,000.
    const isEven = Math.abs(loan.amount - times * instalment) <= times * smallestUnit();
    // Currencies with three decimals count whole units as round, others multiples of 10: there
    // 3000 is round and 2161.25 is not.
    const isRound = instalment % (curDP() === 3 ? 1 : 10) === 0;
    if (isEven || isRound) return [];
    const days = paid.map(({ entry: { no, date } }) => `${ltr(no)} (${ltr(openDate(date))})`);
    return [
      {
        id: `interest-${code}`,
        sev: 'warn',
        t: `${L('أقساط قرض بلا تكلفة تمويل: ', 'Loan instalments without interest: ')}${accLabel(code)}`,
        d: L(
          `القسط ${ltr(fmt(instalment))} لا يقسم القرض ${ltr(fmt(loan.amount))} بالتساوي. إن كان في جدول أقساطه فائدة أو ربح للبنك فسجّل نصيب كل قسط منها، والأقساط القادمة كذلك، بقيد يومية في يومه: مدين حساب تكلفة تمويل، ودائن ${accLabel(code)}. الأقساط: ${days.join('، ')}`,
          `Instalments of ${fmt(instalment)} don't divide the loan of ${fmt(loan.amount)}. If its schedule has interest or profit of the bank, enter this part of each instalment, also of later ones, as a journal entry of its day: debit a financing cost, credit ${accLabel(code)}. Instalments: ${days.join(', ')}`,
        ),
        go: 'journal',
      },
    ];
  });
  return findings.length && !hasInterest() ? findings : [];
}
