import { S } from '../../../kernel/state.ts';
import { accumDep, depMap } from '../../../ledger/assets/assets.ts';
import { balMap, signed } from '../../../ledger/balances/balances.ts';
import { parted } from '../../../ledger/books.ts';
import { assetCat } from '../../../ledger/lookups.ts';
import { r2, sum } from '../../../ledger/money.ts';
import { accumulatedHeader } from '../../../ledger/posting/asset-accounts.ts';
import { accCat } from '../../../shell/accounts/account-categories.ts';
import { ACCUMULATED, isSimilar, namesOf, plainName } from './account-words.ts';

/** Finds the accounts here that hold the categories of an imported register of fixed assets. */

interface AssetAccount {
  code: string;
  /** The cost or depreciation in the books of which the register has no assets. */
  left: number;
  isDepreciation: boolean;
  names: readonly string[];
}

export interface RegisteredAsset {
  /** An existing category, or the name of a new one. */
  cat: string;
  cost: number;
  accum: number;
}

/** The accounts of fixed assets. Those below the header of a category count for the header. */
export function assetAccounts(): AssetAccount[] {
  const categories = new Set(S.assetCats.flatMap(({ assetAcc, accAcc }) => [assetAcc, accAcc]));
  const [balances, posted] = [balMap(), depMap()];
  const assets = S.assets.filter(({ status }) => status === 'active');
  const registered = (code: string): number =>
    sum(assets, (asset) => {
      const { assetAcc, accAcc } = assetCat(asset.cat) ?? {};
      return assetAcc === code ? asset.cost : accAcc === code ? -accumDep(asset, undefined, posted) : 0;
    });
  const depreciation = accumulatedHeader();
  return S.accounts.flatMap((account) => {
    const { code, parent, active, postable, former = [] } = account;
    if (!active || accCat(code) !== 'fix' || !(postable || categories.has(code)) || categories.has(parent ?? '')) return [];
    const names = [...namesOf(account), ...former.map((key) => plainName(parted(key)[1] ?? ''))];
    const balance = r2(signed(code, balances.get(code)) - registered(code));
    return {
      code,
      left: Math.abs(balance),
      isDepreciation: balance ? balance < 0 : parent === depreciation || names.some((name) => ACCUMULATED.test(name)),
      names: names.map((name) => name.replace(ACCUMULATED, '')),
    };
  });
}

/**
 * The account of each category. The same balance tells it, unless it is round; then the name, and at last a round balance. One
 * account may hold all categories that are left.
 */
export function accountsOf(assets: readonly RegisteredAsset[], kind: 'cost' | 'accum'): Map<string, string> {
  const accounts = assetAccounts().filter(({ isDepreciation }) => isDepreciation === (kind === 'accum'));
  const amounts = new Map<string, number>();
  for (const asset of assets) amounts.set(asset.cat, r2((amounts.get(asset.cat) ?? 0) + asset[kind]));
  const found = new Map<string, string>();
  const find = (fits: (account: AssetAccount, category: string, amount: number) => boolean, mayShare = false): void => {
    const taken = new Set(found.values());
    const free = accounts.filter(({ code }) => !taken.has(code));
    const fitting = [...amounts].flatMap(([category, amount]) => {
      const [account, another] = found.has(category) ? [] : free.filter((account) => fits(account, category, amount));
      return account && !another ? [[category, account.code] as const] : [];
    });
    for (const [category, code] of fitting)
      if (mayShare || fitting.filter(([, other]) => other === code).length === 1) found.set(category, code);
  };
  const isCalled = ({ names }: AssetAccount, category: string): boolean =>
    namesOf(assetCat(category) ?? { ar: category, en: '' }).some((name) => isSimilar(names, name));
  find(({ left }, _, amount) => amount % 100 !== 0 && left === amount);
  find((account, category) => !!account.left && isCalled(account, category));
  find(({ left }, _, amount) => !!amount && left === amount);
  const rest = sum([...amounts], ([category, amount]) => (found.has(category) ? 0 : amount));
  find(({ left }) => !!left && left === rest, true);
  find(isCalled);
  return found;
}
