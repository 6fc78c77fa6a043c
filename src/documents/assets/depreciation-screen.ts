/*
 * Draws the monthly depreciation screen: the next month to post with a preview by asset, and under
 * it the runs so far. nextRun asks nextDepPeriod once and uses that month for the title, the
 * preview and the id of the post button, which brings it back to runDepreciation. Cancelling goes
 * backwards from the newest run, so a single cancel button stands above the list instead of one in
 * each row.
 */
import { type Html, html } from '../../kernel/html.ts';
import { S } from '../../kernel/state.ts';
import { L, ltr, nm } from '../../kernel/texts.ts';
import { isRunDue, missedMonths } from '../../ledger/assets/asset-schedule.ts';
import { depMap } from '../../ledger/assets/assets.ts';
import { cancelLastDep, lastDepRun, nbv, nextDepPeriod, previewDep, runDepreciation } from '../../ledger/assets/depreciation.ts';
import { monLabel, monthEnd, todayISO } from '../../ledger/dates.ts';
import { assetCat } from '../../ledger/lookups.ts';
import { sum } from '../../ledger/money.ts';
import type { DepRun } from '../../ledger/records.ts';
import { D, M, pill } from '../../shell/cells.ts';
import { confirmed } from '../../shell/dialog.ts';
import { finish } from '../../shell/guard.ts';
import { ACT, idOf, VIEWS, type ViewResult } from '../../shell/registries.ts';
import { tbl } from '../../shell/tables/tables.ts';
import { jeLink } from '../lines/lines.ts';

/** The monthly depreciation runs. */

function previewTable(month: string): Html {
  // Built once and handed to nbv for each row, so that the rows share one map.
  const posted = depMap();
  const rows = previewDep(month);
  // The footer adds up the same rows that the table lists, so the total can't differ from the
  // amounts above it.
  return tbl(
    [
      { h: L('الأصل', 'Asset'), f: ({ asset }) => html`<span class="num code">${asset.code}</span> · ${nm(asset)}` },
      { h: L('الفئة', 'Category'), f: ({ asset }) => nm(assetCat(asset.cat)) },
      { h: L('صافي القيمة قبل', 'NBV before'), n: true, f: ({ asset }) => M(nbv(asset, undefined, posted)) },
      { h: L('إهلاك الشهر', 'Depreciation'), n: true, f: ({ amt }) => M(amt) },
    ],
    rows,
    {
      foot: [L('الإجمالي', 'Total'), '', '', M(sum(rows, ({ amt }) => amt))],
      emptyT: L('لا يوجد إهلاك مستحق لهذا الشهر', 'No depreciation for this month'),
    },
  );
}

/** Bills that arrive late bring assets whose first months were posted without them. */
function missedNote(): Html | false {
  const missed = missedMonths();
  // The default sort compares text, so the earliest month comes first as long as months are
  // written year first with two digits, as 2026-03 before 2026-11. It sorts the new array from map
  // and leaves missed in its own order.
  const first = missed.map(({ month }) => month).sort()[0];
  // With nothing missed there is no first month, and false leaves the warning out of the panel.
  if (!first) return false;
  // Names at most five codes: seven missed entries give the first five and one "…".
  const codes = missed.slice(0, 5).map(({ asset }) => ltr(asset.code));
  const assets = [...codes, ...(missed.length > 5 ? ['…'] : [])].join(L('، ', ', '));
  const since = monLabel(first, true);
  return html`
    <div class="warn">
      ${L(
        `أصول سُجّلت بعد ترحيل إهلاك شهرها الأول: ${assets}. ليشملها ألغِ دورات الإهلاك من ${since} وما بعده، الأحدث أولاً، ثم رحّلها من جديد.`,
        `Entered after the depreciation of their first months was posted: ${assets}. To include them, cancel the runs back to ${since} and post them again.`,
      )}
    </div>
  `;
}

function nextRun(): Html {
  const month = nextDepPeriod();
  const label = monLabel(month, true);
  const end = monthEnd(month);
  // Dates written year first compare correctly as text. A month is due from its end date on: with
  // an end of 2026-03-31, the pill says so on that very day. The button below asks isRunDue
  // instead, so a change to what counts as due concerns both.
  const due = end <= todayISO() ? pill('partial', L('مستحقة', 'Due')) : pill('draft', L('لم يحن موعدها', 'Not yet due'));
  const hint = L(
    'القيد: من مصروف الإهلاك إلى مجمع الإهلاك لكل فئة.',
    'Posts Dr depreciation expense / Cr accumulated depreciation per category.',
  );
  // The space before "disabled" is needed, as the attribute follows directly on the closing quote
  // of data-id.
  return html`
    <section class="panel">
      <header class="ph">
        <h2>${L('الدورة التالية: ', 'Next run: ')}${label}</h2>
        <small>${L('تاريخ القيد ', 'Posting date ')}<span class="num">${end}</span></small>
        ${due}
      </header>
      ${missedNote()}
      ${previewTable(month)}
      <div class="row">
        <button class="btn primary" data-a="deprun" data-id="${month}"${!isRunDue(month) && html` disabled`}>
          ${L('ترحيل إهلاك ', 'Post depreciation for ')}${label}
        </button>
        <span class="hint">${hint}</span>
      </div>
    </section>
  `;
}

const cancelButton = ({ id }: DepRun): Html => html`
  <button class="btn sm danger" data-a="depcancel" data-id="${id}">${L('إلغاء آخر دورة', 'Cancel last run')}</button>
`;

/**
 * Shows the runs back to front. toReversed makes a copy, whereas reverse would turn S.depRuns
 * itself round at each drawing.
 */
const runsTable = (): Html =>
  tbl(
    [
      { h: L('الرقم', 'No.'), f: (run) => html`<span class="num code">${run.no}</span>` },
      { h: L('الشهر', 'Month'), f: (run) => monLabel(run.period, true) },
      { h: L('التاريخ', 'Date'), f: (run) => D(run.date) },
      { h: L('عدد الأصول', 'Assets'), n: true, f: (run) => run.lines.length },
      { h: L('المبلغ', 'Amount'), n: true, f: (run) => M(run.total) },
      { h: L('الحالة', 'Status'), f: (run) => pill(run.status) },
      { h: '', f: (run) => jeLink(run.je) },
    ],
    S.depRuns.toReversed(),
    {
      rowCls: () => 'ctl',
      emptyT: L('لا توجد دورات بعد', 'No runs yet'),
      empty: L('تظهر هنا الأشهر التي ترحّل إهلاكها', 'The months that you post are listed here'),
    },
  );

function depreciationView(): ViewResult {
  // When there is no last run, the header has no cancel button.
  const last = lastDepRun();
  return {
    body: html`
      ${nextRun()}
      <section class="panel">
        <header class="ph">
          <h2>${L('سجل دورات الإهلاك', 'Depreciation runs')}</h2>
          <span class="sp"></span>
          ${last && cancelButton(last)}
        </header>
        ${runsTable()}
      </section>
    `,
  };
}

export function install(): void {
  VIEWS.add({ depreciation: depreciationView });
  ACT.add('assets.post', {
    // The month comes from the pressed button, so the month that is posted is the one whose
    // preview was on the screen.
    deprun: (element) => finish(() => runDepreciation(idOf(element)), L('تم ترحيل الإهلاك', 'Depreciation posted')),
  });
  ACT.add('assets.cancel', {
    // The order matters: until confirmed gives a true result, && stops before finish and the
    // ledger stays as it is.
    depcancel: (button) =>
      confirmed(button, L('تأكيد الإلغاء', 'Confirm cancel')) &&
      finish(cancelLastDep, L('تم إلغاء آخر دورة', 'Last run cancelled')),
  });
}
