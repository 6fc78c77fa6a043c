/*
 * Collects the distinct looks of a workbook's cells and turns them into the stylesheet XML of an
 * xlsx file. Each style object is broken down into font, fill, border and number format, which are
 * stored once and combined by id into a record whose position is the index that a cell carries.
 * Those indexes come from insertion order, so nothing may be reordered or removed. The XML
 * reflects what has been registered so far, so it must be read after the last cell is written.
 */
import { type Html, html } from '../../kernel/html.ts';

/** Cell formatting. Colours are ARGB, sizes in points. */
export interface CellStyle {
  font?: { size?: number; bold?: boolean; italic?: boolean; colour?: string };
  fill?: string;
  lines?: Partial<Record<Side, readonly [style: 'hair' | 'thin' | 'medium' | 'double', colour: string]>>;
  align?: { horizontal?: 'left' | 'center' | 'right'; wrap?: boolean; indent?: number; rtl?: boolean };
  format?: string;
}

/**
 * Borders are written in this order, which the file format prescribes for the child elements.
 */
const SIDES = ['left', 'right', 'top', 'bottom'] as const;
type Side = (typeof SIDES)[number];

/** A list of distinct style elements, referred to by index. */
class Blocks {
  /**
   * Maps the XML text of a record to its index; a Map keeps insertion order, so the keys come out
   * in index order.
   */
  readonly #places = new Map<string, number>();
  constructor(...first: Html[]) {
    for (const record of first) this.place(record);
  }
  place({ text }: Html): number {
    // A new record gets the current size as its index: with two records stored, the third gets 2.
    // Setting a known key again doesn't move it.
    const known = this.#places.get(text) ?? this.#places.size;
    this.#places.set(text, known);
    return known;
  }
  get all(): Html {
    return html.trusted([...this.#places.keys()].join(''));
  }
  get size(): number {
    return this.#places.size;
  }
}

/** Lower format ids are built in. */
const OWN_FORMATS = 164;

/** The styles of a workbook. */
export class Styles {
  readonly #formats: string[] = [];
  readonly #fonts = new Blocks(html`
    <font>
      <sz val="10"/>
      <name val="Arial"/>
    </font>
  `);
  /**
   * Spreadsheet programs reserve the first two fills for these patterns, so the first fill of a
   * cell gets index 2.
   */
  readonly #fills = new Blocks(
    html`<fill><patternFill patternType="none"/></fill>`,
    html`<fill><patternFill patternType="gray125"/></fill>`,
  );
  readonly #borders = new Blocks(html`
    <border>
      <left/>
      <right/>
      <top/>
      <bottom/>
    </border>
  `);
  /**
   * Index 0 is the default look, which applies to cells written without a style index.
   */
  readonly #looks = new Blocks(html`<xf numFmtId="0" fontId="0" fillId="0" borderId="0" xfId="0"/>`);
  /**
   * Keyed by object identity, so a style object must not change after its first use. Equal but
   * separate objects are built again, yet end up at the same index.
   */
  readonly #known = new Map<CellStyle, number>();

  /** The style index for cells. */
  of(style: CellStyle): number {
    const known = this.#known.get(style) ?? this.#looks.place(this.#look(style));
    this.#known.set(style, known);
    return known;
  }

  #look({ font: { size = 10, bold, italic, colour } = {}, fill, lines = {}, align = {}, format }: CellStyle): Html {
    const fontId = this.#fonts.place(
      html`
        <font>
          ${bold && html`<b/>`}
          ${italic && html`<i/>`}
          <sz val="${size}"/>
          ${colour && html`<color rgb="${colour}"/>`}
          <name val="Arial"/>
        </font>
      `,
    );
    const fillId = fill
      ? this.#fills.place(html`<fill><patternFill patternType="solid"><fgColor rgb="${fill}"/></patternFill></fill>`)
      : 0;
    const borderId = this.#borders.place(
      html`
        <border>
          ${SIDES.map((side) => {
            const [style, own] = lines[side] ?? [];
            return html`<${side}${style && html` style="${style}"`}>${own && html`<color rgb="${own}"/>`}</${side}>`;
          })}
        </border>
      `,
    );
    // The first format gets id 164, the second 165; the position in the list determines the id.
    if (format && !this.#formats.includes(format)) this.#formats.push(format);
    const numFmtId = format ? OWN_FORMATS + this.#formats.indexOf(format) : 0;
    const { horizontal, wrap, indent, rtl } = align;
    return html`
      <xf
        numFmtId="${numFmtId}"
        fontId="${fontId}"
        fillId="${fillId}"
        borderId="${borderId}"
        xfId="0"
        applyNumberFormat="1"
        applyFont="1"
        applyFill="1"
        applyBorder="1"
        applyAlignment="1"
      >
        <alignment
          vertical="center"
          ${horizontal && html`horizontal="${horizontal}"`}
          ${wrap && html`wrapText="1"`}
          ${!!indent && html`indent="${indent}"`}
          ${rtl !== undefined && html`readingOrder="${rtl ? 2 : 1}"`}
        />
      </xf>
    `;
  }

  /** The styles part of the file. */
  get part(): Html {
    const formats = this.#formats.map((code, i) => html`<numFmt numFmtId="${OWN_FORMATS + i}" formatCode="${code}"/>`);
    return html`
      <styleSheet xmlns="http://schemas.openxmlformats.org/spreadsheetml/2006/main">
        ${formats.length > 0 && html`<numFmts count="${formats.length}">${formats}</numFmts>`}
        <fonts count="${this.#fonts.size}">${this.#fonts.all}</fonts>
        <fills count="${this.#fills.size}">${this.#fills.all}</fills>
        <borders count="${this.#borders.size}">${this.#borders.all}</borders>
        <cellStyleXfs count="1"><xf numFmtId="0" fontId="0" fillId="0" borderId="0"/></cellStyleXfs>
        <cellXfs count="${this.#looks.size}">${this.#looks.all}</cellXfs>
        <cellStyles count="1"><cellStyle name="Normal" xfId="0" builtinId="0"/></cellStyles>
      </styleSheet>
    `;
  }
}
