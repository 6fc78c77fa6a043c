import { expect, test } from 'vitest';
import { openCompany } from '../../ledger/testing/testing.ts';
import type { FileSheet } from '../../output/workbooks/file-sheet.ts';
import { bCSV, bReadFile } from '../../output/workbooks/table-file.ts';
import { firstBreak } from './running-balance.ts';
import type { StatementAnswers } from './statement.rules.ts';
import { bDetect, type Rows, statementSheets, withColumns } from './statement-columns.ts';
import { bBuild, bHash, type StatementLines, unreadDates } from './statement-lines.ts';

openCompany();

/** The Arabic code page of Windows, which browsers read but don't write. */
const CODE_PAGE = new TextDecoder('windows-1256').decode(Uint8Array.from({ length: 256 }, (_, code) => code));
const inWindows1256 = (text: string): Uint8Array<ArrayBuffer> => Uint8Array.from([...text], (sign) => CODE_PAGE.indexOf(sign));

/** The same four transactions in every form. */
const LINES = [
  ['2026-03-01', 12500, 52500],
  ['2026-03-03', -5.75, 52494.25],
  ['2026-03-03', -250.5, 52243.75],
  ['2026-03-15', -1000, 51243.75],
];

const STATEMENTS: Record<string, string | Uint8Array<ArrayBuffer>> = {
  'English, debit and credit, with titles and totals': `Account Statement,,,,,
Account: 0123456789,,Currency: SAR,,,
Value Date,Transaction Details,Reference No,Debit,Credit,Running Balance
2026-03-01,TRF IN EAST SMILE,FT26060,,"12,500.00","52,500.00"
2026-03-03,TRF FEE,FT26062,5.75,,"52,494.25"
2026-03-03,POS 4417,FT26063,250.50,,"52,243.75"
2026-03-15,ATM WDL,FT26075,"1,000.00",,"51,243.75"
Total,,,"1,256.25","12,500.00",`,

  'Arabic, Windows-1256, newest first': inWindows1256(`كشف حساب
التاريخ;تفاصيل العملية;رقم المرجع;مدين;دائن;الرصيد
15/03/2026;سحب نقدي;75;1,000.00;0.00;51,243.75
03/03/2026;نقاط بيع;63;250.50;0.00;52,243.75
03/03/2026;رسوم حوالة;62;5.75;0.00;52,494.25
01/03/2026;حوالة واردة;60;0.00;12,500.00;52,500.00
الإجمالي;;;1,256.25;12,500.00;`),

  'signed amounts, months in words': `Posting Date\tNarrative\tAmount\tBalance
1 Mar 2026\tTRF IN\tSAR12,500.00\t52,500.00 CR
3 Mar 2026\tFEE\t-SAR5.75\t52,494.25 CR
3 Mar 2026\tPOS\tSAR \u2212250.50\t52,243.75 CR
15 Mar 2026\tATM\t(1,000.00)\t51,243.75 CR`,

  'Arabic digits, debit marked behind the amount': `التاريخ|البيان|المبلغ|الرصيد
٠١-٠٣-٢٠٢٦|حوالة واردة|١٢٬٥٠٠٫٠٠ دائن|٥٢٬٥٠٠٫٠٠
٠٣-٠٣-٢٠٢٦|رسوم|٥٫٧٥ مدين|٥٢٬٤٩٤٫٢٥
٠٣-٠٣-٢٠٢٦|نقاط بيع|٢٥٠٫٥٠ مدين|٥٢٬٢٤٣٫٧٥
١٥-٠٣-٢٠٢٦|سحب نقدي|١٬٠٠٠٫٠٠ مدين|٥١٬٢٤٣٫٧٥`,

  'the side in a column of its own, decimal commas, the month first': `Tran Date|Narration|Dr/Cr|Amount|Balance
03/01/2026|TRF IN|CR|12.500,00|52.500,00
03/03/2026|FEE|DR|5,75|52.494,25
03/03/2026|POS 4" PIPE|DR|250,50|52.243,75
03/15/2026|ATM|DR|1.000,00|51.243,75`,

  'days of digits alone, and references like them': `Txn Date,Details,Reference,Amount,Balance
20260301,TRF IN,20260228,12500.00,52500.00
20260303,FEE,20260301,-5.75,52494.25
20260303,POS,20260302,-250.50,52243.75
20260315,ATM,20260314,-1000.00,51243.75
Page 1`,

  'fees beside the amounts': `Date,Description,Amount,Fee,Balance
2026-03-01,TRF IN,12500.00,0.00,52500.00
2026-03-03,TRF,-5.00,0.75,52494.25
2026-03-03,POS,-250.00,0.50,52243.75
2026-03-15,ATM,-1000.00,0.00,51243.75`,

  'fees that the amounts include': `Date,Description,Amount,Fee,Balance
2026-03-01,TRF IN,12500.00,,52500.00
2026-03-03,TRF,-5.75,0.75,52494.25
2026-03-03,POS,-250.50,0.50,52243.75
2026-03-15,ATM,-1000.00,5.00,51243.75`,

  'fees and their VAT beside debits and credits, one of them alone': `Date,Description,Debit,Credit,Charges,VAT,Balance
2026-03-01,TRF IN,,12500.00,,,52500.00
2026-03-03,MONTHLY FEE,,,5.00,0.75,52494.25
2026-03-03,TRF,249.35,,1.00,0.15,52243.75
2026-03-15,ATM,1000.00,,,,51243.75`,

  'fees beside debits and credits that are taken later': `Date,Description,Debit,Credit,Charges,VAT,Balance
2026-03-01,TRF IN,,12500.00,5.00,0.75,52500.00
2026-03-03,TRF,5.75,,1.00,0.15,52494.25
2026-03-03,POS,250.50,,0.00,0.00,52243.75
2026-03-15,ATM,1000.00,,1.00,0.15,51243.75`,

  'fees beside amounts without signs': `Date,Service,Name,Amount,Fee,Balance
2026-03-01,Incoming,East Smile,12501.00,1.00,52500.00
2026-03-03,Sent,Danah,5.00,0.75,52494.25
2026-03-03,Sent,Salem,250.00,0.50,52243.75
2026-03-15,Sent,Danah,1000.00,0.00,51243.75`,

  'without a header': `2026/3/1;TRF IN EAST SMILE;0;12500;52500
2026/3/3;TRF FEE;5,75;0;52494,25
2026/3/3;POS 4417;250,50;0;52243,75
2026/3/15;ATM WDL;1000;0;51243,75`,

  'unknown titles, newest first, value dates before the days of posting, an opening balance': `Foo;Bar;Baz;Qux;Quux;Corge
13/03/2026;15/03/2026;ATM WDL;1.000,00;;51.243,75
04/03/2026;03/03/2026;POS 4417;250,50;;52.243,75
02/03/2026;03/03/2026;TRF FEE;5,75;;52.494,25
05/03/2026;01/03/2026;TRF IN;;12.500,00;52.500,00
;01/03/2026;Brought forward;;;40.000,00`,

  'unknown words beside the amounts': `Date,Details,Kind,Amount,Balance
2026-03-01,TRF IN,plus,12500.00,52500.00
2026-03-03,TRF FEE,moins,5.75,52494.25
2026-03-03,TRF IN CORRECTED,moins,250.50,52243.75
2026-03-15,ATM WDL,moins,1000.00,51243.75
Closing balance,40000.00`,
};

const rowsOf = (sheets: readonly FileSheet[]): Rows => statementSheets(sheets)[0]?.rows ?? [];

function readTable(rows: Rows, answers: StatementAnswers = { columns: {} }): StatementLines {
  const { hdr, map } = bDetect(rows, answers);
  return bBuild({ rows, hdr, map: withColumns(map, answers.columns) }, answers);
}

test.each(Object.entries(STATEMENTS))('%s', async (_, content) => {
  const { lines } = readTable(rowsOf(await bReadFile(new File([content], 'statement.csv'))));
  expect(lines.map(({ date, amt, bal }) => [date, amt, bal])).toEqual(LINES);
  expect(lines.every(({ desc }) => desc)).toBe(true);
});

test.each<[string, answers: StatementAnswers | undefined, table: string, amounts: number[]]>([
  ['an unknown side beside a known one', undefined, 'Date,Details,Withdrawals,Foo\n{day},A,5.00,\n{day},B,,7.00', [-5, 7]],
  ['two unknown sides', { columns: { debit: 3, credit: 2 } }, 'Date,Details,Foo,Bar\n{day},A,5.00,\n{day},B,,7.00', [5, -7]],
  ['amounts without a sign', { columns: { debit: 2 } }, 'Date,Details,Foo\n{day},A,5.00\n{day},B,7.00', [-5, -7]],
  [
    'unknown words',
    { columns: {}, out: 'moins' },
    'Date,Details,Amount,Foo\n{day},TRF FEE,5.00,moins\n{day},TRF IN,7.00,plus',
    [-5, 7],
  ],
  [
    'payments to a card',
    { columns: {}, out: 'Charge' },
    'Date,Details,Amount,Type\n{day},A,5.00,Charge\n{day},B,7.00,Payment\n{day},C,9.00,Credit',
    [-5, 7, 9],
  ],
  [
    'payments to a shop',
    { columns: {}, out: 'Refund' },
    'Date,Details,Amount,Type\n{day},A,5.00,Deposit\n{day},B,7.00,Payment\n{day},C,9.00,Refund',
    [5, 7, -9],
  ],
  [
    'kinds of transactions',
    { columns: {}, paid: { Payment: true, Fee: true } },
    'Date,Description,Transaction Type,Amount\n{day},A,Payment,40\n{day},B,Deposit,500\n{day},C,Fee,5',
    [-40, 500, -5],
  ],
  [
    'narratives alone',
    { columns: {}, paid: { '2026-03-01 40 Outgoing transfer to Gulf Steel': true, '2026-03-01 500 Alnoor Trading Est': false } },
    'Date,Description,Amount\n{day},Outgoing transfer to Gulf Steel,40\n{day},Alnoor Trading Est,500',
    [-40, 500],
  ],
  [
    'kinds beside an amount that the user has chosen',
    { columns: { amount: 3 }, paid: { 'Card payment': true, 'Top-up': false } },
    'Date,Merchant,Transaction type,Foo,Bar\n{day},A,Card payment,40,2\n{day},B,Top-up,500,',
    [-40, 500],
  ],
  [
    'narratives that return',
    { columns: {}, paid: { 'Trip earnings': false, 'Withdrawal to bank': true } },
    'Date,Transaction,Amount\n{day},Trip earnings,40\n{day},Trip earnings,50\n{day},Trip earnings,60\n{day},Withdrawal to bank,90',
    [40, 50, 60, -90],
  ],
  [
    'refunds under any title',
    { columns: {}, paid: { 'Card sale': false, 'Card refund': true } },
    'Date,Description,Amount\n{day},Card sale,40\n{day},Card sale,50\n{day},Card sale,60\n{day},Card refund,50',
    [40, 50, 60, -50],
  ],
  [
    'refunds that only a narrative names',
    { columns: {}, paid: { Refund: true } },
    'Date,Description,Amount\n{day},Order 18 Danah,40\n{day},Refund 18 Danah,40\n{day},Refund 17 Salem,5',
    [40, -40, -5],
  ],
  [
    'transfers to others and from them',
    { columns: {}, paid: { 'تحويل إلى': true, 'تحويل من': false } },
    'التاريخ,النوع,الوصف,المبلغ\n{day},تحويل,إلى مطبعة النخيل,40\n{day},تحويل,من أم خالد,500',
    [-40, 500],
  ],
  [
    'a card that adds purchases',
    { columns: {}, owed: true },
    'Date,Description,Amount\n{day},Jarir,40\n{day},"Payment received, thank you",-500\n{day},Finance charge,5',
    [-40, 500, -5],
  ],
  [
    'days with two readings',
    { columns: {}, order: 'mdy' },
    'Date,Details,Amount\n03/01/2026,A,-5.00\n03/02/2026,B,7.00',
    [-5, 7],
  ],
])('without a balance, the user is asked about what is unclear: %s', (_, answers, table, amounts) => {
  const rows = bCSV(table.replaceAll('{day}', '2026-03-01'));
  const asked = readTable(rows);
  expect(asked.isOpen || !asked.lines.length).toBe(!!answers);
  const { lines, isOpen } = readTable(rows, answers);
  expect([isOpen, lines.map(({ amt }) => amt)]).toEqual([false, amounts]);
  expect(lines.every(({ date }) => date.startsWith('2026-03'))).toBe(true);
});

test('an answer for one word of an earlier release counts for two words, not for three', () => {
  const table = 'Date,Details,Type,Amount\n2026-03-01,A,Sale,40\n2026-03-02,B,Refund,5';
  const isOpen = (text: string): boolean => readTable(bCSV(text), { columns: {}, out: 'Refund' }).isOpen;
  expect([isOpen(table), isOpen(`${table}\n2026-03-03,C,Fee,9`)]).toEqual([false, true]);
});

test.each([
  ['Sale', true],
  ['Purchase', false],
  ['Transfer', false],
])('refunds among sales are proposed as money out: %s', (kind, sales) => {
  const rows = bCSV(`Date,Type,Amount\n2026-03-01,${kind},40\n2026-03-02,Refund,40`);
  expect(readTable(rows).unclear).toMatchObject({ words: { Refund: undefined }, sales });
});

test.each([
  ['Payment, thank you', 'Finance charge', true],
  ['سداد البطاقة، شكراً لكم', 'شراء - مكتبة', true],
  ['Payment from account 4410', 'POS Purchase Jarir', true],
  ['Payment received from Danah, returned', 'Purchase of cement', undefined],
  ['Payment to Danah', 'POS Purchase Jarir', undefined],
  ['Payment Danah', 'Purchase order 1044', undefined],
  ['سداد للتاجر', 'شراء', undefined],
])('a card that adds purchases is told by its payments: %s', (payment, purchase, isAsked) => {
  const { unclear } = readTable(bCSV(`Date;Details;Amount\n2026-03-01;${payment};-500\n2026-03-02;${purchase};40`));
  expect(unclear.debt).toBe(isAsked);
});

test.each([
  ['Date,Operation,Amount\n2026-03-01,Purchase on the internet,40', 'Purchase on the internet'],
  ['Date,Operation,Party,Amount\n2026-03-01,Transfer,To Danah Foods,40', 'Transfer To'],
])('a column of which the user has told the words says the sides, however few lines there are: %s', (table, word) => {
  const rows = bCSV(table);
  const paid = { [word]: true };
  const { lines } = bBuild({ rows, ...bDetect(rows, { paid }) }, { paid });
  expect(lines.map(({ amt }) => amt)).toEqual([-40]);
});

test.each([
  ['purchases', 'Panda,120.5;شحن سوا,30;Annual fee,70', [-120.5, -30, -70]],
  ['purchases that add to the balance', 'Panda,120.5,620.5;Jarir,30,650.5', [-120.5, -30]],
  ['money in alone', 'Transfer from current account,500;حوالة واردة,900', [500, 900]],
  ['amounts with signs', 'Panda,-30;Refund Jarir,120.5;Refund Noon,70', [-30, 120.5, 70]],
])('on an account that the books call a credit card, a file without headings has %s', (_, lines, amounts) => {
  const rows = bCSV(`Date,Description,Amount,Balance\n${lines.replace(/^|;/g, '\n2026-03-01,')}`);
  const built = bBuild({ rows, ...bDetect(rows) }, {}, undefined, true);
  expect(built.lines.map(({ amt }) => amt)).toEqual(amounts);
});

test('where payments have had a minus, a week with money in only leaves nothing open', () => {
  const rows = bCSV('Date,Type,Details,Amount\n2026-03-01,Sale,A,40');
  const isOpenWith = (answers: { signed?: boolean }): boolean => bBuild({ rows, ...bDetect(rows, answers) }, answers).isOpen;
  expect([isOpenWith({}), isOpenWith({ signed: true })]).toEqual([true, false]);
});

test('of amounts without a sign beside a balance, only the first is asked about, unless the last statement tells it', () => {
  const rows = bCSV(`Date,Details,Amount,Balance
2026-03-01,Alnoor Trading Est,100,900
2026-03-02,Danah Foods,50,950
2026-03-03,Gulf Steel,20,930`);
  const table = { rows, ...bDetect(rows) };
  const question = '2026-03-01 100 Alnoor Trading Est';
  expect(bBuild(table)).toMatchObject({ isOpen: true, unclear: { words: { [question]: undefined } } });
  const answered = bBuild(table, { paid: { [question]: true } });
  const followed = bBuild(table, {}, () => [1000]);
  expect([answered, followed].map(({ isOpen, lines }) => [isOpen, lines.map(({ amt }) => amt)])).toEqual([
    [false, [-100, 50, -20]],
    [false, [-100, 50, -20]],
  ]);
  expect(followed.unclear.words).toBeUndefined();

  // Others that came in don't tell it.
  const deposits = { ...table, rows: rows.slice(0, 3) };
  expect(bBuild(deposits, {}, () => [1000]).lines.map(({ amt }) => amt)).toEqual([-100, 50]);
});

test.each<[string, table: string, amounts: number[]]>([
  ['with its VAT', 'Date,Order,Amount,Commission,VAT,Net\n{1},A1,100,2,0.30,97.70\n{2},A2,-50,0,0,-50', [97.7, -50]],
  ['beside a gross amount', 'Date,Order,Gross,Fees,Net\n{1},A1,100,2,98\n{2},A2,70,1,69', [98, 69]],
  ['called a total', 'Date,Order,Amount,Fee,Total\n{1},A1,100,2,98\n{2},A2,70,1,69', [98, 69]],
  ['unless the customer pays it', 'Date,Order,Amount,Fee,Total\n{1},A1,100,2,102\n{2},A2,70,1,71', [100, 70]],
  [
    'whatever it is called, from right to left',
    'المحول,محتجز,ضريبة العمولة,عمولة التطبيق,قيمة الطلب,التاريخ\n87.70,10,0.30,2,100,{1}\n68.85,0,0.15,1,70,{2}',
    [87.7, 68.85],
  ],
  [
    'with signs only for what is left, and one line that is pending',
    'Date,Type,Amount,MDR,Credited,Status\n{1},Sale,100,2,98,Paid\n{2},Refund,50,0,-50,Paid\n{3},Sale,70,,,Authorised',
    [98, -50],
  ],
  [
    'unless the balance changes by the whole amount',
    'Date,Order,Sale value,Fee,Payout,Balance\n{1},A1,100,2,98,600\n{2},A2,70,1,69,670\n{3},A3,50,1,49,720',
    [100, 70, 50],
  ],
  [
    'unless the fee is another part of the order',
    'Date,Order,Amount,Delivery fee,Subtotal\n{1},A1,110,10,100\n{2},A2,80,10,70',
    [110, 80],
  ],
  ['unless it was sent', 'Date,Beneficiary,Total debited,Fee,Amount sent\n{1},A,102,2,100\n{2},B,71,1,70', []],
  [
    'unless debits and credits have it',
    'Date,Text,Amount,Charges,Debit,Credit\n{1},A,100,2,102,\n{2},B,70,0,,70\n{3},C,50,0,,50',
    [-102, 70, 50],
  ],
  ['unless others got it', 'Date,Beneficiary,Transfer amount,Fee,Total paid\n{1},A,100,2,102\n{2},B,70,1,71', []],
  [
    'unless the other column has what went out',
    'التاريخ,البيان,المبلغ,خصم,إضافة\n{1},أ,100,0,100\n{2},ب,70,70,0\n{3},ج,50,0,50',
    [100, -70, 50],
  ],
  [
    'without a question where its title is known',
    'Date,Type,Total,Service fee,Deposited\n{1},Payment,100,2,98\n{2},Payment,70,1,69',
    [98, 69],
  ],
  ['unless it was paid', 'Date,Beneficiary,Debit,Fee,Total\n{1},A,100,2,102\n{2},B,70,1,71', [-100, -70]],
])('the account got what is left of an amount after its fee: %s', (_, table, amounts) => {
  const { lines, unclear } = readTable(rowsOf([{ name: '', rows: bCSV(table.replace(/{(\d)}/g, '2026-03-0$1')) }]));
  expect({ amounts: lines.map(({ amt }) => amt), words: unclear.words }).toEqual({ amounts });
});

test('the fee of a sale is known with its VAT, and sales that have yet to arrive are counted', () => {
  const rows = bCSV(`Date,Order,Sale value,Commission,VAT,Payout
2026-03-01,A1,100,2,0.30,97.70
2026-03-02,A2,50,1,0.15,48.85
2026-03-03,A3,70,,,
Total,,220,3,0.45,146.55`);
  expect(readTable(rows)).toMatchObject({ lines: [{ fee: 2.3 }, { fee: 1.15 }], undone: 1 });
});

test('a narrative over several columns and rows, and the reference that most lines have', () => {
  const rows = bCSV(`Date,Cheque No.,Type,Details,Transaction ID,Branch,Amount
2026-03-01,,Transfer in,East Smile,FT1,Main,100.00
,,,INV-00007,,,
2026-03-02,000441,Cheque,Nasma,FT2,Main,-40.00
2026-03-03,,Fee,Fee,FT3,Main,-5.00
,,,Total,,,55.00
This statement was made by a computer`);
  expect(readTable(rows).lines).toMatchObject([
    { desc: 'Transfer in East Smile INV-00007', ref: 'FT1' },
    { desc: 'Cheque Nasma', ref: 'FT2' },
    { desc: 'Fee', ref: 'FT3' },
  ]);
});

test.each<[string, titles: string, rows: string, amounts: number[]]>([
  [
    'a day only once',
    'Date,Details,Debit,Credit,Balance',
    '{1},A,,100,1100;,B,50,,1050;,C,20,,1030;{2},D,30,,1000',
    [100, -50, -20, -30],
  ],
  [
    'a balance only once a day',
    'Date,Details,Debit,Credit,Balance',
    '{1},A,,100,;{1},B,50,,1050;{2},C,20,,;{2},D,30,,1000',
    [100, -50, -20, -30],
  ],
  [
    'a day and its balance only once',
    'Date,Details,Debit,Credit,Balance',
    '{1},A,,100,;,B,50,,;,C,20,,1030;{2},D,30,,1000;{3},E,,5,;,F,2,,1003;,Minimum payment,9,,',
    [100, -50, -20, -30, 5, -2],
  ],
  [
    'a day only once, and the total of salaries',
    'Date,Details,Debit,Credit,Balance',
    '{1},A,,100,1100;,إجمالي الرواتب,50,,1050;,C,20,,1030;,Total,70,100,1030',
    [100, -50, -20],
  ],
  ['a day only once, without balances', 'Date,Details,Debit,Credit', '{1},A,,100;,B,50,;{2},C,20,;,D,30,', [100, -50, -20, -30]],
  ['a footer below the last day', 'Date,Details,Debit,Credit', '{1},A,,100;{2},C,20,;,Minimum payment,30,', [100, -20]],
  [
    'a reversed payment',
    'Date,Details,Debit,Credit,Balance',
    '{1},POS 1,100,,900;{2},POS 2,-100,,1000;{2},POS 3,,50,1050;{3},FEE,5,,1045',
    [-100, 100, 50, -5],
  ],
  [
    'amounts in two currencies',
    'Date,Details,Original Amount,Amount,Balance',
    '{1},A,-100,-375,625;{2},B,-25,-25,600;{3},C,400,400,1000',
    [-375, -25, 400],
  ],
  [
    'a card, whose balance is owed',
    'Date,Details,Debit,Credit,Outstanding',
    '{1},A,100,,600;{2},B,50,,650;{3},C,,600,50',
    [-100, -50, 600],
  ],
])('a running balance tells the amounts: %s', (_, titles, rows, amounts) => {
  const { lines, owed } = readTable(bCSV([titles, ...rows.replace(/{(\d)}/g, '2026-03-0$1').split(';')].join('\n')));
  expect(lines.map(({ amt }) => amt)).toEqual(amounts);
  expect([lines.every(({ desc }) => desc), firstBreak(lines), owed]).toEqual([true, undefined, titles.includes('Outstanding')]);
});

test.each<[string, table: string, amounts: number[]]>([
  [
    'whole amounts without a balance',
    'Date,Reference,Description,Debit,Credit\n{1},10455,A,,55000\n{2},20931,B,12000,\n{3},30777,C,,10000',
    [55000, -12000, 10000],
  ],
  [
    'equal amounts on one day, newest first',
    'Date,Description,Debit,Credit,Balance\n{1},A,,500,2500\n{1},B,,500,2000\n{1},C,,500,1500',
    [500, 500, 500],
  ],
  [
    'a period and a balance above a single line',
    'From,{1},To,{3}\nOpening balance,{1},900\nDate,Description,Debit,Credit,Balance\n{2},A,50,,850',
    [-50],
  ],
  [
    'a card without a payment',
    'Credit card statement\nDate,Description,Withdrawals,Deposits,Balance\n{1},A,10,,210\n{2},B,30,,240',
    [-10, -30],
  ],
  [
    'a card on which only payments have a mark',
    'Credit card statement\nDate,Description,Amount\n{1},A,120.50\n{2},B,AED 900.00 CR\n{3},C,30.00',
    [-120.5, 900, -30],
  ],
  [
    'a reversal, and the opening balance in the column of credits',
    'Date,Description,Debit,Credit\n{1},Opening balance,,900\n{2},A,100,\n{3},B,-100,',
    [-100, 100],
  ],
  [
    'debits as negative, one of which came back',
    'Date,Description,Debit,Credit\n{1},A,-100,\n{2},B,-30,\n{3},C,5,',
    [-100, -30, 5],
  ],
  ['signed amounts called payments', 'Date,Description,Payment\n{1},A,-100\n{2},B,30\n{3},C,50', [-100, 30, 50]],
  [
    'payments for an earlier balance',
    'Date,Description,Debit,Credit\n{1},Opening balance deposit,,900\n{2},رصيد سابق,,50\n{3},A,70,',
    [900, 50, -70],
  ],
  ['what a shop has sold by card', 'Credit card sales settlement\nDate,Batch,Net amount\n{1},B 1,500\n{2},B 2,700', [500, 700]],
  [
    'amounts called transactions, below an advertisement for loans',
    'Ask for our loans\nDate,Details,Transaction,Balance\n{1},A,500.00,1500.00\n{2},B,-70.00,1430.00\n{3},C,20.00,1450.00',
    [500, -70, 20],
  ],
  [
    'a card, whose balance is left to spend',
    'Credit card statement\nDate,Description,Amount,Available\n{1},A,-100,900\n{2},B,-30,870\n{3},C,500,1370',
    [-100, -30, 500],
  ],
  ['a prepaid card', 'كشف بطاقة مسبقة الدفع\nDate,Description,Amount\n{1},A,100\n{2},B,-30\n{3},C,50', [100, -30, 50]],
  ['amounts beside the number of the row', 'N°,Date,Description,Montant\n1,{1},A,-100\n2,{2},B,30', [-100, 30]],
  ['an amount beside a code', 'Date,Description,Montant,Agence\n{1},A,-100,0022', [-100]],
  [
    'amounts in the currency of a purchase, and no deposits',
    'Date,Description,Devise,Soldes,Sorties,Credit\n{1},A,10,900,37.50,\n{2},B,20,880,20,\n{3},C,5,870,10,',
    [-37.5, -20, -10],
  ],
  ['signed amounts beside an empty column', '{1},,A,-15.24,984.76\n{2},,B,30,1014.76\n{3},,C,20,1034.76', [-15.24, 30, 20]],
  [
    'titles over two rows',
    'Date,Description,Amount,,Balance\n,,Debit,Credit,\n{1},A,,500,1500\n{2},B,700,,800\n{3},C,100,,700',
    [500, -700, -100],
  ],
  [
    'one title above both sides, in two languages',
    'Date,Description,Amount,\nالتاريخ,البيان,المبلغ,\n,,Debit Amount,Credit Amount\n{1},A,,500\n{2},B,700,\n{3},C,,100',
    [500, -700, 100],
  ],
  [
    'the same title above both sides',
    'Date,Description,Amount,Amount\n,,Received,Paid\n{1},A,,500\n{2},B,700,\n{3},C,,100',
    [-500, 700, -100],
  ],
  [
    'the same title below both sides',
    'Date,Description,Debit,Credit,Balance\n,,Amount,Amount,\n{1},A,,500,1500\n{2},B,700,,800',
    [500, -700],
  ],
  [
    'titles broken in two',
    'Account,Main\nTransaction,,Debit,Credit,\nDate,Details,Amount,Amount,Balance\n{1},A,,500,1500\n{2},B,700,,800',
    [500, -700],
  ],
  [
    'sides that only the balance tells',
    'Date,Description,Amount,Amount,Balance\n{1},A,,500,1500\n{2},B,700,,800\n{3},C,,100,900',
    [500, -700, 100],
  ],
  ['nothing, when two columns have the same title', 'Date,Description,Amount,Amount\n{1},A,,500\n{2},B,700,', []],
  [
    'a total that fits the other side of the first line',
    'Date,Description,Debit,Credit,Balance\n,Opening balance,,,0\n{1},A,,100,100\n{2},B,200,,-100\n{3},C,,100,0\n,Total,200,200,',
    [100, -200, 100],
  ],
  [
    'a closing balance that fits the other side of the first line',
    'Date,Description,Amount,Balance\n{1},A,500,1500\n{2},B,500,2000\nClosing balance,,,2000',
    [500, 500],
  ],
  [
    'amounts that a card is billed for',
    'Date,Description,Currency,Transaction Amount,Billing Amount\n{1},A,USD,-100,-378.50\n{2},B,SAR,-25,-25',
    [-378.5, -25],
  ],
  [
    'amounts in the currency of the books',
    'التاريخ,الوصف,مبلغ العملية,المبلغ بالريال\n{1},A,-100,-378.50\n{2},B,20,75',
    [-378.5, 75],
  ],
  [
    'amounts in the currency of the shop',
    'Date,Description,Amount,Local Amount,Local Currency\n{1},A,-378.50,-100,USD\n{2},B,-25,-25,SAR',
    [-378.5, -25],
  ],
  ['"Amount in SAR" without another side', 'Date,Description,Amount in SAR\n{1},A,-100\n{2},B,-30', [-100, -30]],
  ['"Amount in SAR" beside another side', 'Date,Description,Amount in SAR,Amount out SAR\n{1},A,100,\n{2},B,,30', [100, -30]],
  ['amounts billed for some lines only', 'Date,Description,Amount,Billing amount\n{1},A,-100,-378.50\n{2},B,-25,', [-100, -25]],
  ['purchases and payments on a card', 'Date,Description,Purchases,Payments\n{1},A,40,\n{2},B,,500', [-40, 500]],
  ['payments beside receipts', 'Date,Description,Receipts,Payments\n{1},A,40,\n{2},B,,500', [40, -500]],
  ['letters for debit and credit', 'التاريخ,البيان,المبلغ,م/د\n{1},A,40,م\n{2},B,500,د', [-40, 500]],
  ['sides in two languages', 'Date,Details,Type,Amount\n{1},A,Debit / مدين,40\n{2},B,إيداع Deposit,500', [-40, 500]],
  ['a reversed fee', 'Date,Details,Dr/Cr,Amount\n{1},A,Dr,40\n{2},B,Cr,500\n{3},C,Dr,-40', [-40, 500, 40]],
  ['signs beside letters', 'Date,Details,Dr/Cr,Amount\n{1},A,Dr,-40\n{2},B,Cr,500', [-40, 500]],
  ['signs beside kinds of cards', 'Date,Product,Amount\n{1},Debit,40\n{2},Credit,500\n{3},Debit,-40', [40, 500, -40]],
  ['a status that names the side', 'Date,Name,Status,Amount\n{1},A,Debited,40\n{2},B,Credited,500', [-40, 500]],
  ['deposits alone', 'Date,Type,Details,Amount\n{1},Cash Deposit,A,40\n{2},Incoming Transfer,B,500', [40, 500]],
  ['sales by kind of card', 'Date,Terminal,Card Type,Amount\n{1},88120034,Debit,40\n{2},88120034,Credit,500', [40, 500]],
  ['letters of a currency', 'التاريخ,البيان,المبلغ\n{1},A,د.ك 40.500\n{2},B,-10.250 د.ك\n{3},C,K D 7.500', [40.5, -10.25, 7.5]],
  ['codes of transactions', 'Date,Type,Description,Amount\n{1},101,A,500\n{2},205,B,-40', [500, -40]],
  [
    'a card whose payments are negative',
    'Credit Card Statement\nDate,Type,Amount\n{1},Purchase,40\n{2},Payment,-500\n{3},Late payment fee,-5',
    [-40, 500, 5],
  ],
  [
    'a card with a purchase and a payment',
    'Credit Card Statement\nDate,Description,Amount\n{1},Jarir,-40\n{2},PAYMENT - THANK YOU,500',
    [-40, 500],
  ],
  [
    'a card without signs',
    'Credit Card Statement\nDate,Description,Amount\n{1},Purchase Jarir,40\n{2},"Payment, thank you",500\n{3},Annual fee,5',
    [-40, 500, -5],
  ],
  [
    'a card with a fee for late payment',
    'Credit Card Statement\nDate,Description,Amount\n{1},Jarir,-40\n{2},Payment late fee,-5\n{3},Lulu,-9',
    [-40, -5, -9],
  ],
  [
    'what customers have purchased',
    'Date,Description,Amount\n{1},Purchase of cement,500\n{2},Payment to Gulf Steel,-40',
    [500, -40],
  ],
])('known titles and headings tell the sides: %s', (_, table, amounts) => {
  const { lines, isOpen } = readTable(bCSV(table.replace(/{(\d)}/g, '2026-03-0$1')));
  expect([isOpen, lines.map(({ amt }) => amt)]).toEqual([false, amounts]);
});

test.each<[string, table: string, amounts: number[], undone: number]>([
  [
    'pending and failed',
    'Date,Description,Amount,Status\n{1},A,-40,Completed\n{2},B,-50,Pending\n{3},C,-60,Declined - limit\n{4},D,60,Completed',
    [-40, 60],
    2,
  ],
  ['in Arabic', 'التاريخ,البيان,المبلغ,الحالة\n{1},A,-40,مكتملة\n{2},B,-50,معلقة\n{3},C,-60,مرفوضة\n{4},D,-70,فاشلة', [-40], 3],
  [
    'a failed transfer that was repeated, with the balance before it',
    'Date,Description,Amount,Balance,Status\n{4},A,-5,845,Done\n{3},B,-50,850,Done\n{3},B,-50,900,Failed\n{2},C,-100,900,Done',
    [-100, -50, -5],
    1,
  ],
  [
    'in the balance',
    'Date,Description,Amount,Balance,Status\n{1},A,-40,960,Done\n{2},B,-50,910,Pending\n{3},C,-60,850,Rejected',
    [-40, -50, -60],
    0,
  ],
  ['all in the balance', 'Date,Description,Amount,Balance,Status\n{1},A,-40,960,Pending\n{2},B,-50,910,Pending', [-40, -50], 0],
  [
    'failed before others that are in the balance',
    'Date,Description,Amount,Balance,Status\n{1},A,-40,960,Failed\n{2},B,-50,910,Pending\n{3},C,-60,850,Done',
    [-50, -60],
    1,
  ],
  [
    'taken back, unless pending',
    'Date,Description,Amount,Status\n{1},A,-40,Cancelled\n{2},A returned,40,Done\n{3},B,-50,Pending\n{4},B returned,50,Pending',
    [-40, 40],
    2,
  ],
  ['only described so', 'Date,Description,Amount\n{1},Cancelled,-40\n{2},Pending,-50', [-40, -50], 0],
])('transactions that never happened are left out, but not those that changed the account: %s', (_, table, amounts, undone) => {
  const rows = bCSV(table.replace(/{(\d)}/g, '2026-03-0$1'));
  const read = readTable(rows);
  expect([read.lines.map(({ amt }) => amt), read.undone]).toEqual([amounts, undone]);
  // The user may say that the file has no statuses.
  expect(readTable(rows, { columns: { status: -1 } }).lines).toHaveLength(amounts.length + undone);
  // What is pending now has another status in the next file.
  expect(read.lines.some(({ desc }) => /done|completed|مكتملة/i.test(desc))).toBe(false);
});

test('neither a status nor another column in its place is part of the narrative', () => {
  const { lines } = readTable(
    bCSV('Date,Beneficiary,Purpose,Amount,Status\n2026-03-01,Gulf Steel,Goods,-40,Completed\n2026-03-02,Salem,,-50,Completed'),
  );
  expect(lines.map(({ desc }) => desc)).toEqual(['Gulf Steel', 'Salem']);
});

test('where payments add to the balance and no heading says why, the user is asked', () => {
  const rows = bCSV('Date,Details,Debit,Credit,Balance\n2026-03-01,A,100,,600\n2026-03-02,B,50,,650\n2026-03-03,C,,600,50');
  expect(readTable(rows)).toMatchObject({ isOpen: true, unclear: { debt: true } });
  const [debt, money] = [true, false].map((owed) => readTable(rows, { columns: {}, owed }));
  expect(debt?.lines.map(({ amt, bal }) => [amt, bal])).toEqual([
    [-100, -600],
    [-50, -650],
    [600, -50],
  ]);
  expect([money?.isOpen, money?.lines.map(({ amt }) => amt)]).toEqual([false, [100, 50, -600]]);
});

test.each([
  'Date,Details,Amount,Dr/Cr,Balance,Dr/Cr\n{1},A,100,Cr,500,Cr\n{2},B,800,Dr,300,Dr\n{3},C,50,Dr,350,Dr\n{4},D,400,Cr,50,Cr',
  'Date,Details,Foo,Bar,Balance,Baz\n{1},A,,100,500,Cr\n{2},B,800,,300,Dr\n{3},C,50,,350,Dr\n{4},D,,400,50,Cr',
])('a word beside the balance says that the account is overdrawn: %s', (table) => {
  const rows = bCSV(table.replace(/{(\d)}/g, '2026-03-0$1'));
  const { lines, owed } = readTable(rowsOf([{ name: '', rows }]));
  expect(lines.map(({ amt, bal }) => [amt, bal])).toEqual([
    [100, 500],
    [-800, -300],
    [-50, -350],
    [400, 50],
  ]);
  expect(owed).toBe(false);
});

test('a missing line is found by its balance', () => {
  const { lines } = readTable(
    bCSV(`${STATEMENTS['English, debit and credit, with titles and totals']}`.replace(/.*FEE.*\n/, '')),
  );
  expect(firstBreak(lines)).toMatchObject({ desc: 'POS 4417', amt: -250.5 });
  expect(firstBreak(lines.slice(1))).toBeUndefined();
});

test('dates that no line can have are named, but not titles and totals', () => {
  const rows = [
    ['Date', 'Details', 'Amount'],
    ['05/07/1448', 'A', 10],
    ['٣٢/٠٢/٢٠٢٦', 'B', '-5'],
    ['01/03/2026', 'C', 7],
    ['Total', '', 22],
    ['Page 1 of 2', '', ''],
  ];
  expect(unreadDates({ rows, ...bDetect(rows) }, 'dmy')).toEqual(['05/07/1448', '٣٢/٠٢/٢٠٢٦']);
});

test('the same transaction is recognised again, however its narrative is written', () => {
  const line = { date: '2026-03-01', desc: 'Bank  Fee', ref: ' ', amt: -250 };
  expect(bHash('1102', line)).toBe('1102|2026-03-01|-250.00|bankfee|');
  expect(bHash('1102', { ...line, desc: 'إيداع نقدي' })).toBe(bHash('1102', { ...line, desc: 'ايـداع  نَقدي' }));
});
