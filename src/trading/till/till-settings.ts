import { keep } from '../../kernel/atomic.ts';
import { S } from '../../kernel/state.ts';
import { fail } from '../../kernel/texts.ts';
import { audit } from '../../ledger/audit.ts';
import { acc, role, wh } from '../../ledger/lookups.ts';
import { nextCode } from '../../ledger/numbers.ts';
import type { Contact, Warehouse } from '../../ledger/records.ts';
import { POS_DEFAULTS, type PosSettings } from './till.rules.ts';

/** Where the till takes goods from and puts money, and the customer without a name. */

export const PS = (): PosSettings => ({ ...POS_DEFAULTS, ...S.settings.pos });

export const posWh = (): Readonly<Warehouse> =>
  wh(PS().wh) ??
  S.warehouses.find((warehouse) => warehouse.active !== false) ??
  fail('أضف مستودعاً أولاً', 'Add a warehouse first');

/** The accounts that receive cash and card payments. */
export function posAccs(): { cash: string; card: string } {
  const { cash, card } = PS();
  return { cash: acc(cash)?.code ?? role('cash'), card: acc(card)?.code ?? role('bank') };
}

export function savePosSettings(settings: PosSettings): void {
  keep(S.settings).pos = settings;
  audit('edit', 'settings', 'pos');
}

/** The same in every page, so that two tills that start at the same time share one record. */
const WALK_IN = 'WALKIN';

export const walkIn = (): Readonly<Contact> | undefined =>
  S.contacts.find((contact) => contact.walkin && contact.kind === 'customer');

/** The customer of sales without a name; created when there is none. */
export function posWalkIn(): Readonly<Contact> {
  const known = walkIn();
  if (known) return known;
  const customer: Contact = {
    id: WALK_IN,
    kind: 'customer',
    code: nextCode(S.contacts, 'C-'),
    ar: 'عميل نقدي',
    en: 'Walk-in customer',
    vat: '',
    terms: 0,
    active: true,
    walkin: true,
  };
  keep(S.contacts).push(customer);
  audit('create', 'customer', `${customer.code} walk-in`);
  return customer;
}
