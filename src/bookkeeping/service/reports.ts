/*
 * Stores monthly reports and their acknowledgement. Issuing adds the record, announces it in the
 * thread and writes an audit entry; acknowledging signs the existing record and writes an audit
 * entry without a message.
 */
import { keep } from '../../kernel/atomic.ts';
import { uid } from '../../kernel/random.ts';
import { S } from '../../kernel/state.ts';
import { fail, L } from '../../kernel/texts.ts';
import { audit } from '../../ledger/audit.ts';
import { monLabel } from '../../ledger/dates.ts';
import { type BkReport, isYm } from '../records/records.rules.ts';
import { signed } from './client.ts';
import { postMessage } from './messages.ts';

/** Monthly reports that the accountant issues to the client. */

const WHAT = 'monthly report';

export const reportById = (id: string): Readonly<BkReport> | undefined => S.bkReports.find((report) => report.id === id);

export function issueReport(entered: Pick<BkReport, 'ym' | 'title' | 'note' | 'reps'>): Readonly<BkReport> {
  const { ym } = entered;
  // The month is checked before anything is stored, because the message, the sorting and the
  // period of the opened reports all build on it.
  if (!isYm(ym)) fail('اختر الشهر', 'Choose the month');

  // The signature is spread last, so who issued the report and when can't come from the entered
  // values.
  const report: BkReport = { id: `BR${uid()}`, ...entered, ...signed() };
  keep(S.bkReports).push(report);
  postMessage(L('صدر التقرير المالي لشهر ', 'The financial report is issued for ') + monLabel(ym, true));
  audit('create', WHAT, ym);
  return report;
}

export function acknowledgeReport(id: string): void {
  // An unknown id ends in fail, so the lines below can rely on a report.
  const report = reportById(id) ?? fail('التقرير غير موجود', 'Report not found');
  // The whole signature is stored, which gives the dialog both the name and the time of receipt.
  keep(report).ack = signed();
  audit('edit', WHAT, `${report.ym} acknowledged`);
}
