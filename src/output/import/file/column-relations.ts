import type { ColumnMap, Content, Relation } from './import-columns.ts';

/**
 * Finds columns by how their figures belong together, whatever their titles say: where quantity × cost = value in nearly all
 * rows, these are the quantity, the cost and the value. What a table is read for declares its relations (`Sought`), and
 * `relatedColumns` finds the columns that no title has named.
 */

/** All ways to give each key a column of its own. */
function* placements([key, ...others]: readonly string[], columns: readonly number[]): Generator<ColumnMap> {
  if (key === undefined) yield {};
  else
    for (const at of columns) {
      const free = columns.filter((column) => column !== at);
      for (const way of placements(others, free)) yield { [key]: at, ...way };
    }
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
  known: ColumnMap,
  likeness: (key: string, at: number) => number = () => 0,
  areSure = false,
): ColumnMap {
  let map = known;
  for (const relation of relations) {
    const { keys } = relation;
    const named = keys.filter((key) => map[key] !== undefined);
    const others = Object.entries(map).filter(([key]) => !keys.includes(key));
    const taken = others.map(([, at]) => at);
    const free = contents.flatMap(({ at, kind }) => (kind === 'figures' && !taken.includes(at) ? at : []));
    const ways = [...placements(keys, free)].flatMap((way) => {
      const kept = named.filter((key) => way[key] === map[key]).length;
      if (kept < named.length - (areSure ? 0 : 1)) return [];
      // A column that its title names may be another one instead: "Amount" that of the whole invoice, but not "Balance".
      const isOther = ([key, at]: [string, number]): boolean => named.some((one) => map[one] === at) && likeness(key, at) >= 0;
      if (named.length && !kept && !Object.entries(way).some(isOther)) return [];
      const wrong = misfits(contents, relation, way, 1);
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
