/*
 * Sends each posting through an approval check: it is either carried out at once or stored in
 * `S.requests` as a pending request. For sales, credit notes, bills, journal entries and payrolls
 * the request points to a saved draft, which holds the request's id in `pending` while it waits;
 * vouchers and stock documents have no draft, so the request carries a copy of their input.
 * Approving runs the posting from that draft or copy, while rejecting or withdrawing only closes
 * the request and releases the draft. The remaining functions tell who may decide, withdraw or see
 * a request and build the banner and button on a draft.
 */
import { atomic, keep } from '../kernel/atomic.ts';
import { nowISO } from '../kernel/clock.ts';
import { type Html, html } from '../kernel/html.ts';
import { operation } from '../kernel/operation.ts';
import { uid } from '../kernel/random.ts';
import { CURU, GATE, S, type User } from '../kernel/state.ts';
import { fail, L, nm } from '../kernel/texts.ts';
import { audit } from '../ledger/audit.ts';
import { approveBill } from '../ledger/documents/bills.ts';
import { issueSale } from '../ledger/documents/sales.ts';
import { postVoucher, type VoucherInput } from '../ledger/documents/vouchers.ts';
import { bill, entry, payrollRun, sale } from '../ledger/lookups.ts';
import { r2 } from '../ledger/money.ts';
import { nextNo } from '../ledger/numbers.ts';
import { postPayroll } from '../ledger/payroll/payroll.ts';
import { postDraft } from '../ledger/posting/posting.ts';
import type { Approvable } from '../ledger/records.ts';
import { postStockDoc, type StockInput } from '../ledger/stock/stock.ts';
import { type ApprovalRequest, mayDecide, mayWithdraw, RTYPES } from './requests.rules.ts';
import { can, roleOf } from './rights.ts';
import type { ApprovalRule, ApprovalType } from './roles.rules.ts';

/** The approval gate: every posting passes it and either runs or waits as a request. */

export const request = (id: string | undefined): ApprovalRequest | undefined => S.requests.find((request) => request.id === id);

/** The rule that requires an approval for this amount. */
export const ruleFor = (type: ApprovalType, amount: number): ApprovalRule | undefined => {
  const rule = S.approvalRules.find((rule) => rule.type === type);
  // The limit itself already needs approval: with `min` 100,000 an amount of 99,999.99 gives no
  // rule and 100,000 gives the rule. A missing `min` counts as 0.
  return rule?.enabled && Number(amount) >= (rule.min ?? 0) ? rule : undefined;
};

/** The draft behind a request. Vouchers and stock documents have none. */
export function refDoc(
  type: ApprovalType,
  id: string | null | undefined,
): (Approvable & { id: string; status: string }) | undefined {
  // The cast to `'sale'` only satisfies the compiler. At run time a type without an entry here,
  // such as `pay`, gives undefined, and the optional call below turns that into "no draft".
  const find = { sale, cn: sale, bill, jv: entry, payroll: payrollRun }[type as 'sale'] as
    | ((id: string) => Approvable & { id: string; status: string })
    | undefined;
  return id ? find?.(id) : undefined;
}

export interface Filed {
  pendingRequest: ApprovalRequest;
}

/** Runs the posting, or files a request when a rule or a missing right requires an approval. */
export const gate = operation(
  'gate',
  (
    type: ApprovalType,
    amount: number,
    desc: string,
    link: { ref?: string; payload?: unknown; editor?: string },
    post: () => { id: string },
  ): { id: string } | Filed =>
    atomic(() => {
      const { module } = RTYPES[type];
      if (!can(`${module}.create`))
        fail('لا تملك صلاحية إنشاء هذا المستند', 'You do not have permission to create this document');
      const draft = refDoc(type, link.ref);
      // Only a request that is still pending blocks; a draft without a `pending` id finds no
      // request and passes.
      if (request(draft?.pending)?.status === 'pending')
        fail('المستند بانتظار الاعتماد بالفعل', 'This document is already awaiting approval');
      const rule = ruleFor(type, amount);
      // A rule outranks the right to post: a user with that right still files a request once the
      // amount reaches the limit. When a request is filed, `post` is not run at all.
      if (!rule && can(`${module}.post`)) return post();
      // The payload and the role list are copied, so later changes to the caller's object or to
      // the rule's list do not alter what was asked. `roles` is null exactly when `reason` is
      // `perm`, that is, when no rule applied and only the right to post was lacking.
      const filed: ApprovalRequest = {
        id: uid(),
        no: nextNo('apr'),
        type,
        amount: r2(amount),
        desc: desc || '',
        ref: link.ref ?? null,
        payload: link.payload === undefined ? null : structuredClone(link.payload),
        ...(link.editor && { editor: link.editor }),
        by: CURU?.id ?? '',
        at: nowISO(),
        status: 'pending',
        roles: rule ? [...rule.roles] : null,
        reason: rule ? 'rule' : 'perm',
      };
      keep(S.requests).push(filed);
      // Clearing `rejectNote` removes the trace of an earlier rejection, so a draft sent again
      // starts without it.
      if (draft) Object.assign(keep(draft), { pending: filed.id, rejectNote: '' });
      audit('submit', `approval ${type}`, filed.no);
      GATE.msg = L('أُرسل للاعتماد برقم ', 'Sent for approval as ') + filed.no;
      return { pendingRequest: filed } satisfies Filed;
    }),
);

/**
 * The decision uses the user's current role and the current rules, passed in next to the roles
 * stored on the request.
 */
const mayUserDecide = (request: ApprovalRequest, user: User): boolean =>
  mayDecide(request, { id: user.id, role: roleOf(user), rules: S.approvalRules }, !!S.settings.allowAdminSelf);

/** Whether the signed-in user may decide the request. */
export const canApprove = (request: ApprovalRequest): boolean =>
  !!CURU && request.status === 'pending' && mayUserDecide(request, CURU);

/** Whether the signed-in user may withdraw the request. */
export const canWithdraw = (request: ApprovalRequest): boolean =>
  !!CURU && request.status === 'pending' && mayWithdraw(request, { id: CURU.id, role: roleOf() });

/** Whether anybody but its author could decide the request. */
export const hasDecider = (request: ApprovalRequest): boolean =>
  S.users.some((user) => user.active !== false && user.id !== request.by && mayUserDecide(request, user));

/** Whether salaries may be shown: with the right to view them, or to decide the request. */
export const maySeeSalaries = (request: ApprovalRequest | undefined): boolean =>
  can('hr.view') || (!!request && canApprove(request));

/** Posts what was requested. */
function execRequest(request: ApprovalRequest): { id: string } {
  const id = request.ref ?? '';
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
    case 'rcpt':
      // Posting gets its own copy, so the request goes on showing what was asked, whatever the
      // posting does to its input.
      return postVoucher(structuredClone(request.payload) as VoucherInput);
    default:
      // Every type not named above is treated as a stock document, so a type of another sort needs
      // its own case.
      return postStockDoc(structuredClone(request.payload) as StockInput);
  }
}

const open = (id: string): ApprovalRequest => {
  const asked = request(id);
  // An unknown id and a request already decided are refused alike, which keeps a request from
  // being posted twice.
  return asked?.status === 'pending' ? asked : fail('الطلب غير متاح', 'Request is not available');
};

/**
 * Stamps the signed-in user and the time for all three outcomes, so after a withdrawal `decidedBy`
 * is the user who withdrew.
 */
const decide = (request: ApprovalRequest, status: ApprovalRequest['status'], fields: Partial<ApprovalRequest> = {}): void => {
  Object.assign(keep(request), { status, decidedBy: CURU?.id ?? '', decidedAt: nowISO() }, fields);
};

export const approveRequest = operation(
  'approveRequest',
  (id: string, note: string = ''): ApprovalRequest =>
    atomic(() => {
      const request = open(id);
      if (!canApprove(request)) {
        if (request.by === CURU?.id)
          fail('لا يمكن اعتماد طلب أنشأته بنفسك (فصل المهام)', 'You cannot approve your own request (segregation of duties)');
        fail('لا تملك صلاحية اعتماد هذا الطلب', 'You are not authorised to approve this request');
      }
      const draft = refDoc(request.type, request.ref);
      // The mark comes off before posting, so the posting function meets a draft that no longer
      // waits.
      if (draft) delete keep(draft).pending;
      const result = execRequest(request);
      // Comes after the posting because `result` needs the id of the posted document.
      decide(request, 'approved', { note, result: result.id });
      if (draft) keep(draft).approvedBy = CURU?.id ?? '';
      audit('approve', `approval ${request.type}`, request.no);
      return request;
    }),
);

export const rejectRequest = operation(
  'rejectRequest',
  (id: string, note: string): ApprovalRequest =>
    atomic(() => {
      const request = open(id);
      if (!canApprove(request)) fail('لا تملك صلاحية رفض هذا الطلب', 'You are not authorised to reject this request');
      if (!note) fail('اكتب سبب الرفض', 'Enter the reason for rejection');
      decide(request, 'rejected', { note });
      const draft = refDoc(request.type, request.ref);
      if (draft) {
        delete keep(draft).pending;
        // Stays on the draft for `pendingBanner`, until `gate` clears it when the draft is sent
        // again.
        draft.rejectNote = note;
      }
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
      const draft = refDoc(request.type, request.ref);
      if (draft) delete keep(draft).pending;
      audit('withdraw', `approval ${request.type}`, request.no);
      return request;
    }),
);

/** The requests that wait for the signed-in user. */
export const myQueue = (): ApprovalRequest[] => S.requests.filter(canApprove);

export const userName = (id: string | undefined): string => nm(S.users.find((user) => user.id === id)) || '—';

/** The approval state on a document: the open request, or the last rejection. */
export function pendingBanner(draft: Approvable & { status: string }): Html | false {
  const asked = request(draft.pending);
  // A draft with a `pending` id never falls through to the rejection text, even if its request
  // cannot be found; then nothing is shown.
  if (draft.pending)
    return (
      !!asked &&
      html`
        <p class="warn">
          ${L('بانتظار الاعتماد', 'Awaiting approval')} · <button class="link num" data-a="aprview" data-id="${asked.id}">${asked.no}</button> · ${L('مقدم من ', 'requested by ')}
          ${userName(asked.by)}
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
