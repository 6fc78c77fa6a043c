import { L } from '../../kernel/texts.ts';
import { addDays, todayISO } from '../../ledger/dates.ts';
import { deleteBill, voidBill } from '../../ledger/documents/bills.ts';
import { dueFor } from '../../ledger/documents/due-date.ts';
import { bill, contact } from '../../ledger/lookups.ts';
import { ask } from '../../shell/dialog.ts';
import { finish } from '../../shell/guard.ts';
import { ACT, idOf, ON, VIEWS } from '../../shell/registries.ts';
import { toOpen } from '../places.ts';
import { approveDraft, billEditor, loadReceipt, saveEdited, supplierChosen } from './bill-editor.ts';
import { billList } from './bill-list.ts';
import { billView } from './bill-view.ts';

/** What can be done with supplier bills. */

function newBill(supplierId: string | undefined): void {
  const supplier = contact(supplierId);
  const date = todayISO();
  const due = supplier ? dueFor(supplier, date) : addDays(date, 30);
  billEditor({ ct: supplier?.id ?? '', date, due, proj: '', lines: [] });
}

export function install(): void {
  VIEWS.add({ bills: billList });
  ON.add({ billct: supplierChosen });
  ACT.add(toOpen('purch.view', bill), {
    billview: (element) => billView(idOf(element)),
  });
  ACT.add('purch.create', {
    newbill: (element) => newBill(element.dataset['ct']),
    loadgrn: loadReceipt,
    billsave: (element) => saveEdited(element.dataset['v'] === 'approve'),
    billapprove(element) {
      const draft = bill(idOf(element));
      if (draft) finish(() => approveDraft(draft), L('تم الاعتماد والترحيل', 'Approved and posted'));
    },
    billedit(element) {
      const draft = bill(idOf(element));
      if (draft) billEditor(draft);
    },
  });
  ACT.add('purch.cancel', {
    billdel: (element) => finish(() => deleteBill(idOf(element)), L('تم الحذف', 'Deleted')),
    billvoidask: (element) =>
      ask(
        L(
          'سيُرحّل قيد عكسي وتُلغى الأصول المسجلة منها. متابعة؟',
          'A reversing entry will be posted and linked assets removed. Continue?',
        ),
        'billvoid',
        idOf(element),
        L('نعم', 'Yes'),
      ),
    billvoid: (element) => finish(() => voidBill(idOf(element)), L('تم إلغاء الفاتورة', 'Bill cancelled')),
  });
}
