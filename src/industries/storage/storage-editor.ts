/*
 * Puts a receipt or dispatch into a dialog, reads it back, and saves it as a draft or posts it.
 * The document being edited lives in `UI.wd`, and between two draws the newest values stand only
 * in the inputs, so `wRead` has to run before any redraw, calculation or save. Button and field
 * handlers registered by `install` work on that copy and then draw it again through `wEditor`. The
 * stored records change only through `saveStorageDoc` and `wPost`, which also do the checking;
 * after success the copy is dropped and the saved document is shown.
 */
import { focusLine, gridCell, removeLineButton } from '../../documents/lines/lines.ts';
import { EDITOR_FIELDS, finishDraft } from '../../documents/places.ts';
import { type Html, html } from '../../kernel/html.ts';
import { redraw } from '../../kernel/morph.ts';
import { operation } from '../../kernel/operation.ts';
import { S, setDOC, UI } from '../../kernel/state.ts';
import { counted, L, ltr, nm } from '../../kernel/texts.ts';
import { joined, parted } from '../../ledger/books.ts';
import { NO_END, todayISO } from '../../ledger/dates.ts';
import { contact } from '../../ledger/lookups.ts';
import { fmtQ } from '../../ledger/money.ts';
import { closeButton, closeModal, openModal } from '../../shell/dialog.ts';
import { area, figure, fld, follow, inp, type Option, sel, v } from '../../shell/fields.ts';
import { ico } from '../../shell/icons.ts';
import { toast } from '../../shell/messages.ts';
import { choices, codeAndName, recordSel, withStored } from '../../shell/options.ts';
import { ACT, type Field, idOf, ON } from '../../shell/registries.ts';
import { type StorageBalance, wAvail, wClients, wDoc, wSku, wTemp, wZone } from './custody.ts';
import { type EnteredDoc, type EnteredLine, hasUsualPallets, palletsFor, saveStorageDoc, wPost } from './storage-documents.ts';
import type { StorageSku } from './storage-records.rules.ts';
import { storageDocView } from './storage-view.ts';

/** The editor of receipts and dispatches. It works on a copy, which stays when the dialog is closed. */

declare module '../../kernel/state.ts' {
  // Absence is a state of its own: without `wd`, `wEditor`, `wRead` and `saveEdited` do nothing.
  interface UiState {
    /** The receipt or dispatch in the editor. */
    wd?: EnteredDoc;
  }
}

/**
 * Figures start as empty text, which keeps "not entered" apart from zero. A line left without item
 * and quantity does no harm, since `wValidate` drops it.
 */
export const wBlankLine = (): EnteredLine => ({ sku: '', qty: '', pallets: '', lot: '', exp: '' });

/** A balance as the value of a choice: item, lot and expiry date together. */
const choiceOf = ({ sku, lot, exp }: Pick<EnteredLine, 'sku' | 'lot' | 'exp'>): string => (sku ? joined(sku, lot, exp) : '');

/**
 * An empty lot or expiry date falls out of the label instead of leaving a bare separator.
 */
const balanceLabel = ({ sku, lot, exp, qty, pal }: Omit<StorageBalance, 'ct' | 'zone' | 'first'>): string =>
  [
    codeAndName(wSku(sku) ?? {}),
    lot && L('دفعة ', 'lot ') + ltr(lot),
    exp && ltr(exp),
    `${L('متاح ', 'available ')}${fmtQ(qty)} / ${counted(pal, ['منصة واحدة', 'منصتان', '# منصات', '# منصة'], ['1 pallet', '# pallets'])}`,
  ]
    .filter(Boolean)
    .join(' · ');

/**
 * Inactive items are included, so callers that need usable ones test `active` themselves, as
 * `notice` does.
 */
const skusOf = (ct: string): StorageSku[] => S.wmsSkus.filter((sku) => sku.ct === ct);

/** What a line may be chosen from: the client's items, or their stock in the zone. What is chosen already stays. */
function lineChoices({ kind, ct, zone }: EnteredDoc): (line: EnteredLine) => readonly Option[] {
  if (kind === 'in') {
    const skus = choices(skusOf(ct));
    // After a change of client the line still holds the former client's item. It is added to the
    // list only if it belongs to the present client.
    return ({ sku }) => (wSku(sku)?.ct === ct ? withStored(skus, sku, wSku(sku)) : skus);
  }
  // Worked out once per draw and shared by the lines through the returned function.
  const balances = wAvail(ct, zone).map((balance): Option => [choiceOf(balance), balanceLabel(balance)]);
  return (line) => {
    const chosen = choiceOf(line);
    // A draft's balance can be missing from the list because the zone was changed or the goods
    // have left since. It is then added with 0 available; otherwise the select could not show it,
    // and `chosenIn`, which reads the select, would lose the choice. Empty lines and another
    // client's items get no such extra option.
    const isOffered = !chosen || wSku(line.sku)?.ct !== ct || balances.some(([value]) => value === chosen);
    return isOffered ? balances : [...balances, [chosen, balanceLabel({ ...line, qty: 0, pal: 0 })]];
  };
}

function lineRow(entered: EnteredDoc, line: EnteredLine, index: number, options: readonly Option[]): Html {
  const { kind } = entered;
  // Ties a field to its line: the quantity of the third line gets `wqty:2`, and the handler
  // receives the index as text.
  const on = (handler: string): string => `${handler}:${index}`;
  const item = (): Html =>
    kind === 'in'
      ? sel(`w_${index}_item`, options, line.sku, { on: on('wline'), ph: L('اختر الصنف', 'Choose item') })
      : sel(`w_${index}_item`, options, choiceOf(line), {
          on: on('wstk'),
          ph: L('اختر من رصيد العميل', 'Choose from client stock'),
        });
  const quantity = (): Html => inp(`w_${index}_qty`, line.qty, { type: 'number', on: on('wqty') });
  // Tells calculated pallets from typed ones. On a receipt of 100 units at 40 per pallet,
  // `palletsFor` gives 3, so 3 counts as following the quantity and 5 doesn't. An empty line also
  // follows, because both sides come to 0.
  const pallets = (): Html =>
    inp(`w_${index}_pallets`, line.pallets, { type: 'number', follows: hasUsualPallets(entered, line) });
  const lot = (): Html => inp(`w_${index}_lot`, line.lot, { ltr: true });
  const expiry = (): Html => inp(`w_${index}_exp`, line.exp, { type: 'date', max: NO_END });
  return html`
    <tr data-key="${index}">
      <td class="k1"><b>${L('سطر', 'Line')} </b>${index + 1}</td>
      ${gridCell(itemHeading(kind), index, item)}
      ${gridCell(L('الكمية', 'Qty'), index, quantity, true)}
      ${gridCell(L('المنصات', 'Pallets'), index, pallets, true)}
      ${
        kind === 'in' &&
        html`
          ${gridCell(L('رقم الدفعة', 'Lot'), index, lot)}
          ${gridCell(L('تاريخ الانتهاء', 'Expiry'), index, expiry)}
        `
      }
      <td class="rm">${removeLineButton('wlrm', index)}</td>
    </tr>
  `;
}

const itemHeading = (kind: EnteredDoc['kind']): string =>
  kind === 'in' ? L('الصنف', 'Item') : L('من رصيد العميل', 'From client stock');

function linesTable(entered: EnteredDoc): Html {
  // Must be built from the same copy as the rows, as the choices depend on its kind, client and
  // zone.
  const optionsFor = lineChoices(entered);
  const receipt = entered.kind === 'in';
  return html`
    <div class="tw">
      <table class="t cards lines${!receipt && ' few'}">
        <thead>
          <tr>
            <th class="k1">#</th>
            <th>${itemHeading(entered.kind)}</th>
            <th class="n" style="inline-size:13%">${L('الكمية', 'Qty')}</th>
            <th class="n" style="inline-size:11%">${L('المنصات', 'Pallets')}</th>
            ${
              receipt &&
              html`
                <th style="inline-size:15%">${L('رقم الدفعة', 'Lot')}</th>
                <th style="inline-size:16%">${L('تاريخ الانتهاء', 'Expiry')}</th>
              `
            }
            <th class="rm"></th>
          </tr>
        </thead>
        <tbody>${entered.lines.map((line, index) => lineRow(entered, line, index, optionsFor(line)))}</tbody>
      </table>
    </div>
    <div class="lfoot">
      <div class="row">
        <button class="btn sm" type="button" data-a="wladd">${ico('plus', 15)}${L('سطر', 'Line')}</button>
        ${
          receipt &&
          entered.ct &&
          html`
            <button class="btn sm" type="button" data-a="wmsknew" data-k="editor">
              ${ico('plus', 15)}${L('صنف جديد للعميل', 'New client item')}
            </button>
          `
        }
      </div>
    </div>
    <p class="hint">
      ${L(
        'المنصات تُحسب تلقائياً من سعة المنصة للصنف ويمكن تعديلها',
        "Pallets are calculated from the item's pallet size and can be edited",
      )}
    </p>
  `;
}

/** What keeps the lines from being filled in, if anything. */
function notice({ kind, ct, zone }: EnteredDoc): string {
  // The order matters: without a client the other two tests would find nothing and give a
  // misleading reason.
  if (!ct) return L('اختر العميل لعرض أصنافه', 'Choose the client to list their items');
  if (kind === 'in')
    return skusOf(ct).some(({ active }) => active)
      ? ''
      : L('لا توجد أصناف مسجلة لهذا العميل. أضف صنفاً أولاً.', 'This client has no items yet. Add one first.');
  return wAvail(ct, zone).length
    ? ''
    : L('لا يوجد رصيد لهذا العميل في المنطقة المختارة', 'This client has no stock in the selected zone');
}

/**
 * An unknown zone counts as ambient. Without the field on the page, `wRead` leaves `tempC` as it
 * was.
 */
function temperatureField({ kind, zone, tempC }: EnteredDoc): Html | false {
  const { temp = 'ambient' } = wZone(zone) ?? {};
  const event = kind === 'in' ? 'الاستلام' : 'الصرف';
  return (
    temp !== 'ambient' &&
    fld(L(`حرارة البضاعة عند ${event} ${ltr('°C')}`, 'Product temperature °C'), inp('w_temp', tempC, { type: 'number' }))
  );
}

function editorBody(entered: EnteredDoc): Html {
  // New choices are limited to active zones, but `withStored` below is also given the document's
  // own zone, which may have been deactivated since the draft was saved.
  const zones = S.wmsZones.filter(({ active }) => active).map((zone): Option => [zone.id, `${nm(zone)} · ${wTemp(zone.temp)}`]);
  const client = recordSel('w_ct', choices(wClients()), entered.ct, contact, {
    on: 'wdhead',
    ph: L('اختر العميل', 'Choose client'),
  });
  const zone = sel('w_zone', withStored(zones, entered.zone, wZone(entered.zone)), entered.zone, { on: 'wdhead' });
  const hint = notice(entered);
  return html`
    <div class="fgrid">
      ${fld(L('العميل', 'Client'), client, 'span2', true)}
      ${fld(L('التاريخ', 'Date'), inp('w_date', entered.date, { type: 'date' }), '', true)}
      ${fld(L('منطقة التخزين', 'Storage zone'), zone, '', true)}
      ${fld(L('مرجع العميل / أمر التوريد', 'Client reference / order'), inp('w_ref', entered.ref))}
      ${fld(L('رقم اللوحة', 'Vehicle plate'), inp('w_plate', entered.plate))}
      ${fld(L('السائق', 'Driver'), inp('w_driver', entered.driver))}
      ${temperatureField(entered)}
      ${EDITOR_FIELDS('wmsdoc', entered)}
    </div>
    ${hint && html`<p class="warn">${hint}</p>`}
    ${linesTable(entered)}
    ${fld(L('ملاحظات', 'Notes'), area('w_notes', entered.notes))}
  `;
}

/** Whether the editor is on the page. */
export const isEditing = (): boolean => !!document.getElementById('w_ct');

/** Draws the editor: in the open dialog, or in a new one. */
export const wEditor = operation('wEditor', (): void => {
  const entered = UI.wd;
  if (!entered) return;
  // Only the body is drawn again here. Title and buttons can stay, because the kind of a document
  // doesn't change while it is edited.
  if (isEditing()) {
    redraw('mb', editorBody(entered), true);
    return;
  }
  openModal({
    cls: 'wide',
    title:
      entered.kind === 'in'
        ? L('إذن استلام بضاعة عميل', 'Customer goods receipt')
        : L('إذن صرف بضاعة عميل', 'Customer goods dispatch'),
    body: editorBody(entered),
    foot: html`
      <button class="btn primary" data-a="wmssave" data-k="post">${L('حفظ وترحيل', 'Save & post')}</button>
      <button class="btn" data-a="wmssave">${L('حفظ كمسودة', 'Save draft')}</button>
      ${closeButton()}
    `,
  });
});

function open(entered: EnteredDoc): void {
  // The line grid of other documents must not take the keys pressed here.
  setDOC(null);
  // An editor still on the page would make `wEditor` redraw just its body, and a dispatch could
  // then appear under the title of a receipt.
  closeModal();
  UI.wd = entered;
  wEditor();
}

function newDocument(kind: EnteredDoc['kind']): void {
  if (!S.wmsZones.length) {
    toast(L('أضف منطقة تخزين أولاً من الإعدادات', 'Add a storage zone first in settings'), true);
    return;
  }
  // If zones exist but none is active, the editor opens with an empty zone, and `wValidate`
  // refuses the document until one is chosen.
  const zone = S.wmsZones.find(({ active }) => active)?.id ?? '';
  const blank = { ct: '', ref: '', plate: '', driver: '', tempC: '', notes: '' };
  open({ kind, date: todayISO(), zone, ...blank, lines: [wBlankLine()] });
}

/** What was chosen in a line of the editor. */
function chosenIn(index: number): Pick<EnteredLine, 'sku' | 'lot' | 'exp'> {
  // For a receipt the value is the item alone, and lot and expiry date have their own inputs. For
  // a dispatch it is the joined value made by `choiceOf`, so all three parts come from the select.
  const value = (document.getElementById(`w_${index}_item`) as HTMLSelectElement | null)?.value ?? '';
  const [sku = '', lot = '', exp = ''] = parted(value);
  return UI.wd?.kind === 'in' ? { sku, lot: v(`w_${index}_lot`), exp: v(`w_${index}_exp`) } : { sku, lot, exp };
}

/**
 * A typed 0 is non-empty text and becomes a figure; only an empty field stays empty.
 */
const entry = (id: string): number | '' => (v(id) ? figure(v(id)) : '');

/** Takes what stands in the editor into the edited copy. */
export function wRead(): void {
  const entered = UI.wd;
  // The copy outlives the dialog. Reading without the inputs on the page would overwrite it with
  // nothing useful.
  if (!entered || !isEditing()) return;
  Object.assign(entered, {
    ct: v('w_ct'),
    date: v('w_date'),
    zone: v('w_zone'),
    ref: v('w_ref'),
    plate: v('w_plate'),
    driver: v('w_driver'),
    notes: v('w_notes'),
    ...(document.getElementById('w_temp') && { tempC: v('w_temp') }),
  });
  // Inputs are matched to lines by position, so lines may be added or removed only after this
  // read, and must be drawn again before the next one.
  entered.lines.forEach((line, index) => {
    Object.assign(line, chosenIn(index), { qty: entry(`w_${index}_qty`), pallets: entry(`w_${index}_pallets`) });
  });
}

function saveEdited(post: boolean): void {
  wRead();
  const entered = UI.wd;
  if (!entered) return;
  const save = () => {
    const draft = saveStorageDoc(entered);
    // After a refused posting, the next try saves the same draft.
    entered.id = draft.id;
    return draft;
  };
  // A falsy result leaves the copy and the dialog in place, so nothing entered is lost.
  const saved = finishDraft('wmsdoc', save, post ? [wPost, L('تم الترحيل', 'Posted')] : undefined);
  if (!saved) return;
  // Otherwise `wmsback` would bring back the editor of a document that is already saved.
  delete UI.wd;
  storageDocView(saved.id);
}

/** Changes the edited copy, then draws it. */
function change(run: (entered: EnteredDoc) => void): void {
  // Reading first keeps what was typed since the last draw, and lets `run` work on lines that
  // still match the rows.
  wRead();
  if (UI.wd) run(UI.wd);
  wEditor();
}

export function install(): void {
  ACT.add('inv.create', {
    wmsnew: (button) => newDocument(button.dataset['k'] === 'out' ? 'out' : 'in'),
  });
  const posts = ({ dataset }: HTMLElement): boolean => dataset['k'] === 'post';
  // One action serves both buttons, so the key depends on the button pressed.
  ACT.add((button) => (posts(button) ? 'inv.post' : 'inv.create'), {
    wmssave: (button) => saveEdited(posts(button)),
  });
  ACT.add('inv.view', {
    wmsedit(button) {
      const draft = wDoc(idOf(button));
      // The status is checked at the click, as the draft may have been posted meanwhile. The deep
      // clone keeps edits of fields and lines away from the stored record until it is saved; its
      // id makes the save an update.
      if (draft?.status === 'draft') open(structuredClone(draft));
    },
  });
  ACT.add(null, {
    wladd() {
      change(({ lines }) => lines.push(wBlankLine()));
      focusLine();
    },
    wlrm(button) {
      // Removing the last line leaves a blank one, so the table always has a row to fill in.
      change(({ lines }) => {
        lines.splice(Number(button.dataset['i']), 1);
        if (!lines.length) lines.push(wBlankLine());
      });
      focusLine();
    },
    // Returns from another dialog to the unfinished document, if there is one.
    wmsback: () => (UI.wd ? wEditor() : closeModal()),
  });
  // Reads the whole form first, because the pallets of a dispatch line also depend on other lines
  // of the same balance. If a balance of 100 units on 3 pallets leaves entirely on one line, that
  // line gets all 3. Other lines aren't recalculated.
  const followQuantity = (index: number): void => {
    wRead();
    const line = UI.wd?.lines[index];
    if (UI.wd && line) follow(`w_${index}_pallets`, palletsFor(UI.wd, line));
  };
  // An empty change still reads and redraws, which refreshes the choices, the notice and the
  // temperature field for the new client or zone.
  const redrawn = (_field: Field, _index: string, kind: string): void => {
    if (kind === 'change') change(() => {});
  };
  const chosen = (field: Field, index: string, kind: string): void => {
    // Comes before the redraw, whose read then takes the new pallets into the copy.
    followQuantity(Number(index));
    redrawn(field, index, kind);
  };
  ON.add({
    wdhead: redrawn,
    wstk: chosen,
    wline: chosen,
    // Touches just the pallets field, so typing a quantity doesn't redraw the editor.
    wqty: (_field, index) => followQuantity(Number(index)),
  });
}
