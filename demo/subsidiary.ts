/*
 * Creates two sets of books whose mutual dealings agree, so that they can be consolidated.
 * demoGroup receives the parent from demoCompany in a callback, buildSubsidiary runs the
 * subsidiary's months as dated steps, and enterDealings then copies the other side of the shared
 * transactions into the parent. This order is needed because the parent's storage bill takes its
 * date, number and amount from the invoice that the subsidiary has issued. Both use the same state
 * S, which inBooks points at one company at a time.
 */
import { type DatedStep, day, inBooks, runDated } from '../src/assistant/demo-company/demo-books.rules.ts';
import { demoCompany, translate } from '../src/assistant/demo-company/demo-company.rules.ts';
import {
  approved,
  BANK,
  enter,
  issued,
  monthAr,
  monthEn,
  pay,
  payBill,
  receive,
  single,
} from '../src/assistant/demo-company/demo-documents.rules.ts';
import { papersOf } from '../src/assistant/demo-company/demo-master.rules.ts';
import type {} from '../src/extensions/consolidation/consolidation.rules.ts';
import { indPrep } from '../src/industries/activities.rules.ts';
import { conBillDue, saveContract } from '../src/industries/contracts/contracts.ts';
import { issueAllBills } from '../src/industries/storage/storage-billing.ts';
import { saveStorageDoc, wPost } from '../src/industries/storage/storage-documents.ts';
import { saveSku } from '../src/industries/storage/storage-master.ts';
import { keep } from '../src/kernel/atomic.ts';
import { uid } from '../src/kernel/random.ts';
import { S } from '../src/kernel/state.ts';
import { L } from '../src/kernel/texts.ts';
import { emptyCompany } from '../src/ledger/company.ts';
import { addDays, monthEnd, monthsBetween, todayISO, ymAdd, ymOf } from '../src/ledger/dates.ts';
import { saleBalance } from '../src/ledger/documents/sales.ts';
import { role } from '../src/ledger/lookups.ts';
import { docTotals } from '../src/ledger/posting/lines.ts';
import type { CompanyData, Contact, Employee, Sale } from '../src/ledger/records.ts';
import { palAfterPost } from '../src/warehouse/pallets/pallets.ts';
import { party } from './parties.ts';
import { payroll } from './payroll.ts';

/**
 * A subsidiary of the demo company, which stores goods for others since October 2026, and what the two have done with
 * each other in that month.
 */

const FIRST = '2026-10';
const OPENED = `${FIRST}-01`;
/**
 * Credited in full in the subsidiary, while the parent books its share of it as an investment.
 * Both sides derive from this constant, so they stay in step when it changes.
 */
const CAPITAL = 200_000;
/** The parent's share in percent. */
const SHARE = 80;
/**
 * The account isn't assumed to exist in the parent: enterDealings adds it before posting to it.
 */
const INVESTMENT = '1210';

/**
 * Used for the subsidiary's own settings and for its two contact records in the parent, so name
 * and VAT number agree in both books.
 */
const IDENTITY = {
  ar: 'شركة مناسيب الغدير للخدمات اللوجستية',
  en: 'Manaseeb Alghadeer Logistics',
  vat: '310457822900003',
  cr: '1010498217',
};

/** The parent as a party of the subsidiary, once a customer and once a supplier. */
const parentAs = (code: string, { settings }: CompanyData): Contact => {
  // The English name and the VAT number are optional in the settings but needed by party, hence
  // the defaults.
  const { ar, en = '', vat = '' } = settings.company;
  return party(code, ar, en, vat);
};

const storekeeper = (): Employee => ({
  id: 'E-001',
  code: 'E-001',
  ar: 'سالم الحارثي',
  en: 'Salem Alharthi',
  title: 'مشرف المستودع',
  titleEn: 'Warehouse supervisor',
  nat: 'SA',
  dept: 'admin',
  basic: 6000,
  housing: 1500,
  transport: 500,
  other: 0,
  hire: OPENED,
  gosi: true,
  active: true,
  ...papersOf('SA', 21),
});

const CARTON = ['كرتون', 'carton'] as const;
const PIECE = ['قطعة', 'pcs'] as const;

/** Items that clients store: code, names, unit, units on a pallet. */
const GOODS = {
  'C-001': [
    ['TMR-25', 'تمور معبأة 25 كجم', 'Packed dates 25 kg', CARTON, 40],
    ['TMR-05', 'تمور فاخرة 5 كجم', 'Premium dates 5 kg', CARTON, 120],
  ],
  'C-002': [
    ['KHD-110', 'خلاطات مطبخ', 'Kitchen blenders', CARTON, 48],
    ['KHD-220', 'غلايات كهربائية', 'Electric kettles', CARTON, 60],
  ],
  'C-003': [['WRQ-80', 'ورق تصوير A4', 'A4 copy paper', CARTON, 50]],
  'C-010': [['RSD-01', 'هياكل محطات الرصد', 'Monitoring station frames', PIECE, 4]],
} as const;

interface Move {
  kind: 'in' | 'out';
  ct: keyof typeof GOODS;
  date: string;
  /** Pallets of the client's first and second item. */
  pallets: readonly number[];
}

/**
 * Saves a storage document, posts it and passes the result to palAfterPost, in that order. Pallet
 * counts are matched with items by position, so the first count belongs to the client's first item
 * in S.wmsSkus.
 */
function move({ kind, ct, date, pallets }: Move, soon = ''): void {
  const zone = S.wmsZones[0]?.id ?? '';
  const skus = S.wmsSkus.filter((sku) => sku.ct === ct);
  const lines = pallets.flatMap((count, index) => {
    const sku = skus[index];
    // Depends on client and item alone, such as 12-2610 for the second item of C-001, so goods
    // that leave name the lot under which they came.
    const lot = `${ct.slice(-1)}${index + 1}-2610`;
    // A missing item or a count of 0 yields no line. 70 pallets of TMR-25 become 70 * 40 = 2800
    // cartons. Of the expiring goods the first item lasts 240 days longer than soon and the second
    // until soon, so their callers must pass that date. The calls for C-010 can leave it out
    // because RSD-01 doesn't expire.
    return sku && count
      ? [
          {
            sku: sku.id,
            qty: count * sku.perPallet,
            pallets: count,
            lot,
            exp: sku.expiry ? (index ? soon : addDays(soon, 240)) : '',
          },
        ]
      : [];
  });
  const [ref, plate] = [`${ct}-${date.slice(5)}`, kind === 'in' ? 'ح ر د 4821' : 'ب س ل 7360'];
  const driver = L('عادل رفيق', 'Adil Rafiq');
  palAfterPost(wPost(saveStorageDoc({ kind, ct, date, zone, ref, plate, driver, tempC: '', notes: '', lines })));
}

/** The goods of a month: clients keep bringing more than they take. */
function movements(ym: string): Move[] {
  // Varies the arrivals from month to month: October gives 1, so C-001 brings 70 pallets of its
  // first item, November gives 2 and 80, December 0 and 60.
  const more = Number(ym.slice(5)) % 3;
  return [
    { kind: 'in', ct: 'C-001', date: `${ym}-03`, pallets: [60 + more * 10, 24] },
    { kind: 'in', ct: 'C-002', date: `${ym}-05`, pallets: [45, 30 + more * 5] },
    { kind: 'in', ct: 'C-003', date: `${ym}-08`, pallets: [80] },
    { kind: 'out', ct: 'C-002', date: `${ym}-16`, pallets: [30, 18] },
    { kind: 'out', ct: 'C-001', date: `${ym}-21`, pallets: [38, 15] },
    { kind: 'out', ct: 'C-003', date: `${ym}-24`, pallets: [55] },
  ];
}

/** What the parent bills for October. */
const adminServices = (account: string) =>
  single('خدمات محاسبية وإدارية عن أكتوبر', 'Accounting and administration, October', 6000, account);

/**
 * The steps of one month, not in order of date. The caller drops those after the last day of the
 * run.
 */
function running(ym: string): DatedStep[] {
  const [ar, en] = [monthAr(ym), monthEn(ym)];
  const end = monthEnd(ym);
  return [
    day(`${ym}-02`, () => {
      const line = single(`إيجار المستودع عن ${ar}`, `Warehouse rent for ${en}`, 12_000, role('rent'));
      const bill = approved('S-001', `${ym}-02`, `WH-${ym}`, [line]);
      payBill(`${ym}-02`, bill, L(`سداد إيجار المستودع عن ${ar}`, `Warehouse rent for ${en} paid`));
    }),
    day(`${ym}-18`, () => pay(`${ym}-18`, role('utilities'), 1900, L(`كهرباء المستودع ${ar}`, `Warehouse electricity, ${en}`))),
    ...payroll(ym),
    day(end, () => issueAllBills(ym)),
  ];
}

/** The clients pay what was billed a month ago. The parent's invoice is still open. */
function collect(date: string): void {
  // On 26 November the limit is 6 November, so an open bill of 31 October is paid and anything
  // newer waits for the next month.
  for (const sale of S.sales)
    if (sale.ct !== 'C-010' && sale.date < addDays(date, -20) && saleBalance(sale) > 0) receive(date, sale);
}

function transportContract(): void {
  // A contract line needs a discount and a single text, so disc is added here and L joins the two
  // descriptions below.
  const line = { ...single('توزيع يومي داخل الرياض', 'Daily distribution within Riyadh', 9500, role('service_rev')), disc: 0 };
  saveContract({
    ct: 'C-002',
    title: L('توزيع يومي داخل الرياض', 'Daily distribution within Riyadh'),
    start: OPENED,
    end: '2027-09-30',
    cycle: 'm',
    advance: false,
    auto: true,
    lines: [{ ...line, desc: L(line.desc, line.descEn) }],
    notes: '',
  });
}

/**
 * Sets up the master data first, then runs all steps in one go. The parent is read for its name
 * and VAT number and isn't changed here.
 */
function buildSubsidiary(parent: CompanyData): CompanyData {
  const company = indPrep(emptyCompany(), 'wh3pl');
  Object.assign(company, {
    demo: true,
    employees: [storekeeper()],
    contacts: [
      party('C-001', 'شركة عذوق القصيم للتمور', 'Othouq Alqassim Dates', '310733186500003', { city: L('بريدة', 'Buraydah') }),
      party('C-002', 'مؤسسة ركن المهباش للأدوات المنزلية', 'Rukn Almihbash Housewares', '310718842300003'),
      party('C-003', 'شركة قرطاس نجد للقرطاسية', 'Qirtas Najd Stationery', '310764021700003'),
      parentAs('C-010', parent),
      party('S-001', 'شركة ساحات السلي للمستودعات', 'Sahat Alsulay Warehouses', '310790335200003'),
      parentAs('S-010', parent),
    ],
  });
  Object.assign(company.settings.company, IDENTITY, {
    city: L('الرياض', 'Riyadh'),
    address: 'طريق الحائر، حي السلي',
    addressEn: 'Alhair Road, Alsulay',
    phone: '0113000000',
    email: 'logistics@manaseeb.example',
  });
  const today = todayISO();
  /** When the premium dates expire. */
  const soon = addDays(today, 22);
  // The books cover at least October 2026. On 10 December 2026 run is October and November; on 15
  // October it is October alone, although that month hasn't ended. ISO months and dates compare
  // correctly as strings.
  const lastWhole = ymAdd(ymOf(today), -1);
  const run = monthsBetween(FIRST, lastWhole > FIRST ? lastWhole : FIRST);
  // Limits the monthly steps, so the social insurance of the last month, dated 12 days later, is
  // left out.
  const lastDay = monthEnd(run.at(-1) ?? FIRST);
  // Goods move on after the last whole month: on 10 December lastDay is 30 November, but the
  // arrivals of 3, 5 and 8 December are entered as well.
  const until = today > lastDay ? today : lastDay;
  inBooks(company, () => {
    runDated([
      day(OPENED, () => {
        const lines = [
          { acc: BANK, dr: CAPITAL },
          { acc: role('capital'), cr: CAPITAL },
        ];
        enter({ date: OPENED, memo: L('إيداع رأس مال الشركاء', 'Capital paid in by the shareholders'), ref: 'CAP-2026', lines });
        // Items have to be saved before the first move on the 3rd, since move finds them in
        // S.wmsSkus. Within a client their order here has to fit the order of the pallet counts.
        for (const [ct, goods] of Object.entries(GOODS))
          for (const [code, ar, en, unit, perPallet] of goods)
            saveSku('', {
              ct,
              code,
              ar,
              en,
              unit: L(unit[0], unit[1]),
              perPallet,
              temp: 'ambient',
              expiry: code.startsWith('TMR'),
              barcode: '',
            });
        transportContract();
      }),
      ...run.flatMap(running).filter(([date]) => date <= lastDay),
      ...monthsBetween(FIRST, ymOf(until))
        .flatMap(movements)
        .filter(({ date }) => date <= until)
        .map((moved) => day(moved.date, () => move(moved, soon))),
      ...run.slice(1).map((ym) => day(`${ym}-26`, () => collect(`${ym}-26`))),
      day(`${FIRST}-06`, () => move({ kind: 'in', ct: 'C-010', date: `${FIRST}-06`, pallets: [26] })),
      day(`${FIRST}-29`, () => move({ kind: 'out', ct: 'C-010', date: `${FIRST}-29`, pallets: [26] })),
      day(monthEnd(FIRST), () => {
        // The counterpart of the invoice that enterDealings issues in the parent. Both take their
        // line from adminServices, so the 6000 is the same on both sides and just the account
        // differs.
        approved('S-010', monthEnd(FIRST), 'MG-10', [adminServices(role('fees'))]);
      }),
      day(lastDay, () => {
        // Contracts are billed in this one step at the end of the run, not month by month like the
        // storage in running.
        for (const contract of S.contracts) conBillDue(contract, lastDay);
      }),
    ]);
  });
  return company;
}

/** What the parent has in its books of the subsidiary: the investment, a bill for storage and an invoice for services. */
function enterDealings(parent: CompanyData, subsidiary: CompanyData, subsidiaryId: string): void {
  const { ar, en, vat } = IDENTITY;
  // The 26 pallets of C-010, 104 frames, come on 6 October and leave on the 29th, and the billing
  // of October provides this sale. The cast takes its existence for granted: without it, reading
  // date and no below would throw.
  const stored = subsidiary.sales.find((sale) => sale.ct === 'C-010') as Sale;
  // 200,000 * 80 / 100 = 160,000.
  const share = (CAPITAL * SHARE) / 100;
  inBooks(parent, () => {
    // The contacts and the account below must be in place before the entries that refer to them.
    keep(S.contacts).push(party('C-010', ar, en, vat), party('S-010', ar, en, vat));
    keep(S.accounts).push({
      code: INVESTMENT,
      parent: '12',
      type: 'asset',
      ar: 'استثمارات في شركات تابعة',
      en: 'Investments in subsidiaries',
      postable: true,
      active: true,
      role: null,
    });
    enter({
      date: OPENED,
      memo: L(`حصة ${SHARE}% في رأس مال ${ar}`, `${SHARE}% of the share capital of ${en}`),
      ref: 'INVEST-01',
      lines: [
        { acc: INVESTMENT, dr: share },
        { acc: BANK, cr: share },
      ],
    });
    const { date, no } = stored;
    // Takes over the net amount of the subsidiary's invoice, so the parent's cost equals the
    // subsidiary's revenue however the storage is priced.
    const storage = single(
      'تخزين ومناولة هياكل محطات الرصد',
      'Storage of monitoring station frames',
      docTotals(stored).net,
      '5103',
    );
    approved('S-010', date, no, [storage], { proj: 'P-003' });
    issued('C-010', date, [adminServices(role('other_income'))]);
    const note = L('حذف الاستثمار مقابل رأس المال', 'Investment against share capital');
    // The two adjustments balance at 160,000. They bring the investment to zero and leave 40,000
    // of the subsidiary's capital, the 20 percent that others hold.
    keep(S).consol = {
      cos: { [subsidiaryId]: { own: SHARE } },
      adj: [
        { id: uid(), note, code: role('capital'), dr: share, cr: 0 },
        { id: uid(), note, code: INVESTMENT, dr: 0, cr: share },
      ],
    };
  });
}

/** The books of the demo company and of its subsidiary, which will be stored under that id. */
export function demoGroup(subsidiaryId: string): { parent: CompanyData; subsidiary: CompanyData } {
  // Filled in by the callback, which has to run before demoCompany returns. The empty object
  // merely satisfies the type until then.
  let subsidiary = {} as CompanyData;
  const parent = demoCompany((company) => {
    subsidiary = buildSubsidiary(company);
    enterDealings(company, subsidiary, subsidiaryId);
  });
  translate(subsidiary);
  return { parent, subsidiary };
}
