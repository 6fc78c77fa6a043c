import { nowISO } from '../kernel/clock.ts';
import { S, setS } from '../kernel/state.ts';
import { L } from '../kernel/texts.ts';
import { balMap, signed } from '../ledger/balances.ts';
import { saveBill } from '../ledger/bills.ts';
import { ensureAllEmpAccounts } from '../ledger/chart.ts';
import { fyStartFor } from '../ledger/dates.ts';
import { role } from '../ledger/lookups.ts';
import { normLines, saveJournalDraft } from '../ledger/posting.ts';
import type { CompanyData } from '../ledger/records.ts';
import type { Budget } from '../management/budgets.rules.ts';
import { demoMasterData } from './demo-master.rules.ts';
import { demoYear } from './demo-year.rules.ts';

/** What still waits at the end of October: a bill to approve and an accrual to post. */
function openItems(): void {
  saveBill({
    ct: 'S-005',
    date: '2026-10-28',
    due: '2026-11-27',
    supRef: 'KB-1027',
    lines: [
      {
        desc: 'اشتراك سنوي في برنامج التصميم الهندسي',
        descEn: 'Annual subscription to the engineering design software',
        qty: 1,
        price: 18500,
        tax: 'S',
        acc: role('fees'),
      },
    ],
  });
  saveJournalDraft({
    date: '2026-10-31',
    memo: L('استحقاق فاتورة الكهرباء والاتصالات عن أكتوبر', 'Accrual of electricity and telecom for October'),
    ref: 'ACR-10',
    lines: normLines([
      { acc: role('utilities'), dr: 1800 },
      { acc: '2108', cr: 1800 },
    ]),
  });
}

/** A budget such as a finance manager sets in January: what the year then brought, a little higher or lower. */
function budget(): Budget {
  const [last, months] = ['2026-10-31', 10];
  const fy = fyStartFor(last);
  const balances = balMap({ from: fy, to: last });
  const planned = S.accounts
    .filter((one) => one.postable && (one.type === 'revenue' || one.type === 'expense'))
    .map((one, i): [string, number] => {
      const factor = one.type === 'revenue' ? 1.07 : ([0.93, 1.06, 0.97, 1.1][i % 4] ?? 1);
      return [one.code, Math.round(((signed(one.code, balances.get(one.code)) / months) * factor) / 100) * 100];
    })
    .filter(([, amount]) => amount > 0);
  const lines = Object.fromEntries(planned.map(([code, amount]) => [code, Array<number>(12).fill(amount)]));
  return { fy, lines, at: '2026-01-05T08:00:00.000Z' };
}

/**
 * The books of the demonstration company, made anew by the engine. The books that are open meanwhile
 * stay as they are.
 */
export function demoCompany(): CompanyData {
  const before = S;
  const d = demoMasterData();
  setS(d);
  try {
    ensureAllEmpAccounts(d);
    for (const { fn } of demoYear()) fn();
    openItems();
    d.settings.lockDate = '2026-09-30';
    const planned = budget();
    d.budgets = { [planned.fy]: planned };
    d.audit.push({ at: nowISO(), user: 'admin', act: 'lock', what: 'period', ref: d.settings.lockDate });
    return d;
  } finally {
    setS(before);
  }
}
