/*
 * Draws the monthly close of a client's books and carries out its buttons. closeTab settles on a
 * month, has closeView work out its state and hands that one view to the toolbar, the steps and
 * the indicators, while the history builds a view per month. The chosen month sits in
 * UI.f['bkym'], which a click on a history row sets. Changes are made in close.ts and go through
 * change, which redraws afterwards.
 */
import { type Html, html } from '../../kernel/html.ts';
import { S, UI } from '../../kernel/state.ts';
import { L, nm } from '../../kernel/texts.ts';
import { monLabel, monthEnd, todayISO, ymAdd, ymOf } from '../../ledger/dates.ts';
import { figs, pill, stamp } from '../../shell/cells.ts';
import { fld, inp } from '../../shell/fields.ts';
import { refresh } from '../../shell/frame.ts';
import { guard } from '../../shell/guard.ts';
import { ico } from '../../shell/icons.ts';
import { ACT, idOf } from '../../shell/registries.ts';
import { tbl } from '../../shell/tables/tables.ts';
import { type BkCloseView, type BkStepState, closeView } from '../records/close.rules.ts';
import { sinceOf } from '../records/records.rules.ts';
import type { BkSummary } from '../records/summary.rules.ts';
import { bkSvc } from '../service-mode.ts';
import { bkBar, bkSvcs } from './client.ts';
import { confirmSent, lockMonth, toggleStep } from './close.ts';
import { bkCanAct } from './viewer.ts';

/** The tab of the monthly close. */

const MOST_MONTHS = 18;

/**
 * A hint marks a step as ready without completing it: name and time appear only once the step is
 * done.
 */
const stepState = ({ done, name, at, hint }: BkStepState): Html => {
  if (done) return html`<bdi>${name}</bdi> · ${stamp(at, 10)}`;
  return html`${hint ? L('جاهز للتأكيد', 'Ready to confirm') : L('لم يكتمل', 'Not done yet')}`;
};

/** The steps of a month. With buttons, the accountant confirms them here. */
export const bkStepsHTML = ({ ym, steps }: BkCloseView, buttons: boolean): Html => html`
  <ul class="checks closing">
    ${steps.map(
      (step, index) => html`
        <li${!step.done && html` class="todo"`}>
          ${step.done ? ico('check', 15) : html`<span class="num">${index + 1}</span>`}
          <div>
            ${nm(step)}
            <small${step.hint && html` class="good"`}>${stepState(step)}</small>
          </div>
          ${
            buttons &&
            bkSvc() &&
            html`
              <button class="btn sm${step.done && ' ghost'}" data-a="bkstep" data-id="${ym}" data-k="${step.k}">
                ${step.done ? L('تراجع', 'Undo') : L('تم', 'Done')}
              </button>
            `
          }
        </li>
      `,
    )}
  </ul>
`;

/**
 * bkSvc splits the buttons, so client and accountant don't see each other's. The client's goes
 * once sent is filled, the accountant's once the month is locked.
 */
function toolbar({ ym, sent, locked }: BkCloseView, start: string): Html {
  const end = monthEnd(ym);
  return html`
    <div class="toolbar">
      ${fld(L('الشهر', 'Month'), inp('bk_month', ym, { type: 'month', min: start, on: 'hmon:bkym' }))}
      ${
        !bkSvc() &&
        bkCanAct() &&
        !sent &&
        html`
          <button class="btn" data-a="bksent" data-id="${ym}">
            ${ico('check', 16)}${L('أرسلت كل مستندات ', 'All documents sent for ')}${monLabel(ym)}
          </button>
        `
      }
      ${
        bkSvc() &&
        !locked &&
        html`
          <button class="btn" data-a="bklock" data-id="${ym}">
            ${ico('lock', 16)}${L('قفل الفترة حتى ', 'Lock the period to ')}<span class="num">${end}</span>
          </button>
        `
      }
    </div>
  `;
}

function indicators({ ym, entries, locked, report, sent }: BkCloseView): Html {
  // What counts is the month a document is about, not the day it was sent: one sent on 5 November
  // for 2025-10 belongs to October. Status plays no part, so rejected documents are included.
  const papers = S.bkDocs.filter((document) => document.ym === ym).length;
  return html`
    <section class="panel month">
      <header class="ph"><h2>${L('مؤشرات الشهر', 'Month indicators')}</h2></header>
      ${figs([
        [L('مستندات العميل', 'Client documents'), html`<span class="num">${papers}</span>`],
        [L('قيود مرحّلة في الشهر', 'Entries posted in the month'), html`<span class="num">${entries}</span>`],
        [L('حالة الفترة', 'Period'), locked ? html`${ico('lock', 16)} ${L('مقفلة', 'Locked')}` : L('مفتوحة', 'Open')],
        [
          L('التقرير الشهري', 'Monthly report'),
          report
            ? html`<button class="link" data-a="bkrepview" data-id="${report.id}">${L('صدر', 'Issued')}</button>`
            : L('لم يصدر', 'Not issued'),
        ],
      ])}
      <p class="hint">
        ${
          sent
            ? html`
              ${L('أكد العميل إرسال كل مستندات الشهر', 'The client confirmed all documents were sent')} ·${' '}
              <bdi>${sent.name || sent.by}</bdi> · ${stamp(sent.at, 10)}
            `
            : L(
                'يبدأ الإقفال بعد تأكيد العميل إرسال مستندات الشهر.',
                'The close starts once the client confirms the month documents were sent.',
              )
        }
      </p>
    </section>
  `;
}

/** The months since the service began, the present one first. */
function pastMonths(start: string): string[] {
  const months: string[] = [];
  // Months compare correctly as text because the year comes first and the month has two digits.
  // With a start of 2025-11 and today in January 2026 this gives 2026-01, 2025-12, 2025-11. A
  // start after the present month gives an empty list, and a long service is cut at MOST_MONTHS.
  for (let ym = ymOf(todayISO()); ym >= start && months.length < MOST_MONTHS; ym = ymAdd(ym, -1)) months.push(ym);
  return months;
}

/**
 * The month is set as id after the spread, so it wins over an id in the view, and bkymgo can read
 * it back from the clicked row.
 */
const history = (start: string): Html => html`
  <section class="panel">
    <header class="ph"><h2>${L('سجل الإقفال', 'Close history')}</h2></header>
    ${tbl(
      [
        { h: L('الشهر', 'Month'), f: ({ ym }) => monLabel(ym, true) },
        { h: L('التقدم', 'Progress'), f: ({ done, total }) => bkBar(done, total) },
        {
          h: L('المستندات', 'Documents'),
          f: ({ sent }) =>
            sent ? pill('paid', L('مكتملة', 'Complete')) : pill('open', L('بانتظار العميل', 'Waiting for client')),
        },
        {
          h: L('الحالة', 'Status'),
          f: ({ closed }) => (closed ? pill('paid', L('مقفل', 'Closed')) : pill('draft', L('جارٍ', 'In progress'))),
        },
      ],
      pastMonths(start).map((ym) => ({ ...closeView(S, ym, bkSvcs()), id: ym })),
      { click: 'bkymgo' },
    )}
  </section>
`;

export function closeTab({ closeYm }: BkSummary): Html {
  const start = ymOf(sinceOf(S));
  const chosen = UI.f['bkym'] ?? closeYm;
  // A month before the service began is raised to its start: with a start of 2025-11, 2025-09
  // becomes 2025-11. An empty text passes the ?? above but sorts before the start, so it ends
  // there too.
  const view = closeView(S, chosen < start ? start : chosen, bkSvcs());
  return html`
    ${toolbar(view, start)}
    <div class="cols main-side">
      <section class="panel">
        <header class="ph">
          <h2>${L('إقفال ', 'Close of ')}${monLabel(view.ym, true)}</h2>
          ${
            view.closed
              ? pill('paid', L('مقفل', 'Closed'))
              : pill('draft', html`<span class="num">${view.done}/${view.total}</span>`)
          }
        </header>
        ${bkStepsHTML(view, true)}
      </section>
      ${indicators(view)}
    </div>
    ${history(start)}
  `;
}

/** Runs a change of the close and draws it. */
function change(run: () => unknown, done?: string): void {
  // The change has to come before the redraw, because the tab reads S anew when it is drawn.
  guard(run, done);
  refresh();
}

export function install(): void {
  // The handlers for changes test the role again instead of relying on which buttons were drawn.
  ACT.add(null, {
    bksent: (button) => bkCanAct() && change(() => confirmSent(idOf(button)), L('أُبلغ المحاسب', 'Your accountant was notified')),
    bkstep: (button) => bkSvc() && change(() => toggleStep(idOf(button), button.dataset['k'] ?? '')),
    bklock(button) {
      const end = monthEnd(idOf(button));
      // Books locked to 2025-11-30 already cover October, whose end 2025-10-31 is not later, so
      // nothing runs and no success text is passed on. lockMonth makes the same comparison.
      if (bkSvc() && end > S.settings.lockDate)
        change(() => lockMonth(idOf(button)), L(`أُقفلت الفترة حتى ${end}`, `Period locked to ${end}`));
    },
    // No role is needed here, since this changes only which month is shown.
    bkymgo(row) {
      UI.f['bkym'] = idOf(row);
      refresh();
    },
  });
}
