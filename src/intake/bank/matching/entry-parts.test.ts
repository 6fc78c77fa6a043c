/*
 * Checks that several bank lines can share one journal entry, as with salaries, cash from a
 * machine, customer receipts and supplier payments. Each test posts to the books first, then makes
 * bank lines with newLines and runs suggestionsFor to its end through completed, so the parts are
 * tested together with the other ways of matching. A line that takes a share of an entry shows its
 * own amount among the parts. The books and S are shared state, so a company is opened before each
 * test.
 */
import { beforeEach, expect, test } from 'vitest';
import { S } from '../../../kernel/state.ts';
import { completed } from '../../../kernel/steps.ts';
import { issueSale, saveSale } from '../../../ledger/documents/sales.ts';
import { postVoucher, type VoucherInput } from '../../../ledger/documents/vouchers.ts';
import type { PayLine } from '../../../ledger/records.ts';
import { openCompany, post } from '../../../ledger/testing/testing.ts';
import { newLines } from '../bank-import.ts';
import { suggestionsFor } from '../bank-matching.ts';

const [CASH, BANK] = ['1101', '1102'];

beforeEach(() => {
  openCompany((d) => {
    d.contacts.push({ id: 'noor', kind: 'customer', code: 'C-003', ar: 'نور', en: 'Noor Restaurants and Catering' });
  });
});

/** Customers pay on a day in July. */
const receive = (day: number, amounts: readonly number[], more: Partial<VoucherInput> = {}): void => {
  for (const amount of amounts) postVoucher({ kind: 'rcpt', date: `2026-07-0${day}`, method: BANK, amount, ct: 'cust', ...more });
};

/** What lines take of an entry. */
function found(
  ...lines: [amount: number, narrative: string, day?: number][]
): [taken: number[], confidence: number | undefined][] {
  const drafts = lines.map(([amt, desc, day = 5], at) => ({ date: `2026-07-0${day}`, desc, ref: `R${at}`, amt }));
  const added = newLines(BANK, drafts);
  const suggestions = completed(suggestionsFor(added));
  // An empty list stands both for no suggestion and for one without parts; the confidence is
  // undefined only where a suggestion gives none.
  return added.map(({ id }) => [suggestions.get(id)?.parts?.map(({ amt }) => amt) ?? [], suggestions.get(id)?.conf]);
}

test('salaries of a day, between which the bank has charged fees', () => {
  // Only neighbouring lines are added up. Fees are left out of the group, so 600 and 300 become
  // neighbours and come to 900. Starting from the purchase gives 50, 650 and 950, which misses it.
  post('2026-07-03', '2104', BANK, 900);
  const lines = found([-50, 'PURCHASE'], [-600, 'SALEM'], [-1, 'TRF FEE'], [-300, 'OMAR'], [-1, 'TRF FEE']);
  expect(lines).toEqual([
    [[], undefined],
    [[-600], 0.75],
    [[], 0.88],
    [[-300], 0.75],
    [[], 0.88],
  ]);
});

// Where isShared is false, no line may take a part. Other money fails because its entry has no
// cash account among its lines. With invoices, the line of 300 equals an open one, so it is kept
// out of the group, and 400 alone can't make 700.
test.each<[what: string, enter: () => unknown, invoices: number[], narrative: string, amounts: number[], isShared: boolean]>([
  ['cash that a machine took in parts', () => post('2026-07-04', BANK, CASH, 250), [], 'CDM DEPOSIT', [100, 100, 50], true],
  ['cash, and other money of as much', () => post('2026-07-04', BANK, '4101', 150), [], 'CDM DEPOSIT', [100, 50], false],
  ['a customer', () => receive(5, [700], { ct: 'noor' }), [], 'نور', [400, 300], true],
  ['a customer, one for an invoice', () => receive(5, [700], { ct: 'noor' }), [700, 300], 'نور', [400, 300], false],
  ['a cheque', () => receive(5, [700], { ct: 'noor', ref: '100417' }), [], 'نور', [400, 300], false],
  ['a supplier', () => receive(5, [700], { kind: 'pay', ct: 'sup' }), [], 'SUPPLIER', [-400, -300], true],
])('the bank shows a payment in parts: %s', (_, enter, invoices, narrative, amounts, isShared) => {
  enter();
  for (const price of invoices) {
    const sold = [{ desc: 'x', qty: 1, price, disc: 0, tax: 'Z' as const, acc: '4101' }];
    issueSale(saveSale({ ct: 'noor', date: '2026-07-01', lines: sold }).id);
  }
  const lines = found(...amounts.map((amount): [number, string] => [amount, narrative]));
  expect(lines.map(([taken]) => taken)).toEqual(amounts.map((amount) => (isShared ? [amount] : [])));
});

test.each([
  ['TRF FROM NOOR RESTAURANTS AND CATERING', 'noor', [[100], [50]]],
  ['CASH DEPOSIT NOOR RESTAURANTS AND CATERING', undefined, [[], []]],
])('cash that a machine took in parts, beside as much with the text "%s"', (narrative, customer, parts) => {
  // The entry of 150 can go to the two deposits as 100 + 50, or to the third line, which has the
  // full amount. The text of that line decides.
  post('2026-07-04', BANK, CASH, 150);
  issueSale(saveSale({ ct: 'noor', date: '2026-07-01', lines: [{ desc: 'x', qty: 1, price: 400, tax: 'Z', acc: '4101' }] }).id);
  const texts = [
    [100, 'CDM DEPOSIT'],
    [50, 'CDM DEPOSIT'],
    [150, narrative],
  ] as const;
  const lines = newLines(
    BANK,
    texts.map(([amt, desc]) => ({ date: '2026-07-05', desc, ref: '', amt })),
  );
  const suggestions = completed(suggestionsFor(lines));
  const [first, second, other] = lines.map(({ id }) => suggestions.get(id));
  expect(other?.ct).toBe(customer);
  expect([first, second].map((found) => found?.parts?.map(({ amt }) => amt) ?? [])).toEqual(parts);
});

// The entry is 9000 on 3 July. Lines of 4000 and 5000 equal net pays and come to it exactly, while
// the two of 70 are no salaries and drop out. When the sum falls short, only lines from the day of
// the entry on count, so 4000 is taken on 3 July but not on 2 July. Wages of 3000 and 6000 match
// no net pay, yet as neighbours they come to 9000. Rent is not a staff account, and other lines
// are grouped by single days, so nothing is taken.
test.each<[what: string, account: string, lines: [amount: number, narrative: string, day: number][], taken: number[]]>([
  [
    'with a claim and a purchase between them',
    '2104',
    [
      [-4000, 'TRF OMAR SAID', 1],
      [-70, 'TRF OMAR SAID', 2],
      [-70, 'PURCHASE', 2],
      [-5000, 'TRF PRIYA NAIR', 6],
    ],
    [-4000, -5000],
  ],
  ['one, and the other on the next statement', '2104', [[-4000, 'TRF OMAR SAID', 3]], [-4000]],
  ['an earlier one', '2104', [[-4000, 'TRF OMAR SAID', 2]], []],
  ['an advance', '2104', [[-500, 'SALARY ADVANCE OMAR SAID', 3]], []],
  [
    'wages that payroll does not know',
    '5201',
    [
      [-3000, 'SALARY SALEM', 1],
      [-6000, 'SALARY FAHAD', 6],
    ],
    [-3000, -6000],
  ],
  [
    'rent of as much',
    '5202',
    [
      [-4000, 'TRF OMAR SAID', 1],
      [-5000, 'TRF PRIYA NAIR', 6],
    ],
    [],
  ],
])('salaries that were paid in one sum, on several days: %s', (_, account, lines, taken) => {
  const staff = ['Omar Said', 'Priya Nair'].map((en, at) => ({ id: en, code: `E-${at}`, ar: '', en }));
  S.employees.push(...staff);
  // Net pays are 4000 and 5000, which together make the 9000 posted below.
  const pay = staff.map(({ id }, at) => ({ emp: id, net: 4000 + 1000 * at }) as PayLine);
  S.payrolls.push({ id: 'june', no: 'PR-1', period: '2026-06', date: '2026-06-30', lines: pay, status: 'posted' });
  post('2026-07-03', account, BANK, 9000);
  expect(found(...lines).flatMap(([parts]) => parts)).toEqual(taken);
});
