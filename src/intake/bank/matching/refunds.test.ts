/*
 * Follows money that goes back to customers or comes back from suppliers, from the imported line
 * to its suggestion, its posting and the balance of the party. Every test starts with a customer
 * and a supplier who each have a credit of 500, which the tests then use up, leave alone or
 * outweigh with a bill. Invoices, credit notes and cancelled receipts have to be in the books
 * before the line of the refund is imported, since its suggestion is made from them. The books and
 * the bank reconciliation are checked at the end of the longer paths.
 */
import { beforeAll, beforeEach, expect, test } from 'vitest';
import { seedOf } from '../../../documents/vouchers/voucher-editor.ts';
import { S } from '../../../kernel/state.ts';
import { completed } from '../../../kernel/steps.ts';
import { contactBal } from '../../../ledger/balances/balances.ts';
import { approveBill, saveBill } from '../../../ledger/documents/bills.ts';
import { issueSale, newCreditNoteFrom, saveSale } from '../../../ledger/documents/sales.ts';
import { cancelVoucher, postVoucher } from '../../../ledger/documents/vouchers.ts';
import { checkBooks } from '../../../ledger/rules/check-books.ts';
import { as } from '../../../ledger/testing/testing.ts';
import { approveRequest, rejectRequest } from '../../../tenancy/approvals/approvals.ts';
import { openWithAdmin } from '../../testing.ts';
import type { BankLine } from '../bank.rules.ts';
import { addStatement, newLines } from '../bank-import.ts';
import { storeSuggestions, suggestionsFor } from '../bank-matching.ts';
import { bPost, install } from '../bank-posting.ts';
import { bRecData } from '../bank-reconciliation.ts';
import { draftOf, routingOf } from '../bank-routing.ts';

const BANK = '1102';

beforeAll(install);
beforeEach(() => {
  openWithAdmin(
    [
      { id: 'smile', kind: 'customer', code: 'C-2', ar: '', en: 'East Smile Clinics' },
      { id: 'steel', kind: 'supplier', code: 'S-2', ar: '', en: 'Old Harbour Steel' },
    ],
    ['cfo'],
  );
  // Neither voucher names a document, so the whole 500 stays on the account of its party as a
  // credit, which shows as a balance of -500.
  for (const [kind, ct] of [
    ['rcpt', 'smile'],
    ['pay', 'steel'],
  ] as const)
    postVoucher({ kind, date: '2026-07-01', method: BANK, amount: 500, ct });
});

/**
 * Suggestions are made again for all lines in the state, so an earlier line can get another one
 * when a later line is imported.
 */
function imported(amt: number, desc: string, date = '2026-07-20'): BankLine {
  addStatement(newLines(BANK, [{ date, desc, ref: '', amt }]), { name: 'x' });
  storeSuggestions(completed(suggestionsFor(S.bankLines)));
  return S.bankLines.at(-1) as BankLine;
}

// A credit of 500 covers 300 but not 600. The purchase of 30 would be covered too, but what is
// bought at a customer's shop is not a refund.
test.each<[amount: number, text: string, party: string, kind: string | undefined]>([
  [-300, 'TRF TO EAST SMILE CLINICS', 'smile', 'refund'],
  [300, 'TRF FROM OLD HARBOUR STEEL', 'steel', 'refund'],
  [-600, 'TRF TO EAST SMILE CLINICS', 'smile', undefined],
  [-30, 'POS PURCHASE EAST SMILE CLINICS', 'smile', undefined],
])('%d, "%s": what goes back to %s is on its account', (amount, text, party, kind) => {
  const line = imported(amount, text);
  expect(line.sug?.kind).toBe(kind);
  if (!kind) return;
  // As the dialog stores what it has opened with.
  line.sug = routingOf(line, draftOf(line));
  bPost(line);
  // For both parties, the refund takes 300 from the credit: -500 becomes -200.
  expect([line.status, contactBal(party), checkBooks(S)]).toEqual(['done', -200, []]);
});

/** Credits 510 of an invoice of 660 that was paid, as its page says: the receipt is cancelled, and the rest received again. */
function creditPaid(method: string, cancelledOn: string, isLate: boolean): void {
  // A function, so that the same line can arrive before the receipt is cancelled or after
  // everything else.
  const arrived = () => imported(660, 'TRF FROM NOVA PALM DECOR', '2026-07-03');
  const sold = { desc: 'x', qty: 1, price: 660, disc: 0, tax: 'Z', acc: '4101' };
  const { id } = issueSale(saveSale({ ct: 'nova', date: '2026-07-01', lines: [sold] }).id);
  const receive = (date: string, amount: number, account = method) =>
    postVoucher({ kind: 'rcpt', date, method: account, amount, ct: 'nova', alloc: [{ doc: id, amt: amount }] });
  const paid = receive('2026-07-03', 660);
  // The line has to be posted while the receipt still stands, so that it is matched with the
  // receipt and not entered as new money.
  if (method === BANK && !isLate) bPost(arrived());
  cancelVoucher(paid.id, cancelledOn);
  issueSale(saveSale({ ...newCreditNoteFrom(id), date: '2026-07-18', lines: [{ ...sold, price: 510 }] }).id);
  const button = { dataset: { k: 'rcpt', ct: 'nova', doc: id } as DOMStringMap } as HTMLElement;
  // The credit note leaves 660 - 510 = 150 of the invoice. A bank receipt cancelled on its own
  // date is the exception: its line is open again and will enter the whole 660, so nothing is
  // received here. Dates of this form compare as text in the order of time.
  if (method !== BANK || cancelledOn > paid.date) receive('2026-07-18', 150, seedOf(button).method);
  if (isLate) arrived();
}

// On the bank, the cancelled receipt and the new one come to -660 + 150 = -510, just the amount of
// the line, so it is matched. When the customer paid into 1101, that account has gone down by the
// 510 instead, and a transfer from the bank makes up for it.
test.each<[method: string, cancelledOn: string, kind: string, isLate?: boolean]>([
  [BANK, '2026-07-18', 'match'],
  // The whole statement comes after the refund.
  [BANK, '2026-07-18', 'match', true],
  ['1101', '2026-07-18', 'transfer'],
  ['1101', '2026-07-03', 'transfer'],
  // The line of the receipt is open again, and enters the money.
  [BANK, '2026-07-03', 'refund'],
])(
  'what was paid on %s and goes back after its receipt was cancelled on %s is a %s',
  (method, cancelledOn, kind, isLate = false) => {
    S.contacts.push({ id: 'nova', kind: 'customer', code: 'C-3', ar: '', en: 'Nova Palm Decor' });
    creditPaid(method, cancelledOn, isLate);
    const line = imported(-510, 'TRF TO NOVA PALM DECOR');
    expect(line.sug?.kind).toBe(kind);
    // The list is made before anything is posted, so a status that changes on the way does not
    // skip a line. It may hold the line of 660 as well as the refund.
    for (const open of S.bankLines.filter(({ status }) => status === 'open')) {
      open.sug = routingOf(open, draftOf(open));
      bPost(open);
    }
    // Whatever the path, the customer owes nothing and none of its entries still waits for a line
    // of the bank.
    const { deposits, cheques } = bRecData(BANK, '2026-07-31');
    const ofNova = [...deposits, ...cheques].filter(({ entry }) => entry.lines.some(({ ct }) => ct === 'nova'));
    expect([contactBal('nova'), ofNova, checkBooks(S)]).toEqual([0, [], []]);
  },
);

// The bill of 900 outweighs the 500 paid before, so no credit explains the money. A part of the
// bill, 800, needs a word for a refund in the text, while the full 900 does not.
test('what a supplier pays without a credit is a refund when the text says so, or for a whole bill', () => {
  const lines = [{ desc: 'x', qty: 1, price: 900, disc: 0, tax: 'Z', acc: '5209' }];
  approveBill(saveBill({ ct: 'steel', date: '2026-07-02', supRef: '1', lines }).id);
  const kindOf = (amount: number, text: string) => imported(amount, text).sug?.kind;
  expect(kindOf(800, 'PAYOUT OLD HARBOUR STEEL')).toBe(undefined);
  expect(kindOf(800, 'REFUND OLD HARBOUR STEEL')).toBe('refund');
  expect(kindOf(900, 'TRF FROM OLD HARBOUR STEEL')).toBe('refund');
});

// The 500 of 3 July stands last in the list but has to count first. It covers one refund of 300,
// and the 200 that are left are too little for the other.
test('what a new customer gets back may have come on the same statement, also when the last lines come first', () => {
  S.contacts.push({ id: 'nova', kind: 'customer', code: 'C-3', ar: '', en: 'Nova Palm Decor' });
  const lines = newLines(BANK, [
    { date: '2026-07-20', desc: 'TRF TO NOVA PALM DECOR', ref: '', amt: -300 },
    { date: '2026-07-21', desc: 'TRF TO NOVA PALM DECOR', ref: '', amt: -300 },
    { date: '2026-07-03', desc: 'TRF FROM NOVA PALM DECOR', ref: '', amt: 500 },
  ]);
  const kinds = [...completed(suggestionsFor(lines)).entries()].map(([id, sug]) => [id, sug?.kind]);
  expect(Object.fromEntries(kinds)).toEqual({
    [lines[0]?.id ?? '']: 'refund',
    [lines[1]?.id ?? '']: undefined,
    [lines[2]?.id ?? '']: 'customer_receipt',
  });
});

test('a refund waits for its approval', () => {
  S.approvalRules = [{ id: 'jv', type: 'jv', enabled: true, min: 0, roles: ['cfo'] }] as never;
  for (const decide of [rejectRequest, approveRequest]) {
    as('admin');
    // The second round finds the line that the rejection has opened again, with its suggestion
    // still on it.
    const line = S.bankLines[0] ?? imported(-300, 'TRF TO EAST SMILE CLINICS');
    bPost(line);
    expect(line.status).toBe('pending');
    as('cfo');
    decide(S.requests.at(-1)?.id ?? '', 'x');
    expect([line.status, contactBal('smile')]).toEqual(decide === approveRequest ? ['done', -200] : ['open', -500]);
  }
  // The rejected request must not leave a draft entry behind.
  expect([checkBooks(S), S.entries.filter(({ status }) => status === 'draft')]).toEqual([[], []]);
});

test('a refund to a customer is no payment to a supplier who is owed as much', () => {
  const lines = [{ desc: 'x', qty: 1, price: 300, disc: 0, tax: 'Z', acc: '5209' }];
  approveBill(saveBill({ ct: 'sup', date: '2026-07-02', lines }).id);
  // The name decides before the amount: the customer has a credit of 500, although a supplier is
  // owed exactly 300. Without a name, as in the next line, the amount leads to the supplier's
  // bill.
  expect(imported(-300, 'TRF TO EAST SMILE CLINICS').sug).toMatchObject({ kind: 'refund', ct: 'smile' });
  expect(imported(-300, 'TRF 88123').sug).toMatchObject({ kind: 'supplier_payment', ct: 'sup' });
});
