/*
 * Puts the sales lists, the editor's field handlers and the sales buttons into the shell's
 * registries when install runs. The actions are registered in groups for viewing, creating and
 * cancelling. A handler typically takes the id from the clicked element, looks the sale up afresh
 * and passes it to the editor, the view or the ledger.
 */
import { L } from '../../kernel/texts.ts';
import { todayISO } from '../../ledger/dates.ts';
import { deleteSale, newCreditNoteFrom } from '../../ledger/documents/sales.ts';
import { contact, sale } from '../../ledger/lookups.ts';
import { ask } from '../../shell/dialog.ts';
import { refresh } from '../../shell/frame.ts';
import { finish, guard } from '../../shell/guard.ts';
import { merr } from '../../shell/messages.ts';
import { ACT, idOf, ON, VIEWS } from '../../shell/registries.ts';
import { linkMoved } from '../moved-goods.ts';
import { PARTY_LINKS } from '../party-change.ts';
import { toOpen } from '../places.ts';
import {
  asksAboutSale,
  customerChosen,
  dateChanged,
  dropDelivery,
  issueDraft,
  loadDelivery,
  saleDue,
  saleEditor,
  saveEdited,
} from './sale-editor.ts';
import { saleView } from './sale-view.ts';
import { creditNoteList, invoiceList } from './sales-list.ts';

/** What can be done with invoices and credit notes. */

function newInvoice(customerId: string | undefined): void {
  // An id that matches no contact leaves the customer empty. The due date is worked out from the
  // same customer and date that the editor receives.
  const ct = contact(customerId)?.id ?? '';
  const date = todayISO();
  saleEditor({ kind: 'inv', ct, date, due: saleDue(ct, date), proj: '', lines: [] });
}

export function install(): void {
  VIEWS.add({ sales: invoiceList, credits: creditNoteList });
  ON.add({ salect: customerChosen, saledate: dateChanged });
  PARTY_LINKS.add('deliveries', dropDelivery);
  ACT.add(toOpen('sales.view', sale), {
    saleview: (element) => saleView(idOf(element)),
  });
  ACT.add('sales.create', {
    newsale: (element) => newInvoice(element.dataset['ct']),
    loaddn: loadDelivery,
    salesave: saveEdited,
    saleissue(element) {
      // The tests below run in order and the first that holds ends the action: no such sale, a
      // question raised by asksAboutSale, or an issue that guard did not let through. The redraw
      // and the reopened view therefore follow a successful issue only.
      const draft = sale(idOf(element));
      if (
        !draft ||
        asksAboutSale(draft, element) ||
        !guard(() => issueDraft(draft), L('تم الإصدار والترحيل', 'Issued and posted'))
      )
        return;
      refresh();
      saleView(draft.id);
    },
    salemoved(button) {
      // Nothing is redrawn unless the link was really moved.
      if (!linkMoved(button)) return;
      refresh();
      saleView(idOf(button));
    },
    saleedit(element) {
      const draft = sale(idOf(element));
      if (draft) saleEditor(draft);
    },
    newcn(element) {
      // Making the credit note can throw. The error is then shown as a message and the editor
      // stays closed.
      try {
        saleEditor(newCreditNoteFrom(idOf(element)));
      } catch (error) {
        merr(error);
      }
    },
  });
  ACT.add('sales.cancel', {
    // Deletes nothing itself: it passes the id on to `saledel`, which runs on confirmation.
    saledelask: (element) =>
      ask(
        L('حذف هذه المسودة نهائياً؟', 'Delete this draft permanently?'),
        'saledel',
        idOf(element),
        L('نعم، احذف', 'Yes, delete'),
      ),
    saledel: (element) => finish(() => deleteSale(idOf(element)), L('تم الحذف', 'Deleted')),
  });
}
