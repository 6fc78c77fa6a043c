import { MONTHS_AR, MONTHS_EN } from '../../../src/ledger/dates.ts';
import type { Pair, ShowcaseTab } from '../../scripts/shared/showcase-markup.ts';

/** The months of the year so far: January to October. */
const MONTHS = MONTHS_AR.slice(0, 10).map((ar, at): Pair => [ar, MONTHS_EN[at] ?? '']);

/** The sample dashboards, with the figures of one made-up company. */
export const DASHBOARDS: readonly ShowcaseTab[] = [
  {
    name: ['الواجهة العامة', 'Overview'],
    hero: {
      k: ['صافي الربح', 'Net profit'],
      v: 896450,
      u: 'SAR',
      chip: ['هامش 17.2% من الإيرادات', 'A margin of 17.2% of revenue'],
      s: [89836, 4623, 113422, 20749, 133362, -12841, 61468, 172097, 126248, 187486],
    },
    cells: [
      { k: ['الإيرادات', 'Revenue'], v: 5221000 },
      { k: ['المصروفات والتكاليف', 'Costs and expenses'], v: 4324550 },
      { k: ['النقدية والبنوك', 'Cash and banks'], v: 442548 },
      { k: ['ذمم العملاء', 'Receivables'], v: 1524378 },
      { k: ['ذمم الموردين', 'Payables'], v: 465471 },
      { k: ['قيمة المخزون', 'Stock value'], v: 1086240 },
    ],
    bars: {
      t: ['الإيرادات والمصروفات', 'Revenue and expenses'],
      lg: [
        ['الإيرادات', 'Revenue'],
        ['المصروفات', 'Expenses'],
      ],
      x: MONTHS,
      a: [498500, 322200, 598350, 359200, 609100, 297300, 448300, 714850, 631300, 741900],
      b: [408664, 317577, 484928, 338451, 475738, 310141, 386832, 542753, 505052, 554414],
    },
    side: {
      t: ['هيكل التكاليف', 'Where costs go'],
      kind: 'donut',
      rows: [
        [['تكاليف مباشرة', 'Direct costs'], 66.2],
        [['الرواتب والتأمينات', 'Salaries, insurance'], 22.3],
        [['مصروفات أخرى', 'Other'], 9.3],
        [['الإهلاك', 'Depreciation'], 2.2],
      ],
    },
  },
  {
    name: ['المبيعات', 'Sales'],
    hero: {
      k: ['فواتير السنة شاملة الضريبة', 'Invoiced this year, with VAT'],
      v: 6394345,
      u: 'SAR',
      chip: ['27 فاتورة، منها 5 متأخرة', '27 invoices, 5 of them overdue'],
      s: [498500, 322200, 598350, 359200, 609100, 297300, 448300, 714850, 631300, 741900],
    },
    cells: [
      { k: ['محصّل', 'Collected'], v: 4869967 },
      { k: ['مفتوح', 'Open'], v: 1524378 },
      { k: ['متأخر', 'Overdue'], v: 479043 },
      { k: ['متوسط الفاتورة', 'Average invoice'], v: 236828 },
      { k: ['عملاء نشطون', 'Active customers'], v: 14 },
      { k: ['أيام التحصيل', 'Days to collect'], v: 71 },
    ],
    bars: {
      t: ['المفوتر والمحصّل', 'Invoiced and collected'],
      lg: [
        ['مفوتر', 'Invoiced'],
        ['محصّل', 'Collected'],
      ],
      x: MONTHS.slice(-5),
      a: [341895, 515545, 822078, 725995, 853185],
      b: [559800, 612400, 548300, 571200, 320000],
    },
    side: {
      t: ['أعمار الذمم', 'Age of receivables'],
      kind: 'bars',
      rows: [
        [['غير مستحق', 'Not yet due'], 1045335],
        [['1 إلى 30 يوماً', '1 to 30 days'], 268420],
        [['31 إلى 60 يوماً', '31 to 60 days'], 142350],
        [['أكثر من 60 يوماً', 'Over 60 days'], 68273],
      ],
    },
  },
  {
    name: ['المخزون', 'Inventory'],
    hero: {
      k: ['قيمة المخزون', 'Stock value'],
      v: 1086240,
      u: 'SAR',
      chip: ['صنفان تحت حد إعادة الطلب', 'Two items below their reorder level'],
      s: [918400, 951200, 1004300, 968700, 1022500, 1061900, 1030400, 1074800, 1058100, 1086240],
    },
    cells: [
      { k: ['أصناف', 'Items'], v: 184 },
      { k: ['وصل هذا الشهر', 'Received this month'], v: 318420 },
      { k: ['خرج هذا الشهر', 'Issued this month'], v: 290280 },
      { k: ['تحت حد الطلب', 'Below reorder level'], v: 2 },
      { k: ['أيام التغطية', 'Days of cover'], v: 134 },
      { k: ['مستودعات', 'Warehouses'], v: 2 },
    ],
    bars: {
      t: ['الوارد والمنصرف', 'Received and issued'],
      lg: [
        ['وارد', 'Received'],
        ['منصرف', 'Issued'],
      ],
      x: MONTHS.slice(-4),
      a: [241600, 296300, 264840, 318420],
      b: [273100, 251900, 281540, 290280],
    },
    side: {
      t: ['القيمة حسب المجموعة', 'Value by group'],
      kind: 'donut',
      rows: [
        [['معدات طبخ', 'Cooking equipment'], 46],
        [['تبريد', 'Cooling'], 31],
        [['ستانلس', 'Stainless steel'], 15],
        [['قطع غيار', 'Spare parts'], 8],
      ],
    },
  },
  {
    name: ['الموارد البشرية', 'People'],
    hero: {
      k: ['رواتب الشهر', 'Payroll of the month'],
      v: 89600,
      u: 'SAR',
      chip: ['المسير معتمد، والقيد مُرحّل', 'The run is approved and posted'],
      s: [86200, 86200, 87400, 87400, 88100, 88100, 88100, 89600, 89600, 89600],
    },
    cells: [
      { k: ['الموظفون', 'Employees'], v: 12 },
      { k: ['في إجازة اليوم', 'On leave today'], v: 1 },
      { k: ['التأمينات', 'Social insurance'], v: 13720 },
      { k: ['مخصص نهاية الخدمة', 'End-of-service provision'], v: 148600 },
      { k: ['سلف قائمة', 'Advances open'], v: 12000 },
      { k: ['إقامات تنتهي قريباً', 'Permits about to expire'], v: 2 },
    ],
    bars: {
      t: ['رواتب الإدارة والمشاريع', 'Office and project salaries'],
      lg: [
        ['الإدارة', 'Office'],
        ['المشاريع', 'Projects'],
      ],
      x: MONTHS.slice(-5),
      a: [57600, 57600, 58400, 58400, 58400],
      b: [30500, 30500, 31200, 31200, 31200],
    },
    side: {
      t: ['رصيد الإجازات المستخدم', 'Leave taken'],
      kind: 'bars',
      pct: true,
      rows: [
        [['الإدارة', 'Office'], 62],
        [['المبيعات', 'Sales'], 48],
        [['التركيب', 'Installation'], 71],
        [['المستودع', 'Warehouse'], 55],
      ],
    },
  },
];
