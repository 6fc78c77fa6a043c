/*
 * Checks the cash forecast against real postings: each test fills a fresh company through the
 * ledger's own functions, then reads cashForecast through the helper flow, which picks one source
 * on one side. The expected keys are week numbers, so they hang on the fixed calendar: week 0 runs
 * from 2026-07-13 to 07-19, week 3 begins on 08-03, and week 12 ends on 10-11. The forecast is
 * worked out again at every reading, so a test can post, read, post more and read again.
 */
import { beforeEach, expect, test } from 'vitest';
import type { ServiceContract } from '../../industries/contracts/contracts.rules.ts';
import { setClock } from '../../kernel/clock.ts';
import { S } from '../../kernel/state.ts';
import { approveBill, saveBill } from '../../ledger/documents/bills.ts';
import { issueSale, saveSale } from '../../ledger/documents/sales.ts';
import { reverseEntry } from '../../ledger/posting/posting.ts';
import type { PayrollRun } from '../../ledger/records.ts';
import { openCompany, post, refusal } from '../../ledger/testing/testing.ts';
import { settleVat } from '../../ledger/vat/vat.ts';
import type { CashForecastItem } from './cash-forecast.rules.ts';
import { type CashForecastWeek, cashForecast, deleteItem, saveAssumptions, saveItem } from './cash-forecast.ts';

/** Today is a Wednesday; the first week begins on 2026-07-13. */
beforeEach(() => {
  openCompany();
});

/**
 * Tax code Z adds nothing to the price, so the expected amounts equal the prices given here.
 */
const lines = (price: number, acc: string) => [{ desc: 'x', qty: 1, price, tax: 'Z', acc }];
const sell = (price: number, due: string) =>
  issueSale(saveSale({ ct: 'cust', date: '2026-01-10', due, lines: lines(price, '4101') }).id);
const buy = (price: number, due: string) =>
  approveBill(saveBill({ ct: 'sup', date: '2026-01-10', due, lines: lines(price, '5210') }).id);

/** The amounts of a source by week, counted from 0. */
const flow = (side: 'in' | 'out', source: string): Record<number, number> =>
  Object.fromEntries(
    cashForecast().W.flatMap((week: CashForecastWeek, at) => (week[side][source] ? [[at, week[side][source]]] : [])),
  );

// The border is today, not Monday: the invoice due on 07-14 is overdue although its date lies in
// week 0. 70% of 100.01 is 70.007, rounded to 70.01 and halved into 35.01 and 35, so the odd cent
// goes to the first half.
test('invoices come in when they are due, and a part of the overdue ones in the two weeks after', () => {
  sell(100, '2026-07-15');
  sell(40, '2026-08-03');
  sell(100.01, '2026-07-14');
  expect([flow('in', 'ar'), flow('in', 'od')]).toEqual([
    { 0: 100, 3: 40 },
    { 1: 35.01, 2: 35 },
  ]);
  // A share of 400 is cut to 100, so the whole 100.01 is expected.
  saveAssumptions(0, 400);
  expect(flow('in', 'od')).toEqual({ 1: 50.01, 2: 50 });
  saveAssumptions(0, 0);
  expect(flow('in', 'od')).toEqual({});
});

// 2026-10-11 is the last Sunday of the forecast, so the bill due a day later is left out.
test('overdue bills are paid this week, later ones when they are due', () => {
  buy(30, '2026-02-01');
  buy(20, '2026-10-11');
  buy(10, '2026-10-12');
  expect(flow('out', 'ap')).toEqual({ 0: 30, 12: 20 });
});

test('what is owed for payrolls is paid first; the latest one is repeated, with social insurance in the middle of the next month', () => {
  const run = (period: string, net: number) =>
    ({ id: period, period, status: 'posted', lines: [{ emp: 'e', net, gosiEe: 10, gosiEr: 12 }] }) as PayrollRun;
  // June is pushed before May, so the latest run must be found by its period and not by its place
  // in the list. Its 900 returns at the ends of July, August and September; the contributions of
  // 10 + 12 = 22 fall on the middle of August and of September.
  S.payrolls.push(run('2026-06', 900), run('2026-05', 700));
  post('2026-06-30', '5201', '2104', 950);
  post('2026-06-30', '5201', '2106', 44);
  expect([flow('out', 'pay'), flow('out', 'gosi')]).toEqual([
    { 0: 950, 2: 900, 7: 900, 11: 900 },
    { 0: 44, 4: 22, 9: 22 },
  ]);
});

// The second quarter owes 150 - 50 = 100, due at the end of July in week 2. The 30 of July belongs
// to the third quarter, due at the end of October and so beyond week 12 at first.
test('VAT is paid at the end of the month after its quarter, also when that is settled', () => {
  post('2026-05-02', '1101', '2102', 150);
  post('2026-05-02', '1104', '1101', 50);
  post('2026-07-02', '1101', '2102', 30);
  expect(flow('out', 'vat')).toEqual({ 2: 100 });
  settleVat('2026-04-01', '2026-06-30');
  expect(flow('out', 'vat')).toEqual({ 2: 100 });
  post('2026-07-10', '2103', '1102', 100);
  expect(flow('out', 'vat')).toEqual({});
  // From 09-10 the first week begins on 09-07, which brings 10-31 into week 7.
  setClock(() => Date.parse('2026-09-10T12:00:00'));
  expect(flow('out', 'vat')).toEqual({ 7: 30 });
});

// The 70 and its reversal carry the same date and cancel out, so just the 600 shows in week 3. The
// opening cash stays at 1000 until then.
test('a cheque that is written ahead lowers the cash on its day, not today, unless it is cancelled', () => {
  post('2026-07-01', '1102', '3101', 1000);
  post('2026-08-03', '2101', '1102', 600);
  reverseEntry(post('2026-08-03', '2101', '1102', 70).id, '2026-08-03');
  expect([flow('in', 'ahead'), flow('out', 'ahead')]).toEqual([{}, { 3: 600 }]);
  const { open, W } = cashForecast();
  expect([open, W[2]?.close, W[3]?.close]).toEqual([1000, 1000, 400]);
});

// With terms of 30 days, the invoice of 08-01 comes in on 08-31, in week 7, and that of 09-01 on
// 10-01, in week 11. The one of 10-01 would come too late to count.
test('contracts are collected after the terms of the client', () => {
  const contract = { id: 'K1', ct: 'cust', start: '2026-01-01', end: '', cycle: 'm', advance: true, status: 'active' } as const;
  S.contracts.push({ ...contract, next: '2026-08-01', lines: lines(500, '4101') } as unknown as ServiceContract);
  expect(flow('in', 'con')).toEqual({ 7: 500, 11: 500 });
});

// The 31st becomes 30 September in a shorter month, an item begun in April skips the dates already
// past, and the end date itself still counts.
test.each<[string, Partial<CashForecastItem>, Record<number, number>]>([
  ['once', { date: '2026-07-20' }, { 1: 5 }],
  ['monthly on the 31st', { date: '2026-07-31', rep: 'm' }, { 2: 5, 7: 5, 11: 5 }],
  ['monthly since April', { date: '2026-04-10', rep: 'm' }, { 4: 5, 8: 5, 12: 5 }],
  ['weekly until its end', { date: '2026-07-15', rep: 'w', end: '2026-08-05' }, { 0: 5, 1: 5, 2: 5, 3: 5 }],
])('an item of users counts %s', (_name, item, expected) => {
  saveItem({ desc: 'Rent', date: '', rep: 'n', amt: 5, end: '', ...item }, '');
  const [saved] = S.cfItems;
  expect(flow('in', `man:${saved?.id}`)).toEqual(expected);
  deleteItem(saved?.id ?? '');
  expect(S.cfItems).toEqual([]);
});

// The bill of 700 takes week 1 from 1000 to 300, week 2 stays there, and 600 lifts week 3 to 900.
// With a minimum of 500, that leaves weeks 1 and 2 as low.
test('each week opens with the balance of the one before, and low weeks are named', () => {
  post('2026-07-01', '1101', '3101', 1000);
  buy(700, '2026-07-20');
  sell(600, '2026-08-03');
  saveAssumptions(500, 70);
  const { W, open, low } = cashForecast();
  expect([open, ...W.slice(0, 4).map(({ close }) => close)]).toEqual([1000, 1000, 300, 300, 900]);
  expect([W.length, W[0]?.from, W[0]?.to, ...low.map(({ from }) => from)]).toEqual([
    13,
    '2026-07-13',
    '2026-07-19',
    '2026-07-20',
    '2026-07-27',
  ]);
});

test('an item needs a description and an amount', () => {
  const item = { desc: 'Rent', date: '2026-07-20', rep: 'n', amt: 0, end: '' } as const;
  expect(refusal(() => saveItem(item, ''))).toBe('Enter a description and amount');
});
