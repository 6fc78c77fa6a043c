/*
 * Keeps asset categories together with the accounts they are booked on. Saving runs through
 * `validateAssetCategory`, which refuses unsuitable accounts before it opens or changes any, and
 * then through `afterSave`, which names the opened accounts after the category. Each account is
 * either a header with sub-accounts per asset or a single posting account, and `perAsset` decides
 * which. A category that still uses single accounts can be moved over from the list:
 * `conversionDialog` asks for a date and `convert` does the work. Records are passed through
 * `keep` before they are changed.
 */
import { keep } from '../../kernel/atomic.ts';
import { html, type Piece } from '../../kernel/html.ts';
import { S } from '../../kernel/state.ts';
import { counted, fail, L, monthsText, nm } from '../../kernel/texts.ts';
import { faConvertCat } from '../../ledger/assets/asset-category.ts';
import { CENTURY, todayISO } from '../../ledger/dates.ts';
import { acc, accLabel, assetCat, children, inCodeOrder } from '../../ledger/lookups.ts';
import {
  ACCUM_AR,
  ACCUM_EN,
  ASSETS_STAY,
  EXPENSE_AR,
  EXPENSE_EN,
  faAccUsed,
  faCatAccounts,
  faCatSub,
  faEnsureAll,
} from '../../ledger/posting/asset-accounts.ts';
import { openDate } from '../../ledger/posting/posting.ts';
import type { AccountType, AssetCategory } from '../../ledger/records.ts';
import { catInUse } from '../../ledger/rules/references.ts';
import { can } from '../../tenancy/rights.ts';
import { closeButton, closeModal, openModal } from '../dialog.ts';
import { fld, inp, type Option, v } from '../fields.ts';
import { refresh } from '../frame.ts';
import { guard } from '../guard.ts';
import { toast } from '../messages.ts';
import { accountsOfType, codeAndName } from '../options.ts';
import { ACT, idOf, VIEWS, type ViewResult } from '../registries.ts';
import { tbl } from '../tables/tables.ts';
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

/**
 * Makes `MASTER.assetcat` known to the shared forms with the fields of an asset category.
 */
declare module './master.ts' {
  interface MasterKinds {
    assetcat: MasterDescriptor<AssetCategory>;
  }
}

/**
 * Accounts to choose from for an asset category: posting accounts, and headers that already serve one. System accounts
 * are left out, as the accounts of a category may become headers.
 */
function faCatOpts(type: AccountType): Option[] {
  // Accounts that a category already uses stay on offer even as headers. Without this set the form
  // of such a category could not offer its own current account.
  const inUse = new Set(S.assetCats.flatMap((category) => [category.assetAcc, category.accAcc]));
  return S.accounts
    .filter(
      (account) =>
        account.type === type &&
        account.active &&
        !account.fa &&
        !account.role &&
        !account.emp &&
        (account.postable || account.faCat || inUse.has(account.code)),
    )
    .sort(inCodeOrder)
    .map((account) => [account.code, codeAndName(account)]);
}

/** Whether another category carries its assets on the account or below it. */
const servesOther = (code: string, id: string): boolean =>
  S.assetCats.some((other) => other.id !== id && [other.assetAcc, other.accAcc].includes(code));

/** Checks an asset category and opens the accounts that were left empty. */
function validateAssetCategory(entered: Entered<AssetCategory>, id: string): void {
  // Undefined for a new category, which the checks below use to tell a first entry from a change.
  const stored = assetCat(id);
  // The upper limit of the life is set on the form field; the lower one is checked here.
  if (entered.life < 1) fail('العمر بالأشهر يجب أن يكون 1 أو أكثر', 'Life must be at least 1 month');
  if (entered.assetAcc && entered.assetAcc === entered.accAcc)
    fail('حساب الأصل ومجمع الإهلاك يجب أن يختلفا', 'Asset and accumulated depreciation accounts must differ');
  // Accounts of assets that were deleted can remain, too.
  if (!entered.perAsset && [entered.assetAcc, entered.accAcc].some((code) => code && children(code).length))
    fail(
      'لأصول هذه الفئة حسابات فرعية مفتوحة، فلا يمكن إيقاف الخيار',
      'Assets in this category already have their own accounts, so the option cannot be switched off',
    );
  // Once the category is in use, its two accounts are fixed. A change of the expense account is
  // not held back here.
  if (stored && (entered.assetAcc !== stored.assetAcc || entered.accAcc !== stored.accAcc) && catInUse(id)) fail(...ASSETS_STAY);
  // Made a real boolean because it is compared strictly with `postable` next. An account that can
  // be posted to has to change when `perAsset` is true, and a header when it is false. An empty
  // code finds no account, gives undefined and matches neither.
  const perAsset = !!entered.perAsset;
  // Accounts that would become headers, or posting accounts again.
  const changed = [entered.assetAcc, entered.accAcc].filter((code) => acc(code)?.postable === perAsset);
  // Entries stand in the way only of turning a posting account into a header, so nothing is
  // collected when the option is off.
  const withEntries = perAsset ? changed.filter(faAccUsed) : [];
  // Changing an account that another category uses would change that category's bookings too.
  const shared = changed.filter((code) => servesOther(code, id));
  // True when the option and both accounts are as stored. Such a category can still be saved, for
  // instance to correct its name, even if its accounts have entries or are shared.
  const keepsAccounts =
    !!stored?.perAsset === perAsset && entered.assetAcc === stored?.assetAcc && entered.accAcc === stored.accAcc;
  // The names are joined in both languages because one message can concern the asset account and
  // the accumulated depreciation account at once.
  if (withEntries.length && !keepsAccounts) {
    const names = withEntries.map(accLabel);
    fail(
      `حساب ${names.join(' و')} عليه قيود، فلا يمكن جعله رئيسياً لحسابات الأصول. اختر حساباً آخر أو اتركه فارغاً ليُفتح حساب جديد`,
      `Account ${names.join(' and ')} has postings, so it cannot become a header for asset accounts. Choose another account or leave it empty to open a new one`,
    );
  }
  if (shared.length && !keepsAccounts) {
    const names = shared.map(accLabel);
    fail(
      `حساب ${names.join(' و')} تستخدمه فئة أصول أخرى. اختر حساباً آخر أو اتركه فارغاً ليُفتح حساب جديد`,
      `Account ${names.join(' and ')} is used by another asset category. Choose another account or leave it empty to open a new one`,
    );
  }
  // The first step that changes anything, hence after all the checks. It fills in the accounts
  // left empty, so the codes read below are complete.
  faCatAccounts(entered);
  // Only reached with such accounts when the category keeps what it had. They are then left as
  // they are: an account with entries must not become a header, and a shared one is not this
  // category's to change.
  if (withEntries.length || shared.length) return;
  // A header for sub-accounts cannot be posted to, a single account must be. With `perAsset` on,
  // both accounts get `postable` false.
  for (const account of [acc(entered.assetAcc), acc(entered.accAcc)]) if (account) keep(account).postable = !perAsset;
}

/** The accounts opened for a category, each with the prefix of its name. */
const accountsOpenedFor = (cat: AssetCategory) =>
  (
    [
      [cat.assetAcc, '', ''],
      [cat.accAcc, ACCUM_AR, ACCUM_EN],
      [cat.expAcc, EXPENSE_AR, EXPENSE_EN],
    ] as const
  ).flatMap(([code, beforeAr, beforeEn]) => {
    // Compares the mark on the account with the code of the category. An account the user picked
    // from the chart does not carry it and drops out, so that neither renaming nor deleting
    // touches it.
    const account = acc(code);
    return account?.faCat && account.faCat === cat.code ? [{ account, beforeAr, beforeEn }] : [];
  });

MASTER.assetcat = masterKind<AssetCategory>('assetcat', {
  coll: 'assetCats',
  one: ['فئة أصول', 'asset category'],
  // No code is proposed; the user has to enter one, as the field is required.
  newCode: () => '',
  // New categories start with a life of 60 months, which is five years, and with one account per
  // asset.
  defaults: () => ({ life: 60, perAsset: true, active: true }),
  inUse: catInUse,
  wide: true,
  // Leaves the three account fields optional, as an empty one is a request to open an account and
  // not a mistake.
  fields: () => {
    const ph = L('يُفتح حساب جديد تلقائياً', 'A new account is opened for you');
    // Used for both the asset account and accumulated depreciation: the two are chosen from the
    // same accounts of type `asset`. Validation makes sure they are not the same one.
    const shared = { opts: () => faCatOpts('asset'), find: acc, ph };
    return [
      F('code', 'الرمز', 'Code', 'text', { ltr: true, req: true }),
      F('ar', 'الاسم بالعربية', 'Name (Arabic)', 'text', { req: true }),
      F('en', 'الاسم بالإنجليزية', 'Name (English)', 'text', { ltr: true }),
      F('life', 'العمر الافتراضي (شهر)', 'Default life (months)', 'num', { max: CENTURY, req: true }),
      F('_accounts', 'الحسابات في دليل الحسابات', 'Accounts in the chart', 'sec', {
        hint: L('اترك الحساب فارغاً ليُفتح تلقائياً باسم الفئة', 'Leave an account empty to open one named after the category'),
      }),
      F(
        'perAsset',
        'فتح حساب فرعي لكل أصل تحت حسابي الفئة',
        'Open a sub-account for each asset under the category accounts',
        'chk',
        { cls: 'full', def: (record) => faCatSub(record as unknown as AssetCategory) },
      ),
      F('assetAcc', 'حساب الأصل', 'Asset account', 'sel', shared),
      F('accAcc', 'حساب مجمع الإهلاك', 'Accumulated depreciation account', 'sel', shared),
      F('expAcc', 'حساب مصروف الإهلاك', 'Depreciation expense account', 'sel', {
        opts: accountsOfType('expense'),
        find: acc,
        ph,
      }),
      F('active', 'نشط', 'Active', 'chk', { def: true }),
    ];
  },
  validate: validateAssetCategory,
  // Carries a new name over to the accounts opened for the category. An empty Arabic name falls
  // back to the code, and an empty English one to that result: with only the code `VEH`, all three
  // accounts are named `VEH` after their prefixes.
  afterSave(cat) {
    const ar = cat.ar || cat.code;
    const en = cat.en || ar;
    for (const { account, beforeAr, beforeEn } of accountsOpenedFor(cat))
      Object.assign(keep(account), { ar: beforeAr + ar, en: beforeEn + en });
    // Comes after the renaming, so that it meets the category accounts under their new names.
    faEnsureAll(cat.id);
  },
  // Removes accounts that were opened for the category and have no further purpose. The list is
  // put together before the loop, so taking accounts out of the chart does not disturb it.
  afterDelete(cat) {
    for (const { account } of accountsOpenedFor(cat)) {
      // The deleted category itself is skipped, so the answer is the same whether or not it is
      // still in the list. All three accounts of the others are compared, including the expense
      // account.
      const serves = S.assetCats.some(
        (category) =>
          category !== cat && [category.assetAcc, category.accAcc, category.expAcc].some((code) => code === account.code),
      );
      // An account with entries or sub-accounts stays in the chart even though its category is
      // gone; removing it would leave those without their account.
      if (!serves && !faAccUsed(account.code) && !children(account.code).length)
        keep(S.accounts).splice(S.accounts.indexOf(account), 1);
    }
  },
});

/** How the assets of a category are booked, with a button to change it. */
function accountsCell(category: AssetCategory): Piece {
  // The move goes in one direction only, so a category that already has an account per asset gets
  // a tag and no button.
  if (faCatSub(category)) return html`<span class="tag gold">${L('حساب فرعي لكل أصل', 'One per asset')}</span>`;
  const caption = L('تحويل لحساب لكل أصل', 'Move to one account per asset');
  const mayMove = can('setup.manage') || can('gl.create');
  return html`
    ${L('حساب الفئة', 'Category account')}
    ${mayMove && html` <button class="btn sm" data-a="faconv" data-id="${category.id}">${caption}</button>`}
  `;
}

function assetCategoriesView(): ViewResult {
  // Cancelled assets do not count, but other inactive ones do.
  const assetsIn = ({ id }: AssetCategory): number =>
    S.assets.filter(({ cat, status }) => cat === id && status !== 'cancelled').length;
  return {
    acts: newButton('assetcat', L('فئة جديدة', 'New category')),
    body: html`
      ${tbl(
        [
          { h: L('الرمز', 'Code'), f: codeCell },
          { h: L('الفئة', 'Category'), f: (category) => html`<b>${nm(category)}</b>` },
          { h: L('العمر', 'Life'), f: (category) => monthsText(category.life) },
          { h: L('حساب الأصل', 'Asset account'), minor: 2, f: (category) => accLabel(category.assetAcc) },
          { h: L('مجمع الإهلاك', 'Accumulated dep.'), minor: 1, f: (category) => accLabel(category.accAcc) },
          { h: L('مصروف الإهلاك', 'Dep. expense'), minor: 1, f: (category) => accLabel(category.expAcc) },
          { h: L('عدد الأصول', 'Assets'), n: true, f: assetsIn },
          { h: L('حسابات الأصول', 'Asset accounts'), f: accountsCell },
          { h: L('الحالة', 'Status'), f: activePill },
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

/** Asks for the date of the reclassification entry. */
function conversionDialog(id: string): void {
  // Changes nothing itself; it only collects the date that `convert` reads from the field `fc_d`.
  const category = assetCat(id);
  if (!category) return;
  // Counts active assets alone, as the text promises accounts for those. This can be fewer than
  // the list shows: of five assets with one cancelled and one no longer active, the list says 4
  // and the dialog 3.
  const count = S.assets.filter((asset) => asset.cat === id && asset.status === 'active').length;
  openModal({
    title: L('تحويل الفئة إلى حساب لكل أصل', 'Move the category to one account per asset'),
    body: html`
      <p>
        ${L(
          `سيُفتح حسابان رئيسيان جديدان للفئة «${nm(category)}»، وتحتهما حساب ومجمع إهلاك لكل أصل نشط (العدد ${count}). ثم يُرحّل قيد تحويل واحد ينقل التكلفة والإهلاك من الحسابين الحاليين إلى حسابات الأصول، ويُوقف الحسابان القديمان بعد أن يصبح رصيدهما صفراً. القيود السابقة تبقى كما هي.`,
          `Two new header accounts are opened for «${nm(category)}», with an account and an accumulated depreciation account for each active asset (${count} in all). One reclassification entry then moves the cost and depreciation from the current two accounts onto the asset accounts, and the old accounts are switched off once their balance is zero. Earlier entries stay as they are.`,
        )}
      </p>
      <div class="fgrid">
        ${fld(L('تاريخ قيد التحويل', 'Date of the reclassification entry'), inp('fc_d', openDate(todayISO()), { type: 'date' }))}
      </div>
    `,
    foot: html`
      <button class="btn primary" data-a="faconvgo" data-id="${id}">${L('تحويل', 'Move')}</button>
      ${closeButton()}
    `,
  });
}

function convert(id: string): void {
  // The date is read while the dialog is still open, since its field goes away with it.
  const moved = guard(() => faConvertCat(id, v('fc_d')));
  // Without a result the dialog stays open, so the user can choose another date and try again.
  if (!moved) return;
  // There may be no entry; the message then gives the number of assets alone.
  const { e: entry, n: count } = moved;
  closeModal();
  refresh();
  toast(
    L('تم التحويل: ', 'Moved: ') +
      counted(count, ['أصل واحد', 'أصلان', '# أصول', '# أصلاً'], ['1 asset', '# assets']) +
      (entry ? L('، وقيد ', ', entry ') + entry.no : ''),
  );
}

/**
 * Looking at a category and converting it are registered under different rights. `faconv` opens
 * the dialog and `faconvgo`, the button inside it, carries the move out.
 */
export function install(): void {
  VIEWS.add({ 'asset-cats': assetCategoriesView });
  ACT.add('assets.view', { mcat: (element) => masterForm('assetcat', idOf(element)) });
  ACT.add('gl.create', {
    faconv: (element) => conversionDialog(idOf(element)),
    faconvgo: (element) => convert(idOf(element)),
  });
}
