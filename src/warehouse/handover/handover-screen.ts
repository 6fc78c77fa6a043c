/*
 * Collects a signature in a dialog, stores it on the document and prints item labels for stock
 * documents. A click on `hvsign` opens the dialog, `hvsignsave` reads its fields and the canvas
 * and passes them to `saveHandover`, and success leads to the document's view. Nothing is held
 * between the two clicks but the context and id on the button, so each handler finds the document
 * anew. `install` also sets up the verification dialog and adds the sign button and printed block
 * for storage documents.
 */
import { VIEW_BUTTONS } from '../../documents/places.ts';
import { stockDocView } from '../../documents/stock/stock-view.ts';
import { wDoc } from '../../industries/storage/custody.ts';
import { storageDocView } from '../../industries/storage/storage-view.ts';
import { html } from '../../kernel/html.ts';
import { L } from '../../kernel/texts.ts';
import { item, stockDoc } from '../../ledger/lookups.ts';
import { FORM_BLOCKS } from '../../output/forms/form.ts';
import { phoneExample } from '../../output/phones.rules.ts';
import { closeButton, openModal } from '../../shell/dialog.ts';
import { fld, inp, v } from '../../shell/fields.ts';
import { succeeded } from '../../shell/guard.ts';
import { ACT, idOf } from '../../shell/registries.ts';
import { type HandedOver, handoverPF, isGiver, saveHandover } from './handover.ts';
import './handover.css';
import { labelsDialog } from '../labels/label-dialog.ts';
import { lblItem } from '../labels/labels.ts';
import { type Context, signatureName, signButton } from './handover-buttons.ts';
import { clearPad, PAD, signatureOn, sigPadInit } from './signature-pad.ts';
import { install as verification } from './verification-dialog.ts';

/** Signatures on the screen, and what the views of documents show of a handover. */

const contextOf = ({ dataset }: HTMLElement): Context => (dataset['k'] === 'wms' ? 'wms' : 'stock');
/**
 * Both lookups can come back empty, so the callers stop quietly when there is no document for the
 * id.
 */
const documentOf = (context: Context, id: string): HandedOver | undefined => (context === 'wms' ? wDoc(id) : stockDoc(id));

function signDialog(context: Context, id: string): void {
  const document = documentOf(context, id);
  if (!document) return;
  const name = isGiver(document)
    ? L('اسم المسلِّم (المورد / السائق)', 'Deliverer name (supplier / driver)')
    : L('اسم المستلم', 'Receiver name');
  // Only some documents have a `driver` property. Where it exists it is the starting value of the
  // name field, whether the signer gives or receives the goods.
  const driver = 'driver' in document ? document.driver : '';
  openModal({
    cls: 'mid',
    title: html`${signatureName(document)} · <span class="num">${document.no}</span>`,
    body: html`
      <div class="fgrid">
        ${fld(name, inp('hs_name', driver), 'full', true)}
        ${fld(L('رقم الهوية / الإقامة', 'ID / Iqama no.'), inp('hs_id', '', { ltr: true }))}
        ${fld(L('الجوال', 'Mobile'), inp('hs_mobile', '', { ltr: true, ph: phoneExample() }))}
      </div>
      <figure class="sigpad">
        <canvas id="hs_pad" width="${PAD.width}" height="${PAD.height}"></canvas>
        <figcaption>
          ${L('وقّع هنا بالإصبع أو القلم', 'Sign here with a finger or pen')}
          <button class="btn sm" type="button" data-a="sigclear" data-id="hs_pad">${L('مسح', 'Clear')}</button>
        </figcaption>
      </figure>
      <p class="hint">
        ${L(
          'يُحفظ التوقيع مع المستند ويظهر في النموذج المطبوع وملف PDF.',
          'The signature is kept with the document and appears on the printout and PDF.',
        )}
      </p>
    `,
    foot: html`
      <button class="btn primary" data-a="hvsignsave" data-k="${context}" data-id="${id}">${L('حفظ التوقيع', 'Save signature')}</button>
      ${closeButton()}
    `,
  });
  // Has to follow `openModal`: it finds the canvas by its id in the page and does nothing if the
  // canvas is not there yet.
  sigPadInit('hs_pad');
}

function saveSignature(context: Context, id: string): void {
  const document = documentOf(context, id);
  if (!document) return;
  // `signatureOn` gives an empty string when nothing was drawn, and `saveHandover` then refuses
  // the entry. The ID number and mobile may stay empty.
  const entered = { name: v('hs_name'), idno: v('hs_id'), mobile: v('hs_mobile'), sig: signatureOn('hs_pad') };
  // When the save does not succeed, the function ends here and does not move on to the document's
  // view.
  if (!succeeded(() => saveHandover(document, entered), L('حُفظ التوقيع', 'Signature saved'))) return;
  if (context === 'wms') storageDocView(id);
  else stockDocView(id);
}

function printLabels(id: string): void {
  const document = stockDoc(id);
  if (!document) return;
  // The count follows the size of the quantity, whatever its sign, rounded and at least 1: -2.6
  // gives 3 and 0.3 gives 1. A line whose item is not found adds no labels.
  const labels = document.lines.flatMap(({ item: itemId, qty, lot, exp }) => {
    const record = item(itemId);
    return record ? lblItem(record, Math.max(1, Math.round(Math.abs(qty))), lot, exp) : [];
  });
  // Labels without a code are dropped before the dialog gets them.
  labelsDialog(
    labels.filter(({ code }) => code),
    { title: L('ملصقات الأصناف · ', 'Item labels · ') + document.no },
  );
}

export function install(): void {
  verification();
  VIEW_BUTTONS.add('handover', (kind, record) => (kind === 'wmsdoc' ? signButton(record, 'wms') : undefined));
  // Covers storage documents only; stock documents get the same block through the wrapped
  // `handoverPF` of their own form.
  FORM_BLOCKS.add('handover', (kind, id) => {
    const document = kind === 'wmsdoc' ? wDoc(id) : undefined;
    return document && handoverPF(document)?.block;
  });
  // Opening the signature dialog and saving from it are registered under `inv.create`; clearing
  // the pad and printing labels are registered under `null` below.
  ACT.add('inv.create', {
    hvsign: (button) => signDialog(contextOf(button), idOf(button)),
    hvsignsave: (button) => saveSignature(contextOf(button), idOf(button)),
  });
  ACT.add(null, {
    sigclear: (button) => clearPad(idOf(button)),
    sdlbl: (button) => printLabels(idOf(button)),
  });
}
