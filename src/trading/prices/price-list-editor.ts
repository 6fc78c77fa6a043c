/*
 * Opens the dialog for one price list and reads its entries back. The dialog has three parts: the
 * head fields, a table of item prices and ticks for the linked customers. Nothing is stored here:
 * enteredPriceList collects the values by the same field ids and prefixes that the dialog gives
 * them, so a renamed id has to change in both places. The save action gets the list without its
 * id, and the ids of the ticked customers beside it.
 */
import { type Html, html } from '../../kernel/html.ts';
import { S } from '../../kernel/state.ts';
import { L, nm } from '../../kernel/texts.ts';
import { NO_END } from '../../ledger/dates.ts';
import { item } from '../../ledger/lookups.ts';
import { nextCode } from '../../ledger/numbers.ts';
import { lazySel } from '../../shell/choices.ts';
import { openModal } from '../../shell/dialog.ts';
import { chk, figure, fld, inp, ticked, tickedAfter, v, vn } from '../../shell/fields.ts';
import { filledRows, type RowField, rowTable, xFoot } from '../../shell/module-kit.ts';
import { codeAndName } from '../../shell/options.ts';
import type { PriceList, PriceListRow } from './price-lists.rules.ts';
import { plist } from './price-lists.ts';

/** The editor of price lists. */

const priceFields = (): RowField<PriceListRow>[] => [
  {
    key: 'item',
    h: L('الصنف', 'Item'),
    control: (row) => lazySel({ id: '' }, 'items', row.item, '—'),
    // An item that can't be found gets empty names, so that codeAndName still has a record to work
    // on.
    find: (row) => codeAndName(item(row.item) ?? { ar: '', en: '' }),
  },
  {
    key: 'min',
    h: L('من كمية', 'From qty'),
    n: true,
    w: '18%',
    // A minimum of 0 shows as an empty field. Pricing takes the highest minimum reached: with rows
    // from 1 and from 100, a quantity of 99 gets the first price and 100 the second.
    control: (row) => inp('', row.min || '', { type: 'number', min: 0, ph: '1' }),
  },
  {
    key: 'price',
    h: L('السعر', 'Price'),
    n: true,
    w: '18%',
    control: (row) => inp('', row.price, { type: 'number', min: 0 }),
  },
];

/**
 * The adjustment is a signed percentage for items that no row prices: -7 turns an own price of 100
 * into 93. With 0, shown as an empty field, the list gives such items no price and they keep their
 * own.
 */
const head = (list: PriceList): Html => html`
  <div class="fgrid">
    ${fld(L('الرمز', 'Code'), inp('pl_code', list.code, { ltr: true }))}
    ${fld(L('الاسم', 'Name'), inp('pl_ar', list.ar), '', true)}
    ${fld(L('الاسم بالإنجليزية', 'English name'), inp('pl_en', list.en, { ltr: true }))}
    ${fld(
      L('تعديل على سعر باقي الأصناف %', 'Adjustment for other items %'),
      inp('pl_adj', list.adj || '', { type: 'number', ph: '−7' }),
    )}
    ${fld(L('يسري من', 'Valid from'), inp('pl_from', list.from, { type: 'date' }))}
    ${fld(L('حتى', 'Until'), inp('pl_to', list.to, { type: 'date', max: NO_END }))}
    ${chk('pl_active', list.active, L('مفعّلة', 'Active'))}
  </div>
`;

function linkedCustomers(list: PriceList): Html {
  // Only an explicit false hides a customer; one without the active field is still offered.
  const offered = S.contacts.filter(({ kind, active }) => kind === 'customer' && active !== false);
  // A new list has an empty id, so the test of pl keeps customers with an empty link from being
  // ticked for it.
  return html`
    <div>
      <b>${L('العملاء المرتبطون', 'Linked customers')}</b>
      ${
        offered.length
          ? html`<div class="ticks">${offered.map(({ id, pl, ...name }) => chk(`pl_ct_${id}`, !!pl && pl === list.id, nm(name)))}</div>`
          : html`<p class="muted">${L('لا يوجد عملاء', 'No customers')}</p>`
      }
    </div>
  `;
}

export function editPriceList(id: string): void {
  // An unknown or empty id gives a draft with the next free code. It is not part of S.priceLists,
  // and its empty id also selects the title for a new list.
  const list = plist(id) ?? {
    id: '',
    code: nextCode(S.priceLists, 'PL-'),
    ar: '',
    en: '',
    adj: 0,
    from: '',
    to: '',
    active: true,
    rows: [],
  };
  // A list without prices starts with one blank row to type in. Reading back asks for rows with an
  // item and a price, so an untouched row is left out.
  openModal({
    cls: 'wide',
    title: list.id ? L('تعديل قائمة أسعار', 'Edit price list') : L('قائمة أسعار جديدة', 'New price list'),
    body: html`
      ${head(list)}
      ${rowTable('pl_rows', priceFields(), list.rows.length ? list.rows : [{}], {}, L('سعر صنف', 'Item price'))}
      <p class="hint">
        ${L(
          'كرر الصنف بكميات مختلفة لأسعار الكميات: من 1 بسعر، ومن 100 بسعر أقل.',
          'Repeat an item with different quantities for breaks: from 1 at one price, from 100 at a lower one.',
        )}
      </p>
      ${linkedCustomers(list)}
    `,
    foot: xFoot('plsave', list.id),
  });
}

/** What the editor holds: the list and its customers. */
export const enteredPriceList = (): [list: Omit<PriceList, 'id'>, customers: string[]] => [
  {
    code: v('pl_code'),
    ar: v('pl_ar'),
    en: v('pl_en'),
    adj: vn('pl_adj'),
    from: v('pl_from'),
    to: v('pl_to'),
    active: ticked('pl_active'),
    rows: filledRows<PriceListRow>('pl_rows', ['item', 'price']).map(({ item, min, price }) => ({
      item,
      min: figure(min),
      price: figure(price),
    })),
  },
  tickedAfter('pl_ct_'),
];
