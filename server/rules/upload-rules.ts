import type { RefusedRecord } from '../../src/cloud/contract.ts';
import type { Changeset, RecordChange } from '../../src/cloud/merging/changesets.rules.ts';
import { cjs, same } from '../../src/cloud/merging/hash.rules.ts';
import { fail, ltr, TErr } from '../../src/kernel/texts.ts';
import { REGISTER_TOLERANCE } from '../../src/ledger/assets/asset-category.ts';
import { depFor } from '../../src/ledger/assets/depreciation.ts';
import { type AnyRecord, type Books, joined, keyIn, type ListName, NOTHING, withSettings } from '../../src/ledger/books.ts';
import { EMP_ACC, ROLE_TYPES } from '../../src/ledger/chart.ts';
import { addDays, monthEnd, todayISO } from '../../src/ledger/dates.ts';
import { isRevaluation } from '../../src/ledger/documents/exchange.ts';
import { halfUnit, r2, SAME_QTY } from '../../src/ledger/money.ts';
import { ASSETS_STAY } from '../../src/ledger/posting/asset-accounts.ts';
import { COLLECTIONS, collectionOf, gateOf, isManual, isPosted, MANUAL } from '../../src/ledger/posting/collections.ts';
import { originOf } from '../../src/ledger/posting/document-entries.ts';
import { INVENTORY_STAYS, itemAccs } from '../../src/ledger/posting/item-accounts.ts';
import { openDate } from '../../src/ledger/posting/posting.ts';
import { documentOf, isReversal } from '../../src/ledger/posting/reversal.ts';
import type {
  Account,
  Bill,
  CategoryConversion,
  DepRun,
  Employee,
  JournalEntry,
  JournalLine,
  StockDoc,
  StockMove,
  VatSettlement,
} from '../../src/ledger/records.ts';
import { changesNature, NATURE_STAYS } from '../../src/ledger/rules/account-rules.ts';
import { checkBeside } from '../../src/ledger/rules/entry-rules.ts';
import { onAccountBy } from '../../src/ledger/rules/period-rules.ts';
import { isTakenBack, RECEIVED } from '../../src/ledger/rules/settlement-rules.ts';
import { VALUE_ROUNDING } from '../../src/ledger/rules/stock-rules.ts';
import { canBeBilledBy, canHaveGoods } from '../../src/ledger/stock/awaited-goods.ts';
import { averageOf } from '../../src/ledger/stock/issue-value.ts';
import type { Attachment } from '../../src/output/attachments/attachments.rules.ts';
import { checkPayment } from '../../src/tenancy/approvals/needed-approval.rules.ts';
import { isOutdated, type LandedCost } from '../../src/trading/landed-costs/landed-costs.rules.ts';
import { isOutdated as isCountOutdated, type StockCount } from '../../src/warehouse/counts/counts.rules.ts';
import { badRequest, notYours } from '../refusals.ts';
import { approvalOf, approvedIn, checkApproval, checkApprover, checkRequest, checkWaiting } from './approval-checks.ts';
import { type Check, type Context, ungatedOwners } from './check.ts';
import { checkLasting } from './posted-rules.ts';
import { mayCorrect, type Rights, rightsOf, uncovered, type Writer } from './rights.ts';
import { guardMember, guardRecord } from './service-guard.ts';

/** Checks each changed record of an upload: the writer's rights, and what may still change about posted records. */

const checkPosting: Check = (change, context) => {
  const { list, before, after } = change;
  const { can } = context.rights;
  const module = after && gateOf(list, after);
  if (!module || !isPosted(list, after) || isPosted(list, before) || approvalOf(change, context)) return;
  // Only manual entries are posted by themselves; the others are checked with their documents.
  if (list === 'entries' && (after as unknown as JournalEntry).src?.t !== 'manual') return;
  const owners = ungatedOwners(change, context);
  if (list === 'entries' && isRevaluation(after as unknown as JournalEntry, context.booksAfter)) owners.push('gl');
  if (!owners.some((owner) => can(`${owner}.create`)) && !can(`${module}.post`)) throw notYours();
};

/** Months of leases and prepaid costs count as posted only when somebody who may post them has done so. */
const checkProgress: Check = ({ list, before, after }, { rights: { can } }) => {
  const { progress = [] } = collectionOf(list) ?? {};
  const hasChanged = (field: string): boolean => cjs(before?.[field] ?? {}) !== cjs(after?.[field] ?? {});
  if (after && progress.some(hasChanged) && !can('gl.post')) throw notYours();
};

/** What the entry of a document has. The journal gives entries further fields, which say what they are for. */
const PLAIN: readonly string[] =
  'id no date memo ref src status lines at reversedBy reversalOf once closes brings along found'.split(' ');

/** Marks of entries that are prepared as drafts. */
const DRAFTED = ['recur', 'revenue'];

/**
 * Whether an entry can have its `once` mark: the mark begins with what the entry is for. Any other would keep somebody else
 * from posting the entry that it belongs to. Pages of earlier releases mark imports of opening balances, too.
 */
function mayMark(entry: JournalEntry): boolean {
  const { once = '', status, src, ref } = entry;
  const [kind = ''] = once.split(' ');
  const isFor = kind === src?.t || ref.toLowerCase().startsWith(kind.toLowerCase());
  return kind === 'opening' || (isManual(entry) && (DRAFTED.includes(kind) || (status === 'posted' && isFor)));
}

/**
 * A posted entry can't be edited. A new one has to match what its document posts, or the writer needs rights in the
 * ledger.
 */
const checkEntry: Check = (change, { booksBefore, booksAfter, rights: { can }, approved }) => {
  if (change.list !== 'entries') return;
  const [before, after] = [change.before, change.after] as unknown as [JournalEntry | undefined, JournalEntry | undefined];
  if (after && !before) checkBeside(after, booksBefore);
  // Only manual entries have drafts: colleagues would post any other without checking its document.
  const isByHand = !after?.src || after.src.t === 'manual' || same(after.src, before?.src);
  if (after?.status !== 'posted' && !isByHand) throw badRequest();
  if (after?.once && after.once !== before?.once && !mayMark(after)) throw badRequest();
  if (before?.status === 'posted' || after?.status !== 'posted') return;
  // Entries balance up to half of the smallest unit, so thousands of parts of it would add up.
  const isRounded = ({ dr, cr }: JournalLine): boolean => [dr, cr].every((amount) => Math.abs(amount - r2(amount)) < NOTHING);
  if (!after.reversalOf && !after.lines.every(isRounded)) throw badRequest();
  const isPlain = Object.keys(after).every((name) => PLAIN.includes(name));
  if (!isManual(after) && !isPlain) throw badRequest();
  const origin = originOf(after, booksBefore, booksAfter);
  if (origin === 'unknown')
    fail(
      `القيد ${after.no} لا يطابق ما يرحّله مستنده. قد تكون الحسابات تغيّرت في الوقت نفسه: رحّل المستند من جديد`,
      `Entry ${after.no} is not what its document posts. Accounts may have changed meanwhile: post the document again`,
    );
  const mayWrite =
    can('gl.post') ||
    // The approval of an accrual covers its reversal, too.
    approved.has(joined('entries', after.reversalOf ?? after.id)) ||
    (can('gl.cancel') && !!after.reversalOf) ||
    (can('gl.create') && isPlain && isRevaluation(after, booksAfter));
  if (origin === 'manual' && !mayWrite) throw notYours();
};

/** The day on which a change comes into the books: of entries, and of what has none, such as moves between warehouses. */
function postingDay({ list, before, after }: RecordChange): unknown {
  if (list === 'entries') return before?.['status'] !== 'posted' && after?.['status'] === 'posted' && after['date'];
  if (list === 'moves') return !before && after?.['date'];
  // An amount on account that is taken back opens its document again.
  return list === 'offsets' && after?.[before ? 'until' : 'date'];
}

/** Nothing comes into the locked period. */
const checkLock: Check = (change, { lock }) => {
  const date = postingDay(change);
  if (typeof date === 'string' && date <= lock)
    fail(
      `الفترة مقفلة حتى ${ltr(lock)}. لا يمكن التسجيل بتاريخ ${ltr(date)}`,
      `The period is locked through ${lock}. Cannot post on ${date}`,
    );
};

/** The mark of an entry that closes a year moves no money, but reports change with it, also those of the locked period. */
const checkClosingMark: Check = ({ list, before, after }, { lock, rights: { can } }) => {
  if (list !== 'entries' || !after || before?.['status'] !== 'posted' || (before['closes'] || '') === (after['closes'] || ''))
    return;
  if (!can('gl.post') || (String(after['date']) <= lock && !can('setup.manage'))) throw notYours();
};

/**
 * Rules find accounts by their system role, and approvals depend on it: the account that has one keeps it, its place in the
 * chart, and whether anything can be posted there.
 */
const checkAccount: Check = ({ list, before, after }, { booksBefore, rights }) => {
  if (list !== 'accounts') return;
  if (after?.['role'] && (after['emp'] || after['fa'])) throw notYours();
  // Every role creates the system accounts that its documents need, and everybody posts to them.
  const takesEntries = !!after?.['postable'] && after['active'] !== false;
  const isSound = takesEntries && (ROLE_TYPES[String(after['role'])] ?? after['type']) === after['type'];
  if (!before && after?.['role'] && !isSound) throw badRequest();
  if (!before) return;
  const keeps = (field: string): boolean => (before[field] || null) === (after?.[field] || null);
  if (!keeps('role') || (before['role'] && !['type', 'parent', 'postable', 'active', 'cash'].every(keeps)))
    fail(
      'حسابات النظام تبقى كما هي، ولا يتغير منها إلا الاسم',
      'System accounts stay as they are. Only their names can be changed',
    );
  if (after && changesNature(before as unknown as Account, after as unknown as Account, booksBefore)) fail(...NATURE_STAYS);
  // The accounts of single employees and assets are opened for them. Human resources and purchasing keep these accounts.
  const isForOther = !['emp', 'empKind', 'fa'].every(keeps);
  if (after && (isForOther || (!['type', 'cash', 'faCat'].every(keeps) && !rights.worksIn(['gl'])))) throw notYours();
};

/**
 * The personal accounts of employees stay their own: advances are paid to them, and claims are settled with them. So do the
 * accounts of single assets.
 */
const checkOwnAccounts: Check = ({ list, before, after }, { booksAfter }) => {
  const isOther = (field: string): boolean =>
    !!after?.[field] && after[field] !== before?.[field] && booksAfter.find('accounts', String(after[field]))?.fa !== after['id'];
  if (list === 'assets' && ['assetAcc', 'accAcc'].some(isOther)) throw notYours();
  if (list !== 'employees' || !after) return;
  const [former, present] = [before, after].map((record) => (record as unknown as Employee | undefined)?.accs);
  for (const { kind, type } of EMP_ACC) {
    const [code = '', earlier = ''] = [present?.[kind], former?.[kind]];
    if (code === earlier) continue;
    const account = booksAfter.find('accounts', code);
    const isOwn = !code || (account?.emp === after['id'] && account?.empKind === kind && account?.type === type);
    // The balance would stay behind on the former account.
    if (!isOwn || booksAfter.find('accounts', earlier))
      fail(`الحساب ${code || earlier} لا يخص هذا الموظف`, `Account ${code || earlier} does not belong to this employee`);
  }
};

/** Whether an entry comes of a schedule, such as a lease, which may pay from the bank. */
const isScheduled = ({ src, status, reversalOf }: JournalEntry): boolean =>
  status === 'posted' && !reversalOf && MANUAL.includes(src?.t ?? '') && src?.t !== 'manual';

/** Opening balances are imported with the right to write in the ledger, as documents of their own or as manual entries. */
const checkOpening: Check = ({ list, before, after }, { rights: { can } }) => {
  if (!after?.['opening'] || before?.['opening']) return;
  const isImported = list === 'entries' ? ((after as unknown as JournalEntry).src?.t ?? 'manual') === 'manual' : can('gl.create');
  if (['sales', 'bills', 'entries'].includes(list) && !isImported) throw notYours();
};

/** Receipts, payments and manual entries have approvals of their own. */
const checkPaid: Check = ({ list, before, after }, { booksAfter, writer }) => {
  if (list === 'entries' && !before && isScheduled(after as unknown as JournalEntry))
    checkPayment(String(after?.['id']), booksAfter, writer);
  const { movesMoney, entries = ['je'] } = collectionOf(list) ?? {};
  if (!movesMoney || list === 'vouchers' || !after) return;
  for (const field of entries) if (after[field] !== before?.[field]) checkPayment(String(after[field]), booksAfter, writer);
};

/** Whether an amount lies between two others: other changes of the upload may have come before it or after it. */
const isBetween = (amount: number, [one, other]: readonly [number, number]): boolean =>
  amount >= Math.min(one, other) - halfUnit() && amount <= Math.max(one, other) + halfUnit();

/** A run depreciates each asset by what the register says. One upload can have several runs. */
const checkDepreciation: Check = ({ list, before, after }, { booksBefore, booksAfter }) => {
  if (list !== 'depRuns' || before || after?.['status'] !== 'posted') return;
  const { period, date, lines } = after as unknown as DepRun;
  const isOfAssets = lines.every(({ asset: id, amt }) => {
    const asset = booksAfter.find('assets', id);
    const dueAfter = (posted: number): number => (asset ? depFor(asset, period, new Map([[id, posted]])) : 0);
    const [earlier, later] = [booksBefore, booksAfter].map((books) => books.sum('depreciation', id)) as [number, number];
    return isBetween(amt, [dueAfter(earlier), dueAfter(later - amt)]);
  });
  if (!isOfAssets || date !== monthEnd(period))
    fail(
      'تغيّرت الأصول أو إهلاكها في الوقت نفسه. شغّل إهلاك الشهر من جديد',
      'The assets or their depreciation have changed at the same moment. Run the depreciation of the month again',
    );
};

/** A settlement clears what is on the tax accounts at the end of its period. */
const checkSettlement: Check = ({ list, before, after }, { booksBefore, booksAfter }) => {
  if (list !== 'vatReturns' || before || !after) return;
  const { to, out, inn, after: previous = '' } = after as unknown as VatSettlement;
  // The rules refuse a second settlement of the same period.
  if (booksBefore.sum('periods', joined(list, previous))) return;
  const isTrue = [['vat_out', -out] as const, ['vat_in', inn] as const].every(([name, amount]) =>
    isBetween(amount, [onAccountBy(name, to, booksBefore), onAccountBy(name, to, booksAfter) + amount]),
  );
  if (!isTrue)
    fail(
      'رُحّلت ضريبة على هذه الفترة في الوقت نفسه. سوِّها من جديد',
      'VAT of this period was posted at the same moment. Settle it again',
    );
};

/** Whether all assets have left an account: only differences that the register doesn't have stay there. */
const isLeft = (account: string, books: Books): boolean => Math.abs(books.sum('credit balance', account)) <= REGISTER_TOLERANCE;

/** A category moves all assets that it has, from the accounts that it had. */
const checkConversion: Check = ({ list, before, after }, { booksBefore, booksAfter }) => {
  if (list === 'accounts' && after?.['converted'] && !before?.['converted'] && !isLeft(String(after['code']), booksAfter))
    throw badRequest();
  if (list !== 'conversions' || before || !after) return;
  const { cat, lines, assetAcc, accAcc } = after as unknown as CategoryConversion;
  const category = booksBefore.find('assetCats', cat);
  const isTrue = lines.every(({ asset: id, cost, accum }) => {
    const asset = booksAfter.find('assets', id) ?? booksBefore.find('assets', id);
    // The upload itself may depreciate the asset, too.
    const posted = [booksBefore, booksAfter].map((books) => books.sum('depreciation', id)) as [number, number];
    return asset?.cat === cat && cost === asset.cost && isBetween(accum - asset.openAccum, posted);
  });
  const isSame = !category || (category.assetAcc === assetAcc && category.accAcc === accAcc);
  if (!isTrue || !isSame || ![assetAcc, accAcc].every((account) => isLeft(account, booksAfter)))
    fail(
      'تغيّرت أصول الفئة أو حساباتها في الوقت نفسه. حوّلها من جديد',
      'The assets of the category or its accounts have changed at the same moment. Convert it again',
    );
};

/** An item with stock can't move to a category with another inventory account. */
const checkItem: Check = ({ list, before, after }, { booksBefore, booksAfter }) => {
  if (list !== 'items' || !before || !after || before['cat'] === after['cat']) return;
  const id = String(after['id']);
  const account = itemAccs(id, booksBefore).inv;
  if (account !== itemAccs(id, booksAfter).inv && booksBefore.sum('value', id) && booksAfter.sum('value', id))
    fail(
      `للصنف رصيد مخزون على الحساب ${account}، والتصنيف الجديد على حساب آخر`,
      `The item has stock on account ${account}, and the new category uses another account`,
    );
};

/** The goods of a category are on its inventory account, which stays the same once there are moves. */
const checkCategory: Check = ({ list, before, after }, { booksBefore, moves }) => {
  if (list !== 'itemCats' || !before || !after || before['invAcc'] === after['invAcc']) return;
  const moved = [...new Set(moves().map(({ item }) => item))].map((id) => booksBefore.find('items', id));
  if (moved.some((item) => (item?.cat || 'GEN') === after['id'])) fail(...INVENTORY_STAYS);
};

/** The assets of a category stay on its accounts, until each gets its own below new headers. */
const checkAssetCategory: Check = ({ list, before, after }, { booksBefore, booksAfter }) => {
  if (list !== 'assetCats' || !before || !after || !booksBefore.sum('references', joined(list, String(after['id'])))) return;
  const isOther = (field: string): boolean =>
    before[field] !== after[field] && booksAfter.find('accounts', String(after[field]))?.postable !== false;
  if (['assetAcc', 'accAcc'].some(isOther)) fail(...ASSETS_STAY);
};

/** Landed costs go to the goods that are on hand when they are stored, and to the cost of those that are sold. */
const checkLanded: Check = ({ list, before, after }, { booksBefore, booksAfter }) => {
  const record = after as unknown as LandedCost | undefined;
  if (list === 'landed' && !before && record?.status === 'posted' && isOutdated(record, booksBefore, booksAfter))
    fail(
      'حرّك مستخدم آخر البضاعة نفسها في الوقت نفسه. وزّع التكاليف من جديد',
      'Somebody else has moved the same goods at the same moment. Allocate the costs again',
    );
};

/** A count adjusts the books from what they hold when it is stored. An approved one was compared when it was submitted. */
const checkCounted: Check = ({ list, before, after }, { booksBefore, booksAfter }) => {
  if (list !== 'counts' || !after || after['status'] === before?.['status'] || before?.['status'] === 'pending') return;
  if (isCountOutdated(after as unknown as StockCount, booksBefore, booksAfter))
    fail(
      'تحركت بضاعة هذا الجرد في الوقت نفسه. راجع الفروقات ثم رحّل التسوية من جديد',
      'Goods of this count were moved at the same moment. Check the differences and post the adjustment again',
    );
};

/** Records that others name by an id alone: two of them can't have the same one. */
const WITH_SHARED_IDS: Readonly<Record<string, ListName>> = {
  sales: 'bills',
  bills: 'sales',
  vouchers: 'entries',
  entries: 'vouchers',
};

/** Receipts, payments and amounts on account name documents by their ids, and so do stock moves: each has its own. */
const checkId: Check = ({ list, before, after }, { booksAfter }) => {
  if (before || !after) return;
  const other = WITH_SHARED_IDS[list];
  const id = String(after['id']);
  if ((other && booksAfter.find(other, id)) || (collectionOf(list)?.moves && isReversal(id))) throw badRequest();
};

/** Their drafts have no number: it would use up those of others. */
const NUMBERED_WHEN_POSTED = ['sales', 'bills', 'entries', 'payrolls', 'prodOrders', 'settlements'];

/** What is posted has a number. The tax authority also knows an invoice by its count and id, unless it is an opening one. */
const checkNumber: Check = ({ list, before, after }) => {
  if (!after || !gateOf(list, after) || isPosted(list, before)) return;
  const { numbered = 'id' } = collectionOf(list) ?? {};
  const counted = list === 'sales' ? ['icv', 'uuid'] : [];
  if (isPosted(list, after)) {
    const needed = [numbered, ...(after['opening'] ? [] : counted)];
    if (!needed.every((field) => after[field])) throw badRequest();
  } else if (NUMBERED_WHEN_POSTED.includes(list) && [numbered, ...counted].some((field) => after[field] && !before?.[field]))
    throw badRequest();
};

/** Cash accounts are assets: on an expense account, a receipt would write off what a customer owes. */
const checkCashAccount: Check = ({ list, before, after }) => {
  if (list !== 'accounts' || !after?.['cash'] || after['type'] === 'asset') return;
  const wasSo = before?.['cash'] && before['type'] === after['type'];
  if (!wasSo) fail('حساب النقدية يجب أن يكون من الأصول', 'A cash account must be an asset');
};

/** Receipts and payments need a cash or bank account, and so does what is paid for an asset or received for it. */
const checkCash: Check = ({ list, before, after }, { booksAfter }) => {
  const isWrong = (field: string): boolean =>
    after?.[field] !== before?.[field] && !booksAfter.find('accounts', String(after?.[field]))?.cash;
  const isPaid = (field: string): boolean => !!after?.[field] && isWrong(field);
  if ((list === 'vouchers' && after && isWrong('method')) || (list === 'assets' && ['method', 'dispMethod'].some(isPaid)))
    fail('اختر الصندوق أو البنك', 'Choose a cash or bank account');
};

/**
 * While its record exists, an attachment can be taken from it only by its uploader or an administrator. The files of a
 * request move to the record that comes of it.
 */
const checkFile: Check = ({ list, before, after }, { booksAfter, writer: { username, role } }) => {
  if (list === 'attachments' && !before && after?.['by'] !== username) throw notYours();
  const file = before as Attachment | undefined;
  if (list !== 'attachments' || !file?.ref || file.by === username || role?.id === 'admin') return;
  const request = file.k === 'request' && booksAfter.find('requests', file.ref);
  if (after && (request ? request.status !== 'pending' : after['ref'] === file.ref && after['k'] === file.k)) return;
  if (COLLECTIONS.some(({ name }) => booksAfter.find(name as ListName, file.ref ?? '')))
    fail('حذف المرفق متاح لمن رفعه أو لمدير النظام', 'Only the uploader or an administrator can delete this attachment');
};

/** Who has made a record or a part of it, such as a step of a request or the handover of goods. */
function* signaturesIn(value: unknown): Generator<unknown> {
  if (typeof value !== 'object' || !value) return;
  if ('by' in value) yield value.by;
  for (const part of Object.values(value)) yield* signaturesIn(part);
}

/** Scans can be changed or deleted only by the user who made them, and nobody signs in the name of somebody else. */
const checkAuthor: Check = ({ list, before, after }, { writer: { id, username } }) => {
  const author = collectionOf(list)?.author;
  if (author && [before, after].some((record) => record && record[author] !== username)) throw notYours();
  // The history of receipts and payments has names as they are shown.
  if (list === 'vouchers') return;
  const known = new Map<unknown, number>();
  for (const by of signaturesIn(before)) known.set(by, (known.get(by) ?? 0) + 1);
  for (const by of signaturesIn(after)) {
    const left = known.get(by) ?? 0;
    known.set(by, left - 1);
    if (left <= 0 && by && by !== username && by !== id) throw notYours();
  }
};

/**
 * A goods receipt counts as billed by a bill of its supplier, if it names one, and a delivery as invoiced by such an invoice.
 * A bill that was not made for the receipt has to wait for its goods. While the bill or invoice stands, the goods stay with it.
 */
const checkBilled: Check = ({ list, before, after }, { booksAfter }) => {
  if (list !== 'stockDocs' || !after) return;
  for (const [field, owners, kind] of [['billed', 'bills', 'grn'] as const, ['invoiced', 'sales', 'dn'] as const]) {
    const [former, owner] = [before, after].map((record) => String(record?.[field] ?? '')) as [string, string];
    if (owner === former) continue;
    if (former && !isTakenBack(former, booksAfter)) throw notYours();
    if (!owner) continue;
    const document = booksAfter.find(owners, owner);
    const isOfOther = after['kind'] !== kind || (after['ct'] && document?.ct !== after['ct']);
    if (!document || !canHaveGoods(document) || before?.['status'] === 'cancelled' || isOfOther) throw notYours();
    if (kind === 'grn' && !canBeBilledBy(after as unknown as StockDoc, document as Bill, booksAfter)) fail(...RECEIVED);
  }
};

/** The last day on which something can be taken back. Devices may be ahead of the server by some hours. */
const lastDay = (): string => addDays(openDate(todayISO()), 1);

/** A document is cancelled today, or on its own day if that is later. Until then, reports would count it. */
const checkCancelDay: Check = ({ list, before, after }, { booksAfter }) => {
  if (before || !after || !(after['reversalOf'] || (list === 'moves' && isReversal(String(after['doc']))))) return;
  const reversed = booksAfter.find('entries', String(after['reversalOf'] ?? ''));
  if (reversed && isManual(reversed)) return;
  const id = documentOf(String(after['doc'] ?? ''));
  const document = reversed ?? booksAfter.find('stockDocs', id) ?? booksAfter.find('landed', id);
  const date = String(after['date']);
  if (document && date > document.date && date > lastDay())
    fail('تاريخ الإلغاء لا يكون بعد اليوم', 'A document cannot be cancelled on a later day than today');
};

/** An amount on account is taken back today, or with the receipt that brought it: before a later day, it could be used twice. */
const checkOffset: Check = ({ list, before, after }, { booksBefore, booksAfter }) => {
  if (list !== 'offsets' || String(after?.['until'] ?? '') <= lastDay()) return;
  if (!collectionOf(list)?.follows?.(before as never, after as never, booksBefore, booksAfter)) throw badRequest();
};

const checkDocument: Check = (change, context) =>
  checkLasting(change, context.booksBefore, mayCorrect(change.before, context.rights) || !!approvalOf(change, context));

const checkService: Check = (change, { booksBefore, writer }) => guardRecord(change, booksBefore, writer);

const CHECKS: readonly Check[] = [
  // Before those that need other records: what it reads is then loaded together with these.
  checkId,
  checkWaiting,
  checkApproval,
  checkPosting,
  checkProgress,
  checkDocument,
  checkEntry,
  checkLock,
  checkClosingMark,
  checkAccount,
  checkOwnAccounts,
  checkOpening,
  checkPaid,
  checkItem,
  checkCategory,
  checkAssetCategory,
  checkDepreciation,
  checkSettlement,
  checkConversion,
  checkLanded,
  checkCounted,
  checkNumber,
  checkCashAccount,
  checkCash,
  checkFile,
  checkBilled,
  checkCancelDay,
  checkOffset,
  checkRequest,
  checkApprover,
  checkService,
  checkAuthor,
];

/** A refused record of an upload, with the reason. */
export interface Refused extends Pick<RefusedRecord, 'c' | 'id'> {
  error: TErr;
}

const partOf = ({ list, before, after }: RecordChange): Omit<Refused, 'error'> => ({
  c: list,
  id: keyIn(list, (after ?? before) as AnyRecord),
});

export const refusedChange = (change: RecordChange, error: TErr): Refused => ({ ...partOf(change), error });

/**
 * The earliest lock date during the upload: one upload can post into a month and then lock it, or unlock a month, post
 * into it and lock it again.
 */
function lowestLock({ audit }: Changeset, booksBefore: Books, booksAfter: Books, { can }: Rights): string {
  const moves = can('setup.manage') ? audit.filter(({ act, what }) => what === 'period' && ['lock', 'unlock'].includes(act)) : [];
  const dates = [booksBefore, booksAfter].map(({ settings }) => settings.lockDate || '');
  return [...dates, ...moves.map(({ act, ref }) => (act === 'lock' ? (ref ?? '') : ''))].sort()[0] as string;
}

/**
 * Goes through the moves in their order. A cancellation can leave value without goods, or goods with a negative value: only
 * the adjustment that then brings them back to their average cost belongs to it.
 */
function differencesIn(changes: readonly RecordChange[], books: Books): Context['differences'] {
  const moves = changes.flatMap(({ list, before, after }) =>
    list === 'moves' && !before ? [after as unknown as StockMove] : [],
  );
  const adjusted = new Set(moves.flatMap(({ item, qty }) => (qty ? [] : [item])));
  const stock = new Map([...adjusted].map((id) => [id, { qty: books.sum('quantity', id), value: books.sum('value', id) }]));
  /** The last cancellation of each item, and the average cost before it. */
  const cancelled = new Map<string, { doc: string; average: number }>();
  const differences = new Set<string>();
  for (const { doc, item, qty, value } of moves) {
    const present = stock.get(item);
    if (!present) continue;
    const last = cancelled.get(item);
    if (isReversal(doc)) {
      if (last?.doc !== doc) cancelled.set(item, { doc, average: averageOf(books.find('items', item), present) });
    } else if (last) {
      const worth = present.qty > SAME_QTY ? present.qty * last.average : 0;
      const isLeft = present.qty <= SAME_QTY || present.value < 0;
      if (!qty && isLeft && Math.abs(present.value + value - worth) <= VALUE_ROUNDING) differences.add(joined(doc, item));
      cancelled.delete(item);
    }
    present.qty += qty;
    present.value += value;
  }
  return differences;
}

/** The changes that the writer may not make, with the reasons. */
export function notPermitted(
  changes: Changeset,
  booksBefore: Books,
  booksAfter: Books,
  writer: Writer,
  moves: Context['moves'],
): Refused[] {
  const rights = rightsOf(writer);
  const { records, members } = uncovered(changes, booksBefore, booksAfter, rights);
  if (records.length || members.length)
    return [
      ...records.map((change) => refusedChange(change, notYours())),
      ...members.map(({ name }) => ({ c: name, id: '', error: notYours() })),
    ];
  const refused: Refused[] = [];
  const lock = lowestLock(changes, booksBefore, booksAfter, rights);
  const [approved, differences] = [approvedIn(changes.records), differencesIn(changes.records, booksBefore)];
  const context = { booksBefore, booksAfter, writer, rights, lock, moves, approved, differences };
  const attempt = (part: Omit<Refused, 'error'>, check: () => void): void => {
    try {
      check();
    } catch (error) {
      if (!(error instanceof TErr)) throw error;
      refused.push({ ...part, error });
    }
  };
  withSettings(booksAfter.settings, () => {
    for (const change of changes.records)
      attempt(partOf(change), () => {
        for (const check of CHECKS) check(change, context);
      });
  });
  for (const change of changes.members) attempt({ c: change.name, id: '' }, () => guardMember(change, writer));
  return refused;
}
