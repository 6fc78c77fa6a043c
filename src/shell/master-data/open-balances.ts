import { S } from '../../kernel/state.ts';
import { billBalance } from '../../ledger/documents/bills.ts';
import { saleBalance } from '../../ledger/documents/sales.ts';
import { halfUnit } from '../../ledger/money.ts';
import type { Bill, Contact, Sale } from '../../ledger/records.ts';

/** The invoices of all customers, or the bills of all suppliers, with their open balances; 0 for drafts and credit notes. */
export function openBalances(kind: Contact['kind']): [document: Sale | Bill, balance: number][] {
  return kind === 'customer'
    ? S.sales.map((sale) => [sale, saleBalance(sale)])
    : S.bills.map((bill) => [bill, billBalance(bill)]);
}

export const isOpen = (balance: number): boolean => balance > halfUnit();
