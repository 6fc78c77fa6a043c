import { execFileSync, spawn } from 'node:child_process';
import { once } from 'node:events';
import { mkdtempSync, writeFileSync } from 'node:fs';
import { platform, tmpdir } from 'node:os';
import { join } from 'node:path';
import { kill } from 'node:process';
import { expect, test } from '@playwright/test';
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
      if (said.includes('is open')) server.kill('SIGTERM');
    });
  }
  const [code] = await once(server, 'close');
  return { said, code };
}

test("the server prints one line with its address or the reason why it can't start", async () => {
  const file = join(folder, 'file');
  writeFileSync(file, '');
  const data = join(folder, 'data');
  const taken = process.env['PORT'] as string;
  expect(await start({ PORT: '0', DATA: data })).toEqual({
    said: expect.stringMatching(/^Tarqel is open at http:\S+\n$/),
    code: 0,
  });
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

test('a crashed server process is restarted, also on a full disk, and ends with the command that started it', async () => {
  // It has something to log when the disk is full.
  const server = await ownServer({ people: false, log: platform() === 'linux' ? '/dev/full' : '' });
  const process = () => Number(execFileSync('pgrep', ['-P', String(server.pid())]));
  const isOpen = () =>
    fetch(server.url).then(
      () => true,
      () => false,
    );
  const first = process();
  kill(first, 'SIGKILL');
  // Requests that arrive while the process dies end, too.
  await Promise.all(Array.from({ length: 20 }, isOpen));
  await expect.poll(isOpen, { timeout: 25_000 }).toBe(true);
  expect(process()).not.toBe(first);
  await server.end();
  await expect.poll(isOpen).toBe(false);
});
