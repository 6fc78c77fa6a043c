import { keep, rehearse } from '../kernel/atomic.ts';
import { type CompanyData, listOf, S, setS } from '../kernel/state.ts';
import { TErr } from '../kernel/texts.ts';
import { COLLECTIONS } from '../ledger/posting/collections.ts';

/**
 * Damaged records, on which the page fails, are passed over, so that everything else can be used. They are
 * named at the top of the page and stay stored until an administrator deletes them.
 */

export interface Damaged {
  list: string;
  /** Its place in the list. */
  at: number;
  record: unknown;
  /** The open books lack it, as they could not be opened with it. Otherwise only some screens are drawn without it. */
  isOut?: boolean;
}

/** Those of the open books. */
let damaged: readonly Damaged[] = [];
export const damagedRecords = (): readonly Damaged[] => damaged;

/** The document without some of its records. */
function without(d: CompanyData, left: readonly Damaged[]): CompanyData {
  const records = new Set(left.map(({ record }) => record));
  const lists = [...new Set(left.map(({ list }) => list))];
  return {
    ...d,
    ...Object.fromEntries(lists.map((name) => [name, listOf<unknown>(d, name).filter((record) => !records.has(record))])),
  };
}

/** Halves `records` until only those are left without which, and without `left`, the document works. */
function smallest(
  records: readonly Damaged[],
  left: readonly Damaged[],
  works: (left: readonly Damaged[]) => boolean,
): readonly Damaged[] {
  if (records.length < 2) return records;
  const half = records.length >> 1;
  const [first, second] = [records.slice(0, half), records.slice(half)];
  if (works([...left, ...first])) return smallest(first, left, works);
  if (works([...left, ...second])) return smallest(second, left, works);
  const found = smallest(first, [...left, ...second], works);
  return [...found, ...smallest(second, [...left, ...found], works)];
}

/** The records on which `run` fails; none when it fails without any records, too. */
function findDamaged(d: CompanyData, run: (d: CompanyData) => unknown): readonly Damaged[] {
  const works = (left: readonly Damaged[]): boolean => {
    try {
      rehearse(() => run(without(d, left)));
      return true;
    } catch {
      return false;
    }
  };
  // Without the accounts hardly anything works.
  const lists = COLLECTIONS.filter(({ name }) => name !== 'accounts');
  const records = lists.flatMap(({ name }) => listOf<unknown>(d, name).map((record, at) => ({ list: name, at, record })));
  return works(records) ? smallest(records, [], works) : [];
}

/** Notes on which records `run` fails with the open books. Raises the error when it isn't the fault of records. */
function noteDamaged(run: () => unknown, error: unknown): readonly Damaged[] {
  const books = S;
  try {
    const found = findDamaged(books, (d) => {
      setS(d);
      run();
    });
    if (!found.length) throw error;
    console.error(error);
    damaged = [...damaged, ...found];
    return found;
  } finally {
    setS(books);
  }
}

/** Opens the books with `run`. Records on which that fails are left out of them. */
export function openSound(run: () => unknown): void {
  damaged = [];
  try {
    run();
  } catch (error) {
    const found = noteDamaged(run, error);
    damaged = found.map((record) => ({ ...record, isOut: true }));
    Object.assign(S, without(S, found));
    run();
  }
}

/** Draws a screen. Records on which that fails are missing on it. */
export function drawSound<R>(draw: () => R): R {
  try {
    return draw();
  } catch (error) {
    if (error instanceof TErr) throw error;
    const books = S;
    const drawWithout = (left: readonly Damaged[]): R => {
      try {
        setS(without(books, left));
        return draw();
      } finally {
        setS(books);
      }
    };
    try {
      if (damaged.length) return drawWithout(damaged);
    } catch {}
    noteDamaged(draw, error);
    return drawWithout(damaged);
  }
}

/** The document to be stored: with the records that the open books lack, in their places. */
export function withDamaged<D extends object>(d: D): D {
  const lists = new Map<string, unknown[]>();
  for (const { list, at, record, isOut } of damaged) {
    if (!isOut) continue;
    const records = lists.get(list) ?? [...listOf<unknown>(d as unknown as CompanyData, list)];
    records.splice(at, 0, record);
    lists.set(list, records);
  }
  return { ...d, ...Object.fromEntries(lists) };
}

/** Deletes a damaged record; the caller saves. */
export function deleteDamaged(deleted: Damaged): void {
  const records = listOf<unknown>(S, deleted.list);
  if (!deleted.isOut) keep(records).splice(records.indexOf(deleted.record), 1);
  damaged = damaged.filter((other) => other !== deleted);
}
