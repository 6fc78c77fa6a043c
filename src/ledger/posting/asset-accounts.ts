import { keep } from '../../kernel/atomic.ts';
import { operation } from '../../kernel/operation.ts';
import { S } from '../../kernel/state.ts';
import { audit } from '../audit.ts';
import type { Books } from '../books.ts';
import { acc, assetCat, openBooks } from '../lookups.ts';
import { isCounted } from '../numbers.ts';
import type { Account, AssetCategory, CompanyData, FixedAsset } from '../records.ts';

/**
 * The accounts that carry fixed assets. A category either keeps all its assets on one pair of accounts
 * (cost and accumulated depreciation) or gives every asset a pair of its own below these two.
 */

export const ACCUM_AR = 'مجمع إهلاك ';
export const ACCUM_EN = 'Acc. dep. - ';
export const EXPENSE_AR = 'مصروف إهلاك ';
export const EXPENSE_EN = 'Depreciation - ';

/** A free code for a new account below `parent`, with as many digits as its siblings. */
export function faNextCode(d: CompanyData, parent: string): string {
  const suffixes = d.accounts
    .filter(({ code, parent: above }) => above === parent && code.startsWith(parent))
    .map((account) => account.code.slice(parent.length))
    .filter(isCounted);
  let width = suffixes[0] === undefined ? 2 : Math.max(1, suffixes[0].length);
  let n = suffixes.reduce((largest, suffix) => Math.max(largest, Number(suffix)), 0) + 1;
  if (String(n).length > width) width = Math.max(2, width + 1);
  const taken = new Set(d.accounts.map((account) => account.code));
  const code = (): string => parent + String(n).padStart(width, '0');
  while (taken.has(code())) n++;
  return code();
}

/** Opens an account of the register below `parent`; `root` heads its code when there is no parent. */
export function openAssetAccount(
  parent: string | null | undefined,
  root: string,
  fields: Pick<Account, 'ar' | 'en' | 'postable'> & Partial<Account>,
): string {
  const code = faNextCode(S, parent || root);
  keep(S.accounts).push({ code, parent: parent || null, type: 'asset', active: true, role: null, ...fields });
  return code;
}

/** Opens the accounts that are missing on a category that is being saved. */
export const faCatAccounts = operation('faCatAccounts', <T extends Partial<AssetCategory>>(cat: T): T => {
  const ar = cat.ar || cat.en || cat.code || '';
  const en = cat.en || cat.ar || cat.code || '';
  const open = (parent: string | null | undefined, root: string, fields: Parameters<typeof openAssetAccount>[2]): string => {
    const code = openAssetAccount(parent, root, { ...fields, faCat: cat.code });
    audit('create', 'account', code);
    return code;
  };
  const postable = !cat.perAsset;
  const fixed = acc('12')?.code;
  cat.assetAcc ||= open(fixed, '1', { ar, en, postable });
  cat.accAcc ||= open(acc('129')?.code ?? fixed, '1', { ar: ACCUM_AR + ar, en: ACCUM_EN + en, postable });
  cat.expAcc ||= open(S.accounts.find((account) => account.role === 'dep_exp')?.parent ?? acc('52')?.code, '5', {
    type: 'expense',
    ar: EXPENSE_AR + ar,
    en: EXPENSE_EN + en,
    postable: true,
  });
  return cat;
});

/** Whether an account is in use, so that it can neither become a header nor be deleted. */
export const faAccUsed = (code: string | undefined): boolean =>
  !!code &&
  (S.accounts.some((account) => account.parent === code && !account.fa) ||
    S.bills.some((bill) => bill.status === 'draft' && bill.lines.some((line) => line.acc === code && !line.asset)) ||
    S.entries.some((entry) => entry.lines.some((line) => line.acc === code)));

/**
 * Whether every asset of the category has its own pair of accounts. This is also the default for a category
 * whose accounts are unused and not shared with another one.
 */
export const faCatSub = operation('faCatSub', (cat: Readonly<AssetCategory> | undefined): boolean => {
  if (!cat) return false;
  const cost = acc(cat.assetAcc);
  if (cat.perAsset && cost && !cost.postable) return true;
  if (cat.perAsset === false) return false;
  const accum = acc(cat.accAcc);
  if (!cost || !accum) return false;
  const shared = S.assetCats.some(
    (category) =>
      category.id !== cat.id && [category.assetAcc, category.accAcc].some((code) => code === cost.code || code === accum.code),
  );
  return !shared && !faAccUsed(cost.code) && !faAccUsed(accum.code);
});

/** Turns the category's accounts into headers, under which all its assets get their own. */
function headAccounts(cat: Readonly<AssetCategory>): void {
  const accounts = [acc(cat.assetAcc), acc(cat.accAcc)].filter((account) => account?.postable);
  if (!cat.perAsset) keep(cat).perAsset = true;
  if (!accounts.length) return;
  for (const account of accounts) if (account) keep(account).postable = false;
  faEnsureAll(cat.id);
}

/** The accounts that carry the asset's cost and accumulated depreciation; its own are opened or renamed. */
export const faEnsure = operation('faEnsure', (a: FixedAsset): { asset: string; accum: string } => {
  const cat = assetCat(a.cat);
  if (!cat || !faCatSub(cat)) return { asset: cat?.assetAcc ?? '', accum: cat?.accAcc ?? '' };
  headAccounts(cat);
  const ar = `${a.ar || a.en || a.code} · ${a.code}`;
  const en = `${a.en || a.ar || a.code} · ${a.code}`;
  const own = (code: string | undefined, header: string, names: { ar: string; en: string }): string => {
    const found = acc(code);
    if (!found) return openAssetAccount(header, '1', { ...names, postable: true, fa: a.id });
    Object.assign(keep(found), names);
    return found.code;
  };
  const asset = own(a.assetAcc, cat.assetAcc, { ar, en });
  const accum = own(a.accAcc, cat.accAcc, { ar: ACCUM_AR + ar, en: ACCUM_EN + en });
  Object.assign(keep(a), { assetAcc: asset, accAcc: accum });
  return { asset, accum };
});

/** Opens the own accounts of a category's active assets that have none yet, if the category has such accounts. */
export function faEnsureAll(cat: string): void {
  for (const asset of S.assets) if (asset.cat === cat && asset.status === 'active' && !asset.assetAcc) faEnsure(asset);
}

/** The accounts that carry an asset's cost and its accumulated depreciation. */
export const faAssetAcc = (a: Readonly<FixedAsset>, books: Books = openBooks): string =>
  a.assetAcc || books.find('assetCats', a.cat)?.assetAcc || '';
export const faAccumAcc = (a: Readonly<FixedAsset>, books: Books = openBooks): string =>
  a.accAcc || books.find('assetCats', a.cat)?.accAcc || '';

/** The header of the accounts for accumulated depreciation, when it has no others below it. */
export function accumulatedHeader(): string | undefined {
  const [category] = S.assetCats;
  const header = acc(category?.accAcc)?.parent;
  return header && header !== acc(category?.assetAcc)?.parent ? header : undefined;
}

/** Deletes the asset's own accounts. Accounts with postings are deactivated instead. */
export const faDropAccounts = operation('faDropAccounts', (a: FixedAsset): void => {
  for (const own of S.accounts.filter((account) => account.fa === a.id)) {
    if (faAccUsed(own.code)) keep(own).active = false;
    else keep(S.accounts).splice(S.accounts.indexOf(own), 1);
  }
});

export const ASSETS_STAY = [
  'لا يمكن تغيير حسابات فئة عليها أصول',
  'The accounts of a category that has assets cannot be changed',
] as const;
