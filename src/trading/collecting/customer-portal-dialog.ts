/*
 * Fetches a customer's private link from the server and shows it in a dialog, from which it can be
 * copied, opened or sent as a chat message. `showPortalLink` reads the customer and the wish for a
 * new link from the pressed button, and `openLink` does the rest. The button for a new link in the
 * dialog has the same action as the one that opened it, so renewing runs the same path and opens
 * the dialog with the new address.
 */
import { call } from '../../cloud/connection.ts';
import { flushNow } from '../../cloud/sync/queue.ts';
import { type Html, html } from '../../kernel/html.ts';
import { CO_ID, S } from '../../kernel/state.ts';
import { fail, L, nm } from '../../kernel/texts.ts';
import { contact } from '../../ledger/lookups.ts';
import { chatAddress, waPhone } from '../../output/phones.rules.ts';
import { openModal } from '../../shell/dialog.ts';
import { copyText } from '../../shell/downloads/deliver.ts';
import { fld } from '../../shell/fields.ts';
import { attempt } from '../../shell/guard.ts';
import { ico } from '../../shell/icons.ts';
import { tell } from '../../shell/messages.ts';
import { ACT, idOf } from '../../shell/registries.ts';
import { takesCurrency } from './payment-links.rules.ts';

/** The dialog with a customer's private link to the statement page. */

const FIELD = 'portal_url';

function messageFor(name: string, url: string): string {
  // Without online payment both parts are empty, and the sentence reads "You can view your
  // invoices and balance here:".
  const [payAr, payEn] = takesCurrency() ? [' وسدادها إلكترونياً', ', and pay online,'] : ['', ''];
  return L(
    `السلام عليكم ${name}،\nيمكنكم الاطلاع على فواتيركم ورصيدكم${payAr} من الرابط:\n${url}\n${nm(S.settings.company)}`,
    `Dear ${name},\nYou can view your invoices and balance${payEn} here:\n${url}\n${nm(S.settings.company)}`,
  );
}

const opening = (address: string, caption: Html | string, classes = ''): Html => html`
  <a class="btn ${classes}" href="${address}" target="_blank" rel="noopener noreferrer">${caption}</a>
`;

async function openLink(id: string, renew: boolean): Promise<void> {
  // Remembered before the first wait, because `CO_ID` changes when another company is opened.
  const company = CO_ID;
  // The server has to know the customer.
  await flushNow();
  const { url } = await call('POST /api/portal', { company, contact: id, renew });
  // After a switch of company, `contact` would search the wrong company's records, so the reply is
  // dropped.
  if (CO_ID !== company) return;
  // Looked up only after the reply, as the customer may have gone in the meantime. The failure
  // then reaches the user through `tell` in `showPortalLink`.
  const customer = contact(id) ?? fail('العميل غير موجود', 'Customer not found');
  const name = nm(customer);
  openModal({
    title: html`${L('بوابة العميل · ', 'Customer portal · ')}<bdi>${name}</bdi>`,
    body: html`
      <p class="muted">
        ${L(
          'رابط خاص بهذا العميل يعرض فواتيره المفتوحة ورصيده، دون تسجيل دخول. لا يظهر فيه أي عميل آخر.',
          'A private link for this customer showing open invoices and balance, without signing in. No other customer appears in it.',
        )}
      </p>
      ${fld(L('الرابط', 'Link'), html`<input class="in" id="${FIELD}" value="${url}" dir="ltr" readonly data-a="portalselect">`)}
    `,
    foot: html`
      <button class="btn primary" data-a="portalcopy">${L('نسخ الرابط', 'Copy link')}</button>
      ${
        waPhone(customer) &&
        opening(chatAddress(customer, messageFor(name, url)), html`${ico('wa', 16)}${L('إرسال واتساب', 'Send on WhatsApp')}`)
      }
      ${opening(url, L('فتح', 'Open'))}
      <span class="sp"></span>
      <button
        class="btn danger"
        data-a="portallink"
        data-id="${id}"
        data-renew="1"
        title="${L('يُلغي الرابط القديم', 'Revokes the old link')}"
      >
        ${L('رابط جديد', 'New link')}
      </button>
    `,
  });
}

/**
 * A button without `data-renew` asks for the existing link. Any text in it that isn't empty counts
 * as a wish to renew, even "0".
 */
export const showPortalLink = (button: HTMLElement): Promise<void> =>
  attempt(button, () => openLink(idOf(button), !!button.dataset['renew']).catch(tell));

export function install(): void {
  ACT.add(null, {
    portalselect: (field) => (field as HTMLInputElement).select(),
    portalcopy() {
      const field = document.getElementById(FIELD);
      // The field is missing once the dialog has closed; then nothing is copied.
      if (field instanceof HTMLInputElement) copyText(field, field.value);
    },
  });
}
