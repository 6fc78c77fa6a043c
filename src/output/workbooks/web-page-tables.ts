import { attribute, elements, LAST_COLUMN, LAST_ROW, numberIn, plain } from './workbook-xml.ts';

/** Reads tables that programs save as a web page or as XML, under the name of an old workbook. */

const contentOf = (cell: string): string =>
  plain(cell.replace(/<[^>]*>/g, ' '))
    .replace(/\s+/g, ' ')
    .trim();

function rowOf(cells: string): string[] {
  const row: string[] = [];
  for (const [tag, inner] of elements(cells, 'td|th|cell')) {
    const place = numberIn(tag, 'Index', LAST_COLUMN);
    while (row.length < place - 1) row.push('');
    row.push(contentOf(inner));
    const covered = Math.max(0, numberIn(tag, 'colspan', LAST_COLUMN) - 1) + numberIn(tag, 'MergeAcross', LAST_COLUMN);
    for (let i = 0; i < covered && row.length < LAST_COLUMN; i++) row.push('');
  }
  return row.some(Boolean) ? row : [];
}

/** The sheets of a file; a web page has a single one, without a name. */
export function webPageSheets(text: string): { name: string; rows: string[][] }[] {
  const xml = text.replace(/<!--.*?-->/gs, '').replace(/<(\/?)(?:\w+:)?(\w+)/g, (_, end, name) => `<${end}${name.toLowerCase()}`);
  const sheets = elements(xml, 'worksheet');
  return (sheets.length ? sheets : [['', xml] as const]).map(([tag, inner]) => {
    const rows: string[][] = [];
    for (const [place, cells] of elements(inner, 'tr|row')) {
      const number = numberIn(place, 'Index', LAST_ROW);
      while (rows.length < number - 1) rows.push([]);
      rows.push(rowOf(cells));
    }
    return { name: attribute(tag, 'Name') ?? '', rows };
  });
}
