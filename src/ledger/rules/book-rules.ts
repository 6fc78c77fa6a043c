import { type Books, type ByList, type Change, readersIn, withChanges, withSettings } from '../books.ts';

/**
 * Rules between records: an invoice can't be paid twice, stock can't fall below zero. Operations on the page check the
 * same. The server checks again after merging the changes of several users, but only the keys that a change affects.
 */
export interface BookRule {
  /** The keys to check when a record is added, changed or deleted: for a receipt, the invoices that it pays. */
  touches: ByList<string>;
  /** The fault of a key, if there is one. */
  check(key: string, books: Books): Wrong | undefined;
  /**
   * For limits that later events may exceed: an employee was paid, and then the settlement is cancelled. Changes are
   * checked, but not whole documents.
   */
  changesOnly?: true;
  /** For limits that a document has kept while it was posted, also when it was cancelled before it reached the server. */
  whilePosted?: true;
}

export interface Wrong {
  ar: string;
  en: string;
  /** By how much the limit is exceeded. An existing fault is accepted as long as a change doesn't increase this. */
  by?: number;
}

const rules = new Map<string, BookRule>();

export function addBookRule(name: string, rule: BookRule): void {
  if (rules.has(name)) throw new Error(`The rule "${name}" is already there`);
  rules.set(name, rule);
}
export const BOOK_RULES: ReadonlyMap<string, BookRule> = rules;

const touchesOf = readersIn(rules, ({ touches }) => touches);

/** A broken rule, with the changes that touch its key. */
export interface Broken extends Wrong {
  rule: string;
  key: string;
  changes: Change[];
}

/** The rules that the changes would break. */
export const judge = (books: Books, changes: readonly Change[]): Broken[] =>
  checksFor(books, changes).flatMap((check) => check() ?? []);

/** A check for each rule and key that the changes touch. It returns the rule if they would break it. */
export const checksFor = (
  books: Books,
  changes: readonly Change[],
  isAsked: (rule: BookRule) => boolean = () => true,
): (() => Broken | undefined)[] =>
  withSettings(books.settings, () => {
    const later = withChanges(books, changes);
    /** For each rule, the keys that the changes touch. */
    const touched = new Map<string, Map<string, Set<Change>>>();
    for (const change of changes) {
      for (const record of [change.before, change.after]) {
        for (const [rule, read] of record ? touchesOf(change.list) : []) {
          const keys = touched.get(rule) ?? new Map<string, Set<Change>>();
          touched.set(rule, keys);
          for (const key of read(record as never)) keys.set(key, (keys.get(key) ?? new Set()).add(change));
        }
      }
    }
    const checks: (() => Broken | undefined)[] = [];
    for (const [name, rule] of BOOK_RULES) {
      if (!isAsked(rule)) continue;
      const { check } = rule;
      for (const [key, causes] of touched.get(name) ?? []) {
        checks.push(() => {
          const wrong = withSettings(books.settings, () => check(key, later));
          const earlier = wrong && withSettings(books.settings, () => check(key, books));
          if (!wrong || (earlier && !((wrong.by ?? 0) > (earlier.by ?? 0)))) return undefined;
          return { ...wrong, rule: name, key, changes: [...causes] };
        });
      }
    }
    return checks;
  });
