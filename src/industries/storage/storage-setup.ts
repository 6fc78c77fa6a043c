import { type Html, html } from '../../kernel/html.ts';
import { slot } from '../../kernel/slot.ts';
import { S, UI } from '../../kernel/state.ts';
import { L, ltr, nm } from '../../kernel/texts.ts';
import { contact } from '../../ledger/lookups.ts';
import { nextCode } from '../../ledger/numbers.ts';
import { D, Q } from '../../shell/cells.ts';
import { closeModal, openModal } from '../../shell/dialog.ts';
import { chk, fld, inp, type Option, sel, ticked, v, vn } from '../../shell/fields.ts';
import { refresh } from '../../shell/frame.ts';
import { finish, guard } from '../../shell/guard.ts';
import { ico } from '../../shell/icons.ts';
import { activePill, codeCell } from '../../shell/master-data/master.ts';
import { xFoot } from '../../shell/module-kit.ts';
import { choices, recordSel } from '../../shell/options.ts';
import { ACT, idOf, type ViewResult } from '../../shell/registries.ts';
import { fv, match, searchBox, tabs } from '../../shell/tables/filters.ts';
import { tbl } from '../../shell/tables/tables.ts';
import { palletsIn, wClients, wSku, wStock, wTemp, wZone } from './custody.ts';
import { type StorageZone, TEMPS, type Temperature } from './storage.rules.ts';
import { clientName, wTempTag } from './storage-cells.ts';
import { wBlankLine, wEditor, wRead } from './storage-editor.ts';
import { saveSku, saveZone } from './storage-master.ts';
import { ratesTab } from './storage-rates.ts';
import type { StorageSku } from './storage-records.rules.ts';
import { clientFilter } from './storage-stock.ts';

/** Zones, clients' items and prices. */

const CLASSES = Object.keys(TEMPS) as Temperature[];

const addButton = (action: string, caption: string): Html => html`
  <button class="btn primary" data-a="${action}">${ico('plus', 16)}${caption}</button>
`;

function zonesTab(): Html {
  const balances = wStock();
  return html`
    <section class="panel">
      <header class="ph">
        <h2>${L('مناطق التخزين', 'Storage zones')}</h2>
        <span class="end">${addButton('wmsznew', L('منطقة', 'Zone'))}</span>
      </header>
      ${tbl(
        [
          { h: L('الرمز', 'Code'), f: codeCell },
          { h: L('المنطقة', 'Zone'), f: (zone) => html`<b>${nm(zone)}</b>` },
          { h: L('نوع التخزين', 'Type'), f: (zone) => html`${wTempTag(zone.temp)} <span class="num">${zone.range}</span>` },
          { h: L('السعة (منصة)', 'Capacity (pallets)'), n: true, f: (zone) => Q(zone.cap) },
          { h: L('المشغول', 'Used'), n: true, f: (zone) => Q(palletsIn(balances, zone.id)) },
          { h: L('الحالة', 'Status'), f: activePill },
        ],
        S.wmsZones,
        { click: 'wmszedit' },
      )}
    </section>
  `;
}

const requirements = ({ temp, expiry }: StorageSku): Html => html`
  ${wTempTag(temp)} ${expiry && html`<span class="tag">${L('تاريخ انتهاء', 'expiry')}</span>`}
`;

/** Buttons that modules put before the search of the clients' items. */
export const SKU_TOOLS = slot<[], Html>();

/** The clients' items that the chosen client and the search leave. */
export function shownSkus(): StorageSku[] {
  const client = fv('wkct');
  return S.wmsSkus.filter(({ ct, code, ar, en }) => (!client || ct === client) && match('wsku', code, ar, en, clientName(ct)));
}

function skusTab(): Html {
  const skus = shownSkus();
  return html`
    <div class="toolbar">
      ${SKU_TOOLS()}
      ${searchBox('wsku', L('ابحث بالاسم أو الرمز', 'Search name or code'))}
      ${clientFilter('wkct')}
      ${addButton('wmsknew', L('صنف', 'Item'))}
    </div>
    ${tbl(
      [
        { h: L('العميل', 'Client'), f: (sku) => clientName(sku.ct) },
        { h: L('الرمز', 'Code'), f: codeCell },
        { h: L('الصنف', 'Item'), f: (sku) => html`<b>${nm(sku)}</b>` },
        { h: L('الوحدة', 'Unit'), f: (sku) => sku.unit },
        { h: L('وحدات في المنصة', 'Units per pallet'), n: true, f: (sku) => (sku.perPallet ? Q(sku.perPallet) : D('')) },
        { h: L('يتطلب', 'Requires'), f: requirements },
      ],
      skus,
      {
        click: 'wmskedit',
        emptyT: L('لا توجد أصناف', 'No items'),
        empty: L('أضف أصناف كل عميل بوحدتها وعدد الوحدات في المنصة', "Add each client's items with unit and units per pallet"),
      },
    )}
  `;
}

export function storageSetup(): ViewResult {
  const options = [
    ['zones', L('مناطق التخزين', 'Storage zones')],
    ['skus', L('أصناف العملاء', 'Client items')],
    ['rates', L('الأسعار', 'Rates')],
  ] as const;
  const content = { skus: skusTab, rates: ratesTab }[UI.tab['wset'] ?? ''] ?? zonesTab;
  return { body: html`${tabs('wset', options, 'zones')}${content()}` };
}

const newZone = (): Omit<StorageZone, 'id'> => ({
  code: nextCode(S.wmsZones, 'Z-', 2),
  ar: '',
  en: '',
  temp: 'ambient',
  range: TEMPS.ambient[2],
  cap: 200,
  active: true,
});

function wZoneForm(id = ''): void {
  const stored = wZone(id);
  const zone = stored ?? newZone();
  const classes = CLASSES.map((temp): Option => [temp, `${wTemp(temp)} · ${ltr(TEMPS[temp][2])}`]);
  openModal({
    title: stored ? L('تعديل منطقة', 'Edit zone') : L('منطقة تخزين جديدة', 'New storage zone'),
    body: html`
      <div class="fgrid">
        ${fld(L('الرمز', 'Code'), inp('z_code', zone.code, { ltr: true }), '', true)}
        ${fld(L('الاسم', 'Name'), inp('z_ar', zone.ar), '', true)}
        ${fld(L('الاسم بالإنجليزية', 'Name (English)'), inp('z_en', zone.en, { ltr: true }))}
        ${fld(L('نوع التخزين', 'Storage type'), sel('z_temp', classes, zone.temp))}
        ${fld(L('نطاق الحرارة', 'Temperature range'), inp('z_range', zone.range, { ltr: true }))}
        ${fld(L('السعة بالمنصات', 'Capacity in pallets'), inp('z_cap', zone.cap, { type: 'number' }))}
        ${chk('z_active', zone.active, L('نشطة', 'Active'))}
      </div>
    `,
    foot: xFoot('wmszsave', id),
  });
}

const enteredZone = (): Omit<StorageZone, 'id'> => ({
  code: v('z_code'),
  ar: v('z_ar'),
  en: v('z_en'),
  temp: v('z_temp') as Temperature,
  range: v('z_range'),
  cap: vn('z_cap'),
  active: ticked('z_active'),
});

const newSku = (ct: string): Omit<StorageSku, 'id' | 'active'> => ({
  ct,
  code: '',
  ar: '',
  en: '',
  barcode: '',
  unit: L('كرتون', 'carton'),
  perPallet: 40,
  temp: 'ambient',
  expiry: false,
});

/** The form of a client's item. From the editor of a receipt it leads back there. */
function wSkuForm(id = '', ct = '', fromEditor = false): void {
  const stored = wSku(id);
  const sku = stored ?? newSku(ct);
  const client = recordSel('k_ct', choices(wClients()), sku.ct, contact, { ph: L('اختر العميل', 'Choose client') });
  const classes = CLASSES.map((temp): Option => [temp, wTemp(temp)]);
  const barcode = inp('k_barcode', sku.barcode, { ltr: true, ph: L('امسحه أو اكتبه', 'Scan or type it') });
  openModal({
    cls: 'mid',
    title: stored ? L('تعديل صنف عميل', 'Edit client item') : L('صنف جديد لعميل', 'New client item'),
    body: html`
      <div class="fgrid">
        ${fld(L('العميل', 'Client'), client, 'span2', true)}
        ${fld(L('رمز الصنف لدى العميل', 'Client item code'), inp('k_code', sku.code, { ltr: true }), '', true)}
        ${fld(L('اسم الصنف', 'Item name'), inp('k_ar', sku.ar), '', true)}
        ${fld(L('الاسم بالإنجليزية', 'Name (English)'), inp('k_en', sku.en, { ltr: true }))}
        ${fld(L('الباركود', 'Barcode'), barcode)}
        ${fld(L('الوحدة', 'Unit'), inp('k_unit', sku.unit))}
        ${fld(L('وحدات في المنصة', 'Units per pallet'), inp('k_per', sku.perPallet || '', { type: 'number' }))}
        ${fld(L('يتطلب تخزين', 'Requires storage'), sel('k_temp', classes, sku.temp))}
        ${chk('k_expiry', sku.expiry, L('يتطلب رقم دفعة وتاريخ انتهاء', 'Requires lot and expiry'))}
      </div>
    `,
    foot: fromEditor
      ? html`
        <button class="btn primary" data-a="wmsksave" data-k="editor">${ico('check')}${L('حفظ', 'Save')}</button>
        <button class="btn ghost" data-a="wmsback">${L('إلغاء', 'Cancel')}</button>
      `
      : xFoot('wmsksave', id),
  });
}

const enteredSku = (): Omit<StorageSku, 'id' | 'active'> => ({
  ct: v('k_ct'),
  code: v('k_code'),
  ar: v('k_ar'),
  en: v('k_en'),
  barcode: v('k_barcode'),
  unit: v('k_unit'),
  perPallet: vn('k_per'),
  temp: v('k_temp') as Temperature,
  expiry: ticked('k_expiry'),
});

/** Saves a new item and puts it into the receipt that is being entered. */
function saveForEditor(): void {
  const sku = guard(() => saveSku('', enteredSku()), L('تم الحفظ', 'Saved'));
  if (!sku) return;
  const { wd } = UI;
  if (!wd) {
    closeModal();
    refresh();
    return;
  }
  const line = wd.lines.find((line) => !line.sku) ?? wBlankLine();
  if (!wd.lines.includes(line)) wd.lines.push(line);
  line.sku = sku.id;
  wd.ct = sku.ct;
  wEditor();
}

export function install(): void {
  ACT.add('inv.create', {
    wmsznew: () => wZoneForm(),
    wmszsave: (button) => finish(() => saveZone(idOf(button), enteredZone()), L('تم الحفظ', 'Saved')),
    wmsknew({ dataset }) {
      const fromEditor = dataset['k'] === 'editor';
      if (fromEditor) wRead();
      wSkuForm('', fromEditor ? UI.wd?.ct : fv('wkct'), fromEditor);
    },
    wmsksave(button) {
      if (button.dataset['k'] === 'editor') saveForEditor();
      else finish(() => saveSku(idOf(button), enteredSku()), L('تم الحفظ', 'Saved'));
    },
  });
  ACT.add('inv.view', {
    wmszedit: (row) => wZoneForm(idOf(row)),
    wmskedit: (row) => wSkuForm(idOf(row)),
  });
}
