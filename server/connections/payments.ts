import { setTimeout as wait } from 'node:timers/promises';
import { z } from 'zod';
import { nowMs } from '../../src/kernel/clock.ts';
import { inRiyadh } from '../../src/kernel/riyadh.ts';
import { S } from '../../src/kernel/state.ts';
import { fail, nm } from '../../src/kernel/texts.ts';
import { leftOf } from '../../src/ledger/documents/offsets.ts';
import { sale } from '../../src/ledger/lookups.ts';
import { halfUnit } from '../../src/ledger/money.ts';
import type { Sale } from '../../src/ledger/records.ts';
import {
  checkCurrency,
  type GatewayConfig,
  isDead,
  isTooHigh,
  type LinkStatus,
  MOST_LINKS,
} from '../../src/trading/collecting/payment-links.rules.ts';
import { createQueue } from '../base/queue.ts';
import { transactionFor } from '../base/transactions.ts';
import { refuse } from '../books/judging.ts';
import { type Endpoint, NOT_STAFF, type Server, SIGNED_IN, text } from '../endpoint.ts';
import { number } from '../forms/form.ts';
import { busy, Refusal, refusalOf } from '../refusals.ts';
import type { Refused } from '../rules/upload-rules.ts';
import { checkPassword } from '../sign-in/own-account.ts';
import { GATEWAY_LIMIT_MS } from './payment-gateway.ts';

/** Payment links of invoices. The key of the payment gateway stays on the server. */

interface StoredLink {
  id: string;
  url: string;
  amount: number;
  at: string;
}

/** Making a link takes up to three requests to the gateway. */
const TURN_MS = 4 * GATEWAY_LIMIT_MS;

/** Limits the requests to the gateway. Lanes are companies. */
const gatewayTurn = createQueue({ atOnce: 40, perLane: 8, waiting: 5000 });

const noInvoice = (): never => fail('اختر فاتورة صادرة', 'Choose an issued invoice');

const otherLink = (): Refusal =>
  new Refusal(422, 'رابط الدفع ليس لهذه الفاتورة. أنشئه من جديد', 'The payment link is not of this invoice. Create it again');

/** Refuses a payment link that doesn't fit the invoice in the open books. */
function checkPayable(id: string, amount: number): string {
  const invoice = sale(id) ?? noInvoice();
  if (!(amount > 0) || amount > leftOf(invoice) + halfUnit())
    fail('تغيّر رصيد الفاتورة. افتحها من جديد', 'The balance of the invoice has changed. Open it again');
  return `${nm(S.settings.company)} · ${invoice.no}`;
}

function checkIssued(id: string): void {
  checkCurrency();
  const invoice = sale(id);
  if (invoice?.kind !== 'inv' || invoice.status !== 'issued') noInvoice();
}

const config = (key: string | undefined): GatewayConfig => ({
  configured: !!key,
  masked: key ? `${key.slice(0, 8)}…${key.slice(-4)}` : '',
  test: !!key?.startsWith('sk_test_'),
});

export function install(endpoint: Endpoint, server: Server): void {
  const { db, companies, gateway, secrets } = server;

  async function keyOf(company: string): Promise<string | undefined> {
    const row = await db.get<{ sealed: string }>`SELECT sealed FROM pay_key WHERE company = ${company}`;
    return row && secrets.open(row.sealed, company);
  }

  async function neededKey(company: string): Promise<string> {
    const key = await keyOf(company);
    if (key) return key;
    throw new Refusal(
      422,
      'بوابة الدفع غير مفعّلة. أضف المفتاح السري في الإعدادات › الدفع والرسائل',
      'The payment gateway is not connected. Add the secret key in Settings › Payments & messages',
    );
  }

  /** Runs `work` while no other request creates a link for the invoice, on any server. */
  async function alone<T>(company: string, id: string, work: () => Promise<T>): Promise<T> {
    const giveUp = nowMs() + TURN_MS;
    const take = (now: number): Promise<number> => db.run`
      INSERT INTO pay_link (company, sale, id, url, amount, at, taken) VALUES (${company}, ${id}, '', '', 0, '', ${now + TURN_MS})
      ON CONFLICT (company, sale) DO UPDATE SET taken = excluded.taken
      WHERE pay_link.taken < ${now} OR pay_link.taken > ${now + 2 * TURN_MS}`;
    while (!(await take(nowMs()))) {
      if (nowMs() > giveUp) throw busy();
      await wait(200);
    }
    try {
      return await work();
    } finally {
      await db.run`UPDATE pay_link SET taken = 0 WHERE company = ${company} AND sale = ${id}`;
    }
  }

  const asked = z.object({ company: text, sale: text, amount: number });
  endpoint('POST /api/pay/link', { for: SIGNED_IN, right: 'sales.create', body: asked }, async ({ company, body }) => {
    const { sale: id, amount } = body;
    await companies.ask(company, () => checkIssued(id));
    const key = await neededKey(company);
    return alone(company, id, async () => {
      const known = (await db.get<StoredLink>`
        SELECT id, url, amount, at FROM pay_link WHERE company = ${company} AND sale = ${id}`) as StoredLink;
      const present = known.id ? await gateway.invoice(key, known.id) : undefined;
      // With two links that can be paid, the customer could pay twice.
      const isPayable = present && !isDead(present.status);
      if (isPayable && !(await companies.ask(company, () => isTooHigh(present, leftOf(sale(id) ?? noInvoice())))))
        return { ...known, status: present.status };

      const description = await companies.ask(company, () => checkPayable(id, amount));
      if (isPayable) await gateway.cancel(key, known.id);
      const { payment: _none, ...made } = await gateway.create(key, amount, description);
      await db.run`UPDATE pay_link SET id = ${made.id}, url = ${made.url}, amount = ${made.amount}, at = ${made.at}
        WHERE company = ${company} AND sale = ${id}`;
      return made;
    });
  });

  /** Colleagues send the link to the customer, so it must be the one that the gateway has made for the invoice. */
  companies.checks.add('payment links', async ({ id: company, changes, tx }) => {
    const foreign: Refused[] = [];
    for (const { list, before, after } of changes) {
      const [former, link] = [before, after].map((record) => (list === 'sales' ? (record as Partial<Sale>)?.pay : undefined));
      if (!link || (['id', 'url', 'amount'] as const).every((name) => link[name] === former?.[name])) continue;
      const id = String(after?.['id']);
      const own = await tx.get`
        SELECT 1 FROM pay_link WHERE company = ${company} AND sale = ${id} AND id = ${link.id} AND url = ${link.url} AND amount = ${link.amount}`;
      if (!own) foreign.push({ c: list, id, error: otherLink() });
    }
    refuse(foreign);
  });

  async function statusOf(company: string, key: string, id: string): Promise<LinkStatus> {
    const own = await db.get`SELECT 1 FROM pay_link WHERE company = ${company} AND id = ${id}`;
    const invoice = own ? await gateway.invoice(key, id) : undefined;
    if (!invoice) return { id, error: 'Not found' };
    const { status, payment } = invoice;
    if (!payment) return { id, status, paid: 0, fee: 0 };
    return { id, status, paid: payment.amount, fee: payment.fee, at: inRiyadh(Date.parse(payment.at)), payment: payment.id };
  }

  const ids = z.object({ company: text, ids: z.array(text.min(1)).max(MOST_LINKS) });
  endpoint('POST /api/pay/status', { for: SIGNED_IN, right: 'sales.view', body: ids }, async ({ company, body: { ids } }) => {
    const key = await neededKey(company);
    const answers = await Promise.allSettled(ids.map((id) => gatewayTurn(company, () => statusOf(company, key, id))));
    // If no link could be checked, report the error: it probably concerns all of them.
    const failed = answers.filter((answer) => answer.status === 'rejected');
    if (failed[0] && failed.length === answers.length) throw failed[0].reason;
    return {
      items: answers.map((answer, index) =>
        answer.status === 'fulfilled'
          ? answer.value
          : { id: ids[index] as string, error: refusalOf(answer.reason)?.en ?? 'Not available' },
      ),
    };
  });

  endpoint('GET /api/pay/config', { for: SIGNED_IN, right: 'open' }, async ({ company }) => config(await keyOf(company)));

  const newKey = z.object({ company: text, key: z.string().max(200), password: text.optional() });
  endpoint(
    'PUT /api/pay/config',
    { for: NOT_STAFF, right: 'setup.manage', body: newKey },
    async ({ account, company, tenant, body }) => {
      const key = body.key.trim();
      if (key && !/^[\w-]{16,}$/.test(key))
        fail(
          'المفتاح السري غير صحيح. انسخه كاملاً من لوحة ميسر',
          'The secret key is not valid. Copy all of it from the Moyasar dashboard',
        );
      // Customers pay to the account of the key. Pages of the former release don't ask for the password.
      if (key && body.password === undefined)
        fail('حدّث الصفحة، ثم أدخل المفتاح مع كلمة مرورك', 'Reload the page, then enter the key with your password');
      if (key) await checkPassword(server, account, body.password ?? '');
      await transactionFor(db, tenant, async (tx) => {
        const sealed = key && secrets.seal(key, company);
        const changed = sealed
          ? await tx.run`INSERT INTO pay_key (company, sealed) VALUES (${company}, ${sealed})
          ON CONFLICT (company) DO UPDATE SET sealed = excluded.sealed`
          : await tx.run`DELETE FROM pay_key WHERE company = ${company}`;
        const act = key ? 'edit' : 'delete';
        if (changed)
          await companies.note(tx, company, account.username, { act, what: 'payment gateway key', ref: config(key).masked });
      });
      return config(key);
    },
  );
}
