import { type DatedStep, day } from '../src/assistant/demo-company/demo-books.rules.ts';
import { payInsurance, paySalaries } from '../src/assistant/demo-company/demo-documents.rules.ts';
import { keep } from '../src/kernel/atomic.ts';
import { nowISO } from '../src/kernel/clock.ts';
import { addDays, monthEnd } from '../src/ledger/dates.ts';
import { postPayroll, preparePayroll } from '../src/ledger/payroll/payroll.ts';
import type { PayrollRun } from '../src/ledger/records.ts';

/** The payroll of a month: salaries are paid on its last day, social insurance twelve days later. */
export function payroll(ym: string): DatedStep[] {
  const end = monthEnd(ym);
  const insured = addDays(end, 12);
  let run: PayrollRun;
  return [
    day(end, () => {
      run = postPayroll(preparePayroll(ym).id);
      paySalaries(run);
      keep(run).wpsAt = nowISO();
    }),
    day(insured, () => payInsurance(insured, run)),
  ];
}
