/*
 * Checks the built server as a group of operating system processes: what it prints when it starts
 * or refuses to, and how it goes on when its processes are killed or frozen. Children of the
 * started command answer the requests, and the tests find them with pgrep and send them signals.
 * SIGKILL plays a crash; SIGSTOP plays a process that hangs, which keeps its connections open but
 * answers nothing. Most tests start a server of their own, so that they don't disturb the one that
 * the other tests use.
 */
import { execFileSync, spawn, spawnSync } from 'node:child_process';
import { once } from 'node:events';
import { mkdtempSync, readFileSync, writeFileSync } from 'node:fs';
import { request } from 'node:http';
import { platform, tmpdir } from 'node:os';
import { join } from 'node:path';
import { kill } from 'node:process';
import { expect, test } from '@playwright/test';
import { TENANT, type Visitor, visitor } from '../server/testing/seed.ts';
import { startStandIn } from '../server/testing/stand-in-model.ts';
import { ownServer } from './own-server.ts';

test.skip(!!process.env['BASE_URL'], 'needs the server that the tests have built');

const folder = mkdtempSync(join(tmpdir(), 'tarqel-'));

/** Starts the built server and stops it once it listens. Returns its output and exit code. */
async function start(env: Record<string, string>): Promise<{ said: string; code: number }> {
  const server = spawn(process.execPath, [`.out/${process.env['PORT']}/dist-server/main.js`], {
    env: { ...process.env, ...env },
  });
  let said = '';
  for (const stream of [server.stdout, server.stderr]) {
    stream.on('data', (text) => {
      said += text;
      // The output may arrive in pieces, so the whole text so far is searched. A server that can't
      // start never says this and ends by itself, with its own exit code.
      if (said.includes('is open')) server.kill('SIGTERM');
    });
  }
  // Unlike exit, close comes after both streams have ended, so the text is complete.
  const [code] = await once(server, 'close');
  return { said, code };
}

test("the server prints its address, whether a new system begins, or the reason why it can't start", async () => {
  const file = join(folder, 'file');
  // A plain file, given below as the data folder, is a place where no folder can be written.
  writeFileSync(file, '');
  const data = join(folder, 'data');
  // The server under test listens on this port, so a second one can't have it.
  const taken = process.env['PORT'] as string;
  expect(await start({ PORT: '0', DATA: data })).toEqual({
    said: expect.stringMatching(/^A new system begins in \S+data\..*\nTarqel is open at http:\S+\n$/),
    code: 0,
  });
  // The same folder as before now holds a system, so only the address is printed.
  expect((await start({ PORT: '0', DATA: data })).said).toMatch(/^Tarqel is open at http:\S+\n$/);
  expect(await start({ PORT: taken, DATA: data })).toEqual({
    said: `Port ${taken} is in use. Set PORT to a free one.\n`,
    code: 1,
  });
  expect(await start({ PORT: 'x', DATA: data })).toEqual({ said: 'PORT must be a number from 0 to 65535, not "x".\n', code: 1 });
  for (const [env, said] of [
    [{ HOST: '192.0.2.77' }, 'This machine has no address 192.0.2.77. Set HOST to one of its own.\n'],
    [{ PUBLIC_URL: 'books.example.com:443' }, expect.stringMatching(/^PUBLIC_URL must be an address such as .*\n$/)],
    [
      { SMTP_URL: 'secret', PUBLIC_URL: 'https://x.example' },
      expect.stringMatching(/^SMTP_URL must be an address such as ((?!secret).)*\n$/),
    ],
  ] as const)
    expect(await start({ PORT: '0', DATA: data, ...env })).toEqual({ said, code: 1 });
  expect(await start({ PORT: '0', DATA: file })).toEqual({
    said: expect.stringMatching(/^The data folder \S+ cannot be written.*\n$/),
    code: 1,
  });
});

/** The processes of a server that answer requests. */
const processesOf = (server: { pid: () => number | undefined }): number[] =>
  String(execFileSync('pgrep', ['-P', String(server.pid())]))
    .trim()
    .split('\n')
    .map(Number);

// On Linux the log goes to /dev/full, which refuses every write as a full disk does. A server that
// fails when it can't log would not come back here.
test('crashed server processes are restarted, also on a full disk, and end with the command that started them', async () => {
  // They have something to log when the disk is full.
  const server = await ownServer({ people: false, log: platform() === 'linux' ? '/dev/full' : '' });
  const processes = () => processesOf(server);
  // A failed connection gives false instead of an error, so this can be polled, and many of them
  // can be awaited just to see that they end.
  const isOpen = () =>
    fetch(server.url).then(
      () => true,
      () => false,
    );
  const first = processes();
  for (const id of first) kill(id, 'SIGKILL');
  // Requests that arrive while the process dies end, too.
  await Promise.all(Array.from({ length: 20 }, isOpen));
  await expect.poll(isOpen, { timeout: 25_000 }).toBe(true);
  // None of the old process ids is left, so it is new processes that answer now.
  expect(processes().filter((id) => first.includes(id))).toEqual([]);
  await server.end();
  await expect.poll(isOpen).toBe(false);
});

async function signedIn({ url }: { url: string }, username: string): Promise<Visitor> {
  const somebody = visitor({ request: (path, init) => fetch(url + path, init) });
  await somebody.signIn({ username, password: 'tarqel2026' });
  return somebody;
}

test('a server process that stands still keeps nobody for long, also while it writes', async () => {
  const server = await ownServer();
  const people = await Promise.all(['admin', 'sales'].map((username) => signedIn(server, username)));
  // The first process can only be replaced quickly once another one is there beside it.
  await expect.poll(() => processesOf(server).length).toBeGreaterThan(1);
  let isOver = false;
  const waits = { read: 0, save: 0 };
  /** Notes the longest time until an answer. Whoever was being answered when the process was ended asks again, as pages do. */
  async function goOn(kind: keyof typeof waits, ask: () => Promise<unknown>): Promise<void> {
    while (!isOver) {
      // The clock starts before the first attempt and runs on through the repeated ones, so the
      // time is what a user would wait in all.
      const start = performance.now();
      while (
        !(await ask().then(
          () => true,
          () => false,
        ))
      );
      waits[kind] = Math.max(waits[kind], performance.now() - start);
    }
  }
  const [admin, sales] = people as [Visitor, Visitor];
  const reading = goOn('read', () => sales.call('GET /api/versions'));
  const { store } = await admin.call('GET /api/tenants/:id/store', undefined, TENANT);
  // Each of them notes which company the user has opened last.
  const users = store.users.map((user) => ({ ...user, lastCo: 'C1' }));
  const save = () => admin.call('PUT /api/tenants/:id/store', { ...store, users }, TENANT);
  const saving = Array.from({ length: 8 }, () => goOn('save', save));
  // Only the first process is frozen. The server has to notice that and end it, after which its id
  // is missing from the list.
  for (const id of processesOf(server).slice(0, 1)) {
    kill(id, 'SIGSTOP');
    await expect.poll(() => processesOf(server).includes(id), { timeout: 15_000 }).toBe(false);
  }
  // Set only after the frozen process is gone. Each loop still finishes the request it is waiting
  // for, so the longest waits are counted.
  isOver = true;
  await Promise.all([reading, ...saving]);
  // Both are compared at once, so a failure shows whether reading, saving or both took too long.
  expect([waits.read < 8000, waits.save < 8000]).toEqual([true, true]);
  await server.end();
});

test('whoever may have stopped a server process is answered by another one, where he holds up nobody else', async () => {
  let isAsked = false;
  // Tells when the question has reached the model, so that the process is frozen while it is busy
  // with it.
  const model = await startStandIn(() => {
    isAsked = true;
    return undefined;
  });
  const log = join(folder, 'log');
  const server = await ownServer({ ai: model.url, log });
  const [admin, operator] = [await signedIn(server, 'admin'), await signedIn(server, 'operator')];
  await expect.poll(() => processesOf(server).length).toBeGreaterThan(1);
  // The children of the server's processes. With none, pgrep exits with an error code, which
  // spawnSync ignores and execFileSync would throw.
  const helpers = (): string => String(spawnSync('pgrep', ['-P', processesOf(server).join()]).stdout);

  const question = { messages: [{ role: 'user', content: 'x' }], lang: 'en', screen: '/', sess: 'a' };
  // The process that handles this is ended, so the request may fail. That is expected and must not
  // fail the test.
  const asking = admin.ask('POST', '/api/support/chat', question).catch(() => {});
  await expect.poll(() => isAsked).toBe(true);
  kill(processesOf(server)[0] as number, 'SIGSTOP');
  // The log names the tenant whose request was open. The requests below depend on this, so they
  // wait for it.
  await expect.poll(() => readFileSync(log, 'utf8')).toContain(`did not answer: ${TENANT}\n`);
  await operator.call('GET /api/versions');
  // The operator is answered without a further process. The administrator, whose tenant was noted,
  // is what makes one start.
  expect(helpers()).toBe('');
  await admin.call('GET /api/versions');
  expect(helpers()).not.toBe('');

  await asking;
  await server.end();
  model.close();
});

test('an upload that is refused while it still arrives gets its answer', async () => {
  const upload = { port: process.env['PORT'], path: '/api/companies/C1', method: 'PUT', headers: { 'X-Tarqel': '1' } };
  // Whether the answer overtakes the upload depends on timing, so it is tried several times.
  for (let n = 0; n < 5; n++) {
    const sent = request(upload);
    // 30 MB are more than the connection takes at once, so most of it is still to be sent when the
    // answer comes.
    sent.end(new Uint8Array(3e7));
    const [answer] = await once(sent, 'response');
    // The request carries no session, so it can be refused before its body is read.
    expect(answer.statusCode).toBe(401);
    // Ending a request halfway can raise an error event, which would throw if nobody listened.
    sent.on('error', () => {}).destroy();
  }
});
