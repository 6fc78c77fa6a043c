/*
 * Builds the sample company as a full set of books and returns it. The ledger functions work on
 * the shared S, so the new company takes that place during the build and the previous one returns
 * at the end. The steps build on one another: accounts, the year's postings, open drafts, then the
 * lock and a budget derived from the balances.
 */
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

/** Drafts at the end of October: a bill to approve and an accrual to post. */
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

/** A budget close to the actual figures. */
function budget(): Budget {
  const [last, months] = ['2026-10-31', 10];
  const fy = fyStartFor(last);
  const balances = balMap({ from: fy, to: last });
  const planned = S.accounts
    .filter((account) => account.postable && (account.type === 'revenue' || account.type === 'expense'))
    .map((account, i): [string, number] => {
      // i counts revenue and expense accounts together, so an expense's factor depends on its
      // place in the filtered list.
      const factor = account.type === 'revenue' ? 1.07 : ([0.93, 1.06, 0.97, 1.1][i % 4] ?? 1);
      // Rounded to the nearest 100: an expense of 123,456 over ten months with factor 1.06 gives
      // 13,086.34, hence 13,100. Below 50 it becomes 0 and the filter drops it.
      return [account.code, Math.round(((signed(account.code, balances.get(account.code)) / months) * factor) / 100) * 100];
    })
    .filter(([, amount]) => amount > 0);
  const lines = Object.fromEntries(planned.map(([code, amount]) => [code, Array<number>(12).fill(amount)]));
  return { fy, lines, at: '2026-01-05T08:00:00.000Z' };
}

/** Builds the books of the demo company. The open company is not changed. */
export function demoCompany(): CompanyData {
  // Read before setS, because the imported S is a live binding that shows the new company
  // afterwards.
  const open = S;
  const company = demoMasterData();
  setS(company);
  try {
    ensureAllEmpAccounts(company);
    for (const { fn } of demoYear()) fn();
    openItems();
    company.settings.lockDate = '2026-09-30';
    const planned = budget();
    company.budgets = { [planned.fy]: planned };
    company.audit.push({ at: nowISO(), user: 'admin', act: 'lock', what: 'period', ref: company.settings.lockDate });
    return company;
  } finally {
    // Runs after an error too, so a failed build still leaves the previous company open.
    setS(open);
  }
}
