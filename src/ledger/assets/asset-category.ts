/*
 * Converts an asset category from two shared accounts to a pair for each active asset. Cost and
 * accumulated depreciation of these assets are collected once; the same lines serve the check
 * against the books, the entry and the stored conversion. The category must change its accounts
 * after the check and before the old ones are closed, because closing looks for categories that
 * still use them.
 */
import { atomic, keep } from '../../kernel/atomic.ts';
import { operation } from '../../kernel/operation.ts';
import { uid } from '../../kernel/random.ts';
import { S } from '../../kernel/state.ts';
import { fail, L } from '../../kernel/texts.ts';
import { audit } from '../audit.ts';
import { balMap } from '../balances/balances.ts';
import type { JournalPeriod } from '../balances/journal.ts';
import { todayISO } from '../dates.ts';
import { acc, accLabel, assetCat, openBooks } from '../lookups.ts';
import { fmt, r2, sum } from '../money.ts';
import { ACCUM_AR, ACCUM_EN, faCatSub, faEnsureAll, openAssetAccount } from '../posting/asset-accounts.ts';
import { conversionLines } from '../posting/asset-entry.ts';
import { checkDate, postEntry } from '../posting/posting.ts';
import type { AssetCategory, CategoryConversion, JournalEntry } from '../records.ts';
import { accumDep, depMap } from './assets.ts';

/** Tolerated difference between the register and the books. It stays on the old account. */
export const REGISTER_TOLERANCE = 0.05;

/**
 * Refuses if the balances of the category's two accounts differ from the register. Later entries count as well: their amounts
 * would stay behind.
 */
function checkBalances(cat: AssetCategory, period: JournalPeriod, cost: number, accum: number): void {
  const map = balMap(period);
  // Debit less credit; an account without movements in the period counts as 0.
  const debit = (code: string): number => r2((map.get(code)?.dr ?? 0) - (map.get(code)?.cr ?? 0));
  const check = (code: string, balance: number, register: number, ar: string, en: string): void => {
    if (r2(Math.abs(balance - register)) <= REGISTER_TOLERANCE) return;
    const account = `${accLabel(code)} (${fmt(balance)})`;
    fail(
      `رصيد حساب ${account} لا يساوي ${ar} (${fmt(register)}). سوِّ الفرق أولاً`,
      `The balance of ${account} does not equal ${en} (${fmt(register)}). Clear the difference first`,
    );
  };
  check(cat.assetAcc, debit(cat.assetAcc), cost, 'تكلفة أصول الفئة النشطة', "the cost of the category's active assets");
  // The balance of this account is normally a credit, so its sign is turned: -300 in debit terms
  // matches 300 in the register.
  check(cat.accAcc, -debit(cat.accAcc), accum, 'مجمع إهلاك أصول الفئة', "the category's accumulated depreciation");
}

/** Opens the two headers of the category, and accounts of their own below them for its assets. */
function openAccounts(cat: Readonly<AssetCategory>): void {
  // A category without an Arabic name goes by its code, and one without an English name by the
  // Arabic one or the code.
  const ar = cat.ar || cat.code;
  const en = cat.en || ar;
  const header = { postable: false, faCat: cat.code };
  // Both new headers take the parent of the account they replace. It is looked up before
  // `Object.assign` overwrites the codes.
  Object.assign(keep(cat), {
    assetAcc: openAssetAccount(acc(cat.assetAcc)?.parent, '1', { ar, en, ...header }),
    accAcc: openAssetAccount(acc(cat.accAcc)?.parent, '1', { ar: ACCUM_AR + ar, en: ACCUM_EN + en, ...header }),
    perAsset: true,
  });
  // Comes last, when the category already points to its new headers.
  faEnsureAll(cat.id);
}

/** Closes an account whose assets have moved, unless another category uses it. */
function closeAccount(code: string): void {
  const account = acc(code);
  // The converted category has its new codes by now and doesn't count as a user of the old
  // account. Called before `openAccounts`, this would find that category and leave the account
  // open.
  if (!account || S.assetCats.some((cat) => [cat.assetAcc, cat.accAcc].includes(code))) return;
  const names = { ar: `${account.ar} (قبل التحويل)`, en: `${account.en} (before conversion)` };
  Object.assign(keep(account), names, { active: false, converted: true });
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
      const posted = depMap();
      const assets = S.assets.filter((asset) => asset.cat === id && asset.status === 'active');
      // Fixes the figures of each asset at this moment. `posted` is shared, so all lines rest on
      // the same depreciation.
      const lines = assets.map((asset) => ({ asset: asset.id, cost: asset.cost, accum: accumDep(asset, undefined, posted) }));
      // `openAccounts` overwrites both codes, but the conversion and the closing still need the
      // old ones.
      const { assetAcc, accAcc } = cat;
      // Checks the books up to the date, then without an end. If 200 is posted to the old account
      // after the date, the first check passes and the second refuses.
      for (const period of [{ to: date }, {}])
        checkBalances(
          cat,
          period,
          sum(lines, (line) => line.cost),
          sum(lines, (line) => line.accum),
        );

      openAccounts(cat);
      // Built before the entry, whose source refers to its id; `je` stays empty until the entry
      // exists.
      const conversion: CategoryConversion = { id: uid(), cat: id, date, assetAcc, accAcc, lines, je: '' };
      const memo = L(
        `تحويل فئة الأصول ${cat.code} إلى حساب لكل أصل`,
        `Moving asset category ${cat.code} to one account per asset`,
      );
      let e: JournalEntry | undefined;
      // Without active assets there is nothing to move: no entry and no conversion are stored, yet
      // the accounts are still replaced.
      if (assets.length) {
        const src = { t: 'faconv', id: conversion.id };
        e = postEntry({ date, memo, ref: cat.code, src, lines: conversionLines(conversion, openBooks) });
        // Stores a copy that knows its entry, so the two refer to each other.
        keep(S.conversions).push({ ...conversion, je: e.id });
      }
      // Follows the entry, since the conversion it is made from names both old accounts.
      closeAccount(assetAcc);
      closeAccount(accAcc);
      audit('convert', 'asset category', cat.code);
      return { e, n: assets.length };
    }),
);
