/*
 * Lists the fixed assets with summary figures above and a table below. The status filter and the
 * search narrow the assets once, and both parts work on the resulting rows, so the figures change
 * with what is shown. One map of posted depreciation is taken for each drawing and handed to the
 * row builder and the summary, which keeps their figures on the same basis.
 */
import { type Html, html } from '../../kernel/html.ts';
import { S } from '../../kernel/state.ts';
import { L, monthsText, nm } from '../../kernel/texts.ts';
import { currentCharge, monthsLeft } from '../../ledger/assets/asset-schedule.ts';
import { accumDep, depMap } from '../../ledger/assets/assets.ts';
import { depFor, nbv, nextDepPeriod } from '../../ledger/assets/depreciation.ts';
import { assetCat } from '../../ledger/lookups.ts';
import { sum } from '../../ledger/money.ts';
import type { FixedAsset } from '../../ledger/records.ts';
import { cur, D, kpis, M, pill } from '../../shell/cells.ts';
import { ico } from '../../shell/icons.ts';
import type { ViewResult } from '../../shell/registries.ts';
import { fv, match, searchBox, segF } from '../../shell/tables/filters.ts';
import { addFirst, tbl } from '../../shell/tables/tables.ts';
import { newButton } from '../document-list.ts';

/** The register of fixed assets. */

interface Row extends FixedAsset {
  /**
   * Worked out once for each asset and kept on the row, because the summary, the cells and the
   * foot all read it.
   */
  accumulated: number;
  bookValue: number;
}

/** The assets that the chosen status and the search leave. */
export function shownAssets(): FixedAsset[] {
  // The default has to equal the one given to segF in assetRegister, or the marked button and the
  // list could disagree before a choice is made.
  const filter = fv('assets', 'active');
  return S.assets
    .filter((asset) => filter === 'all' || asset.status === filter)
    .filter((asset) => match('assets', asset.code, asset.ar, asset.en, asset.serial, asset.location));
}

/**
 * The middle argument is passed as undefined just to reach the third, the map that assetRegister
 * has already built.
 */
const registerRows = (posted: Map<string, number>): Row[] =>
  shownAssets().map((asset) => ({
    ...asset,
    accumulated: accumDep(asset, undefined, posted),
    bookValue: nbv(asset, undefined, posted),
  }));

/** The figures over the active assets of the list. */
function activeTotals(rows: readonly Row[], posted: Map<string, number>): Html {
  // Under the "Disposed" filter no row passes this test, so the four figures then cover an empty
  // list.
  const active = rows.filter((row) => row.status === 'active');
  // One period serves all rows, so the monthly figure adds charges of the same month.
  const month = nextDepPeriod();
  const total = (amount: (row: Row) => number): Html => html`${M(sum(active, amount), 0)} <small>${cur()}</small>`;
  return kpis([
    [L('تكلفة الأصول النشطة', 'Cost of active assets'), total((row) => row.cost)],
    [L('مجمع الإهلاك', 'Accumulated depreciation'), total((row) => row.accumulated)],
    [L('صافي القيمة الدفترية', 'Net book value'), total((row) => row.bookValue)],
    [L('الإهلاك الشهري الحالي', 'Current monthly depreciation'), total((row) => depFor(row, month, posted))],
  ]);
}

/**
 * Dropping empty parts before joining avoids a stray separator: "Vehicles" with no location stays
 * "Vehicles" and does not become "Vehicles · ".
 */
const assetCell = (row: Row): Html => html`
  ${nm(row)}
  <span class="s">${[nm(assetCat(row.cat)), row.location].filter(Boolean).join(' · ')}</span>
`;

const monthsLeftCell = (row: Row): string => (row.status === 'active' ? monthsText(monthsLeft(row, row.accumulated)) : '—');

function registerTable(rows: readonly Row[]): Html {
  // A disposed asset has left the books with its depreciation.
  const counted = rows.filter((row) => row.status !== 'cancelled');
  // Used for both the cells and the foot of the accumulated column, so the two agree. A disposed
  // asset with 800 accumulated counts as 0 in each.
  const ifActive = (row: Row, amount: number): number => (row.status === 'active' ? amount : 0);
  // The foot has six cells for the first six columns, with blanks under the name and the date. Its
  // cost leaves out cancelled assets but keeps disposed ones: 1,000 active, 500 disposed and 200
  // cancelled give 1,500. hasAny looks at the whole register and not at the filtered rows, so a
  // search without results can be told from an empty register.
  return tbl(
    [
      { h: L('الرمز', 'Code'), f: (row) => html`<span class="num code">${row.code}</span>` },
      { h: L('الأصل', 'Asset'), f: assetCell },
      { h: L('تاريخ الشراء', 'Acquired'), minor: 1, f: (row) => D(row.date) },
      { h: L('التكلفة', 'Cost'), n: true, f: (row) => M(row.cost) },
      { h: L('مجمع الإهلاك', 'Acc. dep.'), n: true, f: (row) => M(ifActive(row, row.accumulated)) },
      { h: L('صافي القيمة', 'Net book value'), n: true, f: (row) => M(row.bookValue) },
      {
        h: L('الإهلاك الشهري', 'Monthly'),
        n: true,
        minor: 1,
        // Works from the accumulated amount already on the row; an asset that is not active shows
        // 0.
        f: (row) => M(row.status === 'active' ? currentCharge(row, row.accumulated) : 0),
      },
      { h: L('المتبقي', 'Remaining'), minor: 2, f: monthsLeftCell },
      { h: L('الحالة', 'Status'), f: (row) => pill(row.status) },
    ],
    rows,
    {
      click: 'assetview',
      hasAny: S.assets.length > 0,
      emptyT: L('لا توجد أصول بعد', 'No assets yet'),
      empty: addFirst('assetnew', 'أصل', 'asset'),
      foot: [
        L('الإجمالي', 'Total'),
        '',
        '',
        M(sum(counted, (row) => row.cost)),
        M(sum(rows, (row) => ifActive(row, row.accumulated))),
        M(sum(rows, (row) => row.bookValue)),
      ],
    },
  );
}

export function assetRegister(): ViewResult {
  // Built before the rows and shared with the summary, instead of being gathered again for each
  // asset.
  const posted = depMap();
  const rows = registerRows(posted);
  // Apart from 'all', each key is compared directly with asset.status, so it must be spelled like
  // the stored status. Cancelled assets have no button and appear under 'all'.
  const filters: [string, string][] = [
    ['active', L('النشطة', 'Active')],
    ['disposed', L('المستبعدة', 'Disposed')],
    ['all', L('الكل', 'All')],
  ];
  return {
    body: html`
      ${activeTotals(rows, posted)}
      <div class="toolbar">
        ${searchBox('assets')}
        ${segF('assets', filters, 'active')}
      </div>
      ${registerTable(rows)}
    `,
    acts: html`
      <button class="btn" data-a="go" data-r="depreciation">
        ${ico('trend', 16)}
        <span class="lbl">${L('تشغيل الإهلاك', 'Run depreciation')}</span>
      </button>
      ${newButton('assetnew', L('إضافة أصل', 'Add asset'))}
    `,
  };
}
