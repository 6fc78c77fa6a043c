import { type Html, html, type Piece } from '../../kernel/html.ts';
import { withoutMarks } from '../../kernel/texts.ts';
import { fmt } from '../../ledger/money.ts';
import { type DrawnTable, plainText } from '../../shell/tables/tables.ts';
import type { ColumnType, SheetColumn, SheetRow, SheetTable } from './workbook.ts';

/** Converts a table on screen into columns and rows of a workbook, with typed values. */

type Column = DrawnTable['columns'][number];

const oneLine = (markup: string): string => plainText(html.trusted(markup)).replace(/\s+/g, ' ').trim();

/** Replaces input fields by their values. */
const withFields = (markup: string): string =>
  markup
    .replace(/<select\b.*?<\/select>/gs, (list) => /<option[^>]*\sselected[^>]*>(.*?)<\/option>/s.exec(list)?.[1] ?? '')
    .replace(/<input\b(?![^>]*type="checkbox")[^>]*\svalue="([^"]*)"[^>]*>/g, '$1');

/** Elements that begin a line of their own. */
const BLOCK = /^(div|p|li|br)$/;

/** The text of a cell in one line. Secondary lines and blocks are separated by dashes, buttons and small print by a space. */
function cellText(content: Piece): string {
  const lines = [''];
  /** The line with the main text. */
  let main = 0;
  /** Nesting depth inside a secondary line. */
  let depth = 0;
  for (const [part, closes, name = ''] of withFields(html`${content}`.text).matchAll(/<(\/?)([\w-]+)[^>]*>|[^<]+/g)) {
    const alone = part.endsWith('/>') || /^(br|img|input)$/.test(name);
    if (name && !closes && !alone && (depth || /\sclass="s[ "]/.test(part))) {
      if (!depth) lines.push('');
      depth++;
    } else if (closes && depth) depth--;
    else if (!name) lines[depth ? lines.length - 1 : main] += part;
    else if (BLOCK.test(name) && lines[main]?.trim()) main = lines.push('') - 1;
    else if (/^(small|button)$/.test(name)) lines[main] += ' ';
  }
  return lines.map(oneLine).filter(Boolean).join(' — ');
}

/** In a column without a title, buttons are actions on the row and not its data. */
const withoutButtons = (content: Piece): Html => html.trusted(html`${content}`.text.replace(/<button\b.*?<\/button>/gs, ''));

const UNIT = /\s*(?:SAR|AED|USD|ر\.س|x|يوم|days)$/i;

/** The number in a displayed text: a percentage as a fraction, null for a blank or dash, undefined for other text. */
export function parseNum(text: string): number | { pct: number } | null | undefined {
  const plain = withoutMarks(text).trim();
  if (/^[—–-]?$/.test(plain)) return null;
  const [, brackets] = /^\((.*)\)$/.exec(plain) ?? [];
  const [, minus, figure = '', percent] = /^(-?)(.*?)(%?)$/s.exec(brackets ?? plain) ?? [];
  const digits = figure.replaceAll(',', '').replace(UNIT, '');
  if (!/^\d+(\.\d+)?$/.test(digits)) return undefined;
  const value = Number(digits) * (brackets !== undefined || minus ? -1 : 1);
  return percent ? { pct: Number(`${value}e-2`) } : value;
}

const DATE = /^\d{4}-\d{2}-\d{2}$/;

/** Phone and VAT numbers, and codes with leading zeros. */
const CODE = /^(\+?\d{7,}|0\d+)$/;

/** The type of a column. Digits in a column that isn't `numeric` are codes and stay text. */
function typeOf(texts: readonly string[], numeric: boolean): ColumnType {
  const filled = texts.map((text) => withoutMarks(text).trim()).filter(Boolean);
  if (!filled.length || filled.some((text) => CODE.test(text.replace(/\s/g, '')))) return 'text';
  if (filled.every((text) => DATE.test(text))) return 'date';
  const figures = filled.map(parseNum).filter((figure) => figure !== null);
  if (!figures.length) return 'text';
  if (figures.every((figure) => typeof figure === 'object')) return 'pct';
  if (!numeric || !figures.every((figure) => typeof figure === 'number')) return 'text';
  return decimalsOf(filled) > 1 ? 'money' : 'qty';
}

const decimalsOf = (texts: readonly string[]): number =>
  texts.reduce((most, text) => Math.max(most, /\.(\d+)\)?$/.exec(text)?.[1]?.length ?? 0), 0);

function cellValue(text: string, type: ColumnType): SheetRow['cells'][number] {
  if (type === 'text') return text;
  if (type === 'date') return DATE.test(text) ? new Date(text) : text;
  const number = parseNum(text);
  if (type === 'pct') return number && typeof number === 'object' ? number.pct : null;
  return number === null || typeof number === 'number' ? number : text;
}

const styleOf = (classes: string): SheetRow['style'] =>
  (['grand', 'tot', 'hdr'] as const).find((style) => classes.split(' ').includes(style));

interface ExportedColumn {
  column: Column;
  h: string;
  foot: Piece;
  /** Left out when it has no values. */
  optional: boolean;
}

/** The columns of a table as they are exported, one for each value. */
const exported = ({ columns, labels, options: { foot } }: DrawnTable): ExportedColumn[] =>
  columns.flatMap((column, c) => {
    const h = labels[c] ?? '';
    const parts = column.parts?.map(
      (part, i): ExportedColumn => ({ column: { ...part, f: part.value }, h: part.h, foot: i ? '' : foot?.[c], optional: i > 0 }),
    );
    // Columns with buttons have neither a title nor values.
    return parts ?? [{ column, h, foot: foot?.[c], optional: !h }];
  });

type Line = Omit<SheetRow, 'cells'> & { texts: string[] };

/** All rows of a table, including those not rendered yet. It can be interrupted after each row. */
export function* tableSpec(table: DrawnTable): Generator<void, Pick<SheetTable, 'cols' | 'rows'>> {
  const { rows, options } = table;
  const { rowCls, span, indent } = options;
  const columns = exported(table);
  const text = ({ column, h }: ExportedColumn, row: unknown, i: number): string => {
    const value = column.value?.(row);
    if (typeof value === 'number') return fmt(value);
    const content = value ?? column.f(row, i);
    return cellText(h ? content : withoutButtons(content));
  };
  const lines: Line[] = [];
  for (const [i, row] of rows.entries()) {
    yield;
    lines.push({
      texts: columns.map((column, c) => (c && c < (span?.(row) ?? 1) ? '' : text(column, row, i))),
      style: styleOf(rowCls?.(row) ?? ''),
      indent: Math.min(4, indent?.(row) ?? 0),
    });
  }
  if (options.foot) lines.push({ texts: columns.map(({ foot }) => cellText(foot)), style: 'foot' });
  const judged = lines.filter((line) => line.style !== 'hdr');
  const kept: (SheetColumn & { c: number })[] = [];
  for (const [c, { column, h, optional }] of columns.entries()) {
    yield;
    if (optional && !lines.some((line) => line.texts[c])) continue;
    const texts = judged.map((line) => line.texts[c] ?? '');
    const t = typeOf(texts, !!column.n);
    kept.push({ c, h, t, ...(t === 'money' && { decimals: decimalsOf(texts) }) });
  }
  const typed: SheetRow[] = [];
  for (const { texts, ...row } of lines) {
    yield;
    typed.push({ ...row, cells: kept.map(({ c, t }) => cellValue(texts[c] ?? '', t)) });
  }
  return { cols: kept.map(({ c: _, ...column }) => column), rows: typed };
}
