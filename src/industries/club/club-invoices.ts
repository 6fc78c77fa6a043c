import { BILLED } from '../../documents/places.ts';
import { S } from '../../kernel/state.ts';
import { fail, ltr } from '../../kernel/texts.ts';
import { deleteSale } from '../../ledger/documents/sales.ts';
import { sale } from '../../ledger/lookups.ts';
import './club-limits.rules.ts';

/** The membership that an invoice bills. */
const billedBy = (id: string | undefined) =>
  S.clubSubs.find((subscription) => subscription.sale === id && subscription.status !== 'cancelled');

/** Keeps the invoice of a membership from being deleted, and with its member. */
export function install(): void {
  BILLED.add('club', ({ id }) => billedBy(id)?.no);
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
