/*
 * Connects the order screens to the registries: list views, the printed form, change handlers and
 * button actions, all added by `install`. Saving, status changes and the conversion to a sales
 * order go through `showAfter`, which opens the dialog on the result. Making an invoice, receipt
 * or bill hands over to `openFollower` instead.
 */
import { L } from '../../kernel/texts.ts';
import type { Right } from '../../ledger/rights.ts';
import { FORMS } from '../../output/forms/form.ts';
import { closeModal, confirmed } from '../../shell/dialog.ts';
import { finish } from '../../shell/guard.ts';
import { ACT, idOf, ON, VIEWS } from '../../shell/registries.ts';
import { openFollower } from './order-conversions.ts';
import { dateChosen, duplicateOrder, enteredOrder, newOrder, orderEditor, partyChosen } from './order-editor.ts';
import { orderForm } from './order-form.ts';
import { addPurchaseLines } from './order-lines.ts';
import { orderList } from './order-list.ts';
import { orderView, shareOrder } from './order-view.ts';
import type { Order, OrderKind, OrderStatus } from './orders.rules.ts';
import { moveOrder, order, orderQuotation, saveOrder } from './orders.ts';

/** The screens of quotations, sales orders and purchase orders with their actions. */

/** Runs an operation that gives an order, then shows that order. */
function showAfter(run: () => Pick<Order, 'id'>, done: string): void {
  // Carries the id out of the callback, since the result of `finish` only decides whether the
  // order is shown.
  let shown = '';
  const ended = finish(() => {
    shown = run().id;
  }, done);
  if (ended) orderView(shown);
}

/** Questions before the statuses that can't be undone. */
const finalQuestions = (): Partial<Record<OrderStatus, string>> => ({
  rejected: L('تأكيد الرفض', 'Confirm rejection'),
  closed: L('تأكيد إنهاء الأمر', 'Confirm end of order'),
  cancelled: L('تأكيد الإلغاء', 'Confirm cancel'),
});

function changeStatus(button: HTMLElement): void {
  const status = button.dataset['st'] as OrderStatus;
  const question = finalQuestions()[status];
  // Statuses without a question, such as 'sent' and 'accepted', are set at once.
  if (question && !confirmed(button, question)) return;
  showAfter(
    () => {
      moveOrder(idOf(button), status);
      // The same order is shown again, now with the buttons of its new status.
      return { id: idOf(button) };
    },
    L('تم التحديث', 'Updated'),
  );
}

/**
 * Whatever isn't 'po', also a missing kind or an unknown order, falls under the sales right.
 */
const rightFor = (kind: string | undefined): Right => (kind === 'po' ? 'purch.create' : 'sales.create');
const ofKind = ({ dataset }: HTMLElement): Right => rightFor(dataset['k']);
const ofOrder = (element: HTMLElement): Right => rightFor(order(idOf(element))?.kind);

export function install(): void {
  addPurchaseLines();
  VIEWS.add({ quotes: () => orderList('qt'), sorders: () => orderList('so'), porders: () => orderList('po') });
  FORMS.add({ order: orderForm });
  ON.add({ ordct: partyChosen, orddate: dateChosen });
  ACT.add(null, {
    ordview: (element) => orderView(idOf(element)),
    ordwa: (button) => shareOrder(idOf(button)),
  });
  // The right follows from `data-k` of the button, so a save button has to carry the kind as well.
  // Without it, saving a purchase order would ask for 'sales.create'.
  ACT.add(ofKind, {
    ordnew: ({ dataset }) => newOrder(dataset['k'] as OrderKind, dataset['ct']),
    ordsave: () => showAfter(() => saveOrder(enteredOrder()), L('تم الحفظ', 'Saved')),
  });
  // Here the right comes from the stored order, so the buttons of the dialog need an id but no
  // kind.
  ACT.add(ofOrder, {
    ordedit(button) {
      const stored = order(idOf(button));
      closeModal();
      if (stored) orderEditor(stored);
    },
    orddup(button) {
      const stored = order(idOf(button));
      closeModal();
      if (stored) duplicateOrder(stored);
    },
    ordst: changeStatus,
  });
  ACT.add('sales.create', {
    ordtoso: (button) => showAfter(() => orderQuotation(idOf(button)), L('تم إنشاء أمر البيع', 'Sales order created')),
    ordtoinv: (button) => openFollower(idOf(button), 'sale'),
  });
  // The right is that of the document to be made: receiving goods asks for 'inv.create', although
  // editing the same purchase order asks for 'purch.create'.
  ACT.add('inv.create', { ordtogrn: (button) => openFollower(idOf(button), 'stock') });
  ACT.add('purch.create', { ordtobill: (button) => openFollower(idOf(button), 'bill') });
}
