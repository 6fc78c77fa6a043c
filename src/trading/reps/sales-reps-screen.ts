/*
 * Draws the list of representatives with this month's and this year's sales against target, and
 * opens a representative's card on a click. repsView takes the date once and hands it to
 * repsTable, which joins three sources by representative id: stored targets, performance figures
 * and the number of contacts. Nothing is cached here, so each drawing works the figures out again
 * from S. install() must run before the view and the click action can be found.
 */
import { type Html, html } from '../../kernel/html.ts';
import { S } from '../../kernel/state.ts';
import { L, nm } from '../../kernel/texts.ts';
import { monLabel, todayISO, ymOf } from '../../ledger/dates.ts';
import { M } from '../../shell/cells.ts';
import { ico } from '../../shell/icons.ts';
import { firstRecord, newButton } from '../../shell/master-data/master.ts';
import { ACT, idOf, VIEWS, type ViewResult } from '../../shell/registries.ts';
import { match, searchBox } from '../../shell/tables/filters.ts';
import { tbl } from '../../shell/tables/tables.ts';
import { pbar } from '../progress.ts';
import { repCard } from './rep-card.ts';
import { performanceIn } from './rep-performance.ts';
import type { SalesRep } from './sales-reps.rules.ts';
import { repTarget } from './sales-targets.ts';

/** Sales representatives: their list, their form, and the customer's representative. */

const repCell = ({ code, region, active, ...names }: SalesRep): Html => html`
  <b>${nm(names)}</b>
  <span class="s">
    <span class="num">${code}</span>${region && ` · ${region}`}${active === false && ` · ${L('موقوف', 'Inactive')}`}
  </span>
`;

function customersByRep(): Map<string, number> {
  const counts = new Map<string, number>();
  // One pass over the contacts, so that a row needs only a lookup. Contacts without a
  // representative are skipped, and a representative nobody names gets no entry, which repsTable
  // turns into 0.
  for (const { rep } of S.contacts) if (rep) counts.set(rep, (counts.get(rep) ?? 0) + 1);
  return counts;
}

function repsTable(today: string): Html {
  const month = ymOf(today);
  // Both periods end today. On 14 March this one covers 1 to 14 March and inYear covers 1 January
  // to 14 March. Each is prepared once, outside the row loop, and then asked by id.
  const inMonth = performanceIn(`${month}-01`, today, 'sales');
  const inYear = performanceIn(`${today.slice(0, 4)}-01-01`, today, 'sales');
  const customers = customersByRep();
  const rows = S.reps
    .filter(({ code, ar, en, region, phone }) => match('reps', code, ar, en, region, phone))
    .map((record) => {
      // The target is that of the whole month, while the achievement stops at today. With a target
      // of 10,000 and 4,000 sold so far, the month column shows a ratio of 0.4. A target of 0
      // passes undefined to the bar instead of dividing by zero.
      const [target, achieved] = [repTarget(record.id, month), inMonth(record.id).ach];
      return { ...record, target, achieved, year: inYear(record.id), customers: customers.get(record.id) ?? 0 };
    });
  return tbl(
    [
      { h: L('المندوب', 'Rep'), f: repCell },
      { h: L('العملاء', 'Customers'), n: true, minor: 2, f: (row) => row.customers },
      { h: L('تارجت الشهر', 'Month target'), n: true, f: (row) => (row.target ? M(row.target, 0) : '—') },
      { h: L('محقق الشهر', 'Month achieved'), n: true, f: (row) => M(row.achieved, 0) },
      { h: L('نسبة الشهر', 'Month %'), f: (row) => pbar(row.target ? row.achieved / row.target : undefined) },
      { h: L('تارجت السنة', 'YTD target'), n: true, minor: 1, f: (row) => M(row.year.target, 0) },
      { h: L('محقق السنة', 'YTD achieved'), n: true, f: (row) => M(row.year.ach, 0) },
      { h: L('نسبة السنة', 'YTD %'), f: (row) => pbar(row.year.pct) },
      { h: L('رصيد العملاء', 'Customer balance'), n: true, minor: 2, f: (row) => M(row.year.ar, 0) },
    ],
    rows,
    {
      click: 'repcard',
      emptyT: L('لا يوجد مناديب بعد', 'No sales reps yet'),
      empty: html`
        <p>
          ${L(
            'أضف المناديب ثم حدد لكل واحد التارجت الشهري واربطه بعملائه',
            'Add reps, set their monthly targets and assign their customers',
          )}
        </p>
        ${firstRecord('rep')}
      `,
    },
  );
}

function repsView(): ViewResult {
  // Read once, so the month named in the toolbar and the periods in the table agree even if
  // midnight passes while drawing.
  const today = todayISO();
  return {
    acts: html`
      <button class="btn" data-a="go" data-r="targets">
        ${ico('trend', 16)}
        <span class="lbl">${L('التارجت', 'Targets')}</span>
      </button>
      <button class="btn" data-a="openrep" data-r="reps">
        ${ico('chart', 16)}
        <span class="lbl">${L('تقرير المناديب', 'Reps report')}</span>
      </button>
      ${newButton('rep', L('مندوب جديد', 'New rep'))}
    `,
    body: html`
      <div class="toolbar">
        ${searchBox('reps', L('ابحث بالاسم أو الرمز أو المنطقة', 'Search name, code or region'))}
        <span class="muted">
          ${L('الشهر الحالي ', 'Current month ')}${monLabel(ymOf(today), true)} · ${L('المحقق = صافي المبيعات قبل الضريبة', 'Achieved = net sales excl. VAT')}
        </span>
      </div>
      ${repsTable(today)}
    `,
  };
}

export function install(): void {
  VIEWS.add({ reps: repsView });
  // The key must stay equal to the table's click name, 'repcard', or a click on a row finds no
  // action.
  ACT.add(null, { repcard: (row) => repCard(idOf(row)) });
}
