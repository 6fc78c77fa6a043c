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
import type { JournalEntry, LineInput } from './records.ts';

/** How far the register may differ from the books; the difference stays on the old account. */
const TOLERANCE = 0.05;

/** Moves a category from one pair of accounts to a pair for each asset, by one entry. */
export const faConvertCat = operation(
  'faConvertCat',
  (id: string, date: string = todayISO()): { e: JournalEntry | undefined; n: number } => {
    const cat = assetCat(id);
    if (!cat) fail('الفئة غير موجودة', 'Category not found');
    if (faCatSub(cat)) fail('الفئة مضبوطة على حساب لكل أصل من قبل', 'The category already uses one account per asset');
    checkDate(date);
    const posted = depMap();
    const assets = S.assets.filter((one) => one.cat === id && one.status === 'active');
    const cost = sum(assets, (one) => one.cost);
    const accum = sum(assets, (one) => accumDep(one, undefined, posted));
    const map = balMap({ to: date });
    const debit = (code: string): number => r2((map.get(code)?.dr ?? 0) - (map.get(code)?.cr ?? 0));
    const { assetAcc, accAcc } = cat;
    const apart = (one: number, other: number): boolean => r2(Math.abs(one - other)) > TOLERANCE;
    if (apart(debit(assetAcc), cost)) {
      const account = `${accLabel(assetAcc)} (${fmt(debit(assetAcc))})`;
      fail(
        `رصيد حساب ${account} لا يساوي تكلفة أصول الفئة النشطة (${fmt(cost)}). سوِّ الفرق أولاً`,
        `The balance of ${account} does not equal the cost of the category's active assets (${fmt(cost)}). Clear the difference first`,
      );
    }
    if (apart(-debit(accAcc), accum)) {
      const account = `${accLabel(accAcc)} (${fmt(-debit(accAcc))})`;
      fail(
        `رصيد حساب ${account} لا يساوي مجمع إهلاك أصول الفئة (${fmt(accum)}). سوِّ الفرق أولاً`,
        `The balance of ${account} does not equal the category's accumulated depreciation (${fmt(accum)}). Clear the difference first`,
      );
    }
    return atomic(() => {
      const ar = cat.ar || cat.code;
      const en = cat.en || ar;
      const header = { postable: false, faCat: cat.code };
      Object.assign(keep(cat), {
        assetAcc: openAssetAccount(acc(assetAcc)?.parent, '1', { ar, en, ...header }),
        accAcc: openAssetAccount(acc(accAcc)?.parent, '1', { ar: ACCUM_AR + ar, en: ACCUM_EN + en, ...header }),
        perAsset: true,
      });
      const lines: LineInput[] = assets.flatMap((one) => {
        const own = faEnsure(one);
        return [
          { acc: own.asset, dr: one.cost, proj: one.proj },
          { acc: own.accum, cr: accumDep(one, undefined, posted) },
        ];
      });
      lines.push({ acc: assetAcc, cr: cost }, { acc: accAcc, dr: accum });
      const memo = L(
        `تحويل فئة الأصول ${cat.code} إلى حساب لكل أصل`,
        `Moving asset category ${cat.code} to one account per asset`,
      );
      const e = cost ? postEntry({ date, memo, ref: cat.code, src: { t: 'faconv', id }, lines }) : undefined;
      for (const account of [acc(assetAcc), acc(accAcc)])
        if (account)
          Object.assign(keep(account), {
            active: false,
            ar: `${account.ar} (قبل التحويل)`,
            en: `${account.en} (before conversion)`,
          });
      audit('convert', 'asset category', cat.code);
      return { e, n: assets.length };
    });
  },
);
