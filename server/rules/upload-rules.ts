/*
 * Decides which changes of an upload are refused, and returns these with their reasons; an empty
 * list lets the upload through. Rights come first: if `uncovered` finds changes outside them, the
 * answer holds just those and no check runs. Otherwise each changed record goes through the table
 * of checks, with one context that all of them share, and each member change goes to
 * `guardMember`. A check refuses by throwing a `TErr`, which ends the checks of that change but
 * not those of the others.
 */
import type { RefusedRecord } from '../../src/cloud/contract.ts';
import type { Changeset, RecordChange } from '../../src/cloud/merging/changesets.rules.ts';
import { TErr } from '../../src/kernel/texts.ts';
import { type AnyRecord, type Books, keyIn, withSettings } from '../../src/ledger/books.ts';
import { notYours } from '../refusals.ts';
import { checkAccount, checkCashAccount, checkOwnAccounts } from './account-checks.ts';
import { approvedIn, checkApproval, checkApprover, checkRequest, checkWaiting } from './approval-checks.ts';
import { checkAssetCategory, checkConversion, checkDepreciation } from './asset-checks.ts';
import { checkAsked, checkAuthor, checkFile } from './author-checks.ts';
import { checkCash, checkPaid } from './cash-checks.ts';
import type { Check, Context } from './check.ts';
import { checkMembership } from './club-checks.ts';
import { checkCancelDay, checkLock, checkOffset, lowestLock } from './day-checks.ts';
import { checkEntry, checkMarks, checkOpening } from './entry-checks.ts';
import { checkId, checkNumber } from './number-checks.ts';
import { checkCents, checkDifference, checkDocument, checkDue, checkPosting, checkProgress } from './posting-checks.ts';
import { rightsOf, uncovered, type Writer } from './rights.ts';
import { guardMember, guardRecord } from './service-guard.ts';
import { checkLeaver, checkSettlement } from './settlement-checks.ts';
import {
  checkBilled,
  checkCategory,
  checkChargedByOthers,
  checkCounted,
  checkItem,
  checkPart,
  checkReturned,
  differencesIn,
} from './stock-checks.ts';

/**
 * Checks each changed record of an upload: the writer's rights, and what may still change about posted records. The checks
 * stand in files by their subjects, and all are listed here.
 */

const CHECKS: readonly Check[] = [
  // Before those that need other records: what it reads is then loaded together with these.
  checkId,
  checkWaiting,
  checkApproval,
  checkPosting,
  checkCents,
  checkDue,
  checkProgress,
  checkDocument,
  checkEntry,
  checkLock,
  checkMarks,
  checkAccount,
  checkOwnAccounts,
  checkOpening,
  checkPaid,
  checkItem,
  checkCategory,
  checkAssetCategory,
  checkDepreciation,
  checkSettlement,
  checkLeaver,
  checkConversion,
  checkCounted,
  checkMembership,
  checkNumber,
  checkCashAccount,
  checkCash,
  checkFile,
  checkBilled,
  checkChargedByOthers,
  checkPart,
  checkReturned,
  checkCancelDay,
  checkOffset,
  checkDifference,
  checkRequest,
  checkApprover,
  guardRecord,
  checkAuthor,
  checkAsked,
];

/** A refused record of an upload, with the reason. */
export interface Refused extends Pick<RefusedRecord, 'c' | 'id'> {
  error: TErr;
}

/**
 * A deletion leaves no `after`, so the key then comes from the former state.
 */
const partOf = ({ list, before, after }: RecordChange): Omit<Refused, 'error'> => ({
  c: list,
  id: keyIn(list, (after ?? before) as AnyRecord),
});

export const refusedChange = (change: RecordChange, error: TErr): Refused => ({ ...partOf(change), error });

/** The changes that the writer may not make, with the reasons. */
export function notPermitted(
  changes: Changeset,
  booksBefore: Books,
  booksAfter: Books,
  writer: Writer,
  moves: Context['moves'],
): Refused[] {
  const rights = rightsOf(writer);
  const { records, members } = uncovered(changes, booksBefore, booksAfter, rights);
  // Changes of members have no record with a key, so their name takes the place of the list and
  // the id stays empty.
  if (records.length || members.length)
    return [
      ...records.map((change) => refusedChange(change, notYours())),
      ...members.map(({ name }) => ({ c: name, id: '', error: notYours() })),
    ];
  const refused: Refused[] = [];
  // The lock, the approvals and the differences depend on the upload as a whole, so they are
  // worked out once, before the loop. They run outside `attempt`: an error thrown here leaves the
  // function instead of becoming a refusal.
  const lock = lowestLock(changes, booksBefore, booksAfter, rights);
  const [approved, differences] = [approvedIn(changes.records), differencesIn(changes.records, booksBefore, moves)];
  const context = { booksBefore, booksAfter, writer, rights, lock, moves, approved, differences };
  const attempt = (part: Omit<Refused, 'error'>, check: () => void): void => {
    try {
      check();
    } catch (error) {
      // Only a `TErr` is a verdict on the change. Other errors must go up, or a failure of the
      // program would look like a refusal.
      if (!(error instanceof TErr)) throw error;
      refused.push({ ...part, error });
    }
  };
  withSettings(booksAfter.settings, () => {
    for (const change of changes.records)
      attempt(partOf(change), () => {
        // The first check that throws ends this loop, so a record gets one reason at most: if it
        // breaks two rules, the one listed earlier in `CHECKS` is told. Checks must be
        // synchronous, as a rejected promise would pass by the `catch` in `attempt`.
        for (const check of CHECKS) check(change, context);
      });
  });
  for (const change of changes.members) attempt({ c: change.name, id: '' }, () => guardMember(change, writer));
  return refused;
}
