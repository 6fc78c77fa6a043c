import type { Changeset, RecordChange } from '../../src/cloud/merging/changesets.rules.ts';
import { type Renumbering, renumber } from '../../src/cloud/merging/numbers.rules.ts';
import { type Books, type Change, withChanges, withSettings } from '../../src/ledger/books.ts';
import type { CompanySettings, NumberSeq } from '../../src/ledger/records.ts';
import { BOOK_RULES, type BookRule, type Broken, judge } from '../../src/ledger/rules/book-rules.ts';
import { misshapen } from '../forms/index.ts';
import { Refusal, refusalOf } from '../refusals.ts';
import type { Writer } from '../rules/rights.ts';
import { checkTrail, correctTimes } from '../rules/trail-rules.ts';
import { permitted, type Refused, refusedChange } from '../rules/upload-rules.ts';
import { asStored } from './record-rows.ts';
import type { StoredBooks } from './stored-books.ts';

/** Everything that is asked of a change before it is stored: form, rights, numbers, and the rules between records. */

/** Refuses an upload because of some of its parts, and names these. */
export function refuse(refused: readonly Refused[], code?: 'conflict'): void {
  const [first] = refused;
  if (!first) return;
  const { status } = refusalOf(first.error) as Refusal;
  const named = refused.map(({ c, id, error: { ar, en } }) => ({ c, id, ar, en }));
  throw new Refusal(status, first.error.ar, first.error.en, { ...(code && { code }), refused: named });
}

/** The settings that a change brings; nothing when it leaves them alone. */
export const newSettings = ({ members }: Changeset): CompanySettings | undefined =>
  members.find(({ name }) => name === 'settings')?.after as CompanySettings | undefined;

const booksAfter = (books: Books, changes: Changeset): Books => ({
  ...withChanges(books, changes.records as Change[]),
  settings: newSettings(changes) ?? books.settings,
});

const undone = (changes: readonly RecordChange[]): Change[] =>
  changes.map(({ list, before, after }) => ({ list, before: after, after: before }) as Change);

/**
 * Of the changes that break a rule together, the newest without which it holds: when the stock is enough for two of
 * three deliveries, one is refused.
 */
function culprits(booksBefore: Books, booksAfter: Books, { rule, key, by = 0, changes }: Broken): RecordChange[] {
  const { check } = BOOK_RULES.get(rule) as BookRule;
  const fault = check(key, booksBefore);
  const causes = changes as RecordChange[];
  const holdsWithout = (count: number): boolean => {
    const wrong = check(key, withChanges(booksAfter, undone(causes.slice(-count))));
    return !wrong || (!!fault && (wrong.by ?? by) <= (fault.by ?? 0));
  };
  // An upload can have thousands of them: not every number is tried.
  let [tooFew, enough] = [0, 1];
  while (enough < causes.length && !holdsWithout(enough)) [tooFew, enough] = [enough, Math.min(2 * enough, causes.length)];
  while (enough - tooFew > 1) {
    const middle = (tooFew + enough) >> 1;
    if (holdsWithout(middle)) enough = middle;
    else tooFew = middle;
  }
  return causes.slice(-enough);
}

function brokenRules(books: Books, { records }: Changeset): Refused[] {
  const broken = judge(books, records as Change[]);
  if (!broken.length) return [];
  const refused = withSettings(books.settings, () => {
    const changed = withChanges(books, records as Change[]);
    return broken.flatMap((one) =>
      culprits(books, changed, one).map((change) => refusedChange(change, new Refusal(422, one.ar, one.en))),
    );
  });
  // Several rules may name the same record: the first reason counts.
  return [...new Map(refused.toReversed().map((record) => [`${record.c} ${record.id}`, record])).values()].reverse();
}

export interface Judged {
  /** What is to be stored. */
  changes: Changeset;
  seq: NumberSeq;
  renum: Renumbering[];
}

/** Judges what the server has done in the books itself. */
export async function judgeOwn(books: StoredBooks, changes: Changeset): Promise<Judged> {
  refuse(misshapen(changes));
  const judged = await books.ask(() => renumber(changes, books, (books.member('seq') ?? {}) as NumberSeq));
  refuse(await books.ask(() => brokenRules(books, judged.changes)));
  return judged;
}

/** Judges what a page has done, which may take rights that its user lacks. */
export async function judgeUpload(books: StoredBooks, changes: Changeset, writer: Writer): Promise<Judged> {
  refuse(misshapen(changes));
  // What the later steps need is loaded together with what the rights need.
  for (const step of [
    () => renumber(changes, books, {}),
    () => judge(books, changes.records as Change[]),
    () => asStored(books, changes),
  ])
    books.expect(step);
  const allowed = await books.ask(() => permitted(changes, books, booksAfter(books, changes), writer));
  refuse(allowed.refused);
  await books.ask(() => checkTrail(allowed.changes, books, writer));
  return judgeOwn(books, correctTimes(allowed.changes));
}

/** The books before and after, for rules of modules. */
export const beforeAndAfter = (books: StoredBooks, changes: Changeset): { booksBefore: Books; booksAfter: Books } => ({
  booksBefore: books,
  booksAfter: booksAfter(books, changes),
});
