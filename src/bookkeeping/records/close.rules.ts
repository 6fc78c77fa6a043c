import { type CompanyData, listOf } from '../../kernel/state.ts';
import type { Named } from '../../kernel/texts.ts';
import { monthEnd } from '../../ledger/dates.ts';
import type { JournalEntry } from '../../ledger/records.ts';
import { type BkReport, type BkStamp, closeOf } from './records.rules.ts';

/** The monthly close: its steps, and how far a month is. */

export interface CloseStep extends Required<Named> {
  k: string;
  /** The service that brings the step; steps without one always apply. */
  service?: string;
}

export const STEPS: readonly CloseStep[] = [
  { k: 'docs', ar: 'استلام مستندات الشهر', en: 'Month documents received' },
  { k: 'entry', service: 'entry', ar: 'تسجيل العمليات والقيود', en: 'Transactions and entries recorded' },
  { k: 'bank', service: 'bank', ar: 'تسوية الحسابات البنكية', en: 'Bank accounts reconciled' },
  { k: 'payroll', service: 'payroll', ar: 'الرواتب والتأمينات', en: 'Payroll and GOSI' },
  { k: 'review', ar: 'مراجعة الأرصدة وإقفال الفترة', en: 'Balances reviewed and period locked' },
  { k: 'reports', service: 'reports', ar: 'إصدار التقارير الشهرية', en: 'Monthly reports issued' },
];

export const stepsFor = (services: readonly string[]): CloseStep[] =>
  STEPS.filter(({ service }) => !service || services.includes(service));

export interface BkStepState extends Required<Named> {
  k: string;
  done: boolean;
  /** When and by whom it was confirmed; empty while open. */
  at: string;
  by: string;
  name: string;
  /** The books show the step as ready, but nobody has confirmed it. */
  hint: boolean;
}

export interface BkCloseView {
  ym: string;
  steps: BkStepState[];
  done: number;
  total: number;
  closed: boolean;
  sent: Readonly<BkStamp> | null;
  /** Posted journal entries of the month. */
  entries: number;
  /** The books are locked to the end of the month or later. */
  locked: boolean;
  report: Readonly<BkReport> | null;
}

export function closeView(doc: Readonly<CompanyData>, ym: string, services: readonly string[]): BkCloseView {
  const { steps: confirmed = {}, sent = null } = closeOf(doc, ym) ?? {};
  const [from, to] = [`${ym}-01`, monthEnd(ym)];
  const locked = (doc.settings?.lockDate || '') >= to;
  const report = listOf<BkReport>(doc, 'bkReports').find((issued) => issued.ym === ym) ?? null;
  const ready: Record<string, boolean> = { docs: !!sent, review: locked, reports: !!report };
  const steps = stepsFor(services).map(({ k, ar, en }): BkStepState => {
    const { at = '', by = '', name = '' } = confirmed[k] ?? {};
    const done = !!confirmed[k];
    return { k, ar, en, done, at, by, name: name || by, hint: !done && !!ready[k] };
  });
  const done = steps.filter((step) => step.done).length;
  const entries = listOf<JournalEntry>(doc, 'entries').filter(
    ({ status, date }) => status === 'posted' && date >= from && date <= to,
  ).length;
  return { ym, steps, done, total: steps.length, closed: done === steps.length, sent, entries, locked, report };
}
