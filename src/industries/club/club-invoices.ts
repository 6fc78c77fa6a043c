import { BILLED } from '../../documents/places.ts';
import { html } from '../../kernel/html.ts';
import { S } from '../../kernel/state.ts';
import { fail, L, ltr } from '../../kernel/texts.ts';
import { deleteSale } from '../../ledger/documents/sales.ts';
import { sale } from '../../ledger/lookups.ts';
import { REQUEST_NOTES } from '../../tenancy/approvals/approvals-screen.ts';
import './club-limits.rules.ts';

/** The membership that an invoice bills. */
const billedBy = (id: string | undefined) =>
  S.clubSubs.find((subscription) => subscription.sale === id && subscription.status !== 'cancelled');

/** Keeps the invoice of a membership from being deleted, and with its member; tells approvers that the membership is cancelled. */
export function install(): void {
  BILLED.add('club', ({ id }) => billedBy(id)?.no);
  REQUEST_NOTES.add('club', ({ type, ref, status: state }) => {
    const cancelled =
      type === 'sale' && state === 'pending' && S.clubSubs.find(({ sale, status }) => sale === ref && status === 'cancelled');
    if (!cancelled) return undefined;
    const { no } = cancelled;
    return html`
      <p class="warn">
        ${L(
          `أُلغي الاشتراك ${ltr(no)}. ارفض الطلب إن لم يعد المبلغ مستحقاً على العضو`,
          `Membership ${no} has been cancelled. Reject the request unless the member still owes the amount`,
        )}
      </p>
    `;
  });
  // Without its invoice the subscription would go on for nothing.
  deleteSale.wrap('club', (earlier) => (id) => {
    const subscription = billedBy(id);
    if (subscription && sale(id)?.status === 'draft')
      fail(
        `هذه فاتورة الاشتراك ${ltr(subscription.no)}: أصدرها، أو ألغِ الاشتراك قبل حذفها`,
        `This is the invoice of membership ${subscription.no}: issue it, or cancel the membership before deleting it`,
      );
    earlier(id);
  });
}
