import type { AccountType } from '../../ledger/records.ts';

/** What the page and the server's AI model say to each other. */

/** What the model is told about the company. */
export interface AiContext {
  company: { name: string; vat: string; country: string };
  accounts: [code: string, name: string, type: AccountType][];
  contacts: [id: string, name: string, kind: 'customer' | 'supplier', vat: string][];
  /** The bank account that a question is about. */
  bank?: string;
}

type Read<T> = T | null | undefined;

/** What the model has read in an invoice or a receipt: amounts in the document's currency, dates as ISO dates. */
export interface AiReadResult {
  /** The company is the seller for `sale`; everything else is a purchase. */
  direction?: Read<string>;
  doc_type?: Read<string>;
  seller_name?: Read<string>;
  seller_vat?: Read<string>;
  buyer_name?: Read<string>;
  buyer_vat?: Read<string>;
  invoice_no?: Read<string>;
  date?: Read<string>;
  due_date?: Read<string>;
  currency?: Read<string>;
  /** Without VAT. */
  subtotal?: Read<number>;
  vat_amount?: Read<number>;
  /** In percent. */
  vat_rate?: Read<number>;
  total?: Read<number>;
  lines?: Read<AiReadLine[]>;
  /** The account that the model proposes. */
  account_code?: Read<string>;
  is_fixed_asset?: Read<boolean>;
  summary_ar?: Read<string>;
  questions_ar?: Read<string[]>;
  /** From 0 to 1. */
  confidence?: Read<number>;
}

export interface AiReadLine {
  desc?: Read<string>;
  qty?: Read<number>;
  unit_price?: Read<number>;
  /** Without VAT. */
  total?: Read<number>;
  vat_rate?: Read<number>;
}

/** A bank statement as the model has read it. */
export interface AiStatement {
  lines: AiStatementLine[];
  opening_balance?: Read<number>;
  closing_balance?: Read<number>;
}

/** The page reads dates and amounts in the forms in which banks print them. */
export interface AiStatementLine {
  date?: Read<string>;
  desc?: Read<string>;
  ref?: Read<string>;
  debit?: Read<number>;
  credit?: Read<number>;
  balance?: Read<number>;
}

/** Bank lines that go to the model with one question. */
export const AI_BANK_LINES = 60;

export interface AiBankLine {
  /** Its place in the question, from 0. */
  i: number;
  date: string;
  amt: number;
  desc: string;
  ref: string;
}

interface AiTarget {
  contact_id?: Read<string>;
  account_code?: Read<string>;
}

/** How a bank line could enter the books, or a question with possible answers. */
export interface AiBankAnswer extends AiTarget {
  i: number;
  /** A key of `KIND_T`. */
  kind?: Read<string>;
  confidence?: Read<number>;
  reason_ar?: Read<string>;
  question_ar?: Read<string>;
  options?: Read<AiBankOption[]>;
}

export interface AiBankOption extends AiTarget {
  label_ar?: Read<string>;
}

/** The types of files that the model can read. */
export const AI_FILES: readonly string[] = ['image/jpeg', 'image/png', 'image/webp', 'image/gif', 'application/pdf'];

declare module '../../cloud/contract.ts' {
  interface Endpoints {
    /** Reads an attachment of the company: an invoice or receipt (`doc`), or a bank statement. */
    'POST /api/ai/doc': {
      body: { company: string; file: string; mode: 'doc' | 'statement'; ctx: Partial<AiContext> };
      /** `truncated`: the statement was too long to be read whole. */
      reply: { result: AiReadResult | AiStatement; truncated?: boolean };
    };
    'POST /api/ai/bank': {
      body: { company: string; lines: AiBankLine[]; ctx: AiContext };
      reply: { items: AiBankAnswer[] };
    };
  }
}
