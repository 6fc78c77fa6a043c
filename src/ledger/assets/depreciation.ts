import { atomic, keep } from '../../kernel/atomic.ts';
import { operation } from '../../kernel/operation.ts';
import { uid } from '../../kernel/random.ts';
import { S } from '../../kernel/state.ts';
import { fail, L, ltr } from '../../kernel/texts.ts';
import { audit } from '../audit.ts';
import { monLabel, monthEnd, todayISO, ymAdd, ymIdx, ymOf } from '../dates.ts';
import { openBooks } from '../lookups.ts';
import { r2, sum } from '../money.ts';
import { nextNo } from '../numbers.ts';
import { depreciationLines } from '../posting/asset-entry.ts';
import { checkDate, postEntry, reverseEntry } from '../posting/posting.ts';
import type { DepRun, FixedAsset } from '../records.ts';
import { accumDep, depMap } from './assets.ts';

/** Monthly depreciation: one run a month, in the order of the calendar. */

/** The straight-line charge of a month. */
export const monthlyDep = (a: FixedAsset): number => r2((a.cost - a.salvage) / a.life);

/** The book value, at the end of a month when one is given. */
export const nbv = (a: FixedAsset, toYm?: string, posted = depMap(toYm)): number =>
  a.status === 'cancelled' || (a.status === 'disposed' && (!toYm || ymOf(a.dispDate ?? '') <= toYm))
    ? 0
    : r2(a.cost - accumDep(a, toYm, posted));

/** If less than this would remain for the next month, the whole rest is depreciated now. */
export const LEFTOVER = 0.5;

/**
 * The monthly charge by double declining balance: twice the straight-line rate on the book value. Changes to equal parts
 * of the remaining amount as soon as these are larger.
 */
function decliningCharge(a: FixedAsset, ym: string, bookValue: number): number {
  const monthsLeft = a.life - Math.max(0, ymIdx(ym) - ymIdx(a.depStart));
  return Math.max(r2((bookValue * 2) / a.life), r2((bookValue - a.salvage) / Math.max(1, monthsLeft)));
}

/** The depreciation of an asset in a month. For many assets, build `depMap` once and pass it. */
export const depFor = operation('depFor', (a: FixedAsset, ym: string, posted: Map<string, number> = depMap()): number => {
  if (a.status === 'disposed' && ymOf(a.dispDate ?? '') <= ym) return 0;
  if (ym < firstDepMonth(a)) return 0;
  const bookValue = r2(a.cost - accumDep(a, undefined, posted));
  const left = r2(bookValue - a.salvage);
  if (left <= 0) return 0;
  const month = a.depMethod === 'ddb' ? decliningCharge(a, ym, bookValue) : monthlyDep(a);
  return left - month < LEFTOVER ? left : month;
});

export const lastDepRun = (): DepRun | undefined =>
  S.depRuns.reduce<DepRun | undefined>(
    (last, run) => (run.status === 'posted' && (!last || run.period > last.period) ? run : last),
    undefined,
  );

/** The first month in which an asset can depreciate: not before it was bought. */
export const firstDepMonth = ({ depStart, date }: Readonly<FixedAsset>): string =>
  depStart > ymOf(date) ? depStart : ymOf(date);

/** The only month that can be run: the one after the latest run, at first the earliest start of an asset. */
export function nextDepPeriod(): string {
  const last = lastDepRun();
  if (last) return ymAdd(last.period, 1);
  const starts = S.assets.filter((asset) => asset.status === 'active').map(firstDepMonth);
  return starts.sort()[0] ?? ymOf(todayISO());
}

export function previewDep(ym: string): { asset: FixedAsset; amt: number }[] {
  const posted = depMap();
  return S.assets
    .filter((asset) => asset.status === 'active')
    .map((asset) => ({ asset, amt: depFor(asset, ym, posted) }))
    .filter(({ amt }) => amt > 0);
}

export const runDepreciation = operation('runDepreciation', (ym: string): DepRun => {
  const next = nextDepPeriod();
  if (ym !== next)
    fail(`الإهلاك يُشغّل بالتسلسل. الشهر التالي هو ${ltr(next)}`, `Depreciation runs in sequence. The next month is ${next}`);
  const date = monthEnd(ym);
  checkDate(date);
  const due = previewDep(ym);
  return atomic(() => {
    const run: DepRun = {
      id: uid(),
      no: nextNo('dep'),
      period: ym,
      date,
      lines: due.map(({ asset, amt }) => ({ asset: asset.id, amt })),
      status: 'posted',
      total: sum(due, ({ amt }) => amt),
    };
    if (run.total > 0) {
      const memo = L('إهلاك شهر ', 'Depreciation for ') + monLabel(ym, true);
      run.je = postEntry({ date, memo, ref: run.no, src: { t: 'dep', id: run.id }, lines: depreciationLines(run, openBooks) }).id;
    }
    keep(S.depRuns).push(run);
    audit('post', 'depreciation', run.no);
    return run;
  });
});

/**
 * Cancels the latest run, unless a later disposal depends on it. It isn't reversed in a later month, as its own has to be run
 * again: that takes an open period.
 */
export const cancelLastDep = operation('cancelLastDep', (): void => {
  const run = lastDepRun();
  if (!run) fail('لا توجد دورة إهلاك', 'No depreciation run to cancel');
  const { lockDate } = S.settings;
  if (run.date <= lockDate)
    fail(
      `${monLabel(run.period, true)} ضمن الفترة المقفلة حتى ${ltr(lockDate)}. افتح الفترة من الإعدادات أولاً، ثم ألغِ الإهلاك وأعد تشغيله`,
      `${monLabel(run.period, true)} is in the period locked through ${lockDate}. Unlock it in Settings first, then cancel the depreciation and run it again`,
    );
  const gone = S.assets.find(
    ({ id, status, dispDate = '' }) =>
      status === 'disposed' && (ymOf(dispDate) > run.period || run.lines.some((line) => line.asset === id)),
  );
  if (gone)
    fail(
      `يعتمد استبعاد الأصل ${ltr(gone.code)} بتاريخ ${gone.dispDate} على هذه الدورة`,
      `The disposal of asset ${gone.code} on ${gone.dispDate} relies on this run`,
    );
  if (run.je) reverseEntry(run.je, run.date, L('إلغاء ', 'Cancel ') + run.no);
  keep(run).status = 'cancelled';
  audit('cancel', 'depreciation', run.no);
});
