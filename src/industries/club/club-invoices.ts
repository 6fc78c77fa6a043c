import { S } from '../../kernel/state.ts';
import { fail, ltr } from '../../kernel/texts.ts';
import { deleteSale } from '../../ledger/documents/sales.ts';
import { sale } from '../../ledger/lookups.ts';

/** Keeps the invoice of a membership from being deleted. */
export function install(): void {
  // Without its invoice the subscription would go on for nothing.
  deleteSale.wrap('club', (earlier) => (id) => {
    const subscription = S.clubSubs.find((other) => other.sale === id && other.status !== 'cancelled');
    if (subscription && sale(id)?.status === 'draft')
      fail(
        `هذه فاتورة الاشتراك ${ltr(subscription.no)}: أصدرها، أو ألغِ الاشتراك قبل حذفها`,
        `This is the invoice of membership ${subscription.no}: issue it, or cancel the membership before deleting it`,
      );
    earlier(id);
  });
}
