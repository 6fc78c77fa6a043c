import { hashOfTexts } from '../../../kernel/hash.ts';
import { type Html, html } from '../../../kernel/html.ts';
import { S } from '../../../kernel/state.ts';
import { L, ltr } from '../../../kernel/texts.ts';
import { fld, inp, type Option, sel } from '../../../shell/fields.ts';
import { type PendingImport, warning } from './import-kind.ts';
import { invoiceOf, type OrderSigns, storeIn } from './order-numbers.rules.ts';
import type { Order } from './order-rows.ts';

/** Tells the stores of a company apart, as their orders may have the same numbers. */

/** The files of a store have the same titles. */
export const storeFile = ({ titles }: Pick<PendingImport, 'titles'>): string => hashOfTexts(titles);

/** Whether equal amounts in the rows of an order add up, if the user has said it for this file or an earlier one with its titles. */
export const areOfRows = (pending: PendingImport): boolean | undefined =>
  pending.isOfRows ?? S.settings.storeRows?.[storeFile(pending)];

/** How many orders that were imported before tell the store of a file. */
const ENOUGH = 50;
/** No store has this name: then customer, day and amount tell. */
export const ANY_STORE = '?';

/**
 * The store of a file, empty for the first one: what the user has said, that of the earlier orders which the file has again, or that
 * of the last file with the same titles.
 */
export function storeOf(pending: PendingImport, orders: Iterable<OrderSigns>): string {
  if (pending.store !== undefined) return pending.store;
  const counts = new Map<string, number>();
  for (const order of orders) {
    const store = storeIn(invoiceOf(order)?.ext ?? '');
    if (store === undefined) continue;
    counts.set(store, (counts.get(store) ?? 0) + 1);
    if (counts.get(store) === ENOUGH) break;
  }
  const [first] = [...counts].sort(([, a], [, b]) => b - a);
  return first?.[0] ?? S.settings.storeFiles?.[storeFile(pending)] ?? '';
}

/** The choices of the first store, which has no name, and of one that isn't there yet. */
const FIRST = '-';
const ANOTHER = '+';

const knownStores = (): string[] => [...new Set(S.sales.flatMap(({ ext = '' }) => storeIn(ext) || []))];

/** The store that was chosen. Another one is numbered until it gets a name. */
export function chosenStore(choice: string): string {
  if (choice !== ANOTHER) return choice === FIRST ? '' : choice;
  const known = knownStores();
  const names = Array.from({ length: known.length + 1 }, (_, n) => L(`المتجر ${n + 2}`, `Store ${n + 2}`));
  return names.find((name) => !known.includes(name)) ?? '';
}

/** A name as it can stand before the number of an order. */
export const storeName = (name: string): string => name.replace(/[\s:]+/g, ' ').trim();

/** Asks for the store of a file, and names an order that tells why. Where a company has several stores, it can be corrected. */
export function askStore(orders: readonly Order[], pending: PendingImport): Html | false {
  const open = orders.find(({ other }) => other);
  const known = knownStores();
  const store = storeIn(orders[0]?.ext ?? '') ?? '';
  if (!open && !known.length && pending.store === undefined) return false;
  const isNew = !!store && !known.includes(store);
  const options: Option[] = [
    [FIRST, L('المتجر الأول', 'The first store')],
    ...[...known, ...(isNew ? [store] : [])].map((name): Option => [name, name]),
    ...(isNew ? [] : [[ANOTHER, L('متجر آخر', 'Another store')] as const]),
  ];
  const invoice = open?.other?.no || L('مسودة', 'a draft');
  return html`
    <h3>${L('من أي متجر هذه الطلبات؟', 'Which store are these orders from?')}</h3>
    ${
      open &&
      warning(
        `الطلب ${ltr(open.order)} موجود في الدفاتر (${ltr(invoice)}) بعميل أو يوم أو مبلغ آخر. قد تتكرر الأرقام بين المتاجر: اختر متجر هذا الملف.`,
        `Order ${open.order} is in the books already (${invoice}), with another customer, day or amount. Stores may use the same numbers: choose the store of this file.`,
      )
    }
    <div class="fgrid">
      ${fld(L('المتجر', 'Store'), sel('im_store', options, open ? '' : store || FIRST, { ph: L('اختر', 'Choose'), on: 'imstore' }))}
      ${isNew && fld(L('اسم المتجر', 'Name of the store'), inp('im_store_name', store, { on: 'imstorename' }))}
    </div>
  `;
}
