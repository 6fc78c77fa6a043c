/** The rules of the bookkeeping service under one name: `import * as BK from './bk.rules.ts'`, then `BK.summary(S, services)`. */
export { addDays, daysBetween as diff, monthEnd, ymAdd } from '../ledger/dates.ts';
export * from './close.rules.ts';
export * from './filings.rules.ts';
export * from './labels.rules.ts';
export * from './packages.rules.ts';
export * from './records.rules.ts';
export * from './summary.rules.ts';
export * from './waiting.rules.ts';
export * from './write-guard.rules.ts';
