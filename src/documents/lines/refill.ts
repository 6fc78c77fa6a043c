import { DOC, type EditedDocument } from '../../kernel/state.ts';
import { item } from '../../ledger/lookups.ts';
import type { GridLine } from './line-columns.ts';
import { blankLine, LCOLS, lineKind } from './line-kinds.ts';

/** What the item of a line fills in as the document stands: its price depends on customer, date and currency, too. */
function filledIn({ lk = '' }: EditedDocument, line: GridLine): GridLine | undefined {
  const chosen = item(line.item);
  if (!chosen) return undefined;
  const { item: id = '', qty = '' } = line;
  const filled: GridLine = { item: id, qty };
  lineKind(lk).fill?.(filled, chosen);
  return filled;
}

/** The fields into which somebody has typed since the editor was opened. */
const typed = new WeakMap<GridLine, Set<string>>();

export const noteTyped = (line: GridLine, name: string): unknown => typed.set(line, (typed.get(line) ?? new Set()).add(name));

export const isTyped = (line: GridLine, name: string): boolean => !!typed.get(line)?.has(name);

/** The lines whose prices depend on the document. Average costs of stock don't, and take long to work out. */
const pricedLines = (): GridLine[] => (DOC?.lk === 'sale' ? DOC.lines : []);

/**
 * Makes a change on which the content of lines depends, such as another item or customer. What was filled in before
 * follows it; what was typed stays. Of a stored document, everything that differs from the usual content was typed.
 */
export function refill(change: () => void, lines: readonly GridLine[] = pricedLines()): void {
  const doc = DOC as EditedDocument;
  const before = lines.map((line) => filledIn(doc, line) ?? blankLine(doc.lk ?? ''));
  const tax = LCOLS[doc.lk ?? '']?.tax;
  const taxed = tax ? doc.lines.filter((line) => line.tax === tax(line, doc.ct)) : [];
  change();
  for (const line of taxed) if (!isTyped(line, 'tax')) line.tax = tax?.(line, doc.ct);
  for (const [index, line] of lines.entries()) {
    const { item: _, qty: __, ...filled } = filledIn(doc, line) ?? {};
    const former = before[index] as GridLine;
    const names = (Object.keys(filled) as (keyof typeof filled)[]).filter(
      (name) => line[name] === former[name] && !isTyped(line, name),
    );
    // The English text translates the earlier description.
    if (names.includes('desc') && line.desc !== filled.desc) delete line.descEn;
    Object.assign(line, Object.fromEntries(names.map((name) => [name, filled[name]])));
  }
}
