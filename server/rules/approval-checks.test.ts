/*
 * Drives approval rules end to end: pages work on their own copy of one company's books, upload
 * what changed, and the server's answer is compared with what the rules allow. `does` is the usual
 * path, as it opens a page for a role, runs the work, expects the upload to be accepted and then
 * checks the whole books; `open` serves the uploads that should be refused. Most tests file a
 * request in one page and carry only its id into another page, where somebody else decides it. All
 * tests share one server and the books that `beforeAll` fills, and several rely on what earlier
 * ones posted, so their order matters.
 */
import { beforeAll, expect, test } from 'vitest';
import { attSet } from '../../src/hr/attendance/attendance.ts';
import { install as installAdvances, newLoan, payOutLoan, payoutOf } from '../../src/hr/pay/advances.ts';
import { install as installPayroll } from '../../src/hr/pay/payroll-link.ts';
import type { BankLine } from '../../src/intake/bank/bank.rules.ts';
import { addStatement, newLines } from '../../src/intake/bank/bank-import.ts';
import { bPost, install as installBank } from '../../src/intake/bank/bank-posting.ts';
import { keep } from '../../src/kernel/atomic.ts';
import { S, setP, type User } from '../../src/kernel/state.ts';
import { completed } from '../../src/kernel/steps.ts';
import { bal, contactBal } from '../../src/ledger/balances/balances.ts';
import { ensureEmpAccounts } from '../../src/ledger/chart.ts';
import { saveBill } from '../../src/ledger/documents/bills.ts';
import { issueSale, newCreditNoteFrom, saveSale } from '../../src/ledger/documents/sales.ts';
import { cancelVoucher, type VoucherInput } from '../../src/ledger/documents/vouchers.ts';
import { role } from '../../src/ledger/lookups.ts';
import { preparePayroll } from '../../src/ledger/payroll/payroll.ts';
import { docTotals } from '../../src/ledger/posting/lines.ts';
import { saveJournalDraft } from '../../src/ledger/posting/posting.ts';
import type {
  Bill,
  Employee,
  JournalEntry,
  JournalLine,
  Sale,
  StockDoc,
  StockDocLine,
  StockKind,
  StockMove,
} from '../../src/ledger/records.ts';
import { checkBooks } from '../../src/ledger/rules/check-books.ts';
import { cancelStockDoc, postStockDoc, type StockInput } from '../../src/ledger/stock/stock.ts';
import { saveBom } from '../../src/management/production/bill-of-materials.ts';
import { produce } from '../../src/management/production/production.ts';
import { docPeople } from '../../src/output/forms/form.ts';
import { impRun, pendingImport } from '../../src/output/import/import.ts';
import { approveRequest, correctVoucher, gate, rejectRequest } from '../../src/tenancy/approvals/approvals.ts';
import { type ApprovalRequest, RTYPES, serviceNames } from '../../src/tenancy/approvals/requests.rules.ts';
import type { ApprovalType } from '../../src/tenancy/roles.rules.ts';
import { ldClr, postLandedCosts } from '../../src/trading/landed-costs/landed-costs.ts';
import { posSell } from '../../src/trading/till/till.ts';
import { Page } from '../testing/page.ts';
import { TENANT } from '../testing/seed.ts';
import { demo } from '../testing/testing.ts';

/** The approvals that pages make, which the server takes. The table of refused uploads has the others. */

setP({ lang: 'en', theme: 'auto', view: 'auto' });
const server = await demo();
const date = '2026-07-01';

/**
 * Signs in and gives the page the users, roles and rules as the server has them at that moment, so
 * changes that an earlier step uploaded take effect in the next page. `user` overrides single
 * fields of whoever works in the page.
 */
async function open(role: string, user: Partial<User> = {}): Promise<Page> {
  const somebody = await server.as(role);
  const { users, roles, approvalRules } = (await somebody.call('GET /api/tenants/:id/store', undefined, TENANT)).store;
  // Somebody who isn't among the company's users, such as the operator, starts from the first
  // user. The test of the operator's people then replaces the names and the username through
  // `user`.
  const own = users.find(({ username }) => username === server.signIn(role).username) ?? users[0];
  const page = await new Page(somebody, { ...(own as User), ...user }).load();
  page.shared = { users, roles, approvalRules };
  return page;
}

/** Runs operations in somebody's page and uploads what they have done. */
async function does<T>(role: string, work: () => T, user?: Partial<User>): Promise<T> {
  // Each call starts from a newly loaded page, so nothing that earlier work left in memory can
  // hide what the server has stored. Work has to read `S` inside its callback and return whatever
  // later steps need.
  const page = await open(role, user);
  const result = page.work(work);
  // The elements are evaluated in order, so `refused` is read after the upload has been answered.
  // Comparing both at once shows the refusals when the status is not 200.
  expect([await page.send(), page.refused]).toEqual([[200], []]);
  // Not everybody sees the advances that payments name.
  const { books } = await open('admin');
  expect(checkBooks(books)).toEqual([]);
  return result;
}

/**
 * With tax, this line comes to 115, which is the amount that the bank statement below pays.
 */
const line = { desc: 'x', qty: 1, price: 100, tax: 'S', acc: '4101' };
const lines = [line];
const journalLine = (acc: string, dr: number, cr: number): JournalLine => ({ acc, dr, cr, proj: '', cc: '', ct: '', note: '' });
// Posting leaves out the empty line.
const journal = [journalLine('5202', 100, 0), journalLine('1101', 0, 100), journalLine('', 0, 0)];
/**
 * The fee is part of what a payment's request asks for: 50 with a fee of 5 waits as 55.
 */
const money = (kind: 'rcpt' | 'pay', ct: string): VoucherInput => ({ kind, date, method: '1102', amount: 50, ct, fee: 5 });
/**
 * The sign of `qty` matters only to adjustments here: -5 writes goods off, 5 brings them in. Both
 * warehouses are named for every kind, so that a transfer has its destination.
 */
const goods = (kind: StockKind, qty: number): StockInput => {
  const ct = kind === 'grn' ? 'sup' : 'cust';
  return { kind, date, wh: 'WH-01', wh2: 'WH-02', ct, lines: [{ item: 'PIPE', qty, cost: 2 }] };
};
/** A record of each type that needs an approval. */
const RECORDS: Record<ApprovalType, () => object> = {
  sale: () => saveSale({ ct: 'cust', date, lines }),
  // Credits the first issued sale. The test of the bank statement looks up the same invoice and
  // counts on it being credited by then.
  cn: () => saveSale(newCreditNoteFrom(S.sales.find(({ status }) => status === 'issued')?.id ?? '')),
  bill: () => {
    // An asset bought on a bill: posting may note `assets` on such a line, which the draft lacks,
    // and the server leaves that field out when it compares the two.
    const machine = { desc: 'x', qty: 1, price: 60, tax: 'S', acc: '', asset: true, assetCat: 'EQP', life: 3 };
    return saveBill({ ct: 'sup', date, lines: [machine] });
  },
  jv: () => saveJournalDraft({ date, memo: 'x', lines: journal }),
  payroll: () => preparePayroll('2026-06'),
  // From here on nothing is saved beforehand. The input itself becomes the payload of the request,
  // and the server takes it only if its `kind` equals the type of the request.
  rcpt: () => money('rcpt', 'cust'),
  pay: () => money('pay', 'sup'),
  grn: () => goods('grn', 5),
  dn: () => goods('dn', 5),
  trn: () => goods('trn', 5),
  adj: () => goods('adj', -5),
};

/**
 * Must run inside a page's work, as it reads and fills that page's `S`. The last argument of
 * `gate` is what would post the record at once; reaching it means that no rule applied, which
 * fails the test.
 */
const file = (type: ApprovalType): ApprovalRequest => {
  gate(RTYPES[type].list, RECORDS[type]() as never, 'x', () => expect.fail('It was posted without an approval'));
  return S.requests.at(-1) as ApprovalRequest;
};

installBank();
installAdvances();
installPayroll();

// The order is essential: the records are posted while no approval is asked for, and the rules are
// switched on last. Records added after that would need requests of their own.
beforeAll(async () => {
  await server.withoutApprovals();
  await does('admin', () => {
    S.contacts.push(
      { id: 'cust', kind: 'customer', code: 'C-1', ar: 'عميل', en: 'Customer' },
      { id: 'seated', kind: 'customer', code: 'C-2', ar: 'مقهى', en: 'Café' },
      { id: 'sup', kind: 'supplier', code: 'S-1', ar: 'مورد', en: 'Supplier' },
    );
    for (const id of ['PIPE', 'BOLT', 'FRAME', 'CABLE']) S.items.push({ id, code: id, ar: id, en: id, type: 'stock' });
    S.warehouses.push({ id: 'WH-02', code: 'WH-02', ar: 'فرع', en: 'Branch' });
    const person: Employee = { id: 'e1', code: 'E-001', ar: 'سالم', en: 'Salem', basic: 5000 };
    S.employees.push(person);
    ensureEmpAccounts(S, person);
    // Posting a payroll notes who has stayed after the shift.
    attSet('e1', '2026-06-01', { in: '08:00', out: '20:00' });
    // These pipes cost 3 while `goods` names a cost of 2, so the cost in an input for goods that
    // leave differs from what they are worth in stock.
    postStockDoc({ ...goods('grn', 50), lines: [{ item: 'PIPE', qty: 50, cost: 3 }] });
    // The five bolts that are left cost 10 on average; without the dear ones they would be worth less than nothing.
    for (const cost of [1, 19]) postStockDoc({ ...goods('grn', 10), lines: [{ item: 'BOLT', qty: 10, cost }] });
    // Twenty bolts are worth 10 + 190 = 200, and these five take 50 with them. Cancelling the
    // receipt of 190 later leaves 5 bolts with 150 - 190 = -40, a difference that an adjustment
    // has to settle.
    postStockDoc({ ...goods('dn', 5), lines: [{ item: 'BOLT', qty: 5 }] });
    // Twice, four of ten cables have left before their freight was allocated.
    for (const _ of [1, 2]) {
      const receipt = postStockDoc({ ...goods('grn', 10), lines: [{ item: 'CABLE', qty: 10, cost: 10 }] });
      postStockDoc({ ...goods('dn', 4), lines: [{ item: 'CABLE', qty: 4 }] });
      // Divided by quantity, 50 over ten cables is 5 for each, also for the four that have been
      // delivered already.
      postLandedCosts({ date, grns: [receipt.id], basis: 'qty', costs: [{ d: 'Freight', acc: ldClr(), amt: 50 }] });
    }
    issueSale(saveSale({ ct: 'cust', date, lines }).id);
    // Two chairs make 200.20 and 30.03 of tax, 230.23 in all. One chair alone makes 115.115, which
    // can't be halved in whole cents; the test of two credit notes needs exactly that.
    issueSale(saveSale({ ct: 'seated', date, lines: [{ ...line, desc: 'Chair', qty: 2, price: 100.1 }] }).id);
    // Delivers, invoices and credits the same five pipes. The credit note is the one against which
    // goods come back further down.
    const { id: dn } = postStockDoc(goods('dn', 5));
    const sold = issueSale(saveSale({ ct: 'cust', date, dn, lines: [{ ...line, item: 'PIPE', qty: 5 }] }).id);
    issueSale(saveSale(newCreditNoteFrom(sold.id)).id);
  });
  // Everything needs the approval of human resources, which has no right to post most of it.
  const admin = await server.as('admin');
  const { store } = await admin.call('GET /api/tenants/:id/store', undefined, TENANT);
  // Only payments name a second role. That lets tests tell which rule was applied: `store` may
  // approve a payment, but not a receipt or a transfer that both rules cover.
  const rolesFor = (type: string): string[] => (type === 'pay' ? ['hr', 'store'] : ['hr']);
  // A minimum of 0 covers every amount, so a test that posts without a request shows a real
  // exemption and not merely a small amount.
  const approvalRules = store.approvalRules.map((rule) => ({ ...rule, enabled: true, min: 0, roles: rolesFor(rule.type) }));
  await admin.call('PUT /api/tenants/:id/store', { ...store, approvalRules }, TENANT);
});

test.each(Object.keys(RTYPES) as ApprovalType[])('%s: the accountant asks, and whoever the rule names posts it', async (type) => {
  const { id } = await does('accountant', () => file(type));
  expect(await does('hr', () => approveRequest(id).result)).toBeTruthy();
});

test('of two credit notes that wait for one invoice, the second takes a cent less than its approver has seen', async () => {
  const asked = await does('accountant', () => {
    const invoice = S.sales.find(({ ct }) => ct === 'seated')?.id ?? '';
    return [1, 2].map(() => {
      // The proposed note credits both chairs; each draft takes one of them. Both are saved before
      // either is approved, so each approver sees the amount of a single chair worked out alone.
      const { lines: proposed, ...note } = newCreditNoteFrom(invoice);
      const draft = saveSale({ ...note, lines: proposed.map((chair) => ({ ...chair, qty: 1 })) });
      gate('sales', draft, 'x', () => expect.fail('It was posted without an approval'));
      return S.requests.at(-1) as ApprovalRequest;
    });
  });
  // One after the other, because the cents depend on what has been credited by then. The first
  // note takes 115.12 and leaves 230.23 - 115.12 = 115.11 for the second. The server accepts this
  // since it compares credit notes without their cents.
  for (const { id } of asked) await does('hr', () => approveRequest(id));
  await does('auditor', () => {
    const notes = S.sales.filter(({ ct, kind }) => ct === 'seated' && kind === 'cn');
    expect(notes.map((note) => docTotals(note).total)).toEqual([115.12, 115.11]);
  });
});

test('goods come back with a credit note once that is approved', async () => {
  const { id } = await does('accountant', () => {
    // A return against a credit note has neither a contact nor a second warehouse. Its cost of 2
    // may differ from the value that posting finds, as the comparison ignores the cost of lines
    // that belong to a credit note.
    const { ct, wh2, ...returned } = goods('adj', 5);
    const input: StockInput = { ...returned, creditNote: S.sales.find(({ kind }) => kind === 'cn')?.id };
    gate('stockDocs', input, 'x', () => expect.fail('It was posted without an approval'));
    return S.requests.at(-1) as ApprovalRequest;
  });
  await does('hr', () => approveRequest(id));
});

test('opening stock is approved although its goods have moved while it waited', async () => {
  // Both requests bring three cables into the second warehouse, first the opening stock and then a
  // receipt.
  const asked = await does('store', () =>
    [{ kind: 'adj', adjAcc: '1108', opening: true } as const, { kind: 'grn', ct: 'sup' } as const].map((what) => {
      const input = { date, wh: 'WH-02', lines: [{ item: 'CABLE', qty: 3, cost: 2 }], ...what };
      gate('stockDocs', input, 'x', () => expect.fail('It was posted without an approval'));
      return S.requests.at(-1) as ApprovalRequest;
    }),
  );
  // Reversing the order posts the receipt first, so the cables have already moved when the opening
  // stock is approved. In the order of filing, the test would not show this.
  for (const { id } of asked.reverse()) await does('hr', () => approveRequest(id));
});

test('a receipt from a bank statement settles the invoices that are open when it is approved', async () => {
  const { id } = await does('accountant', () => {
    const [line] = newLines('1102', [{ date, desc: 'TRF', ref: 'FT1', amt: 115 }]);
    addStatement([line as BankLine], { name: 'statement.csv' });
    // This invoice was credited in the table of types above, so the suggestion points to one that
    // is no longer open. The approval has to settle another, which the server allows for vouchers
    // with a bank line: it leaves their `alloc` out of the comparison.
    const credited = S.sales.find(({ status }) => status === 'issued')?.id ?? '';
    keep(line as BankLine).sug = { kind: 'customer_receipt', ct: 'cust', alloc: [{ doc: credited, amt: 115 }] };
    bPost(line as BankLine);
    return S.requests.at(-1) as ApprovalRequest;
  });
  await does('hr', () => approveRequest(id));
  await does('auditor', () => {
    const open = S.sales.findLast(({ status, kind }) => status === 'issued' && kind === 'inv');
    expect(S.vouchers.at(-1)?.alloc).toEqual([{ doc: open?.id, amt: 115 }]);
  });
});

test('only those whom both rules name approve money from the bank to the cash box', async () => {
  const transfer = (): ApprovalRequest => {
    // Money leaves the bank and enters the cash box, so this is a payment and a receipt in one.
    // The rules name `hr` and `store` for the first and `hr` for the second; only `hr` is in both.
    const input: VoucherInput = { kind: 'pay', date, method: '1102', counterAcc: '1101', amount: 50 };
    gate('vouchers', input, 'x', () => expect.fail('It was posted without an approval'));
    return S.requests.at(-1) as ApprovalRequest;
  };
  const { id, roles } = await does('accountant', transfer);
  expect(roles).toEqual(['hr']);
  await does('hr', () => approveRequest(id));

  const page = await open('accountant');
  // Claims that `store` may approve the transfer too. The server works out the covering rule
  // itself and compares its roles with those of the request. `does` can't be used here, as it
  // expects the upload to be accepted.
  page.work(() => Object.assign(transfer(), { roles: ['hr', 'store'] }));
  expect((await page.send())[1]).toContain('The request does not match its document or the present approval rules');
});

test('an amount in thousandths can wait for an approval', async () => {
  const setCurrency = (currency: string) => does('admin', () => Object.assign(S.settings, { currency }));
  // This currency has three decimals. 803.065 and the fee of 5 make 808.065, which rounding to
  // cents would change. The last step sets the currency back for the tests that follow.
  await setCurrency('OMR');
  const { id, amount } = await does('accountant', () => {
    gate('vouchers', { ...money('pay', 'sup'), amount: 803.065 }, 'x', () => expect.fail('It was posted without an approval'));
    return S.requests.at(-1) as ApprovalRequest;
  });
  expect(amount).toBe(808.065);
  await does('hr', () => approveRequest(id));
  await setCurrency('SAR');
});

test('administrators decide their own requests once the company allows it', async () => {
  await does('admin', () => {
    // The setting and the decision that needs it travel in the same upload. The server therefore
    // looks at the settings both before and after the upload when somebody decides their own
    // request.
    S.settings.allowAdminSelf = true;
    approveRequest(file('pay').id);
  });
  await does('admin', () => Object.assign(S.settings, { allowAdminSelf: false }));
});

test("the operator's people ask and decide in their own name, also where there is one administrator", async () => {
  const operator = await server.as('operator');
  const { owners } = (await operator.call('GET /api/platform')).data;
  const [owner] = owners as User[];
  const names = serviceNames(owner as User);
  // The page acts under the owner's username and id but with the service names, which the request
  // must record under the writer's id in `people`. Otherwise the server finds the request
  // unavailable.
  const inTheirBooks = { ...names, username: owner?.username ?? '', _svc: owner?.id ?? '' };

  const { id } = await does('operator', () => file('sale'), inTheirBooks);
  await does('admin', () => approveRequest(id));
  // The same the other way round: the administrator asks and the operator decides, so the printed
  // names are checked in both roles.
  const theirs = await does('admin', () => file('bill'));
  await does('operator', () => approveRequest(theirs.id), inTheirBooks);
  // What is printed on the documents.
  await does('auditor', () => {
    const administrator = S.users.find(({ role }) => role === 'admin')?.en;
    expect([S.sales, S.bills].map((list) => docPeople(list.at(-1) as Sale | Bill))).toEqual([
      { prepared: names.en, approved: administrator },
      { prepared: administrator, approved: names.en },
    ]);
  });
});

test('an advance is paid out by whoever may approve payments', async () => {
  const { id } = await does('accountant', () => {
    const loan = newLoan(S.employees[0] as Employee, 500, 5, '2026-08');
    gate('vouchers', payoutOf(loan.id, '1102', date), 'x', () => expect.fail('It was paid without an approval'));
    // While the request waits, paying the advance out directly is refused as well, so it can't be
    // paid twice.
    expect(() => payOutLoan(loan.id, '1102', date)).toThrow('awaiting approval');
    return S.requests.at(-1) as ApprovalRequest;
  });
  // `store` is named by the rule for payments alone, so its success shows that an advance counts
  // as a payment. The advance then holds the id of the voucher that paid it.
  await does('store', () => {
    const { result } = approveRequest(id);
    expect(S.loans[0]?.disb).toBe(result);
  });
});

test('a payment that a correction raises is approved again, and one with another text is not', async () => {
  const { id } = await does('accountant', () => file('pay'));
  const { result = '' } = await does('hr', () => approveRequest(id));
  const corrected = (changes: object): VoucherInput => ({ ...money('pay', 'sup'), ...changes });
  await does('cfo', () => {
    // Raising the payment from 50 to 900 files a new request, and the voucher stays as it was
    // until that is approved. A second correction is refused in the meantime.
    correctVoucher(result, corrected({ amount: 900 }), 'x');
    expect(() => correctVoucher(result, corrected({ amount: 800 }), 'x')).toThrow('A correction of this voucher awaits approval');
  });
  await does('hr', () => approveRequest(S.requests.at(-1)?.id ?? ''));
  await does('admin', () => {
    const memo = 'y';
    // The amount stays at the approved 900 and only the text changes, so the correction takes
    // effect at once.
    correctVoucher(result, corrected({ amount: 900, memo }), 'x');
    expect(S.vouchers.find((voucher) => voucher.id === result)).toMatchObject({ amount: 900, memo });
  });
});

test('a payment is approved and cancelled in one upload', async () => {
  const { id } = await does('accountant', () => file('pay'));
  // The server sees one change here, from no voucher to one that is posted and cancelled already,
  // along with the request that approves it.
  await does('admin', () => cancelVoucher(approveRequest(id).result ?? ''));
});

/** Cancels a delivery of cables. Their freight comes back into stock with an adjustment. */
function cancelDelivery(): StockDoc {
  const isOfCables = ({ kind, status, lines }: StockDoc): boolean =>
    kind === 'dn' && status === 'posted' && lines[0]?.item === 'CABLE';
  // Takes the first delivery of cables that is still posted. The adjustment is read as the last
  // stock document, so it has to be what the cancellation adds last.
  cancelStockDoc(S.stockDocs.find(isOfCables)?.id ?? '');
  return S.stockDocs.at(-1) as StockDoc;
}

test('with a cancellation, nobody writes off more than it has left', async () => {
  const page = await open('cfo');
  page.work(() => {
    const adjustment = cancelDelivery();
    expect(adjustment.kind).toBe('adj');
    const [entry, move] = [S.entries.at(-1), S.moves.at(-1)] as [JournalEntry, StockMove];
    const line = adjustment.lines[0] as StockDocLine;
    // Raises the value by 30 in the move, the line and the total alike, and the next line does so
    // on both sides of the entry. The figures still agree with each other, so what refuses the
    // upload is the approval rule: this is more than the cancellation left.
    [move.value, line.value, adjustment.total] = [move.value + 30, (line.value ?? 0) - 30, adjustment.total + 30];
    for (const posted of entry.lines) posted[posted.dr ? 'dr' : 'cr'] += 30;
  });
  expect((await page.send())[1]).toMatch(/^An approval rule covers this document/);
});

/** Makes a frame of two pipes. */
function makeFrame(): void {
  saveBom('', { code: 'B1', item: 'FRAME', out: 1, labour: 10, ovh: 0, lines: [{ item: 'PIPE', qty: 2 }] });
  produce('', { bom: S.boms.at(-1)?.id ?? '', qty: 1, wh: 'WH-01', date });
}

/** Imports a file with these rows. */
function importFile(kind: string, ...rows: string[]): void {
  // The first row holds the column names, hence one record fewer than rows is expected. Values
  // can't contain commas.
  const sheet = { name: '', rows: rows.map((row) => row.split(',')) };
  expect(completed(impRun({ ...pendingImport(kind, '', [sheet]), date }))).toBe(rows.length - 1);
}

// Every rule is switched on here, from an amount of 0.
test.each<[role: string, what: string, work: () => unknown]>([
  ['sales', 'a sale at the till', () => posSell({ cart: [{ ...line, item: 'PIPE', disc: 0 }], ct: '', pay: 'cash', disc: 0 })],
  ['store', 'what it produces', makeFrame],
  ['store', 'opening stock', () => importFile('items', 'code,name,type,opening_qty,opening_cost', 'NEW,New,stock,7,5')],
  [
    'accountant',
    'open invoices',
    () => importFile('openinv', 'type,party,invoice_no,date,amount', 'customer,C-1,77,2026-01-05,90000'),
  ],
  [
    'cfo',
    'balances of suppliers, also one that was paid in advance',
    () => importFile('openinv', 'supplier,balance', 'S-1,900', 'S-1,-50.25'),
  ],
  ['cfo', 'opening balances', () => importFile('ob', 'account,debit,credit', '1102,500,', '3101,,400')],
  [
    'cfo',
    'the value that a cancelled receipt leaves',
    () => cancelStockDoc(S.stockDocs.find(({ total }) => total === 190)?.id ?? ''),
  ],
  ['cfo', 'the freight that goods of a cancelled delivery bring back', cancelDelivery],
])('%s posts %s without an approval', async (role, _, work) => {
  await does(role, () => {
    // Accepted by the server is not enough: the count shows that the page didn't file a request
    // instead of posting.
    const filed = S.requests.length;
    work();
    expect(S.requests).toHaveLength(filed);
  });
});

test('of two people who import the same open invoices at the same moment, the second is told so', async () => {
  const { id } = await does('cfo', () => {
    // Customers owe 90,700 by this trial balance. Invoice 77 has brought 90,000 of it, so invoice
    // 78 of 700 fits the rest exactly, while the 95,000 of invoice 79 goes beyond it.
    importFile('ob', 'account,debit,credit', '1103,90700,', '3101,,1100');
    return S.requests.at(-1) as ApprovalRequest;
  });
  await does('hr', () => approveRequest(id));
  // Those that divide the trial balance are posted at once, unlike forgotten ones.
  const answers: unknown[] = [];
  // Both pages are opened before either imports, so the second doesn't know of the first one's
  // invoices and brings the same ones again.
  for (const row of ['customer,C-1,78,2026-01-05,700', 'customer,C-2,79,2026-01-05,95000'])
    for (const page of [await open('cfo'), await open('accountant')]) {
      page.work(() => importFile('openinv', 'type,party,invoice_no,date,amount', row));
      answers.push(await page.send());
    }
  const refused = [422, expect.stringMatching('Another import has brought some of these balances')];
  expect(answers).toEqual([[200], refused, [200], refused]);

  // Pages of the former release ignore what requests bring.
  const former = await open('cfo');
  former.work(() => {
    const { requests } = S;
    // With its requests out of sight, the page imports as if nothing were waiting. They are put
    // back in front afterwards, or the upload would seem to delete them.
    S.requests = [];
    importFile('openinv', 'type,party,invoice_no,date,amount', 'customer,C-2,80,2026-01-05,-300');
    S.requests = [...requests, ...S.requests];
    const advance = S.entries.at(-1) as JournalEntry;
    advance.brings = advance.brings?.slice(0, 1);
  });
  expect(await former.send()).toEqual([200]);
  await does('hr', () => {
    // Rejects the last two requests, so that they don't wait on into the next test.
    for (const { id } of S.requests.slice(-2)) rejectRequest(id, 'x');
  });
});

test('invoices that divide a trial balance are approved by whoever may post them, also after others were rejected', async () => {
  // A corrected trial balance has 90,000 more. The rule for invoices names human resources alone.
  const trial = await does('cfo', () => {
    // 180,700 is 90,000 more than before, which the two invoices of 50,000 and 40,000 below fill
    // exactly.
    importFile('ob', 'account,debit,credit', '1103,180700,', '3101,,91100');
    return S.requests.at(-1)?.id ?? '';
  });
  await does('hr', () => approveRequest(trial));
  const admin = await server.as('admin');
  const { store } = await admin.call('GET /api/tenants/:id/store', undefined, TENANT);
  // Gives the sales role the right to import invoices here, so that the accountant who decides
  // them isn't the one who asked.
  const roles = store.roles.map((role) => (role.id === 'sales' ? { ...role, perms: [...role.perms, 'gl.create'] } : role));
  await admin.call('PUT /api/tenants/:id/store', { ...store, roles } as typeof store, TENANT);
  // Functions rather than results, because the first import runs twice: its number T-1 can be used
  // again once its request was rejected.
  const [first, second] = ['1,50000', '2,40000'].map((row) => () => {
    const [no, amount] = row.split(',');
    importFile('openinv', 'type,party,invoice_no,date,amount', `customer,C-2,T-${no},2026-01-05,${amount}`);
    return S.requests.at(-1)?.id ?? '';
  }) as [() => string, () => string];
  const rejected = await does('sales', first);
  const waiting = await does('sales', second);
  await does('accountant', () => rejectRequest(rejected, 'x'));
  const again = await does('sales', first);
  const owed = () => [bal(role('ar')), contactBal('seated')];
  const [total = 0, before = 0] = await does('auditor', owed);
  for (const id of [again, waiting]) await does('accountant', () => approveRequest(id));
  // The invoices only say who owes what the trial balance already holds: the receivables stay the
  // same in total, while this customer's balance grows by 50,000 + 40,000.
  expect(await does('auditor', owed)).toEqual([total, before + 90_000]);
});

test.each(['sale', 'bill'] as const)('%s: whoever approves it links it to what was loaded', async (type) => {
  const [list, kind] = type === 'sale' ? (['sales', 'dn'] as const) : (['bills', 'grn'] as const);
  const { id, ref } = await does('accountant', () => {
    // Takes two documents that no invoice or bill has claimed yet. Earlier tests must leave at
    // least two of each kind, or the count at the end fails.
    const loaded = S.stockDocs.filter((d) => d.kind === kind && d.status === 'posted' && !d.billed && !d.invoiced).slice(0, 2);
    const charged = loaded.flatMap((d) =>
      d.lines.map(({ item, qty }) => ({ ...line, item, qty, from: d.id, acc: kind === 'dn' ? '4101' : '2107' })),
    );
    const document = { ct: kind === 'dn' ? 'cust' : 'sup', date, lines: charged };
    const draft = kind === 'dn' ? saveSale(document) : saveBill(document);
    gate(list, draft, 'x', () => expect.fail('It was posted without an approval'));
    return S.requests.at(-1) as ApprovalRequest;
  });
  await does('hr', () => approveRequest(id));
  await does('auditor', () => {
    // `ref` is the id of the draft. Both stock documents must name it after the approval, so the
    // approver's upload changes them along with the sale or bill.
    expect(S.stockDocs.filter(({ billed, invoiced }) => (billed || invoiced) === ref)).toHaveLength(2);
  });
});
