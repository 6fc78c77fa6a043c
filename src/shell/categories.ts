/*
 * Defines item categories and asset categories: their forms, their checks on saving, and the two
 * views that list them. A click on a row opens the form through `masterForm`, which works from the
 * descriptors placed in `MASTER`. Item categories only point to accounts, while saving or deleting
 * an asset category also opens, renames, reclassifies or removes accounts in the chart. An asset
 * category can besides be converted, through a dialog that asks for a date, so that each active
 * asset gets accounts of its own.
 */
import { keep } from '../kernel/atomic.ts';
import { html } from '../kernel/html.ts';
import { S } from '../kernel/state.ts';
import { fail, L, nm } from '../kernel/texts.ts';
import { ACCUM_AR, ACCUM_EN, EXPENSE_AR, EXPENSE_EN, faAccUsed, faCatAccounts } from '../ledger/asset-accounts.ts';
import { faConvertCat } from '../ledger/asset-category.ts';
import { todayISO } from '../ledger/dates.ts';
import { acc, accLabel, assetCat, inCodeOrder, itemCat, role } from '../ledger/lookups.ts';
import { sum } from '../ledger/money.ts';
import { openDate } from '../ledger/posting.ts';
import type { AccountType, AssetCategory, Item, ItemCategory } from '../ledger/records.ts';
import { catInUse, itemCatInUse } from '../ledger/references.ts';
import { stockMap } from '../ledger/stock.ts';
import { can } from '../tenancy/rights.ts';
import { M } from './cells.ts';
import { closeModal, openModal } from './dialog.ts';
import { fld, inp, type Option, v } from './fields.ts';
import { refresh } from './frame.ts';
import { guard } from './guard.ts';
import {
  activePill,
  codeCell,
  type Entered,
  F,
  firstRecord,
  MASTER,
  type MasterDescriptor,
  masterForm,
  masterKind,
  newButton,
} from './master.ts';
import { toast } from './messages.ts';
import { codeAndName, OPT } from './options.ts';
import { ACT, idOf, VIEWS, type ViewResult } from './registries.ts';
import { match, searchBox, tbl } from './tables.ts';

/**
 * Adds both kinds to the interface in `master.ts`, so that `MASTER.itemcat` and `MASTER.assetcat`
 * are typed with their own records. It has no effect at run time.
 */
declare module './master.ts' {
  interface MasterKinds {
    itemcat: MasterDescriptor<ItemCategory>;
    assetcat: MasterDescriptor<AssetCategory>;
  }
}

/**
 * Gives a function and not a list, so the accounts are read when the options are asked for. Cash
 * accounts are left out whatever their type; `accountsOf('expense', 'revenue')` offers accounts of
 * either type.
 */
const accountsOf =
  (...types: AccountType[]) =>
  (): Option[] =>
    OPT.accs((account) => types.includes(account.type) && !account.cash);

/** An item without a category belongs to the general one. */
const itemsOf = (category: string): Item[] => S.items.filter((item) => (item.cat || 'GEN') === category);

MASTER.itemcat = masterKind<ItemCategory>('itemcat', {
  coll: 'itemCats',
  one: ['تصنيف مخزون', 'item category'],
  newCode: () => '',
  // A function, so the accounts that hold these roles are looked up each time defaults are needed
  // and not once at loading.
  defaults: () => ({
    invAcc: role('inventory'),
    cogsAcc: role('cogs'),
    revAcc: role('sales_rev'),
    adjAcc: role('inv_adj'),
    active: true,
  }),
  inUse: itemCatInUse,
  wide: true,
  fields: () => [
    F('code', 'الرمز', 'Code', 'text', { ltr: true, req: true, ph: 'INS' }),
    F('ar', 'اسم التصنيف بالعربية', 'Name (Arabic)', 'text', { req: true }),
    F('en', 'الاسم بالإنجليزية', 'Name (English)', 'text', { ltr: true }),
    F('invAcc', 'حساب المخزون', 'Inventory account', 'sel', { opts: accountsOf('asset'), one: acc, req: true }),
    F('cogsAcc', 'حساب تكلفة المبيعات', 'Cost of sales account', 'sel', { opts: accountsOf('expense'), one: acc, req: true }),
    F('revAcc', 'حساب إيراد المبيعات', 'Sales revenue account', 'sel', { opts: accountsOf('revenue'), one: acc, req: true }),
    F('adjAcc', 'حساب فروقات الجرد', 'Stock adjustment account', 'sel', {
      opts: accountsOf('expense', 'revenue'),
      one: acc,
      req: true,
    }),
    F('active', 'نشط', 'Active', 'chk', { def: true }),
  ],
  validate(entered, id) {
    // Underscore and hyphen pass as well: `RAW_01` is accepted, while `A B`, an Arabic code or one
    // of 13 characters is refused.
    if (!/^[A-Za-z0-9_-]{1,12}$/.test(entered.code))
      fail('الرمز حروف لاتينية أو أرقام (حتى 12)', 'Code: latin letters or digits (up to 12)');
    const stored = itemCat(id);
    // The ids of the category's items, as a set because every stock movement may have to be tested
    // against it.
    const own = new Set(itemsOf(id).map((item) => item.id));
    // Movements post to the inventory account of the item's category. Changing it after the first
    // one would leave earlier stock value on the old account while later movements go to the new
    // one. The other three accounts stay free to change.
    if (stored && entered.invAcc !== stored.invAcc && S.moves.some((move) => own.has(move.item)))
      fail(
        'لا يمكن تغيير حساب المخزون لتصنيف عليه حركات مخزنية',
        'Cannot change the inventory account of a category with stock movements',
      );
  },
});

function itemCategoriesView(): ViewResult {
  // Worked out once for the whole table, not again for each category or item.
  const stock = stockMap();
  const rows = S.itemCats
    .filter((category) => match('itemcats', category.code, category.ar, category.en))
    .map((category) => {
      const items = itemsOf(category.id);
      // A new object for the table: the stored category does not gain the count and the value. An
      // item that `stock` does not know gives `undefined` here and does not raise.
      return { ...category, items: items.length, value: sum(items, (own) => stock.get(own.id)?.value) };
    });
  return {
    acts: newButton('itemcat', L('تصنيف جديد', 'New category')),
    body: html`
      <div class="toolbar">${searchBox('itemcats')}</div>
      ${tbl(
        [
          { h: L('الرمز', 'Code'), f: codeCell },
          { h: L('التصنيف', 'Category'), f: (row) => html`<b>${nm(row)}</b>` },
          { h: L('حساب المخزون', 'Inventory account'), f: (row) => accLabel(row.invAcc) },
          { h: L('تكلفة المبيعات', 'Cost of sales'), f: (row) => accLabel(row.cogsAcc) },
          { h: L('إيراد المبيعات', 'Sales revenue'), f: (row) => accLabel(row.revAcc) },
          { h: L('عدد الأصناف', 'Items'), n: true, f: (row) => row.items },
          { h: L('قيمة المخزون', 'Stock value'), n: true, f: (row) => M(row.value) },
          { h: L('الحالة', 'Status'), f: activePill },
        ],
        rows,
        {
          click: 'micat',
          empty: firstRecord('itemcat'),
          foot: [L('الإجمالي', 'Total'), '', '', '', '', S.items.length, M(sum(rows, (row) => row.value)), ''],
        },
      )}
      <p class="hint">
        ${L(
          'يحدد كل تصنيف الحسابات التي تُرحّل عليها حركات أصنافه: المخزون عند الاستلام، وتكلفة المبيعات عند التسليم، وإيراد المبيعات في الفواتير، والفروقات عند الجرد.',
          'Each category sets the accounts its items post to: inventory on receipt, cost of sales on delivery, sales revenue on invoices, and adjustments on stock counts.',
        )}
      </p>
    `,
  };
}

/** The accounts that may carry a category's assets or their depreciation: headers only where they do so already. */
export function faCatOpts(type: AccountType): Option[] {
  // Categories with `perAsset` have turned these accounts into headers, which cannot be posted to.
  // Without this set, such an account lacking a `faCat` mark would be missing from the choices in
  // its own category's form. The expense account is not needed here, as it is not made a header.
  const carrying = new Set(S.assetCats.flatMap((category) => [category.assetAcc, category.accAcc]));
  return S.accounts
    .filter(
      (account) =>
        account.type === type &&
        account.active &&
        !account.fa &&
        (account.postable || account.faCat || carrying.has(account.code)),
    )
    .sort(inCodeOrder)
    .map((account) => [account.code, codeAndName(account)]);
}

/** Opens and prepares the accounts of an asset category that is being saved. */
function validateAssetCategory(entered: Entered<AssetCategory>, id: string): void {
  // `stored` is undefined for a new category, which skips the checks that compare with earlier
  // values. All refusals come before `faCatAccounts`, the first step that may change the chart, so
  // a refused form leaves the accounts as they were.
  const stored = assetCat(id);
  const own = [entered.assetAcc, entered.accAcc];
  if (entered.life < 1) fail('العمر بالأشهر يجب أن يكون 1 أو أكثر', 'Life must be at least 1 month');
  // Two empty fields are equal too but must pass, since an account is then opened for each of
  // them.
  if (entered.assetAcc && entered.assetAcc === entered.accAcc)
    fail('حساب الأصل ومجمع الإهلاك يجب أن يختلفا', 'Asset and accumulated depreciation accounts must differ');
  // Turning the option off is refused as soon as one asset of the category has an account of its
  // own. Before that it may be switched freely.
  if (stored?.perAsset && !entered.perAsset && S.assets.some((asset) => asset.cat === id && asset.assetAcc))
    fail(
      'لأصول هذه الفئة حسابات فرعية مفتوحة، فلا يمكن إيقاف الخيار',
      'Assets in this category already have their own accounts, so the option cannot be switched off',
    );
  // An asset category in use keeps its asset and accumulated depreciation accounts. The expense
  // account is not compared, so it can still be changed.
  if (stored && (entered.assetAcc !== stored.assetAcc || entered.accAcc !== stored.accAcc) && catInUse(id))
    fail('لا يمكن تغيير حسابات فئة عليها أصول', 'The accounts of a category that has assets cannot be changed');
  // Matters only when the option is being turned on, for a new category or an existing one. Both
  // accounts would become headers, so one that is still postable and already used stands in the
  // way. If only the asset account has postings, the message names that one alone.
  const carrying = entered.perAsset && !stored?.perAsset ? own.filter((code) => acc(code)?.postable && faAccUsed(code)) : [];
  if (carrying.length) {
    const names = carrying.map(accLabel);
    fail(
      `حساب ${names.join(' و')} عليه قيود، فلا يمكن جعله رئيسياً لحسابات الأصول. اختر حساباً آخر أو اتركه فارغاً ليُفتح حساب جديد`,
      `Account ${names.join(' and ')} has postings, so it cannot become a header for asset accounts. Choose another account or leave it empty to open a new one`,
    );
  }
  // Opens accounts for the fields left empty. The loop below therefore reads the codes from
  // `entered` again; `own` was taken earlier and would still hold the empty ones.
  faCatAccounts(entered);
  // With `perAsset` on, both accounts become headers. With it off they become postable, except an
  // account that has others beneath it, which is left as it is.
  for (const account of [acc(entered.assetAcc), acc(entered.accAcc)])
    if (account && (entered.perAsset || !S.accounts.some((one) => one.parent === account.code)))
      keep(account).postable = !entered.perAsset;
}

/** The accounts that were opened for a category, each with what stands before the category's name. */
const accountsOpenedFor = (cat: AssetCategory) =>
  (
    [
      [cat.assetAcc, '', ''],
      [cat.accAcc, ACCUM_AR, ACCUM_EN],
      [cat.expAcc, EXPENSE_AR, EXPENSE_EN],
    ] as const
  ).flatMap(([code, beforeAr, beforeEn]) => {
    // The mark `faCat` must equal the category's code. An account the user picked from the chart
    // without that mark yields nothing, so it is neither renamed nor removed along with the
    // category.
    const account = acc(code);
    return account?.faCat && account.faCat === cat.code ? [{ account, beforeAr, beforeEn }] : [];
  });

MASTER.assetcat = masterKind<AssetCategory>('assetcat', {
  coll: 'assetCats',
  one: ['فئة أصول', 'asset category'],
  newCode: () => '',
  // A new asset category starts with a life of 60 months, which is five years, and with separate
  // accounts for each asset.
  defaults: () => ({ life: 60, perAsset: true }),
  inUse: catInUse,
  wide: true,
  fields: () => {
    const ph = L('يُفتح حساب جديد تلقائياً', 'A new account is opened for you');
    // Shared by the asset account and the accumulated depreciation account, which are both chosen
    // from accounts of type `asset`. The expense account uses `accountsOf` instead, because it
    // stays an ordinary account.
    const carrying = { opts: () => faCatOpts('asset'), one: acc, ph };
    return [
      F('code', 'الرمز', 'Code', 'text', { ltr: true, req: true }),
      F('ar', 'الاسم بالعربية', 'Name (Arabic)', 'text', { req: true }),
      F('en', 'الاسم بالإنجليزية', 'Name (English)', 'text', { ltr: true }),
      F('life', 'العمر الافتراضي (شهر)', 'Default life (months)', 'num', { req: true }),
      F('_accounts', 'الحسابات في دليل الحسابات', 'Accounts in the chart', 'sec', {
        hint: L('اترك الحساب فارغاً ليُفتح تلقائياً باسم الفئة', 'Leave an account empty to open one named after the category'),
      }),
      F(
        'perAsset',
        'فتح حساب فرعي لكل أصل تحت حسابي الفئة',
        'Open a sub-account for each asset under the category accounts',
        'chk',
        { cls: 'full' },
      ),
      F('assetAcc', 'حساب الأصل', 'Asset account', 'sel', carrying),
      F('accAcc', 'حساب مجمع الإهلاك', 'Accumulated depreciation account', 'sel', carrying),
      F('expAcc', 'حساب مصروف الإهلاك', 'Depreciation expense account', 'sel', { opts: accountsOf('expense'), one: acc, ph }),
    ];
  },
  validate: validateAssetCategory,
  // Keeps the accounts opened for the category named after it, also when it is renamed later. A
  // missing Arabic name falls back to the code and a missing English one to the Arabic: code `VEH`
  // without names gives `VEH` in both. The parts are joined without a space, so the prefixes must
  // bring their own.
  afterSave(cat) {
    const ar = cat.ar || cat.code;
    const en = cat.en || ar;
    for (const { account, beforeAr, beforeEn } of accountsOpenedFor(cat))
      Object.assign(keep(account), { ar: beforeAr + ar, en: beforeEn + en });
  },
  afterDelete(cat) {
    for (const { account } of accountsOpenedFor(cat)) {
      // Another category may have been given the same account in any of its three fields. The
      // deleted one is skipped by identity, in case it is still in the list.
      const serves = S.assetCats.some(
        (category) =>
          category !== cat && [category.assetAcc, category.accAcc, category.expAcc].some((code) => code === account.code),
      );
      // An account is removed only if no other category names it and it has not been used;
      // otherwise it stays in the chart after its category is gone.
      if (!serves && !faAccUsed(account.code)) keep(S.accounts).splice(S.accounts.indexOf(account), 1);
    }
  },
});

/** Settles for older categories whether each asset has its own accounts: not where the category's own carry something. */
function decidePerAsset(): void {
  // Only an undefined choice is settled; a stored true or false stays. An asset account that is
  // already a header gives true, and so do two unused accounts. If the asset account is not a
  // header and either of the two is used, the result is false and the category goes on with its
  // single accounts.
  for (const cat of S.assetCats)
    if (cat.perAsset === undefined)
      keep(cat).perAsset = acc(cat.assetAcc)?.postable === false || !(faAccUsed(cat.assetAcc) || faAccUsed(cat.accAcc));
}

function assetCategoriesView(): ViewResult {
  // Must come before the table, which would show an undecided category as one with a single
  // account. Drawing this view can therefore change stored categories.
  decidePerAsset();
  const mayMove = can('setup.manage') || can('gl.create');
  return {
    acts: newButton('assetcat', L('فئة جديدة', 'New category')),
    body: html`
      ${tbl(
        [
          { h: L('الرمز', 'Code'), f: codeCell },
          { h: L('الفئة', 'Category'), f: (category) => html`<b>${nm(category)}</b>` },
          { h: L('العمر', 'Life'), f: (category) => html`<span class="num">${category.life}</span> ${L('شهر', 'mo')}` },
          { h: L('حساب الأصل', 'Asset account'), f: (category) => accLabel(category.assetAcc) },
          { h: L('مجمع الإهلاك', 'Accumulated dep.'), f: (category) => accLabel(category.accAcc) },
          { h: L('مصروف الإهلاك', 'Dep. expense'), f: (category) => accLabel(category.expAcc) },
          { h: L('عدد الأصول', 'Assets'), n: true, f: (category) => S.assets.filter((own) => own.cat === category.id).length },
          {
            h: L('حسابات الأصول', 'Asset accounts'),
            f: (category) =>
              category.perAsset
                ? html`<span class="tag gold">${L('حساب فرعي لكل أصل', 'One per asset')}</span>`
                : html`
                  ${L('حساب الفئة', 'Category account')}
                  ${
                    mayMove &&
                    html` <button class="btn sm" data-a="faconv" data-id="${category.id}">${L('تحويل لحساب لكل أصل', 'Move to one account per asset')}</button>`
                  }
                `,
          },
        ],
        S.assetCats,
        { click: 'mcat', empty: firstRecord('assetcat') },
      )}
      <p class="hint">
        ${L(
          'يُفتح لكل فئة جديدة حساب أصل ومجمع إهلاك ومصروف إهلاك في دليل الحسابات، ويُفتح لكل أصل جديد حسابان فرعيان تحت فئته. الفئة التي على حسابها الواحد قيود سابقة تبقى كما هي.',
          'A new category gets an asset, accumulated depreciation and depreciation expense account in the chart, and each new asset gets its own two sub-accounts under its category. A category whose single account already has postings stays as it is.',
        )}
      </p>
    `,
  };
}

/** Asks for the date on which a category's assets move to accounts of their own. */
function conversionDialog(id: string): void {
  const cat = assetCat(id);
  if (!cat) return;
  // Counts active assets only, as the text of the dialog promises accounts just for these. The
  // table's own count includes assets of every status.
  const n = S.assets.filter((asset) => asset.cat === id && asset.status === 'active').length;
  openModal({
    title: L('تحويل الفئة إلى حساب لكل أصل', 'Move the category to one account per asset'),
    body: html`
      <p>
        ${L(
          `سيُفتح حسابان رئيسيان جديدان للفئة «${nm(cat)}»، وتحتهما حساب ومجمع إهلاك لكل أصل نشط (${n} أصل). ثم يُرحّل قيد تحويل واحد ينقل التكلفة والإهلاك من الحسابين الحاليين إلى حسابات الأصول، ويُوقف الحسابان القديمان بعد أن يصبح رصيدهما صفراً. القيود السابقة تبقى كما هي.`,
          `Two new header accounts are opened for «${nm(cat)}», with an account and an accumulated depreciation account for each active asset (${n} assets). One reclassification entry then moves the cost and depreciation from the current two accounts onto the asset accounts, and the old accounts are switched off once their balance is zero. Earlier entries stay as they are.`,
        )}
      </p>
      <div class="fgrid">
        ${fld(L('تاريخ قيد التحويل', 'Date of the reclassification entry'), inp('fc_d', openDate(todayISO()), { type: 'date' }))}
      </div>
    `,
    foot: html`
      <button class="btn primary" data-a="faconvgo" data-id="${id}">${L('تحويل', 'Move')}</button>
      <button class="btn ghost" data-a="close">${L('إلغاء', 'Cancel')}</button>
    `,
  });
}

/**
 * Carries out what the dialog announced. When `guard` gives nothing back, the dialog stays open
 * with its date, so the user can correct it and try again.
 */
function convert(id: string): void {
  // The date is read from the dialog's field `fc_d`, so this has to happen before `closeModal`.
  const moved = guard(() => faConvertCat(id, v('fc_d')));
  if (!moved) return;
  const { e, n } = moved;
  closeModal();
  refresh();
  // `e` may be missing, and the message then ends after the number of assets. With 3 assets and an
  // entry numbered 12 it reads “Moved: 3 assets, entry 12”.
  toast(L('تم التحويل: ', 'Moved: ') + n + L(' أصل', ' assets') + (e ? L('، وقيد ', ', entry ') + e.no : ''));
}

export function install(): void {
  VIEWS.add({ 'item-cats': itemCategoriesView, 'asset-cats': assetCategoriesView });
  ACT.add(null, {
    micat: (element) => masterForm('itemcat', idOf(element)),
    mcat: (element) => masterForm('assetcat', idOf(element)),
  });
  // Conversion posts a ledger entry, so both its steps are registered under `gl.create`. The two
  // actions above only open forms and name no right here.
  ACT.add('gl.create', {
    faconv: (element) => conversionDialog(idOf(element)),
    faconvgo: (element) => convert(idOf(element)),
  });
}
