import { type Html, html } from '../kernel/html.ts';
import { P, S } from '../kernel/state.ts';
import { daysText, L, ltr, nm } from '../kernel/texts.ts';
import { localTerms } from '../ledger/countries.ts';
import { addDays, daysBetween, todayISO, ymOf } from '../ledger/dates.ts';
import { employee } from '../ledger/lookups.ts';
import type { Employee, HrSettings } from '../ledger/records.ts';
import { isNamed } from '../ledger/rules/references.ts';
import { pill } from '../shell/cells.ts';
import { askWith } from '../shell/dialog.ts';
import { fld, inp, type Option } from '../shell/fields.ts';
import { ico } from '../shell/icons.ts';
import { choices } from '../shell/options.ts';
import './books.rules.ts';
import { hasAttendance, leaveOn } from './attendance/attendance.rules.ts';
import { activeOn, hasWrongHire, set } from './basics.rules.ts';
import { type ExpiryAlert, expiries } from './pay/pay.rules.ts';
import type { Former, HrRequest } from './records.rules.ts';
import { DOCS, LT, own, RST } from './tables.rules.ts';

/** What the screens of human resources are built from. */

/** The HR settings in force in the open company. */
export const HS = (): Required<HrSettings> => set(S);

export const ltName = (type: string): string => nm(own(LT, type)) || type;

export const empNm = (id: string | undefined): string => nm(employee(id)) || '—';

/** The job title in the viewer's language. */
export const jobTitle = ({ title = '', titleEn }: Pick<Employee, 'title' | 'titleEn'>): string =>
  (P.lang === 'en' && titleEn) || title || titleEn || '';

/** A table cell: the employee's name over number and job title. */
export function empCell(id: string | undefined): Html {
  const found = employee(id);
  return html`
    <b>${nm(found)}</b>
    ${found && html`<span class="s">${[found.code, jobTitle(found)].filter(Boolean).join(' · ')}</span>`}
  `;
}

export const deptOpts = (): Option[] => choices(S.departments);

/** The employees who work here on a date. */
export const activeEmps = (date = todayISO()): Employee[] => S.employees.filter((person) => activeOn(person, date));

/** Names the employees whose service can't be calculated. */
export function wrongHires(today = todayISO()): Html | false {
  const names = activeEmps(today).filter((person) => hasWrongHire(person, today));
  const text = L('صحّح تاريخ المباشرة لاحتساب مدة الخدمة: ', 'Correct the hire date to calculate the service of ');
  return names.length > 0 && html`<p class="warn">${text}${names.map(nm).join(L('، ', ', '))}</p>`;
}

export const ymNow = (): string => ymOf(todayISO());

/** The name of a kind of document. */
export const documentName = (kind: string): string => localTerms(nm(own(DOCS, kind) ?? DOCS['other']));

/** Whether somebody who works here is on leave today. */
export function statusPill({ id }: Employee, isHere: boolean): Html {
  if (!isHere) return pill('inactive');
  return leaveOn(S, id, todayISO()) ? pill('partial', L('في إجازة', 'On leave')) : pill('active');
}

const REQUEST_BADGES: Readonly<Record<string, string>> = {
  mgr: 'partial',
  hr: 'open',
  approved: 'paid',
  done: 'paid',
  rejected: 'void',
  cancelled: 'draft',
};

/** The badge of a request's state. */
export const reqPill = (state: HrRequest['status']): Html =>
  pill(REQUEST_BADGES[state] ?? 'closed', nm(own(RST, state)) || state);

/** The badge of a document by the days until it expires. */
export function expPill(left: number): Html {
  if (left < 0) return pill('overdue', L('منتهي', 'Expired'));
  if (left > HS().alertDays) return pill('paid', L('ساري', 'Valid'));
  return pill('partial', L('ينتهي خلال ', 'In ') + daysText(left, true));
}

/** A document that expires, with its employee and the days that are left. */
export interface ExpiryRow extends ExpiryAlert {
  e: Employee;
  left: number;
}

/** The documents of employees that have expired or soon will, the most urgent first. */
export function hrAlerts(day = todayISO()): ExpiryRow[] {
  const { alertDays } = HS();
  return activeEmps(day)
    .flatMap((e) => expiries(e).map((document) => ({ ...document, e, left: daysBetween(day, document.exp) })))
    .filter(({ left }) => left <= alertDays)
    .sort((a, b) => a.left - b.left);
}

/** Asks from which day changed hours apply. Only the person knows, so no day is proposed. */
export function fromField(id: string, former: readonly Former<object>[] = []): Html {
  const latest = former.at(-1)?.to;
  const since = latest
    ? html` (${L('آخر تغيير من', 'latest change from')} <span class="num">${addDays(latest, 1)}</span>)`
    : !hasAttendance(S) && L(' (فارغ: منذ البداية)', ' (empty: all along)');
  return fld(html`${L('تسري الساعات المعدّلة من', 'Changed hours apply from')}${since}`, inp(id, '', { type: 'date' }));
}

/** Asks before changed hours replace later changes. The question has a button that does the same as the given one. */
export function mayReplace(button: HTMLElement, days: readonly string[] = [], place?: string): boolean {
  if (!days.length || button.dataset['days'] === days.join()) return true;
  const { a, k, id } = button.dataset;
  askWith(
    html`
      <span>
        ${L(`يحل محل ما يسري من ${days.map(ltr).join('، ')}. حفظ؟`, `Replaces what applies from ${days.join(', ')}. Save?`)}
      </span>
      <button class="btn sm danger" data-a="${a}" data-k="${k}" data-id="${id}" data-days="${days.join()}">
        ${L('نعم، احفظ', 'Yes, save')}
      </button>
    `,
    place,
  );
  return false;
}

/** The button that deletes a record. It is missing while other records refer to this one. */
export const deleteButton = (action: string, list: 'shifts' | 'workSites', id: string): Html | false =>
  !isNamed(list, id) &&
  html`<button class="btn danger" data-a="${action}" data-id="${id}">${ico('trash', 16)}${L('حذف', 'Delete')}</button>`;
