/** What is recorded when goods change hands: a check by scanning, and a signature on the screen. */

export interface ScanVerification {
  at: string;
  /** User name and display name. */
  by: string;
  byName: string;
  /** Whether every quantity was as expected. */
  ok: boolean;
  /** By item and lot: the expected quantity and the scanned one. */
  res: { item: string; lot: string; exp: number; got: number }[];
}

export interface Handover {
  /** Who signed. */
  name: string;
  idno: string;
  mobile: string;
  /** The signature as a PNG data URL. */
  sig: string;
  at: string;
  /** Who recorded it: user name and display name. */
  by: string;
  byName: string;
}

declare module '../../ledger/records.ts' {
  interface StockDoc {
    verify?: ScanVerification;
    handover?: Handover;
  }
}

declare module '../../industries/storage/storage-records.rules.ts' {
  interface StorageDoc {
    handover?: Handover;
  }
}
