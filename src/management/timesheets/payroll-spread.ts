import { S } from '../../kernel/state.ts';
import { fail } from '../../kernel/texts.ts';
import { entry, payrollRun } from '../../ledger/lookups.ts';
import { cancelPayroll } from '../../ledger/payroll/payroll.ts';
import type { JournalEntry } from '../../ledger/records.ts';

/** Keeps a payroll from being cancelled while an entry spreads it over projects. */

/** The entry that spreads the month's payroll, until it is deleted or reversed. */
export function spreadEntry(month: string): Readonly<JournalEntry> | undefined {
  const spread = entry(S.tsAlloc?.[month]);
  return spread?.reversedBy ? undefined : spread;
}

export function install(): void {
  cancelPayroll.wrap('spread over projects', (earlier) => (id) => {
    const run = payrollRun(id);
    if (run?.status === 'posted' && spreadEntry(run.period))
      fail(
        'رواتب هذا الشهر موزعة على المشاريع. اعكس قيد التوزيع أو احذف مسودته أولاً',
        "This month's payroll is spread over projects. Reverse the allocation entry or delete its draft first",
      );
    earlier(id);
  });
}
