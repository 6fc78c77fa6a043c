import { cjs } from '../../src/cloud/merging/hash.rules.ts';
import { fail } from '../../src/kernel/texts.ts';
import { mostCents } from '../../src/ledger/documents/credited-lines.ts';
import { isRevaluation } from '../../src/ledger/documents/exchange.ts';
import { halfUnit } from '../../src/ledger/money.ts';
import { collectionOf, gateOf, isPosted } from '../../src/ledger/posting/collections.ts';
import type { JournalEntry, Offset, Sale, SaleLine } from '../../src/ledger/records.ts';
import { mayDiffer, UNEXPLAINED } from '../../src/tenancy/approvals/needed-approval.rules.ts';
import { badRequest, notYours } from '../refusals.ts';
import { approvalOf } from './approval-checks.ts';
import { type Check, ungatedOwners } from './check.ts';
import { checkLasting } from './posted-rules.ts';
import { mayCorrect } from './rights.ts';

/** Who may post a record, and who may still change it afterwards. */

export const checkPosting: Check = (change, context) => {
  const { list, before, after } = change;
  const { can } = context.rights;
  const module = after && gateOf(list, after);
  if (!module || !isPosted(list, after) || isPosted(list, before) || approvalOf(change, context)) return;
  // Only manual entries are posted by themselves; the others are checked with their documents.
  if (list === 'entries' && (after as unknown as JournalEntry).src?.t !== 'manual') return;
  const owners = ungatedOwners(change, context);
  if (list === 'entries' && isRevaluation(after as unknown as JournalEntry, context.booksAfter)) owners.push('gl');
  if (!owners.some((owner) => can(`${owner}.create`)) && !can(`${module}.post`)) throw notYours();
};

/** Rounding changes the amounts of credited lines by a few of the currency's smallest units, and no other amounts. */
export const checkCents: Check = ({ list, after }) => {
  if (list !== 'sales' || !after) return;
  const { kind, lines } = after as unknown as Sale;
  const isRounding = (line: SaleLine): boolean =>
    kind === 'cn' && Object.values(line.cents ?? {}).every((amount) => Math.abs(amount) <= 2 * mostCents([line]) + halfUnit());
  if (lines.some((line) => line.cents && !isRounding(line))) throw badRequest();
};

/** What was on account settles documents in other currencies at the saved rates. */
export const checkDifference: Check = ({ list, before, after }, { booksAfter, writer }) => {
  if (list === 'offsets' && !before && !mayDiffer(after as unknown as Offset, booksAfter, writer)) fail(...UNEXPLAINED);
};

/** Who could post a bill can also move its due date afterwards. */
export const checkDue: Check = ({ list, before, after }, { rights: { can } }) => {
  if (list !== 'bills' || !after || !isPosted(list, before) || after['due'] === before['due']) return;
  if (!can('purch.post')) throw notYours();
  if (String(after['due']) < String(after['date'])) throw badRequest();
};

/** Months of leases and prepaid costs count as posted only when somebody who may post them has done so. */
export const checkProgress: Check = ({ list, before, after }, { rights: { can } }) => {
  const { progress = [] } = collectionOf(list) ?? {};
  const hasChanged = (field: string): boolean => cjs(before?.[field] ?? {}) !== cjs(after?.[field] ?? {});
  if (after && progress.some(hasChanged) && !can('gl.post')) throw notYours();
};

export const checkDocument: Check = (change, context) => {
  const { list, before, after } = change;
  const { booksBefore, rights } = context;
  // Only a receipt or payment that was corrected has a history. It can arrive with one.
  if (list === 'vouchers' && !before && after?.['history'] && !mayCorrect(after, rights)) throw notYours();
  checkLasting(change, booksBefore, mayCorrect(before, rights) || !!approvalOf(change, context));
};
