import { atomic, keep } from '../../kernel/atomic.ts';
import { operation } from '../../kernel/operation.ts';
import { uid } from '../../kernel/random.ts';
import { S } from '../../kernel/state.ts';
import { fail, L, nm } from '../../kernel/texts.ts';
import { audit } from '../audit.ts';
import { periodCount } from '../balances/period-count.ts';
import { isMonth, ymAdd, ymOf } from '../dates.ts';
import { acc, asset, assetCat, bill, entry, isAbove, openBooks } from '../lookups.ts';
import { r2, sum } from '../money.ts';
import { nextNo } from '../numbers.ts';
import { accumulatedHeader, faDropAccounts, faEnsure } from '../posting/asset-accounts.ts';
import { additionLines } from '../posting/asset-entry.ts';
import { isTrialBalance } from '../posting/imported-balances.ts';
import { cancelDate, checkDate, checkDay, postEntry, reverseEntry } from '../posting/posting.ts';
import type { FixedAsset, JournalEntry } from '../records.ts';
import { tax } from '../taxes.ts';

/** The register of fixed assets. An asset's depreciation is the sum over the posted runs and not stored on the asset. */

/** An asset of the first half of a month depreciates from that month on, any other from the next. */
export const defaultDepStart = (date: string): string => (date.slice(8, 10) <= '15' ? ymOf(date) : ymAdd(ymOf(date), 1));

/** Posted depreciation by asset, without opening amounts: one walk over the runs, up to a month when one is given. */
export function depMap(toYm?: string): Map<string, number> {
  const map = new Map<string, number>();
  for (const run of S.depRuns) {
    if (run.status !== 'posted' || (toYm && run.period > toYm)) continue;
    for (const line of run.lines) map.set(line.asset, (map.get(line.asset) ?? 0) + line.amt);
  }
  return map;
}

/** Accumulated depreciation, including the opening amount. For many assets, build the map once and pass it. */
export const accumDep = (a: FixedAsset, toYm?: string, posted = depMap(toYm)): number =>
  r2((a.openAccum || 0) + (posted.get(a.id) ?? 0));

const wholeMonths = (life: unknown): number => Math.max(1, Math.round(Number(life) || 0));

export type AssetFields = Partial<FixedAsset> & Pick<FixedAsset, 'ar' | 'en' | 'cat' | 'date' | 'cost'>;

/** Adds an asset to the register. The caller posts its cost. */
export const createAssetRecord = operation('createAssetRecord', (fields: AssetFields): FixedAsset => {
  const a: FixedAsset = {
    id: uid(),
    code: nextNo('fa'),
    status: 'active',
    salvage: 0,
    openAccum: 0,
    location: '',
    serial: '',
    ...fields,
    life: wholeMonths(fields.life),
    depStart: fields.depStart || defaultDepStart(fields.date),
  };
  a.cost = r2(a.cost);
  a.salvage = r2(a.salvage || 0);
  keep(S.assets).push(a);
  audit('create', 'asset', a.code);
  return a;
});

export interface NewAsset {
  id?: string;
  ar: string;
  en: string;
  cat: string;
  date: string;
  cost: number;
  salvage?: number;
  life: number;
  depMethod?: FixedAsset['depMethod'];
  depStart?: string;
  proj?: string;
  location?: string;
  serial?: string;
  custodian?: string;
  funding: 'cash' | 'opening' | 'none';
  /** The cash or bank account that pays. */
  method?: string;
  withVat?: boolean;
  openAccum?: number;
  /** Whether the earlier program has it, and so its trial balance. When nobody has said so, the cost that is left there tells. */
  listed?: boolean;
}

function checkName({ ar, en }: { ar?: string; en?: string }): void {
  if (!ar && !en) fail('أدخل اسم الأصل', 'Enter the asset name');
}

function checkLife(months: number | undefined): void {
  if (!(Number(months) >= 1)) fail('العمر الإنتاجي بالأشهر مطلوب', 'Useful life in months is required');
}

const checkSalvage = (salvage: number, cost: number): void => {
  if (!(salvage >= 0 && salvage < cost))
    fail('القيمة التخريدية يجب أن تكون أقل من التكلفة', 'Salvage value must be lower than cost');
};

/** Refuses an invalid month, which would block the depreciation of all assets. */
function checkStart(month: string | undefined): void {
  if (month && !isMonth(month))
    fail('اكتب شهر بداية الإهلاك هكذا: 2026-07', 'Enter the month in which depreciation starts like this: 2026-07');
}

/** The trial balances of a day or later. One that awaits its approval will bring its balances, too. */
const trialsSince = (date: string): readonly JournalEntry[] =>
  S.entries.filter((entry) => date <= entry.date && isTrialBalance(entry.pending ? { ...entry, status: 'posted' } : entry));

/**
 * Whether an asset replaces a deleted one with its name or cost that was registered before the trial balance. That had left out the
 * cost, so the new asset posts it again.
 */
export function bringsBack({ ar, en, date, cost }: Pick<NewAsset, 'ar' | 'en' | 'date' | 'cost'>): boolean {
  const isAlike = (a: FixedAsset): boolean => a.cost === r2(cost) || (a.ar || a.en) === (ar || en);
  const alike = S.assets.filter((a) => a.funding === 'opening' && !a.unlisted && a.je && isAlike(a));
  const last = alike.some(({ status }) => status === 'cancelled') && trialsSince(date).at(-1);
  if (!last) return false;
  const since = new Set(S.entries.slice(S.entries.indexOf(last)).map(({ id }) => id));
  const isSince = (id = ''): boolean => since.has(id);
  const deleted = alike.filter(({ je }) => !isSince(je) && isSince(entry(je)?.reversedBy));
  const back = alike.filter(({ je, status }) => isSince(je) && status !== 'cancelled');
  return deleted.length > back.length;
}

/**
 * The cost of fixed assets that trial balances of a day or later have brought, without that of registered assets. Undefined when
 * none has come, or it has left them out.
 */
export function costLeft(date: string): number | undefined {
  const isBelow = (header: string | undefined, code: string): boolean =>
    !!header && isAbove(header, code, (own) => acc(own)?.parent ?? undefined);
  const [fixed, accumulated] = [acc(S.assetCats[0]?.assetAcc)?.parent ?? undefined, accumulatedHeader()];
  const trials = trialsSince(date);
  const costs = trials.flatMap(({ lines }) =>
    lines.filter(({ acc: code }) => isBelow(fixed, code) && !isBelow(accumulated, code)),
  );
  // It brings nothing for assets that were registered before.
  const last = trials.at(-1);
  const isOwned = ({ src }: Readonly<JournalEntry>): boolean => src?.t === 'asset' && asset(src.id)?.funding === 'opening';
  if (!last || !(costs.length || S.entries.slice(0, S.entries.indexOf(last)).some(isOwned))) return undefined;
  const taken = S.assets.filter(({ funding, je }) => funding === 'opening' && !je);
  return r2(sum(costs, ({ dr, cr }) => dr - cr) - sum(taken, ({ cost }) => cost));
}

/** Registers an asset without a supplier bill, and posts its cost according to its funding. */
export const addAsset = operation('addAsset', (o: NewAsset): FixedAsset => {
  if (!assetCat(o.cat)) fail('اختر فئة الأصل', 'Choose an asset category');
  checkName(o);
  const left = o.funding === 'opening' && !bringsBack(o) ? costLeft(o.date) : undefined;
  // Costs may have been rounded in one of the two.
  const isListed = o.listed ?? (left === undefined || left > o.cost / 2);
  const isBrought = left !== undefined && isListed;
  // What came with a trial balance posts nothing, so it may have been bought in the locked period.
  if (isBrought) checkDay(o.date);
  else checkDate(o.date);
  const cost = r2(o.cost);
  if (!(cost > 0)) fail('التكلفة يجب أن تكون أكبر من صفر', 'Cost must be greater than zero');
  const salvage = r2(o.salvage || 0);
  checkSalvage(salvage, cost);
  checkLife(o.life);
  checkStart(o.depStart);
  const openAccum = r2(o.openAccum || 0);
  if (openAccum && o.funding !== 'opening')
    fail('مجمع الإهلاك الافتتاحي متاح فقط مع الرصيد الافتتاحي', 'Opening accumulated depreciation is only for opening balances');
  if (!(openAccum >= 0 && openAccum <= r2(cost - salvage)))
    fail('مجمع الإهلاك الافتتاحي غير منطقي', 'Opening accumulated depreciation is out of range');
  // Nothing else tells how many months the opening depreciation covers.
  if (openAccum && !o.depStart)
    fail(
      'أدخل في «بداية الإهلاك» أول شهر لا يشمله مجمع الإهلاك الافتتاحي',
      'In "Depreciation starts", enter the first month that the opening depreciation does not include',
    );

  return atomic(() => {
    const a = createAssetRecord({
      ...(o.id && { id: o.id }),
      ar: o.ar,
      en: o.en,
      cat: o.cat,
      date: o.date,
      life: o.life,
      ...(o.depMethod && { depMethod: o.depMethod }),
      depStart: o.depStart || '',
      cost,
      salvage,
      openAccum,
      funding: o.funding,
      ...(o.funding === 'opening' && !isListed && { unlisted: true }),
      proj: o.proj || '',
      location: o.location || '',
      serial: o.serial || '',
      custodian: o.custodian || '',
    });
    faEnsure(a);
    if (isBrought || o.funding === 'none') return a;
    if (o.funding === 'cash') {
      if (!acc(o.method)?.cash) fail('اختر حساب الدفع', 'Choose the paying account');
      const vat = o.withVat ? r2((cost * tax('S').rate) / 100) : 0;
      Object.assign(keep(a), { method: o.method, ...(vat && { vat }) });
    }
    const memo = `${L('إضافة أصل ثابت ', 'Asset addition ')}${a.code} · ${nm(a)}`;
    const lines = additionLines(a, openBooks);
    keep(a).je = postEntry({ date: o.date, memo, ref: a.code, src: { t: 'asset', id: a.id }, lines }).id;
    return a;
  });
});

const depreciated = (a: FixedAsset): boolean => r2(accumDep(a) - (a.openAccum || 0)) > 0;

/** Whether postings already depend on how the asset depreciates. */
export const assetLocked = (a: FixedAsset): boolean => a.status === 'disposed' || isPosted(a) || depreciated(a);

/**
 * Whether salvage value, method and first month are fixed as well. Bills don't have these, so their assets get them until the first
 * depreciation.
 */
export const planLocked = (a: FixedAsset): boolean =>
  assetLocked(a) && (a.src?.t !== 'bill' || a.status === 'disposed' || depreciated(a));

export type AssetEdit = Partial<
  Pick<FixedAsset, 'ar' | 'en' | 'location' | 'serial' | 'proj' | 'custodian' | 'life' | 'salvage' | 'depStart' | 'depMethod'>
>;

export const updateAsset = operation('updateAsset', (id: string, o: AssetEdit): FixedAsset => {
  const a = asset(id);
  if (!a) fail('الأصل غير موجود', 'Asset not found');
  if (a.status === 'cancelled') fail('الأصل ملغى', 'The asset is cancelled');
  checkName(o);
  const free = !assetLocked(a);
  const salvage = r2(o.salvage || 0);
  const isOpen = !planLocked(a);
  if (free) checkLife(o.life);
  if (isOpen) {
    checkSalvage(salvage, a.cost);
    checkStart(o.depStart);
  }
  Object.assign(keep(a), {
    ar: o.ar ?? '',
    en: o.en ?? '',
    location: o.location ?? '',
    serial: o.serial ?? '',
    proj: o.proj ?? '',
    custodian: o.custodian ?? '',
    ...(free && { life: wholeMonths(o.life) }),
    ...(isOpen && { salvage, depStart: o.depStart || a.depStart }),
    ...(isOpen && o.depMethod && { depMethod: o.depMethod }),
  });
  if (a.assetAcc || a.accAcc) faEnsure(a);
  audit('edit', 'asset', a.code);
  return a;
});

/** Whether the cost of an asset is in the ledger, by an entry of its own or by that of a bill. */
const isPosted = (a: FixedAsset): boolean => !!a.je || a.src?.t === 'bill';

/**
 * Removes an asset from the register, and its own accounts from the chart. One with an entry stays as cancelled, since it
 * counts up to the date of the reversal.
 */
export function dropAsset(a: FixedAsset): void {
  faDropAccounts(a);
  if (!isPosted(a)) {
    keep(S.assets).splice(S.assets.indexOf(a), 1);
    return;
  }
  const record = keep(a);
  record.status = 'cancelled';
  for (const account of ['assetAcc', 'accAcc'] as const) if (!acc(record[account])) delete record[account];
}

/** Whether an asset was in the register at the end of a date. */
export const isRegistered = (a: FixedAsset, to: string): boolean =>
  a.status === 'cancelled' ? periodCount({ je: a.je ?? bill(a.src?.id)?.je, date: a.date }, { from: '', to }) > 0 : a.date <= to;

export const deleteAsset = operation('deleteAsset', (id: string): void => {
  const a = asset(id);
  if (!a) return;
  if (a.src?.t === 'bill')
    fail(
      'هذا الأصل مسجّل من فاتورة مورد. ألغِ الفاتورة لإلغائه',
      'This asset came from a supplier bill. Cancel the bill to remove it',
    );
  if (a.status !== 'active' || depreciated(a))
    fail('لا يمكن حذف أصل عليه إهلاك أو تم استبعاده', 'Cannot delete an asset with depreciation or a disposal');
  if (a.je)
    reverseEntry(
      a.je,
      cancelDate({ date: a.date, opening: a.funding === 'opening' }),
      L('إلغاء إضافة الأصل ', 'Cancel asset addition ') + a.code,
    );
  dropAsset(a);
  audit('delete', 'asset', a.code);
});
