/** The rules of the bookkeeping service under one name, for other folders: `BK.summary(S, services)`. */
export { addDays, daysBetween as diff, monthEnd, ymAdd } from '../ledger/dates.ts';
export * from './packages.rules.ts';
export * from './records/close.rules.ts';
export * from './records/filings.rules.ts';
export * from './records/labels.rules.ts';
export * from './records/records.rules.ts';
export * from './records/summary.rules.ts';
export * from './records/waiting.rules.ts';
export * from './records/write-guard.rules.ts';
