/*
 * Draws the fixed asset screens and turns their buttons into ledger calls. `install` registers the
 * register and the depreciation page as views, and the buttons as actions; form fields are read by
 * id at the moment of saving, so the ids in the HTML and in the actions have to agree. The asset
 * form keeps its mode and the edited asset's id in `DOC`, which `assetForm` sets before anything
 * is drawn from it. Posting, reversing and calculating are left to the ledger functions, and both
 * list pages take `depMap()` once and hand it to those calculations.
 */
import { type Html, html } from '../kernel/html.ts';
import { morph } from '../kernel/morph.ts';
import { operation } from '../kernel/operation.ts';
import { DOC, S, setDOC } from '../kernel/state.ts';
import { L, nm } from '../kernel/texts.ts';
import { depSchedule, isRunDue, monthsLeft } from '../ledger/asset-schedule.ts';
import { accumDep, addAsset, assetLocked, deleteAsset, depMap, updateAsset } from '../ledger/assets.ts';
import { tax } from '../ledger/company.ts';
import { monLabel, monthEnd, todayISO } from '../ledger/dates.ts';
import {
  cancelLastDep,
  depFor,
  lastDepRun,
  monthlyDep,
  nbv,
  nextDepPeriod,
  previewDep,
  runDepreciation,
} from '../ledger/depreciation.ts';
import { disposeAsset } from '../ledger/disposal.ts';
import { accLabel, asset, assetCat, bill, employee, project, role } from '../ledger/lookups.ts';
import { r2, sum } from '../ledger/money.ts';
import type { FixedAsset } from '../ledger/records.ts';
import { cur, D, fact, kpis, M, pill } from '../shell/cells.ts';
import { ask, askPlace, askWith, openModal } from '../shell/dialog.ts';
import { chk, fld, inp, put, sel, ticked, v, vn } from '../shell/fields.ts';
import { finish } from '../shell/guard.ts';
import { ico } from '../shell/icons.ts';
import { OPT, recordSel } from '../shell/options.ts';
import { ACT, idOf, ON, VIEWS, type ViewResult } from '../shell/registries.ts';
import { fv, match, searchBox, seg, segF, tbl } from '../shell/tables.ts';
import { jeLink } from './lines.ts';
import { EDITOR_FIELDS, finishEditor, VIEW_PANELS, viewFoot } from './places.ts';

/**
 * Follows the ledger's record type, but `FUNDING` below is not checked for completeness: a way of
 * funding added there has to be listed here by hand.
 */
type Funding = NonNullable<FixedAsset['funding']>;

/**
 * Merges a field into the shared type of `DOC`, so that the chosen funding can be kept there. It
 * is optional because documents of other kinds have none.
 */
declare module '../kernel/state.ts' {
  interface EditedDocument {
    funding?: Funding;
  }
}

/** Depreciation that runs have posted, beyond what came with an opening balance. */
const depreciated = (one: FixedAsset): number => r2(accumDep(one) - one.openAccum);

/**
 * Builds the asset list for the chosen status and search text. Each row is a copy of the asset
 * with `accum` and `book` added, so the cells, the foot and the tiles use the same figures, and
 * the records in `S` stay untouched.
 */
function register(): ViewResult {
  // Without a choice the filter is `active`, the same default that the filter buttons get below.
  // `all` skips the status test, but the search text still applies.
  const wanted = fv('assets', 'active');
  const posted = depMap();
  const rows = S.assets
    .filter(
      (one) => (wanted === 'all' || one.status === wanted) && match('assets', one.code, one.ar, one.en, one.serial, one.location),
    )
    .map((one) => ({ ...one, accum: accumDep(one, undefined, posted), book: nbv(one, undefined, posted) }));
  // The tiles are summed from the filtered rows, so they follow the search text too. Under the
  // filter for disposed assets this list is empty and each tile sums to 0.
  const active = rows.filter((one) => one.status === 'active');
  // The monthly tile asks `depFor` about the month of the next run, whereas the monthly column
  // uses `monthlyDep`, which gets no month. The tile therefore need not equal the sum of the
  // column.
  const month = nextDepPeriod();
  // Makes the amount 0 for an asset that isn't active. The accumulated column and its foot both go
  // through here and so agree: with 400 on an active asset and 900 on a disposed one, the foot
  // shows 400. Cost and book value are summed as they are, for all rows.
  const shown = (one: (typeof rows)[number], amount: number): number => (one.status === 'active' ? amount : 0);
  const left = (one: (typeof rows)[number]): string => {
    if (one.status !== 'active') return '—';
    return `${monthsLeft(one, one.accum)} ${L('شهر', 'mo')}`;
  };
  const total = (of: (one: (typeof rows)[number]) => number): Html => html`${M(sum(active, of), 0)} <small>${cur()}</small>`;
  return {
    body: html`${kpis([
      [L('تكلفة الأصول النشطة', 'Cost of active assets'), total((one) => one.cost)],
      [L('مجمع الإهلاك', 'Accumulated depreciation'), total((one) => one.accum)],
      [L('صافي القيمة الدفترية', 'Net book value'), total((one) => one.book)],
      [L('الإهلاك الشهري الحالي', 'Current monthly depreciation'), total((one) => depFor(one, month, posted))],
    ])}<div class="toolbar">${searchBox('assets')}${segF(
      'assets',
      [
        ['active', L('النشطة', 'Active')],
        ['disposed', L('المستبعدة', 'Disposed')],
        ['all', L('الكل', 'All')],
      ],
      'active',
    )}</div>${tbl(
      [
        { h: L('الرمز', 'Code'), f: (one) => html`<span class="num code">${one.code}</span>` },
        {
          h: L('الأصل', 'Asset'),
          f: (one) => html`${nm(one)}<span class="s">${[nm(assetCat(one.cat)), one.location].filter(Boolean).join(' · ')}</span>`,
        },
        { h: L('تاريخ الشراء', 'Acquired'), f: (one) => D(one.date) },
        { h: L('التكلفة', 'Cost'), n: true, f: (one) => M(one.cost) },
        { h: L('مجمع الإهلاك', 'Acc. dep.'), n: true, f: (one) => M(shown(one, one.accum)) },
        { h: L('صافي القيمة', 'Net book value'), n: true, f: (one) => M(one.book) },
        { h: L('الإهلاك الشهري', 'Monthly'), n: true, f: (one) => M(shown(one, monthlyDep(one))) },
        { h: L('المتبقي', 'Remaining'), f: left },
        { h: L('الحالة', 'Status'), f: (one) => pill(one.status) },
      ],
      rows,
      {
        click: 'assetview',
        foot: [
          L('الإجمالي', 'Total'),
          '',
          '',
          M(sum(rows, (one) => one.cost)),
          M(sum(rows, (one) => shown(one, one.accum))),
          M(sum(rows, (one) => one.book)),
        ],
      },
    )}`,
    acts: html`<button class="btn" data-a="go" data-r="depreciation">${ico('trend', 16)}<span class="lbl">${L('تشغيل الإهلاك', 'Run depreciation')}</span></button><button class="btn primary" data-a="assetnew">${ico('plus', 16)}<span class="lbl">${L('إضافة أصل', 'Add asset')}</span></button>`,
  };
}

/**
 * Each entry has the key that is stored in `DOC.funding`, then the Arabic and the English label.
 * The list is built once, at loading, so `L` picks the language only when the panel is drawn.
 */
const FUNDING: readonly (readonly [Funding, string, string])[] = [
  ['cash', 'دفع نقداً / بنك', 'Paid by cash / bank'],
  ['opening', 'رصيد افتتاحي', 'Opening balance'],
  ['none', 'بدون قيد', 'Register only'],
];

/** The panel of a way of funding. */
export function fundHTML(mode: Funding): Html {
  // `x_method` and `x_vat` exist only while this mode is shown, and `saveForm` reads them only for
  // `cash`. A new field here needs a matching line there.
  if (mode === 'cash')
    return html`<div class="fgrid">${fld(L('من حساب', 'Paid from'), sel('x_method', OPT.cash(), role('bank')))}${chk('x_vat', true, `${L('تشمل ضريبة مدخلات ', 'Includes input VAT ')}${tax('S').rate}%`)}</div>`;
  // `x_open` is read only for `opening`. It starts at 0, meaning an asset taken over without
  // earlier depreciation.
  if (mode === 'opening')
    return html`<div class="fgrid">${fld(L('مجمع الإهلاك الافتتاحي', 'Opening accumulated depreciation'), inp('x_open', 0, { type: 'number' }))}</div><p class="hint">${L(
      'القيد: من حساب الأصل إلى أرصدة افتتاحية ومجمع الإهلاك.',
      'Posts Dr asset / Cr opening balance equity and accumulated depreciation.',
    )}</p>`;
  // What remains is `none`, which has no fields of its own: the ledger gets just the common fields
  // and the mode.
  return html`<p class="hint">${L('يُسجل الأصل في السجل فقط دون قيد (عندما تكون تكلفته مسجلة مسبقاً في الحسابات).', 'Adds the asset to the register only, with no entry (when its cost is already in the books).')}</p>`;
}

/**
 * Draws the mode buttons and the panel from `DOC` alone, so the same function serves the first
 * opening of the form and each later switch.
 */
const fundingPanel = (): Html => {
  // The fallback must be the same as in `saveForm`, otherwise the form would show one mode and
  // save another.
  const mode = DOC?.funding ?? 'cash';
  return html`${seg(
    'xfund',
    FUNDING.map(([key, ar, en]) => [key, L(ar, en)]),
    mode,
  )}${fundHTML(mode)}`;
};

/** Opens the form of an asset, or of a new one. */
export const assetForm = operation('assetForm', (one?: FixedAsset): void => {
  // A category without an `active` field counts as active; only an explicit `false` excludes it.
  // This one provides the preselected category and useful life of a new asset. If there is none,
  // both start without a value.
  const first = S.assetCats.find((cat) => cat.active !== false);
  // Has to come before `openModal`, because drawing the body calls `fundingPanel`, which would
  // otherwise read the mode of an earlier document. `editId` decides later whether saving updates
  // or adds: null means a new asset.
  setDOC({ kind: 'asset', id: one?.id, editId: one?.id ?? null, funding: 'cash', lines: [] });
  // There are two degrees of protection. Category, date and cost are read-only for every existing
  // asset; salvage value, useful life and start of depreciation only for one that the ledger
  // reports as locked. Names, location, serial number, custodian and project stay open in both
  // cases.
  const locked = !!one && assetLocked(one);
  // Gives a name to the last argument of `fld`, which would be a bare `true` in the calls below.
  const required = true;
  // One form serves both cases. The funding panel is drawn only for a new asset, as its entry
  // belongs to the addition. The element with the id `xfund` is the part that the action of that
  // name redraws, so the id must stay unique on the page.
  openModal({
    cls: 'mid',
    att: ['asset', one?.id ?? null],
    title: one
      ? html`${L('تعديل أصل', 'Edit asset')} <span class="num">${one.code}</span>`
      : L('إضافة أصل ثابت', 'Add fixed asset'),
    body: html`${
      one
        ? one.assetAcc &&
          html`<p class="hint">${L('حسابات الأصل في الدليل: ', "The asset's accounts in the chart: ")}${[one.assetAcc, one.accAcc ?? ''].map(accLabel).join(L('، ', ', '))}</p>`
        : html`<p class="hint">${L(
            'يُفتح للأصل حساب ومجمع إهلاك فرعيان تحت حسابي فئته في دليل الحسابات، إذا كانت الفئة مضبوطة على حساب لكل أصل.',
            'The asset gets its own account and accumulated depreciation account under its category in the chart, when the category is set to one account per asset.',
          )}</p>`
    }<div class="fgrid">${fld(L('اسم الأصل (عربي)', 'Asset name (Arabic)'), inp('x_ar', one?.ar), 'full', required)}${fld(L('اسم الأصل (إنجليزي)', 'Asset name (English)'), inp('x_en', one?.en, { ltr: true }), 'span2')}${fld(
      L('الفئة', 'Category'),
      recordSel('x_cat', OPT.cats(), one?.cat ?? first?.id, assetCat, { ro: !!one, on: 'xcat' }),
      '',
      required,
    )}${fld(L('تاريخ الشراء', 'Acquisition date'), inp('x_date', one?.date ?? todayISO(), { type: 'date', ro: !!one }), '', required)}${fld(
      L('التكلفة (بدون الضريبة)', 'Cost (excl. VAT)'),
      inp('x_cost', one?.cost, { type: 'number', ro: !!one }),
      '',
      required,
    )}${fld(L('القيمة التخريدية', 'Salvage value'), inp('x_salvage', one?.salvage ?? 0, { type: 'number', ro: locked }))}${fld(
      L('العمر الإنتاجي (أشهر)', 'Useful life (months)'),
      inp('x_life', one?.life ?? first?.life, { type: 'number', ro: locked }),
      '',
      required,
    )}${EDITOR_FIELDS('asset', one)}${fld(L('بداية الإهلاك', 'Depreciation starts'), inp('x_start', one?.depStart, { type: 'month', ro: locked, ph: 'YYYY-MM' }))}${fld(L('الموقع', 'Location'), inp('x_loc', one?.location))}${fld(
      L('الرقم التسلسلي', 'Serial no.'),
      inp('x_serial', one?.serial, { ltr: true }),
    )}${fld(L('العهدة لدى (موظف)', 'Custodian (employee)'), recordSel('x_cust', OPT.employees(), one?.custodian, employee, { ph: '—' }))}${fld(L('المشروع', 'Project'), recordSel('x_proj', OPT.projects(), one?.proj, project, { ph: '—' }))}</div>${
      !one &&
      html`<section class="panel"><header class="ph"><h2>${L('طريقة التمويل والقيد', 'Funding and posting')}</h2></header><div id="xfund" style="display: contents">${fundingPanel()}</div><p class="hint">${L(
        'لشراء الأصل على الحساب من مورد استخدم "فاتورة مورد" مع تفعيل خيار أصل ثابت.',
        'To buy on credit from a supplier, use a supplier bill with the Fixed asset option.',
      )}</p></section>`
    }<p class="hint">${L(
      'طريقة الإهلاك: القسط الثابت شهرياً. يبدأ في شهر الشراء إذا كان الشراء حتى يوم 15، وإلا في الشهر التالي.',
      'Method: straight-line, monthly. Starts in the acquisition month if bought by the 15th, otherwise the next month.',
    )}</p>`,
    foot: html`<button class="btn primary" data-a="assetsave">${L('حفظ', 'Save')}</button><button class="btn ghost" data-a="close">${L('إلغاء', 'Cancel')}</button>`,
  });
});

/**
 * Hands the form to `finishEditor` as a callback that reads the fields and calls the ledger. The
 * asset's id and the funding are taken from `DOC` beforehand, so the callback works with the
 * values from the moment of saving even if `DOC` is replaced meanwhile.
 */
function saveForm(): void {
  const id = DOC?.editId;
  const funding = DOC?.funding ?? 'cash';
  finishEditor(
    'asset',
    () => {
      // The fields that an update may carry. Category, date and cost are missing on purpose: they
      // are passed only when an asset is added, in line with their being read-only afterwards. The
      // locked fields are still sent, with the values that the form shows.
      const fields = {
        ar: v('x_ar'),
        en: v('x_en'),
        location: v('x_loc'),
        serial: v('x_serial'),
        proj: v('x_proj'),
        custodian: v('x_cust'),
        life: vn('x_life'),
        salvage: vn('x_salvage'),
        depStart: v('x_start'),
      };
      // Spreading `false` adds nothing, so only the fields of the chosen mode are read and passed.
      // With `opening` and 1200 in `x_open`, the ledger gets `openAccum: 1200` but neither
      // `method` nor `withVat`; with `none` it gets none of the three.
      return id
        ? updateAsset(id, fields)
        : addAsset({
            ...fields,
            cat: v('x_cat'),
            date: v('x_date'),
            cost: vn('x_cost'),
            funding,
            ...(funding === 'cash' && { method: v('x_method'), withVat: ticked('x_vat') }),
            ...(funding === 'opening' && { openAccum: vn('x_open') }),
          });
    },
    L('تم حفظ الأصل', 'Asset saved'),
  );
}

/**
 * Opens the details of one asset, with its recent depreciation and, while it is active, the
 * schedule ahead. An id that no longer belongs to an asset opens nothing.
 */
function assetView(id: string): void {
  const one = asset(id);
  if (!one) return;
  const active = one.status === 'active';
  // Pairs each line of this asset with its run, as the table needs the month and number of the run
  // beside the amount. Runs with another status than `posted` are left out. The newest are at the
  // end of `S.depRuns`, so of 15 posted runs with one line each, the 4th to the 15th are shown.
  const posted = S.depRuns
    .flatMap((run) =>
      run.status === 'posted' ? run.lines.filter((line) => line.asset === id).map((line) => ({ run, amt: line.amt })) : [],
    )
    .slice(-12);
  // The disposal facts appear only when the asset isn't active, the schedule and the edit buttons
  // only when it is. A disposal result of 0, or none, is labelled as a gain. Deletion is offered
  // only if the asset didn't come from a supplier bill and no run has depreciated it: with an
  // opening 500 and 500 accumulated the difference is 0 and the button shows, but after a run of
  // 100 it is 100 and the button is gone.
  openModal({
    cls: 'mid',
    att: ['asset', one.id],
    title: html`${nm(one)} ${pill(one.status)}`,
    body: html`${VIEW_PANELS('asset', one)}<dl class="facts">${fact(L('الرمز', 'Code'), html`<span class="num">${one.code}</span>`)}${fact(L('الفئة', 'Category'), nm(assetCat(one.cat)))}${fact(
      L('تاريخ الشراء', 'Acquired'),
      D(one.date),
    )}${fact(L('التكلفة', 'Cost'), M(one.cost))}${fact(L('العمر', 'Life'), `${one.life} ${L('شهر', 'months')}`)}${fact(L('بداية الإهلاك', 'Starts'), html`<span class="num">${one.depStart}</span>`)}${fact(
      L('مجمع الإهلاك', 'Accumulated'),
      M(accumDep(one)),
    )}${fact(L('صافي القيمة', 'Net book value'), M(nbv(one)))}${fact(L('الموقع', 'Location'), one.location)}${fact(L('العهدة لدى', 'Custodian'), nm(employee(one.custodian)))}${
      one.src?.t === 'bill' && fact(L('المصدر', 'Source'), html`<span class="num">${bill(one.src.id)?.no}</span>`)
    }${
      !active &&
      html`${fact(L('تاريخ الاستبعاد', 'Disposed on'), D(one.dispDate))}${fact(L('المتحصلات', 'Proceeds'), M(one.proceeds))}${fact((one.dispGain ?? 0) >= 0 ? L('ربح البيع', 'Gain') : L('خسارة البيع', 'Loss'), M(one.dispGain))}`
    }</dl><div class="cols"><section class="panel"><header class="ph"><h2>${L('الإهلاك المرحّل', 'Posted depreciation')}</h2></header>${tbl(
      [
        { h: L('الشهر', 'Month'), f: ({ run }) => monLabel(run.period, true) },
        { h: L('الدورة', 'Run'), f: ({ run }) => html`<span class="num">${run.no}</span>` },
        { h: L('المبلغ', 'Amount'), n: true, f: ({ amt }) => M(amt) },
      ],
      posted,
      { emptyT: L('لا يوجد بعد', 'None yet') },
    )}</section>${
      active &&
      html`<section class="panel"><header class="ph"><h2>${L('الجدول المتوقع', 'Upcoming schedule')}</h2></header>${tbl(
        [
          { h: L('الشهر', 'Month'), f: (row) => monLabel(row.month, true) },
          { h: L('الإهلاك', 'Depreciation'), n: true, f: (row) => M(row.amount) },
          { h: L('القيمة الدفترية', 'Book value'), n: true, f: (row) => M(row.book) },
        ],
        depSchedule(one),
        { emptyT: L('مكتمل الإهلاك', 'Fully depreciated') },
      )}</section>`
    }</div>${askPlace}`,
    foot: viewFoot(
      'asset',
      one,
      active &&
        html`<button class="btn" data-a="assetedit" data-id="${id}">${L('تعديل', 'Edit')}</button><button class="btn" data-a="dispform" data-id="${id}">${L('بيع / استبعاد', 'Sell / dispose')}</button>${
          one.src?.t !== 'bill' &&
          depreciated(one) <= 0 &&
          html`<button class="btn danger" data-a="assetdelask" data-id="${id}">${L('حذف', 'Delete')}</button>`
        }`,
      html`${jeLink(one.je)}${jeLink(one.dispJe)}`,
    ),
  });
}

/**
 * The action `dispose` reads these `d_` fields by id and gets the asset from the button's
 * `data-id`. The price starts at 0, so posting the form as it opens disposes of the asset without
 * proceeds.
 */
const disposalForm = (id: string): Html =>
  html`<div class="fgrid full"><div class="sec"><b>${L('بيع أو استبعاد الأصل', 'Sell or dispose of the asset')}</b></div>${fld(
    L('تاريخ الاستبعاد', 'Disposal date'),
    inp('d_date', todayISO(), { type: 'date' }),
  )}${fld(L('سعر البيع (قبل الضريبة)', 'Sale price (excl. VAT)'), inp('d_price', 0, { type: 'number' }))}${fld(L('إلى حساب', 'Received into'), sel('d_method', OPT.cash(), role('bank')))}${chk(
    'd_vat',
    true,
    L('خاضع للضريبة', 'Subject to VAT'),
  )}<p class="hint full">${L(
    'يجب تشغيل الإهلاك حتى الشهر السابق للاستبعاد. يُحسب الربح أو الخسارة تلقائياً.',
    'Depreciation must be run through the month before disposal. Gain or loss is calculated automatically.',
  )}</p><div class="row full"><button class="btn primary" data-a="dispose" data-id="${id}">${L('ترحيل الاستبعاد', 'Post disposal')}</button></div></div>`;

/**
 * Shows the next run as a preview, with the button that posts it, and below it the runs so far.
 * Nothing is posted by drawing the page: the rows come from `previewDep`, and the button passes
 * only the month, from which `runDepreciation` works.
 */
function depreciationView(): ViewResult {
  const month = nextDepPeriod();
  const label = monLabel(month, true);
  // Serves as the posting date shown and as the test for the pill: a month whose last day is today
  // already counts as due. The button has its own test, `isRunDue`.
  const end = monthEnd(month);
  const posted = depMap();
  // Renames `asset` to `one`, because `asset` is already the imported lookup function.
  const rows = previewDep(month).map(({ asset: one, amt }) => ({ one, amt }));
  // Copies the list first, since `reverse` works in place. Without the copy, each drawing would
  // turn the ledger's own list round, and `assetView` relies on the newest runs being last.
  const runs = [...S.depRuns].reverse();
  // The post button's `data-id` holds the month, not the id of a record. The cancel button is left
  // out when `lastDepRun` finds nothing to cancel.
  return {
    body: html`<section class="panel"><header class="ph"><h2>${L('الدورة التالية: ', 'Next run: ')}${label}</h2><small>${L('تاريخ القيد ', 'Posting date ')}<span class="num">${end}</span></small>${
      end <= todayISO() ? pill('partial', L('مستحقة', 'Due')) : pill('draft', L('لم يحن موعدها', 'Not yet due'))
    }</header>${tbl(
      [
        { h: L('الأصل', 'Asset'), f: ({ one }) => html`<span class="num code">${one.code}</span> · ${nm(one)}` },
        { h: L('الفئة', 'Category'), f: ({ one }) => nm(assetCat(one.cat)) },
        { h: L('صافي القيمة قبل', 'NBV before'), n: true, f: ({ one }) => M(nbv(one, undefined, posted)) },
        { h: L('إهلاك الشهر', 'Depreciation'), n: true, f: ({ amt }) => M(amt) },
      ],
      rows,
      {
        foot: [L('الإجمالي', 'Total'), '', '', M(sum(rows, ({ amt }) => amt))],
        emptyT: L('لا يوجد إهلاك مستحق لهذا الشهر', 'No depreciation for this month'),
      },
    )}<div class="row"><button class="btn primary" data-a="deprun" data-id="${month}"${!isRunDue(month) && html` disabled`}>${L('ترحيل إهلاك ', 'Post depreciation for ')}${label}</button><span class="hint">${L(
      'القيد: من مصروف الإهلاك إلى مجمع الإهلاك لكل فئة.',
      'Posts Dr depreciation expense / Cr accumulated depreciation per category.',
    )}</span></div></section><section class="panel"><header class="ph"><h2>${L('سجل دورات الإهلاك', 'Depreciation runs')}</h2><span class="sp"></span>${
      lastDepRun() && html`<button class="btn sm danger" data-a="depcancel">${L('إلغاء آخر دورة', 'Cancel last run')}</button>`
    }</header>${tbl(
      [
        { h: L('الرقم', 'No.'), f: (run) => html`<span class="num code">${run.no}</span>` },
        { h: L('الشهر', 'Month'), f: (run) => monLabel(run.period, true) },
        { h: L('التاريخ', 'Date'), f: (run) => D(run.date) },
        { h: L('عدد الأصول', 'Assets'), n: true, f: (run) => run.lines.length },
        { h: L('المبلغ', 'Amount'), n: true, f: (run) => M(run.total) },
        { h: L('الحالة', 'Status'), f: (run) => pill(run.status) },
        { h: '', f: (run) => jeLink(run.je) },
      ],
      runs,
      { rowCls: () => 'ctl' },
    )}</section>`,
  };
}

/**
 * Connects the screens with the page. The names given here are those in the `data-a` and `data-r`
 * attributes and in the options `click` and `on`, so renaming one means changing both places.
 */
export function install(): void {
  VIEWS.add({ assets: register, depreciation: depreciationView });
  ON.add({
    // Choosing a category overwrites the useful life, even one typed by hand, so it reacts only to
    // a completed change and not to other events of the field. The category of an existing asset
    // is read-only, so this concerns new assets.
    xcat(field, _argument, kind) {
      if (kind === 'change') put('x_life', assetCat(field.value)?.life);
    },
  });
  ACT.add('assets.create', {
    // The arrow function is needed: handlers get the clicked element, and passing `assetForm`
    // directly would make it take that element for an asset to edit.
    assetnew: () => assetForm(),
    assetsave: saveForm,
    assetedit(element) {
      const one = asset(idOf(element));
      // Without this check, an id that finds no asset would open the form for a new one, because
      // `assetForm` treats a missing asset that way.
      if (one) assetForm(one);
    },
  });
  // These two change only what is on the screen or in `DOC`; neither writes to the ledger.
  ACT.add(null, {
    xfund(element) {
      const place = document.getElementById('xfund');
      if (!DOC || !place) return;
      // The mode is stored first, because `fundingPanel` reads it from `DOC` and would otherwise
      // draw the old panel again.
      DOC.funding = element.dataset['v'] as Funding;
      // Only this part of the form is redrawn, so what was typed into the common fields above is
      // kept.
      morph(place, fundingPanel());
    },
    assetview: (element) => assetView(idOf(element)),
  });
  ACT.add('assets.post', {
    // Only shows the form; `dispose` below does the posting, with the same asset id carried on by
    // the form's button.
    dispform: (element) => askWith(disposalForm(idOf(element))),
    // The fields are read inside the callback, so they have to be on the page still when `finish`
    // calls it.
    dispose: (element) =>
      finish(
        () =>
          disposeAsset(idOf(element), {
            date: v('d_date'),
            proceeds: vn('d_price'),
            method: v('d_method'),
            withVat: ticked('d_vat'),
          }),
        L('تم ترحيل الاستبعاد', 'Disposal posted'),
      ),
    // The id here is the month of the run, as the button on the depreciation page sets it.
    deprun: (element) => finish(() => runDepreciation(idOf(element)), L('تم ترحيل الإهلاك', 'Depreciation posted')),
  });
  ACT.add('assets.cancel', {
    // Only asks the question. The name `assetdel` refers to the action below, which does the
    // deletion with the id given here.
    assetdelask: (element) =>
      ask(
        L('حذف الأصل وعكس قيد إضافته؟', 'Delete the asset and reverse its addition entry?'),
        'assetdel',
        idOf(element),
        L('نعم', 'Yes'),
      ),
    assetdel: (element) => finish(() => deleteAsset(idOf(element)), L('تم الحذف', 'Deleted')),
    // Needs no id: `cancelLastDep` finds the run itself, so this page can cancel runs only one by
    // one from the end.
    depcancel: () => finish(cancelLastDep, L('تم إلغاء آخر دورة', 'Last run cancelled')),
  });
}
