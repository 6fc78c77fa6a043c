/*
 * Builds the import templates for customers and suppliers from one shared function, which differs
 * by kind in the default terms, the prefix of codes and the extra columns. check indexes the
 * contacts of that kind by code, VAT number and name, then judges row by row: it finds those that
 * exist, refuses repeats and gives codes to new ones. post stores what is left as active contacts.
 * Rows have to be checked in the order of the file, as each generated code follows from those
 * before it.
 */
import { keep } from '../../kernel/atomic.ts';
import { uid } from '../../kernel/random.ts';
import { S } from '../../kernel/state.ts';
import { fail, L } from '../../kernel/texts.ts';
import { vatCheck, vatNumber } from '../../ledger/countries.ts';
import { nextCode } from '../../ledger/numbers.ts';
import type { Contact } from '../../ledger/records.ts';
import { type ImportedRow, type ImportTemplate, importTemplate, numbering } from './import-kind.ts';
import { once } from './import-rows.ts';

type NewContact = ImportedRow &
  Required<Pick<Contact, 'code' | 'ar' | 'en' | 'vat' | 'cr' | 'phone' | 'email' | 'city' | 'terms' | 'iban'>>;

/**
 * A party that is both customer and supplier has two contacts, one of each kind. A match among
 * customers therefore says nothing about suppliers.
 */
export const contactsOf = (kind: Contact['kind']): Contact[] => S.contacts.filter((contact) => contact.kind === kind);

/** Generates codes for new customers or suppliers. */
export const contactCodes = (kind: Contact['kind'], more: readonly { code: string }[] = []): (() => string) =>
  numbering(
    [...contactsOf(kind), ...more],
    (list) => nextCode(list, kind === 'customer' ? 'C-' : 'S-'),
    (code) => ({ code }),
  );

const template = (
  kind: Contact['kind'],
  { cols, ...names }: Pick<ImportTemplate, 'ar' | 'en' | 'ic' | 'd' | 'right' | 'ex'> & Partial<Pick<ImportTemplate, 'cols'>>,
): ImportTemplate =>
  importTemplate<NewContact>({
    ...names,
    cols: [
      { key: 'code', ar: 'الرمز', en: 'code' },
      { key: 'ar', ar: 'الاسم بالعربية', en: 'name_ar', required: true },
      { key: 'en', ar: 'الاسم بالإنجليزية', en: 'name_en' },
      { key: 'vat', ar: 'الرقم الضريبي', en: 'vat' },
      { key: 'cr', ar: 'السجل التجاري', en: 'cr' },
      { key: 'phone', ar: 'الجوال', en: 'phone' },
      { key: 'email', ar: 'البريد', en: 'email' },
      { key: 'city', ar: 'المدينة', en: 'city' },
      { key: 'terms', ar: 'مدة السداد (يوم)', en: 'terms' },
      ...(cols ?? []),
    ],
    check(rows) {
      const parties = contactsOf(kind);
      const codes = new Map(parties.map((party) => [party.code, party]));
      // Contacts without a VAT number all fall on one key here. The lookup below asks this map
      // only when the row has a number, so they can’t be taken for each other.
      const vats = new Map(parties.map((party) => [party.vat, party]));
      const names = new Map(parties.map((party) => [party.ar, party]));
      const seen = new Set<string>();
      // Never generate a code that appears anywhere in the file, even in an invalid row: open invoices refer to these codes.
      const free = contactCodes(
        kind,
        rows.map((row) => ({ code: row.text('code') })),
      );
      return (row) => {
        const [code, vat, ar] = [row.text('code'), vatNumber(row.text('vat')), row.text('ar')];
        if (!ar) fail('الاسم مطلوب', 'Name is required');
        vatCheck(vat);
        // Rows without code and VAT number are matched by name, so that a corrected file can be imported again.
        const known = code || vat ? codes.get(code) || (vat && vats.get(vat)) : names.get(ar);
        // A row counts as repeated by the first of these that it has: two rows with the same name
        // but different codes are two contacts, while two with the name alone are one too many.
        once(seen, code || vat || ar);
        const terms = row.amount('terms') || (kind === 'customer' ? S.settings.paymentTerms : 30);
        // A code is generated only for a new contact that has none, after the checks above, so
        // refused and existing rows use up no number. Terms are whole days and not below 0: 30.4
        // becomes 30, and -5 becomes 0.
        return {
          code: code || (known ? '' : free()),
          ar,
          en: row.text('en'),
          vat,
          cr: row.text('cr'),
          phone: row.text('phone'),
          email: row.text('email'),
          city: row.text('city'),
          terms: Math.max(0, Math.round(terms)),
          iban: row.compact('iban').toUpperCase(),
          ...(known && { skip: L(`موجود: ${known.code}`, `Exists: ${known.code}`) }),
        };
      };
    },
    post(rows) {
      // An empty iban is left out of the contact instead of being stored as an empty text.
      for (const { iban, i: _, ...party } of rows)
        keep(S.contacts).push({ ...party, id: uid(), kind, active: true, ...(iban && { iban }) });
    },
  });

export const customersImport = template('customer', {
  ar: 'العملاء',
  en: 'Customers',
  ic: 'users',
  d: [
    'بيانات العملاء. يُتجاوز من له نفس الرمز أو الرقم الضريبي.',
    'Customer master data. Rows with an existing code or VAT number are skipped.',
  ],
  right: 'sales.create',
  ex: [
    [
      'C-101',
      'مطابخ الدار الحديثة',
      'Modern House Kitchens',
      '311204556700003',
      '1010556201',
      '0550001201',
      'accounts@daar.example',
      'الرياض',
      '30',
    ],
  ],
});

/**
 * Extra columns follow the shared nine, so the IBAN has to be the tenth and last value of the
 * example row.
 */
export const suppliersImport = template('supplier', {
  ar: 'الموردون',
  en: 'Suppliers',
  ic: 'truck',
  d: ['بيانات الموردين مع الآيبان.', 'Supplier master data with IBAN.'],
  right: 'purch.create',
  cols: [{ key: 'iban', ar: 'الآيبان', en: 'iban' }],
  ex: [
    [
      'S-101',
      'شركة رياح الشمال للتكييف',
      'North Wind Air Conditioning Co.',
      '310774120900003',
      '',
      '0550002301',
      '',
      'الدمام',
      '45',
      'SA0380000000608010167519',
    ],
  ],
});
