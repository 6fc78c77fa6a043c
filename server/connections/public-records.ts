/*
 * Converts stored records to the objects that the API returns and that webhook events carry as
 * `data`. Invoices and bills share `documentOut` and `lineOut`, and then add their own party and
 * reference. Internal ids of items, contacts and documents are looked up in the given books and
 * replaced by codes or numbers. Fields are listed by hand, so a new field in the books stays
 * private until it is added here.
 */
import { dueOf } from '../../src/ledger/balances/party-accounts.ts';
import type { Books } from '../../src/ledger/books.ts';
import { docTotals } from '../../src/ledger/posting/lines.ts';
import type { Account, Bill, BillLine, CompanyData, Contact, Item, Sale, SaleLine, Voucher } from '../../src/ledger/records.ts';

/**
 * The records of the API. Other programs rely on their fields, so names and meanings must not change, even if the books
 * do. Needs the company's settings in `S`.
 */

const lineOut = (line: Readonly<SaleLine | BillLine>, books: Books) => ({
  ...(line.item && { item: books.find('items', line.item)?.code }),
  desc: line.desc,
  qty: line.qty,
  price: line.price,
  disc: line.disc ?? 0,
  tax: line.tax,
  account: line.acc,
});

/**
 * The totals and the due date are worked out at each call, from `docTotals` and `dueOf`.
 */
function documentOut(document: Readonly<Sale | Bill>, books: Books) {
  const { net, vat, total } = docTotals(document);
  return {
    id: document.id,
    no: document.no,
    status: document.status as string,
    date: document.date,
    due: dueOf(document),
    currency: books.settings.currency,
    net,
    vat,
    total,
    lines: document.lines.map((line) => lineOut(line, books)),
    notes: document.notes ?? '',
  };
}

/**
 * Also used for credit notes in webhooks. `invoice` is present only when `orig` is set.
 */
export const invoiceOut = (sale: Readonly<Sale>, books: Books) => ({
  ...documentOut(sale, books),
  customer: books.find('contacts', sale.ct)?.code ?? '',
  ext: sale.ext ?? '',
  ...(sale.orig && { invoice: books.find('sales', sale.orig)?.no }),
});

export const billOut = (bill: Readonly<Bill>, books: Books) => ({
  ...documentOut(bill, books),
  supplier: books.find('contacts', bill.ct)?.code ?? '',
  ref: bill.supRef ?? '',
});

/**
 * An allocation may point to a sale or a bill, so both are tried.
 */
export const voucherOut = (voucher: Readonly<Voucher>, books: Books) => ({
  id: voucher.id,
  no: voucher.no,
  date: voucher.date,
  amount: voucher.amount,
  currency: books.settings.currency,
  account: voucher.method,
  contact: books.find('contacts', voucher.ct ?? '')?.code ?? '',
  documents: (voucher.alloc ?? []).map(({ doc, amt }) => ({
    no: (books.find('sales', doc) ?? books.find('bills', doc))?.no ?? '',
    amount: amt,
  })),
  ref: voucher.ref ?? '',
  memo: voucher.memo ?? '',
});

/**
 * Only an explicit `false` makes a contact inactive; a missing value counts as active.
 */
export const contactOut = (contact: Readonly<Contact>) => ({
  id: contact.id,
  code: contact.code,
  kind: contact.kind,
  ar: contact.ar,
  en: contact.en,
  vat: contact.vat ?? '',
  phone: contact.phone ?? '',
  email: contact.email ?? '',
  active: contact.active !== false,
});

/**
 * An item without a price shows 0 here, while `lineOf` refuses a line that finds no price.
 */
export const itemOut = (item: Readonly<Item>) => ({
  id: item.id,
  code: item.code,
  type: item.type,
  ar: item.ar,
  en: item.en,
  unit: item.unit ?? '',
  price: item.price ?? 0,
  tax: item.tax ?? 'S',
  active: item.active !== false,
});

export const accountOut = ({ code, parent, type, ar, en, postable, active }: Readonly<Account>) => ({
  code,
  parent,
  type,
  ar,
  en,
  postable,
  active,
});

/**
 * The id is passed separately because the settings don't hold it.
 */
export const companyOut = (id: string, { company, currency, taxes }: CompanyData['settings']) => ({
  id,
  ar: company.ar,
  en: company.en,
  vat: company.vat,
  cr: company.cr,
  country: company.country,
  currency,
  taxes: taxes.map(({ code, ar, en, rate, buy }) => ({ code, ar, en, rate, purchases: !!buy })),
});
