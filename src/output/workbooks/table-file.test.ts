/*
 * Checks how files become rows of cells, from the splitting of plain text to whole files of
 * several formats. Expected rows of text are joined by bars to keep them short, while the file
 * cases compare typed values. The samples for workbooks and web pages are small documents written
 * by hand, and the ODS one is zipped in memory and used again with absurd repeat counts.
 */
import { strToU8, zipSync } from 'fflate';
import { expect, test } from 'vitest';
import { bCSV, bReadFile } from './table-file.ts';

// The delimiter is the sign that gives the most cells in rows of equal length, not counting rows
// of one cell. In the last case semicolons give three rows of 4, so 12 cells, and commas only two
// rows of 3, so 6. With "one" no sign scores, and the comma stays as the default.
test.each([
  ['a,b\r\n1,"x, ""y""\nz"\n\n , \n', ['a|b', '1|x, "y"\nz']],
  ['a;b,c\n1;2\n', ['a|b,c', '1|2']],
  ['a\tb\r1\t', ['a|b', '1|']],
  ['one', ['one']],
  // Blank rows keep their place, so that rows have the same numbers as in a spreadsheet.
  ['a,b\n\n1,2\n', ['a|b', '', '1|2']],
  // A quotation mark is text unless it opens or closes a cell.
  ['no,name\n1,pipe 4" white\n2,pipe 6"\n3,"elbow, 2"""', ['no|name', '1|pipe 4" white', '2|pipe 6"', '3|elbow, 2"']],
  ['1,"pipe 4" white",5\n2,"Gold" card,"x"', ['1|pipe 4" white|5', '2|"Gold" card|x']],
  ['no, name\n1, "a, b"', ['no| name', '1|a, b']],
  // Amounts with commas occur between semicolons, too.
  [
    'no;name;a;b\n1;x;1,234.50;2,345.00\n2;y;3,000.00;4,000.00',
    ['no|name|a|b', '1|x|1,234.50|2,345.00', '2|y|3,000.00|4,000.00'],
  ],
])('%j is a table', (text, rows) => {
  expect(bCSV(text).map((row) => row.join('|'))).toEqual(rows);
});

/** Arabic in the code page of Windows. */
const NAME = [0xc7, 0xe1, 0xc7, 0xd3, 0xe3];

/**
 * The two blank rows at the start must survive and the 1048573 at the end must vanish. The value 7
 * shown as 0007 stays text, the covered cell holds an empty place, and the note is left out. The
 * "endless" case replaces only the first "2" and the first "1024", so these must stay the repeat
 * counts of the first row.
 */
const ODS = `<office:document-content><office:body><office:spreadsheet><table:table table:name="Items">
<table:table-row table:number-rows-repeated="2"><table:table-cell table:number-columns-repeated="1024"/></table:table-row>
<table:table-row><table:table-cell office:value-type="float" office:value="7"><text:p>0007</text:p></table:table-cell>
<table:table-cell table:number-columns-repeated="2" office:value-type="float" office:value="1250.5"><text:p>1,250.50</text:p></table:table-cell>
<table:covered-table-cell/><table:table-cell office:value-type="date" office:date-value="2026-01-05"><text:p>5 Jan</text:p></table:table-cell>
<table:table-cell office:value-type="string"><office:annotation><text:p>note</text:p></office:annotation><text:p>a<text:s text:c="2"/>&amp; b</text:p></table:table-cell>
</table:table-row><table:table-row table:number-rows-repeated="1048573"><table:table-cell/></table:table-row>
</table:table></office:spreadsheet></office:body></office:document-content>`;

/**
 * Has a number without quotation marks in `colspan`, and tags in capitals. 1,5 stays text, because
 * web pages give no typed values.
 */
const PAGE =
  '<html><TABLE><tr><td colspan=2>Statement</td></tr><tr><td>a&nbsp;<b>b</b></td><td x:num>1,5</td></tr></TABLE></html>';

/** The last cell claims to cover more rows than its table has. */
const MERGED = `<table><tr><th rowspan=2>Date</th><th colspan="2">Amount</th><th rowspan="2">Note</th></tr><tr><th>Out</th><th>In</th></tr>
<tr><td rowspan="2">1 May</td><td rowspan="2" colspan="2">7</td><td>a</td></tr><tr><td rowspan="9">b</td></tr></table>
<table><tr><td>1</td><td>2</td><td>3</td><td>4</td></tr></table>`;

/**
 * Indexes count from 1, so 2 leaves one blank row above and one blank cell before the 5.
 */
const XML = `<?xml version="1.0"?><Workbook><Worksheet ss:Name="S"><Table><Row ss:Index="2"><Cell ss:Index="2"><Data ss:Type="Number">5</Data></Cell></Row></Table></Worksheet></Workbook>`;

// The five letters of the Windows sample are all broken as UTF-8 with none intact, so the other
// code page is taken; the cut name has one broken letter among many intact ones and stays UTF-8.
test.each<[name: string, content: BlobPart, rows: unknown[][]]>([
  ['utf-8.csv', '\uFEFFالاسم,1', [['الاسم', '1']]],
  ['windows-1256.txt', new Uint8Array([...NAME, 0x2c, 0x31]), [['الاسم', '1']]],
  ['utf-16.txt', new Uint16Array([0xfeff, 0x627, 0x9, 0x31]), [['ا', '1']]],
  // A program has cut the last letter of a long name in two.
  ['cut.csv', new Uint8Array([...strToU8('الاسم,شركة ال'), 0xd8, 0x2c, 0x31]), [['الاسم', 'شركة ال\uFFFD', '1']]],
  [
    'sheet.ods',
    zipSync({ 'content.xml': strToU8(ODS) }),
    [[], [], ['0007', 1250.5, 1250.5, '', new Date('2026-01-05'), 'a  & b']],
  ],
  [
    'web-page.xls',
    PAGE,
    [
      ['Statement', ''],
      ['a b', '1,5'],
    ],
  ],
  [
    'merged-cells.xls',
    MERGED,
    [
      ['Date', 'Amount', '', 'Note'],
      ['', 'Out', 'In'],
      ['1 May', '7', '', 'a'],
      ['', '', '', 'b'],
      ['1', '2', '3', '4'],
    ],
  ],
  ['xml.xls', XML, [[], ['', '5']]],
  // Places that no sheet has.
  [
    'endless.ods',
    zipSync({ 'content.xml': strToU8(ODS.replace('"2"', '"0.5"').replace('"1024"', '"9e99"')) }),
    [[], ['0007', 1250.5, 1250.5, '', new Date('2026-01-05'), 'a  & b']],
  ],
  ['endless.xls', '<table><tr><td colspan="9e99">a</td></tr></table>', [['a', ...Array(16_383).fill('')]]],
])('reads %s', async (name, content, rows) => {
  // Wrapped in a list, because each of these files must give exactly one sheet: both tables of the
  // merged sample land in the same one.
  expect((await bReadFile(new File([content], name))).map((sheet) => sheet.rows)).toEqual([rows]);
});

// The zero characters keep a file from passing as text. The ending .xlsx still leads to the
// workbook reader, which gives a different reason than the unknown kinds get.
test.each([
  ['OLD.XLS', '\0\0', '.xls files are not supported. Open the file and save it as .xlsx or .csv'],
  ['a.numbers', zipSync({ 'Index/Document.iwa': strToU8('') }), '.numbers files are not supported'],
  ['locked.xlsx', '\0\0', 'Could not read the file. Check that it is an undamaged Excel file without a password'],
])('refuses %s by name', async (name, content, reason) => {
  await expect(bReadFile(new File([content as BlobPart], name))).rejects.toThrow(reason);
});
