/*
 * Changes pay, end-of-service and attachment records the way a page does, sends them to one demo
 * server under different roles, and checks what is stored and what is refused. A page is opened
 * for a role, its work changes the state S, and sending uploads that work; the status and the list
 * of refused records are then compared. All tests use the same server, so what one stores is still
 * there for the next.
 */
import { expect, test } from 'vitest';
import { saveDay } from '../../src/hr/attendance/attendance.ts';
import { cancelProvision, runProvision } from '../../src/hr/end-of-service/provision.ts';
import { cancelSettlement, postSettlement, saveSettlement } from '../../src/hr/end-of-service/settlements.ts';
import { install as installAdvances, newLoan, payOutLoan } from '../../src/hr/pay/advances.ts';
import { addPayItem } from '../../src/hr/pay/pay-items.ts';
import type { FinalSettlement } from '../../src/hr/records.rules.ts';
import { S, setP, type User } from '../../src/kernel/state.ts';
import { preparePayroll } from '../../src/ledger/payroll/payroll.ts';
import type { Employee } from '../../src/ledger/records.ts';
import { checkBooks } from '../../src/ledger/rules/check-books.ts';
import { Page } from '../testing/page.ts';
import { COMPANY } from '../testing/seed.ts';
import { demo } from '../testing/testing.ts';

const server = await demo();
installAdvances();
setP({ lang: 'en', theme: 'auto', view: 'auto' });

async function open(role: 'admin' | 'hr' | 'accountant' | 'sales'): Promise<Page> {
  const somebody = await server.as(role);
  return new Page(somebody, (await somebody.call('GET /api/bootstrap')).me as User).load();
}

test('the rights of human resources cover pay, advances and end of service, with their entries', async () => {
  const page = await open('hr');
  // Each step is uploaded on its own and must be accepted whole, so a failure points to the one
  // step that caused it.
  const taken = async (work: () => unknown): Promise<void> => {
    page.work(work);
    expect([await page.send(), page.refused]).toEqual([[200], []]);
  };
  await taken(() => {
    S.employees.push({
      id: 'new',
      code: 'E-900',
      ar: 'سالم',
      en: 'Salem',
      nat: 'IN',
      basic: 6000,
      hire: '2020-01-01',
      active: true,
    });
  });
  const person = (): Employee => S.employees.find(({ id }) => id === 'new') as Employee;
  await taken(() => {
    saveDay('new', '2026-07-01', { st: 'A', in: '', out: '', ot: 0, note: '' });
    // Attendance, a bonus and a loan go up together. The loan has to be made first, because paying
    // it out needs the id that newLoan returns.
    addPayItem({ emp: 'new', period: '2027-07', kind: 'earn', type: 'bonus', amount: 100 });
    payOutLoan(newLoan(person(), 900, 3, '2027-07').id, '1102', '2026-07-01');
  });
  await taken(() => runProvision('2030-07'));
  // Takes the last run in the list, which is the one that the step before has stored.
  await taken(() => cancelProvision(S.eosRuns.at(-1)?.id ?? ''));
  const input = { emp: 'new', date: '2026-07-31', reason: 'end', salDays: 3, add: 0, ded: 0 };
  await taken(() => saveSettlement(input));
  const clerk = await open('accountant');
  // The accountant tries to post the settlement that human resources saved. The upload gets 403,
  // so the settlement is still unposted when hr posts it below.
  clerk.work(() => postSettlement(S.settlements.at(-1)?.id ?? ''));
  expect((await clerk.send())[0]).toBe(403);
  // The hr page goes on with newly loaded books, so its posting starts from what the server holds
  // now.
  page.books = (await open('hr')).books;
  await taken(() => postSettlement(S.settlements.at(-1)?.id ?? ''));
  const other = await open('hr');
  other.work(() => {
    // Writes to the posted settlement directly instead of going through a function of the
    // settlements. The list of refused records must hold exactly this one.
    (S.settlements.at(-1) as FinalSettlement).net = 1;
  });
  await other.send();
  expect(other.refused).toMatchObject([{ c: 'settlements', en: 'A posted document cannot be changed or deleted' }]);
  // Cancelling is still accepted, although changing the posted settlement directly was not.
  await taken(() => cancelSettlement(S.settlements.at(-1)?.id ?? ''));
  // The books are loaded from the server once more, so the check sees what was stored and not what
  // the hr page holds.
  expect(checkBooks((await open('admin')).books)).toEqual([]);
});

test('an allowance below zero, which earlier releases took, is refused for an employee but stops no payroll', async () => {
  const page = await open('hr');
  page.work(() => {
    (S.employees.find(({ active }) => active) as Employee).transport = -500;
    preparePayroll('2028-01');
  });
  await page.send();
  // The payroll is prepared in the same upload as the negative allowance, but only the employee
  // may be named as refused.
  expect(page.refused.map(({ c }) => c)).toEqual(['employees']);
});

test("an employee's file opens only for those who see it in human resources, also after its record is deleted", async () => {
  const page = await open('hr');
  // The content, a single byte, is stored under the id that the attachment record below refers to.
  await page.somebody.ask('PUT', `/api/files/Aemp01?company=${COMPANY}`, new Uint8Array([1]));
  page.work(() => {
    const file = { id: 'Aemp01', k: 'emp', ref: S.employees[0]?.id ?? '', name: 'contract.pdf', type: 'application/pdf' };
    S.attachments.push({ ...file, size: 1, orig: 1, at: '2026-07-01', by: page.user.username, byName: '', note: '', thumb: '' });
  });
  expect([await page.send(), page.refused]).toEqual([[200], []]);
  // Signs in anew for each role. Promise.all keeps the order of the roles, so the statuses can be
  // compared by position.
  const statuses = (): Promise<number[]> =>
    Promise.all(
      ['hr', 'accountant', 'sales', 'store'].map(async (role) => {
        const somebody = await server.as(role);
        return (await somebody.ask('GET', '/api/files/Aemp01')).status;
      }),
    );
  expect(await statuses()).toEqual([200, 200, 403, 403]);
  // Removes only the record. The content can still be requested, and the answers for each role
  // must stay as they were.
  page.work(() => {
    S.attachments = S.attachments.filter(({ id }) => id !== 'Aemp01');
  });
  expect([await page.send(), page.refused]).toEqual([[200], []]);
  // Its file doesn't open with a record of somebody else either.
  const thief = await open('sales');
  thief.work(() => {
    const file = { id: 'Aemp01', k: 'sale', ref: null, name: 'x', type: 'application/pdf', size: 1, orig: 1 };
    S.attachments.push({ ...file, at: '2026-07-02', by: thief.user.username, byName: '', note: '', thumb: '' });
  });
  // Whether this upload is accepted doesn't matter here; what counts is that sales still gets 403
  // for the file afterwards.
  await thief.send();
  expect(await statuses()).toEqual([200, 200, 403, 403]);
});
