/*
 * Checks what reaches users of different roles: in the answers of a running server, and in the
 * views of `viewOf` called directly. One server and one admin page serve all tests, and the
 * records that the admin uploads first are what the tests look for later. So the tests depend on
 * their order: requests, files and rules that one of them leaves are there for the next. The last
 * one gives the user `sales` another role, and tests that need the narrow view must come before
 * it.
 */
import { expect, test } from 'vitest';
import type { BkDoc } from '../../src/bookkeeping/records/records.rules.ts';
import { postMessage } from '../../src/bookkeeping/service/messages.ts';
import { recordLeave } from '../../src/hr/leave/leaves.ts';
import { newLoan, payoutOf } from '../../src/hr/pay/advances.ts';
import type { Loan } from '../../src/hr/records.rules.ts';
import { S, setP, type User } from '../../src/kernel/state.ts';
import type { AnyRecord } from '../../src/ledger/books.ts';
import { ensureAllEmpAccounts } from '../../src/ledger/chart.ts';
import { todayISO } from '../../src/ledger/dates.ts';
import { postVoucher, type VoucherInput } from '../../src/ledger/documents/vouchers.ts';
import { role } from '../../src/ledger/lookups.ts';
import { postPayroll, preparePayroll, staffOf } from '../../src/ledger/payroll/payroll.ts';
import type { Account, Contact, Employee, PayrollRun } from '../../src/ledger/records.ts';
import { saveClaim } from '../../src/management/claims/claims.ts';
import type { Attachment } from '../../src/output/attachments/attachments.rules.ts';
import { install as attachments, linkTo } from '../../src/output/attachments/attachments.ts';
import { approveRequest, type Filed, gate } from '../../src/tenancy/approvals/approvals.ts';
import { Page } from '../testing/page.ts';
import { COMPANY, TENANT } from '../testing/seed.ts';
import { demo } from '../testing/testing.ts';
import { viewOf } from './views.ts';

/** Salaries and personal data of employees don't reach users without rights in human resources. */

setP({ lang: 'en', theme: 'auto', view: 'auto' });
attachments();
const server = await demo();

/**
 * Loads a new page at each call, so its books are what the server shows this role now.
 */
const open = async (role: string): Promise<Page> =>
  new Page(await server.as(role), { id: role, username: server.signIn(role).username, role } as User).load();

/**
 * One mark for each private thing entered below: the IBAN, the basic pay, the leave, the name of a
 * file, the note of a loan and a line of a claim. A single match is enough, so `false` proves that
 * all are withheld, but `true` only that something is shown.
 */
const SECRET = /SA0380|"basic":6000|"sick"|passport|surgery|taxi/;
const file = { name: 'passport', type: 'x', size: 1, orig: 1, at: '', byName: '', note: '', thumb: '' };
const fileOf = (id: string, k: string, by: string): Attachment => ({ ...file, id, k, by, ref: 'e1' });

const isCost = ({ type, postable }: Account): boolean => type === 'expense' && !!postable;

const admin = await open('admin');
admin.work(() => {
  // Two employees, so that a line with totals can be told from the line of one person.
  for (const id of ['e1', 'e2']) S.employees.push({ id, code: id, ar: 'سالم', en: 'Salem', basic: 6000, hire: '2020-01-01' });
  ensureAllEmpAccounts(S);
  postPayroll(preparePayroll('2026-06').id);
});
expect(await admin.send({ version: admin.version, data: admin.books })).toEqual([200]);
/**
 * The private records below are uploaded after this version. The request with `?since=` must
 * therefore carry them as news, or withhold them.
 */
const { version } = await admin.load();
admin.work(() => {
  Object.assign(S.employees[0] as object, { iban: 'SA0380' });
  recordLeave({ emp: 'e1', type: 'sick', from: '2026-05-03', to: '2026-05-04', note: '' });
  S.attachments.push(fileOf('Afile001', 'emp', 'admin'));
  newLoan(S.employees[0] as Employee, 3000, 3, '2026-07', 'surgery');
  const line = { date: '2026-06-01', desc: 'taxi', acc: S.accounts.find(isCost)?.code as string, amt: 80, vat: 0, proj: '' };
  saveClaim('', { emp: 'e1', date: '2026-06-02', via: 'cur', note: '', lines: [line] }, 'draft');
});
expect(await admin.send()).toEqual([200]);

test.each([
  ['sales', false],
  ['store', false],
  ['accountant', true],
  ['hr', true],
  ['cfo', true],
])('%s gets personal data: %s', async (role, seesAll) => {
  const somebody = await server.as(role);
  const ask = async (path: string): Promise<string> => (await somebody.ask('GET', path)).text();
  // The same data leaves by three ways: the first answer of the server, the whole books, and the
  // news since a version. A view that one of them skipped would show here.
  const answers = [
    await ask('/api/bootstrap'),
    await ask(`/api/companies/${COMPANY}`),
    await ask(`/api/companies/${COMPANY}?since=${version}`),
  ];
  expect(answers.map((answer) => SECRET.test(answer))).toEqual([seesAll, seesAll, seesAll]);
  const { books } = await open(role);
  // Without the right, the two lines are folded into one with `people: 2`, so the number of staff
  // stays 2. There is no second line, as nobody has negative net pay.
  expect(books.payrolls.map((run) => [staffOf(run), run.lines.length])).toEqual([[2, seesAll ? 2 : 1]]);
  expect(books.employees.map(({ code, accs }) => [code, !!accs])).toEqual([
    ['e1', true],
    ['e2', true],
  ]);
});

/**
 * Reads the store anew at each call, as the tests change its users and rules.
 */
const adminStore = async () => {
  const { store } = await admin.somebody.call('GET /api/tenants/:id/store', undefined, TENANT);
  return store;
};

/** A page with the users and approval rules of the subscriber, as it needs them to post. */
async function atWork(role: string): Promise<Page> {
  const { users, roles, approvalRules } = await adminStore();
  // Unlike `open`, which uses the role as the id, this takes the user from the store. Views
  // compare the id of a user with the `by` of a request.
  const page = new Page(await server.as(role), users.find((user) => user.role === role) as User);
  return Object.assign(page, { shared: { users, roles, approvalRules } }).load();
}

test('of a request to pay an employee, others see the number, the status and the day', async () => {
  const accountant = await atWork('accountant');
  const { loan, request, typed } = accountant.work(() => {
    const loan = S.loans[0] as Loan;
    const payment = payoutOf(loan.id, role('bank'), todayISO());
    const ask = (input: VoucherInput) => (gate('vouchers', input, 'Salem', () => postVoucher(input)) as Filed).pendingRequest;
    // Without `loan`, only the mark `staff` tells the view that this payment is about an employee.
    const { loan: _, ...typed } = payment;
    return { loan, request: ask(payment), typed: ask({ ...typed, amount: 30_000 }) };
  });
  expect(await accountant.send()).toEqual([200]);

  const { books } = await open('sales');
  // These are all the fields that may arrive: `toEqual` compares whole objects, so an amount or a
  // note that got through would fail. The loan is missing altogether, because it isn't paid out
  // yet.
  const seen = [request, typed].map(({ id, no, type, by, at, status, roles }) => ({ id, no, type, by, at, status, roles }));
  expect([books.loans, books.requests]).toEqual([[], seen]);
  expect(accountant.work(() => linkTo('request', typed.id))).toMatchObject({ staff: true });

  // Those who pay see what it takes.
  const cashier = viewOf({ id: '', username: '', role: { id: 'x', ar: '', en: '', perms: ['purch.post'] }, rules: [] });
  const see = (list: string, record: object) => cashier?.get(list)?.(record as AnyRecord);
  // `toBe` asks for the very same object: nothing was cut from it.
  expect(see('requests', request)).toBe(request);
  expect(see('loans', loan)).toMatchObject({ id: loan.id, amount: 3000 });
  expect(see('loans', loan)).not.toHaveProperty('note');

  // Files and papers about pay reach only those who see salaries, except for files of payments.
  const files = [{ k: 'voucher' }, { k: 'je' }, { k: 'bkdoc' }].map((file) =>
    see('attachments', { ...file, by: 'hr', staff: true }),
  );
  const papers = ['payroll', 'bank'].map((kind) => see('bkDocs', { kind, by: 'hr' }));
  const messages = admin.work(() => {
    S.bkDocs.push({ id: 'B1', kind: 'payroll' } as BkDoc, { id: 'B2', kind: 'bank' } as BkDoc);
    for (const id of ['B1', 'B2']) postMessage('Why 9,000?', id);
    // A message has no kind of its own to go by, so its `staff` mark must tell that it belongs to
    // a payroll paper.
    return S.bkMsgs.map((message) => see('bkMsgs', message));
  });
  expect(admin.work(() => linkTo('je', S.payrolls[0]?.je ?? ''))).toMatchObject({ staff: true });
  // The order is three files, two papers, two messages. Of the files, only the one of a voucher is
  // shown; of papers and messages, those about the bank are shown and those about the payroll are
  // not. None of them is the cashier's own, which would be shown anyway.
  expect([...files, ...papers, ...messages].map((record) => !!record)).toEqual([true, false, false, false, true, false, true]);
});

test('the salaries attached to a payment reach those who see or approve them, before and after the approval', async () => {
  const store = await adminStore();
  const accountant = await atWork('accountant');
  const content = new TextEncoder().encode('Salem 6000');
  expect((await accountant.somebody.ask('PUT', `/api/files/Afile002?company=${COMPANY}`, content)).status).toBe(200);
  const filed = accountant.work(() => {
    // Two salaries of 6000 make 12000.
    const due = { counterAcc: role('sal_pay'), amount: 12000, payroll: S.payrolls[0]?.id as string };
    const payment = { kind: 'pay', date: todayISO(), method: role('bank'), ...due } as const;
    const { pendingRequest } = gate('vouchers', payment, 'Salaries', () => postVoucher(payment)) as Filed;
    // `linkTo` comes last in the spread, so that its values replace the empty `k` and the `ref` to
    // the employee.
    S.attachments.push({ ...fileOf('Afile002', '', 'accountant'), ...linkTo('request', pendingRequest.id) });
    return pendingRequest.id;
  });
  expect(await accountant.send()).toEqual([200]);

  const readers = async (): Promise<string[]> => {
    const found: string[] = [];
    for (const { id } of store.roles) {
      const { books, somebody } = await open(id);
      const isListed = books.attachments.some((file) => file.id === 'Afile002');
      const { status } = await somebody.ask('GET', '/api/files/Afile002');
      // The list and the download must agree, or a file left out of the books could still be
      // fetched by its id. The role is compared too, so that a failure names it.
      expect([id, status]).toEqual([id, isListed ? 200 : 403]);
      if (isListed) found.push(id);
    }
    return found;
  };
  const allowed = ['admin', 'cfo', 'accountant', 'hr', 'auditor'];
  expect(await readers()).toEqual(allowed);

  // A storekeeper who may approve payments from now on gets the file with the next news.
  const keeper = await open('store');
  const letApprove = (...roles: string[]) => {
    const approvalRules = store.approvalRules.map((rule) => (rule.type === 'pay' ? { ...rule, roles } : rule));
    return admin.somebody.call('PUT /api/tenants/:id/store', { ...store, version: undefined, approvalRules }, TENANT);
  };
  await letApprove('cfo', 'store');
  // Only the rules have changed since the keeper loaded the books. The file can arrive only
  // because the server notices that this user now sees more. The passport stays out, as it belongs
  // to no payment.
  const { data } = await keeper.somebody.call('GET /api/companies/:id', undefined, `${COMPANY}?since=${keeper.version}`);
  expect(data?.attachments.map(({ id }) => id)).toEqual(['Afile002']);
  // Takes the approval from the storekeeper again; otherwise `store` would be among the last
  // readers.
  await letApprove('cfo', 'admin');

  const cfo = await atWork('cfo');
  cfo.work(() => approveRequest(filed));
  expect(await cfo.send()).toEqual([200]);
  // The approval has moved the file from the request to the voucher. Both are in `PAYMENTS` of the
  // views, so the readers stay the same.
  expect((await open('admin')).books.attachments.find(({ id }) => id === 'Afile002')?.k).toBe('voucher');
  expect(await readers()).toEqual(allowed);
});

test('work goes on without what is withheld, which stays in the books', async () => {
  const page = await open('sales');
  page.work(() => S.contacts.push({ id: 'c', kind: 'customer', code: 'C-1', ar: 'عميل', en: 'Customer' } as Contact));
  expect(await page.send()).toEqual([200]);
  // A page that completes records of an older release may add what it doesn't see.
  page.work(() => Object.assign(S.employees[0] as object, { basic: 0 }));
  // The upload is accepted, but the zero isn't taken over: at the end, the admin still finds 6000.
  expect(await page.send()).toEqual([200]);
  expect(page.books.employees[0]).not.toHaveProperty('basic');
  // The id belongs to a leave that this page can't see. Accepting the record would overwrite a
  // hidden one, so the upload is refused and the type stays `sick`.
  page.work(() => S.leaves.push({ id: admin.books.leaves[0]?.id, emp: 'e1' } as never));
  expect((await page.send())[0]).toBe(403);
  const { books } = await open('admin');
  expect([books.employees[0]?.basic, books.leaves[0]?.type]).toEqual([6000, 'sick']);
});

test('answers to guesses tell nothing about hidden records and fields', async () => {
  const page = await open('store');
  // The first employee has an IBAN, but no passport.
  for (const guess of [{ iban: 'SA0381' }, { passportNo: 'A1' }]) {
    page.work(() => Object.assign(S.employees[0] as object, guess));
    // A wrong value for a filled field and a value for an empty one get the same answer, and the
    // page is back at what it had before. So the reply doesn't tell which fields are filled.
    expect([await page.send(), page.books.employees[0]]).toEqual([[200], page.base.employees[0]]);
  }
  page.work(() => S.payrolls.push({ id: 'guess' } as PayrollRun));
  expect((await page.send())[0]).toBe(422);
});

test('what an employee owes shows nothing else of the pay', () => {
  const view = viewOf({ id: '', username: '', role: undefined, rules: [] });
  const line = (net: number) => ({ emp: 'e', dept: 'x', proj: '', cc: '', basic: 50, net });
  const seen = view?.get('payrolls')?.({ lines: [line(40), line(-10), line(30)] });
  const nobody = { emp: '', dept: '', proj: '', cc: '' };
  // The basic pay adds up to 3 × 50 = 150, and the net pay to 40 + 30 = 70. The −10 stands apart,
  // as it would otherwise make the total 60. Its line shows 0 for the basic pay and for people, so
  // that nobody is counted twice and no amount points to a person.
  expect(seen?.['lines']).toEqual([
    { ...nobody, basic: 150, net: 70, people: 3 },
    { ...nobody, basic: 0, net: -10, people: 0 },
  ]);
});

test('a user whose role shows more gets the books anew', async () => {
  const page = await open('sales');
  const store = await adminStore();
  const users = store.users.map((user) => (user.username === 'sales' ? { ...user, role: 'hr' } : user));
  await admin.somebody.call('PUT /api/tenants/:id/store', { ...store, users }, TENANT);
  // No employee has changed since the page's version, so plain news would leave them out. Finding
  // the basic pay here shows that the server sent the books again for the new role.
  const reply = await page.somebody.call('GET /api/companies/:id', undefined, `${COMPANY}?since=${page.version}`);
  expect(reply.data?.employees[0]?.basic).toBe(6000);
});
