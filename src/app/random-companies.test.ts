/*
 * Drives seeded companies through random work, then sets two separate answers side by side: what a
 * report computes, and what `added` totals from S.entries. `differences` does this for a period,
 * `openRecords` for leases, claims, subscriptions and pay as they stand after the work. Both keep
 * what disagrees, so an empty result means agreement. They read the shared state S, so a company
 * has to be opened and worked through before anything is compared.
 */
import { beforeAll, expect, test } from 'vitest';
import { consolidatedStatements } from '../extensions/consolidation/consolidated-statements.ts';
import { consolidate } from '../extensions/consolidation/consolidation.ts';
import { lsSchedule } from '../extensions/leases/lease-schedule.rules.ts';
import { lsPosted } from '../extensions/leases/leases.rules.ts';
import { lsAccs } from '../extensions/leases/leases.ts';
import { withheldTaxes } from '../extensions/withholding/withholding-report.ts';
import { zakatCalc } from '../extensions/zakat/zakat.ts';
import { payDifferences } from '../hr/testing/random-pay.ts';
import { seeded } from '../kernel/random.ts';
import { S } from '../kernel/state.ts';
import { ccActuals } from '../ledger/balances/centre-actuals.ts';
import { addDays, fyStartFor, monthEnd, ymOf } from '../ledger/dates.ts';
import { r2, sum } from '../ledger/money.ts';
import { OPENING } from '../ledger/posting/imported-balances.ts';
import { invAccounts } from '../ledger/posting/item-accounts.ts';
import { lineCalc } from '../ledger/posting/lines.ts';
import type { AccountType, JournalEntry } from '../ledger/records.ts';
import { checkBooks } from '../ledger/rules/check-books.ts';
import { inTransit } from '../ledger/stock/awaited-goods.ts';
import { reconcile } from '../ledger/testing/reconcile.ts';
import { vatReturn } from '../ledger/vat/vat.ts';
import { bgCompare } from '../management/budgets/budgets.ts';
import { claimTot } from '../management/claims/claims.rules.ts';
import type { Period } from '../reports/periods.ts';
import { assetRegister } from '../reports/reports/asset-register.ts';
import { cashDays, cashWithin } from '../reports/reports/cash-days.ts';
import { cashFlow } from '../reports/reports/cash-flow.ts';
import { financialPosition } from '../reports/reports/position.ts';
import { profitStatement } from '../reports/reports/profit.ts';
import { stockByCategory } from '../reports/reports/stock-reports.ts';
import { trialBalance } from '../reports/reports/trial-balance.ts';
import { finSnap } from '../reports/snapshot.ts';
import { statementRows } from '../shell/master-data/statement.ts';
import { performanceIn } from '../trading/reps/rep-performance.ts';
import { installAllModules } from './testing/all-modules.ts';
import { openWholeCompany, workThrough } from './testing/random-work.ts';

/**
 * Companies in which everything happens, in all subsystems and on one ledger. Whatever a report says, adding up the
 * entries by hand says, too. For a long run: `COMPANIES=200 STEPS=1000`; `FIRST=57` begins with that company.
 */

const COMPANIES = Number(process.env['COMPANIES'] ?? 3);
/**
 * A company's number is also its seed, so COMPANIES=1 with FIRST=57 runs that one company again.
 */
const FIRST = Number(process.env['FIRST'] ?? 1);
/**
 * More steps do not make the year longer: they are packed closer into the same 340 days, and the
 * time limit below grows with them.
 */
const STEPS = Number(process.env['STEPS'] ?? 300);

beforeAll(installAllModules);

/** Debits less credits by account, straight from the entries. */
function added(counts: (entry: JournalEntry) => boolean): (isAsked: (code: string) => boolean) => number {
  // The totals are made once, when `added` is called, and the function it returns can then be
  // asked about several sets of accounts. Entries posted afterwards are not in them.
  const totals = new Map<string, number>();
  for (const entry of S.entries)
    if (entry.status === 'posted' && counts(entry))
      for (const { acc, dr, cr } of entry.lines) totals.set(acc, (totals.get(acc) ?? 0) + dr - cr);
  // Rounded once at the end, so that floating point remainders of many additions do not show up as
  // a difference. A balance in credit is negative: 300 debited and 500 credited give -200.
  return (isAsked) => r2([...totals].reduce((total, [code, amount]) => total + (isAsked(code) ? amount : 0), 0));
}

const ofType = (...types: AccountType[]): ((code: string) => boolean) => {
  const codes = new Set(S.accounts.filter(({ type }) => types.includes(type)).map(({ code }) => code));
  return (code) => codes.has(code);
};
/**
 * An account without a role is treated as having the role '', which none of the callers here ask
 * for.
 */
const ofRole = (...roles: string[]): ((code: string) => boolean) => {
  const codes = new Set(S.accounts.filter(({ role }) => roles.includes(role ?? '')).map(({ code }) => code));
  return (code) => codes.has(code);
};
const isCash = (code: string): boolean => !!S.accounts.find((account) => account.code === code)?.cash;

/** The difference between each report of a period and the entries; empty when they agree. */
function differences(period: Period): Record<string, number> {
  const { from, to } = period;
  const reversed = new Map(S.entries.map((entry) => [entry.id, entry]));
  // A reversal is judged by the entry it reverses: that of a bill counts as a bill, that of a
  // closing as a closing. Otherwise one half of the pair would be counted and the other left out.
  const origin = (entry: JournalEntry): JournalEntry => reversed.get(entry.reversalOf ?? '') ?? entry;
  const isIn = ({ date }: JournalEntry): boolean => date >= from && date <= to;
  // An entry dated on `from` belongs to the period and not to its opening balance, hence the
  // strict comparison here and the inclusive one for `end`.
  const before = added(({ date }) => date < from);
  const end = added(({ date }) => date <= to);
  // Entries that close a year carry its results to equity. If they were counted, revenue and
  // expenses would come back towards zero and no longer match the reported profit.
  const resultsFrom = (first: string, end: string) =>
    added((entry) => entry.date >= first && entry.date <= end && !origin(entry).closes);
  const results = resultsFrom(from, to);
  const ofBills = added((entry) => isIn(entry) && origin(entry).src?.t === 'bill');
  const taxed = added((entry) => isIn(entry) && origin(entry).src?.t !== 'vat');

  const trial = trialBalance(period);
  const position = financialPosition(to);
  const profit = profitStatement(period);
  const snapshot = finSnap(from, to);
  const cash = cashFlow(period);
  const moves = cashWithin(cashDays(period), period);
  const section = (key: string): number => sum(cash.lines, (line) => (line.section === key ? line.amount : 0));
  const parties = (kind: string): number =>
    sum(S.contacts, (party) => (party.kind === kind ? statementRows(party.id, from, to).close : 0));
  // A party whose balance is the wrong way round is shown on the other side of the position. With
  // customers at 400 and -100 the ledger has 300 in assets, while the report has 400 in assets and
  // 100 in liabilities. So 100 is taken off both reported totals.
  const advances = sum(S.contacts, (party) => Math.max(0, -statementRows(party.id, from, to).close));
  const vat = vatReturn(from, to);
  const centres = [...ccActuals(period).values()];
  // A group of this company alone.
  const consolidated = consolidate(from, to);
  const group = [...consolidated.T];
  const inGroup = (isAsked: (code: string) => boolean): number => sum(group, ([code, amount]) => (isAsked(code) ? amount : 0));
  // Budgets are compared by whole months, so the entries beside them have to run to the end of the
  // month of `to`, not to `to` itself.
  const [yearStart, last] = [fyStartFor(to), monthEnd(ymOf(to))];
  // Leased assets are not in the register.
  const isOwned = (code: string): boolean => code.startsWith('12') && !ofRole('rou_asset', 'rou_accdep')(code);
  // Each value has to come to zero. Reports give credit balances as positive numbers, whereas
  // `added` gives them as negative ones, so these are added and debit balances subtracted: a
  // profit of 200 meets results of -200. The trial balance sums absolute values, so that errors in
  // two accounts cannot cancel out.
  const found = {
    'trial balance, opening': sum(trial, ({ id, openDr, openCr }) => Math.abs(openDr - openCr - before((code) => code === id))),
    'trial balance, closing': sum(trial, ({ id, closeDr, closeCr }) => Math.abs(closeDr - closeCr - end((code) => code === id))),
    'position, assets': position.totalAssets - end(ofType('asset')) - advances,
    'position, liabilities': position.totalLiabilities + end(ofType('liability')) - advances,
    'position, equity': position.totalEquity + end(ofType('equity', 'revenue', 'expense')),
    'position, both sides': position.totalAssets - position.totalLiabilities - position.totalEquity,
    profit: profit.profit.now + results(ofType('revenue', 'expense')),
    'profit in ratios': snapshot.net - profit.profit.now,
    'operating profit in ratios': snapshot.opProfit - profit.operating.now,
    'profit in budgets':
      sum(bgCompare(yearStart, ymOf(to)), ({ a, act }) => (a.type === 'revenue' ? act : -act)) +
      resultsFrom(yearStart, last)(ofType('revenue', 'expense')),
    'profit for zakat': zakatCalc(to).pf + resultsFrom(yearStart, to)(ofType('revenue', 'expense')),
    'sales of representatives':
      sum(['', ...S.reps.map(({ id }) => id)], (id) => performanceIn(from, to, 'sales')(id).sales) +
      added((entry) => isIn(entry) && origin(entry).src?.t === 'sale')((code) => !ofRole('ar', 'vat_out', 'opening')(code)),
    'profit by cost centre': sum(centres, ({ rev, cost }) => rev - cost) - profit.profit.now,
    'consolidated position': consolidatedStatements(consolidated).totals.asset - position.totalAssets,
    'consolidated profit': inGroup(ofType('revenue', 'expense')) + profit.profit.now,
    'consolidation, both sides': inGroup(() => true),
    'cash, opening': cash.opening - before(isCash) - added((entry) => isIn(entry) && origin(entry).ref === OPENING)(isCash),
    'cash, closing': cash.closing - end(isCash),
    'cash, change': cash.opening + sum(cash.lines, (line) => line.amount) - cash.closing,
    'cash by activity': Math.abs(section('op') - moves.op) + Math.abs(section('inv') - moves.inv),
    customers: parties('customer') - end(ofRole('ar')),
    suppliers: parties('supplier') + end(ofRole('ap')),
    stock:
      sum(stockByCategory(to), (group) => sum(group.stock, (row) => row.value)) -
      end((code) => invAccounts().includes(code)) +
      inTransit(to),
    'output VAT': vat.outTotal + taxed(ofRole('vat_out')),
    'input VAT': vat.inTotal - taxed(ofRole('vat_in')),
    'tax withheld': sum(withheldTaxes(period), ({ amount }) => amount) + ofBills(ofRole('wht_pay')),
    // Assets may be registered without an entry for their cost, and be sold in a month that is depreciated to its end.
    'fixed assets':
      sum(assetRegister(last), ({ asset, book }) => book - (asset.funding === 'none' ? asset.cost : 0)) -
      added(({ date }) => date <= last)(isOwned),
  };
  // Agreeing lines are dropped, so that a failure names just the reports that are off, with the
  // amount.
  return { ...Object.fromEntries(Object.entries(found).filter(([, difference]) => r2(difference) !== 0)), ...reconcile(to) };
}

/** What the records of the subsystems say on the present day, beside the entries. */
function openRecords(): Record<string, unknown> {
  const now = added(() => true);
  // Approved claims with `via` 'cur' are what payDifferences is told about; claims paid in another
  // way are left out of the sum.
  const claimed = (employee: string): number =>
    sum(S.claims, (claim) =>
      claim.emp === employee && claim.status === 'ok' && claim.via === 'cur' ? claimTot(claim).total : 0,
    );
  const { liab } = lsAccs();
  const owed = sum(S.leases, (lease) => {
    if (!lease.initE) return 0;
    const { pv, rows } = lsSchedule(lease);
    // The debt is the present value plus interest less payments, for posted months alone. With a
    // present value of 1000, interest of 5 and a payment of 90, one posted month leaves 915.
    // Without a cash account the payment is not taken off, which leaves 1005.
    return pv + sum(rows, ({ ym, int, pay }) => (lsPosted(lease)[ym] ? int - (lease.cash ? pay : 0) : 0));
  });
  const prepaid = S.accounts.find(({ role }) => role === 'club_def')?.code;
  // Credit notes count against invoices. If 1200 is invoiced, 200 credited and 300 recognised, 700
  // is left, and the account has to stand at -700.
  const invoiced = sum(
    S.sales.filter(({ status }) => status === 'issued').flatMap(({ kind, lines }) => lines.map((line) => ({ kind, line }))),
    ({ kind, line }) => line.acc === prepaid && (kind === 'cn' ? -1 : 1) * lineCalc(line).net,
  );
  const found = {
    pay: payDifferences(claimed),
    'prepaid subscriptions': r2(invoiced - sum(S.clubRecs, ({ amount }) => amount) + now((code) => code === prepaid)),
    leases: r2(owed + now((code) => code === liab)),
    'work in progress': now(ofRole('wip')),
    ...reconcile('2999-12-31'),
  };
  // A finding is a number or a list: 0 and an empty list both mean agreement and are dropped.
  return Object.fromEntries(Object.entries(found).filter(([, difference]) => [difference].flat().length && difference !== 0));
}

test.each(Array.from({ length: COMPANIES }, (_, n) => n + FIRST))(
  'reports, registers and tax agree with the entries (company %i)',
  { timeout: 60_000 + STEPS * 200 },
  (seed) => {
    // The work and the periods below draw from this one sequence, so one draw more or less in any
    // step changes everything after it.
    const random = seeded(seed);
    const currency = ['SAR', 'KWD'][seed % 2] ?? '';
    // Multiples of 3 start their year in January, the others in April. Company 1 has KWD, April
    // and average cost; company 2 has SAR, April and FIFO.
    const fyStart = ['01-01', '04-01'][seed % 3 && 1] ?? '';
    openWholeCompany((d) => void Object.assign(d.settings, { currency, fyStart, costing: seed % 2 ? 'avg' : 'fifo' }));
    // workThrough is a generator and does nothing until it is read; the Set reads it to the end.
    // Equal operations give equal texts, so the size counts different kinds of work, with all
    // refusals together as one.
    const done = new Set(workThrough(random, STEPS));
    expect([checkBooks(S), openRecords()]).toEqual([[], {}]);
    expect(done.size).toBeGreaterThan(40);
    for (let n = 0; n < 20; n++) {
      // ISO dates sort as text in order of time, so `from` is never after `to`. They lie between
      // 2025-12-25 and 2027-01-08, which takes in days before and after the work.
      const [from = '', to = ''] = [0, 1].map(() => addDays('2025-12-25', Math.floor(random() * 380))).sort();
      // The dates stand on both sides, so that a failure also shows the period it was found in.
      expect({ from, to, ...differences({ from, to }) }).toEqual({ from, to });
    }
  },
);
