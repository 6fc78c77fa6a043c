import { beforeEach, describe, expect, test } from 'vitest';
import { S } from '../../kernel/state.ts';
import { bal, contactBal } from '../balances/balances.ts';
import { accountOf, customerAccounts, owedInvoices } from '../balances/party-accounts.ts';
import { entry, role } from '../lookups.ts';
import { postDraft, reverseEntry, saveJournalDraft } from '../posting/posting.ts';
import type { Bill, JournalEntry, Sale, Voucher } from '../records.ts';
import { checkBooks } from '../rules/check-books.ts';
import { reconcile } from '../testing/reconcile.ts';
import { ledgerOf, openCompany, post, refusal, refusedAfter } from '../testing/testing.ts';
import { approveBill, billBalance, saveBill, voidBill } from './bills.ts';
import { foreignBalance } from './exchange.ts';
import { askedOf, creditsOf, leftOf, setAgainst, spread, takeBack } from './offsets.ts';
import { issueSale, newCreditNoteFrom, saleBalance, saleState, saveSale } from './sales.ts';
import { balanceOf, cancelVoucher, editVoucher, postVoucher } from './vouchers.ts';

beforeEach(() => {
  openCompany();
});

const invoice = (price: number, due: string): Sale =>
  issueSale(saveSale({ ct: 'cust', date: '2026-06-01', due, lines: [{ desc: 'x', qty: 1, price, tax: 'Z', acc: '4101' }] }).id);
const receipt = (amount: number, date = '2026-05-10'): Voucher =>
  postVoucher({ kind: 'rcpt', ct: 'cust', date, method: '1102', amount });
const owed = () => owedInvoices().map(([{ id }, amount]) => [id, amount]);

/** A balance of an earlier system, as the import posts it. */
function takenOver(party: string, account: string, amount: number, side: 'dr' | 'cr'): JournalEntry {
  const line = { proj: '', cc: '', note: '', dr: 0, cr: 0, ct: '' };
  const other = side === 'dr' ? 'cr' : 'dr';
  const lines = [
    { ...line, acc: account, ct: party, [side]: amount },
    { ...line, acc: S.accounts.find(({ role }) => role === 'opening')?.code ?? '', [other]: amount },
  ];
  return postDraft(saveJournalDraft({ date: '2026-01-01', ref: 'OLD', lines }).id);
}

test('what is asked for is the balance in the books: money on account pays what was due first', () => {
  receipt(2000);
  const [later, sooner] = [invoice(2100, '2026-07-20'), invoice(300, '2026-07-01')];
  const { balance, onAccount, documents } = accountOf('cust');
  expect([balance, onAccount, documents.map((each) => each.owed)]).toEqual([400, 2000, [400, 0]]);
  expect(owed()).toEqual([[later.id, 400]]);
  expect(customerAccounts().get('cust')).toEqual(accountOf('cust'));
  expect(saleState(sooner, undefined, undefined, 0)).toBe('covered');

  // Something that is owed without a document takes its part of what is on account.
  post('2026-06-02', '1102', '4101', 1);
  takenOver('cust', '1103', 500, 'dr');
  expect([accountOf('cust').onAccount, owed()]).toEqual([1500, [[later.id, 900]]]);
});

test('an advance in a locked month pays an invoice, until it is taken back or its receipt is cancelled', () => {
  const advance = receipt(2000);
  const sale = invoice(2100, '2026-07-01');
  S.settings.lockDate = '2026-06-30';
  const entries = S.entries.length;
  setAgainst('cust', [{ doc: sale.id, amt: 2000 }]);
  expect([saleBalance(sale), contactBal('cust'), S.entries.length, creditsOf('cust')]).toEqual([100, 100, entries, []]);
  expect([checkBooks(S), reconcile('2026-12-31'), reconcile('2026-06-15')]).toEqual([[], {}, {}]);

  takeBack(S.offsets[0]?.id ?? '');
  expect([saleBalance(sale), creditsOf('cust').map(({ no, amount }) => [no, amount])]).toEqual([2100, [[advance.no, 2000]]]);
  setAgainst('cust', [{ doc: sale.id, amt: 1500 }]);
  cancelVoucher(advance.id);
  expect([saleBalance(sale), contactBal('cust'), checkBooks(S)]).toEqual([2100, 2100, []]);
  expect(refusal(() => takeBack(S.offsets[1]?.id ?? ''))).toBe('This amount has already been taken back');
});

test('balances that were taken over pay invoices and bills like other advances', () => {
  const [credit, deposit] = [takenOver('cust', '1103', 800, 'cr'), takenOver('sup', '2101', 4500, 'dr')];
  const sale = invoice(500, '2026-07-01');
  const bill = approveBill(
    saveBill({ ct: 'sup', date: '2026-06-05', lines: [{ desc: 'x', qty: 1, price: 5000, tax: 'Z', acc: '5202' }] }).id,
  );
  setAgainst('cust', [{ doc: sale.id, amt: 500 }]);
  setAgainst('sup', [{ doc: bill.id, amt: 4500 }]);
  expect([saleBalance(sale), billBalance(bill), accountOf('cust').onAccount]).toEqual([0, 500, 300]);
  expect(creditsOf('cust').map(({ from, amount }) => [from, amount])).toEqual([[credit.id, 300]]);
  expect([checkBooks(S), reconcile('2026-12-31')]).toEqual([[], {}]);

  reverseEntry(deposit.id);
  expect([billBalance(bill), entry(deposit.id)?.reversedBy !== undefined, checkBooks(S)]).toEqual([5000, true, []]);
});

test('a cheque with a later date pays an invoice from that date on', () => {
  receipt(2000, '2026-07-25');
  const sale = invoice(2100, '2026-07-01');
  setAgainst('cust', [{ doc: sale.id, amt: 2000 }]);
  const openOn = (date: string) =>
    customerAccounts(date)
      .get('cust')
      ?.documents.map(({ balance }) => balance);
  expect([openOn('2026-07-24'), openOn('2026-07-25')]).toEqual([[2100], [100]]);
});

test('an amount on account pays only open documents of its party, and stays until it is taken back', () => {
  const advance = receipt(100);
  const sale = invoice(80, '2026-07-01');
  const bill = approveBill(
    saveBill({ ct: 'sup', date: '2026-06-05', lines: [{ desc: 'x', qty: 1, price: 50, tax: 'Z', acc: '5202' }] }).id,
  );
  const use = (doc: string, amt: number, ct = 'cust') => refusal(() => setAgainst(ct, [{ doc, amt }]));
  expect([use(sale.id, 101), use(sale.id, 81), use(bill.id, 10), use(bill.id, 10, 'sup')]).toEqual([
    'Only 100.00 is on account',
    'Only 80.00 is open on INV-00001',
    'Document does not belong to this party',
    'Only 0.00 is on account',
  ]);

  postVoucher({ kind: 'pay', ct: 'sup', date: '2026-05-01', method: '1102', amount: 50 });
  setAgainst('cust', [{ doc: sale.id, amt: 80 }]);
  setAgainst('sup', [{ doc: bill.id, amt: 50 }]);
  expect([
    refusal(() => editVoucher(advance.id, { ...advance, amount: 79 })),
    refusal(() => newCreditNoteFrom(sale.id)),
    refusal(() => voidBill(bill.id)),
  ]).toEqual([
    '80.00 of this voucher was set against documents after it was posted. Take it back there first',
    "The invoice has no remaining balance. To refund what is paid, first take back what was set against the invoice from the customer's account",
    'An amount on account was set against this bill. Take it back first',
  ]);
  expect(editVoucher(advance.id, { ...advance, amount: 80 }).amount).toBe(80);
});

test('two people at the same moment: the advance is used once, and not after it was cancelled', () => {
  const advance = receipt(100);
  const [one, other] = [invoice(80, '2026-07-01'), invoice(80, '2026-07-02')];
  const use =
    ({ id }: Sale, amt = 80) =>
    () =>
      setAgainst('cust', [{ doc: id, amt }]);
  expect(refusedAfter(use(one), use(other))).toEqual(['on account']);
  expect(refusedAfter(use(one, 50), use(other, 50))).toEqual([]);
  expect(refusedAfter(() => cancelVoucher(advance.id), use(one))).toEqual(['on account']);
  expect(refusedAfter(use(one), () => cancelVoucher(advance.id))).toEqual(['on account']);
});

describe('an advance in euros', () => {
  const past = [{ date: '2026-05-08', rate: 4.05 }];
  const line = { desc: 'x', qty: 1, tax: 'Z' };
  const fc = { cur: 'EUR', rate: 4.15, lines: [{ ...line, price: 10_000 }] };
  const euros = (ct: string): Sale | Bill => {
    const document = { ct, date: '2026-06-01', fc };
    return ct === 'sup'
      ? approveBill(saveBill({ ...document, lines: [{ ...line, price: 41_500, acc: '5202' }] }).id)
      : issueSale(saveSale({ ...document, lines: [{ ...line, price: 41_500, acc: '4101' }] }).id);
  };
  const advance = (ct: string, amount: number, date = '2026-05-10'): Voucher =>
    postVoucher({ kind: ct === 'sup' ? 'pay' : 'rcpt', ct, date, method: '1102', amount });
  const use = (ct: string): unknown => setAgainst(ct, spread(creditsOf(ct), accountOf(ct).documents));
  const inEuros = (document: Sale | Bill, balance: number): number =>
    foreignBalance(document as Sale & { fc: typeof fc }, balance);

  beforeEach(() => {
    S.settings.fx = { at: '2026-06-01', list: [{ code: 'EUR', ar: 'يورو', en: 'Euro', rate: 4.15, on: true, past }] };
  });

  test.each([
    ['cust', ['Dr Exchange gains and losses 1,000.00', 'Cr Accounts receivable 1,000.00 · cust']],
    ['sup', ['Cr Exchange gains and losses 1,000.00', 'Dr Accounts payable 1,000.00 · sup']],
  ])('pays as much as on its own day (%s), until it is taken back', (ct, lines) => {
    const paid = advance(ct, 40_500);
    const document = euros(ct);
    use(ct);
    expect([balanceOf(document), contactBal(ct), ledgerOf(S.offsets[0]?.je)]).toEqual([0, 0, lines]);
    takeBack(S.offsets[0]?.id ?? '');
    expect([balanceOf(document), bal(role('fx')), creditsOf(ct)[0]?.amount]).toEqual([41_500, 0, 40_500]);
    use(ct);
    cancelVoucher(paid.id);
    expect([balanceOf(document), bal(role('fx')), checkBooks(S), reconcile('2026-12-31')]).toEqual([41_500, 0, [], {}]);
  });

  test('leaves the rest of an invoice in euros, before and after it is used', () => {
    advance('cust', 12_150);
    const document = euros('cust');
    const asked = (): number => askedOf('cust', accountOf('cust')).balance;
    expect([inEuros(document, leftOf(document)), asked(), contactBal('cust')]).toEqual([7000, 29_050, 29_350]);
    use('cust');
    expect([inEuros(document, balanceOf(document)), asked(), contactBal('cust')]).toEqual([7000, 29_050, 29_050]);
  });

  test('is deducted wholly from what is asked for, also what is little beside the first invoice', () => {
    advance('cust', 42_525);
    const [first, second] = [euros('cust'), euros('cust')];
    expect([leftOf(first), leftOf(second), askedOf('cust', accountOf('cust')).balance]).toEqual([0, 39_475, 39_475]);
  });

  test('posts no difference without a rate near its day, unless it settles the whole invoice', () => {
    advance('cust', 40_500, '2026-02-10');
    const document = euros('cust');
    use('cust');
    expect([balanceOf(document), S.offsets[0]?.je]).toEqual([1000, undefined]);
    takeBack(S.offsets[0]?.id ?? '');
    setAgainst('cust', [{ doc: document.id, amt: 41_500 }], true);
    expect([balanceOf(document), contactBal('cust'), bal(role('fx')), checkBooks(S)]).toEqual([0, 0, 1000, []]);
  });
});
