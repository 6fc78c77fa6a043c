/*
 * Plays both sides around a replica: a page that saves its changes, and a server whose answers are
 * documents built from the same starting books. Changes run on the page, reach the replica as
 * differences between snapshots and are uploaded; the answer then yields the page's next document
 * and the ids of lost changes. The helpers share the page, its last snapshot and the replica,
 * which are set up anew before each test. An upload has to come before its answer, as the replica
 * otherwise has no uploaded changesets to settle.
 */
import { beforeEach, expect, test } from 'vitest';
import type { CompanyData } from '../../ledger/records.ts';
import { cclone } from './hash.rules.ts';
import { type Answer, createReplica } from './replica.rules.ts';
import { difference, EMPTY, follow, snapshotOf, textOf } from './snapshots.rules.ts';

type Doc = Record<string, unknown> &
  Record<
    'accounts' | 'contacts' | 'projects' | 'sales' | 'stockDocs' | 'assets' | 'payrolls' | 'entries' | 'vouchers' | 'audit',
    Record<string, unknown>[]
  >;
/**
 * The result is ignored, so a bare push, pop or Object.assign can serve as a change.
 */
type Change = (d: Doc) => unknown;

/**
 * The created date identifies the books. The counter stands at 4, so both sides take INV-5 for
 * their next invoice and their numbers collide.
 */
const START: Doc = {
  created: '2026-01-01',
  settings: { terms: 30, lockDate: '', prefixes: {} },
  accounts: [],
  contacts: [
    { id: 'c1', code: 'C-001', phone: '1', city: 'Muscat' },
    { id: 'c2', code: 'C-002', phone: '2' },
  ],
  projects: [{ id: 'p1', code: 'P-001', status: 'active', tasks: [{ id: 't1', prog: 0 }] }],
  sales: [{ id: 's1', no: '', ct: 'c1', status: 'draft', lines: [{ price: 5 }] }],
  stockDocs: [{ id: 'grn', status: 'posted', lines: [{ qty: 5 }] }],
  assets: [{ id: 'fa', status: 'active', location: 'Office' }],
  payrolls: [{ id: 'pr', status: 'posted' }],
  entries: [],
  vouchers: [],
  seq: { inv: 4 },
  audit: [],
};

const issue =
  (id: string, no: string): Change =>
  (d) => {
    d.sales.push({ id, no, ct: 'c2', status: 'issued', je: `${id}-je`, lines: [] });
    // The sale and its entry name each other. One change adds both, so they are uploaded and taken
    // back together.
    d.entries.push({ id: `${id}-je`, no: `JV-${id}`, src: { t: 'sale', id }, status: 'posted', lines: [] });
    d.audit.push({ act: 'post', ref: no });
    // The last digit becomes the counter: INV-5 gives 5. Numbers must end in a single-digit count
    // here, as INV-10 would give 0.
    d['seq'] = { inv: Number(no.slice(-1)) };
  };
/**
 * The fields replace old values whole, including lists such as tasks. If the id isn't found, a
 * throwaway object takes the fields and the document stays as it was.
 */
const set =
  (list: 'contacts' | 'projects' | 'sales' | 'stockDocs' | 'assets' | 'payrolls', id: string, fields: object): Change =>
  (d) =>
    Object.assign(d[list].find((record) => record['id'] === id) ?? {}, fields);

/** The page with its replica. */
let replica: ReturnType<typeof createReplica>;
let page: Doc;
/**
 * The snapshot that the page and the replica last agreed on; the next difference starts from it.
 */
let shown = EMPTY;
function begin(): void {
  replica = createReplica();
  page = cclone(START);
  shown = snapshotOf(page);
  replica.open(difference(EMPTY, shown));
}
beforeEach(begin);

/**
 * Saves after each change, so that separate changes don't share a changeset: refusals are tracked
 * by changeset, and work saved in one go would be sent and lost together.
 */
function save(...changes: Change[]): void {
  for (const change of changes) {
    change(page);
    const next = snapshotOf(page);
    replica.save(difference(shown, next));
    shown = next;
  }
}
/**
 * Without local changes the replica returns undefined, which becomes null here. The version must
 * not be 0, as that would send the whole document instead of a patch.
 */
const upload = () => JSON.parse(replica.upload({ version: 3, upload: 'u' }, false) ?? 'null');
/** Takes an answer over and tells which records were lost. */
function take(answer: Answer): string[] {
  // Adopting makes the server's document the new base. The snapshot in shown has to follow the
  // same difference, or the next save would start from one that the replica no longer has.
  const { page: to, lost } = replica.take(answer, 'upload');
  replica.adopt();
  shown = follow(shown, to);
  page = JSON.parse(textOf(shown));
  // A deleted record has no after, so its id comes from before.
  return lost.flatMap(({ changeset: { records, members } }) => [
    ...records.map(({ before, after }) => String((after ?? before)?.['id'])),
    ...members.map(({ name }) => name),
  ]);
}
/**
 * Builds on START and not on the page, so the server's document lacks local changes unless a test
 * passes them in.
 */
const changed = (...changes: Change[]): CompanyData => {
  const theirs = cclone(START);
  for (const change of changes) change(theirs);
  return theirs as unknown as CompanyData;
};
const refusal = { ar: 'لا', en: 'No', refused: [] };

// In each row, mine is uploaded and answered with a conflict and a document that contains theirs.
// The result is compared loosely in fields but strictly in list lengths: {} stands for a record
// with whatever content, and [] demands an empty list.
test.each<[what: string, mine: Change, theirs: Change, lost: string[], result: object]>([
  [
    'new records of both stay, theirs first',
    issue('mine', 'INV-5'),
    issue('theirs', 'INV-5'),
    [],
    { sales: [{}, { id: 'theirs' }, { id: 'mine' }], entries: [{}, {}], audit: [{}, {}], seq: { inv: 5 } },
  ],
  [
    'different fields of one customer are merged',
    set('contacts', 'c1', { phone: '9' }),
    set('contacts', 'c1', { city: 'Sohar' }),
    [],
    { contacts: [{ phone: '9', city: 'Sohar' }, {}] },
  ],
  [
    'the later time of change holds',
    set('contacts', 'c1', { phone: '9', at: '2026-03-02' }),
    set('contacts', 'c1', { city: 'Sohar', at: '2026-03-01' }),
    [],
    { contacts: [{ phone: '9', city: 'Sohar', at: '2026-03-02' }, {}] },
  ],
  [
    'a customer that both have added under one id is there once',
    (d) => d.contacts.push({ id: 'WALKIN', code: 'C-003' }),
    (d) => d.contacts.push({ id: 'c3', code: 'C-003' }, { id: 'WALKIN', code: 'C-004' }),
    [],
    { contacts: [{}, {}, { id: 'c3' }, { id: 'WALKIN', code: 'C-004' }] },
  ],
  [
    'the same field is a conflict',
    set('contacts', 'c1', { phone: '9' }),
    set('contacts', 'c1', { phone: '8' }),
    ['c1'],
    { contacts: [{ phone: '8' }, {}] },
  ],
  [
    'tasks of one project are merged',
    set('projects', 'p1', { tasks: [{ id: 't1', prog: 50 }, { id: 'mine' }], vo: [{ id: 'v1' }] }),
    set('projects', 'p1', { tasks: [{ id: 't1', prog: 0 }, { id: 'theirs' }], vo: [{ id: 'v2' }], value: 900 }),
    [],
    {
      projects: [
        { tasks: [{ id: 't1', prog: 50 }, { id: 'theirs' }, { id: 'mine' }], vo: [{ id: 'v2' }, { id: 'v1' }], value: 900 },
      ],
    },
  ],
  [
    'of two variations added under one number, mine gets the next free one',
    set('projects', 'p1', { vo: [{ id: 'v2', no: 'VO-01' }] }),
    set('projects', 'p1', {
      vo: [
        { id: 'v1', no: 'VO-01' },
        { id: 'v3', no: 'VO-02' },
      ],
    }),
    [],
    {
      projects: [
        {
          vo: [
            { id: 'v1', no: 'VO-01' },
            { id: 'v3', no: 'VO-02' },
            { id: 'v2', no: 'VO-03' },
          ],
        },
      ],
    },
  ],
  [
    'a task that others have deleted is not changed',
    set('projects', 'p1', { tasks: [{ id: 't1', prog: 50 }] }),
    set('projects', 'p1', { tasks: [] }),
    ['p1'],
    { projects: [{ tasks: [] }] },
  ],
  [
    'a signature joins the verification of the same receipt',
    set('stockDocs', 'grn', { handover: { name: 'Salim' } }),
    set('stockDocs', 'grn', { verify: { ok: true } }),
    [],
    { stockDocs: [{ status: 'posted', handover: { name: 'Salim' }, verify: { ok: true } }] },
  ],
  [
    'a delivery that was signed meanwhile can be invoiced',
    set('stockDocs', 'grn', { invoiced: 's1' }),
    set('stockDocs', 'grn', { handover: { name: 'Salim' } }),
    [],
    { stockDocs: [{ invoiced: 's1', handover: { name: 'Salim' } }] },
  ],
  [
    'of two signatures on one receipt the first stays',
    set('stockDocs', 'grn', { handover: { name: 'Salim' } }),
    set('stockDocs', 'grn', { handover: { name: 'Omar' } }),
    ['grn'],
    { stockDocs: [{ handover: { name: 'Omar' } }] },
  ],
  [
    'an asset can be sold while an audit finds it elsewhere',
    set('assets', 'fa', { status: 'disposed' }),
    set('assets', 'fa', { location: 'Store' }),
    [],
    { assets: [{ status: 'disposed', location: 'Store' }] },
  ],
  [
    'two people can export the wages file, and one cancel the payroll',
    set('payrolls', 'pr', { status: 'cancelled', wpsAt: '2026-03-01' }),
    set('payrolls', 'pr', { wpsAt: '2026-03-02' }),
    [],
    { payrolls: [{ status: 'cancelled', wpsAt: '2026-03-02' }] },
  ],
  [
    'a draft that was changed is not issued as it was',
    (d) => {
      // The invoice and its entry form one changeset. The issued invoice isn't merged field by
      // field, so the price that others changed from 5 to 7 makes it a conflict, and j1 is lost
      // with it instead of staying without its invoice.
      set('sales', 's1', { status: 'issued', no: 'INV-5', je: 'j1' })(d);
      d.entries.push({ id: 'j1', src: { t: 'sale', id: 's1' } });
    },
    set('sales', 's1', { lines: [{ price: 7 }] }),
    ['s1', 'j1'],
    { sales: [{ status: 'draft', lines: [{ price: 7 }] }], entries: [], seq: { inv: 4 } },
  ],
  [
    'different settings are merged',
    (d) => Object.assign(d['settings'] as object, { terms: 45 }),
    (d) => Object.assign(d['settings'] as object, { lockDate: '2026-01-31' }),
    [],
    { settings: { terms: 45, lockDate: '2026-01-31' } },
  ],
  [
    'of the settings that both have changed, the others are saved',
    (d) => Object.assign(d['settings'] as object, { terms: 45, currency: 'OMR' }),
    (d) => Object.assign(d['settings'] as object, { terms: 60 }),
    ['settings'],
    { settings: { terms: 60, currency: 'OMR' } },
  ],
  [
    'of two new accounts with one code the second gets another one',
    (d) => {
      // Both sides open 1130-3 with different content, so mine moves to 1130-4. The employee
      // refers to the account by its code, so that reference has to move along.
      d.accounts.push({ code: '1130-3', en: 'Mine', emp: 'e1' });
      Object.assign(d, { employees: [{ id: 'e1', code: 'E-1', accs: { adv: '1130-3' } }] });
    },
    (d) => d.accounts.push({ code: '1130-3', en: 'Theirs' }),
    [],
    {
      accounts: [
        { code: '1130-3', en: 'Theirs' },
        { code: '1130-4', en: 'Mine' },
      ],
      employees: [{ accs: { adv: '1130-4' } }],
    },
  ],
  ['what both have deleted is gone', (d) => d.contacts.pop(), (d) => d.contacts.pop(), [], { contacts: [{ id: 'c1' }] }],
])('local changes on top of those of others: %s', (_, mine, theirs, lost, result) => {
  save(mine);
  expect(upload()).toMatchObject({ version: 3, books: '2026-01-01' });
  // A conflict names no record and doesn't make later uploads smaller. What is lost shows only
  // when the local changes are put on top of the server's document.
  expect(take({ data: changed(theirs), refusal: { ...refusal, code: 'conflict' } })).toEqual(lost);
  expect(page).toMatchObject(result);
});

const tooMuch: Answer['refusal'] = { ...refusal, refused: [{ c: 'sales', id: 'bad', ar: 'زائد', en: 'Too much' }] };

test('a document that is refused again without what came after it is taken back with its entry, and the rest goes up again', () => {
  save(issue('bad', 'INV-5'), issue('good', 'INV-6'), set('contacts', 'c1', { phone: '9' }));
  // Two records for each invoice and one customer make 5. The refusal names bad in the first of
  // three changesets, so nothing is lost yet, but the next upload is limited to 1 changeset.
  expect(upload().patch.ops).toHaveLength(5);
  expect(take({ data: changed(), refusal: tooMuch })).toEqual([]);
  expect(upload().patch.ops).toHaveLength(2);
  // Refused alone, the changeset can't owe its refusal to later work, so it is lost and the limit
  // is lifted for the rest.
  expect(take({ data: changed(), refusal: tooMuch })).toEqual(['bad', 'bad-je']);
  const { ops, audit } = upload().patch;
  expect(ops.map(({ id }: { id: string }) => id).sort()).toEqual(['c1', 'good', 'good-je']);
  // The audit record of INV-5 is gone with its changeset.
  expect(audit).toEqual([{ act: 'post', ref: 'INV-6' }]);
});

test('a refused document that was cancelled later goes up without its cancellation, and is only then taken back', () => {
  const work = [issue('bad', 'INV-5'), set('contacts', 'c1', { phone: '9' }), set('sales', 'bad', { status: 'cancelled' })];
  for (const isAccepted of [true, false]) {
    // The setup before each test has run only once, so the second round has to begin with a new
    // replica itself.
    if (!isAccepted) begin();
    save(...work);
    upload();
    expect(take({ data: changed(), refusal: tooMuch })).toEqual([]);
    // The refusal fits both the issue and the cancellation, so the upload is cut after the first
    // of them and shows bad as still issued.
    expect(upload().patch.ops).toMatchObject([{ id: 'bad', r: { status: 'issued' } }, { id: 'bad-je' }]);
    // If bad is refused alone, its cancellation has no record left to change and is lost too, so
    // bad is named twice.
    expect(take(isAccepted ? {} : { data: changed(), refusal: tooMuch })).toEqual(isAccepted ? [] : ['bad', 'bad-je', 'bad']);
    // After acceptance the limit of 1 still holds, so the cancellation waits behind c1. After the
    // refusal it is already lost.
    expect(upload().patch.ops).toMatchObject([{ id: 'c1' }]);
    take({});
    expect(page.sales[1]?.['status']).toBe(isAccepted ? 'cancelled' : undefined);
  }
});

test.each([
  ['stays when others buy, too', true, ['bad', 'bad-je'], ['good', 'good-je', 'new']],
  ['is taken back when nobody else does', false, ['new', 'bad', 'bad-je'], ['good', 'good-je']],
])('the new customer of a refused invoice %s', (_, isShared, lost, kept) => {
  const sell =
    (id: string, no: string, ct: string): Change =>
    (d) => {
      issue(id, no)(d);
      set('sales', id, { ct })(d);
    };
  save(
    (d) => {
      // The customer shares a changeset with the refused invoice. If good is sold to the same
      // customer, this record must outlive that changeset, so the replica keeps it and uploads it
      // with the rest.
      d.contacts.push({ id: 'new', code: 'C-003' });
      sell('bad', 'INV-5', 'new')(d);
    },
    sell('good', 'INV-6', isShared ? 'new' : 'c1'),
  );
  upload();
  expect(take({ data: changed(), refusal: tooMuch })).toEqual([]);
  upload();
  expect(take({ data: changed(), refusal: tooMuch })).toEqual(lost);
  expect(
    upload()
      .patch.ops.map(({ id }: { id: string }) => id)
      .sort(),
  ).toEqual(kept);
});

test('when the server doesn’t say what it refuses, the changes go up one by one', () => {
  save(issue('good', 'INV-5'), issue('bad', 'INV-6'), set('contacts', 'c1', { phone: '9' }));
  upload();
  // No record is named, so the number of changesets is halved: 3 >> 1 is 1, and the next upload
  // holds just the first.
  expect(take({ data: changed(), refusal })).toEqual([]);
  expect(upload().patch.ops.map(({ id }: { id: string }) => id)).toEqual(['good', 'good-je']);
  expect(take({})).toEqual([]);
  expect(upload().patch.ops).toHaveLength(2);
  // The server has stored good by now, so its document contains it. A single changeset that is
  // refused without a named record is itself lost.
  expect(take({ data: changed(issue('good', 'INV-5')), refusal })).toEqual(['bad', 'bad-je']);
  // The counter is 5 again, since the 6 from INV-6 was lost with its changeset.
  expect(upload().patch).toMatchObject({ ops: [{ id: 'c1' }], seq: { inv: 5 } });
  expect(take({})).toEqual([]);
  expect([upload(), page.sales.length, page.contacts[0]?.['phone']]).toEqual([null, 2, '9']);
});

test('changes made during an upload stay on top of the answer, also to a record that got another number', () => {
  save(issue('mine', 'INV-5'));
  upload();
  // Saved after the upload, these changesets aren't part of what the answer settles, so they stay
  // open.
  save(set('sales', 'mine', { memo: 'later' }), set('contacts', 'c2', { phone: '9' }));
  expect(take({ data: changed(issue('theirs', 'INV-5'), issue('mine', 'INV-6')) })).toEqual([]);
  // An issued invoice would normally conflict when the server's copy differs. Records of an
  // accepted upload are exempt, so the memo lands on the copy that came back as INV-6.
  expect(page.sales[2]).toMatchObject({ id: 'mine', no: 'INV-6', memo: 'later' });
  expect(upload().patch.ops).toHaveLength(2);
});

test('books that were begun anew take the place of the page’s, and work on the former ones is named', () => {
  save(issue('mine', 'INV-5'));
  const data = changed((d) => Object.assign(d, { created: '2026-06-01', sales: [], seq: {} }));
  upload();
  // Another created date means other books, so local changesets aren't put on top of them but are
  // all lost, even though the refusal names no record.
  expect(take({ data, refusal: { ...refusal, code: 'replaced' } })).toEqual(['mine', 'mine-je']);
  expect(page).toEqual(data);
  expect(upload()).toBeNull();

  // Begun anew here, they are sent whole and name the books that they replace.
  save((d) => Object.assign(d, { created: '2026-07-01' }));
  expect(upload()).toMatchObject({ books: '2026-06-01', data: { created: '2026-07-01' } });
});
