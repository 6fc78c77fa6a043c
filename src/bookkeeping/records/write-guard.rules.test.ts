/*
 * Checks the write guard of the bookkeeping records from both sides: what a client's user may
 * change, what the accountant may, and which refusal each forbidden change meets. The fixtures are
 * one valid record of each sort, and the cases vary them by a member or two so that a single rule
 * decides. `refusal` turns a guard call into the English text of its error, or undefined when the
 * change is accepted. Single records, attached files and whole documents are tested in turn.
 */
import { describe, expect, test } from 'vitest';
import type { CompanyData } from '../../kernel/state.ts';
import type { Attachment } from '../../output/attachments/attachments.rules.ts';
import * as BK from '../bk.rules.ts';

const at = '2025-07-01T08:00:00.000Z';
const user = { username: 'ali', ar: 'علي', en: 'Ali' };
const client: BK.BkGuardContext = { svc: false, bk: true, canAct: true, user };
/**
 * The names are empty because the guard compares only the username of the service's people; a
 * client's user must also match one of the two names.
 */
const accountant: BK.BkGuardContext = { svc: true, bk: true, canAct: true, user: { username: 'sara', ar: '', en: '' } };
const viewer = { ...client, canAct: false };

const stamp = { by: 'ali', name: 'Ali', at };
/**
 * Carries the English name, while `message` carries the Arabic one: both count as the user's own.
 */
const paper = { id: 'BD1', at, by: 'ali', byName: 'Ali', kind: 'bank', ym: '2025-06', note: '', status: 'new', side: 'c' };
const asked = { ...paper, status: 'query', staffNote: 'Which bank?' };
const message = { id: 'BM1', at, by: 'ali', byName: 'علي', text: 'Hello', side: 'c' };
const answer = { ...message, id: 'BM2', by: 'sara', side: 's' };
const close = { id: 'CL-2025-06', ym: '2025-06', sent: stamp };
const report = { id: 'BR1', ym: '2025-06', title: 'June', by: 'sara', name: '', at };

/**
 * No `before` means a creation, no `after` a deletion, and no `refusal` that the change must pass.
 */
type Case = [what: string, list: string, before: object | undefined, after: object | undefined, refusal?: string];

const STAFF = 'Only the service accountant can do this';
const AUTHOR = 'You cannot write in the name of another user';

function refusal(work: () => void): string | undefined {
  try {
    work();
    return undefined;
  } catch (error) {
    return (error as BK.Err).en;
  }
}

describe("a client's user", () => {
  // The order of the guard's checks decides which refusal appears. A document in work that keeps
  // its status fails at once, because a client may only write `new`; taken back to `new`, it
  // passes that check and meets the one on the earlier status. The author is checked last, so the
  // `AUTHOR` cases are otherwise permitted changes. An empty `ref` or an empty `steps` is refused
  // too, since the presence of the member counts and not its content.
  test.each<Case>([
    ['sends a document', 'bkDocs', undefined, paper],
    ['sends one for somebody else', 'bkDocs', undefined, { ...paper, by: 'omar' }, AUTHOR],
    ['sends one under another name', 'bkDocs', undefined, { ...paper, byName: 'Omar' }, AUTHOR],
    ['sends one with an empty reference', 'bkDocs', undefined, { ...paper, ref: '' }, STAFF],
    ['sends one as the service', 'bkDocs', undefined, { ...paper, side: 's' }, STAFF],
    ['answers a question', 'bkDocs', asked, { ...asked, status: 'new', note: 'The second' }],
    ['clears the question', 'bkDocs', asked, { ...asked, status: 'new', staffNote: '' }, STAFF],
    ['changes the sender', 'bkDocs', paper, { ...paper, by: 'omar' }, STAFF],
    ['changes a document in work', 'bkDocs', { ...paper, status: 'work' }, { ...paper, status: 'work', note: 'x' }, STAFF],
    [
      'takes a document in work back',
      'bkDocs',
      { ...paper, status: 'work' },
      paper,
      'The accountant is working on this document; it cannot be changed',
    ],
    ['withdraws a document', 'bkDocs', paper, undefined],
    ['withdraws one in question', 'bkDocs', asked, undefined, 'A document the accountant has started on cannot be deleted'],
    ['writes a message', 'bkMsgs', undefined, message],
    ['writes one as the service', 'bkMsgs', undefined, { ...message, side: 's' }, STAFF],
    ['writes one as the accountant', 'bkMsgs', undefined, { ...message, by: 'sara' }, AUTHOR],
    ['marks an answer as seen', 'bkMsgs', answer, { ...answer, seen: true }],
    ['marks an own message as seen', 'bkMsgs', message, { ...message, seen: true }, STAFF],
    ['rewrites an answer', 'bkMsgs', answer, { ...answer, text: 'Yes', seen: true }, STAFF],
    ['deletes a message', 'bkMsgs', message, undefined, STAFF],
    ['has sent all documents', 'bkClose', undefined, close],
    ['lets another confirm it', 'bkClose', undefined, { ...close, sent: { ...stamp, by: 'omar' } }, AUTHOR],
    ['confirms a step', 'bkClose', undefined, { ...close, steps: {} }, STAFF],
    ['confirms a month that there is not', 'bkClose', undefined, { id: 'CL-2025-13', ym: '2025-13', sent: stamp }, STAFF],
    ['takes the confirmation back', 'bkClose', close, { id: close.id, ym: close.ym }, STAFF],
    ['acknowledges a report', 'bkReports', report, { ...report, ack: stamp }],
    ['acknowledges it for another', 'bkReports', report, { ...report, ack: { ...stamp, by: 'omar' } }, AUTHOR],
    ['edits the report as well', 'bkReports', report, { ...report, ack: stamp, title: 'July' }, STAFF],
    ['records a filing', 'bkFilings', undefined, { id: 'vat-2025-Q1' }, STAFF],
  ])('%s', (_what, list, before, after, expected) => {
    expect(refusal(() => BK.guardOp(list, before, after, client))).toBe(expected);
  });

  // Both changes would pass for `client`, so the refusals come from `canAct` and `bk` alone.
  test('does nothing without the right to create, and nothing without a package', () => {
    expect(refusal(() => BK.guardOp('bkMsgs', answer, { ...answer, seen: true }, viewer))).toBe('Your access is view only');
    expect(refusal(() => BK.guardOp('bkMsgs', undefined, message, { ...client, bk: false }))).toMatch('not active');
  });
});

// The author is checked when a document or message is created, not when it is changed; that is why
// the accountant may finish a paper sent by `ali` but not write a message as `ali`.
test('the accountant does everything, in the own name', () => {
  const done = { ...paper, status: 'done', ref: 'JV-1', doneBy: 'sara' };
  expect(refusal(() => BK.guardOp('bkDocs', paper, done, accountant))).toBeUndefined();
  expect(refusal(() => BK.guardOp('bkMsgs', undefined, answer, accountant))).toBeUndefined();
  expect(refusal(() => BK.guardOp('bkMsgs', undefined, message, accountant))).toBe(AUTHOR);
  // The client's own `sent` stamp stays in the record. Only stamps that differ from the earlier
  // record are checked, so it doesn't stand in the accountant's way; the new stamp under `docs`
  // does when it names `ali`.
  const confirmed = (by: string) => ({ ...close, steps: { docs: { ...stamp, by } } });
  expect(refusal(() => BK.guardOp('bkClose', close, confirmed('sara'), accountant))).toBeUndefined();
  expect(refusal(() => BK.guardOp('bkClose', close, confirmed('ali'), accountant))).toBe(AUTHOR);
});

test("a client's user adds and takes back files only while the accountant has not started on the document", () => {
  const file = (k: string): Attachment => ({ id: 'A1', k, ref: 'BD1' }) as Attachment;
  // The status belongs to the document that the file hangs on. It matters for `bkdoc` files alone:
  // a `bill` passes even with a document in work, and a `bkrep` is refused even with a new one.
  const take = (k: string, status: string, context = client) =>
    refusal(() => BK.guardFile(file(k), undefined, { ...paper, status } as BK.BkDoc, context));
  expect([take('bkdoc', 'new'), take('bkdoc', 'query'), take('bill', 'work')]).toEqual([undefined, undefined, undefined]);
  expect([take('bkdoc', 'done'), take('bkrep', 'new')]).toEqual([expect.stringContaining('is working on'), STAFF]);
  expect(take('bkrep', 'new', accountant)).toBeUndefined();
  // Turning a report's file into a bill's would take it away from the report, so the kind before
  // the change counts as well as the kind after it.
  expect(refusal(() => BK.guardFile(file('bkrep'), file('bill'), undefined, client))).toBe(STAFF);
  const add = (k: string, document?: object) =>
    refusal(() => BK.guardFile(undefined, file(k), document as BK.BkDoc | undefined, client));
  // A `bkdoc` file without a known document is accepted, which lets a file be added before its
  // document is there.
  expect([add('bkdoc'), add('bkdoc', paper), add('bill')]).toEqual([undefined, undefined, undefined]);
  expect([add('bkdoc', { ...paper, status: 'work' }), add('bkfile')]).toEqual([expect.stringContaining('is working on'), STAFF]);
});

test('a record has at most 20,000 characters', () => {
  // Builds a record whose whole JSON text has the given length: the length without text is
  // subtracted, and each `x` adds one character. The limit therefore covers the member names and
  // ids too, not just the message.
  const long = (length: number) => {
    const empty = { ...answer, text: '' };
    return { ...empty, text: 'x'.repeat(length - JSON.stringify(empty).length) };
  };
  expect(refusal(() => BK.guardOp('bkMsgs', undefined, long(20_000), accountant))).toBeUndefined();
  // The accountant is used here because the size is checked before the service's people are let
  // through.
  expect(refusal(() => BK.guardOp('bkMsgs', undefined, long(20_001), accountant))).toBe('Invalid record');
});

describe('whole documents', () => {
  const doc = (members: object): CompanyData => members as CompanyData;
  const check = (before: object, after: object, context = client) => refusal(() => BK.checkDoc(doc(before), doc(after), context));

  test('nobody wipes the thread or puts another record in its place', () => {
    const thread = { bkMsgs: [message, answer] };
    // Records are matched by id, so a new order is no change.
    expect(check(thread, { bkMsgs: [answer, message] })).toBeUndefined();
    // The first five values lose at least one message, which counts as a deletion. The last keeps
    // both but adds a second record with the id of `answer`; it is compared with the stored answer
    // and refused as a rewrite.
    for (const bkMsgs of [[], undefined, {}, null, [message], [message, answer, { ...answer, text: 'No' }]])
      expect(check(thread, { bkMsgs })).toBe(STAFF);
  });

  test('a list that is new is guarded as well, and so are the settings', () => {
    expect(check({}, { bkMsgs: [message] })).toBeUndefined();
    expect(check({}, { bkFilings: [{ id: 'vat-2025-Q1' }] })).toBe(STAFF);
    expect(check({}, { bkSet: { vatFreq: 'm' } })).toBe(STAFF);
  });

  test('the accountant restores a backup with the messages of others', () => {
    // `message` is by `ali`, which `guardOp` would refuse to the accountant; for the service's
    // people `checkDoc` skips the check of authors.
    expect(check({}, { bkMsgs: [message, answer], bkSet: {} }, accountant)).toBeUndefined();
  });
});
