import type { Changeset, RecordChange } from '../../src/cloud/merging/changesets.rules.ts';
import { type Renumbering, renumber } from '../../src/cloud/merging/numbers.rules.ts';
import { type Books, type Change, withChanges, withSettings } from '../../src/ledger/books.ts';
import type { CompanySettings, NumberSeq } from '../../src/ledger/records.ts';
import { BOOK_RULES, type BookRule, type Broken, checksFor, judge } from '../../src/ledger/rules/book-rules.ts';
import { misshapen } from '../forms/index.ts';
import { Refusal, refusalOf } from '../refusals.ts';
import { inTwoSteps } from '../rules/cancelled-documents.ts';
import { rightsOf, type Writer, withoutCompletions } from '../rules/rights.ts';
import { checkTrail, withWholeTrail } from '../rules/trail-rules.ts';
import { notPermitted, type Refused, refusedChange } from '../rules/upload-rules.ts';
import { recost } from './costs.ts';
import { asStored, type Written } from './record-rows.ts';
import { recountSales } from './sale-amounts.ts';
import type { StoredBooks } from './stored-books.ts';

/** Checks a change before it is stored: the form of its records, rights, numbers, and the rules between records. */

/** Throws a refusal that names the refused records, if there are any. */
export function refuse(refused: readonly Refused[], code?: 'conflict'): void {
  const [first] = refused;
  if (!first) return;
  const { status } = refusalOf(first.error) as Refusal;
  const named = refused.map(({ c, id, error: { ar, en } }) => ({ c, id, ar, en }));
  throw new Refusal(status, first.error.ar, first.error.en, { ...(code && { code }), refused: named });
}

/** The new settings; undefined if they haven't changed. */
export const newSettings = ({ members }: Changeset): CompanySettings | undefined =>
  members.find(({ name }) => name === 'settings')?.after as CompanySettings | undefined;

const booksAfter = (books: Books, changes: Changeset): Books => ({
  ...withChanges(books, changes.records as Change[]),
  settings: newSettings(changes) ?? books.settings,
});

const reversed = (changes: readonly RecordChange[]): Change[] =>
  changes.map(({ list, before, after }) => ({ list, before: after, after: before }) as Change);

/**
 * Finds the changes to refuse when several break a rule together: only as many of the newest ones as necessary. If the
 * stock is enough for two of three deliveries, only the last delivery is refused.
 */
function culprits(booksBefore: Books, booksAfter: Books, { rule, key, by = 0, changes }: Broken): RecordChange[] {
  const { check } = BOOK_RULES.get(rule) as BookRule;
  const earlierFault = check(key, booksBefore);
  const causes = changes as RecordChange[];
  const holdsWithout = (count: number): boolean => {
    const fault = check(key, withChanges(booksAfter, reversed(causes.slice(-count))));
    return !fault || (!!earlierFault && (fault.by ?? by) <= (earlierFault.by ?? 0));
  };
  // Binary search, as an upload can have thousands of changes.
  let [tooFew, enough] = [0, 1];
  while (enough < causes.length && !holdsWithout(enough)) [tooFew, enough] = [enough, Math.min(2 * enough, causes.length)];
  while (enough - tooFew > 1) {
    const middle = (tooFew + enough) >> 1;
    if (holdsWithout(middle)) enough = middle;
    else tooFew = middle;
  }
  return causes.slice(-enough);
}

async function brokenRules(books: StoredBooks, { records }: Changeset): Promise<Refused[]> {
  const checks = await books.ask(() => checksFor(books, records as Change[]));
  const broken = (await books.askEach(checks)).filter((rule) => rule !== undefined);
  if (!broken.length) return [];
  const changed = withChanges(books, records as Change[]);
  const refused = new Map<RecordChange, Refused>();
  for (const rule of broken) {
    // Without the records that are refused already, it may hold. The page sends the others again.
    if ((rule.changes as RecordChange[]).some((change) => refused.has(change))) continue;
    const { ar, en } = rule;
    for (const change of await books.ask(() => withSettings(books.settings, () => culprits(books, changed, rule))))
      refused.set(change, refusedChange(change, new Refusal(422, ar, en)));
  }
  return [...refused.values()];
}

/**
 * The documents that have exceeded a limit while they were posted. Other changes may have come later: of two payments of one
 * bill, the first was cancelled before the second was posted. So each document is judged without those that exceed the limit
 * further.
 */
function exceeding(books: Books, { rule, key, by = 0, changes }: Broken, documents: ReadonlySet<RecordChange>): RecordChange[] {
  const { check } = BOOK_RULES.get(rule) as BookRule;
  const causes = changes as RecordChange[];
  const later = new Set(
    causes.filter((change) => {
      const fault = check(key, withChanges(books, reversed([change])));
      return !fault || (fault.by ?? 0) < by;
    }),
  );
  const earlier = withChanges(books, reversed([...later]));
  const isOver = (change: RecordChange): boolean =>
    !!check(key, later.has(change) ? withChanges(earlier, [change as Change]) : earlier);
  return causes.filter((change) => documents.has(change) && isOver(change));
}

/** Checks documents that arrive cancelled as if the page had uploaded them posted, and then cancelled them. */
async function judgeCancelled(books: StoredBooks, changes: Changeset, writer: Writer): Promise<void> {
  const steps = inTwoSteps(changes.records);
  if (!steps) return;
  const { first, posted, cancellations } = steps;
  const between = (): Books => booksAfter(books, { ...changes, records: first });
  const check = (records: RecordChange[], from: Books, to: Books): Refused[] =>
    notPermitted({ ...changes, records, members: [] }, from, to, writer, () => books.moves());
  const approvals = changes.records.filter(({ list }) => list === 'requests');
  refuse(await books.ask(() => check([...posted, ...approvals], books, between())));
  refuse(await books.ask(() => check(cancellations, between(), booksAfter(books, changes))));

  const limits = await books.ask(() => checksFor(books, first as Change[], ({ whilePosted }) => !!whilePosted));
  const broken = (await books.askEach(limits)).filter((rule) => rule !== undefined);
  for (const rule of broken) {
    const refused = await books.ask(() => withSettings(books.settings, () => exceeding(between(), rule, posted)));
    refuse(refused.map((change) => refusedChange(change, new Refusal(422, rule.ar, rule.en))));
  }
}

export interface Judged {
  /** The changes to store. */
  changes: Changeset;
  seq: NumberSeq;
  renum: Renumbering[];
  written: Written;
}

/** Adapts changes to what others have stored: taken numbers, codes of accounts, the cost of goods, amounts of sales. */
async function adapt(books: StoredBooks, changes: Changeset): Promise<Omit<Judged, 'written'>> {
  const renumbered = await books.ask(() => renumber(changes, books, (books.member('seq') ?? {}) as NumberSeq));
  const recosted = await books.ask(() => recost(renumbered.changes, books, () => books.moves()));
  return { ...renumbered, changes: await books.ask(() => recountSales(recosted, books)) };
}

/** Checks the rules between records. Nothing changes what is stored after that. */
async function judgeLast(books: StoredBooks, adapted: Omit<Judged, 'written'>): Promise<Judged> {
  refuse(await brokenRules(books, adapted.changes));
  return { ...adapted, written: await books.ask(() => asStored(books, adapted.changes, adapted.seq)) };
}

/** Checks changes that the server has made itself, which need no rights. */
export async function judgeOwn(books: StoredBooks, changes: Changeset): Promise<Judged> {
  refuse(await books.ask(() => misshapen(changes, books)));
  return judgeLast(books, await adapt(books, changes));
}

/**
 * Checks the changes of an upload, including the rights of its user. First the changes become what will be stored: the
 * checks see them as they are then, and the books without anything that was left out.
 */
export async function judgeUpload(books: StoredBooks, sent: Changeset, writer: Writer): Promise<Judged> {
  refuse(await books.ask(() => misshapen(sent, books)));
  // Load the data for all later steps together with the data for the first one.
  for (const step of [
    () => renumber(sent, books, {}),
    () => recost(sent, books, () => books.moves()),
    () => recountSales(sent, books),
    () => notPermitted(sent, books, booksAfter(books, sent), writer, () => books.moves()),
    () => judge(books, sent.records as Change[]),
    () => asStored(books, sent, sent.seq),
  ])
    books.expect(step);
  const rights = rightsOf(writer);
  const kept = await books.ask(() => withoutCompletions(sent, books, booksAfter(books, sent), rights));
  const adapted = await adapt(books, kept);
  const changes = withWholeTrail(adapted.changes, writer);
  refuse(await books.ask(() => notPermitted(changes, books, booksAfter(books, changes), writer, () => books.moves())));
  await judgeCancelled(books, changes, writer);
  await books.ask(() => checkTrail(changes, books, writer));
  return judgeLast(books, { ...adapted, changes });
}
