/** The HR rules under one name: `import * as HC from './hc.rules.ts'`, then `HC.balance(S, employee, date)`. */
export { uid } from '../kernel/random.ts';
export { addDays, daysBetween as diff, monthEnd, ymAdd } from '../ledger/dates.ts';
export * from './attendance.rules.ts';
export * from './basics.rules.ts';
export * from './end-of-service.rules.ts';
export * from './leave.rules.ts';
export * from './pay.rules.ts';
export * from './portal.rules.ts';
export * from './portal-view.rules.ts';
export * from './tables.rules.ts';
