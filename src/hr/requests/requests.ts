/*
 * Moves employee requests from open to approved or rejected, and on to done once a letter is
 * issued. Each change goes through move, which sets the status and adds a step to the trail in one
 * go, and is followed by an audit entry. Approval also creates the leave or advance and keeps its
 * id on the request. Both decisions start from undecided, so a request can't be decided twice.
 */
import { atomic, keep } from '../../kernel/atomic.ts';
import { nowISO } from '../../kernel/clock.ts';
import { operation } from '../../kernel/operation.ts';
import { CURU, S } from '../../kernel/state.ts';
import { fail, nm } from '../../kernel/texts.ts';
import { audit } from '../../ledger/audit.ts';
import { todayISO, ymAdd, ymOf } from '../../ledger/dates.ts';
import { employee as employeeOf } from '../../ledger/lookups.ts';
import { recordLeave } from '../leave/leaves.ts';
import { newLoan } from '../pay/advances.ts';
import type { HrRequest } from '../records.rules.ts';

/** What human resources decides on the requests of employees. */

export const hrRequest = (id: string | undefined): Readonly<HrRequest> | undefined =>
  S.hrReqs.find((request) => request.id === id);

/**
 * With the manager or with human resources; any other status counts as closed, both here and in
 * the list's filter.
 */
export const isOpen = ({ status }: Pick<HrRequest, 'status'>): boolean => status === 'mgr' || status === 'hr';

function undecided(id: string): Readonly<HrRequest> {
  const request = hrRequest(id) ?? fail('الطلب غير موجود', 'Request not found');
  if (!isOpen(request)) fail('تم البت في الطلب', 'The request is already decided');
  return request;
}

function move(request: Readonly<HrRequest>, status: HrRequest['status'], act: string, note?: string): void {
  // An absent note leaves the key out of the step, whereas an empty one is kept as ''. Without a
  // current user, by becomes ''.
  const step = { act, by: CURU?.username ?? '', name: nm(CURU), at: nowISO(), ...(note !== undefined && { note }) };
  Object.assign(keep(request), { status, steps: [...request.steps, step] });
}

/** The leave or the advance that an approved request becomes. */
function outcome({ id, emp, type, data }: Readonly<HrRequest>): Pick<HrRequest, 'leave' | 'loan'> {
  const { lt = '', from = '', to = '', amount = 0, months = 1, note = '' } = data;
  // The request's id goes along to recordLeave, as it does to newLoan below, and the id of the new
  // record comes back to be stored.
  if (type === 'leave') return { leave: recordLeave({ emp, type: lt, from, to, note }, id).id };
  // Letters and other requests create no record, so nothing is added to the request.
  if (type !== 'advance') return {};
  const employee = employeeOf(emp) ?? fail('ملف الموظف غير موجود', 'Employee record not found');
  // The month passed on is the one after today's: an approval in March gives April, whenever the
  // request was made.
  return { loan: newLoan(employee, amount, months, ymAdd(ymOf(todayISO()), 1), note, id).id };
}

/** Approves a request, also one that still waits for the manager. */
export const approveHrRequest = operation('approveHrRequest', (id: string, note: string): void => {
  const request = undecided(id);

  atomic(() => {
    // This comes before move: if the leave or the advance is refused, the error leaves the
    // callback before the status changes.
    Object.assign(keep(request), outcome(request));
    // A request still with the manager gets 'hr-ok' directly, with no manager's step added.
    move(request, 'approved', 'hr-ok', note);
    audit('approve', 'employee request', request.no);
  });
});

export const rejectHrRequest = operation('rejectHrRequest', (id: string, note: string): void => {
  // Spaces alone don't count as a reason. Approval has no such check, so its note may be empty.
  if (!note.trim()) fail('اكتب سبب الرفض', 'Enter a reason for rejecting');
  const request = undecided(id);

  move(request, 'rejected', 'hr-no', note);
  audit('reject', 'employee request', request.no);
});

/** Enters that a letter was issued. The request that it answers is done then. */
export const issueLetter = operation('issueLetter', (employeeId: string, kind: string, requestId?: string): void => {
  const employee = employeeOf(employeeId) ?? fail('ملف الموظف غير موجود', 'Employee record not found');

  const request = hrRequest(requestId);
  // Without a request id, or when the request isn't in status approved, no step is added; the
  // audit entry below is written either way.
  if (request?.status === 'approved') move(request, 'done', 'done');
  audit('issue', 'letter', `${employee.code} ${kind}`);
});
