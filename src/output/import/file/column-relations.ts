import type { Content } from './column-contents.ts';

/**
 * Finds columns by how their figures belong together, whatever their titles say: where quantity × cost = value in nearly all
 * rows, these are the quantity, the cost and the value. What a table is read for declares its relations (`Sought`), and
 * `relatedColumns` finds the columns that no title has named.
 */

export interface Relation {
  /** The columns, by key. Some may only be there to find the others: the net value of an asset tells its depreciation. */
  keys: readonly string[];
  /** Whether more than half of the rows have to show it. Those where the known columns are empty don't count. */
  inMost?: boolean;
  /**
   * Whether the figures of a row, in the order of `keys`, fit together. An empty cell is 0. `before` has the figures of the row
   * above, for balances that run; where the latest row stands first, those of the row below. `undefined` for a row that would
   * fit in any case, such as one without a quantity.
   */
  fits(figures: readonly number[], before: readonly number[]): boolean | undefined;
}

type Positions = Readonly<Record<string, number>>;

/** All ways to give each key a column of its own. */
function* placements([key, ...others]: readonly string[], columns: readonly number[]): Generator<Positions> {
  if (key === undefined) yield {};
  else
    for (const at of columns)
      for (const way of placements(
        others,
        columns.filter((column) => column !== at),
      ))
        yield { [key]: at, ...way };
}

/**
 * In how many rows the columns at these positions don't have a relation; `undefined` when that is more than one of ten, or when they
 * only have it in `few`. Columns that the table lacks have no figures.
 */
export function misfits(
  contents: readonly Content[],
  { keys, fits }: Relation,
  positions: Readonly<Record<string, number | undefined>>,
  few = 0,
): number | undefined {
  const columns = keys.map((key) => contents.find(({ at }) => at === positions[key])?.figures ?? []);
  const rows = columns[0]?.map((_, row) => columns.map((column) => column[row] ?? 0)) ?? [];
  const none = columns.map(() => 0);
  const counts = [1, -1].flatMap((step) => {
    let [right, wrong] = [0, 0];
    for (const [at, figures] of rows.entries()) {
      const isRight = fits(figures, rows[at - step] ?? none);
      if (isRight) right++;
      else if (isRight === false && ++wrong > 0.1 * rows.length) return [];
    }
    return right > few && wrong <= 0.1 * (right + wrong) ? wrong : [];
  });
  return counts.length ? Math.min(...counts) : undefined;
}

/**
 * The columns that are `known`, and others that the relations tell by the cells below the titles (`contentsOf`). Where columns
 * could change places, such as what is paid and what is open of an invoice, `likeness` decides: how well the title of a column
 * fits a key. Where it doesn't, they stay unknown. A known column is corrected when the figures only fit with another one, unless
 * the known ones `areSure`.
 */
export function relatedColumns(
  contents: readonly Content[],
  relations: readonly Relation[],
  known: Positions,
  likeness: (key: string, at: number) => number = () => 0,
  areSure = false,
): Positions {
  let map = known;
  for (const relation of relations) {
    const { keys, inMost } = relation;
    const named = keys.filter((key) => map[key] !== undefined);
    const filled = contents.flatMap(({ at, texts }) => (named.some((key) => map[key] === at) ? texts.length : []));
    const rows = Math.max(...(filled.length ? filled : contents.map(({ figures }) => figures.length)));
    const others = Object.entries(map).filter(([key]) => !keys.includes(key));
    const free = contents.filter(({ at, kind }) => kind === 'figures' && !others.some(([, taken]) => taken === at));
    const ways = [
      ...placements(
        keys,
        free.map(({ at }) => at),
      ),
    ].flatMap((way) => {
      const kept = named.filter((key) => way[key] === map[key]).length;
      if (kept < named.length - (areSure ? 0 : 1)) return [];
      const wrong = misfits(contents, relation, way, inMost ? rows / 2 : 1);
      const likely = keys.reduce((sum, key) => sum + likeness(key, way[key] ?? -1), 0);
      return wrong === undefined ? [] : { way, score: 100 * kept + likely - wrong / 1000 };
    });
    const most = Math.max(...ways.map(({ score }) => score));
    const [best, ...equal] = ways.filter(({ score }) => score === most).map(({ way }) => way);
    if (best)
      map = Object.fromEntries([...others, ...Object.entries(best).filter(([key, at]) => equal.every((way) => way[key] === at))]);
  }
  return map;
}
