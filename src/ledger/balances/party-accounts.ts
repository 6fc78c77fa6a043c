import { readOnce } from '../../kernel/read-once.ts';
import { S } from '../../kernel/state.ts';
import { contact, role } from '../lookups.ts';
import { halfUnit, r2, sum } from '../money.ts';
import type { Bill, Contact, Sale } from '../records.ts';
import { contactBals } from './balances.ts';
import { AFTER_ALL, billBalAsOf, type Open, openBills, openInvoices, saleBalAsOf, settledAsOf } from './past-balances.ts';

/**
 * What customers owe and suppliers are owed, after what is on their account: payments in advance, and credits without a
 * document. Whatever names, asks for or expects an amount takes it from here.
 */

/** An open document with what is still to be paid for it after the amount on account, which pays the first due first. */
export interface Owed<T extends Sale | Bill = Sale | Bill> {
  document: Readonly<T>;
  balance: number;
  owed: number;
}

export interface PartyAccount<T extends Sale | Bill = Sale | Bill> {
  /** As in the books; negative when more was paid than is owed. */
  balance: number;
  /** What is on account without a document, in favour of the party. Negative when something is owed without a document. */
  onAccount: number;
  documents: readonly Owed<T>[];
}

export const dueOf = ({ due, date }: Readonly<Sale | Bill>): string => due || date;

function accountFrom<T extends Sale | Bill>(balance: number, open: readonly Open<T>[]): PartyAccount<T> {
  const onAccount = r2(sum(open, ([, amount]) => amount) - balance);
  let left = Math.max(0, onAccount);
  const owed = new Map<Readonly<T>, number>();
  for (const [document, amount] of open.toSorted(([a], [b]) => (dueOf(a) < dueOf(b) ? -1 : dueOf(a) > dueOf(b) ? 1 : 0))) {
    const paid = Math.min(left, amount);
    left = r2(left - paid);
    owed.set(document, r2(amount - paid));
  }
  return {
    balance,
    onAccount,
    documents: open.map(([document, amount]) => ({ document, balance: amount, owed: owed.get(document) ?? amount })),
  };
}

/** The account of a customer or supplier. For lists of many, read all accounts at once. */
export const accountOf = readOnce((id = ''): PartyAccount => {
  const isSupplier = contact(id)?.kind === 'supplier';
  const accounts = [role('ar'), role('ap')];
  let owed = 0;
  // Servers do this for every customer who opens the statement page, so it reads no more than it has to.
  for (const { status, lines } of S.entries)
    if (status === 'posted') for (const { ct, acc, dr, cr } of lines) if (ct === id && accounts.includes(acc)) owed += dr - cr;
  const settled = settledAsOf(AFTER_ALL);
  const open: Open<Sale | Bill>[] = isSupplier
    ? S.bills.filter(({ ct }) => ct === id).map((bill) => [bill, billBalAsOf(bill, AFTER_ALL, settled)])
    : S.sales.filter(({ ct }) => ct === id).map((sale) => [sale, saleBalAsOf(sale, AFTER_ALL, settled)]);
  return accountFrom(
    r2(isSupplier ? -owed : owed),
    open.filter(([, amount]) => amount > halfUnit()),
  );
});

/** What is open and owed on a document; undefined when it is settled. */
export const openPartOf = ({ id, ct }: Readonly<Sale | Bill>): Owed | undefined =>
  accountOf(ct).documents.find(({ document }) => document.id === id);

/** What is left to pay of a document after the amount on account of its party. */
export const owedOn = (document: Readonly<Sale | Bill>): number => openPartOf(document)?.owed ?? 0;

function accountsOf<T extends Sale | Bill>(
  kind: Contact['kind'],
  open: readonly Open<T>[],
  asOf: string | undefined,
): ReadonlyMap<string, PartyAccount<T>> {
  const byParty = new Map<string, Open<T>[]>();
  for (const each of open) {
    const documents = byParty.get(each[0].ct) ?? [];
    byParty.set(each[0].ct, documents);
    documents.push(each);
  }
  const balances = contactBals({ to: asOf });
  const parties = S.contacts.filter((party) => party.kind === kind && balances.get(party.id)).map(({ id }) => id);
  const all = new Set([...byParty.keys(), ...parties]);
  return new Map([...all].map((id) => [id, accountFrom(balances.get(id) ?? 0, byParty.get(id) ?? [])]));
}

/** The accounts of all customers with a balance or an open invoice, now or at the end of a date. */
export const customerAccounts = readOnce((asOf?: string) => accountsOf('customer', openInvoices(asOf), asOf));

/** The same for suppliers and their bills. */
export const supplierAccounts = readOnce((asOf?: string) => accountsOf('supplier', openBills(asOf), asOf));

function owedOf<T extends Sale | Bill>(accounts: ReadonlyMap<string, PartyAccount<T>>, open: readonly Open<T>[]): Open<T>[] {
  const owed = new Map([...accounts.values()].flatMap(({ documents }) => documents.map((each) => [each.document, each.owed])));
  return open.flatMap(([document, balance]) => {
    const amount = owed.get(document) ?? balance;
    return amount > halfUnit() ? [[document, amount]] : [];
  });
}

/** The invoices that are still to be paid, with what is owed on them after the amounts on account. */
export const owedInvoices = readOnce((asOf?: string): readonly Open<Sale>[] =>
  owedOf(customerAccounts(asOf), openInvoices(asOf)),
);

export const owedBills = readOnce((asOf?: string): readonly Open<Bill>[] => owedOf(supplierAccounts(asOf), openBills(asOf)));
