/*
 * Draws the storage bins of one warehouse and opens the dialogs that add one bin or a whole range.
 * `install` registers the view, the field handler and the button actions under the names that the
 * markup repeats in `click`, `on` and `data-a`. The toolbar buttons hand on the shown warehouse in
 * `data-wh`, while the dialog actions read their fields by id. The rules for bins are applied in
 * `bins.ts`; the filter `UI.f['binwh']` decides which warehouse is drawn.
 */
import { type Html, html } from '../../kernel/html.ts';
import { redraw } from '../../kernel/morph.ts';
import { S, UI } from '../../kernel/state.ts';
import { counted, errMsg, L, TErr } from '../../kernel/texts.ts';
import { wh } from '../../ledger/lookups.ts';
import { r4 } from '../../ledger/money.ts';
import { Q } from '../../shell/cells.ts';
import { closeButton, openModal } from '../../shell/dialog.ts';
import { fld, inp, sel, v, vn } from '../../shell/fields.ts';
import { finish } from '../../shell/guard.ts';
import { ico } from '../../shell/icons.ts';
import { toast } from '../../shell/messages.ts';
import { OPT } from '../../shell/options.ts';
import { ACT, idOf, ON, VIEWS, type ViewResult } from '../../shell/registries.ts';
import { match, searchBox, seg } from '../../shell/tables/filters.ts';
import { tbl } from '../../shell/tables/tables.ts';
import type { Bin } from '../bins.rules.ts';
import { bcBinCode } from '../codes/printed-codes.ts';
import { type LabelOptions, labelsDialog } from '../labels/label-dialog.ts';
import { lblBin } from '../labels/labels.ts';
import { binMap, binsOf } from '../tracking/slots.ts';
import { binCard } from './bin-card.ts';
import { type BinRange, binGenCodes, createBin, createBins, deactivateBin, deleteBin, missingBins } from './bins.ts';

/** The screen of storage bins. */

const shownWarehouse = (): string => {
  // The filter counts only while its warehouse is still on offer; otherwise the first one offered
  // is shown, and an empty id stands for no warehouse at all.
  const offered = OPT.whs();
  const chosen = UI.f['binwh'];
  return String(offered.find(([id]) => id === chosen)?.[0] ?? offered[0]?.[0] ?? '');
};

/**
 * The table and the label button share this search, so labels are printed for the bins that the
 * search finds.
 */
const foundBins = (whId: string): Bin[] => binsOf(whId).filter(({ code, note }) => match('bins', code, note));

function binTable(whId: string): Html {
  // Built once per drawing and looked up by bin code. Codes are unique only within a warehouse, so
  // the map must be that of `whId`.
  const contents = binMap(whId);
  return tbl(
    [
      {
        h: L('الموقع', 'Bin'),
        f: ({ code, note }) => html`<b class="num">${code}</b>${note && html`<span class="s">${note}</span>`}`,
      },
      { h: L('الباركود', 'Barcode'), f: (bin) => html`<span class="num">${bcBinCode(bin)}</span>` },
      {
        h: L('أصناف', 'Items'),
        n: true,
        // Counts distinct items with a positive quantity: rows of PIPE 5, PIPE 2 and BOLT -5 give
        // 1. The quantity column adds up the same rows, negative ones too, and gets 2. A bin
        // without rows counts 0.
        f: ({ code }) => Q(new Set(contents.get(code)?.flatMap(({ item, qty }) => (qty > 0 ? [item] : []))).size),
      },
      { h: L('الكمية', 'Qty'), n: true, f: ({ code }) => Q(r4(contents.get(code)?.reduce((total, { qty }) => total + qty, 0))) },
    ],
    foundBins(whId),
    {
      click: 'bincard',
      emptyT: L('لا توجد مواقع في هذا المستودع', 'No bins in this warehouse'),
      empty: L('أنشئ المواقع دفعة واحدة بالممرات والرفوف والمستويات.', 'Create bins in one go from aisles, racks and levels.'),
    },
  );
}

function binsView(): ViewResult {
  const whId = shownWarehouse();
  const warehouses = OPT.whs().map(([id]): [string, string] => [String(id), wh(String(id))?.code ?? '']);
  // The warehouse is fixed in the button when it is drawn, so the action applies to the one on
  // display.
  const button = (action: string, icon: string, caption: string, classes = ''): Html => html`
    <button class="btn${classes}" data-a="${action}" data-wh="${whId}">${ico(icon, 16)}<span class="lbl">${caption}</span></button>
  `;
  return {
    body: html`
      <div class="toolbar">
        ${searchBox('bins', L('ابحث برمز الموقع', 'Search bin code'))}
        ${seg('filt', warehouses, whId, { key: 'binwh', label: L('المستودع', 'Warehouse') })}
      </div>
      ${binTable(whId)}
      <p class="hint">
        ${L(
          'عند تفعيل المواقع يظهر عمود "الموقع" في الاستلام والتسليم والتحويل، ويقترح النظام آخر موقع استُخدم للصنف، ويصرف تلقائياً من الأقرب انتهاءً ثم بترتيب المواقع.',
          'Once bins exist, receipts, deliveries and transfers get a Bin column; the last bin used for the item is suggested, and picking goes first-to-expire, then in bin order.',
        )}
      </p>
    `,
    acts: html`
      ${button('binlbl', 'label', L('ملصقات', 'Labels'))}
      ${button('binone', 'plus', L('موقع', 'Bin'))}
      ${button('bingen', 'grid', L('إنشاء مواقع', 'Create bins'), ' primary')}
    `,
  };
}

/**
 * Both dialogs use the id `bn_wh`, which `create` and the preview read. `on` names the handler to
 * run on a change.
 */
const warehouseField = (chosen: string | undefined, on = ''): Html =>
  fld(L('المستودع', 'Warehouse'), sel('bn_wh', OPT.whs(), chosen, { on }), 'full', true);

/**
 * The code may be typed in lower case or with spaces around it; `createBin` tidies and checks it.
 */
const oneDialog = (whId: string | undefined): void =>
  openModal({
    title: L('موقع تخزين', 'Storage bin'),
    body: html`
      <div class="fgrid">
        ${warehouseField(whId)}
        ${fld(L('رمز الموقع', 'Bin code'), inp('bn_code', '', { ltr: true, ph: 'A-01-1' }), '', true)}
        ${fld(L('ملاحظة', 'Note'), inp('bn_note'))}
      </div>
    `,
    foot: html`
      <button class="btn primary" data-a="binsave">${L('حفظ', 'Save')}</button>
      ${closeButton()}
    `,
  });

/**
 * Hands over the fields as typed. Rounding and order are settled by `binGenCodes`, where racks
 * from 5 to 2 give rack 5 alone.
 */
const entered = (): BinRange => ({
  aisles: v('bg_aisles'),
  racks: [vn('bg_r1'), vn('bg_r2')],
  levels: [vn('bg_l1'), vn('bg_l2')],
});

function preview(whId: string, range: BinRange): Html {
  // Comes before `missingBins`, which would refuse an empty range, so that half-filled fields get
  // a prompt instead of an error.
  if (!binGenCodes(range).length) return html`${L('أدخل الممرات والرفوف', 'Enter aisles and racks')}`;
  let codes: string[];
  try {
    // `createBins` takes its codes from the same function, so the count and the refusals shown
    // here are those that saving would meet with the same data.
    codes = missingBins(whId, range);
  } catch (error) {
    // Only refusals meant for the user become text; any other error is passed on.
    if (!(error instanceof TErr)) throw error;
    return html`${errMsg(error)}`;
  }
  // Shows the first four codes, and after them the last if there are more. The preset in an empty
  // warehouse reads A-01-1 to A-01-4 … C-10-4, with a count of 120.
  const shown = html.join(
    codes.slice(0, 4).map((code) => html`<span class="num">${code}</span>`),
    L('، ', ', '),
  );
  return html`
    ${L('سيتم إنشاء ', 'Will create ')}${counted(codes.length, ['موقع واحد', 'موقعين', '# مواقع', '# موقعاً'], ['1 bin', '# bins'])}: ${shown}${
      codes.length > 4 && html` … <span class="num">${codes.at(-1)}</span>`
    }
  `;
}

/**
 * Fills both the fields and the first preview, so the two agree when the dialog opens: 3 aisles ×
 * 10 racks × 4 levels.
 */
const PRESET: BinRange = { aisles: 'A-C', racks: [1, 10], levels: [1, 4] };

function manyDialog(whId: string | undefined): void {
  const number = (id: string, caption: string, value: number): Html =>
    fld(caption, inp(id, value, { type: 'number', on: 'bgprev' }));
  const { aisles, racks, levels } = PRESET;
  // The first preview is worked out from `whId` and `PRESET`, because the fields cannot be read
  // before the dialog exists. Later ones come from `bgprev`, which redraws `bg_prev`.
  openModal({
    title: L('إنشاء مواقع التخزين', 'Create storage bins'),
    body: html`
      <div class="fgrid">
        ${warehouseField(whId, 'bgprev')}
        ${fld(L('الممرات', 'Aisles'), inp('bg_aisles', aisles, { ltr: true, on: 'bgprev' }), 'full', true)}
        ${number('bg_r1', L('الرفوف من', 'Racks from'), racks[0])}
        ${number('bg_r2', L('إلى', 'to'), racks[1])}
        ${number('bg_l1', L('المستويات من', 'Levels from'), levels[0])}
        ${number('bg_l2', L('إلى', 'to'), levels[1])}
      </div>
      <p id="bg_prev" role="status">${preview(whId ?? '', PRESET)}</p>
      <p class="hint">
        ${L(
          'الصيغة: ممر-رف-مستوى مثل A-01-1. اكتب الممرات كمدى A-C أو قائمة A,B,D. المواقع الموجودة لا تتكرر.',
          'Format: aisle-rack-level such as A-01-1. Enter aisles as a range A-C or a list A,B,D. Existing bins are skipped.',
        )}
      </p>
    `,
    foot: html`
      <button class="btn primary" data-a="bingengo">${L('إنشاء', 'Create')}</button>
      ${closeButton()}
    `,
  });
}

/** Creates bins and shows their warehouse. */
const create = (run: (whId: string) => void, done: string): void => {
  // Read once, so that the bins and the filter get the same warehouse.
  const whId = v('bn_wh');
  finish(() => {
    run(whId);
    // Follows `run`, so a refusal thrown there leaves the filter unchanged.
    UI.f['binwh'] = whId;
  }, done);
};

/**
 * `more` is spread last and can therefore override the title and `noPrice`.
 */
function printLabels(bins: readonly Bin[], more: LabelOptions = {}): void {
  if (bins.length) labelsDialog(bins.map(lblBin), { title: L('ملصقات المواقع', 'Bin labels'), noPrice: true, ...more });
  else toast(L('لا توجد مواقع', 'No bins'), true);
}

/**
 * A list, so that a bin that is gone by the time of the click gives an empty one: `bincard` then
 * does nothing, and `printLabels` reports that there are no bins.
 */
const named = (element: HTMLElement): Bin[] => S.bins.filter(({ id }) => id === idOf(element));

export function install(): void {
  VIEWS.add({ bins: binsView });
  ON.add({ bgprev: () => redraw('bg_prev', preview(v('bn_wh'), entered())) });
  // Actions that leave the bins unchanged are registered under `null`, those that create or
  // deactivate under `inv.create`, and deletion under `inv.cancel`.
  ACT.add(null, {
    bincard: (row) => named(row).forEach(binCard),
    binlbl1: (button) => printLabels(named(button), { tpl: 'th-10050' }),
    // Searches again on the click, so the labels follow the search text of that moment.
    binlbl: ({ dataset }) => printLabels(foundBins(dataset['wh'] ?? '')),
  });
  ACT.add('inv.create', {
    binone: ({ dataset }) => oneDialog(dataset['wh']),
    binsave: () => create((whId) => createBin(whId, v('bn_code'), v('bn_note')), L('تم الحفظ', 'Saved')),
    bingen: ({ dataset }) => manyDialog(dataset['wh']),
    // The missing codes are worked out anew here, not taken from the preview, so bins added in the
    // meantime are skipped.
    bingengo: () => create((whId) => createBins(whId, entered()), L('تم إنشاء المواقع', 'Bins created')),
    binoff: (button) => finish(() => deactivateBin(idOf(button)), L('تم الإيقاف', 'Deactivated')),
  });
  ACT.add('inv.cancel', {
    bindel: (button) => finish(() => deleteBin(idOf(button)), L('تم الحذف', 'Deleted')),
  });
}
