import { expect, test } from 'vitest';
import { openCompany } from '../../ledger/testing/testing.ts';
import { dateOrder } from '../../output/import/file/written-values.rules.ts';
import { bReadFile } from '../../output/workbooks/table-file.ts';
import { bDetect, statementRows } from './statement-columns.ts';
import { bBuild, bHash, unreadDates } from './statement-lines.ts';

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
1 Mar 2026\tTRF IN\tSAR 12,500.00\t52,500.00 CR
3 Mar 2026\tFEE\tSAR -5.75\t52,494.25 CR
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

  'without a header': `2026/3/1;TRF IN EAST SMILE;0;12500;52500
2026/3/3;TRF FEE;5,75;0;52494,25
2026/3/3;POS 4417;250,50;0;52243,75
2026/3/15;ATM WDL;1000;0;51243,75`,
};

test.each(Object.entries(STATEMENTS))('%s', async (_, content) => {
  const rows = statementRows(await bReadFile(new File([content], 'statement.csv')));
  const { header, map } = bDetect(rows);
  const lines = bBuild(rows, header, map, { order: dateOrder(rows.slice(header + 1).map((row) => row[map.date ?? -1])) });
  expect(lines.map(({ date, amt, bal }) => [date, amt, bal])).toEqual(LINES);
  expect(lines.every(({ desc }) => desc)).toBe(true);
});

test('the columns of a header are found by its words', () => {
  const roles = (header: string[]) => bDetect([header]).map;
  expect(roles(['Balance Date', 'Value Date', 'Debit Amount', 'Credit Amount', 'Amount', 'x'.repeat(41)])).toEqual({
    balance: 0,
    date: 1,
    debit: 2,
    credit: 3,
    amount: 4,
  });
  expect(roles(['تاريخ العملية', 'تاريخ القيمة', 'البيان', 'المبلغ'])).toEqual({ date: 0, desc: 2, amount: 3 });
});

test('statements of one day that run newest first are told by their balances; equal debit and credit give zero', () => {
  const map = { date: 0, debit: 1, credit: 2, balance: 3 };
  const day = (...cells: number[]) => ['2026-03-03', ...cells];
  expect(bBuild([day(40, 0, 60), day(0, 0, 100), day(0, 100, 100)], -1, map).map((line) => line.amt)).toEqual([100, -40]);
  expect(bBuild([day(5, 5, 100)], -1, map)).toMatchObject([{ amt: 0 }]);
  expect(bBuild([day(40, 0, 60)], -1, { debit: 1 })).toEqual([]);
});

test('dates that no line can have are named, but not titles and totals', () => {
  const rows = [
    ['05/07/1448', 10],
    ['٣٢/٠٢/٢٠٢٦', '5'],
    ['01/03/2026', 7],
    ['Total', 22],
    ['Page 1 of 2', ''],
  ];
  expect(unreadDates(rows, -1, { date: 0, amount: 1 }, 'dmy')).toEqual(['05/07/1448', '٣٢/٠٢/٢٠٢٦']);
});

test('the same transaction is recognised again, however its narrative is written', () => {
  const line = { date: '2026-03-01', desc: 'Bank  Fee', ref: ' ', amt: -250 };
  expect(bHash('1102', line)).toBe('1102|2026-03-01|-250.00|bankfee|');
  expect(bHash('1102', { ...line, desc: 'إيداع نقدي' })).toBe(bHash('1102', { ...line, desc: 'ايـداع  نَقدي' }));
});
