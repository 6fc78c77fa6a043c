/*
 * Serves the books of one company to other programs over HTTP, as lists with filters and pages and
 * as a route that stores draft invoices. A request first gives its key, which decides the company;
 * it then waits for that company's turn in `apiTurn`, and its work runs inside `companies.ask` or
 * `companies.change`. That work reads the shared state `S`, so `pageOf`, `lineOf` and
 * `createInvoice` must be called from inside those callbacks. Input that can't be used ends the
 * work with an exception, from `fail` or as a `Refusal`.
 */
import type { Context, Hono } from 'hono';
import { z } from 'zod';
import { nowMs } from '../../src/kernel/clock.ts';
import { dayOf } from '../../src/kernel/riyadh.ts';
import { S } from '../../src/kernel/state.ts';
import { fail } from '../../src/kernel/texts.ts';
import type { AnyRecord, Books } from '../../src/ledger/books.ts';
import { isDay } from '../../src/ledger/dates.ts';
import { dueFor } from '../../src/ledger/documents/due-date.ts';
import { saveSale } from '../../src/ledger/documents/sales.ts';
import { openBooks } from '../../src/ledger/lookups.ts';
import { docTotals } from '../../src/ledger/posting/lines.ts';
import type { Sale, SaleLine } from '../../src/ledger/records.ts';
import { invoiceOf, invoiceWith } from '../../src/output/import/kinds/order-numbers.rules.ts';
import { createQueue } from '../base/queue.ts';
import { answerFor, type Server, text } from '../endpoint.ts';
import { notYours, Refusal } from '../refusals.ts';
import { parseJson, withBody } from '../request-body.ts';
import { keyHolder } from './api-keys.ts';
import { accountOut, billOut, companyOut, contactOut, invoiceOut, itemOut } from './public-records.ts';

/** The API for other systems, described in `docs/api.md`. A key gives access to the books of one company. */

const MOST_ROWS = 1000;
const LARGEST_BODY = 1_000_000;

/** Two requests per company at a time, so that one company's programs don't delay the others. */
const apiTurn = createQueue({ atOnce: 40, perLane: 2, waiting: 2000 });

interface List {
  /**
   * A function, so that `S` is read during the request and not when the module loads.
   */
  rows: () => readonly object[];
  /**
   * The parameter is `never` so that converters for different record types fit one table; `pageOf`
   * has to cast for it.
   */
  out: (record: never, books: Books) => object;
  /** The fields that can be asked for in the address. */
  filters: readonly string[];
}

/**
 * The names become the last part of the address in `install`. Filters are compared with fields of
 * the stored record, not of the converted one. `S.sales` also holds other kinds of document, which
 * the list of invoices leaves out.
 */
const LISTS: Readonly<Record<string, List>> = {
  accounts: { rows: () => S.accounts, out: accountOut, filters: ['code', 'type'] },
  contacts: { rows: () => S.contacts, out: contactOut, filters: ['code', 'kind'] },
  items: { rows: () => S.items, out: itemOut, filters: ['code', 'type'] },
  invoices: { rows: () => S.sales.filter(({ kind }) => kind === 'inv'), out: invoiceOut, filters: ['status', 'no', 'ext'] },
  bills: { rows: () => S.bills, out: billOut, filters: ['status', 'no'] },
};

interface Page {
  data: object[];
  /** The value of `after` for the next page, when there is one. */
  next?: string;
}

/** The records of a list that a request asks for, in the order in which they were entered. */
function pageOf({ rows, out, filters }: List, { limit = String(MOST_ROWS), after, ...asked }: Record<string, string>): Page {
  // Every parameter except `limit` and `after` counts as a filter. A misspelled one is refused,
  // since ignoring it would return records that weren't asked for.
  const unknown = Object.keys(asked).find((name) => !filters.includes(name));
  if (unknown) fail(`لا يمكن التصفية بـ ${unknown}`, `There is no filter ${unknown}`);
  // An empty value becomes 0 and a word becomes NaN, so both are refused below.
  const most = Number(limit);
  if (!Number.isInteger(most) || most < 1 || most > MOST_ROWS)
    fail(`الحد limit بين 1 و${MOST_ROWS}`, `The limit must be from 1 to ${MOST_ROWS}`);
  // Records without an id are known by their code, in `after` as well as in `next`.
  const keyOf = (record: AnyRecord): string => String(record['id'] ?? record['code']);
  const all = rows() as readonly AnyRecord[];
  // An unknown key gives -1 + 1 = 0, which the next line refuses; a record at index 4 gives 5. The
  // search covers the unfiltered list, so paging goes on even if that record has stopped matching
  // the filters.
  const start = after === undefined ? 0 : all.findIndex((record) => keyOf(record) === after) + 1;
  if (after !== undefined && !start) fail('السجل after غير موجود', 'There is no record with the id in after');

  const found = all.slice(start).filter((record) => Object.entries(asked).every(([name, value]) => record[name] === value));
  // With 25 matches and a limit of 10, the pages hold 10, 10 and 5 records, and the third has no
  // `next`.
  const shown = found.slice(0, most);
  const last = shown.at(-1);
  return {
    data: shown.map((record) => out(record as never, openBooks)),
    ...(last && found.length > shown.length && { next: keyOf(last) }),
  };
}

const day = text.refine(isDay);
const amount = z.number().min(0).max(1e12);

/**
 * Unknown fields are refused, not dropped, so a misspelled optional field can't go unnoticed.
 * `ext` is trimmed before its length is checked, so spaces alone don't pass. A quantity must be
 * above 0, but a price may be 0.
 */
const newInvoice = z.strictObject({
  customer: text.min(1),
  ext: text.trim().min(1).max(200).optional(),
  date: day.optional(),
  due: day.optional(),
  notes: text.optional(),
  lines: z
    .array(
      z.strictObject({
        item: text.optional(),
        desc: text.optional(),
        qty: amount.gt(0),
        price: amount.optional(),
        disc: z.number().min(0).max(100).optional(),
        tax: text.optional(),
      }),
    )
    .min(1)
    .max(1000),
});
type NewInvoice = z.infer<typeof newInvoice>;

/** A line. Missing fields are taken from its item. */
function lineOf(line: NewInvoice['lines'][number], n: number): SaleLine {
  // An inactive item counts as not found. A line without an item is allowed, but then needs its
  // own description and price.
  const item = S.items.find(({ code, active }) => code === line.item && active !== false);
  if (line.item && !item) fail(`الصنف غير موجود: ${line.item}`, `Item not found: ${line.item}`);
  // An empty code falls through to the item's and then to S. The result must be among the
  // company's taxes, even when it is the fallback.
  const tax = line.tax || item?.tax || 'S';
  if (!S.settings.taxes.some(({ code }) => code === tax))
    fail(`رمز الضريبة في السطر ${n} غير موجود: ${tax}`, `The tax code on line ${n} does not exist: ${tax}`);
  // A price of 0 is kept because only a missing one is taken from the item. The item's English
  // name is added only along with its Arabic one, so that it never stands beside a description
  // from the request.
  return {
    ...(item && { item: item.id }),
    desc: line.desc || item?.ar || fail(`الوصف مطلوب في السطر ${n}`, `Line ${n} needs a description`),
    ...(item && !line.desc && { descEn: item.en }),
    qty: line.qty,
    price: line.price ?? item?.price ?? fail(`السعر مطلوب في السطر ${n}`, `Line ${n} needs a price`),
    ...(line.disc && { disc: line.disc }),
    tax,
    acc: '',
  };
}

/** Creates a draft, which a user then checks and issues on the page. */
function createInvoice({ customer: code, ext, date = dayOf(nowMs()), due, notes, lines }: NewInvoice): object {
  // The refusal carries the existing invoice, so a program that repeats a request after losing the
  // answer still gets it.
  const refuseSecond = (known: Sale | undefined): void => {
    if (!known) return;
    throw new Refusal(409, `سبق إنشاء فاتورة للمرجع ${ext}`, `There is already an invoice for ${ext}`, {
      code: 'duplicate',
      latest: invoiceOut(known, openBooks),
    });
  };
  // Comes before the customer and items are looked up, so a repeated request gets the same refusal
  // even if one of them has since become inactive.
  if (ext) refuseSecond(invoiceWith(ext));
  const customer =
    S.contacts.find((contact) => contact.code === code && contact.kind === 'customer' && contact.active !== false) ??
    fail(`العميل غير موجود: ${code}`, `Customer not found: ${code}`);
  const entered = lines.map((line, n) => lineOf(line, n + 1));
  // The order may have come with a file of the store.
  if (ext) refuseSecond(invoiceOf({ ext, date, total: docTotals({ lines: entered }).total, phone: customer.phone ?? '' }));
  const draft = saveSale({
    ct: customer.id,
    date,
    due: due ?? dueFor(customer, date),
    ...(ext && { ext, ref: ext }),
    ...(notes && { notes }),
    lines: entered,
  });
  return invoiceOut(draft, openBooks);
}

/** The body, or a refusal that names the first wrong field. */
function parsed<T>(form: z.ZodType<T>, body: unknown): T {
  // Only the first problem is named, such as `lines.0.qty`. The path of an unknown field ends at
  // its object, so the field's name is added. A body that isn't an object has an empty path and is
  // called `body`.
  const result = form.safeParse(body);
  if (result.success) return result.data;
  const [issue] = result.error.issues;
  const place = [...(issue?.path ?? []), ...(issue?.code === 'unrecognized_keys' ? issue.keys : [])].join('.') || 'body';
  return fail(`قيمة غير صحيحة: ${place}`, `Not valid: ${place}`);
}

export function install(app: Hono, server: Server): void {
  const { db, companies } = server;
  // The key is looked up before queueing because it decides the lane.
  const read = async (c: Context, work: (company: string) => object): Promise<Response> => {
    const { company, tenant } = await keyHolder(db, c);
    const answer = async (): Promise<Response> => c.json(await companies.ask(company, () => work(company)));
    return apiTurn(company, () => answerFor(server, c, tenant, answer));
  };

  app.get('/api/v1/company', (c) => read(c, (company) => companyOut(company, S.settings)));
  for (const [name, list] of Object.entries(LISTS)) app.get(`/api/v1/${name}`, (c) => read(c, () => pageOf(list, c.req.query())));

  app.post('/api/v1/invoices', async (c) => {
    const { company, tenant, name, mayWrite } = await keyHolder(db, c);
    // Comes before `withBody`, so a key that may only read is refused without its body being
    // handled.
    if (!mayWrite) throw notYours();
    return withBody(c, { most: LARGEST_BODY, lane: company }, (bytes) => {
      const answer = async (): Promise<Response> => {
        const invoice = parsed(newInvoice, parseJson(bytes));
        // The `id` is the same for all keys; the username tells them apart.
        const writer = { id: 'api', username: `API ${name}`, role: undefined, rules: [] };
        return c.json(await companies.change(company, writer, () => createInvoice(invoice)), 201);
      };
      return apiTurn(company, () => answerFor(server, c, tenant, answer, bytes));
    });
  });
}
