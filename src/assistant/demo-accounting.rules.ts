/*
 * Fills the books open in S with sample records beside the documents: a monthly journal template,
 * forecast items, two leases, a prepaid insurance and bank lines. The functions take no company,
 * so the caller must make the demo company the open one first. The template and the forecast are
 * dated from today, while the leases, the insurance and the statement have fixed dates in late
 * 2026. recurringEntry and cashForecast push without looking for earlier records, so a second call
 * would add theirs twice.
 */
import { lsActivate, lsPostTo, saveLease } from '../extensions/lease-posting.ts';
import { createPrepaid, postPrepaids } from '../extensions/prepaid-posting.ts';
import '../extensions/cash-forecast.rules.ts';
import '../extensions/recurring.rules.ts';
import '../intake/bank.rules.ts';
import { addStatement, newLines } from '../intake/bank-import.ts';
import { keep } from '../kernel/atomic.ts';
import { uid } from '../kernel/random.ts';
import { S } from '../kernel/state.ts';
import { L } from '../kernel/texts.ts';
import { addDays, monthEnd, todayISO, ymOf } from '../ledger/dates.ts';
import { role } from '../ledger/lookups.ts';
import { postVoucher } from '../ledger/vouchers.ts';

/** Accounting of the demo company beyond its documents: repeated entries, leases, prepaid costs, forecast, bank lines. */

const BANK = '1102';
const RENT = '5202';
const PREPAID = '1105';

export function recurringEntry(): void {
  const next = monthEnd(ymOf(todayISO()));
  const note = L('إطفاء الإيجار المدفوع مقدماً', 'Amortisation of prepaid rent');
  // One line per side: 15,000 debited to rent and 15,000 credited to prepaid costs, so the entry
  // balances.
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
  // The second item sets its own id after the spread, as both would have the same one otherwise.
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
  // Activating and posting need the id that saveLease returns. LS-002 is only saved here, neither
  // activated nor posted.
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
  // Account, amount and first month repeat the voucher's, so the schedule takes off 1105 what the
  // payment put there: 24,000 over 12 months is 2,000 a month.
  createPrepaid({ ar, pacc: PREPAID, eacc: role('fees'), amount: 24_000, start: '2026-10', months: 12, proj: '' });
  postPrepaids('2026-10');
}

export function bankStatement(): void {
  const draft = (date: string, desc: string, amt: number, ref: string) => ({ date, desc, amt, ref });
  // Money out is negative, so the four lines raise the balance by 20,056.00.
  const lines = newLines(BANK, [
    draft('2026-10-26', 'SADAD 001 STC BUSINESS', -1150, '88120'),
    draft('2026-10-27', L('تحويل وارد روافد نجد للمياه', 'INWARD TRF RAWAFID NAJD WATER'), 21_750, 'TR-5521'),
    draft('2026-10-28', 'POS 2210 MAKTABAT JARIR', -486.5, '2210'),
    draft('2026-10-29', 'MONTHLY ACCOUNT FEE', -57.5, 'FEE10'),
  ]);
  addStatement(lines, { name: 'statement-2026-10.csv' });
}
