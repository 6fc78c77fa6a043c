/*
 * Plays whole days through the till, the bank import and the ledger, and checks what the books
 * hold afterwards. Sales by card come in through `sell`, statement lines through `receive`, which
 * also stores a suggestion on them, and `approveConfident` or `bPost` then turns suggestions into
 * entries. They all work on the shared state `S`, so the order of the calls matters: suggestions
 * are not refreshed by themselves, and a test that sells, separates the card account or cancels
 * after an import has to match again. Many expected balances rest on a commission of 1%, so a
 * payment of 99 settles sales of 100 and leaves 1 as a charge.
 */
import { beforeAll, beforeEach, expect, test } from 'vitest';
import { setClock } from '../../kernel/clock.ts';
import { S } from '../../kernel/state.ts';
import { completed } from '../../kernel/steps.ts';
import { bal } from '../../ledger/balances/balances.ts';
import { issueSale, saveSale } from '../../ledger/documents/sales.ts';
import { cancelVoucher, postVoucher } from '../../ledger/documents/vouchers.ts';
import { acc, role } from '../../ledger/lookups.ts';
import { r2 } from '../../ledger/money.ts';
import type { Account } from '../../ledger/records.ts';
import { checkBooks } from '../../ledger/rules/check-books.ts';
import { openCompany } from '../../ledger/testing/testing.ts';
import { posSell } from '../../trading/till/till.ts';
import { openWithAdmin } from '../testing.ts';
import type { BankLine } from './bank.rules.ts';
import { addStatement, newLines } from './bank-import.ts';
import { storeSuggestions, suggestionsFor } from './bank-matching.ts';
import { approveConfident, bPost, install } from './bank-posting.ts';
import { bRecData } from './bank-reconciliation.ts';
import { draftOf, routingOf } from './bank-routing.ts';
import { saveRule } from './bank-saved-rules.ts';
import { hasCardsTwice, revenueTwice, separateCards } from './card-account.ts';
import { isCardPayment, isCreditCard } from './card-sales.ts';

/**
 * `receive` imports its lines for this account, and `receiveOn` takes another one for the tests
 * with a second bank.
 */
const BANK = '1102';

beforeAll(install);
beforeEach(() => {
  openWithAdmin([{ id: 'mada', kind: 'customer', code: 'C-002', ar: 'مدى للمقاولات', en: 'Mada Contracting' }]);
  // Vitest runs the returned function after each test. Without it, the day that the last `sell`
  // has set would leak into the next test.
  return () => setClock();
});

/** Sells by card on a day of July. */
function sellTo(ct: string, day: number, ...prices: number[]): void {
  setClock(() => Date.UTC(2026, 6, day, 9));
  for (const price of prices)
    posSell({ cart: [{ item: '', desc: 'x', qty: 1, price, disc: 0, tax: 'Z', acc: '4101' }], ct, pay: 'card', disc: 0 });
}
const sell = (day: number, ...prices: number[]): void => sellTo('', day, ...prices);

/**
 * Works through all lines, also those of earlier imports, as their stored suggestions may rest on
 * books that have changed since.
 */
const matchAgain = (): void => storeSuggestions(completed(suggestionsFor(S.bankLines)));

type Line = [day: number, desc: string, amt: number];

/**
 * The dates are built and cut in UTC, so the time zone of the machine can't move a line to the day
 * before.
 */
function receiveOn(account: string, ...lines: Line[]): void {
  const drafts = lines.map(([day, desc, amt]) => ({
    date: new Date(Date.UTC(2026, 6, day)).toISOString().slice(0, 10),
    desc,
    ref: '',
    amt,
  }));
  addStatement(newLines(account, drafts), { name: 'july.csv' });
  matchAgain();
}
const receive = (...lines: Line[]): void => receiveOn(BANK, ...lines);

/**
 * Gives the account of a suggestion, or else its customer, with the confidence. A line without a
 * suggestion shows as two undefined values.
 */
const proposals = () => S.bankLines.map(({ sug }) => [sug?.acc ?? sug?.ct, sug?.conf]);

// The amount is 5 in each case, so the text alone decides. The pairs lie close together: "POS"
// counts but "POSTAL" doesn't, and a credit card's sales count but its payment doesn't.
test.each<[text: string, isPaid: boolean]>([
  ['MADA POS 4711', true],
  ['KNET SETTLEMENT', true],
  ['تسوية نقاط البيع', true],
  ['مدفوعات الشبكة', true],
  ['إيداع شبكة', true],
  ['TERMINAL 4411 SETTLEMENT', true],
  ['POSTAL ORDER', false],
  ['POS REFUND', false],
  ['استرداد مشتريات نقاط البيع', false],
  ['CASH DEPOSIT CARD 4411', false],
  ['CREDIT CARD PAYMENT', false],
  ['CREDIT CARD SALES', true],
])('whether the bank pays card sales with "%s": %s', (desc, isPaid) => {
  expect(isCardPayment({ desc, amt: 5 } as BankLine)).toBe(isPaid);
});

test.each([
  ['بطاقة الراجحي الائتمانية', true],
  ['Credit card 4411', true],
  ['بنك الائتمان', false],
  ['تسهيلات ائتمانية', false],
  ['Credit card sales', false],
])('the account "%s" is a credit card: %s', (ar, isCard) => {
  // Opens other books than `beforeEach` did, with the bank account renamed. The English name is
  // emptied so that only the name from the table can decide.
  openCompany((d) => Object.assign(d.accounts.find(({ code }) => code === '1102') as Account, { ar, en: '' }));
  expect(isCreditCard('1102')).toBe(isCard);
});

test('card sales count once, although the bank pays later and keeps a commission', () => {
  // The payment of the first day was entered as revenue.
  sell(1, 100);
  sell(2, 300, 200);
  sell(3, 400);
  sell(4, 70, 30);
  receive([2, 'MADA POS', 99]);
  const [earlier] = S.bankLines as [BankLine];
  earlier.sug = { src: 'user', conf: 1, kind: 'revenue', acc: '4101' };
  bPost(earlier);
  saveRule(earlier, 'POS', { kind: 'revenue', acc: '4101' });
  const invoice = issueSale(
    saveSale({ ct: 'mada', date: '2026-07-01', lines: [{ desc: 'x', qty: 1, price: 80, tax: 'Z', acc: '4101' }] }).id,
  );
  expect(hasCardsTwice(BANK)).toBe(false);
  // 495 is 99% of the 500 sold on the 2nd, and 396 is 99% of the 400 from the 3rd. The 80 settles
  // the invoice, and Salma's 70 equals a single sale of the 4th.
  receive([3, 'MADA POS', 495], [4, 'TRANSFER MADA CONTRACTING', 80], [4, 'MADA POS', 396], [4, 'TRANSFER FROM SALMA', 70]);
  expect(hasCardsTwice(BANK)).toBe(true);

  // Someone has chosen revenue, but not posted it.
  Object.assign(S.bankLines[1] as BankLine, { sug: { src: 'user', conf: 1, kind: 'revenue', acc: '4101' } });
  // The stored suggestions are from before the card account existed, so matching has to follow
  // this call, not come before it.
  separateCards(BANK);
  matchAgain();
  const cards = role('card_clear');
  // 1,100 was sold, but only 1000 moves: the 100 of the first day stays, as its payment has
  // already been entered as revenue.
  expect([hasCardsTwice(BANK), bal(cards), S.settings.pos?.card]).toEqual([false, 1000, cards]);
  expect(proposals().slice(1)).toEqual([
    [cards, 0.9],
    ['mada', 0.9],
    [cards, 0.9],
    // The cashier has taken a transfer for a card payment.
    [cards, 0.75],
  ]);
  expect(completed(approveConfident(BANK))).toMatchObject({ posted: 3, refused: [] });
  bPost(S.bankLines.at(-1) as BankLine);
  // The lines take 500, 400 and 70 from the 1000, which leaves 30. The charges are 5 for the
  // payment of 495 and 4 for that of 396.
  expect([bal(cards), bal(role('bank_chg')), bal(role('ar')), invoice.status]).toEqual([30, 9, 0, 'issued']);
  expect(bRecData(BANK)).toMatchObject({ deposits: [], cheques: [] });

  // What the till has not sold is not taken from there.
  receive([5, 'MADA POS', 29.7], [6, 'MADA POS', 55], [6, 'CASH DEPOSIT', 30]);
  // 29.7 is 99% of the 30 that are left. After it the account has nothing for the 55, which
  // therefore falls to the saved rule for revenue.
  expect(proposals().slice(-3)).toEqual([
    [cards, 0.9],
    ['4101', 0.92],
    // The rule is for "POS", and a sale for 30 was paid by card.
    [undefined, undefined],
  ]);
  expect(checkBooks(S)).toEqual([]);
});

test('what comes from a wallet is for one sale each, unlike a payment that equals a sale by chance', () => {
  separateCards(BANK);
  sell(1, 100, 100, 5);
  sell(2, 300, 6, 7, 198);
  sell(3, 200, 200, 8);
  receive([1, 'BENEFITPAY 11', 5], [2, 'BENEFITPAY 12', 6], [2, 'BENEFITPAY 13', 7], [3, 'BENEFITPAY 14', 8]);
  const [wallet] = S.bankLines as [BankLine];
  // The dialog changes nothing else.
  wallet.sug = routingOf(wallet, draftOf(wallet));
  // The 198 is 99% of the two sales of the 1st, but also equals a sale of the 2nd. The other two
  // KNET lines equal no sale, so the text isn't taken for that of a wallet. 493.02 is 99% of 300
  // and 198.
  receive([2, 'KNET 1', 198], [3, 'KNET 2', 493.02], [4, 'KNET 3', 396]);
  expect(completed(approveConfident(BANK))).toMatchObject({ posted: 7, refused: [] });
  // The four wallet payments come in full. The charges are 2, 4.98 and 4 from the KNET lines.
  expect([bal(role('card_clear')), bal(role('bank_chg'))]).toEqual([0, 10.98]);
});

test('what the bank pays for sales from before the till was used is not taken from later ones', () => {
  separateCards(BANK);
  sell(4, 100);
  sell(5, 200);
  receive([2, 'MADA POS', 50], [4, 'MADA POS', 120], [5, 'MADA POS', 99], [6, 'MADA POS', 198]);
  // The account holds 300, so the 120 could be covered. Taking it would leave 180, too little for
  // the 200 that the last payment stands for.
  expect(proposals().map(([, conf]) => conf)).toEqual([undefined, undefined, 0.9, 0.9]);
});

test('a bank that pays any day in full charges its commission apart', () => {
  sell(1, 500);
  sell(2, 100, 100);
  sell(3, 300, 10);
  receive([2, 'KNET', 500], [3, 'KNET', 200], [4, 'KNET', 308]);
  separateCards(BANK);
  matchAgain();
  completed(approveConfident(BANK));
  // The first two days came in full, so the 2 missing from the 310 of the 3rd aren't taken for a
  // commission. They stay on the card account.
  expect([bal(role('card_clear')), bal(role('bank_chg'))]).toEqual([2, 0]);
});

test('the bank takes what a customer got back off its next payment', () => {
  separateCards(BANK);
  sell(1, 300, 100);
  sell(2, 200);
  // This is the sale for 100. The clock still stands on the 2nd, so the next payment is 99% of 200
  // less 100.
  cancelVoucher(S.vouchers[1]?.id ?? '');
  receive([2, 'MADA POS', 396], [3, 'MADA POS', 99]);
  completed(approveConfident(BANK));
  expect([bal(role('card_clear')), bal(role('bank_chg'))]).toEqual([0, 5]);
});

test('money back on a card may have a line of its own', () => {
  separateCards(BANK);
  sell(1, 300, 100);
  sell(2, 200);
  sell(3, 80);
  cancelVoucher(S.vouchers[1]?.id ?? '');
  receive([2, 'MADA POS', 396], [3, 'MADA POS', 198], [4, 'MADA POS', 79.2], [4, 'POS REFUND', -100]);
  const cards = role('card_clear');
  expect(proposals()).toEqual([
    [cards, 0.9],
    [cards, 0.9],
    [cards, 0.9],
    [cards, 0.75],
  ]);
  completed(approveConfident(BANK));
  bPost(S.bankLines.at(-1) as BankLine);
  // The payments take 680 from an account that holds 580 after the cancellation, and the refund
  // line brings back the missing 100. The charges are 4, 2 and 0.8.
  expect([bal(cards), bal(role('bank_chg')), bal(BANK)]).toEqual([0, 6.8, 573.2]);
});

test('a payment company is known by what it pays, also to another bank than the till knows', () => {
  const second = '1190';
  // The copy gets no role, so that it doesn't share one with the account it is made from.
  S.accounts.push({ ...(S.accounts.find(({ code }) => code === BANK) as Account), code: second, role: null });
  sell(1, 100, 200);
  sell(2, 50);
  sell(3, 400);
  sell(4, 70);
  // The number after the name differs from line to line, so the payer has to be recognised without
  // it. Omar's 60 fits no sale and must stay without a suggestion.
  receiveOn(second, [2, 'FROM LUMINA 7731', 297], [3, 'FROM LUMINA 80', 49.5], [4, 'FROM LUMINA 9', 396], [4, 'FROM OMAR', 60]);
  expect([hasCardsTwice(BANK), hasCardsTwice(second)]).toEqual([false, true]);
  separateCards(second);
  matchAgain();
  const cards = role('card_clear');
  expect(proposals()).toEqual([
    [cards, 0.9],
    [cards, 0.9],
    [cards, 0.9],
    [undefined, undefined],
  ]);
  completed(approveConfident(second));
  // 820 was sold and 750 of it is paid, so the 70 of the last day remains. The charges are 3, 0.5
  // and 4.
  expect([BANK, second, cards, role('bank_chg')].map((account) => bal(account))).toEqual([0, 742.5, 70, 7.5]);
});

test.each([
  [60, 0.9],
  [120, undefined],
])('after a break of %d days, a payment company is known: %s', (days, conf) => {
  const second = days + 4;
  separateCards(BANK);
  for (const day of [1, 2, 3, second]) sell(day, 100 * day);
  receive([2, 'FROM LUMINA 1', 99], [3, 'FROM LUMINA 2', 198], [4, 'FROM LUMINA 3', 297]);
  completed(approveConfident(BANK));
  // The line before this one is from day 4, so the gap between payments is 61 or 121 days. The
  // amount is again 99% of the day's sale, which leaves only the gap to make the difference.
  receive([second + 1, 'FROM LUMINA 4', 99 * second]);
  expect(S.bankLines.at(-1)?.sug?.conf).toBe(conf);
});

test('a payment company that pays foreign cards later is known by the total, unlike a customer who pays as much', () => {
  const lines: Line[] = [];
  for (let day = 1; day < 15; day++) {
    // The remainders give amounts that vary but are the same in each run. Day 1 sells 203 and 57,
    // paid as 200.97 on day 2 and 55.29 on day 4. From day 4 on, payments for two different days
    // of sales arrive together, so a single day proves nothing.
    const [local, foreign] = [150 + ((day * 53) % 170), 20 + ((day * 37) % 90)];
    sell(day, local, foreign);
    lines.push([day + 1, `FROM LUMINA ${day}`, r2(local * 0.99)], [day + 3, `FROM LUMINA ${day}`, r2(foreign * 0.97)]);
    if (day % 3 === 0) lines.push([day, `FROM OMAR ${day}`, 800]);
  }
  receive(...lines);
  expect(hasCardsTwice(BANK)).toBe(true);
  separateCards(BANK);
  matchAgain();
  const paid = S.bankLines.filter(({ sug }) => sug?.acc === role('card_clear'));
  expect([paid.length, paid.every(({ desc }) => desc.includes('LUMINA'))]).toEqual([28, true]);
});

test('a payment may also be for an invoice that was paid by card', () => {
  separateCards(BANK);
  const cards = role('card_clear');
  const balances = (): number[] => [cards, role('bank_chg'), BANK].map((account) => bal(account));
  sell(1, 100);
  sell(2, 200);
  sell(3, 300);
  const receipt = { kind: 'rcpt', date: '2026-07-03', ct: 'mada', amount: 50 } as const;
  const { id, no } = postVoucher({ ...receipt, method: BANK });
  sell(4, 400);
  // 346.5 is 99% of the 300 sold on the 3rd and the receipt for 50, which together leave a
  // commission of 3.5.
  receive([2, 'MADA POS', 99], [3, 'MADA POS', 198], [4, 'MADA POS', 346.5], [5, 'MADA POS', 396]);
  const line = S.bankLines[2] as BankLine;
  expect(proposals().map(([, conf]) => conf)).toEqual([0.9, 0.9, 0.7, 0.9]);
  expect(line.sug?.whyEn).toContain(`invoices that were paid by card: ${no}`);
  completed(approveConfident(BANK));
  // The dialog changes nothing else.
  line.sug = routingOf(line, draftOf(line));
  bPost(line);
  expect([balances(), bRecData(BANK).deposits]).toEqual([[0, 10.5, 1039.5], []]);

  // Without the receipt, the line is open again, and nothing of it stays in the books.
  cancelVoucher(id, receipt.date);
  // The 3.5 of commission stays entered, so the card account has 296.5 of the 300 again. That is
  // why the next suggestion speaks of 50.00 too much, not 46.50.
  expect([line.status, balances()]).toEqual(['open', [296.5, 10.5, 693]]);
  matchAgain();
  expect(line.sug?.whyEn).toMatch(/^50.00 more .* choose “Card payments on their way” in that receipt$/);
  postVoucher({ ...receipt, method: cards });
  matchAgain();
  expect(completed(approveConfident(BANK))).toMatchObject({ posted: 1 });
  expect([balances(), checkBooks(S)]).toEqual([[0, 10.5, 1039.5], []]);
});

// Neither receipt is enough alone, but both come to 500. What remains for sales is -10 or 0, so
// the payment is matched with the receipts only and the sale for 100 stays on the card account.
test.each([490, 500])('a payment of %d may be only for an invoice, while an older sale waits', (amount) => {
  separateCards(BANK);
  sell(1, 100);
  for (const part of [300, 200]) postVoucher({ kind: 'rcpt', date: '2026-07-14', ct: 'mada', amount: part, method: BANK });
  receive([15, 'MADA POS', amount]);
  bPost(S.bankLines[0] as BankLine);
  const balances = [role('card_clear'), role('bank_chg'), BANK].map((account) => bal(account));
  expect([balances, bRecData(BANK).deposits, checkBooks(S)]).toEqual([[100, 500 - amount, amount], [], []]);
});

test('a company for instalments pays the sales in its name, and keeps more than the bank', () => {
  S.contacts.push({ id: 'later', kind: 'customer', code: 'C-003', ar: 'ادفع لاحقا', en: 'Paid Later' });
  separateCards(BANK);
  sell(1, 100);
  sellTo('later', 1, 300);
  sell(2, 200);
  sellTo('later', 2, 200);
  // 470 pays the 300 and 200 in the company's name and keeps 30, or 6%. One payment is enough
  // here, as the sales carry its name.
  receive([2, 'MADA POS', 99], [3, 'MADA POS', 198], [4, 'PAID LATER PAYOUT 77', 470]);
  const cards = role('card_clear');
  expect(proposals()).toEqual([
    [cards, 0.9],
    [cards, 0.9],
    [cards, 0.75],
  ]);
  completed(approveConfident(BANK));
  const line = S.bankLines[2] as BankLine;
  line.sug = routingOf(line, draftOf(line));
  saveRule(line, 'paid later', line.sug);
  // The saved rule drops the contact and keeps the card account.
  expect(S.bankRules).toMatchObject([{ kind: 'transfer', ct: '', acc: cards }]);
  bPost(line);
  expect([cards, role('bank_chg'), role('ar')].map((account) => bal(account))).toEqual([0, 33, 0]);
});

test('payments for card sales that the bank leaves out are recognised, also one that was entered as revenue', () => {
  separateCards(BANK);
  // The bank pays neither the 300 of the 1st nor the 500 of the 3rd. Lumina pays 94% of each, and
  // the cash deposits have the same days and amounts, so only the text tells them apart.
  for (const [at, prices] of [[100, 300], [200], [400, 500], [100], [100], [100], [100]].entries()) sell(at + 1, ...prices);
  const paid = [99, 198, 396, 99, 99, 99, 99].map((amt, at): Line => [at + 2, 'MADA POS', amt]);
  // Cash that comes to these sales by chance is no payment for them.
  receive(...paid, [3, 'CASH DEPOSIT 51', 282], [5, 'CASH DEPOSIT 52', 470], [3, 'LUMINA 7731', 282], [5, 'LUMINA 80', 470]);
  const cards = role('card_clear');
  expect(proposals().slice(-4)).toEqual([
    [undefined, undefined],
    [undefined, undefined],
    [cards, 0.75],
    [cards, 0.75],
  ]);
  completed(approveConfident(BANK));
  const [first, second] = S.bankLines.slice(-2) as [BankLine, BankLine];
  const found = first.sug;
  first.sug = { src: 'user', conf: 1, kind: 'revenue', acc: '4101' };
  // The second payment goes to the card account, which leaves the first as the only one entered as
  // revenue.
  for (const line of [first, second]) bPost(line);
  const [receipt, ...others] = revenueTwice(BANK);
  expect([receipt?.amount, others]).toEqual([282, []]);

  cancelVoucher(receipt?.id ?? '');
  first.sug = found;
  bPost(first);
  // The bank has kept 11 of 1,100, and Lumina 18 of 300 and 30 of 500.
  expect([bal(cards), bal(role('bank_chg'))]).toEqual([0, 59]);
});

test('payments for card sales that were entered as revenue are named until they are cancelled', () => {
  sell(1, 100);
  sell(2, 200);
  sell(3, 300);
  receive([2, 'MADA POS', 99], [3, 'MADA POS', 198], [4, 'MADA POS', 297]);
  for (const line of S.bankLines) {
    line.sug = { src: 'user', conf: 1, kind: 'revenue', acc: '4101' };
    bPost(line);
  }
  const receipts = revenueTwice(BANK);
  expect(receipts.map(({ amount }) => amount)).toEqual([99, 198, 297]);

  for (const { id } of [...receipts]) cancelVoucher(id);
  expect([revenueTwice(BANK), hasCardsTwice(BANK)]).toEqual([[], true]);
  separateCards(BANK);
  matchAgain();
  completed(approveConfident(BANK));
  // Revenue is the 600 of the till alone, and the bank has 594 after a commission of 6.
  expect([bal(role('card_clear')), bal(BANK), bal('4101')]).toEqual([0, 594, 600]);
});

test.each([
  ['AMBERPAY', 'INCOMING AMBERPAY CO', [40, 60]],
  ['nobody', 'INCOMING TRANSFER', []],
  ['only the kind of payment, as for shops without a till', 'POS SETTLEMENT', []],
])('payments of the terminal of a second bank that name %s', (_, text, expected) => {
  const second = '1190';
  S.accounts.push({ ...(acc(BANK) as Account), code: second, role: null });
  for (let day = 1; day < 5; day++) sell(day, 100);
  separateCards(BANK);
  // None of these amounts is near the 100 sold on each day, so only a shared name can connect the
  // lines.
  receiveOn(second, [2, `${text} 4411`, 40], [3, `${text} 5277`, 60], [4, `${text} 9034`, 50]);
  const post = (line: BankLine | undefined, kind: string, account: string): void => {
    if (line) bPost(Object.assign(line, { sug: { src: 'user', conf: 1, kind, acc: account } }));
  };
  const [first, next, last] = S.bankLines;
  for (const line of [first, next]) post(line, 'revenue', '4101');
  expect(revenueTwice(second)).toEqual([]);
  // Until now nothing tied this payer to card sales. Once a line of it is posted to their account,
  // its earlier revenue is named too, if the text has more than general words.
  post(last, 'transfer', role('card_clear'));
  expect(revenueTwice(second).map(({ amount }) => amount)).toEqual(expected);
});
