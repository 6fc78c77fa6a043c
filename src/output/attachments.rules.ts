import { COLLECTIONS } from '../ledger/collections.ts';

/** A supporting file. Its content lies in the file store under the same id, not in the books. */
export interface Attachment {
  id: string;
  /** The kind of record that it belongs to, a key of `ATT_KIND`. */
  k: string;
  /** That record; null for a file that belongs to none. */
  ref: string | null;
  name: string;
  /** Of what is stored, as its size: a large photo is made smaller. */
  type: string;
  size: number;
  /** Bytes of the file as it was chosen. */
  orig: number;
  at: string;
  by: string;
  byName: string;
  note: string;
  /** A small picture of a picture, as a data address. */
  thumb: string;
}

declare module '../kernel/state.ts' {
  interface CompanyData {
    attachments: Attachment[];
  }
}

COLLECTIONS.push({ name: 'attachments', key: 'id' });

/** The largest file that is taken, in bytes. */
export const ATT_MAX = 15 * 1024 * 1024;
