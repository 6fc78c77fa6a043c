import type { Lost } from '../../cloud/merging/replica.rules.ts';
import { keep } from '../../kernel/atomic.ts';
import { nowISO } from '../../kernel/clock.ts';
import { oneAtATime } from '../../kernel/one-at-a-time.ts';
import { uid } from '../../kernel/random.ts';
import { OWNER, type PlatformOwner, S, type TenantRecord, UI } from '../../kernel/state.ts';
import { fail, L } from '../../kernel/texts.ts';
import type { CompanyData } from '../../ledger/records.ts';
import { openReport } from '../../reports/catalogue.ts';
import { go } from '../../shell/frame.ts';
import { toast } from '../../shell/messages.ts';
import { advance, pause } from '../../shell/slices.ts';
import { newBooks } from '../../tenancy/companies.ts';
import { EDITION } from '../../tenancy/edition.ts';
import { pAudit, storedForm } from '../../tenancy/stores.ts';
import { activeAdmin, openAsSupport } from '../../tenancy/support.ts';
import { subscriber } from '../subscribers.ts';
import { BIL, billCur, keepBIL } from './billing.ts';
import { booksLink, withBooks } from './own-books.ts';
import { missingMarks, type Posted, postPending, writeMarks } from './postings.ts';

/** Keeps the operator's own books in step with the billing of subscribers. */

/** Work in the operator's books runs one at a time. */
const inTurn = oneAtATime();

/** Brings the present books to this page in full. */
async function fetchBooks(): Promise<ReturnType<typeof booksLink>> {
  const link = booksLink();
  if (!link) return undefined;
  await EDITION.subscribers.fetchUsers(link.tid);
  await EDITION.storage.fetch(link.cid);
  return link;
}

/** Runs a function in the present books. */
async function inFullBooks<T>(run: () => T): Promise<T | undefined> {
  if (!(await fetchBooks())) return undefined;
  // Large books take a moment to arrive, to open and to work in.
  await pause();
  withBooks(() => {});
  await pause();
  return withBooks(run);
}

/** Longer than other slices: for each of them, the books are opened and saved. */
const SLICE_MS = 100;

/** Posts everything pending, in slices. */
async function postAll(): Promise<Posted> {
  const work = postPending();
  const postSome = (): IteratorResult<void, Posted> => advance(work, SLICE_MS);
  let step = await inFullBooks(postSome);
  while (step && !step.done) {
    await pause();
    step = withBooks(postSome);
  }
  return step?.value ?? { n: 0, months: [], errs: [] };
}

/** How many records are marked before the page gets its turn. */
const AT_ONCE = 250;

/**
 * Posts everything pending in the operator's books. The billing records are marked only when the books are stored: if
 * another operator has posted the same at that moment, the books take one of the two, and the second look finds it there.
 */
export const syncBooks = (): Promise<Posted> =>
  inTurn(async () => {
    let posted = await postAll();
    if (posted.n && !(await EDITION.storage.stored())) posted = await postAll();
    if (!(await EDITION.storage.stored())) return posted;
    await pause();
    const marks = withBooks(() => missingMarks(posted.months)) ?? [];
    for (let from = 0; from < marks.length; from += AT_ONCE)
      await EDITION.subscribers.change(() => writeMarks(marks.slice(from, from + AT_ONCE)));
    const [failure] = posted.errs;
    if (failure) toast(L('تعذر ترحيل: ', 'Could not post: ') + failure, true);
    return posted;
  });

const POSTED = ['platTid', 'subInvoice', 'subReceipt', 'subRevenue'];

/** Whether another operator was faster with a posting of the billing. `syncBooks` then finds it in the books. */
export const isPostedByOther = ({ changeset: { records } }: Lost): boolean =>
  records.some(({ before, after }) => !before && POSTED.some((field) => after?.[field]));

/** Posts in the background after a change of the billing. A failure doesn't undo that change. */
export async function autoSync(): Promise<void> {
  try {
    if (booksLink()) await syncBooks();
  } catch (error) {
    console.error(error);
  }
}

/** The books of a new company in the seller's name, in the currency of its invoices. */
function sellersBooks(): CompanyData {
  const { ar, en, vat, cr, city, country } = BIL().seller;
  const books = newBooks({ ar, en, vat, cr, city, country });
  books.settings.currency = billCur();
  return books;
}

/** Creates the operator's own books, unless there are some, and posts what was billed until now. */
export async function createBooks(): Promise<Posted | undefined> {
  if (booksLink()) return undefined;
  const { ar, en } = BIL().seller;
  const operator = OWNER as PlatformOwner;
  const created = nowISO();
  const record: TenantRecord = {
    id: `T${uid().slice(0, 7)}`,
    code: 'TQ-BOOKS',
    ar,
    en,
    internal: true,
    contact: { name: operator.ar, email: operator.email, phone: '' },
    companies: [{ id: `C${uid().slice(0, 7)}`, ar, en, created }],
    created,
    notes: '',
  };
  await EDITION.subscribers.addBooks(record, storedForm(sellersBooks()) as CompanyData);
  await EDITION.subscribers.change(() => {
    keepBIL().books = { tid: record.id, cid: record.companies[0]?.id ?? '' };
    pAudit('create books', record.code);
  });
  return syncBooks();
}

/** Writes the seller's names and numbers into the identity of the books' company. */
export const nameBooks = (): Promise<unknown> =>
  inTurn(() =>
    inFullBooks(() => {
      const { ar, en, vat, cr, city } = BIL().seller;
      Object.assign(keep(S.settings.company), { ar, en, vat, cr, city });
    }),
  );

/** Opens the operator's own books as their administrator: the dashboard, or a report. */
export async function openMyCompany(report?: string): Promise<void> {
  const created = await createBooks();
  if (created) toast(L('أُنشئت حسابات شركتك', 'Your company books were created') + (created.n ? ` · ${created.n}` : ''));
  else await autoSync();
  const { tid, cid } = (await fetchBooks()) ?? fail('لم تعد حسابات شركتك موجودة', 'Your company books no longer exist');
  const admin = activeAdmin(tid) ?? fail('لا يوجد مستخدم مدير', 'No admin user');
  openAsSupport(subscriber(tid), admin, 'open my company', cid);
  if (report) openReport(report);
  else if (UI.route !== 'dash') go('dash');
}
