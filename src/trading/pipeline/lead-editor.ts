/*
 * Shows one opportunity in a dialog and reads the entered values back. editLead fills the form
 * from the stored record or from defaults, and enteredLead collects the same inputs by their ld_
 * ids, so an id must be changed in both places. Nothing is stored here: the buttons only carry an
 * action name and the id of the opportunity. enteredLead needs the dialog to be open, as it reads
 * the fields on the page.
 */
import { type Html, html } from '../../kernel/html.ts';
import { L, nm } from '../../kernel/texts.ts';
import { addDays, todayISO } from '../../ledger/dates.ts';
import { contact } from '../../ledger/lookups.ts';
import { fact, stamp } from '../../shell/cells.ts';
import { closeButton, openModal } from '../../shell/dialog.ts';
import { area, fld, inp, type Option, sel, v, vn } from '../../shell/fields.ts';
import { ico } from '../../shell/icons.ts';
import { tabHeading } from '../../shell/tables/filters.ts';
import { type LeadSource, LSRC, type Opportunity, STG, type Stage, stg } from './leads.rules.ts';
import { type LeadInput, lead } from './leads.ts';

/** The editor of opportunities. */

const options = (choices: Readonly<Record<string, { ar: string; en: string }>>): Option[] =>
  Object.entries(choices).map(([key, name]) => [key, nm(name)]);

/**
 * A value of 0 is shown as an empty field. An empty probability differs from 0: it stays an empty
 * string when read back, and the placeholder shows the probability of the stage the record had on
 * opening.
 */
const fields = (record: LeadInput): Html => html`
  <div class="fgrid">
    ${fld(L('الجهة / الشركة', 'Company'), inp('ld_co', record.co), '', true)}
    ${fld(L('اسم المسؤول', 'Contact person'), inp('ld_name', record.name))}
    ${fld(L('الجوال', 'Phone'), inp('ld_phone', record.phone, { type: 'tel', ltr: true }))}
    ${fld(L('البريد', 'Email'), inp('ld_email', record.email, { type: 'email', ltr: true }))}
    ${fld(L('المصدر', 'Source'), sel('ld_src', options(LSRC), record.src))}
    ${fld(L('المرحلة', 'Stage'), sel('ld_stage', options(STG), record.stage))}
    ${fld(L('القيمة المتوقعة', 'Expected value'), inp('ld_value', record.value || '', { type: 'number', min: 0 }))}
    ${fld(
      L('احتمال الفوز % (اختياري)', 'Win probability % (optional)'),
      inp('ld_prob', record.prob, { type: 'number', max: 100, ph: String(stg(record.stage).prob) }),
    )}
    ${fld(L('الإجراء القادم', 'Next action'), inp('ld_next', record.nextAct))}
    ${fld(L('موعده', 'Due'), inp('ld_date', record.nextDate, { type: 'date' }))}
    ${fld(L('سبب الخسارة', 'Reason lost'), inp('ld_lost', record.lostWhy), 'span2')}
    ${fld(L('إضافة ملاحظة', 'Add a note'), area('ld_note'), 'full')}
  </div>
`;

/**
 * toReversed returns a copy, so the stored notes keep their order while the last one is shown
 * first.
 */
const log = ({ notes }: Opportunity): Html => html`
  ${tabHeading(L('سجل المتابعة', 'Activity log'))}
  <ul class="log">
    ${notes.toReversed().map(
      ({ at, by, t }) => html`
        <li>
          <small>${stamp(at, 10)} · ${by}</small>
          <span><bdi>${t}</bdi></span>
        </li>
      `,
    )}
  </ul>
`;

/**
 * A lost opportunity can't be quoted from here, only deleted. The label tells whether a customer
 * has to be made first, which is the case when ct leads to no contact.
 */
const storedButtons = ({ id, stage, ct }: Opportunity): Html => html`
  ${
    stage !== 'lost' &&
    html`
      <button class="btn" data-a="ldwin" data-id="${id}">
        ${contact(ct) ? L('عرض سعر', 'Quotation') : L('تحويل لعميل وعرض سعر', 'Make customer & quote')}
      </button>
    `
  }
  <button class="btn danger" data-a="lddel" data-id="${id}">${L('حذف', 'Delete')}</button>
`;

/**
 * An id that leads to no stored opportunity opens the form for a new one, with a first call due in
 * two days. The log, the customer and the buttons for quoting and deleting are then left out.
 */
export function editLead(id: string): void {
  const stored = lead(id);
  const record: LeadInput = stored ?? {
    co: '',
    name: '',
    phone: '',
    email: '',
    src: 'ref',
    stage: 'new',
    value: 0,
    prob: '',
    lostWhy: '',
    nextAct: L('اتصال تعريفي', 'Intro call'),
    nextDate: addDays(todayISO(), 2),
  };
  const customer = contact(stored?.ct);
  openModal({
    cls: 'mid',
    title: stored ? stored.co || stored.name : L('فرصة بيع جديدة', 'New opportunity'),
    body: html`
      ${fields(record)}
      ${customer && html`<dl class="facts">${fact(L('العميل', 'Customer'), nm(customer))}</dl>`}
      ${stored && stored.notes.length > 0 && log(stored)}
    `,
    foot: html`
      <button class="btn primary" data-a="ldsave" data-id="${id}">${ico('check')}${L('حفظ', 'Save')}</button>
      ${stored && storedButtons(stored)}
      ${closeButton()}
    `,
  });
}

/** What the editor holds: the opportunity and the new note. */
export const enteredLead = (): [entered: LeadInput, note: string] => [
  {
    co: v('ld_co'),
    name: v('ld_name'),
    phone: v('ld_phone'),
    email: v('ld_email'),
    src: v('ld_src') as LeadSource,
    stage: v('ld_stage') as Stage,
    value: vn('ld_value'),
    prob: v('ld_prob') === '' ? '' : vn('ld_prob'),
    nextAct: v('ld_next'),
    nextDate: v('ld_date'),
    lostWhy: v('ld_lost'),
  },
  v('ld_note'),
];
