/*
 * Lists the monthly reports and provides the dialogs for issuing and reading one. A report doesn't
 * hold figures: it stores a month, a title, a note and the keys of catalogue reports, which are
 * opened for that month on request. The accountant's entry goes from newReport through issue to
 * issueReport, and the client's confirmation goes to acknowledgeReport. Both dialogs use the
 * attachment kind bkrep, with no id until the report exists.
 */
import { finishEditor } from '../../documents/places.ts';
import { type Html, html } from '../../kernel/html.ts';
import { S } from '../../kernel/state.ts';
import { L, nm } from '../../kernel/texts.ts';
import { monLabel, monthEnd } from '../../ledger/dates.ts';
import { openReport } from '../../reports/catalogue.ts';
import { D, fact, pill, stamp } from '../../shell/cells.ts';
import { closeButton, openModal } from '../../shell/dialog.ts';
import { area, chk, fld, inp, tickedAfter, v } from '../../shell/fields.ts';
import { finish } from '../../shell/guard.ts';
import { ico } from '../../shell/icons.ts';
import { ACT, idOf } from '../../shell/registries.ts';
import { tbl } from '../../shell/tables/tables.ts';
import { BK_REPS } from '../records/labels.rules.ts';
import type { BkReport } from '../records/records.rules.ts';
import { summary } from '../records/summary.rules.ts';
import { bkSvc } from '../service-mode.ts';
import { bkSvcs } from './client.ts';
import { acknowledgeReport, issueReport, reportById } from './reports.ts';
import { bkCanAct } from './viewer.ts';

/** The tab of the monthly reports, and their dialogs. */

const reportName = (key: string): string => (Object.hasOwn(BK_REPS, key) ? nm(BK_REPS[key]) : key);

/**
 * The latest month comes first, and within a month the report issued last, since a month may have
 * more than one. toSorted makes a copy, which matters because S.bkReports must not be reordered by
 * drawing it. The pill depends on ack alone, which is absent until the client confirms.
 */
export const reportsTab = (): Html => html`
  <section class="panel">
    <header class="ph">
      <h2>${L('التقارير الشهرية', 'Monthly reports')}</h2>
      <small>${L('يصدرها المحاسب بعد إقفال كل شهر', 'Issued by your accountant after each month closes')}</small>
      ${
        bkSvc() &&
        html`<button class="btn sm" data-a="bkrepnew">${ico('plus', 15)}${L('إصدار تقرير شهري', 'Issue monthly report')}</button>`
      }
    </header>
    ${tbl(
      [
        {
          h: L('الشهر', 'Month'),
          f: ({ ym, title }) => html`<b>${monLabel(ym, true)}</b><span class="s"><bdi>${title}</bdi></span>`,
        },
        {
          h: L('أصدره', 'Issued by'),
          f: ({ name, by, at }) => html`<bdi>${name || by}</bdi><span class="s">${stamp(at, 10)}</span>`,
        },
        {
          h: L('يتضمن', 'Includes'),
          f: ({ reps }) =>
            reps.length > 0 &&
            html`<span class="chips">${reps.map((key) => html`<span class="tag">${reportName(key)}</span>`)}</span>`,
        },
        {
          h: L('الاستلام', 'Acknowledged'),
          f: ({ ack }) =>
            ack ? pill('paid', L('تم الاستلام', 'Received')) : pill('partial', L('بانتظار العميل', 'Awaiting client')),
        },
      ],
      S.bkReports.toSorted((a, b) => b.ym.localeCompare(a.ym) || b.at.localeCompare(a.at)),
      {
        click: 'bkrepview',
        emptyT: L('لم تصدر تقارير بعد', 'No reports yet'),
        empty: L('يصدر تقرير كل شهر بعد اكتمال الإقفال', 'A report is issued each month once the close is complete'),
      },
    )}
  </section>
`;

function newReport(): void {
  if (!bkSvc()) return;
  // The month in the summary's close figure is proposed, both in the month field and in the title.
  // The accountant can change either before issuing.
  const { closeYm } = summary(S, bkSvcs());
  const hint = L('أهم الأرقام والملاحظات والتوصيات للإدارة', 'Key figures, observations and recommendations for management');
  // The tick boxes are made from BK_REPS, so a new entry there appears without a change here; is,
  // bs and cf start ticked. Their ids are the prefix bkr_rep_ and the key.
  openModal({
    title: L('إصدار تقرير شهري', 'Issue a monthly report'),
    cls: 'mid',
    att: ['bkrep', null],
    body: html`
      <div class="fgrid">
        ${fld(L('الشهر', 'Month'), inp('bkr_ym', closeYm, { type: 'month' }))}
        ${fld(
          L('العنوان', 'Title'),
          inp('bkr_title', L('التقرير المالي لشهر ', 'Financial report for ') + monLabel(closeYm, true)),
        )}
        ${fld(L('ملخص المحاسب للشهر', 'Accountant summary for the month'), area('bkr_note', '', { ph: hint }), 'full')}
      </div>
      <div class="sec"><b>${L('التقارير المرفقة', 'Reports included')}</b></div>
      <div class="chips">
        ${Object.keys(BK_REPS).map((key) => chk(`bkr_rep_${key}`, ['is', 'bs', 'cf'].includes(key), reportName(key)))}
      </div>
    `,
    foot: html`
      <button class="btn primary" data-a="bkrepsave">${L('إصدار للعميل', 'Issue to client')}</button>
      ${closeButton()}
    `,
  });
}

/**
 * The fields are read inside the callback, at the moment of saving. tickedAfter gets the same
 * prefix that newReport puts before the keys, so the two must change together. issueReport returns
 * the stored record to finishEditor.
 */
const issue = (): void =>
  finishEditor(
    'bkrep',
    () => issueReport({ ym: v('bkr_ym'), title: v('bkr_title'), note: v('bkr_note'), reps: tickedAfter('bkr_rep_') }),
    L('صدر التقرير للعميل', 'Report issued to the client'),
  );

/**
 * A stored key that BK_REPS no longer knows gets no tile, as there would be no report to open. In
 * the table such a key still appears as a tag with its raw name, through the fallback in
 * reportName.
 */
const cards = ({ id, ym, reps }: Readonly<BkReport>): Html => html`
  <div class="tiles">
    ${reps
      .filter((key) => Object.hasOwn(BK_REPS, key))
      .map(
        (key) => html`
          <button class="tile" data-a="bkrepopen" data-id="${id}" data-k="${key}">
            ${ico('chart', 18)}
            <b>${reportName(key)}</b>
            <small>${L('حتى ', 'To ')}${D(monthEnd(ym))}</small>
          </button>
        `,
      )}
  </div>
`;

/** Opens a monthly report, also from other screens. */
export function view(row: HTMLElement): void {
  const report = reportById(idOf(row));
  if (!report) return;
  const { id, ym, title, note, name, by, at, ack } = report;
  // A report without a title is headed by its month. The button to acknowledge needs three things
  // at once: a viewer who isn't in service mode, who may act, and a report that isn't acknowledged
  // yet.
  openModal({
    title: title || monLabel(ym, true),
    cls: 'mid',
    att: ['bkrep', id],
    body: html`
      <dl class="facts">
        ${fact(L('الشهر', 'Month'), monLabel(ym, true))}
        ${fact(L('أصدره', 'Issued by'), html`<bdi>${name || by}</bdi><br><small>${stamp(at)}</small>`)}
        ${fact(L('استلمه', 'Received by'), ack && html`<bdi>${ack.name || ack.by}</bdi><br><small>${stamp(ack.at, 10)}</small>`)}
      </dl>
      ${note && html`<p class="said" dir="auto">${note}</p>`}
      ${cards(report)}
    `,
    foot: html`
      ${
        !bkSvc() &&
        bkCanAct() &&
        !ack &&
        html`
          <button class="btn primary" data-a="bkrepack" data-id="${id}">
            ${ico('check')}${L('تأكيد الاستلام', 'Acknowledge')}
          </button>
        `
      }
      ${closeButton(L('إغلاق', 'Close'))}
    `,
  });
}

/** Opens one of the included reports for the month. The balance sheet has no first day. */
function showReport(button: HTMLElement): void {
  const report = reportById(idOf(button));
  const key = button.dataset['k'] ?? '';
  // For a report of 2025-02 the period runs from 2025-02-01 to 2025-02-28, and for the key bs just
  // the closing day is passed. The figures are thus those of the books when the button is pressed,
  // not a copy made at issue.
  if (report) openReport(key, { to: monthEnd(report.ym), ...(key !== 'bs' && { from: `${report.ym}-01` }) });
}

export function install(): void {
  ACT.add(null, {
    bkrepnew: newReport,
    bkrepsave: issue,
    bkrepack: (button) =>
      bkCanAct() && finish(() => acknowledgeReport(idOf(button)), L('شكراً، تم تأكيد الاستلام', 'Thanks, acknowledged')),
  });
  // This action is registered under reports.view rather than null like the others, as it leads out
  // of the service into the report catalogue.
  ACT.add('reports.view', { bkrepopen: showReport });
}
