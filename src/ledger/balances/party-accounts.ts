import { readOnce } from '../../kernel/read-once.ts';
import { S } from '../../kernel/state.ts';
import { contact, role } from '../lookups.ts';
import { halfUnit, r2, sum } from '../money.ts';
import type { Bill, Contact, Sale } from '../records.ts';
import { contactBals } from './balances.ts';
import { AFTER_ALL, billBalAsOf, type Open, openBills, openInvoices, readAsOf, saleBalAsOf, settledBy } from './past-balances.ts';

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

export function accountFrom<T extends Sale | Bill>(balance: number, open: readonly Open<T>[]): PartyAccount<T> {
  const onAccount = r2(sum(open, ([, amount]) => amount) - balance);
  const documents = open.map(([document, amount]) => ({ document, balance: amount, owed: amount }));
  if (onAccount <= 0) return { balance, onAccount, documents };

  let left = onAccount;
  const byDue = documents.toSorted((a, b) =>
    dueOf(a.document) < dueOf(b.document) ? -1 : dueOf(a.document) > dueOf(b.document) ? 1 : 0,
  );
  for (const each of byDue) {
    const paid = Math.min(left, each.balance);
    left = r2(left - paid);
    each.owed = r2(each.balance - paid);
  }
  return { balance, onAccount, documents };
}

/** What is in the books of one party, for those who ask for its account on several days. */
const recordsOf = readOnce((id = '') => {
  const isOwn = ({ ct = '' }: { ct?: string }): boolean => ct === id;
  const [sales, bills] = [S.sales.filter(isOwn), S.bills.filter(isOwn)];
  return { sales, bills, vouchers: S.vouchers.filter(isOwn), offsets: S.offsets.filter(isOwn) };
});

function openOf(id: string, asOf: string): Open<Sale | Bill>[] {
  const records = recordsOf(id);
  const settled = settledBy(records, asOf);
  const open: Open<Sale | Bill>[] =
    contact(id)?.kind === 'supplier'
      ? records.bills.map((bill) => [bill, billBalAsOf(bill, asOf, settled)])
      : records.sales.map((sale) => [sale, saleBalAsOf(sale, asOf, settled)]);
  return open.filter(([, amount]) => amount > halfUnit());
}

/** What is on account of a party at the end of a day, when its balance is known. */
export const onAccountOn = (id: string, asOf: string, balance: number): number =>
  accountFrom(balance, openOf(id, asOf)).onAccount;

/** The account of a customer or supplier. For lists of many, read all accounts at once. */
export const accountOf = readOnce((id = ''): PartyAccount => {
  const isSupplier = contact(id)?.kind === 'supplier';
  const accounts = [role('ar'), role('ap')];
  let owed = 0;
  // Servers do this for every customer who opens the statement page, so it reads no more than it has to.
  for (const { status, lines } of S.entries)
    if (status === 'posted') for (const { ct, acc, dr, cr } of lines) if (ct === id && accounts.includes(acc)) owed += dr - cr;
  return accountFrom(r2(isSupplier ? -owed : owed), openOf(id, AFTER_ALL));
});

/** The balances of all customers and suppliers. */
const balancesAsOf = readAsOf((to) => contactBals({ to }));

function accountsOf<T extends Sale | Bill>(
  kind: Contact['kind'],
  open: readonly Open<T>[],
  asOf: string,
): ReadonlyMap<string, PartyAccount<T>> {
  const byParty = new Map<string, Open<T>[]>();
  for (const each of open) {
    const documents = byParty.get(each[0].ct);
    if (documents) documents.push(each);
    else byParty.set(each[0].ct, [each]);
  }
  const balances = balancesAsOf(asOf);
  for (const party of S.contacts)
    if (party.kind === kind && balances.get(party.id) && !byParty.has(party.id)) byParty.set(party.id, []);
  return new Map([...byParty].map(([id, documents]) => [id, accountFrom(balances.get(id) ?? 0, documents)]));
}

/** The accounts of all customers with a balance or an open invoice, now or at the end of a date. */
export const customerAccounts = readAsOf((asOf) => accountsOf('customer', openInvoices(asOf), asOf));

/** The same for suppliers and their bills. */
export const supplierAccounts = readAsOf((asOf) => accountsOf('supplier', openBills(asOf), asOf));

/** The open documents with what is owed on them. Few parties have something on account. */
function owedOf<T extends Sale | Bill>(accounts: ReadonlyMap<string, PartyAccount<T>>, open: readonly Open<T>[]) {
  const lowered = new Map<Readonly<T>, number>();
  for (const { onAccount, documents } of accounts.values())
    if (onAccount > 0) for (const { document, owed } of documents) lowered.set(document, owed);
  if (!lowered.size) return open;
  return open
    .map(([document, balance]): Open<T> => [document, lowered.get(document) ?? balance])
    .filter(([, owed]) => owed > halfUnit());
}

/** The invoices that are still to be paid, with what is owed on them after the amounts on account. */
export const owedInvoices = readAsOf((asOf) => owedOf(customerAccounts(asOf), openInvoices(asOf)));

export const owedBills = readAsOf((asOf) => owedOf(supplierAccounts(asOf), openBills(asOf)));
