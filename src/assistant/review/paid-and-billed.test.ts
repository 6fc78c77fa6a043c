/*
 * Checks which earlier payments the closing checks report as probably paying a bill that was
 * entered later. Each test names the supplier, posts payments counted back from the day of the
 * bill, then approves the bill and reads the findings in short form. The whole name gives "bad";
 * part of it, or no name but a date close to the bill, gives "warn".
 */
import { beforeEach, expect, test } from 'vitest';
import { payableAccount } from '../../extensions/withholding/withholding.rules.ts';
import { keep } from '../../kernel/atomic.ts';
import { S } from '../../kernel/state.ts';
import { addDays } from '../../ledger/dates.ts';
import { approveBill, saveBill, whtAcc } from '../../ledger/documents/bills.ts';
import { setAgainst } from '../../ledger/documents/offsets.ts';
import { postVoucher } from '../../ledger/documents/vouchers.ts';
import { contact } from '../../ledger/lookups.ts';
import { postEntry } from '../../ledger/posting/posting.ts';
import type { Bill, Contact } from '../../ledger/records.ts';
import { openCompany } from '../../ledger/testing/testing.ts';
import { closeFindings } from './close-checks.ts';

// The second supplier shares two words with "Blue Palm Trading" below, so a payment to it must not
// be taken for one to the other.
beforeEach(() => {
  openCompany(({ contacts }) => {
    contacts.push({ id: 'other', kind: 'supplier', code: 'S-002', ar: '', en: 'Blue Palm Catering' });
  });
});

const BILLED = '2026-06-20';

/**
 * The default of 115 is the bill's 100 with its tax, and the cost account is the one on the bill's
 * line.
 */
const pay = (memo: string, days: number, amount = 115) =>
  postVoucher({ kind: 'pay', date: addDays(BILLED, -days), method: '1102', amount, counterAcc: '5202', memo });

/**
 * Every call approves one more bill, so a test that calls it twice has two. Findings are shortened
 * to the last character of their id and the severity: "3 bad" stands for the third payment, which
 * works for up to nine.
 */
function found(tax: Partial<Bill> = {}): string[] {
  const lines = [{ desc: 'Repair', qty: 1, price: 100, tax: 'S', acc: '5202' }];
  approveBill(saveBill({ ct: 'sup', date: BILLED, lines, ...tax }).id);
  return closeFindings('2026-06').flatMap(({ id, sev }) => (id.startsWith('twice') ? `${id.slice(-1)} ${sev}` : []));
}

// Short names are the risky rows: "du" is also inside "INDUSTRIAL", and "Est" inside "ESTATES",
// yet neither payment may match.
test.each([
  ['with the whole name', 'Saeed Mansoor Est', 'TRANSFER TO SAEED MANSOOR EST', 25, ['1 bad']],
  ['with a middle name and without "Est"', 'Saeed Mansoor Est', 'TRANSFER TO SAEED AHMED MANSOOR', 25, ['1 warn']],
  ['without the word of the trade', 'Noora Al Hashmi Catering', 'TRF NOORA ALI SAIF AL HASHMI', 25, ['1 warn']],
  ['with one word of the name', 'Noora Al Hashmi Catering', 'TRF NOORA ALI SAIF', 25, []],
  ['to a supplier with a note', 'Saeed Mansoor Est (Dammam)', 'SAEED MANSOOR EST', 25, ['1 bad']],
  ['to a supplier whose name is in brackets', 'Est (Mansoor)', 'TRANSFER TO NORTHERN ESTATES', 25, []],
  ['to another supplier with a similar name', 'Blue Palm Trading', 'TRANSFER TO BLUE PALM CATERING', 25, []],
  ['with a name of two letters', 'du', 'DU BILL PAYMENT', 25, ['1 bad']],
  ['to a company whose name has these letters', 'du', 'GULF INDUSTRIAL', 25, []],
  ['that names nobody, two days before', 'Saeed Mansoor Est', 'POS PURCHASE 4431', 2, ['1 warn']],
  ['that names nobody, weeks before', 'Saeed Mansoor Est', 'POS PURCHASE 4431', 25, []],
])('a bill after a payment %s', (_, en, memo, days, expected) => {
  // The Arabic name is emptied so that the English one alone decides.
  Object.assign(keep(contact('sup') as Contact), { ar: '', en });
  pay(memo, days);
  expect(found()).toEqual(expected);
});

// 35 and 80 make up the 115 of the bill. The 50 between them has only part of the name and must
// stay out.
test('a deposit and the rest with the whole name come before other payments to the supplier', () => {
  Object.assign(keep(contact('sup') as Contact), { en: 'Saeed Mansoor Est' });
  pay('SAEED MANSOOR EST', 12, 35);
  pay('SAEED AHMED MANSOOR', 8, 50);
  pay('SAEED MANSOOR EST', 1, 80);
  expect(found()).toEqual(['1 bad', '3 bad']);
});

test('purchases at a shop whose name the bank cuts off are no bill of the same amount, if there are many', () => {
  Object.assign(keep(contact('sup') as Contact), { en: 'Golden Mill Flour Trading' });
  // The first payment alone equals the bill, so only the number of purchases under the cut-off
  // name speaks against a match.
  for (const [at, amount] of [115, 40, 65, 90, 40].entries()) pay('POS GOLDEN MILL FLOUR', 25 - 4 * at, amount);
  expect(found()).toEqual([]);
});

test('many equal payments on the account of a bill, such as for fuel, are compared only if they name the supplier', () => {
  Object.assign(keep(contact('sup') as Contact), { en: 'Saeed Mansoor Est' });
  // The last of these is one day before the bill, where a lone payment without a name would give a
  // warning.
  for (const days of [28, 21, 14, 7, 1]) pay('POS FUEL 4431', days);
  expect(found()).toEqual([]);
  pay('SAEED MANSOOR EST', 8);
  expect(found()).toEqual(['6 bad']);
});

// 5% of the 100 before tax is withheld, so 115 less 5 leaves 110 to be paid.
test('a bill is compared with what was paid after withheld tax', () => {
  whtAcc.wrap('withholding', () => payableAccount);
  pay('POS PURCHASE 4431', 2, 110);
  expect(found({ whtCat: 'tech', whtRate: 5 })).toEqual(['1 warn']);
});

// The payment falls on 26 May, inside the lock that is set after it was posted, so the advice must
// be an entry in an open month instead of a change to the voucher.
test('a payment in a locked month is moved with an entry, which the bill then takes', () => {
  Object.assign(keep(contact('sup') as Contact), { en: 'Saeed Mansoor Est' });
  pay('SAEED MANSOOR EST', 25);
  keep(S.settings).lockDate = '2026-05-31';
  expect(found()).toEqual(['1 bad']);
  const advice = closeFindings('2026-06').find(({ id }) => id.startsWith('twice'))?.d;
  expect(advice).toContain('debit 2101 · Accounts payable with the supplier, credit 5202 · Rent. Then open the bill');
  const lines = [
    { acc: '2101', dr: 115, ct: 'sup' },
    { acc: '5202', cr: 115 },
  ];
  // The entry follows the advice: it takes the cost off 5202 and leaves the supplier a debit of
  // 115. Setting that against the bill is what makes the finding go away.
  postEntry({ date: '2026-06-30', memo: '', lines });
  setAgainst('sup', [{ doc: S.bills[0]?.id ?? '', amt: 115 }]);
  expect(closeFindings('2026-06').filter(({ id }) => id.startsWith('twice'))).toEqual([]);
});
