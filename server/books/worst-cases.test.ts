import { beforeAll, expect, test, vi } from 'vitest';
import type { User } from '../../src/kernel/state.ts';
import { BookIndex } from '../../src/ledger/books.ts';
import { emptyCompany } from '../../src/ledger/company.ts';
import type { CompanyData, Employee, JournalEntry, Voucher } from '../../src/ledger/records.ts';
import { postStockDoc } from '../../src/ledger/stock/stock.ts';
import type { BillOfMaterialsLine } from '../../src/management/production/production.rules.ts';
import type { Opportunity } from '../../src/trading/pipeline/leads.rules.ts';
import type { Database, Queries } from '../database/database.ts';
import { Page } from '../testing/page.ts';
import { COMPANY, TENANT } from '../testing/seed.ts';
import { demo, execute, told } from '../testing/testing.ts';

/** The worst that somebody can send, by the work that it makes for the server, whatever the machine takes for it. */

/**
 * The statements, and the characters of the largest answer to one. Others have to wait for those within a transaction, and
 * for the characters that are read there.
 */
const work = vi.hoisted(() => ({ statements: 0, largest: 0, inTurn: 0, readInTurn: 0 }));
/** Whether a server of another release saves before each transaction of this one. */
const update = vi.hoisted(() => ({ isUnderWay: false }));

vi.mock('../database/open-database.ts', async (original) => {
  const { openDatabase, ...others } = await original<typeof import('../database/open-database.ts')>();
  const counted = <Q extends Queries>(queries: Q, inTurn = 0): Q => {
    const counting =
      <A extends unknown[], R>(statement: (...parts: A) => Promise<R>) =>
      async (...parts: A): Promise<R> => {
        work.statements++;
        work.inTurn += inTurn;
        const answer = await statement(...parts);
        const length = JSON.stringify(answer)?.length ?? 0;
        work.largest = Math.max(work.largest, length);
        work.readInTurn += inTurn * length;
        return answer;
      };
    return { ...queries, all: counting(queries.all), get: counting(queries.get), run: counting(queries.run) };
  };
  const open = async (...options: Parameters<typeof openDatabase>): Promise<Database> => {
    const db = await openDatabase(...options);
    return {
      ...counted(db),
      async atomic(change, prepare) {
        if (update.isUnderWay) await db.run`UPDATE company SET totals = ''`;
        return db.atomic((tx) => change(counted(tx, 1)), prepare);
      },
    };
  };
  return { ...others, openDatabase: open };
});

const date = '2026-07-01';
const server = await demo();
await server.withoutApprovals();
const admin = await server.as('admin');
let me: User;
beforeAll(async () => {
  me = (await admin.call('GET /api/bootstrap')).me as User;
});

/** A page with a new company that holds these books. */
async function opened(id: string, fill: Change = () => {}): Promise<Page> {
  const data = emptyCompany();
  fill(data);
  await admin.call('PUT /api/companies/:id', { data, version: 0, tenant: TENANT }, id);
  return new Page(admin, me, id).load();
}

const many = <T>(count: number, make: (n: number) => object): T[] => Array.from({ length: count }, (_, n) => make(n + 1) as T);

/** Departments, each below the one before. */
const departments = (from: number, count: number) =>
  many<CompanyData['departments'][number]>(count, (n) => ({
    id: `D${from + n}`,
    code: `D${from + n}`,
    ar: 'إدارة',
    en: `Department ${from + n}`,
    parent: from + n > 1 ? `D${from + n - 1}` : '',
    manager: '',
    active: true,
  }));
const customers = (count: number, id: string) =>
  many<CompanyData['contacts'][number]>(count, (n) => ({ id: id + n, kind: 'customer', code: `C-${n}`, ar: 'عميل', en: '' }));
const accounts = (count: number, en: string) =>
  many<CompanyData['accounts'][number]>(count, (n) => ({
    ...{ code: String(990000 + n), parent: '5', type: 'expense', ar: 'حساب', en },
    ...{ postable: true, active: true, role: null },
  }));
/** A receipt that names many earlier entries, and these entries. */
const corrected = {
  id: 'V1',
  no: 'RV-1',
  kind: 'rcpt',
  status: 'posted',
  date,
  created: date,
  method: '1102',
  ct: 'K1',
  amount: 1,
};
const corrections = many<{ je: string }>(1000, (n) => ({
  ...{ je: `J${n}`, date, amount: 1, ct: '', counterAcc: '', method: '', memo: '', at: '', by: '' },
}));
const reversed = many<JournalEntry>(1000, (n) => ({
  ...{ id: `J${n}`, no: `JV-${n}`, date, status: 'posted', at: date, memo: '', ref: '', lines: [] },
  ...{ src: { t: 'voucher', id: 'V1' }, reversedBy: 'other' },
}));

const awayForAYear = {
  type: 'unpaid',
  paid: true,
  from: '2026-01-02',
  to: '2026-12-30',
  days: 363,
  status: 'approved',
  note: '',
};

type Change = (books: CompanyData) => unknown;

/** A sales lead whose notes have so many characters. */
const lead = (n: number, length: number): Opportunity => ({
  ...{ id: `L${n}`, co: 'Customer', name: '', phone: '', email: '', src: 'web', stage: 'new', value: 0, prob: '', nextAct: '' },
  ...{ nextDate: '', lostWhy: '', created: date, owner: 'admin' },
  notes: many(length / 50_000, () => ({ at: date, by: 'admin', t: 'x'.repeat(50_000) })),
});

interface WorstCase {
  stored?: Change;
  /** What somebody else has sent just before. */
  earlier?: Change;
  sent: Change;
  answer: [status: number, text?: string];
  /** The statements that the server may send to its database. */
  most: number;
}

const CASES: Record<string, WorstCase> = {
  '500 departments below 500 others, which an earlier release has let stand one below the other': {
    stored: (books) => (books.departments = departments(0, 500)),
    sent: (books) => books.departments.push(...departments(500, 500)),
    answer: [422, 'Department 501 would be more than 20 levels down. Choose a place further up'],
    most: 150,
  },
  'another name for a department 500 levels down': {
    stored: (books) => (books.departments = departments(0, 500)),
    sent: (books) => Object.assign(books.departments.at(-1) ?? {}, { en: 'Sales' }),
    answer: [200],
    most: 60,
  },
  'a customer with the first of 3,000 codes': {
    stored: (books) => books.contacts.push(...customers(3000, 'K')),
    sent: (books) => books.contacts.push(...customers(1, 'L')),
    answer: [200],
    most: 50,
  },
  '1,000 customers that somebody else has just imported': {
    earlier: (books) => books.contacts.push(...customers(1000, 'K')),
    sent: (books) => books.contacts.push(...customers(1000, 'L')),
    answer: [200],
    most: 500,
  },
  '500 accounts that somebody else has just imported': {
    earlier: (books) => books.accounts.push(...accounts(500, 'Theirs')),
    sent: (books) => books.accounts.push(...accounts(500, 'Mine')),
    answer: [200],
    most: 800,
  },
  '300 employees who are away for a year': {
    sent(books) {
      books.employees.push(...many<Employee>(300, (n) => ({ id: `E${n}`, code: `E-${n}`, ar: 'موظف', en: '' })));
      books.leaves = many(300, (n) => ({ ...awayForAYear, id: `A${n}`, no: `LV-${n}`, emp: `E${n}` }));
    },
    answer: [200],
    most: 2500,
  },
  'a receipt that claims to be corrected 1,000 times': {
    stored: (books) => [books.contacts.push(...customers(1, 'K')), books.entries.push(...reversed)],
    sent: (books) => books.vouchers.push({ ...corrected, je: 'J1001', history: corrections } as unknown as Voucher),
    answer: [422, 'Document RV-1 has no entry'],
    most: 100,
  },
};

test.each(Object.entries(CASES))('%s', async (name, { stored, earlier, sent, answer, most }) => {
  const company = `Cworst${Object.keys(CASES).indexOf(name)}`;
  const [page, other] = [await opened(company, stored), await new Page(admin, me, company).load()];
  earlier?.(other.books);
  await other.send();
  sent(page.books);
  const upload = page.upload();
  work.statements = 0;
  expect(await page.send(upload)).toEqual(answer);
  expect(work.statements).toBeLessThan(most);
});

test('whole books are written before others have to wait for them, however many records they have', async () => {
  const data = emptyCompany();
  data.contacts.push(...customers(3000, 'K'));
  work.statements = 0;
  await admin.call('PUT /api/companies/:id', { data, version: 0, tenant: TENANT }, 'Cwhole1');
  expect(work.statements).toBeLessThan(50);
  expect((await new Page(admin, me, 'Cwhole1').load()).books.contacts).toHaveLength(data.contacts.length);
});

test('many changes are checked and written before others have to wait for them, and again when somebody else was faster', async () => {
  const first = await opened('Cearly1');
  const second = await new Page(admin, me, first.company).load();
  first.books.contacts.push(...customers(1100, 'K'));
  work.inTurn = 0;
  expect(await first.send()).toEqual([200]);
  expect(work.inTurn).toBeLessThan(30);

  // All of them have taken the same codes.
  first.books.contacts.push(...customers(1100, 'L'));
  second.books.contacts.push(...customers(1100, 'M'));
  expect(await Promise.all([first.send(), second.send()])).toEqual([[200], [200]]);
  const { contacts } = (await first.load()).books;
  expect([contacts.length, new Set(contacts.map(({ code }) => code)).size]).toEqual([3300, 3300]);
});

test("large uploads of several people to one company don't end up in transactions that keep others from saving", async () => {
  const pages = [await opened('Cseveral1')];
  while (pages.length < 6) pages.push(await new Page(admin, me, 'Cseveral1').load());
  for (const [n, page] of pages.entries()) page.books.contacts.push(...customers(1100, `K${n}x`));
  work.inTurn = 0;
  expect(await Promise.all(pages.map((page) => page.send()))).toEqual(pages.map(() => [200]));
  expect(work.inTurn).toBeLessThan(30 * pages.length);
});

test('an upload has a most of records, whatever their size', async () => {
  const page = await opened('Cmost1');
  const upload = page.upload();
  const ops = many(100_001, (n) => ({ c: 'contacts', id: `K${n}`, h: null }));
  expect(await page.send({ ...upload, patch: { ops, keys: [], audit: [], seq: {} } } as typeof upload)).toEqual([
    413,
    'No more than 100,000 records can be saved at once',
  ]);
});

test('the events of many records are stored together, however many webhooks get them', async () => {
  const page = await opened('Chooks1');
  const hooks = Array.from(
    { length: 20 },
    (_, n) => `('W${n}', '${page.company}', '', 'contact.created', '', '', ${Date.now() + 3_600_000})`,
  );
  await execute(server.storage, `INSERT INTO webhook (id, company, url, events, secret, created, next) VALUES ${hooks.join()}`);
  page.books.contacts.push(...customers(1100, 'K'));
  work.inTurn = 0;
  expect(await page.send()).toEqual([200]);
  expect(work.inTurn).toBeLessThan(150);
});

test('nobody waits while the whole books are read: for goods that go first in, first out, or for the totals of another release', async () => {
  const item = {
    id: 'I1',
    code: 'I1',
    ar: 'صنف',
    en: 'Item',
    type: 'stock',
    cat: 'GEN',
    price: 2,
    cost: 1,
    active: true,
  } as const;
  const page = await opened('Cfirst1', (books) => {
    books.settings.costing = 'fifo';
    books.items.push(item);
    books.contacts.push({ id: 'S1', kind: 'supplier', code: 'S-1', ar: 'مورد', en: '' }, ...customers(5000, 'K'));
  });
  const line = { item: item.id, qty: 2, cost: 1 };
  const goods = (kind: 'grn' | 'dn') =>
    postStockDoc({ kind, date, wh: 'WH-01', ct: kind === 'grn' ? 'S1' : 'K1', lines: [line] });
  page.work(() => [goods('grn'), goods('dn')]);
  const upload = page.upload();
  await server.restart();
  work.readInTurn = 0;
  expect(await page.send(upload)).toEqual([200]);

  await execute(server.storage, "UPDATE company SET totals = ''; DELETE FROM total");
  page.work(() => goods('grn'));
  expect(await page.send()).toEqual([200]);
  page.work(() => goods('dn'));
  expect(await page.send()).toEqual([200]);
  expect(work.readInTurn).toBeLessThan(100_000);
});

test('after an update, the totals are counted once for all who save, and nobody is kept off by servers of the earlier release', async () => {
  const pages = [await opened('Cupdate1', (books) => books.contacts.push(...customers(1000, 'K')))];
  while (pages.length < 10) pages.push(await new Page(admin, me, 'Cupdate1').load());
  const count = vi.spyOn(BookIndex.prototype, 'change');
  const saveAll = (id: string) =>
    Promise.all(
      pages.map((page, n) => {
        page.books.contacts.push(...customers(1, id + n));
        return page.send();
      }),
    );
  const saved = pages.map(() => [200]);

  await execute(server.storage, "UPDATE company SET totals = ''");
  expect(await saveAll('L')).toEqual(saved);
  expect(count.mock.calls.length).toBeLessThan(2000);
  count.mockRestore();

  update.isUnderWay = true;
  expect(await saveAll('M').finally(() => (update.isUnderWay = false))).toEqual(saved);
});

test('records that break a thousand rules together are counted a few times, not once for each rule', async () => {
  const page = await opened('Cbroken1');
  const lines = many<BillOfMaterialsLine>(1000, (n) => ({ item: `I${n}`, qty: 1 }));
  page.books.boms = many(2, (n) => ({ id: `B${n}`, code: `B${n}`, item: 'I1', out: 1, labour: 0, ovh: 0, lines, active: true }));
  const count = vi.spyOn(BookIndex.prototype, 'change');
  expect(await page.send()).toEqual([422, 'The item was deleted, but other records use it']);
  expect(count.mock.calls.length).toBeLessThan(100);
});

test('another process reads large books, and what several people open at once is read once', async () => {
  const notes = 2e6;
  const fill = (count: number) => (books: CompanyData) => (books.leads = many(count, (n) => lead(n, notes)));
  const [large, small] = [await opened('Cnotes1', fill(7)), await opened('Cnotes2', fill(1))];
  work.largest = 0;
  expect((await large.load()).books.leads).toHaveLength(7);
  expect(work.largest).toBeLessThan(notes);

  async function opening(...people: Page[]): Promise<number> {
    await server.restart();
    work.largest = work.statements = 0;
    await Promise.all(people.map((person) => person.load()));
    return work.statements;
  }
  expect(await opening(small, small, small, small)).toBeLessThan(3 * (await opening(small)));
});

test('attachments and books of a subscriber have a limit', async () => {
  const small = await demo({ space: 3e6 });
  const sales = await small.as('admin');
  const attach = (id: string, size: number) =>
    told(sales.ask('PUT', `/api/files/${id}?company=${COMPANY}`, new Uint8Array(size)));
  expect([await attach('Afile1', 2e6), await attach('Afile2', 2e6), await attach('Afile3', 1e5)]).toEqual([
    [200],
    [422, 'Your attachments have reached the limit of 0.003 GB. Delete those that you no longer need, or ask support'],
    [200],
  ]);
  const page = await new Page(sales, me).load();
  const send = (n: number) => {
    page.books.leads.push(lead(n, 250_000));
    return page.send();
  };
  const answers: [number, string?][] = [];
  for (let n = 0; n < 14; n++) answers.push(await send(n));
  const full = 'The books of your companies have reached the limit of 0.003 GB. Delete what you no longer need, or ask support';
  expect([answers[0], answers.at(-1)]).toEqual([[200], [422, full]]);
  page.books.leads.shift();
  expect(await page.send()).toEqual([200]);
});
