import { attribute, elements, LAST_COLUMN, LAST_ROW, numberIn, plain } from './workbook-xml.ts';

/** Reads tables that programs save as a web page or as XML, under the name of an old workbook. */

const contentOf = (cell: string): string =>
  plain(cell.replace(/<[^>]*>/g, ' '))
    .replace(/\s+/g, ' ')
    .trim();

/**
 * The cells of a row. A cell with `rowspan` also covers the same place in rows below: these stay empty there, like merged cells in
 * workbooks. `covered` has for each column the last row that such a cell covers.
 */
function rowOf(cells: string, at: number, covered: number[]): string[] {
  const row: string[] = [];
  for (const [tag, inner] of elements(cells, 'td|th|cell')) {
    const place = numberIn(tag, 'Index', LAST_COLUMN);
    while (row.length < place - 1 || (covered[row.length] ?? -1) >= at) row.push('');
    const first = row.length;
    row.push(contentOf(inner));
    const across = Math.max(0, numberIn(tag, 'colspan', LAST_COLUMN) - 1) + numberIn(tag, 'MergeAcross', LAST_COLUMN);
    for (let i = 0; i < across && row.length < LAST_COLUMN; i++) row.push('');
    const height = numberIn(tag, 'rowspan', LAST_ROW);
    if (height > 1) for (let column = first; column < row.length; column++) covered[column] = at + height - 1;
  }
  return row.some(Boolean) ? row : [];
}

/** The sheets of a file; a web page has a single one, without a name. */
export function webPageSheets(text: string): { name: string; rows: string[][] }[] {
  const xml = text.replace(/<!--.*?-->/gs, '').replace(/<(\/?)(?:\w+:)?(\w+)/g, (_, end, name) => `<${end}${name.toLowerCase()}`);
  const sheets = elements(xml, 'worksheet');
  return (sheets.length ? sheets : [['', xml] as const]).map(([tag, inner]) => {
    const rows: string[][] = [];
    let covered: number[] = [];
    // A cell may claim to cover more rows than its table has.
    for (const [place, cells, name] of elements(inner.replaceAll('</table', '<end/></table'), 'tr|row|end')) {
      if (name === 'end') {
        covered = [];
        continue;
      }
      const number = numberIn(place, 'Index', LAST_ROW);
      while (rows.length < number - 1) rows.push([]);
      rows.push(rowOf(cells, rows.length, covered));
    }
    return { name: attribute(tag, 'Name') ?? '', rows };
  });
}
