import { addSum, type Books, joined } from '../../ledger/books.ts';
import { sum } from '../../ledger/money.ts';
import { COLLECTIONS } from '../../ledger/posting/collections.ts';
import { addBookRule } from '../../ledger/rules/book-rules.ts';
import { offer } from '../../ledger/rules/offers.ts';
import { NAMED } from '../../ledger/rules/references.ts';
import { addUnique } from '../../ledger/rules/unique-keys.ts';
import './club-plans.rules.ts';
import type { ClubRecognition, ClubSubscription } from './club-records.rules.ts';
import { recognitionEntry } from './club-revenue.rules.ts';

/** The lists of the club in the company document, and the rules between their records. */

COLLECTIONS.push(
  { name: 'clubMembers', key: 'id', numbered: 'code', counters: [], modules: ['sales'] },
  {
    name: 'clubSubs',
    key: 'id',
    numbered: 'no',
    counters: ['ms'],
    modules: ['sales'],
    lasting: { changes: ['start', 'baseEnd', 'freezes', 'renewOf', 'nth'], additions: ['cancelled'] },
  },
  { name: 'clubVisits', key: 'id', modules: ['sales'], unposted: true },
  {
    name: 'clubRecs',
    key: 'id',
    modules: ['gl'],
    gate: 'gl',
    lasting: {},
    posts: ['club'],
    entryLines: recognitionEntry,
    derived: ({ lines }: ClubRecognition) => ({ amount: sum(lines, ({ amt }) => amt) }),
    mustPost: () => true,
  },
);

NAMED.contacts.push(['clubMembers', 'ct']);
offer({ in: ['clubSubs', 'member'], of: 'clubMembers', needed: true });
offer({ in: ['clubSubs', 'plan'], of: 'clubPlans', needed: true });
offer({ in: ['clubRecs', 'lines.sub'], of: 'clubSubs' });

addUnique('member mobile', { clubMembers: ({ active, phone }) => (active ? [phone] : []) }, () => ({
  ar: 'هذا الجوال مسجل لعضو آخر',
  en: 'This mobile belongs to another member',
}));
addUnique('membership', { clubSubs: ({ member, nth }) => [joined(member, String(nth))] }, () => ({
  ar: 'بيع اشتراك لهذا العضو أو جُمّد من جهاز آخر في الوقت نفسه',
  en: 'A subscription of this member was sold or frozen on another device at the same time',
}));
addUnique('recognition', { clubRecs: ({ nth }) => [String(nth)] }, () => ({
  ar: 'أُثبت إيراد الاشتراكات من جهاز آخر في الوقت نفسه',
  en: 'Membership revenue was recognised on another device at the same time',
}));

/** The day of each run, as a number. */
addSum('recognised through', { clubRecs: ({ nth, date }) => [[String(nth), Number(date.replaceAll('-', ''))]] });

/** A run for an earlier month would take back what later days have earned. Earlier releases allowed it. */
addBookRule('recognition order', {
  changesOnly: true,
  touches: { clubRecs: ({ nth }) => [String(nth)] },
  check(nth, books) {
    const [before, day] = [Number(nth) - 1, Number(nth)].map((run) => books.sum('recognised through', String(run)));
    if (!day || !before || day >= before) return undefined;
    return {
      ar: 'أُثبت إيراد هذا الشهر من قبل، وما تغيّر بعد ذلك يدخل في القيد التالي',
      en: 'The revenue of this month is already recognised; later changes go into the next entry',
    };
  },
});

/** Refuses a second visit within the same ten minutes, also when two desks check in one member at once. */
addUnique('visit', { clubVisits: ({ member, at }) => [joined(member, at.slice(0, 'yyyy-mm-ddThh:m'.length))] }, () => ({
  ar: 'سُجّل دخول هذا العضو قبل دقائق',
  en: 'This member checked in a few minutes ago',
}));

addSum('visits', { clubVisits: ({ sub }) => [[sub, 1]] });

/** The visits that are left in a subscription; none is given when its plan doesn't limit them. */
export function visitsLeft(subscription: Readonly<ClubSubscription> | undefined, books: Books): number | undefined {
  const limit = books.find('clubPlans', subscription?.plan ?? '')?.visits ?? 0;
  return subscription && limit > 0 ? limit - books.sum('visits', subscription.id) : undefined;
}

addBookRule('visits', {
  touches: { clubVisits: ({ sub }) => [sub] },
  check(id, books) {
    const by = -(visitsLeft(books.find('clubSubs', id), books) ?? 0);
    return by > 0 ? { ar: 'استُنفدت زيارات الباقة', en: 'The plan visits are used up', by } : undefined;
  },
});
