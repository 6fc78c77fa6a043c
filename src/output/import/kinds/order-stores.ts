import { hashOfTexts } from '../../../kernel/hash.ts';
import { type Html, html } from '../../../kernel/html.ts';
import { S } from '../../../kernel/state.ts';
import { L, ltr } from '../../../kernel/texts.ts';
import { fld, inp, type Option, sel } from '../../../shell/fields.ts';
import { type PendingImport, warning } from './import-kind.ts';
import { storeIn } from './order-numbers.rules.ts';
import type { Order } from './order-rows.ts';

/** Tells the stores of a company apart, as their orders may have the same numbers. */

/** The files of a store have the same titles. */
export const storeFile = ({ titles }: Pick<PendingImport, 'titles'>): string => hashOfTexts(titles);

/** The store of a file, as the user has said of this one or of an earlier one; empty for the first store. */
export const storeOf = (pending: PendingImport): string => pending.store ?? S.settings.storeFiles?.[storeFile(pending)] ?? '';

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
  const store = storeOf(pending);
  if (!open && !store && !known.length && pending.store === undefined) return false;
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
