/*
 * Puts the buttons, badges and printed block of a handover into the views and forms of documents.
 * `install` registers the badges for stock and storage documents alike and the extra buttons for
 * stock documents alone, and puts `handoverPF` behind the printed form. A button carries only its
 * action, the id and, for signing, the context; the click handlers look the document up again from
 * these.
 */
import { VIEW_MORE, VIEW_PANELS } from '../../documents/places.ts';
import { type Html, html } from '../../kernel/html.ts';
import { L } from '../../kernel/texts.ts';
import type { StockDoc } from '../../ledger/records.ts';
import { handoverPF as printedHandover } from '../../output/forms/stock-form.ts';
import { ico } from '../../shell/icons.ts';
import { type HandedOver, handoverPF, hvBadges, isGiver } from './handover.ts';
import './handover.css';

/** What the views of stock documents show of a handover. */

/** Where the document is: a stock document of the company, or one of contract warehousing. */
export type Context = 'stock' | 'wms';

export const signatureName = (document: HandedOver): string =>
  isGiver(document) ? L('توقيع المسلِّم', 'Deliverer signature') : L('توقيع المستلم', 'Receiver signature');

/**
 * Gives nothing once a handover is stored, because `saveHandover` refuses a second signature.
 * `data-k` must name the right context, since the click handler picks stock or storage lookup by
 * it.
 */
export const signButton = (document: HandedOver, context: Context): Html | undefined =>
  document.status === 'posted' && !document.handover
    ? html`
      <button class="btn" data-a="hvsign" data-k="${context}" data-id="${document.id}">
        ${ico('sign', 16)}${signatureName(document)}
      </button>
    `
    : undefined;

/** The buttons of a posted receipt, delivery or transfer. */
function sdExtraActs(document: Readonly<StockDoc>): Html | undefined {
  const { id, kind, status, verify } = document;
  if (status !== 'posted' || kind === 'adj') return undefined;
  // Only an `ok` result hides the scan button. After a result with differences the check can be
  // run again, and the new result replaces the old one.
  return html`
    ${
      !verify?.ok &&
      html`
        <button class="btn" data-a="hvverify" data-id="${id}">${ico('scan', 16)}${L('مطابقة بالمسح', 'Verify by scanning')}</button>
      `
    }
    ${signButton(document, 'stock')}
    <button class="btn" data-a="sdlbl" data-id="${id}">${ico('label', 16)}${L('ملصقات', 'Labels')}</button>
  `;
}

export function install(): void {
  VIEW_PANELS.add('handover', (kind, record) => (kind === 'stock' || kind === 'wmsdoc' ? hvBadges(record) : undefined));
  VIEW_MORE.add('handover', (kind, record) => (kind === 'stock' ? sdExtraActs(record) : undefined));
  printedHandover.wrap('handover', () => handoverPF);
}
