import { expect, test } from 'vitest';
import { S } from '../../src/kernel/state.ts';
import { issueSale, saveSale } from '../../src/ledger/documents/sales.ts';
import { cancelVoucher, postVoucher } from '../../src/ledger/documents/vouchers.ts';
import { checkBooks } from '../../src/ledger/rules/check-books.ts';
import { openBusyCompany } from '../../src/ledger/testing/random-operations.ts';
import { openDatabase } from '../database/open-database.ts';
import type { Writer } from '../rules/rights.ts';
import { TENANT } from '../testing/seed.ts';
import { newStorage } from '../testing/testing.ts';
import { createCompanies } from './companies.ts';

const { data, database } = await newStorage();
const db = await openDatabase(data, database);
const companies = createCompanies(db);
const writer: Writer = { id: 'u', username: 'portal', role: undefined, rules: [] };
const date = '2026-07-01';

openBusyCompany();
const opened = structuredClone(S);
await db.atomic(async (tx) => {
  await tx.run`INSERT INTO tenant (id, record, roles, rules) VALUES (${TENANT}, '{}', '[]', '[]')`;
  await companies.enter(tx, 'C1', TENANT);
  await companies.begin(tx, 'C1', opened, writer);
});

test('the server works in the books with the operations of the page', async () => {
  const before = await companies.read('C1');
  const told: unknown[] = [];
  companies.stored.add('test', ({ changes, version }) => {
    told.push([version, changes.map(({ list, before, after }) => [list, !!before, !!after])]);
  });
  const invoice = await companies.change('C1', writer, () =>
    issueSale(saveSale({ ct: 'cust', date, lines: [{ desc: 'x', qty: 1, price: 100, tax: 'Z', acc: '4101' }] }).id),
  );
  const receipt = await companies.change('C1', writer, () =>
    postVoucher({ kind: 'rcpt', date, method: '1102', ct: 'cust', amount: 100, alloc: [{ doc: invoice.id, amt: 100 }] }),
  );
  await companies.change('C1', writer, () => cancelVoucher(receipt.id, date));
  expect(told).toEqual([
    [
      2,
      [
        ['entries', false, true],
        ['sales', false, true],
      ],
    ],
    [
      3,
      [
        ['entries', false, true],
        ['vouchers', false, true],
      ],
    ],
    [
      4,
      [
        ['entries', true, true],
        ['entries', false, true],
        ['vouchers', true, true],
      ],
    ],
  ]);
  const after = await companies.read('C1');
  expect(after.vouchers).toMatchObject([{ id: receipt.id, status: 'cancelled' }]);
  expect(after.audit.map((record) => record.user)).toEqual(Array(after.audit.length).fill('portal'));
  expect([checkBooks(after), before.sales]).toEqual([[], []]);
});

test('work that is refused leaves no trace in what others read', async () => {
  const before = structuredClone(await companies.read('C1'));
  const refused = companies.change('C1', writer, () => {
    cancelVoucher(postVoucher({ kind: 'rcpt', date, method: '1102', ct: 'cust', amount: 1 }).id, date);
    return issueSale('none');
  });
  await expect(refused).rejects.toThrow('Document is not a draft');
  expect(await companies.read('C1')).toEqual(before);
});

test('totals are counted anew when other rules have counted them', async () => {
  const balance = async (): Promise<number | undefined> =>
    (await db.get<{ n: number }>`SELECT sum(amount) AS n FROM total WHERE company = 'C1' AND name = 'credit balance'`)?.n;
  const change = () =>
    companies.change('C1', writer, () => postVoucher({ kind: 'rcpt', date, method: '1102', ct: 'cust', amount: 1 }));
  await change();
  // Entries are balanced, so a change leaves the sum of all balances as it is.
  const right = await balance();
  await db.run`UPDATE total SET amount = amount + 1000 WHERE company = 'C1' AND name = 'credit balance'`;
  const wrong = await balance();
  await change();
  expect([await balance(), wrong]).not.toContain(right);

  await db.run`UPDATE company SET totals = 'other rules' WHERE id = 'C1'`;
  await change();
  expect(await balance()).toBe(right);
});
