/*
 * Checks scanning and signing against one small posted receipt that is built anew before each
 * test. The scanning tests send codes through `hvExpect` and `verifyScan` and look at the counts,
 * the refusals and the stored result. The handover tests follow a document from refused entries
 * through a verification alone to a signature, and look at badges and printout at each stage.
 * Documents and stock moves live in the shared state `S`, which some tests change before they
 * scan.
 */
import { beforeEach, describe, expect, test } from 'vitest';
import { S } from '../../kernel/state.ts';
import type { Item, StockDoc, StockDocLine } from '../../ledger/records.ts';
import { openCompany, refusal } from '../../ledger/testing/testing.ts';
import { handoverPF, hvBadges, saveHandover } from './handover.ts';
import { hvExpect, saveVerification, type VerificationScans, verifyScan } from './verification.ts';

/** PIPE has lots and a pack of 12, PUMP serial numbers, BOLT neither. */
beforeEach(() => {
  // The three items take different paths in `verifyScan`: by lot, by serial number and by plain
  // quantity. ELSE is a known item on no line, so its code resolves and is refused only
  // afterwards.
  openCompany((d) => {
    const item = (id: string, rest: Partial<Item>): Item => ({ id, code: id, ar: id, en: id, type: 'stock', ...rest });
    d.items = [
      item('PIPE', { track: 'lot', packs: [{ code: 'BOX', qty: 12 }] }),
      item('PUMP', { track: 'serial', barcode: '111' }),
      item('BOLT', { packs: [{ code: 'BAG', qty: 4 }] }),
      item('ELSE', {}),
    ];
    d.bins = [{ id: 'b', wh: 'WH-01', code: 'A-1' }];
  });
  const line = (item: string, qty: number, rest: Partial<StockDocLine> = {}): StockDocLine => ({ item, qty, ...rest });
  // BOLT stands on two lines, 3 and -2. Quantities count by their size, so 5 are expected, not 1.
  const lines = [
    line('PIPE', 2, { lot: 'A' }),
    line('PIPE', 3, { lot: 'B' }),
    line('BOLT', 3),
    line('BOLT', -2),
    line('PUMP', 2, { sns: ['S1', 'S2'] }),
  ];
  const posted = { kind: 'grn', status: 'posted', created: '', date: '2026-05-01', wh: 'WH-01', total: 0 } as const;
  S.stockDocs = [{ ...posted, id: 'd', no: 'GRN-1', lines }];
  // S3 is in stock like S1 and S2 but on no line of the document, which gives the tests a real
  // unit that must be refused.
  S.moves = ['S1', 'S2', 'S3'].map((sn) => ({
    id: sn,
    doc: 'd',
    date: '2026-05-01',
    item: 'PUMP',
    wh: 'WH-01',
    qty: 1,
    value: 1,
    sns: [sn],
  }));
});

const received = () => S.stockDocs[0] as StockDoc;
const none = (): VerificationScans => ({ got: new Map(), sns: [], bad: [] });

describe('verification by scanning', () => {
  // The expected rows are worked out again for each code, as the dialog does, while `scans`
  // carries the counts from one code to the next.
  const scan = (scans: VerificationScans, ...codes: string[]) => {
    for (const code of codes) verifyScan(hvExpect(received()), scans, code);
  };

  test('lines of one item count together, lots by themselves', () => {
    expect(hvExpect(received()).map(({ key, qty }) => [key, qty])).toEqual([
      ['PIPE|A', 2],
      ['PIPE|B', 3],
      ['BOLT|', 5],
      ['PUMP|', 2],
    ]);
  });

  test('a plain barcode fills one lot after the other, packs count in full', () => {
    const scans = none();
    // PIPE~B puts 1 in lot B. The next two PIPE scans fill lot A to 2, and the third finds A full
    // and takes B to 2. BAG adds 4 to BOLT and the single scan makes 5.
    scan(scans, 'PIPE~B', 'PIPE', 'PIPE', 'PIPE', 'BAG', 'BOLT', 'S2', 'S1');
    expect(Object.fromEntries(scans.got)).toEqual({ 'PIPE|A': 2, 'PIPE|B': 2, 'BOLT|': 5, 'PUMP|': 2 });
    expect(saveVerification(received(), scans)).toMatchObject({
      ok: false,
      res: [{}, { item: 'PIPE', lot: 'B', exp: 3, got: 2 }, {}, {}],
    });
    // Lot B was one short, 2 of 3. This scan closes the gap, and saving again replaces the earlier
    // result.
    scan(scans, 'PIPE~B');
    expect(saveVerification(received(), scans).ok).toBe(true);
  });

  test('units of a delivery count after they have left stock', () => {
    // Adds an outgoing move for each unit, which brings its stock to zero. S1 and S2 must then be
    // found through the serial numbers on the lines.
    S.moves = S.moves.flatMap((move) => [move, { ...move, id: `${move.id}out`, qty: -1, value: -1 }]);
    const scans = none();
    // The space before S2 shows that serial numbers are trimmed before they are compared.
    scan(scans, 'S1', ' S2');
    // S3 is neither on the document nor in stock now, so the message is the general one and not
    // that of a unit from stock.
    expect([scans.got.get('PUMP|'), refusal(() => scan(scans, 'S3'))]).toEqual([2, 'Not in this document: S3']);
  });

  test('a full box fills the lots from which it was picked', () => {
    const [pipes] = received().lines;
    // With 9 in lot A and 3 in lot B, a box of 12 fills both exactly: 9 go to A and the remaining
    // 3 to B.
    if (pipes) pipes.qty = 9;
    const scans = none();
    scan(scans, 'BOX');
    expect([...scans.got]).toEqual([
      ['PIPE|A', 9],
      ['PIPE|B', 3],
    ]);
  });

  test.each([
    ['WH-01/A-1', 'Not in this document: WH-01/A-1'],
    ['ELSE', 'The item is not in this document: ELSE'],
    ['BOX', 'More than the expected quantity of PIPE'],
    ['BAG', 'More than the expected quantity of BOLT'],
    ['PIPE~C', 'The item is not in this document: PIPE'],
    ['111', 'Scan the unit serial number'],
    ['S3', 'The unit is not in this document: S3'],
    ['S1', 'Already scanned'],
  ])('%s is rejected: %s', (code, message) => {
    const scans = none();
    // Makes S1 already scanned and BOLT 4 of 5. A second BAG of 4 then has room for only 1, and a
    // BOX of 12 exceeds the 5 pipes of both lots.
    scan(scans, 'S1', 'BAG');
    const before = structuredClone(scans);
    expect(refusal(() => scan(scans, code))).toBe(message);
    // A refused code must leave no partial count. BOX could have filled both lots before the
    // excess was noticed, so `verifyScan` writes only after all its checks.
    expect(scans).toEqual(before);
  });
});

describe('handover', () => {
  const entered = { name: 'Sami', idno: '1010', mobile: '', sig: 'data:image/png;base64,AAAA' };

  test('takes a name and a signature', () => {
    expect(refusal(() => saveHandover(received(), { ...entered, name: '' }))).toBe('Enter the name');
    expect(refusal(() => saveHandover(received(), { ...entered, sig: '' }))).toBe('The signature is required');
    // Neither refused entry may leave a trace: no handover is stored, and badges and printout stay
    // absent.
    expect([received().handover, hvBadges(received()), handoverPF(received())]).toEqual([undefined, undefined, undefined]);
  });

  test('the printed form has the one who signed first, or empty boxes after a verification alone', () => {
    // Nothing has been scanned, so the result is stored with `ok` false. That is enough for a
    // printed block, with the signature boxes empty.
    saveVerification(received(), none());
    expect(handoverPF(received())).toMatchObject({
      sig: [
        ['المسلِّم', 'Delivered by', ''],
        ['التوقيع', 'Signature', ''],
      ],
    });
    expect(String(hvBadges(received()))).toContain('Verified with differences');
    saveHandover(received(), entered);
    expect(refusal(() => saveHandover(received(), entered))).toBe('This document is already signed');
    // The copy with another kind shows that the caption follows the document, not the stored
    // handover: `grn` is signed by the deliverer, `dn` by the receiver.
    expect(handoverPF({ ...received(), kind: 'dn' })).toMatchObject({
      sig: [
        ['المستلم', 'Received by', 'Sami'],
        ['التوقيع', 'Signature', 'Signed electronically'],
      ],
    });
    expect(String(handoverPF(received())?.block)).toContain('src="data:image/png;base64,AAAA"');
  });
});
