import type { JournalEntry } from '../../ledger/records.ts';
import type { Severity } from '../explanations/analysis-calls.rules.ts';

/** What should be put right before a month is closed. */
export interface CloseFinding {
  id: string;
  sev: Severity;
  /** Title and detail in the viewer's language. */
  t: string;
  d: string;
  /** The route that shows the records, and the filter of its list that shows them alone. */
  go: string;
  f?: readonly [list: string, value: string];
  /** An entry of which somebody has to say whether it closes a year, and the year that it probably closes. */
  closing?: Readonly<JournalEntry>;
}
