/*
 * Builds a company that holds master records but no postings, by expanding compact tuples into
 * full records over an empty company. Each record's id equals its code, and the tuples refer to
 * one another by these codes: projects to customers, employees to projects, items to categories.
 * Many made-up numbers derive from a row's position, and employee codes do as well, so new rows
 * belong at the end of a list. Texts chosen with L are produced inside functions, so they follow
 * the language in force when the company is built.
 */
import type {} from '../../hr/records.rules.ts';
import { L } from '../../kernel/texts.ts';
import { emptyCompany } from '../../ledger/company.ts';
import { addDays, todayISO } from '../../ledger/dates.ts';
import type { CompanyData, Contact, Employee, Item, ItemCategory, Project, Warehouse } from '../../ledger/records.ts';

/** Master data of the demo company: an engineering consultancy in Riyadh that also sells instruments. */

const RIYADH = () => L('الرياض', 'Riyadh');
const JEDDAH = () => L('جدة', 'Jeddah');
const DAMMAM = () => L('الدمام', 'Dammam');

const warehouses = (): Warehouse[] => [
  { id: 'WH-01', code: 'WH-01', ar: 'المستودع الرئيسي', en: 'Main warehouse', city: RIYADH(), active: true },
  { id: 'WH-02', code: 'WH-02', ar: 'مستودع موقع جدة', en: 'Jeddah site store', city: JEDDAH(), active: true },
];

/**
 * The fourth element holds just the fields in which a party departs from the defaults set in
 * contact.
 */
type Party = [code: string, ar: string, en: string, differs?: Partial<Contact>];

const parties = (): Party[] => [
  ['C-001', 'شركة روافد نجد للمياه', 'Rawafid Najd Water Company', { limit: 500000 }],
  [
    'C-002',
    'شركة مرسى السنبوك للتطوير العقاري',
    'Marsa Alsanbouk Real Estate Development',
    { terms: 60, limit: 450000, city: JEDDAH() },
  ],
  ['C-003', 'مجموعة دانة الخط الصناعية', 'Danat Alkhatt Industrial Group', { city: DAMMAM() }],
  ['C-004', 'مؤسسة خضرة الوادي للخدمات البيئية', 'Khudrat Alwadi Environmental Services', { limit: 80000 }],
  ['S-001', 'شركة معيار الدقة لأجهزة القياس', 'Meyar Aldiqqa Measuring Instruments'],
  ['S-002', 'مصنع عروق الساحل للأنابيب', 'Orouq Alsahel Pipe Factory', { city: JEDDAH() }],
  ['S-003', 'مؤسسة نقطة الإسناد للأجهزة المساحية', 'Nuqtat Alisnad Survey Equipment'],
  ['S-004', 'شركة برج السديم العقارية', 'Burj Alsadeem Properties', { terms: 7 }],
  ['S-005', 'شركة خيط البيانات لتقنية المعلومات', 'Khait Albayanat Information Technology'],
  ['S-006', 'مؤسسة معول الجبل للمقاولات', 'Mewal Aljabal Contracting', { terms: 45 }],
  ['S-007', 'شركة قافلة الدهناء للسيارات', 'Qafilat Aldahna Motors'],
];

/**
 * The index keeps the generated numbers distinct: the first party gets 104578210 + 79190 =
 * 104657400 as the middle nine digits of its 15-digit VAT number. The phone suffix 10 + i has two
 * digits for up to 90 parties. A code starting with C makes a customer, anything else a supplier.
 * As differs comes last, its values win over the defaults, such as terms of 60 days instead of 30.
 */
const contact = ([code, ar, en, differs]: Party, i: number): Contact => ({
  id: code,
  kind: code.startsWith('C') ? 'customer' : 'supplier',
  code,
  ar,
  en,
  vat: `3${104578210 + 79190 * (i + 1)}00003`,
  phone: `05000010${String(10 + i)}`,
  email: `accounts@${en.split(' ')[0]?.toLowerCase()}.example`,
  terms: 30,
  limit: 0,
  naBuilding: String(2000 + 137 * i),
  naStreet: L('شارع وادي هجر', 'Wadi Hajar Street'),
  naDistrict: L('حي الملقا', 'Al Malqa'),
  city: RIYADH(),
  naPostal: '13521',
  naAdditional: String(6100 + 11 * i),
  active: true,
  ...differs,
});

/**
 * The as const assertion keeps each row a tuple, so that destructuring gives every field its own
 * type. The fourth value must be the id of an existing customer.
 */
const projects = (): Project[] =>
  (
    [
      ['P-001', 'دراسة شبكة مياه شمال الرياض', 'North Riyadh water network study', 'C-001', '2026-01-01', '2026-06-30', 520000],
      [
        'P-002',
        'الإشراف الهندسي على مجمع الشراع السكني',
        'Engineering supervision, Alshira residential complex',
        'C-002',
        '2026-03-01',
        '2027-02-28',
        1100000,
      ],
      [
        'P-003',
        'الرصد البيئي للمنطقة الصناعية بالدمام',
        'Environmental monitoring, Dammam industrial area',
        'C-003',
        '2026-07-01',
        '2027-06-30',
        650000,
      ],
    ] as const
  ).map(([code, ar, en, ct, start, end, budget]) => ({
    id: code,
    code,
    ar,
    en,
    ct,
    start,
    end,
    budget,
    status: code === 'P-001' ? 'closed' : 'active',
    active: true,
  }));

const itemCats = (): ItemCategory[] =>
  (
    [
      ['INS', 'أجهزة القياس', 'Measuring instruments'],
      ['MAT', 'مواد ووصلات', 'Materials & fittings'],
      ['GEN', 'عام وخدمات', 'General & services'],
    ] as const
  ).map(([code, ar, en]) => ({
    id: code,
    code,
    ar,
    en,
    invAcc: '1108',
    cogsAcc: '5104',
    revAcc: '4104',
    adjAcc: '5106',
    active: true,
  }));

/**
 * The three closing numbers are price, cost and reorder level. Category GEN decides that an item
 * is a service; the other categories make it a stock item.
 */
const items = (): Item[] =>
  (
    [
      ['ITM-001', 'مسجل منسوب المياه', 'Water level logger', 'INS', 'قطعة', 'pcs', 4200, 2600, 5],
      ['ITM-002', 'مجس جودة المياه', 'Water quality sensor', 'INS', 'قطعة', 'pcs', 6800, 4300, 10],
      ['ITM-003', 'أنبوب 4 بوصة', '4-inch pipe', 'MAT', 'متر', 'm', 85, 48, 200],
      ['ITM-004', 'كابل غاطس', 'Submersible cable', 'MAT', 'متر', 'm', 40, 22, 300],
      ['SRV-001', 'معايرة أجهزة القياس', 'Instrument calibration', 'GEN', 'مرة', 'job', 1500, 0, 0],
    ] as const
  ).map(([code, ar, en, cat, unitAr, unit, price, cost, reorder]) => ({
    id: code,
    code,
    ar,
    en,
    type: cat === 'GEN' ? 'service' : 'stock',
    cat,
    unit,
    unitAr,
    price,
    cost,
    reorder,
    tax: 'S',
    active: true,
  }));

type Hired = [
  ar: string,
  en: string,
  title: string,
  titleEn: string,
  nat: string,
  proj: string,
  basic: number,
  transport: number,
  hire: string,
  end?: string,
];

/** Employees; those without a project work in administration. */
const STAFF: readonly Hired[] = [
  ['فيصل الخنيني', 'Faisal Alkhunaini', 'مدير مشاريع', 'Project manager', 'SA', 'P-002', 18000, 1500, '2024-06-01'],
  ['ريما العواد', 'Reema Alawwad', 'مهندسة موارد مائية', 'Water resources engineer', 'SA', 'P-001', 14000, 1000, '2025-02-01'],
  ['كريم عبد الغفار', 'Karim Abdelghaffar', 'مهندس موقع', 'Site engineer', 'EG', 'P-002', 9000, 800, '2025-01-15'],
  ['راجيش نائير', 'Rajesh Nair', 'فني أجهزة قياس', 'Instrument technician', 'IN', 'P-001', 5000, 500, '2025-03-01'],
  ['هيا الدخيل', 'Haya Aldakheel', 'محاسبة', 'Accountant', 'SA', '', 11000, 1000, '2024-09-01'],
  ['ديما الخصاونة', 'Dima Alkhasawneh', 'مسؤولة إدارية', 'Admin officer', 'JO', '', 7000, 600, '2025-05-01'],
  ['تركي المشيقح', 'Turki Almushaiqeh', 'أخصائي نظم معلومات جغرافية', 'GIS specialist', 'SA', 'P-003', 12000, 1000, '2026-03-01'],
  [
    'سلطان العمري',
    'Sultan Alamri',
    'منسق خدمات لوجستية',
    'Logistics coordinator',
    'SA',
    '',
    5000,
    500,
    '2025-01-01',
    '2026-08-31',
  ],
];

/** A valid Saudi identity number: starts with 1 for citizens or 2 for residents and ends with a check digit. */
function identityNo(citizen: boolean, serial: number): string {
  // One leading digit and an eight-digit serial make nine digits, and the check digit is the
  // tenth. For a citizen with serial 10457321 the digits 110457321 give a total of 25, so the
  // check digit is 5.
  const digits = `${citizen ? 1 : 2}${serial}`;
  const total = [...digits].reduce((sum, digit, i) => {
    // Digits at even indexes, counted from 0 on the left, are doubled.
    const counted = Number(digit) * (i % 2 ? 1 : 2);
    // Taking 9 from a two-digit product equals adding its digits: 5 doubled is 10 and counts as 1.
    return sum + (counted > 9 ? counted - 9 : counted);
  }, 0);
  // The outer remainder turns a 10 into 0 when the total is already a multiple of ten.
  return digits + ((10 - (total % 10)) % 10);
}

/** A valid Saudi IBAN. */
function saudiIban(bank: string, account: number): string {
  // Two bank digits and an account padded to 18 make the 20 digits after the check digits. With
  // 281000 appended the number has 26 digits, beyond what a plain number holds exactly, hence
  // BigInt.
  const number = bank + String(account).padStart(18, '0');
  // For the checksum, SA00 moves to the end as 281000.
  const check = 98n - (BigInt(`${number}281000`) % 97n);
  // The check value lies between 2 and 98, so one below 10 needs a leading zero.
  return `SA${String(check).padStart(2, '0')}${number}`;
}

/**
 * Picked by index modulo the list length, so the ninth employee starts again with the first code.
 */
const BANKS = ['80', '10', '20', '05', '45', '80', '15', '60'];

/** Identity number and bank account of the employee with this index, in whichever company. */
export const papersOf = (nat: string, index: number): Required<Pick<Employee, 'idNo' | 'iban'>> => ({
  idNo: identityNo(nat === 'SA', 10457321 + 913 * index),
  iban: saudiIban(BANKS[index % BANKS.length] ?? '80', 20455013320 + 70913 * index),
});

function employee([ar, en, title, titleEn, nat, proj, basic, transport, hire, end]: Hired, i: number): Employee {
  // The code comes from the position in STAFF, and other modules name people by it: Haya
  // Aldakheel, fifth in the list, is E-005 and heads a department there. The fixed zeros give
  // three digits up to the ninth employee.
  const code = `E-00${i + 1}`;
  // Document expiry dates count from today, so they lie ahead on whatever day the company is
  // built. The index counts all staff, not just residents: Karim at index 2 has 330 days left on
  // his identity card, and Dima at index 5 takes entry 1, 210 days. Housing is a quarter of the
  // basic salary, 4500 on 18000, and the end key exists only for someone with a last day.
  const today = todayISO();
  return {
    id: code,
    code,
    ar,
    en,
    title,
    titleEn,
    nat,
    dept: proj ? 'project' : 'admin',
    proj,
    basic,
    housing: basic / 4,
    transport,
    other: 0,
    hire,
    ...(end && { end }),
    gosi: true,
    active: true,
    ...papersOf(nat, i),
    ...(nat !== 'SA' && {
      idExpiry: addDays(today, [40, 210, 330, 95][i % 4] ?? 0),
      passportNo: `P${7740120 + 31 * i}`,
      passportExpiry: addDays(today, 700 + 30 * i),
    }),
  };
}

/** The demo company before its first posting. */
export function demoMasterData(): CompanyData {
  const d = emptyCompany();
  // Merges into the existing company settings, so fields not listed here keep their values from
  // emptyCompany.
  Object.assign(d.settings.company, {
    ar: 'شركة مناسيب الغدير للاستشارات الهندسية',
    en: 'Manaseeb Alghadeer Engineering Consultancy',
    vat: '310457821000003',
    cr: '1010472638',
    address: 'طريق أنس بن مالك، حي الملقا',
    addressEn: 'Anas Bin Malik Road, Al Malqa',
    phone: '0110000000',
    email: 'info@manaseeb.example',
  });
  // Replaces the listed collections and leaves the rest of the empty company as it is. The bare
  // map calls hand the row index to contact and employee, which need it for their numbers.
  return Object.assign(d, {
    demo: true,
    warehouses: warehouses(),
    contacts: parties().map(contact),
    projects: projects(),
    itemCats: itemCats(),
    items: items(),
    employees: STAFF.map(employee),
  });
}
