/*
 * Converts an asset category from two shared accounts to a pair for each active asset. The
 * balances of the shared accounts must first agree with the register up to the given date. Then
 * the category receives two new headers and its assets their accounts, and one entry moves cost
 * and accumulated depreciation there. The old codes are needed until the end, although the
 * category itself loses them halfway.
 */
import { atomic, keep } from '../kernel/atomic.ts';
import { operation } from '../kernel/operation.ts';
import { S } from '../kernel/state.ts';
import { fail, L } from '../kernel/texts.ts';
import { ACCUM_AR, ACCUM_EN, faCatSub, faEnsure, openAssetAccount } from './asset-accounts.ts';
import { accumDep, depMap } from './assets.ts';
import { audit } from './audit.ts';
import { balMap } from './balances.ts';
import { todayISO } from './dates.ts';
import { acc, accLabel, assetCat } from './lookups.ts';
import { fmt, r2, sum } from './money.ts';
import { checkDate, postEntry } from './posting.ts';
import type { AssetCategory, FixedAsset, JournalEntry, LineInput } from './records.ts';

/** How far the register may differ from the books; the difference stays on the old account. */
const TOLERANCE = 0.05;

/** Refuses unless the category's two accounts hold what the register says. */
function checkBalances(cat: AssetCategory, date: string, cost: number, accum: number): void {
  const map = balMap({ to: date });
  // An account that isn't in the map counts as 0, so a category without balances can still match
  // an empty register.
  const debit = (code: string): number => r2((map.get(code)?.dr ?? 0) - (map.get(code)?.cr ?? 0));
  const check = (code: string, balance: number, register: number, ar: string, en: string): void => {
    // A gap of exactly the tolerance passes: 1000.05 in the books against 1000 in the register is
    // accepted, 1000.10 is refused.
    if (r2(Math.abs(balance - register)) <= TOLERANCE) return;
    const account = `${accLabel(code)} (${fmt(balance)})`;
    fail(
      `رصيد حساب ${account} لا يساوي ${ar} (${fmt(register)}). سوِّ الفرق أولاً`,
      `The balance of ${account} does not equal ${en} (${fmt(register)}). Clear the difference first`,
    );
  };
  check(cat.assetAcc, debit(cat.assetAcc), cost, 'تكلفة أصول الفئة النشطة', "the cost of the category's active assets");
  // Accumulated depreciation stands on the credit side, so its debit balance is negative. The sign
  // is turned to compare it with the positive sum of the register.
  check(cat.accAcc, -debit(cat.accAcc), accum, 'مجمع إهلاك أصول الفئة', "the category's accumulated depreciation");
}

/** Opens the headers and every asset's accounts; gives the lines that move the balances there. */
function moveAssets(cat: AssetCategory, assets: readonly FixedAsset[], accumOf: (a: FixedAsset) => number): LineInput[] {
  const ar = cat.ar || cat.code;
  const en = cat.en || ar;
  const header = { postable: false, faCat: cat.code };
  // The parents of the old accounts are looked up while the new values are built, before
  // `Object.assign` overwrites both codes.
  Object.assign(keep(cat), {
    assetAcc: openAssetAccount(acc(cat.assetAcc)?.parent, '1', { ar, en, ...header }),
    accAcc: openAssetAccount(acc(cat.accAcc)?.parent, '1', { ar: ACCUM_AR + ar, en: ACCUM_EN + en, ...header }),
    perAsset: true,
  });
  return assets.flatMap((one) => {
    // Runs after the category has taken over its new headers.
    const own = faEnsure(one);
    return [
      { acc: own.asset, dr: one.cost, proj: one.proj },
      { acc: own.accum, cr: accumOf(one) },
    ];
  });
}

/** Moves a category from one pair of accounts to a pair for each asset, by one entry. */
export const faConvertCat = operation(
  'faConvertCat',
  (id: string, date: string = todayISO()): { e: JournalEntry | undefined; n: number } =>
    atomic(() => {
      const cat = assetCat(id);
      if (!cat) fail('الفئة غير موجودة', 'Category not found');
      if (faCatSub(cat)) fail('الفئة مضبوطة على حساب لكل أصل من قبل', 'The category already uses one account per asset');
      checkDate(date);
      // Read once and handed to `accumDep` for each asset, so that the check and the entry rest on
      // the same depreciation.
      const posted = depMap();
      const accumOf = (a: FixedAsset): number => accumDep(a, undefined, posted);
      // Assets with another status are left out of the sums as well as of the move.
      const assets = S.assets.filter((one) => one.cat === id && one.status === 'active');
      const cost = sum(assets, (one) => one.cost);
      const accum = sum(assets, accumOf);
      checkBalances(cat, date, cost, accum);
      // Must be read before `moveAssets`, which replaces both codes in the category.
      const { assetAcc, accAcc } = cat;
      // The lines balance: an asset with a cost of 1000 and 300 of depreciation gets 1000 debit
      // and 300 credit, and the old accounts get 1000 credit and 300 debit.
      const lines = [...moveAssets(cat, assets, accumOf), { acc: assetAcc, cr: cost }, { acc: accAcc, dr: accum }];
      const memo = L(
        `تحويل فئة الأصول ${cat.code} إلى حساب لكل أصل`,
        `Moving asset category ${cat.code} to one account per asset`,
      );
      const e = cost ? postEntry({ date, memo, ref: cat.code, src: { t: 'faconv', id }, lines }) : undefined;
      for (const old of [acc(assetAcc), acc(accAcc)])
        if (old) Object.assign(keep(old), { active: false, ar: `${old.ar} (قبل التحويل)`, en: `${old.en} (before conversion)` });
      audit('convert', 'asset category', cat.code);
      return { e, n: assets.length };
    }),
);
