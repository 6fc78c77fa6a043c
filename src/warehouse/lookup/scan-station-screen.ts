/*
 * Draws the scan station and keeps its list of recent scans. A code from the `scanq` field reaches
 * `receive`, which writes it to `UI.scanLog`, lets `scanLookup` show what it is, and redraws the
 * station if it is still in view. The log lives in the UI state, so it outlasts a redraw and a
 * change of screen. `install` adds the view and the action of the field.
 */
import { nowISO } from '../../kernel/clock.ts';
import { type Html, html } from '../../kernel/html.ts';
import { UI } from '../../kernel/state.ts';
import { L } from '../../kernel/texts.ts';
import { localTime } from '../../ledger/dates.ts';
import { put } from '../../shell/fields.ts';
import { refresh } from '../../shell/frame.ts';
import { ico } from '../../shell/icons.ts';
import { ACT, VIEWS } from '../../shell/registries.ts';
import { ROUTES } from '../../shell/routes.ts';
import { tbl } from '../../shell/tables/tables.ts';
import { canRoute } from '../../tenancy/rights.ts';
import { bcResolve, type ScanResult } from '../codes/code-resolver.ts';
import { scanHook } from '../scan/scan-dispatch.ts';
import { enterCode, scanField } from '../scan/scan-field.ts';
import { scanLookup, scanName } from './lookup-card.ts';
import '../scan/scanning.css';

/** The screen on which anything can be scanned. */

declare module '../../kernel/state.ts' {
  // Merged into the shared UI state, so that `UI.scanLog` is typed wherever that state is used.
  interface UiState {
    /** The latest scans of the scan station, newest first. */
    scanLog: ScanLogEntry[];
  }
}

interface ScanLogEntry {
  /**
   * The code as it was received, kept for unknown scans too.
   */
  code: string;
  /** Local time, HH:MM:SS. */
  at: string;
  /** What the code stands for. */
  r: string;
  /** Whether it was found. */
  ok: boolean;
}

// Set while the module loads, because the table reads the list before anything has been scanned.
UI.scanLog = [];
const LOGGED = 30;

/** Screens to which the station leads. */
const SHORTCUTS = (): [route: string, icon: string, name: string, note: string][] => [
  [
    'counts',
    'count',
    L('جلسات الجرد', 'Stock counts'),
    L('جرد بالمسح وتسوية الفروقات', 'Count by scanning and post the differences'),
  ],
  ['grn', 'down', L('استلام بضاعة', 'Receive goods'), L('امسح الأصناف عند الاستلام', 'Scan items as they arrive')],
  ['dn', 'up', L('تسليم بضاعة', 'Deliver goods'), L('امسح الأصناف عند التسليم', 'Scan items as they leave')],
  ['asset-audit', 'scan', L('جرد الأصول', 'Asset audit'), L('امسح ملصقات الأصول في كل موقع', 'Scan asset tags room by room')],
  ['bins', 'grid', L('مواقع التخزين', 'Storage bins'), L('الرفوف والممرات وملصقاتها', 'Aisles, racks and their labels')],
  ['wmsin', 'pallet', L('التخزين للغير', 'Third-party storage'), L('ملصقات المنصات وإذن الاستلام', 'Pallet labels and receipts')],
];

/**
 * The tile is a `div` with the role of a button and a tab stop. The `go` action takes the route
 * from `data-r`.
 */
const shortcut = ([route, icon, name, note]: ReturnType<typeof SHORTCUTS>[number]): Html => html`
  <div class="tile" role="button" tabindex="0" data-a="go" data-r="${route}">
    ${ico(icon)}
    <b>${name}</b>
    <p class="hint">${note}</p>
  </div>
`;

const scanTable = (): Html =>
  tbl(
    [
      { h: L('الوقت', 'Time'), f: ({ at }) => html`<span class="num">${at}</span>` },
      { h: L('الكود', 'Code'), f: ({ code }) => html`<span class="num">${code}</span>` },
      {
        h: L('النتيجة', 'Result'),
        // The flag decides, not the text: something that was found but has an empty name is not
        // shown as unknown.
        f: ({ ok, r }) => (ok ? r : html`<span class="bcerr">${L('غير معروف', 'Unknown')}</span>`),
      },
    ],
    UI.scanLog,
    { emptyT: L('لم يُمسح شيء بعد', 'Nothing scanned yet') },
  );

/** What was scanned, with the lot or the serial number of its code. */
const described = (result: ScanResult): string =>
  [scanName(result), ...(result.t === 'item' ? [result.lot, result.sn] : [])].filter(Boolean).join(' · ');

/** Logs a scan and shows what it is. */
function receive(code: string): void {
  // Resolved here for the log entry; `scanLookup` resolves the code once more for itself.
  const result = bcResolve(code);
  // Cuts off the date and the character after it, 11 in all: 2026-03-05T14:07:09 becomes 14:07:09.
  const at = localTime(nowISO()).slice(11);
  // The new scan goes in front and the list is cut to `LOGGED`, so with 30 entries present the
  // oldest one drops out. Unknown codes are logged as well, with an empty text.
  UI.scanLog = [{ code, at, r: result ? described(result) : '', ok: !!result }, ...UI.scanLog].slice(0, LOGGED);
  put('scanq');
  scanLookup(code);
  // The lookup may have led to another screen or opened a dialog. The station is redrawn only
  // while it is still the route and no element `ov` is in the page; otherwise the new entry
  // appears at the next drawing, as it is already in the log.
  if (UI.route === 'scan' && !document.getElementById('ov')) refresh();
}

function stationView(): Html {
  // Done at each drawing, so that codes for `scanq` go to `receive`.
  scanHook('scanq', receive);
  // On arrival. On touch devices the keyboard would cover the screen.
  if (!document.getElementById('scanq') && !matchMedia('(pointer: coarse)').matches) UI.focus = 'scanq';
  // A tile is shown only if its route is registered and open to the user, so the tiles vary with
  // the installed modules and the user's rights.
  return html`
    <section class="station">
      <h2>${L('امسح أي باركود', 'Scan any barcode')}</h2>
      <p class="hint">
        ${L(
          'صنف، عبوة، تشغيلة، رقم تسلسلي، أصل، موقع أو منصة. القارئ يعمل من أي شاشة، والكاميرا للجوال.',
          'An item, pack, lot, serial, asset, bin or pallet. The scanner works on any screen; use the camera on a phone.',
        )}
      </p>
      <div class="find">
        ${scanField('scanq', L('امسح أو اكتب الكود ثم Enter', 'Scan or type the code, then Enter'), 'scango')}
        <button class="btn primary" data-a="camscan">${ico('cam')}${L('الكاميرا', 'Camera')}</button>
      </div>
    </section>
    <div class="tiles">
      ${SHORTCUTS()
        .filter(([route]) => ROUTES.has(route) && canRoute(route))
        .map(shortcut)}
    </div>
    <section class="panel">
      <header class="ph"><h2>${L('آخر ما مُسح', 'Recently scanned')}</h2></header>
      ${scanTable()}
    </section>
  `;
}

export function install(): void {
  // The key must equal the `scan` route of the menu, and `scango` the action name given to
  // `scanField`.
  VIEWS.add({ scan: stationView });
  ACT.add(null, { scango: enterCode });
}
