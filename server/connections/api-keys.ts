import { randomBytes } from 'node:crypto';
import type { Context } from 'hono';
import { z } from 'zod';
import { nowISO } from '../../src/kernel/clock.ts';
import { uid } from '../../src/kernel/random.ts';
import { fail, type Named } from '../../src/kernel/texts.ts';
import type { ApiKey, Webhook } from '../../src/platform/developers/developers.rules.ts';
import { mayIn } from '../access.ts';
import { transactionFor } from '../base/transactions.ts';
import type { Database } from '../database/database.ts';
import { type Endpoint, NOT_STAFF, type Server, SIGNED_IN, text } from '../endpoint.ts';
import { notYours, Refusal } from '../refusals.ts';
import { type Account, accountById, endKeys } from '../sign-in/accounts.ts';
import { checkPassword } from '../sign-in/own-account.ts';
import { hashOf } from '../sign-in/tokens.ts';

/** API keys, which give other systems access to a company's books. A key is shown once; only its hash is stored. */

/** Characters of a key by which people recognise it in the list. */
const SHOWN = 10;
const MOST_KEYS = 100;
/** `last_used` is only updated when this part of the time changes: once a minute. */
const MINUTE = 'YYYY-MM-DDTHH:MM'.length;

/** Who has made a key or webhook, as the profile of the account; null when it was deleted. */
interface Made {
  profile: string | null;
}

function listed<T extends ApiKey | Webhook>({ profile, ...row }: T & Made): Omit<T, 'profile'> & { by: Named; active: boolean } {
  const { ar = '', en = '' }: Partial<Named> = profile ? JSON.parse(profile) : {};
  return { ...row, by: { ar, en }, active: !!row.active } as never;
}

interface KeyHolder {
  company: string;
  /** The id of its subscriber. */
  tenant: string;
  name: string;
  mayWrite: boolean;
}

/** The company and the rights of the API key in a request. */
export async function keyHolder(db: Database, c: Context): Promise<KeyHolder> {
  const key = /^Bearer +(\S+)$/i.exec(c.req.header('Authorization') ?? '')?.[1] ?? '';
  const row = await db.get<ApiKey & Pick<KeyHolder, 'company' | 'tenant'>>`
    SELECT api_key.id, company, tenant, name, scopes, last_used FROM api_key JOIN company ON company.id = company
    WHERE hash = ${hashOf(key)} AND active = 1`;
  if (!row) throw new Refusal(401, 'مفتاح الربط غير صحيح أو ملغى', 'The API key is missing, wrong or revoked');
  const now = nowISO();
  if (row.last_used.slice(0, MINUTE) !== now.slice(0, MINUTE))
    await db.run`UPDATE api_key SET last_used = ${now} WHERE id = ${row.id}`;
  return { company: row.company, tenant: row.tenant, name: row.name, mayWrite: row.scopes !== 'read' };
}

export function install(endpoint: Endpoint, server: Server): void {
  const { db, companies } = server;

  endpoint('GET /api/devkeys', { for: SIGNED_IN, right: 'setup.view' }, async ({ company }) => {
    const keys = await db.all<ApiKey & Made>`
      SELECT api_key.id, name, prefix, scopes, last_used, api_key.active, profile
      FROM api_key LEFT JOIN account ON account.id = account WHERE company = ${company} ORDER BY created, api_key.id`;
    const hooks = await db.all<Webhook & Made>`
      SELECT webhook.id, url, events, last_status, last_at, webhook.active, profile
      FROM webhook LEFT JOIN account ON account.id = account WHERE company = ${company} ORDER BY created, webhook.id`;
    return { keys: keys.map(listed), hooks: hooks.map(listed) };
  });

  const newKey = z.object({ company: text, name: text.max(100), scope: z.enum(['read', 'write']), password: text });
  endpoint(
    'POST /api/devkeys',
    { for: NOT_STAFF, right: 'setup.manage', body: newKey },
    async ({ account, company, tenant, body }) => {
      const { name, scope, password } = body;
      const row = await db.get<{ n: number }>`SELECT count(*) AS n FROM api_key WHERE company = ${company} AND active = 1`;
      if ((row?.n ?? 0) >= MOST_KEYS) fail('ألغِ مفتاحاً لا تستخدمه أولاً', 'First revoke a key that you no longer use');
      await checkPassword(server, account, password);

      const key = `tq_${scope === 'read' ? 'r' : 'w'}_${randomBytes(32).toString('base64url')}`;
      const prefix = key.slice(0, SHOWN);
      await transactionFor(db, tenant, async (tx) => {
        await tx.run`INSERT INTO api_key (id, company, account, hash, name, prefix, scopes, created)
        VALUES (${uid()}, ${company}, ${account.id}, ${hashOf(key)}, ${name.trim() || 'API'}, ${prefix}, ${scope}, ${nowISO()})`;
        await companies.note(tx, company, account.username, { act: 'create', what: 'API key', ref: prefix });
      });
      return { key };
    },
  );

  const companyOf = async (id: string): Promise<string | undefined> =>
    (await db.get<{ company: string }>`SELECT company FROM api_key WHERE id = ${id}`)?.company;
  endpoint(
    'DELETE /api/devkeys/:id',
    { for: NOT_STAFF, right: 'setup.manage', company: companyOf },
    async ({ account, id, company, tenant }) => {
      await transactionFor(db, tenant, async (tx) => {
        const key = await tx.get<{
          prefix: string;
        }>`UPDATE api_key SET active = 0 WHERE id = ${id} AND active = 1 RETURNING prefix`;
        if (key) await companies.note(tx, company, account.username, { act: 'cancel', what: 'API key', ref: key.prefix });
      });
      return {};
    },
  );

  /** The subscriber of another user, if the caller manages its users. */
  async function tenantOf(caller: Account, id: string): Promise<string> {
    const { kind, tenant } = (await accountById(db, id)) ?? {};
    if (kind !== 'user' || !tenant || !(await mayIn(db, caller, tenant, 'users.manage'))) throw notYours();
    return tenant;
  }

  endpoint('GET /api/users/:id/keys', { for: NOT_STAFF, right: null }, async ({ account, id }) => {
    await tenantOf(account, id);
    const keys = await db.all<{ name: string }>`
      SELECT name || ' · ' || prefix || '…' AS name FROM api_key WHERE account = ${id} AND active = 1 ORDER BY created, id`;
    const hooks = await db.all<{ name: string }>`
      SELECT url AS name FROM webhook WHERE account = ${id} AND active = 1 ORDER BY created, id`;
    return { names: [...keys, ...hooks].map(({ name }) => name) };
  });

  endpoint('DELETE /api/users/:id/keys', { for: NOT_STAFF, right: null }, async ({ account, id }) => {
    const tenant = await tenantOf(account, id);
    await transactionFor(db, tenant, async (tx) => {
      await tx.run`UPDATE tenant SET version = version + 1 WHERE id = ${tenant}`;
      const { username } = (await accountById(tx, id)) as Account;
      if (await endKeys(tx, id))
        await companies.noteInAll(tx, tenant, account.username, [{ act: 'cancel', what: 'API keys', ref: username }]);
    });
    await companies.writeNotes(tenant);
    return {};
  });
}
