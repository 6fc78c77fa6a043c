import type { Books } from '../books.ts';
import { role } from '../lookups.ts';
import { r2, sum } from '../money.ts';
import type { CategoryConversion, DepRun, FixedAsset, LineInput } from '../records.ts';
import { faAccumAcc, faAssetAcc } from './asset-accounts.ts';
import { gather } from './entry-lines.ts';

/** Entry lines of the fixed-asset register. */

/** The entry lines of a new asset without a supplier bill. */
export function additionLines(a: Readonly<FixedAsset>, books: Books): LineInput[] {
  const { cost, openAccum, vat = 0 } = a;
  if (a.funding === 'cash')
    return [
      { acc: faAssetAcc(a, books), dr: cost, proj: a.proj },
      { acc: a.method ?? '', cr: r2(cost + vat) },
      ...(vat ? [{ acc: role('vat_in', books), dr: vat }] : []),
    ];
  return [
    { acc: faAssetAcc(a, books), dr: cost },
    { acc: role('opening', books), cr: r2(cost - openAccum) },
    { acc: faAccumAcc(a, books), cr: openAccum },
  ];
}

/** The entry lines of a disposal, including the gain or loss. */
export function disposalLines(a: Readonly<FixedAsset>, books: Books): LineInput[] {
  const { cost, proceeds = 0, dispVat = 0, dispGain = 0 } = a;
  const received = r2(proceeds + dispVat);
  return [
    { acc: faAssetAcc(a, books), cr: cost },
    // Accumulated depreciation, from: gain = proceeds - (cost - depreciation).
    { acc: faAccumAcc(a, books), dr: r2(cost - proceeds + dispGain) },
    ...(received ? [{ acc: a.dispMethod ?? '', dr: received }] : []),
    ...(dispVat ? [{ acc: role('vat_out', books), cr: dispVat }] : []),
    ...(dispGain > 0 ? [{ acc: role('gain_disp', books), cr: dispGain }] : []),
    ...(dispGain < 0 ? [{ acc: role('loss_disp', books), dr: -dispGain }] : []),
  ];
}

/** The depreciation of a month. */
export const depreciationLines = (run: Readonly<DepRun>, books: Books): LineInput[] =>
  gather(
    run.lines.flatMap(({ asset: id, amt }) => {
      const asset = books.find('assets', id);
      if (!asset) return [];
      return [
        { acc: books.find('assetCats', asset.cat)?.expAcc ?? '', dr: amt, proj: asset.proj },
        { acc: faAccumAcc(asset, books), cr: amt },
      ];
    }),
  );

/** The entry lines of a category conversion, which moves each asset from the category's accounts to its own. */
export function conversionLines({ lines, assetAcc, accAcc }: Readonly<CategoryConversion>, books: Books): LineInput[] {
  const moved = lines.flatMap(({ asset: id, cost, accum }) => {
    const asset = books.find('assets', id);
    if (!asset) return [];
    return [
      { acc: faAssetAcc(asset, books), dr: cost, proj: asset.proj },
      { acc: faAccumAcc(asset, books), cr: accum },
    ];
  });
  return [
    ...moved,
    { acc: assetAcc, cr: sum(lines, (line) => line.cost) },
    { acc: accAcc, dr: sum(lines, (line) => line.accum) },
  ];
}
