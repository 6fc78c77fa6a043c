/*
 * Connects supplier bills to the shell: the list view, the handlers of the editor's fields and the
 * actions behind the buttons. An action finds its bill through the id on the clicked element, and
 * changes to the ledger run inside `finish` together with their success message. Moving the due
 * date and cancelling take two steps, where the first action asks for a date and the second reads
 * it from the field. Nothing is connected until install has run.
 */
import { html } from '../../kernel/html.ts';
import { L } from '../../kernel/texts.ts';
import { dueOf } from '../../ledger/balances/party-accounts.ts';
import { addMonths, todayISO } from '../../ledger/dates.ts';
import { deleteBill, moveDue, voidBill } from '../../ledger/documents/bills.ts';
import { bill, contact } from '../../ledger/lookups.ts';
import type { Bill } from '../../ledger/records.ts';
import { askWith } from '../../shell/dialog.ts';
import { fld, inp, v } from '../../shell/fields.ts';
import { refresh } from '../../shell/frame.ts';
import { finish } from '../../shell/guard.ts';
import { ACT, idOf, ON, VIEWS } from '../../shell/registries.ts';
import { askCancelDate, chosenCancelDate } from '../cancel-date.ts';
import { linkMoved } from '../moved-goods.ts';
import { PARTY_LINKS } from '../party-change.ts';
import { toOpen } from '../places.ts';
import {
  approveDraft,
  asksAboutBill,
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
  // A missing or unknown supplier becomes an empty id, and the editor opens with no supplier
  // chosen.
  const ct = contact(supplierId)?.id ?? '';
  const date = todayISO();
  billEditor({ ct, date, due: billDue(ct, date), proj: '', lines: [] });
}

/**
 * Names the date field both where askDue draws it and where `billdue` reads it back.
 */
const DUE = 'bill_due';

/** Asks for another due date. A bill that is paid in monthly instalments is due with the next one. */
function askDue(document: Readonly<Bill>): void {
  let months = 1;
  // Proposes the first monthly date that is not before today, and at least one month after the
  // current due date. Due on 2026-01-15 and asked on 2026-03-20, it passes over 15 February and 15
  // March and stops at 15 April. Each try counts from the due date itself, so a short month on the
  // way cannot shift the later ones. ISO dates compare correctly as strings.
  while (addMonths(dueOf(document), months) < todayISO()) months++;
  askWith(html`
    ${fld(L('تاريخ الاستحقاق الجديد', 'New due date'), inp(DUE, addMonths(dueOf(document), months), { type: 'date', min: document.date }))}
    <span>${L('إذا كنت تسددها على أقساط فاختر موعد القسط التالي.', 'If you pay it in instalments, choose the date of the next one.')}</span>
    <button class="btn sm primary" data-a="billdue" data-id="${document.id}">${L('حفظ', 'Save')}</button>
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
    // When asksAboutBill returns true, approval stops here and nothing is posted by this click.
    billapprove(element) {
      const draft = bill(idOf(element));
      if (draft && !asksAboutBill(draft, element))
        finish(() => approveDraft(draft), L('تم الاعتماد والترحيل', 'Approved and posted'));
    },
    billmoved(button) {
      if (!linkMoved(button)) return;
      // The page is redrawn first and the view opened after it, so both show the new link. If
      // linkMoved returns false, neither is touched.
      refresh();
      billView(idOf(button));
    },
    billedit(element) {
      const draft = bill(idOf(element));
      if (draft) billEditor(draft);
    },
  });
  ACT.add('purch.post', {
    billdueask(element) {
      const open = bill(idOf(element));
      if (open) askDue(open);
    },
    billdue(element) {
      // The view is opened again only when `finish` reports success.
      if (finish(() => moveDue(idOf(element), v(DUE)), L('تم تغيير تاريخ الاستحقاق', 'Due date changed')))
        billView(idOf(element));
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
      // The last argument becomes the action of the confirming button, so it has to match the key
      // `billvoid` below.
      askCancelDate(cancelled, effect, 'billvoid');
    },
    // The clicked element is the "Yes" button of the question, which carries the bill's id. An
    // emptied date field arrives as undefined.
    billvoid: (element) => finish(() => voidBill(idOf(element), chosenCancelDate()), L('تم إلغاء الفاتورة', 'Bill cancelled')),
  });
}
