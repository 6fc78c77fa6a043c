/*
 * Adds accounting samples to the books open in S: a journal template, forecast items, leases, a
 * prepaid insurance, an October bank statement and payment reminders. demoCompany runs them inside
 * inBooks, each in its own atomic call, so one that fails is logged and the others go on. The
 * statement has to come last, because it is derived from the bank postings made until then. Some
 * records are dated from today, others have fixed dates in 2026, so changing one date can separate
 * records that belong together.
 */
import { lsActivate, lsPostTo, saveLease } from '../../extensions/leases/leases.ts';
import { createPrepaid, postPrepaids } from '../../extensions/prepaid/prepaid.ts';
import '../../extensions/cash-forecast/cash-forecast.rules.ts';
import '../../extensions/recurring/recurring.rules.ts';
import type { BankLine } from '../../intake/bank/bank.rules.ts';
import { addStatement, newLines } from '../../intake/bank/bank-import.ts';
import { storeSuggestions, suggestionsFor } from '../../intake/bank/bank-matching.ts';
import { saveRule } from '../../intake/bank/bank-saved-rules.ts';
import type { StatementLineDraft } from '../../intake/statements/statement.rules.ts';
import { append, keep } from '../../kernel/atomic.ts';
import { nowISO } from '../../kernel/clock.ts';
import { uid } from '../../kernel/random.ts';
import { S } from '../../kernel/state.ts';
import { completed } from '../../kernel/steps.ts';
import { L } from '../../kernel/texts.ts';
import { bal } from '../../ledger/balances/balances.ts';
import { addDays, monthEnd, todayISO, ymOf } from '../../ledger/dates.ts';
import { saleBalance } from '../../ledger/documents/sales.ts';
import { postVoucher } from '../../ledger/documents/vouchers.ts';
import { role } from '../../ledger/lookups.ts';
import { r2 } from '../../ledger/money.ts';
import '../../trading/collecting/messages.rules.ts';
import { onDay } from './demo-books.rules.ts';

/** Accounting of the demo company beyond its documents: repeated entries, leases, prepaid costs, forecast, bank lines. */

const BANK = '1102';
const RENT = '5202';
const PREPAID = '1105';

export function recurringEntry(): void {
  // The last day of the current month, in line with eom: a call on 12 November 2026 gives
  // 2026-11-30.
  const next = monthEnd(ymOf(todayISO()));
  const note = L('إطفاء الإيجار المدفوع مقدماً', 'Amortisation of prepaid rent');
  const line = (acc: string, dr: number, cr: number) => ({ acc, note, dr, cr, proj: '' });
  keep(S.recurring).push({
    id: uid(),
    code: 'RJ-001',
    memo: L('إطفاء شهري للإيجار المدفوع مقدماً', 'Monthly amortisation of prepaid rent'),
    freq: 1,
    next,
    count: 12,
    end: '',
    eom: true,
    auto: false,
    active: true,
    day: 30,
    done: 10,
    lines: [line(RENT, 15_000, 0), line(PREPAID, 0, 15_000)],
  });
}

export function cashForecast(): void {
  const today = todayISO();
  // Only end is shared in effect: the second item replaces id after the spread, so that the two
  // stay distinct.
  const entry = { id: uid(), end: '' };
  keep(S.cfItems).push(
    {
      ...entry,
      desc: L('قسط تمويل السيارات', 'Vehicle financing'),
      date: `${ymOf(today)}-25`,
      rep: 'm',
      amt: -18_500,
    },
    {
      ...entry,
      id: uid(),
      desc: L('دفعة متوقعة من مشروع جديد', 'Payment expected from a new project'),
      date: addDays(today, 40),
      rep: 'n',
      amt: 120_000,
    },
  );
  keep(S.settings).cf = { min: 250_000, odue: 70 };
}

export function leases(): void {
  const terms = { idc: 0, prepaid: 0, cash: BANK, expAcc: '', cc: '', proj: '', timing: 'begin', freq: 'm' } as const;
  const car = saveLease({
    ...terms,
    code: 'LS-001',
    desc: L('سيارتا زيارات ميدانية', 'Two cars for site visits'),
    ct: 'S-007',
    start: '2026-10-01',
    months: 36,
    pay: 4200,
    rate: 6.5,
    exempt: '',
  });
  // The first lease goes through all three steps, linked by the id from saveLease; the second is
  // only saved.
  lsActivate(car.id);
  lsPostTo(car.id, '2026-10');
  saveLease({
    ...terms,
    code: 'LS-002',
    desc: L('طابعة المخططات', 'Plan printer'),
    ct: 'S-005',
    start: '2026-11-01',
    months: 12,
    pay: 650,
    rate: 0,
    exempt: 'low',
  });
}

export function prepaidCosts(): void {
  const ar = L('تأمين المسؤولية المهنية', 'Professional liability insurance');
  postVoucher({ kind: 'pay', date: '2026-10-02', method: BANK, amount: 24_000, counterAcc: PREPAID, memo: ar });
  // Must agree with the voucher above in account, amount and first month, so that the 24,000 paid
  // into 1105 is the sum spread over the 12 months.
  createPrepaid({ ar, pacc: PREPAID, eacc: role('fees'), amount: 24_000, start: '2026-10', months: 12, proj: '' });
  postPrepaids('2026-10');
}

/** The statement of October: what the books have, and four lines that are new to them. */
export function bankStatement(): void {
  const first = '2026-10-01';
  // Each bank line of a posted entry becomes a statement line with the entry's own date and
  // reference. A debit is money in: the insurance payment of 24,000 is a credit, so it reads
  // OUTWARD TRANSFER with -24,000.
  const booked = S.entries
    .filter(({ status, date }) => status === 'posted' && date >= first)
    .flatMap(({ date, ref, lines }) =>
      lines
        .filter(({ acc }) => acc === BANK)
        .map(({ dr, cr }) => ({ date, desc: dr ? `INWARD TRANSFER ${ref}` : `OUTWARD TRANSFER ${ref}`, ref, amt: r2(dr - cr) })),
    );
  const draft = (date: string, desc: string, amt: number, ref: string): StatementLineDraft => ({ date, desc, amt, ref });
  const drafts: StatementLineDraft[] = [
    ...booked,
    draft('2026-10-26', 'SADAD 114 FIBER INTERNET', -1150, '88120'),
    draft('2026-10-27', L('تحويل وارد روافد نجد للمياه', 'INWARD TRF RAWAFID NAJD WATER'), 21_750, 'TR-5521'),
    draft('2026-10-28', 'POS 2210 QIRTAS NAJD', -486.5, '2210'),
    draft('2026-10-29', 'MONTHLY ACCOUNT FEE', -57.5, 'FEE10'),
  ].sort((one, other) => one.date.localeCompare(other.date));
  // Ends the day before first, so that no booked line is also part of the opening balance.
  const open = bal(BANK, { to: '2026-09-30' });
  let balance = open;
  // Needs the drafts sorted by date, since each line carries the balance after it: from 100,000, a
  // line of -1,150 gives 98,850. The last balance becomes the closing one, so opening balance plus
  // lines equals close.
  for (const line of drafts) {
    balance = r2(balance + line.amt);
    line.bal = balance;
  }
  // Only the sign of amt is given, for money out; the cast covers the other fields. The text
  // occurs in the SADAD line above, and the rule is saved before suggestions are made.
  saveRule({ amt: -1 } as BankLine, 'FIBER INTERNET', { kind: 'expense', acc: role('utilities') });
  addStatement(newLines(BANK, drafts), { name: 'statement-2026-10.csv', open, close: balance });
  // Reads S.bankLines, so the statement has to be added first.
  storeSuggestions(completed(suggestionsFor(S.bankLines)));
}

/** Customers who were reminded of overdue invoices in the last days. */
export function reminders(): void {
  const today = todayISO();
  for (const [ct, daysAgo] of [
    ['C-002', 2],
    ['C-001', 9],
  ] as const) {
    // Picks the customer's sales that are past due and not fully paid. A missing due date counts
    // as past, because '' sorts before any date.
    const docs = S.sales
      .filter((sale) => sale.ct === ct && (sale.due ?? '') < today && saleBalance(sale) > 0)
      .map(({ id }) => id);
    // A customer with nothing overdue gets no reminder, rather than one with an empty list.
    if (docs.length)
      onDay(addDays(today, -daysAgo), '11:20', () => {
        // nowISO is called inside onDay, so the record bears the earlier day at 11:20 in Riyadh,
        // which is 08:20 UTC.
        append(S.reminders, { id: uid(), ct, docs, at: nowISO(), by: 'sales', via: 'wa', kind: 'rem' });
      });
  }
}
