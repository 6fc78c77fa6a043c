/*
 * Builds a list of dated steps that post ten months of transactions, without running any of them.
 * Each scheduling function registers steps through plan and keeps the getters it needs, so that a
 * payment can reach its bill and an invoice its delivery note. A getter has a value only once its
 * own step has run; the steps must therefore run in the sorted order that demoYear returns, by
 * date and then by place in STEPS. Look-ups of accounts and items sit inside the steps, where they
 * see the books as they are on that day.
 */
import { S } from '../../kernel/state.ts';
import { L } from '../../kernel/texts.ts';
import { addAsset } from '../../ledger/assets/assets.ts';
import { runDepreciation } from '../../ledger/assets/depreciation.ts';
import { disposeAsset } from '../../ledger/assets/disposal.ts';
import { bal } from '../../ledger/balances/balances.ts';
import { addDays, monthEnd, monthsBetween } from '../../ledger/dates.ts';
import { saleBalance, saveSale } from '../../ledger/documents/sales.ts';
import { employee, item, role } from '../../ledger/lookups.ts';
import { netPay, postPayroll, preparePayroll } from '../../ledger/payroll/payroll.ts';
import type { BillLine, Sale, SaleLine, StockDocLine } from '../../ledger/records.ts';
import { postStockDoc, type StockInput } from '../../ledger/stock/stock.ts';
import { settleVat } from '../../ledger/vat/vat.ts';
import {
  approved,
  BANK,
  CASH,
  type Described,
  dueOf,
  enter,
  issued,
  monthAr,
  monthEn,
  pay,
  payBill,
  payInsurance,
  paySalaries,
  receive,
  single,
} from './demo-documents.rules.ts';

/**
 * Ten months of the demo company, January to October 2026. Everything is posted through the ledger, so
 * numbers, stock values, depreciation and VAT follow the normal rules.
 */

/** The order of steps on the same day. */
const STEPS = [
  'capital',
  'goods',
  'bills',
  'invoices',
  'receipts',
  'payments',
  'payroll',
  'depreciation',
  'entries',
  'vat',
] as const;
type Step = (typeof STEPS)[number];

export interface DemoEvent {
  date: string;
  /** Order within the day. */
  p: number;
  fn: () => void;
}

/** Schedules a step. Returns a function that gives later steps its result. */
type Plan = <T>(date: string, step: Step, run: () => T) => () => T;

const LAST_DAY = '2026-10-31';
const TRAVEL = '5209';

function start(plan: Plan): void {
  plan('2026-01-01', 'capital', () =>
    enter({
      date: '2026-01-01',
      memo: L('إيداع رأس مال الشركاء', 'Capital paid in by the partners'),
      ref: 'CAP-2026',
      lines: [
        { acc: BANK, dr: 950000 },
        { acc: CASH, dr: 50000 },
        { acc: role('capital'), cr: 1000000 },
      ],
    }),
  );
  plan('2026-01-01', 'goods', () =>
    addAsset({
      ar: 'أثاث المكتب الرئيسي',
      en: 'Head office furniture',
      cat: 'FUR',
      date: '2026-01-01',
      cost: 60000,
      life: 84,
      depStart: '2026-01',
      funding: 'opening',
      openAccum: 15000,
      location: L('المكتب الرئيسي', 'Head office'),
    }),
  );
}

const QUARTERS = [
  ['2026-01', 'الأول', 'first'],
  ['2026-04', 'الثاني', 'second'],
  ['2026-07', 'الثالث', 'third'],
  ['2026-10', 'الرابع', 'fourth'],
] as const;

/**
 * Each quarter's bill is dated the first and paid four days later, such as R-2 on 2026-04-01 and
 * its payment on 2026-04-05.
 */
function rent(plan: Plan): void {
  QUARTERS.forEach(([ym, ar, en], i) => {
    const date = `${ym}-01`;
    const bill = plan(date, 'bills', () =>
      approved('S-004', date, `R-${i + 1}`, [
        single(`إيجار المكتب الرئيسي عن الربع ${ar} من 2026`, `Head office rent, ${en} quarter 2026`, 45000, role('rent')),
      ]),
    );
    const paid = addDays(date, 4);
    plan(paid, 'payments', () => payBill(paid, bill(), L('سداد إيجار المكتب الرئيسي', 'Head office rent paid')));
  });
}

function equipment(plan: Plan): void {
  // The payment step calls bill() only when it runs, so the payment date must not lie before the
  // bill's.
  const buy = (ct: string, date: string, paid: string, supRef: string, line: BillLine & Described): void => {
    const bill = plan(date, 'bills', () => approved(ct, date, supRef, [line]));
    plan(paid, 'payments', () => payBill(paid, bill(), L(`سداد قيمة ${line.desc}`, `Payment for: ${line.descEn}`)));
  };
  // The extra fields that turn a bill line into an asset. With qty 2 the vehicles cost 120000 in
  // all, and assets later disposes of the first one it finds.
  const asset = (assetCat: string, life: number, qty = 1) => ({ asset: true, assetCat, life, qty });
  buy(
    'S-003',
    '2026-01-05',
    '2026-01-20',
    'SV-2607',
    single('طقم أجهزة رفع مساحي', 'Survey instrument kit', 180000, '', asset('EQP', 60)),
  );
  buy(
    'S-007',
    '2026-02-01',
    '2026-02-28',
    'QD-1183',
    single('سيارة موقع دفع رباعي', 'Four-wheel-drive site vehicle', 60000, '', asset('VEH', 48, 2)),
  );
  buy(
    'S-005',
    '2026-03-01',
    '2026-03-25',
    'KB-0316',
    single('حواسيب محمولة لفريق التصميم', 'Laptops for the design team', 24000, '', asset('CMP', 36)),
  );
}

/**
 * Without billed the goods are received and nothing more happens. Otherwise the bill repeats the
 * receipt's quantities and costs against the grni account, so both carry the same amount: 20 ×
 * 2600 + 10 × 4300 = 95000 for the first purchase. That bill follows 2 days after the receipt, on
 * 2026-02-12, and is paid 28 days later, on 2026-03-12.
 */
function purchases(plan: Plan): void {
  const buy = (
    date: string,
    ct: string,
    lines: StockDocLine[],
    billed?: { key: string; after: number; paidAfter: number },
  ): void => {
    const receipt = plan(date, 'goods', () => postStockDoc({ kind: 'grn', date, wh: 'WH-01', ct, lines }));
    if (!billed) return;
    const billDate = addDays(date, billed.after);
    const bill = plan(billDate, 'bills', () =>
      approved(
        ct,
        billDate,
        `INV-${billed.key}`,
        lines.map(({ item: id, qty, cost = 0 }) => ({
          ...single(item(id)?.ar ?? '', item(id)?.en ?? '', cost, role('grni')),
          qty,
        })),
        { grn: receipt().id },
      ),
    );
    const paid = addDays(billDate, billed.paidAfter);
    plan(paid, 'payments', () => payBill(paid, bill(), L(`سداد بضاعة ${receipt().no}`, `Payment for goods of ${receipt().no}`)));
  };
  const line = (id: string, qty: number, cost: number): StockDocLine => ({ item: id, qty, cost });
  buy('2026-02-10', 'S-001', [line('ITM-001', 20, 2600), line('ITM-002', 10, 4300)], {
    key: 'SENSORS-1',
    after: 2,
    paidAfter: 28,
  });
  buy('2026-02-15', 'S-002', [line('ITM-003', 1000, 48), line('ITM-004', 1500, 22)], { key: 'PIPES-1', after: 1, paidAfter: 30 });
  buy('2026-06-05', 'S-001', [line('ITM-001', 15, 2700), line('ITM-002', 6, 4400)], {
    key: 'SENSORS-2',
    after: 3,
    paidAfter: 30,
  });
  // Stays without a bill in these ten months, as goods received but not yet invoiced. It is also
  // the last receipt planned here.
  buy('2026-09-20', 'S-002', [line('ITM-003', 600, 50)]);
}

/**
 * The pipes must have been received before they can move: 1000 and 1500 came in on 2026-02-15, and
 * 400 and 600 of them go to the site store. The delivery of 2026-04-18 draws on that stock.
 */
function warehouses(plan: Plan): void {
  const move = (input: StockInput) => plan(input.date, 'goods', () => postStockDoc(input));
  move({
    kind: 'trn',
    date: '2026-03-03',
    wh: 'WH-01',
    wh2: 'WH-02',
    memo: L('نقل مواد التمديدات إلى مستودع الموقع', 'Pipe-laying materials for the site store'),
    lines: [
      { item: 'ITM-003', qty: 400 },
      { item: 'ITM-004', qty: 600 },
    ],
  });
  move({
    kind: 'adj',
    date: '2026-06-30',
    wh: 'WH-02',
    memo: L('عجز الجرد نصف السنوي', 'Shortage found in the half-year count'),
    lines: [{ item: 'ITM-003', qty: -5 }],
  });
}

function deliveries(plan: Plan): void {
  // Posts the delivery note, then the invoice at the items' prices, linked to the note by its id,
  // then the receipt. The stations delivered on 2026-07-12 are invoiced on 2026-07-15 and paid on
  // 2026-08-19. Without invoiced it ends after the note, as for the delivery of September.
  const sell = (
    date: string,
    head: Pick<StockInput, 'ct' | 'wh' | 'proj' | 'memo'>,
    goods: Record<string, number>,
    invoiced?: { after: number; paidAfter: number; disc?: number; more?: () => SaleLine[] },
  ): void => {
    const lines = Object.entries(goods).map(([id, qty]) => ({ item: id, qty }));
    const note = plan(date, 'goods', () => postStockDoc({ kind: 'dn', date, ...head, lines }));
    if (!invoiced) return;
    const { ct = '', proj = '' } = head;
    const invoiceDate = addDays(date, invoiced.after);
    const invoice = plan(invoiceDate, 'invoices', () =>
      issued(
        ct,
        invoiceDate,
        [
          ...lines.map(({ item: id, qty }) => ({
            ...single(item(id)?.ar ?? '', item(id)?.en ?? '', item(id)?.price ?? 0, role('sales_rev')),
            item: id,
            qty,
            disc: invoiced.disc ?? 0,
          })),
          ...(invoiced.more?.() ?? []),
        ],
        { proj, dn: note().id },
      ),
    );
    const paid = addDays(invoiceDate, invoiced.paidAfter);
    plan(paid, 'receipts', () => receive(paid, invoice()));
  };
  sell(
    '2026-03-20',
    { ct: 'C-004', wh: 'WH-01', memo: L('أجهزة رصد آبار المراقبة', 'Instruments for the monitoring wells') },
    { 'ITM-001': 6, 'ITM-002': 3 },
    { after: 2, paidAfter: 25 },
  );
  sell(
    '2026-04-18',
    { ct: 'C-001', wh: 'WH-02', proj: 'P-001', memo: L('مواد الخط التجريبي', 'Materials for the test line') },
    { 'ITM-003': 300, 'ITM-004': 450 },
    { after: 2, paidAfter: 30 },
  );
  sell(
    '2026-07-12',
    { ct: 'C-003', wh: 'WH-01', proj: 'P-003', memo: L('محطات الرصد الأربع', 'The four monitoring stations') },
    { 'ITM-001': 8, 'ITM-002': 4 },
    {
      after: 3,
      paidAfter: 35,
      disc: 5,
      // A function, so that the account is looked up when the invoice is written and not while the
      // year is being planned.
      more: () => [
        {
          ...single('معايرة محطة رصد', 'Calibration of a monitoring station', 1500, role('service_rev')),
          item: 'SRV-001',
          qty: 4,
        },
      ],
    },
  );
  sell(
    '2026-09-25',
    { ct: 'C-004', wh: 'WH-01', memo: L('توسعة شبكة الرصد', 'Extension of the monitoring network') },
    { 'ITM-001': 10 },
  );
}

function billing(plan: Plan): void {
  const contracts = [
    { proj: 'P-001', ct: 'C-001', fee: 80000, from: '2026-01', to: '2026-06', lag: 30 },
    { proj: 'P-002', ct: 'C-002', fee: 120000, from: '2026-03', to: '2026-10', lag: 75 },
    { proj: 'P-003', ct: 'C-003', fee: 70000, from: '2026-07', to: '2026-10', lag: 35 },
  ];
  // Assigned while the months are planned and called only when the credit note runs, which is how
  // the note finds the May invoice of P-002.
  let disputed = (): Sale | undefined => undefined;
  for (const { proj, ct, fee, from, to, lag } of contracts)
    for (const ym of monthsBetween(from, to)) {
      const date = monthEnd(ym);
      const line = () =>
        single(`أتعاب هندسية عن شهر ${monthAr(ym)}`, `Engineering fees for ${monthEn(ym)}`, fee, role('project_rev'));
      // The last fee of P-003 is only saved, not issued, and gets no receipt.
      if (proj === 'P-003' && ym === to) {
        plan(date, 'invoices', () => saveSale({ kind: 'inv', ct, date, due: dueOf(ct, date), proj, lines: [line()] }));
        continue;
      }
      const invoice = plan(date, 'invoices', () => issued(ct, date, [line()], { proj }));
      if (proj === 'P-002' && ym === '2026-05') disputed = invoice;
      const paid = addDays(date, lag);
      // The dates are ISO text, so comparing them as strings follows the calendar. With a lag of
      // 75 days the July invoice of P-002 is paid on 2026-10-14, while the one of August would
      // fall on 2026-11-14 and stays open. The balance is checked when the step runs, as a credit
      // note may have reduced it by then.
      if (paid <= LAST_DAY) plan(paid, 'receipts', () => saleBalance(invoice()) > 0 && receive(paid, invoice()));
    }
  // Dated before the May invoice is paid on 2026-08-14, so it lowers what is still owed on it.
  plan('2026-06-10', 'invoices', () =>
    issued(
      'C-002',
      '2026-06-10',
      [single('خصم زيارات إشراف لم تُنفذ', 'Supervision visits not carried out', 5000, role('project_rev'))],
      {
        kind: 'cn',
        proj: 'P-002',
        orig: disputed()?.id,
        notes: L('حسب محضر اجتماع 8 يونيو 2026', 'As agreed in the meeting of 8 June 2026'),
      },
    ),
  );
  const advice = plan('2026-08-18', 'invoices', () =>
    issued('C-001', '2026-08-18', [
      single('استشارة فنية لتقليل فاقد المياه', 'Technical advice on reducing water losses', 45000, role('service_rev')),
    ]),
  );
  // A part payment: 30000 towards a fee of 45000, so the rest stays open.
  plan('2026-09-20', 'receipts', () => receive('2026-09-20', advice(), 30000));
}

function subcontractors(plan: Plan): void {
  const bill = plan('2026-04-30', 'bills', () =>
    approved('S-006', '2026-04-30', 'MJ-118', [single('حفر جسات اختبار التربة', 'Soil-test boreholes', 35000, '5102')], {
      proj: 'P-002',
    }),
  );
  plan('2026-06-12', 'payments', () =>
    payBill('2026-06-12', bill(), L('سداد مستخلص مقاول الباطن', 'Subcontractor’s claim paid')),
  );
  // No payment is planned for this bill, so it is still owed at the end.
  plan('2026-08-31', 'bills', () =>
    approved(
      'S-006',
      '2026-08-31',
      'MJ-164',
      [single('إنشاء قواعد محطات الرصد', 'Foundations of the monitoring stations', 28000, '5102')],
      { proj: 'P-003' },
    ),
  );
}

function expenses(plan: Plan): void {
  for (const ym of monthsBetween('2026-01', '2026-10')) {
    const date = `${ym}-12`;
    const memo = () => L(`كهرباء ومياه واتصالات ${monthAr(ym)}`, `Electricity, water and telecom, ${monthEn(ym)}`);
    // The month number modulo 3 varies the amount: January 2950, February 3100, March 2800, then
    // the same again from April.
    plan(date, 'payments', () => pay(date, role('utilities'), 2800 + 150 * (Number(ym.slice(5)) % 3), memo(), { fee: 15 }));
  }
  plan('2026-01-15', 'payments', () =>
    pay(
      '2026-01-15',
      role('fees'),
      12000,
      L('تجديد التراخيص والاشتراك السنوي للغرفة التجارية', 'Licence renewals and chamber of commerce subscription'),
    ),
  );
  plan('2026-05-10', 'payments', () =>
    pay('2026-05-10', TRAVEL, 6400, L('تذاكر سفر فريق الإشراف إلى جدة', 'Flights to Jeddah for the supervision team'), {
      method: CASH,
    }),
  );
  const account = (id: string, kind: 'adv' | 'cust'): string => employee(id)?.accs?.[kind] ?? '';
  // Comes back through payroll, which withholds 1500 in August and again in September.
  plan('2026-08-05', 'payments', () =>
    pay('2026-08-05', account('E-003', 'adv'), 3000, L('سلفة تُسترد على قسطين', 'Advance, repaid in two instalments'), {
      method: CASH,
    }),
  );
  plan('2026-10-03', 'payments', () =>
    pay('2026-10-03', account('E-001', 'cust'), 5000, L('عهدة مصروفات موقع جدة', 'Custody for site expenses in Jeddah'), {
      method: CASH,
    }),
  );
  // Settles 3200 of the 5000 handed out on 2026-10-03, so 1800 stays with the employee.
  plan('2026-10-20', 'entries', () =>
    enter({
      date: '2026-10-20',
      memo: L('تسوية جزء من عهدة موقع جدة', 'Part of the Jeddah site custody settled'),
      ref: 'CUST-01',
      lines: [
        { acc: TRAVEL, dr: 3200, proj: 'P-002' },
        { acc: account('E-001', 'cust'), cr: 3200 },
      ],
    }),
  );
}

function payroll(plan: Plan): void {
  for (const ym of monthsBetween('2026-01', '2026-09')) {
    const date = monthEnd(ym);
    const run = plan(date, 'payroll', () => {
      const prepared = preparePayroll(ym);
      const line = prepared.lines.find((row) => row.emp === 'E-003');
      // The deduction has to be in the prepared run before postPayroll gets it by id, and net is
      // worked out again because it depends on ded. The loop ends with September, so 2 × 1500
      // repays the advance of 3000 exactly.
      if (line && ym >= '2026-08') {
        line.ded = 1500;
        line.net = netPay(line);
      }
      const posted = postPayroll(prepared.id);
      paySalaries(posted);
      return posted;
    });
    const insured = addDays(date, 15);
    plan(insured, 'payments', () => payInsurance(insured, run()));
  }
  // October is only prepared: no posting, salaries or insurance follow.
  plan(LAST_DAY, 'payroll', () => preparePayroll('2026-10'));
}

function assets(plan: Plan): void {
  for (const ym of monthsBetween('2026-01', '2026-09')) plan(monthEnd(ym), 'depreciation', () => runDepreciation(ym));
  // Takes the first asset of the category VEH, which the purchase of 2026-02-01 has to have
  // created by then.
  plan('2026-10-10', 'invoices', () =>
    disposeAsset(S.assets.find((row) => row.cat === 'VEH')?.id ?? '', {
      date: '2026-10-10',
      proceeds: 52000,
      method: BANK,
      withVat: true,
    }),
  );
}

function taxes(plan: Plan): void {
  plan('2026-06-30', 'entries', () =>
    enter({
      date: '2026-06-30',
      memo: L('إثبات زكاة النصف الأول من السنة', 'Zakat accrued for the first half of the year'),
      ref: 'ZK-H1',
      lines: [
        { acc: role('zakat'), dr: 15000 },
        { acc: role('zakat_pay'), cr: 15000 },
      ],
    }),
  );
  // The vat step is last in STEPS, so settling on the last day of a quarter includes that day's
  // invoices, payroll and other entries. The quarter that starts in October is not settled.
  for (const [from, to, paid] of [
    ['2026-01-01', '2026-03-31', '2026-04-28'],
    ['2026-04-01', '2026-06-30', '2026-07-29'],
    ['2026-07-01', '2026-09-30', '2026-10-29'],
  ] as const) {
    const settlement = plan(to, 'vat', () => settleVat(from, to));
    plan(paid, 'payments', () => {
      // The balance includes refunds of earlier quarters.
      const owed = bal(role('vat_pay'));
      // Nothing is paid when the balance is zero or in the company's favour.
      if (owed > 0)
        pay(paid, role('vat_pay'), owed, L(`سداد ضريبة القيمة المضافة ${settlement().no}`, `VAT payment ${settlement().no}`), {
          vatFor: settlement().id,
        });
    });
  }
}

/** All steps in chronological order. */
export function demoYear(): DemoEvent[] {
  const events: DemoEvent[] = [];
  // Each call has a result of its own that fn fills and the getter reads. Called before its step
  // has run, the getter returns undefined although its type says otherwise.
  const plan: Plan = (date, step, run) => {
    let result: ReturnType<typeof run> | undefined;
    events.push({
      date,
      p: STEPS.indexOf(step),
      fn() {
        result = run();
      },
    });
    return () => result as ReturnType<typeof run>;
  };
  for (const schedule of [
    start,
    rent,
    equipment,
    purchases,
    warehouses,
    deliveries,
    billing,
    subcontractors,
    expenses,
    payroll,
    assets,
    taxes,
  ])
    schedule(plan);
  // On 2026-01-01 the capital (0) comes first, then the furniture (1), then the rent bill (2).
  // Steps with the same date and the same p keep the order in which they were planned, because
  // sort is stable.
  return events.sort((a, b) => (a.date === b.date ? a.p - b.p : a.date < b.date ? -1 : 1));
}
