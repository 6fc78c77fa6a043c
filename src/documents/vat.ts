/*
 * Lists the quarterly VAT returns, opens one return in a dialog and posts its settlement. The list
 * works out every quarter from one shared journal; clicking a row hands the quarter's id, its
 * first date, to the dialog, which computes that return again. No state is kept here, so whether a
 * quarter is settled or paid is looked up at each drawing. Settlement goes from the dialog to the
 * ledger, while payment opens the voucher editor, seeded from the data attributes of the button.
 */
import { html, type Piece } from '../kernel/html.ts';
import { L } from '../kernel/texts.ts';
import { bal } from '../ledger/balances.ts';
import { taxOffice } from '../ledger/countries.ts';
import { monLabel, monthEnd, todayISO, ymAdd, ymOf } from '../ledger/dates.ts';
import { entry, role } from '../ledger/lookups.ts';
import { r2 } from '../ledger/money.ts';
import { CENT } from '../ledger/posting.ts';
import { settleVat, vatJournal, vatReturn } from '../ledger/vat.ts';
import {
  canSettle,
  isVatPaid,
  type Quarter,
  quarterFrom,
  quarters,
  vatPayment,
  vatSettlementOf,
} from '../ledger/vat-quarters.ts';
import { D, M, pill } from '../shell/cells.ts';
import { openModal } from '../shell/dialog.ts';
import { finish } from '../shell/guard.ts';
import { ACT, idOf, VIEWS, type ViewResult } from '../shell/registries.ts';
import { tbl } from '../shell/tables.ts';
import { jeLink } from './lines.ts';

function quarterList(): ViewResult {
  const payable = bal(role('vat_pay'));
  const today = todayISO();
  // Fetched once and handed to vatReturn for each row, so a longer list of quarters does not fetch
  // the journal again.
  const journal = vatJournal();
  // The settlement is tested before the dates, so a settled quarter shows as paid or posted
  // whatever today is. Without one, the last day still belongs to the open period: a quarter
  // ending 2025-03-31 becomes "Not settled" on 1 April. The dates are compared as text, which
  // works because they are written year first.
  const state = (quarter: Quarter): Piece => {
    const settlement = vatSettlementOf(quarter);
    if (settlement) return isVatPaid(settlement, payable) ? pill('paid') : pill('posted');
    return quarter.to < today ? pill('partial', L('غير مسوّى', 'Not settled')) : pill('draft', L('فترة جارية', 'Open period'));
  };
  // The due date is the last day of the month after the quarter: an end of 2025-03-31 gives month
  // 2025-04 and so 2025-04-30. Each row is the quarter itself with its figures added, so it keeps
  // the id that the click needs.
  return {
    body: html`<section class="panel"><header class="ph"><h2>${L('الإقرارات الربع سنوية', 'Quarterly returns')}</h2><small>${L('الرصيد الحالي المستحق للهيئة: ', `Current balance with ${taxOffice()}: `)}${M(payable)}</small></header>${tbl(
      [
        {
          h: L('الفترة', 'Period'),
          f: (one) =>
            html`${monLabel(ymOf(one.id))} – ${monLabel(ymOf(one.to), true)}<span class="s">${D(one.id)} ${L('←', '→')} ${D(one.to)}</span>`,
        },
        { h: L('ضريبة المخرجات', 'Output VAT'), n: true, f: (one) => M(one.figures.outTotal) },
        { h: L('ضريبة المدخلات', 'Input VAT'), n: true, f: (one) => M(one.figures.inTotal) },
        { h: L('الصافي', 'Net'), n: true, f: (one) => html`<b>${M(one.figures.net)}</b>` },
        { h: L('آخر موعد', 'Due by'), f: (one) => D(monthEnd(ymAdd(ymOf(one.to), 1))) },
        { h: L('الحالة', 'Status'), f: state },
      ],
      quarters().map((one) => ({ ...one, figures: vatReturn(one.id, one.to, journal) })),
      { click: 'vatview' },
    )}<p class="hint">${L(
      'الأرقام محسوبة من الفواتير الصادرة وفواتير الموردين المعتمدة وأي قيود أخرى على حسابات الضريبة.',
      'Figures come from issued invoices, approved bills and any other entries on VAT accounts.',
    )}</p></section>`,
  };
}

/**
 * One printed row of the return. A missing amount or tax leaves its cell empty, while 0 is printed
 * as a figure, so the two are not interchangeable. Rows without a number are totals or extra
 * lines, and they get no adjustments figure either.
 */
interface Box {
  no?: number;
  name: string;
  amount?: number;
  tax?: number;
  cls?: string;
}

function returnView(from: string): void {
  const quarter = quarterFrom(from.slice(0, 7));
  const box = vatReturn(quarter.id, quarter.to);
  const settlement = vatSettlementOf(quarter);
  // With no settlement both figures are zero, which also keeps the payment button out of the
  // footer.
  const { paid, owed } = settlement ? vatPayment(settlement) : { paid: 0, owed: 0 };
  // Output less input, so 120 out and 45 in show as 75, and a larger input side shows as negative.
  // The row appears when either side is non-zero, so two equal sides still give a row, with 0.
  const other = r2(box.other.out - box.other.inn);
  // Reverse-charge VAT stands on both sides, as tax due among the sales and again in box 9 among
  // the purchases. Total sales adds three nets: 1,000 standard, 200 zero rated and 50 exempt give
  // 1,250, with tax from the standard part alone. The last row carries the sign in its label: a
  // net of -250 reads as refundable 250, and exactly 0 reads as due.
  const rows: Box[] = [
    { no: 1, name: L('المبيعات الخاضعة للنسبة الأساسية', 'Standard rated sales'), amount: box.std.net, tax: box.std.vat },
    { no: 2, name: L('المبيعات للمواطنين (خدمات صحية/تعليم)', 'Sales to citizens (health/education)'), amount: 0, tax: 0 },
    { no: 3, name: L('المبيعات المحلية الخاضعة للنسبة الصفرية', 'Zero rated domestic sales'), amount: box.zero.net },
    { no: 4, name: L('الصادرات', 'Exports'), amount: 0 },
    { no: 5, name: L('المبيعات المعفاة', 'Exempt sales'), amount: box.exempt.net },
    {
      name: L('إجمالي المبيعات', 'Total sales'),
      amount: r2(box.std.net + box.zero.net + box.exempt.net),
      tax: box.std.vat,
      cls: 'tot',
    },
    ...(box.rc.vat
      ? [{ name: L('ضريبة مستحقة على الاستيرادات بالاحتساب العكسي', 'VAT due on reverse-charge imports'), tax: box.rc.vat }]
      : []),
    { no: 7, name: L('المشتريات الخاضعة للنسبة الأساسية', 'Standard rated purchases'), amount: box.pstd.net, tax: box.pstd.vat },
    {
      no: 8,
      name: L('الاستيرادات الخاضعة للضريبة المدفوعة في الجمارك', 'Imports subject to VAT paid at customs'),
      amount: box.imp.net,
      tax: box.imp.vat,
    },
    {
      no: 9,
      name: L('الاستيرادات الخاضعة للضريبة بآلية الاحتساب العكسي', 'Imports subject to VAT under reverse charge'),
      amount: box.rc.net,
      tax: box.rc.vat,
    },
    { no: 10, name: L('المشتريات الخاضعة للنسبة الصفرية', 'Zero rated purchases'), amount: box.pzero.net },
    { no: 11, name: L('المشتريات المعفاة', 'Exempt purchases'), amount: box.pexempt.net },
    ...(box.other.out || box.other.inn
      ? [{ name: L('حركات ضريبية أخرى (أصول، قيود)', 'Other VAT movements (assets, journals)'), tax: other }]
      : []),
    { name: L('إجمالي ضريبة المخرجات', 'Total output VAT'), tax: box.outTotal, cls: 'tot' },
    { name: L('إجمالي ضريبة المدخلات القابلة للخصم', 'Total recoverable input VAT'), tax: box.inTotal, cls: 'tot' },
    {
      name: box.net >= 0 ? L('صافي الضريبة المستحقة', 'Net VAT due') : L('صافي الضريبة المستردة', 'Net VAT refundable'),
      tax: Math.abs(box.net),
      cls: 'grand',
    },
  ];
  // Compares with undefined because a plain truth test would also drop the zeros that the form has
  // to print.
  const cell = (amount: number | undefined): Piece => amount !== undefined && M(amount);
  // The payment button needs a settlement with more than CENT still owed, so a rounding remainder
  // does not offer a payment. Its data attributes are what seedOf in the vouchers module reads:
  // the account selects account mode, and data-vat ties the voucher to this settlement.
  openModal({
    cls: 'mid',
    title: html`${L('إقرار ضريبة القيمة المضافة', 'VAT return')} <small>${D(quarter.id)} ${L('←', '→')} ${D(quarter.to)}</small>`,
    body: html`${tbl(
      [
        { h: '#', f: (row) => row.no },
        { h: L('البند', 'Box'), f: (row) => row.name },
        { h: L('المبلغ', 'Amount'), n: true, f: (row) => cell(row.amount) },
        { h: L('التعديلات', 'Adjustments'), n: true, f: (row) => row.no !== undefined && M(0) },
        { h: L('الضريبة', 'VAT'), n: true, f: (row) => cell(row.tax) },
      ],
      rows,
      { rowCls: (row) => row.cls ?? '' },
    )}${
      settlement
        ? html`<p class="note">${L('تمت التسوية بالقيد ', 'Settled with entry ')}<span class="num">${entry(settlement.je)?.no}</span> · ${L('المسدد', 'Paid')}: ${M(paid)}</p>`
        : html`<p class="hint">${L(
            'التسوية تُقفل رصيدي ضريبة المخرجات والمدخلات حتى نهاية الفترة وتنقل الصافي إلى حساب الضريبة المستحقة للهيئة.',
            `Settlement clears the output and input VAT balances to period end and moves the net to VAT payable to ${taxOffice()}.`,
          )}</p>`
    }`,
    foot: html`${
      canSettle(quarter) &&
      html`<button class="btn primary" data-a="vatsettle" data-id="${quarter.id}">${L('ترحيل التسوية', 'Post settlement')}</button>`
    }${
      settlement &&
      owed > CENT &&
      html`<button class="btn primary" data-a="newvoucher" data-k="pay" data-acc="${role('vat_pay')}" data-amt="${owed}" data-vat="${settlement.id}" data-memo="${L('سداد ضريبة القيمة المضافة', 'VAT payment')} ${settlement.no}">${L('سداد للهيئة', `Pay ${taxOffice()}`)}</button>`
    }${jeLink(settlement?.je)}<span class="sp"></span><button class="btn ghost" data-a="close">${L('إغلاق', 'Close')}</button>`,
  });
}

export function install(): void {
  VIEWS.add({ vat: quarterList });
  ACT.add(null, {
    vatview: (element) => returnView(idOf(element)),
  });
  // Posting is registered under its own right, apart from viewing, which names none.
  ACT.add('gl.post', {
    vatsettle(element) {
      // The button carries the full first date of the quarter, and quarterFrom takes the year and
      // month, hence the cut to seven characters.
      const { id, to } = quarterFrom(idOf(element).slice(0, 7));
      finish(() => settleVat(id, to, to), L('تم ترحيل التسوية', 'Settlement posted'));
    },
  });
}
