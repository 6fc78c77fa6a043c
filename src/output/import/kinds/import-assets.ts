import { keep } from '../../../kernel/atomic.ts';
import { html } from '../../../kernel/html.ts';
import { uid } from '../../../kernel/random.ts';
import { S } from '../../../kernel/state.ts';
import { fail, L } from '../../../kernel/texts.ts';
import { addAsset, costInTrialBalance, defaultDepStart } from '../../../ledger/assets/assets.ts';
import { audit } from '../../../ledger/audit.ts';
import { joined } from '../../../ledger/books.ts';
import { ymAdd, ymOf } from '../../../ledger/dates.ts';
import { acc, accLabel, assetCat, role } from '../../../ledger/lookups.ts';
import { r2, sum } from '../../../ledger/money.ts';
import { faCatAccounts } from '../../../ledger/posting/asset-accounts.ts';
import type { AssetCategory } from '../../../ledger/records.ts';
import { M } from '../../../shell/cells.ts';
import { CHOICES } from '../../../shell/choices.ts';
import type { Option } from '../../../shell/fields.ts';
import { OPT } from '../../../shell/options.ts';
import { isTrialBalance } from '../../../tenancy/approvals/needed-approval.rules.ts';
import { accountCalled, assetAccountCalled, assetAccounts } from '../accounts/file-accounts.ts';
import { byCodeOrName, type FileRow } from '../file/import-rows.ts';
import { eachRow, type ImportedRow, importTemplate } from './import-kind.ts';
import { detailsCheck } from './opening-details.ts';

interface OwnedAsset extends ImportedRow {
  ar: string;
  en: string;
  /** An existing category, or the name of a new one. */
  cat: string;
  date: string;
  cost: number;
  accum: number;
  salvage: number;
  /** In months. */
  life: number;
  depStart: string;
  location: string;
  serial: string;
}

/** The category with this name, or the one whose assets are on the account with this name. */
function categoryCalled(name: string): AssetCategory | undefined {
  const code = assetAccountCalled(name)?.code;
  return byCodeOrName(S.assetCats, name) ?? (code ? S.assetCats.find(({ assetAcc }) => assetAcc === code) : undefined);
}

/** Opens a category on the accounts that the chart of the earlier program has brought for it, if any. */
function openCategory(name: string, life: number): AssetCategory {
  const { assetAcc = '', accAcc = '' } = {
    assetAcc: assetAccountCalled(name)?.code,
    accAcc: accountCalled(`مجمع إهلاك ${name}`, 'asset')?.code,
  };
  const names = { code: name, ar: name, en: name };
  const category: AssetCategory = { id: uid(), ...names, assetAcc, accAcc, expAcc: role('dep_exp'), life, active: true };
  faCatAccounts(category);
  keep(S.assetCats).push(category);
  audit('create', 'assetCat', name);
  return category;
}

/** What an asset can be when the file names no category: one of the company, or an account that a chart has brought. */
CHOICES['fileAssetCats'] = {
  all() {
    const used = new Set(S.assetCats.map(({ assetAcc }) => assetAcc));
    return [...OPT.cats(), ...assetAccounts().flatMap(({ code }): Option[] => (used.has(code) ? [] : [[code, accLabel(code)]]))];
  },
  label: (value) => (assetCat(value) ? CHOICES['assetCats']?.label(value) : accLabel(value)),
};

/** The useful life in months, from a column of months, years or yearly rates. Without a unit, small figures are years. */
function lifeReader(rows: readonly FileRow[], titles: string): (row: FileRow) => number | null {
  const figures = rows.map((row) => row.amount('life') ?? 0);
  const largest = Math.max(0, ...figures);
  const isRate = rows.some((row) => row.text('life').includes('%')) || /نسبة|معدل|\brate\b|%/i.test(titles);
  const inMonths = /شهر|month/i.test(titles) || (!/سنة|سنوات|سنين|year/i.test(titles) && largest > 50);
  return (row) => {
    const figure = row.amount('life');
    if (!figure) return figure;
    if (isRate) return Math.round(1200 / (largest <= 1 ? figure * 100 : figure));
    return Math.round(inMonths ? figure : figure * 12);
  };
}

/** Tells which assets cost more than a trial balance that came before has left for their category, the earlier ones taken off. */
function beyondTrialBalance(): (category: AssetCategory | undefined, name: string, cost: number) => boolean {
  if (!S.entries.some(isTrialBalance)) return () => false;
  const left = new Map<string, number>();
  return (category, name, cost) => {
    const { id, assetAcc } = category ?? { id: '', assetAcc: assetAccountCalled(name)?.code ?? '' };
    const rest = left.get(assetAcc) ?? costInTrialBalance({ id, assetAcc });
    left.set(assetAcc, r2(rest - cost));
    return cost > rest;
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
  date: ['مجمع الإهلاك محسوب حتى', 'Depreciated up to'],
  dateFor: 'accum',
  nouns: ['أصل', 'asset'],
  group: 'cat',
  cols: [
    { key: 'ar', ar: 'اسم الأصل', en: 'Asset name', required: true, titles: ['الوصف', 'description', 'البيان'] },
    { key: 'en', ar: 'الاسم بالإنجليزية', en: 'Name (English)' },
    { key: 'cat', ar: 'الفئة', en: 'Category', titles: ['صنف #', 'الصنف', 'نوع #', 'النوع', '# type', 'type'] },
    { key: 'bought', ar: 'تاريخ الشراء', en: 'Acquisition date', required: true, day: 'past' },
    {
      key: 'cost',
      ar: 'التكلفة',
      en: 'Cost',
      required: true,
      n: 'amount',
      titles: ['acquisition cost', 'original cost', 'historical cost', 'تكلفة الاقتناء', 'التكلفة التاريخية', 'التكلفة الأصلية'],
    },
    { key: 'accum', ar: 'مجمع الإهلاك', en: 'Accumulated depreciation', n: 'amount' },
    {
      key: 'net',
      ar: 'صافي القيمة الدفترية',
      en: 'Net book value',
      n: 'amount',
      aside: true,
      extra: true,
      titles: ['القيمة الدفترية', 'الصافي', 'book value', 'nbv'],
    },
    { key: 'life', ar: 'العمر الإنتاجي', en: 'Useful life' },
    { key: 'salvage', ar: 'القيمة التخريدية', en: 'Salvage value', n: 'amount' },
    { key: 'location', ar: 'الموقع', en: 'Location' },
    {
      key: 'serial',
      ar: 'الرقم التسلسلي',
      en: 'Serial no.',
      titles: ['كود #', 'رمز #', 'رقم #', '# code', '# no', 'code', 'tag'],
    },
  ],
  relations: [
    {
      keys: ['cost', 'accum', 'net'],
      fits: ([cost = 0, accum = 0, net = 0]) => (accum ? Math.abs(cost - Math.abs(accum) - net) < 0.01 : undefined),
    },
  ],
  elsewhere: [[/صافي|دفتري|net|book/, 'يُحسب من التكلفة والمجمع', 'follows from cost and depreciation']],
  ex: [
    ['سيارة توزيع', 'Delivery van', 'سيارات', '2024-03-10', '92000', '41400', '60', '', 'الرياض', 'VAN-01'],
    ['ماكينة تغليف', 'Packing machine', 'معدات وأجهزة', '2023-07-01', '48000', '28800', '60', '', '', ''],
  ],
  chosen: ['الفئة', 'Category'],
  check(rows, { date: until, about, choices }) {
    const lifeOf = lifeReader(rows, about[2] ?? '');
    // Registers stand in the order of their categories: an answer counts for the assets below with the same useful life.
    const answers = new Map<number | null, string>();
    const isBeyond = beyondTrialBalance();
    const checkOpening = detailsCheck();
    const known = new Map(S.assets.map((asset) => [joined(asset.ar, asset.date, String(asset.cost)), asset]));
    return (row) => {
      const [ar, date, cost] = [row.text('ar'), row.date('bought'), r2(row.amount('cost') ?? 0)];
      if (!ar) fail('الاسم مطلوب', 'Name is required');
      if (!date) fail('التاريخ غير صحيح', 'Invalid date');
      if (!(cost > 0)) fail('التكلفة يجب أن تكون أكبر من صفر', 'Cost must be greater than zero');
      const accum = Math.abs(r2(row.amount('accum') ?? 0));
      const life = lifeOf(row);
      const written = row.text('cat');
      const own = choices[row.i];
      if (own) answers.set(life, own);
      const choice = written ? '' : (answers.get(life) ?? '');
      const name = written || (acc(choice)?.ar ?? '');
      const category = assetCat(choice) ?? (name ? categoryCalled(name) : undefined);
      const registered = known.get(joined(ar, date, String(cost)));
      if (!registered) checkOpening();
      const skip = registered
        ? L('موجود: ', 'Exists: ') + registered.code
        : life === 0 && !accum
          ? L('لا يُهلك: رصيده من ميزان المراجعة', 'Not depreciated: its balance comes with the trial balance')
          : !category && !name && L('ما فئته؟', 'Which category is it?');
      const warn = [
        choice && !own && L('كما اخترت أعلاه', 'As chosen above'),
        !category && name && L(`فئة جديدة: ${name}`, `New category: ${name}`),
        !skip &&
          isBeyond(category, name, cost) &&
          L('تكلفته أكثر مما بقي لفئته في ميزان المراجعة', 'Costs more than the trial balance has left for its category'),
      ].filter(Boolean);
      return {
        ar,
        en: row.text('en'),
        cat: category?.id ?? name,
        date,
        cost,
        accum,
        salvage: r2(row.amount('salvage') ?? 0),
        life: life || category?.life || 60,
        // Depreciation goes on after the last month that the file has counted.
        depStart: accum ? ymAdd(ymOf(until), 1) : defaultDepStart(date),
        location: row.text('location'),
        serial: row.text('serial'),
        ...(!written && !registered && { choice: { list: 'fileAssetCats', value: choice, isOpen: !choice } }),
        ...(skip && { skip }),
        ...(warn.length > 0 && { warn: warn.join(' · ') }),
      };
    };
  },
  beside: () => ({ key: 'life', ar: 'بالأشهر', en: 'In months', n: 'quantity', value: ({ life }) => life }),
  totals(rows) {
    const [cost, accum] = [sum(rows, (row) => row.cost), sum(rows, (row) => row.accum)];
    return html`
      <div class="note">${L('التكلفة', 'Cost')} ${M(cost)} · ${L('مجمع الإهلاك', 'Accumulated depreciation')} ${M(accum)}</div>
    `;
  },
  *post(rows) {
    yield* eachRow(rows, ({ cat, accum, i: _, choice: __, warn: ___, ...fields }) => {
      const category = assetCat(cat) ?? categoryCalled(cat) ?? openCategory(cat, fields.life);
      addAsset({ ...fields, cat: category.id, openAccum: accum, funding: 'opening' });
    });
  },
});
