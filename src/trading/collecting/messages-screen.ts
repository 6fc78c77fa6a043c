/*
 * Opens payment reminders for customers and shows the settings in which a company words its own
 * messages. A reminder takes its text and its list of invoices from reminderOf, opens the chat,
 * and is recorded afterwards. The settings fields start with the texts in use; saving writes both
 * into the company settings, from which the next message is filled.
 */
import { keep } from '../../kernel/atomic.ts';
import { type Html, html } from '../../kernel/html.ts';
import { S } from '../../kernel/state.ts';
import { L } from '../../kernel/texts.ts';
import { contact } from '../../ledger/lookups.ts';
import { area, fld, put, v } from '../../shell/fields.ts';
import { refresh } from '../../shell/frame.ts';
import { saved } from '../../shell/guard.ts';
import { ACT, idOf, VIEWS } from '../../shell/registries.ts';
import { button, changeSettings, hint, row } from '../../shell/settings/settings.ts';
import { can } from '../../tenancy/rights.ts';
import { waOpen } from '../chat-link.ts';
import { collectionsDesk, showsAll } from './collections-desk.ts';
import { gatewayPanel } from './gateway-panel.ts';
import { WA_DEF } from './messages.rules.ts';
import { recordMessage, reminderOf, waTpl } from './messages.ts';

/** Messages to customers: on invoices, at the collections desk, and their texts in the settings. */

function remind(customer: string): void {
  // showsAll() chooses between the overdue invoices and all open ones, so the message follows the
  // desk. `docs` has the ids of just those invoices that the text lists.
  const { text, docs } = reminderOf(customer, showsAll());
  waOpen(contact(customer), text);
  if (recordMessage({ ct: customer, kind: 'rem', docs })) saved();
  // The new window opens first.
  setTimeout(refresh, 300);
}

/** The section of the settings. */
export const paymentSection = (): Html => html`${gatewayPanel()}${messagesPanel()}`;

function messagesPanel(): Html {
  const mayEdit = can('setup.manage');
  const names = '{name} {no} {date} {due} {total} {left} {amount} {list} {link} {company}';
  // Shows the company's own text or else the default, and is read-only without the right to manage
  // the setup.
  const field = (id: string, kind: keyof typeof WA_DEF, caption: string): Html =>
    fld(caption, area(id, waTpl(kind), { ro: !mayEdit }), 'full');
  return html`
    <div class="sec"><b>${L('رسائل واتساب', 'WhatsApp messages')}</b></div>
    <p class="muted">${L('المتغيرات: ', 'Variables: ')}<bdi dir="ltr">${names}</bdi></p>
    <div class="fgrid">
      ${field('wa_inv', 'inv', L('رسالة الفاتورة', 'Invoice message'))}
      ${field('wa_rem', 'rem', L('رسالة التذكير بالمستحقات', 'Reminder message'))}
    </div>
    ${
      mayEdit &&
      row(button('wasave', L('حفظ الرسائل', 'Save messages'), 'primary'), button('wareset', L('النص الافتراضي', 'Default text')))
    }
    ${hint(
      'تُفتح الرسالة في واتساب جاهزة للإرسال لرقم جوال العميل المسجل في بطاقته.',
      'The message opens in WhatsApp ready to send to the mobile on the customer card.',
    )}
  `;
}

export function install(): void {
  VIEWS.add({ collect: collectionsDesk });
  ACT.add('sales.view', {
    warem: (element) => remind(idOf(element)),
  });
  ACT.add('setup.manage', {
    wasave: () =>
      changeSettings('whatsapp', L('تم الحفظ', 'Saved'), () => {
        // Both texts are replaced together. An empty one makes waTpl fall back to the default.
        keep(S.settings).wa = { inv: v('wa_inv'), rem: v('wa_rem') };
      }),
  });
  // Fills only the two fields. The settings stay as they were until `wasave` runs.
  ACT.add(null, {
    wareset() {
      put('wa_inv', WA_DEF.inv);
      put('wa_rem', WA_DEF.rem);
    },
  });
}
