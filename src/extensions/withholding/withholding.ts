/*
 * Carries withholding tax from the supplier's default through the bill editor into the saved bill,
 * and lists the report. The supplier's category fills the field b_wht, the category fills the rate
 * in b_whtr, and the wrapper of saveBill reads both back when the bill comes from the open editor.
 * The rows under the totals are a preview worked out from the same rate field. Everything is
 * hooked into registries by install, so nothing here takes effect before that call.
 */
import { linesTotal } from '../../documents/lines/line-columns.ts';
import { totalRow } from '../../documents/lines/line-kinds.ts';
import { redrawTotals, totalsHTML } from '../../documents/lines/lines.ts';
import { EDITOR_FIELDS } from '../../documents/places.ts';
import { type Html, html, NONE } from '../../kernel/html.ts';
import { DOC } from '../../kernel/state.ts';
import { L, nm } from '../../kernel/texts.ts';
import { saveBill, whtAcc } from '../../ledger/documents/bills.ts';
import { contact } from '../../ledger/lookups.ts';
import { r2 } from '../../ledger/money.ts';
import type { Bill } from '../../ledger/records.ts';
import { REPORTS } from '../../reports/catalogue.ts';
import { M } from '../../shell/cells.ts';
import { figure, fld, follow, inp, type Option, sel, v, vn } from '../../shell/fields.ts';
import { F, type FieldDescriptor, MASTER } from '../../shell/master-data/master.ts';
import { withStored } from '../../shell/options.ts';
import { ACT, ON } from '../../shell/registries.ts';
import { payableAccount, whtCat, whtCats } from './withholding.rules.ts';
import { install as report } from './withholding-report.ts';

/** Withholding tax on suppliers and in the editor of their bills. */

const none = (): string => L('لا يُستقطع', 'None');

const supplierField = (): FieldDescriptor =>
  F('whtCat', 'ضريبة الاستقطاع الافتراضية', 'Default withholding tax', 'sel', {
    // A function, so the list is built for the company's country when it is asked for, not when
    // the field is made.
    opts: () => whtCats().map((category): Option => [category.key, `${nm(category)} · ${category.rate}%`]),
    ph: none(),
    cls: 'span2',
    // Without categories for the country there is nothing to choose, and the field is hidden.
    show: () => whtCats().length > 0,
  });

/**
 * An empty string leaves the rate field blank when no category is chosen. A key that the country
 * doesn't have gives 0, and 'tech' in SA gives 5.
 */
const rateOf = (key: string | undefined): number | '' => (key ? (whtCat(key)?.rate ?? 0) : '');

function billFields(bill: Readonly<Partial<Bill>>): Html {
  const usual = contact(bill.ct)?.whtCat ?? '';
  // Only a missing category falls back to the supplier's. An empty one means that none was chosen
  // for this bill, and it stays.
  const key = bill.whtCat ?? usual;
  const categories = withStored(
    whtCats().map((category): Option => [category.key, nm(category)]),
    key,
    undefined,
  );
  // The rate stored in the bill wins over the one of its category. Without a category the field is
  // blank, whatever rate is stored.
  const rate = key ? (bill.whtRate ?? rateOf(key)) : '';
  return html`
    ${fld(L('ضريبة الاستقطاع', 'Withholding tax'), sel('b_wht', categories, key, { ph: none(), on: 'billwht', follows: key === usual }), 'span2')}
    ${fld(L('نسبة الاستقطاع %', 'Withholding rate %'), inp('b_whtr', rate, { type: 'number', max: 100, on: 'billwhtr', follows: rate === rateOf(key) }))}
  `;
}

/** The category follows the supplier, and the rate the category. */
function supplierChosen(supplierId: string): void {
  follow('b_wht', contact(supplierId)?.whtCat);
  // Reads the category from the field after the line above has updated it, not from the supplier,
  // so the rate fits the category that is shown. The totals come last because they read the rate.
  follow('b_whtr', rateOf(v('b_wht')));
  redrawTotals();
}

/** What the supplier gets, under the totals of a bill. */
function withheldRows(): Html {
  if (DOC?.lk !== 'bill') return NONE;
  const field = document.getElementById('b_whtr') as HTMLInputElement | null;
  // Uses the rate as it is being typed. Without the field in the page, the document's stored rate
  // counts.
  const rate = field ? figure(field.value) : ((DOC as Partial<Bill>).whtRate ?? 0);
  const { net, total } = linesTotal(DOC.lines);
  // Withheld from the net, but taken off the total: 1,000 net and 1,150 in total at 5% give 50
  // withheld and 1,100 due to the supplier.
  const withheld = r2((net * rate) / 100);
  if (!withheld) return NONE;
  return html`
    ${totalRow(L('ضريبة الاستقطاع', 'Withholding tax'), M(-withheld))}
    ${totalRow(L('المستحق للمورد', 'Due to the supplier'), M(total - withheld), true)}
  `;
}

/** Whether the bill comes from the open editor. Other bills keep what they carry. */
const isEdited = ({ ct }: Pick<Bill, 'ct'>): boolean => !!document.getElementById('b_wht') && ct === v('b_ct');

function enteredTax(): Pick<Bill, 'whtCat' | 'whtRate'> {
  const key = v('b_wht');
  // Keeps the rate between 0 and 100, so 120 is saved as 100. Without a category it is 0, even if
  // a rate is still in the field.
  return { whtCat: key, whtRate: key ? Math.min(100, Math.max(0, vn('b_whtr'))) : 0 };
}

/** What is usually withheld from a supplier's bills. */
function usuallyWithheld(supplierId: string): Pick<Bill, 'whtCat' | 'whtRate'> {
  const { whtCat: key = '' } = contact(supplierId) ?? {};
  // Turns the blank that rateOf gives for no category into 0, since a bill stores a number.
  return { whtCat: key, whtRate: rateOf(key) || 0 };
}

export function install(): void {
  whtAcc.wrap('withholding', () => payableAccount);
  MASTER.supplier.fields.wrap('withholding', (earlier) => () => [...earlier(), supplierField()]);
  // Other kinds of documents, and countries without categories, get no fields. Then b_wht isn't in
  // the page, and isEdited is false.
  EDITOR_FIELDS.add('withholding', (kind, record) =>
    kind === 'bill' && whtCats().length ? billFields(record as Partial<Bill>) : undefined,
  );
  saveBill.wrap('withholding', (earlier) => (bill) => {
    // A bill from a document that was read has no editor.
    const tax = isEdited(bill) ? enteredTax() : bill.aiDoc && usuallyWithheld(bill.ct);
    // The tax is spread last and replaces what the bill carried. For a bill that is neither edited
    // nor read from a document, nothing is spread and its own values stay.
    return earlier({ ...bill, ...tax });
  });
  totalsHTML.wrap('withholding', (earlier) => () => html`${earlier()}${withheldRows()}`);
  ON.add({
    billwht(field) {
      follow('b_whtr', rateOf(field.value));
      redrawTotals();
    },
    billwhtr: redrawTotals,
  });
  // The earlier handler runs first, so the withholding fields and totals are updated on top of
  // what it has done.
  ON.wrap('billct', 'withholding', (earlier) => (field, argument, kind) => {
    earlier(field, argument, kind);
    supplierChosen(field.value);
  });
  // A goods receipt brings its supplier.
  ACT.wrap('loadgrn', 'withholding', (earlier) => (button, event) => {
    // Has to be read before the earlier action, which may change the supplier. If the supplier
    // stays the same, the category and rate in the editor are left alone.
    const before = v('b_ct');
    earlier(button, event);
    if (v('b_ct') !== before) supplierChosen(v('b_ct'));
  });
  REPORTS.push({
    id: 'wht',
    ar: 'ضريبة الاستقطاع',
    en: 'Withholding tax',
    noteAr: 'المبالغ المستقطعة من فواتير الموردين حسب الفترة',
    noteEn: 'Tax withheld from supplier bills by period',
    ic: 'percent',
  });
  report();
}
