/*
 * Opens the dialog for a letter about an employee and issues the letter as a PDF or on paper. The
 * buttons carry the employee, the request and the output mode in data attributes, which `issue`
 * reads back along with the `hl_` fields. It packs them into one form id, fills gaps in the
 * employee's file, checks that the form can be built and records the letter. Printing comes last,
 * from that same id.
 */
import { keep } from '../../kernel/atomic.ts';
import { html } from '../../kernel/html.ts';
import { P } from '../../kernel/state.ts';
import { fail, L, nm } from '../../kernel/texts.ts';
import { audit } from '../../ledger/audit.ts';
import { employee as employeeOf } from '../../ledger/lookups.ts';
import { buildForm } from '../../output/forms/form.ts';
import { pdfForm, printForm } from '../../output/print/print.ts';
import { closeButton, openModal } from '../../shell/dialog.ts';
import { IN_FRAME } from '../../shell/downloads/host.ts';
import { area, fld, inp, type Option, sel, v } from '../../shell/fields.ts';
import { refresh } from '../../shell/frame.ts';
import { succeeded } from '../../shell/guard.ts';
import { ico } from '../../shell/icons.ts';
import { ACT } from '../../shell/registries.ts';
import { can, mayChange } from '../../tenancy/rights.ts';
import { FILE_BUTTONS } from '../employee-file.ts';
import { genders } from '../employees/employee-form.ts';
import { LETTER } from '../tables.rules.ts';
import { LANGUAGES } from './request-words.ts';
import { hrRequest, issueLetter } from './requests.ts';

/** Letters about an employee, such as a salary certificate. */

/** The dialog of a new letter. A request for one fills it in. */
export function letterDialog(employeeId: string, requestId = ''): void {
  const employee = employeeOf(employeeId);
  if (!employee) return;
  // With no request, or an unknown one, the defaults apply. They also fill single gaps: a request
  // with the kind `noc` but no language opens as `noc` in the viewer's language.
  const { kind = 'salary', lang = P.lang, to = '', note = '' } = hrRequest(requestId)?.data ?? {};
  const kinds = Object.entries(LETTER).map(([key, label]): Option => [key, nm(label)]);
  const yesNo: Option[] = [
    ['1', L('نعم', 'Yes')],
    ['0', L('لا', 'No')],
  ];
  // `issue` compares the mode with `print`; any other value produces a PDF.
  const issueButton = (mode: string, classes: string, icon: string, caption: string) => html`
    <button class="btn ${classes}" data-a="hletgo" data-emp="${employeeId}" data-q="${requestId}" data-m="${mode}">
      ${ico(icon, 16)}${caption}
    </button>
  `;
  // The job titles and the gender are asked for only where the file lacks them. A request's note
  // is copied into the extra text only for the kind `other`, whose letter consists of that text
  // alone; with other kinds it would end up in the printed wording.
  openModal({
    title: html`${L('إصدار خطاب', 'Issue a letter')} · ${nm(employee)}`,
    body: html`
      <div class="fgrid">
        ${fld(L('نوع الخطاب', 'Letter type'), sel('hl_kind', kinds, kind), '', true)}
        ${!employee.title && fld(L('المسمى الوظيفي بالعربية', 'Job title in Arabic'), inp('hl_title'))}
        ${!employee.titleEn && fld(L('المسمى الوظيفي بالإنجليزية', 'Job title in English'), inp('hl_titleEn', '', { ltr: true }))}
        ${!employee.gender && fld(L('الجنس', 'Gender'), sel('hl_gender', genders(), '', { ph: '—' }), '', true)}
        ${fld(L('اللغة', 'Language'), sel('hl_lang', LANGUAGES, lang))}
        ${fld(L('موجّه إلى', 'Addressed to'), inp('hl_to', to, { ph: L('إلى من يهمه الأمر', 'To whom it may concern') }))}
        ${fld(L('إظهار الراتب', 'Show salary'), sel('hl_sal', yesNo, '1'))}
        ${fld(L('نص إضافي (اختياري)', 'Extra text (optional)'), area('hl_extra', kind === 'other' ? note : ''), 'full')}
      </div>
    `,
    foot: html`
      ${issueButton('pdf', 'primary', 'dl', 'PDF')}
      ${!IN_FRAME && issueButton('print', '', 'print', L('طباعة', 'Print'))}
      ${closeButton(L('إغلاق', 'Close'))}
    `,
  });
}

/** Letters name the job title and speak of a man or a woman. What the file lacks is entered with the letter. */
function completeFile(id: string, kind: string, title: 'title' | 'titleEn'): void {
  const person = employeeOf(id);
  // Only the title in the letter's language matters: an employee with an Arabic title and a gender
  // needs nothing more for an Arabic letter, even with no English title.
  if (!person || (person[title] && person.gender)) return;
  // What the file already has wins. A field is read only when its value is missing, which is also
  // when the dialog shows it.
  const entered = { [title]: person[title] || v(`hl_${title}`), gender: person.gender || v('hl_gender') };
  if (!entered.gender) fail('اختر الجنس', 'Choose the gender');
  // A letter of the kind `other` may go without a title, though not without a gender.
  if (!entered[title] && kind !== 'other')
    fail(
      title === 'title' ? 'أدخل المسمى الوظيفي' : 'أدخل المسمى الوظيفي بالإنجليزية',
      title === 'title' ? 'Enter the job title in Arabic' : 'Enter the job title in English',
    );
  // Checked this late so that someone without the right can still issue letters for employees
  // whose files are complete.
  if (!can('hr.create'))
    fail(
      'يُحفظ المسمى الوظيفي والجنس في ملف الموظف. اطلب ذلك ممن يملك صلاحية تعديل الموظفين',
      "The job title and the gender are kept in the employee's file. Ask someone who may edit employees to enter them",
    );

  Object.assign(keep(person), entered);
  audit('edit', 'employee', person.code);
}

async function issue({ dataset }: HTMLElement): Promise<void> {
  const { emp = '', q = '', m } = dataset;
  const kind = v('hl_kind');
  // Typed texts may contain the character that parts the fields.
  const texts = [v('hl_to'), v('hl_extra'), hrRequest(q)?.no ?? ''].map(encodeURIComponent);
  // The order of the parts is what the letter form has to read back. Encoding the typed texts
  // turns a bar into `%7C`, so `A|B` stays one part.
  const form = [emp, kind, v('hl_lang'), v('hl_sal'), ...texts].join('|');
  // The file is completed first because the letter is built from it. The trial build comes before
  // `issueLetter`, so that a document without a form fails before the letter is recorded.
  const issued = succeeded(() => {
    completeFile(emp, kind, v('hl_lang') === 'en' ? 'titleEn' : 'title');
    if (!buildForm('letter', form)) fail('لا يوجد نموذج مطبوع لهذا المستند', 'This document has no printed form');
    // Who may only read leaves the request open.
    issueLetter(emp, kind, mayChange() ? q : '');
  });
  if (!issued) return;
  refresh();
  // Runs after the guarded block, so the letter is already recorded when the output starts.
  await (m === 'print' ? printForm : pdfForm)('letter', form);
}

export function install(): void {
  FILE_BUTTONS.add(
    'letters',
    ({ id }) => html`<button class="btn" data-a="hletter" data-emp="${id}">${L('خطاب', 'Letter')}</button>`,
  );
  // Both actions need no more than the right to view. The stricter checks are made where data
  // changes: in `completeFile` for the employee's file and in `issue` for closing the request.
  ACT.add('hr.view', {
    hletter: ({ dataset }) => letterDialog(dataset['emp'] ?? '', dataset['q']),
    hletgo: issue,
  });
}
