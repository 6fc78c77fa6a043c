import { listOf } from '../../kernel/state.ts';
import { completed } from '../../kernel/steps.ts';
import { type AnyRecord, booksOf, readAll, withSettings } from '../books.ts';
import { COLLECTIONS } from '../posting/collections.ts';
import type { CompanyData } from '../records.ts';
import { BOOK_RULES } from './book-rules.ts';
import './rules.ts';

/** A fault in a company's books. */
export interface Fault {
  /** The name of the broken rule; `key` for a record that occurs twice. */
  code: string;
  /** The key for which it is broken. */
  ref: string;
  ar: string;
  en: string;
}

/** Checks every rule for every key in a company's books. It can be interrupted between two keys. */
export function* findFaults(d: CompanyData): Generator<void, Fault[]> {
  const books = booksOf(d);
  const faults = repeatedRecords(d);
  for (const [code, { touches, check, changesOnly }] of BOOK_RULES) {
    if (changesOnly) continue;
    const keys = new Set<string>();
    withSettings(d.settings, () => readAll(touches, d, (key) => keys.add(key)));
    for (const ref of keys) {
      yield;
      const wrong = withSettings(d.settings, () => check(ref, books));
      if (wrong) faults.push({ code, ref, ar: wrong.ar, en: wrong.en });
    }
  }
  return faults;
}

/** All faults in a company's books. */
export const checkBooks = (d: CompanyData): Fault[] => completed(findFaults(d));

/** Duplicate records. Rules look records up by key and so can't see them. */
function repeatedRecords(d: CompanyData): Fault[] {
  return COLLECTIONS.flatMap(({ name, key }) => {
    const keys = listOf<AnyRecord>(d, name).map((record) => String(record[key] ?? ''));
    const seen = new Set<string>();
    const repeated = new Set(keys).size === keys.length ? [] : keys.filter((id) => seen.size === seen.add(id).size);
    return repeated.map((id) => ({ code: 'key', ref: `${name} ${id}`, ar: `سجل مكرر: ${id}`, en: `Duplicate record: ${id}` }));
  });
}
