import { COLLECTIONS, OPEN_SETTINGS } from '../../ledger/posting/collections.ts';

/** What a company expects of its cash beyond what the books tell. */

export interface CashForecastSettings {
  /** The least cash that it wants to hold; 0: no minimum. */
  min: number;
  /** How much of the overdue invoices is expected to come in, in percent. */
  odue: number;
}

/** An amount that somebody expects to come in or, when negative, to go out. */
export interface CashForecastItem {
  id: string;
  desc: string;
  /** The first or only date. */
  date: string;
  /** Once, weekly or monthly. */
  rep: 'n' | 'w' | 'm';
  amt: number;
  /** The last possible date; empty: none. */
  end: string;
}

declare module '../../kernel/state.ts' {
  interface CompanyData {
    cfItems: CashForecastItem[];
  }
}

declare module '../../ledger/records.ts' {
  interface CompanySettings {
    cf?: CashForecastSettings;
  }
}

// Everybody with the right to see reports may change the forecast, except read-only users.
COLLECTIONS.push({ name: 'cfItems', key: 'id', modules: ['reports.view'], unposted: true });
OPEN_SETTINGS['cf'] = ['reports.view'];
