/*
 * Checks the approval flow from filing to decision: which records are posted at once, who may
 * decide on the others, and what a decision leaves behind in the books. Each test starts from a
 * new company whose user ids equal their role ids, plus `admin2` as a second administrator.
 * `submit` and `file` sign in as a user and pass a record to `gate`, and `as` then switches to the
 * user who decides. The signed-in user is shared state, so the order of the `as` calls matters
 * throughout.
 */
import { beforeEach, describe, expect, test } from 'vitest';
import { GATE, S } from '../../kernel/state.ts';
import { completed } from '../../kernel/steps.ts';
import { ensureAllEmpAccounts } from '../../ledger/chart.ts';
import { addDays, ymAdd, ymOf } from '../../ledger/dates.ts';
import { saveBill } from '../../ledger/documents/bills.ts';
import { deleteSale, issueSale, newCreditNoteFrom, saveSale } from '../../ledger/documents/sales.ts';
import type { VoucherInput } from '../../ledger/documents/vouchers.ts';
import { deletePayroll, preparePayroll } from '../../ledger/payroll/payroll.ts';
import { OPENING } from '../../ledger/posting/imported-balances.ts';
import { normLines, postEntry, saveJournalDraft } from '../../ledger/posting/posting.ts';
import type { JournalLine, StockKind } from '../../ledger/records.ts';
import { checkBooks } from '../../ledger/rules/check-books.ts';
import { itemInUse } from '../../ledger/rules/references.ts';
import { postStockDoc, type StockInput } from '../../ledger/stock/stock.ts';
import { as, newUser, openCompany, refusal, TODAY } from '../../ledger/testing/testing.ts';
import { can } from '../rights.ts';
import { type ApprovalRule, type ApprovalType, defaultRoles, defaultRules, type Role, withViews } from '../roles.rules.ts';
import {
  approveRequest,
  canApprove,
  canWithdraw,
  type Filed,
  gate,
  gateAll,
  hasDecider,
  maySeeSalaries,
  myQueue,
  postedBy,
  refDoc,
  rejectRequest,
  request,
  withdrawRequest,
} from './approvals.ts';
import { type GatedList, type GatedRecords, needsNewApproval } from './needed-approval.rules.ts';
import { lockThrough, unpostedThrough } from './period-lock.ts';
import { type ApprovalRequest, RTYPES } from './requests.rules.ts';

beforeEach(() => {
  openCompany((d) => {
    d.roles = defaultRoles();
    d.approvalRules = defaultRules();
    d.requests = [];
    // Two administrators are needed to tell approval by a colleague from approval of one's own
    // request.
    d.users = [...d.roles.map(({ id }) => newUser(id)), newUser('admin2', 'admin')];
    // Payroll runs need an employee with a salary, and the accounts of employees are created from
    // this list, so the employee has to be added first.
    d.employees.push({ id: 'e1', code: 'E-001', ar: 'سالم', en: 'Salem', nat: 'SA', basic: 6000, housing: 0, transport: 0 });
    ensureAllEmpAccounts(d);
  });
});

/**
 * One piece without discount, so the price is also the amount that the rules are compared with.
 */
const saleOf = (price: number) => ({
  kind: 'inv' as const,
  ct: 'cust',
  date: TODAY,
  lines: [{ desc: 'x', qty: 1, price, disc: 0, tax: 'Z', acc: '4101' }],
});
/**
 * Unlike `saleOf`, this is a saved record with an id, which a request can refer to and later post.
 */
const draft = (price: number) => saveSale(saleOf(price));

/** Submits a record in the name of a user; what would be posted at once is only named. */
function submit<L extends GatedList>(by: string, list: L, record: GatedRecords[L]): unknown {
  as(by);
  // The callback posts nothing and only returns a fixed id. A result of `posted` therefore means
  // that the gate let the record through, and a refusal must come from the gate itself.
  return gate(list, record, 'x', () => ({ id: 'posted' }));
}
/**
 * Only for records that are expected to wait; for one that passes the gate the result would be
 * undefined.
 */
const file = <L extends GatedList>(by: string, list: L, record: GatedRecords[L]): ApprovalRequest =>
  (submit(by, list, record) as Filed).pendingRequest;

describe('the gate', () => {
  // Sales invoices from 100,000 need the finance manager or an administrator.
  test.each([
    ['accountant', 99_999.99, 'posted'],
    ['accountant', 100_000, 'rule: cfo or admin'],
    ['admin', 99_999.99, 'posted'],
    ['admin', 100_000, 'rule: cfo or admin'],
    ['sales', 0, 'perm: whoever may post'],
    ['sales', 100_000, 'rule: cfo or admin'],
  ])('%s, %d: %s', (by, amount, outcome) => {
    const result = submit(by, 'sales', saleOf(amount));
    // A posted result has no `pendingRequest`, so both values are then undefined and the next line
    // compares the id instead.
    const { reason, roles } = (result as Filed).pendingRequest ?? {};
    expect(reason ? `${reason}: ${roles?.join(' or ') ?? 'whoever may post'}` : (result as { id: string }).id).toBe(outcome);
    expect(GATE.msg).toBe(reason ? 'Sent for approval as APR-00001' : '');
    // The message is shared between tests, so it is emptied here to keep the next case from seeing
    // it.
    GATE.msg = '';
  });

  test('the rule that covers the sum of several drafts says who decides on them', () => {
    as('sales');
    // Each draft stays below the limit of 100,000, but together they come to 110,000. One request
    // is filed for both, and although `sales` may not post anyway, its reason is the rule.
    completed(gateAll('sales', [draft(60_000), draft(50_000)], 'x', ({ id }) => issueSale(id)));
    expect(S.requests.map(({ reason, roles, amount }) => [reason, roles, amount])).toEqual([['rule', ['cfo', 'admin'], 110_000]]);
  });

  test('who may not create the document files nothing', () => {
    expect(refusal(() => submit('hr', 'sales', saleOf(1)))).toContain('You do not have permission to create this document');
  });

  test('a request posts nothing; whether it can be posted is decided with it', () => {
    as('admin');
    // Nothing has been received yet, so taking one piece away cannot be posted. Filing it still
    // succeeds, because stock is checked only when the request is approved.
    const payload: StockInput = { kind: 'adj', date: TODAY, wh: 'WH-01', lines: [{ item: 'PIPE', qty: -1 }] };
    gate('stockDocs', payload, 'x', () => postStockDoc(payload));
    expect([S.requests.length, S.stockDocs.length, S.moves.length, S.entries.length]).toEqual([1, 0, 0, 0]);
    // The author may not decide on this request, so the other administrator has to try it.
    as('admin2');
    expect(refusal(() => approveRequest(S.requests[0]?.id ?? ''))).toMatch('Insufficient stock for Pipe');
    expect(S.requests[0]?.status).toBe('pending');
    // What a waiting request names cannot be deleted.
    expect(itemInUse('PIPE')).toBe(true);
    rejectRequest(S.requests[0]?.id ?? '', 'x');
    // After the rejection nothing refers to the item any more, so it may be deleted again.
    expect(itemInUse('PIPE')).toBe(false);
  });

  test('a period is not locked while a payment in it awaits approval, or a draft is left', () => {
    // An amount of 60,000 is above the limit of 10,000 for payments, so this one waits instead of
    // being posted.
    const payment: VoucherInput = { kind: 'pay', date: TODAY, method: '1102', counterAcc: '5202', amount: 60_000 };
    const waiting = file('accountant', 'vouchers', payment);
    draft(5);
    const { id, date } = preparePayroll(ymAdd(ymOf(TODAY), -1));
    // The day before the payroll run. The invoice and the payment are dated today, so up to this
    // day nothing is left open.
    const before = addDays(date, -1);
    expect(refusal(() => lockThrough(TODAY))).toContain(
      `: Sales invoice of ${TODAY}, Payroll run of ${date}, Payment voucher APR-00001. Post`,
    );
    expect(unpostedThrough(before)).toEqual([]);
    // Each of the three obstacles is removed in its own way: the invoice and the payroll run are
    // deleted, the payment is rejected. Only then does the lock succeed.
    deleteSale(S.sales[0]?.id ?? '');
    deletePayroll(id);
    as('cfo');
    rejectRequest(waiting.id, 'x');
    lockThrough(TODAY);
    expect(S.settings.lockDate).toBe(TODAY);
  });

  test('a stock document without items is refused, not filed', () => {
    const empty: StockInput = { kind: 'adj', date: TODAY, wh: 'WH-01', lines: [] };
    expect(refusal(() => submit('store', 'stockDocs', empty))).toBe('Add at least one item');
  });

  test('a payment without an account is refused, not filed', () => {
    // The amount stands on the line and not in the head, so the gate has to look at the lines to
    // find the missing account.
    const payment: VoucherInput = { kind: 'pay', date: TODAY, method: '1102', amount: 0, lines: [{ acc: '', amt: 60_000 }] };
    expect(refusal(() => submit('accountant', 'vouchers', payment))).toBe('Choose the account on line 1');
    expect(S.requests).toEqual([]);
  });

  // Payments from 10,000 and bills from 50,000 need an approval, and every stock adjustment and journal entry.
  test.each<[what: string, list: GatedList, record: () => object, outcome: string]>([
    ['a payment with its fee', 'vouchers', () => money('pay', 'sup', { amount: 9_000, fee: 1_000 }), 'rule'],
    ['a payment by its lines', 'vouchers', () => money('pay', '', { amount: 1, lines: [{ acc: '5202', amt: 10_000 }] }), 'rule'],
    ['an imported bill', 'bills', () => ({ opening: true, lines: [{ ...saleOf(60_000).lines[0], acc: '3102' }] }), 'posted'],
    ['a bill that only says so', 'bills', () => ({ opening: true, lines: saleOf(60_000).lines }), 'rule'],
    ['imported stock', 'stockDocs', () => ({ ...goods('adj', 5), adjAcc: '3102', opening: true }), 'posted'],
    ['a surplus on that account', 'stockDocs', () => ({ ...goods('adj', 5), adjAcc: '3102' }), 'rule'],
  ])('%s', (_, list, record, outcome) => {
    // The amount that counts is worked out from the record: 9,000 plus a fee of 1,000 reaches
    // 10,000, and a line of 10,000 outweighs the 1 in the head. Being marked as an opening balance
    // spares a record only together with account 3102; either one alone still files a request.
    const { pendingRequest, id } = submit('accountant', list, record() as never) as Filed & { id: string };
    expect(pendingRequest?.reason ?? id).toBe(outcome);
  });

  test.each([
    ['posted two months ago', -2, 0, 'posted'],
    ['posted a year ago', -11, 0, 'filed'],
    ['of last year, posted now', 0, -11, 'filed'],
    ['of later months', 0, 1, 'posted'],
  ])('a first trial balance beside business %s', (_, posted, dated, outcome) => {
    as('cfo');
    const lines = normLines([
      { acc: '5202', dr: 900 },
      { acc: '1102', cr: 900 },
    ]);
    // Gives the tenth day of a month counted from the current one: with today in July 2026,
    // `day(-2)` is 2026-05-10.
    const day = (months: number): string => `${ymAdd(ymOf(TODAY), months)}-10`;
    // Posting sets the time itself, so it is overwritten afterwards. That lets the business date
    // and the moment of posting vary independently of each other.
    Object.assign(postEntry({ date: day(dated), src: { t: 'manual' }, lines }), { at: `${day(posted)}T09:00:00.000Z` });
    const trial = Object.assign(saveJournalDraft({ date: TODAY, ref: OPENING, lines }), { opening: true });
    expect('pendingRequest' in gate('entries', trial, 'x', () => trial) ? 'filed' : 'posted').toBe(outcome);
  });

  test('a switched-off rule asks for nothing, one from 0 for everything', () => {
    // A million would exceed any limit used here, so passing shows that no rule is in force for
    // receipts.
    const receipt = money('rcpt', 'cust', { amount: 1e6 });
    expect(submit('accountant', 'vouchers', receipt)).toEqual({ id: 'posted' });
    // The credit note amounts to 0 and is filed all the same, as a limit of 0 includes 0.
    expect(file('accountant', 'sales', { ...saleOf(0), kind: 'cn' }).reason).toBe('rule');
  });
});

describe('who decides', () => {
  test.each([
    // Asked for by, amount, decided by, administrators may decide their own
    ['sales', 1, 'accountant', false, true],
    ['sales', 1, 'store', false, false],
    ['sales', 1, 'admin', false, true],
    ['sales', 1, 'sales', false, false],
    ['sales', 100_000, 'accountant', false, false],
    ['sales', 100_000, 'cfo', false, true],
    ['cfo', 100_000, 'cfo', false, false],
    ['cfo', 100_000, 'cfo', true, false],
    ['cfo', 100_000, 'admin', false, true],
    ['admin', 100_000, 'admin', false, false],
    ['admin', 100_000, 'admin', true, true],
    ['admin', 100_000, 'admin2', false, true],
  ])('%s asks for %d, %s, own allowed %s: %s', (by, amount, decider, allowed, may) => {
    // The setting matters only for administrators: with it on, `cfo` still may not decide on their
    // own request, while `admin` may.
    S.settings.allowAdminSelf = allowed;
    const request = file(by, 'sales', saleOf(amount));
    as(decider);
    // The queue has to agree with `canApprove`: one request if the user may decide, otherwise
    // none.
    expect([canApprove(request), myQueue().length]).toEqual([may, may ? 1 : 0]);
    if (!may) {
      // Only approving has a message of its own for authors; rejecting gives them the general one.
      const own = 'You cannot approve your own request (segregation of duties)';
      expect([refusal(() => approveRequest(request.id)), refusal(() => rejectRequest(request.id, 'x'))]).toEqual([
        by === decider ? own : 'You are not authorised to approve this request',
        'You are not authorised to reject this request',
      ]);
    }
  });

  test('a role named by the rule needs no right to post', () => {
    // The role `hr` cannot post sales, so an approval by it can rest on the rule alone.
    for (const rule of S.approvalRules) rule.roles = ['hr'];
    const [first, second] = [1, 2].map(() => file('accountant', 'sales', draft(100_000)).id) as [string, string];
    as('hr');
    expect([can('sales.post'), approveRequest(first).status]).toEqual([false, 'approved']);
    // Taken off the rules, the role can't post what still waits.
    for (const rule of S.approvalRules) rule.roles = ['cfo'];
    // The second request was filed while the rules still named `hr`. It is refused now, so the
    // rules in force at the time of the decision count, not just those at filing.
    expect([myQueue(), refusal(() => approveRequest(second))]).toEqual([[], 'You are not authorised to approve this request']);
  });

  test('a request that only its author could decide is known', () => {
    const request = file('admin', 'sales', saleOf(100_000));
    // The first match is `admin`, the author, so the slice leaves `cfo` and `admin2`, the only
    // others who could decide.
    const others = S.users.filter(({ role }) => ['admin', 'cfo'].includes(role)).slice(1);
    expect(hasDecider(request)).toBe(true);
    for (const user of others) user.active = false;
    expect(hasDecider(request)).toBe(false);
    // Nobody else is active by now, so the change to true can only come from the author being
    // allowed to decide.
    S.settings.allowAdminSelf = true;
    expect(hasDecider(request)).toBe(true);
  });

  test('salaries are open to who sees the employees or decides on the run, while it waits', () => {
    for (const rule of S.approvalRules) rule.roles = ['store'];
    const request = file('accountant', 'payrolls', preparePayroll('2026-07'));
    // Signs in as every user in turn and leaves the last one signed in, which is why the test has
    // to call `as` again before it withdraws.
    const seenBy = () =>
      S.users.flatMap(({ id }) => {
        as(id);
        return maySeeSalaries(request) ? [id] : [];
      });
    const staff = ['admin', 'cfo', 'accountant', 'hr', 'auditor', 'admin2'];
    // The store keeper stands between the accountant and `hr`, in the order of the user list, and
    // is there only because the rules name that role.
    expect(seenBy()).toEqual(staff.toSpliced(3, 0, 'store'));
    as('accountant');
    withdrawRequest(request.id);
    // Once the request is withdrawn there is nothing left to decide, and the store keeper loses
    // sight of the salaries.
    expect(seenBy()).toEqual(staff);
  });
});

/**
 * Debit and credit are both 100, so the entry balances and can be posted.
 */
const journal: JournalLine[] = [
  { acc: '5202', dr: 100, cr: 0, proj: '', cc: '' },
  { acc: '1101', dr: 0, cr: 100, proj: '', cc: '' },
] as JournalLine[];
/**
 * The second warehouse matters to transfers; goods received come from the supplier, while the
 * other kinds name the customer.
 */
const goods = (kind: StockKind, qty: number): StockInput => ({
  kind,
  date: TODAY,
  wh: 'WH-01',
  wh2: 'WH-02',
  ct: kind === 'grn' ? 'sup' : 'cust',
  lines: [{ item: 'PIPE', qty, cost: 2 }],
});
const money = (kind: 'rcpt' | 'pay', ct: string, more: Partial<VoucherInput> = {}): VoucherInput => ({
  kind,
  date: TODAY,
  method: '1102',
  amount: 50,
  ct,
  ...more,
});
/** What each kind of request stands for. */
const RECORDS: Record<ApprovalType, () => object> = {
  // Functions rather than values, because the records must be created in the company of the
  // running test and by the user signed in at that time.
  sale: () => draft(100),
  // A credit note needs an issued invoice, so one is drafted and issued first.
  cn: () => saveSale(newCreditNoteFrom(issueSale(draft(100).id).id)),
  bill: () =>
    saveBill({
      ct: 'sup',
      supRef: '7',
      date: TODAY,
      lines: [{ desc: 'x', acc: '5202', qty: 1, price: 100, disc: 0, tax: 'Z' }],
    }),
  jv: () => saveJournalDraft({ date: TODAY, memo: 'x', lines: journal }),
  payroll: () => preparePayroll('2026-07'),
  rcpt: () => money('rcpt', 'cust'),
  pay: () => money('pay', 'sup'),
  grn: () => goods('grn', 5),
  dn: () => goods('dn', 5),
  trn: () => goods('trn', 5),
  // Negative, so it takes goods out and needs stock to be there beforehand.
  adj: () => goods('adj', -5),
};

describe('a decision', () => {
  test.each(Object.keys(RTYPES) as ApprovalType[])('%s is posted in the name of who approves it', (type) => {
    // With every rule on and starting at 0, each type is filed, even though an administrator asks.
    for (const rule of S.approvalRules) Object.assign(rule, { enabled: true, min: 0 });
    as('admin2');
    // Ten pieces are received first, so that the types that take out five have enough stock.
    postStockDoc({ kind: 'grn', date: TODAY, wh: 'WH-01', ct: 'sup', lines: [{ item: 'PIPE', qty: 10, cost: 2 }] });
    const request = file('admin', RTYPES[type].list, RECORDS[type]() as never);
    const waiting = refDoc(type, request.ref);
    // Remembers the length of the audit log, so that only records written by the decision are
    // checked for their user.
    const from = S.audit.length;
    as('cfo');
    const before = structuredClone(S);
    const shown = postedBy(request);
    // Working out what a request would post must leave no trace in the state, since the dialog
    // does so each time it is opened.
    expect(S).toEqual(before);
    approveRequest(request.id, 'fine');
    // A transfer between warehouses has no entry to show. For the other types the entry shown
    // before approval must equal the one that was then posted.
    expect([!!shown, postedBy(request)]).toEqual([type !== 'trn', shown]);
    const records = [S.sales, S.bills, S.vouchers, S.stockDocs, S.entries, S.payrolls].flat() as { id: string; status: string }[];
    expect(records.find((record) => record.id === request.result)?.status).toMatch(/issued|approved|posted/);
    expect(new Set(S.audit.slice(from).map((record) => record.user))).toEqual(new Set(['cfo']));
    // Only types with a draft have one here: it is posted itself, under the same id, rather than
    // copied into a new record.
    if (waiting) expect(waiting).toMatchObject({ id: request.result, approvedBy: 'cfo' });
    expect([waiting?.pending, request.status, request.note, checkBooks(S)]).toEqual([undefined, 'approved', 'fine', []]);
    expect(refusal(() => approveRequest(request.id))).toBe('Request is not available');
  });

  test.each(['sale', 'payroll', 'pay', 'dn'] as const)(
    'a %s that cannot be posted goes on waiting, and nothing else happens',
    (type) => {
      for (const rule of S.approvalRules) Object.assign(rule, { enabled: true, min: 0 });
      as('admin');
      const request = file('admin', RTYPES[type].list, RECORDS[type]() as never);
      // The period is locked after filing, so the request is accepted and only its posting fails.
      S.settings.lockDate = '2026-07-31';
      as('cfo');
      // The end of the pattern allows no opening bracket after the date, so the message must stop
      // without an addition in brackets.
      expect(refusal(() => approveRequest(request.id))).toMatch(/^The period is locked through 2026-07-31[^(]*$/);
      expect([request.status, myQueue()]).toEqual(['pending', [request]]);
    },
  );

  test('a draft waits once; rejected or withdrawn it is a draft again', () => {
    as('sales');
    const sale = draft(100);
    const send = () => file('sales', 'sales', sale);
    const first = send();
    // The accountant could post this invoice directly, but a waiting draft is refused to
    // everybody, not just to its author.
    for (const by of ['sales', 'accountant'])
      expect(refusal(() => submit(by, 'sales', sale))).toBe('This document is already awaiting approval');
    as('accountant');
    expect(refusal(() => rejectRequest(first.id, ''))).toBe('Enter the reason for rejection');
    rejectRequest(first.id, 'too cheap');
    expect(sale).toMatchObject({ status: 'draft', rejectNote: 'too cheap' });
    // Sending the same draft again creates a second request and clears the reason of the earlier
    // rejection.
    const second = send();
    expect(sale).toMatchObject({ pending: second.id, rejectNote: '' });
    as('accountant');
    expect(refusal(() => withdrawRequest(second.id))).toBe('Only the requester can withdraw');
    as('sales');
    const role = S.roles.find(({ id }) => id === 'sales') as Role;
    // Kept so that the rights can be put back: the user must be refused with the reduced rights
    // and succeed with the full ones.
    const { perms } = role;
    // The server takes no changes of invoices from who may only read them.
    role.perms = ['sales.view'];
    expect(canWithdraw(second)).toBe(false);
    role.perms = perms;
    withdrawRequest(second.id);
    expect([request(sale.pending), sale.rejectNote, S.requests.map((request) => request.status)]).toEqual([
      undefined,
      '',
      ['rejected', 'withdrawn'],
    ]);
  });
});

test('rights bring the view of their module', () => {
  // The two sales rights add `sales.view` only once, `gl.view` is not doubled, and `users.manage`
  // brings no view.
  expect(withViews(['sales.create', 'sales.post', 'users.manage', 'gl.view'])).toEqual([
    'sales.create',
    'sales.post',
    'users.manage',
    'gl.view',
    'sales.view',
  ]);
});

test('a corrected payment to a supplier whose id is the code of an account is not one on that account', () => {
  const rule: ApprovalRule = { type: 'pay', enabled: true, min: 0, roles: ['cfo'] };
  const posted = { kind: 'pay', method: '1102', amount: 9, counterAcc: '5202' } as const;
  // The second version moves `5202` from the account to the contact. The text is the same but its
  // meaning is not, so it must count as a change that needs a new approval, while the unchanged
  // payment needs none.
  const [same, other] = [posted, { ...posted, counterAcc: '', ct: '5202' }].map((corrected) =>
    needsNewApproval(posted, corrected, rule, { id: 'cfo', ar: '', en: '', perms: [] }),
  );
  expect([same, other]).toEqual([false, true]);
});
