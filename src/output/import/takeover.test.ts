/*
 * Drives whole takeovers through the import and compares the books that come out with the balance
 * sheet of the earlier program. Text or a CSV file becomes a pending import, the check gives its
 * rows and open questions, the answers go back in as choices by row, and the run posts them. The
 * tests work on the one shared state `S`, which is opened anew before each of them, and within a
 * test every import is checked against what the earlier ones left there. What is compared are
 * totals of the balance sheet, balances of the accounts with a role, and the findings of
 * `checkBooks`, so a balance that counts twice shows up as a wrong total or as a rest in the
 * opening account.
 */
import { readFileSync } from 'node:fs';
import { beforeEach, expect, test } from 'vitest';
import { atomic } from '../../kernel/atomic.ts';
import { S } from '../../kernel/state.ts';
import { completed } from '../../kernel/steps.ts';
import { addAsset } from '../../ledger/assets/assets.ts';
import { disposeAsset } from '../../ledger/assets/disposal.ts';
import { bal, contactBal } from '../../ledger/balances/balances.ts';
import { emptyCompany } from '../../ledger/company.ts';
import { ctyApply } from '../../ledger/countries.ts';
import { acc, role } from '../../ledger/lookups.ts';
import { isTrialBalance } from '../../ledger/posting/imported-balances.ts';
import type { Account, ItemCategory } from '../../ledger/records.ts';
import { checkBooks } from '../../ledger/rules/check-books.ts';
import { as, newUser, openCompany } from '../../ledger/testing/testing.ts';
import { financialPosition } from '../../reports/reports/position.ts';
import { accCat } from '../../shell/accounts/account-categories.ts';
import { defaultRoles, defaultRules } from '../../tenancy/roles.rules.ts';
import { bCSV, bReadFile } from '../workbooks/table-file.ts';
import { everydayKinds } from './accounts/account-choices.ts';
import { type ImportRowResult, impCheck, impRun, pendingImport } from './import.ts';
import { unknownAccounts } from './import-questions.ts';
import type { PendingImport } from './kinds/import-kind.ts';

/**
 * A food importer in Cairo moves in at 30 June from another program, with that program's files: its codes mean other accounts
 * here, goods have lots and expiry dates, services stand among them, customers have paid in advance, a supplier has a deposit.
 */

function openNew(country: string): void {
  // The lists of the opened company are overwritten, so that contacts, items and projects in the
  // results can only come from the imported files.
  openCompany((d) => {
    const { accounts, warehouses } = emptyCompany();
    Object.assign(d, { accounts, warehouses, contacts: [], items: [], projects: [], requests: [] });
    Object.assign(d, { roles: defaultRoles(), approvalRules: defaultRules() });
    // One user for each default role, with the id of the role as its argument.
    d.users = d.roles.map(({ id }) => newUser(id));
    ctyApply(d, country, { currency: true });
  });
  as('admin');
}

// Egypt is the default. Tests for the Emirates call `openNew` again as their first step, which
// replaces this company before anything is imported.
beforeEach(() => openNew('EG'));

/**
 * `importDetails` goes through these in the order they are written, so customers, suppliers and
 * goods are there before the open documents that name them.
 */
const FILES = {
  customers: ['customers'],
  suppliers: ['suppliers'],
  items: ['stock'],
  openinv: ['open-invoices', 'open-bills'],
  assets: ['assets'],
} as const;

/**
 * The name may contain a folder, as in `workshop/stock`. The bytes are wrapped in a `File` because
 * the reader takes what a browser would hand over.
 */
async function upload(kind: string, name: string): Promise<PendingImport> {
  const path = `${import.meta.dirname}/takeover/${name}.csv`;
  return pendingImport(kind, name, await bReadFile(new File([readFileSync(path)], `${name}.csv`)));
}

/** What the file calls the accounts that the system posts to by itself, as the preview asks. */
const CALLED: Record<string, string> = {
  inventory: 'بضاعة بالمخازن',
  cash: 'الخزينة الرئيسية',
  bank: 'بنك الدلتا - جاري',
  vat_in: 'ض.ق.م على المشتريات',
  vat_out: 'ض.ق.م على المبيعات',
};

/** The answers for accounts that are neither customers, suppliers nor goods, though nothing else is known of them. */
const newAccounts = (results: readonly ImportRowResult[]): Record<number, string> =>
  Object.fromEntries(results.flatMap(({ i, x }) => (x?.choice?.proposal && x.choice.isUnclear ? [[i, x.choice.proposal]] : [])));

/** Answers the questions of the preview, takes its proposals for the others, and imports. Returns the rows with errors. */
function imported(pending: PendingImport): string[] {
  // The check runs first, as both the questions and the numbers of the rows to answer come from
  // its results.
  const results = completed(impCheck(pending));
  // For each account that the preview asks for, this looks up the row with the name in `CALLED`
  // and gives that row the code of the account. An account whose role has no name there, or whose
  // name isn't in this file, stays unanswered.
  const choices = unknownAccounts(pending, results).flatMap((account) => {
    const row = results.find(({ row }) => row.text('ar') === CALLED[account.role ?? '']);
    return row ? [[row.i, account.code] as const] : [];
  });
  // The order of the two spreads matters: where a row has both a proposal and a named account, the
  // named account wins.
  const answered = { ...pending, choices: { ...newAccounts(results), ...Object.fromEntries(choices) }, confirmed: true };
  atomic(() => completed(impRun(answered)));
  // These errors are from the check, before anything was posted. The run goes ahead in spite of
  // them, so a caller has to compare the returned list with an empty one to notice a bad row.
  return results.flatMap(({ i, err }) => (err ? `${pending.name} ${i}: ${err}` : []));
}

async function importDetails(): Promise<string[]> {
  const errors: string[] = [];
  // One file after the other, never in parallel: each is checked against books that contain the
  // one before.
  for (const [kind, names] of Object.entries(FILES)) for (const name of names) errors.push(...imported(await upload(kind, name)));
  return errors;
}

/** The balance sheet of the other program at 30 June. Its advances have accounts of their own. */
const THEIRS = { totalAssets: 21_663_003.37, totalLiabilities: 3_728_545.25, totalEquity: 17_934_458.12, profit: 2_245_511.64 };

/** The same as long as only the trial balance is there: without names, advances are set off. */
const NAMELESS = { ...THEIRS, totalAssets: 21_641_188.12, totalLiabilities: 3_706_730 };

/** The accounts and their details agree, and nothing is left over. */
function expectTheirBooks(): void {
  // The day is fixed, so this only suits the company in Cairo. Everything that was posted up to 30
  // June counts.
  expect(financialPosition('2026-06-30')).toMatchObject(THEIRS);
  // The balances of the parties are added up one by one and compared with the account that holds
  // them together. An invoice posted without its party, or a balance without its invoices, would
  // make the two differ.
  const parties = (kind: string) => S.contacts.filter((party) => party.kind === kind).map(({ id }) => contactBal(id));
  // Adding fractions leaves tiny remainders, which are rounded off to two decimals before the
  // exact comparison.
  const total = (amounts: number[]) => Number(amounts.reduce((sum, amount) => sum + amount, 0).toFixed(2));
  expect([role('ar'), role('ap'), role('inventory'), role('opening')].map((code) => bal(code))).toEqual([
    total(parties('customer')),
    total(parties('supplier')),
    6_139_453.5,
    0,
  ]);
  expect(checkBooks(S)).toEqual([]);
}

// The same file is read twice: first as a chart, which only brings the accounts, and at the end as
// the trial balance, which brings their amounts. The details come in between and are posted
// against the opening account, which has to be back at zero afterwards.
test('the files of another program, in the suggested order, give its balance sheet without a correction', async () => {
  expect(imported(await upload('coa', 'trial-balance'))).toEqual([]);
  expect(await importDetails()).toEqual([]);
  // The trial balance asks nothing again.
  const trial = await upload('ob', 'trial-balance');
  // Neither an error nor an open question may be left, since the accounts were answered when the
  // chart came in. Its result is checked here, so what `imported` returns next is not looked at.
  expect(completed(impCheck(trial)).filter(({ x, err }) => err || x?.choice?.isOpen)).toEqual([]);
  imported(trial);
  expectTheirBooks();

  // Its 1101 is a building, not the cash box.
  expect([bal('1101'), acc('1101')?.former]).toEqual([84_312.25, ['1401\tخزينه رئيسيه']]);
  // Goods with lots are left out of the list, so that the exceptions stand out: one article
  // without lots and three services, in the order of the file.
  expect(S.items.map(({ type, track }) => `${type} ${track ?? ''}`.trim()).filter((kind) => kind !== 'stock lot')).toEqual([
    'stock',
    'service',
    'service',
    'service',
  ]);
  expect(S.moves.filter(({ lot, exp }) => lot && exp)).toHaveLength(17);
  // The same files again bring nothing.
  const entries = S.entries.length;
  // Every row has to be marked as skipped. It isn't enough that there are no errors, as a row
  // without the mark would be posted a second time.
  for (const [kind, name] of [
    ['coa', 'trial-balance'],
    ['items', 'stock'],
    ['assets', 'assets'],
    ['ob', 'trial-balance'],
  ] as const)
    expect(completed(impCheck(await upload(kind, name))).filter(({ x, err }) => err || !x?.skip)).toEqual([]);
  expect(S.entries).toHaveLength(entries);
});

test('an account that was taken for a new one is chosen again for the balances', async () => {
  const chart = await upload('coa', 'trial-balance');
  // Only the proposals are taken here, without the names in `CALLED`. The goods account of the
  // file thus becomes an account of its own instead of the one with the inventory role.
  completed(impRun({ ...chart, choices: newAccounts(completed(impCheck(chart))), confirmed: true }));
  expect(await importDetails()).toEqual([]);
  const trial = await upload('ob', 'trial-balance');
  const goods = completed(impCheck(trial)).find(({ row }) => row.text('ar') === 'بضاعة بالمخازن');
  // The choice made with the trial balance has to override what the chart import settled, or the
  // goods would stand in two accounts and the opening account would keep a rest.
  completed(impRun({ ...trial, choices: { [goods?.i ?? 0]: role('inventory') } }));
  expectTheirBooks();
  expect(completed(impCheck(trial)).filter(({ x }) => !x?.skip)).toEqual([]);
});

// The reverse order: the trial balance posts the balances of parties and goods first, and the
// details that follow must replace them rather than add to them.
test('the trial balance first, and its details afterwards, give the same', async () => {
  imported(await upload('ob', 'trial-balance'));
  // Without names, assets and liabilities are both lower by 21,815.25 than in `THEIRS`, while
  // equity and profit are the same. The details bring that amount back on both sides.
  expect(financialPosition('2026-06-30')).toMatchObject(NAMELESS);
  expect(await importDetails()).toEqual([]);
  expectTheirBooks();
});

test('assets that are typed, before the trial balance or after it, count once', async () => {
  // Depreciation starts in July, the month after the takeover, so at 30 June an asset stands at
  // its cost less `openAccum`.
  const take = (ar: string, cost: number, openAccum: number, date = '2021-04-01', listed?: boolean) =>
    addAsset({ ar, en: '', cat: 'EQP', date, cost, life: 120, depStart: '2026-07', openAccum, funding: 'opening', listed });
  // The earlier program didn't have this one: its cost comes on top.
  const own = 54_000;
  take('رافعة', own, 0, '2021-04-01', false);
  // This one is in the trial balance too, so its 420,500.50 must not come on top of the account.
  take('مولد كهرباء', 420_500.5, 122_645.98);
  imported(await upload('ob', 'trial-balance'));
  const theirs = { ...NAMELESS, totalAssets: NAMELESS.totalAssets + own, totalEquity: NAMELESS.totalEquity + own };
  // The account holds the generator and the cold room, 420,500.50 + 1,875,000 = 2,295,500.50, and
  // the crane of 54,000 beside them.
  expect([financialPosition('2026-06-30'), bal('1201')]).toMatchObject([theirs, 2_295_500.5 + own]);
  // Typed after the trial balance, the cold room only gives details to a cost that is in the
  // account already. Hence the same figures are expected before and after it.
  take('غرفة تبريد', 1_875_000, 984_375);
  expect([financialPosition('2026-06-30'), bal('1201')]).toMatchObject([theirs, 2_295_500.5 + own]);
  // Assets typed in the meantime must not make the trial balance look new when it comes again.
  expect(completed(impCheck(await upload('ob', 'trial-balance'))).filter(({ x }) => !x?.skip)).toEqual([]);
  // The next one was bought since.
  take('ميزان', 5000, 0, '2026-07-10');
  expect([bal('1201'), checkBooks(S)]).toEqual([2_300_500.5 + own, []]);
});

/** The openings of a workshop in Sharjah, whose program lists accounts without headers and writes codes before names. */
const WORKSHOP = [
  ['coa', 'trial-balance'],
  ['customers', 'customers'],
  ['suppliers', 'suppliers'],
  ['items', 'price-list'],
  ['items', 'stock'],
  ['openinv', 'open-invoices'],
  ['openinv', 'open-bills'],
  ['openinv', 'deposits'],
  ['assets', 'fixed-assets'],
  ['ob', 'trial-balance'],
] as const;

test('a list of accounts without headers, with deposits and foreign invoices, gives the same balance sheet', async () => {
  openNew('AE');
  // The list is in the order of import, and the date is set on each file, as the balance sheet is
  // compared at 30 November.
  for (const [kind, name] of WORKSHOP)
    expect(imported({ ...(await upload(kind, `workshop/${name}`)), date: '2026-11-30' })).toEqual([]);

  // A customer with a deposit of 2,000 and the supplier with one of 4,270 also have open documents.
  const theirs = { totalAssets: 528_351.81, totalLiabilities: 174_338.62, totalEquity: 354_013.19, profit: 220_099.92 };
  expect(financialPosition('2026-11-30')).toMatchObject(theirs);
  // The balances of customers and suppliers are net of their deposits, while the balance sheet
  // above shows deposits on the other side.
  expect([...['ar', 'ap', 'inventory', 'opening'].map((name) => bal(role(name))), checkBooks(S)]).toEqual([
    43_225.05,
    30_478.5,
    60_156.05,
    0,
    [],
  ]);
  // Documents in the currency of the books have no `fc` and drop out. Sales come before bills, so
  // the first pair is from an invoice and the second from a bill.
  const foreign = [...S.sales, ...S.bills].flatMap(({ fc }) => fc ?? []);
  expect(foreign.map(({ cur, rate }) => [cur, rate])).toEqual([
    ['OMR', 9.54],
    ['EUR', 4.27],
  ]);
  expect(S.items.filter(({ type }) => type === 'service').map(({ code }) => code)).toEqual(['L-010', 'L-020', 'L-030']);
  expect(S.contacts.map(({ code }) => code)).toContain('C012');
});

// Builds the trial balance of such a program from the workshop's own: the two accounts for
// advances go, and the two that remain get the net balances.
test('a program without accounts for payments in advance has them among its receivables and payables', async () => {
  openNew('AE');
  const owed: Record<string, readonly [account: string, balance: string]> = {
    1100: ['Accounts receivable', '43,225.05'],
    2000: ['Accounts payable', '(30,478.50)'],
  };
  for (const [kind, name] of WORKSHOP) {
    const pending = await upload(kind, `workshop/${name}`);
    const rows = pending.rows
      .filter(([code]) => name !== 'trial-balance' || !['1150', '2050'].includes(String(code)))
      .map((row) => {
        // For other files, and for accounts that aren't in `owed`, this gives an empty list, and
        // the row is passed on unchanged.
        const [account, balance] = (name === 'trial-balance' && owed[String(row[0])]) || [];
        return account && balance ? [String(row[0]), account, String(row[2]), balance] : row;
      });
    expect(imported({ ...pending, rows, date: '2026-11-30' })).toEqual([]);
  }
  // Assets and liabilities are both 14,270 lower than with separate accounts for advances, so
  // equity stays at 354,013.19.
  expect(financialPosition('2026-11-30')).toMatchObject({ totalAssets: 514_081.81, totalLiabilities: 160_068.62 });
});

/** What a company has at 30 June. The register and the goods are divided in another way than the accounts. */
const SHOP: Readonly<Record<string, string>> = {
  ob: `Account,Type,Debit,Credit
Bank,Asset,"50,000.25",
Customers,Asset,"9,100.50",
Inventory,Asset,"7,000.40",
Advances to suppliers,Asset,400.10,
Cars and trucks,Fixed asset,"90,500.75",
Accumulated depreciation - Cars and trucks,Fixed asset,,"30,200.35"
Shop fittings,Fixed asset,"40,000.00",
Accumulated depreciation - Shop fittings,Fixed asset,,"10,000.00"
Land,Fixed asset,"100,000.00",
Suppliers,Liability,,"5,100.30"
Advances from customers,Liability,,800.20
Share capital,Equity,,"200,000.00"
Sales,Revenue,,"80,000.00"
Salaries,Expense,"29,098.85",`,
  openinv: `Name,Type,Number,Date,Open amount
Sara,Invoice,1,2026-05-01,"9,100.50"
Omar,Advance payment,,2026-06-01,-800.20
Mill,Bill,7,2026-05-01,"5,100.30"
Mill,Advance payment,,2026-06-01,-400.10
Omar,Invoice,2,2026-07-05,70.70`,
  items: 'Name,Category,Qty,Cost\nFlour,Food,10,600.04\nCups,General,10,100',
  assets: `Asset,Category,Purchase date,Cost,Accumulated depreciation,Useful life (years)
Van,Delivery fleet,2023-01-10,"60,500.75","20,200.35",10
Pickup,Delivery fleet,2023-01-10,"30,000.00","10,000.00",10
Shelves,Interior,2023-01-10,"40,000.00","10,000.00",10
Scale,Scales,2026-07-05,30.00,,10`,
};

test.each([
  'ob, openinv, items, assets',
  'assets, ob, items, openinv',
  'items, openinv, ob, assets',
  'openinv, assets, items, ob',
])('the balance sheet is the same after %s, and sold assets leave nothing behind', (kinds) => {
  openNew('AE');
  // A second goods account without a role. Flour goes there through its category and cups to the
  // usual one, while the trial balance has a single inventory of 6,000.40 + 1,000 = 7,000.40.
  S.accounts.push({ ...(acc(role('inventory')) as Account), code: '1190', role: null, ar: 'Food', en: 'Food' });
  S.itemCats.push({ ...(S.itemCats[0] as ItemCategory), id: 'FOOD', code: 'FOOD', ar: 'Food', en: 'Food', invAcc: '1190' });
  // Parties come first in every order, as the open documents refer to them by name.
  for (const [kind, names] of [
    ['customers', 'Sara\nOmar'],
    ['suppliers', 'Mill'],
  ] as const)
    imported(pendingImport(kind, '', [{ name: '', rows: bCSV(`Name\n${names}`) }]));
  for (const kind of kinds.split(', '))
    expect(imported({ ...pendingImport(kind, '', [{ name: '', rows: bCSV(SHOP[kind] ?? '') }]), date: '2026-06-30' })).toEqual(
      [],
    );

  // Assets are the debits less both depreciations, and profit is 80,000 - 29,098.85 = 50,901.15.
  // The later invoice of 70.70 and the scale of 30.00 aren't in these figures, but leave 100.70 in
  // the opening account.
  expect(financialPosition('2026-06-30')).toMatchObject({ totalAssets: 256_801.65, totalLiabilities: 5900.5, profit: 50_901.15 });
  // Omar's second invoice and the scale are later business.
  expect([contactBal(S.contacts[0]?.id ?? ''), bal(role('opening')), checkBooks(S)]).toEqual([9100.5, 100.7, []]);
  // Disposal takes cost and depreciation out of the accounts of each asset. Had the register and
  // the trial balance used different accounts, a rest would stay in one of them. Land isn't in the
  // register and therefore remains.
  for (const { id } of S.assets) disposeAsset(id, { date: '2026-07-10', proceeds: 0 });
  expect(S.accounts.filter(({ code, postable }) => postable && accCat(code) === 'fix' && bal(code)).map(({ ar }) => ar)).toEqual([
    'Land',
  ]);
});

test.each(['ob, City, Ministry, ob', 'City, ob, Ministry', 'Ministry, City, ob'])(
  'another account of customers is asked about, and each list of invoices counts once: %s',
  (order) => {
    openNew('AE');
    // Both lists use the same number and day on purpose: only customer and amount tell the
    // invoices apart.
    const list = (party: string, amount: string): string => `Customer,Number,Date,Open amount\n${party},1,2026-05-01,"${amount}"`;
    const files: Record<string, string> = {
      ob: `Account,Type,Debit,Credit
Accounts receivable,Asset,"31,500.00",
Government sector,Asset,"8,715.25",
Prepaid rent,Asset,"8,000.00",
Share capital,Equity,,"48,215.25"`,
      City: list('City', '31,500.00'),
      Ministry: list('Ministry', '8,715.25'),
    };
    const read = (kind: string, text: string) => pendingImport(kind, '', [{ name: '', rows: bCSV(text) }], 0, '2026-06-30');
    // Choices go by the row in the file, with the headers as row 1. Row 3 is the government
    // sector, which is answered as money that customers owe.
    imported(read('customers', 'Name\nCity\nMinistry'));
    // Prepaid rent is on no invoice: its proposal is taken.
    const choices = { 3: String(everydayKinds().find(([, label]) => label === 'What customers owe')?.[0]) };
    for (const name of order.split(', ')) {
      const pending = { ...read(name === 'ob' ? name : 'openinv', files[name] ?? ''), confirmed: true };
      // The question is expected only while no trial balance is in the books. Invoice lists, and
      // the trial balance when it comes again, have to pass without one.
      const open = completed(impCheck(pending)).flatMap(({ i, x }) => (x?.choice?.isOpen ? String(i) : []));
      // What was answered once isn't asked again.
      expect(open).toEqual(name === 'ob' && !S.entries.some(isTrialBalance) ? Object.keys(choices) : []);
      completed(impRun(open.length ? { ...pending, choices } : pending));
    }
    // Both customer accounts end up in one balance, 31,500 + 8,715.25 = 40,215.25, and the prepaid
    // rent of 8,000 makes up the rest of the assets.
    expect([financialPosition('2026-06-30').totalAssets, bal(role('ar')), bal(role('opening')), checkBooks(S)]).toEqual([
      48_215.25,
      40_215.25,
      0,
      [],
    ]);
  },
);

test('a register up to 1 January goes on with January, and its difference from the trial balance is posted alone, once', () => {
  openNew('AE');
  // Account 250 is the sum of 251 and 252, 20,200.35 + 10,000 = 30,200.35, and debits and credits
  // only agree if it is counted without them. The register has 20,200.85 for the van, which is
  // 0.50 more than the accounts.
  const files = {
    assets: `Asset,Category,Purchase date,Cost,Accumulated depreciation,Useful life (years)
Van,Vehicles,2023-01-10,"60,500.75","20,200.85",10
Machine,Equipment,2023-01-10,"30,000.00","10,000.00",10
Shelves,Furniture,2025-12-20,"4,000.00",,`,
    ob: `Code,Account,Type,Debit,Credit
210,Vehicles,Fixed asset,"60,500.75",
220,Equipment,Fixed asset,"30,000.00",
230,Furniture,Fixed asset,"4,000.00",
250,Accumulated depreciation,Fixed asset,,"30,200.35"
251,Accumulated depreciation - Vehicles,Fixed asset,,"20,200.35"
252,Accumulated depreciation - Equipment,Fixed asset,,"10,000.00"
300,Share capital,Equity,,"64,300.40"`,
  };
  for (const kind of ['assets', 'ob', 'ob'] as const)
    imported({ ...pendingImport(kind, '', [{ name: '', rows: bCSV(files[kind]) }]), date: '2026-01-01' });
  // Depreciation goes on in the month of the takeover itself, as it is the first day of that
  // month. This also holds for the shelves, which have neither depreciation nor a useful life in
  // the file.
  expect(S.assets.map(({ depStart }) => depStart)).toEqual(['2026-01', '2026-01', '2026-01']);
  const [trial, another] = S.entries.filter(isTrialBalance);
  // The costs agree with the register, so no line is posted for them. The 0.50 corrects
  // depreciation, and 64,299.90 offsets what the assets left in the opening account: 94,500.75 -
  // 30,200.85.
  expect(trial?.lines.map(({ acc: code, dr, cr }) => [acc(code)?.en, dr - cr])).toEqual([
    ['Accumulated depreciation', 0.5],
    ['Share capital', -64_300.4],
    ['Opening balance equity', 64_299.9],
  ]);
  expect([another, bal(role('opening'))]).toEqual([undefined, 0]);
});

test('an account with the amount of the imported goods is shown as their account, and nobody is asked which one is', () => {
  openNew('AE');
  imported({ ...pendingImport('items', '', [{ name: '', rows: bCSV('Name,Qty,Cost\nFlour,10,600.04') }]), date: '2025-12-31' });
  // Only checks and never imports, so both calls see the same books. That is also why the second
  // text may have debits and credits that don't agree.
  function check(sundry: string) {
    const text = `Account,Debit,Credit\nCentral depot,"6,000.40",\nSundry,"${sundry}",\nShare capital,,"6,500.50"`;
    const pending = pendingImport('ob', '', [{ name: '', rows: bCSV(text) }]);
    const results = completed(impCheck(pending));
    const asked = unknownAccounts(pending, results).map((account) => account.role);
    return [results[0]?.x?.choice?.value, results.filter(({ x }) => x?.choice?.isOpen).length, asked.includes('inventory')];
  }
  // 10 at 600.04 make 6,000.40, which is the amount of the depot alone. It gets the inventory
  // account without a question, and the one open row is the sundry account.
  expect(check('500.10')).toEqual([role('inventory'), 1, false]);
  // Either of two accounts with the amount may hold the goods.
  expect(check('6,000.40')).toEqual(['', 2, true]);
});

test('balances of suppliers that come again leave out advances that have an account of their own', () => {
  openNew('AE');
  for (const [kind, text] of [
    ['ob', SHOP['ob']],
    ['suppliers', 'Name\nMill'],
    ['openinv', 'Supplier,Type,Date,Open amount\nMill,Advance payment,2026-06-01,-400.10'],
    ['openinv', 'Supplier,Balance\nMill,"5,000.30"'],
    ['openinv', 'Supplier,Balance\nMill,"5,100.30"'],
  ] as const)
    imported({ ...pendingImport(kind, '', [{ name: '', rows: bCSV(text ?? '') }]), date: '2026-06-30' });
  // The second list of balances replaces the first: 5,100.30 less the advance of 400.10 is
  // 4,700.20. Added up, the two lists would give 9,700.50.
  expect(contactBal(S.contacts[0]?.id ?? '')).toBe(4700.2);
});

test('goods bring their warehouses, and a price list that follows brings their prices', () => {
  const list = (name: string, rows: string[][]) => pendingImport('items', name, [{ name, rows }]);
  // One article in two warehouses has a row for each, which must give one item with stock of 20 +
  // 30 = 50.
  const stock = list('Stock', [
    ['Code', 'Name', 'Warehouse', 'Qty', 'Cost'],
    ['1', 'Flour', 'Port', '2', '10'],
    ['1', 'Flour', 'Town', '3', '10'],
  ]);
  const prices = list('Prices', [
    ['Code', 'Name', 'Price'],
    ['1', 'Flour', '15'],
  ]);
  // Both files come twice, in turns: the stock must not be added again, and the list without
  // prices must not remove the price.
  for (const pending of [{ ...stock, date: '2026-03-31' }, prices, stock, prices]) imported(pending);
  // A new import starts with the day that was set for the earlier one.
  expect(list('Prices', []).date).toBe('2026-03-31');
  expect(S.warehouses.map(({ en }) => en)).toEqual(['Port', 'Town']);
  expect([S.items.map(({ price }) => price), bal(role('inventory'))]).toEqual([[15], 50]);
});
