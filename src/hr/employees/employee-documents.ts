/*
 * Keeps further documents on the employee record itself, in `docs`, and offers them as a tab of
 * the employee file. The tab's buttons open a form; its save and delete buttons run the operation
 * and, if it succeeds, reopen the file on this tab. The buttons carry two ids: `data-id` is the
 * employee and `data-doc` the document. The operations look the employee up again by id, since the
 * record may have gone while the form was open.
 */
import { keep } from '../../kernel/atomic.ts';
import { type Html, html } from '../../kernel/html.ts';
import { uid } from '../../kernel/random.ts';
import { fail, L, nm } from '../../kernel/texts.ts';
import { audit } from '../../ledger/audit.ts';
import { daysBetween, NO_END, todayISO } from '../../ledger/dates.ts';
import { employee as employeeOf } from '../../ledger/lookups.ts';
import type { Employee } from '../../ledger/records.ts';
import { D } from '../../shell/cells.ts';
import { openModal } from '../../shell/dialog.ts';
import { area, fld, inp, sel, v } from '../../shell/fields.ts';
import { succeeded } from '../../shell/guard.ts';
import { ico } from '../../shell/icons.ts';
import { ACT, idOf } from '../../shell/registries.ts';
import { emptyList, tbl } from '../../shell/tables/tables.ts';
import { FILE_TABS, hrProfile } from '../employee-file.ts';
import { documentName, expPill } from '../module-kit.ts';
import type { EmployeeDocument } from '../records.rules.ts';

/** Licences, insurance, visas and certificates of an employee. */

/** Identity, passport and contract are fields of the employee. */
const TYPES = ['license', 'medical', 'visa', 'cert', 'other'];

/**
 * Typed `never`, so after `?? gone()` the employee is known to exist.
 */
const gone = (): never => fail('السجل لم يعد موجوداً', 'This record no longer exists');

/**
 * Serves new and existing documents alike: an id that matches a stored document replaces it, and
 * one that matches none adds a document.
 */
export function saveDocument(employeeId: string, documentId: string, entered: Omit<EmployeeDocument, 'id'>): void {
  const employee = employeeOf(employeeId) ?? gone();
  const { issue, expiry } = entered;
  // Dates are ISO text, which sorts like the calendar. The same day passes, and so does an entry
  // with either date left empty. The refusal comes before `keep`, so the employee is untouched.
  if (issue && expiry && expiry < issue) fail('تاريخ الانتهاء قبل الإصدار', 'Expiry is before issue');

  const documents = employee.docs ?? [];
  const stored = documents.find(({ id }) => id === documentId);
  // The order matters: the entry overrides the stored fields, fields outside the form survive, and
  // the id comes last so that an edit keeps it. A new document gets a fresh one.
  const saved = { ...stored, ...entered, id: stored?.id ?? uid() };
  // Puts a new list in place of the old one, with the edited document at its former position or
  // the new one at the end.
  keep(employee).docs = stored ? documents.map((document) => (document === stored ? saved : document)) : [...documents, saved];
  audit('edit', 'employee document', `${employee.code} ${entered.type}`);
}

export function deleteDocument(employeeId: string, documentId: string): void {
  const employee = employeeOf(employeeId) ?? gone();
  // An id that isn't in the list removes nothing, and an employee without documents ends up with
  // an empty list.
  keep(employee).docs = employee.docs?.filter(({ id }) => id !== documentId) ?? [];
}

function documentsTab(employee: Employee): Html {
  // The status column counts the days from today to the expiry. A document without an expiry date
  // has no status.
  const today = todayISO();
  const documents = employee.docs ?? [];
  const editButton = ({ id }: EmployeeDocument): Html => html`
    <button
      class="btn sm icon"
      data-a="hdocedit"
      data-id="${employee.id}"
      data-doc="${id}"
      aria-label="${L('تعديل', 'Edit')}"
    >
      ${ico('edit', 16)}
    </button>
  `;
  return html`
    <header class="ph">
      <h2>${L('المستندات الرسمية', 'Official documents')}</h2>
      <button class="btn sm" data-a="hdocnew" data-id="${employee.id}">${ico('plus', 15)}${L('إضافة مستند', 'Add document')}</button>
    </header>
    ${
      documents.length
        ? tbl(
            [
              {
                h: L('المستند', 'Document'),
                f: ({ type, note }) => html`
                  <b>${documentName(type)}</b>
                  ${note && html`<span class="s">${note}</span>`}
                `,
              },
              { h: L('الرقم', 'Number'), f: ({ no }) => no && html`<span class="num">${no}</span>` },
              { h: L('الإصدار', 'Issued'), f: ({ issue }) => D(issue) },
              { h: L('الانتهاء', 'Expiry'), f: ({ expiry }) => D(expiry) },
              { h: L('الحالة', 'Status'), f: ({ expiry }) => expiry && expPill(daysBetween(today, expiry)) },
              { h: '', f: editButton },
            ],
            documents,
            { rowCls: () => 'ctl' },
          )
        : emptyList(
            L('لا توجد مستندات إضافية', 'No extra documents yet'),
            L(
              'الهوية والجواز والعقد في بيانات الموظف. أضف هنا الرخص والتأمين الطبي والتأشيرات والشهادات.',
              'ID, passport and contract are in the employee details. Add licences, medical insurance, visas and certificates here.',
            ),
          )
    }
    <p class="hint">
      ${L('ارفع صور المستندات في قسم المرفقات أدناه.', 'Upload document scans in the attachments section below.')}
    </p>
  `;
}

/** Opens the form of a document, or of a new one. */
function hdocForm(employeeId: string, documentId = ''): void {
  const employee = employeeOf(employeeId);
  if (!employee) return;
  // Stays undefined for a new document. The fields are then blank, the type starts at `medical`
  // and the delete button is left out.
  const document = employee.docs?.find(({ id }) => id === documentId);
  const types = TYPES.map((type) => [type, documentName(type)] as const);
  // All buttons of the footer carry both ids. The way back uses `hprof`, which needs only the
  // employee and returns to the tab shown last.
  const button = (action: string, classes: string, caption: Html | string): Html => html`
    <button class="btn ${classes}" data-a="${action}" data-id="${employeeId}" data-doc="${document?.id}">${caption}</button>
  `;
  openModal({
    title: `${L('مستند موظف', 'Employee document')} · ${nm(employee)}`,
    body: html`
      <div class="fgrid">
        ${fld(L('النوع', 'Type'), sel('d_type', types, document?.type ?? 'medical'), '', true)}
        ${fld(L('الرقم', 'Number'), inp('d_no', document?.no, { ltr: true }))}
        ${fld(L('تاريخ الإصدار', 'Issue date'), inp('d_issue', document?.issue, { type: 'date' }))}
        ${fld(L('تاريخ الانتهاء', 'Expiry date'), inp('d_expiry', document?.expiry, { type: 'date', max: NO_END }))}
        ${fld(L('ملاحظات', 'Notes'), area('d_note', document?.note), 'full')}
      </div>
    `,
    foot: html`
      ${button('hdocsave', 'primary', L('حفظ', 'Save'))}
      ${document && button('hdocdel', 'danger', html`${ico('trash', 16)}${L('حذف', 'Delete')}`)}
      <span class="sp"></span>
      ${button('hprof', 'ghost', L('رجوع', 'Back'))}
    `,
  });
}

/**
 * The empty text stands for no document, as on the add button, which has no `data-doc`.
 */
const documentOf = ({ dataset }: HTMLElement): string => dataset['doc'] ?? '';

/** Runs the operation and goes back to the file. */
function andBack(employeeId: string, run: () => void, done?: string): void {
  // After a refusal the file isn't reopened, so the form stays with what was typed.
  if (succeeded(run, done)) hrProfile(employeeId, 'doc');
}

export function install(): void {
  FILE_TABS.add({ doc: documentsTab });
  // New and changed documents both fall under the right to create; deleting one needs the right to
  // cancel.
  ACT.add('hr.create', {
    hdocnew: (button) => hdocForm(idOf(button)),
    hdocedit: (button) => hdocForm(idOf(button), documentOf(button)),
    hdocsave(button) {
      // The fields are read before the operation starts, as reopening the file replaces the form
      // that holds them.
      const entered = { type: v('d_type'), no: v('d_no'), issue: v('d_issue'), expiry: v('d_expiry'), note: v('d_note') };
      andBack(idOf(button), () => saveDocument(idOf(button), documentOf(button), entered), L('تم الحفظ', 'Saved'));
    },
  });
  ACT.add('hr.cancel', {
    hdocdel: (button) => andBack(idOf(button), () => deleteDocument(idOf(button), documentOf(button))),
  });
}
