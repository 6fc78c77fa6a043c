/*
 * Checks that subscription billing reaches the operator's own books once and completely, including
 * after voids, refusals, stale marks and simultaneous posting. Each test starts with an open
 * platform and new, empty books, changes the billing through issue and pay, and then runs
 * syncBooks, or steps through postPending where the marks should stay unwritten. Results are read
 * back through withBooks, because the books are open only while it runs. Today is 2026-07-15
 * unless a test moves the clock, so January to June are the closed months.
 */
import { beforeEach, expect, test, vi } from 'vitest';
import { setClock } from '../../kernel/clock.ts';
import { CURU, PLAT, type PlatformStore, S, type TenantRecord } from '../../kernel/state.ts';
import { completed } from '../../kernel/steps.ts';
import { bal } from '../../ledger/balances/balances.ts';
import { role } from '../../ledger/lookups.ts';
import { checkBooks } from '../../ledger/rules/check-books.ts';
import { refusedAfter } from '../../ledger/testing/testing.ts';
import { toast } from '../../shell/messages.ts';
import { openPlatform, SUBSCRIBER } from '../testing.ts';
import {
  BIL,
  type InvoiceOptions,
  issueSubInvoice,
  keepBIL,
  recordSubPayment,
  voidSubInvoice,
  voidSubPayment,
} from './billing.ts';
import { withBooks } from './own-books.ts';
import { createBooks, syncBooks } from './own-books-sync.ts';
import { postPending } from './postings.ts';

// Vitest moves this call above the imports, so the synchronisation code also gets the mocked toast
// and its calls can be checked.
vi.mock('../../shell/messages.ts');

/**
 * Without options this is a full year at 100 a month: 1200 before VAT, 1380 with it. Revenue is
 * spread over 2026, of which six months are over.
 */
const issue = (options: Partial<InvoiceOptions> = {}) =>
  issueSubInvoice(PLAT?.tenants[0] as TenantRecord, {
    from: '2026-01-01',
    to: '2026-12-31',
    price: 100,
    date: '2026-01-01',
    kind: 'extra',
    ...options,
  });
const pay = (amount: number) => recordSubPayment(SUBSCRIBER, { amount, date: '2026-07-15' });

/** Receivables, deferred revenue, earned revenue, cash at bank. */
const balances = () => withBooks(() => ['ar', 'sub_deferred', 'sub_rev', 'bank'].map((name) => bal(role(name))));
/**
 * The first line of a revenue entry is its debit, so the amount is positive whether revenue is
 * earned or taken back.
 */
const revenueEntries = () =>
  withBooks(() =>
    S.entries.filter(({ subRevenue }) => subRevenue).map(({ ref, date, lines }) => `${ref} ${date} ${lines[0]?.dr}`),
  );

// New books restart the numbering, which is why tests can expect INV-00001 or JV-00002. Creating
// them already runs one synchronisation, so calls of toast are cleared last.
beforeEach(async () => {
  openPlatform();
  await createBooks();
  vi.mocked(toast).mockClear();
});

test('an invoice, its receipt and the months that are over are posted, once', async () => {
  const invoice = issue({ disc: 10 });
  const receipt = pay(1242);
  // Eight postings: the invoice, the receipt and one revenue entry for each of six months.
  expect(await syncBooks()).toMatchObject({ n: 8, errs: [] });
  // 1080 without VAT, of which six of twelve months are earned.
  expect(balances()).toEqual([0, 544.42, 535.58, 1242]);
  // caught is 1 when no closed month of the invoice still lacks its revenue.
  expect(invoice).toMatchObject({ bk: { no: 'INV-00001' }, caught: 1 });
  expect(receipt).toMatchObject({ bk: { no: 'RV-00001' } });
  // The invoice and the receipt take the first two journal numbers, so January to June get 3 to 8.
  expect(BIL().recog).toMatchObject({ '2026-01': 'JV-00003', '2026-06': 'JV-00008' });
  expect(await syncBooks()).toMatchObject({ n: 0, errs: [] });
  expect(withBooks(() => [checkBooks(S), S.contacts.length, S.audit.at(-1)?.user])).toEqual([[], 1, 'platform-billing']);
  // withBooks puts back what was open before, which here was no company and no user.
  expect([S, CURU]).toEqual([null, null]);
});

test('months closed before an invoice was posted are caught up, whatever its date', async () => {
  issue({ from: '2026-05-01', to: '2026-05-31', qty: 1, vatRate: 0, date: '2026-05-01' });
  await syncBooks();
  // June was marked as done by the first run, when it had no revenue. The June part of this
  // invoice therefore can't get a month entry and goes into the adjustment, like its May part.
  issue({ from: '2026-05-01', to: '2026-08-31', qty: 4, vatRate: 0, date: '2026-05-01' });
  issue({ from: '2026-01-01', to: '2026-12-31', vatRate: 0, date: '2026-07-15' });
  await syncBooks();
  // Both months of the second invoice and all six of the third.
  expect(revenueEntries()).toEqual(['REV-2026-05 2026-05-31 100', 'REV-ADJ 2026-07-15 793.44']);
  // A dash marks a closed month without an entry of its own. The adjustment of 793.44 is 198.37
  // for the second invoice and 595.07 for the third.
  expect(BIL().recog).toMatchObject({ '2026-01': '-', '2026-05': 'JV-00002', '2026-06': '-' });
});

test('a voided invoice takes its recognised revenue back', async () => {
  const invoice = issue();
  const receipt = pay(1380);
  await syncBooks();
  voidSubPayment(receipt.id);
  await syncBooks();
  // The credit note clears the receivable and the whole deferred amount; a separate entry then
  // moves the earned part back from revenue to deferred.
  voidSubInvoice(invoice.id);
  await syncBooks();
  expect(balances()).toEqual([0, 0, 0, 0]);
  expect(invoice.bkVoid).toBe('CN-00001');
  expect(receipt.bkVoid).toBe(1);
  // Earned and reversed amounts add up to 0 for each month, so nothing is left to take back a
  // second time.
  expect((await syncBooks()).n).toBe(0);
});

test('a subscriber that was deleted still pays its invoices', async () => {
  const invoice = issue();
  // This run creates the customer in the books. Once the subscriber is gone, the receipt can find
  // that customer only by its platTid.
  await syncBooks();
  const { tenants } = PLAT as PlatformStore;
  tenants.splice(
    tenants.findIndex(({ id }) => id === SUBSCRIBER),
    1,
  );
  recordSubPayment(SUBSCRIBER, { amount: 1380, date: '2026-07-15', inv: invoice.id });
  expect(await syncBooks()).toMatchObject({ errs: [] });
  expect(balances()?.[0]).toBe(0);
});

test('what was voided and entered again between two postings goes through at once', async () => {
  const [invoice, credited] = [issue(), issue()];
  const [receipt, other] = [pay(1380), pay(1380)];
  await syncBooks();
  voidSubPayment(receipt.id);
  voidSubPayment(other.id);
  voidSubInvoice(credited.id);
  // The new receipt needs the balance that the cancelled one still occupies in the books, so
  // cancellations have to be posted before receipts.
  recordSubPayment(SUBSCRIBER, { amount: 1380, date: '2026-07-15', inv: invoice.id });
  expect(await syncBooks()).toMatchObject({ errs: [] });
  expect(balances()?.[0]).toBe(0);
});

test('a document that is refused leaves no draft, is named, and is posted later', async () => {
  withBooks(() => {
    S.settings.lockDate = '2026-01-31';
  });
  const locked = issue();
  const open = issue({ date: '2026-07-01', from: '2026-07-01', to: '2026-07-31', qty: 1 });
  const { errs } = await syncBooks();
  expect(errs[0]).toBe(`${locked.no}: The period is locked through 2026-01-31. Cannot post on 2026-01-01`);
  expect(toast).toHaveBeenCalledWith(`Could not post: ${errs[0]}`, true);
  // The refused invoice was saved before issuing failed; the single remaining sale shows that
  // atomic undid it.
  expect([locked.bk, open.bk?.no, withBooks(() => S.sales.length)]).toEqual([undefined, 'INV-00001', 1]);
  withBooks(() => {
    S.settings.lockDate = '';
  });
  expect((await syncBooks()).errs).toEqual([]);
  // Numbers follow the order of posting, not the order in which the subscription invoices were
  // issued.
  expect(locked.bk?.no).toBe('INV-00002');
});

test('posting can be interrupted, and tries what fails once', () => {
  const locked = issue({ date: '2026-01-01' });
  issue({ date: '2026-07-01' });
  pay(1000);
  withBooks(() => {
    S.settings.lockDate = '2026-05-31';
  });
  // Creating the generator runs none of its code, so it can happen outside the books; each step
  // must run inside them.
  const work = postPending();
  let step = withBooks(() => work.next());
  while (!step?.done) step = withBooks(() => work.next());
  // The other invoice, the receipt, and the revenue of the months before the invoice.
  expect([step.value.n, step.value.errs]).toEqual([
    3,
    [`${locked.no}: The period is locked through 2026-05-31. Cannot post on 2026-01-01`],
  ]);
  // No marks were written in between, so a count of 0 shows that the books alone prevent a second
  // posting. The locked invoice fails again and isn't counted.
  expect(withBooks(() => completed(postPending()).n)).toBe(0);
});

test('an invoice without an amount is not posted, nor reported as a failure', async () => {
  issue({ disc: 100 });
  expect(await syncBooks()).toMatchObject({ n: 0, errs: [] });
});

test('a mark without its document in the books is posted again', async () => {
  const invoice = issue();
  Object.assign(invoice, { bk: { id: 'gone', no: 'INV-00009' } });
  // A number in recog is not believed without its entry in the books; only a dash counts as done
  // by itself.
  keepBIL().recog['2026-01'] = 'JV-00009';
  await syncBooks();
  expect([invoice.bk?.no, BIL().recog['2026-01']]).toEqual(['INV-00001', 'JV-00002']);
});

// Moving the clock to August closes July, which gives the third case a month to post.
test.each([
  ['an invoice', () => issue({ date: '2026-07-01' })],
  ['a receipt', () => pay(100)],
  ['the revenue of a month', () => setClock(() => Date.parse('2026-08-01T12:00:00Z'))],
])('two operators who post at the same moment post %s once', async (_, happen) => {
  issue();
  await syncBooks();
  happen();
  const post = (): unknown => completed(postPending());
  // The expected name is that of the unique keys registered for subscription billing, which refuse
  // the second of two equal postings.
  expect(withBooks(() => refusedAfter(post, post))).toEqual(['subscription billing']);
});

test('a month is recognised when it is over', async () => {
  issue();
  await syncBooks();
  setClock(() => Date.parse('2027-01-02T12:00:00Z'));
  await syncBooks();
  expect(revenueEntries()).toHaveLength(12);
  // The invoice stays unpaid, so 1380 is receivable. Deferred revenue reaches exactly 0 only if
  // the twelve rounded monthly amounts add up to 1200.
  expect(balances()).toEqual([1380, 0, 1200, 0]);
});
