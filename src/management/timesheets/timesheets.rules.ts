import { addSum, joined, parted } from '../../ledger/books.ts';
import { COLLECTIONS, SINGLE } from '../../ledger/posting/collections.ts';
import type { JournalEntry } from '../../ledger/records.ts';
import { addBookRule } from '../../ledger/rules/book-rules.ts';
import { NAMED } from '../../ledger/rules/references.ts';
import { addUnique } from '../../ledger/rules/unique-keys.ts';

/** The hours of an employee on one project and day. Days that have no hours have no record. */
export interface TimesheetEntry {
  id: string;
  emp: string;
  date: string;
  /** Empty: internal and administrative work. */
  proj: string;
  hrs: number;
  /** `ok`: approved. */
  st: 'draft' | 'ok';
  /** The user who last approved the week or opened it again. */
  by?: string;
}

declare module '../../kernel/state.ts' {
  interface CompanyData {
    timesheets: TimesheetEntry[];
    /** The entry that spreads a month's payroll over the projects, by month. */
    tsAlloc?: Record<string, string>;
  }
}

declare module '../../ledger/records.ts' {
  interface JournalEntry {
    /** The month whose payroll this entry spreads over the projects. */
    payrollMonth?: string;
  }
}

COLLECTIONS.push({ name: 'timesheets', key: 'id', modules: ['hr'], unposted: true });
SINGLE['tsAlloc'] = ['gl'];
NAMED.employees.push(['timesheets', 'emp']);
NAMED.projects.push(['timesheets', 'proj']);

addUnique('timesheet', { timesheets: ({ emp, date, proj }) => [joined(emp, date, proj)] }, (key) => {
  const [, date = ''] = parted(key);
  return {
    ar: `سُجّلت ساعات هذا الموظف على المشروع نفسه في ${date} من جهاز آخر`,
    en: `This employee's hours on the same project for ${date} were entered on another device`,
  };
});

const spreadMonth = ({ payrollMonth, reversedBy }: Readonly<JournalEntry>): string[] =>
  payrollMonth && !reversedBy ? [payrollMonth] : [];

addUnique('payroll spread', { entries: spreadMonth }, (month) => ({
  ar: `رواتب ${month} موزعة على المشاريع من قبل`,
  en: `The payroll of ${month} is already spread over projects`,
}));

addSum('posted payrolls', { payrolls: ({ status, period }) => (status === 'posted' ? [[period, 1]] : []) });

/** The entry would leave salaries on the projects that are no longer in the books. */
addBookRule('payroll of a spread', {
  touches: { payrolls: ({ period }) => [period], entries: spreadMonth },
  check: (month, books) =>
    books.sum('payroll spread', month) && !books.sum('posted payrolls', month)
      ? {
          ar: `أُلغي مسير رواتب ${month} ووُزّع على المشاريع في الوقت نفسه`,
          en: `The payroll of ${month} was cancelled and spread over projects at the same time`,
          by: 1,
        }
      : undefined,
});
