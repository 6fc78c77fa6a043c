import type { Changeset } from '../../src/cloud/merging/changesets.rules.ts';
import { nowISO, nowMs } from '../../src/kernel/clock.ts';
import { type Books, joined } from '../../src/ledger/books.ts';
import type { AuditRecord } from '../../src/ledger/records.ts';
import { Refusal } from '../refusals.ts';
import { rightsOf, type Writer } from './rights.ts';

/**
 * The audit trail holds the newest records only, so nobody may add more of them than their work explains:
 * they would push out what others have done.
 */

const DAY = 86_400_000;

/** Records that one changed record explains: a draft is edited many times between two uploads. */
const EACH = 20;
/** Records a day that no change explains: signing in and out, changes of users and roles, drafts deleted again. */
const UNEXPLAINED = 200;

/** The total that counts the unexplained records of a user and day, see `unexplained`. */
export const UNEXPLAINED_TOTAL = 'unexplained audit records';

/** How many records the changes do not explain, by the key of their total. */
export function unexplained({ audit, records, members }: Changeset): [key: string, amount: number] | undefined {
  const amount = audit.length - EACH * (records.length + members.length);
  const [first] = audit;
  return first && amount > 0 ? [joined(first.user, new Date(nowMs()).toISOString().slice(0, 10)), amount] : undefined;
}

/** What people without any right to change the books may record: their own account, and letters that they print. */
const PERSONAL = ['session', 'password', 'recovery code', 'security', 'letter'];

/** Gives records from a device with a wrong clock the present time. */
export function correctTimes(changes: Changeset): Changeset {
  // Work may have waited for a connection.
  const [from, to] = [nowMs() - 365 * DAY, nowMs() + DAY];
  const isPlausible = ({ at }: AuditRecord): boolean => Date.parse(at) >= from && Date.parse(at) <= to;
  if (changes.audit.every(isPlausible)) return changes;
  return { ...changes, audit: changes.audit.map((record) => (isPlausible(record) ? record : { ...record, at: nowISO() })) };
}

/** Refuses records in another name or without work behind them. */
export function checkTrail(changes: Changeset, books: Books, writer: Writer): void {
  const { worksAtAll } = rightsOf(writer);
  const isOwn = ({ user, what, ref }: AuditRecord): boolean =>
    // Subscriptions are posted to the operator's own books under a name of their own.
    writer.operator ||
    // While somebody signs in, the page has no user yet.
    (user === 'system' && what === 'session' && ref === writer.username) ||
    (user === writer.username && (worksAtAll || PERSONAL.includes(what)));
  if (!changes.audit.every(isOwn))
    throw new Refusal(
      422,
      'سجل المراجعة يقبل عمليات المستخدم نفسه فقط',
      'The audit trail takes only what you have done yourself',
    );
  const surplus = unexplained(changes);
  if (surplus && books.sum(UNEXPLAINED_TOTAL, surplus[0]) + surplus[1] > UNEXPLAINED)
    throw new Refusal(422, 'سجلات المراجعة أكثر مما تفسره التغييرات', 'There are more audit records than the changes explain');
}
