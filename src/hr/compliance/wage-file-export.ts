import { L } from '../../kernel/texts.ts';
import { payrollRun } from '../../ledger/lookups.ts';
import { exportExcel } from '../../output/workbooks/export-excel.ts';
import { toast } from '../../shell/messages.ts';
import { ACT, idOf } from '../../shell/registries.ts';
import { wageFile } from './wage-file.ts';

/** How many names the message about missing data has room for. */
const NAMED = 5;

/** Saves the salary file; returns whether it was delivered. */
async function exportWages(id: string): Promise<boolean> {
  const run = payrollRun(id);
  if (run?.status !== 'posted') return false;
  const { sheet, missing } = wageFile(run);
  const delivered = await exportExcel(() => sheet);
  // Last, so that no other message takes its place.
  if (delivered && missing.length)
    toast(L('بيانات ناقصة (الهوية أو الآيبان): ', 'Missing ID or IBAN: ') + missing.slice(0, NAMED).join(L('، ', ', ')), true);
  return delivered;
}

export function install(): void {
  ACT.add('hr.view', { hwps: (button) => exportWages(idOf(button)) });
}
