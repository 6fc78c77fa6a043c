/*
 * Offers a chat button on issued invoices and handles its click. The button carries only the id of
 * the invoice, so the handler behind `wainv` looks the invoice up again, opens the chat with the
 * filled text, and then records what was opened. The payment link dialog uses the same action.
 */
import { VIEW_BUTTONS } from '../../documents/places.ts';
import { type Html, html } from '../../kernel/html.ts';
import { L } from '../../kernel/texts.ts';
import { contact, sale } from '../../ledger/lookups.ts';
import type { Sale } from '../../ledger/records.ts';
import { noteSent } from '../../output/print/early-prints.ts';
import { saved } from '../../shell/guard.ts';
import { ico } from '../../shell/icons.ts';
import { ACT, idOf } from '../../shell/registries.ts';
import { waOpen } from '../chat-link.ts';
import { recordMessage, waInvText } from './messages.ts';

/** Sends an invoice as a message. Browsers open the other program only at once after a click. */

const messageButton = ({ id, ct }: Readonly<Sale>): Html => html`
  <button
    class="btn"
    data-a="wainv"
    data-id="${id}"
    title="${contact(ct)?.phone || L('لا يوجد جوال للعميل', 'No customer mobile')}"
  >
    ${ico('wa', 16)}${L('واتساب', 'WhatsApp')}
  </button>
`;

function sendInvoice(id: string): void {
  const invoice = sale(id);
  if (!invoice) return;
  waOpen(contact(invoice.ct), waInvText(invoice));
  noteSent(invoice.no);
  // Users who only read still get the chat: for them recordMessage returns false, and nothing is
  // saved.
  if (recordMessage({ ct: invoice.ct, kind: 'inv', doc: id })) saved();
}

export function install(): void {
  VIEW_BUTTONS.add('messages', (kind, record) =>
    kind === 'sale' && record.kind === 'inv' && record.status === 'issued' ? messageButton(record) : undefined,
  );
  ACT.add('sales.view', { wainv: (element) => sendInvoice(idOf(element)) });
}
