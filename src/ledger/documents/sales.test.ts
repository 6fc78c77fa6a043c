/*
 * Runs drafts through saving, issuing, crediting and paying, and compares the resulting entries,
 * balances, states, refusals and tax codes with worked figures. Small helpers build a line, a
 * draft, an issued invoice, a draft credit note and a receipt, so a test reads as a chain of steps
 * on one shared set of books, `S`. The order of those steps matters: a draft saved before a lock,
 * a rate change or another note is meant to meet the changed books later.
 */
import { beforeEach, describe, expect, test } from 'vitest';
import { S } from '../../kernel/state.ts';
import { acc, entry, stockDoc } from '../lookups.ts';
import { docTotals, lineCalc } from '../posting/lines.ts';
import type { Sale, SaleLine } from '../records.ts';
import { checkBooks } from '../rules/check-books.ts';
import { postStockDoc } from '../stock/stock.ts';
import { ledgerOf, openCompany, refusal } from '../testing/testing.ts';
import { zatcaTLV } from '../vat/tax-qr.ts';
import { deleteSale, issueSale, newCreditNoteFrom, type SaleInput, saleBalance, saleState, saveSale } from './sales.ts';
import { cancelVoucher, postVoucher } from './vouchers.ts';

// Document numbers start from one again in each test, and a lock date or tax rate that one test
// sets directly in `S` doesn't reach the next.
beforeEach(() => {
  openCompany();
});

/**
 * One unit at 15% tax unless `more` says otherwise, so `price` is the net amount: `line(100)`
 * comes to 115.00.
 */
const line = (price: number, more: Partial<SaleLine> = {}): SaleLine => ({
  desc: 'Work',
  qty: 1,
  price,
  tax: 'S',
  acc: '4101',
  ...more,
});
/**
 * `more` is spread last, so it can replace the customer or the date. With an `id` it edits that
 * document instead of adding one.
 */
const draft = (lines: SaleLine[], more: Partial<SaleInput> = {}): Sale =>
  saveSale({ ct: 'cust', date: '2026-07-01', lines, ...more });
const issued = (...args: Parameters<typeof draft>): Sale => issueSale(draft(...args).id);
/**
 * Returns a draft, which leaves the invoice balance alone until it is issued. `price` is before
 * tax: 100 credits 115.00. It throws when nothing is left to credit on the invoice.
 */
const credit = (invoice: Sale, price: number): Sale => saveSale({ ...newCreditNoteFrom(invoice.id), lines: [line(price)] });
/**
 * `amt` includes tax and is allocated in full to the invoice, so nothing of it stays on the
 * customer's account.
 */
const receive = (invoice: Sale, amt: number) =>
  postVoucher({
    kind: 'rcpt',
    ct: 'cust',
    date: '2026-07-02',
    method: '1102',
    amount: amt,
    alloc: [{ doc: invoice.id, amt }],
  });
/**
 * Changes the settings in place. Without a tax of code `S` it would silently change nothing,
 * because the assignment then goes to a throwaway object.
 */
const setRate = (rate: number): void => {
  Object.assign(S.settings.taxes.find((tax) => tax.code === 'S') ?? {}, { rate });
};

// Each step is rounded before the next: 3 × 33.33 is 99.99, the discount of 9.999 becomes 10.00,
// and 15% of 89.99 becomes 13.50. Reverse charge tax of 150 stays out of the total. Three lines of
// 0.10 carry 0.02 tax each, so 0.06, where tax on their sum of 0.30 would be 0.05.
test('a line is counted step by step, and tax line by line', () => {
  expect([
    lineCalc(line(33.33, { qty: 3, disc: 10 })),
    lineCalc(line(1000, { tax: 'RC' })),
    docTotals({ lines: [line(0.1), line(0.1), line(0.1)] }),
  ]).toEqual([
    { gross: 99.99, disc: 10, net: 89.99, vat: 13.5, rcv: 0, total: 103.49 },
    { gross: 1000, disc: 0, net: 1000, vat: 0, rcv: 150, total: 1000 },
    { gross: 0.3, disc: 0, net: 0.3, vat: 0.06, rcv: 0, total: 0.36 },
  ]);
});

describe('issuing', () => {
  // Revenue lines with the same account, project and cost centre are merged: 100 and 20 on P1 give
  // 120.00. A line without a project takes P2 from the invoice, and the zero line posts nothing.
  // The net of 195.00 and its tax of 29.25 make 224.25.
  test('an invoice posts revenue by account, project and cost centre; its credit note the mirror', () => {
    const goods = { date: '2026-07-01', wh: 'WH-01', lines: [{ item: 'PIPE', qty: 1, cost: 1 }] };
    postStockDoc({ ...goods, kind: 'grn', ct: 'sup' });
    const delivery = postStockDoc({ ...goods, kind: 'dn', ct: 'cust' });
    const invoice = issued(
      [line(100, { proj: 'P1' }), line(50), line(25, { cc: 'C1' }), line(20, { proj: 'P1', acc: '' }), line(0)],
      {
        proj: 'P2',
        dn: delivery.id,
      },
    );
    expect(ledgerOf(invoice.je)).toEqual([
      'Dr Accounts receivable 224.25 · cust · P2',
      'Cr Consulting revenue 120.00 · P1',
      'Cr Consulting revenue 50.00 · P2',
      'Cr Consulting revenue 25.00 · P2 · C1',
      'Cr VAT output 29.25',
    ]);
    expect(entry(invoice.je)).toMatchObject({
      memo: 'Sales invoice INV-00001 · Customer',
      ref: 'INV-00001',
      src: { t: 'sale', id: invoice.id },
    });
    expect(stockDoc(delivery.id)?.invoiced).toBe(invoice.id);
    // The replaced line has no project of its own, so its revenue goes to P2, which the note
    // copied from the invoice, although the 100 was sold on P1.
    const note = issueSale(credit(invoice, 100).id);
    expect(ledgerOf(note.je)).toEqual([
      'Cr Accounts receivable 115.00 · cust · P2',
      'Dr Consulting revenue 100.00 · P2',
      'Dr VAT output 15.00',
    ]);
    expect([note.no, note.notes, entry(note.je)?.memo]).toEqual([
      'CN-00001',
      'Credit note for invoice INV-00001',
      'Credit note CN-00001 · Customer',
    ]);
    // Invoices and credit notes are numbered separately, but share the `icv` counter: two invoices
    // and one note make 3. The balance is 224.25 less the 115.00 credited.
    expect([issued([line(1)]).no, S.seq['icv'], saleBalance(invoice)]).toEqual(['INV-00002', 3, 109.25]);
  });

  test('goods without an account go to the revenue of their item', () => {
    expect(ledgerOf(issued([line(10, { acc: '', item: 'PIPE', tax: 'Z' })]).je)[1]).toBe('Cr Sales of goods 10.00');
  });
});

test('what is open on an invoice, and how it shows', () => {
  const invoice = issued([line(100)], { due: '2026-07-15' });
  // A function, so that each call reads the books anew. Today is the due date itself, which isn't
  // overdue yet; the day after is.
  const shown = () => [saleBalance(invoice), saleState(invoice), saleState(invoice, '2026-07-16')];
  expect(shown()).toEqual([115, 'open', 'overdue']);
  const part = receive(invoice, 15);
  expect(shown()).toEqual([100, 'partial', 'overdue']);
  cancelVoucher(part.id);
  // Saving the note changes nothing on the invoice. Its 115.00 counts from issuing on.
  const note = credit(invoice, 100);
  expect(shown()).toEqual([115, 'open', 'overdue']);
  issueSale(note.id);
  expect(shown()).toEqual([0, 'paid', 'paid']);
  const waiting = draft([line(1)]);
  expect([saleState(note), saleBalance(note), saleState(waiting)]).toEqual(['issued', 0, 'draft']);
  waiting.pending = 'request';
  expect(saleState(waiting)).toBe('pending');
});

test('refusals leave the books as they were', () => {
  // The order of this setup matters. `second` is saved while its invoice still has a balance, then
  // the full credit uses that up. `locked` is saved before its period is locked, so that issuing
  // is what gets refused.
  const invoice = issued([line(100)]);
  const open = issued([line(100)]);
  const tooMuch = credit(open, 100.1);
  const free = draft([line(0)]);
  const second = credit(invoice, 1);
  issueSale(credit(invoice, 100).id);
  const waiting = draft([line(1)]);
  waiting.pending = 'request';
  const locked = draft([line(1)], { date: '2026-06-30' });
  S.settings.lockDate = '2026-06-30';
  // The calls are wrapped in functions so that they run one by one inside `refusal`, after the
  // setup is complete.
  const cases: [string, () => unknown][] = [
    ['Choose a customer', () => draft([line(1)], { ct: 'x' })],
    ['The period is locked through 2026-06-30. Cannot post on 2026-06-30', () => draft([line(1)], { date: '2026-06-30' })],
    ['The period is locked through 2026-06-30. Cannot post on 2026-06-30', () => issueSale(locked.id)],
    ['Due date is before the invoice date', () => draft([line(1)], { due: '2026-06-30' })],
    ['Add at least one line', () => draft([])],
    ['Quantity must be greater than zero on line 2', () => draft([line(1), line(1, { qty: 0 })])],
    ['Price cannot be negative on line 1', () => draft([line(-1)])],
    ['Discount must be between 0 and 100', () => draft([line(1, { disc: 101 })])],
    ['Choose a valid account on line 1', () => draft([line(1, { acc: '41' })])],
    ['The original invoice is not valid', () => draft([line(1)], { kind: 'cn', orig: waiting.id })],
    ['The document is awaiting approval. Withdraw the request first', () => draft([line(1)], { id: waiting.id })],
    ['An issued document cannot be edited', () => draft([line(1)], { id: invoice.id })],
    ['Document is not a draft', () => issueSale(invoice.id)],
    ['Document total must be greater than zero', () => issueSale(free.id)],
    ['Credit note exceeds the invoice balance (0.00)', () => issueSale(second.id)],
    ['Credit note exceeds the invoice balance (115.00)', () => issueSale(tooMuch.id)],
    ['The document is awaiting approval', () => deleteSale(waiting.id)],
    ['Only drafts can be deleted. Issued documents are corrected with a credit note', () => deleteSale(invoice.id)],
    ['Choose an issued invoice', () => newCreditNoteFrom(second.id)],
    ['The invoice has no remaining balance', () => newCreditNoteFrom(invoice.id)],
  ];
  expect(cases.map(([, run]) => refusal(run))).toEqual(cases.map(([text]) => text));
});

// Today is 15 July in these tests, but a note with that date would be refused as earlier than its
// invoice, so it takes 1 August.
test('the credit note of an invoice dated ahead is not dated before it', () => {
  const ahead = issued([line(100)], { date: '2026-08-01' });
  expect(issueSale(saveSale(newCreditNoteFrom(ahead.id)).id).date).toBe('2026-08-01');
});

test('a delivery is on one invoice until that is credited in full', () => {
  const stock = { date: '2026-07-01', wh: 'WH-01', lines: [{ item: 'PIPE', qty: 1, cost: 5 }] };
  postStockDoc({ ...stock, kind: 'grn', ct: 'sup' });
  const delivery = postStockDoc({ ...stock, kind: 'dn', ct: 'cust' });
  // Saving doesn't check whose delivery it is, or whether it is already invoiced. Both checks come
  // with issuing.
  const theirs = draft([line(100)], { dn: delivery.id, ct: 'sup' });
  expect(refusal(() => issueSale(theirs.id))).toBe('DN-00001 belongs to another party');
  const first = issued([line(100)], { dn: delivery.id });
  const second = draft([line(100)], { dn: delivery.id });
  expect(refusal(() => issueSale(second.id))).toBe('Delivery DN-00001 is already invoiced or cancelled');
  // 46.00 of 115.00 is credited here, so the delivery stays taken. The next note brings the
  // remaining 69.00 and frees it for `second`.
  issueSale(credit(first, 40).id);
  expect(refusal(() => issueSale(second.id))).toBe('Delivery DN-00001 is already invoiced or cancelled');
  issueSale(credit(first, 60).id);
  expect([issueSale(second.id).id, checkBooks(S)]).toEqual([delivery.invoiced, []]);
});

// The invoice number is drawn before the entry is posted, so the refusal has to roll the counter
// back. The second attempt shows it: invoice, entry and `icv` all start at one.
test('an issue that the posting engine refuses takes no number', () => {
  const waiting = draft([line(100)]);
  const output = acc('2102') ?? {};
  Object.assign(output, { postable: false });
  expect(refusal(() => issueSale(waiting.id))).toBe('Cannot post to a header account: 2102 · VAT output');
  Object.assign(output, { postable: true });
  expect([issueSale(waiting.id).no, entry(waiting.je)?.no, waiting.icv]).toEqual(['INV-00001', 'JV-00001', 1]);
});

// Issuing keeps the rate on the lines, also on those in foreign currency. The issued invoice
// therefore stays at 115, while the draft and the document without kept rates follow the new 5% to
// 105.
test('a new tax rate leaves what was issued alone', () => {
  const fc = { cur: 'USD', rate: 3.75, lines: [{ tax: 'S' }, { tax: 'Z' }] };
  const invoice = issued([line(100)], { fc });
  const stored = issued([line(100)]);
  const waiting = draft([line(100)]);
  const code = zatcaTLV(invoice);
  // A document from before rates were kept counts as it always did.
  for (const line of stored.lines) {
    delete line.rate;
    delete line.rateTax;
  }
  setRate(5);
  expect([invoice, stored, waiting].map((one) => docTotals(one).total)).toEqual([115, 105, 105]);
  expect([saleBalance(invoice), zatcaTLV(invoice) === code, invoice.fc?.lines.map((line) => line.rate)]).toEqual([
    115,
    true,
    [15, 0],
  ]);
  // The note copies the kept 15% along with the lines. Once a copied line gets another tax code,
  // the kept rate no longer applies. At 5% the note would credit 105 and leave 10 open.
  const note = newCreditNoteFrom(invoice.id);
  const [copied] = note.lines;
  expect([docTotals(note).vat, docTotals({ lines: [{ ...(copied as SaleLine), tax: 'Z' }] }).vat]).toEqual([15, 0]);
  issueSale(saveSale(note).id);
  expect(saleState(invoice)).toBe('paid');
});

describe('the tax code of an invoice', () => {
  /** Tag, length in bytes and value of each record. */
  const read = (code: string): [number, number, string][] => {
    const bytes = Buffer.from(code, 'base64');
    // Node skips invalid characters when it decodes base64, so encoding the bytes again proves
    // that the code was well formed.
    expect(bytes.toString('base64')).toBe(code);
    const records: [number, number, string][] = [];
    // A record is one byte for the tag, one for the length and then the value, hence the step of
    // two plus the length. The length counts bytes, not letters.
    for (let at = 0; at < bytes.length; at += 2 + (bytes[at + 1] ?? 0)) {
      const length = bytes[at + 1] ?? 0;
      records.push([bytes[at] ?? 0, length, bytes.subarray(at + 2, at + 2 + length).toString('utf8')]);
    }
    return records;
  };

  test('names seller, VAT number, noon of the day, total and tax', () => {
    Object.assign(S.settings.company, { ar: '', en: 'Ten Letter', vat: '310000000000003' });
    const invoice = issued([line(100)], { date: '2026-03-01' });
    expect(read(zatcaTLV(invoice))).toEqual([
      [1, 10, 'Ten Letter'],
      [2, 15, '310000000000003'],
      [3, 20, '2026-03-01T12:00:00Z'],
      [4, 6, '115.00'],
      [5, 5, '15.00'],
    ]);
    // A credit note shows its total with a minus sign, but a tax of zero has none. Its date is
    // today's, not that of the invoice.
    const free = issued([line(1234.5, { tax: 'Z' })]);
    const note = issueSale(saveSale(newCreditNoteFrom(free.id)).id);
    expect(read(zatcaTLV(note)).map(([, , value]) => value)).toEqual([
      'Ten Letter',
      '310000000000003',
      '2026-07-15T12:00:00Z',
      '-1234.50',
      '0.00',
    ]);
  });

  test('has two decimals in a currency of three', () => {
    S.settings.currency = 'OMR';
    // `toFixed(2)` alone would give 1.00, since 1.005 is stored as slightly less.
    expect(read(zatcaTLV(issued([line(1.005, { tax: 'Z' })])))[3]).toEqual([4, 4, '1.01']);
    // Minus 0.004 rounds to zero and must not show as -0.00.
    const note = saveSale(newCreditNoteFrom(issued([line(0.004, { tax: 'Z' })]).id));
    expect(read(zatcaTLV(note))[3]).toEqual([4, 4, '0.00']);
  });

  // The letter ش takes two bytes in UTF-8. After the one byte of `a`, 127 of them fill 255
  // exactly. Without it they end at 254, because a 128th would be cut in half.
  test('cuts a name that is too long for its length byte at a whole letter', () => {
    S.settings.company.ar = `a${'ش'.repeat(200)}`;
    expect(read(zatcaTLV(draft([line(1)])))[0]).toEqual([1, 255, `a${'ش'.repeat(127)}`]);
    S.settings.company.ar = 'ش'.repeat(200);
    expect(read(zatcaTLV(draft([line(1)])))[0]).toEqual([1, 254, 'ش'.repeat(127)]);
  });
});
