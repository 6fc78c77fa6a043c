/*
 * Plays the exchange between a client and an accountant on one open company, signing in as either
 * side within a test. Most changes run through accepted(), which compares the records before and
 * after and puts each difference to the guard of the server. A test thus fails when the page does
 * something that the guard would refuse. Every test starts with a new company, a plan and the
 * client signed in.
 */
import { beforeEach, describe, expect, test } from 'vitest';
import { setClock } from '../../kernel/clock.ts';
import {
  CURU,
  type PlatformStore,
  S,
  setCURU,
  setPLAT,
  setSUPPORT,
  setTREC,
  type TenantRecord,
  type User,
} from '../../kernel/state.ts';
import { deleteDraft, saveJournalDraft } from '../../ledger/posting/posting.ts';
import { openCompany, refusal } from '../../ledger/testing/testing.ts';
import { attPanelReadOnly } from '../../output/attachments/attachment-panel.ts';
import type { Attachment } from '../../output/attachments/attachments.rules.ts';
import { attCanDelete } from '../../output/attachments/attachments.ts';
import { defaultRoles } from '../../tenancy/roles.rules.ts';
import * as BK from '../bk.rules.ts';
import { bkSvc } from '../service-mode.ts';
import { bkDays, bkDefaultYm } from './client.ts';
import { confirmSent, lockMonth, toggleStep } from './close.ts';
import { decideDocument, sendDocument, updateDocument, withdrawDocument } from './documents.ts';
import { type FilingEntry, filingById, recordFiling, removeFiling } from './filings.ts';
import { markSeen, postMessage } from './messages.ts';
import { acknowledgeReport, issueReport } from './reports.ts';
import { install } from './service-files.ts';
import { bkBadge, bkCanAct } from './viewer.ts';

install();

/**
 * An empty operator clears an earlier sign-in as accountant. The accountant and the default client
 * share the role 'admin', so the operator is what tells them apart.
 */
function signIn(username: string, role: string, operator = ''): void {
  setSUPPORT(operator);
  setCURU({ id: role, username, ar: username, en: username, email: '', role });
}
const asClient = (role = 'admin'): void => signIn(role, role);
const asAccountant = (): void => signIn('noura', 'admin', 'O1');

/** Runs an operation and asks the server's guard about every record that it has changed. */
function accepted<R>(work: () => R): R {
  // Records are cloned because operations may change them in place. Without copies, before and
  // after would be the same object and no difference would be found.
  const index = (list: (typeof BK.COLLS)[number]) => new Map(S[list].map((record) => [record.id, structuredClone(record)]));
  const earlier = BK.COLLS.map(index);
  const result = work();
  for (const [at, list] of BK.COLLS.entries()) {
    const [before, after] = [earlier[at] as Map<string, object>, index(list) as Map<string, object>];
    // Ids from both sides are needed: a new record has no state before and a removed one no state
    // after, and the guard gets undefined for it.
    for (const id of new Set([...before.keys(), ...after.keys()])) {
      if (JSON.stringify(before.get(id)) === JSON.stringify(after.get(id))) continue;
      // The rights are read after the work, so a test must not sign in as someone else inside the
      // operation it wraps.
      BK.guardOp(list, before.get(id), after.get(id), { svc: bkSvc(), bk: true, canAct: bkCanAct(), user: CURU as User });
    }
  }
  return result;
}

const texts = (): string[] => S.bkMsgs.map(({ side, text }) => `${side} ${text}`);
/**
 * No file is sent here: the 0 is the number of files, and the note is what makes the document
 * acceptable.
 */
const send = (note = 'Bank statement') => accepted(() => sendDocument({ kind: 'bank', ym: '2026-06', note }, 0));

beforeEach(() => {
  openCompany((d) => {
    d.roles = defaultRoles();
    // The start in April 2026 puts the second quarter's VAT return, used by the filing test, into
    // the calendar.
    d.bkSet = { fyEnd: '12-31', wht: false, since: '2026-04-01' };
  });
  setPLAT({ plans: BK.defaultPlans() } as unknown as PlatformStore);
  // The plan decides which steps the monthly close has; the test of the close relies on the five
  // that this one gives.
  setTREC({ id: 'T1', bkPlan: 'bk-s' } as TenantRecord);
  asClient();
});

describe('a document', () => {
  test('needs a file or a description', () => {
    expect(() => sendDocument({ kind: 'bank', ym: '2026-06', note: '' }, 0)).toThrow('Attach at least one file');
    expect(() => sendDocument({ kind: 'bank', ym: '', note: 'x' }, 0)).toThrow('Choose the month');
    // One file makes up for the empty note.
    expect(sendDocument({ kind: 'bank', ym: '2026-06', note: '' }, 1)).toMatchObject({ status: 'new', side: 'c', by: 'admin' });
  });

  test('goes from the client to the accountant, back with a question, and into the books', () => {
    const { id } = send();
    asAccountant();
    expect(() => decideDocument(id, 'query', { staffNote: '', ref: '' })).toThrow('Write the question');
    accepted(() => decideDocument(id, 'query', { staffNote: 'Which bank?', ref: '' }));
    asClient();
    // Two things wait for the client: the document in question and the unread message that carried
    // the question.
    expect(bkBadge()).toBe(2);
    expect(accepted(() => updateDocument(id, 'The second one'))).toBe(true);
    // The first answer settles the question and is announced. The second merely corrects the note,
    // returns false and posts no further message, while the later check finds its text in the
    // document.
    expect(accepted(() => updateDocument(id, 'The second bank'))).toBe(false);
    expect(texts()).toEqual(['s Which bank?', 'c Replied and updated the document: The second one']);
    asAccountant();
    accepted(() => decideDocument(id, 'done', { staffNote: '', ref: 'JV-1' }));
    expect(S.bkDocs[0]).toMatchObject({ status: 'done', ref: 'JV-1', doneBy: 'noura', note: 'The second bank' });
    asClient();
    expect(() => updateDocument(id, 'Late')).toThrow('The accountant is working on this document');
    expect(() => withdrawDocument(id)).toThrow('cannot be deleted');
  });

  test('is withdrawn with its files', () => {
    const { id } = send();
    const file = (name: string, k: string, ref: string) => ({ id: name, k, ref, by: 'admin' }) as Attachment;
    S.attachments = [file('1', 'bkdoc', id), file('2', 'bkdoc', 'other'), file('3', 'bkdoc', id)];
    // Kind and reference must both match: the file of 'other' stays.
    expect(accepted(() => withdrawDocument(id)).map((gone) => gone.id)).toEqual(['1', '3']);
    expect([S.bkDocs, S.attachments.map((left) => left.id)]).toEqual([[], ['2']]);
  });

  test.each([
    ['new', true],
    ['query', true],
    ['work', false],
    ['done', false],
  ] as const)('%s: the client may change its files: %s', (status, may) => {
    const { id } = send();
    // The status is written directly, so that each one can be tried without the steps that lead to
    // it.
    Object.assign(S.bkDocs[0] as object, { status });
    const file = { id: '1', k: 'bkdoc', ref: id, by: 'admin' } as Attachment;
    // Deleting a file and the state of its panel are separate questions, and both must give the
    // same answer for a document.
    expect([attCanDelete(file), !attPanelReadOnly('bkdoc', id)]).toEqual([may, may]);
    // The client can neither delete files of a filing record's kind 'bkfile' nor change those of a
    // report, whatever the status of the document.
    expect([attCanDelete({ ...file, k: 'bkfile' }), attPanelReadOnly('bkrep', 'BR1')]).toEqual([false, true]);
    asAccountant();
    expect([attCanDelete(file), attPanelReadOnly('bkrep', 'BR1')]).toEqual([true, false]);
  });
});

test('the month is closed with its last step, and each time again', () => {
  accepted(() => confirmSent('2026-06'));
  asAccountant();
  const steps = ['docs', 'entry', 'bank', 'review', 'reports'];
  // The fifth step closes the month. There is no separate operation for closing: the status
  // follows from the steps.
  for (const step of steps) accepted(() => toggleStep('2026-06', step));
  expect(S.bkClose[0]).toMatchObject({ status: 'closed', sent: { by: 'admin' }, steps: { docs: { by: 'noura' } } });
  // A second toggle takes the confirmation back and reopens the month. The next one completes it
  // again, hence two closing messages in the list below.
  accepted(() => toggleStep('2026-06', 'bank'));
  expect(S.bkClose[0]?.status).toBe('open');
  accepted(() => toggleStep('2026-06', 'bank'));
  const closed = 's The close is complete for Jun 2026';
  expect(texts()).toEqual(['c All documents are sent for Jun 2026', closed, closed]);
  // Without the client's word, the accountant's first step stands for it.
  accepted(() => toggleStep('2026-05', 'docs'));
  expect(S.bkClose[1]?.sent?.by).toBe('noura');
});

test('a lock only moves forward, and past no drafts', () => {
  S.settings.lockDate = '2026-07-31';
  // The books are already locked beyond June, so nothing is returned and the date stays.
  expect(lockMonth('2026-06')).toBeUndefined();
  S.settings.lockDate = '2026-05-31';
  // The draft lies on the last day of June, inside the period to be locked, so the refusal names
  // it. Once it is deleted, the same call succeeds.
  const draft = saveJournalDraft({ date: '2026-06-30', lines: [] });
  expect(refusal(() => lockMonth('2026-06'))).toContain('Manual journal of 2026-06-30');
  deleteDraft(draft.id);
  expect([lockMonth('2026-06'), S.settings.lockDate]).toEqual(['2026-06-30', '2026-06-30']);
});

test('a filing is announced when it is filed', () => {
  asAccountant();
  const record = (entry: Partial<FilingEntry>): void => {
    // The filing is looked up anew for every call, since the one before may have changed its
    // status.
    const filing = filingById('vat-2026-Q2') as BK.BkScheduledFiling;
    accepted(() => recordFiling(filing, { status: 'submitted', date: '2026-07-14', ref: 'Z-1', note: '', amount: 0, ...entry }));
  };
  expect(() => record({ date: '' })).toThrow('Enter the filing date');
  // A prepared filing needs no date, unlike a submitted one. The message comes with the change to
  // submitted; correcting the amount afterwards adds no second one.
  record({ status: 'prepared', date: '' });
  record({});
  record({ amount: 120 });
  expect(texts()).toEqual(['s Filed: VAT return · Q2 2026 · Z-1']);
  expect(S.bkFilings).toMatchObject([{ id: 'vat-2026-Q2', due: '2026-07-31', status: 'submitted', amount: 120, by: 'noura' }]);
  // Removing the record does not remove the obligation: the calendar calculates the filing again,
  // now pending.
  removeFiling('vat-2026-Q2');
  expect(filingById('vat-2026-Q2')?.status).toBe('pending');
});

test('a report is issued and acknowledged', () => {
  asAccountant();
  const { id } = accepted(() => issueReport({ ym: '2026-06', title: 'June', note: '', reps: ['is'] }));
  asClient();
  accepted(() => acknowledgeReport(id));
  expect(S.bkReports).toMatchObject([{ by: 'noura', ack: { by: 'admin' } }]);
});

test('messages are cut at 4000 characters, and seen by the other side', () => {
  // Text that is too long is shortened, not refused.
  accepted(() => postMessage('x'.repeat(5000)));
  // Marking as seen concerns the other side's messages, so the client's own one stays unseen until
  // the accountant does the same.
  accepted(markSeen);
  expect(S.bkMsgs[0]?.text.length).toBe(4000);
  expect(S.bkMsgs[0]?.seen).toBeUndefined();
  asAccountant();
  expect(bkBadge()).toBe(1);
  accepted(markSeen);
  expect(bkBadge()).toBe(0);
});

test('who may only read does not act', () => {
  asClient('auditor');
  expect(bkCanAct()).toBe(false);
});

test('new documents are about the last month until the 10th', () => {
  const onDay = (day: number): string => {
    // Months count from 0 here, so 6 is July. The 10th still proposes June, and the 11th already
    // proposes July.
    setClock(() => new Date(2026, 6, day, 12).getTime());
    return bkDefaultYm();
  };
  expect([onDay(10), onDay(11)]).toEqual(['2026-06', '2026-07']);
  expect([bkDays(0), bkDays(3), bkDays(-2)]).toEqual(['today', 'in 3 days', 'late 2 days']);
});

test('new books keep what client and accountant have exchanged', () => {
  send();
  const file = (id: string, k: string) => ({ id, k }) as Attachment;
  S.attachments = [file('1', 'bkdoc'), file('2', 'bill')];
  const backup = { bkMsgs: [{ id: 'old' }], bkSet: undefined, attachments: [file('3', 'bill'), file('4', 'bkrep')] };
  const books = BK.carriedOver(S, backup as unknown as typeof S);
  // The ordinary files come from the backup and the service's files from the present books. File 2
  // goes with the replaced books, and file 4 is left out because the backup has no say over the
  // service.
  expect(books.attachments.map(({ id }) => id)).toEqual(['3', '1']);
  // The check runs as the client, who must be able to restore a backup without appearing to change
  // the service's records.
  expect(() => BK.checkDoc(S, books, { svc: false, bk: true, canAct: true, user: CURU as User })).not.toThrow();
});
