/*
 * Runs employees, departments and employee documents through saving, editing and deletion, then
 * checks the records left in `S` or the text of the refusal. The two form files are imported
 * without names, just for what they do on loading. `typed` builds the values of a filled-in form,
 * `create` and `edit` pass them to `saveMaster`, and `refusal` turns a refused save into its
 * message, or into "not refused" when the save goes through. The tests share the global `S`, so
 * the codes and counts they expect hold only for a newly opened company.
 */
import { beforeEach, expect, test } from 'vitest';
import { S } from '../../kernel/state.ts';
import { acc, employee } from '../../ledger/lookups.ts';
import { openCompany, post, refusal, TODAY } from '../../ledger/testing/testing.ts';
import { deleteMaster, MASTER, type MasterRecord, saveMaster } from '../../shell/master-data/master.ts';
import './department-form.ts';
import { deleteDocument, saveDocument } from './employee-documents.ts';
import './employee-form.ts';
import { eosAcc } from '../end-of-service/end-of-service-account.ts';
import { hrAlerts } from '../module-kit.ts';

// Without a new company for each test, the country set to AE in the first one would carry over,
// and expected codes such as D-01 and 5213 would depend on the order of the tests.
beforeEach(() => {
  openCompany();
});

/**
 * Later spreads win: `changes` overrides the defaults, and a code given there replaces the new
 * one. Fields that are not named go back to their defaults, on an edit as well.
 */
const typed = (kind: 'employee' | 'dept', changes: object): Record<string, unknown> => ({
  code: MASTER[kind].newCode(),
  ...MASTER[kind].defaults(),
  ar: 'اسم',
  ...(kind === 'employee' && { basic: 5000 }),
  ...changes,
});
/**
 * An empty id makes `saveMaster` add a record; `edit` passes the id of an existing one.
 */
const create = (kind: 'employee' | 'dept', changes: object = {}): MasterRecord => saveMaster(kind, '', typed(kind, changes));
/** Saves an existing record with other values. */
const edit = (kind: 'employee' | 'dept', { id, code }: MasterRecord, changes: object): MasterRecord =>
  saveMaster(kind, id, typed(kind, { code, ...changes }));

test('an employee is refused for the first fault: pay, identity, bank, contract', () => {
  // Some rows hold two faults to pin the order of the checks. The first has no pay and no project,
  // and the pay is reported. Row five fails on nationality, and row six mends that with `nat:
  // 'IN'`, so the check moves on to the IBAN.
  const cases: [changes: object, refused: unknown][] = [
    [{ dept: 'project', basic: 0 }, 'Basic salary must be greater than zero'],
    [{ dept: 'project' }, 'Choose the project to charge'],
    [{ end: '2020-01-01', idNo: '3' }, 'End date is before hire date'],
    [{ idNo: '3012345678' }, 'ID / Iqama number is 10 digits starting with 1 (Saudi) or 2 (resident)'],
    [{ idNo: '2012345678' }, 'A Saudi national ID starts with 1'],
    [{ idNo: '2012345678', nat: 'IN', iban: 'AE07' }, 'Invalid IBAN for Saudi Arabia'],
    [{ hire: '2022-02-06' }, expect.stringMatching(/^93 days of leave have accrued since the hire date/)],
    [{ contractType: 'limited' }, 'Enter the end date of the fixed-term contract'],
  ];
  // The changes are compared along with the message so that a failure shows which row it came
  // from.
  for (const [changes, refused] of cases)
    expect([changes, refusal(() => create('employee', changes))]).toEqual([changes, refused]);

  // Spaces are dropped and the IBAN is put in capitals before storing, so the typed spacing does
  // not count towards the 10 digits.
  expect(create('employee', { idNo: ' 10123 45678', iban: 'sa03 8000 0000 6080 1016 7519' })).toMatchObject({
    idNo: '1012345678',
    iban: 'SA0380000000608010167519',
  });
  // An opening leave balance lifts the refusal that the hire date of 2022-02-06 met above, and the
  // balance is dated today whether the hire date is old or recent.
  for (const hire of ['2022-02-06', '2026-01-01'])
    expect(create('employee', { hire, leaveOpen: 4 })).toMatchObject({ leaveOpenDate: TODAY });
  // The ten-digit pattern depends on the country of the company: under AE even a Saudi national
  // may have another kind of number.
  S.settings.company.country = 'AE';
  expect(create('employee', { nat: 'SA', idNo: '784-1990' })).toMatchObject({ idNo: '784-1990' });
});

test('managers and departments form no loop', () => {
  const [a, b, c] = [create('employee'), create('employee'), create('employee')];
  edit('employee', b, { mgr: a.id });
  edit('employee', c, { mgr: b.id });
  expect(refusal(() => edit('employee', a, { mgr: a.id }))).toBe('An employee cannot be their own manager');
  // With b under a and c under b, putting a under c would close the ring a, c, b, a. The check has
  // to follow the whole line, not just the direct manager.
  expect(refusal(() => edit('employee', a, { mgr: c.id }))).toBe('This manager choice creates a loop in the reporting line');

  const top = create('dept');
  const below = create('dept', { parent: top.id });
  expect([top.code, below.code]).toEqual(['D-01', 'D-02']);
  expect(refusal(() => edit('dept', top, { parent: top.id }))).toBe('A department cannot be its own parent');
  expect(refusal(() => edit('dept', top, { parent: below.id }))).toBe('This parent creates a loop');
  // Two users may have made a loop that neither of them saw.
  Object.assign(top, { parent: below.id });
  // The new department is not part of the loop above it. A walk up the parents that stopped only
  // at its own id would go from `below` to `top` and back without end, so the save must both
  // finish and be accepted.
  expect(refusal(() => edit('dept', create('dept'), { parent: below.id }))).toBe('not refused');

  deleteMaster('dept', below.id);
  // `top` still names this department as its parent, so deletion keeps the record and makes it
  // inactive.
  expect(S.departments.find(({ id }) => id === below.id)?.active).toBe(false);
});

test('an employee gets personal accounts, which go with a record that nothing refers to', () => {
  const e = create('employee', { en: 'Huda' });
  // The codes are read before the rename, so the second check proves that the same accounts got
  // new names rather than being replaced.
  const codes = Object.values(employee(e.id)?.accs ?? {});
  expect(codes.map((code) => acc(code)?.en)).toEqual(['Current account - Huda', 'Advance - Huda', 'Custody - Huda']);
  edit('employee', e, { en: 'Huda Ali' });
  expect(codes.map((code) => acc(code)?.en)).toEqual(['Current account - Huda Ali', 'Advance - Huda Ali', 'Custody - Huda Ali']);

  // An account with another one below it stays.
  S.accounts.push({
    code: '9',
    parent: codes[0] ?? '',
    type: 'liability',
    ar: '',
    en: '',
    postable: true,
    active: true,
    role: null,
  });
  const paid = create('employee');
  // This posting to the advance account is what makes `paid` a record that something refers to.
  post('2026-07-01', employee(paid.id)?.accs?.adv ?? '', '1101', 5);
  for (const record of [e, paid]) deleteMaster('employee', record.id);
  expect(S.employees.map((employee) => [employee.id, employee.active])).toEqual([[paid.id, false]]);
  // Four of the six personal accounts remain. `e` loses two and keeps the one that has account 9
  // below it; `paid` keeps all three because the employee stays, though inactive.
  expect(S.accounts.filter((account) => account.emp).map((account) => account.emp)).toEqual([e.id, paid.id, paid.id, paid.id]);
});

test('documents that expire are reported, the most urgent first', () => {
  const { id } = create('employee', { idExpiry: '2026-09-13', passportExpiry: '2026-09-14' });
  // An empty document id adds a document, and a given one overwrites that document.
  const save = (changes: object, document = ''): void =>
    saveDocument(id, document, { type: 'medical', no: '7', issue: '2024-05-02', expiry: '2026-07-01', note: '', ...changes });
  expect(refusal(() => save({ expiry: '2024-05-01' }))).toBe('Expiry is before issue');
  save({});
  // A missing issue date does not block the save.
  save({ type: 'visa', issue: '', expiry: '2030-01-01' });

  const alerts = (): unknown => hrAlerts('2026-07-15').map(({ k, no, left }) => [k, no, left]);
  // Counted from 2026-07-15, the medical document is 14 days overdue and comes first. The ID has
  // 60 days left and is listed; the passport, with 61, is not, nor is the visa of 2030.
  expect(alerts()).toEqual([
    ['medical', '7', -14],
    ['id', '', 60],
  ]);
  const [insurance, visa] = employee(id)?.docs ?? [];
  save({ expiry: '2026-08-01' }, insurance?.id);
  deleteDocument(id, visa?.id ?? '');
  // The edited document keeps its id and the visa is gone.
  expect(employee(id)?.docs).toEqual([{ ...insurance, expiry: '2026-08-01' }]);
});

test('the account of end-of-service expenses is opened once, on the next free code', () => {
  // Takes code 5212 without the role, so the search by role finds nothing and the search for a
  // free code has to move on to 5213.
  const other = { ...acc('5211'), code: '5212', role: null };
  S.accounts.push(other as (typeof S.accounts)[number]);
  // The first call opens the account; the second finds it by its role and returns the same code.
  expect([eosAcc(), eosAcc()]).toEqual(['5213', '5213']);
  expect(acc('5213')).toMatchObject({ parent: '52', type: 'expense', role: 'eos_exp', postable: true });
});
