import { L } from '../../kernel/texts.ts';
import { todayISO } from '../../ledger/dates.ts';
import { deleteBill, voidBill } from '../../ledger/documents/bills.ts';
import { bill, contact } from '../../ledger/lookups.ts';
import { finish } from '../../shell/guard.ts';
import { ACT, idOf, ON, VIEWS } from '../../shell/registries.ts';
import { askCancelDate, chosenCancelDate } from '../cancel-date.ts';
import { PARTY_LINKS } from '../party-change.ts';
import { toOpen } from '../places.ts';
import {
  approveDraft,
  asksAboutDuplicate,
  billDue,
  billEditor,
  dateChanged,
  dropReceipt,
  loadReceipt,
  saveEdited,
  supplierChosen,
} from './bill-editor.ts';
import { billList } from './bill-list.ts';
import { billView } from './bill-view.ts';

/** What can be done with supplier bills. */

function newBill(supplierId: string | undefined): void {
  const ct = contact(supplierId)?.id ?? '';
  const date = todayISO();
  billEditor({ ct, date, due: billDue(ct, date), proj: '', lines: [] });
}

export function install(): void {
  VIEWS.add({ bills: billList });
  ON.add({ billct: supplierChosen, billdate: dateChanged });
  PARTY_LINKS.add('receipts', dropReceipt);
  ACT.add(toOpen('purch.view', bill), {
    billview: (element) => billView(idOf(element)),
  });
  ACT.add('purch.create', {
    newbill: (element) => newBill(element.dataset['ct']),
    loadgrn: loadReceipt,
    billsave: saveEdited,
    billapprove(element) {
      const draft = bill(idOf(element));
      if (draft && !asksAboutDuplicate(draft, element))
        finish(() => approveDraft(draft), L('تم الاعتماد والترحيل', 'Approved and posted'));
    },
    billedit(element) {
      const draft = bill(idOf(element));
      if (draft) billEditor(draft);
    },
  });
  ACT.add('purch.cancel', {
    billdel: (element) => finish(() => deleteBill(idOf(element)), L('تم الحذف', 'Deleted')),
    billvoidask(element) {
      const cancelled = bill(idOf(element));
      if (!cancelled) return;
      const effect = L(
        'سيُرحّل قيد عكسي وتُلغى الأصول المسجلة منها.',
        'A reversing entry will be posted and linked assets removed.',
      );
      askCancelDate(cancelled, effect, 'billvoid');
    },
    billvoid: (element) => finish(() => voidBill(idOf(element), chosenCancelDate()), L('تم إلغاء الفاتورة', 'Bill cancelled')),
  });
}
