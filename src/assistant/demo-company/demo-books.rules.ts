import { atTime, nowMs } from '../../kernel/clock.ts';
import { type CompanyData, CURU, S, setCURU, setS, type User } from '../../kernel/state.ts';
import { todayISO } from '../../ledger/dates.ts';
import { defaultRoles } from '../../tenancy/roles.rules.ts';

/** How the books of the demo companies are built. */

const ADMIN: User = { id: 'admin', username: 'admin', ar: 'مدير النظام', en: 'System administrator', email: '', role: 'admin' };

/** Runs a function in these books with all rights. What was open before is open again afterwards. */
export function inBooks<T>(company: CompanyData, run: () => T): T {
  const before = { S, CURU };
  const { users, roles, approvalRules } = company;
  setS(Object.assign(company, { users: [], roles: defaultRoles(), approvalRules: [] }));
  setCURU({ ...ADMIN, ...CURU, role: 'admin' });
  try {
    return run();
  } finally {
    Object.assign(company, { users, roles, approvalRules });
    setS(before.S);
    setCURU(before.CURU);
  }
}

/** Something that happens on a day. */
export type DatedStep = readonly [date: string, run: () => void];

export const day = (date: string, run: () => void): DatedStep => [date, run];

/** Runs steps in the order of their days, each on the morning of its own. */
export function runDated(steps: readonly DatedStep[]): void {
  for (const [date, run] of steps.toSorted(([one], [other]) => one.localeCompare(other))) onDay(date, '09:00', run);
}

/** Runs a function at a time of a day in Riyadh, which is three hours ahead; today not later than now. */
export function onDay<T>(date: string, time: string, run: () => T): T {
  const ms = Date.parse(`${date}T${time}:00+03:00`);
  return atTime(date === todayISO() ? Math.min(ms, nowMs()) : ms, run);
}
