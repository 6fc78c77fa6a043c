import { atomic } from '../../kernel/atomic.ts';
import { nowISO } from '../../kernel/clock.ts';
import { P, S } from '../../kernel/state.ts';
import { L } from '../../kernel/texts.ts';
import { balMap, signed } from '../../ledger/balances/balances.ts';
import { ensureAllEmpAccounts } from '../../ledger/chart.ts';
import { fyStartFor } from '../../ledger/dates.ts';
import { saveBill } from '../../ledger/documents/bills.ts';
import { role } from '../../ledger/lookups.ts';
import { normLines, saveJournalDraft } from '../../ledger/posting/posting.ts';
import type { CompanyData } from '../../ledger/records.ts';
import type { Budget } from '../../management/budgets/budgets.rules.ts';
import * as accounting from './demo-accounting.rules.ts';
import { assetAudits } from './demo-assets.rules.ts';
import { inBooks } from './demo-books.rules.ts';
import { demoMasterData } from './demo-master.rules.ts';
import * as people from './demo-people.rules.ts';
import * as projects from './demo-projects.rules.ts';
import * as trade from './demo-trade.rules.ts';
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
      const factor = account.type === 'revenue' ? 1.07 : ([0.93, 1.06, 0.97, 1.1][i % 4] ?? 1);
      return [account.code, Math.round(((signed(account.code, balances.get(account.code)) / months) * factor) / 100) * 100];
    })
    .filter(([, amount]) => amount > 0);
  const lines = Object.fromEntries(planned.map(([code, amount]) => [code, Array<number>(12).fill(amount)]));
  return { fy, lines, at: '2026-01-05T08:00:00.000Z' };
}

/** Records of the other subsystems, in this order: projects take their budgets from all costs before them. */
const SAMPLES: readonly (() => void)[] = [
  trade.reps,
  trade.priceList,
  trade.pipeline,
  trade.orders,
  trade.landedCosts,
  trade.production,
  trade.bins,
  trade.stockCount,
  accounting.leases,
  accounting.prepaidCosts,
  accounting.recurringEntry,
  accounting.cashForecast,
  accounting.reminders,
  people.departments,
  people.leave,
  people.attendance,
  people.payItems,
  people.expenseClaim,
  people.timesheets,
  people.workingTime,
  people.obligations,
  projects.costCentres,
  projects.projectControl,
  projects.study,
  assetAudits,
];

/** Adds the samples. The company is usable without one that fails. */
function addSamples(samples: readonly (() => void)[]): void {
  for (const sample of samples)
    try {
      atomic(sample);
    } catch (error) {
      console.error(error);
    }
}

/** Documents and job titles have one text beside their English one: it follows the user's language. */
export function translate(company: CompanyData): void {
  if (P.lang !== 'en') return;
  for (const { lines } of [...company.sales, ...company.bills]) for (const line of lines) line.desc = line.descEn || line.desc;
  for (const employee of company.employees) employee.title = employee.titleEn || employee.title;
}

/**
 * Builds the books of the demo company in the user's language. The open company is not changed. `more` adds what the
 * bank statement is to include.
 */
export function demoCompany(more?: (company: CompanyData) => void): CompanyData {
  const company = demoMasterData();
  inBooks(company, () => {
    ensureAllEmpAccounts(company);
    for (const { fn } of demoYear()) fn();
    openItems();
    people.endOfService();
    company.settings.lockDate = '2026-09-30';
    const planned = budget();
    company.budgets = { [planned.fy]: planned };
    addSamples(SAMPLES);
    more?.(company);
    addSamples([accounting.bankStatement]);
    translate(company);
    company.audit.push({ at: nowISO(), user: 'admin', act: 'lock', what: 'period', ref: company.settings.lockDate });
  });
  return company;
}
