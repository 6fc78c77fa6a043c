import { randomUUID } from 'node:crypto';
import { z } from 'zod';
import { nowISO, nowMs } from '../../src/kernel/clock.ts';
import { CHAT_EVENTS, type ChatEventKind, type ChatStats } from '../../src/widget/chat.rules.ts';
import { addressOf } from '../base/addresses.ts';
import { isAllowed } from '../base/limits.ts';
import type { Database } from '../database/database.ts';
import { type Endpoint, type Server, text } from '../endpoint.ts';
import type { Account } from '../sign-in/accounts.ts';

/** Statistics of the assistant's use, for the operator. */

const DAY = 24 * 3_600_000;
const PERIODS = [7, 30, 90];
const RECENT = 100;

interface ChatEvent {
  kind: ChatEventKind | 'message';
  sess?: string;
  page?: string;
  text?: string;
}

/** Adds an event. The operator's own people are neither visitors nor customers. */
export async function countChat(db: Database, account: Account | undefined, event: ChatEvent): Promise<void> {
  if (account?.kind === 'owner' || account?.kind === 'staff') return;
  const { kind, sess = '', page = '', text = '' } = event;
  await db.run`
    INSERT INTO chat_event (id, at, kind, who, sess, page, text)
    VALUES (${randomUUID()}, ${nowISO()}, ${kind}, ${account ? 'user' : 'visitor'}, ${sess}, ${page}, ${text})`;
}

async function statsOf(db: Database, days: number): Promise<ChatStats> {
  const from = new Date(nowMs() - days * DAY).toISOString();
  const leads = await db.all<{ data: string }>`SELECT data FROM lead WHERE created >= ${from}`;
  return {
    counts: await db.all<ChatStats['counts'][number]>`
      SELECT kind, who, count(*) AS n, count(DISTINCT sess) AS s FROM chat_event WHERE at >= ${from}
      GROUP BY kind, who ORDER BY kind, who`,
    // Only self-service sign-ups have no kind.
    signups: leads.filter(({ data }) => !JSON.parse(data).kind).length,
    days,
    recent: await db.all<ChatStats['recent'][number]>`
      SELECT at, who, page, text FROM chat_event WHERE kind = 'message' AND at >= ${from} ORDER BY at DESC, id LIMIT ${RECENT}`,
  };
}

const eventForm = z.object({ kind: text, sess: text.optional(), page: text.optional() });

const isKnown = (kind: string): kind is ChatEventKind => (CHAT_EVENTS as readonly string[]).includes(kind);

export function install(endpoint: Endpoint, { db, proxies }: Server): void {
  endpoint('POST /api/support/event', { for: null, body: eventForm }, async ({ account, body: { kind, sess, page }, c }) => {
    if (isKnown(kind) && (await isAllowed(db, 'chat event', addressOf(c, proxies))))
      await countChat(db, account, { kind, sess, page });
    return {};
  });

  endpoint('GET /api/owner/chat', { for: ['owner'] }, ({ c }) => {
    const days = Number(c.req.query('days'));
    return statsOf(db, PERIODS.includes(days) ? days : 30);
  });
}
