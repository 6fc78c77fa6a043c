/*
 * Shows the asset audits as a list and each one as a page on which assets are scanned, and handles
 * starting and closing them. The page to show is chosen by UI.aa, which is set before going there.
 * Figures aren't stored by these screens: aaResult works them out from the audit each time a view
 * or the closing dialog is drawn. The current location, the unknown codes and the chosen tab are
 * kept in UI, so they outlast a redraw.
 */
import { printBtns } from '../../documents/places.ts';
import { type Html, html, NONE } from '../../kernel/html.ts';
import { S, UI } from '../../kernel/state.ts';
import { L, nm } from '../../kernel/texts.ts';
import { depMap } from '../../ledger/assets/assets.ts';
import { nbv } from '../../ledger/assets/depreciation.ts';
import { assetCat, employee } from '../../ledger/lookups.ts';
import { sum } from '../../ledger/money.ts';
import type { FixedAsset } from '../../ledger/records.ts';
import { D, docNo, fact, kpis, M, ownOrder, pill, Q } from '../../shell/cells.ts';
import { closeButton, openModal } from '../../shell/dialog.ts';
import { chk, fld, inp, sel, ticked, v } from '../../shell/fields.ts';
import { go } from '../../shell/frame.ts';
import { finish, guard } from '../../shell/guard.ts';
import { ico } from '../../shell/icons.ts';
import { ACT, idOf, ON, VIEWS, type ViewResult } from '../../shell/registries.ts';
import { tabs } from '../../shell/tables/filters.ts';
import { tbl } from '../../shell/tables/tables.ts';
import { bcLocations } from '../codes/printed-codes.ts';
import { scanHook } from '../scan/scan-dispatch.ts';
import { enterCode, scanField } from '../scan/scan-field.ts';
import { install as report } from './asset-audit-form.ts';
import type { AssetAudit } from './asset-audits.rules.ts';
import { type AuditResult, aaOf, aaResult, closeAudit, startAudit } from './asset-audits.ts';
import { aaScan } from './asset-scanning.ts';
import { install as tags } from './asset-tags.ts';
import '../scan/counting.css';

/** The screens of asset audits: the list, and the audit in which assets are scanned. */

type Audit = Readonly<AssetAudit>;

/**
 * An audit without a location covers all of them, which is what the empty choice in the dialog for
 * a new one stands for.
 */
const scopeOf = ({ loc }: Audit): string => loc || L('كل المواقع', 'All locations');

/**
 * Any status but open is shown as closed.
 */
const stateOf = ({ status }: Audit): Html => (status === 'open' ? pill('open', L('جارٍ', 'In progress')) : pill('closed'));

/** A number that should be 0. */
const faults = (count: number): Html => html`<span class="num ${count ? 'worse' : 'good'}">${count}</span>`;

/**
 * Found against expected, such as 4 / 5.
 */
const foundOf = ({ found, expected }: AuditResult): Html => html`<span class="num">${found.length} / ${expected.length}</span>`;

function auditList(): ViewResult {
  // The newest date comes first, and within a day the highest number. Sorting makes a new array,
  // so the order in the books stays. The result is worked out once per audit, since two columns
  // need it.
  const audits = S.assetAudits
    .toSorted((a, b) => b.date.localeCompare(a.date) || b.no.localeCompare(a.no))
    .map((audit) => ({ ...audit, figures: aaResult(audit) }));
  return {
    body: tbl(
      [
        { h: L('الرقم', 'Number'), f: ({ no }) => docNo(no) },
        { h: L('التاريخ', 'Date'), f: ({ date }) => D(date) },
        { h: L('النطاق', 'Scope'), f: scopeOf },
        { h: L('وُجد', 'Found'), n: true, f: ({ figures }) => foundOf(figures) },
        { h: L('مفقود', 'Missing'), n: true, f: ({ figures }) => faults(figures.missing.length) },
        { h: L('الحالة', 'Status'), f: stateOf },
      ],
      audits,
      {
        click: 'aaopen',
        emptyT: L('لا توجد جلسات جرد أصول', 'No asset audits yet'),
        empty: L(
          'اطبع ملصقات الأصول أولاً، ثم امسحها في كل موقع لتعرف المفقود والمنقول.',
          'Print asset tags first, then scan them in each location to find what is missing or moved.',
        ),
      },
    ),
    acts: html`
      <button class="btn" data-a="loclbl">${ico('label', 16)}<span class="lbl">${L('ملصقات المواقع', 'Location labels')}</span></button>
      <button class="btn primary" data-a="aanew">${ico('plus', 16)}<span class="lbl">${L('جرد أصول', 'New audit')}</span></button>
    `,
  };
}

function scanBar(): Html {
  // Sends what is scanned into the field aaq to aaScan. The field below has to carry the same id.
  // As the bar is only drawn for an open audit, a closed one doesn't set this up.
  scanHook('aaq', aaScan);
  const location = L('الموقع الحالي', 'Current location');
  // The location is written back from UI.aaLoc, so it survives when the page is drawn again after
  // a scan. The list only suggests known locations, and another name can be typed.
  return html`
    <section class="gun">
      <label class="place">
        <input
          class="in"
          id="aaloc"
          autocomplete="off"
          list="aalocs"
          value="${UI.aaLoc}"
          placeholder="${location}"
          aria-label="${location}"
          data-on="aaloc"
        >
        <datalist id="aalocs">${bcLocations().map((name) => html`<option value="${name}"></option>`)}</datalist>
      </label>
      <div class="find">
        ${scanField('aaq', L('امسح ملصق الأصل أو ملصق الموقع', 'Scan an asset tag or a location label'), 'aago')}
        <button class="btn primary" data-a="camscan" data-cont>${ico('cam', 20)}<span>${L('الكاميرا', 'Camera')}</span></button>
      </div>
    </section>
  `;
}

function figures(result: AuditResult, bookValue: (asset: Readonly<FixedAsset>) => number): Html {
  // Nothing is stored until there is a code to remember, hence the fallback to 0. The tile appears
  // only when there is at least one.
  const unknown = UI.aaBad?.length ?? 0;
  // The book value of the missing assets together, which is what would be lost if none of them
  // turned up.
  const lost = html`${L('قيمة دفترية ', 'Book value ')}${M(sum(result.missing, bookValue))}`;
  return kpis([
    [L('وُجد', 'Found'), foundOf(result)],
    [L('مفقود', 'Missing'), faults(result.missing.length), lost],
    [L('في غير موقعه', 'Wrong location'), Q(result.moved.length)],
    ...(unknown ? [[L('أكواد غير معروفة', 'Unknown codes'), Q(unknown)] as const] : []),
  ]);
}

/**
 * An empty name of the category or the custodian drops out before joining, so no separator is left
 * at either end.
 */
const assetCell = (asset: Readonly<FixedAsset>): Html => html`
  ${nm(asset)}
  <span class="s">${[nm(assetCat(asset.cat)), nm(employee(asset.custodian))].filter(Boolean).join(' · ')}</span>
`;

/**
 * One table serves all three tabs. It takes the book value as a function, so its rows and the
 * total above it are valued in the same way.
 */
function resultTable(result: AuditResult, bookValue: (asset: Readonly<FixedAsset>) => number): Html {
  const options = [
    ['missing', L('المفقود', 'Missing')],
    ['moved', L('في غير موقعه', 'Wrong location')],
    ['found', L('ما وُجد', 'Found')],
  ] as const;
  // The stored tab may be unset or name no option, and then the missing assets are shown. The tabs
  // get the same default, so the marked tab and the rows agree.
  const chosen = options.find(([key]) => key === UI.tab['aa'])?.[0] ?? 'missing';
  // Missing assets come as plain records, the others paired with the place where they were found.
  // Both are brought to one shape here. The id is that of the asset, since a click on a row opens
  // the asset.
  const rows =
    chosen === 'missing'
      ? result.missing.map((asset) => ({ id: asset.id, asset, loc: '' }))
      : result[chosen].map(({ asset, loc }) => ({ id: asset.id, asset, loc }));
  return html`
    ${tabs('aa', options, 'missing')}
    ${tbl(
      [
        { h: L('الرمز', 'Code'), f: ({ asset }) => html`<span class="num code">${asset.code}</span>` },
        { h: L('الأصل', 'Asset'), f: ({ asset }) => assetCell(asset) },
        { h: L('الموقع المسجل', 'Registered'), f: ({ asset }) => asset.location || D('') },
        { h: L('وُجد في', 'Found at'), f: ({ loc }) => loc || D('') },
        { h: L('القيمة الدفترية', 'Book value'), n: true, f: ({ asset }) => M(bookValue(asset)) },
      ],
      rows,
      { click: 'assetview', emptyT: chosen === 'missing' ? L('لا يوجد مفقود', 'Nothing missing') : L('لا توجد', 'None') },
    )}
  `;
}

/**
 * Draws an open audit with the scan bar and the button that closes it, and a closed one with the
 * same figures and table but without these two.
 */
function auditView(): ViewResult {
  const audit = aaOf(UI.aa);
  // UI.aa may name no audit, for example before one has been opened. The move to the list waits
  // until this view has returned, so that it doesn't start in the middle of drawing.
  if (!audit) {
    setTimeout(() => go('asset-audit'));
    return { body: NONE };
  }
  const result = aaResult(audit);
  // Gathered once per drawing and handed to each valuation, instead of being collected again for
  // every asset.
  const posted = depMap();
  const bookValue = (asset: Readonly<FixedAsset>): number => nbv(asset, undefined, posted);
  const isOpen = audit.status === 'open';
  const body = html`
    <p class="cstate">
      <b class="num">${audit.no}</b>
      <b>${ownOrder(scopeOf(audit))}</b>
      ${stateOf(audit)}
      ${audit.note && html`<small>${ownOrder(audit.note)}</small>`}
    </p>
    ${isOpen && scanBar()}
    ${figures(result, bookValue)}
    ${resultTable(result, bookValue)}
  `;
  // An open audit gets a wrapper with the class for scanning pages, which a closed one has no use
  // for.
  return {
    body: isOpen ? html`<div class="scans">${body}</div>` : body,
    acts: html`
      <button class="btn ghost wideonly" data-a="go" data-r="asset-audit"><span class="lbl">${L('الجلسات', 'Audits')}</span></button>
      ${printBtns('aaudit', audit.id) ?? NONE}
      ${
        isOpen &&
        html`
          <button class="btn primary" data-a="aaclose" data-id="${audit.id}">
            ${ico('check', 16)}<span class="lbl">${L('إغلاق الجرد', 'Close audit')}</span>
          </button>
        `
      }
    `,
  };
}

/**
 * Asks for the scope and a note. Nothing is saved before the start button is pressed.
 */
function newDialog(): void {
  // Only places where an active asset is registered are offered, each once. With assets in Office,
  // Office and Store the choices are Office and Store, besides all locations.
  const locations = S.assets.flatMap(({ status, location }) => (status === 'active' && location ? [location] : []));
  const options = [...new Set(locations)].map((name) => [name, name] as const);
  openModal({
    title: L('جرد الأصول الثابتة', 'Fixed asset audit'),
    body: html`
      <div class="fgrid">
        ${fld(L('النطاق', 'Scope'), sel('aa_loc', options, '', { ph: L('كل المواقع', 'All locations') }), 'full')}
        ${fld(L('ملاحظة', 'Note'), inp('aa_note'), 'full')}
      </div>
    `,
    foot: html`
      <button class="btn primary" data-a="aacreate">${L('بدء الجرد', 'Start')}</button>
      ${closeButton()}
    `,
  });
}

/**
 * The id has to be set before the move, because the view reads it from there.
 */
function open(id: string): void {
  UI.aa = id;
  go('aaudit');
}

/**
 * Shows what closing will settle and asks whether to correct the register. Nothing changes until
 * the button in the footer is pressed.
 */
function closeDialog(id: string): void {
  const audit = aaOf(id);
  if (!audit) return;
  // The counts are those at the moment of opening. The box for updating locations is offered,
  // already ticked, only if some asset was found elsewhere.
  const { found, missing, moved } = aaResult(audit);
  openModal({
    title: html`${L('إغلاق جرد الأصول · ', 'Close asset audit · ')}<span class="num">${audit.no}</span>`,
    body: html`
      <dl class="facts">
        ${fact(L('وُجد', 'Found'), Q(found.length))}
        ${fact(L('مفقود', 'Missing'), Q(missing.length))}
        ${fact(L('في غير موقعه', 'Wrong location'), Q(moved.length))}
      </dl>
      ${
        moved.length > 0 &&
        chk(
          'aa_upd',
          true,
          L(
            'تحديث مواقع الأصول المنقولة في السجل حسب ما وُجد',
            'Update the register with the locations where moved assets were found',
          ),
        )
      }
      <p class="hint">
        ${L(
          'الأصول المفقودة لا تُستبعد تلقائياً. راجعها ثم استبعدها من سجل الأصول إن ثبت فقدها.',
          'Missing assets are not disposed automatically. Investigate, then dispose of them in the register if confirmed lost.',
        )}
      </p>
    `,
    foot: html`
      <button class="btn primary" data-a="aaclosego" data-id="${id}">${L('إغلاق', 'Close')}</button>
      ${closeButton()}
    `,
  });
}

/**
 * Puts in place all that asset audits need on screen and paper, the tags and the printed report
 * included.
 */
export function install(): void {
  tags();
  report();
  VIEWS.add({ 'asset-audit': auditList, aaudit: auditView });
  // Keeps the typed location without spaces around it. One of spaces only becomes empty.
  ON.add({
    aaloc(field) {
      UI.aaLoc = field.value.trim();
    },
  });
  // Looking at an audit and entering a code are registered without a right, unlike the actions
  // below, which change the audits themselves.
  ACT.add(null, {
    aaopen: (row) => open(idOf(row)),
    aago: enterCode,
  });
  ACT.add('assets.create', {
    aanew: newDialog,
    aacreate() {
      // If the start is refused there is no audit to open, and the dialog stays as it was filled
      // in.
      const audit = guard(() => startAudit(v('aa_loc'), v('aa_note')));
      if (audit) open(audit.id);
    },
    aaclose: (button) => closeDialog(idOf(button)),
    // The tick is read when the button is pressed, so the last choice in the dialog counts.
    aaclosego: (button) => finish(() => closeAudit(idOf(button), ticked('aa_upd')), L('أُغلق الجرد', 'Audit closed')),
  });
}
