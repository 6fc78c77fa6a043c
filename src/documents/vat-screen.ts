/*
 * Shows the VAT return of each period, and lets the user settle it, pay it and say what entries by
 * hand were for. periodList draws the table of periods; a click on a row passes the first date of
 * its period to openReturn, which works out the state of that period and shows the matching notes
 * and buttons. The figures are read from the ledger at each drawing and none are kept here. A
 * period is looked up by its first date, while settling and marking an entry also use its last
 * date. After the purpose of an entry is changed, the return is opened again, so that it shows
 * what the ledger now holds.
 */
import { type Html, html, type Piece } from '../kernel/html.ts';
import { readingOnce } from '../kernel/read-once.ts';
import { S } from '../kernel/state.ts';
import { fail, L, ltr } from '../kernel/texts.ts';
import { firstDate } from '../ledger/balances/journal.ts';
import { CC, ctyP, taxOffice } from '../ledger/countries.ts';
import { addDays, todayISO } from '../ledger/dates.ts';
import { entry, openBooks, role } from '../ledger/lookups.ts';
import { halfUnit, r2, sum } from '../ledger/money.ts';
import { DUES, paidOf } from '../ledger/posting/dues.ts';
import { mayPayVat } from '../ledger/posting/entry-marks.ts';
import { isTrialBalance } from '../ledger/posting/imported-balances.ts';
import type { JournalLine, VatSettlement } from '../ledger/records.ts';
import {
  settleVat,
  type VatBalances,
  type VatPeriod,
  type VatReturnBoxes,
  vatReturn,
  vatReturns,
  vatToSettle,
} from '../ledger/vat/vat.ts';
import {
  bookedPeriods,
  changeSince,
  type EntryByHand,
  monthsOf,
  movedPeriods,
  periodsDue,
  settlementWith,
  vatByHand,
  vatOutstanding,
  vatOwed,
  vatPeriodOn,
  vatPeriods,
  vatReturnDue,
  vatStillOwed,
} from '../ledger/vat/vat-periods.ts';
import { D, dateRange, fact, M, ownOrder, pill } from '../shell/cells.ts';
import { closeButton, openModal } from '../shell/dialog.ts';
import { sel } from '../shell/fields.ts';
import { refresh } from '../shell/frame.ts';
import { finish, succeeded } from '../shell/guard.ts';
import { ACT, idOf, ON, VIEWS, type ViewResult } from '../shell/registries.ts';
import { type TableColumn, tbl } from '../shell/tables/tables.ts';
import { can } from '../tenancy/rights.ts';
import { markEntry } from './entry-mark.ts';
import { jeLink } from './lines/lines.ts';

/** The VAT return: its periods, the boxes of each, the settlement and its payment. */

/** A period in the list of returns. */
interface PeriodRow extends VatPeriod {
  /**
   * The figures of this period alone, even if its settlement covers more.
   */
  boxes: VatReturnBoxes;
  /** Its own settlement, or the later one that includes it. */
  settlement: VatSettlement | undefined;
  /** Whether it has VAT that is still to be settled. */
  isDue: boolean;
  /** What is still to be paid for it, or for its settlement; negative for a refund. */
  owed: number;
  /** Whether an entry by hand has moved its VAT to another account, from which it may still have to be paid. */
  isMoved: boolean;
}

/**
 * Both dates must match. A settlement for the second quarter that also includes the first is the
 * second quarter's own, but not the first's. The result also tells the type checker that the
 * settlement is there.
 */
const isOwn = ({ from, to }: VatPeriod, settlement: VatSettlement | undefined): settlement is VatSettlement =>
  settlement?.from === from && settlement.to === to;

/**
 * The order of the tests matters: an amount still open comes before any word on how the rest was
 * settled. Amounts within half a unit of zero count as nothing, so rounding leaves no period open:
 * with a half unit of 0.005, 0.004 is paid and -20 is a refund due. A period without a settlement
 * but with a net amount counts as paid once nothing is owed.
 */
function paymentPill({ settlement, owed, boxes, isMoved }: PeriodRow): Html {
  if (owed < -halfUnit()) return pill('partial', L('بانتظار الاسترداد', 'Refund due'));
  if (owed > halfUnit()) return pill('posted');
  if (isMoved) return pill('posted', L('سُوّي بقيد', 'Settled by entry'));
  return settlement || boxes.net ? pill('paid') : pill('draft', L('لم يبقَ ما يُسوّى', 'Nothing left to settle'));
}

/**
 * The first test that fits decides. A period that ends today is still open, as its last day isn't
 * over. Only a period that has ended, isn't due and wasn't included in a later settlement gets as
 * far as the payment state.
 */
function stateCell(period: PeriodRow): Html {
  const { settlement, isDue, boxes } = period;
  if (period.to >= todayISO()) return pill('draft', L('فترة جارية', 'Open period'));
  if (isDue) return pill('partial', L('غير مسوّى', 'Not settled'));
  if (settlement && !isOwn(period, settlement)) return pill('posted', settledLater(settlement));
  // The net is already worked out for the row, so it is handed over here; changeNote calls
  // changeSince with the settlement alone.
  const isChanged = settlement && changeSince(settlement, boxes.net);
  return html`
    ${paymentPill(period)}
    ${isChanged && html`<span class="s">${L('تغيّر بعد التسوية', 'Changed since its settlement')}</span>`}
  `;
}

/** Which later settlement has included a period. */
const settledLater = ({ no }: Readonly<VatSettlement>): string => L(`سُوّي ضمن ${ltr(no)}`, `Settled with ${no}`);

/**
 * Takes any pair of dates, so rows and plain periods both fit.
 */
const datesOf = ({ from, to }: VatPeriod): Html => dateRange(from, to);

const periodCell = (period: VatPeriod): Html => html`${monthsOf(period)}<span class="s">${datesOf(period)}</span>`;

/** The net of the return, and what is left of it after payments. */
const netCell = ({ boxes: { net }, owed }: PeriodRow): Html => html`
  <b>${M(net)}</b>
  ${Math.abs(owed) > halfUnit() && owed !== net && html`<span class="s">${L('المتبقي', 'Outstanding')} ${M(owed)}</span>`}
`;

function periodTable(): Html {
  // vatReturns answers in the order of these periods, and the rows below pick their boxes by
  // position. Filtering or sorting one list without the other would give periods the wrong
  // figures.
  const periods = bookedPeriods();
  const returns = vatReturns(periods);
  const owed = vatOutstanding();
  // The periods due, the amounts outstanding and the moved periods are all looked up by first
  // date.
  const due = new Set(periodsDue().map(({ from }) => from));
  const moved = movedPeriods();
  // What is owed has three cases. With a settlement of its own, a period shows what is left of
  // that. If a later settlement includes it, it shows 0, as the amount stands in the row of the
  // later period and would otherwise appear twice. With no settlement, it shows its outstanding
  // amount, or 0 if it has none.
  const rows = periods.map((period, at): PeriodRow & { id: string } => {
    const settlement = settlementWith(period);
    return {
      ...period,
      id: period.from,
      boxes: returns[at] as VatReturnBoxes,
      settlement,
      isDue: due.has(period.from),
      owed: isOwn(period, settlement) ? vatStillOwed(settlement) : settlement ? 0 : (owed.get(period.from) ?? 0),
      isMoved: moved.has(period.from),
    };
  });
  // An asset that was taken over has its entry years before the first sale.
  const oldest = rows.findLastIndex(({ boxes }) => Object.values(boxes).some((box) => Object.values(Object(box)).some(Boolean)));
  // Rows up to the last one with a figure stay, and those after it only if they ended within the
  // past 365 days. If the last figure is in row 5, rows 0 to 5 stay, even empty ones between. If
  // no row has a figure, the index is -1 and only the date decides. Only figures inside a box
  // count, as a plain number such as a total has no values of its own to look through.
  const yearAgo = addDays(todayISO(), -365);
  return tbl(
    [
      { h: L('الفترة', 'Period'), f: periodCell },
      { h: L('ضريبة المخرجات', 'Output VAT'), n: true, f: (row) => M(row.boxes.outTotal) },
      { h: L('ضريبة المدخلات', 'Input VAT'), n: true, f: (row) => M(row.boxes.inTotal) },
      {
        h: L('الصافي', 'Net'),
        n: true,
        f: netCell,
        // The cell can hold two amounts as markup, so the plain net is given separately as the
        // value of the column.
        value: (row) => row.boxes.net,
      },
      ...(ctyP().vatDue ? [{ h: L('آخر موعد', 'Due by'), f: (row: VatPeriod) => D(vatReturnDue(row.to)) }] : []),
      { h: L('الحالة', 'Status'), f: stateCell },
    ],
    rows.filter(({ to }, at) => at <= oldest || to > yearAgo),
    { click: 'vatview' },
  );
}

function periodList(): ViewResult {
  // Amounts to be refunded are negative and lower this sum, so it is a balance and not a total of
  // payments.
  const payable = sum([...vatOwed().values()]);
  const hint = L(
    'الأرقام محسوبة من الفواتير الصادرة وفواتير الموردين المعتمدة وأي قيود أخرى على حسابات الضريبة.',
    'Figures come from issued invoices, approved bills and any other entries on VAT accounts.',
  );
  const where = L(
    'فترة الإقرار تُختار في الإعدادات، قسم «الضرائب».',
    'The return period is chosen in the settings, under "Taxes".',
  );
  // The hint on where to choose the period appears only if the country offers more than one cycle.
  return {
    body: html`
      <section class="panel">
        <header class="ph">
          <h2>${L('الإقرارات', 'Returns')}</h2>
          <small>
            ${L(`الرصيد الحالي المستحق ${taxOffice()}: `, `Current balance with ${taxOffice()}: `)}${M(payable)}
          </small>
        </header>
        ${periodTable()}
        <p class="hint">${hint} ${ctyP().vatCycles.length > 1 && where}</p>
      </section>
    `,
  };
}

/**
 * A function, not a constant, so that the country is read at each drawing.
 */
const isSaudi = (): boolean => CC() === 'SA';

/**
 * One row of the table of boxes. A missing amount or tax leaves its cell blank, while 0 is shown
 * as an amount, so the two must not be exchanged.
 */
interface Box {
  /** Its number in the Saudi form. */
  no?: number;
  name: string;
  amount?: number;
  tax?: number;
  /**
   * The class of the row, used for totals.
   */
  cls?: string;
}

/** Two boxes of the Saudi form are always empty: the books don't tell such sales apart. */
const salesBoxes = ({ std, zero, exempt }: VatReturnBoxes): Box[] => [
  { no: 1, name: L('المبيعات الخاضعة للنسبة الأساسية', 'Standard rated sales'), amount: std.net, tax: std.vat },
  ...(isSaudi()
    ? [
        { no: 2, name: L('المبيعات للمواطنين (خدمات صحية/تعليم)', 'Sales to citizens (health/education)'), amount: 0, tax: 0 },
        { no: 3, name: L('المبيعات المحلية الخاضعة للنسبة الصفرية', 'Zero rated domestic sales'), amount: zero.net },
        { no: 4, name: L('الصادرات', 'Exports'), amount: 0 },
      ]
    : [{ name: L('المبيعات الخاضعة للنسبة الصفرية', 'Zero rated sales'), amount: zero.net }]),
  { no: 5, name: L('المبيعات المعفاة', 'Exempt sales'), amount: exempt.net },
  { name: L('إجمالي المبيعات', 'Total sales'), amount: r2(std.net + zero.net + exempt.net), tax: std.vat, cls: 'tot' },
];

/**
 * The numbers are fixed to the rows, so a row stays even when its amounts are 0. For countries
 * other than Saudi Arabia the same rows appear, but boxesTable leaves out the column of numbers.
 */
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

/**
 * The sign of the net is told by the name of the row, and the amount is shown without it: -120
 * appears as 120 refundable. A net of 0 counts as due.
 */
const totalBoxes = ({ outTotal, inTotal, net }: VatReturnBoxes): Box[] => [
  { name: L('إجمالي ضريبة المخرجات', 'Total output VAT'), tax: outTotal, cls: 'tot' },
  { name: L('إجمالي ضريبة المدخلات القابلة للخصم', 'Total recoverable input VAT'), tax: inTotal, cls: 'tot' },
  {
    name: net >= 0 ? L('صافي الضريبة المستحقة', 'Net VAT due') : L('صافي الضريبة المستردة', 'Net VAT refundable'),
    tax: Math.abs(net),
    cls: 'grand',
  },
];

/** The boxes in the order of the Saudi form. Two rows without a number are there only when they hold something. */
function returnBoxes(boxes: VatReturnBoxes): Box[] {
  // The tax under reverse charge appears twice, here on the side of sales and again in box 9 among
  // the purchases: a tax of 15 shows 15 in both rows.
  const reverseCharge: Box = {
    name: L('ضريبة مستحقة على الاستيرادات بالاحتساب العكسي', 'VAT due on reverse-charge imports'),
    tax: boxes.rc.vat,
  };
  // One signed figure for both sides: 30 out and 50 in give -20. Whether the row appears depends
  // on the two sides and not on this figure, so 40 out and 40 in still show a row with 0.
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
  // Tests for undefined and not for a falsy value, as a plain test would also blank the boxes that
  // hold 0.
  const amount = (value: number | undefined): Piece => value !== undefined && M(value);
  const number: TableColumn<Box> = { h: '#', f: (box) => box.no };
  const adjustments: TableColumn<Box> = {
    h: L('التعديلات', 'Adjustments'),
    n: true,
    // Numbered boxes show 0 here, while totals and the rows without a number stay blank.
    f: (box) => box.no !== undefined && M(0),
  };
  return tbl(
    [
      ...(isSaudi() ? [number] : []),
      { h: L('البند', 'Box'), f: (box) => box.name },
      { h: L('المبلغ', 'Amount'), n: true, f: (box) => amount(box.amount) },
      ...(isSaudi() ? [adjustments] : []),
      { h: L('الضريبة', 'VAT'), n: true, f: (box) => amount(box.tax) },
    ],
    returnBoxes(boxes),
    { rowCls: (box) => box.cls ?? '' },
  );
}

/** What a settlement posts. */
const postedFacts = ({ out, inn, net }: VatBalances): Html => html`
  <dl class="facts">
    ${fact(L('ضريبة المخرجات', 'Output VAT'), M(out))}
    ${fact(L('ضريبة المدخلات', 'Input VAT'), M(inn))}
    ${fact(net < 0 ? L('صافي التسوية (مسترد)', 'Settlement (refund)') : L('صافي التسوية', 'Settlement'), M(Math.abs(net)))}
  </dl>
`;

/** What would be posted, with a word on the amounts that are not from this period. */
function settlementPreview(balances: VatBalances, net: number): Html {
  // The settlement clears the balances up to the end of the period, while net is from the period
  // alone, so the difference is what came from elsewhere: balances of 180 against a net of 150
  // give 30. Rounding comes before the test against 0, so that a tiny remainder of the subtraction
  // raises no warning.
  const earlier = r2(balances.net - net);
  return html`
    ${postedFacts(balances)}
    ${
      earlier !== 0 &&
      html`
        <p class="warn">
          ${L('منها ما يعود لفترات سابقة أو سُدّد بقيد يدوي: ', 'Of this, from earlier periods or paid by hand: ')}${M(earlier)}
        </p>
      `
    }
  `;
}

const settlementHint = (): Html => html`
  <p class="hint">
    ${L(
      `التسوية تُقفل رصيدي ضريبة المخرجات والمدخلات حتى نهاية الفترة وتنقل الصافي إلى حساب الضريبة المستحقة ${taxOffice()}.`,
      `Settlement clears the output and input VAT balances to period end and moves the net to VAT payable to ${taxOffice()}.`,
    )}
  </p>
`;

function settledNote(settlement: Readonly<VatSettlement>, owed: number): Html {
  // The entry may not be found, in which case the number stays empty.
  const entryNo = html`<span class="num">${entry(settlement.je)?.no}</span>`;
  // What has been paid is worked out backwards: a settlement of 500 with 200 still owed shows 300.
  // If more is owed than was settled, the result would be negative, so 0 is shown. For a refund
  // this part is left out below.
  const paid = html` · ${L('المسدد', 'Paid')}: ${M(Math.max(0, r2(settlement.net - owed)))}`;
  return html`
    ${postedFacts(settlement)}
    <p class="note">${L('تمت التسوية بالقيد ', 'Settled with entry ')}${entryNo}${settlement.net >= 0 && paid}</p>
  `;
}

/** Says that documents came into the period after its settlement, and where their tax is paid. */
function changeNote(settlement: Readonly<VatSettlement>): Html | false {
  const change = changeSince(settlement);
  if (!change) return false;
  const { difference, paidWith } = change;
  // The difference can fall to several periods, so their names are joined.
  const months = paidWith.map(monthsOf).join(L(' و', ' and '));
  return html`
    <p class="warn">
      ${L('تغيّر هذا الإقرار بعد تسويته بمقدار ', 'This return has changed since its settlement by ')}${M(difference)}${L(
        `. يُسوّى الفرق مع إقرار ${months}.`,
        `. The difference is settled with the return for ${months}.`,
      )}
    </p>
  `;
}

/** Says that the balances of another program have brought its VAT, but not the amounts behind it. */
function openingNote({ from, to }: VatPeriod): Html | false {
  const taxes = [role('vat_out'), role('vat_in')];
  // Some programs have one account for all VAT. On the first day of a period, it holds that of the one before.
  const isTax = ({ acc }: JournalLine, date: string): boolean => taxes.includes(acc) || (acc === role('vat_pay') && date > from);
  // The first trial balance that fits is enough, as the note names one date only. It must lie
  // within the period, both ends included, and have at least one line that counts as tax on its
  // date.
  const opening = S.entries.find(
    (posted) =>
      isTrialBalance(posted) && posted.date >= from && posted.date <= to && posted.lines.some((line) => isTax(line, posted.date)),
  );
  if (!opening) return false;
  return html`
    <p class="warn">
      ${L(
        `الضريبة حتى ${ltr(opening.date)} جاءت مع الأرصدة الافتتاحية، دون مبيعاتها ومشترياتها. أضف مبالغها من برنامجك السابق عند تعبئة الإقرار في موقع الهيئة.`,
        `The VAT up to ${opening.date} came with the opening balances, without its sales and purchases. Add their amounts from your previous program when you fill in the return on the authority's website.`,
      )}
    </p>
  `;
}

/** Says why there is nothing to post yet, though the return is open. */
const emptyNote = (): Html => html`
  <p class="warn">
    ${L(
      'هذه الفترة تلغي ضريبة فترة سابقة، فلم يبقَ في نهايتها رصيد للتسوية. سوِّ الفترة السابقة أولاً.',
      'This period cancels the VAT of an earlier one, so its end has no balance to settle. Settle the earlier one first.',
    )}
  </p>
`;

/**
 * The button carries both dates of the period, and the handler hands both to settleVat. Reading
 * the last date again at the click could give a different period from the one on the screen.
 */
const settleButton = ({ from, to }: VatPeriod): Html => html`
  <button class="btn primary" data-a="vatsettle" data-id="${from}" data-to="${to}">${L('ترحيل التسوية', 'Post settlement')}</button>
`;

/** Opens the payment of what is still owed for a period, or the receipt of what is still refunded. */
function payButton(period: VatPeriod, settlement: Readonly<VatSettlement> | undefined, owed: number): Html | false {
  // An amount of half a unit or less is taken as settled, as in paymentPill.
  if (Math.abs(owed) <= halfUnit()) return false;
  // The voucher is linked to the settlement only while the amount owed doesn't exceed what the
  // settlement itself has left. If 400 of it is unpaid, a payment of 400 is linked; if 450 is
  // owed, the button still opens a voucher for 450, but without the link. A refund is never
  // linked.
  const isRefund = owed < 0;
  // A refund that came after the period raises what is owed, but not what its settlement has moved to VAT payable.
  const isLinked = settlement && owed <= r2(DUES.vatFor.owed(settlement.id, openBooks) - paidOf('vatFor', settlement.id));
  // The memo ends with the number of the settlement, or with the months of the period if there is
  // none.
  const memo = isRefund ? L('استرداد ضريبة القيمة المضافة', 'VAT refund') : L('سداد ضريبة القيمة المضافة', 'VAT payment');
  return html`
    <button
      class="btn primary"
      data-a="newvoucher"
      data-k="${isRefund ? 'rcpt' : 'pay'}"
      data-acc="${role('vat_pay')}"
      data-amt="${Math.abs(owed)}"
      ${!isRefund && isLinked && html`data-vat="${settlement.id}"`}
      data-memo="${`${memo} ${settlement?.no ?? monthsOf(period)}`}"
    >${isRefund ? L('تسجيل الاسترداد', 'Record refund') : L(`سداد ${taxOffice()}`, `Pay ${taxOffice()}`)}</button>
  `;
}

/** The answer that an entry pays no VAT. */
const NONE = 'none';

/** What an entry by hand is taken for. Who may post can correct that. */
function purposeField({ entry, pays }: EntryByHand, shown: VatPeriod): Html | string {
  const paid = (period: VatPeriod): string => L(`يسدد ضريبة ${monthsOf(period)}`, `Pays the VAT of ${monthsOf(period)}`);
  const none = L('لا يسدد الضريبة، ويدخل في إقرار فترته', 'Pays no VAT: it is in the return of its period');
  // Without the right to post, the purpose is shown as plain text and can't be changed.
  if (!can('gl.post')) return pays ? paid(pays) : none;
  // The list goes back 400 days from the entry, but not beyond the first date of the books: if
  // they began 90 days before the entry, it starts there. The dates are compared as ISO text,
  // which sorts in the order of time.
  const [yearAgo, first] = [addDays(entry.date, -400), firstDate()];
  const offered = vatPeriods(first > yearAgo ? first : yearAgo, entry.date).reverse();
  // The period that the entry pays now may lie outside the range on offer. It is then put in
  // front, as the field would otherwise have no option for its current value.
  const periods = pays && !offered.some(({ from }) => from === pays.from) ? [pays, ...offered] : offered;
  const taxes = [role('vat_out'), role('vat_in')];
  // The answer that it pays no VAT is offered only for an entry with a line on output or input
  // VAT. One that touches only VAT payable can be moved between periods, but not set to none.
  const isOnTax = entry.lines.some(({ acc }) => taxes.includes(acc));
  const options = [...(isOnTax ? [[NONE, none] as const] : []), ...periods.map((period) => [period.to, paid(period)] as const)];
  // The value of an option is the last date of its period. The argument holds the id of the entry
  // and the first date of the return on screen, parted by a space, and the vatpays handler splits
  // it there, so neither may contain a space.
  return sel('', options, pays?.to ?? NONE, { on: `vatpays:${entry.id} ${shown.from}` });
}

/** The entries by hand that lower what is on the accounts of VAT. */
function byHandTable(period: VatPeriod): Html | false {
  // An empty list gives false below, so the heading goes as well as the table.
  const entries = vatByHand(period);
  return (
    entries.length > 0 &&
    html`
      <div class="sec"><b>${L('قيود وسندات على حسابات الضريبة', 'Entries and vouchers on the VAT accounts')}</b></div>
      ${tbl<EntryByHand>(
        [
          { h: L('التاريخ', 'Date'), f: ({ entry }) => D(entry.date) },
          {
            h: L('القيد', 'Entry'),
            f: ({ entry: { id, no } }) => html`<button class="link num" data-a="jeview" data-id="${id}">${no}</button>`,
          },
          { h: L('البيان', 'Memo'), f: ({ entry }) => ownOrder(entry.memo) },
          { h: L('المبلغ', 'Amount'), n: true, f: ({ amount }) => M(amount) },
          { h: L('الغرض', 'Purpose'), f: (row) => purposeField(row, period) },
        ],
        entries,
      )}
    `
  );
}

function openReturn(from: string): void {
  // The date is turned into a full period first, and its own first date is used for the lookups
  // from here on.
  const period = vatPeriodOn(from);
  const included = settlementWith(period);
  // At most one of settlement and later is set. If neither is, no settlement covers the period
  // yet.
  const settlement = isOwn(period, included) ? included : undefined;
  const later = settlement ? undefined : included;
  const isDue = periodsDue().some(({ from }) => from === period.from);
  // This is false unless the period is due, and otherwise an object, even when its balances are 0.
  // The dialog relies on these three states: false shows no preview, balances show the preview and
  // the button, and a due period with empty balances shows emptyNote.
  const balances = isDue && vatToSettle(period.to);
  // Both sides are tested, not the net: 80 out and 80 in have a net of 0 but still leave two
  // accounts to clear.
  const canSettle = balances && (balances.out !== 0 || balances.inn !== 0);
  // With a settlement of its own, the amount comes from that; otherwise from what is outstanding
  // for the period itself.
  const owed = settlement ? vatStillOwed(settlement) : (vatOutstanding().get(period.from) ?? 0);
  const boxes = vatReturn(period.from, period.to);
  // Payment is offered only if the period isn't waiting to be settled and no later settlement
  // includes it. Thus the button to settle and the button to pay never stand side by side.
  openModal({
    cls: 'mid',
    title: html`${L('إقرار ضريبة القيمة المضافة', 'VAT return')} <small>${datesOf(period)}</small>`,
    body: html`
      ${settlement && settledNote(settlement, owed)}
      ${settlement && changeNote(settlement)}
      ${later && html`<p class="note">${settledLater(later)} · ${dateRange(later.from, later.to)}</p>`}
      ${canSettle ? settlementPreview(balances, boxes.net) : balances && emptyNote()}
      ${openingNote(period)}
      ${boxesTable(boxes)}
      ${canSettle && settlementHint()}
      ${byHandTable(period)}
    `,
    foot: html`
      ${canSettle && settleButton(period)}
      ${!balances && !later && payButton(period, settlement, owed)}
      ${jeLink(settlement?.je)}
      <span class="sp"></span>
      ${closeButton(L('إغلاق', 'Close'))}
    `,
  });
}

const returnView = (from: string): void => readingOnce(() => openReturn(from));

/** Says which period an entry by hand pays, if any. */
export function markVatPayment(id: string, paysVat: string | false): void {
  // An id that finds no entry fails the same test as an entry that isn't posted. paysVat is the
  // last date of the period that is paid, or false if the entry pays none.
  const marked = entry(id);
  if (marked?.status !== 'posted' || !mayPayVat(marked)) fail('القيد غير موجود', 'Entry not found');
  markEntry(marked, 'paysVat', paysVat);
}

export function install(): void {
  VIEWS.add({ vat: periodList });
  ACT.add('gl.view', {
    // The id of a row is the first date of its period, which is what returnView expects.
    vatview: (element) => returnView(idOf(element)),
  });
  ON.add({
    vatpays({ value }, argument, kind) {
      const [id = '', from = ''] = argument.split(' ');
      if (kind !== 'change') return;
      // The option none becomes false before it is stored. The list behind is refreshed only if
      // saving succeeded, but the return is opened again either way, so that after a refusal the
      // field goes back to the stored purpose.
      if (succeeded(() => markVatPayment(id, value !== NONE && value), L('تم الحفظ', 'Saved'))) refresh();
      returnView(from);
      // Opening the return again replaces the field that was in use, so the new one is found by
      // the same argument and gets the focus back. The entry may no longer be listed in this
      // return, and then there is nothing to focus.
      document.querySelector<HTMLElement>(`[data-on="vatpays:${argument}"]`)?.focus();
    },
  });
  ACT.add('gl.post', {
    // The period as it is shown: the company may have changed its periods at this moment.
    vatsettle: (button) =>
      finish(() => settleVat(idOf(button), button.dataset['to'] ?? ''), L('تم ترحيل التسوية', 'Settlement posted')),
  });
}
