import { type Books, type ByList, type Change, readerOf, withChanges, withSettings } from './books.ts';

/**
 * The rules that compare records with each other: an invoice is not paid twice, stock does not fall below
 * zero. Operations refuse the same in the page; the server asks again after it has merged the work of several
 * people. Each rule is written once and asked only about what a change touches.
 */
export interface BookRule {
  /** The keys that a record puts into question when it comes, changes or goes: an allocation its invoice, a move its item. */
  touches: ByList<string>;
  /** What is wrong with a key, if anything. */
  check(key: string, books: Books): Wrong | undefined;
}

export interface Wrong {
  ar: string;
  en: string;
  /** How far it is beyond what is allowed. What is in the books already blocks no new work unless that grows. */
  by?: number;
}

const rules = new Map<string, BookRule>();

export function addBookRule(name: string, rule: BookRule): void {
  if (rules.has(name)) throw new Error(`The rule "${name}" is already there`);
  rules.set(name, rule);
}
export const BOOK_RULES: ReadonlyMap<string, BookRule> = rules;

/** A broken rule, with the changes that touch what it is about. */
export interface Broken extends Wrong {
  rule: string;
  key: string;
  changes: Change[];
}

/** The rules that the books keep now and would break after the changes. */
export const judge = (books: Books, changes: readonly Change[]): Broken[] =>
  withSettings(books.settings, () => brokenBy(books, changes));

function brokenBy(books: Books, changes: readonly Change[]): Broken[] {
  const after = withChanges(books, changes);
  const broken: Broken[] = [];
  for (const [name, { touches, check }] of BOOK_RULES) {
    const touched = new Map<string, Set<Change>>();
    for (const change of changes) {
      for (const record of [change.was, change.is]) {
        if (!record) continue;
        for (const key of readerOf(touches, change.list)?.(record as never) ?? []) {
          const causes = touched.get(key) ?? new Set();
          touched.set(key, causes.add(change));
        }
      }
    }
    for (const [key, causes] of touched) {
      const wrong = check(key, after);
      if (!wrong) continue;
      const before = check(key, books);
      if (before && !((wrong.by ?? 0) > (before.by ?? 0))) continue;
      broken.push({ ...wrong, rule: name, key, changes: [...causes] });
    }
  }
  return broken;
}
