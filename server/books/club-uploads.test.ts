/*
 * Lets people with different roles change the books of one club on their own pages and checks how
 * the server answers each upload. The pages don't see each other's work until they send or load,
 * so a conflict is made by working on two pages before sending either. The first to send wins; the
 * other gets an error, or a new number where that is enough. Both tests use the same server, and
 * the second continues with the books and the clock that the first leaves behind.
 */
import { expect, test } from 'vitest';
import { saveMember } from '../../src/industries/club/club-members.ts';
import { recogniseRevenue } from '../../src/industries/club/club-recognition.ts';
import type { ClubSubscription } from '../../src/industries/club/club-records.rules.ts';
import { cancelSubscription, proposedStart, sellSubscription } from '../../src/industries/club/club-subscriptions.ts';
import { checkIn } from '../../src/industries/club/club-visits.ts';
import { applyAddon } from '../../src/industries/ind.rules.ts';
import { keep } from '../../src/kernel/atomic.ts';
import { setClock } from '../../src/kernel/clock.ts';
import { S, setP, type User } from '../../src/kernel/state.ts';
import { addDays, daysBetween, todayISO } from '../../src/ledger/dates.ts';
import { checkBooks } from '../../src/ledger/rules/check-books.ts';
import { defaultRoles } from '../../src/tenancy/roles.rules.ts';
import { Page } from '../testing/page.ts';
import { demo } from '../testing/testing.ts';

const server = await demo();
setP({ lang: 'en', theme: 'auto', view: 'auto' });

async function open(role: 'admin' | 'cfo' | 'accountant'): Promise<Page> {
  const somebody = await server.as(role);
  return new Page(somebody, (await somebody.call('GET /api/bootstrap')).me as User).load();
}

/**
 * Returns the work instead of doing it, because it has to run inside `work` of a page. The default
 * code is the same for everybody, which makes two desks collide.
 */
const register =
  (phone: string, code = 'M-00001') =>
  () =>
    saveMember({ code, ar: 'نورة', en: '', phone, gender: 'f', birth: '', idNo: '', email: '', notes: '' }).id;
const sell = (member: string, start?: string) => () => {
  // A page has them from the subscriber's own store.
  Object.assign(S, { roles: defaultRoles(), approvalRules: [] });
  return sellSubscription(member, { plan: 'P1M', start: start ?? todayISO(), price: 300, disc: 0, method: '1101' }).id;
};

test('several people run a club, each with their rights', async () => {
  const admin = await open('admin');
  admin.work(() => applyAddon(S, 'club'));
  expect(await admin.send()).toEqual([200]);

  // Two desks register somebody under the same number, then they sell the same member a subscription.
  const [desk, other] = [await open('accountant'), await open('cfo')];
  // Both pages save M-00001 before either sends. The second upload isn't refused: its member
  // becomes M-00002, and the page's own books show that after sending.
  const member = desk.work(register('0500000001'));
  other.work(register('0500000002'));
  expect([await desk.send(), await other.send()]).toEqual([[200], [200]]);
  expect(other.books.clubMembers.map(({ code }) => code)).toEqual(['M-00001', 'M-00002']);
  const subscription = desk.work(sell(member));
  // `other` knows this member from the answer to its last upload, but not the sale that `desk` has
  // just made.
  other.work(sell(member));
  const twice = [422, 'A subscription of this member was sold or frozen on another device at the same time'];
  expect([await desk.send(), await other.send()]).toEqual([[200], twice]);

  // A membership is neither free nor longer than its plan.
  const refused = expect.stringContaining('has no invoice to its member, or does not last as long as its plan');
  for (const changes of [{ sale: 'x' }, { baseEnd: '2099-12-31' }]) {
    const second = desk.work(register('0500000003', 'M-00003'));
    const id = desk.work(sell(second));
    // Changes the record after a proper sale, so that the page's own checks are passed and the
    // server has to notice: first a sale that doesn't exist, then an end far beyond the plan.
    Object.assign(desk.books.clubSubs.find((sold) => sold.id === id) ?? {}, changes);
    expect(await desk.send()).toEqual([422, refused]);
  }

  // Revenue takes the right to post in the ledger, and is recognised once.
  const accountant = await open('accountant');
  accountant.work(() => recogniseRevenue('2099-01'));
  expect((await accountant.send())[0]).toBe(403);
  // The books of `admin` date from before the members and sales of the two desks, so they are
  // fetched again first.
  await admin.load();
  for (const page of [admin, other]) page.work(() => recogniseRevenue('2099-01'));
  expect(await admin.send()).toEqual([200]);
  expect(await other.send()).toEqual([422, 'Membership revenue was recognised on another device at the same time']);

  // Of two cancellations on different days the first counts.
  const today = admin.work(todayISO);
  admin.work(() => cancelSubscription(subscription));
  // Moves the clock a day ahead, so that the two cancellations carry different dates. It isn't set
  // back, so the next test runs a day ahead as well.
  setClock(() => Date.now() + 86_400_000);
  other.work(() => cancelSubscription(subscription));
  expect([await admin.send(), (await other.send())[0]]).toEqual([[200], 409]);
  // The refused page ends up with the earlier date. The list also has a single entry, so none of
  // the refused sales was kept.
  expect(other.books.clubSubs.map(({ cancelled }) => cancelled)).toEqual([today]);
  expect(checkBooks(other.books)).toEqual([]);
});

test('after the last visit of a pack the next one begins, and no other membership begins earlier', async () => {
  const admin = await open('admin');
  // One visit uses up the whole pack. This is sent before the desk opens its page, which therefore
  // sells under the changed plan.
  admin.work(() => Object.assign(keep(S.clubPlans[0] as object), { visits: 1 }));
  expect(await admin.send()).toEqual([200]);

  const desk = await open('accountant');
  const member = desk.work(register('0500000009', 'M-00009'));
  desk.work(sell(member));
  const next = desk.work(sell(member, proposedStart(desk.books.clubSubs.at(-1))));
  expect(await desk.send()).toEqual([200]);
  // Searches anew on each call, as the page's books change with `load` and a record kept from
  // before could be out of date.
  const renewal = () => desk.books.clubSubs.find(({ id }) => id === next) as ClubSubscription;
  const start = desk.work(() => addDays(todayISO(), 1));
  // Moves the end by as many days as the start, so that the length still fits the plan and the
  // early start is the one thing to object to.
  const baseEnd = addDays(renewal().baseEnd, daysBetween(renewal().start, start));
  desk.work(() => Object.assign(renewal(), { start, baseEnd }));
  expect((await desk.send())[0]).toBe(403);

  await desk.load();
  // The visit uses up the first pack, and the renewal moves by itself to the same dates that were
  // refused when set by hand. With the visit in the upload, the server accepts them.
  desk.work(() => checkIn(member));
  expect([renewal(), await desk.send()]).toMatchObject([{ start, baseEnd }, [200]]);
});
