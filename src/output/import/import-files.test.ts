/*
 * Feeds small CSV texts to the import and compares what it makes of them, from single cells up to
 * the balances in the books. A text passes through sheet and pendingImport; impCheck then judges
 * the rows without posting, and impRun posts them or asks for approval. completed runs the steps
 * of both to their end. All tests work on the shared company S, which is built anew before each of
 * them. Where a test runs several imports their order matters, since later files are matched with
 * the accounts, contacts and assets that earlier ones left behind.
 */
import { beforeEach, expect, test } from 'vitest';
import { S } from '../../kernel/state.ts';
import { completed } from '../../kernel/steps.ts';
import { deleteAsset } from '../../ledger/assets/assets.ts';
import { bal, contactBal } from '../../ledger/balances/balances.ts';
import { draftEntries } from '../../ledger/balances/journal.ts';
import { emptyCompany } from '../../ledger/company.ts';
import { role } from '../../ledger/lookups.ts';
import { checkBooks } from '../../ledger/rules/check-books.ts';
import { itemValue } from '../../ledger/stock/stock.ts';
import { as, newUser, openCompany, TODAY } from '../../ledger/testing/testing.ts';
import { financialPosition } from '../../reports/reports/position.ts';
import { approveRequest, rejectRequest } from '../../tenancy/approvals/approvals.ts';
import { defaultRoles, defaultRules, type Role } from '../../tenancy/roles.rules.ts';
import type { FileSheet } from '../workbooks/file-sheet.ts';
import { bCSV } from '../workbooks/table-file.ts';
import { impCheck, impRun, likelierKind, pendingImport, styleOf, templateOf, withColumn } from './import.ts';
import type { PendingImport } from './kinds/import-kind.ts';

/** Small files as other programs write them. */

beforeEach(() => {
  // Each test starts from the chart of an empty company, without contacts, items or requests.
  // Expected codes such as C-001 and ITM-001, and accounts such as 1101, rest on this start.
  openCompany((d) => {
    const { accounts } = emptyCompany();
    Object.assign(d, {
      accounts,
      contacts: [],
      items: [],
      projects: [],
      roles: defaultRoles(),
      approvalRules: defaultRules(),
      requests: [],
    });
    // Has to follow the assignment above, as it makes one user for each of the roles set there.
    // Tests can then change places with as('accountant') and as('admin').
    d.users = d.roles.map(({ id }) => newUser(id));
  });
  as('admin');
});

/**
 * The delimiter isn’t passed on, although some files below have semicolons and others commas. bCSV
 * has to find it in the text.
 */
const sheet = (name: string, text: string): FileSheet => ({ name, rows: bCSV(text) });

/** The rows that would be imported, with these fields; the others with the reason. */
const outcomes = (pending: PendingImport, ...fields: string[]): string[] =>
  completed(impCheck(pending)).map(({ x, err }) =>
    err
      ? `! ${err}`
      : x?.skip
        ? `- ${x.skip}`
        : fields.map((field) => (x as unknown as Record<string, unknown>)[field]).join(' '),
  );

/**
 * With these fields a result reads as account, debit and credit: '1101 900 0' is 900 on the debit
 * side of 1101. The side without an amount is 0, not empty.
 */
const BALANCE = ['acc', 'dr', 'cr'];

// Some expected figures are worked out rather than read. An opening 100 with 50 debit and 20
// credit makes the closing 130, so those two columns are the movement. A quantity of 3 with a
// value of 100.00 costs 100 / 3 each, which is more exact than the 33.33 beside it. A price of
// 115.00 with VAT becomes 100. A useful life of 5 years becomes 60 months, and a yearly rate of
// 10% becomes 120.
test.each<[what: string, kind: string, fields: string[], file: string, rows: string[]]>([
  [
    'a trial balance with titles over two rows, of which the first names as many columns',
    'ob',
    BALANCE,
    `رقم,,,الرصيد,نوع
الحساب,البيان,النوع,الختامي,الرصيد
1101,الصندوق,أصل,900,مدين
3101,رأس المال,حقوق ملكية,900,دائن`,
    ['1101 900 0', '3101 0 900'],
  ],
  [
    'a trial balance with opening, movement and closing balances in two rows of titles',
    'ob',
    BALANCE,
    `شركة النور,,,,,,,
ميزان المراجعة حتى 31/12/2025,,,,,,,

رقم الحساب,اسم الحساب,رصيد أول المدة,,الحركة,,رصيد آخر المدة,
,,مدين,دائن,مدين,دائن,مدين,دائن
11,الأصول المتداولة,900,0,50,20,930,0
1101,الصندوق,100,0,50,20,130,0
1102,البنك - الحساب الجاري,800,0,0,0,800,0
رقم الحساب,اسم الحساب,رصيد أول المدة,,الحركة,,رصيد آخر المدة,
,,مدين,دائن,مدين,دائن,مدين,دائن
3101,رأس المال,0,900,0,30,0,930
,الإجمالي,900,900,50,50,930,930`,
    [
      ...['- The total of its accounts', '1101 130 0', '1102 800 0'],
      ...['- Heading or note', '- Heading or note', '3101 0 930', '- Totals row'],
    ],
  ],
  [
    'an account that is called like a total, beside the totals of its group and of all',
    'ob',
    BALANCE,
    `الحساب,مدين,دائن
الصندوق,900,
رأس المال,,200
إجمالي المبيعات,,700
إجمالي الأصول,900,
الإجمالي,900,900`,
    ['1101 900 0', '3101 0 200', '- Which account is it here?', '- Totals row', '- Totals row'],
  ],
  [
    'one as it is printed, with empty columns between the others',
    'ob',
    BALANCE,
    `Closing balance,,,,Opening balance,,,,Account,,No.
Credit,,Debit,,Credit,,Debit,,,,
,,130,,,,100,,Cash on hand,,1101
130,,,,100,,,,Capital,,3101`,
    ['1101 130 0', '3101 0 130'],
  ],
  [
    'one with a single closing balance, beside which debit and credit are the movement',
    'ob',
    BALANCE,
    'Account,Opening balance,Debit,Credit,Closing balance\n1101 - Cash on hand,100,50,20,130\n3101 - Share capital,-100,0,30,-130',
    ['1101 130 0', '3101 0 130'],
  ],
  [
    'one with the movement in two columns and closing balances in one, in Arabic',
    'ob',
    BALANCE,
    'رقم الحساب,البيان,رصيد أول المدة,منه,له,رصيد آخر المدة\n1101,الصندوق,100,50,20,130\n3101,رأس المال,-100,0,30,-130',
    ['1101 130 0', '3101 0 130'],
  ],
  [
    'one whose opening balances have a single column below their title',
    'ob',
    BALANCE,
    `رقم الحساب,اسم الحساب,رصيد أول المدة,الحركة,,رصيد آخر المدة,
,,الرصيد,مدين,دائن,مدين,دائن
1101,الصندوق,100,50,20,130,
3101,رأس المال,-100,10,40,,130`,
    ['1101 130 0', '3101 0 130'],
  ],
  [
    'a short one with the side of its balances in a column of its own',
    'ob',
    BALANCE,
    'Account,Closing balance,D/C\nCash on hand,130,Dr\nShare capital,130,Cr',
    ['1101 130 0', '3101 0 130'],
  ],
  [
    'customers without codes, of whom most have the same postal code',
    'customers',
    ['ar', 'code'],
    'Name,ZIP\nAmal,12211\nHind,12211\nOmar,12211',
    ['Amal C-001', 'Hind C-002', 'Omar C-003'],
  ],
  [
    'one whose balances all have their usual side',
    'ob',
    BALANCE,
    'Code,Name,Balance\n1101,Cash on hand,130\n5202,Rent,20\n3101,Share capital,150',
    ['1101 130 0', '5202 20 0', '3101 0 150'],
  ],
  [
    'codes that mean something else here are found by name',
    'ob',
    BALANCE,
    'Code,Name,Balance\n1201,Cash on hand,5 Dr\n1102,Share capital,5 Cr\n7001,Unknown,3\n1202,Acc. depn - vehicles,2 Cr',
    ['1101 5 0', '3101 0 5', '- Which account is it here?', '- Which account is it here?'],
  ],
  [
    'one whose padded codes have dashes, and whose headers carry totals',
    'ob',
    BALANCE,
    'Code,Name,Debit,Credit\n1-0000,Assets,130,0\n1-1000,Cash and bank,130,0\n1-1010,Cash on hand,30,0\n1-1020,Bank - current account,100,0\n3-0000,Equity,0,130\n3-0010,Share capital,0,130',
    [
      ...['- The total of its accounts', '- The total of its accounts', '1101 30 0', '1102 100 0'],
      ...['- The total of its accounts', '3101 0 130'],
    ],
  ],
  [
    'one with names alone',
    'ob',
    BALANCE,
    'Account name,Debit,Credit\nCash on hand,130,\nShop fittings,20,\nTotal current assets,150,\nShare capital,,150\nTotal,150,150',
    ['1101 130 0', '- Which account is it here?', '- Totals row', '3101 0 150', '- Totals row'],
  ],
  [
    'one with names alone, whose groups carry totals and two accounts have the same balance',
    'ob',
    BALANCE,
    'Particulars,Debit,Credit\nCurrent assets,330,\nCash on hand,130,\nBank accounts,200,\nDelta Bank,100,\nNile Bank,100,\nCapital Account,,330\nPartner A,,180\nPartner B,,150\nTotal,330,330',
    [
      ...['- The total of its accounts', '1101 130 0', '- The total of its accounts'],
      ...['- Which account is it here?', '- Which account is it here?', '- The total of its accounts'],
      ...['- Which account is it here?', '- Which account is it here?', '- Totals row'],
    ],
  ],
  [
    'a chart with names alone',
    'coa',
    ['choice'],
    'Account,Account Type,Debit,Credit\nShop fittings,Fixed Asset,20,\nShare capital,Equity,,20',
    ['- Which account is it here?', '- Exists: 3101 · Share capital'],
  ],
  [
    'accounts that a trial balance has and the chart lacks',
    'coa',
    ['code', 'parent', 'type', 'postable'],
    'Account code,Account name,Debit,Credit\n1101,Cash,1,\n1150,Cheques,3,\n115001,Cheques at bank A,3,\n5390,Gifts,1,',
    ['- Exists', '1150 11 asset false', '115001 1150 asset true', '5390 5 expense true'],
  ],
  [
    'items with commas as decimal signs, long figures and an inch sign',
    'items',
    ['code', 'ar', 'type', 'price', 'qty', 'ucost'],
    `رقم الصنف;اسم الصنف;الوحدة;سعر البيع;الكمية;التكلفة
1;ماسورة 4" بيضاء;حبة;12,5;1,250;8
2;مسمار;كجم;0,75;0,125;1234,567
3;إسمنت;طن;1.5E+02;2,500;100
4;توصيل;خدمة;35;;`,
    [
      '1 ماسورة 4" بيضاء stock 12.5 1.25 8',
      '2 مسمار stock 0.75 0.125 1234.567',
      '3 إسمنت stock 150 2.5 100',
      '4 توصيل service 35 0 0',
    ],
  ],
  [
    'prices with VAT, unknown categories, values that are more exact than costs, and barcodes that are spoilt or in the wrong column',
    'items',
    ['code', 'price', 'cat', 'qty', 'ucost', 'warn'],
    'Item No.,Description,Price (incl. VAT),Group,On hand,Avg cost,Value,Barcode\nA,Pipe,115.00,Plastics,3,33.33,100.00,\nB,Bolt,23,General,,,,6.28101E+12\nC,Nut,6281000000012,General,,,,',
    [
      `A 100 GEN 3 ${100 / 3} Unknown category Plastics: takes General`,
      '! The spreadsheet has shortened this number: 6.28101E+12. Format the column as text and save the file again',
      '! A figure can be up to 1,000,000,000,000',
    ],
  ],
  [
    'a code in the place of a figure refuses its own row only',
    'ob',
    BALANCE,
    'Account,Debit,Credit\nCash on hand,5,\nBank - current account,300012345600003,\nShare capital,,5',
    ['1101 5 0', '! A figure can be up to 1,000,000,000,000', '3101 0 5'],
  ],
  [
    'a first row of texts below its titles, beside a column without one',
    'customers',
    ['code', 'ar', 'phone'],
    'Customer code,Customer name,Mobile,Payment terms,\nA1,Sara,,Net 30,VIP\nA2,Omar,055 123,,',
    ['A1 Sara ', 'A2 Omar 055 123'],
  ],
  [
    'items without codes',
    'items',
    ['code', 'ar', 'price'],
    'Name,Price\nTea,5\nCoffee,7\nTea,5',
    ['ITM-001 Tea 5', 'ITM-002 Coffee 7', '! Repeated in the file'],
  ],
  [
    'headings between items',
    'items',
    ['code', 'ar', 'price'],
    'Code,Name,Price\n,Drinks,\n,Tea,5\nITM-007,Coffee,7',
    ['- Heading or note', 'ITM-008 Tea 5', 'ITM-007 Coffee 7'],
  ],
  [
    'customers with totals, notes and titles on every page',
    'customers',
    ['code', 'ar', 'vat', 'terms'],
    `Date: 31/12/2025,,,Page 1
Customer No.,Customer Name,VAT No.,Credit days
C1,Total Contracting,310245678900003,45 days
C2,Total,310245678900013,-
Date: 31/12/2025,,,Page 2
Customer No.,Customer Name,VAT No.,Credit days
C3,Sara,N/A,
Total,3 customers,,
,Grand total (3),12,
Printed by admin,,,Page 1 of 1`,
    [
      'C1 Total Contracting 310245678900003 45',
      'C2 Total 310245678900013 30',
      '- Heading or note',
      '- Heading or note',
      'C3 Sara  30',
      '- Totals row',
      '- Totals row',
      '- Heading or note',
    ],
  ],
  [
    'orders with the month before the day',
    'orders',
    ['order', 'date', 'total'],
    'Order ID,Date,Total\n1,01/05/2026,"1,150.00"\n2,01/25/2026,SAR 23/-\nTotal,,"1,173.00"',
    ['1 2026-01-05 1150', '2 2026-01-25 23', '- Totals row'],
  ],
  [
    'one with the movement of a month beside that of the year',
    'ob',
    BALANCE,
    'Code,Name,Debit,Credit,YTD Debit,YTD Credit\n1101,Cash on hand,7,,130,\n3101,Share capital,,,,130',
    ['1101 130 0', '3101 0 130'],
  ],
  [
    'the same in other words',
    'ob',
    BALANCE,
    'Code,Name,Debit - Month,Credit - Month,Debit - Year to date,Credit - Year to date\n1101,Cash on hand,7,,130,\n3101,Share capital,,,,130',
    ['1101 130 0', '3101 0 130'],
  ],
  [
    'one without codes, whose accounts all stand below their group',
    'ob',
    BALANCE,
    'Particulars,Debit,Credit\nCurrent Assets,130,\nCash on hand,105,\nStock 1 of 2,25,\nCapital Account,,130\nShare capital,,130',
    ['- The total of its accounts', '1101 105 0', '- Which account is it here?', '- The total of its accounts', '3101 0 130'],
  ],
  [
    'one whose names have no title',
    'ob',
    BALANCE,
    'Code,,Debit,Credit\n1201,Cash on hand,130,\n1102,Share capital,,130',
    ['1101 130 0', '3101 0 130'],
  ],
  [
    'goods of which one column tells that all commas are decimal ones',
    'items',
    ['qty', 'ucost', 'warn'],
    'Code;Name;Qty;Cost;Value\nA;Saffron;142,375;4,850;690,519\nB;Cumin;2,500;0,750;1,875\nC;Mint;2,500;3,000;9,000',
    [`142.375 ${690.519 / 142.375} `, '2.5 0.75 ', '2.5 3 Quantity × cost is 7.50, but the file says 9.00'],
  ],
  [
    'fixed assets below the names of their categories',
    'assets',
    ['ar', 'cat'],
    'Code,Asset,Purchase date,Cost,Accumulated depreciation\nBoats\nB-1,Ferry,01/02/2020,900,100\nTotal for boats,,,900,100\nKilns\nK-1,Oven,01/02/2021,50,5',
    ['- Heading or note', 'Ferry Boats', '- Totals row', '- Heading or note', 'Oven Kilns'],
  ],
  [
    'goods below their groups, with titles in two rows',
    'items',
    ['ar', 'qty', 'ucost'],
    'Item,Store,Opening,,Closing,,\n,,Quantity,Value,Quantity,Unit,Value\nRopes,,9,90,15,,70\nCord,WH-01,9,90,10,m,50\nLine,WH-01,,,5,m,20\nPaint,,,,2,,8\nBlue,WH-01,,,2,l,8',
    ['- Totals row', 'Cord 10 5', 'Line 5 4', '- Totals row', 'Blue 2 4'],
  ],
  [
    'goods with nothing but quantities and values, below groups that have no quantity',
    'items',
    ['ar', 'qty', 'ucost'],
    'Particulars,Quantity,Value\nCartons,,70\nSmall,10 pcs,50\nLarge,5 pcs,20\nRolls,,8\nKraft,2 kg,8',
    ['- Totals row', 'Small 10 5', 'Large 5 4', '- Totals row', 'Kraft 2 4'],
  ],
  [
    'goods counted by hand, with headings and an item that one of two places lacks',
    'items',
    ['ar', 'qty'],
    'المادة,الوحدة,العدد,المستودع\nالحديد,,,\nصاج,لوح,٣,WH-01\nصاج,لوح,٠,Branch',
    ['- Heading or note', 'صاج 3', '- Zero'],
  ],
  [
    'customers with titles that are written together',
    'customers',
    ['ar', 'email'],
    '*ContactName,EmailAddress,FirstName\nGulf Co,a@gulf.example,Sara',
    ['Gulf Co a@gulf.example'],
  ],
  [
    'titles broken over two rows, above a purchase price and a selling price',
    'items',
    ['ar', 'qty', 'price', 'ucost'],
    'Item,On,Purchase,Selling\nname,hand,price,price\nCord,10,5,7',
    ['Cord 10 7 5'],
  ],
  [
    'goods whose titles say nothing, in no order',
    'items',
    ['code', 'ar', 'qty', 'ucost'],
    'V,W,X,Quantity,Z\n50,Cord,P-1,10,5\n80.5,Line,P-2,7,11.5\n12,Rope,P-3,4,3',
    ['P-1 Cord 10 5', 'P-2 Line 7 11.5', 'P-3 Rope 4 3'],
  ],
  [
    'fixed assets whose titles say nothing but the cost',
    'assets',
    ['ar', 'date', 'cost', 'accum'],
    'U,V,W,Cost,Depreciation to date,Z\nVan,Vehicles,10/03/2024,900,400,500\nDesk,Furniture,13/07/2023,50,20,30',
    ['Van 2024-03-10 900 400', 'Desk 2023-07-13 50 20'],
  ],
  [
    'fixed assets with a total behind each category',
    'assets',
    ['ar'],
    'Asset,Category,Purchase date,Cost\nFerry,Boats,01/02/2020,900\nTotal boats,,,900\nOven,Kilns,01/02/2021,50\nKilns total,,,50',
    ['Ferry', '- Totals row', 'Oven', '- Totals row'],
  ],
  [
    'fixed assets whose useful life is in years, beside what they lose in a month',
    'assets',
    ['life'],
    'Asset,Category,Purchase date,Cost,Useful life,Depreciation per month\nVan,Cars,01/02/2024,900,5,15',
    ['60'],
  ],
  [
    'fixed assets with a useful life beside the rate of another method',
    'assets',
    ['life'],
    'Asset,Category,Purchase date,Cost,Dep. %,Useful life in years\nVan,Cars,01/02/2024,900,40,5',
    ['60'],
  ],
  [
    'fixed assets with a yearly rate beside their net value',
    'assets',
    ['life'],
    'Asset,Class,Put to use,Cost,Depreciation,Net block,Rate %\nLift,Machinery,01/02/2024,900,90,810,10',
    ['120'],
  ],
  [
    'the same in Arabic',
    'assets',
    ['life'],
    'الأصل,المجموعة,تاريخ الشراء,التكلفة,معدل الاستهلاك السنوي,مجمع الاستهلاك\nرافعة,سيارات,01/02/2024,900,10%,90',
    ['120'],
  ],
  [
    'goods with what came and went',
    'items',
    ['ar', 'qty', 'ucost'],
    'Item,Opening qty,In,Out,Closing qty,Closing value,Unit\nCord,10,5,8,7,14,Box\nLine,3,5,2,6,30,Box',
    ['Cord 7 2', 'Line 6 5'],
  ],
  [
    'goods that expire at the end of a month',
    'items',
    ['ar', 'exp', 'warn'],
    'Item,Exp. Date,Qty,Cost\nGel,04/2027,5,10\nSoap,,3,10\nMask,13/2027,3,10',
    ['Gel 2027-04-30 ', 'Soap  ', 'Mask  Unknown expiry date: 13/2027'],
  ],
  [
    'a report of goods, one of which is out of stock',
    'items',
    ['ar', 'type'],
    'Item,Unit,Quantity,Rate,Value\nCord,Box,10,5,50\nLine,Box,,,\nDelivery,Trip,,,',
    ['Cord stock', 'Line stock', 'Delivery service'],
  ],
  [
    'customers and suppliers in one list',
    'customers',
    ['ar'],
    'Contact name,Contact type,Phone\nGulf Co,Customer,0501\nGulf Co,Vendor,0501\nNile Paper,Vendor,0502',
    ['Gulf Co', '- A supplier', '- A supplier'],
  ],
  [
    'customers with the numbers of their receipts',
    'customers',
    ['code', 'ar'],
    'Date,Receipt No.,Customer,Amount\n20/05/2026,RV-7,Gulf Co,75000\n21/05/2026,RV-8,Sea Co,40000',
    ['C-001 Gulf Co', 'C-002 Sea Co'],
  ],
  ['creditors with their codes', 'suppliers', ['code', 'ar'], 'Creditor ref,Creditor\nP-7,Nile Paper', ['P-7 Nile Paper']],
  ['customers beside their contact persons', 'customers', ['ar'], 'Full name,Customer full name\nSara,Gulf Co', ['Gulf Co']],
])('%s', (_, kind, fields, text, rows) => {
  // File and sheet have no name, so the cells alone must tell what is in them. The titles at the
  // top give no result, but each later row that isn’t blank gives one, also when it repeats the
  // titles or holds a total. A row that is lost or doubled therefore fails the comparison, even if
  // the others are right.
  expect(outcomes(pendingImport(kind, '', [sheet('', text)]), ...fields)).toEqual(rows);
});

// A month without a day means its last day: December 2025 gives 31 December, and تشرين الثاني 2025
// gives 30 November. Of a period the end counts, and the day of printing doesn’t. In 05/31/2026
// the 31 can only be a day, so the month comes first there. A year alone, which may be part of a
// name, gives no day at all, and the time 10:33 isn’t mistaken for one.
test.each([
  ['ميزان المراجعة في 31/12/2025', '2025-12-31'],
  ['جرد المخزون بتاريخ ٣٠/٠٤/٢٠٢٦', '2026-04-30'],
  ['Trial balance 31/12/2025', '2025-12-31'],
  ['Trial balance from 01/01/2026 to 05/31/2026 · Printed on 02/06/2026', '2026-05-31'],
  ['ميزان المراجعة لشهر ديسمبر 2025', '2025-12-31'],
  ['ميزان المراجعة لغاية ٣١ كانون الأول ٢٠٢٥', '2025-12-31'],
  ['جرد المواد تشرين الثاني 2025', '2025-11-30'],
  ['جرد المواد 15 آب 2025', '2025-08-15'],
  ['Balances at the 30th April 2026', '2026-04-30'],
  ['Trial balance 1-Jan-26 to 30-Apr-26', '2026-04-30'],
  ['Trial balance December 2025 10:33', '2025-12-31'],
  ['Trial balance of Gulf Marine 2025', ''],
  ['ميزان المراجعة حتى 31/12/2025 طُبع بتاريخ 05/01/2026', '2025-12-31'],
])('the day of the balances in "%s" is %s', (heading, day) => {
  // No day is handed to pendingImport and the table has no column of dates, so the day can come
  // only from the heading two rows above the titles.
  expect(pendingImport('ob', '', [sheet('', `${heading}\n\nCode,Name,Debit,Credit\n1101,Cash,5,`)]).date).toBe(day);
});

// Each file has one clue, or none. The 31 in a heading can’t be a month, so days come first. A
// bill of 05/02/2025 that is due on 04/03/2025 makes sense as 5 February and 4 March, but as 2 May
// it would be due before it was written. A figure like 0,750 can’t have a thousands separator, so
// the 1,500 beside it is one and a half. Without a clue, unclear holds a sample that can be shown
// to the user.
test.each<[what: string, kind: string, file: string, style: object]>([
  [
    'the date in a heading',
    'openinv',
    'Invoices at 31/12/2025\n\nCustomer,Date,Amount\nA,05/04/2025,5',
    { order: 'dmy', unclear: {} },
  ],
  ['due dates', 'openinv', 'Customer,Date,Due date,Amount\nA,05/02/2025,04/03/2025,5', { order: 'dmy', unclear: {} }],
  ['a date that has not come', 'openinv', 'Customer,Date,Amount\nA,03/12/2026,5', { order: 'mdy', unclear: {} }],
  ['no date', 'openinv', 'Customer,Date,Amount\nA,05/04/2025,5', { unclear: { day: '05/04/2025' } }],
  ['another column with decimals', 'items', 'Name;Qty;Cost\nA;1,500;0,750', { decimalCommas: true, unclear: {} }],
  ['no figure', 'items', 'Name;Qty;Cost\nA;1,500;2,750', { unclear: { comma: '2,750' } }],
])('%s tells how a file is written', (_, kind, text, style) => {
  // toEqual treats a property that is undefined like one that is absent. A style without order or
  // decimalCommas therefore asserts that nothing was settled about them.
  expect(completed(styleOf(pendingImport(kind, '', [sheet('', text)])))).toEqual(style);
});

// Two pairs with the same titles, or two columns that both may be the balance, leave a choice
// open. In the last case the titles give every column its place: opening, movement and closing.
test.each([
  ['Account,Debit,Credit,Debit,Credit', ['debit', 'credit']],
  ['Account,Balance,Current balance', ['balance']],
  ['Account,Opening balance,Debit,Credit,Closing balance', []],
])('of the columns "%s", the user is asked for %s', (titles, keys) => {
  const { unclear, miss } = pendingImport('ob', '', [sheet('', `${titles}\nCash,1,2,3,4`)]);
  // unclear names the columns that have several candidates, and miss has to be filled exactly when
  // there are any. A file can’t be both unclear and complete.
  expect([unclear.map(({ key }) => key), miss.length > 0]).toEqual([keys, keys.length > 0]);
});

// Two columns of figures titled V and W could be any of price, cost, quantity and value, so all
// four are asked for at first.
test('figures that nobody can name are asked for, unless the user says that the file lacks the column', () => {
  const keys = ({ miss }: PendingImport): string[] => miss.map(({ key }) => key);
  const file = pendingImport('items', '', [sheet('', 'Name,V,W\nCord,10,5\nLine,7,11.5')]);
  expect(keys(file)).toEqual(['price', 'cost', 'qty', 'value']);
  // An empty text as column says that the file has none. That settles qty here, and the column
  // given for price settles that one, which leaves two questions.
  const priced = withColumn(withColumn(file, 'qty', ''), 'price', '2');
  expect(keys(priced)).toEqual(['cost', 'value']);
  // Either answer about the cost also ends the question about the value: naming the last open
  // column leaves no figures without a name, and neither does saying that there is no cost.
  expect([keys(withColumn(priced, 'cost', '1')), keys(withColumn(priced, 'cost', ''))]).toEqual([[], []]);
});

test('what an earlier file has shown counts only where a file leaves it open', () => {
  // written stands for what an earlier file has shown, here that commas are decimal signs. It is
  // put into the pending import by hand, so no earlier import has to run.
  const styleAfter = (...amounts: string[]) =>
    completed(
      styleOf({
        ...pendingImport('ob', '', [sheet('', `Account;Balance\nCash;${amounts.join('\nBank;')}`)]),
        written: { decimalCommas: true },
      }),
    ).decimalCommas;
  // In 1,250.50 the point must be the decimal sign, which outweighs the earlier file. 1.250 could
  // be read both ways, so the earlier file decides. 12,5 proves the decimal comma by itself.
  expect([styleAfter('1,250.50'), styleAfter('1.250'), styleAfter('12,5')]).toEqual([undefined, true, true]);
});

/** Some customers and suppliers, one of them both. */
function openParties(): void {
  // Imports a list that has nothing but names. impRun really posts it, so the contacts are in S
  // when the file under test is read.
  const names = (kind: string, ...list: string[]) =>
    completed(impRun(pendingImport(kind, '', [sheet('', `Name\n${list.join('\n')}`)])));
  names('customers', 'Sara Trading', 'Omar Foods');
  // Omar Foods is in both lists and ends up as two contacts. Sara Trading is only a customer, Nile
  // Paper and Delta Ink are only suppliers. In the tests below the name alone can thus settle the
  // side of a document, except for Omar Foods.
  names('suppliers', 'Omar Foods', 'Nile Paper', 'Delta Ink');
}

// A result reads as supplier, number and open amount: 'false 1 100' is invoice 1 of a customer
// with 100 left. Two blanks in a row mean that there is no number. The amount is positive when it
// is owed the usual way, by a customer or to a supplier, and negative for advances and credits.
// Where a balance runs, each document counts with its own amount: 30, then 200 and -50, not 230
// and 180. Ages such as 100, 20 and 7 are only parts of the total 127.
test.each<[what: string, file: string, rows: string[]]>([
  [
    'invoices grouped by customer, without a column for the name',
    `Date,Type,Num,Amount,Paid,Open balance
Sara Trading
20/05/2026,Invoice,1,120,20,100
21/05/2026,Invoice,2,50,,50
Total for Sara Trading,,,170,20,150
Omar Foods,,,,,70
22/05/2026,Invoice,3,70,,70
Total,,,240,20,220`,
    ['- Heading or note', 'false 1 100', 'false 2 50', '- Totals row', '- Heading or note', 'false 3 70', '- Totals row'],
  ],
  [
    'the same, printed from the right',
    'المتبقي,المسدد,المبلغ,الرقم,التاريخ\n,,,,العميل: Sara Trading\n100,20,120,1,20/05/2026\n100,20,120,,إجمالي العميل',
    ['- Heading or note', 'false 1 100', '- Totals row'],
  ],
  [
    'bills and invoices of a party that is both',
    'Name,Doc type,No,Doc date,Amount\nOmar Foods,Bill,1,20/05/2026,100\nOmar Foods,Invoice,2,20/05/2026,50',
    ['true 1 100', 'false 2 50'],
  ],
  [
    'bills beside a supplier',
    'Name,No,Date,Amount\nOmar Foods,1,20/05/2026,100\nNile Paper,2,20/05/2026,50',
    ['true 1 100', 'true 2 50'],
  ],
  ['a numbered list of balances', 'No,Customer,Balance\n1,Sara Trading,100\n2,Omar Foods,50', ['false  100', 'false  50']],
  [
    'balances by age',
    'Customer,0-30 days,31-60 days,Over 60 days,Total\nSara Trading,100,20,7,127\nOmar Foods,,50,,50\nTotal,100,70,7,177',
    ['false  127', 'false  50', '- Totals row'],
  ],
  [
    'balances in two columns',
    'Customer,Phone,Debit,Credit\nSara Trading,0501,100,\nOmar Foods,0502,,70\nTotal,,100,70',
    ['false  100', 'false  -70', '- Totals row'],
  ],
  ['balances that name their side', 'Customer,Balance\nSara Trading,100 Dr\nOmar Foods,70 Cr', ['false  100', 'false  -70']],
  [
    'balances beside which a column names their side',
    'Supplier,Amount,Dr / Cr\nNile Paper,100,Cr\nOmar Foods,30,Dr',
    ['true  100', 'true  -30'],
  ],
  [
    'balances that are all of two ages',
    'Customer,Not due,30 days,60 days,Balance\nSara Trading,100,40,,140\nOmar Foods,20,30,,50',
    ['false  140', 'false  50'],
  ],
  [
    'amounts without VAT',
    'العميل,المبلغ,الضريبة,الإجمالي\nSara Trading,100,5,105\nOmar Foods,20,1,21',
    ['false  105', 'false  21'],
  ],
  [
    'amounts in the currency of the books, beside those in that of the invoice',
    'Customer,Ref no,Date,Currency,Amount in currency,Rate,Pending amount\nSara Trading,1,20/05/2026,USD,100,3.75,375',
    ['false 1 375'],
  ],
  [
    'balances of suppliers with credits as negative',
    'Particulars,Closing Balance\nNile Paper,(100)\nOmar Foods,30\nTotal,(70)',
    ['true  100', 'true  -30', '- Totals row'],
  ],
  [
    'balances of suppliers, most of whom were paid a little in advance',
    'Supplier,Balance\nNile Paper,900\nOmar Foods,-30\nDelta Ink,-20',
    ['true  900', 'true  -30', 'true  -20'],
  ],
  ['payments in advance', 'Supplier,Date,Advance Paid\nNile Paper,20/05/2026,100', ['true ADV -100']],
  [
    'what is left after them',
    'المورد,رقم الفاتورة,التاريخ,المتبقي بعد الدفعة المقدمة\nNile Paper,1,20/05/2026,100',
    ['true 1 100'],
  ],
  ['what is left, or paid in advance', 'Supplier,Balance / Advance\nNile Paper,100\nOmar Foods,-30', ['true  100', 'true  -30']],
  [
    'an amount beside a larger one of the other sign',
    'Supplier,Bill No,Date,Open Amount\nNile Paper,N-1,20/05/2026,100\nOmar Foods,O-7,21/05/2026,-900',
    ['- Do you owe it, or does the supplier?', '- Do you owe it, or does the supplier?'],
  ],
  [
    'a bill beside several small returns',
    'Supplier,Bill No,Date,Open Amount\nNile Paper,N-1,20/05/2026,900\nOmar Foods,O-7,21/05/2026,-30\nOmar Foods,O-8,21/05/2026,-20',
    ['true N-1 900', 'true O-7 -30', 'true O-8 -20'],
  ],
  [
    'the same with credits as negative, where bills are due later',
    'Supplier,Bill No,Date,Due,Open Amount\nNile Paper,N-1,20/05/2026,20/06/2026,-900\nDelta Ink,D-1,20/05/2026,20/06/2026,-70\nOmar Foods,O-7,21/05/2026,,30\nOmar Foods,O-8,21/05/2026,,20\nOmar Foods,O-9,21/05/2026,,10',
    ['true N-1 900', 'true D-1 70', 'true O-7 -30', 'true O-8 -20', 'true O-9 -10'],
  ],
  [
    'balances of customers and suppliers in one list, with credits as negative',
    'Name,Type,Phone,Balance\nSara Trading,Customer,97310042,100\nOmar Foods,Customer,97310043,-5\nOmar Foods,Vendor,97310043,-70\nNile Paper,Vendor,97310044,30',
    ['false  100', 'false  -5', 'true  70', 'true  -30'],
  ],
  [
    'a ledger grouped by customer, whose balance runs',
    `Ledger 01/01/2026 to 30/06/2026
Date,Type,Invoice,Debit,Credit,Balance
Sara Trading
,Opening balance,,,,30
20/05/2026,Invoice,1,200,,230
21/05/2026,Receipt,R1,,50,180
,Total,,200,50,180
Omar Foods
22/05/2026,Invoice,2,70,,70`,
    ['- Heading or note', 'false B/F 30', 'false 1 200', 'false R1 -50', '- Totals row', '- Heading or note', 'false 2 70'],
  ],
  [
    'one of suppliers, with single amounts and the latest first',
    'Supplier,Date,No,Amount,Balance\nNile Paper,21/05/2026,P1,-50,150\nNile Paper,20/05/2026,1,200,200\nOmar Foods,21/05/2026,2,70,70',
    ['true P1 -50', 'true 1 200', 'true 2 70'],
  ],
  [
    'documents of a party that is both, when nothing tells their side',
    'Name,No,Date,Amount\nOmar Foods,1,20/05/2026,100',
    ['- Owed by a customer, or to a supplier?'],
  ],
])('%s', (_, text, rows) => {
  // Has to run before the file is read, as its names are compared with the contacts that exist.
  openParties();
  expect(outcomes(pendingImport('openinv', '', [sheet('', text)]), 'supplier', 'no', 'amt')).toEqual(rows);
});

// 100+10 could be a sum or a slip, so it is neither added up nor cut to 100. The message quotes
// the cell as it was written.
test('a cell with two figures is refused', () => {
  openParties();
  const [first] = completed(
    impCheck(pendingImport('openinv', '', [sheet('', 'Supplier,Open amount\nNile Paper,100+10\nOmar Foods,30\nDelta Ink,20')])),
  );
  expect(first?.err).toBe('More than one figure in a cell: 100+10');
});

// The file has 100 and -900, and nothing in it tells which sign is a debt to the supplier. The
// answer is given for the second amount alone. With 'supplier' the -900 is owed to the supplier,
// so all signs turn round: -100 and 900. With 'credit' the signs stay as they are: 100 and -900.
test.each([
  ['supplier', ['true N-1 -100', 'true O-7 900']],
  ['credit', ['true N-1 100', 'true O-7 -900']],
])('one answer tells the sign of all bills: %s', (answer, rows) => {
  openParties();
  const text = 'Supplier,Bill No,Date,Open Amount\nNile Paper,N-1,20/05/2026,100\nOmar Foods,O-7,21/05/2026,-900';
  // choices is keyed by the row in the sheet, counted from 1 with the titles included. Key 3 is
  // therefore the bill O-7, not the third bill. The other tests count in the same way.
  const pending = { ...pendingImport('openinv', '', [sheet('', text)]), choices: { 3: answer } };
  expect(outcomes(pending, 'supplier', 'no', 'amt')).toEqual(rows);
});

// Proposals are codes of accounts that exist, or a plus sign with the code of a header, below
// which a new account would be opened; for bank accounts a $ follows. The type has to fit the side
// and the name: Sales Tax is a debt at 2102, although Sales is revenue at 4104. For Sundries and
// Current Account USD the name could mean several things, so nothing is proposed.
test('accounts without codes get proposals of their own type, and those that nothing tells get none', () => {
  const names = (debits: string, credits: string): string =>
    `Account,Debit,Credit\n${debits.replaceAll(';', '\n')}\n${credits.replaceAll(';', '\n')}`;
  const pending = pendingImport('ob', '', [
    sheet(
      '',
      names(
        'Cash on hand,5000,;Bank,60000,;Customers,23250,;Inventory,40000,;Van,40000,;ضريبة المدخلات,0.5,;Salaries,70000,;Current Account USD,100,',
        'Suppliers,,18150;Sales,,120000;Sales Tax,,100;Sundries,,100;Capital,,100000.5',
      ),
    ),
  ]);
  // The single column with names is read as code, since no other column identifies the accounts.
  // The name is thus found under 'code' here, while files with a column for each have it under
  // 'ar'.
  const rows = completed(impCheck(pending)).map(({ row, x }) => [row.text('code'), x?.choice?.proposal] as const);
  expect(Object.fromEntries(rows)).toEqual({
    'Cash on hand': '1101',
    Bank: '1102',
    Customers: '1103',
    Inventory: '1108',
    Van: '+12',
    'ضريبة المدخلات': '1104',
    Salaries: role('pay_admin'),
    'Current Account USD': undefined,
    Suppliers: '2101',
    Sales: '4104',
    'Sales Tax': '2102',
    Sundries: undefined,
    Capital: '3101',
  });
  // Rows 9 and 13 are the two without a proposal, Current Account USD and Sundries, and get their
  // answers here. The others are posted as proposed.
  completed(impRun({ ...pending, date: TODAY, confirmed: true, choices: { 9: '+11$', 13: '+41' } }));
  // Assets are 5,000 + 60,000 + 23,250 + 40,000 + 40,000 + 100 and the 0.5 of input VAT. Debts are
  // 18,150 + 100 of tax. Profit is 120,000 + 100 - 70,000. An account that landed in the wrong
  // type would change at least one of the three sums.
  expect(financialPosition(TODAY)).toMatchObject({ totalAssets: 168_350.5, totalLiabilities: 18_250, profit: 50_100 });
});

// Pairs that share a word but not a meaning: vehicles are fixed assets at 1202, while their fuel
// or registration isn’t, and gets no proposal. A cash box of the warehouse is cash at 1101, but
// the warehouse itself is goods at 1108. Advances on salaries are an asset, not a cost.
test.each([
  ['خزينة المخزن', '1101'],
  ['صندوق المصروفات النثرية', '1101'],
  ['مستودع الدمام', '1108'],
  ['سيارات التوصيل', '1202'],
  ['بنزين السيارات', ''],
  ['Vehicles & trailers', '1202'],
  ['Vehicle registration', ''],
  ['مشتريات بضاعة', '+52'],
  ['Stock shortage', '+52'],
  ['Salary advances', '1107'],
  ['Insurance', '+52'],
  ['Expenses', '+52'],
])('an account that has nothing but a name: "%s" is proposed as "%s"', (name, proposal) => {
  // The account always has 5 on the debit side, with capital against it. Its name is the only
  // other clue, as the file has neither codes nor types nor groups.
  const [row] = completed(impCheck(pendingImport('ob', '', [sheet('', `Account,Debit,Credit\n${name},5,\nCapital,,5`)])));
  // The table writes an empty text for no proposal, which the code gives as undefined.
  expect(row?.x?.choice?.proposal).toBe(proposal || undefined);
});

// Customers, suppliers and goods have lists of their own that are imported beside the balances, so
// a mistake about these matters more than one about other current assets. The same name can fall
// on both sides of the line: إيجارات مستحقة is asked about among the assets, as tenants may owe
// it, but not among the liabilities, where it is rent to be paid.
test('of new current assets and debts, only what may be customers, suppliers or goods is asked about', () => {
  const rows = `Code,Account,Debit,Credit
1,Assets,,
12,Current assets,,
1201,Government sector,700,
1202,Prepaid rent,60,
1203,Staff loans,,
1203001,Ahmed,20,
1203002,Omar,30,
1204,منصة اعتماد,1,
1205,فرع طريق المدينة,1,
1206,إيجارات مستحقة,1,
1207,شيكولاتة,1,
1208,أوراق وأحبار,1,
1209,Prepared meals,1,
1210,اعتمادات مستندية,1,
1211,أوراق قبض,1,
1212,بضاعة في الطريق,1,
1213,إيرادات مستحقة,1,
1214,ذمم وموظفون,,
1214001,القطاع الحكومي,1,
2,Liabilities,,
2201,Subcontractors,,150
2202,Accrued expenses,,40
2203,إيجارات مستحقة,,10
3,Equity,,
3301,Capital,,620`;
  const results = completed(impCheck(pendingImport('ob', '', [sheet('', rows)], 0, TODAY)));
  // A proposal may be open without being doubtful. Only rows that are both count as questions, and
  // they come in the order of the file.
  const asked = results.filter(({ x }) => x?.choice?.isOpen && x.choice.isUnclear).map(({ row }) => row.text('ar'));
  const goods = ['شيكولاتة', 'أوراق وأحبار', 'Prepared meals'];
  const customers = ['منصة اعتماد', 'فرع طريق المدينة', 'إيجارات مستحقة'];
  expect(asked).toEqual(['Government sector', ...customers, ...goods, 'القطاع الحكومي', 'Subcontractors']);
  // A person’s name would look like a customer, but Ahmed stands below Staff loans. The header
  // above him decides, so he becomes an ordinary current asset.
  expect(results.find(({ row }) => row.text('ar') === 'Ahmed')?.x?.choice?.proposal).toBe('+11');
});

// Subcontractors can be a cost or a debt. On the debit side it is the cost 5102, and so it is on
// the credit side if the file calls it an expense. On the credit side without a type it stays
// open. Inventory adjustments can’t be owed to anybody, so the credit side alone doesn’t make that
// name doubtful.
test('the name of an expense isn’t taken for money that is owed', () => {
  // The account under test is always the first row, which accountOf relies on. Checking doesn’t
  // post, so the four rows of the first comparison don’t influence each other.
  const trial = (row: string) => pendingImport('ob', '', [sheet('', `Account,Debit,Credit,Type\n${row}\nBank,5,,`)], 0, TODAY);
  const accountOf = (row: string) => completed(impCheck(trial(row)))[0]?.x?.choice?.value;
  const rows = ['Subcontractors,,5,', 'Subcontractors,5,,', 'Subcontractors,,5,Expense', 'Inventory adjustments,,5,'];
  expect(rows.map(accountOf)).toEqual(['', '5102', '5102', '5106']);
  // It was an expense in an earlier file.
  completed(impRun(trial('Subcontractors,,5,Expense')));
  // The same row was open above. Now it has an answer, because the import in between has left
  // behind what Subcontractors means in these books.
  expect(accountOf('Subcontractors,,5,')).toBe('5102');
});

test('once an account is the goods of a warehouse, those of the others are proposed as the same', () => {
  const rows =
    'Account,Type,Debit,Credit\nMain bank,Asset,50,\nRiyadh warehouse,Asset,30,\nDammam warehouse,Asset,20,\nCapital,Equity,,100';
  const pending = pendingImport('ob', '', [sheet('', rows)], 0, TODAY);
  // Checks the same pending import with other answers. The copy leaves pending as it was, so both
  // calls start from the same file.
  const proposals = (choices: PendingImport['choices']) =>
    completed(impCheck({ ...pending, choices })).map(({ x }) => x?.choice?.proposal);
  // The slice keeps the two warehouses, between the bank and the capital. Without an answer
  // neither has a proposal; the answer for row 3, Riyadh, also gives one to Dammam in row 4.
  expect([proposals({}), proposals({ 3: '1108' })].map((all) => all.slice(1, 3))).toEqual([
    [undefined, undefined],
    ['1108', '1108'],
  ]);
  // The import runs twice on purpose. confirmed accepts the proposal for Dammam, which has no
  // answer of its own, and the second run must find everything posted before: 30 + 20 stays 50
  // instead of becoming 100.
  for (const _ of [1, 2]) completed(impRun({ ...pending, confirmed: true, choices: { 3: '1108' } }));
  expect(bal('1108')).toBe(50);
});

// Two rows of the file may share one account here. Both costs go to the account with the role
// dep_exp, as later depreciation does, so the expense isn’t split between old and new accounts.
test('what several kinds of assets have lost goes to the account that gets their depreciation from now on', () => {
  const file = 'Account,Debit,Credit\nDepreciation expense - vans,4,\nDepreciation expense - desks,6,\nCapital,,10';
  const [vans, desks] = completed(impCheck(pendingImport('ob', '', [sheet('', file)])));
  expect([vans, desks].map((result) => result?.x?.choice?.proposal)).toEqual([role('dep_exp'), role('dep_exp')]);
});

// Without codes, groups show only by their sums: 150 + 150 is the 300 of Capital Account, 100 + 40
// the 140 of Sundry Debtors, and 150 + 50 the 200 of Bank Accounts. Sundry Creditors has the same
// 40 as the single supplier below it and is still the group. The equal balances of the partners
// mustn’t make one of them the total of the other.
test('single customers and suppliers below their groups are proposed as such, beside partners with the same capital', () => {
  const file = `Particulars,Debit,Credit
Capital Account,,300
Partner A,,150
Partner B,,150
Sundry Creditors,,40
Paper Mills,,40
Sundry Debtors,140,
City Bakery,100,
Green Cafe,40,
Bank Accounts,200,
Trust Bank,150,
Trust Bank - Salaries,50,`;
  const rows = completed(impCheck(pendingImport('coa', '', [sheet('', file)])));
  // Group rows have no open choice and drop out here. What is left are the single accounts with
  // their proposals, in the order of the file.
  expect(rows.flatMap(({ row, x }) => (x?.choice?.isOpen ? [[row.text('ar'), x.choice.proposal]] : []))).toEqual([
    ['Partner A', '+31'],
    ['Partner B', '+31'],
    ['Paper Mills', role('ap')],
    ['City Bakery', role('ar')],
    ['Green Cafe', role('ar')],
    ['Trust Bank', '+11$'],
    ['Trust Bank - Salaries', '+11$'],
  ]);
});

// The rows are compared with what the earlier import posted, not with its day. The same figures a
// year later count as imported before, and the hint about the other day is left to the comparison
// that the user sees.
test('a trial balance that comes again is recognised, and says when the earlier one was of another day', () => {
  const trial = (date: string) =>
    pendingImport('ob', '', [sheet('', 'Account,Balance\nCash on hand,50\nAccumulated depreciation,-50')], 0, date);
  completed(impRun(trial('2025-01-31')));
  // The second sheet may be that of another branch.
  const again = trial('2026-01-31');
  // Repeats the only sheet, so the file now has two with the same titles. That brings the advice
  // to add up the balances of several branches, which a single sheet wouldn’t call for.
  again.sheets = [...again.sheets, ...again.sheets];
  expect(outcomes(again)).toEqual(['- Imported before', '- Imported before']);
  const rows = completed(impCheck(again)).flatMap(({ x }) => x ?? []);
  const compared = String(templateOf('ob').compared?.(rows, again));
  // The text contains markup, which may stand in the middle of the sentence. It is removed before
  // the comparison.
  expect(compared.replace(/<[^>]*>/g, '')).toContain('posted on 31 Jan 2025 as JV-00001');
  expect(compared).toContain('add up their balances in one sheet first');
});

// The same words mean different things below different headers. Below the receivables of 700,
// customers with 500 go to the account for customers, but staff with 200 go to the one for
// advances to employees. Prepaid rent stands below a header that begins with trade receivables and
// is still no customer. Salaries in the name of a bank charge don’t make it a salary. Oils and
// subscriptions have nothing that fits, so they get no proposal.
test('headers tell what their accounts are, and not everybody below the receivables is a customer', () => {
  const file = `رقم الحساب,اسم الحساب,مدين,دائن
111,موجودات أخرى,60,
1111,معدات بالتكلفة,60,
111101,ماكينات التغليف,60,
112,الذمم المدينة,700,
112001,ذمم العملاء,500,
112002,ذمم موظفين,200,
122,الاستهلاك المتراكم,,100
122001,استهلاك متراكم - سيارات,,100
113,Trade receivables and prepayments,40,
113001,Prepaid rent,40,
114,مصاريف مدفوعة مقدماً,10,
114001,اشتراك برامج,10,
211001,موردون محليون,,30
211002,موردون خارجيون,,20
511,كلفة المبيعات,400,
511001,كلفة البضاعة المباعة,300,
511002,أجور شحن,100,
611,مصاريف غير مباشرة,55,
611001,Staff Salaries,50,
611002,Bank charges on salaries,5,
612,صيانة المعدات,10,
612001,زيوت,10,`;
  const rows = completed(impCheck(pendingImport('ob', '', [sheet('', file)])));
  // Rows with a hint are headers or totals and are left out. For the others a settled value goes
  // before a mere proposal, so the comparison covers both kinds of answers.
  const accounts = rows.flatMap(({ row, x }) =>
    x?.choice?.hint ? [] : [[row.text('ar'), x?.choice?.value || x?.choice?.proposal]],
  );
  expect(Object.fromEntries(accounts)).toEqual({
    'ماكينات التغليف': '+12',
    'ذمم العملاء': role('ar'),
    'ذمم موظفين': role('emp_adv'),
    'استهلاك متراكم - سيارات': '129',
    'Prepaid rent': '+11',
    'اشتراك برامج': undefined,
    'موردون محليون': role('ap'),
    'موردون خارجيون': role('ap'),
    'كلفة البضاعة المباعة': role('cogs'),
    'أجور شحن': '+51',
    'Staff Salaries': '5201',
    زيوت: undefined,
    'Bank charges on salaries': role('bank_chg'),
  });
});

// In the first file the names alone are no help: Zibo, Mela and Rubo mean nothing, so they take
// the kind of the accounts around them. Kamal press is a fixed asset, as a row for its accumulated
// depreciation follows. In the second file the neighbours are there only because of the alphabet.
// Dorbo stands between capital and fuel, which tells nothing, and stays open.
test.each<[what: string, file: string, accounts: Record<string, string | undefined>]>([
  [
    'accounts are what those around them are, and groups only sum them up',
    `Code,Account,Debit,Credit
1000,Current assets,170,
1010,Cash on hand,100,
1020,Electricity deposit,20,
1030,Zibo,50,
1500,Things we keep,300,60
1510,Delivery van (cost),200,
1520,Acc. dep. van,,50
1530,Kamal press,100,
1540,Acc. dep. Kamal press,,10
1600,Office plants,0,
2000,Liabilities,,110
2010,Accounts payable,,110
3000,Equity,,240
3010,Capital,,240
4000,Revenue,,100
4010,Sales,,90
4020,Rubo,,10
5000,Expenses,40,
5090,Bank interest,10,
5100,Mela,20,
5110,Rent,10,`,
    {
      ...{ 'Electricity deposit': '+11', Zibo: '+11', 'Delivery van (cost)': '+12', 'Acc. dep. van': '129' },
      ...{ 'Kamal press': '+12', 'Acc. dep. Kamal press': '129', Rubo: '+41', 'Bank interest': '+52', Mela: '+52' },
    },
  ],
  [
    'in a list by name, those around an account say nothing about it',
    `Account,Debit,Credit
Advertising,10,
Bank,50,
Capital,,100
Dorbo,30,
Fuel,10,
Furniture,40,
Loan,,20
Rent,20,
Sales,,40`,
    { Advertising: '+52', Dorbo: undefined, Fuel: '+52', Furniture: '1203', Loan: '+21' },
  ],
])('%s', (_, file, accounts) => {
  const rows = completed(impCheck(pendingImport('ob', '', [sheet('', file)])));
  // The second file has names only, which are read as code, while the first has them in a column
  // of their own. The key is whichever of the two is there.
  const found = new Map(rows.map(({ row, x }) => [row.text('ar') || row.text('code'), x?.choice?.value || x?.choice?.proposal]));
  expect(Object.fromEntries(Object.keys(accounts).map((name) => [name, found.get(name)]))).toEqual(accounts);
  // Counts the groups by their text in the file. In the first file the pattern finds the codes
  // 1000, 2000, 3000, 4000 and 5000 and the name Things we keep, which makes 6. The second file
  // has no groups, so match returns null and the expected number is 0. An account that is wrongly
  // taken for a group fails here even if it isn’t listed above.
  expect(rows.filter(({ x }) => x?.choice?.hint)).toHaveLength(file.match(/000,|Things/g)?.length ?? 0);
});

/**
 * Both sides add up to 1,505. Input VAT has a debit of 5 although its group is called Current
 * Liabilities, so the group can’t be trusted to tell the side.
 */
const TRIAL_WITH_ASSETS = `A/C No,A/C Description,Group,Debit,Credit
10,Trade Debtors,Current Assets,110,
11,Electricity Deposit,Current Assets,40,
15,Motor Vehicles,Fixed Assets,900,
16,Pallet Racking,Fixed Assets,400,
17,Furniture & Fittings,Fixed Assets,50,
19,Acc. Depn. Vehicles,Fixed Assets,,300
20,Input VAT,Current Liabilities,5,
30,Share Capital,Capital,,1205`;

/**
 * Goes with the trial balance above, and a change to one needs the same change in the other. Hilux
 * and Isuzu make the 900 of Motor Vehicles, and their 200 + 100 is the accumulated depreciation of
 * 300. Bay A is the 400 of Pallet Racking, and Desk the 50 of Furniture. The register has no
 * column for categories, so tests pass them as choices.
 */
const REGISTER = `Tag,Asset Description,Purchase date,Cost,Rate,Accum. Depn.
1,Hilux,01/02/2024,500,20%,200
2,Isuzu,01/03/2024,400,20%,100
3,Bay A,01/03/2026,400,10%,
4,Desk,01/03/2026,50,15%,`;

/**
 * The same text serves two kinds of import: as 'coa' it brings only the accounts that the chart
 * lacks, as 'ob' it brings their balances.
 */
const trialWithAssets = (kind: string) => pendingImport(kind, '', [sheet('', TRIAL_WITH_ASSETS)], 0, TODAY);
const register = (choices: PendingImport['choices']) => ({
  ...pendingImport('assets', '', [sheet('', REGISTER)], 0, TODAY),
  choices,
});

// Both orders must lead to the same books. Whichever file comes first posts the cost against the
// opening account, and the second one must not count it again.
test.each([
  ['after', ['assets', 'ob']],
  ['before', ['ob', 'assets']],
])('assets without categories end on the accounts of the trial balance that comes %s them', (_, kinds) => {
  // The deposit for electricity is no customer.
  completed(impRun({ ...trialWithAssets('coa'), choices: { 3: '+11' }, confirmed: true }));
  // The account exists only since the import above, and its code was generated there, so it has to
  // be looked up. It serves below as the category of Bay A.
  const racking = S.accounts.find(({ en }) => en === 'Pallet Racking')?.code ?? '';
  // Three answers are enough for four assets.
  const assets = register({ 2: 'VEH', 4: racking, 5: 'FUR' });
  for (const kind of kinds) completed(impRun(kind === 'ob' ? trialWithAssets(kind) : assets));

  // Reading the trial balance once more must find nothing to import. All its rows are skipped, and
  // an error would show here as well, as it starts with another sign.
  expect(outcomes(trialWithAssets('ob')).filter((outcome) => !outcome.startsWith('-'))).toEqual([]);
  // The costs and the depreciation are those of the trial balance, once each: 900, 400, 50 and
  // -300. The opening account has to return to 0, which shows that the two imports have cancelled
  // each other there.
  expect([...['1202', racking, '1203', '129'].map((code) => bal(code)), bal(role('vat_in')), bal(role('opening'))]).toEqual([
    900, 400, 50, -300, 5, 0,
  ]);
  expect(checkBooks(S)).toEqual([]);
});

// No register has been imported, so the asset category is known only from the name of the account.
// The -300 must be on 1292, where the depreciation of vehicles belongs, and not on a new account
// of its own.
test('depreciation that comes before its assets goes to the account of their category', () => {
  const file = 'Account,Debit,Credit\nVehicles,900,\nAccumulated depreciation - Vehicles,,300\nShare capital,,600';
  completed(impRun({ ...pendingImport('ob', '', [sheet('', file)], 0, TODAY), confirmed: true }));
  expect(['1202', '1292'].map((code) => bal(code))).toEqual([900, -300]);
});

// Bay A is put among the vehicles here. Their 900 is used up by Hilux with 500 and Isuzu with 400,
// so nothing is left for its 400. Desk finds its 50 in Furniture and gets no warning.
test('an old asset that the trial balance lacks is pointed out, as it posts nothing', () => {
  for (const kind of ['coa', 'ob']) completed(impRun({ ...trialWithAssets(kind), confirmed: true }));
  expect(outcomes(register({ 2: 'VEH', 4: 'VEH', 5: 'FUR' }), 'warn')).toEqual([
    '',
    'As chosen above',
    'The trial balance doesn’t have its cost, and nothing will be posted for it',
    '',
  ]);
});

// The second file keeps the titles and the first asset only. The rest of the register then comes
// after the trial balance, which is another path to the same books.
test.each([
  ['all of them', REGISTER],
  ['one of them', REGISTER.split('\n').slice(0, 2).join('\n')],
])(
  'assets that are deleted and imported again have their cost and depreciation back, when %s came before the trial balance',
  (_, file) => {
    completed(impRun({ ...trialWithAssets('coa'), choices: { 3: '+11' }, confirmed: true }));
    const choices = { 2: 'VEH', 4: S.accounts.find(({ en }) => en === 'Pallet Racking')?.code ?? '', 5: 'FUR' };
    const first = { ...pendingImport('assets', '', [sheet('', file)], 0, TODAY), choices };
    // The functions delay the reading of the trial balance until the assets have been posted.
    // Reading both files in advance would test another situation.
    for (const next of [() => first, () => trialWithAssets('ob')]) completed(impRun(next()));
    // After the short file the whole register comes as well. Hilux is known by then, and the other
    // three are added.
    if (file !== REGISTER) completed(impRun(register(choices)));
    const balances = (): number[] => ['12', '129', role('opening')].map((code) => bal(code));
    const before = balances();
    // slice makes a copy, so the loop keeps its two assets while deleteAsset changes the books.
    for (const { id } of S.assets.slice(0, 2)) deleteAsset(id);
    // Makes sure that deleting did change the balances. Otherwise the comparison at the end would
    // hold even if the second import did nothing.
    expect(balances()).not.toEqual(before);
    // The two deleted assets must come back without the warning that their cost is lacking in the
    // trial balance. Isuzu has no answer of its own and follows the one for Hilux.
    expect(outcomes(register(choices), 'warn').slice(0, 2)).toEqual(['', 'As chosen above']);
    completed(impRun(register(choices)));
    expect([balances(), checkBooks(S)]).toEqual([before, []]);
  },
);

// Two vans with the same name and day differ only by their cost, so both are registered at first.
// In the next file 900 finds its asset. 750 finds none, but the van with 700 has no row any more,
// so the file was probably corrected and the row is refused. Once that van is deleted, 750 is
// simply new.
test('an asset whose cost was corrected in the file is not registered twice', () => {
  const file = (cost: number) =>
    pendingImport('assets', '', [
      sheet('', `Asset,Category,Purchase date,Cost\nVan,Vehicles,2026-01-01,900\nVan,Vehicles,2026-01-01,${cost}`),
    ]);
  completed(impRun(file(700)));
  const [first, second] = S.assets;
  expect(outcomes(file(750), 'cost')).toEqual([
    `- Exists: ${first?.code}`,
    `! Registered before with a cost of 700.00. Delete asset ${second?.code} first`,
  ]);
  deleteAsset(second?.id ?? '');
  // outcomes only checks, so the van with 700 isn’t registered when 750 is tried. Each cost is
  // judged against the one van that is left.
  for (const cost of [700, 750]) expect(outcomes(file(cost), 'cost')).toEqual([`- Exists: ${first?.code}`, String(cost)]);
});

// 2024-05-07 and 2024-07-05 are the same figures with day and month exchanged. Alone, the second
// is taken for the asset that exists. If both are in the file, the exact day has the first claim
// to that asset, and the turned one is a new van, although it comes first in the file.
test('an asset that was registered with its day turned round is not registered twice', () => {
  const file = (...days: string[]) =>
    pendingImport('assets', '', [
      sheet('', `Asset,Category,Purchase date,Cost\n${days.map((day) => `Van,VEH,${day},900`).join('\n')}`),
    ]);
  completed(impRun(file('2024-05-07')));
  const exists = `- Exists: ${S.assets[0]?.code}`;
  expect([outcomes(file('2024-07-05')), outcomes(file('2024-07-05', '2024-05-07'))]).toEqual([[exists], ['', exists]]);
});

// The percent sign may stand before or behind the word, or be missing. A cell of 10 means 10% a
// year in each case: 10 years, or 120 months. Read as a life, it would give another figure.
test.each(['النسبة %', '% الإهلاك', 'نسبة الاهلاك%', 'النسبة', 'Dep. %', 'Dep. Rate'])(
  'a register has the yearly rates below "%s"',
  (title) => {
    const file = `الأصل,الفئة,تاريخ الشراء,التكلفة,${title},مجمع الإهلاك\nشاحنة,سيارات,01/02/2024,900,10,100`;
    expect(outcomes(pendingImport('assets', '', [sheet('', file)], 0, TODAY), 'life')).toEqual(['120']);
  },
);

// A life that is given in years, or without a unit, is multiplied by 12: 5 becomes 60, and 4
// becomes 48. One in months stays. Depreciation starts in the first month that isn’t complete at
// the given day: up to 31 October it goes on in November, on 1, 14 and 15 November it is still
// November, and after 30 November it is December.
test.each([
  ['العمر بالسنوات', 5, '2026-10-31', '60 2026-11'],
  ['العمر الافتراضي', 5, '2026-11-01', '60 2026-11'],
  ['العمر بالأشهر', 48, '2026-11-14', '48 2026-11'],
  ['العمر بالشهور', 36, '2026-11-15', '36 2026-11'],
  ['Life in years', 4, '2026-11-30', '48 2026-12'],
])('a register with "%s" %i, depreciated up to %s', (title, life, until, expected) => {
  const file = `الأصل,الفئة,تاريخ الشراء,التكلفة,${title},مجمع الإهلاك\nشاحنة,سيارات,01/02/2024,900,${life},100`;
  expect(outcomes(pendingImport('assets', '', [sheet('', file)], 0, until), 'life', 'depStart')).toEqual([expected]);
});

// Plot has an empty rate and Yard a rate of 0, and both are left out of the register. The van
// shows that the column of rates is read at all: 20% a year is 5 years, or 60 months. The
// categories stand as headings in a column without a title.
test('land stays as it is, whether a register has no rate for it or 0', () => {
  const file = `Accumulated depreciation,Depreciation rate %,,Cost,Purchase date,Asset
,,Land
,,,900,01/02/2015,Plot
0,0,,900,01/02/2015,Yard
,,Vans
30,20,,100,01/02/2024,Van`;
  const skipped = '- Not depreciated: its balance comes with the trial balance';
  expect(outcomes(pendingImport('assets', '', [sheet('', file)], 0, TODAY), 'cat', 'life')).toEqual([
    ...['- Heading or note', skipped, skipped],
    ...['- Heading or note', 'Vans 60'],
  ]);
});

// Codes repeat from sheet to sheet, which must not count as repeated in the file: each sheet is an
// import of its own, and A gets 10 in all three places.
test('a workbook with a sheet for each warehouse brings the opening stock of each', () => {
  S.warehouses = S.warehouses.slice(0, 1);
  const rows = ['Code,Name,Qty,Cost', 'A,Cord,10,2', 'B,Line,5,4'];
  const few = rows.slice(0, 2).join('\n');
  const sheets = [sheet('North store', rows.join('\n')), sheet('South store', few), sheet('East store', few)];
  // keys() yields the positions of the sheets, and each is imported in turn from the same
  // workbook.
  for (const at of sheets.keys()) completed(impRun(pendingImport('items', '', sheets, at, TODAY)));
  const stock = S.moves.map(({ wh, qty }) => [S.warehouses.find(({ id }) => id === wh)?.en, qty]);
  expect(stock).toEqual([
    ['North store', 10],
    ['North store', 5],
    ['South store', 10],
    ['East store', 10],
  ]);
});

// A single sheet holds both warehouses, and A appears once below each name. The name has to last
// for all rows until the next one: B has no warehouse of its own and belongs to North. Cables is a
// heading too, but mustn’t be taken for a warehouse, and the subtotal of 15 brings no stock.
test.each([
  [
    'below the titles',
    'Code,Name,Qty,Cost\n,,Warehouse: 1 - North,\nA,Cord,10,2\nB,Line,5,4\n,Subtotal,15,\n,,Warehouse: 2 - South,\nA,Cord,7,2',
  ],
  [
    'above titles on each page',
    'Warehouse:,North,,\nCode,Name,Qty,Cost\nA,Cord,10,2\nB,Line,5,4\nWarehouse:,South,,\nCode,Name,Qty,Cost\nA,Cord,7,2',
  ],
  [
    'without a label',
    'Stock by warehouse\nCode,Name,Qty,Cost\nNorth store,,,\nCables,,,\nA,Cord,10,2\nB,Line,5,4\nSouth store,,,\nCables,,,\nA,Cord,7,2',
  ],
])('a stock list has the name of each warehouse once, %s', (_, file) => {
  S.warehouses = S.warehouses.slice(0, 1);
  completed(impRun(pendingImport('items', '', [sheet('', file)], 0, TODAY)));
  // The names are cut to five letters, since the files write North in one place and North store in
  // another.
  const stock = S.moves.map(({ wh, qty }) => [S.warehouses.find(({ id }) => id === wh)?.en.slice(0, 5), qty]);
  expect(stock).toEqual([
    ['North', 10],
    ['North', 5],
    ['South', 7],
  ]);
});

/**
 * Each sheet adds up to an account of the trial balance below. The goods are 14,100 + 100, where 3
 * × 33.33 would give only 99.99. The customers are 2,500.50 + 0 - 100.25 = 2,400.25, with one of
 * them in advance, and the supplier is 4,000. Titles stand in different rows, and some figures
 * have Arabic digits.
 */
const WORKBOOK = [
  sheet(
    'الأصناف',
    'قائمة الأصناف,,,,\n\nرقم الصنف,اسم الصنف,الكمية,متوسط التكلفة,القيمة\n1,أسمنت,"1,000",14.10,"14,100.00"\n2,حديد,٣,٣٣٫٣٣,١٠٠٫٠٠\n3,رمل,,,\n,الإجمالي,"1,003",,"14,200.00"',
  ),
  sheet(
    'العملاء',
    'العملاء\nالرمز,الاسم,الرصيد\nC-1,شركة البناء,"2,500.50"\nC-2,عميل نقدي,0.00\nC-3,الواحة,(100.25)\n,الإجمالي,"2,400.25"',
  ),
  sheet('الموردين', 'الرمز,الاسم,الرصيد\nS-1,مصنع الأسمنت,"4,000.00"\nالإجمالي,1,"4,000.00"'),
];

/**
 * Only the last two columns are the balances to import. The 5 and 10 of the opening are there to
 * be noticed if the wrong pair is taken.
 */
const TRIAL = `رقم الحساب,اسم الحساب,افتتاحي مدين,افتتاحي دائن,حركة مدينة,حركة دائنة,رصيد مدين,رصيد دائن
1102,البنك,5,0,0,0,"7,399.75",0
1103,العملاء,5,0,0,0,"2,400.25",0
1108,المخزون,5,0,0,0,"14,200.00",0
2101,الموردون,0,5,0,0,0,"4,000.00"
3101,رأس المال,0,10,0,0,0,"20,000.00"
,الإجمالي,15,15,0,0,"24,000.00","24,000.00"`;

// Contacts have to come before their open balances, which are matched with them by code or name.
// The workbook is passed again for each kind.
test('a company moves in from a workbook and a trial balance without a correction by hand', () => {
  const run = (kind: string, file: readonly FileSheet[], at?: number): string[] => {
    // Errors are collected from a check before the run, because posted rows would be found as
    // existing afterwards.
    const pending = pendingImport(kind, '', file, at, TODAY);
    const errors = outcomes(pending).filter((outcome) => outcome.startsWith('!'));
    completed(impRun(pending));
    return errors;
  };
  // Each kind finds its own sheet, whichever is the longest.
  const errors = [
    ...['customers', 'suppliers', 'items', 'openinv'].flatMap((kind) => run(kind, WORKBOOK)),
    ...run('openinv', WORKBOOK, 2),
    ...run('ob', [sheet('', TRIAL)]),
  ];
  expect(errors).toEqual([]);
  expect([S.items, S.contacts].map((list) => list.map((record) => record.ar))).toEqual([
    ['أسمنت', 'حديد', 'رمل'],
    ['شركة البناء', 'عميل نقدي', 'الواحة', 'مصنع الأسمنت'],
  ]);
  // A balance on the usual side of an account is positive, so the 4,000 owed to suppliers and the
  // 20,000 of capital are too. The details were posted against the opening account first, and the
  // trial balance brings it back to 0.
  expect(['1102', '1103', '1108', '2101', '3101', role('opening')].map((code) => bal(code))).toEqual([
    7399.75, 2400.25, 14200, 4000, 20000, 0,
  ]);
  expect(checkBooks(S)).toEqual([]);
});

// Once the trial balance is posted, details only say what its totals consist of. The totals must
// therefore be the same while requests wait, after a rejection and after an approval.
test('details divide the trial balance: they can wait, be rejected and come again, and no total changes', () => {
  completed(impRun(pendingImport('customers', '', WORKBOOK)));
  completed(impRun(pendingImport('ob', '', [sheet('', TRIAL)], 0, TODAY)));
  const totals = (): number[] => ['1103', '1108', role('opening')].map((code) => bal(code));
  const clerk = S.roles.find(({ id }) => id === 'accountant') as Role;
  // Without the rights to post, everything that this role imports becomes a request. The role in S
  // itself is changed, as find returns the object and not a copy.
  clerk.perms = clerk.perms.filter((right) => !right.endsWith('.post'));
  // The two pending imports are made once and used for both rounds. They must survive the
  // rejection and be able to run again.
  const files = [pendingImport('openinv', '', WORKBOOK), pendingImport('items', '', WORKBOOK, undefined, TODAY)];
  // Both files are rejected first and then approved, so the second round starts from books in
  // which a refused request may have left traces.
  for (const [file, decision] of [
    ...files.map((file) => [file, rejectRequest] as const),
    ...files.map((file) => [file, approveRequest] as const),
  ]) {
    as('accountant');
    const { length } = S.requests;
    completed(impRun(file));
    // The invoices need a sale for the 2,500.50 that is owed and a journal entry for the credit of
    // 100.25. The goods need one adjustment.
    const waiting = S.requests.slice(length);
    // Invoices, credits and goods have one request each, however many they are.
    expect([waiting.map(({ type }) => type), totals()]).toEqual([
      file === files[0] ? ['sale', 'jv'] : ['adj'],
      [2400.25, 14_200, 0],
    ]);
    as('admin');
    // waiting is a copy of the end of S.requests, so reverse doesn’t touch the shared list.
    // Deciding the later request first shows that their order doesn’t matter.
    for (const { id } of waiting.reverse()) decision(id, 'x');
    // Totals alone wouldn’t show an entry that was left as a draft, so the drafts are checked as
    // well. There must be none after either decision.
    expect([totals(), draftEntries()]).toEqual([[2400.25, 14_200, 0], []]);
  }
  expect(S.contacts.map(({ id }) => contactBal(id))).toEqual([2500.5, 0, -100.25]);
  expect([itemValue(S.items[0]?.id ?? ''), checkBooks(S)]).toEqual([14_100, []]);
});

// The steps build on each other, and each states the balances that must follow. The goods of
// 90,000 are far more than the 14,200 of the trial balance, but as first list they still only
// divide it. Invoices of 1,500 and 1,000 exceed 2,400.25 by 99.75, which the advance takes back.
// From then on the account is fully explained, so 700, -50 and the sand for 500 change the
// balances.
test('the first list of an account divides its trial balance, however much it has; what was forgotten adds to it', () => {
  completed(impRun(pendingImport('customers', '', [sheet('', 'Code,Name\nC-1,Sara\nC-2,Omar')])));
  completed(impRun(pendingImport('ob', '', [sheet('', TRIAL)], 0, TODAY)));
  // The admin both imports and approves in this test, so his own requests have to be allowed.
  S.settings.allowAdminSelf = true;
  // Customers owe 2,400.25, and there are goods for 14,200.
  const lists: [kind: string, rows: string, customers: number, goods: number, waiting?: number][] = [
    ['items', 'Name,Qty,Cost\nCement,10,9000', 2400.25, 14_200, 1],
    ['openinv', 'Customer,Number,Date,Amount\nC-1,1,2026-05-01,1500', 2400.25, 14_200],
    ['openinv', 'Customer,Number,Date,Amount\nC-1,2,2026-05-02,1000', 2400.25, 14_200],
    // The advance lowers what customers owe: it belongs to the trial balance, as 99.75 too much is listed.
    ['openinv', 'Customer,Number,Date,Amount\nC-2,A-1,2026-05-02,-99.75', 2400.25, 14_200],
    ['openinv', 'Customer,Number,Date,Amount\nC-2,3,2026-05-03,700', 3100.25, 14_200],
    ['openinv', 'Customer,Number,Date,Amount\nC-2,A-2,2026-05-03,-50', 3050.25, 14_200, 1],
    ['items', 'Name,Qty,Cost\nSand,5,100', 3050.25, 14_700, 1],
  ];
  // A list without a fifth value expects no request, as the default of 0 says.
  for (const [kind, rows, customers, goods, waiting = 0] of lists) {
    const { length } = S.requests;
    completed(impRun(pendingImport(kind, '', [sheet('', rows)], 0, TODAY)));
    const asked = S.requests.slice(length);
    for (const { id } of asked) approveRequest(id);
    // The rows are part of the comparison on both sides, so that a failure shows which of the
    // lists caused it.
    expect([rows, asked.length, bal('1103'), bal('1108')]).toEqual([rows, waiting, customers, goods]);
  }
  expect(checkBooks(S)).toEqual([]);
});

// The invoice of 2,500 exceeds the 2,400.25 by 99.75 but isn’t posted yet when the advance is
// read. It has to be counted from its request, or the advance would lower the balance of the
// account instead of dividing it.
test('an advance belongs to the trial balance also while the invoices before it await their approval', () => {
  completed(impRun(pendingImport('customers', '', [sheet('', 'Code,Name\nC-1,Sara\nC-2,Omar')])));
  completed(impRun(pendingImport('ob', '', [sheet('', TRIAL)], 0, TODAY)));
  const clerk = S.roles.find(({ id }) => id === 'accountant') as Role;
  clerk.perms = clerk.perms.filter((right) => !right.endsWith('.post'));
  as('accountant');
  for (const row of ['C-1,1,2026-05-01,2500', 'C-2,A-1,2026-05-02,-99.75'])
    completed(impRun(pendingImport('openinv', '', [sheet('', `Customer,Number,Date,Amount\n${row}`)])));
  as('admin');
  // The requests are approved from the last to the first, so the advance is posted before the
  // invoice that justifies it. The result must be the same as in the usual order.
  for (const { id } of [...S.requests].reverse()) approveRequest(id);
  expect([S.requests.length, bal('1103'), ...S.contacts.map(({ id }) => contactBal(id))]).toEqual([2, 2400.25, 2500, -99.75]);
});

// The trial balance and its details both carry the same money, and which of them divides the other
// is known only once the first is posted. Until the request is decided, the lists are refused.
test('no details come while a trial balance waits for its approval, as both would count', () => {
  completed(impRun(pendingImport('customers', '', WORKBOOK)));
  as('accountant');
  completed(impRun(pendingImport('ob', '', [sheet('', TRIAL)], 0, TODAY)));
  const assets = pendingImport('assets', '', [sheet('', 'Asset,Category,Purchase date,Cost\nVan,Vehicles,2024-01-01,900')]);
  const files = [pendingImport('openinv', '', WORKBOOK), pendingImport('items', '', WORKBOOK), assets];
  // The pending imports were made while the request waited and are checked again after its
  // rejection. The refusal must come from the state of the books at the time of the check, not
  // from what was read before.
  for (const file of files) expect(outcomes(file)[0]).toMatch(/^! Imported balances still await their approval/);
  as('admin');
  rejectRequest(S.requests[0]?.id ?? '', 'Without the van');
  // No fields are asked for, so a row that can be imported gives an empty text.
  for (const file of files) expect(outcomes(file)[0]).toBe('');
  // Neither the rejected trial balance nor the checks may have left an entry.
  expect(S.entries).toEqual([]);
});

// A balance beside a name and a city fits customers, so there is no other suggestion. Price,
// quantity and unit point to items, and a customer number outweighs the choice of suppliers. A
// name with a phone number fits both kinds of contacts and must not bring a suggestion.
test.each([
  ['customers', 'الاسم,السعر,الكمية,الوحدة\nأسمنت,5,6,كيس', 'Items & opening stock'],
  ['suppliers', 'Customer no.,Name\n1,Sara', 'Customers'],
  ['customers', 'Customer no.,Name,City,Balance\n1,Sara,Riyadh,5', undefined],
  ['customers', 'Name,Phone\nSara,055', undefined],
])('a list uploaded as %s is recognised by its titles: "%s"', (kind, text, likelier) => {
  expect(likelierKind(pendingImport(kind, '', [sheet('', text)]))?.en).toBe(likelier);
});

// Each key is a whole row of the file, and its value is the account that must be found or proposed
// for it. Shop rent is 5202, but the rent of a warehouse is only proposed as a new account below
// 52. Footers come in many shapes, such as signatures, dates, page numbers, totals and
// differences, and even with figures none of them may become an account.
test.each([
  [
    'مدين,دائن',
    {
      'العملاء,900,': '1103',
      'المخزون,900,': '1108',
      'الأثاث والتجهيزات,900,': '1203',
      'أجهزة الكمبيوتر,900,': '1204',
      'رأس المال,,9000': '3101',
      'جاري الشريك,,900': '3104',
      'مسحوبات المالك,50,': '+31',
      'إيراد المبيعات,,9000': '4104',
      'مردودات المبيعات,90,': '+41',
      'الرواتب والأجور,900,': '5201',
      'رواتب السائقين,900,': '5201',
      'إيجار المحل,900,': '5202',
      'إيجار المستودع,900,': '+52',
      'الكهرباء,90,': '5203',
      'الهاتف والإنترنت,90,': '5203',
      'عمولات بنكية,9,': '5207',
      'مصاريف السفر,9,': '5209',
      'مصاريف نثرية,9,': '5210',
      'صيانة,9,': '+52',
    },
    [
      'أعده: المحاسب',
      'أعده: سالم,اعتمده: خالد',
      'المحاسب,المدير المالي',
      'التوقيع: ____',
      '31/12/2025',
      'تمت الطباعة بواسطة سالم',
      'الإجمالي,9000,9000',
      'الفرق,0,0',
      'أمين المخزن,لجنة الجرد',
    ],
  ],
  [
    'Debit,Credit',
    {
      'Customers,900,': '1103',
      'Stock,900,': '1108',
      'Computer equipment,900,': '1204',
      'Accrued salaries,,90': '2104',
      'Notes payable,,90': '+21',
      'Staff indemnity provision,,90': '2201',
      "Owner's capital,,9000": '3101',
      "Partner's current account,,900": '3104',
      'Retained earnings,,900': '3103',
      'Sales,,9000': '4104',
      'Salaries and wages,900,': '5201',
      'Shop rent,900,': '5202',
      'Telephone,90,': '5203',
      'Bank fees,9,': '5207',
      'Professional fees,9,': '+52',
      'Administrative expenses,9,': '+52',
    },
    [
      'Prepared by: Accountant',
      'Prepared by,Sam,Approved by,Kim',
      'Accountant,Finance manager',
      'Signature',
      'Date: 31/12/2025',
      'Page 1 of 2',
      'Total (KWD),9000,9000',
      'Difference,0,0',
      'Storekeeper,Kim',
    ],
  ],
])('everyday names are accounts that are here, and footers are none (%s)', (sides, accounts, footers) => {
  const name = sides === 'Debit,Credit' ? 'Account name' : 'اسم الحساب';
  // Object.keys gives these keys in the order in which they are written, as none of them is a
  // plain number. The results can thus be compared by position, accounts first and footers after
  // them.
  const text = [`${name},${sides}`, ...Object.keys(accounts), ...footers].join('\n');
  const results = completed(impCheck(pendingImport('ob', 'x.csv', [sheet('', text)], undefined, '2025-12-31')));
  const found = results.map(({ x }) => (x as { found?: { choice: string; proposal: string } }).found);
  // Footers have no found account at all, which is more than having one without a proposal: the
  // latter would give an empty text or another value than undefined only if something was
  // recognised.
  expect(found.map((account) => account && (account.choice || account.proposal))).toEqual([
    ...Object.values(accounts),
    ...footers.map(() => undefined),
  ]);
});
