/*
 * Exercises the import of files and typed balances, from the text of a sheet to the entries in the
 * books. A text becomes a pending import, which is either checked, giving a result for each row,
 * or run, which stores it and returns a count. The tests then read the outcome from the shared
 * state S, which is set up anew before every test. Within a test the order of runs matters, since
 * an import compares its rows with what earlier ones stored. The acting user matters too: the same
 * file posts at once for one role and files an approval request for another.
 */
import { beforeEach, expect, onTestFinished, test } from 'vitest';
import { atomic, keep, recorded } from '../../kernel/atomic.ts';
import { seeded, setRandom } from '../../kernel/random.ts';
import { S } from '../../kernel/state.ts';
import { completed } from '../../kernel/steps.ts';
import { nm } from '../../kernel/texts.ts';
import { addAsset } from '../../ledger/assets/assets.ts';
import { bal, contactBal } from '../../ledger/balances/balances.ts';
import { voidBill } from '../../ledger/documents/bills.ts';
import { issueSale, saveSale } from '../../ledger/documents/sales.ts';
import { acc, cashAccounts, entry, role } from '../../ledger/lookups.ts';
import { docTotals } from '../../ledger/posting/lines.ts';
import { journalLine, saveJournalDraft } from '../../ledger/posting/posting.ts';
import type { Account } from '../../ledger/records.ts';
import { checkBooks } from '../../ledger/rules/check-books.ts';
import { cancelStockDoc, postStockDoc } from '../../ledger/stock/stock.ts';
import { as, ledgerOf, newUser, openCompany, refusal, TODAY } from '../../ledger/testing/testing.ts';
import { approveRequest, rejectRequest, withdrawRequest } from '../../tenancy/approvals/approvals.ts';
import { defaultRoles, defaultRules } from '../../tenancy/roles.rules.ts';
import type { FileSheet } from '../workbooks/file-sheet.ts';
import { bCSV } from '../workbooks/table-file.ts';
import { impMap } from './file/table-head.ts';
import { type ImportRowResult, impCheck, impRun, pendingImport, templateOf, typedImport } from './import.ts';
import { resultPanel } from './import-result.ts';
import { possibleCurrencies } from './kinds/import-invoices.ts';
import type { PendingImport } from './kinds/import-kind.ts';

beforeEach(() => {
  openCompany((d) => {
    d.roles = defaultRoles();
    d.approvalRules = defaultRules();
    d.requests = [];
    // One user per role, with the id of the role, so that `as('cfo')` and the like find someone to
    // act as.
    d.users = d.roles.map(({ id }) => newUser(id));
    // The customer files match on these two values in other spellings: "3102 4567 8900 003" is the
    // same VAT number, and 0550001201 the same phone.
    Object.assign(d.contacts[0] as object, { vat: '310245678900003', phone: '+966 55 000 1201' });
  });
  as('admin');
});

/** A pending import of this text. */
function file(k: string, text: string, choices: Partial<PendingImport> = {}): PendingImport {
  // The choices are spread last, so a test can replace the date or add what a user would pick,
  // such as a currency.
  return { ...pendingImport(k, '', [{ name: '', rows: bCSV(text) }]), date: TODAY, ...choices };
}

/**
 * Checking is a generator that may pause between steps; `completed` drives it to its end and
 * returns the results of the rows.
 */
const check = (pending: PendingImport): ImportRowResult[] => completed(impCheck(pending));
/**
 * Unlike a check this changes S. It opens no atomic block of its own here, so tests that expect a
 * refusal halfway wrap it in `atomic`.
 */
const run = (pending: PendingImport): number => completed(impRun(pending));

const LINE = { desc: 'Work', qty: 1, price: 10, tax: 'S', acc: '4104' };

/**
 * The title rows end in a line break, so a test can append its rows directly.
 */
const CHART = 'code,name,type,parent,postable\n';
const BALANCES = 'account,debit,credit\n';
const CUSTOMERS = 'code,name,vat,terms\n';
const ITEMS = 'code,name,type,barcode,opening_qty,opening_cost,warehouse\n';
const INVOICES = 'type,party,invoice_no,date,due,amount\n';
const ORDERS = 'Order ID,Created At,Customer Name,Customer Phone,Order Total,Order Status\n';

// Outcomes stand in the order of the rows. Account 77 says revenue, but its parent 770, which only
// follows later in the file, is an expense, and the parent wins. Account 6005 fails because 1101
// is an account that takes postings, not a header. The customers have eight lines but seven
// outcomes, as the line with nothing but commas yields no result.
test.each([
  [
    'coa',
    `${CHART}1109,Till,أصول,11\n1109,Till,asset,11\n77,Trade,revenue,770\n770,Group,expense\n6001,Fees,expense,11\n1101,Cash,asset,11\nA B,x,asset\n6002,,asset\n6003,x,thing\n6004,x,asset,999\n6005,x,asset,1101`,
    [
      'valid',
      'Repeated in the file',
      'valid, Type taken from the parent: Expenses',
      'valid',
      'valid, Type taken from the parent: Assets',
      'skip Exists',
      'Invalid code',
      'Name is required',
      'Type: asset/liability/equity/revenue/expense',
      'Parent not found: 999',
      'Parent must be a header account',
    ],
  ],
  [
    'ob',
    `${BALANCES}1102,"1,000",\n1103,,٥٠\n11,5,\n9999,5,\n1201,5,5\n1201,0,\n1108,7,`,
    [
      'valid',
      'valid, Its details come from “Open invoices”, before these balances or after them',
      'skip Which account is it here?',
      'skip Which account is it here?',
      'Both debit and credit',
      'skip Zero',
      'valid, Its details come from “Items & opening stock”, before these balances or after them',
    ],
  ],
  [
    'customers',
    `${CUSTOMERS}C-009,New,,\nC-010,Known,3102 4567 8900 003,\nC-001,Same code,,\nC-009,Again,,\n,,,\nC-011,,,\nC-012,Wrong,123,\n,عميل,,`,
    [
      'valid',
      'skip Exists: C-001 Customer',
      'skip Exists: C-001 Customer',
      'Repeated in the file',
      'Name is required',
      'A Saudi VAT number has 15 digits starting and ending with 3',
      'skip Exists: C-001',
    ],
  ],
  [
    'items',
    `${ITEMS}NEW,New,,123,5,2,WH-02\nTWIN,Twin,,123\nPIPE,Pipe,,,,,\nBOLT,Bolt,service,,3,1,\nX1,x,خدمة,,1\nX2,x,,,-1\nX3,x,,,1,1,WH-09\nX4,x,,,1,-2,WH-02`,
    [
      'valid',
      'Barcode in use',
      'skip Exists',
      'valid',
      'A service has no quantity',
      'Negative quantity',
      'Warehouse not found: WH-09',
      'Negative price or cost',
    ],
  ],
  [
    'openinv',
    `${INVOICES}عميل,C-001,1,2026-01-05,,100\nvendor,Supplier,1,5/1/2026,,100\nمورد,C-001,1,2026-01-05,,100\ncustomer,C-001,,2026-01-05,,1\ncustomer,C-001,2,2026-02-30,,1\ncustomer,C-001,2,2026-01-05,,0\ncustomer,C-٠٠١,١,٥/١/٢٠٢٦,,٥`,
    [
      'valid',
      'valid',
      'Supplier not found: C-001',
      'valid, Without a number',
      'Invalid date',
      'skip Zero',
      'valid, Repeated in the file',
    ],
  ],
  [
    'orders',
    `Orders of June\n\n${ORDERS}7,2026-06-01,Sara,0550001201,345,Delivered\n7,2026-06-01,Sara,,345,\n8,2026-06-01,Sara,,0,\n9,2026-06-01,Sara,,5,Refunded\n,2026-06-01,,,5,\n10,soon,,,5,`,
    [
      'valid',
      'skip Another row of the same order',
      'skip No amount',
      'skip Order status: Refunded',
      'Order number required',
      'Invalid date',
    ],
  ],
])('every row of a file of %s is told what becomes of it', (kind, text, outcomes) => {
  const before = JSON.stringify(S);
  const results = check(file(kind, text));
  // An error hides everything else, and a reason to skip hides a warning. Only a row that will be
  // imported reads "valid", with its warning behind it.
  expect(
    results.map(({ x, err }) => err || (x?.skip ? `skip ${x.skip}` : ['valid', x?.warn].filter(Boolean).join(', '))),
  ).toEqual(outcomes);
  // A check also serves as the preview, so it must leave the books exactly as they were.
  expect(JSON.stringify(S)).toBe(before);
});

test('finds columns in any order below a title block and names missing ones', () => {
  // Row and column indexes count from zero: the title block is row 0 and the headings are row 1.
  // Both الجوال and "Mobile no." mean the phone, and the first of them, column 0, gets it.
  expect(impMap(bCSV('Customers 2025\nالجوال,Mobile no.,رقم الضريبة,الاسم\n'), templateOf('customers'))).toMatchObject({
    hdr: 1,
    map: { ar: 3, phone: 0, vat: 2 },
    miss: [],
  });
  // City is absent from the required columns and phone is optional, so the name is the only one
  // reported.
  expect(impMap(bCSV('phone,city\n'), templateOf('customers')).miss.map(nm)).toEqual(['Name (Arabic)']);
  // The headings are looked for near the top only. Here they follow 40 other rows, and -1 says
  // that none were found.
  expect(impMap(bCSV(`${'x\n'.repeat(40)}name\n`), templateOf('customers')).hdr).toBe(-1);
});

// Each case gives the kind, the titles and the expected index of each column. In the first, the
// total in column 0 loses to the remaining amount in column 5 and is not mapped at all.
test.each([
  // The remaining amount is preferred to the total, whatever their order.
  ['openinv', 'المبلغ,النوع,رمز الطرف,رقم الفاتورة,التاريخ,المبلغ المتبقي', { kind: 1, party: 2, no: 3, date: 4, amt: 5 }],
  ['openinv', 'اسم العميل,رقم الفاتورة,قيمة الفاتورة,المدفوع,الباقي', { party: 0, no: 1, total: 2, paid: 3, amt: 4 }],
  ['items', 'Item,Opening stock,In,Out,Closing stock', { ar: 0, qty: 4 }],
  ['openinv', 'type,party,invoice no.,date,Amount (SAR)', { kind: 0, party: 1, no: 2, date: 3, amt: 4 }],
  // A title that only contains a known word names something else.
  ['items', 'الاسم,الرمز البريدي,تكلفة الوحدة,الرمز', { ar: 0, cost: 2, code: 3 }],
  ['customers', 'Postal code,Name (English),Name (Arabic)', { en: 1, ar: 2 }],
  ['customers', 'الرمز / Code,الاسم / Name', { code: 0, ar: 1 }],
  ['orders', 'order id,order date,customer mobile,order total', { order: 0, date: 1, phone: 2, total: 3 }],
  ['customers', 'name,VAT status,credit,credit limit,VAT registration no.', { ar: 0, vat: 4 }],
  [
    'ob',
    'Account,Balance,Credits or not\nCash,5,Debit\nBank,5,Debit\nVan,5,Debit\nCapital,15,Credit',
    { code: 0, balance: 1, side: 2 },
  ],
  // Titles in two rows.
  ['coa', 'كود,,\nالحساب,الاسم,الرصيد\n1101,الصندوق,5', { code: 0, ar: 1, balance: 2 }],
  ['assets', 'اسم,,,مجمع,\nالأصل,تاريخ الشراء,التكلفة,الإهلاك,الصافي', { ar: 0, bought: 1, cost: 2, accum: 3 }],
  // Titles in the exports of other programs.
  ['openinv', 'Customer code,Customer,Balance\nC1,Sara,5\nC2,Omar,7', { party: 0, amt: 2 }],
  ['ob', 'Code,Name (Arabic),Name (English),Balance\n1,الصندوق,Cash,5\n2,البنك,Bank,7', { code: 0, ar: 1, en: 2, balance: 3 }],
  ['coa', 'Account No.,Account Name,Account Type,Parent Account', { code: 0, ar: 1, type: 2, parent: 3 }],
  ['ob', 'رقم الحساب,اسم الحساب,رصيد مدين,رصيد دائن', { code: 0, ar: 1, debit: 2, credit: 3 }],
  ['openinv', 'Supplier,Inv. No.,Inv. Date,Balance', { party: 0, no: 1, date: 2, amt: 3 }],
  ['openinv', 'Type,Customer Name,Invoice No.,Invoice Date,Amount Due', { kind: 0, party: 1, no: 2, date: 3, amt: 4 }],
])('finds the right columns of %s in "%s"', (kind, titles, columns) => {
  // The whole map is compared, so a column that is wrongly recognised fails the test just as a
  // missed one does. "VAT status" and "credit limit", for example, must stay out.
  expect(impMap(bCSV(titles), templateOf(kind)).map).toEqual(columns);
});

test('links accounts to their parents regardless of their order in the file', () => {
  // The leaf comes before its parent, and the parent before the top. Accounts 6 and 61 become
  // headers although the file says "yes" to postable, because others hang below them, and the type
  // of 6 passes down to both levels.
  expect(run(file('coa', `${CHART}6101,Leaf,asset,61,yes\n61,Middle,revenue,6,yes\n6,Top,expense,,yes`))).toBe(3);
  expect(['6', '61', '6101'].map((code) => [acc(code)?.parent, acc(code)?.type, acc(code)?.postable])).toEqual([
    [null, 'expense', false],
    ['6', 'expense', false],
    ['61', 'expense', true],
  ]);
  // Row 7 has no name, so it is not imported, and 71 is left pointing to a parent that does not
  // exist. That only shows when the accounts are linked, after some were stored, hence the
  // `atomic` around the run.
  expect(refusal(() => atomic(() => run(file('coa', `${CHART}71,Leaf,asset,7\n7,,asset`))))).toBe(
    'Some accounts could not be linked to their parent',
  );
  // An imported bank account can be used in receipts at once.
  run(file('coa', 'code,name,type,parent,cash_or_bank\n1111,Second bank,asset,11,yes'));
  expect(cashAccounts().map((account) => account.code)).toContain('1111');
});

test('posts opening balances as one entry, with the difference in opening equity', () => {
  // Debits are 330,000 and credits 300,000, so 30,000 has to be credited to opening equity for the
  // entry to balance.
  const pending = file('ob', `${BALANCES}1102,250000,\n1201,80000,\n3101,,300000`);
  run(pending);
  // The run writes its outcome into the pending import: the number of the entry, or for a request
  // the text that names it.
  expect(pending.result).toBe('JV-00001');
  expect(ledgerOf(S.entries[0])).toEqual([
    'Dr Bank - current account 250,000.00',
    'Dr Equipment 80,000.00',
    'Cr Share capital 300,000.00',
    'Cr Opening balance equity 30,000.00',
  ]);
  // A user without the right to post files approval requests.
  as('accountant');
  const asked = file('ob', `${BALANCES}1103,500,`);
  run(asked);
  expect([asked.result, S.requests[0]?.amount, S.entries.at(-1)?.status]).toEqual([
    expect.stringContaining('APR-00001'),
    500,
    'draft',
  ]);
});

test('what the list of an owner without capital has left over is the capital, also when it is corrected', () => {
  const list = (bank: number) => file('ob', `${BALANCES}1102,${bank},\n1103,300,\n2101,,250`);
  S.approvalRules = [];
  // The invoice posts 300 to receivables against the opening account. The list names the same 300
  // again, which must not be counted twice.
  run(file('openinv', `${INVOICES}customer,C-001,1,2026-01-05,,300`));
  expect(compared(list(700))).toContain('The rest is the capital: 750.00');
  // Assets of 700 + 300 less 250 owed leave 750. With 900 in the bank it becomes 950: the second
  // list corrects the first instead of adding to it. The opening account ends at zero, so the 300
  // from the invoice has moved to the capital as well.
  for (const bank of [700, 900]) run(list(bank));
  expect([bal('3101'), bal(role('opening'))]).toEqual([950, 0]);
  // Some of the accounts tell nothing about the others.
  run(file('ob', `${BALANCES}1102,1000,`));
  // The bank goes from 900 to 1,000. A list of one account cannot show what the capital is, so the
  // 100 stays in the opening account and the capital keeps its 950.
  expect([bal('3101'), bal(role('opening'))]).toEqual([950, 100]);
});

/** What the preview says beside the rows. */
function compared(pending: PendingImport): string {
  // Rows that could not be read have no `x` and drop out, so the comparison sees only what the
  // import would use.
  const rows = check(pending).flatMap(({ x }) => x ?? []);
  // Tags are removed so that the tests compare words and amounts. Labels and figures that stood in
  // separate elements therefore run together.
  return String(templateOf(pending.k).compared?.(rows, pending)).replace(/<[^>]*>/g, '');
}

test('goods that were forgotten stay when the trial balance comes again, and others that it has since are counted once', () => {
  const trial = (bank: number, goods: number) => file('ob', `${BALANCES}1102,${bank},\n1108,${goods},\n3101,,1300`);
  const goods = (code: string, qty: number) => file('items', `${ITEMS}${code},${code},stock,,${qty},10,`);
  S.approvalRules = [];
  // The goods of OLD, 60 at 10, are the 600 of the trial balance. FORGOTTEN brings another 100, so
  // account 1108 starts the loop at 700.
  for (const pending of [trial(700, 600), goods('OLD', 60), goods('FORGOTTEN', 10)]) run(pending);
  // The trial balance comes with the same goods, twice with 20 of them written off, and then with those that were forgotten.
  const balances = [600, 600, 580, 580, 680].map((amount, at) => {
    // The preview must be read before the run, which changes the books that it is compared with.
    const stays = compared(trial(900 + at, amount)).includes('100.00 of it came after an earlier trial balance, and stays');
    run(trial(900 + at, amount));
    return [bal('1108'), stays];
  });
  // At 600 the forgotten 100 stays on top, which makes 700. At 580 it makes 680. When the trial
  // balance itself says 680, the 100 is taken to be part of it, so the balance remains 680 and
  // nothing is said to stay.
  expect(balances).toEqual([
    [700, true],
    [700, true],
    [680, true],
    [680, true],
    [680, false],
  ]);
});

/** Types opening balances, the rest against the opening account, and posts them as they are reviewed. */
function typeBalances(balances: Readonly<Record<string, number>>): void {
  // Amounts above zero are debits and those below zero credits. The rest is the opposite of their
  // sum, so 50, 300 and 600 give a credit of 950.
  const rest = -Object.values(balances).reduce((total, amount) => total + amount, 0);
  // Keys like 1101 come out in ascending order, whatever order they were written in. Keys with a
  // customer, like "1103 other", follow after them.
  const lines = Object.entries({ ...balances, [role('opening')]: rest }).map(([key, amount]) => {
    // A key may name a customer after a space: "1103 other" is account 1103 of the contact
    // `other`. Without one, `ct` is undefined and the line belongs to nobody.
    const [acc = '', ct] = key.split(' ');
    return journalLine({ acc, ct, dr: Math.max(amount, 0), cr: Math.max(-amount, 0) });
  });
  const draft = saveJournalDraft({ date: TODAY, memo: 'Typed', lines, opening: true });
  run(typedImport(draft));
  // The import takes the place of the draft. If the draft remained, the same balances could be
  // posted a second time.
  expect(entry(draft.id)).toBeUndefined();
}

// The numbers are the final balances of 1103, 1108 and 1101. A text among the steps is a file to
// import, and a record is a set of balances to type. In the last case the second typing names
// amounts beyond the first: 300 + 20 are owed and cash is 50 + 25.
test.each<[name: string, owed: number, goods: number, cash: number, steps: readonly (string | Record<string, number>)[]]>([
  ['before their details', 300, 600, 50, [{ 1101: 50, 1103: 300, 1108: 600 }, 'openinv', 'items']],
  ['after their details', 300, 600, 50, ['openinv', 'items', { 1101: 50, 1103: 300, 1108: 600 }]],
  ['in two parts, with details between them', 300, 600, 50, [{ 1101: 50 }, 'openinv', 'items', { 1103: 300, 1108: 600 }]],
  ['by customer, after an invoice', 350, 0, 0, ['openinv', { '1103 other': 50, '1103 cust': 300 }]],
  ['by customer, before an invoice', 350, 0, 0, [{ '1103 other': 50, '1103 cust': 300 }, 'openinv']],
  ['and forgotten ones later', 320, 600, 75, ['openinv', 'items', { 1101: 50, 1103: 300, 1108: 600 }, { 1101: 25, 1103: 20 }]],
])('typed opening balances count once %s', (_, owed, goods, cash, steps) => {
  // Without approval rules each step posts at once, so the next one meets its balances in the
  // books.
  S.approvalRules = [];
  S.contacts.push({ id: 'other', kind: 'customer', code: 'C-002', ar: 'عميل آخر', en: 'Other' });
  const files: Record<string, string> = {
    openinv: `${INVOICES}customer,C-001,1,2026-01-05,,300`,
    items: `${ITEMS}OLD,OLD,stock,,60,10,`,
  };
  for (const step of steps)
    if (typeof step === 'string') run(file(step, files[step] ?? ''));
    else typeBalances(step);
  expect([bal('1103'), bal('1108'), bal('1101')]).toEqual([owed, goods, cash]);
  // The invoice is imported in every case, so the customer owes its 300 however the total of 1103
  // was typed. The other 50 or 20 must not land on this customer.
  expect(contactBal('cust')).toBe(300);
  expect(checkBooks(S)).toEqual([]);
});

test('fixed assets that are registered first may be typed one account at a time', () => {
  S.approvalRules = [];
  for (const category of S.assetCats) category.perAsset = false;
  for (const [cat, cost] of [
    ['EQP', 200],
    ['VEH', 120],
  ] as const)
    addAsset({ ar: cat, en: cat, cat, date: '2025-01-01', cost, life: 48, funding: 'opening' });
  // The registered equipment already accounts for these 200, so typing them adds nothing. The
  // vehicles, which are not named yet, must keep their 120. In the end the opening account holds
  // 200 + 120 + 50 = 370.
  typeBalances({ 1201: 200 });
  typeBalances({ 1101: 50, 1202: 120 });
  expect(['1201', '1202', '1101', role('opening')].map((code) => bal(code))).toEqual([200, 120, 50, 370]);
});

test('typed opening balances are a draft with all their lines again when their request is withdrawn or rejected', () => {
  const rules = S.approvalRules;
  // The invoice is imported without rules to have it posted at once. The rules return before the
  // accountant types, so that those balances need a request.
  S.approvalRules = [];
  run(file('openinv', `${INVOICES}customer,C-001,1,2026-01-05,,300`));
  S.approvalRules = rules;
  as('accountant');
  typeBalances({ 1101: 50, 1103: 320 });
  for (const [decider, refuse] of [
    ['accountant', withdrawRequest],
    ['cfo', rejectRequest],
  ] as const) {
    as(decider);
    // The requester withdraws the first request and the CFO rejects the second. Each is the latest
    // one, because the accountant submits the draft again at the end of every round.
    refuse(S.requests.at(-1)?.id ?? '', 'Which day?');
    const draft = S.entries.find(({ status }) => status === 'draft');
    // The draft shows 320 for receivables as it was typed, not the 20 that the invoice leaves to
    // be posted. Otherwise a second submission would start from the wrong amount.
    expect(draft?.lines.map(({ dr, cr }) => dr - cr)).toEqual([50, 320, -370]);
    as('accountant');
    if (draft) run(typedImport(draft));
  }
  as('cfo');
  // This is the request from the last round of the loop. Approval posts 20 on top of the 300 of
  // the invoice, which makes 320.
  approveRequest(S.requests.at(-1)?.id ?? '');
  expect([bal('1103'), bal('1101')]).toEqual([320, 50]);
  expect(checkBooks(S)).toEqual([]);
});

// The warning needs a balance on a VAT account and a date that opens a return period. 1 February
// opens a month but not a quarter, and 31 December opens neither.
test.each([
  ['q', '2026-01-01', '2102,,150', 'the return for Jan – Mar 2026. Enter the day before: 31 Dec 2025'],
  ['m', '2026-02-01', '1104,150,', 'the return for Feb 2026. Enter the day before: 31 Jan 2026'],
  ['q', '2026-02-01', '2102,,150', ''],
  ['q', '2025-12-31', '2102,,150', ''],
  ['q', '2026-01-01', '2101,,150', ''],
] as const)('VAT that is returned by %s, balances of %s: %s', (cycle, date, row, says) => {
  S.settings.vatCycle = cycle;
  const balances = file('ob', `${BALANCES}1102,700,\n${row}`, { date });
  const text = compared(balances);
  expect(text).toContain(says);
  // Every text contains an empty one, so the line above proves nothing where no warning is
  // expected. This one does.
  expect(text.includes('Enter the day before')).toBe(!!says);
  // Once the tax is posted, another date no longer moves it.
  completed(impRun(balances));
  expect(compared(balances)).not.toContain('Enter the day before');
});

/**
 * Both sides add up to 1,150. Cash of 700 and receivables of 300 make assets of 1,000, and revenue
 * of 900 less costs of 150 leaves the profit of 750 in the figures below.
 */
const TRIAL = `${BALANCES}1102,700,\n1103,300,\n2101,,250\n4101,,900\n5202,150,`;
const FIGURES = 'Cash and bank700.00Customers owe300.00Suppliers are owed250.00Total assets1,000.00Profit of the year750.00';

// In the case without results, the revenue moves to the capital and the cost to equipment. No
// income or expense remains, so the profit is zero.
test.each<[what: string, user: string, kind: string, text: string, says: string]>([
  ['a trial balance', 'admin', 'ob', TRIAL, FIGURES],
  ['one that will await its approval', 'accountant', 'ob', TRIAL, FIGURES],
  ['one without results', 'admin', 'ob', TRIAL.replace('4101', '3101').replace('5202', '1201'), 'The profit is zero'],
  ['a chart with balances', 'admin', 'coa', `code,name,debit,credit\n1102,Bank,60,\n4199,Hire revenue,,60`, 'year60.00'],
  ['open invoices', 'admin', 'openinv', `${INVOICES}customer,C-001,1,2026-01-05,,100`, 'owe100.00Suppliers are owed0.00'],
  ['invoices after that day', 'admin', 'openinv', `${INVOICES}customer,C-001,1,2030-01-05,,100`, 'owe100.00'],
  ['balances in a locked period', 'admin', 'ob', TRIAL, `The period is locked through ${TODAY}`],
])('before the import of %s, the preview says what the books will say', async (what, user, kind, text, says) => {
  as(user);
  // The name of the case decides whether the period is locked, so renaming it changes what is
  // tested.
  if (what.includes('locked')) S.settings.lockDate = TODAY;
  const before = JSON.stringify(S);
  const pending = file(kind, text, { confirmed: true });
  const panel = String(await resultPanel(pending, check(pending), () => true));
  expect(panel.replace(/<[^>]*>/g, '')).toContain(says);
  // Saying what the books will say must not leave anything posted, whichever user asks.
  expect(JSON.stringify(S)).toBe(before);
});

test('generated codes are higher than all codes in the file, including skipped rows', () => {
  // C-020 is not imported because its VAT number is wrong, yet its code counts, so the new codes
  // start at C-021. Terms of 0 become the usual 30 days, just like an empty cell.
  run(file('customers', `${CUSTOMERS},First,,\nC-007,Second,,0\n,Third,,45\nC-020,Wrong,123,`));
  expect(S.contacts.slice(2).map((party) => [party.code, party.ar, party.terms])).toEqual([
    ['C-021', 'First', 30],
    ['C-007', 'Second', 30],
    ['C-022', 'Third', 45],
  ]);
});

test('posts opening stock by warehouse and generates missing barcodes', () => {
  // A names no warehouse and goes to WH-01. In WH-02, B brings 4 × 1.5 = 6 and PIPE 1 × 3 = 3,
  // together 9. The service posts nothing.
  const goods = `${ITEMS}A,A,,,10,2,\nB,B,,2000000000091,4,1.5,WH-02\nPIPE,Pipe,,,1,3,WH-02\nS,S,service,,,,`;
  run(file('items', goods, { date: '2026-01-31' }));
  // The barcode of B is the highest in the file, so the generated ones continue after it:
  // 200000000009 is followed by 200000000010 and 200000000011, each with its check digit behind
  // it.
  expect(S.items.slice(2).map((item) => [item.code, item.type, item.barcode])).toEqual([
    ['A', 'stock', '2000000000107'],
    ['B', 'stock', '2000000000091'],
    ['S', 'service', '2000000000114'],
  ]);
  expect(S.stockDocs.map((doc) => [doc.wh, doc.total, ledgerOf(doc.je)])).toEqual([
    ['WH-01', 20, ['Dr Inventory 20.00', 'Cr Opening balance equity 20.00']],
    ['WH-02', 9, ['Dr Inventory 9.00', 'Cr Opening balance equity 9.00']],
  ]);
  // Only B differs from what was imported, and only B is refused. Rows that say the same as before
  // are skipped, so a file can be imported again without harm.
  expect(check(file('items', goods.replace('4,1.5', '4,2'))).map(({ x, err }) => err || x?.skip)).toEqual([
    'Exists',
    'The item already has movements in Branch. First cancel its opening stock ADJ-00002',
    'Exists',
    'Exists',
  ]);
  // The same item in two warehouses: WH-02 already has its opening stock, while the row without a
  // warehouse goes to WH-01, where PIPE has none yet.
  const corrected = file('items', `${ITEMS}PIPE,Pipe,,,2,3,WH-02\nPIPE,Pipe,,,2,3,`);
  expect(check(corrected).map(({ err }) => err)).toEqual([
    'The item already has movements in Branch. First cancel its opening stock ADJ-00002',
    '',
  ]);
  const [line] = S.stockDocs[1]?.lines ?? [];
  const sold = postStockDoc({ kind: 'adj', date: TODAY, wh: 'WH-02', lines: [{ item: line?.item ?? '', qty: -1 }] });
  // Since goods of that document have moved, the advice changes: the user is no longer told to
  // cancel it, but to enter the difference.
  expect(check(corrected)[0]?.err).toMatch('Enter the difference under Stock adjustments');
  // The later movement is cancelled first, then the opening stock that it drew on.
  cancelStockDoc(sold.id);
  cancelStockDoc(S.stockDocs[1]?.id ?? '');
  // The reversal carries the date of the import, not today's.
  expect(S.entries.at(-1)?.date).toBe('2026-01-31');
  expect(check(corrected).map(({ err }) => err)).toEqual(['', '']);
});

test('opening stock that awaits its approval is not imported again, until it is rejected', () => {
  run(file('ob', `${BALANCES}1108,50,\n3101,,50`));
  const goods = file('items', `${ITEMS}A,A,,,10,20,`);
  run(goods);
  // Nothing is in stock yet, so the waiting request itself has to stop the second import. Both
  // could be approved otherwise, and the 200 would count twice.
  expect(check(goods).map(({ err }) => err)).toEqual(['Its opening stock awaits approval: APR-00001']);
  as('cfo');
  rejectRequest(S.requests[0]?.id ?? '', 'x');
  expect(check(goods).map(({ err }) => err)).toEqual(['']);
});

test('takes opening stock of one item in several warehouses, and categories by name', () => {
  const titles = 'code,name,category,opening_qty,opening_cost,branch\n';
  // Branch is the name of WH-02, so the third row repeats the second although the two are written
  // differently. Of A, 10 × 2 = 20 goes to WH-01 and 5 × 3 = 15 to WH-02.
  const text = `${titles}A,A,General,10,2,WH-01\nA,A,عام,5,3,Branch\nA,A,,1,3,WH-02\nA,A,,,,\nB,B,Toys,0,,`;
  const pending = file('items', text);
  expect(check(pending).map(({ err }) => err)).toEqual(['', '', 'Repeated in the file', 'Repeated in the file', '']);
  expect(check(pending)[4]?.x?.warn).toBe('Unknown category Toys: takes General');
  run(pending);
  expect(S.items.slice(2).map((item) => [item.code, item.cat])).toEqual([
    ['A', 'GEN'],
    ['B', 'GEN'],
  ]);
  S.itemCats = [];
  // An unknown category falls back on an existing one. With no categories at all there is nothing
  // to fall back on, and the row fails.
  expect(check(file('items', `${titles}C,C,,,,`))[0]?.err).toBe('Category not found');
  expect(S.stockDocs.map((doc) => [doc.wh, doc.total])).toEqual([
    ['WH-01', 20],
    ['WH-02', 15],
  ]);
});

// A column of VAT may hold rates or amounts. 0.15 is the standard rate itself, and 1.5 and 3 are
// 15% of the prices 10 and 20, so neither calls for a warning.
test.each([
  ['VAT %', ['15%', '0%'], true],
  ['الضريبة', ['خاضع 15%', 'معفى'], true],
  ['Tax rate', ['0.15', '0.15'], false],
  ['VAT', ['1.5', '3'], false],
])('the user reads that items with another rate of VAT get the standard one: %s %s', (title, [one, two], isWarned) => {
  const list = file('items', `Name,Price,Cost,Qty,${title}\nCord,10,5,1,${one}\nGel,20,5,1,${two}`);
  expect(compared(list).includes('standard rate of 15%')).toBe(isWarned);
});

test('an item becomes tracked by lots, unless there is some of it without one', () => {
  const list = (rows: string) => run(file('items', `code,name,opening_qty,opening_cost,warehouse,lot\n${rows}`));
  list('A,A,,,,\nB,B,5,2,WH-01,');
  // A has no stock yet, so it can become tracked, and its unit without a lot gets the lot OPEN. B
  // has 5 without a lot from the first list, so it stays untracked and its L1 is dropped.
  list('A,A,5,2,WH-01,L1\nA,A,1,2,WH-01,\nB,B,5,2,WH-02,L1');
  expect(S.items.slice(2).map(({ track }) => track)).toEqual(['lot', undefined]);
  expect(S.moves.map(({ lot }) => lot)).toEqual([undefined, 'L1', 'OPEN', undefined]);
});

test('posts open invoices once', () => {
  const text = `${INVOICES}customer,C-001,OLD-7,2026-01-05,2026-02-05,100\nsupplier,S-001,77,2026-01-06,,40`;
  as('accountant');
  expect(run(file('openinv', text))).toBe(2);
  // The invoice keeps its old number, while the bill gets one of the company and holds the
  // supplier's 77 as its reference. The bill has no due date in the file and takes its own date.
  expect(
    [S.sales[0], S.bills[0]].map((document) => [
      document?.no,
      document?.status,
      document?.ref,
      document?.due,
      ledgerOf(document?.je),
    ]),
  ).toEqual([
    ['OLD-7', 'issued', 'OLD-7', '2026-02-05', ['Dr Accounts receivable 100.00 · cust', 'Cr Opening balance equity 100.00']],
    ['BIL-00001', 'approved', '77', '2026-01-06', ['Dr Opening balance equity 40.00', 'Cr Accounts payable 40.00 · sup']],
  ]);
  expect(check(file('openinv', text)).map((result) => result.x?.skip)).toEqual(['Already imported', 'Already imported']);
  expect(check(file('openinv', text.replace(',40', ',50')))[1]?.err).toBe('Already imported with 40.00. Cancel that bill first');
  // The invoice already put these 100 into receivables, so the same balance in a list has nothing
  // left to post.
  expect(check(file('ob', `${BALANCES}1103,100,`))[0]?.x?.skip).toBe('Imported before');
  expect(checkBooks(S)).toEqual([]);
  // The company's own numbers begin with its own invoices, and pass over those that are taken.
  run(file('openinv', `${INVOICES}customer,C-001,INV-00001,2026-01-05,,100`));
  const own = issueSale(saveSale({ ct: 'cust', date: TODAY, lines: [LINE] }).id);
  // The imported invoice took INV-00001, so the first sale of the company is INV-00002. Its
  // counter `icv` still starts at 1, because imported invoices have none.
  expect([own.no, own.icv, S.sales[0]?.icv]).toEqual(['INV-00002', 1, undefined]);
  // A cancelled bill makes room for the corrected one.
  voidBill(S.bills[0]?.id ?? '');
  expect(check(file('openinv', text)).map((result) => result.x?.skip)).toEqual(['Already imported', undefined]);
});

test('an invoice whose balance was wrong is corrected by its file, with the difference', () => {
  const list = (...amounts: number[]) =>
    file('openinv', INVOICES + amounts.map((amount) => `customer,C-001,OLD-7,2026-01-05,,${amount}`).join('\n'));
  // Going from 100 to 90 and from 90 to 115 takes two corrections, of -10 and +25. With the first
  // import that makes three entries, and the repeated 90 and 115 add none.
  const balances = [100, 90, 90, 115, 115].map((amount) => {
    run(list(amount));
    return contactBal('cust');
  });
  expect([balances, S.sales.map(({ no }) => no), S.entries.length]).toEqual([[100, 90, 90, 115, 115], ['OLD-7', 'OLD-7/2'], 3]);
  expect(check(list(120))[0]?.err).toBe('Already imported with 115.00. Import only the difference, with another number');
  // Two rows under the number of an imported invoice are both refused, even though 80 + 35 is
  // exactly the 115 that stands in the books.
  expect(check(list(80, 35)).map(({ err }) => !!err)).toEqual([true, true]);
});

test('a list of balances adds what its invoices have left, and invoices add nothing to a balance', () => {
  const list = (amount: number) => file('openinv', `customer,balance\nC-001,${amount}`, { date: '2026-01-31' });
  run(file('openinv', `${INVOICES}customer,C-001,OLD-7,2026-01-05,,100`));
  expect(check(list(100))[0]?.x?.skip).toBe('Already imported');
  // The invoice covers 100 of the 130, so the list adds only 30.
  run(list(130));
  expect(contactBal('cust')).toBe(130);
  expect(check(file('openinv', `${INVOICES}customer,C-001,OLD-8,2026-01-05,,30`))[0]?.x?.skip).toBe(
    'Their whole balance is already imported',
  );
  // Nor do the receipts of a ledger, also when the other program keeps payments in advance apart.
  Object.assign(acc('1103') as object, { former: ['2105\tcustomer advances'] });
  const ledger = 'customer,date,number,type,debit,credit,balance';
  const lines = 'C-001,2026-01-05,I1,Invoice,320,,320\nC-001,2026-01-06,I2,Invoice,50,,370\nC-001,2026-01-07,R1,Receipt,,190,180';
  // The receipt is skipped along with the invoices. Posting it alone would lower a balance that
  // already takes it into account.
  expect(check(file('openinv', `${ledger}\n${lines}`)).map(({ x }) => x?.skip)).toEqual(
    Array(3).fill('Their whole balance is already imported'),
  );
});

test('a corrected list of balances corrects those of an earlier one, also of a party with several rows', () => {
  // The rows of a party are added up, and each list replaces the one before: the balance goes 150,
  // 150, 180, 30, 0. The zeros of the last list count, as they clear what the earlier one left.
  for (const [first, second] of [
    [100, 50],
    [100, 50],
    [100, 80],
    [0, 30],
    [0, 0],
  ]) {
    run(file('openinv', `customer,balance\nC-001,${first}\nC-001,${second}`));
    expect(contactBal('cust')).toBe(Number(first) + Number(second));
  }
});

// The result is in riyals. 100 at a rate of 3.75 gives 375, but where the file states its own
// local amount, that is kept to the cent, as with 375.01. In the last case the plain balance is
// the local one, because another column is marked FC.
test.each([
  ['currency,balance (SAR)', 'US dollar,375', 375],
  ['currency,balance,exchange rate', 'US dollar,100,3.75', 375],
  ['currency,balance,local currency', 'US dollar,100,375.01', 375.01],
  ['curr.,balance,balance in SAR', 'US dollar,100,375.01', 375.01],
  ['balance,exchange rate', 'USD 100,3.75', 375],
  ['ccy,balance FC,balance', 'USD,100,375', 375],
])('a foreign invoice with the columns %s', (titles, figures, amount) => {
  run(file('openinv', `customer,invoice no,date,${titles}\nC-001,1,2026-01-05,${figures}`));
  expect(contactBal('cust')).toBe(amount);
});

test('the currency of open invoices may stand in the format of their cells, or the user says it', () => {
  // The dotted abbreviation in this account name must not be mistaken for the sign of a currency.
  keep(S.accounts[2] as Account).ar = 'ض.ق.م - مدخلات';
  const read = file('openinv', 'customer,invoice no,date,balance,exchange rate\nC-001,1,2026-01-05,100,3.75');
  expect(possibleCurrencies(read)).toEqual(['SAR']);
  // The signs are laid out like the cells. Row 0, the titles, has none, and the `$` stands at
  // column 3 of row 1, the balance. It makes the 100 dollars, which at 3.75 are 375.
  run({ ...read, sheets: [{ ...(read.sheets[0] as FileSheet), signs: [[], ['', '', '', '$']] }] });
  expect(contactBal('cust')).toBe(375);
  // Without a rate, the sign may only be what the spreadsheet shows beside any money.
  const signed = file('openinv', 'customer,invoice no,date,balance\nC-001,3,2026-01-05,100');
  signed.sheets = [{ ...(signed.sheets[0] as FileSheet), signs: [[], ['', '', '', '$']] }];
  expect(possibleCurrencies(signed)).toEqual(['SAR', 'USD']);
  // The choice of the user overrules the sign in the cell, so the 100 counts as riyals and the
  // total becomes 475.
  run({ ...signed, currency: 'SAR' });
  expect(contactBal('cust')).toBe(475);

  // An account named after a currency is enough to offer it as a possibility. The user then picks
  // USD, and 100 × 3.75 brings the total to 850.
  keep(S.accounts[3] as Account).en = 'Dollar account';
  const next = file('openinv', 'customer,invoice no,date,balance,exchange rate\nC-001,2,2026-01-05,100,3.75');
  expect(possibleCurrencies(next)).toEqual(['SAR', 'USD']);
  run({ ...next, currency: 'USD' });
  expect(contactBal('cust')).toBe(850);
});

test('matches store orders to customers by phone, and files requests when approval is needed', () => {
  // Sara's phone belongs to the existing customer, so the name in the order is ignored. Omar's two
  // spellings are one number and create one customer. The last order has neither name nor phone
  // and goes to a shared customer.
  const text = `${ORDERS}1,2026-06-01,Sara,0550001201,345,\n2,2026-06-01,Omar,0550001202,115,\n3,2026-06-02,Omar,00966550001202,23,\n4,2026-06-02,,,46,`;
  run(file('orders', text));
  expect(
    S.sales.map((sale) => [sale.ext, sale.status, docTotals(sale).total, S.contacts.find(({ id }) => id === sale.ct)?.ar]),
  ).toEqual([
    ['store:1', 'issued', 345, 'عميل'],
    ['store:2', 'issued', 115, 'Omar'],
    ['store:3', 'issued', 23, 'Omar'],
    ['store:4', 'issued', 46, 'Online store customers'],
  ]);
  as('sales');
  // With `single` all orders go to that shared customer, also the one that names Omar.
  run(file('orders', `${ORDERS}5,2026-06-03,,,69,\n6,2026-06-03,Omar,,69,`, { single: true }));
  expect(S.sales.slice(4).map((sale) => [sale.status, !!sale.pending, sale.ct])).toEqual(
    [1, 2].map(() => ['draft', true, S.sales[3]?.ct]),
  );
  expect(S.requests).toHaveLength(2);
});

test('an error in one row undoes the whole import, including used numbers', () => {
  S.settings.lockDate = '2026-01-31';
  // The lock includes its last day, so 31 January is refused while 5 February passes. The message
  // says row 3 because the titles count as row 1.
  const rows = `${INVOICES}customer,C-001,1,2026-02-05,,100\ncustomer,C-001,2,2026-01-31,,100`;
  expect(refusal(() => atomic(() => run(file('openinv', rows))))).toBe(
    'Row 3: The period is locked through 2026-01-31. Cannot post on 2026-01-31',
  );
  as('auditor');
  expect(refusal(() => run(file('openinv', rows)))).toContain('You do not have permission for this action');
});

/**
 * The order matters: the open invoices refer to C-030, which the file of customers creates.
 */
const FILES: readonly [kind: string, text: string][] = [
  ['customers', `${CUSTOMERS}C-030,New,,\nC-031,Other,,`],
  ['items', `${ITEMS}A,A,,,10,2,\nB,B,,,4,1.5,WH-02`],
  ['openinv', `${INVOICES}customer,C-030,1,2026-01-05,,100\nsupplier,S-001,2,2026-01-05,,40\ncustomer,C-030,3,2026-01-06,,7`],
  ['orders', `${ORDERS}1,2026-06-01,Omar,0550001202,115,\n2,2026-06-02,Omar,0550001202,23,`],
  ['ob', `${BALANCES}1102,500,`],
];

test('an import in slices, between which the books are read, stores the same as one without', () => {
  onTestFinished(() => setRandom());
  const books = structuredClone(S);
  const stored = (run: (steps: Generator<void, number>) => void): unknown => {
    // Each run gets its own copy, so that the second starts from the same books as the first.
    openCompany((d) => Object.assign(d, structuredClone(books)));
    // With the same seed both runs draw the same random values. Otherwise the two results could
    // differ without any fault in the slices.
    setRandom(seeded(1));
    for (const [kind, text] of FILES) run(impRun(file(kind, text)));
    return structuredClone(S);
  };
  const atOnce = stored((steps) => atomic(() => completed(steps)));
  const inSlices = stored((steps) => {
    const before = structuredClone(S);
    let redo = (): void => {};
    for (let done: boolean | undefined; !done; ) {
      // Each slice first replays all that the earlier ones did and then takes one more step. Its
      // recording therefore holds the whole import so far, and replaces the previous `redo`.
      const slice = recorded(() => {
        redo();
        return steps.next().done;
      });
      ({ redo, result: done } = slice);
      expect(checkBooks(S)).toEqual([]);
      // Between slices the books are as they were before the import, so whoever reads them
      // meanwhile never sees half of it.
      expect(S).toEqual(before);
    }
    // Only now is the import stored, in one go, by replaying the last recording.
    atomic(redo);
  });
  expect(inSlices).toEqual(atOnce);
});
