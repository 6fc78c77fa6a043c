/*
 * Draws the page of one lease, with its key figures, a note on what to record, totals by year and
 * the monthly schedule, and exports that schedule to Excel. showLease puts the id into UI.f and
 * changes the route; leaseCard reads the id back, computes the position once with lsNow and hands
 * it to the functions that draw the parts. Exempt leases show a rent expense where the others show
 * liability, interest and depreciation. The buttons only name an action and carry the lease's id
 * in data attributes.
 */
import { type Html, html } from '../../kernel/html.ts';
import { UI } from '../../kernel/state.ts';
import { L, ltr, monthsText, nm } from '../../kernel/texts.ts';
import { monLabel, monthEnd, todayISO } from '../../ledger/dates.ts';
import { accLabel, contact } from '../../ledger/lookups.ts';
import { fmt, sum } from '../../ledger/money.ts';
import { exportExcel } from '../../output/workbooks/export-excel.ts';
import type { SheetSpec } from '../../output/workbooks/workbook.ts';
import { kpis, M, ownOrder } from '../../shell/cells.ts';
import { go } from '../../shell/frame.ts';
import { ico } from '../../shell/icons.ts';
import type { ViewResult } from '../../shell/registries.ts';
import { type TableColumn, tbl } from '../../shell/tables/tables.ts';
import { lastMonth } from '../month-run.ts';
import { LEX, leaseTerm, lsStatus, monthsToPost } from './lease-cells.ts';
import { leaseList } from './lease-list.ts';
import { type LeasePosition, type LeaseScheduleRow, lsNow, lsSchedule, monthsDue } from './lease-schedule.rules.ts';
import { isBooked, isOver, isRunning, type Lease, lease, lsPosted } from './leases.rules.ts';
import { accountOfBills, leftOnAccounts } from './leases.ts';

/** The card of a lease: its figures, its years and its months. */

export function showLease(id: string): void {
  // Set before the route changes, because leaseCard finds its lease through this field alone.
  UI.f['lid'] = id;
  go('leasecard');
}

const head = (known: Readonly<Lease>): Html => html`
  <header class="phead">
    <button class="btn ghost sm back" data-a="go" data-r="leases">
      <span aria-hidden="true">${L('→', '←')}</span> ${L('كل العقود', 'All leases')}
    </button>
    <h2>${ownOrder(`${known.code} · ${known.desc}`)}</h2>
    ${lsStatus(known)}
    <p>
      ${ownOrder(nm(contact(known.ct)) || L('بدون مؤجر محدد', 'No lessor set'))} · ${leaseTerm(known)} · ${L(...LEX[known.exempt])}
    </p>
  </header>
`;

/**
 * The monthly rent of an exempt lease is read from the first row of its schedule, so a last month
 * that differs by rounding does not show here. The count of posted months is the number of keys in
 * the lease's record of postings.
 */
function figures(known: Readonly<Lease>, { s, liab, due }: LeasePosition): Html {
  if (s.exempt)
    return kpis([
      [L('إجمالي الدفعات', 'Total payments'), M(s.total, 0)],
      [L('مصروف الإيجار الشهري', 'Monthly rent expense'), M(s.rows[0]?.exp, 0), L('بقسط ثابت', 'Straight line')],
      [
        L('أشهر مرحّلة', 'Months posted'),
        html`<span class="num">${Object.keys(lsPosted(known)).length} / ${s.n}</span>`,
        monthsToPost(due),
      ],
    ]);
  // The total interest covers the whole schedule, whether its months are posted or not, while the
  // liability today comes from the position that lsNow worked out.
  return kpis([
    [
      L('التزام الإيجار الأولي', 'Initial lease liability'),
      M(s.pv, 0),
      `${L('القيمة الحالية بمعدل ', 'Present value at ')}${ltr(`${fmt(known.rate, 2)}%`)}`,
    ],
    [L('أصل حق الاستخدام', 'Right-of-use asset'), M(s.rou, 0), L('يُهلك على ', 'Depreciated over ') + monthsText(s.n, true)],
    [
      L('إجمالي الفائدة', 'Total interest'),
      M(
        sum(s.rows, ({ int }) => int),
        0,
      ),
      L('على مدة العقد', 'Over the term'),
    ],
    [L('الالتزام اليوم', 'Liability today'), M(liab, 0), monthsToPost(due)],
  ]);
}

const exemptNote = (): string =>
  L(
    'عقد مُعفى: يُرحّل مصروف إيجار بقسط ثابت كل شهر، ولا يُسجَّل أصل أو التزام.',
    'Exempt lease: a straight-line rent expense posts each month, with no asset or liability.',
  );

const measuredNote = (): string =>
  L(
    'كل شهر يُرحّل قيد واحد: إهلاك أصل حق الاستخدام، وفائدة التزام الإيجار.',
    'Each month one entry posts: depreciation of the right-of-use asset and interest on the lease liability.',
  );

/** Where the bills and payments of the lessor belong. On an expense account, the rent would count twice. */
function billsNote(known: Readonly<Lease>): string {
  // A payment account on the lease settles the matter: the payment posts with the month, so the
  // lessor's documents must stay out. Only without one does accountOfBills name the account for
  // them, and if it names none, the note adds nothing.
  if (known.cash)
    return L(
      `تُرحّل معه الدفعة من الحساب ${accLabel(known.cash)}، فلا تسجّل للمؤجر فواتير ولا سندات صرف، وإلا حُسب الإيجار مرتين. إن كانت تصلك منه فواتير ضريبية فأدخل العقد بلا حساب سداد.`,
      `The payment posts with it, from the account ${accLabel(known.cash)}: record no bills or payments of the lessor, or the rent counts twice. If you get tax invoices, enter the lease without a payment account.`,
    );
  const account = accountOfBills(known);
  return account
    ? L(
        `سجّل فواتير المؤجر على الحساب ${accLabel(account)}، أو سندات الصرف إن لم تكن له فواتير. أما على حساب مصروف فيُحسب الإيجار مرتين.`,
        `Record the lessor's bills on the account ${accLabel(account)}, or your payment vouchers if there are no bills. On an expense account, the rent counts twice.`,
      )
    : '';
}

/** What is left to do for a lease that is over: nothing more is posted, so its balances stay until somebody clears them. */
function endNote(known: Readonly<Lease>): string {
  // The sign becomes a word: an amount of 250 reads as 250 credit, one of -250 as 250 debit.
  const left = leftOnAccounts(known).map(({ account, amount }) => {
    const side = amount > 0 ? L('دائن', 'credit') : L('مدين', 'debit');
    return `${nm(account)} ${ltr(fmt(Math.abs(amount)))} ${side}`;
  });
  const over = L('انتهى العقد، ولا تُرحّل له أشهر أخرى.', 'The lease is over, and no further months are posted.');
  // With all accounts cleared there is nothing to ask of the user, so the note stops after its
  // first sentence.
  if (!left.length) return over;
  const balances = left.join(L('، ', ', '));
  return `${over} ${L(
    `الأرصدة المتبقية من القيود التي مرجعها ${ltr(known.code)}: ${balances}. أقفلها بقيد يومية بالمرجع نفسه.`,
    `Entries with the reference ${known.code} have left these balances: ${balances}. Clear them with a journal entry that has the same reference.`,
  )}`;
}

/**
 * A lease that is over gets only the end note, as the advice on monthly entries and bills no
 * longer applies to it.
 */
const noteOf = (known: Readonly<Lease>): string =>
  isOver(known) ? endNote(known) : `${known.exempt ? exemptNote() : measuredNote()} ${billsNote(known)}`;

interface LeaseYear {
  year: string;
  months: LeaseScheduleRow[];
}

/** The months of a schedule by calendar year. */
function yearsOf(rows: readonly LeaseScheduleRow[]): LeaseYear[] {
  // A Map keeps the order in which keys are first set, so years and their months stay in schedule
  // order. Rows from 2025-11 to 2026-02 give two years of two months each.
  const years = new Map<string, LeaseScheduleRow[]>();
  for (const row of rows) {
    const year = row.ym.slice(0, 4);
    years.set(year, [...(years.get(year) ?? []), row]);
  }
  return [...years].map(([year, months]) => ({ year, months }));
}

/**
 * Expenses and payments are summed over the months of a year. The liability is a balance, so its
 * column takes the closing figure of the year's last month instead; this relies on the rows being
 * in order of month.
 */
function yearTable(rows: readonly LeaseScheduleRow[], exempt: boolean): Html {
  // Takes the figure to add up and returns the cell function of a column, so that each column only
  // has to name its figure.
  const total =
    (of: (row: LeaseScheduleRow) => number) =>
    ({ months }: LeaseYear): Html =>
      M(sum(months, of));
  const payments: TableColumn<LeaseYear> = { h: L('الدفعات', 'Payments'), n: true, f: total(({ pay }) => pay) };
  const year: TableColumn<LeaseYear> = { h: L('السنة', 'Year'), f: ({ year }) => html`<span class="num">${year}</span>` };
  const columns: TableColumn<LeaseYear>[] = exempt
    ? [year, { h: L('مصروف الإيجار', 'Rent expense'), n: true, f: total(({ exp }) => exp) }, payments]
    : [
        year,
        { h: L('الفائدة', 'Interest'), n: true, f: total(({ int }) => int) },
        { h: L('الإهلاك', 'Depreciation'), n: true, f: total(({ dep }) => dep) },
        {
          h: L('إجمالي المصروف', 'Total expense'),
          n: true,
          f: (row) => html`<b>${total(({ int, dep }) => int + dep)(row)}</b>`,
        },
        payments,
        { h: L('الالتزام آخر السنة', 'Liability at year end'), n: true, f: ({ months }) => M(months.at(-1)?.close) },
      ];
  return tbl(columns, yearsOf(rows));
}

function monthTable(known: Readonly<Lease>, rows: readonly LeaseScheduleRow[]): Html {
  const today = todayISO();
  // Builds a column from the name of a row's field, so heading and figure are paired in one place.
  const amount = (h: string, key: 'open' | 'int' | 'dep' | 'exp' | 'close'): TableColumn<LeaseScheduleRow> => ({
    h,
    n: true,
    f: (row) => M(row[key]),
  });
  // The order of the tests matters. A posted month stays posted after the lease is over, while an
  // unposted month of such a lease gets a dash, since it will not be posted any more. Only for the
  // remaining months does the date decide.
  const state = ({ ym }: LeaseScheduleRow): Html => {
    if (lsPosted(known)[ym]) return html`<span class="good">${L('مرحّل', 'Posted')}</span>`;
    if (isOver(known)) return html`—`;
    // ISO dates compare correctly as text. A month is due from its last day on: July 2026 shows as
    // due on 2026-07-31 and as later on 2026-07-30.
    if (monthEnd(ym) <= today) return html`<span class="worse">${L('مستحق', 'Due')}</span>`;
    return html`<span class="muted">${L('لاحقاً', 'Later')}</span>`;
  };
  return tbl(
    [
      { h: L('الشهر', 'Month'), f: ({ ym }) => monLabel(ym, true) },
      ...(known.exempt
        ? [amount(L('مصروف الإيجار', 'Rent expense'), 'exp')]
        : [
            amount(L('رصيد أول الشهر', 'Opening'), 'open'),
            amount(L('الفائدة', 'Interest'), 'int'),
            amount(L('الإهلاك', 'Depreciation'), 'dep'),
          ]),
      { h: L('الدفعة', 'Payment'), n: true, f: ({ pay }) => (pay ? M(pay) : '—') },
      ...(known.exempt ? [] : [amount(L('رصيد آخر الشهر', 'Closing'), 'close')]),
      { h: L('الترحيل', 'Posted'), f: state },
    ],
    rows,
  );
}

/**
 * Which buttons appear follows from the state of the lease. Activation is offered only to a lease
 * that is not exempt and has no commencement entry. Editing and deleting disappear once anything
 * is booked, and ending appears only from then on, while the lease is running.
 */
function buttons(known: Readonly<Lease>): Html {
  const { id, exempt, initE } = known;
  // Read once, so that the test for due months, the label of the button and the month it sends
  // agree.
  const month = lastMonth();
  return html`
    ${
      !exempt &&
      !initE &&
      html`
        <button class="btn primary" data-a="lsact" data-id="${id}">
          ${ico('check', 16)}
          <span class="lbl">${L('تفعيل وترحيل قيد البداية', 'Activate and post the commencement entry')}</span>
        </button>
      `
    }
    ${
      monthsDue(known, month).length > 0 &&
      html`
        <button class="btn primary" data-a="lsrun" data-id="${id}" data-m="${month}">
          ${ico('check', 16)}
          <span class="lbl">${L('ترحيل حتى ', 'Post through ')}${monLabel(month)}</span>
        </button>
      `
    }
    ${
      isBooked(known) &&
      isRunning(known) &&
      html`<button class="btn danger" data-a="lsendask" data-id="${id}">${L('إنهاء العقد', 'End lease')}</button>`
    }
    ${
      !isBooked(known) &&
      html`
        <button class="btn" data-a="lsedit" data-id="${id}">${ico('edit', 16)}<span class="lbl">${L('تعديل', 'Edit')}</span></button>
        <button class="btn danger" data-a="lsdel" data-id="${id}">${ico('trash', 16)}<span class="lbl">${L('حذف', 'Delete')}</span></button>
      `
    }
  `;
}

export function leaseCard(): ViewResult {
  const known = lease(UI.f['lid']);
  // The stored id may be missing or match no lease. The route is then set to the list as well, so
  // that it agrees with what is drawn.
  if (!known) {
    UI.route = 'leases';
    return leaseList();
  }
  // Figures and tables share this one position, so they cannot show different schedules.
  const position = lsNow(known);
  const { rows, exempt } = position.s;
  return {
    acts: buttons(known),
    body: html`
      ${head(known)}
      ${figures(known, position)}
      <div class="note">${noteOf(known)}</div>
      <div id="ls_ask"></div>
      <section class="panel">
        <header class="ph"><h2>${L('الملخص السنوي', 'By year')}</h2></header>
        ${yearTable(rows, exempt)}
      </section>
      <section class="panel">
        <header class="ph">
          <h2>${L('الجدول الشهري', 'Monthly schedule')}</h2>
          <span class="end">
            <button class="btn sm" data-a="lsxls" data-id="${known.id}">
              ${ico('sheet', 15)}${L('جدول العقد Excel', 'Schedule to Excel')}
            </button>
          </span>
        </header>
        ${monthTable(known, rows)}
      </section>
    `,
  };
}

/**
 * Unlike the table on the page, the sheet has the same columns for exempt and other leases. The
 * cells follow the order of the headings, with the month first and then the six amounts, so a
 * change to one list needs the same change in the other.
 */
function scheduleSheet(known: Readonly<Lease>): SheetSpec {
  const amounts = [
    L('رصيد أول الشهر', 'Opening'),
    L('الفائدة', 'Interest'),
    L('الإهلاك', 'Depreciation'),
    L('مصروف الإيجار', 'Rent expense'),
    L('الدفعة', 'Payment'),
    L('رصيد آخر الشهر', 'Closing'),
  ];
  return {
    title: L('جدول عقد الإيجار ', 'Lease schedule ') + known.code,
    file: `lease-${known.code}`,
    cols: [{ h: L('الشهر', 'Month'), t: 'text' }, ...amounts.map((h) => ({ h, t: 'money' as const }))],
    rows: lsSchedule(known).rows.map(({ ym, open, int, dep, exp, pay, close }) => ({
      cells: [monLabel(ym, true), open, int, dep, exp, pay, close],
    })),
  };
}

/**
 * An unknown id gives undefined and starts no export.
 */
export function exportSchedule(id: string): Promise<boolean> | undefined {
  const known = lease(id);
  return known && exportExcel(() => scheduleSheet(known));
}
