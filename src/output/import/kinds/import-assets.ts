/*
 * Turns an asset register into fixed assets with opening balances, without registering the same
 * asset twice. `check` first reads the whole file, because the unit of useful life, the accounts
 * of the categories and the matching of known assets depend on more than one row. It then returns
 * a function that judges single rows and draws their costs from shared account balances, so the
 * order of rows matters. `post` takes the rows as that function left them, settles the category of
 * each and adds the asset. Name, acquisition date and cost together identify an asset, both when
 * matching and when making its id.
 */
import { keep } from '../../../kernel/atomic.ts';
import { html } from '../../../kernel/html.ts';
import { uid } from '../../../kernel/random.ts';
import { S } from '../../../kernel/state.ts';
import { fail, L, ltr } from '../../../kernel/texts.ts';
import { addAsset, bringsBack, costLeft, defaultDepStart, type NewAsset } from '../../../ledger/assets/assets.ts';
import { audit } from '../../../ledger/audit.ts';
import { joined } from '../../../ledger/books.ts';
import { ymAdd, ymOf } from '../../../ledger/dates.ts';
import { acc, accLabel, assetCat, role } from '../../../ledger/lookups.ts';
import { fmt, r2, sum } from '../../../ledger/money.ts';
import { faCatAccounts } from '../../../ledger/posting/asset-accounts.ts';
import type { AssetCategory, FixedAsset } from '../../../ledger/records.ts';
import { catInUse } from '../../../ledger/rules/references.ts';
import { M, Q } from '../../../shell/cells.ts';
import { CHOICES } from '../../../shell/choices.ts';
import type { Option } from '../../../shell/fields.ts';
import { OPT } from '../../../shell/options.ts';
import { isSimilar, plainName } from '../accounts/account-words.ts';
import { accountsOf, assetAccounts, type RegisteredAsset } from '../accounts/category-accounts.ts';
import { byCodeOrName, type FileRow, importedId } from '../file/import-rows.ts';
import { eachRow, type ImportedRow, importTemplate } from './import-kind.ts';
import { checkAwaited } from './opening-details.ts';

/**
 * A row between `check` and `post`. Here `cat` is the id of a known category, or else the text
 * that a new one will be called by, and `life` is in months. Funding is left out because `post`
 * sets it for all rows alike.
 */
interface OwnedAsset extends ImportedRow, Omit<NewAsset, 'funding'>, RegisteredAsset {
  /** The accounts that hold its category, as far as other files tell. */
  place: Partial<Pick<AssetCategory, 'assetAcc' | 'accAcc'>>;
}

/** What tells an asset from others. */
const keyOf = ({ ar, date, cost }: Pick<NewAsset, 'ar' | 'date' | 'cost'>): string => joined(ar, date, String(cost));

/** The category of an imported asset. One without assets moves to the accounts that hold it; a new one is opened there. */
function categoryOf({ cat, place, life }: OwnedAsset): string {
  const known = byCodeOrName(S.assetCats, cat);
  // A category in use keeps its accounts. `place` has only the accounts that were found, so an
  // account that wasn't found leaves the present one as it is.
  if (known && !catInUse(known.id)) Object.assign(keep(known), place);
  if (known) return known.id;
  const names = { code: cat, ar: cat, en: cat };
  // The order matters: `place` comes last, so that the accounts found replace the empty defaults.
  const accounts = { assetAcc: '', accAcc: '', expAcc: role('dep_exp'), ...place };
  // The useful life of the asset that opens the category becomes that of the category, and later
  // imports fall back to it for rows without one.
  const category: AssetCategory = { id: uid(), ...names, ...accounts, life, active: true };
  faCatAccounts(category);
  keep(S.assetCats).push(category);
  audit('create', 'assetCat', cat);
  return category.id;
}

/** What an asset can be when the file names no category: one of the company, or an account that a chart has brought. */
CHOICES['fileAssetCats'] = {
  all() {
    // An account that already belongs to a category is offered through that category, not a second
    // time by itself.
    const used = new Set(S.assetCats.map(({ assetAcc }) => assetAcc));
    const free = assetAccounts().filter(({ code, isDepreciation }) => !isDepreciation && !used.has(code));
    return [...OPT.cats(), ...free.map(({ code }): Option => [code, accLabel(code)])];
  },
  // A value is either the id of a category or the code of an account, so both have to be tried.
  label: (value) => (assetCat(value) ? CHOICES['assetCats']?.label(value) : accLabel(value)),
};

/** The useful life in months, from a column of months, years or yearly rates. Without a unit, small figures are years. */
function lifeReader(rows: readonly FileRow[], title = ''): (row: FileRow) => number | null {
  // The unit is settled once for the whole column. Judged alone, a 36 beside a 60 would pass for
  // years; since the largest figure is over 50, both are months, unless the title speaks of years.
  const figures = rows.map((row) => row.amount('life') ?? 0);
  const largest = Math.max(0, ...figures);
  const isRate = rows.some((row) => row.text('life').includes('%')) || /نسبة|معدل|\brate\b|%/i.test(title);
  const inMonths = /شهر|شهور|month/i.test(title) || (!/سنة|سنوات|سنين|year/i.test(title) && largest > 50);
  return (row) => {
    const figure = row.amount('life');
    // Null and 0 are passed on as they are, because `check` tells a missing life from a written
    // zero.
    if (!figure) return figure;
    // A yearly rate of 20 gives 1200 / 20 = 60 months. If no figure in the column is above 1, the
    // rates are fractions: 0.2 becomes 20 first, and gives 60 as well.
    if (isRate) return Math.round(1200 / (largest <= 1 ? figure * 100 : figure));
    return Math.round(inMonths ? figure : figure * 12);
  };
}

export const assetsImport = importTemplate<OwnedAsset>({
  ar: 'الأصول الثابتة',
  en: 'Fixed assets',
  ic: 'building',
  d: [
    'سجل الأصول بتكلفتها ومجمع إهلاكها، ليستمر الإهلاك من حيث توقف. لا تُحسب مرتين مع ميزان المراجعة.',
    'The register with cost and accumulated depreciation, so that depreciation goes on where it stopped. Nothing counts twice with the trial balance.',
  ],
  right: 'assets.create',
  date: { ar: 'مجمع الإهلاك محسوب حتى', en: 'Depreciated up to', of: 'accum' },
  nouns: ['أصل', 'asset'],
  group: 'cat',
  cols: [
    { key: 'ar', ar: 'اسم الأصل', en: 'Asset name', is: 'name', required: true },
    { key: 'en', ar: 'الاسم بالإنجليزية', en: 'Name (English)' },
    {
      key: 'cat',
      ar: 'الفئة',
      en: 'Category',
      // The names are gathered once, and the function returned tests each text against them.
      holds() {
        const names = assetAccounts().flatMap((account) => account.names);
        return (text) => !!byCodeOrName(S.assetCats, text) || isSimilar(names, plainName(text));
      },
    },
    { key: 'bought', ar: 'تاريخ الشراء', en: 'Acquisition date', required: true, day: 'past' },
    { key: 'cost', ar: 'التكلفة', en: 'Cost', required: true, n: 'amount' },
    { key: 'accum', ar: 'مجمع الإهلاك', en: 'Accumulated depreciation', n: 'amount' },
    { key: 'net', ar: 'صافي القيمة الدفترية', en: 'Net book value', n: 'amount', aside: true, extra: true },
    { key: 'life', ar: 'العمر الإنتاجي', en: 'Useful life' },
    { key: 'salvage', ar: 'القيمة التخريدية', en: 'Salvage value', n: 'amount' },
    { key: 'location', ar: 'الموقع', en: 'Location' },
    { key: 'serial', ar: 'الرقم التسلسلي', en: 'Serial no.', is: 'code' },
  ],
  asked: [['accum'], ['cat']],
  relations: [
    {
      keys: ['cost', 'accum', 'net'],
      // For the van of the example, 92000 - 41400 leaves a net value of 50600. Without accumulated
      // depreciation, cost and net value are equal and can't be told apart, so the answer is
      // undefined rather than true. The sign of the depreciation doesn't matter.
      fits: ([cost = 0, accum = 0, net = 0]) => (accum ? Math.abs(cost - Math.abs(accum) - net) < 0.01 : undefined),
    },
  ],
  elsewhere: [[/صافي|دفتري|net|book/, 'يُحسب من التكلفة والمجمع', 'follows from cost and depreciation']],
  ex: [
    ['سيارة توزيع', 'Delivery van', 'سيارات', '2024-03-10', '92000', '41400', '60', '', 'الرياض', 'VAN-01'],
    ['ماكينة تغليف', 'Packing machine', 'معدات وأجهزة', '2023-07-01', '48000', '28800', '60', '', '', ''],
  ],
  chosen: ['الفئة', 'Category'],
  check(rows, { date: until, titles, map, choices }) {
    const lifeOf = lifeReader(rows, titles[map['life'] ?? -1]);
    // "Depreciated up to 1 January" doesn't include January, nor does a day of its first half.
    const lastCounted = ymAdd(defaultDepStart(until), -1);
    // Cancelled assets don't count as registered, so a row like one of them can be imported again.
    const present = S.assets.filter(({ status }) => status !== 'cancelled');
    const known = new Map(present.map((asset) => [keyOf(asset), asset]));
    // Registers stand in the order of their categories: an answer counts for the assets below with the same useful life.
    const answers = new Map<number | null, string>();
    // Must run from the top row down, since each answer is remembered in `answers`. If the user
    // answers for a row of 60 months, the rows below with 60 months and no category take it over,
    // until another answer for 60 months replaces it. Rows above are unaffected, and a category
    // written in the file always wins.
    function read(row: FileRow) {
      const [life, own, written] = [lifeOf(row), choices[row.i], row.text('cat')];
      if (own) answers.set(life, own);
      const choice = written ? '' : (answers.get(life) ?? '');
      // The choice may be a category or an account. An account gives its Arabic name, which then
      // serves as the category's name.
      const cat = written || (assetCat(choice)?.id ?? acc(choice)?.ar ?? '');
      // Some registers write accumulated depreciation as a negative figure; only its size is kept.
      const [cost, accum] = [r2(row.amount('cost') ?? 0), Math.abs(r2(row.amount('accum') ?? 0))];
      const asset = { ar: row.text('ar'), date: row.date('bought'), cat, cost, accum };
      return { asset, life, choice };
    }
    const assets = new Map(rows.map((row) => [row, read(row)]));
    const inFile = new Set([...assets.values()].map(({ asset }) => keyOf(asset)));
    /** Earlier releases have registered days that a spreadsheet had turned round as they stood there. */
    function registeredAs(asset: Parameters<typeof keyOf>[0]): FixedAsset | undefined {
      // Swaps month and day: 2024-03-10 is also looked up as 2024-10-03. If the file itself has an
      // asset with the swapped day, the registered one belongs to that row and not to this one.
      const turned = keyOf({ ...asset, date: asset.date.replace(/-(\d\d)-(\d\d)/, '-$2-$1') });
      return known.get(keyOf(asset)) ?? (inFile.has(turned) ? undefined : known.get(turned));
    }
    // Accounts are sought only for assets still to be added; registered ones would otherwise take
    // part in the matching again.
    const added = [...assets.values()].flatMap(({ asset }) => (registeredAs(asset) ? [] : asset));
    const [costs, depreciation] = [accountsOf(added, 'cost'), accountsOf(added, 'accum')];
    const left = new Map(assetAccounts().map((account) => [account.code, account.left]));
    return (row) => {
      const { asset, life, choice } = assets.get(row) ?? read(row);
      const { ar, date, cat, cost, accum } = asset;
      const registered = registeredAs(asset);
      if (!ar) fail('الاسم مطلوب', 'Name is required');
      if (!date) fail('التاريخ غير صحيح', 'Invalid date');
      if (!(cost > 0)) fail('التكلفة يجب أن تكون أكبر من صفر', 'Cost must be greater than zero');
      // An asset whose cost no row has any more was corrected in the file.
      const corrected =
        !registered && present.find((other) => other.ar === ar && other.date === date && !inFile.has(keyOf(other)));
      // As the cost is part of the key, a changed cost would look like a new asset and register it
      // a second time. Assets of the same name and day whose costs are both in the file are
      // separate assets and pass.
      if (corrected)
        fail(
          `مسجل من قبل بتكلفة ${fmt(corrected.cost)}. احذف الأصل ${ltr(corrected.code)} أولاً`,
          `Registered before with a cost of ${fmt(corrected.cost)}. Delete asset ${corrected.code} first`,
        );
      // Rows that are already registered add nothing, so they don't depend on this check.
      if (!registered) checkAwaited('trial balance');
      const [assetAcc, accAcc] = [costs.get(cat), depreciation.get(cat)];
      const category = byCodeOrName(S.assetCats, cat) ?? S.assetCats.find((other) => other.assetAcc === assetAcc);
      // Land has no useful life, and has lost nothing over the years.
      const isNotDepreciated = !life && !accum && (life === 0 || (row.has('accum') && ymOf(date) < lastCounted));
      // A written life of 0 marks an asset as not depreciated. A missing life does so only if the
      // asset was bought before the last counted month: with December as that month, one bought in
      // November should show depreciation by now, while one bought in December may just be too
      // new.
      const skip = registered
        ? L('موجود: ', 'Exists: ') + registered.code
        : isNotDepreciated
          ? L('لا يُهلك: رصيده من ميزان المراجعة', 'Not depreciated: its balance comes with the trial balance')
          : !cat && L('ما فئته؟', 'Which category is it?');
      const account = assetAcc ?? category?.assetAcc ?? '';
      const rest = left.get(account) ?? 0;
      const hasOwnCost = bringsBack({ ...asset, en: '' });
      // Each row leaves less for those after it. With 100000 on the account, a cost of 60000
      // leaves 40000, so a following cost of 50000 exceeds the rest and can get the warning below.
      // Skipped rows take nothing.
      if (!skip && !hasOwnCost) left.set(account, r2(rest - cost));
      const warn = [
        choice && !choices[row.i] && L('كما اخترت أعلاه', 'As chosen above'),
        !category && cat && L(`فئة جديدة: ${cat}`, `New category: ${cat}`),
        !skip &&
          !hasOwnCost &&
          cost > rest &&
          costLeft(date) !== undefined &&
          L(
            'تكلفته ليست في ميزان المراجعة، ولن يُرحّل لها شيء',
            'The trial balance doesn’t have its cost, and nothing will be posted for it',
          ),
      ].filter(Boolean);
      // A life of 0 or none falls back to the category's, then to 60 months. Depreciation starts
      // at the later of two months: sorting the texts puts the later one last, and an empty one
      // first. The user is offered a choice only where the file has no category and the asset is
      // new.
      return {
        ...asset,
        en: row.text('en'),
        cat: category?.id ?? cat,
        place: { ...(assetAcc && { assetAcc }), ...(accAcc && { accAcc }) },
        salvage: r2(row.amount('salvage') ?? 0),
        life: life || category?.life || 60,
        // Depreciation goes on after the last month that the file has counted, also for what was bought shortly before.
        depStart: [defaultDepStart(date), row.has('accum') ? ymAdd(lastCounted, 1) : ''].sort().at(-1),
        location: row.text('location'),
        serial: row.text('serial'),
        ...(!row.text('cat') && !registered && { choice: { list: 'fileAssetCats', value: choice, isOpen: !choice } }),
        ...(skip && { skip }),
        ...(warn.length > 0 && { warn: warn.join(' · ') }),
      };
    };
  },
  // Shows the life after conversion, so that the unit assumed for the column can be checked: 5
  // years appear as 60.
  beside: () => ({ key: 'life', ar: 'بالأشهر', en: 'In months', f: ({ life }) => Q(life) }),
  totals(rows) {
    const [cost, accum] = [sum(rows, (row) => row.cost), sum(rows, (row) => row.accum)];
    return html`
      <div class="note">${L('التكلفة', 'Cost')} ${M(cost)} · ${L('مجمع الإهلاك', 'Accumulated depreciation')} ${M(accum)}</div>
    `;
  },
  post: (rows) =>
    eachRow(rows, (asset) => {
      // Built from the same key that `check` compares, so both agree on what one asset is.
      const id = importedId('assets', keyOf(asset));
      // `categoryOf` runs before the asset is added, while a category without assets can still
      // change its accounts. The fields after the spread replace those of the row: `cat` turns
      // from a possible name into an id.
      addAsset({ ...asset, id, cat: categoryOf(asset), openAccum: asset.accum, funding: 'opening', listed: true });
    }),
});
