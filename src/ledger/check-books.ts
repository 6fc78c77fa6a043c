import { listOf } from '../kernel/state.ts';
import { BOOK_RULES } from './book-rules.ts';
import { type AnyRecord, booksOf, readAll, withSettings } from './books.ts';
import { COLLECTIONS } from './collections.ts';
import type { CompanyData } from './records.ts';
import './rules.ts';

/** Something unsound in a document. Code and reference identify it, so that two lists can be compared. */
export interface Fault {
  /** The rule that is broken; `key` for a record that is there twice. */
  code: string;
  /** What the rule is broken for. */
  ref: string;
  ar: string;
  en: string;
}

/** The faults that one list has and an earlier one had not. */
export function newFaults(before: readonly Fault[], after: readonly Fault[]): Fault[] {
  const known = new Set(before.map((fault) => `${fault.code} ${fault.ref}`));
  return after.filter((fault) => !known.has(`${fault.code} ${fault.ref}`));
}

/** What is unsound in a company's books: every rule, asked for every key of the whole document. */
export const checkBooks = (d: CompanyData): Fault[] =>
  withSettings(d.settings, () => {
    const books = booksOf(d);
    const faults = repeatedRecords(d);
    for (const [code, { touches, check }] of BOOK_RULES) {
      const keys = new Set<string>();
      readAll(touches, d, (key) => keys.add(key));
      for (const ref of keys) {
        const wrong = check(ref, books);
        if (wrong) faults.push({ code, ref, ar: wrong.ar, en: wrong.en });
      }
    }
    return faults;
  });

/** Rules find records by their keys, so they cannot tell when one is there twice. */
function repeatedRecords(d: CompanyData): Fault[] {
  return COLLECTIONS.flatMap(({ name, key }) => {
    const keys = listOf<AnyRecord>(d, name).map((record) => String(record[key] ?? ''));
    const seen = new Set<string>();
    const repeated = new Set(keys).size === keys.length ? [] : keys.filter((id) => seen.size === seen.add(id).size);
    return repeated.map((id) => ({ code: 'key', ref: `${name} ${id}`, ar: `سجل مكرر: ${id}`, en: `Duplicate record: ${id}` }));
  });
}
