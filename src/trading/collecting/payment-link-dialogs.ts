/*
 * Runs the dialogs in which users make, show and send payment links, and post what customers have
 * paid. Making a link goes through payLink, for one invoice or for the overdue ones of a customer.
 * Checking asks for new payments, keeps their ids in `UI.payQ` and offers them in a dialog;
 * posting then reads that list and the chosen account. The check must therefore come before the
 * posting.
 */
import { html } from '../../kernel/html.ts';
import { UI } from '../../kernel/state.ts';
import { counted, errMsg, L, ltr, nm } from '../../kernel/texts.ts';
import { contact, role, sale } from '../../ledger/lookups.ts';
import type { Sale } from '../../ledger/records.ts';
import { cur, D, fact, M } from '../../shell/cells.ts';
import { closeButton, closeModal, openModal } from '../../shell/dialog.ts';
import { copyText } from '../../shell/downloads/deliver.ts';
import { fld, inp, sel, v } from '../../shell/fields.ts';
import { refresh } from '../../shell/frame.ts';
import { attempt, guard } from '../../shell/guard.ts';
import { ico } from '../../shell/icons.ts';
import { tell, toast } from '../../shell/messages.ts';
import { OPT } from '../../shell/options.ts';
import { ACT, idOf } from '../../shell/registries.ts';
import { hint } from '../../shell/settings/settings.ts';
import { tbl } from '../../shell/tables/tables.ts';
import { CLOUD_ON } from '../../tenancy/server-calls.ts';
import { qrDataURL } from '../../tenancy/two-step.ts';
import { checkCurrency, type PaymentLink } from './payment-links.rules.ts';
import {
  beyondText,
  lacksLink,
  paidBeyond,
  payAcc,
  payCheck,
  payLink,
  payStatusT,
  postPayments,
  withoutLink,
} from './payment-links.ts';

/** Payment links on invoices, and the dialog that posts what customers have paid. */

declare module '../../kernel/state.ts' {
  // The list outlives the check because the button that posts carries no ids of its own.
  interface UiState {
    /** The invoices whose online payments are offered for posting. */
    payQ?: string[];
  }
}

/** Runs a request about links. A refusal is shown in red. */
const asking = (button: HTMLElement, run: () => Promise<void>): Promise<void> => attempt(button, () => run().catch(tell));

async function linkDialog(invoice: Readonly<Sale>, link: PaymentLink): Promise<void> {
  // The dialog waits for the picture. Without one it opens all the same and shows just the
  // address.
  const picture = await qrDataURL(link.url);
  openModal({
    title: html`${L('رابط الدفع · ', 'Payment link · ')}<span class="num">${invoice.no}</span>`,
    body: html`
      ${picture && html`<div><img src="${picture}" width="220" height="220" alt="${L('رمز QR للرابط', 'QR code of the link')}"></div>`}
      <dl class="facts">
        ${fact(L('المبلغ', 'Amount'), html`${M(link.amount)} ${cur()}`)}
        ${fact(L('الحالة', 'Status'), payStatusT(link))}
      </dl>
      ${fld(L('الرابط', 'Link'), inp('pl_url', link.url, { ltr: true, ro: true }))}
      ${hint(
        'العميل يدفع بمدى أو البطاقة أو Apple Pay من الرابط. بعد الدفع اضغط «متابعة المدفوعات» في الفواتير لترحيل التحصيل.',
        'The customer pays by mada, card or Apple Pay. After payment use “Check payments” on the invoices page to post the collection.',
      )}
    `,
    foot: html`
      <button class="btn primary" data-a="wainv" data-id="${invoice.id}">${ico('wa', 16)}${L('إرسال واتساب', 'Send on WhatsApp')}</button>
      <button class="btn" data-a="plcopy">${L('نسخ الرابط', 'Copy link')}</button>
      <span class="sp"></span>
      <button class="btn" data-a="saleview" data-id="${invoice.id}">${L('رجوع', 'Back')}</button>
    `,
  });
  // A missing number does not stop the dialog, as the link can still be copied.
  if (!contact(invoice.ct)?.phone)
    toast(L('أضف رقم جوال العميل في بطاقته لإرسال الرسالة مباشرة', 'Add the customer mobile to send directly'));
}

async function showLink(id: string): Promise<void> {
  // This comes before any request. As the function is async, a refusal turns into a rejected
  // promise, which `asking` passes to `tell`.
  checkCurrency();
  const invoice = sale(id);
  if (!invoice) return;
  let link = invoice.pay;
  // A stored link that lacksLink does not report is shown again without a request.
  if (!link || lacksLink(invoice)) {
    toast(L('جارٍ إنشاء الرابط…', 'Creating the link…'));
    link = await payLink(invoice);
    // The list of invoices offers to check the payments from now on.
    refresh();
  }
  await linkDialog(invoice, link);
}

/** Makes links for the overdue invoices of a customer, one after the other. */
async function linkOverdue(customer: string): Promise<void> {
  checkCurrency();
  // The list is fixed before the first request, so links made in the loop do not change it.
  const invoices = withoutLink(customer);
  if (!invoices.length) {
    toast(L('للفواتير المتأخرة روابط بالفعل', 'The overdue invoices already have links'));
    return;
  }
  let count = 0;
  let refused: unknown;
  // The first refusal ends the loop, and links made before it stay. If the third of five invoices
  // is refused, `count` is 2 and the last two are not tried.
  for (const invoice of invoices) {
    try {
      await payLink(invoice);
      count++;
    } catch (error) {
      refused = error;
      break;
    }
  }
  // Needed after a refusal too, since some links may have been made by then.
  refresh();
  const created = counted(
    count,
    [
      'أُنشئ رابط دفع. اضغط «تذكير» لإرساله',
      'أُنشئ رابطا دفع. اضغط «تذكير» لإرسالهما',
      'أُنشئت # روابط دفع. اضغط «تذكير» لإرسالها',
      'أُنشئ # رابط دفع. اضغط «تذكير» لإرسالها',
    ],
    ['Created 1 payment link. Press “Remind” to send it', 'Created # payment links. Press “Remind” to send them'],
  );
  // Without a refusal only the count is told. After one, the reason follows the count, or stands
  // alone if no link was made.
  if (!refused) toast(created);
  else toast(count ? `${created} · ${errMsg(refused)}` : errMsg(refused), true);
}

/**
 * Offers new payments for posting but posts none itself; that waits for the button in the dialog,
 * so the user can first choose the account.
 */
async function checkPayments(): Promise<void> {
  if (!CLOUD_ON()) return;
  toast(L('جارٍ التحقق من بوابة الدفع…', 'Checking the payment gateway…'));
  const paid = await payCheck();
  if (!paid.length) {
    // The check may have changed link states, such as to expired, without finding a payment, so
    // the page is drawn again here as well.
    refresh();
    toast(L('لا توجد مدفوعات جديدة', 'No new payments'));
    return;
  }
  // Only ids are kept, so the posting starts from the invoices as they are then.
  UI.payQ = paid.map(({ id }) => id);
  openModal({
    cls: 'wide',
    title: L('مدفوعات إلكترونية جديدة', 'New online payments'),
    body: html`
      ${tbl(
        [
          {
            h: L('الفاتورة', 'Invoice'),
            f: (invoice) =>
              html`<span class="num">${invoice.no}</span><span class="s"><bdi>${nm(contact(invoice.ct))}</bdi></span>`,
          },
          { h: L('تاريخ الدفع', 'Paid on'), f: ({ pay }) => D(pay?.paidAt?.slice(0, 10)) },
          { h: L('المبلغ', 'Amount'), n: true, f: ({ pay }) => M(pay?.paid) },
          { h: L('رسوم البوابة', 'Gateway fee'), n: true, f: ({ pay }) => M(pay?.fee ?? 0) },
        ],
        paid,
      )}
      ${fld(L('يُرحّل إلى حساب', 'Post into'), sel('pp_acc', OPT.cash(), payAcc() || role('bank')))}
      ${hint(
        'يُسجل سند قبض لكل فاتورة بالمبلغ المدفوع، وما زاد على رصيدها يبقى في حساب العميل. عند وصول التسوية من ميسر للبنك تُطابق تلقائياً في شاشة البنك.',
        "A receipt is posted per invoice; what exceeds its balance stays on the customer's account. When Moyasar settles to your bank it matches automatically on the bank screen.",
      )}
    `,
    foot: html`
      <button class="btn primary" data-a="paypost">${L('ترحيل التحصيلات', 'Post collections')} (${paid.length})</button>
      ${closeButton(L('لاحقاً', 'Later'))}
    `,
  });
}

function postOffered(): void {
  // Without a result the dialog and `payQ` stay as they are, and the user can try again, for
  // example with another account.
  const result = guard(() => postPayments(UI.payQ ?? [], v('pp_acc')));
  if (!result) return;
  const { posted, waiting, beyond, errors } = result;
  // Emptied before the dialog closes, so that a second call would post an empty list.
  UI.payQ = [];
  closeModal();
  refresh();
  // Zero counts are left out except for `posted`. With 3 posted and 1 waiting the English text is
  // "Posted 3 · Sent 1 for approval". Of several errors only the first is told, but even one marks
  // the whole message as an error.
  const parts = [
    L(`رُحّلت ${posted}`, `Posted ${posted}`),
    waiting > 0 && L(`أُرسل ${waiting} للاعتماد`, `Sent ${waiting} for approval`),
    ...beyond.map((invoice) => `${ltr(invoice.no)}: ${beyondText(paidBeyond(invoice))}`),
    errors[0],
  ];
  toast(parts.filter(Boolean).join(' · '), errors.length > 0);
}

export function install(): void {
  ACT.add(null, {
    plcopy() {
      // The address is read from the read-only field of the open dialog. If that field is not on
      // the page, nothing is copied.
      const field = document.querySelector<HTMLInputElement>('#pl_url');
      return field && copyText(field, field.value);
    },
  });
  // Checking writes the state of the links into the invoices.
  ACT.add('sales.create', {
    // These three go through `asking` because they wait for the server. Posting runs at once and
    // has its own guard.
    paylink: (button) => asking(button, () => showLink(idOf(button))),
    paylinks: (button) => asking(button, () => linkOverdue(idOf(button))),
    paycheck: (button) => asking(button, checkPayments),
    paypost: postOffered,
  });
}
