import { S } from '../../kernel/state.ts';
import { CENTURY, ymAdd } from '../dates.ts';
import { r2 } from '../money.ts';
import type { FixedAsset } from '../records.ts';
import { accumDep, depMap } from './assets.ts';
import { depFor, firstDepMonth, LEFTOVER, monthlyDep, nbv, nextDepPeriod, previewDep } from './depreciation.ts';

/** Depreciation of the coming months. */

/** The first month, from the next run on, in which an asset can depreciate. */
function firstMonth(asset: Readonly<FixedAsset>, next: string): string {
  const first = firstDepMonth(asset);
  return first > next ? first : next;
}

/** Whether the month must be run. No month can be skipped, so this includes months before the next asset starts to depreciate. */
export function isRunDue(month: string): boolean {
  const posted = depMap();
  return S.assets.some((asset) => asset.status === 'active' && depFor(asset, firstMonth(asset, month), posted) > 0);
}

/**
 * Assets that were entered after depreciation was posted for months in which they were there already, each with the first of
 * these months. They depreciate later than they should until the runs of the open period are cancelled and posted again.
 */
export function missedMonths(): { asset: FixedAsset; month: string }[] {
  const runs = S.depRuns
    .filter(({ status, date }) => status === 'posted' && date > (S.settings.lockDate || ''))
    .map(({ period, lines }) => ({ period, assets: new Set(lines.map(({ asset }) => asset)) }))
    .sort((a, b) => (a.period < b.period ? -1 : 1));
  return previewDep(nextDepPeriod()).flatMap(({ asset }) => {
    const missed = runs.find(({ period, assets }) => period >= firstDepMonth(asset) && !assets.has(asset.id));
    return missed ? { asset, month: missed.period } : [];
  });
}

export interface ScheduledMonth {
  month: string;
  amount: number;
  /** The book value at the end of the month. */
  book: number;
}

/** The next months of an asset, as the runs will post them. */
export function depSchedule(asset: Readonly<FixedAsset>, most = 6, accumulated = accumDep(asset)): ScheduledMonth[] {
  const months: ScheduledMonth[] = [];
  const posted = new Map([[asset.id, r2(accumulated - asset.openAccum)]]);
  for (let month = firstMonth(asset, nextDepPeriod()); months.length < most; month = ymAdd(month, 1)) {
    const amount = depFor(asset, month, posted);
    if (!amount) break;
    posted.set(asset.id, (posted.get(asset.id) ?? 0) + amount);
    months.push({ month, amount, book: nbv(asset, undefined, posted) });
  }
  return months;
}

/** The monthly depreciation of an asset; with declining balance, that of the next month. */
export const currentCharge = (asset: Readonly<FixedAsset>, accumulated: number): number =>
  asset.depMethod === 'ddb' ? (depSchedule(asset, 1, accumulated)[0]?.amount ?? 0) : monthlyDep(asset);

/** How many months an asset still depreciates. The last one takes what rounding leaves. */
export function monthsLeft(asset: Readonly<FixedAsset>, accumulated = accumDep(asset)): number {
  if (asset.depMethod === 'ddb') return depSchedule(asset, Math.min(asset.life, CENTURY), accumulated).length;
  const left = r2(asset.cost - asset.salvage - accumulated);
  return left > 0 ? Math.max(1, Math.floor((left - LEFTOVER) / (monthlyDep(asset) || 1)) + 1) : 0;
}
