import { S } from '../../kernel/state.ts';
import { F, fieldsBefore, MASTER } from '../../shell/master-data/master.ts';
import { choices } from '../../shell/options.ts';
import { install as linePrices } from './line-prices.ts';
import { plist } from './price-lists.ts';

/** The price list of a customer, and the prices of new lines. */

const listField = () =>
  F('pl', 'قائمة الأسعار', 'Price list', 'sel', { opts: () => choices(S.priceLists), find: plist, ph: '—' });

export function install(): void {
  MASTER.customer.fields.wrap('priceLists', (earlier) => () => fieldsBefore('active', earlier(), listField()));
  linePrices();
}
