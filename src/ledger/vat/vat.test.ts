/*
 * Checks what VAT returns, settlements and open periods make of the postings in a company's books.
 * Sales and bills are saved as drafts and then issued or approved, while entries by hand go
 * straight to the ledger; the expectations read the same books back as boxes, ledger lines and
 * amounts owed. All of it works on the shared state S, which some tests also change directly. The
 * order of calls matters as much as the dates, because something posted after a settlement but
 * dated before it belongs to a later return. Positive amounts are owed by the company and negative
 * ones are refunds.
 */
import { beforeEach, expect, test } from 'vitest';
import { setClock } from '../../kernel/clock.ts';
import { S } from '../../kernel/state.ts';
import { addAsset } from '../assets/assets.ts';
import { bal } from '../balances/balances.ts';
import { ctyApply } from '../countries.ts';
import { approveBill, saveBill, voidBill } from '../documents/bills.ts';
import { issueSale, newCreditNoteFrom, saveSale } from '../documents/sales.ts';
import { postVoucher } from '../documents/vouchers.ts';
import { entry } from '../lookups.ts';
import { normLines, postDraft, postEntry, reverseEntry, saveJournalDraft } from '../posting/posting.ts';
import type { Account, Bill, JournalEntry, Sale, VatCycle, VatSettlement } from '../records.ts';
import { reconcile } from '../testing/reconcile.ts';
import { ledgerOf, openCompany, post, refusal, TODAY } from '../testing/testing.ts';
import { settleVat, vatReturn } from './vat.ts';
import { changeVatCycle, firstReturns } from './vat-cycle-change.ts';
import { vatCycles } from './vat-cycles.ts';
import {
  bookedPeriods,
  changeSince,
  isVatPaid,
  movedPeriods,
  openPeriods,
  periodsDue,
  settlementWith,
  vatByHand,
  vatOwed,
  vatPeriodOn,
  vatPeriods,
  vatReturnDue,
  vatStillOwed,
} from './vat-periods.ts';

// Tests change settings, accounts and posted entries in S directly, and one expects the number
// VAT-00001, so none may start with the books that another has left.
beforeEach(() => {
  openCompany();
});

/**
 * Both days belong to the quarter. The tuples are constant so that they can be spread into the two
 * parameters of vatReturn and settleVat.
 */
const Q1 = ['2026-01-01', '2026-03-31'] as const;
const Q2 = ['2026-04-01', '2026-06-30'] as const;

/**
 * Maps a tax code to a net price, one line for each code with quantity 1, so the price is also the
 * net amount of the line. Tax comes on top: { S: 1000 } gives 150 of VAT at the rate of 15% that
 * these tests start with.
 */
const lines = (acc: string, nets: Record<string, number>) =>
  Object.entries(nets).map(([tax, price]) => ({ desc: 'x', qty: 1, price, tax, acc }));
const sell = (date: string, nets: Record<string, number>): Sale =>
  issueSale(saveSale({ ct: 'cust', date, lines: lines('4101', nets) }).id);
const buy = (date: string, nets: Record<string, number>): Bill =>
  approveBill(saveBill({ ct: 'sup', date, lines: lines('5202', nets) }).id);
/**
 * A positive amount is a debit and a negative one a credit, so { 2102: 90, 1102: -90 } debits 2102
 * and credits 1102. The amounts of a call must add up to zero. Account codes are integer keys,
 * which JavaScript lists in ascending order, so the lines don't keep the order in which a test
 * writes them.
 */
const enter = (date: string, amounts: Record<string, number>) =>
  postEntry({ date, lines: Object.entries(amounts).map(([acc, dr]) => ({ acc, dr: Math.max(dr, 0), cr: Math.max(-dr, 0) })) });
/**
 * Debits the tax account against sales without a document. On 1104 that raises input tax, on 2102
 * it lowers output tax.
 */
const correct = (vatAccount: string, dr: number, date: string) => post(date, vatAccount, '4101', dr);

test('a return counts documents by tax code, and what other entries put on the tax accounts', () => {
  // The code "constructor" is no tax code but a name that plain objects inherit, so a careless
  // lookup would find a function. Sales with it are counted as out of scope, 30 + 10 = 40, and
  // purchases with it as exempt, 6 + 5 + 2 = 13.
  const invoice = sell('2026-01-01', { S: 100, Z: 20, E: 30, O: 30, constructor: 10 });
  const note = newCreditNoteFrom(invoice.id);
  // The lines of the note are replaced to credit 40 of the 100, which leaves a net of 60 and VAT
  // of 9. Its date is the last day of the quarter, which must still count.
  issueSale(saveSale({ ...note, date: '2026-03-31', lines: lines('4101', { S: 40 }) }).id);
  buy('2026-02-01', { S: 200, IM: 300, RC: 100, Z: 5, E: 6, O: 5, constructor: 2 });
  // Saved but not approved, so its net of 1 must not appear in the 200 of standard purchases.
  saveBill({ ct: 'sup', date: '2026-02-01', lines: lines('5202', { S: 1 }) });
  // Opening documents stand for balances from before these books. Neither this 900 nor the 800 of
  // the sale below may reach a box.
  approveBill(saveBill({ ct: 'sup', date: '2026-02-01', opening: true, lines: lines('3102', { O: 900 }) }).id);
  const opening = issueSale(saveSale({ ct: 'cust', date: '2026-02-01', opening: true, lines: lines('3102', { O: 800 }) }).id);
  // A credit note for an opening invoice is split: the 300 on 3102 stays out of the return, while
  // the 3 on sales lowers the zero-rated box from 20 to 17.
  const waived = [...lines('3102', { O: 300 }), ...lines('4101', { Z: 3 })];
  issueSale(saveSale({ ct: 'cust', kind: 'cn', orig: opening.id, date: '2026-02-01', lines: waived }).id);
  correct('1104', 30, '2026-02-01');
  // The correction and its reversal cancel each other within the quarter, so nothing of the 7 is
  // left in the box for other input tax.
  reverseEntry(correct('1104', 7, '2026-02-01').id);
  correct('2102', 2, '2026-02-01');
  // The asset has no bill, so its VAT of 15 joins the correction of 30 in the box for other input
  // tax, which makes 45.
  addAsset({
    ar: 'رافعة',
    en: '',
    cat: 'EQP',
    date: '2026-02-01',
    cost: 100,
    life: 10,
    funding: 'cash',
    method: '1102',
    withVat: true,
  });
  // The day after the quarter ends; one day too many in the range would add 1000 to the standard
  // box.
  sell('2026-04-01', { S: 1000 });
  // Reverse charge is in both totals: output is 9 + 15 - 2 = 22, and input is 30 + 45 + 15 + 45 =
  // 135. The net of -113 is what the company gets back.
  const boxes = {
    std: { net: 60, vat: 9 },
    zero: { net: 17, vat: 0 },
    exempt: { net: 30, vat: 0 },
    oos: { net: 40, vat: 0 },
    pstd: { net: 200, vat: 30 },
    imp: { net: 300, vat: 45 },
    rc: { net: 100, vat: 15 },
    pzero: { net: 5, vat: 0 },
    pexempt: { net: 13, vat: 0 },
    other: { out: -2, inn: 45 },
    outTotal: 22,
    inTotal: 135,
    net: -113,
  };
  expect(vatReturn(...Q1)).toEqual(boxes);
  // The return says what the accounts say, and a settlement changes nothing in it.
  expect([bal('2102', { to: Q1[1] }), bal('1104', { to: Q1[1] })]).toEqual([22, 135]);
  settleVat(...Q1);
  expect(vatReturn(...Q1)).toEqual(boxes);
});

test('the VAT that a clearing agent has paid at customs is that of imports, and returns settled without it have not changed', () => {
  sell('2026-01-01', { S: 1000 });
  // The line on 1104 is itself tax, so its 30 is not the net of an exempt purchase. It becomes
  // import VAT, and its net is worked back from the rate: 30 / 0.15 = 200. The agent's own fee of
  // 20 carries 3 of ordinary input tax.
  const agent = saveBill({ ct: 'sup', date: '2026-02-01', lines: [...lines('1104', { O: 30 }), ...lines('5202', { S: 20 })] });
  approveBill(agent.id);
  const counted = { pstd: { net: 20, vat: 3 }, imp: { net: 200, vat: 30 }, pexempt: { net: 0, vat: 0 }, net: 117 };
  expect(vatReturn(...Q1)).toMatchObject(counted);
  const settlement = settleVat(...Q1);
  // 147 is 150 - 3, the net without the 30 from customs. The settlement's own net is 117, and
  // changeSince must not report the gap between the two as a change.
  settlement.filed = 147;
  expect([settlement.net, changeSince(settlement)]).toEqual([117, undefined]);
  // The reversal falls into the second quarter and gives back both taxes there: 30 of import VAT
  // and 3 on the fee, so 33 is owed.
  voidBill(agent.id, '2026-04-01');
  expect(vatReturn(...Q2)).toMatchObject({ imp: { net: -200, vat: -30 }, net: 33 });
});

test('a cancelled bill counts in its own period and is given back in that of its reversal', () => {
  const bill = buy('2026-02-01', { S: 100, RC: 100 });
  const claimed = vatReturn(...Q1);
  voidBill(bill.id, '2026-04-01');
  // This bill is cancelled within the quarter in which it was approved, so it adds nothing to the
  // boxes below; the negative amounts there all come from the first bill.
  voidBill(buy('2026-05-01', { S: 100 }).id, '2026-05-02');
  expect([claimed.inTotal, vatReturn(...Q1)]).toEqual([30, claimed]);
  // The reversal goes back into the boxes of the bill's own tax codes, not into the one for other
  // entries. Reverse charge falls on both sides, hence -15 in output and -15 - 15 = -30 in input.
  expect(vatReturn(...Q2)).toMatchObject({
    pstd: { net: -100, vat: -15 },
    rc: { net: -100, vat: -15 },
    other: { out: 0, inn: 0 },
    outTotal: -15,
    inTotal: -30,
  });
});

// The effect is what an entry adds to the net of 90 from the documents. Tax that is paid, refunded
// or moved leaves the net alone, while tax on trading changes it: a debit of 2102 lowers it and a
// credit of 1104 raises it. With returns on both sides, 15 less output and 6 less input give -15 +
// 6 = -9.
test.each<[what: string, lines: Record<string, number>, effect: number]>([
  ['paid from the bank', { 2102: 90, 5207: 5, 1102: -95 }, 0],
  ['refunded', { 1102: 60, 1104: -60 }, 0],
  ['moved to what is owed at the end of the quarter', { 2102: 150, 1104: -60, 2103: -90 }, 0],
  ['moved to an account of the company, but for a halala', { 2102: 150, 1104: -60, 2199: -89.99, 5202: -0.01 }, 0],
  ['paid with a higher fine', { 2102: 90, 5204: 600, 1102: -690 }, 0],
  ['paid by a partner', { 2102: 90, 3104: -90 }, 0],
  ['paid with costs, on the account of output tax', { 5202: 60, 5210: 40, 2102: 15, 1102: -115 }, -15],
  ['given back with the deposit of a customer', { 2102: 15, 2108: 100, 1102: -115 }, -15],
  ['put back after a settlement', { 2102: -150, 1104: 60, 2103: 90 }, 0],
  ['refunded by the bank with its fee', { 1102: 23, 5207: -20, 1104: -3 }, 3],
  ['given back and taken back with returns', { 4101: 100, 2102: 15, 5202: -40, 1104: -6, 1102: -69 }, -9],
  ['paid at customs', { 1104: 45, 1102: -45 }, -45],
  ['given back to a customer with the price', { 2102: 15, 4101: 100, 1102: -115 }, -15],
  ['taken off a cost that gives none back', { 5202: 30, 1104: -30 }, 30],
  ['charged in error, and credited to the customer', { 2102: 15, 1103: -15 }, -15],
  ['not deductible, as the owner has used what was bought', { 3104: 30, 1104: -30 }, 30],
  ['not deductible, as the supplier has no VAT number', { 2101: 30, 1104: -30 }, 30],
  ['entered with sales that pay it', { 1102: 140, 4101: -200, 2102: 60 }, 0],
])('tax that is %s by hand changes the return by what was bought or sold', (_, amounts, effect) => {
  // Account 2199 has all the properties of 2103 except its role, so code that looks for VAT
  // payable by role doesn't find it. It stands for an account that the company has added.
  S.accounts.push({ ...(S.accounts.find(({ code }) => code === '2103') as Account), code: '2199', role: '' });
  sell('2026-02-01', { S: 1000 });
  buy('2026-02-01', { S: 400 });
  const posted = enter(Q1[1], amounts);
  expect([vatReturn(...Q1).net, reconcile(TODAY)]).toEqual([90 + effect, {}]);
  // The reversal carries the opposite effect into the second quarter, and the first must keep its
  // figure although the entry is now cancelled.
  reverseEntry(posted.id, '2026-04-01');
  // An effect of 0 negates to -0, which toEqual doesn't accept as 0, so the fallback turns it into
  // a plain zero.
  expect([vatReturn(...Q1).net, vatReturn(...Q2).net]).toEqual([90 + effect, -effect || 0]);
});

test('a return stays as it was filed when the tax rate changes', () => {
  sell('2026-02-01', { S: 100 });
  buy('2026-02-01', { S: 10, RC: 20 });
  const filed = vatReturn(...Q1);
  // The rate is changed in place after posting. A return that multiplied the net by the present
  // rate would now show 5 for the sale instead of the 15 that was posted. The empty object keeps
  // the types right if no such tax is found.
  Object.assign(S.settings.taxes.find((tax) => tax.code === 'S') ?? {}, { rate: 5 });
  expect(vatReturn(...Q1)).toEqual(filed);
});

test('a settlement empties the tax accounts into what is owed, quarter by quarter', () => {
  sell('2026-02-01', { S: 1000 });
  buy('2026-02-01', { S: 400 });
  buy('2026-04-01', { S: 100 });
  // Output tax of 150 less input tax of 60 leaves 90. The purchase of April is already in the
  // books, but its 15 must stay on the tax account until the second quarter.
  const first = settleVat(...Q1);
  expect(first).toMatchObject({ no: 'VAT-00001', date: Q1[1], out: 150, inn: 60, net: 90, status: 'posted' });
  expect(ledgerOf(first.je)).toEqual(['Dr VAT output 150.00', 'Cr VAT input 60.00', 'Cr VAT payable to ZATCA 90.00']);
  // What was posted late into the first quarter is settled with the second.
  sell('2026-03-01', { S: 10 });
  // The late sale brings 1.50 of output tax and the purchase 15.00 of input tax. The settlement is
  // a refund, so it debits VAT payable with 13.50 and leaves 90 - 13.50 = 76.50 there.
  expect(ledgerOf(settleVat(...Q2).je)).toEqual(['Dr VAT output 1.50', 'Cr VAT input 15.00', 'Dr VAT payable to ZATCA 13.50']);
  expect([bal('2102'), bal('1104'), bal('2103')]).toEqual([0, 0, 76.5]);
});

test('a quarter that changes after its settlement names the returns that hold the difference', () => {
  let seconds = 0;
  // Each reading of the clock is one second later than the last, so what was posted before a
  // settlement and what came after it have different times although all of it happens on one day.
  setClock(() => Date.parse(`${TODAY}T12:00:00Z`) + 1000 * seconds++);
  // Flattens the answer to the difference followed by the first days of the periods that hold it.
  // Without a change the result would be a single undefined.
  const changed = (settlement: VatSettlement) => {
    const { difference, paidWith = [] } = changeSince(settlement) ?? {};
    return [difference, ...paidWith.map(({ from }) => from)];
  };
  sell('2026-02-01', { S: 1000 });
  const first = settleVat(...Q1);
  expect(changeSince(first)).toBeUndefined();
  sell('2026-05-01', { S: 100 });
  const second = settleVat(...Q2);
  // Too late for the second quarter as well: the third holds it, before its settlement and after.
  sell('2026-03-01', { S: 10 });
  expect(changed(first)).toEqual([1.5, '2026-07-01']);
  settleVat('2026-07-01', '2026-09-30');
  expect(changed(first)).toEqual([1.5, '2026-07-01']);
  buy('2026-03-02', { S: 100 });
  buy('2026-05-02', { S: 200 });
  // The first quarter has changed by 1.50 - 15 = -13.50. The third quarter's return already holds
  // the 1.50, and the purchase posted after that settlement waits for the fourth, so two periods
  // are named. The 30 of the other purchase waits for the fourth alone.
  expect([changed(first), changed(second)]).toEqual([
    [-13.5, '2026-07-01', '2026-10-01'],
    [-30, '2026-10-01'],
  ]);
});

test('the first quarter with VAT is due, and a later settlement includes it', () => {
  const due = () => periodsDue().map(({ from }) => from);
  // An entry without tax makes the last quarter of 2025 part of the books, but a quarter without
  // VAT isn't due.
  post('2025-11-01', '1102', '4101', 50);
  expect(due()).toEqual([]);
  sell('2026-02-01', { S: 1000 });
  expect([due(), periodsDue()[0]?.owed]).toEqual([[Q1[0]], 150]);
  // The first quarter is skipped, so its 150 goes into this settlement, and asking for the
  // settlement of either quarter must give this one.
  const settlement = settleVat(...Q2);
  const [first, second, third] = [Q1[0], Q2[0], '2026-07-01'].map((from) => settlementWith(vatPeriodOn(from)));
  expect([due(), first, second, third]).toEqual([[], settlement, settlement, undefined]);
});

// The first item is the entry, and the rest parameter collects what the periods still due owe,
// oldest first. The first quarter owes 150 - 60 = 90 and the second 300, so a payment of 100
// leaves 300 - 10 = 290, and one of 80 leaves 10 and 300.
test.each([
  [{ 2102: 150, 1104: -60, 1102: -90 }, 300],
  [{ 2102: 90, 1102: -90 }, 300],
  // Too much: it lowers the next quarter, and there is nothing to settle for this one.
  [{ 2102: 100, 1102: -100 }, 290],
  // Not everything: the rest is still owed.
  [{ 2102: 80, 1102: -80 }, 10, 300],
])('a quarter that is paid by hand after its end is no longer due: %j', (amounts, ...due) => {
  sell('2026-02-01', { S: 1000 });
  buy('2026-02-01', { S: 400 });
  sell('2026-05-01', { S: 2000 });
  enter('2026-04-20', amounts);
  expect(periodsDue().map(({ owed }) => owed)).toEqual(due);
});

test('a quarter that was settled by hand is due again when an opposite entry takes that back, but not when the next is a refund', () => {
  sell('2026-02-01', { S: 1000 });
  enter('2026-04-20', { 2102: 150, 2103: -150 });
  buy('2026-05-01', { S: 400 });
  // It also debits 2103, but against input tax: it settles the second quarter's own refund of 60.
  // Read as the return of part of the 150, it would make the first quarter due again.
  enter('2026-06-30', { 2103: 60, 1104: -60 });
  expect(periodsDue()).toEqual([]);
  // The exact opposite of the entry of 20 April. The first quarter is due again with 150 - 60 =
  // 90, because the refund of the second is set against it, while the returns themselves keep
  // their nets.
  enter('2026-07-01', { 2103: 150, 2102: -150 });
  const nets = [vatReturn(...Q1).net, vatReturn(...Q2).net, vatReturn('2026-07-01', '2026-09-30').net];
  expect([nets, periodsDue()[0]]).toMatchObject([[150, -60, 0], { from: Q1[0], owed: 90 }]);
});

test.each([Q1[1], '2026-04-20'])('a settlement that is taken back by hand on %s owes again, and is posted again', (date) => {
  sell('2026-02-01', { S: 1000 });
  buy('2026-02-01', { S: 400 });
  const first = settleVat(...Q1);
  // Mirrors the settlement on the same three accounts, so output and input tax are back at 150 and
  // 60 although the settlement is still on record.
  enter(date, { 2102: -150, 1104: 60, 2103: 90 });
  const period = vatPeriodOn(Q1[0]);
  expect([periodsDue(), settlementWith(period), isVatPaid(period)]).toMatchObject([
    [{ from: Q1[0], owed: 90 }],
    undefined,
    false,
  ]);
  const again = settleVat(...Q1);
  // The new settlement is dated like the entry that took the first one back, even when that is
  // after the end of the quarter, and names the first one as its predecessor. The 90 is then owed
  // on 2103, so the quarter isn't due for settlement but still has to be paid.
  expect(again).toMatchObject({ date, out: 150, inn: 60, net: 90, after: first.id });
  expect([periodsDue(), vatStillOwed(again), bal('2102'), bal('1104'), bal('2103')]).toEqual([[], 90, 0, 0, 90]);
});

test('what an entry pays follows from its amounts unless somebody has said it, and each payment counts for the right period', () => {
  // The amounts are listed from the oldest period to the newest; here that is the first, second
  // and third quarter of 2026.
  const owed = () => [...vatOwed('2026-10-01').values()];
  // Writes to the posted entry itself. A date says that the entry pays the period ending that day,
  // and false says that it pays no VAT at all.
  const change = (id: string, paysVat: string | false) => Object.assign(entry(id) as JournalEntry, { paysVat });
  sell('2026-02-01', { S: 1000 });
  sell('2026-05-01', { S: 2000 });
  sell('2026-08-01', { S: 4000 });
  // The exact amount tells the period, else it is the last that had ended; what is too much pays earlier ones.
  const second = enter('2026-08-10', { 2102: 300, 2106: 700, 1102: -1000 });
  expect(owed()).toEqual([150, 0, 600]);
  expect(isVatPaid(vatPeriodOn(Q2[0]))).toBe(true);
  // 100 matches no quarter exactly. The second is the last that had ended, but it is already paid,
  // so the money goes back to the first: 150 - 100 = 50.
  const part = postVoucher({ kind: 'pay', date: '2026-09-30', method: '1102', amount: 100, counterAcc: '2102' });
  expect(owed()).toEqual([50, 0, 600]);
  change(part.je, '2026-09-30');
  expect(owed()).toEqual([150, 0, 500]);
  // As no payment, the debit of 300 lowers the output tax of the quarter in which it was posted.
  // The second quarter owes 300 again and the third returns 600 - 300 = 300, of which the marked
  // voucher has paid 100.
  change(second.id, false);
  expect([owed(), vatReturn('2026-07-01', '2026-09-30').net]).toEqual([[150, 300, 200], 300]);
  // A purchase beside the payment still counts.
  const third = enter('2026-09-30', { 2102: 150, 5203: 100, 1104: 15, 5202: 8000, 1102: -8265 });
  expect(owed()).toEqual([0, 300, 185]);
  change(third.id, false);
  expect(owed()).toEqual([150, 300, 35]);
  // A period before the first entry.
  change(third.id, '2024-12-31');
  expect(owed()).toEqual([0, 300, 185]);
});

test('a payment for all that was owed pays each period, and a late invoice raises only its own', () => {
  const owed = () => [...vatOwed('2026-10-01').values()];
  sell('2026-02-01', { S: 1000 });
  sell('2026-05-01', { S: 2000 });
  sell('2026-08-01', { S: 4000 });
  // 450 is 150 + 300, the two quarters that had ended. The third ends on this very day, and its
  // 600 must stay whole.
  enter('2026-09-30', { 2102: 450, 1102: -450 });
  expect(owed()).toEqual([0, 0, 600]);
  // The late invoice adds 15 to the second quarter alone; the payment isn't spread anew over the
  // periods.
  sell('2026-06-01', { S: 100 });
  expect(owed()).toEqual([0, 15, 600]);
});

test('money for two quarters pays both, also when the second one has as much output tax', () => {
  sell('2026-02-01', { S: 1000 });
  buy('2026-02-01', { S: 400 });
  sell('2026-05-01', { S: 1200 });
  buy('2026-05-01', { S: 600 });
  // Both quarters owe 90, and 180 pays the two. It is also exactly the output tax of the second
  // quarter, and a match on that would leave the first one open.
  enter('2026-07-10', { 2102: 180, 1102: -180 });
  expect(openPeriods()).toEqual([]);
});

test('an entry that settles nearly all of a quarter before its last day is not for the one before, which was settled', () => {
  sell('2026-02-01', { S: 1000 });
  enter('2026-03-30', { 2102: 150, 2103: -150 });
  enter('2026-04-20', { 2103: 150, 1102: -150 });
  // The tax is 300.15, of which the entry below moves 300 one day before the quarter ends. The
  // remaining 0.15 belongs to this quarter, although the last one that had ended by then was the
  // first.
  sell('2026-05-01', { S: 2001 });
  enter('2026-06-29', { 2102: 300, 2103: -300 });
  enter('2026-07-10', { 2103: 300, 1102: -300 });
  expect(openPeriods()).toEqual([{ from: Q2[0], to: Q2[1], owed: 0.15, isSettled: false }]);
});

test('the amount of a return can be paid once, also when its settlement is lower by an earlier refund', () => {
  buy('2026-02-01', { S: 400 });
  sell('2026-05-01', { S: 1000 });
  enter('2026-07-05', { 1102: 60, 1104: -60 });
  // The settlement takes the balances as of 30 June, 150 - 60 = 90, because the refund was
  // received in July. Since that money has arrived, the whole 150 of the return may still be paid.
  const { id: vatFor, net } = settleVat(...Q2);
  const pay = (amount: number) => () =>
    postVoucher({ kind: 'pay', date: '2026-07-10', method: '1102', amount, counterAcc: '2103', vatFor });
  // 149 is neither within the 90 of the settlement nor the exact amount of the return, so it is
  // refused. After 150 has been paid, even the 90 is too much.
  expect([net, refusal(pay(149))]).toEqual([90, 'The amount is more than what is still owed (90.00)']);
  pay(150)();
  expect([[...vatOwed('2026-07-01').values()], refusal(pay(90))]).toEqual([
    [0, 0],
    'The amount is more than what is still owed (0.00)',
  ]);
});

test.each([
  ['has no tax on accounts of its own', { 2103: -900, 3102: 900 }, [900]],
  ['has the tax of that period on its own account', { 2102: -100, 2103: -900, 3102: 1000 }, [900, 100]],
])('VAT owed in a trial balance at the end of a period is for that one if it %s', (_, amounts, owed) => {
  const lines = Object.entries(amounts).map(([acc, dr]) => ({ acc, dr: Math.max(dr, 0), cr: Math.max(-dr, 0) }));
  // Lets the books begin in the quarter before the trial balance, so that there is an earlier
  // period for VAT already owed. With tax of its own on 2102, the first quarter owes that 100 and
  // the 900 belongs to the quarter before.
  post('2025-12-31', '1101', '3101', 5);
  postDraft(Object.assign(saveJournalDraft({ date: Q1[1], lines: normLines(lines) }), { opening: true }).id);
  expect([...vatOwed('2026-04-01').values()].filter(Boolean)).toEqual(owed);
  expect(vatOwed('2026-04-01').get(Q1[0])).toBe(owed.at(-1));
});

test.each([
  ['2026-04-20', Q1[0]],
  // The return of the first quarter was due by the end of April.
  ['2026-05-20', Q2[0]],
])('VAT owed in a trial balance of %s, with which the books begin, is for the quarter from %s', (date, from) => {
  const lines = normLines([
    { acc: '2103', cr: 900 },
    { acc: '3102', dr: 900 },
  ]);
  // The draft is marked as an opening entry before it is posted, so that the 900 is read as a
  // balance brought forward.
  postDraft(Object.assign(saveJournalDraft({ date, lines }), { opening: true }).id);
  expect([...vatOwed()].filter(([, owed]) => owed)).toEqual([[from, 900]]);
});

test('money on the account of output tax alone can be marked as a refund of what was paid too much', () => {
  sell('2026-02-01', { S: 1000 });
  enter('2026-04-20', { 2102: 200, 1102: -200 });
  // Nothing in the entry shows that it is a refund: a credit of 50 on 2102 looks like output tax
  // and raises the second quarter's return. The mark set below moves it to the first quarter,
  // where 150 - 200 + 50 = 0.
  const refund = enter('2026-05-02', { 1102: 50, 2102: -50 });
  const shown = () => vatByHand(vatPeriodOn(refund.date)).find(({ entry }) => entry.id === refund.id);
  expect([shown()?.pays, vatReturn(...Q2).net]).toEqual([undefined, 50]);
  Object.assign(entry(refund.id) as JournalEntry, { paysVat: Q1[1] });
  expect([shown()?.pays?.from, vatReturn(...Q2).net, vatOwed().get(Q1[0])]).toEqual([Q1[0], 0, 0]);
});

test('a refund for several months is not for a later one that owes', () => {
  S.settings.vatCycle = 'm';
  buy('2026-01-10', { S: 400 });
  buy('2026-02-10', { S: 200 });
  sell('2026-03-10', { S: 1000 });
  // 90 is the 60 of January and the 30 of February. March is the last month that had ended, but it
  // owes 150, and a refund can't be for it.
  enter('2026-04-16', { 1102: 90, 1104: -90 });
  expect(periodsDue().map(({ from, owed }) => [from, owed])).toEqual([['2026-03-01', 150]]);
});

test('a settled month is not to be settled again when an earlier refund came after it', () => {
  S.settings.vatCycle = 'm';
  sell('2026-04-10', { S: 1500 });
  buy('2026-05-10', { S: 1000 });
  sell('2026-06-10', { S: 4000 });
  enter('2026-07-10', { 1102: 150, 1104: -150 });
  // The balances up to the end of June are 225 - 150 + 600 = 675. The refund for May came in July,
  // so it is not in them, and 675 + 150 = 825 remains to be paid.
  const settlement = settleVat('2026-06-01', '2026-06-30');
  expect([periodsDue(), settlement.net, vatStillOwed(settlement)]).toEqual([[], 675, 825]);
});

test('VAT that an entry has moved to an account of the company is not called paid', () => {
  S.accounts.push({ ...(S.accounts.find(({ code }) => code === '2103') as Account), code: '2199', role: '' });
  sell('2026-02-01', { S: 1000 });
  sell('2026-05-01', { S: 2000 });
  const moved = enter(Q1[1], { 2102: 150, 2199: -150 });
  enter('2026-07-01', { 2102: 300, 1102: -300 });
  // The second quarter was paid from the bank and isn't named. Reversing the entry must also take
  // the first one off the list.
  expect([...movedPeriods()]).toEqual([Q1[0]]);
  reverseEntry(moved.id);
  expect([...movedPeriods()]).toEqual([]);
});

test.each([
  // What the settings name, else what is usual in the country.
  ['SA', undefined, '2026-04-01 2026-06-30'],
  ['SA', 'm', '2026-05-01 2026-05-31'],
  ['AE', 'q1', '2026-05-01 2026-07-31'],
  ['AE', 'q2', '2026-03-01 2026-05-31'],
  ['EG', undefined, '2026-05-01 2026-05-31'],
  // Only the Emirates assign such quarters.
  ['OM', 'q1', '2026-04-01 2026-06-30'],
] as const)('the return for May 2026 in %s, with the cycle %s, is for %s', (country, cycle, expected) => {
  S.settings.company.country = country;
  // Without a cycle the setting stays as openCompany left it, so that the country decides.
  if (cycle) S.settings.vatCycle = cycle;
  const { from, to } = vatPeriodOn('2026-05-10');
  expect(`${from} ${to}`).toBe(expected);
});

test('what earlier releases asked elsewhere still counts until the period is chosen again', () => {
  const first = () => vatCycles()[0]?.cycle;
  S.settings.comp = { vatFreq: 'm' };
  expect(first()).toBe('m');
  S.settings.vatCycle = 'q';
  expect(first()).toBe('q');
  // Both other places are emptied, which leaves the one in bkSet to answer.
  S.settings = { ...S.settings, vatCycle: undefined, comp: undefined };
  S.bkSet = { vatFreq: 'm', fyEnd: '12-31', wht: false, since: '' };
  expect(first()).toBe('m');
});

test('settled periods stay as they were when the company returns its VAT in others', () => {
  S.settings.company.country = 'AE';
  sell('2025-11-01', { S: 100 });
  settleVat(...Q1);
  S.settings.vatCycle = 'q1';
  // The list runs from the newest to the oldest. The new quarters begin in February, May, August
  // and November, so the settled first quarter cuts them: April becomes a period of its own, and
  // the oldest one ends in December.
  expect(bookedPeriods().map(({ from, to }) => `${from} ${to}`)).toEqual([
    '2026-05-01 2026-07-31',
    '2026-04-01 2026-04-30',
    '2026-01-01 2026-03-31',
    '2025-11-01 2025-12-31',
  ]);
  // The sale of November has 15 of VAT, but the settlement of the first quarter includes what was
  // left from before.
  expect(periodsDue()).toEqual([]);
  sell('2026-04-01', { S: 100 });
  expect(periodsDue()).toMatchObject([{ from: '2026-04-01', to: '2026-04-30', owed: 15 }]);
});

const listed = () => bookedPeriods().map(({ from, to }) => `${from} ${to}`);
const offered = (cycle: VatCycle) => firstReturns(cycle).map(({ from, to }) => `${from} ${to}`);

test('from a day on, the company returns its VAT for months, and later for quarters again', () => {
  sell('2025-11-01', { S: 100 });
  settleVat('2025-10-01', '2025-12-31');
  // The bookkeeping service has filed a quarter that nobody has settled.
  Object.assign(S, { bkFilings: [{ id: 'vat-2026-Q1', kind: 'vat', from: Q1[0], to: Q1[1] }] });
  const quarters = ['2026-07-01 2026-09-30', '2026-04-01 2026-06-30', '2026-01-01 2026-03-31', '2025-10-01 2025-12-31'];
  // Months are offered where a present quarter begins, so April is followed by July. A start in
  // May would leave a return for April alone.
  expect([listed(), offered('m').slice(0, 2)]).toEqual([quarters, ['2026-04-01 2026-04-30', '2026-07-01 2026-07-31']]);

  changeVatCycle('m', '2026-10-01');
  expect([listed(), vatPeriodOn('2026-09-30').to, vatPeriodOn('2026-10-05').to]).toEqual([quarters, '2026-09-30', '2026-10-31']);
  // It hasn't begun, so the next choice replaces it.
  changeVatCycle('m', '2026-07-01');
  expect(listed()).toEqual(['2026-07-01 2026-07-31', ...quarters.slice(1)]);
  expect(S.settings.vatChanges).toEqual([{ from: '2026-07-01', cycle: 'm' }]);

  // A quarter begins where a month and a quarter do.
  expect(offered('q').slice(0, 3)).toEqual(['2026-04-01 2026-06-30', '2026-07-01 2026-09-30', '2026-10-01 2026-12-31']);
  changeVatCycle('q', '2026-10-01');
  expect([vatPeriodOn('2026-09-30').from, vatPeriodOn('2026-10-01').to]).toEqual(['2026-09-01', '2026-12-31']);
  // Quarters from July on are what the company had in the first place, so no change is left to
  // record and the months disappear.
  changeVatCycle('q', '2026-07-01');
  expect([listed(), S.settings.vatChanges]).toEqual([quarters, []]);
});

test('a return that is filed, or that another one includes, keeps its period', () => {
  sell('2026-02-01', { S: 100 });
  settleVat(...Q2);
  const refused = 'Choose the first return for the new periods';
  // None of these days can begin the new periods: the first is empty, the next two begin quarters
  // that the settlement covers, and the last is in the middle of a quarter.
  for (const from of ['', Q1[0], Q2[0], '2026-08-01']) expect(refusal(() => changeVatCycle('m', from))).toBe(refused);
  expect(refusal(() => changeVatCycle('q', '2026-07-01'))).toBe('VAT is already returned for these periods');
  // A colleague changes the period while this one is settled.
  changeVatCycle('m', '2026-07-01');
  sell('2026-07-10', { S: 100 });
  settleVat('2026-07-01', '2026-09-30');
  expect([vatPeriodOn('2026-08-15').to, vatPeriodOn('2026-10-15').to]).toEqual(['2026-09-30', '2026-10-31']);
});

test('where the new quarters never begin with an old one, the first return is shorter', () => {
  S.settings.company.country = 'AE';
  // Calendar quarters begin in January, April, July and October, the new ones a month later, so no
  // day starts both. One month on its own bridges the gap.
  expect(offered('q1').slice(0, 2)).toEqual(['2026-07-01 2026-07-31', '2026-10-01 2026-10-31']);
  changeVatCycle('q1', '2026-10-01');
  // Periods that touch the range are returned whole, so the first begins before 1 September and
  // the last ends after 1 November.
  const periods = vatPeriods('2026-09-01', '2026-11-01').map(({ from, to }) => `${from} ${to}`);
  expect(periods).toEqual(['2026-07-01 2026-09-30', '2026-10-01 2026-10-31', '2026-11-01 2027-01-31']);
});

test('new companies in Jordan return two months; earlier ones go on with quarters until they change that', () => {
  S.settings.company.country = 'JO';
  post('2026-06-01', '1102', '4101', 50);
  // The company already has an entry when the country's defaults are applied, so it keeps its
  // quarters. The company opened below gets them from the start and returns two months.
  ctyApply(S, 'JO');
  expect(listed()).toEqual(['2026-07-01 2026-09-30', '2026-04-01 2026-06-30']);
  changeVatCycle('b', '2026-07-01');
  expect(listed()).toEqual(['2026-07-01 2026-08-31', '2026-04-01 2026-06-30']);

  openCompany((d) => ctyApply(d, 'JO'));
  const { from, to } = vatPeriodOn('2026-10-10');
  expect([from, to, vatReturnDue(to)]).toEqual(['2026-09-01', '2026-10-31', '2026-11-30']);
});

test('a reverse charge by entry is in both boxes, and the set-off of both taxes in none, also with the same amount each month', () => {
  S.settings.vatCycle = 'm';
  for (const month of ['2026-03', '2026-04', '2026-05']) {
    enter(`${month}-10`, { 1104: 45, 2102: -45 });
    // The exact opposite of the entry before it. Taken as its reversal it would empty both boxes;
    // as a set-off of the two taxes it leaves 45 in each, whichever month it is compared with.
    enter(`${month}-28`, { 2102: 45, 1104: -45 });
    expect(vatReturn(`${month}-01`, `${month}-28`)).toMatchObject({ outTotal: 45, inTotal: 45 });
  }
});

test('VAT that is moved to an account of the company in two entries pays its quarter, but a later move changes no earlier return', () => {
  const own = (code: string, like: string) => ({
    ...(S.accounts.find((account) => account.code === like) as Account),
    code,
    role: '',
  });
  S.accounts.push(own('1109', '1105'), own('2109', '2103'));
  const returned = (period: readonly [string, string]) => [vatReturn(...period).outTotal, vatReturn(...period).inTotal];
  sell('2026-01-05', { S: 1000 });
  buy('2026-01-05', { S: 400 });
  sell('2026-05-01', { S: 2000 });
  buy('2026-05-01', { S: 600 });
  // A single credit of input tax against an account of the company counts in the return: 60 - 9 =
  // 51.
  enter('2026-03-31', { 1109: 9, 1104: -9 });
  enter('2026-06-30', { 2109: 90, 1104: -90 });
  enter('2026-06-30', { 2102: 300, 2109: -300 });
  // The two entries of 30 June clear 300 - 90 = 210, all that the second quarter owes. The first
  // still owes 150 - 51 = 99.
  expect([returned(Q1), returned(Q2), periodsDue().map(({ from }) => from), vatOwed().get(Q1[0])]).toEqual([
    [150, 51],
    [300, 90],
    [Q1[0]],
    99,
  ]);
  // Together with the next entry this clears the 99 through 1109, the account that took the 9 in
  // March. That use must not turn the earlier 9 into a payment, or the first return would go back
  // to 60.
  enter('2026-07-10', { 2102: 150, 1109: -150 });
  enter('2026-07-10', { 1109: 51, 1104: -51 });
  expect([returned(Q1), returned(Q2), periodsDue(), [...vatOwed().values()]]).toEqual([[150, 51], [300, 90], [], [0, 0]]);
});

test('VAT that was accrued with its costs is taken back in the return, but paid where their account settles VAT', () => {
  const returned = () => [vatReturn(...Q1).inTotal, vatReturn(...Q2).inTotal];
  sell('2026-02-01', { S: 1000 });
  enter('2026-03-10', { 5201: 400, 5203: 1000, 1104: 150, 2104: -400, 2108: -1150 });
  // Input tax goes back to the account on which the costs were accrued, which corrects the
  // purchase: the second quarter has -90, and -130 after the entry for two creditors.
  enter('2026-04-10', { 2108: 90, 1104: -90 });
  expect(returned()).toEqual([150, -90]);
  // From several creditors at once.
  enter('2026-04-15', { 2108: 30, 2104: 10, 1104: -40 });
  expect(returned()).toEqual([150, -130]);
  // Output tax is now moved to 2108 as well, so the account settles VAT from here on. The 20 of
  // input tax below is read as part of that and leaves the return at -130.
  enter('2026-04-20', { 2102: 150, 2108: -150 });
  enter('2026-04-20', { 2108: 15, 2104: 5, 1104: -20 });
  expect(returned()).toEqual([150, -130]);
});

test('the VAT of an advance is taken back in the return, also beside a line that rounds', () => {
  enter('2026-04-10', { 2108: 150, 2102: -150 });
  // 75 of the 150 is taken back. The cent on 5210 makes up for rounding and must not turn the
  // entry into a payment, which would leave the net at 150.
  enter('2026-05-10', { 2102: 75, 2108: -75.01, 5210: 0.01 });
  expect(vatReturn(...Q2).net).toBe(75);
});

test('a quarter stays open when an earlier refund covers it, and neither changes what can be paid for the other until it is settled', () => {
  const state = () => openPeriods().map(({ from, owed, isSettled }) => [from, owed, isSettled]);
  buy('2026-02-01', { S: 1000 });
  sell('2026-05-01', { S: 600 });
  // The refund of 150 covers the 90 of the second quarter and 60 is left, but a quarter that owes
  // nothing stays open until it is settled.
  expect([state(), isVatPaid(vatPeriodOn(Q2[0]))]).toEqual([
    [
      [Q1[0], -60, false],
      [Q2[0], 0, false],
    ],
    false,
  ]);
  settleVat(...Q1);
  // Once the first quarter is settled, its whole refund of 150 is shown; the 90 comes off it when
  // the second one is settled too.
  expect(state()).toEqual([
    [Q1[0], -150, true],
    [Q2[0], 0, false],
  ]);
  settleVat(...Q2);
  expect([state(), isVatPaid(vatPeriodOn(Q2[0]))]).toEqual([[[Q1[0], -60, true]], true]);
});

// The first quarter gives back 60 and the second owes 150, so 90 settles both. The rows reach that
// from output tax, from VAT payable and by emptying both tax accounts.
test.each<[what: string, amounts: Record<string, number>]>([
  ['pays what is left of both quarters after the refund', { 2102: 90, 1102: -90 }],
  ['pays that from VAT payable, without a settlement', { 2103: 90, 1102: -90 }],
  ['moves all that is on the tax accounts to VAT payable', { 2102: 150, 1104: -60, 2103: -90 }],
])('both quarters are settled by an entry that %s', (_, amounts) => {
  buy('2026-02-01', { S: 400 });
  sell('2026-05-01', { S: 1000 });
  enter('2026-07-10', amounts);
  expect(periodsDue()).toEqual([]);
});

// The settlement is passed as a function because it must run after the company is opened and the
// bill is posted, not while the table is built.
test.each<[what: string, settle: () => unknown]>([
  ['by the page', () => settleVat(...Q1)],
  ['by an entry', () => enter('2026-04-10', { 2102: 45, 1104: -45 })],
])('a quarter with only reverse charge is settled %s', (_, settle) => {
  buy('2026-02-01', { RC: 300 });
  // The reverse charge puts 45 on each tax account. The net is 0, yet the quarter is due because
  // both accounts still hold a balance.
  expect(periodsDue()).toMatchObject([{ from: Q1[0], owed: 0 }]);
  settle();
  expect([periodsDue(), isVatPaid(vatPeriodOn(Q1[0])), [...movedPeriods()]]).toEqual([[], true, []]);
});

test('VAT of one quarter that the next gives back can be settled in two steps or at once', () => {
  sell('2026-02-01', { S: 600 });
  buy('2026-05-01', { S: 600 });
  // 90 and -90 add up to nothing, but neither quarter is settled, so both are due. Reversing the
  // second settlement below reopens its own quarter and leaves the first alone.
  expect(periodsDue().map(({ from }) => from)).toEqual([Q1[0], Q2[0]]);
  settleVat(...Q1);
  expect(periodsDue().map(({ from }) => from)).toEqual([Q2[0]]);
  const { je } = settleVat(...Q2);
  reverseEntry(je);
  expect(periodsDue().map(({ from }) => from)).toEqual([Q2[0]]);
});

test('a refund is outstanding until it is received', () => {
  buy('2026-02-01', { S: 200 });
  const settlement = settleVat(...Q1);
  expect(vatStillOwed(settlement)).toBe(-30);
  // The receipt credits 2103, so the refund of 30 shrinks to 10 and stays negative until the rest
  // arrives.
  postVoucher({ kind: 'rcpt', date: '2026-05-01', method: '1102', amount: 20, counterAcc: '2103' });
  expect(vatStillOwed(settlement)).toBe(-10);
});

test('a refund lowers the next payment, and later settlements change nothing in that', () => {
  // The clock stands after the end of the third quarter, which is settled below.
  setClock(() => Date.parse('2026-10-02T12:00:00Z'));
  const owed = () => S.vatReturns.map(vatStillOwed);
  const pay = (vatFor: string, amount: number) =>
    postVoucher({ kind: 'pay', date: '2026-07-10', method: '1102', amount, counterAcc: '2103', vatFor });
  buy('2026-02-01', { S: 200 });
  settleVat(...Q1);
  sell('2026-05-01', { S: 1000 });
  const second = settleVat(...Q2);
  // The refund of 30 is used up against the 150 of the second quarter, so the first shows 0 and
  // the second 120. The third settlement adds its own 60 and must not spread the refund again.
  expect(owed()).toEqual([0, 120]);
  pay(second.id, 100);
  sell('2026-07-01', { S: 400 });
  settleVat('2026-07-01', '2026-09-30');
  expect(owed()).toEqual([0, 20, 60]);
  pay(second.id, 20);
  expect(owed()).toEqual([0, 0, 60]);
});

test('refused settlements leave the books as they were', () => {
  expect(refusal(() => settleVat(...Q1))).toBe('No VAT balances to settle');
  sell('2026-02-01', { S: 100 });
  // A settlement is posted on the last day of its quarter, which the lock includes. The lock is
  // lifted afterwards so that the next call can succeed.
  S.settings.lockDate = Q1[1];
  expect(refusal(() => settleVat(...Q1))).toBe('The period is locked through 2026-03-31. Cannot post on 2026-03-31');
  S.settings.lockDate = '';
  settleVat(...Q2);
  // The first range shares one day, 30 June, with the settled quarter. The second doesn't overlap,
  // but its tax went into the later settlement.
  expect([refusal(() => settleVat('2026-06-30', '2026-09-30')), refusal(() => settleVat(...Q1))]).toEqual([
    'A settlement already exists for an overlapping period',
    'A later period is already settled',
  ]);
});

test('a quarter that only gives tax back is settled too', () => {
  // Leaves a debit on the account of output tax. The settlement has to credit that account and
  // debit VAT payable, the reverse of the usual sides.
  correct('2102', 10, '2026-05-10');
  expect(ledgerOf(settleVat(...Q2).je)).toEqual(['Cr VAT output 10.00', 'Dr VAT payable to ZATCA 10.00']);
});

test.each([
  ['SA', '2026-07-31'],
  ['AE', '2026-07-28'],
  ['OM', '2026-07-30'],
])('the return of the second quarter in %s is due on %s', (country, due) => {
  openCompany((d) => {
    d.settings.company.country = country;
  });
  expect(vatReturnDue('2026-06-30')).toBe(due);
});
