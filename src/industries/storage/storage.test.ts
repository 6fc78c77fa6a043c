/*
 * Checks storage from receipt to invoice by running the real functions for saving, posting,
 * billing and crediting on a company that is opened anew for each test. Small helpers build a
 * document, post it and move whole pallets, so a test reads as a list of movements followed by the
 * expected stock, charges or refusal. The expected amounts are worked out by hand, which makes the
 * order and dates of the movements part of each test. Unless a test sets the clock, today is 15
 * July 2026. The tests for simultaneous work compare the names of the rules that stop the second
 * change.
 */
import { beforeEach, describe, expect, test } from 'vitest';
import { setClock } from '../../kernel/clock.ts';
import { S, setCURU } from '../../kernel/state.ts';
import { ltr } from '../../kernel/texts.ts';
import { deleteSale, issueSale, newCreditNoteFrom, saveSale } from '../../ledger/documents/sales.ts';
import { sale } from '../../ledger/lookups.ts';
import { docTotals } from '../../ledger/posting/lines.ts';
import { checkBooks } from '../../ledger/rules/check-books.ts';
import { ledgerOf, openCompany, refusal, refusedAfter } from '../../ledger/testing/testing.ts';
import { defaultRoles } from '../../tenancy/roles.rules.ts';
import { applyAddon } from '../activities.rules.ts';
import { expiringBy, occupancy, wAvail, wDoc, wPalletDays, wStock } from './custody.ts';
import {
  issueAllBills,
  isUnbilled,
  saveStorageRates,
  unbilledMonths,
  wCharge,
  wCharges,
  wIssueBill,
  wRates,
} from './storage-billing.ts';
import {
  cancelStorageDoc,
  deleteStorageDraft,
  type EnteredDoc,
  type EnteredLine,
  palletsFor,
  saveStorageDoc,
  wPost,
} from './storage-documents.ts';
import { saveSku, saveZone } from './storage-master.ts';
import type { StorageDoc } from './storage-records.rules.ts';

const [MAY, JUNE] = ['2026-05', '2026-06'];

/** Three clients, each with one item of 40 units on a pallet, and a zone of each class; two are ambient. */
beforeEach(() => {
  openCompany((d) => {
    d.roles = defaultRoles();
    // Without approval rules an invoice is issued at once. The test of a deleted draft puts a rule
    // in to get an invoice that waits.
    d.approvalRules = [];
    d.requests = [];
    d.users = [{ id: 'admin', username: 'admin', ar: 'المدير', en: 'Manager', email: '', role: 'admin' }];
    const clients = ['dates', 'spices', 'fish'];
    // The other customer has no goods here.
    d.contacts.push(...clients.map((id) => ({ id, kind: 'customer' as const, code: id, ar: id, en: id, terms: 30 })));
    // Gives Z1 chilled, Z2 frozen, and Z3 and Z4 ambient, with room for 100 pallets each. The
    // tests name zones by these ids, so the order of the classes matters.
    d.wmsZones = (['chilled', 'frozen', 'ambient', 'ambient'] as const).map((temp, i) => ({
      id: `Z${i + 1}`,
      code: `Z-0${i + 1}`,
      ar: `منطقة ${i + 1}`,
      en: `Zone ${i + 1}`,
      temp,
      range: '',
      cap: 100,
      active: true,
    }));
    // The three items share the code BOX, as a code has to be unique only within one client. All
    // are ambient, yet goods in Z1 are charged as chilled: the price follows the zone and not the
    // item.
    d.wmsSkus = clients.map((ct) => ({
      id: `${ct}-box`,
      ct,
      code: 'BOX',
      ar: `صندوق ${ct}`,
      en: `Box of ${ct}`,
      barcode: '',
      unit: 'box',
      perPallet: 40,
      temp: 'ambient',
      expiry: false,
      active: true,
    }));
    // Comes after the zones, because prepareStorage fills the zone list only when it is empty.
    applyAddon(d, 'wms');
  });
  // Posting and cancelling record the current user, which is where the name Manager in later
  // expectations comes from.
  setCURU(S.users[0] ?? null);
});

type Line = Partial<EnteredLine>;

/**
 * An empty line {} stands for one box of the client's own item with no pallets, lot or expiry.
 * Given fields are spread last and so win over these defaults.
 */
const document = (kind: 'in' | 'out', ct: string, date: string, zone: string, ...lines: Line[]): EnteredDoc => ({
  kind,
  ct,
  date,
  zone,
  ref: '',
  plate: '',
  driver: '',
  tempC: '',
  notes: '',
  lines: lines.map((line) => ({ sku: `${ct}-box`, qty: 1, pallets: 0, lot: '', exp: '', ...line })),
});
/**
 * Saves a draft and posts it in one go. The posted document is returned, so that a test can cancel
 * it by its id.
 */
const posted = (...of: Parameters<typeof document>) => wPost(saveStorageDoc(document(...of)));

/** Moves whole pallets of 40 boxes. */
const move = (kind: 'in' | 'out', ct: string, date: string, zone: string, pallets: number) =>
  posted(kind, ct, date, zone, { qty: pallets * 40, pallets });

/** Two months of three clients, each with something of its own. The figures below were worked out from them by hand. */
function twoMonths(): void {
  // Only spices gets prices of its own, with free receipts and a minimum of 500. The other two
  // clients stay on the preset prices.
  saveStorageRates({ rates: { ambient: 3, chilled: 9, frozen: 9 }, handIn: 0, handOut: 10, min: 500 }, 'spices');
  move('in', 'dates', '2026-05-03', 'Z1', 10);
  move('out', 'dates', '2026-05-11', 'Z1', 4);
  move('out', 'dates', '2026-06-20', 'Z1', 6);
  // Half pallets count too: 2.5 pallets are 100 boxes, and the 0.5 that leaves in June takes 20 of
  // them.
  move('in', 'spices', '2026-05-20', 'Z3', 2.5);
  move('in', 'spices', '2026-06-01', 'Z4', 8);
  move('out', 'spices', '2026-06-30', 'Z3', 0.5);
  // In and out on one day; then dispatched before the date of the receipt.
  move('in', 'fish', '2026-05-15', 'Z2', 5);
  move('out', 'fish', '2026-05-15', 'Z2', 5);
  // The receipt of 8 June has to be posted first, although the dispatch is dated the 5th. Posting
  // looks at the balance as it stands, and without these 3 pallets Z2 would be empty.
  move('in', 'fish', '2026-06-08', 'Z2', 3);
  move('out', 'fish', '2026-06-05', 'Z2', 2);
}

describe('a warehouse of three clients over two months', () => {
  /**
   * | month | client | pallet-days | storage | handling | minimum |
   * | --- | --- | --- | --- | --- | --- |
   * | May | dates | chilled: 10 × 8 days (3rd to 10th) + 6 × 21 = 206 | 206 × 6 = 1,236 | 10 × 25 + 4 × 25 = 350 | |
   * | May | spices | ambient: 2.5 × 12 days (20th to 31st) = 30 | 30 × 3 = 90 | received free | 410 up to 500 |
   * | May | fish | none | | 5 × 25 + 5 × 25 = 250 | |
   * | June | dates | chilled: 6 × 19 days (1st to 19th) = 114 | 114 × 6 = 684 | 6 × 25 = 150 | |
   * | June | spices | ambient: 10.5 × 29 days + 10 = 314.5 | 314.5 × 3 = 943.50 | 0.5 × 10 = 5 | |
   * | June | fish | frozen: −2 from the 5th counts nothing, then 1 × 23 days = 23 | 23 × 8 = 184 | 75 + 50 = 125 | |
   */
  const MONTHS = [
    [MAY, 'dates', { chilled: 206 }, 10, 4, 1586],
    [MAY, 'spices', { ambient: 30 }, 2.5, 0, 500],
    [MAY, 'fish', {}, 5, 5, 250],
    [JUNE, 'dates', { chilled: 114 }, 0, 6, 834],
    [JUNE, 'spices', { ambient: 314.5 }, 8, 0.5, 948.5],
    [JUNE, 'fish', { frozen: 23 }, 3, 2, 309],
  ] as const;

  // Compares the charges of both months with the table, then the stock that is left. Classes
  // missing from a row of the table are filled in as zero before comparing, since a charge names
  // all three.
  test('charges', () => {
    twoMonths();
    const charges = [...wCharges(MAY), ...wCharges(JUNE)]
      .filter(isUnbilled)
      .map(({ ym, ct, pd, inP, outP, total }) => [ym, ct, pd, inP, outP, total]);
    expect(charges).toEqual(
      MONTHS.map(([ym, ct, pd, ...rest]) => [ym, ct, { ambient: 0, chilled: 0, frozen: 0, ...pd }, ...rest]),
    );
    // Dates has no row, as 10 pallets came and 4 and 6 left. Fish keeps 5 − 5 + 3 − 2 = 1 pallet,
    // and its first date stays 15 May although the goods of that day have all left.
    expect(wStock().map(({ ct, zone, qty, pal, first }) => [ct, zone, qty, pal, first])).toEqual([
      ['spices', 'Z3', 80, 2, '2026-05-20'],
      ['spices', 'Z4', 320, 8, '2026-06-01'],
      ['fish', 'Z2', 40, 1, '2026-05-15'],
    ]);
  });

  test('invoices', () => {
    twoMonths();
    expect(issueAllBills(MAY)).toEqual({ issued: 3, waiting: 0, refused: [] });
    expect(issueAllBills(JUNE)).toEqual({ issued: 3, waiting: 0, refused: [] });
    // A second run for the same month finds nothing to bill, which shows that it can be repeated
    // without charging twice.
    expect(issueAllBills(JUNE)).toEqual({ issued: 0, waiting: 0, refused: [] });

    const invoices = S.wmsBills.map((bill) => ({ bill, invoice: sale(bill.sale) }));
    // The total of a bill is compared with the net amount of its invoice, before VAT. The two are
    // calculated apart and must agree.
    expect(invoices.map(({ bill, invoice }) => [bill.ym, bill.ct, bill.total, invoice && docTotals(invoice).net])).toEqual(
      MONTHS.map(([ym, ct, , , , total]) => [ym, ct, total, total]),
    );
    // The second bill is that of spices for May. It is dated on the last day of the month and due
    // 30 days later, by the client's terms. Receipts are free, so there is no handling line, and
    // 30 × 3 = 90 is topped up by 410 to reach 500.
    const { bill, invoice } = invoices[1] ?? {};
    expect(invoice).toMatchObject({ no: 'INV-00002', status: 'issued', date: '2026-05-31', due: '2026-06-30', ref: bill?.no });
    expect(invoice?.lines.map(({ item, desc, descEn, qty, price }) => [item, desc, descEn, qty, price])).toEqual([
      ['STO-AMB', 'تخزين جاف - مايو 2026', 'Ambient storage - 2026-05', 30, 3],
      ['', 'استكمال الحد الأدنى الشهري - مايو 2026', 'Monthly minimum top-up - 2026-05', 1, 410],
    ]);
    // Storage of 1,236 and handling of 350 make 1,586. VAT of 15% adds 237.90, and the client owes
    // 1,823.90.
    expect(ledgerOf(invoices[0]?.invoice?.je)).toEqual([
      'Dr Accounts receivable 1,823.90 · dates',
      'Cr Storage revenue 1,236.00',
      'Cr Handling revenue 350.00',
      'Cr VAT output 237.90',
    ]);
    expect(checkBooks(S)).toEqual([]);
  });
});

describe('prices and charges', () => {
  // A price of zero is a real price. If it counted as missing, fish would pay the preset 6 for
  // chilled storage.
  test('own prices replace the preset ones, a zero too', () => {
    saveStorageRates({ rates: { ambient: 1, chilled: 0, frozen: 2 }, handIn: 0, handOut: 5, min: 0 }, 'fish');
    expect(wRates('fish')).toEqual({ rates: { ambient: 1, chilled: 0, frozen: 2 }, handIn: 0, handOut: 5, min: 0, own: true });
    expect(wRates('dates')).toMatchObject({ rates: { ambient: 3.5, chilled: 6, frozen: 8 }, handIn: 25, own: false });
  });

  // One pallet for one day in each of two classes gives two lines of 0.335, each rounded to 0.34.
  // The top-up has to start from 0.68 and be 19.32. Taken from the unrounded 0.67 it would be
  // 19.33, and the invoice would come to 20.01.
  test('the total is that of the invoice, whose lines are rounded one by one', () => {
    saveStorageRates({ rates: { ambient: 0.335, chilled: 0.335, frozen: 0 }, handIn: 0, handOut: 0, min: 20 }, 'dates');
    move('in', 'dates', '2026-06-30', 'Z1', 1);
    move('in', 'dates', '2026-06-30', 'Z3', 1);
    wIssueBill('dates', JUNE);
    const [invoice] = S.sales;
    expect([wCharge('dates', JUNE).total, invoice && docTotals(invoice).net]).toEqual([20, 20]);
  });

  // The minimum tops up a charge that exists. Fish stored and moved nothing in June, so there is
  // no invoice for the 500.
  test('a month without movements has no minimum', () => {
    saveStorageRates({ rates: { ambient: 1, chilled: 1, frozen: 1 }, handIn: 0, handOut: 0, min: 500 }, 'fish');
    expect(refusal(() => wIssueBill('fish', JUNE))).toBe('Nothing to charge');
  });

  // Two pallets from 10 to 31 July are 2 × 22 = 44 pallet-days, counted to the end of the month.
  // The invoice still carries the date of today, the 15th, and not one in the future.
  test('the present month is charged to its end and dated today', () => {
    move('in', 'fish', '2026-07-10', 'Z2', 2);
    wIssueBill('fish', '2026-07');
    expect([wPalletDays('fish', '2026-07-01', '2026-07-31').frozen, S.sales[0]?.date]).toEqual([44, '2026-07-15']);
  });

  // Both fish and spices have a negative price, but fish has only a receipt, so its price for
  // dispatches is never put on a line. Spices was stored for a day at −1 and is refused. It stands
  // between the two others, and fish is still billed after it.
  test('one refused client does not hold up the others', () => {
    saveStorageRates({ rates: { ambient: 0, chilled: 0, frozen: 0 }, handIn: 50, handOut: -1, min: 0 }, 'fish');
    saveStorageRates({ rates: { ambient: -1, chilled: 0, frozen: 0 }, handIn: 50, handOut: 0, min: 0 }, 'spices');
    for (const [ct, zone] of [
      ['dates', 'Z1'],
      ['spices', 'Z3'],
      ['fish', 'Z2'],
    ] as const)
      move('in', ct, '2026-06-30', zone, 1);
    expect(issueAllBills(JUNE)).toEqual({ issued: 2, waiting: 0, refused: ['spices: Price cannot be negative on line 1'] });
    // The refused one leaves no bill, no draft and no gap in the numbers.
    expect([S.wmsBills.map(({ no }) => no), S.sales.length]).toEqual([['WB-00001', 'WB-00002'], 2]);
  });
});

describe('a billed month', () => {
  // Bills June and returns the id of the invoice, which the tests need to credit or delete it.
  const bill = () => {
    wIssueBill('dates', JUNE);
    return S.wmsBills.at(-1)?.sale ?? '';
  };
  // Credits a share of each line, 1 being all that the new credit note proposes. The note has to
  // be saved before it can be issued.
  const credit = (invoice: string, share = 1) => {
    const note = newCreditNoteFrom(invoice);
    issueSale(saveSale({ ...note, lines: note.lines.map((line) => ({ ...line, qty: line.qty * share })) }).id);
  };

  // A closed month refuses two things: another bill, and the cancelling of a document. The receipt
  // is from May, yet the June invoice locks it, as the goods were still in store and charged in
  // June. Half a credit opens neither.
  test('is billed again only when its invoice is credited in full', () => {
    const receipt = move('in', 'dates', '2026-05-30', 'Z1', 2);
    const invoice = bill();
    const isClosed = () => [refusal(() => wIssueBill('dates', JUNE)), refusal(() => cancelStorageDoc(receipt.id))];
    const closed = [
      'This month is already invoiced for the client',
      'A storage invoice was issued for this client for the document month or later. Credit it first',
    ];
    expect(isClosed()).toEqual(closed);
    credit(invoice, 0.5);
    expect(isClosed()).toEqual(closed);
    credit(invoice);
    bill();
    expect(isClosed()).toEqual(closed);
    expect(checkBooks(S)).toEqual([]);
  });

  test('is billed again when its draft is deleted', () => {
    // The approval rule keeps the invoice as a waiting draft. Even so the month already counts as
    // billed by it.
    S.approvalRules = [{ type: 'sale', enabled: true, min: 0, roles: ['cfo'] }];
    move('in', 'dates', '2026-06-30', 'Z1', 2);
    const draft = bill();
    expect(wCharge('dates', JUNE).bill?.sale).toBe(draft);
    // Rejected: it waits no longer.
    const [invoice] = S.sales;
    // Taking the mark away by hand puts the draft in the state it has after a rejection, in which
    // it can be deleted.
    delete invoice?.pending;
    deleteSale(draft);
    expect(wCharge('dates', JUNE).bill).toBeUndefined();
    bill();
    expect(checkBooks(S)).toEqual([]);
  });
});

describe('receipts and dispatches', () => {
  test.each<[string, Partial<EnteredDoc>, Line[], string]>([
    ['no client', { ct: '' }, [{}], 'Choose the client'],
    ['no date', { date: '' }, [{}], 'Invalid date'],
    ['no zone', { zone: '' }, [{}], 'Choose the storage zone'],
    ['empty lines', {}, [{ sku: '', qty: '' }], 'Add at least one line'],
    ["another client's item", {}, [{ sku: '', qty: '' }, {}, { sku: 'fish-box' }], 'Choose the item on line 2'],
    ['no quantity', {}, [{ qty: '' }], 'Quantity on line 1 must be greater than zero'],
    ['negative pallets', {}, [{ pallets: -1 }], 'Pallets cannot be negative'],
  ])('a draft is refused: %s', (_, fields, lines, reason) => {
    expect(refusal(() => saveStorageDoc({ ...document('in', 'dates', '2026-06-01', 'Z1', ...lines), ...fields }))).toBe(reason);
  });

  // The item is changed directly in the state, and the line {} has an empty expiry date.
  test('an item may require an expiry date on receipts', () => {
    const [sku] = S.wmsSkus;
    if (sku) sku.expiry = true;
    expect(refusal(() => posted('in', 'dates', '2026-06-01', 'Z1', {}))).toBe('Expiry is required for Box of dates');
  });

  // Goods are held apart by lot, expiry and zone, and a dispatch has to name the same ones. A line
  // without a lot finds a balance of 0, although 17.345 boxes are in Z1.
  test('a dispatch takes no more than there is of the same lot, expiry date and zone', () => {
    posted('in', 'dates', '2026-06-10', 'Z1', { qty: 12.345, pallets: 1, lot: 'A' }, { qty: 5, pallets: 1, lot: 'B' });
    const take = (zone: string, ...lines: Line[]) =>
      refusal(() => wPost(saveStorageDoc(document('out', 'dates', '2026-06-01', zone, ...lines))));
    const half = { qty: 6.2, lot: 'A' };
    // Each half of 6.2 would fit into 12.345, but together they ask for 12.4. The lines of a
    // document have to be added up before they are compared with the balance.
    const [draft] = [saveStorageDoc(document('out', 'dates', '2026-06-01', 'Z1', half, half))];
    expect(refusal(() => wPost(draft))).toBe('Requested Box of dates exceeds the client balance (12.345)');
    expect(take('Z1', { qty: 1 })).toContain('Requested Box of dates exceeds the client balance (0)');
    expect(take('Z3', { qty: 1, lot: 'A' })).toContain('exceeds the client balance (0)');
    expect(take('Z1', { qty: 5, lot: 'B', pallets: 2 })).toContain(
      'Dispatched pallets of Box of dates exceed those in store (1)',
    );

    // Its date may be before that of the receipt.
    wPost(saveStorageDoc({ ...draft, lines: [{ sku: 'dates-box', qty: 12.345, pallets: 1, lot: 'A', exp: '' }] }));
    // Lot A is used up to the last fraction and leaves no row behind, so lot B is all that can
    // still be dispatched.
    expect(wAvail('dates', 'Z1').map(({ lot, qty }) => [lot, qty])).toEqual([['B', 5]]);
    // The draft is read again after posting: saving with its id and posting changed this same
    // record and made no second one.
    expect([draft.no, draft.status, draft.byName]).toEqual(['WD-00001', 'posted', 'Manager']);
    expect(refusal(() => saveStorageDoc({ ...document('out', 'dates', '2026-06-01', 'Z1', {}), id: draft.id }))).toBe(
      'The document is posted and cannot be edited',
    );
  });

  // Of 6 pallets 3 have left. Cancelling the first receipt leaves 3 − 3 = 0, which is allowed,
  // while cancelling the second as well would leave −3. Once the dispatch is cancelled the second
  // receipt can go too.
  test('a receipt is cancelled while other receipts cover what was dispatched', () => {
    const [first, second] = [move('in', 'dates', '2026-06-01', 'Z1', 3), move('in', 'dates', '2026-06-02', 'Z1', 3)];
    const dispatch = move('out', 'dates', '2026-06-03', 'Z1', 3);
    cancelStorageDoc(first.id);
    expect(refusal(() => cancelStorageDoc(second.id))).toBe(
      'Part of these goods has been dispatched. Cancel the dispatches first',
    );
    cancelStorageDoc(dispatch.id);
    cancelStorageDoc(second.id);
    expect([wStock(), wDoc(first.id)?.cancelNote]).toEqual([[], `Cancelled by Manager · ${ltr('2026-07-15')}`]);
  });

  // The stored documents are compared as a whole, so both the removal of the draft and the
  // survival of the posted receipt are checked.
  test('only drafts are deleted', () => {
    const receipt = move('in', 'dates', '2026-06-01', 'Z1', 1);
    deleteStorageDraft(saveStorageDoc(document('in', 'dates', '2026-06-01', 'Z1', {})).id);
    expect(refusal(() => deleteStorageDraft(receipt.id))).toBe('Only drafts can be deleted');
    expect(S.wmsDocs).toEqual([receipt]);
  });
});

describe('documents entered after their month was billed', () => {
  const on = (date: string) => setClock(() => Date.parse(`${date}T09:00:00Z`));
  // Sums up each bill as its month and total, followed by the months of late documents it settles.
  // Without late documents there are just the two.
  const totals = () => S.wmsBills.map(({ ym, total, late = [] }) => [ym, total, ...late.map((other) => other.ym)]);

  /** 10 chilled pallets from 21 May: 110 pallet-days of 6, and 10 × 25. Then all prices double. */
  beforeEach(() => {
    // The order matters: the bill for May is made at the old prices, 660 + 250 = 910, before they
    // double. What is entered from 3 June on comes too late for that bill and is charged at the
    // new prices.
    on('2026-05-21');
    move('in', 'dates', '2026-05-21', 'Z1', 10);
    on('2026-06-01');
    wIssueBill('dates', MAY);
    saveStorageRates({ rates: { ambient: 7, chilled: 12, frozen: 16 }, handIn: 50, handOut: 50, min: 0 });
    on('2026-06-03');
  });

  test('are charged once, with the next bill, on a line of their own', () => {
    // 2 × 11 days × 12 and 2 × 50; then 12 × 30 × 12 for June.
    move('in', 'dates', '2026-05-21', 'Z1', 2);
    on('2026-07-01');
    wIssueBill('dates', JUNE);
    expect(S.sales.at(-1)?.lines.map(({ descEn, qty, price }) => [descEn, qty, price])).toEqual([
      ['Chilled storage - 2026-06', 360, 12],
      ['Documents entered after their month was billed - 2026-05', 1, 364],
    ]);
    // July has 12 × 31 × 12 = 4,464 and no late month, as the bill for June has already settled
    // May.
    on('2026-07-02');
    wIssueBill('dates', '2026-07');
    expect(totals()).toEqual([
      [MAY, 910],
      [JUNE, 4684, MAY],
      ['2026-07', 4464],
    ]);
  });

  test('are taken off the next bill when less was stored', () => {
    // 4 pallets had left on 22 May: 40 pallet-days of 12 less, and 4 × 50 more.
    move('out', 'dates', '2026-05-22', 'Z1', 4);
    on('2026-07-01');
    wIssueBill('dates', JUNE);
    const invoice = S.sales.at(-1);
    expect([totals()[1], invoice && docTotals(invoice).net]).toEqual([[JUNE, 1880, MAY], 1880]);
    expect(invoice?.notes).toContain('Discount: Documents entered after their month was billed - 2026-05');
  });

  test('and months without a bill are open when the client leaves', () => {
    expect([unbilledMonths('dates'), unbilledMonths('fish')]).toEqual([[JUNE], []]);
    // The goods are now gone before June begins, but June stays open. The late dispatch changes
    // May by −120 for storage and +500 for handling, and this still has to go on a bill.
    move('out', 'dates', '2026-05-31', 'Z1', 10);
    expect(unbilledMonths('dates')).toEqual([JUNE]);
    on('2026-06-04');
    wIssueBill('dates', JUNE);
    expect(unbilledMonths('dates')).toEqual([]);
  });

  test('are charged once, also when invoices are credited and months billed again', () => {
    move('in', 'dates', '2026-05-21', 'Z1', 2);
    const creditAndBill = (month: string) => {
      // A month billed more than once has several bills, and the last one is the one in force.
      const bill = S.wmsBills.findLast(({ ym }) => ym === month);
      issueSale(saveSale(newCreditNoteFrom(bill?.sale ?? '')).id);
      wIssueBill('dates', month);
      return totals().at(-1);
    };
    on('2026-07-01');
    wIssueBill('dates', JUNE);
    on('2026-07-02');
    // The 10 pallets of the first bill, at the new prices: June has the other two.
    expect(creditAndBill(MAY)).toEqual([MAY, 1820, MAY]);
    expect(creditAndBill(JUNE)).toEqual([JUNE, 4684, MAY]);
    // Now June is credited first and not billed again, so nothing else carries the two late
    // pallets. May then takes the full 2,184, and June falls back to its own 4,320.
    issueSale(saveSale(newCreditNoteFrom(S.wmsBills.at(-1)?.sale ?? '')).id);
    expect(creditAndBill(MAY)).toEqual([MAY, 2184]);
    wIssueBill('dates', JUNE);
    expect(totals().at(-1)).toEqual([JUNE, 4320]);
    expect(checkBooks(S)).toEqual([]);
  });

  // The pallets left on the day they came, so 1,320 of storage goes and 500 of handling is added.
  // June has nothing from which to take the remaining 820. The charge stays at zero, and May is
  // reported in tooHigh.
  test('that lower a bill by more than the next one comes to leave that as it is', () => {
    move('out', 'dates', '2026-05-21', 'Z1', 10);
    expect(wCharge('dates', JUNE)).toMatchObject({ total: 0, tooHigh: [MAY] });
  });

  // Fish had no bill for May, so its receipt is open there until the bill for June takes it along.
  // 480 for June and 32 + 50 for May make 562, and May then has nothing left to bill.
  test('are charged with the next bill, too, when they are the first of a client', () => {
    move('in', 'fish', '2026-05-30', 'Z2', 1);
    expect(wCharges(MAY).filter(isUnbilled).length).toBe(1);
    on('2026-07-01');
    // 30 × 16 for June; 2 × 16 and 50 for May.
    wIssueBill('fish', JUNE);
    expect([totals()[1], wCharges(MAY).filter(isUnbilled)]).toEqual([[JUNE, 562, MAY], []]);
  });
});

describe('two people at the same time', () => {
  // Tries the same action as two users would who both start from the same state. The result names
  // the rules that stop the second one, and is empty when both may go through.
  const twice = (run: () => unknown) => refusedAfter(run, run);

  test('dispatch the same pallets', () => {
    move('in', 'dates', '2026-06-01', 'Z1', 10);
    // Twice 6 pallets are more than the 10 in store, while twice 5 use them up exactly. The second
    // check can count on all 10, because the trial before it leaves the stock as it was.
    expect(twice(() => move('out', 'dates', '2026-06-02', 'Z1', 6))).toEqual(['custody']);
    expect(twice(() => move('out', 'dates', '2026-06-02', 'Z1', 5))).toEqual([]);
  });

  test('cancel a receipt and dispatch its goods', () => {
    const { id } = move('in', 'dates', '2026-06-01', 'Z1', 1);
    const [cancel, dispatch] = [() => cancelStorageDoc(id), () => move('out', 'dates', '2026-06-02', 'Z1', 1)];
    // Both orders are tried, since whichever change comes first must stop the other.
    expect([refusedAfter(cancel, dispatch), refusedAfter(dispatch, cancel)]).toEqual([['custody'], ['custody']]);
  });

  test('bill the same month, also one whose invoice was credited', () => {
    move('in', 'dates', '2026-06-01', 'Z1', 1);
    const bill = () => wIssueBill('dates', JUNE);
    // The trial keeps no bill, so the one made next is the first in the list and can be credited.
    // A month opened again by a credit is protected in the same way.
    expect(twice(bill)).toEqual(['storage month', 'storage turn']);
    bill();
    issueSale(saveSale(newCreditNoteFrom(S.wmsBills[0]?.sale ?? '')).id);
    expect(twice(bill)).toEqual(['storage month', 'storage turn']);
  });

  // A receipt of April matters as well as one of June, because its goods are still in store and
  // charged in June. Neither order may leave an invoice for goods whose receipt was cancelled.
  test.each(['2026-06-01', '2026-04-01'])('bill June and cancel a receipt of %s', (date) => {
    const { id } = move('in', 'dates', date, 'Z1', 1);
    const [cancel, bill] = [() => cancelStorageDoc(id), () => wIssueBill('dates', JUNE)];
    expect([refusedAfter(cancel, bill), refusedAfter(bill, cancel)]).toEqual([['storage turn'], ['storage turn']]);
    // Once the invoice is credited, the document may go.
    bill();
    issueSale(saveSale(newCreditNoteFrom(S.wmsBills[0]?.sale ?? '')).id);
    cancelStorageDoc(id);
    expect(checkBooks(S)).toEqual([]);
  });

  test('receive the first goods of an item and move it to another client', () => {
    const receive = () => move('in', 'dates', '2026-06-01', 'Z1', 1);
    // The item gets a new code along with its new client. Spices already has a BOX, and that clash
    // would hide the rule tested here.
    const moveItem = () => saveSku('dates-box', { ...(S.wmsSkus[0] as (typeof S.wmsSkus)[0]), ct: 'spices', code: 'NEW' });
    const rule = ['client of an item'];
    expect([refusedAfter(receive, moveItem), refusedAfter(moveItem, receive)]).toEqual([rule, rule]);
  });

  test('give two items of a client the same code', () => {
    // The empty id adds a new item. Both calls use the same code and barcode, so two rules are
    // reported.
    const add = () => saveSku('', { ...(S.wmsSkus[0] as (typeof S.wmsSkus)[0]), code: 'NEW', barcode: '123' });
    expect(twice(add)).toEqual(['client item barcode', 'client item code']);
  });
});

// Z2 is out of use, so its room does not count, but the 10 pallets in it do: 130 of 300 is 43%. Z1
// holds 120 pallets in room for 100 and is shown as 120%, not cut off at 100.
test('how full the zones are, and what expires', () => {
  posted('in', 'dates', '2026-06-01', 'Z1', { pallets: 30, exp: '2026-07-01' }, { pallets: 90, exp: '2026-09-01' });
  move('in', 'fish', '2026-06-01', 'Z2', 10);
  Object.assign(S.wmsZones[1] as object, { active: false });
  const { pallets, capacity, percent, zones } = occupancy(wStock());
  expect([pallets, capacity, percent]).toEqual([130, 300, 43]);
  expect(zones.map((one) => [one.zone.id, one.pallets, one.percent])).toEqual([
    ['Z1', 120, 120],
    ['Z3', 0, 0],
    ['Z4', 0, 0],
  ]);
  // Without any room the share is given as 0, where a plain division would give infinity.
  for (const zone of S.wmsZones) zone.cap = 0;
  expect(occupancy(wStock()).percent).toBe(0);
  // The date lies between the two expiry dates, so only the earlier one is found. The fish has no
  // expiry date and is not listed.
  expect(expiringBy('2026-08-14', wStock()).map(({ exp }) => exp)).toEqual(['2026-07-01']);
});

/** Lets boxes leave, one dispatch after the other, with the pallets that are proposed. Returns the pallets in store after each. */
const palletsAfter = (...quantities: number[]): number[] =>
  quantities.map((qty) => {
    const entered = document('out', 'dates', '2026-06-02', 'Z1', { qty });
    // The proposal is written into the line before saving, as the entry form would hold it. An
    // absent proposal becomes an empty field.
    for (const line of entered.lines) line.pallets = palletsFor(entered, line) ?? '';
    wPost(saveStorageDoc(entered));
    // When the last box has left there is no balance any more, which counts as 0 pallets.
    return wStock({ ct: 'dates' })[0]?.pal ?? 0;
  });

describe('pallets leave when they are empty', () => {
  // The columns are the receipts as quantity and pallets, the boxes of a full pallet, the
  // quantities leaving in turn, and the pallets left after each. In the first row 100 boxes on 3
  // pallets go down to 85, 70, 55 and 0. From 70 on, two pallets of 40 are enough. With an unknown
  // size all 3 pallets stay until the goods are gone.
  test.each([
    ['full ones', [[100, 3]], 40, [15, 15, 15, 55], [3, 2, 2, 0]],
    ['one for each of many small receipts', Array(5).fill([10, 1]), 40, [1, 9, 35, 5], [5, 4, 1, 0]],
    ['loaded higher than usual', [[100, 2]], 40, [49, 1, 50], [2, 1, 0]],
    ['none left by earlier dispatches', [[100, 0]], 40, [50, 50], [0, 0]],
    ['of unknown size', [[100, 3]], 0, [60, 40], [3, 0]],
  ])('%s', (_, receipts, perPallet, quantities, left) => {
    Object.assign(S.wmsSkus[0] as object, { perPallet });
    for (const [qty = 0, pallets = 0] of receipts) posted('in', 'dates', '2026-06-01', 'Z1', { qty, pallets });
    expect(palletsAfter(...quantities)).toEqual(left);
  });

  test('also when two lines, or two drafts, take the last goods', () => {
    posted('in', 'dates', '2026-06-01', 'Z1', { qty: 80, pallets: 2 });
    const entered = document('out', 'dates', '2026-06-02', 'Z1', { qty: 30 }, { qty: 30 });
    for (const line of entered.lines) line.pallets = palletsFor(entered, line) ?? '';
    // Together the lines take 60 of 80 boxes, and the 20 that remain need one pallet, so one
    // leaves. The first line carries it, and the second must not count it again.
    expect(entered.lines.map(({ pallets }) => pallets)).toEqual([1, 0]);
    // Both drafts are saved with 0 pallets. After the first, 40 boxes still stand on 2 pallets.
    // The second takes the last boxes, and the pallets go with them although its line names none,
    // or empty pallets would stay in the balance.
    const [first, second] = [40, 40].map((qty) => saveStorageDoc(document('out', 'dates', '2026-06-02', 'Z1', { qty })));
    wPost(first as StorageDoc);
    expect(wStock().map(({ qty, pal }) => [qty, pal])).toEqual([[40, 2]]);
    wPost(second as StorageDoc);
    expect(wStock()).toEqual([]);
  });
});

describe('zones and items', () => {
  const zone = { code: 'Z-01', ar: 'منطقة', en: '', temp: 'frozen', range: '', cap: -5, active: true } as const;

  test('a zone changes its class only while it is empty', () => {
    const { id } = move('in', 'dates', '2026-06-01', 'Z1', 1);
    expect(refusal(() => saveZone('Z1', zone))).toBe('The storage type cannot change while the zone holds goods');
    cancelStorageDoc(id);
    // Z1 may keep its own code Z-01, but a new zone with the same code is refused. The capacity of
    // −5 is stored as 0.
    saveZone('Z1', zone);
    expect(S.wmsZones[0]).toMatchObject({ temp: 'frozen', cap: 0 });
    expect(refusal(() => saveZone('', zone))).toBe('Code already used');
  });

  // Each row changes a copy of the dates item, which is saved as a new one. The copy keeps the
  // code BOX unless the row says otherwise, so the last row needs another code to reach the check
  // of the name.
  test.each([
    ['Arabic digits in the barcode', { barcode: '١٢٣' }, 'The barcode can only contain latin letters and digits'],
    ['a code that the client has', { ct: 'fish' }, 'Code already used for this client'],
    ['no name', { code: 'B', ar: '' }, 'Code and name are required'],
  ])('an item is refused: %s', (_, fields, reason) => {
    const [sku] = S.wmsSkus as [(typeof S.wmsSkus)[0]];
    expect(refusal(() => saveSku('', { ...sku, ...fields }))).toBe(reason);
  });

  test('an item with documents stays with its client', () => {
    move('in', 'dates', '2026-06-01', 'Z1', 1);
    const [sku] = S.wmsSkus as [(typeof S.wmsSkus)[0]];
    // Fish has a BOX too, so the code is changed along with the client. That leaves the posted
    // receipt as the reason for the refusal.
    expect(refusal(() => saveSku(sku.id, { ...sku, code: 'B', ct: 'fish' }))).toBe(
      'An item with receipts or dispatches cannot move to another client',
    );
  });
});
