/*
 * Plays two people who work on copies of the same company, so that both hand out the same numbers,
 * codes or barcodes. One copy becomes the books that the server already has, the other a changeset
 * that `renumber` has to fit in. The tests then look for the new values in the records themselves
 * and in what refers to them: accounts, memos and audit. Some tests skip the ledger and build
 * their changesets by hand.
 */
import { beforeEach, expect, test } from 'vitest';
import { setClock } from '../../kernel/clock.ts';
import { S, setS } from '../../kernel/state.ts';
import { addAsset } from '../../ledger/assets/assets.ts';
import { booksOf } from '../../ledger/books.ts';
import { issueSale, saveSale } from '../../ledger/documents/sales.ts';
import { postVoucher } from '../../ledger/documents/vouchers.ts';
import type { CompanyData } from '../../ledger/records.ts';
import { postStockDoc } from '../../ledger/stock/stock.ts';
import { openCompany } from '../../ledger/testing/testing.ts';
import type { Changeset } from './changesets.rules.ts';
import { cclone } from './hash.rules.ts';
import { recode, renumber } from './numbers.rules.ts';
import { buildPatch } from './patch.rules.ts';

const date = '2026-07-01';
let base: CompanyData;

// A new base for each test lets one of them alter the prefixes. The clock moves on by a
// millisecond per reading, so no two readings are equal.
beforeEach(() => {
  base = cclone(openCompany());
  let now = Date.parse('2026-07-15');
  setClock(() => now++);
});

/**
 * Starts from a fresh clone of the base, so a second call knows nothing of the first and takes the
 * same next number. That is how the tests get their collisions.
 */
function change(work: () => unknown): CompanyData {
  setS(cclone(base));
  work();
  return S;
}

/** What somebody has done to the base, as the server judges it. */
function workOf(mine: CompanyData): Changeset {
  const { ops, audit, seq } = buildPatch(base, mine);
  const known = new Set(base.accounts.map((account) => account.code));
  // Accounts are told apart by code and added without `before`, which is how `renumber` recognises
  // an account as newly opened.
  const accounts = mine.accounts.filter((account) => !known.has(account.code));
  const records = [
    ...ops.map(({ c, r }) => ({ list: c, after: { ...r } })),
    ...accounts.map((after) => ({ list: 'accounts', after: { ...after } })),
  ];
  return { records, members: [], audit, seq };
}

const receive = (qty: number) =>
  postStockDoc({ kind: 'grn', date, wh: 'WH-01', ct: 'sup', lines: [{ item: 'PIPE', qty, cost: 2 }] });
const buy = (en: string) => addAsset({ ar: '', en, cat: 'EQP', date, cost: 90, life: 3, funding: 'cash', method: '1101' });

test('documents issued at the same time get numbers of their own, wherever they are named', () => {
  const [mine, theirs] = [change(() => receive(5)), change(() => receive(7))];
  const { changes, seq, renum } = renumber(workOf(mine), booksOf(theirs), theirs.seq);
  expect(renum).toEqual([
    { c: 'entries', from: 'JV-00001', to: 'JV-00002' },
    { c: 'stockDocs', from: 'GRN-00001', to: 'GRN-00002' },
  ]);
  // The entry and the goods receipt both change, so the entry needs its own new number as well as
  // that of the document it names.
  expect(changes.records.find(({ list }) => list === 'entries')?.after).toMatchObject({
    no: 'JV-00002',
    ref: 'GRN-00002',
    memo: 'Goods receipt GRN-00002 · Supplier',
  });
  expect(changes.audit.map((record) => record.ref)).toEqual(['JV-00002', 'GRN-00002']);
  expect(seq).toMatchObject({ jv: 2, grn: 2 });
});

test('a prefix that ends in digits counts on', () => {
  base.settings.prefixes['grn'] = 'GRN26';
  const [mine, theirs] = [change(() => receive(5)), change(() => receive(7))];
  const { seq, renum } = renumber(workOf(mine), booksOf(theirs), theirs.seq);
  // Without the prefix GRN26, GRN2600001 leaves 00001, a count of 1. The counter therefore goes to
  // 2 and not to 2600002.
  expect([renum.at(-1)?.to, seq['grn']]).toEqual(['GRN2600002', 2]);
});

test('two assets keep accounts of their own', () => {
  const [mine, theirs] = [change(() => buy('Crane')), change(() => buy('Loader'))];
  const done = workOf(mine);
  // Whoever buys one may have deleted something else as well.
  done.records.push({ list: 'contacts', before: { id: 'gone' } });
  const { changes, renum } = renumber(done, booksOf(theirs), theirs.seq);
  const codes = new Map(renum.map(({ from, to }) => [from, to]));
  const [crane] = mine.assets;
  expect(changes.records.find(({ list }) => list === 'assets')?.after).toMatchObject({
    code: 'FA-00002',
    assetAcc: codes.get(crane?.assetAcc ?? ''),
    accAcc: codes.get(crane?.accAcc ?? ''),
  });
  const opened = changes.records.flatMap(({ list, after }) => (list === 'accounts' ? [after] : []));
  // The asset names the account, and `rename` follows such a link backwards too, so the account's
  // label gets the asset's new number.
  expect(opened[0]).toMatchObject({ code: codes.get(crane?.assetAcc ?? ''), en: 'Crane · FA-00002' });
  const entry = changes.records.find(({ list }) => list === 'entries')?.after;
  expect(entry).toMatchObject({ lines: [{ acc: codes.get(crane?.assetAcc ?? '') }, { acc: '1101' }] });
  // A changeset that was made in the page meanwhile follows.
  const later: Changeset = { records: [{ list: 'assets', after: { ...crane } }], members: [], audit: [], seq: {} };
  // `crane` comes from the buyer's own copy and still has the old codes, as a changeset made
  // before the answer arrived would.
  expect(recode(later, renum).records[0]?.after).toMatchObject({ assetAcc: codes.get(crane?.assetAcc ?? '') });
});

const contact = (id: string, code: string) => ({ id, kind: 'customer', code, ar: '', en: '' });
const sale = (id: string, no: string, icv: number) => ({ id, no, kind: 'inv', icv, notes: `for ${no}` });

// `theirs` is in the books already and `mine` collides with it. For the item, the barcode after
// 2000000000015 is 2000000000022, but the item's own pack has that one, so it gets 2000000000039.
// The last digit is the check digit.
test.each<[what: string, list: string, theirs: object, mine: object, expected: object]>([
  ['a customer the next code', 'contacts', contact('a', 'C-009'), contact('b', 'C-009'), contact('b', 'C-010')],
  ['a code without digits a number', 'contacts', contact('a', 'OASIS'), contact('b', 'OASIS'), contact('b', 'OASIS-2')],
  [
    "a customer with a bank's number as code a number behind it",
    'contacts',
    contact('a', 'C-99999999999999999999'),
    contact('b', 'C-99999999999999999999'),
    contact('b', 'C-99999999999999999999-2'),
  ],
  [
    'an item the next generated barcode',
    'items',
    { id: 'a', code: 'A', barcode: '2000000000015' },
    { id: 'b', code: 'B', barcode: '2000000000015', packs: [{ code: '2000000000022', qty: 6 }] },
    { id: 'b', code: 'B', barcode: '2000000000039', packs: [{ code: '2000000000022', qty: 6 }] },
  ],
  ['an invoice its own count', 'sales', sale('a', 'INV-00001', 1), sale('b', 'INV-00001', 1), sale('b', 'INV-00002', 2)],
])('the second gives %s', (_, list, theirs, mine, expected) => {
  const books = booksOf({ ...base, [list]: [theirs] });
  const changes: Changeset = { records: [{ list, after: { ...mine } }], members: [], audit: [], seq: { inv: 1, icv: 1 } };
  // Counting starts from the counters passed here, not from the `seq` inside the changeset: `icv`
  // stands at 1, so the invoice gets 2.
  const { records } = renumber(changes, books, { inv: 1, icv: 1 }).changes;
  expect(records).toEqual([{ list, after: expected }]);
});

// The page claims 50 for `icv` in both parts, but that is not used. The first part counts from 0
// to 1, and its returned `seq` lets the second go on to 2, so neither changes.
test('invoices that go up in several parts keep their counts', () => {
  const part = (id: string, icv: number): Changeset => ({
    records: [{ list: 'sales', after: sale(id, `INV-${icv}`, icv) }],
    members: [],
    audit: [],
    seq: { icv: 50 },
  });
  const [first, second] = [part('a', 1), part('b', 2)];
  const { seq, changes } = renumber(first, booksOf(base), {});
  expect([changes, renumber(second, booksOf(base), seq).changes]).toEqual([first, second]);
});

// The memo names the invoice, but the entry's source is the receipt, and only the receipt's
// allocation leads to the invoice. The new number has to travel over both steps.
test('an entry follows the new number of what its document belongs to', () => {
  const sell = (): void => {
    const { id } = saveSale({ ct: 'cust', date, lines: [{ desc: 'x', qty: 1, price: 100, tax: 'S', acc: '4101' }] });
    const alloc = [{ doc: issueSale(id).id, amt: 115 }];
    const receipt = postVoucher({ kind: 'rcpt', date, method: '1102', ct: 'cust', amount: 115, alloc });
    const posting = S.entries.find((entry) => entry.id === receipt.je);
    if (posting) posting.memo = 'For INV-00001';
  };
  const [mine, theirs] = [change(sell), change(sell)];
  const { changes } = renumber(workOf(mine), booksOf(theirs), theirs.seq);
  expect(changes.records.map(({ after }) => after?.['memo'])).toContain('For INV-00002');
});
