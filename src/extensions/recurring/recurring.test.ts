/*
 * Runs the saving, running, editing and deleting of recurring entries against a real set of books
 * that is opened anew before each test. A template goes in through `saveRecurring`, `rcrRun` or
 * `runDue` turns its due dates into journal entries, and the tests then read the entries, the
 * template and the shared state `S`. The signed-in user and the clock are global too, so a test
 * sets them before the run that depends on them. Templates come back as the stored objects, which
 * is why a variable from before a run shows its results afterwards.
 */
import { beforeEach, expect, test } from 'vitest';
import { setClock } from '../../kernel/clock.ts';
import { S, setCURU, type User } from '../../kernel/state.ts';
import { booksOf } from '../../ledger/books.ts';
import { originOf } from '../../ledger/posting/document-entries.ts';
import { deleteDraft, saveJournalDraft } from '../../ledger/posting/posting.ts';
import type { JournalEntry } from '../../ledger/records.ts';
import { judge } from '../../ledger/rules/book-rules.ts';
import { checkBooks } from '../../ledger/rules/check-books.ts';
import { openCompany, refusal, refusedAfter } from '../../ledger/testing/testing.ts';
import { defaultRoles, defaultRules } from '../../tenancy/roles.rules.ts';
import { isRunning } from './recurring.rules.ts';
import {
  deleteRecurring,
  expectedEntries,
  hasChanged,
  type RecurringInput,
  rcr,
  rcrDue,
  rcrRun,
  reopenDate,
  runDue,
  saveRecurring,
} from './recurring.ts';

const signIn = (role: string): unknown => setCURU({ id: role, username: role, role } as User);
/**
 * Noon in local time, so the day read back from the clock is the one given.
 */
const onDay = (date: string): void => setClock(() => Date.parse(`${date}T12:00:00`));

// The clerk may create entries but lacks `gl.post`, the right that `make` asks for before it
// posts.
beforeEach(() => {
  openCompany((d) => {
    const clerk = { id: 'clerk', ar: '', en: 'Clerk', perms: ['gl.view', 'gl.create'] };
    Object.assign(d, { users: [], roles: [...defaultRoles(), clerk], approvalRules: defaultRules(), requests: [] });
  });
  signIn('admin');
});

/**
 * Debit and credit are separate parameters so that a test can make the lines unbalanced or leave
 * one at zero.
 */
const rent = (dr: number, cr: number): RecurringInput['lines'] => [
  { acc: '5203', note: 'Office', dr, cr: 0, proj: 'P1' },
  { acc: '1101', note: '', dr: 0, cr, proj: '' },
];

/**
 * Goes through `saveRecurring`, so the checks run and `day` is derived as in real use. A count of
 * 0 and an empty end both mean no limit. With an id, the fields a test doesn't name go back to
 * these defaults, `next` included.
 */
const template = (input: Partial<RecurringInput> = {}, id = '') =>
  saveRecurring(
    {
      memo: 'Rent',
      freq: 1,
      next: '2026-01-30',
      count: 0,
      end: '',
      eom: false,
      auto: true,
      closes: false,
      active: true,
      lines: rent(100, 100),
      ...input,
    },
    id,
  );

const datesOf = (input: Partial<RecurringInput>, upTo: string): string[] =>
  rcrRun(template(input), upTo).entries.map(({ date }) => date);

// The day is kept apart from the next date: from 30 January, 30 February is past the month's end
// and becomes the 28th, yet March gets the 30th again. With `eom`, saving already moves 30 January
// to the 31st.
test.each<[string, Partial<RecurringInput>, upTo: string, dates: string[]]>([
  ['on the 30th, or the end of February', {}, '2026-03-30', ['2026-01-30', '2026-02-28', '2026-03-30']],
  ['on the last day of the month', { eom: true }, '2026-03-31', ['2026-01-31', '2026-02-28', '2026-03-31']],
  ['every quarter', { freq: 3, next: '2026-05-31' }, '2026-11-30', ['2026-05-31', '2026-08-31', '2026-11-30']],
  ['until its count is reached', { count: 2 }, '2027-01-01', ['2026-01-30', '2026-02-28']],
  ['until its end date', { end: '2026-03-01' }, '2027-01-01', ['2026-01-30', '2026-02-28']],
  ['not while it is paused', { active: false }, '2027-01-01', []],
])('entries are made %s', (_name, input, upTo, dates) => {
  expect(datesOf(input, upTo)).toEqual(dates);
  expect(rcrDue(upTo)).toEqual([]);
});

test('an entry is posted with the lines of its template, and can be stored at the server', () => {
  const made = template();
  // A copy, because the run changes `S` in place and `originOf` needs the books from before the
  // entry.
  const before = booksOf(structuredClone(S));
  const [entry] = rcrRun(made, '2026-01-31').entries;
  expect(entry).toMatchObject({ status: 'posted', memo: 'Rent · Jan 2026', ref: 'RJ-001', src: { t: 'recur', id: made.id } });
  expect(entry?.lines).toMatchObject([
    { acc: '5203', dr: 100, proj: 'P1', note: 'Office' },
    { acc: '1101', cr: 100 },
  ]);
  expect(made).toMatchObject({ done: 1, last: '2026-01-30', next: '2026-02-28' });
  expect(entry && originOf(entry, before, booksOf(S))).toBe('manual');
  expect(checkBooks(S)).toEqual([]);
});

test('entries that close the year say so, also as drafts; those that may do so wait for the answer', () => {
  const closing = (auto: boolean, closes = true, closesNone = false) => {
    // Only the shape of `rent` is used here; accounts and amounts are replaced by 100 from 4101 to
    // 3103.
    const lines = rent(0, 0).map((line, at) => ({ ...line, acc: at ? '3103' : '4101', dr: at ? 0 : 100, cr: at ? 100 : 0 }));
    return rcrRun(template({ auto, closes, closesNone, freq: 12, next: '2025-12-31', lines }), '2026-01-31').entries;
  };
  expect([closing(true), closing(false)]).toMatchObject([[{ closes: '2025-12-31' }], [{ closes: '2025-12-31' }]]);
  // With neither `closes` nor `closesNone` the question is open, so even an automatic entry stays
  // a draft.
  expect(closing(true, false)).toMatchObject([{ status: 'draft' }]);
  // The template may say that it is none.
  expect(closing(true, false, true)).toMatchObject([{ status: 'posted', closes: false }]);
  expect(refusal(() => template({ closes: true }))).toContain('can close a year');
});

test('a run makes at most 36 entries of a template', () => {
  const old = template({ next: '2020-01-31' });
  // January 2020 to December 2022 makes 36 entries; the template stays due, and another run would
  // go on from there.
  expect([rcrRun(old).entries.length, old.next, rcrDue().length]).toEqual([36, '2023-01-31', 1]);
});

test('without the right to post, and without "post without review", entries are drafts', () => {
  signIn('clerk');
  template({ next: '2026-07-01' });
  signIn('admin');
  template({ next: '2026-07-01', auto: false });
  // Rights are read when the entry is made, so the user of the run counts, not the one who saved
  // the template.
  signIn('clerk');
  expect(runDue().entries.map(({ status, no }) => [status, no])).toEqual([
    ['draft', ''],
    ['draft', ''],
  ]);
});

test('an entry on what customers owe is a draft, which gets their names', () => {
  template({ lines: rent(100, 100).map((line) => (line.dr ? line : { ...line, acc: '1103' })) });
  expect(rcrRun(S.recurring[0] as never, '2026-01-31').entries).toMatchObject([{ status: 'draft' }]);
});

test('a refusal ends the run; what was made before stays, and the rest is still due', () => {
  // Saving doesn't check that an account exists; the unknown one is refused only on posting.
  // Templates run in stored order, so the third is never reached.
  const [first, refused, later] = [
    template({ next: '2026-07-01' }),
    template({ next: '2026-07-01', lines: rent(100, 100).map((line) => ({ ...line, acc: 'gone' })) }),
    template({ next: '2026-07-02' }),
  ];
  const { entries, refusal: reason } = runDue();
  expect([entries.map(({ ref }) => ref), !!reason]).toEqual([[first.code], true]);
  expect(rcrDue()).toEqual([refused, later]);
  expect([first.done, refused.done]).toEqual([1, 0]);
});

test('entries in the locked period are left out, and made once it is open again', () => {
  S.settings.lockDate = '2026-06-30';
  onDay('2026-08-01');
  const monthly = template({ next: '2026-05-31', eom: true, count: 4 });
  template({ next: '2026-07-02', memo: 'Other' });
  expect(runDue()).toMatchObject({ entries: [{ date: '2026-07-31' }, { date: '2026-07-02' }], skipped: 2 });
  // The two left-out dates count towards the limit: 1 made and 2 skipped is 3 of 4.
  expect([monthly.skipped, monthly.next, rcrDue()]).toEqual([['2026-05-31', '2026-06-30'], '2026-08-31', []]);

  S.settings.lockDate = '2026-05-31';
  expect(runDue().entries.map(({ date }) => date)).toEqual(['2026-06-30']);
  expect([monthly.skipped, monthly.done, isRunning(monthly)]).toEqual([['2026-05-31'], 2, true]);
  expect(judge(booksOf(S), [])).toEqual([]);
});

test('two people who create the due entries at once make each of them once', () => {
  template({ next: '2026-07-01' });
  template({ next: '2026-07-01', auto: false });
  // Both runs build the same `once` key from template, date and running number, so the second is
  // refused.
  expect(refusedAfter(runDue, runDue)).toEqual(['once']);
  expect(judge(booksOf(S), [])).toEqual([]);
});

// Lines without an account are dropped before they are counted, which leaves one in the third
// case. A difference of 0.01 is refused, while 0.004 is within half a unit.
test.each<[Partial<RecurringInput>, string]>([
  [{ memo: '' }, 'Enter a description'],
  [{ next: '' }, 'Set the next date'],
  [{ lines: [...rent(100, 0), { acc: '', note: '', dr: 0, cr: 100, proj: '' }] }, 'An entry needs two lines'],
  [{ lines: rent(100, 99.99) }, 'The entry does not balance'],
  [{ lines: rent(100, 99.996) }, 'not refused'],
])('%j: %s', (input, reason) => {
  expect(refusal(() => template(input))).toBe(reason);
});

test('an edited template keeps its code, its count and its day', () => {
  const { id } = template({ next: '2026-01-31', count: 3 });
  onDay('2026-02-01');
  runDue();
  // The next date is unchanged, so the template keeps day 31 and March falls on the 31st; taken
  // from 28 February it would be the 28th.
  template({ next: '2026-02-28', count: 3, memo: 'Office rent' }, id);
  expect(rcr(id)).toMatchObject({ code: 'RJ-001', done: 1, memo: 'Office rent' });
  onDay('2026-04-01');
  expect(runDue().entries.map(({ date }) => date)).toEqual(['2026-02-28', '2026-03-31']);
  expect(isRunning(rcr(id) as never)).toBe(false);
  deleteRecurring(id);
  expect([S.recurring.length, S.entries.length]).toEqual([0, 3]);
});

test('entries whose drafts are deleted are due again', () => {
  const made = template({ auto: false, count: 3 });
  const months = ['2026-01-30', '2026-02-28', '2026-03-30'];
  rcrRun(made, '2026-12-31');
  // An earlier date goes back to `skipped`, the latest one becomes `next` again. Each round
  // remakes what it deleted, so the following round starts with all three drafts.
  for (const dates of [months.slice(0, 1), months.slice(1), months]) {
    for (const date of dates) {
      const draft = S.entries.find((entry) => entry.date === date) as JournalEntry;
      // Somebody has corrected its date before.
      saveJournalDraft({ ...draft, date: '2026-04-15' });
      deleteDraft(draft.id);
      // The date comes from the `once` key, so the correction to 15 April doesn't matter.
      reopenDate(draft);
    }
    expect(rcrDue('2026-12-31')).toEqual([made]);
    expect(rcrRun(made, '2026-12-31').entries.map(({ date }) => date)).toEqual(dates);
    expect(rcrDue('2026-12-31')).toEqual([]);
  }
  expect(checkBooks(S)).toEqual([]);
});

test('the preview of due entries makes none, and a template with other accounts than its last entry says so', () => {
  onDay('2026-01-31');
  const made = template();
  // The array is evaluated in order, so the entries are counted after the preview has been undone.
  expect([hasChanged(made), expectedEntries().map(({ lines }) => lines[1]?.acc), S.entries.length]).toEqual([
    undefined,
    ['1101'],
    0,
  ]);
  rcrRun(made, '2026-01-31');
  expect(hasChanged(made)).toBe(false);
  // Only the account differs; the amounts stay at 100.
  template({ lines: [{ ...rent(100, 0)[0], acc: '5210' } as never, ...rent(0, 100).slice(1)] }, made.id);
  expect(hasChanged(made)).toBe(true);
});
