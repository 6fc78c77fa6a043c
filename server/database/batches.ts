/** Items per statement. The database keeps a prepared statement for each number of items, so it must be small. */
const IN_STATEMENT = 16;
/** Statements that are sent together. */
const TOGETHER = 32;

let last = Promise.resolve();

/**
 * Lets other requests have their turn. SQLite answers at once: without pauses, an import of 300 kB would hold them up for
 * 0.8 seconds. Those that wait here go on one at a time, as only one new connection is accepted in between: otherwise, somebody
 * who opens books 1,000 times at once would hold up others until all of these are sent.
 */
export function nextTurn(): Promise<void> {
  last = last.then(() => new Promise((resolve) => setImmediate(resolve)));
  return last;
}

/** Runs `work` for all items, a few in each statement. Other requests get their turn in between. */
export async function inBatches<T>(
  items: readonly T[],
  work: (batch: readonly T[]) => Promise<unknown>,
  together = TOGETHER,
): Promise<void> {
  const batches = Array.from({ length: Math.ceil(items.length / IN_STATEMENT) }, (_, n) =>
    items.slice(n * IN_STATEMENT, (n + 1) * IN_STATEMENT),
  );
  for (let from = 0; from < batches.length; from += together) {
    await Promise.all(batches.slice(from, from + together).map(work));
    if (batches.length > together) await nextTurn();
  }
}
