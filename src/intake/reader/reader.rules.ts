import { type Books, joined, parted } from '../../ledger/books.ts';
import { COLLECTIONS, collectionOf } from '../../ledger/posting/collections.ts';
import type { Bill, Sale } from '../../ledger/records.ts';
import { addUnique } from '../../ledger/rules/unique-keys.ts';
import type { AiReadResult } from '../ai/ai-calls.rules.ts';

/** Documents that the AI model reads: invoices and receipts on their way into the books. */

export interface AiDocument {
  id: string;
  at: string;
  by: string;
  byName: string;
  /** The name of the file. */
  name: string;
  /** `done`: a bill or invoice was made from it. That it is being read is known only to the page that has sent it. */
  status: 'new' | 'ready' | 'failed' | 'done' | 'dismissed';
  /** Its attachment, and the size of the stored file. */
  att: string;
  size: number;
  /** The last successful reading. */
  res?: AiReadResult;
  readAt?: string;
  readBy?: string;
  /** Why the last reading failed, in the language of the user at that time. */
  err?: string;
  /** The proposal as the user has edited it. */
  dr?: AiDraft;
  /** What was made from it. Before `done`: the draft that an approval was refused for. */
  out?: { t: 'sale' | 'bill'; id: string; no: string };
  doneAt?: string;
  /** Set for a file that a bookkeeping client has sent. */
  src?: { k: string; ref: string };
}

/** The bill or invoice that is proposed. */
export interface AiDraft {
  dir: 'sale' | 'purchase';
  /** The customer or supplier; empty for one that is not on file. */
  ct: string;
  pname: string;
  pvat: string;
  no: string;
  date: string;
  due: string;
  lines: AiDraftLine[];
  /** The category of asset lines without one of their own. */
  cat: string;
  /** The currency that the user has chosen, where the document seems to have another one than the books. */
  cur?: string;
}

export interface AiDraftLine {
  desc: string;
  qty: number;
  /** Without VAT. */
  price: number;
  /** Its total was printed with VAT, and is rounded as that: see `KeptRate`. */
  withVat?: boolean;
  tax: string;
  acc: string;
  asset: boolean;
  cat?: string;
}

declare module '../../kernel/state.ts' {
  interface CompanyData {
    aiDocs: AiDocument[];
  }
}

declare module '../../ledger/records.ts' {
  interface Sale {
    /** The document that it was made from, see `AiDocument`. */
    aiDoc?: string;
  }
  interface Bill {
    aiDoc?: string;
  }
  interface Contact {
    /** Added from a document that was read. */
    aiNew?: boolean;
  }
}

/** Whether the bill or invoice that was made from a document is deleted: it can be made again. */
function followsDraft(before: AiDocument | undefined, after: AiDocument | undefined, _: Books, books: Books): boolean {
  const { t, id = '' } = before?.out ?? {};
  return !!t && !!after && !after.out && !books.find(t === 'sale' ? 'sales' : 'bills', id);
}

COLLECTIONS.push({ name: 'aiDocs', key: 'id', modules: ['purch'], follows: followsDraft });

/** A draft gives way when its document turns out to be an invoice instead of a bill, or the other way round. */
const givesWay = ({ aiDoc, status }: Sale | Bill): boolean => !!aiDoc && status === 'draft';
for (const name of ['sales', 'bills']) Object.assign(collectionOf(name) ?? {}, { unposted: givesWay });

const documentsRead = ({ aiDoc }: { aiDoc?: string }): string[] => (aiDoc ? [aiDoc] : []);

/** Two users can't both make a bill from the same document. */
addUnique('read document', { bills: documentsRead, sales: documentsRead }, () => ({
  ar: 'أُنشئ مستند من هذا الملف من قبل',
  en: 'A document was already created from this file',
}));

export const recordedAlready = (no: string): readonly [ar: string, en: string] => [
  `فاتورة المورد برقم ${no} مسجلة من قبل لنفس المورد`,
  `Supplier invoice ${no} is already recorded for this supplier`,
];

/** Two users can't both make a bill from their own copy of a supplier's invoice. Bills that are typed in may share a number. */
addUnique(
  'supplier invoice read',
  {
    bills: ({ aiDoc, status, ct, supRef }) => (aiDoc && status !== 'void' && supRef?.trim() ? [joined(ct, supRef.trim())] : []),
  },
  (key) => {
    const [ar, en] = recordedAlready(parted(key)[1] ?? '');
    return { ar, en };
  },
);
