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

const without = (map: Positions, key: string): Positions =>
  Object.fromEntries(Object.entries(map).filter(([other]) => other !== key));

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

/**
 * In how many rows a relation doesn't hold; `undefined` when that is more than one of ten, or when it holds in too few. `filled`
 * is in how many rows the known columns have a cell, 0 when none is known.
 */
function misfits({ fits, inMost }: Relation, columns: readonly (readonly number[])[], filled: number): number | undefined {
  const rows = columns[0]?.map((_, row) => columns.map((column) => column[row] ?? 0)) ?? [];
  const none = columns.map(() => 0);
  const counts = [1, -1].flatMap((step) => {
    let [right, wrong] = [0, 0];
    for (const [at, figures] of rows.entries()) {
      const isRight = fits(figures, rows[at - step] ?? none);
      if (isRight) right++;
      else if (isRight === false && ++wrong > 0.1 * rows.length) return [];
    }
    return right > (inMost ? (filled || rows.length) / 2 : 1) && wrong <= 0.1 * (right + wrong) ? wrong : [];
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
  const figuresOf = (at?: number): readonly number[] => contents.find((content) => content.at === at)?.figures ?? [];
  for (const relation of relations) {
    const { keys } = relation;
    const known = contents.filter(({ at }) => keys.some((key) => map[key] === at));
    const filled = Math.max(0, ...known.map(({ texts }) => texts.length));
    /** The best ways to give columns to the keys that `named` lacks. Titles decide first, and then in how many rows the figures fit. */
    const waysFrom = (named: Positions): Positions[] => {
      const taken = Object.values(named);
      const free = contents.flatMap(({ at, kind }) => (kind === 'figures' && !taken.includes(at) ? at : []));
      const ways = [...placements(keys, named, free)].flatMap((way) => {
        const wrong = misfits(
          relation,
          keys.map((key) => figuresOf(way[key])),
          filled,
        );
        const likely = keys.reduce((sum, key) => sum + likeness(key, way[key] ?? -1), 0);
        return wrong === undefined ? [] : { way, score: likely - wrong / 1000 };
      });
      const best = Math.max(...ways.map(({ score }) => score));
      return ways.filter(({ score }) => score === best).map(({ way }) => way);
    };
    const ways = waysFrom(map);
    // A column that its title has named wrongly: with another one, the figures fit.
    const others = keys.flatMap((key) => (areSure || ways.length || map[key] === undefined ? [] : waysFrom(without(map, key))));
    const [way, ...more] = ways.length ? ways : others;
    if (way) map = Object.fromEntries(Object.entries(way).filter(([key, at]) => more.every((other) => other[key] === at)));
  }
  return map;
}
