import { ANY_MODULE, COLLECTIONS } from '../../ledger/posting/collections.ts';

/** A supporting file. Its content is kept in the file store under the same id. */
export interface Attachment {
  id: string;
  /** The kind of record it belongs to, a key of `ATT_KIND`. */
  k: string;
  /** The id of that record; null when the file is not linked to one. */
  ref: string | null;
  name: string;
  /** Type and size of the stored file. Large photos are reduced before they are stored. */
  type: string;
  size: number;
  /** Size of the original file in bytes. */
  orig: number;
  at: string;
  by: string;
  byName: string;
  note: string;
  /** Thumbnail of an image, as a data URL. */
  thumb: string;
  /** Attached to what employees are paid: it may list their salaries and bank accounts. */
  staff?: true;
}

declare module '../../kernel/state.ts' {
  interface CompanyData {
    attachments: Attachment[];
  }
}

COLLECTIONS.push({ name: 'attachments', key: 'id', modules: ANY_MODULE, lasting: { changes: ['k', 'ref'], deletable: true } });

/** What employees' files belong to: contracts and identity papers, payslips, expense claims. */
const PERSONAL = ['emp', 'payroll', 'claim'];

/** Whether a file is about an employee. Its name may say as much as the file. */
export const isPersonal = ({ k, staff }: Pick<Attachment, 'k' | 'staff'>): boolean => !!staff || PERSONAL.includes(k);

/** Maximum file size in bytes. */
export const ATT_MAX = 15 * 1024 * 1024;
