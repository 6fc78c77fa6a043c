/*
 * Checks what the month-end findings report by building small sets of books and reading the result
 * back. Tests enter bills, sales, stock moves, leases or plain entries through the ordinary
 * posting functions, call closeFindings for a month, and compare ids, titles or details. Many then
 * make the correcting entry and expect the finding to go away, so both the trigger and the cure
 * are pinned. The state S is shared by the whole module, and beforeEach opens the company anew;
 * the menus are installed once, before that. Helpers that save drafts are kept apart from those
 * that post, because the findings treat the two differently.
 */
import { beforeEach, expect, test } from 'vitest';
import { lsActivate, lsPostTo, saveLease } from '../../extensions/leases/leases.ts';
import { install as leases } from '../../extensions/leases/leases-menu.ts';
import { lastMonth } from '../../extensions/month-run.ts';
import { createPrepaid, postPrepaids } from '../../extensions/prepaid/prepaid.ts';
import { install as prepaid } from '../../extensions/prepaid/prepaid-menu.ts';
import { runDue, saveRecurring } from '../../extensions/recurring/recurring.ts';
import { install as recurring } from '../../extensions/recurring/recurring-screen.ts';
import { postSettlement, saveSettlement } from '../../hr/end-of-service/settlements.ts';
import { conBillDue, saveContract, setStatus } from '../../industries/contracts/contracts.ts';
import { keep } from '../../kernel/atomic.ts';
import { setClock } from '../../kernel/clock.ts';
import { S } from '../../kernel/state.ts';
import { addAsset } from '../../ledger/assets/assets.ts';
import { runDepreciation } from '../../ledger/assets/depreciation.ts';
import { addDays } from '../../ledger/dates.ts';
import { approveBill, saveBill } from '../../ledger/documents/bills.ts';
import { issueSale, saveSale } from '../../ledger/documents/sales.ts';
import { editVoucher, postVoucher, voucherEditBlock } from '../../ledger/documents/vouchers.ts';
import { acc, role } from '../../ledger/lookups.ts';
import { postPayroll, preparePayroll } from '../../ledger/payroll/payroll.ts';
import { postEntry, reverseEntry, saveJournalDraft } from '../../ledger/posting/posting.ts';
import type { Account, Sale } from '../../ledger/records.ts';
import { postStockDoc } from '../../ledger/stock/stock.ts';
import { as, newUser, openCompany, post } from '../../ledger/testing/testing.ts';
import { settleVat } from '../../ledger/vat/vat.ts';
import { install as management } from '../../management/menu.ts';
import { saveBom } from '../../management/production/bill-of-materials.ts';
import { produce } from '../../management/production/production.ts';
import { defaultRoles } from '../../tenancy/roles.rules.ts';
import { postLandedCosts } from '../../trading/landed-costs/landed-costs.ts';
import { addScan, createCount, finishCount, postCount } from '../../warehouse/counts/counts.ts';
import { closeFindings, closeMonth } from './close-checks.ts';

// Runs once while the module loads, so the four menus are in place before a company is opened or a
// finding is asked for.
for (const install of [management, leases, prepaid, recurring]) install();

// S is a module-wide object that tests change directly, so each test needs a company of its own.
// Approval rules and requests start empty; a request left over from another test would show up as
// a finding.
beforeEach(() => {
  openCompany((d) => Object.assign(d, { users: [newUser('admin')], roles: defaultRoles(), approvalRules: [], requests: [] }));
  as('admin');
});

/**
 * Returns the id of a draft; a caller that needs the bill in the accounts passes that id to
 * approveBill. The price is net, so 950 taxed with S shows up as 1,092.50 in the findings. The
 * parameter acc hides the imported lookup of the same name inside this function.
 */
const bill = (date: string, price: number, supRef = '', acc = '5202', grn = ''): string =>
  saveBill({ ct: 'sup', date, supRef, grn, lines: [{ desc: 'Rent', qty: 1, price, tax: 'S', acc }] }).id;
/**
 * Drops the part of the detail before the first separator and keeps the rest, which gives lines
 * such as "dup-1: 1,092.50 SAR · same amount within 3 days". A detail without a separator still
 * yields its id and a colon, so counting the results stays reliable.
 */
const found = (month: string, prefix: string): string[] =>
  closeFindings(month)
    .filter(({ id }) => id.startsWith(prefix))
    .map(({ id, d }) => `${id}: ${d.split(' · ').slice(1).join(' · ')}`);

// The first bill is dated 3 March, which makes 6 March the last day that still counts as near and
// 7 March the first that does not. References are compared loosely: "7" and Arabic digits with
// leading zeros both agree with INV-7, while INV-8 proves a separate bill. An equal reference is
// enough by itself, even with another amount and 78 days between the two.
test.each([
  ['within 3 days', '2026-03-06', 950, '', ['dup-1: 1,092.50 SAR · same amount within 3 days']],
  ['4 days later', '2026-03-07', 950, '', []],
  ['with a number of its own', '2026-03-04', 950, 'INV-8', []],
  ['with the end of its number', '2026-03-04', 950, '7', ['dup-1: 1,092.50 SAR · same amount within 3 days']],
  [
    'with its number in other digits and signs',
    '2026-03-04',
    950,
    'inv/٠٠٧',
    ['dup-1: 1,092.50 SAR · same amount within 3 days'],
  ],
  ['with the reference in other letters', '2026-05-20', 70, ' inv-7', ['dup-1: 1,092.50 SAR · same supplier reference INV-7']],
])('a second bill of a supplier %s', (_, date, price, reference, expected) => {
  bill('2026-03-03', 950, 'INV-7');
  bill(date, price, reference);
  expect(found('2026-03', 'dup')).toEqual(expected);
  // The pair is reported in the month of the first bill and must not turn up again in April, also
  // where the second bill is dated in May.
  expect(found('2026-04', 'dup')).toEqual([]);
});

// Neighbouring deliveries are three days apart, which is inside the window for duplicates, yet the
// steady rhythm explains them. Only the second bill on the 29th breaks it.
test('of equal deliveries, only two of one day look like duplicates', () => {
  for (const day of ['02', '05', '08', '11', '14', '17', '20', '23', '26', '29']) bill(`2026-03-${day}`, 300);
  expect(found('2026-03', 'dup')).toEqual([]);
  bill('2026-03-29', 300);
  expect(found('2026-03', 'dup')).toHaveLength(1);
});

// The extra bill on the 11th repeats the amount at index 5, billed on the 10th. With three
// amounts, 5 % 3 is 2, so it is another 135 among those of the 5th, 10th and 16th and says
// nothing. With ten amounts it is 83.9, which occurs just once before, so the repetition stands
// out.
test.each([
  ['a few amounts', [45, 90, 135], []],
  ['amounts that never return', [47.3, 91.05, 138.4, 62.75, 115.2, 83.9, 55.6, 129.15, 76.45, 101.8], ['dup-1']],
])('of many deliveries for %s, a bill that was entered twice', (_, amounts, expected) => {
  const days = ['02', '03', '05', '07', '09', '10', '12', '14', '16', '17'];
  for (const [at, day] of days.entries()) bill(`2026-03-${day}`, amounts[at % amounts.length] ?? 0);
  bill('2026-03-11', amounts[5 % amounts.length] ?? 0);
  // The helper ids is a constant declared further down; that works because test bodies run after
  // the whole module has been evaluated.
  expect(ids('2026-03').filter((id) => id.startsWith('dup'))).toEqual(expected);
});

// February sets what is usual: three bills with a median of 1,100 on account 5202. The March bill
// departs in both respects, 3,700 and account 5203, and must give one finding for each.
test('amounts and accounts that a supplier has not had before', () => {
  for (const [day, price] of [1000, 1100, 1200].entries()) bill(`2026-02-0${day + 1}`, price);
  bill('2026-03-20', 3700, '', '5203');
  expect(found('2026-03', 'amt')).toEqual(['amt-1: 3,700.00 against a median of 1,100.00']);
  expect(found('2026-03', 'acc')).toHaveLength(1);
});

// The history has account 2107 alone. A bill on 1108 must count as the same habit, since goods may
// be billed before or after they are received, whereas 5203 is a real change.
test('goods of a supplier are usual on the inventory account and on that of receipts without a bill', () => {
  for (const day of ['01', '02', '03']) bill(`2026-02-${day}`, 1000, '', '2107');
  bill('2026-03-20', 1000, '', '1108');
  expect(found('2026-03', 'acc')).toEqual([]);
  bill('2026-04-20', 1000, '', '5203');
  expect(found('2026-04', 'acc')).toHaveLength(1);
});

// Three earlier bills would be enough history, as the test of amounts above shows. Because these
// are marked as opening, the jump from 300 to 3,700 and the change of account both go unmentioned.
test('balances of an earlier system are not what a supplier usually bills', () => {
  for (const day of ['01', '02', '03'])
    saveBill({
      ct: 'sup',
      date: `2026-02-${day}`,
      opening: true,
      lines: [{ desc: 'Balance', qty: 1, price: 300, tax: 'O', acc: '3102' }],
    });
  bill('2026-03-20', 3700);
  expect([...found('2026-03', 'amt'), ...found('2026-03', 'acc')]).toEqual([]);
});

test('balances of another program that do not agree with their details', () => {
  // The opening mark is set on the entry after posting, as it is not among the fields handed to
  // postEntry here.
  const balances = (date: string, lines: { acc: string; dr?: number; cr?: number }[]) =>
    Object.assign(postEntry({ date, ref: 'OPEN', src: { t: 'manual' }, lines }), { opening: true });
  // The entry balances at 790 on each side, but no customer, supplier or asset record stands
  // behind the 700, 60 and 90. Each of these accounts must therefore disagree with its details,
  // whose total is zero.
  balances('2026-03-31', [
    { acc: '1103', dr: 700 },
    { acc: '1202', dr: 90 },
    { acc: '2101', cr: 60 },
    { acc: '3102', cr: 730 },
  ]);
  // The month before the balances has nothing to compare, so the findings start with the month in
  // which the entry is dated.
  expect(closeFindings('2026-02')).toEqual([]);
  expect(closeFindings('2026-03').map(({ id, d }) => `${id}: ${d}`)).toEqual([
    expect.stringContaining('opening: Balances of the earlier program are missing'),
    expect.stringContaining('details-ar: Their balances 0.00 · account 700.00'),
    expect.stringContaining('details-ap: Their balances 0.00 · account 60.00'),
    expect.stringContaining('details-fa: cost: register 0.00 · accounts 90.00. Add the asset'),
    expect.stringContaining('Customers owe 700.00 · Suppliers are owed 60.00 · Total assets 790.00 · Profit of the year 0.00.'),
  ]);
  // The summary of the balances taken over is meant for the time of the changeover and has to be
  // gone two months later.
  expect(closeFindings('2026-05').map(({ id }) => id)).not.toContain('takeover');
});

test('typed balances of assets are named until the register has them, or depreciation is posted by hand', () => {
  // Returns the words in quotes from the asset finding. An empty list means that the finding
  // itself is absent, because a detail without quotes would leave an undefined element in the
  // list.
  const advice = (): (string | undefined)[] =>
    closeFindings('2026-04').flatMap(({ id, d }) => (id === 'details-fa' ? d.match(/with "(.+?)"/)?.[1] : []));
  const type = (cost: number, depreciated: number): void => {
    const lines = [
      { acc: '1202', dr: cost },
      { acc: '1292', cr: depreciated },
      { acc: '3102', cr: cost - depreciated },
    ];
    Object.assign(postEntry({ date: '2026-03-31', ref: 'OPEN', lines }), { opening: true, typed: [] });
  };
  // Cost 500 less 499 leaves a book value of 1, which needs no register. The next pair, 90 less
  // 30, still has 60 to depreciate and brings the finding up.
  type(500, 499);
  expect(advice()).toEqual([]);
  type(90, 30);
  expect(advice()).toEqual(['Opening balance']);
  const byHand = post('2026-04-30', '5205', '1292', 2);
  expect(advice()).toEqual([]);
  // Depreciation by hand silences the advice only while it stands. Reversing it brings the
  // difference back, so that the register entry below is what settles the matter.
  reverseEntry(byHand.id, '2026-04-30');
  // The van covers both typed balances together: cost 590 is 500 plus 90, and the 529 already
  // depreciated is 499 plus 30.
  const van = { ar: '', en: 'Van', cat: 'VEH', date: '2024-03-01', life: 60, depStart: '2026-04', funding: 'opening' } as const;
  addAsset({ ...van, cost: 590, openAccum: 529 });
  expect(advice()).toEqual([]);
});

// The opening entry does not touch account 3102; the asset with opening funding does, with its 90.
// The finding has to name that asset as the source, and moving the 90 from 3102 to 3101 clears it.
test('what an asset or a credit note has left on the opening account is not looked for in the trial balance', () => {
  Object.assign(post('2026-03-31', '1102', '3101', 700), { opening: true, ref: 'OPEN' });
  const own = { ar: '', en: 'Crane', cat: 'EQP', date: '2026-03-01', cost: 90, life: 3 };
  addAsset({ ...own, funding: 'opening', listed: false });
  const advice = (): string[] =>
    closeFindings('2026-03').flatMap(({ id, d }) => (id === 'opening' ? (d.split('. ')[0] ?? '') : []));
  expect(advice()).toEqual(['It comes from FA-00001, not from the earlier program']);
  post('2026-03-31', '3102', '3101', 90);
  expect(advice()).toEqual([]);
});

// The journal draft is dated January and still appears in March, as it stays open until somebody
// posts it. The contact is added without a VAT number on purpose, so one bill gives two findings,
// and the comparison of the whole list also fixes their order.
test('drafts of earlier months count, and the worst comes first', () => {
  const lines = [
    { acc: '5202', dr: 5 },
    { acc: '1102', cr: 5 },
  ];
  saveJournalDraft({ date: '2026-01-09', memo: 'Accrual', ref: '', lines: lines as never });
  S.contacts.push({ id: 'new', kind: 'supplier', code: 'S-9', ar: '', en: 'New' });
  saveBill({ ct: 'new', date: '2026-03-01', lines: [{ desc: 'Paper', qty: 1, price: 10, tax: 'S', acc: '5202' }] });
  expect(closeFindings('2026-03').map(({ id, t }) => [id, t])).toEqual([
    ['dr-b', '1 draft supplier bill not approved'],
    ['dr-j', '1 draft journal entry not posted'],
    ['vatno', '1 bill with VAT from a supplier with no VAT number'],
  ]);
});

// The second argument stands for today, 15 March 2026. Without a lock the month before today is
// proposed, otherwise the month after the lock. A lock through 31 March would lead to April, which
// has not begun, so the result falls back to February.
test.each([
  ['', '2026-02'],
  ['2026-01-31', '2026-02'],
  ['2026-02-28', '2026-03'],
  ['2026-03-31', '2026-02'],
])('with books locked through "%s" the review opens on %s', (lockDate, month) => {
  S.settings.lockDate = lockDate;
  expect(closeMonth(undefined, '2026-03-15')).toBe(month);
});

/**
 * Saves a draft for 100 net, 115 with VAT, and returns its id. Fields in more replace the
 * defaults, including the whole list of lines.
 */
const sell = (more = {}): string =>
  saveSale({ ct: 'cust', date: '2026-06-10', lines: [{ desc: 'Advice', qty: 1, price: 100, tax: 'S', acc: '4101' }], ...more })
    .id;
/**
 * Posts at once, unlike sell and bill. Two pipes at a cost of 3 make a receipt worth 6, the figure
 * that the bills in the cases below are measured against.
 */
const moveGoods = (kind: 'grn' | 'dn', date: string, more = {}): string =>
  postStockDoc({
    kind,
    date,
    wh: 'WH-01',
    ct: kind === 'grn' ? 'sup' : 'cust',
    lines: [{ item: 'PIPE', qty: 2, cost: 3 }],
    ...more,
  }).id;
const sellPipe = (): string =>
  issueSale(sell({ lines: [{ item: 'PIPE', desc: 'Pipe', qty: 2, price: 9, tax: 'S', acc: '' }] })).id;
/**
 * Receives the goods a day before they go out, so the delivery does not leave the stock below
 * zero. The invoice id ties the delivery to its sale.
 */
const deliver = (invoiced: string): string => {
  moveGoods('grn', '2026-06-10');
  return moveGoods('dn', '2026-06-11', { invoiced });
};
const paySalaries = (counterAcc: string) =>
  ({ kind: 'pay', date: '2026-06-27', method: '1102', amount: 60, counterAcc }) as const;
/**
 * The voucher names a contact but no document to pay, so the 60 stay open as an advance of the
 * customer or to the supplier.
 */
const advance = (kind: 'rcpt' | 'pay', date: string) =>
  postVoucher({ kind, ct: kind === 'pay' ? 'sup' : 'cust', date, method: '1102', amount: 60 });

/**
 * Approves 8 of freight on account 1118 and returns the goods receipt, which is the document that
 * allocate needs to spread that cost over.
 */
const freight = (): string => {
  approveBill(bill('2026-06-12', 8, '', '1118'));
  return moveGoods('grn', '2026-06-10');
};
const allocate = (grn: string, date: string, acc = '1118', amt = 8) =>
  postLandedCosts({ date, grns: [grn], basis: 'value', costs: [{ d: 'Freight', acc, amt }] });
/**
 * The receipt is worth 6 and the linked bill is booked on 2107 too. A price of 8 leaves 2 too much
 * on that account, a price of 5 leaves 1 too little, and these are the amounts that the
 * corrections use.
 */
const billReceived = (price: number): string => {
  const grn = moveGoods('grn', '2026-06-10');
  approveBill(bill('2026-06-12', price, '', '2107', grn));
  return grn;
};

/**
 * Gives an active lease of 100 at the end of each month for a year. More is spread last, so a test
 * can change the rent or empty the cash account. Nothing is posted for a month until lsPostTo is
 * called.
 */
const lease = (start: string, more: Partial<Parameters<typeof saveLease>[0]> = {}) =>
  lsActivate(
    saveLease({
      ...{ code: 'L', desc: 'Office', ct: 'sup', start, months: 12, pay: 100, freq: 'm', timing: 'end', rate: 5, exempt: '' },
      ...{ idc: 0, prepaid: 0, cash: '1102', expAcc: '', cc: '', proj: '' },
      ...more,
    }).id,
  );
/**
 * Puts 600 on the prepaid account through an approved bill. As the cases call it without an
 * argument, it lands on 1105.
 */
const prepay = (pacc = '1105') => approveBill(bill('2026-06-01', 600, '', pacc));
/**
 * The default of 600 over six months from June uses up exactly what prepay has booked, 100 a
 * month.
 */
const spread = (months = 6, start = '2026-06') =>
  createPrepaid({ ar: 'Insurance', pacc: '1105', eacc: '5210', amount: 600, start, months, proj: '' });
/**
 * An active monthly entry of 50 from an account to cost. With the default credit of 1105 it uses
 * up prepaid costs, which is why it can take the place of a schedule. The next date decides the
 * month in which it falls due.
 */
const repeat = (next: string, cr = '1105') => {
  const line = { note: '', proj: '', dr: 0, cr: 0 };
  const lines = [
    { ...line, acc: '5210', dr: 50 },
    { ...line, acc: cr, cr: 50 },
  ];
  return saveRecurring({
    memo: 'Rent',
    freq: 1,
    next,
    count: 0,
    end: '',
    eom: false,
    auto: true,
    active: true,
    closes: false,
    lines,
  });
};
const contract = (start: string, cycle: 'm' | 'y' = 'y', price = 12000) =>
  saveContract({
    ...{ ct: 'cust', title: 'Support', start, end: '', cycle, advance: true, auto: true, notes: '' },
    lines: [{ desc: 'Support', qty: 1, price, tax: 'S', acc: '4101' }],
  });
/**
 * A payment booked without a supplier; the only hint is the name in its memo. The 115 equal a bill
 * of 100 with VAT, so such a bill and this payment put the same purchase into the books twice.
 */
const paid = { kind: 'pay', date: '2026-06-08', method: '1102', amount: 115, memo: 'POS Supplier Riyadh' } as const;
/**
 * Thirty pipes come in, but the order itself is sold as a line without an item, so it takes
 * nothing out of stock. That gap is what the store-orders finding is about.
 */
const storeOrder = () => {
  moveGoods('grn', '2026-06-02', { lines: [{ item: 'PIPE', qty: 30, cost: 3 }] });
  return issueSale(sell({ ext: 'store:1001' }));
};
const adjust = (qty: number) =>
  postStockDoc({ kind: 'adj', date: '2026-06-30', wh: 'WH-01', adjAcc: '5104', lines: [{ item: 'PIPE', qty, cost: 3 }] });

// Each row is a full cycle: the finding id, the screen and filter it opens, an action that causes
// it, and one that cures it. What the first action returns is handed to the second, often the id
// of the document to correct. Ids occur in several rows where there is more than one cure;
// prepaid-1105, for instance, goes away through a schedule, a recurring entry or an entry by hand.
test.each<[id: string, opens: string, fault: () => unknown, mend: (made: never) => unknown]>([
  ['due-leases', 'leases', () => lease('2026-06-01'), () => lsPostTo(S.leases[0]?.id ?? '', lastMonth())],
  ['due-prepaid', 'prepaid', () => [prepay(), spread()], () => postPrepaids('2026-07')],
  ['due-recurring', 'recurring', () => repeat('2026-06-30'), runDue],
  [
    'due-contracts',
    'contracts',
    () => {
      // Contracts are an add-on, so it is switched on before the contract is saved.
      S.settings.addons = ['contracts'];
      return contract('2026-06-30');
    },
    conBillDue,
  ],
  [
    'twice-PV-00001',
    'payments',
    () => {
      // The purchase reaches cost through the payment and again through the bill of 100 plus 15
      // VAT. Editing the payment so that it names the supplier instead of a cost account leaves
      // the bill as the one cost.
      const { id } = postVoucher({ ...paid, counterAcc: '5202' });
      approveBill(bill('2026-06-20', 100));
      return id;
    },
    (id: string) => editVoucher(id, { ...paid, ct: 'sup' }),
  ],
  ['prepaid-1105', 'prepaid', prepay, () => spread()],
  ['prepaid-1105', 'prepaid', prepay, () => repeat('2026-07-31')],
  ['prepaid-1105', 'prepaid', prepay, () => post('2026-06-30', '5210', '1105', 100)],
  [
    'details-fa',
    'assets',
    () => approveBill(bill('2026-06-03', 90, '', '1201')),
    () => addAsset({ ar: '', en: 'Printer', cat: 'EQP', date: '2026-06-03', cost: 90, life: 3, funding: 'none' }),
  ],
  ['store-orders', 'adjust', storeOrder, () => adjust(-20)],
  ['store-orders', 'adjust', storeOrder, () => moveGoods('dn', '2026-06-30')],
  [
    'store-orders',
    'adjust',
    storeOrder,
    () => {
      // Scans the same 30 pieces that storeOrder received, so a count that finds no difference
      // settles the orders as well: somebody has looked at the stock.
      const { id } = createCount({ wh: 'WH-01', cat: '', note: '', blind: false, byBin: false });
      addScan(id, { item: 'PIPE', qty: 30, lot: '', exp: '' });
      finishCount(id);
      postCount(id);
    },
  ],
  ['dr-s', 'sales, sales|draft', sell, issueSale],
  ['dr-s', 'credits, credits|draft', () => sell({ kind: 'cn', orig: issueSale(sell()).id }), issueSale],
  ['dr-b', 'bills, bills|draft', () => bill('2026-06-10', 20), () => approveBill(S.bills[0]?.id ?? '')],
  [
    'dr-a',
    'approvals',
    () => S.requests.push({ type: 'pay', no: 'APR-1', status: 'pending', payload: { date: '2026-06-30' } } as never),
    () => Object.assign(S.requests[0] ?? {}, { status: 'withdrawn' }),
  ],
  [
    'bank',
    'bankrec, bkacc|1103',
    () => S.bankLines.push({ id: 'line', acc: '1103', date: '2026-06-30', amt: -5, status: 'open' } as never),
    () => Object.assign(S.bankLines[0] ?? {}, { status: 'ignored' }),
  ],
  [
    'dep',
    'depreciation',
    () => addAsset({ ar: '', en: 'Crane', cat: 'EQP', date: '2026-06-01', cost: 90, life: 3, funding: 'cash', method: '1101' }),
    () => runDepreciation('2026-06'),
  ],
  [
    'pay',
    'payroll',
    () => {
      S.employees.push({ id: 'e', code: 'E', ar: '', en: 'E', basic: 100 });
      return preparePayroll('2026-06').id;
    },
    postPayroll,
  ],
  [
    'paid-sal_pay',
    'payments',
    () => postVoucher(paySalaries('2104')),
    ({ id }: { id: string }) => editVoucher(id, paySalaries('5201')),
  ],
  ['paid-sal_pay', 'payments', () => postVoucher(paySalaries('2104')), () => post('2026-06-30', '5201', '2104', 60)],
  [
    'left',
    'eos',
    () => S.employees.push({ id: 'e', code: 'E', ar: '', en: 'E', basic: 100, hire: '2024-01-01', end: '2026-06-10' }),
    () => postSettlement(saveSettlement({ emp: 'e', date: '2026-06-10', reason: 'end', salDays: 0, add: 0, ded: 0 }).id),
  ],
  ['grn', 'grn', () => moveGoods('grn', '2026-06-10'), (grn: string) => approveBill(bill('2026-07-01', 6, '', '5202', grn))],
  ['undelivered', 'sales', sellPipe, (invoice: string) => deliver(invoice)],
  [
    'unreceived',
    'bills',
    () => approveBill(bill('2026-06-10', 6, '', '1108')).id,
    (billed: string) => moveGoods('grn', '2026-06-11', { billed }),
  ],
  ['price', 'landed', () => billReceived(8), (grn: string) => allocate(grn, '2026-06-30', '2107', 2)],
  ['price', 'journal', () => billReceived(5), () => post('2026-06-30', '2107', '5104', 1)],
  ['landed', 'landed', freight, (grn: string) => allocate(grn, '2026-07-03')],
  ['stock', 'stock', () => post('2026-06-10', '1108', '1101', 5), () => post('2026-06-11', '1101', '1108', 5)],
  ['adv-c', 'customers', () => advance('rcpt', '2026-06-10'), () => issueSale(sell())],
  ['adv-s', 'suppliers', () => advance('pay', '2026-06-10'), () => approveBill(bill('2026-06-11', 100))],
  ['vat', 'vat', () => issueSale(sell()), () => settleVat('2026-04-01', '2026-06-30')],
  ['vat', 'vat', () => post('2026-06-10', '1102', '2102', 15), () => post('2026-06-30', '2102', '1102', 15)],
])('%s leads to %s until it is mended', (id, opens, fault, mend) => {
  // Joins the screen with its filter, as in "bankrec, bkacc|1103", and leaves out the filter where
  // a finding has none. Two findings with one id would give two elements and fail the comparison.
  const shown = (): string[] =>
    closeFindings('2026-06').flatMap((finding) =>
      finding.id === id ? [finding.go, finding.f?.join('|')].filter(Boolean).join(', ') : [],
    );
  // The finding must be absent in the untouched company; otherwise its appearance below would not
  // prove that the action caused it.
  expect(shown()).toEqual([]);
  const made = fault();
  expect(shown()).toEqual([opens]);
  mend(made as never);
  expect(shown()).toEqual([]);
});

test('each month names its own import costs, also while other goods are on their way', () => {
  // Gives three strings for each finding, so a length of 3 further down stands for one finding and
  // 0 for none.
  const waiting = (month: string) => closeFindings(month).flatMap(({ id, sev, t, d }) => (id === 'landed' ? [sev, t, d] : []));
  const grn = freight();
  // Goods of 60 that are billed and not yet received sit on the inventory account. They must
  // neither hide the 8 of freight nor be added to it.
  approveBill(bill('2026-06-20', 60, '', '1108'));
  expect(waiting('2026-06')).toEqual(['warn', expect.stringContaining('8.00 SAR'), expect.stringContaining('1118')]);
  allocate(grn, '2026-07-03');
  approveBill(bill('2026-07-12', 5, '', '1118'));
  // The allocation is dated July but belongs to the June receipt, so it clears June. The new 5
  // belong to July and must not flow back into the earlier month.
  expect(['2026-06', '2026-07'].map((month) => waiting(month).length)).toEqual([0, 3]);
});

test.each([
  ['in a locked month', '2026-06-30', '2026-07-01'],
  ['that the review of a later month has named, too,', '', '2026-07-31'],
])('a difference between goods and their bill %s is named until its entry', (_, lockDate, entered) => {
  // A bill of 5 for goods worth 6 leaves a difference of 1, which shows in June and is carried
  // into July.
  billReceived(5);
  keep(S.settings).lockDate = lockDate;
  const isNamed = () => ['2026-06', '2026-07'].map((month) => ids(month).includes('price'));
  expect(isNamed()).toEqual([true, true]);
  // The correcting entry is dated in July in both cases, since June may be locked. It has to clear
  // June as well, or a closed month would keep a finding that nobody could remove.
  post(entered, '2107', '5104', 1);
  expect(isNamed()).toEqual([false, false]);
});

test('a closing that was answered "No" is named once, in the month in which it empties the income statement', () => {
  post('2026-02-01', '1102', '4101', 700);
  // Moves the revenue to 2108, a liability and not a result account. While the question about
  // closing has no answer stored, nothing is reported; the value false stands for the answer "No"
  // and brings the finding up.
  const closing = post('2026-03-31', '4101', '2108', 700);
  expect(found('2026-03', 'no-results')).toEqual([]);
  keep(closing).closes = false;
  expect(['2026-02', '2026-03', '2026-04'].map((month) => found(month, 'no-results').length)).toEqual([0, 1, 0]);
});

test('costs that were closed with "No" are named, all of them, once revenue is marked as closed', () => {
  post('2026-02-01', '1102', '4101', 700);
  const costs = ['5201', '5202', '5203', '5204', '5205', '5206'];
  for (const code of [...costs, '5208']) post('2026-02-01', code, '1102', 10);
  // Costs that belonged on another account are still in the statement.
  post('2026-12-31', '5207', '5208', 10).closes = false;
  // The entry for revenue comes first and then one for each of the six costs. In the loop below
  // index 0 gets the closing date and the others get false, so the year is closed for revenue
  // alone.
  const closed = [post('2026-12-31', '4101', '3103', 700), ...costs.map((code) => post('2026-12-31', '3103', code, 10))];
  for (const [at, entry] of closed.entries()) keep(entry).closes = at ? false : '2026-12-31';
  // Reads the entry numbers out of the text, which shows that the six are listed in full and that
  // the transfer between two cost accounts is not among them.
  const named = closeFindings('2026-12')
    .find(({ id }) => id === 'no-results')
    ?.d.match(/JV-\d+/g);
  expect(named).toEqual(closed.slice(1).map(({ no }) => no));
  for (const entry of closed) keep(entry).closes = '2026-12-31';
  expect(found('2026-12', 'no-results')).toEqual([]);
});

// The closing is posted in February 2026 for revenue of 2025, so the finding has to look beyond
// the current year. Afterwards 20 and 30 of cost go to the partner account as one 50; that empties
// a cost account too, but it is no closing.
test('a closing of last year that was answered "No" is named, and the private costs of a partner are not', () => {
  post('2025-02-01', '1102', '4101', 700);
  const closing = post('2026-02-05', '4101', '3103', 700);
  closing.closes = false;
  expect(found('2026-02', 'no-results')).toHaveLength(1);
  closing.closes = '2025-12-31';
  for (const amount of [20, 30]) post('2026-02-10', '5203', '1102', amount);
  post('2026-02-28', '3104', '5203', 50).closes = false;
  expect(found('2026-02', 'no-results')).toEqual([]);
});

test('no payroll is missing before the books begin', () => {
  S.employees.push({ id: 'e', code: 'E', ar: '', en: 'E', basic: 100 });
  // The balances of earlier software, with an invoice that keeps its date, and a first attempt.
  const lines = [{ desc: 'Balance', qty: 1, price: 300, tax: 'O', acc: '3102' }];
  // The invoice keeps its March date, though it is an opening balance. If it counted as the start
  // of the books, payrolls would be missing from March on.
  issueSale(saveSale({ ct: 'cust', date: '2026-03-20', opening: true, lines }).id);
  const balances = post('2026-05-31', '1101', '3101', 5);
  balances.opening = true;
  // A reversed opening entry leaves two entries behind, and neither may count as business of its
  // month.
  reverseEntry(balances.id);
  post('2026-05-31', '1102', '3102', 5);
  // Entered by hand.
  post('2026-05-31', '1102', '3101', 5);
  const missing = (): string[] => ['2026-03', '2026-04', '2026-05', '2026-06'].filter((month) => found(month, 'pay').length);
  expect(missing()).toEqual(['2026-06']);
  // An ordinary cost in June changes nothing, because June was expected already. The cost of 10
  // April moves the start of the books back, and three months then lack a payroll.
  post('2026-06-10', '5202', '1102', 5);
  expect(missing()).toEqual(['2026-06']);
  post('2026-04-10', '5202', '1102', 5);
  expect(missing()).toEqual(['2026-04', '2026-05', '2026-06']);
});

// The delivery is a day earlier than the receipt, so at the end of June the stock is below zero
// even though July makes up for it. May has no movement and must stay empty.
test('deliveries without an invoice, and stock that was delivered before it came', () => {
  moveGoods('grn', '2026-07-01');
  moveGoods('dn', '2026-06-30');
  expect(closeFindings('2026-06').map(({ id, go }) => [id, go])).toEqual([
    ['neg', 'stock'],
    ['dn', 'dn'],
  ]);
  expect(closeFindings('2026-05')).toEqual([]);
});

// The sale is in the first quarter. Changing the country to KW and back shows that the finding
// depends on the country, and settling the second quarter afterwards is taken as proof that the
// first was dealt with.
test('no VAT return is missing once a later quarter is settled, nor in a country without VAT', () => {
  const missing = (): string[] => found('2026-03', 'vat');
  issueSale(sell({ date: '2026-03-10' }));
  expect(missing()).toHaveLength(1);
  S.settings.company.country = 'KW';
  expect(missing()).toEqual([]);
  S.settings.company.country = 'SA';
  settleVat('2026-04-01', '2026-06-30');
  expect(missing()).toEqual([]);
});

const ids = (month: string): string[] => closeFindings(month).map(({ id }) => id);
/**
 * Returns the title of a finding, or undefined where the month does not have it, so presence and
 * wording can be checked in one comparison.
 */
const detail = (id: string, month = '2026-06'): string | undefined =>
  closeFindings(month).find((finding) => finding.id === id)?.t;

test('leases are due from the last day of their month, unless it is locked, and rent of the first not before', () => {
  lease('2026-06-01');
  // The rent falls due on 1 July, so it belongs to July. It must not appear among the findings of
  // June, even when the clock has reached that day.
  repeat('2026-07-01', '2108');
  const isDue = (day: string): string[] => {
    setClock(() => Date.parse(`${day}T12:00:00Z`));
    return ids('2026-06').filter((id) => id.startsWith('due'));
  };
  expect([isDue('2026-06-29'), isDue('2026-06-30'), isDue('2026-07-01')]).toEqual([[], ['due-leases'], ['due-leases']]);
  // Nothing can be posted into a locked month, so the lease is no longer called due there.
  S.settings.lockDate = '2026-06-30';
  expect(isDue('2026-07-01')).toEqual([]);
});

// The yearly bill covers 365 days, 31 of them in December, so 12,000 × 334 / 365 = 10,980.82 is
// for later months. The monthly contract also runs past the month end, yet adds nothing to that
// sum. The credit note of 6,000 halves the rest to 5,490.41.
test('what contracts have billed for later months is moved by an entry, less credit notes', () => {
  S.accounts.push({ ...(acc('2108') as Account), code: '2110', ar: 'إيرادات مقدمة', en: 'Deferred revenue' });
  // On 3 January the first bills of both contracts are due, while the second monthly one, from 15
  // January, is not.
  setClock(() => Date.parse('2027-01-03T12:00:00Z'));
  for (const terms of [contract('2026-12-01'), contract('2026-12-15', 'm', 500)]) conBillDue(terms);
  const ahead = (month: string) => detail('ahead', month);
  expect([ahead('2026-11'), ahead('2026-12')]).toEqual([undefined, 'Contracts billed for later months: 10,980.82 SAR']);
  const { id: orig } = S.sales.find(({ period }) => period === '2026-12-01') as Sale;
  issueSale(sell({ kind: 'cn', orig, date: '2026-12-20', lines: [{ desc: '', qty: 1, price: 6000, tax: 'S', acc: '4101' }] }));
  expect(ahead('2026-12')).toBe('Contracts billed for later months: 5,490.41 SAR');
  const moved = post('2026-12-31', '4101', '2110', 5490.41);
  expect(ahead('2026-12')).toBeUndefined();
  // Equal parts by months are right as well; without any, the next month has the rest again.
  post('2027-01-31', '2110', '4101', 499.13);
  expect(ahead('2027-01')).toBeUndefined();
  // By days, 4,980.82 of the halved bill still lie ahead at the end of January. Without the
  // December transfer, the 499.13 already released are missing on the deferred account as well,
  // and together that makes 5,479.95.
  reverseEntry(moved.id, '2027-01-31');
  expect(ahead('2027-01')).toBe('Contracts billed for later months: 5,479.95 SAR');
});

/**
 * Takes the first amount in SAR from the advances finding. It is undefined when the finding is
 * absent and also when it names no taxable amount, so a test that must tell these apart checks the
 * id too.
 */
const untaxed = (): string | undefined =>
  closeFindings('2026-06')
    .find(({ id }) => id === 'adv-c')
    ?.d.match(/[\d.,]+ SAR/)?.[0];

// The invoice is paid and then credited, which leaves the customer 115 in credit. That is still an
// open balance and is listed, but it is not a deposit for something to come. Of the 175 after the
// next receipt, the 60 alone are named.
test('VAT is due on deposits, not on the credit that a credit note has left', () => {
  const { id: orig } = issueSale(sell());
  postVoucher({ kind: 'rcpt', ct: 'cust', date: '2026-06-11', method: '1102', amount: 115 });
  issueSale(sell({ kind: 'cn', orig, date: '2026-06-12' }));
  expect([ids('2026-06').includes('adv-c'), untaxed()]).toEqual([true, undefined]);
  advance('rcpt', '2026-06-13');
  expect(untaxed()).toBe('60.00 SAR');
});

// Each change takes away the reason for VAT on a deposit of 60. The entry by hand is the tax
// contained in it: 60 × 15 / 115 = 7.83.
test.each<[what: string, change: () => unknown]>([
  ['an invoice has followed', () => issueSale(sell({ date: '2026-07-02' }))],
  [
    'only an advance of the earlier system is left',
    () => {
      // The customer brings 30 from the earlier system. The invoice of 52.17 is 60.00 with VAT and
      // uses up the new deposit, so what remains is the older 30.
      const lines = [
        { acc: role('opening'), dr: 30 },
        { acc: role('ar'), ct: 'cust', cr: 30 },
      ];
      Object.assign(postEntry({ date: '2026-05-31', src: { t: 'manual' }, lines }), { opening: true });
      issueSale(sell({ lines: [{ desc: 'Advance', qty: 1, price: 52.17, tax: 'S', acc: '4101' }] }));
    },
  ],
  ['its VAT was entered by hand', () => post('2026-06-30', '2108', '2102', 7.83)],
  [
    'the company turns out to sell without VAT',
    () => {
      S.contacts.push({ id: 'new', kind: 'customer', code: 'C-9', ar: '', en: 'New' });
      issueSale(sell({ ct: 'new', lines: [{ desc: 'Treatment', qty: 1, price: 100, tax: 'E', acc: '4101' }] }));
    },
  ],
  [
    'it is change beside what the customer pays',
    () => {
      // The customer pays the invoice of 11,500 in full, and the 60 left over are too small beside
      // it to be taken for a deposit.
      issueSale(sell({ lines: [{ desc: 'Advice', qty: 1, price: 10_000, tax: 'S', acc: '4101' }] }));
      postVoucher({ kind: 'rcpt', ct: 'cust', date: '2026-06-20', method: '1102', amount: 11_500 });
    },
  ],
  ['the country has no VAT', () => Object.assign(S.settings.company, { country: 'KW' })],
])('nothing is said of a deposit when %s', (_, change) => {
  advance('rcpt', '2026-06-13');
  expect(untaxed()).toBe('60.00 SAR');
  change();
  expect(untaxed()).toBeUndefined();
});

// The contract ends while the clock stands at 3 January. December keeps its finding, because the
// contract was still running then; January has none.
test('nothing is billed ahead from the day on which a contract has ended', () => {
  setClock(() => Date.parse('2027-01-03T12:00:00Z'));
  const terms = contract('2026-12-01');
  conBillDue(terms);
  setStatus(terms.id, 'ended');
  expect(['2026-12', '2027-01'].map((month) => ids(month).includes('ahead'))).toEqual([true, false]);
});

test('prepaid costs are known by their names, and by hand for three months', () => {
  const open = (ar: string, en: string): boolean => {
    // The account is a copy of 1105 under another name, so the name alone decides. The code is
    // built from the number of accounts, which grows with each call and keeps the codes apart.
    S.accounts.push({ ...(acc('1105') as Account), code: `9${S.accounts.length}`, ar, en });
    post('2026-06-01', S.accounts.at(-1)?.code ?? '', '1102', 70);
    return ids('2026-06').includes(`prepaid-${S.accounts.at(-1)?.code}`);
  };
  expect([open('مصاريف مقدمة', ''), open('تأمين مدفوع مقدماً', ''), open('', 'Prepaid rent')]).toEqual([true, true, true]);
  // These names also speak of money paid beforehand or held back, but mean advances to suppliers,
  // salaries, taxes and refundable deposits. None of them is a cost to spread over months.
  const others = ['دفعات مقدمة للموردين', 'رواتب مدفوعة مقدماً', 'ضرائب مدفوعة مقدماً', 'تأمينات مستردة'];
  expect(others.filter((name) => open(name, ''))).toEqual([]);
  prepay();
  post('2026-06-30', '5210', '1105', 50);
  // One entry by hand at the end of June shows that somebody looks after the account. That holds
  // for June, July and August; in September the finding returns.
  expect(['2026-06', '2026-08', '2026-09'].map((month) => ids(month).includes('prepaid-1105'))).toEqual([false, false, true]);
});

// A voucher tied to a bank line cannot be edited, so advice to edit it would lead nowhere. Both
// findings must say to cancel it and give the number of the voucher.
test('payments that were posted from a bank statement are to be cancelled, as they refuse edits', () => {
  const payments = [
    postVoucher({ ...paid, counterAcc: '5202', bankLine: 'B1' }),
    postVoucher({ ...paySalaries('2104'), bankLine: 'B2' }),
  ];
  approveBill(bill('2026-06-20', 100));
  const advice = ['twice-PV-00001', 'paid-sal_pay'].map((id) => closeFindings('2026-06').find((finding) => finding.id === id)?.d);
  payments.forEach((payment, at) => {
    expect(voucherEditBlock(payment)).toContain('Cancel it');
    expect(advice[at]).toMatch(new RegExp(`cancel .*${payment.no}`, 'i'));
  });
});

test('a purchase for which the bill has a payment of its own is no duplicate', () => {
  postVoucher({ ...paid, counterAcc: '5202' });
  const { id } = approveBill(bill('2026-06-09', 100));
  expect(ids('2026-06')).toContain('twice-PV-00001');
  // The bill now has its own payment in full, so the earlier 115 must have been for another
  // purchase.
  postVoucher({ kind: 'pay', ct: 'sup', date: '2026-06-09', method: '1102', amount: 115, alloc: [{ doc: id, amt: 115 }] });
  expect(ids('2026-06')).not.toContain('twice-PV-00001');
});

// With one bill, the payment of 2 May can be matched to 20 June. The bill of 10 July shows a
// supplier who bills 115 month after month, and the May payment then more likely belongs to an
// earlier one.
test('a payment of an earlier month is not for the bill of a supplier who bills the same each month', () => {
  postVoucher({ ...paid, date: '2026-05-02', counterAcc: '5202' });
  approveBill(bill('2026-06-20', 100));
  expect(ids('2026-06')).toContain('twice-PV-00001');
  approveBill(bill('2026-07-10', 100));
  expect(ids('2026-06')).not.toContain('twice-PV-00001');
});

// The bill comes to 115 and the deposit to 35. Counting back from 20 June, 45 days lead to 6 May
// and 70 days to 11 April, which is too far away. An equal payment in April makes the 35 look like
// a regular cost.
test.each([
  ['of which the rest was paid', 45, [], ['twice-PV-00001']],
  ['that returns each month', 45, ['2026-04-20'], []],
  ['of long ago', 70, [], []],
])('a deposit %s, booked as a cost', (_, days, others, expected) => {
  const deposit = { ...paid, amount: 35, counterAcc: '5207' };
  for (const date of [addDays('2026-06-20', -days), ...others]) postVoucher({ ...deposit, date });
  const { id } = approveBill(bill('2026-06-20', 100));
  // A deposit of 35 alone does not match a bill of 115. The link appears once 80 have been paid on
  // the bill, because 35 + 80 make up its total.
  expect(ids('2026-06')).not.toContain('twice-PV-00001');
  postVoucher({ kind: 'pay', ct: 'sup', date: '2026-06-20', method: '1102', amount: 80, alloc: [{ doc: id, amt: 80 }] });
  expect(ids('2026-06').filter((found) => found.startsWith('twice'))).toEqual(expected);
});

// Neither payment equals the bill, but 35 and 80 together do, and both went to cost. Each has to
// be named, as correcting one would leave part of the purchase booked twice.
test('a deposit and the rest of a bill, both booked as a cost', () => {
  for (const [date, amount] of [
    ['2026-06-08', 35],
    ['2026-06-24', 80],
  ] as const)
    postVoucher({ ...paid, date, amount, counterAcc: '5207' });
  approveBill(bill('2026-06-20', 100));
  expect(ids('2026-06').filter((found) => found.startsWith('twice'))).toEqual(['twice-PV-00001', 'twice-PV-00002']);
});

const payRent = (counterAcc: string, memo = '', amount = 100) =>
  postVoucher({ kind: 'pay', date: '2026-06-20', method: '1102', amount, counterAcc, memo });

// A bill is compared by its net amount, so 100 is the rent and 115 is not; a payment may equal the
// rent with or without VAT. A bill names the lessor and counts on any cost account, while a
// payment needs the rent account and a memo that does not point to someone else.
test.each([
  ['a bill of the lessor on any cost account', () => approveBill(bill('2026-06-20', 100, '', '5207')), ['bad']],
  ['a bill on the account that the card names', () => approveBill(bill('2026-06-20', 100, '', role('lease_liab'))), []],
  ['a payment on the rent account', () => payRent('5202'), ['warn']],
  ['a payment with its VAT', () => payRent('5202', '', 115), ['warn']],
  ['a bill of the same amount as the rent with VAT', () => approveBill(bill('2026-06-20', 115, '', '5202')), []],
  ['a payment on another account', () => payRent('5207'), []],
  ['the rent of somebody else', () => payRent('5202', 'Yard, Customer'), []],
])('a lease has posted its month, and there is %s', (_, enter, expected) => {
  lease('2026-06-01');
  enter();
  const twice = (): string[] => closeFindings('2026-06').flatMap(({ id, sev }) => (id.startsWith('rent') ? sev : []));
  // Until the lease has posted its month, the rent is in the books once, so there is nothing to
  // report.
  expect(twice()).toEqual([]);
  lsPostTo(S.leases[0]?.id ?? '', '2026-06');
  expect(twice()).toEqual(expected);
  // Looks for a cost line in the second last entry. The bill on the liability account has none, so
  // there is nothing to move back. Where a finding was expected, 100 go from that cost to the
  // liability, and this has to clear it.
  const cost = S.entries.at(-2)?.lines.find((line) => acc(line.acc)?.type === 'expense');
  if (cost && expected.length) post('2026-06-30', role('lease_liab'), cost.acc, 100, 'Supplier');
  expect(twice()).toEqual([]);
});

// The three rents are 100, 75 and 80. Only A and C add up to 180, so the title must name these
// two. With VAT the payment is 207, of which 27 are tax that has to be moved as well.
test.each([
  ['a bill', () => approveBill(bill('2026-06-20', 180, '', '5207')), ''],
  ['a payment with VAT', () => payRent('5202', 'Cars, Supplier', 207), 'move its VAT of 27.00 to '],
])('%s for two of three leased cars is named until both are moved', (_, enter, more) => {
  for (const [code, pay] of Object.entries({ A: 100, B: 75, C: 80 })) lease('2026-06-01', { code, desc: code, pay, cash: '' });
  for (const { id } of S.leases) lsPostTo(id, '2026-06');
  enter();
  const rents = () => closeFindings('2026-06').filter(({ id }) => id.startsWith('rent'));
  expect(rents()).toMatchObject([{ sev: 'bad', t: expect.stringMatching(/: A, C$/) }]);
  expect(rents()[0]?.d).toMatch(`credit ${more ? '5202 · Rent' : '5207'}`);
  expect(rents()[0]?.d).toContain(more);
  const from = more ? '5202' : '5207';
  post('2026-06-30', role('lease_liab'), from, 100, 'Supplier');
  // The first 100 cover car A alone, so the finding has to stay until the 80 for car C are moved
  // too.
  expect(rents()).toHaveLength(1);
  post('2026-06-30', role('lease_liab'), from, 80, 'Supplier');
  expect(rents()).toEqual([]);
});

// The rents are powers of two from 1 to 2,048, so each selection of cars has a sum of its own, and
// 4,095 is reached just by all twelve together. The search must find that match without giving up
// over the number of possible combinations.
test('one bill for a whole fleet is named, however many different rents it has', () => {
  const rents = Array.from({ length: 12 }, (_, n) => 2 ** n);
  for (const pay of rents) lease('2026-06-01', { code: `${pay}`, desc: `Car ${pay}`, pay, cash: '' });
  for (const { id } of S.leases) lsPostTo(id, '2026-06');
  approveBill(bill('2026-06-20', 4095, '', '5207'));
  expect(found('2026-06', 'rent')).toHaveLength(1);
});

// The payee in the memo is unknown at first, so the payment could be for the leased office, and
// the advice says how to rule that out. Once a supplier of that name exists, the memo points to
// someone other than the lessor.
test('a payment of the same rent for another place is named until its landlord is a supplier', () => {
  lease('2026-06-01');
  lsPostTo(S.leases[0]?.id ?? '', '2026-06');
  payRent('5202', 'Yard, Abu Saleh');
  const finding = () => closeFindings('2026-06').find(({ id }) => id.startsWith('rent'));
  expect(finding()?.d).toContain('If it is for another place, add its landlord to the suppliers');
  S.contacts.push({ id: 'landlord', kind: 'supplier', code: 'S-9', ar: 'أبو صالح', en: 'Abu Saleh' });
  expect(finding()).toBeUndefined();
});

// The lease pays from 1102 itself, so neither the bill nor the payment may stand as it is, yet the
// cures differ. The bill is kept and its cost is moved by an entry against 1102, whereas the
// payment is cancelled on its own date.
test('a bill beside a lease that posts its own payment stays for its VAT', () => {
  lease('2026-06-01');
  lsPostTo(S.leases[0]?.id ?? '', '2026-06');
  approveBill(bill('2026-06-20', 100));
  payRent('5202', 'Supplier');
  // The second sentence of each detail holds the advice, so the split leaves out the description
  // before it.
  const ways = closeFindings('2026-06').flatMap(({ id, d }) => (id.startsWith('rent') ? d.split('. ')[1] : []));
  expect(ways).toEqual([
    expect.stringMatching(/move it .*, dated 2026-06-20: debit 1102 .*, credit 5202 .*Rent$/),
    expect.stringContaining('cancel it with the date 2026-06-20'),
  ]);
});

// A hundredth of a pipe goes into 30,000 pieces, which makes the cost of one piece tiny. Rounding
// it and multiplying by the quantity gives a value slightly off the account, and that must not be
// reported.
test('the rounded unit cost of a product is no difference between the stock and its account', () => {
  moveGoods('grn', '2026-06-10', { lines: [{ item: 'PIPE', qty: 100, cost: 3.33 }] });
  saveBom('', { code: 'B', item: 'BOLT', out: 7, labour: 0, ovh: 0, lines: [{ item: 'PIPE', qty: 0.01 }] });
  produce('', { bom: S.boms[0]?.id ?? '', qty: 30_000, wh: 'WH-01', date: '2026-06-11' });
  expect(S.prodOrders[0]?.rj).toBeTruthy();
  expect(ids('2026-06')).not.toContain('stock');
});

// None of these moves accounts for the goods of the order: 3 pieces are too few, 200 come in
// instead of going out, and the delivery names another customer.
test('small adjustments, goods that come in and deliveries to others do not settle the orders of a store', () => {
  storeOrder();
  for (const qty of [-3, 200]) adjust(qty);
  S.contacts.push({ id: 'shop', kind: 'customer', code: 'C-9', ar: 'متجر', en: 'Shop' });
  moveGoods('dn', '2026-06-30', { ct: 'shop' });
  expect(ids('2026-06')).toContain('store-orders');
  // Once the shop has ordered there, too, the delivery is for its own order.
  issueSale(sell({ ct: 'shop', ext: 'store:1002' }));
  // There are two online orders by now, but the delivery to the shop takes care of its own, so the
  // title counts one.
  expect(closeFindings('2026-06').find(({ id }) => id === 'store-orders')?.t).toMatch(/^1 online/);
});

// The adjustment of 2 July comes after the June order and before that of 20 July. It can explain
// the first and not the second, which had not been placed yet.
test('an adjustment for the orders of last month does not settle those of this one', () => {
  storeOrder();
  issueSale(sell({ date: '2026-07-20', ext: 'store:1002' }));
  postStockDoc({ kind: 'adj', date: '2026-07-02', wh: 'WH-01', adjAcc: '5101', lines: [{ item: 'PIPE', qty: -20, cost: 3 }] });
  expect(['2026-06', '2026-07'].map((month) => ids(month).includes('store-orders'))).toEqual([false, true]);
});

// The 90 on the asset account have no register entry, so the finding appears. Depreciation by hand
// shows that the asset is looked after in the journal, and comparing the full list makes sure that
// no other finding takes its place.
test('depreciation that is posted by hand needs no register', () => {
  post('2026-06-03', '1201', '1102', 90);
  expect(ids('2026-06')).toEqual(['details-fa']);
  post('2026-06-30', '5205', '1291', 2);
  expect(ids('2026-06')).toEqual([]);
});
