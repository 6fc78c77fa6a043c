import { nowISO } from '../../kernel/clock.ts';
import { CURU, P, S } from '../../kernel/state.ts';
import { L, nm } from '../../kernel/texts.ts';
import { curDP, fmt, fmtQ } from '../../ledger/money.ts';
import { cur } from '../../shell/cells.ts';
import { argb, BRAND, carriesWhite, softOf } from '../branding.ts';
import { columnName } from './file-sheet.ts';
import type { nowStamp, SheetColumn, SheetRow, SheetSpec, SheetTable } from './workbook.ts';
import type { CellStyle } from './workbook-styles.ts';
import type { Cell, Sheet, Workbook } from './workbook-writer.ts';

/** Lays out a workbook: company header, table, page set-up. */

type Stamp = ReturnType<typeof nowStamp>;
type Value = SheetRow['cells'][number];
type Rows = Sheet['rows'];

/** The workbook palette, based on the branding. */
function XLC() {
  const { color: main, accent } = BRAND();
  const ink = 'FF141A24';
  return {
    navy: argb(main),
    navySoft: argb(softOf(main, 0.9)),
    gold: argb(accent),
    goldSoft: argb(softOf(accent, 0.86)),
    /** Readable text colour on the main colour. */
    onNavy: carriesWhite(main) ? 'FFFFFFFF' : ink,
    headLine: 'FF2A5591',
    zebra: 'FFF7F8FB',
    line: 'FFE2E6ED',
    ink,
    muted: 'FF5A6577',
  };
}

type Colours = ReturnType<typeof XLC>;

/** Alignment of text by language. */
const start = (): CellStyle['align'] => (P.lang === 'en' ? { horizontal: 'left' } : { horizontal: 'right', rtl: true });

/**
 * Keeps dates and isolated figures in order within Arabic text. Uses the older direction marks, because not all
 * spreadsheet programs support isolates.
 */
const inOrder = (text: string): string =>
  text.replace(
    /^\d{4}-\d\d-\d\d|\u2066(.*?)\u2069|\d{4}-\d\d-\d\d(?: → \d{4}-\d\d-\d\d)?/g,
    (whole, figure: string = whole, at: number) =>
      P.lang === 'en' || (!at && figure === whole) ? figure : `\u200E${figure}\u200F`,
  );

const isNumber = (value: unknown): value is number => typeof value === 'number';

/** A number format with red negatives and a dash for zero. */
const xlNeg = (base: string): string => `${base};[Red]${BRAND().neg === 'minus' ? `-${base}` : `(${base})`};"-"`;

const moneyDecimals = ({ decimals = 0 }: SheetColumn): number => Math.max(curDP(), decimals);

const FORMATS: Record<SheetColumn['t'], (values: readonly Value[], column: SheetColumn) => string | undefined> = {
  text: () => undefined,
  money: (_, column) => xlNeg(`#,##0.${'0'.repeat(moneyDecimals(column))}`),
  qty: (values) => xlNeg(values.filter(isNumber).every(Number.isInteger) ? '#,##0' : '#,##0.000'),
  pct: () => '0.0%',
  date: () => 'yyyy-mm-dd',
};

/** The display length of a value in characters. */
function lengthOf(value: Value, column: SheetColumn): number {
  if (value instanceof Date) return 10;
  if (isNumber(value)) return (column.t === 'money' ? fmt(value, moneyDecimals(column)) : fmtQ(value)).length + 1;
  return value?.length ?? 0;
}

/** Width of an indentation step in characters. */
const STEP = 2;

/** The width of a column: its longest value, within limits. */
function widthOf(column: SheetColumn, c: number, rows: readonly SheetRow[]): number {
  const longest = rows.reduce(
    (most, { cells, indent = 0 }) => Math.max(most, lengthOf(cells[c], column) + (c ? 0 : STEP * indent)),
    column.h.length,
  );
  return Math.min(column.t === 'text' ? 48 : 22, Math.max(c ? 10 : 12, Math.ceil((longest + 2) * 1.05)));
}

/** The height of a row with wrapped text. Widths are counted in digits; letters are slightly narrower. */
function heightOf(cells: readonly Value[], widths: readonly number[], least: number, indent = 0): number {
  const lines = cells.map((value, c) =>
    typeof value === 'string' ? Math.ceil(value.length / (1.1 * (widths[c] ?? 10) - (c ? 0 : STEP * indent))) : 1,
  );
  return Math.min(409, Math.max(least, 13 * Math.max(1, ...lines) + 4));
}

/** The row with the column titles. */
const HEAD = 8;
/** Minimum number of columns that the titles span. */
const TITLE_COLUMNS = 9;

/** The company header. The first column is left free for the logo. */
function titleRows({ title, sub = '' }: SheetTable, at: Stamp, { navy, ink, muted }: Colours): Rows {
  const company = S?.settings.company;
  const lines: [height: number, font: CellStyle['font'], ...parts: unknown[]][] = [
    [26, { size: 15, bold: true, colour: navy }, nm(company) || L('ترقل', 'Tarqel')],
    [
      16,
      { size: 9, colour: muted },
      company?.vat && L('الرقم الضريبي: ', 'VAT No.: ') + company.vat,
      company?.cr && L('السجل التجاري: ', 'CR: ') + company.cr,
      L(company?.city ?? '', company?.cityEn || company?.city || ''),
    ],
    [22, { size: 13, bold: true, colour: ink }, title],
    [18, { colour: muted }, sub],
    [
      18,
      { size: 9, italic: true, colour: muted },
      `${L('تاريخ التصدير: ', 'Exported on: ')}${at.date}   ${L('الساعة: ', 'Time: ')}${at.time}`,
      CURU && L('بواسطة: ', 'By: ') + nm(CURU),
      L('العملة: ', 'Currency: ') + cur(),
    ],
  ];
  return lines.map(([height, font, ...parts]) => ({
    height,
    cells: [[''], [inOrder(parts.filter(Boolean).join('   ·   ')), { font, align: start() }]],
  }));
}

/** Widths of the columns to the right of a narrow table, so that the titles above fit. */
function spareWidths(titles: Rows, widths: readonly number[]): number[] {
  const needed = Math.max(
    ...titles.map(({ cells: [, title] }) => String(title?.[0]).length * ((title?.[1]?.font?.size ?? 10) / 10)),
  );
  const spare = Math.max(0, TITLE_COLUMNS - widths.length);
  const missing = needed - widths.slice(1).reduce((all, width) => all + width, 0);
  return Array.from({ length: spare }, () => Math.max(1, Math.ceil(missing / spare)));
}

function columnRow(cols: readonly SheetColumn[], widths: readonly number[], colour: Colours): Rows[number] {
  const side = ['thin', colour.headLine] as const;
  const style: CellStyle = {
    font: { bold: true, colour: colour.onNavy },
    fill: colour.navy,
    align: { horizontal: 'center', wrap: true },
    lines: { left: side, right: side },
  };
  const names = cols.map((column) => column.h);
  if (!names.some(Boolean)) return { height: 6, cells: [] };
  return { height: heightOf(names, widths, 24), cells: names.map((name) => [name, style]) };
}

type Look = Pick<CellStyle, 'font' | 'fill' | 'lines'>;

const looks = ({
  navy,
  navySoft,
  goldSoft,
  zebra,
}: Colours): Record<NonNullable<SheetRow['style']> | 'plain' | 'even', Look> => ({
  plain: {},
  even: { fill: zebra },
  hdr: { font: { bold: true, colour: navy }, fill: navySoft },
  tot: { font: { bold: true }, lines: { top: ['thin', navy] } },
  grand: { font: { bold: true, size: 11 }, fill: goldSoft, lines: { top: ['thin', navy], bottom: ['double', navy] } },
  foot: { font: { bold: true }, fill: goldSoft, lines: { top: ['medium', navy], bottom: ['thin', navy] } },
});

function alignOf(value: Value, indent: number): CellStyle['align'] {
  if (value instanceof Date) return { horizontal: 'center' };
  return isNumber(value)
    ? { horizontal: P.lang === 'en' ? 'right' : 'left', indent: 1 }
    : { ...start(), ...(isLatin(value) && { rtl: false }), wrap: true, indent: 1 + indent };
}

/** Text such as -1.34x or +966 11 555 0100 in an Arabic sheet: read from the right, its sign would move to the other end. */
const isLatin = (value: Value): boolean => P.lang !== 'en' && typeof value === 'string' && !/[\u0600-\u06FF]/.test(value);

function tableRows({ cols, rows }: SheetTable, widths: readonly number[], colour: Colours): Rows {
  const look = looks(colour);
  const formats = cols.map((column, c) =>
    FORMATS[column.t](
      rows.map(({ cells }) => cells[c]),
      column,
    ),
  );
  const styles = new Map<string, CellStyle>();
  const styleOf = (value: Value, kind: keyof typeof look, c: number, indent: number): CellStyle => {
    const figure = isNumber(value) || value instanceof Date;
    const key = `${kind}${figure ? `${typeof value}${c}` : `${indent}${isLatin(value)}`}`;
    const known = styles.get(key);
    if (known) return known;
    const { font, lines, ...fill } = look[kind];
    const style: CellStyle = {
      ...fill,
      font: { colour: colour.ink, ...font },
      lines: { bottom: ['hair', colour.line], ...lines },
      align: alignOf(value, indent),
      ...(figure && { format: formats[c] }),
    };
    styles.set(key, style);
    return style;
  };
  let plain = 0;
  return rows.map(({ cells, style, indent = 0 }) => {
    const kind = style ?? (++plain % 2 ? 'plain' : 'even');
    return {
      height: heightOf(cells, widths, style === 'grand' ? 22 : 19, indent),
      cells: cols.map((_, c): Cell => {
        const value = cells[c];
        return [typeof value === 'string' ? inOrder(value) : value, styleOf(value, kind, c, c ? 0 : indent)];
      }),
    };
  });
}

function sheetOf(table: SheetTable, at: Stamp, picture: Sheet['picture']): Sheet {
  const { title, sheet, filter, cols, rows } = table;
  const colour = XLC();
  const widths = cols.map((column, c) => widthOf(column, c, rows));
  const titles = titleRows(table, at, colour);
  const lastOf = (least: number): string => columnName(Math.max(cols.length, least) - 1);
  const rule: Cell = ['', { lines: { bottom: ['double', colour.gold] } }];
  const none: CellStyle = { font: { italic: true, colour: colour.muted }, align: { horizontal: 'center' } };
  const body: Rows = rows.length
    ? tableRows(table, widths, colour)
    : [{ height: 19, cells: [[L('لا توجد بيانات', 'No data'), none]] }];
  const note = `${L('صادر من نظام ترقل للمحاسبة السحابية', 'Generated by Tarqel Cloud Accounting')} · ${at.date} ${at.time}`;
  const end = HEAD + body.length + 2;
  // The totals row is excluded from the filter, so that sorting doesn't move it.
  const sorted = HEAD + rows.findLastIndex((row) => row.style !== 'foot') + 1;
  return {
    name: sheet || title,
    rtl: P.lang !== 'en',
    widths: [...widths, ...spareWidths(titles, widths)],
    rows: [
      ...titles,
      { height: 6, cells: Array.from({ length: Math.max(cols.length, 4) }, () => rule) },
      { height: 6, cells: [] },
      columnRow(cols, widths, colour),
      ...body,
      { cells: [] },
      { cells: [[inOrder(note), { font: { size: 8, colour: colour.muted }, align: start() }]] },
    ],
    merged: [
      ...[1, 2, 3, 4, 5].map((row) => `B${row}:${lastOf(TITLE_COLUMNS)}${row}`),
      ...(rows.length || cols.length < 2 ? [] : [`A${HEAD + 1}:${lastOf(1)}${HEAD + 1}`]),
      `A${end}:${lastOf(4)}${end}`,
    ],
    ...(filter && rows.length > 0 && { filter: `A${HEAD}:${lastOf(1)}${sorted}` }),
    print: {
      head: HEAD,
      landscape: cols.length > 6,
      // The space after the font size separates it from a following digit.
      footer: `&L&8 ${(BRAND().footer || 'Tarqel · ترقل').replaceAll('&', '&&')}&C&8 ${at.date} ${at.time}&R&8 &P / &N`,
    },
    picture,
  };
}

/** Maximum width and height of the logo in pixels. */
const LOGO = 70;

/** The size of a PNG from its header, scaled to fit. */
function logoSize(png: Uint8Array): readonly [number, number] {
  const file = new DataView(png.buffer, png.byteOffset);
  const [width, height] = [file.getUint32(16), file.getUint32(20)];
  const scale = LOGO / Math.max(width, height);
  return [Math.round(width * scale), Math.round(height * scale)];
}

export function layOut(spec: SheetSpec, at: Stamp, logo?: Uint8Array): Workbook {
  const size = logo && logoSize(logo);
  return {
    creator: 'Tarqel · ترقل',
    company: nm(S?.settings.company),
    created: nowISO(),
    sheets: ('sheets' in spec ? spec.sheets : [spec]).map((table) => sheetOf(table, at, size)),
    picture: logo,
  };
}

/** The company's logo, or the product's; undefined when it can't be read. */
export async function logoPNG(): Promise<Uint8Array | undefined> {
  const [, own] = BRAND().logo.split('data:image/png;base64,');
  try {
    if (own) return Uint8Array.from(atob(own), (byte) => byte.charCodeAt(0));
    const answer = await fetch('/icons/icon-192.png');
    return answer.ok ? new Uint8Array(await answer.arrayBuffer()) : undefined;
  } catch (error) {
    console.error(error);
    return undefined;
  }
}
