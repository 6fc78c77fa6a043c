import { atomic, keep, tryOut } from '../../kernel/atomic.ts';
import { nowISO } from '../../kernel/clock.ts';
import { type Html, html } from '../../kernel/html.ts';
import { operation } from '../../kernel/operation.ts';
import { uid } from '../../kernel/random.ts';
import { CURU, GATE, S, STAFF, type User } from '../../kernel/state.ts';
import { fail, L, nm, TErr } from '../../kernel/texts.ts';
import { audit } from '../../ledger/audit.ts';
import { type Change, unchanging, withChanges } from '../../ledger/books.ts';
import { approveBill, deleteBill } from '../../ledger/documents/bills.ts';
import { deleteSale, issueSale } from '../../ledger/documents/sales.ts';
import { editVoucher, postVoucher, type VoucherInput } from '../../ledger/documents/vouchers.ts';
import { acc, entry, openBooks, voucher } from '../../ledger/lookups.ts';
import { sum } from '../../ledger/money.ts';
import { nextNo } from '../../ledger/numbers.ts';
import { postPayroll } from '../../ledger/payroll/payroll.ts';
import { gateOf } from '../../ledger/posting/collections.ts';
import { counterLinesOf, linksOf } from '../../ledger/posting/dues.ts';
import { deleteDraft, postDraft } from '../../ledger/posting/posting.ts';
import type { Approvable, JournalEntry, JournalLine, Voucher, VoucherAlloc } from '../../ledger/records.ts';
import { checkStockInput, expectedLines, postStockDoc, type StockInput } from '../../ledger/stock/stock.ts';
import { checkAmount } from '../../ledger/values.ts';
import { can, roleOf, withoutRight } from '../rights.ts';
import type { ApprovalRule, ApprovalType } from '../roles.rules.ts';
import {
  type GatedList,
  type GatedRecords,
  type Movement,
  movementOf,
  needsNewApproval,
  ruleFor,
} from './needed-approval.rules.ts';
import { type ApprovalRequest, draftIds, hasDrafts, mayDecide, mayWithdraw, RTYPES } from './requests.rules.ts';

/** The approval gate: every posting passes it and either runs or waits as a request. */

export const request = (id: string | undefined): ApprovalRequest | undefined => S.requests.find((request) => request.id === id);

/** The draft behind a request. Vouchers and stock documents have none. */
export const refDoc = (type: ApprovalType, id: string | null | undefined): Draft | undefined =>
  id && hasDrafts(type) ? (openBooks.find(RTYPES[type].list, id) as Draft | undefined) : undefined;

export type Draft = Approvable &
  Pick<JournalEntry, 'id' | 'date' | 'opening' | 'typed'> & {
    status: string;
    ref?: string;
    ct?: string;
    lines?: readonly { ct?: string }[];
  };

/** All drafts behind a request: an import has several. */
export const draftsOf = (request: ApprovalRequest): Draft[] => draftIds(request).flatMap((id) => refDoc(request.type, id) ?? []);

export interface Filed {
  pendingRequest: ApprovalRequest;
}

/** The id under which the signed-in user files and decides. The operator's people do so in their own name. */
export const ownId = (): string => CURU?._svc ?? CURU?.id ?? '';

/** Leaves the name of one of the operator's people on a request. */
const signed = ({ people }: Partial<ApprovalRequest>): Pick<ApprovalRequest, 'people'> =>
  CURU?._svc ? { people: { ...people, [CURU._svc]: { ar: CURU.ar, en: CURU.en } } } : {};

/** A record as it would be posted: stock documents get their values only then. */
const valued = (list: GatedList, record: object): object =>
  list === 'stockDocs' ? { ...record, lines: expectedLines(record as StockInput) } : record;

/** Whether a payment is to an employee's own account. */
export const paysEmployee = (record: object): boolean =>
  (record as Voucher).kind === 'pay' && counterLinesOf(record as Voucher).some(({ acc: code }) => acc(code)?.emp);

/**
 * Whether the user may post a record at once, or why not: a rule covers it, or the right is missing. Refuses what the user may
 * not create. `after` and `before` are the books with what is posted together and without it.
 */
function judged<L extends GatedList>(list: L, record: Readonly<GatedRecords[L]>, after = openBooks, before = after) {
  const posting = valued(list, record);
  const { type, amount } = movementOf(list, posting) as Movement;
  checkAmount(amount);
  const module = gateOf(list, record) ?? RTYPES[type].module;
  if (!can(`${module}.create`))
    fail(...withoutRight('لا تملك صلاحية إنشاء هذا المستند', 'You do not have permission to create this document'));
  const draft = refDoc(type, (record as { id?: string }).id);
  if (request(draft?.pending)?.status === 'pending')
    fail('المستند بانتظار الاعتماد بالفعل', 'This document is already awaiting approval');
  const ruleOn = (total: number) => ruleFor(list, posting, after, S.approvalRules, { type, amount: total }, before);
  const rule = ruleOn(amount);
  return { list, record, posting, type, amount, draft, rule, ruleOn, isFree: !rule && can(`${module}.post`) };
}

/** Files a request for a record, or for several drafts that are decided together. A rule that covers one of them or their sum decides. */
function fileRequest(records: readonly ReturnType<typeof judged>[], desc: string, editor = ''): Filed {
  const first = (records.find(({ rule }) => rule) ?? records[0]) as ReturnType<typeof judged>;
  const { list, record, posting, type, draft } = first;
  const amount = sum(records, ({ amount }) => amount);
  const rule = first.rule ?? first.ruleOn(amount);
  const drafts = records.flatMap(({ draft }) => draft ?? []);
  const others = drafts.flatMap(({ id }) => (id === draft?.id ? [] : id));
  // What is in stock is checked when it is approved: goods may still come in until then.
  if (list === 'stockDocs') checkStockInput(posting as StockInput);
  const filed: ApprovalRequest = {
    id: uid(),
    no: nextNo('apr'),
    type,
    amount,
    desc: desc || '',
    ref: draft?.id ?? null,
    ...(others.length && { along: others }),
    payload: draft ? null : structuredClone(record),
    ...(editor && { editor }),
    by: ownId(),
    at: nowISO(),
    status: 'pending',
    roles: rule ? [...rule.roles] : null,
    reason: rule ? 'rule' : 'perm',
    ...(paysEmployee(record) && { staff: true }),
    ...signed({}),
  };
  // Nobody could approve a payment that lacks an account, say.
  if (list === 'vouchers') postedBy(filed);
  keep(S.requests).push(filed);
  for (const waiting of drafts) Object.assign(keep(waiting), { pending: filed.id, rejectNote: '' });
  audit('submit', `approval ${type}`, filed.no);
  GATE.msg = L('أُرسل للاعتماد برقم ', 'Sent for approval as ') + filed.no;
  if (!hasDecider(filed)) GATE.msg += L('، ولا يوجد من يعتمده غيرك', '. Nobody else can approve it');
  GATE.button = nextStep(filed);
  return { pendingRequest: filed };
}

/**
 * Posts a record, or files a request when a rule or a missing right requires an approval. A request for a voucher or a
 * stock document holds the record itself; `editor` opens it again after a rejection.
 */
export const gate = operation(
  'gate',
  <L extends GatedList>(
    list: L,
    record: Readonly<GatedRecords[L]>,
    desc: string,
    post: () => { id: string },
    editor = '',
  ): { id: string } | Filed =>
    atomic(() => {
      const posting = judged(list, record);
      return posting.isFree ? post() : fileRequest([posting], desc, editor);
    }),
);

/** Whether a record that the user may create has to wait for an approval. */
export const needsApproval = <L extends GatedList>(list: L, record: Readonly<GatedRecords[L]>): boolean =>
  !judged(list, record).isFree;

/** Judges what an import posts together, by the books that have all of it. */
function judgedTogether<L extends GatedList>(list: L, records: readonly Readonly<GatedRecords[L]>[]) {
  const before = unchanging(openBooks);
  const posted = records.map((record) => ({
    list,
    ...('id' in record && { before: record }),
    after: { ...valued(list, record), status: 'posted' },
  }));
  const after = withChanges(before, posted as unknown as Change[]);
  return records.map((record) => judged(list, record, after, before));
}

/** Whether some of what an import posts together has to wait for an approval. */
export const needApproval = <L extends GatedList>(list: L, records: readonly Readonly<GatedRecords[L]>[]): boolean =>
  judgedTogether(list, records).some(({ isFree }) => !isFree);

/**
 * Posts what an import brings. Files one request for all drafts that need an approval, and one for each stock document. It can be
 * interrupted after each record.
 */
export function* gateAll<L extends GatedList, R extends Readonly<GatedRecords[L]>>(
  list: L,
  records: readonly R[],
  desc: string,
  post: (record: R) => unknown,
): Generator<void, void> {
  const all = judgedTogether(list, records);
  for (const [at, { isFree }] of all.entries()) {
    if (!isFree) continue;
    yield;
    post(records[at] as R);
  }
  const waiting = all.filter(({ isFree }) => !isFree);
  const drafts = waiting.filter(({ draft }) => draft);
  for (const together of [drafts, ...waiting.flatMap((one) => (one.draft ? [] : [[one]]))])
    if (together.length) fileRequest(together, desc);
}

/**
 * Why a receipt or payment can't be corrected while another correction of it waits, in the user's language: approved later,
 * that one would replace the new one.
 */
export function correctionBlock(id: string): string {
  const { no } =
    S.requests.find(({ status, payload }) => status === 'pending' && (payload as Partial<Voucher> | null)?.id === id) ?? {};
  if (!no) return '';
  return L(
    `للسند تعديل بانتظار الاعتماد برقم ${no}. اسحب الطلب أو ارفضه أولاً`,
    `A correction of this voucher awaits approval as ${no}. Withdraw or reject the request first`,
  );
}

/** Corrects a posted receipt or payment, or files a request when the corrected one needs an approval. */
export function correctVoucher(id: string, input: VoucherInput, desc: string): { id: string } | Filed {
  const posted = voucher(id) ?? fail('السند غير موجود', 'Voucher not found');
  const block = correctionBlock(id);
  if (block) throw new TErr(block, block);
  const corrected = { ...linksOf(posted), ...input, id };
  const rule = ruleFor('vouchers', corrected, openBooks, S.approvalRules);
  const correct = (): Voucher => editVoucher(id, input);
  return needsNewApproval(posted, corrected, rule, roleOf()) ? gate('vouchers', corrected, desc, correct, 'vagain') : correct();
}

/** The signed-in user, for the rule that covers payments. */
export const poster = () => ({ role: roleOf(), rules: S.approvalRules });

/** The rule that covers what a request will post. */
function ruleOf({ type, amount, ref, payload, reason }: ApprovalRequest): ApprovalRule | undefined {
  const record = (refDoc(type, ref) ?? payload) as Partial<Draft> | null;
  // Opening balances were judged together with the rest of their import.
  const isFree = record?.opening && reason === 'perm';
  return record && !isFree ? ruleFor(RTYPES[type].list, record, openBooks, S.approvalRules, { type, amount }) : undefined;
}

function mayUserDecide(request: ApprovalRequest, user: User, id = user.id): boolean {
  // The operator's accountants never decide their own requests: the client does.
  const mayDecideOwn = !!S.settings.allowAdminSelf && !(STAFF && user._svc);
  return mayDecide(request, { id, role: roleOf(user), rules: S.approvalRules }, mayDecideOwn, ruleOf(request));
}

/** Whether the signed-in user may decide the request. */
export const canApprove = (request: ApprovalRequest): boolean =>
  !!CURU && request.status === 'pending' && mayUserDecide(request, CURU, ownId());

/** Whether the signed-in user may withdraw the request. */
export const canWithdraw = (request: ApprovalRequest): boolean =>
  !!CURU && request.status === 'pending' && mayWithdraw(request, { id: ownId(), role: roleOf() });

/** Whether anybody could decide the request. Its author can't, except as an administrator where the company allows it. */
export const hasDecider = operation('hasDecider', (request: ApprovalRequest): boolean =>
  S.users.some((user) => user.active !== false && mayUserDecide(request, user)),
);

/** Offers the setting by which administrators approve their own requests, where nobody else could decide this one. */
export const ownApproval = (request: ApprovalRequest): Html | undefined =>
  request.status === 'pending' && can('users.manage') && !hasDecider(request)
    ? html`
      <button class="btn sm" data-a="aprself" data-id="${request.id}">
        ${L('السماح لمدير النظام باعتماد طلباته', 'Let administrators approve their own requests')}
      </button>
    `
    : undefined;

/** Leads on from a waiting request: to the decision, for who may take it, or to the setting that allows one. */
const nextStep = (request: ApprovalRequest): Html | undefined =>
  canApprove(request)
    ? html`<button class="btn sm" data-a="aprview" data-id="${request.id}">${L('راجعه واعتمده', 'Review and approve')}</button>`
    : ownApproval(request);

/** Whether salaries may be shown: with the right to view them, or to decide the request. */
export const maySeeSalaries = (request: ApprovalRequest | undefined): boolean =>
  can('hr.view') || (!!request && canApprove(request));

/** Posts what was requested, or one of several drafts. */
function execRequest(request: ApprovalRequest, id = request.ref ?? ''): { id: string } {
  switch (request.type) {
    case 'sale':
    case 'cn':
      return issueSale(id);
    case 'bill':
      return approveBill(id);
    case 'jv':
      return postDraft(id);
    case 'payroll':
      return postPayroll(id);
    case 'pay':
    case 'rcpt': {
      const input = structuredClone(request.payload) as VoucherInput;
      return input.id ? editVoucher(input.id, input) : postVoucher(input);
    }
    default:
      return postStockDoc(structuredClone(request.payload) as StockInput);
  }
}

/** Posts all that was requested, and returns the first record. */
export function postRequested(request: ApprovalRequest): { id: string } {
  const first = execRequest(request);
  for (const other of request.along ?? []) execRequest(request, other);
  return first;
}

/** What a request posts. */
export interface Posting {
  date: string;
  lines: readonly JournalLine[];
  /** The date of the entry's reversal: an accrual is posted together with it. */
  reversedOn?: string;
  /** Whether the entry closes a year. */
  closes?: JournalEntry['closes'];
  /** What a receipt or payment settles. */
  alloc?: VoucherAlloc[];
}

/** What a request has posted or would post now; nothing without an entry. Raises the reason when it can't be posted. */
export function postedBy(request: ApprovalRequest): Posting | undefined {
  const read = (record: { id: string; je?: string; alloc?: VoucherAlloc[] } | undefined): Posting | undefined => {
    // Manual entries are records of their own.
    const posted = entry(record?.je ?? record?.id);
    if (!posted) return undefined;
    const { date, lines, reversedBy, closes } = posted;
    return structuredClone({ date, lines, closes, reversedOn: entry(reversedBy)?.date, alloc: record?.alloc });
  };
  if (request.status === 'approved') return read(openBooks.find(RTYPES[request.type].list, request.result ?? ''));
  const { msg } = GATE;
  try {
    return tryOut(() => execRequest(request), read);
  } finally {
    GATE.msg = msg;
  }
}

const open = (id: string): ApprovalRequest => {
  const asked = request(id);
  return asked?.status === 'pending' ? asked : fail('الطلب غير متاح', 'Request is not available');
};

const decide = (request: ApprovalRequest, status: ApprovalRequest['status'], fields: Partial<ApprovalRequest> = {}): void => {
  Object.assign(keep(request), { status, decidedBy: ownId(), decidedAt: nowISO(), ...signed(request) }, fields);
};

export const approveRequest = operation(
  'approveRequest',
  (id: string, note: string = ''): ApprovalRequest =>
    atomic(() => {
      const request = open(id);
      if (!canApprove(request)) {
        if (request.by === ownId())
          fail('لا يمكن اعتماد طلب أنشأته بنفسك (فصل المهام)', 'You cannot approve your own request (segregation of duties)');
        fail('لا تملك صلاحية اعتماد هذا الطلب', 'You are not authorised to approve this request');
      }
      const drafts = draftsOf(request);
      for (const draft of drafts) delete keep(draft).pending;
      const { id: result } = postRequested(request);
      decide(request, 'approved', { note, result });
      for (const draft of drafts) keep(draft).approvedBy = ownId();
      audit('approve', `approval ${request.type}`, request.no);
      return request;
    }),
);

const DELETE: Partial<Record<GatedList, (id: string) => void>> = { sales: deleteSale, bills: deleteBill, entries: deleteDraft };

/** Gives typed balances the lines that somebody has typed, without what was found to have come before. */
function restoreTyped(draft: Partial<JournalEntry>): void {
  Object.assign(draft, { lines: draft.typed, ref: '' });
  for (const mark of ['typed', 'found', 'brings', 'along'] as const) delete draft[mark];
}

/**
 * Makes what was waiting a draft again, with the reason for its rejection. Balances from a file of an earlier system are deleted, so
 * that it can be imported again.
 */
function release(request: ApprovalRequest, rejectNote?: string): void {
  for (const draft of draftsOf(request)) {
    delete keep(draft).pending;
    const isTyped = !!draft.typed;
    if (isTyped) restoreTyped(draft as Partial<JournalEntry>);
    if (draft.opening && !isTyped) DELETE[RTYPES[request.type].list]?.(draft.id);
    else if (rejectNote) draft.rejectNote = rejectNote;
  }
}

export const rejectRequest = operation(
  'rejectRequest',
  (id: string, note: string): ApprovalRequest =>
    atomic(() => {
      const request = open(id);
      if (!canApprove(request)) fail('لا تملك صلاحية رفض هذا الطلب', 'You are not authorised to reject this request');
      if (!note) fail('اكتب سبب الرفض', 'Enter the reason for rejection');
      decide(request, 'rejected', { note });
      release(request, note);
      audit('reject', `approval ${request.type}`, request.no);
      return request;
    }),
);

export const withdrawRequest = operation(
  'withdrawRequest',
  (id: string): ApprovalRequest =>
    atomic(() => {
      const request = open(id);
      if (!canWithdraw(request)) fail('يسحب الطلب من أنشأه فقط', 'Only the requester can withdraw');
      decide(request, 'withdrawn');
      release(request);
      audit('withdraw', `approval ${request.type}`, request.no);
      return request;
    }),
);

/** The requests that wait for the signed-in user. */
export const myQueue = (): ApprovalRequest[] => S.requests.filter(canApprove);

/** The name of a user, or of one of the operator's people who have filed or decided a request; empty for others. */
export const nameOf = (id = ''): string =>
  nm(S.users.find((user) => user.id === id) ?? S.requests.find(({ people }) => people?.[id])?.people?.[id]);

export const userName = (id: string | undefined): string => nameOf(id) || '—';

/** The approval state on a document: the open request, or the last rejection. */
export function pendingBanner(draft: Approvable & { status: string }): Html | false {
  const asked = request(draft.pending);
  if (draft.pending)
    return (
      !!asked &&
      html`
        <p class="warn">
          ${L('بانتظار الاعتماد', 'Awaiting approval')} · <button class="link num" data-a="aprview" data-id="${asked.id}">${asked.no}</button> · ${L('مقدم من ', 'requested by ')}
          ${userName(asked.by)} ${nextStep(asked)}
        </p>
      `
    );
  return (
    draft.status === 'draft' &&
    !!draft.rejectNote &&
    html`<p class="err">${L('رُفض الاعتماد: ', 'Approval rejected: ')}${draft.rejectNote}</p>`
  );
}

export function withdrawBtn(draft: Approvable): Html | false {
  const asked = request(draft.pending);
  return (
    !!asked &&
    canWithdraw(asked) &&
    html`<button class="btn" data-a="aprwithdraw" data-id="${asked.id}">${L('سحب طلب الاعتماد', 'Withdraw request')}</button>`
  );
}
