import { S } from '../../kernel/state.ts';
import { L } from '../../kernel/texts.ts';
import { addDays, todayISO } from '../../ledger/dates.ts';
import { dueFor } from '../../ledger/documents/due-date.ts';
import { deleteSale, newCreditNoteFrom } from '../../ledger/documents/sales.ts';
import { contact, sale } from '../../ledger/lookups.ts';
import { ask } from '../../shell/dialog.ts';
import { refresh } from '../../shell/frame.ts';
import { finish, guard } from '../../shell/guard.ts';
import { merr } from '../../shell/messages.ts';
import { ACT, idOf, ON, VIEWS } from '../../shell/registries.ts';
import { toOpen } from '../places.ts';
import { customerChosen, dateChanged, issueDraft, loadDelivery, saleEditor, saveEdited } from './sale-editor.ts';
import { saleView } from './sale-view.ts';
import { creditNoteList, invoiceList } from './sales-list.ts';

/** What can be done with invoices and credit notes. */

function newInvoice(customerId: string | undefined): void {
  const customer = contact(customerId);
  const date = todayISO();
  const due = customer ? dueFor(customer, date) : addDays(date, S.settings.paymentTerms);
  saleEditor({ kind: 'inv', ct: customer?.id ?? '', date, due, proj: '', lines: [] });
}

export function install(): void {
  VIEWS.add({ sales: invoiceList, credits: creditNoteList });
  ON.add({ salect: customerChosen, saledate: dateChanged });
  ACT.add(toOpen('sales.view', sale), {
    saleview: (element) => saleView(idOf(element)),
  });
  ACT.add('sales.create', {
    newsale: (element) => newInvoice(element.dataset['ct']),
    loaddn: loadDelivery,
    salesave: (element) => saveEdited(element.dataset['v'] === 'issue'),
    saleissue(element) {
      const draft = sale(idOf(element));
      if (!draft || !guard(() => issueDraft(draft), L('تم الإصدار والترحيل', 'Issued and posted'))) return;
      refresh();
      saleView(draft.id);
    },
    saleedit(element) {
      const draft = sale(idOf(element));
      if (draft) saleEditor(draft);
    },
    newcn(element) {
      try {
        saleEditor(newCreditNoteFrom(idOf(element)));
      } catch (error) {
        merr(error);
      }
    },
  });
  ACT.add('sales.cancel', {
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
