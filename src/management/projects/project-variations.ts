/*
 * Shows the variation orders of the open project, with their effect on the contract value, and
 * lets the user add, change and delete them. The tab gets computed metrics and draws four figures
 * above a table. A click on a row or on the button opens a dialog with fields whose ids start with
 * pmv_, and saving reads the same ids back into a complete variation. The number is settled only
 * at that moment, not when the dialog opens.
 */
import { newestFirst } from '../../documents/document-list.ts';
import { type Html, html } from '../../kernel/html.ts';
import { counted, L } from '../../kernel/texts.ts';
import { todayISO } from '../../ledger/dates.ts';
import { sum } from '../../ledger/money.ts';
import { D, figs, M } from '../../shell/cells.ts';
import { openModal } from '../../shell/dialog.ts';
import { fld, inp, sel, v, vn } from '../../shell/fields.ts';
import { finish } from '../../shell/guard.ts';
import { ACT, idOf } from '../../shell/registries.ts';
import { tbl } from '../../shell/tables/tables.ts';
import { statusDot } from '../status-dot.ts';
import { type ProjectMetrics, pmVO } from './earned-value.ts';
import { editorFoot, openId, openProject } from './project-display.ts';
import type { ProjectVariation } from './projects.rules.ts';
import { deleteVariation, nextVariationNo, saveVariation } from './projects.ts';

/** Variation orders: changes of the contract, and what they cost. */

const STATES = {
  pend: ['قيد الاعتماد', 'Pending', 'a'],
  ok: ['معتمد', 'Approved', 'g'],
  rej: ['مرفوض', 'Rejected', 'r'],
} as const;

/**
 * Approved and pending variations are totalled apart, because only approved ones change the
 * contract. The revised value comes ready from the metrics and is not added up here.
 */
function figures({ p, CV }: ProjectMetrics): Html {
  const [approved, pending] = [pmVO(p), pmVO(p, 'pend')];
  // Adds up one of the two amounts over a list, so that value and cost impact come from the same
  // variations.
  const total = (list: readonly ProjectVariation[], of: 'amt' | 'cost'): Html =>
    M(
      sum(list, (variation) => variation[of]),
      0,
    );
  return figs([
    [L('قيمة العقد الأصلية', 'Original contract'), M(p.value, 0)],
    [
      L('أوامر تغيير معتمدة', 'Approved variations'),
      total(approved, 'amt'),
      html`${L('أثرها على التكلفة ', 'Cost impact ')}${total(approved, 'cost')}`,
    ],
    [
      L('قيد الاعتماد', 'Pending'),
      total(pending, 'amt'),
      counted(pending.length, ['أمر واحد', 'أمران', '# أوامر', '# أمراً'], ['1 order', '# orders']),
    ],
    [L('قيمة العقد المعدّلة', 'Revised contract'), M(CV, 0)],
  ]);
}

/**
 * The status column looks up st in STATES, so a new state of ProjectVariation needs its texts and
 * tone there as well.
 */
export const variationsTab = (m: ProjectMetrics): Html => html`
  ${figures(m)}
  <section class="panel">
    <header class="ph">
      <h2>${L('أوامر التغيير', 'Variation orders')}</h2>
      <button class="link" data-a="pmvo">${L('أمر تغيير جديد', 'New variation')}</button>
    </header>
    ${tbl(
      [
        { h: L('الرقم', 'No.'), f: ({ no }) => html`<span class="num code">${no}</span>` },
        { h: L('التاريخ', 'Date'), f: ({ date }) => D(date) },
        { h: L('الوصف', 'Description'), f: ({ desc }) => desc },
        { h: L('القيمة', 'Value'), n: true, f: ({ amt }) => M(amt, 0) },
        { h: L('أثر التكلفة', 'Cost impact'), n: true, f: ({ cost }) => M(cost, 0) },
        { h: L('الحالة', 'Status'), f: ({ st }) => statusDot(STATES[st]) },
      ],
      newestFirst(pmVO(m.p, '')),
      { click: 'pmvo', emptyT: L('لا توجد أوامر تغيير', 'No variations') },
    )}
  </section>
`;

function variationEditor(id: string): void {
  const project = openProject();
  if (!project) return;
  const stored = project.vo?.find((variation) => variation.id === id);
  // A new variation starts as pending, so it does not touch the contract value until someone
  // approves it. Its number is only a proposal at this point.
  const variation: Partial<ProjectVariation> = stored ?? { no: nextVariationNo(project), date: todayISO(), st: 'pend' };
  // The choices follow the order of the keys in STATES. The tone is dropped, as the list needs
  // just key and text.
  const states = Object.entries(STATES).map(([st, [ar, en]]) => [st, L(ar, en)] as const);
  // Shared by both amounts. There is no minimum, unlike for the numbers of a task, so a change
  // that lowers the contract can be entered as -5000.
  const money = { type: 'number' };
  openModal({
    title: L('أمر تغيير', 'Variation order'),
    body: html`
      <div class="fgrid">
        ${fld(L('الرقم', 'No.'), inp('pmv_no', variation.no, { ltr: true }))}
        ${fld(L('التاريخ', 'Date'), inp('pmv_date', variation.date, { type: 'date' }))}
        ${fld(L('الحالة', 'Status'), sel('pmv_st', states, variation.st))}
        ${fld(L('الوصف', 'Description'), inp('pmv_desc', variation.desc), 'full', true)}
        ${fld(L('القيمة على العميل', 'Value to the client'), inp('pmv_amt', variation.amt, money), '', true)}
        ${fld(L('أثرها على التكلفة', 'Cost impact'), inp('pmv_cost', variation.cost, money))}
      </div>
      <p class="hint">
        ${L(
          'عند تسوية الإيراد بتاريخ سابق، يُحتسب أمر التغيير المعتمد من تاريخه. إن اعتُمد بعد ذلك فأدخل تاريخ الاعتماد.',
          'When revenue is adjusted for a past day, an approved variation counts from its date. If it was approved later, enter the day of approval.',
        )}
      </p>
    `,
    foot: editorFoot('pmvo', stored?.id),
  });
}

/** The number as typed. The proposed one of a new variation may have been taken since the dialog was opened. */
function typedNo(id: string): string {
  const project = openProject();
  const field = document.getElementById('pmv_no') as HTMLInputElement | null;
  // The default value of the field is the number it was drawn with, so equality means that the
  // user left the proposal alone. Say two dialogs both propose the fourth number and one is saved
  // first: the other then gets a fresh number on saving. A number typed by the user, or that of a
  // stored variation, is taken as it stands.
  return !id && project && field?.value === field?.defaultValue ? nextVariationNo(project) : v('pmv_no');
}

/**
 * Must run while the dialog is still on the page, since it reads the fields. The cast of the state
 * holds because the list offers just the keys of STATES. Both amounts are stored even when they
 * are 0, as the type requires them.
 */
const typedVariation = (id: string): ProjectVariation => ({
  id,
  no: typedNo(id),
  date: v('pmv_date'),
  st: v('pmv_st') as ProjectVariation['st'],
  desc: v('pmv_desc'),
  amt: vn('pmv_amt'),
  cost: vn('pmv_cost'),
});

export function install(): void {
  // All three actions share one right, opening the dialog included. Saving and deleting ask for
  // the open project only when the button is pressed.
  ACT.add('gl.create', {
    pmvo: (element) => variationEditor(idOf(element)),
    pmvosave: (button) => finish(() => saveVariation(openId(), typedVariation(idOf(button))), L('تم الحفظ', 'Saved')),
    pmvodel: (button) => finish(() => deleteVariation(openId(), idOf(button))),
  });
}
