/*
 * Lets people sign for goods on the screen and adds the buttons, badges and printed blocks of a
 * handover to document views. A button carries the document's id and, for signing, its context;
 * the handlers read these back and look the document up again, so no dialog state is kept in the
 * module. Signing opens a dialog with a canvas, saves through saveHandover and then shows the
 * document again. install hooks it all into the shared registries and must run before the buttons
 * can work.
 */
import { VIEW_BUTTONS, VIEW_MORE, VIEW_PANELS } from '../documents/places.ts';
import { stockDocView } from '../documents/stock-view.ts';
import { wDoc } from '../industries/custody.ts';
import type { StorageDoc } from '../industries/storage-records.rules.ts';
import { storageDocView } from '../industries/storage-view.ts';
import { type Html, html } from '../kernel/html.ts';
import { L } from '../kernel/texts.ts';
import { item, stockDoc } from '../ledger/lookups.ts';
import type { StockDoc } from '../ledger/records.ts';
import { FORM_BLOCKS } from '../output/form.ts';
import { handoverPF as printedHandover } from '../output/stock-form.ts';
import { closeButton, openModal } from '../shell/dialog.ts';
import { fld, inp, v } from '../shell/fields.ts';
import { guard } from '../shell/guard.ts';
import { ico } from '../shell/icons.ts';
import { ACT, idOf } from '../shell/registries.ts';
import { type HandedOver, handoverPF, hvBadges, isGiver, saveHandover } from './handover.ts';
import './handover.css';
import { labelsDialog } from './label-dialog.ts';
import { lblItem } from './labels.ts';
import { clearPad, PAD, signatureOn, sigPadInit } from './signature-pad.ts';
import { install as verification } from './verification-dialog.ts';

/** Signatures on the screen, and what the views of documents show of a handover. */

/** Where the document is: a stock document of the company, or one of contract warehousing. */
type Context = 'stock' | 'wms';

/**
 * Anything but "wms" counts as a stock document, also a button without data-k. A button for
 * contract warehousing must therefore set it, or its id is looked up among the wrong documents.
 */
const contextOf = ({ dataset }: HTMLElement): Context => (dataset['k'] === 'wms' ? 'wms' : 'stock');
const documentOf = (context: Context, id: string): HandedOver | undefined => (context === 'wms' ? wDoc(id) : stockDoc(id));

const signatureName = (document: HandedOver): string =>
  isGiver(document) ? L('توقيع المسلِّم', 'Deliverer signature') : L('توقيع المستلم', 'Receiver signature');

/**
 * Once a handover is stored the button is gone, so a signed document doesn't offer a second
 * signature here.
 */
const signButton = (document: HandedOver, context: Context): Html | undefined =>
  document.status === 'posted' && !document.handover
    ? html`
      <button class="btn" data-a="hvsign" data-k="${context}" data-id="${document.id}">
        ${ico('sign', 16)}${signatureName(document)}
      </button>
    `
    : undefined;

/** The buttons of a posted receipt, delivery or transfer. */
export function sdExtraActs(document: Readonly<StockDoc>): Html | undefined {
  const { id, kind, status, verify } = document;
  // Drafts and cancelled documents get no buttons, and neither do adjustments, which have no other
  // party to hand goods over.
  if (status !== 'posted' || kind === 'adj') return undefined;
  return html`
    ${
      !verify &&
      html`
        <button class="btn" data-a="hvverify" data-id="${id}">${ico('scan', 16)}${L('مطابقة بالمسح', 'Verify by scanning')}</button>
      `
    }
    ${signButton(document, 'stock')}
    <button class="btn" data-a="sdlbl" data-id="${id}">${ico('label', 16)}${L('ملصقات', 'Labels')}</button>
  `;
}

function signDialog(context: Context, id: string): void {
  const document = documentOf(context, id);
  if (!document) return;
  const name = isGiver(document)
    ? L('اسم المسلِّم (المورد / السائق)', 'Deliverer name (supplier / driver)')
    : L('اسم المستلم', 'Receiver name');
  // Just some kinds of document have a driver; theirs is suggested as the name and can be
  // overwritten.
  const driver = 'driver' in document ? document.driver : '';
  openModal({
    cls: 'mid',
    title: html`${signatureName(document)} · <span class="num">${document.no}</span>`,
    body: html`
      <div class="fgrid">
        ${fld(name, inp('hs_name', driver), 'full', true)}
        ${fld(L('رقم الهوية / الإقامة', 'ID / Iqama no.'), inp('hs_id', '', { ltr: true }))}
        ${fld(L('الجوال', 'Mobile'), inp('hs_mobile', '', { ltr: true, ph: '05xxxxxxxx' }))}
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
  // The pad attaches to the canvas by its id, so the dialog has to be on the page first.
  sigPadInit('hs_pad');
}

function saveSignature(context: Context, id: string): void {
  const document = documentOf(context, id);
  if (!document) return;
  // The fields and the drawing are read from the open dialog, before a document view can take its
  // place.
  const entered = { name: v('hs_name'), idno: v('hs_id'), mobile: v('hs_mobile'), sig: signatureOn('hs_pad') };
  const isSaved = guard(
    () => {
      saveHandover(document, entered);
      // Tells a completed save from a refused one, as saveHandover's own result isn't used.
      return true;
    },
    L('حُفظ التوقيع', 'Signature saved'),
  );
  // After a refusal the dialog stays as it is, so the entries and the signature needn't be given
  // again.
  if (!isSaved) return;
  if (context === 'wms') storageDocView(id);
  else stockDocView(id);
}

function printLabels(id: string): void {
  const document = stockDoc(id);
  if (!document) return;
  // One label per whole unit, at least one for each line: 2.4 gives 2, 0.3 gives 1, and -3 gives
  // 3. Lines whose item no longer exists are skipped.
  const labels = document.lines.flatMap(({ item: itemId, qty, lot, exp }) => {
    const record = item(itemId);
    return record ? lblItem(record, Math.max(1, Math.round(Math.abs(qty))), lot, exp) : [];
  });
  labelsDialog(
    labels.filter(({ code }) => code),
    { title: L('ملصقات الأصناف · ', 'Item labels · ') + document.no },
  );
}

export function install(): void {
  verification();
  VIEW_PANELS.add('handover', (kind, record) =>
    kind === 'stock' || kind === 'wmsdoc' ? hvBadges(record as HandedOver) : undefined,
  );
  VIEW_MORE.add('handover', (kind, record) => (kind === 'stock' ? sdExtraActs(record as StockDoc) : undefined));
  VIEW_BUTTONS.add('handover', (kind, record) => (kind === 'wmsdoc' ? signButton(record as StorageDoc, 'wms') : undefined));
  // The earlier function is ignored, not extended: printed stock forms take their handover from
  // handoverPF alone.
  printedHandover.wrap('handover', () => handoverPF);
  FORM_BLOCKS.add('handover', (kind, id) => {
    // Stock documents get no block here because the wrapped function above already serves them;
    // adding one could print it twice.
    const document = kind === 'wmsdoc' ? wDoc(id) : undefined;
    return document && handoverPF(document)?.block;
  });
  // Signing changes a document, so it is tied to the right to create stock documents. Clearing the
  // pad and printing labels store nothing and are registered below without a right.
  ACT.add('inv.create', {
    hvsign: (button) => signDialog(contextOf(button), idOf(button)),
    hvsignsave: (button) => saveSignature(contextOf(button), idOf(button)),
  });
  ACT.add(null, {
    sigclear: (button) => clearPad(idOf(button)),
    sdlbl: (button) => printLabels(idOf(button)),
  });
}
