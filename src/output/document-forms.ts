/*
 * Turns a sale, voucher, bill, stock document or journal entry into a `Form`: title, number,
 * stamp, body and signatures. Each form function takes an id, looks the record up through `found`,
 * which refuses a missing one, and builds the body from the shared boxes and tables of form.ts.
 * Nothing is written to the books here; line and tax amounts are worked out again from the lines,
 * while some totals are printed as stored on the document. `install` registers the forms by kind,
 * together with a block that repeats the totals of a sale or bill in its own currency. Optional
 * modules can add tracking details and a signed handover to stock documents.
 */
import { fxTotals } from '../documents/currencies.ts';
import { sourceOf } from '../documents/entry-source.ts';
import { type Html, html, NONE, type Piece } from '../kernel/html.ts';
import { optional } from '../kernel/operation.ts';
import { P } from '../kernel/state.ts';
import { fail, L, nm } from '../kernel/texts.ts';
import { ctyP } from '../ledger/countries.ts';
import { isFx } from '../ledger/exchange.ts';
import { docTotals, lineCalc, withRates } from '../ledger/lines.ts';
import { acc, accLabel, bill, contact, entry, item, project, sale, stockDoc, voucher, wh } from '../ledger/lookups.ts';
import { fmt, r4, sum } from '../ledger/money.ts';
import type { Sale, StockDoc, StockDocLine, StockKind } from '../ledger/records.ts';
import { saleBalance } from '../ledger/sales.ts';
import { countedValue } from '../ledger/stock.ts';
import { zatcaTLV } from '../ledger/tax-qr.ts';
import { cur, M, Q } from '../shell/cells.ts';
import {
  bl,
  boxes,
  docPeople,
  FORM_BLOCKS,
  FORMS,
  type Form,
  latin,
  linesTable,
  partyBox,
  pfBox,
  pfDate,
  type Signature,
  typed,
  wordsBox,
} from './form.ts';
import { qrImage } from './qr.ts';

/** The printed forms of invoices, vouchers, bills, stock documents and journal entries. */

/** What modules print of a line of a stock document under its item: lot, bins, serial numbers. */
export const trkTxtP = optional<[line: StockDocLine], Html>('trkTxtP');

/** The signed handover of a stock document, with the two signatures that take the place of the last two. */
export const handoverPF = optional<[doc: StockDoc], { block: Html; sig: readonly Signature[] }>('handoverPF');

/**
 * `fail` doesn't return, so what comes out is a record for certain and the forms can read its
 * fields without further checks.
 */
const found = <T>(record: T | undefined): T => record ?? fail('المستند غير موجود', 'Document not found');

/**
 * These texts are functions, not constants, so that the language is chosen when a form is drawn
 * and not once when the module loads.
 */
const DRAFT = (): string => L('مسودة', 'DRAFT');
const CANCELLED = (): string => L('ملغى', 'CANCELLED');
const TOTAL = (): string => L('الإجمالي', 'Total');

/** The number under the title and the name of the file; a draft has no number. */
const numbered = ({ no }: { no: string }): Pick<Form, 'no' | 'name'> => ({ no: no ? latin(no) : DRAFT(), name: no || 'draft' });

/**
 * Gives an empty text when there is no code, so a lookup that finds nothing leaves its cell or box
 * blank instead of printing "undefined".
 */
const code = (text: string | undefined): Piece => (text ? latin(text) : '');
const account = (accCode: string): Html => html`${latin(accCode)} · ${nm(acc(accCode))}`;

/** A row of the totals, and the last one, which counts. */
const sumRow = (ar: string, en: string, amount: number): Html => html`
  <div>
    <dt>${bl(ar, en)}</dt>
    <dd>${M(amount)}</dd>
  </div>
`;
/**
 * Names the company's currency beside the amount. A document in another currency still ends in the
 * company's currency here; its own amounts come from `currencyBlock`.
 */
const grandRow = (amount: number): Html => html`
  <div class="grand">
    <dt>${TOTAL()} ${latin(cur())}</dt>
    <dd>${M(amount)}</dd>
  </div>
`;

const note = (text: Piece): Html => html`<div class="pf-note">${text}</div>`;

/** A text of several lines as it was typed, each in its own direction. */
const asTyped = (text = ''): Piece => text && text.split('\n').map((line) => html`<p>${typed(line) || '\u00A0'}</p>`);

/**
 * The order of the tests matters. A credit note keeps its title whatever the country or customer.
 * Without VAT in the country the plain title is used, even for a customer with a VAT number. Only
 * after that does the customer decide: with a VAT number it is a tax invoice, without one, or
 * without a customer at all, a simplified one.
 */
function saleTitle(d: Sale): Form['t'] {
  if (d.kind === 'cn') return ['إشعار دائن', 'Credit Note'];
  if (!ctyP().vat) return ['فاتورة', 'Invoice'];
  return contact(d.ct)?.vat ? ['فاتورة ضريبية', 'Tax Invoice'] : ['فاتورة ضريبية مبسطة', 'Simplified Tax Invoice'];
}

/**
 * `screen` adds what is meant for the user and not for the customer: the balance due and the item
 * codes under the descriptions. Both must stay behind that flag, or they would appear on the
 * printed invoice.
 */
function saleForm(id: string, screen: boolean): Form {
  const d = found(sale(id));
  // Whatever is not issued counts as a draft here: it is stamped, and the place of the QR code
  // shows the word for draft, so no code is made for an invoice that may still change.
  const issued = d.status === 'issued';
  const total = docTotals(d);
  const { prepared, approved } = docPeople(d);
  // False unless an issued invoice is shown on screen, and false leaves the row out. Credit notes
  // get no balance; they show the original invoice where an invoice shows its due date.
  const balance = screen && issued && d.kind === 'inv' && sumRow('المتبقي', 'Balance due', saleBalance(d));
  // The totals come from `docTotals` and the rows from `lineCalc`, both on the same lines. The
  // rate column needs `withRates`, which is why the lines pass through it first. A discount of 0
  // drops its row in the totals and shows as a dash in the table.
  return {
    t: saleTitle(d),
    ...numbered(d),
    stamp: !issued && DRAFT(),
    body: html`
      ${boxes(
        partyBox(contact(d.ct), 'العميل', 'Customer') || pfBox(bl('العميل', 'Customer'), '', 'wide'),
        pfBox(bl('تاريخ الإصدار', 'Issue date'), pfDate(d.date)),
        d.kind === 'cn'
          ? pfBox(bl('الفاتورة الأصلية', 'Original invoice'), code(sale(d.orig)?.no))
          : pfBox(bl('تاريخ الاستحقاق', 'Due date'), pfDate(d.due)),
        d.proj && pfBox(bl('المشروع', 'Project'), nm(project(d.proj))),
        d.ref && pfBox(bl('مرجع العميل', 'Customer ref'), code(d.ref)),
      )}
      ${linesTable(
        [
          ['#', ''],
          ['الوصف', 'Description'],
          ['الكمية', 'Qty', true],
          ['السعر', 'Unit price', true],
          ['الخصم', 'Discount', true],
          ['النسبة', 'Rate', true],
          ['الضريبة', 'VAT', true],
          ['الإجمالي', 'Total', true],
        ],
        withRates(d.lines).map((line, i) => {
          const one = lineCalc(line);
          return [
            latin(i + 1),
            html`
              ${typed((P.lang === 'en' && line.descEn) || line.desc)}
              ${screen && line.item && html`<small>${latin(item(line.item)?.code)}</small>`}
            `,
            Q(line.qty),
            M(line.price),
            one.disc ? M(one.disc) : '—',
            latin(`${line.rate}%`),
            M(one.vat),
            M(one.total),
          ];
        }),
      )}
      <div class="pf-tot">
        ${ctyP().qr && html`<div class="pf-qr">${issued ? qrImage(zatcaTLV(d)) : L('مسودة', 'Draft')}</div>`}
        ${d.uuid && html`<p class="pf-id">${latin(`UUID: ${d.uuid}`)}${latin(`ICV: ${d.icv}`)}</p>`}
        <dl class="pf-sum">
          ${sumRow('الإجمالي غير شامل الضريبة', 'Total excl. VAT', total.net)}
          ${total.disc !== 0 && sumRow('الخصم', 'Discount', total.disc)}
          ${sumRow('ضريبة القيمة المضافة', 'VAT', total.vat)}
          ${grandRow(total.total)}
          ${balance}
        </dl>
      </div>
      ${wordsBox(total.total)}
      ${d.notes && note(asTyped(d.notes))}
    `,
    sig: [
      ['أعدّه', 'Prepared by', prepared],
      ['اعتمده', 'Approved by', approved],
      ['ختم الشركة', 'Company stamp'],
      ['استلمه العميل', 'Received by customer'],
    ],
  };
}

/**
 * One form serves both directions of payment. `receipt` switches the title, the wording of the
 * party box, the last signature and where the settled documents are looked up.
 */
function voucherForm(id: string): Form {
  const d = found(voucher(id));
  const receipt = d.kind === 'rcpt';
  const { prepared, approved } = docPeople(d);
  const lines = d.lines ?? [];
  // A voucher is split only when it names no contact and has more than one line. With three lines
  // and no payee, the party box says "Several lines" and a table lists the accounts; with a single
  // line the box shows the counter account and there is no table. A payee, if entered, takes
  // precedence in the box, but the table is still printed.
  const several = !d.ct && lines.length > 1;
  // A receipt settles sales and a payment settles bills, so each id is looked up in only one of
  // the two. If a settled document isn't found, its number, date and total stay blank, but the
  // amount applied is still printed and counted. The total of this table is the sum of the parts,
  // not the amount of the voucher.
  const settles = d.alloc ?? [];
  return {
    t: receipt ? ['سند قبض', 'Receipt Voucher'] : ['سند صرف', 'Payment Voucher'],
    ...numbered(d),
    stamp: d.status === 'cancelled' && CANCELLED(),
    body: html`
      ${boxes(
        pfBox(bl('التاريخ', 'Date'), pfDate(d.date)),
        pfBox(
          receipt ? bl('استلمنا من', 'Received from') : bl('صرفنا إلى', 'Paid to'),
          nm(contact(d.ct)) || d.payee || (several ? L('بنود متعددة', 'Several lines') : accLabel(d.counterAcc ?? '')),
          'wide',
        ),
        pfBox(bl('طريقة الدفع', 'Payment method'), nm(acc(d.method))),
        pfBox(bl('رقم الشيك / المرجع', 'Cheque / ref'), code(d.ref)),
        pfBox(bl('المبلغ', `Amount ${cur()}`), html`<b class="amt">${M(d.amount)}</b>`),
      )}
      ${wordsBox(d.amount)}
      ${d.memo && boxes(pfBox(bl('وذلك عن', 'Being'), asTyped(d.memo), 'full'))}
      ${
        several &&
        linesTable(
          [
            ['#', ''],
            ['الحساب', 'Account'],
            ['البيان', 'Note'],
            ['المشروع', 'Project'],
            ['المبلغ', 'Amount', true],
          ],
          lines.map((line, i) => [latin(i + 1), account(line.acc), line.memo, code(project(line.proj)?.code), M(line.amt)]),
          ['', TOTAL(), '', '', M(d.amount)],
        )
      }
      ${
        settles.length > 0 &&
        html`
          <h2>${L('الفواتير المسددة', 'Documents settled')}</h2>
          ${linesTable(
            [
              ['المستند', 'Document'],
              ['التاريخ', 'Date'],
              ['قيمة المستند', 'Doc total', true],
              ['المبلغ المسدد', 'Amount applied', true],
            ],
            settles.map((part) => {
              const settled = receipt ? sale(part.doc) : bill(part.doc);
              return [code(settled?.no), settled && pfDate(settled.date), settled && M(docTotals(settled).total), M(part.amt)];
            }),
            ['', TOTAL(), '', M(sum(settles, (part) => part.amt))],
          )}
        `
      }
      ${!!d.fee && note(html`${L('رسوم بنكية', 'Bank fee')}: ${M(d.fee)}`)}
    `,
    sig: [
      ['المحاسب', 'Accountant', prepared],
      ['المدير المالي', 'Finance manager', approved],
      ['أمين الصندوق', 'Cashier'],
      receipt ? ['المُسلِّم', 'Paid by'] : ['المستلم', 'Received by'],
    ],
  };
}

/**
 * Unlike the sales invoice, this form has no screen variant, QR code or discount column. It shows
 * the account of each line and marks lines that are bought as fixed assets.
 */
function billForm(id: string): Form {
  const d = found(bill(id));
  const total = docTotals(d);
  const { prepared, approved } = docPeople(d);
  // A draft and a void bill get different stamps; in any other state the condition ends in false
  // and there is no stamp. The supplier's own invoice number stands in a box of its own, apart
  // from the bill's number under the title.
  return {
    t: ['فاتورة مورد', 'Supplier Bill'],
    ...numbered(d),
    stamp: d.status === 'draft' ? DRAFT() : d.status === 'void' && L('ملغاة', 'CANCELLED'),
    body: html`
      ${boxes(
        partyBox(contact(d.ct), 'المورد', 'Supplier'),
        pfBox(bl('رقم فاتورة المورد', 'Supplier invoice no.'), code(d.supRef)),
        pfBox(bl('التاريخ', 'Date'), pfDate(d.date)),
        pfBox(bl('الاستحقاق', 'Due'), pfDate(d.due)),
        d.grn && pfBox(bl('سند الاستلام', 'Goods receipt'), code(stockDoc(d.grn)?.no)),
      )}
      ${linesTable(
        [
          ['#', ''],
          ['الوصف', 'Description'],
          ['الحساب', 'Account'],
          ['الكمية', 'Qty', true],
          ['السعر', 'Price', true],
          ['الضريبة', 'VAT', true],
          ['الإجمالي', 'Total', true],
        ],
        d.lines.map((line, i) => {
          const one = lineCalc(line);
          return [
            latin(i + 1),
            html`${typed(line.desc)}${line.asset && html` <b>(${L('أصل ثابت', 'Fixed asset')})</b>`}`,
            account(line.acc),
            Q(line.qty),
            M(line.price),
            M(one.vat),
            M(one.total),
          ];
        }),
      )}
      <div class="pf-tot">
        <dl class="pf-sum">
          ${sumRow('قبل الضريبة', 'Net', total.net)}
          ${sumRow('الضريبة', 'VAT', total.vat)}
          ${grandRow(total.total)}
        </dl>
      </div>
      ${wordsBox(total.total)}
    `,
    sig: [
      ['أعدّه', 'Prepared by', prepared],
      ['راجعه', 'Reviewed by'],
      ['اعتمده', 'Approved by', approved],
      ['المدير المالي', 'Finance manager'],
    ],
  };
}

/**
 * The `Record` type demands a title for each stock kind, so adding a kind without one doesn't
 * compile.
 */
const STOCK_TITLES: Record<StockKind, Form['t']> = {
  grn: ['سند استلام بضاعة', 'Goods Receipt Note'],
  dn: ['سند تسليم بضاعة', 'Delivery Note'],
  trn: ['سند تحويل مخزني', 'Stock Transfer'],
  adj: ['سند تسوية مخزون', 'Stock Adjustment'],
};

/**
 * The order counts: a handover replaces the last two signatures in `stockForm`. The storekeeper or
 * preparer must therefore stay among the first two, or that name would be lost. On a goods receipt
 * the approver stands last and gives way to the handover.
 */
function stockSignatures(d: StockDoc): readonly Signature[] {
  const { prepared, approved } = docPeople(d);
  if (d.kind === 'dn')
    return [
      ['أمين المستودع', 'Storekeeper', prepared],
      ['المسلِّم', 'Delivered by'],
      ['اسم المستلم', 'Receiver name'],
      ['توقيع المستلم', 'Receiver signature'],
    ];
  if (d.kind === 'grn')
    return [
      ['أمين المستودع', 'Storekeeper', prepared],
      ['مراقب الجودة', 'Quality control'],
      ['مندوب المورد', 'Supplier rep.'],
      ['اعتمده', 'Approved by', approved],
    ];
  // What remains are transfers and adjustments, which share one set of signatures.
  return [
    ['أعدّه', 'Prepared by', prepared],
    ['أمين المستودع', 'Storekeeper'],
    ['المستلم', 'Received by'],
    ['اعتمده', 'Approved by', approved],
  ];
}

function stockForm(id: string): Form {
  const d = found(stockDoc(id));
  const delivery = d.kind === 'dn';
  // Undefined when no module supplies a handover. The form then has no extra block and keeps its
  // own four signatures.
  const handover = handoverPF(d);
  const sig = stockSignatures(d);
  // Outside deliveries the quantities are added without their sign, so that an adjustment of +3
  // and -2 shows 5 units moved, not 1. A delivery adds them as they are: 5 and -1 give 4. The rows
  // themselves keep their sign in both cases.
  const quantity = Q(r4(d.lines.reduce((total, line) => total + (delivery ? line.qty : Math.abs(line.qty)), 0)));
  // A delivery note goes to the customer: it tells no costs.
  const priced = <T>(...cells: readonly T[]): readonly T[] => (delivery ? [] : cells);
  // The head, the rows and the total row each pass their two cost cells through `priced`, so they
  // stay equally long: five cells on a delivery note, seven on the others. A column added to one
  // of them must be added to all three. The value at the foot is the stored total of the document,
  // while the values in the rows come from `countedValue`.
  return {
    t: STOCK_TITLES[d.kind],
    ...numbered(d),
    stamp: d.status === 'cancelled' && CANCELLED(),
    body: html`
      ${boxes(
        d.kind === 'grn' ? partyBox(contact(d.ct), 'المورد', 'Supplier') : partyBox(contact(d.ct), 'العميل', 'Customer'),
        pfBox(bl('التاريخ', 'Date'), pfDate(d.date)),
        pfBox(d.kind === 'trn' ? bl('من مستودع', 'From warehouse') : bl('المستودع', 'Warehouse'), nm(wh(d.wh))),
        d.wh2 && pfBox(bl('إلى مستودع', 'To warehouse'), nm(wh(d.wh2))),
        d.proj && pfBox(bl('المشروع', 'Project'), nm(project(d.proj))),
        d.memo && pfBox(bl('البيان', 'Memo'), d.memo, 'full'),
      )}
      ${linesTable(
        [
          ['#', ''],
          ['الرمز', 'Code'],
          ['الصنف', 'Item'],
          ['الوحدة', 'Unit'],
          ['الكمية', 'Qty', true],
          ...priced(['تكلفة الوحدة', 'Unit cost', true] as const, ['القيمة', 'Value', true] as const),
        ],
        d.lines.map((line, i) => {
          const one = item(line.item);
          return [
            latin(i + 1),
            code(one?.code),
            html`${typed(nm(one))}${trkTxtP(line) ?? NONE}`,
            (P.lang !== 'en' && one?.unitAr) || one?.unit,
            Q(line.qty),
            ...priced(M(line.cost), M(countedValue(line))),
          ];
        }),
        ['', '', delivery ? L('إجمالي الكميات', 'Total quantity') : TOTAL(), '', quantity, ...priced<Piece>('', M(d.total))],
      )}
      ${
        delivery &&
        note(
          L(
            'أقر باستلام الأصناف المذكورة أعلاه بحالة جيدة وبالكميات الموضحة.',
            'I confirm receipt of the items above in good condition and in the quantities stated.',
          ),
        )
      }
      ${handover?.block}
    `,
    sig: handover ? [...sig.slice(0, -2), ...handover.sig] : sig,
  };
}

function entryForm(id: string): Form {
  const d = found(entry(id));
  const { prepared, approved } = docPeople(d);
  // Used twice, as the total of the debit column and as the amount in words. The credit total is
  // summed from its own side, so the paper shows what the lines hold on each side and doesn't
  // assume that they agree.
  const debit = sum(d.lines, (line) => line.dr);
  // A draft is stamped as such, and an entry that another one has reversed says so. In the rows a
  // side of 0 is left blank, so each amount stands out in its own column. The name comes from the
  // account and the line's note goes below it in small type.
  return {
    t: ['قيد يومية', 'Journal Voucher'],
    ...numbered(d),
    stamp: d.status === 'draft' ? DRAFT() : !!d.reversedBy && L('معكوس', 'REVERSED'),
    body: html`
      ${boxes(
        pfBox(bl('التاريخ', 'Date'), pfDate(d.date)),
        pfBox(bl('المرجع', 'Reference'), code(d.ref)),
        pfBox(bl('المصدر', 'Source'), nm(sourceOf(d))),
        pfBox(bl('البيان', 'Description'), asTyped(d.memo), 'full'),
      )}
      ${linesTable(
        [
          ['الحساب', 'Account'],
          ['اسم الحساب', 'Account name'],
          ['الطرف', 'Party'],
          ['المشروع', 'Project'],
          ['مدين', 'Debit', true],
          ['دائن', 'Credit', true],
        ],
        d.lines.map((line) => [
          latin(line.acc),
          html`${nm(acc(line.acc))}${line.note && html`<small>${typed(line.note)}</small>`}`,
          nm(contact(line.ct)),
          code(project(line.proj)?.code),
          line.dr !== 0 && M(line.dr),
          line.cr !== 0 && M(line.cr),
        ]),
        ['', TOTAL(), '', '', M(debit), M(sum(d.lines, (line) => line.cr))],
      )}
      ${wordsBox(debit)}
    `,
    sig: [
      ['أعدّه', 'Prepared by', prepared],
      ['راجعه', 'Reviewed by'],
      ['اعتمده', 'Approved by', approved],
      ['المدير المالي', 'Finance manager'],
    ],
  };
}

/** What the document says in its own currency; its table is in the company's. */
function currencyBlock(kind: string, id: string): Html | undefined {
  // Only sales and bills are looked up; for another kind, or an id that isn't found, there is no
  // block.
  const d = kind === 'sale' ? sale(id) : kind === 'bill' ? bill(id) : undefined;
  const total = d && fxTotals(d);
  // Both tests are needed: `total` is missing when there is no document, and `isFx` makes sure
  // that the currency and rate read below exist.
  if (!total || !isFx(d)) return undefined;
  // Adds the currency of the document. `M` alone would leave the reader to take the figure for the
  // company's currency.
  const amount = (value: number): Html => html`${M(value)} ${latin(d.fc.cur)}`;
  // For a bill in USD in a company that keeps its books in SAR, the net, VAT and total are
  // followed by USD and the exchange rate by SAR. The small print then explains why the table
  // above shows other figures: with SAR it refers to the tax invoice rules, with another currency
  // it just names it.
  return html`
    ${boxes(
      pfBox(L('عملة المستند', 'Document currency'), latin(d.fc.cur)),
      pfBox(L('سعر الصرف', 'Exchange rate'), html`${latin(fmt(d.fc.rate, 4))} ${latin(cur())}`),
    )}
    ${boxes(
      pfBox(L('قبل الضريبة', 'Net'), amount(total.net)),
      pfBox(L('الضريبة', 'VAT'), amount(total.vat)),
      pfBox(L('الإجمالي', 'Total'), amount(total.total)),
    )}
    <small>
      ${
        cur() === 'SAR'
          ? L(
              'المبالغ في الجدول بالريال السعودي وفق متطلبات الفاتورة الضريبية',
              'Amounts in the table are in Saudi riyals as tax invoice rules require',
            )
          : L(`المبالغ في الجدول بعملة الشركة ${cur()}`, `Amounts in the table are in ${cur()}`)
      }
    </small>
  `;
}

/**
 * The keys are the kinds by which a form is asked for. `currencyBlock` compares its kind with
 * "sale" and "bill", so renaming either key here without changing it there would silently drop the
 * currency block.
 */
export function install(): void {
  FORMS.add({ sale: saleForm, voucher: voucherForm, bill: billForm, stock: stockForm, je: entryForm });
  FORM_BLOCKS.add('currencies', currencyBlock);
}
