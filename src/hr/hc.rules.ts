/** The rules of human resources under one name, for other folders: `HC.balance(S, employee, date)`. */
export { uid } from '../kernel/random.ts';
export { addDays, datesFrom, daysBetween as diff, monthEnd, ymAdd } from '../ledger/dates.ts';
export * from './attendance/attendance.rules.ts';
export * from './basics.rules.ts';
export { roundHours as r2 } from './basics.rules.ts';
export * from './end-of-service/end-of-service.rules.ts';
export * from './leave/leave.rules.ts';
export * from './pay/pay.rules.ts';
export * from './portal/portal.rules.ts';
export * from './portal/portal-view.rules.ts';
export * from './tables.rules.ts';
