import { fail } from '../../src/kernel/texts.ts';
import { REGISTER_TOLERANCE } from '../../src/ledger/assets/asset-category.ts';
import { depFor } from '../../src/ledger/assets/depreciation.ts';
import { type Books, joined } from '../../src/ledger/books.ts';
import { monthEnd } from '../../src/ledger/dates.ts';
import { ASSETS_STAY } from '../../src/ledger/posting/asset-accounts.ts';
import type { CategoryConversion, DepRun } from '../../src/ledger/records.ts';
import { badRequest } from '../refusals.ts';
import { type Check, isBetween } from './check.ts';

/** Assets, their depreciation and their categories. */

/** Whether all assets have left an account: only differences that the register doesn't have stay there. */
const isLeft = (account: string, books: Books): boolean => Math.abs(books.sum('credit balance', account)) <= REGISTER_TOLERANCE;

/** A run depreciates each asset by what the register says. One upload can have several runs. */
export const checkDepreciation: Check = ({ list, before, after }, { booksBefore, booksAfter }) => {
  if (list !== 'depRuns' || before || after?.['status'] !== 'posted') return;
  const { period, date, lines } = after as unknown as DepRun;
  const isOfAssets = lines.every(({ asset: id, amt }) => {
    const asset = booksAfter.find('assets', id);
    const dueAfter = (posted: number): number => (asset ? depFor(asset, period, new Map([[id, posted]])) : 0);
    const [earlier, later] = [booksBefore, booksAfter].map((books) => books.sum('depreciation', id)) as [number, number];
    return isBetween(amt, [dueAfter(earlier), dueAfter(later - amt)]);
  });
  if (!isOfAssets || date !== monthEnd(period))
    fail(
      'تغيّرت الأصول أو إهلاكها في الوقت نفسه. شغّل إهلاك الشهر من جديد',
      'The assets or their depreciation have changed at the same moment. Run the depreciation of the month again',
    );
};

/** A category moves all assets that it has, from the accounts that it had. */
export const checkConversion: Check = ({ list, before, after }, { booksBefore, booksAfter }) => {
  if (list === 'accounts' && after?.['converted'] && !before?.['converted'] && !isLeft(String(after['code']), booksAfter))
    throw badRequest();
  if (list !== 'conversions' || before || !after) return;
  const { cat, lines, assetAcc, accAcc } = after as unknown as CategoryConversion;
  const category = booksBefore.find('assetCats', cat);
  const isTrue = lines.every(({ asset: id, cost, accum }) => {
    const asset = booksAfter.find('assets', id) ?? booksBefore.find('assets', id);
    // The upload itself may depreciate the asset, too.
    const posted = [booksBefore, booksAfter].map((books) => books.sum('depreciation', id)) as [number, number];
    return asset?.cat === cat && cost === asset.cost && isBetween(accum - asset.openAccum, posted);
  });
  const isSame = !category || (category.assetAcc === assetAcc && category.accAcc === accAcc);
  if (!isTrue || !isSame || ![assetAcc, accAcc].every((account) => isLeft(account, booksAfter)))
    fail(
      'تغيّرت أصول الفئة أو حساباتها في الوقت نفسه. حوّلها من جديد',
      'The assets of the category or its accounts have changed at the same moment. Convert it again',
    );
};

/** The assets of a category stay on its accounts, until each gets its own below new headers. */
export const checkAssetCategory: Check = ({ list, before, after }, { booksBefore, booksAfter }) => {
  if (list !== 'assetCats' || !before || !after || !booksBefore.sum('references', joined(list, String(after['id'])))) return;
  const isOther = (field: string): boolean =>
    before[field] !== after[field] && booksAfter.find('accounts', String(after[field]))?.postable !== false;
  if (['assetAcc', 'accAcc'].some(isOther)) fail(...ASSETS_STAY);
};
