import { html } from '../../kernel/html.ts';
import { L } from '../../kernel/texts.ts';
import { todayISO } from '../../ledger/dates.ts';
import { deleteBill, voidBill } from '../../ledger/documents/bills.ts';
import { bill, contact } from '../../ledger/lookups.ts';
import { cancelDate } from '../../ledger/posting/posting.ts';
import type { Bill } from '../../ledger/records.ts';
import { askWith } from '../../shell/dialog.ts';
import { fld, inp, v } from '../../shell/fields.ts';
import { finish } from '../../shell/guard.ts';
import { ACT, idOf, ON, VIEWS } from '../../shell/registries.ts';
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

function askCancelDate(cancelled: Readonly<Bill>): void {
  askWith(html`
    ${fld(L('تاريخ القيد العكسي', 'Reversal date'), inp('b_void', cancelDate(cancelled), { type: 'date' }))}
    <span>
      ${L(
        'سيُرحّل قيد عكسي وتُلغى الأصول المسجلة منها. إن كنت ستدخل الفاتورة من جديد فاختر تاريخها هي، وإلا فقد تُخصم ضريبتها مرتين في إقرار فترتها. متابعة؟',
        'A reversing entry will be posted and linked assets removed. If you are going to enter the bill again, choose its own date: otherwise the VAT return of its period may deduct the tax twice. Continue?',
      )}
    </span>
    <button class="btn sm danger" data-a="billvoid" data-id="${cancelled.id}">${L('نعم', 'Yes')}</button>
  `);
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
      if (cancelled) askCancelDate(cancelled);
    },
    billvoid: (element) =>
      finish(() => voidBill(idOf(element), v('b_void') || undefined), L('تم إلغاء الفاتورة', 'Bill cancelled')),
  });
}
