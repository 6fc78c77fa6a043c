import { addSum, type Books, joined, parted } from '../../ledger/books.ts';
import { halfUnit, r2, sum } from '../../ledger/money.ts';
import { COLLECTIONS } from '../../ledger/posting/collections.ts';
import type { JournalEntry, JournalLine, VoucherAlloc } from '../../ledger/records.ts';
import { addBookRule } from '../../ledger/rules/book-rules.ts';
import { CASH_IN } from '../../ledger/rules/cash-rules.ts';
import { ACCOUNTS_ALSO_IN, ACCOUNTS_IN } from '../../ledger/rules/references.ts';
import { addUnique } from '../../ledger/rules/unique-keys.ts';
import type { StatementAnswers, StatementLineDraft } from '../statements/statement.rules.ts';

/** Bank statements: what the bank says about an account, and how its lines enter the books. */

/** One import of a statement. */
export interface BankStatement {
  id: string;
  /** The code of the bank account. */
  acc: string;
  /** The name of the imported file. */
  name: string;
  at: string;
  by: string;
  /** How many lines the import added, and their first and last date. */
  n: number;
  from: string;
  to: string;
  /** Balances that a PDF statement states. */
  open?: number | null;
  close?: number | null;
  /** The last digits of the account's numbers in the headings. */
  ends?: string[];
  /** What the user has said of the file, for the next one with the same titles. */
  read?: StatementAnswers & { titles: string[] };
}

/** One transaction on a statement. What the bank says of it never changes. */
export interface BankLine extends Omit<StatementLineDraft, 'value' | 'fee'> {
  id: string;
  /** Its statement. */
  st: string;
  acc: string;
  /** `open`: to be routed; `pending`: its voucher waits for approval; `done`: in the books; `ignored`: set aside. */
  status: 'open' | 'pending' | 'done' | 'ignored';
  /** Lines with the same key are the same transaction, see `bHash`. */
  h: string;
  sug: BankSuggestion | null;
  how?: BankLineLink | null;
}

/** How a line could enter the books. */
export interface BankSuggestion {
  /** A key of `KIND_T`. */
  kind?: string;
  /** For `match`: the entry that the line matches, or the first of several. */
  je?: string;
  /**
   * What the line takes of each entry, unless it is just the amount of one. For `match`, what they have above the line is a fee. For
   * `transfer`, the rest of the line comes from the account.
   */
  parts?: BankPart[];
  /** The customer who pays, or the supplier who is paid. */
  ct?: string;
  /** The counter account, when there is no party. */
  acc?: string;
  /** What is applied to the party's invoices or bills. */
  alloc?: VoucherAlloc[];
  /** Whether the user takes what the amount and its parts differ by for an exchange difference. */
  inFull?: boolean;
  /** For card sales that a company has paid for customers: what it has kept. */
  fee?: number;
  /** Confidence from 0 to 1. */
  conf?: number;
  /** Where it comes from, a key of `SRC_T`. */
  src?: string;
  /** The reason in Arabic and English. Lines of earlier releases only have it in the language of their user. */
  why?: string;
  whyEn?: string;
  /** The saved rule that it follows. */
  rule?: string;
  /** The document to which the amount is applied first. */
  prefer?: string;
  /** A question of the AI model, with possible answers: parties or accounts. */
  q?: string;
  opts?: BankOption[];
}

/** A possible answer to a question about a line. */
export interface BankOption {
  contact_id: string;
  account_code: string;
  label_ar: string;
}

/** What a line takes of an entry. */
export interface BankPart {
  je: string;
  /** Positive for money in. */
  amt: number;
  /** The entry's whole amount, where the line takes less. */
  of?: number;
  /** Whether it is a voucher of the line itself: a fee that the bank has kept, or what the line has beside its other entries. */
  own?: true;
}

/** What a line has become. */
export type BankLineLink =
  // `undone`: the entry was reversed before, as for a cheque that the bank has returned.
  | { t: 'match'; je: string; no: string; parts?: BankPart[]; undone?: true }
  | { t: 'voucher'; id: string; no: string; je: string }
  | { t: 'request'; id: string };

/** A routing that a user has saved for lines whose narrative contains a keyword. */
export interface BankRule {
  id: string;
  kw: string;
  /** Without a direction it applies to money in and out. */
  dir?: 'in' | 'out';
  kind: string;
  ct: string;
  acc: string;
  at: string;
  by: string;
}

declare module '../../kernel/state.ts' {
  interface CompanyData {
    bankStmts: BankStatement[];
    bankLines: BankLine[];
    bankRules: BankRule[];
  }
}

/** A line opens or closes when the request for its voucher is decided, or when the entry that it was matched with is reversed. */
function followsVoucher(
  before: BankLine | undefined,
  after: BankLine | undefined,
  booksBefore: Books,
  booksAfter: Books,
): boolean {
  if (!before?.how || !after) return false;
  const { how } = before;
  const hasChanged = (list: 'requests' | 'entries', id: string): boolean =>
    booksBefore.find(list, id) !== booksAfter.find(list, id);
  return how.t === 'request' ? hasChanged('requests', how.id) : takenBy(before).some(({ je }) => hasChanged('entries', je));
}

COLLECTIONS.push(
  { name: 'bankStmts', key: 'id', modules: ['gl'], lasting: {} },
  { name: 'bankLines', key: 'id', modules: ['gl'], follows: followsVoucher, lasting: { changes: ['status', 'sug', 'how'] } },
  { name: 'bankRules', key: 'id', modules: ['gl'], unposted: true },
);

ACCOUNTS_IN.push(['bankLines', 'acc']);
ACCOUNTS_ALSO_IN.push(['bankStmts', 'acc'], ['bankLines', 'sug.acc'], ['bankRules', 'acc']);
CASH_IN.push(['bankLines', 'acc']);

/** The entry that a line was matched with or that its voucher has posted; the first of several. */
export const entryOf = ({ status, how }: Readonly<BankLine>): string | undefined =>
  status === 'done' && how && how.t !== 'request' ? how.je : undefined;

/** What a line in the books takes of each of its entries. */
export function takenBy(line: Readonly<BankLine>): readonly Readonly<BankPart>[] {
  const je = entryOf(line);
  if (!je) return [];
  return (line.how?.t === 'match' && line.how.parts) || [{ je, amt: line.amt }];
}

/** The lines with which an entry moves an amount on an account. Equal salaries have one each. */
export const linesOf = (entry: Readonly<JournalEntry> | undefined, account: string, amount: number): readonly JournalLine[] =>
  entry?.lines.filter(({ acc, dr, cr }) => acc === account && r2((dr || 0) - (cr || 0)) === amount) ?? [];

/** Whether an entry has the amount on an account of which a line takes a part. */
export const holds = (
  entry: Readonly<JournalEntry> | undefined,
  account: string,
  { amt, of = amt }: Readonly<BankPart>,
): boolean =>
  entry?.status === 'posted' && amt * of >= 0 && Math.abs(amt) <= Math.abs(of) && linesOf(entry, account, r2(of)).length > 0;

/** The voucher that a line has posted beside entries that were in the books. */
export const ownOf = (line: Readonly<BankLine>): Readonly<BankPart> | undefined => takenBy(line).find(({ own }) => own);

addBookRule('bank amount', {
  // Accounts may get other codes later.
  changesOnly: true,
  touches: { bankLines: (line) => (line.status === 'done' ? [line.id] : []) },
  check(id, books) {
    const line = books.find('bankLines', id);
    if (line?.status !== 'done') return undefined;
    const parts = takenBy(line);
    const isInBooks = parts.every((part) => holds(books.find('entries', part.je), line.acc, part));
    const own = ownOf(line);
    const isOwn = !own || books.find('vouchers', books.find('entries', own.je)?.src?.id ?? '')?.bankLine === id;
    return parts.length && isInBooks && isOwn && sum(parts, ({ amt }) => amt) === r2(line.amt)
      ? undefined
      : { ar: 'لا يوجد قيد بمبلغ هذه الحركة على حساب البنك', en: 'No entry has the amount of this line on the bank account' };
  },
});

const isMatched = (line: Readonly<BankLine>): boolean => line.status === 'done' && line.how?.t === 'match';

/** Two users can't post the same line. */
addUnique(
  'bank line',
  {
    vouchers: ({ status, bankLine }) => (status === 'posted' && bankLine ? [bankLine] : []),
    bankLines: (line) => (isMatched(line) && !ownOf(line) ? [line.id] : []),
  },
  () => ({ ar: 'الحركة مرحّلة من قبل', en: 'The line is already done' }),
);

/** An amount that an entry moves on an account. A payment and its bank fee are two amounts of one entry. */
export const amountKey = (account: string, entry: string, amount: number): string => joined(account, entry, String(amount));

/** The amount in a key of `amountKey`. */
export const amountIn = (key: string): number => Number(parted(key)[2]);

/** How much an entry has of the amount in a key: of three equal salaries, three times as much. */
export function heldFor(key: string, entry: Readonly<JournalEntry> | undefined): number {
  const [account = ''] = parted(key);
  const amount = amountIn(key);
  return amount * Math.max(1, linesOf(entry, account, amount).length);
}

/** How much a line takes of amounts in the books, by `amountKey`. */
export const takenAmounts = (line: Readonly<BankLine>): (readonly [key: string, amount: number])[] =>
  takenBy(line).map(({ je, amt, of = amt }) => [amountKey(line.acc, je, r2(of)), amt]);

addSum('bank entry', { bankLines: takenAmounts });

/** Lines take no more than an amount has. A transfer moves two accounts, so it stands for lines of both. */
addBookRule('bank entry', {
  touches: { bankLines: (line) => takenAmounts(line).map(([key]) => key) },
  check(key, books) {
    const taken = Math.abs(books.sum('bank entry', key));
    // Most lines need no look at their entry.
    if (taken <= Math.abs(amountIn(key)) + halfUnit()) return undefined;
    const entry = books.find('entries', parted(key)[1] ?? '');
    const by = taken - Math.abs(heldFor(key, entry));
    if (by <= halfUnit()) return undefined;
    const no = entry?.no ?? '';
    return { ar: `القيد ${no} مرتبط بحركة بنكية أخرى`, en: `Entry ${no} is linked to another bank line`, by };
  },
});

const standingEntries = (line: Readonly<BankLine>): string[] =>
  line.how?.t === 'match' && line.how.undone ? [] : takenBy(line).map(({ je }) => je);

addSum('bankStanding', { bankLines: (line) => standingEntries(line).map((entry) => [entry, 1] as const) });

/** Reversing an entry opens its lines again, also one that another user has matched with it at the same moment. */
addBookRule('bank reversal', {
  touches: { bankLines: standingEntries, entries: ({ id, reversedBy }) => (reversedBy ? [id] : []) },
  check(id, books) {
    const entry = books.find('entries', id);
    const by = entry?.reversedBy ? books.sum('bankStanding', id) : 0;
    if (by <= 0) return undefined;
    return {
      ar: `القيد ${entry?.no} مطابق لحركة بنكية وعُكس في الوقت نفسه`,
      en: `Entry ${entry?.no} was matched with a bank line and reversed at the same time`,
      by,
    };
  },
});

/** Two users can't import the same transaction. */
addUnique('bank import', { bankLines: ({ h }) => [h] }, () => ({
  ar: 'الحركة مستوردة من قبل',
  en: 'The line has already been imported',
}));

const requestOf = ({ status, how }: Readonly<BankLine>): string[] =>
  status === 'pending' && how?.t === 'request' ? [how.id] : [];

addSum('bank requests', { bankLines: (line) => requestOf(line).map((id) => [id, 1] as const) });

/** The decision on a request closes or opens its lines. It would miss a line that another user links at the same moment. */
addBookRule('bank requests', {
  changesOnly: true,
  touches: { bankLines: requestOf, requests: ({ id, status }) => (status === 'pending' ? [] : [id]) },
  check(id, books) {
    const by = books.find('requests', id)?.status === 'pending' ? 0 : books.sum('bank requests', id);
    if (by <= 0) return undefined;
    return {
      ar: 'رُبطت حركة بنكية بهذا الطلب والبت فيه جارٍ. أعد المحاولة',
      en: 'A bank line was linked to this request while it was being decided. Try again',
      by,
    };
  },
});
