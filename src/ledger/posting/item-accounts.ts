import { S } from '../../kernel/state.ts';
import { addSum, type Books } from '../books.ts';
import { acc, openBooks, role } from '../lookups.ts';

/** The accounts on which an item posts. */
export type ItemAccounts = Readonly<Record<'inv' | 'cogs' | 'rev' | 'adj', string>>;

const usable = (code: string | undefined, books: Books): string | undefined => {
  const account = books.find('accounts', code ?? '');
  return account?.postable && account.active !== false ? account.code : undefined;
};

const categoryOf = (id: string, books: Books) => books.find('itemCats', id) ?? books.find('itemCats', 'GEN');

/** The account of the goods of a category. */
export const inventoryOf = (category: string, books: Books = openBooks): string =>
  usable(categoryOf(category, books)?.invAcc, books) ?? role('inventory', books);

/** An item's own accounts, else its category's, else the system's. */
export function itemAccs(itemId: string | undefined, books: Books = openBooks): ItemAccounts {
  const item = books.find('items', itemId ?? '');
  const category = categoryOf(item?.cat ?? '', books);
  return {
    get inv() {
      return inventoryOf(item?.cat ?? '', books);
    },
    get cogs() {
      return usable(category?.cogsAcc, books) ?? role('cogs', books);
    },
    get rev() {
      const system = item?.type === 'service' ? 'service_rev' : 'sales_rev';
      return usable(item?.revAcc, books) ?? usable(category?.revAcc, books) ?? role(system, books);
    },
    get adj() {
      return usable(category?.adjAcc, books) ?? role('inv_adj', books);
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
