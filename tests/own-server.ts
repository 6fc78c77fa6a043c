import { type ChildProcess, spawn } from 'node:child_process';
import { once } from 'node:events';
import { cpSync, mkdtempSync, openSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join, resolve } from 'node:path';
import { pathToFileURL } from 'node:url';
import type { seed } from '../server/testing/seed.ts';
import { freePort } from '../tools/postgres.mjs';

const OUT = resolve(`.out/${process.env['PORT']}`);
const BUILD = `${OUT}/dist-server`;

/** A folder with the demo's users, made once for all tests of this process: a copy takes no time. */
let prepared = '';

async function addPeople(data: string, database: string): Promise<void> {
  const built = (await import(pathToFileURL(`${BUILD}/seed.js`).href)) as { seed: typeof seed };
  if (database) {
    await built.seed(data, { database });
    return;
  }
  if (!prepared) {
    const folder = mkdtempSync(`${OUT}/people-`);
    await built.seed(folder);
    prepared = folder;
  }
  cpSync(prepared, data, { recursive: true });
}

/**
 * A server for one test that can be killed and restarted. It starts with the demo's users, or empty without `people`.
 * `ai` and `gateway` are the addresses of a model server and of a payment gateway, `log` is a file for its errors.
 */
export async function ownServer({ people = true, twoStep = 'optional', database = '', ai = '', gateway = '', log = '' } = {}) {
  const data = mkdtempSync(join(tmpdir(), 'tarqel-'));
  if (people) await addPeople(data, database);
  let running: ChildProcess;
  const port = String(await freePort());
  async function start(): Promise<void> {
    running = spawn(process.execPath, [`${BUILD}/main.js`], {
      env: {
        ...process.env,
        HOST: '127.0.0.1',
        PORT: port,
        DATA: data,
        DATABASE_URL: database,
        TWO_STEP: twoStep,
        AI_URL: ai,
        AI_MODEL: ai && 'stand-in',
        PAYMENT_URL: gateway,
      },
      stdio: ['ignore', 'pipe', log ? openSync(log, 'w') : 'inherit'],
    });
    for await (const said of running.stdout ?? []) if (String(said).includes('is open')) return;
    throw new Error('The server did not start');
  }
  async function kill(): Promise<void> {
    running.kill('SIGKILL');
    if (running.exitCode === null && running.signalCode === null) await once(running, 'exit');
  }
  await start();
  return {
    url: `http://127.0.0.1:${port}`,
    data,
    pid: () => running.pid,
    start,
    kill,
    async end(): Promise<void> {
      await kill();
      rmSync(data, { recursive: true });
    },
  };
}
