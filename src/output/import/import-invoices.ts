/*
 * Turns a list of unpaid customer and supplier invoices into opening sales and bills, one document
 * for each row posted. The check prepares its lookups once and returns a function that validates
 * one row at a time and replaces the party's text with its id. Party id and invoice number
 * together identify an invoice, both within the file and against earlier imports. Totals and
 * posting work on the checked rows, where one flag decides between sale and bill.
 */
import { html } from '../../kernel/html.ts';
import { S } from '../../kernel/state.ts';
import { fail, L, nm } from '../../kernel/texts.ts';
import { approveBill, saveBill } from '../../ledger/documents/bills.ts';
import { issueSale, saveSale } from '../../ledger/documents/sales.ts';
import { role } from '../../ledger/lookups.ts';
import { r2, sum } from '../../ledger/money.ts';
import type { Bill, Contact, Sale } from '../../ledger/records.ts';
import { M } from '../../shell/cells.ts';
import { gate } from '../../tenancy/approvals.ts';
import { contactsOf } from './import-contacts.ts';
import { eachRow, type ImportedRow, importTemplate } from './import-kind.ts';

/**
 * Merges into the ledger's own interfaces at compile time. The import stores the file's invoice
 * number in this field and reads it back to recognise earlier imports.
 */
declare module '../../ledger/records.ts' {
  interface Sale {
    /** The document's number in another system: the customer's, the store's or the previous software's. */
    ref?: string;
  }
  interface Bill {
    ref?: string;
  }
}

interface OpenInvoice extends ImportedRow {
  supplier: boolean;
  ct: string;
  no: string;
  date: string;
  due: string;
  amount: number;
}

/** Party ids by code, VAT number and name. */
function partiesByName(kind: Contact['kind']): Map<string, string> {
  // The first party to claim a name keeps it. Empty names are left out, so an empty party cell
  // finds nobody and the row is refused.
  const names = new Map<string, string>();
  for (const party of contactsOf(kind))
    for (const name of [party.code, party.vat, nm(party)]) if (name && !names.has(name)) names.set(name, party.id);
  return names;
}

/** Opening documents imported before, by party and number. A cancelled bill can be imported again. */
const openingOf = (documents: readonly (Sale | Bill)[]): Set<string> =>
  new Set(
    documents.filter(({ opening, status }) => opening && status !== 'void').map((document) => `${document.ct} ${document.ref}`),
  );

export const invoicesImport = importTemplate<OpenInvoice>({
  ar: 'الفواتير المفتوحة',
  en: 'Open invoices',
  ic: 'doc',
  d: [
    'أرصدة العملاء والموردين فاتورةً فاتورة، لتعمل أعمار الديون والتحصيل من أول يوم.',
    'Customer and supplier balances invoice by invoice, so ageing and collections work from day one.',
  ],
  right: 'gl.create',
  cols: [
    { key: 'kind', ar: 'النوع (عميل/مورد)', en: 'type', required: true, words: ['عميل', 'مورد'] },
    { key: 'party', ar: 'رمز الطرف', en: 'party', required: true },
    { key: 'no', ar: 'رقم الفاتورة', en: 'invoice_no', required: true },
    { key: 'date', ar: 'التاريخ', en: 'date', required: true },
    { key: 'due', ar: 'الاستحقاق', en: 'due' },
    { key: 'amt', ar: 'المبلغ المتبقي', en: 'amount', required: true },
  ],
  ex: [
    ['عميل', 'C-101', 'INV-2291', '2026-11-02', '2026-12-02', '18400'],
    ['مورد', 'S-101', 'NR/774', '2026-11-18', '2027-01-02', '9200'],
  ],
  // The lookups are built once for each check, while the set of seen invoices grows from row to
  // row.
  check() {
    const parties = { customer: partiesByName('customer'), supplier: partiesByName('supplier') };
    const imported = { customer: openingOf(S.sales), supplier: openingOf(S.bills) };
    const seen = new Set<string>();
    return (row) => {
      // A cell without one of these words, even an empty one, makes the row a customer's.
      const supplier = /مورد|supplier|vendor/i.test(row.text('kind'));
      const side = supplier ? 'supplier' : 'customer';
      const [party, no, date] = [row.text('party'), row.text('no'), row.date('date')];
      const ct =
        parties[side].get(party) ??
        (supplier
          ? fail(`المورد غير موجود: ${party}`, `Supplier not found: ${party}`)
          : fail(`العميل غير موجود: ${party}`, `Customer not found: ${party}`));
      if (!no) fail('رقم الفاتورة مطلوب', 'Invoice number required');
      if (!date) fail('التاريخ غير صحيح', 'Invalid date');
      // An amount that can't be read counts as 0 and is refused with the negative ones.
      const amount = row.amount('amt') ?? 0;
      if (amount <= 0) fail('المبلغ يجب أن يكون أكبر من صفر', 'Amount must be above zero');
      // Must be built exactly like the keys in openingOf, or documents imported before would not
      // be found.
      const invoice = `${ct} ${no}`;
      const repeated = seen.has(invoice);
      seen.add(invoice);
      // A due date that is missing or doesn't exist falls back to the invoice date: dated
      // 2026-11-02 without one, the invoice is due that same day.
      return {
        supplier,
        ct,
        no,
        date,
        due: row.date('due') || date,
        amount,
        ...(imported[side].has(invoice) && { skip: L('مستوردة من قبل', 'Already imported') }),
        // The same invoice may be listed in two parts, so this is only a warning.
        ...(repeated && { warn: L('مكرر في الملف', 'Repeated in the file') }),
      };
    };
  },
  totals(rows) {
    const of = (supplier: boolean): number => sum(rows, (row) => (row.supplier === supplier ? row.amount : 0));
    return html`
      <div class="note">
        ${L('على العملاء', 'Customers owe')} ${M(of(false))} · ${L('للموردين', 'Owed to suppliers')} ${M(of(true))}
      </div>
    `;
  },
  post(rows) {
    const acc = role('opening');
    // The number is saved as ref together with the opening flag. A later check needs both to mark
    // the row as already imported.
    eachRow(rows, ({ supplier, ct, no, date, due, amount }) => {
      const desc = L(`رصيد افتتاحي - فاتورة ${no}`, `Opening balance - invoice ${no}`);
      const document = { ct, date, due, ref: no, opening: true, lines: [{ desc, qty: 1, price: r2(amount), tax: 'O', acc }] };
      if (supplier) {
        const bill = saveBill({ ...document, supRef: no });
        // Approval needs the id of a saved bill, so saving comes first. It is passed as a
        // callback, which leaves it to gate when to run it.
        gate('bills', bill, desc, () => approveBill(bill.id));
      } else {
        const sale = saveSale({ ...document, notes: L('رصيد افتتاحي', 'Opening balance') });
        gate('sales', sale, desc, () => issueSale(sale.id));
      }
    });
  },
});
