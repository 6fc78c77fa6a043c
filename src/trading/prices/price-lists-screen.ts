/*
 * Shows the price lists in a table and handles opening and saving them. For each list the view
 * works out the validity, the linked customers and whether it applies today, straight from
 * S.priceLists and S.contacts each time it is drawn. A click on a row opens the editor with that
 * list's id; saving reads the editor and hands list, customers and id to savePriceList.
 */
import { newButton } from '../../documents/document-list.ts';
import { type Html, html } from '../../kernel/html.ts';
import { S } from '../../kernel/state.ts';
import { L, nm } from '../../kernel/texts.ts';
import { todayISO } from '../../ledger/dates.ts';
import { fmt } from '../../ledger/money.ts';
import { dateRange, pill } from '../../shell/cells.ts';
import { finish } from '../../shell/guard.ts';
import { codeCell } from '../../shell/master-data/master.ts';
import { ACT, idOf, VIEWS, type ViewResult } from '../../shell/registries.ts';
import { tbl } from '../../shell/tables/tables.ts';
import { ofRecord } from '../../tenancy/rights.ts';
import { editPriceList, enteredPriceList } from './price-list-editor.ts';
import { isLive, type PriceList } from './price-lists.rules.ts';
import { savePriceList } from './price-lists.ts';

/** Price lists: their screen, the customer's list, and the prices of new lines. */

function adjustment({ adj }: PriceList): Html | string {
  // With 0 the list leaves items without a row at their own price, so a dash is shown instead of a
  // percentage.
  if (!adj) return '—';
  if (adj > 0) return html`<span class="num good">+${fmt(adj, 1)}%</span>`;
  // A discount is stored as a negative number; it is negated for display, so -7 appears as 7 in
  // brackets.
  return html`<span class="num neg">(${fmt(-adj, 1)}%)</span>`;
}

/**
 * Both dates may be empty, which means no limit on that side; the ellipsis is passed for that
 * case.
 */
const validity = ({ from, to }: PriceList): Html => dateRange(from, to, '…');

function priceListsView(): ViewResult {
  // One day serves all rows. Both ends count as valid: a list until 31 July is live on that day
  // and not on 1 August, and an inactive list is not live whatever its dates.
  const today = todayISO();
  // The link is stored on the contact and not in the list, so the number has to be counted from
  // the contacts.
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

export function install(): void {
  VIEWS.add({ pricelists: priceListsView });
  ACT.add(ofRecord.sales, { pledit: (element) => editPriceList(idOf(element)) });
  // Saving is registered under 'sales.create', apart from opening, which goes by ofRecord.sales.
  // The entries are read inside the callback, so this happens within finish.
  ACT.add('sales.create', {
    plsave: (button) => finish(() => savePriceList(...enteredPriceList(), idOf(button)), L('تم الحفظ', 'Saved')),
  });
}
