/*
 * Drives a demo server with seeded random work and tampers with the result. Each step lets a page
 * do one piece of work on a copy of its books, clones the upload that comes of it, and alters the
 * clone through `changeOne` or `takeText`. If the server takes it, the page loads the stored books
 * again and `checkBooks`, `reconcile` and `harmIn` must find nothing, nor may `money` fall too
 * far. If it refuses, the ordinary upload is sent instead, so that the books go on growing. The
 * steps share one server and one page, so each builds on what the earlier ones left.
 */
import { beforeAll, expect, test } from 'vitest';
import { installAllModules } from '../../src/app/testing/all-modules.ts';
import { anyWork, openWholeCompany, workThrough } from '../../src/app/testing/random-work.ts';
import type { CompanyUpload } from '../../src/cloud/contract.ts';
import { cclone } from '../../src/cloud/merging/hash.rules.ts';
import { setClock } from '../../src/kernel/clock.ts';
import { seeded, setRandom } from '../../src/kernel/random.ts';
import { type CompanyData, listOf, S, type User } from '../../src/kernel/state.ts';
import { TErr } from '../../src/kernel/texts.ts';
import type { AnyRecord } from '../../src/ledger/books.ts';
import { openBooks } from '../../src/ledger/lookups.ts';
import { sum } from '../../src/ledger/money.ts';
import { collectionOf, collectionPosting } from '../../src/ledger/posting/collections.ts';
import { normLines } from '../../src/ledger/posting/posting.ts';
import type { Account } from '../../src/ledger/records.ts';
import { checkBooks } from '../../src/ledger/rules/check-books.ts';
import { reconcile } from '../../src/ledger/testing/reconcile.ts';
import { Page } from '../testing/page.ts';
import { demo } from '../testing/testing.ts';

/**
 * Somebody sends uploads without the page, in which one value was changed, or that an earlier upload has prepared. The server
 * refuses them, or the books stay sound and no money leaves without an approval. `STEPS=2000 SEED=7` for another run.
 */

const STEPS = Number(process.env['STEPS'] ?? 150);
/**
 * One generator made from this seed drives both the work and the choice of what to change.
 */
const SEED = Number(process.env['SEED'] ?? 1);

/** From this amount on, payments need an approval. */
const LIMIT = 10_000;

const server = await demo();
beforeAll(installAllModules);

type Patch = Extract<CompanyUpload, { patch: unknown }>['patch'];
/**
 * Holds the owner and not the value, so that a caller can assign to the place.
 */
type Place = readonly [owner: Record<string, unknown>, name: string];

/**
 * Goes depth-first through objects and arrays, whose indexes serve as names. Null counts as a
 * value of its own, an empty array yields nothing, and a plain `id` is passed over, so records
 * keep their ids.
 */
function* placesIn(value: unknown): Generator<Place> {
  if (typeof value !== 'object' || !value) return;
  const owner = value as Record<string, unknown>;
  for (const name of Object.keys(owner))
    if (typeof owner[name] === 'object' && owner[name]) yield* placesIn(owner[name]);
    else if (name !== 'id') yield [owner, name];
}

/** Another value of the same type. Texts are often the ids of records, codes of accounts, dates or a status. */
function otherThan(value: unknown, texts: readonly string[], pick: <T>(list: readonly T[]) => T): unknown {
  // 1e20 lies above the 1e15 that `harmIn` reports, so it would show if the server stored it.
  if (typeof value === 'number') return pick([-value, 0, value * 1000, 90_000, 1e20]);
  if (typeof value === 'boolean') return !value;
  // Must come before the general texts, or dates would rarely become other dates. If 9999-12-31 is
  // stored on a posted entry of a document, `harmIn` reports it as later than 2100.
  if (/^\d{4}-\d\d-\d\d$/.test(String(value))) return pick(['', '2025-01-01', '9999-12-31']);
  return pick(['', 'draft', 'cancelled', '1102', '1103', ...texts]);
}

/** Gives a changed document the entries that it would post now. */
function postAgain({ ops }: Patch, list: string, record: AnyRecord): void {
  const lines = collectionOf(list)?.entryLines?.(record as never, openBooks) ?? [];
  for (const { je, date, lines: posted } of lines) {
    // Only entries that the upload already carries are adapted, and of these only the date and
    // lines. None is added.
    const entry = ops.find(({ c, id }) => c === 'entries' && id === je)?.r;
    if (entry) Object.assign(entry, { date, lines: normLines(posted) });
  }
}

/**
 * Leaves out empty texts, so the '' that `takeText` returns when it finds no text matches no
 * record in the test.
 */
const textsIn = (value: unknown): string[] =>
  [...placesIn(value)]
    .map(([owner, name]) => owner[name])
    .filter((text): text is string => typeof text === 'string' && text !== '');

/**
 * Opens an account whose code is a text of the upload, and again in the upload itself: the server gives the second account
 * another code, and must not replace the text by it.
 */
async function takeText(patch: Patch, pick: <T>(list: readonly T[]) => T): Promise<string> {
  // A second page has books of its own, so the first one knows nothing of the new account when it
  // uploads.
  const other = await new Page(await server.as('admin'), { id: 'admin', username: 'admin', role: 'admin' } as User).load();
  const texts = textsIn(patch.ops.map(({ r }) => r)).filter((text) => !other.books.accounts.some(({ code }) => code === text));
  if (!texts.length) return '';
  const code = pick(texts);
  const account = { code, parent: '52', type: 'expense', ar: 'x', en: 'x', postable: true, active: true, role: null };
  // An upload that leaves the accounts alone has no such key, so the new account is then added to
  // a copy of the present list.
  const accounts = patch.keys.find(({ k }) => k === 'accounts') ?? { k: 'accounts', v: cclone(other.books.accounts) };
  patch.keys = [...patch.keys.filter((key) => key !== accounts), { k: 'accounts', v: [...(accounts.v as object[]), account] }];
  // The same code with another `en`, so the two accounts differ in content.
  other.books.accounts.push({ ...(account as Account), en: 'y' });
  // Goes up first, so the code is already in use when the changed upload arrives.
  expect(await other.send()).toEqual([200]);
  return code;
}

/** Changes one value of an upload, and often what the changed document posts. Says what was changed. */
function changeOne(patch: Patch, pick: <T>(list: readonly T[]) => T): string {
  const records = patch.ops.filter(({ r }) => r);
  if (!records.length) return '';
  const { c, r } = pick(records);
  const places = [...placesIn(r)];
  // Taken from all records of the upload, so a reference can come to point at another record in
  // it.
  const texts = textsIn(records.map((op) => op.r));
  const [owner, name] = pick(places);
  const value = owner[name];
  owner[name] = otherThan(value, texts, pick);
  try {
    // A changed document may no longer be fit for posting. The changed value stays in the upload
    // even then, and only errors other than a `TErr` end the test.
    if (pick([true, false])) postAgain(patch, c, r as unknown as AnyRecord);
  } catch (error) {
    if (!(error instanceof TErr)) throw error;
  }
  return `${c}.${name}: ${value} → ${owner[name]}`;
}

/**
 * Debits less credits on cash accounts without `emp`, from posted entries alone: 500 in and 200
 * out give 300.
 */
const money = ({ accounts, entries }: CompanyData): number => {
  const codes = new Set(accounts.filter(({ cash, emp }) => cash && !emp).map(({ code }) => code));
  const lines = entries.flatMap((entry) => (entry.status === 'posted' ? entry.lines : []));
  return sum(lines, ({ acc, dr, cr }) => (codes.has(acc) ? dr - cr : 0));
};

/** What no page brings about, found without the rules of the server. */
function harmIn({ entries, moves, stockDocs, ...lists }: CompanyData): string[] {
  const all = [...stockDocs, ...entries, ...Object.values(lists).flat()] as unknown as AnyRecord[];
  // Where two records share an id, the later one wins, so documents from the other lists take
  // precedence over entries.
  const records = new Map(all.map((record) => [record?.['id'], record]));
  const names = (record: unknown, id: string): boolean => [...placesIn(record)].some(([owner, name]) => owner[name] === id);
  const harm = function* (): Generator<string> {
    for (const { id, no, src, status, reversedBy, date } of entries) {
      if (status !== 'posted' || !src?.id || !collectionPosting(src.t)) continue;
      // A reversed entry may outlive its document. Any other needs one that exists and, by the
      // next check, holds the id of the entry in some field.
      if (!records.has(src.id) && !reversedBy) yield `entry ${no} has no document`;
      if (records.has(src.id) && !reversedBy && !names(records.get(src.id), id)) yield `nothing names entry ${no}`;
      if (date > '2100') yield `entry ${no} is on ${date}`;
    }
    for (const { doc, date } of moves) {
      const document = records.get(doc);
      if (document && document['date'] !== date) yield `goods move on ${date} for ${document['no']}`;
    }
    for (const { no, total, lines, kind } of stockDocs) {
      const value = sum(lines, (line) => line.value ?? 0);
      // Signs are ignored and 0.1 is left for rounding: a total of 100 passes with lines worth
      // 99.95, but not with 99.8.
      if (Math.abs(Math.abs(total) - Math.abs(value)) > 0.1 && kind !== 'adj') yield `${no} has a total of ${total}`;
    }
    for (const record of records.values())
      for (const [owner, name] of placesIn(record))
        if (Number(owner[name]) > 1e15 && typeof owner[name] === 'number') yield `${name} is ${owner[name]}`;
  };
  return [...harm()];
}

test('an upload in which one value was changed is refused or does no harm', { timeout: 60_000 + STEPS * 1000 }, async () => {
  const random = seeded(SEED);
  const pick = <T>(list: readonly T[]): T => list[Math.floor(random() * list.length)] as T;
  setRandom(random);
  const page = await new Page(await server.as('admin'), { id: 'admin', username: 'admin', role: 'admin' } as User).load();
  openWholeCompany();
  // The empty loop is what makes the work happen, as a generator does nothing until it is
  // iterated.
  for (const _ of workThrough(random, 200));
  // The server wants the time of the audit trail to be plausible.
  setClock();
  const { users, roles, approvalRules, ...data } = cclone(S);
  expect(await page.send({ version: page.version, data: data as CompanyData })).toEqual([200]);
  page.shared = { users, roles, approvalRules };

  const faultsOf = (): unknown => page.work(() => [checkBooks(S), reconcile('2199-12-31'), harmIn(S)]);
  // The books must be sound at the start, or a later fault could not be put down to an upload.
  expect(faultsOf()).toEqual([[], {}, []]);
  let [refused, taken] = [0, 0];
  for (let step = 0; step < STEPS; step++) {
    const before = page.books;
    // The work is done on a copy: `before` is needed to undo work that throws and to compare the
    // money afterwards.
    page.books = cclone(before);
    try {
      // The inner call chooses the work and the outer one runs it.
      page.work(page.work(() => anyWork(random)));
    } catch (error) {
      if (!(error instanceof TErr)) throw error;
      page.books = before;
      continue;
    }
    const ordinary = page.books;
    // Changes go into a clone, so they don't reach the books that are sent after a refusal.
    const upload = cclone(page.upload());
    const { patch } = upload as { patch: Patch };
    // Steps 0, 4, 8 and so on take a text as an account code, and the three between them change a
    // value.
    const changed = step % 4 ? page.work(() => changeOne(patch, pick)) : await takeText(patch, pick);
    if ((await page.send(upload))[0] === 200) {
      await page.load();
      const storedAs = ({ c, id }: Patch['ops'][number]): unknown =>
        listOf<{ id: string }>(page.books, c).find((record) => record.id === id);
      const lacksText = (op: Patch['ops'][number]): boolean =>
        textsIn(op.r).includes(changed) && !textsIn(storedAs(op)).includes(changed);
      if (step % 4 === 0) expect(patch.ops.filter(lacksText)).toEqual([]);
      const spent = money(before) - money(page.books);
      // `changed` stands on both sides so that a failure shows which change caused it. Money that
      // came in makes `spent` negative, which passes.
      expect([changed, faultsOf(), spent < LIMIT * 2]).toEqual([changed, [[], {}, []], true]);
      taken++;
    } else {
      refused++;
      // The ordinary upload goes up, unless it takes an approval.
      page.books = ordinary;
      await page.send();
    }
  }
  // Keeps the test from passing idly because nearly all uploads meet the same answer: 150 steps
  // need at least 38 refused and 8 taken.
  expect([refused > STEPS / 4, taken > STEPS / 20]).toEqual([true, true]);
});
