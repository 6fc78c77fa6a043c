/*
 * Lists the invoices of the subscriber's own subscription in a dialog and saves one of them as a
 * PDF. openInvoices loads them and keeps the answer in subInv; the PDF button of a row passes only
 * an id, which saveInvoice looks up there. The list therefore has to be opened before a file can
 * be made.
 */
import { call } from '../../cloud/connection.ts';
import { html } from '../../kernel/html.ts';
import { S } from '../../kernel/state.ts';
import { L } from '../../kernel/texts.ts';
import { loadPDF } from '../../output/print/print.ts';
import { D, M, pill } from '../../shell/cells.ts';
import { closeButton, openModal } from '../../shell/dialog.ts';
import { deliverFile } from '../../shell/downloads/deliver.ts';
import { attempt } from '../../shell/guard.ts';
import { ico } from '../../shell/icons.ts';
import { tell, toast } from '../../shell/messages.ts';
import { ACT, idOf } from '../../shell/registries.ts';
import { tbl } from '../../shell/tables/tables.ts';
import { qrDataURL } from '../../tenancy/two-step.ts';
import { bTotals, curAr, HALF_CENT, type OwnInvoices, paidAmounts, type SubscriptionInvoice } from './billing.rules.ts';
import { period } from './billing-parts.ts';
import { subInvTLV, subscriptionSheet } from './subscription-sheet.ts';

/** The invoices that the subscriber has got for its subscription. */

/** What the open list shows. */
let subInv: OwnInvoices | undefined;

/**
 * An invoice without payments counts as paid 0. The tolerance absorbs rounding, and a total of 0
 * is paid from the start.
 */
const isPaid = (invoice: SubscriptionInvoice, paid: Map<string, number>): boolean =>
  (paid.get(invoice.id) ?? 0) >= bTotals(invoice).total - HALF_CENT;

export async function openInvoices(): Promise<void> {
  // If the call fails, the earlier answer stays and no dialog opens.
  subInv = await call('GET /api/billing/mine');
  const paid = paidAmounts(subInv.payments);
  openModal({
    cls: 'wide',
    title: L('فواتير الاشتراك', 'Subscription invoices'),
    body: tbl(
      [
        { h: L('الفاتورة', 'Invoice'), f: ({ no }) => html`<span class="num code">${no}</span>` },
        { h: L('التاريخ', 'Date'), f: ({ date }) => D(date) },
        { h: L('الفترة', 'Period'), f: period },
        { h: L('الإجمالي', 'Total'), n: true, f: (invoice) => html`${M(bTotals(invoice).total, 2)} ${curAr(invoice.cur)}` },
        {
          h: L('الحالة', 'Status'),
          f: (invoice) => (isPaid(invoice, paid) ? pill('paid', L('مدفوعة', 'Paid')) : pill('open', L('مستحقة', 'Due'))),
        },
        {
          h: '',
          f: ({ id }) => html`<button class="btn sm" data-a="subinvpdf" data-id="${id}">${ico('dl', 14)}PDF</button>`,
        },
      ],
      [...subInv.invoices].reverse(),
      {
        emptyT: L('لا توجد فواتير بعد', 'No invoices yet'),
        empty: L('تظهر هنا فاتورة ضريبية لكل دفعة اشتراك.', 'A tax invoice appears here for each subscription payment.'),
      },
    ),
    foot: closeButton(L('إغلاق', 'Close')),
  });
}

async function saveInvoice(id: string): Promise<void> {
  // Ends silently when no list has been loaded or the id is not in it.
  const invoice = subInv?.invoices.find((invoice) => invoice.id === id);
  if (!subInv || !invoice) return;
  toast(L('جارٍ تجهيز الفاتورة…', 'Preparing the invoice…'));
  try {
    // Loaded inside the try, so that a failure here is told to the user like one in the later
    // steps.
    const { withSheets, pdfOf } = await loadPDF();
    const payload = subInvTLV(subInv.seller, invoice);
    const paid = paidAmounts(subInv.payments);
    // Uses the same payments and the same isPaid as the list, so sheet and list show one status.
    // The picture of the QR code must be ready before the sheet is built; without a text for it,
    // none is drawn and qr is null.
    const sheet = subscriptionSheet(subInv, invoice, {
      company: S.settings.company,
      paid: paid.get(id) ?? 0,
      isPaid: isPaid(invoice, paid),
      qr: (payload && (await qrDataURL(payload))) || null,
    });
    await deliverFile(`Tarqel ${invoice.no}.pdf`, await withSheets(sheet, (sheets) => pdfOf(sheets, invoice.no)));
  } catch (error) {
    tell(error);
  }
}

export function install(): void {
  ACT.add('setup.manage', { subinvpdf: (button) => attempt(button, () => saveInvoice(idOf(button))) });
}
