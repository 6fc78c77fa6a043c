/*
 * Checks the life of pallets from posting to cancelling, and how scans fill a document that is
 * being edited. The tests run the real operations on a small company in shared state, which is
 * opened anew before each test, so document numbers start over and labels such as WR-00001-01 can
 * be written out. Posted documents go through saving and posting, with the pallet follow-up that
 * install adds once at the start. Scanning tests work on plain unsaved documents and compare their
 * lines.
 */
import { beforeAll, beforeEach, describe, expect, test } from 'vitest';
import { renumber } from '../../cloud/merging/numbers.rules.ts';
import { wDoc } from '../../industries/storage/custody.ts';
import {
  cancelStorageDoc,
  type EnteredDoc,
  type EnteredLine,
  saveStorageDoc,
  wPost,
} from '../../industries/storage/storage-documents.ts';
import { wBlankLine } from '../../industries/storage/storage-editor.ts';
import { S, setS } from '../../kernel/state.ts';
import { booksOf } from '../../ledger/books.ts';
import { openCompany, refusal } from '../../ledger/testing/testing.ts';
import { palletQuantities } from '../pallets.rules.ts';
import { scanIntoStorage } from './pallet-scanning.ts';
import { install, undoPallets } from './pallets.ts';

/** Two zones; OIL and TEA of one client come 40 to a pallet, SALT is another client's. */
beforeAll(install);
beforeEach(() => {
  // The barcode is the id with "-1" added, so a test can scan an item by its barcode or by its
  // code. SALT belongs to the other client for the refusal cases.
  openCompany((d) => {
    d.contacts.push({ id: 'other', kind: 'customer', code: 'C-9', ar: 'آخر', en: 'Other' });
    const zone = { ar: 'منطقة', temp: 'ambient', range: '', cap: 100, active: true } as const;
    d.wmsZones = ['Z1', 'Z2'].map((id) => ({ ...zone, id, code: id, en: id }));
    const sku = { unit: 'box', perPallet: 40, temp: 'ambient', expiry: false, active: true } as const;
    d.wmsSkus = ['OIL', 'TEA', 'SALT'].map((id) => ({
      ...sku,
      id,
      ct: id === 'SALT' ? 'other' : 'cust',
      code: id,
      ar: id,
      en: id,
      barcode: `${id}-1`,
    }));
  });
});

/**
 * Each line starts as 40 OIL on one pallet without lot or expiry, and a test names only what
 * differs. An empty object therefore stands for one full pallet of OIL.
 */
const entered = (kind: 'in' | 'out', date: string, ...lines: Partial<EnteredLine>[]): EnteredDoc => ({
  kind,
  ct: 'cust',
  date,
  zone: 'Z1',
  ref: '',
  plate: '',
  driver: '',
  tempC: '',
  notes: '',
  lines: lines.map((line) => ({ sku: 'OIL', qty: 40, pallets: 1, lot: '', exp: '', ...line })),
});
const posted = (...of: Parameters<typeof entered>) => wPost(saveStorageDoc(entered(...of)));
const receive = (date: string, ...lines: Partial<EnteredLine>[]) => posted('in', date, ...lines);

/** "01 in 40": sequence, status and quantity of the pallets. */
const pallets = () => S.wmsPallets.map(({ lpn, status, qty }) => `${lpn.slice(3)} ${status} ${qty}`);
/**
 * Cuts the "WR-" prefix, so WR-00001-01 is compared as 00001-01.
 */
const outside = () => S.wmsPallets.flatMap(({ lpn, status }) => (status === 'out' ? lpn.slice(3) : []));

// Pallets are filled up to the usual quantity while the goods fit: 100 on 3 gives 40, 40, 20. When
// they don't fit, as 100 on 2 of 40, or no usual quantity is known, they are spread evenly. A part
// pallet counts as a whole one, so 1.5 becomes 2, and a count of 0 still gives one pallet.
test.each([
  [100, 3, 40, [40, 40, 20]],
  [100, 4, 40, [40, 40, 20, 0]],
  [100, 2, 40, [50, 50]],
  [10, 3, 0, [4, 3, 3]],
  [7.5, 2, 0, [3.75, 3.75]],
  [10, 0, 0, [10]],
  [10, 1.5, 0, [5, 5]],
])('%d units on %d pallets of %d each hold %o', (qty, count, perPallet, expected) => {
  expect(palletQuantities({ qty, pallets: count }, perPallet)).toEqual(expected);
});

describe('posting', () => {
  test('a receipt numbers its pallets through all lines', () => {
    // The TEA line states 0 pallets yet creates one, and its number continues after the two of the
    // first line.
    receive('2026-05-01', { qty: 80, pallets: 2 }, { sku: 'TEA', qty: 5, pallets: 0, lot: 'L1', exp: '2027-01-01' });
    expect(pallets()).toEqual(['00001-01 in 40', '00001-02 in 40', '00001-03 in 5']);
    expect(S.wmsPallets[2]).toMatchObject({ sku: 'TEA', lot: 'L1', exp: '2027-01-01', zone: 'Z1', inDate: '2026-05-01' });
  });

  test('a dispatch takes the scanned pallets of all lines, then the oldest', () => {
    receive('2026-05-03', { qty: 80, pallets: 2 });
    receive('2026-05-01', { qty: 80, pallets: 2 });
    receive('2026-04-01', { lot: 'L1' });
    // The second line first gets its scanned pallet 00002-01. The first line then needs 2, as 1.5
    // is rounded up, and gets 00002-02 of 1 May before 00001-01 of 3 May. The pallet of 1 April is
    // the oldest but has lot L1, so it fits neither line.
    posted('out', '2026-05-04', { pallets: 1.5, qty: 40 }, { qty: 40, pallets: 1, lpns: ['WR-00002-01'] });
    expect(outside().sort()).toEqual(['00001-01', '00002-01', '00002-02']);
  });

  test('a scanned pallet stays when the line has been changed to other goods', () => {
    receive('2026-05-01', {}, { sku: 'TEA' });
    // The label belongs to an OIL pallet while the line now says TEA. The scan is ignored, and the
    // line's one pallet is filled from the TEA in store.
    posted('out', '2026-05-04', { sku: 'TEA', lpns: ['WR-00001-01'] });
    expect(outside()).toEqual(['00001-02']);
  });

  test('cancelling brings pallets back once; those of a cancelled receipt are void', () => {
    const receipt = receive('2026-05-01', {});
    const dispatch = posted('out', '2026-05-02', {});
    expect(refusal(() => cancelStorageDoc(receipt.id))).toMatch('has been dispatched');
    expect(pallets()).toEqual(['00001-01 out 40']);
    cancelStorageDoc(dispatch.id);
    expect(S.wmsPallets[0]).toMatchObject({ status: 'in' });
    expect(S.wmsPallets[0]).not.toHaveProperty('out');
    posted('out', '2026-05-03', {});
    // The pallet now belongs to the second dispatch, so undoing the first one again must not bring
    // it back.
    undoPallets(wDoc(dispatch.id) as never);
    expect(pallets()).toEqual(['00001-01 out 40']);
  });

  test('pallets follow their receipt when somebody else has taken its number', () => {
    const base = structuredClone(S);
    receive('2026-05-01', {});
    const theirs = S;
    // Going back to the copy makes the second receipt take the same number as the first, as if two
    // devices had worked apart.
    setS(base);
    receive('2026-05-02', {}, {});
    const records = (['wmsDocs', 'wmsPallets'] as const).flatMap((list) =>
      S[list].map((record) => ({ list, after: { ...record } })),
    );
    const { changes } = renumber({ records, members: [], audit: [], seq: S.seq }, booksOf(theirs), theirs.seq);
    // Only pallets have an lpn, so the renumbered receipt itself drops out of this list.
    expect(changes.records.flatMap(({ after }) => after?.['lpn'] ?? [])).toEqual(['WR-00002-01', 'WR-00002-02']);
  });

  test('cancelling a receipt makes its pallets void', () => {
    cancelStorageDoc(receive('2026-05-01', {}).id);
    expect(pallets()).toEqual(['00001-01 void 40']);
  });
});

describe('scanning', () => {
  const blank = (kind: 'in' | 'out', zone = 'Z1'): EnteredDoc => ({
    ...entered(kind, '2026-06-01'),
    zone,
    lines: [wBlankLine()],
  });
  const lines = ({ lines }: EnteredDoc) =>
    lines.map(({ sku, qty, pallets, lot, lpns = [] }) => [sku, qty, pallets, lot, ...lpns]);

  test('a receipt counts the units of the client and their pallets', () => {
    const receipt = blank('in');
    // The first scan fills the blank line and the later ones count on it. Unit 41 no longer fits
    // on a pallet of 40, hence 2 pallets.
    for (let scans = 0; scans < 41; scans++) scanIntoStorage(receipt, 'OIL-1');
    expect(scanIntoStorage(receipt, 'tea')).toBe('TEA × 1');
    expect(lines(receipt)).toEqual([
      ['OIL', 41, 2, ''],
      ['TEA', 1, 1, ''],
    ]);
    expect(refusal(() => scanIntoStorage(receipt, 'SALT-1'))).toBe("Not one of this client's items: SALT-1");
    expect(refusal(() => scanIntoStorage({ ...receipt, ct: '' }, 'OIL-1'))).toBe('Choose the client first');
  });

  // The 90 units of L2 don't fit on two pallets of 40, so each holds 45. Scanning both gives 90 on
  // one line, although a single unit is scanned in between; that unit comes from L1, which expires
  // first, and gets its own line.
  test('a dispatch takes whole pallets, and single units of what expires first', () => {
    receive(
      '2026-05-01',
      { qty: 90, pallets: 2, lot: 'L2', exp: '2027-02-01' },
      { lot: 'L1', exp: '2027-01-01' },
      { sku: 'TEA' },
    );
    const dispatch = blank('out', '');
    expect(scanIntoStorage(dispatch, 'wr-00001-02')).toBe('WR-00001-02');
    expect(dispatch.zone).toBe('Z1');
    scanIntoStorage(dispatch, 'OIL-1');
    scanIntoStorage(dispatch, 'WR-00001-01');
    expect(lines(dispatch)).toEqual([
      ['OIL', 90, 2, 'L2', 'WR-00001-02', 'WR-00001-01'],
      ['OIL', 1, 0, 'L1'],
    ]);
    expect(scanIntoStorage(dispatch, 'nothing')).toBeUndefined();
  });

  test('pallets from which boxes have left bring what is left', () => {
    receive('2026-05-01', { qty: 80, pallets: 2 });
    // A line with 0 pallets takes 15 boxes from the balance but no pallet, so both pallets still
    // say 40. The second scan would reach 80 and is capped at the 65 in stock.
    posted('out', '2026-05-02', { qty: 15, pallets: 0 });
    const dispatch = blank('out');
    for (const no of ['01', '02']) scanIntoStorage(dispatch, `WR-00001-${no}`);
    expect(lines(dispatch)).toEqual([['OIL', 65, 2, '', 'WR-00001-01', 'WR-00001-02']]);
  });

  test.each([
    ['WR-00001-01', { ct: 'other' }, 'The pallet belongs to another client'],
    ['WR-00001-01', { zone: 'Z2' }, 'The pallet is in another zone: Z1'],
    ['WR-00001-02', {}, 'The pallet has already left'],
    ['WR-00001-03', {}, 'The pallet is already scanned'],
    ['TEA-1', {}, 'No stock of this item'],
  ])('%s into a dispatch with %o: %s', (code, change, message) => {
    receive('2026-05-01', { qty: 120, pallets: 3 });
    posted('out', '2026-05-02', { lpns: ['WR-00001-02'] });
    const dispatch = blank('out');
    scanIntoStorage(dispatch, 'WR-00001-03');
    // The change comes after a valid scan, so each refusal meets a document that already has
    // content, and the copy proves that a refused scan alters nothing.
    Object.assign(dispatch, change);
    const before = structuredClone(dispatch);
    expect(refusal(() => scanIntoStorage(dispatch, code))).toBe(message);
    expect(dispatch).toEqual(before);
  });
});
