import { EXEMPT, SINGLE } from '../../ledger/posting/collections.ts';
import type { JournalEntry } from '../../ledger/records.ts';

/** What the accountant adds to the zakat estimate of a fiscal year, and what was posted for it. */

export interface ZakatItem {
  /** Missing in items stored by earlier versions. */
  id?: string;
  desc: string;
  amt: number;
}

/** Identifies an item in its list: by its content when it has no id. */
export const zakatItemKey = ({ id, desc, amt }: ZakatItem): string => id ?? `${desc} ${amt}`;

export interface ZakatWorksheet {
  /** Additions to the zakat base and deductions from it that the books don't tell. */
  adds: ZakatItem[];
  deds: ZakatItem[];
  /** The share of Saudi and Gulf owners in percent; 100 when missing. */
  own?: number;
  /** The latest zakat entry, with the base and the zakat due on which it was based. */
  je?: string;
  base?: number;
  due?: number;
}

declare module '../../kernel/state.ts' {
  interface CompanyData {
    /** By the last day of the fiscal year. */
    zakat?: Record<string, ZakatWorksheet>;
  }
}

SINGLE['zakat'] = ['gl'];

// The zakat of a year is posted from its worksheet.
EXEMPT.push((list, record, books) => {
  const accounts = ['zakat', 'zakat_pay'].map((role) => books.role(role));
  return list === 'entries' && (record as unknown as JournalEntry).lines.every(({ acc }) => accounts.includes(acc));
});
