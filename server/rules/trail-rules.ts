import type { Changeset, MemberChange } from '../../src/cloud/merging/changesets.rules.ts';
import { nowISO, nowMs } from '../../src/kernel/clock.ts';
import { type AuditAction, shortened } from '../../src/ledger/audit.ts';
import { type Books, joined } from '../../src/ledger/books.ts';
import { changedMarks, MARKS, markRef } from '../../src/ledger/posting/entry-marks.ts';
import type { AuditRecord, CompanySettings, JournalEntry } from '../../src/ledger/records.ts';
import { Refusal } from '../refusals.ts';
import { rightsOf, type Writer } from './rights.ts';

/**
 * The audit trail keeps only so many records. So a user can't add more of them than the changes explain: otherwise,
 * invented records could push out what the same user has done before.
 */

const HOUR = 3_600_000;
const DAY = 24 * HOUR;

/** Audit records allowed per changed record: a draft may be edited many times between two uploads. */
const EACH = 20;
/** Audit records allowed per day without a changed record: signing in and out, changes of users and roles, deleted drafts. */
const UNEXPLAINED = 200;

/** The total that counts the unexplained records of a user and day, see `unexplained`. */
export const UNEXPLAINED_TOTAL = 'unexplained audit records';

/** How many audit records the changes don't explain, with the key of the total that counts them. */
export function unexplained({ audit, records, members }: Changeset): [key: string, amount: number] | undefined {
  const amount = audit.length - EACH * (records.length + members.length);
  const [first] = audit;
  return first && amount > 0 ? [joined(first.user, new Date(nowMs()).toISOString().slice(0, 10)), amount] : undefined;
}

/** Subjects that users may record without any right to change the books: their own account, and printed letters. */
const PERSONAL = ['session', 'password', 'recovery code', 'security', 'letter'];

/** Who may do what. The server records changes itself, so that a page can't leave them out. */
const ACCESS = ['user', 'role', 'approval rules'];

const isPlausible = ({ at }: AuditRecord): boolean => {
  // Older times are valid: the device may have been offline.
  const [from, to] = [nowMs() - 365 * DAY, nowMs() + DAY];
  return Date.parse(at) >= from && Date.parse(at) <= to;
};

/** Whether administrators may decide their own requests is a setting, but belongs to the approval rules. */
const changesOwnApproval = ({ name, before, after }: MemberChange): boolean =>
  name === 'settings' &&
  !(before as CompanySettings | undefined)?.allowAdminSelf !== !(after as CompanySettings | undefined)?.allowAdminSelf;

/** What pages call the posting of an entry. */
const POSTING: readonly unknown[] = ['post', 'reverse'] satisfies AuditAction[];

/**
 * What an upload does and its trail leaves out: posted entries, and new answers to what they are for. Pages record
 * each one, a reversal by the entry that it reverses.
 */
function untold({ records, members, audit }: Changeset): Pick<AuditRecord, 'act' | 'what' | 'ref'>[] {
  const told = new Set(audit.flatMap(({ act, what, ref }) => (what === 'journal' && POSTING.includes(act) ? [ref] : [])));
  const posted = records.flatMap(({ list, before, after }) => {
    if (list !== 'entries' || after?.['status'] !== 'posted') return [];
    const entry = after as unknown as JournalEntry;
    const { no, ref, reversalOf } = entry;
    if (before?.['status'] === 'posted')
      return changedMarks(before, entry)
        .map((mark) => ({ act: 'edit' as const, what: MARKS[mark], ref: markRef(entry, entry[mark]) }))
        .filter((told) => !audit.some(({ what, ref }) => what === told.what && ref === told.ref));
    if (told.has(no) || (reversalOf && told.has(ref))) return [];
    return [{ act: reversalOf ? 'reverse' : 'post', what: 'journal', ref: reversalOf ? ref : no }];
  });
  return [...posted, ...members.filter(changesOwnApproval).map(() => ({ act: 'edit', what: 'approval rules', ref: '' }))];
}

/** The changes with a trail that tells all of them, at possible times: some devices have a wrong clock. */
export function withWholeTrail(changes: Changeset, { username }: Writer): Changeset {
  const missing = untold(changes).map((record): AuditRecord => ({ ...record, at: nowISO(), user: username }));
  const told = changes.audit.filter(({ what }) => !ACCESS.includes(what));
  if (!missing.length && told.length === changes.audit.length && told.every(isPlausible)) return changes;
  const audit = told.map((record) => (isPlausible(record) ? record : { ...record, at: nowISO() }));
  return { ...changes, audit: [...missing, ...audit] };
}

/** Refuses audit records with another user's name, and more of them than the changes explain. */
export function checkTrail(changes: Changeset, books: Books, writer: Writer): void {
  const { worksAtAll } = rightsOf(writer);
  const isOwn = ({ user, what, ref }: AuditRecord): boolean =>
    // Subscriptions are posted there with another user name.
    writer.ownBooks ||
    // During the sign-in, the page doesn't know the user yet.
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

/** What pages record when they replace the books: a restored backup, a new company, sample data. */
const REPLACING: readonly unknown[] = ['restore', 'reset'] satisfies AuditAction[];

/**
 * The trail of books that replace others: the former trail, and a record of who has replaced them. This is the last
 * record of the uploaded trail if it names the right user and time, else a new one. The rest of that trail is dropped.
 */
export function continuedTrail(
  former: readonly AuditRecord[],
  sent: readonly AuditRecord[],
  { username }: Writer,
): AuditRecord[] {
  const last = sent.at(-1);
  const told = REPLACING.includes(last?.act) ? (last as AuditRecord) : undefined;
  const isTrue = told?.user === username && Math.abs(Date.parse(told.at) - nowMs()) < HOUR;
  const record = { act: 'reset', what: 'books', ref: '', ...told, at: nowISO(), user: username };
  return [...shortened([...former, isTrue ? told : record])];
}
