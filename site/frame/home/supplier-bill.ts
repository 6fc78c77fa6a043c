/*
 * Follows one sample purchase through four sheets: the bill, the lines read from it, the journal
 * entry and the VAT return. The sheets take their amounts from the same few constants and the
 * Saudi VAT rate, so they agree with each other when an amount or the rate changes. All of it is
 * calculated and rendered once, on import.
 */
import { type Html, html } from '../../../src/kernel/html.ts';
import { CTY } from '../../../src/ledger/countries.ts';
import { heading, ledger, words } from './ledger.ts';

/** One supplier bill in four steps, from its photograph to the VAT return. */

const RATE = CTY['SA']?.vat ?? 0;
/**
 * The rate is a percentage: at 15, the net of 19,000 bears 2,850 of tax. If there is no Saudi
 * profile, the rate is 0 and so is the tax.
 */
const taxOn = (amount: number): number => (amount * RATE) / 100;

/**
 * The first two are the lines of the bill, before VAT; the third stands for the quarter's other
 * purchases and is used in the return alone.
 */
const [GOODS, DELIVERY, OTHER_BILLS] = [18_400, 600, 842_600];
const NET = GOODS + DELIVERY;
const TAX = taxOn(NET);

/**
 * The order has to match that of the four sheets in supplierBill: the buttons carry no key, so a
 * step and its sheet are paired by position.
 */
const STEPS = [
  ['تصوّرها', 'You photograph it', 'من الجوال، أو ترفعها ملف PDF.', 'From your phone, or you upload the PDF.'],
  [
    'يقرأ بنودها',
    'Its lines are read',
    'المورد والتاريخ والمبالغ، وأنت تراجعها.',
    'Supplier, date and amounts, for you to check.',
  ],
  ['يُكتب القيد', 'The entry is written', 'بعد اعتمادك، لا قبله.', 'After you approve it, not before.'],
  ['تدخل الإقرار', 'It reaches the return', 'في خانة مشتريات الربع نفسه.', 'Among the purchases of the same quarter.'],
] as const;

const sheet = (title: Html, remark: Html, content: Html): Html => html`
  <article class="sheet">
    <header>
      <h3>${title}</h3>
      <p>${remark}</p>
    </header>
    ${content}
  </article>
`;

/**
 * The invoice number, and on later sheets the date, are written out by hand on each sheet. Change
 * them together, and keep the date within the quarter named by the return.
 */
const bill = sheet(
  words('مؤسسة ركن التبريد', 'Rukn Cooling Est.'),
  html`${words('فاتورة ضريبية', 'Tax invoice')} <span class="num">7741</span>`,
  ledger({
    rows: [
      [words('ضاغط تبريد 5 حصان × 4', '5 hp compressor × 4'), GOODS],
      [words('توصيل', 'Delivery'), DELIVERY],
      [html`${words('ضريبة', 'VAT')} ${RATE}%`, TAX],
    ],
    total: [words('الإجمالي', 'Total'), NET + TAX],
  }),
);

/**
 * The value arrives as finished text, since nothing is formatted here. The default classes are for
 * figures; the supplier's name passes 'read' to leave out 'num'.
 */
const read = (ar: string, en: string, value: Html | string, name = 'num read'): Html => html`
  <tr>
    <td class="muted">${words(ar, en)}</td>
    <td><span class="${name}">${value}</span></td>
  </tr>
`;

const readLines = sheet(
  words('ما قُرئ من الصورة', 'Read from the picture'),
  words('راجِع ثم اعتمد', 'Check, then approve'),
  html`
    <table class="led">
      <tbody>
        ${read('المورد', 'Supplier', words('مؤسسة ركن التبريد', 'Rukn Cooling Est.'), 'read')}
        ${read('رقم الفاتورة', 'Invoice no.', '7741')}
        ${read('التاريخ', 'Date', '2026-09-14')}
        ${read('قبل الضريبة', 'Before VAT', NET.toLocaleString('en-US', { minimumFractionDigits: 2 }))}
        ${read('الضريبة', 'VAT', TAX.toLocaleString('en-US', { minimumFractionDigits: 2 }))}
      </tbody>
    </table>
  `,
);

/**
 * The debits, net and tax, equal the single credit to the supplier: at 15%, 19,000 + 2,850 =
 * 21,850. A null keeps the unused side as an empty amount cell.
 */
const entry = sheet(
  html`${words('قيد يومية', 'Journal entry')} <span class="num">JV-00352</span>`,
  html`<span class="num">2026-09-14</span>`,
  ledger({
    head: [
      ['الحساب', 'Account'],
      ['مدين', 'Debit'],
      ['دائن', 'Credit'],
    ],
    rows: [
      [words('المخزون', 'Inventory'), NET, null],
      [words('ضريبة المدخلات', 'VAT input'), TAX, null],
      [words('الموردون', 'Suppliers'), null, NET + TAX],
    ],
    total: [words('الإجمالي', 'Total'), NET + TAX, NET + TAX],
  }),
);

/**
 * The totals add this bill to the others: 842,600 + 19,000 = 861,600, and at 15% the tax is
 * 126,390 + 2,850 = 129,240.
 */
const taxReturn = sheet(
  words('إقرار الربع الثالث 2026', 'VAT return, Q3 2026'),
  words('المشتريات', 'Purchases'),
  ledger({
    head: [
      ['البند', 'Item'],
      ['المبلغ', 'Amount'],
      ['الضريبة', 'VAT'],
    ],
    rows: [
      [words('فواتير أخرى في الربع', 'Other bills of the quarter'), OTHER_BILLS, taxOn(OTHER_BILLS)],
      [html`<span class="read">${words('فاتورة', 'Bill')} <span class="num">7741</span></span>`, NET, TAX],
    ],
    total: [words('مشتريات بالنسبة الأساسية', 'Standard-rated purchases'), OTHER_BILLS + NET, taxOn(OTHER_BILLS) + TAX],
  }),
);

export const supplierBill = html`
  <section class="sec in-w" id="ai">
    <div class="two wide">
      ${heading(
        ['فاتورة مورد واحدة، حتى الإقرار الضريبي', 'One supplier bill, all the way to the VAT return'],
        ['تدخل المبالغ مرة واحدة، وما بعدها يكتبه النظام.', 'The amounts are entered once. The rest is written by the system.'],
      )}
      <div class="kv" data-p="all">
        <div class="kv-steps">
          ${STEPS.map(
            ([ar, en, arText, enText]) => html`
              <button type="button">
                <b>${words(ar, en)}</b>
                <small>${words(arText, enText)}</small>
              </button>
            `,
          )}
        </div>
        <div class="kv-desk">${[bill, readLines, entry, taxReturn]}</div>
      </div>
    </div>
  </section>
`;
