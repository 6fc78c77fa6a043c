import { S } from '../../kernel/state.ts';
import { addSum, type Books } from '../books.ts';
import { acc, openBooks, role } from '../lookups.ts';

/** The accounts on which an item posts. */
export type ItemAccounts = Readonly<Record<'inv' | 'cogs' | 'rev' | 'adj', string>>;

/** An item's own accounts, else its category's, else the system's. */
export function itemAccs(itemId: string | undefined, books: Books = openBooks): ItemAccounts {
  const item = books.find('items', itemId ?? '');
  const category = books.find('itemCats', item?.cat ?? '') ?? books.find('itemCats', 'GEN');
  const usable = (code: string | undefined): string | undefined => {
    const account = books.find('accounts', code ?? '');
    return account?.postable && account.active !== false ? account.code : undefined;
  };
  return {
    get inv() {
      return usable(category?.invAcc) ?? role('inventory', books);
    },
    get cogs() {
      return usable(category?.cogsAcc) ?? role('cogs', books);
    },
    get rev() {
      const system = item?.type === 'service' ? 'service_rev' : 'sales_rev';
      return usable(item?.revAcc) ?? usable(category?.revAcc) ?? role(system, books);
    },
    get adj() {
      return usable(category?.adjAcc) ?? role('inv_adj', books);
    },
  };
}

addSum('inventory accounts', { itemCats: ({ invAcc }) => [[invAcc, 1]] });

/** Whether goods in stock are on an account. */
export const isInventory = (account: string, books: Books): boolean =>
  account === books.role('inventory') || books.sum('inventory accounts', account) > 0;

/** The inventory accounts: the system's own first, then those of the item categories. */
export function invAccounts(): string[] {
  const codes = [openBooks.role('inventory'), ...S.itemCats.map((category) => acc(category.invAcc)?.code)];
  return [...new Set(codes.filter((code) => code !== undefined))];
}

export const INVENTORY_STAYS = [
  'لا يمكن تغيير حساب المخزون لتصنيف عليه حركات مخزنية',
  'Cannot change the inventory account of a category with stock movements',
] as const;
