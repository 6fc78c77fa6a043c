import { addSum } from '../../ledger/books.ts';
import { ANY_MODULE, COLLECTIONS, OPEN_SETTINGS } from '../../ledger/posting/collections.ts';
import { addBookRule } from '../../ledger/rules/book-rules.ts';

/** Audits of the fixed assets, in which people scan what they find. */

export interface AssetAudit {
  id: string;
  no: string;
  date: string;
  /** The only location that is audited; empty for all. */
  loc: string;
  note: string;
  status: 'open' | 'closed';
  at: string;
  /** Who started it: user name and display name. */
  by: string;
  byName: string;
  closedAt?: string;
  /** The number of scans when it was closed. */
  scans?: number;
  /** The figures when it was closed, with the ids of missing and moved assets. */
  result?: { expected: number; found: number; missing: string[]; moved: string[] };
}

/** An asset that was found. */
export interface AssetScan {
  id: string;
  aud: string;
  asset: string;
  /** Where it was found; empty when no location was set. */
  loc: string;
  at: string;
  by: string;
  byName: string;
}

declare module '../../kernel/state.ts' {
  interface CompanyData {
    assetAudits: AssetAudit[];
    assetScans: AssetScan[];
  }
}

COLLECTIONS.push(
  {
    name: 'assetAudits',
    key: 'id',
    numbered: 'no',
    counters: ['aa'],
    modules: ['assets'],
    lasting: { isPosted: ({ status }: AssetAudit) => status === 'closed' },
  },
  // People of other departments help to scan.
  { name: 'assetScans', key: 'id', modules: ANY_MODULE, unposted: true, author: 'by' },
);
// Printing location labels keeps the names of new locations.
OPEN_SETTINGS['bc'] = ['assets.view'];

addSum('asset scans', { assetScans: ({ aud }) => [[aud, 1]] });

/** The result of a closed audit counts all of its scans. */
addBookRule('late asset scan', {
  touches: { assetScans: ({ aud }) => [aud], assetAudits: ({ id }) => [id] },
  check(id, books) {
    const by = books.sum('asset scans', id) - (books.find('assetAudits', id)?.scans ?? Number.POSITIVE_INFINITY);
    if (by <= 0) return undefined;
    return {
      ar: 'مُسح أصل في لحظة إغلاق الجرد نفسها. راجع الجرد ثم أعد المحاولة',
      en: 'An asset was scanned at the moment the audit was closed. Check the audit and try again',
      by,
    };
  },
});
