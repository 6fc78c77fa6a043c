/*
 * Draws the register of attachments and checks its search, the counts in document lists and the
 * right to delete, on a small company opened anew before each test. Five files are set up there:
 * three on existing records, one on a bill that doesn't exist and one linked to nothing. Tests
 * that depend on rights pick a user with `as`, then read the drawn view as plain text or look at
 * `S` directly.
 */
import { beforeEach, expect, test, vi } from 'vitest';
import { html } from '../../kernel/html.ts';
import { S, setCURU, UI } from '../../kernel/state.ts';
import { saveBill } from '../../ledger/documents/bills.ts';
import { preparePayroll } from '../../ledger/payroll/payroll.ts';
import { postDraft, postEntry, saveJournalDraft } from '../../ledger/posting/posting.ts';
import { openCompany, TODAY } from '../../ledger/testing/testing.ts';
import { LOCAL } from '../../local/edition.ts';
import { VIEWS, type ViewResult } from '../../shell/registries.ts';
import { plainText, tbl } from '../../shell/tables/tables.ts';
import { setEdition } from '../../tenancy/edition.ts';
import { defaultRoles } from '../../tenancy/roles.rules.ts';
import type { Attachment } from './attachments.rules.ts';
import { attRemove } from './attachments.ts';
import { install } from './attachments-screen.ts';

setEdition(LOCAL);
install();

const as = (role: string): void =>
  setCURU({ id: role, username: role, ar: role, en: role, email: '', role } as Parameters<typeof setCURU>[0]);
/**
 * The id becomes the last digit of the minute, so it must be a single digit, and a higher id means
 * a newer file: '5' gives 09:05. Only jpg names get a type; the others are classed by their
 * ending.
 */
const file = (id: string, k: string, ref: string | null, name: string, by = 'accountant'): Attachment => ({
  id,
  k,
  ref,
  name,
  type: name.endsWith('jpg') ? 'image/jpeg' : '',
  size: 1024,
  orig: 1024,
  at: `${TODAY}T09:0${id}:00.000Z`,
  by,
  byName: `The ${by}`,
  note: '',
  thumb: '',
});

let billId = '';

beforeEach(() => {
  Object.assign(UI, { q: {}, f: {}, route: 'attachments' });
  openCompany((d) => {
    d.roles = defaultRoles();
    d.employees.push({ id: 'e1', code: 'E-001', ar: 'سالم', en: 'Salem', basic: 6000 });
  });
  const line = { desc: 'x', qty: 1, price: 1, disc: 0, tax: 'Z', acc: '5202' };
  billId = saveBill({ ct: 'sup', date: TODAY, lines: [line] }).id;
  S.attachments = [
    file('1', 'bill', billId, 'Quote.PDF'),
    file('2', 'payroll', preparePayroll('2026-07').id, 'salaries.csv', 'hr'),
    file('3', 'bill', 'deleted', 'old.pdf'),
    file('4', 'bankst', null, 'statement.csv'),
    file('5', 'bill', billId, 'scan.jpg'),
  ];
});

/**
 * Closing tags become spaces first; otherwise the texts of neighbouring cells would run together
 * and `listed` could read them as one name.
 */
const register = (): string => {
  const drawn = VIEWS.get('attachments')?.() as ViewResult;
  return plainText(html.trusted(drawn.body.text.replace(/<\/(?:td|b|button|small|span)>/g, ' ')));
};
const listed = (): string[] => register().match(/[\w-]+\.(?:pdf|csv|jpg)/gi) ?? [];

test('the register lists files of existing records, newest first, to users with the right to view them', () => {
  as('admin');
  expect(listed()).toEqual(['scan.jpg', 'salaries.csv', 'Quote.PDF']);
  // Files 3 and 4 don't count, which leaves three files of 1024 bytes on one bill and one payroll.
  expect(register()).toMatch(/On 2 documents\s+Storage used3 KB/);
  as('hr');
  expect(listed()).toEqual(['salaries.csv']);
  expect(register()).not.toContain('Supplier bill');
});

// The payroll is found by its label with the short month name, so "jul 2026" matches and "july
// 2026" doesn't. Case is ignored, and the uploader's name is searched too.
test.each([
  ['quote', ['Quote.PDF']],
  ['july 2026', []],
  ['jul 2026', ['salaries.csv']],
  ['THE ACCOUNTANT', ['scan.jpg', 'Quote.PDF']],
])('searching for "%s"', (typed, found) => {
  as('admin');
  UI.q['att'] = typed;
  expect(listed()).toEqual(found);
});

test('counts vouchers and manual entries without attachments', () => {
  as('admin');
  const side = { dr: 0, cr: 0, proj: '', cc: '', ct: '', note: '' };
  const lines = [
    { ...side, acc: '5202', dr: 5 },
    { ...side, acc: '1101', cr: 5 },
  ];
  // Two manual entries are posted and one gets a file, so one is left. The entry that comes from a
  // sale must not raise that count.
  const manual = () => postDraft(saveJournalDraft({ date: TODAY, memo: 'x', lines }).id);
  manual();
  S.attachments.push(file('6', 'je', manual().id, 'x.csv'));
  postEntry({ date: TODAY, lines, src: { t: 'sale', id: 'x' } });
  expect(register()).toContain('Posted vouchers & entries without attachments1 ');
});

test('document lists show the number of attachments', () => {
  const marks = (click: string) =>
    tbl([{ h: 'No', f: () => 'x' }], [{ id: billId }, { id: 'other' }], { click }).text.match(/att-n/g);
  // Two files on the bill still give one mark, in its own row. Under `saleview` the same id is
  // looked up among sales, so there is no match and the result is null.
  expect([marks('billview')?.length, marks('saleview')]).toEqual([1, null]);
});

test('only the uploader or an administrator can delete a file', () => {
  as('sales');
  expect(() => attRemove('1')).toThrow('Only the uploader or an administrator can delete this attachment');
  expect(S.attachments).toHaveLength(5);
});

test('the audit trail, which everybody gets, does not name the files of employees', () => {
  vi.stubGlobal('document', { querySelectorAll: () => [] });
  as('admin');
  for (const id of ['1', '2']) attRemove(id);
  expect(S.audit.slice(-2).map(({ ref }) => ref)).toEqual(['Quote.PDF', '']);
});
