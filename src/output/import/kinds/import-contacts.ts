/*
 * Imports customers and suppliers through one template that is built once for each side, and
 * offers the lookups that match a written text to a contact. The check prepares what the rows
 * share, namely the codes in the file, the keys seen so far and one code generator, and returns a
 * function that turns a row into a contact. That function marks rows of known contacts or of the
 * other side with a skip text. The post generator appends the contacts to S.contacts, the same
 * list that the lookups read.
 */
import { append } from '../../../kernel/atomic.ts';
import { S } from '../../../kernel/state.ts';
import { fail, L, nm } from '../../../kernel/texts.ts';
import { vatCheck, vatNumber } from '../../../ledger/countries.ts';
import { groupedBy } from '../../../ledger/groups.ts';
import { nextCode } from '../../../ledger/numbers.ts';
import type { Contact } from '../../../ledger/records.ts';
import { importedId, once } from '../file/import-rows.ts';
import { bNorm, codeAndName } from '../file/written-values.rules.ts';
import { type ImportedRow, type ImportTemplate, importTemplate, numbering } from './import-kind.ts';

export type Side = Contact['kind'];

export const contactsOf = (kind: Side): Contact[] => S.contacts.filter((contact) => contact.kind === kind);

/**
 * Blank keys are dropped because check also looks up blank codes and VAT numbers: a blank key
 * would match contacts that merely lack one.
 */
const byName = groupedBy(({ code, vat, ar, en }: Readonly<Contact>) =>
  [code, vat, ar, en, `${code} ${ar}`, `${code} ${en}`].map(bNorm).filter(Boolean),
);

/** The customers and suppliers with this code, VAT number or name, or code and name together. */
export function partiesCalled(text: string): readonly Readonly<Contact>[] {
  const { code, name } = codeAndName(text) ?? {};
  const parties = byName(S.contacts, bNorm(text));
  // The text as a whole goes first, so a name that happens to begin like a code is still found.
  // Code and name are then joined again with one space, the form in which byName has its keys.
  return parties.length || !code ? parties : byName(S.contacts, bNorm(`${code} ${name}`));
}

/** What customers and suppliers are called. */
export const PARTIES: Record<Side, RegExp> = {
  customer: /عميل|عملاء|زبون|زبائن|customer|client/i,
  supplier: /مورد|supplier|vendor/i,
};
export const isParty = (text: string): boolean => Object.values(PARTIES).some((words) => words.test(text));

/** The one side for which something is true. */
export function onlySide(isTrue: (side: Side) => boolean): Side | undefined {
  const [side, both] = (['customer', 'supplier'] as const).filter(isTrue);
  // The result is undefined both when neither side fits and when both do: "Customer / Supplier"
  // tells no more than a blank text.
  return both ? undefined : side;
}

/** Generates codes for new customers or suppliers. */
export const contactCodes = (kind: Side, more: readonly { code: string }[] = []): (() => string) =>
  numbering([...contactsOf(kind), ...more], (list) => nextCode(list, kind === 'customer' ? 'C-' : 'S-'));

/**
 * The supplier template has the IBAN as an additional last column, so its example row has ten
 * cells and that of customers nine. The kind column has no cell in either.
 */
const template = (kind: Side, names: Pick<ImportTemplate, 'ar' | 'en' | 'ic' | 'd' | 'right' | 'ex' | 'nouns'>): ImportTemplate =>
  importTemplate<Contact & ImportedRow>({
    ...names,
    cols: [
      { key: 'code', ar: 'الرمز', en: 'Code', is: 'code' },
      { key: 'ar', ar: 'الاسم بالعربية', en: 'Name (Arabic)', is: 'name', required: true },
      { key: 'en', ar: 'الاسم بالإنجليزية', en: 'Name (English)' },
      { key: 'vat', ar: 'الرقم الضريبي', en: 'VAT number' },
      { key: 'cr', ar: 'السجل التجاري', en: 'CR number' },
      { key: 'phone', ar: 'الجوال', en: 'Mobile' },
      { key: 'email', ar: 'البريد', en: 'Email' },
      { key: 'city', ar: 'المدينة', en: 'City' },
      { key: 'terms', ar: 'مدة السداد (يوم)', en: 'Payment terms (days)' },
      // Many programs have customers and suppliers in one list.
      { key: 'kind', ar: 'النوع', en: 'Type', aside: true, extra: true, holds: () => isParty },
      ...(kind === 'supplier' ? [{ key: 'iban', ar: 'الآيبان', en: 'IBAN' }] : []),
    ],
    elsewhere: [
      // Lists of balances, invoices and receipts name customers, too.
      [
        /رصيد|ارصده|مدين|دائن|مستحق|اجمالي|مبلغ|يوم|فاتوره|سند|ايصال|balance|debit|credit(?! limit|or)|\b[dc]r\b|outstanding|overdue|total|amount|\bdays\b|invoice|\bbill\b|receipt|voucher|document/,
        'يُستورد من «الفواتير المفتوحة»، من الملف نفسه',
        'import it with “Open invoices”, from this same file',
      ],
      [
        /عنوان|شارع|مبني|رمز بريدي|حد ائتمان|address|district|street|building|postal|limit/,
        'يُكتب في بطاقته',
        'enter it on the card',
      ],
    ],
    check(rows) {
      // Narrows the matches to this side, so a supplier with the same name or VAT number doesn't
      // make a customer count as known.
      const find = (text: string) => partiesCalled(text).find((party) => party.kind === kind);
      const isCustomer = kind === 'customer';
      const other = isCustomer ? L('مورد', 'A supplier') : L('عميل', 'A customer');
      const seen = new Set<string>();
      // Never generate a code that appears anywhere in the file, even in an invalid row: open invoices refer to these codes.
      const inFile = rows.map((row) => ({ code: row.text('code') }));
      // One generator serves all rows of the file. It must be created outside the row function, so
      // that it can keep track of the codes it has given out.
      const free = contactCodes(kind, inFile);
      // "C012 Gulf Transport", when all names begin with a code.
      const isCoded = rows.length > 1 && rows.every((row) => !row.has('code') && codeAndName(row.text('ar')));
      return (row) => {
        // Names are split only when isCoded holds for the file as a whole. One name without a code
        // leaves them all as written, and the code column is read instead.
        const { code, name: ar } = (isCoded && codeAndName(row.text('ar'))) || { code: row.code('code'), name: row.text('ar') };
        // Some programs write zeros where there is no number.
        const vat = vatNumber(row.code('vat')).replace(/^0+$/, '');
        if (!ar) fail('الاسم مطلوب', 'Name is required');
        vatCheck(vat);
        // Rows without code and VAT number are matched by name, so that a corrected file can be imported again.
        const known = code || vat ? (find(code) ?? find(vat)) : find(ar);
        // A blank type, or one that names both sides, counts as the side being imported.
        const side = onlySide((name) => PARTIES[name].test(row.text('kind'))) ?? kind;
        // Rows of the other side aren't recorded, so a party listed once as customer and once as
        // supplier under the same code doesn't count as repeated. The key is the first of code,
        // VAT number and name that is filled.
        if (side === kind) once(seen, code || vat || ar);
        // The name of the known contact is added when it differs from the one in the file, so that
        // a match by code or VAT number with another name shows.
        const exists = known && L('موجود: ', 'Exists: ') + (known.ar === ar ? known.code : `${known.code} ${nm(known)}`);
        const skip = side === kind ? exists : other;
        const iban = row.code('iban').replace(/\s/g, '').toUpperCase();
        // The id is made from the code as written, before one is generated, and skipped rows take
        // no generated code. Terms become whole days: 14.6 gives 15 and -5 gives 0, while a blank
        // takes the payment terms of the settings for customers and 30 for suppliers.
        return {
          id: importedId('contacts', kind, code, vat, ar),
          kind,
          code: code || (skip ? '' : free()),
          ar,
          en: row.text('en'),
          vat,
          cr: row.code('cr'),
          phone: row.code('phone'),
          email: row.text('email'),
          city: row.text('city'),
          terms: Math.max(0, Math.round(row.amount('terms') || (isCustomer ? S.settings.paymentTerms : 30))),
          active: true,
          ...(iban && { iban }),
          ...(skip && { skip }),
        };
      };
    },
    *post(rows) {
      // Takes the row's i out, so that it isn't stored with the contact.
      for (const { i: _, ...party } of rows) {
        // Hands control back to the caller before each contact is added, so a long list can be
        // posted in steps.
        yield;
        append(S.contacts, party);
      }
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
  nouns: ['عميل', 'عملاء', 'زبون', 'زبائن', 'customer', 'client'],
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

export const suppliersImport = template('supplier', {
  ar: 'الموردون',
  en: 'Suppliers',
  ic: 'truck',
  d: ['بيانات الموردين مع الآيبان.', 'Supplier master data with IBAN.'],
  right: 'purch.create',
  nouns: ['مورد', 'supplier', 'vendor'],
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
