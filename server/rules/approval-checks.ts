import type { RecordChange } from '../../src/cloud/merging/changesets.rules.ts';
import { cjs, same } from '../../src/cloud/merging/hash.rules.ts';
import { fail } from '../../src/kernel/texts.ts';
import { type AnyRecord, type Books, joined } from '../../src/ledger/books.ts';
import { withheldTax } from '../../src/ledger/documents/bills.ts';
import { mostCents } from '../../src/ledger/documents/credited-lines.ts';
import { counterLine, REPLACED } from '../../src/ledger/documents/vouchers.ts';
import { halfUnit, r2, r4, sum } from '../../src/ledger/money.ts';
import { type Collection, collectionOf, isPosted } from '../../src/ledger/posting/collections.ts';
import { itemAccs } from '../../src/ledger/posting/item-accounts.ts';
import { docTotals, withRates } from '../../src/ledger/posting/lines.ts';
import { journalLine } from '../../src/ledger/posting/posting.ts';
import { comesIn } from '../../src/ledger/posting/stock-entry.ts';
import type {
  Bill,
  BillLine,
  JournalEntry,
  PayrollRun,
  Sale,
  SaleLine,
  StockDoc,
  StockDocLine,
  Voucher,
} from '../../src/ledger/records.ts';
import { BOOK_RULES, type Wrong } from '../../src/ledger/rules/book-rules.ts';
import { type GatedList, movementOf, needsNewApproval, ruleFor } from '../../src/tenancy/approvals/needed-approval.rules.ts';
import {
  type ApprovalRequest,
  draftIds,
  hasDrafts,
  mayDecide,
  mayWithdraw,
  RTYPES,
  serviceNames,
} from '../../src/tenancy/approvals/requests.rules.ts';
import { notYours } from '../refusals.ts';
import { type Check, type Context, ungatedOwners } from './check.ts';
import { isAccountant, mayCorrect, modulesOf } from './rights.ts';

/** Checks approvals: a record that an approval rule covers can only be posted by approving a request for it. */

/** The ids of the records that a request posts, or has posted. */
const idsOf = (request: ApprovalRequest): string[] => (request.ref ? draftIds(request) : [request.result ?? '']);
const placesOf = (request: ApprovalRequest): string[] => idsOf(request).map((id) => joined(RTYPES[request.type].list, id));

const isNewly = (status: ApprovalRequest['status'], { before, after }: RecordChange): boolean =>
  after?.['status'] === status && before?.['status'] !== status;

/** The requests that an upload approves, by the records that they post. */
export const approvedIn = (changes: readonly RecordChange[]): Context['approved'] =>
  new Map(
    changes
      .filter((change) => change.list === 'requests' && isNewly('approved', change))
      .map(({ after }) => after as unknown as ApprovalRequest)
      .filter(({ type }) => Object.hasOwn(RTYPES, type))
      .flatMap((request) => placesOf(request).map((place) => [place, request] as const)),
  );

/** The approved request that posts this record. */
export const approvalOf = ({ list, after }: RecordChange, { approved }: Context): ApprovalRequest | undefined =>
  approved.get(joined(list, String(after?.['id'])));

/** Adds up the quantities of equal lines: posting values issues and returns, and splits lines by lot, bin and the delivery of returned goods. */
function quantities(document: Readonly<StockDoc>): unknown {
  const totals = new Map<string, number>();
  for (const line of document.lines) {
    const { qty, value, bin, bin2, lot, exp, sns, picked, dn, cost = 0, ...others } = line;
    const key = cjs(filled({ ...others, cost: comesIn(document, line) && !document.creditNote && cost }));
    totals.set(key, r4((totals.get(key) ?? 0) + qty));
  }
  return [...totals].sort();
}

/** The fields that posting sets on each kind of record, whatever the approver saw. */
const SET: Record<GatedList, readonly string[]> = {
  sales: ['issuedAt', 'icv', 'uuid', 'part'],
  bills: [],
  vouchers: ['created', 'edited', 'editedBy', 'history'],
  stockDocs: ['created', 'total'],
  entries: ['at'],
  payrolls: ['known', 'stayed'],
};
const SET_ON_ALL = ['id', 'no', 'status', 'je', 'pending', 'rejectNote', 'approvedBy'];

/** What posting works out anew. On a posted record, this changes nothing that posting hasn't done already. */
const WORKED_OUT: Record<GatedList, (record: never) => object> = {
  // The cents of a credit note follow from what is credited and paid when it is issued.
  sales(sale: Sale) {
    const kept = keepRates(sale);
    return { ...kept, lines: kept.lines.map(({ cents, ...line }) => line) };
  },
  bills(bill: Bill) {
    const kept = keepRates(bill);
    return {
      ...kept,
      lines: kept.lines.map(({ assets, ...line }) => line),
      wht: Math.max(0, withheldTax(bill, docTotals(bill).net)),
    };
  },
  vouchers(voucher: Voucher) {
    const { ct, lines, fxAdj, alloc, bankLine, payFor } = voucher;
    const own = !ct && lines?.length ? lines.map(counterLine) : undefined;
    // Payments from a bank statement or a payment link settle what is open when they are approved.
    const settles = !bankLine && !payFor;
    return {
      ...voucher,
      ...(own && { lines: own, counterAcc: own[0]?.acc }),
      amount: own ? sum(own, ({ amt }) => amt) : r2(voucher.amount),
      fxAdj: settles && r2(fxAdj ?? 0),
      alloc: settles && (alloc ?? []).map(({ doc, amt }) => ({ doc, amt: r2(amt) })).filter(({ amt }) => amt),
    };
  },
  stockDocs: (document: StockDoc) => ({
    ...document,
    lines: quantities(document),
    // The bill of a goods receipt says where its goods are.
    ...(document.kind === 'grn' && { adjAcc: '' }),
  }),
  entries: (entry: JournalEntry) => ({ ...entry, lines: entry.lines.map(journalLine).filter(({ dr, cr }) => dr || cr) }),
  payrolls: (run: PayrollRun) => ({ ...run, lines: run.lines.map(({ loans, ...line }) => line) }),
};

/** Gives a draft the tax rates that it will keep. */
function keepRates<D extends Sale | Bill>(document: D): D {
  const { status, lines, fc } = document;
  if (status !== 'draft') return document;
  return { ...document, lines: withRates<SaleLine | BillLine>(lines), ...(fc && { fc: { ...fc, lines: withRates(fc.lines) } }) };
}

/** A value in one order, without empty parts: a missing field means the same as an empty one. */
function filled(value: unknown): unknown {
  if (Array.isArray(value)) return value.length ? value.map(filled) : undefined;
  if (typeof value !== 'object') return value || undefined;
  const parts = Object.entries(value ?? {}).map(([name, part]) => [name, filled(part)] as const);
  const present = parts.filter(([, part]) => part !== undefined).sort(([a], [b]) => (a < b ? -1 : 1));
  return present.length ? Object.fromEntries(present) : undefined;
}

/**
 * Whether a payroll repays the advances that its draft does. It can repay more, as posting finds those that were paid out
 * since.
 */
const repaysAsShown = (shown: Partial<PayrollRun>, posted: Partial<PayrollRun>): boolean => {
  const repaid = ({ lines }: Partial<PayrollRun>, n: number): number => sum(lines?.[n]?.loans ?? [], ({ amt }) => amt);
  return (posted.lines ?? []).every((_, n) => repaid(posted, n) >= repaid(shown, n));
};

/** Whether a posted record is what the approver saw. Whatever can be added to it later can be there already. */
function isAsShown(list: GatedList, shown: object, posted: object): boolean {
  const { changes = [], additions = [] } = collectionOf(list)?.lasting ?? {};
  const later = [...changes, ...additions];
  const [before, after] = [shown, posted].map((record) => filled(WORKED_OUT[list](record as never)) as AnyRecord) as [
    AnyRecord,
    AnyRecord,
  ];
  return Object.keys({ ...before, ...after }).every(
    (name) =>
      [...SET_ON_ALL, ...SET[list]].includes(name) ||
      (later.includes(name) && before[name] === undefined) ||
      same(before[name], after[name]),
  );
}

const isWaiting = (id: unknown, books: Books): boolean => books.find('requests', String(id))?.status === 'pending';

const drafts = new WeakMap<object, ReadonlySet<string>>();

/** Whether a request is for this draft. That of an import has thousands. */
function isOf(request: Readonly<ApprovalRequest>, id: string): boolean {
  const all = drafts.get(request) ?? new Set(draftIds(request));
  drafts.set(request, all);
  return all.has(id);
}

/** A draft can't be changed while its approval request is pending. It waits for its own request, not for that of another one. */
export const checkWaiting: Check = ({ before, after }, { booksBefore, booksAfter }) => {
  const pending = before?.['pending'];
  const awaited = after?.['pending'];
  const request = awaited && awaited !== pending ? booksAfter.find('requests', String(awaited)) : undefined;
  if (awaited && awaited !== pending && !(request && isOf(request, String(after['id'])))) throw notYours();
  if (pending && isWaiting(pending, booksBefore) && isWaiting(pending, booksAfter))
    fail('المستند بانتظار الاعتماد. اسحب الطلب أولاً', 'The document is awaiting approval. Withdraw the request first');
};

/**
 * The posted record must have the content that the approver saw: that of the waiting draft, or of the request itself. Only
 * a request to correct a receipt or payment names it.
 */
function checkShown({ list, before, after }: RecordChange, { id, payload }: ApprovalRequest, books: Books): void {
  const requested = payload as AnyRecord | null;
  const corrected = requested?.['id'];
  const isOther = corrected ? corrected !== after?.['id'] : isPosted(list, before);
  // What a correction doesn't replace stays on the voucher.
  const kept = corrected ? { ...before, ...Object.fromEntries(REPLACED.map((name) => [name, undefined])) } : {};
  const shown = requested ? { ...kept, ...requested } : isWaiting(id, books) && before;
  const isShown = !shown || (isAsShown(list as GatedList, shown, after as object) && repaysAsShown(shown, after as object));
  if (isOther || !isShown)
    fail('المستند المرحّل يختلف عن الطلب المعتمد', 'The posted document differs from the request that was approved');
}

/** The operator's page posts the fees of subscribers by itself. */
const isBilling = ({ subInvoice, subReceipt, subRevenue }: AnyRecord): boolean => !!(subInvoice || subReceipt || subRevenue);

/** Whether a new receipt or payment was posted and then corrected before it was uploaded: its former entries are reversed. */
function wasCorrected({ id, history = [] }: Voucher, books: Books): boolean {
  // Asks for all of them first, so that they are loaded together.
  const entries = history.map(({ je }) => books.find('entries', je));
  return entries.length > 0 && entries.every((entry) => entry?.src?.id === id && !!entry.reversedBy);
}

/**
 * Whether an adjustment only settles the difference of value that a cancellation leaves, with the cost of sales. Pages of the former
 * release settle it with the account for adjustments.
 */
function settlesDifference({ list, after }: RecordChange, { booksAfter, differences }: Context): boolean {
  const { id, kind, adjAcc, lines } = after as unknown as StockDoc;
  const isSettled = ({ item, qty }: StockDocLine): boolean =>
    !qty && differences.has(joined(id, item)) && (!adjAcc || adjAcc === itemAccs(item, booksAfter).cogs);
  return list === 'stockDocs' && kind === 'adj' && lines.every(isSettled);
}

/**
 * The fault of balances that two users have imported at the same moment. Each page took its own for the first ones, which need no
 * approval. What documents bring is noted on their entries.
 */
const broughtTwice = (record: AnyRecord, books: Books): Wrong | undefined => {
  const { brings } = (books.find('entries', String(record['je'])) ?? record) as Partial<JournalEntry>;
  return brings?.map((key) => BOOK_RULES.get('brought')?.check(key, books)).find(Boolean);
};

/** Refuses a record that is posted without the approval that a rule requires. */
export const checkApproval: Check = (change, context) => {
  const { list, before, after } = change;
  const { booksBefore, booksAfter, writer } = context;
  if (!isPosted(list, after) || (writer.ownBooks && isBilling(after))) return;
  if (isPosted(list, before) && (list !== 'vouchers' || before['je'] === after['je'])) return;
  const rule = settlesDifference(change, context)
    ? undefined
    : ruleFor(list, after, booksAfter, writer.rules, undefined, booksBefore);
  const request = approvalOf(change, context);
  const isCorrected = list === 'vouchers' && (!!before || wasCorrected(after as never, booksAfter));
  const approved = isCorrected && (before ?? request?.payload);
  if (approved && !needsNewApproval(approved as Voucher, after as never, rule, writer.role)) return;
  if (request) checkShown(change, request, booksBefore);
  else if (rule && !ungatedOwners(change, context).length) {
    const { ar, en } = broughtTwice(after, booksAfter) ?? {
      ar: 'قواعد الاعتماد تشمل هذا المستند، فلا يُرحّل قبل اعتماده. أرسله للاعتماد',
      en: 'An approval rule covers this document, so it cannot be posted before it is approved. Send it for approval',
    };
    fail(ar, en);
  }
};

/** A request without its decision, as text. */
const filed = ({ status, decidedBy, decidedAt, note, result, people, ...request }: ApprovalRequest): string => cjs(request);

/** A credit note's cents may have changed since its request was filed. */
const mayDiffer = ({ kind, lines }: Partial<Sale>): number => (kind === 'cn' ? mostCents(lines ?? []) : 0) + halfUnit();

/** The rule that covers what a request posts: one of several drafts, or their sum. */
function coveringRule(list: string, records: readonly object[], { booksAfter, writer: { rules } }: Context, before?: Books) {
  const movements = records.flatMap((record) => movementOf(list, record) ?? []);
  const [first] = movements;
  const total = records.length > 1 && first ? { ...first, amount: sum(movements, ({ amount }) => amount) } : undefined;
  for (const record of records) {
    const rule = ruleFor(list, record, booksAfter, rules, total, before);
    if (rule) return rule;
  }
  return undefined;
}

/** Whether a new request matches its documents: the type, the amount and the roles that may approve it. */
function describes(request: ApprovalRequest, context: Context): boolean {
  const { booksAfter, writer } = context;
  const { id, type, amount, payload, roles, status } = request;
  const { list } = RTYPES[type];
  if (!!payload === hasDrafts(type) || (payload && (payload as AnyRecord)['kind'] !== type)) return false;
  // Asks for all of them first, so that they are loaded together.
  const found = payload ? [payload] : idsOf(request).map((draft) => booksAfter.find(list, draft));
  const records = found.flatMap((record) => record ?? []);
  if (records.length < found.length || new Set(records).size < records.length) return false;
  if (hasDrafts(type) && status === 'pending' && records.some((record) => (record as AnyRecord)['pending'] !== id)) return false;
  const movements = records.map((record) => movementOf(list, record));
  // The value of a stock document is only known when it is posted.
  const isTrue =
    movements.every((movement) => movement?.type === type) &&
    (list === 'stockDocs' ||
      Math.abs(sum(movements, (movement) => movement?.amount) - amount) <= mayDiffer(records[0] as Partial<Sale>));
  const covering = coveringRule(list, records, context);
  const known = covering ? [covering] : writer.rules.filter((rule) => rule.type === type);
  return isTrue && (!roles || known.some((rule) => same(rule.roles, roles)));
}

/**
 * Approval requests: users file and decide them in their own name. The content of a request can't change, and a decision
 * is final.
 */
export const checkRequest: Check = ({ list, before, after }, context) => {
  if (list !== 'requests') return;
  const { booksBefore, booksAfter, writer, rights } = context;
  const [old, request] = [before, after] as unknown as [ApprovalRequest | undefined, ApprovalRequest | undefined];
  const isDecided = !!request && request.status !== 'pending';
  const signs = !old || isDecided;
  const people = writer.support && signs ? { ...old?.people, [writer.id]: serviceNames(writer) } : old?.people;
  if (
    !request ||
    !Object.hasOwn(RTYPES, request.type) ||
    (old ? old.status !== 'pending' || filed(old) !== filed(request) : request.by !== writer.id) ||
    (isDecided && request.decidedBy !== writer.id) ||
    cjs(request.people) !== cjs(people)
  )
    fail('الطلب غير متاح', 'Request is not available');
  // The others are filed with their draft, which takes the right to change it.
  const { list: requested } = RTYPES[request.type];
  const change = { list: requested, after: request.payload as AnyRecord };
  if (!old && request.payload && !rights.worksIn(modulesOf(change, collectionOf(requested) as Collection))) throw notYours();
  const corrected = (request.payload as AnyRecord | null)?.['id'];
  if (!old && corrected && !mayCorrect(booksAfter.find(requested, String(corrected)), rights)) throw notYours();
  const isOver = ['rejected', 'withdrawn'].includes(request.status);
  if (!old && !isOver && !describes(request, context))
    fail(
      'الطلب لا يطابق مستنده أو قواعد الاعتماد الحالية. أرسل المستند من جديد',
      'The request does not match its document or the present approval rules. Send the document again',
    );
  if (!isDecided) return;
  const [earlier, posted] = [booksBefore, booksAfter].map((books) => idsOf(request).map((id) => books.find(requested, id)));
  const records = posted?.flatMap((record) => record ?? []) ?? [];
  // Each approval posts records of its own, or corrects one that it names.
  const isOwn =
    placesOf(request).every((place) => context.approved.get(place) === request) &&
    !earlier?.some((document) => isPosted(requested, document));
  const isDone =
    !!posted?.every((document) => isPosted(requested, document)) && (isOwn || !!(request.payload as AnyRecord | null)?.['id']);
  if (request.status === 'approved' && !isDone) fail('الطلب غير متاح', 'Request is not available');
  // The setting that lets administrators decide their own requests may have changed in the same upload.
  const mayDecideOwn = !isAccountant(writer) && [booksBefore, booksAfter].some(({ settings }) => settings.allowAdminSelf);
  const rule = coveringRule(requested, records, context, booksBefore);
  if (request.status !== 'withdrawn' && !mayDecide(request, writer, mayDecideOwn, rule))
    fail('لا تملك صلاحية اعتماد هذا الطلب', 'You are not authorised to approve this request');
  if (request.status === 'withdrawn' && !mayWithdraw(request, writer))
    fail('يسحب الطلب من أنشأه فقط', 'Only the requester can withdraw');
};

/** Users can only enter themselves as the approver of a document. */
export const checkApprover: Check = ({ before, after }, { writer: { id } }) => {
  const approver = after?.['approvedBy'];
  if (approver && approver !== before?.['approvedBy'] && approver !== id) throw notYours();
};
