/*
 * Connects the billing dialogs and lists to the operator's console by registering their actions,
 * field handler and card block. Most changes take one path: an action reads the dialog,
 * `changeBilling` stores the change, reports it, posts it to the books, closes the dialog and
 * redraws. Until `install` has run, the buttons drawn by the lists and dialogs have no handlers
 * from here.
 */
import { isRepeated } from '../../cloud/sync/lost-work.ts';
import { documentsText, L } from '../../kernel/texts.ts';
import { closeModal, confirmed } from '../../shell/dialog.ts';
import { refresh } from '../../shell/frame.ts';
import { attempt } from '../../shell/guard.ts';
import { toast } from '../../shell/messages.ts';
import { ACT, idOf, ON } from '../../shell/registries.ts';
import { LEAVING } from '../../shell/unsaved.ts';
import { SUBSCRIBER_BLOCKS } from '../../tenancy/console.ts';
import { EDITION } from '../../tenancy/edition.ts';
import { voidSubInvoice, voidSubPayment } from './billing.ts';
import { enteredPayment, enteredRenewal, payForm, redrawSummary, renewForm } from './billing-dialogs.ts';
import { billingBlock } from './billing-lists.ts';
import { enteredSeller } from './billing-setup.ts';
import { invView } from './invoice-view.ts';
import { autoSync, createBooks, isPostedByOther, nameBooks, openMyCompany, syncBooks } from './own-books-sync.ts';

/** The billing screens of the operator's console. */

export { platInvoices, platPayments } from './billing-lists.ts';
export { platBooksPanel } from './billing-setup.ts';
export { platDash } from './revenue-tab.ts';

/** Stores a change of the billing, posts it in the operator's own books and shows the console as it is now. */
async function changeBilling<T>(work: () => T, told: (result: T) => string): Promise<T> {
  // If this fails, nothing below runs and the dialog stays open with its entries. The payment
  // dialog depends on that: after its warning about another payment, the operator presses the same
  // button again.
  const result = await EDITION.subscribers.change(work);
  toast(told(result));
  // Comes after the message, so the operator learns that the change is stored without waiting for
  // the posting.
  await autoSync();
  closeModal();
  refresh();
  return result;
}

/** Cancels a document on the second click. */
const cancelling = (button: HTMLElement, cancel: (id: string) => void, done: string): unknown =>
  confirmed(button, L('تأكيد الإلغاء', 'Confirm cancel')) &&
  attempt(button, () =>
    changeBilling(
      () => cancel(idOf(button)),
      () => done,
    ),
  );

export function install(): void {
  // Asks this check first and then the earlier ones; without the call to `earlier` their answers
  // would be lost.
  isRepeated.wrap('billing', (earlier) => (lost) => isPostedByOther(lost) || earlier(lost));
  // Internal tenants get no billing block.
  SUBSCRIBER_BLOCKS.add('billing', (tenant) => (tenant.internal ? undefined : billingBlock(tenant)));
  ON.add({ rncalc: redrawSummary });
  // These names must match the keys of the two actions below.
  LEAVING.push('pbopen', 'pmyco');
  ACT.add(null, {
    ptrenew: (button) => attempt(button, async () => renewForm(idOf(button))),
    rnsave: (button) =>
      attempt(button, async () => {
        const { id } = await changeBilling(enteredRenewal(idOf(button)), ({ no }) => L('صدرت الفاتورة ', 'Invoice issued ') + no);
        // Has to wait for `changeBilling`, which supplies the id and closes the renewal dialog.
        invView(id);
      }),
    // On a subscriber's card the button has no `data-inv`, so `payForm` falls back to its empty
    // default and proposes the whole balance.
    ppaynew: (button) => attempt(button, async () => payForm(idOf(button), button.dataset['inv'])),
    pysave: (button) =>
      attempt(button, () =>
        changeBilling(
          enteredPayment(idOf(button), button.dataset['inv'] ?? ''),
          ({ no }) => L('تم تسجيل التحصيل ', 'Payment recorded ') + no,
        ),
      ),
    pinvview: (row) => invView(idOf(row)),
    pinvvoid: (button) => cancelling(button, voidSubInvoice, L('تم إلغاء الفاتورة', 'Invoice voided')),
    ppayvoid: (button) => cancelling(button, voidSubPayment, L('تم إلغاء السند', 'Receipt voided')),
    pbsave: (button) =>
      attempt(button, async () => {
        await EDITION.subscribers.change(enteredSeller());
        await nameBooks();
        toast(L('تم الحفظ', 'Saved'));
        refresh();
      }),
    pbooksnew: (button) =>
      attempt(button, async () => {
        // A result that is not truthy means the books were there already, which is reported as
        // information and not as a failure.
        const created = await createBooks();
        toast(
          created
            ? L('أُنشئت حسابات شركتك ورُحّل ', 'Your company books were created; posted ') + documentsText(created.n)
            : L('حسابات شركتك موجودة', 'Your company books already exist'),
        );
        refresh();
      }),
    pbsync: (button) =>
      attempt(button, async () => {
        const { n, errs } = await syncBooks();
        // Both messages would read as success, so neither is shown when there are errors, even if
        // some documents were posted.
        if (!errs.length)
          toast(n ? L('تم ترحيل ', 'Posted ') + documentsText(n, true) : L('لا يوجد شيء معلق', 'Nothing pending'));
        refresh();
      }),
    pbopen: (button) => attempt(button, () => openMyCompany('is')),
    pmyco: (button) => attempt(button, () => openMyCompany()),
  });
}
