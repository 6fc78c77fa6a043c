/*
 * Shows the price lists in a table and connects them to the customer form and the document lines.
 * A click on a row opens the editor, and the save action passes its entries to savePriceList with
 * the id from the button. At install it also adds the menu entry with its icon, puts a list field
 * on the customer form and follows edits of lines, so that priceEdited can react to them. Both
 * wraps call the earlier function, so what was registered before them keeps working.
 */
import { newButton } from '../documents/document-list.ts';
import { type Html, html } from '../kernel/html.ts';
import { S } from '../kernel/state.ts';
import { L, nm } from '../kernel/texts.ts';
import { todayISO } from '../ledger/dates.ts';
import { fmt } from '../ledger/money.ts';
import { D, pill } from '../shell/cells.ts';
import { finish } from '../shell/guard.ts';
import { IC } from '../shell/icons.ts';
import { codeCell, F, fieldsBefore, MASTER } from '../shell/master.ts';
import { xNav } from '../shell/module-kit.ts';
import { choices } from '../shell/options.ts';
import { ACT, idOf, ON, VIEWS, type ViewResult } from '../shell/registries.ts';
import { tbl } from '../shell/tables.ts';
import { priceEdited } from './line-prices.ts';
import { editPriceList, enteredPriceList } from './price-list-editor.ts';
import { isLive, type PriceList } from './price-lists.rules.ts';
import { plist, savePriceList } from './price-lists.ts';

/** Price lists: their screen, the customer's list, and the prices of new lines. */

function adjustment({ adj }: PriceList): Html | string {
  // No adjustment is shown as a dash rather than as 0%.
  if (!adj) return '—';
  if (adj > 0) return html`<span class="num good">+${fmt(adj, 1)}%</span>`;
  // The sign is turned and parentheses mark the reduction: -7 is formatted as 7 and shown in
  // brackets.
  return html`<span class="num neg">(${fmt(-adj, 1)}%)</span>`;
}

/**
 * An open end shows as an ellipsis. The arrow follows the reading direction, pointing left in
 * Arabic and right in English.
 */
const validity = ({ from, to }: PriceList): Html => html`${from ? D(from) : '…'} ${L('←', '→')} ${to ? D(to) : '…'}`;

function priceListsView(): ViewResult {
  // Read once, so that the status of each row is judged against the same day.
  const today = todayISO();
  // Goes through the contacts again for each row and counts the links as stored, whether or not
  // the contact is active.
  const linked = (list: PriceList): number => S.contacts.filter(({ pl }) => pl === list.id).length;
  return {
    acts: newButton('pledit', L('قائمة أسعار', 'Price list')),
    body: html`
      <section class="panel">
        <header class="ph">
          <h2>${L('قوائم الأسعار', 'Price lists')}</h2>
          <small>
            ${L(
              'اربط العميل بقائمة من بطاقته، فتُسعَّر سطور العروض والأوامر والفواتير منها تلقائياً',
              'Link a customer to a list on their card; quote, order and invoice lines are priced from it',
            )}
          </small>
        </header>
        ${tbl(
          [
            { h: L('الرمز', 'Code'), f: codeCell },
            { h: L('القائمة', 'List'), f: (list) => html`<b>${nm(list)}</b>` },
            { h: L('أسعار محددة', 'Item prices'), n: true, f: (list) => list.rows.length },
            { h: L('تعديل باقي الأصناف', 'Other items'), n: true, f: adjustment },
            { h: L('السريان', 'Valid'), f: validity },
            { h: L('العملاء', 'Customers'), n: true, f: linked },
            {
              h: L('الحالة', 'Status'),
              f: (list) => (isLive(list, today) ? pill('ok', L('سارية', 'Live')) : pill('inactive', L('غير سارية', 'Not live'))),
            },
          ],
          S.priceLists,
          {
            click: 'pledit',
            emptyT: L('لا توجد قوائم أسعار', 'No price lists'),
            empty: L(
              'مثال: أسعار الجملة، أو كبار العملاء بخصم 7%، أو عرض موسمي لفترة محددة.',
              'For example: wholesale prices, key accounts at 7% off, or a seasonal offer for a set period.',
            ),
          },
        )}
      </section>
    `,
  };
}

/**
 * The options come from a function, so the lists are read when it is called and not when the field
 * is made.
 */
const listField = () =>
  F('pl', 'قائمة الأسعار', 'Price list', 'sel', { opts: () => choices(S.priceLists), find: plist, ph: '—' });

export function install(): void {
  // The key has to match the icon name at the end of the menu entry below.
  IC['tags'] =
    'M3 6v5a1.5 1.5 0 0 0 .4 1l6.7 6.7a1.5 1.5 0 0 0 2.1 0l4.9-4.9a1.5 1.5 0 0 0 0-2.1L10.5 5a1.5 1.5 0 0 0-1-.4H4.5A1.5 1.5 0 0 0 3 6zM7 8.6h.01M14 4.6l6.2 6.3a2.5 2.5 0 0 1 0 3.5l-4.7 4.8';
  xNav('sales', 'customers', ['pricelists', 'قوائم الأسعار', 'Price lists', 'tags'], 'sales.view');
  VIEWS.add({ pricelists: priceListsView });
  ACT.add(null, { pledit: (element) => editPriceList(idOf(element)) });
  ACT.add('sales.create', {
    plsave: (button) => finish(() => savePriceList(...enteredPriceList(), idOf(button)), L('تم الحفظ', 'Saved')),
  });
  // The fields are put together on each call: the earlier ones first, then the list field is
  // placed before 'active'.
  MASTER.customer.fields.wrap('priceLists', (earlier) => () => fieldsBefore('active', earlier(), listField()));
  // The earlier handler runs first, so priceEdited comes after the edit has been handled. All
  // three arguments have to be passed on to it.
  ON.wrap('ln', 'priceLists', (earlier) => (field, argument, kind) => {
    earlier(field, argument, kind);
    priceEdited(argument, kind);
  });
}
