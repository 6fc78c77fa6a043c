import { spawn, spawnSync } from 'node:child_process';
import { once } from 'node:events';
import { mkdtempSync, rmSync } from 'node:fs';
import { Agent, type IncomingMessage, request } from 'node:http';
import { availableParallelism, tmpdir } from 'node:os';
import { join, resolve } from 'node:path';
import { kill } from 'node:process';
import { json } from 'node:stream/consumers';
import { setImmediate as others, setTimeout as wait } from 'node:timers/promises';
import { pathToFileURL } from 'node:url';
import postgres, { type Sql } from 'postgres';
import { invoiceUpload } from '../server/testing/invoices.ts';
import { Page } from '../server/testing/page.ts';
import { type seed, TENANT, type Visitor, visitor } from '../server/testing/seed.ts';
import type { User } from '../src/kernel/state.ts';
import { usualCompany } from '../src/ledger/testing/big-company.ts';
import { build } from '../tools/build.mjs';
import { medianOf } from '../tools/median.ts';
import { startPostgres } from '../tools/postgres.mjs';
import { BUILD } from './measuring.ts';

const COMPANIES = 200;
const DOCUMENTS = 5000;
const SECONDS = 5;
/** 99 % of the saves must be answered in this time. */
const LIMIT_MS = 1000;
/** Saves of one company that are made in advance, enough for all rates that are tried. */
const SAVES = 600;
/** Companies are copied by several connections at once. */
const COPIED_AT_ONCE = 8;
/** The server does more for some versions of a company than for others, so companies start this far from each other. */
const VERSIONS_APART = 5;
/** Pages that save at the same time on SQLite. */
const AT_ONCE = 16;
/** Each server takes so many saves before the measuring: programs are compiled while they run. */
const WARM_UP = 6000;

interface SaveReply {
  data?: unknown;
  error?: { en: string };
}

/** Servers close connections that nobody has used for five seconds. */
const agent = new Agent({ keepAlive: true, timeout: 4000 });

/**
 * Each server has a processor of its own, as on machines of their own; the database and the pages have the other half.
 * Left to the system, which keeps moving them, four servers wait a third of their time for one. Needs Linux.
 */
const PROCESSORS = availableParallelism();
const HALF = PROCESSORS >> 1;
const keepTo = (processors: string): unknown => spawnSync('taskset', ['-acp', processors, String(process.pid)]);

async function startServer(data: string, database: string, processors = '0') {
  const env = { ...process.env, HOST: '127.0.0.1', PORT: '0', DATA: data, DATABASE_URL: database, WORKERS: '1' };
  const server = spawn('taskset', ['-c', processors, process.execPath, `${BUILD}/dist-server/main.js`], {
    env,
    stdio: ['ignore', 'pipe', 'inherit'],
  });
  const [said] = await once(server.stdout, 'data');
  const url = /http:\S+/.exec(String(said))?.[0] as string;
  return {
    request: (path: string, init: RequestInit) => fetch(url + path, init),
    /** For what is measured: `fetch` takes three times as long. */
    async put(path: string, headers: Record<string, string>, body: string): Promise<SaveReply> {
      const options = { method: 'PUT', agent, headers: { ...headers, 'Content-Length': Buffer.byteLength(body) } };
      const reply = await new Promise<IncomingMessage>((resolve, reject) =>
        request(url + path, options, resolve)
          .on('error', reject)
          .end(body),
      );
      return (await json(reply)) as SaveReply;
    },
    /** The ids of its processes: first the one at work, then the one in reserve. */
    processes: () =>
      String(spawnSync('pgrep', ['-P', String(server.pid)]).stdout)
        .trim()
        .split('\n')
        .map(Number),
    async stop() {
      server.kill();
      await once(server, 'exit');
    },
  };
}

type Server = Awaited<ReturnType<typeof startServer>>;

/** Makes companies C1, C2, … with the rows of one that is there. */
async function copyCompany(sql: Sql, company: string): Promise<void> {
  const tables = await sql<{ name: string; columns: string }[]>`
    SELECT table_name AS name, string_agg(quote_ident(column_name), ', ') FILTER (WHERE column_name <> 'company') AS columns
    FROM information_schema.columns WHERE table_schema = 'public'
    GROUP BY table_name HAVING bool_or(column_name = 'company')`;
  await sql.unsafe(`
    INSERT INTO company (id, tenant, ar, en, created, version, replaced, totals)
    SELECT 'C' || copy, tenant, ar, en, created, version + copy * ${VERSIONS_APART}, replaced, totals
    FROM company, generate_series(1, ${COMPANIES}) AS copy WHERE id = '${company}'`);
  const copyPart = async (from: number): Promise<void> => {
    const copies = `generate_series(${from}, ${COMPANIES}, ${COPIED_AT_ONCE}) AS copy`;
    for (const { name, columns } of tables)
      await sql.unsafe(`
        INSERT INTO ${name} (company, ${columns})
        SELECT 'C' || copy, ${columns} FROM ${copies}, ${name} WHERE company = '${company}'`);
  };
  await Promise.all(Array.from({ length: COPIED_AT_ONCE }, (_, n) => copyPart(n + 1)));
  await sql`VACUUM ANALYZE`;
}

/** Uploads without their version. All companies have the same books and save the same: so sending takes little time. */
async function uploadsOf(page: Page): Promise<string[]> {
  const uploads: string[] = [];
  while (uploads.length < SAVES) {
    uploads.push(JSON.stringify(invoiceUpload(page)));
    await others();
  }
  return uploads;
}

interface Company {
  id: string;
  version: number;
  /** The number of its uploads that were sent. */
  saves: number;
  last: Promise<unknown>;
}

interface Prepared {
  /** The session of their administrator. */
  cookie: string;
  companies: Company[];
  uploads: string[];
  /** The number of uploads of all companies that were sent. */
  sent: number;
}

/** Fills a database with the users of the demonstration. */
async function fill(data: string, database = ''): Promise<void> {
  const built = (await import(pathToFileURL(resolve(BUILD, 'dist-server/seed.js')).href)) as { seed: typeof seed };
  await built.seed(data, { database });
}

/** Stores the same books for some companies, and opens the first one. */
async function open(server: Server, ids: readonly string[], documents: number): Promise<{ admin: Visitor; page: Page }> {
  const admin = visitor(server);
  await admin.signIn({ username: 'admin', password: 'tarqel2026' });
  const sent = { data: usualCompany(documents), version: 0, tenant: TENANT };
  for (const id of ids) await admin.call('PUT /api/companies/:id', sent, id);
  return { admin, page: await new Page(admin, { id: 'admin', username: 'admin' } as User, ids[0]).load() };
}

/** Fills a PostgreSQL database with all companies. */
async function prepare(data: string, database: string): Promise<Prepared> {
  await fill(data, database);
  const server = await startServer(data, database);
  const { admin, page } = await open(server, ['Cfirst'], DOCUMENTS);
  await server.stop();
  // Without the triggers that look for the company of every row.
  const sql = postgres(database, { connection: { session_replication_role: 'replica' } });
  const [uploads] = await Promise.all([uploadsOf(page), copyCompany(sql, 'Cfirst')]);
  const rows = await sql<Pick<Company, 'id' | 'version'>[]>`SELECT id, version FROM company WHERE id ~ '^C[0-9]+$' ORDER BY id`;
  await sql.end();
  const companies = rows.map((row) => ({ ...row, saves: 0, last: Promise.resolve() }));
  return { cookie: admin.cookie(), companies, uploads, sent: 0 };
}

/** Saves once more for the next company, through any of the servers. Gives the time from when it was due until the answer. */
async function save(servers: readonly Server[], prepared: Prepared, due: number): Promise<number> {
  const { cookie, companies, uploads, sent } = prepared;
  const company = companies[sent % companies.length] as Company;
  const server = servers[(sent + Math.floor(sent / companies.length)) % servers.length] as Server;
  prepared.sent++;
  // A page sends its next change after the answer to the one before.
  company.last = company.last.then(async () => {
    const upload = uploads[company.saves++];
    if (!upload) throw new Error('The servers take more saves than were made in advance');
    const body = `{"version":${company.version++},${upload.slice(1)}`;
    const headers = { 'X-Tarqel': '1', Cookie: cookie };
    const reply = await server.put(`/api/companies/${company.id}`, headers, body);
    if (reply.error || reply.data) throw new Error(`A save was not stored as it was sent: ${reply.error?.en}`);
  });
  await company.last;
  return performance.now() - due;
}

/** Saves at a steady rate. Gives the time in which 99 % of the saves were answered. */
async function answerTime(servers: readonly Server[], prepared: Prepared, rate: number, saves = rate * SECONDS): Promise<number> {
  const times: Promise<number>[] = [];
  const start = performance.now();
  for (let n = 0; n < saves; n++) {
    const due = start + (1000 * n) / rate;
    const early = due - performance.now();
    await (early > 0 ? wait(early) : others());
    const time = save(servers, prepared, due);
    // A failure is reported once all have ended, so that the servers are stopped.
    time.catch(() => {});
    times.push(time);
  }
  const sorted = (await Promise.all(times)).sort((a, b) => a - b);
  const time = sorted[Math.floor(sorted.length * 0.99)] as number;
  console.info(`${servers.length} servers, ${rate.toFixed(1)} saves a second: 99 % within ${Math.round(time)} ms`);
  return time;
}

/** How many saves a second the servers take. The search begins with a rate that they may manage. */
async function savesPerSecond(servers: readonly Server[], prepared: Prepared, first: number): Promise<number> {
  let [most, tooMany] = [0, Number.POSITIVE_INFINITY];
  for (let rate = first; tooMany > Math.max(1, most * 1.15); ) {
    if ((await answerTime(servers, prepared, rate)) <= LIMIT_MS) most = rate;
    else tooMany = rate;
    if (!most) rate = tooMany / 1.5;
    else rate = Math.min(most * 1.5, (most + tooMany) / 2);
  }
  return Math.round(most);
}

/** Saves of companies with 1,000 documents on SQLite, and how long others wait when the process at work stands still. */
async function onSqlite(data: string): Promise<Record<string, number>> {
  await fill(data);
  const start = performance.now();
  const server = await startServer(data, '', `0-${HALF - 1}`);
  const startServerTime = performance.now() - start;
  try {
    const ids = Array.from({ length: AT_ONCE }, (_, n) => `Csmall${n}`);
    const { admin, page } = await open(server, ids, 1000);
    const uploads = await uploadsOf(page);
    const companies = ids.map((id) => ({ id, version: page.version, saves: 0, last: Promise.resolve() }));
    const prepared = { cookie: admin.cookie(), companies, uploads, sent: 0 };
    const savesOf = async (pages: number, seconds: number): Promise<number[]> => {
      const times: number[] = [];
      const end = performance.now() + 1000 * seconds;
      const work = async (): Promise<void> => {
        while (performance.now() < end) times.push(await save([server], prepared, performance.now()));
      };
      await Promise.all(Array.from({ length: pages }, work));
      return times;
    };
    await savesOf(AT_ONCE, 2 * SECONDS);
    const alone = medianOf(await savesOf(1, SECONDS));
    const together = (await savesOf(AT_ONCE, SECONDS)).length / SECONDS;

    kill(server.processes()[0] as number, 'SIGSTOP');
    const stopped = performance.now();
    await admin.call('GET /api/versions');
    const readDuringStop = performance.now() - stopped;
    return { startServerTime, saveAlone: alone, savesTogether: Math.round(together), readDuringStop };
  } finally {
    await server.stop();
  }
}

/**
 * What a server does on SQLite, and the saves a second that one and four servers on a PostgreSQL database take from 200
 * companies with 5,000 documents each.
 */
export default async function measure(): Promise<Record<string, number>> {
  await build(BUILD);
  keepTo(`${HALF}-${PROCESSORS - 1}`);
  const data = mkdtempSync(join(tmpdir(), 'tarqel-'));
  const database = await startPostgres({ durable: true });
  const servers: Server[] = [];
  try {
    const sqlite = await onSqlite(mkdtempSync(join(data, 'sqlite-')));
    const url = database.urlOf('postgres');
    const prepared = await prepare(data, url);
    for (let n = 0; n < 4; n++) servers.push(await startServer(data, url, String(n % HALF)));
    const start = performance.now();
    await answerTime(servers, prepared, Number.POSITIVE_INFINITY, 4 * WARM_UP);
    const each = (1000 * WARM_UP) / (performance.now() - start);
    const savesPerSecond1 = await savesPerSecond(servers.slice(0, 1), prepared, each);
    return { ...sqlite, savesPerSecond1, savesPerSecond4: await savesPerSecond(servers, prepared, 3 * savesPerSecond1) };
  } finally {
    for (const server of servers) await server.stop();
    await database.stop();
    rmSync(data, { recursive: true });
    keepTo(`0-${PROCESSORS - 1}`);
  }
}
