/*
 * Draws the inbox of approval requests and the dialog for a single request, and registers the
 * actions behind their buttons. The inbox splits `S.requests` into those the user may decide, the
 * user's own and all of them; a click on a row opens the dialog through `aprview`. The dialog
 * gathers the facts, a summary of the payload, the entry that would be posted and the buttons the
 * user's rights allow. These buttons lead to the actions in `install`, which read the note field
 * and hand the decision to the approval functions. Nothing is registered until `install` has run.
 */
import { keep } from '../../kernel/atomic.ts';
import { type Html, html } from '../../kernel/html.ts';
import { slot } from '../../kernel/slot.ts';
import { S, UI } from '../../kernel/state.ts';
import { errMsg, L, nm, TErr } from '../../kernel/texts.ts';
import { audit } from '../../ledger/audit.ts';
import type { VoucherInput } from '../../ledger/documents/vouchers.ts';
import { accLabel, bill, contact, sale, voucher, wh } from '../../ledger/lookups.ts';
import { closesText, isAnswered } from '../../ledger/posting/closings.ts';
import type { StockInput } from '../../ledger/stock/stock.ts';
import { entryLines } from '../../shell/accounts/entry-lines.ts';
import { cur, D, fact, goodsText, M, pill, stamp } from '../../shell/cells.ts';
import { closeButton, openModal } from '../../shell/dialog.ts';
import { area, fld, v } from '../../shell/fields.ts';
import { go, refresh } from '../../shell/frame.ts';
import { finish, succeeded } from '../../shell/guard.ts';
import { ico } from '../../shell/icons.ts';
import { ACT, act, idOf, NAV_COUNTS, VIEWS, type ViewResult } from '../../shell/registries.ts';
import { tabs } from '../../shell/tables/filters.ts';
import { tbl } from '../../shell/tables/tables.ts';
import { can } from '../rights.ts';
import type { ApprovalType } from '../roles.rules.ts';
import {
  approveRequest,
  canApprove,
  canWithdraw,
  type Draft,
  draftsOf,
  hasDecider,
  maySeeSalaries,
  myQueue,
  ownApproval,
  ownId,
  type Posting,
  postedBy,
  refDoc,
  rejectRequest,
  request,
  userName,
  withdrawRequest,
} from './approvals.ts';
import { movementOf } from './needed-approval.rules.ts';
import { type ApprovalRequest, isPrivate, RTYPES } from './requests.rules.ts';

/** The inbox of approval requests. */

/** The names of the decisions and their badges. */
const DECISIONS: Record<ApprovalRequest['status'], readonly [ar: string, en: string, badge: string]> = {
  pending: ['بانتظار الاعتماد', 'Pending', 'pending'],
  approved: ['معتمد', 'Approved', 'paid'],
  rejected: ['مرفوض', 'Rejected', 'overdue'],
  withdrawn: ['مسحوب', 'Withdrawn', 'closed'],
};

function decision({ status, decidedBy }: ApprovalRequest): Html {
  const [ar, en, badge] = DECISIONS[status];
  // The name beside the badge appears only after a decision, since a pending request has nobody to
  // name.
  return html`${pill(badge, L(ar, en))}${status !== 'pending' && html`<span class="s">${userName(decidedBy)}</span>`}`;
}

/**
 * A private request is described in general words, in place of its own description.
 */
const description = (request: ApprovalRequest): string =>
  isPrivate(request) ? L('دفعة لموظف', 'Payment to an employee') : request.desc;

/** Whom a receipt or payment is from or to. */
const partyOf = ({ ct, counterAcc = '' }: VoucherInput): string => nm(contact(ct)) || accLabel(counterAcc);

/** The posted receipt or payment that a correction replaces. */
function replacedText({ payload, status }: ApprovalRequest): Html | false {
  // The id inside the payload names the posted voucher to be replaced. After approval the line is
  // dropped, and it is also left out if no such voucher is found.
  const replaced = status !== 'approved' && voucher((payload as Partial<VoucherInput> | null)?.id);
  if (!replaced) return false;
  const { no, kind, amount } = replaced;
  const to = kind === 'pay' ? L('إلى', 'to') : L('من', 'from');
  return html`${L('يحل محل', 'Replaces')} <span class="num">${no}</span>${L('،', ',')} ${M(amount)} ${to} ${partyOf(replaced)}`;
}

/** What a request without a draft would post, in one line. */
function payloadSummary({ type, payload }: ApprovalRequest): Html | false {
  // Requests with a draft have no payload and so no summary. `requestView` relies on this to tell
  // the two sorts apart.
  if (!payload) return false;
  if (type === 'pay' || type === 'rcpt') {
    const { method, amount, fee, memo } = payload as VoucherInput;
    const party = partyOf(payload as VoucherInput);
    // Optional parts are lists of none or one, so that the join leaves no stray separator. A
    // payment of 9,000 with a fee of 1,000 and no memo gives four parts: party, account, amount
    // and fee.
    const bankFee = fee ? [html`${L('رسوم بنكية', 'bank fee')} ${M(fee)}`] : [];
    return html.join([party, accLabel(method), M(amount), ...bankFee, ...(memo ? [memo] : [])], ' · ');
  }
  const d = payload as StockInput;
  // Any type other than `pay` and `rcpt` is read as a stock document here. Only the kind `trn`
  // names a second warehouse, and the arrow follows the reading direction of the language.
  return html`${nm(wh(d.wh))}${d.kind === 'trn' && ` ${L('←', '→')} ${nm(wh(d.wh2))}`} · ${goodsText(d.lines)}`;
}

/**
 * Zero gives no badge at all rather than a badge with 0.
 */
const count = (requests: readonly ApprovalRequest[]): Html | false =>
  requests.length > 0 && html` <b class="ct">${requests.length}</b>`;

function inbox(): ViewResult {
  const pending = S.requests.filter((request) => request.status === 'pending');
  const mine = pending.filter(canApprove);
  // Holds the user's requests in every state, so the badge on that tab counts just the pending
  // ones among them.
  const own = S.requests.filter((request) => request.by === ownId());
  // The first request that nobody can decide is enough: it triggers the warning and is the one
  // passed to `ownApproval`.
  const stuck = pending.find((request) => !hasDecider(request));
  // The fallback has to match the default tab passed to `tabs` below, or the marked tab and the
  // rows would disagree.
  const tab = UI.tab['apr'] ?? 'mine';
  // Any other tab value shows all requests. The table sorts a copy, newest first, so the order of
  // `S.requests` itself stays as it is.
  const shown = tab === 'mine' ? mine : tab === 'my' ? own : S.requests;
  return {
    body: html`
      ${tabs(
        'apr',
        [
          ['mine', html`${L('بانتظار اعتمادي', 'Waiting for me')}${count(mine)}`],
          ['my', html`${L('طلباتي', 'My requests')}${count(own.filter((request) => request.status === 'pending'))}`],
          ['all', L('كل الطلبات', 'All requests')],
        ],
        'mine',
      )}
      ${
        stuck &&
        html`
          <div class="warn row">
            <span>
              ${L(
                'توجد طلبات لا يوجد مستخدم آخر مخوّل باعتمادها. اسمح لمدير النظام باعتماد طلباته، أو أضف مستخدماً بدور "المدير المالي" من شاشة المستخدمين.',
                'Some requests have no other user who can approve them. Let administrators approve their own requests, or add a user with the Finance manager role.',
              )}
            </span>
            ${ownApproval(stuck)}
          </div>
        `
      }
      ${tbl(
        [
          {
            h: L('الطلب', 'Request'),
            f: (request) => html`
              <span class="num code">${request.no}</span>
              <span class="s">${stamp(request.at)}</span>
            `,
          },
          { h: L('النوع', 'Type'), f: (request) => nm(RTYPES[request.type]) },
          {
            h: L('الوصف', 'Description'),
            f: (request) => html`
              ${description(request)}
              ${[payloadSummary(request), replacedText(request), request.note && L('ملاحظة: ', 'Note: ') + request.note].map(
                (text) => text && html`<span class="s">${text}</span>`,
              )}
            `,
          },
          { h: L('المبلغ', 'Amount'), n: true, f: (request) => !isPrivate(request) && html`<b>${M(request.amount)}</b>` },
          { h: L('مقدم الطلب', 'Requested by'), f: (request) => userName(request.by) },
          { h: L('القرار', 'Decision'), f: decision },
        ],
        shown.toSorted((a, b) => (a.at < b.at ? 1 : -1)),
        {
          click: 'aprview',
          emptyT:
            tab === 'mine'
              ? L('لا توجد طلبات بانتظار اعتمادك', 'Nothing is waiting for your approval')
              : L('لا توجد طلبات', 'No requests'),
        },
      )}
    `,
    acts: html`${
      can('users.manage') &&
      html`
        <button class="btn" data-a="aprrules">
          ${ico('sliders', 16)}
          <span class="lbl">${L('قواعد الاعتماد', 'Approval rules')}</span>
        </button>
      `
    }`,
  };
}

/**
 * The two labels shared by invoices, credit notes and bills, spread into their entries below after
 * the action name.
 */
const DOCUMENT = ['فتح المستند', 'Open document'] as const;
/** The action that opens the draft of a request. */
const OPENS: Partial<Record<ApprovalType, readonly [action: string, ar: string, en: string]>> = {
  sale: ['saleview', ...DOCUMENT],
  cn: ['saleview', ...DOCUMENT],
  bill: ['billview', ...DOCUMENT],
  jv: ['jeview', 'فتح القيد', 'Open entry'],
  payroll: ['prview', 'فتح المسير', 'Open payroll'],
};

function openButton(request: ApprovalRequest): Html | false {
  const opens = OPENS[request.type];
  // There is no button for types without a draft view, for a request with `along`, whose documents
  // `documentsOf` lists instead, or for a draft that no longer exists. A payroll run also needs
  // the right to see salaries, because opening it would show them.
  return (
    !!opens &&
    !request.along &&
    !!refDoc(request.type, request.ref) &&
    (request.type !== 'payroll' || maySeeSalaries(request)) &&
    html`<button class="btn sm" data-a="${opens[0]}" data-id="${request.ref}">${L(opens[1], opens[2])}</button>`
  );
}

function postingOf({ date, lines, closes, reversedOn, alloc = [] }: Posting, title: string): Html {
  // A settled document can be an invoice or a bill, and the allocation holds only its id, so both
  // lookups are tried in turn.
  const settled = alloc.map(({ doc, amt }) => html`<span class="num">${(sale(doc) ?? bill(doc))?.no}</span> ${M(amt)}`);
  return html`
    <p><b>${title}</b> · ${D(date)}</p>
    ${entryLines(lines)}
    ${isAnswered(closes) && html`<p class="note">${closesText(closes)}</p>`}
    ${settled.length > 0 && html`<p>${L('يسدد: ', 'Settles: ')}${html.join(settled, L('، ', ', '))}</p>`}
    ${reversedOn && html`<p class="note">${L('يُعكس هذا القيد بتاريخ', 'This entry is reversed on')} ${D(reversedOn)}</p>`}
  `;
}

/** The documents of an import. */
function documentsOf(request: ApprovalRequest): Html | false {
  const { list } = RTYPES[request.type];
  const documents = draftsOf(request);
  // Falls back to the first line that names a contact, as the lines of a journal entry may do.
  // With lines `[{}, { ct: 'sup' }]` and no contact on the document, the party is `sup`.
  const partyOf = ({ ct, lines = [] }: Draft): string => nm(contact(ct ?? lines.find((line) => line.ct)?.ct));
  // An empty list draws no table. Rows open through the same action as the single draft of that
  // type.
  return (
    documents.length > 0 &&
    tbl<Draft>(
      [
        { h: L('العميل أو المورد', 'Customer or supplier'), f: partyOf },
        { h: L('المرجع', 'Reference'), f: ({ ref }) => html`<span class="num">${ref}</span>` },
        { h: L('التاريخ', 'Date'), f: ({ date }) => D(date) },
        { h: L('المبلغ', 'Amount'), n: true, f: (document) => M(movementOf(list, document)?.amount) },
      ],
      documents,
      { click: OPENS[request.type]?.[0] },
    )
  );
}

/** What a request posts, for those who decide it or may see such documents. */
function postingPart(request: ApprovalRequest): Html | false {
  const { type, status } = request;
  // Payroll has a stricter test than the rest: the view right of its module does not count here by
  // itself, `maySeeSalaries` decides. For other types, being able to decide the request is enough
  // even without the right to view the module.
  const isSeen = type === 'payroll' ? maySeeSalaries(request) : canApprove(request) || can(`${RTYPES[type].module}.view`);
  // A rejected or withdrawn request posted nothing and will post nothing, so it has no entry to
  // show.
  if (!isSeen || isPrivate(request) || !['pending', 'approved'].includes(status)) return false;
  if (request.along) return documentsOf(request);
  const title =
    status === 'pending' ? L('القيد الذي سيُرحّل', 'The entry that will be posted') : L('القيد المرحّل', 'The posted entry');
  try {
    // Not every request yields an entry; without one the dialog leaves this part out.
    const posted = postedBy(request);
    return !!posted && postingOf(posted, title);
  } catch (error) {
    // Only a refusal meant for the user, such as a locked period, becomes a warning in the dialog.
    // Other errors are thrown on, so that a programming mistake is not shown as a reason for not
    // posting.
    if (!(error instanceof TErr)) throw error;
    return html`<p class="warn">${L('لا يمكن ترحيله الآن: ', 'It cannot be posted now: ')}${errMsg(error)}</p>`;
  }
}

/** What approvers should know besides the entry. */
export const REQUEST_NOTES = slot<[request: Readonly<ApprovalRequest>], Html>();

function requestView(id: string): void {
  const asked = request(id);
  // An id that matches no request opens nothing and reports nothing.
  if (!asked) return;
  const pending = asked.status === 'pending';
  // Being the author and being able to decide are separate: an administrator allowed to approve
  // their own requests is both, and then gets the decision buttons instead of the hint about own
  // requests.
  const own = asked.by === ownId();
  const decides = canApprove(asked);
  const summary = payloadSummary(asked);
  const replaced = replacedText(asked);
  // A role that has since been removed appears by its id. Without a role list the value is
  // undefined, and the dialog names everyone with the right to post.
  const approvers = asked.roles?.map((role) => nm(S.roles.find(({ id }) => id === role)) || role).join(L('، ', ', '));
  // Each button built here carries the id of the request, including the one that opens the editor
  // for a correction.
  const button = (action: string, classes: string, label: string): Html =>
    html`<button class="btn ${classes}" data-a="${action}" data-id="${id}">${label}</button>`;
  openModal({
    cls: 'wide',
    // Requests without a draft carry their attachments themselves.
    ...(summary && { att: ['request', id] as const }),
    title: html`${L('طلب اعتماد', 'Approval request')} <span class="num">${asked.no}</span>`,
    body: html`
      <dl class="facts">
        ${fact(L('النوع', 'Type'), nm(RTYPES[asked.type]))}
        ${!isPrivate(asked) && fact(L('المبلغ', 'Amount'), html`${M(asked.amount)} ${cur()}`)}
        ${fact(L('مقدم الطلب', 'Requested by'), userName(asked.by))}
        ${fact(L('وقت التقديم', 'Submitted'), stamp(asked.at))}
        ${fact(L('المخولون بالاعتماد', 'Approvers'), approvers ?? L('من يملك صلاحية الترحيل', 'Anyone with post permission'))}
        ${
          !isPrivate(asked) &&
          fact(
            L('السبب', 'Why'),
            asked.reason === 'rule'
              ? L('تجاوز حد قاعدة الاعتماد', 'Approval rule threshold')
              : L('لا يملك المُنشئ صلاحية الترحيل', 'Requester cannot post'),
          )
        }
      </dl>
      <div class="row">
        <b>${description(asked)}</b>
        ${openButton(asked)}
      </div>
      ${summary && html`<p>${summary}</p>`}
      ${replaced && html`<p class="warn">${replaced}</p>`}
      ${REQUEST_NOTES(asked)}
      ${postingPart(asked)}
      ${decides && fld(L('ملاحظة (مطلوبة عند الرفض)', 'Note (required to reject)'), area('ap_note'))}
      ${
        pending &&
        own &&
        !decides &&
        html`
          <div class="${hasDecider(asked) ? 'hint' : 'warn row'}">
            <span>
              ${
                hasDecider(asked)
                  ? L(
                      'لا يمكنك اعتماد طلبك بنفسك. سيعتمده مستخدم آخر مخوّل.',
                      'You cannot approve your own request. Another authorised user will approve it.',
                    )
                  : L(
                      'هذا طلبك، ولا يوجد مستخدم آخر مخوّل باعتماده.',
                      'This is your own request, and no other user can approve it.',
                    )
              }
            </span>
            ${ownApproval(asked)}
          </div>
        `
      }
      ${!pending && asked.note && html`<p>${L('ملاحظة القرار: ', 'Decision note: ')}${asked.note}</p>`}
    `,
    foot: html`
      ${
        decides &&
        html`${button('aprok', 'primary', L('اعتماد وترحيل', 'Approve & post'))}${button('aprno', 'danger', L('رفض', 'Reject'))}`
      }
      ${canWithdraw(asked) && button('aprwithdraw', '', L('سحب الطلب', 'Withdraw'))}
      ${
        own &&
        !!asked.editor &&
        ['rejected', 'withdrawn'].includes(asked.status) &&
        button(asked.editor, 'primary', L('تصحيح وإرسال من جديد', 'Correct & send again'))
      }
      ${closeButton(L('إغلاق', 'Close'))}
    `,
  });
}

function allowOwnApproval(id: string): void {
  const done = succeeded(
    () => {
      // This changes a setting of the whole company, not just the request on the screen, which is
      // why it is also written to the audit log.
      keep(S.settings).allowAdminSelf = true;
      audit('edit', 'approval rules');
    },
    L('يعتمد مدير النظام طلباته من الآن', 'Administrators can approve their own requests now'),
  );
  // On failure the dialog is left as it was. On success the request is opened again, so that its
  // buttons follow the new setting.
  if (!done) return;
  refresh();
  requestView(id);
}

/** Whether a request posts balances from a file of an earlier system: without it, nothing is left of them. */
function bringsBalances(id: string): boolean {
  const asked = request(id);
  // Takes the draft if there is one and the payload otherwise, so both sorts of request can be
  // asked the same question.
  const record = asked && ((refDoc(asked.type, asked.ref) ?? asked.payload) as Partial<Draft> | null);
  // Opening balances that were typed in by hand do not count, as there is no file to import again.
  return !!record?.opening && !record.typed;
}

export function install(): void {
  NAV_COUNTS.add('approvals', () => ({ approvals: myQueue().length }));
  VIEWS.add({ approvals: inbox });
  // Kept apart from the actions below because it changes a setting, which takes the right to
  // manage users.
  ACT.add('users.manage', { aprself: (button) => allowOwnApproval(idOf(button)) });
  // These are registered without a right of their own; whether the user may approve, reject or
  // withdraw is checked by the function that each one calls.
  ACT.add(null, {
    aprview: (element) => requestView(idOf(element)),
    aprok(element) {
      const id = idOf(element);
      const isDone = finish(() => approveRequest(id, v('ap_note')), L('تم الاعتماد والترحيل', 'Approved and posted'));
      // Read again after the approval, because `result` is not set before the request has been
      // posted.
      const { type, result } = request(id) ?? {};
      // As after issuing a credit note directly: it asks whether the goods came back.
      if (isDone && type === 'cn' && result) act('saleview', { id: result });
    },
    // Arguments are evaluated before `finish` runs, so `bringsBalances` still looks at the request
    // as it was before the rejection. Asked afterwards, it might no longer find the imported
    // document and choose the wrong message.
    aprno: (element) =>
      finish(
        () => rejectRequest(idOf(element), v('ap_note')),
        bringsBalances(idOf(element))
          ? L('تم رفض الطلب. يمكن استيراد الملف من جديد', 'Rejected. The file can be imported again')
          : L('تم رفض الطلب وإعادته للمُنشئ', 'Rejected and returned to the requester'),
      ),
    // As with rejecting, the message is chosen before the withdrawal. It has three forms: for
    // imported balances, for a request with a draft, and for one that only had a payload.
    aprwithdraw: (element) =>
      finish(
        () => withdrawRequest(idOf(element)),
        bringsBalances(idOf(element))
          ? L('تم سحب الطلب. يمكن استيراد الملف من جديد', 'Request withdrawn. The file can be imported again')
          : request(idOf(element))?.ref
            ? L('تم سحب الطلب وأصبح المستند مسودة', 'Request withdrawn; the document is a draft again')
            : L('تم سحب الطلب', 'Request withdrawn'),
      ),
    aprrules() {
      // The tab is set before the change of screen, so that the users screen opens on the rules.
      UI.tab['usr'] = 'rules';
      go('users');
    },
  });
}
