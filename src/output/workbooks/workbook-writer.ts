import { strToU8, zipSync } from 'fflate';
import { esc, type Html, html } from '../../kernel/html.ts';
import { columnName } from './file-sheet.ts';
import { type CellStyle, Styles } from './workbook-styles.ts';

/** Writes xlsx workbooks, with the features that exports and templates need. */

/** A cell. Cells with the same look should share one style object. */
export type Cell = readonly [value: string | number | Date | null | undefined, style?: CellStyle];

export interface Sheet {
  name: string;
  rtl: boolean;
  rows: readonly { height?: number; cells: readonly Cell[] }[];
  /** Column widths in characters. */
  widths: readonly number[];
  /** The style of cells to be filled in by the user. */
  blank?: CellStyle;
  /** Merged ranges, such as B1:I1. */
  merged?: readonly string[];
  /** The range of the autofilter. */
  filter?: string;
  /** Page set-up. The first `head` rows are frozen on screen, the last of them is repeated on every page. */
  print?: { head: number; landscape: boolean; footer: string };
  /** Shows the workbook's picture in the top corner, in this size in pixels. */
  picture?: readonly [width: number, height: number];
  /** Values offered in each column; other values are allowed. */
  words?: readonly (readonly string[] | undefined)[];
}

export interface Workbook {
  creator: string;
  company: string;
  created: string;
  sheets: readonly Sheet[];
  /** A PNG file. */
  picture?: Uint8Array;
}

const OFFICE = 'http://schemas.openxmlformats.org';
const MAIN = `${OFFICE}/spreadsheetml/2006/main`;
const RELATION = `${OFFICE}/officeDocument/2006/relationships`;
const PACKAGE = `${OFFICE}/package/2006`;

/** Maximum text length of a cell. */
const LONGEST = 32_767;

// biome-ignore lint/suspicious/noControlCharactersInRegex: the format cannot hold them
const IMPOSSIBLE = /[\u0000-\u0008\v\f\u000E-\u001F\uFFFE\uFFFF]/g;

/** Text without characters that XML can't contain. Sequences like _x0041_ are escaped, because Excel would decode them. */
const plain = (text: string): string =>
  text
    .slice(0, LONGEST)
    .replace(IMPOSSIBLE, '')
    .replace(/_(?=x[\dA-F]{4}_)/gi, '_x005F_');

/** The day number of a date; 1 January 1970 is 25569. */
const dayNumber = (date: Date): number => date.getTime() / 864e5 + 25_569;

/** The rows of a sheet. Built as plain strings for speed: there may be hundreds of thousands of cells. */
function dataOf({ rows }: Sheet, styles: Styles, texts: Map<string, number>): Html {
  const columns: string[] = [];
  const cellOf = ([value, style]: Cell, column: number, row: number): string => {
    columns[column] ??= columnName(column);
    const head = `<c r="${columns[column]}${row}"${style ? ` s="${styles.of(style)}"` : ''}`;
    if (typeof value === 'string' && value) {
      const place = texts.get(value) ?? texts.size;
      texts.set(value, place);
      return `${head} t="s"><v>${place}</v></c>`;
    }
    const number = value instanceof Date ? dayNumber(value) : value;
    return typeof number === 'number' && Number.isFinite(number) ? `${head}><v>${number}</v></c>` : `${head}/>`;
  };
  return html.trusted(
    rows
      .map(({ height, cells }, i) => {
        const number = i + 1;
        const size = height ? ` ht="${height}" customHeight="1"` : '';
        return `<row r="${number}"${size}>${cells.map((cell, c) => cellOf(cell, c, number)).join('')}</row>`;
      })
      .join(''),
  );
}

function sheetOf(sheet: Sheet, styles: Styles, texts: Map<string, number>): Html {
  const { rtl, widths, blank, merged = [], filter, print, picture, words = [] } = sheet;
  const first = print && `A${print.head + 1}`;
  const offers = words.flatMap((list, c) => {
    const range = `${columnName(c)}2:${columnName(c)}10000`;
    return list
      ? [
          html`
            <dataValidation type="list" allowBlank="1" sqref="${range}"><formula1>"${list.join(',')}"</formula1></dataValidation>
          `,
        ]
      : [];
  });
  return html`
    <worksheet xmlns="${MAIN}" xmlns:r="${RELATION}">
      ${print && html`<sheetPr><pageSetUpPr fitToPage="1"/></sheetPr>`}
      <sheetViews>
        <sheetView${print && html` showGridLines="0"`}${rtl && html` rightToLeft="1"`} workbookViewId="0">
          ${
            print &&
            html`
              <pane ySplit="${print.head}" topLeftCell="${first}" activePane="bottomLeft" state="frozen"/>
              <selection pane="bottomLeft" activeCell="${first}" sqref="${first}"/>
            `
          }
        </sheetView>
      </sheetViews>
      <sheetFormatPr defaultRowHeight="18" customHeight="1"/>
      <cols>
        ${widths.map(
          (width, i) => html`
            <col min="${i + 1}" max="${i + 1}" width="${width}" customWidth="1"${blank && html` style="${styles.of(blank)}"`}/>
          `,
        )}
      </cols>
      <sheetData>${dataOf(sheet, styles, texts)}</sheetData>
      ${filter && html`<autoFilter ref="${filter}"/>`}
      ${
        merged.length > 0 &&
        html`<mergeCells count="${merged.length}">${merged.map((range) => html`<mergeCell ref="${range}"/>`)}</mergeCells>`
      }
      ${offers.length > 0 && html`<dataValidations count="${offers.length}">${offers}</dataValidations>`}
      ${
        print &&
        html`
          <printOptions horizontalCentered="1"/>
          <pageMargins left="0.4" right="0.4" top="0.5" bottom="0.6" header="0.2" footer="0.3"/>
          <pageSetup paperSize="9" orientation="${print.landscape ? 'landscape' : 'portrait'}" fitToWidth="1" fitToHeight="0"/>
          <headerFooter><oddFooter>${plain(print.footer)}</oddFooter></headerFooter>
        `
      }
      ${picture && html`<drawing r:id="rId1"/>`}
    </worksheet>
  `;
}

const PIXEL = 9525;

/** The drawing with the workbook's picture, slightly inside the corner. */
const drawingOf = ([width, height]: readonly [number, number]): Html => html`
  <xdr:wsDr
    xmlns:xdr="${OFFICE}/drawingml/2006/spreadsheetDrawing"
    xmlns:a="${OFFICE}/drawingml/2006/main"
    xmlns:r="${RELATION}"
  >
    <xdr:oneCellAnchor>
      <xdr:from>
        <xdr:col>0</xdr:col>
        <xdr:colOff>${13 * PIXEL}</xdr:colOff>
        <xdr:row>0</xdr:row>
        <xdr:rowOff>${5 * PIXEL}</xdr:rowOff>
      </xdr:from>
      <xdr:ext cx="${width * PIXEL}" cy="${height * PIXEL}"/>
      <xdr:pic>
        <xdr:nvPicPr>
          <xdr:cNvPr id="1" name="Logo"/>
          <xdr:cNvPicPr/>
        </xdr:nvPicPr>
        <xdr:blipFill>
          <a:blip r:embed="rId1"/>
          <a:stretch><a:fillRect/></a:stretch>
        </xdr:blipFill>
        <xdr:spPr><a:prstGeom prst="rect"><a:avLst/></a:prstGeom></xdr:spPr>
      </xdr:pic>
      <xdr:clientData/>
    </xdr:oneCellAnchor>
  </xdr:wsDr>
`;

/** A relationships part; the ids are rId1, rId2 and so on. */
const relations = (...list: (readonly [type: string, target: string])[]): Html => html`
  <Relationships xmlns="${PACKAGE}/relationships">
    ${list.map(([type, target], i) => html`<Relationship Id="rId${i + 1}" Type="${type}" Target="${target}"/>`)}
  </Relationships>
`;

/** Valid and distinct sheet names. */
function sheetNames(sheets: readonly Sheet[]): string[] {
  const taken = new Set<string>();
  return sheets.map(({ name }) => {
    /** As much of the name as fits, without apostrophes at either end. */
    const cut = (length: number): string =>
      plain(name)
        .replace(/[[\]:*?/\\]/g, ' ')
        .replace(/^[\s']+/, '')
        .slice(0, length)
        .replace(/[\s']+$/, '') || 'Sheet';
    let own = cut(31);
    for (let n = 2; taken.has(own.toLowerCase()); n++) own = `${cut(30 - String(n).length)} ${n}`;
    taken.add(own.toLowerCase());
    return own;
  });
}

/** Built-in names: the filter range and the repeated header row. */
function definedNames({ filter, print }: Sheet, i: number, name: string): Html[] {
  const on = (range: string): string => `'${name.replaceAll("'", "''")}'!${range.replace(/[A-Z]+|\d+/g, '$$$&')}`;
  return [
    ...(filter
      ? [html`<definedName name="_xlnm._FilterDatabase" localSheetId="${i}" hidden="1">${on(filter)}</definedName>`]
      : []),
    ...(print
      ? [html`<definedName name="_xlnm.Print_Titles" localSheetId="${i}">${on(`${print.head}:${print.head}`)}</definedName>`]
      : []),
  ];
}

/** Content types by path. */
const KINDS: readonly (readonly [part: RegExp, kind: string])[] = [
  [/^xl\/workbook/, 'application/vnd.openxmlformats-officedocument.spreadsheetml.sheet.main+xml'],
  [/^xl\/worksheets\/sheet/, 'application/vnd.openxmlformats-officedocument.spreadsheetml.worksheet+xml'],
  [/^xl\/styles/, 'application/vnd.openxmlformats-officedocument.spreadsheetml.styles+xml'],
  [/^xl\/sharedStrings/, 'application/vnd.openxmlformats-officedocument.spreadsheetml.sharedStrings+xml'],
  [/^xl\/drawings\/drawing/, 'application/vnd.openxmlformats-officedocument.drawing+xml'],
  [/^docProps\/core/, 'application/vnd.openxmlformats-package.core-properties+xml'],
  [/^docProps\/app/, 'application/vnd.openxmlformats-officedocument.extended-properties+xml'],
];

function contentTypes(parts: readonly string[]): Html {
  const own = parts.flatMap((part) => {
    const kind = KINDS.find(([of]) => of.test(part))?.[1];
    return kind ? [html`<Override PartName="/${part}" ContentType="${kind}"/>`] : [];
  });
  return html`
    <Types xmlns="${PACKAGE}/content-types">
      <Default Extension="rels" ContentType="application/vnd.openxmlformats-package.relationships+xml"/>
      <Default Extension="xml" ContentType="application/xml"/>
      <Default Extension="png" ContentType="image/png"/>
      ${own}
    </Types>
  `;
}

export function writeWorkbook({ creator, company, created, sheets, picture }: Workbook): Uint8Array<ArrayBuffer> {
  const styles = new Styles();
  const texts = new Map<string, number>();
  const names = sheetNames(sheets);
  const defined = sheets.flatMap((sheet, i) => definedNames(sheet, i, names[i] as string));
  const parts: Record<string, Html> = {
    '_rels/.rels': relations(
      [`${RELATION}/officeDocument`, 'xl/workbook.xml'],
      [`${PACKAGE}/relationships/metadata/core-properties`, 'docProps/core.xml'],
      [`${RELATION}/extended-properties`, 'docProps/app.xml'],
    ),
    'docProps/core.xml': html`
      <cp:coreProperties
        xmlns:cp="${PACKAGE}/metadata/core-properties"
        xmlns:dc="http://purl.org/dc/elements/1.1/"
        xmlns:dcterms="http://purl.org/dc/terms/"
        xmlns:xsi="http://www.w3.org/2001/XMLSchema-instance"
      >
        <dc:creator>${creator}</dc:creator>
        <dcterms:created xsi:type="dcterms:W3CDTF">${created}</dcterms:created>
      </cp:coreProperties>
    `,
    'docProps/app.xml': html`
      <Properties xmlns="${OFFICE}/officeDocument/2006/extended-properties"><Company>${plain(company)}</Company></Properties>
    `,
    'xl/workbook.xml': html`
      <workbook xmlns="${MAIN}" xmlns:r="${RELATION}">
        <bookViews><workbookView/></bookViews>
        <sheets>${names.map((name, i) => html`<sheet name="${name}" sheetId="${i + 1}" r:id="rId${i + 1}"/>`)}</sheets>
        ${defined.length > 0 && html`<definedNames>${defined}</definedNames>`}
      </workbook>
    `,
    'xl/_rels/workbook.xml.rels': relations(
      ...names.map((_, i) => [`${RELATION}/worksheet`, `worksheets/sheet${i + 1}.xml`] as const),
      [`${RELATION}/styles`, 'styles.xml'],
      [`${RELATION}/sharedStrings`, 'sharedStrings.xml'],
    ),
  };
  sheets.forEach((sheet, i) => {
    const n = i + 1;
    parts[`xl/worksheets/sheet${n}.xml`] = sheetOf(sheet, styles, texts);
    if (!sheet.picture) return;
    parts[`xl/worksheets/_rels/sheet${n}.xml.rels`] = relations([`${RELATION}/drawing`, `../drawings/drawing${n}.xml`]);
    parts[`xl/drawings/drawing${n}.xml`] = drawingOf(sheet.picture);
    parts[`xl/drawings/_rels/drawing${n}.xml.rels`] = relations([`${RELATION}/image`, '../media/image1.png']);
  });
  parts['xl/styles.xml'] = styles.part;
  const list = [...texts.keys()].map((text) => `<si><t xml:space="preserve">${esc(plain(text))}</t></si>`);
  parts['xl/sharedStrings.xml'] = html`<sst xmlns="${MAIN}" uniqueCount="${list.length}">${html.trusted(list.join(''))}</sst>`;
  const xml = ({ text }: Html): Uint8Array => strToU8(`<?xml version="1.0" encoding="UTF-8" standalone="yes"?>\n${text}`);
  // Level 3 is twice as fast and only slightly larger.
  return zipSync(
    {
      '[Content_Types].xml': xml(contentTypes(Object.keys(parts))),
      ...Object.fromEntries(Object.entries(parts).map(([name, part]) => [name, xml(part)])),
      ...(picture && { 'xl/media/image1.png': picture }),
    },
    { level: 3 },
  );
}
