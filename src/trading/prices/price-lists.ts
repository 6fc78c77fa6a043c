import { keep } from '../../kernel/atomic.ts';
import { uid } from '../../kernel/random.ts';
import { S } from '../../kernel/state.ts';
import { fail, nm } from '../../kernel/texts.ts';
import { audit } from '../../ledger/audit.ts';
import { todayISO } from '../../ledger/dates.ts';
import { contact, item } from '../../ledger/lookups.ts';
import { isLive, listPrice, type PriceList, type PriceListRow } from './price-lists.rules.ts';

/** Looks up prices in price lists, and saves them with their customers. */

export const plist = (id: string | undefined): PriceList | undefined => S.priceLists.find((list) => list.id === id);

/** The price of an item for a customer before VAT; nothing when the customer has no list or the list has no price. */
export function plPrice(ctId: string | undefined, itemId: string | undefined, qty = 1, date = ''): number | undefined {
  const list = plist(contact(ctId)?.pl);
  const priced = item(itemId);
  return list && priced && isLive(list, date || todayISO()) ? listPrice(list, priced, qty) : undefined;
}

/** The entered rows that can be used. */
const usableRows = (rows: readonly PriceListRow[]): PriceListRow[] =>
  rows.filter((row) => row.item && row.price >= 0).map((row) => ({ ...row, min: Math.max(0, row.min) || 1 }));

function checkRepeated(rows: readonly PriceListRow[]): void {
  const seen = new Set<string>();
  for (const row of rows) {
    const key = `${row.item}|${row.min}`;
    if (seen.has(key)) {
      const { ar = '', en = '' } = item(row.item) ?? {};
      const name = nm({ ar, en });
      fail(`صنف مكرر بنفس الكمية: ${name}`, `Item repeated at the same quantity: ${name}`);
    }
    seen.add(key);
  }
}

/** Updates the list with the id, or adds one without an id. Exactly the given customers buy at its prices. */
export function savePriceList(entered: Omit<PriceList, 'id'>, customers: readonly string[], id = ''): PriceList {
  const fields = { ...entered, rows: usableRows(entered.rows) };
  if (!fields.ar) fail('أدخل اسم القائمة', 'Enter the list name');
  if (fields.from && fields.to && fields.to < fields.from) fail('تاريخ النهاية قبل البداية', 'End date is before the start');
  checkRepeated(fields.rows);

  const stored = plist(id);
  const list = stored ? Object.assign(keep(stored), fields) : { id: uid(), ...fields };
  if (!stored) keep(S.priceLists).push(list);
  const linked = new Set(customers);
  for (const customer of S.contacts) {
    if (linked.has(customer.id) !== (customer.pl === list.id)) keep(customer).pl = linked.has(customer.id) ? list.id : '';
  }
  audit('edit', 'price list', list.code);
  return list;
}
