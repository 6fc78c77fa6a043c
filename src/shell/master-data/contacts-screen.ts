/*
 * Puts customers and suppliers on the screen as two kinds of master record that share the list
 * S.contacts. One factory builds both descriptors, which differ in kind, code prefix and form, and
 * loading the module is enough to set them. A save runs validate, which brings the entered numbers
 * into their stored form and stops at the first fault it finds. The list view takes balances and
 * overdue amounts by party id and joins them to the contacts that pass the filters. The views and
 * the card action exist once install has run.
 */
import { html } from '../../kernel/html.ts';
import { P, S } from '../../kernel/state.ts';
import { fail, L, nm } from '../../kernel/texts.ts';
import { contactBals } from '../../ledger/balances/balances.ts';
import { dueOf, owedBills, owedInvoices } from '../../ledger/balances/party-accounts.ts';
import { CC, vatCheck, vatNumber } from '../../ledger/countries.ts';
import { CENTURY_DAYS, todayISO } from '../../ledger/dates.ts';
import { contact } from '../../ledger/lookups.ts';
import { r2, sum } from '../../ledger/money.ts';
import { nextCode } from '../../ledger/numbers.ts';
import type { Contact } from '../../ledger/records.ts';
import { contactInUse } from '../../ledger/rules/references.ts';
import { M } from '../cells.ts';
import type { Option } from '../fields.ts';
import { ACT, idOf, VIEWS, type ViewResult } from '../registries.ts';
import { fv, match, searchBox, segF } from '../tables/filters.ts';
import { tbl } from '../tables/tables.ts';
import { contactCard } from './contact-card.ts';
import { ctyOpts } from './countries.ts';
import {
  activePill,
  codeCell,
  type Entered,
  F,
  type FieldDescriptor,
  fieldsBefore,
  firstRecord,
  MASTER,
  type MasterDescriptor,
  masterKind,
  nameParts,
  newButton,
  type Shown,
} from './master.ts';

/** Customers and suppliers. */

type Kind = Contact['kind'];

/**
 * Merges the two kinds into the interface of the master module, so that MASTER.customer and
 * MASTER.supplier are typed. This has no effect at run time.
 */
declare module './master.ts' {
  interface MasterKinds {
    customer: MasterDescriptor<Contact>;
    supplier: MasterDescriptor<Contact>;
  }
}

/** The country of a party, or of one in the form. */
const countryOf = ({ country }: Shown | Entered<Contact>): string => String(country || CC());
/** Saudi parties have a national address, which tax invoices must show. */
const isSaudi = (party: Shown | Entered<Contact>): boolean => countryOf(party) === 'SA';
/**
 * The exact opposite of isSaudi, so a form shows either the national address or the plain one. The
 * field `city` stands in both groups and relies on this to appear once.
 */
const isElsewhere = (party: Shown): boolean => !isSaudi(party);

/**
 * XX is added here and does not come from the country table. A party with it counts as being
 * elsewhere, so it gets the plain address.
 */
const countries = (): Option[] => [...ctyOpts(), ['XX', L('دولة أخرى', 'Other country')]];

/**
 * The key of the section heading. The supplier form also uses it as the place where the IBAN goes
 * in, so both uses must keep the same key.
 */
const ADDRESS = '_na';

/**
 * The same condition is put on the heading and on the fields below it. It also lifts the required
 * marks for parties elsewhere: a supplier in OM is saved without a building number, a customer in
 * SA is refused.
 */
const nationalAddress = (): FieldDescriptor[] =>
  [
    F(ADDRESS, 'العنوان الوطني (إلزامي)', 'National address (required)', 'sec'),
    F('naBuilding', 'رقم المبنى', 'Building no.', 'text', { ltr: true, req: true, ph: '1234' }),
    F('naStreet', 'اسم الشارع', 'Street name', 'text', { req: true, cls: 'span2' }),
    F('naDistrict', 'الحي', 'District', 'text', { req: true }),
    F('city', 'المدينة', 'City', 'text', { req: true }),
    F('naPostal', 'الرمز البريدي', 'Postal code', 'text', { ltr: true, req: true, ph: '12345' }),
    F('naAdditional', 'الرقم الإضافي', 'Additional no.', 'text', { ltr: true, req: true, ph: '1234' }),
    F('naUnit', 'رقم الوحدة', 'Unit no.', 'text', { ltr: true }),
    F('naShort', 'العنوان المختصر', 'Short address', 'text', { ltr: true, ph: 'RRRD2929' }),
  ].map((field) => ({ ...field, show: isSaudi }));

/**
 * A change of country redraws the form, because the conditions of the address fields depend on it.
 * The supplier form is derived from this list by key, so renaming `limit` or the address heading
 * affects it too.
 */
const fields = (): FieldDescriptor[] => [
  F('code', 'الرمز', 'Code', 'text', { ltr: true, req: true }),
  F('ar', 'الاسم بالعربية', 'Name (Arabic)', 'text', { req: true, cls: 'span2' }),
  F('en', 'الاسم بالإنجليزية', 'Name (English)', 'text', { cls: 'span2', ltr: true }),
  F('country', 'الدولة', 'Country', 'sel', { opts: countries, def: () => CC(), redraw: true }),
  F('vat', 'الرقم الضريبي', 'VAT number', 'text', { ltr: true }),
  F('cr', 'السجل التجاري', 'CR number', 'text', { ltr: true }),
  F('phone', 'الهاتف', 'Phone', 'tel', { ltr: true }),
  F('email', 'البريد الإلكتروني', 'Email', 'email', { ltr: true }),
  F('terms', 'مدة السداد (يوم)', 'Payment terms (days)', 'num', { max: CENTURY_DAYS }),
  F('limit', 'حد الائتمان', 'Credit limit', 'num', { min: 0 }),
  F('active', 'نشط', 'Active', 'chk', { def: true }),
  ...nationalAddress(),
  F('address', 'العنوان', 'Address', 'text', { cls: 'span2', show: isElsewhere }),
  F('city', 'المدينة', 'City', 'text', { show: isElsewhere }),
];

/**
 * Without further flags \d takes the digits 0 to 9 alone, so ٧٢١٤ is refused although it is a
 * number of four digits.
 */
const FOUR_DIGITS = /^\d{4}$/;

/**
 * Runs for Saudi parties after the VAT check. The order of the tests decides which message the
 * user sees when several parts are wrong. Street, district and city have no format and are left to
 * the required marks of the form.
 */
function checkNationalAddress(party: Entered<Contact>): void {
  // A missing value is tested as empty text, which the pattern refuses.
  if (!FOUR_DIGITS.test(party.naBuilding ?? ''))
    fail('رقم المبنى في العنوان الوطني 4 أرقام', 'National address building number must be 4 digits');
  if (!/^\d{5}$/.test(party.naPostal ?? '')) fail('الرمز البريدي 5 أرقام', 'Postal code must be 5 digits');
  if (!FOUR_DIGITS.test(party.naAdditional ?? '')) fail('الرقم الإضافي 4 أرقام', 'Additional number must be 4 digits');
  // Tidied before the test and written back, so the record keeps the tidy form: "rrrd 2929"
  // becomes RRRD2929. The short address is optional, so empty text passes, while RRR2929 fails for
  // its three letters.
  party.naShort = (party.naShort ?? '').replace(/\s/g, '').toUpperCase();
  if (party.naShort && !/^[A-Z]{4}\d{4}$/.test(party.naShort))
    fail('العنوان المختصر 4 حروف ثم 4 أرقام مثل RRRD2929', 'Short address is 4 letters then 4 digits, e.g. RRRD2929');
}

/**
 * Changes the entered record as well as checking it, so it has to run before the record is stored.
 */
function validate(party: Entered<Contact>): void {
  // The number is brought into its stored form first, since that is what the check gets: "om
  // 1100-012345" becomes OM1100012345.
  party.vat = vatNumber(party.vat);
  // A party without a country is checked by the rules of the company's own country.
  vatCheck(party.vat, countryOf(party));
  // The country decides here just as it does for the shown fields, so a user is not refused for a
  // field that is hidden.
  if (isSaudi(party)) checkNationalAddress(party);
  // The building number marks a national address.
  else party.naBuilding = '';
}

/**
 * The form is passed as a function and the kind is put on the record through `extra`, because no
 * form field carries it. The check for use and the validation are the same for both kinds.
 */
const kindOfContact = (kind: Kind, one: readonly [string, string], prefix: string, form: () => FieldDescriptor[]) =>
  masterKind<Contact>(kind, {
    coll: 'contacts',
    one,
    // The whole list is passed, not just the contacts of this kind, because codes are unique
    // across both: a supplier can't take C-001 from a customer.
    newCode: () => nextCode(S.contacts, prefix),
    extra: { kind },
    // Read when a new form asks for it, so a changed payment term in the settings applies to the
    // next contact.
    defaults: () => ({ active: true, terms: S.settings.paymentTerms }),
    inUse: contactInUse,
    wide: true,
    fields: form,
    validate,
  });

MASTER.customer = kindOfContact('customer', ['عميل', 'customer'], 'C-', fields);
// Suppliers have no credit limit and get an IBAN ahead of the address section.
MASTER.supplier = kindOfContact('supplier', ['مورد', 'supplier'], 'S-', () =>
  fieldsBefore(
    ADDRESS,
    fields().filter((field) => field.k !== 'limit'),
    F('iban', 'الآيبان', 'IBAN', 'text', { ltr: true, cls: 'span2' }),
  ),
);

/** The overdue balance of each party. */
function overdueBalances(kind: Kind): Map<string, number> {
  // Dates are compared as ISO text. A document due today is not overdue yet: on 2026-07-15 one due
  // on 2026-07-14 counts, one due on 2026-07-15 does not.
  const today = todayISO();
  const overdue = new Map<string, number>();
  // Several documents of a party add up under its id. Rounding after each addition keeps binary
  // residue, as in 0.1 + 0.2, from building up. A party with nothing overdue has no entry, which
  // the view reads as 0.
  for (const [document, balance] of kind === 'customer' ? owedInvoices() : owedBills())
    if (dueOf(document) < today) overdue.set(document.ct, r2((overdue.get(document.ct) ?? 0) + balance));
  return overdue;
}

function contactsView(kind: Kind): ViewResult {
  const isCustomer = kind === 'customer';
  // The filter, the search box and the status buttons must use this same key, or a choice would
  // not reach the rows.
  const key = `${kind}s`;
  const status = fv(key, 'on');
  const balances = contactBals();
  const overdue = overdueBalances(kind);
  // A contact without an `active` value counts as active, so it shows under "on" and not under
  // "off". Balance and overdue amount go on a copy, which leaves the stored contact as it is.
  const rows = S.contacts
    .filter(
      (party) =>
        party.kind === kind &&
        (status === 'all' || (party.active !== false) === (status === 'on')) &&
        match(key, party.code, party.ar, party.en, party.vat, party.city),
    )
    .map((party) => ({ ...party, balance: balances.get(party.id) ?? 0, late: overdue.get(party.id) ?? 0 }));
  // The totals are taken from the filtered rows and so follow the search. `hasAny` looks at the
  // unfiltered contacts, which tells an empty search result from a company that has none of this
  // kind.
  return {
    acts: newButton(kind, isCustomer ? L('عميل جديد', 'New customer') : L('مورد جديد', 'New supplier')),
    body: html`
      <div class="toolbar">
        ${searchBox(key, L('ابحث بالاسم أو الرمز أو الرقم الضريبي', 'Search name, code or VAT no.'))}
        ${segF(
          key,
          [
            ['on', L('النشطون', 'Active')],
            ['off', L('الموقوفون', 'Inactive')],
            ['all', L('الكل', 'All')],
          ],
          'on',
        )}
      </div>
      ${tbl(
        [
          { h: L('الرمز', 'Code'), f: codeCell },
          {
            h: L('الاسم', 'Name'),
            f: (row) => html`
              <b>${nm(row)}</b>
              ${P.lang === 'ar' && row.en && html`<span class="s">${row.en}</span>`}
            `,
            parts: nameParts(),
          },
          { h: L('الرقم الضريبي', 'VAT no.'), f: (row) => (row.vat ? html`<span class="num">${row.vat}</span>` : '—') },
          { h: L('المدينة', 'City'), f: (row) => row.city },
          { h: L('الرصيد', 'Balance'), n: true, f: (row) => M(row.balance) },
          {
            h: L('متأخر', 'Overdue'),
            n: true,
            f: (row) => (row.late ? html`<span class="worse">${M(row.late)}</span>` : '—'),
          },
          { h: L('الحالة', 'Status'), f: activePill },
        ],
        rows,
        {
          click: 'ctcard',
          foot: ['', L('الإجمالي', 'Total'), '', '', M(sum(rows, (row) => row.balance)), M(sum(rows, (row) => row.late)), ''],
          hasAny: S.contacts.some((party) => party.kind === kind),
          emptyT: isCustomer ? L('لا يوجد عملاء بعد', 'No customers yet') : L('لا يوجد موردون بعد', 'No suppliers yet'),
          empty: firstRecord(kind),
        },
      )}
    `,
  };
}

export function install(): void {
  VIEWS.add({ customers: () => contactsView('customer'), suppliers: () => contactsView('supplier') });
  // One card action serves both lists, so the permission is worked out from the clicked contact.
  // An id that finds no contact falls to sales.view.
  ACT.add((element) => (contact(idOf(element))?.kind === 'supplier' ? 'purch.view' : 'sales.view'), {
    ctcard: (element) => contactCard(idOf(element)),
  });
}
