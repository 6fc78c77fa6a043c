import { createHash } from 'node:crypto';
import { z } from 'zod';
import type { LoggedError } from '../src/cloud/contract.ts';
import { withoutToken } from '../src/cloud/session/reset-links.rules.ts';
import { nowISO, nowMs } from '../src/kernel/clock.ts';
import { isAllowed } from './base/limits.ts';
import { mailOperators } from './base/operators.ts';
import type { Database } from './database/database.ts';
import type { Endpoint, Server } from './endpoint.ts';

/** Collects errors of pages and of the server. Counts equal errors, and mails new ones to the operators. */

const HOUR = 3_600_000;
/** The number of new errors that one mail describes. */
const MOST_TOLD = 50;

const MAIL = 'error mail';

export function createErrorLog({ db, mail, schedule }: Pick<Server, 'db' | 'mail' | 'schedule'>) {
  /** Mails new errors to the operators, at most once an hour. */
  schedule.add(MAIL, async () => {
    const news = await db.all<LoggedError>`SELECT * FROM error WHERE told = 0 ORDER BY at, id LIMIT ${MOST_TOLD}`;
    if (!news.length) return nowMs();
    const text = news.map(({ src, msg, path, who, stack }) => [`${src}: ${msg}`, path, who, stack].filter(Boolean).join('\n'));
    await mailOperators({ db, mail }, 'ترقل: أخطاء جديدة · Tarqel: new errors', text.join('\n\n'));
    await db.run`UPDATE error SET told = 1 WHERE told = 0`;
    return nowMs() + HOUR;
  });

  return {
    async add(error: Pick<LoggedError, 'src' | 'msg' | 'path' | 'who' | 'stack'>): Promise<void> {
      // Anybody can send errors of pages: they must not hide those of the server.
      if (error.src === 'client' && !(await isAllowed(db, 'page error'))) return;
      const cut = (text: string, longest: number): string => withoutToken(text.slice(0, longest).replaceAll('\0', ''));
      const [msg, path, stack] = [cut(error.msg, 500), cut(error.path, 300), cut(error.stack, 3000)];
      const id = createHash('sha256')
        .update(JSON.stringify([error.src, msg, path]))
        .digest('base64url');
      const row = await db.get<{ n: number }>`
        INSERT INTO error (id, src, msg, path, who, stack, at, told)
        VALUES (${id}, ${error.src}, ${msg}, ${path}, ${error.who}, ${stack}, ${nowISO()}, 0)
        ON CONFLICT (id) DO UPDATE SET n = error.n + 1, who = excluded.who, stack = excluded.stack, at = excluded.at
        RETURNING n`;
      if (row?.n === 1) void schedule.look(MAIL);
    },
  };
}

type ErrorLog = ReturnType<typeof createErrorLog>;

export function install(endpoint: Endpoint, db: Database, log: ErrorLog): void {
  const text = z.string();
  const report = z.object({ msg: text.min(1), stack: text, url: text, ver: text });
  endpoint('POST /api/client-error', { for: null, body: report, most: 20_000 }, async ({ account, body }) => {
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
