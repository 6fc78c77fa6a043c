/*
 * Draws the deadlines tab of the compliance centre and handles its buttons. The caller hands in
 * the obligations, and each becomes a table row with its state and the actions that apply to it.
 * Below the table lies a panel with the usual deadlines, and in some cases a form for the
 * Saudization target. Clicks come back through the actions registered in install, which read the
 * fields or the id of the button and pass them to the functions of obligations.ts.
 */
import { type Html, html, type Piece } from '../../kernel/html.ts';
import { daysText, L } from '../../kernel/texts.ts';
import { ctyP } from '../../ledger/countries.ts';
import { cur, D, M, pill } from '../../shell/cells.ts';
import { closeButton, openModal } from '../../shell/dialog.ts';
import { fld, inp, type Option, sel, v, vn } from '../../shell/fields.ts';
import { refresh } from '../../shell/frame.ts';
import { finish, succeeded } from '../../shell/guard.ts';
import { ico, iconButton } from '../../shell/icons.ts';
import { ACT, idOf } from '../../shell/registries.ts';
import { tbl } from '../../shell/tables/tables.ts';
import { canRoute } from '../../tenancy/rights.ts';
import { gvGuideHint } from './compliance-guide.ts';
import { GV } from './government-checks.ts';
import type { CustomObligation } from './obligations.rules.ts';
import { addObligation, type ComplianceObligation, deleteObligation, GS, saveTarget, toggleDone } from './obligations.ts';

/** The deadlines of the compliance centre, and their settings. */

const ICONS: Readonly<Record<ComplianceObligation['kind'], string>> = {
  vat: 'percent',
  gosi: 'shield',
  wps: 'wallet',
  zakat: 'book',
  doc: 'id',
  custom: 'cal',
};

/**
 * These are the same values that the dialog offers; an obligation that is due once gives an empty
 * text, which titleCell drops.
 */
const repeats = (repeat: CustomObligation['repeat'] | undefined): string =>
  repeat === 'm' ? L('يتكرر شهرياً', 'Repeats monthly') : repeat === 'y' ? L('يتكرر سنوياً', 'Repeats yearly') : '';

/**
 * Empty pieces are filtered out before joining, so no separator is left without a neighbour. An
 * amount of 0 is dropped too.
 */
function titleCell({ kind, t, amt, note, repeat }: ComplianceObligation): Html {
  const more: Piece[] = [amt && html`${M(amt)} ${cur()}`, note, repeats(repeat)].filter(Boolean);
  return html`
    <span class="join">${ico(ICONS[kind], 16)}<b>${t}</b></span>
    ${more.length > 0 && html`<span class="s">${html.join(more, ' · ')}</span>`}
  `;
}

/** From this number of days on, a deadline is close. */
const CLOSE = 7;

/**
 * Done is tested first, so a settled obligation never shows as late, however old its date. After
 * that, left = -3 is late by 3 days, 7 still counts as close and 8 is simply open.
 */
function stateCell({ done, auto, left }: ComplianceObligation): Html {
  if (done) return pill('paid', auto ? L('تم (تلقائياً)', 'Done (detected)') : L('تم', 'Done'));
  if (left < 0) return pill('overdue', L('متأخر ', 'Late ') + daysText(-left, true));
  return pill(left <= CLOSE ? 'partial' : 'open', L('خلال ', 'In ') + daysText(left, true));
}

/**
 * An obligation tied to an employee opens that profile, even if it also names a screen. Otherwise
 * the button appears only for a screen that the user may open, and not for "comply".
 */
function openButton({ go, emp }: ComplianceObligation): Html | false {
  const caption = L('فتح', 'Open');
  if (emp) return html`<button class="btn sm" data-a="hprof" data-id="${emp}">${caption}</button>`;
  return !!go && go !== 'comply' && canRoute(go) && html`<button class="btn sm" data-a="go" data-r="${go}">${caption}</button>`;
}

/**
 * Takes the cid of an obligation, whereas the done button sends its id. The two must not be
 * swapped, as deleteObligation and toggleDone each expect their own.
 */
const deleteButton = (id: string): Html => iconButton('gvcdel', ico('trash', 16), L('حذف', 'Delete'), html` data-id="${id}"`);

/**
 * Only obligations that are settled by hand get the done button: not those detected automatically,
 * booked or of the kind "doc". The same action also undoes it. Deleting needs a cid.
 */
const buttonsCell = (obligation: ComplianceObligation): Html => html`
  <div class="row">
    ${openButton(obligation)}
    ${
      !obligation.auto &&
      !obligation.booked &&
      obligation.kind !== 'doc' &&
      html`
        <button class="btn sm" data-a="gvdone" data-id="${obligation.id}">
          ${obligation.done ? L('تراجع', 'Undo') : L('تم', 'Done')}
        </button>
      `
    }
    ${obligation.cid && deleteButton(obligation.cid)}
  </div>
`;

/**
 * The 90 days are only wording here and in the heading of the tab. Which obligations are listed is
 * up to the caller, so a change of the period has to reach all of these places.
 */
const obligationsTable = (obligations: readonly ComplianceObligation[]): Html =>
  tbl(
    [
      { h: L('الالتزام', 'Obligation'), f: titleCell },
      { h: L('الموعد', 'Due'), f: ({ due }) => D(due) },
      { h: L('الحالة', 'Status'), f: stateCell },
      { h: '', f: buttonsCell },
    ],
    obligations,
    { rowCls: () => 'ctl', emptyT: L('لا شيء مستحق خلال 90 يوماً', 'Nothing due in the next 90 days') },
  );

const targetForm = (): Html => html`
  <div class="row">
    ${fld(
      L('نسبة السعودة المطلوبة لنشاطك %', 'Required Saudization for your activity %'),
      inp('gv_target', GS().target, { type: 'number', max: 100 }),
    )}
    <button class="btn primary" data-a="gvsave">${L('حفظ', 'Save')}</button>
  </div>
`;

/**
 * The target form, and with it the save button, is shown only where GV.ksa() holds. The sentence
 * about the VAT period needs a country with more than one cycle to choose from.
 */
const guide = (): Html => html`
  <section class="panel" data-form>
    <header class="ph">
      <h2>${GV.ksa() ? L('إعدادات المواعيد', 'Deadline settings') : L('المواعيد المعتادة', 'Usual deadlines')}</h2>
    </header>
    ${GV.ksa() && targetForm()}
    <p class="hint">
      ${gvGuideHint()}
      ${
        ctyP().vatCycles.length > 1 &&
        L(
          ' فترة إقرار ضريبة القيمة المضافة تُختار في الإعدادات، قسم «الضرائب».',
          ' The VAT return period is chosen in the settings, under "Taxes".',
        )
      }
    </p>
  </section>
`;

export const deadlinesTab = (obligations: readonly ComplianceObligation[]): Html => html`
  <section class="panel">
    <header class="ph">
      <h2>${L('المواعيد النظامية خلال 90 يوماً', 'Statutory deadlines, next 90 days')}</h2>
      <span class="sp"></span>
      <button class="btn sm" data-a="gvcustom">
        ${ico('plus', 16)}${L('التزام آخر (رخصة، تجديد)', 'Other obligation (licence, renewal)')}
      </button>
    </header>
    ${obligationsTable(obligations)}
  </section>
  ${guide()}
`;

/**
 * The values of the choices are stored as they are: an empty one means once, and yearly is
 * preselected.
 */
function obligationDialog(): void {
  const choices: Option[] = [
    ['', L('مرة واحدة', 'Once')],
    ['m', L('شهرياً', 'Monthly')],
    ['y', L('سنوياً', 'Yearly')],
  ];
  openModal({
    title: L('التزام دوري', 'Recurring obligation'),
    body: html`
      <div class="fgrid">
        ${fld(L('الوصف', 'Description'), inp('gc_ar'), 'full', true)}
        ${fld(L('الوصف بالإنجليزية', 'English description'), inp('gc_en', '', { ltr: true }), 'full')}
        ${fld(L('تاريخ الاستحقاق', 'Due date'), inp('gc_due', '', { type: 'date' }), '', true)}
        ${fld(L('التكرار', 'Repeat'), sel('gc_repeat', choices, 'y'))}
      </div>
      <p class="hint">
        ${L(
          'مثل: رخصة البلدية، شهادة الدفاع المدني، عضوية الغرفة التجارية، تأكيد السجل التجاري، تأمين المركبات.',
          'For example: municipal licence, civil defence certificate, chamber membership, CR confirmation, vehicle insurance.',
        )}
      </p>
    `,
    foot: html`
      <button class="btn primary" data-a="gvcsave">${L('إضافة', 'Add')}</button>
      ${closeButton()}
    `,
  });
}

/**
 * An emptied field is passed on as an empty text rather than as a number, so it stays distinct
 * from a target of 0. The screen is redrawn only if saving succeeded; after a refusal the input
 * remains.
 */
function saveSettings(): void {
  if (succeeded(() => saveTarget(v('gv_target') && vn('gv_target')), L('تم الحفظ', 'Saved'))) refresh();
}

export function install(): void {
  ACT.add('hr.create', {
    gvsave: saveSettings,
    gvdone: (button) => finish(() => toggleDone(idOf(button))),
    gvcustom: obligationDialog,
    // The fields are read when the button is pressed, inside the callback that finish runs. The
    // cast of the repeat isn't checked at run time; it holds because the select offers only '', m
    // and y.
    gvcsave: () =>
      finish(
        () =>
          addObligation({
            ar: v('gc_ar'),
            en: v('gc_en'),
            due: v('gc_due'),
            repeat: v('gc_repeat') as CustomObligation['repeat'],
          }),
        L('أضيف الالتزام', 'Obligation added'),
      ),
    gvcdel: (button) => finish(() => deleteObligation(idOf(button))),
  });
}
