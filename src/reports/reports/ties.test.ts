/*
 * Tests that the statements, registers and ledgers agree with one another and with the journal.
 * differences computes the gap between each report and the books for a period and returns those
 * that are not zero, so an empty object means agreement. One test runs it over random periods of
 * companies built by random operations, the other over fixed periods of the demo company. Both
 * finish by comparing receivables and payables aging with the control accounts.
 */
import { expect, test } from 'vitest';
import { demoCompany } from '../../assistant/demo-company/demo-company.rules.ts';
import { seeded } from '../../kernel/random.ts';
import { S, setS } from '../../kernel/state.ts';
import { TErr } from '../../kernel/texts.ts';
import { balMap, eachLine, invGL, profitFor, signed, typeTotal } from '../../ledger/balances/balances.ts';
import { generalLedger } from '../../ledger/balances/general-ledger.ts';
import { addDays, fyStartFor } from '../../ledger/dates.ts';
import { r2, sum } from '../../ledger/money.ts';
import { postEntry } from '../../ledger/posting/posting.ts';
import type { JournalLine } from '../../ledger/records.ts';
import { inTransit } from '../../ledger/stock/awaited-goods.ts';
import { anything, openBusyCompany } from '../../ledger/testing/random-operations.ts';
import { post } from '../../ledger/testing/testing.ts';
import { statementRows } from '../../shell/master-data/statement.ts';
import { aging, agingSum, cashBal } from '../periods.ts';
import { finSnap } from '../snapshot.ts';
import { assetRegister } from './asset-register.ts';
import { cashDays, cashWithin } from './cash-days.ts';
import { cashFlow } from './cash-flow.ts';
import { payrollMonths } from './payroll-summary.ts';
import { financialPosition } from './position.ts';
import { profitStatement } from './profit.ts';
import { stockByCategory } from './stock-reports.ts';
import { trialBalance } from './trial-balance.ts';

/** The difference between each statement and the books; empty when they agree. */
function differences(from: string, to: string): Record<string, number> {
  // Balances from the beginning up to the end date; moved below holds just the movement within the
  // period. Mixing up the two would break the checks on closing figures or on payroll.
  const map = balMap({ to });
  const of = (role: string): number => {
    const code = S.accounts.find((account) => account.role === role)?.code ?? '';
    return signed(code, map.get(code));
  };
  const moved = balMap({ from, to });
  const profit = profitFor({ from, to }).net;
  const trial = trialBalance({ from, to });
  const total = (key: 'openDr' | 'openCr' | 'dr' | 'cr' | 'closeDr' | 'closeCr'): number => sum(trial, (row) => row[key]);
  const position = financialPosition(to);
  const cash = cashFlow({ from, to });
  const moves = cashWithin(cashDays(), { from, to });
  const snapshot = finSnap(from, to);
  const parties = (kind: string): number =>
    sum(S.contacts, (party) => (party.kind === kind ? statementRows(party.id, from, to).close : 0));
  // Credit balances on receivables and debit balances on payables stand on the other side of the statement.
  const inAdvance = (role: string, side: 1 | -1): number => {
    // Adds up each party's balance on the account and returns the sum of those on the wrong side.
    // Customers at 300 and -50 net to 250 on the account, while the statement shows 300 as
    // receivable and 50 as a liability, so the result is 50.
    const balances = new Map<string, number>();
    const account = S.accounts.find((account) => account.role === role)?.code;
    const count = ({ acc, ct, dr, cr }: JournalLine) => {
      if (acc === account) balances.set(ct, (balances.get(ct) ?? 0) + side * (dr - cr));
    };
    eachLine(count, { to });
    return sum([...balances.values()], (balance) => Math.max(0, -balance));
  };
  const [fromCustomers, toSuppliers] = [inAdvance('ar', 1), inAdvance('ap', -1)];
  // Moving these balances across raises assets and liabilities by the same amount, which is why
  // both position checks subtract the full sum while equity is unaffected.
  const advances = r2(fromCustomers + toSuppliers);
  // Each entry is written to come out at zero, and its key names the check that failed. The profit
  // of the year runs from the start of the fiscal year, not from the start of the period. Goods in
  // transit are added to the stock because the inventory accounts already include them although no
  // warehouse holds them.
  const found = {
    'trial balance, opening': total('openDr') - total('openCr'),
    'trial balance, movement': total('dr') - total('cr'),
    'trial balance, closing': total('closeDr') - total('closeCr'),
    'trial balance, accounts': sum(trial, ({ id, closeDr, closeCr }) => {
      // The absolute value keeps an error on one account from being cancelled by the opposite
      // error on another. An account without entries counts as zero.
      const { dr, cr } = map.get(id) ?? { dr: 0, cr: 0 };
      return Math.abs(closeDr - closeCr - dr + cr);
    }),
    'position, both sides': position.totalAssets - position.totalLiabilities - position.totalEquity,
    'position, assets': position.totalAssets - typeTotal('asset', map) - advances,
    'position, liabilities': position.totalLiabilities - typeTotal('liability', map) - advances,
    'position, profit of the year': position.profit - profitStatement({ from: fyStartFor(to), to }).profit.now,
    'profit or loss': profitStatement({ from, to }).profit.now - profit,
    'cash flow, opening': cash.opening - cashBal(addDays(from, -1)),
    'cash flow, closing': cash.closing - cashBal(to),
    'cash flow, change': cash.opening + sum(cash.lines, (line) => line.amount) - cash.closing,
    'cash bridge': cash.opening + moves.op + moves.inv + moves.fin - cash.closing,
    'cash bridge, money in and out': cash.opening + moves.receipts - moves.payments - cash.closing,
    'ratios, profit': snapshot.net - profit,
    'ratios, assets': snapshot.c.ta - position.totalAssets,
    'ratios, equity': snapshot.c.eq - position.totalEquity,
    'ratios, receivables': snapshot.c.ar - of('ar') - fromCustomers,
    'ratios, payables': snapshot.c.ap - of('ap') - toSuppliers,
    'ledgers of all accounts': sum([...generalLedger({ from, to }).values()], (ledger) => ledger.close),
    'customers and suppliers': parties('customer') - parties('supplier') - of('ar') + of('ap'),
    stock: sum(stockByCategory(to), (group) => sum(group.stock, (row) => row.value)) - invGL({ to }) + inTransit(to),
    // Final settlements add the pay for leave that was left.
    payroll:
      sum(payrollMonths({ from, to }), (month) => month.gross) +
      sum(S.settlements, ({ date, leaveAmt, salAmt }) => (date >= from && date <= to ? leaveAmt + salAmt : 0)) -
      sum(['5101', '5201'], (code) => signed(code, moved.get(code))),
  };
  // Rounding first drops the tiny remainders of floating point sums.
  return Object.fromEntries(Object.entries(found).filter(([, difference]) => r2(difference) !== 0));
}

/** A manual entry that puts a customer on payables or a supplier on receivables, or takes them off again. */
function onOtherAccount(random: () => number): void {
  // Swapping the two names turns the entry round, so the same code can build such a balance up or
  // reduce it. A roll of 0.25 for the amount gives 125.
  const [dr, cr] = random() < 0.5 ? ['dr', 'cr'] : ['cr', 'dr'];
  const [acc, ct] = random() < 0.5 ? ['2101', 'cust'] : ['1103', 'sup'];
  const amount = Math.ceil(random() * 500);
  const lines = [
    { acc, ct, [dr]: amount },
    { acc: '1102', [cr]: amount },
  ];
  // Up to 189 days after 1 January, so the last possible date is 9 July.
  postEntry({ date: addDays('2026-01-01', Math.floor(random() * 190)), lines });
}

test.each([
  [11, 'SAR', '01-01'],
  [12, 'OMR', '04-01'],
])('after hundreds of random operations all statements agree with the books (seed %d, %s)', (seed, currency, fyStart) => {
  // One seeded sequence drives the operations, their order and the periods, so a failure repeats
  // exactly. An extra call to random shifts everything that follows it.
  const random = seeded(seed);
  openBusyCompany((d) => {
    Object.assign(d.settings, { currency, fyStart });
    // Accounts outside the groups of the standard chart.
    const own = { parent: null, postable: true, active: true, role: null, ar: '' };
    // Their type alone tells which side of the statement they belong to, as no parent or role
    // does.
    d.accounts.push(
      { ...own, code: '6', type: 'asset', en: 'Works of art' },
      { ...own, code: '7', type: 'liability', en: 'Trusts' },
    );
  });
  for (let step = 0; step < 500; step++)
    try {
      // About 10 of the 500 steps post to the account of the other kind of party.
      if (random() < 0.02) onOtherAccount(random);
      else anything(random)();
    } catch (error) {
      // A TErr is the program refusing an operation, which random input is bound to cause. Any
      // other error is a real failure and must end the test.
      if (!(error instanceof TErr)) throw error;
    }
  // The random steps may have locked a period, and the February entry below has to go through.
  // That entry gives the two added accounts a balance, without which they would test nothing.
  S.settings.lockDate = '';
  post('2026-02-10', '6', '7', 900);

  // Days run from 25 December 2025 to 11 August 2026, so some periods begin in the year before.
  const day = (): string => addDays('2025-12-25', Math.floor(random() * 230));
  for (let n = 0; n < 25; n++) {
    // ISO dates sort as text, which puts the earlier day first. Both may be the same day.
    const [from = '', to = ''] = [day(), day()].sort();
    // The dates stand on both sides so that a failure prints the period it belongs to.
    expect({ from, to, ...differences(from, to) }).toEqual({ from, to });
  }

  // What parties owe after the amounts on account equals the control accounts.
  const end = '2027-01-01';
  const control = (code: string): number => signed(code, balMap().get(code));
  const owed = (kind: 'ar' | 'ap'): number => agingSum(aging(kind, end), 'total');
  // Just the difference is compared, because customers may stand on payables here and suppliers on
  // receivables. Each side alone need not match its control account.
  expect(owed('ar') - owed('ap')).toBeCloseTo(control('1103') - control('2101'), 3);
});

test.each([
  ['2026-01-01', '2026-03-31'],
  ['2026-04-01', '2026-06-30'],
  ['2026-07-01', '2026-09-30'],
  ['2026-01-01', '2026-10-31'],
])('the statements of the demo company agree with its books from %s to %s', (from, to) => {
  setS(demoCompany());
  expect(differences(from, to)).toEqual({});
  const registers = [
    agingSum(aging('ar', to), 'total'),
    agingSum(aging('ap', to), 'total'),
    sum(assetRegister(to), (row) => row.book),
  ];
  const closing = balMap({ to });
  const of = (code: string): number => signed(code, closing.get(code));
  // Leased assets are not in the register.
  const leased = sum(S.accounts, ({ type, role, code }) => {
    const { dr, cr } = closing.get(code) ?? { dr: 0, cr: 0 };
    return type === 'asset' && role?.startsWith('rou_') && dr - cr;
  });
  // Here each register must match its own account, a stricter check than the difference used after
  // the random operations.
  expect(registers).toEqual([of('1103'), of('2101'), r2(of('12') - leased)]);
});
