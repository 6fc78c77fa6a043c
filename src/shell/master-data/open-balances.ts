import { S } from '../../kernel/state.ts';
import { billBalance } from '../../ledger/documents/bills.ts';
import { saleBalance } from '../../ledger/documents/sales.ts';
import { settled } from '../../ledger/documents/settled.ts';
import { halfUnit } from '../../ledger/money.ts';
import type { Bill, Contact, Sale } from '../../ledger/records.ts';

/** The invoices of all customers, or the bills of all suppliers, with their open balances; 0 for drafts and credit notes. */
export function openBalances(kind: Contact['kind']): [document: Sale | Bill, balance: number][] {
  const paid = settled();
  return kind === 'customer'
    ? S.sales.map((sale) => [sale, saleBalance(sale, paid)])
    : S.bills.map((bill) => [bill, billBalance(bill, paid)]);
}

export const isOpen = (balance: number): boolean => balance > halfUnit();
