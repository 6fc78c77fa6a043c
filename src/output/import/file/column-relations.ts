import type { Content } from './column-contents.ts';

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

type Positions = Readonly<Record<string, number>>;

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
 * The columns that are `known`, and others that the relations tell. When columns could change places, such as what is paid and what is open of an invoice, the titles decide by `likeness`:
 * how well that of a column fits a key. Keys for which it doesn't decide either are `unclear`, and somebody has to be asked.
 */
export function relatedColumns(
  contents: readonly Content[],
  relations: readonly Relation[],
  known: Positions,
  likeness: (key: string, at: number) => number = () => 0,
): { map: Positions; unclear: readonly string[] } {
  const figures = new Map(contents.flatMap(({ at, kind, figures }) => (kind === 'figures' ? [[at, figures] as const] : [])));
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
