/*
 * The tests follow one path: books are copied from `base` and edited through the global `S`,
 * `buildPatch` takes the difference, and `applyPatch` puts it into a document that may have moved
 * on since. When both sides have issued the same number, `renumber` then compares the merged
 * document with the one that was there first. `base` and the clock are made anew before each test,
 * and expectations look at returned documents rather than at `S`.
 */
import { beforeEach, describe, expect, test } from 'vitest';
import { setClock } from '../kernel/clock.ts';
import { S, setS } from '../kernel/state.ts';
import { checkBooks } from '../ledger/check-books.ts';
import { COLLECTIONS } from '../ledger/collections.ts';
import type { CompanyData } from '../ledger/records.ts';
import { postStockDoc } from '../ledger/stock.ts';
import { openCompany } from '../ledger/testing.ts';
import { cclone, docHash, hashOf } from './hash.rules.ts';
import { dupNumbers, renumber } from './numbers.rules.ts';
import { applyPatch, buildPatch } from './patch.rules.ts';

let base: CompanyData;

beforeEach(() => {
  base = cclone(openCompany());
  let now = Date.parse('2026-07-15');
  // The clock moves on by a millisecond at each reading, so two changes made in one test never
  // read the same time.
  setClock(() => now++);
});

/** What a user makes of a copy of the books. */
function change(copy: CompanyData, work: () => void): CompanyData {
  // Works on a clone, so `base` stays what both sides started from. The next call sets another
  // clone and leaves the document returned here alone.
  setS(cclone(copy));
  work();
  return S;
}

/**
 * Gives back a function because the posting must wait until `change` has set `S`.
 */
const receive = (qty: number) => () => {
  postStockDoc({ kind: 'grn', date: '2026-07-01', wh: 'WH-01', ct: 'sup', lines: [{ item: 'PIPE', qty, cost: 2 }] });
};

/** Puts a change of the base into a document that others have changed since. */
const put = (current: CompanyData, mine: CompanyData) =>
  applyPatch(current, buildPatch(base, mine), (member) => base[member as keyof CompanyData]);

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
    // A changed or deleted record carries the hash of its earlier state, an added one null.
    // Settings have no records and travel whole under `keys`.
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
    expect(docHash(put(base, mine) as object)).toBe(docHash(mine));
    expect(buildPatch(mine, cclone(mine))).toMatchObject({ ops: [], keys: [], audit: [] });
  });

  test('takes a list that one side lacks for an empty one', () => {
    const older = { ...base, projects: undefined } as unknown as CompanyData;
    expect(buildPatch(older, base).ops).toEqual([{ c: 'projects', id: 'P1', r: base.projects[0], h: null }]);
    expect(buildPatch(base, older).ops).toEqual([{ c: 'projects', id: 'P1', del: true, h: hashOf(base.projects[0]) }]);
    // An empty list has no record to carry its arrival, so it goes as a key.
    expect(buildPatch(older, { ...base, projects: [] })).toMatchObject({ ops: [], keys: [{ k: 'projects', v: [] }] });
  });

  test('goes into a copy that others have changed, once', () => {
    const [mine, theirs] = [change(base, receive(5)), change(base, receive(7))];
    const merged = put(theirs, mine) as CompanyData;
    expect(merged.stockDocs.map((one) => one.lines[0]?.qty)).toEqual([7, 5]);
    // Each receipt leaves two audit lines, one for the entry and one for the document: 2 + 2.
    expect(merged.audit).toHaveLength(4);
    // Applying a patch again must not post the receipt twice.
    expect(put(merged, mine)).toEqual(merged);
  });

  test('is refused when it changes what others have changed', () => {
    const rename = (ar: string) => change(base, () => Object.assign(S.contacts[0] as object, { ar }));
    const terms = (paymentTerms: number) => change(base, () => Object.assign(S.settings, { paymentTerms }));
    expect(put(rename('a'), rename('b'))).toBeUndefined();
    // The same outcome on both sides is no conflict, although the record no longer matches the
    // hash from `base`.
    expect(put(rename('a'), rename('a'))).toBeDefined();
    expect(put(terms(10), terms(20))).toBeUndefined();
    // Different settings merge: the patch holds the old `paymentTerms` too, and only a comparison
    // with `base` shows that it was not changed here.
    expect(
      put(
        terms(10),
        change(base, () => Object.assign(S.settings, { fyStart: '04-01' })),
      )?.settings,
    ).toMatchObject({
      paymentTerms: 10,
      fyStart: '04-01',
    });
  });
});

test('documents issued at the same time get numbers of their own, wherever they are named', () => {
  const [mine, theirs] = [change(base, receive(5)), change(base, receive(7))];
  const merged = put(theirs, mine) as CompanyData;
  // GRN-00001 is there twice as well, but one duplicate is enough for an answer.
  expect(dupNumbers(merged)).toBe('entries:JV-00001');
  // Records already in `theirs` keep their numbers; those that only `merged` has move on.
  const { doc, renum } = renumber(theirs, merged);
  expect(renum).toEqual([
    { from: 'JV-00001', to: 'JV-00002' },
    { from: 'GRN-00001', to: 'GRN-00002' },
  ]);
  expect(doc.entries.map(({ no, ref, memo }) => [no, ref, memo])).toEqual([
    ['JV-00001', 'GRN-00001', 'Goods receipt GRN-00001 · Supplier'],
    ['JV-00002', 'GRN-00002', 'Goods receipt GRN-00002 · Supplier'],
  ]);
  expect(doc.audit.map((one) => one.ref)).toEqual(['JV-00001', 'GRN-00001', 'JV-00002', 'GRN-00002']);
  expect(doc.seq).toMatchObject({ jv: 2, grn: 2 });
  expect([dupNumbers(doc), checkBooks(doc)]).toEqual([null, []]);
  expect(renumber(theirs, theirs)).toEqual({ doc: theirs, renum: [] });
});

test('a renumbered invoice takes the next invoice count and its line in the supplier’s own words stays', () => {
  const sale = (id: string, no: string, icv: number) => ({ id, no, kind: 'inv', icv, lines: [{ desc: `for ${no}` }] });
  const with_ = (sales: object[], bills: object[] = []) =>
    ({ ...base, sales, bills, seq: { inv: 1, icv: 1 } }) as unknown as CompanyData;
  const theirs = with_([sale('a', 'INV-00001', 1)]);
  // The supplier's reference happens to equal one of our numbers, and must not follow the
  // renumbering.
  const bill = { id: 'c', no: 'BIL-00001', supRef: 'INV-00001' };
  const { doc } = renumber(theirs, with_([...theirs.sales, sale('b', 'INV-00001', 1)], [bill]));
  // The expected line text becomes "for INV-00002" too, since `sale` builds it from the number.
  expect(doc.sales[1]).toEqual(sale('b', 'INV-00002', 2));
  expect(doc.bills).toEqual([bill]);
  expect(doc.seq).toEqual({ inv: 2, icv: 2 });
});

test('the numbers of a list that a module has entered are unique as well', () => {
  const orders = (...ids: string[]) => ({ ...base, orders: ids.map((id) => ({ id, no: 'SO-00001' })) }) as unknown as CompanyData;
  const [theirs, both] = [orders('a'), orders('a', 'b')];
  // The cast only satisfies the type; at run time the list is called `orders`.
  COLLECTIONS.push({ name: 'orders' as 'sales', key: 'id', numbered: 'no' });
  const found = [dupNumbers(both), renumber(theirs, both).renum];
  // Taken out before the expectation, so that a failure there cannot leave the entry in the shared
  // list.
  COLLECTIONS.pop();
  expect(found).toEqual(['orders:SO-00001', [{ from: 'SO-00001', to: 'SO-00002' }]]);
});
