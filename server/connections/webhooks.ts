import { createHmac, randomBytes } from 'node:crypto';
import { setTimeout as wait } from 'node:timers/promises';
import { z } from 'zod';
import type { RecordChange } from '../../src/cloud/merging/changesets.rules.ts';
import { nowISO, nowMs } from '../../src/kernel/clock.ts';
import { uid } from '../../src/kernel/random.ts';
import { fail } from '../../src/kernel/texts.ts';
import { type Books, withSettings } from '../../src/ledger/books.ts';
import { NO_KEY, TOO_MANY, WEBHOOK_EVENTS, type WebhookEvent } from '../../src/platform/developers/developers.rules.ts';
import { transactionFor } from '../base/transactions.ts';
import { SPACE } from '../books/space.ts';
import { StoredBooks } from '../books/stored-books.ts';
import { inBatches } from '../database/batches.ts';
import type { Queries } from '../database/database.ts';
import { type Endpoint, NOT_STAFF, type Server, text } from '../endpoint.ts';
import { checkPassword } from '../sign-in/own-account.ts';
import { billOut, contactOut, invoiceOut, voucherOut } from './public-records.ts';

/**
 * Webhooks notify other systems of changes in a company's books. Each event is stored in the same transaction as its
 * change. A webhook gets its events one after the other: the next one is sent after it has accepted the previous one.
 */

const JOB = 'webhooks';
const MINUTE = 60_000;
const LONGEST_PAUSE = 240 * MINUTE;
/** A webhook that has failed for so long is switched off. */
const PATIENCE = 1440 * MINUTE;
/** The number of webhooks that get events at the same time. */
const AT_ONCE = 50;
const MOST_HOOKS = 20;
/** The part of a subscriber's space that waiting events may take: by default, 100,000 invoices. */
const FOR_EVENTS = 0.01;

type Out = (record: never, books: Books) => object;

/** The event for a changed record, if there is one, with the record as the API shows it. */
function eventOf({ list, before, after }: RecordChange): [event: WebhookEvent, out: Out] | undefined {
  const began = (status: string): boolean => after?.['status'] === status && before?.['status'] !== status;
  if (list === 'sales' && began('issued')) return [after?.['kind'] === 'cn' ? 'creditnote.issued' : 'invoice.issued', invoiceOut];
  if (list === 'bills' && began('approved')) return ['bill.approved', billOut];
  if (list === 'vouchers' && !before) return [after?.['kind'] === 'pay' ? 'payment.posted' : 'receipt.posted', voucherOut];
  return list === 'contacts' && !before ? ['contact.created', contactOut] : undefined;
}

interface Hook {
  id: string;
  company: string;
  url: string;
  secret: string;
  failing: number;
}

export function install(endpoint: Endpoint, server: Server): void {
  const { db, companies, schedule, secrets, outgoing, space = SPACE } = server;

  companies.stored.add('webhooks', async ({ id: company, changes, version, tx, written }) => {
    const events = changes.flatMap((change) => {
      const found = eventOf(change);
      return found ? [{ event: found[0], out: found[1], record: change.after as never }] : [];
    });
    if (!events.length) return;
    const hooks = await tx.all<{ events: string }>`
      SELECT events FROM webhook WHERE company = ${company} AND active = 1`;
    if (!hooks.length) return;

    await written;
    const wanted = new Set(hooks.flatMap((hook) => hook.events.split(',')));
    const taken = events.filter(({ event }) => wanted.has(event));
    const books = new StoredBooks(tx, company);
    const settings = await books.ask(() => books.settings);
    const data = await books.askEach(
      taken.map(
        ({ out, record }) =>
          () =>
            withSettings(settings, () => out(record, books)),
      ),
    );
    const rows = taken.map(({ event }, n) => {
      return [event, n, JSON.stringify({ id: uid(), event, company, at: nowISO(), data: data[n] })] as const;
    });
    const size = rows.reduce((sum, [, , body]) => sum + body.length, 0);
    if (await isTooMuch(tx, company, size * hooks.length)) return giveUp(tx, company);
    await inBatches(
      rows,
      (batch) => tx.run`
        INSERT INTO webhook_event (webhook, version, n, body)
        SELECT id, CAST(${version} AS INTEGER), CAST(column2 AS INTEGER), column3 FROM webhook, (VALUES ${batch}) AS happened
        WHERE company = ${company} AND active = 1 AND ',' || events || ',' LIKE '%,' || column1 || ',%'`,
    );
    tx.afterCommit(() => void schedule.look(JOB));
  });

  /** Whether so many more characters leave too many for the webhooks of the company's subscriber. */
  async function isTooMuch(tx: Queries, company: string, more: number): Promise<boolean> {
    const waiting = await tx.get<{ size: number | null }>`
      SELECT sum(length(body)) AS size FROM company AS own JOIN company ON company.tenant = own.tenant
      JOIN webhook ON webhook.company = company.id JOIN webhook_event ON webhook_event.webhook = webhook.id
      WHERE own.id = ${company}`;
    return (waiting?.size ?? 0) + more > space * FOR_EVENTS;
  }

  /** Switches off the webhooks of the subscriber for which events wait, and those of the company. */
  async function giveUp(tx: Queries, company: string): Promise<void> {
    const hooks = await tx.all<{ id: string }>`
      SELECT webhook.id FROM company AS own JOIN company ON company.tenant = own.tenant
      JOIN webhook ON webhook.company = company.id
      WHERE own.id = ${company} AND webhook.active = 1 AND (company.id = own.id OR EXISTS (SELECT 1 FROM webhook_event WHERE webhook = webhook.id))`;
    for (const { id } of hooks) {
      await tx.run`UPDATE webhook SET active = 0, last_status = ${TOO_MANY}, last_at = ${nowISO()} WHERE id = ${id}`;
      await tx.run`DELETE FROM webhook_event WHERE webhook = ${id}`;
    }
  }

  /** Sends the oldest event of a webhook. */
  async function sendNext({ id, company, url, secret, failing }: Hook): Promise<void> {
    const event = await db.get<{ version: number; n: number; body: string }>`
      SELECT version, n, body FROM webhook_event WHERE webhook = ${id} ORDER BY version, n LIMIT 1`;
    if (!event) return;
    const { version, n, body } = event;
    const key = secrets.open(secret, company);
    if (key === undefined) {
      // The events wait until the server has its old key again, or the user adds the webhook again.
      await db.run`UPDATE webhook SET last_status = ${NO_KEY}, last_at = ${nowISO()}, next = ${nowMs() + LONGEST_PAUSE}
        WHERE id = ${id}`;
      return;
    }
    const signature = createHmac('sha256', key).update(body).digest('hex');
    const status = await outgoing
      .post(url, { 'Content-Type': 'application/json', 'X-Tarqel-Signature': signature }, body)
      .then(String, (error) => String(error.code ?? error.name));
    const now = nowMs();
    if (status.startsWith('2')) {
      await db.atomic(async (tx) => {
        await tx.run`DELETE FROM webhook_event WHERE webhook = ${id} AND version = ${version} AND n = ${n}`;
        await tx.run`UPDATE webhook SET last_status = ${status}, last_at = ${nowISO()}, failing = 0, next = 0 WHERE id = ${id}`;
      });
      return;
    }
    const since = Math.min(failing || now, now);
    const isOver = now - since >= PATIENCE;
    // Double the time since the first failure with every try.
    const next = now + Math.min(Math.max(now - since, MINUTE), LONGEST_PAUSE);
    await db.atomic(async (tx) => {
      await tx.run`UPDATE webhook SET last_status = ${status}, last_at = ${nowISO()}, failing = ${since}, next = ${next},
        active = ${isOver ? 0 : 1} WHERE id = ${id}`;
      if (isOver) await tx.run`DELETE FROM webhook_event WHERE webhook = ${id}`;
    });
  }

  schedule.add(JOB, async (signal) => {
    const sending = new Map<string, Promise<void>>();
    let failure: unknown;
    while (!signal.aborted && !failure) {
      // A time after the longest pause was stored while the machine's clock was ahead.
      const now = nowMs();
      // Hundreds of slow webhooks of one subscriber take turns with those of others.
      const due = await db.all<Hook>`
        SELECT id, company, url, secret, failing FROM webhook
        WHERE active = 1 AND (next <= ${now} OR next > ${now + 2 * LONGEST_PAUSE})
        AND EXISTS (SELECT 1 FROM webhook_event WHERE webhook = webhook.id) ORDER BY last_at`;
      for (const hook of due) {
        if (sending.has(hook.id) || sending.size >= AT_ONCE) continue;
        const work = sendNext(hook)
          .catch((error) => {
            failure = error;
          })
          .finally(() => sending.delete(hook.id));
        sending.set(hook.id, work);
      }
      if (!sending.size) break;
      // Look for new events every second, so that a slow webhook doesn't delay the others.
      await Promise.race([...sending.values(), wait(1000, undefined, { ref: false })]);
    }
    // Let running requests finish: an interrupted event would be sent twice.
    await Promise.all(sending.values());
    if (failure) throw failure;
    return nowMs();
  });

  const newHook = z.object({ company: text, url: text, events: z.array(text).max(50), password: text });
  endpoint(
    'POST /api/webhooks',
    { for: NOT_STAFF, right: 'setup.manage', body: newHook },
    async ({ account, company, tenant, body }) => {
      const events = WEBHOOK_EVENTS.map(({ key }) => key).filter((key) => body.events.includes(key));
      if (!events.length || events.length < new Set(body.events).size)
        fail('اختر حدثاً واحداً على الأقل', 'Choose at least one event');
      const url = body.url.trim();
      await outgoing.check(url);
      const row = await db.get<{ n: number }>`SELECT count(*) AS n FROM webhook WHERE company = ${company}`;
      if ((row?.n ?? 0) >= MOST_HOOKS)
        fail(`لا يمكن إضافة أكثر من ${MOST_HOOKS} رابطاً`, `There can be no more than ${MOST_HOOKS} webhooks`);
      await checkPassword(server, account, body.password);

      const secret = randomBytes(32).toString('base64url');
      await transactionFor(db, tenant, async (tx) => {
        await tx.run`INSERT INTO webhook (id, company, account, url, events, secret, created)
        VALUES (${uid()}, ${company}, ${account.id}, ${url}, ${events.join()}, ${secrets.seal(secret, company)}, ${nowISO()})`;
        await companies.note(tx, company, account.username, { act: 'create', what: 'webhook', ref: url });
      });
      return { secret };
    },
  );

  const companyOf = async (id: string): Promise<string | undefined> =>
    (await db.get<{ company: string }>`SELECT company FROM webhook WHERE id = ${id}`)?.company;
  endpoint(
    'DELETE /api/webhooks/:id',
    { for: NOT_STAFF, right: 'setup.manage', company: companyOf },
    async ({ account, id, company, tenant }) => {
      await transactionFor(db, tenant, async (tx) => {
        const hook = await tx.get<{ url: string }>`DELETE FROM webhook WHERE id = ${id} RETURNING url`;
        if (hook) await companies.note(tx, company, account.username, { act: 'delete', what: 'webhook', ref: hook.url });
      });
      return {};
    },
  );
}
