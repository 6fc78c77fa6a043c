/*
 * Keeps customers and suppliers, which share the one collection `S.contacts` and are told apart by
 * `kind`. Loading the module puts a form descriptor for each kind into `MASTER`; the list screens
 * and the card exist for the shell only once `install` has run. A list joins each party with its
 * balance and its overdue sum, and a click on a row opens the card. The card shows a statement
 * from the start of the fiscal year, built by `statementRows` and drawn by `statementTable`, both
 * of which are exported for use elsewhere. Nothing is cached here: balances and open amounts are
 * worked out anew at each drawing.
 */
import { type Html, html, type Piece } from '../kernel/html.ts';
import { P, S } from '../kernel/state.ts';
import { fail, L, nm } from '../kernel/texts.ts';
import { contactBal, contactBals, eachLine } from '../ledger/balances.ts';
import { billBalance } from '../ledger/bills.ts';
import { natAddr } from '../ledger/company.ts';
import { vatCheck } from '../ledger/countries.ts';
import { fyStartFor, todayISO } from '../ledger/dates.ts';
import { contact, role } from '../ledger/lookups.ts';
import { r2, sum } from '../ledger/money.ts';
import { nextCode } from '../ledger/numbers.ts';
import { CENT } from '../ledger/posting.ts';
import type { Bill, Contact, JournalEntry, JournalLine, Sale } from '../ledger/records.ts';
import { contactInUse } from '../ledger/references.ts';
import { saleBalance } from '../ledger/sales.ts';
import { settled } from '../ledger/settled.ts';
import { cur, D, fact, M } from './cells.ts';
import { openModal } from './dialog.ts';
import {
  activePill,
  CARD_BUTTONS,
  CARD_PANELS,
  CARD_TOP,
  codeCell,
  type Entered,
  F,
  type FieldDescriptor,
  fieldsBefore,
  firstRecord,
  MASTER,
  type MasterDescriptor,
  masterKind,
  newButton,
} from './master.ts';
import { ACT, idOf, VIEWS, type ViewResult } from './registries.ts';
import { fv, match, searchBox, segF, tabHeading, tbl } from './tables.ts';

type Kind = Contact['kind'];

/**
 * Merges both keys into the interface of `master.ts`, so that `MASTER.customer` and
 * `MASTER.supplier` are checked as descriptors of a `Contact`. It has no effect at run time.
 */
declare module './master.ts' {
  interface MasterKinds {
    customer: MasterDescriptor<Contact>;
    supplier: MasterDescriptor<Contact>;
  }
}

/**
 * Key of the section heading in the form, and also the place that the supplier form names for its
 * IBAN field. Both uses must stay the same.
 */
const ADDRESS = '_na';

/**
 * Builds new descriptors on each call, so what is done to the list of one form can't reach the
 * other. The lengths and patterns of the address parts are not set here but in `validate`.
 */
const fields = (): FieldDescriptor[] => [
  F('code', 'الرمز', 'Code', 'text', { ltr: true, req: true }),
  F('ar', 'الاسم بالعربية', 'Name (Arabic)', 'text', { req: true, cls: 'span2' }),
  F('en', 'الاسم بالإنجليزية', 'Name (English)', 'text', { cls: 'span2', ltr: true }),
  F('vat', 'الرقم الضريبي', 'VAT number', 'text', { ltr: true }),
  F('cr', 'السجل التجاري', 'CR number', 'text', { ltr: true }),
  F('phone', 'الهاتف', 'Phone', 'tel', { ltr: true }),
  F('email', 'البريد الإلكتروني', 'Email', 'email', { ltr: true }),
  F('terms', 'مدة السداد (يوم)', 'Payment terms (days)', 'num'),
  F('limit', 'حد الائتمان', 'Credit limit', 'num'),
  F('active', 'نشط', 'Active', 'chk', { def: true }),
  F(ADDRESS, 'العنوان الوطني (إلزامي)', 'National address (required)', 'sec'),
  F('naBuilding', 'رقم المبنى', 'Building no.', 'text', { ltr: true, req: true, ph: '1234' }),
  F('naStreet', 'اسم الشارع', 'Street name', 'text', { req: true, cls: 'span2' }),
  F('naDistrict', 'الحي', 'District', 'text', { req: true }),
  F('city', 'المدينة', 'City', 'text', { req: true }),
  F('naPostal', 'الرمز البريدي', 'Postal code', 'text', { ltr: true, req: true, ph: '12345' }),
  F('naAdditional', 'الرقم الإضافي', 'Additional no.', 'text', { ltr: true, req: true, ph: '1234' }),
  F('naUnit', 'رقم الوحدة', 'Unit no.', 'text', { ltr: true }),
  F('naShort', 'العنوان المختصر', 'Short address', 'text', { ltr: true, ph: 'RRRD2929' }),
];

/**
 * Drops white space anywhere in the text, not only at its ends, and turns a missing value into an
 * empty text: "rrrd 2929" becomes "RRRD2929".
 */
const compact = (text: string | undefined): string => (text ?? '').replace(/\s/g, '').toUpperCase();

/**
 * Works on the entered record itself: the VAT number and the short address are replaced by their
 * compact form, the other fields stay as typed.
 */
function validate(c: Entered<Contact>): void {
  // Compacted before the check, so that spaces within a pasted number don't count against it.
  c.vat = compact(c.vat);
  vatCheck(c.vat);
  // A missing value is tested as an empty text and doesn't match. `\d` stands for 0 to 9 alone, so
  // Arabic-Indic digits don't match either, while a leading zero as in "0123" does.
  if (!/^\d{4}$/.test(c.naBuilding ?? ''))
    fail('رقم المبنى في العنوان الوطني 4 أرقام', 'National address building number must be 4 digits');
  if (!/^\d{5}$/.test(c.naPostal ?? '')) fail('الرمز البريدي 5 أرقام', 'Postal code must be 5 digits');
  if (!/^\d{4}$/.test(c.naAdditional ?? '')) fail('الرقم الإضافي 4 أرقام', 'Additional number must be 4 digits');
  // The short address is optional: the pattern is only tried when something is left after
  // compacting.
  c.naShort = compact(c.naShort);
  if (c.naShort && !/^[A-Z]{4}\d{4}$/.test(c.naShort))
    fail('العنوان المختصر 4 حروف ثم 4 أرقام مثل RRRD2929', 'Short address is 4 letters then 4 digits, e.g. RRRD2929');
}

/**
 * What both kinds have in common; they differ in name, code prefix and fields. `extra` carries the
 * `kind` by which the lists and the code series find their parties.
 */
const kind = (name: Kind, one: readonly [string, string], prefix: string, form: () => FieldDescriptor[]) =>
  masterKind<Contact>(name, {
    coll: 'contacts',
    one,
    // Only parties of the same kind are handed over, so customers and suppliers are numbered in
    // series of their own.
    newCode: () =>
      nextCode(
        S.contacts.filter((party) => party.kind === name),
        prefix,
      ),
    extra: { kind: name },
    // A function, so that the payment terms are read from the settings at the time of the call and
    // not when the module loads.
    defaults: () => ({ active: true, terms: S.settings.paymentTerms }),
    inUse: contactInUse,
    wide: true,
    fields: form,
    validate,
  });

MASTER.customer = kind('customer', ['عميل', 'customer'], 'C-', fields);
// Suppliers have no credit limit, but an IBAN.
MASTER.supplier = kind('supplier', ['مورد', 'supplier'], 'S-', () =>
  fieldsBefore(
    ADDRESS,
    fields().filter((field) => field.k !== 'limit'),
    F('iban', 'الآيبان', 'IBAN', 'text', { ltr: true, cls: 'span2' }),
  ),
);

/** A party's invoices, or bills, with what is open on each: credit notes and drafts have nothing open. */
function openBalances(of: Kind): [document: Sale | Bill, open: number][] {
  // Worked out once and shared by all documents, rather than once for each of them.
  const paid = settled();
  return of === 'customer'
    ? S.sales.map((sale) => [sale, saleBalance(sale, paid)])
    : S.bills.map((bill) => [bill, billBalance(bill, paid)]);
}

/**
 * A remainder of exactly `CENT` or less counts as settled, and so does a negative one.
 */
const isOpen = (amount: number): boolean => amount > CENT;

function contactsView(of: Kind): ViewResult {
  const customers = of === 'customer';
  // Gives "customers" or "suppliers". Filter, search and toolbar must use the same key; with one
  // for each kind, the two lists are filtered separately.
  const key = `${of}s`;
  const wanted = fv(key, 'on');
  const balances = contactBals();
  const today = todayISO();
  // Sum of the open amounts past their due date, by party id.
  const overdue = new Map<string, number>();
  // A document without a due date is due on its own date. ISO dates compare correctly as text, and
  // the comparison is strict: what is due today is not late yet.
  for (const [one, open] of openBalances(of))
    if (isOpen(open) && (one.due || one.date) < today) overdue.set(one.ct, r2((overdue.get(one.ct) ?? 0) + open));
  // A contact without an `active` value counts as active. The rows are copies, so that `balance`
  // and `late` never end up in the stored contacts.
  const rows = S.contacts
    .filter(
      (contact) =>
        contact.kind === of &&
        (wanted === 'all' || (contact.active !== false) === (wanted === 'on')) &&
        match(key, contact.code, contact.ar, contact.en, contact.vat, contact.city),
    )
    .map((contact) => ({ ...contact, balance: balances.get(contact.id) ?? 0, late: overdue.get(contact.id) ?? 0 }));
  // The totals in the footer add up the rows shown, so they follow the filter and the search. The
  // footer has one entry for each column, empty ones included: a new column needs one too.
  return {
    acts: newButton(of, customers ? L('عميل جديد', 'New customer') : L('مورد جديد', 'New supplier')),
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
          emptyT: customers ? L('لا يوجد عملاء بعد', 'No customers yet') : L('لا يوجد موردون بعد', 'No suppliers yet'),
          empty: firstRecord(of),
        },
      )}
    `,
  };
}

export interface StatementRow {
  date: string;
  /**
   * Reference of the entry or, where it has none, its number.
   */
  ref: string;
  memo: string;
  /**
   * Debit and credit stay as posted, whoever the party is; only `amount` and `balance` are turned
   * to the party's side.
   */
  dr: number;
  cr: number;
  /** What the line adds to what is owed. */
  amount: number;
  /** What is owed after it. */
  balance: number;
}

export interface Statement {
  /**
   * What was owed before the first row.
   */
  open: number;
  rows: StatementRow[];
  /**
   * The balance of the last row, or `open` when there are no rows.
   */
  close: number;
}

/** A party's running statement: what the customer owes, or what the company owes the supplier. Both dates are inclusive. */
export function statementRows(id: string, from?: string, to?: string): Statement {
  // Lines on both accounts count for either kind, so a supplier's line on the receivables account
  // is in the statement as well.
  const accounts = [role('ar'), role('ap')];
  // Makes what is owed positive for both kinds. A supplier's bill with a credit of 115 gives -1 ×
  // (0 − 115) = 115. An unknown id is treated like a customer.
  const side = contact(id)?.kind === 'supplier' ? -1 : 1;
  const lines: [JournalEntry, JournalLine][] = [];
  // Only the end date limits the search: the lines before `from` are needed for the opening
  // balance.
  eachLine((line, entry) => accounts.includes(line.acc) && lines.push([entry, line]), { ct: id, to });
  // Sorts by date, then by entry number, both as text: on the same day "A-10" comes before "A-9".
  // Lines of one entry keep their order, as the sort is stable.
  const place = (entry: JournalEntry): string => `${entry.date} ${entry.no}`;
  lines.sort(([a], [b]) => (place(a) < place(b) ? -1 : place(a) > place(b) ? 1 : 0));
  // Without `from` nothing comes before, and every line becomes a row.
  const before = lines.filter(([entry]) => from && entry.date < from);
  const open = sum(before, ([, line]) => side * (line.dr - line.cr));
  let balance = open;
  // Cutting off by count works only because the lines are sorted by date, which puts the earlier
  // ones first.
  const rows = lines.slice(before.length).map(([entry, { dr, cr }]) => {
    const amount = r2(side * (dr - cr));
    // Rounded at each step, so that fractions don't build up. For a customer with 100 open, a
    // debit of 50 gives 150 and a credit of 120 then leaves 30.
    balance = r2(balance + amount);
    return { date: entry.date, ref: entry.ref || entry.no, memo: entry.memo, dr, cr, amount, balance };
  });
  return { open, rows, close: balance };
}

/** The table of a statement; the first row carries what stood before. */
export const statementTable = (rows: readonly Omit<StatementRow, 'amount'>[], foot?: readonly Piece[]): Html =>
  tbl(
    [
      { h: L('التاريخ', 'Date'), f: (row) => D(row.date) },
      { h: L('المرجع', 'Ref'), f: (row) => row.ref && html`<span class="num code">${row.ref}</span>` },
      { h: L('البيان', 'Description'), f: (row) => row.memo && html`<bdi>${row.memo}</bdi>` },
      { h: L('مدين', 'Debit'), n: true, f: (row) => !!row.dr && M(row.dr) },
      { h: L('دائن', 'Credit'), n: true, f: (row) => !!row.cr && M(row.cr) },
      { h: L('الرصيد', 'Balance'), n: true, f: (row) => html`<b>${M(row.balance)}</b>` },
    ],
    rows,
    foot && { foot },
  );

function yearToDate(id: string): Html {
  const today = todayISO();
  const from = fyStartFor(today);
  const { open, rows } = statementRows(id, from, today);
  // Stands in for all earlier lines. Its debit and credit of 0 leave those cells empty, so only
  // the balance shows.
  const first = { date: from, ref: '—', memo: L('رصيد افتتاحي', 'Opening balance'), dr: 0, cr: 0, balance: open };
  return statementTable([first, ...rows]);
}

/**
 * Does nothing for an id that no contact has.
 */
function contactCard(id: string): void {
  const c = contact(id);
  if (!c) return;
  const customer = c.kind === 'customer';
  // All documents of the party, settled ones too: the card shows their number and, next to it, how
  // many are open.
  const own = openBalances(c.kind).filter(([one]) => one.ct === id);
  const number = (text: string | undefined): Piece => (text ? html`<span class="num">${text}</span>` : '—');
  // The button carries its action, the kind of document and the party in data attributes. `of`
  // stays empty where the action alone says what to create.
  const button = (action: string, of: string, label: string, classes = ''): Html =>
    html`<button class="btn ${classes}" data-a="${action}" data-k="${of}" data-ct="${id}">${label}</button>`;
  openModal({
    title: nm(c),
    cls: 'wide',
    body: html`
      ${CARD_TOP(c.kind, c)}
      <dl class="facts">
        ${fact(L('الرمز', 'Code'), number(c.code))}
        ${fact(L('الرقم الضريبي', 'VAT no.'), number(c.vat))}
        ${fact(L('الهاتف', 'Phone'), number(c.phone))}
        ${fact(L('العنوان الوطني', 'National address'), html`<bdi>${natAddr(c, P.lang === 'en') || '—'}</bdi>`, 'span2')}
        ${fact(L('مدة السداد', 'Terms'), html`<span class="num">${c.terms ?? 0}</span> ${L('يوم', 'days')}`)}
        ${customer && fact(L('حد الائتمان', 'Credit limit'), c.limit ? M(c.limit) : '—')}
        ${fact(L('الرصيد الحالي', 'Current balance'), html`${M(contactBal(id))} ${cur()}`)}
      </dl>
      ${CARD_PANELS(c.kind, c)}
      ${tabHeading(L('كشف الحساب منذ بداية السنة', 'Statement, year to date'))}
      ${yearToDate(id)}
      <p class="muted">
        ${L('المستندات', 'Documents')} <span class="num">${own.length}</span> · ${L(
          'مفتوحة',
          'open',
        )} <span class="num">${own.filter(([, open]) => isOpen(open)).length}</span>
      </p>
    `,
    foot: html`
      ${CARD_BUTTONS(c.kind, c)}
      ${
        customer
          ? html`
            ${button('newvoucher', 'rcpt', L('سند قبض', 'Receive payment'), 'primary')}
            ${button('newsale', '', L('فاتورة جديدة', 'New invoice'))}
          `
          : html`
            ${button('newvoucher', 'pay', L('سند صرف', 'Pay supplier'), 'primary')}
            ${button('newbill', '', L('فاتورة مورد', 'New bill'))}
          `
      }
      <button class="btn" data-a="medit" data-k="${c.kind}" data-id="${id}">${L('تعديل البيانات', 'Edit details')}</button>
      <span class="sp"></span>
      <button class="btn ghost" data-a="openrep" data-r="stmt" data-ct="${id}">${L('كشف حساب تفصيلي', 'Full statement')}</button>
    `,
  });
}

export function install(): void {
  VIEWS.add({ customers: () => contactsView('customer'), suppliers: () => contactsView('supplier') });
  // The name must match the `click` of the table in `contactsView`.
  ACT.add(null, { ctcard: (element) => contactCard(idOf(element)) });
}
