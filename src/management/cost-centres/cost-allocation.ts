/*
 * Spreads the expenses of one centre over others and saves the result as a draft journal entry.
 * The chosen basis gives each receiver a weight, the source's expenses are totalled by account,
 * and each total is divided by those weights. Within an account the source is credited with what
 * the receivers are debited, so account balances stay the same. The draft also carries keys for
 * the centre and its months, by which a second allocation of the same costs is recognised.
 */
import { keep } from '../../kernel/atomic.ts';
import { S } from '../../kernel/state.ts';
import { fail, L, nm, periodText } from '../../kernel/texts.ts';
import { eachLine } from '../../ledger/balances/balances.ts';
import { ccActuals } from '../../ledger/balances/centre-actuals.ts';
import { acc, inCodeOrder } from '../../ledger/lookups.ts';
import { fmt, r2 } from '../../ledger/money.ts';
import { saveJournalDraft } from '../../ledger/posting/posting.ts';
import type { JournalEntry, JournalLine } from '../../ledger/records.ts';
import { allocationKeys, checkPeriod } from './allocated-costs.ts';
import { costCentre } from './cost-centres.ts';

/** Moves the expenses of a shared-services centre to the centres that use it. */

export type AllocationBasis = 'manual' | 'rev' | 'cost' | 'emp' | 'eq';

/**
 * The dates are compared as text, so they must be in year-month-day form.
 */
export interface Allocation {
  source: string;
  from: string;
  to: string;
  basis: AllocationBasis;
  /** The receiving centres, with the percentage typed for each. */
  receivers: readonly { id: string; share: number }[];
}

/**
 * Only the ratio to the sum counts: weights of 1, 1 and 2 give 25%, 25% and 50%.
 */
interface Weight {
  id: string;
  weight: number;
}

function weightsOf({ basis, from, to, receivers }: Allocation): Weight[] {
  // The ledger is totalled only for the two bases that need it; the basis is also the name of the
  // figure read below.
  const actuals = basis === 'rev' || basis === 'cost' ? ccActuals({ from, to }) : undefined;
  return receivers.map(({ id, share }) => {
    if (basis === 'manual') return { id, weight: share };
    if (basis === 'emp') return { id, weight: S.employees.filter(({ active, cc }) => active !== false && cc === id).length };
    if (basis === 'eq') return { id, weight: 1 };
    // A centre without figures, or with a negative one, weighs nothing and receives no share.
    return { id, weight: Math.max(0, actuals?.get(id)?.[basis] ?? 0) };
  });
}

/** The sum of all weights, unrounded. */
const totalOf = (weights: readonly Weight[]): number => weights.reduce((total, { weight }) => total + weight, 0);

/** Divides an amount by weight. The last receiver takes the remainder; nobody takes more than what is left. */
export function divide(amount: number, weights: readonly Weight[]): { id: string; part: number }[] {
  const total = totalOf(weights);
  const sharing = weights.filter(({ weight }) => weight > 0);
  let left = amount;
  return sharing.map(({ id, weight }, i) => {
    // With two decimals, 100 over three equal weights gives 33.33, 33.33 and 33.34. For 0.03 over
    // five, the first three take 0.01 each; without the minimum the fourth would too, and the last
    // would get -0.01.
    const part = i === sharing.length - 1 ? left : Math.min(left, r2((amount * weight) / total));
    left = r2(left - part);
    return { id, part };
  });
}

/** The expenses posted to the centre itself, by account. Those that reach it through a project stay with the project. */
function expensesOf({ source, from, to }: Allocation): { code: string; amount: number }[] {
  const totals = new Map<string, number>();
  eachLine(
    (line) => {
      // Credits count against debits, so an allocation already posted in the period lowers what
      // the source has left.
      if (line.cc === source && acc(line.acc)?.type === 'expense')
        totals.set(line.acc, (totals.get(line.acc) ?? 0) + line.dr - line.cr);
    },
    { from, to },
  );
  // Accounts that net to zero or to a credit are left out, as the draft credits the source with
  // positive amounts only.
  return [...totals]
    .map(([code, amount]) => ({ code, amount: r2(amount) }))
    .filter(({ amount }) => amount > 0)
    .sort(inCodeOrder);
}

/** Prepares the entry as a draft, for an accountant to review and post. */
export function allocateCosts(allocation: Allocation): JournalEntry {
  const { source, from, to, basis } = allocation;
  const centre = costCentre(source) ?? fail('اختر المركز المصدر', 'Choose the source centre');
  if (!from || !to || to < from) fail('حدد تاريخي بداية ونهاية صحيحين', 'Enter a valid start and end date');
  const receivers = allocation.receivers.filter(({ id }) => id !== source);
  if (!receivers.length) fail('اختر مركزاً مستفيداً واحداً على الأقل', 'Choose at least one receiving centre');
  const weights = weightsOf({ ...allocation, receivers });
  const total = totalOf(weights);
  // Happens, for example, when no receiver has revenue in the period; `divide` would then have
  // nobody to give the amount to.
  if (!(total > 0)) fail('أساس التوزيع لا يعطي نسباً. أدخل النسب يدوياً', 'The basis gives no shares. Enter percentages manually');
  // Lets three shares of 33.33 pass, which add up to 99.99; the tiny extra term absorbs
  // floating-point error at that limit. `divide` works with the actual total, so nothing is left
  // over.
  if (basis === 'manual' && Math.abs(total - 100) > 0.01 + 1e-9)
    fail(`مجموع النسب يجب أن يساوي 100% (الحالي ${fmt(total, 2)}%)`, `Shares must add up to 100% (now ${fmt(total, 2)}%)`);
  checkPeriod(source, from, to);
  const expenses = expensesOf(allocation);
  if (!expenses.length) fail('لا توجد مصروفات على المركز المصدر في الفترة', 'No expenses on the source centre in the period');

  const note = L('توزيع', 'Allocation');
  const line = (code: string, cc: string, dr: number, cr: number): JournalLine => ({
    acc: code,
    dr,
    cr,
    proj: '',
    cc,
    ct: '',
    note,
  });
  // Dated on the last day of the period, so that its credits count when the same period is
  // totalled again.
  const draft = saveJournalDraft({
    date: to,
    ref: 'ALLOC',
    memo: `${L('توزيع تكاليف ', 'Cost allocation · ')}${nm(centre)} ${periodText(from, to)}`,
    lines: expenses.flatMap(({ code, amount }) => [
      line(code, source, 0, amount),
      ...divide(amount, weights)
        .filter(({ part }) => part > 0)
        .map(({ id, part }) => line(code, id, part, 0)),
    ]),
  });
  // Each key ends with the number of allocations posted so far for that month. Two drafts prepared
  // side by side therefore share keys, and once one is posted the other is refused.
  return Object.assign(keep(draft), { allocates: allocationKeys(source, from, to) });
}
