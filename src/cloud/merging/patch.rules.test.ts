/*
 * Checks that a patch holds just the differences between two versions of the books, and that the
 * same differences, sent as news, turn the older version into the newer one. Both versions come
 * from one freshly opened company: work runs on a clone in the shared state S, while the base
 * keeps the old records and their hashes for comparison.
 */
import { beforeEach, describe, expect, test } from 'vitest';
import { setClock } from '../../kernel/clock.ts';
import { S, setS } from '../../kernel/state.ts';
import type { CompanyData } from '../../ledger/records.ts';
import { postStockDoc } from '../../ledger/stock/stock.ts';
import { openCompany } from '../../ledger/testing/testing.ts';
import { cclone, hashOf } from './hash.rules.ts';
import { applyNews, buildPatch } from './patch.rules.ts';

let base: CompanyData;

beforeEach(() => {
  base = cclone(openCompany());
  let now = Date.parse('2026-07-15');
  setClock(() => now++);
});

/** What a user makes of a copy of the books. */
function change(copy: CompanyData, work: () => void): CompanyData {
  // The work changes S in place, so it gets a clone: with base itself, there would be no
  // difference left to find.
  setS(cclone(copy));
  work();
  return S;
}

const receive = (qty: number) => () => {
  postStockDoc({ kind: 'grn', date: '2026-07-01', wh: 'WH-01', ct: 'sup', lines: [{ item: 'PIPE', qty, cost: 2 }] });
};

describe('a patch', () => {
  test('holds what changed and makes the same document', () => {
    const mine = change(base, () => {
      Object.assign(S.contacts[0] as object, { ar: 'عميل جديد' });
      S.contacts.splice(1, 1);
      S.projects.push({ id: 'P2', code: 'P2', ar: 'مشروع', en: 'Project' });
      S.settings.paymentTerms = 45;
      S.audit.push({ at: '2026-07-15', user: 'x', act: 'edit', what: 'customer', ref: '' });
    });
    const patch = buildPatch(base, mine);
    // Within a list, deletions come after changed and new records. The new project has no earlier
    // text to hash, so its h is null.
    expect(patch).toEqual({
      ops: [
        { c: 'contacts', id: 'cust', r: mine.contacts[0], h: hashOf(base.contacts[0]) },
        { c: 'contacts', id: 'sup', del: true, h: hashOf(base.contacts[1]) },
        { c: 'projects', id: 'P2', r: mine.projects[1], h: null },
      ],
      keys: [{ k: 'settings', v: mine.settings }],
      audit: mine.audit,
      seq: {},
    });
    expect(buildPatch(mine, cclone(mine))).toMatchObject({ ops: [], keys: [], audit: [] });
  });

  test('takes a list that one side lacks for an empty one', () => {
    const older = { ...base, projects: undefined } as unknown as CompanyData;
    expect(buildPatch(older, base).ops).toEqual([{ c: 'projects', id: 'P1', r: base.projects[0], h: null }]);
    expect(buildPatch(base, older).ops).toEqual([{ c: 'projects', id: 'P1', del: true, h: hashOf(base.projects[0]) }]);
    // Neither side has a record to put into ops, but undefined and [] differ as texts, so the
    // empty list travels as a member.
    expect(buildPatch(older, { ...base, projects: [] })).toMatchObject({ ops: [], keys: [{ k: 'projects', v: [] }] });
  });
});

test('news bring a copy up to date', () => {
  const theirs = change(base, () => {
    receive(5)();
    Object.assign(S.contacts[0] as object, { ar: 'عميل جديد' });
    S.contacts.splice(1, 1);
    S.settings.paymentTerms = 45;
  });
  const { ops, keys, audit, seq } = buildPatch(base, theirs);
  // News carry neither h nor del: a record without r counts as deleted.
  const records = ops.map(({ c, id, r }) => ({ c, id, ...(r && { r }) }));
  const updated = applyNews(base, { records, keys, audit, seq });
  expect(updated).toEqual(theirs);
  // Identity is compared here: an untouched list must stay the same array, not become an equal
  // copy.
  expect(updated.accounts).toBe(base.accounts);
});
