/*
 * Shows the list of employee requests, opens one in a dialog and hands the decision on it to
 * requests.ts. A click on a row runs hrqview, which draws the dialog; its buttons run hrqok and
 * hrqno, and these read the note typed in the dialog. The data-a values in the markup must match
 * the keys registered in install. The list, the counts and the dialog all read S.hrReqs, while
 * changes to a request are left to approveHrRequest and rejectHrRequest.
 */
import { type Html, html } from '../../kernel/html.ts';
import { S } from '../../kernel/state.ts';
import { L } from '../../kernel/texts.ts';
import { employee as employeeOf } from '../../ledger/lookups.ts';
import { fact, M, stamp } from '../../shell/cells.ts';
import { closeButton, openModal } from '../../shell/dialog.ts';
import { area, fld, v } from '../../shell/fields.ts';
import { finish } from '../../shell/guard.ts';
import { pmPct } from '../../shell/module-kit.ts';
import { ACT, idOf, VIEWS } from '../../shell/registries.ts';
import { fv, match, searchBox, segF } from '../../shell/tables/filters.ts';
import { tbl } from '../../shell/tables/tables.ts';
import { wage } from '../basics.rules.ts';
import { balance } from '../leave/leave.rules.ts';
import { empCell, empNm, reqPill } from '../module-kit.ts';
import { payoutDialog } from '../pay/pay-items-screen.ts';
import type { HrRequest } from '../records.rules.ts';
import { letterDialog, install as letters } from './letter-dialog.ts';
import { reqSummary, reqTitle, reqTrail } from './request-words.ts';
import { approveHrRequest, hrRequest, isOpen, rejectHrRequest } from './requests.ts';

/** The requests of employees, as human resources decides them. */

/** Which requests a filter shows. */
const FILTERS: Readonly<Record<string, (request: HrRequest) => boolean>> = {
  hr: ({ status }) => status === 'hr',
  mgr: ({ status }) => status === 'mgr',
  closed: (request) => !isOpen(request),
  all: () => true,
};

function inbox(): Html {
  // Counts over all requests, so neither the search text nor the chosen filter changes the figures
  // on the buttons.
  const count = (status: HrRequest['status']): number => S.hrReqs.filter((request) => request.status === status).length;
  // The fallback 'hr' is also the last argument of segF below. Change both together, or the button
  // marked and the rows shown may differ.
  const filter = fv('hrreqs', 'hr');
  // A filter value without an entry in FILTERS gives undefined here and so shows no rows. filter
  // returns a new array, so the sort that follows leaves the order of S.hrReqs alone. The newest
  // come first by comparing the text of created; a request without it counts as '' and goes last.
  const requests = S.hrReqs
    .filter((request) => FILTERS[filter]?.(request) && match('hrreqs', request.no, empNm(request.emp)))
    .sort((a, b) => (b.created ?? '').localeCompare(a.created ?? ''));
  return html`
    <div class="toolbar">
      ${searchBox('hrreqs', L('بحث بالرقم أو اسم الموظف', 'Search number or employee'))}
      ${segF(
        'hrreqs',
        [
          ['hr', L(`بانتظار الموارد البشرية (${count('hr')})`, `Awaiting HR (${count('hr')})`)],
          ['mgr', L(`لدى المدير (${count('mgr')})`, `With manager (${count('mgr')})`)],
          ['closed', L('منتهية', 'Closed')],
          ['all', L('الكل', 'All')],
        ],
        'hr',
      )}
    </div>
    ${tbl(
      [
        {
          h: L('الرقم', 'No.'),
          f: ({ no, created }) => html`<span class="num code">${no}</span><span class="s">${stamp(created, 10)}</span>`,
        },
        { h: L('الموظف', 'Employee'), f: ({ emp }) => empCell(emp) },
        { h: L('الطلب', 'Request'), f: (request) => html`${reqTitle(request)}<span class="s">${reqSummary(request)}</span>` },
        { h: L('المدير', 'Manager'), f: ({ mgr }) => empNm(mgr) },
        { h: L('الحالة', 'Status'), f: ({ status }) => reqPill(status) },
      ],
      requests,
      {
        click: 'hrqview',
        emptyT: filter === 'hr' ? L('لا يوجد ما ينتظرك', 'Nothing awaiting you') : L('لا توجد طلبات', 'No requests'),
        empty: L(
          'يقدم الموظفون طلباتهم من بوابة الموظف على الجوال، فتذهب إلى المدير المباشر ثم الموارد البشرية.',
          'Employees submit requests from the employee portal on their phone; they go to the direct manager, then HR.',
        ),
      },
    )}
  `;
}

/** The figure by which a request is judged: the leave that is left, or the burden of the instalments. */
function measure({ emp, type, data }: Readonly<HrRequest>): Html | false {
  // An employee who can't be found, a request of another type, or leave other than annual gives
  // false, and the dialog then has no such figure.
  const employee = employeeOf(emp);
  if (!employee) return false;
  if (type === 'leave' && data.lt === 'annual')
    return fact(L('الرصيد المتاح', 'Available balance'), M(balance(S, employee, data.from ?? '').available, 2));
  if (type !== 'advance') return false;
  // The wage is that of today's employee record, not one kept with the request.
  const pay = wage(employee);
  // Missing or zero months count as 1, which avoids dividing by zero. An advance of 6000 over 12
  // months gives 500.
  const instalment = (data.amount ?? 0) / (data.months || 1);
  // An instalment of 500 against a wage of 5000 passes 0.1 to pmPct. Without a wage the ratio is
  // set to 0 instead of dividing by zero.
  return fact(L('القسط من الراتب', 'Instalment vs wage'), pmPct(pay ? instalment / pay : 0));
}

/**
 * Given to reqTrail as labels, which are looked up before its own STEPS, so only the wording of
 * the cancel step changes on this screen.
 */
const CANCELLED = { cancel: ['ألغاه الموظف', 'Cancelled by employee'] } as const;

function decisionButtons({ id, status }: Readonly<HrRequest>): Html {
  // The same action serves both statuses; only the caption differs, because approveHrRequest also
  // accepts a request that is still with the manager.
  return html`
    <button class="btn primary" data-a="hrqok" data-id="${id}">
      ${status === 'mgr' ? L('اعتماد مباشر', 'Approve directly') : L('اعتماد', 'Approve')}
    </button>
    <button class="btn danger" data-a="hrqno" data-id="${id}">${L('رفض', 'Reject')}</button>
  `;
}

function requestView(id: string): void {
  const request = hrRequest(id);
  if (!request) return;
  const open = isOpen(request);
  // A request that is done still offers the letter, so it can be issued again. issueLetter then
  // only adds to the audit and leaves the status as it is.
  const wantsLetter = request.type === 'letter' && (request.status === 'approved' || request.status === 'done');
  openModal({
    title: html`${reqTitle(request)} <span class="num">${request.no}</span> ${reqPill(request.status)}`,
    cls: 'mid',
    body: html`
      <dl class="facts">
        ${fact(
          L('الموظف', 'Employee'),
          html`<button class="link" data-a="hprof" data-id="${request.emp}">${empNm(request.emp)}</button>`,
        )}
        ${fact(L('التفاصيل', 'Details'), reqSummary(request), 'span2')}
        ${measure(request)}
      </dl>
      ${request.data.note && html`<p>${request.data.note}</p>`}
      ${reqTrail(request, CANCELLED)}
      ${open && fld(L('ملاحظة القرار (مطلوبة عند الرفض)', 'Decision note (required to reject)'), area('hq_note'))}
    `,
    foot: html`
      ${open && decisionButtons(request)}
      ${
        wantsLetter &&
        html`
          <button class="btn primary" data-a="hletter" data-emp="${request.emp}" data-q="${id}">
            ${L('إصدار الخطاب', 'Issue letter')}
          </button>
        `
      }
      ${request.loan && html`<button class="btn" data-a="go" data-r="payitems">${L('السلف', 'Advances')}</button>`}
      ${closeButton(L('إغلاق', 'Close'))}
    `,
  });
}

function approve(id: string): void {
  // The note is read inside the callback, while the dialog's field is there. If finish reports no
  // success, neither follow-up dialog opens.
  if (!finish(() => approveHrRequest(id, v('hq_note')), L('تم اعتماد الطلب', 'Request approved'))) return;
  // Looked up again after the approval, because the loan id is put on the request only by
  // approveHrRequest.
  const request = hrRequest(id);
  if (request?.type === 'letter') setTimeout(() => letterDialog(request.emp, id), 200);
  // The third argument of setTimeout is handed to payoutDialog as its loan id. A leave request
  // gets no loan from its approval, so nothing opens for it.
  if (request?.loan) setTimeout(payoutDialog, 200, request.loan);
}

export function install(): void {
  letters();
  VIEWS.add({ hrreqs: inbox });
  ACT.add('hr.view', { hrqview: (row) => requestView(idOf(row)) });
  // Decisions are registered under 'hr.post', apart from viewing under 'hr.view'.
  ACT.add('hr.post', {
    hrqok: (button) => approve(idOf(button)),
    hrqno: (button) => finish(() => rejectHrRequest(idOf(button), v('hq_note')), L('تم رفض الطلب', 'Request rejected')),
  });
}
