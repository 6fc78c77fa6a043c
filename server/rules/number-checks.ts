import type { ListName } from '../../src/ledger/books.ts';
import { collectionOf, gateOf, isPosted } from '../../src/ledger/posting/collections.ts';
import { isReversal } from '../../src/ledger/posting/reversal.ts';
import { badRequest } from '../refusals.ts';
import type { Check } from './check.ts';

/** Ids and numbers. */

/** Records that others name by an id alone: two of them can't have the same one. */
const WITH_SHARED_IDS: Readonly<Record<string, ListName>> = {
  sales: 'bills',
  bills: 'sales',
  vouchers: 'entries',
  entries: 'vouchers',
};

/** Receipts, payments and amounts on account name documents by their ids, and so do stock moves: each has its own. */
export const checkId: Check = ({ list, before, after }, { booksAfter }) => {
  if (before || !after) return;
  const other = WITH_SHARED_IDS[list];
  const id = String(after['id']);
  if ((other && booksAfter.find(other, id)) || (collectionOf(list)?.moves && isReversal(id))) throw badRequest();
};

/** Their drafts have no number: it would use up those of others. */
const NUMBERED_WHEN_POSTED = ['sales', 'bills', 'entries', 'payrolls', 'prodOrders', 'settlements'];

/** What is posted has a number. The tax authority also knows an invoice by its count and id, unless it is an opening one. */
export const checkNumber: Check = ({ list, before, after }) => {
  if (!after || !gateOf(list, after) || isPosted(list, before)) return;
  const { numbered = 'id' } = collectionOf(list) ?? {};
  const counted = list === 'sales' ? ['icv', 'uuid'] : [];
  if (isPosted(list, after)) {
    const needed = [numbered, ...(after['opening'] ? [] : counted)];
    if (!needed.every((field) => after[field])) throw badRequest();
  } else if (NUMBERED_WHEN_POSTED.includes(list) && [numbered, ...counted].some((field) => after[field] && !before?.[field]))
    throw badRequest();
};
