import { addBookRule } from '../ledger/book-rules.ts';
import { addSum } from '../ledger/books.ts';
import { COLLECTIONS } from '../ledger/collections.ts';
import type { AiReadResult } from './ai-calls.rules.ts';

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
}

export interface AiDraftLine {
  desc: string;
  qty: number;
  /** Without VAT. */
  price: number;
  tax: string;
  acc: string;
  asset: boolean;
  cat?: string;
}

declare module '../kernel/state.ts' {
  interface CompanyData {
    aiDocs: AiDocument[];
  }
}

declare module '../ledger/records.ts' {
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

COLLECTIONS.push({ name: 'aiDocs', key: 'id', modules: ['purch'] });

const made = ({ aiDoc }: { aiDoc?: string }): [string, number][] => (aiDoc ? [[aiDoc, 1]] : []);
const keyOf = ({ aiDoc }: { aiDoc?: string }): string[] => (aiDoc ? [aiDoc] : []);

addSum('madeFromDocument', { bills: made, sales: made });

/** Two users can't both make a bill from the same document. */
addBookRule('read document', {
  touches: { aiDocs: ({ id }) => [id], bills: keyOf, sales: keyOf },
  check(id, books) {
    const by = books.sum('madeFromDocument', id) - 1;
    return by > 0 ? { ar: 'أُنشئ مستند من هذا الملف من قبل', en: 'A document was already created from this file', by } : undefined;
  },
});
