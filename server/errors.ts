import { createHash } from 'node:crypto';
import { z } from 'zod';
import type { LoggedError } from '../src/cloud/contract.ts';
import { withoutToken } from '../src/cloud/reset-links.rules.ts';
import { nowISO, nowMs } from '../src/kernel/clock.ts';
import type { Database } from './database.ts';
import type { Endpoint } from './endpoint.ts';
import type { Mail } from './mail.ts';

/** The errors that users meet, of pages and of the server: equal ones count together, new ones are mailed to the operator. */

const HOUR = 3_600_000;
const KEPT_DAYS = 90;
const MOST_A_MINUTE = 60;
const MOST_KEPT = 10_000;
/** New errors that one mail describes. */
const MOST_TOLD = 50;

export function createErrorLog(db: Database, mail: Mail) {
  let minute = { until: 0, n: 0 };
  let news: string[] = [];
  let mailed = 0;
  let timer: NodeJS.Timeout | undefined;

  async function tell(): Promise<void> {
    const text = news.join('\n\n');
    [news, mailed, timer] = [[], nowMs(), undefined];
    try {
      const owners = await db.all<{ email: string }>`SELECT email FROM account WHERE kind = 'owner' AND active = 1`;
      for (const { email } of owners) await mail(email, 'ترقل: أخطاء جديدة · Tarqel: new errors', text);
    } catch (error) {
      console.error('Error mail', error);
    }
  }

  return {
    async add(one: Pick<LoggedError, 'src' | 'msg' | 'path' | 'who' | 'stack'>): Promise<void> {
      if (minute.until < nowMs()) minute = { until: nowMs() + 60_000, n: 0 };
      // Anybody may report errors of a page; those of the server are never lost among them.
      if (one.src === 'client' && ++minute.n > MOST_A_MINUTE) return;
      const cut = (text: string, longest: number): string => withoutToken(text.slice(0, longest).replaceAll('\0', ''));
      const [msg, path, stack] = [cut(one.msg, 500), cut(one.path, 300), cut(one.stack, 3000)];
      const id = createHash('sha256')
        .update(JSON.stringify([one.src, msg, path]))
        .digest('base64url');
      const oldest = new Date(nowMs() - KEPT_DAYS * 24 * HOUR).toISOString();
      await db.run`DELETE FROM error WHERE at < ${oldest} OR at < (SELECT at FROM error ORDER BY at DESC LIMIT 1 OFFSET ${MOST_KEPT})`;
      const row = await db.get<{ n: number }>`
        INSERT INTO error (id, src, msg, path, who, stack, at)
        VALUES (${id}, ${one.src}, ${msg}, ${path}, ${one.who}, ${stack}, ${nowISO()})
        ON CONFLICT (id) DO UPDATE SET n = error.n + 1, who = excluded.who, stack = excluded.stack, at = excluded.at
        RETURNING n`;
      if (row?.n !== 1) return;
      if (news.length < MOST_TOLD) news.push([`${one.src}: ${msg}`, path, one.who, stack].filter(Boolean).join('\n'));
      timer ??= setTimeout(tell, Math.max(0, mailed + HOUR - nowMs())).unref();
    },
    close: (): void => clearTimeout(timer),
  };
}

type ErrorLog = ReturnType<typeof createErrorLog>;

export function install(endpoint: Endpoint, db: Database, log: ErrorLog): void {
  const text = z.string();
  const report = z.object({ msg: text.min(1), stack: text, url: text, ver: text });
  endpoint('POST /api/client-error', { body: report, most: 20_000 }, async ({ account, body }) => {
    const who = account?.username ?? '';
    await log.add({ src: 'client', msg: body.msg, path: body.url, who, stack: `${body.ver}\n${body.stack}` });
    return {};
  });

  endpoint(
    'GET /api/owner/errors',
    { for: ['owner'] },
    () => db.all<LoggedError>`SELECT * FROM error ORDER BY at DESC LIMIT 500`,
  );
}
