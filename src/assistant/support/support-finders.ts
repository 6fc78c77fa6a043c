import { S } from '../../kernel/state.ts';
import { leftOf } from '../../ledger/documents/offsets.ts';
import { sum } from '../../ledger/money.ts';
import { docTotals } from '../../ledger/posting/lines.ts';
import type { Account, Bill, Contact, JournalEntry, Sale, Voucher } from '../../ledger/records.ts';
import type { Right } from '../../ledger/rights.ts';
import { can, moduleOfVoucher } from '../../tenancy/rights.ts';

/** Finds what a user or the model names by a number, a code or a name. */

const plain = (text: unknown): string =>
  String(text ?? '')
    .trim()
    .toLowerCase();

/** What the documents of all kinds have in common. */
interface AnyDocument {
  id: string;
  no: string;
  date: string;
  status: string;
  kind?: string;
  due?: string;
  ct?: string;
  memo?: string;
  notes?: string;
  ref?: string;
  /** The number that the supplier has given a bill. */
  supRef?: string;
}

/** A document as the assistant sees it, whatever its kind. */
export interface FoundDocument {
  type: 'sale' | 'bill' | 'voucher' | 'entry';
  record: Readonly<AnyDocument>;
  /** The right to see it, and the one to edit it, if that takes one. */
  view: Right;
  edit?: Right;
  /** The screen, and the action that opens the document there. */
  screen: string;
  action: string;
  total: () => number;
  balance?: () => number;
}

type Kind<T> = (record: T) => Omit<FoundDocument, 'record'>;

export const debitOf = (entry: Readonly<JournalEntry>): number => sum(entry.lines, (line) => line.dr);

const saleKind: Kind<Sale> = (sale) => ({
  type: 'sale',
  view: 'sales.view',
  edit: 'sales.create',
  screen: 'sales',
  action: 'saleview',
  total: () => docTotals(sale).total,
  balance: () => leftOf(sale),
});
const billKind: Kind<Bill> = (bill) => ({
  type: 'bill',
  view: 'purch.view',
  edit: 'purch.create',
  screen: 'bills',
  action: 'billview',
  total: () => docTotals(bill).total,
  balance: () => leftOf(bill),
});
const voucherKind: Kind<Voucher> = (voucher) => ({
  type: 'voucher',
  view: `${moduleOfVoucher(voucher.kind)}.view`,
  action: 'vview',
  screen: voucher.kind === 'rcpt' ? 'receipts' : 'payments',
  total: () => voucher.amount,
});
const entryKind: Kind<JournalEntry> = (entry) => ({
  type: 'entry',
  view: 'gl.view',
  edit: 'gl.create',
  screen: 'journal',
  action: 'jeview',
  total: () => debitOf(entry),
});

/** The document with this number, reference or id: invoices first, journal entries last. */
export function findDocument(query: unknown): FoundDocument | undefined {
  const wanted = plain(query);
  if (!wanted) return undefined;
  const isWanted = ({ id, no, ref, supRef }: AnyDocument): boolean =>
    [no, ref, supRef].some((number) => plain(number) === wanted) || id === String(query).trim();
  function among<T extends AnyDocument>(records: readonly T[], kind: Kind<T>): FoundDocument | undefined {
    const record = records.find(isWanted);
    return record && { ...kind(record), record };
  }
  return among(S.sales, saleKind) ?? among(S.bills, billKind) ?? among(S.vouchers, voucherKind) ?? among(S.entries, entryKind);
}

export function findEntry(query: unknown): Readonly<JournalEntry> | undefined {
  const wanted = plain(query);
  return S.entries.find(({ id, no }) => !!wanted && (id === String(query).trim() || plain(no) === wanted));
}

/** The record whose code is meant, else the one of that name, else the first whose name contains it. */
function byName<T extends { ar: string; en: string }>(records: readonly T[], query: unknown, hasCode: (record: T) => boolean) {
  const wanted = plain(query);
  if (!wanted) return undefined;
  const names = ({ ar, en }: T): string[] => [plain(ar), plain(en)];
  return (
    records.find(hasCode) ??
    records.find((record) => names(record).includes(wanted)) ??
    records.find((record) => names(record).some((name) => name.includes(wanted)))
  );
}

export const findAccount = (query: unknown): Readonly<Account> | undefined =>
  byName(S.accounts, query, ({ code }) => code === String(query).trim());

export const findParty = (query: unknown): Readonly<Contact> | undefined =>
  byName(S.contacts, query, ({ code, vat }) => [plain(code), plain(vat)].includes(plain(query)));

export const mayParty = (action: 'view' | 'create', { kind }: Readonly<Contact>): boolean =>
  can(`${kind === 'supplier' ? 'purch' : 'sales'}.${action}`);

export const isLocked = (date: string): boolean => !!S.settings.lockDate && date <= S.settings.lockDate;
