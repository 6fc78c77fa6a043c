import type { Html } from '../kernel/html.ts';
import { S } from '../kernel/state.ts';
import { L, type Named, nm } from '../kernel/texts.ts';
import { cashAccounts, postableAccounts } from '../ledger/lookups.ts';
import type { Account, AccountType } from '../ledger/records.ts';
import { tax } from '../ledger/taxes.ts';
import { type FieldOptions, type Option, sel } from './fields.ts';

interface Coded extends Named {
  id: string;
  code?: string;
  active?: boolean;
}

/** The label of a record in choice lists. */
export const codeAndName = (record: Named & { code?: string }): string => [record.code, nm(record)].filter(Boolean).join(' · ');

/** The active records as options. */
export const choices = (records: readonly Coded[]): Option[] =>
  records.filter((record) => record.active !== false).map((record) => [record.id, codeAndName(record)]);

/** The options together with the stored value of a record, even if it is no longer offered. */
export function withStored(
  offered: readonly Option[],
  stored: string | undefined,
  record: (Named & { code?: string; active?: boolean }) | undefined,
): readonly Option[] {
  if (!stored || offered.some(([value]) => String(value) === stored)) return offered;
  const off = record?.active === false ? L(' (موقوف)', ' (Inactive)') : '';
  return [...offered, [stored, record ? codeAndName(record) + off : stored]];
}

/** A choice list for an existing record; its stored value stays among the options. */
export const recordSel = (
  id: string,
  offered: readonly Option[],
  stored: string | undefined,
  find: (id: string | undefined) => Parameters<typeof withStored>[2],
  o?: FieldOptions,
): Html => sel(id, withStored(offered, stored, find(stored)), stored, o);

const accountChoices = (accounts: readonly Account[]): Option[] =>
  accounts.map((account) => [account.code, codeAndName(account)]);

/** Builders of option lists. */
export const OPT = {
  customers: () => choices(S.contacts.filter((contact) => contact.kind === 'customer')),
  suppliers: () => choices(S.contacts.filter((contact) => contact.kind === 'supplier')),
  projects: () => choices(S.projects),
  employees: () => choices(S.employees),
  whs: () => choices(S.warehouses),
  items: (stockOnly = false) => choices(stockOnly ? S.items.filter((item) => item.type === 'stock') : S.items),
  itemTypes: (): Option[] => [
    ['stock', L('صنف مخزني', 'Stock item')],
    ['service', L('خدمة', 'Service')],
  ],
  accs: (filter?: (account: Account) => boolean) => accountChoices(postableAccounts(filter)),
  cash: () => accountChoices(cashAccounts()),
  taxes: (side?: 'buy'): Option[] => {
    const withBuy = side === 'buy' && tax('S').rate > 0;
    return S.settings.taxes
      .filter((tax) => withBuy || !tax.buy)
      .map((taxCode) => [taxCode.code, `${nm(taxCode)} (${tax(taxCode.code).rate}%)`]);
  },
  cats: () => choices(S.assetCats),
};

/** The active posting accounts of these types, without cash accounts. */
export const accountsOfType =
  (...types: AccountType[]) =>
  (): Option[] =>
    OPT.accs((account) => types.includes(account.type) && !account.cash);
