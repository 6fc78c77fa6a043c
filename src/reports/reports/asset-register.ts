/*
 * Lists the fixed assets with cost, accumulated depreciation and book value as of a chosen day.
 * assetRegister works out the rows from the assets and the depreciation by month, and
 * registerReport turns them into a table with totals and a data file. The charts use the same
 * rows.
 */
import { html } from '../../kernel/html.ts';
import { S } from '../../kernel/state.ts';
import { L, nm } from '../../kernel/texts.ts';
import { accumDep, depMap, isRegistered } from '../../ledger/assets/assets.ts';
import { addDays, ymAdd, ymOf } from '../../ledger/dates.ts';
import { assetCat } from '../../ledger/lookups.ts';
import { r2, sum } from '../../ledger/money.ts';
import type { FixedAsset } from '../../ledger/records.ts';
import { D, M, pill } from '../../shell/cells.ts';
import { tbl } from '../../shell/tables/tables.ts';
import { type DatedOptions, dateBar, dayText, REP, type ReportResult, reportData } from '../catalogue.ts';

/**
 * The status is that of the day and can differ from the one in the asset itself. The book value is
 * cost less accumulated depreciation.
 */
export interface RegisterRow {
  asset: FixedAsset;
  status: FixedAsset['status'];
  cost: number;
  accum: number;
  book: number;
}

/** The assets acquired up to a date, as they stood on it. Assets disposed by then have zero values, cancelled ones are left out. */
export function assetRegister(to: string): RegisterRow[] {
  // The depreciation of a month is posted on its last day.
  const month = ymOf(addDays(to, 1)) > ymOf(to) ? ymOf(to) : ymAdd(ymOf(to), -1);
  // Read once for all assets. For 31 March the next day is in April, so March counts; for 30 March
  // the last month is February.
  const posted = depMap(month);
  return S.assets
    .filter((asset) => isRegistered(asset, to))
    .map((asset) => {
      // An asset disposed after the day falls through and is listed as active with its full cost.
      // A disposed asset without a date counts as disposed on any day.
      if (asset.status === 'disposed' && (asset.dispDate ?? '') <= to)
        return { asset, status: 'disposed', cost: 0, accum: 0, book: 0 };
      const accum = accumDep(asset, month, posted);
      return { asset, status: 'active', cost: asset.cost, accum, book: r2(asset.cost - accum) };
    });
}

function registerReport(options: DatedOptions): ReportResult {
  const rows = assetRegister(options.to);
  return {
    title: L('سجل الأصول الثابتة', 'Fixed asset register'),
    period: dayText(options.to),
    bar: dateBar(options, true),
    body: tbl(
      [
        { h: L('الرمز', 'Code'), f: ({ asset }) => html`<span class="num code">${asset.code}</span>` },
        {
          h: L('الأصل', 'Asset'),
          f: ({ asset }) => html`
            ${nm(asset)}
            <span class="s">${nm(assetCat(asset.cat))}</span>
          `,
        },
        { h: L('تاريخ الشراء', 'Acquired'), f: ({ asset }) => D(asset.date) },
        { h: L('العمر', 'Life'), n: true, f: ({ asset }) => html`<span class="num">${asset.life}</span>` },
        { h: L('التكلفة', 'Cost'), n: true, f: (row) => M(row.cost) },
        { h: L('مجمع الإهلاك', 'Acc. dep.'), n: true, f: (row) => M(row.accum) },
        { h: L('صافي القيمة', 'NBV'), n: true, f: (row) => html`<b>${M(row.book)}</b>` },
        { h: L('الحالة', 'Status'), f: (row) => pill(row.status) },
      ],
      rows,
      {
        foot: [
          '',
          '',
          '',
          '',
          M(sum(rows, (row) => row.cost)),
          M(sum(rows, (row) => row.accum)),
          M(sum(rows, (row) => row.book)),
          '',
        ],
      },
    ),
    csv: reportData('fixed-assets.csv', rows, {
      code: ({ asset }) => asset.code,
      asset: ({ asset }) => nm(asset),
      // The file has the id of the category, while the table shows its name.
      category: ({ asset }) => asset.cat,
      acquired: ({ asset }) => asset.date,
      life: ({ asset }) => asset.life,
      cost: (row) => row.cost,
      acc_dep: (row) => row.accum,
      nbv: (row) => row.book,
    }),
  };
}

export function install(): void {
  REP['far'] = registerReport;
}
