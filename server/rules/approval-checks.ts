import type { RecordChange } from '../../src/cloud/merging/changesets.rules.ts';
import { cjs } from '../../src/cloud/merging/hash.rules.ts';
import { fail } from '../../src/kernel/texts.ts';
import { type AnyRecord, type Books, joined } from '../../src/ledger/books.ts';
import { r2 } from '../../src/ledger/money.ts';
import { isPosted } from '../../src/ledger/posting/collections.ts';
import { counterLinesOf } from '../../src/ledger/posting/dues.ts';
import { comesIn } from '../../src/ledger/posting/stock-entry.ts';
import type { DocCurrency, StockDoc, Voucher } from '../../src/ledger/records.ts';
import { type GatedList, movementOf, needsNewApproval, ruleFor } from '../../src/tenancy/approvals/needed-approval.rules.ts';
import {
  type ApprovalRequest,
  hasDrafts,
  mayDecide,
  mayWithdraw,
  RTYPES,
  serviceNames,
} from '../../src/tenancy/approvals/requests.rules.ts';
import { notYours } from '../refusals.ts';
import { type Check, type Context, ungatedOwners } from './check.ts';
import { isAccountant } from './rights.ts';

/** Checks approvals: a record that an approval rule covers can only be posted by approving a request for it. */

/** The place of the record that a request posts, or has posted. */
const placeOf = ({ type, ref, result = '' }: ApprovalRequest): string => joined(RTYPES[type].list, ref ?? result);

const isNewly = (status: ApprovalRequest['status'], { before, after }: RecordChange): boolean =>
  after?.['status'] === status && before?.['status'] !== status;

/** The requests that an upload approves, by the records that they post. */
export const approvedIn = (changes: readonly RecordChange[]): Context['approved'] =>
  new Map(
    changes
      .filter((change) => change.list === 'requests' && isNewly('approved', change))
      .map(({ after }) => after as unknown as ApprovalRequest)
      .filter(({ type }) => Object.hasOwn(RTYPES, type))
      .map((request) => [placeOf(request), request]),
  );

/** The approved request that posts this record. */
export const approvalOf = ({ list, after }: RecordChange, { approved }: Context): ApprovalRequest | undefined =>
  approved.get(joined(list, String(after?.['id'])));

const read = (record: object, ...names: string[]): unknown[] =>
  names.map((name) => {
    const value = (record as AnyRecord)[name] || '';
    return typeof value === 'number' ? r2(value) : value;
  });

/** Adds up the quantities of equal lines: posting splits them by lot and bin. */
function quantities(document: Readonly<StockDoc>): unknown {
  const totals = new Map<string, number>();
  for (const line of document.lines) {
    const key = joined(line.item, comesIn(document, line) ? String(line.cost) : '');
    totals.set(key, r2((totals.get(key) ?? 0) + line.qty));
  }
  return [...totals].sort();
}

const linesOf = (record: object, names: readonly string[]): unknown[] =>
  (record as { lines: object[] }).lines.map((line) => read(line, ...names));

/** What a document in a foreign currency had before conversion. */
function inCurrency({ fc }: AnyRecord): unknown {
  const { lines = [], ...currency } = (fc ?? {}) as Partial<DocCurrency>;
  return fc ? [read(currency, 'cur', 'rate'), linesOf({ lines }, ['desc', 'qty', 'price', 'disc'])] : null;
}

/** The content that an approver sees. Posting may add other fields to the record, but must not change these. */
const CONTENT: Record<GatedList, (record: never) => unknown> = {
  sales: (sale: AnyRecord) => [
    read(sale, 'kind', 'ct', 'date', 'due', 'proj', 'cc', 'orig', 'dn', 'ref', 'notes'),
    linesOf(sale, ['item', 'desc', 'qty', 'price', 'disc', 'tax', 'acc', 'proj', 'cc']),
    inCurrency(sale),
  ],
  bills: (bill: AnyRecord) => [
    read(bill, 'ct', 'supRef', 'date', 'due', 'proj', 'cc', 'grn', 'whtRate', 'ref', 'notes'),
    linesOf(bill, ['desc', 'qty', 'price', 'disc', 'tax', 'acc', 'proj', 'cc', 'asset', 'assetCat', 'life']),
    inCurrency(bill),
  ],
  vouchers: (stored: Voucher) => {
    // Payments from a bank statement or a payment link settle what is open when they are approved.
    const voucher = stored.bankLine || stored.payFor ? { ...stored, fxAdj: 0, alloc: [] } : stored;
    return [
      read(voucher, 'kind', 'date', 'ct', 'method', 'payee', 'memo', 'ref', 'fee', 'fxAdj'),
      read(voucher, 'payroll', 'gosiFor', 'vatFor', 'spentBy', 'bankLine', 'pos', 'payFor', 'loan'),
      movementOf('vouchers', voucher)?.amount,
      counterLinesOf(voucher).map((line) => read(line, 'acc', 'amt', 'proj')),
      (voucher.alloc ?? []).map((part) => read(part, 'doc', 'amt')).filter(([, amount]) => amount),
    ];
  },
  stockDocs: (document: StockDoc) => [
    read(document, 'kind', 'date', 'wh', 'wh2', 'ct', 'proj', 'memo', 'adjAcc', 'countId', 'mfg', 'opening'),
    quantities(document),
  ],
  entries: (entry: AnyRecord) => [
    read(entry, 'date', 'memo', 'ref', 'autoRev'),
    linesOf(entry, ['dr', 'cr', 'acc', 'ct', 'proj', 'cc', 'note']).filter(
      (line) => (line as unknown[])[0] || (line as unknown[])[1],
    ),
  ],
  payrolls: (run: AnyRecord) => [
    read(run, 'period', 'date'),
    linesOf(run, ['emp', 'gross', 'gosiEe', 'gosiEr', 'ded', 'itax', 'net', 'dept', 'proj', 'cc']),
  ],
};

const sameContent = (list: string, some: object, other: object): boolean =>
  cjs(CONTENT[list as GatedList](some as never)) === cjs(CONTENT[list as GatedList](other as never));

const isWaiting = (id: unknown, books: Books): boolean => books.find('requests', String(id))?.status === 'pending';

/** A draft can't be changed while its approval request is pending. */
export const checkWaiting: Check = ({ list, before, after }, { booksBefore, booksAfter }) => {
  const pending = before?.['pending'];
  if (!before || !pending || !isWaiting(pending, booksBefore) || !isWaiting(pending, booksAfter)) return;
  if (!after || isPosted(list, after) || after['pending'] !== pending || !sameContent(list, before, after))
    fail('المستند بانتظار الاعتماد. اسحب الطلب أولاً', 'The document is awaiting approval. Withdraw the request first');
};

/**
 * The posted record must have the content that the approver saw: that of the waiting draft, or of the request itself. Only
 * a request to correct a receipt or payment names it.
 */
function checkShown({ list, before, after }: RecordChange, { id, payload }: ApprovalRequest, books: Books): void {
  const shown = (payload as AnyRecord | null) ?? (isWaiting(id, books) && before);
  const corrected = payload && (payload as AnyRecord)['id'];
  const isOther = corrected ? corrected !== after?.['id'] : isPosted(list, before);
  if (isOther || (shown && !sameContent(list, shown, after as object)))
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

/** Refuses a record that is posted without the approval that a rule requires. */
export const checkApproval: Check = (change, context) => {
  const { list, before, after } = change;
  const { booksBefore, booksAfter, writer } = context;
  if (!isPosted(list, after) || (writer.operator && isBilling(after))) return;
  if (isPosted(list, before) && (list !== 'vouchers' || before['je'] === after['je'])) return;
  const rule = ruleFor(list, after, booksAfter, writer.rules);
  const request = approvalOf(change, context);
  const isCorrected = list === 'vouchers' && (!!before || wasCorrected(after as never, booksAfter));
  const approved = isCorrected && (before ?? request?.payload);
  if (approved && !needsNewApproval(approved as Voucher, after as never, rule, writer.role)) return;
  if (request) checkShown(change, request, booksBefore);
  else if (rule && !ungatedOwners(change, context).length)
    fail(
      'قواعد الاعتماد تشمل هذا المستند، فلا يُرحّل قبل اعتماده. أرسله للاعتماد',
      'An approval rule covers this document, so it cannot be posted before it is approved. Send it for approval',
    );
};

/** A request without its decision, as text. */
const filed = ({ status, decidedBy, decidedAt, note, result, people, ...request }: ApprovalRequest): string => cjs(request);

/** Whether a new request matches its document: the type, the amount and the roles that may approve it. */
function describes(request: ApprovalRequest, { booksAfter, writer: { rules } }: Context): boolean {
  const { id, type, amount, ref, payload, roles, status } = request;
  const { list } = RTYPES[type];
  const record = hasDrafts(type) ? booksAfter.find(list, ref ?? '') : (payload as object | null);
  if (!record || !!payload === hasDrafts(type)) return false;
  if (hasDrafts(type) && status === 'pending' && (record as AnyRecord)['pending'] !== id) return false;
  const movement = movementOf(list, record);
  // The value of a stock document is only known when it is posted.
  const isTrue = movement?.type === type && (list === 'stockDocs' || r2(movement.amount) === amount);
  return isTrue && (!roles || rules.some((rule) => rule.type === type && cjs(rule.roles) === cjs(roles)));
}

/**
 * Approval requests: users file and decide them in their own name. The content of a request can't change, and a decision
 * is final.
 */
export const checkRequest: Check = ({ list, before, after }, context) => {
  if (list !== 'requests') return;
  const { booksBefore, booksAfter, writer } = context;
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
  const isOver = ['rejected', 'withdrawn'].includes(request.status);
  if (!old && !isOver && !describes(request, context))
    fail(
      'الطلب لا يطابق مستنده أو قواعد الاعتماد الحالية. أرسل المستند من جديد',
      'The request does not match its document or the present approval rules. Send the document again',
    );
  if (!isDecided) return;
  const record = booksAfter.find(RTYPES[request.type].list, request.ref ?? request.result ?? '');
  if (request.status === 'approved' && !isPosted(RTYPES[request.type].list, record as AnyRecord | undefined))
    fail('الطلب غير متاح', 'Request is not available');
  // The setting that lets administrators decide their own requests may have changed in the same upload.
  const mayDecideOwn = !isAccountant(writer) && [booksBefore, booksAfter].some(({ settings }) => settings.allowAdminSelf);
  const rule = record && ruleFor(RTYPES[request.type].list, record, booksAfter, writer.rules);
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
