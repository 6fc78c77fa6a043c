/*
 * Runs the dialog in which scanned codes are counted against a stock document. `openVerification`
 * puts an empty count in `UI.hv`, `hvScan` adds each code to it and redraws the progress, and
 * `save` stores the outcome on the document and returns to its view. The counts live only in
 * `UI.hv` until they are saved, and opening the dialog again starts from zero. What is expected is
 * derived from the document's lines on each scan and each redraw, never kept in the state.
 */
import { stockDocView } from '../../documents/stock/stock-view.ts';
import { type Html, html } from '../../kernel/html.ts';
import { redraw } from '../../kernel/morph.ts';
import { UI } from '../../kernel/state.ts';
import { L, nm } from '../../kernel/texts.ts';
import { item, stockDoc } from '../../ledger/lookups.ts';
import { sumQty } from '../../ledger/money.ts';
import { Q } from '../../shell/cells.ts';
import { openModal } from '../../shell/dialog.ts';
import { put } from '../../shell/fields.ts';
import { guard } from '../../shell/guard.ts';
import { ico } from '../../shell/icons.ts';
import { toast } from '../../shell/messages.ts';
import { ACT, idOf } from '../../shell/registries.ts';
import { tbl } from '../../shell/tables/tables.ts';
import { scanHook } from '../scan/scan-dispatch.ts';
import { scanOk, scanRefused } from '../scan/scan-feedback.ts';
import { enterCode, scanField } from '../scan/scan-field.ts';
import { type ExpectedRow, hvExpect, isMatched, saveVerification, type VerificationScans, verifyScan } from './verification.ts';

/** The dialog in which the goods of a stock document are checked by scanning. */

declare module '../../kernel/state.ts' {
  // Optional, because there is none before the first dialog is opened. The id is kept and not the
  // document, so each step looks the document up afresh.
  interface UiState {
    /** The latest verification, with the id of its document. */
    hv?: VerificationScans & { id: string };
  }
}

/** Rejected codes that are shown. */
const SHOWN = 5;

/**
 * `lot` is empty for items that are not tracked by lot, and the second line is then left out.
 */
const itemCell = ({ item: id, lot }: ExpectedRow): Html => html`
  ${nm(item(id))}
  ${lot && html`<span class="s">${L('تشغيلة ', 'Lot ')}<span class="num">${lot}</span></span>`}
`;

function scannedCell({ key, qty }: ExpectedRow, { got }: VerificationScans): Html {
  // A row that has not been scanned yet has no entry in the map and counts as 0.
  const scanned = got.get(key) ?? 0;
  // Below the expected quantity the number has no class, at the quantity it is `good`, and above
  // it `worse`.
  return html`<b${scanned >= qty && html` class="${scanned > qty ? 'worse' : 'good'}"`}>${Q(scanned)}</b>`;
}

/** The progress of the open verification. */
function hvBody(): Html {
  const document = stockDoc(UI.hv?.id);
  const scans = UI.hv;
  if (!document || !scans) return html``;
  const rows = hvExpect(document);
  const expected = sumQty(rows);
  // Each row counts up to its own expected quantity, so a surplus in one row cannot hide a
  // shortage in another or push the bar past its end.
  const counted = sumQty(rows.map(({ key, qty }) => ({ qty: Math.min(qty, scans.got.get(key) ?? 0) })));
  // With 11 of 12 counted the bar stands at 92 percent. A document that expects nothing gives 0
  // instead of a division by zero.
  const percent = expected ? Math.round((100 * counted) / expected) : 0;
  // The note appears only when every row matches, within the tolerance of `isMatched`. `bad` keeps
  // all refused codes, but just the latest five are listed.
  return html`
    <div class="hvbar">
      <span class="meter"><i style="inline-size:${percent}%"></i></span>
      <b class="num">${Q(counted)} / ${Q(expected)}</b>
    </div>
    ${
      rows.every((row) => isMatched(row, scans)) &&
      html`<p class="note">${L('اكتملت المطابقة: كل الكميات صحيحة', 'All quantities match')}</p>`
    }
    ${tbl(
      [
        { h: L('الصنف', 'Item'), f: itemCell },
        { h: L('المطلوب', 'Expected'), n: true, f: ({ qty }) => Q(qty) },
        { h: L('الممسوح', 'Scanned'), n: true, f: (row) => scannedCell(row, scans) },
        { h: '', c: true, f: (row) => isMatched(row, scans) && html`<span class="good">${ico('check', 16)}</span>` },
      ],
      rows,
    )}
    ${
      scans.bad.length > 0 &&
      html`
        <p class="warn">
          ${L('أكواد مرفوضة: ', 'Rejected codes: ')}
          <span>
            ${html.join(
              scans.bad.slice(-SHOWN).map((code) => html`<span class="num">${code}</span>`),
              L('، ', ', '),
            )}
          </span>
        </p>
      `
    }
  `;
}

/** Takes a scanned code and tells whether it was counted. */
function hvScan(code: string): boolean {
  const document = stockDoc(UI.hv?.id);
  // Without an open verification or its document the code is not counted, and `false` tells the
  // caller so.
  if (!document || !UI.hv) return false;
  put('hvq');
  try {
    // Throws when the code is refused, and changes the counts only after all checks have passed.
    // The `catch` below can therefore record the code without undoing anything.
    verifyScan(hvExpect(document), UI.hv, code);
    return scanOk();
  } catch (error) {
    // The refused code is kept for the list in the dialog; it does not become part of the stored
    // result.
    UI.hv.bad.push(code);
    return scanRefused(code, error);
  } finally {
    // Runs after a counted code and a refused one alike, despite the returns above. Only `hvbody`
    // is redrawn, and the scan field lies outside it.
    redraw('hvbody', hvBody());
  }
}

function openVerification(id: string): void {
  const document = stockDoc(id);
  if (!document) return;
  // Has to be set before the dialog is built, because `hvBody` reads it and gives nothing without
  // it. A result stored earlier is not loaded, so a repeated check begins with empty counts.
  UI.hv = { id, got: new Map(), sns: [], bad: [] };
  openModal({
    cls: 'mid',
    title: html`${L('مطابقة بالمسح · ', 'Verify by scanning · ')}<span class="num">${document.no}</span>`,
    body: html`
      <div class="station">
        <div class="find">
          ${scanField('hvq', L('امسح الأصناف واحداً تلو الآخر', 'Scan the items one by one'), 'hvgo')}
          <button class="btn" data-a="camscan" data-cont>${ico('cam')}${L('الكاميرا', 'Camera')}</button>
        </div>
      </div>
      <div id="hvbody">${hvBody()}</div>
    `,
    foot: html`
      <button class="btn primary" data-a="hvsave">${L('حفظ نتيجة المطابقة', 'Save the result')}</button>
      <button class="btn ghost" data-a="sdview" data-id="${id}">${L('رجوع', 'Back')}</button>
    `,
  });
  // Uses the same id as the scan field in the dialog, which ties its codes to `hvScan`.
  scanHook('hvq', hvScan);
}

function save(): void {
  const document = stockDoc(UI.hv?.id);
  const scans = UI.hv;
  if (!document || !scans) return;
  // An incomplete count can be saved too: it is stored with `ok` false and the scanned quantity of
  // each row. If `guard` returns nothing, the dialog's count stays as it is.
  const verify = guard(() => saveVerification(document, scans));
  if (!verify) return;
  if (verify.ok) toast(L('حُفظت المطابقة', 'Verification saved'));
  else toast(L('حُفظت المطابقة مع فروقات', 'Saved with differences'), true);
  stockDocView(document.id);
}

export function install(): void {
  // Starting and saving a verification are registered under `inv.create`, while entering a code by
  // `hvgo` is registered under `null`.
  ACT.add('inv.create', {
    hvverify: (button) => openVerification(idOf(button)),
    hvsave: save,
  });
  ACT.add(null, { hvgo: enterCode });
}
