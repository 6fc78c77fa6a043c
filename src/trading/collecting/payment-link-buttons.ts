/*
 * Adds payment links to the invoice view and the sales list: a badge with the state of the link, a
 * button for the link itself, and one that checks for payments. All of it is drawn from the link
 * stored on the invoice, and the buttons only name actions that the link dialogs handle.
 * Installing also supplies the icons.
 */
import { VIEW_BUTTONS, VIEW_PANELS } from '../../documents/places.ts';
import { type Html, html } from '../../kernel/html.ts';
import { S } from '../../kernel/state.ts';
import { L } from '../../kernel/texts.ts';
import { leftOf } from '../../ledger/documents/offsets.ts';
import { halfUnit } from '../../ledger/money.ts';
import type { Sale } from '../../ledger/records.ts';
import { pill } from '../../shell/cells.ts';
import { IC, ico } from '../../shell/icons.ts';
import { VIEWS } from '../../shell/registries.ts';
import { isDead, isOpenLink, type PaymentLink } from './payment-links.rules.ts';
import { beyondText, hasGateway, paidBeyond, payStatusT } from './payment-links.ts';

/** What invoices show of their payment links. */

const PILLS: Readonly<Record<string, string>> = { initiated: 'open', paid: 'paid' };

/** What has become of a payment. */
function postedText(invoice: Readonly<Sale>): string | undefined {
  // "pending" and "none" are fixed words; any other value counts as a posted receipt.
  const { posted } = invoice.pay ?? {};
  if (!posted) return undefined;
  if (posted === 'pending') return L('التحصيل بانتظار الاعتماد', 'collection awaits approval');
  if (posted === 'none') return L('لم يُرحّل، فقد كانت الفاتورة مسددة', 'not posted, as the invoice was already settled');
  return L('رُحّل التحصيل', 'collection posted');
}

function linkBadge(invoice: Readonly<Sale>, link: PaymentLink): Html {
  const beyond = paidBeyond(invoice);
  const parts = [
    L('رابط دفع إلكتروني', 'Online payment link'),
    payStatusT(link),
    postedText(invoice),
    beyond > 0 && beyondText(beyond),
  ];
  // "expired" becomes `void`, while a status known neither to PILLS nor to isDead becomes
  // `partial`.
  const state = PILLS[link.status] ?? (isDead(link.status) ? 'void' : 'partial');
  return html`<div>${pill(state, parts.filter(Boolean).join(' · '))}</div>`;
}

/**
 * One action both makes a link and shows an existing one; only the Arabic caption differs.
 */
const linkButton = ({ id, pay }: Readonly<Sale>): Html => html`
  <button class="btn" data-a="paylink" data-id="${id}">
    ${ico('link', 16)}${L(pay ? 'رابط الدفع' : 'رابط دفع', 'Payment link')}
  </button>
`;

export const checkButton = (): Html => html`
  <button class="btn" data-a="paycheck">
    ${ico('link', 16)}
    <span class="lbl">${L('متابعة المدفوعات', 'Check payments')}</span>
  </button>
`;

const ICONS = {
  wa: 'M4 20l1.3-4A8 8 0 1 1 8.3 19zM9.3 8.2c-.8.8-.5 2.6 1.3 4.5s3.8 2.2 4.6 1.4l.5-.9-2-1.3-.9.8c-.9-.3-1.7-1.1-2-2l.8-.9-1.3-2z',
  link: 'M10 14a4 4 0 0 0 5.7 0l3.1-3.1a4 4 0 0 0-5.7-5.7l-1.2 1.2M14 10a4 4 0 0 0-5.7 0l-3.1 3.1a4 4 0 0 0 5.7 5.7l1.2-1.2',
  key: 'M8 11.5a4.5 4.5 0 1 1 0 9 4.5 4.5 0 0 1 0-9zM11.2 12.8 20.5 3.5M16.5 7.5l3 3M14 10l2 2',
};

export function install(): void {
  // The table is shared: the message buttons draw `wa` from it too.
  Object.assign(IC, ICONS);
  // The badge needs only a stored link, so it stays even when no gateway is set up.
  VIEW_PANELS.add('payment-links', (kind, record) => (kind === 'sale' && record.pay ? linkBadge(record, record.pay) : undefined));
  // A remainder of up to half a unit counts as settled and gets no button.
  VIEW_BUTTONS.add('payment-links', (kind, record) =>
    kind === 'sale' && hasGateway() && leftOf(record) > halfUnit() ? linkButton(record) : undefined,
  );
  // The earlier view runs first and is returned unchanged if it has no body, no gateway is set up
  // or no link is open. Otherwise a copy gets the check button in front of its own actions.
  VIEWS.wrap('sales', 'payment-links', (earlier) => () => {
    const view = earlier();
    if (!('body' in view) || !hasGateway() || !S.sales.some(({ pay }) => isOpenLink(pay))) return view;
    return { ...view, acts: html`${checkButton()}${view.acts}` };
  });
}
