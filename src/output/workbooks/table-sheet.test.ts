/*
 * Checks how a table on screen becomes typed columns and rows of a workbook. The helper `sheet`
 * builds a table from titles and cells, runs the interruptible export to its end, and flattens the
 * result into short strings and lists. An expected column reads as title, type and decimals; an
 * expected row begins with its style or, without one, its indent.
 */
import { expect, test } from 'vitest';
import { html, type Piece } from '../../kernel/html.ts';
import { completed } from '../../kernel/steps.ts';
import type { DrawnTable } from '../../shell/tables/tables.ts';
import { parseNum, tableSpec } from './table-sheet.ts';
import type { SheetTable } from './workbook.ts';

// Direction marks go before the brackets are looked for, and brackets mean a negative number. Only
// the digits 0 to 9 count, so the Arabic ٣ makes its text no number. (94.9%) is read as
// "-94.9e-2", which gives -0.949 without the rounding of a division.
test.each([
  ['1,234.50', 1234.5],
  ['\u2066(12.50)\u2069', -12.5],
  ['-3.2x', -3.2],
  ['30 days', 30],
  ['٣ يوم', undefined],
  ['1,500.00 ر.س', 1500],
  ['12.5%', { pct: 0.125 }],
  ['(94.9%)', { pct: -0.949 }],
  ['—', null],
  ['  ', null],
  ['INV-00012', undefined],
])('the displayed "%s" is read as %o', (text, value) => {
  // Null and undefined must stay apart: a dash is passed over when the type of a column is judged,
  // but other text makes the column text.
  expect(parseNum(text)).toEqual(value);
});

type Row = readonly Piece[];

/** The whole table at once. */
const exported = (table: DrawnTable): Pick<SheetTable, 'cols' | 'rows'> => completed(tableSpec(table));

/** The columns and rows exported for a table with these cells. Titles with "#" are numeric columns. */
function sheet(heads: string[], rows: Row[], options: DrawnTable['options'] = {}): [string[], unknown[][]] {
  const columns = heads.map((h, c) => ({ h, n: h.startsWith('#'), f: (row: unknown) => (row as Row)[c] }));
  // An empty title matters: it makes the column optional and strips the buttons from its cells.
  const { cols, rows: lines } = exported({ columns, rows, options, labels: heads, shown: 0, key: '' });
  return [
    cols.map(({ h, t, decimals = '' }) => `${h}: ${t}${decimals}`),
    lines.map(({ cells, style, indent }) => [style ?? indent ?? '', ...cells]),
  ];
}

test('column types depend on all values; only button columns are left out', () => {
  // The button stays because its column has a title. The span with class "s" becomes a second line
  // after the dash, even with a span nested in it, and the tag after it returns to the main line.
  const name = html`
    <button class="link">Hotel &amp; Sons</button>
    <span class="s">VAT <span class="num">31</span></span> <span class="tag">new</span>
  `;
  const field = html`
    <input class="in" value="7">
    <select>
      <option value="a">A</option>
      <option value="b" selected>B</option>
    </select>
  `;
  // One long number makes the whole VAT column text, and 12% beside 5 x makes the mixed one text.
  // Of the two columns without a title, the one with a note stays and the one with only a button
  // goes.
  expect(
    sheet(
      ['Name', 'VAT', 'Date', '#Pieces', '#Value', '#Mixed', 'Field', '', ''],
      [
        ['Customers', '', '', '', '', '', '', '', ''],
        [name, '310245678900003', '2026-07-15', '3', '(12.50)', '12%', field, '', html`<button class="btn">Open</button>`],
        ['x', '12', '', '—', '1,000.00', '5 x', '', 'note', ''],
      ],
      {
        rowCls: (row) => ((row as Row)[0] === 'Customers' ? 'hdr cat' : 'click'),
        // A span of 9 blanks the cells after the first, which become null in the number columns.
        span: (row) => ((row as Row)[0] === 'Customers' ? 9 : 1),
        // 6 is cut to 4, the deepest indent that is exported.
        indent: (row) => ((row as Row)[0] === 'x' ? 6 : 0),
        foot: ['Total', '', '', '', html`<b>987.50</b>`],
      },
    ),
  ).toEqual([
    ['Name: text', 'VAT: text', 'Date: date', '#Pieces: qty', '#Value: money2', '#Mixed: text', 'Field: text', ': text'],
    [
      ['hdr', 'Customers', '', '', null, null, '', '', ''],
      [0, 'Hotel & Sons new — VAT 31', '310245678900003', new Date('2026-07-15'), 3, -12.5, '12%', '7B', ''],
      [4, 'x', '12', '', null, 1000, '5 x', '', 'note'],
      ['foot', 'Total', '', '', null, 987.5, '', '', ''],
    ],
  ]);
});

// 01234 makes its column text although the title marks it as numeric. 0.0125 isn't such a code,
// and its four decimals hold for the whole column, so 3.0000 becomes 3 in money4.
test('codes stay text with their zeros; unit prices keep their decimals, shares stay numbers beside a dash', () => {
  expect(
    sheet(
      ['Code', 'Account', '#Postcode', '#Price', '#Margin'],
      [
        ['0012', '1101', '01234', '0.0125', '12.5%'],
        ['7', '1102', '12345', '3.0000', '—'],
      ],
    ),
  ).toEqual([
    ['Code: text', 'Account: text', '#Postcode: text', '#Price: money4', '#Margin: pct'],
    [
      [0, '0012', '1101', '01234', 0.0125, 0.125],
      [0, '7', '1102', '12345', 3, null],
    ],
  ]);
});

// A block starts a new line only when the current one has text, so nested blocks leave no empty
// parts between the dashes.
test('blocks, buttons and small print in a cell keep apart', () => {
  const suggestion = html`
    <div class="sug">
      <div>Expense · Rent</div>
      <div>Narrative<small>monthly rent</small></div>
    </div>
    <div class="quest"><b>Whose?</b><div class="row"><button>Own</button><button>Other</button></div></div>
  `;
  expect(sheet(['To'], [[suggestion]])[1]).toEqual([[0, 'Expense · Rent — Narrative monthly rent — Whose? — Own Other']]);
});

test('a cell with several values becomes several columns, without those that are empty', () => {
  const part = (h: string, at: number) => ({ h, value: (row: unknown) => String((row as Row)[at]) });
  // With `parts`, the text of `f` isn't exported. The first part stays even when empty; the others
  // go when no row fills them, like Colour here.
  const name = { h: 'Item', f: () => 'Pipe — pcs', parts: [part('Name', 0), part('Unit', 1), part('Colour', 2)] };
  const columns = [name, { h: 'Value', n: true, f: (row: unknown) => (row as Row)[3] }];
  // The foot follows the columns on screen, not the exported ones: 12.50 is second here but lands
  // in the third column, and "Total" goes to the first part.
  const options = { foot: ['Total', '12.50'] };
  const { cols, rows } = exported({
    columns,
    rows: [['Pipe', 'pcs', '', '12.50']],
    options,
    labels: ['Item', 'Value'],
    shown: 0,
    key: '',
  });
  expect([cols.map(({ h }) => h), ...rows.map(({ cells }) => cells)]).toEqual([
    ['Name', 'Unit', 'Value'],
    ['Pipe', 'pcs', 12.5],
    ['Total', '', 12.5],
  ]);
});
