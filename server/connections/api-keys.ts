import { randomBytes } from 'node:crypto';
import type { Context } from 'hono';
import { z } from 'zod';
import { nowISO } from '../../src/kernel/clock.ts';
import { uid } from '../../src/kernel/random.ts';
import { fail } from '../../src/kernel/texts.ts';
import type { ApiKey, Webhook } from '../../src/platform/developers/developers.rules.ts';
import type { Database } from '../database/database.ts';
import { type Endpoint, NOT_STAFF, type Server, SIGNED_IN, text } from '../endpoint.ts';
import { Refusal } from '../refusals.ts';
import { checkPassword } from '../sign-in/own-account.ts';
import { hashOf } from '../sign-in/tokens.ts';

/** API keys, which give other systems access to a company's books. A key is shown once; only its hash is stored. */

/** Characters of a key by which people recognise it in the list. */
const SHOWN = 10;
const MOST_KEYS = 100;
/** `last_used` is only updated when this part of the time changes: once a minute. */
const MINUTE = 'YYYY-MM-DDTHH:MM'.length;

interface KeyHolder {
  company: string;
  name: string;
  mayWrite: boolean;
}

/** The company and the rights of the API key in a request. */
export async function keyHolder(db: Database, c: Context): Promise<KeyHolder> {
  const key = /^Bearer +(\S+)$/i.exec(c.req.header('Authorization') ?? '')?.[1] ?? '';
  const row = await db.get<ApiKey & { company: string }>`
    SELECT id, company, name, scopes, last_used FROM api_key WHERE hash = ${hashOf(key)} AND active = 1`;
  if (!row) throw new Refusal(401, 'مفتاح الربط غير صحيح أو ملغى', 'The API key is missing, wrong or revoked');
  const now = nowISO();
  if (row.last_used.slice(0, MINUTE) !== now.slice(0, MINUTE))
    await db.run`UPDATE api_key SET last_used = ${now} WHERE id = ${row.id}`;
  return { company: row.company, name: row.name, mayWrite: row.scopes !== 'read' };
}

export function install(endpoint: Endpoint, server: Server): void {
  const { db } = server;

  endpoint('GET /api/devkeys', { for: SIGNED_IN, right: 'setup.view' }, async ({ company }) => {
    const keys = await db.all<ApiKey>`
      SELECT id, name, prefix, scopes, last_used, active FROM api_key WHERE company = ${company} ORDER BY created, id`;
    const hooks = await db.all<Webhook>`
      SELECT id, url, events, last_status, last_at, active FROM webhook WHERE company = ${company} ORDER BY created, id`;
    return {
      keys: keys.map((key) => ({ ...key, active: !!key.active })),
      hooks: hooks.map((hook) => ({ ...hook, active: !!hook.active })),
    };
  });

  const newKey = z.object({ company: text, name: text.max(100), scope: z.enum(['read', 'write']), password: text });
  endpoint('POST /api/devkeys', { for: NOT_STAFF, right: 'setup.manage', body: newKey }, async ({ account, company, body }) => {
    const { name, scope, password } = body;
    const row = await db.get<{ n: number }>`SELECT count(*) AS n FROM api_key WHERE company = ${company} AND active = 1`;
    if ((row?.n ?? 0) >= MOST_KEYS) fail('ألغِ مفتاحاً لا تستخدمه أولاً', 'First revoke a key that you no longer use');
    await checkPassword(server, account, password);

    const key = `tq_${scope === 'read' ? 'r' : 'w'}_${randomBytes(32).toString('base64url')}`;
    await db.run`INSERT INTO api_key (id, company, account, hash, name, prefix, scopes, created)
      VALUES (${uid()}, ${company}, ${account.id}, ${hashOf(key)}, ${name.trim() || 'API'}, ${key.slice(0, SHOWN)}, ${scope}, ${nowISO()})`;
    return { key };
  });

  const companyOf = async (id: string): Promise<string | undefined> =>
    (await db.get<{ company: string }>`SELECT company FROM api_key WHERE id = ${id}`)?.company;
  endpoint('DELETE /api/devkeys/:id', { for: NOT_STAFF, right: 'setup.manage', company: companyOf }, async ({ id }) => {
    await db.run`UPDATE api_key SET active = 0 WHERE id = ${id}`;
    return {};
  });
}
