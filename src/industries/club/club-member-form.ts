/*
 * Shows one dialog for registering and for editing a member, and hands what was typed to
 * saveMember(). The id carried by the pressed button tells the two cases apart: with an id the
 * stored member is changed, without one a member is registered. The fields are read back by their
 * 'cm_' ids, so cMemForm() and enteredMember() must name the same ones.
 */
import { type Html, html } from '../../kernel/html.ts';
import { L } from '../../kernel/texts.ts';
import { phoneExample } from '../../output/phones.rules.ts';
import { closeButton, openModal } from '../../shell/dialog.ts';
import { area, fld, inp, sel, v } from '../../shell/fields.ts';
import { finish } from '../../shell/guard.ts';
import { xFoot } from '../../shell/module-kit.ts';
import { ACT, idOf } from '../../shell/registries.ts';
import { cMem } from './club.ts';
import { type EnteredMember, nextMemberNo, saveMember } from './club-members.ts';
import { sellDialog } from './club-sale.ts';

/** The form of a member. */

const newMember = (): EnteredMember => ({
  code: nextMemberNo(),
  ar: '',
  en: '',
  phone: '',
  gender: 'm',
  birth: '',
  idNo: '',
  email: '',
  notes: '',
});

/**
 * Only the first button carries data-k="plan", which save() looks for. Both store the member in
 * the same way.
 */
const newFoot = (): Html => html`
  <button class="btn primary" data-a="cmemsave" data-k="plan">${L('حفظ واختيار الباقة', 'Save & choose plan')}</button>
  <button class="btn" data-a="cmemsave">${L('حفظ فقط', 'Save only')}</button>
  ${closeButton()}
`;

function cMemForm(id = ''): void {
  // An id that finds no member leads to the blank form with its own title and buttons.
  const stored = cMem(id);
  const member = stored ?? newMember();
  const genders = [
    ['m', L('ذكر', 'Male')],
    ['f', L('أنثى', 'Female')],
  ] as const;
  openModal({
    cls: 'mid',
    title: stored ? L('تعديل بيانات عضو', 'Edit member') : L('تسجيل عضو جديد', 'Register a new member'),
    body: html`
      <div class="fgrid">
        ${fld(L('رقم العضوية', 'Member no.'), inp('cm_code', member.code, { ltr: true }), '', true)}
        ${fld(L('الاسم', 'Name'), inp('cm_ar', member.ar), 'span2', true)}
        ${fld(L('الاسم بالإنجليزية', 'Name (English)'), inp('cm_en', member.en, { ltr: true }))}
        ${fld(L('الجوال', 'Mobile'), inp('cm_phone', member.phone, { type: 'tel', ltr: true, ph: phoneExample() }), '', true)}
        ${fld(L('الجنس', 'Gender'), sel('cm_gender', genders, member.gender))}
        ${fld(L('تاريخ الميلاد', 'Date of birth'), inp('cm_birth', member.birth, { type: 'date' }))}
        ${fld(L('رقم الهوية / الإقامة', 'ID / Iqama no.'), inp('cm_id', member.idNo, { ltr: true }))}
        ${fld(L('البريد', 'Email'), inp('cm_email', member.email, { type: 'email', ltr: true }))}
      </div>
      ${fld(L('ملاحظات صحية أو إدارية', 'Health or admin notes'), area('cm_notes', member.notes))}
    `,
    foot: stored ? xFoot('cmemsave', id) : newFoot(),
  });
}

/**
 * No check is made here; saveMember() refuses a missing name or a bad mobile. A gender other than
 * 'f' is stored as 'm'.
 */
const enteredMember = (): EnteredMember => ({
  code: v('cm_code'),
  ar: v('cm_ar'),
  en: v('cm_en'),
  phone: v('cm_phone'),
  gender: v('cm_gender') === 'f' ? 'f' : 'm',
  birth: v('cm_birth'),
  idNo: v('cm_id'),
  email: v('cm_email'),
  notes: v('cm_notes'),
});

/** Saves the form. A new member may go on to choose a plan. */
function save(button: HTMLElement): void {
  // Starts as the id on the button and is replaced by the id that saveMember() returns. For a new
  // member that is the first time the id is known, and sellDialog() needs it.
  let saved = idOf(button);
  const isSaved = finish(
    () => {
      saved = saveMember(enteredMember(), saved).id;
    },
    L('تم الحفظ', 'Saved'),
  );
  // The member is already stored at this point, so leaving the plan dialog doesn't undo the
  // registration.
  if (isSaved && button.dataset['k'] === 'plan') sellDialog(saved);
}

export function install(): void {
  ACT.add('sales.create', { cmemnew: () => cMemForm(), cmemsave: save });
  ACT.add('sales.view', { cmemedit: (button) => cMemForm(idOf(button)) });
}
