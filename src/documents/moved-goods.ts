import { type Html, html } from '../kernel/html.ts';
import { L } from '../kernel/texts.ts';
import type { Bill, Sale, StockDoc } from '../ledger/records.ts';
import { assignGoods, movedBefore } from '../ledger/stock/awaited-goods.ts';
import { D } from '../shell/cells.ts';
import { succeeded } from '../shell/guard.ts';
import { idOf } from '../shell/registries.ts';

/** An invoice that awaits goods asks first whether they have left already, and a bill whether they have come in. */

/** The most deliveries or receipts that are offered at once. After a press, the next ones follow. */
const MOST = 6;

function caption(documents: readonly Readonly<StockDoc>[]): Html {
  const [first, last] = [documents[0], documents.at(-1)];
  const numbers = documents.map(({ no }) => html`<span class="num">${no}</span>`);
  if (documents.length === 1) return html`${L('نعم، بالسند ', 'Yes, with ')}${numbers} · ${D(first?.date)}`;
  const several =
    documents.length > 3
      ? html`<span class="num">${first?.no}</span> … <span class="num">${last?.no}</span> (${documents.length})`
      : html.join(numbers, L('، ', ', '));
  return html`${L('نعم، بالسندات ', 'Yes, with ')}${several}`;
}

/** A button for each delivery or receipt that may have moved the goods before, or one for all that have done so together. */
export const movedButtons = (document: Readonly<Sale | Bill>): Html[] =>
  movedBefore(document)
    .slice(0, MOST)
    .map(
      (moved) => html`
        <button
          class="btn sm"
          data-a="${'kind' in document ? 'salemoved' : 'billmoved'}"
          data-id="${document.id}"
          data-v="${moved.map(({ id }) => id).join(' ')}"
        ><span>${caption(moved)}</span></button>
      `,
    );

/** Links an invoice or a bill to what one of these buttons names. */
export const linkMoved = (button: HTMLElement): boolean =>
  succeeded(
    () => {
      for (const moved of button.dataset['v']?.split(' ') ?? []) assignGoods(moved, idOf(button));
    },
    L('تم الربط', 'Linked'),
  );
