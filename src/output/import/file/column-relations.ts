import { hasDecimalCommas, writtenAmount } from '../../../kernel/written-amounts.ts';
import type { CellContent } from '../../workbooks/file-sheet.ts';
import { bDate, bDigits } from './written-values.rules.ts';

/**
 * Finds columns by how their figures belong together, whatever their titles say: where quantity × cost = value in nearly all
 * rows, these are the quantity, the cost and the value. What a table is read for declares its relations (`Sought`), and
 * `relatedColumns` finds the columns that no title has named.
 */

export interface Relation {
  /** The columns, by key. Some may only be there to find the others: the net value of an asset tells its depreciation. */
  keys: readonly string[];
  /**
   * Whether the figures of a row, in the order of `keys`, fit together. An empty cell is 0. `before` has the figures of the row
   * above, for balances that run; where the latest row stands first, those of the row below. `undefined` for a row that would
   * fit in any case, such as one without a quantity.
   */
  fits(figures: readonly number[], before: readonly number[]): boolean | undefined;
}

type Rows = readonly (readonly CellContent[])[];
type Positions = Readonly<Record<string, number>>;

/** How many rows tell what a column holds. */
export const SAMPLE = 200;

/** A figure, which may have a currency or unit beside it. */
const FIGURE = /^(?:[\p{L}.]{1,5}\s+)?[^\p{L}\d]*\d[\d\s.,٬٫،]*(?:[^\d]{0,8}|\/\d\d)$/u;
const isFigure = (cell: CellContent | undefined): boolean =>
  typeof cell === 'number' || (typeof cell === 'string' && FIGURE.test(bDigits(cell)) && !bDate(cell));

/** The columns that hold figures and nothing else, by position. */
export function figuresIn(rows: Rows): ReadonlyMap<number, readonly number[]> {
  const sample = rows.slice(0, SAMPLE);
  const width = Math.max(0, ...sample.map((row) => row.length));
  const columns = Array.from({ length: width }, (_, at) => sample.map((row) => row[at] ?? ''));
  const decimalCommas = hasDecimalCommas(columns.flat().filter(isFigure));
  return new Map(
    columns.flatMap((cells, at) => {
      const filled = cells.filter((cell) => cell !== '');
      const isOfFigures = filled.filter(isFigure).length > 0.8 * filled.length;
      return isOfFigures ? [[at, cells.map((cell) => writtenAmount(cell, decimalCommas) ?? 0)]] : [];
    }),
  );
}

/** All ways to give the missing keys a free column. */
function* placements(keys: readonly string[], known: Positions, free: readonly number[]): Generator<Positions> {
  const key = keys.find((name) => known[name] === undefined);
  if (key === undefined) yield known;
  else
    for (const at of free)
      yield* placements(
        keys,
        { ...known, [key]: at },
        free.filter((other) => other !== at),
      );
}

/** Whether a relation holds in more than one row, and in at least nine of ten. */
function holds({ fits }: Relation, columns: readonly (readonly number[])[]): boolean {
  const rows = columns[0]?.map((_, row) => columns.map((column) => column[row] ?? 0)) ?? [];
  const none = columns.map(() => 0);
  return [1, -1].some((step) => {
    let [right, wrong] = [0, 0];
    for (const [at, figures] of rows.entries()) {
      const isRight = fits(figures, rows[at - step] ?? none);
      if (isRight) right++;
      else if (isRight === false && ++wrong > 0.1 * rows.length) return false;
    }
    return right > 1 && wrong <= 0.1 * (right + wrong);
  });
}

/**
 * The columns of a table with those that its relations tell. `known` are those that titles have named; `rows` are those below the
 * titles. When columns could change places, such as what is paid and what is open of an invoice, the titles decide by `likeness`:
 * how well that of a column fits a key. Keys for which it doesn't decide either are `unclear`, and somebody has to be asked.
 */
export function relatedColumns(
  rows: Rows,
  relations: readonly Relation[],
  known: Positions,
  likeness: (key: string, at: number) => number = () => 0,
): { map: Positions; unclear: readonly string[] } {
  if (!relations.length) return { map: known, unclear: [] };
  const figures = figuresIn(rows);
  const unclear = new Set<string>();
  let map = known;
  for (const relation of relations) {
    const { keys } = relation;
    const missing = keys.filter((key) => map[key] === undefined);
    const taken = new Set(Object.values(map));
    const free = [...figures.keys()].filter((at) => !taken.has(at));
    if (!missing.length) continue;
    const found = [...placements(keys, map, free)]
      .filter((place) =>
        holds(
          relation,
          keys.map((key) => figures.get(place[key] ?? -1) ?? []),
        ),
      )
      .map((place) => ({ place, score: missing.reduce((sum, key) => sum + likeness(key, place[key] ?? -1), 0) }));
    const best = Math.max(...found.map(({ score }) => score));
    const [first, ...others] = found.filter(({ score }) => score === best).map(({ place }) => place);
    for (const key of first ? missing : []) {
      if (others.some((place) => place[key] !== first?.[key])) unclear.add(key);
      else map = { ...map, [key]: first?.[key] ?? -1 };
    }
  }
  return { map, unclear: [...unclear].filter((key) => map[key] === undefined) };
}
