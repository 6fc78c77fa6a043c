import { type Html, html } from '../../kernel/html.ts';
import { type LabelContent, type LabelRow, type LabelTemplate, labelSize, lblOne } from './labels.ts';

/** Labels on A4 sheets. */

/** The copies of a row, as a whole number. */
const copies = ({ n }: LabelRow): number => Math.max(0, Math.round(Number(n) || 0));

export const labelCount = (rows: readonly LabelRow[]): number => rows.reduce((count, row) => count + copies(row), 0);

/** Every row as often as it has copies; at most `most` labels. */
export function* eachLabel(rows: readonly LabelRow[], most = Number.POSITIVE_INFINITY): Generator<LabelRow> {
  let count = 0;
  for (const row of rows) for (let n = copies(row); n > 0 && count < most; n--, count++) yield row;
}

/** How many labels a sheet holds. */
export const perSheet = ({ sheet }: LabelTemplate): number => (sheet ? sheet.cols * sheet.rows : 1);

/** A sheet of labels in the middle of an A4 page. */
export function sheetHTML({ w, h, sheet }: LabelTemplate, labels: readonly Html[]): Html {
  const { cols, rows } = sheet ?? { cols: 1, rows: 1 };
  const border = (page: number, used: number): string => `${((page - used) / 2).toFixed(2)}mm`;
  const style = [
    `grid-template-columns:repeat(${cols},${w}mm)`,
    `grid-auto-rows:${h}mm`,
    `padding:${border(297, rows * h)} ${border(210, cols * w)}`,
  ].join(';');
  return html`<div class="a4" style="${style}">${labels}</div>`;
}

/** All pages: sheets, or one page for each label of a thermal printer. */
export function labelPages(
  rows: readonly LabelRow[],
  tpl: string,
  qrs: ReadonlyMap<string, string>,
  content: LabelContent,
): Html[] {
  const labels = [...eachLabel(rows)].map((row) => lblOne(row, tpl, qrs.get(row.qr ?? ''), content));
  const size = labelSize(tpl);
  if (!size.sheet) return labels;
  const count = perSheet(size);
  return Array.from({ length: Math.ceil(labels.length / count) }, (_, at) =>
    sheetHTML(size, labels.slice(at * count, (at + 1) * count)),
  );
}
