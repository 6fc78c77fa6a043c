import { type Html, html, type Piece } from '../kernel/html.ts';
import { L, ltr } from '../kernel/texts.ts';
import { bal } from '../ledger/balances/balances.ts';
import { ctyP, taxOffice } from '../ledger/countries.ts';
import { monLabel, todayISO, ymOf } from '../ledger/dates.ts';
import { entry, role } from '../ledger/lookups.ts';
import { halfUnit, r2 } from '../ledger/money.ts';
import type { VatSettlement } from '../ledger/records.ts';
import { settleVat, type VatReturnBoxes, vatBalances, vatPostings, vatReturn } from '../ledger/vat/vat.ts';
import {
  changeSince,
  type Quarter,
  quarterFrom,
  quarters,
  quartersDue,
  settlementWith,
  vatOwed,
  vatPaid,
  vatReturnDue,
  vatSettlementOf,
} from '../ledger/vat/vat-quarters.ts';
import { D, dateRange, fact, M, pill } from '../shell/cells.ts';
import { closeButton, openModal } from '../shell/dialog.ts';
import { finish } from '../shell/guard.ts';
import { ACT, idOf, VIEWS, type ViewResult } from '../shell/registries.ts';
import { tbl } from '../shell/tables/tables.ts';
import { jeLink } from './lines/lines.ts';

/** The VAT return: its quarters, the boxes of each, the settlement and its payment. */

interface QuarterStates {
  /** What is still owed on each settlement, by its id. */
  owed: ReadonlyMap<string, number>;
  /** The first days of the quarters that have VAT to settle. */
  due: ReadonlySet<string>;
}

function stateCell(quarter: Quarter, net: number, { owed, due }: QuarterStates): Html {
  const settlement = vatSettlementOf(quarter);
  const later = settlementWith(quarter);
  if (settlement)
    return html`
      ${(owed.get(settlement.id) ?? 0) <= halfUnit() ? pill('paid') : pill('posted')}
      ${changeSince(settlement, net) && html`<span class="s">${L('تغيّر بعد التسوية', 'Changed since its settlement')}</span>`}
    `;
  if (later) return pill('posted', settledLater(later));
  if (quarter.to >= todayISO()) return pill('draft', L('فترة جارية', 'Open period'));
  return due.has(quarter.id)
    ? pill('partial', L('غير مسوّى', 'Not settled'))
    : pill('draft', L('لا ضريبة للتسوية', 'No VAT to settle'));
}

/** Which later settlement has included a quarter. */
const settledLater = ({ no }: Readonly<VatSettlement>): string => L(`سُوّي ضمن ${ltr(no)}`, `Settled with ${no}`);

const period = ({ id, to }: Quarter): Html => dateRange(id, to);

const periodCell = (quarter: Quarter): Html => html`
  ${monLabel(ymOf(quarter.id))} – ${monLabel(ymOf(quarter.to), true)}
  <span class="s">${period(quarter)}</span>
`;

function quarterTable(payable: number): Html {
  const postings = vatPostings();
  const states = { owed: vatOwed(payable), due: new Set(quartersDue().map(({ id }) => id)) };
  const rows = quarters().map((quarter) => ({ ...quarter, boxes: vatReturn(quarter.id, quarter.to, postings) }));
  return tbl(
    [
      { h: L('الفترة', 'Period'), f: periodCell },
      { h: L('ضريبة المخرجات', 'Output VAT'), n: true, f: (row) => M(row.boxes.outTotal) },
      { h: L('ضريبة المدخلات', 'Input VAT'), n: true, f: (row) => M(row.boxes.inTotal) },
      { h: L('الصافي', 'Net'), n: true, f: (row) => html`<b>${M(row.boxes.net)}</b>` },
      ...(ctyP().vatDue ? [{ h: L('آخر موعد', 'Due by'), f: (row: Quarter) => D(vatReturnDue(row.to)) }] : []),
      { h: L('الحالة', 'Status'), f: (row) => stateCell(row, row.boxes.net, states) },
    ],
    rows,
    { click: 'vatview' },
  );
}

function quarterList(): ViewResult {
  const payable = bal(role('vat_pay'));
  const hint = L(
    'الأرقام محسوبة من الفواتير الصادرة وفواتير الموردين المعتمدة وأي قيود أخرى على حسابات الضريبة.',
    'Figures come from issued invoices, approved bills and any other entries on VAT accounts.',
  );
  return {
    body: html`
      <section class="panel">
        <header class="ph">
          <h2>${L('الإقرارات الربع سنوية', 'Quarterly returns')}</h2>
          <small>
            ${L('الرصيد الحالي المستحق للهيئة: ', `Current balance with ${taxOffice()}: `)}${M(payable)}
          </small>
        </header>
        ${quarterTable(payable)}
        <p class="hint">${hint}</p>
      </section>
    `,
  };
}

interface Box {
  no?: number;
  name: string;
  amount?: number;
  tax?: number;
  cls?: string;
}

const salesBoxes = ({ std, zero, exempt }: VatReturnBoxes): Box[] => [
  { no: 1, name: L('المبيعات الخاضعة للنسبة الأساسية', 'Standard rated sales'), amount: std.net, tax: std.vat },
  { no: 2, name: L('المبيعات للمواطنين (خدمات صحية/تعليم)', 'Sales to citizens (health/education)'), amount: 0, tax: 0 },
  { no: 3, name: L('المبيعات المحلية الخاضعة للنسبة الصفرية', 'Zero rated domestic sales'), amount: zero.net },
  { no: 4, name: L('الصادرات', 'Exports'), amount: 0 },
  { no: 5, name: L('المبيعات المعفاة', 'Exempt sales'), amount: exempt.net },
  { name: L('إجمالي المبيعات', 'Total sales'), amount: r2(std.net + zero.net + exempt.net), tax: std.vat, cls: 'tot' },
];

function purchaseBoxes({ pstd, imp, rc, pzero, pexempt }: VatReturnBoxes): Box[] {
  const imports = L('الاستيرادات الخاضعة للضريبة المدفوعة في الجمارك', 'Imports subject to VAT paid at customs');
  const reverseCharge = L('الاستيرادات الخاضعة للضريبة بآلية الاحتساب العكسي', 'Imports subject to VAT under reverse charge');
  return [
    { no: 7, name: L('المشتريات الخاضعة للنسبة الأساسية', 'Standard rated purchases'), amount: pstd.net, tax: pstd.vat },
    { no: 8, name: imports, amount: imp.net, tax: imp.vat },
    { no: 9, name: reverseCharge, amount: rc.net, tax: rc.vat },
    { no: 10, name: L('المشتريات الخاضعة للنسبة الصفرية', 'Zero rated purchases'), amount: pzero.net },
    { no: 11, name: L('المشتريات المعفاة', 'Exempt purchases'), amount: pexempt.net },
  ];
}

const totalBoxes = ({ outTotal, inTotal, net }: VatReturnBoxes): Box[] => [
  { name: L('إجمالي ضريبة المخرجات', 'Total output VAT'), tax: outTotal, cls: 'tot' },
  { name: L('إجمالي ضريبة المدخلات القابلة للخصم', 'Total recoverable input VAT'), tax: inTotal, cls: 'tot' },
  {
    name: net >= 0 ? L('صافي الضريبة المستحقة', 'Net VAT due') : L('صافي الضريبة المستردة', 'Net VAT refundable'),
    tax: Math.abs(net),
    cls: 'grand',
  },
];

/** The boxes as the form of the tax authority has them. Two rows without a number are there only when they hold something. */
function returnBoxes(boxes: VatReturnBoxes): Box[] {
  const reverseCharge: Box = {
    name: L('ضريبة مستحقة على الاستيرادات بالاحتساب العكسي', 'VAT due on reverse-charge imports'),
    tax: boxes.rc.vat,
  };
  const other: Box = {
    name: L('حركات ضريبية أخرى (أصول، قيود)', 'Other VAT movements (assets, journals)'),
    tax: r2(boxes.other.out - boxes.other.inn),
  };
  return [
    ...salesBoxes(boxes),
    ...(boxes.rc.vat ? [reverseCharge] : []),
    ...purchaseBoxes(boxes),
    ...(boxes.other.out || boxes.other.inn ? [other] : []),
    ...totalBoxes(boxes),
  ];
}

function boxesTable(boxes: VatReturnBoxes): Html {
  const amount = (value: number | undefined): Piece => value !== undefined && M(value);
  return tbl(
    [
      { h: '#', f: (box) => box.no },
      { h: L('البند', 'Box'), f: (box) => box.name },
      { h: L('المبلغ', 'Amount'), n: true, f: (box) => amount(box.amount) },
      { h: L('التعديلات', 'Adjustments'), n: true, f: (box) => box.no !== undefined && M(0) },
      { h: L('الضريبة', 'VAT'), n: true, f: (box) => amount(box.tax) },
    ],
    returnBoxes(boxes),
    { rowCls: (box) => box.cls ?? '' },
  );
}

/** What a settlement posts. */
const postedFacts = ({ out, inn, net }: ReturnType<typeof vatBalances>): Html => html`
  <dl class="facts">
    ${fact(L('ضريبة المخرجات', 'Output VAT'), M(out))}
    ${fact(L('ضريبة المدخلات', 'Input VAT'), M(inn))}
    ${fact(net < 0 ? L('صافي التسوية (مسترد)', 'Settlement (refund)') : L('صافي التسوية', 'Settlement'), M(Math.abs(net)))}
  </dl>
`;

/** What would be posted, with a word on the amounts that are not from this quarter. */
function settlementPreview({ to }: Quarter, net: number): Html {
  const balances = vatBalances(to);
  const earlier = r2(balances.net - net);
  return html`
    ${postedFacts(balances)}
    ${
      earlier !== 0 &&
      html`
        <p class="warn">
          ${L('منها من فترات سابقة لم تُسوَّ: ', 'Of this, from earlier periods that are not settled: ')}${M(earlier)}
        </p>
      `
    }
  `;
}

const settlementHint = (): Html => html`
  <p class="hint">
    ${L(
      'التسوية تُقفل رصيدي ضريبة المخرجات والمدخلات حتى نهاية الفترة وتنقل الصافي إلى حساب الضريبة المستحقة للهيئة.',
      `Settlement clears the output and input VAT balances to period end and moves the net to VAT payable to ${taxOffice()}.`,
    )}
  </p>
`;

function settledNote(settlement: Readonly<VatSettlement>): Html {
  const entryNo = html`<span class="num">${entry(settlement.je)?.no}</span>`;
  const paid = html`${L('المسدد', 'Paid')}: ${M(vatPaid(settlement))}`;
  return html`
    ${postedFacts(settlement)}
    <p class="note">${L('تمت التسوية بالقيد ', 'Settled with entry ')}${entryNo} · ${paid}</p>
  `;
}

/** Says that documents came into the quarter after its settlement, and where their tax is paid. */
function changeNote(settlement: Readonly<VatSettlement>): Html | false {
  const change = changeSince(settlement);
  if (!change) return false;
  const { difference, paidWith } = change;
  const months = `${monLabel(ymOf(paidWith.id))} – ${monLabel(ymOf(paidWith.to), true)}`;
  return html`
    <p class="warn">
      ${L('تغيّر هذا الإقرار بعد تسويته بمقدار ', 'This return has changed since its settlement by ')}${M(difference)}${L(
        `. يُسوّى الفرق مع إقرار ${months}.`,
        `. The difference is settled with the return for ${months}.`,
      )}
    </p>
  `;
}

const settleButton = ({ id }: Quarter): Html => html`
  <button class="btn primary" data-a="vatsettle" data-id="${id}">${L('ترحيل التسوية', 'Post settlement')}</button>
`;

/** Opens the payment of what is still owed on a settlement. */
function payButton(settlement: Readonly<VatSettlement>): Html | false {
  const owed = vatOwed().get(settlement.id) ?? 0;
  if (owed <= halfUnit()) return false;
  const memo = `${L('سداد ضريبة القيمة المضافة', 'VAT payment')} ${settlement.no}`;
  return html`
    <button
      class="btn primary"
      data-a="newvoucher"
      data-k="pay"
      data-acc="${role('vat_pay')}"
      data-amt="${owed}"
      data-vat="${settlement.id}"
      data-memo="${memo}"
    >${L('سداد للهيئة', `Pay ${taxOffice()}`)}</button>
  `;
}

function returnView(id: string): void {
  const quarter = quarterFrom(ymOf(id));
  const settlement = vatSettlementOf(quarter);
  const later = settlement ? undefined : settlementWith(quarter);
  const isDue = quartersDue().some((due) => due.id === quarter.id);
  const boxes = vatReturn(quarter.id, quarter.to);
  openModal({
    cls: 'mid',
    title: html`${L('إقرار ضريبة القيمة المضافة', 'VAT return')} <small>${period(quarter)}</small>`,
    body: html`
      ${settlement && settledNote(settlement)}
      ${settlement && changeNote(settlement)}
      ${later && html`<p class="note">${settledLater(later)} · ${dateRange(later.from, later.to)}</p>`}
      ${isDue && settlementPreview(quarter, boxes.net)}
      ${boxesTable(boxes)}
      ${isDue && settlementHint()}
    `,
    foot: html`
      ${isDue && settleButton(quarter)}
      ${settlement && payButton(settlement)}
      ${jeLink(settlement?.je)}
      <span class="sp"></span>
      ${closeButton(L('إغلاق', 'Close'))}
    `,
  });
}

export function install(): void {
  VIEWS.add({ vat: quarterList });
  ACT.add('gl.view', {
    vatview: (element) => returnView(idOf(element)),
  });
  ACT.add('gl.post', {
    vatsettle(element) {
      const { id, to } = quarterFrom(ymOf(idOf(element)));
      finish(() => settleVat(id, to, to), L('تم ترحيل التسوية', 'Settlement posted'));
    },
  });
}
