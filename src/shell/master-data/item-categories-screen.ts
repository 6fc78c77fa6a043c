/*
 * Keeps the item categories, which name the accounts for stock, cost of sales, revenue and stock
 * differences. The descriptor drives the form and guards the inventory account once goods of the
 * category have moved. The view adds the number of items and their stock value to each category.
 * Both find the items through the same helper, so an item without a category counts for GEN in the
 * guard and in the figures.
 */
import { html } from '../../kernel/html.ts';
import { S } from '../../kernel/state.ts';
import { fail, L, nm } from '../../kernel/texts.ts';
import { acc, accLabel, itemCat, role } from '../../ledger/lookups.ts';
import { sum } from '../../ledger/money.ts';
import { INVENTORY_STAYS } from '../../ledger/posting/item-accounts.ts';
import type { Item, ItemCategory } from '../../ledger/records.ts';
import { holdsGoods } from '../../ledger/rules/offers.ts';
import { itemCatInUse } from '../../ledger/rules/references.ts';
import { stockMap } from '../../ledger/stock/stock.ts';
import { M } from '../cells.ts';
import { accountsOfType, OPT } from '../options.ts';
import { ACT, idOf, VIEWS, type ViewResult } from '../registries.ts';
import { match, searchBox } from '../tables/filters.ts';
import { tbl } from '../tables/tables.ts';
import {
  activePill,
  codeCell,
  F,
  firstRecord,
  MASTER,
  type MasterDescriptor,
  masterForm,
  masterKind,
  newButton,
} from './master.ts';

/**
 * Gives MASTER.itemcat its type, without any effect at run time.
 */
declare module './master.ts' {
  interface MasterKinds {
    itemcat: MasterDescriptor<ItemCategory>;
  }
}

/** Items without a category belong to GEN. */
const itemsOf = (category: string): Item[] => S.items.filter((item) => (item.cat || 'GEN') === category);

MASTER.itemcat = masterKind<ItemCategory>('itemcat', {
  coll: 'itemCats',
  one: ['تصنيف مخزون', 'item category'],
  // No code is proposed. The field is required, so the user has to type one.
  newCode: () => '',
  // The accounts are looked up by role when a new form asks for them, so they follow the current
  // assignment of the roles.
  defaults: () => ({
    invAcc: role('inventory'),
    cogsAcc: role('cogs'),
    revAcc: role('sales_rev'),
    adjAcc: role('inv_adj'),
    active: true,
  }),
  inUse: itemCatInUse,
  wide: true,
  // The choices are narrowed by the use of the account: those that can hold goods for inventory,
  // expense for cost of sales, revenue for sales. Stock differences can go either way, so that
  // field takes both expense and revenue.
  fields: () => [
    F('code', 'الرمز', 'Code', 'text', { ltr: true, req: true, ph: 'INS' }),
    F('ar', 'اسم التصنيف بالعربية', 'Name (Arabic)', 'text', { req: true }),
    F('en', 'الاسم بالإنجليزية', 'Name (English)', 'text', { ltr: true }),
    F('invAcc', 'حساب المخزون', 'Inventory account', 'sel', { opts: () => OPT.accs(holdsGoods), find: acc, req: true }),
    F('cogsAcc', 'حساب تكلفة المبيعات', 'Cost of sales account', 'sel', {
      opts: accountsOfType('expense'),
      find: acc,
      req: true,
    }),
    F('revAcc', 'حساب إيراد المبيعات', 'Sales revenue account', 'sel', { opts: accountsOfType('revenue'), find: acc, req: true }),
    F('adjAcc', 'حساب فروقات الجرد', 'Stock adjustment account', 'sel', {
      opts: accountsOfType('expense', 'revenue'),
      find: acc,
      req: true,
    }),
    F('active', 'نشط', 'Active', 'chk', { def: true }),
  ],
  // The account is checked again here although the form offers a choice, because only a comparison
  // with the stored category shows that it has changed.
  validate(entered, id) {
    // One to twelve characters, with hyphen and underscore allowed as well. TOO-LONG-CODE has 13
    // and is refused.
    if (!/^[A-Za-z0-9_-]{1,12}$/.test(entered.code))
      fail('الرمز حروف لاتينية أو أرقام (حتى 12)', 'Code: latin letters or digits (up to 12)');
    // A new category has nothing stored yet, so it is free to take any inventory account the form
    // accepts.
    const stored = itemCat(id);
    // A set of ids makes the test of each stock movement a single lookup.
    const items = new Set(itemsOf(id).map((item) => item.id));
    // The cheap comparison comes first, so the movements are searched only when the account
    // differs. A new cost of sales account passes, even with movements. Past movements keep the
    // category on its inventory account, whatever the quantity on hand is now.
    if (stored && entered.invAcc !== stored.invAcc && S.moves.some((move) => items.has(move.item))) fail(...INVENTORY_STAYS);
  },
});

function itemCategoriesView(): ViewResult {
  // Taken once for the whole table, not once for each category.
  const stock = stockMap();
  const rows = S.itemCats
    .filter((category) => match('itemcats', category.code, category.ar, category.en))
    .map((category) => {
      // Inactive items and services are counted too. An item without stock adds no value.
      const items = itemsOf(category.id);
      // The figures are put on a copy, so they don't end up in the stored category.
      return { ...category, items: items.length, value: sum(items, (item) => stock.get(item.id)?.value) };
    });
  return {
    acts: newButton('itemcat', L('تصنيف جديد', 'New category')),
    body: html`
      <div class="toolbar">${searchBox('itemcats')}</div>
      ${tbl(
        [
          { h: L('الرمز', 'Code'), f: codeCell },
          { h: L('التصنيف', 'Category'), f: (row) => html`<b>${nm(row)}</b>` },
          { h: L('حساب المخزون', 'Inventory account'), minor: 2, f: (row) => accLabel(row.invAcc) },
          { h: L('تكلفة المبيعات', 'Cost of sales'), minor: 1, f: (row) => accLabel(row.cogsAcc) },
          { h: L('إيراد المبيعات', 'Sales revenue'), minor: 1, f: (row) => accLabel(row.revAcc) },
          { h: L('عدد الأصناف', 'Items'), n: true, f: (row) => row.items },
          { h: L('قيمة المخزون', 'Stock value'), n: true, f: (row) => M(row.value) },
          { h: L('الحالة', 'Status'), f: activePill },
        ],
        rows,
        {
          click: 'micat',
          empty: firstRecord('itemcat'),
          foot: [L('الإجمالي', 'Total'), '', '', '', '', S.items.length, M(sum(rows, (row) => row.value)), ''],
        },
      )}
      <p class="hint">
        ${L(
          'يحدد كل تصنيف الحسابات التي تُرحّل عليها حركات أصنافه: المخزون عند الاستلام، وتكلفة المبيعات عند التسليم، وإيراد المبيعات في الفواتير، والفروقات عند الجرد.',
          'Each category sets the accounts its items post to: inventory on receipt, cost of sales on delivery, sales revenue on invoices, and adjustments on stock counts.',
        )}
      </p>
    `,
  };
}

export function install(): void {
  VIEWS.add({ 'item-cats': itemCategoriesView });
  // A click on a row leads straight to the form, as categories have no card of their own.
  ACT.add('inv.view', { micat: (element) => masterForm('itemcat', idOf(element)) });
}
