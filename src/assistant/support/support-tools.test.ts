/*
 * Checks the assistant's tools from outside, through run, which returns a plain result, and
 * describe, which words the approval card. The page and its storage are stubs and drawing is
 * switched off, while the modules of the local edition are really installed. Before each test the
 * company is opened afresh, with an administrator signed in and one draft entry of 300. The tests
 * share this state and change it, so within a test the order of the calls matters.
 */
import { beforeAll, beforeEach, expect, test, vi } from 'vitest';
import { S, setCURU, UI, type User } from '../../kernel/state.ts';
import { postVoucher } from '../../ledger/documents/vouchers.ts';
import { normLines, postEntry, saveJournalDraft } from '../../ledger/posting/posting.ts';
import { openCompany, TODAY } from '../../ledger/testing/testing.ts';
import { LOCAL } from '../../local/edition.ts';
import { openModal } from '../../shell/dialog.ts';
import { render } from '../../shell/frame.ts';
import { setEdition } from '../../tenancy/edition.ts';
import { defaultRoles } from '../../tenancy/roles.rules.ts';
import { findDocument } from './support-finders.ts';
import { SUPPORT_TOOLS } from './support-tools.ts';

const as = (role: string): void => setCURU({ id: 'u', username: 'huda', ar: '', en: '', email: '', role } as User);
const { run, describe: told } = SUPPORT_TOOLS;

/** A dialog with edited fields is open. */
let isEditing = false;

// The stubs must stand before the modules load. Static imports are evaluated before any hook runs,
// so modules.ts is imported here, dynamically.
beforeAll(async () => {
  const page = Object.assign(new EventTarget(), {
    getElementById: () => null,
    // Matches any selector while isEditing is set. The flag is read at each call, so a test can
    // set it long after the stub was made.
    querySelector: () => (isEditing ? {} : null),
    querySelectorAll: () => [],
    createElement: () => ({ dataset: {} }),
  });
  const storage = { getItem: () => null, setItem() {}, removeItem() {} };
  for (const [name, value] of Object.entries({
    document: page,
    window: new EventTarget(),
    localStorage: storage,
    sessionStorage: storage,
  }))
    vi.stubGlobal(name, value);
  const { installAll } = await import('../../app/modules.ts');
  setEdition(LOCAL);
  installAll(LOCAL);
  // The wrapper ignores the function it is given and returns one that does nothing: the tools may
  // ask for a redraw or a dialog without a real page.
  for (const drawn of [render, openModal]) drawn.wrap('test', () => () => {});
});

/**
 * A new balanced pair on each call: 300 debit on 5202 against 300 credit on 1101, which gives the
 * total of 300 that the tests expect.
 */
const lines = () =>
  normLines([
    { acc: '5202', dr: 300 },
    { acc: '1101', cr: 300 },
  ]);
let draft = '';

beforeEach(() => {
  isEditing = false;
  openCompany((d) => {
    d.roles = defaultRoles();
    Object.assign(d.settings.company, { ar: 'الواحة', en: 'Oasis' });
    d.approvalRules = [];
    d.requests = [];
    d.users = [];
    d.contacts = [
      { id: 'c1', kind: 'customer', code: 'C-1', ar: 'نور', en: 'Noor Foods', country: 'AE', active: true },
      { id: 's1', kind: 'supplier', code: 'S-1', ar: 'رف', en: 'Shelf', country: 'AE', active: true },
    ];
  });
  as('admin');
  draft = saveJournalDraft({ date: TODAY, memo: 'Rent', lines: lines() }).id;
});

test('a draft is found, described and posted, or sent for approval where a rule wants that', () => {
  expect(run('company_status', {})).toMatchObject({ drafts_total: 1, draft_entries: [{ id: draft, amount: 300 }] });
  expect(run('find_document', { number: draft })).toMatchObject({ type: 'entry', can_edit: true, total: 300 });
  // The marks U+2068 and U+2069 isolate the memo, and U+2066 with U+2069 the amount, so that text
  // of the other direction beside them cannot reorder them.
  expect(told('post_draft_entry', { number: draft })).toBe('Post the draft entry «\u2068Rent\u2069» \u2066300.00\u2069');
  expect(run('post_draft_entry', { number: draft })).toEqual({ ok: true, posted: expect.stringMatching(/^JV-/) });
  expect(run('post_draft_entry', { number: draft })).toMatchObject({ ok: false, reason: 'The entry is not a draft' });

  const second = saveJournalDraft({ date: TODAY, memo: 'Rent', lines: lines() }).id;
  // The entry of 300 is above the minimum of 100, so the same call now leaves a request and the
  // entry stays a draft.
  S.approvalRules = [{ type: 'jv', enabled: true, min: 100, roles: ['cfo'] }] as typeof S.approvalRules;
  expect(run('post_draft_entry', { number: second })).toEqual({ ok: true, sent_for_approval: true });
  expect(run('find_document', { number: second })).toMatchObject({ status: 'draft', waiting_approval: { amount: 300 } });
});

test('the lock date takes the right to manage settings and a day of the past', () => {
  const lock = (date: string) => run('set_lock_date', { date });
  expect(lock('2026-07-16').reason).toBe('Cannot lock a future date');
  // The pattern fits, but February has no 30th day; the answer is the same as for a malformed
  // date.
  expect(lock('2026-02-30').reason).toBe('Use YYYY-MM-DD');
  // The draft from beforeEach is dated TODAY and stands in the way of the lock; once posted, it no
  // longer does.
  expect(lock(TODAY).reason).toContain(`dated inside the period: Manual journal of ${TODAY}. Post`);
  run('post_draft_entry', { number: draft });
  expect(lock(TODAY)).toEqual({ ok: true, before: null, after: TODAY });
  expect(S.audit.slice(-2).map(({ what, ref }) => [what, ref])).toEqual([
    ['period', TODAY],
    ['settings', `lockDate — → ${TODAY} (assistant)`],
  ]);
  // A draft can still be saved inside the locked period; it is the posting that is refused.
  draft = saveJournalDraft({ date: TODAY, memo: 'Rent', lines: lines() }).id;
  expect(run('post_draft_entry', { number: draft }).reason).toContain(`locked until ${TODAY}`);
  as('sales');
  expect(lock('').reason).toContain('needs the settings permission');
  expect(S.settings.lockDate).toBe(TODAY);
});

// Each row gives the tool, its input and the part of the result to check. Values are tidied before
// they are stored: a limit of -5 becomes 0, and '3123-45678 900003' loses its hyphen and space.
// Plain objects inherit 'toString' and 'constructor', so these rows show that inherited names
// count neither as countries nor as tools.
test.each([
  ['update_contact', { query: 'noor', field: 'active', value: 'No' }, { party: 'Noor Foods', before: true, after: false }],
  ['update_contact', { query: 'C-1', field: 'limit', value: '-5' }, { after: 0 }],
  ['update_contact', { query: 'C-1', field: 'vat', value: '12' }, { reason: 'Invalid VAT number for this country' }],
  ['update_contact', { query: 'C-1', field: 'kind', value: 'supplier' }, { reason: 'Field not allowed' }],
  ['update_company_info', { field: 'vat', value: '3123-45678 900003' }, { after: '312345678900003' }],
  ['update_company_info', { field: 'ar', value: ' ' }, { reason: 'The company name cannot be empty' }],
  ['update_company_info', { field: 'country', value: 'AE' }, { reason: 'Field not allowed' }],
  ['update_branding', { negative: 'x' }, { branding: { neg: 'paren' } }],
  ['update_branding', { color: 'red' }, { reason: 'Use a #RRGGBB colour' }],
  ['update_branding', { color: '' }, { reason: 'Nothing to change' }],
  ['apply_country_settings', { country: 'AE' }, { currency: 'AED' }],
  ['apply_country_settings', { country: 'toString' }, { reason: 'Unsupported country' }],
  ['constructor', {}, { reason: 'Unknown tool' }],
])('%s %j', (name, input, result) => {
  expect(run(name, input)).toMatchObject(result);
});

// The card must show the value as it will be stored, not as it was typed: '٥٬٠٠٠ SAR' reads 5000,
// and 'لا' reads Inactive.
test.each([
  ['update_contact', { query: 'noor', field: 'limit', value: '٥٬٠٠٠ SAR' }, 'Change Credit limit Noor Foods to: 5000'],
  ['update_contact', { query: 'C-1', field: 'active', value: 'لا' }, 'Change Status Noor Foods to: Inactive'],
  ['update_company_info', { field: 'vat', value: '3123-45678 900003' }, 'Change VAT number of the company to: 312345678900003'],
  ['update_company_info', { field: 'phone', value: '' }, 'Change Phone of the company to: (empty)'],
  ['set_lock_date', { date: '2026-03-31' }, 'Lock periods up to 2026-03-31, and open those after it up to 2026-06-30'],
  ['set_lock_date', { date: '2026-07-01' }, 'Lock periods up to 2026-07-01'],
  ['apply_country_settings', { country: 'AE' }, expect.stringMatching(/^Re-apply .*Emirates.*VAT 5%.*currency AED/)],
])('the approval card says what %s stores', (name, input, text) => {
  // Only moving the lock back opens periods: 2026-03-31 lies before this date, so the card names
  // both days, while 2026-07-01 lies after it.
  S.settings.lockDate = '2026-06-30';
  expect(told(name, input).replace(/[\u2066-\u2069]/g, '')).toEqual(text);
});

test('a posted entry keeps the currency of the company', () => {
  // With only a draft in the books, the same call switched the currency to AED in the table above;
  // one posted entry is enough to keep SAR.
  postEntry({ date: TODAY, lines: lines() });
  expect(run('apply_country_settings', { country: 'AE' })).toMatchObject({ ok: true, currency: 'SAR' });
});

test('what customers owe is told without the payments in advance that lower the account', () => {
  // A receipt with no invoice to settle credits the customers' account 1103 by 70. Leaving that
  // advance out, -70 + 70 gives 0.
  postVoucher({ kind: 'rcpt', ct: 'c1', date: TODAY, method: '1102', amount: 70 });
  expect(run('account_info', { query: '1103' })).toMatchObject({ balance: -70, without_payments_in_advance: 0 });
});

test('nobody learns or changes through the assistant what they could not themselves', () => {
  as('sales');
  expect(run('find_document', { number: draft }).reason).toBe('You cannot view this type of document');
  expect(run('contact_info', { query: 'Shelf' }).reason).toBe('You cannot view this party');
  expect(run('account_info', { query: '1101' }).reason).toBe('You cannot view accounts');
  expect(run('company_status', {})).toMatchObject({ draft_entries: [], drafts_total: 0 });
  expect(run('open_screen', { screen: 'journal' })).toMatchObject({ ok: false, reason: 'no_permission', permission: 'gl.view' });
  expect(run('check_access', { screen: 'nowhere' })['screens']).toContain('sales');
  // The card is worded apart from run, so it has to hold back the memo, the amount and the party's
  // name by itself.
  expect(told('post_draft_entry', { number: draft })).toBe('Post the draft entry');
  expect(told('update_contact', { query: 'S-1', field: 'phone', value: '1' })).not.toContain('Shelf');
  expect(run('post_draft_entry', { number: draft }).reason).toBe('You cannot post entries');
  expect(run('update_contact', { query: 'Shelf', field: 'phone', value: '1' }).reason).toBe('You cannot edit this party');
});

test('receipts and payments open on their own screens', () => {
  S.vouchers = [
    { id: 'v1', no: 'RV-1', kind: 'rcpt' },
    { id: 'v2', no: 'PV-1', kind: 'pay' },
  ] as typeof S.vouchers;
  // One collection feeds two screens: the kind, 'rcpt' or 'pay', decides the screen and the
  // permission needed to view it.
  expect(findDocument('RV-1')).toMatchObject({ screen: 'receipts', view: 'sales.view' });
  expect(findDocument('PV-1')).toMatchObject({ screen: 'payments', view: 'purch.view' });
});

test('what is typed in an open dialog is not lost', () => {
  isEditing = true;
  UI.route = 'dash';
  for (const [name, input] of [
    ['open_screen', { screen: 'sales' }],
    ['post_draft_entry', { number: draft }],
  ] as const)
    expect(run(name, input).reason).toBe('An open dialog has unsaved changes. Save or close it first');
});
