/*
 * Writes sample records into S, partly through the modules' own save, approve and post functions,
 * partly by pushing finished rows into its lists. The exported functions take no arguments and
 * pass results on only through S, so their order matters: landed costs look for a goods receipt
 * that is already posted, and the bins look for the stock that production has made. Quotations and
 * orders are dated from today, while the stock postings have fixed dates in October 2026.
 */
import { keep } from '../../kernel/atomic.ts';
import { nowISO } from '../../kernel/clock.ts';
import { uid } from '../../kernel/random.ts';
import { P, S } from '../../kernel/state.ts';
import { L } from '../../kernel/texts.ts';
import { addDays, todayISO, ymOf } from '../../ledger/dates.ts';
import { approveBill, saveBill } from '../../ledger/documents/bills.ts';
import { item } from '../../ledger/lookups.ts';
import { r4 } from '../../ledger/money.ts';
import { nextNo } from '../../ledger/numbers.ts';
import { itemQty, postStockDoc, stockMap } from '../../ledger/stock/stock.ts';
import { saveBom } from '../../management/production/bill-of-materials.ts';
import { produce, saveOrder as saveProduction } from '../../management/production/production.ts';
import { ldClr, postLandedCosts } from '../../trading/landed-costs/landed-costs.ts';
import type { OrderLine, OrderStatus } from '../../trading/orders/orders.rules.ts';
import { moveOrder, type OrderInput, saveOrder } from '../../trading/orders/orders.ts';
import type { Opportunity } from '../../trading/pipeline/leads.rules.ts';
import { savePriceList } from '../../trading/prices/price-lists.ts';
import { addDemoReps } from '../../trading/reps/demo-reps.rules.ts';
import { createBins } from '../../warehouse/bins/bins.ts';
import '../../trading/pipeline/leads.rules.ts';
import '../../warehouse/counts/counts.rules.ts';

/** Sales and stock of the demo company beyond its invoices: opportunities, quotations, orders, prices, production, a count. */

export const reps = (): void => addDemoReps(S, P.lang === 'en');

export function pipeline(): void {
  const today = todayISO();
  // The defaults come first and the given fields last, so a lead states only what differs: the one
  // from the web gives no stage and stays new.
  const opportunity = (fields: Partial<Opportunity>): Opportunity => ({
    id: uid(),
    co: '',
    name: '',
    phone: '',
    email: '',
    src: 'other',
    stage: 'new',
    value: 0,
    prob: '',
    nextAct: '',
    nextDate: '',
    lostWhy: '',
    created: '2026-08-01',
    owner: 'admin',
    notes: [],
    ...fields,
  });
  keep(S.leads).push(
    opportunity({
      co: L('بلدية محافظة الواحات', 'Alwahat Governorate Municipality'),
      name: L('م. نايف السبيعي', 'Nayef Alsubaie'),
      src: 'tender',
      stage: 'prop',
      value: 680_000,
      nextAct: L('تسليم العرض الفني المعدل', 'Hand in the revised technical proposal'),
      nextDate: addDays(today, 3),
      created: '2026-09-14',
    }),
    opportunity({
      co: L('فرع مرفق مياه الشمال', 'Northern Water Utility, branch'),
      name: L('هند العجمي', 'Hind Alajmi'),
      src: 'ref',
      stage: 'qual',
      value: 420_000,
      nextAct: L('الاتصال لتحديد موعد الزيارة', 'Call to arrange the site visit'),
      nextDate: addDays(today, -2),
      created: '2026-10-05',
    }),
    opportunity({
      co: L('مجموعة دار الريحان العقارية', 'Dar Alraihan Real Estate Group'),
      name: L('بدر المطرفي', 'Badr Almutrafi'),
      src: 'web',
      value: 150_000,
      nextAct: L('إرسال الملف التعريفي', 'Send the company profile'),
      nextDate: addDays(today, 1),
      created: '2026-11-10',
    }),
    opportunity({
      co: L('هيئة تطوير وادي الياقوت', 'Wadi Alyaqout Development Authority'),
      name: L('د. منال القصيبي', 'Dr Manal Alqusaibi'),
      src: 'event',
      stage: 'nego',
      value: 960_000,
      prob: 70,
      nextAct: L('اجتماع شروط الدفع', 'Meeting on the payment terms'),
      nextDate: addDays(today, 5),
      created: '2026-08-20',
    }),
    opportunity({
      co: L('شركة سنديان الصناعية', 'Sindyan Industrial Company'),
      name: L('عمر باوزير', 'Omar Bawazir'),
      src: 'call',
      stage: 'lost',
      value: 210_000,
      lostWhy: L('اختاروا عرضاً أقل سعراً', 'They chose a cheaper offer'),
      created: '2026-08-01',
      closed: '2026-10-12',
    }),
    opportunity({
      co: L('مؤسسة خضرة الوادي للخدمات البيئية', 'Khudrat Alwadi Environmental Services'),
      name: L('سعد الرويلي', 'Saad Alruwaili'),
      src: 'ref',
      stage: 'won',
      value: 180_000,
      ct: 'C-004',
      created: '2026-09-02',
      closed: `${ymOf(today)}-05`,
    }),
  );
}

/**
 * Price and description are read from the item at the moment of the call; an unknown id gives
 * price 0 and an empty description. Passing undefined as the price keeps the item's own price and
 * still lets a discount follow.
 */
const line = (id: string, qty: number, price = item(id)?.price ?? 0, disc = 0): OrderLine => ({
  item: id,
  desc: L(item(id)?.ar ?? '', item(id)?.en ?? ''),
  qty,
  price,
  disc,
  tax: 'S',
});

/**
 * Saves each order first and then takes it through its states one move at a time, so the accepted
 * quotation has passed through sent. Without states an order stays as saveOrder left it.
 */
export function orders(): void {
  const today = todayISO();
  const add = (
    kind: OrderInput['kind'],
    ct: string,
    daysAgo: number,
    validDays: number,
    lines: OrderLine[],
    ...states: OrderStatus[]
  ): void => {
    const date = addDays(today, -daysAgo);
    // Counted from today and not from the date of the order: a quotation 26 days old and valid for
    // 4 more runs 30 days in all, and -30 gives one that ran out 30 days ago.
    const valid = addDays(today, validDays);
    const wh = kind === 'po' ? { wh: 'WH-01' } : {};
    const { id } = saveOrder({ kind, ct, date, valid, proj: '', ref: '', notes: '', lines, ...wh });
    for (const state of states) moveOrder(id, state);
  };
  add('qt', 'C-003', 26, 4, [line('ITM-001', 6), line('SRV-001', 6)], 'sent');
  add('qt', 'C-004', 12, 18, [line('ITM-002', 4, undefined, 5), line('SRV-001', 4)], 'sent', 'accepted');
  add('qt', 'C-001', 3, 27, [line('ITM-003', 250), line('ITM-004', 250)]);
  add('qt', 'C-002', 60, -30, [line('SRV-001', 10)], 'sent', 'rejected');
  add('so', 'C-001', 8, 12, [line('ITM-003', 120), line('ITM-004', 200)]);
  add('so', 'C-003', 2, 20, [line('ITM-002', 2), line('SRV-001', 2)]);
  add('po', 'S-001', 9, 11, [line('ITM-001', 12, 2650), line('ITM-002', 8, 4350)], 'sent');
  add('po', 'S-002', 1, 14, [line('ITM-003', 800, 49)]);
}

export function priceList(): void {
  savePriceList(
    {
      code: 'PL-01',
      ar: 'أسعار العملاء الدائمين',
      en: 'Regular customers',
      adj: -5,
      from: '2026-01-01',
      to: '',
      active: true,
      rows: [
        { item: 'ITM-001', min: 1, price: 4000 },
        { item: 'ITM-001', min: 10, price: 3850 },
        { item: 'ITM-003', min: 500, price: 78 },
      ],
    },
    ['C-001', 'C-003'],
  );
}

/** Freight of the last goods receipt, which becomes part of the value of the goods. */
export function landedCosts(): void {
  // Takes the last posted receipt by its place in the list, not by its date. Without one there is
  // nothing to add the freight to, and no bill is written either.
  const receipt = S.stockDocs.findLast(({ kind, status }) => kind === 'grn' && status === 'posted');
  if (!receipt) return;
  // The bill and the landed costs use this same account and the same 1800, so that what the bill
  // charges to it is what goes into the value of the goods. Change both together.
  const account = ldClr();
  const [desc, descEn] = ['شحن وتخليص أنابيب', 'Freight and clearance of pipes'];
  const bill = saveBill({
    ct: 'S-002',
    date: '2026-10-06',
    due: '2026-11-05',
    supRef: 'FR-2210',
    lines: [{ desc, descEn, qty: 1, price: 1800, tax: 'S', acc: account }],
  });
  approveBill(bill.id);
  postLandedCosts({
    date: '2026-10-07',
    grns: [receipt.id],
    basis: 'value',
    costs: [{ d: L(desc, descEn), acc: account, amt: 1800 }],
  });
}

/** A monitoring station that the company assembles itself: two were made, more are planned. */
export function production(): void {
  // The id is fixed rather than made by uid, because the bill of materials and the bins refer to
  // KIT-001.
  keep(S.items).push({
    id: 'KIT-001',
    code: 'KIT-001',
    ar: 'محطة رصد مجمعة',
    en: 'Assembled monitoring station',
    type: 'stock',
    cat: 'INS',
    unit: 'pcs',
    unitAr: 'قطعة',
    price: 14_500,
    cost: 8200,
    reorder: 1,
    tax: 'S',
    active: true,
  });
  saveBom('', {
    code: 'BOM-001',
    item: 'KIT-001',
    out: 1,
    labour: 450,
    ovh: 150,
    lines: [
      { item: 'ITM-001', qty: 1 },
      { item: 'ITM-002', qty: 1 },
      { item: 'ITM-004', qty: 25 },
    ],
  });
  // Relies on saveBom adding the new bill at the end of the list.
  const bom = S.boms.at(-1)?.id ?? '';
  // By the bill, two kits use 2 of ITM-001, 2 of ITM-002 and 50 of ITM-004, which have to be in
  // WH-01 by then.
  produce('', { bom, qty: 2, wh: 'WH-01', date: '2026-10-18' });
  saveProduction('', { bom, qty: 3, wh: 'WH-01', date: todayISO() });
}

/** The bins of the main warehouse, and the instruments that were put into them. */
export function bins(): void {
  createBins('WH-01', { aisles: 'A-B', racks: [1, 3], levels: [1, 2] });
  const balances = stockMap();
  const stored = [
    ['ITM-001', 'A-01-1'],
    ['ITM-002', 'A-01-2'],
    ['ITM-004', 'B-02-1'],
    ['KIT-001', 'B-01-1'],
  ] as const;
  // Each item gets two lines that cancel out in quantity: one takes the stock out without a bin,
  // the other puts it back into its bin at the average value per unit. With 9 pieces on hand the
  // lines are -9 and 9. The average comes from the item's whole balance; for an item without a
  // balance the defaults give a cost of 0.
  const lines = stored.flatMap(([id, bin]) => {
    const qty = itemQty(id, 'WH-01');
    const { qty: all = 1, value = 0 } = balances.get(id) ?? {};
    return [
      { item: id, qty: -qty },
      { item: id, qty, cost: r4(value / all), bin },
    ];
  });
  postStockDoc({
    kind: 'adj',
    date: '2026-10-20',
    wh: 'WH-01',
    memo: L('توزيع البضاعة على المواقع', 'Goods put into their bins'),
    lines,
  });
}

/** A count under way in the site store. */
export function stockCount(): void {
  const author = { at: nowISO(), by: 'store', byName: L('أمين المستودع', 'Storekeeper') };
  const cnt = `SC${uid()}`;
  keep(S.counts).push({
    ...author,
    id: cnt,
    no: nextNo('sc'),
    date: todayISO(),
    wh: 'WH-02',
    cat: '',
    note: L('جرد ربعي لمستودع الموقع', 'Quarterly count of the site store'),
    blind: false,
    zero: false,
    byBin: false,
    status: 'open',
  });
  const scan = (item: string, qty: number) => ({ ...author, id: uid(), cnt, item, qty, lot: '', exp: '' });
  // By the movements in demo-year.rules.ts WH-02 holds 400 - 300 - 5 = 95 of ITM-003 and 600 - 450
  // = 150 of ITM-004, so the first scan agrees and the second is 2 short. The count stays open and
  // posts nothing here.
  keep(S.countScans).push(scan('ITM-003', 95), scan('ITM-004', 148));
}
