import { type Html, html, NONE } from '../../kernel/html.ts';
import { elementOf, redraw } from '../../kernel/morph.ts';
import { operation } from '../../kernel/operation.ts';
import { slot } from '../../kernel/slot.ts';
import { DOC, type EditedDocument } from '../../kernel/state.ts';
import { L } from '../../kernel/texts.ts';
import { stockLineValue } from '../../ledger/documents/line-totals.ts';
import { creditLines } from '../../ledger/documents/sales.ts';
import { assetCat, entry, sale } from '../../ledger/lookups.ts';
import { fmt } from '../../ledger/money.ts';
import type { AssetCategory } from '../../ledger/records.ts';
import { figure, inCell } from '../../shell/fields.ts';
import { ico } from '../../shell/icons.ts';
import { ACT, type Field, ON } from '../../shell/registries.ts';
import { counted, type GridLine, LH, lineCell, numberOf, shownTotal, type Typed } from './line-columns.ts';
import { blankLine, lineKind } from './line-kinds.ts';
import { loadedChanged } from './load-lines.ts';
import { isTyped, noteTyped, refill } from './refill.ts';

/** The grid in which the lines of every document are entered. */

declare module '../../kernel/state.ts' {
  interface EditedDocument {
    id?: string;
    /** The kind of its lines, a key of `LCOLS`. */
    lk?: string;
    lines: GridLine[];
    ct?: string;
    wh?: string;
    /** The destination of a transfer. */
    wh2?: string;
    dn?: string;
    grn?: string;
    /** The earlier invoice that a delivery fulfils, and the earlier bill of a goods receipt. */
    invoiced?: string;
    /** The credit note whose goods come back. */
    creditNote?: string;
    billed?: string;
    /** The refused request that it corrects; its files go on to the new document. */
    again?: string;
  }
}

/** Buttons before "Add line", such as the one that scans. */
export const LINE_BUTTONS = slot<[doc: EditedDocument], Html>();

/** A cell of a grid under its heading. */
export function gridCell(heading: string, index: number, control: () => Html, figures = false): Html {
  const label = (): string => `${heading}${L('، سطر ', ', line ')}${index + 1}`;
  return html`<td${figures && html` class="n"`} data-label="${heading}">${inCell(label, control)}</td>`;
}

/** The button that removes a line of a grid. */
export const removeLineButton = (action: string, index: number): Html => html`
  <button
    class="btn ghost icon sm"
    type="button"
    data-a="${action}"
    data-i="${index}"
    aria-label="${L('حذف السطر', 'Remove line')}"
  >${ico('x', 15)}</button>
`;

function lineRow(doc: EditedDocument, index: number): Html {
  const kind = doc.lk as string;
  const line = doc.lines[index] as GridLine;
  const cells = lineKind(kind)
    .columns(doc)
    .map((key) => gridCell(L(...(LH[key]?.h ?? ['', ''])), index, () => lineCell(kind, index, key, line), LH[key]?.n));
  return html`
    <tr data-key="${index}">
      <td class="k1"><b>${L('سطر', 'Line')} </b>${index + 1}</td>
      ${cells}
      <td class="rm">${removeLineButton('lrm', index)}</td>
    </tr>
  `;
}

/** The totals under the grid. */
export const totalsHTML = operation('totalsHTML', (): Html => (DOC?.lk && lineKind(DOC.lk).totals?.(DOC)) || NONE);

function headings(doc: EditedDocument): Html[] {
  const kind = lineKind(doc.lk as string);
  const columns = kind.columns(doc);
  const widths = kind.widths?.();
  const widthOf = (key: string): string | undefined => widths?.[key] ?? LH[key]?.w;
  // One column takes the width that the others leave.
  const widest = columns.find((key) => !widthOf(key)) ?? columns[0];
  return columns.map((key) => {
    const figures = LH[key]?.n && html` class="n"`;
    const width = key !== widest && html` style="inline-size:${widthOf(key)}"`;
    return html`<th${figures}${width}>${L(...(LH[key]?.h ?? ['', '']))}</th>`;
  });
}

/** The cents of a credit note's line depend on the others, and on earlier notes of the invoice. */
function countCents(doc: EditedDocument): void {
  if (!doc.orig) return;
  const lines = creditLines(sale(doc.orig), doc.lines.map(counted));
  for (const [n, line] of doc.lines.entries()) line.cents = lines[n]?.cents;
}

/** The grid of the edited document. */
const linesHTML = operation('linesHTML', (): Html => {
  const doc = DOC as EditedDocument;
  countCents(doc);
  const heads = headings(doc);
  return html`
    <div class="tw">
      <table class="t cards lines${heads.length < 5 && ' few'}">
        <thead>
          <tr>
            <th class="k1">#</th>
            ${heads}
            <th class="rm"></th>
          </tr>
        </thead>
        <tbody>${doc.lines.map((_, index) => lineRow(doc, index))}</tbody>
      </table>
    </div>
    <div class="lfoot">
      <div class="row">
        ${LINE_BUTTONS(doc)}
        <button class="btn sm" type="button" data-a="ladd">${ico('plus', 15)}${L('إضافة سطر', 'Add line')}</button>
      </div>
      <dl class="ltot" id="ltot">${totalsHTML()}</dl>
    </div>
  `;
});

/** The place of the grid in an editor. */
export const linesBox = (): Html => html`<div id="lines">${linesHTML()}</div>`;

export const redrawLines = (): void => redraw('lines', linesHTML(), true);

export const redrawTotals = (): void => redraw('ltot', totalsHTML());

/** Puts the cursor into the first cell of a line; the last one when no index is given. */
export function focusLine(index?: number): void {
  const row = index === undefined ? 'last-child' : `nth-child(${index + 1})`;
  document.querySelector<HTMLElement>(`.lines tbody tr:${row} :is(.pick, .in:not([hidden]))`)?.focus();
}

/** Adds a line without drawing the others again: a long document stays quick. */
function addLine(): void {
  const doc = DOC as EditedDocument;
  doc.lines.push(blankLine(doc.lk as string));
  const index = doc.lines.length - 1;
  const row = elementOf(html`<table><tbody>${lineRow(doc, index)}</tbody></table>`).querySelector('tr') as HTMLElement;
  document.querySelector('#lines tbody')?.append(row);
  focusLine(index);
}

function removeLine(button: HTMLElement): void {
  const doc = DOC as EditedDocument;
  const index = Number(button.dataset['i']);
  doc.lines.splice(index, 1);
  if (!doc.lines.length) doc.lines.push(blankLine(doc.lk as string));
  redrawLines();
  focusLine(Math.min(index, doc.lines.length - 1));
}

const NUMERIC = ['qty', 'price', 'cost', 'disc', 'dr', 'cr', 'life'];

/** What a cell holds, as its line keeps it. */
function cellValue(field: Field, column: string): string | boolean | Typed {
  if (field instanceof HTMLInputElement && field.type === 'checkbox') return field.checked;
  if (!NUMERIC.includes(column)) return field.value;
  return field.value.trim() === '' ? '' : figure(field.value);
}

const categoryOf = (line: GridLine): AssetCategory | undefined => (line.asset ? assetCat(line.assetCat) : undefined);

/** The category of a fixed asset gives its account, and its useful life unless another one was typed. */
function chooseCategory(line: GridLine, choose: () => void): void {
  const former = categoryOf(line);
  choose();
  const category = categoryOf(line);
  if (category) line.acc = category.assetAcc;
  else if (former && line.acc === former.assetAcc) line.acc = '';
  if (category && (!line.life || (line.life === former?.life && !isTyped(line, 'life')))) line.life = category.life;
}

/** Columns whose choice changes other cells. */
const CHOICES = ['item', 'asset', 'assetCat', 'acc'];

/** An amount on one side of a journal line empties the other. */
function clearOtherSide(line: GridLine, index: number, column: string): void {
  if ((column !== 'dr' && column !== 'cr') || !numberOf(line[column])) return;
  const other = column === 'dr' ? 'cr' : 'dr';
  line[other] = 0;
  const cell = document.getElementById(`l_${index}_${other}`) as HTMLInputElement | null;
  if (cell) cell.value = '';
}

function showAmount(id: string, amount: string): void {
  const place = document.getElementById(id);
  if (place) place.textContent = amount;
}

/** Shows the figures that follow from the price and the quantity of a line. */
export function showAmounts(doc: EditedDocument, index: number): void {
  countCents(doc);
  for (const [n, line] of doc.lines.entries()) if (n === index || doc.orig) showAmount(`l_${n}_tot`, shownTotal(doc, line));
  showAmount(`l_${index}_val`, fmt(stockLineValue(doc.lines[index] as GridLine)));
  redrawTotals();
}

/** Takes what was entered in a cell into its line, and shows the figures that follow from it. */
function cellChanged(field: Field, argument: string, kind: 'input' | 'change'): void {
  const [at = '', column = ''] = argument.split('.');
  const index = Number(at);
  const line = DOC?.lines[index];
  if (!DOC || !line) return;
  const take = (): void => {
    Object.assign(line, { [column]: cellValue(field, column) });
  };
  if (column === 'item') {
    refill(take, [line]);
    delete line.of;
  } else if (column === 'asset' || column === 'assetCat') refill(() => chooseCategory(line, take), []);
  else {
    noteTyped(line, column);
    refill(take, []);
  }
  // The English text translates the earlier description.
  if (column === 'desc') delete line.descEn;
  if (kind === 'change' && CHOICES.includes(column)) {
    redrawLines();
    return;
  }
  clearOtherSide(line, index, column);
  showAmounts(DOC, index);
}

/** The lines worth saving, with numbers in their number fields. */
export function cleanLines(kind: string): GridLine[] {
  return (DOC?.lines ?? []).filter(lineKind(kind).keeps).map((line) => {
    const numbers = NUMERIC.filter((name) => name in line) as ('qty' | 'price')[];
    return { ...line, ...Object.fromEntries(numbers.map((name) => [name, numberOf(line[name])])) };
  });
}

/** Enter goes to the next line. On the last one it adds another, once that one holds something. */
function enterPressed(event: KeyboardEvent): void {
  const target = event.target as Element;
  const row = target.closest?.('.lines:not([id]) tbody tr');
  if (event.key !== 'Enter' || !row || target.tagName !== 'INPUT' || !DOC) return;
  event.preventDefault();
  const index = [...(row.parentElement?.children ?? [])].indexOf(row);
  const line = DOC.lines[index] as GridLine;
  if (index < DOC.lines.length - 1) focusLine(index + 1);
  else if (DOC.lk ? lineKind(DOC.lk).keeps(line) : line.amt)
    document.querySelector<HTMLElement>('.lfoot [data-a="ladd"], .lfoot [data-a="vladd"]')?.click();
}

/** The button that opens a journal entry; nothing when there is none. */
export function jeLink(id: string | undefined): Html | false {
  const found = entry(id);
  if (!found) return false;
  return html`
    <button class="btn" data-a="jeview" data-id="${found.id}">
      ${ico('book', 16)}${L('القيد', 'Entry')} <span class="num">${found.no}</span>
    </button>
  `;
}

export function install(): void {
  ON.add({ ln: cellChanged, loaded: loadedChanged });
  // They change nothing but the document in the open editor.
  ACT.add(null, { ladd: addLine, lrm: removeLine });
  document.addEventListener('keydown', enterPressed);
}
