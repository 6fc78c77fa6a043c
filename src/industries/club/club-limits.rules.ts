import { addSum, joined } from '../../ledger/books.ts';
import { daysBetween } from '../../ledger/dates.ts';
import { addBookRule } from '../../ledger/rules/book-rules.ts';
import { addUnique } from '../../ledger/rules/unique-keys.ts';
import { cBaseEnd, cEnd, cFrozenDays } from './club-periods.rules.ts';
import './club-collections.rules.ts';

/** A membership is sold with an invoice, and lasts as long as its plan says. */

addUnique('membership invoice', { clubSubs: ({ status, sale }) => (status === 'active' && sale ? [sale] : []) }, (id, books) => {
  const no = books.find('sales', id)?.no ?? '';
  return { ar: `الفاتورة ${no} لاشتراك آخر`, en: `Invoice ${no} is for another membership` };
});

/** By member and last day. A freeze moves the next membership to the day after. */
addSum('membership ends', { clubSubs: (subscription) => [[joined(subscription.member, cEnd(subscription)), 1]] });

/** When a freeze moves a renewal, it keeps its days, and not its months. */
const MONTHS_DIFFER = 3;

addBookRule('membership terms', {
  // Plans may change later, and memberships of earlier releases have no invoice.
  changesOnly: true,
  touches: { clubSubs: ({ id }) => [id] },
  check(id, books) {
    const subscription = books.find('clubSubs', id);
    if (subscription?.status !== 'active') return undefined;
    const { no, start, baseEnd, member, sale } = subscription;
    const plan = books.find('clubPlans', subscription.plan);
    const isOfPlan =
      !!plan &&
      !subscription.cancelled &&
      Math.abs(daysBetween(cBaseEnd(plan, start), baseEnd)) <= MONTHS_DIFFER &&
      cFrozenDays(subscription) <= (plan.freeze || 0);
    const invoice = books.find('sales', sale);
    if (isOfPlan && invoice?.kind === 'inv' && invoice.ct === books.find('clubMembers', member)?.ct) return undefined;
    return {
      ar: `الاشتراك ${no} بلا فاتورة للعضو، أو مدته ليست مدة الباقة`,
      en: `Membership ${no} has no invoice to its member, or does not last as long as its plan`,
    };
  },
});
